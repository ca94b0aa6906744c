// A table of the types that kernels take, for hosts that want to know them: --type_reflection asks for it.
//
//     kernel void k(global int *p, float x)
//
//     1  int$G*  pointer to 2       A typedef's record also stands for qualifiers: "$G" is the global address space.
//     2  int$G   typedef of 3       The types used most come first; structures, enumerations and arrays last.
//     3  int
//     4  float                      k: 1, 4
//
// Records refer to each other by number, from 1 on; 0 is none. As a stream the table is what LLVM's bitcode is, too:
// blocks of records. `llvm-bcanalyzer -dump` reads it.
#pragma once
#include <map>
#include <string>
#include <utility>
#include <vector>

#include <llvm/ADT/ArrayRef.h>
#include <llvm/ADT/DenseMap.h>
#include <llvm/ADT/StringRef.h>

#include "frontend/fe.h"

struct TypeRecord {
  unsigned nameId = 0;                 // 0: none so far
  unsigned kind = 11;                  // a row of kTypeKinds
  unsigned sizeBits = 0, alignBits = 0;
  unsigned flags = 0;                  // qualifiers and address spaces of a typedef
  unsigned attrListId = 0;             // reserved
  unsigned element = 0;                // of an array, a pointer or a typedef
  unsigned firstField = 0, fieldCount = 0;  // members; enumerators
};

struct FieldRecord {
  unsigned nameId;
  unsigned type;                       // 0: an enumerator
  unsigned value;                      // the member's offset in bytes, or what the enumerator stands for
};

class StringTable {
 public:
  unsigned intern(const std::string& text) {
    const auto [known, isNew] = numbers_.emplace(text, unsigned(texts_.size()) + 1);
    if (isNew) texts_.push_back(text);
    return known->second;
  }
  const std::vector<std::string>& texts() const { return texts_; }

 private:
  std::map<std::string, unsigned> numbers_;
  std::vector<std::string> texts_;
};

struct TypeTable {
  StringTable fieldNames, typeNames, kernelNames;
  std::vector<FieldRecord> fields;     // those of one type follow each other
  std::vector<TypeRecord> records;
  std::map<unsigned, std::vector<unsigned>> kernelArgTypes;  // by the kernel's name

  std::string write() const;
  std::string read(llvm::StringRef stream);  // fills an empty table; gives what is wrong with the stream, else ""
  std::string text() const;            // a line for each record
  bool readTypeRecord(unsigned recordClass, llvm::ArrayRef<uint64_t> operands, TypeRecord& record) const;
};

class T2lTypeReflection {
 public:
  T2lTypeReflection();                 // records nothing unless the option is set

  void openKernel(const std::string& kernelName);
  void addKernelArgument(const std::string& kernelName, const fe::il_type* type);
  TypeTable finish();                  // orders, numbers and names the records

 private:
  unsigned reflectType(const fe::il_type* type);
  void fillRecord(unsigned number, const fe::il_type* type);
  unsigned addField(const char* name, unsigned value);
  unsigned typeRecordName(unsigned number);

  bool enabled_;
  TypeTable table_;
  std::vector<unsigned> useCounts_;
  llvm::DenseMap<const fe::il_type*, unsigned> recordOfType_;
  unsigned unnamed_ = 0;
};
