/*
 * Holds a document read from mark-up, lays it out, and answers what stands at a point and where a
 * range of text stands. readMarkup() fills document_, words_ cuts it into words, measureWords()
 * gives them widths, and layout() stores the places of lines, blocks and objects in placement_.
 * Positions count characters of document_.text, and ranges leave out their end. Words refer to
 * styles and objects by index, so a later change to text, styles or objects goes through
 * textChanged(), which rebuilds the words and drops sizes and places. Until the next layout()
 * there are no lines to be found.
 */
#include "gui/text/fxq_text_layout.h"

#include <unicode/brkiter.h>

#include <algorithm>
#include <cmath>
#include <limits>

#include "common/whole_file.h"
#include "gui/text/markup_reader.h"
#include "platform/toolkit/fx_app.h"
#include "platform/toolkit/fx_composite.h"
#include "platform/toolkit/fx_font.h"
#include "platform/windows/winnt_dir.h"

namespace {

constexpr double fontStep = 0.87;  // a step down is as much smaller as small print usually is
constexpr std::size_t mostSizes = 64;

FXApp& application() { return *FXApp::instance(); }

std::vector<char> readFromCurrentDirectory(const FXWString& name) {
  constexpr std::uint64_t largest = 16 << 20;
  const auto file = winnt_dir().openRead(name.c_str(), true);
  // Without a file the size is 0, and that test has to stay first: file->hasError() needs a file.
  const std::uint64_t size = file ? file->getSize() : 0;
  if (size == 0 || size > largest || file->hasError()) return {};
  std::vector<char> bytes(size);
  file->readAll(bytes.data(), bytes.size());
  return file->hasError() ? std::vector<char>() : bytes;
}

// Ranges that merely touch don't overlap: 3 to 5 and 5 to 8 have nothing in common. An empty range
// strictly inside a word does, which rangeBounds() turns into a mark one pixel wide.
bool overlaps(const FXQTextWord& word, int start, int end) { return word.start < end && start < word.end; }

bool isFixed(const FXQTextFrame& frame) { return frame.fixedX || frame.fixedY; }

/// Where an object was taken out.
class Nothing : public FXQTextSimplePrimitive {
 public:
  int width() const override { return 0; }
  int height() const override { return 0; }
  void paint(FXDC&, const FXRectangle&, FXImageLook) override {}
};

}  // namespace

// Even without text a document is read, since other methods use frames[0] and widths_[0] without
// asking whether they exist.
FXQTextLayout::FXQTextLayout(FXWindow* owner, bool justified) : owner_(owner), justified_(justified) { readMarkup({}); }
FXQTextLayout::~FXQTextLayout() { releaseObjects(); }

void FXQTextLayout::readMarkup(Common::WStringView markup) {
  FXQMarkupContext context;
  context.app = FXApp::instance();
  context.layout = this;
  context.window = dynamic_cast<FXComposite*>(static_cast<FXWindow*>(owner_));
  context.verbs = getMessageTarget();
  context.verbId = [this](const std::string& name) { return getVerbId(name); };
  context.justified = justified_;
  const Common::WString own(markup);  // it may be a part of what is replaced
  // Released while they still exist: emptying document_ deletes them.
  releaseObjects();
  document_ = {};
  document_ = ::readMarkup(own, context);
  for (const auto& object : document_.objects) object.primitive->layout_ = this;
  words_.build(document_);
  placement_ = {};
  selectionStart_ = selectionEnd_ = selectionAnchor_ = 0;
  // These were indices into the document that is gone. The owner isn't told to lay out anew here,
  // unlike in textChanged().
  hoverLink_ = hoverFrame_ = startFrame_ = focusedLink_ = lastFocusedLink_ = lastHoverFrame_ = -1;
  dropSizeCaches();
  if (created_) create();
}

void FXQTextLayout::create() {
  created_ = true;
  for (const auto& object : document_.objects) object.primitive->create();
}

void FXQTextLayout::destroy() {
  clear();
  created_ = false;
}

