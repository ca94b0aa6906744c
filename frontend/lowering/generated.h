// What lowering itself adds to the file scope: variables with their values, and what its run-time library has.
#pragma once
#include <string>
#include <vector>
#include "frontend/il/entity.h"
#include "frontend/il/expr.h"
#include "frontend/il/region.h"
#include "frontend/il/type.h"

namespace fe {

class file_scope_region {              // while it exists, new records last as long as the program
 public:
  file_scope_region() { switch_to_file_scope_il_region(outside_); }
  ~file_scope_region() { switch_to_il_region(outside_); }
  file_scope_region(const file_scope_region&) = delete;

 private:
  int32_t outside_;
};

// Without a value it starts as 0.
il_variable* make_generated_variable(const std::string& name, il_type* type, storage_class storage,
                                     il_constant* value = nullptr);
il_variable* make_generated_table(const std::string& name, il_type* row, const std::vector<il_constant*>& rows);

// Values. A null entity's address is a null pointer.
il_constant* integer_value(int64_t value, integer_kind kind);
il_constant* address_value(il_variable* variable, il_type* pointer);
il_constant* address_value(il_routine* routine, il_type* pointer);
il_constant* aggregate_value(il_type* type, const std::vector<il_constant*>& elements);

// Of the library (builtins/host/); declared when first used.
il_variable* runtime_variable(const char* name, il_type* type);
il_routine* runtime_routine(const char* name, il_type* result, const std::vector<il_type*>& params, bool returns = true);

} // namespace fe
