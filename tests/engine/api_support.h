// The engine as the recovery wizard drives it, over disk images or devices.
#pragma once

#include <string>
#include <vector>

#include "engine/lu_api.h"
#include "support/disk_image.h"

struct FreeArea {
  std::uint64_t disk, first, count;
};

struct Find {
  std::uint64_t disk, start, length, fileSystem;
  bool isPrimary;

  bool operator==(const Find&) const = default;
};
std::ostream& operator<<(std::ostream& out, const Find& find);

/// The engine with its computer open. The disks and faults are those of SALVADEX_DISKS and SALVADEX_FAULTS.
class Recovery {
 public:
  explicit Recovery(const std::string& disks, const std::string& faults = {}, std::uint32_t startFlags = 0);
  ~Recovery();
  Recovery(const Recovery&) = delete;
  Recovery& operator=(const Recovery&) = delete;

  // Of one computer; 0: the local one.
  static std::vector<FreeArea> freeAreas(std::uint64_t computer = 0);
  /// Every file system that begins in a free area.
  static std::vector<Find> search(std::uint64_t computer = 0);

  /// What queueing the find left as the last error.
  static Common::Error queue(const Find& find);
  static Common::Error takeBack();
  /// Why the find can't be queued besides what is queued already.
  static Common::Error test(const Find& find);

  /// "135 sda1 2048 40960" for each operation of the summary: kind, name, first sector and count.
  static std::vector<std::string> summary();
  /// As the user confirms it: what is queued is prepared, and carried out.
  static Common::Error commit(lu_api_boot_restore* observer = nullptr);
};

Common::Error lastError();
