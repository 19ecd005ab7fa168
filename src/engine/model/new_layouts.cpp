// Empty partition tables, and putting them in the place of what a disk has.
#include <algorithm>
#include <cstring>

#include "engine/model/computer.h"
#include "engine/model/layout.h"
#include "engine/model/partition_holder.h"
#include "engine/model/table_io.h"
#include "fdisk/format/remains.h"
#include "fdisk/gpt_types.h"

using Fdisk::Format::Gpt;
using Fdisk::Format::GptEntry;
using Fdisk::Format::MbrEntry;
using Fdisk::Format::MbrSector;

// Builds the layout of an empty disk in memory and exchanges it for the one that a disk has. To
// keep the signature, the volume handler and the note on hidden types, detachDiskLayout puts them
// into a SavedLayout and clears the holders; initialiseDiskLayout then takes that object, has
// makeLayout build the new layout and ends with finishTableChange. A GPT layout is an MBR layout
// with a protective entry and the GPT holders added. writeDiskLayout stands apart: it changes
// sector 0 on the medium itself and leaves the partition entries in it alone.
static Common::Guid randomGuid() {
  Common::Guid guid;
  Common::Guid::createRandom(guid);
  return guid;
}

// A free entry gives an empty slot instead of being dropped, so that the position in the list
// stays the slot's number. The holder is left null here.
static GptSlot slotOf(const GptEntry& entry) {
  if (entry.isFree()) return {};
  return {true,
          entry.type,
          entry.unique,
          entry.first.value(),
          entry.last.value(),
          entry.attributes.value(),
          entry.getName(),
          nullptr};
}

static DiskLayout newMbrLayout(stddisk& disk) {
  DiskLayout layout;
  layout.state.style = layoutMbr;
  layout.mbrTable = std::make_unique<MbrTableHolder>(&disk, 0, 0, nullptr);
  layout.mbrTable->markChanged();
  return layout;
}

DiskLayout newGptLayout(stddisk& disk, const Gpt& gpt) {
  DiskLayout layout = newMbrLayout(disk);
  layout.state.style = layoutGpt;
  MbrEntry& protective = layout.mbrTable->getEntries()[0].raw;
  // The entry covers sectors 1 to the last, which makes lastSector() sectors: 999 on a disk of
  // 1000. Its fields have 32 bits, so larger counts are cut to 0xFFFFFFFF.
  protective.place(1, std::min<std::uint64_t>(disk.lastSector(), 0xFFFFFFFF), 0, disk.geometry());
  protective.type = MbrEntry::protectiveType;

  auto table = std::make_unique<GptTable>();
  table->backupHeader = gpt.backupHeader();
  table->firstUsable = gpt.firstUsable();
  table->lastUsable = gpt.lastUsable();
  table->diskGuid = gpt.diskGuid();
  for (std::uint32_t slot = 0; slot < gpt.slots(); ++slot) table->slots.push_back(slotOf(gpt.entry(slot)));

  // The array and its header together. In the primary table the header comes first, at sector 1;
  // in the backup it comes last.
  const std::uint64_t sectors = gpt.arraySectors(disk) + 1;
  auto primary = std::make_unique<GptTableHolder>(&disk, 1, sectors, std::move(table));
  // Counts back from the backup header: with the header at 999 and 33 sectors, the backup takes
  // 967 to 999. If the place of the header isn't known, the backup begins right behind the usable
  // sectors.
  const std::uint64_t backupFirst = gpt.backupHeader() ? gpt.backupHeader() + 1 - sectors : gpt.lastUsable() + 1;
  // The backup holder stands only for the sectors and has no table of its own. Code that gets a
  // GptTableHolder must therefore check its table for null.
  primary->backup = std::make_unique<GptTableHolder>(&disk, backupFirst, sectors, nullptr);
  layout.main = std::move(primary);
  return layout;
}

static DiskLayout newRawLayout(stddisk& disk) {
  DiskLayout layout;
  layout.state.style = layoutRaw;
  layout.main = std::make_unique<RawMetaHolder>(&disk);
  return layout;
}

static DiskLayout newUnsupportedLayout(stddisk& disk) {
  constexpr std::uint32_t newUnsupported = 0x1001;
  DiskLayout layout;
  layout.state.style = layoutUnsupported;
  layout.state.coveringType = newUnsupported;
  layout.main = std::make_unique<UnsupHolder>(&disk);
  return layout;
}

DiskLayout makeLayout(std::uint32_t style, stddisk& disk) {
  switch (style) {
    case layoutRaw:
      return newRawLayout(disk);
    case layoutMbr:
      return newMbrLayout(disk);
    case layoutGpt: {
      const std::optional<Gpt> gpt = Gpt::create(disk, randomGuid());
      // Where no GPT can be created, the disk gets an MBR. Callers have to look at the layout they
      // get, not at the style they asked for.
      return gpt ? newGptLayout(disk, *gpt) : newMbrLayout(disk);
    }
    default:
      return newUnsupportedLayout(disk);
  }
}

