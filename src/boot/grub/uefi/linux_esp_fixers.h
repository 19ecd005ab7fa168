// Gives each of Linux's loaders on an EFI system partition its entry in the firmware, and its place as the fallback.
// Paths are spelled as in such an entry, with backslashes.
#pragma once

#include "boot/starting/esp_fixer.h"

namespace kel {

class CommonEspFixer : public ESPFixerBase {
 public:
  using ESPFixerBase::ESPFixerBase;

  Common::Error isApplicable(bool& answer) override;
  Repair addBootEntry() override;
  /// The file that the firmware starts comes last: without it, the others are never used.
  Common::Error copyLoaderFiles() override;
  /// That of the loader's own kind of processor.
  Common::WString fallbackName() const override;

  virtual Common::WString loaderPath() const = 0;
  virtual Common::WString bootEntryDescription() const = 0;
  /// The folder below "EFI"; empty when there is none.
  Common::WString distributionDirectory() const;

 protected:
  /// What the firmware is to start: the loader, unless another program has to start that.
  virtual Common::WString startedPath() const { return loaderPath(); }
  virtual std::vector<Common::WString> neededFiles() const { return {loaderPath()}; }
  [[nodiscard]] virtual Common::Error copyExtraFiles(rio_dir& /*root*/, rio_dir& /*fallback*/) { return {}; }
  Common::WString describeAs(const Common::WString& kind) const;
};

namespace Grub1 {

class RhelEspFixer final : public CommonEspFixer {
 public:
  using CommonEspFixer::CommonEspFixer;

  static Common::WString redhatDirectory() { return u"\\EFI\\redhat"; }
  static Common::WString configPath() { return redhatDirectory() + u"\\grub.conf"; }
  Common::WString loaderPath() const override { return redhatDirectory() + u"\\grub.efi"; }
  Common::WString bootEntryDescription() const override { return u"Red Hat  Boot Loader"; }

 private:
  std::vector<Common::WString> neededFiles() const override { return {loaderPath(), configPath()}; }
  Common::Error copyExtraFiles(rio_dir& root, rio_dir& fallback) override;
};

}  // namespace Grub1

namespace Grub2 {

/// With Secure Boot the firmware starts only shim. Where that lies beside GRUB, it takes GRUB's place.
class Grub2EspFixer final : public CommonEspFixer {
 public:
  Grub2EspFixer(PartitionPtr esp, Common::WString loaderPath)
      : CommonEspFixer(std::move(esp)), loaderPath_(std::move(loaderPath)) {}

  Common::WString loaderPath() const override { return loaderPath_; }
  Common::WString bootEntryDescription() const override { return describeAs(u"GRUB 2 Loader"); }

 private:
  Common::WString startedPath() const override;
  Common::Error copyExtraFiles(rio_dir& root, rio_dir& fallback) override;

  const Common::WString loaderPath_;
};

}  // namespace Grub2

namespace Lilo {

class ELiloEspFixer final : public CommonEspFixer {
 public:
  ELiloEspFixer(PartitionPtr esp, Common::WString configPath)
      : CommonEspFixer(std::move(esp)), configPath_(std::move(configPath)) {}

  /// Empty when the menu has another name than ELILO's.
  Common::WString loaderPath() const override;
  Common::WString bootEntryDescription() const override { return describeAs(u"ELILO Loader"); }

 private:
  std::vector<Common::WString> neededFiles() const override { return {loaderPath(), configPath_}; }
  /// Its kernels lie beside it.
  Common::Error copyExtraFiles(rio_dir& root, rio_dir& fallback) override;

  const Common::WString configPath_;
};

}  // namespace Lilo

/// From a path below the partition's root, with either separator.
Common::WString toFirmwarePath(Common::WString path);

}  // namespace kel
