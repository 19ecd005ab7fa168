/*
 * Cuts a document's text into words and measures them. build() walks the tree of frames in the
 * order of the text; for the stretches between child frames ICU gives the places to break and the
 * writing directions. The counters for style and object only move forward during that walk, so
 * frames, styles and objects must be sorted by position. measure() has to run after build() and
 * before rangeWidth(), as it fills the list of fonts, and it sets the units that pixels() uses.
 */
#include "gui/text/text_words.h"

#include <unicode/brkiter.h>
#include <unicode/ubidi.h>
#include <unicode/uchar.h>
#include <unicode/utf16.h>

#include <algorithm>
#include <unordered_map>

#include "platform/toolkit/fx_app.h"
#include "platform/toolkit/fx_font.h"

namespace {

// Caps a single width so that sums of many stay within an int: 127 of them still fit.
constexpr int largestWidth = 1 << 24;
// Labels of 255 letters without a blank would make windows wider than the screen. "PARTUUID=" and a GUID stay whole:
// who copies them into /etc/fstab may take a break for a blank.
constexpr int longestWord = 48;

/// What stays with the character before it.
bool goesOn(char16_t unit) {
  return unit == u' ' || U16_IS_TRAIL(unit) || u_getCombiningClass(unit) != 0 || unit == 0x200D;
}

/// What ends a word without being seen: places where the line may break, and marks of the catalogue.
bool isUnseen(char16_t unit) {
  return unit == FXQTextDocument::softBreak || unit == 0x200B || (unit >= 0xF801 && unit <= 0xF808);
}

// A quick test on single units that may say yes too often; that costs only a run of ICU, which
// then finds the levels itself.
bool mayBeRightToLeft(Common::WStringView text) {
  return std::ranges::any_of(text, [](char16_t unit) {
    return (unit >= 0x590 && unit < 0x900) || (unit >= 0xD802 && unit <= 0xD83B) || unit >= 0xFB1D ||
           (unit >= 0x200E && unit <= 0x202E) || (unit >= 0x2066 && unit <= 0x2069);
  });
}

/// The direction of every unit; empty when all of them run from left to right.
std::vector<UBiDiLevel> directionLevels(Common::WStringView text) {
  if (!mayBeRightToLeft(text)) return {};
  std::vector<UBiDiLevel> out(text.size());
  const std::unique_ptr<UBiDi, void (*)(UBiDi*)> bidi(ubidi_open(), ubidi_close);
  // Line by line: ICU mixes up the brackets of a paragraph with those of the one before.
  for (std::size_t start = 0; start < text.size();) {
    // Takes the line with its newline. In "ab\ncd" the first line ends at 3; for the second no
    // newline is found, so the last index plus 1, which is 5, becomes the end.
    const std::size_t end = std::min(text.find(u'\n', start), text.size() - 1) + 1;
    const Common::WStringView line = text.substr(start, end - start);
    UErrorCode status = U_ZERO_ERROR;
    if (mayBeRightToLeft(line)) {
      ubidi_setPara(bidi.get(), line.data(), static_cast<std::int32_t>(line.size()), UBIDI_DEFAULT_LTR, nullptr,
                    &status);
      const UBiDiLevel* levels = ubidi_getLevels(bidi.get(), &status);
      if (U_SUCCESS(status) && levels)
        std::copy_n(levels, line.size(), out.begin() + static_cast<std::ptrdiff_t>(start));
    }
    start = end;
  }
  return out;
}

}  // namespace

void FXQTextWords::build(FXQTextDocument& document) {
  words.clear();
  pending_ = 0;
  style_ = object_ = 0;
  buildFrame(document, 0);
}

