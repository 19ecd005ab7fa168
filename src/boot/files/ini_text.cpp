#include "boot/files/ini_text.h"

#include "boot/files/files.h"
#include "boot/files/texts.h"

namespace kel {
namespace {

using std::string_view;

constexpr string_view blanks = " \t";

string_view skipBlanks(string_view text) { return text.substr(std::min(text.find_first_not_of(blanks), text.size())); }
string_view cutBlanks(string_view text) { return text.substr(0, text.find_last_not_of(blanks) + 1); }

/// Takes the first line, with its end, off the text.
string_view takeLine(string_view& text) {
  const std::size_t end = text.find('\n');
  const string_view line = text.substr(0, end == text.npos ? end : end + 1);
  text.remove_prefix(line.size());
  return line;
}

string_view withoutEnd(string_view line) {
  line.remove_suffix(line.ends_with("\r\n") ? 2 : line.ends_with('\n') ? 1 : 0);
  return line;
}

IniLine splitKeyLine(string_view whole) {
  const string_view line = skipBlanks(withoutEnd(whole));
  const string_view key = line.substr(0, line.find_first_of(" \t="));
  string_view rest = skipBlanks(line.substr(key.size()));
  if (rest.starts_with('=')) rest = skipBlanks(rest.substr(1));
  return {whole, key, cutBlanks(rest)};
}

}  // namespace

std::vector<string_view> splitLines(string_view text) {
  std::vector<string_view> lines;
  while (!text.empty()) {
    if (const string_view line = withoutEnd(takeLine(text)); !line.empty()) lines.push_back(line);
  }
  return lines;
}

std::vector<IniLine> findIniSection(string_view text, string_view section) {
  std::vector<IniLine> lines;
  for (bool isInside = false; !text.empty();) {
    const string_view whole = takeLine(text);
    const string_view line = skipBlanks(withoutEnd(whole));
    if (line.starts_with('[')) {
      if (isInside) break;
      const string_view name = skipBlanks(line.substr(1));
      isInside = equalsIgnoreCase(cutBlanks(name.substr(0, name.find(']'))), section);
    } else if (isInside && !line.starts_with(';')) {
      lines.push_back(splitKeyLine(whole));
    }
  }
  return lines;
}

std::vector<IniLine> findIniKeys(string_view text, string_view section, string_view key) {
  std::vector<IniLine> lines = findIniSection(text, section);
  std::erase_if(lines, [&](const IniLine& line) { return !equalsIgnoreCase(line.key, key); });
  return lines;
}

string_view findIniValue(string_view text, string_view section, string_view key) {
  const std::vector<IniLine> lines = findIniKeys(text, section, key);
  return lines.empty() ? string_view() : lines.front().value;
}

std::string getIniValue(i_dir& directory, const char16_t* name, string_view section, string_view key) {
  return std::string(findIniValue(readWholeFile(directory, name), section, key));
}

std::string getConfigValue(i_dir& directory, const char16_t* name, string_view key) {
  const std::string text = readWholeFile(directory, name);
  for (string_view line : splitLines(text)) {
    line = skipBlanks(line);
    if (!line.starts_with(key)) continue;
    if (const string_view value = skipBlanks(line.substr(key.size())); !value.empty()) return std::string(value);
  }
  return {};
}

}  // namespace kel
