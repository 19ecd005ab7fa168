/*
 * Keeps INI entries as UTF-8 text in a map of sections and turns that map into lines and back. The
 * typed readers parse the text on each call and fall back to the caller's default; the writers
 * format it and go through set(), which notes whether anything changed. FXRegistry::read() feeds
 * the file's lines to parse(), and write() puts out what lines() gives, but only after a change.
 * What escape() encodes unescape() must decode, so the two have to change together.
 */
#include "platform/toolkit/fx_settings.h"

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <cstring>
#include <optional>

#include "common/error_codes.h"

namespace {

/// What would end a line, a key or a section stands as "%" and two digits. So do blanks at the ends, which are no part
/// of what is read.
std::string escape(std::string_view text) {
  std::string out;
  for (std::size_t i = 0; i < text.size(); ++i) {
    // Unsigned, so that the bytes of UTF-8 sequences count as 128 and more and not as negative,
    // which would pass for control characters.
    const auto byte = static_cast<unsigned char>(text[i]);
    const bool isEnd = i == 0 || i + 1 == text.size();
    if (byte < 32 || byte == '%' || byte == '=' || byte == '[' || byte == ']' ||
        (isEnd && (byte == ' ' || byte == ';'))) {
      char code[4];
      std::snprintf(code, sizeof code, "%%%02X", byte);
      out += code;
    } else {
      out += text[i];
    }
  }
  return out;
}

// Takes the text as a number only if all of it is one: "12" gives 12, while "12px", an empty text
// or a number too large for T gives nothing.
template <class T>
std::optional<T> parseWhole(std::string_view text, int radix) {
  T value{};
  const auto [end, failed] = std::from_chars(text.data(), text.data() + text.size(), value, radix);
  return failed == std::errc() && end == text.data() + text.size() ? std::optional(value) : std::nullopt;
}

std::string unescape(std::string_view text) {
  std::string out;
  while (!text.empty()) {
    // A "%" without hex digits after it stands for itself, so a handwritten "100%" is read as it
    // is. At the end of the text a single digit is enough, hence the limit on what is removed
    // below.
    const auto code = text[0] == '%' ? parseWhole<std::uint8_t>(text.substr(1, 2), 16) : std::nullopt;
    out += code ? static_cast<char>(*code) : text[0];
    text.remove_prefix(code ? std::min<std::size_t>(3, text.size()) : 1);
  }
  return out;
}

// The carriage return counts as a blank, so lines that end in CR LF are read too.
std::string_view trim(std::string_view text) {
  const std::size_t first = text.find_first_not_of(" \t\r");
  if (first == std::string_view::npos) return {};
  return text.substr(first, text.find_last_not_of(" \t\r") + 1 - first);
}

}  // namespace

// Entries before the first header go to the section with the empty name. A key that comes again
// replaces the earlier value. Nothing is marked as changed, so reading alone never leads to
// writing.
void FXSettings::parse(const std::vector<std::string>& lines) {
  Section* section = &sections_[""];
  for (const std::string& whole : lines) {
    const std::string_view line = trim(whole);
    if (line.empty() || line[0] == ';' || line[0] == '#') continue;
    if (line[0] == '[') {
      // Up to the last bracket: in "[abc]" it is at 4, which leaves 3 characters. Without one the
      // count is huge and the rest of the line is the name.
      section = &sections_[unescape(line.substr(1, line.rfind(']') - 1))];
    } else if (const std::size_t sign = line.find('='); sign != std::string_view::npos) {
      (*section)[unescape(trim(line.substr(0, sign)))] = unescape(trim(line.substr(sign + 1)));
    }
  }
}

// The empty name sorts first in the map, so its entries stand before any header, where parse()
// looks for them. Sections whose entries were all deleted leave no header behind.
std::vector<std::string> FXSettings::lines() const {
  std::vector<std::string> out;
  for (const auto& [section, entries] : sections_) {
    if (entries.empty()) continue;
    if (!section.empty()) out.push_back('[' + escape(section) + ']');
    for (const auto& [key, value] : entries) out.push_back(escape(key) + '=' + escape(value));
  }
  return out;
}

