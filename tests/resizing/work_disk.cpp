/*
 * Turns operations given in bytes into lists of engine commands in sectors, runs them on a disk
 * image, and reads back with other tools what became of it. Each operation builds one list and
 * ends in commit, which starts the engine, queues the list as a single step and carries it out;
 * ask starts an engine too but only puts a question. The image and the public switches faults,
 * cancels and ignoresErrors carry over from one operation to the next. The inspecting methods read
 * the partition table anew at each call.
 */
#include "resizing/work_disk.h"

#include <ostream>
#include <sstream>
#include <stdexcept>

#include "engine/hooks.h"
#include "engine/model/notify.h"

namespace Do = EngineCommand;

// commit names this disk first and the other one second, and copy chooses between the two numbers
// accordingly.
static constexpr std::uint64_t firstDisk = 3, secondDisk = 5;

// The left list is taken by value, so the caller's own stays as it is. Order is kept: what stands
// on the right is queued later.
static Commands operator+(Commands commands, const Commands& more) {
  commands.insert(commands.end(), more.begin(), more.end());
  return commands;
}

std::ostream& operator<<(std::ostream& out, const Place& place) { return out << place.start << " +" << place.size; }

std::string withCauses(const Common::Error& error) {
  std::ostringstream text;
  text << Common::toUtf8(error.describe()) << std::hex;
  // Starts with the error itself, so its own code comes before those of its causes. Without an
  // error no code is added, which EXPECT_DONE needs to compare with an empty text.
  for (Common::Error cause = error; cause.failed(); cause = cause.cause()) text << " 0x" << cause.code();
  return text.str();
}

// An MBR with primary partitions has the same bytes whatever the size of its sectors, so sfdisk serves for all.
WorkDisk::WorkDisk(std::uint64_t bytes, std::uint32_t sectorSize) : DiskImage(bytes / sectorSize, sectorSize) {
  sfdisk("label: dos");
}

void WorkDisk::add(const Volume& volume, std::uint64_t start, const std::string& type) {
  // The volume may have sectors of another size, so its length goes through bytes and is rounded
  // up: 2049 sectors of 512 bytes are 1049088 bytes, which take 257 sectors of 4096.
  const std::uint64_t count = sectorsIn(volume.sectors() * volume.sectorSize());
  runTool("echo " + std::to_string(sectorsIn(start)) + "," + std::to_string(count) + "," + type +
          " | sfdisk --quiet --force --no-reread --no-tell-kernel --wipe-partitions never --append " + path());
  // Holes of the volume aren't written, so this place must still read as zeros for the partition
  // to equal the volume.
  put(volume, sectorsIn(start));
}

// Operations.

Commands WorkDisk::select(std::uint64_t partition, std::uint32_t operation) const {
  // The partition has to be selected before the operation is chosen for it. One that starts at
  // byte 1048576 is named by sector 2048 on a disk with sectors of 512 bytes.
  return {{Do::selectHolderAtSector, sectorsIn(partition)}, {operation, 0}};
}

Commands WorkDisk::lengthAndStart(Place place) const {
  return {{Do::setLength, sectorsIn(place.size)}, {Do::setStart, sectorsIn(place.start)}};
}

// The label travels as an address inside an integer, so the text must stay alive until the call
// returns.
Common::Error WorkDisk::format(Place place, std::uint32_t fileSystem, const char16_t* label, const Commands& more) {
  return commit(
      Commands{{Do::selectHolder, 0}, {Do::createPartition, 0}, {Do::setFileSystem, fileSystem}, {Do::setPrimary, 1}} +
      more + lengthAndStart(place) + Commands{{Do::setLabel, textArgument(label)}});
}

// Unlike format, this queues neither length nor start: the partition is named by where it starts
// now.
Common::Error WorkDisk::reformat(std::uint64_t partition, std::uint32_t fileSystem, const char16_t* label,
                                 const Commands& more) {
  return commit(Commands{{Do::selectHolderAtSector, sectorsIn(partition)}, {Do::convertToCopy, fileSystem}} + more +
                Commands{{Do::setLabel, textArgument(label)}});
}

Common::Error WorkDisk::resize(std::uint64_t partition, std::uint64_t size, const Commands& more) {
  // Because sectorsIn rounds up, the size `minimum` of 1 byte is sent as 1 sector and not as 0.
  return commit(select(partition, Do::changePartition) + more + Commands{{Do::setLength, sectorsIn(size)}});
}

// The place brings a length along with the start, so one step can move and resize.
Common::Error WorkDisk::move(std::uint64_t partition, Place to, const Commands& more) {
  return commit(select(partition, Do::changePartition) + more + lengthAndStart(to));
}

Common::Error WorkDisk::convert(std::uint64_t partition, const Commands& parameters) {
  return commit(select(partition, Do::changePartition) + parameters);
}

