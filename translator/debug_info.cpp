/*
 * Turns the source's positions, scopes and variables into LLVM debug metadata through one
 * DIBuilder. A function starts with beginFunction, which pushes its subprogram on `scopes`;
 * beginBody follows, blocks are opened and closed in pairs, and endFunction takes the subprogram
 * off again. New locations and local variables belong to the innermost scope, and lastFile and
 * lastLine save setting the same line twice. Files and namespaces are made at first use and kept
 * in maps. finish must come last, since it completes the metadata.
 */
#include "translator/debug_info.h"

#include <llvm/BinaryFormat/Dwarf.h>
#include <llvm/IR/Module.h>
#include <llvm/Support/FileSystem.h>
#include <llvm/Support/Path.h>

#include "frontend/base/settings.h"
#include "frontend/il/source_file.h"
#include "frontend/lowering/source_view.h"
#include "frontend/symbols/symbol.h"
#include "frontend/types/type_test.h"
#include "translator/function_translator.h"

using namespace fe;

T2lDebugInfo::T2lDebugInfo(llvm::Module& module) : enabled(opt.debuginfo), builder(module) {
  if (!enabled) return;
  // LLVM drops debug information from a module whose version flag is missing or doesn't match its
  // own.
  module.addModuleFlag(llvm::Module::Warning, "Debug Info Version", llvm::DEBUG_METADATA_VERSION);
  const unsigned language = is_cplusplus() ? llvm::dwarf::DW_LANG_C_plus_plus : llvm::dwarf::DW_LANG_C89;
  const il_source_file* source = primary_source_file();
  const std::string& name = module.getModuleIdentifier();
  // Enters the main file under the module's name before the compile unit asks for it, so that
  // fileNamed finds this entry for the unit and for later positions in that file.
  if (source && name != source->file_name) files[source->file_name] = builder.createFile(name, "");
  unit = builder.createCompileUnit(language, fileNamed(source ? source->file_name : ""), "vuz", false, "", 0);
}

void T2lDebugInfo::finish() {
  if (enabled) builder.finalize();
}

// --- Places

llvm::DIFile* T2lDebugInfo::fileNamed(const char* name) {
  // The map compares pointers, not texts, so the same name at another address gets its own entry.
  // A new name is made absolute and split: src/a.cl in /work becomes a.cl in /work/src.
  llvm::DIFile*& file = files[name];
  if (file) return file;
  llvm::SmallString<128> path(name);
  llvm::sys::fs::make_absolute(path);
  return file = builder.createFile(llvm::sys::path::filename(path), llvm::sys::path::parent_path(path));
}

T2lDebugInfo::Place T2lDebugInfo::placeOf(const source_position& position) {
  const source_line line = position ? source_file_for_seq(position.seq) : source_line{};
  if (!line.file) return {unit->getFile(), 0};
  return {fileNamed(line.file->file_name), line.line};
}

void T2lDebugInfo::changeLocation(llvm::IRBuilder<>& ir, const source_position& position) {
  if (!position || scopes.empty()) return;
  const Place place = placeOf(position);
  // A place without a line leaves the location as it was. The test doesn't look at the scope, so
  // whoever changes `scopes` must call resetLocation, or instructions on the same line would stay
  // in the old scope.
  if (!place.line || (place.file == lastFile && place.line == lastLine)) return;
  lastFile = place.file;
  lastLine = place.line;
  llvm::DIScope* scope = scopes.back();
  if (scope->getFile() != place.file) scope = builder.createLexicalBlockFile(scope, place.file);  // included in a block
  ir.SetCurrentDebugLocation(llvm::DILocation::get(ir.getContext(), place.line, position.column, scope));
}

// --- Scopes

llvm::DIScope* T2lDebugInfo::namespaceOf(const il_namespace* space) {
  llvm::DINamespace*& known = namespaces[space];
  if (known) return known;
  const char* name = space->symbol->header == unnamed_namespace_symbol_header() ? "" : sourceNameOf(*space);
  llvm::DINamespace* made = builder.createNameSpace(homeOf(space, nullptr), name, space->is_inline);
  // Looked up again because homeOf may have added the enclosing namespaces, and a DenseMap that
  // grows moves its entries, which leaves `known` dangling.
  return namespaces[space] = made;
}

llvm::DIScope* T2lDebugInfo::homeOf(const source_corresp* entity, llvm::DIScope* outside) {
  const il_scope* home = is_cplusplus() ? home_in_source(entity) : nullptr;
  if (home && home->kind == sck_class) return debugType(home->assoc_type);
  return home && home->kind == sck_namespace ? namespaceOf(home->assoc_namespace) : outside;
}

// Who may use a member, where its class doesn't say it for all.
llvm::DINode::DIFlags T2lDebugInfo::accessOf(const source_corresp* entity, const llvm::DIScope* home) {
  static constexpr llvm::DINode::DIFlags kFlags[] = {llvm::DINode::FlagPublic, llvm::DINode::FlagProtected,
                                                     llvm::DINode::FlagPrivate, llvm::DINode::FlagPrivate};
  // Debuggers assume private members in a class and public ones in a struct or union, so only
  // deviations get a flag: a private member of a struct does, one of a class doesn't. `home`
  // mustn't be null.
  const auto* type = llvm::dyn_cast<llvm::DICompositeType>(home);
  const access_kind usual = type && type->getTag() == llvm::dwarf::DW_TAG_class_type ? ak_private : ak_public;
  return !type || entity->access == usual ? llvm::DINode::FlagZero : kFlags[entity->access];
}

