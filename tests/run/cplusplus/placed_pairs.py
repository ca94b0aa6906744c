"""Other places for the pairs of random_pairs.py: the same text in a class, a template, a closure, another namespace."""
import re

# MADE is what a pair declares in front of run(), MEMBERS the same in a class; BODY is what run() does, CALLS the same
# in closures, VALUES as one expression. RUN is run()'s head: it gives an R, takes P, and is called with A. TYPES: the
# classes and numbers that the pair uses are parameters; FILL gives them, NAMES passes them on.
PLACES = [
    "namespace N { MADE RUN { BODY } } using namespace N;",
    "namespace { namespace N { MADE } using namespace N; } RUN { BODY }",
    "RUN { MADE BODY }",
    "RUN { struct L { MEMBERS RUN { BODY } }; return L().run(A); }",
    "struct W { MEMBERS static RUN { BODY } }; RUN { return W::run(A); }",
    "struct W { MEMBERS RUN; }; R W::run(P) { BODY } RUN { return W().run(A); }",
    "struct W { MEMBERS }; template <TYPES> struct V : W { RUN; }; template <TYPES> R V<NAMES>::run(P) { BODY } "
    "RUN { return V<FILL>().run(A); }",
    "MADE template <TYPES> R go(P) { BODY } RUN { return go<FILL>(A); }",
    "template <TYPES> R go(P) { MADE BODY } RUN { return go<FILL>(A); }",
    "template <TYPES> R go(P) { struct L { MEMBERS RUN { BODY } }; return L().run(A); } RUN { return go<FILL>(A); }",
    "template <TYPES> struct W { MEMBERS static RUN { BODY } }; RUN { return W<FILL>::run(A); }",
    "template <TYPES> struct W { MEMBERS RUN; }; template <TYPES> R W<NAMES>::run(P) { BODY } "
    "RUN { return W<FILL>().run(A); }",
    "MADE struct W { RUN; }; R W::run(P) { BODY } RUN { return W().run(A); }",
    "MADE void go(int = (VALUES 1)) { } RUN { go(); }",
    "MADE struct W { int i; W() : i((VALUES 1)) { } }; RUN { W t; }",
    "MADE template <TYPES> struct W { int i; W(int j = (VALUES 1)) : i((VALUES j)) { } }; RUN { W<FILL> t; }",
    "template <class Q> struct O { template <TYPES> struct W { MEMBERS template <class> RUN; }; }; template <class Q> "
    "template <TYPES> template <class> R O<Q>::W<NAMES>::run(P) { BODY } "
    "RUN { return O<int>::W<FILL>().run<int>(A); }",
    "namespace N { MADE RUN; } R N::run(P) { BODY } RUN { return N::run(A); }",
    "namespace N { MADE struct W { struct V { RUN; }; }; } R N::W::V::run(P) { BODY } RUN { return N::W::V().run(A); }",
    "namespace N { namespace O { MADE } using namespace O; } namespace Q { using namespace N; RUN { BODY } } "
    "namespace V = Q; RUN { return V::run(A); }",
    "MADE struct W { int i; friend R go(W THEN P) { BODY } }; RUN { W t = W(); return go(t THEN A); }",
    "MADE template <TYPES> struct W { friend R go(W THEN P) { BODY } }; RUN { return go(W<FILL>() THEN A); }",
    "struct W { MEMBERS R operator()(P) const { BODY } }; RUN { return W()(A); }",
    "MADE struct W { operator int() const { BODY return 1; } }; RUN { int i = W(); }",
    "MADE struct W { template <class Q> R operator[](Q (*)[1]) { BODY } }; RUN { W t; t[(int (*)[1])0]; }",
    "MADE struct W { W() { BODY } }; RUN { W t; }",
    "MADE struct W { ~W() CAN_THROW { BODY } }; RUN { W t; }",
    "template <TYPES> struct W { MEMBERS W(); ~W() CAN_THROW; }; template <TYPES> W<NAMES>::W() { BODY } "
    "template <TYPES> W<NAMES>::~W() CAN_THROW { BODY } RUN { W<FILL> t; }",
    "template <class, TYPES> struct W; template <TYPES> struct W<Z *, NAMES> { MEMBERS RUN { BODY } }; "
    "RUN { return W<int *, FILL>().run(A); }",
    "template <TYPES, int = 1> struct W { }; template <TYPES> struct W<NAMES, 3> { MEMBERS static RUN; }; "
    "template <TYPES> R W<NAMES, 3>::run(P) { BODY } RUN { return W<FILL, 3>::run(A); }",
    "template <class> struct W; template <> struct W<int> { MEMBERS RUN; }; R W<int>::run(P) { BODY } "
    "RUN { return W<int>().run(A); }",
    "MADE template <class> R go(P); template <> R go<int>(P) { BODY } RUN { return go<int>(A); }",
    "template <TYPES> struct W { MEMBERS RUN; }; template <TYPES> R W<NAMES>::run(P) { BODY } "
    "template struct W<FILL>; RUN { return W<FILL>().run(A); }",
    "MADE struct W { template <TYPES> void go(int = (VALUES 1)) { } }; RUN { W().go<FILL>(); }",
    "MADE struct V { V(int) { } }; struct W : V { int i[2]; W() : V((VALUES 1)) { i[(VALUES 1)] = (VALUES 1); } }; "
    "RUN { W t; }",
    "MADE RUN { static int V = (VALUES 1); }",
    "MADE RUN { if (int V = (VALUES 1)) while (V && (VALUES 1)) V = 0; }",
    "MADE RUN { struct W { int i, j[2]; } t = { (VALUES 1), { (VALUES 2) } }; t.i ? (VALUES 1) : 0; }",
    "MADE RUN { for (int V = 0; V < 2; ++V) switch (V) { default: continue; case 1: { BODY } } }",
    "MADE extern \"C\" { struct W { RUN; }; } R W::run(P) { BODY } RUN { return W().run(A); }",
    "union W { int i; MEMBERS RUN { BODY } }; RUN { return W().run(A); }",
    "struct V { MEMBERS }; struct O : V { }; struct Q : private O { RUN { BODY } }; RUN { return Q().run(A); }",
]
# What kernels don't have.
HOSTED = [
    "struct V { virtual RUN = 0; virtual ~V() { } }; struct W : V { MEMBERS RUN { BODY } }; "
    "RUN { W t; V *p = &t; return p->run(A); }",
    "struct V { MEMBERS virtual RUN { } }; struct O : virtual V { int i; }; struct Q : virtual V { int j; RUN { BODY } "
    "}; struct W : O, Q { }; RUN { W t; O &o = t; return o.run(A); }",
    "template <TYPES> struct V { MEMBERS virtual RUN { BODY } }; struct W : V<FILL> { RUN { return V::run(A); } }; "
    "RUN { return W().run(A); }",
    "MADE R go(P) { BODY } template <R (*V)(P)> R O(P) { return V(A); } RUN { R (*V)(P) = &O<go>; return V(A); }",
    "struct W { MEMBERS RUN { BODY } }; RUN { R (W::*V)(P) = &W::run; return (W().*V)(A); }",
    "MADE template <TYPES> static R go(P) { BODY } RUN { R (*const V[])(P) = { 0, go<FILL> }; return V[1](A); }",
    "MADE RUN { try { BODY } catch (int) { throw; } }",
    "MADE R go(P) try { BODY } catch (int) { throw; } RUN { return go(A); }",
    "MADE RUN { try { throw 'a'; } catch (char) { BODY } }",
    "MADE struct W { int i; W() try : i((VALUES 1)) { BODY } catch (int) { } }; RUN { W t; }",
    "MADE struct W { W() { BODY } }; RUN { delete new W; }",
    "MADE RUN { int *V = new int((VALUES 1)); *V += (VALUES 1); delete V; }",
    "MADE static int V; struct W { int i; W() : i((VALUES 1)) { } }; RUN { static W t; static W &V = *new W(t); "
    "delete &V; }",
]
MODERN = [
    "RUN { return [&]() -> R { MADE BODY }(); }",
    "MADE RUN { CALLS }",
    "MADE template <TYPES> R go(P) { CALLS } RUN { return go<FILL>(A); }",
    "MADE template <TYPES> R go(P) { return [=]() mutable -> R { BODY }(); } RUN { return go<FILL>(A); }",
    "template <TYPES> struct W { MEMBERS RUN { CALLS } }; RUN { return W<FILL>().run(A); }",
    "template <TYPES> struct W { MEMBERS RUN { return [&]() -> R { return [=]() mutable -> R { BODY }(); }(); } }; "
    "RUN { return W<FILL>().run(A); }",
    "MADE void go(int = []() { BODY return 1; }()) { } RUN { go(); }",
    "MADE struct W { int i; W() : i([]() { BODY return 1; }()) { } }; RUN { W t; }",
    "template <TYPES> struct W { MEMBERS int i; W(int j = []() { BODY return 1; }()) : i([&]() { BODY return j; }()) "
    "{ } }; RUN { W<FILL> t; }",
    "struct W { int V; MEMBERS RUN { int O = 1; return [=, &O]() mutable -> R { O += V; return [&, O]() mutable -> R { "
    "V += O; BODY }(); }(); } }; RUN { return W().run(A); }",
    "template <TYPES> struct W { MEMBERS template <class Q> R go(Q f) { return f(); } RUN { return go([&, this]() -> R "
    "{ BODY }); } }; RUN { return W<FILL>().run(A); }",
    "inline namespace N { MADE } RUN { auto V = [=]() -> R { BODY }; auto O = V; return O(); }",
    "MADE template <TYPES> auto go(P) -> R { BODY } RUN { return go<FILL>(A); }",
    "MADE template <class... Q> R go(P THEN Q...) { BODY } RUN { return go(A THEN 1, 'a'); }",
    "template <TYPES> struct W { MEMBERS template <class... Q> RUN; }; template <TYPES> template <class... Q> R "
    "W<NAMES>::run(P) { return [&]() -> R { BODY }(); } RUN { return W<FILL>().template run<int, char>(A); }",
]
NUMBER = r"(?<![\w.\"'])([1-9]\d?)(?![\w.\"'])"
INSIDE = r"\((?:[^()]|\((?:[^()]|\((?:[^()]|\([^()]*\))*\))*\))*\)"


