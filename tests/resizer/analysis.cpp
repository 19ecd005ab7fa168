/*
 * Helps the resizer's tests compare its findings with blkid's and change single bytes on a disk.
 * Identifiers are brought into blkid's spelling, so that both can be compared as plain strings.
 */
#include "analysis.h"

#include <stdexcept>

std::string idOf(const resizer::GenericPartitionInfo& partition) {
  const auto& id = partition.volumeId;
  std::string text;
  const auto hex = [&](const char* format, unsigned byte) {
    char digits[3];
    std::snprintf(digits, sizeof digits, format, byte);
    text += digits;
  };
  if (partition.type == resizer::FSType::lvm) return std::string(id.begin(), id.end());
  const std::uint32_t length = resizer::SerialNumberLength(partition.type);
  // Short serial numbers are stored lowest byte first: 78 56 34 12 becomes "1234-5678". Those of
  // other lengths get no dash.
  if (length < id.size()) {
    for (std::uint32_t i = length; i > 0; --i) hex("%02X", id[i - 1]);
    return length == 4 ? text.insert(4, "-") : text;
  }
  for (std::size_t i = 0; i < id.size(); ++i) {
    if (i == 4 || i == 6 || i == 8 || i == 10) text += '-';
    hex("%02x", id[i]);
  }
  return text;
}

std::string blkid(const Volume& volume, const std::string& tag) {
  // blkid fails when it finds nothing, which is a valid answer here. Its output ends with a line
  // break, which is cut off below.
  std::string text = volume.run("blkid -p -s " + tag + " -o value {} || true");
  if (!text.empty()) text.pop_back();
  return text;
}

void edit(Fdisk::SimpleDisk& disk, const std::vector<Edit>& edits) {
  for (const Edit& each : edits) {
    // Only whole sectors can be transferred. With 512-byte sectors, 4 bytes at 510 touch sectors 0
    // and 1: count is 513 / 512 - 0 + 1 = 2. They are read first to keep the bytes around the
    // edit.
    const std::uint64_t sectorSize = disk.sectorSize(), first = each.place / sectorSize;
    const std::uint64_t count = (each.place + each.bytes.size() - 1) / sectorSize - first + 1;
    std::vector<char> sectors(count * sectorSize);
    if (disk.io(IoOp::Read, first, sectors.data(), count).failed()) throw std::runtime_error("can't read");
    std::ranges::copy(each.bytes, sectors.begin() + static_cast<std::ptrdiff_t>(each.place % sectorSize));
    if (disk.io(IoOp::Write, first, sectors.data(), count).failed()) throw std::runtime_error("can't write");
  }
}
