// Lists and changes partitions through the partitioning core. docs/core.md has its commands.
#include <charconv>
#include <cstdio>
#include <deque>
#include <fstream>
#include <functional>
#include <iostream>
#include <iterator>
#include <sstream>

#include "engine/bridge/format_volume.h"
#include "engine/lu_api.h"
#include "engine/model/model.h"
#include "fdisk/core/locations.h"
#include "fdisk/core/stage.h"
#include "fdisk/core_errors.h"
#include "fdisk/ldm/driver/op_request.h"
#include "fdisk/ldm/records.h"
#include "fdisk/mapper/mapper_io.h"
#include "fdisk/operations/change_disks.h"
#include "fdisk/operations/volume.h"
#include "processor/error_format.h"
#include "resizer/fs_type.h"

namespace {

using namespace Fdisk;
using Words = std::vector<std::string>;

// One failed command makes the result somethingFailed, whatever succeeds after it; wrongUse ends
// the run at once.
enum ExitCode { allWell = 0, somethingFailed = 1, wrongUse = 2 };
// Kept apart from the core's errors: those are reported and the next command runs, while this one
// leaves the loop in runCommands, so later lines aren't read.
struct WrongUse {
  std::string what;
};

// The whole word has to be a number. An empty word, a sign, trailing letters ("12a") and a value
// beyond 64 bits are all refused. Base 16 takes bare digits, without 0x.
std::uint64_t number(const std::string& text, int base = 10) {
  std::uint64_t value = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value, base);
  if (error != std::errc() || end != text.data() + text.size()) throw WrongUse{"no number: " + text};
  return value;
}

// The disks and what lies on them.

Computer& core() {
  // Tells a missing computer from one that holds an error of its own, and throws for either before
  // a command can use the core.
  local_computer* computer = getLocalComputer();
  if (!computer) throw Error(ErrorCode::noComputer);
  throwIfFailed(computer->getError());
  return *computer->coreComputer();
}

// These are looked up at each call and not kept, so a command that has just changed something
// reads the present state.
Stage& stage() { return findStage(getStageRegistry(), core().stageId()); }
const PortionMap& headLayer() { return core().psManager().getHeadLayer(); }
// Disks have an identifier, which the core uses, and a number, which the commands read and print.
// A disk without a number counts as 0.
unsigned placeOfDisk(std::uint32_t diskId) { return core().disks().at(diskId)->properties.getOr(Keys::diskNumber, 0); }

// The way back from a typed number to the identifier. Where two disks share a number, the first in
// the core's order is taken.
std::uint32_t diskAt(std::uint64_t place) {
  for (const std::uint32_t diskId : core().diskIds()) {
    if (placeOfDisk(diskId) == place) return diskId;
  }
  throw Error(ErrorCode::noDisk);
}

// A driver's tables lie on its store disks, so a disk has a scheme's tables if one of those
// portions is on it. A scheme without a driver or without a location counts as absent.
bool hasTables(Scheme scheme, std::uint32_t diskId) {
  PSDriver* driver = core().driverFactory().findDriver(scheme);
  const PSDriver::Location* tables = driver ? driver->GetLocation() : nullptr;
  return tables && rawPortionsByDisk(tables->getStoreDisks()).contains(diskId);
}

/// Of a hybrid disk, the GPT.
std::optional<Scheme> tableOf(std::uint32_t diskId) {
  // Asked first, because a hybrid disk would pass the test for MBR too.
  if (hasTables(Scheme::gpt, diskId)) return Scheme::gpt;
  return hasTables(Scheme::mbr, diskId) ? std::optional(Scheme::mbr) : std::nullopt;
}

/// The first of those that the disk's table has.
const PSPortion& findPortion(std::uint32_t diskId, const std::function<bool(const PSPortion&)>& isWanted) {
  const std::optional<Scheme> scheme = tableOf(diskId);
  if (!scheme) throw Error(ErrorCode::mbrMissing);
  for (const auto& [id, portion] : headLayer()) {
    // Compares owners because one layer holds the portions of all schemes: a disk can carry both
    // its table's partitions and pieces of dynamic volumes. The driver can't be null here, since
    // tableOf found tables through it.
    const bool isOfTable = portion.ownerId == core().driverFactory().findDriver(*scheme)->id();
    if (isOfTable && portion.location().place().diskId == diskId && isWanted(portion)) return portion;
  }
  throw Error(ErrorCode::noPortion);
}