const FXQTextFormat* FXQTextLayout::findTag(const char* name) {
  if (!name) return nullptr;
  const Common::WString wide = Common::fromUtf8(name);
  if (const FXQTextFormat* tag = findMarkupTag(wide)) return tag;
  // An unknown tag shows at the end of the text as "<name>", and the caller gets null.
  document_.insertText(static_cast<int>(document_.text.size()), u"<" + wide + u">");
  textChanged();
  return nullptr;
}

int FXQTextLayout::insertLineBreak(int position) {
  const int size = static_cast<int>(document_.text.size());
  position = position < 0 ? size : std::min(position, size);
  // A soft break just before is turned into a hard one in place, so no later position moves.
  // Otherwise what follows moves by one.
  if (position > 0 && document_.text[position - 1] == FXQTextDocument::softBreak) {
    document_.text[position - 1] = u'\n';
  } else {
    document_.insertText(position, u"\n");
  }
  textChanged();
  return position;
}

void FXQTextLayout::setStyleAt(int position, const style& style) {
  if (position < 0) position = static_cast<int>(document_.text.size());
  auto& styles = document_.styles;
  // Styles are sorted by where they begin. With starts at 0, 5 and 9, position 5 replaces the
  // second, while 7 puts a new one between 5 and 9. That shifts the indices that words hold, so
  // the words have to be built again.
  const auto next = std::ranges::upper_bound(styles, position, {}, &FXQTextDocument::StyleStart::position);
  if (next != styles.begin() && std::prev(next)->position == position) {
    std::prev(next)->style = style;
  } else {
    styles.insert(next, {position, style});
  }
  textChanged();
}

FXIcon* FXQTextLayout::loadIcon(const FXWString& name, std::string_view data, bool asIcon) {
  const std::uint32_t options = IMAGE_ALPHA | (asIcon ? IMAGE_STATES : 0u);
  const FXWString key = asIcon ? FXWString(name + u"i") : name;
  // A name in the cache wins even over new data. Next come the data, the application's icons, a
  // file of that name, and one in the current directory. The application's icons are not cached
  // here, nor is a failure, so a missing file is looked for again with the next call.
  if (const auto known = iconCache_.find(key); known != iconCache_.end()) return known->second.get();
  std::vector<char> file(data.begin(), data.end());
  if (file.empty()) {
    const std::string own = Common::toUtf8(name);
    if (FXIcon* icon = application().loadIcon(own, options)) return icon;
    file = Common::readWholeFile(own.c_str());
  }
  if (file.empty()) file = readFromCurrentDirectory(name);
  auto icon = std::make_unique<FXIcon>(file, options);
  if (icon->getWidth() == 0) return nullptr;  // no picture
  return (iconCache_[key] = std::move(icon)).get();
}

int FXQTextLayout::insertPrimitive(int position, std::unique_ptr<primitive>&& object) {
  // The new object takes the place of another: the first word at or behind position has to stand
  // for one. If it doesn't, nothing changes and the object stays with the caller, as it is moved
  // from only further down.
  const auto place = std::ranges::lower_bound(words_.words, position, {}, &word::start);
  if (!object || place == words_.words.end() || place->object < 0) return position;
  object->layout_ = this;
  if (created_) object->create();
  std::unique_ptr<primitive>& old = document_.objects[place->object].primitive;
  old->release();
  old = std::move(object);
  textChanged();
  return position;
}

std::unique_ptr<FXQTextPrimitive> FXQTextLayout::removePrimitive(const primitive& object) {
  const auto found = std::ranges::find(document_.objects, &object, [](const auto& own) { return own.primitive.get(); });
  if (found == document_.objects.end()) return nullptr;
  std::unique_ptr<primitive> out = std::move(found->primitive);
  out->layout_ = nullptr;
  // Words refer to objects by index, so the gap is filled, not closed; otherwise the objects
  // behind it would move down by one.
  found->primitive = std::make_unique<Nothing>();
  textChanged();
  return out;
}

void FXQTextLayout::releaseObjects() {
  for (const auto& object : document_.objects) object.primitive->release();
}

void FXQTextLayout::textChanged() {
  words_.build(document_);  // some objects want a line of their own
  placement_ = {};
  dropSizeCaches();
  if (owner_) owner_->recalc();
}

