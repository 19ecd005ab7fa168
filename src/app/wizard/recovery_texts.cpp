/*
 * Turns the news of a search, the plan of a commit and its result into mark-up for the wizard.
 * Small helpers word a single find, with its contents, place, reason and way out; lists gather
 * these lines, and the outer functions put the lists under headings and into paragraphs. An empty
 * string means that there is nothing to say, and the joining helpers drop it, so a heading goes
 * away with its lines. Labels, disk names and the like are escaped as they are filled in, while
 * finished lines are mark-up already and mustn't be escaped again.
 */
#include "app/wizard/recovery_texts.h"

#include <algorithm>
#include <iterator>

#include "app/wizard/boot_texts.h"
#include "common/error_codes.h"
#include "common/escape_markup.h"
#include "engine/planning/placement.h"
#include "operations/computer.h"
#include "operations/number_text.h"
#include "operations/resize_error_text.h"
#include "operations/type_names.h"
#include "resizer/fs_type.h"
#include "texts/disk_views.h"
#include "texts/left_out.h"
#include "texts/recovery.h"

using Common::WString;
using LuProcessor::formatSizeText;
using Doubt = FoundPartition::Doubt;
using Lines = std::vector<WString>;

namespace {

// Empty parts leave no separator behind: “a”, nothing and “b” with a comma between give “a, b”.
// Callers rely on this and pass parts without checking them.
WString join(const Lines& parts, const char16_t* between = u"\n") {
  WString all;
  for (const WString& part : parts) {
    if (!part.empty()) all += (all.empty() ? u"" : between) + part;
  }
  return all;
}

WString underHeading(TextId heading, const WString& lines) {
  return lines.empty() ? lines : catalogueTexts[heading] + (u"\n" + lines);
}

/// A disk full of remains has hundreds of finds, and the list of the search shows them all.
Lines firstFew(Lines lines) {
  // Nine lines stay as they are, since a note about one more would take the same room. Ten become
  // eight and a note about the other two.
  constexpr std::size_t few = 8;
  if (lines.size() <= few + 1) return lines;
  const std::size_t others = lines.size() - few;
  lines.resize(few);
  lines.push_back(fillText(Text::andMoreFinds, others));
  return lines;
}

/// “photos”, Ext4, 120 GB
WString contentsOf(const FoundPartition& find) {
  const FXQPartitionItem& item = *find.details;
  // The size comes from the find's own length and not from its details. describeOldEntries counts
  // on that when it changes the length of a copy.
  return fillText(Text::partitionContents, escapeMarkup(item.label),
                  LuProcessor::getFileSystemTypeName(item.fileSystem, item.fatWidth),
                  formatSizeText(find.length, item.sectorSize));
}

WString contentsAndPlaceOf(const FoundPartition& find) {
  const FXQPartitionItem& item = *find.details;
  const auto [first, end] = LuProcessor::formatPlaceTexts(find.start, find.start + find.length, item.sectorSize);
  return fillText(Text::findWithPlace, contentsOf(find), escapeMarkup(item.diskName), first, end);
}

// A find without a name is listed under its disk. Without finds the result is a text that says so,
// never an empty string, so a caller that wants silence has to test the vector itself.
WString listWithNames(const std::vector<FoundPartition>& finds) {
  Lines lines;
  for (const FoundPartition& find : finds) {
    const FXQPartitionItem& item = *find.details;
    const WString name = escapeMarkup(item.name.empty() ? item.diskName : item.name);
    lines.push_back(fillText(Text::partitionListLine, name, contentsOf(find)));
  }
  return lines.empty() ? catalogueTexts[Text::noPartitions] : join(lines);
}

/// Their names may still be those of other partitions.
WString listWithPlaces(const std::vector<FoundPartition>& finds) {
  Lines lines;
  for (const FoundPartition& find : finds) lines.push_back(contentsAndPlaceOf(find));
  return lines.empty() ? catalogueTexts[Text::noPartitions] : join(lines);
}

// A doubt about the find goes before its state: only a find without doubt gets as far as the
// questions after the switch. Both the wording of a line and the advice in wayOutOf hang on this
// choice.
TextId reasonOf(const FoundPartition& find) {
  switch (find.doubt) {
    case Doubt::lostFolders:
      return Text::reasonLostFolders;
    case Doubt::inForeignVolume:
      return Text::reasonInForeignVolume;
    case Doubt::inOtherFind:
      return Text::reasonInOtherFind;
    case Doubt::unusualPlace:
      // The doubt covers two cases. If the start is a usual one after all, the place can't be the
      // reason, and the text for a lone swap area is used.
      return isUsualStart(find.start, find.details->sectorSize) ? Text::reasonLoneSwapArea : Text::reasonUnusualPlace;
    case Doubt::copyOfPartition:
      return Text::reasonCopyOfPartition;
    case Doubt::overlapsPartition:
      // liesIn holds either the name of what is in the way or this very catalogue text, so whoever
      // fills it for a table has to take it from the same entry.
      if (find.liesIn == catalogueTexts[Text::thePartitionTable]) return Text::reasonOverlapsTable;
      return find.isHidden ? Text::reasonUnderReserved : Text::reasonOverlapsPartition;
    case Doubt::none:
      break;
  }
  if (find.state != FoundPartition::conflicting) return Text::reasonNotTicked;
  if (find.isUnderNewPartition()) return Text::reasonOverlapsPartition;
  return find.lacksRoom() ? Text::reasonWithoutEntry : Text::reasonExcluded;
}

WString withReason(const FoundPartition& find) {
  WString reason = fillText(reasonOf(find), escapeMarkup(find.liesIn));
  // Rivals displace the reason chosen above. The text then names the places they take up, and what
  // the find lies in only if the find is certain.
  if (!find.rivals.empty()) {
    Lines places;
    for (const auto& [first, end] : find.rivals) {
      const auto texts = LuProcessor::formatPlaceTexts(first, end, find.details->sectorSize);
      places.push_back(fillText(Text::fromTo, texts.first, texts.second));
    }
    const WString kind = find.isCertain() ? escapeMarkup(find.liesIn) : WString();
    reason = fillText(Text::reasonContested, join(places, u", "), kind);
  }
  return fillText(Text::findWithReason, contentsAndPlaceOf(find), reason);
}

/// What the user can do about what keeps it off, if anything.
WString wayOutOf(const FoundPartition& find) {
  // withReason speaks of the rivals here and not of the reason, so advice that goes by the reason
  // wouldn't fit the line.
  if (!find.rivals.empty()) return {};
  const WString obstacle = escapeMarkup(find.liesIn);
  switch (reasonOf(find)) {
    case Text::reasonOverlapsPartition:
      return fillText(Text::deleteNewPartition, obstacle);
    case Text::reasonUnderReserved:
      return fillText(Text::deleteReserved, obstacle);
    case Text::reasonOverlapsTable:
      return catalogueTexts[Text::replaceNewTable];
    case Text::reasonWithoutEntry:
      return catalogueTexts[Text::makeRoomInTable];
    default:
      return {};
  }
}

/// Mostly one thing keeps off many finds. Only the first says what to do then.
WString withReason(const FoundPartition& find, Lines& waysTold) {
  const WString line = withReason(find), wayOut = wayOutOf(find);
  // The whole advice is compared, with the obstacle's name in it: three finds under one new
  // partition get it once, and a find under another partition gets its own.
  if (wayOut.empty() || std::ranges::count(waysTold, wayOut) != 0) return line;
  waysTold.push_back(wayOut);
  return line + u' ' + wayOut;
}

// The advice told so far is kept for one list. Callers shorten the list afterwards, so advice
// first given in a line that is cut goes with that line.
Lines listWithReasons(const std::vector<FoundPartition>& finds) {
  Lines lines, waysTold;
  for (const FoundPartition& find : finds) lines.push_back(withReason(find, waysTold));
  return lines;
}

bool comesBack(const FoundPartition& find, const SearchNews& news) {
  return find.state == FoundPartition::queued || news.comesBackWithTable(find);
}

/// As one of its logical volumes.
bool comesBackWithLvm(const FoundPartition& find, const SearchNews& news) {
  // The LVM volume has to begin before the find and reach at least to its end, on the same disk.
  // One from sector 2048 to 90000 brings back a find from 4096 to 50000, but not one that ends at
  // 95000.
  return find.doubt == Doubt::inOtherFind && std::ranges::any_of(news.finds, [&](const FoundPartition& other) {
           return comesBack(other, news) && other.details->fileSystem == resizer::FSType::lvm &&
                  other.disk == find.disk && other.start < find.start && find.volumeEnd() <= other.volumeEnd();
         });
}

/// Whether the user has to know why before it is used.
bool isInDoubt(const FoundPartition& find) { return !find.isCertain() || !find.rivals.empty(); }

TextId lineFor(ForeignVolume::Obstacle obstacle) {
  switch (obstacle) {
    case ForeignVolume::Obstacle::diskStart:
      return Text::volumeFromDiskStartLine;
    case ForeignVolume::Obstacle::discImage:
      return Text::discImageLine;
    case ForeignVolume::Obstacle::diskEnd:
      return Text::volumePastDiskEndLine;
    case ForeignVolume::Obstacle::sectorSize:
      return Text::tableForOtherSectorsLine;
    case ForeignVolume::Obstacle::kind:
      break;
  }
  return Text::foreignVolumeLine;
}

WString describeForeignVolume(const ForeignVolume& volume) {
  // An unknown length goes in as an empty value, for a size of zero would read like a fact.
  return fillText(lineFor(volume.obstacle), escapeMarkup(volume.kind), escapeMarkup(volume.diskName),
                  formatSizeText(volume.start, volume.sectorSize),
                  volume.tellsLength ? formatSizeText(volume.length, volume.sectorSize) : Processor::String());
}

// The ends are exclusive, so neighbours share nothing. 50 sectors from 100 and 100 sectors from
// 120 overlap from 120 to 150, which gives 30; with the second range from 150 the result is 0.
std::uint64_t sharedSectors(std::uint64_t firstA, std::uint64_t countA, std::uint64_t firstB, std::uint64_t countB) {
  const std::uint64_t first = std::max(firstA, firstB), end = std::min(firstA + countA, firstB + countB);
  return first < end ? end - first : 0;
}

/// Those of a free area that were searched, and in which nothing was met.
std::uint64_t unexplainedSectors(const LuProcessor::DiskSpace& space, const SearchNews& news) {
  const auto inSpace = [&](std::uint64_t disk, std::uint64_t first, std::uint64_t count) {
    return disk == space.disk ? sharedSectors(space.first, space.count, first, count) : 0;
  };
  std::uint64_t searched = 0, met = 0;
  for (const SearchRegion& region : news.regions) searched += inSpace(region.disk, region.first, region.count);
  for (const ForeignVolume& volume : news.foreignVolumes) met += inSpace(volume.disk, volume.start, volume.length);
  for (const FoundPartition& find : news.finds) met += inSpace(find.disk, find.start, find.length);
  // Finds can overlap and are then counted twice. With 1000 sectors searched and two finds of 600
  // in them, met is 1200; the limit makes the result 0, where the unsigned subtraction would wrap
  // round to a huge number.
  return searched - std::min(met, searched);
}

WString timeLeft(std::uint64_t elapsed, double share) {
  constexpr std::uint64_t tooEarly = 2000;
  // The lower limit for the share also keeps the division below away from zero.
  if (elapsed < tooEarly || share <= 0.001) return catalogueTexts[Text::workingOutTimeLeft];
  // Assumes that the rest goes at the average speed so far: a quarter done after 60000 ms leaves 1
  // * 0.75 / 0.25 = 3 minutes.
  const double minutes = static_cast<double>(elapsed) / 60000 * (1 - share) / share;
  constexpr double manyMinutes = 90;
  if (minutes < 1) return catalogueTexts[Text::lessThanAMinuteLeft];
  if (minutes < 1.5) return catalogueTexts[Text::aMinuteLeft];
  // Adding a half rounds to the nearest number. As 1.5 minutes already give 2, and the 90 minutes
  // where hours begin give 2 hours, neither text has to deal with a single one.
  if (minutes < manyMinutes) return fillText(Text::minutesLeft, static_cast<std::uint32_t>(minutes + 0.5));
  return fillText(Text::hoursLeft, static_cast<std::uint32_t>(minutes / 60 + 0.5));
}

// Cuts off the fraction, so that 0.999 shows as 99 and 100 is kept for a finished search.
std::uint32_t percentOf(double share) { return static_cast<std::uint32_t>(share * 100); }

/// What failed, and why as far as anybody knows.
WString describeFailure(const Common::Error& error) {
  constexpr int enough = 3;  // behind them come words of the system
  WString reason;
  Common::Error part = error;
  // A system status is passed over but still counts as one of the three steps down the chain of
  // causes.
  for (int i = 0; i < enough && part.failed(); ++i, part = part.cause()) {
    if (part.code() == Common::ErrorCode::systemStatus) continue;  // only a name
    const WString line = escapeMarkup(LuProcessor::describeResizeError(part));
    // A cause often repeats the words of the error above it, and what the text already contains
    // isn't added again.
    if (reason.find(line) == WString::npos) reason = join({reason, line}, u" ");
  }
  return reason;
}

WString listRenamings(TextId pattern, const std::vector<Renaming>& renamings) {
  Lines lines;
  for (const Renaming& each : renamings) {
    lines.push_back(fillText(pattern, escapeMarkup(each.before), escapeMarkup(each.after), escapeMarkup(each.label)));
  }
  return join(lines);
}

// Shared by the summary and by the question after Proceed, so that both warn of the same disks.
WString warnOfForeignBytes(const RecoveryPlan& plan) {
  Lines lines;
  for (const WString& disk : plan.foreignBytes)
    lines.push_back(fillText(Text::tableOverForeignBytes, escapeMarkup(disk)));
  for (const auto& [disk, hasTable] : plan.unreadStarts)
    lines.push_back(fillText(Text::tableOverUnreadSector, escapeMarkup(disk), hasTable));
  return join(lines);
}

// The first case that applies decides the text, so their order matters: partitions of unknown fate
// come before a cancelled commit, then an incomplete one, then finds that were blocked, and the
// good news comes last.
WString describeFate(const CommitResult& result) {
  const WString restored = listWithNames(result.restored), others = listWithPlaces(result.notRestored);
  if (!result.unknown.empty()) {
    // The list of others is never empty, as it says so when there are none. Hence the test of the
    // vector, which leaves that part out.
    return fillText(Text::diskLostInCommit, describeFailure(result.error), listWithPlaces(result.unknown), restored,
                    result.notRestored.empty() ? WString() : others);
  }
  if (result.cancelled) return fillText(Text::recoveryStopped, restored, others);
  if (!result.isWhole()) {
    // A commit can fall short without an error. The reason is then that the partitions weren't in
    // the table when it was read afterwards.
    const WString reason =
        result.error.ok() ? catalogueTexts[Text::notInTableAfterwards] : describeFailure(result.error);
    if (result.notRestored.empty()) return fillText(Text::partitionsAreBackBut, reason, restored);
    return fillText(Text::notEverythingRestored, reason, restored, others);
  }
  if (!result.blocked.empty()) {
    const WString blocked = join(listWithReasons(result.blocked));
    return paragraphs({fillText(Text::somePartitionsAreBack, restored, blocked, result.restartRequired),
                       describeBootTroubles(result.boot, false)});
  }
  if (!result.boot.troubles.empty()) return paragraphs({describeBootTroubles(result.boot, true), restored});
  if (result.mayLackSome) return fillText(Text::thesePartitionsAreBack, restored, result.restartRequired);
  return fillText(result.restartRequired ? Text::partitionsAreBackAfterRestart : Text::partitionsAreBack, restored);
}

}  // namespace

