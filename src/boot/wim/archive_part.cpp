#include "boot/wim/archive_part.h"

#include "fsdrivers/framework/errors.h"

namespace Wim {

constexpr std::uint64_t lookupEntrySize = 50;

Common::Error ArchivePart::open(std::shared_ptr<ri_file> file, std::shared_ptr<ArchivePart>& part) {
  if (!file) return FileBadResource();
  Header header;
  if (Common::Error error = readArchiveHeader(*file, header); error.failed()) return error;
  part = std::make_shared<ArchivePart>(ArchivePart{std::move(file), header});
  return {};
}

bool isResourceInFile(const ResourceHeader& resource, std::uint64_t fileSize) {
  const std::uint64_t stored = resource.storedSize.value();
  if (!(resource.flags & ResourceHeader::compressed) && stored != resource.size.value()) return false;
  return stored <= fileSize && resource.offset.value() <= fileSize - stored;
}

Common::Error readArchiveHeader(ri_file& file, Header& header) {
  const Common::Error error = readExact(file, 0, std::as_writable_bytes(std::span(&header, 1)));
  if (error.failed()) return error;
  const std::uint64_t size = file.getSize();
  const bool isSound = header.magic == std::array<char, 8>{"MSWIM"} && header.partNumber.value() != 0 &&
                       header.partNumber.value() <= header.partCount.value() &&
                       header.headerSize.value() == sizeof header && isResourceInFile(header.lookupTable, size) &&
                       header.lookupTable.size.value() % lookupEntrySize == 0 && isResourceInFile(header.xmlData, size);
  if (!isSound) return FileCorrupt();
  return {};
}

Common::Error makeDecompressor(const Header& header, std::unique_ptr<ntfs::WofDecompressor>& decompressor) {
  const std::uint32_t flags = header.flags.value();
  if (!(flags & Header::compressed)) return {};
  if (flags & Header::xpress) {
    decompressor = ntfs::CreateWofDecompressor(header.chunkSize.value());
    return {};
  }
  if (flags & Header::lzx) return FileNotSupported();
  return FileCorrupt();
}

Common::Error openResource(std::shared_ptr<ri_file> part, const Header& header, std::uint64_t size,
                           std::uint64_t storedSize, std::uint64_t offset, std::unique_ptr<ri_file>& file) {
  if (!part) return FileBadResource();
  std::unique_ptr<ntfs::WofDecompressor> decompressor;
  if (storedSize != size) {
    if (Common::Error error = makeDecompressor(header, decompressor); error.failed()) return error;
  }
  return ntfs::ResourceReader::Create({size, storedSize, offset}, std::move(decompressor), std::move(part), file);
}

}  // namespace Wim