// What the linker calls it, where that says more. Names of C++ aren't: debuggers would take them for the source's.
llvm::StringRef T2lDebugInfo::linkageNameOf(const source_corresp& entity) {
  return is_cplusplus() && entity.alt_name ? "" : entity.name;
}

void T2lDebugInfo::beginFunction(const il_routine* routine, llvm::Function* function, const source_position& start) {
  if (!enabled) return;
  const Place place = placeOf(start);
  auto flags = llvm::DISubprogram::SPFlagDefinition;
  if (function->hasLocalLinkage()) flags |= llvm::DISubprogram::SPFlagLocalToUnit;
  llvm::DIScope* home = homeOf(routine, place.file);
  llvm::DISubprogram* subprogram =
      builder.createFunction(home, sourceNameOf(*routine), linkageNameOf(*routine), place.file, place.line,
                             debugRoutineType(skip_typerefs(routine->type)), place.line,
                             llvm::DINode::FlagPrototyped | accessOf(routine, home), flags);
  function->setSubprogram(subprogram);
  scopes.push_back(subprogram);
  resetLocation();
}

void T2lDebugInfo::beginBody(const source_position& start, llvm::IRBuilder<>& ir) {
  if (!enabled) return;
  // Set directly, past the tests of changeLocation, so that a location exists even if the position
  // has no line. lastLine stays 0, and the first statement still sets its own.
  ir.SetCurrentDebugLocation(llvm::DILocation::get(ir.getContext(), placeOf(start).line, start.column, scopes.back()));
}

void T2lDebugInfo::endFunction(llvm::IRBuilder<>& ir, const source_position& end) {
  if (!enabled) return;
  // Makes sure that the closing line is set even if it was the last one. The scope is popped only
  // afterwards, since changeLocation needs it.
  resetLocation();
  changeLocation(ir, end);
  scopes.pop_back();
}

void T2lDebugInfo::openLexicalBlock(const il_statement* block) {
  if (!enabled) return;
  const Place place = placeOf(block->position);
  scopes.push_back(builder.createLexicalBlock(innermostScope(), place.file, place.line, block->position.column));
  resetLocation();
}

void T2lDebugInfo::closeLexicalBlock(llvm::IRBuilder<>& ir, const il_statement* block) {
  if (!enabled) return;
  // The end of the block still belongs to the block, so its location is set before the pop. The
  // reset then lets the next statement set its location in the outer scope, even on the same line.
  changeLocation(ir, block->end_position);
  scopes.pop_back();
  resetLocation();
}

// --- Variables

void T2lDebugInfo::declareVariable(const il_variable* variable, unsigned argument, llvm::Value* storage,
                                   llvm::IRBuilder<>& ir) {
  if (!enabled || prefix_of(variable).made_while_lowering) return;
  const Place place = placeOf(variable->decl_position);
  const llvm::StringRef name = variableName(variable);
  // Of an object that is passed by its address the source knows the object alone.
  llvm::DIType* type =
      debugType(variable->holds_address ? skip_typerefs(variable->type)->pointed_type : variable->type);
  llvm::SmallVector<uint64_t, 1> way;
  // In both cases the storage holds the object's address rather than the object, so the debugger
  // must follow the pointer once.
  if (variable->holds_address || variable->result_parameter) way.push_back(llvm::dwarf::DW_OP_deref);
  const auto flags =
      variable->is_this ? llvm::DINode::FlagArtificial | llvm::DINode::FlagObjectPointer : llvm::DINode::FlagZero;
  llvm::DILocalVariable* local = argument
                                     ? builder.createParameterVariable(innermostScope(), name, argument, place.file,
                                                                       place.line, type, false, flags)
                                     : builder.createAutoVariable(innermostScope(), name, place.file, place.line, type);
  auto* location = llvm::DILocation::get(ir.getContext(), place.line, variable->decl_position.column, innermostScope());
  builder.insertDeclare(storage, local, builder.createExpression(way), location, ir.GetInsertBlock());
  if (way.empty()) return;
  // Optimisers that keep the address in a register forget the way from there, but not if they are told of it.
  llvm::Value* address = ir.CreateLoad(storage->getType()->getNonOpaquePointerElementType(), storage);
  builder.insertDbgValueIntrinsic(address, local, builder.createExpression(way), location, ir.GetInsertBlock());
}

void T2lDebugInfo::declareGlobal(const il_variable* variable, llvm::GlobalVariable* global) {
  if (!enabled || prefix_of(variable).made_while_lowering) return;
  const Place place = placeOf(variable->decl_position);
  const char* name = sourceNameOf(*variable);
  if (!*name) return;  // a literal that is an object
  llvm::DIType* type = debugType(variable->type);
  // A static variable of a function belongs to the subprogram, the outermost scope, even if it is
  // declared in an inner block.
  llvm::DIScope* home = variable->is_local && !scopes.empty() ? scopes.front() : homeOf(variable, unit);
  llvm::MDNode* member = nullptr;  // a class has the declaration alone
  // A static data member needs two entries: the declaration within its class and the definition in
  // the unit, which refers to the declaration through `member`.
  if (llvm::isa<llvm::DICompositeType>(home)) {
    member =
        builder.createStaticMemberType(home, name, place.file, place.line, type, accessOf(variable, home), nullptr);
    home = unit;
  }
  global->addDebugInfo(builder.createGlobalVariableExpression(home, name, linkageNameOf(*variable), place.file,
                                                              place.line, type, true, !global->isDeclaration(), nullptr,
                                                              member));
}
