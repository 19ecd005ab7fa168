// Files whose bytes lie in memory: one that grows, and one that reads what somebody else owns.

#include <algorithm>
#include <cstring>
#include <vector>

#include "common/error_codes.h"
#include "common/file_object.h"

namespace {

using Common::ErrorRecord;
namespace ErrorCode = Common::ErrorCode;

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
      this->setFirstError(ErrorRecord::create(ErrorCode::filePosition));
      return position_;
    }
    return position_ = origin + static_cast<std::uint64_t>(distance);
  }
};

class GrowingFile final : public MemoryReader<rio_file> {
 public:
  void write(const void* buffer, std::size_t size, std::size_t& done) override {
    done = 0;
    if (hasError() || size == 0) return;
    if (position_ > bytes_.max_size() - size) return setFirstError(ErrorRecord::create(ErrorCode::filePosition));
    if (position_ + size > bytes_.size()) bytes_.resize(position_ + size);
    std::memcpy(bytes_.data() + position_, buffer, size);
    position_ += size;
    done = size;
  }
  void setSize(std::uint64_t size) override { bytes_.resize(size); }

 private:
  const std::byte* data() const override { return bytes_.data(); }
  std::uint64_t size() const override { return bytes_.size(); }

  std::vector<std::byte> bytes_;
};

class BufferFile final : public MemoryReader<ri_file> {
 public:
  BufferFile(const void* data, std::size_t size) : data_(static_cast<const std::byte*>(data)), size_(size) {}

 private:
  const std::byte* data() const override { return data_; }
  std::uint64_t size() const override { return size_; }

  const std::byte* data_;
  std::size_t size_;
};

}  // namespace

std::unique_ptr<rio_file> Common::MemoryFile::create() { return std::make_unique<GrowingFile>(); }

std::unique_ptr<ri_file> makeBufferFile(const void* data, std::size_t size) {
  return std::make_unique<BufferFile>(data, size);
}
