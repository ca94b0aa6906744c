// How long compiles take:
//
//     from LLVM IR to an x86 object     beside LLVM's own pipeline and code generator on the same text
//     from OpenCL C to an x86 object    beside clang as a library, for small programs
//     in several threads                beside one
//     of a new process                  the first one after loading the library, and the next
//     of a program eight times as long  for the host and a GPU, in many shapes. More than 16 times as long is too much,
//                                       unless clang takes that, too
//
// Beside LLVM, each side runs in a process of its own, so that peak memory is its own too. The time is the best of
// several compiles, after one that pays for start-up. `bench_compile growth` runs only the part of that name.
#include <llvm/IR/LLVMContext.h>
#include <llvm/IR/LegacyPassManager.h>
#include <llvm/IR/Module.h>
#include <llvm/IRReader/IRReader.h>
#include <llvm/MC/TargetRegistry.h>
#include <llvm/Support/MemoryBuffer.h>
#include <llvm/Support/SourceMgr.h>
#include <llvm/Support/TargetSelect.h>
#include <llvm/Support/raw_ostream.h>
#include <llvm/Target/TargetMachine.h>
#include <llvm/Transforms/IPO.h>
#include <llvm/Transforms/IPO/PassManagerBuilder.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <fstream>
#include <iterator>
#include <sstream>
#include <string>
#include <thread>
#include <vector>

#ifdef CLANG_RESOURCES
#include "bench/clang_library.h"
#endif
#include "vtc.h"