def end_of_block(text, at):
    depth = 1
    while depth:
        depth += {"{": 1, "}": -1}.get(text[at], 0)
        at += 1
    return at


def as_members(text):
    """Other members use functions and values without an object."""
    result, start, depth = "", 0, 0
    for at, sign in enumerate(text):
        depth += (sign in "{(") - (sign in "})")
        head = text[start:at + 1].partition("{")[0]
        if not depth and (sign == ";" or sign == "}" and re.search(r"\) (const )?$|^ *(namespace|extern) ", head)):
            template = re.match(r" *(template <.*?> (?=[\w:]))*", head)[0]
            rest = text[start + len(template):at + 1]
            is_other = re.match("(struct|union|enum|typedef|using|static|extern|template) ", rest)
            result += template + "static " * (not is_other and bool(re.search("[(=]", head))) + rest
            start = at + 1
    return result + text[start:]


def fitting(made, result, body, behind, is_modern):
    """The places that such a pair can have."""
    is_kernel = result == "int"
    is_local = (re.match("[\\s;]*(struct|union|enum|typedef|$)", made) and
                not re.search("template|namespace|extern \"", made))
    for place in PLACES + HOSTED * (not is_kernel) + MODERN * is_modern:
        is_refused = bool(made.startswith("}") or behind.strip()) and not place.startswith("MADE")
        is_refused |= "<>" in place and bool(behind.strip())
        is_refused |= not is_local and bool(re.search(r"{ (MADE|struct L)", place))
        is_refused |= "MEMBERS" in place and bool(re.search(
            r"\b(struct|union) [^;{(]*::\w+ [:{]|namespace|extern \"|template <>|::run\(\w* ?[^();]*\) {", made))
        is_refused |= (is_kernel or bool(re.search(r"\breturn [^;]", body))) and bool(
            re.search(r"\b1[;)]|0\]; }|t; }|new W", place))
        is_refused |= "VALUES" in place and not re.fullmatch(rf"[ {{]*(show{INSIDE}; *)+[ }}]*", body)
        is_refused |= "TYPES" in place and "::" in behind        # an instance may know what comes behind the template
        # Where a local class of a template has a closure as default argument, clang++ ends itself.
        is_refused |= "[]()" in place and bool(behind.strip())
        is_refused |= "[]()" in made and bool(re.search(r"R go\(P\) { (MADE|struct L)", place))
        if not is_refused:
            yield place


