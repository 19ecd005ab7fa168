/*
 * Keeps what volumes held at one moment readable while writes to their drives go on. Volumes are
 * added first; freeze then guards all their sectors and registers the snapshot as a watcher, so
 * that beforeWrite can act ahead of a write. A small volume has its old sectors copied into memory
 * there, while a write to a larger one waits until its place leaves the guarded set, through read,
 * giveUp or vxSetBitmap. One mutex covers these sets and the list of waiting writes, and a
 * condition variable wakes the writers after a release.
 */
#include "platform/linux/voltrax_snapshots.h"

#include <algorithm>
#include <boost/icl/interval_set.hpp>
#include <cstring>
#include <list>
#include <map>
#include <set>

#include "common/rounding.h"
#include "common/trace.h"
#include "platform/linux/disks/volume.h"
#include "texts/drive_errors.h"

using Common::Error;

namespace {

using Range = boost::icl::right_open_interval<std::uint64_t>;
using Ranges = boost::icl::interval_set<std::uint64_t, std::less, Range>;

constexpr std::uint64_t largestKeptHere = 16 << 20;  // bytes, for they stay in memory

// Sectors in the three sets below count from the start of the volume, not of the drive. A place
// begins in guarded and goes to written once a write to it is let through.
struct Member {
  VxVolumeHandle volume;
  bool isCopiedOut = false;
  // True when the volume wasn't locked before add, so that close leaves a lock of the caller's
  // alone.
  bool ownsLock = false;
  std::uint64_t origin = 0, clusterSize = 1;
  Ranges guarded;  // nobody writes there before the old contents are saved
  Ranges written;
  // The pieces never overlap, because keep takes a place out of guarded when it has dealt with it.
  std::map<std::uint64_t, std::vector<std::byte>> kept;  // by first sector

  std::uint64_t sectorSize() const { return volume->drive->sectorSize(); }
  Range wholeClusters(Range range) const;
  void keep(Range range);
};

struct Waiting {
  const Member* member;
  Range range;
};

}  // namespace

class VxSnapshot final : public vx::WriteWatcher, public std::enable_shared_from_this<VxSnapshot> {
 public:
  Error add(VxVolumeHandle volume);
  Member* find(const VxVolume& volume);
  std::set<VxDrive*> drives() const;
  void freeze();
  Error read(Member& member, VxReadParams& read);
  void giveUp();
  void close();
  void beforeWrite(const VxDrive& drive, std::uint64_t first, std::uint64_t count) override;

  std::mutex lock;  // of all that follows
  std::condition_variable released;
  Common::Event event;
  // A list, since Waiting and the callers of find hold pointers to its elements.
  std::list<Member> members;
  std::list<Waiting> waiting;
  bool isFrozen = false;
};

// Widens a range to cluster borders, counted from origin. With origin 100 and clusters of 8,
// sectors 110 to 113 become 108 to 116.
Range Member::wholeClusters(Range range) const {
  // Before the origin there are no clusters, and the subtraction below would wrap around.
  if (range.upper() <= origin) return range;
  const std::uint64_t last = range.upper() - origin;
  const std::uint64_t end = origin + Common::roundUp(last, clusterSize);
  const std::uint64_t first =
      range.lower() <= origin ? range.lower() : origin + (range.lower() - origin) / clusterSize * clusterSize;
  // The last cluster may reach beyond the volume, so the end is cut to its size.
  return {first, std::min(end, volume->count)};
}

// A place that can't be read now is not kept, and reading it fails later.
void Member::keep(Range range) {
  // Just the parts still guarded are saved: a second write to a place must not replace its old
  // contents with newer ones.
  for (const Range& part : Ranges(guarded & range)) {
    std::vector<std::byte> contents((part.upper() - part.lower()) * sectorSize());
    if (volume->transfer(IoOp::Read, part.lower(), part.upper() - part.lower(), contents.data()).ok()) {
      kept[part.lower()] = std::move(contents);
    }
  }
  guarded -= range;
}

Error VxSnapshot::add(VxVolumeHandle volume) {
  vx::WriteGate& gate = volume->drive->writes;
  const Error inUse = vx::failure(volume->drive->source->path(), VxStatus::notSupported, Text::driveInUse);
  // Admission comes before the lock and is taken back if locking fails. After success, close
  // dismisses it once for each member.
  if (!gate.admit(vx::WriteGate::snapshot)) return inUse;
  // Must be read before vxLockVolume, which can set isLocked.
  const bool ownsLock = !volume->isLocked;
  if (const Error error = vxLockVolume(*volume); error.failed()) {
    gate.dismiss(vx::WriteGate::snapshot);
    return vxStatus(error) == VxStatus::accessDenied ? inUse : error;
  }
  Member& member = members.emplace_back();
  // Exactly 16 MiB, such as 32768 sectors of 512 bytes, is still kept in memory.
  member.isCopiedOut = volume->count * volume->drive->sectorSize() > largestKeptHere;
  member.ownsLock = ownsLock;
  member.volume = std::move(volume);
  return {};
}