namespace {

// Kernels with a loop nest, integer and float work and a call, no two alike.
std::string makeModule(unsigned kernels) {
  // Each kernel walks w columns in each of h rows, calls its own step function for some elements
  // and stores the row's sum. The internal step may be inlined and then dropped.
  std::string text;
  for (unsigned k = 0; k < kernels; ++k) {
    const std::string n = std::to_string(k);
    // The kernel's number goes into the constants as well as the names. Kernel 0 compares with
    // 1.0, adds 0.5 and divides by 2; the divisor k % 13 + 2 stays between 2 and 14, so it is
    // never zero.
    text += "define internal float @step" + n + "(float %x, i32 %i) {\n"
            "  %f = sitofp i32 %i to float\n  %a = fmul float %x, %f\n"
            "  %c = fcmp olt float %a, " + std::to_string(k + 1) + ".0\n"
            "  %b = fadd float %a, " + std::to_string(k) + ".5\n  %r = select i1 %c, float %a, float %b\n"
            "  ret float %r\n}\n"
            "define void @kernel" + n + "(float* %in, float* %out, i32 %w, i32 %h) {\n"
            "entry:\n  br label %rows\n"
            "rows:\n  %y = phi i32 [ 0, %entry ], [ %y1, %rowEnd ]\n  %base = mul i32 %y, %w\n  br label %columns\n"
            "columns:\n  %x = phi i32 [ 0, %rows ], [ %x1, %next ]\n  %s = phi float [ 0.0, %rows ], [ %s1, %next ]\n"
            "  %i = add i32 %base, %x\n  %p = getelementptr float, float* %in, i32 %i\n  %v = load float, float* %p\n"
            "  %m = urem i32 %i, " + std::to_string(k % 13 + 2) + "\n  %z = icmp eq i32 %m, 0\n"
            "  br i1 %z, label %special, label %next\n"
            "special:\n  %t = call float @step" + n + "(float %v, i32 %i)\n  br label %next\n"
            "next:\n  %u = phi float [ %v, %columns ], [ %t, %special ]\n  %s1 = fadd float %s, %u\n"
            "  %x1 = add i32 %x, 1\n  %moreX = icmp ult i32 %x1, %w\n  br i1 %moreX, label %columns, label %rowEnd\n"
            "rowEnd:\n  %q = getelementptr float, float* %out, i32 %y\n  store float %s1, float* %q\n"
            "  %y1 = add i32 %y, 1\n  %moreY = icmp ult i32 %y1, %h\n  br i1 %moreY, label %rows, label %done\n"
            "done:\n  ret void\n}\n";
  }
  return text;
}

constexpr bool k64Bit = sizeof(void*) == 8;
// For compileWithLlvm alone, which pairs the 64-bit triple with position-independent code and the
// 32-bit one with static code.
constexpr const char* kTriple = k64Bit ? "x86_64-pc-linux-gnu" : "i686-pc-windows-gnu-elf";

// Compiles one text and drops the result; a failure ends the process. A text that begins with "//
// -" gives its own options, from the fourth character to the line's end: "// -O2 -x vuz++" gives
// "-O2 -x vuz++". Others get -O2.
void compile(const std::string& text, VtcSectionKind section, VtcBinaryType from, VtcBinaryType to,
             TargetInfo target = vtcGetTargetInfo(k64Bit ? "x86-64" : "x86", "Generic", nullptr)) {
  // Each thread opens its compiler at its first compile and keeps it, so later compiles don't pay
  // for that and no two threads share one.
  static thread_local CompilerHandle* compiler = vtcCompilerInit(nullptr, nullptr);
  BinaryHandle* binary = vtcBinaryInit(sizeof(BinaryHandle), &target, nullptr, nullptr);
  vtcInsertSection(compiler, binary, text.data(), text.size(), section);
  // A text's first line may tell its own options.
  const std::string options = text.rfind("// -", 0) ? "-O2" : text.substr(3, text.find('\n') - 3);
  if (vtcCompile(compiler, binary, options.c_str(), from, to, nullptr)) {
    fputs(vtcGetCompilerLog(compiler), stderr);
    // Not exit: in a child forked by measure that would also flush the parent's buffered output,
    // which would then appear twice.
    _exit(1);
  }
  vtcBinaryFini(binary);
}

void compileWithLibrary(const std::string& text) {
  compile(text, VTC_SEC_LLVMIR, VTC_TYPE_LLVMIR_TEXT, VTC_TYPE_ISA);
}
void compileOpenCL(const std::string& text) { compile(text, VTC_SEC_SOURCE, VTC_TYPE_OPENCL, VTC_TYPE_ISA); }
void compileForGpu(const std::string& text) {
  compile(text, VTC_SEC_SOURCE, VTC_TYPE_OPENCL, VTC_TYPE_ISA, vtcGetTargetInfo("zoril", "Deverel", nullptr));
}
// Stops at LLVM IR, so the gap to compileOpenCL shows what the rest of the way costs.
void readOpenCL(const std::string& text) { compile(text, VTC_SEC_SOURCE, VTC_TYPE_OPENCL, VTC_TYPE_LLVMIR_BINARY); }

void compileWithLlvm(const std::string& text) {
  // Registration and lookup happen once, in the first call, which measure doesn't count.
  static const llvm::Target* target = [] {
    LLVMInitializeX86TargetInfo();
    LLVMInitializeX86Target();
    LLVMInitializeX86TargetMC();
    LLVMInitializeX86AsmPrinter();
    std::string error;
    return llvm::TargetRegistry::lookupTarget(kTriple, error);
  }();
  llvm::LLVMContext context;
  llvm::SMDiagnostic problem;
  auto module = llvm::parseIR(llvm::MemoryBufferRef(text, "bench"), problem, context);
  std::unique_ptr<llvm::TargetMachine> machine(
      target->createTargetMachine(kTriple, "generic", "", {}, k64Bit ? llvm::Reloc::PIC_ : llvm::Reloc::Static));
  // The generated text names neither triple nor data layout. Both must be set before the passes
  // run, since optimizations ask the layout for the sizes of types.
  module->setTargetTriple(kTriple);
  module->setDataLayout(machine->createDataLayout());

  llvm::PassManagerBuilder builder;
  builder.OptLevel = 2;
  builder.Inliner = llvm::createFunctionInliningPass(2, 0, false);
  // Lets the target add its own passes, so it has to come before the pass managers are filled.
  machine->adjustPassManager(builder);
  llvm::legacy::FunctionPassManager functions(module.get());
  llvm::legacy::PassManager passes;
  builder.populateFunctionPassManager(functions);
  builder.populateModulePassManager(passes);
  llvm::SmallString<0> object;
  llvm::raw_svector_ostream stream(object);
  // The function passes go over the whole module first; the module passes below then start from
  // simplified code.
  functions.doInitialization();
  for (llvm::Function& function : *module) functions.run(function);
  functions.doFinalization();
  // Code generation is put behind the optimizations in the same manager, so the one run below does
  // both. The object stays in memory, and no disk is timed.
  machine->addPassesToEmitFile(passes, stream, nullptr, llvm::CGFT_ObjectFile);
  passes.run(*module);
}

// ---- Shapes of programs, so many pieces long

std::string repeat(int count, const std::string& piece, const std::string& between = "") {  // "$" is the piece's number
  // repeat(3, "x[$] > $", " && ") gives "x[0] > 0 && x[1] > 1 && x[2] > 2". A digit after the sign
  // makes steps of ten: "$3" is 03, 13, 23 and so on. The text between the pieces is copied as it
  // is.
  std::string text;
  for (int i = 0; i < count; ++i) {
    if (i) text += between;
    for (const char c : piece) c == '$' ? text += std::to_string(i) : text += c;
  }
  return text;
}

// The shapes below rely on the names x and a that this gives the parameters.
std::string kernel(const std::string& body) { return "kernel void k(global int* x, int a) {\n" + body + "}\n"; }

// The count is the shorter program's length; withLength also asks for eight times as many pieces.
// A text must therefore be a valid program at either length.
const struct {
  const char* name;
  int count;
  std::string (*text)(int count);
} kShapes[] = {
    {"a && b && ...", 100, [](int n) { return kernel("if (" + repeat(n, "x[$] > $", " && ") + ") x[0] = 1;\n"); }},
    {"a || b || ...", 100, [](int n) { return kernel("if (" + repeat(n, "x[$] > $", " || ") + ") x[0] = 1;\n"); }},
    {"a ? 1 : b ? 2 : ...", 50, [](int n) { return kernel("x[0] = " + repeat(n, "x[$ + 1] == a ? $ : ") + "a;\n"); }},
    {"if else if ...", 100, [](int n) { return kernel(repeat(n, "if (x[$] > $) x[$ + 1] = a;\n", "else ")); }},
    {"switch", 200,
     [](int n) { return kernel("switch (a) {\n" + repeat(n, "case $: x[$ & 7] = a * x[$ * 3]; break;\n") + "}\n"); }},
    {"sums of loads", 1000,
     [](int n) {
       // A block is ten loads, so 1000 makes 100 blocks. The inner repeat replaces its own signs
       // first, so every block reads the same nine elements, i + 1, i + 11 up to i + 81, and just
       // the line with the if changes.
       return "kernel void k(global float* x, global float* y) {\n  float b = 0;\n  int i = get_global_id(0);\n" +
              repeat(n / 10, "if (i > $) b += x[i + $0];\n" + repeat(9, "b += x[i + $" + std::string("1];\n"))) +
              "  y[i] = b;\n}\n";
     }},
    {"rows of stores", 500,
     [](int n) {
       // Piece 2 is o[i + 21] = x[i + 23] * f. The two pointers may overlap, so a compiler can't
       // freely move the loads across the stores.
       return "kernel void k(global float* o, global float* x, float f) {\n  int i = get_global_id(0);\n" +
              repeat(n, "o[i + $1] = x[i + $3] * f;\n") + "}\n";
     }},
    {"computed indexes", 500,
     [](int n) { return kernel("int s = 0;\n" + repeat(n, "a = a * 5 + $; s += x[a + 1] * x[a + 2];\n") + "x[0] = s;\n"); }},
    {"calls", 200,
     [](int n) {
       // Every function has one caller and two returns, and each result feeds the next call.
       return repeat(n, "int f$(int a, int b) { if (a > b) return a - $; return a * b; }\n") +
              kernel(repeat(n, "a = f$(a, x[$]);\n") + "x[0] = a;\n");
     }},
    {"calls in a chain", 60,
     [](int n) {
       // f0 ends the chain and each further function calls the one before it, so the depth of
       // calls grows with n, from 60 to 480.
       std::string text = "int f0(int a, global int* x) { return a; }\n";
       for (int i = 1; i <= n; ++i) {
         const std::string number = std::to_string(i), called = std::to_string(i - 1);
         text += "int f" + number + "(int a, global int* x) { if (a > x[" + number + "]) --a; return f" + called +
                 "(a, x) + " + number + "; }\n";
       }
       return text + kernel("x[0] = f" + std::to_string(n) + "(a, x);\n");
     }},
    {"calls of one function", 1000,
     [](int n) {
       // noinline keeps the calls as calls, and each needs the result of the last.
       return "__attribute__((noinline)) int g(int a, int b) { return a * b + 1; }\n" +
              kernel(repeat(n, "a = g(a, x[$]);\n") + "x[0] = a;\n");
     }},
    {"shared functions", 6,
     [](int n) {
       // Every function calls the two before it, as far as they exist, so the ways through them
       // multiply. Calling f5 once runs 20 functions in all: f0 to f5 take 1, 2, 4, 7, 12 and 20.
       // Work done for each way rather than for each function would explode at 48 functions.
       std::string text;
       for (int i = 0; i < n; ++i) {
         text += "__attribute__((noinline)) int f" + std::to_string(i) + "(global int* x, " + repeat(46, "int a$", ", ") +
                 ") {\n" + repeat(46, "if (a$ > x[$]) a$ += a0;\n");
         for (int called = i - 1; called >= 0 && called >= i - 2; --called)
           text += "a0 += f" + std::to_string(called) + "(x, " + repeat(46, "a$", ", ") + ");\n";
         // The result depends on all 46 arguments, so they must be kept up to the end.
         text += "return " + repeat(46, "a$", " ^ ") + ";\n}\n";
       }
       // There are 13 kernels at either length, all calling the last function; the functions alone
       // grow.
       return text + repeat(13, "kernel void k$(global int* x, int a) { x[a] = f" + std::to_string(n - 1) + "(x, " +
                                    repeat(46, "a", ", ") + ") + $; }\n");
     }},
    {"functions not inlined", 200,
     [](int n) {
       // Function i calls function i / 2, in a loop and once more at its end. The calls form a
       // tree, not a chain: f100 goes through 50, 25, 12, 6, 3 and 1 to f0, so the depth hardly
       // grows with n.
       std::string text = "#define F(f, g, n) __attribute__((noinline)) int f(int a, global int* x) "
                          "{ while (a > x[n]) a = g(a / 3, x); return g(a, x) + n; }\n"
                          "__attribute__((noinline)) int f0(int a, global int* x) { return a; }\n";
       for (int i = 1; i <= n; ++i)
         text += "F(f" + std::to_string(i) + ", f" + std::to_string(i / 2) + ", " + std::to_string(i) + ")\n";
       return text + kernel(repeat(n, "a += f$(a, x);\n") + "x[0] = a;\n");
     }},
    {"layers of functions", 100,
     [](int n) {
       // A piece is three small functions that pass a struct by pointer, copy it whole and read it
       // at y & 1, an index known only at run time.
       return "struct S { int v[3]; };\n" +
              repeat(n, "static void make$(struct S* s, int x) { s->v[0] = x; s->v[1] = x * $; s->v[2] = $; }\n"
                        "static int sum$(const struct S* s) { int r = 0; for (int i = 0; i < 3; ++i) r += s->v[i];\n"
                        "  return r; }\n"
                        "static int f$(int x, int y) { struct S s, t; make$(&s, x); t = s; t.v[1] = s.v[y & 1];\n"
                        "  return sum$(&t) > $ ? t.v[0] : s.v[1]; }\n") +
              kernel(repeat(n, "a += f$(x[$], a);\n") + "x[0] = a;\n");
     }},
    {"members by calls", 300,
     [](int n) {
       // All calls change one struct in global memory, so each push has to see what the last one
       // stored.
       return "struct V { int begin, end, room; };\n"
              "static void push(global struct V* v, int x) { if (v->end == v->room) ++v->room; v->end += x; }\n"
              "kernel void k(global struct V* v, int a) {\n" + repeat(n, "push(v, a + $); a ^= v->begin;\n") + "}\n";
     }},
    {"try blocks, for hosts", 50,
     [](int n) {
       // This first line hands compile its options. It also makes withLength leave the text out
       // for every side but the host.
       return "// -O2 -x vuz++ -Wf,--exceptions\n"
              "int f(int a) { if (a & 1) throw a; return a * 2; }\n" +
              kernel(repeat(n, "int a$ = x[$]; try { a$ = f(a); a += a$; } catch (int e) { a ^= e + a$; }\n") +
                     "x[0] = a;\n");
     }},
    {"a chain of classes", 16,
     [](int n) {
       // C0 is written here, so the loop starts at 1 and n classes come out in all.
       std::string text = "// -O2 -x vuz++\nstruct C0 { int a0; int get() { return a0; } };\n";
       for (int i = 1; i < n; ++i) {
         const std::string number = std::to_string(i);
         text += "struct C" + number + " : C" + std::to_string(i - 1) + " { int a" + number + "; };\n";
       }
       // Both a0 and get belong to C0, so each lookup goes through the whole chain of bases.
       return text + kernel("C" + std::to_string(n - 1) + " c; c.a0 = a; x[0] = c.get();\n");
     }},
    {"structures", 200,
     [](int n) {
       // Each piece copies the struct, changes two members and copies it back, so every piece
       // depends on the one before.
       return "struct S { int a, b, c[3]; };\n" +
              kernel("struct S s = {a, 1, {2, 3, 4}};\n" +
                     repeat(n, "struct S s$ = s; s$.a += x[$]; s$.c[1] ^= s.b; s = s$;\n") + "x[0] = s.a + s.c[1];\n");
     }},
    {"numbers in a table", 4000,
     [](int n) { return "constant int t[] = {" + repeat(n, "$", ", ") + "};\n" + kernel("x[0] = t[a];\n"); }},
    {"a table of zeros", 100000,
     [](int n) { return "constant int t[" + std::to_string(n) + "] = {1};\n" + kernel("x[0] = t[a];\n"); }},
    {"ways out of a loop", 100,
     [](int n) { return kernel("for (;;) {\n" + repeat(n, "if (x[a + $] > $) break;\n++a;\n") + "}\nx[0] = a;\n"); }},
    {"loops", 50,
     [](int n) { return kernel(repeat(n, "for (int i = 0; i < a; ++i) x[i + $] += x[i] * $;\n")); }},
    {"kernels", 50,
     [](int n) { return repeat(n, "kernel void k$(global int* x, int a) { x[a] = x[$] / a; x[a + 1] = a; }\n"); }},
};

// The best time of one compile and the peak memory of the process that ran them all.
struct Cost {
  double milliseconds;
  double megabytes;
};

// The milliseconds that so many threads take for `compiles` compiles.
double withThreads(unsigned threads, int compiles, void (*compile)(const std::string&), const std::string& text) {
  // The threads draw from one counter, so a faster one takes more, and exactly this many compiles
  // are timed.
  std::atomic<int> left{compiles};
  std::vector<std::thread> workers;
  std::atomic<unsigned> ready{0};
  for (unsigned i = 0; i < threads; ++i)
    workers.emplace_back([&] {
      // Not timed: it opens this thread's compiler.
      compile(text);
      // Each thread counts itself, then spins until the main thread adds one more. With 4 threads,
      // ready stops at 4 until the main thread makes it 5.
      for (++ready; ready <= threads;) std::this_thread::yield();  // start together
      while (left-- > 0) compile(text);
    });
  while (ready < threads) std::this_thread::yield();
  // Taken before the threads are let go, or the first work would be missed.
  const auto start = std::chrono::steady_clock::now();
  ++ready;
  for (std::thread& worker : workers) worker.join();
  return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
}

// Milliseconds of the processor, whatever else the machine does.
double timeOf(void (*compile)(const std::string&), const std::string& text) {
  timespec start, end;
  clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &start);
  compile(text);
  clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &end);
  // The nanoseconds may go down while the seconds go up: from 1.9 s to 2.1 s is 1000 - 800 = 200
  // ms.
  return 1e3 * (end.tv_sec - start.tv_sec) + 1e-6 * (end.tv_nsec - start.tv_nsec);
}

