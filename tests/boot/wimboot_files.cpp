/*
 * Builds the three things that lead from a file on a system volume to its contents in a WIM
 * archive: the overlay table, the archive, and the reparse data of the file. The table and the
 * reparse data share one data source number, and the table names the partition and path of the
 * archive. Opening the volumes stores the table and the archive on their partitions and puts the
 * resolver over a directory that answers reparse requests with the given data.
 */
#include "boot/wimboot_files.h"

#include <sstream>

#include "platform/windows/directory_requests.h"
#include "support/firmware_folder.h"
#include "support/volume.h"

namespace {

constexpr std::uint64_t dataSource = 7;

// Overwrites bytes in place, so the string must already be long enough for the value.
void put(std::string& bytes, std::size_t place, const auto& value) {
  bytes.replace(place, sizeof value, bytesOfValue(value));
}

struct PointingDir : rio_dir_delegate {
  PointingDir(std::shared_ptr<rio_dir> files, const std::string& data) : rio_dir_delegate(files), pointer(data) {}
  void control(ControlRequest& request) override {
    auto* reparse = requestAs<ReparseDataRequest>(request);
    if (!reparse || !reparse->name.starts_with(u"p")) return rio_dir_delegate::control(request);
    // A buffer that is too small gets the beginning of the data, and the length says how much.
    reparse->length = static_cast<std::uint32_t>(std::min(pointer.size(), reparse->buffer.size()));
    std::ranges::copy(std::as_bytes(std::span(pointer)).first(reparse->length), reparse->buffer.begin());
  }
  const std::string pointer;
};

}  // namespace

std::string overlayFor(const MadePartition& partition, std::u16string_view path) {
  std::string data = std::string(104, '\0') + bytesOfText(path);
  const auto length = static_cast<std::uint32_t>(data.size());
  put(data, 8, length);
  put(data, 24, length - 20);
  if (partition.disk->scheme == kel::Scheme::gpt) {
    put(data, 48, partition.guid);
    put(data, 72, partition.disk->guid);
  } else {
    // An MBR partition is named by its start in bytes, so sector 4096 becomes 2,097,152, and by
    // the signature of its disk at 72. The 1 before that takes the place of the GPT case's zero.
    put(data, 48, partition.start * 512);
    put(data, 68, std::array{1u, partition.disk->signature});
  }
  std::string table = "WoCf" + std::string(60, '\0');
  put(table, 12, 1u);
  put(table, 24, dataSource);
  // The entry's data follows directly after the 64 bytes of the table.
  put(table, 32, std::array{64u, length});
  return table + data;
}

Archive::Archive(const std::string& contents, const std::string& options) {
  const TemporaryFolder work;
  work.put("files/file", contents);
  // Finds the stored file by its uncompressed size, so no earlier blob may have the same size as
  // the contents.
  std::istringstream numbers(runTool(
      "cd " + work.path() + " && wimcapture files packed " + options + " >/dev/null && wiminfo packed --blobs |" +
      " grep -A2 -m1 'Uncompressed size *= " + std::to_string(contents.size()) + " ' | grep -o '[0-9]*'"));
  bytes = work.contents("packed");
  // The 88 is what follows the first two words: 96 bytes in all, less 8. That holds when exactly
  // three numbers were read from the listing.
  pointer =
      bytesOfValue(std::array{0x80000017u, 88u, 1u, 1u, 2u, 0u}) + bytesOfValue(dataSource) + std::string(40, '\0');
  for (std::uint64_t number; numbers >> number;) pointer += bytesOfValue(number);  // size, stored size, offset
}

// Each call writes into the same two volumes, so roots opened earlier share the new files.
std::unique_ptr<rio_dir> WimbootVolumes::open(const Parts& parts) {
  system->files->put("System Volume Information/WimOverlay.dat", parts.overlay);
  images->files->put("install.wim", parts.archive);
  return std::make_unique<kel::WimbootResolver>(std::make_shared<PointingDir>(system->files, parts.pointer), disk,
                                                std::make_shared<kel::WimbootResolverImpl>());
}
