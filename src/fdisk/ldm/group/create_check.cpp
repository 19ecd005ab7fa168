/*
 * Decides whether a volume can be made from a request and answers with the first obstacle it
 * meets. General conditions come first: the group, the size, the number of disks and the platform.
 * The rules of the volume's type come last and rely on those earlier checks. An obstacle travels
 * as a plain error code, 0 for none, until checkCreateRequest turns it into an error object. The
 * request itself is changed on the way, since its size may be rounded down.
 */
#include "fdisk/ldm/group/create_check.h"

#include <algorithm>

namespace Fdisk::Ldm {

namespace {

// Of the platform flags.
constexpr std::uint32_t isClientEdition = 0x01, hasDynamicGptDisks = 0x08, hasDiskService = 0x20;

constexpr std::uint64_t sectorsOfMegabyte = 2048;
constexpr std::uint32_t windowsStripe = 128;

std::uint32_t checkStriped(VolumeRequest& request) {
  if (request.stripeSize != windowsStripe) return ErrorCode::ldmStripedChunk;
  // Leaves whole rows of 128 sectors per disk: on three disks a row has 384 sectors, so 10240
  // becomes 9984. The divisor isn't zero, because findObstacle has refused an empty list of disks
  // before.
  request.size -= request.size % (request.space.size() * windowsStripe);
  return request.space.size() < 2 ? ErrorCode::ldmStripedOnOneDisk : 0;
}

std::uint32_t checkMirrored(const VolumeRequest& request) {
  if (request.mirrors == 0) return ErrorCode::ldmNoMirrors;
  if (request.mirrors > 2) return ErrorCode::ldmTooManyMirrors;
  return request.space.size() > 2 ? ErrorCode::ldmMirrorOnManyDisks : 0;
}

std::uint32_t checkRaid5(const VolumeRequest& request, std::uint32_t platformFlags) {
  if (platformFlags & isClientEdition) return ErrorCode::ldmNoRaid5OnClient;
  if (request.stripeSize != windowsStripe) return ErrorCode::ldmRaid5Chunk;
  if (request.space.size() < 2) return ErrorCode::ldmRaid5OnOneDisk;
  // One column of each row goes to parity, so only the others count: on three disks the size must
  // be a multiple of 256. The check for two disks has to stay above this, or the divisor could be
  // zero. Nothing is rounded here.
  return request.size % ((request.space.size() - 1) * windowsStripe) != 0 ? ErrorCode::ldmRaid5Size : 0;
}

std::uint32_t checkLayout(VolumeRequest& request, std::uint32_t platformFlags) {
  switch (request.type) {
    case LdmVolType::Simple:
    case LdmVolType::Spanned:
      return 0;
    case LdmVolType::Striped:
      return checkStriped(request);
    case LdmVolType::Mirrored:
      return checkMirrored(request);
    case LdmVolType::Raid5:
      return checkRaid5(request, platformFlags);
    default:
      return ErrorCode::ldmTypeNotSupported;
  }
}

std::uint32_t findObstacle(const LdmDiskGroup& group, VolumeRequest& request, std::uint32_t platformFlags,
                           bool mayRound) {
  if (!group.isRootDg) return ErrorCode::ldmNotRootGroup;
  if (platformFlags & hasDiskService && request.size % sectorsOfMegabyte != 0) {
    if (!mayRound) return ErrorCode::ldmSizeNotAligned;
    // 5000 sectors become 4096, and 2047 become 0, which is why the test for an empty size comes
    // after this.
    request.size -= request.size % sectorsOfMegabyte;
  }
  if (request.size == 0) return ErrorCode::ldmSizeZero;
  if (request.space.empty()) return ErrorCode::ldmNoDisks;
  if (request.space.size() > 32) return ErrorCode::ldmTooManyDisks;
  if (platformFlags == 0) return ErrorCode::ldmNotSupported;
  const bool refusesGpt = !(platformFlags & hasDynamicGptDisks);
  if (refusesGpt && anyRequestedDiskIsGpt(group, request.space)) return ErrorCode::ldmGptNotSupported;
  return checkLayout(request, platformFlags);
}

}  // namespace

bool anyRequestedDiskIsGpt(const LdmDiskGroup& group, const SpaceRequests& requests) {
  return std::ranges::any_of(requests, [&](const SpaceRequest& request) {
    const LdmDisk* disk = group.findDiskByRid(request.diskRid);
    // A RID that the group doesn't know counts as not GPT.
    return disk && disk->isGpt;
  });
}

Common::Error checkCreateRequest(const LdmDiskGroup& group, VolumeRequest& request, std::uint32_t platformFlags,
                                 bool mayRound) {
  const std::uint32_t obstacle = findObstacle(group, request, platformFlags, mayRound);
  return obstacle == 0 ? Common::Error() : ldmError(obstacle);
}

}  // namespace Fdisk::Ldm
