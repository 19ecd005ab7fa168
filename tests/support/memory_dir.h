// A volume in memory: directories and files with Windows paths, found without regard to case.
#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "common/error_codes.h"
#include "platform/windows/windows_dir.h"

class MemoryDir : public windows_dir {
 public:
  struct Entry {
    Common::WString name;
    bool isDirectory = false;
    std::uint32_t attributes = 0;
    std::vector<std::byte> bytes;
    Common::WString linkTarget;  // of a link, which is never followed
  };
  /// Shared by all directories and files of the volume.
  struct Volume {
    std::map<Common::WString, std::shared_ptr<Entry>> entries;  // by full path in upper case
    /// The write after so many good ones fails, and all that follow: the power is gone.
    std::uint64_t writesLeft = ~std::uint64_t{0};
    std::uint64_t writes = 0;
    bool isReadOnly = false;
    std::uint32_t endOfListing = Common::ErrorCode::fileEnd;  // another one: the rest can't be read
  };

  /// An empty volume, seen from its root.
  explicit MemoryDir(Common::WString root = u"C:\\");

  /// Makes the file with the directories above it. The path is UTF-8.
  void put(std::string_view path, std::string_view contents);
  std::string contents(std::string_view path) const;
  bool exists(std::string_view path) const { return entry(path) != nullptr; }
  std::shared_ptr<Entry> entry(std::string_view path) const;
  Volume& volume() { return *volume_; }

  In openReadById(const file_identifier* id, bool shared = false) override { return openReadWriteById(id, shared); }
  In openReadAt(iterator* entry, bool shared = false) override { return openReadWriteAt(entry, shared); }
  In openRead(const char16_t* name, bool shared = false) override { return openReadWrite(name, shared); }
  Dir openDirAt(iterator* entry) override;
  Dir openDir(const char16_t* name) override;
  Iter findById(const file_identifier* id) override;
  Iter findByName(const char16_t* name) override;
  Iter list() override;
  Iter selfEntry() override;
  int relation(i_dir* other) override;
  int compareIds(const file_identifier* first, const file_identifier* second) override;
  void sizes(std::uint64_t& total, std::uint64_t& free, std::uint64_t& available) override;
  void label(char16_t* buffer, std::size_t capacity) override;

  Both openReadWriteById(const file_identifier* id, bool shared = false) override;
  Both openReadWriteAt(iterator* entry, bool shared = false) override;
  Both openReadWrite(const char16_t* name, bool shared = false) override;
  Both create(const char16_t* name, bool shared = false) override;
  void removeFile(const char16_t* name) override;
  void rename(const char16_t* from, const char16_t* to) override;
  void makeDir(const char16_t* name) override;
  void removeDir(const char16_t* name) override;
  void createLink(const char16_t* name, const char16_t* target) override;
  void setAttributes(const char16_t* name, std::uint32_t attributes) override;
  void control(ControlRequest& request) override;

 private:
  MemoryDir(Common::WString path, std::shared_ptr<Volume> volume);
  std::shared_ptr<Entry> find(const char16_t* name, Common::WString* key = nullptr);
  std::shared_ptr<Entry> add(const char16_t* name, bool isDirectory);

  std::shared_ptr<Volume> volume_;
};
