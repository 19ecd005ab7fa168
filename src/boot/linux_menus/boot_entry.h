// One entry of a Linux boot menu. It holds the menu's own commands: what it changes, the menu saves.
#pragma once

#include "boot/grub_config/entries.h"
#include "boot/linux_mapping/location.h"

namespace RestoreAnywhere {

/// A setter changes its value, and nothing else of the line. It adds no option that wasn't there.
class BootEntry {
 public:
  virtual ~BootEntry() = default;

  virtual Common::WString title() const = 0;
  // GRUB's come without a device and without the first "/". There may be no initrd.
  virtual std::string kernelPath() const = 0;
  virtual std::string initrdPath() const = 0;
  /// Where the loader takes them from, counted from 0 in every dialect. Empty when the entry names no place.
  virtual Location rootLocation() const = 0;
  /// "UUID=…" or "LABEL=…" when the loader searches for that file system. The location doesn't count then.
  virtual std::string rootSearch() const { return {}; }

  // The values of root= and resume=; empty without one.
  virtual std::string rootParameter() const = 0;
  virtual std::string resumeParameter() const = 0;
  virtual bool hasParameter(const std::string& prefix) const = 0;
  /// Whether a hypervisor is started first.
  virtual bool isModuleKernel() const = 0;
  /// Whether its files always lie beside the menu.
  virtual bool isElilo() const = 0;
  /// Whether it starts another loader, such as Windows'. The kernel is that loader then, or "+1" for a boot sector.
  virtual bool isChainloader() const { return false; }

  virtual void setRootParameter(const std::string& value) = 0;
  virtual void setResumeParameter(const std::string& value) = 0;
  virtual void setRootLocation(const Location& location) = 0;
  /// All that begin so.
  virtual void removeParameter(const std::string& prefix) = 0;
};
using BootEntryPtr = std::shared_ptr<BootEntry>;

/// The lines that make an entry. Any may be empty.
struct EntryCommands {
  Grub::CommandPtr title, kernel, initrd, root;
  Grub::CommandPtr chainloader;                  // GRUB; counts only without a kernel
  Grub::CommandPtr search;                       // GRUB 2
  Grub::CommandPtr append;                       // ELILO
  std::vector<Grub::CommandPtr> earlierKernels;  // GRUB 2: of the other branches of an "if"
};

// What both kinds of entry share.

inline constexpr std::string_view rootOption = "root=", resumeOption = "resume=";

/// None of an empty command.
Grub::Arguments argumentsOf(const Grub::CommandPtr& command);
std::string firstArgumentOf(const Grub::CommandPtr& command);
/// Of the first that begins with the option.
std::string findOptionValue(const Grub::Arguments& arguments, std::string_view option);
/// UTF-8, or else a character for each byte.
Common::WString titleOf(const Grub::CommandPtr& title);
/// Throws RetargetError::entryIncomplete unless the part is.
void requirePart(bool isValid, const EntryCommands& commands, const char* part);

}  // namespace RestoreAnywhere
