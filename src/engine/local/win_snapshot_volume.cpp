#include "engine/local/win_snapshot_volume.h"

#include <algorithm>
#include <cstring>
#include <optional>

#include "common/error_codes.h"
#include "common/trace.h"
#include "engine/local/local_failure.h"
#include "engine/model/notify.h"
#include "texts/snapshots.h"

using Common::Error;

win_snapshot_volume::win_snapshot_volume(VolHandlerPtr handler, VxVolumeHandle volume, std::uint32_t state)
    : real_snapshot_volume(std::move(handler), state), native_(std::move(volume)) {}

win_snapshot_volume::~win_snapshot_volume() {
  if (group_) group_->remove(*this);
}

Common::WString win_snapshot_volume::displayName() const {
  Common::WString name;
  traceText(3, volume_->getName(name));
  return name;
}

// Groups.

SnapshotGroup& win_snapshot_volume::getOrCreateGroup() {
  if (!group_) {
    group_ = std::make_shared<SnapshotGroup>();
    group_->members[vxNumberOf(*native_)] = this;
  }
  return *group_;
}

// Whoever isn't to be frozen is alone.
const void* win_snapshot_volume::getGroupToken() const {
  static const char members = 0;
  return has(isMember) ? &members : static_cast<const void*>(this);
}

bool win_snapshot_volume::joinGroup(SnapshotVolume* volume) {
  if (!SnapshotVolume::joinGroup(volume)) return false;
  auto* other = static_cast<win_snapshot_volume*>(volume);
  if (group_ && other->group_) return false;
  win_snapshot_volume& first = other->group_ ? *other : *this;
  win_snapshot_volume& second = other->group_ ? *this : *other;
  if (first.getOrCreateGroup().isCreated || first.group_->members.contains(vxNumberOf(*second.native_))) return false;
  second.group_ = first.group_;
  second.group_->members[vxNumberOf(*second.native_)] = &second;
  return true;
}

Error win_snapshot_volume::adoptSnapshot(VxSnapshotHandle snapshot) {
  return getOrCreateGroup().adoptSnapshot(std::move(snapshot));
}

Error win_snapshot_volume::getGroupMembers(std::map<std::uint32_t, SnapshotVolume*>& members) const {
  if (!group_) return fail({0x102010});
  members.clear();
  for (const auto& [volume, member] : group_->members) members[member->holderId] = member;
  return {};
}

Error win_snapshot_volume::getDeviceName(Common::WString& name) const {
  name.clear();
  return fail({0x10200F});
}

Error win_snapshot_volume::control(std::uint32_t flags) {
  if (flags & holdsForReader) state_ |= readOnce;
  if (flags & announces && !getOrCreateGroup().isAnnounced) {
    group_->members.begin()->second->announce(group_->holderId());
    group_->isAnnounced = true;
  }
  if (flags & mustHold && !has(locked) && !has(isMember)) {
    const Error reason = vxLockVolume(*native_);
    if (reason.failed()) return addVoltraxStatus({0x102007, Text::snapshotVolumeInUse}, reason);
    state_ |= locked;
  }
  if (flags & readsLocked && has(locked)) state_ &= ~std::uint32_t{isMember};
  if (flags & onlySets || !(flags & creates)) return {};
  return getOrCreateGroup().createSnapshot();
}

Error win_snapshot_volume::allocateBuffer(std::unique_ptr<Fdisk::AlignedBuffer>& buffer, std::uint64_t size) {
  buffer.reset();
  try {
    buffer = std::make_unique<Fdisk::AlignedBuffer>(size);
  } catch (const Error& error) {
    return fail({0x10C44C}).setCause(error);
  }
  return {};
}

Error win_snapshot_volume::setBitmap(std::uint64_t origin, std::uint64_t sectorsPerCluster, std::uint64_t clusters,
                                     const std::byte* bits) {
  if (has(hasBitmap) || !group_ || !group_->isCreated) return fail({0x102008});
  if (sectorsPerCluster == 0) return fail({Common::ErrorCode::operationNotSupported});
  if (isFrozen_) vxSetBitmap(*group_->snapshot, *native_, origin, sectorsPerCluster, clusters, bits);
  clusterSize_ = sectorsPerCluster;
  state_ |= hasBitmap;
  group_->startWhenReady();
  return {};
}

Error win_snapshot_volume::nextPendingRead(Fdisk::SnapshotVolume*& volume, std::uint64_t& sector) {
  win_snapshot_volume* member = nullptr;
  sector = ~std::uint64_t{0};
  if (group_) group_->nextPendingRead(member, sector);
  volume = member;
  return {};
}

