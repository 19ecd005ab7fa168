/*
 * Builds ReFS and HPFS volumes in memory and checks what the resizer reads from them. The ReFS
 * tests add nodes, then a checkpoint that refers to the trees, then a superblock that refers to
 * the checkpoints, because each step needs the pages of the one before. The HPFS test starts from
 * one good volume and changes a few bytes at a time. Results are read from the partition record
 * that a check or probe fills, with its type, error, size, label and free blocks.
 */
#include "rare_volumes.h"

#include <gtest/gtest.h>

#include "resizer/candidates.h"
#include "resizer/refs/page_tree.h"
#include "support/memory_disk.h"

namespace {

using namespace rare;
using namespace resizer::ErrorCode;

constexpr std::uint64_t MiB = 1 << 20;

// The returned error is dropped because the tests read it from the record, along with what was
// found in spite of it.
resizer::GenericPartitionInfo check(Fdisk::SimpleDisk& disk) {
  auto partition = partitionOn(disk);
  (void)resizer::QuickCheckPartition(partition);
  return partition;
}

TEST(Refs, GivesTheLabelAndFreeSpaceOfItsNewestState) {
  RefsVolume volume;
  const std::string newLabel = addLabel(volume, 100, u"Daten 東京"), oldLabel = addLabel(volume, 110, u"old");
  // A set bit is a used cluster: 8 + 1 in the first row and 2 in the second. In the next leaf 512
  // bytes of 0x11 have two bits each, which makes 1024. Clusters that no row speaks of count as
  // free.
  const std::string leaf = volume.addNode(120, allocator, {used(0, "\xFF\x01"), used(64, "\x03")});
  const std::string leaf2 = volume.addNode(121, allocator, {used(4096, std::string(512, '\x11'))});
  const std::string space = volume.addNode(122, allocator, {{"a", leaf}, {"b", leaf2}}, true);
  volume.addCheckpoint(130, 9, newLabel, space);
  // The older state shares the allocator tree with the newer one, so only the label tells which of
  // the two was read.
  volume.addCheckpoint(131, 7, oldLabel, space);
  volume.addSuperblock(RefsVolume::superblock + 1, {130, 131});  // the first of the two is lost

  const auto found = check(volume);
  EXPECT_EQ(found.error.code(), 0u);
  EXPECT_EQ(found.type, resizer::FSType::refs);
  EXPECT_EQ(found.bootSectorSize, RefsVolume::bytes / 512);
  EXPECT_EQ(idOf(found), "1122334455667788");
  EXPECT_EQ(labelOf(found), "Daten 東京");
  EXPECT_EQ(found.freeBlocks, RefsVolume::clusters - 9 - 2 - 1024);
}

TEST(Refs, DamagedTreesEndTheReadingAndKeepTheVolume) {
  // Each call writes the same checkpoint and superblock again, so the volume always shows just the
  // newest damage. Only the allocator's tree is bad. The label comes from the object table and
  // must still be found.
  const auto expectDamage = [](RefsVolume& volume, const std::string& objects, const std::string& space) {
    volume.addCheckpoint(130, 1, objects, space);
    volume.addSuperblock(RefsVolume::superblock, {130, 130});
    const auto found = check(volume);
    EXPECT_EQ(found.error.code(), corruptNode);
    EXPECT_EQ(found.type, resizer::FSType::refs);
    EXPECT_EQ(found.bootSectorSize, RefsVolume::bytes / 512);
    EXPECT_EQ(labelOf(found), "kept");
  };
  RefsVolume volume;
  const std::string objects = addLabel(volume, 100, u"kept");
  const std::string leaf = volume.addNode(120, allocator, {used(64, "\x03"), used(0, "\x01")});
  expectDamage(volume, objects, leaf);  // runs out of order
  const std::string sound = volume.addNode(121, allocator, {});
  expectDamage(volume, objects, volume.addNode(122, allocator, {{"a", sound}, {"b", sound}}, true));  // a shared child
  expectDamage(volume, objects, volume.addNode(123, allocator + 1, {}));                              // another tree's
  RefsVolume::Row tooShort = used(0, "\x01");
  // The row now claims 9 bytes of bits, but only one follows.
  putNumber<std::uint32_t>(tooShort.value, 52, 9);
  expectDamage(volume, objects, volume.addNode(124, allocator, {tooShort}));
}

TEST(Refs, OnlyWholeVolumesAreRecognised) {
  // The parameter has a name and is therefore an lvalue inside, which lets a temporary volume
  // reach check().
  const auto typeOf = [](RefsVolume&& volume) {
    const auto found = check(volume);
    return std::pair{found.type, found.error.code()};
  };
  // There are three outcomes: no ReFS and no error, a ReFS whose size doesn't fit, and a ReFS
  // whose trees can't be read.
  const std::uint32_t none = resizer::FSType::none, refs = resizer::FSType::refs;
  EXPECT_EQ(typeOf(RefsVolume(128, 256 * MiB)), std::pair(none, 0u));
  EXPECT_EQ(typeOf(RefsVolume(128, 513 * MiB)), std::pair(none, 0u));
  EXPECT_EQ(typeOf(RefsVolume(0)), std::pair(none, 0u));
  EXPECT_EQ(typeOf(RefsVolume(128, 576 * MiB)), std::pair(refs, invalidPartitionSize));
  EXPECT_EQ(typeOf(RefsVolume(8)), std::pair(refs, corruptNode));
}

TEST(Refs, TheCopyOfALostBootRecordIsNoVolume) {
  RefsVolume volume;
  DiskImage disk(3 * RefsVolume::bytes / 512);
  // The copy is in the last sector of a volume that would start at 2048. The disk has room for
  // three such volumes, so the copy could also pass for the start of another one.
  constexpr std::uint64_t start = 2048, copy = start + RefsVolume::bytes / 512 - 1;
  disk.setSector(copy, volume.sector(0));
  EXPECT_EQ(resizer::nextCandidate(disk, 0, disk.lastSector()), copy) << "nothing tells that it is one";
  // A superblock page starts with its own number. Finding it where a volume ending at the copy
  // would have it shows that the boot record belongs to that volume, and the search then returns
  // nothing.
  edit(disk, {{start * 512 + RefsVolume::superblock * 16384, number(RefsVolume::superblock)}});
  EXPECT_EQ(resizer::nextCandidate(disk, 0, disk.lastSector()), std::nullopt);
  disk.setSector(start, volume.sector(0));
  EXPECT_EQ(resizer::nextCandidate(disk, 0, disk.lastSector()), start);
}

TEST(Refs, PagesAreHashedAsPublished) {
  // The length of 9 leaves out the zero that ends the literal.
  EXPECT_EQ(resizer::Refs::HashBytes64(std::as_bytes(std::span("123456789", 9))), 0xAE8B14860A799888);
}

/// With one change.
resizer::GenericPartitionInfo checkHpfs(const Edit& change, std::uint32_t sectorSize = 512) {
  // The disk is 100 sectors longer than the volume, so the size found has to come from the boot
  // record.
  MemoryDisk disk(hpfsSectors + 100, sectorSize);
  addHpfs(disk);
  edit(disk, {change});
  auto partition = partitionOn(disk);
  (void)resizer::ProbePartition(partition);
  return partition;
}

TEST(Hpfs, IsRecognisedByItsThreeBlocks) {
  // Writes the byte that is there already, so this is the unchanged volume.
  const auto found = checkHpfs({0, "\xEB"});
  EXPECT_EQ(found.error.code(), 0u);
  EXPECT_EQ(found.type, resizer::FSType::hpfs);
  EXPECT_EQ(found.bootSectorSize, 2000u);
  EXPECT_EQ(std::pair(found.processorValues[1], found.processorValues[4]), std::pair(3ul, 1ul))
      << "bad sectors, folders";
  EXPECT_EQ(idOf(found), "1234-5678");
  EXPECT_EQ(labelOf(found), "DATA");

  // The 16 bits at byte 19 now say 0x07CF = 1999 sectors, one less than the superblock's 2000.
  EXPECT_EQ(checkHpfs({19, "\xCF\x07"}).type, resizer::FSType::none) << "smaller than its superblock says";
  // The band of 100 sectors runs from 1000 to 1099. Its last sector becomes 0x044A = 1098, which
  // leaves 99.
  EXPECT_EQ(checkHpfs({16 * 512 + 56, "\x4A"}).type, resizer::FSType::none) << "a band that ends too early";
  EXPECT_EQ(checkHpfs({17 * 512, "x"}).type, resizer::FSType::none);
  EXPECT_EQ(checkHpfs({0, "\xEB"}, 4096).type, resizer::FSType::none);
  // The third byte of the sector count adds 65536 to 2000, far more than the disk's 2100 sectors.
  EXPECT_EQ(checkHpfs({34, "\x01"}).error.code(), invalidPartitionSize);
}

}  // namespace
