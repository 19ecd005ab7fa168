/*
 * Swaps the last two bytes of every 512 with a common mark before a write, and checks the mark and
 * swaps them back after a read, both relying on placeOfList to accept the list first.
 */
#include "resizer/ntfs/update_sequence.h"

#include "common/byte_view.h"

namespace resizer::Ntfs {

namespace {

constexpr std::size_t stride = 512, markSize = sizeof(u16);

std::optional<std::size_t> placeOfList(Common::ByteView record, std::size_t headerSize) {
  const auto header = record.at<MultiSectorHeader>(0);
  if (!header || record.size() < stride) return std::nullopt;
  const std::size_t place = header->fixupPlace.value(), count = header->fixupCount.value();
  // The list must end before the first mark at 510, or the mark would overwrite it. A record of
  // 1024 bytes needs 3 entries.
  if (count != FixupCount(record.size()) || place < headerSize || place + markSize * count > stride - markSize) {
    return std::nullopt;
  }
  return place;
}

}  // namespace

bool UnpatchRecord(std::span<std::byte> record, std::size_t headerSize) {
  const Common::ByteView view(record);
  const auto place = placeOfList(view, headerSize);
  if (!place) return false;
  const auto mark = *view.at<std::uint16_t>(*place);
  if (mark == 0) return false;
  for (std::size_t i = 1; i < FixupCount(record.size()); ++i) {
    const std::size_t end = i * stride - markSize;
    // Sectors before the wrong mark have their bytes back already, so after a failure the record
    // is changed in part.
    if (view.at<std::uint16_t>(end) != mark) return false;
    std::memcpy(&record[end], &record[*place + markSize * i], markSize);
  }
  return true;
}

bool PatchRecord(std::span<std::byte> record, Mark which) {
  const Common::ByteView view(record);
  const auto place = placeOfList(view, sizeof(MultiSectorHeader));
  if (!place) return false;
  const std::uint16_t last = view.at<u16>(*place)->value();
  // After 0xFFFF comes 1, as UnpatchRecord refuses a mark of 0.
  const u16 mark(which == Mark::Same ? last : last == 0xFFFF ? 1 : last + 1);
  std::memcpy(&record[*place], &mark, markSize);
  for (std::size_t i = 1; i < FixupCount(record.size()); ++i) {
    const std::size_t end = i * stride - markSize;
    std::memcpy(&record[*place + markSize * i], &record[end], markSize);
    std::memcpy(&record[end], &mark, markSize);
  }
  return true;
}

}  // namespace resizer::Ntfs
