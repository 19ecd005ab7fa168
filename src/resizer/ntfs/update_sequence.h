// Records, index blocks and log pages carry a mark at the end of every 512 bytes, which tells when one was written in
// part only. The bytes that the marks stand for are listed behind the header.
#pragma once

#include <span>

#include "resizer/ntfs/layout.h"

namespace resizer::Ntfs {

/// How all of them begin.
struct MultiSectorHeader {
  std::array<char, 4> magic;
  u16 fixupPlace, fixupCount;
};
static_assert(sizeof(MultiSectorHeader) == 8);

/// Entries of the list: the mark, and a word for every 512 bytes, whatever the size of a sector.
constexpr std::size_t FixupCount(std::size_t size) { return size / 512 + 1; }
/// Where the contents begin behind a header and its list.
constexpr std::size_t PlaceBehindFixups(std::size_t headerSize, std::size_t size) {
  return (headerSize + 2 * FixupCount(size) + 7) / 8 * 8;
}

/// After a read: puts the bytes back that the marks stand for. False when the list or a mark is wrong.
bool UnpatchRecord(std::span<std::byte> record, std::size_t headerSize);
enum class Mark { Next, Same };
/// Before a write: sets the mark. False, with nothing changed, when the header names no list that fits.
bool PatchRecord(std::span<std::byte> record, Mark mark = Mark::Next);

}  // namespace resizer::Ntfs
