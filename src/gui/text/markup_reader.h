// Reads the mark-up of texts: characters with tags in angle brackets.
#pragma once

#include "gui/text/text_document.h"

class FXQTextLayout;

/// A tag. Most of them only set and clear flags of the style.
struct FXQTextFormat {
  Common::WStringView name;
  std::uint32_t set = 0, clear = 0;

  /// Whether all that it does is to break and align lines, or to put letters in.
  bool isSimple() const;
};

/// What the layout lends to a document that is read for it.
struct FXQMarkupContext {
  FXApp* app = nullptr;
  FXQTextLayout* layout = nullptr;  // has the pictures; without one they are left out
  FXComposite* window = nullptr;    // parent of buttons; without one they are left out
  FXObject* verbs = nullptr;        // their target
  std::function<unsigned(const std::string&)> verbId;
  bool justified = false;
};

/// Null for a name, in small letters, that no tag has.
const FXQTextFormat* findMarkupTag(Common::WStringView name);

/// Never fails: what it can't read stays as text, and tags without a meaning are left out.
FXQTextDocument readMarkup(Common::WStringView markup, const FXQMarkupContext& context);
