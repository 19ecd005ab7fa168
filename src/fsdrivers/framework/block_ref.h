// A hold on sectors in a driver's cache.
#pragma once

#include <cstring>
#include <list>
#include <optional>
#include <vector>

#include "common/byte_view.h"
#include "fsdrivers/framework/errors.h"

class FileSystemDriver;

/// Changes reach the disk in this order, with a sync between the phases, so that a power cut leaves nothing that points
/// to what isn't there. Sectors that were changed for two phases go with the later one.
enum class WritePhase : std::uint8_t {
  data,        // contents of files, and new blocks that nothing on the disk points to yet. May be written at any time.
  allocation,  // bitmaps and tables that say what is taken
  copies,      // of records: while one is written, the other is whole
  records,     // inodes, file records
  names,       // directories and indexes
  removal,     // what is to go only after its replacement is there
};

/// Neighbouring sectors in the cache. Drivers see it through a BlockRef.
struct CachedRun {
  FileSystemDriver& driver;
  std::uint64_t first;
  std::uint32_t count;
  std::vector<std::byte> bytes;
  std::vector<std::byte> tail;
  std::uint32_t holders = 0;
  std::optional<WritePhase> dirty;
  std::list<CachedRun*>::iterator age;
};

/// The run stays in memory, at its address, while one of these holds it. None may outlive its driver.
class BlockRef {
 public:
  BlockRef() = default;
  explicit BlockRef(CachedRun& run) : run_(&run) { ++run.holders; }
  BlockRef(const BlockRef& other) : run_(other.run_) {
    if (run_) ++run_->holders;
  }
  BlockRef(BlockRef&& other) noexcept : run_(std::exchange(other.run_, nullptr)) {}
  BlockRef& operator=(BlockRef other) noexcept {
    std::swap(run_, other.run_);
    return *this;
  }
  ~BlockRef();

  explicit operator bool() const { return run_ != nullptr; }
  std::uint64_t first() const { return run_->first; }
  std::uint32_t count() const { return run_->count; }
  std::span<const std::byte> bytes() const { return run_->bytes; }
  Common::ByteView view() const { return Common::ByteView(bytes()); }
  /// GetBlockTailSize() bytes for the driver's notes on the run. Zeros when it is loaded, and never written.
  std::span<std::byte> tail() const { return run_->tail; }
  /// Nothing while it is as on the disk.
  std::optional<WritePhase> changedFor() const { return run_->dirty; }

  /// Throws FileCorrupt past the run's end, as store() does.
  template <class T>
  T load(std::uint64_t offset) const {
    const std::optional<T> value = view().at<T>(offset);
    if (!value) throw FileCorrupt();
    return *value;
  }

  /// The only way to bytes that can be changed: prepares the volume for writing and notes the run as changed. Ask again
  /// after every call that may allocate, for a full volume writes its cache back.
  std::span<std::byte> change(WritePhase phase) const;

  template <class T>
  void store(std::uint64_t offset, const T& value, WritePhase phase) const {
    static_assert(std::is_trivially_copyable_v<T>);
    if (offset > bytes().size() || bytes().size() - offset < sizeof(T)) throw FileCorrupt();
    std::memcpy(change(phase).data() + offset, &value, sizeof(T));
  }

 private:
  friend class FileSystemDriver;
  CachedRun* run_ = nullptr;
};
