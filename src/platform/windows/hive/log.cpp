#include "platform/windows/hive/log.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "common/byte_view.h"

namespace Fdisk {
namespace {

using namespace HiveFormat;
using Common::ByteView;

constexpr std::uint32_t logFileType = 6;
constexpr std::uint32_t blockSize = 512;  // what the log's parts are multiples of
/// Where Windows puts the end of the hive's path.
constexpr std::u16string_view ownMark = u"salvadex";

struct LogEntry {
  Signature<4> signature;  // "HvLE"
  little_uint32_buf_t size;
  little_uint32_buf_t flags;
  little_uint32_buf_t sequence;
  little_uint32_buf_t binsSize;
  little_uint32_buf_t pageCount;
  little_uint64_buf_t contentsHash;  // of what follows this header
  little_uint64_buf_t headerHash;    // of the fields above
};
static_assert(sizeof(LogEntry) == 40);

/// In front of the pages, in their order.
struct PageReference {
  little_uint32_buf_t offset;  // in the bins
  little_uint32_buf_t size;
};
static_assert(sizeof(PageReference) == 8);

/// Marvin32, with the seed that the registry uses.
std::uint64_t computeHash(std::span<const std::byte> bytes) {
  std::uint32_t low = 0x884DEF82, high = 0xC5554E7A;
  const auto mix = [&](std::uint32_t word) {
    low += word;
    high ^= low;
    low = std::rotl(low, 20) + high;
    high = std::rotl(high, 9) ^ low;
    low = std::rotl(low, 27) + high;
    high = std::rotl(high, 19);
  };
  const ByteView view(bytes);
  std::size_t place = 0;
  for (; bytes.size() - place >= 4; place += 4) mix(view.at<little_uint32_buf_t>(place)->value());
  std::uint32_t rest = 0x80;
  for (std::size_t i = bytes.size(); i > place; --i) rest = rest << 8 | std::to_integer<std::uint32_t>(bytes[i - 1]);
  mix(rest);
  mix(0);
  return std::uint64_t{high} << 32 | low;
}

template <class T>
std::span<const std::byte> bytesOf(const T& record) {
  return std::as_bytes(std::span(&record, 1));
}

std::uint64_t computeHeaderHash(const LogEntry& entry) { return computeHash(bytesOf(entry).first(32)); }

bool isOurs(const BaseBlock& base) {
  return base.isValid() && base.fileType.value() == logFileType &&
         std::equal(ownMark.begin(), ownMark.end(), base.fileName.begin(),
                    [](char16_t unit, const auto& stored) { return stored.value() == unit; });
}

}  // namespace

std::vector<std::byte> makeHiveLog(std::span<const std::byte> changedHive, std::span<const std::uint32_t> pages) {
  BaseBlock base = *ByteView(changedHive).at<BaseBlock>(0);
  base.fileType = logFileType;
  base.fileName = {};
  std::copy(ownMark.begin(), ownMark.end(), base.fileName.begin());
  base.checksum = base.computeChecksum();

  std::vector<std::byte> contents;
  const auto append = [&](std::span<const std::byte> bytes) {
    contents.insert(contents.end(), bytes.begin(), bytes.end());
  };
  for (const std::uint32_t page : pages)
    append(bytesOf(PageReference{little_uint32_buf_t(page - pageSize), little_uint32_buf_t(pageSize)}));
  for (const std::uint32_t page : pages) append(changedHive.subspan(page, pageSize));
  const std::size_t size = (sizeof(LogEntry) + contents.size() + blockSize - 1) / blockSize * blockSize;
  contents.resize(size - sizeof(LogEntry));

  LogEntry entry{.signature = {'H', 'v', 'L', 'E'}};
  entry.size = static_cast<std::uint32_t>(size);
  entry.sequence = base.primarySequence.value();
  entry.binsSize = base.binsSize.value();
  entry.pageCount = static_cast<std::uint32_t>(pages.size());
  entry.contentsHash = computeHash(contents);
  entry.headerHash = computeHeaderHash(entry);

  std::vector<std::byte> log;
  log.reserve(sizeof base + size);
  for (const auto part : {bytesOf(base), bytesOf(entry), std::span<const std::byte>(contents)}) {
    log.insert(log.end(), part.begin(), part.end());
  }
  return log;
}

bool applyHiveLog(std::span<const std::byte> log, std::vector<std::byte>& hive) {
  const ByteView view(log);
  const auto logBase = view.at<BaseBlock>(0);
  const auto entry = view.at<LogEntry>(sizeof(BaseBlock));
  auto base = ByteView(hive).at<BaseBlock>(0);
  if (!logBase || !entry || !base || !isOurs(*logBase)) return false;

  const std::uint32_t sequence = base->primarySequence.value();
  if (entry->sequence.value() != sequence || base->secondarySequence.value() != sequence - 1) return false;
  const std::uint32_t size = entry->size.value(), binsSize = entry->binsSize.value();
  const ByteView contents = view.part(sizeof(BaseBlock) + sizeof(LogEntry));
  if (size < sizeof(LogEntry) || contents.size() != size - sizeof(LogEntry) || !is(entry->signature, "HvLE") ||
      entry->headerHash.value() != computeHeaderHash(*entry) ||
      entry->contentsHash.value() != computeHash(contents.bytes())) {
    return false;
  }

  std::vector<std::byte> changed = hive;
  if (binsSize > hive.size() + contents.size()) return false;  // what was added is all in the log
  changed.resize(std::size_t{pageSize} + binsSize);
  std::uint64_t place = std::uint64_t{entry->pageCount.value()} * sizeof(PageReference);
  for (std::uint32_t i = 0; i < entry->pageCount.value(); ++i) {
    const auto page = view.part(sizeof(BaseBlock) + sizeof(LogEntry)).at<PageReference>(i * sizeof(PageReference));
    if (!page) return false;
    const ByteView bytes = contents.part(place, page->size.value());
    const std::uint64_t target = std::uint64_t{pageSize} + page->offset.value();
    if (bytes.size() != page->size.value() || target + bytes.size() > changed.size()) return false;
    std::copy(bytes.bytes().begin(), bytes.bytes().end(), changed.begin() + static_cast<std::ptrdiff_t>(target));
    place += bytes.size();
  }
  base->secondarySequence = sequence;
  base->binsSize = binsSize;
  base->checksum = base->computeChecksum();
  std::memcpy(changed.data(), &*base, sizeof *base);
  hive = std::move(changed);
  return true;
}

}  // namespace Fdisk