void FXQTextLayout::dropSizeCaches() {
  for (const auto& object : document_.objects) object.primitive->invalidateSize();
  measured_ = false;
  sizes_.clear();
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
    // A size of 100 becomes 87 with step -1 and 115 with step 1, as 0.87 is raised to the negated
    // step.
    desc.size = static_cast<std::uint32_t>(std::lround(desc.size * std::pow(fontStep, -style.fontSize)));
    sized = std::make_unique<FXFont>(desc);
  }
  return sized.get();
}

// measure(), layout() and both width queries call this first. When it measures anew, the sized
// fonts that fontOf() has handed out are deleted.
void FXQTextLayout::measureWords() {
  // A cell of a list hears nothing of another font.
  const FXFontDesc font = fontOf({})->getFontDesc();
  // sizedFonts_ holds fonts made from the old stock fonts, so a new font must get past the return
  // below to where they are cleared.
  if (font != measuredFont_) dropSizeCaches();
  measuredFont_ = font;
  for (const auto& object : document_.objects) {
    if (object.primitive->minWidth_ == object.primitive->computeMinWidth()) continue;
    object.primitive->invalidateSize();  // a verb has given a button another title
    measured_ = false;
  }
  if (measured_) return;
  sizes_.clear();
  sizedFonts_.clear();
  words_.measure(document_, [this](const style& style) { return fontOf(style); });
  widths_ = measureFrames(document_, words_);
  measured_ = true;
}

FXRectangle FXQTextLayout::measure(int width, int windowHeight) {
  measureWords();
  if (width == std::numeric_limits<int>::max()) width = widths_[0].preferred;
  // Without columns the height is left out of the key: a width of 300 in windows 400 and 500 high
  // then shares one entry, and the text is placed once.
  if (!document_.hasColumns) windowHeight = 0;
  if (sizes_.size() > mostSizes) sizes_.clear();
  const auto [size, isNew] = sizes_.try_emplace({width, windowHeight});
  if (isNew) {
    // Just the size of this placement is kept, so a question about another width leaves placement_
    // alone.
    const FXQTextPlacement text = placeText(document_, words_, widths_, width, windowHeight);
    size->second = {0, 0, text.width, text.height};
  }
  return size->second;
}

int FXQTextLayout::minimumWidth() {
  measureWords();
  return widths_[0].minimum;
}

int FXQTextLayout::maximumWidth() {
  measureWords();
  return widths_[0].preferred;
}

void FXQTextLayout::layout(int width, int height) {
  measureWords();
  placement_ = placeText(document_, words_, widths_, width, height);
  placeObjects();
}

int FXQTextLayout::lineHeight() { return fontOf({})->getFontHeight(); }

int FXQTextLayout::getContentHeight() {
  // Without lines from a layout the height is an estimate from hard breaks, which knows nothing of
  // wrapping: two breaks make three lines.
  if (!placement_.lines.empty() || document_.text.empty()) return placement_.height;
  return lineHeight() * static_cast<int>(std::ranges::count(document_.text, u'\n') + 1);
}

void FXQTextLayout::setTextColor(const FXStockColor& color) {
  if (color) textColor_ = color;
}

void FXQTextLayout::setBackColor(const FXStockColor& color) {
  if (!color) return;
  backColor_ = color;
  if (document_.frames[0].backColor) document_.frames[0].backColor = color;  // over what the text says
}

void FXQTextLayout::setMargins(int left, int top) { margins_ = {left, top}; }

void FXQTextLayout::setViewport(int width, int height) {
  viewWidth_ = width;
  viewHeight_ = height;
}

void FXQTextLayout::setOrigin(int x, int y) {
  scrolled_ = {x, y};
  placeObjects();
}

void FXQTextLayout::placeObjects() {
  if (placement_.objects.empty()) return;
  for (const word& word : words_.words) {
    if (word.object < 0) continue;
    const FXPoint shift = shiftOf(word.frame);
    // Scrolled by -100 with a top margin of 5, an object at 20 goes to -75. In a block with fixedY
    // it goes to 25, as shiftOf() takes the scrolling back.
    document_.objects[word.object].primitive->setBounds(
        placement_.objects[word.object].offset(margins_.x + scrolled_.x + shift.x, margins_.y + scrolled_.y + shift.y));
  }
}

