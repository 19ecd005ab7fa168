#include "boot/linux_mapping/partitions_dispatcher.h"

#include "boot/linux_mapping/retarget_errors.h"
#include "boot/views/trace.h"
#include "boot/views/wrappers.h"
#include "texts/linux_files.h"

namespace RestoreAnywhere {
namespace {

using Common::Error;
using kel::ComputerPtr, kel::DiskPtr, kel::PartitionPtr;

/// Answers the view of what is collected, and nothing for anything else.
class WrapperCore {
 public:
  virtual ~WrapperCore() = default;

  virtual PartitionPtr wrapPartition(const PartitionPtr& partition) = 0;
  virtual DiskPtr wrapDisk(const DiskPtr& disk) = 0;
  virtual ComputerPtr wrapComputer(const ComputerPtr& computer) = 0;
};
using CorePtr = std::shared_ptr<WrapperCore>;

/// Leaves out what has no view.
template <class T>
kel::IteratorPtr<T> wrapEach(const CorePtr& core, std::shared_ptr<T> (WrapperCore::*wrap)(const std::shared_ptr<T>&),
                             const kel::IteratorPtr<T>& inner) {
  std::vector<std::shared_ptr<T>> views;
  for (const auto& element : kel::all(inner)) {
    if (auto view = (core.get()->*wrap)(element)) views.push_back(std::move(view));
  }
  return kel::iterate(std::move(views));
}

kel::SimpleWrapperObjectCreator wrapsNothing;

/// Passes on whatever the view doesn't answer itself.
template <class Forwarder, class View>
class Delegated : public Forwarder {
 public:
  Delegated(CorePtr core, std::shared_ptr<View> real)
      : Forwarder(&wrapsNothing, std::move(real)), core_(std::move(core)) {}

 protected:
  const CorePtr core_;
};
using DelegatedPartitionInfo = Delegated<kel::PartitionInfoWrapper, kel::partition_info>;
using DelegatedDiskInfo = Delegated<kel::DiskInfoWrapper, kel::disk_info>;

class WrappedPartitionInfo final : public DelegatedPartitionInfo {
 public:
  using DelegatedPartitionInfo::DelegatedPartitionInfo;

  DiskPtr getDisk() const override { return core_->wrapDisk(wrapped_->getDisk()); }
  std::uint64_t getEngineValue102() const override { return 0; }
  Error setLabel(const Common::WString&) override { return {}; }
};

class WrappedDiskInfo final : public DelegatedDiskInfo {
 public:
  using DelegatedDiskInfo::DelegatedDiskInfo;

  ComputerPtr getComputer() const override { return core_->wrapComputer(wrapped_->getComputer()); }
  kel::IteratorPtr<kel::partition_info> getPartitions() const override {
    return wrapEach(core_, &WrapperCore::wrapPartition, wrapped_->getPartitions());
  }
  PartitionPtr findPartitionAt(std::uint64_t sector) const override { return disk_info::findPartitionAt(sector); }
  PartitionPtr findPartitionContaining(std::uint64_t sector) const override {
    return disk_info::findPartitionContaining(sector);
  }
  PartitionPtr findPartitionByNumber(std::uint32_t scheme, std::uint32_t number) const override {
    return disk_info::findPartitionByNumber(scheme, number);
  }
};

class WrappedComputerInfo final : public Delegated<kel::ComputerInfoWrapper, kel::computer_info> {
 public:
  using Delegated::Delegated;

