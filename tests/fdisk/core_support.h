// A computer of the partitioning core over disks that a test brings.
#pragma once

#include <algorithm>
#include <functional>
#include <optional>
#include <vector>

#include "fdisk/core/locations.h"
#include "fdisk/core/stage.h"
#include "fdisk/core_errors.h"
#include "fdisk/gpt_types.h"
#include "fdisk/operations/change_disks.h"
#include "fdisk/operations/volume.h"

// Runs the real partitioning core on a private computer whose disks are sector stores supplied by
// a test. The bench acquires a stage from the shared registry, hands its disks to a computer there
// and reads their tables. A test then asks for changes by start sector, which become parameter
// sets for the stage, and the outcome comes back as one number, 0 for success. Failures thrown on
// the way are caught and turned into that number, so a test can compare reasons directly. The
// sector stores belong to the test and have to outlive the bench.
class TestDisk : public Fdisk::Disk {
 public:
  TestDisk(std::uint32_t number, Fdisk::SimpleDisk& sectors) : sectors_(sectors) {
    setId(number);
    properties.set(Fdisk::Keys::sectorSize, sectors.sectorSize());
    properties.set(Fdisk::Keys::hdInterfaceTarget, number);
    properties.set(Fdisk::Keys::advancedLocus, Fdisk::AdvancedLocus(63, 254, sectors.lastSector()));
  }
  void accept(Fdisk::LocationVisitor&) override {}
  Fdisk::SimpleDisk& simpleDisk() override { return sectors_; }
  Common::Error lock() override {
    isLocked = !refusesLock;
    return Fdisk::coreError(isLocked ? 0 : Fdisk::ErrorCode::diskNotLocked);
  }
  Common::Error unlock() override {
    isLocked = false;
    return {};
  }
  Common::Error checkUnused(std::uint64_t first, std::uint64_t count) override {
    // The range is half open: first 100 and count 10 cover 100 to 109, so a used sector 110 is no
    // hit.
    const bool isUsed = usedSector && *usedSector >= first && *usedSector < first + count;
    return Fdisk::coreError(isUsed ? Fdisk::ErrorCode::volumeInUse : 0);
  }
  Common::Error invalidate(const Fdisk::DiskMap&) override {
    // Adds 1 while the disk is locked and 0 otherwise, so the count also tells whether the core
    // held the lock.
    invalidations += isLocked;
    return {};
  }

  bool refusesLock = false, isLocked = false;
  unsigned invalidations = 0;
  std::optional<std::uint64_t> usedSector;  // by the running system

 private:
  Fdisk::SimpleDisk& sectors_;
};

/// Its disks have the ids 1, 2 and on. Changes go to the first, and answer the code of their first cause.
class CoreBench {
 public:
  struct Partition {
    std::uint64_t first, count;
    auto operator<=>(const Partition&) const = default;
  };
  using Extras = std::function<void(Fdisk::Parameters&)>;

  // The members are set up in the order of their declaration: the registry id, the stage found by
  // it, then the computer made on that stage.
  explicit CoreBench(const std::vector<Fdisk::SimpleDisk*>& sectors)
      : stage(Fdisk::findStage(Fdisk::getStageRegistry(), stageId_)),
        computer(stage.getComputer(stage.createLocalComputer<WithoutFileSystems>())) {
    for (Fdisk::SimpleDisk* each : sectors) {
      auto disk = std::make_unique<TestDisk>(disks.size() + 1, *each);
      // The plain pointer is taken before ownership moves to the computer, and it dangles once the
      // destructor has removed that computer.
      disks.push_back(disk.get());
      computer.addDisk(std::move(disk));
    }
    // Takes in the tables as they are now. A test that edits a table under a living bench calls
    // this again.
    computer.psManager().refresh();
  }
  ~CoreBench() {
    // The computer has to go while its stage still exists, so the registry is released last.
    stage.removeComputer(computer.id());
    Fdisk::releaseStageRegistry();
  }

