// A volume in several pieces as a disk of the engine's.
#pragma once

#include "engine/bridge/volume_record.h"
#include "engine/model/stddisk.h"
#include "fdisk/ldm/driver/dm_volume_builder.h"

/// How the columns of a composite disk lie on its member disks.
struct CompositeLayout {
  struct Entry {
    std::uint64_t first = 0;
    std::uint64_t count = 0;
    std::uint64_t columnOffset = 0;
    std::uint32_t systemNumber = 0;  // of the member disk

    bool operator==(const Entry&) const = default;
  };
  std::uint32_t dataColumns = 0;
  std::uint64_t stripeUnit = 0;
  std::vector<Entry> entries;  // of all plexes
};

namespace CompositeVolumeFactory {

/// The disks that the record's members lie on now, by their numbers, which it takes over.
std::map<std::uint32_t, stddisk*> mapMemberDisks(Fdisk::Old::VolumeRecord& record);
std::unique_ptr<Fdisk::CompositeVolumeSpec> createSpec(Fdisk::Old::VolumeRecord record);
/// Among so many columns of a plex.
std::uint32_t dataColumnCount(Fdisk::DM::PlexType type, std::size_t columns);

/// The member disks must outlive it.
class DMStdDisk final : public stddisk {
 public:
  static std::unique_ptr<DMStdDisk> create(std::unique_ptr<Fdisk::CompositeVolumeSpec> spec, std::uint64_t sectors,
                                           std::uint32_t sectorSize);

  [[nodiscard]] Common::Error isCompositeVolume(bool& answer) override;
  [[nodiscard]] Common::Error transfer(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) override;
  [[nodiscard]] Common::Error sync() override;
  /// Null when there are no columns of data.
  const CompositeLayout* getCompositeLayout() override;

 private:
  explicit DMStdDisk(std::unique_ptr<Fdisk::CompositeVolumeSpec> spec) : stddisk(nullptr), spec_(std::move(spec)) {}

  std::unique_ptr<Fdisk::CompositeVolumeSpec> spec_;
  std::unique_ptr<CompositeLayout> layout_;
};

}  // namespace CompositeVolumeFactory
