/*
 * Recognizes files packed by the overlay filter and opens their contents for reading. The reparse
 * point gives the chunk size, the unnamed stream the true size, and the named stream the stored
 * bytes; CreateWofReader joins the three into a ResourceReader, which ReadWofData then reads by
 * offset.
 */
#include "fsdrivers/ntfs/wof/wof_file.h"

#include "fsdrivers/ntfs/attributes/attribute_file.h"
#include "fsdrivers/ntfs/reparse_point.h"
#include "fsdrivers/ntfs/wof/resource_reader.h"

namespace ntfs {

namespace {

struct WofReparseData {
  static constexpr std::uint32_t fileProvider = 2, knownVersion = 1;

  ReparseHeader header;
  u32 version, provider;
  u32 providerVersion, algorithm;
};
// ReadWofInfo compares this size with that of the attribute on the disk, so padding would make it
// refuse every file.
static_assert(sizeof(WofReparseData) == 24);

/// Algorithm 1 is LZX.
constexpr WofInfo xpressKinds[] = {{0, 4 << 10}, {2, 8 << 10}, {3, 16 << 10}};

}  // namespace

bool IsWofFile(BaseFileRecord& record) {
  return record.FindAttribute(AttributeType::ReparsePoint) && record.FindAttribute(AttributeType::Data, wofStreamName);
}

WofInfo ReadWofInfo(Attribute& reparsePoint) {
  const auto data = reparsePoint.ReadFirst<WofReparseData>();
  // The size must fit exactly: 24 bytes in all, of which the header counts only the 16 behind
  // itself.
  if (data && reparsePoint.GetSize() == sizeof *data && data->header.tag.value() == ReparseTag::wof &&
      data->header.dataSize.value() == sizeof *data - sizeof data->header &&
      data->provider.value() == WofReparseData::fileProvider &&
      data->providerVersion.value() == WofReparseData::knownVersion) {
    for (const WofInfo& kind : xpressKinds) {
      if (kind.algorithm == data->algorithm.value()) return kind;
    }
  }
  throw FileReparsePoint();
}

std::unique_ptr<ri_file> CreateWofReader(BaseFileRecord& record) {
  const WofInfo info = ReadWofInfo(*record.GetAttribute(AttributeType::ReparsePoint));
  AttributeRef stream = record.GetAttribute(AttributeType::Data, wofStreamName);
  const ResourceReader::Place place{record.GetAttribute(AttributeType::Data)->GetSize(), stream->GetSize(), 0};
  // A file of one chunk that can't be packed, or of none, is stored as it is.
  const bool isStored = place.size == place.storedSize && place.size <= info.chunkSize;
  std::unique_ptr<ri_file> reader;
  // The reader takes over the stream through the wrapper, so its size had to be read before.
  const Common::Error error =
      ResourceReader::Create(place, isStored ? nullptr : CreateWofDecompressor(info.chunkSize),
                             std::make_shared<AttributeToRiFileWrapper>(std::move(stream)), reader);
  // A failed read says nothing about the volume's structures and passes unchanged; other failures
  // become FileCorrupt, with the first error as the cause.
  if (error.code() == Common::ErrorCode::fileReadFailed) throw error;
  if (error.failed()) throw FileCorrupt().setCause(error);
  return reader;
}

std::size_t ReadWofData(ri_file& reader, std::uint64_t offset, std::span<std::byte> buffer) {
  std::size_t done = 0;
  reader.seek(offset);
  reader.read(buffer.data(), buffer.size(), done);
  // An error discards the count, even if some bytes have arrived.
  if (reader.hasError()) throw reader.takeError();
  return done;
}

}  // namespace ntfs
