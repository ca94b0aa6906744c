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
    is_local = re.match("[\\s;]*(struct|union|enum|typedef|$)", made) and not re.search("template|namespace", made)
    for place in PLACES + MODERN * is_modern:
        is_refused = bool(made.startswith("}") or behind.strip()) and not place.startswith("MADE")
        is_refused |= not is_local and bool(re.search(r"{ (MADE|struct L)", place))
        is_refused |= "MEMBERS" in place and bool(re.search(r"\b(struct|union) [^;{(]*::\w+ [:{]", made))
        is_refused |= result == "int" and bool(re.search(r"\b1[;)]", place))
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
    own = re.sub(r"\b([WVOLQN]|go)\b", rf"\1{turn}", place)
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
        "TYPES": ", ".join([f"class Z{turn}", *(f"class {name}" for name in types),
                            *(f"int n{turn}{n}" for n in numbers), *(f"class T{name}" for name in objects)]),
        "NAMES": ", ".join([f"Z{turn}", *types, *(f"n{turn}{n}" for n in numbers)]),
        "FILL": ", ".join(["int", *types, *numbers])}
    return re.sub(r"\b[A-Z]+\b", lambda found: texts.get(found[0], found[0]), own) + behind, place
