// An encrypted file as Windows' ReadEncryptedFileRaw gives it: streams of segments, the keys being the first stream.

#include <bit>

#include "fsdrivers/ntfs/attributes/efs_data.h"
#include "fsdrivers/ntfs/backup/backup_objects.h"

namespace ntfs {

namespace {

using Signature = std::array<char16_t, 4>;

// Stands once, at the start of the record with the keys, before the first stream header.
struct FileHeader {
  u32 version{0x100};
  Signature signature{u'R', u'O', u'B', u'S'};
  u64 unused{0};
};
// The structures are copied out byte for byte, so padding between their members would shift all
// that follows.
static_assert(sizeof(FileHeader) == 20);

/// The name follows.
struct StreamHeader {
  // Counts this header and the name behind it, in bytes.
  u32 size;
  Signature signature{u'N', u'T', u'F', u'S'};
  std::array<std::byte, 12> unused{};
  u32 nameSize;
};
static_assert(sizeof(StreamHeader) == 28);

struct SegmentHeader {
  // Counts the whole segment: this header and all that belongs to it, up to the end of its data.
  u32 size;
  Signature signature{u'G', u'U', u'R', u'E'};
  u32 unused{0};
};
static_assert(sizeof(SegmentHeader) == 16);

/// Follows the header of a segment of data. The size of each block follows, and the data in the next sector.
struct SegmentPlace {
  u64 position;
  u32 dataPlace;  // from here
  u32 bytesInStream, bytesInitialised;
  u16 unused;
  std::uint8_t unitShift, chunkShift, clusterShift, one;
  u16 blockCount;
};
static_assert(sizeof(SegmentPlace) == 28);

constexpr Common::WStringView keysStreamName = u"\x1910";

// Keeps the low 32 bits only. It is meant for sizes of headers, names, keys and single segments; a
// position in the stream is stored with 64 bits.
u32 size32(std::uint64_t size) { return u32(static_cast<std::uint32_t>(size)); }
// The exponent of a power of two: 4096 has a bit width of 13, which gives 12. Size must not be 0,
// and other sizes are rounded down.
std::uint8_t shiftOf(std::uint64_t size) { return static_cast<std::uint8_t>(std::bit_width(size) - 1); }

// A name of 5 characters takes 10 bytes, which makes the size 28 + 10 = 38.
Bytes headerOfStream(Common::WStringView name) {
  const StreamHeader header{.size = size32(sizeof(StreamHeader) + 2 * name.size()),
                            .nameSize = size32(2 * name.size())};
  return joined({bytesOf(header), bytesOfText(name)});
}

// File header, stream header, segment header and keys go out together as one record. The file must
// have an EFS stream, which BackupObject checks before it adds this.
Bytes keysRecord(const NTFSFileObject& file) {
  const Bytes keys = file.FindEfsStream()->ReadAll(EFSData::largestSize);
  const SegmentHeader segment{size32(sizeof(SegmentHeader) + keys.size())};
  return joined({bytesOf(FileHeader()), headerOfStream(keysStreamName), bytesOf(segment), keys});
}

/// The segments of one stream. One over a hole is only its header.
class BackupEFSDataData final : public BackupSubObject {
 public:
  explicit BackupEFSDataData(AttributeRef stream)
      : stream_(std::move(stream)), size_(stream_->GetSize()), ranges_(stream_->GetAllocatedRanges(0, size_)) {
    constexpr unsigned largestShift = 8;
    const unsigned shift = stream_->GetHeader().compressionUnit;
    // The shift comes from the disk. Past this limit the unit would be larger than 256 clusters.
    if (shift > largestShift) throw FileCorrupt();
    // Without holes unit_ stays 0, and each segment then counts as a single block.
    if (ranges_.size() != 1 || ranges_.front() != FileRange{0, size_})
      unit_ = std::uint64_t{stream_->GetClusterSize()} << shift;
    bufferAlignment = stream_->GetBlockSize();
    announce();
  }

  std::uint64_t ReadRecord(std::span<std::byte> buffer) override {
    // The length is kept here because announce() overwrites bufferSize with that of the next
    // segment.
    const std::uint64_t sector = stream_->GetBlockSize(), length = bufferSize;
    Bytes head = header();
    // The header fills a whole sector, so the raw data behind it begins on a sector boundary of
    // the buffer.
    head.resize(sector);
    std::ranges::copy(head, buffer.begin());
    if (isStored_ && stream_->ReadRaw(position_, buffer.subspan(sector, length_)) != length_) throw FileCorrupt();
    position_ += length_;
    announce();
    return length;
  }

