#!/bin/sh
# Makes machine code of a source's functions: machine_code.sh MODULE spir|spir64 CLANG...
#
# Each becomes a file in MODULE.code: its code, and behind that the constants that it reads. It runs wherever it lies,
# and however its callers align the stack: 32-bit code to 4 bytes, all code as -stack-alignment says.
set -e
module=$1 target=$2
shift 2
case $target in
  spir) options="--target=i686-pc-linux-gnu -msse2" emulation=elf_i386 ;;
  spir64) options="--target=x86_64-pc-linux-gnu -mno-red-zone" emulation=elf_x86_64 ;;  # Windows has no red zone
esac
"$@" $options -mstackrealign -fPIC -ffunction-sections -fno-asynchronous-unwind-tables -o $module.o

rm -rf $module.code
mkdir $module.code
for name in $(nm -g --defined-only $module.o | cut -d' ' -f3); do
  ld -m $emulation --gc-sections -e $name -T /dev/stdin -o $module.elf $module.o <<END
    PHDRS { code PT_LOAD FLAGS(5); }
    SECTIONS {
      .code 0 : { *(.text.__*) *(.text*) *(.rodata*) *(.got*) } :code
      /DISCARD/ : { *(*) }
    }
END
  objcopy -O binary $module.elf $module.code/$name
done
