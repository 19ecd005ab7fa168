#include "boot/wim/overlay.h"

#include "common/byte_view.h"
#include "fsdrivers/framework/errors.h"
#include "fsdrivers/ntfs/wof/resource_reader.h"
#include "platform/windows/directory_requests.h"

namespace Wim {

namespace {

constexpr std::uint32_t shortestData = sizeof(OverlayData) + 2 * sizeof(char16_t);
constexpr std::uint32_t longestData = sizeof(OverlayData) + 32768 * sizeof(char16_t);  // Windows' longest path
/// A real one has a few hundred bytes. Many entries that share one long path must not fill the memory.
constexpr std::uint64_t largestOverlay = 16 << 20;

Common::Error readData(ri_file& file, RawOverlayEntry& raw) {
  const std::uint32_t length = raw.entry.dataLength.value();
  std::vector<std::byte> bytes(length);
  if (Common::Error error = readExact(file, raw.entry.dataOffset.value(), bytes); error.failed()) return error;
  const Common::ByteView view(bytes);
  raw.data = *view.at<OverlayData>(0);
  raw.path = view.wideText(sizeof(OverlayData), length);
  if (raw.data.length.value() != length || raw.data.innerLength.value() != length - 20 ||
      raw.data.tableKind.value() > OverlayData::onMbr || length % 2 != 0 || raw.path.back() != 0) {
    return FileCorrupt();
  }
  raw.path.resize(raw.path.find(u'\0'));
  return {};
}

}  // namespace

Common::Error openOverlayFile(rio_dir& directory, std::unique_ptr<ri_file>& file) {
  OpenForBackupRequest request;
  request.path = overlayPath;
  request.shared = true;
  directory.control(request);
  if (!request.file && directory.error().code() == Common::ErrorCode::fileNotSupported) {
    request.file = directory.openRead(overlayPath, true);
  }
  if (!request.file) return directory.hasError() ? directory.takeError() : Common::Error(FileNotFound());
  file = std::move(request.file);
  return {};
}

Common::Error readOverlayHeader(ri_file& file, OverlayHeader& header) {
  OverlayHeader read;
  if (Common::Error error = readExact(file, 0, std::as_writable_bytes(std::span(&read, 1))); error.failed())
    return error;
  if (read.magic != std::array{'W', 'o', 'C', 'f'} || read.entryCount.value() == 0) return FileCorrupt();
  header = read;
  return {};
}

Common::Error readOverlayEntries(ri_file& file, const OverlayHeader& header, std::vector<RawOverlayEntry>& entries) {
  const std::uint64_t size = file.getSize();
  const std::uint64_t tableEnd = sizeof header + std::uint64_t{header.entryCount.value()} * sizeof(OverlayEntry);
  if (size <= tableEnd) return FileCorrupt();

  std::vector<RawOverlayEntry> read;
  std::uint64_t total = 0;
  for (std::uint64_t place = sizeof header; place < tableEnd; place += sizeof(OverlayEntry)) {
    RawOverlayEntry& raw = read.emplace_back();
    Common::Error error = readExact(file, place, std::as_writable_bytes(std::span(&raw.entry, 1)));
    if (error.failed()) return error;
    const std::uint64_t offset = raw.entry.dataOffset.value(), length = raw.entry.dataLength.value();
    total += length;
    if (raw.entry.archiveKind.value() > 1 || length < shortestData || length > longestData || offset < tableEnd ||
        offset + length > size || total > largestOverlay) {
      return FileCorrupt();
    }
    if (error = readData(file, raw); error.failed()) return error;
  }
  entries = std::move(read);
  return {};
}

Common::Error readOverlay(rio_dir& directory, OverlayHeader& header, std::vector<RawOverlayEntry>& entries) {
  std::unique_ptr<ri_file> file;
  OverlayHeader read;
  Common::Error error = openOverlayFile(directory, file);
  if (error.ok()) error = readOverlayHeader(*file, read);
  if (error.ok()) error = readOverlayEntries(*file, read, entries);
  if (error.ok()) header = read;
  return error;
}

Common::Error loadOverlay(rio_dir& directory, std::vector<OverlayRecord>& records) {
  OverlayHeader header;
  std::vector<RawOverlayEntry> entries;
  if (Common::Error error = readOverlay(directory, header, entries); error.failed()) return error;
  records.resize(entries.size());
  std::ranges::transform(entries, records.begin(), toOverlayRecord);
  return {};
}

OverlayRecord toOverlayRecord(const RawOverlayEntry& raw) {
  const Common::ByteView partition(&raw.data.partition, sizeof raw.data.partition);
  return {.dataSource = raw.entry.dataSource.value(),
          .path = raw.path,
          .archiveGuid = raw.entry.archiveGuid,
          .isGpt = raw.data.tableKind.value() == OverlayData::onGpt,
          .diskSignature = raw.data.disk.data1,
          .partitionStart = partition.at<boost::endian::little_uint64_buf_t>(0)->value(),
          .diskGuid = raw.data.disk,
          .partitionGuid = raw.data.partition};
}

}  // namespace Wim
