/*
 * Holds the lines of a commit with a cursor, and scales their weights into shares of the progress
 * whenever a list is assigned.
 */
#include "operations/operation_text_list.h"

#include <algorithm>

#include "engine/command_codes.h"

namespace LuProcessor {

void OperationTextList::assign(std::vector<OperationTextLine> lines) {
  constexpr std::uint64_t fullShare = 1000;
  std::uint64_t total = 0;
  for (const OperationTextLine& line : lines) {
    if (line.kind != EngineCommand::setUserValue) total += line.weight;  // that one is the caller's own estimate
  }
  // Weights of 300000 and 100000 give a divisor of 400 and shares of 750 and 250. A total below
  // 2000 gives 1, which also avoids a division by 0.
  const std::uint64_t divisor = std::max<std::uint64_t>(total / fullShare, 1);
  for (OperationTextLine& line : lines) line.share = static_cast<std::uint32_t>(line.weight / divisor);
  lines_ = std::move(lines);
  cursor_ = 0;
}

void OperationTextList::seekOperationText(std::size_t position) { cursor_ = std::min(position, lines_.size()); }

std::uint32_t OperationTextList::shareBefore(std::size_t line) const {
  std::uint32_t share = 0;
  for (std::size_t i = 0; i < line; ++i) share += lines_[i].share;
  return share;
}

OperationTextList& operationTexts() {
  static OperationTextList list;
  return list;
}

}  // namespace LuProcessor
