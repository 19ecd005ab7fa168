// The tables of queries.
#pragma once

#include <algorithm>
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
Answer lu_api_get_item(EngineState& state, std::uint32_t code);
/// What the caller gave for the operation in hand, and what came of it.
Answer answerFromOperation(EngineState& state, std::uint32_t code);
/// Whether the current partition is the one in its hands.
bool isInWork(const EngineState& state);
/// What is different for a partition that isn't there yet.
Answer answerFromNewPartition(const EngineState& state, std::uint32_t code);
/// How the holder lies to the borders of the alignment.
Answer answerFromAlignment(const EngineState& state, std::uint32_t code, const holder& item);
/// From the operation record under the cursor.
Answer answerFromReview(EngineState& state, std::uint32_t code);
Answer answerFromParameters(const PartitionParameters& parameters, std::uint32_t code);
/// What the current objects are called: by the system, and in texts that lead to them again.
Answer answerFromNames(EngineState& state, std::uint32_t code);

std::uint64_t answerQuery(EngineState& state, std::uint32_t code);

/// A row of a table: a code, and the lambda that finds the answer.
template <class... Arguments>
struct QueryRow {
  template <class Function>
  constexpr QueryRow(std::uint32_t of, Function)
      : code(of), answer([](Arguments... arguments) -> std::uint64_t { return Function{}(arguments...); }) {}

  std::uint32_t code;
  std::uint64_t (*answer)(Arguments...);
};

template <class Row, std::size_t size>
const Row* findRow(const Row (&rows)[size], std::uint32_t code) {
  const Row* row = std::ranges::find(rows, code, &Row::code);
  return row == std::end(rows) ? nullptr : row;
}

template <class Row, std::size_t size, class... Arguments>
Answer answerFromTable(const Row (&rows)[size], std::uint32_t code, Arguments&... arguments) {
  const Row* row = findRow(rows, code);
  return row ? Answer(row->answer(arguments...)) : std::nullopt;
}

template <class T>
std::uint64_t addressOf(const T* object) {
  return reinterpret_cast<std::uint64_t>(object);
}
/// The address of a text that stays as long as the program runs; 0 for an empty one.
std::uint64_t keepText(const Common::WString& text);
std::uint64_t keepText(const std::string& text);
