/*
 * Holds what the model knows of one partition or volume: its place, ids, numbers, letters and
 * volume handler. The base class keeps these itself, while TablePartitionHolder looks up type,
 * name and attributes in the entry of its parent table each time, so that they follow changes
 * there. Copies are made by clone, which passes a plain copy to place to fit it to its new disk
 * and parent. holder_easy_vol is for volumes that may consist of several extents.
 */
#include "engine/model/partition_holder.h"

#include "common/number.h"
#include "engine/backup/backup_descriptions.h"
#include "engine/model/computer.h"
#include "engine/model/ids.h"
#include "engine/model/layout.h"
#include "engine/model/letters.h"
#include "engine/model/user_holder_data.h"
#include "engine/model/vol_handler.h"
#include "fdisk/format/gpt.h"
#include "fdisk/gpt_types.h"

BasePartitionHolder::BasePartitionHolder(stddisk* onDisk, std::uint64_t firstSector, std::uint64_t sectorCount,
                                         std::uint32_t index, holder* inTable)
    : holder(onDisk, firstSector, sectorCount, index, inTable), id_(drawHolderId()) {
  extents_.push_back({onDisk ? onDisk->getNumber() : 0, 0, firstSector, sectorCount});
}

// Copies the id and the volume handler, too; place decides whether the copy may keep them. The
// list is written by hand, so a new field must be added here or clones lose it.
BasePartitionHolder::BasePartitionHolder(const BasePartitionHolder& other)
    : holder(&other),
      slotInNewGpt(other.slotInNewGpt),
      isActiveInNewGpt(other.isActiveInNewGpt),
      extents_(other.extents_),
      live_(other.live_),
      letters_(other.letters_),
      numbers_(other.numbers_),
      id_(other.id_),
      secondId_(other.secondId_),
      flagA_(other.flagA_),
      flagB_(other.flagB_),
      inUse_(other.inUse_),
      userData_(other.userData_) {
  volume = other.volume;
  pendingLetter = other.pendingLetter;
  unconfirmed = other.unconfirmed;
  level = other.level;
}

std::unique_ptr<holder> BasePartitionHolder::place(std::unique_ptr<BasePartitionHolder> copy, stddisk* toDisk,
                                                   holder* toParent) const {
  copy->parent = toParent;
  // On the same disk the copy stands for the same partition and keeps its identity. On another
  // disk it is a new one: it draws its own id, lets go of the volume and gets a single extent
  // there.
  if (toDisk == disk) return copy;
  copy->disk = toDisk;
  copy->id_ = drawHolderId();
  copy->secondId_ = 0;
  copy->volume.reset();
  copy->extents_.assign(1, {toDisk ? toDisk->getNumber() : 0, 0, copy->first, copy->count});
  return copy;
}

std::unique_ptr<holder> BasePartitionHolder::clone(stddisk* toDisk, holder* toParent) const {
  return place(std::make_unique<BasePartitionHolder>(*this), toDisk, toParent);
}

void BasePartitionHolder::setId(std::uint32_t id) {
  id_ = id;
  if (volume) std::ignore = volume->setHolderId(id);
}

// Replaces the whole list of extents by one, so that it agrees with first and count.
void BasePartitionHolder::setExtent(std::uint64_t firstSector, std::uint64_t sectorCount) {
  first = firstSector;
  count = sectorCount;
  extents_.assign(1, {disk ? disk->getNumber() : 0, 0, first, count});
}

void BasePartitionHolder::setInUse(bool inUse) {
  // The disk is scanned again only if the value really changes.
  if (std::exchange(inUse_, inUse) != inUse && disk) rescanDisk(*disk);
}

std::uint32_t BasePartitionHolder::getNumber(unsigned scheme) const {
  return scheme < numbers_.size() ? numbers_[scheme] : noPartitionNumber;
}

void BasePartitionHolder::setNumber(unsigned scheme, std::uint32_t number) {
  if (scheme < numbers_.size()) numbers_[scheme] = number;
}

// Gives out the counter's value and moves it on: a counter at 5 gives number 5 and is left at 6.
std::uint32_t BasePartitionHolder::assignNextNumber(unsigned scheme, std::array<std::uint32_t, 3>& counters) {
  if (scheme >= numbers_.size()) return noPartitionNumber;
  return numbers_[scheme] = counters[scheme]++;
}

// The live letter isn't touched, for it is kept apart from the sets.
void BasePartitionHolder::resetLettersAndNumbers() {
  letters_.fill({});
  numbers_.fill(noPartitionNumber);
}

