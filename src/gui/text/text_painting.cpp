// How a marked-up text is painted: the blocks' backgrounds, then the lines, then what lies over them.
#include <algorithm>

#include "gui/text/fxq_text_layout.h"
#include "platform/toolkit/fx_theme.h"

// Serves one call of paint. It reads the placement, the words and the state of pointer, focus and
// selection from the layout. Origin and clip of the dc are changed for single steps and put back
// after each, since the next step counts on them.
class FXQTextLayout::Painter {
 public:
  Painter(FXQTextLayout& layout, FXDC& dc, const FXRectangle& area, unsigned flags)
      : layout_(layout), document_(layout.document_), at_(layout.placement_), dc_(dc), area_(area), flags_(flags) {}

  void paint() {
    layout_.paintWatermark(dc_, area_, flags_);
    // A level is finished with its text before the next begins, so the backgrounds of fixed blocks
    // cover normal lines that scroll below them.
    for (const auto level : {frame::normal, frame::fixed, frame::above}) paintLevel(level);
  }

 private:
  static constexpr Common::WStringView dots = u"...";

  void paintLevel(frame::Level level) {
    paintBackgrounds(level, 0, static_cast<int>(at_.frames.size()));
    for (const line& line : at_.lines) {
      const frame& frame = document_.frames[line.frame];
      if (frame.level != level) continue;
      const FXPoint shift = layout_.shiftOf(line.frame);
      // Edges are exclusive: a line that ends just where the area begins is left out.
      if (line.top + shift.y >= area_.y + area_.h || line.bottom() + shift.y <= area_.y) continue;
      bool cut = false;
      // The end is in the coordinates of the lines. With a view of 100, a margin of 5 and
      // scrolled_.y at -20 it is 115: a line that ends at 120 is left out, and the one before it,
      // ending at 105, gets the dots.
      if (flags_ & ellipsis) {
        // The last line that has room says that others follow.
        const int end = layout_.viewHeight_ - layout_.margins_.y - layout_.scrolled_.y;
        // The next line is found by address, so line must stay a reference into at_.lines. It is
        // compared with the end before it is read.
        const auto next = &line + 1;
        if (line.bottom() > end) continue;
        cut = next != at_.lines.data() + at_.lines.size() && next->bottom() > end;
      }
      // Lines are placed without the shift of their block, so the origin moves instead.
      // Backgrounds get the shift from placeOf and are painted without this.
      dc_.moveOrigin(shift.x, shift.y);
      paintLine(line, cut);
      dc_.moveOrigin(-shift.x, -shift.y);
    }
  }

  /// Cells that reach down into other rows lie over the rows' backgrounds.
  void paintBackgrounds(frame::Level level, int first, int end) {
    std::vector<int> reaching;
    for (int i = first; i < end; ++i) {
      const frame& frame = document_.frames[i];
      // The call for a reaching cell begins with that cell; without i > first it would be put off
      // again and again.
      if (frame.rowspan > 1 && i > first) {
        reaching.push_back(i);
        // Skips all that is inside the cell, which is painted with it later. The loop adds the 1
        // that is taken off here.
        i = frame.endFrame - 1;
        continue;
      }
      if (frame.level != level) continue;
      // The whole text is painted even if its own rectangle misses the area, because its colour
      // fills the window.
      if (i == 0 || !placeOf(i).intersect(area_).isEmpty()) paintBackground(i);
    }
    for (const int i : reaching) paintBackgrounds(level, i, document_.frames[i].endFrame);
  }

  FXRectangle placeOf(int index) const {
    const FXPoint shift = layout_.shiftOf(index);
    return at_.frames[index].offset(shift.x, shift.y);
  }

