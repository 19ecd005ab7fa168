// The links of a text: which one has the pointer or the focus, and where the keys lead from there.

#include <algorithm>
#include <cmath>
#include <tuple>

#include "gui/text/fxq_text_layout.h"

namespace {

/// A rectangle as somebody sees it who looks in that direction: what lies there is below.
FXRectangle turn(FXRectangle rect, FXQTextLayout::Direction direction) {
  // Sideways directions swap the axes, then left and up mirror the result, so callers test for
  // below and nothing else. Looking up, a rectangle with y 10 and h 20 gets y -30: its upper edge
  // at 10 has become its lower edge at -10.
  if (direction == FXQTextLayout::left || direction == FXQTextLayout::right) rect = {rect.y, rect.x, rect.h, rect.w};
  if (direction == FXQTextLayout::left || direction == FXQTextLayout::up) rect.y = -rect.y - rect.h;
  return rect;
}

/// 3: from and to the same places across, 2: one inside the other, 1: a part in common.
int overlapAcross(const FXRectangle& a, const FXRectangle& b) {
  const int aEnd = a.x + a.w, bEnd = b.x + b.w;
  if (a.x == b.x && aEnd == bEnd) return 3;
  if ((a.x >= b.x && aEnd <= bEnd) || (b.x >= a.x && bEnd <= aEnd)) return 2;
  // Ends are exclusive: 0 to 10 and 10 to 20 merely touch and give 0.
  return a.x < bEnd && b.x < aEnd ? 1 : 0;
}

}  // namespace

void FXQTextLayout::updateLink(int link) {
  if (link < 0) return;
  // The 2 pixels on each side take in the frame that the painter draws around a focused link. A
  // link without bounds needs no repaint.
  if (const auto bounds = linkBounds(link)) updateRect({bounds->x - 2, bounds->y - 2, bounds->w + 4, bounds->h + 4});
}

bool FXQTextLayout::hoverAt(int x, int y) {
  const int link = linkAt(x, y);
  if (hoverFrame_ >= 0) clearHover();
  // The blocks of a flat link are shown as one.
  const bool isBlock = link >= 0 && document_.links[link].flat && document_.links[link].hasFrames();
  // The keys start from this block when no link has the focus. It has to be the first block of the
  // link, because linkBeginningWith doesn't find a link by a later one.
  startFrame_ = isBlock ? document_.links[link].firstFrame : frameAt(x, y);
  return setHoverLink(link);
}

void FXQTextLayout::setHoverFrame(int frame) {
  if (frame >= 0) {
    // A focused link and a hovered block exclude each other. Passing -1 doesn't clear the hover,
    // so the two setters don't call each other in circles.
    setFocusedLink(-1);
    lastHoverFrame_ = frame;
  }
  startFrame_ = frame;
  const int before = std::exchange(hoverFrame_, frame), link = frame < 0 ? -1 : document_.frames[frame].link;
  // The link may be -1, so isFollowable is asked before it serves as an index.
  setHoverLink(isFollowable(link) && document_.links[link].flat ? link : -1);
  if (frame == before) return;
  for (const int changed : {before, frame}) {
    if (changed >= 0) repaintFrame(changed);
  }
}

bool FXQTextLayout::isHovered(int frame) const {
  if (hoverFrame_ >= 0 && frameById(frame, hoverFrame_)) return true;
  // Only a flat link makes its blocks look different, under the pointer or with the focus.
  const int link = document_.frames[frame].link;
  return link >= 0 && (link == hoverLink_ || link == focusedLink_) && document_.links[link].flat;
}

// Both the old and the new link are repainted. The result tells whether there is a link, not
// whether it changed.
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
  // Losing the focus (-1) leaves both memories alone, so that moveLinkFocus can restore it.
  // Gaining it forgets the last hovered block, so the later of the two is what comes back.
  if (link >= 0) {
    lastFocusedLink_ = link;
    lastHoverFrame_ = -1;
    if (hoverFrame_ >= 0) clearHover();
  }
  updateLink(link);
}

const FXQTextLink* FXQTextLayout::getFocusLink() const {
  return focusedLink_ < 0 ? nullptr : &document_.links[focusedLink_];
}

const FXQTextFrame* FXQTextLayout::getFocusFrame() const {
  // The focus goes before the pointer. A link of mere text gives null, even if a block is hovered.
  const int index = focusedLink_ >= 0 ? focusedLink_ : hoverLink_;
  if (index < 0) return hoverFrame_ < 0 ? nullptr : &document_.frames[hoverFrame_];
  const linkrecord& link = document_.links[index];
  return link.hasFrames() ? &document_.frames[link.firstFrame] : nullptr;
}

int FXQTextLayout::linkBeginningWith(int frame) const {
  // Links without blocks are passed over, whatever their firstFrame holds. A later block of a link
  // gives -1.
  const auto found = std::ranges::find_if(
      document_.links, [frame](const linkrecord& link) { return link.firstFrame == frame && link.hasFrames(); });
  return found == document_.links.end() ? -1 : static_cast<int>(found - document_.links.begin());
}

const FXQTextLink* FXQTextLayout::linkOfFrame(int frame) const {
  const int link = linkBeginningWith(frame);
  return link < 0 ? nullptr : &document_.links[link];
}

bool FXQTextLayout::isReachable(int link) const {
  const linkrecord& record = document_.links[link];
  if (!record.enabled || (record.start == record.end && !record.hasFrames())) return false;
  // Before the first placement there are no bounds to ask for, so until then such a link counts as
  // reachable.
  return placement_.frames.empty() || linkBounds(link);  // else it is hidden
}