std::string readFile(const char* path) {
  // A file that can't be opened gives an empty text, not an error.
  std::ifstream file(path);
  return {std::istreambuf_iterator<char>(file), {}};
}

// The child compiles and sends its best time through the pipe; the parent reads that, then takes
// the child's peak memory from the system as it ends.
Cost measure(void (*compile)(const std::string&), const std::string& text, int repeats) {
  int results[2];
  if (pipe(results)) abort();
  const pid_t child = fork();
  if (!child) {
    double best = 1e9;
    // One compile more than asked, since the first is left out.
    for (int i = 0; i <= repeats; ++i) {
      auto start = std::chrono::steady_clock::now();
      compile(text);
      std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;
      if (i) best = std::min(best, time.count());
    }
    // The status is 0 if the whole number was written. _exit leaves the output buffer copied from
    // the parent unprinted.
    _exit(write(results[1], &best, sizeof best) != sizeof best);
  }
  Cost cost = {};
  // The parent's own writing end must be closed before it reads. Otherwise a child that died
  // without writing would leave the read waiting forever.
  close(results[1]);
  bool done = read(results[0], &cost.milliseconds, sizeof cost.milliseconds) == sizeof cost.milliseconds;
  close(results[0]);
  rusage usage;
  wait4(child, nullptr, 0, &usage);
  // Linux counts this in kilobytes.
  cost.megabytes = usage.ru_maxrss / 1024.0;
  if (!done) exit(1);
  return cost;
}