FXPoint FXQTextLayout::shiftOf(int index) const {
  const frame& frame = document_.frames[index];
  return {frame.fixedX ? -scrolled_.x : 0, frame.fixedY ? -scrolled_.y : 0};
}

FXRectangle FXQTextLayout::fromWindow(const FXRectangle& place, int frame) const {
  const FXPoint shift = shiftOf(frame);
  return place.offset(-margins_.x - scrolled_.x - shift.x, -margins_.y - scrolled_.y - shift.y);
}

void FXQTextLayout::updateRect(const FXRectangle& area) {
  if (owner_) owner_->update(area.x, area.y, area.w, area.h);
}

void FXQTextLayout::updateDocumentRect(const FXRectangle& area) {
  updateRect(area.offset(-margins_.x - scrolled_.x, -margins_.y - scrolled_.y));
}

void FXQTextLayout::repaintFrame(int index) {
  const frame& block = document_.frames[index];
  for (int i = block.firstWord; i < block.endWord; ++i) {
    // Objects with windows of their own are updated through these, the rest with the block's
    // rectangle below.
    if (words_.words[i].object < 0) continue;
    primitive& object = *document_.objects[words_.words[i].object].primitive;
    if (object.hasWindow() && object.window()) object.window()->update();
  }
  const FXPoint shift = shiftOf(index);
  if (!placement_.frames.empty()) updateRect(placement_.frames[index].offset(shift.x, shift.y));
}

// What stands where

int FXQTextLayout::frameAt(int x, int y) const {
  int found = 0;
  // A cell of several rows lies over those below its own.
  const auto isCovered = [&](const frame& block) {
    // Climbs from the block found so far. If that lies in a cell over several rows, a later row of
    // the same table doesn't take the point from it: with a cell over rows 1 and 2, a point in its
    // lower half is inside the rectangle of row 2 as well. A layer still goes on top.
    for (int i = found; i > 0; i = document_.frames[i].parent) {
      const frame& cell = document_.frames[i];
      if (cell.rowspan > 1 && document_.frames[cell.parent].parent == block.parent) return block.kind != frame::layer;
    }
    return false;
  };
  // Blocks stand behind those that they are in, so the last one that holds the point is the innermost. What doesn't
  // scroll lies over what does.
  for (int i = 1; i < static_cast<int>(placement_.frames.size()); ++i) {
    const frame& block = document_.frames[i];
    if (isFixed(document_.frames[found]) && !isFixed(block)) continue;
    const FXPoint shift = shiftOf(i);
    if (placement_.frames[i].contains(x - shift.x, y - shift.y) && !isCovered(block)) found = i;
  }
  return found;
}

const FXQTextLine* FXQTextLayout::lineAt(int frame, int y) const {
  // Takes the last line that begins at or above y, so a point between two lines belongs to the
  // upper one; above them all it is the first. With tops at 0, 20 and 40, y 25 gives the second.
  // Lines of nested blocks count too, up to endFrame.
  const line* found = nullptr;
  y -= shiftOf(frame).y;
  for (const line& line : placement_.lines) {
    if (line.frame < frame || line.frame >= document_.frames[frame].endFrame) continue;
    if (isFixed(document_.frames[line.frame]) != isFixed(document_.frames[frame])) continue;  // it is elsewhere now
    if (found && line.top > y) break;
    found = &line;
  }
  return found;
}

int FXQTextLayout::wordAt(const line& line, int x) const {
  // The nearest word, however far away; of two equally near, the earlier. The right edge is
  // already outside: for a word from 10 to 30, x 29 is 0 away and x 30 is 1.
  int nearest = -1, distance = 0;
  x -= shiftOf(line.frame).x;
  for (int i = line.firstWord; i < line.endWord; ++i) {
    const int left = line.x + placement_.wordX[i], right = left + shownWidth(i);
    const int away = x < left ? left - x : x >= right ? x - right + 1 : 0;
    if (nearest >= 0 && away >= distance) continue;
    nearest = i;
    distance = away;
  }
  return nearest;
}