// Windows wants this partition on disks that it is to make dynamic.
static void addReservedPartition(stddisk& disk, GptTableHolder& holderOfTable) {
  constexpr std::uint64_t mib = 1 << 20;
  constexpr std::uint64_t largeDisk = 0x400000000;
  GptTable& table = *holderOfTable.table;
  // With sectors of 512 bytes, the limit is 33554432 sectors: below it the partition gets 32 MiB,
  // or 65536 sectors, and from there on 128 MiB, or 262144.
  const std::uint64_t size = (disk.lastSector() < largeDisk / disk.sectorSize() ? 32 : 128) * mib / disk.sectorSize();
  // Both ends of the usable range count, hence the 1. A partition that doesn't fit is left out
  // without an error.
  if (table.slots.empty() || size > table.lastUsable - table.firstUsable + 1) return;
  // The slot is taken without a look at what it holds, so this is only for a table that is still
  // empty.
  GptSlot& slot = table.slots[0];
  slot = {true,
          Fdisk::GptType::microsoftReserved,
          randomGuid(),
          table.firstUsable,
          table.firstUsable + size - 1,
          0,
          {},
          std::make_unique<GptPartitionHolder>(&disk, table.firstUsable, size, 0, &holderOfTable)};
}

Common::Error initialiseDiskLayout(std::uint32_t style, stddisk& disk, std::unique_ptr<SavedLayout> saved,
                                   std::uint32_t flags) {
  DiskLayout layout = makeLayout(style, disk);
  // Read before resetHolders, while the disk still has its old state. A saved signature goes
  // first, even if it is 0; as newSignature of the table, however, 0 isn't passed on.
  layout.state.signature = saved ? saved->signature : disk.getSignature();
  if (saved && layout.mbrTable) {
    if (saved->signature) layout.mbrTable->newSignature = saved->signature;
    layout.mbrTable->notesHiddenTypes = saved->notesHiddenTypes;
  }
  if (GptTableHolder* gpt = layout.gpt()) {
    if (saved && !saved->guid.isZero()) gpt->table->diskGuid = saved->guid;
    if (!(flags & newLayoutWithoutReserved)) addReservedPartition(disk, *gpt);
  }
  disk.resetHolders();
  disk.getLayout() = std::move(layout);
  // Has to wait until the new layout is in place, for the volume belongs to the new root holder,
  // not to the one that was just dropped.
  if (saved && saved->volume) disk.getRootHolder()->setVolumeHandler(saved->volume.get());
  return finishTableChange(disk, flags & newLayoutMarksChanged);
}

Common::Error detachDiskLayout(stddisk& disk, std::unique_ptr<SavedLayout>& saved, bool direct) {
  // A caller that brings its own SavedLayout keeps the signature in it; only a new one takes the
  // disk's.
  if (!saved) {
    saved = std::make_unique<SavedLayout>();
    saved->signature = disk.getSignature();
  }
  if (const auto& table = disk.getLayout().mbrTable) saved->notesHiddenTypes = table->notesHiddenTypes;
  Common::Error error;
  if (holder* root = disk.getRootHolder()) {
    // The handler must be saved before it is detached from the root, which is dropped below. An
    // error of destroyStructure is returned, but the holders go all the same.
    saved->volume = root->volume;
    root->detachVolumeHandler();
    if (direct) error = root->destroyStructure();
  }
  disk.resetHolders();
  return error;
}

bool writeDiskLayout(const void* sector0OrNull, stddisk& disk, std::uint32_t mode, std::uint32_t signature) {
  enum : std::uint32_t {
    withBootRecord = 1,
    imagesSignature = 2,
    newSignature = 4,
    withReserved = 8,
    givenSignature = 16
  };
  Medium medium(disk);
  std::uint32_t written = 0;
  const Common::Error error = Fdisk::Format::changeMbr(medium, [&](MbrSector& sector) {
    // Starts as a copy of the disk's own sector, so that without a given sector the assignments
    // below change nothing but the signature, if the mode asks for that.
    MbrSector image = sector;
    if (sector0OrNull) {
      std::memcpy(&image, sector0OrNull, sizeof image);
      Fdisk::Format::dropBootRecord(image);
    }
    sector.bootCode = image.bootCode;
    if (image.isSigned()) sector.bootSignature = image.bootSignature;
    if (mode & withBootRecord) sector.hiddenTypes = image.hiddenTypes;
    if (mode & withReserved) sector.notInterpreted = image.notInterpreted;
    // The first bit that is set wins: mode 6 takes the signature of the image and makes no new
    // one. With none of the three, the disk keeps its own.
    if (mode & imagesSignature) {
      sector.diskSignature = image.diskSignature;
    } else if (mode & newSignature) {
      sector.diskSignature = makeDiskSignature(disk);
    } else if (mode & givenSignature) {
      sector.diskSignature = signature;
    }
    written = sector.diskSignature.value();
    return Common::Error();
  });
  // The model takes over the signature only after the change has succeeded, so that it agrees with
  // the disk.
  if (error.ok()) disk.setSignature(written);
  return error.ok();
}
