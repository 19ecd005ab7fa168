/*
 * Puts together the past of a disk image and lets the engine search what is left. The functions
 * that return a Step change nothing yet: they keep copies of their data and hand back a function
 * that alters a DiskImage when called. The order of the steps matters, as some read what earlier
 * ones wrote, such as the XFS steps with the superblock. Places and counts are in sectors of 512
 * bytes. SearchedDisk then runs a search on an image, and changedSectors() compares two images.
 */
#include "app/recovery/history.h"

#include <zlib.h>

#include <algorithm>
#include <boost/endian/conversion.hpp>
#include <cstdlib>
#include <cstring>
#include <ctime>

#include "engine/lu_api.h"
#include "fdisk/buffer.h"

Step volume(std::uint64_t first, std::uint64_t count, const std::string& command) {
  return [=](DiskImage& disk) { disk.put(makeVolume(command, count * 512), first); };
}

Step shell(const std::string& commands) {
  return [=](DiskImage& disk) { runTool("disk=" + disk.path() + "; " + commands); };
}

// `script` goes into a single-quoted printf format: a \n in it becomes a line break, and a quote
// or a bare % would spoil it. Wiping is off because sfdisk could otherwise erase the signatures of
// volumes put there earlier.
Step table(const std::string& script) {
  return shell("printf '" + script + "\\n' | sfdisk -q --no-reread --no-tell-kernel -w never -W never $disk");
}

// One sfdisk run for each number, so logical partitions are renumbered in between: once 5 is gone,
// the old 6 is 5. Give the highest first.
Step deleted(const std::string& numbers) {
  return shell("for n in " + numbers + "; do sfdisk -q --no-reread --no-tell-kernel -w never --delete $disk $n; done");
}

Step zeroed(std::uint64_t first, std::uint64_t count) {
  return [=](DiskImage& disk) { disk.setSector(first, std::vector<std::byte>(count * 512)); };
}

// Goes through a second file, so the two ranges may overlap. conv=sparse skips blocks of zeros
// when writing, so the target is punched out first; otherwise old data would show where the source
// has zeros.
Step copied(std::uint64_t from, std::uint64_t to, std::uint64_t count) {
  return shell(
      "dd if=$disk of=$disk.part bs=64K iflag=skip_bytes,count_bytes conv=sparse skip=" + std::to_string(from * 512) +
      " count=" + std::to_string(count * 512) + "; fallocate -p -o " + std::to_string(to * 512) + " -l " +
      std::to_string(count * 512) +
      " $disk; dd if=$disk.part of=$disk bs=64K oflag=seek_bytes conv=sparse,notrunc seek=" + std::to_string(to * 512) +
      "; rm $disk.part");
}

Step raidMember(std::uint64_t first, std::uint64_t count, const std::string& version, int daysUnused) {
  std::array<std::uint32_t, 1024> words{0xA92B4EFC};
  const auto number = [](std::uint64_t value) { return static_cast<std::uint32_t>(value); };
  constexpr std::uint32_t mirror = 1;
  // What it holds is made first.
  constexpr std::uint32_t hour = 60 * 60, year = 365 * 24 * hour;
  // The extra hour puts the last use after the making of the contents even when `daysUnused` is 0.
  const std::uint32_t lastUse = number(std::time(nullptr)) + hour - daysUnused * 24 * hour;
  // For 1000 sectors this gives 8 with version 1.2 and otherwise 984, near the end; 0.90 replaces
  // that with 768. There a `count` below 128 would wrap round.
  std::uint64_t place = version == "1.2" ? 8 : (count - 16) / 8 * 8;
  if (version.starts_with("0.90")) {
    place = count / 128 * 128 - 128;
    words[2] = 90;
    words[5] = number(first + 1);  // of the array's id
    words[6] = lastUse - year;
    words[7] = mirror;
    words[8] = number(place / 2);
    words[32] = lastUse;
  } else {
    words[1] = 1;
    words[4] = number(first + 1);
    words[16] = lastUse - year;
    words[18] = mirror;
    words[32] = version == "1.2" ? MiB : 0;
    words[34] = number(version == "1.2" ? count - MiB : place);
    words[36] = number(place);
    words[48] = lastUse;
  }
  if (version.ends_with("big-endian"))
    std::ranges::for_each(words, boost::endian::endian_reverse_inplace<std::uint32_t>);
  return [=](DiskImage& disk) {
    if (version == "1.2") zeroed(first, 8)(disk);
    disk.setSector(first + place, std::as_bytes(std::span(words)));
  };
}

