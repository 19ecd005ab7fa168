// Views that pass every operation on to another view, and wrap the views that come back. Derive from one to change a
// single operation, and from the creator to have that one made.
#pragma once

#include "boot/views/views.h"

namespace kel {

/// It must outlive the wrappers that it makes. An empty view stays empty.
class WrapperObjectCreator {
 public:
  virtual ~WrapperObjectCreator() = default;

  // These are virtual so that a derived creator can replace one kind of view. As written here,
  // every call makes a new wrapper, even for a view wrapped before, so two pointers to the same
  // partition can differ; compare identifiers instead.
  virtual LocationPtr wrapVolumeLocation(LocationPtr view);
  virtual PartitionPtr wrapPartitionInfo(PartitionPtr view);
  virtual IteratorPtr<partition_info> wrapPartitionIterator(IteratorPtr<partition_info> view);
  virtual DiskPtr wrapDiskInfo(DiskPtr view);
  virtual IteratorPtr<disk_info> wrapDiskIterator(IteratorPtr<disk_info> view);
  virtual ComputerPtr wrapComputerInfo(ComputerPtr view);
  virtual IteratorPtr<computer_info> wrapComputerIterator(IteratorPtr<computer_info> view);
  virtual WorkspacePtr wrapWorkspace(WorkspacePtr view);
};

/// Wraps nothing: what a wrapper hands back is the wrapped view's own.
class SimpleWrapperObjectCreator : public WrapperObjectCreator {
 public:
  LocationPtr wrapVolumeLocation(LocationPtr view) override { return view; }
  PartitionPtr wrapPartitionInfo(PartitionPtr view) override { return view; }
  // The iterator comes back bare, and so do the elements it yields. A creator derived from this
  // one that overrides only wrapPartitionInfo therefore changes partitions that are found by a
  // search, but not those met while iterating; for these it must override this method as well. The
  // same holds for disks and computers.
  IteratorPtr<partition_info> wrapPartitionIterator(IteratorPtr<partition_info> view) override { return view; }
  DiskPtr wrapDiskInfo(DiskPtr view) override { return view; }
  IteratorPtr<disk_info> wrapDiskIterator(IteratorPtr<disk_info> view) override { return view; }
  ComputerPtr wrapComputerInfo(ComputerPtr view) override { return view; }
  IteratorPtr<computer_info> wrapComputerIterator(IteratorPtr<computer_info> view) override { return view; }
  WorkspacePtr wrapWorkspace(WorkspacePtr view) override { return view; }
};

// Holds what every wrapper needs and is itself a View, so a wrapper can stand wherever the plain
// view could, even inside another wrapper. It stays abstract until a derived class forwards the
// pure virtual operations.
template <class View>
class Wrapper : public View {
 public:
  // The derived classes inherit this constructor, which lets one helper build them all from the
  // same two arguments. Neither pointer is tested here, and the forwarding methods use both
  // without a check, so pass no empty one.
  Wrapper(WrapperObjectCreator* creator, std::shared_ptr<View> wrapped)
      : creator_(creator), wrapped_(std::move(wrapped)) {}

 protected:
  // Borrowed and never deleted here. It is used whenever a view is handed back, which can be long
  // after the wrapper was made.
  WrapperObjectCreator* creator_;
  // Shared ownership: the wrapped view lives at least as long as its wrapper, even when the caller
  // has dropped its own pointer.
  std::shared_ptr<View> wrapped_;
};

// One template serves all three iterators; the second argument names the creator's method for the
// element type. Being a pointer to a virtual method, it still reaches the override of a derived
// creator.
template <class T, std::shared_ptr<T> (WrapperObjectCreator::*wrap)(std::shared_ptr<T>)>
class IteratorWrapper : public Wrapper<basic_iterator<T>> {
 public:
  using Wrapper<basic_iterator<T>>::Wrapper;

  // The base class depends on T, so its members are found only through this->.
  bool isValid() override { return this->wrapped_->isValid(); }
  void next() override { this->wrapped_->next(); }
  // Elements are wrapped when they are asked for, not in advance. Asking twice at the same
  // position calls the creator twice, and an empty element stays empty.
  std::shared_ptr<T> current() override { return (this->creator_->*wrap)(this->wrapped_->current()); }
};
using PartitionIteratorWrapper = IteratorWrapper<partition_info, &WrapperObjectCreator::wrapPartitionInfo>;
using DiskIteratorWrapper = IteratorWrapper<disk_info, &WrapperObjectCreator::wrapDiskInfo>;
using ComputerIteratorWrapper = IteratorWrapper<computer_info, &WrapperObjectCreator::wrapComputerInfo>;

// An extent whose position and size are the wrapped one's, but whose disk goes through the
// creator. Without that, a caller could step from an extent to a disk that lacks the changed
// operations.
class VolumeLocationWrapper : public Wrapper<volume_location> {
 public:
  using Wrapper::Wrapper;