// ---- The parts

void besideLlvm() {
  printf("%-24s %12s %12s %7s %12s %12s\n", "LLVM IR to x86 object", "vtcCompile", "LLVM alone", "ratio",
         "peak memory", "LLVM alone");
  for (auto [name, kernels, repeats] : {std::tuple("1 kernel", 1u, 50), std::tuple("400 kernels", 400u, 5)}) {
    const std::string text = makeModule(kernels);
    // measure returns after its child has ended, so the two sides don't compete for the machine.
    const Cost ours = measure(compileWithLibrary, text, repeats), llvm = measure(compileWithLlvm, text, repeats);
    printf("%-24s %9.2f ms %9.2f ms %7.2f %9.1f MB %9.1f MB\n", name, ours.milliseconds, llvm.milliseconds,
           ours.milliseconds / llvm.milliseconds, ours.megabytes, llvm.megabytes);
  }
}

// By turns, or a change in what else runs here would count as work.
void besideClang() {
#ifdef CLANG_RESOURCES
  printf("%-24s %12s %12s %7s\n", "OpenCL C to x86 object", "vtcCompile", "clang", "ratio");
  std::istringstream programs(readFile(SMALL_PROGRAMS));
  double sums[2] = {};
  while (programs) {
    std::string text, name = "?";
    // An empty line ends a program. The name is what stands between "kernel void " (12 characters)
    // and the parenthesis: "kernel void add(" gives "add". Of several kernels the last one names
    // the program.
    for (std::string line; std::getline(programs, line) && !line.empty(); text += line + '\n')
      if (line.rfind("kernel void ", 0) == 0) name = line.substr(12, line.find('(') - 12);
    // Several empty lines in a row, or one at the file's end, give no program.
    if (text.empty()) continue;
    double best[2] = {1e9, 1e9};
    for (int turn = 0; turn < 60; ++turn) {
      best[0] = std::min(best[0], timeOf(compileOpenCL, text));
      best[1] = std::min(best[1], timeOf(compileWithClang, text));
    }
    printf("  %-22s %9.2f ms %9.2f ms %7.2f\n", name.c_str(), best[0], best[1], best[0] / best[1]);
    // Sums of times, not of ratios, so slower programs weigh more in the last row.
    for (int i = 0; i < 2; ++i) sums[i] += best[i];
  }
  printf("  %-22s %9.2f ms %9.2f ms %7.2f\n", "all", sums[0], sums[1], sums[0] / sums[1]);
#else
  puts("clang is no library here: see tools/bench.sh");
#endif
}

