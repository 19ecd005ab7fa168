#include "boot/maker_loader/image_activator.h"

#include <algorithm>
#include <cstring>
#include <limits>

#include "boot/maker_loader/activation_errors.h"
#include "boot/maker_loader/loader_mbr.h"
#include "common/error_codes.h"
#include "common/rounding.h"

namespace LoaderActivator {
namespace {

using Common::divideUp;
using Common::Error;
using Common::roundUp;

constexpr std::uint64_t mostBytes = std::numeric_limits<std::uint32_t>::max();

/// As much as the file has.
std::size_t readUpTo(i_file& file, std::span<std::byte> buffer) {
  std::size_t count = 0;
  for (std::size_t done = 1; count < buffer.size() && done != 0; count += done) {
    file.read(buffer.data() + count, buffer.size() - count, done);
    if (file.hasError()) throw fileError(file);
  }
  return count;
}

std::size_t readAt(ri_file& file, std::uint64_t place, std::span<std::byte> buffer) {
  file.seek(place);
  return readUpTo(file, buffer);
}

void writeTo(o_file& file, std::span<const std::byte> bytes) {
  file.writeAll(bytes.data(), bytes.size());
  if (file.hasError()) throw fileError(file);
}

}  // namespace

void ImageActivator::step() const {
  if (progress_) progress_->step();
}

void ImageActivator::begin(const ActivationTarget& target, std::uint32_t flags) {
  step();
  if (target.blockSize == 0) throw activationError(ActivationError::noTarget);
  flags_ = flags;
  patchArea_ = {};
  highestBlock_ = 0;
  items_.clear();
}

// The list of items

ImageActivator::Items ImageActivator::listItems() const {
  Items items;
  for (const ImageItem& item : items_) items.push_back(&item);
  return items;
}

ImageActivator::Items ImageActivator::listFileItems() const {
  Items items = listItems();
  std::erase_if(items, [](const ImageItem* item) { return !isFileItemKind(item->kind); });
  return items;
}

ImageActivator::Items ImageActivator::listItemsOfKind(std::uint32_t kind, std::size_t from, bool onlyFirst) const {
  Items items = listItems();
  items.erase(items.begin(), items.begin() + static_cast<std::ptrdiff_t>(std::min(from, items.size())));
  std::erase_if(items, [&](const ImageItem* item) { return item->kind != kind; });
  if (onlyFirst && items.size() > 1) items.resize(1);
  return items;
}

const ImageItem& ImageActivator::firstOf(std::uint32_t kind) const { return *listItemsOfKind(kind).at(0); }

void ImageActivator::addItem(const LoaderFileItem& item, ActivationTarget& target, std::uint32_t offset,
                             std::uint32_t length) {
  step();
  const bool isCopied = offset == 0 && length == 0;
  if (isCopied && !item.isOpen()) throw activationError(ActivationError::invalidSource);
  std::uint32_t firstBlock = 0;
  if (isFileItemKind(item.kind)) {
    for (const ImageItem* file : listFileItems()) firstBlock += divideUp(file->length, target.blockSize);
  }

  ImageItem& added = items_.emplace_back();
  added.kind = item.kind;
  added.sourceText = item.sourceText;
  added.loaderFileName = item.loaderFileName.empty() ? itemFileName(item) : item.loaderFileName;
  added.offset = offset;
  added.length = length;
  if (isCopied) importItemFile(item, target, added);
  added.firstBlock = firstBlock;
}

void ImageActivator::importItemFile(const LoaderFileItem& item, ActivationTarget& target, ImageItem& out) {
  std::unique_ptr<ri_file> slot;
  ri_file& source = item.open(slot);
  const std::uint64_t size = source.getSize();
  if (size > std::numeric_limits<std::int32_t>::max())
    throw activationError(ActivationError::sourceTooLarge, {std::to_string(size)});
  const std::uint64_t place = target.imageFile->seekFromEnd(0);
  if (place + size > mostBytes) throw activationError(ActivationError::overflow);
  out.offset = static_cast<std::uint32_t>(place);
  try {
    out.length = copyIntoImage(source, *target.imageFile, target.blockSize, item.kind);
  } catch (const Error& error) {
    const std::string folder = target.folder && target.folder->path() ? Common::toUtf8(target.folder->path()) : "";
    throw activationError(ActivationError::notCopied, {Common::toUtf8(target.folderLabel), folder}, error);
  }
}

/// In whole blocks, with zeros behind the last byte. Answers the source's size.
std::uint32_t ImageActivator::copyIntoImage(ri_file& source, rio_file& image, std::uint32_t blockSize,
                                            std::uint32_t kind) const {
  constexpr std::uint32_t portion = 65'536;
  std::vector<std::byte> buffer(roundUp(portion, blockSize));
  const std::uint32_t passes = kind == ItemKind::bootSector ? 1 : copyCount();
  std::uint64_t length = 0;
  for (std::uint32_t pass = 0; pass < passes; ++pass) {
    source.seek(0);
    if (source.error().code() == Common::ErrorCode::fileNotSupported) source.takeError();  // it is at its start
    if (source.hasError()) throw source.takeError();
    length = 0;
    for (std::size_t count = buffer.size(); count == buffer.size();) {
      count = readUpTo(source, buffer);
      length += count;
      const std::size_t padded = roundUp(static_cast<std::uint32_t>(count), blockSize);
      std::fill(buffer.begin() + static_cast<std::ptrdiff_t>(count),
                buffer.begin() + static_cast<std::ptrdiff_t>(padded), std::byte{0});
      writeTo(image, std::span(buffer).first(padded));
    }
  }
  image.flush();
  if (image.hasError()) throw fileError(image);
  return static_cast<std::uint32_t>(length);
}

// The maps

std::uint32_t ImageActivator::end(const ActivationTarget& target) const {
  std::uint64_t place = items_.empty() ? 0 : items_.front().offset;
  for (const ImageItem& item : items_) place += copyCount() * roundUp(item.length, target.blockSize);
  if (place > mostBytes) throw activationError(ActivationError::overflow);
  return static_cast<std::uint32_t>(place);
}

std::vector<ImageActivator::Copy> ImageActivator::copiesOf(std::uint32_t kind) const {
  std::vector<Copy> copies;
  for (const ImageItem* item : listItemsOfKind(kind)) {
    for (std::uint32_t number = 0; number < copyCount(); ++number) copies.push_back({item, number});
  }
  return copies;
}

std::uint32_t ImageActivator::placeOf(const Copy& copy, const ActivationTarget& target) {
  return copy.item->offset + copy.number * roundUp(copy.item->length, target.blockSize);
}

const ImageItem& ImageActivator::addMap(std::uint32_t kind, std::uint32_t length, ActivationTarget& target) {
  LoaderFileItem item;
  item.kind = kind;
  addItem(item, target, end(target), length);
  return items_.back();
}

/// The maps go behind both areas. What already lies there must be this loader's.
void ImageActivator::checkImage(const ActivatorHeader& header, const ActivationTarget& target) const {
  const std::uint64_t blockSize = target.blockSize, size = target.imageFile->getSize();
  const std::uint64_t files = header.fileAreaOffset.value(), fileBytes = header.fileAreaLength.value();
  const std::uint64_t stage = header.stageAreaOffset.value(), stageBytes = header.stageAreaLength.value();
  if ((files == 0 && fileBytes == 0) || (stage == 0 && stageBytes == 0))
    throw activationError(ActivationError::invalidSource);

  const std::uint64_t copies = copyCount();
  const std::uint64_t fileBlocks = divideUp(fileBytes, blockSize), stageBlocks = divideUp(stageBytes, blockSize);
  const std::uint64_t maps = files + copies * (fileBlocks + stageBlocks) * blockSize;
  const std::uint64_t stageEnd = stage + (copies - 1) * stageBlocks * blockSize + stageBytes;
  const bool areInPlace = files >= sizeof header && files % blockSize == 0 && stage % target.sectorSize == 0 &&
                          stage >= files + copies * fileBlocks * blockSize && stageEnd <= std::min(maps, size);
  if (!areInPlace) throw activationError(ActivationError::notRecovered);

  const std::uint64_t mapBlocks = divideUp(4 * fileBlocks, blockSize), indexBlocks = divideUp(4 * mapBlocks, blockSize);
  const std::uint64_t blockMaps = copies * copies, indexes = copies * blockMaps, descriptors = copies * indexes;
  const std::uint64_t firstDescriptor = maps + (blockMaps * mapBlocks + indexes * indexBlocks) * blockSize;
  const std::uint64_t stageLists = firstDescriptor + descriptors * blockSize;
  const std::uint64_t bootSector = stageLists + copies * copies * blockSize;
  const std::uint64_t mostStageBytes = std::uint64_t{target.sectorSize} / 4 * target.sectorSize;
  if (indexBlocks > AreaDescriptor::mostIndexBlocks || stageBytes > mostStageBytes ||
      bootSector + copies * blockSize > mostBytes)
    throw activationError(ActivationError::overflow);

  std::vector<std::byte> block(blockSize);
  for (std::uint64_t place = firstDescriptor; place < stageLists; place += blockSize) {
    if (readAt(*target.imageFile, place, block) < blockSize) break;
    AreaDescriptor present;
    std::memcpy(&present, block.data(), sizeof present);
    if (!present.isValid() || present.sectorsPerBlock.value() != blockSize / target.sectorSize)
      throw activationError(ActivationError::notRecovered);
  }
  if (readAt(*target.imageFile, bootSector, block) == blockSize) patchAreaIn(block);
}

void ImageActivator::rebuildMaps(const ActivatorHeader& header, ActivationTarget& target) {
  step();
  checkImage(header, target);
  LoaderFileItem area;
  area.kind = ItemKind::mainFile;
  addItem(area, target, header.fileAreaOffset.value(), header.fileAreaLength.value());
  area.kind = ItemKind::stageArea;
  addItem(area, target, header.stageAreaOffset.value(), header.stageAreaLength.value());
  step();
  addBlockMap(target);
  addMapIndex(target);
  addAreaDescriptors(target);
  patchDescriptorSectors(target);
  addStageList(target);
  patchStageListSectors(target);
  addBootSector(target);
}

void ImageActivator::addBlockMap(ActivationTarget& target) {
  step();
  highestBlock_ = 0;
  const Items files = listFileItems();
  std::uint32_t blocks = 0;
  for (const ImageItem* file : files) blocks += divideUp(file->length, target.blockSize);
  for (std::uint32_t number = 0; number < copyCount(); ++number) {
    std::vector<Copy> copies;
    for (const ImageItem* file : files) copies.push_back({file, number});
    const ImageItem& map = addMap(ItemKind::blockMap, roundUp(4 * blocks, target.blockSize), target);
    buildMap(copies, map, target.blockSize, target);
  }
}

void ImageActivator::addMapIndex(ActivationTarget& target) {
  step();
  for (const Copy& blockMap : copiesOf(ItemKind::blockMap)) {
    const std::uint32_t blocks = divideUp(blockMap.item->length, target.blockSize);
    const ImageItem& index = addMap(ItemKind::mapIndex, roundUp(4 * blocks, target.blockSize), target);
    buildMap({blockMap}, index, target.blockSize, target);
  }
}

void ImageActivator::addAreaDescriptors(ActivationTarget& target) {
  step();
  for (const Copy& index : copiesOf(ItemKind::mapIndex)) {
    if (divideUp(index.item->length, target.blockSize) > AreaDescriptor::mostIndexBlocks)
      throw activationError(ActivationError::overflow);
    buildMap({index}, addMap(ItemKind::areaDescriptor, target.sectorSize, target), target.blockSize, target);
  }
}

void ImageActivator::patchDescriptorSectors(ActivationTarget& target) {
  step();
  unsigned position = 0;
  for (const Copy& descriptor : copiesOf(ItemKind::areaDescriptor)) {
    patchWord(patchArea_, {position / 2, position % 2}) = target.sectorOf(placeOf(descriptor, target));
    ++position;
  }
}

void ImageActivator::addStageList(ActivationTarget& target) {
  step();
  for (const Copy& stage : copiesOf(ItemKind::stageArea))
    buildMap({stage}, addMap(ItemKind::stageList, target.sectorSize, target), target.sectorSize, target);
}

void ImageActivator::patchStageListSectors(ActivationTarget& target) {
  step();
  unsigned position = 0;
  for (const Copy& list : copiesOf(ItemKind::stageList)) {
    stageWord(patchArea_, {position / 2, position % 2}) = target.sectorOf(placeOf(list, target));
    ++position;
  }
}

void ImageActivator::addBootSector(ActivationTarget& target) {
  step();
  const ImageItem& sector = addMap(ItemKind::bootSector, target.sectorSize, target);
  Geometry geometry;
  target.hostDisk->getGeometry(geometry);
  patchArea_.heads = static_cast<std::uint16_t>(geometry.lastHead + 1);
  patchArea_.sectorsPerTrack = geometry.sectorsPerTrack;
  writeCopies(sector, std::as_bytes(std::span(&patchArea_, 1)), target);
}

/// One entry for each unit of the items: a block's number, or the sector of what is found by its sectors.
void ImageActivator::buildMap(const std::vector<Copy>& items, const ImageItem& map, std::uint32_t unit,
                              ActivationTarget& target) {
  step();
  std::vector<le32> entries;
  for (const Copy& copy : items) {
    for (std::uint64_t done = 0; done < copy.item->length; done += unit) {
      std::uint32_t entry = target.sectorOf(placeOf(copy, target) + done);
      if (!isSectorItemKind(copy.item->kind)) {
        entry =
            static_cast<std::uint32_t>(std::uint64_t{entry - target.dataStart} * target.sectorSize / target.blockSize);
        highestBlock_ = std::max(highestBlock_, entry);
      }
      entries.emplace_back(entry);
    }
  }
  const std::uint32_t inBlock = target.blockSize / sizeof(le32);
  entries.resize(roundUp(static_cast<std::uint32_t>(entries.size()), inBlock), le32(0));
  writeCopies(map, std::as_bytes(std::span(entries)), target);
}

/// Without directory items, whose place only the image's maker knows.
AreaDescriptor ImageActivator::makeDescriptor(const ActivationTarget& target) const {
  AreaDescriptor descriptor{};
  descriptor.magic = areaMagic;
  descriptor.mapEntries = firstOf(ItemKind::blockMap).length / 4;
  descriptor.sectorsPerBlock = static_cast<std::uint16_t>(target.blockSize / target.sectorSize);
  if (const Items directories = listItemsOfKind(ItemKind::directory, 0, true); !directories.empty()) {
    descriptor.firstDirectoryBlock = directories[0]->firstBlock;
    descriptor.directoryBlocks = static_cast<std::uint16_t>(divideUp(directories[0]->length, target.blockSize));
  }
  return descriptor;
}

void ImageActivator::writeCopies(const ImageItem& item, std::span<const std::byte> data,
                                 ActivationTarget& target) const {
  for (std::uint32_t number = 0; number < copyCount(); ++number) {
    for (std::size_t done = 0; done < data.size(); done += target.blockSize) {
      step();
      writeBlock(data.subspan(done, std::min<std::size_t>(target.blockSize, data.size() - done)),
                 placeOf({&item, number}, target) + static_cast<std::uint32_t>(done), item.kind, target);
    }
  }
}

void ImageActivator::writeBlock(std::span<const std::byte> data, std::uint32_t position, std::uint32_t kind,
                                ActivationTarget& target) const {
  rio_file& image = *target.imageFile;
  std::vector<std::byte> present(target.blockSize);
  const bool isNew = readAt(image, position, present) < present.size();
  std::vector<std::byte> wanted = isNew ? std::vector<std::byte>(target.blockSize) : present;
  if (kind == ItemKind::areaDescriptor) {
    AreaDescriptor descriptor;
    std::memcpy(&descriptor, wanted.data(), sizeof descriptor);
    if (isNew) descriptor = makeDescriptor(target);
    descriptor.dataStart = target.dataStart;
    descriptor.blockLimit = highestBlock_ + 1;
    std::memcpy(descriptor.mapIndex.data(), data.data(), sizeof descriptor.mapIndex);
    std::memcpy(wanted.data(), &descriptor, sizeof descriptor);
  } else if (kind == ItemKind::bootSector) {
    if (isNew) bootSectorTemplate(wanted.data());
    std::ranges::copy(data, patchAreaIn(wanted).begin());
  } else {
    std::ranges::copy(data, wanted.begin());
  }
  if (!isNew && wanted == present) return;

  image.seek(position);
  writeTo(image, wanted);
  image.flush();  // a block that was appended has no sector before
  if (image.hasError()) throw fileError(image);
}

// The master boot record

void ImageActivator::repointMbr(const ActivationTarget& target) {
  const std::uint32_t sector = target.sectorOf(firstOf(ItemKind::bootSector).offset);
  const kel::DiskPtr bootDisk = findBootDisk(target.computer, target.hostDisk);
  const std::shared_ptr<Fdisk::SimpleDisk> sectors = bootDisk->getSectorAccess();
  LoaderMbrRecord mbr(bootDisk);
  if (sectors) mbr.setSectorDevice(sectors.get());
  mbr.read();
  if (mbr.isSumIntact() && mbr.loaderSector() == sector) return;
  if (const Error error = bootDisk->applyBootExtension(target.hostDisk, sector, nullptr); error.failed())
    throw activationError(ActivationError::mbrNotPointed, {}, error);
}

}  // namespace LoaderActivator
