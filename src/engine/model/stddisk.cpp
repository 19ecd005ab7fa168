/*
 * Answers what kind of table a disk has, what its GUID is and whether it may be changed, from the
 * layout that getLayout() picks. The flat list of holders links partitions that the layout's
 * tables own, so it is emptied before they go. Where a plain disk has nothing to add, the virtual
 * methods answer with an empty name, success or a refusal. Changes are passed on to the computer,
 * if there is one. A pseudo-disk has volumes of its own, which it can save and restore as clones.
 */
#include "engine/model/stddisk.h"

#include "common/error_codes.h"
#include "engine/backup/backup_descriptions.h"
#include "engine/model/computer.h"
#include "engine/model/ids.h"
#include "engine/model/not_supported.h"

stddisk::stddisk(lu_computer* computer)
    : computer_(computer), number_(diskIds().drawStable()), layouts_(std::make_unique<std::array<DiskLayout, 2>>()) {}

stddisk::~stddisk() { releaseHolders(); }

Common::Error stddisk::getSpaceName(Common::WString& name) {
  name.clear();
  return {};
}

bool stddisk::getDeviceName(Common::WString& name) const {
  name.clear();
  return false;
}

bool stddisk::hasDeviceName() const {
  Common::WString name;
  return getDeviceName(name);
}

// Indices 0 and 1 name their layout. Any other stands for layout 1 once that has a style, and for
// layout 0 until then.
DiskLayout& stddisk::getLayout(unsigned index) const {
  auto& layouts = *layouts_;
  if (index == 0) return layouts[0];
  return index == 1 || layouts[1].state.style ? layouts[1] : layouts[0];
}

bool stddisk::getLayoutStateByte() const {
  const std::uint32_t style = getLayoutStyle();
  return style == layoutMbr || style == layoutGpt;
}

bool stddisk::hasPartitionTable() const { return getLayoutStateByte(); }

const Common::Guid* stddisk::getDiskGuid() const {
  const GptTableHolder* table = getLayout().gpt();
  return table && table->table ? &table->table->diskGuid : nullptr;
}

bool stddisk::isWritable() const { return open && !readOnly && (!computer_ || computer_->allowsWriting()); }

Common::Error stddisk::isCompositeVolume(bool& answer) {
  answer = false;
  return {};
}

// A kind above 2 or a unit above 4 reads as false, and setAlignmentFlag() ignores it.
bool stddisk::getAlignmentFlag(unsigned kind, unsigned unit) const {
  return kind < alignmentFlags_.size() && unit < alignmentFlags_[kind].size() && alignmentFlags_[kind][unit];
}

void stddisk::setAlignmentFlag(unsigned kind, unsigned unit, bool value) {
  if (kind < alignmentFlags_.size() && unit < alignmentFlags_[kind].size()) alignmentFlags_[kind][unit] = value;
}

void stddisk::notifyStateChanged() {
  if (computer_) computer_->onDiskChanged(getSystemNumber());
}

void stddisk::releaseHolders() { holderListClear(holders); }

void stddisk::resetHolders() {
  releaseHolders();
  getLayout() = {};
}

// Inverted: 0 marks the layout as changed, any other value clears the mark.
void stddisk::setDiskFlag(unsigned value) { getLayout().state.changed = value == 0; }

Common::Error stddisk::rewritePartitionTable(bool direct) {
  // Without direct nothing is written, which counts as success, as does a disk without a table.
  // With a GPT, only that table's write() is called here.
  if (!direct) return {};
  if (GptTableHolder* table = getLayout().gpt()) return table->write();
  MbrTableHolder* table = getMbrTableHolder();
  return table ? table->write() : Common::Error();
}

Common::Error stddisk::initializeDrive(std::uint32_t) { return {}; }
Common::Error stddisk::assignToDiskGroup(std::uint32_t, const Common::Guid&) { return notSupported(); }
Common::Error stddisk::matchSystemVolume(holder&) { return {}; }
Common::Error stddisk::lock(Common::WString&) { return {}; }
Common::Error stddisk::unlock() { return {}; }

void stddisk::reportChanged(std::uint64_t first, std::uint64_t count) {
  if (computer_) computer_->onDiskRangeChanged(getSystemNumber(), first, count);
}

void stddisk::describe(BackupDiskDescription& description) const {
  description.systemNumber = getSystemNumber();
  description.modelText = modelText;
  description.sectorSize = sectorSize();
  description.sectorCount = lastSector() + 1;
  description.geometry = geometry();
  description.physical = physical();
  description.interface = interface;
  description.bios = bios();
  description.layoutStyle = getLayoutStyle();
  description.hasPartitionTable = hasPartitionTable();
  description.signature = getSignature();
  if (const Common::Guid* guid = getDiskGuid()) description.diskGuid = *guid;
}

std::uint32_t stddisk::sectorsPerPhysical() const {
  const std::uint32_t size = physical().size;
  // 4096 bytes on 512-byte sectors give 8. A size of 0, one that isn't a multiple, or a sector
  // size of 0 gives 1.
  return sectorSize() && size % sectorSize() == 0 ? std::max<std::uint32_t>(size / sectorSize(), 1) : 1;
}

disk_easy_vol::disk_easy_vol(lu_computer* computer, std::string name, std::string secondName, std::uint32_t style)
    : stddisk(computer), name_(std::move(name)), secondName_(std::move(secondName)) {
  getLayout().state.style = style;
  geometry_.cylinders = ~std::uint64_t{0};
  sectorSize_ = 512;  // what its volumes are counted in, unless their maker knows better
}

void disk_easy_vol::describe(BackupDynamicDiskDescription& description) const {
  description.computer = computer_ ? computer_->number : 0;
  description.layoutStyle = getLayoutStyle();
  description.name = secondName_;
  if (description.layoutStyle != layoutDynamic) {
    description.id = name_;
  } else if (!Common::Guid::fromString(description.group, name_.c_str())) {
    // Clears what a name that is no GUID may have left there.
    description.group = {};
  }
}

bool disk_easy_vol::isWritable() const {
  // Unlike other disks, this one doesn't ask for open or readOnly, and it refuses without a
  // computer.
  return getLayoutStyle() == layoutDynamic && computer_ && computer_->allowsWriting();
}

static void copyVolumes(HolderList& to, const HolderList& from, stddisk& disk) {
  // The target is emptied first, so the two lists must not be the same one.
  holderListClear(to);
  for (const holder* item = from.head; item; item = item->link.next) holderListAppend(to, item->clone(&disk, nullptr));
}

void disk_easy_vol::saveVolumes() {
  copyVolumes(savedHolders, holders, *this);
  isSaved_ = true;
}

void disk_easy_vol::restoreVolumes() {
  // Without an earlier save this would replace the volumes by an empty list.
  if (isSaved_) copyVolumes(holders, savedHolders, *this);
}
