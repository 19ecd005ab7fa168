#include "platform/windows/hive/log.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "common/byte_view.h"
#include "common/rounding.h"

namespace Fdisk {
namespace {

using namespace HiveFormat;
using Common::ByteView;

using Bytes = std::vector<std::byte>;

constexpr std::uint32_t blockSize = 512;  // what the log's parts are multiples of
/// What a hive may grow by beyond what its logs hold: the free space of a new bin needn't be in them.
constexpr std::size_t unloggedGrowth = 16 << 20;

/// A fuzzer can't guess hashes. Where they don't count it reaches the code behind them.
#ifdef FUZZING_BUILD_MODE_UNSAFE_FOR_PRODUCTION
constexpr bool hashesCount = false;
#else
constexpr bool hashesCount = true;
#endif

/// Bytes that belong at this offset of the bins.
struct Patch {
  std::uint64_t offset;
  ByteView bytes;
};

/// One step from a whole hive to the next.
struct Change {
  std::uint32_t sequence = 0;
  std::uint32_t binsSize = 0;
  std::uint32_t flags = 0;
  std::vector<Patch> patches;

  bool fits(std::size_t largestSize) const {
    return binsSize != 0 && binsSize % pageSize == 0 && binsSize <= largestSize &&
           std::ranges::all_of(patches,
                               [&](const Patch& patch) { return patch.offset + patch.bytes.size() <= binsSize; });
  }
};

/// Takes the entry off the front of the log. Nothing for one that is cut short or damaged.
std::optional<Change> takeEntry(ByteView& log) {
  const auto entry = log.at<LogEntry>(0);
  if (!entry || !is(entry->signature, "HvLE")) return {};
  if (hashesCount && entry->headerHash.value() != hashOfHiveLog(log.part(0, offsetof(LogEntry, headerHash)).bytes()))
    return {};
  const std::uint32_t size = entry->size.value();
  if (size < sizeof(LogEntry) || size > log.size()) return {};
  const ByteView contents = log.part(0, size).part(sizeof(LogEntry));
  if (hashesCount && entry->contentsHash.value() != hashOfHiveLog(contents.bytes())) return {};

  Change change{entry->sequence.value(), entry->binsSize.value(), entry->flags.value()};
  std::uint64_t place = std::uint64_t{entry->pageCount.value()} * sizeof(PageReference);
  for (std::uint64_t i = 0; i < entry->pageCount.value(); ++i) {
    const auto page = contents.at<PageReference>(i * sizeof(PageReference));
    if (!page) return {};
    const ByteView bytes = contents.part(place, page->size.value());
    if (bytes.size() != page->size.value()) return {};
    change.patches.push_back({page->offset.value(), bytes});
    place += bytes.size();
  }
  log = log.part(size);
  return change;
}

/// Since Windows 8.1: entries with rising numbers. Behind them may lie those of an earlier use of the file.
std::vector<Change> readEntries(ByteView log, const BaseBlock& header, std::size_t largestSize) {
  std::vector<Change> changes;
  log = log.part(sizeof header);
  for (std::uint32_t sequence = header.primarySequence.value();; ++sequence) {
    auto change = takeEntry(log);
    if (!change || change->sequence != sequence || !change->fits(largestSize)) return changes;
    changes.push_back(std::move(*change));
  }
}

/// Up to Windows 8: "DIRT", a bit for every block of the bins, then the blocks whose bits are set.
std::optional<Change> readDirtyBlocks(ByteView log, const BaseBlock& header) {
  const std::uint64_t sector = std::uint64_t{std::max(header.clustering.value(), 1u)} * blockSize;
  const auto signature = log.at<Signature<4>>(sector);
  if (!signature || !is(*signature, "DIRT")) return {};
  Change change{header.primarySequence.value(), header.binsSize.value(), header.flags.value()};
  const std::uint64_t blocks = change.binsSize / blockSize, bitsAt = sector + sizeof *signature;
  std::uint64_t place = Common::roundUp(bitsAt + blocks / 8, sector);
  for (std::uint64_t block = 0; block < blocks; ++block) {
    const auto bits = log.at<std::uint8_t>(bitsAt + block / 8);
    if (!bits) return {};
    if (!(*bits >> block % 8 & 1)) continue;
    change.patches.push_back({block * blockSize, log.part(place, blockSize)});
    if (change.patches.back().bytes.size() != blockSize) return {};
    place += blockSize;
  }
  return change;
}

/// Nothing for a log that is no log, or older than the hive.
std::vector<Change> readLog(ByteView log, const BaseBlock& hive, std::size_t largestSize) {
  const auto header = log.at<BaseBlock>(0);
  if (!header || !header->isValid() || !header->isClean()) return {};
  if (header->fileType.value() == FileType::logOfEntries) {
    if (header->primarySequence.value() < hive.secondarySequence.value()) return {};
    return readEntries(log, *header, largestSize);
  }
  if (header->fileType.value() == FileType::hive || header->written.value() < hive.written.value()) return {};
  const auto change = readDirtyBlocks(log, *header);
  return change && change->fits(largestSize) ? std::vector{*change} : std::vector<Change>();
}

/// The log that begins first, then those that go on where it ends.
std::vector<Change> chainLogs(std::vector<std::vector<Change>> logs) {
  std::erase_if(logs, [](const auto& log) { return log.empty(); });
  std::ranges::stable_sort(logs, {}, [](const auto& log) { return log.front().sequence; });
  std::vector<Change> chain;
  for (const std::vector<Change>& log : logs) {
    if (!chain.empty() && log.front().sequence > chain.back().sequence + 1) return {};  // what lay between is lost
    if (chain.empty() || log.front().sequence == chain.back().sequence + 1) {
      chain.insert(chain.end(), log.begin(), log.end());
    }
  }
  return chain;
}

}  // namespace

// Marvin32, with the seed that the registry uses.
std::uint64_t hashOfHiveLog(std::span<const std::byte> bytes) {
  std::uint32_t low = 0x7A4E55C5, high = 0x82EF4D88;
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

bool applyHiveLogs(std::span<const Bytes> logs, Bytes& hive) {
  auto base = ByteView(hive).at<BaseBlock>(0);
  if (!base) return false;
  std::size_t largestSize = hive.size() + unloggedGrowth;
  for (const Bytes& log : logs) largestSize += log.size();
  std::vector<std::vector<Change>> read;
  for (const Bytes& log : logs) read.push_back(readLog(ByteView(log), *base, largestSize));
  const std::vector<Change> changes = chainLogs(std::move(read));
  if (changes.empty()) return false;

  hive.resize(std::max(hive.size(), std::size_t{pageSize} + std::ranges::max(changes, {}, &Change::binsSize).binsSize));
  for (const Change& change : changes) {
    for (const Patch& patch : change.patches) {
      std::ranges::copy(patch.bytes.bytes(), hive.data() + pageSize + patch.offset);
    }
  }
  const Change& last = changes.back();
  hive.resize(std::size_t{pageSize} + last.binsSize);
  base->primarySequence = base->secondarySequence = last.sequence + 1;
  base->binsSize = last.binsSize;
  base->flags = (base->flags.value() & ~hasTransactions) | (last.flags & hasTransactions);
  base->checksum = base->computeChecksum();
  std::memcpy(hive.data(), &*base, sizeof *base);
  return true;
}

}  // namespace Fdisk