void inThreads() {
  const std::string kernels = readFile(TEN_KERNELS);
  constexpr unsigned kThreads[] = {1, 2, 4, 8};
  printf("%-24s", "milliseconds a compile");
  for (const unsigned threads : kThreads) printf("%3u thread%s", threads, threads > 1 ? "s" : " ");
  puts("   4 get done");
  // The last number is how many compiles are timed, shared by the threads: 16 leave two for each
  // of eight. The shorter way up to LLVM IR gets 80.
  for (const auto& [name, compile, text, compiles] :
       {std::tuple("20 kernels of LLVM IR", &compileWithLibrary, makeModule(20), 16),
        std::tuple("11 kernels of OpenCL C", &compileOpenCL, kernels, 16),
        std::tuple("  for a GPU", &compileForGpu, kernels, 16),
        std::tuple("  up to LLVM IR", &readOpenCL, kernels, 80)}) {
    double best[std::size(kThreads)];
    std::fill(std::begin(best), std::end(best), 1e9);
    // Each turn goes through all thread counts, so a slow spell doesn't fall on one of them alone.
    for (int turn = 0; turn < 5; ++turn)
      for (size_t i = 0; i < std::size(kThreads); ++i)
        best[i] = std::min(best[i], withThreads(kThreads[i], compiles, compile, text) / compiles);
    printf("%-24s", name);
    for (const double time : best) printf("%11.2f", time);
    // best[2] belongs to 4 threads, so the order of kThreads matters here. 10 ms alone and 2.5 ms
    // with four print as 4.0 times.
    printf("%8.1f times\n", best[0] / best[2]);
  }
}

