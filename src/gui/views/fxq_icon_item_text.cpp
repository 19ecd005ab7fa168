/*
 * Lays out, cuts and draws the texts of cells, and bounds the width of a text by adding up the
 * widths of its letters. A text is set, laid out for a width and then drawn: layout() leaves
 * behind the lines that lineCount() and draw() read, so a new text or width calls for another
 * layout(). A progress text gives the plain one less width and paints a bar beneath it. Marked-up
 * text hands the work to an FXQTextLayout and passes over the font and the number of lines.
 */
#include "gui/views/fxq_icon_item_text.h"

#include <algorithm>

#include "gui/text/fxq_text_layout.h"
#include "platform/toolkit/fx_dc.h"
#include "platform/toolkit/fx_options.h"

FXQLetterWidths::FXQLetterWidths(const FXFont& font) : other_(2 * font.getFontHeight()) {
  constexpr int times = 32;  // for the parts of pixels
  for (char16_t letter = u' '; letter < widths_.size(); ++letter) {
    // Text is measured in whole pixels, so 32 letters are measured at once: 208 pixels make 6.5
    // for one.
    widths_[letter] = font.getTextWidth(FXWString(times, letter)) / double{times};
  }
}

double FXQLetterWidths::mostOf(Common::WStringView text) const {
  double width = 0;
  for (const char16_t letter : text) width += letter < widths_.size() ? widths_[letter] : other_;
  return width;
}

// Plain text

int FXQIconItemTextSimple::layout(const FXFont& font, int width, int maxLines) {
  lines_.clear();
  cut_.clear();
  shownLines_ = 0;
  if (text_.empty()) return 0;
  if (maxLines < 2) {
    cut_ = text_;
    std::ranges::replace(cut_, u'\n', u' ');
    cut_ = CutStringToWidth(cut_, font, width);
    const int needed = std::min(font.getTextWidth(cut_), width);
    // The one line spans the whole text, so draw() takes cut_ even when nothing had to go.
    lines_ = {{0, text_.size(), needed}};
    shownLines_ = 1;
    return needed;
  }
  FXWordLayout words(&font);
  words.setText(text_);
  int needed = words.layout(std::max(width, 1));
  lines_ = words.getLines();
  // lines_ keeps the lines beyond maxLines too: of 5 lines with maxLines 2, shownLines_ is 2,
  // while lineCount() and getHeight() still count 5.
  shownLines_ = std::min(lines_.size(), static_cast<std::size_t>(maxLines));
  if (shownLines_ == lines_.size()) return needed;
  const FXWordLayout::Line& last = lines_[shownLines_ - 1];
  cut_ = text_.substr(last.start, last.end - last.start) + u"...";
  if (font.getTextWidth(cut_) > width) cut_ = CutStringToWidth(cut_, font, width);
  needed = font.getTextWidth(cut_);
  for (std::size_t i = 0; i + 1 < shownLines_; ++i) needed = std::max(needed, lines_[i].width);
  return std::min(needed, width);
}

int FXQIconItemTextSimple::getHeightForWidth(const FXFont& font, int width) {
  FXWordLayout words(&font);
  words.setText(text_);
  words.layout(std::max(width, 1));
  return words.getHeight();
}

void FXQIconItemTextSimple::draw(FXDC& dc, const FXFont& font, const FXRectangle& place, const DrawOptions& options) {
  dc.setFont(&font);
  const std::size_t count = options.showsAll ? lines_.size() : shownLines_;
  int baseline = place.y + font.getFontAscent();
  for (std::size_t i = 0; i < count; ++i, baseline += font.getFontHeight()) {
    // With showsAll a cut line is drawn from the text instead, as its rest follows below. A layout
    // of one line has no such rest and keeps cut_.
    const bool isCut = !cut_.empty() && i + 1 == shownLines_ && (!options.showsAll || lines_.size() == 1);
    const Common::WStringView line =
        isCut ? Common::WStringView(cut_)
              : Common::WStringView(text_).substr(lines_[i].start, lines_[i].end - lines_[i].start);
    const int width = isCut ? font.getTextWidth(line) : lines_[i].width;
    const int x = place.x + (options.isCentered ? std::max(place.w - width, 0) / 2 : 0);
    dc.drawText(x, baseline, line);
    if (options.isUnderlined) dc.fillRectangle(x, baseline + 1, width, 1);
  }
}

// A share

int FXQIconItemProgress::layout(const FXFont& font, int width, int maxLines) {
  // In a width of 100 the text gets 80; if it takes 30 of them, the answer is 50.
  return std::min(FXQIconItemTextSimple::layout(font, width - barRoom, maxLines) + barRoom, std::max(width, 0));
}

void FXQIconItemProgress::draw(FXDC& dc, const FXFont& font, const FXRectangle& place, const DrawOptions& options) {
  const double share = std::clamp(FXDoubleVal(getText()) / 100, 0.0, 1.0);
  const FXColor text = dc.getForeground();
  const FXRectangle bar = {place.x, place.y + 1, place.w, place.h - 2};
  dc.setForeground((text & 0xFFFFFF) | 0x30000000);
  dc.fillRectangle(bar);
  dc.setForeground((FXStockColor::follow(FXCOLOR_ACCENT_LINE) & 0xFFFFFF) | 0x70000000);
  dc.fillRectangle(bar.x, bar.y, static_cast<int>(bar.w * share), bar.h);
  // The plain draw() uses the foreground as it finds it, so the text's colour must be back by
  // then.
  dc.setForeground(text);
  DrawOptions centered = options;
  centered.isCentered = true;
  FXQIconItemTextSimple::draw(dc, font, place, centered);
}

// Marked-up text

FXQIconItemFormatted::FXQIconItemFormatted(FXWindow* list) : layout_(std::make_unique<FXQTextLayout>(list)) {}
FXQIconItemFormatted::~FXQIconItemFormatted() = default;

void FXQIconItemFormatted::setText(const FXWString& markup) {
  markup_ = markup;
  layout_->readMarkup(markup);
  plainText_ = layout_->getText();
}

void FXQIconItemFormatted::create() { layout_->create(); }

int FXQIconItemFormatted::getWidth(const FXFont&) { return layout_->maximumWidth(); }

int FXQIconItemFormatted::layout(const FXFont&, int width, int) {
  layout_->layout(std::max(width, 1));
  return std::min(layout_->placement().width, width);
}

int FXQIconItemFormatted::lineCount() const { return static_cast<int>(layout_->placement().lines.size()); }

int FXQIconItemFormatted::getHeight(const FXFont&) { return layout_->placement().height; }

int FXQIconItemFormatted::getHeightForWidth(const FXFont&, int width) {
  return layout_->heightForWidth(std::max(width, 1));
}

void FXQIconItemFormatted::draw(FXDC& dc, const FXFont&, const FXRectangle& place, const DrawOptions&) {
  const FXRegion clip = dc.getClipRegion();
  // The place is given in the caller's coordinates, so it clips before the origin moves. Both are
  // put back at the end, or whatever is drawn next would be shifted and cut to this cell.
  dc.setClipRegion(FXRegion(clip).intersect(place));
  dc.moveOrigin(place.x, place.y);
  layout_->setTextColor(dc.getForeground());
  layout_->paint(dc, {0, 0, place.w, place.h}, FXQTextLayout::transparent);
  dc.moveOrigin(-place.x, -place.y);
  dc.setClipRegion(clip);
}
