// Complex numbers go to functions that another compiler of 64-bit hosts has made, and come back.
// RUN: [ %host = x86 ] || { for l in 0 3; do %binaries objects "-w -Wf,--opencl=0 -O$l" %s %t.o && \
// RUN:   gcc -w -no-pie -DOTHER -x c %s -x none %t.o -o %t && %t || exit 1; done; }
typedef _Complex double number;
typedef _Complex float small;
number times(int n, number z, small f, number (*next)(number));
int ours(int);
number old();
#ifdef OTHER
number times(int n, number z, small f, number (*next)(number)) { return next(z * n) - f; }
int main() { return !(ours(1) == 1 && old(2.0 + 1.0i, 1.0fi) == 2); }
#else
static number turned(number z) { return z * 1.0i; }
int ours(int x) { return times(2, 3 + 4.0i, x, turned) == -9 + 6.0i; }
number old(z, f) number z; small f; { return z - f; }
#endif
