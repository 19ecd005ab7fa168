// One entry of the firmware's start menu: the variable "Boot" with four hexadecimal digits.
#pragma once

#include <memory>
#include <vector>

#include "platform/uefi/load_options.h"
#include "platform/uefi/variable.h"

namespace Uefi {

class BootEntry;
using BootEntryPtr = std::shared_ptr<BootEntry>;

/// Read when it is first asked for something. Changes reach the firmware with save(). One whose variable doesn't exist
/// is a new, empty entry to the setters, to getLoadOptions and to save.
class BootEntry {
 public:
  explicit BootEntry(std::uint16_t number);

  std::uint16_t number() const { return number_; }
  /// False only when the firmware says that there is no such variable.
  bool exists();

  /// The entry's own: a change of them changes the entry.
  [[nodiscard]] Common::Error getLoadOptions(std::shared_ptr<LoadOptions>& out);
  [[nodiscard]] Common::Error setLoadOptions(const LoadOptions& options);
  /// What the firmware hands to the loader.
  [[nodiscard]] Common::Error getOptionalData(std::vector<std::byte>& out);
  [[nodiscard]] Common::Error setOptionalData(std::vector<std::byte> data);
  /// The target keeps its number.
  [[nodiscard]] Common::Error copyTo(BootEntry& target);

  /// ErrorCode::noNumber when somebody else has made an entry of a new one's number since.
  [[nodiscard]] Common::Error save();
  /// Writes the variable again with the very bytes that it has.
  [[nodiscard]] Common::Error rewrite();
  [[nodiscard]] Common::Error remove();

  /// Some firmware writes the digits in lower case: the entry of that name, if it exists beside this one.
  std::vector<BootEntryPtr> variants();

 private:
  Common::WString variableName(bool lowerCase) const;
  [[nodiscard]] Common::Error findVariable();
  [[nodiscard]] Common::Error load();
  [[nodiscard]] Common::Error loadIfExists();

  const std::uint16_t number_;
  std::shared_ptr<Variable> variable_;  // null until it is found or written
  bool isLowerCase_ = false;
  bool isLoaded_ = false;
  std::shared_ptr<LoadOptions> options_ = LoadOptions::create();
  std::vector<std::byte> optionalData_;
};
using BootEntryImpl = BootEntry;

}  // namespace Uefi
