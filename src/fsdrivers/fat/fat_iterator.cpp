#include "fsdrivers/fat/fat_iterator.h"

#include "common/rounding.h"
#include "resizer/fat/dos_time.h"

using namespace resizer::Fat;
using Iterator = FATDriver::FATIterator;

std::uint32_t Iterator::indexIn(const FATDirectory& directory) const {
  if (&directory != directory_.get()) throw FileWrongKind();
  return index_;
}

bool Iterator::Next() {
  const std::optional<std::uint32_t> next = directory_->NextVisible(index_ + 1);
  if (next) index_ = *next;
  return next.has_value();
}

the_identifier Iterator::GetIdentifier() {
  return the_identifier(entry().isDirectory() ? GetName().c_str() : nullptr, entry().name.data(), entry().name.size());
}

Common::WString Iterator::GetName() {
  const Common::WString name = directory_->LongNameOf(index_);
  return name.empty() ? ShortNameText(entry()) : name;
}

Common::WString Iterator::GetShortName() {
  return directory_->LongNameOf(index_).empty() ? Common::WString() : ShortNameText(entry());
}

std::uint64_t Iterator::GetAllocatedSize() {
  const std::uint64_t clusterBytes = directory_->driver().geometry().clusterBytes();
  if (!entry().isDirectory()) return Common::roundUp(GetSize(), clusterBytes);
  Chain chain(directory_->driver(), directory_->clusterOf(entry()));
  if (chain.reaches(Slots::mostClusters(directory_->driver()) + 1)) throw FileCorrupt();
  return chain.knownLength() * clusterBytes;
}

std::uint64_t Iterator::GetModificationTime() {
  return fromDosDateTime({entry().writeDate.value(), entry().writeTime.value()});
}

std::uint64_t Iterator::GetCreationTime() {
  return fromDosDateTime({entry().creationDate.value(), entry().creationTime.value(), entry().creationHundredths});
}

std::uint64_t Iterator::GetAccessTime() { return fromDosDateTime({entry().accessDate.value()}); }

std::uint64_t Iterator::GetDataLocation() {
  const resizer::Fat::Geometry& volume = directory_->driver().geometry();
  const std::uint32_t cluster = directory_->clusterOf(entry());
  return volume.isCluster(cluster) ? volume.sectorOf(cluster) : 0;
}
