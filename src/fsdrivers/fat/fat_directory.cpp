#include "fsdrivers/fat/fat_directory.h"

#include <random>

#include "fsdrivers/fat/fat_file.h"
#include "fsdrivers/fat/fat_iterator.h"
#include "resizer/fat/dos_time.h"

using namespace resizer::Fat;
using Common::WString;
using Directory = FATDriver::FATDirectory;
using FilePtr = FileSystemDriver::FilePtr;
using IteratorPtr = FileSystemDriver::IteratorPtr;

namespace {

constexpr ShortName ownName{'.', ' ', ' ', ' ', ' ', ' ', ' ', ' ', ' ', ' ', ' '};
constexpr ShortName parentName{'.', '.', ' ', ' ', ' ', ' ', ' ', ' ', ' ', ' ', ' '};
constexpr std::uint32_t ownSlot = 0, parentSlot = 1;

std::string keyOf(const ShortName& name) { return {name.data(), name.size()}; }

bool isDotEntry(const DirectoryEntry& entry, const ShortName& name) {
  return entry.name == name && entry.isDirectory() && !(entry.attributes & DirectoryEntry::label);
}

DirectoryEntry entryMadeNow(std::uint8_t attributes, std::uint32_t cluster) {
  const DosTime now = toDosDateTime(Common::currentTimeMillis()).value_or(DosTime());
  DirectoryEntry entry{};
  entry.attributes = attributes;
  entry.setCluster(cluster);
  entry.creationHundredths = now.hundredths;
  entry.creationTime = entry.writeTime = now.time;
  entry.creationDate = entry.writeDate = entry.accessDate = now.date;
  return entry;
}

BasisName basisOf(const WString& name) {
  const std::optional<BasisName> basis = name.size() <= longestName ? MakeBasisName(name) : std::nullopt;
  if (!basis) throw FileCannotCreate();
  return *basis;
}

bool hasLowerCase(WString text) {
  const WString given = text;
  Common::toUpper(text);
  return text != given;
}

}  // namespace

Directory::FATDirectory(FATDriver& driver, std::uint32_t firstCluster)
    : DirectoryObject(firstCluster),
      driver_(driver),
      slots_(driver, firstCluster ? firstCluster : driver.geometry().rootCluster) {
  if (firstCluster == 0) return;
  if (slots_.size() <= parentSlot || !isDotEntry(slots_[ownSlot], ownName) ||
      clusterOf(slots_[ownSlot]) != firstCluster || !isDotEntry(slots_[parentSlot], parentName)) {
    throw FileCorrupt();
  }
}

// Finding entries.

std::optional<std::uint32_t> Directory::NextVisible(std::uint32_t from) const {
  for (std::uint32_t index = from; index < slots_.size(); ++index) {
    const Entry& entry = slots_[index];
    if (entry.name[0] == Entry::deleted || entry.name[0] == '.' || entry.attributes & Entry::label) continue;
    const bool hasClusters = entry.size.value() != 0 || entry.isDirectory();
    if (!hasClusters || !driver_.isLeftOut(clusterOf(entry))) return index;
  }
  return std::nullopt;
}

WString Directory::LongNameOf(std::uint32_t index) const {
  WString name;
  ReadLongName(slots_.all(), index, name);
  return name;
}

std::optional<ShortName> Directory::FindLabel() const {
  for (const Entry& entry : slots_.all()) {
    if (entry.name[0] != Entry::deleted && entry.isLabel()) return entry.name;
  }
  return std::nullopt;
}

const Directory::NameIndex& Directory::names() {
  if (!names_) {
    names_ = NameIndex();
    for (auto index = NextVisible(0); index; index = NextVisible(*index + 1)) addToIndex(*index);
  }
  return *names_;
}

void Directory::addToIndex(std::uint32_t index) {
  if (!names_) return;
  WString name = LongNameOf(index);
  driver_.FoldName(name);
  names_->hasTwins |= !names_->shortNames.emplace(keyOf(slots_[index].name), index).second;
  if (!name.empty()) names_->hasTwins |= !names_->longNames.emplace(std::move(name), index).second;
}