  DiskPtr getDisk() const override { return creator_->wrapDiskInfo(wrapped_->getDisk()); }
  std::uint64_t getStartSector() const override { return wrapped_->getStartSector(); }
  std::uint64_t getSectorCount() const override { return wrapped_->getSectorCount(); }
};

// Forwards numbers, texts and identifiers as they are, and sends only the disk and the extents
// through the creator. The wrapped partition doesn't know of its wrapper: what it works out inside
// uses its own getters, not those that a derived wrapper overrides.
class PartitionInfoWrapper : public Wrapper<partition_info> {
 public:
  using Wrapper::Wrapper;

  std::uint64_t getStartSector() const override { return wrapped_->getStartSector(); }
  std::uint64_t getSectorCount() const override { return wrapped_->getSectorCount(); }
  std::uint32_t getNumber(std::uint32_t scheme) const override { return wrapped_->getNumber(scheme); }
  std::uint8_t getDriveLetter(std::uint32_t letterSet) const override { return wrapped_->getDriveLetter(letterSet); }
  std::uint8_t getLiveDriveLetter() const override { return wrapped_->getLiveDriveLetter(); }
  // The way up is wrapped as well, so going from a partition to its disk and down again stays
  // among wrapped views.
  DiskPtr getDisk() const override { return creator_->wrapDiskInfo(wrapped_->getDisk()); }
  // To watch or change sector transfers, overriding this is not enough: getSectorAccess hands out
  // the wrapped partition's own object, and transfers through that don't pass here.
  Common::Error transferSectors(IoOp mode, std::uint64_t first, void* buffer, std::uint64_t count) override {
    return wrapped_->transferSectors(mode, first, buffer, count);
  }
  std::uint32_t getSectorsPerCluster() const override { return wrapped_->getSectorsPerCluster(); }
  std::uint32_t getSectorsPerFat() const override { return wrapped_->getSectorsPerFat(); }
  std::uint32_t getFatCount() const override { return wrapped_->getFatCount(); }
  std::uint32_t getRootEntryCount() const override { return wrapped_->getRootEntryCount(); }
  std::uint32_t getReservedSectors() const override { return wrapped_->getReservedSectors(); }
  // Forwarded although the base class has a default. A derived wrapper that changes, say, the
  // reserved sectors must override this too, as the sum is still made from the wrapped view's
  // values.
  std::uint64_t getFirstDataSector() const override { return wrapped_->getFirstDataSector(); }
  std::uint32_t getFileSystemType() const override { return wrapped_->getFileSystemType(); }
  std::uint32_t getPartitionType() const override { return wrapped_->getPartitionType(); }
  std::shared_ptr<rio_dir> openRootDirectory() override { return wrapped_->openRootDirectory(); }
  // The inherited default would call openRootDirectory and leave the error untouched, so the
  // wrapped view's own way of preparing for changes would be skipped. The directory isn't a view
  // and comes back unwrapped.
  std::shared_ptr<rio_dir> openRootForChanges(Common::Error& why) override { return wrapped_->openRootForChanges(why); }
  PartitionId getIdentifier() const override { return wrapped_->getIdentifier(); }
  PartitionId getOriginIdentifier() const override { return wrapped_->getOriginIdentifier(); }
  Common::Guid getPartitionGuid() const override { return wrapped_->getPartitionGuid(); }
  Common::Guid getSecondGuid() const override { return wrapped_->getSecondGuid(); }
  Common::Guid getTypeGuid() const override { return wrapped_->getTypeGuid(); }
  // Needed because the default gives an empty name, which would hide the real one without any
  // error from the compiler.
  Common::WString getPartitionName() const override { return wrapped_->getPartitionName(); }
  std::string getSerialNumber() const override { return wrapped_->getSerialNumber(); }
  Common::WString getLabel() const override { return wrapped_->getLabel(); }
  Common::WString getLinuxDeviceName() const override { return wrapped_->getLinuxDeviceName(); }
  Common::WString getSecondName() const override { return wrapped_->getSecondName(); }
  std::shared_ptr<Fdisk::SimpleDisk> getSectorAccess() override { return wrapped_->getSectorAccess(); }
  Common::WString getStrId() const override { return wrapped_->getStrId(); }
  bool getEngineFlag131() const override { return wrapped_->getEngineFlag131(); }
  bool getEngineFlag2() const override { return wrapped_->getEngineFlag2(); }
  bool getEngineFlag76() const override { return wrapped_->getEngineFlag76(); }
  bool getEngineFlag334() const override { return wrapped_->getEngineFlag334(); }
  std::uint64_t getEngineValue102() const override { return wrapped_->getEngineValue102(); }
  std::vector<LocationPtr> getLocations() const override;
  // The change waits for the end of the wrapped view, which this wrapper shares. Release the
  // wrapper, and every other holder of that view, before counting on the new label.
  Common::Error setLabel(const Common::WString& label) override { return wrapped_->setLabel(label); }
  std::uint32_t getBytesPerSector() const override { return wrapped_->getBytesPerSector(); }
};

// Sends the computer, partitions and extents that it hands back through the creator, and forwards
// the rest. Searches run in the wrapped disk, and only their result is wrapped.
class DiskInfoWrapper : public Wrapper<disk_info> {
 public:
  using Wrapper::Wrapper;

