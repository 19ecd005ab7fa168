#include "platform/toolkit/fx_settings.h"

#include <charconv>

namespace {

constexpr std::string_view hexDigits = "0123456789abcdef";

/// Bytes that would end a name or a value, or that an editor would lose, become a backslash and two digits.
std::string escape(std::string_view text, std::string_view special) {
  std::string out;
  for (std::size_t i = 0; i < text.size(); ++i) {
    const auto byte = static_cast<unsigned char>(text[i]);
    const bool outerBlank = byte == ' ' && (i == 0 || i + 1 == text.size());
    if (byte >= ' ' && byte != '\\' && !outerBlank && special.find(text[i]) == special.npos) {
      out += text[i];
    } else {
      out += {'\\', hexDigits[byte >> 4], hexDigits[byte & 15]};
    }
  }
  return out;
}

std::string unescape(std::string_view text) {
  std::string out;
  for (std::size_t i = 0; i < text.size(); ++i) {
    unsigned byte = 0;
    if (text[i] == '\\' && i + 2 < text.size() &&
        std::from_chars(&text[i + 1], &text[i] + 3, byte, 16).ptr == &text[i] + 3) {
      out += static_cast<char>(byte);
      i += 2;
    } else {
      out += text[i];
    }
  }
  return out;
}

std::string_view trim(std::string_view text) {
  const std::size_t start = text.find_first_not_of(" \t\r");
  return start == text.npos ? std::string_view() : text.substr(start, text.find_last_not_of(" \t\r") + 1 - start);
}

template <class T>
bool readNumber(std::string_view text, T& value, int base) {
  const auto [end, error] = std::from_chars(text.begin(), text.end(), value, base);
  return error == std::errc() && end == text.end();
}

}  // namespace

const std::string* FXSettings::find(std::string_view section, std::string_view key) const {
  const auto entries = sections_.find(section);
  if (entries == sections_.end()) return nullptr;
  const auto entry = entries->second.find(key);
  return entry == entries->second.end() ? nullptr : &entry->second;
}

void FXSettings::set(std::string_view section, std::string_view key, std::string value) {
  sections_[std::string(section)][std::string(key)] = std::move(value);
}

std::int32_t FXSettings::readIntEntry(std::string_view section, std::string_view key, std::int32_t otherwise) const {
  const std::string* text = find(section, key);
  std::int32_t value = 0;
  return text && readNumber(*text, value, 10) ? value : otherwise;
}

FXWString FXSettings::readStringEntry(std::string_view section, std::string_view key,
                                      const FXWString& otherwise) const {
  const std::string* text = find(section, key);
  return text ? FXWString(Common::fromUtf8(*text)) : otherwise;
}

FXColor FXSettings::readColorEntry(std::string_view section, std::string_view key, FXColor otherwise) const {
  const std::string* text = find(section, key);
  std::uint32_t rgb = 0;
  if (!text || text->size() != 7 || (*text)[0] != '#' || !readNumber(std::string_view(*text).substr(1), rgb, 16))
    return otherwise;
  return fxColor(rgb >> 16, rgb >> 8, rgb);
}

void FXSettings::writeIntEntry(std::string_view section, std::string_view key, std::int32_t value) {
  set(section, key, std::to_string(value));
}

void FXSettings::writeStringEntry(std::string_view section, std::string_view key, const FXWString& value) {
  set(section, key, Common::toUtf8(value));
}

void FXSettings::writeColorEntry(std::string_view section, std::string_view key, FXColor value) {
  set(section, key, toQColor(value).name().toStdString());
}

void FXSettings::parse(std::string_view text) {
  sections_.clear();
  std::string section;
  while (!text.empty()) {
    const std::size_t end = std::min(text.find('\n'), text.size());
    const std::string_view line = trim(text.substr(0, end));
    text.remove_prefix(std::min(end + 1, text.size()));
    if (line.empty() || line[0] == ';' || line[0] == '#') continue;
    if (line[0] == '[') {
      if (line.back() == ']') section = unescape(line.substr(1, line.size() - 2));
    } else if (const std::size_t equals = line.find('='); equals != line.npos) {
      set(section, unescape(trim(line.substr(0, equals))), unescape(trim(line.substr(equals + 1))));
    }
  }
}

std::string FXSettings::print() const {
  std::string out;
  for (const auto& [section, entries] : sections_) {
    out += "[" + escape(section, "[]") + "]\n";
    for (const auto& [key, value] : entries) out += escape(key, "[=;#") + "=" + escape(value, "") + "\n";
    out += "\n";
  }
  return out;
}
