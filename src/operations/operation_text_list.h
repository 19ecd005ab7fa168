// What will be done, a text for each operation, and how far it has come.
#pragma once

#include <cstdint>
#include <vector>

#include "processor/string.h"

namespace LuProcessor {

struct OperationTextLine {
  Processor::String line;    // all of it, for the summary and the progress. Mark-up
  Processor::String title;   // what is done. Plain text, as is the detail
  Processor::String detail;  // to what
  std::uint32_t kind = 0;    // the engine's operation code
  std::uint64_t weight = 1;  // the time it takes, compared with others
  std::uint32_t share = 0;   // of the overall progress; set by the list
};

/// The line, or the title alone.
inline const Processor::String& operationLineText(const OperationTextLine& line, bool title = false) {
  return title ? line.title : line.line;
}

/// The operations in their order. The cursor stands at the one that is running, or before the first.
class OperationTextList {
 public:
  void assign(std::vector<OperationTextLine> lines);
  void clearOperationTexts() { assign({}); }

  const std::vector<OperationTextLine>& lines() const { return lines_; }
  /// About 1000, however many operations there are.
  std::uint32_t totalShare() const { return shareBefore(lines_.size()); }

  void nextOperationText() { seekOperationText(cursor_ + 1); }
  /// 1 is the first; 0 stands before it. The last stays current.
  void seekOperationText(std::size_t position);
  std::size_t cursorIndex() const { return cursor_; }
  /// Null before the first.
  const OperationTextLine* current() const { return cursor_ ? &lines_[cursor_ - 1] : nullptr; }
  // What it says; nothing before the first
  Processor::String currentOperationLine() const { return currentText(&OperationTextLine::line); }
  Processor::String currentOperationTitle() const { return currentText(&OperationTextLine::title); }
  Processor::String currentOperationDetail() const { return currentText(&OperationTextLine::detail); }
  std::uint32_t currentOperationKind() const { return cursor_ ? current()->kind : 0; }
  /// What the operations before the current one make of the overall progress.
  std::uint32_t shareDone() const { return cursor_ ? shareBefore(cursor_ - 1) : 0; }

 private:
  std::uint32_t shareBefore(std::size_t line) const;
  Processor::String currentText(Processor::String OperationTextLine::*text) const {
    return cursor_ ? current()->*text : Processor::String();
  }

  std::vector<OperationTextLine> lines_;
  std::size_t cursor_ = 0;
};

/// The list of the commit that is prepared or running. It belongs to the engine's thread.
OperationTextList& operationTexts();

}  // namespace LuProcessor