std::string guidOf(const LdmLocation& volume) { return Ldm::guidText(volume.volumeGuid); }

// Orders by copy, then column, then offset in the volume, so that the printed order follows the
// volume's structure and not the keys of the map.
std::vector<LdmExtentEntry> piecesOf(const LdmLocation& volume) {
  std::vector<LdmExtentEntry> pieces;
  for (const auto& [key, piece] : volume.subDisks) pieces.push_back(piece);
  std::ranges::stable_sort(
      pieces, {}, [](const LdmExtentEntry& piece) { return std::tuple(piece.plex, piece.column, piece.volumeOffset); });
  return pieces;
}

// Constructing one prints the portion, and the object isn't needed afterwards. The constructor
// sets isFree_ first and then has the location call the visit method for its scheme, which reads
// that flag.
class PortionPrinter : public LocationVisitor {
 public:
  explicit PortionPrinter(const PSPortion& portion) : isFree_(portion.freeSpace) { portion.location().accept(*this); }

  void visitMbr(MbrLocation& location) override {
    // Two hexadecimal digits and the terminating zero.
    char type[3];
    std::snprintf(type, sizeof type, "%02x", location.shownType);
    print(location.diskId, location.start, location.count, type);
  }
  void visitLdm(LdmLocation& location) override {
    // Free space of dynamic disks can consist of several pieces, and each gets a line of its own
    // with its disk.
    if (isFree_) {
      for (const auto& [key, piece] : location.subDisks) print(piece.diskId, piece.start, piece.size, {});
      return;
    }
    // The index is the numeric value of the volume type, which has to lie between 0 and 8; a new
    // type needs its name at the matching place.
    static constexpr const char* layouts[] = {"",         "",      "simple", "spanned", "striped",
                                              "mirrored", "raid5", "raid5",  "raid10"};
    // Indexed by the state, 0 to 3; both ends of that range print as failed.
    static constexpr const char* states[] = {"failed", "healthy", "degraded", "failed"};
    std::cout << "volume " << guidOf(location) << ' ' << layouts[static_cast<unsigned>(location.volumeType)] << ' '
              << location.size << ' ' << states[location.state];
    for (const LdmExtentEntry& piece : piecesOf(location)) {
      // A missing disk has no number and no usable start, so its piece is printed as 0:0 followed
      // by the size, for example 0:0:2048.
      const bool isMissing = piece.state == LdmExtentEntry::missingDisk;
      std::cout << ' ' << (isMissing ? 0 : placeOfDisk(piece.diskId)) << ':' << (isMissing ? 0 : piece.start) << ':'
                << piece.size;
    }
    std::cout << '\n';
  }
  void visitGpt(GptLocation& location) override {
    std::string type = location.getTypeGuid().toString();
    for (char& digit : type) digit = static_cast<char>(std::tolower(digit));
    print(location.diskId, location.start, location.size, type);
  }

 private:
  // Gives lines such as "part 1 2048 4096 07", or "free 1 2048 4096" without a type.
  void print(std::uint32_t diskId, std::uint64_t start, std::uint64_t size, const std::string& type) const {
    std::cout << (isFree_ ? "free " : "part ") << placeOfDisk(diskId) << ' ' << start << ' ' << size
              << (isFree_ ? "" : ' ' + type) << '\n';
  }

  bool isFree_;
};

// The commands. Each reads all its words before it does anything.

void list(const Words&) {
  for (const auto& [diskId, portion] : rawPortionsByDisk(core().psManager().getRawLayer())) {
    const std::optional<Scheme> table = tableOf(diskId);
    const char* kind = !table ? " none" : table == Scheme::gpt ? " gpt" : " mbr";
    std::cout << "disk " << placeOfDisk(diskId) << kind << (hasTables(Scheme::ldm, diskId) ? " dynamic\n" : " basic\n");
  }
  for (const auto& [id, portion] : headLayer()) PortionPrinter{portion};
  // Comes last, so the listing is complete on the output before the first fault turns the command
  // into an error.
  for (const auto& [diskId, fault] : core().psManager().faults()) throwIfFailed(fault);
}

