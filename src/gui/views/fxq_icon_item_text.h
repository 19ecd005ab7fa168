// The text of a cell in an icon list: plain, marked up, or a share as a bar.
#pragma once

#include <array>
#include <memory>
#include <vector>

#include "platform/toolkit/fx_rectangle.h"
#include "platform/toolkit/fx_word_layout.h"

class FXDC;
class FXQTextLayout;
class FXWindow;

/// Finds texts that may be wider than the widest so far. To measure each of ten thousand takes ten times as long.
class FXQLetterWidths {
 public:
  explicit FXQLetterWidths(const FXFont& font);
  /// Never less than the text's width: only letters that stand closer together than usual make it too much.
  double mostOf(Common::WStringView text) const;

 private:
  std::array<double, 128> widths_{};
  double other_ = 0;
};

/// Is laid out for a width before it is measured or drawn. The background is there already.
class FXQIconItemText {
 public:
  struct DrawOptions {
    bool showsAll = false;  // all lines, and not only those that were asked for
    bool isCentered = false;
    bool isUnderlined = false;
  };

  virtual ~FXQIconItemText() = default;

  virtual void setText(const FXWString& text) = 0;
  virtual const FXWString& getText() const = 0;
  /// As it is read, without mark-up.
  virtual const FXWString& getPlainText() const { return getText(); }
  virtual bool isEmpty() const { return getText().empty(); }
  virtual bool isFormatted() const { return false; }
  virtual void create() {}

  /// In one line, with the room that it wants beside itself.
  virtual int getWidth(const FXFont& font) = 0;
  virtual int getExtraWidth() const { return 0; }
  /// Cuts it into lines, and the last of so many with "..." when there is more. Answers the width that they take.
  virtual int layout(const FXFont& font, int width, int maxLines) = 0;
  virtual int lineCount() const = 0;
  /// With all its lines.
  virtual int getHeight(const FXFont& font) = 0;
  virtual int getHeightForWidth(const FXFont& font, int width) = 0;
  /// In the foreground colour.
  virtual void draw(FXDC& dc, const FXFont& font, const FXRectangle& place, const DrawOptions& options) = 0;
};

class FXQIconItemTextSimple : public FXQIconItemText {
 public:
  void setText(const FXWString& text) override { text_ = text; }
  const FXWString& getText() const override { return text_; }
  int getWidth(const FXFont& font) override { return font.getTextWidth(text_); }
  int layout(const FXFont& font, int width, int maxLines) override;
  int lineCount() const override { return static_cast<int>(lines_.size()); }
  int getHeight(const FXFont& font) override { return lineCount() * font.getFontHeight(); }
  int getHeightForWidth(const FXFont& font, int width) override;
  void draw(FXDC& dc, const FXFont& font, const FXRectangle& place, const DrawOptions& options) override;

 private:
  FXWString text_;
  FXWString cut_;  // the last line that is shown, when it is not the last of the text
  std::vector<FXWordLayout::Line> lines_;
  std::size_t shownLines_ = 0;
};

/// A number of 0 to 100.
class FXQIconItemProgress : public FXQIconItemTextSimple {
 public:
  int getWidth(const FXFont& font) override { return FXQIconItemTextSimple::getWidth(font) + barRoom; }
  int getExtraWidth() const override { return barRoom; }
  int layout(const FXFont& font, int width, int maxLines) override;
  void draw(FXDC& dc, const FXFont& font, const FXRectangle& place, const DrawOptions& options) override;

 private:
  static constexpr int barRoom = 20;
};

class FXQIconItemFormatted : public FXQIconItemText {
 public:
  explicit FXQIconItemFormatted(FXWindow* list);
  ~FXQIconItemFormatted() override;

  void setText(const FXWString& markup) override;
  const FXWString& getText() const override { return markup_; }
  const FXWString& getPlainText() const override { return plainText_; }
  bool isFormatted() const override { return true; }
  void create() override;
  int getWidth(const FXFont& font) override;
  int layout(const FXFont& font, int width, int maxLines) override;
  int lineCount() const override;
  int getHeight(const FXFont& font) override;
  int getHeightForWidth(const FXFont& font, int width) override;
  void draw(FXDC& dc, const FXFont& font, const FXRectangle& place, const DrawOptions& options) override;

 private:
  FXWString markup_, plainText_;
  std::unique_ptr<FXQTextLayout> layout_;
};