void FXQTextWords::buildFrame(FXQTextDocument& document, int index) {
  const auto& children = document.frames[index].children;
  const FXQTextFrame::Kind kind = document.frames[index].kind;
  const auto border = [&] {
    // A new block outranks a new cell: a column that opens a row keeps the row's newBlock. The
    // flag waits in pending_ until a word takes it, so an empty frame passes it on.
    if (pending_ != FXQTextWord::newBlock) {
      pending_ = kind == FXQTextFrame::column ? FXQTextWord::newCell : FXQTextWord::newBlock;
    }
  };
  if (index > 0) border();
  document.frames[index].firstWord = static_cast<int>(words.size());
  int position = document.frames[index].start;
  for (const int child : children) {
    buildRange(document, index, position, document.frames[child].start);
    buildFrame(document, child);
    position = document.frames[child].end;
  }
  buildRange(document, index, position, document.frames[index].end);
  document.frames[index].endWord = static_cast<int>(words.size());
  if (index > 0) border();
}

void FXQTextWords::buildRange(const FXQTextDocument& document, int frame, int start, int end) {
  icu::BreakIterator* const breaks = FXApp::instance() ? FXApp::instance()->getLineBreakIterator() : nullptr;
  if (start >= end || !breaks) return;
  const Common::WStringView range = Common::WStringView(document.text).substr(start, end - start);
  const icu::UnicodeString shared(false, range.data(), static_cast<std::int32_t>(range.size()));
  if (std::ranges::all_of(range, [](char16_t unit) { return unit == FXQTextDocument::softBreak; })) return;
  breaks->setText(shared);
  const std::vector<UBiDiLevel> levels = directionLevels(range);
  const auto levelAt = [&](int at) { return levels.empty() ? UBiDiLevel(0) : levels[at - start]; };
  const auto& styles = document.styles;

  std::uint16_t carried = 0;  // afterTab, for the word behind a tab
  int at = start;
  // A line may break after a hyphen, but not within "UUID=" and its value.
  const auto breakBehind = [&] {
    // In "UUID=1a-2b" the break behind "1a-" is passed over, since an equals sign stands between
    // the start of the word and the hyphen.
    int found = start + breaks->next();
    while (found < end && document.text[found - 1] == u'-' &&
           Common::WStringView(document.text).substr(at, found - at).find(u'=') != Common::WStringView::npos)
      found = start + breaks->next();
    return found;
  };
  int next = breakBehind();
  while (at < end) {
    while (style_ + 1 < styles.size() && styles[style_ + 1].position <= at) ++style_;
    while (next <= at && next < end) next = breakBehind();
    // A word ends where the line may break, and where style, direction or kind of the letters change.
    int stop = std::min(next, end);
    if (style_ + 1 < styles.size()) stop = std::min(stop, styles[style_ + 1].position);
    FXQTextWord word;
    word.start = at;
    word.style = static_cast<int>(style_);
    word.frame = frame;
    word.level = levelAt(at);
    word.flags = static_cast<std::uint16_t>(carried | pending_);
    carried = pending_ = 0;

    int last = at;  // behind the letters, before what ends the word
    // A word that reaches longestWord units ends there unless the next unit belongs to the
    // character before it. So 60 letters become words of 48 and 12, while a surrogate pair or a
    // combining accent is not torn apart.
    while (last < stop && document.text[last] != u'\t' && document.text[last] != u'\n' &&
           document.text[last] != FXQTextDocument::placeholder && levelAt(last) == word.level &&
           (last - at < longestWord || goesOn(document.text[last])))
      ++last;
    int behind = last;
    const bool isLong = last - at >= longestWord;
    bool isPart = behind < next;  // the word goes on
    if (last < stop) {
      const char16_t unit = document.text[last];
      if (unit == u'\n') {
        word.flags |= FXQTextWord::hardBreak;
        ++behind;
        isPart = false;
      } else if (unit == u'\t') {
        carried = FXQTextWord::afterTab;
        ++behind;
        isPart = false;
      } else if (unit == FXQTextDocument::placeholder) {
        // Behind letters the placeholder just ends the word, and the next turn meets it again at
        // its start, as a word of its own.
        if (last == at) {  // an object is a word of its own
          while (object_ < document.objects.size() && document.objects[object_].position < last) ++object_;
          if (object_ < document.objects.size() && document.objects[object_].position == last) {
            word.object = static_cast<int>(object_);
            if (document.objects[object_].primitive->isBlock()) {
              word.flags |= FXQTextWord::hardBreak;
              // The word before a block object ends its line, so that the object starts on a fresh
              // one.
              if (!words.empty() && words.back().frame == frame) words.back().flags |= FXQTextWord::hardBreak;
            }
          }
          ++last;
          ++behind;
        }
        isPart = false;
      }
    }
    // Soft breaks and marks at the end are left out of the word, yet the next one starts behind
    // them, as behind still counts them. What remains may be empty and still carries its flags.
    if (word.object < 0) {
      while (last > at && isUnseen(document.text[last - 1])) --last;
    }
    word.end = last;
    word.trimmedEnd = last;
    while (word.trimmedEnd > word.start && document.text[word.trimmedEnd - 1] == u' ') --word.trimmedEnd;
    if (word.trimmedEnd < word.end) word.flags |= FXQTextWord::blank;
    // Something other than a place to break ended the word. A change of style inside "foobar"
    // glues "foo" to "bar"; a piece of an overlong word is marked as cut instead.
    if (isPart) word.flags |= isLong ? FXQTextWord::cut : FXQTextWord::glued;
    if (styles[style_].style.flags & FXQTextStyle::noWrap) word.flags |= FXQTextWord::glued;
    words.push_back(word);
    at = behind;
  }
}

