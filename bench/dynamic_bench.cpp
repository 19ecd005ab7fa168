// What it costs to read, write, mirror and find dynamic volumes, each in turns with its peer.

#include <benchmark/benchmark.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <functional>
#include <thread>
#include <vector>

#include "engine/api_support.h"
#include "engine/bridge/format_volume.h"
#include "engine/model/model.h"
#include "fdisk/buffer.h"
#include "fdisk/core/locations.h"
#include "fdisk/core/stage.h"
#include "fdisk/core_errors.h"
#include "fdisk/ldm/driver/ldm_simple_disk.h"
#include "fdisk/ldm/driver/op_request.h"
#include "fdisk/ldm/group/disk.h"
#include "fdisk/ldm/records.h"
#include "fdisk/operations/change_disks.h"
#include "fdisk/operations/volume.h"
#include "resizer/fs_type.h"
#include "support/volume.h"

namespace {

using namespace Fdisk;

// Builds dynamic volumes through the engine on images of 900 MiB and times work on them against a
// plain disk or a usual tool. The benchmarks share one Group, made at the first call of group(),
// so one that unplugs a disk or adds a mirror has to undo that before the next runs. compare()
// runs the peer and the own work in turns, reports the own time as that of the iteration and gives
// the ratio of the medians as timesPeer, which is above 1 where the own side is slower.
constexpr std::uint64_t MiB = 2048;  // in sectors
constexpr std::uint64_t volumeSize = 256 * MiB;

/// Four dynamic disks with a full volume of each layout, and a plain one.
class Group {
 public:
  Group() {
    // The fifth image isn't among these and gets neither a table nor volumes: it is the plain
    // disk.
    for (const std::uint32_t disk : disks) {
      Operation::initialiseDisk(core(), disk, Scheme::mbr);
      Operation::makeDiskDynamic(core(), disk);
    }
    // No disk takes part in more than two of these volumes. With the mirror that addMirror() puts
    // on disks[2], that makes at most 3 * 256 = 768 of its 900 MiB.
    create(LdmVolType::Simple, {disks[0]});
    create(LdmVolType::Striped, {disks[1], disks[2]});
    create(LdmVolType::Mirrored, {disks[0], disks[3]});
    create(LdmVolType::Raid5, {disks[1], disks[2], disks[3]});
    for (const LdmVolType type : {LdmVolType::Simple, LdmVolType::Striped, LdmVolType::Mirrored, LdmVolType::Raid5}) {
      // The images start out with holes, which would be read faster than real data. The plain disk
      // is written for the same reason.
      write(view(type));
    }
    write(plain());
  }

  /// So that the disks are read, not the system's cache. Memory that a virtual machine hasn't used for a while is slow
  /// at first: what either side needs for its cache is used just before, so that none pays for it.
  void forgetCached() const {
    runTool("dd status=none bs=1M if=" + unused_.path() + " of=/dev/null");
    for (const DiskImage& image : images_) forget(image);
    // Dropped last, so that the memory just used for it is free for the reads that follow.
    forget(unused_);
  }

  /// Starts anew, without one of the disks; 0: with all.
  void unplug(std::size_t missing) {
    // The disks are opened anew, so view(), plain() and the like have to be asked again
    // afterwards, as readVolume() does.
    engine_.reset();
    engine_.emplace(paths(missing), std::string(), engineStartsWithCore);
  }
  std::string paths(std::size_t missing = 0) const {
    std::string list;
    for (std::size_t place = 1; place <= images_.size(); ++place) {
      // Places count from 1, so 0 leaves none out, while 2 leaves out images_[1].
      if (place != missing) list += (list.empty() ? "" : ":") + images_[place - 1].path();
    }
    return list;
  }

  SimpleDisk& view(LdmVolType type) { return find(type).view(); }
  const LdmLocation& locationOf(LdmVolType type) { return *find(type).locationAs<LdmLocation>(); }
  static SimpleDisk& diskOf(std::uint32_t id) { return core().disks().at(id)->simpleDisk(); }
  /// The last one that is there.
  SimpleDisk& plain() {
    // Disks that are missing have ids from firstMissingId on. Going one back from there gives the
    // last present disk, the fifth image, even while a member of the group is unplugged.
    return std::prev(core().disks().lower_bound(Ldm::LdmDisk::firstMissingId))->second->simpleDisk();
  }
  const std::string& plainPath() const { return images_.back().path(); }

  /// Volumes keep it, whatever becomes of them.
  std::uint32_t idOf(LdmVolType type) { return volumeOfPortion(core(), find(type).id()).id(); }
  void addMirror(std::uint32_t volume, std::uint32_t disk) {
    Parameters parameters = request();
    parameters.set(Keys::volumeId, volume);
    parameters.set(Keys::addMirror, true);
    parameters.set(Keys::opRequest, std::deque<LdmOpRequest>{{disk, volumeSize}});
    throwIfFailed(stage().Change(parameters));
  }
  void removeSecondMirror(std::uint32_t volume) {
    Parameters parameters = request();
    parameters.set(Keys::volumeId, volume);
    parameters.set(Keys::removeMirror, true);
    parameters.set(Keys::plexIndex, 2);
    throwIfFailed(stage().Change(parameters));
  }