  std::uint64_t getSectorCount() const override { return wrapped_->getSectorCount(); }
  std::uint32_t getNumber() const override { return wrapped_->getNumber(); }
  std::uint32_t getBiosNumber() const override { return wrapped_->getBiosNumber(); }
  Common::Guid getDiskGuid() const override { return wrapped_->getDiskGuid(); }
  std::uint32_t getEngineValue261() const override { return wrapped_->getEngineValue261(); }
  ComputerPtr getComputer() const override { return creator_->wrapComputerInfo(wrapped_->getComputer()); }
  // Wraps the iterator rather than a list, so partitions are wrapped one by one as the caller
  // reaches them.
  IteratorPtr<partition_info> getPartitions() const override {
    return creator_->wrapPartitionIterator(wrapped_->getPartitions());
  }
  Common::Error transferSectors(IoOp mode, std::uint64_t first, void* buffer, std::uint64_t count) override {
    return wrapped_->transferSectors(mode, first, buffer, count);
  }
  std::uint32_t getSectorSize() const override { return wrapped_->getSectorSize(); }
  // Passes the caller's own record down, so one that the wrapped disk doesn't fill keeps its
  // earlier contents. Set it up before the call.
  void getGeometry(Geometry& geometry) const override { wrapped_->getGeometry(geometry); }
  // The source goes down as the caller gave it. It may be a wrapper itself, so the wrapped disk
  // can't count on getting one of its own kind.
  Common::Error applyBootExtension(const DiskPtr& source, std::uint64_t loaderSector, void* buffer) override {
    return wrapped_->applyBootExtension(source, loaderSector, buffer);
  }
  // The inherited search would iterate over wrapped partitions and ask those for their start. This
  // one leaves the search to the wrapped disk, which may have its own way, and which doesn't see a
  // start sector changed by a partition wrapper.
  PartitionPtr findPartitionAt(std::uint64_t firstSector) const override {
    return creator_->wrapPartitionInfo(wrapped_->findPartitionAt(firstSector));
  }
  PartitionPtr findPartitionContaining(std::uint64_t sector) const override {
    return creator_->wrapPartitionInfo(wrapped_->findPartitionContaining(sector));
  }
  LocationPtr findLocationContaining(std::uint64_t sector) const override {
    return creator_->wrapVolumeLocation(wrapped_->findLocationContaining(sector));
  }
  // Numbers are compared beneath the wrappers: if a derived partition wrapper reports 5 for a
  // partition numbered 3, it is still looked up here by 3.
  PartitionPtr findPartitionByNumber(std::uint32_t scheme, std::uint32_t number) const override {
    return creator_->wrapPartitionInfo(wrapped_->findPartitionByNumber(scheme, number));
  }
  // The same identifier as the wrapped disk's, so a wrapped and a plain view of one disk can be
  // matched by it.
  DiskId getIdentifier() const override { return wrapped_->getIdentifier(); }
  DiskId getRelatedIdentifier() const override { return wrapped_->getRelatedIdentifier(); }
  PitId getPitIdentifier() const override { return wrapped_->getPitIdentifier(); }
  std::shared_ptr<Fdisk::SimpleDisk> getSectorAccess() override { return wrapped_->getSectorAccess(); }
  std::uint8_t getEngineValue271() const override { return wrapped_->getEngineValue271(); }
  std::uint8_t getEngineValue270() const override { return wrapped_->getEngineValue270(); }
  std::uint32_t getEngineValue266() const override { return wrapped_->getEngineValue266(); }
  Common::WString getStrId() const override { return wrapped_->getStrId(); }
  // Has to be forwarded explicitly: the inherited default is false, and would make a built-in disk
  // look attached.
  bool isBuiltIn() const override { return wrapped_->isBuiltIn(); }
  std::uint32_t getEngineValue245() const override { return wrapped_->getEngineValue245(); }
  std::uint8_t getEngineValue246() const override { return wrapped_->getEngineValue246(); }
  std::uint8_t getEngineValue247() const override { return wrapped_->getEngineValue247(); }
  std::uint8_t getEngineValue248() const override { return wrapped_->getEngineValue248(); }
  std::string getEngineText240() const override { return wrapped_->getEngineText240(); }
};

// Forwards the computer's properties, and wraps the disks, partitions and extents that its
// searches give.
class ComputerInfoWrapper : public Wrapper<computer_info> {
 public:
  using Wrapper::Wrapper;

