// Where the records of a file-level backup go, and where they come back from.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

#include "common/file_object.h"

/// A buffer. The record is the `used` bytes from `offset` on.
struct RawData {
  std::unique_ptr<std::byte[]> data;
  std::uint64_t used = 0, offset = 0, capacity = 0;
};

struct file_backup_raw_data_factory {
  virtual ~file_backup_raw_data_factory() = default;
  /// Null when there isn't enough memory.
  virtual std::unique_ptr<RawData> allocate(std::uint64_t size) = 0;
};

/// Takes records of one kind.
struct file_backup_stream : virtual file_object, file_backup_raw_data_factory {
  virtual void write(std::unique_ptr<RawData> record) = 0;
};

struct file_backup_writer : virtual file_object {
  /// The stream before it is gone by then.
  virtual std::unique_ptr<file_backup_stream> open(std::uint8_t recordKind) = 0;
};

struct file_backup_reader : virtual file_object {
  /// The next stream and its kind. Null without an error at the end.
  virtual std::unique_ptr<i_file> next(std::uint8_t& recordKind) = 0;
};

struct backup_callback {
  virtual ~backup_callback() = default;
  /// So many bytes are done.
  virtual void total(std::uint64_t /*bytes*/) {}
  virtual bool stop() { return false; }
};
