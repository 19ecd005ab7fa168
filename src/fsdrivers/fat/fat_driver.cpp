#include "fsdrivers/fat/fat_driver.h"

#include "fsdrivers/fat/fat_directory.h"
#include "fsdrivers/fat/fat_handler.h"
#include "fsdrivers/fat/marks.h"
#include "platform/windows/directory_requests.h"

using namespace resizer::Fat;
using ClusterRun = FATDriver::ClusterRun;

FATDriver::FATDriver(const VolumeSource& source)
    : FileSystemDriverWindows(source), filter_(source.imageBitmap), filterBits_(source.imageBitmapSize) {
  if (GetBlockSize() < sizeof(BootSector)) throw MissingSignature();
  const std::optional<BootSector> given = Common::ByteView(source.bootSector).at<BootSector>(0);
  const BootSector boot = given ? *given : bootSector();
  const auto geometry = resizer::Fat::Geometry::of(boot);
  if (!geometry) throw MissingSignature();
  geometry_ = *geometry;
  if (geometry_.sectorSize != GetBlockSize() || geometry_.endSector() > GetBlockCount()) throw FileCorrupt();

  if (geometry_.isFat32()) {
    if (boot.fat32.version.value() != 0) throw FileCorrupt();
    const std::uint32_t information = boot.fat32.informationSector.value();
    if (information < geometry_.reservedSectors) informationSector_ = information;
  } else if (geometry_.clusterCount == geometry_.ambiguousCount) {
    RefuseChanges(ReadOnlyReason::ambiguous);
  }
  if (filter_) RefuseChanges(ReadOnlyReason::partialImage);
  table_ = FATHandler::Create(*this);
}

FATDriver::~FATDriver() = default;

VolumeSizes FATDriver::GetSizes() {
  return {geometry_.endSector() * GetBlockSize(),
          (GetFreeClusterCount() + GetWaitingSpace()) * geometry_.clusterBytes()};
}

Common::WString FATDriver::GetLabel() {
  const std::optional<ShortName> inRoot = directory(0)->FindLabel();
  ShortName bytes = inRoot ? *inRoot : bootSector().description().label;
  if (bytes[0] == DirectoryEntry::replacesDeleted) bytes[0] = DirectoryEntry::deleted;
  Common::WString label;
  Common::oemToWide(label, bytes.data(), bytes.size());
  return label.substr(0, label.find_last_not_of(u' ') + 1);
}

FileSystemDriver::DirectoryPtr FATDriver::OpenDirectoryById(std::uint64_t id) {
  if (id != 0 && !geometry_.isCluster(id)) throw FileWrongKind();
  return std::make_shared<FATDirectory>(*this, static_cast<std::uint32_t>(id));
}

std::shared_ptr<FATDriver::FATDirectory> FATDriver::directory(std::uint32_t id) {
  return std::static_pointer_cast<FATDirectory>(GetDirectoryObject(id));
}

int FATDriver::CompareIdentifiers(const the_identifier& first, const the_identifier& second) const {
  if (std::ranges::equal(first.key(), second.key())) return 0;
  return std::ranges::lexicographical_compare(first.key(), second.key()) ? -1 : 1;
}

void FATDriver::Control(ControlRequest& request) {
  auto* files = requestAs<FirstFilesRequest>(request);
  files ? MakeFirstFiles(files->first, files->second) : FileSystemDriver::Control(request);
}

void FATDriver::MakeFirstFiles(const Common::WString& first, const Common::WString& second) {
  directory(0)->MakeFirstFiles(first, second);
  ForgetPaths();  // their long names are gone
}

bool FATDriver::isLeftOut(std::uint32_t cluster) const {
  if (!filter_ || cluster < geometry_.firstCluster) return false;
  const std::uint32_t bit = cluster - geometry_.firstCluster;
  return bit >= filterBits_ || !(filter_[bit / 8] >> bit % 8 & 1);
}

// Free space.

std::optional<InformationSector> FATDriver::readInformation() {
  if (informationSector_ == 0) return std::nullopt;
  const auto information = GetBlocks(informationSector_, 1).load<InformationSector>(0);
  return information.isValid() ? std::optional(information) : std::nullopt;
}

std::uint32_t FATDriver::GetFreeClusterCount() {
  if (!freeClusters_) {
    const std::optional<InformationSector> information = readInformation();
    const bool isPlausible = information && information->freeClusters.value() < geometry_.clusterCount;
    freeClusters_ = isPlausible ? information->freeClusters.value() : table_->CountFree();
  }
  return *freeClusters_;
}

