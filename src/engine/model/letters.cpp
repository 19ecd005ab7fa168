/*
 * Keeps each computer's masks of free drive letters and the orders of disks in which letters are
 * given. Letters are taken and returned by flipping bits in workingFreeLetters; commitLetterMasks
 * makes that mask the saved one, and resetLetterMasks falls back to it. Of the disk lists, the one
 * from listBiosDisks has to be there first, since both fuller lists begin with a copy of it.
 */
#include "engine/model/letters.h"

#include <algorithm>

#include "engine/model/computer.h"
#include "engine/model/model.h"

// Two flips of one letter cancel out, so whoever takes or returns a letter has to do it exactly
// once.
static void flipLetter(lu_computer* computer, std::uint8_t letter) {
  if (computer && computer->capability & managesLetters && isDriveLetter(letter)) {
    computer->workingFreeLetters ^= letterBit(letter);
  }
}

std::uint8_t findFreeLetter(const lu_computer& computer, std::uint8_t wanted, bool takesAnother) {
  const auto isFree = [&](std::uint8_t letter) { return (computer.workingFreeLetters & letterBit(letter)) != 0; };
  if (isDriveLetter(wanted) && isFree(wanted)) return wanted;
  // A and B are given only when wanted; the search starts at C.
  for (std::uint8_t letter = 'C'; takesAnother && letter <= 'Z'; ++letter) {
    if (isFree(letter)) return letter;
  }
  return noLetter;
}

void returnHolderLetter(const holder& item) { flipLetter(getHolderComputer(&item), item.getLiveLetter()); }

void toggleReservedLetter(std::uint8_t& letter, std::uint32_t& computer) {
  // The flip needs both values, so they are cleared after it.
  flipLetter(findComputerByNumber(computer), letter);
  letter = 0;
  computer = 0;
}

void resetLetterMasks() {
  for (lu_computer* computer = nextComputer(nullptr); computer; computer = nextComputer(computer)) {
    computer->workingFreeLetters = computer->savedFreeLetters;
  }
}

void commitLetterMasks() {
  for (lu_computer* computer = nextComputer(nullptr); computer; computer = nextComputer(computer)) {
    computer->savedFreeLetters = computer->workingFreeLetters;
  }
}

bool diskOrderLess(const stddisk& a, const stddisk& b) {
  const auto rank = [](std::uint32_t type) {
    switch (type) {
      case 1:
        return 0;
      case 3:
        return 1;
      case 8:
        return 2;
      case 4:
        return 3;
      case 7:
        return 4;
      default:
        return 5;
    }
  };
  const auto place = [&](const DiskInterface& at) { return std::tuple(rank(at.type), at.host, at.bus, at.target); };
  // True for equal places, too, so a disk goes in front of an equal one already in the list. As
  // this is no strict order, std::sort can't use it.
  return place(a.interface) <= place(b.interface);
}

void listBiosDisks(DiskRefList& list, const lu_computer& computer) {
  for (stddisk* disk = computer.firstDisk; disk; disk = disk->next) {
    if (!disk->open || !disk->bios().isBiosDisk) continue;
    // Only a greater number stops the search, so disks with equal numbers stay in the computer's
    // order.
    const auto position =
        std::ranges::find_if(list, [&](const stddisk* other) { return other->bios().number > disk->bios().number; });
    list.insert(position, disk);
  }
}

template <class Place>
static void addOtherDisks(DiskRefList& list, const lu_computer& computer, Place place) {
  for (stddisk* disk = computer.firstDisk; disk; disk = disk->next) {
    if (disk->open && !disk->bios().isBiosDisk) list.insert(place(*disk), disk);
  }
}

void listDisksBiosFirst(DiskRefList& list, const lu_computer& computer, const DiskRefList& biosDisks) {
  list = biosDisks;
  addOtherDisks(list, computer, [&](const stddisk& disk) {
    // Disks with a BIOS number are passed over, so they all stay in front.
    return std::ranges::find_if(
        list, [&](const stddisk* other) { return !other->bios().isBiosDisk && diskOrderLess(disk, *other); });
  });
}

void listDisksBiosThenOthers(DiskRefList& list, const lu_computer& computer, const DiskRefList& biosDisks) {
  list = biosDisks;
  addOtherDisks(list, computer, [&](const stddisk&) { return list.end(); });
}

static SingleOsLetterSetter* singleOsLetterSetter = nullptr;
void setSingleOsLetterSetter(SingleOsLetterSetter* setter) { singleOsLetterSetter = setter; }
SingleOsLetterSetter* getSingleOsLetterSetter() { return singleOsLetterSetter; }
