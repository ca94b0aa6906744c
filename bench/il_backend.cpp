// LLVM IR to IL text beside LLVM's own x86 code generator: 400 functions, more and more kernels, and one function that
// grows. The time that a kernel or an instruction takes should stay the same.
#include <llvm/ADT/SmallString.h>
#include <llvm/AsmParser/Parser.h>
#include <llvm/IR/LegacyPassManager.h>
#include <llvm/IR/Module.h>
#include <llvm/InitializePasses.h>
#include <llvm/MC/TargetRegistry.h>
#include <llvm/Support/SourceMgr.h>
#include <llvm/Support/TargetSelect.h>
#include <llvm/Support/raw_ostream.h>
#include <llvm/Target/TargetMachine.h>

#include <cstdio>
#include <ctime>

#include "il_backend/zoril_target.h"

namespace {

// Steps of ten instructions each: arithmetic, a memory access, and an if.
std::string makeFunction(const std::string& name, unsigned instructions) {
  // The entry block only jumps to s0, so that step 0 has a numbered block like the others and the
  // phi of s1 can name %s0 as where it came from. The argument %v0 is the value that step 0 reads.
  std::string text = "define i32 @" + name + "(i32 %v0, i32 %b, i32* %p) {\nentry:\n  br label %s0\ns0:\n";
  // Rounds up to whole steps: 20 instructions give 2 steps, 100 give 10, and 0 give none, so that
  // s0 returns %v0 at once.
  for (unsigned i = 0; i < (instructions + 9) / 10; ++i) {
    const std::string n = std::to_string(i), next = std::to_string(i + 1);
    // Step n reads %vn and leaves %v(n+1) to the next, so the steps form one chain and none is
    // dead. If %dn is less than %b, block xn shifts it and stores it where the load read; else
    // control goes straight on. The phi joins both ways and has to be the first instruction of its
    // block, which is why it ends this step's text and does not begin the next one's. The index i
    // % 64 keeps all accesses within 64 integers of %p.
    text += "  %a" + n + " = mul i32 %v" + n + ", " + std::to_string(i + 3) + "\n"
            "  %c" + n + " = xor i32 %a" + n + ", %b\n"
            "  %g" + n + " = getelementptr i32, i32* %p, i32 " + std::to_string(i % 64) + "\n"
            "  %l" + n + " = load i32, i32* %g" + n + "\n"
            "  %d" + n + " = add i32 %c" + n + ", %l" + n + "\n"
            "  %t" + n + " = icmp slt i32 %d" + n + ", %b\n"
            "  br i1 %t" + n + ", label %x" + n + ", label %s" + next + "\nx" + n + ":\n"
            "  %e" + n + " = lshr i32 %d" + n + ", 3\n  store i32 %e" + n + ", i32* %g" + n + "\n"
            "  br label %s" + next + "\ns" + next + ":\n"
            "  %v" + next + " = phi i32 [ %d" + n + ", %s" + n + " ], [ %e" + n + ", %x" + n + " ]\n";
  }
  return text + "  ret i32 %v" + std::to_string((instructions + 9) / 10) + "\n}\n";
}

// Kernels of 20 instructions, and the list that makes them kernels.
std::string makeKernels(unsigned count) {
  // This has to match the signature that makeFunction writes, or the parser rejects the bitcasts
  // in the list.
  const std::string type = "i32 (i32, i32, i32*)*", number = std::to_string(count);
  std::string text = "@sgv = internal constant [1 x i8] zeroinitializer\n", rows;
  for (unsigned i = 0; i < count; ++i) {
    const std::string name = "__OpenCL_f" + std::to_string(i) + "_kernel";
    text += makeFunction(name, 20);
    // A comma goes before each row but the first. The array's length is written from count, so the
    // loop has to add exactly one row a kernel.
    rows += (i ? ", " : "") + std::string("{ i8*, i8* } { i8* bitcast (") + type + " @" + name +
            " to i8*), i8* getelementptr ([1 x i8], [1 x i8]* @sgv, i32 0, i32 0) }";
  }
  return text + "@llvm.global.annotations = appending global [" + number + " x { i8*, i8* }] [" + rows +
         "], section \"llvm.metadata\"\n";
}

// Seconds of the processor that the code generator takes, the best of some runs.
double timeOf(const char* targetName, const char* triple, const char* processor, const std::string& source, unsigned runs) {
  double least = 1e9;
  while (runs--) {
    // Each run parses anew, because the passes change the module that they run on. The context is
    // declared before the module and so outlives it.
    llvm::LLVMContext context;
    llvm::SMDiagnostic error;
    const std::unique_ptr<llvm::Module> module = llvm::parseAssemblyString(source, error, context);
    // The comma prints the parser's message and then returns 0, so a time of 0 means that the text
    // was not parsed.
    if (!module) return error.print("il_backend", llvm::errs()), 0;
    for (const llvm::Target& target : llvm::TargetRegistry::targets()) {
      // The target is chosen by its registered name, not by the triple. If none has that name, no
      // run is timed and the 1e9 from above comes back.
      if (llvm::StringRef(target.getName()) != targetName) continue;
      const std::unique_ptr<llvm::TargetMachine> machine(
          target.createTargetMachine(triple, processor, "", llvm::TargetOptions(), llvm::None));
      // The generated text names neither triple nor data layout. Both have to be in the module
      // before the passes run, for the code generator expects the layout of its own machine.
      module->setTargetTriple(triple);
      module->setDataLayout(machine->createDataLayout());
      // The output goes to memory, so no file is written while the clock runs.
      llvm::SmallString<0> text;
      llvm::raw_svector_ostream stream(text);
      llvm::legacy::PassManager passes;
      // Parsing and making the machine are over by now; setting up the passes still counts.
      const std::clock_t start = std::clock();
      machine->addPassesToEmitFile(passes, stream, nullptr, llvm::CGFT_AssemblyFile);
      passes.run(*module);
      least = std::min(least, double(std::clock() - start) / CLOCKS_PER_SEC);
    }
  }
  return least;
}

double il(const std::string& source, unsigned runs) {
  return timeOf("zoril", "zoril-pc-unknown-zoropencl", "deverel", source, runs);
}

}  // namespace