  void paintBackground(int index) {
    const frame& frame = document_.frames[index];
    if (frame.level == frame::above) return paintPicture(index);  // the text below a layer stays in view
    const FXRectangle bounds = placeOf(index);
    const bool isPlain = FXTheme::usesSystemColors();
    const FXStockColor hoverColor = layout_.isHovered(index) && !isPlain ? frame.hoverBackColor : FXStockColor();
    // Without a colour of its own, a block that has to be filled takes that of the nearest block
    // around it.
    const FXStockColor color = hoverColor ? hoverColor : colorBehind(index);
    if (frame.gradientColor && !isPlain) {
      dc_.setForeground(frame.gradientColor);
      dc_.setBackground(color);
      FXTheme::GradientFill(dc_, bounds, frame.verticalGradient);
    } else if (hoverColor || (frame.backColor && !isPlain) || frame.opaque || coversOthers(frame) ||
               coversRows(frame)) {
      // A block without a colour is normally not filled, so that what is behind shows. The last
      // conditions force it where other text or the colours of rows would show through.
      dc_.setForeground(color);
      // At the top it hides what passes through the margin as well.
      const int above =
          coversOthers(frame) && frame.fixedY && bounds.y == -layout_.scrolled_.y ? layout_.margins_.y : 0;
      // The colour of the whole text is that of the window.
      dc_.fillRectangle(index == 0 ? area_ : FXRectangle{bounds.x, bounds.y - above, bounds.w, bounds.h + above});
      // The fill has just covered the pictures behind the block, so they are painted again within
      // its bounds.
      paintPicturesAround(index);
    }
    paintPicture(index);
  }

  /// The colour of a block doesn't hide the picture in the window's corner and those of the blocks around it, unless it
  /// is opaque.
  void paintPicturesAround(int index) {
    if (!hasPictures_) return;
    const FXRegion clip = dc_.getClipRegion();
    // The clip has to be set before the loop below, which changes index.
    if (index > 0) dc_.setClipRegion(FXRegion(clip).intersect(placeOf(index)));
    // The walk ends with an opaque block: its own picture still counts, but nothing around it
    // does. For block 7 in 4 in 0, none of them opaque, the list is 4, 0.
    std::vector<int> around;
    while (index > 0 && !document_.frames[index].opaque) around.push_back(index = document_.frames[index].parent);
    if (!document_.frames[index].opaque) layout_.paintWatermark(dc_, area_, flags_ | transparent);
    // From the outermost inwards, so that inner pictures lie on top.
    for (auto block = around.rbegin(); block != around.rend(); ++block) paintPicture(*block);
    dc_.setClipRegion(clip);
  }

  void paintPicture(int index) {
    const frame& frame = document_.frames[index];
    const FXRectangle bounds = placeOf(index);
    const bool hovered = layout_.isHovered(index);
    const FXQBackImage& back = frame.backImage;
    // A block with nothing but a hoverImage shows no picture until it is hovered.
    const FXIcon* image = hovered && back.hoverImage ? back.hoverImage : back.image;
    if (!image || image->getWidth() <= 0 || image->getHeight() <= 0 || FXTheme::usesSystemColors()) return;
    FXImageLook look = frame.disabled ? FXImageLook::disabled : hovered ? FXImageLook::hovered : FXImageLook::normal;
    const FXRectangle state = image->getState(look);
    // It may be larger than the block.
    const FXRegion clip = dc_.getClipRegion();
    dc_.setClipRegion(FXRegion(clip).intersect(bounds));
    if (back.style & FXQBackImage::tile) {
      paintTiles(*image, back.style, bounds);
    } else if (back.style & FXQBackImage::border) {
      FXTheme::DrawBorder(dc_, bounds, *image, state,
                          FXTheme::BORDER_SIDES | FXTheme::BORDER_MIDDLE | FXTheme::BORDER_ALPHA);
    } else {
      // Negative if the picture is larger than the block; then it sticks out and the clip cuts it.
      // In a block of 100, a picture of 30 stands at 35 when centred and at 70 when neither left
      // nor center is set.
      const int right = bounds.w - state.w, below = bounds.h - state.h;
      const int x = back.style & FXQBackImage::left ? 0 : back.style & FXQBackImage::center ? right / 2 : right;
      const int y = back.style & FXQBackImage::top ? 0 : back.style & FXQBackImage::middle ? below / 2 : below;
      dc_.drawArea(*image, state, bounds.x + x, bounds.y + y);
    }
    dc_.setClipRegion(clip);
  }