// The volume's own name goes first, without its folder. Otherwise the name is made from the disk's
// and the number, with a p between two digits: sda and 2 give sda2, nvme0n1 and 2 give nvme0n1p2.
Common::WString BasePartitionHolder::getDeviceName() const {
  static constexpr Common::WStringView folder = u"/dev/";
  Common::WString name;
  if (volume && volume->getName(name).ok() && name.starts_with(folder)) return name.substr(folder.size());
  if (!disk || !disk->getDeviceName(name) || name.empty() || getNumber(0) == noPartitionNumber) return {};
  const bool endsInDigit = name.back() >= u'0' && name.back() <= u'9';
  if (endsInDigit) name += u'p';
  return name + Common::decimalText(getNumber(0));
}

// The current set of the computer is the live one when it shows live letters.
static unsigned chooseLetterSet(const stddisk* disk, unsigned set) {
  // A set below liveLetterSet is taken as it is. Any other value asks for the current one, which
  // is the live set also when there is no computer to ask.
  if (set < liveLetterSet) return set;
  const lu_computer* computer = disk ? disk->getComputer() : nullptr;
  if (!computer || computer->capability & showsLiveLetters) return liveLetterSet;
  return std::min<unsigned>(computer->letterSet, liveLetterSet);
}

std::uint8_t BasePartitionHolder::getDriveLetter(unsigned set) const {
  set = chooseLetterSet(disk, set);
  return set == liveLetterSet ? live_.letter : letters_[set].letter;
}

std::uint32_t BasePartitionHolder::getLetterValue(unsigned set) const {
  set = chooseLetterSet(disk, set);
  return set == liveLetterSet ? live_.value : letters_[set].value;
}

void BasePartitionHolder::setLetter(unsigned set, std::uint8_t letter, std::uint32_t value) {
  if (set < letters_.size()) letters_[set] = {letter, value};
}

void BasePartitionHolder::assignNextLetter(unsigned set, std::uint8_t& cursor, std::uint32_t value) {
  // Set 0 ends at X, the others at Z. In set 0 a cursor at X gives X and moves to Y; from then on
  // it stays there, and further partitions get noLetter.
  const bool isLeft = cursor <= (set == 0 ? 'X' : 'Z');
  setLetter(set, isLeft ? cursor++ : noLetter, value);
}

void BasePartitionHolder::setPendingLetter(std::uint8_t letter, bool apply) {
  setLiveLetter(letter);
  // 2 means that a drive letter was given, 1 that it was something else, such as no letter.
  // Without apply, an earlier value stays.
  if (apply) pendingLetter = isDriveLetter(letter) ? 2 : 1;
}

void BasePartitionHolder::setVolumeHandler(vol_handler* handler) {
  holder::setVolumeHandler(handler);
  unconfirmed = false;
}

// Without a handler from the caller, the computer makes one. If there is still none, or direct is
// false, only the model changes and that counts as success.
Common::Error BasePartitionHolder::attachVolume(bool direct, vol_handler* handler, std::uint8_t letter) {
  VolHandlerPtr attached(handler);
  lu_computer* computer = disk ? disk->getComputer() : nullptr;
  if (!attached && computer) attached = computer->createVolumeHandler();
  setVolumeHandler(attached.get());
  setLiveLetter(letter);
  if (!attached || !disk) return {};
  if (!direct) return {};
  // Only a partition with a GPT slot has a type GUID. The request is read from that slot, so it
  // must be filled and the parent set before this call.
  if (getGptTypeGuid()) {
    const Common::Guid* unique = getGuid();
    return attached->createVolumeFromRequest(
        *disk, letter,
        {first, count, getGptAttributes(), *getGptTypeGuid(), unique ? *unique : Common::Guid{}, getName()});
  }
  return attached->createVolumeOnRange(*disk, first, count, letter);
}

// What the entry says. A copy that stands outside the tree has none.

const MbrTableHolder::Entry* TablePartitionHolder::mbrEntry() const {
  // The cast gives null for a missing parent as well as for another kind of table. That is how the
  // getters below tell MBR from GPT.
  const auto* table = dynamic_cast<const MbrTableHolder*>(parent);
  return table && entryIndex < table->getEntries().size() ? &table->getEntries()[entryIndex] : nullptr;
}

