// The two records that tie the loader's image file to its disk: the header of the image, and the fields that are
// patched into its boot sector.
#pragma once

#include <array>
#include <boost/endian/buffers.hpp>
#include <cstddef>
#include <span>

#include "common/file_object.h"

namespace LoaderActivator {

using le16 = boost::endian::little_uint16_buf_t;
using le32 = boost::endian::little_uint32_buf_t;

inline constexpr std::size_t bootSectorSize = 512;

/// At the start of the image. Its bytes add up to 0.
struct ActivatorHeader {
  std::array<std::uint8_t, 8> magic;
  std::uint8_t reserved;
  le32 sectorSize;
  le32 blockSize;        // of the image's file system: its clusters
  le32 fileAreaOffset;   // all offsets count bytes of the image
  le32 fileAreaLength;   // whole blocks, with the loader's files
  le32 stageAreaOffset;  // what the boot sector loads, sector by sector
  le32 stageAreaLength;
  le32 counted;

  void init();
  /// From the file's position. What fails is the file's error.
  void read(ri_file& file);
  bool isValid() const;
  /// The stage area comes behind the last copy of the files.
  bool hasTwoFileAreas() const;
};
static_assert(sizeof(ActivatorHeader) == 37);

/// Where the boot code finds the area descriptors and stage lists: a sector of the disk for each copy, 0 for none. A
/// second copy of the whole area exists only when all words are set.
struct PatchArea {
  std::array<le32, 15> furtherDescriptors;
  std::array<le32, 3> furtherStageLists;
  le32 firstDescriptor;
  le32 firstStageList;
  le16 heads;
  le16 sectorsPerTrack;
};
static_assert(sizeof(PatchArea) == 84);

/// A copy's place: c from 0 to 7, h 0 or 1.
struct Slot {
  unsigned c = 0, h = 0;
  bool operator==(const Slot&) const = default;
};

/// The sector of a descriptor, and that of a stage list, whose c is 0 or 1.
le32& patchWord(PatchArea& area, Slot slot);
const le32& patchWord(const PatchArea& area, Slot slot);
le32& stageWord(PatchArea& area, Slot slot);
bool allPatchCopiesSet(const PatchArea& area);
/// Among the descriptors. False when none has that sector.
bool findPatchSlot(const PatchArea& area, std::uint32_t sector, Slot& slot);

/// Copies our own boot sector into the buffer, if there is one. Answers where the word of the first descriptor lies in
/// it or, without a buffer, in a sector whose jump goes that far. Throws ActivationError::invalidBootSector.
std::uint32_t bootSectorTemplate(std::byte* sectorOrNull, std::uint8_t jump = 0);
/// The patch area in a boot sector of 512 bytes, by the jump in its second byte.
std::span<std::byte, sizeof(PatchArea)> patchAreaIn(std::span<std::byte> bootSector);

}  // namespace LoaderActivator
