#include "gui/text/fxq_text_layout.h"

#include <unicode/brkiter.h>

#include <algorithm>
#include <cmath>

#include "gui/text/markup_reader.h"
#include "platform/toolkit/fx_app.h"
#include "platform/toolkit/fx_composite.h"
#include "platform/toolkit/fx_font.h"

namespace {

constexpr double fontStep = 0.87;  // a step down is as much smaller as small print usually is
constexpr std::size_t mostHeights = 64;

FXApp& application() { return *FXApp::instance(); }

bool overlaps(const FXQTextWord& word, int start, int end) { return word.start < end && start < word.end; }

}  // namespace

FXQTextLayout::FXQTextLayout(FXWindow* owner, bool justified) : owner_(owner), justified_(justified) { readMarkup({}); }
FXQTextLayout::~FXQTextLayout() = default;

void FXQTextLayout::readMarkup(Common::WStringView markup) {
  FXQMarkupContext context;
  context.app = FXApp::instance();
  context.layout = this;
  context.window = dynamic_cast<FXComposite*>(owner_);
  context.verbs = &verbs_;
  context.verbId = [this](const std::string& name) { return verbs().getVerbId(name); };
  context.justified = justified_;
  const Common::WString own(markup);  // it may be a part of what is replaced
  document_ = {};
  document_ = ::readMarkup(own, context);
  words_.build(document_);
  placement_ = {};
  selectionStart_ = selectionEnd_ = selectionAnchor_ = 0;
  hoverLink_ = focusedLink_ = -1;
  dropSizeCaches();
  if (created_) create();
}

void FXQTextLayout::create() {
  created_ = true;
  for (const auto& object : document_.objects) object.primitive->create();
}

void FXQTextLayout::dropSizeCaches() {
  measured_ = false;
  heights_.clear();
}

// Sizes

const FXFont* FXQTextLayout::fontOf(const style& style) {
  FXFont* font = style.font >= 0 ? application().getStockFont(style.font) : nullptr;
  if (!font) {
    font = application().getStockFont(style.flags & style::italic ? FXFONT_ITALIC
                                      : style.flags & style::bold ? FXFONT_BOLD
                                                                  : FXFONT_NORMAL);
  }
  if (style.fontSize == 0) return font;
  std::unique_ptr<FXFont>& sized = sizedFonts_[{font, style.fontSize}];
  if (!sized) {
    FXFontDesc desc = font->getFontDesc();
    desc.size = static_cast<std::uint32_t>(std::lround(desc.size * std::pow(fontStep, -style.fontSize)));
    sized = std::make_unique<FXFont>(desc);
  }
  return sized.get();
}

void FXQTextLayout::measure() {
  if (measured_) return;
  sizedFonts_.clear();
  words_.measure(document_, [this](const style& style) { return fontOf(style); });
  widths_ = measureFrames(document_, words_);
  measured_ = true;
}

int FXQTextLayout::minimumWidth() {
  measure();
  return widths_[0].minimum;
}

int FXQTextLayout::maximumWidth() {
  measure();
  return widths_[0].preferred;
}

int FXQTextLayout::heightForWidth(int width) {
  measure();
  if (heights_.size() > mostHeights) heights_.clear();
  const auto [height, isNew] = heights_.try_emplace(width, 0);
  if (isNew) height->second = placeText(document_, words_, widths_, width, 0).height;
  return height->second;
}

void FXQTextLayout::layout(int width, int height) {
  measure();
  placement_ = placeText(document_, words_, widths_, width, height);
  setViewport(origin_, viewWidth_, viewHeight_);
}

int FXQTextLayout::lineHeight() { return fontOf({})->getFontHeight(); }

void FXQTextLayout::setViewport(FXPoint origin, int width, int height) {
  origin_ = origin;
  viewWidth_ = width;
  viewHeight_ = height;
  for (std::size_t i = 0; i < placement_.objects.size(); ++i) {
    document_.objects[i].primitive->place(placement_.objects[i].offset(origin.x, origin.y));
  }
}

void FXQTextLayout::updateRect(const FXRectangle& area) {
  if (owner_) owner_->update(area.x, area.y, area.w, area.h);
}

// What stands where

int FXQTextLayout::frameAt(int x, int y) const {
  int found = 0;
  // Blocks stand behind those that they are in, so the last one that holds the point is the innermost.
  for (std::size_t i = 1; i < placement_.frames.size(); ++i) {
    const frame& frame = document_.frames[i];
    const FXPoint point{x + (frame.fixedX ? origin_.x : 0), y + (frame.fixedY ? origin_.y : 0)};
    if (placement_.frames[i].contains(point.x, point.y)) found = static_cast<int>(i);
  }
  return found;
}

/// The line of a block, or of what is in it, at a height; the nearest above when there is none.
const FXQTextLine* FXQTextLayout::lineAt(int frame, int y) const {
  const line* found = nullptr;
  for (const line& line : placement_.lines) {
    if (line.frame < frame || line.frame >= document_.frames[frame].endFrame) continue;
    if (found && line.top > y) break;
    found = &line;
  }
  return found;
}

