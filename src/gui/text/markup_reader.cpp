/*
 * Reads markup into an FXQTextDocument in one pass from front to back. The text goes into a single
 * string; frames, links, contexts, anchors, style runs and objects refer to positions in it.
 * Reader::read() tells text from tags, and Reader::apply() finds the TagRule of a tag, switches
 * its flags and calls its begin and end functions. These share the current style, which blocks,
 * links and contexts save when they open and bring back when they close. read() ends whatever is
 * still open and then moves the document out, so a Reader serves one text.
 */
#include "gui/text/markup_reader.h"

#include <algorithm>

#include "common/catalogue.h"
#include "gui/text/fxq_text_layout.h"
#include "gui/text/markup_attributes.h"
#include "platform/toolkit/fx_app.h"
#include "platform/toolkit/fx_hot_key.h"
#include "platform/toolkit/fx_options.h"
#include "platform/toolkit/fx_word_layout.h"

namespace {

using Style = FXQTextStyle;
using Frame = FXQTextFrame;
using Length = FXQTextLength;
using namespace Markup;

constexpr std::size_t deepestFrame = 64;  // more blocks inside each other would eat up the stack
/// Attributes that may have a unit.
constexpr Common::WStringView lengthNames[] = {u"width",       u"column_width", u"height",  u"column_pad",
                                               u"cellspacing", u"cellpadding",  u"colspan", u"rowspan"};
constexpr int smallestFont = -4, largestFont = 8;

/// Where a tag ends that begins in front of a place. What is quoted by the literal quote belongs to it.
std::size_t findTagEnd(Common::WStringView markup, std::size_t from) {
  // A "<" ends the search too, and the caller tells by the unit found whether the tag was
  // finished. With no end, or a literal quote left open, the result is npos.
  bool quoted = false;
  for (std::size_t i = from; i < markup.size(); ++i) {
    if (markup[i] == literalQuote) quoted = !quoted;
    if (!quoted && (markup[i] == u'<' || markup[i] == u'>')) return i;
  }
  return markup.npos;
}

class Reader {
 public:
  // Frame 0, context 0 and a style run at position 0 exist from the start and aren't removed, so
  // current() and out_.styles.back() have something to refer to.
  explicit Reader(const FXQMarkupContext& context) : context_(context), attributes_(context) {
    if (context.justified) style_.flags = Style::justify;
    out_.frames.emplace_back();
    open_.push_back(0);
    out_.styles.push_back({0, style_});
    out_.contexts.emplace_back().style = style_;
  }

  FXQTextDocument read(Common::WStringView markup);

 private:
  friend struct TagRule;

  void addText(Common::WStringView text);
  void insertLineBreak();
  void addPrimitive(std::unique_ptr<FXQTextPrimitive> primitive);
  bool apply(Common::WStringView source);
  void styleChanged();
  int position() const { return static_cast<int>(out_.text.size()); }
  // Refers into a vector that grows with each opened frame: don't keep it across openFrame().
  Frame& current() { return out_.frames[open_.back()]; }
  FXWString source(const Tag& tag) const;
  void setTooltip(const FXWString& text);
  bool isTag(Common::WStringView source) const;
  void applySize(const Tag& tag, Frame& frame);

  // Tags
  Frame* openFrame(const Tag& tag, Frame::Kind kind);
  void closeFrame(const Tag&);
  template <Frame::Kind kind>
  void openBlock(const Tag& tag);
  void openDiv(const Tag& tag);
  void openParagraph(const Tag& tag);
  void closeParagraph(const Tag& tag);
  void openPad(const Tag& tag) { openFrame(tag, Frame::block); }
  void closePad(const Tag& tag);
  void openSeparator(const Tag& tag);
  void openLink(const Tag& tag);
  void closeLink(const Tag&);
  void leaveLink(int link);
  void markReachable(const Frame& frame, int link) {
    if (link >= 0 && !frame.disabled) isReachable_[link] = true;
  }
  void restoreStyle(const Style& before);
  void openAnchor(const Tag& tag);
  void closeAnchor(const Tag&);
  void openContext(const Tag& tag);
  void closeContext(const Tag&);
  void endContext();
  void defineStyle(const Tag& tag) { attributes_.defineStyle(tag); }
  void breakLine(const Tag&) { insertLineBreak(); }
  void openFont(const Tag& tag);
  void closeFont(const Tag&);
  void openIndent(const Tag& tag);
  // Like the end tags of tabpoint, font and textcolor, this goes back to the default and not to
  // the value in front of the opening tag.
  void closeIndent(const Tag&) { style_.indent = 0; }
  void openTabPoint(const Tag& tag);
  void closeTabPoint(const Tag&) { style_.tabSize = 8; }
  void openHotKey(const Tag&);
  void closeHotKey(const Tag&);
  void openHtml(const Tag&) { current().html = true; }
  void closeHtml(const Tag&) { current().html = false; }
  void insertCatalogueText(const Tag& tag);
  void openTextColor(const Tag& tag);
  void closeTextColor(const Tag&) { style_.textColor = style_.hoverTextColor = 0; }
  void setBackground(const Tag& tag);
  void setForeground(const Tag& tag);
  void setBackImage(const Tag& tag);
  void setWatermark(const Tag& tag);
  void insertImage(const Tag& tag);
  void insertIcon(const Tag& tag);
  void insertAnimation(const Tag& tag);
  void insertControl(const Tag& tag);
  void closeControl(const Tag& tag);

