// One computer before and after a commit, both set by hand.
#pragma once

#include "boot/made_views.h"
#include "boot/repair/correspondence.h"

struct MadeCommit {
  using Partition = std::shared_ptr<MadePartition>;

  MadeCommit() { context = {snapshot, workspace}; }

  /// The snapshot's copy of a disk, made with the disk's present values when it is first asked for.
  std::shared_ptr<MadeDisk> formerOf(const MadeDisk& disk) {
    for (const auto& known : before->disks) {
      if (known->identifier == disk.identifier) return known;
    }
    const auto copy = before->disks.emplace_back(std::make_shared<MadeDisk>(disk));
    copy->computer = before.get();
    copy->partitions.clear();
    return copy;
  }

  /// The partition was there before the commit. Answers the snapshot's copy.
  Partition wasThere(const Partition& partition) {
    const auto disk = formerOf(*partition->disk);
    const auto copy = disk->partitions.emplace_back(std::make_shared<MadePartition>(*partition));
    copy->disk = disk.get();
    copy->files = nullptr;
    return copy;
  }

  /// The partition was put back, and the systems know it as the answer says: so far by another GUID, if it has one.
  Partition wasRecovered(const Partition& partition) {
    const Partition former = formerOf(*partition->disk)->add(partition->start, partition->count);
    former->number = partition->number;
    context.partitionPairs.push_back({partition->identifier, former->identifier});
    return former;
  }

  std::shared_ptr<MadeWorkspace> snapshot = std::make_shared<MadeWorkspace>(),
                                 workspace = std::make_shared<MadeWorkspace>();
  std::shared_ptr<MadeComputer> before = snapshot->add(), now = workspace->add();
  kel::RestoreContext context;
};