// Stricter than wordAt(): a point above, below or beside the text gives -1, so that links and
// tooltips don't answer there.
int FXQTextLayout::wordUnder(int frame, int x, int y) const {
  const line* line = lineAt(frame, y);
  if (!line) return -1;
  const FXPoint shift = shiftOf(frame);
  if (y - shift.y < line->top || y - shift.y >= line->bottom()) return -1;
  const int word = wordAt(*line, x), left = line->x + placement_.wordX[word] + shift.x;
  return x >= left && x < left + shownWidth(word) ? word : -1;
}

int FXQTextLayout::shownWidth(int index) const {
  const word& word = words_.words[index];
  return word.object < 0 ? word.width : placement_.objects[word.object].w;
}

int FXQTextLayout::xInWord(int index, int position) const {
  const word& word = words_.words[index];
  position = std::clamp(position, word.start, word.end);
  const int before = words_.rangeWidth(document_, word, word.start, position);
  // Counted from the left edge of the line, so callers add line.x. In a right-to-left word 50
  // wide, with 20 before the position, the place is 30 from the word's left edge.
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
    // Along a word the distances fall and then grow, so the first growth ends the search. With
    // letters 10 wide, x 14 gives the position behind the first letter; x 15, halfway, gives the
    // one behind the second.
    if (away > distance) break;
    nearest = word.start + next;
    distance = away;
  }
  return nearest;
}

int FXQTextLayout::positionAt(int x, int y) const {
  const int block = frameAt(x, y);
  const line* line = lineAt(block, y);
  if (!line || line->firstWord == line->endWord) return 0;
  const FXPoint shift = shiftOf(line->frame);
  // The first test keeps line[1] from being read behind the end of the vector. A next line outside
  // the block makes this one the block's last as well, and a point below it means the end of its
  // text.
  const bool isLast = line == &placement_.lines.back() || !frameById(line[1].frame, block);
  if (isLast && y - shift.y >= line->bottom()) return words_.words[line->endWord - 1].end;
  // wordAt() takes off the shift itself, while positionInWord() wants x counted from the line's
  // edge.
  return positionInWord(wordAt(*line, x), x - shift.x - line->x);
}

bool FXQTextLayout::isFollowable(int link) const { return link >= 0 && document_.links[link].enabled; }

int FXQTextLayout::linkAt(int x, int y) const {
  const style* style = linkStyleAt(x, y);
  return style ? style->link : -1;
}

const FXQTextStyle* FXQTextLayout::linkStyleAt(int x, int y) const {
  const int index = frameAt(x, y);
  const frame* block = &document_.frames[index];
  if (block->disabled) return nullptr;
  // A link on the word itself goes before that of the block.
  if (const int word = wordUnder(index, x, y); word >= 0) {
    const style& own = document_.styles[words_.words[word].style].style;
    if (isFollowable(own.link)) return &own;
  }
  // Blocks inside a flat link belong to it with all their room.
  const int link = block->link;
  if (!isFollowable(link) || !document_.links[link].flat) return nullptr;
  while (document_.frames[block->parent].link == link) block = &document_.frames[block->parent];
  // The loop has climbed to the outermost block of the same link, so it doesn't matter which
  // nested one was hit.
  return &block->outer;
}

int FXQTextLayout::linkFrameAt(int x, int y) const {
  const auto isInAnchor = [this](int start, int end) {
    return std::ranges::any_of(document_.anchors,
                               [&](const auto& anchor) { return anchor.start <= start && end <= anchor.end; });
  };
  const auto isMarked = [&](int index) {
    const frame& block = document_.frames[index];
    // The root block never counts, which also ends the climb through the parents below.
    return index > 0 && (isFollowable(block.link) || isInAnchor(block.start, block.end));
  };
  int index = frameAt(x, y);
  if (isMarked(index)) {
    while (isMarked(document_.frames[index].parent)) index = document_.frames[index].parent;
    return index;
  }
  const int word = wordUnder(index, x, y);
  if (word < 0) return -1;
  const FXQTextWord& own = words_.words[word];
  // A word in a link or an anchor gives the block it stands in, though that block isn't marked
  // itself.
  return isFollowable(document_.styles[own.style].style.link) || isInAnchor(own.start, own.end) ? index : -1;
}

const FXQTextStyle* FXQTextLayout::styleAt(int x, int y) const {
  const int word = wordUnder(frameAt(x, y), x, y);
  return word < 0 ? nullptr : &document_.styles[words_.words[word].style].style;
}