void FXQTextWords::measure(const FXQTextDocument& document, const FontOf& fontOf) {
  const FXFont* normal = fontOf({});
  xWidthUnit = std::max(normal->getTextWidth(u"x"), 1);
  heightUnit = std::max(normal->getFontHeight() / 3, 1);

  fonts.clear();
  for (const auto& start : document.styles) fonts.push_back(fontOf(start.style));
  // Texts repeat their words, and measuring one is slow.
  std::unordered_map<const FXFont*, std::unordered_map<Common::WStringView, int>> known;
  const Common::WStringView text = document.text;
  const FXFont* font = nullptr;
  std::unordered_map<Common::WStringView, int>* widths = nullptr;
  const auto widthOf = [&](int from, int to) {
    if (from >= to) return 0;
    const auto [entry, isNew] = widths->try_emplace(text.substr(from, to - from), 0);
    if (isNew) entry->second = std::min(font->getTextWidth(entry->first), largestWidth);
    return entry->second;
  };
  for (FXQTextWord& word : words) {
    if (fonts[word.style] != font) {
      font = fonts[word.style];
      widths = &known[font];
    }
    if (word.object >= 0) {
      // For an object the two widths mean something else: the most that it would like and the
      // least that it needs.
      word.width = document.objects[word.object].primitive->maxWidth();
      word.trimmedWidth = document.objects[word.object].primitive->minWidth();
      continue;
    }
    word.trimmedWidth = widthOf(word.start, word.trimmedEnd);
    // Blanks are measured apart, so a word with a blank behind it and the same word without one
    // share the entry for their letters.
    word.width = word.trimmedWidth + widthOf(word.trimmedEnd, word.end);
  }
}

// Neither capped nor kept, unlike the widths from measure(). An object can't be divided, so any
// part of it that isn't empty has its full width.
int FXQTextWords::rangeWidth(const FXQTextDocument& document, const FXQTextWord& word, int from, int to) const {
  if (from >= to) return 0;
  if (word.object >= 0) return word.width;
  return fonts[word.style]->getTextWidth(Common::WStringView(document.text).substr(from, to - from));
}

int FXQTextWords::pixels(const FXQTextLength& length, bool across, int whole) const {
  // Worked out in 64 bits and limited at the end. 50 percent of 300 give 150; a length of 3 in
  // font units, with an "x" of 7 pixels, gives 21 across.
  std::int64_t out = length.value;
  if (length.unit == FXQTextLength::percent) out = out * whole / 100;
  if (length.unit == FXQTextLength::font) out *= across ? xWidthUnit : heightUnit;
  return static_cast<int>(std::clamp<std::int64_t>(out, -largestWidth, largestWidth));
}
