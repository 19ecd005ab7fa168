#include "platform/toolkit/fx_wstring.h"

#include <QLocale>
#include <cstdio>

namespace {

int sign(int value) { return (value > 0) - (value < 0); }

bool isBlank(char16_t unit) { return unit == u' ' || (unit >= u'\t' && unit <= u'\r'); }
bool isDigit(char16_t unit) { return unit >= u'0' && unit <= u'9'; }

/// A number as printf writes it. The pattern holds flags, width and precision, never a length letter.
template <class T>
std::string print(const std::string& flags, const char* conversion, T value) {
  const std::string pattern = "%" + flags + conversion;
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wformat-nonliteral"
  std::string out(static_cast<std::size_t>(std::max(0, std::snprintf(nullptr, 0, pattern.c_str(), value))), '\0');
  std::snprintf(out.data(), out.size() + 1, pattern.c_str(), value);
#pragma GCC diagnostic pop
  return out;
}

}  // namespace

int FXWString::compare(Common::WStringView a, Common::WStringView b) { return sign(a.compare(b)); }

int FXWString::caseCompare(Common::WStringView a, Common::WStringView b) {
  return sign(QStringView(a).compare(QStringView(b), Qt::CaseInsensitive));
}

FXWString FXWString::extractPart(std::size_t part, char16_t delimiter) const {
  std::size_t start = 0;
  for (; part > 0; --part) {
    const std::size_t end = find(delimiter, start);
    if (end == npos) return {};
    start = end + 1;
  }
  return Common::WStringView(*this).substr(start, find(delimiter, start) - start);
}

std::uint32_t FXWString::getUnsignedValue() const {
  auto unit = begin();
  while (unit != end() && isBlank(*unit)) ++unit;
  const bool negative = unit != end() && *unit == u'-';
  if (unit != end() && (*unit == u'-' || *unit == u'+')) ++unit;
  std::uint32_t value = 0;
  for (; unit != end() && isDigit(*unit); ++unit) value = value * 10 + (*unit - u'0');
  return negative ? 0 - value : value;
}

FXWString FXWString::formatArguments(Common::WStringView pattern, const Argument* arguments, std::size_t count) {
  FXWString out;
  std::size_t next = 0;
  for (std::size_t at = 0; at < pattern.size(); ++at) {
    if (pattern[at] != u'%') {
      out += pattern[at];
      continue;
    }
    const std::size_t percent = at++;
    const auto unit = [&] { return at < pattern.size() ? pattern[at] : u'\0'; };

    std::string flags;
    for (; unit() && Common::WStringView(u"-+ #0").find(unit()) != npos; ++at) flags += static_cast<char>(unit());
    const auto readNumber = [&] {
      // No text of a window is padded further than this; a wild number must not ask for gigabytes.
      std::size_t number = 0;
      for (; isDigit(unit()); ++at) number = std::min<std::size_t>(1000, number * 10 + (unit() - u'0'));
      return number;
    };
    const std::size_t width = readNumber();
    std::optional<std::size_t> precision;
    if (unit() == u'.') {
      ++at;
      precision = readNumber();
    }
    while (unit() && Common::WStringView(u"hlLqjzt").find(unit()) != npos) ++at;

    const bool left = flags.find('-') != std::string::npos;
    std::string numberFlags = flags + (width ? std::to_string(width) : "");
    if (precision) numberFlags += "." + std::to_string(*precision);
    const auto append = [&](Common::WStringView text) {
      const std::size_t padding = width > text.size() ? width - text.size() : 0;
      if (!left) out.append(padding, u' ');
      out += text;
      if (left) out.append(padding, u' ');
    };

    const char16_t conversion = unit();
    if (conversion == u'%') {
      out += u'%';
      continue;
    }
    const Argument argument = next < count ? arguments[next] : Argument();
    const bool integer = argument.kind == Argument::Kind::integer;
    const char letter[] = {static_cast<char>(conversion), 0};
    switch (conversion) {
      case u'd':
      case u'i':
        out += Common::fromUtf8(print(numberFlags, "lld", integer ? static_cast<long long>(argument.value) : 0));
        break;
      case u'u':
      case u'x':
      case u'X':
      case u'o':
        out += Common::fromUtf8(print(numberFlags, (std::string("ll") + letter).c_str(),
                                      integer ? static_cast<unsigned long long>(argument.bits) : 0));
        break;
      case u'f':
      case u'e':
      case u'g':
        out +=
            Common::fromUtf8(print(numberFlags, letter, integer ? static_cast<double>(argument.value) : argument.real));
        break;
      case u'c': {
        const char16_t character = static_cast<char16_t>(argument.bits);
        append({&character, integer ? 1u : 0u});
        break;
      }
      case u's':
      case u'S':
        append(argument.text.substr(0, precision.value_or(npos)));
        break;
      default:  // No conversion: the text stays as it is.
        out += pattern.substr(percent, at + 1 - percent);
        continue;
    }
    ++next;
  }
  return out;
}

double FXDoubleVal(const FXWString& text) {
  std::size_t start = 0;
  while (start < text.size() && isBlank(text[start])) ++start;
  std::size_t end = start;
  while (end < text.size() && (isDigit(text[end]) || Common::WStringView(u"+-.eE").find(text[end]) != text.npos)) ++end;
  // "12e" and "1.5.2" are read as far as they make a number.
  for (; end > start; --end) {
    bool valid = false;
    const double value =
        QLocale::c().toDouble(QStringView(Common::WStringView(text).substr(start, end - start)), &valid);
    if (valid) return value;
  }
  return 0;
}
