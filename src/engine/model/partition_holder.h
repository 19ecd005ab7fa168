// Partitions of the model.
#pragma once

#include <array>
#include <optional>
#include <vector>

#include "engine/model/holder.h"
#include "engine/model/table_holders.h"

/// The state that all partitions share. By itself it is a copy that stands outside the model.
class BasePartitionHolder : public holder {
 public:
  /// Draws an id.
  BasePartitionHolder(stddisk* disk, std::uint64_t first, std::uint64_t count, std::uint32_t entryIndex,
                      holder* parent);
  /// Everything but the place in the tree; keeps the ids and shares volume handler and user data.
  BasePartitionHolder(const BasePartitionHolder& other);

  std::uint32_t getId() const override { return id_; }
  /// Tells the volume handler, too.
  void setId(std::uint32_t id) override;
  std::uint32_t getSecondId() const override { return secondId_; }
  void setSecondId(std::uint32_t id) override { secondId_ = id; }
  std::uint32_t getNumber(unsigned scheme) const override;
  Common::WString getDeviceName() const override;
  std::span<const VolumeExtent> getExtents() const override { return extents_; }

  bool isFreeSpace() const override { return false; }
  bool isPartition() const override { return true; }

  std::uint8_t getLetter(unsigned set) const override { return getDriveLetter(set); }
  std::uint8_t getDriveLetter(unsigned set) const;
  std::uint32_t getLetterValue(unsigned set) const override;
  void setLetter(unsigned set, std::uint8_t letter, std::uint32_t value) override;
  std::uint8_t getLiveLetter() const override { return live_.letter; }
  void setLiveLetter(std::uint8_t letter) override { live_ = {letter, 0}; }
  void setPendingLetter(std::uint8_t letter, bool apply) override;
  /// Takes the cursor's letter and moves the cursor on, as long as there are letters left.
  void assignNextLetter(unsigned set, std::uint8_t& cursor, std::uint32_t value);

  void setNumber(unsigned scheme, std::uint32_t number);
  std::uint32_t assignNextNumber(unsigned scheme, std::array<std::uint32_t, 3>& counters);
  void resetLettersAndNumbers();

  void setVolumeHandler(vol_handler* handler) override;
  [[nodiscard]] Common::Error attachVolume(bool direct, vol_handler* handler, std::uint8_t letter) override;

  boost::shared_ptr<user_holder_data> getUserData() const override { return userData_; }
  void setUserData(boost::shared_ptr<user_holder_data> data) override { userData_ = std::move(data); }
  std::uint8_t getFlagA() const override { return flagA_; }
  void setFlagA(std::uint8_t value) override { flagA_ = value; }
  std::uint8_t getFlagB() const override { return flagB_; }
  void setFlagB(std::uint8_t value) override { flagB_ = value; }

  std::unique_ptr<holder> clone(stddisk* toDisk, holder* toParent) const override;
  [[nodiscard]] Common::Error removeSelf(std::uint32_t flags, RemovedHolderRecord* record = nullptr) override;
  void setInUse(bool inUse) override;
  bool isInUse() const override { return inUse_; }

  /// Of a partition that is planned on a disk without a table: its slot if that is to be a new GPT.
  std::optional<std::size_t> slotInNewGpt;
  bool isActiveInNewGpt = false;  // only the last one that was made so, while an MBR has one in each of its tables

 protected:
  void setExtent(std::uint64_t firstSector, std::uint64_t sectorCount);
  /// Puts a fresh copy in its new place. On another disk it draws an id of its own.
  std::unique_ptr<holder> place(std::unique_ptr<BasePartitionHolder> copy, stddisk* toDisk, holder* toParent) const;
  std::vector<VolumeExtent> extents_;

