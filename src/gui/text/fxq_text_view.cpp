#include "gui/text/fxq_text_view.h"

#include "platform/toolkit/fx_dc.h"
#include "platform/toolkit/fx_word_layout.h"

FXIMPLEMENT(FXQTextView, FXScrollArea, {})

namespace {

FXWordLayout wrapped(const Common::WString& text, const FXFont* font, int width) {
  FXWordLayout layout(font);
  layout.adoptText(text);
  layout.layout(width);
  return layout;
}

}  // namespace

FXQTextView::FXQTextView(FXComposite* parent, FXObject* target, unsigned selector, std::uint32_t options, int x, int y,
                         int width, int height)
    : FXScrollArea(parent, options, x, y, width, height) {
  setTarget(target);
  setSelector(selector);
  FXScrollArea::setBackColor(options & TEXTVIEW_PARENT_BACKCOLOR ? parent->getBackColor()
                                                                 : FXStockColor::follow(FXCOLOR_WINDOW));
}

bool FXQTextView::setText(Common::WStringView markup) {
  text_.clear();
  bool tag = false;
  for (std::size_t i = 0; i < markup.size(); ++i) {
    if (markup[i] == u'<') {
      tag = true;
    } else if (markup[i] == u'>' && tag) {
      tag = false;
    } else if (markup.substr(i, 2) == u"&#" && markup.substr(i).find(u';') == 4) {
      text_ += static_cast<char16_t>((markup[i + 2] - u'0') * 10 + markup[i + 3] - u'0');
      i += 4;
    } else if (!tag) {
      text_ += markup[i];
    }
  }
  recalc();
  update();
  return true;
}

Common::WString FXQTextView::getText() const { return text_; }

void FXQTextView::setTextColor(const FXStockColor& color) {
  if (color) textColor_ = color;
  update();
}

void FXQTextView::setBackColor(const FXStockColor& color) {
  if (color) FXScrollArea::setBackColor(color);
}

int FXQTextView::getDefaultWidth() {
  FXWordLayout layout(getApp()->getStockFont(FXFONT_NORMAL));
  layout.adoptText(text_);
  return layout.layout(0) + 2 * margin;
}
int FXQTextView::getMinimalWidth() { return std::min(getDefaultWidth(), 100); }
int FXQTextView::getDefaultHeight(int width) {
  return wrapped(text_, getApp()->getStockFont(FXFONT_NORMAL), std::max(width - 2 * margin, 0)).getHeight() +
         2 * margin;
}
int FXQTextView::getContentHeight() { return getDefaultHeight(getViewportWidth()); }
void FXQTextView::layout() { FXScrollArea::layout(); }

void FXQTextView::paint(FXDC& dc, const FXRectangle& area) {
  FXScrollArea::paint(dc, area);
  const FXFont* font = getApp()->getStockFont(FXFONT_NORMAL);
  const FXWordLayout layout = wrapped(text_, font, getViewportWidth() - 2 * margin);
  dc.setFont(font);
  dc.setForeground(textColor_);
  int y = margin + getYPosition() + font->getFontAscent();
  for (const FXWordLayout::Line& line : layout.getLines()) {
    dc.drawText(margin, y, Common::WStringView(layout.getText()).substr(line.start, line.end - line.start));
    y += font->getFontHeight();
  }
}
