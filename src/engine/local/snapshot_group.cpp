/*
 * Takes one snapshot over a group of volumes and saves the regions that it asks to have read.
 * createSnapshot() or adoptSnapshot() sets it up; startWhenReady() starts the saving once the
 * members are ready. A thread then waits for the snapshot's event, reads each region into the
 * buffer, appends it to the store and notes in the member where it went. The thread, remove() and
 * nextPendingRead() take turns by the lock. A failure in saving gives the snapshot up and ends the
 * thread.
 */
#include "engine/local/snapshot_group.h"

#include <algorithm>

#include "engine/local/local_failure.h"
#include "engine/local/win_snapshot_volume.h"
#include "engine/model/notify.h"
#include "fdisk/format_message.h"
#include "texts/snapshots.h"

using Common::Error;
using Common::ScopedLock;

SnapshotGroup::~SnapshotGroup() {
  if (saver_) {
    {
      const ScopedLock guard(lock);
      // Set before the event, as a thread woken earlier could find nothing to do and wait again.
      // The thread is dropped before the snapshot is closed, since it reads from it.
      stops_ = true;
    }
    vxEventOf(*snapshot).set();
    saver_.reset();
  }
  if (ownsSnapshot_) vxClose(snapshot);
  if (isAnnounced) notifySnapshotEvent(0, nullptr, 0);
}

std::uint32_t SnapshotGroup::holderId() const { return members.size() == 1 ? members.begin()->second->holderId : 0; }

static Error snapshotCreationError(LocalFailure failure, const Common::WString& volume, const Error& reason) {
  const Common::WString text = Fdisk::FormatMessage(catalogueTexts[failure.text]).arg(volume).text();
  return Common::ErrorRecord::createWide(failure.code, text.c_str()).setCause(reason);
}

Error SnapshotGroup::createSnapshot() {
  if (isCreated || snapshot) return fail({0x102004});
  // Volumes outside the snapshot must be locked or held. They come first, so that a failure here
  // leaves no snapshot to close.
  for (const auto& [volume, member] : members) {
    if (member->has(win_snapshot_volume::isMember) || member->isLocked()) continue;
    if (Error error = member->control(Fdisk::SnapshotVolume::mustHold); error.failed()) return error;
  }
  for (const auto& [volume, member] : members) {
    if (!member->has(win_snapshot_volume::isMember)) continue;
    // The first member creates the snapshot, and later ones join it.
    const bool joins = snapshot != nullptr;
    const Error reason =
        joins ? vxAddSnapshotVolume(*snapshot, member->native_) : vxCreateSnapshotEx(member->native_, snapshot);
    if (reason.failed()) {
      vxClose(snapshot);
      const LocalFailure failed =
          joins ? LocalFailure{0x10C448, Text::snapshotNotShared} : LocalFailure{0x10C447, Text::snapshotNotCreated};
      return snapshotCreationError(failed, member->displayName(), reason);
    }
  }
  isCreated = true;
  if (!snapshot) return {};  // all are locked

  for (const auto& [volume, member] : members) {
    if (member->has(win_snapshot_volume::isMember)) noteFrozen(*member);
  }
  constexpr std::uint32_t freezes = 3, waits = 1;
  // There is a store once noteFrozen() has met a volume that is copied out. The snapshot is then
  // only locked here, and startWhenReady() starts it; without a store it starts now.
  const std::uint32_t kind = store ? waits : freezes;
  callLockNotifyHook(holderId(), 0, 1, kind);
  store ? vxLock(*snapshot) : vxStart(*snapshot);
  callLockNotifyHook(holderId(), 1, 1, 0);
  return {};
}

Error SnapshotGroup::adoptSnapshot(VxSnapshotHandle adopted) {
  if (snapshot || members.size() != 1 || isCreated || !adopted) return fail({0x102006});
  snapshot = std::move(adopted);
  // Keeps the destructor from calling vxClose() on it.
  ownsSnapshot_ = false;
  vxLock(*snapshot);
  win_snapshot_volume& member = *members.begin()->second;
  member.state_ |= win_snapshot_volume::isMember;
  noteFrozen(member);
  isCreated = true;
  return {};
}

