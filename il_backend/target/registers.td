// The IL's registers have four channels of 32 bits. A float lives in one channel, a double in two, a float4 in all:
// so each channel, each half and each whole is a register of its own here, and all of them print the same name.
// What is read or written of it, the swizzle tells (printer/instruction_text.h).

let Namespace = "ZORIL" in {
  def sub_x : SubRegIndex<32>;
  def sub_y : SubRegIndex<32, 32>;
  def sub_z : SubRegIndex<32, 64>;
  def sub_w : SubRegIndex<32, 96>;
  def sub_xy : SubRegIndex<64>;
  def sub_zw : SubRegIndex<64, 64>;
}

class Channel<string text> : Register<text> { let Namespace = "ZORIL"; }
class Channels<string text, list<Register> parts, list<SubRegIndex> places> : RegisterWithSubRegs<text, parts> {
  let Namespace = "ZORIL";
  let SubRegIndices = places;
  let CoveredBySubRegs = true;
}

// R5 has the halves Rxy5 and Rzw5 and the channels Rx5, Ry5, Rz5 and Rw5.
// Debug information numbers the whole ones, of all families alike, and calls the others pieces of them. The first half
// has its register's number: of a piece of 64 bits, LLVM would keep none where more is computed with it.
multiclass FourChannels<int n, string text> {
  def x#n : Channel<text>;
  def y#n : Channel<text>;
  def z#n : Channel<text>;
  def w#n : Channel<text>;
  def xy#n : Channels<text, [!cast<Register>(NAME#"x"#n), !cast<Register>(NAME#"y"#n)], [sub_x, sub_y]>,
              DwarfRegNum<[n]>;
  def zw#n : Channels<text, [!cast<Register>(NAME#"z"#n), !cast<Register>(NAME#"w"#n)], [sub_z, sub_w]>;
  def NAME#n : Channels<text, [!cast<Register>(NAME#"xy"#n), !cast<Register>(NAME#"zw"#n)], [sub_xy, sub_zw]>,
               DwarfRegNum<[n]>;
}
foreach n = {1-288, 1000-1012} in defm R : FourChannels<n, "r"#n>;
foreach n = {0-255} in defm IN : FourChannels<n, "in"#n>;    // a macro's arguments
foreach n = {0-7} in defm OUT : FourChannels<n, "out"#n>;    // and results

// Registers with one use. Each holds one value, in all channels.
class Single<string text, int dwarf> : Channel<text>, DwarfRegNum<[dwarf]>;
def SP : Single<"x0[0]", 1019>;     // the top of the private stack, which grows upwards
def SDP : Single<"x0[6]", 1013>;    // where the constant data lie
def DFP : Single<"r1013", 1029>;    // the address of a stack slot, for the instruction behind
def T5 : Single<"r1014", 1014>;     // the same, for a second one
// Flags of the structurizer when all others are taken.
foreach n = {1-20} in def CFG#n : Single<"r"#!add(1030, n), !add(n, !if(!lt(n, 11), 1029, 1119))>;

// ---- Classes. Registers are allocated from r33 to r160; the others are for calls and for passes that name them.

class Values<list<ValueType> types, int size, dag members, dag order> : RegisterClass<"ZORIL", types, size, members> {
  let Size = size;
  let AltOrders = [order];
  let AltOrderSelect = [{ return 1; }];
}
class Form<string form, list<ValueType> types, int size>
    : Values<types, size, (add (sequence "R"#form#"%u", 1, 288), (sequence "R"#form#"%u", 1000, 1012),
                               (sequence "IN"#form#"%u", 0, 255), (sequence "OUT"#form#"%u", 0, 7)),
             (sequence "R"#form#"%u", 33, 160)>;

def GPR_X_32 : Form<"x", [i32, f32], 32>;
def GPR_Y_32 : Form<"y", [i32, f32], 32>;
def GPR_Z_32 : Form<"z", [i32, f32], 32>;
def GPR_W_32 : Form<"w", [i32, f32], 32>;
def GPR_32 : Values<[i32, f32], 32, (add GPR_X_32, GPR_Y_32, GPR_Z_32, GPR_W_32),
                    (add (sequence "Rx%u", 33, 160), (sequence "Ry%u", 33, 160), (sequence "Rz%u", 33, 160),
                         (sequence "Rw%u", 33, 160))>;
def GPR_XY_64 : Form<"xy", [i64, f64, v2i32, v2f32], 64>;
def GPR_ZW_64 : Form<"zw", [i64, f64, v2i32, v2f32], 64>;
def GPR_64 : Values<[i64, f64, v2i32, v2f32], 64, (add GPR_XY_64, GPR_ZW_64),
                    (add (sequence "Rxy%u", 33, 160), (sequence "Rzw%u", 33, 160))>;
def GPRV4I32 : Form<"", [v4i32, v4f32, v2i64, v2f64], 128>;

def Special : RegisterClass<"ZORIL", [i32, i64], 32, (add SP, SDP, DFP, T5, (sequence "CFG%u", 1, 20))> {
  let isAllocatable = false;
}