void Directory::removeFromIndex(std::uint32_t index) {
  if (names_ && names_->hasTwins) names_.reset();
  if (!names_) return;
  WString name = LongNameOf(index);
  driver_.FoldName(name);
  names_->shortNames.erase(keyOf(slots_[index].name));
  names_->longNames.erase(name);
}

std::optional<std::uint32_t> Directory::FindShortName(const ShortName& name) {
  const auto found = names().shortNames.find(keyOf(name));
  return found == names().shortNames.end() ? std::nullopt : std::optional(found->second);
}

std::optional<std::uint32_t> Directory::Find(Name name) {
  if (const std::optional<ShortName> shortName = ParseShortName(name)) {
    if (const auto index = FindShortName(*shortName)) return index;
  }
  WString folded = name;
  driver_.FoldName(folded);
  const auto found = names().longNames.find(folded);
  return found == names().longNames.end() ? std::nullopt : std::optional(found->second);
}

std::uint32_t Directory::Lookup(Name name) {
  const std::optional<std::uint32_t> index = Find(name);
  if (!index) throw FileNotFound();
  return *index;
}

std::uint32_t Directory::Lookup(const the_identifier& identifier) {
  const std::optional<ShortName> name = Common::ByteView(identifier.key()).at<ShortName>(0);
  if (!name) throw FileWrongKind();
  const std::optional<std::uint32_t> index = FindShortName(*name);
  if (!index) throw FileNotFound();
  return *index;
}

IteratorPtr Directory::FindByIdentifier(const the_identifier& identifier) {
  return std::make_unique<FATIterator>(self(), Lookup(identifier));
}

IteratorPtr Directory::FindByName(Name name) { return std::make_unique<FATIterator>(self(), Lookup(name)); }

IteratorPtr Directory::OpenFirstEntry() {
  const std::optional<std::uint32_t> index = NextVisible(0);
  return index ? std::make_unique<FATIterator>(self(), *index) : nullptr;
}

std::uint64_t Directory::GetSubdirectoryId(Name name) {
  const Entry& entry = slots_[Lookup(name)];
  if (!entry.isDirectory()) throw FileWrongKind();
  // Taken for the root, it would make a tree without end.
  if (clusterOf(entry) == 0 || clusterOf(entry) == driver_.geometry().rootCluster) throw FileCorrupt();
  return clusterOf(entry);
}

// Files.

FilePtr Directory::OpenFileAtIndex(std::uint32_t index) {
  if (const auto open = openFiles_.find(index); open != openFiles_.end()) return open->second.lock();
  const auto file = std::make_shared<FATFile>(self(), index);
  openFiles_.emplace(index, file);
  return file;
}

FilePtr Directory::OpenFileByIdentifier(const the_identifier& identifier) {
  return OpenFileAtIndex(Lookup(identifier));
}

FilePtr Directory::OpenFileByName(Name name) { return OpenFileAtIndex(Lookup(name)); }

FilePtr Directory::OpenFileAt(IteratorObject& entry) {
  return OpenFileAtIndex(static_cast<FATIterator&>(entry).indexIn(*this));
}

void Directory::RekeyOpenFiles(const std::map<std::uint32_t, std::uint32_t>& moves) {
  for (auto& [index, open] : std::exchange(openFiles_, {})) {
    const auto move = moves.find(index);
    const std::uint32_t newIndex = move == moves.end() ? index : move->second;
    open.lock()->moveTo(newIndex);
    openFiles_.emplace(newIndex, open);
  }
}

// Making and removing entries.

std::optional<ShortName> Directory::ChooseTailDigit(const BasisName& basis, std::optional<std::uint16_t> number,
                                                    std::optional<std::uint32_t> leftOut) {
  for (char digit = '1'; digit <= '9'; ++digit) {
    const ShortName name = basis.withTail(digit, number);
    const std::optional<std::uint32_t> holder = FindShortName(name);
    if (!holder || holder == leftOut) return name;
  }
  return std::nullopt;
}

ShortName Directory::GenerateShortName(const BasisName& basis, std::optional<std::uint32_t> leftOut) {
  if (basis.isLossless) return basis.name;
  thread_local std::minstd_rand random(std::random_device{}());
  for (bool isPlain = basis.longTail > basis.shortTail;; isPlain = false) {
    const auto number = isPlain ? std::nullopt : std::optional(static_cast<std::uint16_t>(random()));
    if (const std::optional<ShortName> name = ChooseTailDigit(basis, number, leftOut)) return *name;
  }
}

