/*
 * Opens a volume by recognition and answers from it, keeping each answer. What runEntry returns is
 * ignored: without a volume the answers stay empty.
 */
#include "resizer/file_finder.h"

#include <tuple>
#include <utility>

#include "resizer/framework/entry.h"
#include "resizer/recognition.h"

namespace resizer {

FileFinder::FileFinder(const GenericPartitionInfo& partition) {
  GenericPartitionInfo source = partition, found;
  source.candidates = 0;
  std::ignore = runEntry([&] { volume_ = RecogniseFileSystem(source, found, Unreadable::isZeros); });
}

FileFinder::~FileFinder() = default;

std::optional<FilePlace> FileFinder::findAt(std::uint64_t sector) {
  // Empty answers are kept too, so a sector is looked up once at most.
  const auto known = known_.try_emplace(sector);
  std::optional<FilePlace>& place = known.first->second;
  if (known.second && volume_) std::ignore = runEntry([&] { place = volume_->FindFileAt(sector); });
  return place;
}

std::optional<std::uint64_t> FileFinder::findLastWrite() {
  // Set before the read, so that a failed one isn't repeated.
  if (volume_ && !std::exchange(askedForLastWrite_, true)) {
    std::ignore = runEntry([&] { lastWrite_ = volume_->FindLastWrite(); });
  }
  return lastWrite_;
}

}  // namespace resizer
