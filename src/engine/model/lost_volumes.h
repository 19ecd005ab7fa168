// What a search met in the free areas of a disk, and what follows from it for the tables that are written there.
#pragma once

#include <cstdint>

class stddisk;

struct LostVolume {
  enum Standing : std::uint8_t {
    certain,
    doubted,           // whole, but it may be a file in another one, or older than that
    overwritten,       // its folders are lost
    foreign,           // of a kind that isn't put back
    foreignWithoutEnd  // it tells no length: the count is as far as it can reach
  };

  std::uint64_t first = 0, count = 0;  // no count: a partition in the table, of which only the old table is told
  Standing standing = certain;
  std::uint64_t oldTable = 0;  // the sector of the one in front of it; 0: none
  bool isContested = false;    // a lost GPT or a foreign volume speaks for another in its place: only the user knows
  bool isChosen = false;       // to come back
  bool isLeftOut = false;      // by the user, who has chosen others

  std::uint64_t end() const { return first + count; }
  bool holds(std::uint64_t sector) const { return sector >= first && sector < end(); }
  bool isForeign() const { return standing >= foreign; }
};

/// Whether the sector is nobody's, so that it can take the table of the logical partition at start. A find that the
/// partition begins in has lost against it. What else lies there gives way only to an old table, and only if the user
/// wants this partition back in spite of a doubt, or does without what lies there, or a partition has overwritten it.
/// With 0 for the start, nothing that was found gives way.
bool mayHoldTable(const stddisk& disk, std::uint64_t sector, std::uint64_t start);
/// Where the next one begins that is whole or foreign, from the sector on; past the disk's end when none does.
std::uint64_t nextLostVolume(const stddisk& disk, std::uint64_t from);
/// Whether a find that begins there may be part of something else, so that none of its bytes may change.
bool isDoubted(const stddisk& disk, std::uint64_t start);

/// Whether tables that the disk doesn't hold yet go over bytes that are neither zeros nor remains of a table. Reads
/// them. A sector 0 that can't be read doesn't count: the layout's state tells of it.
bool replacesForeignBytes(stddisk& disk);
