// A file that reads memory which somebody else owns.
#pragma once

#include <algorithm>
#include <cstring>

#include "common/error_codes.h"
#include "common/file_object.h"

/// Reading and moving about in size() bytes at data().
template <class Base>
class MemoryReader : public Base {
 public:
  void read(void* buffer, std::size_t size, std::size_t& done) override {
    done = 0;
    if (this->hasError() || position_ >= this->size()) return;
    done = std::min<std::size_t>(size, this->size() - position_);
    std::memcpy(buffer, this->data() + position_, done);
    position_ += done;
  }

  std::uint64_t seek(std::uint64_t position) override { return position_ = position; }
  std::uint64_t seekRelative(std::int64_t distance) override { return seekFrom(position_, distance); }
  std::uint64_t seekFromEnd(std::int64_t distance) override { return seekFrom(this->size(), distance); }

 protected:
  virtual const std::byte* data() const = 0;
  virtual std::uint64_t size() const = 0;

  std::uint64_t position_ = 0;

 private:
  std::uint64_t seekFrom(std::uint64_t origin, std::int64_t distance) {
    if (distance < 0 && origin < -static_cast<std::uint64_t>(distance)) {
      this->setFirstError(Common::ErrorRecord::create(Common::ErrorCode::filePosition));
      return position_;
    }
    return position_ = origin + static_cast<std::uint64_t>(distance);
  }
};

template <class T>
class buf_ifile final : public MemoryReader<ri_file> {
 public:
  buf_ifile(const T* first, std::size_t count) : first_(first), count_(count) {}

 private:
  const std::byte* data() const override { return reinterpret_cast<const std::byte*>(first_); }
  std::uint64_t size() const override { return count_ * sizeof(T); }

  const T* first_;
  std::size_t count_;
};