/// Of the disk whose room begins there.
static std::string lvmId(std::uint64_t first) {
  std::string id = std::to_string(first);
  id.resize(32, 'x');
  return id;
}

Step lvmLabel(std::uint64_t first, std::uint64_t count) {
  using namespace std::string_view_literals;
  std::vector<std::byte> sector(512);
  const auto put = [&](std::size_t place, const void* bytes, std::size_t size) {
    std::memcpy(&sector[place], bytes, size);
  };
  const std::uint64_t bytes = count * 512;
  const auto label = "LABELONE\1\0\0\0\0\0\0\0\0\0\0\0\x20\0\0\0LVM2 001"sv;
  const std::string id = lvmId(first);
  put(0, label.data(), label.size());
  put(32, id.data(), id.size());
  put(64, &bytes, sizeof bytes);
  constexpr std::uint32_t seed = 0xF597A6CF;  // the format's own
  // zlib inverts the start value and the result, and both inversions are undone here. The sum
  // covers bytes 20 to 511, so it has to follow the id and the size; its own place at 16 lies
  // outside.
  const auto sum = ~static_cast<std::uint32_t>(crc32(~seed, reinterpret_cast<const Bytef*>(&sector[20]), 492));
  put(16, &sum, sizeof sum);
  return [=](DiskImage& disk) { disk.setSector(first + 1, sector); };
}

// Extents are 1 MiB, and `extent_count` is the total of all stripes: 100 MiB used on this disk
// with 2 stripes give 200. A reader has to take the first id and the first extent_count after the
// segment's start, not the later ones.
Step lvmVolume(std::uint64_t first, std::uint64_t freeMiB, std::uint64_t usedMiB, std::uint64_t lastChange, bool isPool,
               unsigned stripes) {
  const std::string visible = "status = [\"READ\", \"VISIBLE\"]\n", hidden = "status = [\"READ\"]\n";
  const std::string text = "extent_size = 2048\nid = \"" + lvmId(first) +
                           "\"\npe_start = 2048\nid = \"other\"\npe_start = 2048\nv {\nid = \"v\"\n" +
                           (isPool ? hidden : visible) + "type = \"raid1\"\nv_rimage_0 {\nid = \"0\"\n" + hidden +
                           "start_extent = 0\nextent_count = " + std::to_string(usedMiB * stripes) +
                           "\ntype = \"striped\"\nstripe_count = " + std::to_string(stripes) + "\n\"pv0\", " +
                           std::to_string(freeMiB) +
                           "\nextent_count = 9999\n\"pv1\", 0\ncreation_time = " + std::to_string(lastChange) + "\n";
  // Byte 4096 is sector 8, where the header goes; the text is 512 bytes on, in sector 9. It must
  // not exceed 512 bytes, the room left in `sectors`.
  constexpr std::uint64_t place = 4096, room = 0xFF000, textPlace = 512;
  std::vector<std::byte> sectors(1024);
  std::memcpy(&sectors[4], " LVM2 x[5A%r0N*>\1", 17);
  const std::uint64_t numbers[] = {place, room, textPlace, text.size()};
  std::memcpy(&sectors[24], numbers, sizeof numbers);
  std::memcpy(&sectors[textPlace], text.data(), text.size());
  return [=](DiskImage& disk) {
    disk.setSector(first + 8, std::span(sectors).first(512));
    disk.setSector(first + 9, std::span(sectors).subspan(512));
  };
}