WString paragraphs(std::initializer_list<WString> parts) { return join(parts, u"\n\n"); }

WString describeProgress(double share, std::uint64_t elapsed, std::uint64_t stalled) {
  constexpr std::uint64_t patience = 10000;
  // After more than ten seconds at a standstill an estimate from the average speed means little,
  // so the text about a slow disk takes its place.
  const WString outlook = stalled > patience ? catalogueTexts[Text::diskIsSlow] : timeLeft(elapsed, share);
  return fillText(Text::searchProgress, percentOf(share), outlook);
}

WString describeGaps(const SearchNews& news) {
  Lines lines;
  for (const WString& disk : news.lostDisks) lines.push_back(fillText(Text::diskLostInSearch, escapeMarkup(disk)));
  // The amount is in bytes already, hence a sector size of 1.
  if (news.unreadableBytes) lines.push_back(fillText(Text::unreadSectors, formatSizeText(news.unreadableBytes, 1)));
  return join(lines);
}

// Lists two kinds of finds: those in a contest for a place, with the reason, and those that keep a
// certain find out of the queue or are such a find themselves.
WString describeConflicts(const std::vector<FoundPartition>& finds) {
  const auto isExcluded = [](const FoundPartition& find) {
    return find.isCertain() && find.state != FoundPartition::queued;
  };
  Lines lines, waysTold;
  for (const FoundPartition& find : finds) {
    const auto excludes = [&](const FoundPartition& other) {
      if (!isExcluded(other) || other.disk != find.disk) return false;
      // Finds can exclude each other without touching: a queued one may use up the table entry
      // that the other lacks.
      const bool takesItsEntry = find.state == FoundPartition::queued && other.lacksRoom();
      return takesItsEntry || sharedSectors(find.start, find.length, other.start, other.length) != 0;
    };
    const auto isContestedBy = [&](const FoundPartition& other) {
      // Rivals are noted by start and volume end, and both must match exactly. A rival noted as
      // 2048 to 10240 is this find only if its volumeEnd() is 10240; start plus length may differ
      // from that.
      return other.disk == find.disk && std::ranges::count(other.rivals, std::pair(find.start, find.volumeEnd())) != 0;
    };
    // It comes back once what covers it is gone.
    const bool isCoveredRival = find.isHidden && std::ranges::any_of(finds, isContestedBy);
    if (!find.rivals.empty() || isCoveredRival) {
      lines.push_back(withReason(find, waysTold));
      continue;
    }
    const bool competes = find.isCertain() || find.isNoFile;
    // The search includes the find itself. A certain find that isn't queued overlaps itself and so
    // gets listed, while a queued one needs another find that it shuts out.
    if (!competes || std::ranges::none_of(finds, excludes)) continue;
    lines.push_back(find.lacksEntry ? withReason(find, waysTold)
                                    : fillText(Text::listedFind, contentsAndPlaceOf(find)));
  }
  return join(firstFew(std::move(lines)));
}