const std::string* FXSettings::find(std::string_view section, std::string_view key) const {
  const auto entries = sections_.find(section);
  if (entries == sections_.end()) return nullptr;
  const auto entry = entries->second.find(key);
  return entry == entries->second.end() ? nullptr : &entry->second;
}

void FXSettings::set(std::string_view section, std::string_view key, std::string value) {
  const std::string* before = find(section, key);
  // Writing the same value again is no change and doesn't cause the file to be written.
  if (before && *before == value) return;
  sections_[std::string(section)].insert_or_assign(std::string(key), std::move(value));
  isChanged_ = true;
}

void FXSettings::deleteEntry(std::string_view section, std::string_view key) {
  if (!find(section, key)) return;
  sections_.find(section)->second.erase(std::string(key));
  isChanged_ = true;
}

FXWString FXSettings::readStringEntry(std::string_view section, std::string_view key,
                                      Common::WStringView otherwise) const {
  const std::string* value = find(section, key);
  return value ? Common::fromUtf8(*value) : Common::WString(otherwise);
}

std::int32_t FXSettings::readIntEntry(std::string_view section, std::string_view key, std::int32_t otherwise) const {
  const std::string* value = find(section, key);
  return value ? parseWhole<std::int32_t>(*value, 10).value_or(otherwise) : otherwise;
}

FXColor FXSettings::readColorEntry(std::string_view section, std::string_view key, FXColor otherwise) const {
  const std::string* value = find(section, key);
  // Only "#" and exactly eight hex digits will do. "#FF000080" is read as 0xFF000080 and swapped
  // to 0x800000FF, with red in the lowest byte.
  if (!value || value->size() != 9 || value->front() != '#') return otherwise;
  const auto color = parseWhole<std::uint32_t>(value->substr(1), 16);
  return color ? __builtin_bswap32(*color) : otherwise;
}

void FXSettings::writeStringEntry(std::string_view section, std::string_view key, Common::WStringView text) {
  set(section, key, Common::toUtf8(text));
}

void FXSettings::writeIntEntry(std::string_view section, std::string_view key, std::int32_t value) {
  set(section, key, std::to_string(value));
}

void FXSettings::writeColorEntry(std::string_view section, std::string_view key, FXColor color) {
  char text[10];
  std::snprintf(text, sizeof text, "#%08X", __builtin_bswap32(color));  // red first, as everywhere else
  set(section, key, text);
}

// The file

bool FXRegistry::read() {
  std::unique_ptr<ri_file> file = openRead(path_);
  if (!file) return false;
  std::vector<std::string> all;
  char part[256];
  for (bool goesOn = false; readLine(part, sizeof part, *file);) {
    if (goesOn) {
      all.back() += part;
    } else {
      all.emplace_back(part);
    }
    // A full buffer means that the line goes on: one of 600 characters comes as 255, 255 and 90,
    // and is joined before it is parsed.
    goesOn = std::strlen(part) + 1 == sizeof part;
  }
  closeFile(std::move(file));
  parse(all);
  return true;
}

Common::Error FXRegistry::write() {
  if (!isChanged_) return {};
  std::unique_ptr<o_file> file = openWrite(path_);
  if (!file) return Common::ErrorRecord::create(Common::ErrorCode::fileNotFound);
  for (const std::string& line : lines()) {
    writeString(line.c_str(), *file);
    writeNewline(*file);
  }
  file->flush();
  // Taken after the flush, which ends the writing, and before the file is given away. If it
  // failed, the entries stay marked, so the next call tries again.
  Common::Error error = file->takeError();
  closeFile(std::move(file));
  isChanged_ = error.failed();
  return error;
}
