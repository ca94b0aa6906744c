# One folder is one target, and sees only the folders it names.
#
# Headers are included by their path from the root ("sc/core/inst.h"). Each folder is published
# through a directory of its own that holds nothing but a link to it, so a header of a folder that
# is not named under USES is not found. New source files are picked up without an edit here.

set(VTC_ROOTS ${CMAKE_BINARY_DIR}/roots)

# Publishes PATH (relative to the source root) as include root TARGET.
function(vtc_publish target path)
  get_filename_component(parent ${VTC_ROOTS}/${target}/${path} DIRECTORY)
  file(MAKE_DIRECTORY ${parent})
  file(CREATE_LINK ${PROJECT_SOURCE_DIR}/${path} ${VTC_ROOTS}/${target}/${path} SYMBOLIC)
  add_library(${target} INTERFACE)
  target_include_directories(${target} INTERFACE ${VTC_ROOTS}/${target})
endfunction()

# vtc_subsystem(NAME [PATH folder] [EXCLUDE regex] [USES targets...] [LLVM])
function(vtc_subsystem name)
  cmake_parse_arguments(S "LLVM" "PATH;EXCLUDE" "USES" ${ARGN})
  if(NOT S_PATH)
    set(S_PATH ${name})
  endif()
  string(REPLACE "/" "_" root headers_${S_PATH})
  vtc_publish(${root} ${S_PATH})
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/${S_PATH}/*.cpp)
  if(S_EXCLUDE)
    list(FILTER sources EXCLUDE REGEX ${S_EXCLUDE})
  endif()
  if(sources)
    add_library(${name} STATIC ${sources})
    set(scope PUBLIC)
  else()
    add_library(${name} INTERFACE)
    set(scope INTERFACE)
  endif()
  target_link_libraries(${name} ${scope} ${root} ${S_USES})
  if(S_LLVM)
    target_link_libraries(${name} ${scope} llvm)
  endif()
endfunction()

# LLVM 14: the 64-bit package's headers serve the 32-bit shared library.
execute_process(COMMAND llvm-config-14 --includedir OUTPUT_VARIABLE LLVM_HEADERS OUTPUT_STRIP_TRAILING_WHITESPACE)
execute_process(COMMAND llvm-config-14 --bindir OUTPUT_VARIABLE LLVM_BIN OUTPUT_STRIP_TRAILING_WHITESPACE)
add_library(llvm INTERFACE)
target_include_directories(llvm SYSTEM INTERFACE ${LLVM_HEADERS})
target_compile_definitions(llvm INTERFACE __STDC_CONSTANT_MACROS __STDC_FORMAT_MACROS __STDC_LIMIT_MACROS)
if(VTC_BITS EQUAL 32)
  set(VTC_LIBDIR /usr/lib/i386-linux-gnu)
else()
  set(VTC_LIBDIR /usr/lib/x86_64-linux-gnu)
endif()
target_link_libraries(llvm INTERFACE ${VTC_LIBDIR}/libLLVM-14.so.1)

add_library(elf INTERFACE)
target_link_libraries(elf INTERFACE ${VTC_LIBDIR}/libelf.so.1)

# The public header stands alone.
add_library(public_api INTERFACE)
target_include_directories(public_api INTERFACE ${PROJECT_SOURCE_DIR}/include)
