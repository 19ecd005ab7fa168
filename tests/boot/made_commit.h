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

  /// A disk with a partition that was there and one that was put back, and a clone of both. Its files know it as it is,
  /// and by the clone's signature, which it had when the other one was lost.
  struct Cloned {
    Partition windows, recovered, cloned, alsoCloned;
  };
  Cloned addClonedDisk() {
    const auto disk = now->add(), clone = now->add();
    const Cloned made = {disk->add(256, 100), disk->add(512, 100), clone->add(256, 100), clone->add(512, 100)};
    for (const auto& each : {made.windows, made.cloned, made.alsoCloned}) wasThere(each);
    wasRecovered(made.recovered);
    formerOf(*disk)->signature = clone->signature;
    return made;
  }
  void unplugLastDisk() {
    now->disks.pop_back();
    before->disks.pop_back();
  }

  std::shared_ptr<MadeWorkspace> snapshot = std::make_shared<MadeWorkspace>(),
                                 workspace = std::make_shared<MadeWorkspace>();
  std::shared_ptr<MadeComputer> before = snapshot->add(), now = workspace->add();
  kel::RestoreContext context;
};
