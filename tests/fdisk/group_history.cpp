/*
 * Plays steps on simulated disks and compares what the volumes then read with a model of what was
 * written last. run leaves out a step that makes no sense and hands the others to handleDisks,
 * write, settle or changeGroup, after which check judges the result. Each sector that fill writes
 * bears a mark of its volume, version and place, so that a read tells whose data it got. The
 * stamps of the databases tell which disks took part in which store. What contradicts the model is
 * thrown as a Failure, while story keeps the steps.
 */
#include "group_history.h"

#include <cstdio>
#include <cstring>

#include "core_support.h"
#include "fdisk/ldm/driver/ldm_simple_disk.h"
#include "fdisk/ldm/driver/op_request.h"
#include "fdisk/ldm/group/computer.h"
#include "fdisk/ldm/group/store.h"
#include "fdisk/ldm/group/vblk_image.h"

using namespace Fdisk;
using namespace Marks;
using Ldm::LdmVolumeState;

namespace Histories {

static constexpr std::uint64_t bytesPerSector = PagedDisk::bytesPerSector;

// Indexed by the value of Act, so the order has to follow that enum, and a new act needs its name
// at the same place.
static constexpr const char* names[] = {"take away",
                                        "put back",
                                        "put the others in place of these",
                                        "create",
                                        "delete",
                                        "grow",
                                        "shrink",
                                        "mirror",
                                        "unmirror",
                                        "replace column",
                                        "reactivate",
                                        "clear",
                                        "make basic",
                                        "add",
                                        "write",
                                        "copy",
                                        "keep an image of",
                                        "write the image back to",
                                        "change everything"};

// A mirrored volume 3 of size 8 on disks 1 and 2 gives: create V3 mirrored 8 on 1 2.
std::string tell(const Step& step) {
  static constexpr const char* types[] = {"",         "",       "simple", "spanned",         "striped",
                                          "mirrored", "RAID-5", "",       "mirrored stripes"};
  std::string text = names[static_cast<int>(step.act)];
  if (step.volume != 0) text += " V" + std::to_string(step.volume);
  if (step.act == Act::create) text += std::string(" ") + types[static_cast<int>(step.type)];
  // For replace, the size is the number of a column, and 0 is a valid one, so it is told even
  // then.
  if (step.size != 0 || step.act == Act::replace) text += " " + std::to_string(step.size);
  if (step.volume != 0 && !step.disks.empty()) text += " on";
  for (const unsigned disk : step.disks) text += " " + std::to_string(disk);
  if (step.isElsewhere) text += " elsewhere";
  if (step.writes != never) text += ", the power goes after " + std::to_string(step.writes) + " writes";
  return text;
}

// In FailedRedundancy a part is gone while the rest still suffices, so the volume is expected to
// be read like a healthy one.
static bool isReadable(const LdmLocation& volume) {
  const auto state = static_cast<LdmVolumeState>(volume.state);
  return state == LdmVolumeState::Healthy || state == LdmVolumeState::FailedRedundancy;
}
static bool isHealthy(const LdmLocation& volume) {
  return static_cast<LdmVolumeState>(volume.state) == LdmVolumeState::Healthy;
}
static bool isRedundant(LdmVolType type) { return hasMirrors(type) || hasParity(type); }

/// A computer with the disks that are there.
struct History::Bench {
  // Disks are numbered from 1 in the order of their slots: with slots 2 and 5 present, disk 2 is
  // slot 5. The bench works on the disks of the history itself, so its changes stay. It keeps the
  // slots that were present at its making; after a disk comes or goes, a new bench is needed.
  explicit Bench(History& history) : slots(history.present.begin(), history.present.end()), core(disksOf(history)) {}
  static std::vector<SimpleDisk*> disksOf(History& history) {
    std::vector<SimpleDisk*> disks;
    for (const unsigned slot : history.present) disks.push_back(&history.slots_[slot].disk);
    return disks;
  }
  // A slot that isn't there, such as 0, gets the number behind the last disk.
  std::uint32_t idOf(unsigned slot) const {
    return static_cast<std::uint32_t>(std::ranges::find(slots, slot) - slots.begin()) + 1;
  }
  unsigned slotOf(std::uint32_t id) const { return id != 0 && id <= slots.size() ? slots[id - 1] : 0; }
  // Goes by the GUID, since ids of portions hold for one bench alone. Without a match, no disk
  // that is there shows the volume. The pointer must not outlive the bench.
  const PSPortion* find(const Volume& volume) const {
    for (const auto& [id, portion] : core.head()) {
      const auto* location = portion.freeSpace ? nullptr : portion.locationAs<LdmLocation>();
      if (location && location->volumeGuid == volume.guid) return &portion;
    }
    return nullptr;
  }
  std::vector<unsigned> slots;
  CoreBench core;
};

// The truth.

bool History::holds(const Place& place, unsigned number, unsigned version) const {
  // Versions count from 1. The length is that of one column: 96 sectors in 2 data columns make 48
  // in each. What lies behind it isn't part of this version and isn't compared.
  const std::uint64_t length = volumes.at(number).versions[version - 1].length / place.shape.dataColumns();
  for (std::uint64_t i = 0; i < place.size && place.offset + i < length; ++i) {
    const std::uint64_t offset = place.offset + i;
    const Mark mark = place.shape.markAt(number, version, place.column, offset);
    if (!holdsMark(slots_[place.disk].disk.at(place.start + i), mark)) return false;
  }
  return true;
}

/// Whether the disks hold it all, in any of the places.
bool History::isAvailable(unsigned number, unsigned version, const Slots& disks, const std::set<Place>& places) const {
  // Collects for each sector of a column which columns are found, from whatever disk. It takes as
  // many different ones as hold data: of RAID-5 on three disks any two will do, and the next
  // sector may use another two. A second copy of the same column adds nothing. Without places
  // there is no shape to try, and the answer is no.
  const Volume& volume = volumes.at(number);
  // Different shapes spread the same data differently, so their columns can't be combined, and one
  // shape has to suffice alone.
  std::set<Shape> shapes;
  for (const Place& place : places) shapes.insert(place.shape);
  return std::ranges::any_of(shapes, [&](const Shape& shape) {
    const std::uint64_t length = volume.versions[version - 1].length / shape.dataColumns();
    std::vector<std::set<std::uint64_t>> found(length);
    for (const Place& place : places) {
      if (place.shape != shape || !disks.contains(place.disk)) continue;
      for (std::uint64_t i = 0; i < place.size && place.offset + i < length; ++i) {
        std::set<std::uint64_t>& columns = found[place.offset + i];
        if (columns.contains(place.column) || place.start + i >= PagedDisk::diskSectors) continue;
        const Mark mark = shape.markAt(number, version, place.column, place.offset + i);
        if (holdsMark(slots_[place.disk].disk.at(place.start + i), mark)) columns.insert(place.column);
      }
    }
    return std::ranges::all_of(found, [&](const auto& columns) { return columns.size() >= shape.dataColumns(); });
  });
}

Slots History::availableVersions(unsigned number, const Slots& disks) {
  Slots found;
  for (unsigned version = 1; version <= volumes[number].versions.size(); ++version) {
    if (isAvailable(number, version, disks)) found.insert(version);
  }
  return found;
}

/// After the user has wiped or replaced what a disk held.
void History::forgetLost() {
  // Without this, check would report data as lost that a step has wiped on purpose.
  for (auto& [number, volume] : volumes) {
    std::erase_if(volume.newest,
                  [&, number = number](unsigned version) { return !isAvailable(number, version, everySlot); });
  }
}

/// The newest database goes to all disks. What the others knew of volumes that they have nothing of is forgotten.
void History::readStamps() {
  // Starts each disk on a computer of its own, to get its own stamp and not that of a newer one.
  // The new stamps are only gathered at first, as newestOf below must still see the old ones. Each
  // reached disk then adds the past of the newest to its own, but its line is replaced, so that
  // line holds just the stores that led to this database.
  std::map<unsigned, std::uint64_t> reached;
  Slots before;
  for (const unsigned slot : present) {
    const Ldm::LdmComputer alone = Ldm::startLdm({{1, &slots_[slot].disk}});
    const std::uint64_t stamp = alone.groups.empty() ? 0 : alone.groups.front().dbTimestamp;
    if (stamp == slots_[slot].stamp) continue;
    reached[slot] = stamp;
    before.insert(slot);
  }
  if (reached.empty()) return;
  const std::set<std::uint64_t> past = newestOf(before).past, line = newestOf(before).line;
  for (const auto& [slot, stamp] : reached) {
    slots_[slot].stamp = stamp;
    slots_[slot].writes.reset();
    slots_[slot].past.insert(past.begin(), past.end());
    slots_[slot].past.insert(stamp);
    slots_[slot].line = line;
    slots_[slot].line.insert(stamp);
  }
}

// The disks must not be empty, as there would be no element to take. Of several with the same
// stamp, the lowest slot wins.
const Slot& History::newestOf(const Slots& disks) const {
  return slots_[*std::ranges::max_element(disks, {}, [&](unsigned disk) { return slots_[disk].stamp; })];
}

// Tells whether the disks that are there can know of this version. Its stamp must not be later
// than their newest, and must lie in the past of one of them, unless no disk at all has it. If
// only a disk that is away knows stamp 5, the answer is no, though the others are at 7. It reads
// usable_, so list must have come to the volume before.
bool History::isKnown(unsigned volume, unsigned version) {
  const std::uint64_t stamp = volumes[volume].version(version).stamp;
  // Of a volume that only some disks know, the others learn no more than these bring.
  const bool isOfGroup = newestOf(present).line.contains(volumes[volume].versions.front().stamp);
  const auto knows = [&](unsigned slot) {
    return slots_[slot].past.contains(stamp) &&
           (isOfGroup || std::ranges::count(volumes[volume].places, slot, &Place::disk) != 0);
  };
  // Other systems don't note who was there when they wrote: an old copy of a disk looks like one that was only away.
  const std::set<std::uint64_t>& past = newestOf(present).past;
  const auto isNoted = [&](std::uint64_t store) { return !unnoted_.contains(store); };
  const bool isOnTwin =
      std::ranges::any_of(usable_[volume], [&](const Place& place) { return slots_[place.disk].hasTwin; });
  // One noted store at or after the version's own stamp is enough to tell an old copy from the
  // current disk.
  if (isOnTwin && std::none_of(past.lower_bound(stamp), past.end(), isNoted)) return false;
  return stamp <= stampOf(present) && (std::ranges::none_of(everySlot, knows) || std::ranges::any_of(present, knows));
}

History::Knowledge History::look() {
  Knowledge now{stampOf(present), stampOf(everySlot), {}};
  for (const auto& [number, volume] : volumes) {
    const auto isKnownNow = [&, number = number](unsigned version) { return isKnown(number, version); };
    if (std::ranges::any_of(volume.newest, isKnownNow)) now.volumes.insert(number);
  }
  return now;
}

/// The disks that are there have stored the group. If none of them knew of a volume's newest data, they may well call
/// what they have the newest: only the user can tell then.
void History::noteStore(const Knowledge& before) {
  // With the present disks at 5 and one that is away at 7, this store starts a second line beside
  // the other's. The flag then stays for the rest of the history.
  isApart |= before.store < before.newestStore;
  for (auto& [number, volume] : volumes) {
    // A disk may have brought it back since.
    const bool isDeleted = newestOf(present).line.contains(volume.deletion) && !Bench(*this).find(volume);
    if (volume.newest.empty() || isDeleted || before.volumes.contains(number)) continue;
    std::set<Place> places = volume.places;
    places.insert(volume.givenUp.begin(), volume.givenUp.end());
    for (unsigned version = 1; version <= volume.versions.size(); ++version) {
      if (!isAvailable(number, version, present, places)) continue;
      // A version that already was among the newest keeps its own stamp, on which isKnown rests.
      if (volume.newest.insert(version).second) volume.version(version).stamp = stampOf(present);
    }
  }
}

bool History::wasUsedApart(unsigned disk) const {
  return std::ranges::none_of(present, [&](unsigned one) { return slots_[one].past.contains(slots_[disk].stamp); });
}

// A write changes no stamp, so disks at the same stamp can only be told apart by how many writes
// they have seen.
std::ptrdiff_t History::countWrites(std::uint64_t stamp) const {
  std::ptrdiff_t writes = 0;
  for (const auto& [number, volume] : volumes) writes += std::ranges::count(volume.versions, stamp, &Version::stamp);
  return writes;
}

// The steps.

bool History::makesSense(const Step& step) const {
  // Disk 0 stands for one that is missing, as when the lost half of a mirror is taken off, and
  // passes as present. Others must be both there and members, since a disk that was cleared stays
  // present but leaves the group.
  const auto isPresent = [&](unsigned disk) { return disk == 0 || (present.contains(disk) && members.contains(disk)); };
  const unsigned first = step.disks.empty() ? 0 : step.disks.front();
  const bool needsVolume = step.volume != 0 && step.act != Act::create;
  if (needsVolume && !shown.contains(step.volume)) return false;
  switch (step.act) {
    case Act::take:
    case Act::keep:
      return isPresent(first);
    case Act::putBack:
      return members.contains(first) && !present.contains(first);
    case Act::swap:
      return !std::ranges::includes(present, members);
    case Act::add:
      return !members.contains(first) && std::ranges::any_of(present, isPresent);
    case Act::copy:
      return isPresent(first) && !members.contains(step.disks[1]);
    case Act::restore:
      // With the same stamp, nothing tells the old state from what was written since, nor two old ones from each other.
      return present.contains(first) && kept.contains(first) && kept.at(first).stamp != slots_[first].stamp &&
             std::ranges::all_of(members, [&](unsigned disk) {
               // An image kept after one write at stamp 5 is refused while another disk at 5 has
               // seen two. A disk without a number of its own counts all writes at that stamp.
               const Slot &other = slots_[disk], &image = kept.at(first);
               return other.stamp != image.stamp || other.writes.value_or(countWrites(image.stamp)) == image.writes;
             });
    default:
      return std::ranges::all_of(step.disks, isPresent) && std::ranges::any_of(present, isPresent);
  }
}

void History::handleDisks(const Step& step) {
  if (step.act == Act::swap) {
    Slots others;
    std::ranges::set_difference(members, present, std::inserter(others, others.end()));
    present = others;
    return;
  }
  const unsigned disk = step.disks.front();
  if (step.act == Act::take) present.erase(disk);
  if (step.act == Act::putBack) present.insert(disk);
  if (step.act == Act::keep) kept[disk] = slots_[disk];
  // Fixed now, as later writes at this stamp would raise the count, and makesSense needs that of
  // this moment.
  if (step.act == Act::keep && !kept[disk].writes) kept[disk].writes = countWrites(slots_[disk].stamp);
  if (step.act == Act::copy) {
    const unsigned copy = step.disks[1];
    // Set before the slot is copied, so that both have it. The copy also gets the identity, by
    // which write knows the two as twins.
    slots_[disk].hasTwin = true;
    slots_[copy] = slots_[disk];
    members.insert(copy);
    present.insert(copy);
    if (step.size != 0) present.erase(disk);
    isApart = true;
    for (auto& [number, volume] : volumes) {
      // Runs over a copy of the set, since the loop inserts into the original. On the new disk
      // everything lies at the same sectors.
      for (Place place : std::set(volume.places)) {
        if (place.disk == disk) volume.places.insert((place.disk = copy, place));
      }
    }
  }
  if (step.act == Act::restore) {
    slots_[disk] = kept.at(disk);
    slots_[disk].hasTwin = true;
    members.insert(disk);
    isApart = true;
    forgetLost();
    for (auto& [number, volume] : volumes) {
      // The image may be all that is left of it.
      const Slots back = volume.newest.empty() ? Slots() : availableVersions(number, everySlot);
      if (!back.empty()) volume.newest.insert(*back.rbegin());
      for (const unsigned version : volume.newest) {
        // Moved beyond the stamp of the image, so that the restored disk alone doesn't count as
        // knowing the version: with the image at 6, a stamp of 4 becomes 7, and isKnown says no
        // while 6 is the newest present.
        std::uint64_t& stamp = volume.version(version).stamp;
        stamp = std::max(stamp, slots_[disk].stamp + 1);
      }
    }
  }
}

static Parameters asked(const CoreBench& core) {
  Parameters parameters = parametersFor(core.computer);
  parameters.set(Keys::realOperation, true);
  parameters.set(Keys::driverFactory, &core.computer.driverFactory());
  return parameters;
}

void History::create(Bench& bench, const Step& step) {
  std::deque<LdmOpRequest> requests;
  for (const unsigned disk : step.disks) {
    // The parts of a spanned volume add up to its size: 96 on three disks ask for 32 each. For
    // other types each request names the whole size.
    const bool isDivided = step.type == LdmVolType::Spanned;
    requests.push_back({bench.idOf(disk), isDivided ? step.size / step.disks.size() : step.size});
  }
  const PSDriver* driver = bench.core.computer.driverFactory().findDriver(Scheme::ldm);
  const auto room = std::ranges::find_if(
      bench.core.head(), [&](const auto& entry) { return driver && entry.second.ownerId == driver->id(); });
  if (room == bench.core.head().end()) throw Error(ErrorCode::noDriver);
  Parameters parameters = asked(bench.core);
  parameters.set(Keys::portionId, room->first);
  if (!step.disks.empty()) parameters.set(Keys::diskId, bench.idOf(step.disks.front()));
  parameters.set(Keys::volumeType, step.type);
  parameters.set(Keys::volumeSize, step.size);
  parameters.set(Keys::stripeSize, static_cast<std::uint32_t>(stripe));
  parameters.set(Keys::opRequest, std::move(requests));
  const Created created = bench.core.stage.Create(parameters);
  throwIfFailed(created.error);
  // The volume enters the model only once its creation has succeeded, and without a version;
  // changeGroup lets fill write the first. If a cut ends the creation, there is no entry, though
  // disks may have the volume.
  const std::uint32_t portion = findVolume(bench.core.computer, created.id).portionId();
  volumes[step.volume] = {.guid = bench.core.head().at(portion).locationAs<LdmLocation>()->volumeGuid};
}

// Starts from what is on the disks, as after a restart, so nothing in memory passes from one step
// to the next. Errors leave as exceptions, which changeGroup turns into lastError_.
void History::change(const Step& step) {
  Bench bench(*this);
  CoreBench& core = bench.core;
  if (step.act == Act::create) return create(bench, step);
  if (step.act == Act::makeBasic) return Operation::makeDiskBasic(core.computer, bench.idOf(step.disks.front()));
  if (step.act == Act::add) {
    const std::uint32_t id = bench.idOf(step.disks.front());
    // Disks 3, 6 and so on become GPT disks, so that a group of three or more has both kinds.
    Operation::initialiseDisk(core.computer, id, step.disks.front() % 3 == 0 ? Scheme::gpt : Scheme::mbr);
    return Operation::makeDiskDynamic(core.computer, id);
  }
  Parameters parameters = asked(core);
  if (step.act == Act::clear) {
    parameters.set(Keys::diskId, bench.idOf(step.disks.front()));
    return throwIfFailed(core.stage.ClearDisk(parameters));
  }
  const PSPortion* portion = bench.find(volumes.at(step.volume));
  if (!portion) throw Error(ErrorCode::noPortion);
  const LdmLocation& volume = *portion->locationAs<LdmLocation>();
  parameters.set(Keys::volumeId, volumeOfPortion(core.computer, portion->id()).id());
  if (step.act == Act::remove) return throwIfFailed(core.stage.Delete(parameters));
  const auto plexOn = [&](unsigned disk) -> std::uint32_t {
    for (const auto& [key, piece] : volume.subDisks) {
      if (disk == 0 ? piece.state == LdmExtentEntry::missingDisk : piece.diskId == bench.idOf(disk)) return piece.plex;
    }
    return 0;
  };
  std::deque<LdmOpRequest> requests;
  for (const unsigned disk : step.disks) {
    const bool grows = step.act == Act::grow;
    // Growing asks for what is added: from 64 to 96 that is 32. The minimum keeps the unsigned
    // difference at 0 where the wanted size is below the present one.
    requests.push_back({bench.idOf(disk), grows ? step.size - std::min(step.size, volume.size) : volume.size,
                        grows ? plexOn(disk) : 0});
  }
  if (step.act == Act::grow || step.act == Act::shrink) parameters.set(Keys::volumeSize, step.size);
  if (step.act == Act::grow) parameters.set(Keys::modifyVolumeType, true);
  if (step.act == Act::mirror) parameters.set(Keys::addMirror, true);
  if (step.act == Act::replace) parameters.set(Keys::replaceColumn, true);
  if (step.act == Act::replace) parameters.set(Keys::stripeIndex, static_cast<std::uint32_t>(step.size));
  if (step.act == Act::reactivate) parameters.set(Keys::reactivateVolume, true);
  if (step.act == Act::unmirror) parameters.set(Keys::removeMirror, true);
  if (step.act == Act::unmirror) parameters.set(Keys::plexIndex, plexOn(step.disks.front()));
  parameters.set(Keys::opRequest, std::move(requests));
  throwIfFailed(core.stage.Change(parameters));
}

// A disk that is in no group gives an empty database, not an error. The heads go in before
// readRecords, which gets no other word of where the records lie.
static Ldm::Database databaseOf(PagedDisk& disk) {
  Ldm::Database database;
  const Ldm::LdmComputer alone = Ldm::startLdm({{1, &disk}});
  if (alone.groups.empty()) return database;
  static_cast<Ldm::DatabaseHeads&>(database) = alone.groups.front().disks.front().heads;
  std::ignore = Ldm::readRecords(disk, database);
  return database;
}

// Numbers and counts must be in vmdb before it is copied over the front of the drawn area. Records
// that don't fit end in a Failure before anything is written. The timestamp stays, so readStamps
// sees no new store in this.
static void writeDatabase(PagedDisk& disk, Ldm::Database& database, std::uint64_t store) {
  const std::uint32_t slots = database.vmdb.lastVblkIndex.value();
  if (Ldm::packRecords(database.records, slots).failed()) throw Failure{"test", "no room"};
  database.vmdb.committedLogId = database.vmdb.pendingLogId = store;
  Ldm::countRecords(database.records, database.vmdb);
  std::vector<std::byte> area = Ldm::drawVblkArea(database.records, database.vblkArea, slots);
  std::memcpy(area.data(), &database.vmdb, sizeof database.vmdb);
  std::ignore = Ldm::writeSectors(disk, database.vblkAreaStart, area);
}

template <class Fields>
static auto& commitIdOf(Fields& fields) {
  if constexpr (requires { fields.LogId; }) {
    return fields.LogId;
  } else {
    return fields.LogComId;
  }
}

// Climbs from a piece or a plex to its volume. A record that belongs to no volume runs out of
// parents, and the answer is no.
static bool isOfVolume(const Ldm::Records& records, const Ldm::Vblk& record, const LdmLocation::DatabaseGuid& guid) {
  const Ldm::Vblk* volume = &record;
  while (volume && volume->kind() != Ldm::VblkKind::Volume) volume = records.parentOf(*volume);
  return volume && volume->as<Ldm::VolumeFields>()->GUID == guid;
}

/// Of the steps in which Windows makes a volume, the last that changes this record of it. It numbers each.
static std::uint64_t lastStepWith(const Ldm::Records& records, const Ldm::Vblk& record) {
  // The layout is noted in the plex, so for a volume its first child is asked, and it must have
  // one. For a subdisk fields is null, which counts as no parity.
  const Ldm::Vblk* plex = record.kind() == Ldm::VblkKind::Volume ? records.childrenOf(record).front() : &record;
  const auto* fields = plex->as<Ldm::PlexFields>();
  const bool isParity = fields && fields->Layout == Ldm::PlexFields::raid;
  // With last at 10 in forgetMembers, the pieces of a new RAID-5 volume get 11, its plex 13 and
  // the volume 15. Without parity, pieces and plex get 11 and the volume 14. The highest becomes
  // the number of the store.
  if (record.kind() == Ldm::VblkKind::Volume) return isParity ? 5 : 4;
  return isParity ? 3 : 1;
}

/// Where the disks that are there still know the volume on those that are away.
std::set<Place> History::placesAway(unsigned number) {
  DM::SectorDisks disks;
  for (const unsigned slot : present) disks[slot] = &slots_[slot].disk;
  const Ldm::LdmComputer computer = Ldm::startLdm(disks);
  std::set<Place> places;
  for (const Place& place : volumes.at(number).places) {
    if (present.contains(place.disk)) continue;
    // The disk that is away gives its own GUID, by which the records of the others name it, and
    // the start of its public region. Places count from the start of the disk, records from that
    // region: with 63 and a Start of 100, the place is at 163.
    const Ldm::PrivHead head = databaseOf(slots_[place.disk].disk).privHead;
    for (const Ldm::LdmDiskGroup& group : computer.groups) {
      const Ldm::Vblk* volume = group.findVolumeByGuid(volumes.at(number).guid);
      const Ldm::Vblk* disk = group.records.findDiskByGuid(head.diskGuid.text());
      const auto isThere = [&](const Ldm::Vblk* piece) {
        const auto& fields = *piece->as<Ldm::SubdiskFields>();
        return fields.DiskRID == disk->rid && head.pubStart.value() + fields.Start == place.start;
      };
      if (volume && disk && std::ranges::any_of(group.records.piecesOf(*volume), isThere)) places.insert(place);
    }
  }
  return places;
}

/// Makes the last store one of another system: only records that it has changed get its number, not those of the disks
/// that were there.
void History::forgetMembers(const std::array<Slot, slotCount + 1>& before, const Step& step) {
  // Works after the store, by comparing old and new records. old becomes the newest earlier
  // database of the disks that have changed, and last the highest number that one of them had.
  Ldm::Database old;
  std::uint64_t last = 0;
  Slots reached;
  std::set<std::uint64_t> stamps;
  for (const unsigned slot : present) {
    if (slots_[slot].disk == before[slot].disk) continue;
    reached.insert(slot);
    PagedDisk disk = before[slot].disk;
    Ldm::Database database = databaseOf(disk);
    last = std::max(last, database.vmdb.committedLogId.value());
    stamps.insert(database.vmdb.timestamp.value());
    if (database.vmdb.timestamp.value() > old.vmdb.timestamp.value()) old = std::move(database);
  }
  for (const unsigned slot : reached) {
    Ldm::Database database = databaseOf(slots_[slot].disk);
    if (database.vmdb.timestamp.value() <= old.vmdb.timestamp.value()) continue;
    // It also notes which disks are missing.
    const bool missesDisks = database.records.count(Ldm::VblkKind::Disk) > reached.size();
    std::uint64_t steps = database.records.size() != old.records.size() || missesDisks ? 1 : 0;
    for (Ldm::Vblk& record : database.records) {
      const Ldm::Vblk* then = old.records.findRecordByRid(record.rid);
      const bool isMade = step.act == Act::create && isOfVolume(database.records, record, volumes[step.volume].guid);
      std::visit(
          [&](auto& fields) {
            const auto* known = then ? then->as<std::remove_reference_t<decltype(fields)>>() : nullptr;
            // The old number goes back in before the comparison, else records would differ by it
            // alone. A record that is otherwise the same keeps it, and a changed one gets a number
            // beyond last.
            commitIdOf(fields) = known ? commitIdOf(*known) : 0;
            if (known && fields == *known) return;
            const std::uint64_t lastStep = isMade ? lastStepWith(database.records, record) : 1;
            commitIdOf(fields) = last + lastStep;
            steps = std::max(steps, lastStep);
          },
          record.fields);
      if (auto* volume = record.as<Ldm::VolumeFields>(); volume && isMade) volume->Id = 0;
    }
    // Where no record has changed and the disks agreed before, the store is taken back as a whole.
    // Disks with different stamps do need it, to come to one state.
    if (steps == 0 && stamps.size() == 1) {
      slots_ = before;  // it has nothing to store
      return;
    }
    writeDatabase(slots_[slot].disk, database, last + steps);
    unnoted_.insert(database.vmdb.timestamp.value());
  }
}

void History::changeGroup(const Step& step) {
  const std::array before = slots_;
  const Knowledge known = look();
  const std::map<unsigned, std::set<Place>> wasListed = listed_;
  const std::map<unsigned, LdmLocation> wasShown = shown;
  std::map<unsigned, bool> wasHere;  // whether the newest data of the volumes are on the disks that are there
  for (auto& [number, volume] : volumes) {
    wasHere[number] = std::ranges::any_of(
        volume.newest, [&, number = number](unsigned version) { return isAvailable(number, version, present); });
  }

  std::set<LdmLocation::DatabaseGuid> wereThere;
  // After a cut nobody tells the GUID of the volume that was being made. It is found below as the
  // one that isn't in this set.
  if (step.act == Act::create && step.writes != never) {
    const Bench bench(*this);
    for (const auto& [id, portion] : bench.core.head()) {
      const auto* location = portion.freeSpace ? nullptr : portion.locationAs<LdmLocation>();
      if (location) wereThere.insert(location->volumeGuid);
    }
  }

  PagedDisk::wasCut = false;
  PagedDisk::writesLeft = step.writes;
  lastError_ = CoreBench::reasonOf([&] { change(step); });
  // The limit holds for the change alone: the writes of forgetMembers and fill below must not run
  // into it.
  PagedDisk::writesLeft = never;
  const bool isDone = lastError_ == 0;
  if (!isDone) {
    char code[20];
    std::snprintf(code, sizeof code, ": error 0x%X", lastError_);
    story += code;
  }
  if (PagedDisk::wasCut && isDone) throw Failure{"an error is hidden", "a write failed, and nobody says so"};
  // A refused step must leave each member byte for byte as it was, and then there is nothing more
  // to judge. A disk that is only about to join is exempt, as it may have been initialised by
  // then.
  if (!isDone && !PagedDisk::wasCut) {
    for (const unsigned slot : present) {
      if (members.contains(slot) && !(slots_[slot].disk == before[slot].disk)) {
        throw Failure{"a refusal changes a disk", "disk " + std::to_string(slot)};
      }
    }
    return;
  }
  wasCut_ |= PagedDisk::wasCut;
  // Comes before readStamps, which must not see a store that forgetMembers takes back. After the
  // first cut in a history it is left out.
  if (step.isElsewhere && !wasCut_) forgetMembers(before, step);
  readStamps();
  if (stampOf(present) != known.store) noteStore(known);

  if (step.act == Act::create && !isDone) {
    const Bench bench(*this);
    for (const auto& [id, portion] : bench.core.head()) {
      const auto* location = portion.freeSpace ? nullptr : portion.locationAs<LdmLocation>();
      if (location && !wereThere.contains(location->volumeGuid)) unfilled_.insert(location->volumeGuid);
    }
  }
  // check comes first, because fill needs the size and the places that list finds for the new
  // volume.
  if (step.act == Act::create) return isDone ? (check(), fill(step.volume)) : void();
  if (step.act == Act::add) {
    members.insert(step.disks.front());
    slots_[step.disks.front()].identity = ++nextIdentity_;
    return;
  }
  if (step.act == Act::clear || step.act == Act::makeBasic) {
    const unsigned disk = step.disks.front();
    const unsigned identity = slots_[disk].identity;
    slots_[disk] = {};
    members.erase(disk);
    // Nobody can know that a copy which is away still has what is newest.
    Slots others = everySlot;
    // Leaves out the copies of this very disk that are away. With version 3 only on such a copy
    // and 2 on the rest, 2 is accepted as newest beside 3.
    std::erase_if(others, [&](unsigned slot) { return slots_[slot].identity == identity && !present.contains(slot); });
    for (auto& [number, volume] : volumes) {
      const auto isOnCopy = [&, number = number](unsigned version) {
        return isAvailable(number, version, everySlot) && !isAvailable(number, version, others);
      };
      const Slots left = availableVersions(number, others);
      if (!left.empty() && !volume.newest.empty() && std::ranges::all_of(volume.newest, isOnCopy))
        volume.newest.insert(*left.rbegin());
    }
    for (const auto& [number, volume] : volumes) {
      if (step.act == Act::clear || volume.newest.empty()) continue;
      if (isAvailable(number, *volume.newest.rbegin(), everySlot)) continue;
      throw Failure{"lost data", nameOf(number) + " was on a disk that became basic"};
    }
    forgetLost();
    // Who isn't there doesn't know that the disk won't come back.
    isApart |= !std::ranges::includes(present, members);
    list();
    for (const auto& [number, places] : wasListed) {
      Volume& volume = volumes.at(number);
      // Where nobody is left who took part in the last store, the others go on from an older one.
      if (shown.contains(number) || stampOf(present) < known.store) continue;
      for (const unsigned version : Slots(volume.newest)) {
        const bool isRest = isRedundant(wasShown.at(number).volumeType);  // else the user has picked its only disk
        // What was redundant must outlive the disk: if the rest still holds such a version in its
        // old places, giving the volume up is a failure.
        if (isRest && isAvailable(number, version, present, places)) {
          throw Failure{"lost data", nameOf(number) + " is given up, though the other disks hold it"};
        }
      }
      volume.newest.clear();
    }
    return;
  }
  Volume& volume = volumes.at(step.volume);
  // After a cut that left no trace, nobody knows of the change.
  const bool isStored = isDone || stampOf(present) != known.store;
  if (step.act == Act::remove && isStored) {
    volume.newest.clear();
    // noteStore looks for this stamp in the line of the newest disk to tell whether the group
    // knows of the deletion.
    if (stampOf(present) != known.store) volume.deletion = stampOf(present);
  }
  // Who mirrors what an old copy of a disk has goes on with that.
  const auto isOfTwin = [&](const Place& place) { return slots_[place.disk].hasTwin; };
  if (step.act == Act::mirror && shownVersion_.contains(step.volume) &&
      std::ranges::any_of(usable_[step.volume], isOfTwin)) {
    volume.newest.insert(shownVersion_[step.volume]);
  }
  if (step.act == Act::shrink) {
    // Holds after a cut too, when either size may be in force: of 96 shrunk to 64, the first 64
    // sectors belong to both.
    for (Version& version : volume.versions) version.length = std::min(version.length, step.size);
  }
  // Who lets a volume grow while a disk is missing that it had grown on goes on with what he has of it.
  if (step.act == Act::grow && isDone && !wasHere[step.volume]) {
    for (Version& version : volume.versions) {
      version.length = std::min(version.length, wasShown.at(step.volume).size);
    }
  }
  // Who takes a half off a mirror that can't be read, or gives up the newest one while it is missing, wants the other.
  const bool picks = isStored && !volume.newest.empty() &&  // where it was deleted, its old data are nobody's
                     (!wasHere[step.volume] || !isReadable(wasShown.at(step.volume)));
  if (step.act == Act::unmirror && picks) {
    // From here on, check doesn't insist that the volume can be read once all disks are back. Each
    // version left anywhere is accepted, as the user may choose it.
    picked.insert(step.volume);
    for (const unsigned version : availableVersions(step.volume, everySlot)) {
      if (volume.newest.insert(version).second) volume.version(version).stamp = stampOf(present);
    }
  }
  if (step.act == Act::unmirror && isStored) {
    list();
    const std::set<Place> away = placesAway(step.volume);
    // Where what is left may be put together of old and new pieces, the missing half comes back with its disk. Other
    // systems leave no trace of it.
    const bool isLeftInDoubt = picks && shown.contains(step.volume) && !isRedundant(shown.at(step.volume).volumeType) &&
                               !isHealthy(shown.at(step.volume));
    const auto isGivenUp = [&](const Place& place) {
      // On a disk that is there, the new list decides. On one that is away, a place goes only if
      // the missing half was meant, no present database names it, the disk wasn't used apart, and
      // the place wasn't last seen in a volume without redundancy.
      if (present.contains(place.disk)) return !listed_[step.volume].contains(place);
      const bool comesBack = isLeftInDoubt && !step.isElsewhere;
      return step.disks.front() == 0 && !comesBack && !away.contains(place) && !volume.alone.contains(place) &&
             !wasUsedApart(place.disk);
    };
    // Kept before they are erased, as noteStore and write still look at these places.
    std::ranges::copy_if(volume.places, std::inserter(volume.givenUp, volume.givenUp.end()), isGivenUp);
    std::erase_if(volume.places, isGivenUp);
    // Of two that contradict each other, the user has chosen one.
    if (volume.newest.size() > 1 || isLeftInDoubt) {
      std::erase_if(volume.newest, [&](unsigned version) { return !isAvailable(step.volume, version, everySlot); });
    }
  }
  if (step.act == Act::reactivate && isDone && !isRedundant(wasShown.at(step.volume).volumeType)) {
    if (!isHealthy(wasShown.at(step.volume))) volume.newest.clear();  // the user takes it as it is
  } else if (step.act == Act::reactivate && isDone) {
    // Where another system was there when a RAID-5 volume was written, or later, nothing tells a disk that was put back
    // to an old state since from one that was only away. Without the third, the user takes what they have as it is.
    const auto isUnnoted = [&](unsigned version) {
      return unnoted_.lower_bound(volume.version(version).stamp) != unnoted_.end();
    };
    const bool isTaken = hasParity(wasShown.at(step.volume).volumeType) && !wasHere[step.volume] &&
                         std::ranges::any_of(volume.places, isOfTwin) && std::ranges::any_of(volume.newest, isUnnoted);
    if (isTaken) volume.newest.clear();
    check();
    // One that had failed may need a second wish, which overwrites old data.
    const bool hadFailed = !isReadable(wasShown.at(step.volume));
    // A disk that another system has used apart may go on doubting a column, until a change brings it back.
    const auto staysOut = [&](unsigned slot) {
      return slots_[slot].stamp != stampOf(present) && unnoted_.contains(slots_[slot].stamp);
    };
    const bool isDoubted = hasParity(wasShown.at(step.volume).volumeType) && std::ranges::any_of(present, staysOut);
    const auto isDoneWith = [&](const LdmLocation& now) {
      return hadFailed || isDoubted ? isReadable(now) : isHealthy(now);
    };
    // Other systems have no place for what the user says of a disk that may be older.
    if (!step.isElsewhere && (!shown.contains(step.volume) || !isDoneWith(shown.at(step.volume)))) {
      throw Failure{"wrong state", "V" + std::to_string(step.volume) + " isn't healthy after its reactivation"};
    }
  }
}

/// As another system does, which writes also what has lost a disk, but notes in the database what is missing.
void History::write(const Step& step) {
  const unsigned number = step.volume;
  const auto canBeWritten = [&] {
    return shown.contains(number) && isReadable(shown.at(number)) &&
           (isRedundant(shown.at(number).volumeType) || isHealthy(shown.at(number)));
  };
  if (!canBeWritten()) return;
  const auto mayKeepIt = [&](const Place& place) { return members.contains(place.disk) && wasUsedApart(place.disk); };
  const Volume& written = volumes.at(number);
  // A member that was used apart may still hold the version shown now, so that one stays among the
  // newest beside the one written here.
  const bool splits =
      (std::ranges::any_of(written.places, mayKeepIt) || std::ranges::any_of(written.givenUp, mayKeepIt)) &&
      shownVersion_.contains(number) && !written.newest.empty();  // where it was deleted, its old data are nobody's
  const auto isTwin = [&](unsigned one, unsigned two) {
    // Once a store has reached only one of the two, their stamps differ, and they no longer count
    // as twins. Identity 0 means that the disk has none.
    return one != two && slots_[one].identity != 0 && slots_[one].identity == slots_[two].identity &&
           slots_[one].stamp == slots_[two].stamp;
  };
  const auto hasTwinAmong = [&](const Slots& others, unsigned one) {
    return std::ranges::any_of(others, [&](unsigned two) { return isTwin(one, two); });
  };
  bool hasTwin = false;
  for (const unsigned one : present) {
    if (hasTwinAmong(present, one)) return;  // nobody could tell what was written
    hasTwin |= hasTwinAmong(members, one);
  }
  DM::SectorDisks disks;
  for (const unsigned slot : present) disks[slot] = &slots_[slot].disk;
  Ldm::LdmComputer computer = Ldm::startLdm(disks);
  if (computer.groups.size() != 1) return;
  Ldm::LdmDiskGroup& group = computer.groups.front();
  const bool misses = std::ranges::count(group.disks, Ldm::LdmDiskType::Missing, &Ldm::LdmDisk::diskType) != 0;
  const bool isDeletedElsewhere = volumes.at(number).newest.empty();
  // The store gives the disks that are there a newer stamp, so that those which miss the coming
  // write can be recognised as older.
  if (misses || hasTwin || isDeletedElsewhere || !isHealthy(shown.at(number))) {
    const Knowledge known = look();
    const std::array before = slots_;
    if (Ldm::storeDatabase(group, disks).failed()) return;
    if (step.isElsewhere && !wasCut_) forgetMembers(before, step);
    story += " (the database is stored first)";
    // The order is that of changeGroup: stamps first, as noteStore uses them, then check, which
    // renews the lists that the tests below read.
    readStamps();
    noteStore(known);
    check();
    if (!canBeWritten()) return;
    // Nor could anybody where the store hasn't reached the disk, which stays stalled.
    const auto isLikeTwin = [&](const Place& place) { return hasTwinAmong(members, place.disk); };
    if (std::ranges::any_of(usable_[number], isLikeTwin)) return;
    const auto isReached = [&](const Place& place) { return slots_[place.disk].stamp == stampOf(present); };
    const bool needsWord = isDeletedElsewhere || !isHealthy(shown.at(number));
    // A disk that kept its old stamp hasn't learned that the volume counts again, so each usable
    // place must lie on one at the newest stamp.
    if (needsWord && !std::ranges::all_of(usable_[number], isReached)) return;
  }
  const unsigned old = shownVersion_[number];
  fill(number);
  // Without the disks that know better, a volume may become two.
  if (splits) volumes.at(number).newest.insert(old);
}

// Writes past the driver to each usable place, parity included. The new version's number is the
// count of versions, which starts at 1. list must have run before, as size, places and the
// replaced version come from it. No stamp changes by this.
void History::fill(unsigned number) {
  Volume& volume = volumes.at(number);
  volume.newest.erase(shownVersion_[number]);
  volume.versions.push_back({shown.at(number).size, stampOf(present)});
  const auto version = static_cast<unsigned>(volume.versions.size());
  for (const Place& place : usable_[number]) {
    slots_[place.disk].writes.reset();
    for (std::uint64_t i = 0; i < place.size; ++i) {
      Mark mark = place.shape.markAt(number, version, place.column, place.offset + i);
      std::array<std::byte, bytesPerSector> sector{};
      std::memcpy(sector.data(), mark.data(), sizeof mark);
      std::ignore = slots_[place.disk].disk.io(IoOp::Write, place.start + i, sector.data(), 1);
    }
  }
  volume.newest.insert(version);
}

/// Disks that were used apart bring what they have as soon as they are used again.
void History::settleApart() {
  bool isWhole = true;
  for (const unsigned disk : Slots(members)) {
    // A small new volume on each member makes the group store its database there. If one is
    // refused, nothing is judged afterwards.
    run({Act::create, nextExtra_++, {disk}, unit, LdmVolType::Simple});
    isWhole &= lastError_ == 0;
  }
  if (!isWhole) return;
  for (const auto& [number, volume] : volumes) {
    // The newest data may come back in the volume itself or in a new one that checkBrought has
    // recognised; either will do.
    const auto isShown = [&, number = number](unsigned version) {
      return brought_[number].contains(version) || (shownVersion_.contains(number) && shownVersion_[number] == version);
    };
    if (volume.newest.empty() || picked.contains(number) || std::ranges::any_of(volume.newest, isShown)) continue;
    if (shown.contains(number) && !isReadable(shown.at(number))) continue;
    throw Failure{"lost data", "no volume has the newest data of " + nameOf(number)};
  }
}

/// With all disks back, of which none was used apart, everything can be made whole and changed again.
void History::settle() {
  const auto isThere = [&](unsigned disk) { return present.contains(disk); };
  if (!std::ranges::all_of(members, isThere)) return;
  if (isApart) return settleApart();
  const auto attempt = [&](const Step& step) {
    run(step);
    return lastError_ == 0;
  };
  // Of several old halves, the user still has to choose one.
  for (const unsigned number : std::set(picked)) {
    // Each round takes one half off, so it ends at the latest when no mirror is left. A refusal
    // ends it with a failure.
    while (shown.contains(number) && hasMirrors(shown.at(number).volumeType) && !isReadable(shown.at(number))) {
      if (attempt({Act::unmirror, number, {listed_[number].begin()->disk}})) continue;
      throw Failure{"refused without need", nameOf(number) + " keeps all its old halves"};
    }
  }
  // A disk that another system used may bring back what was deleted without it. The user deletes it again.
  const auto deleteAgain = [&] {
    // Over a copy, as each step renews shown. The same holds for the loops below.
    for (const auto& [number, volume] : std::map(shown)) {
      if (volumes[number].deletion != 0 && !isReadable(volume)) attempt({Act::remove, number});
    }
  };
  // Where something else lies in its place by now, it only shows without the disks that have deleted it.
  const auto deleteHidden = [&](unsigned disk) {
    const std::map<unsigned, LdmLocation> others = shown;
    Slots away;
    for (const unsigned other : members) {
      if (slots_[other].stamp != slots_[disk].stamp) away.insert(other);
    }
    for (const unsigned other : away) attempt({Act::take, 0, {other}});
    // Volumes that show only now were hidden by the disks just taken away.
    for (const auto& [number, volume] : std::map(shown)) {
      if (volumes[number].deletion != 0 && !others.contains(number)) attempt({Act::remove, number});
    }
    for (const unsigned other : away) attempt({Act::putBack, 0, {other}});
  };
  for (const auto& [number, volume] : std::map(shown)) {
    if (!isRedundant(volume.volumeType) || isHealthy(volume) || volumes[number].newest.empty()) continue;
    if (picked.contains(number)) continue;
    const auto isMissing = [](const auto& piece) { return piece.second.state == LdmExtentEntry::missingDisk; };
    if (std::ranges::any_of(volume.subDisks, isMissing)) continue;  // of a disk that was cleared
    if (attempt({Act::reactivate, number})) continue;
    deleteAgain();
    if (attempt({Act::reactivate, number})) continue;
    // A disk of it that another system used may stay out, with a volume that was deleted without it and whose place is
    // taken. Another disk can get its column.
    const auto takesColumn = [&, number = number](unsigned disk) {
      return std::ranges::any_of(std::array{0, 1, 2, 3}, [&](std::uint64_t column) {
        return attempt({Act::replace, number, {disk}, column});
      });
    };
    if (!unnoted_.empty() && hasParity(volume.volumeType) && std::ranges::any_of(Slots(members), takesColumn)) continue;
    throw Failure{"refused without need", "V" + std::to_string(number) + " can't be reactivated"};
  }
  for (const unsigned disk : members) {
    const auto create = [&] { return attempt({Act::create, nextExtra_++, {disk}, unit, LdmVolType::Simple}); };
    if (create()) continue;
    // If the disk refuses, its volumes are reactivated and deleted ones removed again before the
    // creation is tried anew, under a new number.
    for (const auto& [number, volume] : std::map(shown)) {
      const auto isOnDisk = [&](const Place& place) { return place.disk == disk; };
      if (std::ranges::any_of(usable_[number], isOnDisk)) attempt({Act::reactivate, number});
    }
    deleteAgain();
    if (create()) continue;
    if (unnoted_.contains(slots_[disk].stamp)) {
      deleteHidden(disk);
      if (create()) return settleApart();
    }
    throw Failure{"refused without need", "disk " + std::to_string(disk) + " doesn't take a new volume"};
  }
  // What is healthy after a change can do without any disk.
  const std::map<unsigned, LdmLocation> before = shown;
  for (const unsigned disk : Slots(members)) {
    // Past run, as nothing is to be changed here, only listed. The disk must be back before the
    // next one goes, so that just one is missing at a time.
    present.erase(disk);
    story += "  without disk " + std::to_string(disk) + "\n";
    list();
    for (const auto& [number, volume] : before) {
      if (!isRedundant(volume.volumeType) || !isHealthy(volume)) continue;
      if (shown.contains(number) && isReadable(shown.at(number))) continue;
      throw Failure{"wrong state", nameOf(number) + " was healthy, and fails without this disk"};
    }
    present.insert(disk);
  }
  list();
}

void History::run(const Step& step) {
  if (!makesSense(step)) return;
  // The step is told before it is done, so that a Failure inside it finds it in the story, such
  // as: [ 1 2 3 ] take away 2.
  story += "  [";
  for (const unsigned slot : present) {
    if (members.contains(slot)) story += " " + std::to_string(slot);
  }
  story += " ] " + tell(step);
  lastError_ = 0;
  switch (step.act) {
    case Act::take:
    case Act::putBack:
    case Act::swap:
    case Act::copy:
    case Act::keep:
    case Act::restore:
      handleDisks(step);
      break;
    case Act::write:
      write(step);
      break;
    case Act::settle:
      story += "\n";
      return settle();
    default:
      changeGroup(step);
  }
  story += "\n";
  check();
  // Of two halves that were written apart, the user has picked one.
  const bool picksHalf = step.act == Act::reactivate || step.act == Act::unmirror;
  // With 3 and 4 as the newest and 4 shown, 3 is dropped if the present disks hold it. If it is
  // only on disks that are away, it stays, as it may come back.
  if (picksHalf && lastError_ == 0 && shownVersion_.contains(step.volume)) {
    std::erase_if(volumes[step.volume].newest, [&](unsigned version) {
      return version != shownVersion_[step.volume] && isAvailable(step.volume, version, present);
    });
  }
}

// The judge.

/// Reads all volumes, too.
void History::list() {
  // These describe the present disks alone, while places, versions and newest of a volume last.
  // With no member there, they stay empty. Volumes are judged while they are listed, so list can
  // throw too.
  shown.clear();
  shownVersion_.clear();
  usable_.clear();
  listed_.clear();
  brought_.clear();
  const auto isThere = [&](unsigned disk) { return present.contains(disk); };
  if (std::ranges::any_of(members, isThere)) {
    const Bench bench(*this);
    for (auto& [number, volume] : volumes) {
      if (const PSPortion* portion = bench.find(volume)) checkVolume(number, *portion, bench);
    }
    for (const auto& [id, portion] : bench.core.head()) {
      const auto* location = portion.freeSpace ? nullptr : portion.locationAs<LdmLocation>();
      if (!location || unfilled_.contains(location->volumeGuid)) continue;
      const auto isThis = [&](const auto& each) { return each.second.guid == location->volumeGuid; };
      if (std::ranges::none_of(volumes, isThis)) checkBrought(portion);
    }
  }
}

void History::check() {
  list();
  const auto isThere = [&](unsigned disk) { return present.contains(disk); };
  for (auto& [number, volume] : volumes) {
    // Settled before the loop erases: of several contradicting versions some may be lost, but not
    // all, while a single one may not.
    const bool isContradictory = volume.newest.size() > 1;
    for (const unsigned version : Slots(volume.newest)) {
      if (isAvailable(number, version, everySlot)) continue;
      if (!isContradictory) {
        throw Failure{"lost data", "the newest data of " + nameOf(number) + " are on no disk any more"};
      }
      volume.newest.erase(version);
    }
    if (isContradictory && volume.newest.empty())
      throw Failure{"lost data", "neither half of " + nameOf(number) + " is left"};
    if (isApart || picked.contains(number) || volume.newest.empty() || !std::ranges::all_of(members, isThere)) continue;
    if (!shown.contains(number) || !isReadable(shown.at(number))) {
      throw Failure{"wrong state", nameOf(number) + (shown.contains(number) ? " has failed" : " is gone") +
                                       ", though all disks are back"};
    }
  }
}

// Notes what the group says of the volume, then reads it whole to find the version it holds.
// isKnown and checkHalves at the end rely on usable_, so that has to be filled first.
void History::checkVolume(unsigned number, const PSPortion& portion, const Bench& bench) {
  const auto& location = *portion.locationAs<LdmLocation>();
  shown.emplace(number, location);
  Volume& volume = volumes.at(number);
  Shape shape;
  if (location.volumeType == LdmVolType::Striped || location.volumeType == LdmVolType::MirroredStripes ||
      hasParity(location.volumeType)) {
    // Columns count from 0, so the highest plus one is their number. Missing pieces count too,
    // since the shape stays the same without them.
    for (const auto& [key, piece] : location.subDisks)
      shape.columns = std::max<std::uint64_t>(shape.columns, piece.column + 1);
    shape.chunk = location.chunkSize;
    shape.hasParity = hasParity(location.volumeType);
  }
  for (const auto& [key, piece] : location.subDisks) {
    const unsigned slot = bench.slotOf(piece.diskId);
    if (slot == 0 || piece.state == LdmExtentEntry::missingDisk) continue;
    const Place place{shape, piece.column, piece.volumeOffset, slot, piece.start, piece.size};
    volume.places.insert(place);
    listed_[number].insert(place);
    if (isRedundant(location.volumeType)) {
      // alone keeps how the place was last seen, so that a half which became a volume of its own
      // isn't given up with the mirror.
      volume.alone.erase(place);
    } else {
      volume.alone.insert(place);
    }
    if (DM::isUsable(piece, location.volumeType)) usable_[number].push_back(place);
  }
  // One without redundancy is only read when it may have been put together of old and new pieces, and says so.
  if (!isReadable(location) || (!isRedundant(location.volumeType) && !isHealthy(location))) return;

  std::vector<std::byte> data(location.size * bytesPerSector);
  if (portion.view().readExactly(0, data.data(), location.size).failed()) {
    throw Failure{"wrong state", nameOf(number) + " can't be read, though it is shown as readable"};
  }
  // From the latest down, the first version whose marks all fit is the one shown. A longer one is
  // compared up to the volume's size. If none fits, there is no entry, which is judged below.
  for (auto version = static_cast<unsigned>(volume.versions.size()); version != 0; --version) {
    const std::uint64_t length = std::min(volume.version(version).length, location.size);
    bool isThis = true;
    for (std::uint64_t i = 0; i < length && isThis; ++i) {
      isThis = holdsMark(&data[i * bytesPerSector], markOf(number, version, i));
    }
    if (!isThis) continue;
    shownVersion_[number] = version;
    break;
  }
  // Behind that, a volume that has grown was never written.
  const auto shortest = std::ranges::min_element(volume.versions, {}, &Version::length);
  std::vector<std::byte> written = data;
  // With versions of 64 and 96 sectors only the first 64 are judged, and without a version nothing
  // is.
  written.resize(shortest == volume.versions.end() ? 0 : std::min(data.size(), shortest->length * bytesPerSector));
  if (volume.newest.empty()) {
    if (hasDataOfAnother(number, written)) {
      throw Failure{"data of another", nameOf(number) + ", once deleted, reads " + describe(written)};
    }
    return;
  }
  // An old copy of a disk looks like one that was away. Without redundancy, nothing was written then.
  const auto isOfTwin = [&](const Place& place) { return slots_[place.disk].hasTwin; };
  const bool isOnTwin = std::ranges::any_of(usable_[number], isOfTwin);
  if (!isRedundant(location.volumeType) && isOnTwin && holdsOnly(number, written)) return;
  if (!shownVersion_.contains(number)) {
    throw Failure{hasDataOfAnother(number, data) ? "data of another" : "mixed data",
                  nameOf(number) + " reads " + describe(data)};
  }
  const unsigned found = shownVersion_[number];
  // Where no disk can know that there is anything newer, nothing else can be read.
  const bool isKnownToBeOld =
      !volume.newest.contains(found) &&
      std::ranges::any_of(volume.newest, [&](unsigned version) { return version > found && isKnown(number, version); });
  if (isKnownToBeOld) {
    throw Failure{"old data", nameOf(number) + " reads version " + std::to_string(found) + ", and version " +
                                  std::to_string(*volume.newest.rbegin()) + " is newer"};
  }
  checkHalves(number, found);
}

/// A volume that disks have brought which were used apart, and that the group has made a new one of.
void History::checkBrought(const PSPortion& portion) {
  const auto& location = *portion.locationAs<LdmLocation>();
  if (!isReadable(location) || (!isRedundant(location.volumeType) && !isHealthy(location))) return;
  std::vector<std::byte> data(location.size * bytesPerSector);
  if (portion.view().readExactly(0, data.data(), location.size).failed()) {
    throw Failure{"wrong state", "a volume that came back can't be read, though it is shown as readable"};
  }
  for (const auto& [number, volume] : volumes) {
    for (unsigned version = 1; version <= volume.versions.size(); ++version) {
      // The first sector tells which volume and version this should be. The rest must then agree,
      // or the data were put together from different ones.
      if (!holdsMark(data.data(), markOf(number, version, 0))) continue;
      const std::uint64_t length = std::min(volume.versions[version - 1].length, location.size);
      for (std::uint64_t i = 0; i < length; ++i) {
        if (holdsMark(&data[i * bytesPerSector], markOf(number, version, i))) continue;
        throw Failure{"mixed data", "a volume that came back reads " + describe(data)};
      }
      brought_[number].insert(version);
      return;
    }
  }
  // A cut may have come before anybody wrote it.
  if (std::ranges::all_of(data, [](std::byte byte) { return byte == std::byte{}; })) return;
  throw Failure{"mixed data", "a volume that came back reads " + describe(data)};
}

/// Each that counts as current may be read the next time.
void History::checkHalves(unsigned number, unsigned version) const {
  // Looks at the places themselves, as reading the volume may use just one copy and miss an old
  // one beside it.
  for (const Place& place : usable_.at(number)) {
    if (holds(place, number, version)) continue;
    throw Failure{"old data counts as new", "what disk " + std::to_string(place.disk) + " holds of " + nameOf(number) +
                                                " isn't what the others do"};
  }
}

/// Windows gives each disk a number of its own when it joins the group, and none later.
void History::numberDisksAsWindows() {
  for (const unsigned slot : present) {
    Ldm::Database database = databaseOf(slots_[slot].disk);
    std::uint64_t store = 0;
    for (Ldm::Vblk& record : database.records) {
      // Three disks get 2, 4 and 6, and 6 becomes the number of the store.
      if (auto* disk = record.as<Ldm::DiskFields>()) disk->LogId = store += 2;
    }
    writeDatabase(slots_[slot].disk, database, store);
  }
}

// Builds each kind of group once and then answers from the map; empty members mean that it isn't
// built yet. The answer is const, so a test needs its own copy to play steps on.
const History& History::of(unsigned disks, bool isOfWindows) {
  static std::map<std::pair<unsigned, bool>, History> made;
  History& history = made[{disks, isOfWindows}];
  if (!history.members.empty()) return history;
  for (unsigned disk = 1; disk <= disks; ++disk) {
    // The disk must be present before the change, as a bench sees no others. change is called
    // directly, since makesSense refuses to add a disk where no member is there yet.
    history.present.insert(disk);
    history.change({Act::add, 0, {disk}});
    history.members.insert(disk);
    history.slots_[disk].identity = ++history.nextIdentity_;
  }
  history.readStamps();
  if (isOfWindows) history.numberDisksAsWindows();
  return history;
}

}  // namespace Histories