const GptSlot* TablePartitionHolder::gptSlot() const {
  const auto* table = dynamic_cast<const GptTableHolder*>(parent);
  // The holder of a GPT backup has no table, and the index may lie behind the end of the list;
  // both count as no slot.
  return table && table->table && entryIndex < table->table->slots.size() ? &table->table->slots[entryIndex] : nullptr;
}

const Common::Guid* TablePartitionHolder::getGuid() const {
  const GptSlot* slot = gptSlot();
  // Points into the slot itself, so it is good only as long as the table's list of slots stays as
  // it is.
  return slot ? &slot->unique : nullptr;
}

const Common::Guid* TablePartitionHolder::getGptTypeGuid() const {
  const GptSlot* slot = gptSlot();
  return slot ? &slot->type : nullptr;
}

std::uint8_t TablePartitionHolder::getTypeByte() const {
  const auto* entry = mbrEntry();
  return entry ? entry->raw.type : 0;
}

std::uint32_t TablePartitionHolder::getEntryValue() const {
  if (const auto* entry = mbrEntry()) return entry->state;
  const GptSlot* slot = gptSlot();
  // For GPT the value is 1 for a basic data partition with the hidden attribute, and 0 otherwise.
  return slot && slot->type == Fdisk::GptType::basicData && slot->attributes & Fdisk::Format::GptAttribute::hidden;
}

std::uint64_t TablePartitionHolder::getGptAttributes() const {
  const GptSlot* slot = gptSlot();
  return slot ? slot->attributes : 0;
}

Common::WString TablePartitionHolder::getName() const {
  const GptSlot* slot = gptSlot();
  return slot ? slot->name : Common::WString();
}

void TablePartitionHolder::describe(BackupPartitionDescription& description) const {
  description.entrySlot = entryIndex;
  description.gptAttributes = getGptAttributes();
  description.name = getName();
  if (const Common::Guid* type = getGptTypeGuid()) description.gptType = *type;
}

// Each partition in a GPT slot is primary; in an MBR only those in the root table are, not those
// in a table further down.
bool TablePartitionHolder::isPrimary() const { return parent && (parent->isRootTable() || gptSlot()); }

bool TablePartitionHolder::isActive() const {
  // The top bit decides: 0x80 and 0x81 are active, 0 isn't.
  if (const auto* entry = mbrEntry()) return entry->raw.status >= 0x80;
  return getGptAttributes() & Fdisk::Format::GptAttribute::active;
}

// Each derived class needs its own clone, for the inherited one would make a bare
// BasePartitionHolder and lose what the class adds.
std::unique_ptr<holder> TablePartitionHolder::clone(stddisk* toDisk, holder* toParent) const {
  return place(std::make_unique<TablePartitionHolder>(*this), toDisk, toParent);
}

Common::WString RawPartitionHolder::getDeviceName() const {
  Common::WString name;
  if (disk) disk->getDeviceName(name);
  return name;
}

std::unique_ptr<holder> RawPartitionHolder::clone(stddisk* toDisk, holder* toParent) const {
  return place(std::make_unique<RawPartitionHolder>(*this), toDisk, toParent);
}

holder_easy_vol::holder_easy_vol(stddisk* pseudoDisk, std::vector<VolumeExtent> extents, vol_handler* handler,
                                 std::uint32_t kind)
    : BasePartitionHolder(pseudoDisk, 0, 0, 0, nullptr), kind_(kind) {
  extents_ = std::move(extents);
  // The base was given 0 sectors, so the size is summed up here: extents of 100 and 300 sectors
  // make 400.
  for (const VolumeExtent& extent : extents_) count += extent.count;
  // A failure may have left part of an id behind, so it is set back to zero.
  if (handler && handler->getUniqueIdTail(guid_).failed()) guid_ = {};
  setVolumeHandler(handler);
}

// Here the size comes from the caller and isn't checked against the extents; there is no handler.
holder_easy_vol::holder_easy_vol(stddisk* pseudoDisk, std::vector<VolumeExtent> extents, std::uint64_t sectors,
                                 const Common::Guid& guid, std::uint32_t kind)
    : BasePartitionHolder(pseudoDisk, 0, sectors, 0, nullptr), kind_(kind), guid_(guid) {
  extents_ = std::move(extents);
}

// On another disk, place puts one extent from sector 0 in the place of the volume's own, so only a
// clone on the same disk still tells where the parts lie.
std::unique_ptr<holder> holder_easy_vol::clone(stddisk* toDisk, holder* toParent) const {
  return place(std::make_unique<holder_easy_vol>(*this), toDisk, toParent);
}
