// The driver of GPT disks. It claims the protective entries of the MBR driver's layer.
#pragma once

#include <functional>
#include <set>
#include <tuple>
#include <vector>

#include "fdisk/core/driver.h"
#include "fdisk/gpt/gpt_partitions.h"
#include "fdisk/gpt/gpt_visitors.h"
#include "fdisk/gpt/hybrid_mbr.h"
#include "fdisk/mbr/mbr_driver.h"

namespace Fdisk {

/// A partition keeps its portion's id through all changes; a free area gets a new one with each.
class PSGptDriver final : public PSDriver {
 public:
  class StoreGptContext final : public Location {
   public:
    explicit StoreGptContext(const PSGptDriver& driver) : driver_(driver) {}
    PortionMap getStoreDisks() const override;
    Sectors getStoreSectors() const override;

   private:
    const PSGptDriver& driver_;
  };

  PSGptDriver() = default;
  PSGptDriver(const PSGptDriver&) = delete;
  PSGptDriver& operator=(const PSGptDriver&) = delete;

  void Accept(PSDriverVisitor& visitor) override { visitor.visitGptDriver(*this); }
  /// A protective entry whose GPT can't be loaded passes through.
  Common::Error ProcessDisks(const PortionMap& rawLayer, const PortionMap& headLayer) override;
  const PortionMap& GetLayer() const override { return portions_; }
  const Location* GetLocation() override { return &storeContext_; }
  Common::Error CheckUnchanged(std::uint32_t diskId) override;

  /// Has nothing to prepare.
  Common::Error InitDisks(PSDriverFactory*, const PortionMap&, const PortionMap&, const Parameters&) override;
  /// An empty GPT and a protective MBR for each disk, or for none.
  Common::Error ConvertDisks(PSDriverFactory* factory, const DiskMap& disks, const PortionMap& portions,
                             const Parameters& parameters) override;
  /// Only the GPT: sector 0 is cleared by the MBR driver.
  Common::Error ClearDisks(PSDriverFactory*, const PortionMap& rawLayer, const PortionMap& portions,
                           const Parameters&) override;
  /// Sector 0, too.
  Common::Error RemoveDisks(PSDriverFactory* factory, const DiskMap& disks, const PortionMap& portions,
                            const Parameters& parameters) override;

  /// Needs "DiskID", "Start", "Size" and "PartitionType"; takes "FriendlyName" and "Index". Aligns nothing.
  Created CreatePortion(const Parameters& parameters) override;
  Common::Error DeletePortion(const Parameters& parameters) override;
  /// Takes "Start", "Size", "PartitionType", "FriendlyName" and "FlagPartitionAsHardwarePart".
  Common::Error ChangePortion(const Parameters& parameters) override;
  /// Sector 0 decides what a disk is: it is written after a new GPT, and before one is removed.
  Common::Error Commit() override;

 private:
  using Tables = std::map<std::uint32_t, std::unique_ptr<Gpt::GptPartitions>>;
  using Partition = std::tuple<std::uint32_t, Common::Guid, std::uint64_t>;  // disk, own GUID, first sector
  using Place = Gpt::HybridMbr::Place;
  struct Identity {
    std::uint32_t portionId;
    std::uint32_t index;
  };

  void loadGptDisk(std::uint32_t diskId, SimpleDisk& disk, std::uint64_t start, std::uint64_t count);
  bool isClaimed(const PSPortion& portion) const;
  void rebuildLayer();
  void markForRemoval(std::uint32_t diskId, SimpleDisk& disk);
  Gpt::GptPartitions& tableOf(std::uint32_t diskId) const;
  void edit(std::uint32_t diskId, Place before, Place after, const std::function<void(Gpt::GptPartitions&)>& change);
  GetGptIdVisitor findPortionByParameter(const Parameters& parameters) const;

  PortionMap portions_;
  PortionMap rawLayer_;
  PortionMap inputLayer_;
  Tables tables_;
  std::map<std::uint32_t, Gpt::HybridMbr> hybrids_;  // of the disks that were edited since the last commit
  std::set<std::uint32_t> removed_;                  // disks whose table is a remover
  std::set<std::uint32_t> converted_;                // those of which nothing in the layer below holds any more
  std::map<Partition, Identity> identities_;
  std::vector<std::unique_ptr<PSMbrDriver>> protectiveDrivers_, blankingDrivers_;
  StoreGptContext storeContext_{*this};
};

}  // namespace Fdisk
