// One line of boot.ini's menu, such as multi(0)disk(0)rdisk(0)partition(1)\WINDOWS="Windows XP" /fastdetect
#pragma once

#include "boot/menus/boot_ini.h"

namespace kel {

class bootini_entry_impl final : public nt_boot_entry {
 public:
  bootini_entry_impl(bootini_parser_impl& parser, std::size_t index, const IniLine& line);

  Common::WString identifier() const override;
  Common::WString description() const override { return description_; }

  bool resetDevice(DeviceSelector, bool) override { return false; }
  DeviceClass deviceClass(DeviceSelector) const override { return {}; }
  nt_boot_device_location deviceLocation(DeviceSelector which) const override;
  Common::Error setDeviceLocation(DeviceSelector which, const nt_boot_device_location& location) override;
  Common::WString wrappedFile(DeviceSelector) const override { return {}; }

  Common::WString loaderPath() const override { return {}; }
  std::optional<LoaderKind> loaderKind() const override { return std::nullopt; }
  bool setLoaderKind(LoaderKind) override { return false; }

  std::string identityText() const override { return path_; }
  Common::WString systemRoot() const override;
  Common::WString bootSectorFile() const override;

  bool isWindowsLoader() const override;
  bool isLegacyLoaderChain() const override { return false; }
  bool isBootSectorEntry() const override;
  bool hasDevice() const override { return true; }
  Common::Error reservedOperation() override;

 private:
  bootini_parser_impl& parser_;
  std::size_t index_;
  std::string path_;  // in lower case
  Common::WString description_;
};

}  // namespace kel
