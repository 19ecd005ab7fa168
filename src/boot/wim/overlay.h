// WimOverlay.dat: the list of the WIM archives in which the files of a WIMBoot volume really lie.
#pragma once

#include <array>
#include <boost/endian/buffers.hpp>
#include <vector>

#include "common/guid.h"
#include "platform/windows/directory.h"

namespace Wim {

inline constexpr const char16_t* overlayPath = u"/System Volume Information/WimOverlay.dat";

struct OverlayHeader {
  std::array<char, 4> magic;  // "WoCf"
  std::array<std::uint8_t, 8> unused1;
  boost::endian::little_uint32_buf_t entryCount;
  std::array<std::uint8_t, 8> unused2;
};
static_assert(sizeof(OverlayHeader) == 24);

/// They follow the header.
struct OverlayEntry {
  boost::endian::little_uint64_buf_t dataSource;  // the number by which pointer files name the archive
  boost::endian::little_uint32_buf_t dataOffset, dataLength;
  boost::endian::little_uint32_buf_t archiveKind;  // 0 or 1
  boost::endian::little_uint32_buf_t imageIndex;
  Common::Guid archiveGuid;
};
static_assert(sizeof(OverlayEntry) == 40);

/// Where an archive lies. Its path follows, in UTF-16 with a final NUL.
struct OverlayData {
  static constexpr std::uint32_t onGpt = 0, onMbr = 1;

  std::array<std::uint8_t, 8> unused1;
  boost::endian::little_uint32_buf_t length;
  std::array<std::uint8_t, 12> unused2;
  boost::endian::little_uint32_buf_t innerLength;  // 20 less
  std::array<std::uint8_t, 20> unused3;
  Common::Guid partition;  // on MBR disks it begins with the partition's start instead
  std::array<std::uint8_t, 4> unused4;
  boost::endian::little_uint32_buf_t tableKind;
  Common::Guid disk;  // on MBR disks it begins with the signature instead
  std::array<std::uint8_t, 16> unused5;
};
static_assert(sizeof(OverlayData) == 104);

struct RawOverlayEntry {
  OverlayEntry entry;
  OverlayData data;
  Common::WString path;
};

struct OverlayRecord {
  std::uint64_t dataSource = 0;
  Common::WString path;
  Common::Guid archiveGuid;
  bool isGpt = false;  // which of the next two lines counts
  std::uint32_t diskSignature = 0;
  std::uint64_t partitionStart = 0;  // in bytes
  Common::Guid diskGuid, partitionGuid;
};

// Each leaves its results alone when it fails.
[[nodiscard]] Common::Error openOverlayFile(rio_dir& directory, std::unique_ptr<ri_file>& file);
[[nodiscard]] Common::Error readOverlayHeader(ri_file& file, OverlayHeader& header);
[[nodiscard]] Common::Error readOverlayEntries(ri_file& file, const OverlayHeader& header,
                                               std::vector<RawOverlayEntry>& entries);
[[nodiscard]] Common::Error readOverlay(rio_dir& directory, OverlayHeader& header,
                                        std::vector<RawOverlayEntry>& entries);
[[nodiscard]] Common::Error loadOverlay(rio_dir& directory, std::vector<OverlayRecord>& records);

OverlayRecord toOverlayRecord(const RawOverlayEntry& raw);

}  // namespace Wim
