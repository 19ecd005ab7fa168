// A stretch of a file that holds other contents, as they are or in packed chunks: a WOF stream, a resource of a WIM.
#pragma once

#include <optional>
#include <vector>

#include "common/file_object.h"
#include "fsdrivers/ntfs/wof/xpress.h"

/// All of the buffer from that position. A failure is the answer, and the file doesn't keep it.
[[nodiscard]] Common::Error readExact(ri_file& file, std::uint64_t position, std::span<std::byte> buffer);

namespace ntfs {

/// A packed resource begins with a table of where each chunk but the first lies. Each read replaces the error of the
/// one before.
class ResourceReader final : public ri_file {
 public:
  struct Place {
    std::uint64_t size, storedSize, offset;
  };

  /// Without a decompressor the resource is stored as it is. Leaves the reader alone when it fails.
  [[nodiscard]] static Common::Error Create(const Place& place, std::unique_ptr<WofDecompressor> decompressor,
                                            std::shared_ptr<ri_file> container, std::unique_ptr<ri_file>& reader);
  ResourceReader(const Place& place, std::unique_ptr<WofDecompressor> decompressor, std::shared_ptr<ri_file> container)
      : place_(place), decompressor_(std::move(decompressor)), container_(std::move(container)) {}

  void read(void* buffer, std::size_t size, std::size_t& done) override;
  std::uint64_t seek(std::uint64_t position) override { return position_ = position; }
  std::uint64_t seekRelative(std::int64_t distance) override { return position_ += distance; }
  std::uint64_t seekFromEnd(std::int64_t distance) override { return position_ = place_.size + distance; }

 private:
  void LoadChunkTable();
  void readStored(std::uint64_t position, std::span<std::byte> buffer);
  std::uint64_t startOfChunk(std::uint64_t index) const;
  void ReadChunk(std::uint64_t index, std::span<std::byte> chunk);
  /// Answers how much of the buffer the chunk at that position has filled.
  std::size_t ReadChunkPart(std::uint64_t position, std::span<std::byte> buffer);
  void ReadAt(std::span<std::byte> buffer, std::size_t& done);

  const Place place_;
  const std::unique_ptr<WofDecompressor> decompressor_;
  const std::shared_ptr<ri_file> container_;
  std::uint64_t position_ = 0;
  std::vector<std::byte> table_;

  // Small reads come back to the same chunk.
  std::vector<std::byte> lastChunk_;
  std::optional<std::uint64_t> lastIndex_;
};

}  // namespace ntfs
