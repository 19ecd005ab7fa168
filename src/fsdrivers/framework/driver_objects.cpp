#include "fsdrivers/framework/driver_objects.h"

#include "fsdrivers/framework/backup_object.h"

using Backup = std::unique_ptr<FileSystemDriver::BackupObject>;
using Restore = std::unique_ptr<FileSystemDriver::RestoreObject>;
using File = FileSystemDriver::FileObject;
using Directory = FileSystemDriver::DirectoryObject;

void File::Control(ControlRequest& request) {
  if (auto* map = requestAs<AllocationMapRequest>(request)) {
    map->allocated = GetAllocationMap(map->range.offset, map->range.length);
  } else if (auto* times = requestAs<FileTimesRequest>(request)) {
    SetTimes(times->times);
  } else {
    throw FileNotSupported();
  }
}

std::vector<FileRange> File::GetAllocationMap(std::uint64_t, std::uint64_t) { throw FileNotSupported(); }
Backup File::CreateBackupObject(std::uint32_t) { throw FileNotSupported(); }
Restore File::CreateRestoreObject(std::uint32_t) { throw FileNotSupported(); }

void Directory::CreateHardLink(Name, DirectoryObject&, Name) { throw FileNotSupported(); }
void Directory::CreateSymbolicLink(Name, const Common::WString&) { throw FileNotSupported(); }
void Directory::CreateSpecialFile(Name, std::uint32_t, std::uint32_t, std::uint32_t, std::uint32_t) {
  throw FileNotSupported();
}
void Directory::SetEntrySecurity(Name, std::span<const std::byte>) { throw FileNotSupported(); }
void Directory::SetAttributes(Name, std::uint32_t) { throw FileNotSupported(); }
void Directory::SetPosixMode(Name, std::uint32_t) { throw FileNotSupported(); }
void Directory::SetOwner(Name, std::uint32_t, std::uint32_t) { throw FileNotSupported(); }
void Directory::ReplaceContents(Name, Name) { throw FileNotSupported(); }
void Directory::SetEntryTimes(Name, const FileTimes&) { throw FileNotSupported(); }
void Directory::SetShortName(Name, Name) { throw FileNotSupported(); }
Backup Directory::CreateBackupObject(IteratorObject*, std::uint32_t) { throw FileNotSupported(); }
Restore Directory::CreateRestoreObject(std::uint32_t) { throw FileNotSupported(); }