WString describeCoveredFinds(const std::vector<FoundPartition>& finds) {
  std::vector<FoundPartition> covered;
  std::ranges::copy_if(finds, std::back_inserter(covered), &FoundPartition::isHidden);
  return underHeading(Text::coveredHeading, join(firstFew(listWithReasons(covered))));
}

WString describeOldEntries(const SearchNews& news) {
  Lines lines;
  for (const SearchNews::OldEntry& entry : news.oldEntries) {
    const auto isThere = [&](const auto& volume) { return entry.holds(volume); };
    const auto find = std::ranges::find_if(news.finds, isThere);
    const auto volume = std::ranges::find_if(news.foreignVolumes, isThere);
    // Where an entry holds both a find and a foreign volume, the foreign volume decides what the
    // line says.
    const bool isForeign = volume != news.foreignVolumes.end();
    if (find != news.finds.end() && !isForeign) {
      // Changed in a copy, because the line has to give the size of the entry, which is what comes
      // back. An entry from 2048 to 10240 shows 8192 sectors, whatever the length of the find in
      // it.
      FoundPartition back = *find;
      back.length = entry.end - entry.first;
      lines.push_back(isInDoubt(back) ? withReason(back) : fillText(Text::listedFind, contentsAndPlaceOf(back)));
      continue;
    }
    const WString kind = isForeign ? escapeMarkup(volume->kind) : catalogueTexts[Text::unknownContents];
    const WString contents =
        fillText(Text::partitionContents, WString(), kind, formatSizeText(entry.end - entry.first, entry.sectorSize));
    const auto [first, end] = LuProcessor::formatPlaceTexts(entry.first, entry.end, entry.sectorSize);
    lines.push_back(
        fillText(Text::listedFind, fillText(Text::findWithPlace, contents, escapeMarkup(entry.diskName), first, end)));
  }
  return underHeading(Text::oldEntriesHeading, join(lines));
}