const FXQTextStyle* FXQTextLayout::styleAtPosition(int position) const {
  const auto found = std::ranges::lower_bound(words_.words, position, {}, &word::start);
  // A position in the middle of a word has no answer: the search then finds the next word, which
  // begins elsewhere.
  const bool begins = found != words_.words.end() && found->start == position;
  return begins ? &document_.styles[found->style].style : nullptr;
}

FXPoint FXQTextLayout::pointOfPosition(int position, unsigned flags) const {
  const auto behind = std::ranges::upper_bound(words_.words, position, {}, &word::start);
  // The word of a position is the last that begins at or before it: with starts at 0, 4 and 9,
  // position 6 belongs to the second. The point returned is that of the word, not of the letter.
  const int index = std::max(static_cast<int>(behind - words_.words.begin()) - 1, 0);
  const auto line = std::ranges::find_if(
      placement_.lines, [index](const FXQTextLine& own) { return own.firstWord <= index && index < own.endWord; });
  if (line == placement_.lines.end()) return {};
  const FXPoint shift = shiftOf(line->frame);
  const int x = line->x + placement_.wordX[index] + (flags & behindWord ? words_.words[index].trimmedWidth : 0);
  return {x + shift.x, (flags & belowLine ? line->bottom() : line->top) + shift.y};
}

Common::WString FXQTextLayout::tooltipAt(int x, int y) const {
  const int index = frameAt(x, y), word = wordUnder(index, x, y);
  const frame& frame = document_.frames[index];
  // Over a word its style decides alone, even when that has no tooltip; elsewhere the block does.
  const int tooltip = word >= 0 ? document_.styles[words_.words[word].style].style.tooltip : frame.tooltip;
  if (tooltip < 0 || frame.disabled) return {};
  // Tooltips are mark-up too; a layout without an owner reads this one just for its plain text.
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
      // Blanks behind the word are left out when the range reaches over them. In a right-to-left
      // word b is smaller than a, hence min() and abs() below.
      const int b = xInWord(i, end >= word.trimmedEnd ? word.trimmedEnd : end);
      const FXPoint shift = shiftOf(line.frame);
      out =
          out.unite({line.x + std::min(a, b) + shift.x, line.top + shift.y, std::max(std::abs(b - a), 1), line.height});
    }
  }
  return out.isEmpty() ? std::nullopt : std::optional(out);
}

std::optional<FXRectangle> FXQTextLayout::linkBounds(int link) const {
  const linkrecord& record = document_.links[link];
  FXRectangle out = rangeBounds(record.start, record.end).value_or(FXRectangle());
  // The second test matters before a layout, when the link has its blocks but these have no places
  // yet.
  for (int i = record.firstFrame; i < record.endFrame && i < static_cast<int>(placement_.frames.size()); ++i) {
    const FXPoint shift = shiftOf(i);
    out = out.unite(placement_.frames[i].offset(shift.x, shift.y));
  }
  return out.isEmpty() ? std::nullopt : std::optional(out);
}

const FXQTextAnchor* FXQTextLayout::findAnchor(Common::WStringView name) const {
  const auto found = std::ranges::find_if(document_.anchors, [&](const auto& anchor) { return anchor.name == name; });
  return found == document_.anchors.end() ? nullptr : &*found;
}

const FXQTextContext* FXQTextLayout::findContext(Common::WStringView name) const {
  // The last context of a name wins, and entry 0 is passed over: of three, the loop tries 2 and
  // then 1.
  for (std::size_t i = document_.contexts.size(); --i > 0;) {
    if (document_.contexts[i].name == name) return &document_.contexts[i];
  }
  return nullptr;
}

int FXQTextLayout::findFrame(Common::WStringView id) const {
  const auto found = document_.framesById.find(FXWString(id));
  return found == document_.framesById.end() ? -1 : found->second;
}

std::optional<FXRectangle> FXQTextLayout::getScrollTarget() const {
  if (document_.firstVisible < 0 || placement_.frames.empty()) return std::nullopt;
  return placement_.frames[document_.firstVisible].unite(placement_.frames[document_.lastVisible]);
}

