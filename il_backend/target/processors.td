// Features and processors of the GPU targets. Older ones have no code generator: subtarget.cpp names them.

class Feature<string name, string flag, string text> : SubtargetFeature<name, flag, "true", text>;

def Feature64BitPtr : Feature<"64bitptr", "Is64BitPtr", "Specify if 64bit addressing should be used.">;
def FeatureBarrierDetect : Feature<"barrier_detect", "BarrierDetect",
    "Enable duplicate barrier detection(Verra or later).">;
def FeatureByteStore : Feature<"byte_addressable_store", "ByteStore", "Enable byte addressable stores">;
def FeatureDebug : Feature<"debug", "Debug",
    "Debug mode is enabled, so disable hardware accelerated address spaces.">;
def FeatureEBB : Feature<"ebb", "EnableEBB", "Read the sources of copies behind register allocation">;
def FeatureFp64 : Feature<"fp64", "Fp64", "Enable 64bit double precision operations">;
def FeatureFlatAS : Feature<"flatas", "FlatAS",
    "Enable flat address space override for global/local/scratch/constant memory.">;
def FeatureHalfOps : Feature<"half-ops", "HalfOps", "Supports operations on f16.">;
def FeatureImages : Feature<"images", "Images", "Enable image functions">;
def FeatureMacroDB : Feature<"macrodb", "MacroDB", "Use internal macrodb, instead of macrodb in driver">;
def FeatureMetadata30 : Feature<"metadata30", "Metadata30",
    "Enable generation of version 3.0 of the metadata spec">;
def FeatureMultiUAV : Feature<"multi_uav", "MultiUAV", "Generate multiple UAV code(Verra family or later)">;
def FeatureNoAlias : Feature<"noalias", "NoAlias", "assert that all kernel argument pointers are not aliased">;
def FeatureNoInline : Feature<"no-inline", "NoInline", "specify whether to not inline functions">;
def FeatureShortOps : Feature<"short-ops", "ShortOps", "Supports operations on i16.">;
def FeatureSmallGlobalObjects : Feature<"small-global-objects", "SmallGlobalObjects",
    "Specify that when using 64-bit pointers, no object will be large enough or span 32-bit boundary to require 64-bit addressing calculations">;
def FeatureStackUAV : Feature<"stack-uav", "StackUAV", "Use stack UAV for stack variables">;
def FeatureMacroCall : Feature<"macro-call", "MacroCall", "Use outline macro for function call">;
foreach size = [16, 32, 64, 128, 256] in    // the size itself is read from the text
  def FeatureGroup#size : Feature<"mwgs-3-"#size#"-1-1", "GroupSizeGiven", "Maximum workgroup size of "#size>;

defvar single = [FeatureByteStore, FeatureImages];
foreach name = ["lorrimer", "marrack", "nethery", "vessick", "wendal", "ystrel"] in
  def : ProcessorModel<name, NoSchedModel, single>;
foreach name = ["deverel", "emberly", "fosset", "galvor04", "garrant", "hestel00", "hobard", "ilkmar", "jandrel",
                "kelderm", "kessock", "lunden", "mervale", "norling", "orbeck", "pellow", "quessel", "rendle",
                "stavel", "tobberly", "torvane", "ulverin", "uskarn", "velmar", "wrenlow", "zenvik"] in
  def : ProcessorModel<name, NoSchedModel, !listconcat(single, [FeatureFp64])>;