  static void read(SimpleDisk& disk) {
    transfer([&](std::uint64_t first, void* buffer) { return disk.readExactly(first, buffer, MiB); });
  }
  static void write(SimpleDisk& disk) {
    transfer([&](std::uint64_t first, void* buffer) { return disk.io(IoOp::Write, first, buffer, MiB); });
    // Part of the time measured: without it, data that is still in a cache would count as written.
    throwIfFailed(disk.sync());
  }

  static constexpr std::array<std::uint32_t, 4> disks = {3, 5, 7, 9};

 private:
  static void forget(const DiskImage& image) {
    // Pages not yet written can't be dropped, hence the sync first. With a count of 0 dd copies
    // nothing, and nocache then drops what is cached of the whole file.
    runTool("sync " + image.path() + " && dd status=none iflag=nocache count=0 if=" + image.path());
  }
  const PSPortion& find(LdmVolType type) {
    for (const auto& [id, portion] : core().psManager().getHeadLayer()) {
      // Free space is passed over before its location is asked for. The first volume of the type
      // is taken, which suffices as the group has one of each.
      const auto* volume = portion.freeSpace ? nullptr : portion.locationAs<LdmLocation>();
      if (volume && volume->volumeType == type) return portion;
    }
    throw Error(ErrorCode::noPortion);
  }

  static void transfer(const std::function<Common::Error(std::uint64_t first, void* buffer)>& move) {
    // 2048 sectors of 512 bytes are 1 MiB, so the loop below makes 524288 / 2048 = 256 transfers.
    // The first that fails ends it with an exception.
    AlignedBuffer buffer(MiB * 512);
    std::ranges::fill(buffer.bytes(), std::byte{0x5A});
    for (std::uint64_t first = 0; first < volumeSize; first += MiB) throwIfFailed(move(first, buffer.data()));
  }

  static Computer& core() { return *getLocalComputer()->coreComputer(); }
  static Stage& stage() { return findStage(getStageRegistry(), core().stageId()); }
  static Parameters request() {
    Parameters parameters = parametersFor(core());
    parameters.set(Keys::realOperation, true);
    parameters.set(Keys::driverFactory, &core().driverFactory());
    parameters.set(Keys::fs, resizer::FSType::none);
    return parameters;
  }
  void create(LdmVolType type, const std::vector<std::uint32_t>& onDisks) {
    const PSDriver* driver = core().driverFactory().findDriver(Scheme::ldm);
    const PortionMap& layer = core().psManager().getHeadLayer();
    // Takes the first portion that belongs to the LDM driver. There has to be one, so the disks
    // must be dynamic before this is called.
    const auto room =
        std::ranges::find_if(layer, [&](const auto& entry) { return entry.second.ownerId == driver->id(); });
    Parameters parameters = request();
    parameters.set(Keys::portionId, room->first);
    parameters.set(Keys::diskId, onDisks.front());
    parameters.set(Keys::volumeType, type);
    parameters.set(Keys::volumeSize, volumeSize);
    std::deque<LdmOpRequest> space;
    for (const std::uint32_t disk : onDisks) space.push_back({disk, volumeSize});
    parameters.set(Keys::opRequest, std::move(space));
    throwIfFailed(stage().Create(parameters).error);
  }

  std::array<DiskImage, 5> images_{DiskImage(900 * MiB), DiskImage(900 * MiB), DiskImage(900 * MiB),
                                   DiskImage(900 * MiB), DiskImage(900 * MiB)};
  const DiskImage unused_{900 * MiB};  // full of holes
  // Declared after the images, because paths() reads them here and because the engine has to be
  // gone before they are. The unused image isn't in the list.
  std::optional<Recovery> engine_{std::in_place, paths(), std::string(), engineStartsWithCore};
};

Group& group() {
  static Group made;
  return made;
}

/// Takes as long for an image in memory as a hard disk of 200 MB/s.
class OwnDisk final : public SimpleDisk {
 public:
  explicit OwnDisk(SimpleDisk& image) : image_(image) {
    sectorSize_ = image.sectorSize();
    lastSector_ = image.lastSector();
  }
  Common::Error io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) override {
    // 200 MB/s are 200 bytes in a microsecond, so 1 MiB takes 1048576 / 200 = 5242 of them. The
    // end is set before the transfer, whose own time is thus part of the wait and not added to it.
    const auto end = std::chrono::steady_clock::now() + std::chrono::microseconds(count * sectorSize_ / 200);
    Common::Error error = image_.io(operation, first, buffer, count);
    std::this_thread::sleep_until(end);
    return error;
  }

 private:
  // Not owned: the image has to outlive this disk.
  SimpleDisk& image_;
};

using Work = std::function<void()>;

struct Around {
  // Writes left over from one side would otherwise be carried out in the other's time.
  Work before = [] { runTool("sync"); };  // each of both
  Work after = [] {};                     // both
};

double secondsOf(const Work& work) {
  const auto begin = std::chrono::steady_clock::now();
  work();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - begin).count();
}