  kel::IteratorPtr<kel::disk_info> getDisksFiltered(const kel::PitId& filter) const override {
    return wrapEach(core_, &WrapperCore::wrapDisk, wrapped_->getDisksFiltered(filter));
  }
  bool isOffline() const override { return false; }
  Error findPartitionOfFileObject(file_object&, PartitionPtr&) const override { return Common::ErrorRecord::create(1); }
  Error findPartitionByLetterInSet(const kel::PitId& filter, std::uint8_t letter, std::uint32_t letterSet,
                                   PartitionPtr& partition) const override {
    return computer_info::findPartitionByLetterInSet(filter, letter, letterSet, partition);
  }
  Error findByStrId(const Common::WString&, PartitionPtr&, DiskPtr&) const override { return {}; }
};

/// In the order in which they came, each once.
template <class View>
struct Collection {
  std::shared_ptr<View> find(const std::shared_ptr<View>& view) const {
    const auto identifier = view ? view->getIdentifier() : nullptr;
    for (const auto& member : members) {
      if (kel::sameIdentifier(member->getIdentifier(), identifier)) return member;
    }
    return nullptr;
  }
  /// Whether it is new.
  bool add(const std::shared_ptr<View>& view) {
    if (find(view)) return false;
    members.push_back(view);
    return true;
  }

  std::vector<std::shared_ptr<View>> members;
};

class WrapperCoreImpl final : public WrapperCore,
                              public PartitionsDispatcher,
                              public std::enable_shared_from_this<WrapperCoreImpl> {
 public:
  void dispatchPartition(const PartitionPtr& partition) override {
    const DiskPtr disk = partition->getDisk();
    if (!disk || !disk->getComputer()) {
      return kel::traceFailure(
          makeError(RetargetError::misuse, Text::partitionWithoutDisk, {Common::toUtf8(partition->getStrId())}));
    }
    dispatchDisk(disk);
    add(partitions_, partition, u"Added dispatched partition '{0}'");
  }

  void dispatchDisk(const DiskPtr& disk) override {
    computers_.add(disk->getComputer());
    add(disks_, disk, u"Added dispatched dependent disk '{0}'");
  }

  void dispatchRemainingDisks() override { dispatchRemaining(true); }
  void dispatchRemainingPartitions() override { dispatchRemaining(false); }

  kel::IteratorPtr<kel::computer_info> computers() override {
    return wrapEach(shared_from_this(), &WrapperCore::wrapComputer, kel::iterate(computers_.members));
  }

  PartitionPtr wrapPartition(const PartitionPtr& partition) override {
    return wrap<WrappedPartitionInfo>(partitions_.find(partition));
  }
  DiskPtr wrapDisk(const DiskPtr& disk) override { return wrap<WrappedDiskInfo>(disks_.find(disk)); }
  ComputerPtr wrapComputer(const ComputerPtr& computer) override {
    return wrap<WrappedComputerInfo>(computers_.find(computer));
  }

 private:
  template <class Wrapped, class View>
  std::shared_ptr<View> wrap(const std::shared_ptr<View>& real) {
    return real ? std::make_shared<Wrapped>(shared_from_this(), real) : nullptr;
  }

  template <class View>
  static bool add(Collection<View>& collection, const std::shared_ptr<View>& view, const char16_t* news) {
    const bool isNew = collection.add(view);
    if (isNew) traceDetail(news, {Common::toUtf8(view->getStrId())});
    return isNew;
  }

  void dispatchRemaining(bool withEmptyDisks) {
    for (const ComputerPtr& computer : computers_.members) {
      for (const DiskPtr& disk : kel::all(computer->getDisks())) {
        bool hasGained = false;
        for (const PartitionPtr& partition : kel::all(disk->getPartitions())) {
          hasGained |= add(partitions_, partition, u"Added rest dispatched partition '{0}'");
        }
        if (hasGained || withEmptyDisks) add(disks_, disk, u"Added rest dispatched disk '{0}'");
      }
    }
  }

  Collection<kel::computer_info> computers_;
  Collection<kel::disk_info> disks_;
  Collection<kel::partition_info> partitions_;
};

}  // namespace

std::shared_ptr<PartitionsDispatcher> PartitionsDispatcher::create() { return std::make_shared<WrapperCoreImpl>(); }

}  // namespace RestoreAnywhere
