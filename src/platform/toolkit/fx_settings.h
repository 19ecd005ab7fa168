// The settings as windows know them: by section and key, in the program's settings file.
#pragma once

#include "platform/linux/settings_file.h"
#include "platform/toolkit/fx_stock_color.h"
#include "platform/toolkit/fx_wstring.h"

/// Reading gives the default for an entry that is missing or isn't of its kind.
class FXSettings {
 public:
  explicit FXSettings(SettingsFile file) : file_(std::move(file)) {}

  std::int32_t readIntEntry(std::string_view section, std::string_view key, std::int32_t otherwise = 0) const {
    return file_.readInt(section, key, otherwise);
  }
  FXWString readStringEntry(std::string_view section, std::string_view key, Common::WStringView otherwise = {}) const {
    return file_.readText(section, key, otherwise);
  }
  FXColor readColorEntry(std::string_view section, std::string_view key, FXColor otherwise = 0) const {
    return file_.readColor(section, key, otherwise);
  }

  void writeIntEntry(std::string_view section, std::string_view key, std::int32_t value) {
    file_.writeInt(section, key, value);
  }
  void writeStringEntry(std::string_view section, std::string_view key, Common::WStringView value) {
    file_.writeText(section, key, value);
  }
  void writeColorEntry(std::string_view section, std::string_view key, FXColor value) {
    file_.writeColor(section, key, value);
  }

  /// Puts the changed entries into the file.
  [[nodiscard]] Common::Error write() { return file_.write(); }

 private:
  SettingsFile file_;
};

/// The application's settings. Without a file they last as long as the program; SettingsFile() is the program's own.
class FXRegistry : public FXSettings {
 public:
  FXRegistry(Common::WStringView appName, Common::WStringView vendorName,
             SettingsFile file = SettingsFile(std::string()))
      : FXSettings(std::move(file)), appName_(appName), vendorName_(vendorName) {}
  virtual ~FXRegistry() = default;
  FXRegistry(const FXRegistry&) = delete;
  FXRegistry& operator=(const FXRegistry&) = delete;

  const FXWString& getAppName() const { return appName_; }
  const FXWString& getVendorName() const { return vendorName_; }

 private:
  FXWString appName_, vendorName_;
};
