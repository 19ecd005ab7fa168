/*
 * Finds the restart pages of a log, checks them, and tells from the newest one whether anything is
 * left to replay. The search reads one sector at a time; where a header fits, readPage loads the
 * whole page, takes the marks out and checks the area and the client lists. FindRestartPages keeps
 * the whole pages for IsLogClean to compare. The helpers that read an area don't test its place,
 * so checkRestartArea has to come first. A separate check recognizes the file of a sleeping
 * system.
 */
#include "resizer/ntfs/restart_page.h"

#include <bit>

#include "resizer/ntfs/update_sequence.h"

namespace resizer::Ntfs {

namespace {

// The last two bytes of the first 512 hold a mark, so only the 510 before them can be read
// correctly while the marks are still in.
constexpr std::size_t sector = 512, unmarkedPart = 510, largestPage = 64 << 10;
constexpr std::uint16_t newestVersion = 1;

std::string_view magicOf(const RestartHeader& header) { return {header.magic.data(), header.magic.size()}; }
bool namesItsClients(const RestartHeader& header) {
  return header.majorVersion.value() == 1 && header.minorVersion.value() > 0;
}
std::uint64_t nextPosition(std::uint64_t position) { return position ? 2 * position : sector; }

RestartArea areaOf(Common::ByteView page) {
  // Both lookups are dereferenced untested: the page must have passed checkRestartArea.
  return *page.at<RestartArea>(page.at<RestartHeader>(0)->areaPlace.value());
}

std::size_t clientsPlace(const RestartHeader& header, const RestartArea& area) {
  // The place counts from the start of the area. Before version 1.1 the field isn't used, and the
  // clients follow the 40 bytes of the area.
  return namesItsClients(header) ? area.clientsPlace.value() : sizeof area;
}

/// Nothing for a list that is broken.
std::optional<std::vector<std::size_t>> walkClients(Common::ByteView page, std::uint16_t first) {
  const auto header = *page.at<RestartHeader>(0);
  const RestartArea area = areaOf(page);
  std::vector<std::size_t> places;
  for (std::uint16_t index = first; index != RestartArea::noClient;) {
    // The count also bounds the walk, so a list that bites its tail ends here: with two clients
    // that go 0, 1, 0, the third step finds two places taken already. An empty list never gets
    // here and yields no places, which isn't an error.
    if (index >= area.clientCount.value() || places.size() == area.clientCount.value()) return std::nullopt;
    places.push_back(header.areaPlace.value() + clientsPlace(header, area) + index * sizeof(LogClient));
    const auto client = page.at<LogClient>(places.back());
    if (!client || (index == first && client->previous.value() != RestartArea::noClient)) return std::nullopt;
    index = client->next.value();
  }
  return places;
}

std::optional<RestartPage> readPage(const LogSource& log, std::uint64_t position, std::uint32_t size) {
  if (log.size - position < size) return std::nullopt;
  RestartPage page{position, std::vector<std::byte>(size)};
  log.read(position, page.bytes);
  page.isWhole = UnpatchRecord(page.bytes, sizeof(RestartHeader));
  const Common::ByteView view(page.bytes);
  if (!checkRestartArea(view)) return std::nullopt;
  const bool hasClients = areaOf(view).firstClientInUse.value() != RestartArea::noClient;
  // A torn page is kept, but its clients must then lie in the first sector. The lists of a "CHKD"
  // page aren't checked.
  if (page.isRestart() && hasClients && !checkClientArray(view, !page.isWhole)) return std::nullopt;
  return page;
}

}  // namespace

bool checkRestartHeader(Common::ByteView page, std::uint64_t position) {
  const auto found = page.at<RestartHeader>(0);
  if (!found) return false;
  const RestartHeader& header = *found;
  const std::uint32_t size = header.systemPageSize.value(), area = header.areaPlace.value();
  const auto isPageSize = [](std::uint32_t value) { return value >= sector && std::has_single_bit(value); };
  // The second page begins one page size into the log. The area must lie behind the fixup list: a
  // page of 4096 bytes has 9 entries of 2 bytes, so a list at 30 ends at 48, and the area may
  // begin there.
  return isPageSize(size) && size <= largestPage && isPageSize(header.logPageSize.value()) &&
         (position == 0 || position == size) && header.majorVersion.value() <= newestVersion && area % 8 == 0 &&
         area >= header.fixupPlace.value() + 2 * FixupCount(size) && checkRestartArea(page);
}

bool checkRestartArea(Common::ByteView page) {
  const auto header = page.at<RestartHeader>(0);
  if (!header) return false;
  const std::size_t place = header->areaPlace.value(), pageSize = header->systemPageSize.value();
  // The area must end within the first 510 bytes, so this check works on the first sector alone,
  // with the marks in or out.
  const auto area = page.part(0, unmarkedPart).at<RestartArea>(place);
  if (!area) return false;
  const std::size_t clients = clientsPlace(*header, *area), count = area->clientCount.value();
  const std::size_t end = clients + count * sizeof(LogClient);
  const auto isClient = [&](const u16& index) {
    return index.value() == RestartArea::noClient || index.value() < count;
  };
  constexpr unsigned lsnBits = 67;  // a sequence number, and a place in the file in units of 8 bytes
  // For a log of 64 MiB the bit width is 27, so a place in units of 8 bytes takes 24 bits, and 40
  // of the 64 are left for the sequence number: 67 - 27.
  if (clients % 8 || place + clients > unmarkedPart || end > pageSize || !isClient(area->firstFreeClient) ||
      !isClient(area->firstClientInUse) ||
      area->sequenceBits.value() != lsnBits - static_cast<unsigned>(std::bit_width(area->fileSize.value()))) {
    return false;
  }
  return !namesItsClients(*header) || (place + area->size.value() <= pageSize && end <= area->size.value() &&
                                       area->recordHeaderSize.value() % 8 == 0 && area->pageDataPlace.value() % 8 == 0);
}

bool checkClientArray(Common::ByteView page, bool firstSectorOnly) {
  const RestartArea area = areaOf(page);
  const std::size_t end = page.at<RestartHeader>(0)->areaPlace.value() + area.size.value();
  if (firstSectorOnly && end > unmarkedPart) return false;
  // The free list must be sound too, though only the clients in use are ever handed out.
  return walkClients(page, area.firstFreeClient.value()) && walkClients(page, area.firstClientInUse.value());
}

std::vector<std::size_t> PlacesOfClientsInUse(Common::ByteView page) {
  return walkClients(page, areaOf(page).firstClientInUse.value()).value_or(std::vector<std::size_t>());
}

std::optional<RestartPage> findRestartPage(const LogSource& log, std::uint64_t position) {
  std::vector<std::byte> start(sector);
  for (; position < log.size && log.size - position >= sector; position = nextPosition(position)) {
    log.read(position, start);
    const auto header = *Common::ByteView(start).at<RestartHeader>(0);
    const std::string_view magic = magicOf(header);
    // Log records begin here, so no restart page is expected further on.
    if (magic == "RCRD") break;
    if (magic != "RSTR" && magic != "CHKD") continue;
    if (checkRestartHeader(Common::ByteView(start), position)) {
      if (auto page = readPage(log, position, header.systemPageSize.value())) return page;
    }
    // An invalid "CHKD" page is still reported, with its first sector only and not as whole; an
    // invalid "RSTR" page is passed over.
    if (magic == "CHKD") return RestartPage{position, start};
  }
  return std::nullopt;
}

std::vector<RestartPage> FindRestartPages(const LogSource& log) {
  std::vector<RestartPage> pages;
  // The next search starts one page size in: after a page of 4096 bytes at 0, at 4096. A torn
  // first page is left out but still leads there. A page found anywhere but at 0 is the last.
  for (auto page = findRestartPage(log, 0); page; page = findRestartPage(log, page->bytes.size())) {
    if (page->isWhole) pages.push_back(*page);
    if (page->position != 0) break;
  }
  return pages;
}

bool IsLogClean(const LogSource& log) {
  // Every page size has its second restart page, and its first records, at one of these places.
  bool isEmpty = true;
  std::vector<std::byte> start(sector);
  for (std::uint64_t place = 0; place < log.size && log.size - place >= sector; place = nextPosition(place)) {
    log.read(place, start);
    isEmpty &= std::ranges::all_of(start, [](std::byte each) { return each == std::byte{0xFF}; });
    const auto header = *Common::ByteView(start).at<RestartHeader>(0);
    // Pages of another major version can't be judged by the checks below, so the log counts as in
    // use.
    if (magicOf(header) == "RSTR" && header.majorVersion.value() != newestVersion) return false;
  }
  if (isEmpty) return true;

  std::optional<RestartArea> newest;
  for (const RestartPage& page : FindRestartPages(log)) {
    const RestartArea area = areaOf(Common::ByteView(page.bytes));
    if (!newest || area.currentLsn.value() > newest->currentLsn.value()) newest = area;
  }
  // Without a single whole page the answer is no. Otherwise the page with the highest sequence
  // number decides, and the older one has no say.
  return newest &&
         (newest->firstClientInUse.value() == RestartArea::noClient || newest->flags.value() & RestartArea::dismounted);
}

bool IsHibernated(Common::ByteView start) {
  constexpr char smallLetter = 0x20;
  const auto magic = start.at<std::array<char, 4>>(0);
  // Setting this bit makes ASCII capitals small, so "HIBR" matches as well.
  return magic && std::ranges::equal(*magic, std::string_view("hibr"), {}, [](char c) { return c | smallLetter; });
}

}  // namespace resizer::Ntfs
