// What the window remembers between runs: answers not to be asked again, colours, views.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>

#include "common/error.h"

/// An INI file. Entries are changed in memory until write() puts them all into the file. Names are UTF-8. For the use
/// of one thread.
class SettingsFile {
 public:
  /// The program's own, in its state folder.
  SettingsFile();
  explicit SettingsFile(std::string path);

  /// A missing entry, or one of another form, gives the fallback.
  Common::WString readText(std::string_view section, std::string_view name, Common::WStringView fallback = {}) const;
  std::int32_t readInt(std::string_view section, std::string_view name, std::int32_t fallback = 0) const;
  /// Red in the lowest byte, then green, blue and alpha.
  std::uint32_t readColor(std::string_view section, std::string_view name, std::uint32_t fallback) const;

  void writeText(std::string_view section, std::string_view name, Common::WStringView text);
  void writeInt(std::string_view section, std::string_view name, std::int32_t value);
  void writeColor(std::string_view section, std::string_view name, std::uint32_t color);
  void remove(std::string_view section, std::string_view name);

  /// Does nothing when nothing was changed. A failure leaves the old file.
  [[nodiscard]] Common::Error write();

 private:
  using Section = std::map<std::string, std::string, std::less<>>;

  void parse(std::string_view text);
  const std::string* find(std::string_view section, std::string_view name) const;
  void set(std::string_view section, std::string_view name, std::string value);

  std::string path_;
  std::map<std::string, Section, std::less<>> sections_;
  bool isChanged_ = false;
};
