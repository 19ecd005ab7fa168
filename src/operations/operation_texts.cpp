/*
 * Turns the engine's records into lines of text in two passes. The first walks the records in
 * review mode and keeps each as an Operation, with the partition before, after and, for a merge,
 * the second one. The second runs when the mode has ended and works on these copies, since each
 * line also names the count of operations. titleOfOperation gives an operation its shape, and the
 * shape decides which pattern is filled and with which arguments. buildOperationTexts puts the
 * result into the shared list.
 */
#include "operations/operation_texts.h"

#include <algorithm>
#include <cmath>

#include "common/escape_markup.h"
#include "engine/file_system_types.h"
#include "operations/engine_text.h"
#include "operations/number_text.h"
#include "operations/operation_text_handler.h"
#include "operations/operation_titles.h"
#include "operations/selection_guard.h"
#include "operations/type_names.h"
#include "processor/message_format.h"
#include "resizer/fs_type.h"
#include "texts/operation_lines.h"

using Processor::String;
using Processor::Variant;
namespace Ask = EngineQuery;
namespace Do = EngineCommand;

namespace LuProcessor {

namespace {

/// The engine shows the queued operations one after the other while this exists.
class ReviewMode {
 public:
  explicit ReviewMode(Review review) : review_(review) {
    if (review_ == Review::backup) {
      lu_api_set(Do::showBackup, 1);
      return;
    }
    // The setting has to be saved before it is overwritten, or the destructor would bring back the
    // 0.
    lu_api_set(Do::saveSetting, Do::keepVolumesLocked);
    lu_api_set(Do::keepVolumesLocked, 0);
    lu_api_set(Do::reviewOperations, 1);
  }
  ~ReviewMode() {
    // Reading a record leaves the result state switched on, so both switches are cleared before
    // the mode ends. The rest is undone in the reverse order of the constructor.
    lu_api_set(Do::showThirdState, 0);
    lu_api_set(Do::showResultState, 0);
    if (review_ == Review::backup) {
      lu_api_set(Do::showBackup, 0);
      return;
    }
    lu_api_set(Do::reviewOperations, 0);
    lu_api_set(Do::restoreSetting, Do::keepVolumesLocked);
  }
  // A copy would end the mode a second time when it is destroyed.
  ReviewMode(const ReviewMode&) = delete;
  ReviewMode& operator=(const ReviewMode&) = delete;

