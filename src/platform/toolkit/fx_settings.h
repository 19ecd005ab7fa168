// Settings by section and key, and the text of the INI file that keeps them.
#pragma once

#include <map>
#include <string>
#include <string_view>

#include "platform/toolkit/fx_stock_color.h"
#include "platform/toolkit/fx_wstring.h"

/// Reading gives the default for an entry that is missing or isn't of its kind.
class FXSettings {
 public:
  std::int32_t readIntEntry(std::string_view section, std::string_view key, std::int32_t otherwise = 0) const;
  FXWString readStringEntry(std::string_view section, std::string_view key, const FXWString& otherwise = {}) const;
  FXColor readColorEntry(std::string_view section, std::string_view key, FXColor otherwise = 0) const;

  void writeIntEntry(std::string_view section, std::string_view key, std::int32_t value);
  void writeStringEntry(std::string_view section, std::string_view key, const FXWString& value);
  void writeColorEntry(std::string_view section, std::string_view key, FXColor value);

  /// UTF-8. Lines that are neither a section nor an entry are passed over; of two entries with one key the last holds.
  void parse(std::string_view text);
  std::string print() const;

 private:
  const std::string* find(std::string_view section, std::string_view key) const;
  void set(std::string_view section, std::string_view key, std::string value);

  using Section = std::map<std::string, std::string, std::less<>>;
  std::map<std::string, Section, std::less<>> sections_;
};

/// The application's settings. A class that knows their file gives them a home.
class FXRegistry : public FXSettings {
 public:
  FXRegistry(Common::WStringView appName, Common::WStringView vendorName)
      : appName_(appName), vendorName_(vendorName) {}
  virtual ~FXRegistry() = default;
  FXRegistry(const FXRegistry&) = delete;
  FXRegistry& operator=(const FXRegistry&) = delete;

  const FXWString& getAppName() const { return appName_; }
  const FXWString& getVendorName() const { return vendorName_; }

  /// Both answer whether it worked. Without a file the settings last as long as the program.
  virtual bool read() { return false; }
  virtual bool write() { return false; }

 private:
  FXWString appName_, vendorName_;
};
