/*
 * Rewrites the stored text in place, once for each argument. arg() looks for "{", nextField() cuts
 * out the number, the type and the style behind it, and the subformat registered for the type
 * turns the argument into what replaces them all. The order of the arg() calls numbers the
 * arguments, and a call searches the text that the calls before it left.
 */
#include "fdisk/format_message.h"

#include <array>
#include <optional>

#include "common/number.h"
#include "texts/language.h"

using Common::WString;
using Common::WStringView;

namespace Fdisk {

namespace {

/// The digits that a text begins with.
std::uint64_t numberOf(const WString& text, std::uint64_t ofEmpty = 0) {
  std::uint64_t number = ofEmpty;
  Common::parseNumberW(number, text.c_str());
  return number;
}

WString trimmed(const WString& text) {
  const std::size_t first = text.find_first_not_of(u' ');
  return first == WString::npos ? WString() : text.substr(first, text.find_last_not_of(u' ') - first + 1);
}

class SubformatSimple final : public SubformatBase {
  std::int32_t format(const WString& argument, WString& result, WString&) const override {
    result = argument;
    return 0;
  }
};

class SubformatNumber final : public SubformatBase {
  std::int32_t format(const WString& argument, WString& result, WString& style) const override {
    style = trimmed(style);
    if (style != u"hex") {
      result = argument;
      return 0;
    }
    // The loop runs at least once, so that 0 gives "0". Digits come lowest first and go in front:
    // 254 puts in "E", then "F" before it.
    std::uint64_t value = numberOf(argument);
    do {
      result.insert(result.begin(), u"0123456789ABCDEF"[value % 16]);
    } while (value /= 16);
    return 0;
  }
};

class SubformatBytesize final : public SubformatBase {
  std::int32_t format(const WString& argument, WString& result, WString& style) const override {
    constexpr std::array<TextId, 5> unitNames = {Text::unitBytes, Text::unitKilobytes, Text::unitMegabytes,
                                                 Text::unitGigabytes, Text::unitTerabytes};
    const std::uint64_t value = numberOf(argument);
    // Ends at 6 at the latest, since the highest 64-bit value shifted by 60 bits is 15: the
    // divisor stays within the 2^60 that formatScaledDecimal() counts on. 1536 stops at 1.
    unsigned unit = 0;
    while (value >> 10 * unit >= 1024) ++unit;
    result = formatScaledDecimal(value, std::uint64_t{1} << 10 * unit, numberOf(style)) + u' ';
    if (unit < unitNames.size()) result += catalogueTexts[unitNames[unit]];
    return 0;
  }
};

class SubformatCurrency final : public SubformatBase {
  std::int32_t format(const WString& argument, WString& result, WString& style) const override {
    const std::uint64_t decimals = numberOf(style);
    const std::size_t point = argument.find(u'.');
    // Cuts without rounding, and adds no zeros: "12.345" with 2 becomes "12.34", but "12.3" stays.
    const bool isCut = decimals != 0 && point != WString::npos && decimals < argument.size() - point - 1;
    result = isCut ? argument.substr(0, point + 1 + decimals) : argument;
    return 0;
  }
};

/// Takes the first text whose limit fits the argument: "1#one" equal, "1<more" above, "1>less" below.
class SubformatChoice final : public SubformatBase {
  enum class Part { limit, operators, text };
  struct Item {
    WString limit, operators, text;
  };
  static constexpr char16_t quote = u'\uF800', lessOrEqual = u'\u2264';

  static bool matchItem(const WString& argument, const Item& item) {
    constexpr std::uint64_t highest = ~std::uint64_t{0};
    const std::uint64_t value = numberOf(argument, highest), limit = numberOf(item.limit, highest);
    // The signs of an item are alternatives: "5<#many" fits 5 and what is above. An item without
    // signs fits nothing, such as the empty one behind a last "|".
    for (const char16_t sign : item.operators) {
      const bool matches = sign == u'<' ? value > limit : sign == u'>' ? value < limit : value == limit;
      if (matches) return true;
    }
    return false;
  }

  /// Adds one character outside of quotes, and goes on to the part that it begins.
  static void read(Item& item, Part& part, char16_t c) {
    // "<" is a sign only right behind the limit, so that a text may begin with it: in "1#<b>", "#"
    // is the operator and "<b>" the text.
    const bool isOperator = c == u'#' || c == u'>' || c == lessOrEqual || (c == u'<' && part == Part::limit);
    if (part == Part::limit && c == u' ') return;
    if (part == Part::limit && isOperator) part = Part::operators;
    if (part == Part::operators && !isOperator) part = Part::text;
    (part == Part::limit ? item.limit : part == Part::operators ? item.operators : item.text) += c;
  }

