#include "resizer/foreign/lvm_group.h"

#include <algorithm>
#include <boost/endian/buffers.hpp>
#include <charconv>
#include <iterator>
#include <span>
#include <string>
#include <string_view>

#include "common/byte_view.h"
#include "resizer/foreign/read_sectors.h"

namespace resizer {

/// From the text that describes a group. Its units are of 512 bytes.
static LvmGroup parseGroup(std::string_view text, std::uint32_t sectorSize) {
  LvmGroup group;
  const std::uint64_t units = sectorSize / 512;
  std::vector<std::uint64_t> starts;  // of the room for volumes on each disk
  std::uint64_t extent = 0, extentsInFront = 0, count = 0, stripes = 0;
  bool isVisible = false, isStriped = false;  // on one disk, it lies there as it is
  while (!text.empty()) {
    const std::string_view line = text.substr(0, text.find('\n'));
    text.remove_prefix(std::min(line.size() + 1, text.size()));
    const auto read = [&](std::string_view name, std::uint64_t& number) {
      const std::size_t place = line.starts_with(name) ? line.find_first_of("0123456789", name.size()) : line.npos;
      return place != line.npos && std::from_chars(&line[place], line.data() + line.size(), number).ec == std::errc();
    };
    read("creation_time =", group.lastChange);  // the volumes tell theirs first
    read("extent_size =", extent);
    if (line.starts_with("status =")) isVisible = line.find("\"VISIBLE\"") != line.npos;
    if (line.starts_with("type =")) isStriped = line.ends_with("\"striped\"");
    read("start_extent =", extentsInFront);
    read("extent_count =", count);
    read("stripe_count =", stripes);
    std::uint64_t start = 0, disk = 0, first = 0;
    if (read("pe_start =", start)) starts.push_back(start);
    if (read("\"pv", disk) && read(line.substr(0, line.find(',')), first) && disk < starts.size()) {
      group.pieces.push_back({(starts[disk] + first * extent) / units, count * extent / units,
                              isVisible && isStriped && stripes == 1 && extentsInFront == 0});
    }
  }
  return group;
}

std::optional<LvmGroup> readLvmGroup(Fdisk::SimpleDisk& disk, std::uint64_t first) {
  using le64 = boost::endian::little_uint64_buf_t;
  constexpr std::size_t magic = 4, ownPlace = 24, ownSize = 32, textPlace = 40, textSize = 48, flags = 60,
                        firstText = 512;
  constexpr std::uint64_t headerPlace = 4096, headerSize = 4096, mostRead = 1 << 20;
  const std::uint64_t start = first * disk.sectorSize() + headerPlace;
  const std::string header = readSectors(disk, start, headerSize);
  if (header.size() < headerSize || !std::string_view(header).substr(magic).starts_with(" LVM2 x[5A%r0N*>"))
    return std::nullopt;
  const Common::ByteView bytes(std::as_bytes(std::span(header)));
  const std::uint64_t place = bytes.at<le64>(textPlace)->value(), size = bytes.at<le64>(textSize)->value();
  const std::uint64_t room = std::min(bytes.at<le64>(ownSize)->value(), mostRead);
  if (bytes.at<le64>(ownPlace)->value() != headerPlace || place < firstText || place >= room || size > room)
    return std::nullopt;
  // Each change is written behind the one before. What doesn't fit in there goes on in front.
  const std::string texts = readSectors(disk, start, room);
  if (texts.size() <= place) return std::nullopt;
  std::string text = texts.substr(place, size);
  text += texts.substr(firstText, size - text.size());
  LvmGroup group = parseGroup(text, disk.sectorSize());
  group.isOutdated = bytes.at<boost::endian::little_uint32_buf_t>(flags)->value() != 0;
  return group.lastChange != 0 ? std::optional(group) : std::nullopt;
}

std::vector<LvmGroup::Piece> LvmGroup::piecesAt(std::uint64_t sector) const {
  std::vector<Piece> found;
  std::ranges::copy_if(pieces, std::back_inserter(found),
                       [&](const Piece& p) { return p.first <= sector && sector - p.first < p.count; });
  return found;
}

}  // namespace resizer
