/*
 * Supplies what a plain piece of a disk does, which is also the fallback for the kinds derived
 * from it. Operations that change a table entry are refused as not supported, while those with
 * nothing to destroy or roll back simply succeed. A copy is made in steps: the constructor takes
 * the place, then clone sets disk and parent and lets takeStateOf add the rest.
 */
#include "engine/model/holder.h"

#include "common/error_codes.h"
#include "engine/model/not_supported.h"
#include "engine/model/user_holder_data.h"
#include "engine/model/vol_handler.h"

// Counted up before use, so the first holder gets 1 and 0 never names one.
std::uint64_t holder::lastSerial_ = 0;

holder::holder(stddisk* onDisk, std::uint64_t firstSector, std::uint64_t sectorCount, std::uint32_t index,
               holder* inTable)
    : first(firstSector), count(sectorCount), entryIndex(index), parent(inTable), disk(onDisk) {}

holder::holder(const holder* model)
    : first(model ? model->first : 0),
      count(model ? model->count : 0),
      entryIndex(model ? model->entryIndex : 0),
      parent(nullptr),
      disk(model ? model->disk : nullptr) {}

holder::~holder() {
  // What the list hands back is let go, since destroying it here would run this destructor a
  // second time.
  if (list_) std::ignore = holderListRemove(*list_, this).release();
}

std::unique_ptr<Fdisk::SimpleDisk> holder::makePartitionImage() { return nullptr; }

void holder::setVolumeHandler(vol_handler* handler) {
  volume = handler;
  // A handler that can't keep the number is still the holder's.
  if (handler) std::ignore = handler->setHolderId(getId());
}

Common::Error holder::attachVolume(bool, vol_handler* handler, std::uint8_t) {
  setVolumeHandler(handler);
  return {};
}

Common::WString holder::getVolumeLabel() const {
  Common::WString label;
  // Emptied on failure, so that the caller gets a whole label or none.
  if (volume && volume->getLabel(label).failed()) label.clear();
  return label;
}

Common::Error holder::getLvmId(std::string& id) {
  id.clear();
  return {};
}

std::uint32_t holder::getVolumeLockState() const { return volume ? volume->lockState : volumeLockWrite; }

boost::shared_ptr<user_holder_data> holder::getUserData() const { return {}; }

std::unique_ptr<holder> holder::clone(stddisk* toDisk, holder* toParent) const {
  auto copy = std::make_unique<holder>(this);
  // Must come before takeStateOf, which compares the disks: the constructor copied the model's,
  // and a copy for another disk would share its volume.
  copy->disk = toDisk;
  copy->parent = toParent;
  copy->takeStateOf(*this);
  return copy;
}

void holder::takeStateOf(const holder& model) {
  level = model.level;
  if (disk == model.disk) volume = model.volume;
}

Common::Error holder::removeSelf(std::uint32_t, RemovedHolderRecord*) { return notSupported(); }
Common::Error holder::destroyStructure() { return {}; }
Common::Error holder::takeOverTable(const holder&, const TableIdentity&) { return notSupported(); }
Common::Error holder::makeActive(bool) { return notSupported(); }
Common::Error holder::moveEntry(std::uint32_t, bool) { return notSupported(); }
Common::Error holder::setHiddenValue(std::uint8_t, bool) { return notSupported(); }
Common::Error holder::setPartitionType(const Common::Guid&, std::uint8_t, bool) { return notSupported(); }
Common::Error holder::rollBack() { return {}; }
