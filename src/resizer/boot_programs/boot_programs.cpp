#include "resizer/boot_programs/boot_programs.h"

#include <algorithm>

#include "resizer/errors.h"

namespace resizer {

namespace {

constexpr std::uint8_t mbr[] = {
#include "mbr.bytes"
};
constexpr std::uint8_t fat16[] = {
#include "fat16_bootmgr.bytes"
};
constexpr std::uint8_t fat32[] = {
#include "fat32_bootmgr.bytes"
};
constexpr std::uint8_t ownLoaders[][512] = {
    {
#include "fat16_own_a.bytes"
    },
    {
#include "fat16_own_b.bytes"
    },
    {
#include "fat16_own_c.bytes"
    },
    {
#include "fat32_own_a.bytes"
    },
    {
#include "fat32_own_b.bytes"
    },
    {
#include "fat32_own_c.bytes"
    },
};
constexpr std::uint8_t makerLoader[] = {
#include "maker_loader.bytes"
};
constexpr std::uint8_t ntfs[] = {
#include "ntfs_bootmgr.bytes"
};

}  // namespace

constinit const std::span<const std::uint8_t> mbrBootProgram = mbr;
constinit const std::span<const std::uint8_t> fat16BootImage = fat16;
constinit const std::span<const std::uint8_t> fat32BootImage = fat32;
constinit const std::span<const std::uint8_t> ntfsBootImage = ntfs;
constinit const std::span<const std::uint8_t> makerLoaderBootSector = makerLoader;

std::span<const std::uint8_t> ownLoaderBootImage(bool isFat32, unsigned variant) {
  return ownLoaders[(isFat32 ? ownLoaderVariants : 0) + variant];
}

void putBootImage(std::span<const std::uint8_t> image, std::span<std::byte> sectors) {
  if (sectors.size() < image.size()) throw internalError("no room for the boot program");
  constexpr std::size_t jumpSize = 3;
  const std::size_t code = 2u + image[1];  // a short jump counts from its own end
  std::ranges::copy(std::as_bytes(image.first(jumpSize)), sectors.begin());
  std::ranges::copy(std::as_bytes(image.subspan(code)), sectors.subspan(code).begin());
}

}  // namespace resizer
