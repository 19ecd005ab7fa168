// The streams of a file that isn't encrypted, or is to be decrypted.

#include "fsdrivers/ntfs/backup/backup_objects.h"
#include "fsdrivers/ntfs/ntfs_driver.h"
#include "fsdrivers/ntfs/wof/wof_file.h"

namespace ntfs {

namespace {

using Reader = std::function<std::size_t(std::uint64_t, std::span<std::byte>)>;

/// The bare bytes of a range.
class BackupDataBlockData : public BackupSubObject {
 public:
  // The alignment must be set before announce(), which rounds the buffer size by it.
  BackupDataBlockData(Reader read, FileRange range, std::uint32_t sectorSize) : read_(std::move(read)), rest_(range) {
    bufferAlignment = sectorSize;
    announce();
  }

  // bufferSize is rounded up to sectors, so the read is cut to what is left of the range. A short
  // read is no error: rest_ moves on by what came, and the next record goes on from there.
  std::uint64_t ReadRecord(std::span<std::byte> buffer) final {
    const std::size_t length = read_(rest_.offset, buffer.first(std::min(bufferSize, rest_.length)));
    if (length == 0) throw FileCorrupt();  // the stream is shorter than its header has said
    rest_ = {rest_.offset + length, rest_.length - length};
    announce();
    return length;
  }

 private:
  // Describes the next record from what is left, and so has to run after each change of rest_.
  // With sectors of 512 bytes, 1000 bytes left ask for a buffer of 1024, and 70000 for the limit
  // of 65536. With nothing left the kind becomes EndOfRecords, at which the parent drops this
  // object.
  void announce() {
    constexpr std::uint64_t largestRecord = 64 << 10;
    kind = rest_.length ? RecordKind::Win32Stream : RecordKind::EndOfRecords;
    bufferSize = std::min(roundUp(rest_.length, bufferAlignment), largestRecord);
  }