// The kind of table is checked before the disk is looked up, so the choice below can take anything
// but "mbr" for "gpt".
void label(const Words& words) {
  if (words[2] != "mbr" && words[2] != "gpt") throw WrongUse{"no kind of table: " + words[2]};
  const std::uint32_t diskId = diskAt(number(words[1]));
  Operation::initialiseDisk(core(), diskId, words[2] == "mbr" ? Scheme::mbr : Scheme::gpt);
}

void clear(const Words& words) {
  const std::uint32_t diskId = diskAt(number(words[1]));
  Parameters parameters = parametersFor(core());
  parameters.set(Keys::diskId, diskId);
  throwIfFailed(stage().ClearDisk(parameters));
}

// The type's form decides its meaning: 36 characters that parse are a GUID, two characters are a
// hexadecimal MBR type, so "07" gives 7. A word of 36 characters that doesn't parse fails the
// length check below it.
void makePartition(const Words& words) {
  constexpr std::size_t guidLength = 36;
  const std::uint64_t place = number(words[1]), start = number(words[2]), size = number(words[3]);
  const bool isLogical = words.size() > 5;
  if (isLogical && words[5] != "logical") throw WrongUse{"no kind of partition: " + words[5]};
  Common::Guid guid;
  const bool isGuid = words[4].size() == guidLength && Common::Guid::fromString(guid, words[4].c_str());
  if (!isGuid && words[4].size() != 2) throw WrongUse{"no type: " + words[4]};
  const std::uint64_t type = isGuid ? 0 : number(words[4], 16);

  const std::uint32_t diskId = diskAt(place);
  // Any will do: gaps aren't listed to the sector, and it is the table that knows whether there is room.
  const PSPortion& ofTable = findPortion(diskId, [](const PSPortion&) { return true; });
  // A GUID needs a GPT disk and a two-digit type an MBR disk; either mixture is refused before the
  // stage is asked.
  if (isGuid != (tableOf(diskId) == Scheme::gpt)) throw Error(ErrorCode::badPartitionType);
  // Logical partitions exist only within an MBR's extended partition.
  if (isGuid && isLogical) throw Error(ErrorCode::operationNotSupported);

  Parameters parameters = parametersFor(core());
  parameters.set(Keys::portionId, ofTable.id());
  parameters.set(Keys::diskId, diskId);
  parameters.set(Keys::start, start);
  parameters.set(Keys::size, size);
  parameters.set(Keys::type, static_cast<std::uint32_t>(type));
  parameters.set(Keys::partitionType, guid);
  parameters.set(Keys::primaryFlag, !isLogical);
  // Asks for no alignment at either end, because start and size are given in exact sectors.
  parameters.set(Keys::beginAligned, false);
  parameters.set(Keys::endAligned, false);
  parameters.set(Keys::fs, resizer::FSType::none);
  const Created created = stage().Create(parameters);
  throwIfFailed(created.error);
  // Creation returns the identifier of a volume. Its portion is looked up in the layer as it now
  // stands, so the line shows what was really made and not what was asked for.
  PortionPrinter{headLayer().at(findVolume(core(), created.id).portionId())};
}

// A partition is named by its disk number and exact first sector. Gaps are left out, since one
// could match the start as well. The stage works on volumes, so the portion found is translated to
// its volume's identifier.
Parameters forPartition(std::uint64_t place, std::uint64_t start) {
  const PSPortion& partition = findPortion(diskAt(place), [&](const PSPortion& portion) {
    return !portion.freeSpace && portion.location().place().start == start;
  });
  Parameters parameters = parametersFor(core());
  parameters.set(Keys::volumeId, volumeOfPortion(core(), partition.id()).id());
  return parameters;
}

// The new size is the whole size in sectors, not a difference.
void resize(const Words& words) {
  const std::uint64_t size = number(words[3]);
  Parameters parameters = forPartition(number(words[1]), number(words[2]));
  parameters.set(Keys::size, size);
  throwIfFailed(stage().Change(parameters));
}

void removePartition(const Words& words) {
  const Parameters parameters = forPartition(number(words[1]), number(words[2]));
  throwIfFailed(stage().Delete(parameters));
}

// The lu_api calls used here aren't checked by a return value; their outcome is fetched afterwards
// and thrown, so that it reaches the report like any error of the core.
void throwLastError() {
  Common::Error error;
  lu_api_getLastError(error);
  throwIfFailed(error);
}

