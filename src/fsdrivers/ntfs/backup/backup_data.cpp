// The streams of a file that isn't encrypted, or is to be decrypted.

#include "fsdrivers/ntfs/backup/backup_objects.h"
#include "fsdrivers/ntfs/ntfs_driver.h"
#include "fsdrivers/ntfs/wof/wof_file.h"

namespace ntfs {

namespace {

using Reader = std::function<std::size_t(std::uint64_t, std::span<std::byte>)>;

/// The bare bytes of a range.
class BackupDataBlockData final : public BackupSubObject {
 public:
  BackupDataBlockData(Reader read, FileRange range, std::uint32_t sectorSize) : read_(std::move(read)), rest_(range) {
    bufferAlignment = sectorSize;
    announce();
  }

  std::uint64_t ReadRecord(std::span<std::byte> buffer) override {
    const std::size_t length = read_(rest_.offset, buffer.first(std::min(bufferSize, rest_.length)));
    if (length == 0) throw FileCorrupt();  // the stream is shorter than its header has said
    rest_ = {rest_.offset + length, rest_.length - length};
    announce();
    return length;
  }

 private:
  void announce() {
    constexpr std::uint64_t largestRecord = 64 << 10;
    kind = rest_.length ? RecordKind::Win32Stream : RecordKind::EndOfRecords;
    bufferSize = std::min(roundUp(rest_.length, bufferAlignment), largestRecord);
  }

  const Reader read_;
  FileRange rest_;
};

/// One with holes is an empty stream and a block for each range, the last of which ends where the stream does.
struct BackupDataStream final : BackupObject {
  explicit BackupDataStream(const std::shared_ptr<Attribute>& stream) {
    const std::uint64_t size = stream->GetSize();
    const Common::WString& ownName = stream->GetHeader().name;
    const Common::WString name = ownName.empty() ? ownName : fullStreamName(ownName);
    std::vector<FileRange> ranges = stream->GetAllocatedRanges(0, size);
    const bool isSparse = ranges.size() != 1 || ranges.front() != FileRange{0, size};
    if (ranges.empty() || ranges.back().offset + ranges.back().length != size) ranges.push_back({size, 0});

    const std::uint32_t id = name.empty() ? StreamId::data : StreamId::namedData;
    addHeader(isSparse ? streamHeader(id, StreamFlag::sparse, 0, name) : streamHeader(id, 0, size, name));
    const Reader read = [stream](std::uint64_t offset, std::span<std::byte> buffer) {
      return stream->Read(offset, buffer);
    };
    for (const FileRange& range : ranges) {
      if (isSparse) {
        const u64 start(range.offset);
        addHeader(joined({streamHeader(StreamId::sparseBlock, StreamFlag::sparse, sizeof start + range.length, name),
                          bytesOf(start)}));
      }
      AddSubObject<BackupDataBlockData>(read, range, stream->GetBlockSize());
    }
  }

  void addHeader(Bytes header) { AddSubObject<BackupRecord>(RecordKind::Win32Stream, std::move(header)); }
};

void addStreams(BackupObject& object, const NTFSFileObject& file, std::initializer_list<Common::WStringView> leftOut) {
  for (AttributeRef& stream : file.record().FindAttributes(AttributeType::Data)) {
    if (!std::ranges::count(leftOut, stream->GetHeader().name))
      object.AddSubObject<BackupDataStream>(std::move(stream));
  }
}

bool wantsContents(std::uint32_t flags) { return !(flags & FileSystemDriver::BackupFlags::NoFileData); }

}  // namespace

BackupFileData::BackupFileData(const NTFSFileObject& file, std::uint32_t flags) {
  wantsContents(flags) ? addStreams(*this, file, {}) : addStreams(*this, file, {u""});
}

BackupWofCompressedFileData::BackupWofCompressedFileData(const NTFSFileObject& file, std::uint32_t flags) {
  if (wantsContents(flags)) {
    const std::shared_ptr<ri_file> reader = CreateWofReader(file.record());
    const Reader read = [reader](std::uint64_t offset, std::span<std::byte> buffer) {
      return ReadWofData(*reader, offset, buffer);
    };
    const std::uint64_t size = reader->getSize();
    AddSubObject<BackupRecord>(RecordKind::Win32Stream, streamHeader(StreamId::data, 0, size));
    AddSubObject<BackupDataBlockData>(read, FileRange{0, size}, file.driver().GetBlockSize());
  }
  addStreams(*this, file, {u"", wofStreamName});
}

BackupDirectoryData::BackupDirectoryData(const NTFSFileObject& directory) { addStreams(*this, directory, {u""}); }

}  // namespace ntfs
