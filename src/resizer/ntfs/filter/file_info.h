// An entry of a directory, as the callback of a filter sees it.
#pragma once

#include "platform/windows/directory.h"
#include "resizer/ntfs/ntfs_processor.h"
#include "resizer/ntfs/reading/index.h"

namespace resizer {

/// It reads the file's record only for what the entry doesn't tell. Its times are in seconds.
class NTFSProcessor::FileInfo : public BackupFileInfo {
 public:
  /// The twin is the entry of the short name, where that was at hand.
  FileInfo(const Ntfs::MasterFileTable& table, const Ntfs::NamedEntry& entry, const Ntfs::NamedEntry* twin,
           std::u16string path, std::uint32_t cookie);

  void next() override;
  std::unique_ptr<the_identifier> identifier() override { return nullptr; }
  const char16_t* name() override { return entry_.name.c_str(); }
  const char16_t* shortName() override;
  std::uint64_t size() override { return entry_.key.dataSize.value(); }
  std::uint64_t allocatedSize() override { return entry_.key.allocatedSize.value(); }
  std::uint32_t type() override;
  std::uint64_t modificationTime() override { return secondsOf(entry_.key.times.modification); }
  std::uint64_t creationTime() override { return secondsOf(entry_.key.times.creation); }
  std::uint64_t accessTime() override { return secondsOf(entry_.key.times.access); }
  std::uint32_t attributes() override;
  bool isHidden() override { return attributes() & FileAttribute::hidden; }
  std::uint32_t linkCount() override;
  std::uint64_t fileId() override { return entry_.file.value(); }
  std::uint64_t cookie() override { return cookie_; }
  const char16_t* fullPath() override { return path_.c_str(); }

 private:
  static std::uint64_t secondsOf(const Ntfs::u64& ticks) { return Ntfs::toMilliseconds(ticks.value()) / 1000; }
  /// Null when it can't be read.
  const Ntfs::FileRecord* record();
  void findShortName();

  const Ntfs::MasterFileTable& table_;
  const Ntfs::NamedEntry& entry_;
  const std::u16string path_;
  const std::uint32_t cookie_;
  std::optional<std::u16string> shortName_;  // once it is known; empty: there is none
  std::optional<Ntfs::FileRecord> record_;
};

}  // namespace resizer