  /// A block that doesn't scroll hides what passes below it.
  bool coversOthers(const frame& frame) const {
    if (frame.level != frame::fixed) return false;
    // Only the outermost fixed block has to hide the text; those inside it lie on its fill
    // already.
    return document_.frames[frame.parent].level != frame::fixed;
  }

  /// The same for a cell of several rows, when one of them has a colour.
  bool coversRows(const frame& cell) const {
    if (cell.rowspan == 1 || cell.parent <= 0) return false;
    // The parent of a cell is its row, and the parent of that is the table. Its end stops a
    // rowspan that asks for more rows than are left.
    const int end = document_.frames[document_.frames[cell.parent].parent].endFrame;
    int row = cell.parent;
    // The endFrame of a row is the index of the next one, as blocks inside a row stand directly
    // behind it.
    for (int i = 0; i < cell.rowspan && row < end; ++i, row = document_.frames[row].endFrame) {
      if (document_.frames[row].backColor || document_.frames[row].gradientColor) return true;
    }
    return false;
  }

  /// The tiles begin where one of them ends at the edge, or in the middle, that the picture keeps to.
  void paintTiles(const FXImage& image, std::uint32_t style, const FXRectangle& bounds) {
    const auto before = [](int tile, int room, bool toEnd, bool toMiddle) {
      // How far before the block the tiles start. With tiles of 30 in a room of 100, toEnd gives
      // 20: they begin at -20, 10, 40 and 70, and the last ends at 100. toMiddle gives 25: one
      // lies from 35 to 65, around the middle at 50.
      return toEnd ? tile - room % tile : toMiddle ? tile / 2 - room % (2 * tile) / 2 + tile : 0;
    };
    const int x = before(image.getWidth(), bounds.w, style & FXQBackImage::left, style & FXQBackImage::center);
    const int y = before(image.getHeight(), bounds.h, style & FXQBackImage::bottom, style & FXQBackImage::middle);
    FXTheme::Tile(dc_, {bounds.x - x, bounds.y - y, bounds.w + x, bounds.h + y}, image);
  }

  const FXFont* dotsFont(const line& line) const {
    // The last word gives the font even if it has to make way for the dots itself.
    return layout_.words_.fonts[layout_.words_.words[line.endWord - 1].style];
  }
  /// The right edge of the words of a line up to one.
  int rightOf(const line& line, int endWord) const {
    // No word is left before the dots, so they begin where the line does.
    if (endWord == line.firstWord) return line.x;
    return line.x + at_.wordX[endWord - 1] + layout_.words_.words[endWord - 1].trimmedWidth;
  }
  /// The end of the words that leave room for the dots.
  int roomForDots(const line& line) const {
    const FXRectangle& block = at_.frames[line.frame];
    const int room = block.x + block.w - dotsFont(line)->getTextWidth(dots);
    // Words go from the end until the dots fit. If the block ends at 200 and the dots take 12, a
    // word that ends at 195 goes and one that ends at 170 stays. If none fits, the dots stand
    // alone.
    int end = line.endWord;
    while (end > line.firstWord && rightOf(line, end) > room) --end;
    return end;
  }