void FATDriver::FlushMetadata() {
  std::optional<InformationSector> information = readInformation();
  if (!information || information->freeClusters.value() == GetFreeClusterCount()) return;
  information->freeClusters = GetFreeClusterCount();
  GetBlocks(informationSector_, 1).store(0, *information, WritePhase::allocation);
}

/// Once round the volume, from where the last search ended.
std::optional<ClusterRun> FATDriver::findFree(std::uint32_t least, std::uint32_t most) {
  do {
    for (const auto& [from, to] : {std::pair(nextFree_, geometry_.endCluster()), {geometry_.firstCluster, nextFree_}}) {
      for (ClusterRun run{.next = from}; table_->FindFreeRun(run, to, most);) {
        if (run.count() >= least) return run;
      }
    }
  } while (ReclaimFreedSpace());
  return std::nullopt;
}

void FATDriver::take(const ClusterRun& run) {
  for (std::uint32_t cluster = run.first; cluster < run.end; ++cluster) {
    table_->SetEntry(cluster, cluster + 1 == run.end ? FATHandler::endOfChain : cluster + 1);
  }
  nextFree_ = run.end;
  // The information sector may have understated it.
  freeClusters_ = *freeClusters_ >= run.count() ? *freeClusters_ - run.count() : table_->CountFree();
}

ClusterRun FATDriver::AllocateRun(std::uint32_t wanted) {
  PrepareBlockWrite();
  const std::optional<ClusterRun> run = findFree(1, wanted);
  if (!run) {
    freeClusters_ = 0;
    return {};
  }
  take(*run);
  return *run;
}

ClusterRun FATDriver::AllocateContiguous(std::uint32_t count) {
  PrepareBlockWrite();
  const std::optional<ClusterRun> run = findFree(count, count);
  if (!run) throw FileDiskFull();
  take(*run);
  return *run;
}

void FATDriver::FreeChain(const std::vector<ClusterRun>& runs) {
  for (const ClusterRun& run : runs) {
    DiscardBlock(geometry_.sectorOf(run.first), std::uint64_t{run.count()} * geometry_.clusterSectors);
    FreeLater(run.first, run.count());
  }
}

void FATDriver::FreeNow(std::uint64_t first, std::uint64_t count) {
  for (auto cluster = static_cast<std::uint32_t>(first); cluster < first + count; ++cluster) {
    if (table_->GetEntry(cluster) == FATHandler::free) continue;  // two files shared it
    table_->SetEntry(cluster, FATHandler::free);
    ++*freeClusters_;
  }
}

// Writing.

bool FATDriver::HasCheckMark() {
  const BootSector::Description description = bootSector().description();
  // That byte is boot code on the oldest volumes. And some systems only mark the table.
  return (description.hasState() && description.state & description.checkIsDue) || table_->HasCheckMark();
}

void FATDriver::CheckWritable() {
  // After a crash a file may be there whose clusters the table calls free, and the next new file would take them.
  if (!isTableWhole_) {
    const Common::Error error = NewHandlerGuard::run([this] {
      if (HasCheckMark()) unmarked_ = findUnmarked(*this);
    });
    if (error.failed() && error.code() != Common::ErrorCode::fileCorrupt) throw error;
    isTableWhole_ = error.ok();
  }
  if (!*isTableWhole_) throw readOnlyError(ReadOnlyReason::notShutDown);
  GetFreeClusterCount();  // changes count from there
}

bool FATDriver::SetCheckMark(bool marked) {
  const bool wasMarked = HasCheckMark();
  BootSector boot = bootSector();
  BootSector::Description& description = boot.description();
  if (description.hasState()) {
    description.state =
        marked ? description.state | description.checkIsDue : description.state & ~description.checkIsDue;
  } else {
    table_->SetCheckMark(marked);
  }
  for (const ClusterRun& run : unmarked_) take(run);
  GetBlocks(0, 1).store(0, boot, WritePhase::allocation);
  return wasMarked;
}

/// Only the active table is ever cached. The others get what it gets.
void FATDriver::WriteBack(std::uint64_t first, std::span<const std::byte> sectors) {
  FileSystemDriver::WriteBack(first, sectors);
  const std::uint64_t start = geometry_.tableStart(0);
  const std::uint64_t from = std::max(first, start);
  const std::uint64_t to = std::min(first + BytesToBlocks(sectors.size()), geometry_.tableStart(1));
  if (!geometry_.keepsAllTables || from >= to) return;
  for (std::uint32_t copy = 1; copy < geometry_.tableCount; ++copy) {
    FileSystemDriver::WriteBack(geometry_.tableStart(copy) + (from - start),
                                sectors.subspan((from - first) * GetBlockSize(), (to - from) * GetBlockSize()));
  }
}
