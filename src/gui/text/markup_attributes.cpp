/*
 * Turns the attributes of tags into colours, lengths and pictures and writes them into the current
 * style and, where a block is open, into its frame. Attributes written on a tag come in through
 * apply(); named styles are stored by defineStyle() and reach the text through applyClass(), which
 * works through base classes first. Both ways meet in applyLook(), which offers an attribute to
 * the colours, then the alignment, then the cover. Styles are looked up at the moment of use, so a
 * definition must be read before the tag that needs it.
 */
#include "gui/text/markup_attributes.h"

#include <algorithm>
#include <cstdlib>

#include "gui/text/fxq_text_layout.h"
#include "platform/toolkit/fx_app.h"

using Markup::Attribute;
using Style = FXQTextStyle;
using Frame = FXQTextFrame;
using Length = FXQTextLength;

namespace {

constexpr int largestLength = 100000;
// Limits how many named styles one applyClass() call can put on top of each other, and so how deep
// the recursion goes.
constexpr std::size_t mostBaseClasses = 32;

bool isOneOf(const FXWString& name, std::initializer_list<Common::WStringView> names) {
  return std::ranges::find(names, Common::WStringView(name)) != names.end();
}

}  // namespace

// Values

FXStockColor MarkupAttributes::color(const FXWString& text) const {
  // The two spellings have opposite byte orders: "#FF0000" has red in its highest byte, "0x0000FF"
  // in its lowest, and both come out as fxColor(255, 0, 0). Other lengths, such as "#F00", are
  // taken as the name of a stock colour, and an unknown name gives the empty colour.
  const std::string narrow = Common::toUtf8(text);
  const bool bgr = text.size() == 8 && text.starts_with(u"0x");
  if (bgr || (text.size() == 7 && text[0] == u'#')) {
    const auto value = static_cast<unsigned>(std::strtoul(narrow.c_str() + (bgr ? 2 : 1), nullptr, 16));
    const unsigned high = value >> 16 & 0xFF, low = value & 0xFF;
    return fxColor(bgr ? low : high, value >> 8 & 0xFF, bgr ? high : low);
  }
  return stockColor(text).value_or(FXStockColor());
}

std::optional<FXStockColor> MarkupAttributes::stockColor(const FXWString& name) const {
  const int index = context_.app->registerStockColor(Common::toUtf8(name));
  return index < 0 ? std::nullopt : std::optional(FXStockColor::follow(index));
}

FXStockColor MarkupAttributes::firstColor(const Markup::Tag& tag) const {
  for (const Attribute& attribute : tag.attributes) {
    if (attribute.name == u"stock") {
      if (const auto known = stockColor(attribute.value)) return *known;
    } else if (isOneOf(attribute.name,
                       {u"value", u"color", u"backcolor", u"bgcolor", u"bgcolor-gradient-1", u"bgcolor-gradient-2",
                        u"bgcolor-hover", u"textcolor", u"font-color", u"font-color-hover"})) {
      return color(attribute.value);
    }
  }
  return {};
}

const FXIcon* MarkupAttributes::image(const FXWString& name, bool asIcon) const {
  return name.empty() || !context_.layout ? nullptr : context_.layout->loadImage(name, asIcon);
}

Length MarkupAttributes::length(const FXWString& text, Frame& frame) {
  const int value = std::clamp(Markup::number(text), -largestLength, largestLength);
  // A percentage stays within 0 to 100 and leaves the unit of the frame alone; "150%" gives 100.
  // The suffixes "px" and "pt" change the frame, so the order in which lengths are read matters.
  if (text.ends_with(u"%")) return {std::clamp(value, 0, 100), Length::percent};
  if (text.ends_with(u"px")) frame.unit = Length::pixels;
  if (text.ends_with(u"pt")) frame.unit = Length::font;
  return {value, frame.usualUnit()};
}

// Attributes

void MarkupAttributes::apply(const std::vector<Attribute>& attributes, Style& style, Frame* frame) const {
  applyLook(attributes, style, frame);
  if (!frame) return;  // a link's "href" names no picture
  const FXQBackImage picture = readPicture(attributes);
  // Both pictures and the placement are replaced together, unlike in applyNamedStyle(), which goes
  // part by part.
  if (picture.image || picture.hoverImage) frame->backImage = picture;
}

