#!/usr/bin/env python3
"""Is each instance of a template a thing of its own, however little its arguments differ from another one's?

    names_of_instances.py BUILD/run       what is wrong
    names_of_instances.py plain|modern    prints the program

Each instance has a static member, a function with a static variable, a type that a function is overloaded for, and a
type_info. All get the instance's number; then all are read again.
"""
import subprocess
import sys
import tempfile

from template_arguments import DECLARATIONS, KINDS, MODERN, declarations_of


def program(is_modern):
    text = ["namespace std { class type_info { char none; }; }", DECLARATIONS, MODERN * is_modern,
            "static int wrong, first, count;",
            "static void expect(int number, int found) { if (number != found && !wrong++) first = number; }",
            "static const std::type_info *infos[1000];"]
    write, read = [], []
    for kind in KINDS:
        if kind.is_modern and not is_modern:
            continue
        n, parameters, names = kind.name, kind.parameters, kind.names
        text.append(declarations_of(kind) + f"""
template <{parameters}> struct In_{n} {{ static int number; static int place() {{ return {kind.place}; }} }};
template <{parameters}> int In_{n}<{names}>::number;
template <{parameters}> int &own_{n}() {{ static int number; return number; }}""")
        for i, argument in enumerate(kind.arguments):
            number = len(write) + 1
            write.append(f"  In_{n}<{argument} >::number = own_{n}<{argument} >() = {number};"
                         f" infos[count++] = &typeid(In_{n}<{argument} >);")
            read.append(f"  expect({number}, In_{n}<{argument} >::number); expect({number}, own_{n}<{argument} >());"
                        f" expect({i}, In_{n}<{argument} >::place());")
    if is_modern:                      # where the first pack ends
        text.append("template <class... T, class... U> int &own_lists(List<T...>, List<U...>) { static int x; return x; }")
        lists = ["", "int", "int, int", "int, int, int"]
        for i in range(len(lists)):
            call = f"own_lists(List<{lists[i]}>(), List<{lists[-1 - i]}>())"
            write.append(f"  {call} = {i}; infos[count++] = &typeid(int[{i + 100}]);")
            read.append(f"  expect({i}, {call});")
    text += ['extern "C" void test(int *o) {', *write, *read,
             "  for (int i = 0; i < count; ++i)",
             "    for (int k = 0; k < i; ++k) expect(i + 1, infos[i] == infos[k] ? k + 1 : i + 1);",
             f"  o[0] = wrong; o[1] = first; o[2] = count;\n}}"]
    return "\n".join(text) + "\n", len(write)


if __name__ == "__main__":
    if sys.argv[1] in ("plain", "modern"):
        print(program(sys.argv[1] == "modern")[0])
        sys.exit()
    failed = False
    for is_modern in (False, True):
        text, count = program(is_modern)
        with tempfile.NamedTemporaryFile("w", suffix=".cl") as file:
            file.write(text)
            file.flush()
            options = "-w " + "-Wf,--c++11 " * is_modern + "-Wf,--opencl=0 -x vuz++ -Wf,--rtti"
            done = subprocess.run([*sys.argv[1].split(), "-k", "test", "-o", options, file.name, "i32[3]:0"],
                                  capture_output=True, text=True)
        if f"i32[]:0,0,{count}" not in done.stdout:
            print(f"{'modern' if is_modern else 'plain'}: {(done.stdout + done.stderr)[:3000]}")
            failed = True
    sys.exit(failed)
