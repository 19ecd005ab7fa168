/*
 * Works out how narrow each block can get and how wide it would be without wrapping. measureFrames
 * hands the document and its words to a Measurer, which goes through the blocks from last to
 * first, so that a block finds the widths of its children ready in the shared vector. Words, child
 * blocks, table columns and a fixed width each raise the result, and the largest demand wins.
 * Hidden blocks keep 0.
 */
#include "gui/text/text_measuring.h"

#include "gui/text/text_blocks.h"

namespace {

class Measurer : FXQTextBlocks {
 public:
  using FXQTextBlocks::FXQTextBlocks;

  std::vector<FXQTextWidths> measure() {
    std::vector<FXQTextWidths> widths(document_.frames.size());
    // Blocks stand behind those that they are in.
    for (int i = static_cast<int>(widths.size()) - 1; i >= 0; --i) {
      if (!frame(i).hidden) widths[i] = measureFrame(i, widths);
    }
    return widths;
  }

 private:
  FXQTextWidths measureFrame(int index, const std::vector<FXQTextWidths>& widths) const {
    FXQTextWidths out;
    const auto atLeast = [&out](FXQTextWidths size) {
      out.minimum = std::max(out.minimum, size.minimum);
      out.preferred = std::max(out.preferred, size.preferred);
    };
    const Frame::Kind kind = frame(index).kind;
    const bool isTable = frame(index).isTable();
    const bool flows = kind == Frame::div && !frame(index).stacked;
    int beside = 0;  // the blocks that a div puts beside each other
    const int widest = flows && frame(index).uniform ? widestOf(index, widths) : 0;
    walk(
        index,
        [&](int first, int end) {
          atLeast(measureWords(first, end));
          beside = 0;
        },
        [&](int child) {
          if (isTable || frame(child).hidden) return;
          const int indentation = indent(frame(child).indent);
          // In a div that flows, children of 50 and 30 ask for 80 together, or for 100 if uniform
          // makes both 50. Elsewhere each child stands alone, and words in between start a new
          // row.
          beside = (flows ? beside : 0) + std::max(widths[child].preferred, widest) + indentation;
          atLeast({widths[child].minimum + indentation, beside});
        });
    if (isTable) {
      const Table table = readTable(index, widths);
      FXQTextWidths size{table.overhead(), table.overhead()};
      int equalWidth = 0;
      if (hasEqualColumns(index, table)) {
        for (const Column& column : table.columns)
          equalWidth = std::max(equalWidth, column.hasWidth ? 0 : column.preferred);
      }
      for (const Column& column : table.columns) {
        size.minimum += column.minimum;
        // With equal columns, those without a width of their own take the largest preferred one
        // among them: 40, 60 and 20 ask for 180.
        size.preferred += column.hasWidth ? column.preferred : std::max(column.preferred, equalWidth);
      }
      atLeast(size);
      atLeast(table.text);
    }
    const FXQTextLength& width = frame(index).width;
    // A percentage depends on the room around the block, which isn't known yet.
    if (kind != Frame::column && width.unit != FXQTextLength::percent) {
      const int fixed = std::abs(words_.pixels(width, true));
      atLeast({fixed, fixed});
    }
    // A long unbreakable part may exceed what was preferred so far; preferred must not be below
    // minimum.
    out.preferred = std::max(out.preferred, out.minimum);
    return out;
  }

  FXQTextWidths measureWords(int first, int end) const {
    FXQTextWidths out;
    int run = 0;  // what can't be broken
    int x = -1, edge = -1;
    for (int i = first; i < end; ++i) {
      const Word& word = words_.words[i];
      if (x < 0) x = indentOf(styleOf(word));
      if (run == 0) run = indentOf(styleOf(word));  // every line may begin here
      if (word.has(Word::afterTab)) {
        // Where a block will stand isn't known: its first tab may take a whole step.
        if (edge < 0) edge = word.frame == 0 ? 0 : x;
        x = edge + tabStop(x - edge, word);
      }
      // Glued words add up: 20 glued to 15 needs 35. The blanks behind the last one don't count,
      // as they may hang over the edge.
      out.minimum = std::max(out.minimum, run + word.trimmedWidth);
      out.preferred = std::max(out.preferred, x + (word.object < 0 ? word.trimmedWidth : word.width));
      run = word.has(Word::glued) ? run + word.width : 0;
      x += word.width;
      if (word.has(Word::hardBreak)) {
        // The next word begins a new line, so -1 makes it take its indentation again.
        x = edge = -1;
        run = 0;
      }
    }
    return out;
  }
};

}  // namespace

std::vector<FXQTextWidths> measureFrames(const FXQTextDocument& document, const FXQTextWords& words) {
  return Measurer(document, words).measure();
}