int FXQTextLayout::wordAt(const line& line, int x) const {
  int nearest = -1, distance = 0;
  for (int i = line.firstWord; i < line.endWord; ++i) {
    const int left = line.x + placement_.wordX[i], right = left + words_.words[i].width;
    const int away = x < left ? left - x : x >= right ? x - right + 1 : 0;
    if (nearest >= 0 && away >= distance) continue;
    nearest = i;
    distance = away;
  }
  return nearest;
}

int FXQTextLayout::wordUnder(int frame, int x, int y) const {
  const line* line = lineAt(frame, y);
  if (!line || y < line->top || y >= line->bottom()) return -1;
  const int word = wordAt(*line, x), left = line->x + placement_.wordX[word];
  return x >= left && x < left + words_.words[word].width ? word : -1;
}

int FXQTextLayout::xInWord(int index, int position) const {
  const word& word = words_.words[index];
  position = std::clamp(position, word.start, word.end);
  const int before = words_.rangeWidth(document_, word, word.start, position);
  return placement_.wordX[index] + (word.isRightToLeft() ? word.width - before : before);
}

int FXQTextLayout::positionInWord(int index, int x) const {
  const word& word = words_.words[index];
  // Between letters as people count them, not inside of one that is made of several characters.
  UErrorCode status = U_ZERO_ERROR;
  const std::unique_ptr<icu::BreakIterator> letters(
      icu::BreakIterator::createCharacterInstance(icu::Locale::getDefault(), status));
  if (U_FAILURE(status)) return word.start;
  const icu::UnicodeString text(document_.text.data() + word.start, word.end - word.start);
  letters->setText(text);
  int nearest = word.start, distance = std::abs(xInWord(index, word.start) - x);
  for (int next = letters->next(); next != icu::BreakIterator::DONE; next = letters->next()) {
    const int away = std::abs(xInWord(index, word.start + next) - x);
    if (away > distance) break;
    nearest = word.start + next;
    distance = away;
  }
  return nearest;
}

int FXQTextLayout::positionAt(int x, int y) const {
  const line* line = lineAt(frameAt(x, y), y);
  if (!line || line->firstWord == line->endWord) return 0;
  if (line == &placement_.lines.back() && y >= line->bottom()) return words_.words[line->endWord - 1].end;
  return positionInWord(wordAt(*line, x), x - line->x);
}

bool FXQTextLayout::isFollowable(int link) const { return link >= 0 && document_.links[link].enabled; }

int FXQTextLayout::linkAt(int x, int y) const {
  const int index = frameAt(x, y);
  const frame& frame = document_.frames[index];
  if (frame.disabled) return -1;
  if (const int word = wordUnder(index, x, y); word >= 0) {
    const int link = document_.styles[words_.words[word].style].style.link;
    if (isFollowable(link)) return link;
  }
  return isFollowable(frame.link) ? frame.link : -1;  // blocks inside a link belong to it
}

Common::WString FXQTextLayout::tooltipAt(int x, int y) const {
  const int index = frameAt(x, y), word = wordUnder(index, x, y);
  const frame& frame = document_.frames[index];
  const int tooltip = word >= 0 ? document_.styles[words_.words[word].style].style.tooltip : frame.tooltip;
  if (tooltip < 0 || frame.disabled) return {};
  FXQTextLayout plain(nullptr);
  plain.readMarkup(document_.tooltips[tooltip]);
  return plain.documentText();
}

std::optional<FXRectangle> FXQTextLayout::rangeBounds(int start, int end) const {
  FXRectangle out;
  for (const line& line : placement_.lines) {
    for (int i = line.firstWord; i < line.endWord; ++i) {
      const word& word = words_.words[i];
      if (!overlaps(word, start, end)) continue;
      const int a = xInWord(i, std::max(start, word.start));
      const int b = xInWord(i, end >= word.trimmedEnd ? word.trimmedEnd : end);
      out = out.unite({line.x + std::min(a, b), line.top, std::max(std::abs(b - a), 1), line.height});
    }
  }
  return out.isEmpty() ? std::nullopt : std::optional(out);
}

std::optional<FXRectangle> FXQTextLayout::linkBounds(int link) const {
  const linkrecord& record = document_.links[link];
  FXRectangle out = rangeBounds(record.start, record.end).value_or(FXRectangle());
  for (int i = record.firstFrame; i < record.endFrame && i < static_cast<int>(placement_.frames.size()); ++i) {
    out = out.unite(placement_.frames[i]);
  }
  return out.isEmpty() ? std::nullopt : std::optional(out);
}

const FXQTextAnchor* FXQTextLayout::findAnchor(Common::WStringView name) const {
  const auto found = std::ranges::find_if(document_.anchors, [&](const auto& anchor) { return anchor.name == name; });
  return found == document_.anchors.end() ? nullptr : &*found;
}