// The best of each, for a process has them only once. Page faults tell how much memory is touched for the first time.
void inNewProcess() {
  printf("%-24s %22s %22s %22s\n", "a new process", "loading the library", "first compile", "second compile");
  for (const auto& [name, target] : {std::pair("  for the host", k64Bit ? " x86-64 Generic" : " x86 Generic"),
                                     std::pair("  for a GPU", " zoril Deverel")}) {
    // The three parts stand in the order in which the new process prints them, which is also that
    // of the columns.
    struct Part {
      double milliseconds = 1e9;
      long faults = 0;
    } best[3];
    for (int turn = 0; turn < 20; ++turn) {
      // The target's text begins with a space, which parts it from the command.
      FILE* const output = popen((std::string(NEW_PROCESS) + target).c_str(), "r");
      for (Part& part : best) {
        Part now;
        if (fscanf(output, "%lf %ld", &now.milliseconds, &now.faults) != 2) exit(1);
        // Time and faults are taken together, so the faults shown are those of the fastest run.
        if (now.milliseconds < part.milliseconds) part = now;
      }
      // Waits for the process to end, so that no two runs overlap.
      pclose(output);
    }
    printf("%-24s", name);
    for (const Part& part : best) printf("%7.2f ms %5ld faults", part.milliseconds, part.faults);
    puts("");
  }
}

