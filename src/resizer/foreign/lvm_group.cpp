/*
 * Finds the current text record of an LVM group and turns it into pieces, the runs of sectors that
 * its volumes take up. readLvmGroup checks the header, joins a text that wraps around and hands it
 * to GroupText with the id from the label. That goes through it once, and each line is understood
 * by what earlier ones left in the fields: disks have to come before volumes, and a mirror before
 * its halves. Names are views into the text, which must outlive the parsing.
 */
#include "resizer/foreign/lvm_group.h"

#include <algorithm>
#include <boost/endian/buffers.hpp>
#include <charconv>
#include <iterator>
#include <set>
#include <span>
#include <string>
#include <string_view>

#include "common/byte_view.h"
#include "resizer/foreign/read_sectors.h"

namespace resizer {

/// Reads the text that describes a group. Its units are of 512 bytes.
class GroupText {
 public:
  /// member: the id of the disk, or nothing.
  GroupText(std::uint32_t sectorSize, std::string_view member) : units_(sectorSize / 512), member_(member) {}

  LvmGroup parse(std::string_view text) {
    while (!text.empty()) {
      const std::string_view line = text.substr(0, text.find('\n'));
      // The last line may lack its newline; without the limit this would step past the end.
      text.remove_prefix(std::min(line.size() + 1, text.size()));
      if (line.starts_with("id =")) {
        name_ = previous_.substr(0, previous_.find(' '));
        noteMember(line);
      }
      readVolume(line);
      readPiece(line);
      previous_ = line;
    }
    return std::move(group_);
  }

 private:
  // Leaves number as it was if the line has another name, no digit or too large a value, so each
  // line can be tried against each field.
  static bool read(std::string_view line, std::string_view name, std::uint64_t& number) {
    const std::size_t place = line.starts_with(name) ? line.find_first_of("0123456789", name.size()) : line.npos;
    return place != line.npos && std::from_chars(&line[place], line.data() + line.size(), number).ec == std::errc();
  }

  void noteMember(std::string_view line) {
    std::string id(line);
    std::erase(id, '-');
    // A disk's pe_start follows its id, so the count of starts so far is the index this disk is
    // about to get.
    if (!member_.empty() && id.find(member_) != id.npos) memberDisk_ = starts_.size();
  }

  void readVolume(std::string_view line) {
    read(line, "creation_time =", group_.lastChange);  // the volumes tell theirs first
    if (line.starts_with("status =")) {
      // root_rimage_0 is looked up as root_rimage_. Without an underscore, npos + 1 is 0 and the
      // empty name matches nothing.
      isWhole_ = line.find("\"VISIBLE\"") != line.npos || halves_.contains(name_.substr(0, name_.rfind('_') + 1));
    }
    if (line.starts_with("type =")) isStriped_ = line.ends_with("\"striped\"");
    if (isWhole_ && line == "type = \"raid1\"") halves_.insert(std::string(name_) + "_rimage_");
  }

  void readPiece(std::string_view line) {
    read(line, "extent_size =", extent_);
    read(line, "start_extent =", extentsInFront_);
    read(line, "extent_count =", count_);
    read(line, "stripe_count =", stripes_);
    std::uint64_t start = 0, disk = 0, first = 0;
    if (read(line, "pe_start =", start)) starts_.push_back(start);
    // "pv1", 2560 gives disk 1 and extent 2560. Passing all before the comma as the name keeps its
    // digits from being read again.
    if (!read(line, "\"pv", disk) || !read(line, line.substr(0, line.find(',')), first)) return;
    // With no member found, the disk is compared with itself and pieces on all listed disks stay.
    if (disk >= starts_.size() || disk != memberDisk_.value_or(disk)) return;
    // Only the first stripe of the first segment: previous_ still holds the line before this one.
    const bool isFirst = extentsInFront_ == 0 && !previous_.starts_with("\"pv");
    // With a start of 2048, extents of 8192 and sectors of 512 bytes, extent 10 begins at 83968;
    // 1280 extents in 2 stripes take 640 * 8192 sectors here.
    group_.pieces.push_back({(starts_[disk] + first * extent_) / units_,
                             count_ / std::max<std::uint64_t>(stripes_, 1) * extent_ / units_,
                             isWhole_ && isStriped_ && isFirst, stripes_ > 1});
  }

  const std::uint64_t units_;
  const std::string_view member_;
  LvmGroup group_;
  std::vector<std::uint64_t> starts_;  // of the room for volumes on each disk
  std::optional<std::uint64_t> memberDisk_;
  std::string_view name_, previous_;           // of the disk or volume; the last line
  std::set<std::string, std::less<>> halves_;  // how those of mirrors are called, without their numbers
  bool isWhole_ = false, isStriped_ = false;   // no part that others are made of; lies there as it is
  std::uint64_t extent_ = 0, extentsInFront_ = 0, count_ = 0, stripes_ = 1;
};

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
  // Also keeps both substr calls from throwing, as firstText is never beyond place.
  if (texts.size() <= place) return std::nullopt;
  std::string text = texts.substr(place, size);
  // If room is 1048576 and place 1048064, a text of 2000 bytes has 512 at the end and 1488 from
  // firstText on.
  text += texts.substr(firstText, size - text.size());
  constexpr std::size_t idPlace = 544, idSize = 32;  // in the label
  const std::string label = readSectors(disk, first * disk.sectorSize(), headerPlace);
  const std::string_view member = label.empty() ? std::string_view() : std::string_view(label).substr(idPlace, idSize);
  LvmGroup group = GroupText(disk.sectorSize(), member).parse(text);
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