 private:
  struct Letter {
    std::uint8_t letter = noLetter;
    std::uint32_t value = 0;
  };
  Letter live_;
  std::array<Letter, 8> letters_;
  std::array<std::uint32_t, 3> numbers_{noPartitionNumber, noPartitionNumber, noPartitionNumber};
  std::uint32_t id_;
  std::uint32_t secondId_ = 0;
  std::uint8_t flagA_ = 0;
  std::uint8_t flagB_ = 0;
  bool inUse_ = false;
  boost::shared_ptr<user_holder_data> userData_;
};

/// What systems know a GPT partition by, wherever it lies.
struct GptIdentity {
  Common::Guid unique;
  Common::WString name;
  std::uint64_t attributes = 0;
};

/// A partition in a table: an MBR, one of an extended partition, or a GPT. What its entry says is read there, so that
/// the partition itself stays when a disk gets a table of another kind.
class TablePartitionHolder : public BasePartitionHolder {
 public:
  using BasePartitionHolder::BasePartitionHolder;

  const Common::Guid* getGuid() const override;
  const Common::Guid* getGptTypeGuid() const override;
  std::uint8_t getTypeByte() const override;
  std::uint32_t getEntryValue() const override;
  std::uint64_t getGptAttributes() const override;
  Common::WString getName() const override;
  bool isPrimary() const override;
  bool isActive() const override;

  void describe(BackupPartitionDescription& description) const override;

  std::unique_ptr<holder> clone(stddisk* toDisk, holder* toParent) const override;
  [[nodiscard]] Common::Error makeActive(bool direct) override;
  [[nodiscard]] Common::Error moveEntry(std::uint32_t slot, bool direct) override;
  [[nodiscard]] Common::Error setHiddenValue(std::uint8_t value, bool direct) override;
  [[nodiscard]] Common::Error setPartitionType(const Common::Guid& gptType, std::uint8_t mbrType, bool direct) override;
  /// Gives a GPT partition the GUID by which boot menus and firmware know it.
  [[nodiscard]] Common::Error setGuid(const Common::Guid& unique, bool direct);
  /// In the model, and only in a GPT. A GUID that another partition there has isn't taken.
  void takeIdentity(const GptIdentity& identity);
  /// Gives the entry another place. A logical partition stays behind its table and within the extended one.
  [[nodiscard]] Common::Error relocate(std::uint64_t newFirst, std::uint64_t newCount, bool direct);

  /// For a disk without a table, if that becomes a GPT.
  void planActiveInNewGpt();

  // In the entry alone, for a table that isn't put together yet.
  void markActive();
  [[nodiscard]] Common::Error markHidden(std::uint8_t value);

 private:
  const MbrTableHolder::Entry* mbrEntry() const;
  const GptSlot* gptSlot() const;
};
using MbrPartitionHolder = TablePartitionHolder;
using GptPartitionHolder = TablePartitionHolder;

/// A file system that fills a disk without a partition table.
class RawPartitionHolder : public BasePartitionHolder {
 public:
  using BasePartitionHolder::BasePartitionHolder;

  Common::WString getDeviceName() const override;
  bool isPrimary() const override { return true; }
  std::unique_ptr<holder> clone(stddisk* toDisk, holder* toParent) const override;
};

/// A volume that spans disks or lies in a dynamic disk group. It belongs to the list of its pseudo-disk.
class holder_easy_vol : public BasePartitionHolder {
 public:
  holder_easy_vol(stddisk* pseudoDisk, std::vector<VolumeExtent> extents, vol_handler* handler, std::uint32_t kind);

  std::uint32_t kind() const { return kind_; }
  const Common::Guid* getGuid() const override { return guid_.isZero() ? nullptr : &guid_; }
  std::unique_ptr<holder> clone(stddisk* toDisk, holder* toParent) const override;

 protected:
  /// For one that isn't as large as all its extents together.
  holder_easy_vol(stddisk* pseudoDisk, std::vector<VolumeExtent> extents, std::uint64_t sectors,
                  const Common::Guid& guid, std::uint32_t kind);

 private:
  std::uint32_t kind_;
  Common::Guid guid_;
};
