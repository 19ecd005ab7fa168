#include "boot/wim/wimboot_resolver.h"

#include "common/byte_view.h"
#include "common/catalogue.h"
#include "fsdrivers/framework/errors.h"
#include "platform/windows/directory_requests.h"
#include "texts/wim_errors.h"

namespace kel {

using Common::Error;

namespace {

Error wimError(std::uint32_t code, TextId text, const Error& cause = {}, Common::Site site = {}) {
  return Common::ErrorRecord::createWide(code, catalogueTexts[text], site).setCause(cause);
}

}  // namespace

Error findWimDataSourcePartition(const ComputerSlice& slice, const Wim::OverlayRecord& record,
                                 PartitionPtr& partition) {
  if (record.isGpt) {
    const Error error = findPartitionByGuid(slice, record.partitionGuid, partition);
    return error.ok() ? error : wimError(WimError::noPartitionWithGuid, Text::wimPartitionUnknown, error);
  }
  DiskPtr disk;
  if (const Error error = findDiskBySignature(slice, record.diskSignature, disk); error.failed()) {
    return wimError(WimError::noDiskWithSignature, Text::wimDiskUnknown, error);
  }
  partition = disk->findPartitionAt(record.partitionStart / disk->getSectorSize());
  return partition ? Error() : wimError(WimError::noPartitionAtStart, Text::wimPartitionUnknown);
}

Error WimbootResolverImpl::findRecord(rio_dir& directory, std::uint64_t dataSource, const Wim::OverlayRecord*& record) {
  if (!overlayResult_) overlayResult_ = Wim::loadOverlay(directory, records_);
  if (overlayResult_->failed()) return *overlayResult_;
  const auto found = std::ranges::find(records_, dataSource, &Wim::OverlayRecord::dataSource);
  if (found == records_.end()) return FileNotFound();
  record = &*found;
  return {};
}

const WimbootResolverImpl::Opened<rio_dir>& WimbootResolverImpl::rootOf(const Wim::OverlayRecord& record,
                                                                        const DiskPtr& disk) {
  const PartitionIdentity identity = record.isGpt
                                         ? PartitionIdentity(record.diskGuid, record.partitionGuid, 0, 0)
                                         : PartitionIdentity({}, {}, record.diskSignature, record.partitionStart);
  const auto [place, isNew] = partitions_.try_emplace(identity);
  Opened<rio_dir>& root = place->second;
  if (!isNew) return root;

  const ComputerSlice slice = disk ? sliceOf(*disk) : ComputerSlice{};
  PartitionPtr partition;
  if (const Error error = findWimDataSourcePartition(slice, record, partition); error.failed()) {
    root.error = wimError(WimError::partitionMissing, Text::wimPartitionMissing, error);
  } else if (root.thing = partition->openRootDirectory(); !root.thing) {
    root.error = wimError(WimError::partitionNotOpened, Text::wimPartitionUnreadable);
  }
  return root;
}

Error WimbootResolverImpl::findPart(rio_dir& directory, const DiskPtr& disk, std::uint64_t dataSource,
                                    std::shared_ptr<Wim::ArchivePart>& part) {
  if (!parts_.contains(dataSource)) {
    const Wim::OverlayRecord* record = nullptr;
    if (const Error error = findRecord(directory, dataSource, record); error.failed()) {
      return wimError(WimError::notListed, Text::wimNotListed, error);
    }
    const Opened<rio_dir>& root = rootOf(*record, disk);
    if (root.error.failed()) return root.error;

    Opened<Wim::ArchivePart>& opened = parts_[dataSource];
    std::shared_ptr<ri_file> file = root.thing->openRead(record->path.c_str(), true);
    const Error error = file ? Wim::ArchivePart::open(std::move(file), opened.thing) : root.thing->takeError();
    if (!opened.thing) opened.error = wimError(WimError::archiveNotOpened, Text::wimUnreadable, error);
  }
  part = parts_[dataSource].thing;
  return parts_[dataSource].error;
}

/// The reparse data of a pointer file.
struct WimbootResolver::Pointer {
  static constexpr std::uint32_t overlayTag = 0x80000017;

  boost::endian::little_uint32_buf_t tag;
  std::array<std::uint8_t, 20> unused;
  boost::endian::little_uint64_buf_t dataSource;
  std::array<std::uint8_t, 40> hashes;
  boost::endian::little_uint64_buf_t size, storedSize, offset;
};

std::optional<WimbootResolver::Pointer> WimbootResolver::pointerIn(const char16_t* name) {
  static_assert(sizeof(Pointer) == 96);
  if (!name) return std::nullopt;
  std::vector<std::byte> data(16 << 10);
  ReparseDataRequest request;
  request.name = name;
  request.buffer = data;
  inner().control(request);
  if (inner().takeError().failed()) return std::nullopt;
  const auto pointer = Common::ByteView(data).part(0, request.length).at<Pointer>(0);
  return pointer && pointer->tag.value() == Pointer::overlayTag ? pointer : std::nullopt;
}

i_dir::In WimbootResolver::openRead(const char16_t* name, bool shared) {
  const std::optional<Pointer> pointer = pointerIn(name);
  if (!pointer) return rio_dir_delegate::openRead(name, shared);

  std::shared_ptr<Wim::ArchivePart> part;
  setError(archives_->findPart(inner(), disk_, pointer->dataSource.value(), part));
  if (hasError()) return nullptr;
  In file;
  const Error error = Wim::openResource(part->file, part->header, pointer->size.value(), pointer->storedSize.value(),
                                        pointer->offset.value(), file);
  if (error.failed()) setError(wimError(WimError::fileNotOpened, Text::wimFileUnreadable, error));
  return file;
}

o_dir::Out WimbootResolver::openWrite(const char16_t* name, bool shared) {
  return mayWrite(name) ? rio_dir_delegate::openWrite(name, shared) : nullptr;
}

rio_dir::Both WimbootResolver::openReadWrite(const char16_t* name, bool shared) {
  return mayWrite(name) ? rio_dir_delegate::openReadWrite(name, shared) : nullptr;
}

i_dir::In WimbootResolver::openReadAt(iterator* entry, bool shared) {
  return isUsable(entry) ? openRead(entry->name(), shared) : nullptr;
}

o_dir::Out WimbootResolver::openWriteAt(iterator* entry, bool shared) {
  return isUsable(entry) ? openWrite(entry->name(), shared) : nullptr;
}

rio_dir::Both WimbootResolver::openReadWriteAt(iterator* entry, bool shared) {
  return isUsable(entry) ? openReadWrite(entry->name(), shared) : nullptr;
}

void WimbootResolver::control(ControlRequest& request) {
  if (requestAs<BackupRequest>(request)) return setError(FileNotSupported());
  rio_dir_delegate::control(request);
}

bool WimbootResolver::isUsable(iterator* entry) {
  if (entry && !entry->hasError()) return true;
  setError(FileWrongKind());
  return false;
}

bool WimbootResolver::mayWrite(const char16_t* name) {
  if (!pointerIn(name)) return true;
  setError(FileWriteProtected());
  return false;
}

i_dir::Dir WimbootResolver::wrap(Dir directory) {
  return directory ? std::make_unique<WimbootResolver>(std::move(directory), disk_, archives_) : nullptr;
}

}  // namespace kel
