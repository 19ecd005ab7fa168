// The loaders of Linux that UEFI starts from a folder of an EFI system partition. Paths begin at that partition's root.
#pragma once

#include "boot/grub/grub_loader.h"

namespace kel {

/// One whose menu lies beside it.
class EspMenuLoader : public CommonUefiLoader {
 public:
  EspMenuLoader(LayoutPtr layout, PartitionPtr esp, const Common::WString& configFilePath);

  PartitionPtr configPartition() const override { return esp_; }
  std::string configPath() const override { return configPath_; }

 private:
  const PartitionPtr esp_;
  std::string configPath_;
};

// The activators return their failure.

namespace Grub1 {

class Grub1UefiLoader final : public EspMenuLoader {
 public:
  using EspMenuLoader::EspMenuLoader;
};

class Grub1UefiActivator final : public CommonUefiActivator {
 public:
  using CommonUefiActivator::CommonUefiActivator;
  Common::Error activate(const PartitionPtr& esp) override;
};

}  // namespace Grub1

namespace Lilo {

class ELiloUefiLoader final : public EspMenuLoader {
 public:
  using EspMenuLoader::EspMenuLoader;
};

class ELiloUefiActivator final : public CommonUefiActivator {
 public:
  using CommonUefiActivator::CommonUefiActivator;
  Common::Error activate(const PartitionPtr& esp) override;
};

}  // namespace Lilo

namespace Grub2 {

class Grub2UefiLoader final : public CommonUefiLoader {
 public:
  /// Throws when the image can't be read, and GrubError::menuMissing when the partition that it names has no menu.
  Grub2UefiLoader(LayoutPtr layout, const PartitionPtr& esp, const Common::WString& loaderPath);

  PartitionPtr configPartition() const override { return configPartition_; }
  std::string configPath() const override { return configPath_; }
  bool hasConfigPartition() const override { return configPartition_ != nullptr; }

 private:
  PartitionPtr configPartition_;
  std::string configPath_;
};

class Grub2UefiActivator final : public CommonUefiActivator {
 public:
  Grub2UefiActivator(LoaderPtr delegate, PartitionPtr esp, Common::WString loaderPath)
      : CommonUefiActivator(std::move(delegate)), esp_(std::move(esp)), loaderPath_(std::move(loaderPath)) {}

  Common::Error activate(const PartitionPtr& partition) override;
  Common::Error redirect(const PartitionPtr& partition) override;

 private:
  const PartitionPtr esp_;
  const Common::WString loaderPath_;
};

/// How an image on the EFI system partition names the other one, spelled as the old device is. Throws when it can't.
std::string prefixDeviceFor(const PartitionPtr& esp, const PartitionPtr& partition, std::string_view old = {});

}  // namespace Grub2

ActivatorPtr makeGrub1UefiActivator(LayoutPtr layout, const PartitionPtr& esp, const Common::WString& configFilePath);
ActivatorPtr makeELiloUefiActivator(LayoutPtr layout, const PartitionPtr& esp, const Common::WString& configFilePath);
ActivatorPtr makeGrub2UefiActivator(LayoutPtr layout, const PartitionPtr& esp, const Common::WString& loaderPath);

}  // namespace kel
