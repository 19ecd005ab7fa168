// The holders of partition tables and of what takes their place. A table owns what its entries describe.
#pragma once

#include <array>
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
  };

  MbrTableHolder(stddisk* disk, std::uint64_t tableSector, std::uint32_t entryIndex, MbrTableHolder* parent);
  ~MbrTableHolder() override;

  std::array<Entry, 4>& getEntries() { return entries_; }
  const std::array<Entry, 4>& getEntries() const { return entries_; }
  /// The first entry that leads to a further table; null at the end of the chain.
  Entry* extendedEntry();
  const Entry* extendedEntry() const { return const_cast<MbrTableHolder*>(this)->extendedEntry(); }

  /// The type of the entry that leads here; 0 for the MBR.
  std::uint8_t getTypeByte() const override;
  bool isFreeSpace() const override { return false; }
  bool isContainer() const override { return true; }
  bool isRootTable() const override { return !parent; }
  bool hasMbrSizeLimit() const override { return isRootTable(); }

  std::vector<holder*> getContents() const override;
  std::unique_ptr<holder> clone(stddisk* toDisk, holder* toParent) const override;
  void setAllowedAlignments() override;
  void buildSector(void* sector0) const override;

  /// Writes this table's sector.
  [[nodiscard]] Common::Error write();
  [[nodiscard]] Common::Error removeSelf(std::uint32_t flags, RemovedHolderRecord* record = nullptr) override;
  [[nodiscard]] Common::Error destroyStructure() override;
  [[nodiscard]] Common::Error takeOverTable(holder& source, unsigned mode) override;

 private:
  std::array<Entry, 4> entries_;
};

/// A slot of the GPT. Slots keep their numbers: the system names partitions by them.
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
};

/// One of the two copies of a GPT. The primary one has the table, the partitions and the backup copy's holder.
class GptTableHolder : public holder {
 public:
  GptTableHolder(stddisk* disk, std::uint64_t first, std::uint64_t count, std::unique_ptr<GptTable> table);
  ~GptTableHolder() override;

  bool isBackup() const { return !table; }

  std::unique_ptr<GptTable> table;         // null in the backup copy
  std::unique_ptr<GptTableHolder> backup;  // null in the backup copy
  bool changed = false;                    // to be written

  bool isFreeSpace() const override { return false; }
  bool isContainer() const override { return true; }

  std::vector<holder*> getContents() const override;
  std::unique_ptr<holder> clone(stddisk* toDisk, holder* toParent) const override;
  void assignSetLetters(unsigned set, std::uint8_t& cursor) override;
  void setAllowedAlignments() override;

  /// Writes the backup copy, then the primary one.
  [[nodiscard]] Common::Error write();
  [[nodiscard]] Common::Error removeSelf(std::uint32_t flags, RemovedHolderRecord* record = nullptr) override;
  [[nodiscard]] Common::Error destroyStructure() override;
  [[nodiscard]] Common::Error takeOverTable(holder& source, unsigned mode) override;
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
  [[nodiscard]] Common::Error removeSelf(std::uint32_t flags, RemovedHolderRecord* record = nullptr) override;
  [[nodiscard]] Common::Error destroyStructure() override;
};

/// A whole disk whose partitioning isn't understood. Nothing on it is free.
class UnsupHolder : public holder {
 public:
  explicit UnsupHolder(stddisk* disk);

  /// The type that covers the disk.
  std::uint8_t getTypeByte() const override;
  bool isFreeSpace() const override { return false; }
  std::unique_ptr<holder> clone(stddisk* toDisk, holder* toParent) const override;
  [[nodiscard]] Common::Error destroyStructure() override;
};
