// A disk with the maker's boot loader, laid out by hand.
#pragma once

#include <algorithm>
#include <cstring>

#include "boot/made_views.h"
#include "boot/maker_loader/loader_directory.h"
#include "boot/maker_loader/loader_file_item.h"
#include "boot/maker_loader/loader_mbr.h"
#include "support/memory_disk.h"

namespace LoaderActivator {

/// Blocks of one sector. Both copies have their descriptor, index, map, directory and the two blocks of "A.TXT".
struct AreaDisk {
  static constexpr std::uint32_t partitionStart = 64, copies[] = {1, 11};

  AreaDisk() {
    PatchArea fields{};
    for (unsigned position = 0; position < 16; ++position)
      patchWord(fields, {position / 2, position % 2}) = partitionStart + copies[position / 8];
    for (unsigned position = 0; position < 4; ++position) stageWord(fields, {position / 2, position % 2}) = 9;
    std::byte* const boot = sectors.sector(partitionStart).data();
    bootSectorTemplate(boot);
    std::memcpy(patchAreaIn(sectors.sector(partitionStart)).data(), &fields, sizeof fields);
    for (const std::uint32_t first : copies) {
      AreaDescriptor descriptor{};
      descriptor.magic = areaMagic;
      descriptor.dataStart = partitionStart;
      descriptor.sectorsPerBlock = 1;
      descriptor.directoryBlocks = 1;
      descriptor.mapIndex[0] = first + 1;
      put(first, descriptor);
      put(first + 1, le32(first + 2));
      put(first + 2, std::array<le32, 3>{le32(first + 3), le32(first + 4), le32(first + 5)});
      LoaderDirEntry entry{};
      std::ranges::copy(toShortName("a.txt"), entry.name.begin());
      entry.clusterLow = 1 + 2;
      entry.size = 600;
      put(first + 3, entry);
      std::ranges::fill(sectors.sector(partitionStart + first + 4), std::byte{'o'});
      std::ranges::fill(sectors.sector(partitionStart + first + 5), std::byte{'o'});
    }

    Fdisk::Format::MbrSector mbr{};
    mbr.hiddenTypes.loaderSector = partitionStart;
    mbr.hiddenTypes.drive = kel::firstBiosDisk;
    mbr.hiddenTypes.seal();
    mbr.bootSignature = 0xAA55;
    std::memcpy(sectors.sector(0).data(), &mbr, sizeof mbr);
    computer = workspace.add();
    const auto disk = computer->add();
    disk->sectors = &sectors;
    disk->biosNumber = kel::firstBiosDisk;
    disk->add(partitionStart, 100);
  }

  template <class T>
  void put(std::uint32_t block, const T& record) {
    std::memcpy(sectors.sector(partitionStart + block).data(), &record, sizeof record);
  }

  std::string read(const char16_t* name = u"a.txt") {
    LoaderDirImpl directory(computer);
    const auto file = directory.openRead(name);
    if (!file) return "error " + std::to_string(directory.error().code());
    std::string text(file->getSize(), '\0');
    file->readAll(text.data(), text.size());
    return file->hasError() ? "error" : text;
  }

  MemoryDisk sectors{200};
  MadeWorkspace workspace;
  std::shared_ptr<MadeComputer> computer;
};

}  // namespace LoaderActivator
