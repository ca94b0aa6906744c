#!/usr/bin/env python3
"""spircc [--today] [-m32|-m64] [clang's options] FILE.cl: prints an OpenCL C file as SPIR 1.2, as clang compiles it.

Today's clang writes its own kind: it hangs what it knows of kernels on these, gives images of each access a type, hides
samplers behind pointers, and passes lists of events as generic pointers. Here they are as SPIR 1.2 has them; with
--today as clang leaves them."""
import re
import subprocess
import sys

arguments = sys.argv[1:]
is_narrow = "-m32" in arguments or ("@VTC_BITS@" == "32" and "-m64" not in arguments)
is_today = "--today" in arguments
arguments = [a for a in arguments if a not in ("-m32", "-m64", "--today")]
BITS = "32" if is_narrow else "64"
LAYOUT = (f"e-p:{BITS}:{BITS}:{BITS}-i1:8:8-i8:8:8-i16:16:16-i32:32:32-i64:64:64-f32:32:32-f64:64:64-v16:16:16-v24:32:32-"
          "v32:32:32-v48:64:64-v64:64:64-v96:128:128-v128:128:128-v192:256:256-v256:256:256-v512:512:512-v1024:1024:1024")

command = ["@LLVM_BIN@/clang", "-x", "cl", "-cl-std=CL1.2", "-w", "-fstack-protector-strong", "-ffp-contract=off", *([] if is_today else ["-fno-discard-value-names"]),
           *([] if "-cl-no-stdinc" in arguments else ["-Xclang", "-finclude-default-header"]), f"--target=spir{'' if is_narrow else '64'}", "-O1", "-S", "-emit-llvm", "-o", "-"]
done = subprocess.run(command + arguments, stdout=subprocess.PIPE, text=True)
if done.returncode:
    sys.exit(done.returncode)
text = done.stdout
if is_today:
    print(text)
    sys.exit()


def sub(pattern, replacement):
    global text
    text = re.sub(pattern, replacement, text, flags=re.M)


def image_code(match):
    name = "ocl_" + match[1].replace("_", "")
    return f"{len(name)}{name}"


sub(r"^target datalayout.*", f'target datalayout = "{LAYOUT}"')
sub(r"^target triple.*", f'target triple = "spir{"" if is_narrow else "64"}-unknown-unknown"')
sub(r"%opencl\.(image\w+?)_[rw][ow]_t", r"%opencl.\1_t")
sub(r"\d+ocl_(image\w+?)_[rw][ow]", image_code)

# Samplers are numbers.
sub(r"^%opencl\.sampler_t = .*\n", "")
sub(r"%opencl\.sampler_t addrspace\(2\)\*", "i32")
sub(r"call \w*\s?i32 @__translate_sampler_initializer\((i32 \d+)\)( #\d+)?", r"bitcast \1 to i32")
sub(r"^declare .*@__translate_sampler_initializer.*\n", "")
sub(r"\bi32 ((nocapture|readnone|readonly|writeonly|noalias|nonnull) )+", "i32 ")

sub(r"PU3AS49ocl_event", "P9ocl_event")
sub(r"%opencl\.event_t\* addrspace\(4\)\*", "%opencl.event_t**")
sub(r"addrspacecast (%opencl\.event_t\*\* )", r"bitcast \1")

# Kernels: !opencl.kernels lists them.
NOTES = r"kernel_arg_\w+|work_group_size_hint|reqd_work_group_size|vec_type_hint"
nodes = dict(re.findall(r"(?m)^!(\d+) = (?:distinct )?!\{(.*)\}$", text))
kernels, lists = [], []
for match in re.finditer(r"(?m)^define [^@\n]*spir_kernel void @([\w.]+)\((.*)\) (?:local_)?.*?((?: !\w+ !\d+)*) \{$", text):
    name, parameters, attached = match.groups()
    types = [re.match(r"(?:<[^>]+>|%[\w.\"]+|\w+)(?: addrspace\(\d\))?\**(?: addrspace\(\d\)\*)*", p)[0]
             for p in filter(None, re.split(r", (?![^<(]*[>)])", parameters))]
    operands = [f"void ({', '.join(types)})* @{name}"]
    for key, node in re.findall(rf"!({NOTES}) !(\d+)", attached):
        lists.append(f'!{{!"{key}"{", " if nodes[node] else ""}{nodes[node]}}}')
        operands.append(f"!{1000000 + len(lists)}")
    kernels.append("!{" + ", ".join(operands) + "}")
sub(rf" !({NOTES}) !\d+", "")

# What was two functions or types before may be one now.
lines, seen = [], set()
for line in text.splitlines():
    what = re.match(r"declare .*?(@[\w.]+)|(%opencl\.\w+) = type", line)
    key = what and (what[1] or what[2])
    if key in seen:
        continue
    if key:
        seen.add(key)
    lines.append(line)
print("\n".join(lines))
first = 1000001 + len(lists)
for number, node in enumerate(lists + kernels):
    print(f"!{1000001 + number} = {node}")
print("!opencl.kernels = !{" + ", ".join(f"!{first + i}" for i in range(len(kernels))) + "}")