/// The log of the XFS that begins there, in sectors.
static std::pair<std::uint64_t, std::uint64_t> findXfsLog(const DiskImage& disk, std::uint64_t first) {
  using boost::endian::load_big_u32, boost::endian::load_big_u64;
  const std::vector<std::byte> super = disk.sector(first);
  const auto* bytes = reinterpret_cast<const unsigned char*>(super.data());
  const std::uint64_t log = load_big_u64(bytes + 48), shift = bytes[124],
                      sectorsInBlock = load_big_u32(bytes + 4) / 512;
  // The block number has the group in its high bits and the block within the group in the low
  // `shift` ones. Groups can be shorter than 2^shift: with shift 13 and 6400 blocks in a group,
  // 24582 is group 3, block 6, and thus 3 * 6400 + 6 = 19206.
  const std::uint64_t block = (log >> shift) * load_big_u32(bytes + 84) + (log & ((std::uint64_t{1} << shift) - 1));
  return {first + block * sectorsInBlock, load_big_u32(bytes + 96) * sectorsInBlock};
}

Step xfsInUse(std::uint64_t first, std::uint64_t lastChange, std::uint64_t lastRead) {
  return [=](DiskImage& disk) {
    const std::vector<std::byte> super = disk.sector(first);
    const std::uint64_t place = findXfsLog(disk, first).first;
    std::vector<std::byte> record(512), content(512);
    const auto put = [](std::vector<std::byte>& sector, std::size_t offset, std::uint32_t word) {
      boost::endian::store_big_u32(reinterpret_cast<unsigned char*>(&sector[offset]), word);
    };
    constexpr std::uint32_t magic = 0xFEEDBABE, firstRound = 1, inodeLength = 176;
    put(record, 0, magic);
    put(record, 4, firstRound);
    put(record, 12, 512);
    std::copy_n(&super[32], 16, &record[304]);
    put(content, 0, firstRound);
    // Two parts, each with its length: an empty one, and the inode.
    put(record, 40, 2);
    // Each part has a header of 12 bytes with its length at 4, so the second length is at 16 and
    // the inode at 24. Unlike the headers, the inode is in the host's byte order.
    put(content, 16, inodeLength);
    std::memcpy(&content[24], "NI\0\0\2", 5);
    std::memcpy(&content[24 + 32], &lastRead, 4);
    std::memcpy(&content[24 + 48], &lastChange, 4);
    disk.setSector(place, record);
    disk.setSector(place + 1, content);
  };
}

Step xfsLogWentRound(std::uint64_t first) {
  return [=](DiskImage& disk) {
    const auto [place, count] = findXfsLog(disk, first);
    // Saves the record of xfsInUse() in the last two sectors first, as the loop below overwrites
    // the start. The log needs at least 2 * MiB + 2 sectors, or the copy is lost as well.
    for (const std::uint64_t sector : {0, 1}) disk.setSector(place + count - 2 + sector, disk.sector(place + sector));
    std::vector<std::byte> content(512);
    content[3] = std::byte{2};  // the round
    for (std::uint64_t sector = 0; sector < 2 * MiB; ++sector) disk.setSector(place + sector, content);
  };
}

Step bitLocker(std::uint64_t first, std::uint64_t count, std::uint64_t birth) {
  using namespace std::string_view_literals;
  std::vector<std::byte> sector(512);
  const auto head = "\xEB\x58\x90-FVE-FS-\0\2"sv;
  std::memcpy(sector.data(), head.data(), head.size());
  sector[510] = std::byte{0x55};
  sector[511] = std::byte{0xAA};
  std::vector<std::byte> block(512);
  const std::uint64_t bytes = count * 512, blockSector = 2 * MiB, blockPlace = blockSector * 512;
  std::memcpy(&sector[176], &blockPlace, sizeof blockPlace);
  std::memcpy(block.data(), "-FVE-FS-", 8);
  std::memcpy(&block[16], &bytes, sizeof bytes);
  constexpr std::uint64_t ticksPerSecond = 10'000'000, from1601To1970 = 11'644'473'600;
  // Ticks of 100 ns since 1601, so a birth of 1 becomes 116444736010000000. A birth of 0 is stored
  // as 0 and not as 1970.
  const std::uint64_t creation = birth != 0 ? (birth + from1601To1970) * ticksPerSecond : 0;
  std::memcpy(&block[104], &creation, sizeof creation);
  return [=](DiskImage& disk) {
    disk.setSector(first, sector);
    if (count != 0) disk.setSector(first + blockSector, block);
  };
}