 private:
  const Review review_;
};

// What was read of one record, kept so that its text can be made after the review. For
// setUserValue the states and the title stay empty.
struct Operation {
  std::uint32_t kind = 0;
  std::uint64_t weight = 0;
  bool locksVolumes = false;
  std::uint32_t userValue = 0;
  OperationStates states;
  OperationTitle title;
  String titleText;
};

OperationStates readStates() {
  // PartitionState::read() sees whichever state the engine shows at the moment, so each switch
  // must come right before its read.
  OperationStates states;
  states.value = lu_api_get(Ask::recordValue);
  lu_api_set(Do::showResultState, 0);
  states.before = PartitionState::read();
  lu_api_set(Do::showResultState, 1);
  states.after = PartitionState::read();
  lu_api_set(Do::showThirdState, 1);
  // A partition in the third state is what makes the operation a merge. Without one, second stays
  // as it was constructed.
  states.isMerge = lu_api_get(Ask::isPartition) != 0;
  if (states.isMerge) states.second = PartitionState::read();
  // The next record relies on this: its first read clears the result state but not the third one.
  lu_api_set(Do::showThirdState, 0);
  return states;
}

/// A partition that keeps its contents keeps their name.
void keepFileSystem(Operation& operation) {
  const bool keepsContents = operation.kind == Do::changePartition || operation.kind == Do::copyPartition ||
                             operation.kind == Do::copyFromSource;
  const PartitionState& before = operation.states.before;
  PartitionState& after = operation.states.after;
  if (operation.kind == Do::wipePartition) after = before;  // what will be lost
  // A file system that the after state names itself is left alone. Where it is 0, the name and
  // label come along with it, so that the line doesn't show them as lost.
  if (!keepsContents || after.fileSystem) return;
  after.fileSystem = before.fileSystem;
  after.fileSystemName = before.fileSystemName;
  after.label = before.label;
}

Operation readOperation() {
  Operation operation;
  operation.kind = static_cast<std::uint32_t>(lu_api_get(Ask::recordKind));
  operation.weight = lu_api_get(Ask::recordDuration);
  operation.locksVolumes = lu_api_get(Ask::volumesLeftUnlocked) != 0;
  // A caller's value has no partitions to compare. It is read from the result state, and its title
  // is looked up later through its handler.
  if (operation.kind == Do::setUserValue) {
    lu_api_set(Do::showResultState, 1);
    operation.userValue = static_cast<std::uint32_t>(lu_api_get(Ask::userValue));
    return operation;
  }
  operation.states = readStates();
  operation.title = titleOfOperation(operation.kind, operation.states);
  // For runUserOperation the record's value is the address of the title's text, so that must still
  // exist while the queue is read.
  operation.titleText = operation.kind == Do::runUserOperation
                            ? String(reinterpret_cast<const char16_t*>(operation.states.value))
                            : operation.title.words();
  // Must follow titleOfOperation, which takes an after state without a file system for a copy or
  // move by sectors. Filled in earlier, the missing file system could no longer be told.
  keepFileSystem(operation);
  return operation;
}

// The lines are mark-up, in which only our own texts may have a say. Details are plain.

String escaped(const String& foreign) { return escapeMarkup(foreign); }

// The dash fills the place of a missing letter, so that a letter that is given or taken away still
// shows two sides.
String letterText(const PartitionState& state) { return state.letter ? String(state.letter) + u":" : String(u"-"); }

/// Sizes of one line share their unit, unless one would read as nothing in it, or as another that it isn't. Those that
/// are nearly alike share a smaller one, in which they differ.
Processor::SizeUnit commonUnit(const OperationStates& s) {
  constexpr double leastChange = 1 << 20;  // less is what alignment costs, and nobody's wish
  // The 0 stands among them so that a size that would read as nothing is found in the same
  // comparison. An unused second size is compared like the others.
  const double sizes[] = {0, s.before.size, s.after.size, s.second.size};
  // Two sizes need different texts when they are 1 MB or more apart, or when just one of them is
  // 0. A change of 512 KB therefore doesn't force a smaller unit.
  const auto differ = [](double size, double other) {
    return size != other && (size == 0 || other == 0 || std::abs(size - other) >= leastChange);
  };
  const auto tellsApart = [&](Processor::SizeUnit unit) {
    return std::ranges::none_of(sizes, [&](double size) {
      return std::ranges::any_of(sizes, [&](double other) {
        return differ(size, other) && formatSizeText(size, unit) == formatSizeText(other, unit);
      });
    });
  };
  // The search begins at the unit that suits the largest size and goes down from there until the
  // texts differ.
  unsigned unit = Processor::SizeFormat::create()->chooseUnit(std::ranges::max(sizes), Processor::bytesUnit);
  // A size for each its own unit is tried before a smaller common one. That suits a few megabytes
  // beside terabytes, while 100 GB and 100.001 GB may look alike in their own units too and need
  // the loop below.
  if (!tellsApart(Processor::SizeUnit{unit}) && tellsApart(fittingUnit)) return fittingUnit;
  while (unit > Processor::bytesUnit && !tellsApart(Processor::SizeUnit{unit})) --unit;
  // In bytes the loop stops whether or not the texts differ, so there is always a unit to return.
  return Processor::SizeUnit{unit};
}

String formatted(TextId pattern, const std::vector<Variant>& arguments) {
  // Arguments are passed by position alone, so their order in the vectors has to agree with the
  // pattern in the catalogue.
  return Processor::formatMessage(catalogueTexts[pattern], arguments.data(), arguments.size());
}

std::vector<Variant> titleArguments(const Operation& operation, std::size_t number, std::size_t count) {
  // These take the places 0 to 3. A single operation gets an empty Variant for the count, which
  // lets the pattern tell it from one of several.
  return {number, count > 1 ? Variant(count) : Variant(), operation.locksVolumes, escaped(operation.titleText)};
}

void append(std::vector<Variant>& arguments, std::initializer_list<Variant> more) {
  arguments.insert(arguments.end(), more);
}

// The disk names are compared, but a source in an archive doesn't count as a change of disk.
bool changesDisk(const OperationStates& s) { return s.before.diskName != s.after.diskName && !s.before.isOnArchive; }

void appendDisks(std::vector<Variant>& arguments, const Operation& operation) {
  const OperationStates& s = operation.states;
  // Fills the places 4 to 8 after the title's arguments.
  append(arguments,
         {escaped(s.before.diskName), changesDisk(s), s.value, operation.title.showsValue, escaped(s.after.diskName)});
}

bool showsLetters(const OperationStates& s) {
  // Letters are shown even when there are none, if the file system was of the Windows family.
  // Linux names in the after state rule them out altogether.
  return !s.after.hasLinuxNames && (resizer::IsWindowsFamily(s.before.fileSystem) || s.after.letter || s.before.letter);
}

bool typeFits(const PartitionState& state) { return mbrTypeMatchesFileSystemKind(state.fileSystem, state.type); }
bool hasLabel(const PartitionState& state) {
  // That of an exFAT can be read, though not set.
  return resizer::MaxLabelLength(state.fileSystem) != 0 || !state.label.isEmpty();
}

String partitionLine(const Operation& operation, std::vector<Variant> arguments) {
  using Processor::bytesUnit, Processor::kilobytesUnit;
  // The numbers in the comments below are places in the whole vector, counted from 0. The title
  // has 0 to 3 and the disks 4 to 8, so this part begins at 9. The bare zeros hold places, and
  // dropping one would shift all that follow.
  const PartitionState& before = operation.states.before;
  const PartitionState& after = operation.states.after;
  const bool keepsType = before.fileSystem == after.fileSystem;
  const auto both = [&](bool (*isFamily)(std::uint32_t)) {
    return isFamily(before.fileSystem) && isFamily(after.fileSystem);
  };
  const Processor::SizeUnit unit = commonUnit(operation.states);
  const String sizeBefore = formatSizeText(before.size, unit), sizeAfter = formatSizeText(after.size, unit);

  appendDisks(arguments, operation);
  append(arguments, {0, formatMbrTypeText(before.type), 0, 0, formatMbrTypeText(after.type), 0,
                     /*15*/ before.type != after.type});
  // Place 18 needs a file system in the after state, so one that is gone isn't shown as a change
  // to another.
  append(arguments, {before.fileSystemName, after.fileSystemName,
                     /*18*/ after.fileSystem && before.fileSystemName != after.fileSystemName});
  append(arguments, {escaped(before.label), escaped(after.label), /*21*/ before.label != after.label});
  // Place 23 asks for the partition type to be shown when there was one and it doesn't fit the
  // file system on at least one side.
  append(arguments, {/*22*/ showsLetters(operation.states),
                     /*23*/ before.type && !(typeFits(before) && typeFits(after)),
                     /*24*/ hasLabel(before) || hasLabel(after)});
  // Place 27 compares the texts and not the bytes, so a change that can't be seen in the shared
  // unit isn't announced.
  append(arguments, {sizeBefore, sizeAfter, /*27*/ sizeBefore != sizeAfter});
  // Place 31 leaves cluster sizes uncompared when the file system changes, for then they belong to
  // different formats.
  append(
      arguments,
      {formatSizeText(before.clusterSize, kilobytesUnit), formatSizeText(after.clusterSize, kilobytesUnit),
       /*30*/ resizer::IsWindowsFamily(after.fileSystem),
       /*31*/ keepsType && resizer::IsCommonResizeType(after.fileSystem) && before.clusterSize != after.clusterSize});
  // A number of FATs means something in the FAT family alone, so both sides must belong to it
  // before a difference counts. Place 37 does the same for ext and its inodes.
  append(arguments, {before.fatCount, after.fatCount,
                     /*34*/ both(resizer::IsFATFamily) && before.fatCount != after.fatCount});
  append(arguments, {formatSizeText(before.bytesPerInode, bytesUnit), formatSizeText(after.bytesPerInode, bytesUnit),
                     /*37*/ both(resizer::IsExtFamily) && before.bytesPerInode != after.bytesPerInode});
  append(arguments, {before.rootEntries, after.rootEntries,
                     /*40*/ keepsType && before.rootEntries != after.rootEntries, /*41*/ before.type != 0});
  append(arguments, {letterText(before), letterText(after), /*44*/ before.letter != after.letter});
  // The device name of the before state is shown only with Linux names, and only when it has one.
  append(arguments, {/*45*/ after.hasLinuxNames && !before.deviceName.isEmpty(), escaped(before.deviceName),
                     /*47*/ before.deviceName != after.deviceName, escaped(after.deviceName),
                     /*49*/ after.hasLinuxNames});
  return formatted(Text::partitionLine, arguments);
}

String formatLabelLetterChange(const OperationStates& s) {
  // Letters that aren't shown can't make a change either. The labels go in unescaped, because the
  // detail is plain text.
  const bool hasLetters = showsLetters(s);
  const bool changes = s.before.label != s.after.label || (hasLetters && s.before.letter != s.after.letter);
  return formatted(Text::partitionDetail,
                   {changes, s.before.label, s.after.label, hasLetters, letterText(s.before), letterText(s.after)});
}

/// The two partitions of a merge and their result, and whether they differ.
template <class TextOf>
void appendThree(std::vector<Variant>& arguments, const OperationStates& s, TextOf text) {
  const auto before = text(s.before), second = text(s.second), after = text(s.after);
  // The flag compares the texts as they will be shown, so values that are formatted alike count as
  // the same.
  append(arguments, {before, second, after, !(before == second && before == after)});
}

String mergeLine(const Operation& operation, std::vector<Variant> arguments) {
  using State = const PartitionState&;
  const OperationStates& s = operation.states;
  const auto all = [&](auto holds) { return holds(s.before) && holds(s.second) && holds(s.after); };
  const auto any = [&](auto holds) { return holds(s.before) || holds(s.second) || holds(s.after); };
  const auto allOf = [&](bool (*isFamily)(std::uint32_t)) {
    return all([&](State state) { return isFamily(state.fileSystem); });
  };
  const auto isSame = [&](auto PartitionState::*member) {
    return s.before.*member == s.second.*member && s.before.*member == s.after.*member;
  };
  // The clusters and root entries of the three are compared under this condition, since different
  // file systems would differ in them anyway.
  const bool isOneType = isSame(&PartitionState::fileSystem);
  const Processor::SizeUnit unit = commonUnit(s);

  // The disks take the places 4 to 7: three names and the flag. From here the order is before,
  // second, after.
  appendThree(arguments, s, [](State state) { return escaped(state.diskName); });
  append(arguments,
         {letterText(s.before), letterText(s.second), letterText(s.after), /*11*/ showsLetters(s) || s.second.letter});
  // Place 21 is set when some type doesn't fit its file system and the three types aren't all the
  // same.
  append(arguments, {0, formatMbrTypeText(s.before.type), 0, 0, formatMbrTypeText(s.second.type), 0, 0,
                     formatMbrTypeText(s.after.type), 0, /*21*/ !all(typeFits) && !isSame(&PartitionState::type)});
  appendThree(arguments, s, [](State state) { return state.fileSystemName; });

  // The line is made of two patterns. The second has its own arguments, so the numbers in the
  // comments start again from 0.
  std::vector<Variant> rest;
  appendThree(rest, s, [](State state) { return escaped(state.label); });
  append(rest, {/*4*/ any(hasLabel)});
  append(rest, {formatSizeText(s.before.size, unit), formatSizeText(s.second.size, unit),
                formatSizeText(s.after.size, unit)});
  const auto clusters = [](State state) { return formatSizeText(state.clusterSize, Processor::kilobytesUnit); };
  append(rest, {clusters(s.before), clusters(s.second), clusters(s.after),
                /*11*/ resizer::IsWindowsFamily(s.after.fileSystem),
                /*12*/ isOneType && !isSame(&PartitionState::clusterSize)});
  append(rest, {s.before.fatCount, s.second.fatCount, s.after.fatCount,
                /*16*/ allOf(resizer::IsFATFamily) && !isSame(&PartitionState::fatCount)});
  const auto inodes = [](State state) { return formatSizeText(state.bytesPerInode, Processor::bytesUnit); };
  append(rest, {inodes(s.before), inodes(s.second), inodes(s.after),
                /*20*/ allOf(resizer::IsExtFamily) && !isSame(&PartitionState::bytesPerInode)});
  // FAT32 has no root directory of fixed size, so a difference counts for FAT16 alone, and only
  // when all three have that file system.
  append(rest,
         {s.before.rootEntries, s.second.rootEntries, s.after.rootEntries,
          /*24*/ isOneType && s.after.fileSystem == resizer::FSType::fat16 && !isSame(&PartitionState::rootEntries)});
  return formatted(Text::mergeLine, arguments) + formatted(Text::mergeLineEnd, rest);
}

/// Only its handler knows what a caller's own value means.
OperationTextLine describeUserValue(const Operation& operation, std::size_t number, std::size_t count) {
  OperationTextLine line{{}, {}, {}, operation.kind, operation.weight};
  // A copy, since the title of the handler goes in before the arguments are made and is escaped
  // there like others. Without a handler the title stays empty, but the line is still made and the
  // numbering has no hole.
  Operation named = operation;
  if (const OperationTextHandler* handler = findOperationTextHandler(operation.userValue)) {
    named.titleText = handler->getTitle();
    line.title = handler->getDetail();
  }
  line.line = formatted(Text::titleLine, titleArguments(named, number, count));
  return line;
}

OperationTextLine describe(const Operation& operation, std::size_t number, std::size_t count) {
  if (operation.kind == Do::setUserValue) return describeUserValue(operation, number, count);
  OperationTextLine line{{}, operation.titleText, {}, operation.kind, operation.weight};
  const OperationStates& s = operation.states;
  // Each shape continues this vector, so the title's four arguments come first in every pattern.
  std::vector<Variant> arguments = titleArguments(operation, number, count);
  switch (operation.title.shape) {
    case OperationShape::titleOnly:
      line.line = formatted(Text::titleLine, arguments);
      break;
    case OperationShape::disk:
      appendDisks(arguments, operation);
      line.line = formatted(Text::diskLine, arguments);
      line.detail = formatted(Text::diskDetail, {changesDisk(s), s.before.diskName, s.after.diskName});
      break;
    case OperationShape::partition:
      line.line =
          s.isMerge ? mergeLine(operation, std::move(arguments)) : partitionLine(operation, std::move(arguments));
      // The detail tells of one partition before and after, which has no room for the two sources
      // of a merge. There it stays empty.
      if (!s.isMerge) line.detail = formatLabelLetterChange(s);
      break;
  }
  return line;
}

}  // namespace

std::vector<OperationTextLine> describeQueuedOperations(Review reviewed) {
  // Stands outside the block below, so it is destroyed after the review mode has ended.
  const SelectionGuard guard;
  std::vector<Operation> operations;
  {
    const ReviewMode review(reviewed);
    // An argument of 0 goes to the first record and 1 to the next. With an empty queue the loop
    // doesn't run, and the result is an empty list.
    for (lu_api_set(Do::moveReviewCursor, 0); lu_api_get(Ask::hasRecord); lu_api_set(Do::moveReviewCursor, 1)) {
      operations.push_back(readOperation());
    }
  }
  std::vector<OperationTextLine> lines;
  for (const Operation& operation : operations) {
    // Numbers begin at 1, as do the positions of the list's cursor.
    lines.push_back(describe(operation, lines.size() + 1, operations.size()));
  }
  return lines;
}

void buildOperationTexts(std::size_t position, Review review) {
  // Has to come before the seek, for assigning sets the cursor back to 0. A position behind the
  // last line ends at the last.
  operationTexts().assign(describeQueuedOperations(review));
  operationTexts().seekOperationText(position);
}

}  // namespace LuProcessor
