// What makes UEFI start a loader of an EFI system partition: an entry in the firmware, and a copy at the place where
// the firmware looks without one.
#pragma once

#include <list>

#include "boot/boot_errors.h"
#include "boot/views/views.h"

namespace kel {

inline Common::WString efiBootDirectoryPath() { return u"\\EFI\\Boot"; }
inline Common::WString fallbackLoaderPath() { return efiBootDirectoryPath() + u"\\bootx64.efi"; }
inline Common::WString windowsBootManagerPath() { return u"\\EFI\\Microsoft\\Boot\\bootmgfw.efi"; }

/// Makes "Boot" where it is missing, but never "EFI".
[[nodiscard]] Common::Error openEfiBootDirectory(rio_dir& root, std::unique_ptr<rio_dir>& directory);

/// For one kind of loader on one partition.
class ESPFixer {
 public:
  virtual ~ESPFixer() = default;

  virtual Repair fix() = 0;
  /// Whether its loader is there.
  [[nodiscard]] virtual Common::Error isApplicable(bool& answer) = 0;
};

class ESPFixerBase : public ESPFixer {
 public:
  explicit ESPFixerBase(PartitionPtr esp) : esp_(std::move(esp)) {}

  /// A fallback loader that is there stays, and an entry that can't be written stops nothing.
  Repair fix() final;
  virtual Repair addBootEntry() = 0;
  [[nodiscard]] virtual Common::Error copyLoaderFiles() = 0;
  [[nodiscard]] Common::Error isFallbackLoaderMissing(bool& answer) const;
  /// In \EFI\Boot.
  virtual Common::WString fallbackName() const { return u"bootx64.efi"; }

  /// A path with a leading backslash begins at the directory too.
  static bool fileExists(i_dir& directory, const Common::WString& path);
  [[nodiscard]] static Common::Error copyFileFrom(ri_file& source, rio_dir& directory, const char16_t* name);

 protected:
  /// A firmware that has no room, or takes no changes, is no failure.
  Repair addEntryIfTaken(const Common::WString& loaderPath, const Common::WString& description) const;
  [[nodiscard]] Common::Error hasFile(const Common::WString& path, bool& answer) const;

  const PartitionPtr esp_;
};

class WinESPFixer final : public ESPFixerBase {
 public:
  using ESPFixerBase::ESPFixerBase;

  Common::Error isApplicable(bool& answer) override { return hasFile(windowsBootManagerPath(), answer); }
  Repair addBootEntry() override { return addEntryIfTaken(windowsBootManagerPath(), u"Windows Boot Manager"); }
  /// Never a damaged one: it would stay there for good.
  Common::Error copyLoaderFiles() override;
};

/// Stands for the first of its fixers that applies.
class FirstAvailableESPFixerComposite final : public ESPFixer {
 public:
  void add(std::shared_ptr<ESPFixer> fixer) { fixers_.push_back(std::move(fixer)); }

  Repair fix() override;
  Common::Error isApplicable(bool& answer) override;
  /// Success without one when none applies.
  [[nodiscard]] Common::Error findFirstApplicable(std::shared_ptr<ESPFixer>& fixer);

 private:
  std::list<std::shared_ptr<ESPFixer>> fixers_;
};

Repair runWindowsEspFixers(const PartitionPtr& esp);

}  // namespace kel