  const FXQMarkupContext& context_;
  MarkupAttributes attributes_;
  FXQTextDocument out_;
  Style style_;
  std::vector<std::size_t> open_;  // the frames that are open, the innermost last
  std::size_t tooDeep_ = 0;        // blocks that were opened below them
  struct OpenLink {
    // The depth is open_.size() when the link began; closeFrame() ends the links whose depth is
    // its own.
    std::size_t link, depth;
  };
  std::vector<OpenLink> links_;
  // Entries stay after their link has ended, as restoreStyle() may still need them.
  std::vector<Style> beforeLinks_;  // the style in front of each link
  std::vector<bool> isReachable_;   // of each link: whether a part of it isn't disabled
  std::vector<bool> controlLinks_;  // of the controls whose tags are open: whether they opened a link
  std::vector<std::size_t> anchors_;
  // Stays npos until a hotkey tag opens, so that an end tag alone finds no letter.
  std::size_t hotKeyStart_ = FXWString::npos;
  int openContext_ = 0;  // the innermost
};

/// What a tag does.
struct TagRule : FXQTextFormat {
  using Action = void (Reader::*)(const Tag&);
  enum Block : std::uint8_t { none = 0, afterBegin = 1, afterEnd = 2 };  // where a line feed means nothing

  TagRule(Common::WStringView tag, std::uint32_t set = 0, std::uint32_t clear = 0, Action atBegin = nullptr,
          Action atEnd = nullptr, Block skips = none)
      : FXQTextFormat{tag, set, clear}, begin(atBegin), end(atEnd), block(skips) {}

  Action begin, end;
  Block block;

