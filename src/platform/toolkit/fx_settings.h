// The settings as windows know them: by section and key.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "common/file_object.h"
#include "platform/toolkit/fx_stock_color.h"
#include "platform/toolkit/fx_wstring.h"

/// What an INI file holds, in memory. Names are UTF-8. Reading gives the default for an entry that is missing or isn't
/// of its kind.
class FXSettings {
 public:
  std::int32_t readIntEntry(std::string_view section, std::string_view key, std::int32_t otherwise = 0) const;
  FXWString readStringEntry(std::string_view section, std::string_view key, Common::WStringView otherwise = {}) const;
  FXColor readColorEntry(std::string_view section, std::string_view key, FXColor otherwise = 0) const;

  void writeIntEntry(std::string_view section, std::string_view key, std::int32_t value);
  void writeStringEntry(std::string_view section, std::string_view key, Common::WStringView value);
  /// Red first, then green, blue and alpha.
  void writeColorEntry(std::string_view section, std::string_view key, FXColor value);
  void deleteEntry(std::string_view section, std::string_view key);

 protected:
  /// Adds what the lines say.
  void parse(const std::vector<std::string>& lines);
  std::vector<std::string> lines() const;

  bool isChanged_ = false;

 private:
  using Section = std::map<std::string, std::string, std::less<>>;

  const std::string* find(std::string_view section, std::string_view key) const;
  void set(std::string_view section, std::string_view key, std::string value);

  std::map<std::string, Section, std::less<>> sections_;
};

/// The application's settings. A derived class opens their file and knows how lines are read and written; without one
/// they last as long as the program.
class FXRegistry : public FXSettings {
 public:
  FXRegistry(Common::WStringView appName, Common::WStringView vendorName, std::string path = {})
      : appName_(appName), vendorName_(vendorName), path_(std::move(path)) {}
  virtual ~FXRegistry() = default;
  FXRegistry(const FXRegistry&) = delete;
  FXRegistry& operator=(const FXRegistry&) = delete;

  const FXWString& getAppName() const { return appName_; }
  const FXWString& getVendorName() const { return vendorName_; }

  /// Adds what is in the file. False when there is none.
  bool read();
  /// Puts all entries into the file when one has changed since. After a failure they still count as changed.
  [[nodiscard]] Common::Error write();

  /// Null when there is no such file.
  virtual std::unique_ptr<ri_file> openRead(const std::string& /*path*/) { return nullptr; }
  /// Its flush() ends the writing.
  virtual std::unique_ptr<o_file> openWrite(const std::string& /*path*/) { return nullptr; }
  /// The next line without its end, closed by a zero. One that fills the buffer goes on with the next call. False when
  /// nothing was left.
  virtual bool readLine(char* /*buffer*/, std::size_t /*size*/, i_file& /*stream*/) { return false; }
  virtual void writeString(const char* /*text*/, o_file& /*stream*/) {}
  virtual void writeNewline(o_file& /*stream*/) {}
  virtual void closeFile(std::unique_ptr<file_object> /*stream*/) {}

 private:
  const FXWString appName_, vendorName_;
  const std::string path_;
};