// The engine works on a selection, so the disk is selected first. The check in between matters:
// without it, a failed selection would still be followed by the conversion, on whatever disk is
// selected then.
void convert(const Words& words) {
  lu_api_set(EngineCommand::selectDisk, diskAt(number(words[1])));
  throwLastError();
  lu_api_set(EngineCommand::makeDynamic, 0);
  throwLastError();
}

void commit(const Words&) {
  lu_api_commit(nullptr);
  throwLastError();
}

// Dynamic volumes.

/// Of two that have the GUID, any may hold what is wanted.
template <class Volume>
Volume& theOnly(const std::vector<Volume*>& volumes) {
  // Finding none is an ordinary error and the next command still runs; finding several is wrong
  // use and ends the whole run, because the words can't tell which one is meant.
  if (volumes.empty()) throw Error(ErrorCode::noPortion);
  if (volumes.size() > 1) throw WrongUse{"several volumes have this GUID. Leave out the disks of the others"};
  return *volumes.front();
}

// Free dynamic space also has an LdmLocation and so is skipped first. GUIDs are compared as text,
// so one has to be typed just as list prints it, including upper and lower case.
const PSPortion& findVolumePortion(const std::string& guid) {
  std::vector<const PSPortion*> found;
  for (const auto& [id, portion] : headLayer()) {
    const auto* volume = portion.freeSpace ? nullptr : portion.locationAs<LdmLocation>();
    if (volume && guidOf(*volume) == guid) found.push_back(&portion);
  }
  return theOnly(found);
}

/// In pieces that divide no sector.
void transferAll(std::uint64_t sectors, const std::function<void(std::uint64_t first, std::uint64_t count)>& transfer) {
  // The last piece takes what is left: 20000 sectors go as 8192, 8192 and 3616. With no sectors
  // the function isn't called.
  constexpr std::uint64_t atOnce = 8192;
  for (std::uint64_t first = 0; first < sectors; first += atOnce) transfer(first, std::min(atOnce, sectors - first));
}

// The file is emptied on opening. A read error throws at once and leaves the pieces written so
// far. A path that can't be opened is noticed at the first write.
void writeFile(const std::string& path, std::uint64_t sectors,
               const std::function<Common::Error(std::uint64_t first, void* buffer, std::uint64_t count)>& read) {
  std::ofstream file(path, std::ios::binary);
  std::vector<char> buffer;
  transferAll(sectors, [&](std::uint64_t first, std::uint64_t count) {
    // Resized for each piece, since the last can be shorter and the buffer's size is also what
    // gets written.
    buffer.resize(count * DM::sectorSize);
    throwIfFailed(read(first, buffer.data(), count));
    if (!file.write(buffer.data(), static_cast<std::streamsize>(buffer.size()))) throw WrongUse{"can't write " + path};
  });
}

void dump(const Words& words) {
  SimpleDisk& view = findVolumePortion(words[1]).view();
  // The last sector is an index, so the count is one more.
  writeFile(words[2], view.lastSector() + 1, [&](std::uint64_t first, void* buffer, std::uint64_t count) {
    return view.readExactly(first, buffer, count);
  });
}

// Searches the engine's own list of holders, where findVolumePortion searches the core's layer.
// The GUID is parsed here and compared by value. A holder may have none, hence the null check
// before it is read.
holder& findVolumeHolder(const std::string& guid) {
  Common::Guid wanted;
  if (!Common::Guid::fromString(wanted, guid.c_str())) throw WrongUse{"no volume: " + guid};
  std::vector<holder*> found;
  for (holder* item = nextHolder(nullptr); item; item = nextHolder(item)) {
    if (item->isPartition() && item->getDisk()->isDynamicVolumeDisk() && item->getGuid() && *item->getGuid() == wanted)
      found.push_back(item);
  }
  return theOnly(found);
}

// Reads the volume through the handler attached to its holder, where dump goes through the core's
// view: the same content by two ways.
void dumpByHandler(const Words& words) {
  const holder& volume = findVolumeHolder(words[1]);
  if (!volume.volume) throw Error(ErrorCode::noPortion);
  writeFile(words[2], volume.count, [&](std::uint64_t first, void* buffer, std::uint64_t count) {
    return volume.volume->transfer(IoOp::Read, first, buffer, count);
  });
}

