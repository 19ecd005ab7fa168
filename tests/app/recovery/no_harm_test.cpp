// Disks on which a careless recovery destroys something: what is found there, and every sector that is written.
#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <boost/endian/arithmetic.hpp>
#include <chrono>
#include <cstring>
#include <ctime>
#include <map>
#include <thread>

#include "app/recovery/doubts.h"
#include "app/recovery/history.h"
#include "app/recovery/recovery_queue.h"
#include "common/byte_view.h"
#include "common/steady_time.h"
#include "engine/lu_api.h"
#include "engine/model/model.h"
#include "engine/model/stddisk.h"
#include "fdisk/buffer.h"
#include "fdisk/format/gpt.h"
#include "fdisk/gpt_types.h"
#include "resizer/fat/dos_time.h"
#include "resizer/reiserfs/layout.h"
#include "support/disk_group.h"
#include "support/dynamic_disk.h"
#include "support/foreign_files.h"
#include "support/loop_device.h"
#include "support/temporary_folder.h"

namespace {

using namespace Make;
using Doubt = FoundPartition::Doubt;
using Sectors = std::vector<std::uint64_t>;

// Sectors have 512 bytes and MiB stands for 2048 of them, so this is 409600 sectors or 200 MiB. A
// GPT that fills the disk has the header of its second copy in the last sector, 409599, and that
// copy's entries in the 32 sectors in front of it. That is why the tests erase or expect
// `diskSectors - 33` and `diskSectors - 1`.
constexpr std::uint64_t diskSectors = 200 * MiB;

// Asks the engine about whatever was selected last, so a test has to call lu_api_set for the disk,
// and where needed for the partition, right before it. The answer belongs to the engine, and it is
// turned into a string of our own at once.
std::string textOf(std::uint32_t query) {
  // The engine answers every query with a number. For a query that has a text, that number is the
  // address of UTF-16 characters that end with a zero, hence the cast.
  const auto* text = reinterpret_cast<const char16_t*>(lu_api_get(query));
  // A null address stands for no text and becomes "". The tables of expectations use the same
  // empty string for a disk or partition that has no foreign kind, so both can be compared
  // directly.
  return text ? Common::toUtf8(text) : "";
}

// The start is rounded down and the length to the nearest MiB. A volume of 41 * MiB - 63 sectors
// from sector 63 on is 83905 sectors long: 63 / 2048 gives 0 and (83905 + 1024) / 2048 gives 41,
// so it reads "0+41". A partition of 1000 sectors reads as a length of 0. Small shifts of a few
// sectors are thus invisible here, and only the comparison of changed sectors shows them.
std::string inMiB(std::uint64_t first, std::uint64_t count) {
  return std::to_string(first / MiB) + "+" + std::to_string((count + MiB / 2) / MiB);
}

/// "1+20 30+8(in XFS) XFS:21+40": the finds with their doubts, then the volumes that were noted.
std::string describe(const SearchedDisk& search) {
  // Each find and each volume is appended with a blank in front of it, which saves a test for the
  // first one. The last line of the function takes the leading blank away again.
  std::string text;
  // Works on a copy, because the search is const here and its finds have an order of their own
  // that must not change between a description and the choice that follows.
  std::vector<FoundPartition> finds = search.finds;
  // By the first sector, whatever order the search came upon them in. That makes the quick and the
  // complete search comparable with one expected text. Two finds with the same start would have no
  // fixed order among themselves.
  std::ranges::sort(finds, {}, &FoundPartition::start);
  for (const FoundPartition& find : finds) {
    // Prints the length that the find has now, which an old table can have made longer than the
    // volume itself. In the row AStaleGptUnderAnMbrWithAShorterFirstPartition, an exFAT of 30 MiB
    // reads "1+40" for that reason.
    text += " " + inMiB(find.start, find.length);
    // A find carries a single doubt, so at most one of these lines adds something. A find without
    // a doubt gets no bracket, which is how the expected texts say that it is taken for a
    // partition that may come back.
    if (find.doubt == Doubt::lostFolders) text += "(overwritten)";
    // Names the kind of the volume around the find, such as "(in XFS)". The same doubt covers a
    // disk image whose volume is gone, which reads "(in disk image)", and a table for other sector
    // sizes.
    if (find.doubt == Doubt::inForeignVolume) text += "(in " + Common::toUtf8(find.liesIn) + ")";
    // Here the volume around it is itself one of the finds, so the text doesn't name it. The
    // reader of an expected text sees it in the same line: in "1+60 20+16(in find)" it is the one
    // from 1 to 61 MiB.
    if (find.doubt == Doubt::inOtherFind) text += "(in find)";
    if (find.doubt == Doubt::unusualPlace) text += "(unusual)";
    // Both the old place and the new one of a moved volume can have this mark, since neither tells
    // by itself which one is the copy. See the row AVolumeThatGotASwapFileInPiecesAfterItWasMoved,
    // where 1+60 and 101+60 both have it.
    if (find.doubt == Doubt::copyOfPartition) text += "(copy)";
    // Only the last character of the text is kept, which is the number where the text ends with
    // one: "(over 1)". Other texts give a letter, as in "(over e)". The text must not be empty, as
    // size() - 1 would wrap around and substr would throw. Of a number with two digits only the
    // second would be left.
    if (find.doubt == Doubt::overlapsPartition)
      text += "(over " + Common::toUtf8(find.liesIn.substr(find.liesIn.size() - 1)) + ")";
  }
  // The foreign volumes come in the order in which the search keeps them. They aren't sorted like
  // the finds, so a change of that order alone makes expectations fail that name several volumes.
  for (const ForeignVolume& noted : search.foreignVolumes) {
    text += " " + Common::toUtf8(noted.kind) + ":" + inMiB(noted.start, noted.length);
    // An obstacle tells why the volume can't come back as a partition. One that begins with the
    // disk itself reads "Ext4:0+200(from disk's start)", and one of 200 MiB from 21 MiB on reads
    // "Ext4:21+179(past disk's end)", with the length cut to what the disk has.
    if (noted.obstacle == ForeignVolume::Obstacle::diskStart) text += "(from disk's start)";
    if (noted.obstacle == ForeignVolume::Obstacle::diskEnd) text += "(past disk's end)";
  }
  // Takes the blank in front of the first piece away. With no finds and no volumes the text is
  // empty, and erase(0, 1) then leaves it empty without an error.
  return text.erase(0, 1);
}

/// "dos 1:1+20 5:22+8". Like Linux, partx also shows a logical partition without a type beside another one.
std::string describeTable(const DiskImage& disk) {
  // Takes only the word behind "label: " from what sfdisk dumps. On a disk without a table, sfdisk
  // prints an error instead, which goes through the same pipe and is dropped by sed, so the
  // description is then the empty string that many rows expect.
  std::string text = outputOf("sfdisk -d " + disk.path() + " 2>&1 | sed -n 's/^label: //p' | tr -d '\\n'");
  // These are the partitions that hold data. The extended partition isn't among them, which is why
  // "3:20+10 5:31+9" has no entry 4 where the logical ones lie in it.
  for (const ListedPartition& entry : listDataPartitions(disk)) {
    // Numbers from 5 on are left to partx below. This goes for a GPT as well, which may have a
    // fifth partition: without the limit, that one would appear twice.
    if (entry.number < 5) text += " " + std::to_string(entry.number) + ":" + inMiB(entry.first, entry.count);
  }
  // partx prints from number 5 on. Printing with %d cuts the fraction off, so the start is rounded
  // down and the length plus 0.5 is rounded to the nearest MiB, just as inMiB does it. Where there
  // is no such partition, partx prints no row and nothing is added.
  return text + outputOf("partx -go NR,START,SECTORS --nr 5: " + disk.path() +
                         " | awk '{ printf \" %d:%d+%d\", $1, $2 / 2048, $3 / 2048 + 0.5 }'");
}

/// What a new GPT holds besides the queued finds, without what Windows reserves.
auto listOldEntries(DiskImage& disk, const std::vector<FoundPartition>& finds) {
  // Pairs of the first sector and the sector behind the last one, which is the form that
  // findOldEntries uses. Both lists are compared as they are, so their order counts too: here it
  // is that of the slots.
  std::vector<std::pair<std::uint64_t, std::uint64_t>> places;
  // Reads the table that the commit has written. Where there is none, the loop ends before its
  // first round and the list stays empty.
  const std::optional<Fdisk::Format::Gpt> gpt = Fdisk::Format::Gpt::read(disk);
  for (std::uint32_t slot = 0; gpt && slot < gpt->slots(); ++slot) {
    const Fdisk::Format::GptEntry entry = gpt->entry(slot);
    // Finds are recognized by their first sector alone, since their length may differ a little
    // from that of the entry. Only queued ones count. The test asks after the commit, so this
    // relies on the finds still being marked as queued then.
    const bool isFind = std::ranges::any_of(finds, [&](const FoundPartition& find) {
      return find.state == FoundPartition::queued && find.start == entry.first.value();
    });
    // What remains are entries that the new table took over from an old one, for which the search
    // had no queued find. These are the ones that the user has to be told about before the commit.
    if (entry.isFree() || isFind || entry.type == Fdisk::GptType::microsoftReserved) continue;
    // A GPT names the last sector of a partition, inclusive. Adding 1 gives the sector behind it:
    // an entry from 2048 to 43007 becomes the pair 2048, 43008.
    places.emplace_back(entry.first.value(), entry.last.value() + 1);
  }
  return places;
}

// Runs the steps on the same disk one after the other. Their order is the history: a later step
// writes over what an earlier one left, and a step such as deleted or unusedXfs only works on what
// is there by then. A test may call this several times to go on with the same disk.
void build(DiskImage& disk, const std::vector<Step>& steps) {
  for (const Step& step : steps) step(disk);
}

// The same as volume, but in whole MiB: at(1, 9, ext4) makes an ext4 from sector 2048 on in 18432
// sectors. Volumes that begin at sector 63, or 40 sectors behind a MiB, need volume itself.
Step at(std::uint64_t firstMiB, std::uint64_t countMiB, const std::string& command) {
  return volume(firstMiB * MiB, countMiB * MiB, command);
}

/// The volume there is a FAT or NTFS of 20 MiB.
Step fileIn(std::uint64_t firstMiB) {
  // Whole MiB, because dd counts skip and seek below in blocks of 1 MiB.
  const std::string place = std::to_string(firstMiB);
  // The tools get the volume as a file of its own. ntfscp fails on a FAT, and then mcopy does the
  // work. Exactly 20 MiB go out and come back, so a longer volume would reach the tools cut off.
  // With conv=notrunc, dd keeps the image behind that place, which it would otherwise cut away.
  return shell("dd if=$disk of=$disk.v bs=1M skip=" + place +
               " count=20; echo $RANDOM > $disk.f; ntfscp -q $disk.v $disk.f file || mcopy -i $disk.v $disk.f ::file; "
               "dd if=$disk.v of=$disk bs=1M conv=notrunc seek=" +
               place + "; rm $disk.v $disk.f");
}

/// A file of the ext4 that begins at that sector.
Step fileAt(std::uint64_t firstMiB, std::uint64_t countMiB, std::uint64_t volumeStart, std::uint64_t perBlock = 8) {
  // The number of the block within the volume, not within the disk. For fileAt(20, 16, MiB) it is
  // (40960 - 2048) / 8 = 4864. Blocks of 1 KiB have two sectors, which is what perBlock is for.
  const std::string first = std::to_string((firstMiB * MiB - volumeStart) / perBlock);
  // Makes an empty file and then changes its inode. Clearing the flags turns off the extents, so
  // block[0] counts as a plain block number. Only this first block is entered and marked as used
  // by setb, while the size claims the whole length. debugfs wants the start of the volume in
  // bytes, hence the factor of 512.
  return shell("printf 'write /dev/null swap\\nsif swap flags 0\\nsif swap block[0] " + first + "\\nsif swap size " +
               std::to_string(countMiB << 20) + "\\nsetb " + first +
               "\\n' | debugfs -w -f - \"$disk?offset=" + std::to_string(volumeStart * 512) + "\"");
}

/// A file that was made at that time, in seconds since 1970.
Step fileInFat(std::uint64_t firstMiB, std::uint64_t time) {
  // The file holds only a line end, as its time is what matters. mcopy takes the time from
  // SOURCE_DATE_EPOCH instead of the clock, and "@@" with the number of MiB tells it where in the
  // image the FAT begins.
  return shell("echo > $disk.f; SOURCE_DATE_EPOCH=" + std::to_string(time) + " mcopy -i $disk@@" +
               std::to_string(firstMiB) + "M $disk.f ::file; rm $disk.f");
}

/// An empty file that was made now or then, in the root folder of the exFAT that begins there.
Step fileInExFat(std::uint64_t first, std::uint64_t time = std::time(nullptr)) {
  // Everything is captured by value, because the step runs after this function has returned. The
  // default time is taken when the step is made, not when it runs on a disk.
  return [=](DiskImage& disk) {
    // The boot record of the exFAT, which has to be there already: the step reads from it where
    // the root folder lies, so it belongs behind the step that formats.
    const std::vector<std::byte> boot = disk.sector(first);
    const auto number = [&](std::size_t place) {
      // Numbers in the boot record are little-endian on any machine. `at` gives something like a
      // pointer, which is dereferenced without a test, as the places used below lie well within
      // one sector.
      return *Common::ByteView(boot).at<boost::endian::little_uint32_t>(place);
    };
    // Byte 88 has the first sector of the clusters, 96 the cluster of the root folder and 109 the
    // sectors per cluster as a power of two. Clusters count from 2. With clusters from sector 4096
    // on, root cluster 5 and a shift of 3, the folder is at first + 4096 + 3 * 8 = first + 4120.
    const std::uint64_t root = first + number(88) + ((number(96) - 2) << std::to_integer<unsigned>(boot[109]));
    // One sector of the folder is enough. It has 16 entries of 32 bytes, and a volume that was
    // just formatted uses only a few of them.
    std::vector<std::byte> entries = disk.sector(root);
    // Goes to the first entry whose type is 0, which is where an exFAT folder ends. The loop has
    // no other limit, so a free entry has to be among these 16. A second call finds the next one,
    // behind the entry that the first call made.
    std::size_t place = 0;
    while (entries[place] != std::byte{0}) place += 32;
    // The conversion takes milliseconds, while the steps count in seconds. A DOS time has a
    // granularity of two seconds and begins in 1980, so times before that can't be used here.
    const auto made = resizer::Fat::toDosDateTime(time * 1000).value();
    // Type 0x85 is the entry that a file begins with, and the two numbers at 8 and 10 are the time
    // and date of its creation. The entries for its name and its data, which exFAT wants behind
    // this one, are not written. What the tests need is a folder that tells a time.
    entries[place] = std::byte{0x85};
    std::memcpy(&entries[place + 8], &made.time, sizeof made.time);
    std::memcpy(&entries[place + 10], &made.date, sizeof made.date);
    disk.setSector(root, entries);
  };
}

/// A file of the ReiserFS that has the whole disk, as far as its bitmap tells: only a kernel makes real ones.
Step fileInReiserFs(std::uint64_t firstMiB, std::uint64_t countMiB) {
  // Blocks have 4 KiB. The superblock is block 16 and the first bitmap is block 17, at byte 69632.
  // One MiB has 256 blocks, thus 256 bits or 32 bytes. The bitmap covers 4096 / 32 = 128 MiB, so
  // the file has to end within the first 128 MiB: the next bitmap isn't behind this one.
  constexpr std::uint64_t bitmap = 17 * 4096, bytesPerMiB = 32;
  // tr turns zeros into bytes of 0xFF, which mark blocks as used. For 50 MiB from 40 MiB on these
  // are 1600 bytes at 69632 + 1280 = 70912.
  return shell("head -c " + std::to_string(countMiB * bytesPerMiB) +
               " /dev/zero | tr '\\0' '\\377' | dd of=$disk bs=1 conv=notrunc seek=" +
               std::to_string(bitmap + firstMiB * bytesPerMiB));
}

/// The same, named by the root folder's leaf, too.
Step listedFileInReiserFs(std::uint64_t firstMiB, std::uint64_t countMiB) {
  // Adds two items to the root block by hand: what a file is, and where its first block lies. It
  // fits only a ReiserFS that was just formatted, whose tree is a single leaf with room in the
  // middle.
  return [=](DiskImage& disk) {
    using namespace resizer::Reiser;
    // Sectors per block of 4 KiB, the size that fileInReiserFs counts with, too.
    constexpr std::uint64_t perBlock = 8;
    // Marks the blocks as used first. With the leaf alone, the bitmap would call the place of the
    // file free and the two would contradict each other.
    fileInReiserFs(firstMiB, countMiB)(disk);
    // The superblock tells which block is the root of the tree. Its place is in bytes, and a
    // sector is read at a time, hence the division.
    const auto super = *Common::ByteView(disk.sector(Superblock::place / 512)).at<Superblock>(0);
    std::vector<std::byte> leaf;
    // Puts the eight sectors of the root block together, as the items lie anywhere in the 4096
    // bytes and can cross the limits of sectors.
    for (std::uint64_t i = 0; i < perBlock; ++i) {
      const std::vector<std::byte> sector = disk.sector(super.rootBlock.value() * perBlock + i);
      leaf.insert(leaf.end(), sector.begin(), sector.end());
    }
    // Copies bytes instead of casting the place to a type, since an item may begin at a place that
    // isn't aligned for it.
    const auto put = [&](std::size_t place, const auto& part) { std::memcpy(&leaf[place], &part, sizeof part); };
    // A copy of the head. Changes to it count only once it is put back, which happens after both
    // items are in.
    auto head = *Common::ByteView(leaf).at<NodeHead>(0);
    // The heads of the items follow the head of the block, one after another. This is the place
    // behind the last of them, where the next head goes.
    std::size_t items = sizeof head + head.count.value() * sizeof(ItemHead);
    // The bodies grow from the end of the block towards the heads, so the last item has the lowest
    // one and its place is where the next body has to end. This needs at least one item: with
    // none, the place read here would lie in the head of the block.
    std::size_t body = Common::ByteView(leaf).at<ItemHead>(items - sizeof(ItemHead))->place.value();
    // Puts one item in: its body right below the lowest one, its head right behind the last one.
    // It moves both places, so a second call goes on where the first one ended. It does not check
    // whether heads and bodies meet.
    const auto add = [&](std::uint32_t offset, std::uint32_t kind, const auto& part) {
      body -= sizeof part;
      put(body, part);
      // The key names the parent folder 2, which is the root, then the file as object 3, then the
      // offset, and the kind in the upper four bits of the last number. Behind the key come the
      // length of the body and its place in the block.
      put(items, ItemHead{{u32(2), u32(3), u32(offset), u32(kind << 28)}, u16(0), u16(sizeof part), u16(body), u16(1)});
      items += sizeof(ItemHead);
    };
    // Starts with zeros, so what isn't set below, such as times and owners, is 0.
    StatData file{};
    // A regular file with the rights rw-r--r--. The number is octal.
    file.mode = 0100644;
    // In bytes: 50 MiB are 52428800. The size covers the whole file, although only one block
    // pointer follows.
    file.size = countMiB << 20;
    // The tree is sorted by keys, so the item with offset 0 has to come before the one with offset
    // 1.
    add(0, ItemHead::statData, file);
    // An indirect item is a list of block numbers, here with a single one. One MiB has 256 blocks,
    // so a file from 40 MiB on begins with block 40 << 8 = 10240.
    add(1, ItemHead::indirect, u32(firstMiB << 8));
    // Raised only now, because the places above were worked out from the old count. Without this,
    // a reader of the leaf would stop in front of the two new items.
    head.count = head.count.value() + 2;
    put(0, head);
    // Writes the block back sector by sector, in the same order in which it was read.
    for (std::uint64_t i = 0; i < perBlock; ++i) {
      disk.setSector(super.rootBlock.value() * perBlock + i,
                     std::vector<std::byte>(&leaf[i * 512], &leaf[i * 512] + 512));
    }
  };
}

/// As if the ext4 that begins there had last been used then, in seconds since 1970.
Step lastUsed(std::uint64_t firstMiB, std::uint64_t time) {
  // debugfs takes the faked time for the clock, and it goes into the superblock as the time of the
  // last write. The time of the last mount is set to 0 so that no later time stands beside it.
  // Other steps that use debugfs with the real clock would set the write time to now, so this one
  // has to come after them.
  return shell("E2FSPROGS_FAKE_TIME=" + std::to_string(time) +
               " debugfs -w -R 'ssv mtime 0' \"$disk?offset=" + std::to_string(firstMiB << 20) + "\"");
}

/// As if the XFS that begins there had last been used in 2014, or while its clock wasn't set.
const std::string in2014 = "\\061\\073\\061\\225\\035\\214\\000\\000",
                  in1970 = "\\035\\316\\000\\000\\000\\000\\000\\000";
// Sets the four times in the inode of the root folder: last read, last changed, inode changed and
// made, at bytes 32, 40, 48 and 144 of it. The step has to follow the one that formats. The log
// isn't touched, so a step such as xfsInUse can still tell of a later use.
Step unusedXfs(std::uint64_t firstMiB, const std::string& time = in2014) {
  // In bytes from the start of the disk. The root folder's inode lies 64 KiB behind the start of
  // an XFS as mkfs.xfs makes it here. For one at 20 MiB this is 20971520 + 65536 = 21037056.
  const std::string rootFolder = std::to_string((firstMiB << 20) + (64 << 10));
  return shell("for time in 32 40 48 144; do printf '" + time + "' | dd of=$disk bs=1 conv=notrunc seek=$((" +
               rootFolder + " + time)); done");
}

/// As if the ext4 that begins there were still mounted since its superblock was written: only its journal tells.
Step mountedSince(std::uint64_t firstMiB) {
  // jo opens the journal, jw writes a block of zeros meant for block 45000 into it, and jc closes
  // it without replaying anything. The faked clock keeps 1400000000 as the time in the superblock.
  // Block 45000 is almost 176 MiB behind the start at 4 KiB a block, so the volume has to be
  // longer than that, as those of 197 and 199 MiB are.
  return shell(
      "head -c 4K /dev/zero > $disk.f; printf \"jo\\njw -b 45000 $disk.f\\njc\\n\" | "
      "E2FSPROGS_FAKE_TIME=1400000000 debugfs -w -f - \"$disk?offset=" +
      std::to_string(firstMiB << 20) + "\"; rm $disk.f");
}

// Disks that are one volume.

/// The table of another computer.
Step labelled(const std::string& type) { return shell("parted -s $disk mklabel " + type + " 2>&1"); }
/// Where most BSDs keep theirs.
const Step bsdLabel = shell(
    "parted -s $disk mklabel bsd 2>&1; dd if=$disk of=$disk bs=1 skip=64 seek=512 count=276 conv=notrunc; "
    "dd if=/dev/zero of=$disk count=1 conv=notrunc");

/// No tool for it is in the distribution.
Step bcachefsAt(std::uint64_t firstMiB) {
  // Writes the same 16 bytes to two places and nothing else: 3584 is the start of sector 7, and
  // 4120 is byte 24 of sector 8, counted from the start of the volume. No length is written, so
  // the search takes the volume up to the disk's end, as "bcachefs:60+140" shows.
  return shell(
      "for place in 3584 4120; do printf "
      "'\\306\\205\\163\\366\\146\\316\\220\\251\\331\\152\\140\\317\\200\\075\\367\\357' | "
      "dd of=$disk bs=1 conv=notrunc seek=$((" +
      std::to_string(firstMiB << 20) + " + place)); done");
}

// Each of these disks is one volume, or has the table of another kind of computer, on top of a
// lost ext4 at 150 MiB. A search that took the disk for free room would offer that ext4 and write
// a table over the start of the volume.
TEST(WholeDiskVolumes, AreNoFreeSpace) {
  // The two bytes 0x55 and 0xAA at the end of sector 0, which every MBR has. Many boot records
  // have them too, so they alone must not make a table of that sector.
  const Step signedSector = shell("printf '\\125\\252' | dd of=$disk bs=1 seek=510 conv=notrunc");
  // sfdisk refuses to make a partition from sector 0 on, so it makes one from sector 1 on first.
  // The first entry begins at byte 446 and has its start at 8 within that, thus at byte 454.
  // Clearing four bytes there moves the start to 0.
  const Step entryFromSectorZero = shell(
      "printf 'start=1,size=50000,type=a5' | sfdisk -q -w never $disk; "
      "dd if=/dev/zero of=$disk bs=1 seek=454 count=4 conv=notrunc");
  // The steps that make the disk, and the kind that the engine has to name. An empty kind stands
  // for a volume of a kind that the program works with itself: the disk must be left alone just
  // the same, but nothing about it is foreign.
  const std::pair<std::vector<Step>, std::string> cases[] = {
      {{shell(luks + " $disk")}, "LUKS"},
      {{shell(xfs + " $disk")}, "XFS"},
      {{shell(btrfs + " $disk")}, "Btrfs"},
      {{shell(btrfs + " $disk"), bootLoader(60), signedSector}, "Btrfs"},
      // Both can still be used, and a system offers to put a table there.
      {{shell(btrfs + " $disk"), table("label: gpt"), zeroed(0, 1)}, "Btrfs"},
      {{shell(luks + " --luks2-metadata-size 32k $disk"), table("label: gpt"), zeroed(0, 1)}, "LUKS"},
      {{raidMember(0, diskSectors, "1.2")}, "Linux RAID"},
      {{volume(0, diskSectors, "mkfs.minix")}, "minix"},
      {{bcachefsAt(0)}, "bcachefs"},
      {{labelled("amiga")}, "Amiga partitions"},
      {{labelled("atari")}, "Atari partitions"},
      {{labelled("bsd")}, "BSD partitions"},
      {{bsdLabel}, "BSD partitions"},
      {{bsdLabel, signedSector}, "BSD partitions"},
      {{bsdLabel, entryFromSectorZero}, "BSD partitions"},
      {{labelled("dvh")}, "SGI partitions"},
      {{labelled("mac")}, "Mac partitions"},
      {{labelled("pc98")}, "PC-98 partitions"},
      {{labelled("sun")}, "Sun partitions"},
      // What it reserves in front of its tables isn't cleared.
      {{volume(63, 100 * MiB, ntfs), shell("mformat -i $disk -F -T 409600 -h 255 -s 63 -c 1 -R 128 ::")}, ""},
      {{shell(ext4 + " -F -E nodiscard $disk; debugfs -w -R 'ssv feature_incompat 0x400002c2' $disk")}, ""},
      // Their root folder is gone, but nothing has taken their place: a repair finds the files.
      {{shell(ext4 + " -F -E nodiscard $disk; debugfs -w -R 'clri <2>' $disk")}, ""},
      {{shell(reiserFs + " $disk"), volume(8211 * 8, 8, "head -c 4K /dev/urandom >")}, ""},
  };
  for (const auto& [format, kind] : cases) {
    DiskImage disk(diskSectors);
    // The bait: it is there before the disk is formatted, and most formats leave the place at 150
    // MiB as it was. Sector 0 is cleared so that nothing of a table is there before the case
    // begins.
    build(disk, {at(150, 20, ext4), zeroed(0, 1)});
    // Comes second, since the order decides who is the newer one. With the ext4 made last, the
    // disk would be one that had a partition after all.
    build(disk, format);
    const SearchedDisk search(disk.path(), undelete_class::quick);
    // Regions are the places to search. With none of them, the search offers nothing and has no
    // place for a new table either.
    EXPECT_TRUE(search.regions.empty()) << kind;
    // The query below is about the selected disk, and each round has a new one with its own
    // number.
    lu_api_set(EngineCommand::selectDisk, search.disk());
    // Compared even where it is empty: a FAT or an ext4 that was called foreign would be wrong in
    // its own way.
    EXPECT_EQ(textOf(EngineQuery::diskForeignKind), kind);
  }
}

// A system that formats the disk need not clear the rest of the table.
TEST(WholeDiskVolumes, AreNoFreeSpaceWhenAnExFatsFirstEntriesAreUnreadableInFrontOfRemains) {
  DiskImage disk(diskSectors);
  // The exFAT has the whole disk. Its file allocation table begins at 1 MiB, which is also the
  // place where a first partition would.
  build(disk, {at(0, 200, exFat)});
  // Kept before the next step writes there. These are the first entries of the exFAT's table.
  const std::vector<std::byte> firstEntries = disk.sector(MiB);
  // Stands for the remains of a partition. mkswap writes only to the head of its area, so the rest
  // of the exFAT stays, but its first entries are overwritten by this.
  build(disk, {at(1, 80, swap)});
  // Puts the entries back, so that the table is whole again while the rest of the swap area's head
  // stays behind it. Together with the fault, the sector that would prove the exFAT can't be read,
  // and what can be read looks like a swap area.
  disk.setSector(MiB, firstEntries);
  // Sector 2048 is the one that was just put back. The variable has to be set before the disk is
  // opened, which happens in the constructor of SearchedDisk.
  setenv("SALVADEX_FAULTS", "read at 2048 fails until written", 1);
  const SearchedDisk search(disk.path(), undelete_class::quick);
  // An opened disk keeps its faults: in WornOutDisks the commit still fails after the variable was
  // emptied. Emptying it at once keeps the faults away from other disks, those of the following
  // tests included.
  setenv("SALVADEX_FAULTS", "", 1);
  EXPECT_TRUE(search.regions.empty());
}

// Runs only where loop devices can be made. It needs a real block device, since a plain file can't
// be claimed exclusively in the way that a mounted system does it.
TEST(WholeDiskVolumes, AreLeftToWhoeverHoldsThem) {
  SKIP_WITHOUT_LOOP_DEVICES();
  // In bytes: 32 MiB, all empty.
  const LoopDevice device(32 << 20);
  // Shows first that the device would be searched if nobody held it. Otherwise, the test below
  // would pass for a device that is never searched. This search is gone at the end of the line, so
  // it doesn't hold the device itself.
  EXPECT_FALSE(SearchedDisk(device.path(), undelete_class::quick).regions.empty());
  // For a block device, Linux takes O_EXCL without O_CREAT as a claim, the same one that a mounted
  // file system has. A second claim fails as long as this one is open.
  const int held = open(device.path().c_str(), O_RDONLY | O_EXCL | O_CLOEXEC);
  const SearchedDisk search(device.path(), undelete_class::quick);
  // Nothing to search, although the device is as empty as above. Only the claim is different.
  EXPECT_TRUE(search.regions.empty());
  lu_api_set(EngineCommand::selectDisk, search.disk());
  // The disk still appears in the engine, and with the reason, so that a user interface can tell
  // why nothing is offered.
  EXPECT_TRUE(lu_api_get(EngineQuery::diskInUse));
  // Closed only after the last query, so that the claim holds while the engine looks.
  close(held);
}

// Asks for the kind of each partition that the table still has, by a sector in it, rather than for
// finds. The table has six of them, of which four are foreign.
TEST(ForeignPartitions, SayWhatTheyHold) {
  DiskImage disk(diskSectors);
  // Without a start, sfdisk puts a partition right behind the one before: they begin at 1, 41, 81,
  // 91, 101 and 111 MiB. The one at 91 MiB has an ext4 that ends 128 sectors early and behind it
  // the superblock of a mirror, as a mirror of that version has its mark at the end. The last
  // partition stays empty.
  build(disk, {table("label: gpt\\n1M,40M\\n,40M\\n,10M\\n,10M\\n,10M\\n,10M"), at(1, 40, btrfs), at(41, 40, xfs),
               at(81, 10, luks), volume(91 * MiB, 10 * MiB - 128, ext4), raidMember(91 * MiB, 10 * MiB, "1.0"),
               at(101, 10, ext4)});
  const SearchedDisk search(disk.path(), undelete_class::quick);
  std::vector<std::string> kinds;
  // The first sectors of the six partitions in MiB, in the order of the expected list below.
  for (const std::uint64_t first : {1, 41, 81, 91, 101, 111}) {
    // First the disk, then the partition on it: the second selection counts within the first.
    lu_api_set(EngineCommand::selectDisk, search.disk());
    lu_api_set(EngineCommand::selectHolderAtSector, first * MiB);
    kinds.push_back(textOf(EngineQuery::foreignKind));
  }
  // The fourth is named after the mirror, although an ext4 can be seen at its start: whoever
  // mounted that one alone would make the halves differ. The fifth holds an ext4 of its own and
  // the last holds nothing, and both give an empty text.
  EXPECT_THAT(kinds, testing::ElementsAre("Btrfs", "XFS", "LUKS", "Linux RAID", "", ""));
}

// Disks with a history.

struct Case {
  // Becomes a part of the test's name, so it may have only letters and digits and no other row may
  // have the same.
  const char* name;
  // From the oldest step to the newest. The disk has 200 MiB and is empty at first.
  std::vector<Step> history;
  // In the form that describe gives. It has to hold for the quick and for the complete search
  // alike.
  std::string found;
  std::string table;                            // afterwards
  // Without a value, the row doesn't compare the sectors at all. An empty list is something else:
  // it demands that the disk stays as it was to the last byte. The default, sector 0 alone, is
  // what an MBR without new logical partitions needs.
  std::optional<Sectors> written = Sectors{0};  // nothing: those of a GPT
  // Compared with what queueChosenPartitions returns. Where it is false, some find has been left
  // for the user to decide, and what has been queued nevertheless is still written by this test.
  bool isSettled = true;                        // the automatic way has no question
  // The starts of the finds in MiB, rounded down, so that 0 stands for one that begins at sector
  // 63. An empty list means that the automatic choice is kept.
  Sectors ticked = {};                          // by the user, in place of the automatic way
  // Whether the user has to be told that the new table takes the place of bytes that belong to
  // something unknown.
  bool warns = false;
};
// googletest calls this when it prints a parameter. Without it, the output would have the raw
// bytes of the row.
void PrintTo(const Case& given, std::ostream* out) { *out << given.name; }

// Needs no state of its own: each test builds its disks from the row. The class only ties the rows
// to the test below.
class NoHarm : public testing::TestWithParam<Case> {};

// The whole way of a recovery for one row: search, automatic choice, perhaps the choice of a user,
// the warnings, the commit, and then a look at the disk with other tools. The warnings have to be
// asked for before the commit, as they tell what it will do.
TEST_P(NoHarm, IsDone) {
  const Case& given = GetParam();
  // Built once and never changed afterwards. It is both the source of the disks below and what
  // they are compared with. Building it for each round would give other random bytes and other
  // times.
  DiskImage before(diskSectors);
  build(before, given.history);
  // The two searches look at different numbers of places, but must come to the same finds, doubts
  // and tables.
  for (const auto method : {undelete_class::quick, undelete_class::complete}) {
    SCOPED_TRACE(method == undelete_class::quick ? "quick" : "complete");
    // A new disk for each round, since the commit of the first one changes it.
    DiskImage disk(diskSectors);
    // Copies the contents from sector 0 on.
    disk.put(before, 0);
    SearchedDisk search(disk.path(), method);
    // Compared before anything is chosen, so this is what the search alone has come to.
    EXPECT_EQ(describe(search), given.found);
    // This also queues what the automatic way wants, so it is needed even for the rows where a
    // user decides later.
    EXPECT_EQ(queueChosenPartitions(search.finds), given.isSettled);
    if (!given.ticked.empty()) {
      // Takes the automatic choice back first. Otherwise, finds that the user didn't tick could
      // still be queued from the line above.
      unqueueChosenPartitions(search.finds);
      // The predicate stands for the ticks in a list. It is asked for each find, and what it turns
      // down is a decision as well: the entries of an old table for such a place may be left out
      // because of it.
      applyChosenPartitions(search.finds, [&](const FoundPartition& find) {
        return std::ranges::count(given.ticked, find.start / MiB) != 0;
      });
    }
    // Asked while the foreign bytes are still there. After the commit, there would be nothing left
    // to warn of.
    EXPECT_EQ(tableReplacesForeignBytes(search.disk()), given.warns);
    // A new GPT is made only if something is queued, the disk has no usable table and the row
    // expects one. The second part must be asked before the commit, which gives the disk its
    // table.
    const bool getsGpt = std::ranges::count(search.finds, FoundPartition::queued, &FoundPartition::state) != 0 &&
                         lu_api_get(EngineQuery::lacksTable) && given.table.starts_with("gpt");
    // The entries of an old GPT that the engine says it will bring back beside the finds. They
    // have to be known before the commit, since that is when the user is told of them.
    const auto promised = findOldEntries(search.disk());
    // An empty text means that everything that was queued could be written. With nothing queued,
    // it also succeeds and writes nothing.
    EXPECT_EQ(search.commit(), "");
    // sfdisk and partx read the disk here, so the table is judged by programs that share no code
    // with the engine.
    EXPECT_EQ(describeTable(disk), given.table);
    // What was promised has to be what the table then has, no more and no less. Where no GPT is
    // made, the promise must be empty, too, and the empty vector in the second branch says so.
    EXPECT_EQ(promised, getsGpt ? listOldEntries(disk, search.finds) : decltype(promised)());
    if (given.written) {
      // Names every sector that differs. A sector that was written with the same contents doesn't
      // count as changed, so the list can be shorter than what the commit wrote.
      EXPECT_EQ(changedSectors(before, disk), *given.written);
    }
  }
}

// A table without partitions: the signature is there, all four entries are free. With it, a disk
// isn't without a table, and the finds go into its entries.
const Step emptyTable = table("label: dos");
// Made in 2014 by its own account. The other volumes get the real clock, so they are newer unless
// a row says something else.
const std::string oldExt4 = "E2FSPROGS_FAKE_TIME=1400000000 " + ext4;
// From a time far in the future, so that it is newer than whatever the real clock gives to the
// other volumes of the same test.
const std::string laterExt4 = "E2FSPROGS_FAKE_TIME=4000000000 " + ext4;
// With a fixed UUID, two areas made one after the other look like copies of each other, as they do
// after a partition was moved.
const std::string sameSwap = swap + " -U 01234567-89ab-cdef-0123-456789abcdef";
// An image of 12 MiB that begins at 20 MiB. The steps in the braces count from the start of the
// image, so its partition at 1 MiB lies at 21 MiB of the disk, which is why the rows find "21+10".
// The code behind its first sector is one more sign of a disk that starts by itself.
const Step guestWithLoader = guestDisk(
    20 * MiB, 12 * MiB, {table("label: dos\\n1M,10M,7"), bootLoader(30), at(1, 10, ntfs + " -p 2048 -H 255 -S 63")});
// Three primary partitions, and an extended one from 30 MiB on with three logical ones at 31, 41
// and 51 MiB. Each logical one has its table 1 MiB in front of it, at 30, 40 and 50 MiB.
const Step sixPartitions = table("label: dos\\n1M,9M\\n10M,10M\\n20M,10M\\n30M,,5\\n31M,9M\\n41M,9M\\n51M,9M");
// The volumes for these partitions, without a table of their own. Used alone, it gives a disk on
// which no table ever was.
const Step sixVolumes = [](DiskImage& disk) {
  build(disk, {at(1, 9, ext4), at(10, 10, ext4), at(20, 10, swap), at(31, 9, ext4), at(41, 9, swap), at(51, 9, ext4)});
};
// What a search finds once all six are deleted and nothing else is in the way.
const std::string sixFound = "1+9 10+10 20+10 31+9 41+9 51+9";
// Number 4 is the extended partition, which the description leaves out. If the old tables at 30,
// 40 and 50 MiB are still there, they are used again. If not, each new one goes into the last
// sector in front of its partition: 31 * MiB - 1, 41 * MiB - 1 and 51 * MiB - 1.
const std::string sixBack = "dos 1:1+9 2:10+10 3:20+10 5:31+9 6:41+9 7:51+9";
// Five volumes of 30 MiB are one more than an MBR has entries for. Between each two lies 1 MiB of
// free room: the first ends at 31 MiB and the next begins at 32 MiB. The table of a logical
// partition can go there.
const Step fiveVolumes = [](DiskImage& disk) {
  // Each volume begins 31 MiB behind the one before.
  for (const std::uint64_t first : {1, 32, 63, 94, 125}) build(disk, {at(first, 30, ext4)});
};
// Five finds without a doubt, so which of them become logical is decided by the room around them
// alone.
const std::string fiveFound = "1+30 32+30 63+30 94+30 125+30";
// The same five, but each begins where the one before ends: 1 + 30 = 31. No sector is left between
// them for the table of a logical partition.
const Step fiveWithoutGaps = [](DiskImage& disk) {
  // Steps of 30 MiB, just the length of a volume.
  for (const std::uint64_t first : {1, 31, 61, 91, 121}) build(disk, {at(first, 30, ext4)});
};
/// Of the MBR's entries with these numbers.
Step typesLost(const std::string& numbers) {
  // The entries of an MBR have 16 bytes each and begin at byte 446, and the type is byte 4 of an
  // entry. For entry n this is 446 + 16 * (n - 1) + 4 = 434 + 16 * n: byte 450 for the first and
  // 498 for the fourth. Start and length stay, so only the type is missing.
  return shell("for n in " + numbers +
               "; do dd if=/dev/zero of=$disk bs=1 count=1 seek=$((434 + 16 * n)) conv=notrunc; done");
}
// Clears the type of an empty entry as well, which changes nothing there. A row with three
// partitions can use it just the same.
const Step fourTypesLost = typesLost("1 2 3 4");
/// As a recovery leaves the table of a larger disk.
const Step cutGpt = [](DiskImage& disk) {
  // Reads the table from the front, as the steps before have cut the end of the disk off and the
  // second copy with it.
  std::optional<Fdisk::Format::Gpt> gpt = Fdisk::Format::Gpt::read(disk);
  // Fits the table to the size that the disk has now and writes both copies. The order of the
  // three parts matters: the table must exist before it is changed, and be changed before it is
  // written. A failed assertion leaves only this step, and the test is marked as failed.
  ASSERT_TRUE(gpt && gpt->useWholeDisk(disk) && gpt->write(disk).ok());
};
/// All that Windows puts into a new GPT.
const Step reservedAtStart =
    table("label: gpt\\nfirst-lba: 34\\nstart=34,size=32734,type=E3C9E316-0B5C-4DB8-817D-F92DF00215AE");
// Three partitions of 20 MiB at 1, 50 and 150 MiB, with much free room between them. The rows then
// put volumes there that fit these entries or contradict them, and so show whether the table is
// still believed.
const Step oldGpt = table("label: gpt\\n1M,20M\\n50M,20M\\n150M,20M");

/// Many boards read their loader from the 16th sector, and don't care what sector 0 says.
const Step boardLoader = shell("yes loader | dd of=$disk seek=16 count=64 iflag=fullblock conv=notrunc");

/// Of the second partition, nothing is left.
const Step imageInPieces = guestDisk(20 * MiB, 52 * MiB, {table("label: dos\\n1M,20M\\n21M,30M"), at(1, 20, ext4)});

/// Encrypted, perhaps.
Step unknownAt(std::uint64_t firstMiB) {
  // One MiB of a repeated letter: it isn't empty, but no signature is in it. With iflag=fullblock,
  // dd waits for a whole MiB; a pipe hands out less at a time, and count=1 would then end too
  // early.
  return shell("yes | dd of=$disk bs=1M seek=" + std::to_string(firstMiB) + " count=1 iflag=fullblock conv=notrunc");
}

// Each row gives a name, the history, the finds and the table afterwards. If nothing else follows,
// only sector 0 may change and the automatic way has to be sure. Rows with MiB and MiB + 6 in the
// list also expect changes in the boot record of a FAT32 at 1 MiB and in its copy six sectors
// behind. Rows of one subject stand together, so that a rule and its exceptions can be read side
// by side.
const Case cases[] = {
    // Inside lost volumes of other kinds.
    {"AGuestInBtrfs",
     {emptyTable, at(1, 60, btrfs), guestWithLoader, at(70, 10, ext4)},
     "21+10(in Btrfs) 70+10 Btrfs:1+60",
     "dos 1:70+10"},
    {"AGuestInBtrfsThatTheUserWants",
     {emptyTable, at(1, 60, btrfs), guestWithLoader},
     "21+10(in Btrfs) Btrfs:1+60",
     "dos 1:21+10",
     Sectors{0},
     false,
     {21}},
    {"ASwapFileInXfsAndRemainsInF2fs",
     {emptyTable, at(1, 40, xfs), at(14, 4, swap), at(41, 60, f2fs), at(90, 8, ext4), at(101, 10, ext4)},
     "14+4(in XFS) 90+8(in F2FS) 101+10 XFS:1+40 F2FS:41+60",
     "dos 1:101+10"},
    {"VolumesThatTellNoLength",
     {emptyTable, bitLocker(MiB), at(40, 10, ext4), at(50, 40, luks), at(90, 10, ext4), at(100, 20, bcache),
      at(120, 10, ext4)},
     "40+10 90+10 120+10(in bcache) BitLocker:1+39 LUKS:50+40 bcache:100+100",
     "dos 1:40+10 2:90+10"},
    {"AnOlderExt4AroundABcachefs",
     {emptyTable, at(1, 199, ext4), bcachefsAt(60)},
     "1+199 bcachefs:60+140",
     "dos",
     Sectors{},
     false},
    {"AnOlderNtfsBehindTheHeadOfALuks",
     {emptyTable, at(21, 179, ntfs + " -p 2048 -H 255 -S 63"), at(1, 199, luks)},
     "21+179 LUKS:1+20",
     "dos",
     Sectors{},
     false},
    {"AnOlderFat32UnderALuksOnAWholeDiskThatGotATable",
     {at(21, 179, fat32), shell(luks + " $disk"), emptyTable},
     "21+179 LUKS:0+21",
     "dos",
     Sectors{},
     false},
    {"AnOlderSwapPartitionAndAFat32UnderALuks",
     {emptyTable, volume(63, 26 * MiB - 63, swap), at(26, 174, fat32), at(1, 199, luks)},
     "0+26 26+174 LUKS:1+25",
     "dos 1:0+26",
     Sectors{0},
     false},
    {"AnOlderFat32UnderALuksWhoseFirstHeaderIsATableNow",
     {at(50, 150, fat32), shell(luks + " $disk"), zeroed(0, 1), emptyTable},
     "50+150 LUKS:0+50",
     "dos",
     Sectors{},
     false},
    {"AnOlderFat32BehindAnXfsUnderALuksWhoseFirstHeaderIsATableNow",
     {at(20, 40, xfs), at(60, 140, fat32), shell(luks + " $disk"), zeroed(0, 1), emptyTable},
     "60+140 LUKS:0+60 XFS:20+40",
     "dos",
     Sectors{},
     false},
    {"APartitionBehindAReservedOneOnADiskThatWasEncrypted",
     {shell(luks + " $disk"), table("label: gpt"), at(17, 100, ext4)},
     "17+100 LUKS:0+17",
     "gpt 1:17+100",
     std::nullopt},
    {"TwoOlderVolumesUnderALuks",
     {emptyTable, at(21, 30, fat32), at(51, 149, ext4), at(1, 199, luks)},
     "21+30 51+149 LUKS:1+20",
     "dos",
     Sectors{},
     false},
    {"ASwapPartitionOverTheStartOfAnOldLuks",
     {emptyTable, at(17, 183, luks), at(1, 30, swap), at(31, 169, ext4)},
     "1+30 31+169 LUKS:17+14",
     "dos 1:1+30 2:31+169"},
    {"AnOldSwapAreaOverTheStartOfALuks",
     {emptyTable, at(1, 30, swap), at(17, 182, luks)},
     "1+30 LUKS:17+183",
     "dos",
     Sectors{},
     false},
    {"APartitionOverTheTableOfAnOldLogicalLuks",
     {table("label: dos\\n1M,135M\\n136M,64M,5\\n137M,63M"), at(137, 63, luks), emptyTable, at(1, 149, ext4),
      at(150, 49, ext4)},
     "1+149 150+49 LUKS:137+13",
     "dos 1:1+149 2:150+49"},
    {"TwoOlderVolumesUnderALogicalLuksBehindAGap",
     {at(1, 174, fat32), at(175, 24, ext4), table("label: dos\\n136M,64M,5\\n137M,63M"), at(137, 63, luks), emptyTable},
     "1+174(in LUKS) 175+24(in LUKS) LUKS:137+63",
     "dos",
     Sectors{},
     false},
    {"AFat32OverTheKeysOfALuksAndAnOlderBtrfs",
     {emptyTable, at(1, 149, luks + " --luks2-keyslots-size 8m"), at(150, 50, btrfs), at(4, 196, fat32)},
     "4+196 LUKS:1+3 Btrfs:150+50",
     "dos 1:4+196",
     Sectors{0, 4 * MiB, 4 * MiB + 6}},
    {"AnOlderLuksUnderTheEndOfTheFirstPartition",
     {emptyTable, at(135, 65, luks), at(1, 150, fat32), at(151, 49, ext4)},
     "1+150 151+49 LUKS:135+16",
     "dos 1:1+150 2:151+49",
     Sectors{0, MiB, MiB + 6}},
    {"AnExt2ThatAnEncryptedVolumeHasPartlyOverwritten",
     {emptyTable, at(1, 20, luks), at(41, 100, "mke2fs -q -t ext2 -b 1024"),
      shell("head -c 2M /dev/urandom | dd of=$disk bs=1M seek=65 iflag=fullblock conv=notrunc")},
     "41+100(in LUKS) LUKS:1+199",
     "dos",
     Sectors{},
     false},
    {"APartitionBehindAnEncryptedOneOverAnOlderExt2",
     {emptyTable, at(41, 100, "mke2fs -q -t ext2 -b 1024"), at(1, 109, luks),
      shell("head -c 2M /dev/urandom | dd of=$disk bs=1M seek=65 iflag=fullblock conv=notrunc"), at(110, 60, ext4)},
     "41+100 110+60 LUKS:1+40",
     "dos",
     Sectors{},
     false},
    {"ASwapPartitionBehindAnEncryptedOneOverAnOlderVolume",
     {emptyTable, at(41, 159, ext4 + " -O ^metadata_csum,^uninit_bg"), fileAt(150, 50, 41 * MiB),
      at(1, 149, luks), at(150, 50, swap)},
     "41+159 150+50 LUKS:1+40",
     "dos 1:41+159",
     Sectors{0},
     false},
    {"AnOlderExt2WithADiskImageUnderAnEncryptedVolume",
     {emptyTable, at(41, 100, "mke2fs -q -t ext2 -b 1024"),
      guestDisk(110 * MiB, 30 * MiB, {table("label: dos\\n1M,20M"), at(1, 20, ext4)}), at(1, 20, luks),
      shell("head -c 2M /dev/urandom | dd of=$disk bs=1M seek=65 iflag=fullblock conv=notrunc")},
     "41+100(in LUKS) 111+20(in LUKS) LUKS:1+199",
     "dos",
     Sectors{},
     false},
    {"AnOlderExt2UnderAnEncryptedVolumeAndAnXfsWithASwapFile",
     {emptyTable, at(41, 159, "mke2fs -q -t ext2 -b 1024"), at(1, 99, luks),
      shell("head -c 2M /dev/urandom | dd of=$disk bs=1M seek=65 iflag=fullblock conv=notrunc"), at(100, 80, xfs),
      at(120, 16, swap)},
     "41+159(in LUKS) 120+16(in XFS) LUKS:1+199 XFS:100+80",
     "dos",
     Sectors{},
     false},
    {"ASwapPartitionBetweenEncryptedOnesOverAnOlderVolume",
     {emptyTable, volume(64, 199 * MiB, ext4), fileAt(100, 20, 64), at(1, 99, luks), at(100, 20, swap),
      at(120, 80, luks)},
     "0+199 100+20 LUKS:1+99 LUKS:120+80",
     "dos",
     Sectors{},
     false},
    {"ASwapPartitionBetweenALoadersAndABtrfsOverAnOlderVolume",
     {emptyTable, volume(64, 199 * MiB, ext4), fileAt(9, 20, 64), at(9, 20, swap), at(29, 100, btrfs)},
     "0+199 9+20 Btrfs:29+100",
     "dos",
     Sectors{},
     false},
    {"ASwapPartitionInFrontOfTheLastMebibytesOverAnOlderVolume",
     {emptyTable, at(100, 98, ext4), fileAt(178, 20, 100 * MiB), at(178, 20, swap)},
     "100+98 178+20",
     "dos 1:100+98",
     Sectors{0},
     false},
    {"ASwapFileBesideADiskImageInAFind",
     {emptyTable, at(1, 199, ext4), fileAt(60, 16, MiB), at(60, 16, swap),
      guestDisk(76 * MiB, 30 * MiB, {table("label: dos\\n1M,20M"), at(1, 20, ext4)})},
     "1+199 60+16(in find) 77+20(in find)",
     "dos 1:1+199"},
    {"ABitLockerThatWasMovedByLessThanItsLength",
     {emptyTable, bitLocker(MiB, 60 * MiB), copied(MiB, 41 * MiB, 60 * MiB), at(61, 10, ext4)},
     "61+10(in BitLocker) BitLocker:1+60 BitLocker:41+60",
     "dos",
     Sectors{},
     false},
    {"ABitLockerThatTellsItsLength",
     {emptyTable, bitLocker(MiB, 60 * MiB), at(30, 10, ext4), at(70, 10, ext4)},
     "30+10(in BitLocker) 70+10 BitLocker:1+60",
     "dos 1:70+10"},
    {"VolumesOnAStickOfAMac",
     {emptyTable, volume(40, 20 * MiB, fat16), volume(20 * MiB + 40, 60 * MiB, exFat), at(60, 10, swap)},
     "0+20 20+60 60+10",
     "dos 1:0+20 2:20+60",
     Sectors{0, 40},
     false},
    {"MembersOfRaids",
     {emptyTable, raidMember(MiB, 20 * MiB, "1.2"), at(2, 19, ext4), volume(30 * MiB, 20 * MiB - 128, ext4),
      raidMember(30 * MiB, 20 * MiB, "1.0"), volume(60 * MiB, 20 * MiB - 128, ext4),
      raidMember(60 * MiB, 20 * MiB, "0.90"), at(90, 10, ext4), volume(110 * MiB, 20 * MiB - 128, ext4),
      raidMember(110 * MiB, 20 * MiB, "0.90 big-endian")},
     "2+19(in Linux RAID) 30+20(in Linux RAID) 60+20(in Linux RAID) 90+10 110+20(in Linux RAID) Linux RAID:1+20 "
     "Linux RAID:30+20 Linux RAID:60+20 Linux RAID:110+20",
     "dos 1:90+10"},
    {"AnOlderExt4InAPartitionWhoseOnlySignatureIsAtItsEnd",
     {at(50, 60, oldExt4), table("label: gpt\\n1M,150M"),
      shell("head -c 1M /dev/urandom | dd of=$disk bs=1M seek=1 iflag=fullblock conv=notrunc"),
      raidMember(MiB, 150 * MiB, "1.0"), zeroed(0, 1)},
     "50+60(in Linux RAID) Linux RAID:1+150",
     "",
     Sectors{},
     false},
    {"AnOlderExt4ThatReachesOutOfAPartitionWhoseOnlySignatureIsAtItsEnd",
     {at(50, 140, oldExt4), table("label: gpt\\n1M,150M"), raidMember(MiB, 150 * MiB, "1.0"), zeroed(0, 1)},
     "50+140(in Linux RAID) Linux RAID:1+150",
     "",
     Sectors{},
     false},
    {"AnOlderExt4InTheFirstTrackOverAPartitionWhoseOnlySignatureIsAtItsEnd",
     {volume(63, 199 * MiB - 63, oldExt4), table("label: gpt\\n1M,150M"), raidMember(MiB, 150 * MiB, "1.0"),
      zeroed(0, 1)},
     "0+200 Linux RAID:1+150",
     "",
     Sectors{},
     false},
    {"AnOlderExt4OverAllPartitionsOfWhichOneHasItsOnlySignatureAtItsEnd",
     {at(1, 198, oldExt4), table("label: gpt\\n1M,109M\\n110M,89M"), raidMember(110 * MiB, 89 * MiB, "1.0"),
      zeroed(0, 1)},
     "1+198 Linux RAID:110+89",
     "",
     Sectors{},
     false},
    {"AnOlderExt4InAPartitionOfAnMbrWhoseOnlySignatureIsAtItsEndInFrontOfALuks",
     {at(10, 20, oldExt4), emptyTable, raidMember(MiB, 100 * MiB, "1.0"), at(101, 99, luks)},
     "10+20(in Linux RAID) Linux RAID:1+100 LUKS:101+99",
     "dos",
     Sectors{},
     false},
    {"AnOlderExt4InAPartitionOfAnMbrWhoseOnlySignatureIsInFrontOfTheLastMebibyte",
     {at(10, 20, oldExt4), emptyTable, raidMember(MiB, 198 * MiB, "0.90")},
     "10+20(in Linux RAID) Linux RAID:1+198",
     "dos",
     Sectors{},
     false},
    {"AnExt4OverHalfMirrorsOfAnOlderGpt",
     {table("label: gpt\\n1M,60M\\n61M,80M"), raidMember(MiB, 60 * MiB, "1.0", 9),
      raidMember(61 * MiB, 80 * MiB, "1.0", 9), emptyTable, at(1, 198, ext4), zeroed(0, 1)},
     "1+198",
     "dos 1:1+198"},
    {"ASwapAreaOverHalfAMirrorOfAnOlderGptBehindANewerExt4",
     {table("label: gpt\\n1M,20M\\n21M,100M"), raidMember(21 * MiB, 100 * MiB, "1.2", 9), zeroed(0, MiB),
      at(1, 60, ext4), at(61, 40, swap)},
     "1+60 61+40",
     "dos 1:1+60 2:61+40"},
    {"ASwapAreaOverHalfAMirrorOfAnOlderGptInFrontOfANewerExt4",
     {table("label: gpt\\n1M,20M\\n41M,150M"), raidMember(MiB, 20 * MiB, "0.90", 9), zeroed(0, 1), at(1, 30, swap),
      at(31, 169, ext4)},
     "1+30 31+169",
     "dos 1:1+30 2:31+169"},
    {"ANewerExt4BehindAnEmptyExFatOverHalfAMirrorOfAnOlderGpt",
     {table("label: gpt\\n21M,20M\\n41M,150M"), raidMember(21 * MiB, 20 * MiB, "1.2", 9), zeroed(0, 1),
      at(1, 50, exFat), at(51, 149, ext4)},
     "1+50 51+149",
     "dos 1:51+149",
     Sectors{0},
     false},
    {"AFat32InUseOverHalfAMirrorOfAnOlderGpt",
     {table("label: gpt\\n1M,20M\\n21M,100M"), raidMember(21 * MiB, 100 * MiB, "1.2", 9), zeroed(0, 1),
      at(1, 199, fat32), fileInFat(1, std::time(nullptr))},
     "1+199",
     "dos 1:1+199",
     Sectors{0, MiB, MiB + 6}},
    {"AnOlderExt4UnderAHalfMirrorThatHoldsNothingKnown",
     {at(1, 190, oldExt4), table("label: gpt\\n40M,60M"), raidMember(40 * MiB, 60 * MiB, "1.2"), zeroed(0, 1)},
     "1+190 Linux RAID:40+60",
     "",
     Sectors{},
     false},
    {"AnOlderExt4UnderAHalfMirrorThatOnlyAnMbrNamed",
     {at(1, 190, oldExt4), raidMember(160 * MiB, 20 * MiB, "1.2"), emptyTable},
     "1+190 Linux RAID:160+20",
     "dos",
     Sectors{},
     false},
    {"AnOlderFat32ThatBeginsWhereAHalfMirrorDoes",
     {at(1, 190, fat32), copied(MiB, 199 * MiB, 8), raidMember(MiB, 100 * MiB, "1.2"), copied(199 * MiB, MiB, 8),
      zeroed(199 * MiB, 8), emptyTable},
     "1+190(in Linux RAID) Linux RAID:1+100",
     "dos",
     Sectors{},
     false},
    {"AnOlderExFatThatBeginsWhereAHalfMirrorDoes",
     {at(1, 190, exFat), copied(MiB, 199 * MiB, 8), raidMember(MiB, 100 * MiB, "1.2"), copied(199 * MiB, MiB, 8),
      zeroed(199 * MiB, 8), emptyTable},
     "1+190(in Linux RAID) Linux RAID:1+100",
     "dos",
     Sectors{},
     false},
    {"AnOlderFat32WithAFileUnderAHalfMirror",
     {at(1, 190, fat32), shell("truncate -s 60M $disk.f; mcopy -i $disk@@1M $disk.f ::film; rm $disk.f"),
      raidMember(40 * MiB, 60 * MiB, "1.2"), emptyTable},
     "1+190 Linux RAID:40+60",
     "dos",
     Sectors{},
     false},
    {"AnOlderFatThatWasNamedBeforeTheHalfMirrorInItWasMade",
     {at(1, 190, "mkfs.fat -F 16"), shell("SOURCE_DATE_EPOCH=1400000000 mlabel -i $disk@@1M ::DATA"),
      raidMember(40 * MiB, 60 * MiB, "1.2"), emptyTable},
     "1+190 Linux RAID:40+60",
     "dos",
     Sectors{},
     false},
    {"ANewFat32WithOldPhotosOverHalfAMirror",
     {raidMember(MiB, 20 * MiB, "1.2", 9), raidMember(21 * MiB, 100 * MiB, "1.2", 9), emptyTable,
      at(1, 199, fat32 + " -n PHOTOS"), fileInFat(1, 1400000000)},
     "1+199",
     "dos 1:1+199",
     std::nullopt},
    {"AnExt4OfADeviceWithoutAClockOverHalfAMirror",
     {raidMember(21 * MiB, 100 * MiB, "1.2"), emptyTable, at(1, 199, "E2FSPROGS_FAKE_TIME=20000 " + ext4)},
     "1+199",
     "dos 1:1+199"},
    {"AnExt4OverHalfAMirrorOfABoxWhoseClockWasAhead",
     {raidMember(21 * MiB, 100 * MiB, "1.2", -300), emptyTable, at(1, 199, ext4)},
     "1+199",
     "dos 1:1+199"},
    {"ADiskWhoseOnlySignatureIsAtItsEnd",
     {at(10, 10, ext4), raidMember(0, diskSectors, "1.0")},
     "10+10(in Linux RAID) Linux RAID:0+200",
     "",
     Sectors{},
     false},
    {"AVolumeBeganInsideAFindAndReachesPastIt",
     {emptyTable, at(1, 30, ext4), at(20, 40, xfs)},
     "1+30(in XFS) XFS:20+40",
     "dos",
     Sectors{},
     false},
    {"ALogicalPartitionOfAnotherKindBeganInsideAFind",
     {at(1, 60, ext4), table("label: dos\\n49M,,5\\n50M,50M"), at(50, 50, bcache), deleted("1")},
     "1+60(in bcache) bcache:50+50",
     "dos",
     Sectors{},
     false},
    {"AGuestWhoseHostIsGone",
     {emptyTable, guestWithLoader, at(70, 10, ext4),
      guestDisk(100 * MiB, 30 * MiB, {table("label: gpt\\n1M,4M\\n,10M"), at(5, 10, ext4)})},
     "21+10(in disk image) 70+10 105+10(in disk image)",
     "dos 1:70+10"},
    {"ASwapFileInAFind",
     {emptyTable, at(1, 60, ext4), fileAt(20, 16, MiB), at(20, 16, swap)},
     "1+60 20+16(in find)",
     "dos 1:1+60"},
    {"ASwapFileInPiecesAtTheEndOfAFind",
     {emptyTable, at(1, 60, ext4), fileAt(50, 16, MiB), at(50, 16, swap), at(61, 60, ext4)},
     "1+60 50+16(in find) 61+60",
     "dos 1:1+60 2:61+60"},
    {"TheSparseImageOfALargeVolumeInAFind",
     {emptyTable, at(1, 60, ext4), at(30, 100, oldExt4), fileAt(30, 20, MiB), at(61, 60, ext4)},
     "1+60 30+100(in find) 61+60",
     "dos 1:1+60 2:61+60"},
    {"ACopiedVolumeOverTheEndOfAnOlderOne",
     {emptyTable, at(1, 100, oldExt4), fileAt(61, 2, MiB), lastUsed(1, 1500000000), at(61, 60, oldExt4),
      lastUsed(61, 1700000000)},
     "1+100 61+60",
     "dos",
     Sectors{},
     false},
    {"AMovedVolumeOverTheFilesOfADeletedOne",
     {emptyTable, at(1, 100, oldExt4),
      shell("yes | head -c 80M > $disk.f; debugfs -w -R \"write $disk.f file\" \"$disk?offset=1048576\"; rm $disk.f"),
      at(51, 60, oldExt4)},
     "1+100 51+60",
     "dos",
     Sectors{},
     false},
    {"AVolumeThatGotASwapFileInPiecesAfterItWasMoved",
     {emptyTable, at(101, 60, ext4), copied(101 * MiB, MiB, 60 * MiB), fileAt(50, 16, MiB), at(50, 16, swap),
      at(121, 30, xfs)},
     "1+60(copy) 50+16(in find) 101+60(copy) XFS:121+30",
     "dos",
     Sectors{},
     false},
    {"TheOldPlaceOfASwapFileOfAVolumeThatWasMadeSmaller",
     {emptyTable, at(1, 60, ext4), fileAt(20, 16, MiB), at(20, 16, swap), copied(20 * MiB, 130 * MiB, 16 * MiB)},
     "1+60 20+16(in find) 130+16(copy)",
     "dos 1:1+60"},
    {"ASwapPartitionInTheLastCylindersBehindAPartitionThatWasMadeSmaller",
     {table("label: dos\\n1M,172M"), at(1, 172, ext4), volume(23 * 16065, 2 * 16065, swap)},
     "180+16",
     "dos 1:1+172 2:180+16"},
    {"ASwapPartitionWithItsImageInAFileBehindAPartitionThatWasMadeSmaller",
     {table("label: dos\\n1M,20M"), at(1, 20, ext4), at(31, 16, swap), at(47, 150, ext4), fileAt(90, 16, 47 * MiB),
      copied(31 * MiB, 90 * MiB, 16 * MiB)},
     "31+16 47+150 90+16(in find)",
     "dos 1:1+20 2:31+16 3:47+150"},
    {"TheOldPlaceOfASwapFileOfABtrfsThatWasMadeSmaller",
     {emptyTable, at(1, 60, btrfs), at(20, 16, swap), copied(20 * MiB, 120 * MiB, 16 * MiB), at(170, 20, ext4)},
     "20+16(in Btrfs) 120+16(unusual) 170+20 Btrfs:1+60",
     "dos 1:170+20"},
    {"ASwapPartitionWhereAnOlderVolumeHadALongerFile",
     {emptyTable, at(1, 60, ext4), fileAt(20, 30, MiB), at(20, 16, swap)},
     "1+60 20+16",
     "dos 1:1+60",
     Sectors{0},
     false},
    {"LogicalVolumesOfALostLvm",
     {emptyTable, lvmLabel(MiB, 60 * MiB), at(2, 28, ext4), at(30, 20, swap), at(70, 10, ext4)},
     "1+60 2+28(in find) 30+20(in find) 70+10",
     "dos 1:1+60 2:70+10"},
    {"APartitionThatBeganInAVolumeOfAnOlderLvm",
     {emptyTable, lvmLabel(MiB, 198 * MiB), at(2, 60, oldExt4), at(16, 183, ntfs)},
     "1+198 2+60(in find) 16+183",
     "dos 1:1+198",
     Sectors{0},
     false},
    {"AnXfsWhereAnOlderLvmHadNoVolume",
     {emptyTable, lvmLabel(MiB, 198 * MiB), lvmVolume(MiB, 0, 60), at(80, 110, xfs)},
     "1+198 XFS:80+110",
     "dos",
     Sectors{},
     false},
    {"AnXfsInAVolumeThatAnLvmHasOnRecordOnAnotherDisk",
     {emptyTable, lvmLabel(MiB, 198 * MiB), lvmVolume(MiB, 0, 60),
      shell("printf '\\001' | dd of=$disk bs=1 seek=1052732 conv=notrunc"), at(80, 110, xfs)},
     "1+198 XFS:80+110",
     "dos 1:1+198"},
    {"AnXfsThatIsAVolumeOfAnLvm",
     {emptyTable, lvmLabel(MiB, 198 * MiB), lvmVolume(MiB, 78, 110), at(80, 110, xfs)},
     "1+198 XFS:80+110",
     "dos 1:1+198"},
    {"AnXfsOverTheXfsOfAnOlderLvm",
     {emptyTable, lvmLabel(MiB, 198 * MiB), lvmVolume(MiB, 0, 197), at(2, 197, xfs), unusedXfs(2),
      xfsInUse(2 * MiB, 1'500'000'000), at(120, 60, xfs)},
     "1+198 XFS:2+197 XFS:120+60",
     "dos",
     Sectors{},
     false},
    {"AnNtfsOverTheXfsOfAnOlderLvm",
     {emptyTable, lvmLabel(MiB, 198 * MiB), lvmVolume(MiB, 0, 197), at(2, 197, xfs), xfsInUse(2 * MiB, 1'500'000'000),
      unusedXfs(2), at(120, 60, ntfs)},
     "1+198 120+60(in XFS) XFS:2+197",
     "dos",
     Sectors{},
     false},
    {"AnXfsOverTheExt4OfAnOlderLvm",
     {emptyTable, lvmLabel(MiB, 198 * MiB), lvmVolume(MiB, 0, 197), at(2, 197, oldExt4), at(120, 60, xfs)},
     "1+198 2+197(in find) XFS:120+60",
     "dos",
     Sectors{},
     false},
    {"AnXfsInAFormerFileOfAnExt4ThatWasNotUnmounted",
     {emptyTable, lvmLabel(MiB, 198 * MiB), lvmVolume(MiB, 0, 197), at(2, 197, oldExt4),
      mountedSince(2), at(120, 60, xfs)},
     "1+198 2+197(in find) XFS:120+60",
     "dos 1:1+198"},
    {"AnXfsInAFileOfAnExt4ThatWasOnlyMadeReadOnlyWhenTheComputerWasShutDown",
     {emptyTable, lvmLabel(MiB, 198 * MiB), lvmVolume(MiB, 0, 197), at(2, 197, oldExt4),
      shell("E2FSPROGS_FAKE_TIME=1400000000 debugfs -w -R 'ssv mtime @1400000000' \"$disk?offset=2097152\""),
      at(120, 60, xfs)},
     "1+198 2+197(in find) XFS:120+60",
     "dos 1:1+198"},
    {"AnXfsInAFileOfAVolumeOfAnLvm",
     {emptyTable, lvmLabel(MiB, 198 * MiB), lvmVolume(MiB, 0, 197), at(2, 197, xfs), unusedXfs(2),
      xfsInUse(2 * MiB, std::time(nullptr)), at(120, 60, xfs)},
     "1+198 XFS:2+197 XFS:120+60",
     "dos 1:1+198"},
    {"AnXfsInAVolumeOfAnLvmThatWasMostlyRead",
     {emptyTable, lvmLabel(MiB, 198 * MiB), lvmVolume(MiB, 0, 197), at(2, 197, xfs), unusedXfs(2),
      xfsInUse(2 * MiB, 1'500'000'000, std::time(nullptr)), at(120, 60, xfs)},
     "1+198 XFS:2+197 XFS:120+60",
     "dos 1:1+198"},
    {"AnXfsInAVolumeOfAnLvmWhoseLogTellsOnlyOfLongAgo",
     {emptyTable, lvmLabel(MiB, 198 * MiB), lvmVolume(MiB, 0, 197), at(2, 197, xfs), unusedXfs(2),
      xfsInUse(2 * MiB, 1'500'000'000), xfsLogWentRound(2 * MiB), at(120, 60, xfs)},
     "1+198 XFS:2+197 XFS:120+60",
     "dos 1:1+198"},
    {"AnXfsOverTheLogOfTheXfsOfAnOlderLvm",
     {emptyTable, lvmLabel(MiB, 198 * MiB), lvmVolume(MiB, 0, 197), at(2, 197, xfs), unusedXfs(2),
      zeroed(80 * MiB, 110 * MiB), at(80, 110, xfs)},
     "1+198 XFS:2+197 XFS:80+110",
     "dos",
     Sectors{},
     false},
    {"AnXfsInAVolumeOfAnLvmThatHasItsLogOnAnotherDisk",
     {emptyTable, lvmLabel(MiB, 198 * MiB), lvmVolume(MiB, 0, 90), at(2, 197, xfs), unusedXfs(2),
      zeroed(92 * MiB, 98 * MiB), at(40, 40, xfs)},
     "1+198 XFS:2+197 XFS:40+40",
     "dos 1:1+198"},
    {"AnXfsInAVolumeOfAnLvmThatHasTheEndOfItsLogElsewhere",
     {emptyTable, lvmLabel(MiB, 198 * MiB), lvmVolume(MiB, 0, 100), at(2, 197, xfs), unusedXfs(2),
      unknownAt(103), at(40, 40, xfs)},
     "1+198 XFS:2+197 XFS:40+40",
     "dos 1:1+198"},
    {"AnXfsInAPoolOfAnLvmThatBeginsWithAnUnusedOne",
     {emptyTable, lvmLabel(MiB, 198 * MiB), lvmVolume(MiB, 0, 197, 1400000000, true), at(2, 197, xfs), unusedXfs(2),
      xfsInUse(2 * MiB, 1'500'000'000), at(120, 60, xfs)},
     "1+198 XFS:2+197 XFS:120+60",
     "dos 1:1+198"},
    {"AnXfsOverTheStripesOfAnOlderLvm",
     {emptyTable, lvmLabel(MiB, 198 * MiB), lvmVolume(MiB, 0, 197, 1400000000, false, 2), at(120, 60, xfs),
      xfsInUse(120 * MiB, std::time(nullptr))},
     "1+198 XFS:120+60",
     "dos",
     Sectors{},
     false},
    {"AnXfsInTheStripesOfAnLvm",
     {emptyTable, lvmLabel(MiB, 198 * MiB), lvmVolume(MiB, 0, 197, 1400000000, false, 2), at(120, 60, xfs)},
     "1+198 XFS:120+60",
     "dos 1:1+198"},
    {"AnExt4InAStripeOfAnLvm",
     {emptyTable, lvmLabel(MiB, 198 * MiB), lvmVolume(MiB, 0, 197, 1400000000, false, 2), at(122, 4, ext4)},
     "1+198 122+4(in find)",
     "dos 1:1+198"},
    {"AnXfsThatWasAVolumeOfAnLvmByAnotherClock",
     {emptyTable, lvmLabel(MiB, 198 * MiB), lvmVolume(MiB, 0, 10, std::time(nullptr) - 5 * 60 * 60), at(80, 110, xfs)},
     "1+198 XFS:80+110",
     "dos 1:1+198"},
    {"LogicalVolumesOfAnLvmThatBeganWhereNoGptHasRoom",
     {lvmLabel(63, 60 * MiB), volume(63 + MiB, 28 * MiB, ext4), volume(63 + 29 * MiB, 20 * MiB, swap),
      table("label: gpt"), at(70, 10, ext4)},
     "1+28(in LVM) 29+20(in LVM) 70+10",
     "gpt 1:70+10",
     std::nullopt},
    {"LogicalVolumesOfAnLvmUnderTheTableOfAnExtendedPartition",
     {lvmLabel(MiB, 60 * MiB), at(10, 8, ext4), table("label: dos\\n1M,,5\\n2M,30M\\n70M,10M"), at(2, 6, ext4),
      at(70, 10, ext4), deleted("5")},
     "2+6 10+8(in LVM)",
     "dos 5:2+6 6:70+10",
     std::nullopt},
    {"AGuestInAFind", {emptyTable, at(1, 60, ext4), guestWithLoader}, "1+60 21+10(in find)", "dos 1:1+60"},

    {"XfsAtAnUnusualPlaceBehindAPartition",
     {table("label: dos\\n40,20M"), volume(20 * MiB + 40, 100 * MiB, xfs), at(50, 8, fat16)},
     "50+8(in XFS) XFS:20+100",
     "dos 1:0+20",
     Sectors{},
     false},
    {"KindsThatOnlyTheLibraryKnows",
     {emptyTable, at(1, 20, "mkfs.minix"), at(21, 10, ext4), at(31, 20, "mkfs.minix"), at(51, 10, ext4)},
     "21+10(in minix) 51+10(in minix) minix:1+199 minix:31+169",
     "dos",
     Sectors{},
     false},
    {"OneWhoseLengthAnOldTableTells",
     {table("label: gpt\\n1M,20M\\n21M,10M"), at(1, 20, "mkfs.minix"), at(21, 10, ext4), zeroed(0, 34)},
     "21+10 minix:1+20",
     "gpt 1:1+20 2:21+10",
     std::nullopt},
    {"OneAtAnUnusualPlaceInAFindThatEndsBeforeTheNext",
     {emptyTable, at(1, 60, exFat), volume(20 * MiB + 40, 20 * MiB, bcache), at(70, 20, ext4)},
     "1+60 70+20 bcache:20+180",
     "dos 1:1+60 2:70+20"},
    {"ABtrfsThatWasMovedToAnUnusualPlace",
     {emptyTable, at(1, 40, btrfs), copied(MiB, 30 * MiB + 40, 40 * MiB), at(50, 10, ext4), at(80, 20, ext4)},
     "50+10(in Btrfs) 80+20 Btrfs:1+40 Btrfs:30+40",
     "dos 1:80+20"},
    {"APartitionBehindAForeignVolumeAndInFrontOfAFind",
     {table("label: dos\\n40M,60M"), at(1, 32, btrfs), at(40, 60, ext4), at(110, 20, ext4)},
     "110+20 Btrfs:1+32",
     "dos 1:40+60 2:110+20"},
    {"LogicalOnesWhoseTablesLieInAnOldXfs",
     {sixPartitions, sixVolumes, at(35, 16, xfs), bootLoader(100), deleted("7 6 5 4 3 2 1")},
     "1+9 10+10 20+10 31+9(in XFS) 41+9(in XFS) 51+9 XFS:35+16",
     sixBack,
     Sectors{0, 30 * MiB, 40 * MiB, 50 * MiB},
     true,
     {1, 10, 20, 31, 41, 51},
     true},
    {"ALogicalOneWhoseTableTheNextHasWhileThatOnesOwnLiesInAnOldXfs",
     {at(25, 40, xfs), table("label: dos\\n30M,,5\\n31M,9M\\n41M,9M"), at(31, 9, exFat), at(41, 9, ext4), deleted("5")},
     "31+9(in XFS) XFS:25+40",
     "dos 5:31+9 6:41+9",
     Sectors{30 * MiB},
     false,
     {31},
     true},
    {"ALogicalOneWhoseTableTheNextHasWhichHasOverwrittenAnXfs",
     {at(39, 20, xfs), table("label: dos\\n30M,,5\\n31M,7M\\n41M,9M"), at(31, 7, exFat), at(41, 9, ext4), deleted("5")},
     "31+7 XFS:39+20",
     "dos 5:31+7 6:41+9",
     Sectors{30 * MiB},
     true,
     {},
     true},
    {"LogicalOnesOfWhichOneHasItsTableInAFindThatTheUserTurnsDown",
     {sixPartitions, sixVolumes, at(35, 6, exFat), deleted("7 6 5 4 3 2 1")},
     "1+9 10+10 20+10 31+9 35+6 41+9 51+9",
     sixBack,
     Sectors{0, 30 * MiB, 40 * MiB, 50 * MiB},
     false,
     {1, 10, 20, 31, 41, 51}},
    {"LogicalOnesOfWhichOneHasItsTableInAFindThatTheUserLeavesOut",
     {sixPartitions, sixVolumes, at(35, 6, exFat), deleted("7 6 5 4 3 2 1")},
     "1+9 10+10 20+10 31+9 35+6 41+9 51+9",
     "dos 1:1+9 2:10+10 3:20+10 5:41+9 6:51+9",
     Sectors{0, 40 * MiB, 50 * MiB},
     false,
     {1, 10, 20, 41, 51}},
    {"ALogicalOneThatHasItsTableInAnOldFindWhichReachesIntoAPartition",
     {sixPartitions, sixVolumes, at(22, 19, exFat), deleted("6 3")},
     "20+10 22+19(over 5) 41+9",
     sixBack,
     Sectors{0, 30 * MiB, 40 * MiB},
     false,
     {20, 41}},
    {"OneThatNeedsNoTableInTheFindThatTheUserLeavesOut",
     {sixPartitions, sixVolumes, at(35, 6, exFat), deleted("7 6 5 4 3 2 1")},
     "1+9 10+10 20+10 31+9 35+6 41+9 51+9",
     "dos 1:41+9",
     Sectors{0},
     false,
     {41}},

    // Older or newer than a volume that had the whole disk until a table was put over its start.
    {"AnOlderNtfsUnderAWholeDiskExt4",
     {at(40, 60, ntfs), at(0, 200, laterExt4), table("label: gpt")},
     "40+60",
     "gpt",
     Sectors{},
     false},
    {"AnOlderExt4UnderAWholeDiskXfs",
     {at(40, 60, oldExt4), at(0, 200, xfs), zeroed(0, 1), emptyTable},
     "40+60",
     "dos",
     Sectors{},
     false},
    {"AnOlderExt4UnderAWholeDiskNtfs",
     {at(40, 50, oldExt4), at(0, 200, ntfs), zeroed(0, 1), emptyTable},
     "40+50",
     "dos",
     Sectors{},
     false},
    {"AnOlderExt4UnderAWholeDiskFat",
     {at(40, 50, oldExt4), at(0, 200, fat32), fileInFat(0, 1700000000), zeroed(0, 1), emptyTable},
     "40+50",
     "dos",
     Sectors{},
     false},
    {"AnOlderExt4UnderAWholeDiskFat16ThatGotAPartition",
     {at(40, 50, oldExt4), at(0, 200, "mkfs.fat -F 16"), fileInFat(0, 1700000000), table("label: dos\\n150M,20M")},
     "40+50",
     "dos 1:150+20",
     Sectors{},
     false},
    {"OlderOnesUnderAWholeDiskFatThatHasLeftTheBootRecordOfTheFirst",
     {volume(63, 41 * MiB - 63, fat32), at(41, 50, oldExt4),
      shell("mformat -i $disk -F -T 409600 -h 255 -s 63 -c 1 -R 128 ::"), fileInFat(0, 1700000000), zeroed(0, 8)},
     "0+41 41+50",
     "",
     Sectors{},
     false},
    {"OlderOnesUnderAWholeDiskFatThatHasLeftTheStartOfAnExFat",
     {volume(63, 41 * MiB - 63, exFat), at(41, 50, oldExt4),
      shell("mformat -i $disk -F -T 409600 -h 255 -s 63 -c 1 -R 128 ::"), fileInFat(0, 1700000000), zeroed(0, 8)},
     "0+41(overwritten) 41+50",
     "",
     Sectors{},
     false},
    {"TheSameWithTheTableOfTheExFat",
     {volume(63, 41 * MiB - 63, exFat + " -b 4k"), at(41, 50, oldExt4),
      shell("mformat -i $disk -F -T 409600 -h 255 -s 63 -c 1 -R 128 ::"), fileInFat(0, 1700000000), zeroed(0, 8)},
     "0+41(overwritten) 41+50",
     "",
     Sectors{},
     false},
    {"AnOlderExt4UnderAWholeDiskFatWithOneTableThatHasLostItsFirstMebibyte",
     {at(40, 50, oldExt4), at(0, 200, fat32 + " -f 1"), fileInFat(0, 1700000000), zeroed(0, MiB)},
     "40+50",
     "",
     Sectors{},
     false},
    {"AFat32ThatMtoolsHasNamed",
     {emptyTable, at(1, 100, fat32), shell("mlabel -i $disk@@1M ::PHOTOS")},
     "1+100",
     "dos 1:1+100",
     std::nullopt},
    {"AFat32ThatMtoolsHasNamedWithoutItsFirstBootRecord",
     {emptyTable, at(1, 100, fat32), shell("mlabel -i $disk@@1M ::PHOTOS"), zeroed(MiB, 1)},
     "",
     "dos",
     Sectors{}},
    {"AFatWithItsFilesWhereThoseOfAWholeDiskOneWouldBegin",
     {at(1, 40, fat32 + " -h 2048 -f 1 -R 528"), fileInFat(1, 1700000000), at(41, 50, oldExt4)},
     "1+40 41+50",
     "dos 1:1+40 2:41+50"},
    {"AnOlderExt4UnderAWholeDiskXfsOfThreeGroups",
     {at(1, 40, oldExt4), at(0, 200, xfs + " -d agcount=3"), zeroed(0, 34)},
     "1+40",
     "",
     Sectors{},
     false},
    {"AnOlderExt4UnderAWholeDiskXfsThatHasLostItsFirstMebibyte",
     {at(1, 40, oldExt4), shell("printf 'boot\\n0 0\\nd--755 0 0\\nfirst d--755 0 0\\n$\\n$\\n' > $disk.p; " + xfs +
                                " -p $disk.p $disk; rm $disk.p"),
      zeroed(0, MiB)},
     "1+40",
     "",
     Sectors{},
     false},
    {"TheSameUnderAnXfsOfTwoGroupsThatHasItsOnlyFolderBehindTheLog",
     {at(1, 40, oldExt4), shell("printf 'boot\\n0 0\\nd--755 0 0\\nfirst d--755 0 0\\n$\\n$\\n' > $disk.p; " + xfs +
                                " -d agcount=2 -p $disk.p $disk; rm $disk.p"),
      zeroed(0, MiB)},
     "1+40",
     "",
     Sectors{},
     false},
    {"AnOlderExt4UnderAWholeDiskBtrfsThatHasLostItsFirstMebibyte",
     {at(120, 40, oldExt4), shell(btrfs + " $disk"), zeroed(0, MiB)},
     "120+40",
     "",
     Sectors{},
     false},
    {"AnOlderExt4OfAGptUnderABtrfsThatLeavesTheEndOfTheDiskFree",
     {table("label: gpt\\n120M,50M"), at(120, 50, oldExt4), shell(btrfs + " -b 180M $disk"), zeroed(0, MiB)},
     "120+50",
     "",
     Sectors{},
     false},
    {"AnOlderGptWhoseSecondCopySurvivedUnderAnExt4ThatCameFromASmallerDiskAndGrew",
     {table("label: gpt\\n140M,30M\\n170M,20M"), at(140, 30, oldExt4), at(170, 20, exFat), at(0, 100, ext4),
      shell("e2fsck -fy $disk; resize2fs $disk 2>&1"), zeroed(0, 34)},
     "140+30 170+20",
     "",
     Sectors{},
     false},
    {"AnImageBesideANewerExt4InAGptThatCameAfterAWholeDiskExt4",
     {at(0, 200, "E2FSPROGS_FAKE_TIME=1600000000 " + ext4), table("label: gpt\\n1M,80M\\n81M,100M"), at(1, 80, ext4),
      at(81, 100, oldExt4), zeroed(0, 34)},
     "1+80 81+100",
     "gpt 1:1+80 2:81+100",
     std::nullopt},
    {"AnExt4OfADeviceWithoutAClockInAGptThatCameAfterAWholeDiskExt4",
     {at(0, 200, ext4), table("label: gpt\\n1M,80M"), at(1, 80, "E2FSPROGS_FAKE_TIME=20000 " + ext4), zeroed(0, 34)},
     "1+80",
     "gpt 1:1+80",
     std::nullopt},
    {"AnExFatWithOldFilesInAGptThatCameAfterAWholeDiskBtrfs",
     {shell(btrfs + " $disk"), table("label: gpt\\n120M,50M"), at(120, 50, exFat), fileInExFat(120 * MiB, 1400000000),
      zeroed(0, MiB)},
     "120+50",
     "gpt 1:120+50",
     std::nullopt},
    {"APartitionBehindOneThatHasLostItsBootRecordButNotTheTablesOfAFat",
     {volume(MiB, 205392, fat32), fileInFat(1, 1700000000), at(102, 90, oldExt4), zeroed(0, MiB + 1)},
     "102+90",
     "dos 1:102+90"},
    {"AnOlderPartitionBehindAnNtfsThatHasLeftTheTablesOfAFat",
     {volume(MiB, 105 * MiB, fat32 + " -R 2000"), fileInFat(1, 1700000000), at(110, 80, oldExt4),
      at(1, 105, ntfs + " -p 2048 -H 255 -S 63"), emptyTable},
     "1+105 110+80",
     "dos 1:1+105 2:110+80"},
    {"AnExt4OfAnOlderGptUnderAWholeDiskFat",
     {table("label: gpt\\n40M,50M"), at(40, 50, oldExt4), at(0, 200, fat32), fileInFat(0, 1700000000), zeroed(0, 1),
      emptyTable},
     "40+50",
     "dos",
     Sectors{},
     false},
    {"AnOlderExt4UnderAWholeDiskFatThatGotAGpt",
     {at(40, 50, oldExt4), at(0, 200, fat32), fileInFat(0, 1700000000), table("label: gpt")},
     "40+50",
     "gpt",
     Sectors{},
     false},
    {"AnImageInAPartitionOfAGptThatCameAfterAWholeDiskFat",
     {at(0, 200, fat32 + " -R 36"), fileInFat(0, 1700000000), table("label: gpt\\n40M,50M"), at(40, 50, oldExt4),
      zeroed(0, 1)},
     "40+50",
     "gpt 1:40+50",
     std::nullopt},
    {"AFileOfAWholeDiskExt4ThatGotAPartition",
     {at(0, 200, ext4), fileAt(40, 50, 0), at(40, 50, oldExt4), lastUsed(40, std::time(nullptr)),
      table("label: dos\\n150M,20M")},
     "40+50",
     "dos 1:150+20",
     Sectors{},
     false},
    {"ANewFileOfAWholeDiskExt4ThatGotAPartition",
     {at(0, 200, ext4), fileAt(40, 50, 0), at(40, 50, ext4), table("label: dos\\n150M,20M")},
     "40+50",
     "dos 1:150+20",
     Sectors{},
     false},
    {"AFileWithAFatOfAWholeDiskExt4ThatGotAPartition",
     {at(0, 200, ext4), fileAt(40, 50, 0), at(40, 50, fat32), table("label: dos\\n150M,20M")},
     "40+50",
     "dos 1:150+20",
     Sectors{},
     false},
    {"ANewFileOfAWholeDiskExt4ThatGotAGpt",
     {at(0, 200, ext4), fileAt(40, 50, 0), at(40, 50, ext4), table("label: gpt\\n150M,20M")},
     "40+50",
     "gpt 1:150+20",
     Sectors{},
     false},
    {"ANewFileOfAWholeDiskExt4WithoutRoomToGrowThatGotAGpt",
     {at(0, 200, ext4 + " -O ^resize_inode -N 400"), fileAt(40, 50, 0), at(40, 50, ext4),
      table("label: gpt\\n150M,20M")},
     "40+50",
     "gpt 1:150+20",
     Sectors{},
     false},
    {"ANewFileOfAWholeDiskExt4ThatLostItsRootFolderToAGpt",
     {at(0, 200, ext4 + " -O ^resize_inode,^flex_bg"), fileAt(40, 50, 0), at(40, 50, ext4),
      table("label: gpt\\n150M,20M")},
     "40+50",
     "gpt 1:150+20",
     Sectors{},
     false},
    {"ANewFileOfAWholeDiskExt4ThatLostItsFirstInodes",
     {at(0, 200, ext4), shell("yes 'write /dev/null file' | head -n 20 | awk '{ print $0 NR }' | debugfs -w -f - $disk"),
      fileAt(40, 50, 0), at(40, 50, ext4),
      shell("debugfs -w -R \"zap_block $(debugfs -R 'imap <2>' $disk | sed -n 's/.*block \\([0-9]*\\),.*/\\1/p')\" $disk"),
      table("label: dos\\n150M,20M")},
     "40+50",
     "dos 1:150+20",
     Sectors{},
     false},
    {"ANewFileOfAWholeDiskExt4WithMetaGroups",
     {at(0, 200, "mke2fs -q -t ext4 -b 1024 -N 400 -O meta_bg,^resize_inode"),
      shell("debugfs -w -R 'setb 2048 2048' $disk"), fileAt(4, 4, 0, 2), at(4, 4, ext4), table("label: dos\\n150M,20M")},
     "4+4",
     "dos 1:150+20",
     Sectors{},
     false},
    {"AnOldImageInAPartitionThatCameAfterAWholeDiskExt4",
     {at(0, 200, ext4), fileAt(40, 3, 0), at(40, 50, oldExt4), lastUsed(40, std::time(nullptr)),
      table("label: dos\\n150M,20M")},
     "40+50",
     "dos 1:150+20 2:40+50"},
    {"AFileOfAWholeDiskReiserFsThatGotAPartition",
     {at(0, 200, reiserFs), fileInReiserFs(40, 50), at(40, 50, oldExt4), lastUsed(40, 4000000000),
      table("label: dos\\n150M,20M")},
     "40+50",
     "dos 1:150+20",
     Sectors{},
     false},
    {"ANewFileOfAWholeDiskReiserFsThatGotAPartition",
     {at(0, 200, reiserFs), listedFileInReiserFs(40, 50), at(40, 50, laterExt4), table("label: dos\\n150M,20M")},
     "40+50",
     "dos 1:150+20",
     Sectors{},
     false},
    {"ANewFileOfAWholeDiskReiserFsThatLostABitmapToAPartition",
     {at(0, 200, reiserFs), listedFileInReiserFs(40, 50), at(40, 50, laterExt4), zeroed(128 * MiB, 8),
      table("label: dos\\n120M,50M")},
     "40+50",
     "dos 1:120+50",
     Sectors{},
     false},
    // Its nodes lie between the data of its files.
    {"ADiskImageThatAReiserFsHadInPieces",
     {table("label: dos\\n150M,20M"), guestDisk(20 * MiB, 80 * MiB, {table("label: dos\\n1M,20M\\n21M,20M\\n41M,20M")}),
      at(21, 20, ext4), volume(41 * MiB + 40, 20 * MiB, ntfs), volume(61 * MiB + 80, 20 * MiB, ntfs)},
     "21+20(in disk image) 41+20(unusual) 61+20(unusual)",
     "dos 1:150+20",
     Sectors{},
     false},
    {"ADiskImageInPiecesWithXfs",
     {table("label: dos\\n150M,20M"),
      guestDisk(20 * MiB, 100 * MiB, {table("label: dos\\n1M,20M\\n21M,20M\\n41M,20M\\n61M,20M")}), at(21, 20, xfs),
      volume(41 * MiB + 40, 20 * MiB, ntfs), volume(61 * MiB + 80, 20 * MiB, xfs),
      volume(81 * MiB + 120, 20 * MiB, ext4)},
     "41+20(unusual) 81+20(unusual) XFS:21+20 XFS:61+20",
     "dos 1:150+20",
     Sectors{},
     false},
    {"PartitionsBehindADiskImageWhoseVolumeIsGone",
     {table("label: gpt\\n1M,20M"), guestDisk(30 * MiB, 35 * MiB, {table("label: dos\\n1M,20M\\n21M,10M"), at(1, 20, ext4)}),
      at(100, 40, ext4), at(140, 10, swap), at(150, 49, ext4)},
     "31+20(in disk image) 100+40 140+10 150+49",
     "gpt 1:1+20 2:100+40 3:140+10 4:150+49",
     std::nullopt},
    {"APartitionAtTheEndOfADiskBehindADiskImageWhoseVolumeIsGone",
     {table("label: dos\\n1M,20M"), guestDisk(30 * MiB, 35 * MiB, {table("label: dos\\n1M,20M\\n21M,10M"), at(1, 20, ext4)}),
      at(190, 10, ext4)},
     "31+20(in disk image) 190+10",
     "dos 1:1+20 2:190+10"},
    {"APartitionBehindALivingOneAndADiskImageWhoseVolumeIsGone",
     {table("label: dos\\n1M,20M\\n100M,40M"),
      guestDisk(30 * MiB, 35 * MiB, {table("label: dos\\n1M,20M\\n21M,10M"), at(1, 20, ext4)}), at(140, 10, swap)},
     "31+20(in disk image) 140+10",
     "dos 1:1+20 2:100+40 3:140+10"},
    {"LogicalPartitionsBehindALoaderInTheirFirstTable",
     {table("label: dos\\n1M,20M\\n21M,100M,5\\n22M,40M\\n63M,40M"),
      shell("printf 'GRUB ' | dd of=$disk bs=1M seek=21 conv=notrunc"), at(22, 40, ext4), at(63, 40, ext4), deleted("2")},
     "22+40 63+40",
     "dos 1:1+20 5:22+40 6:63+40",
     Sectors{0, 21 * MiB, 62 * MiB}},
    {"ALogicalPartitionBehindALoaderInItsTable",
     {table("label: dos\\n1M,20M\\n21M,100M,5\\n22M,40M"),
      shell("printf 'GRUB ' | dd of=$disk bs=1M seek=21 conv=notrunc"), at(22, 40, ext4), deleted("2")},
     "22+40",
     "dos 1:1+20 5:22+40",
     Sectors{0, 21 * MiB}},
    {"PartitionsAtUnusualPlacesBehindAnOverwrittenOne",
     {emptyTable, at(1, 20, ext4), volume(21 * MiB + 40, 20 * MiB, ext4),
      volume(21 * MiB + 48, 4 * MiB, "head -c 4M /dev/urandom >"), volume(41 * MiB + 80, 20 * MiB, ext4),
      volume(61 * MiB + 120, 20 * MiB, ext4)},
     "1+20 21+20(overwritten) 41+20 61+20",
     "dos 1:1+20 2:41+20 3:61+20"},
    {"PartitionsAtUnusualPlacesBehindAShorterNewOne",
     {volume(1953, 97656, ext4), volume(99609, 97657, ext4), volume(197266, 97656, ext4), volume(294922, 97656, ext4),
      table("label: dos\\nstart=1953,size=48828"), volume(1953, 48828, ext4)},
     "48+48(unusual) 96+48 144+48",
     "dos 1:0+24 2:96+48 3:144+48"},
    {"AVolumeInAPartitionOfADiskImageWhoseVolumeIsGone",
     {table("label: dos\\n150M,20M"),
      guestDisk(20 * MiB, 100 * MiB,
                {table("label: dos\\n1M,10M\\n11M,80M"), at(1, 10, ext4), at(11, 80, ext4), at(60, 20, ext4)})},
     "21+10(in disk image) 31+80(in disk image) 80+20(in find)",
     "dos 1:150+20",
     Sectors{},
     false},
    {"APartitionBehindOneThatHadAPartOfTheImageOfALargerDisk",
     {table("label: dos\\n1M,100M\\n101M,80M"), at(1, 100, ext4),
      guestDisk(40 * MiB, 160 * MiB, {table("label: dos\\n1M,10M\\n11M,140M"), at(1, 10, ext4), at(11, 140, ext4)}),
      at(101, 80, ext4), zeroed(0, 1)},
     "1+100 41+10(in find) 51+140(in find) 101+80",
     "dos 1:1+100 2:101+80"},
    {"PartitionsOneOfWhichHadTheImageOfADiskLargerThanTheirs",
     {table("label: dos\\n1M,100M\\n101M,80M"), at(1, 100, ext4),
      guestDisk(40 * MiB, 160 * MiB,
                {table("label: dos\\n1M,10M\\n11M,149M"), at(1, 10, ext4), at(11, 149, ext4),
                 shell("debugfs -w -R 'ssv blocks_count 60000' \"$disk?offset=11534336\"")}),
      at(101, 80, ext4), zeroed(0, 1)},
     "1+100 41+10(in find) 101+80 Ext4:51+50(past disk's end)",
     "dos 1:1+100 2:101+80"},
    // Its root folder, which is all that tells its use, is older than the image.
    {"APartitionBehindAFatThatHadAPartOfTheImageOfALargerDisk",
     {table("label: dos\\n1M,100M\\n101M,80M"), at(1, 100, fat32),
      shell("SOURCE_DATE_EPOCH=1400000000 mmd -i $disk@@1M ::images; head -c 90M /dev/urandom > $disk.f; "
            "mcopy -i $disk@@1M $disk.f ::images/disk; rm $disk.f"),
      guestDisk(40 * MiB, 160 * MiB, {table("label: dos\\n1M,10M\\n11M,140M"), at(1, 10, ext4), at(11, 140, ext4)}),
      at(101, 80, ext4), zeroed(0, 1)},
     "1+100 41+10(in find) 51+140(in find) 101+80",
     "dos 1:1+100 2:101+80",
     Sectors{0, MiB, MiB + 6}},
    // An ext4 in use tells only when that began.
    {"PartitionsBehindOneThatHadADeletedImageOfALargerDisk",
     {table("label: dos\\n1M,100M\\n101M,50M\\n151M,40M"), at(1, 100, oldExt4),
      guestDisk(40 * MiB, 160 * MiB, {table("label: dos\\n1M,150M"), at(1, 150, ext4)}), at(101, 50, xfs),
      at(151, 40, ext4), zeroed(0, 1)},
     "1+100 41+150(in find) 151+40 XFS:101+50",
     "dos 1:1+100 2:151+40"},
    {"APartitionBehindOneThatEndsWithASwapFileOfADiskImageWithBtrfs",
     {table("label: dos\\n1M,100M\\n101M,80M"), at(1, 100, ext4),
      guestDisk(40 * MiB, 150 * MiB, {table("label: dos\\n1M,140M"), at(1, 140, btrfs), at(57, 8, swap)}),
      zeroed(101 * MiB, 89 * MiB), at(101, 80, ext4), zeroed(0, 1)},
     "1+100 97+8(in Btrfs) 101+80 Btrfs:41+60",
     "dos 1:1+100",
     Sectors{0},
     false},
    {"AFormerImageInABtrfsOfADiskImage",
     {table("label: dos\\n1M,190M"), at(1, 190, oldExt4),
      guestDisk(40 * MiB, 150 * MiB, {table("label: dos\\n1M,140M"), at(1, 140, btrfs), at(57, 8, swap), at(61, 20, ext4)}),
      table("label: dos\\n1M,100M"), at(1, 100, ext4), zeroed(0, 1)},
     "1+100 97+8(in Btrfs) 101+20 Btrfs:41+60",
     "dos 1:1+100",
     Sectors{0},
     false},
    {"APartitionBehindOneThatEndsWithAnOlderImageInADiskImageWithBtrfs",
     {table("label: dos\\n1M,100M\\n101M,80M"), at(1, 100, ext4),
      guestDisk(40 * MiB, 150 * MiB, {table("label: dos\\n1M,140M"), at(1, 140, btrfs), at(57, 20, oldExt4)}),
      zeroed(101 * MiB, 89 * MiB), at(101, 80, ext4), zeroed(0, 1)},
     "1+100 97+20(in Btrfs) 101+80 Btrfs:41+60",
     "dos 1:1+100 2:101+80"},
    {"APartitionThatHadADeletedImageWithALargerXfs",
     {table("label: dos\\n1M,100M\\n101M,80M"), at(1, 100, oldExt4),
      guestDisk(40 * MiB, 160 * MiB, {table("label: dos\\n1M,150M"), at(1, 150, xfs)}), at(101, 80, ext4),
      zeroed(0, 1)},
     "1+100 101+80 XFS:41+60",
     "dos 1:1+100 2:101+80"},
    {"PartitionsBehindABtrfsThatHadADiskImageWithALuks",
     {emptyTable, at(1, 60, btrfs),
      guestDisk(20 * MiB, 38 * MiB, {table("label: dos\\n1M,10M\\n11M,26M"), at(1, 10, ext4), at(11, 26, luks)}),
      at(61, 70, ext4), at(131, 65, ext4)},
     "21+10(in Btrfs) 61+70 131+65 Btrfs:1+60 LUKS:31+30",
     "dos 1:61+70 2:131+65"},
    {"APartitionBehindAnXfsThatHadAPartOfTheImageOfALargerDisk",
     {emptyTable, at(1, 100, xfs),
      guestDisk(40 * MiB, 160 * MiB, {table("label: dos\\n1M,10M\\n11M,140M"), at(1, 10, ext4), at(11, 140, xfs)}),
      at(101, 80, ext4)},
     "41+10(in XFS) 101+80 XFS:1+100 XFS:51+50",
     "dos 1:101+80"},
    {"ALogicalPartitionAsFarBehindItsTableAsACopyOfTheMbr",
     {table("label: dos\\n1M,20M\\n44M,100M,5\\nstart=90175,size=40000"), copied(0, 63, 1), volume(90175, 40000, ext4),
      deleted("2")},
     "44+20",
     "dos 1:1+20 5:44+20",
     Sectors{0, 44 * MiB}},
    {"PartitionsAsLongAsOneOfADiskImageInALostXfs",
     {emptyTable, at(1, 99, xfs), guestDisk(20 * MiB, 70 * MiB, {table("label: dos\\n1M,20M\\n21M,40M"), at(1, 20, ext4)}),
      at(43, 40, ntfs), at(100, 40, ext4), at(140, 40, ext4)},
     "21+20(in XFS) 43+40(in XFS) 100+40 140+40 XFS:1+99",
     "dos 1:100+40 2:140+40"},
    {"EqualPartitionsWithACopyOfTheirTableInAFile",
     {table("label: dos\\n1M,40M\\n41M,40M\\n81M,40M"), at(1, 40, ext4), copied(0, 30 * MiB + 8, 1), at(41, 40, ext4),
      at(81, 40, ext4), zeroed(0, 1)},
     "1+40 41+40 81+40",
     "dos 1:1+40 2:41+40 3:81+40"},
    {"PartitionsAsLongAsThoseOfADiskImageInPiecesWhoseVolumeIsGone",
     {table("label: dos\\n1M,98M\\n99M,20M\\n119M,30M\\n149M,30M"), imageInPieces, at(99, 20, ext4), at(119, 30, ext4),
      at(149, 30, ext4), zeroed(0, 1)},
     "21+20(in disk image) 99+20 119+30 149+30",
     "dos 1:99+20 2:119+30 3:149+30"},
    {"PartitionsInFrontOfALivingOneAsLongAsThatOfADiskImageInPieces",
     {table("label: dos\\n100M,30M\\n130M,30M\\n160M,30M"), imageInPieces, at(100, 30, ext4), at(130, 30, swap),
      deleted("1 2")},
     "21+20(in disk image) 100+30 130+30",
     "dos 1:100+30 2:130+30 3:160+30"},
    {"APartitionInFrontOfAnXfsAsLongAsThatOfADiskImageInPieces",
     {emptyTable, imageInPieces, at(100, 30, ext4), at(130, 60, xfs)},
     "21+20(in disk image) 100+30 XFS:130+60",
     "dos 1:100+30"},
    {"ADiskImageWithALoaderButNoSignature",
     {table("label: dos\\n150M,20M"),
      guestDisk(20 * MiB, 40 * MiB,
                {table("label: dos\\n1M,20M"), bootLoader(30), at(1, 20, ext4),
                 shell("dd if=/dev/zero of=$disk bs=1 seek=440 count=4 conv=notrunc")})},
     "21+20(in disk image)",
     "dos 1:150+20",
     Sectors{},
     false},
    {"ADiskImageWithALoaderAndALogicalPartitionButNoSignature",
     {table("label: dos\\n150M,20M"),
      guestDisk(20 * MiB, 40 * MiB,
                {table("label: dos\\n1M,20M\\n21M,18M,5\\n22M,17M"), bootLoader(30), at(1, 20, ext4),
                 shell("dd if=/dev/zero of=$disk bs=1 seek=440 count=4 conv=notrunc")})},
     "21+20(in disk image)",
     "dos 1:150+20",
     Sectors{},
     false},
    {"AVolumeInAPartitionOfADiskImageOverTheSpareSuperblocksOfAnOlderExt4",
     {table("label: dos\\n190M,5M"), at(1, 60, "mke2fs -q -t ext4 -b 1024"), zeroed(MiB, 2 * MiB),
      guestDisk(20 * MiB, 160 * MiB,
                {table("label: dos\\n1M,10M\\n11M,140M"), at(1, 10, ext4), at(11, 140, ext4), at(80, 20, ext4)})},
     "21+10(in disk image) 31+140(in disk image) 100+20(in find)",
     "dos 1:190+5",
     Sectors{},
     false},
    {"PartitionsOfADiskWithoutAnMbrThatWasOneExt4",
     {at(0, 200, ext4), at(1, 199, "head -c 199M /dev/urandom >"), at(1, 100, ext4), at(101, 90, ext4)},
     "1+100 101+90",
     "dos 1:1+100 2:101+90"},
    {"PartitionsOfADiskWithoutAnMbrThatWasOneReiserFs",
     {at(0, 200, reiserFs), at(1, 199, "head -c 199M /dev/urandom >"), at(1, 100, ext4), at(101, 90, ext4)},
     "1+100 101+90",
     "dos 1:1+100 2:101+90"},
    {"AnOldImageOverABitmapOfAWholeDiskReiserFs",
     {at(0, 200, reiserFs), zeroed(128 * MiB, 8), at(40, 100, oldExt4), table("label: dos\\n150M,20M")},
     "40+100",
     "dos 1:150+20 2:40+100"},
    {"AnOlderExt4UnderAWholeDiskExFat",
     {at(40, 50, oldExt4), at(0, 200, exFat), fileInExFat(0), zeroed(0, 1), emptyTable},
     "40+50",
     "dos",
     Sectors{},
     false},
    {"AnOlderExt4UnderAWholeDiskExt4WithSmallBlocks",
     {at(40, 50, oldExt4), at(0, 200, "mke2fs -q -t ext4 -b 2048"), table("label: gpt")},
     "40+50",
     "gpt",
     Sectors{},
     false},
    {"AnOlderExt4UnderAWholeDiskXfsOfVersion4WithSixGroups",
     {at(40, 50, oldExt4), at(0, 200, xfs + " -m crc=0 -d agcount=6"), zeroed(0, 1), emptyTable},
     "40+50",
     "dos",
     Sectors{},
     false},
    {"AnOlderExt4UnderAWholeDiskXfsWithFiveGroups",
     {at(50, 25, oldExt4), at(0, 200, xfs + " -d agcount=5"), zeroed(0, 1), emptyTable},
     "50+25",
     "dos",
     Sectors{},
     false},
    {"AnOlderFatWithAFileFromTheFutureAndASwapAreaUnderAWholeDiskExt4",
     {at(40, 50, fat32 + " --invariant -n 2015"), fileInFat(40, 4000000000), at(90, 8, swap), at(0, 200, ext4),
      reservedAtStart},
     "40+50 90+8",
     "gpt 1:0+16",
     Sectors{},
     false},
    {"AnOlderExFatUnderAWholeDiskExt4",
     {at(40, 60, exFat), fileInExFat(40 * MiB), at(0, 200, laterExt4), table("label: gpt")},
     "40+60",
     "gpt",
     Sectors{},
     false},
    {"AFatWithOldFilesBesideANewNtfsAfterAWholeDiskExt4",
     {at(0, 200, ext4), table("label: gpt"), at(40, 50, fat32), fileInFat(40, 400000000), at(90, 100, ntfs)},
     "40+50 90+100",
     "gpt 1:40+50 2:90+100",
     std::nullopt},
    {"AFatOfACameraWithoutAClockUnderAWholeDiskExt4",
     {at(40, 50, fat32), fileInFat(40, 315532800), at(0, 200, ext4), table("label: gpt")},
     "40+50",
     "gpt 1:40+50",
     std::nullopt},
    {"NewerOnesBesideAnOlderOneUnderAWholeDiskXfs",
     {at(90, 50, oldExt4), at(0, 200, xfs), zeroed(0, 1), emptyTable, at(1, 40, exFat), at(41, 49, ext4)},
     "1+40 41+49 90+50",
     "dos 1:1+40 2:41+49",
     Sectors{0},
     false},
    {"ANewerOneInAnOlderOneUnderAWholeDiskXfs",
     {at(40, 100, oldExt4), at(0, 200, xfs), zeroed(0, 1), emptyTable, at(100, 20, ext4)},
     "40+100 100+20",
     "dos",
     Sectors{},
     false},
    {"AnImageOfAnOlderExt4OverAWholeDiskXfs",
     {at(40, 60, oldExt4), at(0, 200, xfs), zeroed(0, 1), emptyTable, fileAt(60, 8, 40 * MiB)},
     "40+60",
     "dos 1:40+60"},
    {"PartitionsThatCameAfterAWholeDiskExt4",
     {at(0, 200, oldExt4), table("label: gpt"), at(20, 60, ntfs), at(80, 40, fat32), at(140, 20, ext4)},
     "20+60 80+40 140+20",
     "gpt 1:20+60 2:80+40 3:140+20",
     std::nullopt},
    // Its bytes would be those of folders from the future.
    {"OneBehindAFileOverTheFoldersOfAWholeDiskExt4",
     {at(0, 200, oldExt4), shell("yes oOoo | tr -d '\\n' | dd of=$disk bs=64K seek=1 count=3 iflag=fullblock conv=notrunc"),
      table("label: dos\\n63,100000\\n80M,20M"), at(80, 20, ext4), deleted("2")},
     "80+20",
     "dos 1:0+49 2:80+20"},
    {"AnNtfsBetweenAWholeDiskExt4AndALuks",
     {at(0, 200, "E2FSPROGS_FAKE_TIME=1300000000 " + ext4), table("label: gpt"), at(16, 180, ntfs), at(1, 9, fat16),
      at(10, 186, luks)},
     "1+9 16+180 LUKS:10+6",
     "gpt 1:1+9",
     std::nullopt,
     false},

    // After a volume that had the whole disk and has left its boot record under the table.
    {"OnesThatBeganInTheTablesOfAWholeDiskFat",
     {at(0, 200, fat32), fileInFat(0, 1700000000), table("label: dos\\n1M,80M\\n81M,100M"), at(1, 80, ext4),
      at(81, 100, ext4), deleted("2 1")},
     "1+80 81+100",
     "dos 1:1+80 2:81+100"},
    {"OnesThatBeganWithTheTableOfAWholeDiskExFat",
     {at(0, 200, exFat), fileInExFat(0), table("label: dos\\n1M,80M\\n81M,100M"), at(1, 80, ext4), at(81, 100, ext4),
      deleted("2 1")},
     "1+80 81+100",
     "dos 1:1+80 2:81+100"},

    // Inside volumes of our own kinds that no search finds.
    {"FilesOfAWholeDiskExt4WithASignedFirstSector",
     {at(0, 200, ext4), at(100, 8, swap), at(120, 8, fat16), emptyTable},
     "100+8(in Ext4) 120+8(in Ext4) Ext4:0+200(from disk's start)",
     "dos",
     Sectors{},
     false},
    // Windows has the file table far from the start. Counted from the boot record's copy, it lies behind the disk.
    {"TheLastNtfsOfADisk",
     {emptyTable, at(1, 198, ntfs + " -p 2048 -H 255 -S 63"),
      shell("printf '\\0\\300' | dd of=$disk bs=1 seek=$(((199 << 20) - 512 + 48)) conv=notrunc")},
     "1+198",
     "dos 1:1+198"},
    {"AnOlderExt4InAnNtfsThatIsCutOffInFrontOfItsFileTables",
     {at(150, 20, oldExt4), shell("truncate -s 400M $disk"), at(101, 250, ntfs + " -p 206848 -H 255 -S 63"),
      shell("printf '\\0\\300' | dd of=$disk bs=1 seek=$(((101 << 20) + 48)) conv=notrunc; truncate -s 200M $disk")},
     "150+20(in NTFS) NTFS:101+99(past disk's end)",
     "",
     Sectors{},
     false},
    {"TheSameInALogicalOneOfAnOlderWindows",
     {at(150, 20, oldExt4), shell("truncate -s 400M $disk"), table("label: dos\\n100M,,5\\n101M,250M,7"), deleted("5"),
      at(101, 250, ntfs + " -p 2048 -H 255 -S 63"),
      shell("printf '\\0\\300' | dd of=$disk bs=1 seek=$(((101 << 20) + 48)) conv=notrunc; truncate -s 200M $disk")},
     "150+20(in NTFS) NTFS:101+99(past disk's end)",
     "dos",
     Sectors{},
     false},
    {"AFileOfAWholeDiskExt4ThatIsCutOff",
     {at(0, 300, ext4), shell("truncate -s 200M $disk"), at(100, 8, swap)},
     "100+8(in Ext4) Ext4:0+200(from disk's start)",
     "",
     Sectors{},
     false},
    {"AGptDiskThatWasCopiedToASmallerOne",
     {shell("truncate -s 300M $disk"), table("label: gpt\\n1M,20M\\n21M,200M"), at(1, 20, ext4), at(21, 200, ext4),
      shell("truncate -s 200M $disk")},
     "1+20 Ext4:21+179(past disk's end)",
     "gpt 1:1+20 2:21+179",
     Sectors{0, 1, 2, MiB - 33, MiB - 1}},
    {"TheSameOneWithoutItsFirstSectors",
     {shell("truncate -s 300M $disk"), table("label: gpt\\n1M,20M\\n21M,200M"), at(1, 20, ext4), at(21, 200, ext4),
      shell("truncate -s 200M $disk"), cutGpt, zeroed(0, 34)},
     "1+20 Ext4:21+179(past disk's end)",
     "gpt 1:1+20 2:21+179",
     Sectors{0, 1, 2}},
    {"OneWithoutRoomInFront",
     {shell("truncate -s 300M $disk"),
      table("label: gpt\\nfirst-lba: 34\\nstart=34,size=32000,type=E3C9E316-0B5C-4DB8-817D-F92DF00215AE\\n"
            "16M,5M\\n21M,200M"),
      at(16, 5, ext4), at(21, 200, ext4), shell("truncate -s 200M $disk")},
     "16+5 Ext4:21+179(past disk's end)",
     "gpt 1:0+16 2:16+5 3:21+179",
     Sectors{0, 1, 2, 16 * MiB - 33, 16 * MiB - 1}},
    {"AStaleCopyInFrontThatSectorZeroMayStillMean",
     {shell("truncate -s 300M $disk"), table("label: gpt\\n1M,20M\\n21M,200M"), shell("truncate -s 200M $disk"), cutGpt,
      zeroed(1, 33), at(1, 60, ext4), at(61, 10, swap)},
     "1+60 61+10",
     "gpt 1:1+60 2:61+10",
     std::nullopt},
    {"AFileInAVolumeThatASmallerDiskCutsOff",
     {at(1, 20, ext4), at(21, 200, ext4), shell("truncate -s 200M $disk"), at(100, 10, ntfs)},
     "1+20 100+10(in Ext4) Ext4:21+179(past disk's end)",
     "dos 1:1+20"},
    {"AFileBehindAnEntryThatWasMadeAnewAndTooShort",
     {at(1, 100, ext4), at(60, 10, ntfs), at(101, 20, ext4), table("label: dos\\n1M,40M")},
     "1+100(over 1) 60+10(in find) 101+20",
     "dos 1:1+40 2:101+20"},
    {"PartitionsThatCameAfterAVolumeWhichReachesIntoAnotherOne",
     {at(20, 100, oldExt4), table("label: dos\\n100M,50M"), at(30, 20, ext4), at(50, 50, ext4), at(100, 50, ext4)},
     "20+100(over 1) 30+20 50+50",
     "dos 1:100+50 2:30+20 3:50+50"},
    {"PartitionsThatCameAfterASwapAreaWhichReachesIntoAnotherOne",
     {at(20, 100, swap), table("label: dos\\n100M,50M"), at(30, 20, ext4), at(50, 50, exFat), at(100, 50, ext4)},
     "20+100(over 1) 30+20 50+50",
     "dos 1:100+50 2:30+20 3:50+50"},
    {"OnesWithoutATimeBesideThoseThatCameAfterSuchAVolume",
     {at(20, 100, oldExt4), table("label: dos\\n80M,50M"), at(30, 20, ext4), at(50, 20, exFat), at(70, 10, swap),
      at(80, 50, ext4)},
     "20+100(over 1) 30+20 50+20 70+10",
     "dos 1:80+50 2:30+20 3:50+20 4:70+10"},
    {"APartitionInAnOlderOneInAnExFatThatReachesIntoAnotherOne",
     {at(10, 140, exFat), at(30, 80, oldExt4), at(50, 30, ext4), table("label: dos\\n120M,50M"), at(120, 50, ext4),
      at(171, 20, ext4)},
     "10+140(over 1) 30+80 50+30 171+20",
     "dos 1:120+50 2:171+20",
     Sectors{0},
     false},
    {"APartitionInAnOlderOneThatBeganInAnXfs",
     {emptyTable, at(5, 20, xfs), at(20, 80, oldExt4), fileAt(45, 20, 20 * MiB),
      shell("printf 'sif swap block[1] 7680\\nsetb 7680\\n' | debugfs -w -f - \"$disk?offset=$((20 << 20))\""),
      lastUsed(20, 1500000000), at(50, 30, ext4), at(130, 20, ext4)},
     "20+80(in XFS) 50+30 130+20 XFS:5+20",
     "dos 1:130+20",
     Sectors{0},
     false},
    {"AnImageInFrontOfAPartitionThatTookTheEndOfItsVolume",
     {at(1, 120, oldExt4), fileAt(80, 20, MiB), lastUsed(1, 1500000000), at(80, 20, ext4),
      table("label: dos\\n100M,50M"), at(100, 50, ext4)},
     "1+120(over 1) 80+20(in find)",
     "dos 1:100+50",
     Sectors{},
     false},
    {"APartitionThatWasFormattedOverALongerBtrfs",
     {at(1, 199, btrfs), at(1, 40, ntfs), table("label: dos\\n1M,40M"), at(41, 50, ext4), at(100, 20, ext4)},
     "41+50 100+20",
     "dos 1:1+40 2:41+50 3:100+20"},
    {"LostPartitionsOverALongerBtrfs",
     {emptyTable, at(1, 199, btrfs), at(1, 40, ntfs + " -p 2048 -H 255 -S 63"), at(41, 50, ext4), at(100, 20, ext4)},
     "1+40 41+50 100+20",
     "dos 1:1+40 2:41+50 3:100+20"},
    {"ALogicalVolumeOfAnLvmThatFollowsAPartitionOverALongerBtrfs",
     {emptyTable, at(1, 62, btrfs), at(80, 40, xfs), at(1, 60, ntfs + " -p 2048 -H 255 -S 63"),
      lvmLabel(61 * MiB, 40 * MiB), at(62, 8, ext4)},
     "1+60 61+40(in XFS) 62+8(in find) XFS:80+40",
     "dos 1:1+60"},
    {"ALostPartitionOverALongerBtrfsWithAFileBehindIt",
     {emptyTable, at(1, 199, btrfs), at(1, 40, ntfs + " -p 2048 -H 255 -S 63"), at(100, 20, ext4)},
     "1+40 100+20(in Btrfs) Btrfs:41+159",
     "dos 1:1+40"},
    {"LostPartitionsOverAnOldRaid",
     {emptyTable, raidMember(30 * MiB, 60 * MiB, "1.2", 9), at(31, 59, oldExt4),
      at(1, 50, ntfs + " -p 2048 -H 255 -S 63"), at(51, 80, ext4)},
     "1+50 31+59(in Linux RAID) 51+80",
     "dos 1:1+50 2:51+80"},
    {"LostPartitionsOverAnXfsThatWasNoLongerInUse",
     {emptyTable, at(20, 60, xfs), unusedXfs(20), at(1, 40, ntfs + " -p 2048 -H 255 -S 63"), at(41, 50, ext4)},
     "1+40 41+50",
     "dos 1:1+40 2:41+50"},
    {"LostPartitionsThatTookThePlaceOfAnXfsOnTheDayOfItsLastUse",
     {emptyTable, at(20, 60, xfs), unusedXfs(20), at(1, 40, oldExt4), at(41, 50, oldExt4),
      lastUsed(1, std::time(nullptr)), lastUsed(41, std::time(nullptr))},
     "1+40 41+50",
     "dos 1:1+40 2:41+50"},
    {"AnOldPartitionOverTwoFatsWithPhotos",
     {emptyTable, at(1, 100, fat32), at(101, 98, fat32),
      shell("echo > $disk.f; mcopy -i $disk@@1M $disk.f ::f; mcopy -i $disk@@101M $disk.f ::f; rm $disk.f"),
      at(17, 182, oldExt4)},
     "1+100 17+182 101+98",
     "dos",
     Sectors{},
     false},
    {"PartitionsOfANewSystemOverTheExt4AndSwapPartitionOfAnOldOne",
     {emptyTable, at(60, 80, oldExt4), at(140, 60, swap), at(1, 99, ntfs + " -p 2048 -H 255 -S 63"), at(100, 50, ext4),
      at(150, 49, ntfs + " -p 307200 -H 255 -S 63")},
     "1+99 60+80(in find) 100+50 140+60(in find) 150+49",
     "dos 1:1+99 2:100+50 3:150+49"},
    {"PartitionsOfANewSystemOverTheLvmOfAnOldOne",
     {emptyTable, lvmLabel(62 * MiB, 137 * MiB), lvmVolume(62 * MiB, 0, 130), at(63, 130, oldExt4),
      at(1, 99, ntfs + " -p 2048 -H 255 -S 63"), at(101, 98, ext4)},
     "1+99 62+137(in find) 63+130(in find) 101+98",
     "dos 1:1+99 2:101+98"},
    {"PartitionsOfANewSystemWithABtrfsOverTheExt4OfAnOldOne",
     {emptyTable, at(30, 150, oldExt4), at(1, 49, ext4), at(50, 20, ext4), at(70, 129, btrfs)},
     "1+49 30+150(in Btrfs) 50+20 Btrfs:70+129",
     "dos 1:1+49 2:50+20"},
    {"PartitionsOfANewSystemWithAnXfsInItsLvmOverTheExt4OfAnOldOne",
     {emptyTable, at(20, 110, oldExt4), at(1, 29, ext4), at(30, 20, xfs), lvmLabel(50 * MiB, 149 * MiB),
      lvmVolume(50 * MiB, 0, 140, 1500000000), at(51, 140, xfs)},
     "1+29 20+110(in XFS) 50+149 XFS:30+20 XFS:51+140",
     "dos 1:1+29 2:50+149"},
    {"OneOfThemThatLooksLikeAVolumeOfTheOldLvm",
     {emptyTable, lvmLabel(60 * MiB, 139 * MiB), lvmVolume(60 * MiB, 0, 130), at(61, 130, oldExt4),
      at(1, 99, ntfs + " -p 2048 -H 255 -S 63"), at(101, 98, ext4)},
     "1+99 60+139 61+130(in find) 101+98(in find)",
     "dos",
     Sectors{},
     false},
    {"AnOldPartitionThatWasCopiedToTheEndOfADeletedNtfsInFrontOfTheNextOne",
     {emptyTable, at(1, 120, ntfs), at(121, 60, ext4), zeroed(80 * MiB, 41 * MiB), at(80, 41, oldExt4)},
     "1+120 80+41 121+60",
     "dos 1:1+120 2:121+60",
     Sectors{0, MiB},
     false},
    {"ALivingLvmOfAnOldGroupBehindTheHeadOfADeletedPartition",
     {emptyTable, at(1, 198, "E2FSPROGS_FAKE_TIME=1500000000 " + ext4), lvmLabel(60 * MiB, 139 * MiB),
      lvmVolume(60 * MiB, 0, 130), at(61, 130, ext4)},
     "1+198 60+139 61+130(in find)",
     "dos 1:1+198",
     Sectors{0},
     false},
    {"ACopyOfAnOldPartitionOverTwoNewerOnesThatWereDeleted",
     {emptyTable, at(1, 100, oldExt4),
      shell("yes | head -c 80M > $disk.f; debugfs -w -R \"write $disk.f file\" \"$disk?offset=1048576\"; rm $disk.f"),
      at(101, 98, ext4), at(51, 148, oldExt4)},
     "1+100 51+148 101+98",
     "dos",
     Sectors{},
     false},
    {"ARarelyUsedPartitionBehindTheHeadOfAnOldSwapArea",
     {emptyTable, at(140, 59, swap), at(1, 139, ext4), at(141, 58, oldExt4)},
     "1+139 140+59 141+58",
     "dos 1:1+139 2:140+59",
     Sectors{0},
     false},
    {"ASwapAreaOfANewSystemInFrontOfAnOldPartitionThatWasKept",
     {emptyTable, at(121, 60, oldExt4), at(21, 100, "E2FSPROGS_FAKE_TIME=1600000000 " + ext4), at(101, 20, swap)},
     "21+100 101+20 121+60",
     "dos 1:21+100 2:121+60",
     Sectors{0},
     false},
    {"AnOldPartitionThatWasCopiedIntoTheFreeEndOfADeletedExt4",
     {emptyTable, at(1, 120, ext4), zeroed(80 * MiB, 100 * MiB), at(80, 100, oldExt4)},
     "1+120 80+100",
     "dos",
     Sectors{},
     false},
    {"ACopyOfAnOldPartitionBehindAReservedOneThatLiesOverTheHeadOfANewerOne",
     {at(1, 150, ntfs), table("label: gpt\\n1M,16M,E3C9E316-0B5C-4DB8-817D-F92DF00215AE\\n17M,100M"),
      at(17, 100, oldExt4), deleted("2")},
     "1+150(over 1) 17+100",
     "gpt 1:1+16 2:17+100",
     std::nullopt},
    {"AnImageInPiecesThatIsYoungerThanAllThatThePartitionsTell",
     {emptyTable, at(1, 120, oldExt4), fileAt(80, 20, MiB), lastUsed(1, 1400000000), at(121, 70, oldExt4),
      at(80, 119, ext4)},
     "1+120 80+119 121+70",
     "dos",
     Sectors{},
     false},
    {"ABackupOfAnOldPartitionThatWasRestoredOverANewerSystem",
     {emptyTable, at(31, 69, ntfs + " -p 63488 -H 255 -S 63"), at(100, 99, ext4), at(1, 59, ext4), at(60, 139, oldExt4)},
     "1+59 31+69 60+139 100+99",
     "dos",
     Sectors{},
     false},
    {"ABackupOfAnOldPartitionThatWasRestoredOverANewerLvm",
     {emptyTable, lvmLabel(20 * MiB, 179 * MiB), lvmVolume(20 * MiB, 0, 170, 1500000000),
      at(21, 170, "E2FSPROGS_FAKE_TIME=1500000000 " + ext4), at(1, 79, ext4), at(80, 60, oldExt4)},
     "1+79 20+179 21+170(in find) 80+60(in find)",
     "dos",
     Sectors{},
     false},
    {"AnLvmBehindAnXfsThatBothLieOverAnOlderLvm",
     {emptyTable, lvmLabel(31 * MiB, 168 * MiB), lvmVolume(31 * MiB, 0, 160), at(32, 160, oldExt4), at(1, 20, ext4),
      at(21, 30, xfs), lvmLabel(51 * MiB, 148 * MiB), lvmVolume(51 * MiB, 0, 140, 1600000000), at(52, 140, xfs)},
     "1+20 31+168(in XFS) 32+160(in XFS) 51+148 XFS:21+30 XFS:52+140",
     "dos 1:1+20 2:51+148"},
    // Somebody had brought them back by mistake, and the desktop mounted them.
    {"OldPartitionsUnderAnXfsThatWereMountedSince",
     {emptyTable, at(50, 70, oldExt4), at(120, 79, oldExt4), at(1, 59, ext4), at(60, 139, xfs), unusedXfs(60),
      xfsInUse(60 * MiB, 1600000000), lastUsed(50, std::time(nullptr)), lastUsed(120, std::time(nullptr))},
     "1+59 50+70(in XFS) 120+79(in XFS) XFS:60+139",
     "dos 1:1+59"},
    {"OldPartitionsUnderAnExtBehindALuksThatWereMountedSince",
     {emptyTable, at(50, 70, oldExt4), at(120, 79, oldExt4), at(1, 59, luks),
      at(60, 139, "E2FSPROGS_FAKE_TIME=1600000000 " + ext4), lastUsed(50, std::time(nullptr)),
      lastUsed(120, std::time(nullptr))},
     "50+70 60+139 120+79 LUKS:1+49",
     "dos",
     Sectors{},
     false},
    {"OneOverTheEndOfAnOlderVolumeThatBeganInAnXfs",
     {emptyTable, at(5, 20, xfs), at(20, 80, oldExt4), at(90, 40, ext4), at(130, 20, ext4)},
     "20+80(in XFS) 90+40 130+20 XFS:5+20",
     "dos 1:90+40 2:130+20"},
    {"ASwapPartitionBehindAnXfsWhereAnOlderVolumeWas",
     {emptyTable, at(90, 109, oldExt4), at(20, 100, xfs), at(120, 79, swap)},
     "90+109(in XFS) 120+79 XFS:20+100",
     "dos 1:120+79"},
    {"APartitionOverTheEndOfAnXfsThatWasNoLongerInUse",
     {emptyTable, at(20, 60, xfs), unusedXfs(20), at(60, 60, ntfs), at(130, 20, ext4)},
     "60+60 130+20 XFS:20+60",
     "dos 1:130+20",
     Sectors{0},
     false},
    {"APartitionUnderTheEndOfAnXfsThatGrew",
     {emptyTable, at(60, 60, ntfs), at(20, 60, xfs), unusedXfs(20), xfsInUse(20 * MiB, std::time(nullptr)),
      at(130, 20, ext4)},
     "60+60(in XFS) 130+20 XFS:20+60",
     "dos 1:130+20"},
    {"ALonePartitionOverAnXfsThatWasNoLongerInUse",
     {emptyTable, at(20, 60, xfs), unusedXfs(20), at(1, 40, ntfs + " -p 2048 -H 255 -S 63")},
     "1+40(in XFS) XFS:20+60",
     "dos",
     Sectors{},
     false},
    {"LostPartitionsUnderAnXfsWhoseClockWasNeverSet",
     {emptyTable, at(20, 60, xfs), unusedXfs(20, in1970), at(1, 40, ntfs + " -p 2048 -H 255 -S 63"), at(41, 50, ext4)},
     "1+40(in XFS) 41+50(in XFS) XFS:20+60",
     "dos",
     Sectors{},
     false},
    {"LostPartitionsOverAnOlderVolumeThatIsCutOff",
     {shell("truncate -s 400M $disk"), at(60, 300, oldExt4), shell("truncate -s 200M $disk"), emptyTable,
      at(1, 100, ntfs + " -p 2048 -H 255 -S 63"), at(101, 50, ext4)},
     "1+100 101+50",
     "dos 1:1+100 2:101+50"},
    {"RemainsUnderARaidThatWasInUseSince",
     {emptyTable, at(1, 50, ntfs + " -p 2048 -H 255 -S 63"), at(51, 80, ext4), raidMember(30 * MiB, 60 * MiB, "1.2"),
      at(31, 10, exFat)},
     "1+50(in Linux RAID) 31+10(in Linux RAID) 51+80(in Linux RAID) Linux RAID:30+60",
     "dos",
     Sectors{},
     false},
    {"RemainsThatBeganWhereANewerRaidDoesWhichLeavesTheFirstSectors",
     {emptyTable, at(1, 120, ntfs + " -p 2048 -H 255 -S 63"), copied(MiB, 199 * MiB, 8),
      raidMember(MiB, 60 * MiB, "1.2"), copied(199 * MiB, MiB, 8), at(2, 59, ext4), zeroed(199 * MiB, 8)},
     "1+120(in Linux RAID) 2+59(in Linux RAID) Linux RAID:1+60",
     "dos",
     Sectors{},
     false},
    {"ADiskOfAServerThatBecameOnePartition",
     {emptyTable, raidMember(MiB, 20 * MiB, "0.90", 9), raidMember(30 * MiB, 100 * MiB, "1.2", 9), at(31, 99, oldExt4),
      at(1, 199, exFat), fileInExFat(MiB)},
     "1+199 31+99(in Linux RAID) Linux RAID:30+100",
     "dos 1:1+199"},
    {"PartitionsOfADiskThatWasHalfAMirror",
     {raidMember(0, diskSectors, "1.2", 9), table("label: dos\\n1M,40M"), at(1, 40, ext4), at(41, 30, exFat),
      at(80, 20, ntfs + " -p 163840 -H 255 -S 63"), at(120, 20, oldExt4), at(150, 10, fat16)},
     "41+30 80+20 120+20(in Linux RAID) 150+10(in Linux RAID)",
     "dos 1:1+40 2:41+30 3:80+20"},
    {"TheSameWhereOneLiesOverWhatTheMirrorHeld",
     {raidMember(0, diskSectors, "1.2"), emptyTable, volume(63, 40 * MiB - 63, exFat), at(40, 20, fat16),
      at(70, 20, fat16)},
     "0+40 40+20 70+20(in Linux RAID)",
     "dos 1:0+40 2:40+20",
     std::nullopt},
    {"AFatOverHalfAMirrorWithItsSuperblock",
     {emptyTable, at(1, 19, ext4), raidMember(20 * MiB, 60 * MiB, "1.0"), at(20, 60, fat32), at(80, 20, ext4)},
     "1+19 20+60 80+20",
     "dos 1:1+19 2:20+60 3:80+20",
     std::nullopt},
    {"ADiskWithAPartitionOverTheSuperblockOfAMirror",
     {raidMember(0, diskSectors, "0.90"), table("label: dos\\n100M,100M"), at(100, 100, exFat), at(60, 40, ext4)},
     "60+40",
     "dos 1:100+100 2:60+40"},
    {"ADiskWithoutATableThatWasHalfAMirror",
     {raidMember(0, diskSectors, "1.2", 9), at(1, 40, ext4), at(41, 50, ext4)},
     "1+40 41+50",
     "dos 1:1+40 2:41+50"},
    {"AnLvmOnADiskThatWasHalfAMirror",
     {raidMember(0, diskSectors, "1.2", 9), emptyTable, lvmLabel(MiB, 60 * MiB), at(2, 28, ext4), at(30, 20, swap)},
     "1+60 2+28(in find) 30+20(in find)",
     "dos 1:1+60"},
    {"PartitionsOfADiskThatIsHalfAMirror",
     {raidMember(0, diskSectors, "1.0"), table("label: dos\\n1M,40M"), at(1, 40, ext4), at(41, 30, ext4)},
     "41+30(in Linux RAID) Linux RAID:0+200",
     "dos 1:1+40",
     Sectors{},
     false},
    {"AReservedPartitionOfAMistakenGptOverTheStartOfALostOneThatMayBeOlderThanOthers",
     {at(1, 99, ntfs), at(20, 60, ntfs), at(100, 60, ntfs), reservedAtStart},
     "1+99(over 1) 20+60 100+60",
     "gpt 1:0+16 2:20+60 3:100+60",
     std::nullopt},
    {"AReservedPartitionOverTheStartOfALostOneThatWasCopied",
     {at(1, 60, ntfs), copied(MiB, 100 * MiB, 60 * MiB), reservedAtStart},
     "1+60(over 1) 100+60",
     "gpt 1:0+16 2:100+60",
     std::nullopt},
    {"AReservedPartitionOverTheStartOfAnOlderOneWhoseCopyIsOverwritten",
     {at(1, 150, ntfs), copied(MiB, 49 * MiB, 150 * MiB), zeroed(49 * MiB + 8, 2 * MiB), at(60, 20, ntfs),
      volume(80 * MiB + 40, 10 * MiB, fat16), reservedAtStart},
     "1+150(over 1) 49+150(overwritten) 60+20 80+10(in find)",
     "gpt 1:0+16 2:60+20",
     std::nullopt},
    {"AReservedPartitionOverWhatTheDiskHeldBeforeTheLostOnes",
     {at(1, 199, ntfs), at(16, 34, fat32), at(50, 140, ntfs), reservedAtStart},
     "16+34 50+140",
     "gpt 1:0+16 2:16+34 3:50+140",
     std::nullopt},
    {"ALongReservedPartitionOverTheLoaderAndTheStartOfWindows",
     {at(1, 40, fat32), at(57, 100, ntfs), at(157, 20, ntfs),
      table("label: gpt\\nfirst-lba: 34\\nstart=34,size=262144,type=E3C9E316-0B5C-4DB8-817D-F92DF00215AE")},
     "1+40(over 1) 57+100(over 1) 157+20",
     "gpt 1:0+128 2:157+20",
     std::nullopt},
    {"AReservedPartitionOverARootBehindALoadersPartition",
     {at(2, 60, ext4), at(62, 60, ext4), reservedAtStart},
     "2+60(over 1) 62+60",
     "gpt 1:0+16 2:62+60",
     std::nullopt},
    {"AReservedPartitionOverTheStartOfAnNtfsThatReachesTheDisksEnd",
     {at(1, 199, ntfs), reservedAtStart},
     "1+199(over e)",
     "gpt 1:0+16",
     Sectors{},
     false},
    {"AReservedPartitionOverTheStartOfAnNtfsOverAnOlderExt4",
     {at(60, 90, oldExt4), at(1, 198, ntfs), reservedAtStart},
     "1+198(over 1) 60+90",
     "gpt 1:0+16",
     Sectors{},
     false},
    {"AReservedPartitionOverTheStartOfALuksOverAnOlderNtfs",
     {at(25, 174, ntfs), at(1, 198, luks), reservedAtStart},
     "25+174 LUKS:1+24",
     "gpt 1:0+16",
     Sectors{},
     false},
    {"AReservedPartitionOverTheStartOfABtrfsOverAnOlderNtfs",
     {at(25, 174, ntfs), at(1, 198, btrfs), reservedAtStart},
     "25+174(in Btrfs) Btrfs:1+198",
     "gpt 1:0+16",
     Sectors{},
     false},
    {"AReservedPartitionOverTheStartOfAnLvm",
     {lvmLabel(MiB, 198 * MiB), at(2, 28, ext4), at(30, 60, ext4), at(90, 60, ext4), reservedAtStart},
     "1+198(over 1) 30+60(in LVM) 90+60(in LVM)",
     "gpt 1:0+16",
     Sectors{},
     false},
    {"PartitionsBehindAReservedOneOverTheStartOfAnOldLuks",
     {at(1, 198, luks), reservedAtStart, at(16, 9, fat16), at(25, 100, ntfs + " -p 51200 -H 255 -S 63")},
     "16+9 25+100",
     "gpt 1:0+16 2:16+9 3:25+100",
     std::nullopt},
    {"AReservedPartitionOverWhatTheDiskHeldBeforeAnXfs",
     {at(1, 150, ntfs), at(16, 60, xfs), reservedAtStart},
     "XFS:16+60",
     "gpt 1:0+16",
     Sectors{}},
    {"APartitionAtAnUnusualPlaceBehindASmallXfs",
     {emptyTable, at(1, 40, xfs), volume(41 * MiB + 40, 20 * MiB, ext4)},
     "41+20 XFS:1+40",
     "dos 1:41+20"},
    {"CylindersOf240HeadsBehindAPartitionThatIsGone",
     {emptyTable, volume(63, 45297, ext4), volume(90720, 45360, ext4), volume(136080, 45360, ext4)},
     "0+24 44+22(unusual) 66+22",
     "dos 1:0+24 2:66+22"},
    {"APartitionAtAnUnusualPlaceWhereAnOlderOneEndsToo",
     {emptyTable, volume(5 * MiB + 40, 36 * MiB, ntfs), at(21, 20, ext4), volume(41 * MiB + 80, 20 * MiB, ext4)},
     "5+36(unusual) 21+20(in find) 41+20",
     "dos 1:41+20"},
    {"AReservedPartitionOverASwapAreaWithAFileBehindIt",
     {at(1, 99, swap), volume(17 * MiB + 40, 10 * MiB, fat16), reservedAtStart},
     "17+10(unusual)",
     "gpt 1:0+16",
     Sectors{},
     false},
    {"ASwapFileInAnOlderSwapAreaThatNoGptHasRoomFor",
     {at(100, 100, swap), at(150, 8, swap), table("label: gpt")},
     "100+100(over e) 150+8(unusual)",
     "gpt",
     Sectors{},
     false},
    {"ASwapFileInASwapAreaThatBeganInABitLocker",
     {table("label: gpt"), bitLocker(MiB, 40 * MiB), at(20, 130, swap), at(100, 8, swap), at(170, 20, ext4)},
     "20+130(in BitLocker) 100+8(unusual) 170+20 BitLocker:1+40",
     "gpt 1:170+20",
     std::nullopt},
    {"AReservedPartitionThatBeginsWithALostOne",
     {at(1, 99, ntfs), at(100, 60, ntfs), table("label: gpt\\n1M,16M,E3C9E316-0B5C-4DB8-817D-F92DF00215AE")},
     "1+99(over 1) 100+60",
     "gpt 1:1+16 2:100+60",
     std::nullopt},
    {"AnEmptyPartitionOverTheHeadOfALongerExt4",
     {at(1, 199, ext4), table("label: dos\\n1M,60M"), at(61, 20, ext4), at(131, 20, ext4)},
     "1+199(over 1) 61+20 131+20",
     "dos 1:1+60 2:61+20 3:131+20"},
    {"ASwapFileBesideADiskImageOfAVolumeThatIsGone",
     {emptyTable, at(1, 20, ext4), guestDisk(100 * MiB, 12 * MiB, {table("label: dos\\n1M,10M"), at(1, 10, ext4)}),
      at(116, 8, swap)},
     "1+20 101+10(in disk image) 116+8(unusual)",
     "dos 1:1+20"},
    {"ASwapFileInAnExt4WithoutItsHead",
     {at(1, 100, ext4 + " -g 4096"), at(50, 8, swap), at(101, 10, swap), zeroed(0, 4 * MiB)},
     "50+8(in damaged ext2/3/4) 101+10 damaged ext2/3/4:1+100",
     "dos 1:101+10"},
    {"ASwapPartitionOverAnOlderExt4",
     {at(1, 100, ext4 + " -g 4096"), zeroed(0, 4 * MiB), at(2, 20, ext4), at(22, 8, swap)},
     "2+20 22+8",
     "dos 1:2+20 2:22+8"},
    {"AnImageInAHeadlessPartitionThatAGptCopyNames",
     {oldGpt, at(8, 8, fat16), at(50, 20, ext4), zeroed(0, 4 * MiB)},
     "8+8(in find) 50+20",
     "gpt 1:1+20 2:50+20 3:150+20",
     std::nullopt},
    {"ASwapFileInTheOnlyEntryOfAGptCopy",
     {table("label: gpt\\n1M,"), at(50, 8, swap), zeroed(0, 4 * MiB)},
     "50+8(in find)",
     "",
     Sectors{},
     false},
    {"AGptForLargerSectors",
     {shell("printf 'g\\nn\\n\\n256\\n+20M\\nw\\n' | fdisk -b 4096 $disk"), at(1, 20, ext4)},
     "1+20(in GPT (4096 B/sector)) GPT (4096 B/sector):0+200",
     "dos 1:0+200",
     Sectors{},
     false},

    {"AnMbrForLargerSectors",
     {shell("printf 'o\\nn\\np\\n1\\n256\\n+20M\\nn\\np\\n2\\n\\n+100M\\nw\\n' | fdisk -b 4096 $disk"), at(1, 20, ext4),
      at(21, 100, exFat), at(60, 10, swap)},
     "21+100(in MBR (4096 B/sector)) 60+10(in MBR (4096 B/sector)) MBR (4096 B/sector):0+200",
     "dos 1:0+3 2:2+13",
     Sectors{},
     false},

    {"AnEmptyPartitionWhoseStartLeadsToAVolumeInLargerSectors",
     {table("label: dos\\n1M,7M"), at(8, 60, ext4), at(80, 20, ext4)},
     "8+60 80+20",
     "dos 1:1+7 2:8+60 3:80+20"},

    {"APieceOfAStripeBesideASimpleVolume",
     {emptyTable, at(1, 60, ext4), at(31, 20, ext4),
      [](DiskImage& disk) {
        using Fdisk::Ldm::PlexFields;
        // Each piece has its kind, the length of its whole volume, and its first sector and length
        // on this disk. Of the striped volume's 60 MiB, only 30 lie here from 1 MiB on, so the
        // ext4 found at its head can't be whole. The other volume has its 20 MiB in one piece at
        // 31 MiB and can come back.
        writeDynamicDatabase(disk, {{PlexFields::striped, 60 * MiB, MiB, 30 * MiB},
                                    {PlexFields::concatenated, 20 * MiB, 31 * MiB, 20 * MiB}});
      }},
     "31+20 dynamic Windows:1+30",
     "dos 1:31+20"},
    {"APieceOfASpannedVolumeThatIsLargerThanTheDisk",
     {shell("truncate -s 400M $disk"), at(1, 300, ext4), shell("truncate -s 200M $disk"), emptyTable, at(31, 20, ext4),
      [](DiskImage& disk) {
        using Fdisk::Ldm::PlexFields;
        // The spanned volume has 300 MiB, of which this disk holds 30. The ext4 of 300 MiB was
        // made while the image was 400 MiB long, so its superblock tells the full length. Only the
        // volume of 20 MiB at 31 MiB lies here as a whole.
        writeDynamicDatabase(disk, {{PlexFields::concatenated, 300 * MiB, MiB, 30 * MiB},
                                    {PlexFields::concatenated, 20 * MiB, 31 * MiB, 20 * MiB}});
      }},
     "31+20 dynamic Windows:1+30",
     "dos 1:31+20"},

    // Older and newer.
    {"AnXfsInTheFreeRoomOfAnOlderExt4",
     {emptyTable, at(1, 199, ext4), at(60, 60, xfs)},
     "1+199 XFS:60+60",
     "dos",
     Sectors{},
     false},
    {"AnExt4OverAnOlderXfs",
     {emptyTable, at(60, 60, xfs), unusedXfs(60), at(1, 199, ext4)},
     "1+199 XFS:60+60",
     "dos 1:1+199"},
    {"ABcacheAndASwapPartitionInTheFreeRoomOfAnOlderExt4",
     {emptyTable, at(1, 199, ext4), at(60, 60, bcache), at(150, 49, swap)},
     "1+199 150+49(in bcache) bcache:60+140",
     "dos",
     Sectors{},
     false},
    {"AnExt4OverAReusedDiskWithALuks",
     {emptyTable, at(140, 60, luks), at(1, 199, ext4)},
     "1+199 LUKS:140+60",
     "dos 1:1+199"},
    {"AnExFatOverAReusedDiskWithABtrfs",
     {emptyTable, at(140, 60, btrfs), at(1, 199, exFat)},
     "1+199 Btrfs:140+60",
     "dos 1:1+199"},
    {"AnNtfsOfWindowsXpUnderALongReservedPartitionInFrontOfALuks",
     {emptyTable, volume(63, 199 * MiB, ntfs + " -p 63 -H 255 -S 63"), at(129, 71, luks)},
     "0+199 LUKS:129+71",
     "dos",
     Sectors{},
     false},
    {"AFullFat32UnderAReservedPartitionInFrontOfALuks",
     {emptyTable, at(1, 199, fat32),
      shell("truncate -s 100M $disk.f; mcopy -i $disk@@1M $disk.f ::file; rm $disk.f"), at(17, 183, luks)},
     "1+199 LUKS:17+183",
     "dos",
     Sectors{},
     false},
    {"AnOlderExt4OverABtrfsBehindAnUnformattedPartition",
     {emptyTable, at(1, 199, oldExt4), at(140, 60, btrfs)},
     "1+199 Btrfs:140+60",
     "dos",
     Sectors{},
     false},
    {"AnOldExt4FromABackupOverABtrfs",
     {emptyTable, at(140, 60, btrfs), at(1, 199, oldExt4), fileAt(60, 20, MiB)},
     "1+199 Btrfs:140+60",
     "dos 1:1+199"},
    {"AnExt4WithABtrfsOverASpareSuperblock",
     {emptyTable, at(1, 199, ext4 + " -g 4096"), at(140, 60, btrfs),
      shell("yes | dd of=$disk bs=1M seek=145 count=1 iflag=fullblock conv=notrunc")},
     "1+199 Btrfs:140+60",
     "dos",
     Sectors{},
     false},
    {"AnExt4WithAFileOverTheKeysOfAnOlderLuks",
     {emptyTable, at(60, 60, luks), at(1, 199, ext4), shell("yes | dd of=$disk bs=1K seek=61540 count=4 iflag=fullblock conv=notrunc")},
     "1+199 LUKS:60+140",
     "dos 1:1+199"},
    {"AnNtfsOverAnOlderBitLocker",
     {emptyTable, bitLocker(110 * MiB, 60 * MiB, 1'400'000'000), at(1, 199, ntfs + " -p 2048 -H 255 -S 63")},
     "1+199 BitLocker:110+60",
     "dos 1:1+199"},
    {"AnXfsThatBeganWhereAnOlderExt4HadADiskImage",
     {emptyTable, at(1, 199, oldExt4),
      shell("yes | head -c 120M > $disk.f; printf '1M,100M\\n' | sfdisk -q $disk.f; E2FSPROGS_FAKE_TIME=1400000000 "
            "debugfs -w -R \"write $disk.f file\" \"$disk?offset=1048576\"; rm $disk.f"),
      at(60, 130, xfs)},
     "1+199 XFS:60+130",
     "dos",
     Sectors{},
     false},
    {"AnXfsInAGrowingDiskImageOfAnExt4ThatToldOfNoUseForLong",
     {emptyTable, at(1, 199, oldExt4),
      shell("(printf 'QFI\\373'; yes | head -c 80M) > $disk.f; E2FSPROGS_FAKE_TIME=1400000000 "
            "debugfs -w -R \"write $disk.f file\" \"$disk?offset=1048576\"; rm $disk.f; truncate -s 100M $disk.x; " + xfs +
            " $disk.x; dd if=$disk.x of=$disk bs=1M count=20 seek=60 conv=notrunc; rm $disk.x"),
      mountedSince(1)},
     "1+199 XFS:60+100",
     "dos 1:1+199"},
    {"ASwapPartitionWithItsImageInAFile",
     {emptyTable, at(1, 60, ext4), fileAt(20, 16, MiB), at(61, 16, swap), copied(61 * MiB, 20 * MiB, 16 * MiB),
      at(77, 100, ext4)},
     "1+60 20+16(in find) 61+16 77+100",
     "dos 1:1+60 2:61+16 3:77+100"},
    {"AVolumeInAGrowingDiskImageInAVolumeOfAnLvm",
     {emptyTable, lvmLabel(MiB, 198 * MiB), at(2, 120, oldExt4),
      shell("(printf 'QFI\\373'; yes | head -c 80M) > $disk.f; E2FSPROGS_FAKE_TIME=1400000000 "
            "debugfs -w -R \"write $disk.f file\" \"$disk?offset=2097152\"; rm $disk.f; truncate -s 130M $disk.x; " + ntfs +
            " -p 2048 -H 255 -S 63 $disk.x; dd if=$disk.x of=$disk bs=1M count=20 seek=60 conv=notrunc; rm $disk.x")},
     "1+198 2+120(in find) 60+130(in find)",
     "dos 1:1+198"},
    {"AnLvmInAGrowingDiskImageOfAnExt4",
     {emptyTable, at(1, 199, ext4),
      shell("(printf 'QFI\\373'; yes | head -c 120M) > $disk.f; "
            "debugfs -w -R \"write $disk.f file\" \"$disk?offset=1048576\"; rm $disk.f"),
      lvmLabel(60 * MiB, 40 * MiB), lvmVolume(60 * MiB, 0, 20)},
     "1+199 60+40(in find)",
     "dos 1:1+199"},
    {"AnXfsInADiskImageOfAnExt4ThatToldOfNoUseForLong",
     {emptyTable, at(1, 199, oldExt4),
      shell("yes | head -c 120M > $disk.f; printf '1M,100M\\n' | sfdisk -q $disk.f; E2FSPROGS_FAKE_TIME=1400000000 "
            "debugfs -w -R \"write $disk.f file\" \"$disk?offset=1048576\"; rm $disk.f"),
      at(60, 40, xfs), mountedSince(1)},
     "1+199 XFS:60+40",
     "dos 1:1+199"},
    {"AnXfsInADiskImageOfAnExt4WithoutAJournalThatWasNotUnmounted",
     {emptyTable, at(1, 199, oldExt4 + " -O ^has_journal"),
      shell("yes | head -c 120M > $disk.f; printf '1M,100M\\n' | sfdisk -q $disk.f; "
            "printf \"write $disk.f file\\nssv state 0\\n\" | E2FSPROGS_FAKE_TIME=1400000000 "
            "debugfs -w -f - \"$disk?offset=1048576\"; rm $disk.f"),
      at(60, 40, xfs)},
     "1+199 XFS:60+40",
     "dos 1:1+199"},
    {"AnXfsWhollyWhereAnOlderExt4HadADiskImage",
     {emptyTable, at(1, 199, oldExt4),
      shell("yes | head -c 120M > $disk.f; printf '1M,100M\\n' | sfdisk -q $disk.f; E2FSPROGS_FAKE_TIME=1400000000 "
            "debugfs -w -R \"write $disk.f file\" \"$disk?offset=1048576\"; rm $disk.f"),
      at(60, 40, xfs)},
     "1+199 XFS:60+40",
     "dos",
     Sectors{},
     false},
    {"ABtrfsWhereAnOlderExt4HadAFile",
     {emptyTable, at(1, 199, ext4), fileAt(60, 20, MiB), at(60, 60, btrfs), at(130, 20, ext4)},
     "1+199 130+20 Btrfs:60+60",
     "dos",
     Sectors{},
     false},
    {"AnOlderXfsInAPartitionOfAGptThatSectorZeroNoLongerNames",
     {table("label: gpt\\n1M,190M"), at(60, 60, xfs), at(1, 190, ext4), zeroed(0, 1)},
     "1+190 XFS:60+60",
     "gpt 1:1+190",
     std::nullopt},
    {"AnXfsOfALaterMbrOverAPartitionOfAGpt",
     {table("label: gpt\\n1M,100M"), at(1, 100, reiserFs), table("label: dos\\n20M,40M"), at(20, 40, xfs), emptyTable},
     "1+100 XFS:20+40",
     "dos",
     Sectors{},
     false},
    {"AnExt4AtTheEndOverABtrfsOfASmallerDisksGpt",
     {guestDisk(0, 100 * MiB, {table("label: gpt\\n1M,20M\\n21M,60M")}), at(1, 20, ext4), at(21, 60, btrfs), zeroed(0, 1),
      emptyTable, at(70, 130, ext4)},
     "1+20 70+130(in Btrfs) Btrfs:21+60",
     "gpt 1:1+20 2:21+60"},
    {"AnExt4AtTheEndThatMayBeOlderThanAnXfsBehindASmallerDisksGpt",
     {guestDisk(0, 100 * MiB, {table("label: gpt\\n1M,20M\\n21M,60M")}), at(1, 20, ext4), zeroed(0, 1),
      at(70, 130, ext4), at(110, 40, xfs)},
     "1+20 70+130 XFS:110+40",
     "gpt 1:1+20 2:21+60",
     Sectors{0},
     false},
    {"ACopyAtTheEndBehindASmallerDisksGpt",
     {guestDisk(0, 100 * MiB, {table("label: gpt\\n1M,20M\\n21M,60M")}), at(1, 20, ext4), at(21, 60, ext4),
      copied(21 * MiB, 140 * MiB, 60 * MiB), zeroed(0, 1)},
     "1+20 21+60(copy) 140+60(copy)",
     "gpt 1:1+20 2:21+60"},
    {"AnExt4AtTheEndThatMayBeOlderThanAnXfsBehindASmallerDisksGptWithoutItsSecondCopy",
     {guestDisk(0, 100 * MiB, {table("label: gpt\\n1M,20M\\n21M,60M")}), at(1, 20, ext4), zeroed(0, 1),
      zeroed(100 * MiB - 33, 33), at(70, 130, ext4), at(110, 40, xfs)},
     "1+20 70+130 XFS:110+40",
     "gpt 1:1+20 2:21+60",
     Sectors{0, 1, MiB - 33, MiB - 1},
     false},
    {"TheSameWithoutRoomForAnother",
     {guestDisk(0, 100 * MiB, {table("label: gpt\\n1M,20M\\n21M,60M")}), at(1, 20, ext4), zeroed(0, 1),
      shell("yes | dd of=$disk bs=512 seek=40 count=2008 iflag=fullblock conv=notrunc"), zeroed(100 * MiB - 33, 33),
      at(70, 130, ext4), at(110, 40, xfs)},
     "1+20 70+130 XFS:110+40",
     "dos 1:1+20",
     Sectors{0},
     false},
    {"AnNtfsAtTheEndBehindOtherKindsOfASmallerDisksGpt",
     {guestDisk(0, 100 * MiB, {table("label: gpt\\n1M,20M\\n21M,20M\\n41M,40M")}), at(1, 20, ext4), at(21, 20, xfs),
      at(41, 40, luks), zeroed(0, 1), at(110, 90, ntfs + " -p 225280 -H 255 -S 63")},
     "1+20 110+90 XFS:21+20 LUKS:41+69",
     "gpt 1:1+20 2:21+20 3:41+40 4:110+90",
     Sectors{0, 1, 2, 100 * MiB - 33, 100 * MiB - 1}},
    {"AnExt4AtTheEndBehindASmallerDisksGptWithoutItsFirstCopy",
     {guestDisk(0, 100 * MiB, {table("label: gpt\\n1M,20M\\n21M,60M")}), at(1, 20, ext4), zeroed(1, 33),
      at(110, 90, ext4)},
     "1+20 110+90",
     "gpt 1:1+20 2:21+60 3:110+90",
     Sectors{0, 1, 2, 100 * MiB - 33, 100 * MiB - 1}},
    {"AnExt4AtTheEndBehindASmallerDisksGptForMorePartitions",
     {guestDisk(0, 100 * MiB, {table("label: gpt\\ntable-length: 256\\n1M,20M")}), at(1, 20, ext4), zeroed(0, 1),
      at(110, 90, ext4)},
     "1+20 110+90",
     "gpt 1:1+20 2:110+90",
     Sectors{0, 1, 2, 100 * MiB - 65, 100 * MiB - 1}},
    {"AnEncryptedVolumeAtTheEndOfADiskThatHasGrown",
     {guestDisk(0, 100 * MiB, {table("label: gpt\\n1M,20M\\n21M,60M")}), at(1, 20, ext4), at(21, 60, luks), zeroed(1, 33)},
     "1+20 LUKS:21+179",
     "gpt 1:1+20 2:21+60",
     Sectors{0, 1, 2, 200 * MiB - 33, 200 * MiB - 1}},
    {"AnEncryptedVolumeOfASmallerDiskOnOneThatHadBeenInUse",
     {shell("head -c 1M /dev/urandom | dd of=$disk bs=1M seek=199 conv=notrunc iflag=fullblock"),
      guestDisk(0, 100 * MiB, {table("label: gpt\\n1M,20M\\n21M,60M")}), at(1, 20, ext4), at(21, 60, luks), zeroed(1, 33)},
     "1+20 LUKS:21+179",
     "gpt 1:1+20 2:21+60",
     Sectors{0, 1, 2}},
    {"AnExt4OverTheSecondCopyOfASmallerDisksGpt",
     {guestDisk(0, 100 * MiB, {table("label: gpt\\n1M,20M\\n21M,60M")}), at(1, 20, ext4), at(21, 60, xfs), zeroed(0, 1),
      at(81, 119, ext4)},
     "1+20 81+119 XFS:21+60",
     "gpt 1:1+20 2:21+60 3:81+119",
     Sectors{0, 1, 2, MiB - 33, MiB - 1}},
    {"AnInstallersImageOverTheStartOfAGptDisk",
     {table("label: gpt\\n1M,20M\\n21M,60M\\n81M,100M"), at(21, 60, ext4), at(81, 100, ext4),
      shell("seq 1000000 > $disk.f; xorriso -as mkisofs -quiet -o $disk.iso $disk.f; dd if=$disk.iso of=$disk conv=notrunc; "
            "rm $disk.iso $disk.f; echo 'label: dos' | sfdisk -q --wipe never $disk")},
     "21+60 81+100 ISO 9660:0+7",
     "gpt 1:1+20 2:21+60 3:81+100",
     Sectors{0, 1, 2, 200 * MiB - 1}},
    {"AnXfsInADiskImageThatWasDeletedFromAFind",
     {emptyTable, at(1, 100, ext4), guestDisk(20 * MiB, 40 * MiB, {table("label: dos\\n1M,32M"), at(1, 32, xfs)})},
     "1+100 XFS:21+32",
     "dos 1:1+100"},
    {"AnXfsInTheFreeRoomOfAnOlderNtfs",
     {emptyTable, at(1, 199, ntfs + " -p 2048 -H 255 -S 63"), at(110, 60, xfs)},
     "1+199 XFS:110+60",
     "dos",
     Sectors{},
     false},
    {"ARaidUpToTheEndOfAnOlderFatThatLeavesItsLastSectorsFree",
     {emptyTable, volume(63, diskSectors - 63, fat32), raidMember(60 * MiB, 140 * MiB, "1.2"),
      at(61, 139, oldExt4)},
     "0+200 61+139(in Linux RAID) Linux RAID:60+140",
     "dos",
     Sectors{},
     false},
    {"AnImageOfAnXfsInPiecesAtTheEndOfAFind",
     {emptyTable, at(1, 60, ext4), fileAt(40, 60, MiB), at(40, 60, xfs), at(61, 60, ext4)},
     "1+60 61+60 XFS:40+21",
     "dos 1:1+60 2:61+60"},
    {"AFindWithoutItsFolders",
     {emptyTable, at(1, 20, ext4), zeroed(MiB + 8, 2 * MiB), at(30, 10, ext4)},
     "1+20(overwritten) 30+10",
     "dos 1:30+10"},
    {"APartitionThatWasMovedUp",
     {emptyTable, at(1, 40, ext4), copied(MiB, 21 * MiB, 40 * MiB)},
     "1+40 21+40",
     "dos",
     Sectors{},
     false},
    {"APartitionThatWasMovedUpAndIsChosen",
     {emptyTable, at(1, 40, exFat), copied(MiB, 21 * MiB, 40 * MiB)},
     "1+40 21+40",
     "dos 1:21+40",
     Sectors{0},
     false,
     {21}},
    {"AnLvmThatWasMovedIntoItsOldVolumes",
     {emptyTable, lvmLabel(MiB, 60 * MiB), at(2, 28, ext4), copied(MiB, 11 * MiB, 60 * MiB)},
     "1+60 2+28(in find) 11+60 12+28(in find)",
     "dos",
     Sectors{},
     false},
    {"AnOldPartitionInAnLvmThatBeganWhereAnXfsHasItsCopy",
     {emptyTable, at(40, 24, fat16), copied(40 * MiB, 90 * MiB, 24 * MiB), at(44, 26, ext4), at(1, 44, xfs),
      lvmLabel(55 * MiB, 45 * MiB)},
     "40+24(in XFS) 44+26(in XFS) 55+45(in find) 90+24(in find) XFS:1+44",
     "dos",
     Sectors{},
     false},
    {"OnesThatWereMovedToUnusualPlaces",
     {emptyTable, at(1, 40, ext4), copied(MiB, 21 * MiB + 40, 40 * MiB), at(110, 20, fat16), fileIn(110),
      copied(110 * MiB, 80 * MiB + 40, 20 * MiB), at(140, 20, ntfs), fileIn(140),
      copied(140 * MiB, 165 * MiB + 40, 20 * MiB)},
     "1+40 21+40 80+20(copy) 110+20(copy) 140+20(copy) 165+20(copy)",
     "dos",
     Sectors{},
     false},
    {"OneAtAnUnusualPlaceInTheRemainsOfAnother",
     {emptyTable, at(1, 30, xfs), at(20, 80, exFat), volume(32 * MiB + 24, 40 * MiB, ext4)},
     "20+80(in XFS) 32+40(in find) XFS:1+30",
     "dos 1:32+40",
     Sectors{0},
     false,
     {32}},
    {"VolumesWithTheSameShortSerialNumber",
     {emptyTable, at(1, 20, fat16 + " -i 12345678"), at(21, 30, fat16 + " -i 12345678"),
      at(51, 20, fat16 + " -i 12345678 -n OTHER")},
     "1+20 21+30 51+20",
     "dos 1:1+20 2:21+30 3:51+20",
     std::nullopt},
    {"NtfsVolumesOfOneSecond",
     {emptyTable, at(1, 20, ntfs), copied(MiB, 30 * MiB, 20 * MiB), fileIn(1), fileIn(30), at(60, 20, exFat),
      copied(60 * MiB, 90 * MiB, 20 * MiB)},
     "1+20 30+20 60+20 90+20",
     "dos 1:1+20 2:30+20 3:60+20 4:90+20",
     std::nullopt},
    {"AnImageOfOneFindInAnother",
     {emptyTable, at(1, 20, ext4), at(60, 80, exFat), copied(MiB, 70 * MiB + 40, 20 * MiB)},
     "1+20 60+80 70+20",
     "dos 1:1+20 2:60+80",
     Sectors{0},
     false},
    {"AnImageOfAFindInAForeignVolume",
     {emptyTable, at(1, 20, ext4), at(60, 80, xfs), copied(MiB, 70 * MiB, 20 * MiB)},
     "1+20 70+20(in XFS) XFS:60+80",
     "dos 1:1+20"},
    {"TheOldPlaceOfAPartitionThatWasMoved",
     {at(1, 20, ext4), copied(MiB, 60 * MiB, 20 * MiB), table("label: dos\\n60M,20M"), at(100, 20, ext4)},
     "1+20(copy) 100+20",
     "dos 1:60+20 2:100+20"},
    {"APartitionWithAnImageInAnXfsThatWasUsedSince",
     {emptyTable, at(1, 40, oldExt4), at(60, 139, xfs), copied(MiB, 150 * MiB, 40 * MiB), lastUsed(150, 1500000000)},
     "1+40 150+40(in XFS) XFS:60+139",
     "dos 1:1+40"},
    {"APartitionWithAnImageInAFileThatWasUsedSince",
     {emptyTable, at(1, 20, oldExt4), at(30, 168, ext4), fileAt(60, 20, 30 * MiB), copied(MiB, 60 * MiB, 20 * MiB),
      lastUsed(60, 1500000000)},
     "1+20 30+168 60+20(in find)",
     "dos 1:1+20 2:30+168"},
    {"TwoFindsOfWhichNeitherHoldsTheOther",
     {emptyTable, at(1, 40, ext4), at(30, 40, exFat), at(80, 10, swap)},
     "1+40 30+40 80+10",
     "dos 1:80+10",
     Sectors{0},
     false},
    {"AFindThatReachesIntoAPartition",
     {at(1, 40, ext4), table("label: dos\\n30M,20M"), at(60, 10, ext4)},
     "1+40(over 1) 60+10",
     "dos 1:30+20 2:60+10"},
    {"NtfsOverReiserFsAndSwapOverExFat",
     {emptyTable, at(1, 40, reiserFs), at(1, 20, ntfs + " -p 2048 -H 255 -S 63"), at(50, 40, exFat),
      shell("truncate -s 10M $disk.s; mkswap $disk.s; "
            "dd if=$disk.s of=$disk skip=2 seek=102402 count=6 conv=notrunc; rm $disk.s")},
     "1+20 50+10",
     "dos 1:1+20 2:50+10"},
    {"ASwapPartitionAtTheEndBehindAnEncryptedOne",
     {emptyTable, at(1, 20, ext4), at(21, 100, luks), at(121, 79, swap)},
     "1+20 121+79 LUKS:21+100",
     "dos 1:1+20 2:121+79"},
    {"APartitionAndASwapAreaOfWhichEitherMayBeNewer",
     {emptyTable, at(100, 20, swap), at(110, 40, ext4)},
     "100+20 110+40",
     "dos",
     Sectors{},
     false},
    {"APartitionInASwapAreaThatBeganInAnEncryptedOne",
     {emptyTable, at(20, 60, swap), bitLocker(MiB, 40 * MiB), at(41, 20, ext4)},
     "20+60(in BitLocker) 41+20 BitLocker:1+40",
     "dos",
     Sectors{},
     false},
    {"LogicalPartitionsInANewerSwapAreaThatBeganInAnOldXfs",
     {sixPartitions, sixVolumes, deleted("7 6 5 4 3 2 1"), at(5, 32, xfs), at(30, 100, swap)},
     "1+9(in XFS) 10+10(in XFS) 20+10(in XFS) 30+100(in XFS) 31+9(in XFS) 41+9 51+9 XFS:5+32",
     "dos",
     Sectors{},
     false},
    {"APartitionInASwapAreaThatHasANeighbourAndBeganInAnOldXfs",
     {emptyTable, at(65, 15, ext4), at(30, 32, xfs), at(5, 40, ext4), at(45, 40, swap)},
     "5+40(in XFS) 45+40(in XFS) 65+15 XFS:30+32",
     "dos",
     Sectors{},
     false},
    {"APartitionInASwapAreaThatMayFollowAnEncryptedOneWhichTellsNoLength",
     {emptyTable, at(60, 20, ext4), at(5, 32, xfs), at(30, 20, exFat), bitLocker(MiB), at(45, 100, swap)},
     "30+20(in XFS) 45+100(in BitLocker) 60+20 BitLocker:1+59 XFS:5+32",
     "dos",
     Sectors{},
     false},
    {"TheSameWhereOnlyAnOldTableTellsALength",
     {table("label: dos\\n9M,,5\\n10M,30M"), at(10, 30, luks), deleted("1"), at(60, 20, ext4), at(35, 100, swap)},
     "35+100(in LUKS) 60+20 LUKS:10+30",
     "dos",
     Sectors{},
     false},
    {"LogicalPartitionsInASwapAreaAtAnUnusualPlace",
     {sixPartitions, sixVolumes, deleted("7 6 5 4 3 2 1"), zeroed(20 * MiB, 64), volume(25 * MiB + 40, 100 * MiB, swap)},
     "1+9 10+10 25+100(unusual) 31+9 41+9 51+9",
     "dos 1:1+9 2:10+10",
     Sectors{0},
     false},
    {"LogicalPartitionsInASwapAreaThatWasMovedThere",
     {sixPartitions, sixVolumes, deleted("7 6 5 4 3 2 1"), at(100, 30, sameSwap), at(30, 30, sameSwap)},
     "1+9 10+10 20+10 30+30(copy) 31+9 41+9 51+9 100+30(copy)",
     "dos 1:1+9 2:10+10 3:20+10",
     Sectors{0},
     false},
    {"APartitionThatCrossesASwapAreaWhichBeganInAnOldEncryptedOne",
     {emptyTable, at(60, 40, exFat), bitLocker(MiB, 40 * MiB), at(25, 45, swap)},
     "25+45(in BitLocker) 60+40 BitLocker:1+40",
     "dos",
     Sectors{},
     false},
    {"APartitionThatCrossesANewerOneWhichBeganInAnOldXfs",
     {table("label: gpt"), at(10, 60, exFat), at(20, 32, xfs), at(40, 60, exFat)},
     "10+60 40+60(in XFS) XFS:20+32",
     "gpt",
     Sectors{},
     false},
    {"APartitionOfALostGptThatCrossesAnOlderOne",
     {table("label: gpt\n10M,60M"), at(20, 32, xfs), at(40, 60, exFat), at(10, 60, exFat), zeroed(0, 1)},
     "10+60 40+60(in XFS) XFS:20+32",
     "gpt 1:10+60",
     std::nullopt},
    {"APartitionOfAnOlderGptThatCrossesANewerOne",
     {table("label: gpt\\n10M,60M"), at(10, 60, exFat), at(20, 32, xfs), at(40, 60, exFat),
      guestDisk(0, 150 * MiB, {table("label: gpt\\n40M,60M")}), zeroed(1, 33), zeroed(150 * MiB - 33, 33)},
     "10+60 40+60(in XFS) XFS:20+32",
     "gpt 1:10+60",
     Sectors{},
     false},
    {"APartitionOverAnOlderOneThatOnlyAHybridMbrNames",
     {table("label: gpt\\n1M,20M\\n31M,50M"), shell("sgdisk -h 2 $disk"), at(31, 50, oldExt4), deleted("2"),
      zeroed(31 * MiB + 8, 2 * MiB), at(21, 80, ntfs)},
     "21+80 31+50(overwritten)",
     "gpt 1:1+20 2:21+80",
     std::nullopt},
    {"PartitionsBehindOthersThatAreShorterThanAHybridMbrSays",
     {table("label: gpt\\n1M,60M\\n61M,40M"), shell("sgdisk -h 1:2 $disk"),
      shell("for n in 1,40M 2,20M; do echo ,${n#*,} | sfdisk -q -N ${n%,*} -w never -W never $disk; done"),
      at(1, 40, btrfs), at(41, 20, ext4), at(61, 20, luks), at(81, 20, ext4)},
     "41+20 81+20",
     "gpt 1:1+40 2:61+20 3:41+20 4:81+20",
     std::nullopt},
    {"PartitionsBehindBcacheThatIsShorterThanAHybridMbrSays",
     {table("label: gpt\\n1M,80M"), shell("sgdisk -h 1 $disk; echo ,40M | sfdisk -q -N 1 -w never -W never $disk"),
      at(1, 40, bcache), at(41, 20, ext4), at(61, 20, ext4)},
     "41+20 61+20",
     "gpt 1:1+40 2:41+20 3:61+20",
     std::nullopt},
    {"APartitionBetweenOthersThatTookThePlaceOfOneInAHybridMbr",
     {table("label: gpt\\n1M,20M\\n21M,60M"), shell("sgdisk -h 2 $disk"), deleted("2"),
      shell("echo 41M,40M | sfdisk -q -a -w never -W never $disk"), at(21, 10, luks), at(31, 10, ext4),
      at(41, 40, ext4)},
     "31+10 LUKS:21+10",
     "gpt 1:1+20 2:41+40",
     Sectors{},
     false},
    {"APartitionThatAHybridMbrNamesInAnOlderOne",
     {at(21, 100, oldExt4), table("label: gpt\\n1M,20M\\nstart=63495,size=20M"), shell("sgdisk -h 2 $disk"),
      volume(63495, 20 * MiB, ntfs), deleted("2")},
     "21+100 31+20",
     "gpt 1:1+20",
     Sectors{},
     false},
    {"APartitionBesideAnEncryptedOneInThePlaceOfOneInAHybridMbr",
     {table("label: gpt\\n1M,20M\\n21M,170M"), shell("sgdisk -h 2 $disk"), at(21, 10, luks), deleted("2"),
      shell("printf '31M,40M\\n101M,40M\\n' | sfdisk -q -a -w never -W never $disk"), at(31, 40, ext4),
      at(101, 40, luks), deleted("2")},
     "31+40 LUKS:21+10",
     "gpt 1:1+20 3:101+40",
     Sectors{},
     false},
    {"AnEncryptedPartitionThatAHybridMbrNamesOverShorterOnes",
     {table("label: dos\\n20M,,5\\n21M,39M\\n61M,20M"), at(21, 39, ext4), at(61, 20, ext4), zeroed(0, 1),
      table("label: gpt\\n1M,20M\\n21M,170M"), shell("sgdisk -h 2 $disk"), bitLocker(21 * MiB), deleted("2")},
     "21+39(in BitLocker) 61+20 BitLocker:21+39",
     "gpt 1:1+20",
     Sectors{},
     false},
    {"AFileBehindAnEncryptedPartitionThatWasMadeAnewAndTooShort",
     {table("label: gpt\\n1M,20M\\n21M,170M"), shell("sgdisk -h 2 $disk"), at(21, 170, bcache), at(61, 20, ntfs),
      deleted("2"), shell("echo 21M,10M | sfdisk -q -a -w never -W never $disk")},
     "61+20",
     "gpt 1:1+20 2:21+10",
     Sectors{},
     false},
    {"AFileInADamagedPartitionThatAHybridMbrNames",
     {table("label: gpt\\n1M,20M\\n21M,170M"), shell("sgdisk -h 2 $disk"), at(21, 170, oldExt4),
      zeroed(21 * MiB + 8, 2 * MiB), at(61, 20, ntfs), deleted("2")},
     "21+170(overwritten) 61+20",
     "gpt 1:1+20",
     Sectors{},
     false},
    {"AnEncryptedPartitionThatAHybridMbrNamesAndAnEmptyOneOverItsHead",
     {at(81, 20, ext4), table("label: gpt\\n1M,20M\\n31M,160M"), shell("sgdisk -h 2 $disk"), at(31, 160, luks),
      deleted("2"), shell("echo 21M,20M | sfdisk -q -a -w never -W never $disk")},
     "81+20",
     "gpt 1:1+20 2:21+20",
     Sectors{},
     false},
    {"AnEncryptedLogicalPartitionThatOnlyAHybridMbrNames",
     {at(31, 100, ext4), table("label: gpt\\n1M,20M"), shell("sgdisk -h 1 $disk"),
      shell("printf '61M,60M,5\\n62M,58M,7\\n' | sfdisk -q -Y dos -a -w never -W never $disk"),
      bitLocker(62 * MiB, 58 * MiB)},
     "31+100 BitLocker:62+58",
     "gpt 1:1+20",
     Sectors{},
     false},
    {"APartitionAtAnUnusualPlaceThatAHybridMbrNames",
     {table("label: gpt\\nfirst-lba: 34\\nstart=40,size=20M\\nstart=41000,size=50M\\nstart=143400,size=20M"),
      shell("sgdisk -h 2:3 $disk"), volume(40, 20 * MiB, fat16), volume(41000, 50 * MiB, luks),
      volume(143400, 20 * MiB, ntfs), zeroed(1, 33), zeroed(diskSectors - 33, 33)},
     "0+20 70+20 LUKS:20+50",
     "gpt 1:0+20 2:70+20",
     std::nullopt},
    {"ASwapAreaWithAHibernationImage",
     {emptyTable, at(1, 10, swap),
      shell("printf SWAPSPACE2S1SUSPEND'\\0' | dd of=$disk bs=1 seek=1052652 conv=notrunc")},
     "1+10",
     "dos 1:1+10"},

    // Partitions without a type, which Linux shows.
    {"AnOlderExt4InALuksWithoutAType",
     {table("label: dos\\n1M,99M,0"), at(50, 50, ext4), at(1, 99, luks), at(100, 50, ext4)},
     "50+50(in LUKS) 100+50 LUKS:1+99",
     "dos 1:1+99 2:100+50"},
    {"AnOlderExt4InALogicalLuksWithoutAType",
     {table("label: dos\\n1M,8M\\n9M,190M,5\\n10M,100M,0\\n111M,20M"), at(50, 50, ext4), at(10, 100, luks), at(111, 20, ext4),
      deleted("1"), at(1, 8, ext4)},
     "1+8 50+50(in LUKS) LUKS:10+100",
     "dos 1:1+8 5:10+100 6:111+20"},
    {"ALogicalLuksWithoutATypeWhoseTableTheOneInFrontHad",
     {table("label: dos\\n9M,190M,5\\n10M,20M\\n31M,20M,0\\n52M,20M"), at(10, 20, ext4), at(31, 20, luks), at(52, 20, ext4),
      deleted("5")},
     "10+20 LUKS:31+20",
     "dos 5:10+20 6:31+20 7:52+20",
     Sectors{9 * MiB, 31 * MiB - 1}},
    {"AnOlderExt4InAnUnknownPartitionWithoutAType",
     {table("label: dos\\n1M,99M,0"), at(50, 50, ext4), at(100, 50, ext4), unknownAt(1)},
     "50+50 100+50",
     "dos 1:1+99 2:100+50",
     Sectors{0},
     false},
    {"AnOlderExt4AroundAnUnknownPartitionWithoutAType",
     {table("label: dos\\n100M,50M,0"), at(1, 199, ext4), unknownAt(100)},
     "1+199",
     "dos 1:100+50",
     Sectors{},
     false},
    {"AnOlderExt4AroundALuksWithoutATypeFarBehindItsStart",
     {at(1, 190, ext4), table("label: dos\\n150M,30M,0"), at(150, 30, luks)},
     "1+190 LUKS:150+50",
     "dos 1:150+30",
     Sectors{},
     false},
    {"AnOlderSwapAreaAroundAnXfsWithoutAType",
     {at(1, 199, swap), table("label: dos\\n50M,60M,0"), at(50, 60, xfs)},
     "1+199 XFS:50+60",
     "dos 1:50+60",
     Sectors{},
     false},
    {"AnOlderSwapAreaAroundAnUnknownPartitionWithoutAType",
     {at(1, 199, swap), table("label: dos\\n50M,60M,0"), unknownAt(50)},
     "1+199",
     "dos 1:50+60",
     Sectors{},
     false},
    {"ALuksWithoutATypeWhereAnOldGptHasAShorterPartition",
     {oldGpt, table("label: dos\\n1M,99M,0"), at(1, 99, luks), at(150, 20, ext4)},
     "150+20 LUKS:1+149",
     "dos 1:1+99 2:150+20"},
    {"ALuksWithoutATypeWhereSectorZeroKeepsTheBootRecordOfAnOlderFat32",
     {shell("mkfs.fat -F 32 -s 1 $disk"), table("label: dos\\n1M,40M,0\\n41M,99M,0"), at(1, 40, ext4), at(41, 99, luks)},
     "1+40 LUKS:41+159",
     "dos 1:1+40 2:41+99"},
    {"AGptWhoseHybridMbrLostItsTypes",
     {oldGpt, shell("sgdisk -h 2 $disk"), fourTypesLost, at(50, 20, luks), at(150, 20, ext4)},
     "150+20 LUKS:50+100",
     "gpt 1:1+20 2:50+20 3:150+20",
     std::nullopt},
    {"OneThatHasOnlyItsSecondCopyLeft",
     {oldGpt, shell("sgdisk -h 2 $disk"), fourTypesLost, at(50, 20, luks), at(150, 20, ext4), zeroed(1, 33)},
     "150+20 LUKS:50+100",
     "gpt 1:1+20 2:50+20 3:150+20",
     std::nullopt},
    {"OnesRightBehindAnUnknownPartitionWithoutAType",
     {table("label: dos\\n1M,59M,0\\n140M,5M\\n150M,5M"), unknownAt(1), at(60, 20, ext4), at(81, 20, ext4)},
     "60+20 81+20",
     "dos 1:1+59 2:140+5 3:150+5 4:60+20",
     Sectors{0},
     false},
    {"AnOlderExt4WithAFileWhereAnUnknownPartitionWithoutATypeIs",
     {table("label: dos\\n100M,50M,0"), at(1, 199, ext4), fileAt(100, 20, MiB), unknownAt(100)},
     "1+199",
     "dos 1:100+50",
     Sectors{},
     false},
    // Both stay in the table. For the unknown one, its entry is all that there is.
    {"AnOlderExt4InAnUnknownPartitionWithoutATypeThatTheUserWants",
     {table("label: dos\\n1M,99M,0"), at(50, 50, ext4), unknownAt(1)},
     "50+50",
     "dos 1:1+99 2:50+50",
     Sectors{0},
     false,
     {50}},
    {"AnOlderExt4InOneThatBeginsWithZeros",
     {table("label: dos\\n1M,9M\\n100M,40M,0"), at(60, 9, ext4), at(110, 20, ext4), unknownAt(101)},
     "60+9 110+20",
     "dos 1:1+9 2:100+40 3:60+9",
     Sectors{0},
     false},
    {"ALuksWithoutATypeInFrontOfWhatContradictsAnOldGpt",
     {oldGpt, table("label: dos\\n1M,20M,0\\n50M,20M,0\\n150M,20M,0"), at(1, 20, ext4), at(50, 20, luks),
      at(140, 20, ext4)},
     "1+20 140+20 LUKS:50+90",
     "dos 1:1+20 2:50+20 3:140+20",
     Sectors{0},
     false,
     {140}},
    {"ALuksWithoutATypeInAnOldGptWhoseFirstEntryIsTooShort",
     {oldGpt, table("label: dos\\n50M,20M,0"), at(1, 40, ext4), at(50, 20, luks)},
     "1+40 LUKS:50+150",
     "dos 1:50+20 2:1+40"},
    {"AnOlderExt4AroundAnUnknownPartitionOfAHybridMbrThatLostItsTypes",
     {at(40, 60, ext4), oldGpt, shell("sgdisk -h 2 $disk"), fourTypesLost, unknownAt(50)},
     "40+60(in find)",
     "dos 1:0+50 2:50+20",
     Sectors{},
     false},
    {"ALuksInAHybridMbrThatLostItsTypesWhereALoaderTookTheGptsPlace",
     {oldGpt, shell("sgdisk -h 2 $disk"), fourTypesLost, at(1, 20, ext4), at(50, 20, luks), bootLoader(60)},
     "1+20 LUKS:50+150",
     "dos 1:1+20 2:50+20"},
    {"OneAroundAnEmptyPlaceThatOnlyAHybridMbrNamesWithoutAType",
     {oldGpt, shell("sgdisk -h 2 $disk"), deleted("2"), shell("echo 40M,60M | sfdisk -q -a -w never -W never $disk"),
      at(40, 60, ext4), deleted("2"), typesLost("2")},
     "40+60",
     "gpt 1:1+20 2:40+60 3:150+20",
     std::nullopt},

    {"PartitionsThatLostTheirTypesInAFullTable",
     {sixPartitions, sixVolumes, deleted("5 5 5"), typesLost("2 3 4")},
     "10+10 20+10 31+9 41+9 51+9",
     sixBack,
     Sectors{0, 30 * MiB, 40 * MiB, 50 * MiB}},
    {"FourThatLostTheirTypesBehindAnOlderOne",
     {table("label: dos\\n32M,30M\\n63M,30M\\n94M,30M\\n125M,30M"), fiveVolumes, fourTypesLost},
     fiveFound,
     "dos 1:32+30 2:63+30 4:1+30 5:94+30 6:125+30",
     Sectors{0, 94 * MiB - 1, 125 * MiB - 1}},
    {"FourThatLostTheirTypesAroundAnOlderOne",
     {table("label: dos\\n1M,30M\\n32M,30M\\n63M,30M\\n125M,30M"), fiveVolumes, fourTypesLost},
     fiveFound,
     "dos 1:1+30 2:32+30 4:125+30 5:63+30 6:94+30",
     Sectors{0, 63 * MiB - 1, 94 * MiB - 1}},
    // A GPT would have room for all. But it gets them one by one, and the others would be in no table until then.
    {"FourThatLostTheirTypesAndAnOlderOneWithoutRoomForATable",
     {table("label: dos\\n31M,30M\\n61M,30M\\n91M,30M\\n121M,30M"), fiveWithoutGaps, fourTypesLost},
     "1+30 31+30 61+30 91+30 121+30",
     "dos 1:31+30 2:61+30 3:91+30 4:121+30"},
    {"ThreeThatLostTheirTypesAmongOlderOnes",
     {table("label: dos\\n32M,30M\\n63M,30M\\n125M,30M"), fiveVolumes, fourTypesLost},
     fiveFound,
     "dos 1:32+30 3:125+30 4:1+30 5:63+30 6:94+30",
     Sectors{0, 63 * MiB - 1, 94 * MiB - 1}},
    {"LogicalOnesWhoseExtendedPartitionLostItsType",
     {table("label: dos\\n1M,9M\\n170M,5M\\n180M,5M\\n10M,150M,5\\n11M,20M\\n32M,20M\\n53M,20M"), at(11, 20, luks),
      at(32, 20, ext4), at(53, 20, ext4), typesLost("4")},
     "32+20 53+20 LUKS:11+20",
     "dos 1:1+9 2:170+5 3:180+5 5:32+20 6:53+20",
     Sectors{0, 31 * MiB, 52 * MiB}},
    {"OnesInFrontOfAnExtendedPartitionThatLostItsType",
     {table("label: dos\\n20M,9M\\n30M,9M\\n40M,9M\\n50M,60M,5\\n51M,19M\\n71M,20M"), at(1, 9, ext4), at(40, 9, ext4),
      at(51, 19, ext4), at(71, 20, ext4), typesLost("3 4")},
     "1+9 40+9 51+19 71+20",
     "dos 1:20+9 2:30+9 4:1+9 5:40+9 6:51+19 7:71+20",
     Sectors{0, 40 * MiB - 1, 50 * MiB, 70 * MiB}},
    {"AnOlderOneAroundAnEmptyPartitionWithoutAType",
     {table("label: dos\\n1M,10M\\n100M,50M,0"), at(20, 170, ext4)},
     "20+170",
     "dos 1:1+10 2:20+170",
     Sectors{0},
     false,
     {20}},
    {"AnOlderOneInAnEmptyPartitionWithoutATypeInAFullTable",
     {table("label: dos\\n1M,9M\\n10M,9M\\n20M,9M\\n100M,50M,0"), at(110, 20, ext4)},
     "110+20",
     "dos 1:1+9 2:10+9 3:20+9 4:110+20",
     Sectors{0},
     false,
     {110}},
    {"OneAcrossAnOlderMemberOfARaidWithoutAType",
     {table("label: dos\\n1M,10M\\n100M,50M,0"), raidMember(100 * MiB, 50 * MiB, "1.0", 900), at(90, 40, ext4)},
     "90+40",
     "dos 1:1+10 2:100+50",
     Sectors{},
     false},
    {"OnesOfWhichOneLiesOverTwoEmptyPartitionsWithoutAType",
     {table("label: dos\\n1M,5M\\n10M,5M\\n50M,10M,0\\n70M,10M,0"), at(20, 20, ext4), at(45, 50, ext4), at(100, 20, ext4)},
     "20+20 45+50 100+20",
     "dos 1:1+5 2:10+5 4:20+20 5:45+50 6:100+20",
     Sectors{0, 45 * MiB - 1, 100 * MiB - 1},
     false,
     {20, 45, 100}},
    {"AnOlderOneInAnEmptyLogicalPartitionWithoutAType",
     {table("label: dos\\n1M,8M\\n9M,190M,5\\n10M,20M\\n40M,40M,0\\n111M,20M"), at(50, 20, ext4)},
     "50+20",
     "dos 1:1+8 5:10+20 6:50+20 7:111+20",
     Sectors{39 * MiB},
     false,
     {50}},
    // Its link lost its type and, as after a larger partition there, leads around the find, too.
    {"OneBehindALogicalLuksWhoseLinkLostItsType",
     {table("label: dos\\n9M,190M,5\\n10M,20M\\n40M,69M"), at(40, 20, luks), at(70, 20, ext4),
      shell("dd if=/dev/zero of=$disk bs=1 count=21 seek=$(((9 << 20) + 446)) conv=notrunc; "
            "printf '\\0\\240\\0\\0' | dd of=$disk bs=1 seek=$(((39 << 20) + 458)) conv=notrunc")},
     "70+20 LUKS:40+30",
     "dos 5:70+20 6:39+70",
     Sectors{9 * MiB}},
    {"OneInFrontOfALogicalLuksBehindALinkThatLostItsType",
     {table("label: dos\\n9M,190M,5\\n10M,20M\\n40M,20M\\n70M,20M"), at(40, 20, ext4), at(70, 20, luks),
      shell("dd if=/dev/zero of=$disk bs=1 count=21 seek=$(((9 << 20) + 446)) conv=notrunc")},
     "40+20 LUKS:70+129",
     "dos 5:40+20 6:39+21",
     Sectors{9 * MiB}},
    // Links count from 9 MiB in every table. As a partition, this one seems to be at 69 MiB.
    {"OneBehindALogicalLuksWhoseLaterLinkLostItsType",
     {table("label: dos\\n9M,190M,5\\n10M,19M\\n30M,19M\\n50M,19M\\n70M,19M"), at(50, 19, luks), at(70, 19, ext4),
      shell("dd if=/dev/zero of=$disk bs=1 count=21 seek=$(((29 << 20) + 446)) conv=notrunc")},
     "70+19 LUKS:50+19",
     "dos 5:10+19 6:69+20 7:70+19",
     Sectors{29 * MiB, 69 * MiB}},
    // As a partition, it seems to be an empty one at 27 MiB. The find isn't where its old table says.
    {"OneInFrontOfALogicalLuksBehindALaterLinkThatLostItsType",
     {table("label: dos\\n9M,190M,5\\n10M,3M\\n14M,9M\\n24M,9M\\n34M,20M"), volume(24 * MiB + 1, 8 * MiB, ext4),
      at(34, 20, luks), shell("dd if=/dev/zero of=$disk bs=1 count=1 seek=$(((13 << 20) + 466)) conv=notrunc")},
     "24+8(unusual) LUKS:34+165",
     "dos 5:10+3 6:14+9 7:27+10 8:24+8",
     Sectors{13 * MiB, 24 * MiB},
     false,
     {24}},
    // As a partition, the link seems to be in the second one.
    {"TwoOnBothSidesOfALaterLinkThatLostItsType",
     {table("label: dos\\n9M,190M,5\\n10M,19M\\n30M,19M\\n50M,60M"), at(30, 19, ext4), at(50, 60, ext4),
      shell("for place in 450 466; do dd if=/dev/zero of=$disk bs=1 count=1 seek=$(((29 << 20) + place)) conv=notrunc; done")},
     "30+19 50+60",
     "dos 5:10+19 6:30+19 7:69+61 8:50+60",
     Sectors{29 * MiB, 49 * MiB}},
    // It gets its old number. partx doesn't follow the link back to 50 MiB, which was there before.
    {"OneWhoseOldTableHasOneBehindTheNextTable",
     {table("label: dos\\n9M,190M,5\\n10M,20M\\n100M,20M\\n50M,20M"), at(10, 20, ext4), shell("sfdisk -q --delete $disk 5")},
     "10+20",
     "dos 5:10+20 6:100+20",
     Sectors{9 * MiB}},
    // Both get theirs here, and the link back with them.
    {"TwoWhereTheTableOfTheFirstHasTheOtherWithoutATypeBehindTheNextTable",
     {table("label: dos\\n9M,190M,5\\n10M,20M\\n100M,20M\\n50M,20M"), at(10, 20, ext4), at(100, 20, ext4),
      shell("sfdisk -q --delete $disk 5; sfdisk -q --part-type $disk 5 0")},
     "10+20 100+20",
     "dos 5:10+20 6:100+20",
     Sectors{9 * MiB, 99 * MiB}},
    // With a table of its own, that one would cut off the partition at 40 MiB.
    {"OneWhoseOldTableHasOneWithoutATypeBehindTheOthers",
     {table("label: dos\\n9M,190M,5\\n10M,20M\\n40M,10M"), at(10, 20, ext4), at(80, 10, luks),
      shell("printf '\\0\\0\\0\\0\\0\\070\\2\\0\\0\\120' | dd of=$disk bs=1 seek=$(((9 << 20) + 450)) conv=notrunc")},
     "10+20 LUKS:80+119",
     "dos 5:80+10 6:10+20 7:40+10",
     Sectors{9 * MiB, 10 * MiB - 1}},
    {"OneWhoseOldTableHasOneWithoutATypeOutsideTheExtendedPartition",
     {table("label: dos\\n9M,60M,5\\n10M,20M"), at(10, 20, ext4), at(80, 10, luks),
      shell("printf '\\0\\0\\0\\0\\0\\070\\2\\0\\0\\120' | dd of=$disk bs=1 seek=$(((9 << 20) + 450)) conv=notrunc")},
     "10+20 LUKS:80+120",
     "dos 5:10+20",
     Sectors{9 * MiB, 10 * MiB - 1}},
    // No table goes right in front of that one, into the other find.
    {"OneWhoseOldTableHasOneWithoutATypeUnderAnother",
     {table("label: dos\\n9M,190M,5\\n10M,20M"), at(10, 20, ext4), at(60, 60, ext4),
      shell("printf '\\0\\0\\0\\0\\0\\070\\2\\0\\0\\120' | dd of=$disk bs=1 seek=$(((9 << 20) + 450)) conv=notrunc")},
     "10+20 60+60",
     "dos 5:80+10 6:10+20",
     Sectors{9 * MiB, 10 * MiB - 1},
     false},
    // Linux would show it twice.
    {"OneThatAnotherLogicalPartitionsTableHasWithoutAType",
     {table("label: dos\\n9M,190M,5\\n10M,20M\\n40M,10M"), at(60, 20, ext4),
      shell("printf '\\0\\230\\1\\0\\0\\240' | dd of=$disk bs=1 seek=$(((9 << 20) + 486)) conv=notrunc")},
     "60+20",
     "dos 5:10+20 6:40+10 7:60+20",
     Sectors{9 * MiB, 39 * MiB, 60 * MiB - 1}},
    // The table at 99 MiB is not to move behind it.
    {"AnOlderOneAroundTheTableThatALogicalPartitionSharesWithOneWithoutAType",
     {table("label: dos\\n9M,190M,5\\n10M,20M\\n100M,20M"), volume(80 * MiB, 19 * MiB + 8, ext4),
      shell("printf '\\0\\4\\0\\0\\0\\2' | dd of=$disk bs=1 seek=$(((99 << 20) + 486)) conv=notrunc")},
     "80+19(over e)",
     "dos 5:10+20 6:100+20 7:99+0",
     Sectors{},
     false},
    // That at 99 MiB is not to move over the one right in front of its partition, which leads to 130 MiB.
    {"AnOlderOneAroundTheTableOfALogicalPartitionThatHasAnothersRightInFront",
     {table("label: dos\\n9M,190M,5\\n10M,20M\\n100M,20M\\n130M,20M"), volume(80 * MiB, 19 * MiB + 8, ext4),
      shell("dd if=$disk of=$disk skip=$((129 << 11)) seek=$(((100 << 11) - 1)) count=1 conv=notrunc; "
            "printf '\\1\\360\\0\\0' | dd of=$disk bs=1 seek=$(((100 << 20) - 58)) conv=notrunc; "
            "printf '\\377\\327\\2\\0\\1\\220\\1\\0' | dd of=$disk bs=1 seek=$(((99 << 20) + 470)) conv=notrunc")},
     "80+19(over e)",
     "dos 5:10+20 6:100+20 7:130+20",
     Sectors{},
     false},
    {"AnOlderExt4AroundThePartitionOfAVirtualMachineWithoutAType",
     {table("label: dos\\n1M,9M\\n20M,12M,0"), at(15, 60, ext4), guestWithLoader},
     "15+60 21+10(in find)",
     "dos 1:1+9 2:20+12",
     Sectors{},
     false},
    {"NoExtendedPartitionGoesAroundAnXfsWithoutAType",
     {table("label: dos\\n50M,34M,0\\n140M,5M\\n150M,5M"), at(20, 20, ext4), at(50, 34, xfs), at(91, 20, ext4)},
     "20+20 91+20 XFS:50+34",
     "dos 1:50+34 2:140+5 3:150+5 4:20+20",
     Sectors{0},
     false},
    {"NoExtendedPartitionGrowsAroundAnExt4WithoutATypeRightBehindIt",
     {table("label: dos\\n1M,9M\\n20M,20M,5\\n40M,10M,0\\n150M,9M\\n21M,19M"), at(21, 19, ext4), at(40, 10, ext4),
      at(60, 9, ext4), at(80, 9, ext4)},
     "40+10 60+9 80+9",
     "dos 1:1+9 3:40+10 4:150+9 5:21+19"},
    {"TooManyOfWhichSomeLostTheirTypes",
     {table("label: dos\\n32M,30M\\n63M,30M\\n94M,30M\\n160M,9M"), fiveVolumes, at(32, 30, ntfs),
      typesLost("1 3")},
     "1+30 32+30 94+30 125+30",
     "dos 1:32+30 2:63+30 4:160+9 5:94+30 6:125+30",
     Sectors{0, 32 * MiB, 62 * MiB - 1, 94 * MiB - 1, 125 * MiB - 1}},
    {"LogicalOnesBehindOneThatLostItsTypeAndAnOlderOne",
     {table("label: dos\\n20M,9M\\n30M,10M\\n40M,10M\\n60M,30M,5\\n61M,9M\\n71M,9M"), at(1, 9, ext4), at(40, 10, ext4),
      at(61, 9, ext4), at(71, 9, ext4), deleted("4"), typesLost("3")},
     "1+9 40+10 61+9 71+9",
     "dos 1:20+9 2:30+10 3:40+10 5:61+9 6:71+9",
     Sectors{0, 60 * MiB, 70 * MiB},
     false},
    {"ASwapPartitionWithoutATypeFarFromOthers",
     {table("label: dos\\n1M,9M\\n100M,10M,0"), at(100, 10, swap)},
     "100+10",
     "dos 1:1+9 2:100+10"},

    // Kinds of partitions and of tables.
    {"LogicalOnesDeletedFromTheFront",
     {sixPartitions, sixVolumes, deleted("5 5 5 4")},
     "31+9 41+9 51+9",
     sixBack,
     Sectors{0, 30 * MiB, 40 * MiB, 50 * MiB}},
    {"AllDeletedBehindALoader",
     {sixPartitions, sixVolumes, bootLoader(100), deleted("7 6 5 4 3 2 1")},
     sixFound,
     sixBack,
     Sectors{0, 30 * MiB, 40 * MiB, 50 * MiB}},
    {"LogicalOnesWhoseTablesAreGone",
     {sixVolumes},
     sixFound,
     sixBack,
     Sectors{0, 31 * MiB - 1, 41 * MiB - 1, 51 * MiB - 1}},
    {"TooManyForAnMbrBehindALoader",
     {bootLoader(100), zeroed(0, 1), at(1, 4, swap), at(5, 4, swap), at(9, 4, swap), at(13, 4, swap), at(17, 4, swap)},
     "1+4 5+4 9+4 13+4 17+4",
     "dos 1:1+4 2:5+4 3:9+4 4:13+4",
     Sectors{0},
     false},
    {"NoGptGoesOverTheLoaderOfABoard",
     {boardLoader, at(1, 4, swap), at(5, 4, swap), at(9, 4, swap), at(13, 4, swap), at(17, 4, swap)},
     "1+4 5+4 9+4 13+4 17+4",
     "dos 1:1+4 2:5+4 3:9+4 4:13+4",
     Sectors{0},
     false},
    {"AGptCopyBehindTheLoaderOfABoard",
     {table("label: gpt\\n100M,90M"), zeroed(0, 34), boardLoader, at(8, 20, ext4), at(28, 40, ext4)},
     "8+20 28+40",
     "dos 1:8+20 2:28+40"},
    {"NoTableGoesIntoAForeignVolume",
     {table("label: dos\\n1M,1M\\n,1M\\n,1M"), at(10, 10, swap), at(20, 40, xfs), at(60, 10, swap), at(71, 10, swap)},
     "10+10 60+10 71+10 XFS:20+40",
     "dos 1:1+1 2:2+1 3:3+1 5:10+10 6:71+10",
     Sectors{0, 10 * MiB - 1, 71 * MiB - 1},
     false},
    {"NoGptGoesIntoADoubtfulFind",
     {at(1, 100, xfs), at(10, 4, swap), at(14, 4, swap), at(18, 4, swap), at(22, 4, swap), at(26, 4, swap),
      at(90, 110, exFat)},
     "10+4(in XFS) 14+4(in XFS) 18+4(in XFS) 22+4(in XFS) 26+4(in XFS) 90+110(in XFS) XFS:1+100",
     "dos 1:10+4 2:14+4 3:18+4 4:22+4",
     Sectors{0},
     false,
     {10, 14, 18, 22, 26}},
    {"AStaleGptCopy", {oldGpt, zeroed(0, 34), at(1, 60, ext4), at(61, 10, swap)}, "1+60 61+10", "dos 1:1+60 2:61+10"},
    {"AStaleGptCopyWithTheSameFirstPartition",
     {table("label: gpt\\n1M,20M\\n21M,50M\\n71M,120M"), zeroed(0, 34), table("label: dos\\n1M,20M\\n21M,178M"),
      at(1, 20, ext4), at(21, 178, ext4), deleted("2 1")},
     "1+20 21+178",
     "dos 1:1+20 2:21+178"},
    {"AStaleGptCopyThatTheFirstFindFitsInto",
     {oldGpt, zeroed(0, 34), at(1, 10, ext4), at(11, 20, swap)},
     "1+10 11+20",
     "dos 1:1+10 2:11+20"},
    {"AStaleGptUnderAnMbrWithAShorterFirstPartition",
     {table("label: gpt\\n1M,40M,DE94BBA4-06D1-4D40-A16A-BFD50179D6AC\\n41M,150M"), table("label: dos\\n1M,30M"),
      at(1, 30, exFat), deleted("1")},
     "1+40",
     "dos 1:1+30"},
    {"AStaleGptUnderAnMbrWithTheSameStarts",
     {table("label: gpt\\n1M,40M\\n41M,150M"), table("label: dos\\n1M,30M\\n41M,100M"), at(1, 30, fat32),
      at(41, 100, ntfs + " -p 83968 -H 255 -S 63"), deleted("2 1")},
     "1+40 41+150",
     "dos 1:1+30 2:41+100",
     Sectors{0, MiB, MiB + 6}},
    {"AGptWhoseSectorZeroWasReplacedByAnEmptyMbr",
     {table("label: gpt\\n1M,40M\\n41M,50M\\n91M,100M"), at(1, 20, exFat), at(41, 50, ext4), emptyTable},
     "1+40 41+50",
     "gpt 1:1+40 2:41+50 3:91+100",
     std::nullopt},
    {"OneThatNamesAnEncryptedPartitionWithoutASignature",
     {table("label: gpt\\n1M,40M\\n41M,50M"), at(1, 20, exFat),
      shell("head -c 1M /dev/urandom | dd of=$disk bs=1M seek=41 conv=notrunc iflag=fullblock"), emptyTable},
     "1+40",
     "gpt 1:1+40 2:41+50",
     std::nullopt},
    {"OneThatNamesAnXfsWhichHasNotGrownWithItsPartition",
     {table("label: gpt\\n1M,40M\\n41M,100M"), at(1, 20, exFat), at(41, 50, xfs), emptyTable},
     "1+40 XFS:41+50",
     "gpt 1:1+40 2:41+100",
     std::nullopt},
    {"AStaleGptCopyWhoseVolumesTheUserTurnsDown",
     {oldGpt, zeroed(0, 34), at(10, 20, swap), at(30, 170, exFat), at(50, 20, ext4)},
     "10+20 30+170 50+20",
     "dos 1:10+20 2:30+170",
     Sectors{0},
     false,
     {10, 30}},
    {"AStaleGptCopyThatWouldCutOffAVolumeWhichTellsNoLength",
     {table("label: gpt\\n1M,8M\\n9M,50M\\n150M,20M"), at(150, 20, xfs), zeroed(0, 34), bitLocker(MiB), at(26, 9, ext4)},
     "26+9 BitLocker:1+25 XFS:150+20",
     "gpt 3:150+20 4:26+9",
     std::nullopt,
     false,
     {26}},
    {"AGptCopyWithAnOldSignatureInAPartitionOfUnknownContents",
     {table("label: gpt\\n1M,8M\\n9M,50M\\n60M,40M\\n150M,20M"), at(1, 8, ext4), bitLocker(9 * MiB), at(70, 20, xfs),
      at(150, 20, ext4), zeroed(0, 34)},
     "1+8 150+20 BitLocker:9+141 XFS:70+20",
     "gpt 1:1+8 2:9+50 3:60+40 4:150+20",
     std::nullopt},
    {"AStaleGptCopyThatADoubtfulSwapAreaHasWrittenOver",
     {oldGpt, zeroed(0, 34), at(1, 20, ext4), at(60, 50, xfs), at(90, 110, swap),
      shell("yes | dd of=$disk seek=" + std::to_string(diskSectors - 16) + " count=1 iflag=fullblock conv=notrunc")},
     "1+20 90+110(in XFS) XFS:60+50",
     "dos 1:1+20"},
    {"ALostGptBesideAFileWithASignature",
     {at(55, 5, ext4), oldGpt, zeroed(0, 34), at(1, 20, ext4), at(150, 20, exFat), volume(160 * MiB + 40, 10 * MiB, luks)},
     "1+20 55+5(in find) 150+20 LUKS:160+40",
     "gpt 1:1+20 2:50+20 3:150+20",
     std::nullopt},
    {"AStaleGptCopyBorneOutByAForeignVolumeThatTheUserTurnsDown",
     {oldGpt, zeroed(0, 34), at(140, 20, ext4), at(150, 20, xfs)},
     "140+20(in XFS) XFS:150+20",
     "dos 1:140+20",
     Sectors{0},
     false,
     {140}},
    {"AGptThatAPartitionBearsOutWhichTheUserWantsBackFromAForeignVolume",
     {table("label: gpt\\n1M,20M\\n110M,20M"), zeroed(0, 1), at(105, 95, xfs), at(1, 20, ext4), at(110, 20, ext4)},
     "1+20 110+20(in XFS) XFS:105+95",
     "gpt 1:1+20 2:110+20",
     std::nullopt,
     true,
     {1, 110}},
    {"AGptThatAPartitionBearsOutWhichTheUserWantsBackThoughAForeignVolumeBeginsThere",
     {table("label: gpt\\n1M,20M\\n110M,60M"), zeroed(0, 1), at(1, 20, ext4), at(110, 60, exFat), at(130, 70, xfs)},
     "1+20 110+60(in XFS) XFS:130+70",
     "gpt 1:1+20 2:110+60",
     std::nullopt,
     true,
     {1, 110}},
    {"AFileInADamagedPartitionOfALostGpt",
     {table("label: gpt\\n1M,20M\\n21M,170M"), at(1, 20, ext4), at(21, 170, ext4), zeroed(21 * MiB + 8, 2 * MiB),
      at(61, 20, ntfs), zeroed(1, 33)},
     "1+20 21+170(overwritten) 61+20(in find)",
     "gpt 1:1+20 2:21+170",
     std::nullopt},
    {"AFileOrANewerPartitionInADamagedOneThatOnlyAGptCopyNames",
     {table("label: gpt\\n1M,20M\\n21M,170M"), at(1, 20, ext4), at(21, 170, ext4), zeroed(21 * MiB + 8, 2 * MiB),
      at(61, 20, ntfs), zeroed(0, 34)},
     "1+20 21+170(overwritten) 61+20",
     "gpt 1:1+20 2:21+170",
     std::nullopt,
     false},
    {"AnOlderNtfsUnderABitLockerThatOnlyAGptCopyNames",
     {at(21, 178, ntfs), table("label: gpt\\n1M,20M\\n21M,10M\\n31M,168M"), at(1, 20, ext4),
      bitLocker(31 * MiB, 168 * MiB), zeroed(0, 1)},
     "1+20 21+178 BitLocker:31+168",
     "gpt 1:1+20 2:21+10 3:31+168",
     std::nullopt,
     false},
    {"AFileInADamagedPartitionOfAGptUnderAnEmptyMbr",
     {table("label: gpt\\n1M,198M"), at(1, 198, ext4), zeroed(MiB + 8, 2 * MiB), at(61, 20, ntfs), emptyTable},
     "1+198(overwritten) 61+20",
     "dos",
     Sectors{},
     false},
    {"APartitionOfALostGptAtAnUnusualPlaceInAnOlderVolume",
     {at(1, 199, ntfs), table("label: gpt\\nfirst-lba: 34\\nstart=34,size=32768\\nstart=32802,size=370000"),
      volume(32802, 370000, ntfs), zeroed(0, 1)},
     "1+199 16+181",
     "gpt 1:0+16 2:16+181",
     std::nullopt,
     false,
     {16}},
    {"APartitionOfALostGptInAnOlderVolumeThatBeganWhereAReservedOneDoes",
     {at(21, 178, ntfs), table("label: gpt\\n1M,20M\\n21M,16M,E3C9E316-0B5C-4DB8-817D-F92DF00215AE\\n37M,100M"),
      at(1, 20, fat32), at(37, 100, ntfs), zeroed(0, 1)},
     "1+20 21+178 37+100",
     "gpt 1:1+20 2:21+16 3:37+100",
     std::nullopt,
     false,
     {1, 37}},
    {"AnOlderPartitionOfALostGptThatTheUserTurnsDownForAForeignVolume",
     {table("label: gpt\\n1M,100M\\n101M,90M"), at(1, 100, ext4), at(101, 90, oldExt4), at(110, 70, xfs), zeroed(0, 34)},
     "1+100 101+90 XFS:110+70",
     "gpt 1:1+100",
     std::nullopt,
     false,
     {1}},
    {"BothOfTwoFindsInThePlaceOfAPartitionOfALostGptThatTheUserTurnsDown",
     {table("label: gpt\\n1M,100M\\n101M,90M"), at(1, 100, ext4), at(101, 90, oldExt4), at(110, 70, ext4), zeroed(0, 34)},
     "1+100 101+90 110+70",
     "gpt 1:1+100",
     std::nullopt,
     false,
     {1}},
    {"ANumberInALostGptThatIsFreeOnceTheUserTurnsDownItsPartition",
     {table("label: gpt\\n1M,20M\\n101M,90M"), unknownAt(1), at(101, 90, oldExt4), at(110, 70, ext4), zeroed(0, 34),
      at(22, 30, ext4), at(60, 20, ext4)},
     "22+30 60+20 101+90 110+70",
     "gpt 1:1+20 2:22+30 3:60+20",
     std::nullopt,
     false,
     {22, 60}},
    {"AnEncryptedPartitionOfALostGptInAnOlderVolumeThatTheUserTurnsDown",
     {volume(63, 198 * MiB, ntfs), table("label: gpt\\n1M,20M\\n21M,178M"), at(1, 20, fat16), at(21, 178, luks),
      zeroed(0, 1)},
     "0+198 1+20 LUKS:21+179",
     "gpt 1:1+20 2:21+178",
     std::nullopt,
     false,
     {1}},
    {"AnOlderVolumeThatBeganInFrontOfTheOnlyPartitionOfALostGpt",
     {volume(63, 198 * MiB, ntfs), table("label: gpt\\n1M,198M"), at(1, 198, luks), zeroed(0, 1)},
     "0+198 LUKS:1+199",
     "",
     Sectors{},
     false},
    {"AnOlderVolumeThatBeganWhereAPartitionOfALostGptWasNeverFormatted",
     {at(1, 99, oldExt4), table("label: gpt\\n1M,20M\\n21M,79M\\n100M,99M"), at(21, 79, "shred -n 1 -s 1M"),
      at(100, 99, ext4), zeroed(0, 1)},
     "1+99 100+99",
     "gpt 1:1+20 2:21+79 3:100+99",
     std::nullopt,
     false},
    {"AnOlderVolumeInOneOfUnknownContentsBehindAnExt4ThatEndsBeforeItsPartition",
     {at(60, 80, ntfs), table("label: gpt\\n1M,22M\\n23M,170M"), at(1, 20, ext4), zeroed(0, 1)},
     "1+22 60+80(in find)",
     "gpt 1:1+22 2:23+170",
     std::nullopt},
    {"AnOlderVolumeAcrossTwoOfUnknownContents",
     {at(61, 80, ext4), table("label: gpt\\n1M,20M\\n21M,80M\\n101M,98M"), at(1, 20, ext4), zeroed(0, 1)},
     "1+20 61+80",
     "gpt 1:1+20 2:21+80 3:101+98",
     std::nullopt,
     false},
    {"AFileInAHeadlessPartitionInFrontOfALuks",
     {table("label: gpt\\n1M,20M\\n21M,100M\\n121M,78M"), at(61, 20, ext4), at(121, 78, luks), zeroed(0, 30 * MiB)},
     "61+20 LUKS:121+79",
     "",
     Sectors{},
     false},
    {"APartitionThatAHybridMbrNamesInADamagedOneOfAnOlderGpt",
     {table("label: gpt\\n1M,20M\\n21M,20M"), at(21, 20, ext4),
      guestDisk(0, 64 * MiB,
                {table("label: gpt\\n1M,20M\\n,10M\\n,20M"), at(1, 20, ext4), at(31, 20, ext4),
                 shell("sgdisk -h 3 $disk"), zeroed(1, 33)}),
      zeroed(21 * MiB + 8, 2 * MiB)},
     "1+20 21+20(overwritten) 31+20(in find)",
     "gpt 1:1+20 3:31+20",
     std::nullopt,
     false,
     {1, 31}},
    {"AStaleGptCopyInsideAForeignVolume",
     {oldGpt, zeroed(0, 34), at(1, 20, ext4), at(100, 100, luks)},
     "1+20 LUKS:100+100",
     "dos 1:1+20"},
    {"AStaleGptCopyWithAnEntryThatAForeignVolumeOutgrows",
     {oldGpt, zeroed(0, 34), at(1, 60, xfs), at(150, 20, ext4)},
     "150+20 XFS:1+60",
     "dos 1:150+20"},
    {"AGptCopyThatAForeignVolumeBearsOut",
     {oldGpt, zeroed(0, 34), at(150, 20, luks), at(60, 20, ext4)},
     "60+20 LUKS:150+50",
     "gpt 1:1+20 3:150+20 4:60+20",
     std::nullopt,
     false,
     {60}},
    {"AStaleGptCopyWithAForeignVolumeThatALogicalPartitionOverlaps",
     {table("label: gpt\\n1M,46M\\n54M,63M\\n117M,82M"), bitLocker(117 * MiB, 82 * MiB), zeroed(0, 34),
      table("label: dos\\n1M,52M\\n53M,,5\\n54M,35M\\n90M,45M"), at(1, 52, bcache), at(54, 35, reiserFs),
      lvmLabel(90 * MiB, 45 * MiB), deleted("6 5 2 1")},
     "54+35(in bcache) 90+45(in BitLocker) bcache:1+199 BitLocker:117+82",
     "dos",
     Sectors{},
     false},
    {"AGptCopyThatAForeignVolumeAtTheUsualFirstPlaceCantBearOut",
     {oldGpt, zeroed(0, 34), at(1, 20, luks), at(60, 20, ext4)},
     "60+20 LUKS:1+59",
     "dos 1:60+20",
     std::nullopt},
    {"RemainsInVolumesThatALostGptNames",
     {at(10, 5, ext4), at(155, 5, ext4), oldGpt, zeroed(1, 33), at(1, 20, luks), at(50, 20, ext4)},
     "10+5(in LUKS) 50+20 155+5(in find) LUKS:1+49",
     "gpt 1:1+20 2:50+20 3:150+20",
     std::nullopt},
    {"RemainsInAndBehindAnImageThatStartsAnInstallation",
     {at(30, 10, swap), at(60, 10, ext4),
      // Its first block says how long it is; its entry is of type 0, from sector 0 on.
      shell("put() { printf \"$2\" | dd of=$disk bs=1 seek=$1 conv=notrunc; }; put 32768 '\\1CD001\\1'; "
            "put 32848 '\\0\\144\\0\\0'; put 32896 '\\0\\10'; put 446 '\\200'; put 458 '\\0\\220\\1\\0'; "
            "put 510 '\\125\\252'")},
     "30+10(in ISO 9660) 60+10 ISO 9660:0+50",
     "dos 1:0+50 2:60+10"},
    {"AnImageWithAGptOverADiskWhoseLastPartitionReachesItsEnd",
     {at(41, 40, ext4), at(81, 119, ext4), guestDisk(0, 24 * MiB, {table("label: gpt\\n1M,8M")})},
     "41+40 81+119",
     "gpt 1:1+8 2:41+40 3:81+119",
     Sectors{0, 1, 2, 24 * MiB - 33, 24 * MiB - 1}},
    {"AnImageWithAGptOverADiskWhoseLastVolumeEndsBeforeItsPartition",
     {table("label: dos\\n1M,10M\\n39M,,5\\n41M,40M\\n82M,118M"), at(41, 40, ext4),
      volume(82 * MiB, 118 * MiB - 40, ext4), guestDisk(0, 24 * MiB, {table("label: gpt\\n1M,8M")})},
     "41+40 82+118",
     "gpt 1:1+8 2:41+40 3:82+118",
     std::nullopt},
    {"ALostGptOverAnOlderBtrfs",
     {shell(btrfs + " $disk"), table("label: gpt\\n1M,20M\\n21M,40M"), at(1, 20, ext4), at(21, 40, ext4), deleted("2"),
      zeroed(1, 1)},
     "1+20(in Btrfs) 21+40(in Btrfs) Btrfs:0+200",
     "gpt 1:1+20 2:21+40",
     std::nullopt,
     false,
     {21}},
    {"AGptOverAnOlderBtrfsThatSectorZeroNoLongerNames",
     {shell(btrfs + " $disk"), table("label: gpt\\n1M,20M\\n21M,40M"), at(1, 20, ext4), at(21, 40, ext4), deleted("2"),
      zeroed(0, 1)},
     "1+20(in Btrfs) 21+40(in Btrfs) Btrfs:0+200",
     "gpt 1:1+20 2:21+40",
     std::nullopt,
     false,
     {1, 21}},
    {"AGptOverAnOlderImageWhoseProtectiveEntryIsGone",
     {table("label: gpt\\n1M,20M\\n21M,40M"), at(1, 20, ext4), at(21, 40, ext4), zeroed(0, 1),
      shell("put() { printf \"$2\" | dd of=$disk bs=1 seek=$1 conv=notrunc; }; put 32768 '\\1CD001\\1'; "
            "put 34816 '\\377CD001\\1'; put 384 GRUB; put 510 '\\125\\252'")},
     "1+20 21+40",
     "gpt 1:1+20 2:21+40",
     std::nullopt},
    {"AnMbrThatLeftAnOlderTableAround",
     {labelled("pc98"), table("label: dos\\n1M,20M"), at(1, 20, ext4), deleted("1")},
     "1+20",
     "dos 1:1+20"},
    {"AWipedGptThatLeftAnOlderTableAround",
     {labelled("bsd"), table("label: gpt\\n1M,20M"), at(1, 20, ext4), shell("wipefs -qaf $disk")},
     "1+20",
     "gpt 1:1+20",
     Sectors{0, 1, diskSectors - 1}},
    {"SomebodysBytesInTheFirstSector",
     {at(1, 10, ext4), shell("yes | dd of=$disk count=1 iflag=fullblock conv=notrunc")},
     "1+10",
     "dos 1:1+10",
     Sectors{0},
     true,
     {},
     true},
    {"AGptWhoseSignaturesWereWiped",
     {table("label: gpt\\n1M,4M\\n,4M\\n,4M\\n,4M\\n,4M"), at(1, 4, swap), at(5, 4, swap), at(9, 4, swap),
      at(13, 4, swap), at(17, 4, swap), shell("wipefs -qaf $disk")},
     "1+4 5+4 9+4 13+4 17+4",
     "gpt 1:1+4 2:5+4 3:9+4 4:13+4 5:17+4",
     std::nullopt},
    {"ABtrfsInAGptWhoseSignaturesWereWiped",
     {table("label: gpt\\n1M,60M\\n61M,10M"), at(1, 60, btrfs), at(61, 10, ext4), shell("wipefs -qaf $disk")},
     "61+10 Btrfs:1+60",
     "gpt 1:1+60 2:61+10",
     Sectors{0, 1, diskSectors - 1}},
    {"ABtrfsInAGptWhoseSignaturesWereWipedForAnMbr",
     {table("label: gpt\\n1M,60M\\n61M,10M"), at(1, 60, btrfs), at(61, 10, ext4), shell("wipefs -qaf $disk"),
      emptyTable},
     "61+10 Btrfs:1+60",
     "dos 1:61+10"},
    {"APartitionShorterThanTheMirrorBeforeItThatAnOlderGptNames",
     {table("label: gpt\\n1M,33M\\n150M,20M"), at(150, 20, ext4), at(1, 29, ext4), at(30, 20, ext4),
      raidMember(1 * MiB, 33 * MiB, "1.0"), zeroed(0, 34), emptyTable},
     "1+29(in Linux RAID) 30+20(in Linux RAID) 150+20 Linux RAID:1+33",
     "gpt 1:1+29 2:150+20",
     std::nullopt,
     true,
     {1}},
};
// Makes a test of each row and names it after the row, such as Disks/NoHarm.IsDone/AGuestInBtrfs.
// A single row can thus be run by a filter.
INSTANTIATE_TEST_SUITE_P(Disks, NoHarm, testing::ValuesIn(cases), [](const auto& given) { return given.param.name; });

// A LUKS tells no length. Where it ends can only be guessed from what is found behind its start,
// and that may just as well be a remain within it.
TEST(OlderAndNewer, WhatBeganInAnEncryptedPartitionMayBeOlderThanTheNext) {
  // The start of the older NTFS in MiB, nearer to the middle of the encrypted partition and
  // farther behind it. The answer must not depend on where in it the remain begins.
  for (const std::uint64_t start : {117, 160}) {
    // Larger than the other disks, so that the encrypted partition has 299 MiB.
    DiskImage disk(400 * MiB);
    // The NTFS reaches up to 399 MiB and is the oldest. The LUKS then takes 1 to 300 MiB and the
    // Btrfs the rest, so the NTFS lies under both of them.
    build(disk,
          {emptyTable, at(start, 399 - start, ntfs + " -p 2048 -H 255 -S 63"), at(1, 299, luks), at(300, 99, btrfs)});
    SearchedDisk search(disk.path(), undelete_class::quick);
    // For the start 117, this is "117+282 LUKS:1+116 Btrfs:300+99". The LUKS is noted only up to
    // the find, although it went up to 300 MiB, and the find has no doubt that would name the
    // truth.
    EXPECT_EQ(describe(search), std::to_string(start) + "+" + std::to_string(399 - start) + " LUKS:1+" +
                                    std::to_string(start - 1) + " Btrfs:300+99");
    // The NTFS must not be queued without a question, as it would lie over two newer volumes.
    EXPECT_FALSE(queueChosenPartitions(search.finds));
  }
}

/// The second table is all that is left then, and the first one is long.
TEST(OlderAndNewer, ALargeWholeDiskFatIsKnownWithoutTheStartOfItsFirstTable) {
  // With clusters of one sector, 600 MiB have up to 1228800 clusters with 4 bytes each. A single
  // table of the FAT thus takes up to 9600 sectors, which is more than 4 MiB.
  DiskImage disk(600 * MiB);
  // The older ext4 lies under the FAT. The file gives the FAT a time, 1700000000, that is later
  // than that of the ext4. Then the first 34 sectors go, and with them the boot record, its copy
  // and the first entries of the first table.
  build(disk, {at(100, 50, oldExt4), at(0, 600, fat32), fileInFat(0, 1700000000), zeroed(0, 34)});
  SearchedDisk search(disk.path(), undelete_class::quick);
  // The volume of the whole disk is not in the text: it isn't offered, and it isn't noted as a
  // foreign one either. Only the next line shows that it was recognized.
  EXPECT_EQ(describe(search), "100+50");
  // If the FAT weren't recognized, the ext4 would look like a lost partition without a rival and
  // would be queued at once.
  EXPECT_FALSE(queueChosenPartitions(search.finds));
}

/// It has a bitmap for each 128 MiB, and a mechanical disk takes 8 ms for each.
TEST(OlderAndNewer, ALargeWholeDiskReiserFsIsKnownByAFewOfItsBitmaps) {
  // A disk that counts how often the engine comes to it. It stands in for the time that a
  // mechanical disk would need, which a test on an image can't measure.
  struct CountingDisk : DiskImage {
    using DiskImage::DiskImage;
    // Every access of the engine goes through this one function, so counting here misses none.
    // Writes would count as well, but an examination has none.
    Common::Error io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) override {
      ++reads;
      return DiskImage::io(operation, first, buffer, count);
    }
    // Has its value before the first access, since the member is set when the disk is made.
    int reads = 0;
  } disk(100 * 1024 * MiB);
  // Formatted by a program that opens the file by its path. It doesn't go through io above, so it
  // isn't counted.
  build(disk, {shell(reiserFs + " $disk")});
  resizer::ForeignNotes notes;
  // Called directly instead of through a search, so that only the reads for this one question are
  // counted.
  notes.examineWholeDisk(disk, true);
  // An assertion that ends the test, because the next line takes the first element and needs it to
  // be there.
  ASSERT_EQ(notes.formerVolumes.size(), 1);
  EXPECT_EQ(notes.formerVolumes[0].kind, "reiserfs");
  // Reading all 800 bitmaps would be far over this limit. 300 leaves room for the other places
  // that are looked at and still proves that the bitmaps are only sampled.
  EXPECT_LT(disk.reads, 300);
}

/// Each further find has all others weighed anew.
TEST(ChoiceDuringASearch, HoldsAfterIt) {
  // A user can tick finds while the search goes on, and each further find has the others judged
  // again. The choice has to survive that.
  DiskImage disk(diskSectors);
  // The six partitions are lost and a later exFAT from 35 to 41 MiB lies over the table at 40 MiB,
  // which belongs to the partition at 41 MiB.
  build(disk, {sixPartitions, sixVolumes, at(35, 6, exFat), deleted("7 6 5 4 3 2 1")});
  SearchedDisk search(disk.path(), undelete_class::quick);
  // Turns down the partition at 31 MiB and the exFAT, and takes all the others.
  applyChosenPartitions(search.finds,
                        [](const FoundPartition& find) { return find.start != 31 * MiB && find.start != 35 * MiB; });
  // What the search does when something new is found, here without a new find. The engine's query
  // number has 64 bits while disks are numbered with 32, hence the cast.
  weighFinds(*findDiskByNumber(static_cast<std::uint32_t>(search.disk())), search.regions, {}, search.finds);
  EXPECT_EQ(search.commit(), "");
  // The same table as in the row LogicalOnesOfWhichOneHasItsTableInAFindThatTheUserLeavesOut,
  // where nothing is weighed in between. The partition at 31 MiB is left out, so the other two
  // logical ones get the numbers 5 and 6.
  EXPECT_EQ(describeTable(disk), "dos 1:1+9 2:10+10 3:20+10 5:41+9 6:51+9");
}

// The reverse of the test before: the choice of a user may decide what is written, but not what
// the search says about a find.
TEST(ChoiceDuringASearch, SaysNothingOfWhatTheFindsAre) {
  DiskImage disk(diskSectors);
  // Clearing from 8 sectors behind the start leaves the superblock and takes the group descriptors
  // and folders. The swap area lies in the last 4 MiB of this volume, right in front of the next
  // one at 61 MiB.
  build(disk, {emptyTable, at(1, 60, ext4), zeroed(MiB + 8, 2 * MiB), at(57, 4, swap), at(61, 20, ext4)});
  SearchedDisk search(disk.path(), undelete_class::quick);
  // The state to keep: the damaged volume is still believed enough for the swap area to count as a
  // file in it.
  EXPECT_EQ(describe(search), "1+60(overwritten) 57+4(in find) 61+20");
  // Takes just the damaged one. If the choice had a say, its doubt could vanish, or the swap area
  // and the volume at 61 MiB could get new ones.
  applyChosenPartitions(search.finds, [](const FoundPartition& find) { return find.start == MiB; });
  weighFinds(*findDiskByNumber(static_cast<std::uint32_t>(search.disk())), search.regions, {}, search.finds);
  // Word for word the same text as before the choice.
  EXPECT_EQ(describe(search), "1+60(overwritten) 57+4(in find) 61+20");
}

// A choice during the search may ask for a place that a later choice no longer needs. What was
// reserved for the first one must not stand in the way of the second.
TEST(ChoiceDuringASearch, TakesNoRoomFromAPartitionThatEndsWithTheDisk) {
  DiskImage disk(diskSectors);
  // The exFAT at 81 MiB ends with the disk, so no sector is free there for the second copy of a
  // GPT. The image at the start brings a GPT of its own for a disk of 24 MiB. The swap areas that
  // follow lie in the exFAT from 30 to 90 MiB.
  build(disk, {oldGpt, at(30, 60, exFat), at(81, 119, exFat), guestDisk(0, 24 * MiB, {table("label: gpt\\n1M,8M")})});
  // More than a step of the search looks at.
  for (std::uint64_t first = 40; first < 80; first += 2) at(first, 2, swap)(disk);
  // With 1 as the number of finds that are enough, the constructor returns early and leaves the
  // search unfinished. The finds that it has by then are already open to a choice.
  SearchedDisk search(disk.path(), undelete_class::quick, 1);
  // The first choice crosses the partition at 81 MiB, as the exFAT there ends at 90 MiB.
  applyChosenPartitions(search.finds, [](const FoundPartition& find) { return find.start == 30 * MiB; });
  // Goes on to the end of the search with the first choice in force.
  while (search.searchStep()) {
  }
  // The user changes their mind: all is taken back before the other find is ticked.
  unqueueChosenPartitions(search.finds);
  // The two finds exclude each other, so this works only if nothing of the first choice is left.
  applyChosenPartitions(search.finds, [](const FoundPartition& find) { return find.start == 81 * MiB; });
  EXPECT_EQ(search.commit(), "");
  // The find goes up to the last sector, 81 + 119 = 200. The table therefore has the entry with
  // its full length, and its second copy has to be elsewhere.
  EXPECT_EQ(describeTable(disk), "gpt 1:1+8 2:81+119");
}

// What the search finds after the choice was made has been seen by nobody. It must not come back
// silently as an entry of an old table.
TEST(ChoiceDuringASearch, LeavesOutWhatIsFoundLater) {
  // The table and the volumes that contradict it, and the table that is left in the end. In the
  // first case, two finds compete for the entry at 101 MiB. In the second, the ext4 there has 90
  // MiB but its entry only 60, which disproves the whole GPT, so an MBR is written instead.
  const std::pair<std::vector<Step>, std::string> cases[] = {
      {{table("label: gpt\\n1M,20M\\n101M,90M"), at(101, 90, oldExt4), at(110, 70, ext4)}, "gpt 1:1+20"},
      // The last one is longer than its entry, so the GPT is older.
      {{table("label: gpt\\n1M,20M\\n71M,20M\\n101M,60M"), unknownAt(71), at(101, 90, ext4)}, "dos 1:1+20"}};
  for (const auto& [history, result] : cases) {
    // The result tells the two cases apart in the output.
    SCOPED_TRACE(result);
    DiskImage disk(diskSectors);
    build(disk, history);
    // The volume that the user ticks, which the first entry fits. Clearing 34 sectors takes sector
    // 0 and the first copy, so only the copy at the disk's end still knows the old entries.
    build(disk, {at(1, 20, ext4), zeroed(0, 34)});
    // More than a step of the search looks at.
    for (std::uint64_t first = 22; first < 62; first += 2) at(first, 2, swap)(disk);
    // Stops as soon as one find is there, long before the places from 101 MiB on.
    SearchedDisk search(disk.path(), undelete_class::quick, 1);
    // At this moment, only the start at 1 MiB matters to the user.
    applyChosenPartitions(search.finds, [](const FoundPartition& find) { return find.start == MiB; });
    // Now the volumes at 101 MiB and behind it turn up, without a new choice.
    while (search.searchStep()) {
    }
    // Nothing may be announced as coming back: the user has turned down what lies there by not
    // choosing it.
    EXPECT_TRUE(findOldEntries(search.disk()).empty());
    EXPECT_EQ(search.commit(), "");
    // Only the partition at 1 MiB has an entry. In the second case, neither 71 nor 101 MiB come
    // back, although 71 MiB holds bytes of an unknown kind.
    EXPECT_EQ(describeTable(disk), result);
  }
}

/// A GPT that only the partition at 110 MiB bears out needs no sector of the swap area for the one at 60 MiB.
TEST(ChoiceThatIsTakenBack, HasNoSayInTheAutomaticWay) {
  // The choice of a user can change how much an old GPT is worth. Once the choice is taken back,
  // its effect on the table must be gone as well.
  DiskImage disk(diskSectors);
  // The GPT has entries for 1 and 110 MiB, and the one at 110 MiB lies in a newer XFS. The swap
  // area from 40 to 100 MiB lies over the ext4 at 60 MiB and begins in another XFS, so it is
  // unclear which of the two is the newer one.
  build(disk, {table("label: gpt\\n1M,20M\\n110M,20M"), zeroed(0, 1), at(105, 95, xfs), at(1, 20, ext4),
               at(110, 20, ext4), at(60, 20, ext4), at(22, 32, xfs), at(40, 60, swap)});
  SearchedDisk search(disk.path(), undelete_class::quick);
  // The state before any choice: a question is left. The same must come out at the end.
  EXPECT_FALSE(queueChosenPartitions(search.finds));
  unqueueChosenPartitions(search.finds);
  // Wants the partition in the foreign volume, which bears the GPT out and makes it the table to
  // use.
  applyChosenPartitions(search.finds, [](const FoundPartition& find) { return find.start == 110 * MiB; });
  // The second time, this takes back the choice of the user and not only that of the automatic
  // way.
  unqueueChosenPartitions(search.finds);
  // If the ticked find still counted, the GPT would be borne out by it and the question would seem
  // to be settled.
  EXPECT_FALSE(queueChosenPartitions(search.finds));
}

// A primary partition and a logical one look different in the picture of the disk. A find that can
// get neither must still have one of the two.
TEST(FindsWithoutAnEntry, KeepThePictureOfAPrimaryPartition) {
  DiskImage disk(diskSectors);
  // All four entries of the MBR are taken and none of them is an extended partition. The free room
  // between 29 and 50 MiB holds a lost ext4 that has no entry to go to.
  build(disk, {table("label: dos\\n1M,9M\\n10M,9M\\n20M,9M\\n50M,9M"), at(30, 9, ext4)});
  SearchedDisk search(disk.path(), undelete_class::quick);
  // Only this step tells which finds get an entry, so the two marks are compared after it.
  queueChosenPartitions(search.finds);
  // lacksEntry tells that the table has no room, and primary tells how the find is drawn. Both
  // hold at the same time.
  EXPECT_TRUE(search.finds.at(0).lacksEntry && search.finds.at(0).primary);
}

// Places 40 sectors behind a MiB are typical of files and not of partitions. What is found there
// may be shown but not brought back by itself.
TEST(CompleteSearch, DoubtsWhatLiesWhereOnlyFilesDo) {
  // Each history with the finds that the complete search describes. All of them have a find at a
  // common place that is free of doubt beside one that isn't.
  const std::pair<std::vector<Step>, std::string> cases[] = {
      {{at(1, 20, ext4), volume(90 * MiB + 40, 10 * MiB, ext4)}, "1+20 90+10(unusual)"},
      // In an older volume that began in a Btrfs, of which nothing is left there.
      {{at(1, 60, btrfs), at(38, 60, exFat), volume(65 * MiB + 40, 4 * MiB, swap),
        at(1, 40, ntfs + " -p 2048 -H 255 -S 63")},
       "1+40 38+60(in Btrfs) 65+4(in find) Btrfs:41+20"},
      // A file that tells no length doesn't reach out of its volume.
      {{at(1, 20, ext4), volume(5 * MiB + 40, 10 * MiB, luks), volume(90 * MiB + 40, 10 * MiB, ext4)},
       "1+20 90+10(unusual) LUKS:5+195"},
      // What is as long as a partition of a disk image may begin where the volume that had the image ends.
      {{at(1, 98, "mke2fs -q -t ext4 -b 1024"), zeroed(MiB, 18 * MiB), imageInPieces, at(99, 30, ext4)},
       "21+20(in disk image) 99+30"},
  };
  // Both values are bound by reference, so the steps aren't copied.
  for (const auto& [history, found] : cases) {
    DiskImage disk(diskSectors);
    build(disk, history);
    // Only the complete search, unlike the rows above, which demand the same text from both.
    SearchedDisk search(disk.path(), undelete_class::complete);
    EXPECT_EQ(describe(search), found);
    // Doubtful finds raise no question here: they are left out, and the automatic way is still
    // sure of the rest.
    EXPECT_TRUE(queueChosenPartitions(search.finds));
  }
}

// A GPT wants its second copy in the last sectors of the disk. If a volume lies there, the copy
// goes elsewhere, and the user has to be told, since other programs complain about it.
TEST(GptCopies, AreNamedWhenSomethingTakesTheirPlace) {
  // The volume behind the first one, and whether it takes the end of the disk. From 81 MiB on, 118
  // MiB end at 199 and leave the last MiB free, while 119 MiB end with the disk. The LUKS tells no
  // length, so it has to be taken for one that reaches the end.
  const std::pair<Step, bool> cases[] = {
      {at(81, 118, ext4), false}, {at(81, 119, ext4), true}, {at(181, 19, luks), true}};
  for (const auto& [last, isTaken] : cases) {
    DiskImage disk(diskSectors);
    // The two volumes belong to the disk as it was. The image at the start has a GPT for 24 MiB,
    // so the new table has to be made for a larger disk than that one knows.
    build(disk, {at(41, 40, ext4), last, guestDisk(0, 24 * MiB, {table("label: gpt\\n1M,8M")})});
    SearchedDisk search(disk.path(), undelete_class::quick);
    // Ends the test if a question is left, since what follows is about the table that the
    // automatic way writes.
    ASSERT_TRUE(queueChosenPartitions(search.finds));
    // Asked before the commit, as the other warnings are.
    EXPECT_EQ(isTableCopyElsewhere(search.disk()), isTaken);
    EXPECT_EQ(search.commit(), "");
    // sfdisk writes a warning if the second copy isn't in the last sector. grep counts the lines
    // with it, so the text is "1" or "0" with a line end.
    const std::string complaint = outputOf("sfdisk -d " + disk.path() + " 2>&1 | grep -c 'not on the end'");
    // The engine and sfdisk have to agree: what was announced is what an independent program sees.
    EXPECT_EQ(complaint, isTaken ? "1\n" : "0\n");
  }
}

/// Other programs refuse to change a table whose partition begins in front of its first usable sector.
TEST(GptCopies, LeaveAPartitionInFrontOfTheFirstMebibyteUsable) {
  DiskImage disk(diskSectors);
  // The GPT has its first partition in sectors 40 to 1039, in front of the first MiB, and its
  // second at 1 MiB. Sector 0 and the second copy are erased: that copy takes 33 sectors, 32 with
  // entries and one with the header. The ext4 from 110 MiB on ends with the disk, so the new
  // second copy has no room there.
  build(disk, {guestDisk(0, 100 * MiB, {table("label: gpt\\nfirst-lba: 34\\nstart=40,size=1000\\n1M,20M")}),
               at(1, 20, ext4), zeroed(0, 1), zeroed(100 * MiB - 33, 33), at(110, 90, ext4)});
  SearchedDisk search(disk.path(), undelete_class::quick);
  ASSERT_TRUE(queueChosenPartitions(search.finds));
  EXPECT_EQ(search.commit(), "");
  // The first partition has 1000 sectors from sector 40 on, which reads "0+0" in whole MiB. It
  // keeps its number beside the others.
  EXPECT_EQ(describeTable(disk), "gpt 1:0+0 2:1+20 3:110+90");
  // The first usable sector must not be behind the start of the first partition. 40 is the highest
  // value that still leaves it inside.
  EXPECT_EQ(outputOf("sfdisk -d " + disk.path() + " 2>&1 | grep first-lba"), "first-lba: 40\n");
}

TEST(GptCopies, LeaveTheEndOfADiskThatCanHaveNoMbrToWhatLiesThere) {
  // An MBR counts sectors with 32 bits, so this disk is 200 MiB too large for one. In MiB, its end
  // is 2097152 + 200 = 2097352. `smaller` is the size of the disk that the GPT was made for, in
  // sectors.
  constexpr std::uint64_t sectors = (1ull << 32) + 200 * MiB, end = sectors / MiB, smaller = 100 * MiB;
  // With the second copy of the smaller disk's table still in place, and without it. The new copy
  // goes to a different place in each case.
  for (const bool isSecondLost : {false, true}) {
    SCOPED_TRACE(isSecondLost);
    // Both images have holes, so 2 TiB take little room as long as they aren't filled.
    DiskImage disk(sectors), before(sectors);
    // The disk of 100 MiB was copied to this larger one, so the second copy lies in its middle, at
    // the end of the first 100 MiB.
    build(disk, {guestDisk(0, smaller, {table("label: gpt\\n1M,20M\\n21M,20M")}), at(1, 20, ext4), zeroed(0, 1)});
    // 33 sectors: those of the entries and the header behind them.
    if (isSecondLost) zeroed(smaller - 33, 33)(disk);
    // The first one refutes the GPT, the others are left to the user.
    build(disk, {at(21, 60, ext4), at(end - 130, 130, ext4), at(end - 90, 40, xfs)});
    // The state in front of the search, kept for the comparison at the end.
    before.put(disk, 0);
    SearchedDisk search(disk.path(), undelete_class::quick);
    // The two at the end of the disk raise the question. What is clear is queued nevertheless, and
    // the commit below writes it.
    EXPECT_FALSE(queueChosenPartitions(search.finds));
    EXPECT_EQ(search.commit(), "");
    // The entry at 21 MiB has the length of its volume now. Nothing is said about the end of the
    // disk, which is left to the user.
    EXPECT_EQ(describeTable(disk), "gpt 1:1+20 2:21+60");
    // The old place of the second copy is used again if it was still there. Otherwise, the copy
    // goes into the last sectors in front of the first partition, which begins at 1 MiB.
    const std::uint64_t copy = isSecondLost ? MiB : smaller;
    // Sector 0, the header in 1 and the entries in 2, then the same for the copy: its first sector
    // with entries and its header, which is the last one. Four entries of 128 bytes fit into a
    // sector, so the other 31 with entries stay empty and unchanged. No sector at the end of the
    // disk may be in the list.
    EXPECT_EQ(changedSectors(before, disk), Sectors({0, 1, 2, copy - 33, copy - 1}));
  }
}

/// As disks have it that were partitioned in an enclosure which shows larger sectors.
TEST(GptCopies, LieInFrontWhereAVolumeReachesTheEndOfADiskThatHadNoneAndCanHaveNoMbr) {
  // The same size as in the test before. No table was ever on this disk in sectors of 512 bytes.
  constexpr std::uint64_t sectors = (1ull << 32) + 200 * MiB, end = sectors / MiB;
  // The volume at the end, as describeTable prints it: "2097222+130".
  const std::string last = std::to_string(end - 130) + "+130";
  // The ext4 tells its length and comes back as the second partition. The LUKS tells none and gets
  // no entry, but it has to be spared just as well.
  for (const auto& [command, after] : {std::pair(ext4, " 2:" + last), std::pair(luks, std::string())}) {
    DiskImage disk(sectors), before(sectors);
    // The first volume begins at 1 MiB and leaves the room in front of it free for both copies of
    // the table.
    build(disk, {at(1, 40, ext4), at(end - 130, 130, command)});
    // Without this, the last sector would be empty, and nothing would show that the encrypted
    // volume reaches it. The ext4 needs no such mark, since its superblock gives the length.
    if (command == luks) disk.setSector(sectors - 1, std::vector<std::byte>(512, std::byte{1}));
    before.put(disk, 0);
    SearchedDisk search(disk.path(), undelete_class::quick);
    // Both kinds leave no question for the user, only something to tell him.
    EXPECT_TRUE(queueChosenPartitions(search.finds));
    // The last sectors are taken, so the second copy has to be announced as one at an unusual
    // place.
    EXPECT_TRUE(isTableCopyElsewhere(search.disk()));
    EXPECT_EQ(search.commit(), "");
    // The entry of the first volume is there in both cases, that of the second one only for the
    // ext4.
    EXPECT_EQ(describeTable(disk), "gpt 1:1+40" + after);
    // The second copy takes the 33 sectors in front of 1 MiB, from 2015 to 2047. Of its entries,
    // only the first sector has contents.
    EXPECT_EQ(changedSectors(before, disk), Sectors({0, 1, 2, MiB - 33, MiB - 1}));
  }
}

// A disk can have two old second copies: one at its end from before, and one at the end of an
// image that was written over its start. Only the newer one may bring entries back.
TEST(GptCopies, FromBeforeTheDiskGotAnImageReserveNothing) {
  // Makes an image of 64 MiB with three partitions, of which the one at 21 MiB is empty. The
  // command changes the image, then its first copy is erased. The steps run within the image, so
  // the second copy lies at the end of 64 MiB and not at the end of the disk.
  const auto image = [](const std::string& command) {
    return guestDisk(
        0, 64 * MiB,
        {table("label: gpt\\n1M,20M\\n,10M\\n,20M"), at(1, 20, ext4), at(31, 20, ext4), shell(command), zeroed(1, 33)});
  };
  // Its protective entry doesn't tell where the disk ended.
  const Step asByWindows = shell("printf '\\377\\377\\377\\377' | dd of=$disk bs=1 seek=458 conv=notrunc");
  // Nor does the first one of a hybrid MBR, but its partitions tell which copy is too old.
  const std::string asHybrid = "sgdisk -h 1:3 $disk";
  // `none` is a step that changes nothing, for the cases in which a place has to be filled.
  // `basic` is the table that the disk had before the image came, with a partition from 4 to 84
  // MiB.
  const Step none = shell("true"), basic = table("label: gpt\\n4M,80M");
  // The former table of a dynamic disk: a partition for the database and one for the data. Its
  // database is not there, so the copy must not keep the disk from being searched.
  const Step dynamic =
      table("label: gpt\\n1M,1M,5808C8AA-7E8F-42E0-85D2-E1E90434CFB3\\n4M,80M,AF9B60A0-1431-4F62-BC68-3311714A69AD");
  // The order of the members is that of the history: the former table, then the image with its
  // command, then the loss.
  const struct {
    Step former;
    std::string imageEndsWith;
    Step loss;
    // With the entry "2:21+10", the image's own second copy was believed. Without it, the empty
    // partition can't be known, and only the two finds come back.
    std::string after;
    // How many partitions of 20 MiB the MBR has beside the GPT afterwards. It is 0 where the image
    // had no hybrid MBR.
    int hybridEntries = 0;
  } cases[] = {{basic, "true", none, "gpt 1:1+20 2:21+10 3:31+20"},
               {basic, "true", zeroed(64 * MiB - 1, 1), "gpt 1:1+20 2:31+20"},
               {basic, "true", asByWindows, "gpt 1:1+20 2:31+20"},
               {dynamic, "true", asByWindows, "gpt 1:1+20 2:31+20"},
               {basic, asHybrid, none, "gpt 1:1+20 2:31+20", 2},
               {dynamic, asHybrid, none, "gpt 1:1+20 2:31+20", 2},
               {none, asHybrid, none, "gpt 1:1+20 2:31+20", 2}};
  // The table has a row for each way in which the protective entry tells less about the end of the
  // image.
  for (const auto& given : cases) {
    // The place of the row in the table, counted from 0, as the rows have no names.
    SCOPED_TRACE(&given - cases);
    DiskImage disk(diskSectors);
    // The former table is written first and its second copy at 200 MiB survives, because the image
    // covers only the first 64 MiB.
    build(disk, {given.former, image(given.imageEndsWith), given.loss});
    SearchedDisk search(disk.path(), undelete_class::quick);
    // The partition of the former table, from 4 to 84 MiB, would hold the find at 31 MiB. It has
    // no doubt here, so that table counts for nothing.
    EXPECT_EQ(describe(search), "1+20 31+20");
    ASSERT_TRUE(queueChosenPartitions(search.finds));
    EXPECT_EQ(search.commit(), "");
    // Nothing from 4 MiB on may appear, and in the rows without the image's copy nothing at 21 MiB
    // either.
    EXPECT_EQ(describeTable(disk), given.after);
    // Reads the MBR although a GPT is there, and counts entries with 40960 sectors, which are 20
    // MiB, and the type of Linux. The protective entry has another type and isn't counted.
    EXPECT_EQ(outputOf("sfdisk -d -Y dos " + disk.path() + " | grep -c 'size= *40960, type=83'"),
              std::to_string(given.hybridEntries) + "\n");
  }
}

// Tools that change a GPT often leave the hybrid MBR as it was. A GPT must not be taken for an old
// one just because the MBR names other limits.
TEST(GptCopies, CountWhereAHybridMbrHasNotFollowedEachChange) {
  // The change that only the GPT follows, and the table that has to come back. In the first two,
  // the third partition grows from 20 to 60 MiB. In the last one, it is deleted and a new one
  // begins at 95 MiB, while the MBR still names the old place.
  const std::pair<std::string, std::string> cases[] = {
      {"sgdisk -h 1:3 $disk; echo ',60M' | sfdisk -N 3 $disk", "gpt 1:1+20 2:31+60 3:91+60"},
      {"sgdisk -h 3 $disk; echo ',60M' | sfdisk -N 3 $disk", "gpt 1:1+20 2:31+60 3:91+60"},
      {"sgdisk -h 3 $disk; sfdisk --delete $disk 3; echo '95M,20M' | sfdisk -a $disk", "gpt 1:1+20 2:31+60 3:95+20"}};
  for (const auto& [change, after] : cases) {
    DiskImage disk(diskSectors);
    // The ext4 at 81 MiB crosses the limit at 91 MiB between the second partition and the third,
    // so it fits neither and must not win against the table. The first copy is lost, which leaves
    // the second one to be judged.
    build(disk, {table("label: gpt\\n1M,20M\\n31M,60M\\n91M,20M"), shell(change), at(1, 20, ext4), at(81, 20, ext4),
                 zeroed(1, 33)});
    SearchedDisk search(disk.path(), undelete_class::quick);
    ASSERT_TRUE(queueChosenPartitions(search.finds));
    // Writes the first copy again from the second one.
    EXPECT_EQ(search.commit(), "");
    // The entries are those after the change, with the lengths that the MBR contradicts.
    EXPECT_EQ(describeTable(disk), after);
  }
}

/// The head of a partition that shows nothing of what it holds.
Step encrypted(std::uint64_t firstMiB) {
  // Random bytes, as the start of an encrypted partition has them. Only the first MiB is written,
  // so what lay behind it stays, as old volumes under a new partition do.
  return shell("head -c 1M /dev/urandom | dd of=$disk bs=1M conv=notrunc seek=" + std::to_string(firstMiB));
}

/// Either may be the older one, and an encrypted partition hardly tells.
TEST(GptCopies, LeaveItToTheUserWhatAHybridMbrContradicts) {
  // The image of a disk of 64 MiB whose MBR names the partition at 31 MiB only. Its first copy is
  // erased, and it is laid over a disk that has a GPT of its own.
  const Step imageOfSmallerDisk = guestDisk(0, 64 * MiB,
                                            {table("label: gpt\\n1M,20M\\n,10M\\n,20M"), at(1, 20, ext4),
                                             at(31, 20, ext4), shell("sgdisk -h 3 $disk"), zeroed(1, 33)});
  // The last part of each expected text, behind "beside", is what the MBR has apart from its
  // protective entry.
  const struct {
    std::vector<Step> history;
    // If the find is wanted, the table that contradicts it loses the entry. If it isn't, the entry
    // of that table stays, as it may be all that is known of an encrypted partition.
    std::string with, without;  // the find at 31 MiB
  } cases[] = {
      {{table("label: gpt\\n1M,20M\\n21M,20M"), imageOfSmallerDisk},
       "gpt 1:1+20 3:31+20 beside 31+20",
       "gpt 1:1+20 2:21+20 beside 31+20"},
      {{at(31, 60, ext4), table("label: gpt\\n1M,20M\\n41M,40M"), shell("sgdisk -h 1:2 $disk"), at(1, 20, ext4),
        bitLocker(41 * MiB, 40 * MiB), zeroed(1, 33), zeroed(diskSectors - 33, 33)},
       "gpt 1:1+20 2:31+60 beside 1+20",
       "gpt 1:1+20 beside 1+20 41+40"},
      // LUKS tells no length.
      {{at(31, 20, ext4), table("label: gpt\\n1M,20M\\n21M,40M\\n61M,20M"), shell("sgdisk -h 1:2:3 $disk"),
        at(1, 20, ext4), at(21, 40, luks), at(61, 20, ext4), zeroed(1, 33), zeroed(diskSectors - 33, 33)},
       "gpt 1:1+20 2:31+20 3:61+20 beside 1+20 21+10 61+20",
       "gpt 1:1+20 2:61+20 beside 1+20 21+40 61+20"},
      // An older table makes the find longer than its volume.
      {{table("label: dos\\n30M,60M,5\\n31M,50M"), table("label: gpt\\n1M,20M\\n31M,20M\\n61M,20M"),
        shell("sgdisk -h 1:2:3 $disk"), at(1, 20, ext4), at(31, 20, ext4), encrypted(61), zeroed(1, 33),
        zeroed(diskSectors - 33, 33)},
       "gpt 1:1+20 2:31+50 beside 1+20 31+50",
       "gpt 1:1+20 beside 1+20 31+20 61+20"},
      // The same where a RAID seemed to be in its way, until the last find proved that gone.
      {{table("label: dos\\n30M,60M,5\\n31M,50M"), table("label: gpt\\n1M,20M\\n31M,20M\\n61M,20M\\n101M,20M"),
        shell("sgdisk -h 2:3 $disk"), at(31, 20, ext4), encrypted(61), at(101, 20, ext4), deleted("4 3 2"),
        raidMember(55 * MiB, 136 * MiB, "1.0", 9)},
       "gpt 1:1+20 2:31+50 3:101+20 beside 31+20 61+20",
       "gpt 1:1+20 2:101+20 beside 31+20 61+20"},
      // Windows has made an encrypted partition longer, and changed only the table that it goes by.
      {{table("label: gpt\\n1M,20M\\n21M,10M\\n31M,40M"), shell("sgdisk -h 2 $disk"), encrypted(21), at(31, 40, ext4),
        deleted("3"), shell("echo ',40M' | sfdisk -q -Y dos -N 2 -w never -W never $disk")},
       "gpt 1:1+20 2:21+10 3:31+40 beside 21+40",
       "gpt 1:1+20 2:21+10 beside 21+40"},
      // It has put one over a partition that only the GPT names.
      {{table("label: gpt\\n1M,20M\\n21M,40M"), shell("sgdisk -h 2 $disk"), deleted("2"),
        shell("echo 41M,20M | sfdisk -q -a -w never -W never $disk"), at(31, 8, ext4), encrypted(21)},
       "gpt 1:1+20 2:41+20 3:31+8 beside 21+40",
       "gpt 1:1+20 2:41+20 beside 21+40"},
      // A new one lies over an encrypted one that was lost, and the find is a file in that.
      {{table("label: gpt\\n1M,20M\\n21M,170M"), shell("sgdisk -h 2 $disk"), at(21, 170, bcache), at(31, 10, ntfs),
        deleted("2"), shell("echo 61M,10M | sfdisk -q -a -w never -W never $disk"), at(61, 10, ext4)},
       "gpt 1:1+20 2:61+10 3:31+10 beside 21+170",
       "gpt 1:1+20 2:61+10 beside 21+170"}};
  for (const auto& given : cases) {
    // A new disk for each of the two, as both write.
    for (const bool isWanted : {true, false}) {
      DiskImage disk(diskSectors);
      build(disk, given.history);
      SearchedDisk search(disk.path(), undelete_class::quick);
      // The automatic way may not decide this by itself in either direction.
      EXPECT_FALSE(queueChosenPartitions(search.finds));
      // Starts from nothing, so that only the predicate counts.
      unqueueChosenPartitions(search.finds);
      // Without the wish, everything but the find at 31 MiB is taken, so the difference between
      // the two results comes from this find alone.
      applyChosenPartitions(search.finds,
                            [&](const FoundPartition& find) { return isWanted || find.start != 31 * MiB; });
      EXPECT_EQ(search.commit(), "");
      // Reads the sector as an MBR and prints all entries that aren't protective. Cut at "=" and
      // ",", a line has its start in the second field and its length in the fourth. Both are
      // printed as whole MiB, rounded down.
      const std::string besideGpt = "sfdisk -d -Y dos " + disk.path() +
                                    " | awk -F '[=,]' '/start/ && !/=ee/ { printf \" %d+%d\", $2 / 2048, $4 / 2048 }'";
      // Both tables in one text, as a change in only one of them would be just the contradiction
      // that this is about.
      EXPECT_EQ(describeTable(disk) + " beside" + outputOf(besideGpt), isWanted ? given.with : given.without);
      // The rest is about a find that was turned down, so the first of the two runs has nothing
      // more to show.
      if (isWanted) continue;
      // Opens the same disk again, as a user would on another day. Nothing but the disk itself can
      // remember the decision.
      SearchedDisk next(disk.path(), undelete_class::quick);
      queueChosenPartitions(next.finds);
      // No find may be queued this time. If one were, the automatic way would bring back on the
      // second run what the user turned down on the first.
      EXPECT_EQ(std::ranges::count(next.finds, FoundPartition::queued, &FoundPartition::state), 0)
          << "the next search overrides the user";
    }
  }
}

TEST(GptCopies, AreReplacedWithWhatStoodBesideThemUnlessItIsOlder) {
  DiskImage disk(diskSectors);
  // The GPT has partitions of 20 MiB at 1, 31 and 61 MiB, and the hybrid MBR has the same. The two
  // ext4 contradict them: one goes on to 31 MiB, the other begins at 41 MiB within the second
  // partition. Then both copies are erased, and only the MBR keeps the old limits.
  build(disk, {table("label: gpt\\n1M,20M\\n31M,20M\\n61M,20M"), shell("sgdisk -h 1:2:3 $disk"), at(1, 30, ext4),
               at(41, 40, ext4), zeroed(1, 33), zeroed(diskSectors - 33, 33)});
  SearchedDisk search(disk.path(), undelete_class::quick);
  ASSERT_TRUE(queueChosenPartitions(search.finds));
  EXPECT_EQ(search.commit(), "");
  // The two finds alone. None of the three old places comes back.
  EXPECT_EQ(describeTable(disk), "gpt 1:1+30 2:41+40");
  // Drops the head of the dump and keeps start and length of each entry. The protective entry
  // takes sectors 1 to 2047, and the first partition follows with 61440 sectors, which are 30 MiB:
  // its entry has grown with the find. The entries for 31 and 61 MiB are gone, since they would
  // cross the newer partitions.
  EXPECT_EQ(outputOf("sfdisk -d -Y dos " + disk.path() + " | sed 1,/^$/d | tr -s ' ' | cut -d, -f1,2 | cut -d: -f2"),
            " start= 1, size= 2047\n start= 2048, size= 61440\n");
}

// A system that goes by the MBR and one that goes by the GPT must never see partitions that cross.
// Each commit therefore has to bring the MBR in line, also when another one comes later.
TEST(HybridMbr, FollowsPartitionsThatComeBackOneCommitAfterTheOther) {
  const Step hybrid = [](DiskImage& disk) {
    // Three partitions of 20 MiB that both tables name.
    build(disk, {table("label: gpt\\n1M,20M\\n31M,20M\\n61M,20M"), shell("sgdisk -h 1:2:3 $disk")});
  };
  // Both copies of the GPT go, 33 sectors each, while sector 0 with the hybrid MBR stays.
  const Step lost = [](DiskImage& disk) { build(disk, {zeroed(1, 33), zeroed(diskSectors - 33, 33)}); };
  // Windows goes by the MBR alone, and has put a partition where the GPT had deleted one.
  const Step ownOfWindows = [](DiskImage& disk) {
    // Deleting the second partition changes only the GPT, so the MBR goes on naming 41 to 81 MiB,
    // and there the NTFS lies. The older ext4 from 31 MiB on reaches into it.
    build(disk, {at(31, 60, ext4), table("label: gpt\\n1M,20M\\n41M,40M"), shell("sgdisk -h 1:2 $disk"), deleted("2"),
                 at(41, 40, ntfs)});
  };
  const Step encryptedBehindIt = [](DiskImage& disk) {
    // The MBR alone still names both partitions, and the second one has bytes that show no kind.
    // The NTFS of 60 MiB from 31 MiB on is older and would lie over both.
    build(disk, {at(31, 60, ntfs), table("label: gpt\\n1M,20M\\n31M,30M\\n61M,30M"), shell("sgdisk -h 2:3 $disk"),
                 deleted("2 3"), encrypted(61)});
  };
  const Step activeAndEmpty = [](DiskImage& disk) {
    // The partition at 61 MiB is deleted from the GPT, and its first sector is empty. Byte 462 is
    // 446 + 16, where the second entry of the MBR has its mark for the active partition.
    build(disk, {at(31, 60, ext4), table("label: gpt\\n1M,20M\\n61M,60M"), shell("sgdisk -h 2 $disk"), deleted("2"),
                 zeroed(61 * MiB, 1), shell("printf '\\200' | dd of=$disk bs=1 seek=462 conv=notrunc")});
  };
  // Histories that have several commits show whether the second one still fits what the first one
  // left.
  const struct {
    std::vector<Step> history;
    // The start of the find in MiB that this commit brings back. The first two rows bring back the
    // same two finds in opposite orders, which leads to different MBRs in between but to the same
    // one at the end.
    std::vector<std::pair<std::uint64_t, std::string>> commits;  // what comes back, and the entries afterwards
  } cases[] = {{{hybrid, at(1, 30, ext4), at(41, 40, ext4), lost}, {{1, "1+30 31+20 61+20"}, {41, "1+30"}}},
               {{hybrid, at(1, 30, ext4), at(41, 40, ext4), lost}, {{41, "1+20"}, {1, "1+30"}}},
               {{hybrid, at(31, 15, ntfs), at(47, 30, ext4), lost}, {{47, "1+20 31+16"}, {31, "1+20 31+15"}}},
               {{ownOfWindows}, {{31, "1+20 41+40"}}},
               {{encryptedBehindIt}, {{31, "31+30 61+30"}}},
               {{activeAndEmpty}, {{31, "0+199 active"}}},
               {{table("label: gpt\\n1M,20M\\n31M,20M\\n101M,20M"), shell("sgdisk -h 1:2:3 $disk"), deleted("1 2"),
                 at(1, 60, ext4)},
                {{1, "1+60 101+20"}}}};
  for (const auto& [history, commits] : cases) {
    DiskImage disk(diskSectors);
    build(disk, history);
    // The disk goes from one commit to the next and isn't built anew.
    for (const auto& [chosen, entries] : commits) {
      // A new search each time, so what the last commit wrote is read from the disk.
      SearchedDisk search(disk.path(), undelete_class::quick);
      // Takes exactly one find. The start is worked out once when the lambda is made.
      applyChosenPartitions(search.finds,
                            [start = chosen * MiB](const FoundPartition& find) { return find.start == start; });
      EXPECT_EQ(search.commit(), "");
      // Prints the entries of the MBR with a blank between them: `s` is empty for the first one.
      // The protective entry is printed only if it is the active one. For a disk of 409600 sectors
      // it then reads "0+199 active", as 409599 / 2048 is rounded down.
      EXPECT_EQ(
          outputOf("sfdisk -d -Y dos " + disk.path() +
                   " | awk -F '[=,]' '/start/ && (!/=ee/ || /bootable/) { printf s \"%d+%d\", $2 / 2048, $4 / 2048; "
                   "if (/bootable/) printf \" active\"; s = \" \" }'"),
          entries);
    }
  }
}

// The limits in a hybrid MBR help to find partitions. What lies at odd places within such a
// partition is a file of it and must not be offered.
TEST(HybridMbr, LeadsToNoFilesOfThePartitionsThatItNames) {
  DiskImage disk(diskSectors);
  // The partition from 61 to 191 MiB has no volume of its own at its start. Two images lie in it,
  // both 40 sectors behind a MiB. Then both partitions are deleted from the GPT, while the MBR
  // still names the second one.
  build(disk, {table("label: gpt\\n1M,20M\\n61M,130M"), shell("sgdisk -h 2 $disk"), at(1, 20, ext4),
               volume(70 * MiB + 40, 20 * MiB, ext4), volume(90 * MiB + 40, 20 * MiB, fat16), deleted("1 2")});
  SearchedDisk search(disk.path(), undelete_class::quick);
  // Only the volume of the first partition, and without a word about the other two.
  EXPECT_EQ(describe(search), "1+20");
  // As the images aren't offered, they can't raise a question either.
  EXPECT_TRUE(queueChosenPartitions(search.finds));
}

// If the table that is used may lack a partition which the MBR still names, the user has to learn
// of that place.
TEST(HybridMbr, IsWarnedOfWhereItMayKnowMoreThanTheGpt) {
  // With the header alone gone, the entries of the first copy are still there. With all 33 sectors
  // gone, only the second copy at the disk's end is left.
  for (const std::uint64_t lostSectors : {1, 33}) {  // the header, or all of the first copy
    DiskImage disk(diskSectors);
    // The hybrid MBR keeps the partition from 41 to 91 MiB that the GPT has lost. The new
    // partition from 31 to 91 MiB is entered with -w never and -W never, so that sfdisk wipes
    // neither the old signatures nor the volume. The random bytes at 41 MiB could be an encrypted
    // partition or a part of the ext4.
    build(disk, {table("label: gpt\\n41M,50M"), shell("sgdisk -h 1 $disk"), deleted("1"), at(31, 60, ext4),
                 shell("echo 31M,60M | sfdisk -q -a -w never -W never $disk"), encrypted(41), zeroed(1, lostSectors)});
    SearchedDisk search(disk.path(), undelete_class::quick);
    ASSERT_TRUE(queueChosenPartitions(search.finds));
    // One place is named in the second case, none in the first. The u keeps both numbers unsigned,
    // like size().
    EXPECT_EQ(findPlacesLeftOut(search.disk()).size(), lostSectors == 1 ? 0u : 1u);
  }
}

// The same bytes give different tables when sectors have another size. An image made with sectors
// of 512 bytes can lie on a disk that has sectors of 4096, and its numbers must then be read in
// the small ones.
TEST(LargeSectors, HideNoTableThatCountsInSmallOnes) {
  // Used twice: within an image in the middle of the disk, and for the disk as a whole.
  const std::vector<Step> partitioned = {table("label: gpt\\n1M,10M"), at(1, 10, ext4)};
  // The disk, and what the only find is said to lie in. An image within the disk is called so,
  // while a table from the disk's start on is named with the size of the sectors that it counts
  // in.
  const std::pair<Step, std::string> cases[] = {
      {guestDisk(20 * MiB, 12 * MiB, {table("label: dos\\n1M,10M"), at(1, 10, ext4)}), "disk image"},
      {guestDisk(20 * MiB, 12 * MiB, partitioned), "disk image"},
      {guestDisk(0, diskSectors, partitioned), "GPT (512 B/sector)"},
      // Counted in large sectors, the extended table would lie in the first logical partition.
      {guestDisk(0, diskSectors,
                 {table("label: dos\\n1M,,5\\n2M,40M\\n60M,20M"), at(2, 40, fat32), at(60, 20, ext4),
                  copied(60 * MiB + 2, 8 * MiB, 1)}),
       "MBR (512 B/sector)"},
  };
  for (const auto& [step, host] : cases) {
    DiskImage disk(diskSectors);
    step(disk);
    // The addition tells the engine to show the image with sectors of 4096 bytes. The steps before
    // have written it in sectors of 512 bytes.
    SearchedDisk search(disk.path() + ",4096", undelete_class::quick);
    // Ends the test if there isn't exactly one find, because the next lines take the first one.
    ASSERT_EQ(search.finds.size(), 1u);
    EXPECT_EQ(Common::toUtf8(search.finds[0].liesIn), host);
    // The last part is about an MBR only, as the loop goes on with the next case otherwise.
    if (!host.starts_with("MBR")) continue;
    // Ticks the find although it has a doubt, which a user may do.
    applyChosenPartitions(search.finds, [](const FoundPartition&) { return true; });
    // A new table for large sectors would take the place of one that still counts for somebody who
    // uses small ones.
    EXPECT_TRUE(tableReplacesForeignBytes(search.finds[0].disk));
  }
}

// Dynamic disks keep their volumes in a database of their own. As long as a GPT says that a disk
// is one, it must not be treated like a basic disk that has lost its partitions.
TEST(DynamicDisks, AreLeftOutWhileAGptSaysSo) {
  // Both kinds of damage leave the entries of the GPT as they are: the first one takes sector 0,
  // the second one only the signatures.
  for (const Step& damage : {zeroed(0, 1), shell("wipefs -qaf $disk")}) {
    DiskImage disk(diskSectors);
    // The first partition is the one for the database, the second one for the volumes, as their
    // types say. No database is written. The ext4 at 10 MiB is the bait that a search would offer.
    build(disk,
          {table("label: gpt\\n1M,1M,5808C8AA-7E8F-42E0-85D2-E1E90434CFB3\\n,,AF9B60A0-1431-4F62-BC68-3311714A69AD"),
           at(10, 10, ext4), damage});
    // Nothing is searched, since the first copy still names the dynamic disk.
    EXPECT_TRUE(SearchedDisk(disk.path(), undelete_class::quick).regions.empty());
    // Takes the first copy, 33 sectors from sector 1 on. Now only the second copy speaks of a
    // dynamic disk, and neither it nor a database bears that out.
    zeroed(1, 33)(disk);
    EXPECT_FALSE(SearchedDisk(disk.path(), undelete_class::quick).regions.empty())
        << "a copy without a database is stale";
  }

  // The same where a hybrid MBR came with an image whose first partition is that of the copy.
  DiskImage reused(diskSectors);
  // The old table of the dynamic disk has its copy at the disk's end. The image brings a basic GPT
  // and a hybrid MBR, and both tables have the same first partition from 1 to 21 MiB, which
  // therefore proves neither.
  build(reused, {table("label: gpt\\n1M,20M\\n,1M,5808C8AA-7E8F-42E0-85D2-E1E90434CFB3\\n"
                       ",60M,AF9B60A0-1431-4F62-BC68-3311714A69AD"),
                 guestDisk(0, 64 * MiB,
                           {table("label: gpt\\n1M,20M\\n,10M\\n,20M"), at(1, 20, ext4), at(31, 20, ext4),
                            shell("sgdisk -h 3 $disk"), zeroed(1, 33)})});
  // The disk is searched, but the find at 31 MiB lies in the old partition for dynamic volumes and
  // gets that doubt.
  EXPECT_EQ(describe(SearchedDisk(reused.path(), undelete_class::quick)), "1+20 31+20(in dynamic Windows)");
}

// Without the database, nobody knows how many volumes there were or where they lay. The user may
// know, and can tick them one by one over several runs, while the room that isn't ticked must stay
// reserved.
TEST(DynamicDisks, WithoutTheirDatabaseGiveBackVolumesThatTheUserKnows) {
  // Their room keeps an entry, but of no type that Windows knows.
  const std::string noneBack = "2082+204800 0B610552\n", esp = "307200+81920 C12A7328\n";
  // The room is split around the second volume: 122880 sectors in front, 40960 for the volume and
  // 40960 behind it are the 204800 again. Only the middle one has the type of an ordinary Windows
  // partition.
  const std::string secondBack = "2082+122880 0B610552\n124962+40960 EBD0A0A2\n165922+40960 0B610552\n";
  // The first volume fills the front part exactly, 60 * 2048 = 122880 sectors, so the number of
  // entries stays the same and only a type changes.
  const std::string bothBack = "2082+122880 EBD0A0A2\n124962+40960 EBD0A0A2\n165922+40960 0B610552\n";
  // Here the second volume isn't brought back, so all of the 81920 sectors behind the first one
  // stay in one entry.
  const std::string firstBack = "2082+122880 EBD0A0A2\n124962+81920 0B610552\n";
  // The partition for the database has sectors 34 to 2081, and that for the volumes follows at
  // once. The volumes thus begin at a sector that isn't a multiple of 2048.
  const Step dynamic = table(
      "label: gpt\\nfirst-lba: 34\\nstart=34,size=2048,type=5808C8AA-7E8F-42E0-85D2-E1E90434CFB3\\n"
      "start=2082,size=204800,type=AF9B60A0-1431-4F62-BC68-3311714A69AD");
  // A partition outside the dynamic room, which exists as an ordinary one beside it. The options
  // keep sfdisk from wiping anything.
  const Step withEsp = shell("echo 150M,40M,U | sfdisk -q -a -w never -W never $disk");
  // The first one ends at 2082 + 122880 = 124962, where the second one begins. That one ends at
  // 165922, and the room behind it is free.
  const Step first = volume(2082, 60 * MiB, ntfs), second = volume(124962, 20 * MiB, ntfs);
  // The rest lies on another disk.
  const auto pieceAt = [](std::uint64_t start) {
    // Makes an NTFS of 80 MiB in a file and copies only as much of it as fits into the room:
    // 206882 - 124962 = 81920 sectors, which is 40 MiB. Its boot record tells the full length, so
    // the piece can be known as one.
    return shell("truncate -s 80M $disk.v; " + ntfs + " $disk.v 2>&1; dd if=$disk.v of=$disk conv=notrunc seek=" +
                 std::to_string(start) + " count=" + std::to_string(206882 - start) + "; rm $disk.v");
  };
  // The first MiB: sector 0, the first copy of the GPT and nearly all of the database's partition,
  // which ends at sector 2081.
  const Step lost = zeroed(0, MiB);
  struct Run {
    // The starts in MiB, rounded down: 2082 gives 1 and 124962 gives 61.
    Sectors ticked;  // none: the automatic way
    // The whole table after this run, not only what is new.
    std::string after;
  };
  // In the first history, the automatic way restores the table twice without a volume, then the
  // user ticks one after the other. The second has both ticked at once and must end with the same
  // table. Without the extra partition, the automatic way has nothing sure to write, and there is
  // no table until the first tick.
  const struct {
    std::vector<Step> history;
    std::vector<Run> runs;
  } cases[] = {
      {{withEsp, at(150, 40, fat32), first, second, lost},
       {{{}, noneBack + esp},
        {{}, noneBack + esp},
        {{61}, secondBack + esp},
        {{}, secondBack + esp},
        {{1}, bothBack + esp}}},
      {{withEsp, at(150, 40, fat32), first, second, lost}, {{{1, 61, 150}, bothBack + esp}}},
      {{first, second, lost}, {{{}, ""}, {{61}, secondBack}, {{1}, bothBack}}},
      {{first, pieceAt(124962), lost}, {{{}, ""}, {{1, 61}, firstBack}, {{}, firstBack}, {{61}, firstBack}}},
      // It has got an image with an MBR since, of which the first partition is lost as well.
      {{at(20, 30, ext4), lost}, {{{}, "40960+61440 83\n"}}},
  };
  // The histories are independent of each other, the runs within one aren't.
  for (const auto& given : cases) {
    DiskImage disk(diskSectors);
    // The dynamic table comes first in every history, so it isn't repeated in the rows.
    build(disk, {dynamic});
    build(disk, given.history);
    // The disk stays the same from run to run, so each one starts with the table that the last one
    // has written. This shows that a reserved room is recognized as such later.
    for (const Run& run : given.runs) {
      // Both numbers count from 0 and tell which step of which history has failed.
      SCOPED_TRACE(testing::Message() << "case " << &given - cases << ", run " << &run - given.runs.data());
      SearchedDisk search(disk.path(), undelete_class::quick);
      const auto isTicked = [&](const FoundPartition& find) {
        return std::ranges::count(run.ticked, find.start / MiB) != 0;
      };
      // Either the automatic way or the ticks, not both. The first function returns something and
      // the second doesn't need to, so the cast to void gives both branches the same type.
      run.ticked.empty() ? void(queueChosenPartitions(search.finds)) : applyChosenPartitions(search.finds, isTicked);
      // Has to succeed also in the runs that have nothing to write.
      EXPECT_EQ(search.commit(), "");
      // sed takes start, length and up to eight characters of the type from each line of the dump.
      // The type of an MBR entry is shorter, as in "83". Sorting by the start makes the order
      // independent of the numbers of the entries.
      EXPECT_EQ(outputOf("sfdisk -d " + disk.path() +
                         " | sed -En 's/.*start= *([0-9]+), size= *([0-9]+), type=(.{1,8}).*/\\1+\\2 \\3/p' | sort -n"),
                run.after);
    }
  }
}

// Works on images of disks that Windows itself has made dynamic, so the layout of the database
// isn't our own idea of it.
TEST(DynamicDisks, OfWindowsGiveBackWholeVolumesOnly) {
  const auto sample = findSample("dynamic/windows-2008r2.tar.xz");
  // The samples are large and not at hand everywhere. Without them the test counts as skipped, not
  // as passed.
  if (!sample) GTEST_SKIP() << "SALVADEX_SAMPLES has no dynamic disks";
  // Holds the unpacked images and has to live until the last disk is copied from it.
  const TemporaryFolder folder;
  runTool("tar -xSf " + sample->string() + " -C " + folder.path());
  // What a disk had at its first MiB before it became dynamic. The database's last header lies in it.
  const Step older = [](DiskImage& disk) { build(disk, {copied(2079, 40, 3), at(1, 30, ext4), copied(40, 2079, 3)}); };
  // The first sector of the mirrored volume as it lies on the second disk.
  const Sectors ofMirror = {65664};
  // Striped and RAID-5 disks hold only pieces of their volumes, so nothing of them may come back.
  // A half of a mirror holds all of it.
  const struct {
    std::string name;
    std::vector<Step> history;
    // The first sectors of the volumes that come back. Only whether there are any decides below if
    // the disk may change.
    Sectors back;
    // What the search lists. By default the same as what comes back, so only rows in which a find
    // is shown and left alone need to name it.
    Sectors found = back;
    undelete_class::Method method = undelete_class::complete;
  } disks[] = {{"striped-1", {zeroed(0, 1)}, {}},
               {"raid5-1", {zeroed(0, 1)}, {}},
               {"mirrored-1", {zeroed(0, 1)}, {128}},
               {"mirrored-2", {zeroed(0, 1)}, {}},
               {"mirrored-2", {zeroed(0, 34)}, {}},
               {"mirrored-2", {zeroed(0, MiB)}, {}, ofMirror, undelete_class::quick},
               {"mirrored-2", {older, zeroed(0, MiB)}, {}, {MiB, 65664}}};
  for (const auto& given : disks) {
    SCOPED_TRACE(given.name);
    // 102400 sectors are 50 MiB, the size of the sample images.
    DiskImage disk(102400), before(102400);
    // The images lie somewhere below the folder, so they are looked up by the end of their names.
    runTool("cp $(find " + folder.path() + " -name '*" + given.name + ".img') " + disk.path());
    build(disk, given.history);
    before.put(disk, 0);
    // The method is that of the row: complete, unless it says something else.
    SearchedDisk search(disk.path(), given.method);
    // The result isn't looked at, as a row only tells what is found and whether something is
    // written.
    queueChosenPartitions(search.finds);
    EXPECT_EQ(search.commit(), "");
    Sectors found;
    // In the order in which the search has them, without sorting, so the rows have to name them in
    // that order.
    for (const FoundPartition& find : search.finds) found.push_back(find.start);
    EXPECT_EQ(found, given.found);
    // Both must be empty or neither: with nothing to bring back, not a single sector may change,
    // and otherwise something has to be written.
    EXPECT_EQ(changedSectors(before, disk).empty(), given.back.empty());
  }

  // The last part opens both disks of the mirror at once. The second one has lost its first MiB,
  // and the other one is whole.
  DiskImage lost(102400), other(102400);
  runTool("cp $(find " + folder.path() + " -name '*mirrored-1.img') " + other.path());
  runTool("cp $(find " + folder.path() + " -name '*mirrored-2.img') " + lost.path());
  zeroed(0, MiB)(lost);
  // Paths are joined with a colon to open several disks as one group. The database of the whole
  // disk also describes the volumes on the damaged one, so that one isn't taken for a disk with
  // lost partitions.
  EXPECT_TRUE(SearchedDisk(lost.path() + ":" + other.path(), undelete_class::quick).regions.empty())
      << "the other half knows what lies there";
}

// A user may stop a search and recover what is there by then. Places that the search hasn't
// reached must then count as taken, not as free.
TEST(StoppedSearches, LeaveWhatTheyHaveNotComeToAsItIs) {
  DiskImage disk(diskSectors), before(diskSectors);
  // The F2FS fills the second half of the disk up to the end, where a GPT would put its second
  // copy. The image at the start makes the new table a GPT.
  build(disk, {at(100, 100, f2fs), guestDisk(0, 24 * MiB, {table("label: gpt\\n1M,8M")})});
  // More than a step of the search looks at.
  for (std::uint64_t first = 41; first < 89; first += 4) at(first, 4, swap)(disk);
  before.put(disk, 0);
  // Ends after the first step that has found something. The swap areas from 41 MiB on give it more
  // than enough to do in front of 100 MiB.
  SearchedDisk search(disk.path(), undelete_class::complete, 1);
  // What the test rests on: the F2FS isn't known yet. If the search came to it in its first step,
  // the rest would prove nothing.
  ASSERT_TRUE(search.foreignVolumes.empty());
  queueChosenPartitions(search.finds);
  EXPECT_EQ(search.commit(), "");
  // Only the beginning is compared, since how many of the swap areas one step finds isn't the
  // point here.
  EXPECT_THAT(describeTable(disk), testing::StartsWith("gpt 1:1+8 2:41+4"));
  // Each changed sector has to be in front of the F2FS. The second copy of the GPT therefore can't
  // be at the disk's end.
  EXPECT_THAT(changedSectors(before, disk), testing::Each(testing::Lt(100 * MiB)));
}

// A newer volume over the contents of a mirror proves that the mirror is gone. That takes a look
// at these contents, and a sector that can't be read is no proof.
TEST(DamagedPlaces, DontProveThatAMirrorIsGone) {
  // First without a fault, to show that the proof works, then with a fault at two places that
  // matter for it.
  for (const char* fault : {"", "read at 2048 fails", "read at 2176 fails"}) {
    DiskImage disk(diskSectors);
    // The exFAT begins at sector 63, behind the superblock of the mirror in sector 8, so the mark
    // of the mirror stays.
    build(disk, {raidMember(0, diskSectors, "1.2"), emptyTable, volume(63, 40 * MiB - 63, exFat)});
    setenv("SALVADEX_FAULTS", fault, 1);
    const SearchedDisk search(disk.path(), undelete_class::quick);
    setenv("SALVADEX_FAULTS", "", 1);
    // An empty fault begins with a zero, so the condition is true for the other two only. For them
    // the mirror is still believed to have the whole disk, and the find gets a doubt.
    EXPECT_EQ(describe(search), *fault ? "0+40(in Linux RAID) Linux RAID:0+200" : "0+40") << fault;
  }
}

// A volume whose folders can't be read looks much like one whose folders were overwritten. Only
// the second is a reason to give an older volume the preference.
TEST(DamagedPlaces, DontMakeAVolumeOneThatWasOverwritten) {
  // Both places count from the volume's start at sector 2048. 32 sectors behind it, at 16 KiB,
  // lies the file table of the NTFS. 8 sectors behind it, at 4 KiB, lie the group descriptors of
  // the ext4.
  const std::string mftOfNtfs = "read at 2080 fails", groupsOfExt4 = "read at 2056 fails";
  for (const auto& [command, fault] : {std::pair(ntfs, mftOfNtfs), {ext4, groupsOfExt4}}) {
    DiskImage disk(diskSectors);
    // The old ext4 from 50 to 70 MiB is under the new volume from 1 to 101 MiB. Only one of them
    // can come back.
    build(disk, {emptyTable, at(50, 20, oldExt4), at(1, 100, command)});
    setenv("SALVADEX_FAULTS", fault.c_str(), 1);
    SearchedDisk search(disk.path(), undelete_class::quick);
    setenv("SALVADEX_FAULTS", "", 1);
    queueChosenPartitions(search.finds);
    EXPECT_EQ(search.commit(), "");
    // The large volume comes back although its most telling sector is unreadable, and the older
    // one doesn't.
    EXPECT_EQ(describeTable(disk), "dos 1:1+100") << fault;
  }
}

// A slow place should cost its time once. If it were read again for each find that it matters to,
// a damaged disk would keep the user waiting many times over.
TEST(DamagedPlaces, HoldTheSearchUpOnceForAllFinds) {
  DiskImage disk(diskSectors);
  // The hybrid MBR names a partition from 31 to 131 MiB whose start shows no kind, and both copies
  // of the GPT are erased. Each find within it thus raises the question of what lies at its start.
  build(disk, {table("label: gpt\\n31M,100M"), shell("sgdisk -h 1 $disk"), encrypted(31), zeroed(1, 33),
               zeroed(diskSectors - 33, 33)});
  // Five finds, one after the other, all within that partition.
  for (const std::uint64_t first : {41, 51, 61, 71, 81}) at(first, 10, ext4)(disk);
  // 63488 is 31 * 2048, the first sector of the partition that the MBR names.
  setenv("SALVADEX_FAULTS", "read at 63488 takes 1", 1);
  // From a clock that only goes forward, so a change of the system's time can't spoil the
  // measurement.
  const std::uint64_t start = Common::steadyTimeMillis();
  SearchedDisk search(disk.path(), undelete_class::quick);
  // In milliseconds. The limit is far above what a single slow read needs, so the test doesn't
  // depend on how fast the computer is otherwise.
  EXPECT_LT(Common::steadyTimeMillis() - start, 15000u);
  setenv("SALVADEX_FAULTS", "", 1);
  // It stays unclear whether the finds are files in an encrypted partition, so the user is asked.
  EXPECT_FALSE(queueChosenPartitions(search.finds));
}

// A fault alone is no sign of a RAID. If it counted as one, every disk with a bad sector there
// would refuse to give its partitions back.
TEST(DamagedPlaces, WhereARaidWouldHaveItsMarkKeepNoPartitionLost) {
  DiskImage disk(diskSectors);
  build(disk, {table("label: dos"), at(50, 20, ext4)});
  // Sector 8 is at 4 KiB, where a member of a Linux RAID of version 1.2 has its superblock.
  setenv("SALVADEX_FAULTS", "read at 8 fails", 1);
  SearchedDisk search(disk.path(), undelete_class::quick);
  setenv("SALVADEX_FAULTS", "", 1);
  EXPECT_TRUE(queueChosenPartitions(search.finds));
  EXPECT_EQ(search.commit(), "");
  // The partition comes back as if the sector could be read and had nothing in it.
  EXPECT_EQ(describeTable(disk), "dos 1:50+20");
}

// Some worn-out drives take each write without an error and keep nothing of it. Success then can't
// be told from the answers to the writes, but only from what can be read afterwards.
TEST(WornOutDisks, AreNamedWhenTheyKeepNothing) {
  // An MBR is one sector and a GPT several with checksums, so both ways of writing have to notice
  // it.
  for (const char* label : {"label: dos", "label: gpt"}) {
    DiskImage disk(diskSectors);
    build(disk, {table(label), at(50, 20, ext4)});
    // Set while the disk is opened and kept by it, so it still holds during the commit below,
    // after the variable is empty again.
    setenv("SALVADEX_FAULTS", "write 1- lost", 1);
    SearchedDisk search(disk.path(), undelete_class::quick);
    setenv("SALVADEX_FAULTS", "", 1);
    EXPECT_TRUE(queueChosenPartitions(search.finds));
    // Only the beginning is compared. That the commit reports a failure at all is what matters: a
    // silent success would let the user believe that the partition is back.
    EXPECT_THAT(search.commit(), testing::StartsWith("failed"));
  }
}

/// A quick search doesn't see the marks of the same day, which would raise a question about what lies over them.
TEST(HalfMirrorsOfAnOlderGpt, CastNoDoubtOnANewerVolume) {
  DiskImage disk(diskSectors);
  // The marks of both halves lie at the ends of their partitions, just in front of 61 and 141 MiB,
  // and thus within the ext4 that goes from 1 to 199 MiB. Their old GPT lives on in its second
  // copy, since only sector 0 is cleared.
  build(disk, {table("label: gpt\\n1M,60M\\n61M,80M"), raidMember(MiB, 60 * MiB, "1.0"),
               raidMember(61 * MiB, 80 * MiB, "1.0"), emptyTable, at(1, 198, ext4), zeroed(0, 1)});
  SearchedDisk search(disk.path(), undelete_class::quick);
  // Neither of the two members is noted, and the ext4 has no doubt.
  EXPECT_EQ(describe(search), "1+198");
  EXPECT_TRUE(queueChosenPartitions(search.finds));
}

/// Windows leaves the tables of the older FAT32 whole, and writes nothing where other tools fill sectors with 0xFF.
TEST(ReformattedSticks, PassForNoFatOfTheWholeDisk) {
  // 8 GiB, like a common stick, as the layout of a FAT32 depends on the size.
  DiskImage disk(8192 * MiB);
  // The old FAT32, with a file from a later time than the new exFAT will have.
  build(disk, {at(1, 8191, "mkfs.fat -F 32"), fileInFat(1, 1700000000)});
  // The first sector of the FAT32's table, 32 sectors behind the volume's start. It is kept,
  // because the tool for exFAT may write there.
  const std::vector<std::byte> oldTable = disk.sector(MiB + 32);
  // An exFAT has twelve sectors for its boot region and the same twelve once more as a copy.
  // Sector 9 of each, at MiB + 9 and MiB + 21, is cleared here. The volume is 1 MiB shorter than
  // the FAT32 was.
  build(disk, {at(1, 8190, exFat), fileInExFat(MiB, 1500000000), zeroed(MiB + 9, 1), zeroed(MiB + 21, 1)});
  // Brings the old table's head back, so the tables of the FAT32 seem to be whole under the new
  // volume.
  disk.setSector(MiB + 32, oldTable);
  SearchedDisk search(disk.path(), undelete_class::quick);
  // Only the exFAT. If the old tables passed for those of a FAT that has the whole disk, the exFAT
  // would look like a remain in it.
  EXPECT_EQ(describe(search), "1+8190");
  EXPECT_TRUE(queueChosenPartitions(search.finds));
}

/// Its first table lies where a FAT32 of the whole disk would have the second one.
TEST(SystemPartitions, PassForNoFatOfTheWholeDisk) {
  // 1 GiB, which together with the FAT32 of 512 MiB makes the two places meet.
  DiskImage disk(1024 * MiB);
  // A usual order: the system partition first, another one behind it. The file gives the FAT a
  // time that is later than that of the ext4, so a mistake about the FAT's limits would make the
  // ext4 the older one under it.
  build(disk, {at(1, 512, "mkfs.fat -F 32"), fileInFat(1, 1700000000), at(513, 100, oldExt4), table("label: gpt")});
  SearchedDisk search(disk.path(), undelete_class::quick);
  // Both finds are free of doubt, as neither lies in the other.
  EXPECT_EQ(describe(search), "1+512 513+100");
  EXPECT_TRUE(queueChosenPartitions(search.finds));
}

// An MBR has two types for FAT32. 0x0C tells systems to address it by sectors, 0x0B by cylinders,
// and old systems start only with the one that fits.
TEST(RestoredTypes, Fat32OfTodayIsAddressedBySectors) {
  DiskImage disk(diskSectors);
  // 16065 sectors are a cylinder of 255 heads with 63 sectors each. The second volume begins at 6
  // * 16065 = 96390 and ends with a whole cylinder as well, as old tools did it. The first one
  // begins at a MiB, as tools do today.
  build(disk, {at(1, 40, fat32), volume(6 * 16065, 5 * 16065, fat32)});
  SearchedDisk search(disk.path(), undelete_class::quick);
  ASSERT_TRUE(queueChosenPartitions(search.finds));
  // The volume at 1 MiB, in the modern layout. Here the finds are used in their own order.
  EXPECT_EQ(search.finds.at(0).details->type, 0x0C);
  // The one on the limits of cylinders gets the older type back.
  EXPECT_EQ(search.finds.at(1).details->type, 0x0B);
}

// What lies under a reserved partition is added to the finds by a step of its own. A stop in the
// middle of it must neither lose the find nor have it added a second time.
TEST(ReservedPartitions, ShowWhatLiesUnderThemOnceWhenTheSearchIsStoppedAndContinued) {
  DiskImage disk(diskSectors);
  // The reserved partition has the first 16 MiB and lies over the start of the ext4, so the find
  // is in the way of an entry that exists.
  build(disk, {at(1, 99, ext4), reservedAtStart});
  // One run rarely hits the critical moment. In 30 runs, the stop comes between 0 and 2900
  // microseconds after the start, in steps of 100.
  for (int i = 0; i < 30; ++i) {
    // With 0 finds as enough, the constructor leaves the search to the loop below, which the stop
    // can then interrupt.
    SearchedDisk search(disk.path(), undelete_class::quick, 0);
    // Stands for the button that a user presses while another thread is searching. It uses the
    // search by reference, so it has to be joined before the search is gone.
    std::thread user([&] {
      std::this_thread::sleep_for(std::chrono::microseconds(100 * i));
      search.requestStop();
    });
    // Ends either because all is searched or because of the stop. Both happen, depending on the
    // run.
    while (search.searchStep()) {
    }
    // Before the search goes on, the request has to be made. A late one would stop the second
    // loop, and the result would be incomplete.
    user.join();
    search.continueSearch();
    // Goes on to the end, as nobody asks for a stop any more.
    while (search.searchStep()) {
    }
    // The find exactly once, whenever the stop came. The test ends with the first run that shows
    // something else.
    ASSERT_EQ(describe(search), "1+99(over 1)");
  }
}

// The mark of such a member lies near its end, and it is looked for in a step of its own. If the
// search is stopped in that step, the mark must not pass for looked at.
TEST(HalfMirrors, AreSeenAtTheirEndsWhenTheSearchIsStoppedThereAndContinued) {
  DiskImage disk(diskSectors);
  // The mirror has 1 to 199 MiB, with its only mark near the end. The older ext4 lies in it.
  build(disk, {at(10, 20, oldExt4), emptyTable, raidMember(MiB, 198 * MiB, "0.90")});
  // Slows the read at 300 sectors in front of the mirror's end, so that the stop can be timed to
  // fall into it.
  setenv("SALVADEX_FAULTS", ("read at " + std::to_string(199 * MiB - 300) + " takes 1").c_str(), 1);
  SearchedDisk search(disk.path(), undelete_class::quick, 0);
  // Waits in a thread of its own while the main thread sits in the slow read.
  std::thread user([&] {
    // The first read looks for what has the whole disk.
    std::this_thread::sleep_for(std::chrono::milliseconds(1500));
    // After one and a half seconds, the first slow read is over and the second one is running.
    search.requestStop();
  });
  while (search.searchStep()) {
  }
  // As in the test before, the request has to be made before the search is continued.
  user.join();
  // Clears the stop. The place where the read was interrupted has to be looked at once more.
  search.continueSearch();
  while (search.searchStep()) {
  }
  setenv("SALVADEX_FAULTS", "", 1);
  // If the mirror were missed, the ext4 would appear without a doubt and be brought back in the
  // middle of it.
  EXPECT_EQ(describe(search), "10+20(in Linux RAID) Linux RAID:1+198");
}

// Disks whose first sector can't be read.

const std::string badSector = "read at 0 fails until written", badPhysicalSector = "read at 0-7 fails until written";

/// With a file of 80 MiB.
const std::string fullXfs =
    "v={}; head -c 80M /dev/urandom > $v.f; echo \"/ 0 0 d--755 0 0 image ---644 0 0 $v.f $\" > $v.p; " + xfs +
    " -s size=4096 -d agcount=2 -p $v.p $v; rm $v.f $v.p";

// With sector 0 unreadable, it isn't known whether a table was there. The disk is treated as one
// without a table, and the new sector takes the place of the bad one.
TEST(UnreadableStart, CountsAsEmpty) {
  // Each row has a name, since the output would otherwise show only a number. The fault is sector
  // 0 alone, unless the row names a larger one.
  const struct {
    std::string name;
    std::vector<Step> history;
    std::string found, table;
    // Compared with the disk as it was before the faults, which only the engine sees. A sector
    // that is written again with what it had doesn't appear here.
    Sectors written;
    std::string fault = badSector;
  } cases[] = {
      {"MBR",
       {table("label: dos\\n1M,40M\\n50M,30M"), at(1, 40, ext4), at(50, 30, ext4)},
       "1+40 50+30",
       "dos 1:1+40 2:50+30",
       {0}},
      {"MBR with a loader behind it",
       {table("label: dos\\n1M,40M"), at(1, 40, ext4), bootLoader(60)},
       "1+40",
       "dos 1:1+40",
       {0}},
      {"GPT that has lost a partition",
       {table("label: gpt\\n1M,40M\\n50M,30M\\n100M,20M"), at(1, 40, ext4), at(50, 30, ext4), at(100, 20, ext4),
        deleted("2")},
       "50+30",
       "gpt 1:1+40 2:50+30 3:100+20",
       {0, 1, 2, diskSectors - 33, diskSectors - 1}},
      {"second copy of a GPT",
       {table("label: gpt\\n1M,40M\\n50M,30M"), at(1, 40, ext4), at(50, 30, btrfs)},
       "1+40 Btrfs:50+30",
       "gpt 1:1+40 2:50+30",
       {0, 1, diskSectors - 1},
       badPhysicalSector},
      {"GPT that an MBR has replaced",
       {table("label: gpt\\n1M,60M\\n61M,100M"), table("label: dos\\n1M,40M\\n50M,30M"), at(1, 40, ext4),
        at(50, 30, ext4)},
       "1+49 50+30",
       "dos 1:1+40 2:50+30",
       {0}},
      {"MBR of a disk that an XFS had to itself before",
       {at(0, 200, xfs), unusedXfs(0), table("label: dos\\n1M,40M\\n50M,30M"), at(1, 40, ext4), at(50, 30, ext4)},
       "1+40 50+30",
       "dos 1:1+40 2:50+30",
       {0}},
      {"MBR of a stick with one FAT32",
       {table("label: dos\\n1M,199M"), at(1, 199, fat32), fileInFat(1, 1700000000)},
       "1+199",
       "dos 1:1+199",
       {0, MiB, MiB + 6},
       badPhysicalSector},
      {"2 MiB that have gone with it",
       {table("label: dos\\n1M,40M\\n50M,30M"), at(1, 40, ext4), at(50, 30, ext4)},
       "50+30",
       "dos 1:50+30",
       {0},
       "read at 0-4095 fails until written"},
  };
  // The names stand in the order of the members, so a new member has to be added here at the same
  // place.
  for (const auto& [name, history, found, table, written, fault] : cases) {
    SCOPED_TRACE(name);
    DiskImage disk(diskSectors), before(diskSectors);
    build(disk, history);
    // Keeps what the sectors really have. The engine can't read that, but the comparison below
    // can.
    before.put(disk, 0);
    setenv("SALVADEX_FAULTS", fault.c_str(), 1);
    SearchedDisk search(disk.path(), undelete_class::quick);
    setenv("SALVADEX_FAULTS", "", 1);
    EXPECT_EQ(describe(search), found);
    // An unreadable start alone must not turn a clear case into a question.
    EXPECT_TRUE(queueChosenPartitions(search.finds));
    // The fault covers sectors 0 to 7, which are one physical sector of 4096 bytes. The disk is
    // told so, because a part of such a sector can't be written without reading the rest.
    if (fault == badPhysicalSector) {
      findDiskByNumber(static_cast<std::uint32_t>(search.disk()))->overridePhysical = PhysicalSectors{0, 4096};
    }
    // The user has to learn that whatever was in that sector is lost to the program and will be
    // replaced.
    EXPECT_TRUE(isStartUnread(search.disk())) << "the summary warns of it";
    // Nothing is known about the bytes there, so a second warning about foreign ones would say the
    // same in other words.
    EXPECT_FALSE(tableReplacesForeignBytes(search.disk())) << "one warning is enough";
    EXPECT_EQ(search.commit(), "");
    EXPECT_EQ(describeTable(disk), table);
    // Shows, for the copies of a GPT, that the sectors with entries don't change if the same
    // entries are written again: in the row with the second copy, only 0, 1 and the last sector
    // differ.
    EXPECT_EQ(changedSectors(before, disk), written);
  }
}

// A volume that has the whole disk is known by its first sectors, which is just what can't be read
// here. It has to be known by something farther behind.
TEST(UnreadableStart, HidesNoVolumeThatHasTheWholeDisk) {
  // The first list is for a single bad sector. The second one is shorter: with all of the first 4
  // KiB gone, only these kinds are still recognized for sure. Others are left to the user by the
  // tests below.
  const std::map<std::string, std::vector<std::string>> commands = {
      {badSector, {luks, btrfs, xfs, f2fs, ext4 + " -F -E nodiscard", ntfs, fat32 + " -I", exFat, reiserFs, swap}},
      {badPhysicalSector, {luks, btrfs, xfs, ntfs, exFat, reiserFs}}};
  for (const auto& [fault, makers] : commands) {
    // A new disk for each format, so that no remains of another one can help.
    for (const std::string& command : makers) {
      DiskImage disk(diskSectors);
      // The ext4 is older and lies under the volume. It is what the search would offer if it
      // didn't recognize the disk as taken.
      build(disk, {at(150, 20, ext4), shell(command + " $disk")});
      setenv("SALVADEX_FAULTS", fault.c_str(), 1);
      // No place to search, and so neither a find nor a new table.
      EXPECT_TRUE(SearchedDisk(disk.path(), undelete_class::quick).regions.empty()) << fault << ": " << command;
      setenv("SALVADEX_FAULTS", "", 1);
    }
  }
}

/// All that tells of the volume in front has gone with the first physical sector.
TEST(UnreadableStart, LeavesWhatMayLieInAVolumeThatHasTheWholeDiskToTheUser) {
  // Writes only the parts of an LVM that are looked at. The room for its description is a ring
  // from byte 4096 to 8192 whose first 512 bytes are a header. The text is at its end: "creat"
  // fills the last bytes from 8186 on, and "ion_time" goes on at 4608, which is 4096 + 512. The
  // time can thus be read only if the text is put together across the end.
  const Step lvm = shell(
      "put() { printf \"$2\" | dd of=$disk bs=1 seek=$1 conv=notrunc; }; put 4100 ' LVM2 x[5A%%r0N*>\\1'; "
      "put 4120 '\\0\\20'; put 4128 '\\0\\20'; put 4137 '\\17'; put 4144 '\\0\\2'; "
      "put 7936 'extent_size = 2048\\npe_start = 2048\\ncreation_time = 1400000000\\nextent_count = 60\\n\"pv0\", "
      "39\\n'; "
      "put 8186 '\\ncreat'; put 4608 'ion_time = 1500000000\\t# 2017\\n'");
  // Makes steps that differ in the options for mkfs.fat and in the time of the only file, which is
  // all that tells the age of such a volume.
  const auto fatWithFile = [](const std::string& options, std::uint64_t time) -> Step {
    return [=](DiskImage& disk) { build(disk, {at(0, 200, fat32 + options), fileInFat(0, time)}); };
  };
  // A FAT32 that holds an image of an ext4 as its second file, with the image's first sector
  // exactly at 41 MiB. The image is newer than the times that the FAT itself tells.
  const Step fatWithNewImage = [](DiskImage& disk) {
    at(0, 200, fat32)(disk);
    // Read after formatting, as mkfs.fat decides on the size of the tables.
    const std::vector<std::byte> boot = disk.sector(0);
    const Common::ByteView bytes(boot);
    // The boot record has the length of one table at byte 36, and a FAT32 has two of them.
    const std::uint64_t tables = 2 * *bytes.at<boost::endian::little_uint32_t>(36);
    // The clusters begin behind the reserved sectors, whose number is at byte 14, and behind the
    // tables. One more sector is for the root folder, since a cluster is one sector here. This is
    // the first sector that a file can get.
    const std::uint64_t firstFree = *bytes.at<boost::endian::little_uint16_t>(14) + tables + 1;
    // The first file fills everything up to 41 MiB, so the next one begins right there: its length
    // is 41 * MiB - firstFree sectors with 512 bytes each. Both files get the time 1700000000. The
    // ext4 is then written into the second file and has the real clock.
    build(disk,
          {shell("export SOURCE_DATE_EPOCH=1700000000; truncate -s " + std::to_string((41 * MiB - firstFree) * 512) +
                 " $disk.f; mcopy -i $disk $disk.f ::file; truncate -s 50M $disk.f; mcopy -i $disk $disk.f ::image; "
                 "rm $disk.f"),
           at(41, 50, ext4)});
  };
  // The host says that it was last used in 2014, while the image in it was made today. fileAt lets
  // debugfs write the superblock with the real clock, so lastUsed has to come behind it. By the
  // times alone, the image would pass for a partition that came later.
  const Step extWithNewImage = [](DiskImage& disk) {
    build(disk, {at(0, 200, oldExt4), fileAt(41, 50, 0), lastUsed(0, 1400000000), at(41, 50, ext4)});
  };
  // An ext4 of the whole disk, over which an LVM was made by hand: eight sectors from sector 8 on
  // are cleared, and its label goes there. The description of the LVM has an older time than the
  // ext4.
  const Step lvmAfterNewerExt = [&](DiskImage& disk) {
    build(disk, {at(0, 200, "E2FSPROGS_FAKE_TIME=1600000000 " + ext4), zeroed(8, 8), lvm, at(41, 50, ext4)});
  };
  // The kinds of volumes that can't be told for sure without the first 4 KiB. The variants of the
  // FAT32 have one table instead of two, more reserved sectors or larger clusters, as each of
  // these moves the places at which a FAT could still be recognized.
  const Step wholeDisk[] = {at(0, 200, ext4),
                            at(0, 200, "mke2fs -q -b 2048"),
                            at(0, 200, "mke2fs -q -b 1024"),
                            at(0, 200, f2fs),
                            fatWithFile("", 1700000000),
                            fatWithFile(" -R 4000", 1700000000),
                            fatWithFile(" -f 1", 1700000000),
                            fatWithFile(" -f 1 -s 4 -R 4000", 1700000000),
                            fatWithFile("", 315532800),  // of a camera without a clock
                            fatWithNewImage,
                            lvm,
                            extWithNewImage,
                            lvmAfterNewerExt};
  for (const Step& make : wholeDisk) {
    // The place in the list above, counted from 0.
    SCOPED_TRACE(&make - wholeDisk);
    DiskImage disk(diskSectors), before(diskSectors);
    // Two finds are under the volume: an old ext4 and a swap area, which tells no time at all. The
    // two images in the list above write a newer ext4 over the old one at the same place.
    build(disk, {at(41, 50, oldExt4), at(100, 20, swap), make});
    before.put(disk, 0);
    setenv("SALVADEX_FAULTS", badPhysicalSector.c_str(), 1);
    SearchedDisk search(disk.path(), undelete_class::quick);
    setenv("SALVADEX_FAULTS", "", 1);
    // The same for each of the volumes: both finds are shown without a doubt, and the volume
    // around them isn't named.
    EXPECT_EQ(describe(search), "41+50 100+20");
    // The suspicion shows only here, as a question to the user.
    EXPECT_FALSE(queueChosenPartitions(search.finds));
    EXPECT_EQ(search.commit(), "");
    // Nothing was queued, so the commit writes nothing. Even the bad sector keeps its contents.
    EXPECT_TRUE(changedSectors(before, disk).empty());
  }
}

// The same question for volumes whose signs lie farther apart, because of their size or their
// layout.
TEST(UnreadableStart, LeavesOldPartitionsUnderAnXfsOrLargeVolumeToTheUser) {
  // Few inodes and no journal, so that formatting several GiB writes little.
  const std::string largeExt = "mke2fs -q -t ext4 -N 64 -O ^has_journal";
  // The last two members have defaults for the most frequent case. A row that names the fault has
  // to name the finds, too.
  const struct {
    // In MiB, unlike the sizes in other tests, and multiplied where the disk is made.
    std::uint64_t size;  // in MiB
    std::vector<Step> history;
    std::string found = "1+40", fault = badPhysicalSector;
  } cases[] = {
      {200, {at(1, 40, oldExt4), at(0, 200, xfs)}, "1+40", badSector},
      {200, {at(1, 40, oldExt4), at(0, 200, xfs)}},
      {200, {at(1, 40, oldExt4), at(0, 200, xfs + " -d agcount=3")}},
      {200, {at(0, 200, fullXfs), unusedXfs(0), at(1, 20, oldExt4), at(41, 40, ext4)}, "1+20 41+40"},
      {1024, {at(41, 40, oldExt4), at(0, 1024, fat32 + " -f 1 -s 2"), fileInFat(0, 1700000000)}, "41+40"},
      {3000, {at(1, 40, oldExt4), at(0, 3000, largeExt + " -O bigalloc")}},
      {5000, {at(41, 40, oldExt4), at(0, 5000, largeExt + " -b 65536 -F")}, "41+40"},
  };
  for (const auto& given : cases) {
    SCOPED_TRACE(&given - cases);
    // All four members are bound, in the order of the struct.
    const auto& [size, history, found, fault] = given;
    // Each row has its own size: a FAT32 with one table on 1 GiB, an ext4 with clusters on 3000
    // MiB and one with blocks of 64 KiB on 5000 MiB.
    DiskImage disk(size * MiB);
    build(disk, history);
    setenv("SALVADEX_FAULTS", fault.c_str(), 1);
    SearchedDisk search(disk.path(), undelete_class::quick);
    setenv("SALVADEX_FAULTS", "", 1);
    EXPECT_EQ(describe(search), found);
    // The finds may be older than the volume, which can't be read well enough to be named. So
    // nobody but the user can decide.
    EXPECT_FALSE(queueChosenPartitions(search.finds));
  }
}

// The reverse danger: the remains of a former volume of the whole disk must not keep newer
// partitions from coming back.
TEST(UnreadableStart, HidesNoPartitionsThatCameAfterAnNtfsOrXfsOfTheWholeDisk) {
  // Sets the four times of the root folder's record in the file table. The table begins at 16 KiB
  // and records have 1 KiB, so record 5 is at 16384 + 5 * 1024 = 21504. The times are 80 bytes
  // into it.
  const Step unusedNtfs = shell(
      "for time in 80 88 96 104; do printf '\\0\\0\\200\\076\\325\\336\\317\\1' | dd of=$disk bs=1 conv=notrunc "
      "seek=$((21504 + time)); done");
  // Removes the signatures that a tool would look for, but leaves the folders and file tables of
  // the old volume.
  const Step wiped = shell("wipefs -qaf $disk");
  // Two partitions whose own times are those of today.
  const Step newPartitions = [](DiskImage& disk) { build(disk, {at(1, 40, ext4), at(50, 30, ext4)}); };
  // The first partition is encrypted and tells neither a time nor a length, so only the second one
  // can show that the disk was used anew.
  const Step afterLuks = [](DiskImage& disk) { build(disk, {at(1, 40, luks), at(50, 30, ext4)}); };
  // Here the table is part of the history, and the first logical partition has a foreign kind.
  const Step logical = [](DiskImage& disk) {
    build(disk, {table("label: dos\\n1M,99M,5\\n2M,40M\\n50M,30M"), at(2, 40, btrfs), at(50, 30, ext4)});
  };
  // Whether the case is settled depends on the times: where the old volume seems to be in use
  // until today, the user has to be asked.
  const struct {
    std::vector<Step> history;
    std::string found;
    bool isSettled;
  } cases[] = {
      {{at(1, 40, oldExt4), at(0, 200, ntfs)}, "", true},
      {{at(0, 200, ntfs), wiped, newPartitions}, "1+40 50+30", false},
      {{at(0, 200, ntfs), unusedNtfs, wiped, newPartitions}, "1+40 50+30", true},
      {{at(0, 200, ntfs), unusedNtfs, wiped, afterLuks}, "50+30 LUKS:1+49", true},
      {{at(0, 200, xfs), wiped, afterLuks}, "50+30 LUKS:1+49", false},
      {{at(0, 200, xfs), unusedXfs(0), wiped, afterLuks}, "50+30 LUKS:1+49", true},
      {{at(0, 200, xfs), unusedXfs(0), wiped, logical}, "50+30 Btrfs:2+40", true},
      {{at(0, 200, fullXfs), unusedXfs(0), wiped, newPartitions}, "1+40 50+30", true},
  };
  // The rows come in pairs that differ in one step. This shows which sign decides.
  for (const auto& given : cases) {
    SCOPED_TRACE(&given - cases);
    const auto& [history, found, isSettled] = given;
    DiskImage disk(diskSectors);
    build(disk, history);
    setenv("SALVADEX_FAULTS", badPhysicalSector.c_str(), 1);
    SearchedDisk search(disk.path(), undelete_class::quick);
    setenv("SALVADEX_FAULTS", "", 1);
    // Only the first row has no region: there, the NTFS is the newest on the disk and still has
    // it. In the others, the disk is searched in spite of what is left.
    EXPECT_EQ(search.regions.empty(), found.empty());
    EXPECT_EQ(describe(search), found);
    // It is also true for the first row, since where nothing is found there is nothing to ask.
    EXPECT_EQ(queueChosenPartitions(search.finds), isSettled);
  }
}

// The GPT is in use, but its only partition belongs to a RAID, which is no find. The table must
// not be given up just because no find bears it out.
TEST(UnreadableStart, LeavesAGptInUseThatNamesOnlyAMemberOfARaid) {
  DiskImage disk(diskSectors);
  // The older ext4 from 100 MiB on ends with the disk, where the second copy of the GPT lies. That
  // copy was written later and is still whole.
  build(disk, {at(100, 100, oldExt4), table("label: gpt\\n1M,40M"), raidMember(MiB, 40 * MiB, "1.2")});
  setenv("SALVADEX_FAULTS", badSector.c_str(), 1);
  SearchedDisk search(disk.path(), undelete_class::quick);
  setenv("SALVADEX_FAULTS", "", 1);
  // The result is open here: what becomes of the ext4 isn't what this test is about.
  queueChosenPartitions(search.finds);
  EXPECT_EQ(search.commit(), "");
  // The partition of the RAID is still in the table with its number. What may follow it isn't
  // compared.
  EXPECT_THAT(describeTable(disk), testing::StartsWith("gpt 1:1+40"));
}

// Two tables were there one after the other. The GPT is the older one, but the MBR that came later
// is in the sector that can't be read.
TEST(UnreadableStart, PutsNoCopyOfAnOldGptOverTheEndOfANewerNtfs) {
  DiskImage disk(diskSectors), before(diskSectors);
  // The NTFS of the later table goes from 90 MiB to the end of the disk and so covers the place of
  // the old second copy. The first copy is still whole, as an MBR needs only sector 0.
  build(disk, {table("label: gpt\\n1M,40M\\n110M,50M"), at(1, 40, ext4), table("label: dos\\n50M,30M\\n90M,110M"),
               at(50, 30, ext4), at(90, 110, ntfs + " -p 184320 -H 255 -S 63")});
  before.put(disk, 0);
  setenv("SALVADEX_FAULTS", badSector.c_str(), 1);
  SearchedDisk search(disk.path(), undelete_class::quick);
  setenv("SALVADEX_FAULTS", "", 1);
  // The user is asked only if the automatic way isn't sure. Either way has to lead to the same
  // table.
  if (!queueChosenPartitions(search.finds)) {
    unqueueChosenPartitions(search.finds);  // as the wizard does, which asks
    // Turns down the volume of the old table at 1 MiB and takes the two that belong to the newer
    // one.
    applyChosenPartitions(search.finds, [](const FoundPartition& find) { return find.start != MiB; });
  }
  EXPECT_EQ(search.commit(), "");
  // An MBR, although the first copy of a GPT could still be read.
  EXPECT_EQ(describeTable(disk), "dos 1:50+30 2:90+110");
  // If a GPT had been written, its second copy would be in the last sectors, which belong to the
  // NTFS. Only sector 0 may change.
  EXPECT_EQ(changedSectors(before, disk), Sectors{0});
}

// The keys of a LUKS needn't be read to know that it is one. On a damaged disk, reading them could
// take long.
TEST(UnreadableStart, KeepsNobodyWaitingForTheKeysOfEncryptedPartitions) {
  DiskImage disk(diskSectors);
  // The LUKS begins at sector 2048, so the slow sector 2600 is 552 sectors behind its start, among
  // the keys.
  build(disk, {table("label: gpt\\n1M,40M"), at(1, 40, luks)});
  // Two faults in one variable, with a comma between them.
  setenv("SALVADEX_FAULTS", (badSector + ", read at 2600 takes 30").c_str(), 1);
  const std::uint64_t start = Common::steadyTimeMillis();
  // With 0 as the number of finds that are enough, this measures mostly what opening the disk
  // takes.
  const SearchedDisk opened(disk.path(), undelete_class::quick, 0);
  // Below the time of a single slow read, so not even one may happen.
  EXPECT_LT(Common::steadyTimeMillis() - start, 30000u);
  setenv("SALVADEX_FAULTS", "", 1);
}

// Where the newer partitions are clearly younger than the volume before them, the bad start must
// not stop them from coming back.
TEST(UnreadableStart, GivesBackWhatCameAfterAVolumeThatHadTheWholeDisk) {
  // An ext4 of today, whose first 20 MiB from sector 8 on are then cleared. Its time would speak
  // against the partitions, but its folders are gone.
  const std::vector<Step> lostItsFirstFolders = {at(0, 200, ext4), zeroed(8, 20 * MiB)};
  for (const std::vector<Step>& wholeDisk : {{at(0, 200, oldExt4)}, lostItsFirstFolders}) {
    // The two histories have one step and two steps, so this number tells them apart.
    SCOPED_TRACE(wholeDisk.size());
    DiskImage disk(diskSectors);
    build(disk, wholeDisk);
    // An ext4 with the real clock and right behind it a swap area that tells no time. The swap
    // area has to be judged by its neighbour.
    build(disk, {at(60, 60, ext4), at(120, 20, swap)});
    setenv("SALVADEX_FAULTS", badPhysicalSector.c_str(), 1);
    // Opened with all of the first 4 KiB unreadable, so the superblock of the former volume can't
    // be asked.
    SearchedDisk search(disk.path(), undelete_class::quick);
    setenv("SALVADEX_FAULTS", "", 1);
    EXPECT_TRUE(queueChosenPartitions(search.finds));
    EXPECT_EQ(search.commit(), "");
    // An MBR with both partitions. Nothing in it speaks of the former volume.
    EXPECT_EQ(describeTable(disk), "dos 1:60+60 2:120+20");
  }
}

// A dynamic disk with an MBR is marked as such in sector 0, while its database lies elsewhere on
// the disk. The database alone has to be enough.
TEST(UnreadableStart, HidesNoDynamicDisk) {
  DynamicDisks group;
  // A reference to the image in the group, which owns it. The group therefore has to live as long
  // as the disk is used.
  DiskImage& disk = group.image(group.add(false, diskSectors));
  // Comes after the disk was added, since the group is made of the disks that it has by then.
  group.makeGroup();
  setenv("SALVADEX_FAULTS", badSector.c_str(), 1);
  // Nothing to search: the disk isn't treated as one that has lost its partitions.
  EXPECT_TRUE(SearchedDisk(disk.path(), undelete_class::quick).regions.empty());
  setenv("SALVADEX_FAULTS", "", 1);
}

// Tests of the commit itself on a disk with a bad start. Each test has a new disk, as googletest
// makes a new object of the class for each of them.
class BadStart : public testing::Test {
 protected:
  // The disk has a primary partition, a logical one and a loader of 60 sectors behind sector 0. So
  // a commit that goes too far would show both in the loader and in the table of the logical
  // partition.
  BadStart() {
    build(disk, {table("label: dos\\n1M,40M\\n50M,,5\\n51M,30M"), at(1, 40, ntfs), at(51, 30, ext4), bootLoader(60)});
    // Taken before any fault is set, so it has the true contents of the sectors that the engine
    // can't read.
    before.put(disk, 0);
  }
  /// What failed.
  std::string recover(const std::string& faults, const std::function<void(stddisk&)>& beforeCommit = {}) {
    // The faults are taken over when the disk is opened. The variable is emptied at once, but the
    // opened disk keeps them during the commit.
    setenv("SALVADEX_FAULTS", faults.c_str(), 1);
    SearchedDisk search(disk.path(), undelete_class::quick);
    setenv("SALVADEX_FAULTS", "", 1);
    EXPECT_TRUE(queueChosenPartitions(search.finds));
    // The place for what happens between the search and the commit. It gets the disk that the
    // engine has open, so a change goes through the same faults. By default there is nothing to
    // call.
    if (beforeCommit) beforeCommit(*findDiskByNumber(static_cast<std::uint32_t>(search.disk())));
    return search.commit();
  }

  // Both are made before the body of the constructor runs, which fills the first and copies it to
  // the second.
  DiskImage disk{diskSectors}, before{diskSectors};
};

// A drive may give a bad sector back later. The old table can then be read, and what was worked
// out without it is no longer true.
TEST_F(BadStart, IsLeftAloneOnceItCanBeReadAgain) {
  // Writes the old contents of sector 0 through the opened disk. The fault lasts only until the
  // sector is written, so it can be read from then on. The contents of the image don't change by
  // that.
  const auto heal = [&](stddisk& opened) {
    // Disks are read and written through aligned memory, which a plain vector doesn't promise.
    Fdisk::AlignedBuffer sector(512);
    std::ranges::copy(before.sector(0), sector.data());
    EXPECT_TRUE(opened.io(IoOp::Write, 0, sector.data(), 1).ok());
  };
  // The commit has to look at the sector again before it writes, and to refuse with a reason that
  // tells the user to search anew.
  EXPECT_THAT(recover(badSector, heal), testing::StartsWith("failed: The disks have changed"));
  // The sector has what it had before, and no other one was touched.
  EXPECT_TRUE(changedSectors(before, disk).empty());
}

// If the sector with the table can't be written, the partitions can't come back. Changing the
// other tables would then only make the disk worse.
TEST_F(BadStart, ThatTakesNoWriteKeepsAllElseAsItIs) {
  EXPECT_THAT(recover("read at 0 fails, write at 0 fails"), testing::StartsWith("failed"));
  // This covers the table of the logical partition and the loader as well: a failure at sector 0
  // has to leave no half of the work behind.
  EXPECT_TRUE(changedSectors(before, disk).empty());
}

// A drive with physical sectors of 4096 bytes can't write 512 of them without reading the others,
// which fails here. All eight have to be written at once for the bad place to be replaced.
TEST_F(BadStart, IsWrittenWithTheWholePhysicalSector) {
  // Tells the disk that eight sectors of 512 bytes make one physical sector and that the first of
  // these begins at sector 0.
  const auto useLargeSectors = [](stddisk& opened) { opened.overridePhysical = PhysicalSectors{0, 4096}; };
  EXPECT_EQ(recover(badPhysicalSector, useLargeSectors), "");
  const Sectors changed = changedSectors(before, disk);
  // The loader has the sectors up to 60, so this counts how much of it and of sector 0 has
  // changed. Sectors 0 to 7 can't be read and are replaced. With a ninth, the commit would have
  // gone beyond the bad place.
  EXPECT_EQ(std::ranges::count_if(changed, [](std::uint64_t sector) { return sector < 60; }), 8);
}

}  // namespace