WString describeOmissions(const SearchNews& news, const WString& leftOutDisks) {
  Lines volumes;
  for (const ForeignVolume& volume : news.foreignVolumes) {
    if (!news.comesBackWithTable(volume)) volumes.push_back(describeForeignVolume(volume));
  }
  // A copy, as the finds that come back are struck from it. Those inside a returning LVM volume go
  // too, though they aren't queued themselves.
  std::vector<FoundPartition> leftOut = news.finds;
  std::erase_if(leftOut,
                [&](const FoundPartition& find) { return comesBack(find, news) || comesBackWithLvm(find, news); });
  const WString stop =
      news.progress == SearchNews::stopped ? fillText(Text::searchStoppedAt, percentOf(news.share)) : WString();
  return paragraphs(
      {underHeading(Text::leftOutHeading, join({join(volumes), join(firstFew(listWithReasons(leftOut)))})),
       join({describeGaps(news), stop}), underHeading(Text::leftOutDisksHeading, leftOutDisks)});
}

WString adviseOnNewPartitions(const SearchNews& news) {
  // Tells the pattern whether the list of omissions already has the advice to delete a new
  // partition. The test has to stay in step with wayOutOf, which gives that advice under the same
  // two conditions.
  const bool isAdvised = std::ranges::any_of(news.finds, [](const FoundPartition& find) {
    return find.rivals.empty() && reasonOf(find) == Text::reasonOverlapsPartition;
  });
  return fillText(Text::newPartitionAdvice, isAdvised);
}

