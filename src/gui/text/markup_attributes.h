// What the attributes of tags say of the text behind them and of the blocks that they open, and the styles that a text
// defines for itself.
#pragma once

#include <map>
#include <optional>
#include <set>

#include "gui/text/markup_reader.h"
#include "gui/text/markup_tag.h"

class MarkupAttributes {
 public:
  explicit MarkupAttributes(const FXQMarkupContext& context) : context_(context) {}

  // Values
  FXStockColor color(const FXWString& text) const;
  /// None for a name that isn't known.
  std::optional<FXStockColor> stockColor(const FXWString& name) const;
  /// Of the first attribute that is a colour.
  FXStockColor firstColor(const Markup::Tag& tag) const;
  const FXIcon* image(const FXWString& name, bool asIcon = false) const;
  /// In the unit of the block. One that the text names holds for all lengths of the block.
  static FXQTextLength length(const FXWString& text, FXQTextFrame& frame);

  /// Without a block, as for a link, only the colours count. A picture replaces the one that the block has.
  void apply(const std::vector<Markup::Attribute>& attributes, FXQTextStyle& style, FXQTextFrame* frame) const;

  void defineStyle(const Markup::Tag& tag);
  /// The style of the class for every tag, and then that of the class for this tag. A link without a class has the one
  /// without a name.
  void applyClass(const Markup::Tag& tag, const FXWString& className, FXQTextStyle& style, FXQTextFrame* frame) const;

 private:
  /// Everything but pictures.
  void applyLook(const std::vector<Markup::Attribute>& attributes, FXQTextStyle& style, FXQTextFrame* frame) const;
  FXQBackImage readPicture(const std::vector<Markup::Attribute>& attributes) const;
  // Whether the attribute is one of these
  bool applyColor(const Markup::Attribute& attribute, FXQTextStyle& style, FXQTextFrame* frame) const;
  static bool applyAlignment(const Markup::Attribute& attribute, FXQTextStyle& style, FXQTextFrame& frame);
  static void applyCover(const Markup::Attribute& attribute, FXQTextFrame& frame);
  void applyNamedStyle(const FXWString& key, const FXWString& tagName, FXQTextStyle& style, FXQTextFrame* frame,
                       std::set<FXWString>& seen) const;

  const FXQMarkupContext& context_;
  struct NamedStyle {
    FXWString base;
    Markup::Tag look;
  };
  std::map<FXWString, NamedStyle> namedStyles_;  // by tag name, full stop and class
};
