// Feeds damaged images to the readers and activators of GRUB, and to those of the maker's loader. An input is the start
// of a disk, and the files of GRUB in its partitions as well.

#include <algorithm>

#include "boot/grub/block_list.h"
#include "boot/grub/boot_sector.h"
#include "boot/grub/grub2/lzma.h"
#include "boot/grub/grub2/search_command.h"
#include "boot/grub/grub_reference.h"
#include "boot/made_commit.h"
#include "boot/maker_loader/area_disk.h"
#include "fuzz/chosen_kind.h"
#include "support/firmware_folder.h"
#include "support/memory_disk.h"

namespace {

using namespace kel;

// Runs damaged images through detection, reading and activation, and aborts if bytes outside the
// loader's own place have changed. Each kind pairs a function that builds a sound image, used as
// the seed, with one that uses an input. Disk and program inputs go into an Installed, a made
// computer with two partitions, and through use(); the maker's loader has a disk of its own. A
// refusal by Common::Error is a fine outcome there. The kind is chosen once, before the first
// input.
constexpr std::size_t gapSectors = 64, tableAt = 440;

std::string words(std::initializer_list<std::uint32_t> values) {
  std::string bytes;
  for (const std::uint32_t value : values) bytes += bytesOfValue(value);
  return bytes;
}

// Grows the string with zeros where needed and never shortens it: "GRUB " at 380 makes a sector of
// 3 bytes one of 385.
void putAt(std::string& bytes, std::size_t offset, const std::string& text) {
  bytes.resize(std::max(bytes.size(), offset + text.size()));
  bytes.replace(offset, text.size(), text);
}

std::string bootSector(const std::string& jump) {
  std::string sector = jump;
  putAt(sector, 380, "GRUB ");
  putAt(sector, 510, "\x55\xAA");
  return sector;
}

std::string soundModules() {
  // Each size counts its 8 bytes of header: 8 + 24 = 32 and 8 + 8 = 16. The lengths are passed
  // because the texts hold zeros, where a plain literal would end.
  return words({2, 32}) + std::string("search.fs_uuid 41 root\n\0", 24) + words({3, 16}) + std::string("(,1)/g\0\0", 8);
}

std::string soundCore() {
  // 12 is the length of "mimg" and the two numbers, and 60 adds the modules: 12 + 32 + 16.
  const std::string part = std::string(200, '\0') + "mimg" + words({12, 60}) + soundModules();
  std::string disk = bootSector("\xEB\x63\x90"), packed(part.size(), '\0');
  std::ignore = lzmaCompress(packed, part);
  storeAt(disk, CorePointer::offset, CorePointer{le16(0x8000), le64(1), startingDrive});
  putAt(disk, 600, "loading");
  // The entry ends right where sector 2 begins, at byte 1024, and names that sector as its first.
  putAt(disk, 1024 - sizeof(BlockListEntry), bytesOfValue(BlockListEntry::of(2, 5, 0x820)));
  putAt(disk, 1024, words({0x821CEA, 0, std::uint32_t(packed.size()), std::uint32_t(part.size())}));
  putAt(disk, 1024 + 2048, packed);
  return disk;
}

std::string soundStage() {
  std::string disk = bootSector("\xEB\x48\x90");
  storeAt(disk, StagePointer::offset, StagePointer{startingDrive, 0, le16(0x8000), le32(1), le16(0x800)});
  putAt(disk, 1024 - sizeof(LegacyBlockListEntry), bytesOfValue(LegacyBlockListEntry::of(2, 1, 0x820)));
  // The literal is split because "\00" would be read as one octal escape and swallow the 0 of the
  // version.
  putAt(disk, 1024,
        words({0x8270EA, 0, 0xFFFF, 0}) + std::string("\0\0"
                                                      "0.97\0(hd0,0)/g/grub.cfg",
                                                      25));
  disk.resize(1536);
  return disk;
}

/// It names a partition that isn't there, so that its stage 2 is searched for.
std::string soundStage1_5() {
  std::string disk = soundStage();
  // These 32 bytes cover the start of the older text. Its last 9, "/grub.cfg", stay behind the
  // zero that ends the new path.
  putAt(disk, 1024, words({0x2270EA, 0, 0xFFFFFFFF, 0, 0x00300002, 0xFF07FFFF}) + std::string("/stage2\0", 8));
  return disk;
}

std::string soundProgram() {
  std::string file;
  // The offsets follow from the PE layout: 128 + 4 of signature + 20 of file header + 160 of
  // optional header = 312 for the first section, and 40 more for the second. The data of .text
  // fills 400 to 416, where that of mods begins with 24 + 48 = 72 bytes.
  putAt(file, 128, words({0x4550, 0x00028664, 0, 0, 0, 160, 0x20B}));
  putAt(file, 312, std::string(".text\0\0\0", 8) + words({0, 0, 16, 400}));
  putAt(file, 352, std::string("mods\0\0\0\0", 8) + words({0, 0, 72, 416}));
  putAt(file, 416, "mimg" + words({0, 24, 0, 72, 0}) + soundModules());
  return file;
}

// The disk keeps a pointer to the member sectors, so an object of this type must stay where it was
// made.
struct Installed : MadeCommit {
  explicit Installed(const std::string& input) {
    disk->sectors = &sectors;
    // Input beyond the gap is cut off here, so it can't reach the partitions in sectors 64 and 65.
    std::memcpy(sectors.bytes().data(), input.data(), std::min(input.size(), gapSectors * biosSectorSize));
    first->serial = "A";
    for (const Partition& partition : {first, second}) {
      partition->files->put("g/grub.cfg", input);
      for (const char* name : {"core.img", "stage2", "invalid filesystem"})
        partition->files->put(name, partOf(input, biosSectorSize));
    }
  }

