// Files whose bytes lie in memory: one that grows, and one that reads what somebody else owns.

#include <cstring>
#include <vector>

#include "common/buf_ifile.h"
#include "common/error_codes.h"
#include "common/file_object.h"

namespace {

using Common::ErrorRecord;
namespace ErrorCode = Common::ErrorCode;

// Keeps a file's bytes in a vector that grows as they are written. Writing starts at position_ and
// moves it on, while data() and size() show the current bytes to the base class. They are asked
// for anew because a resize can move the bytes.
class GrowingFile final : public MemoryReader<rio_file> {
 public:
  void write(const void* buffer, std::size_t size, std::size_t& done) override {
    done = 0;
    if (hasError() || size == 0) return;
    // Subtracts because position_ + size could wrap around.
    if (position_ > bytes_.max_size() - size) return setFirstError(ErrorRecord::create(ErrorCode::filePosition));
    // A gap is filled with zeros: 4 bytes, then 2 written at position 10, make 12.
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

}  // namespace

std::unique_ptr<rio_file> Common::MemoryFile::create() { return std::make_unique<GrowingFile>(); }

std::unique_ptr<ri_file> makeBufferFile(const void* data, std::size_t size) {
  return std::make_unique<buf_ifile<char>>(static_cast<const char*>(data), size);
}
