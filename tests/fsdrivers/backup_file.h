// A file-level backup kept in a file: each stream as its kind, its length in 64 bits, and its bytes.
#pragma once

#include <vector>

#include "platform/windows/backup_stream.h"

// Writing appends at the end of the file, while reading goes on from nextStream_, so neither
// disturbs the other's place. One stream has to be finished before the next is opened, or its
// later records would land behind the wrong header. The file must outlive this object and its
// streams.
class BackupFile : public file_backup_writer, public file_backup_reader {
 public:
  explicit BackupFile(rio_file& file) : file_(file) {}

  std::unique_ptr<file_backup_stream> open(std::uint8_t recordKind) override {
    file_.seekFromEnd(0);
    file_.writeAll(&recordKind, sizeof recordKind);
    return std::make_unique<Stream>(file_);
  }

  std::unique_ptr<i_file> next(std::uint8_t& recordKind) override {
    if (file_.seek(nextStream_) == file_.getSize()) return nullptr;
    std::uint64_t length = 0;
    file_.readAll(&recordKind, sizeof recordKind);
    file_.readAll(&length, sizeof length);
    bytes_.resize(length);
    file_.readAll(bytes_.data(), length);
    // Behind the bytes just read the next kind begins: a first stream of 5 bytes has its kind at
    // 0, its length at 1 to 8 and its bytes at 9 to 13, so this is 14.
    nextStream_ = file_.seekRelative(0);
    setError(file_.error());
    return hasError() ? nullptr : makeBufferFile(bytes_.data(), length);
  }

 private:
  class Stream : public file_backup_stream {
   public:
    // head_ is the place right behind the kind. Storing length 0 at once makes even a stream
    // without records complete.
    explicit Stream(rio_file& file) : file_(file), head_(file.seekRelative(0)) { storeLength(); }

    std::unique_ptr<RawData> allocate(std::uint64_t size) override {
      return std::make_unique<RawData>(RawData{std::make_unique<std::byte[]>(size), 0, 0, size});
    }
    void write(std::unique_ptr<RawData> record) override {
      // storeLength leaves the position behind the header, so each record has to seek the end
      // again.
      file_.seekFromEnd(0);
      file_.writeAll(record->data.get() + record->offset, record->used);
      length_ += record->used;
      storeLength();
    }

   private:
    void storeLength() {
      file_.seek(head_);
      file_.writeAll(&length_, sizeof length_);
      setError(file_.error());
    }

    rio_file& file_;
    const std::uint64_t head_;
    std::uint64_t length_ = 0;
  };

  rio_file& file_;
  std::uint64_t nextStream_ = 0;
  std::vector<std::byte> bytes_;
};
