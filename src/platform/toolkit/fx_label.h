// A text with an icon. Buttons and their kin are labels that can be pressed.
#pragma once

#include "platform/toolkit/fx_frame.h"
#include "platform/toolkit/fx_word_layout.h"

class FXIcon;

/// The text is "label", "label<tab>tip" or "label<tab>tip<tab>help". U+2382 stands before the letter that is pressed
/// with Alt; everything else is shown as it is. What doesn't fit beside each other is wrapped.
class FXLabel : public FXFrame {
  FXDECLARE(FXLabel)

 public:
  FXLabel() = default;
  FXLabel(FXComposite* parent, Common::WStringView text, FXIcon* icon = nullptr, std::uint32_t options = 0,
          FXPadding padding = 2, const FXRectangle& place = {});
  ~FXLabel() override;

  /// Without the tip, the help and the mark of the access key.
  Common::WString getText() const override { return label_.getText(); }
  virtual void setText(Common::WStringView text);
  const Common::WString& getTipText() const { return tip_; }
  void setTipText(Common::WStringView text) { tip_ = text; }
  const Common::WString& getHelpText() const { return help_; }
  void setHelpText(Common::WStringView text) { help_ = text; }
  FXIcon* getIcon() const { return icon_; }
  virtual void setIcon(FXIcon* icon);
  const FXFont* getFont() const { return font_; }
  virtual void setFont(const FXFont* font);
  const FXStockColor& getTextColor() const { return textColor_; }
  void setTextColor(const FXStockColor& color);
  /// Bits for derived classes.
  std::uint32_t getOptionsEx() const { return optionsEx_; }
  virtual void setOptionsEx(std::uint32_t options) { optionsEx_ = options; }

  int getDefaultWidth() override;
  int getDefaultHeight(int width = 0) override;
  int getMinimalWidth() override;
  void paint(FXDC& dc, const FXRectangle& area) override;

  /// Paints lines that have been laid out, justified in the rectangle by the JUSTIFY_ bits, in the foreground colour.
  static void drawLabel(FXDC& dc, const FXWordLayout& text, const FXRectangle& place, std::uint32_t justify);

  FXAccessibleRole accessibleRole() const override { return FXAccessibleRole::text; }
  Common::WString accessibleName() const override;

  long onQueryTip(FXObject*, FXSelector, void*);
  long onHotKeyPress(FXObject*, FXSelector, void*);
  long onHotKeyRelease(FXObject*, FXSelector, void*);
  long onCmdSetText(FXObject*, FXSelector, void*);
  long onCmdGetText(FXObject*, FXSelector, void*);

 protected:
  /// Icon and text, in the room that is left for them.
  void paintContents(FXDC& dc, const FXRectangle& place);
  /// The sizes of icon and text together; the text is wrapped to the width unless that is 0.
  int contentsWidth();
  int contentsHeight(int width);
  bool hovered() const;

 private:
  bool iconBeside() const;
  int iconWidth() const;
  int iconHeight() const;

  FXWordLayout label_{nullptr};
  Common::WString tip_, help_;
  FXIcon* icon_ = nullptr;
  const FXFont* font_ = nullptr;
  FXStockColor textColor_ = FXStockColor::follow(FXCOLOR_TEXT);
  std::uint32_t optionsEx_ = 0;
  std::uint32_t hotKey_ = 0;
};