std::uint32_t Directory::CreateEntry(Name name, Entry entry, std::optional<std::uint32_t> leftOut) {
  const BasisName basis = basisOf(name);
  entry.name = GenerateShortName(basis, leftOut);
  entry.caseFlags = 0;
  std::vector<Entry> entries = makeLongName(basis.needsLongName ? name : WString(), entry.name);
  entries.push_back(entry);
  return slots_.AllocateEntries(entries);
}

void Directory::DeleteEntry(std::uint32_t index) {
  driver_.PrepareBlockWrite();
  WString name;
  const auto parts = static_cast<std::uint32_t>(ReadLongName(slots_.all(), index, name));
  removeFromIndex(index);
  slots_.release(index - parts, parts + 1);
}

void Directory::RemoveEntry(std::uint32_t index) {
  const std::vector<ClusterRun> clusters = Chain(driver_, clusterOf(slots_[index])).tail(0);
  DeleteEntry(index);
  driver_.FreeChain(clusters);
}

FilePtr Directory::CreateFile(Name name) {
  std::optional<std::uint32_t> index = Find(name);
  if (!index) {
    index = CreateEntry(name, entryMadeNow(0, 0));
    addToIndex(*index);
  }
  return OpenFileAtIndex(*index);
}

void Directory::RemoveFile(Name name) {
  const std::uint32_t index = Lookup(name);
  if (slots_[index].isDirectory()) throw FileIsDirectory();
  if (openFiles_.contains(index)) throw FileInUse();
  RemoveEntry(index);
}

void Directory::RemoveDirectory(Name name) { RemoveEntry(Lookup(name)); }

void Directory::CreateDirectory(Name name) {
  if (Find(name)) throw FileExists();
  const std::uint32_t cluster = driver_.AllocateCluster();
  const Entry entry = entryMadeNow(Entry::directory, cluster);
  std::array<Entry, 2> dots{entry, entry};
  dots[ownSlot].name = ownName;
  dots[parentSlot].name = parentName;
  dots[parentSlot].setCluster(static_cast<std::uint32_t>(GetId()));
  const resizer::Fat::Geometry& volume = driver_.geometry();
  driver_.NewBlocks(volume.sectorOf(cluster), volume.clusterSectors).store(0, dots, WritePhase::data);
  try {
    addToIndex(CreateEntry(name, entry));
  } catch (const Common::Error&) {
    driver_.FreeChain({{cluster, cluster + 1}});
    throw;
  }
}

void Directory::Rename(Name name, DirectoryObject& targetObject, Name targetName) {
  auto& target = static_cast<FATDirectory&>(targetObject);
  const bool staysHere = &target == this;
  const std::uint32_t index = Lookup(name);
  if (!staysHere && openFiles_.contains(index)) throw FileBadName();
  const std::optional<std::uint32_t> itself = staysHere ? std::optional(index) : std::nullopt;
  if (const auto existing = target.Find(targetName); existing && existing != itself) throw FileExists();
  std::shared_ptr<FATDirectory> moved;
  if (!staysHere && slots_[index].isDirectory()) {
    moved = driver_.directory(static_cast<std::uint32_t>(GetSubdirectoryId(name)));
  }

  const std::uint32_t newIndex = target.CreateEntry(targetName, slots_[index], itself);
  if (moved) {
    Entry parent = moved->slots_[parentSlot];
    parent.setCluster(static_cast<std::uint32_t>(target.GetId()));
    moved->slots_.store(parentSlot, parent);
  }
  DeleteEntry(index);
  target.addToIndex(newIndex);
  if (openFiles_.contains(index)) RekeyOpenFiles({{index, newIndex}});
}

// Changing entries.

void Directory::SetAttributes(Name name, std::uint32_t attributes) {
  using namespace FileAttribute;
  constexpr std::uint32_t changeable = readOnly | hidden | FileAttribute::system | archive;
  const std::uint32_t index = Lookup(name);
  Entry entry = slots_[index];
  entry.attributes = static_cast<std::uint8_t>((entry.attributes & ~changeable) | (attributes & changeable));
  if (entry.attributes != slots_[index].attributes) slots_.store(index, entry);
}