int main() {
  registerZorilTarget();
  // The X86 target, its machine, its MC layer and its printer are registered one by one, and
  // timeOf needs them all to write assembly.
  LLVMInitializeX86TargetInfo(), LLVMInitializeX86Target(), LLVMInitializeX86TargetMC(), LLVMInitializeX86AsmPrinter();
  llvm::initializeCodeGen(*llvm::PassRegistry::getPassRegistry());

  std::string functions;
  // All 400 functions go into one module, so each needs a name of its own: f0 to f399, with ten
  // steps each.
  for (unsigned i = 0; i < 400; ++i) functions += makeFunction("f" + std::to_string(i), 100);
  const double ours = il(functions, 5), x86 = timeOf("x86-64", "x86_64-pc-linux-gnu", "", functions, 5);
  printf("LLVM IR to IL text\n400 functions: %.1f ms; to x86 assembly: %.1f ms; ratio %.2f\n", ours * 1e3, x86 * 1e3,
         ours / x86);
  printf("%12s %10s %18s %18s\n", "kernels", "ms", "us a kernel", "x86");
  for (const unsigned count : {10u, 100u, 400u, 1000u, 10000u}) {
    const std::string source = makeKernels(count);
    const unsigned runs = count < 10000 ? 5 : 3;
    const double time = il(source, runs), other = timeOf("x86-64", "x86_64-pc-linux-gnu", "", source, runs);
    // Seconds over count, times 1e6, are microseconds a kernel: 0.02 s for 400 kernels is 50.
    printf("%12u %10.2f %18.1f %18.1f\n", count, time * 1e3, time / count * 1e6, other / count * 1e6);
    fflush(stdout);
  }
  printf("%12s %10s %18s %18s\n", "instructions", "ms", "ns an instruction", "x86");
  // The counts are multiples of ten, so makeFunction rounds nothing up and dividing by count stays
  // fair.
  for (const unsigned count : {100u, 1000u, 10000u, 100000u}) {
    const std::string source = makeFunction("f", count);
    const unsigned runs = count < 100000 ? 5 : 3;
    const double time = il(source, runs), other = timeOf("x86-64", "x86_64-pc-linux-gnu", "", source, runs);
    printf("%12u %10.2f %18.0f %18.0f\n", count, time * 1e3, time / count * 1e9, other / count * 1e9);
    fflush(stdout);
  }
}
