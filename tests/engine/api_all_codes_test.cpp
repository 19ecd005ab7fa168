// Every command does its work, and every query has more than one answer.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <map>
#include <set>

#include "common/file_object.h"
#include "engine/backup_support.h"
#include "engine/emulated_machine.h"
#include "engine/hooks.h"
#include "engine/local/firmware_boot_entries.h"
#include "engine/marked_partitions.h"
#include "engine/model/holders.h"
#include "engine/model/locks.h"
#include "engine/odd_computer.h"
#include "engine/planning/virt_fs.h"
#include "engine/user_operation.h"
#include "fdisk/gpt_types.h"
#include "resizer/fs_type.h"
#include "support/volume.h"

namespace {

namespace Do = EngineCommand;
namespace Ask = EngineQuery;
namespace FSType = resizer::FSType;
using Codes = std::set<std::uint32_t>;

constexpr std::uint32_t lastCode = Do::setFlag368;
constexpr std::uint64_t local = 3, odd = 5;                            // computers
// Computers and disks are numbered apart, hence a 3 in both. The disk ids must match the order in
// which Disks lists its images, so another image ahead of these would upset the cases.
constexpr std::uint64_t mbrDisk = 3, gptDisk = 5, oddDisk = 13;        // then one raw, one blank, one dynamic
constexpr std::uint64_t ext = 220, fat = 222, swap = 224, ntfs = 226;  // the first three on the MBR disk

// The images on which the engine is opened. The volumes are put in at the start sectors of their
// partitions and fill them; only the swap partition is longer than its volume, by one sector: 8193
// against 8192.
struct Disks {
  Disks() {
    // The extended partition runs from 32768 up to 63488, and the swap partition inside it ends at
    // 43009. Cases rely on both gaps: 45056 is free inside, and 63488 and 71680 are free behind.
    mbr.sfdisk("label: dos\nlabel-id: 0x1A2B3C4D\n2048,8192,83\n10240,20480,6,*\n32768,30720,5\n34816,8193,82\n");
    mbr.put(makeVolume("mkfs.ext2 -q -L old -O ^resize_inode,^dir_index,^ext_attr,^filetype,^sparse_super", 4 << 20),
            2048);
    const Volume files = makeVolume("mkfs.fat -F 16 -s 4", 10 << 20);
    files.run("mmd -i {} ::folder");
    files.run("mcopy -i {} /etc/passwd ::folder");
    mbr.put(files, 10240);
    mbr.put(makeVolume("mkswap -q", 4 << 20), 34816);
    gpt.sfdisk("label: gpt\nstart=2048,size=8192,name=files,attrs=RequiredPartition\n");
    gpt.put(makeVolume("mkntfs -qQF", 4 << 20), 2048);
    dynamic.sfdisk("label: gpt\ntype=5808C8AA-7E8F-42E0-85D2-E1E90434CFB3\n");  // a database of a disk group
  }
  std::string paths() const {
    return mbr.path() + ":" + gpt.path() + ":" + raw.path() + ":" + blank.path() + ",4096:" + dynamic.path();
  }