  std::int32_t format(const WString& argument, WString& result, WString& style) const override {
    Item item;
    Part part = Part::limit;
    bool isQuoted = false;
    for (const char16_t c : style) {
      if (c == quote) {
        // The quotes themselves drop out. One behind the operators begins the text, or a ">" after
        // the closing quote would still be taken for an operator.
        isQuoted = !isQuoted;
        if (part == Part::operators) part = Part::text;
      } else if (isQuoted) {
        (part == Part::limit ? item.limit : item.text) += c;
      } else if (c != u'|' || part == Part::limit) {
        read(item, part, c);
      } else {
        if (matchItem(argument, item)) result += item.text;
        // A match with an empty text doesn't end the search: the next items still get their turn.
        if (!result.empty()) return static_cast<std::int32_t>(result.size());
        item = {};
        part = Part::limit;
      }
    }
    if (matchItem(argument, item)) result += item.text;
    return static_cast<std::int32_t>(result.size());
  }
};

/// The field behind the position, which moves to the "," or "}" that ends it; nothing when the text ends first.
std::optional<WString> nextField(const WString& text, std::size_t& position) {
  // Stays where it is, so that "{0}" gives an empty type and then an empty style.
  if (text[position] == u'}') return WString();
  const std::size_t start = position + 1;
  // Braces inside a field are counted, so that a style may hold placeholders with commas of their
  // own. A "}" at depth 0 returns before the count could fall below it.
  unsigned depth = 0;
  for (position = start; position < text.size(); ++position) {
    const char16_t c = text[position];
    if (depth == 0 && (c == u',' || c == u'}')) return text.substr(start, position - start);
    if (c == u'{') ++depth;
    if (c == u'}') --depth;
  }
  return std::nullopt;
}

}  // namespace

WString formatScaledDecimal(std::uint64_t value, std::uint64_t divisor, std::uint64_t decimals) {
  WString text = Common::decimalText(value / divisor);
  if (decimals != 0) text += u'.';
  // Long division, one digit a round: 1536 by 1024 leaves 512; 5120 gives 5 and leaves 0, which
  // gives the second digit. The divisor must not be 0.
  for (std::uint64_t rest = value % divisor; decimals != 0; --decimals) {
    rest *= 10;  // fits: no divisor is above 2^60
    text += static_cast<char16_t>(u'0' + rest / divisor);
    rest %= divisor;
  }
  return text;
}

FormatMessage::FormatMessage(const char16_t* pattern) : text_(pattern) {
  addSubformat(u"simple", std::make_unique<SubformatSimple>());
  addSubformat(u"choice", std::make_unique<SubformatChoice>());
  addSubformat(u"bytesize", std::make_unique<SubformatBytesize>());
  addSubformat(u"currency", std::make_unique<SubformatCurrency>());
  addSubformat(u"number", std::make_unique<SubformatNumber>());
}

void FormatMessage::addSubformat(const WString& name, std::unique_ptr<SubformatBase> subformat) {
  // Must not be null: arg() asks only whether the name is there before it calls the subformat.
  subformats_[name] = std::move(subformat);
}

FormatMessage& FormatMessage::arg(const WString& argument) {
  const std::uint32_t number = argument_++;
  for (std::size_t open = text_.find(u'{'); open != WString::npos;) {
    std::size_t end = open;
    const std::optional<WString> field = nextField(text_, end);
    if (!field) break;
    std::uint64_t named = 0;
    if (!Common::parseNumberW(named, field->c_str()) || static_cast<std::uint32_t>(named) != number) {
      // Goes on right behind the number, not behind the whole placeholder: a "{0}" within the
      // style of placeholder 1 has to be found too.
      open = text_.find(u'{', end + 1);
      continue;
    }
    const std::optional<WString> type = nextField(text_, end);
    std::optional<WString> style = type ? nextField(text_, end) : std::nullopt;
    if (!style) break;
    const WString name = trimmed(*type);
    const auto subformat = subformats_.find(name.empty() ? WString(u"simple") : name);
    WString result;
    if (subformat != subformats_.end()) subformat->second->format(argument, result, *style);
    text_.replace(open, end + 1 - open, result);
    // Goes on behind what was put in: an argument that holds "{0}" itself would otherwise be
    // replaced by itself without end.
    open = text_.find(u'{', open + result.size());
  }
  return *this;
}

}  // namespace Fdisk