std::optional<FXRectangle> FXQTextLayout::getFixedArea() const {
  const FXImage* image = document_.watermark;
  if (!image) return std::nullopt;
  // The lower right corner of the view, however far the text is scrolled: in a view of 400 by 300,
  // a picture of 100 by 50 stands at 300, 250.
  return FXRectangle{viewWidth_ - image->getWidth(), viewHeight_ - image->getHeight(), image->getWidth(),
                     image->getHeight()};
}

FXRegion FXQTextLayout::getFixedRegion() const {
  FXRegion region;
  for (std::size_t i = 0; i < placement_.frames.size(); ++i) {
    if (isFixed(document_.frames[i])) region.unite(placement_.frames[i]);
  }
  return region;
}

const FXQTextFrame* FXQTextLayout::frameById(int id, int within) const {
  // A block and those inside it have the indices from its own up to endFrame, so comparing numbers
  // tells whether one is nested. The block itself counts as well.
  return id >= within && id < document_.frames[within].endFrame ? &document_.frames[id] : nullptr;
}

int FXQTextLayout::styleKeyOfWord(int word) const {
  const bool isThere = word >= 0 && word < static_cast<int>(words_.words.size());
  // The position where a style begins serves as its key: words with equal keys share a style.
  return isThere ? document_.styles[words_.words[word].style].position : -1;
}

// Selection

void FXQTextLayout::select(int start, int end) {
  if (start == selectionStart_ && end == selectionEnd_) return;
  selectionStart_ = start;
  selectionEnd_ = end;
  // The whole root block is repainted, as the old range has to lose its mark too.
  if (!placement_.frames.empty()) updateRect(placement_.frames[0]);
}

void FXQTextLayout::selectAt(int x, int y) {
  selectionAnchor_ = positionAt(x, y);
  select(selectionAnchor_, selectionAnchor_);
}

void FXQTextLayout::extendSelectionTo(int x, int y) {
  const int position = positionAt(x, y);
  // The anchor stays where it was set: from 10 back to 4 selects 4 to 10, and going on to 15
  // selects 10 to 15.
  select(std::min(selectionAnchor_, position), std::max(selectionAnchor_, position));
}

void FXQTextLayout::selectWordAt(int x, int y) {
  const line* line = lineAt(frameAt(x, y), y);
  if (!line) return;
  int first = wordAt(*line, x), last = first;
  // Parts in other styles belong to the same word, and those of one that is too long for a line.
  const auto goesOn = [&](int index) {
    // Tells whether the part at index goes on in the next one. Pieces of a cut word do so even
    // across lines, glued parts just within this line; a blank ends the word.
    const word& part = words_.words[index];
    const bool isInLine = index >= line->firstWord && index + 1 < line->endWord;
    return !part.has(word::blank) && (part.has(word::cut) || (isInLine && part.has(word::glued)));
  };
  while (first > 0 && goesOn(first - 1)) --first;
  while (goesOn(last)) ++last;
  selectionAnchor_ = words_.words[first].start;
  select(selectionAnchor_, words_.words[last].trimmedEnd);
}

void FXQTextLayout::selectFrameAt(int x, int y) {
  const frame& frame = document_.frames[frameAt(x, y)];
  // A later extendSelectionTo() goes on from the block's start.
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
    // An empty word at the very start of the range fails overlaps(), but its line counts as well.
    const bool isEmptyLine = word.start == word.end && word.start >= start;
    if (!isEmptyLine && !overlaps(word, start, end)) continue;
    if (!out.empty() && out.back() != u'\n') {
      if (word.has(word::newBlock)) out += u'\n';
      if (word.has(word::newCell) && out.back() != u' ') out += u' ';
      if (word.has(word::afterTab)) out += u'\t';
    }
    if (word.object < 0) {
      const int from = std::max(word.start, start);
      // Words at the edges are cut: from "one two", the range 1 to 5 gives "ne t".
      out.append(document_.text, from, std::min(word.end, end) - from);
    }
    if (word.has(word::hardBreak) && word.end < end) out += u'\n';
  }
  trim();
  // With nothing left, find_first_not_of() returns npos, which min() turns into 0. Tabs at the
  // edges stay.
  out.erase(0, std::min(out.find_first_not_of(u" \n"), out.size()));
  return out;
}