  DiskImage mbr{81920}, gpt{32768}, blank{4096, 4096}, dynamic{8192};
  const Volume raw = makeVolume("mkfs.ext4 -q", 4 << 20);
};

struct OwnOperation : UserOperation {
  void apply() override {}
  std::uint64_t describe(Common::WString&) override { return 7; }
  void undo() override {}
  void commit() override {}
  void discard() override {}
};

/// A disk with one partition.
Backup& savedDisk() {
  // Built once and kept for the whole program, as the machine in argumentOf holds a pointer to its
  // image. The description is written by hand and must agree with the table that sfdisk lays down:
  // one partition at 2048 with 1024 sectors.
  static Backup backup = [] {
    Backup made;
    SavedDisk& disk = made.disks.emplace_back();
    disk.number = disk.description.systemNumber = 1;
    disk.description.sectorSize = 512;
    disk.description.sectorCount = 4096;
    disk.description.hasPartitionTable = true;
    disk.sectors = std::make_unique<DiskImage>(4096);
    disk.sectors->sfdisk("label: dos\n2048,1024,83\n");
    disk.partitions.emplace_back().parameters.start = 2048;
    disk.partitions.back().parameters.size = 1024;
    made.home = disk.sectors->path();
    return made;
  }();
  return backup;
}

/// A file on the FAT partition.
struct FileThere : file_object {
  void control(ControlRequest& request) override { requestAs<HolderRequest>(request)->holderId = fat; }
} fileThere;

// The interface carries pointers as 64-bit numbers. The cast keeps the bare address, so an object
// to be received as its base class is converted first, by naming that class as T: the base part
// may lie at another address.
template <class T>
std::uint64_t at(const T* object) {
  return reinterpret_cast<std::uint64_t>(object);
}

/// Some commands take an object over.
std::uint64_t argumentOf(std::uint32_t code, std::uint64_t argument) {
  static Machine machine{{savedDisk().disks[0].sectors.get()}};
  // For the codes listed here the argument in the table is a mere placeholder. Each call makes a
  // new object, since the command takes it over. The builder also needs an open engine, because
  // the options of the local computer are changed for it.
  switch (code) {
    case Do::runUserOperation:
      return at(new OwnOperation);
    case Do::openArchive:
      return at<ArchiveIndex>(new ImageArchive(savedDisk()));
    case Do::openEmulatedComputer:
      return at<EmulationSource>(new MachineSource(machine));
    case Do::attachBuilder:
    case Do::commitBackup:
      static Backup backup;
      backup = {};                                                // its disks went with the last engine
      getLocalComputer()->options = local_computer::noSnapshots;  // a lock can be seen
      return at<BackupImageBuilder>(new ImageBuilder(backup));
    case Do::setBackupSettings:
    case Do::setSnapshotSettings:
      return at(new BackupSettings);
    default:
      return argument;
  }
}

// In place of a query: where the work of a command shows.
constexpr std::uint32_t inAnswer = 1000, inSummary = 1001, inHooks = 1002, nowhere = 1003;
// Stands for any answer but the earlier one, where the exact number does not matter. The
// 0xFFFFFFFF that an archive pit case expects is a different number in 64 bits.
constexpr std::uint64_t anyOther = ~std::uint64_t{0};
// Counts on through all cases, so a case compares it before and after instead of expecting a fixed
// number.
std::uint64_t hookCalls = 0;

/// It begins in normal mode, with the ext2 partition selected.
struct Case {
  Commands commands;  // the last is the one that is tried
  std::uint32_t shown;
  std::uint64_t value = anyOther;
};

// Builds the table that run works through. Arguments may be addresses, so what they point to must
// outlive this function: string literals do, and the local values whose address is taken are
// static for that reason.
std::vector<Case> listCases() {
  static const Common::Guid efiSystem = Fdisk::GptType::fromMbrType(0xEF);
  const Commands::value_type create{Do::createPartition, 0}, asSectors{Do::setFileSystem, 0},
      change{Do::changePartition, 0}, copy{Do::copyPartition, 0}, openOdd{Do::openComputerByHook, 0},
      onOddDisk{Do::selectDisk, oddDisk}, review{Do::reviewOperations, 1}, remove{Do::deletePartition, 0},
      firstRecord{Do::moveReviewCursor, 0}, onFat{Do::selectHolderId, fat}, onSwap{Do::selectHolderId, swap},
      onNtfs{Do::selectHolderId, ntfs}, onFirst{Do::selectPartitionNumber, 1}, openSaved{Do::openArchive, 0},
      openMachine{Do::openEmulatedComputer, 0}, onSaved{Do::selectDiskBySystemNumber, 1};
  static constexpr std::uint32_t chosen[] = {1, 1};
  // The commands of a row build up to the last. With openOdd and selectLocalComputer the computer
  // goes from 5 back to 3. Partition number 5 is the swap partition, as logical partitions count
  // from 5. 17 root entries come back as 32, because 16 entries of 32 bytes fill a sector of 512.
  // With setPrimary the free area starts at 63488, right behind the extended partition. A speed of
  // 2^33 shows that more than 32 bits come through.
  std::vector<Case> cases = {
      // Computers.
      {{{Do::closeComputer, 0}}, Ask::computer, 0},
      {{{Do::closeComputer, 0}, {Do::openLocalComputer, 0}}, Ask::computer},
      {{openOdd}, Ask::computer, odd},
      {{openOdd, {Do::selectLocalComputer, 0}}, Ask::computer, local},
      {{openOdd, {Do::selectComputer, local}}, Ask::computer, local},
      {{openOdd, {Do::selectComputerByKey, local}}, Ask::computer, local},
      {{openOdd, {Do::selectComputer, local}, {Do::nextEmulatedComputer, 0}}, Ask::computer, odd},
      {{openOdd, {Do::selectComputer, local}, {Do::selectComputerByIdentifier, at(u"\\comp_emu(odd %281%29)")}},
       Ask::computer,
       odd},
      {{openMachine}, Ask::isEmulatedComputer, 1},
      {{{Do::setNamingStyle, 2}}, Ask::namingStyle, 2},
      {{{Do::checkComputer, 0}}, nowhere},

      // Backups.
      {{openSaved}, Ask::isArchiveComputer, 1},
      {{openSaved, {Do::selectLocalComputer, 0}, {Do::nextArchiveComputer, 0}}, Ask::isArchiveComputer, 1},
      {{openSaved, {Do::nextArchivePit, 0}}, Ask::archivePit, 0xFFFFFFFF},
      {{openSaved, {Do::selectArchivePit, 5}}, Ask::archivePit, 5},
      {{openSaved, {Do::selectArchivePit, 5}, {Do::selectArchivePitById, at(&savedDisk().id)}}, Ask::archivePit, 0},
      {{openSaved, onSaved, {Do::setArchiveValue, 9}}, Ask::archiveValue, 9},
      {{openSaved, onSaved, {Do::selectHolderAtSector, 2048}}, Ask::archiveItem, 2},
      {{openSaved, {Do::restoreDisks, 0}}, inSummary, Do::restoreDisks},
      {{openSaved, {Do::restoreSelectedDisks, at(chosen)}}, inSummary, Do::restoreDisks},
      {{openSaved, {Do::restoreDisksNow, 0}}, inHooks},
      {{openSaved, {Do::restoreSelectedDisksNow, at(chosen)}}, inHooks},
      {{{Do::setPartitionLevel, 1}, {Do::attachBuilder, 0}}, Ask::volumeLockState, 1},
      {{{Do::setPartitionLevel, 1}, {Do::commitBackup, 0}}, Ask::partitionLevel, 0},
      {{{Do::setPartitionLevel, 1}, {Do::resetBackup, 0}}, Ask::partitionLevel, 0},
      {{{Do::setOwnsBuilder, 0}}, Do::setOwnsBuilder, 0},
      {{{Do::showBackup, 1}}, Do::showBackup, 1},
      {{{Do::setBackupSettings, 0}}, Do::setBackupSettings},
      {{{Do::setSnapshotSettings, 0}}, nowhere},

      // Disks.
      {{{Do::selectDisk, gptDisk}}, Ask::disk, gptDisk},
      {{{Do::nextDisk, 0}}, Ask::disk, gptDisk},
      {{{Do::nextDiskOfAll, 0}}, Ask::disk, gptDisk},
      {{{Do::selectDiskBySystemNumber, 2}}, Ask::disk, gptDisk},
      {{{Do::selectDiskByDriveNumber, 2}}, Ask::disk, gptDisk},
      {{openOdd, {Do::selectDiskByBiosNumber, 0x80}}, Ask::disk, oddDisk},
      {{openOdd, {Do::selectDiskByIdentifier, at(u"\\local\\hd_emu(FIRST)")}}, Ask::disk, oddDisk},
      {{{Do::setDiskValue, 9}}, Ask::diskValue, 9},
      {{{Do::setDiskWord, 9}}, Ask::diskWord, 9},
      {{{Do::setDiskLevel, 2}}, Ask::diskLevel, 2},
      {{{Do::setBiosNumber, 0x81}}, Do::setBiosNumber, 0x81},
      {{{Do::setBiosNumber, 0x81}, {Do::useBiosNumber, 1}}, Ask::biosNumber, 0x81},
      {{{Do::useBiosNumber, 1}, {Do::markBiosNumber, 1}}, Ask::isBootDisk, 1},
      {{openOdd, {Do::selectDisk, mbrDisk}, {Do::takeOverGeometry, oddDisk}}, Ask::sectorsPerTrack, 32},
      {{{Do::checkDisk, 0}}, Ask::volumesAreKnown, 1},
      {{{Do::cleanDisk, 1}}, inSummary, Do::cleanDisk},
      {{{Do::initialiseDisk, 8}}, Ask::layoutStyle, 8},
      {{{Do::rewriteTable, 0}}, inSummary, Do::rewriteTable},
      {{{Do::makeDynamic, 1}}, inSummary, Do::makeDynamic},

      // Partitions and other holders.
      {{onFat}, Ask::holderId, fat},
      {{{Do::selectPartitionNumber, 5}}, Ask::holderId, swap},
      {{{Do::selectHolderAtSector, 11000}}, Ask::holderId, fat},
      {{{Do::selectHolder, 0}}, Ask::holderId, 0},
      {{{Do::selectTableEntry, 1}}, Ask::holderId, fat},
      {{{Do::selectHolderByReference, at<file_object>(&fileThere)}}, Ask::holderId, fat},
      {{{Do::askHolderReference, at<file_object>(&fileThere)}}, inAnswer, 1},
      {{{Do::selectPartitionByIdentifier, at(u"\\local\\hd_sign(1A2B3C4D)\\part_type(06)num(1)")}}, Ask::holderId, fat},
      {{{Do::selectByIdentifier, at(u"\\local\\hd_sign(1A2B3C4D)\\part_type(82)num(1)")}}, Ask::holderId, swap},
      {{{Do::nextHolderOfDisk, 0}}, Ask::holderId, fat},
      {{{Do::nextHolder, 0}}, Ask::holderId, fat},
      {{{Do::nextPartition, 0}}, Ask::holderId, fat},
      {{{Do::nextFilteredHolder, 0}}, Ask::holderId, fat},
      {{{Do::makeActive, 0}}, Ask::isActive, 1},
      {{onFat, {Do::setHidden, 1}}, Ask::hiddenValue, 1},
      {{{Do::moveEntry, 3}}, Ask::entrySlot, 3},
      {{{Do::setPartitionType, 0xDA}}, Ask::partitionType, 0xDA},
      {{onNtfs, {Do::setGptType, at(&efiSystem)}}, Ask::partitionType, 0xEF},
      {{openOdd, onOddDisk, onFirst, {Do::setLetter, 'E'}}, Ask::letter, 'E'},
      {{openOdd, onOddDisk, onFirst, {Do::setTrialMode, 1}, change, {Do::setLetter, 'E'}}, Ask::letter, 'E'},
      {{{Do::setLabel, at(u"new")}}, inSummary, Do::setLabel},
      {{onSwap, {Do::setLabelNow, at(u"now")}}, Ask::labelOfVolume},
      {{onFat, {Do::requestCheck, 0}}, inSummary, Do::setLabel},
      {{remove}, inSummary, Do::deletePartition},
      {{{Do::wipePartition, 1}}, Ask::fileSystem, 0},
      {{{Do::setSecondId, 9}}, Ask::secondId, 9},
      {{{Do::setPartitionValue, 9}}, Ask::partitionValue, 9},
      {{{Do::setPartitionLevel, 2}}, Ask::partitionLevel, 2},
      {{{Do::markChanged, 0}}, Ask::holderChanged, 1},
      {{{Do::setHolderByte, 1}}, nowhere},
      {{onFat, {Do::handOverParameters, 0}}, Ask::isVolumeChecked, 1},
      {{onNtfs, {Do::handOverParametersOption8, 0}}, Ask::isVolumeChecked, 1},
      {{onSwap, {Do::setLabelNow, at(u"later")}, {Do::refreshVolumes, 0}}, inHooks},
      {{onSwap, {Do::setLabelNow, at(u"still later")}, onFat, {Do::refreshVolume, 0}}, inHooks},
      {{onFat, {Do::chooseReplacedFile, at(u"a")}, {Do::chooseNewFile, at(u"b")}, {Do::replaceFiles, 0}},
       inSummary,
       Do::replaceFiles},

      // Locks.
      {{{Do::lockVolume, 1}}, Ask::volumeLockState, 1},
      {{{Do::lockVolumesOfDisk, 1}}, Ask::allVolumesLocked, 1},
      {{{Do::lockVolume, 1}, {Do::lockOtherVolumesOfDisk, 1}}, Ask::allVolumesLocked, 1},
      {{{Do::lockDisk, 1}}, Ask::diskLockState, 1},
      {{{Do::lockDiskAsVolume, 1}}, Do::lockDiskAsVolume, 1},
      {{{Do::lockSpecialVolume, 1}}, inAnswer, 1},

      // Operations.
      {{change}, Ask::operationKind, Do::changePartition},
      {{{Do::changePartitionFlagged, 0}}, Ask::flag117, 1},
      {{change, {Do::changePartitionKeepType, 0}}, Ask::chosenFileSystem, 0},
      {{onSwap, copy}, Ask::operationKind, Do::copyPartition},
      {{onSwap, {Do::copyPartitionFlagged, 0}}, Ask::flag117, 1},
      {{onSwap, {Do::createPartition13, 0}}, Ask::operationKind, Do::createPartition13},
      {{create}, Ask::operationKind, Do::createPartition},
      {{change, {Do::endOperation, 0}}, Ask::isPartitionInWork, 0},
      {{onSwap, {Do::convertToCopy, FSType::linuxSwap}}, Ask::becomesCopy, 1},
      {{onSwap, copy, {Do::copyFromSource, 1}}, Ask::copiesAttributes, 1},
      {{onSwap, copy, {Do::setAllowLargeClusters, 1}, {Do::copyFromSource, 1}}, Ask::allowsLargeClusters, 0},
      {{onSwap, copy, {Do::setOperationDisk, gptDisk}}, Ask::holderDisk, gptDisk},
      {{copy, asSectors, {Do::setOperationArea, fat}}, Ask::placedStart, 10240},
      {{create, asSectors, {Do::setStart, 71680}}, Ask::placedStart, 71680},
      {{create, asSectors, {Do::setLength, 4096}}, Ask::placedLength, 4096},
      {{{Do::setTrialMode, 1}, create, {Do::setPlacementMode, 1}, {Do::setStart, 45056}}, Ask::placementFits, 1},
      {{create, asSectors, {Do::setPrimary, 1}}, Ask::freeAreaStart, 63488},
      {{create, asSectors, {Do::setAlignmentSectors, 4096}}, Ask::alignmentSectors, 4096},
      {{create, asSectors, {Do::setAlignmentUnit, 0}}, Ask::alignmentUnit, 0},
      {{create, asSectors, {Do::setPlacementMode, 2}}, Ask::isPlaced, 0},
      {{create, {Do::setFileSystem, FSType::linuxSwap}}, Ask::chosenFileSystem, FSType::linuxSwap},
      {{create, asSectors, {Do::setAllowLargeClusters, 1}}, Ask::allowsLargeClusters, 1},
      {{create, asSectors, {Do::setKeepStart, 1}}, Ask::keepsStart, 1},
      {{create, asSectors, {Do::setFatCount, 1}}, Ask::chosenFatCount, 1},
      {{create, asSectors, {Do::setRootEntries, 17}}, Ask::chosenRootEntries, 32},
      {{create, asSectors, {Do::setBytesPerInode, 8192}}, Ask::chosenBytesPerInode, 8192},
      {{onFat, {Do::setSectorsPerBlock, 4}}, Ask::chosenSectorsPerBlock, 4},
      {{create, {Do::setReservedSectors, 40}}, Ask::reservedSectors, 40},
      {{create, asSectors, {Do::setOperationText, at(u"folder")}}, Ask::operationText},
      {{change, {Do::linkSource, fat}, {Do::linkSource, 0}}, Ask::isPlaced, 1},
      {{change, {Do::linkSource, fat}, {Do::linkSourceUnflagged, 0}}, Ask::isPlaced, 1},
      {{change, {Do::linkSource, fat}, {Do::setTrialMode, 1}, onFat}, Ask::isLinked, 1},
      {{onSwap, copy, onSwap}, Ask::isSource, 1},

      // The queue.
      {{{Do::beginStep, 0}}, Ask::journalLength},
      {{{Do::marker, 0}}, Ask::journalLength},
      {{{Do::finishDirectChanges, 0}}, Ask::journalLength},
      {{{Do::runUserOperation, 0}}, inSummary, Do::runUserOperation},
      {{{Do::setUserValue, 9}}, Ask::userValue, 9},
      {{remove, {Do::applyJournal, 0}}, Ask::recordCount, 1},
      {{remove, {Do::prepareCommit, 1}}, Ask::recordCount, 1},
      {{remove, review}, Ask::recordCount, 1},
      {{{Do::wipePartition, 2}, review, firstRecord}, Ask::recordValue, 2},
      {{{Do::makeActive, 0}, review, firstRecord, {Do::showResultState, 1}}, Ask::isActive, 1},
      {{remove, review, firstRecord, {Do::showThirdState, 1}}, Ask::holderId, 0},

      // The engine's settings.
      {{{Do::newGuid, 0}}, nowhere},
      {{{Do::setBackupSpeed, std::uint64_t{1} << 33}}, Do::setBackupSpeed, std::uint64_t{1} << 33},
      {{{Do::saveSetting, Do::selectDisk}}, Ask::savedSettingCount, 1},
      {{{Do::saveSetting, Do::selectDisk}, {Do::selectDisk, gptDisk}, {Do::restoreSetting, 0}}, Ask::disk, mbrDisk},
      {{{Do::saveFilter, 0}}, Ask::savedSettingCount, 9},
      {{{Do::filterDisk, gptDisk}}, Ask::filteredHolderCount, 2},
      {{{Do::resetProgress, 5}, {Do::resetProgress, 0}}, inHooks},
      {{{Do::notifyBatch, 1}, {Do::endNotifyBatch, 0}}, Do::notifyBatch, 0},
  };
  // These keep a value and give it back under their own code. Each must hold something other than
  // 1 in a new engine, or run would see no change.
  for (const std::uint32_t kept :
       {Do::setFlag74,       Do::setFlag79,           Do::setBackupSpeed,  Do::requestCancel,  Do::setValue149,
        Do::assertUnchanged, Do::keepVolumesLocked,   Do::useVolumeRecord, Do::notifyBatch,    Do::filterIncludeAll,
        Do::filterComputer,  Do::filterDescending,    Do::letterSet,       Do::filterSortMode, Do::filterByNumber,
        Do::numberingScheme, Do::filterSkipFreeSpace, Do::setTrialMode,    Do::setValue188,    Do::setValue189,
        Do::setFlag368}) {
    cases.push_back({{{kept, 1}}, kept, 1});
  }
  for (const std::uint32_t flag : {Do::setFlag111, Do::setFlag117, Do::setFlag118, Do::setFlag133}) {
    cases.push_back({{create, asSectors, {flag, 1}}, flag, 1});
  }
  // Counts on the setters and the queries of the features running in the same order without gaps:
  // setExtFeature0 + 3 is asked back as chosenExtFeature0 + 3.
  for (std::uint32_t feature = 0; feature <= Do::setExtFeature6 - Do::setExtFeature0; ++feature) {
    cases.push_back({{create, asSectors, {Do::setExtFeature0 + feature, 2}}, Ask::chosenExtFeature0 + feature, 2});
  }
  // The variants have neighbouring codes but appear in the summary under the first of them; those
  // of copyDisk below do the same.
  for (std::uint32_t code = Do::copyStartArea; code <= Do::copyStartAreaWithNewSignature; ++code) {
    cases.push_back({{{code, gptDisk}}, inSummary, Do::copyStartArea});
  }
  for (std::uint32_t code = Do::copyDisk; code <= Do::copyDiskWithNewSignature; ++code) {
    cases.push_back({{{code, gptDisk}}, inSummary, Do::copyDisk});
  }
  return cases;
}

// Each case gets a new engine on the same set of images. After its last command all codes are
// asked as queries, and tried_, refused_ and answers_ gather the outcome for the lists at the end.
// As these live in the fixture, the cases and the lists must stay in one test.
class ApiAllCodes : public testing::Test {
 protected:
  // The hooks are set on Engine itself, not on one engine, so they stand before the first one
  // opens and serve all that follow.
  void SetUp() override {
    Engine::setComputerHook(addOddComputer);
    Engine::setProgressHook([](std::uint32_t, std::uint8_t, std::uint32_t, std::uint32_t) { ++hookCalls; });
  }
  void TearDown() override {
    engine_.reset();
    Engine::setComputerHook(nullptr);
    Engine::setProgressHook(nullptr);
  }