void fill(const Words& words) {
  const PSPortion& portion = findVolumePortion(words[1]);
  // Opened at its end, so that the position gives the size; the division keeps whole sectors only,
  // and a shorter tail isn't written.
  std::ifstream file(words[2], std::ios::binary | std::ios::ate);
  if (!file) throw WrongUse{"can't read " + words[2]};
  const std::uint64_t sectors = static_cast<std::uint64_t>(file.tellg()) / DM::sectorSize;
  file.seekg(0);
  // The lock comes before the check for use, so that nothing can begin to use the volume between
  // the check and the first write.
  Utility::DiskLocker locker(core());
  locker.addPortion(portion);
  throwIfFailed(locker.lock());
  std::vector<char> buffer;
  // Errors are caught into a value so that the unlocking below happens either way; only then is
  // the error thrown on.
  Common::Error error = resultOf([&] {
    throwIfFailed(checkUnused(core(), portion));
    transferAll(sectors, [&](std::uint64_t first, std::uint64_t count) {
      buffer.resize(count * DM::sectorSize);
      file.read(buffer.data(), static_cast<std::streamsize>(buffer.size()));
      throwIfFailed(portion.view().io(IoOp::Write, first, buffer.data(), count));
    });
    // Still under the lock, so written data is flushed before others get the volume back.
    throwIfFailed(portion.view().sync());
  });
  locker.unlock();
  throwIfFailed(error);
}

// An unknown word is wrong use, found before any disk is looked up.
LdmVolType layoutOf(const std::string& word) {
  static const std::map<std::string_view, LdmVolType> layouts = {
      {"simple", LdmVolType::Simple},     {"spanned", LdmVolType::Spanned}, {"striped", LdmVolType::Striped},
      {"mirrored", LdmVolType::Mirrored}, {"raid5", LdmVolType::Raid5},     {"raid10", LdmVolType::MirroredStripes}};
  const auto found = layouts.find(word);
  if (found == layouts.end()) throw WrongUse{"no layout: " + word};
  return found->second;
}

// Keeps the order in which the disks were typed; createVolume uses the first one and hands out
// remainders in that order.
std::vector<std::uint32_t> disksFrom(Words::const_iterator word, Words::const_iterator end) {
  std::vector<std::uint32_t> disks;
  for (; word != end; ++word) disks.push_back(diskAt(number(*word)));
  return disks;
}

// The common settings for creating and changing dynamic volumes. Deleting one goes without them.
Parameters asRealOperation() {
  Parameters parameters = parametersFor(core());
  parameters.set(Keys::realOperation, true);
  parameters.set(Keys::driverFactory, &core().driverFactory());
  parameters.set(Keys::fs, resizer::FSType::none);
  return parameters;
}

void createVolume(const Words& words) {
  const LdmVolType layout = layoutOf(words[1]);
  const std::uint64_t size = number(words[2]);
  const std::vector<std::uint32_t> disks = disksFrom(words.begin() + 3, words.end());
  std::deque<LdmOpRequest> requests;
  // Only a spanned volume is divided among its disks: 100 sectors on three disks ask for 34, 33
  // and 33, the remainder going one each to the first disks. For the other layouts each request
  // names the whole size.
  for (std::size_t i = 0; i < disks.size(); ++i) {
    const std::uint64_t share = size / disks.size() + (i < size % disks.size());
    requests.push_back({disks[i], layout == LdmVolType::Spanned ? share : size});
  }
  const PSDriver* driver = core().driverFactory().findDriver(Scheme::ldm);
  // Creation needs some portion of the dynamic driver to start from, free or not. Without the
  // driver, or without any portion of it, the search finds nothing and the command fails.
  const auto room = std::ranges::find_if(
      headLayer(), [&](const auto& entry) { return driver && entry.second.ownerId == driver->id(); });
  if (room == headLayer().end()) throw Error(ErrorCode::noDriver);
  Parameters parameters = asRealOperation();
  parameters.set(Keys::portionId, room->first);
  // Exists because the command table demands at least three arguments, the third being a disk.
  parameters.set(Keys::diskId, disks.front());
  parameters.set(Keys::volumeType, layout);
  parameters.set(Keys::volumeSize, size);
  parameters.set(Keys::opRequest, std::move(requests));
  const Created created = stage().Create(parameters);
  throwIfFailed(created.error);
  PortionPrinter{headLayer().at(findVolume(core(), created.id).portionId())};
}