// Reading.

// What the group has saved. Otherwise the count is cut to end before the next saved region.
Error win_snapshot_volume::readSaved(std::uint64_t first, void* buffer, std::uint64_t& count, bool& isSaved) {
  isSaved = false;
  const auto next = saved_.upper_bound(first);
  if (next != saved_.begin()) {
    const auto& [start, region] = *std::prev(next);
    if (first < start + region.count) {
      isSaved = true;
      count = std::min(count, start + region.count - first);
      return buffer
                 ? group_->store->readData(buffer, count * sectorSize_, region.offset + (first - start) * sectorSize_)
                 : Error();
    }
  }
  if (next != saved_.end()) count = std::min(count, next->first - first);
  return {};
}

Error win_snapshot_volume::readSome(std::uint64_t first, void* buffer, std::uint64_t count, std::uint64_t& done,
                                    bool& isUnreadable) {
  done = count;
  if (!isFrozen_) {
    if (!isLocked()) return fail({0x102007, Text::snapshotVolumeInUse});
    const Error reason = buffer ? vxReadVolume(*native_, first, count, buffer) : Error();
    isUnreadable = vxStatus(reason) == VxStatus::mediumError;
    return reason.failed() ? addVoltraxStatus({0x10C45A, Text::lockedVolumeUnreadable}, reason) : Error();
  }
  if (group_->failure.failed()) return fail({0x10C45A, Text::snapshotReadFailed}).setCause(group_->failure);
  const bool savesItself = has(isMember);
  if (savesItself) {
    bool isSaved = false;
    if (Error error = readSaved(first, buffer, done, isSaved); error.failed() || isSaved) return error;
  }
  VxReadParams read;
  read.first = first;
  read.count = done;
  read.buffer = buffer;
  if (savesItself && has(hasBitmap)) read.release = has(readOnce) ? VxReadParams::always : VxReadParams::ifAwaited;
  const Error reason = vxRead(*group_->snapshot, *native_, read);
  isUnreadable = vxStatus(reason) == VxStatus::mediumError;
  if (reason.failed()) return addVoltraxStatus({0x10C45A, Text::snapshotReadFailed}, reason);
  done = read.done;
  return read.isReleased && !has(readOnce) ? group_->saveRegion(*this, first, buffer, done) : Error();
}

Error win_snapshot_volume::io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) {
  if (operation != IoOp::Read) return fail({0x102009});
  std::optional<Common::ScopedLock> guard;
  if (group_) guard.emplace(group_->lock);
  auto* bytes = static_cast<std::byte*>(buffer);
  for (std::uint64_t piece = count; count != 0; piece = std::min(piece, count)) {
    std::uint64_t done = 0;
    bool isUnreadable = false;
    if (Error error = readSome(first, bytes, piece, done, isUnreadable); error.failed()) {
      // Only what the disk can't read may be narrowed down or left out, never what was overwritten.
      if (!isUnreadable) return error;
      if (piece > clusterSize_) {
        piece = clusterSize_;
        continue;
      }
      const std::uint32_t answer = has(ignoresErrors) ? errorIgnore : askAboutFailure(first, piece, error);
      if (answer == errorRetry) continue;
      if (answer != errorIgnore && answer != errorIgnoreAll) return error;
      if (answer == errorIgnoreAll) state_ |= ignoresErrors;
      std::memset(bytes, 0, piece * sectorSize_);
      done = piece;
    }
    first += done;
    count -= done;
    if (bytes) bytes += done * sectorSize_;
  }
  return {};
}

// What the system says of the volume.

Error win_snapshot_volume::getOpenedFileIds(std::vector<std::uint64_t>& ids) {
  const Error reason = vxGetVolumeOpenedFileIDs(*native_, ids);
  return reason.failed() ? addVoltraxStatus({0x10C451, Text::snapshotFilesUnknown}, reason) : Error();
}

Error win_snapshot_volume::getVolumeStat(std::uint64_t& stamp) {
  const Error reason = vxGetVolumeStat(*native_, stamp);
  return reason.failed() ? addVoltraxStatus({0x10C44F, Text::snapshotWritesUnknown}, reason) : Error();
}

Error win_snapshot_volume::getChangedExtents(const char*, Fdisk::SectorExtent, std::vector<Fdisk::SectorExtent>&) {
  return fail({0x10200C});
}
