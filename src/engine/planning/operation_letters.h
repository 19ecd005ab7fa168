// Drive letters of partitions that are still planned, on computers that have letters.
#pragma once

#include <cstdint>

#include "common/error.h"

class holder;
class lu_computer;
struct EngineState;
struct LetterWish;

/// The letter that a partition of the type gets, or noLetter. A hidden one gets none unless one is given.
std::uint8_t chooseLetter(const lu_computer& computer, const LetterWish& wish, std::uint8_t mbrType,
                          std::uint32_t hiddenValue);

/// Direct: the system changes it, too, unless its computer has no letters.
[[nodiscard]] Common::Error giveLetter(holder& partition, std::uint8_t letter, bool direct);

/// Gives the current partition the letter that its type, its hiding and the caller's wish demand now. A commit gives it
/// the one that the replay came to. With a new entry, type and hiding decide again whether it gets any.
void assignPendingDriveLetter(EngineState& state, bool hasNewEntry = false);
