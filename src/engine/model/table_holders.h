// The holders of partition tables and of what takes their place. A table owns what its entries describe.
#pragma once

#include <array>
#include <optional>
#include <vector>

#include "engine/model/holder.h"
#include "fdisk/format/mbr.h"

/// The MBR, or a table of the extended partition.
class MbrTableHolder : public holder {
 public:
  struct Entry {
    Fdisk::Format::MbrEntry raw{};          // with the partition's own type, also while the disk shows a hidden form
    std::uint32_t state = 0;                // the hidden value; 0: visible
    std::unique_ptr<holder> partition;      // what a data entry describes
    std::unique_ptr<MbrTableHolder> table;  // where an entry of an extended type leads
    bool isGarbage = false;                 // of an old system; stays, and must never turn into a partition

    /// Sticks that start an installation may name it by an entry of type 0 from sector 0 on, which Linux sees as well.
    bool isFree() const { return !partition && !table && raw.isFree() && raw.count.value() == 0; }
    bool lostItsType() const { return !partition && !table && !isGarbage && raw.lostItsType(); }
  };

  MbrTableHolder(stddisk* disk, std::uint64_t tableSector, std::uint32_t entryIndex, MbrTableHolder* parent);
  ~MbrTableHolder() override;

  std::array<Entry, 4>& getEntries() { return entries_; }
  const std::array<Entry, 4>& getEntries() const { return entries_; }
  /// The first entry that leads to a further table; null at the end of the chain.
  Entry* extendedEntry();
  const Entry* extendedEntry() const { return const_cast<MbrTableHolder*>(this)->extendedEntry(); }

  /// The entry that lost its type and describes what begins at this sector of the disk.
  std::optional<unsigned> findTypelessEntry(std::uint64_t start) const;

  /// How far the link to this table may reach, at most to `end`: Linux takes garbage for a partition that it covers.
  std::uint64_t endBeforeGarbage(std::uint64_t end) const;

  /// The type of the entry that leads here; 0 for the MBR.
  std::uint8_t getTypeByte() const override;
  bool isFreeSpace() const override { return false; }
  bool isContainer() const override { return true; }
  bool isRootTable() const override { return !parent; }
  bool hasMbrSizeLimit() const override { return isRootTable(); }

  /// A table that is there for one partition alone gives way with it.
  bool isInUse() const override;

  std::vector<holder*> getContents() const override;
  std::unique_ptr<holder> clone(stddisk* toDisk, holder* toParent) const override;
  void setAllowedAlignments() override;
  void buildSector(void* sector0) const override;

  /// Whether types can be noted that have no hidden form. On most disks boot code stands in that place.
  bool notesHiddenTypes = true;

  /// What the disk doesn't hold yet. Nothing leads to a new table until the others are written.
  enum class Unwritten { nothing, entries, newTable } unwritten = Unwritten::nothing;
  void markChanged() {
    if (unwritten == Unwritten::nothing) unwritten = Unwritten::entries;
  }
  /// Set while a partition goes from here into another table. With the power gone in between, it may be in both.
  bool isWrittenLast = false;
  /// Sets it in those that have changed so far, here and further down.
  void writeChangedOnesLast();
  /// Of the disk, to be written with sector 0 once. Without it a signature that isn't 0 stays.
  std::optional<std::uint32_t> newSignature;
  /// Fails for a hidden type that the table can't note.
  [[nodiscard]] Common::Error putEntries(Fdisk::Format::MbrSector& sector) const;
  /// Writes this table's sector. All other bytes stay.
  [[nodiscard]] Common::Error write();
  /// Tables of logical partitions have to be there already.
  [[nodiscard]] Common::Error takeOverTable(const holder& source, const TableIdentity& identity) override;
  /// Clears the entries of sector 0. What they led to stays on the disk.
  [[nodiscard]] Common::Error destroyStructure() override;

 private:
  std::array<Entry, 4> entries_;
};

/// A slot of the GPT. Slots keep their numbers: the system names partitions by them. One that is in use without a
/// partition is an old entry: it counts as free until a partition is found at its start, and stays on the disk until
/// one is put over it.
struct GptSlot {
  bool inUse = false;
  Common::Guid type;
  Common::Guid unique;
  std::uint64_t first = 0;
  std::uint64_t last = 0;  // inclusive
  std::uint64_t attributes = 0;
  Common::WString name;
  std::unique_ptr<holder> partition;
};

struct GptTable {
  std::uint64_t backupHeader = 0;
  std::uint64_t firstUsable = 0;
  std::uint64_t lastUsable = 0;
  Common::Guid diskGuid;
  std::vector<GptSlot> slots;

  /// Behind the usable sectors, a file system may end with the disk while the backup copy is elsewhere.
  std::uint64_t lastPossible(std::uint64_t lastSector) const {
    return backupHeader != 0 && backupHeader < lastUsable ? lastSector : lastUsable;
  }
};

/// One of the two copies of a GPT. The primary one has the table, the partitions and the backup copy's holder.
class GptTableHolder : public holder {
 public:
  GptTableHolder(stddisk* disk, std::uint64_t first, std::uint64_t count, std::unique_ptr<GptTable> table);
  ~GptTableHolder() override;

  bool isBackup() const { return !table; }

  std::unique_ptr<GptTable> table;         // null in the backup copy
  std::unique_ptr<GptTableHolder> backup;  // null in the backup copy

  bool isFreeSpace() const override { return false; }
  bool isContainer() const override { return true; }

  std::vector<holder*> getContents() const override;
  std::unique_ptr<holder> clone(stddisk* toDisk, holder* toParent) const override;
  void assignSetLetters(unsigned set, std::uint8_t& cursor) override;
  void setAllowedAlignments() override;

  /// Writes both copies and, if it doesn't name them yet, sector 0 last.
  [[nodiscard]] Common::Error write();
  /// The second copy goes to the end of this disk.
  [[nodiscard]] Common::Error takeOverTable(const holder& source, const TableIdentity& identity) override;
  [[nodiscard]] Common::Error destroyStructure() override;
};

/// Stands for the missing table of a disk that one file system fills. It covers no sector.
class RawMetaHolder : public holder {
 public:
  explicit RawMetaHolder(stddisk* disk);
  ~RawMetaHolder() override;

  std::unique_ptr<holder> partition;

  bool isFreeSpace() const override { return false; }
  bool isContainer() const override { return true; }
  std::vector<holder*> getContents() const override;
  std::unique_ptr<holder> clone(stddisk* toDisk, holder* toParent) const override;
};

/// A whole disk whose partitioning isn't understood. Nothing on it is free.
class UnsupHolder : public holder {
 public:
  explicit UnsupHolder(stddisk* disk);

  /// The type that covers the disk.
  std::uint8_t getTypeByte() const override;
  bool isFreeSpace() const override { return false; }
  std::unique_ptr<holder> clone(stddisk* toDisk, holder* toParent) const override;
};