int FXQTextLayout::nextLink(int link, int direction) const {
  const int count = static_cast<int>(document_.links.size());
  // Going backwards from nowhere starts behind the end: with 3 links, the first one tried is 2.
  // There is no wrapping round, and direction must be 1 or -1.
  if (link < 0 && direction < 0) link = count;
  for (link += direction; link >= 0 && link < count; link += direction) {
    if (isReachable(link)) return link;
  }
  return -1;
}

int FXQTextLayout::linkInDirection(Direction direction) const {
  return focusedLink_ >= 0 ? linkInDirection(focusedLink_, direction)
                           : linkBeginningWith(nextFrameInDirection(startFrame_, direction));
}

int FXQTextLayout::linkInDirection(int link, Direction direction) const {
  const auto from = linkBounds(link);
  if (!from) return -1;
  const auto hasFrames = [this](int other) { return other < 0 || document_.links[other].hasFrames(); };
  // Links made of blocks are searched by their blocks, which keeps to rows and columns. A missing
  // neighbour counts as a block, so the last link of a list of blocks goes this way too.
  if (hasFrames(link) && hasFrames(nextLink(link, direction == right || direction == down ? 1 : -1))) {
    const int frame = nextFrameInDirection(document_.links[link].firstFrame, direction);
    return linkBeginningWith(frame);
  }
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
    // Left and right stay within the line; up and down may also lead to a link that lies aside.
    if (away <= 0 || (across && aside > 0)) continue;
    // The nearer link wins, then the one less aside. In a full tie the earlier one in the text
    // stays.
    if (best >= 0 && std::pair(away, aside) >= std::pair(bestAway, bestAside)) continue;
    best = i;
    bestAside = aside;
    bestAway = away;
  }
  return best;
}

FXRectangle FXQTextLayout::blockBounds(int frame) const {
  const linkrecord* link = linkOfFrame(frame);
  FXRectangle out;
  // The first block of a link stands for all its blocks up to endFrame; another block counts
  // alone. Each has its own shift, so they are moved before they are united.
  for (int i = frame; i < (link ? link->endFrame : frame + 1); ++i) {
    const FXPoint shift = shiftOf(i);
    out = out.unite(placement_.frames[i].offset(shift.x, shift.y));
  }
  return out;
}

int FXQTextLayout::nextFrameInDirection(int frame, Direction direction, int overlap) const {
  if (frame < 0 || placement_.frames.empty()) return -1;
  // Twice the middle, so that nothing is lost by halving: start 10 and size 5 give 25 for 12.5. 64
  // bits keep the doubling from overflowing.
  const auto middle = [](int start, int size) { return 2 * std::int64_t{start} + size; };
  const FXRectangle from = turn(blockBounds(frame), direction);
  int best = -1;
  std::tuple<std::int64_t, bool, std::int64_t> bestAway;
  for (const linkrecord& link : document_.links) {
    const bool isOwn = link.firstFrame <= frame && frame < link.endFrame;
    if (!link.hasFrames() || !link.enabled || isOwn) continue;
    const FXRectangle place = blockBounds(link.firstFrame), to = turn(place, direction);
    if (place.isEmpty()) continue;  // hidden
    // The lower edge must lie further down as well, which rules out a block that lies inside this
    // one.
    const bool isBelow = middle(to.y, to.h) > middle(from.y, from.h) && to.y + to.h > from.y + from.h;
    const int common = overlapAcross(from, to);
    if (!isBelow || common < overlap) continue;
    // The gap between the facing edges counts first, then an exact match across, then the distance
    // of the middles.
    const std::tuple away(std::abs(std::int64_t{to.y} - from.y - from.h), common < 3,
                          std::abs(middle(to.x, to.w) - middle(from.x, from.w)));
    if (best >= 0 && away >= bestAway) continue;
    best = link.firstFrame;
    bestAway = away;
  }
  // Each round asks for less in common, down to 0, so a distant block in the same column goes
  // before a nearer one that is out of line.
  return best < 0 && overlap > 0 ? nextFrameInDirection(frame, direction, overlap - 1) : best;
}

int FXQTextLayout::currentLink() const { return focusedLink_ >= 0 ? focusedLink_ : linkBeginningWith(startFrame_); }

int FXQTextLayout::chosenLink() const {
  if (focusedLink_ >= 0 || hoverLink_ < 0) return focusedLink_;
  const linkrecord& link = document_.links[hoverLink_];
  // A hovered link counts as chosen only if it is flat and has blocks; with any other the result
  // is -1.
  return link.flat && link.hasFrames() ? hoverLink_ : -1;
}

const FXQTextFrame* FXQTextLayout::moveLinkFocus(FocusStep step) {
  if (step != lastFocused) {
    const int next = nextLink(currentLink(), step == nextInText ? 1 : -1);
    // Past either end next is -1, for which setFocusedLink doesn't clear the hover.
    clearHover();
    setFocusedLink(next);
  } else if (lastHoverFrame_ >= 0) {
    // This is set only if a block was hovered after the last link had the focus, so it goes first.
    setHoverFrame(lastHoverFrame_);
  } else {
    setFocusedLink(lastFocusedLink_);
  }
  return getFocusFrame();
}

const FXQTextFrame* FXQTextLayout::moveFocus(Direction direction, int count) {
  // The first step that finds nothing ends the loop, and the focus stays where the steps before it
  // led.
  for (int link = 0; link >= 0 && count > 0; --count) {
    link = linkInDirection(direction);
    if (link >= 0) setFocusedLink(link);
  }
  return getFocusFrame();
}

std::optional<FXRectangle> FXQTextLayout::getFocusRect() const {
  if (focusedLink_ >= 0) return linkBounds(focusedLink_);
  return hoverFrame_ < 0 || placement_.frames.empty() ? std::nullopt : std::optional(blockBounds(hoverFrame_));
}