  MemoryDisk sectors{gapSectors + 2};
  std::shared_ptr<MadeDisk> disk = now->add();
  Partition first = disk->add(gapSectors, 1), second = disk->add(gapSectors + 1, 1);
  LayoutPtr layout() const { return GrubLayout::create(disk, disk->getSectorAccess()); }
};

template <class Work>
void allowRefusal(Work work) {
  try {
    // Only Common::Error counts as a refusal. Any other exception gets through and ends the run.
    work();
  } catch (const Common::Error&) {
  }
}

// Reading and detecting come as functions so that they may refuse. The loader comes ready made and
// its menu stub is followed outside of allowRefusal, so an error thrown there ends the run.
void use(const Installed& installed, const std::function<std::optional<GrubReference>()>& read, const LoaderPtr& loader,
         const std::function<ActivatorPtr()>& detect) {
  allowRefusal([&] {
    if (const auto reference = read()) reference->findMeant(nullptr);
  });
  if (loader) Grub2::followMenuStub(loader);
  allowRefusal([&] {
    if (const ActivatorPtr activator = detect()) std::ignore = activator->activate(installed.second);
  });
}

void useDisk(const std::string& input) {
  Installed installed(input);
  const std::vector<std::byte> before = installed.sectors.bytes();
  const LayoutPtr layout = installed.layout();
  use(
      installed, [&] { return readBiosGrubReference(*layout); }, detectLegacyGrubLoader(layout),
      [&] { return detectLegacyGrubActivator(layout); });
  // Whatever the image says, the table and the partitions stay.
  const std::byte* after = installed.sectors.bytes().data();
  // Free to change are the first 440 bytes and the sectors from 1 up to the partitions.
  if (std::memcmp(after + tableAt, &before[tableAt], biosSectorSize - tableAt) != 0 ||
      !std::equal(before.begin() + gapSectors * biosSectorSize, before.end(), after + gapSectors * biosSectorSize)) {
    std::abort();
  }
}

void useProgram(const std::string& input) {
  const Installed installed(input);
  MemoryDir& files = *installed.first->files;
  files.put("EFI/os/grubx64.efi", input);
  const auto directory = files.openDir(u"EFI\\os");
  use(
      installed,
      [&] { return readUefiGrubReference(installed.first, *findUefiLoaderFile(installed.first, *directory)); },
      detectUefiLoader(installed.layout(), installed.first, *directory),
      [&] { return detectUefiActivator(installed.layout(), installed.first, *directory); });
  // The activator may change bytes within the program, but not its length.
  if (files.contents("EFI/os/grubx64.efi").size() != input.size()) std::abort();
}

constexpr std::size_t areaSize = 21 * biosSectorSize;

std::string soundArea() {
  LoaderActivator::AreaDisk disk;
  return {reinterpret_cast<const char*>(disk.sectors.sector(disk.partitionStart).data()), areaSize};
}

/// The input is the partition with the maker's loader.
void useArea(const std::string& input) {
  LoaderActivator::AreaDisk disk;
  std::memcpy(disk.sectors.sector(disk.partitionStart).data(), input.data(), std::min(input.size(), areaSize));
  const std::vector<std::byte> before = disk.sectors.bytes();
  LoaderActivator::LoaderDirImpl directory(disk.computer);
  const auto entry = directory.list();
  // A damaged directory may go on without end, so ten entries are enough. Those that can't be
  // opened count too.
  for (int files = 0; entry && !entry->hasError() && files < 10; ++files, entry->next()) {
    const auto file = directory.openReadWriteAt(entry.get());
    if (!file) continue;
    std::string text(2 * biosSectorSize, '\0');
    std::size_t done = 0;
    file->read(text.data(), text.size(), done);
    // Both sectors are written however little was read; what the read left untouched is zeros.
    file->write(text.data(), text.size(), done);
  }
  const std::size_t partition = disk.partitionStart * biosSectorSize;
  if (std::memcmp(disk.sectors.bytes().data(), before.data(), partition) != 0) std::abort();
}

constexpr struct Kind {
  std::string_view name;
  std::string (*sound)();
  void (*use)(const std::string&);
} kinds[] = {{"core", soundCore, useDisk},
             {"stage", soundStage, useDisk},
             {"stage1_5", soundStage1_5, useDisk},
             {"program", soundProgram, useProgram},
             {"maker", soundArea, useArea}};
// Null until LLVMFuzzerInitialize has run, which libFuzzer calls before the first input.
const Kind* chosen;

}  // namespace

extern "C" int LLVMFuzzerInitialize(int* count, char*** arguments) {
  chosen = chooseKind(kinds);
  addSeed(*count, *arguments, "sound", chosen->sound());
  return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  chosen->use({data, data + size});
  return 0;
}