WString describeUnexplainedSpace(const SearchNews& news, const LuProcessor::Computer& computer) {
  if (news.method != undelete_class::quick) return {};
  Lines areas;
  for (const auto& disk : computer.disks) {
    if (std::ranges::find(news.lostDisks, disk->deviceName.toWString()) != news.lostDisks.end()) continue;
    std::uint64_t bytes = 0;
    const std::uint64_t large = bytesPassedInSilence(disk->sectorCount * disk->sectorSize);
    for (const auto& space : disk->spaces) {
      if (space->kind != LuProcessor::freeSpace) continue;
      // Each area is measured against the limit by itself before it is added up. If the limit were
      // 1 GB, areas of 3 GB and 0.5 GB would be reported as 3 GB, and many small gaps never add up
      // to a hint.
      if (const std::uint64_t area = unexplainedSectors(*space, news) * disk->sectorSize; area >= large) bytes += area;
    }
    if (bytes) areas.push_back(fillText(Text::sizeOnDisk, formatSizeText(bytes, 1), escapeMarkup(disk->deviceName)));
  }
  return areas.empty() ? WString() : fillText(Text::completeSearchMayFindMore, join(areas, u", "));
}

WString describeRenamings(const std::vector<Renaming>& renamings) {
  if (renamings.empty()) return {};
  return fillText(Text::renamingsToCome, listRenamings(Text::renamingToCome, renamings));
}

