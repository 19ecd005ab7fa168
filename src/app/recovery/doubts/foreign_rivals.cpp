#include "app/recovery/doubts/foreign_rivals.h"

#include <algorithm>

#include "app/recovery/doubts/rival_entries.h"
#include "app/recovery/probe.h"
#include "engine/planning/placement.h"

std::optional<bool> isFileIn(const Surroundings& around, const FoundPartition& host, const ForeignNote& note) {
  const std::optional<resizer::FilePlace> file = findFileAt(around.disk, host, note.start);
  if (!file) return std::nullopt;
  return file->isInDiskImage || (file->offset == 0 && file->fileSize / around.disk.sectorSize() >= note.length);
}

void addForeignRivals(const Surroundings& around, FoundPartition& find) {
  if (isInLastTable(around, find)) return;
  for (const ForeignNote& note : around.notes.volumes) {
    const std::uint64_t end = note.start + note.length;
    const auto isIt = [&](const ForeignVolume& v) { return v.start == note.start && v.length == note.length; };
    if (note.length == 0 || note.start <= find.start || end > find.volumeEnd() ||
        (note.lastUse != 0 && note.lastUse + resizer::RaidUse::day < find.birth) ||
        !isUsualStart(note.start, around.disk.sectorSize()) || around.notes.guestPartitions.contains(note.start) ||
        std::ranges::none_of(around.foreignVolumes, isIt) || isFileIn(around, find, note).value_or(true)) {
      continue;
    }
    find.rivals.emplace_back(note.start, end);
    find.liesIn = Common::fromUtf8(note.kind);
  }
}
