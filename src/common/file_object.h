// The files of the whole program, whatever holds them: the running system, a volume on a disk, memory.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

#include "common/control_requests.h"
#include "common/error.h"

/// Keeps its first failure; after it, nothing more is read or written.
class file_object {
 public:
  virtual ~file_object();
  /// By default an unknown request records 0x4000E, unless an error is recorded already.
  virtual void control(ControlRequest& request);
  bool hasError() const { return error_.failed(); }
  const Common::Error& error() const { return error_; }
  /// Leaves no error behind.
  Common::Error takeError();

 protected:
  void setError(Common::Error error) { error_ = std::move(error); }
  void setFirstError(Common::Error error) {
    if (error_.ok()) error_ = std::move(error);
  }

 private:
  Common::Error error_;
};

class sized_file : public virtual file_object {
 public:
  virtual void rewind();
  virtual std::uint64_t getSize();
};

class raccess_file : public virtual sized_file {
 public:
  virtual std::uint64_t seek(std::uint64_t position) = 0;
  virtual std::uint64_t seekRelative(std::int64_t distance) = 0;
  virtual std::uint64_t seekFromEnd(std::int64_t distance) = 0;
  virtual void unlockRange(std::uint64_t first, std::uint64_t count);
  void rewind() override;
  /// Seeks to the end and back.
  std::uint64_t getSize() override;
};

class i_file : public virtual file_object {
 public:
  virtual void read(void* buffer, std::size_t size, std::size_t& done) = 0;
  /// Fewer bytes than asked for are the error 0x40002.
  void readAll(void* buffer, std::size_t size);
};

class o_file : public virtual file_object {
 public:
  virtual void write(const void* buffer, std::size_t size, std::size_t& done) = 0;
  virtual void flush();
  /// Fewer bytes than asked for are the error 0x40004.
  void writeAll(const void* buffer, std::size_t size);
};

class si_file : public i_file, public virtual sized_file {};

class ri_file : public si_file, public virtual raccess_file {
 public:
  virtual void lockRangeShared(std::uint64_t first, std::uint64_t count, bool wait);
};

class ro_file : public o_file, public virtual raccess_file {
 public:
  virtual void setSize(std::uint64_t size) = 0;
  virtual void lockRangeExclusive(std::uint64_t first, std::uint64_t count, bool wait);
};

class rio_file : public ri_file, public ro_file {};

namespace Common {

/// A file that lives in memory.
class MemoryFile {
 public:
  static std::unique_ptr<rio_file> create();
};

}  // namespace Common

/// Reads a range of memory that somebody else owns.
std::unique_ptr<ri_file> makeBufferFile(const void* data, std::size_t size);
