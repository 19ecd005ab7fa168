// Builds a filter by asking about every file, depth first from the root.

#include "resizer/framework/filter_callback.h"
#include "resizer/framework/unmovable_files.h"
#include "resizer/ntfs/filter/file_info.h"

namespace resizer {

using namespace Ntfs;

class NTFSProcessor::FileFilterTraverser : public Ntfs::IndexTraverser {
 public:
  FileFilterTraverser(NTFSProcessor& volume, FilterCallback& callback, std::uint32_t cookie)
      : volume_(volume),
        table_(volume.LoadMft()),
        callback_(callback),
        cookie_(cookie),
        selected_(table_.recordCount()),
        walked_(table_.recordCount()) {
    selected_.SetRange(0, firstUserFile, true);
  }

  Bitmap walk();

  void OnEntry(std::uint64_t vcn, const IndexEntry& entry) override;
  void OnBatchEnd() override;

 private:
  struct DirectoryNode {
    FileReference reference;
    std::u16string path;
    FilterDecision decision;
    std::optional<std::size_t> parent;
  };

  FilterDecision decide(const NamedEntry& entry, const std::u16string& path) const;
  void select(std::uint64_t record);

  const NTFSProcessor& volume_;
  const MasterFileTable& table_;
  FilterCallback& callback_;
  const std::uint32_t cookie_;
  Bitmap selected_, walked_;
  /// The current one is the last. Below it wait its later siblings and its parent, and so on up to the root.
  std::vector<DirectoryNode> nodes_;
  std::vector<DirectoryNode> children_;
  std::vector<NamedEntry> batch_;
};

Bitmap NTFSProcessor::FileFilterTraverser::walk() {
  nodes_.push_back({table_.Load(RootDirectory).reference(), {}, FilterDecision::keepAndAsk, std::nullopt});
  while (!nodes_.empty()) {
    const std::uint64_t number = nodes_.back().reference.record;
    OpenFile directory(table_, number);
    directory.record.CheckReference(nodes_.back().reference);
    // One that lists its ancestor would never end.
    if (!directory.record.isDirectory() || walked_.test(number)) throw CorruptIndex();
    walked_.SetRange(number, number + 1, true);
    TraverseIndex(directory.reader, directoryIndex, *this);

    const bool isLeaf = children_.empty();
    std::move(children_.rbegin(), children_.rend(), std::back_inserter(nodes_));
    children_.clear();
    for (bool isDone = isLeaf; isDone;) {
      const std::optional<std::size_t> parent = nodes_.back().parent;
      nodes_.pop_back();
      isDone = parent && *parent + 1 == nodes_.size();
    }
  }
  return std::move(selected_);
}

void NTFSProcessor::FileFilterTraverser::OnEntry(std::uint64_t, const IndexEntry& entry) {
  if (entry.isLast()) return;
  if (batch_.emplace_back(entry, table_).key.parent.value() != nodes_.back().reference.value()) {
    throw InvalidFileReference();
  }
}

void NTFSProcessor::FileFilterTraverser::OnBatchEnd() {
  std::ranges::stable_sort(batch_, {}, [](const NamedEntry& entry) { return entry.file.record; });
  const auto disagree = [](const NamedEntry& one, const NamedEntry& other) {
    return one.file.record == other.file.record && one.file != other.file;
  };
  if (std::ranges::adjacent_find(batch_, disagree) != batch_.end()) throw InvalidFileReference();
  for (const NamedEntry& entry : batch_) {
    std::u16string path = nodes_.back().path + u'/' + entry.name;
    const FilterDecision decision = decide(entry, path);
    if (decision < FilterDecision::keep || decision > FilterDecision::keepIfNotEmpty) throw Canceled();
    if (decision == FilterDecision::leaveOut) continue;
    if (decision != FilterDecision::keepIfNotEmpty) select(entry.file.record);
    if (decision != FilterDecision::keep && entry.key.attributes.value() & FileFlag::directory) {
      children_.push_back({entry.file, std::move(path), decision, nodes_.size() - 1});
    }
  }
  batch_.clear();
}

FilterDecision NTFSProcessor::FileFilterTraverser::decide(const NamedEntry& entry, const std::u16string& path) const {
  const DirectoryNode& directory = nodes_.back();
  const std::uint64_t record = entry.file.record;
  if (entry.name == u".") return FilterDecision::leaveOut;
  if (record < firstUserFile) return FilterDecision::keepAll;
  // The entry of its long name stands for the file.
  if (entry.key.nameSpace == FileName::Dos || (volume_.filterActive_ && !volume_.filterRecords_.test(record)) ||
      (volume_.excludePagefiles_ && IsUnmovableSystemFileW(entry.name, !directory.parent))) {
    return FilterDecision::leaveOut;
  }
  if (directory.decision == FilterDecision::keepAll) return FilterDecision::keepAll;

  const NamedEntry* twin = nullptr;
  auto each = std::ranges::lower_bound(batch_, record, {}, [](const NamedEntry& other) { return other.file.record; });
  for (; !twin && each != batch_.end() && each->file.record == record; ++each) {
    if (each->key.nameSpace == FileName::Dos) twin = &*each;
  }
  FileInfo file(table_, entry, twin, path, cookie_);
  return callback_.decide(file);
}

/// With those directories above it that waited for something to be kept.
void NTFSProcessor::FileFilterTraverser::select(std::uint64_t record) {
  selected_.SetRange(record, record + 1, true);
  for (DirectoryNode* node = &nodes_.back(); node->decision == FilterDecision::keepIfNotEmpty;) {
    selected_.SetRange(node->reference.record, node->reference.record + 1, true);
    node->decision = FilterDecision::keepAndAsk;
    node = &nodes_[node->parent.value_or(0)];
  }
}

void NTFSProcessor::BuildFileFilter(FilterCallback& callback, std::uint32_t cookie, bool) {
  filterRecords_ = FileFilterTraverser(*this, callback, cookie).walk();
  useFilter(true);
}

void NTFSProcessor::SetFileFilter(Bitmap& files) {
  if (files.size() < firstUserFile) throw internalError("invalid file filter");
  filterRecords_ = files;
  useFilter(true);
}

void NTFSProcessor::TakeFileFilter(Bitmap& files) {
  std::swap(files, filterRecords_);
  useFilter(filterActive_ && filterRecords_.size() >= firstUserFile);
}

void NTFSProcessor::useFilter(bool isActive) {
  filterActive_ = isActive;
  // Without its system files a volume is none.
  if (isActive) filterRecords_.SetRange(0, firstUserFile, true);
  maps_.recordsToRemap.Resize(0);
}

}  // namespace resizer
