/*
 * Builds a device arrival message that names the drive letters in use, has the service loader
 * broadcast it, and prints the answer to standard error.
 */
#include "fdisk/ldm/vds/arrival_notice.h"

#include <boost/endian/buffers.hpp>
#include <cstdio>

#include "fdisk/ldm/vds/service.h"

namespace Fdisk::Vds {

namespace {

using boost::endian::little_uint16_buf_t;
using boost::endian::little_uint32_buf_t;

/// Windows' DEV_BROADCAST_VOLUME.
struct DevBroadcastVolume {
  little_uint32_buf_t size{sizeof(DevBroadcastVolume)};
  little_uint32_buf_t deviceType{2};  // a volume
  little_uint32_buf_t reserved{0};
  little_uint32_buf_t unitMask{0};  // a bit for each drive letter
  little_uint16_buf_t flags{0};
  little_uint16_buf_t padding{0};
};
// The record tells its own length, so the size is part of the message: four fields of 4 bytes and
// two of 2 make 20.
static_assert(sizeof(DevBroadcastVolume) == 20);

}  // namespace

void announceVolumes() {
  constexpr std::uint32_t forceIfHung = 0x20, noTimeoutIfNotHung = 0x40, allDesktops = 0x10;
  constexpr std::uint32_t deviceChange = 0x219, deviceArrival = 0x8000;
  DevBroadcastVolume volumes;
  // Bit 0 stands for A, so with C and D in use the mask is 0xC.
  volumes.unitMask = serviceLoader().getLogicalDrives();
  const SystemMessage message{forceIfHung | noTimeoutIfNotHung, allDesktops, deviceChange, deviceArrival,
                              std::as_bytes(std::span(&volumes, 1))};
  const std::optional<BroadcastAnswer> answer = serviceLoader().broadcastSystemMessage(message);
  // A loader without such a call answers nothing, and then nothing is printed.
  if (!answer) return;
  std::fprintf(stderr, " * BroadcastSystemMessage returns %li %lu %lu *\n", long{answer->result},
               static_cast<unsigned long>(answer->lastError), static_cast<unsigned long>(answer->recipients));
  std::fflush(stderr);
}

}  // namespace Fdisk::Vds