  static const TagRule* find(Common::WStringView name);
};

const TagRule* TagRule::find(Common::WStringView name) {
  using R = Reader;
  // Built once, at the first call, and searched from the top. Rows without flags and functions,
  // such as "text" or "icon-src", change nothing in the document, yet isTag() and findMarkupTag()
  // know them. The action pointers may be null.
  static const TagRule rules[] = {
      {u"text"},
      {u"aml:text", 0, 0, nullptr, nullptr, afterBegin},
      {u"left", 0, 0x3, nullptr, nullptr, afterBegin},
      {u"center", 0x2, 0x3, nullptr, nullptr, afterBegin},
      {u"right", 0x1, 0x1, nullptr, nullptr, afterBegin},
      {u"justify", 0x3, 0x3, nullptr, nullptr, afterBegin},
      {u"width", 0x3, 0x3, nullptr, nullptr, afterBegin},
      {u"center_y", 0x10, 0x30, nullptr, nullptr, afterBegin},
      {u"nowrap", Style::noWrap},
      {u"nobr", Style::noWrap},
      {u"bold", Style::bold},
      {u"b", Style::bold},
      {u"italic", Style::italic},
      {u"i", Style::italic},
      {u"underline", Style::underline},
      {u"u", Style::underline},
      {u"shadow", Style::shadow},
      // Only the end breaks the line: "<br>" alone does nothing, "<br/>" does.
      {u"\\n", 0, 0, nullptr, &R::breakLine},
      {u"endl", 0, 0, nullptr, &R::breakLine},
      {u"br", 0, 0, nullptr, &R::breakLine},
      {u"context", 0, 0, &R::openContext, &R::closeContext},
      {u"style", 0, 0, &R::defineStyle},
      {u"link", 0, 0, &R::openLink, &R::closeLink},
      {u"a", 0, 0, &R::openLink, &R::closeLink},
      {u"anchor", 0, 0, &R::openAnchor, &R::closeAnchor},
      {u"layer", 0, 0, &R::openBlock<Frame::layer>, &R::closeFrame},
      {u"table", 0, 0, &R::openBlock<Frame::table>, &R::closeFrame, afterEnd},
      {u"row", 0, 0, &R::openBlock<Frame::row>, &R::closeFrame, afterEnd},
      {u"tr", 0, 0, &R::openBlock<Frame::row>, &R::closeFrame, afterEnd},
      {u"column", 0, 0, &R::openBlock<Frame::column>, &R::closeFrame, afterEnd},
      {u"col", 0, 0, &R::openBlock<Frame::column>, &R::closeFrame, afterEnd},
      {u"td", 0, 0, &R::openBlock<Frame::column>, &R::closeFrame, afterEnd},
      {u"div", 0, 0, &R::openDiv, &R::closeFrame},
      {u"separator", 0, 0, &R::openSeparator, &R::closeFrame},
      {u"hr", 0, 0, &R::openSeparator, &R::closeFrame},
      // Reads its attributes at its end, as "waterimage" does: only "<vpad height=2/>" has a height of its own.
      {u"vpad", 0, 0, &R::openPad, &R::closePad},
      {u"p", 0, 0, &R::openParagraph, &R::closeParagraph, afterEnd},
      {u"image", 0, 0, &R::insertImage},
      {u"img", 0, 0, &R::insertImage},
      {u"icon", 0, 0, &R::insertIcon},
      {u"animation", 0, 0, &R::insertAnimation},
      {u"control", 0, 0, &R::insertControl, &R::closeControl},
      {u"indent", 0, 0, &R::openIndent, &R::closeIndent},
      {u"font", 0, 0, &R::openFont, &R::closeFont},
      {u"tab", 0, 0, nullptr, nullptr, afterEnd},
      {u"tabpoint", 0, 0, &R::openTabPoint, &R::closeTabPoint},
      {u"hotkey", 0, 0, &R::openHotKey, &R::closeHotKey},
      {u"html", 0, 0, &R::openHtml, &R::closeHtml},
      {u"tag", 0, 0, &R::insertCatalogueText},
      {u"icon-src"},
      {u"icon-overlay"},
      {u"background", 0, 0, &R::setBackground},
      {u"backcolor", 0, 0, &R::setBackground},
      {u"foreground", 0, 0, &R::setForeground},
      {u"textcolor", 0, 0, &R::openTextColor, &R::closeTextColor},
      {u"backimage", 0, 0, &R::setBackImage},
      {u"bgimage", 0, 0, &R::setBackImage},
      {u"waterimage", 0, 0, nullptr, &R::setWatermark},
  };
  const auto found = std::ranges::find(rules, name, &TagRule::name);
  return found == std::end(rules) ? nullptr : found;
}

FXQTextDocument Reader::read(Common::WStringView markup) {
  bool literal = false;
  bool afterBlock = false;  // a line feed there means nothing
  bool openTooltip = false;
  std::size_t i = 0;
  while (i < markup.size()) {
    const char16_t unit = markup[i];
    if (unit == literalQuote) {
      literal = !literal;
      ++i;
    } else if (unit == u'\n') {
      // A frame in html mode ignores line feeds. Elsewhere a block tag swallows just one: after a
      // closed row, the first of two line feeds is dropped and the second breaks the line.
      if (!current().html && !afterBlock) insertLineBreak();
      afterBlock = false;
      ++i;
    } else if (unit == u'<' && !literal) {
      // A tag ends at ">". What has none, or another "<" before it, is one only if it has the name of one.
      const std::size_t end = std::min(findTagEnd(markup, i + 1), markup.size());
      const bool isEnded = end < markup.size() && markup[end] == u'>';
      // The test for an empty tag comes first because it also covers "<" as the last unit, where
      // markup[i + 1] would lie outside. In "a < b" the blank makes the "<" text; it alone is
      // added, and reading goes on behind it.
      if (end == i + 1 || isBlank(markup[i + 1]) || (!isEnded && !isTag(markup.substr(i + 1, end - i - 1)))) {
        addText(markup.substr(i, 1));
        afterBlock = false;
        ++i;
        continue;
      }
      const Common::WStringView source = markup.substr(i + 1, end - i - 1);
      i = end + 1;
      afterBlock = false;
      if (end == markup.size()) break;
      if (source.starts_with(u"tooltip") && !openTooltip) {
        // The body is stored as raw markup under the tooltip's name and adds nothing to the text.
        const std::size_t bodyEnd = markup.find(u"</tooltip", i);
        if (bodyEnd == markup.npos) {
          openTooltip = true;  // none of those that follow has an end either
        } else {
          out_.setTooltip(parseTag(source).get({u"name"}), FXWString(markup.substr(i, bodyEnd - i)));
          i = std::min(markup.find(u'>', bodyEnd), markup.size() - 1) + 1;
        }
        continue;
      }
      afterBlock = apply(source);
    } else if (const auto reference = readReference(markup.substr(i, 8))) {
      // A character from a reference goes straight into the text, so a "<" written that way can't
      // open a tag.
      addText({&reference->second, 1});
      afterBlock = false;
      i += reference->first;
    } else {
      // The search starts one unit further on: the unit at i is text even if it is an "&" that
      // begins no reference or a quoted "<", and so the loop always advances.
      std::size_t end = markup.find_first_of(u"<&\n\uF800", i + 1);
      if (end == markup.npos) end = markup.size();
      addText(markup.substr(i, end - i));
      afterBlock = false;
      i = end;
    }
  }
  // Inner frames go first, since closeFrame() also ends the links that began in them; what is left
  // in links_ after that began at the outermost level.
  tooDeep_ = 0;
  while (open_.size() > 1) closeFrame({});
  out_.frames[0].end = position();
  out_.frames[0].endFrame = static_cast<int>(out_.frames.size());
  while (!links_.empty()) closeLink({});
  for (const std::size_t anchor : anchors_) out_.anchors[anchor].end = position();
  while (openContext_ >= 0) endContext();
  // What holds nothing but blocks that are disabled can't be followed.
  for (std::size_t link = 0; link < out_.links.size(); ++link) {
    if (out_.links[link].hasFrames() && !isReachable_[link]) out_.links[link].enabled = false;
  }
  return std::move(out_);
}

void Reader::addText(Common::WStringView text) {
  markReachable(current(), style_.link);
  for (const char16_t unit : text) {
    if (unit == u'\r') continue;
    // Replaced one unit for one by a space. The placeholder must not come in as text, since
    // addPrimitive() puts one in for each object.
    const bool foreign = (unit < 0x20 && unit != u'\t' && unit != u'\n') || unit == 0x2028 || unit == 0x2029 ||
                         unit == FXQTextDocument::placeholder;
    out_.text += foreign ? u' ' : unit;
  }
}

void Reader::insertLineBreak() {
  // Turning the soft break of a context into a real one avoids two breaks in a row and keeps the
  // length, so positions noted before still hold.
  if (out_.text.ends_with(FXQTextDocument::softBreak)) {
    out_.text.back() = u'\n';
  } else {
    out_.text += u'\n';
  }
}

void Reader::addPrimitive(std::unique_ptr<FXQTextPrimitive> primitive) {
  // Takes ownership; null, for an object that couldn't be made, is ignored. The position is noted
  // before the placeholder is added and so is the index of that placeholder.
  if (!primitive) return;
  markReachable(current(), style_.link);
  out_.objects.push_back({position(), std::move(primitive)});
  out_.text += FXQTextDocument::placeholder;
}

void Reader::styleChanged() {
  // Runs are ordered by position, with one at most for a position. For "a", a b tag, an i tag and
  // "x", the b tag adds a run at 1 and the i tag rewrites it, since no text lies between: two runs
  // in total.
  auto& last = out_.styles.back();
  if (last.style == style_) return;
  if (last.position == position()) {
    last.style = style_;
  } else {
    out_.styles.push_back({position(), style_});
  }
}

bool Reader::isTag(Common::WStringView source) const {
  if (source.starts_with(u'/')) source.remove_prefix(1);
  return TagRule::find(parseTag(source).name) != nullptr;
}

/// Whether a line feed behind the tag means nothing.
bool Reader::apply(Common::WStringView source) {
  const bool closes = source.front() == u'/';
  const bool closesItself = !closes && source.back() == u'/';
  if (closes) source.remove_prefix(1);
  if (closesItself) source.remove_suffix(1);
  const Tag tag = parseTag(source);
  const TagRule* rule = TagRule::find(tag.name);
  if (!rule) return false;
  if (!closes) {
    style_.flags = (style_.flags & ~rule->clear) | rule->set;
    if (rule->begin) (this->*rule->begin)(tag);
  }
  if (closes || closesItself) {
    // Flags aren't counted: with two b tags open, the first end tag ends the bold for both.
    style_.flags &= ~rule->set;
    if (rule->end) (this->*rule->end)(tag);
  }
  styleChanged();
  return (rule->block & (closes || closesItself ? TagRule::afterEnd : TagRule::afterBegin)) != 0;
}

// Values

/// The name of a picture. "*" stands before that of a field: layouts that have such pictures know them by it.
FXWString Reader::source(const Tag& tag) const {
  const FXWString file = tag.getFirst({u"file", u"href", u"src"}), field = tag.getFirst({u"field"});
  return file.empty() && !field.empty() ? FXWString(u"*" + field) : file;
}

/// A name that no tooltip has changes nothing.
void Reader::setTooltip(const FXWString& text) {
  // The name is looked up among the tooltips read so far, so a definition further down isn't
  // found. Other text is stored as a new tooltip, and the style carries its index.
  if (text.starts_with(u"#")) {
    const auto found = out_.tooltipsByName.find(FXWString(text.substr(1)));
    if (found != out_.tooltipsByName.end()) style_.tooltip = found->second;
    return;
  }
  out_.tooltips.push_back(text);
  style_.tooltip = static_cast<int>(out_.tooltips.size()) - 1;
}

void Reader::applySize(const Tag& tag, Frame& frame) {
  // This pass is made for its effect on frame.unit; the values are thrown away. With width="50"
  // height="20px" it sets pixels first, so that the 50 is read as pixels too.
  for (const Attribute& attribute : tag.attributes) {  // the last unit holds for those before it as well
    if (std::ranges::find(lengthNames, Common::WStringView(attribute.name)) != std::end(lengthNames))
      MarkupAttributes::length(attribute.value, frame);
  }
  const FXWString width = tag.get({u"width", u"column_width"}), height = tag.get({u"height"});
  if (!width.empty()) frame.width = MarkupAttributes::length(width, frame);
  if (!height.empty()) frame.height = MarkupAttributes::length(height, frame);
  const auto span = [&tag](Common::WStringView key) { return std::clamp(number(tag.get({key})), 1, 255); };
  frame.colspan = span(u"colspan");
  frame.rowspan = span(u"rowspan");
  if (frame.kind == Frame::table) {
    const FXWString spacing = tag.get({u"column_pad", u"cellspacing"}), padding = tag.get({u"cellpadding"});
    if (!spacing.empty()) frame.spacing = MarkupAttributes::length(spacing, frame);
    if (!padding.empty()) frame.padding = MarkupAttributes::length(padding, frame);
    // Overwrites whatever unit was read: a cellpadding of "5%" ends as 5 in the unit of the block.
    frame.spacing.unit = frame.padding.unit = frame.usualUnit();
  }
  if (isOn(tag.get({u"constant_x"}))) frame.fixedX = true;
  if (isOn(tag.get({u"constant_y"}))) frame.fixedY = true;
  // A layer keeps its level above, even if it is fixed as well.
  if (frame.level == Frame::normal && (frame.fixedX || frame.fixedY)) frame.level = Frame::fixed;
  // Switched on here but not off: a block inside a disabled one, which inherits that in
  // openFrame(), can't enable itself again.
  if (!isEnabled(tag)) frame.disabled = true;
  if (isOff(tag.get({u"visible"})) || isOn(tag.get({u"hidden", u"hiddden"}))) frame.hidden = true;
  if (isOn(tag.get({u"make-visible"}))) {
    out_.lastVisible = static_cast<int>(open_.back());
    if (out_.firstVisible < 0) out_.firstVisible = out_.lastVisible;
  }
  if (const FXWString tip = tag.get({u"tooltip"}); !tip.empty()) setTooltip(tip);
  frame.tooltip = style_.tooltip;
}

// Blocks

Frame* Reader::openFrame(const Tag& tag, Frame::Kind kind) {
  // The outermost frame is in open_ as well, so 64 blocks fit inside each other. Deeper ones are
  // merely counted, which lets closeFrame() match their end tags without closing a frame that is
  // open; their text goes into the innermost open frame. Callers must test for null.
  if (open_.size() > deepestFrame) {
    ++tooDeep_;
    return nullptr;
  }
  const std::size_t parent = open_.back();
  Frame frame;
  frame.kind = kind;
  frame.parent = static_cast<int>(parent);
  frame.start = position();
  frame.outer = style_;
  frame.link = style_.link;
  frame.indent = style_.indent;
  frame.tooltip = style_.tooltip;
  // Valid only until push_back() below, which may move the frames; hence the new frame is filled
  // first and then moved in.
  const Frame& outer = out_.frames[parent];
  frame.html = outer.html;
  frame.disabled = outer.disabled;
  frame.textColor = outer.textColor;
  frame.hoverTextColor = outer.hoverTextColor;
  frame.level = kind == Frame::layer ? Frame::above : outer.level;
  frame.fixedX = outer.fixedX;
  frame.fixedY = outer.fixedY;
  // When the pointer is on the inner block alone. Over a gradient or a picture it would hide that.
  const bool isPlain = !outer.gradientColor && !outer.backImage.image;
  if (isPlain && outer.hoverBackColor != outer.backColor) frame.hoverBackColor = outer.hoverBackColor;
  // What a table says of spacing, padding and unit reaches its cells this way, from frame to
  // frame. Other kinds start with the defaults.
  if (kind == Frame::row || kind == Frame::column || kind == Frame::div) {
    frame.alignment = outer.alignment;
    frame.spacing = outer.spacing;
    frame.padding = outer.padding;
    frame.unit = outer.unit;
  }
  // The frame has taken the indent as its own, so the text inside starts without one.
  style_.indent = 0;
  style_.tabSize = 8;
  if (kind == Frame::table) {
    style_.textColor = style_.hoverTextColor = 0;
    style_.backColor = style_.hoverBackColor = 0;
  }

  const std::size_t index = out_.frames.size();
  out_.frames[parent].children.push_back(static_cast<int>(index));
  out_.frames.push_back(std::move(frame));
  open_.push_back(index);
  if (const FXWString id = tag.get({u"id"}); !id.empty()) out_.framesById[id] = static_cast<int>(index);
  // A class can change the style of the text inside as well, and attributes read by the caller
  // afterwards override it. The pointer holds until the next frame is opened.
  Frame& opened = out_.frames.back();
  attributes_.applyClass(tag, tag.get({u"class", u"style"}), style_, &opened);
  return &opened;
}

void Reader::closeFrame(const Tag&) {
  // The name in the end tag isn't compared: whichever block is innermost gets closed, and blocks
  // that were too deep are counted down first.
  if (tooDeep_ > 0) {
    --tooDeep_;
    return;
  }
  if (open_.size() == 1) return;
  Frame& frame = current();
  frame.end = position();
  frame.endFrame = static_cast<int>(out_.frames.size());
  if (frame.children.empty()) markReachable(frame, frame.link);
  while (!links_.empty() && links_.back().depth == open_.size()) closeLink({});
  // The links of this block are closed before this, while open_.size() still is their depth,
  // because restoreStyle() checks which links have ended.
  restoreStyle(frame.outer);
  open_.pop_back();
}

template <Frame::Kind kind>
void Reader::openBlock(const Tag& tag) {
  Frame* frame = openFrame(tag, kind);
  if (!frame) return;
  // openFrame() has applied the class, which may have copied the alignment of the text; a table
  // keeps only what its own attributes say.
  if (kind == Frame::table) frame->alignment = 0;
  applySize(tag, *frame);
  attributes_.apply(tag.attributes, style_, frame);
}

void Reader::openDiv(const Tag& tag) {
  openBlock<Frame::div>(tag);
  // The block wasn't opened, and current() is a frame around it that must stay as it is.
  if (tooDeep_ > 0) return;
  current().uniform = tag.getFirst({u"uniform_width", u"uniform-width"}) == u"true";
  current().stacked = tag.getFirst({u"vertical"}) == u"true";
  if (current().stacked) out_.hasColumns = true;
  current().lined = tag.getFirst({u"table"}) == u"true";
}

void Reader::openParagraph(const Tag& tag) {
  Frame* frame = openFrame(tag, Frame::paragraph);
  if (!frame) return;
  const std::uint32_t alignment = frame->alignment;
  attributes_.apply(tag.attributes, style_, frame);
  frame->alignment = alignment;  // only the text is aligned, not the tables in it
}

void Reader::closeParagraph(const Tag& tag) {
  // The gap must be set before closeFrame() takes the frame off the stack. The condition leaves
  // out the cases in which closeFrame() closes nothing.
  if (tooDeep_ == 0 && open_.size() > 1) current().gap = {2, out_.frames[current().parent].usualUnit()};
  closeFrame(tag);
}

void Reader::closePad(const Tag& tag) {
  if (tooDeep_ == 0 && open_.size() > 1) {
    const FXWString height = tag.get({u"height"});
    current().gap = height.empty() ? Length{1, current().usualUnit()} : MarkupAttributes::length(height, current());
  }
  closeFrame(tag);
}

void Reader::openSeparator(const Tag& tag) {
  Frame* frame = openFrame(tag, Frame::block);
  if (!frame) return;
  attributes_.apply(tag.attributes, style_, frame);
  frame->backColor = frame->hoverBackColor = 0;  // it is the line that has a colour
  const FXWString kind = tag.get({u"type", u"style"});
  const auto style = kind == u"gradient"        ? FXQTextLineStyle::gradient
                     : kind == u"cyclegradient" ? FXQTextLineStyle::doubleGradient
                     : kind == u"sunken"        ? FXQTextLineStyle::sunken
                                                : FXQTextLineStyle::plain;
  // The sign tells makeTextLine() the unit: "50%" is passed as 50, "200px" as -200, and a width of
  // 0 as 100. A sunken line has a height of 2 whatever the tag says.
  const Length width = MarkupAttributes::length(tag.get({u"width"}), *frame);
  const int height = std::clamp(number(tag.get({u"height"})), 1, 1000);
  addPrimitive(makeTextLine(width.value == 0                ? 100
                            : width.unit == Length::percent ? width.value
                                                            : -std::abs(width.value),
                            style == FXQTextLineStyle::sunken ? 2 : height, attributes_.firstColor(tag), style));
}

// Links and scopes

void Reader::openLink(const Tag& tag) {
  FXQTextLink link;
  link.start = position();
  link.end = -1;  // until its end is read
  link.firstFrame = link.endFrame = static_cast<int>(out_.frames.size());
  link.enabled = !isOff(tag.get({u"enabled"})) && !current().disabled;
  // The order of attributes matters: underline="0" in front of format="flat" is undone, since flat
  // turns the line on again.
  bool isUnderlined = true;
  for (const auto& [name, value] : tag.attributes) {  // the later one holds
    if (name == u"href" || name == u"verb" || name == u"url") {
      link.href = value;
    } else if ((name == u"format" || name == u"style") && (value == u"flat" || value == u"flatex")) {
      link.flat = value == u"flat";
      link.flatex = !link.flat;
      isUnderlined = link.flat;
    } else if (name == u"underline") {
      isUnderlined = isOn(value);
    } else if (name == u"font-decoration-hover") {
      isUnderlined = value == u"underline" || (isUnderlined && value != u"none");
    }
  }
  if (context_.layout) link.linkAction = context_.layout->verbTarget();
  links_.push_back({out_.links.size(), open_.size()});
  // beforeLinks_ and isReachable_ grow in step with out_.links, so one number serves for all
  // three. The style is saved before the link's own look goes into it.
  beforeLinks_.push_back(style_);
  isReachable_.push_back(false);

  if (isUnderlined) style_.flags |= Style::underline;
  // The colour is set first, then the class, then the tag's own attributes, so that the more
  // special overrides. A flat link keeps the colour of the text around it, unless these say
  // otherwise.
  if (!link.flat) {
    style_.textColor = style_.hoverTextColor =
        FXStockColor::follow(link.enabled ? FXCOLOR_LINK : FXCOLOR_DISABLED_TEXT);
  }
  attributes_.applyClass(tag, tag.get({u"class"}), style_, nullptr);
  attributes_.apply(tag.attributes, style_, nullptr);
  if (const FXWString tip = tag.get({u"tooltip"}); link.enabled && !tip.empty()) setTooltip(tip);
  style_.link = static_cast<int>(out_.links.size());
  out_.links.push_back(std::move(link));
}

void Reader::closeLink(const Tag&) {
  if (links_.empty()) return;
  const int number = static_cast<int>(links_.back().link);
  out_.links[number].end = position();
  out_.links[number].endFrame = static_cast<int>(out_.frames.size());
  links_.pop_back();
  leaveLink(number);
}

/// Gives the text the look that it had in front of a link.
void Reader::leaveLink(int link) {
  // Font, indent and tab size aren't put back: what a tag inside the link changed there stays in
  // force.
  const Style& before = beforeLinks_[link];
  style_.flags = before.flags;
  style_.textColor = before.textColor;
  style_.hoverTextColor = before.hoverTextColor;
  style_.backColor = before.backColor;
  style_.hoverBackColor = before.hoverBackColor;
  style_.link = before.link;
  style_.tooltip = before.tooltip;
}

/// Goes back to the style in front of a block or context. A link that it stood in may have ended inside.
void Reader::restoreStyle(const Style& before) {
  // If a block was opened inside a link and the link's end tag stood in the block, the saved style
  // still names that link. leaveLink() then goes back to the look in front of it, and the loop
  // repeats this for links around it that have ended too.
  style_ = before;
  while (style_.link >= 0 && out_.links[style_.link].end >= 0) leaveLink(style_.link);
}

void Reader::openAnchor(const Tag& tag) {
  anchors_.push_back(out_.anchors.size());
  out_.anchors.push_back({position(), position(), tag.getFirst({u"id", u"name"})});
}

void Reader::closeAnchor(const Tag&) {
  if (anchors_.empty()) return;
  out_.anchors[anchors_.back()].end = position();
  anchors_.pop_back();
}

/// What a context says is set off from its neighbours: a line may break there.
void Reader::openContext(const Tag& tag) {
  // The soft break goes in before the start is noted and, in closeContext(), after the end, so
  // neither belongs to the context.
  out_.text += FXQTextDocument::softBreak;
  FXQTextContext context;
  context.name = tag.get({u"id"});
  context.parent = openContext_;
  context.frame = static_cast<int>(open_.back());
  context.start = position();
  context.firstFrame = static_cast<int>(out_.frames.size());
  context.style = style_;
  const int number = static_cast<int>(out_.contexts.size());
  out_.contexts[openContext_].children.push_back(number);
  out_.contexts.push_back(std::move(context));
  openContext_ = number;
}

void Reader::closeContext(const Tag&) {
  if (openContext_ == 0) return;
  endContext();
  out_.text += FXQTextDocument::softBreak;
}

void Reader::endContext() {
  FXQTextContext& context = out_.contexts[openContext_];
  context.end = position();
  context.endFrame = static_cast<int>(out_.frames.size());
  // Whatever changed the style inside the context, even tags left open, ends with it.
  restoreStyle(context.style);
  openContext_ = context.parent;
}

// Style

void Reader::openFont(const Tag& tag) {
  if (const FXWString stock = tag.getFirst({u"stock"}); !stock.empty())
    style_.font = context_.app->registerStockFont(Common::toUtf8(stock));
  // A size counts only with a sign: "+12" is cut to 8 and "-9" to -4, while "12" is ignored.
  const FXWString size = tag.getFirst({u"size"});
  if (size.starts_with(u"-")) {
    style_.fontSize = std::clamp(number(size), smallestFont, 0);
  } else if (size.starts_with(u"+")) {
    style_.fontSize = std::clamp(number(size.substr(1)), 0, largestFont);
  }
}

void Reader::closeFont(const Tag&) {
  style_.font = -1;
  style_.fontSize = 0;
}

void Reader::openIndent(const Tag& tag) {
  const FXWString value = tag.get({u"value"});
  const int indent = std::clamp(number(value), 0, 10000);
  // The sign carries the unit: "20px" gives -20 and "3" gives 3.
  style_.indent = value.ends_with(u"x") ? -indent : indent;
}

void Reader::openTabPoint(const Tag& tag) {
  const FXWString value = tag.getFirst({u"value"});
  style_.tabSize = value.empty() ? 8 : std::clamp(MarkupAttributes::length(value, current()).value, 0, 1000);
}

void Reader::openHotKey(const Tag&) {
  style_.flags |= Style::underline;
  hotKeyStart_ = out_.text.size();
}

void Reader::closeHotKey(const Tag&) {
  style_.flags &= ~Style::underline;
  // Fails for a pair with nothing in between as well as for npos. Of a longer text the first unit
  // is the key, and a later pair replaces the key of an earlier one.
  if (hotKeyStart_ < out_.text.size())
    out_.hotKey = fxparsehotkey(Common::WString{fxHotKeyMark, out_.text[hotKeyStart_]});
}

void Reader::insertCatalogueText(const Tag& tag) {
  // Added as plain text, so tags in a catalogue entry aren't read. A null result adds nothing.
  if (const char16_t* text = lookupCatalogueText(Common::toUtf8(tag.getFirst({u"map"})).c_str())) addText(text);
}

void Reader::openTextColor(const Tag& tag) {
  style_.textColor = style_.hoverTextColor = attributes_.color(tag.getFirst({u"value", u"font-color", u"stock"}));
}

void Reader::setForeground(const Tag& tag) {
  // Colours the block, not the running style as textcolor does, so it has no end tag to undo it;
  // blocks opened inside later copy it. An empty colour changes nothing.
  const FXStockColor color = attributes_.firstColor(tag);
  if (color) current().textColor = current().hoverTextColor = color;
}

void Reader::setBackground(const Tag& tag) {
  const FXStockColor color =
      tag.name == u"background"
          ? attributes_.firstColor(tag)
          : attributes_.color(tag.getFirst({u"value", u"backcolor", u"bgcolor", u"bgcolor-gradient-1", u"stock"}));
  if (color) current().backColor = current().hoverBackColor = color;
}

void Reader::setBackImage(const Tag& tag) {
  // Renamed in a copy because applyAlignment() would take "align" and "valign" for the text, while
  // readPicture() takes the new names for the picture.
  std::vector<Attribute> attributes = tag.attributes;
  for (Attribute& attribute : attributes) {
    if (attribute.name == u"align" || attribute.name == u"halign") attribute.name = u"bgimage-align";
    if (attribute.name == u"valign") attribute.name = u"bgimage-valign";
  }
  attributes_.apply(attributes, style_, &current());
}

void Reader::setWatermark(const Tag& tag) {
  if (const FXImage* picture = attributes_.image(tag.getFirst({u"file", u"href", u"src"}))) out_.watermark = picture;
}

// Objects

void Reader::insertImage(const Tag& tag) {
  if (const FXImage* picture = attributes_.image(source(tag))) addPrimitive(makeTextImage(*picture));
}

void Reader::insertIcon(const Tag& tag) {
  const FXIcon* icon = attributes_.image(source(tag), true);
  if (!icon) return;
  // The field counts if no overlay is named. With neither, image() gets an empty name and returns
  // null, for an icon without an overlay.
  FXWString overlay = tag.getFirst({u"overlay"});
  if (const FXWString field = tag.getFirst({u"overlay-field"}); overlay.empty() && !field.empty())
    overlay = u"*" + field;
  addPrimitive(makeTextIcon(*icon, attributes_.image(overlay, true), isEnabled(tag)));
}

void Reader::insertAnimation(const Tag& tag) {
  const FXImage* picture = attributes_.image(source(tag));
  const int interval = number(tag.get({u"speed"}));
  // A speed of 0 or less shows nothing, not even a still picture; one from 1 to 19 is raised to
  // 20.
  if (!picture || interval <= 0) return;
  const auto length = [&](Common::WStringView name) {
    return MarkupAttributes::length(tag.get({name}), current()).value;
  };
  addPrimitive(
      makeTextAnimation(*picture, length(u"width"), length(u"height"), static_cast<unsigned>(std::max(interval, 20))));
}

void Reader::insertControl(const Tag& tag) {
  const FXWString kind = tag.getFirst({u"standard", u"class"});
  // Pushed before the early return, so that closeControl() finds an entry for this tag even when
  // no control was made.
  controlLinks_.push_back(false);
  if (!context_.window || (kind != u"checkbox" && kind != u"button")) return;
  const FXWString verb = tag.getFirst({u"verb"});
  const std::uint32_t options = (tag.getFirst({u"align", u"halign"}) == u"width" ? FXQTextPrimitive::fillsWidth : 0u) |
                                (tag.getFirst({u"valign"}) == u"height" ? FXQTextPrimitive::fillsHeight : 0u);
  const FXQTextControl control{kind == u"checkbox", options, tag.getFirst({u"title"})};
  // Without a verb the control is still made, bound to the verb "dummy", but no link is opened.
  addPrimitive(makeTextControl(context_.window, control, context_.verbs,
                               context_.verbId(verb.empty() ? "dummy" : Common::toUtf8(verb))));
  if (verb.empty()) return;
  // What is said up to the end tag does the same as the control.
  controlLinks_.back() = true;
  // Passing a tag of its own lets openLink() do the usual work; "flat" keeps the colour of the
  // text. The target that it took from the layout is removed again afterwards.
  openLink({tag.name, {{u"verb", verb}, {u"format", u"flat"}}});
  out_.links.back().linkAction = nullptr;
}

void Reader::closeControl(const Tag& tag) {
  if (controlLinks_.empty()) return;
  if (controlLinks_.back()) closeLink(tag);
  controlLinks_.pop_back();
}

}  // namespace

bool FXQTextFormat::isSimple() const {
  // A tag added to the table of rules isn't simple until its name stands here too.
  constexpr Common::WStringView simple[] = {u"text",  u"aml:text", u"left",   u"center",   u"right",       u"justify",
                                            u"width", u"center_y", u"nowrap", u"nobr",     u"\\n",         u"endl",
                                            u"br",    u"context",  u"tag",    u"icon-src", u"icon-overlay"};
  return std::ranges::find(simple, name) != std::end(simple);
}

// Null for an unknown name. The result points into the static table, so it stays valid and mustn't
// be deleted.
const FXQTextFormat* findMarkupTag(Common::WStringView name) { return TagRule::find(name); }

FXQTextDocument readMarkup(Common::WStringView markup, const FXQMarkupContext& context) {
  // Named styles live in the Reader and so don't outlast this text. The context is used by
  // reference during the call.
  return Reader(context).read(markup);
}
