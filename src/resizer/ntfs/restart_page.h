// What Windows leaves on a volume that it isn't done with: the restart pages of its log, and a sleeping system.
#pragma once

#include <functional>
#include <vector>

#include "common/byte_view.h"
#include "resizer/ntfs/layout.h"

namespace resizer::Ntfs {

struct RestartHeader {
  std::array<char, 4> magic;  // "RSTR", or "CHKD" after a check
  u16 fixupPlace, fixupCount;
  u64 checkLsn;
  u32 systemPageSize, logPageSize;
  u16 areaPlace;
  u16 minorVersion, majorVersion;
};
static_assert(sizeof(RestartHeader) == 30);

struct RestartArea {
  static constexpr std::uint16_t noClient = 0xFFFF, dismounted = 0x2;

  u64 currentLsn;
  u16 clientCount, firstFreeClient, firstClientInUse;
  u16 flags;
  u32 sequenceBits;
  u16 size, clientsPlace;  // from here; both since version 1.1
  u64 fileSize;
  u32 lastDataSize;
  u16 recordHeaderSize, pageDataPlace;
};
static_assert(sizeof(RestartArea) == 40);

struct LogClient {
  u64 oldestLsn, restartLsn;
  u16 previous, next;
  u16 sequence;
  std::array<std::byte, 6> unused;
  u32 nameSize;
  std::array<u16, 64> name;
};
static_assert(sizeof(LogClient) == 160);

/// The data of $LogFile.
struct LogSource {
  std::uint64_t size;
  /// Fills the bytes from a position on, or throws. Never asked beyond the size.
  std::function<void(std::uint64_t, std::span<std::byte>)> read;
};

struct RestartPage {
  std::uint64_t position = 0;
  std::vector<std::byte> bytes;  // without marks; only 512 of a "CHKD" page that isn't valid
  bool isWhole = false;          // valid, and not torn

  RestartHeader header() const { return *Common::ByteView(bytes).at<RestartHeader>(0); }
  bool isRestart() const { return hasMagic("RSTR"); }
  bool hasMagic(std::string_view magic) const { return std::string_view(header().magic.data(), 4) == magic; }
};

/// Takes a page's first 512 bytes, or more. The position is where it lies in the log.
bool checkRestartHeader(Common::ByteView page, std::uint64_t position);
/// The same for the area alone.
bool checkRestartArea(Common::ByteView page);
/// For a page whose area is right. Of a torn page only the first 512 bytes can be trusted.
bool checkClientArray(Common::ByteView page, bool firstSectorOnly);
/// Where the clients in use lie in a page that has passed both checks.
std::vector<std::size_t> PlacesOfClientsInUse(Common::ByteView page);

/// Looks at the position, and from there on at every power of two.
std::optional<RestartPage> findRestartPage(const LogSource& log, std::uint64_t position);

/// A log has two. Those that are valid and not torn.
std::vector<RestartPage> FindRestartPages(const LogSource& log);

/// Whether Windows has nothing to replay. It would do so over whatever was changed in the meantime.
bool IsLogClean(const LogSource& log);

inline constexpr std::u16string_view hibernationFile = u"hiberfil.sys";
/// Takes the first bytes of that file, in the root directory.
bool IsHibernated(Common::ByteView start);

}  // namespace resizer::Ntfs
