#include "translator/debug_info.h"

#include <llvm/BinaryFormat/Dwarf.h>
#include <llvm/IR/Module.h>
#include <llvm/Support/FileSystem.h>
#include <llvm/Support/Path.h>

#include "frontend/base/settings.h"
#include "frontend/il/source_file.h"
#include "frontend/types/type_test.h"
#include "translator/function_translator.h"

using namespace fe;

T2lDebugInfo::T2lDebugInfo(llvm::Module& module) : enabled(opt.debuginfo), builder(module) {
  if (!enabled) return;
  module.addModuleFlag(llvm::Module::Warning, "Debug Info Version", llvm::DEBUG_METADATA_VERSION);
  const unsigned language = is_cplusplus() ? llvm::dwarf::DW_LANG_C_plus_plus : llvm::dwarf::DW_LANG_C89;
  const il_source_file* source = primary_source_file();
  const std::string& name = module.getModuleIdentifier();
  if (source && name != source->file_name) files[source->file_name] = builder.createFile(name, "");
  unit = builder.createCompileUnit(language, fileNamed(source ? source->file_name : ""), "vuz", false, "", 0);
}

void T2lDebugInfo::finish() {
  if (enabled) builder.finalize();
}

// --- Places

llvm::DIFile* T2lDebugInfo::fileNamed(const char* name) {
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
  if (!place.line || (place.file == lastFile && place.line == lastLine)) return;
  lastFile = place.file;
  lastLine = place.line;
  ir.SetCurrentDebugLocation(llvm::DILocation::get(ir.getContext(), place.line, position.column, scopes.back()));
}

// --- Scopes

void T2lDebugInfo::beginFunction(const il_routine* routine, llvm::Function* function, const source_position& start,
                                 llvm::IRBuilder<>& ir) {
  if (!enabled) return;
  const Place place = placeOf(start);
  auto flags = llvm::DISubprogram::SPFlagDefinition;
  if (function->hasLocalLinkage()) flags |= llvm::DISubprogram::SPFlagLocalToUnit;
  llvm::DISubprogram* subprogram = builder.createFunction(place.file, sourceNameOf(*routine), routine->name, place.file,
                                                          place.line, debugRoutineType(skip_typerefs(routine->type)),
                                                          place.line, llvm::DINode::FlagPrototyped, flags);
  function->setSubprogram(subprogram);
  scopes.push_back(subprogram);
  resetLocation();
  // Whatever the body holds has a line.
  ir.SetCurrentDebugLocation(llvm::DILocation::get(ir.getContext(), place.line, start.column, subprogram));
}

void T2lDebugInfo::endFunction(llvm::IRBuilder<>& ir, const source_position& end) {
  if (!enabled) return;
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
  llvm::DIType* type = debugType(variable->type);
  llvm::DILocalVariable* local =
      argument ? builder.createParameterVariable(innermostScope(), name, argument, place.file, place.line, type)
               : builder.createAutoVariable(innermostScope(), name, place.file, place.line, type);
  auto* location = llvm::DILocation::get(ir.getContext(), place.line, variable->decl_position.column, innermostScope());
  builder.insertDeclare(storage, local, builder.createExpression(), location, ir.GetInsertBlock());
}

void T2lDebugInfo::declareGlobal(const il_variable* variable, llvm::GlobalVariable* global) {
  if (!enabled) return;
  const Place place = placeOf(variable->decl_position);
  global->addDebugInfo(builder.createGlobalVariableExpression(unit, variableName(variable), global->getName(),
                                                              place.file, place.line, debugType(variable->type), true,
                                                              !global->isDeclaration()));
}