void SnapshotGroup::noteFrozen(win_snapshot_volume& member) {
  member.isFrozen_ = true;
  if (vxIsCopiedOut(*snapshot, *member.native_)) {
    if (!store) store = SnapshotStore::acquireStore();
  } else {
    member.state_ &= ~std::uint32_t{win_snapshot_volume::isMember};
  }
}

void SnapshotGroup::startWhenReady() {
  const auto isReady = [](const auto& member) {
    return member.second->has(win_snapshot_volume::hasBitmap) || member.second->isLocked();
  };
  // all_of is true for an empty group, so that is asked apart. saver_ keeps a later call, as from
  // remove(), from starting a second thread.
  if (!isCreated || saver_ || members.empty() || !std::ranges::all_of(members, isReady)) return;
  if (isAnnounced) notifySnapshotEvent(holderId(), members.begin()->second, 0);
  isAnnounced = false;
  if (!store) return;
  vxStart(*snapshot);
  constexpr std::size_t pieceSize = 64 * 1024;
  buffer_.resize(pieceSize);
  saver_ = Common::startThread([this] { saveWaiting(); });
}

void SnapshotGroup::saveWaiting() {
  while (true) {
    // Waits without the lock, then holds it until no region is left, as one event may stand for
    // several.
    vxEventOf(*snapshot).wait();
    const ScopedLock guard(lock);
    VxReadInfo region;
    while (!stops_ && failure.ok() && vxGetReadInfo(*snapshot, region)) {
      if (Error error = saveNext(region); error.failed()) {
        failure = std::move(error);
        vxGiveUp(*snapshot);
      }
    }
    if (stops_ || failure.failed()) return;
  }
}

Error SnapshotGroup::saveNext(const VxReadInfo& region) {
  const auto found = members.find(vxNumberOf(*region.volume));
  if (found == members.end()) return fail({0x10C44B});
  win_snapshot_volume& member = *found->second;
  VxReadParams read;
  read.first = region.first;
  // At most one buffer at a time: 65536 bytes are 128 sectors of 512 bytes, or 16 of 4096. What
  // gets saved is read.done, not this count.
  read.count = std::min<std::uint64_t>(region.count, buffer_.size() / member.sectorSize());
  read.buffer = buffer_.data();
  read.release = VxReadParams::always;
  const Error reason = vxRead(*snapshot, *region.volume, read);
  if (reason.failed()) return addVoltraxStatus({0x10C45A, Text::snapshotReadFailed}, reason);
  return saveRegion(member, read.first, read.buffer, read.done);
}

Error SnapshotGroup::saveRegion(win_snapshot_volume& member, std::uint64_t first, const void* data,
                                std::uint64_t count) {
  std::uint64_t offset = 0;
  Error error = store ? store->appendData(data, count * member.sectorSize(), offset) : fail({0x10C467});
  if (error.ok()) {
    member.saved_.emplace(first, win_snapshot_volume::Region{count, offset});
  } else {
    failure = error;
    vxGiveUp(*snapshot);
  }
  return error;
}

void SnapshotGroup::nextPendingRead(win_snapshot_volume*& volume, std::uint64_t& sector) {
  const ScopedLock guard(lock);
  volume = nullptr;
  // With nothing pending the caller gets null and all ones.
  sector = ~std::uint64_t{0};
  VxReadInfo region;
  if (!saver_ || !vxGetReadInfo(*snapshot, region)) return;
  const auto found = members.find(vxNumberOf(*region.volume));
  if (found == members.end()) return;
  volume = found->second;
  sector = region.first;
}

void SnapshotGroup::remove(win_snapshot_volume& member) {
  const ScopedLock guard(lock);
  // Its pending regions are let go under the same lock, since saveNext() fails with 0x10C44B on a
  // volume that isn't in members.
  members.erase(vxNumberOf(*member.native_));
  if (!member.isFrozen_ || !snapshot) return;
  VxReadParams everything;
  everything.count = ~std::uint64_t{0};
  // Writes to it don't wait any more.
  if (vxRead(*snapshot, *member.native_, everything).failed()) vxGiveUp(*snapshot);
  startWhenReady();  // it may have been the only one that wasn't
}
