// A directory that passes everything on to another, so that a derived one changes only what it must.
#pragma once

#include <memory>

#include "platform/windows/directory.h"

/// It takes the other's error over after each operation that can fail.
class rio_dir_delegate : public rio_dir {
 public:
  explicit rio_dir_delegate(std::shared_ptr<rio_dir> inner) : inner_(std::move(inner)) {
    setError(inner_->takeError());
  }

  In openReadById(const file_identifier* id, bool shared) override { return Mirror(this)->openReadById(id, shared); }
  In openReadAt(iterator* entry, bool shared) override { return Mirror(this)->openReadAt(entry, shared); }
  In openRead(const char16_t* name, bool shared) override { return Mirror(this)->openRead(name, shared); }
  Dir openDirById(const file_identifier* id) override { return Mirror(this)->openDirById(id); }
  Dir openDirAt(iterator* entry) override { return Mirror(this)->openDirAt(entry); }
  Dir openDir(const char16_t* name) override { return Mirror(this)->openDir(name); }
  Dir openParentDir(const char16_t*& path) override { return Mirror(this)->openParentDir(path); }
  Dir openTempDir() override { return Mirror(this)->openTempDir(); }

  Iter findById(const file_identifier* id) override { return Mirror(this)->findById(id); }
  Iter findByName(const char16_t* name) override { return Mirror(this)->findByName(name); }
  Iter list() override { return Mirror(this)->list(); }
  Iter selfEntry() override { return Mirror(this)->selfEntry(); }

  const char16_t* path() override { return Mirror(this)->path(); }
  int relation(i_dir* other) override { return Mirror(this)->relation(innermost(other)); }
  int compareIds(const file_identifier* first, const file_identifier* second) override {
    return Mirror(this)->compareIds(first, second);
  }
  std::uint32_t driveType() override { return Mirror(this)->driveType(); }
  void sizes(std::uint64_t& total, std::uint64_t& free, std::uint64_t& available) override {
    Mirror(this)->sizes(total, free, available);
  }
  void label(char16_t* buffer, std::size_t capacity) override { Mirror(this)->label(buffer, capacity); }
  bool isSeparator(char16_t unit) const override { return inner_->isSeparator(unit); }
  char16_t separator() const override { return inner_->separator(); }

  Out openWriteById(const file_identifier* id, bool shared) override { return Mirror(this)->openWriteById(id, shared); }
  Out openWriteAt(iterator* entry, bool shared) override { return Mirror(this)->openWriteAt(entry, shared); }
  Out openWrite(const char16_t* name, bool shared) override { return Mirror(this)->openWrite(name, shared); }
  Both openReadWriteById(const file_identifier* id, bool shared) override {
    return Mirror(this)->openReadWriteById(id, shared);
  }
  Both openReadWriteAt(iterator* entry, bool shared) override { return Mirror(this)->openReadWriteAt(entry, shared); }
  Both openReadWrite(const char16_t* name, bool shared) override { return Mirror(this)->openReadWrite(name, shared); }
  Both create(const char16_t* name, bool shared) override { return Mirror(this)->create(name, shared); }

  void removeFile(const char16_t* name) override { Mirror(this)->removeFile(name); }
  void rename(const char16_t* from, const char16_t* to) override { Mirror(this)->rename(from, to); }
  void makeDir(const char16_t* name) override { Mirror(this)->makeDir(name); }
  void removeDir(const char16_t* name) override { Mirror(this)->removeDir(name); }
  void createHardLink(const char16_t* name, const char16_t* existing) override {
    Mirror(this)->createHardLink(name, existing);
  }
  void createLink(const char16_t* name, const char16_t* target) override { Mirror(this)->createLink(name, target); }
  void setSecurity(const char16_t* name, std::span<const std::byte> descriptor) override {
    Mirror(this)->setSecurity(name, descriptor);
  }
  void setAttributes(const char16_t* name, std::uint32_t attributes) override {
    Mirror(this)->setAttributes(name, attributes);
  }
  void setMode(const char16_t* name, std::uint32_t mode) override { Mirror(this)->setMode(name, mode); }
  void setOwner(const char16_t* name, std::uint32_t uid, std::uint32_t gid) override {
    Mirror(this)->setOwner(name, uid, gid);
  }
  void makeNode(const char16_t* name, std::uint32_t kind, std::uint32_t mode, std::uint32_t major,
                std::uint32_t minor) override {
    Mirror(this)->makeNode(name, kind, mode, major, minor);
  }

  void control(ControlRequest& request) override { Mirror(this)->control(request); }

 protected:
  rio_dir& inner() { return *inner_; }

 private:
  /// Leads to the inner directory for one call, and takes its error over when that has returned.
  class Mirror {
   public:
    explicit Mirror(rio_dir_delegate* outer) : outer_(*outer) {}
    ~Mirror() { outer_.setError(outer_.inner_->takeError()); }
    rio_dir* operator->() const { return outer_.inner_.get(); }

   private:
    rio_dir_delegate& outer_;
  };

  /// A directory knows only others of its own kind.
  static i_dir* innermost(i_dir* directory) {
    auto* delegate = dynamic_cast<rio_dir_delegate*>(directory);
    return delegate ? innermost(delegate->inner_.get()) : directory;
  }

  const std::shared_ptr<rio_dir> inner_;
};
