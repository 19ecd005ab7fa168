// An entry of ELILO. Its root stands on a line of its own or among its options, these in one quoted value, and its
// files lie beside it.
#pragma once

#include "boot/linux_menus/boot_entry.h"

namespace RestoreAnywhere {

class ELiloBootEntry final : public BootEntry {
 public:
  /// Throws RetargetError::entryIncomplete.
  explicit ELiloBootEntry(EntryCommands commands);

  Common::WString title() const override { return titleOf(commands_.title); }
  std::string kernelPath() const override { return firstArgumentOf(commands_.kernel); }
  std::string initrdPath() const override { return firstArgumentOf(commands_.initrd); }
  Location rootLocation() const override { return {}; }
  std::string rootParameter() const override;
  std::string resumeParameter() const override { return findOptionValue(appendParameters(), resumeOption); }
  bool hasParameter(const std::string& prefix) const override;
  bool isModuleKernel() const override { return false; }
  bool isElilo() const override { return true; }

  void setRootParameter(const std::string& value) override;
  void setResumeParameter(const std::string& value) override { setOption(resumeOption, resumeParameter(), value); }
  void setRootLocation(const Location&) override {}
  void removeParameter(const std::string& prefix) override;

 private:
  Grub::Arguments appendParameters() const;
  void setOption(std::string_view option, const std::string& old, const std::string& value);

  EntryCommands commands_;
};

/// Apart by spaces and quotes.
Grub::Arguments splitAppendValue(std::string_view value);
std::string quoteAppendValue(const Grub::Arguments& parameters);

}  // namespace RestoreAnywhere
