// Writes into the loader's image file where its own pieces lie on the disk, and points the master boot record there.
//
// Items follow each other in whole blocks: the file area, the stage area, the block map (every block of the file area),
// the map index (every block of that), the area descriptor, the stage list and the boot sector.
//
// In a redundant image each piece lies twice, the copies behind each other, and each copy has a map of its own: two
// block maps for the two copies of the files, four indexes for the four copies of these, and eight descriptors for
// theirs. The sixteen copies of the descriptors fill the boot sector's list, so that its first half leads to the first
// copy of the files and its second half to the second. Likewise for the two stage lists.
#pragma once

#include "boot/maker_loader/activation_target.h"
#include "boot/maker_loader/activator_header.h"
#include "boot/maker_loader/loader_area.h"
#include "boot/maker_loader/loader_file_item.h"

namespace LoaderActivator {

class ActivationProgress {
 public:
  virtual ~ActivationProgress() = default;
  virtual void step() = 0;
};

class ImageActivator {
 public:
  /// All pieces of the image lie there twice.
  static constexpr std::uint32_t redundantCopies = 0x20000;

  void setProgress(std::unique_ptr<ActivationProgress> progress) { progress_ = std::move(progress); }
  /// Forgets all items. The target is bound.
  void begin(const ActivationTarget& target, std::uint32_t flags);

  // What fails is thrown. What was written stays, and a second run completes it.
  /// Without offset and length, the item's source is copied to the image's end.
  void addItem(const LoaderFileItem& item, ActivationTarget& target, std::uint32_t offset = 0,
               std::uint32_t length = 0);
  /// Checks the image before anything of it sizes or places something. A block that is right already isn't written.
  void rebuildMaps(const ActivatorHeader& header, ActivationTarget& target);
  void repointMbr(const ActivationTarget& target);

  using Items = std::vector<const ImageItem*>;
  Items listItems() const;
  Items listFileItems() const;
  /// From that position in the whole list on.
  Items listItemsOfKind(std::uint32_t kind, std::size_t from = 0, bool onlyFirst = false) const;

 private:
  void step() const;
  void importItemFile(const LoaderFileItem& item, ActivationTarget& target, ImageItem& out);
  std::uint32_t copyIntoImage(ri_file& source, rio_file& image, std::uint32_t blockSize, std::uint32_t kind) const;

  /// One of an item that lies there once or twice.
  struct Copy {
    const ImageItem* item;
    std::uint32_t number;
  };
  std::uint32_t copyCount() const { return flags_ & redundantCopies ? 2 : 1; }
  std::vector<Copy> copiesOf(std::uint32_t kind) const;
  static std::uint32_t placeOf(const Copy& copy, const ActivationTarget& target);

  std::uint32_t end(const ActivationTarget& target) const;
  const ImageItem& firstOf(std::uint32_t kind) const;
  const ImageItem& addMap(std::uint32_t kind, std::uint32_t length, ActivationTarget& target);
  void checkImage(const ActivatorHeader& header, const ActivationTarget& target) const;

  void addBlockMap(ActivationTarget& target);
  void addMapIndex(ActivationTarget& target);
  void addAreaDescriptors(ActivationTarget& target);
  void patchDescriptorSectors(ActivationTarget& target);
  void addStageList(ActivationTarget& target);
  void patchStageListSectors(ActivationTarget& target);
  void addBootSector(ActivationTarget& target);

  void buildMap(const std::vector<Copy>& items, const ImageItem& map, std::uint32_t unit, ActivationTarget& target);
  void writeCopies(const ImageItem& item, std::span<const std::byte> data, ActivationTarget& target) const;
  void writeBlock(std::span<const std::byte> data, std::uint32_t position, std::uint32_t kind,
                  ActivationTarget& target) const;
  AreaDescriptor makeDescriptor(const ActivationTarget& target) const;

  std::uint32_t flags_ = 0;
  PatchArea patchArea_{};
  std::uint32_t highestBlock_ = 0;
  std::list<ImageItem> items_;
  std::unique_ptr<ActivationProgress> progress_;
};

}  // namespace LoaderActivator