Member* VxSnapshot::find(const VxVolume& volume) {
  const auto found =
      std::ranges::find(members, volume.number, [](const Member& member) { return member.volume->number; });
  return found == members.end() ? nullptr : &*found;
}

// A set, so that a drive with several volumes in the snapshot is paused, watched and resumed once.
std::set<VxDrive*> VxSnapshot::drives() const {
  std::set<VxDrive*> all;
  for (const Member& member : members) all.insert(member.volume->drive.get());
  return all;
}

void VxSnapshot::beforeWrite(const VxDrive& drive, std::uint64_t first, std::uint64_t count) {
  std::unique_lock guard(lock);
  for (Member& member : members) {
    const VxVolume& volume = *member.volume;
    // The write comes in sectors of the drive and is cut to the volume. For a volume at 2048, a
    // write of 16 sectors from 2040 touches sectors 0 to 8 of it.
    const std::uint64_t start = std::max(first, volume.first);
    const std::uint64_t end = std::min(first + count, volume.first + volume.count);
    if (volume.drive.get() != &drive || start >= end) continue;
    const Range range(start - volume.first, end - volume.first);
    if (!member.isCopiedOut) {
      member.keep(range);
    } else if (boost::icl::intersects(member.guarded, range)) {
      // The reader is asked for whole clusters, but the write waits just for its own sectors.
      const auto place = waiting.insert(waiting.end(), {&member, member.wholeClusters(range)});
      event.set();
      // Waiting gives the lock back, so that read or giveUp can shrink guarded meanwhile.
      released.wait(guard, [&] { return !boost::icl::intersects(member.guarded, range); });
      waiting.erase(place);
    }
    // Marked only after the wait: until then the old contents are still on the volume and read may
    // fetch them.
    member.written += range;
  }
}

void VxSnapshot::freeze() {
  if (isFrozen) return;
  const std::set<VxDrive*> all = drives();
  // All drives stop before the first one resumes, which makes the moment the same for every
  // volume.
  for (VxDrive* drive : all) drive->writes.pause();
  for (Member& member : members) member.guarded += Range(0, member.volume->count);
  isFrozen = true;
  for (VxDrive* drive : all) {
    // The watcher must be there before the drive resumes, or a write in between would pass
    // unnoticed.
    drive->writes.addWatcher(shared_from_this());
    drive->writes.resume();
  }
}

void VxSnapshot::giveUp() {
  const std::scoped_lock guard(lock);
  for (Member& member : members) {
    // Small volumes stay guarded, for their writes don't wait and their old contents go on being
    // saved.
    if (member.isCopiedOut) member.guarded.clear();
  }
  released.notify_all();
}

// Answers from memory first, then from the volume up to the first overwritten sector. It may
// therefore deliver fewer sectors than asked, and the caller goes on from done.
Error VxSnapshot::read(Member& member, VxReadParams& read) {
  const VxVolume& volume = *member.volume;
  const std::scoped_lock guard(lock);
  read.done = 0;
  read.isReleased = false;
  // A start beyond the volume gives 0 here instead of wrapping around.
  const std::uint64_t room = volume.count - std::min(read.first, volume.count);
  if (read.count == 0 || room == 0 || (read.buffer && read.count > room)) return volume.drive->failure(EINVAL);
  Range range(read.first, read.first + std::min(read.count, room));
  if (!read.buffer) {
    member.guarded -= range;
    released.notify_all();
    read.done = read.count;
    return {};
  }

  // The piece before the next one is the only one that can hold the first sector. If it covers
  // sectors 0 to 8, a read of 10 from sector 5 gets 3 of them.
  auto next = member.kept.upper_bound(read.first);
  if (next != member.kept.begin()) {
    const auto& [first, contents] = *std::prev(next);
    const std::uint64_t end = first + contents.size() / member.sectorSize();
    if (read.first < end) {
      read.done = std::min(read.count, end - read.first);
      std::memcpy(read.buffer, contents.data() + (read.first - first) * member.sectorSize(),
                  read.done * member.sectorSize());
      return {};
    }
  }
  // Comes after the search in memory, because kept places are in written too. With 20 to 30
  // overwritten, a read from 10 ends at 20, and one from 20 has an empty range and fails.
  const Ranges written = member.written & range;
  if (!written.empty()) range = Range(read.first, written.begin()->lower());
  // Without the lock others may have written past this program.
  if (boost::icl::is_empty(range) || !volume.isLocked)
    return vx::failure(volume.drive->source->path(), VxStatus::contentsChanged, Text::snapshotContentsChanged);

  const std::uint64_t count = range.upper() - range.lower();
  // The lock stays held during the transfer, so beforeWrite can't let a write into this place
  // meanwhile.
  if (Error error = volume.transfer(IoOp::Read, read.first, count, read.buffer); error.failed()) return error;
  read.done = count;
  // Has to be found out before guarded shrinks below, since it asks for places that are still
  // guarded.
  const bool isAwaited = std::ranges::any_of(waiting, [&](const Waiting& write) {
    const Range common = write.range & range;
    return write.member == &member && !boost::icl::is_empty(common) && boost::icl::intersects(member.guarded, common);
  });
  read.isReleased = member.isCopiedOut &&
                    (read.release == VxReadParams::always || (read.release == VxReadParams::ifAwaited && isAwaited));
  if (!read.isReleased) return {};
  member.guarded -= range;
  released.notify_all();
  return {};
}

