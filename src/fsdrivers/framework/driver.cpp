#include "fsdrivers/framework/block_cache.h"
#include "fsdrivers/framework/iterator_reference.h"
#include "platform/windows/directory_requests.h"

FileSystemDriver::FileSystemDriver(const VolumeSource& source)
    : volume_(source.device, source.firstSector, source.length),
      cache_(std::make_unique<FileSystemCache>(*this, source.cacheKey)) {
  if (GetBlockSize() == 0) throw FileNotSupported();
}

FileSystemDriver::~FileSystemDriver() = default;

void FileSystemDriver::Control(ControlRequest& request) {
  if (auto* name = requestAs<FileSystemNameRequest>(request)) {
    name->name = Common::wideDup(GetFileSystemName());
  } else if (auto* holder = requestAs<HolderRequest>(request)) {
    holder->holderId = mount_.partitionId;
  } else if (requestAs<WriteBackRequest>(request)) {
    Flush();
  } else if (auto* location = requestAs<DataLocationRequest>(request)) {
    const std::uint64_t sector = IteratorReference::objectOf(location->entry, *this).GetDataLocation();
    location->sector = sector != 0 && mount_.translateSector ? mount_.translateSector(sector) : sector;
  } else {
    throw FileNotSupported();
  }
}

Common::Error FileSystemDriver::TryFlush() {
  return Run([this] { Flush(); });
}

Common::Error FileSystemDriver::Retire() {
  const Common::ScopedLock lock(operationLock_);
  if (isRetired_) return {};
  const Common::Error error = TryFlush();
  isRetired_ = true;
  DestroyDirectories();
  cache_->CloseToOthers();
  cache_->Discard(0, GetBlockCount());
  overlay_.reset();
  volume_.close();
  mount_ = {};
  return error;
}

int FileSystemDriverPosix::CompareIdentifiers(const the_identifier& first, const the_identifier& second) const {
  return Common::WStringView(first.name()).compare(second.name());
}