void MarkupAttributes::applyLook(const std::vector<Attribute>& attributes, Style& style, Frame* frame) const {
  // The colours under the pointer come last: the plain ones are for both.
  for (const bool isHover : {false, true}) {
    // With bgcolor-hover="#FF0000" in front of bgcolor="#FFFFFF", the first pass makes both
    // backgrounds white and the second makes the hover one red; a single pass would lose the red.
    for (const Attribute& attribute : attributes) {
      if (attribute.name.ends_with(u"-hover") != isHover || applyColor(attribute, style, frame) || !frame) continue;
      if (!applyAlignment(attribute, style, *frame)) applyCover(attribute, *frame);
    }
  }
}

// A background goes to the frame if there is one and otherwise, as for a link, to the style. A
// text colour goes to both, since blocks opened inside copy it from the frame.
bool MarkupAttributes::applyColor(const Attribute& attribute, Style& style, Frame* frame) const {
  const auto& [name, value] = attribute;
  const bool isStock = name == u"stock";
  if (isStock && !stockColor(value)) return true;
  if (isStock || name == u"font-color") {
    style.textColor = style.hoverTextColor = color(value);
    if (frame) frame->textColor = frame->hoverTextColor = style.textColor;
  } else if (name == u"font-color-hover") {
    style.hoverTextColor = color(value);
    if (frame) frame->hoverTextColor = style.hoverTextColor;
  } else if (isOneOf(name, {u"backcolor", u"bgcolor", u"bgcolor-gradient-1", u"background"})) {
    (frame ? frame->backColor : style.backColor) = (frame ? frame->hoverBackColor : style.hoverBackColor) =
        color(value);
  } else if (name == u"bgcolor-hover") {
    (frame ? frame->hoverBackColor : style.hoverBackColor) = color(value);
  } else if (name == u"bgcolor-gradient-2" && frame) {
    frame->gradientColor = color(value);
  } else {
    return false;
  }
  return true;
}

bool MarkupAttributes::applyAlignment(const Attribute& attribute, Style& style, Frame& frame) {
  const auto& [name, value] = attribute;
  const auto set = [&](std::uint32_t mask, std::uint32_t bits) {
    // Clearing the whole group first lets the horizontal and the vertical alignment change
    // independently, and keeps the bits of the old value from mixing with the new.
    style.flags = (style.flags & ~mask) | bits;
    frame.alignment = (frame.alignment & ~mask) | bits;
  };
  if (isOneOf(name, {u"align", u"halign"})) {
    set(Style::alignment, value == u"right"                          ? Style::right
                          : value == u"center"                       ? Style::center
                          : value == u"width" || value == u"justify" ? Style::justify
                                                                     : 0u);
  } else if (name == u"valign") {
    set(Style::verticalAlignment, value == u"bottom" ? Style::bottom : value == u"center" ? Style::middle : 0u);
  } else if (name == u"center_y") {
    set(Style::verticalAlignment, Style::middle);
  } else {
    return false;
  }
  return true;
}

void MarkupAttributes::applyCover(const Attribute& attribute, Frame& frame) {
  const auto& [name, value] = attribute;
  if (name == u"gradient") {
    if (value == u"vertical") frame.verticalGradient = true;
  } else if (name == u"transparent") {
    frame.opaque = !Markup::isOn(value);
  } else if (name == u"opaque") {
    frame.opaque = Markup::isOn(value);
  }
}

