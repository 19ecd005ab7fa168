// What all repairs of one computer share: the disks before and after, and the one way to change something.
#pragma once

#include <functional>

#include "boot/boot_errors.h"
#include "boot/repair/boot_report.h"
#include "boot/repair/correspondence.h"
#include "common/catalogue.h"
#include "engine/lu_api.h"

namespace kel {

/// Says why the system may not start, and what the user can do: start an installation medium, unless a cause has other
/// advice (BootError::advice).
void addTrouble(BootReport& report, const Common::WString& system, const Common::Error& reason);

class RepairRun {
 public:
  using Extent = lu_api_boot_restore::Extent;
  RepairRun(const RestoreContext& disks, ComputerPtr repaired, Extent done, BootReport& report)
      : context(disks), computer(std::move(repaired)), done_(done), report_(report) {}

  const RestoreContext& context;
  const ComputerPtr computer;

  /// Whether the commit has put it into its table, and made it from no other.
  bool isRecreated(const PartitionPtr& partition) const;
  /// Whether it is re-created, a copy, moved, or known by other values than it has.
  bool isTouched(const PartitionPtr& partition) const;

  /// Whether a lost volume was found there that isn't back. Swap areas don't count.
  bool missesVolumes(const DiskPtr& disk) const;
  /// Whether the file may lie on one of these.
  bool mayBeLost(const DiskPtr& disk, const std::string& path) const;

  /// Carries out a change that is due, with the partition's disk locked; null for a change to no disk. What comes of it
  /// is reported for this system alone. In the text that names the change, {0} is the partition and {1} its disk.
  void change(const Common::WString& system, TextId what, const PartitionPtr& partition,
              const std::function<Repair()>& work);
  /// The same, but why it failed is only answered.
  Common::Error tryToChange(const Common::WString& system, TextId what, const PartitionPtr& partition,
                            const std::function<Repair()>& work);
  void reportTrouble(const Common::WString& system, const Common::Error& reason) {
    addTrouble(report_, system, reason);
  }
  /// What the user had better do, though the system starts. The text says how.
  void note(const Common::WString& system, const Common::WString& text);
  bool hasTrouble(const Common::WString& system) const;
  /// Else a system may only miss what the same commit was to bring back.
  bool isComplete() const { return done_ == Extent::whole; }
  /// Else every change that is due is a trouble.
  bool mayChange() const { return done_ != Extent::broken; }

 private:
  const Extent done_;
  BootReport& report_;
};

}  // namespace kel