void VxSnapshot::close() {
  // Waiting writes are let go first, as no read will release them any more.
  giveUp();
  for (VxDrive* drive : drives()) drive->writes.removeWatcher(*this);
  for (Member& member : members) {
    if (member.ownsLock) traceText(3, vxUnlockVolume(*member.volume));
    member.volume->drive->writes.dismiss(vx::WriteGate::snapshot);
  }
}

// The interface.

bool vxMayFreezeVolume(const VxVolume& volume) {
  vx::WriteGate& gate = volume.drive->writes;
  const bool isAdmitted = gate.admit(vx::WriteGate::snapshot);
  // The admission was just a trial, so vxCreateSnapshotEx can still be refused later.
  if (isAdmitted) gate.dismiss(vx::WriteGate::snapshot);
  return isAdmitted && volume.drive->checkUnused(volume.first, volume.count) == 0;
}

Error vxCreateSnapshotEx(VxVolumeHandle volume, VxSnapshotHandle& snapshot) {
  snapshot = std::make_shared<VxSnapshot>();
  Error error = snapshot->add(std::move(volume));
  if (error.failed()) snapshot.reset();
  return error;
}

Error vxAddSnapshotVolume(VxSnapshot& snapshot, VxVolumeHandle volume) {
  // After freeze a new member would have nothing guarded, and its writes would pass without being
  // saved.
  return snapshot.isFrozen ? volume->drive->failure(EINVAL) : snapshot.add(std::move(volume));
}

bool vxIsCopiedOut(VxSnapshot& snapshot, const VxVolume& volume) {
  const Member* member = snapshot.find(volume);
  return member && member->isCopiedOut;
}

void vxLock(VxSnapshot& snapshot) { snapshot.freeze(); }

// The bits count only after freeze, which guards the whole volume again. Sectors before the origin
// and behind the last cluster stay guarded.
void vxSetBitmap(VxSnapshot& snapshot, const VxVolume& volume, std::uint64_t origin, std::uint64_t clusterSize,
                 std::uint64_t clusters, const std::byte* bits) {
  Member* member = snapshot.find(volume);
  if (!member) return;
  const std::scoped_lock guard(snapshot.lock);
  member->origin = origin;
  // wholeClusters and startOf divide by it, so 0 becomes 1.
  member->clusterSize = std::max<std::uint64_t>(clusterSize, 1);
  if (!bits) return;
  const std::uint64_t end = volume.count;
  // Divides instead of multiplying, so that a huge cluster number can't overflow. With end 1000,
  // origin 10 and clusters of 8, cluster 123 starts at 994 and 124 yields the end.
  const auto startOf = [&](std::uint64_t cluster) {
    return origin >= end || cluster > (end - origin) / member->clusterSize ? end
                                                                           : origin + cluster * member->clusterSize;
  };
  const auto isWanted = [&](std::uint64_t cluster) {
    // The lowest bit comes first: cluster 10 is bit 2 of byte 1.
    return (bits[cluster / 8] >> cluster % 8 & std::byte{1}) != std::byte{0};
  };
  // Equal bits in a row are taken as one range, which keeps the number of set operations small.
  for (std::uint64_t i = 0; i < clusters && startOf(i) < end;) {
    const std::uint64_t first = i;
    const bool wanted = isWanted(first);
    while (i < clusters && isWanted(i) == wanted) ++i;
    if (!wanted) member->guarded -= Range(startOf(first), startOf(i));
  }
  snapshot.released.notify_all();
}

void vxStart(VxSnapshot& snapshot) { snapshot.freeze(); }

void vxGiveUp(VxSnapshot& snapshot) { snapshot.giveUp(); }

void vxClose(VxSnapshotHandle& snapshot) {
  if (snapshot) snapshot->close();
  snapshot.reset();
}

Error vxRead(VxSnapshot& snapshot, const VxVolume& volume, VxReadParams& read) {
  Member* member = snapshot.find(volume);
  return member && snapshot.isFrozen ? snapshot.read(*member, read) : volume.drive->failure(EINVAL);
}

bool vxGetReadInfo(VxSnapshot& snapshot, VxReadInfo& info) {
  const std::scoped_lock guard(snapshot.lock);
  for (const Waiting& write : snapshot.waiting) {
    // Part of the place may have been read already. An entry with nothing left belongs to a write
    // that is free but hasn't woken up yet.
    const Ranges missing = write.member->guarded & write.range;
    if (missing.empty()) continue;
    // One piece per call; once it is released, the next call gives the following one.
    const Range place = *missing.begin();
    info = {write.member->volume.get(), place.lower(), place.upper() - place.lower()};
    return true;
  }
  return false;
}

Common::Event& vxEventOf(VxSnapshot& snapshot) { return snapshot.event; }
