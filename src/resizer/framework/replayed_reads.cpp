/*
 * Reads a range of blocks as it would be after the journal's replay, by switching between the
 * volume's own blocks and their logged versions.
 */
#include "resizer/framework/replayed_reads.h"

namespace resizer {

void readReplayed(const FSProcessor& volume, const RemapTable& replayMap, std::uint64_t first, std::uint64_t count,
                  std::byte* buffer, Content content, void (*unescape)(std::byte*)) {
  const std::uint64_t sectors = volume.sectorsPerBlock();
  for (const std::uint64_t end = first + count; first < end;) {
    const RemapTable::Entry next = replayMap.Find(first);
    const bool isLogged = next.target == first;
    // With blocks 10 to 19 wanted and 14 logged, this reads 10 to 13 at once, then 14 alone, then
    // the rest. Past the last entry the target is none, so end decides.
    const std::uint64_t blocks = isLogged ? 1 : std::min(next.target, end) - first;
    volume.ReadSectors((isLogged ? next.source : first) * sectors, blocks * sectors, buffer, content);
    // A map with escaped entries needs an unescape that isn't null.
    if (isLogged && next.isEscaped) unescape(buffer);
    first += blocks;
    buffer += blocks * volume.blockSize();
  }
}

}  // namespace resizer