WString describeObstacle(const CommitResult& result) {
  return fillText(Text::nothingWritten, describeFailure(result.error));
}

WString describeRisks(const RecoveryPlan& plan, const std::vector<FoundPartition>& finds) {
  Lines uncertain;
  for (const FoundPartition& find : finds) {
    // Takes the form of withReason without a way out: these finds are queued already, so advice on
    // how to get them back would be out of place.
    if (find.state == FoundPartition::queued && isInDoubt(find)) uncertain.push_back(withReason(find));
  }
  Lines copies;
  for (const WString& disk : plan.copiesElsewhere)
    copies.push_back(fillText(Text::tableCopyElsewhere, escapeMarkup(disk)));
  Lines missing;
  for (const RecoveryPlan::MissingPartition& one : plan.missing) {
    const auto [first, end] = LuProcessor::formatPlaceTexts(one.first, one.end, one.sectorSize);
    missing.push_back(fillText(Text::partitionMissingInTable, escapeMarkup(one.disk), first, end));
  }
  return paragraphs({warnOfForeignBytes(plan), join(missing), join(copies),
                     describeSystemsStoppedByGpt(plan.stoppedByGpt, plan.diskWithEmptyGpt),
                     underHeading(Text::uncertainHeading, join(uncertain))});
}

WString describePlan(const RecoveryPlan& plan) {
  // The operations are finished mark-up and are taken as they are; only the disk names added below
  // need escaping.
  Lines lines = plan.operations;
  for (const auto& [disk, isGpt] : plan.newTables)
    lines.push_back(fillText(Text::diskGetsNewTable, escapeMarkup(disk), isGpt));
  return paragraphs({underHeading(Text::summaryHead, join(lines)), describeStartingSystems(plan.systems)});
}

WString askAboutForeignBytes(const RecoveryPlan& plan) {
  const WString warnings = warnOfForeignBytes(plan);
  // An empty result means that there is nothing to ask.
  return warnings.empty() ? warnings : fillText(Text::foreignBytesQuestion, warnings);
}

WString describeOutcome(const CommitResult& result, const std::vector<Renaming>& renamings) {
  // For a whole result describeFate has already told of boot troubles, so they are added here only
  // for the others. Renamings are worded as still to come while a restart is due, since the system
  // goes by the old names until then.
  return paragraphs({describeFate(result), result.isWhole() ? WString() : describeBootTroubles(result.boot, false),
                     describeBootChanges(result.boot), describeBootNotes(result.boot),
                     listRenamings(result.restartRequired ? Text::renamingToCome : Text::renamingDone, renamings)});
}
