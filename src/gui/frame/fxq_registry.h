// The program's settings, and single values of the registry.
#pragma once

#include "platform/toolkit/fx_settings.h"

/// Kept in a file that only the user for whom the program runs can read. It is never found half written.
class FXQRegistry : public FXRegistry {
 public:
  /// In the program's state folder.
  FXQRegistry(Common::WStringView appName, Common::WStringView vendorName);
  FXQRegistry(Common::WStringView appName, Common::WStringView vendorName, std::string path)
      : FXRegistry(appName, vendorName, std::move(path)) {}

  std::unique_ptr<ri_file> openRead(const std::string& path) override;
  std::unique_ptr<o_file> openWrite(const std::string& path) override;
  bool readLine(char* buffer, std::size_t size, i_file& stream) override;
  void writeString(const char* text, o_file& stream) override;
  void writeNewline(o_file& stream) override;
  void closeFile(std::unique_ptr<file_object> stream) override;
};

struct RegistryLocation {
  std::uint32_t root = 0;  // one of Fdisk::RegRoot
  Common::WString path;
};

/// The text of a value below a location; the default when there is none, or an empty one.
Common::WString readRegistryString(const RegistryLocation& location, Common::WStringView subKey,
                                   const char16_t* valueName, Common::WStringView otherwise);
