// Any bytes as a story of one disk: it is labelled, its partitions are changed, and its tables are damaged in between.
#pragma once

#include <zlib.h>

#include <cstring>
#include <map>
#include <span>
#include <string>

#include "../fdisk/core_support.h"
#include "fdisk/format/gpt.h"
#include "fdisk/format/mbr.h"

// Plays input bytes as changes and damage on a disk of 4096 sectors, of which only those written
// are kept. The partitioning core under test does its reading and writing through io() of this
// same object, which logs the writes that alter a sector. After a change that log shows whether a
// partition was hit, and it is replayed to see what a power cut after each write would leave.
// Damage bypasses the log and ends the stricter checks, though clearing the disk must still work
// at the end.
class TableStory : public Fdisk::SimpleDisk {
 public:
  explicit TableStory(std::span<const std::uint8_t> bytes) : bytes_(bytes) {
    sectorSize_ = 512;
    lastSector_ = 4095;
    geometry_ = Fdisk::AdvancedLocus(static_cast<std::uint8_t>(1 + next() % 16), 3, lastSector_);
  }

  /// Answers the first rule that was broken, if any.
  std::string tell() {
    CoreBench core({this});
    core.label(next() % 4 ? Fdisk::Scheme::mbr : Fdisk::Scheme::gpt);
    const bool mayDamage = next() % 2;
    for (unsigned step = 0; step < 60 && !bytes_.empty() && broken_.empty(); ++step) {
      if (!mayDamage || next() % 4) {
        change(core);
        continue;
      }
      damage();
      // The damage went past the core, which has to read the tables again to meet it.
      core.computer.psManager().refresh();
    }
    if (core.clear() != 0 || !core.partitions().empty()) return "the disk can't be cleared";
    return broken_;
  }
  unsigned changesDone = 0;

