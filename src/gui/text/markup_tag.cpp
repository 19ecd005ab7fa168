/*
 * Turns the inside of a tag into a name with attributes and interprets their values. parseTag
 * builds the Tag, then get and getFirst look values up in it, where an empty result means a
 * missing attribute as well as an empty one. The yes-or-no readings rest on number and meet in
 * isEnabled.
 */
#include "gui/text/markup_tag.h"

#include <algorithm>

FXWString Markup::Tag::get(std::initializer_list<Common::WStringView> names) const {
  for (const Common::WStringView key : names) {
    for (auto i = attributes.rbegin(); i != attributes.rend(); ++i) {
      // An empty value is passed over, so a="1" a="" still gives 1.
      if (i->name == key && !i->value.empty()) return i->value;
    }
  }
  return {};
}

FXWString Markup::Tag::getFirst(std::initializer_list<Common::WStringView> names) const {
  for (const Common::WStringView key : names) {
    const auto found = std::ranges::find_if(attributes, [key](const Attribute& each) { return each.name == key; });
    // If the first attribute of this name is empty, the next name is tried, not a later duplicate.
    if (found != attributes.end() && !found->value.empty()) return found->value;
  }
  return {};
}

Markup::Tag Markup::parseTag(Common::WStringView source) {
  std::vector<FXWString> tokens;
  std::vector<bool> isValue;  // stands behind "="
  bool value = false, open = false;
  char16_t quote = 0;
  for (const char16_t unit : source) {
    const bool isQuote = unit == u'"' || unit == u'\'' || unit == literalQuote;
    if (!quote && (isBlank(unit) || unit == u'=')) {
      open = false;
      // The flag outlasts blanks, so "a = b" pairs up like "a=b".
      if (unit == u'=') value = true;
      continue;
    }
    if (!open) {
      tokens.emplace_back();
      isValue.push_back(value);
      value = false;
      open = true;
    }
    // Only the quote that opened can close; until then blanks, "=" and other quotes are text. The
    // pair itself is dropped, but has begun a token, so "" gives an empty value.
    if (quote ? unit == quote : isQuote) {
      quote = quote ? 0 : unit;
    } else {
      tokens.back() += unit;
    }
  }

  Tag tag;
  for (std::size_t i = 0; i < tokens.size(); ++i) {
    if (i == 0) {
      tag.name = tokens[i];
      Common::toLower(tag.name);
    } else if (isValue[i] && !tag.attributes.empty()) {
      tag.attributes.back().value = tokens[i];
    } else {
      tag.attributes.push_back({tokens[i], {}});
    }
  }
  return tag;
}

std::optional<std::pair<std::size_t, char16_t>> Markup::readReference(Common::WStringView text) {
  if (!text.starts_with(u"&#")) return std::nullopt;
  std::size_t end = 2;
  unsigned value = 0;
  while (end < text.size() && end < 7 && text[end] >= u'0' && text[end] <= u'9')
    value = value * 10 + (text[end++] - u'0');
  // Two to five digits pass: for "&#60;" end stops at 4, and the length is 5.
  if (end < 4 || end >= text.size() || text[end] != u';') return std::nullopt;
  return std::pair(end + 1, static_cast<char16_t>(value));
}

bool Markup::isBlank(char16_t unit) { return unit == u' ' || unit == u'\n' || unit == u'\t' || unit == u'\r'; }
int Markup::number(const FXWString& text) { return static_cast<std::int32_t>(text.getUnsignedValue()); }
bool Markup::isOn(const FXWString& text) { return text == u"true" || number(text) != 0; }
bool Markup::isOff(const FXWString& text) { return !text.empty() && !isOn(text); }
bool Markup::isEnabled(const Tag& tag) {
  return tag.get({u"state"}) != u"disabled" && !isOff(tag.get({u"enabled"})) && !isOn(tag.get({u"disabled"}));
}
