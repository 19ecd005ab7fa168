// The GPT of one disk in memory: loading, listing, editing and writing it back.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "fdisk/error.h"
#include "fdisk/format/gpt.h"

namespace Fdisk::Gpt {

using Format::GptEntry;

/// Of a listed entry: whether it stands for a free area.
inline bool isEmptyGptEntry(const GptEntry& entry) { return entry.type.isZero() && entry.unique.isZero(); }

/// Every entry keeps its slot, and a new one takes the first that is free. An edit names an entry by its own GUID; one
/// that fails throws Gpt::Error and changes nothing.
class GptPartitions {
 public:
  static constexpr std::uint64_t headerSector = 1, toDiskEnd = 0xFFFFFFFF;

  /// The area is that of the protective entry: from the primary header to the alternate one.
  GptPartitions(SimpleDisk& disk, std::uint64_t areaStart, std::uint64_t areaCount);
  virtual ~GptPartitions() = default;
  virtual std::unique_ptr<GptPartitions> clone() const { return std::make_unique<GptPartitions>(*this); }
  void swap(GptPartitions& other) { std::swap(*this, other); }

  /// Takes the alternate copy when the primary one is damaged. The next change mends that, unless the copy may be from
  /// the disk's earlier life: then it is shown, but never changed.
  [[nodiscard]] Common::Error load();
  [[nodiscard]] Common::Error createEmpty();
  /// Whether the disk holds the table that was last loaded or written.
  [[nodiscard]] Common::Error checkUnchanged() const;
  /// Fails when the table takes no changes, or only some.
  [[nodiscard]] Common::Error checkSound() const;
  /// Entries that overlap another, leave the usable area or end before they begin.
  std::size_t countMisplaced() const;
  /// Writes both copies, if anything has changed. Throws.
  virtual void commit();

  /// Answers its new GUID.
  Common::Guid addEntry(std::uint64_t first, std::uint64_t count, const Common::Guid& type, Common::WStringView name);
  void insertEntry(const GptEntry& entry);
  void removeEntry(const Common::Guid& unique);
  void moveEntry(const Common::Guid& unique, std::uint64_t first, std::uint64_t count);
  void setTypeGuid(const Common::Guid& unique, const Common::Guid& type);
  void setRequiredFlag(const Common::Guid& unique, bool isRequired);
  void setName(const Common::Guid& unique, Common::WStringView name);

  /// The partitions and the free areas between them, by their first sectors.
  std::vector<GptEntry> listLayout() const;
  /// Those of both headers and both arrays.
  std::vector<std::uint64_t> tableSectors() const;
  std::uint64_t arraySectors() const { return table().arraySectors(*disk_); }
  bool usingAlternate() const { return !table().isPrimaryGood(); }
  SimpleDisk& disk() const { return *disk_; }

 private:
  const Format::Gpt& table() const;
  std::uint64_t lastUsable() const { return std::min(table().lastUsable(), disk_->lastSector()); }
  void traceCopies() const;
  std::uint32_t slotOf(const Common::Guid& unique) const;
  std::uint32_t slotOfMovable(const Common::Guid& unique) const;
  std::vector<GptEntry> sortedEntries() const;
  bool isInUsableArea(const GptEntry& entry) const;
  void requireFree(const GptEntry& wanted, std::optional<std::uint32_t> exceptSlot) const;
  void put(std::uint32_t slot, const GptEntry& entry);

  SimpleDisk* disk_;
  std::uint64_t areaStart_;
  std::uint64_t areaCount_;
  std::optional<Format::Gpt> table_;
  std::optional<Format::Gpt> onDisk_;
  bool isNew_ = false;
  bool changed_ = false;
};

/// A table whose commit takes the GPT off the disk. The arrays and sector 0 stay.
class GptPartitionsRemover final : public GptPartitions {
 public:
  explicit GptPartitionsRemover(const GptPartitions& table) : GptPartitions(table) {}
  std::unique_ptr<GptPartitions> clone() const override { return std::make_unique<GptPartitionsRemover>(*this); }
  void commit() override { wipe(); }
  void wipe() { throwIfFailed(Format::Gpt::eraseHeaders(disk())); }
};

}  // namespace Fdisk::Gpt