// Finds the volume, lets the caller add what its kind of change needs, and only then asks the
// stage. The extras get the volume as it is before the change, so they can work out sizes and
// copies from it.
template <class Extras>
void changeVolume(const std::string& guid, Extras extras) {
  const PSPortion& portion = findVolumePortion(guid);
  Parameters parameters = asRealOperation();
  parameters.set(Keys::volumeId, volumeOfPortion(core(), portion.id()).id());
  extras(parameters, *portion.locationAs<LdmLocation>());
  throwIfFailed(stage().Change(parameters));
}

/// 0 without one; disk 0 is any that is missing.
std::uint32_t plexOnDisk(const LdmLocation& volume, std::uint32_t diskId) {
  // The first piece that fits decides, so a disk is taken to belong to one copy of the volume.
  for (const auto& [key, piece] : volume.subDisks) {
    const bool isMissing = piece.state == LdmExtentEntry::missingDisk;
    if (diskId == 0 ? isMissing : piece.diskId == diskId) return piece.plex;
  }
  return 0;
}

void grow(const Words& words) {
  const std::uint64_t size = number(words[2]);
  const std::vector<std::uint32_t> disks = disksFrom(words.begin() + 3, words.end());
  changeVolume(words[1], [&](Parameters& parameters, const LdmLocation& volume) {
    std::deque<LdmOpRequest> requests;
    for (const std::uint32_t disk : disks) {
      // Each disk is asked for the growth, not the new size: from 1000 to 1500 that is 500. Taking
      // the smaller value first gives 0 for a target below the present size, where a plain
      // unsigned difference would wrap to a huge number. A disk that already holds a piece also
      // names its copy.
      requests.push_back({disk, size - std::min(size, volume.size), plexOnDisk(volume, disk)});
    }
    parameters.set(Keys::volumeSize, size);
    parameters.set(Keys::opRequest, std::move(requests));
    parameters.set(Keys::modifyVolumeType, true);
  });
}

// Needs no requests for room, since nothing is added on any disk.
void shrink(const Words& words) {
  const std::uint64_t size = number(words[2]);
  changeVolume(words[1], [&](Parameters& parameters, const LdmLocation&) { parameters.set(Keys::volumeSize, size); });
}

void addMirror(const Words& words) {
  const std::vector<std::uint32_t> disks = disksFrom(words.begin() + 2, words.end());
  changeVolume(words[1], [&](Parameters& parameters, const LdmLocation& volume) {
    std::deque<LdmOpRequest> requests;
    // A mirror holds everything the volume holds, so the request is for its full size.
    for (const std::uint32_t disk : disks) requests.push_back({disk, volume.size});
    parameters.set(Keys::addMirror, true);
    parameters.set(Keys::opRequest, std::move(requests));
  });
}

void removeMirror(const Words& words) {
  const std::uint64_t place = number(words[2]);
  // 0 stands for a missing disk, which has no number to look up, and goes on unchanged to
  // plexOnDisk, which then picks a piece marked as missing.
  const std::uint32_t disk = place ? diskAt(place) : 0;
  changeVolume(words[1], [&](Parameters& parameters, const LdmLocation& volume) {
    parameters.set(Keys::removeMirror, true);
    parameters.set(Keys::plexIndex, plexOnDisk(volume, disk));
  });
}

// The column is passed on as typed, counted as the core counts it. There is a single request, for
// the one disk that takes over, and it carries the size of the whole volume.
void replaceColumn(const Words& words) {
  const std::uint64_t column = number(words[2]);
  const std::uint32_t disk = diskAt(number(words[3]));
  changeVolume(words[1], [&](Parameters& parameters, const LdmLocation& volume) {
    parameters.set(Keys::replaceColumn, true);
    parameters.set(Keys::stripeIndex, column);
    parameters.set(Keys::opRequest, std::deque<LdmOpRequest>{{disk, volume.size}});
  });
}

// Goes from the GUID to the portion and from there to the volume, whose identifier is what the
// stage deletes by.
void deleteVolume(const Words& words) {
  Parameters parameters = parametersFor(core());
  parameters.set(Keys::volumeId, volumeOfPortion(core(), findVolumePortion(words[1]).id()).id());
  throwIfFailed(stage().Delete(parameters));
}