  // A new engine drops the settings and the queue of the case before, so a change that run sees
  // comes from the commands of its own row.
  void open() {
    engine_.reset();
    engine_.emplace(disks_.paths());
    lu_api_set(Do::setTrialMode, 0);
    lu_api_set(Do::selectHolderId, ext);
  }

  // Reads the place where a case shows. The answer of a command is known to run alone, so inAnswer
  // gives 0 here, as does nowhere.
  static std::uint64_t look(std::uint32_t where) {
    if (where == inSummary) {
      const std::vector<std::string> lines = Recovery::summary();
      // The last line belongs to the last step and begins with its code in decimal; stoull stops
      // at the first character that is no digit.
      return lines.empty() ? 0 : std::stoull(lines.back());
    }
    return where == inHooks ? hookCalls : where == inAnswer || where == nowhere ? 0 : lu_api_get(where);
  }

  // Plays one row: the earlier commands set the scene, and the last is judged by its error code,
  // by the change it makes and by the value expected. The row needs at least one command.
  void run(const Case& example) {
    auto [code, argument] = example.commands.back();
    SCOPED_TRACE("command " + std::to_string(code));
    open();
    for (const auto& [earlier, value] : std::span(example.commands).first(example.commands.size() - 1)) {
      lu_api_set(earlier, argumentOf(earlier, value));
      tried_.insert(earlier);
    }
    // For the summary, a line counts as a change even if earlier commands have left some already;
    // it is the code at its head that has to match.
    const std::uint64_t before = example.shown == inSummary ? 0 : look(example.shown);
    const std::uint64_t answer = lu_api_set(code, argumentOf(code, argument));
    tried_.insert(code);
    // Checked at once, because the queries that follow set the last error anew.
    EXPECT_EQ(lastError().code(), 0u);
    askAll();
    const std::uint64_t after = example.shown == inAnswer ? answer : look(example.shown);
    EXPECT_TRUE(after != before || example.shown == nowhere);
    EXPECT_TRUE(after == example.value || example.value == anyOther) << after;
  }

