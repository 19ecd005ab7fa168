/*
 * Turns a volume record into a specification on the engine's disks, and presents that as one disk
 * whose transfers go to the plextor. The members are first matched to the disks that they lie on
 * now, and the plexes are then built with those disks' numbers. The layout of the columns is
 * worked out when it is first asked for and kept from then on.
 */
#include "engine/bridge/composite_volume.h"

#include <map>
#include <set>

#include "engine/model/model.h"

namespace CompositeVolumeFactory {

using Fdisk::CompositeVolumeSpec;
using Fdisk::Old::VolumeRecord;

std::map<std::uint32_t, stddisk*> mapMemberDisks(VolumeRecord& record) {
  std::map<std::uint32_t, stddisk*> disks;
  for (VolumeRecord::Plex& plex : record.plexes) {
    for (VolumeRecord::Member& member : plex.members) {
      // A member whose disk is missing or not found keeps its number and has no entry in the map.
      stddisk* disk = member.disk == VolumeRecord::missingDisk ? nullptr : findDiskOf(member);
      if (!disk) continue;
      // The member takes over the number under which the map holds its disk, so that both agree
      // when the builder gets them. Further members on the same disk don't change the entry.
      member.disk = disk->getNumber();
      disks.emplace(member.disk, disk);
    }
  }
  return disks;
}

// The record is a copy, so the renumbering in mapMemberDisks() doesn't reach the caller's.
std::unique_ptr<CompositeVolumeSpec> createSpec(VolumeRecord record) {
  const std::map<std::uint32_t, stddisk*> disks = mapMemberDisks(record);
  Fdisk::DmVolumeBuilder builder({}, {disks.begin(), disks.end()});
  for (const VolumeRecord::Plex& plex : record.plexes) {
    Fdisk::Parameters properties;
    properties.set(Fdisk::Keys::plexTypeName, plex.type);
    properties.set(Fdisk::Keys::chunkSize, plex.chunkSize);
    properties.set(Fdisk::Keys::layoutName, plex.layout);
    const std::uint32_t plexId = builder.addPlexFromProperties(properties);
    for (const VolumeRecord::Member& member : plex.members) {
      builder.buildSubDisk(plexId, {member.column, member.first, member.count, member.disk, !member.isUsable});
    }
  }
  return builder.release();
}

// A raid5 plex of 3 columns has 2 of data, and one with double parity has 2 out of 4. A simple
// plex has 1, whatever the number of columns. The std::min keeps the unsigned subtraction from
// wrapping: raid5 with 0 columns gives 0.
std::uint32_t dataColumnCount(Fdisk::DM::PlexType type, std::size_t columns) {
  using Fdisk::DM::PlexType;
  constexpr PlexType doubleParity{6};
  const std::size_t others = type == PlexType::raid4 || type == PlexType::raid5 ? 1 : type == doubleParity ? 2 : 0;
  if (type == PlexType::simple) return 1;
  return static_cast<std::uint32_t>(columns - std::min(others, columns));
}

std::unique_ptr<DMStdDisk> DMStdDisk::create(std::unique_ptr<CompositeVolumeSpec> spec, std::uint64_t sectors,
                                             std::uint32_t sectorSize) {
  constexpr std::uint8_t sectorsPerTrack = 63, lastHead = 254;
  std::unique_ptr<DMStdDisk> disk(new DMStdDisk(std::move(spec)));
  disk->sectorSize_ = sectorSize;
  // Without the test, 0 sectors would wrap round to the largest number.
  disk->lastSector_ = sectors ? sectors - 1 : 0;
  disk->geometry_ = Fdisk::AdvancedLocus(sectorsPerTrack, lastHead, disk->lastSector_);
  disk->open = true;
  return disk;
}

Common::Error DMStdDisk::isCompositeVolume(bool& answer) {
  answer = true;
  return {};
}

Common::Error DMStdDisk::transfer(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) {
  return spec_->plextor.plextorIo().io(operation, first, buffer, count);
}

Common::Error DMStdDisk::sync() { return spec_->syncMembers(); }

const CompositeLayout* DMStdDisk::getCompositeLayout() {
  if (layout_) return layout_.get();
  const Fdisk::DM::Plexes& plexes = spec_->plextor.plexes();
  // Null isn't remembered, so a later call tries again.
  if (plexes.empty() || !plexes.begin()->second->plexIo()) return nullptr;
  const Fdisk::DM::Plex& first = *plexes.begin()->second;
  // A column may consist of several extents, so the distinct numbers are counted and not the
  // extents.
  std::set<std::uint32_t> numbers;
  for (const Fdisk::DM::ExtentRecord& extent : first.extents()) numbers.insert(extent.column);
  const std::uint32_t columns = dataColumnCount(first.plexIo()->plexType(), numbers.size());
  if (columns == 0) return nullptr;

  layout_ = std::make_unique<CompositeLayout>(CompositeLayout{columns, first.plexIo()->stripeUnit(), {}});
  for (const auto& [id, plex] : plexes) {
    std::map<std::uint32_t, std::uint64_t> lengths;  // of the columns so far
    for (const Fdisk::DM::ExtentRecord& extent : plex->extents()) {
      const stddisk* disk = findDiskByNumber(extent.diskId);
      // A reference to the running length of the column, which starts at 0 in each plex. Extents
      // of 100 and 50 sectors in column 0 get the offsets 0 and 100.
      std::uint64_t& before = lengths[extent.column];
      layout_->entries.push_back({extent.diskOffset, extent.length, before, disk ? disk->getSystemNumber() : 0});
      before += extent.length;
    }
  }
  return layout_.get();
}

}  // namespace CompositeVolumeFactory
