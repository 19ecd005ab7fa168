// Drive letters as old systems would give them, and the computer's free ones.
#pragma once

#include <cstdint>
#include <list>

#include "common/error.h"

class holder;
class lu_computer;
class stddisk;

using DiskRefList = std::list<stddisk*>;

constexpr bool isDriveLetter(std::uint8_t letter) { return letter >= 'A' && letter <= 'Z'; }

/// In a computer's masks of free letters.
constexpr std::uint32_t letterBit(std::uint8_t letter) { return 1u << ((letter - 'C') & 31); }
/// The letter if nobody has it, or else the first free one from C on, if another serves; noLetter without one.
std::uint8_t findFreeLetter(const lu_computer& computer, std::uint8_t wanted, bool takesAnother);

/// Flips the bit of the holder's live letter in its computer's mask.
void returnHolderLetter(const holder& item);
/// Flips the letter's bit in the computer's mask and clears both.
void toggleReservedLetter(std::uint8_t& letter, std::uint32_t& computer);
/// Every computer's mask goes back to the saved one.
void resetLetterMasks();
void commitLetterMasks();

bool diskOrderLess(const stddisk& a, const stddisk& b);
void listBiosDisks(DiskRefList& list, const lu_computer& computer);
/// The given disks, then those without a BIOS number in disk order.
void listDisksBiosFirst(DiskRefList& list, const lu_computer& computer, const DiskRefList& biosDisks);
/// The same in the computer's order.
void listDisksBiosThenOthers(DiskRefList& list, const lu_computer& computer, const DiskRefList& biosDisks);

/// Letter sets 1, 2, 3, 4, 6 and 7; the walk over the disks gives 0 and 5.
void assignEmulatedLetterSets(lu_computer& computer, const DiskRefList& biosDisks);

/// Finds the letters that the one system on a computer gives its partitions. Kept for whoever asks; the model doesn't.
class SingleOsLetterSetter {
 public:
  virtual ~SingleOsLetterSetter() = default;
  /// Clears the bits of that system's letters; bit 0 is C.
  virtual void removeUsedLetters(std::uint32_t& freeLetters) const = 0;
  /// Fails unless the computer has exactly one system. What an earlier call found stays then.
  [[nodiscard]] virtual Common::Error Init(const lu_computer& computer) = 0;
  [[nodiscard]] virtual Common::Error getLetterForHolder(const holder& partition, std::uint8_t& letter) const = 0;
};
void setSingleOsLetterSetter(SingleOsLetterSetter* setter);
SingleOsLetterSetter* getSingleOsLetterSetter();
