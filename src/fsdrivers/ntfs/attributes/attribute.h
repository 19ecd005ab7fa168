// Everything that a file has is the value of an attribute. An Attribute reads and changes one, wherever it lies.
#pragma once

#include "fsdrivers/ntfs/attributes/run_list.h"
#include "resizer/ntfs/file_record.h"

namespace ntfs {

class BaseFileRecord;
class NTFSDriver;
using AttributeFlag = disk::Attribute::Flag;

/// What a file's records say of one attribute, all its pieces taken together. Only a RecordEditor changes it.
struct StoredAttribute {
  AttributeType type = AttributeType::None;
  Common::WString name;
  std::uint16_t flags = 0;
  bool isResident = true;
  // In the record
  bool isIndexed = false;
  Bytes value;
  // In clusters. From the initialised size on the value reads as zeros, whatever they hold.
  RunList runs;
  std::uint8_t compressionUnit = 0;
  std::uint64_t dataSize = 0, initialisedSize = 0;
};
using StoredPtr = std::shared_ptr<StoredAttribute>;

/// A hold on an attribute, and on its file's record. What it changes is in the cache when it returns, or undone.
class Attribute {
 public:
  /// The first sector of what reads as zeros.
  static constexpr std::uint64_t noSector = disk::Run::hole;

  static AttributeRef Create(BaseFileRecord& record, std::shared_ptr<const StoredAttribute> stored);
  Attribute(BaseFileRecord& record, std::shared_ptr<const StoredAttribute> stored);
  Attribute(const Attribute&) = delete;
  Attribute& operator=(const Attribute&) = delete;
  virtual ~Attribute();

  const StoredAttribute& GetHeader() const { return *stored_; }
  std::uint64_t GetSize() const { return stored_->isResident ? stored_->value.size() : stored_->dataSize; }
  std::uint64_t GetAllocatedSize() const;
  std::uint32_t GetBlockSize() const;
  std::uint32_t GetClusterSize() const;
  /// 0 when it has no cluster.
  std::uint64_t GetFirstSector() const;
  virtual SectorRun MapPosition(std::uint64_t offset) const = 0;
  virtual std::vector<FileRange> GetAllocatedRanges(std::uint64_t offset, std::uint64_t length) const;

  // These answer how far they got: the value's end cuts a read short, a full volume a write or a growth.
  virtual std::size_t Read(std::uint64_t offset, std::span<std::byte> buffer) = 0;
  virtual std::size_t Write(std::uint64_t offset, ByteSpan data) = 0;
  virtual std::uint64_t SetSize(std::uint64_t size) = 0;
  /// Without allowMove, a size that would move any attribute out of its record is FileDiskFull.
  std::uint64_t SetSize(std::uint64_t size, bool allowMove);
  // The same for whole sectors only
  std::size_t ReadDirect(std::uint64_t offset, std::span<std::byte> buffer);
  std::size_t WriteDirect(std::uint64_t offset, ByteSpan data);
  /// Whole sectors of an encrypted value, as they are stored.
  virtual std::size_t ReadRaw(std::uint64_t offset, std::span<std::byte> buffer);

  /// Nothing when the value is shorter.
  template <class T>
  std::optional<T> ReadFirst() {
    T value{};
    return Read(0, std::as_writable_bytes(std::span(&value, 1))) == sizeof value ? std::optional(value) : std::nullopt;
  }

  // These do all of it, or throw
  void ReadExactly(std::uint64_t offset, std::span<std::byte> buffer);
  /// A longer value is FileCorrupt.
  Bytes ReadAll(std::uint64_t largest);
  void WriteExactly(std::uint64_t offset, ByteSpan data);
  void SetSizeExactly(std::uint64_t size);
  void Assign(ByteSpan value);
  /// The same, into clusters of its own, however the old value is stored. Its records switch over at once. On a volume
  /// that is nearly full, clusters with the same bytes stay.
  void Rewrite(ByteSpan value);

  /// Makes a compressed or sparse value a plain one with the same bytes.
  virtual void Unpack() {}
  void SetIndexed();
  /// When its clusters are to reach the disk, if not with the others of its type.
  void SetPhase(WritePhase phase) { phase_ = phase; }

 protected:
  NTFSDriver& driver() const;
  /// The part of a buffer that the value can fill from there.
  std::span<std::byte> clip(std::uint64_t offset, std::span<std::byte> buffer) const;

  virtual void RewriteChanges(ByteSpan) { throw FileDiskFull(); }

  const std::shared_ptr<BaseFileRecord> record_;
  const std::shared_ptr<const StoredAttribute> stored_;
  std::optional<WritePhase> phase_;  // none for the contents of files
};

}  // namespace ntfs
