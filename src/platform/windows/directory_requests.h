// Requests that directories and their iterators answer through file_object::control.
#pragma once

#include <vector>

#include "platform/windows/backup_stream.h"
#include "platform/windows/directory.h"

/// The first sector of an entry's data, from the volume's start; 0 when it has none.
struct DataLocationRequest : RequestNamed<controlCode("GPHL")> {
  i_dir::iterator* entry = nullptr;  // of the same volume
  std::uint64_t sector = 0;
};

/// Asks an iterator for its entry's security descriptor; empty when it has none.
struct GetSecurityRequest : RequestNamed<controlCode("GRSQ")> {
  std::vector<std::byte> descriptor;
};

struct SetSecurityRequest : RequestNamed<controlCode("SRSQ")> {
  Common::WString name;
  std::span<const std::byte> descriptor;
};

struct EntryTimesRequest : RequestNamed<controlCode("STME")> {
  Common::WString name;
  FileTimes times;
};

struct ShortNameRequest : RequestNamed<controlCode("SSFN")> {
  Common::WString name, shortName;
};

/// Makes files the first entries of a FAT volume's root, where the boot sectors of DOS look for them.
struct FirstFilesRequest : RequestNamed<controlCode("MKFF")> {
  Common::WString first;
  Common::WString second;  // may be empty
};

/// Whether the files that make up an NTFS volume itself are hidden.
struct SystemFilesRequest : RequestNamed<controlCode("SYPR")> {
  bool set = false;  // else it only asks
  bool areProtected = true;
};

struct BackupRequest : RequestNamed<controlCode("BKUP")> {
  file_backup_writer* writer = nullptr;
  backup_callback* progress = nullptr;  // may be null
  std::uint32_t flags = 0;
  const file_identifier* entry = nullptr;  // null: the directory itself
};

struct RestoreRequest : RequestNamed<controlCode("RSTR")> {
  file_backup_reader* reader = nullptr;
  backup_callback* progress = nullptr;  // may be null
  std::uint32_t flags = 0;
  Common::WString name;
};

/// The directory's other face. It lives as long as the directory.
struct UnbufferedDirRequest : RequestNamed<controlCode("NCDR")> {
  nocache_dir* directory = nullptr;
};

/// Opens a file of the running system in order to back it up.
struct OpenForBackupRequest : RequestNamed<controlCode("OFBS")> {
  Common::WString path;
  bool shared = false;
  std::unique_ptr<ri_file> file;
};

/// The reparse data of an entry of a mounted NTFS volume.
struct ReparseDataRequest : RequestNamed<controlCode("REPP")> {
  Common::WString name;
  std::span<std::byte> buffer;
  std::uint32_t length = 0;
};
