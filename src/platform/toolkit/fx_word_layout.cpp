#include "platform/toolkit/fx_word_layout.h"

#include <QTextBoundaryFinder>

void FXWordLayout::setText(const FXWString& text) {
  text_ = text;
  hotKey_ = FXWString::npos;
  lines_.clear();
}

void FXWordLayout::adoptText(const FXWString& text) {
  setText(text);
  hotKey_ = text_.find(fxHotKeyMark);
  if (hotKey_ != FXWString::npos) text_.erase(hotKey_, 1);
  if (hotKey_ >= text_.size()) hotKey_ = FXWString::npos;
}

int FXWordLayout::layout(int width) {
  lines_.clear();
  const Common::WStringView text = text_;
  const auto measure = [&](std::size_t from, std::size_t to) {
    return font_->getTextWidth(text.substr(from, to - from));
  };
  const auto withoutBlanks = [&](std::size_t from, std::size_t to) {
    while (to > from && (text[to - 1] == u' ' || text[to - 1] == u'\n' || text[to - 1] == u'\r')) --to;
    return to;
  };
  int widest = 0;
  const auto addLine = [&](std::size_t from, std::size_t to) {
    to = withoutBlanks(from, to);
    lines_.push_back({from, to, measure(from, to)});
    widest = std::max(widest, lines_.back().width);
  };

  const QString units = text_.toQString();
  QTextBoundaryFinder breaks(QTextBoundaryFinder::Line, units);
  std::size_t start = 0, end = 0;
  while (end < text.size()) {
    if (static_cast<std::size_t>(breaks.position()) <= end) breaks.toNextBoundary();
    // Qt overlooks a line feed between a closing bracket and a letter.
    const std::size_t lineEnd = std::min(text.find(u'\n', end), text.size() - 1) + 1;
    const std::size_t next = std::min(static_cast<std::size_t>(breaks.position()), lineEnd);
    if (width > 0 && end > start && measure(start, withoutBlanks(start, next)) > width) {
      addLine(start, end);
      start = end;
    }
    while (width > 0 && measure(start, withoutBlanks(start, next)) > width) {
      std::size_t cut = start + 1;
      while (cut + 1 < next && measure(start, cut + 1) <= width) ++cut;
      if (cut >= next) break;
      if ((text[cut - 1] & 0xFC00) == 0xD800) ++cut;  // not through the middle of a character
      addLine(start, cut);
      start = cut;
    }
    end = next;
    if (text[next - 1] == u'\n') {
      addLine(start, next);
      start = next;
    }
  }
  if (start < text.size()) addLine(start, text.size());
  return widest;
}
