// A Linux on views that are set by hand, before and after a commit.
#pragma once

#include <cstring>
#include <list>
#include <sstream>

#include "boot/linux/menu_retargeting.h"
#include "boot/linux/retarget_files.h"
#include "boot/made_commit.h"
#include "boot/views/finders.h"
#include "resizer/fs_type.h"
#include "support/memory_disk.h"

struct MadeLinux : MadeCommit {
  /// See addDisk. The first root is the system's.
  explicit MadeLinux(const std::string& layout, std::uint32_t scheme = kel::Scheme::mbr) {
    disk = addDisk(layout, scheme);
  }

  /// A word for each partition: its number before the commit (0: it is put back) and after it (0: it is deleted), then
  /// what it holds:
  /// "root", "swap", "ntfs", "fat", "btrfs", "f2fs", "ext", or the point where an ext was last mounted. "56root 05ntfs
  /// 67/home".
  std::shared_ptr<MadeDisk> addDisk(const std::string& layout, std::uint32_t scheme = kel::Scheme::mbr) {
    namespace FSType = resizer::FSType;
    const std::map<std::string, std::uint32_t> types = {{"swap", FSType::linuxSwap},
                                                        {"ntfs", FSType::ntfs},
                                                        {"fat", FSType::fat16},
                                                        {"btrfs", FSType::none},
                                                        {"f2fs", FSType::none}};
    const auto made = now->add(scheme);
    made->signature = 0x1000 + made->number;
    made->sectors = &sectors.emplace_back(128);
    formerOf(*made);
    std::istringstream words(layout);
    for (std::string word; words >> word;) {
      const std::string holds = word.substr(2);
      const unsigned number = word[1] - '0';
      const Partition partition = made->add(8 * number, 8, types.contains(holds) ? types.at(holds) : FSType::ext4);
      partition->number = number;
      partition->serial = std::string(resizer::SerialNumberLength(partition->fileSystem),
                                      static_cast<char>(16 * made->number + number));
      if (word[0] != '0') wasThere(partition)->number = word[0] - '0';
      if (number == 0) made->partitions.pop_back();
      if (number == 0) continue;
      if (holds[0] == '/') write(*partition, lastMountedAt, holds);
      if (holds == "fat") write(*partition, 510, "\x55\xAA");
      if (holds == "f2fs") write(*partition, 1024, "\x10\x20\xF5\xF2");
      if (holds != "root") continue;
      for (const char* path : {"etc/issue", "etc/fstab", "bin/sh"}) partition->files->put(path, "");
      if (!root) root = partition;
    }
    return made;
  }

  static void move(const Partition& partition, MadeDisk& to, unsigned number) {
    std::erase(partition->disk->partitions, partition);
    to.partitions.push_back(partition);
    partition->disk = &to;
    partition->number = number;
  }

  static void write(MadePartition& partition, std::size_t offset, const std::string& bytes) {
    char sector[512] = {};
    std::memcpy(sector + offset % 512, bytes.data(), bytes.size());
    partition.transferSectors(IoOp::Write, offset / 512, sector, 1);
  }

  MadePartition& at(unsigned number) const {
    return static_cast<MadePartition&>(*disk->findPartitionByNumber(0, number));
  }

  RestoreAnywhere::PartitionPairs pairs() const {
    RestoreAnywhere::PartitionPairs made;
    for (const kel::PartitionPtr& each : kel::partitionsOf(*now)) {
      if (const kel::PartitionPtr former = kel::findCounterpartPartition(context, each))
        made.emplace_back(each, former);
    }
    return made;
  }

  /// Twice, as when two loaders lead to one system.
  kel::BootReport repair(kel::RepairRun::Extent done = lu_api_boot_restore::whole) {
    kel::BootReport report;
    kel::RepairRun run(context, now, done, report);
    const auto mapping = RestoreAnywhere::PartitionMapping::create(pairs());
    RestoreAnywhere::FileRepair files(*mapping, run);
    if (isMenuFirst) retargetMenuFile(files, RestoreAnywhere::findMenuFiles(files.systems.commit().all).at(0));
    for (int i = 0; i < 2; ++i) RestoreAnywhere::retargetRemainingFiles(files);
    return report;
  }

  static constexpr std::size_t lastMountedAt = 1024 + 136;
  bool isMenuFirst = false;  // as when a loader leads to it
  std::list<MemoryDisk> sectors;
  Partition root;
  std::shared_ptr<MadeDisk> disk;
};