def placed(chance, pair, around, is_modern, turn=""):
    """A pair in one of the places, and its name; `around` is what its program has. Each `turn` has its own names."""
    head = chance.choice(list(re.finditer(r"\b(?:static )?(int|void) run\(([^()]*)\) \{", pair)))
    end = end_of_block(pair, head.end())
    made, (result, parameters), body, behind = pair[:head.start()], head.groups(), pair[head.end():end - 1], pair[end:]
    place = chance.choice(list(fitting(made, result, body, behind, is_modern)))
    own = re.sub(r"\b([WVOLQNZ]|go)\b", rf"\1{turn}", place)
    is_inside = place.startswith("template <TYPES>")
    used = body + made * is_inside

    def some(found):
        return [name for name in dict.fromkeys(found)
                if re.search(rf"(?<![.>:\w]){name}\b", used) and chance.random() < 0.6]

    classes = r"^(?:struct|union) (\w+)(?= [:{])|^typedef [^(){}]* (\w+)(?=;$)"
    if place.startswith("MADE"):
        around += "\n" + re.sub(r"(?<=[;}]) (?=struct|union|typedef)", "\n", made)
    types = some(one or other for one, other in re.findall(classes, around, re.M))
    numbers = []
    if "TYPES" in place and chance.random() < 0.5:
        numbers = sorted({*re.findall(NUMBER, used)})
        body = re.sub(NUMBER, rf"n{turn}\1", body)
        made = re.sub(NUMBER, rf"n{turn}\1", made) if is_inside else made
    objects = []                       # which types they have is deduced
    if place.startswith("MADE template <TYPES> R go") and result == "void" and chance.random() < 0.5:
        known = re.findall(r"^static [^(){};]*?(\w+)(?=[\[(;]| =)", around, re.M)
        objects = some(name for name in known if known.count(name) == 1)
    calls = re.sub(rf"\b(?:(?:show|note){INSIDE}|r = [^;{{}}]*);",
                   lambda found: chance.choice(["[&]() { %s }();", "[=]() mutable { %s }();",
                                                "[&]() { [=]() mutable { %s }(); }();"]) % found[0], body)
    texts = {
        "MADE": made, "MEMBERS": as_members(made), "BODY": body, "CALLS": calls, "R": result,
        "VALUES": re.sub("[{}]", "", body).replace(";", ","), "RUN": f"{result} run({parameters})",
        "P": ", ".join([parameters] * bool(parameters) + [f"T{name} &{name}" for name in objects]),
        "A": ", ".join(re.findall(r"\w+(?=,|$)", parameters) + objects),
        "THEN": "," if parameters else "",
        "TYPES": ", ".join([f"class Z{turn}", *(f"class {name}" for name in types),
                            *(f"int n{turn}{n}" for n in numbers), *(f"class T{name}" for name in objects)]),
        "NAMES": ", ".join([f"Z{turn}", *types, *(f"n{turn}{n}" for n in numbers)]),
        "FILL": ", ".join(["int", *types, *numbers])}
    return re.sub(r"\b[A-Z]+\b", lambda found: texts.get(found[0], found[0]), own) + behind, place