Common::Error WorkDisk::copy(std::uint64_t partition, Place to, const Commands& more, const WorkDisk* other) {
  const Commands where = {{Do::setOperationDisk, other ? secondDisk : firstDisk}, {Do::setPrimary, 1}};
  // The source is counted in sectors of this disk, but the target in those of the disk that
  // receives it: 1 MiB is 2048 on one with sectors of 512 bytes and 256 on one with 4096.
  return commit(select(partition, Do::copyPartition) + where + more + (other ? other : this)->lengthAndStart(to),
                other);
}

Common::Error WorkDisk::moveSectors(std::uint64_t partition, std::uint64_t start) {
  return commit(select(partition, Do::changePartitionKeepType) + Commands{{Do::setStart, sectorsIn(start)}});
}

Common::Error WorkDisk::copySectors(std::uint64_t partition, std::uint64_t start) {
  return commit(select(partition, Do::copyPartition) +
                Commands{{Do::setFileSystem, 0}, {Do::setPrimary, 1}, {Do::setStart, sectorsIn(start)}});
}

Common::Error WorkDisk::merge(std::uint64_t first, std::uint64_t second, const char16_t* folder, std::uint64_t size,
                              const Commands& more) {
  // The command for the source takes an id and not a sector, so the id is asked for first. The
  // engine that ask starts is gone before commit starts the next.
  const std::uint64_t id = ask({{Do::selectHolderAtSector, sectorsIn(second)}}, EngineQuery::holderId);
  return commit(select(first, Do::changePartition) +
                Commands{{Do::linkSource, id}, {Do::setOperationText, textArgument(folder)}} + more +
                Commands{{Do::setLength, sectorsIn(size)}});
}

static void cancel(std::uint32_t, std::uint32_t, std::uint64_t, std::int64_t) { lu_api_set(Do::requestCancel, 1); }

static std::uint32_t ignore(std::uint32_t, std::uint32_t, std::uint64_t, std::uint32_t, const Common::Error&) {
  return errorIgnoreAll;
}

Common::Error WorkDisk::commit(const Commands& commands, const WorkDisk* other) {
  // Progress is reported from a thread of its own. An early write waits for it, or a small volume would be done first.
  const std::string pause = !cancels ? "" : faults.empty() ? "write 3 takes 1" : ", write 3 takes 1";
  // Two disks are joined by a colon, each as path and sector size, like a.disk,512:b.disk,4096.
  // This must come before the hooks and the step, and the object lives until the method returns.
  const Recovery engine(other ? name() + ":" + other->name() : name(), faults + pause);
  setErrorCallBackHook(ignoresErrors ? ignore : nullptr);
  const Common::Error refusal = queueStep(commands);
  // Set only after queueing, so that a cancel can come from the commit alone.
  Engine::setNotifyHook(cancels ? cancel : nullptr);
  // This runs even after a refusal, but the refusal is then what the caller gets.
  const Common::Error end = Recovery::commit();
  Engine::setNotifyHook(nullptr);
  // The hooks aren't tied to this object. Left in place, they would also act on a later ask, which
  // sets none.
  setErrorCallBackHook(nullptr);
  return refusal.failed() ? refusal : end;
}

std::uint64_t WorkDisk::ask(const Commands& commands, std::uint32_t query) const {
  const Recovery engine(name());
  lu_api_set(Do::selectDisk, firstDisk);
  for (const auto& [code, argument] : commands) lu_api_set(code, argument);
  return lu_api_get(query);
}

// What has become of the disk.

std::vector<Place> WorkDisk::partitions() const {
  std::vector<Place> places;
  for (const MarkedPartition& entry : listMarked(path())) {
    places.push_back({entry.first * sectorSize(), entry.count * sectorSize()});
  }
  return places;
}

MarkedPartition WorkDisk::entryOf(std::uint64_t partition) const {
  for (const MarkedPartition& entry : listMarked(path())) {
    // Only the exact first byte names a partition; a byte further inside it finds nothing.
    if (entry.first * sectorSize() == partition) return entry;
  }
  throw std::runtime_error("no partition starts at byte " + std::to_string(partition));
}

std::string WorkDisk::typeOf(std::uint64_t partition) const { return entryOf(partition).type; }

static std::string readCommand(const std::string& path, Place place) {
  // With these flags skip and count are bytes; without them they would be blocks of 1 MiB.
  return "dd status=none bs=1M iflag=skip_bytes,count_bytes skip=" + std::to_string(place.start) +
         " count=" + std::to_string(place.size) + " if=" + path;
}

std::unique_ptr<Volume> WorkDisk::cutOut(std::uint64_t partition) const {
  const std::uint64_t size = entryOf(partition).count * sectorSize();
  auto volume = std::make_unique<Volume>(size, sectorSize());
  // Blocks of zeros are skipped rather than written, which relies on the new volume reading as
  // zeros. Without notrunc dd would first cut the file to nothing.
  volume->run(readCommand(path(), {partition, size}) + " conv=sparse,notrunc of={}");
  return volume;
}

std::string WorkDisk::digest(Place place) const { return runTool(readCommand(path(), place) + " | cksum"); }
