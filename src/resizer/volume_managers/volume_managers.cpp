/*
 * Recognises an LVM2 physical volume, an Oracle ASM disk or a Vinum drive by the marks near its
 * start. Each ReadSuperblock copies a fixed piece of the volume into memory and throws
 * InvalidFileSystem when the expected mark is absent. LVM takes its size from the header, whereas
 * the two others keep the fileSystemSize_ that was there before the call. The structs mirror the
 * bytes on disk, so their members must keep their order and width.
 */
#include "resizer/volume_managers/volume_managers.h"

#include <openssl/evp.h>
#include <zlib.h>

#include <boost/endian/buffers.hpp>

namespace resizer {

namespace {

using boost::endian::big_uint64_buf_t;
using boost::endian::little_uint32_buf_t;
using boost::endian::little_uint64_buf_t;

/// In the second 512 bytes of the volume, whatever the sector size.
struct LvmLabel {
  static constexpr std::uint64_t place = 512;

  std::array<char, 8> magic;
  little_uint64_buf_t ownSector;
  little_uint32_buf_t checksum;  // of all that follows, to the end of the 512 bytes
  little_uint32_buf_t volumeOffset;
  std::array<char, 8> type;
  std::array<std::byte, 480> rest;
};
static_assert(sizeof(LvmLabel) == 512);

struct LvmPhysicalVolume {
  std::array<char, 32> id;
  little_uint64_buf_t bytes;
};

// zlib inverts the register on entry and on return, so ~initial goes in and the result is inverted
// back. The sum covers 492 bytes, from volumeOffset at byte 20 to the end of the label.
bool hasValidChecksum(const LvmLabel& label) {
  constexpr std::uint32_t initial = 0xF597A6CF;
  const auto* covered = reinterpret_cast<const Bytef*>(&label.volumeOffset);
  const std::uint64_t crc = crc32(~initial, covered, sizeof label - offsetof(LvmLabel, volumeOffset));
  return static_cast<std::uint32_t>(~crc) == label.checksum.value();
}

/// A Vinum drive's header. Word is the width and byte order of its numbers.
template <class Word>
struct VinumHeader {
  static constexpr std::uint64_t place = 4096;

  std::array<char, 8> magic;
  Word configurationLength;
  std::array<char, 32> systemName, driveName;
  Word birthSeconds, birthMicroseconds, updateSeconds, updateMicroseconds;
  little_uint64_buf_t driveBytes;

  // The limit on the length tells the two old forms apart, as they share a magic. Read as 64 bits,
  // a 32-bit header lends the first four letters of systemName to the upper half of the length,
  // which then exceeds 0xFFFFFFFF.
  bool isValid() const {
    const std::uint64_t length = configurationLength.value();
    return length <= 0xFFFFFFFF && birthMicroseconds.value() < 1'000'000 && updateMicroseconds.value() < 1'000'000;
  }
};
using VinumCurrent = VinumHeader<big_uint64_buf_t>;
using VinumOld64 = VinumHeader<little_uint64_buf_t>;
using VinumOld32 = VinumHeader<little_uint32_buf_t>;
static_assert(sizeof(VinumCurrent) == 120 && sizeof(VinumOld64) == 120 && sizeof(VinumOld32) == 100);

}  // namespace

void LvmPvProcessor::ReadSuperblock() {
  const auto label = readStructure<LvmLabel>(LvmLabel::place);
  const std::uint64_t offset = label.volumeOffset.value();
  // The offset counts from the label's start and may be 472 at most (512 - 40), or the copy below
  // would run past the label.
  if (std::string_view(label.magic.data(), 8) != "LABELONE" || std::string_view(label.type.data(), 8) != "LVM2 001" ||
      offset > sizeof label - sizeof(LvmPhysicalVolume)) {
    throw InvalidFileSystem();
  }
  LvmPhysicalVolume volume;
  std::memcpy(&volume, reinterpret_cast<const std::byte*>(&label) + offset, sizeof volume);
  std::array<char, 16> id;
  std::copy_n(volume.id.begin(), id.size(), id.begin());
  setVolumeId(id);
  blockCount_ = fileSystemSize_ = volume.bytes.value() / sectorSize_;
  checkFileSystemFits();
  // Checked last, so the id and the size are already set when a damaged label is reported.
  if (!hasValidChecksum(label)) throw ErrorInSuperblock(ErrorCode::corruptStructure);
}

void OracleASMProcessor::ReadSuperblock() {
  const auto header = readStructure<std::array<char, 40>>(0);
  if (std::string_view(header.data() + 32, 8) != "ORCLDISK") throw InvalidFileSystem();
  blockCount_ = fileSystemSize_;
}

void VinumVmProcessor::ReadSuperblock() {
  using namespace std::string_view_literals;
  const auto bytes = readStructure<std::array<std::byte, sizeof(VinumCurrent)>>(VinumCurrent::place);
  // The sv suffix keeps the closing zero, which makes the magic eight characters long like the
  // field it is compared with.
  const bool known = read<VinumCurrent>(bytes, "VINUM-1\0"sv) || read<VinumOld64>(bytes, "IN VINO\0"sv) ||
                     read<VinumOld32>(bytes, "IN VINO\0"sv);
  if (!known) throw InvalidFileSystem();
  blockCount_ = fileSystemSize_;
}

template <class Header>
bool VinumVmProcessor::read(std::span<const std::byte> bytes, std::string_view magic) {
  Header header;
  std::memcpy(&header, bytes.data(), sizeof header);
  if (std::string_view(header.magic.data(), header.magic.size()) != magic || !header.isValid()) return false;
  std::u16string name;
  // Without the cast, a letter above 0x7F could be sign-extended into a wrong UTF-16 unit.
  for (const char c : header.driveName) name += static_cast<unsigned char>(c);
  setLabel(name.substr(0, name.find(u'\0')));
  std::array<std::uint8_t, 16> digest;  // Vinum gives its drives no number
  // The update times are hashed too, so the id changes whenever they do.
  EVP_Digest(&header, sizeof header, digest.data(), nullptr, EVP_md5(), nullptr);
  setVolumeId(digest);
  return true;
}

}  // namespace resizer