// Takes a copy, as nth_element reorders it. There must be at least one time; of an even number the
// upper middle one is taken, so of four the third smallest.
double medianOf(std::vector<double> times) {
  const auto middle = times.begin() + static_cast<std::ptrdiff_t>(times.size() / 2);
  std::ranges::nth_element(times, middle);
  return *middle;
}

/// They take turns, so that both meet the same load. A disk that is shared with others stops now and then, which the
/// medians leave out.
void compare(benchmark::State& state, const Work& own, const Work& peer, const Around& around = {}) {
  std::vector<double> ours, theirs;
  for (auto _ : state) {
    around.before();
    theirs.push_back(secondsOf(peer));
    around.before();
    ours.push_back(secondsOf(own));
    // The time of the peer goes into the ratio alone.
    state.SetIterationTime(ours.back());
    around.after();
  }
  state.counters["timesPeer"] = medianOf(ours) / medianOf(theirs);
}

void readVolume(benchmark::State& state, LdmVolType type) {
  SimpleDisk &volume = group().view(type), &plain = group().plain();
  // The cache is emptied before either side reads, else the second round would come from memory.
  compare(
      state, [&] { Group::read(volume); }, [&] { Group::read(plain); }, {.before = [] { group().forgetCached(); }});
}

/// Each column has a disk of its own, as it should. Where they share one, it also has the parity to read.
void readRaid5(benchmark::State& state) {
  const LdmLocation& location = group().locationOf(LdmVolType::Raid5);
  std::map<std::uint32_t, OwnDisk> disks;
  DM::SectorDisks members;
  for (const auto& [number, piece] : location.subDisks) {
    // The members point into the map, whose elements stay where they are when more are added. Both
    // have to outlive the volume below.
    members[piece.diskId] = &disks.try_emplace(piece.diskId, Group::diskOf(piece.diskId)).first->second;
  }
  DM::LdmSimpleDisk volume(location.subDisks, location.volumeType, location.size, location.chunkSize, members);
  // Slowed down in the same way, so the ratio shows what reading the columns side by side gains.
  OwnDisk plain(group().plain());
  compare(
      state, [&] { Group::read(volume); }, [&] { Group::read(plain); });
}

void readDegradedRaid5(benchmark::State& state) {
  // Leaves out the second image, which holds a column, so its data has to be worked out from the
  // other two. Done before readVolume() looks up the volume, and taken back for the benchmarks
  // after this one.
  group().unplug(2);
  readVolume(state, LdmVolType::Raid5);
  group().unplug(0);
}

void writeRaid5(benchmark::State& state) {
  SimpleDisk &volume = group().view(LdmVolType::Raid5), &plain = group().plain();
  compare(
      state, [&] { Group::write(volume); }, [&] { Group::write(plain); });
}

void addMirror(benchmark::State& state) {
  // Asked once before the loop: find() goes by the type, which a mirror can change, while the id
  // stays.
  const std::uint32_t volume = group().idOf(LdmVolType::Simple);
  const DiskImage copy(volumeSize);
  // Copies the same 256 MiB as the mirror needs, and fsync makes dd wait until they are written.
  const std::string dd = "dd if=" + group().plainPath() + " of=" + copy.path() +
                         " bs=1M conv=notrunc,fsync status=none count=" + std::to_string(volumeSize / MiB);
  compare(
      state, [&] { group().addMirror(volume, Group::disks[2]); }, [&] { runTool(dd); },
      {.after = [&] { group().removeSecondMirror(volume); }});
}

void list(benchmark::State& state) {
  std::string scan = "ldmtool";
  for (std::string paths = group().paths(); !paths.empty();) {
    // For the last path find() gives npos, which min() turns into the length. "a:b" thus gives a,
    // then b, and the erase that reaches past the end leaves the list empty.
    const std::size_t end = std::min(paths.find(':'), paths.size());
    scan += " -d " + paths.substr(0, end);
    paths.erase(0, end + 1);
  }
  // Both sides run as a process of their own, so both pay for starting and for opening the disks.
  const std::string list = "echo list | SALVADEX_DISKS=" + group().paths() + " " CORE_TOOL;
  compare(
      state, [&] { runTool(list); }, [&] { runTool(scan + " scan"); });
}

BENCHMARK_CAPTURE(readVolume, simple, LdmVolType::Simple)->UseManualTime()->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(readVolume, striped, LdmVolType::Striped)->UseManualTime()->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(readVolume, mirrored, LdmVolType::Mirrored)->UseManualTime()->Unit(benchmark::kMillisecond);
BENCHMARK(readRaid5)->UseManualTime()->Unit(benchmark::kMillisecond);
BENCHMARK(readDegradedRaid5)->UseManualTime()->Unit(benchmark::kMillisecond);
BENCHMARK(writeRaid5)->UseManualTime()->Unit(benchmark::kMillisecond);
BENCHMARK(addMirror)->UseManualTime()->Unit(benchmark::kMillisecond)->Iterations(3);
BENCHMARK(list)->UseManualTime()->Unit(benchmark::kMillisecond);

}  // namespace
