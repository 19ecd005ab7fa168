// The tables of queries.
#pragma once

#include <cstdint>
#include <optional>

#include "common/text.h"
#include "resizer/partition_info.h"

class holder;
class lu_computer;
class stddisk;
struct EngineState;

/// Nothing, when the table doesn't have the code. What a query needs and doesn't find is left as the last error.
using Answer = std::optional<std::uint64_t>;

Answer answerFromState(EngineState& state, std::uint32_t code);
Answer answerFromComputer(EngineState& state, std::uint32_t code);
Answer answerFromDisk(EngineState& state, std::uint32_t code);
/// From the current holder, or from the operation in hand when there is none.
Answer answerFromHolder(EngineState& state, std::uint32_t code);
/// From the operation record under the cursor.
Answer answerFromReview(EngineState& state, std::uint32_t code);
Answer answerFromParameters(const PartitionParameters& parameters, std::uint32_t code);

std::uint64_t answerQuery(EngineState& state, std::uint32_t code);

/// Answers the row's function for the arguments.
template <class Row, std::size_t size, class... Arguments>
Answer answerFromTable(const Row (&rows)[size], std::uint32_t code, Arguments&... arguments) {
  for (const Row& row : rows) {
    if (row.code == code) return row.answer(arguments...);
  }
  return std::nullopt;
}

template <class T>
std::uint64_t addressOf(const T* object) {
  return reinterpret_cast<std::uint64_t>(object);
}
/// The address of a text that stays as long as the program runs; 0 for an empty one.
std::uint64_t keepText(const Common::WString& text);