void withLength() {
  struct Side {
    const char* name;
    void (*compile)(const std::string&);
  } const sides[] = {{"host", compileOpenCL},
                     {"GPU", compileForGpu},
#ifdef CLANG_RESOURCES
                     {"clang", compileWithClang}
#endif
  };
  printf("%-24s", "8 times the program");
  for (const Side& side : sides) printf("%28s", side.name);
  puts("");
  for (const auto& shape : kShapes) {
    printf("  %-22s", shape.name);
    for (const Side& side : sides) {
      const std::string shorter = shape.text(shape.count), longer = shape.text(8 * shape.count);
      // Such a text has options for the host. The host is the first side, so leaving out the
      // others doesn't shift a column.
      if (shorter[0] == '/' && side.compile != compileOpenCL) continue;
      // Pays for start-up before anything is timed.
      side.compile(shorter);
      double best[2] = {1e9, 1e9};
      for (int turn = 0; turn < 3; ++turn) {
        best[0] = std::min({best[0], timeOf(side.compile, shorter), timeOf(side.compile, shorter)});
        // A longer program that takes 2000 ms or more isn't timed again after the first turn.
        if (!turn || best[1] < 2000) best[1] = std::min(best[1], timeOf(side.compile, longer));
      }
      // Time in step with length would give 8, and with its square 64; the mark is set above 16.
      // 10 ms and 170 ms print as 17.0 with the mark.
      printf("%7.1f %8.1f ms %5.1f%c%s", best[0], best[1], best[1] / best[0], best[1] > 16 * best[0] ? '!' : ' ', "   ");
      // A row can take long, so each side is shown as soon as it is known.
      fflush(stdout);
    }
    puts("");
  }
}

}  // namespace

int main(int count, char** words) {
  // The order matters: besideLlvm comes first, so its children are forked before this process has
  // compiled anything that would add to their peak memory.
  const struct {
    const char* name;
    void (*run)();
  } parts[] = {{"llvm", besideLlvm}, {"clang", besideClang}, {"threads", inThreads},
               {"start", inNewProcess}, {"growth", withLength}};
  // Without an argument every part runs; a name that isn't in the table runs none.
  for (const auto& part : parts)
    if (count < 2 || !strcmp(words[1], part.name)) part.run(), puts("");
}