  // Puts every code up to lastCode as a query and notes what it answers in the present state.
  // Unknown codes are remembered apart, and an answer that comes with an error is not counted.
  void askAll() {
    for (std::uint32_t code = 0; code <= lastCode; ++code) {
      const std::uint64_t answer = lu_api_get(code);
      // This query gives away a vector on the heap. It is freed here, ahead of the checks that may
      // skip the rest, and an answer of 0 frees nothing.
      if (code == Ask::firmwareBootEntries) {
        const std::unique_ptr<std::vector<FirmwareBootEntryRecord>> owned(
            reinterpret_cast<std::vector<FirmwareBootEntryRecord>*>(answer));
      }
      if (lastError().code() == EngineError::unknownCommand) refused_.insert(code);
      if (lastError().failed()) continue;
      // Left out of the answers, so this code lands in one of the two lists of queries below,
      // whatever it returns.
      if (code == Ask::emulationSource) continue;
      // A generated GUID is answered by its address, which need not change, so its first four
      // bytes are noted instead.
      answers_[code].insert(code == Ask::generatedGuid ? *reinterpret_cast<const std::uint32_t*>(answer) : answer);
    }
  }

  // Walks on from the MBR disk with nextDiskOfAll until no disk is left, and asks first without a
  // holder and then with each holder of the disk in turn. This gives queries a chance at a second
  // answer that no case brings about.
  void askAllEverywhere() {
    open();
    lu_api_set(Do::openComputerByHook, 0);
    for (lu_api_set(Do::selectDisk, mbrDisk); lu_api_get(Ask::disk); lu_api_set(Do::nextDiskOfAll, 0)) {
      lu_api_set(Do::selectHolder, 0);
      askAll();
      for (lu_api_set(Do::nextHolderOfDisk, 0); lu_api_get(Ask::holder); lu_api_set(Do::nextHolderOfDisk, 0)) {
        lu_api_set(Do::handOverParametersOption8, 0);
        askAll();
      }
    }
  }

