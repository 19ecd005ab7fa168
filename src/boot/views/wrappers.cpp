/*
 * Makes the standard wrapper for each kind of view, and holds those wrapper methods that must
 * treat a list or output parameters. A result from the wrapped view passes through the creator
 * before the caller gets it, so a derived creator decides what the caller sees. Every wrapper
 * receives the creator that made it, which carries the choice on to the views reached from there.
 */
#include "boot/views/wrappers.h"

namespace kel {

namespace {

// Empty must stay empty: a wrapper around nothing would pass the callers' tests for a missing view
// and then fail on its first forwarded call.
template <class Made, class View>
std::shared_ptr<View> wrap(WrapperObjectCreator* creator, std::shared_ptr<View> view) {
  return view ? std::make_shared<Made>(creator, std::move(view)) : nullptr;
}

}  // namespace

LocationPtr WrapperObjectCreator::wrapVolumeLocation(LocationPtr view) {
  return wrap<VolumeLocationWrapper>(this, std::move(view));
}

PartitionPtr WrapperObjectCreator::wrapPartitionInfo(PartitionPtr view) {
  return wrap<PartitionInfoWrapper>(this, std::move(view));
}

IteratorPtr<partition_info> WrapperObjectCreator::wrapPartitionIterator(IteratorPtr<partition_info> view) {
  return wrap<PartitionIteratorWrapper>(this, std::move(view));
}

DiskPtr WrapperObjectCreator::wrapDiskInfo(DiskPtr view) { return wrap<DiskInfoWrapper>(this, std::move(view)); }

IteratorPtr<disk_info> WrapperObjectCreator::wrapDiskIterator(IteratorPtr<disk_info> view) {
  return wrap<DiskIteratorWrapper>(this, std::move(view));
}

ComputerPtr WrapperObjectCreator::wrapComputerInfo(ComputerPtr view) {
  return wrap<ComputerInfoWrapper>(this, std::move(view));
}

IteratorPtr<computer_info> WrapperObjectCreator::wrapComputerIterator(IteratorPtr<computer_info> view) {
  return wrap<ComputerIteratorWrapper>(this, std::move(view));
}

WorkspacePtr WrapperObjectCreator::wrapWorkspace(WorkspacePtr view) {
  return wrap<ComputersWorkspaceWrapper>(this, std::move(view));
}

std::vector<LocationPtr> PartitionInfoWrapper::getLocations() const {
  std::vector<LocationPtr> locations = wrapped_->getLocations();
  // Replaces the elements of a local copy, so order and count stay those of the wrapped view.
  for (LocationPtr& location : locations) location = creator_->wrapVolumeLocation(location);
  return locations;
}

Common::Error ComputerInfoWrapper::findPartitionOfFileObject(file_object& object, PartitionPtr& partition) const {
  PartitionPtr found;
  const Common::Error error = wrapped_->findPartitionOfFileObject(object, found);
  // Done even after an error: the caller's pointer is then overwritten with whatever was found,
  // which is empty if the wrapped view set nothing.
  partition = creator_->wrapPartitionInfo(found);
  return error;
}

Common::Error ComputerInfoWrapper::findPartitionByLetterInSet(const PitId& filter, std::uint8_t letter,
                                                              std::uint32_t letterSet, PartitionPtr& partition) const {
  PartitionPtr found;
  // The wrapped view compares its own drive letters, so a letter changed by a derived partition
  // wrapper has no part in this search.
  const Common::Error error = wrapped_->findPartitionByLetterInSet(filter, letter, letterSet, found);
  partition = creator_->wrapPartitionInfo(found);
  return error;
}

Common::Error ComputerInfoWrapper::findByStrId(const Common::WString& strId, PartitionPtr& partition,
                                               DiskPtr& disk) const {
  PartitionPtr foundPartition;
  DiskPtr foundDisk;
  // Unlike the two searches above, a failure returns before the assignments and leaves both of the
  // caller's pointers as they were.
  if (Common::Error error = wrapped_->findByStrId(strId, foundPartition, foundDisk); error.failed()) return error;
  partition = creator_->wrapPartitionInfo(foundPartition);
  disk = creator_->wrapDiskInfo(foundDisk);
  return {};
}

}  // namespace kel
