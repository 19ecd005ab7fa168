// An entry of GRUB legacy or GRUB 2.
#pragma once

#include "boot/linux_menus/boot_entry.h"
#include "boot/linux_menus/location_parser.h"

namespace RestoreAnywhere {

class BootEntryImpl final : public BootEntry {
 public:
  /// Throws RetargetError::entryIncomplete.
  BootEntryImpl(Grub::Dialect dialect, EntryCommands commands, ParserPtr parser, UefiDiskMap disks);

  Common::WString title() const override { return titleOf(commands_.title); }
  std::string kernelPath() const override;
  std::string initrdPath() const override;
  Location rootLocation() const override;
  std::string rootSearch() const override;
  std::string rootParameter() const override { return findOptionValue(argumentsOf(commands_.kernel), rootOption); }
  std::string resumeParameter() const override { return findOptionValue(argumentsOf(commands_.kernel), resumeOption); }
  bool hasParameter(const std::string& prefix) const override;
  bool isModuleKernel() const override {
    const Grub::KeywordId token = commands_.kernel->token();
    return token == Grub::KeywordModule || token == Grub::KeywordModule2;
  }
  bool isElilo() const override { return false; }
  bool isChainloader() const override { return commands_.kernel->token() == Grub::KeywordChainloader; }

  void setRootParameter(const std::string& value) override { setOption(rootOption, value); }
  void setResumeParameter(const std::string& value) override { setOption(resumeOption, value); }
  /// Also where the path of the kernel or of the initrd names the same device.
  void setRootLocation(const Location& location) override;
  void removeParameter(const std::string& prefix) override;

 private:
  bool parseDevice(const std::string& text, Location& location) const;
  void setOption(std::string_view option, const std::string& value);
  /// What the dialect adds to a partition's number.
  std::uint32_t firstNumberOf(const Location& location) const;

  Grub::Dialect dialect_;
  EntryCommands commands_;
  ParserPtr parser_;
  UefiDiskMap disks_;
  Location rootLocation_;  // as the dialect counts
};

/// The device that a path begins with, if more follows; else empty.
std::string leadingDeviceOf(const std::string& path);

}  // namespace RestoreAnywhere
