// The prefix inside a GRUB 2 that UEFI starts. All failures are thrown.
#pragma once

#include "boot/grub/uefi/pe_header.h"
#include "boot/views/views.h"

namespace kel::Grub2 {

class Grub2UefiImage {
 public:
  /// Reads the prefix at once.
  static Grub2UefiImage create(PartitionPtr partition, Common::WString path);

  const std::string& getPrefix() const { return prefix_; }
  /// What GRUB runs before it looks for its menu.
  const std::string& builtInCommands() const { return commands_; }
  bool isSigned() const { return isSigned_; }

  /// False when it doesn't fit. The old one stays then.
  [[nodiscard]] bool setPrefix(const std::string& text);
  /// Writes the field in place, if it was changed. Fails with GrubError::isSigned where that would void a signature.
  void save();

 private:
  Grub2UefiImage(PartitionPtr partition, Common::WString path)
      : partition_(std::move(partition)), path_(std::move(path)) {}
  void locatePrefix(ri_file& file);
  void readPrefix(ri_file& file);
  void writePrefix(rio_file& file) const;

  PartitionPtr partition_;
  Common::WString path_;
  std::uint64_t prefixOffset_ = 0, prefixSize_ = 0;  // with its NUL
  std::string prefix_, savedPrefix_, commands_;
  bool isSigned_ = false;
};

}  // namespace kel::Grub2