std::optional<FXRectangle> FXQTextLayout::getScrollTarget() const {
  if (document_.firstVisible < 0 || placement_.frames.empty()) return std::nullopt;
  return placement_.frames[document_.firstVisible].unite(placement_.frames[document_.lastVisible]);
}

// Selection

void FXQTextLayout::select(int start, int end) {
  if (start == selectionStart_ && end == selectionEnd_) return;
  selectionStart_ = start;
  selectionEnd_ = end;
  if (!placement_.frames.empty()) updateRect(placement_.frames[0]);
}

void FXQTextLayout::selectAt(int x, int y) {
  selectionAnchor_ = positionAt(x, y);
  select(selectionAnchor_, selectionAnchor_);
}

void FXQTextLayout::extendSelectionTo(int x, int y) {
  const int position = positionAt(x, y);
  select(std::min(selectionAnchor_, position), std::max(selectionAnchor_, position));
}

void FXQTextLayout::selectWordAt(int x, int y) {
  const line* line = lineAt(frameAt(x, y), y);
  if (!line) return;
  int first = wordAt(*line, x), last = first;
  // Parts in other styles belong to the same word.
  while (first > line->firstWord && words_.words[first - 1].has(word::glued) &&
         !words_.words[first - 1].has(word::blank))
    --first;
  while (last + 1 < line->endWord && words_.words[last].has(word::glued) && !words_.words[last].has(word::blank))
    ++last;
  selectionAnchor_ = words_.words[first].start;
  select(selectionAnchor_, words_.words[last].trimmedEnd);
}

void FXQTextLayout::selectFrameAt(int x, int y) {
  const frame& frame = document_.frames[frameAt(x, y)];
  selectionAnchor_ = frame.start;
  select(frame.start, frame.end);
}

void FXQTextLayout::selectAll() {
  selectionAnchor_ = 0;
  select(0, static_cast<int>(document_.text.size()));
}

Common::WString FXQTextLayout::rangeText(int start, int end) const {
  Common::WString out;
  const auto trim = [&out] {
    while (!out.empty() && (out.back() == u' ' || out.back() == u'\n')) out.pop_back();
  };
  for (const word& word : words_.words) {
    if (word.start >= end) break;
    const bool isEmptyLine = word.start == word.end && word.start >= start;
    if (!isEmptyLine && !overlaps(word, start, end)) continue;
    if (!out.empty() && out.back() != u'\n') {
      if (word.has(word::newBlock)) out += u'\n';
      if (word.has(word::newCell) && out.back() != u' ') out += u' ';
      if (word.has(word::afterTab)) out += u'\t';
    }
    if (word.object < 0) {
      const int from = std::max(word.start, start);
      out.append(document_.text, from, std::min(word.end, end) - from);
    }
    if (word.has(word::hardBreak) && word.end < end) out += u'\n';
  }
  trim();
  out.erase(0, std::min(out.find_first_not_of(u" \n"), out.size()));
  return out;
}

// Links

void FXQTextLayout::updateLink(int link) {
  if (link < 0) return;
  if (const auto bounds = linkBounds(link)) updateRect({bounds->x - 2, bounds->y - 2, bounds->w + 4, bounds->h + 4});
}

bool FXQTextLayout::setHoverLink(int link) {
  if (link != hoverLink_) {
    updateLink(hoverLink_);
    hoverLink_ = link;
    updateLink(link);
  }
  return link >= 0;
}

void FXQTextLayout::setFocusedLink(int link) {
  if (link == focusedLink_) return;
  updateLink(focusedLink_);
  focusedLink_ = link;
  updateLink(link);
}

int FXQTextLayout::nextLink(int link, int direction) const {
  const int count = static_cast<int>(document_.links.size());
  if (link < 0 && direction < 0) link = count;
  for (link += direction; link >= 0 && link < count; link += direction) {
    if (isFollowable(link) && document_.links[link].end > document_.links[link].start) return link;
  }
  return -1;
}

int FXQTextLayout::linkInDirection(int link, Direction direction) const {
  const auto from = linkBounds(link);
  if (!from) return -1;
  const bool across = direction == left || direction == right;
  const bool backwards = direction == left || direction == up;
  int best = -1, bestAside = 0, bestAway = 0;
  for (int i = nextLink(-1, 1); i >= 0; i = nextLink(i, 1)) {
    const auto to = linkBounds(i);
    if (i == link || !to) continue;
    const int middle = across ? to->x + to->w / 2 - from->x - from->w / 2 : to->y + to->h / 2 - from->y - from->h / 2;
    const int away = backwards ? -middle : middle;
    // How far it lies beside the way: 0 when both overlap across it.
    const int aside = across ? std::max({0, to->y - from->y - from->h + 1, from->y - to->y - to->h + 1})
                             : std::max({0, to->x - from->x - from->w + 1, from->x - to->x - to->w + 1});
    if (away <= 0 || (across && aside > 0)) continue;
    if (best >= 0 && std::pair(away, aside) >= std::pair(bestAway, bestAside)) continue;
    best = i;
    bestAside = aside;
    bestAway = away;
  }
  return best;
}