  const Reader read_;
  FileRange rest_;
};

// A sparse stream announces size 0, since its data comes in blocks that have headers and sizes of
// their own.
struct BackupDataHeader final : BackupRecord {
  BackupDataHeader(const Common::WString& name, std::uint64_t size, bool isSparse)
      : BackupRecord(RecordKind::Win32Stream,
                     streamHeader(name.empty() ? StreamId::data : StreamId::namedData,
                                  isSparse ? StreamFlag::sparse : 0, isSparse ? 0 : size, name)) {}
};

// The size in the header counts the offset as well as the data: a range of 4096 bytes gives 4104.
struct BackupDataBlockHeader final : BackupRecord {
  BackupDataBlockHeader(const Common::WString& name, FileRange range)
      : BackupRecord(RecordKind::Win32Stream,
                     joined({streamHeader(StreamId::sparseBlock, StreamFlag::sparse, sizeof(u64) + range.length, name),
                             bytesOf(u64(range.offset))})) {}
};

Common::WString streamNameOf(const Attribute& stream) {
  const Common::WString& name = stream.GetHeader().name;
  return name.empty() ? name : fullStreamName(name);
}

struct BackupDataBlock final : BackupObject {
  BackupDataBlock(const std::shared_ptr<Attribute>& stream, FileRange range, bool isSparse) {
    if (isSparse) AddSubObject<BackupDataBlockHeader>(streamNameOf(*stream), range);
    // The copy of the pointer in the lambda keeps the attribute alive as long as the block can be
    // read.
    const Reader read = [stream](std::uint64_t offset, std::span<std::byte> buffer) {
      return stream->Read(offset, buffer);
    };
    AddSubObject<BackupDataBlockData>(read, range, stream->GetBlockSize());
  }
};

/// One with holes is an empty stream and a block for each range, the last of which ends where the stream does.
struct BackupDataStream final : BackupObject {
  explicit BackupDataStream(const std::shared_ptr<Attribute>& stream) {
    const std::uint64_t size = stream->GetSize();
    std::vector<FileRange> ranges = stream->GetAllocatedRanges(0, size);
    // Only a single range that covers the whole stream goes out as plain data. Anything else needs
    // blocks that say where they belong.
    const bool isSparse = ranges.size() != 1 || ranges.front() != FileRange{0, size};
    // If 65536 bytes of a stream of 100000 are allocated at its start, an empty block at 100000
    // follows, or the restored stream would end at 65536.
    if (ranges.empty() || ranges.back().offset + ranges.back().length != size) ranges.push_back({size, 0});
    AddSubObject<BackupDataHeader>(streamNameOf(*stream), size, isSparse);
    for (const FileRange& range : ranges) AddSubObject<BackupDataBlock>(stream, range, isSparse);
  }
};

// The lambda shares the reader, so it lives as long as this block. The range runs over the
// unpacked size, not the size on disk.
struct BackupWofCompressedDataBlockData final : BackupDataBlockData {
  BackupWofCompressedDataBlockData(const std::shared_ptr<ri_file>& reader, std::uint32_t sectorSize)
      : BackupDataBlockData([reader](std::uint64_t offset,
                                     std::span<std::byte> buffer) { return ReadWofData(*reader, offset, buffer); },
                            {0, reader->getSize()}, sectorSize) {}
};

/// What is unpacked has no holes, so one block without a header is all of it.
struct BackupWofCompressedDataBlock final : BackupObject {
  BackupWofCompressedDataBlock(const std::shared_ptr<ri_file>& reader, std::uint32_t sectorSize) {
    AddSubObject<BackupWofCompressedDataBlockData>(reader, sectorSize);
  }
};

// One reader gives both the size in the header and the bytes that follow, so the two agree. The
// empty name makes it the unnamed stream of the file.
struct BackupWofCompressedDataStream final : BackupObject {
  explicit BackupWofCompressedDataStream(const NTFSFileObject& file) {
    const std::shared_ptr<ri_file> reader = CreateWofReader(file.record());
    AddSubObject<BackupDataHeader>(u"", reader->getSize(), false);
    AddSubObject<BackupWofCompressedDataBlock>(reader, file.driver().GetBlockSize());
  }
};

// Adds a BackupDataStream for each data attribute whose name isn't in leftOut, where u"" stands
// for the unnamed one. The references are moved out of the temporary list, so each object holds
// its own.
void addStreams(BackupObject& object, const NTFSFileObject& file, std::initializer_list<Common::WStringView> leftOut) {
  for (AttributeRef& stream : file.record().FindAttributes(AttributeType::Data)) {
    if (!std::ranges::count(leftOut, stream->GetHeader().name))
      object.AddSubObject<BackupDataStream>(std::move(stream));
  }
}

bool wantsContents(std::uint32_t flags) { return !(flags & FileSystemDriver::BackupFlags::NoFileData); }

}  // namespace

// NoFileData drops the unnamed stream only. The named ones are still backed up.
BackupFileData::BackupFileData(const NTFSFileObject& file, std::uint32_t flags) {
  wantsContents(flags) ? addStreams(*this, file, {}) : addStreams(*this, file, {u""});
}

// The unnamed stream and wofStreamName are left out whether contents are wanted or not: the
// unpacked stream takes their place, and without the reparse point, which BackupObject leaves out
// too, the packed form would be of no use.
BackupWofCompressedFileData::BackupWofCompressedFileData(const NTFSFileObject& file, std::uint32_t flags) {
  if (wantsContents(flags)) AddSubObject<BackupWofCompressedDataStream>(file);
  addStreams(*this, file, {u"", wofStreamName});
}

// An unnamed data stream is left out because the restore refuses one for a directory, in
// openEmptyStream().
BackupDirectoryData::BackupDirectoryData(const NTFSFileObject& directory) { addStreams(*this, directory, {u""}); }

}  // namespace ntfs
