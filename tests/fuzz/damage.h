// Sound volumes, and the damage that a fuzzer's input does to them.
#pragma once

#include <functional>
#include <map>
#include <set>
#include <stdexcept>
#include <vector>

#include "common/byte_view.h"
#include "fdisk/simple_disk.h"

/// A few bytes in one of the sectors that are read. Any bytes at all are a list of these.
struct Damage {
  std::uint16_t place;   // among those that matter
  std::uint16_t offset;  // from there. The upper bits choose the width and whether the value is added.
  std::uint32_t value;
};

class DamagedVolume;

/// A volume to be damaged. It knows where its structures lie.
class SoundVolume {
 public:
  static constexpr std::size_t placeSize = 32;

  /// They are the places that the exercise reads and that aren't zeros. Of a longer read only the first sector counts.
  SoundVolume(Fdisk::SimpleDisk& sound, std::uint64_t longestRead, const std::function<void(DamagedVolume&)>& exercise);

  Fdisk::SimpleDisk& disk;
  std::vector<std::uint64_t> places;  // in bytes
};

/// Keeps what is written to itself.
class DamagedVolume : public Fdisk::SimpleDisk {
 public:
  explicit DamagedVolume(Fdisk::SimpleDisk& sound) : sound_(sound) {
    sectorSize_ = sound.sectorSize();
    lastSector_ = sound.lastSector();
  }

  DamagedVolume(const SoundVolume& sound, std::span<const std::byte> list) : DamagedVolume(sound.disk) {
    for (std::size_t next = 0; const auto damage = Common::ByteView(list).at<Damage>(next); next += sizeof(Damage)) {
      const std::size_t width = std::min(1u << (damage->offset >> 5 & 3), 4u);
      const bool isAdded = damage->offset >> 7 & 1;
      const std::uint64_t position =
          sound.places[damage->place % sound.places.size()] + damage->offset % sound.placeSize / width * width;
      std::vector<std::byte> sector(sectorSize_);
      std::ignore = DamagedVolume::io(IoOp::Read, position / sectorSize_, sector.data(), 1);
      std::uint32_t value = 0;
      std::memcpy(&value, &sector[position % sectorSize_], width);
      value = isAdded ? value + static_cast<std::uint32_t>(static_cast<std::int8_t>(damage->value)) : damage->value;
      std::memcpy(&sector[position % sectorSize_], &value, width);
      changed_[position / sectorSize_] = sector;
    }
  }

  [[nodiscard]] Common::Error io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) override {
    if (first > lastSector_ || count > lastSector_ + 1 - first) throw std::logic_error("a transfer leaves the volume");
    auto* bytes = static_cast<std::byte*>(buffer);
    if (operation == IoOp::Write) {
      for (std::uint64_t i = 0; i < count; ++i)
        changed_[first + i].assign(bytes + i * sectorSize_, bytes + (i + 1) * sectorSize_);
      ++writes;
      return {};
    }
    if (onRead) onRead(first, count);
    if (const Common::Error error = sound_.io(operation, first, buffer, count); error.failed()) return error;
    for (auto next = changed_.lower_bound(first); next != changed_.end() && next->first < first + count; ++next) {
      std::ranges::copy(next->second, bytes + (next->first - first) * sectorSize_);
    }
    return {};
  }

  const std::map<std::uint64_t, std::vector<std::byte>>& changedSectors() const { return changed_; }

  std::function<void(std::uint64_t first, std::uint64_t count)> onRead;
  std::uint64_t writes = 0;

 private:
  Fdisk::SimpleDisk& sound_;
  std::map<std::uint64_t, std::vector<std::byte>> changed_;
};

inline SoundVolume::SoundVolume(Fdisk::SimpleDisk& sound, std::uint64_t longestRead,
                                const std::function<void(DamagedVolume&)>& exercise)
    : disk(sound) {
  std::set<std::uint64_t> read;
  DamagedVolume watched(sound);
  watched.onRead = [&](std::uint64_t first, std::uint64_t count) {
    const std::uint64_t kept = count * sound.sectorSize() > longestRead ? 1 : count;
    for (std::uint64_t i = 0; i < kept; ++i) read.insert(first + i);
  };
  exercise(watched);

  std::vector<std::byte> sector(sound.sectorSize());
  for (const std::uint64_t number : read) {
    std::ignore = sound.io(IoOp::Read, number, sector.data(), 1);
    for (std::size_t offset = 0; offset < sector.size(); offset += placeSize) {
      const auto place = std::span(sector).subspan(offset, placeSize);
      if (std::ranges::count(place, std::byte{0}) != placeSize) places.push_back(number * sector.size() + offset);
    }
  }
}