  // getDisks has no override here. The inherited one calls this method with an empty filter, so a
  // derived wrapper that changes the disks needs to override only this, and both ways of listing
  // follow.
  IteratorPtr<disk_info> getDisksFiltered(const PitId& filter) const override {
    return creator_->wrapDiskIterator(wrapped_->getDisksFiltered(filter));
  }
  bool isLocal() const override { return wrapped_->isLocal(); }
  bool isArchive() const override { return wrapped_->isArchive(); }
  bool getEngineFlag7() const override { return wrapped_->getEngineFlag7(); }
  bool isOffline() const override { return wrapped_->isOffline(); }
  std::uint32_t getEngineValue209() const override { return wrapped_->getEngineValue209(); }
  Common::Error findPartitionOfFileObject(file_object& object, PartitionPtr& partition) const override;
  Common::Error findPartitionByLetterInSet(const PitId& filter, std::uint8_t letter, std::uint32_t letterSet,
                                           PartitionPtr& partition) const override;
  Common::Guid getComputerGuid() const override { return wrapped_->getComputerGuid(); }
  std::string getName() const override { return wrapped_->getName(); }
  Common::Error findByStrId(const Common::WString& strId, PartitionPtr& partition, DiskPtr& disk) const override;
  // A file that the wrapped computer can't place gives an empty location, which the creators here
  // leave empty.
  LocationPtr locateFileObject(file_object& object) const override {
    return creator_->wrapVolumeLocation(wrapped_->locateFileObject(object));
  }
  ComputerId getIdentifier() const override { return wrapped_->getIdentifier(); }
  std::uint64_t getEngineValue198() const override { return wrapped_->getEngineValue198(); }
};

// The outermost wrapper. Wrapping the workspace is enough to have the computers, disks and
// partitions reached from it go through the same creator.
class ComputersWorkspaceWrapper : public Wrapper<computers_workspace> {
 public:
  using Wrapper::Wrapper;

  // The wrapped workspace picks the computer, so an isLocal changed by a computer wrapper doesn't
  // affect the choice.
  ComputerPtr getCurrentComputer() const override { return creator_->wrapComputerInfo(wrapped_->getCurrentComputer()); }
  IteratorPtr<computer_info> getComputers() const override {
    return creator_->wrapComputerIterator(wrapped_->getComputers());
  }
  bool canUndo() const override { return wrapped_->canUndo(); }
  // The wrapper holds no selection of its own. Saving here and restoring on the wrapped workspace,
  // or the reverse, act on the same one.
  void saveSelection() override { wrapped_->saveSelection(); }
  void restoreSelection() override { wrapped_->restoreSelection(); }
  void setEngineFlag187() override { wrapped_->setEngineFlag187(); }
  // The default does nothing, so without this line the call would end here and not reach the
  // wrapped workspace.
  void reserved7() override { wrapped_->reserved7(); }
  // Begin and end are passed on one for one and not counted here, so how nested batches behave is
  // up to the wrapped workspace.
  void batchNotifications(bool begins) override { wrapped_->batchNotifications(begins); }
  bool getEngineFlag368() const override { return wrapped_->getEngineFlag368(); }
};

}  // namespace kel
