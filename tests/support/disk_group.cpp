/*
 * Builds groups of dynamic disks on images with the program's own LDM code, and reads and writes
 * their volumes through its mapper. Images are partitioned first, then makeGroup writes one
 * database to them and reads it back. The images stay owned here for good, while a second map
 * holds those that are plugged in, and reading or storing a group sees just that map.
 * VolumeOfGroup translates a volume's layout from the database into plexes and subdisks, through
 * which its sectors are reached.
 */
#include "support/disk_group.h"

#include <cstring>
#include <map>
#include <stdexcept>

#include "fdisk/ldm/group/store.h"

using namespace Fdisk::Ldm;
namespace DM = Fdisk::DM;

std::uint32_t DynamicDisks::add(bool isGpt, std::uint64_t sectors) {
  // The script for GPT below spells out the same size, so both must change together.
  constexpr std::uint64_t databaseSectors = 2048;
  // The map of plugged-in disks keeps bare pointers. They stay valid when the vector grows because
  // each image is allocated by itself.
  DiskImage& disk = *images_.emplace_back(std::make_unique<DiskImage>(sectors));
  // Taken after the image was appended, so the first one gets 1, and image() finds it at id - 1.
  const auto id = static_cast<std::uint32_t>(images_.size());
  NewDiskPlace place{.id = id, .isGpt = isGpt};
  if (isGpt) {
    // The table takes sectors 0 to 33 and its backup the last 33. With 16384 sectors the data
    // partition starts at 2082 and ends before 16351, which makes 14269 sectors.
    const std::uint64_t first = 34 + databaseSectors, end = sectors - 33;
    disk.sfdisk(
        "label: gpt\nfirst-lba: 34\n"
        "start=34, size=2048, type=5808C8AA-7E8F-42E0-85D2-E1E90434CFB3\n"
        "start=" +
        std::to_string(first) + ", size=" + std::to_string(end - first) +
        ", type=AF9B60A0-1431-4F62-BC68-3311714A69AD");
    // The header goes into the last sector of the metadata partition, just before the data: 2081
    // in the same example.
    place.privHeadSector = first - 1;
    place.privStart = 34;
    place.publicRegion = {first, end - first};
  } else {
    disk.sfdisk("label: dos\nstart=63, size=" + std::to_string(sectors - 63) + ", type=42");
    // With an MBR the database has no partition of its own but takes the end of the single one. Of
    // 16384 sectors it starts at 14336, which leaves 14273 for data from sector 63 on.
    place.privStart = sectors - databaseSectors;
    place.publicRegion = {63, place.privStart - 63};
  }
  places_.push_back(place);
  putBack(id);
  return id;
}

std::uint32_t DynamicDisks::addCopy(const std::string& file, std::uint64_t sectors) {
  DiskImage& disk = *images_.emplace_back(std::make_unique<DiskImage>(sectors));
  // cp is silent when it succeeds, so whatever it prints is a failure. It overwrites the file in
  // place, and the image's open descriptor sees the new contents.
  if (const std::string said = outputOf("cp --sparse=always " + file + " " + disk.path()); !said.empty()) {
    throw std::runtime_error(said);
  }
  const auto id = static_cast<std::uint32_t>(images_.size());
  // No NewDiskPlace is kept for a copy, so makeGroup doesn't add it to a new group.
  putBack(id);
  return id;
}

LdmDiskGroup DynamicDisks::makeGroup() {
  LdmDiskGroup group = LdmComputer().makeDefaultGroup();
  for (const NewDiskPlace& place : places_) addNewDisk(group, place);
  if (const Common::Error error = storeDatabase(group, disks_); error.failed()) {
    throw std::runtime_error("can't make a disk group: " + std::to_string(error.code()));
  }
  // Read back from the disks, so that the caller gets what was really stored.
  return read();
}

void DynamicDisks::addMirror(DiskImage& contents) {
  constexpr std::uint64_t diskSectors = 131072;
  for (const bool isGpt : {false, true}) add(isGpt, diskSectors);
  LdmDiskGroup group = makeGroup();
  const std::uint64_t size = contents.lastSector() + 1;
  VolumeRequest request{.type = Fdisk::LdmVolType::Mirrored, .size = size};
  // Each half of a mirror needs the full size, so it isn't divided between the disks.
  for (const LdmDisk& disk : group.disks) request.space.push_back({.diskRid = disk.diskRid, .size = size});
  std::uint64_t rid = 0;
  std::vector<std::byte> bytes(size * contents.sectorSize());
  // From here each step runs only if the one before succeeded, and the first error is the one
  // reported. The volume is written last, when its record is known to exist.
  Common::Error error = CreateVolume(group, request, rid);
  if (error.ok()) error = storeDatabase(group, disks_);
  if (error.ok()) error = contents.readExactly(0, bytes.data(), size);
  if (error.failed()) throw std::runtime_error("can't make a mirror: " + std::to_string(error.code()));
  VolumeOfGroup(group, *group.records.findRecordByRid(rid), disks_).write(0, bytes);
}

