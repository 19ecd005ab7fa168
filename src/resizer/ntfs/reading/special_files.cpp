#include "resizer/ntfs/reading/special_files.h"

#include "resizer/framework/unmovable_files.h"
#include "resizer/ntfs/records/attribute_image.h"
#include "resizer/ntfs/restart_page.h"

namespace resizer {

using namespace Ntfs;

std::uint64_t NTFSProcessor::FileList::Get(std::size_t index) const {
  if (index >= references_.size()) throw internalError("invalid index");
  return references_[index];
}

bool NTFSProcessor::FileList::holds(const FileRecord& record) const {
  const auto found = std::ranges::find(references_, record.RecordNumber(),
                                       [](std::uint64_t each) { return FileReference(each).record; });
  if (found != references_.end()) record.CheckReference(FileReference(*found));
  return found != references_.end();
}

void NTFSProcessor::ExcludePagefilesTraverser::OnEntry(std::uint64_t, const IndexEntry& entry) {
  if (entry.isLast()) return;
  const NamedEntry named(entry, directory_.table());
  directory_.base().CheckReference(FileReference(named.key.parent.value()));
  if (IsUnmovableSystemFileW(named.name, true)) list_.Add(named.file.value());
}

NTFSProcessor::FileList NTFSProcessor::BuildExcludedFileList() {
  FileList list;
  if (excludePagefiles_) {
    OpenFile root(*table_, RootDirectory);
    ExcludePagefilesTraverser traverser(root.reader, list);
    TraverseIndex(root.reader, directoryIndex, traverser);
  }
  if (excludedFile_) list.Add(excludedFile_);
  list.Sort();
  return list;
}

/// Their space still counts, and a resize still carries them.
void NTFSProcessor::leaveOutExcludedFiles() {
  const FileList list = BuildExcludedFileList();
  for (std::size_t i = 0; i < list.size(); ++i) {
    const FileReference reference(list.Get(i));
    OpenFile file(*table_, reference.record);
    file.record.CheckReference(reference);
    for (const AttributeImage& data : loadAttributes(file.reader)) {
      if (!data.isUnnamed(AttributeType::Data) || data.flags) continue;
      std::ranges::copy_if(data.runs, std::back_inserter(leftOut_), [](const Run& run) { return !run.isHole(); });
    }
  }
}

namespace {

struct HibernationFinder : IndexTraverser {
  explicit HibernationFinder(const MasterFileTable& of) : table(of) {}

  void OnEntry(std::uint64_t, const IndexEntry& entry) override {
    if (entry.isLast()) return;
    const NamedEntry named(entry, table);
    if (AttrNameEquals(named.name, hibernationFile)) found.push_back(named.file);
  }

  const MasterFileTable& table;
  std::vector<FileReference> found;
};

bool holdsSleepingSystem(const MasterFileTable& table, const FileReference& reference) {
  OpenFile file(table, reference.record);
  const Attribute* data = file.reader.FindAttr(AttributeType::Data);
  if (!data || data->valueSize == 0) return false;
  if (data->isResident) return IsHibernated(data->content);
  Run first;
  if (!RunlistReader(data->content, table.geometry().clusterCount).Next(first) || first.isHole()) return false;
  StoredRunlist runs;
  runs.Add(first);
  Bytes start(table.geometry().sectorSize);
  table.readValue(runs, 0, start);
  return IsHibernated(Common::ByteView(start));
}

}  // namespace

bool NTFSProcessor::isUnfinished() {
  const MasterFileTable& table = LoadMft();
  OpenFile log(table, JournalFile);
  StoredRunlist runs;
  const std::uint64_t size = LoadRunlist(log.reader, AttributeType::Data, {}, fail<CorruptRunList>, runs);
  const auto read = [&](std::uint64_t place, std::span<std::byte> bytes) { table.readValue(runs, place, bytes); };
  if (!IsLogClean({size, read})) return true;

  OpenFile root(table, RootDirectory);
  HibernationFinder finder(table);
  TraverseIndex(root.reader, directoryIndex, finder);
  return std::ranges::any_of(finder.found, [&](const FileReference& file) { return holdsSleepingSystem(table, file); });
}

}  // namespace resizer
