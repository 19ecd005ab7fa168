/*
 * Keeps settings as text in sections and writes them back as an INI file. The constructor reads
 * the whole file through parse(), the read methods look values up with find(), and the write
 * methods go through set(), which notes in isChanged_ whether anything is new. Nothing reaches the
 * disk until write() is called. escape() and unescape() are each other's reverse, so values may
 * hold signs that have a meaning in the file.
 */
#include "platform/linux/settings_file.h"

#include <charconv>
#include <cstdio>
#include <fstream>
#include <iterator>
#include <optional>

#include "common/error_codes.h"
#include "platform/linux/replace_file.h"
#include "platform/linux/state_folder.h"

namespace {

/// What would end a line, a name or a section stands as "%" and two digits. So do blanks at the ends, which are no part
/// of what is read.
std::string escape(std::string_view text) {
  std::string out;
  for (std::size_t i = 0; i < text.size(); ++i) {
    // Without the cast, bytes from 128 on could be negative and pass for control characters, and
    // UTF-8 text would be escaped.
    const auto byte = static_cast<unsigned char>(text[i]);
    const bool isEnd = i == 0 || i + 1 == text.size();
    // The value " a=b" is written as "%20a%3Db". A semicolon matters at the start, where it would
    // turn the line into a comment.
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

// Takes the text only if all of it is one number that fits T: "12x", "" and "+5" give nothing, and
// neither does "300" for a byte.
template <class T>
std::optional<T> parseWhole(std::string_view text, int radix) {
  T value{};
  const auto [end, failed] = std::from_chars(text.data(), text.data() + text.size(), value, radix);
  return failed == std::errc() && end == text.data() + text.size() ? std::optional(value) : std::nullopt;
}

std::string unescape(std::string_view text) {
  std::string out;
  while (!text.empty()) {
    // "%3D" becomes "=". A "%" without a valid code after it stays as it is, so a value "100%"
    // written by hand is read unchanged.
    const auto code = text[0] == '%' ? parseWhole<std::uint8_t>(text.substr(1, 2), 16) : std::nullopt;
    out += code ? static_cast<char>(*code) : text[0];
    text.remove_prefix(code ? std::min<std::size_t>(3, text.size()) : 1);
  }
  return out;
}

// parse() trims before it unescapes, so a blank written as "%20" survives.
std::string_view trim(std::string_view text) {
  const std::size_t first = text.find_first_not_of(" \t\r");
  if (first == std::string_view::npos) return {};
  return text.substr(first, text.find_last_not_of(" \t\r") + 1 - first);
}

std::string choosePath() {
  const std::string folder = stateFolder();
  // Without a state folder the path stays empty, which write() reports as an error, rather than
  // pointing into the root directory.
  return folder.empty() ? folder : folder + "/settings.ini";
}

}  // namespace

SettingsFile::SettingsFile() : SettingsFile(choosePath()) {}

SettingsFile::SettingsFile(std::string path) : path_(std::move(path)) {
  // A file that is missing or can't be read leaves the settings empty, and the read methods then
  // give their fallbacks.
  std::ifstream file(path_, std::ios::binary);
  parse(std::string(std::istreambuf_iterator<char>(file), {}));
}

void SettingsFile::parse(std::string_view text) {
  // Entries before the first header belong to the section with the empty name.
  Section* section = &sections_[""];
  while (!text.empty()) {
    const std::string_view line = trim(text.substr(0, text.find('\n')));
    // When the last line has no line break, find() gives npos and the minimum makes this remove
    // all that is left.
    text.remove_prefix(std::min(text.find('\n'), text.size() - 1) + 1);
    if (line.empty() || line[0] == ';' || line[0] == '#') continue;
    if (line[0] == '[') {
      // A header that lacks its "]" is taken up to the end of the line. A section that appears
      // twice is merged, and the later value of a name wins.
      section = &sections_[unescape(line.substr(1, line.rfind(']') - 1))];
    } else if (const std::size_t sign = line.find('='); sign != std::string_view::npos) {
      (*section)[unescape(trim(line.substr(0, sign)))] = unescape(trim(line.substr(sign + 1)));
    }
  }
}

// The pointer leads into the stored settings, so it must not be kept across a set() or remove() of
// that entry.
const std::string* SettingsFile::find(std::string_view section, std::string_view name) const {
  const auto entries = sections_.find(section);
  if (entries == sections_.end()) return nullptr;
  const auto entry = entries->second.find(name);
  return entry == entries->second.end() ? nullptr : &entry->second;
}

void SettingsFile::set(std::string_view section, std::string_view name, std::string value) {
  const std::string* before = find(section, name);
  // Setting the same value again doesn't count as a change, so write() leaves the file alone.
  if (before && *before == value) return;
  sections_[std::string(section)].insert_or_assign(std::string(name), std::move(value));
  isChanged_ = true;
}

void SettingsFile::remove(std::string_view section, std::string_view name) {
  if (!find(section, name)) return;
  // find() has shown that the section exists. It may stay behind empty, and write() then skips it.
  sections_.find(section)->second.erase(std::string(name));
  isChanged_ = true;
}

Common::WString SettingsFile::readText(std::string_view section, std::string_view name,
                                       Common::WStringView fallback) const {
  const std::string* value = find(section, name);
  return value ? Common::fromUtf8(*value) : Common::WString(fallback);
}

std::int32_t SettingsFile::readInt(std::string_view section, std::string_view name, std::int32_t fallback) const {
  const std::string* value = find(section, name);
  // The fallback also stands in for a value that isn't a whole number in range, such as "12px".
  return value ? parseWhole<std::int32_t>(*value, 10).value_or(fallback) : fallback;
}

std::uint32_t SettingsFile::readColor(std::string_view section, std::string_view name, std::uint32_t fallback) const {
  const std::string* value = find(section, name);
  if (!value || value->size() != 9 || value->front() != '#') return fallback;
  const auto color = parseWhole<std::uint32_t>(value->substr(1), 16);
  // "#11223344" is read as 0x11223344 and returned as 0x44332211, which puts the first pair of
  // digits in the lowest byte. writeColor() turns it round again.
  return color ? __builtin_bswap32(*color) : fallback;
}

void SettingsFile::writeText(std::string_view section, std::string_view name, Common::WStringView text) {
  set(section, name, Common::toUtf8(text));
}

void SettingsFile::writeInt(std::string_view section, std::string_view name, std::int32_t value) {
  set(section, name, std::to_string(value));
}

void SettingsFile::writeColor(std::string_view section, std::string_view name, std::uint32_t color) {
  // Room for "#", eight digits and the closing null.
  char text[10];
  std::snprintf(text, sizeof text, "#%08X", __builtin_bswap32(color));  // red first, as everywhere else
  set(section, name, text);
}

// The file is built anew from the stored entries, so comments and lines that parse() passed over
// are not kept.
Common::Error SettingsFile::write() {
  if (!isChanged_) return {};
  if (path_.empty()) return Common::ErrorRecord::create(Common::ErrorCode::fileNotFound);
  std::string text;
  for (const auto& [section, entries] : sections_) {
    if (entries.empty()) continue;
    // The section with the empty name gets no header, so its entries are read back correctly only
    // if they come before all others.
    if (!section.empty()) text += '[' + escape(section) + "]\n";
    for (const auto& [name, value] : entries) text += escape(name) + '=' + escape(value) + '\n';
  }
  Common::Error error = replaceFile(path_, std::as_bytes(std::span(text)));
  // After a failure the settings still count as changed, so the next call tries again.
  isChanged_ = error.failed();
  return error;
}