  /// What only other systems, volumes of terabytes and worn disks bring about.
  void askAllInRareStates() {
    engine_.reset();
    // Disk 1 is the MBR disk, so reads of the first eight sectors of its ext2 partition fail.
    engine_.emplace(disks_.paths(), "disk 1 read at 2048-2055 fails");
    // Moves the swap partition from 34816 to 45056, behind its present end at 43009 but still
    // inside the extended partition. A failure here leaves this helper only; the test goes on to
    // its lists.
    ASSERT_TRUE(queueStep({{Do::selectHolderId, swap},
                           {Do::changePartitionKeepType, 0},
                           {Do::setAlignmentSectors, 1},
                           {Do::setStart, 45056}})
                    .ok());
    lu_api_set(Do::letterSet, 0);
    lu_api_set(Do::selectHolderId, swap);
    // From here on the engine's own objects are changed directly, past the commands. Both lookups
    // are used unchecked, so the swap partition must still be found under its id after the move.
    holder& moved = *findHolderById(swap);
    virt_fs& contents = *getHolderVirtFs(moved);
    // 2^40 lies beyond 32 bits: its low half is 0 and its high half 256, so a query for the high
    // half gets an answer that small volumes do not give.
    contents.processorValues.fill(std::uint64_t{1} << 40);
    contents.processorFlags = contents.typeValue6 = contents.typeValue7 = 1;
    contents.typeWide = 1;
    contents.refusesOperations = true;
    moved.setFlagB(1);
    moved.setLetter(0, 'E', 1);
    // The count lies outside engine_ and would outlast it, so it is taken back right after the
    // queries.
    ++putOffLockCount;
    askAll();
    --putOffLockCount;
    engine_.reset();
    askAll();
    // The test sends further commands after this and needs an engine for them.
    open();
  }

