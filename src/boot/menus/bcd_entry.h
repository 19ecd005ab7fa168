// One object of a BCD store, seen as an entry of the menu.
#pragma once

#include "boot/menus/bcd_device.h"
#include "boot/menus/bcd_elements.h"
#include "boot/menus/boot_menu.h"

namespace kel {

class vista_bmgr_entry_impl final : public nt_boot_entry {
 public:
  /// From its key below "Objects".
  explicit vista_bmgr_entry_impl(Fdisk::RegKey& object) : elements(object.openKey(u"Elements")), name_(object.name()) {}

  Common::WString identifier() const override { return name_; }
  Common::WString description() const override { return elements.readStringElement(BcdElement::description); }

  bool resetDevice(DeviceSelector which, bool mbrStyle) override;
  DeviceClass deviceClass(DeviceSelector which) const override { return classifyDevice(readDevice(which)); }
  nt_boot_device_location deviceLocation(DeviceSelector which) const override {
    return decodeDevice(readDevice(which));
  }
  Common::Error setDeviceLocation(DeviceSelector which, const nt_boot_device_location& location) override;
  Common::WString wrappedFile(DeviceSelector which) const override { return decodeWrappedFile(readDevice(which)); }

  Common::WString loaderPath() const override { return elements.readStringElement(BcdElement::applicationPath); }
  std::optional<LoaderKind> loaderKind() const override;
  bool setLoaderKind(LoaderKind kind) override;

  std::string identityText() const override;
  Common::WString systemRoot() const override;
  Common::WString bootSectorFile() const override { return {}; }

  bool isWindowsLoader() const override;
  bool isLegacyLoaderChain() const override;
  bool isBootSectorEntry() const override { return false; }
  bool hasDevice() const override;
  Common::Error reservedOperation() override { return {}; }

  BcdElements elements;

 private:
  DeviceData readDevice(DeviceSelector which) const;
  bool applicationPathEndsWith(Common::WStringView suffix) const;
  bool changeLoaderExtension(Common::WStringView extension);

  Common::WString name_;
};

}  // namespace kel