void Directory::WriteShortName(std::uint32_t index, const ShortName& name) {
  driver_.PrepareBlockWrite();
  WString longName;
  const auto parts = static_cast<std::uint32_t>(ReadLongName(slots_.all(), index, longName));
  removeFromIndex(index);
  for (std::uint32_t slot = index - parts; slot < index; ++slot) {
    auto part = std::bit_cast<LongNamePart>(slots_[slot]);
    part.checksum = checksumOf(name);
    slots_.store(slot, std::bit_cast<Entry>(part));
  }
  Entry entry = slots_[index];
  entry.name = name;
  slots_.store(index, entry);
  addToIndex(index);
}

void Directory::SetShortName(Name name, Name shortName) {
  // Only a long name that is no short one itself leaves a choice.
  const auto freeBasisOf = [this](std::uint32_t index) {
    const WString longName = LongNameOf(index);
    const std::optional<BasisName> basis = longName.empty() ? std::nullopt : MakeBasisName(longName);
    return basis && !basis->isLossless ? basis : std::nullopt;
  };
  const std::uint32_t index = Lookup(name);
  const std::optional<BasisName> wanted = MakeBasisName(shortName);
  if (!wanted || !wanted->isLossless) throw FileBadName();
  if (slots_[index].name == wanted->name) return;
  if (!freeBasisOf(index)) throw FileBadName();

  if (const std::optional<std::uint32_t> holder = FindShortName(wanted->name)) {
    const std::optional<BasisName> basis = freeBasisOf(*holder);
    if (!basis) throw FileExists();
    WriteShortName(*holder, GenerateShortName(*basis, index));
  }
  WriteShortName(index, wanted->name);
}

Directory::Entry Directory::TakeEntry(std::uint32_t index) {
  Entry entry = slots_[index];
  if (const WString name = LongNameOf(index); !name.empty()) {
    const std::size_t dot = std::min(name.find(u'.'), name.size());
    entry.caseFlags = (hasLowerCase(name.substr(0, dot)) ? Entry::lowerBase : 0) |
                      (hasLowerCase(name.substr(dot)) ? Entry::lowerExtension : 0);
  }
  DeleteEntry(index);
  return entry;
}

void Directory::MakeFirstFiles(Name first, Name second) {
  const auto indexOf = [this](Name name) {
    const std::optional<ShortName> shortName = ParseShortName(name);
    const std::optional<std::uint32_t> index = shortName ? FindShortName(*shortName) : std::nullopt;
    if (!index) throw FileNotFound();
    return *index;
  };
  std::vector<std::uint32_t> order{indexOf(first)};
  if (!second.empty() && indexOf(second) != order[0]) order.push_back(indexOf(second));
  if (order.front() == 0 && order.back() == order.size() - 1) return;

  driver_.WriteBackDirtyBlocks();  // no entry may reach the disk below before what it points to
  std::vector<Entry> entries;
  for (const std::uint32_t index : order) entries.push_back(TakeEntry(index));
  // What stands in front moves up, into the first slots that are free.
  for (std::uint32_t index = 0; index < entries.size(); ++index) {
    if (slots_[index].name[0] == Entry::deleted) continue;
    order.push_back(index);
    entries.push_back(slots_[index]);
  }
  names_.reset();
  std::map<std::uint32_t, std::uint32_t> moves;
  for (std::uint32_t index = 0; index < entries.size(); ++index) moves.emplace(order[index], index);
  RekeyOpenFiles(moves);
  for (std::uint32_t index = 0; index < entries.size(); ++index) slots_.store(index, entries[index]);
  // From the last sector to the first: an entry is on the disk in its new place before another takes its old one.
  for (auto index = static_cast<std::uint32_t>(entries.size()); index-- > 0;) {
    const std::uint64_t position = slots_.positionOf(index);
    if (position % driver_.GetBlockSize() != 0) continue;
    std::vector<SectorRun> sector{{position / driver_.GetBlockSize(), 1}};
    driver_.WriteBackAreas(sector);
  }
}
