// The files of the running system.
#pragma once

#include <memory>

#include "platform/windows/windows_dir.h"

class HostPlace;
struct ReparseDataRequest;

/// A directory of the running system. Names take "/" and "\" alike, and are found without regard to case where there is
/// no exact match, also when something is created.
///
/// A directory opened at a mount point shows that volume alone: neither what is mounted inside it nor, through absolute
/// links, the system around it. While such a directory or a file of it lives, the volume can't be dismounted.
class winnt_dir : public windows_dir, public nocache_dir {
 public:
  /// The current directory.
  winnt_dir();
  ~winnt_dir() override;

  In openReadById(const file_identifier* id, bool shared = false) override;
  In openReadAt(iterator* entry, bool shared = false) override;
  In openRead(const char16_t* name, bool shared = false) override;
  Dir openDirAt(iterator* entry) override;
  Dir openDir(const char16_t* name) override;
  /// The owner lives as long as that directory, or anything that is opened from it.
  Dir openDirKeeping(const char16_t* name, std::shared_ptr<const void> owner);
  Dir openParentDir(const char16_t*& path) override;
  Iter findById(const file_identifier* id) override;
  Iter findByName(const char16_t* name) override;
  Iter list() override;
  Iter selfEntry() override;
  int relation(i_dir* other) override;
  int compareIds(const file_identifier* first, const file_identifier* second) override;
  void sizes(std::uint64_t& total, std::uint64_t& free, std::uint64_t& available) override;
  void label(char16_t* buffer, std::size_t capacity) override;
  char16_t separator() const override { return u'/'; }

  Both openReadWriteById(const file_identifier* id, bool shared = false) override;
  Both openReadWriteAt(iterator* entry, bool shared = false) override;
  Both openReadWrite(const char16_t* name, bool shared = false) override;
  Both create(const char16_t* name, bool shared = false) override;
  void removeFile(const char16_t* name) override;
  void rename(const char16_t* from, const char16_t* to) override;
  void makeDir(const char16_t* name) override;
  void removeDir(const char16_t* name) override;
  void createHardLink(const char16_t* name, const char16_t* existing) override;
  void createLink(const char16_t* name, const char16_t* target) override;
  void setMode(const char16_t* name, std::uint32_t mode) override;
  void setOwner(const char16_t* name, std::uint32_t uid, std::uint32_t gid) override;

  std::unique_ptr<rio_file> openUnbuffered(const char16_t* name, int disposition, bool shared = false) override;
  std::uint32_t alignment() override { return 4096; }
  void control(ControlRequest& request) override;

 private:
  explicit winnt_dir(const HostPlace& place);
  std::unique_ptr<rio_file> open(const char16_t* name, int flags, bool shared);
  void readReparseData(ReparseDataRequest& request);
  template <class Change>
  void change(const char16_t* name, Change change);

  std::unique_ptr<const HostPlace> place_;
};
using win32_dir = winnt_dir;
