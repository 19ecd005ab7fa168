// Page and hibernation files: a backup leaves them out, and a sleeping system forbids every change of the layout.
#pragma once

#include "resizer/ntfs/ntfs_processor.h"
#include "resizer/ntfs/reading/index.h"

namespace resizer {

/// References of files. One may stand in it more than once.
class NTFSProcessor::FileList {
 public:
  void Add(std::uint64_t reference) { references_.push_back(reference); }
  std::size_t size() const { return references_.size(); }
  std::uint64_t Get(std::size_t index) const;
  void Sort() { std::ranges::sort(references_); }
  /// Throws InvalidFileReference when it means an earlier file of that record.
  bool holds(const Ntfs::FileRecord& record) const;

 private:
  std::vector<std::uint64_t> references_;
};

/// Collects the files of the root directory that a system reaches by their sectors.
class NTFSProcessor::ExcludePagefilesTraverser : public Ntfs::IndexTraverser {
 public:
  ExcludePagefilesTraverser(const Ntfs::AttributeListReader& directory, FileList& list)
      : directory_(directory), list_(list) {}

  void OnEntry(std::uint64_t vcn, const Ntfs::IndexEntry& entry) override;

 private:
  const Ntfs::AttributeListReader& directory_;
  FileList& list_;
};

}  // namespace resizer