LdmDiskGroup DynamicDisks::read() const {
  LdmComputer computer = startLdm(disks_);
  // None at all is an error as well as several.
  if (computer.groups.size() != 1) throw std::runtime_error("there isn't one disk group");
  return computer.groups.front();
}

std::string DynamicDisks::ldmtool(const std::string& command) const {
  std::string call = "ldmtool";
  for (const auto& [id, disk] : disks_) call += " -d " + image(id).path();
  return outputOf(call + " " + command + " 2>/dev/null");
}

void changeHost(DiskImage& image, const LdmDisk& disk) {
  for (const std::uint64_t place : disk.privHeadSectors()) {
    std::vector<std::byte> sector = image.sector(place);
    PrivHead head;
    std::memcpy(&head, sector.data(), sizeof head);
    head.hostGuid[0] = 'x';
    // Has to follow the change of the GUID, or the header would no longer match its checksum.
    head.checksum = checksumOf(head);
    image.setSector(place, bytesOf(head));
  }
}

VolumeOfGroup::VolumeOfGroup(const LdmDiskGroup& group, const Vblk& volume, const DM::SectorDisks& disks)
    : disks_(disks), plextor_({}) {
  const LdmVolume shape = group.volumeOf(volume);
  Fdisk::NamedVars::VarContainer properties;
  const bool isStriped =
      shape.volType == Fdisk::LdmVolType::Striped || shape.volType == Fdisk::LdmVolType::MirroredStripes;
  // A mirror gets simple plexes here. Its redundancy comes from there being more than one of them.
  properties.set(Fdisk::Keys::plexTypeName, hasParity(shape.volType) ? DM::PlexType::raid5
                                            : isStriped              ? DM::PlexType::striped
                                                                     : DM::PlexType::simple);
  properties.set(Fdisk::Keys::layoutName, DM::LayoutType::leftSymmetric);
  properties.set(Fdisk::Keys::chunkSize, static_cast<unsigned>(shape.stripeSize));
  std::map<std::uint32_t, std::uint32_t> plexes;
  for (const Fdisk::LdmExtentEntry& extent : group.GetVolumeLayout(volume)) {
    // The first extent of a plex creates it, and later ones look it up: extents of the plexes 0, 0
    // and 1 make two. The map is needed since the plextor gives out its own numbers.
    if (!plexes.contains(extent.plex)) plexes[extent.plex] = plextor_.addPlex(properties, disks_);
    auto& plex = dynamic_cast<DM::SimplePlex&>(plextor_.getPlex(plexes.at(extent.plex)));
    // A stalled disk may have missed writes, but without redundancy there is nothing better.
    const bool isRedundant = hasMirrors(shape.volType) || hasParity(shape.volType);
    const auto state = static_cast<LdmDiskType>(extent.state);
    const bool isThere =
        extent.status == 0 && (state == LdmDiskType::Dynamic || (state == LdmDiskType::Stalled && !isRedundant));
    // A missing part is added too, marked as not there, so that the layout keeps its column.
    plex.addSubDisk(extent.column, extent.start, extent.size, extent.diskId, listeners_, isThere);
  }
}

std::vector<std::byte> VolumeOfGroup::read(std::uint64_t first, std::uint64_t count) {
  std::vector<std::byte> bytes(count * sectorSize);
  const Common::Error error = plextor_.plextorIo().io(IoOp::Read, first, bytes.data(), count);
  // An empty result means that reading failed, unless no sectors were asked for.
  return error.ok() ? bytes : std::vector<std::byte>();
}

// The bytes must make up whole sectors, as the division drops a remainder. They come by value
// because io takes a pointer that isn't const.
void VolumeOfGroup::write(std::uint64_t first, std::vector<std::byte> bytes) {
  const Common::Error error = plextor_.plextorIo().io(IoOp::Write, first, bytes.data(), bytes.size() / sectorSize);
  if (error.failed()) throw std::runtime_error("can't write a volume");
}