FXQBackImage MarkupAttributes::readPicture(const std::vector<Attribute>& attributes) const {
  FXQBackImage out;
  for (const auto& [name, value] : attributes) {
    if (isOneOf(name, {u"bgimage", u"backimage", u"bgicon", u"src", u"href", u"file"})) {
      // The last name of a picture holds, while the placement bits add up: align "center" and
      // valign "top" give both.
      out.image = image(value, name == u"bgicon");
    } else if (name == u"bgimage-hover") {
      out.hoverImage = image(value);
    } else if (isOneOf(name, {u"bgimage-align", u"bgimage-style"})) {
      out.style |= value == u"left"     ? FXQBackImage::left
                   : value == u"center" ? FXQBackImage::center
                   : value == u"tile"   ? FXQBackImage::tile
                   : value == u"border" ? FXQBackImage::border
                                        : 0u;
    } else if (name == u"bgimage-valign") {
      out.style |= value == u"top"                              ? FXQBackImage::top
                   : value == u"bottom"                         ? FXQBackImage::bottom
                   : value == u"center" || value == u"center_y" ? FXQBackImage::middle
                                                                : 0u;
    }
  }
  return out;
}

// Styles of the text's own

void MarkupAttributes::defineStyle(const Markup::Tag& tag) {
  // Class "column" and name "hot" give the key "column.hot"; without a class it is ".hot", which
  // holds for other tags too. A second definition replaces the first. The base is kept as a name
  // and looked up on use.
  namedStyles_[tag.get({u"class"}) + u"." + tag.get({u"name"})] = {tag.get({u"baseclass"}), tag};
}

void MarkupAttributes::applyClass(const Markup::Tag& tag, const FXWString& className, Style& style,
                                  Frame* frame) const {
  if (namedStyles_.empty()) return;
  std::set<FXWString> seen;
  // For class "hot" on a column, ".hot" comes first and "column.hot" over it. The set is shared,
  // so a base common to both isn't applied again over what the first has set.
  if (!className.empty() || !frame) applyNamedStyle(u"." + className, {}, style, frame, seen);
  applyNamedStyle(tag.name + u"." + className, tag.name, style, frame, seen);
}

void MarkupAttributes::applyNamedStyle(const FXWString& key, const FXWString& tagName, Style& style, Frame* frame,
                                       std::set<FXWString>& seen) const {
  const auto found = namedStyles_.find(key);
  // A style met before ends the recursion here, so classes that name each other as base don't
  // loop.
  if (found == namedStyles_.end() || seen.size() >= mostBaseClasses || !seen.insert(key).second) return;
  const auto& [base, look] = found->second;
  if (!base.empty()) {
    applyNamedStyle(u"." + base, {}, style, frame, seen);
    if (!tagName.empty()) applyNamedStyle(tagName + u"." + base, tagName, style, frame, seen);
  }
  // One that says how the letters look says it whole: what they were before is gone.
  const FXWString weight = look.get({u"font-weight"}), decoration = look.get({u"font-decoration"});
  const bool isBold = isOneOf(weight, {u"bold", u"b"});
  if (isBold || isOneOf(decoration, {u"underline", u"none"})) {
    // Weight "bold" alone turns underlined italic text into plain bold; decoration "none" without
    // a weight clears all three.
    style.flags &= ~(Style::bold | Style::italic | Style::underline);
    if (isBold) style.flags |= Style::bold;
    if (decoration == u"underline") style.flags |= Style::underline;
  }
  std::vector<Attribute> attributes = look.attributes;
  // A background for the pointer goes with the one that the class has otherwise.
  if (look.get({u"backcolor", u"bgcolor", u"bgcolor-gradient-1", u"background"}).empty())
    std::erase_if(attributes, [](const Attribute& attribute) { return attribute.name == u"bgcolor-hover"; });
  applyLook(attributes, style, frame);
  if (!frame) return;
  const FXQBackImage picture = readPicture(look.attributes);
  // Taken over one by one, so a picture from a base class survives in a style that only changes
  // the placement.
  if (picture.image) frame->backImage.image = picture.image;
  if (picture.hoverImage) frame->backImage.hoverImage = picture.hoverImage;
  if (!look.get({u"bgimage-align", u"bgimage-style", u"bgimage-valign"}).empty())
    frame->backImage.style = picture.style;
  // Only a block with a class takes over how the text around it is aligned.
  for (const std::uint32_t group : {Style::alignment, Style::verticalAlignment}) {
    if (style.flags & group) frame->alignment = (frame->alignment & ~group) | (style.flags & group);
  }
}