  void paintLine(const line& line, bool cut) {
    const int start = layout_.selectionStart_, end = layout_.selectionEnd_;
    const int painted = cut ? roomForDots(line) : line.endWord;
    for (int i = line.firstWord; i < painted; ++i) paintWord(line, i, false);
    if (cut) {
      dc_.setFont(dotsFont(line));
      dc_.setForeground(layout_.textColor_);
      dc_.drawText(rightOf(line, painted), line.top + line.ascent, dots);
    }
    // Focus and selection belong to the screen and are left out on paper.
    if (flags_ & printing) return;
    markFocusedLink(line);
    if (start >= end) return;
    // Each selected part is cut from this clip, not from that of the word before, with which it
    // might have nothing in common.
    const FXRegion clip = dc_.getClipRegion();
    for (int i = line.firstWord; i < line.endWord; ++i) {
      const word& word = layout_.words_.words[i];
      if (word.start >= end || word.end <= start) continue;
      const bool last = i + 1 == line.endWord;
      const int a = layout_.xInWord(i, std::max(start, word.start));
      // The blanks at the end of a line don't look selected.
      const int b = layout_.xInWord(i, std::min(end, last ? word.trimmedEnd : word.end));
      // In a word from right to left the later position lies further left, so a and b may come in
      // either order.
      const FXRectangle selected{line.x + std::min(a, b), line.top, std::abs(b - a), line.height};
      dc_.setClipRegion(FXRegion(clip).intersect(selected));
      dc_.setForeground(FXStockColor::follow(FXCOLOR_SELECTION_BACK));
      dc_.fillRectangle(selected);
      // The whole word is painted a second time in the selection's colour; the clip keeps this to
      // the selected letters.
      paintWord(line, i, true);
    }
    dc_.setClipRegion(clip);
  }

  /// A frame around what the line has of it.
  void markFocusedLink(const line& line) {
    if (layout_.focusedLink_ < 0) return;
    // A link that is wrapped gets one frame in each of its lines.
    std::optional<FXRectangle> part;
    for (int i = line.firstWord; i < line.endWord; ++i) {
      const word& word = layout_.words_.words[i];
      if (document_.styles[word.style].style.link != layout_.focusedLink_) continue;
      const FXRectangle own{line.x + at_.wordX[i], line.top, word.trimmedWidth, line.height};
      part = part ? part->unite(own) : own;
    }
    if (!part || part->w == 0) return;
    dc_.setForeground(FXStockColor::follow(FXCOLOR_ACCENT_LINE));
    // This must stay within the 2 pixels that updateLink adds around the link, or parts of the
    // frame remain when the focus moves on.
    dc_.drawRectangle(part->x - 2, part->y, part->w + 3, part->h);
  }

  FXStockColor colorBehind(int frame) const {
    if (FXTheme::usesSystemColors()) return layout_.backColor_;
    while (frame > 0 && !document_.frames[frame].backColor) frame = document_.frames[frame].parent;
    // The loop ends at the whole text even if that has no colour; then the layout's own is used.
    return document_.frames[frame].backColor ? document_.frames[frame].backColor : layout_.backColor_;
  }

  bool isUnderlined(const style& style, bool hovered) const {
    const bool underlined = style.flags & style::underline;
    if (style.link < 0) return underlined;
    const linkrecord& link = document_.links[style.link];
    // A flat link shows its underline only while hovered, and only if its style has one. Other
    // links keep theirs, and flatex adds one under the pointer.
    return link.flat ? underlined && hovered : underlined || (link.flatex && hovered);
  }

  void paintObject(const line& line, int x, int index, bool hovered) {
    primitive& object = *document_.objects[index].primitive;
    if (!object.isVisible()) return;
    // An inline object stands on the bottom of the line, so lower ones line up below.
    FXRectangle at{x, line.bottom() - at_.objects[index].h, at_.objects[index].w, at_.objects[index].h};
    // Other objects know their own place in the window, which is converted to the coordinates that
    // the line is painted in.
    if (!object.isInline()) at = layout_.fromWindow(object.bounds(), line.frame);
    const FXRegion clip = dc_.getClipRegion();
    if (object.hasWindow()) dc_.setClipRegion(FXRegion(clip).intersect(at));
    dc_.setBackground(colorBehind(line.frame));  // gradients of lines end in it
    if (object.isOpaque()) {
      dc_.setForeground(colorBehind(line.frame));
      dc_.fillRectangle(at);
    }
    object.paint(dc_, at,
                 hovered                                 ? FXImageLook::hovered
                 : document_.frames[line.frame].disabled ? FXImageLook::disabled
                                                         : FXImageLook::normal);
    if (object.hasWindow()) dc_.setClipRegion(clip);
  }

