// The program's settings, and single values of the registry.
#pragma once

#include "platform/toolkit/fx_settings.h"

/// Kept in the settings file of the user for whom the program runs.
class FXQRegistry : public FXRegistry {
 public:
  FXQRegistry(Common::WStringView appName, Common::WStringView vendorName)
      : FXRegistry(appName, vendorName, SettingsFile()) {}
};

struct RegistryLocation {
  std::uint32_t root = 0;  // one of Fdisk::RegRoot
  Common::WString path;
};

/// The text of a value below a location; the default when there is none, or an empty one.
Common::WString readRegistryString(const RegistryLocation& location, Common::WStringView subKey,
                                   const char16_t* valueName, Common::WStringView otherwise);
