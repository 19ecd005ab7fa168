#include "resizer/file_finder.h"

#include <tuple>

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
  const auto [known, isNew] = known_.try_emplace(sector);
  if (isNew && volume_) std::ignore = runEntry([&] { known->second = volume_->FindFileAt(sector); });
  return known->second;
}

}  // namespace resizer