  void paintWord(const line& line, int index, bool selected) {
    const word& word = layout_.words_.words[index];
    const style& style = document_.styles[word.style].style;
    const int x = line.x + at_.wordX[index];
    const bool hovered = (style.link >= 0 && style.link == layout_.hoverLink_) || layout_.isHovered(line.frame);
    if (word.object >= 0) return paintObject(line, x, word.object, hovered);
    const bool last = index + 1 == line.endWord;
    // The last word of a line leaves its blanks uncoloured.
    const int width = last ? word.trimmedWidth : word.width;
    const FXStockColor back = hovered && style.hoverBackColor ? style.hoverBackColor : style.backColor;
    if (back && !selected && !FXTheme::usesSystemColors()) {
      dc_.setForeground(back);
      dc_.fillRectangle(x, line.top, width, line.height);
    }
    const frame& block = document_.frames[line.frame];
    // The style of the word goes before that of its block, and the same holds for the two hover
    // colours below.
    FXStockColor color = style.textColor ? style.textColor : block.textColor;
    if (hovered && style.hoverTextColor) {
      color = style.hoverTextColor;
    } else if (hovered && block.hoverTextColor) {
      color = block.hoverTextColor;
    }
    const FXColor own = color && !FXTheme::usesSystemColors() ? color : layout_.textColor_;
    const FXColor foreground = selected ? FXColor(FXStockColor::follow(FXCOLOR_SELECTION_TEXT)) : own;

    const int baseline = line.top + line.ascent;
    const auto text = Common::WStringView(document_.text).substr(word.start, word.trimmedEnd - word.start);
    // The blanks behind a word from right to left stand on its left.
    const int textX = word.isRightToLeft() && !last ? x + word.width - word.trimmedWidth : x;
    dc_.setFont(layout_.words_.fonts[word.style]);
    // The direction stays set in the painter, so it is put back after the text; the dots and other
    // words rely on that.
    dc_.painter().setLayoutDirection(word.isRightToLeft() ? Qt::RightToLeft : Qt::LeftToRight);
    if (style.flags & style::shadow && !FXTheme::usesSystemColors()) {
      // A little darker than what is behind: against a stronger one the letters look blurred.
      constexpr FXColor black = 0xFF000000;
      dc_.setForeground(fxMix(colorBehind(line.frame), black, 64));
      dc_.drawText(textX + 1, baseline + 1, text);
    }
    dc_.setForeground(foreground);
    dc_.drawText(textX, baseline, text);
    dc_.painter().setLayoutDirection(Qt::LeftToRight);

    if (!isUnderlined(style, hovered)) return;
    // The line goes on below the blanks between words, but not below those beside an icon.
    const auto goesOn = [&](int neighbour) {
      if (neighbour < line.firstWord || neighbour >= line.endWord) return false;
      const auto& other = layout_.words_.words[neighbour];
      const auto& look = document_.styles[other.style].style;
      return other.object < 0 && look.link == style.link && isUnderlined(look, hovered);
    };
    // A word of mere blanks gets a line only if the word before it has one, so none begins in
    // empty space.
    if (text.empty() && !goesOn(index - 1)) return;
    const bool onwards = goesOn(index + 1);
    // If the next word goes on, the blanks in between are underlined too; otherwise the line ends
    // with the letters.
    dc_.fillRectangle(onwards ? x : textX, baseline + 2, onwards ? word.width : word.trimmedWidth, 1);
  }

  FXQTextLayout& layout_;
  const FXQTextDocument& document_;
  const FXQTextPlacement& at_;
  FXDC& dc_;
  const FXRectangle area_;
  const unsigned flags_;
  // Worked out once for each painter, so texts without pictures skip the walk through the blocks
  // around. It reads document_, which must therefore be declared before it.
  const bool hasPictures_ = document_.watermark || std::ranges::any_of(document_.frames, [](const frame& block) {
                              return block.backImage.image || block.backImage.hoverImage;
                            });
};

