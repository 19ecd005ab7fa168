// The syntax of the mark-up: a tag with its attributes, what their values mean, and references to characters.
#pragma once

#include <initializer_list>
#include <optional>
#include <utility>
#include <vector>

#include "platform/toolkit/fx_wstring.h"

namespace Markup {

/// Switches tags off and on again; inside a tag it is a quote.
inline constexpr char16_t literalQuote = u'\uF800';

struct Attribute {
  FXWString name, value;
};

struct Tag {
  FXWString name;  // in small letters
  std::vector<Attribute> attributes;

  // The value of the first of these names that isn't empty
  /// An attribute that stands twice has its last value, as befits blocks and links.
  FXWString get(std::initializer_list<Common::WStringView> names) const;
  /// It has its first value, as befits names, letters, pictures and controls.
  FXWString getFirst(std::initializer_list<Common::WStringView> names) const;
};

/// Takes what stands between the angle brackets, without "/".
Tag parseTag(Common::WStringView source);

/// The length of a reference such as "&#60;" at the start of a text, and the unit that it stands for.
std::optional<std::pair<std::size_t, char16_t>> readReference(Common::WStringView text);

bool isBlank(char16_t unit);
int number(const FXWString& text);
/// "true" and every number but 0.
bool isOn(const FXWString& text);
/// The attribute is there and says no.
bool isOff(const FXWString& text);
/// Unless its "state", "enabled" or "disabled" says otherwise.
bool isEnabled(const Tag& tag);

}  // namespace Markup
