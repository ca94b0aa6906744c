// What SPIR notes beside the code: the kernels with their attributes and arguments, versions, options, what the program
// needs of a device. The argument of kernel void k(read_only image2d_t image) is
//
//     !{!"cl-kernel-arg-info", !{!"address_qualifier", i32 1}, !{!"access_qualifier", i32 0},
//       !{!"arg_type_name", !"image2d"}, !{!"arg_type_qualifier", i32 0}, !{!"arg_name", !"image"}}
#pragma once

struct T2lTranslator;
namespace tav2llvm {
class OclOption;
}

void writeSpirMetadata(T2lTranslator& t, const tav2llvm::OclOption& options);
