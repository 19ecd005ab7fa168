// What the survey and the repairs add to a recovery. Each line holds the writing of the table too.

#include <benchmark/benchmark.h>

#include "boot/installed_disk.h"
#include "boot/windows_files.h"
#include "support/foreign_files.h"
#include "support/volume.h"

namespace {

// Times recover() on made disks whose partition table has just been wiped. A benchmark fills the
// volumes with boot files and hives that name the partitions as they were, then passes the disk to
// measure(), which wipes, may write a new table, recovers and reports the outcome's own
// bootSeconds. The volumes therefore have to be filled before measure() is called.
const std::string systemHive = "Windows/System32/config/SYSTEM";
const std::string guidInRealHive = "09931f21-7faf-44a9-81d8-1e73c14b9eaf";

/// With SALVADEX_SAMPLES a real hive of 12 MB. For its own partition it comes with logs that have to be replayed.
Files realWindowsFiles(const MadePartition& own) {
  Files files = windowsFiles(own);
  MemoryDir folder;
  // The empty suffix stands for the hive itself. Without the samples the made files are returned
  // as they are.
  for (const std::string suffix : {"", ".LOG1", ".LOG2"}) {
    const auto sample = findSample("windows/SYSTEM_B" + suffix + ".xz");
    if (!sample) return files;
    files[systemHive + suffix] = runTool("xz -dc " + sample->string());
    folder.put("SYSTEM" + suffix, files[systemHive + suffix]);
  }
  // This partition is the one the real hive knows, so hive and logs stay untouched. For another
  // one, C: is set to that partition in the copy in memory, and the result replaces the hive.
  if (own.guid == guidOf(guidInRealHive)) return files;
  setBinary(*Fdisk::openHiveFile(folder, u"SYSTEM", false), u"MountedDevices", u"\\DosDevices\\C:",
            mountedDeviceOf(own));
  files[systemHive] = folder.contents("SYSTEM");
  return files;
}

void measure(benchmark::State& state, InstalledDisk& disk, const std::string& newTable = {}) {
  // Needed in each iteration, since the recovery before has written a table again.
  disk.wipeTables();
  if (!newTable.empty()) disk.sfdisk(newTable);
  const RecoveryOutcome outcome = recover({&disk});
  // Troubles count as a failure even where no error is reported.
  if (outcome.error.failed() || !outcome.troubles.empty()) state.SkipWithError("the recovery failed");
  state.SetIterationTime(outcome.bootSeconds);
  state.counters["changes"] = static_cast<double>(outcome.changes.size());
}

void RecoverTwoSystems(benchmark::State& state) {
  InstalledDisk disk("label: gpt\n,8M,U\nsize=64M,uuid=" + guidInRealHive + "\n,64M\n", 144);
  const std::vector<StoreEntry> entries = {{u"One", bcdDeviceOf(disk.was(2))}, {u"Two", bcdDeviceOf(disk.was(3))}};
  disk.fillFat(1, efiBootFiles(makeStore(bcdDeviceOf(disk.was(1)), entries)));
  // Partition 2 has the GUID of the real hive and partition 3 hasn't, so both ways through
  // realWindowsFiles() are taken.
  for (const unsigned number : {2, 3}) disk.fillNtfs(number, realWindowsFiles(disk.was(number)));
  for (auto _ : state) measure(state, disk);
}

/// The worst case: the disk's new signature stays, so the store and both hives are rewritten.
void RecoverAndRepairTwoSystems(benchmark::State& state) {
  InstalledDisk disk("label: dos\n,8M\n,64M\n,64M\n", 144);
  const std::vector<StoreEntry> entries = {{u"One", bcdDeviceOf(disk.was(2))}, {u"Two", bcdDeviceOf(disk.was(3))}};
  for (auto _ : state) {
    // Filled anew in each iteration: after the first repair the store and hives would already fit
    // the new signature.
    disk.fillFat(1, biosBootFiles(makeStore(bcdDeviceOf(disk.was(1)), entries)), "BOOTMGR");
    for (const unsigned number : {2, 3}) disk.fillNtfs(number, realWindowsFiles(disk.was(number)));
    // Sector 290816 is MiB 142. The old partitions end at MiB 137 (1 + 8 + 64 + 64), so the new
    // one lies behind them.
    measure(state, disk, "label: dos\nstart=290816,size=2048");
  }
}

void RecoverDataDisk(benchmark::State& state) {
  InstalledDisk disk("label: dos\n,16M\n,16M\n");
  disk.fillFat(1, {{"photo.jpg", ""}});
  disk.fillNtfs(2, {{"letter.txt", ""}});
  for (auto _ : state) measure(state, disk);
}

BENCHMARK(RecoverTwoSystems)->UseManualTime()->Iterations(3)->Unit(benchmark::kMillisecond);
BENCHMARK(RecoverAndRepairTwoSystems)->UseManualTime()->Iterations(2)->Unit(benchmark::kMillisecond);
BENCHMARK(RecoverDataDisk)->UseManualTime()->Iterations(10)->Unit(benchmark::kMillisecond);

}  // namespace
