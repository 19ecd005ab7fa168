// The two tables that a volume brings with it: how its names compare, and what its types of attributes allow.
#pragma once

#include <map>

#include "fsdrivers/ntfs/format.h"

namespace ntfs {

class NTFSDriver;

class UpcaseTable {
 public:
  explicit UpcaseTable(NTFSDriver& driver);

  /// Throws FileCorrupt for a table by which no name could be found again.
  static void Validate(Common::WStringView table);

  char16_t toUpper(char16_t unit) const { return unit < table_.size() ? table_[unit] : unit; }

 private:
  Common::WString table_;
};

/// -1, 0 or 1, for names as they lie on the disk.
int compareNames(const UpcaseTable& upcase, ByteSpan first, ByteSpan second, bool caseSensitive);
inline int compareNameStrings(const UpcaseTable& upcase, Common::WStringView first, Common::WStringView second,
                              bool caseSensitive) {
  return compareNames(upcase, bytesOfText(first), bytesOfText(second), caseSensitive);
}
/// The order of records and directories: case decides only between names that differ in nothing else.
int collateNames(const UpcaseTable& upcase, ByteSpan first, ByteSpan second);

class AttrDefTable {
 public:
  explicit AttrDefTable(NTFSDriver& driver);

  /// Throws FileNotSupported for a type that the volume doesn't know.
  const disk::AttributeDefinition& Get(AttributeType type) const;
  bool MayBeNonResident(AttributeType type) const;

 private:
  std::map<AttributeType, disk::AttributeDefinition> definitions_;
};

}  // namespace ntfs