  const Fdisk::PortionMap& head() const { return computer.psManager().getHeadLayer(); }
  // Portions come in the order of their ids, hence the sort by start. Portions with another kind
  // of location are left out.
  std::vector<Partition> partitions(bool free = false) const {
    std::vector<Partition> found;
    for (const auto& [id, portion] : head()) {
      if (portion.freeSpace != free) continue;
      if (const auto* mbr = portion.locationAs<Fdisk::MbrLocation>()) found.push_back({mbr->start, mbr->count});
      if (const auto* gpt = portion.locationAs<Fdisk::GptLocation>()) found.push_back({gpt->start, gpt->size});
    }
    std::ranges::sort(found);
    return found;
  }
  // The reference points into the current head layer, so don't keep it across a change or a
  // refresh.
  const Fdisk::PSPortion& at(std::uint64_t start) const {
    for (const auto& [id, portion] : head()) {
      if (!portion.freeSpace && portion.location().place().start == start) return portion;
    }
    throw Fdisk::Error(Fdisk::ErrorCode::noPortion);
  }

  // Looks one level below operationNotSupported, because the general refusal would hide which rule
  // was broken. Without a failed cause the outer code is the answer.
  static std::uint32_t reasonOf(const std::function<void()>& work) {
    const Common::Error error = Fdisk::resultOf(work);
    return error.code() == Fdisk::ErrorCode::operationNotSupported && error.cause().failed() ? error.cause().code()
                                                                                             : error.code();
  }
  std::uint32_t label(Fdisk::Scheme scheme) {
    return reasonOf([&] { Fdisk::Operation::initialiseDisk(computer, 1, scheme); });
  }
  std::uint32_t clear(std::uint32_t diskId = 1) {
    Fdisk::Parameters parameters = request();
    parameters.set(Fdisk::Keys::diskId, diskId);
    return reasonOf([&] { Fdisk::throwIfFailed(stage.ClearDisk(parameters)); });
  }
  std::uint32_t create(std::uint64_t start, std::uint64_t size, bool primary = true, const Extras& extras = {}) {
    namespace Keys = Fdisk::Keys;
    Fdisk::Parameters parameters = request();
    // This is the highest portion id, not that of the gap around the start; start and size say
    // where the partition goes.
    parameters.set(Keys::portionId, head().empty() ? 0 : head().rbegin()->first);
    parameters.set(Keys::start, start);
    parameters.set(Keys::size, size);
    parameters.set(Keys::type, 0x83);
    parameters.set(Keys::partitionType, Fdisk::GptType::linuxData);
    parameters.set(Keys::primaryFlag, primary);
    parameters.set(Keys::beginAligned, false);
    parameters.set(Keys::endAligned, false);
    // Runs last, so a test can replace or erase what was set above.
    if (extras) extras(parameters);
    // When Create throws, the assignment is skipped and lastVolume keeps its former id.
    return reasonOf([&] { lastVolume = stage.Create(parameters).id; });
  }
  std::uint32_t remove(std::uint64_t start) {
    return reasonOf([&] { Fdisk::throwIfFailed(stage.Delete(requestFor(start))); });
  }
  template <class T, class Value>
  std::uint32_t change(std::uint64_t start, const Fdisk::Keys::KeyOf<T>& key, Value value, const Extras& extras = {}) {
    // The lookup by start happens inside the guarded work, so a start without a partition is
    // answered with noPortion instead of an exception.
    return reasonOf([&] {
      Fdisk::Parameters parameters = requestFor(start);
      parameters.set(key, value);
      if (extras) extras(parameters);
      Fdisk::throwIfFailed(stage.Change(parameters));
    });
  }

  Fdisk::Parameters request() const {
    Fdisk::Parameters parameters = Fdisk::parametersFor(computer);
    parameters.set(Fdisk::Keys::diskId, 1);
    return parameters;
  }
  Fdisk::Parameters requestFor(std::uint64_t start) const {
    Fdisk::Parameters parameters = request();
    parameters.set(Fdisk::Keys::volumeId, Fdisk::volumeOfPortion(computer, at(start).id()).id());
    return parameters;
  }

 private:
  // Formatting succeeds without touching a sector, which leaves the table's own writes as the ones
  // a test sees.
  struct WithoutFileSystems : Fdisk::Computer {
    using Computer::Computer;
    Common::Error checkFormat(std::uint32_t, std::uint64_t, const Fdisk::Parameters&) override { return {}; }
    Common::Error format(const Fdisk::FormatTarget&, const Fdisk::Parameters&) override { return {}; }
  };
  // Must stay declared above stage, whose initialiser already needs this id.
  std::uint32_t stageId_ = Fdisk::acquireStageRegistry();

 public:
  Fdisk::Stage& stage;
  Fdisk::Computer& computer;
  std::vector<TestDisk*> disks;
  std::uint32_t lastVolume = 0;
};