 private:
  // Finds the next segment, which lies either wholly in a stored range or wholly in a hole. Take a
  // size of 20000 with the first 8192 bytes stored and sectors of 512: at 8192 no range is left,
  // so the hole runs to the end, its 11808 bytes round up to 12288, and the position then passes
  // size_, which ends the stream.
  void announce() {
    constexpr std::uint64_t mostSectors = 128;
    kind = position_ < size_ ? RecordKind::EfsRawData : RecordKind::EndOfRecords;
    if (position_ >= size_) return;
    const auto range = std::ranges::partition_point(
        ranges_, [&](const FileRange& each) { return each.offset + each.length <= position_; });
    isStored_ = range != ranges_.end() && range->offset <= position_;
    const std::uint64_t end = range == ranges_.end() ? size_ : range->offset + (isStored_ ? range->length : 0);
    const std::uint64_t sector = stream_->GetBlockSize();
    // The list of block sizes has to fit into the header's sector: (512 - 16 - 28) / 4 leaves room
    // for 117 blocks.
    const std::uint64_t mostBlocks = (sector - sizeof(SegmentHeader) - sizeof(SegmentPlace)) / sizeof(u32);
    length_ = std::min(roundUp(end - position_, sector), mostSectors * sector);
    if (unit_) length_ = std::min(length_, mostBlocks * unit_);
    bufferSize = sector + (isStored_ ? length_ : 0);
  }

  // Describes the segment at position_, so it must be made before ReadRecord() moves on.
  Bytes header() const {
    const std::uint64_t block = unit_ ? unit_ : length_, cluster = stream_->GetClusterSize();
    SegmentPlace place{};
    place.position = position_;
    // Counted from the start of SegmentPlace, which itself lies one SegmentHeader into the sector:
    // 512 - 16 = 496.
    place.dataPlace = size32(stream_->GetBlockSize() - sizeof(SegmentHeader));
    // length_ is rounded up to sectors, but these give the true size: with 1000 bytes left the
    // segment stores 1024 and says 1000.
    place.bytesInitialised = place.bytesInStream = size32(std::min(length_, size_ - position_));
    place.chunkShift = place.unitShift = shiftOf(unit_ ? unit_ : cluster);
    place.clusterShift = shiftOf(cluster);
    place.one = 1;
    place.blockCount = static_cast<std::uint16_t>(divideUp(length_, block));
    Bytes bytes = joined({bytesOf(SegmentHeader{size32(bufferSize)}), bytesOf(place)});
    // Each block of a hole is listed with size 0. In stored data only the last block can be
    // shorter than the others.
    for (std::uint64_t done = 0; done < length_; done += block) {
      append(bytes, bytesOf(size32(isStored_ ? std::min(block, length_ - done) : 0)));
    }
    return bytes;
  }

  const AttributeRef stream_;
  const std::uint64_t size_;
  const std::vector<FileRange> ranges_;
  std::uint64_t unit_ = 0;  // only for a stream with holes
  // Of the next segment
  std::uint64_t position_ = 0, length_ = 0;
  bool isStored_ = false;
};

struct BackupEFSDataHeader final : BackupRecord {
  explicit BackupEFSDataHeader(const Attribute& stream)
      : BackupRecord(RecordKind::EfsRawData, headerOfStream(fullStreamName(stream.GetHeader().name))) {}
};

struct BackupEFSDataStream final : BackupObject {
  explicit BackupEFSDataStream(AttributeRef stream) {
    // The header has to come first, both in the backup and here, since the next line moves the
    // stream away.
    AddSubObject<BackupEFSDataHeader>(*stream);
    AddSubObject<BackupEFSDataData>(std::move(stream));
  }
};

}  // namespace

BackupEFSStream::BackupEFSStream(const NTFSFileObject& file) : BackupRecord(RecordKind::EfsRawData, keysRecord(file)) {}

// Takes every data stream, the unnamed one included, each with its own header and segments.
BackupEFSData::BackupEFSData(const NTFSFileObject& file) {
  for (AttributeRef& stream : file.record().FindAttributes(AttributeType::Data)) {
    AddSubObject<BackupEFSDataStream>(std::move(stream));
  }
}

}  // namespace ntfs