void makeBasic(const Words& words) { Operation::makeDiskBasic(core(), diskAt(number(words[1]))); }

// Removes through the engine's selection, where deleteVolume goes to the stage directly. As in
// convert, the selection is checked before the next call acts on it.
void queueRemoval(const Words& words) {
  lu_api_set(EngineCommand::selectHolderId, findVolumeHolder(words[1]).getId());
  throwLastError();
  lu_api_set(EngineCommand::deletePartition, 0);
  throwLastError();
}

// The counts leave out the command's own name. The functions index their words without checking,
// so fewestArguments has to cover each word a function reads unconditionally.
struct Command {
  std::string_view name;
  std::size_t fewestArguments, mostArguments;
  void (*run)(const Words&);
};

// In effect no limit, for commands that end in a list of disks.
constexpr std::size_t any = 1000;
constexpr Command commands[] = {
    {"list", 0, 0, list},
    {"label", 2, 2, label},
    {"clear", 1, 1, clear},
    {"mkpart", 4, 5, makePartition},
    {"resize", 3, 3, resize},
    {"rmpart", 2, 2, removePartition},
    {"convert", 1, 1, convert},
    {"commit", 0, 0, commit},
    {"dump", 2, 2, dump},
    {"hdump", 2, 2, dumpByHandler},
    {"fill", 2, 2, fill},
    {"create", 3, any, createVolume},
    {"grow", 3, any, grow},
    {"shrink", 2, 2, shrink},
    {"mirror", 2, any, addMirror},
    {"unmirror", 2, 2, removeMirror},
    {"replace", 3, 3, replaceColumn},
    {"delete", 1, 1, deleteVolume},
    {"basic", 1, 1, makeBasic},
    {"remove", 1, 1, queueRemoval},
};

// Needs at least one word: with none, the count below would wrap around and words[0] wouldn't
// exist. A known name with the wrong number of arguments gets the same message as an unknown one.
const Command& commandOf(const Words& words) {
  for (const Command& command : commands) {
    const std::size_t arguments = words.size() - 1;
    if (command.name == words[0] && arguments >= command.fewestArguments && arguments <= command.mostArguments) {
      return command;
    }
  }
  throw WrongUse{"no command: " + words[0]};
}

// The whole chain of causes goes to the error stream, outermost first, while the output gets a
// single closing line with the outermost code. std::endl flushes it, so a program that feeds
// commands through a pipe sees each answer before it sends the next.
void report(const Common::Error& error) {
  for (Common::Error part = error; part.failed(); part = part.cause()) {
    std::fprintf(stderr, "0x%X: %s\n", part.code(), Processor::getFileSystemErrorText(part).toUtf8().c_str());
  }
  if (error.ok()) {
    std::cout << "ok" << std::endl;
  } else {
    // Back to decimal afterwards, because the stream keeps its base and list prints sectors on it.
    std::cout << "error 0x" << std::hex << std::uppercase << error.code() << std::dec << std::endl;
  }
}

// An error of the core is turned into a report and the loop goes on. WrongUse is handled outside
// the loop and so ends it.
ExitCode runCommands() try {
  ExitCode result = allWell;
  for (std::string line; std::getline(std::cin, line);) {
    std::istringstream stream(line);
    // Words are parted by white space and there is no quoting, so a path with a space in it can't
    // be given.
    const Words words{std::istream_iterator<std::string>(stream), {}};
    if (words.empty()) continue;
    const Common::Error error = resultOf([&] { commandOf(words).run(words); });
    report(error);
    if (error.failed()) result = somethingFailed;
  }
  return result;
} catch (const WrongUse& wrong) {
  std::cerr << wrong.what << '\n';
  return wrongUse;
}

}  // namespace

int main(int count, char**) {
  // Checked before the engine starts, so a wrong call doesn't touch a disk. The program takes no
  // arguments: commands come from the standard input.
  if (count != 1 || !std::getenv("SALVADEX_DISKS")) {
    std::cerr << "SALVADEX_DISKS=IMAGE[:IMAGE...] core_tool < commands\n";
    return wrongUse;
  }
  lu_api_startup();
  startEngineModel(engineStartsNormal | engineStartsWithCore | engineReadsSelected);
  const ExitCode result = runCommands();
  // Reached after wrong use too, because runCommands turns that into a return value instead of
  // letting it escape.
  shutdownEngineModel();
  return result;
}