Step bootLoader(std::uint64_t sectors) {
  return [=](DiskImage& disk) {
    using namespace std::string_view_literals;
    const auto code = "\xEB\x63\x90\xEA\x00\x7C\x00\x00\xCD\x13GRUB \0Geom\0Hard Disk\0Read\0 Error"sv;
    // Sector 0 is read and patched, so a partition table in it survives. Sectors 1 to `sectors`
    // are overwritten in full, and `sectors` has to be at least 1 for the messages to fit.
    std::vector<std::byte> first = disk.sector(0), image(sectors * 512, std::byte{0x90});
    std::memcpy(first.data(), code.data(), code.size());
    first[92] = std::byte{1};  // where the rest is
    disk.setSector(0, first);
    const auto messages = "loading\0.\0\r\n\0Geom\0Read\0 Error"sv;
    std::memcpy(image.data() + 283, messages.data(), messages.size());
    disk.setSector(1, image);
  };
}

// The steps count from the guest's own sector 0: what one puts at 2048 lands at 6144 when `first`
// is 4096.
Step guestDisk(std::uint64_t first, std::uint64_t count, std::vector<Step> steps) {
  return [=](DiskImage& disk) {
    DiskImage guest(count);
    for (const Step& step : steps) step(guest);
    disk.put(guest, first);
  };
}

std::vector<std::uint64_t> changedSectors(DiskImage& before, DiskImage& after) {
  constexpr std::uint64_t chunk = 256;
  Fdisk::AlignedBuffer old(chunk * 512), now(chunk * 512);
  std::vector<std::uint64_t> changed;
  // Skips stretches written in neither image. The nearer of the two counts, since a sector written
  // in only one of them can differ.
  const auto next = [&](std::uint64_t from) { return std::min(before.nextWritten(from), after.nextWritten(from)); };
  for (std::uint64_t first = next(0); first <= after.lastSector(); first = next(first + chunk)) {
    const std::uint64_t count = std::min(chunk, after.lastSector() + 1 - first);
    if (before.io(IoOp::Read, first, old.data(), count).failed() ||
        after.io(IoOp::Read, first, now.data(), count).failed()) {
      throw std::runtime_error("can't read a disk image");
    }
    for (std::uint64_t i = 0; i < count; ++i) {
      if (std::memcmp(old.data() + i * 512, now.data() + i * 512, 512) != 0) changed.push_back(first + i);
    }
  }
  return changed;
}

SearchedDisk::SearchedDisk(const std::string& path, Method how, std::size_t enoughFinds) {
  setenv("SALVADEX_DISKS", path.c_str(), 1);
  lu_api_startup();
  startEngineModel(engineStartsWithoutDisks);
  lu_api_set(EngineCommand::openLocalComputer, 0);
  lu_api_set(EngineCommand::selectDisk, 0);
  lu_api_set(EngineCommand::nextDisk, 1);
  disk_ = lu_api_get(EngineQuery::disk);
  method = how;
  regions = collectSearchRegions();
  startSearch();
  // The number of finds is checked before each step, so the search may stop half-way, and with
  // `enoughFinds` at 0 no step is made.
  while (finds.size() < enoughFinds && searchStep()) {
  }
}

SearchedDisk::~SearchedDisk() { shutdownEngineModel(); }

std::string SearchedDisk::commit() {
  lu_api_set(EngineCommand::prepareCommit, 1);
  lu_api_commit(nullptr);
  Common::Error error;
  lu_api_getLastError(error);
  return error.ok() ? "" : "failed: " + Common::toUtf8(error.describe());
}