  // Declared before engine_, so the images outlive the engine that works on them.
  const Disks disks_;
  std::optional<Recovery> engine_;
  Codes tried_, refused_;
  std::map<std::uint32_t, std::set<std::uint64_t>> answers_;
};

/// "3-6 17"
std::string listed(const Codes& codes) {
  std::string text;
  for (const std::uint32_t code : codes) {
    // A code without a left neighbour starts a run, one without a right neighbour ends it, and
    // those between add nothing: 3, 4, 5, 6 and 17 add 3, then -6, then 17 behind a blank. For
    // code 0 the subtraction wraps to 4294967295, which is not in the sets built here.
    if (!codes.contains(code - 1)) {
      text += (text.empty() ? "" : " ") + std::to_string(code);
    } else if (!codes.contains(code + 1)) {
      text += "-" + std::to_string(code);
    }
  }
  return text;
}

// Runs the table, asks the queries in further states and then sorts all codes. A new command
// without a row shows up in the first list, and a new query with fewer than two answers in one of
// the others; either way a string below no longer matches.
TEST_F(ApiAllCodes, DoTheirWorkButForThese) {
  for (const Case& example : listCases()) run(example);
  askAllEverywhere();
  askAllInRareStates();

  Codes otherCommands, constantQueries, noQueries;
  for (std::uint32_t code = 0; code <= lastCode; ++code) {
    // What counts is the number of different answers, so a code that is refused in some states but
    // gives two answers in others is in neither list. Looking up a code that never answered adds
    // an empty set, which counts as 0.
    if (answers_[code].size() < 2) (refused_.contains(code) ? noQueries : constantQueries).insert(code);
    if (tried_.contains(code)) continue;
    // Sent with 0 just to learn whether the code is known as a command. By now all answers are in,
    // so whatever this changes in the engine cannot touch the lists of queries.
    lu_api_set(code, 0);
    if (lastError().code() != EngineError::unknownCommand) otherCommands.insert(code);
  }
  // Both are refused for good.
  EXPECT_EQ(listed(otherCommands), "3 17");
  // 62, 334 and 364 are 0, and 88 and 89 refused, for good. 198 and 274 are objects of others. 336 and 337 name a group
  // of dynamic disks: core_tool_test.cpp asks them.
  EXPECT_EQ(listed(constantQueries), "62 88-89 198 274 334 336-337 364");
  EXPECT_EQ(listed(noQueries),
            "0-1 3-5 9-11 13-18 20-32 34-35 37 39-45 48 51-59 63 66 70-73 82-85 87 90-91 96 99 101 103 109 121 136-139 "
            "146 157-159 161 163 173 185 192-196 275 288 310 338 365-367");
}

}  // namespace
