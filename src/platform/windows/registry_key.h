// The program's own registry as counted objects, whose values are variants.
#pragma once

#include "processor/ref_object.h"
#include "processor/variant.h"

namespace Processor {

/// Only reads. A key is looked for anew with each question.
class RegistryKey : public RefObject {
 public:
  RegistryKey(std::uint32_t root, Common::WString path) : root_(root), path_(std::move(path)) {}

  /// Empty when there is no such key.
  CountedPtr<RegistryKey> openKey(Common::WStringView path) const;
  /// A text or a number; empty for a value that is missing or of another type.
  Variant getValue(const char16_t* name) const;

 private:
  const std::uint32_t root_;  // Fdisk::RegRoot
  const Common::WString path_;
};

enum RegistryRoot : unsigned { userRegistry = 0, machineRegistry = 1, classesRegistry = 2 };
/// Empty for a number that names no root.
CountedPtr<RegistryKey> openRegistryRoot(unsigned root);

}  // namespace Processor
