/*
 * Loads a GRUB 2 core image through its block list, unpacks the part with its settings, and writes
 * the changed image back. EmbeddedCoreImage starts either from the pointer in a boot sector or
 * from given bytes and free room. Reading and unpacking wait until something asks for them, and
 * the results are kept. Changes made through bootInformation() reach the disk with save(), which
 * packs the part, chooses the sectors, writes their list into the first one and only then replaces
 * the image.
 */
#include "boot/grub/grub2/core_image.h"

#include "boot/files/texts.h"
#include "boot/grub/boot_sector.h"
#include "boot/grub/device_names.h"
#include "boot/grub/grub2/lzma.h"
#include "boot/grub/grub_messages.h"
#include "boot/grub/partition_root.h"
#include "boot/views/trace.h"
#include "texts/grub.h"

namespace kel {
namespace {

using Common::Error;

constexpr std::uint32_t firstSegment = 0x800;

Error decompressCorePart(std::string_view packed, const Grub2::CompressedPart& sizes, std::string& part) {
  part.resize(sizes.uncompressedSize);
  if (Error error = lzmaDecompress(part, packed); error.failed()) return error;
  // Success of the decoder is not enough: a stream that ends early would leave less than the
  // header promises, and that counts as damage.
  return part.size() == sizes.uncompressedSize ? Error() : grubError(Text::corePartDamaged);
}

std::string compressCorePart(const std::string& part) {
  std::string packed(part.size(), '\0');
  if (const Error error = lzmaCompress(packed, part); error.failed()) throw makeGrubImageError().setCause(error);
  return packed;
}

std::string readImage(const EmbeddedCoreImage& image) {
  std::string bytes;
  try {
    bytes = readDiskExtents(*image.disk(), image.extents());
  } catch (const Error& error) {
    throw grubError(Text::coreImageDamaged).setCause(error);
  }
  // The first sector holds the block list and the second the header with the sizes, so anything
  // shorter can't be worked with.
  if (bytes.size() < 2 * image.disk()->getSectorSize()) throw grubError(Text::coreImageDamaged);
  return bytes;
}

}  // namespace

// Looks for the packed part at each possible place behind the header, and takes the first from
// which something unpacks that the layout accepts. The result counts from the image's start, not
// from the header's. It is empty both when the layout has no packed part and when none was found;
// the header's own fields can be used in either case.
std::optional<std::size_t> attachUncompressedPart(Grub2::BootInformation& information, std::string_view image,
                                                  std::uint32_t sectorSize) {
  const auto sizes = information.compressedPart();
  if (!sizes) return std::nullopt;
  Error failure = grubError(Text::corePartDamaged);
  std::string part;
  // A disk can be made so that something large unpacks from each place.
  std::uint64_t mostBytes = 32 << 20;
  for (std::uint64_t place = sizes->firstPlace; place <= sizes->lastPlace; place += paragraph) {
    const std::string_view packed = partOf(image, sectorSize + place, sizes->compressedSize);
    // An LZMA stream begins with a zero byte, which rules out most places cheaply. front() has a
    // byte to read, because a plausible compressed size is never 0 and the sizes were compared
    // first.
    const bool beginsLikeStream = packed.size() == sizes->compressedSize && packed.front() == 0;
    if (!beginsLikeStream) continue;
    // The budget is shared by all attempts: at 10 MiB each, three are made and the fourth ends the
    // search. The size is the same at every place, so going on would not help.
    if (sizes->uncompressedSize > mostBytes) break;
    mostBytes -= sizes->uncompressedSize;
    failure = decompressCorePart(packed, *sizes, part);
    if (failure.ok() && information.setUncompressedPart(part)) return sectorSize + place;
  }
  traceFailure(makeGrubImageError().setCause(failure));
  return std::nullopt;
}

UnpackedCore unpackCoreImage(std::string_view image, std::uint32_t sectorSize) {
  UnpackedCore core{Grub2::createBootInformation(partOf(image, sectorSize, sectorSize))};
  core.packedAt = attachUncompressedPart(*core.information, image, sectorSize);
  return core;
}

std::unique_ptr<ri_file> findCoreImageFile(const PartitionPtr& partition, const std::string& prefix) {
  PartitionRoot root(partition);
  for (const char* platform : {"/i386-pc/", "/"}) {
    // With the prefix "(hd0,1)/boot/grub" this tries /boot/grub/i386-pc/ first and /boot/grub/
    // second. Only when both fail is the partition searched.
    if (auto file = openPartitionPath(root, grubPathOf(prefix) + platform + coreImageName)) return file;
  }
  std::string path;
  return findGrubFile(root, coreImageName, path);
}

std::unique_ptr<Grub2::BootInformation> readBootInformation(const EmbeddedCoreImage& image) {
  return unpackCoreImage(readImage(image), image.disk()->getSectorSize()).information;
}

EmbeddedCoreImage EmbeddedCoreImage::readFromDisk(std::string_view bootSector, DiskPtr disk) {
  const auto pointer = pointerIn<CorePointer>(bootSector);
  // The list lies at the end of the BIOS sector, so a larger disk sector is cut to that length
  // before appendListIn() counts back from its end.
  const std::string first = readDiskExtents(*disk, {{pointer.sector.value(), 1}}).substr(0, biosSectorSize);
  if (!bufferContainsString(first, "loading")) throw grubError(Text::coreImageDamaged);

  EmbeddedCoreImage image(std::move(disk));
  image.blockList_.push_back(BlockListEntry::of(pointer.sector.value(), 1, pointer.loadAddress.value() / paragraph));
  image.blockList_.appendListIn(first);
  // Taken after the list is complete. It is the limit for later changes: an image that grows
  // beyond the sectors it was found in is refused by takeSectors().
  image.room_ = image.extents();
  return image;
}

EmbeddedCoreImage EmbeddedCoreImage::fromExtents(DiskPtr disk, DiskExtents room, std::string bytes) {
  EmbeddedCoreImage image(std::move(disk));
  image.room_ = std::move(room);
  image.bytes_ = std::move(bytes);
  image.takeSectors();
  return image;
}

// Takes sectors from the front of the room until the image fits, and builds the block list from
// them. Extents that touch are joined, which saves entries in a list with little space: 100
// sectors from {1, 62} and {63, 100} become {1, 100}. An extent that is no longer needed may be
// added with a count of 0, from which over() makes no entry.
void EmbeddedCoreImage::takeSectors() {
  std::uint64_t needed = sectorsFor(bytes_.size(), disk_->getSectorSize());
  if (needed > countSectors(room_)) throw grubError(Text::loaderImageTooLarge);
  DiskExtents taken;
  for (const DiskExtent& extent : room_) {
    const std::uint64_t count = std::min(needed, extent.count);
    needed -= count;
    if (!taken.empty() && taken.back().end() == extent.first) {
      taken.back().count += count;
    } else {
      taken.push_back({extent.first, count});
    }
  }
  blockList_ = BlockList<BlockListEntry>::over(taken, firstSegment, disk_->getSectorSize());
}

const std::string& EmbeddedCoreImage::load() {
  // Reads by the current block list, so this has to happen before takeSectors() changes that list.
  if (bytes_.empty()) bytes_ = readImage(*this);
  return bytes_;
}

Grub2::BootInformation& EmbeddedCoreImage::bootInformation() {
  if (!unpacked_.information) unpacked_ = unpackCoreImage(load(), disk_->getSectorSize());
  return *unpacked_.information;
}

void EmbeddedCoreImage::recompress() {
  const Grub2::BootInformation& information = bootInformation();
  if (unpacked_.packedAt) {
    const std::string packed = compressCorePart(information.uncompressedPart());
    // Replaces everything up to the end of the image, as the new stream may be shorter or longer
    // than the old one.
    bytes_.replace(*unpacked_.packedAt, bytes_.npos, packed);
    updateCompressedSize(packed.size());
  }
  // Comes after updateCompressedSize(), which still changes the header. The header keeps its
  // length, so nothing behind it moves. takeSectors() follows last, because it needs the final
  // size of the image.
  bytes_.replace(disk_->getSectorSize(), information.header().size(), information.header());
  takeSectors();
}

void EmbeddedCoreImage::updateCompressedSize(std::size_t size) {
  bootInformation().setCompressedSize(static_cast<std::uint32_t>(size));
}

void EmbeddedCoreImage::writeBlockList() {
  load();
  if (!blockList_.writeInto(bytes_)) throw grubError(Text::coreBlockListTooLong);
}

// The block list can be written only after recompress() has settled which sectors are used. The
// comparison then reads those sectors; starts_with() allows for the rest of the last sector, which
// lies behind the image's end. When nothing differs, the disk is not written.
void EmbeddedCoreImage::save() {
  recompress();
  writeBlockList();
  if (readImage(*this).starts_with(bytes_)) return trace("DiskBoot image is not changed");
  replaceDiskExtents(*disk_, extents(), bytes_);
  trace("DiskBoot saved");
}

}  // namespace kel