  Common::Error io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) override {
    // Subtracting after the first test keeps this from overflowing: at sector 4095 a count of 1
    // passes and 2 is refused.
    if (first > lastSector_ || count > lastSector_ + 1 - first)
      return Fdisk::coreError(Fdisk::ErrorCode::outsideWindow);
    for (auto* bytes = static_cast<std::byte*>(buffer); count != 0; --count, ++first, bytes += sectorSize_) {
      Sector now = sectors_.contains(first) ? sectors_[first] : Sector{};
      if (operation == IoOp::Read) std::memcpy(bytes, now.data(), now.size());
      // Writing the same bytes again isn't logged, so a refused change may do that without
      // breaking a rule.
      if (operation != IoOp::Write || std::memcmp(bytes, now.data(), now.size()) == 0) continue;
      std::memcpy(now.data(), bytes, now.size());
      sectors_[first] = now;
      written_.emplace_back(first, now);
    }
    return {};
  }

 private:
  using Sector = std::array<std::byte, 512>;
  using Partitions = std::vector<CoreBench::Partition>;

  unsigned next() {
    const unsigned byte = bytes_.empty() ? 0 : bytes_.front();
    if (!bytes_.empty()) bytes_ = bytes_.subspan(1);
    return byte;
  }
  std::uint64_t place() {
    const unsigned high = next();
    // Reaches just the whole disk: at most 255 * 16 + 15 = 4095.
    return high * 16 + next() % 16;
  }

  /// In an entry or a header, mostly. The checksums of a GPT are then made to fit.
  void damage() {
    if (sectors_.empty()) return;
    isDamaged_ = true;
    const auto hit = std::next(sectors_.begin(), next() % sectors_.size());
    // Must be asked before the byte is changed, as the damage may hit this very signature.
    const bool isMbr = hit->second[510] == std::byte{0x55};
    const std::size_t offset = isMbr ? 446 + next() % 66 : next();
    hit->second[offset] = std::byte(next());
    Fdisk::Format::GptHeader header;
    std::memcpy(&header, sectors_[1].data(), sizeof header);
    std::vector<Bytef> entries(32 * sectorSize_);
    // The array's place may itself be damaged. If it lies outside the disk, the checksums stay
    // wrong.
    if (isMbr || io(IoOp::Read, header.arraySector.value(), entries.data(), 32).failed()) return;
    const std::uint64_t size = std::uint64_t{header.entryCount.value()} * header.entrySize.value();
    // A damaged count or entry size can give far more than the 32 sectors read, so the length is
    // capped at 16384 bytes.
    header.arrayCrc = crc32_z(0, entries.data(), std::min<std::uint64_t>(size, entries.size()));
    // A GPT header's checksum is taken with its own field at zero, and after the array's, which it
    // covers.
    header.headerCrc = 0;
    header.headerCrc = crc32_z(0, reinterpret_cast<const Bytef*>(&header), sizeof header);
    std::memcpy(sectors_[1].data(), &header, sizeof header);
  }

  void change(CoreBench& core) {
    namespace Keys = Fdisk::Keys;
    const Partitions before = core.partitions();
    const auto sectorsBefore = sectors_;
    const std::uint64_t chosen = before.empty() ? 0 : before[next() % before.size()].first;
    const std::uint64_t start = place(), size = next();
    const unsigned kind = next() % 12;
    written_.clear();
    const std::uint32_t error = kind < 6     ? core.create(start, size, kind == 0)
                                : kind < 9   ? core.remove(chosen)
                                : kind == 9  ? core.change(chosen, Keys::size, size)
                                : kind == 10 ? core.change(chosen, Keys::start, start)
                                             : core.change(chosen, Keys::primaryFlag, size % 2 != 0);
    // What is wrong with a change must be found before its first write.
    if (error != 0 && !written_.empty() && !isDamaged_) broken_ = "a refused change has written";
    if (error != 0) return;
    ++changesDone;

    const Partitions after = core.partitions();
    const auto isGone = [&](const auto& old) { return std::ranges::count(after, old) == 0; };
    // Three partitions become 4 by creating, 2 by removing, and stay 3 otherwise. A changed
    // partition no longer equals its old self and counts as gone, so one may be gone from kind 6
    // on, and none when creating.
    const auto expected = before.size() + (kind < 6) - (kind >= 6 && kind < 9);
    if (after.size() != expected || std::ranges::count_if(before, isGone) > (kind >= 6))
      broken_ = "others have changed";
    if (isDamaged_) return;
    for (std::size_t index = 1; index < after.size(); ++index) {
      if (after[index - 1].first + after[index - 1].count > after[index].first) broken_ = "partitions overlap";
    }
    for (const auto& write : written_) {
      // The subtraction is unsigned, so one comparison tests both ends. For 50 sectors from 100,
      // sector 149 gives 49 and is a hit, 150 gives 50, and 99 wraps to a huge number. The
      // partition that was itself changed or removed doesn't count.
      const auto isHit = [&](const auto& old) { return write.first - old.first < old.count && !isGone(old); };
      if (std::ranges::any_of(before, isHit)) broken_ = "a partition was written to";
    }
    cutAtEachWrite(sectorsBefore, before, after);
  }

  void cutAtEachWrite(const std::map<std::uint64_t, Sector>& sectors, const Partitions& before,
                      const Partitions& after) {
    // Goes back to the disk before the change and adds one logged sector at a time. After the last
    // one the disk is again as the change left it, so the story can go on.
    sectors_ = sectors;
    for (const auto& [sector, bytes] : written_) {
      sectors_[sector] = bytes;
      // A new core reads the disk as after a restart. It must not write here, since io() would
      // extend the very log that this loop walks.
      CoreBench next({this});
      const Partitions shown = next.partitions();
      if (shown != before && shown != after) broken_ = "a power cut leaves neither table";
      if (!next.computer.psManager().faults().empty()) broken_ = "a power cut leaves a damaged table";
    }
  }

  std::span<const std::uint8_t> bytes_;
  std::map<std::uint64_t, Sector> sectors_;
  std::vector<std::pair<std::uint64_t, Sector>> written_;
  bool isDamaged_ = false;
  std::string broken_;
};