void FXQTextLayout::paintWatermark(FXDC& dc, const FXRectangle& area, unsigned flags) {
  // With transparent set, only the picture is added and what is painted already stays.
  if (!(flags & transparent)) {
    dc.setForeground(backColor_);
    dc.fillRectangle(area);
  }
  const auto fixed = getFixedArea();
  if (!fixed || flags & printing || FXTheme::usesSystemColors()) return;
  // The picture keeps its place in the window, so its position is converted to that of the
  // scrolled text.
  const FXRectangle at = fromWindow(*fixed, 0);
  dc.drawImage(*document_.watermark, at.x, at.y);
}

void FXQTextLayout::paint(FXDC& dc, const FXRectangle& area, unsigned flags) {
  // The painter uses one index for the blocks of the document and of the placement, so both must
  // have the same number.
  if (!measured_ || placement_.frames.size() != document_.frames.size()) return;
  Painter(*this, dc, area, flags).paint();
}

std::vector<int> FXQTextLayout::pages(int width, int height) {
  // The words and widths have to be up to date before placeText reads them.
  measureWords();
  const FXQTextPlacement text = placeText(document_, words_, widths_, width, 0);
  std::vector<int> out = {0};
  // Each round moves on, since next stays greater than top. A text of 250 on pages of 100 without
  // cut lines gives 0, 100, 200, 250: the last entry is the end, not another page.
  while (height > 0 && out.back() < text.height) {
    const int top = out.back();
    // A line that the page's end would cut begins the next page, unless it is higher than a page. Columns have lines of
    // different heights: what begins the next page may cut others.
    int next = std::min(top + height, text.height);
    // Moving the end up may cut a line in another column, so all lines are checked again. With the
    // end at 100, a line from 90 to 110 moves it to 90; that cuts one from 80 to 95, and the page
    // ends at 80.
    for (bool cut = true; cut;) {
      cut = false;
      for (const line& line : text.lines) {
        if (line.top <= top || line.top >= next || line.bottom() <= next) continue;
        next = line.top;
        cut = true;
      }
    }
    out.push_back(next);
  }
  return out;
}

void FXQTextLayout::print(FXDC& dc) {
  const FXRectangle page = dc.getPage();
  const std::vector<int> tops = page.isEmpty() ? std::vector<int>() : pages(page.w, page.h);
  // Fewer than two entries mean no page. This comes before the layout's state is exchanged, so
  // there is nothing to put back.
  if (tops.size() < 2) return;
  const FXStockColor shownColor = std::exchange(textColor_, fxColor(0, 0, 0));
  const FXStockColor shownBack = std::exchange(backColor_, fxColor(255, 255, 255));  // the paper is white
  FXQTextPlacement shown = std::exchange(placement_, placeText(document_, words_, widths_, page.w, 0));
  const FXPoint shownOrigin = scrolled_;
  setOrigin(0, 0);
  for (std::size_t i = 0; i + 1 < tops.size(); ++i) {
    // A break and not a return: the shown colours, placement and origin still have to be restored
    // below.
    if (i > 0 && !dc.nextPage()) break;
    const FXRectangle part{0, tops[i], page.w, tops[i + 1] - tops[i]};
    // Puts the top of this part at the top of the page: with page.y 50 and part.y 200 the origin
    // moves by -150. The clip is set after it, as part is in the coordinates of the text.
    dc.moveOrigin(page.x, page.y - part.y);
    dc.setClipRectangle(part);
    paint(dc, part, transparent | printing);
    dc.clearClip();
    dc.moveOrigin(-page.x, part.y - page.y);
  }
  placement_ = std::move(shown);
  setOrigin(shownOrigin.x, shownOrigin.y);
  textColor_ = shownColor;
  backColor_ = shownBack;
}
