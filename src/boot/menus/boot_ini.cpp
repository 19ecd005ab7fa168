#include "boot/menus/boot_ini.h"

#include <utility>

#include "boot/boot_errors.h"
#include "boot/files/executable_version.h"
#include "boot/files/files.h"
#include "boot/files/texts.h"
#include "boot/menus/boot_ini_entry.h"
#include "boot/views/views.h"

namespace kel {
namespace {

using Common::Error;
using std::string_view;

constexpr const char16_t* fileName = u"boot.ini";
/// Far above any real one, and small enough to be read anew for each of its lines.
constexpr std::uint64_t largestFile = 64 << 10;
constexpr string_view settingsSection = "boot loader", menuSection = "operating systems";

/// A setting, and the key under which its previous value is kept.
struct Setting {
  string_view key, keptKey;
};
constexpr Setting defaultSetting{"default", "quorvexdefault"}, timeoutSetting{"timeout", "quorvextimeout"};

std::size_t placeOf(string_view part, const std::string& text) {
  return static_cast<std::size_t>(part.data() - text.data());
}

/// Replaces one part of every line of the settings that has this key. False when none has.
bool replaceInLines(std::string& text, string_view key, string_view IniLine::*part, string_view replacement) {
  const std::vector<IniLine> lines = findIniKeys(text, settingsSection, key);
  std::string changed;
  std::size_t copied = 0;
  for (const IniLine& line : lines) {
    const std::size_t place = placeOf(line.*part, text);
    changed.append(text, copied, place - copied);
    if (part == &IniLine::value && line.value.data() == line.key.data() + line.key.size()) changed += '=';
    changed += replacement;
    copied = place + (line.*part).size();
  }
  text = changed + text.substr(copied);
  return !lines.empty();
}

bool setIniValue(std::string& text, string_view key, string_view value) {
  return replaceInLines(text, key, &IniLine::value, value);
}
bool deleteIniKey(std::string& text, string_view key) { return replaceInLines(text, key, &IniLine::whole, ""); }
bool renameIniKey(std::string& text, string_view from, string_view to) {
  return replaceInLines(text, from, &IniLine::key, to);
}

/// Repeats the first line with the key below itself, under another key.
bool copyIniKey(std::string& text, string_view from, string_view to) {
  const std::vector<IniLine> lines = findIniKeys(text, settingsSection, from);
  if (lines.empty()) return false;
  const IniLine& line = lines.front();
  std::string copy(line.whole);
  copy.replace(static_cast<std::size_t>(line.key.data() - line.whole.data()), line.key.size(), to);
  if (!copy.ends_with('\n')) copy.insert(0, "\r\n");
  text.insert(placeOf(line.whole, text) + line.whole.size(), copy);
  return true;
}

/// The index of its line in the menu.
std::optional<std::size_t> findDefault(const std::string& text) {
  const string_view path = findIniValue(text, settingsSection, defaultSetting.key);
  const std::vector<IniLine> lines = findIniSection(text, menuSection);
  const auto found = std::ranges::find_if(lines, [&](const IniLine& line) { return equalsIgnoreCase(line.key, path); });
  if (path.empty() || found == lines.end()) return std::nullopt;
  return static_cast<std::size_t>(found - lines.begin());
}

bool setKeepingPrevious(std::string& text, Setting setting, string_view value) {
  deleteIniKey(text, setting.keptKey);
  return copyIniKey(text, setting.key, setting.keptKey) && setIniValue(text, setting.key, value);
}

bool restorePrevious(std::string& text, Setting setting) {
  deleteIniKey(text, setting.key);
  return renameIniKey(text, setting.keptKey, setting.key);
}

}  // namespace

MenuPtr createBootIniParser(i_dir& directory, Error* reason) {
  if (reason) *reason = {};
  return canOpenFile(directory, fileName) ? std::make_shared<bootini_parser_impl>(directory, reason) : nullptr;
}

std::uint32_t bootMenuKindFromLoaderDigit(char digit) {
  return digit == '3' ? 1 : digit == '4' || digit == '5' ? 2 : numberingSchemes;
}

bootini_parser_impl::bootini_parser_impl(i_dir& directory, Error* reason) : directory_(directory.openSelf()) {
  const Error error = directory_ ? readFile(*directory_, fileName, largestFile, text_) : directory.error();
  if (reason && error.failed()) *reason = bootError(BootError::menuUnusable, error);
  saved_ = text_;
}

MenuEntryPtr bootini_parser_impl::defaultEntry() {
  const auto index = findDefault(text_);
  return index ? std::make_shared<bootini_entry_impl>(*this, *index, findIniSection(text_, menuSection)[*index])
               : nullptr;
}

std::unique_ptr<nt_boot_iterator> bootini_parser_impl::entries() {
  std::vector<MenuEntryPtr> all;
  for (const IniLine& line : findIniSection(text_, menuSection)) {
    all.push_back(std::make_shared<bootini_entry_impl>(*this, all.size(), line));
  }
  return std::make_unique<nt_boot_iterator>(std::move(all));
}

bool bootini_parser_impl::setDefaultEntry(const nt_boot_entry& entry) {
  return change([&](std::string& text) { return setIniValue(text, defaultSetting.key, entry.identityText()); });
}

bool bootini_parser_impl::setDefaultEntryKeepingPrevious(const nt_boot_entry& entry) {
  return change([&](std::string& text) { return setKeepingPrevious(text, defaultSetting, entry.identityText()); });
}

bool bootini_parser_impl::restoreDefaultEntry() {
  return change([](std::string& text) { return restorePrevious(text, defaultSetting); });
}

bool bootini_parser_impl::setTimeout(std::uint32_t seconds) {
  return change([&](std::string& text) { return setIniValue(text, timeoutSetting.key, std::to_string(seconds)); });
}

bool bootini_parser_impl::setTimeoutKeepingPrevious(std::uint32_t seconds) {
  return change([&](std::string& text) { return setKeepingPrevious(text, timeoutSetting, std::to_string(seconds)); });
}

bool bootini_parser_impl::restoreTimeout() {
  return change([](std::string& text) { return restorePrevious(text, timeoutSetting); });
}

Error bootini_parser_impl::createEntry(const Common::WString&, MenuEntryPtr&) {
  return bootError(BootError::notInBootIni);
}
Error bootini_parser_impl::removeEntry(const nt_boot_entry&) { return bootError(BootError::notInBootIni); }
Error bootini_parser_impl::reservedOperation() { return bootError(BootError::notInBootIni); }

std::uint32_t bootini_parser_impl::partitionNumbering() {
  if (!numbering_) numbering_ = bootMenuKindFromLoaderDigit(directory_ ? ntldrVersionChar(*directory_) : '\0');
  return *numbering_;
}

Error bootini_parser_impl::rewriteBootIniEntry(std::size_t index, const std::string& path) {
  // Among changes written together, a line before it may have taken the default's old path already.
  const bool isDefault = findDefault(saved_) == index;
  const string_view old = findIniSection(text_, menuSection).at(index).key;
  text_.replace(placeOf(old, text_), old.size(), path);
  if (isDefault) setIniValue(text_, defaultSetting.key, path);
  return saveBootIni();
}

bool bootini_parser_impl::change(const std::function<bool(std::string&)>& edit) {
  std::string text = text_;
  if (!edit(text)) return false;
  text_ = std::move(text);
  return saveBootIni().ok();
}

Error bootini_parser_impl::writeTogether(const std::function<void()>& changes) {
  const bool wasGathering = std::exchange(isGathering_, true);
  try {
    changes();
  } catch (...) {
    isGathering_ = wasGathering;
    text_ = saved_;
    throw;
  }
  isGathering_ = wasGathering;
  return saveBootIni();
}

Error bootini_parser_impl::saveBootIni() {
  if (isGathering_ || text_ == saved_) return {};
  Error error = replaceContentsIn(*directory_, fileName, text_);
  if (error.ok()) {
    saved_ = text_;
  } else {
    text_ = saved_;
  }
  return error;
}

}  // namespace kel
