/*
 * Opens the computer's disks in the engine and sorts them into those that can be searched and
 * those that can't, with a line of mark-up for what the user should know. openDisks() opens
 * everything anew, then has addListedDisks() walk the engine's disks and addRefusedDisks() try the
 * drives themselves, both adding to one Disks. A single usable disk is enough to go on; without
 * one, the counts decide which problem is told. describeLeftOutDisks() repeats only the two walks,
 * so the computer must be open already.
 */
#include "app/wizard/opened_disks.h"

#include "app/recovery/search_region.h"
#include "app/wizard/rights.h"
#include "common/error_codes.h"
#include "common/escape_markup.h"
#include "engine/lu_api.h"
#include "engine/model/stddisk.h"
#include "operations/computer_check.h"
#include "operations/open_computer.h"
#include "operations/partition_name.h"
#include "platform/linux/voltrax.h"
#include "processor/message_format.h"
#include "texts/left_out.h"
#include "texts/recovery.h"

namespace Do = EngineCommand;
namespace Ask = EngineQuery;

namespace {

// Names and reasons are escaped because the result is mark-up, and a "<" in them would otherwise
// be read as a tag.
Common::WString fill(TextId text, const Common::WString& name, const Common::WString& reason = {}) {
  return Processor::formatMessage(catalogueTexts[text], {escapeMarkup(name), escapeMarkup(reason)}).toWString();
}

struct Disks {
  // A forbidden disk is counted as unreadable too.
  unsigned usable = 0, unreadable = 0, forbidden = 0;
  Common::WString others;  // a line for each

  void addLine(const Common::WString& line) { others += (others.empty() ? u"" : u"\n") + line; }
};

void addListedDisks(Disks& disks) {
  // From selection 0, nextDisk steps to the first disk, and the walk ends when no disk is selected
  // any more. An earlier selection of the caller's is lost.
  lu_api_set(Do::selectDisk, 0);
  for (lu_api_set(Do::nextDisk, 0); lu_api_get(Ask::disk); lu_api_set(Do::nextDisk, 0)) {
    const auto* disk = reinterpret_cast<const stddisk*>(lu_api_get(Ask::diskObject));
    // The first reason that fits is the only one told, and an unreadable layout comes first,
    // before the later branches look at what the disk holds.
    if (!disk || !lu_api_get(Ask::diskOpen) || disk->getLayout().state.error.failed()) {
      ++disks.unreadable;
      disks.addLine(fill(Text::diskUnreadable, LuProcessor::getDiskName().toWString()));
    } else if (lu_api_get(Ask::coveringType) != 0 && disk->getLayout().state.isStartUnread) {
      disks.addLine(fill(Text::dynamicStartUnreadable, LuProcessor::getDiskName().toWString()));
    } else if (lu_api_get(Ask::coveringType) != 0) {
      disks.addLine(fill(Text::diskIsForeign, LuProcessor::getDiskName().toWString()));
    } else if (const auto* kind = reinterpret_cast<const char16_t*>(lu_api_get(Ask::diskForeignKind))) {
      // Written to the wrong disk, it covers only the start. Any other volume may need the whole disk.
      const TextId text = kind == std::u16string_view(u"ISO 9660") ? Text::diskIsDiscImage : Text::diskIsOneVolume;
      disks.addLine(fill(text, LuProcessor::getDiskName().toWString(), kind));
    } else if (lu_api_get(Ask::diskInUse)) {
      disks.addLine(fill(Text::diskIsInUse, LuProcessor::getDiskName().toWString()));
    } else {
      ++disks.usable;
      const LayoutState& state = disk->getLayout().state;
      // Such a disk still counts as usable, so a line in others doesn't always mean that the disk
      // was left out.
      if (state.isStartUnread && state.origin == TableOrigin::disk) {
        const TextId text = state.style == layoutGpt ? Text::gptStartUnreadable : Text::volumeStartUnreadable;
        disks.addLine(fill(text, LuProcessor::getDiskName().toWString()));
      }
    }
  }
}

/// The engine lists no disk that can't be opened, but the user sees it in the computer.
void addRefusedDisks(Disks& disks) {
  std::uint32_t count = 0;
  if (vxGetDrives(count).failed()) return;
  for (std::uint32_t number = 1; number <= count; ++number) {
    VxDriveHandle drive;
    const Common::Error refusal = vxOpenDrive(number, drive);
    constexpr std::uint32_t noSuchFile = 2, notReady = 21;  // it was unplugged, or has no medium
    if (refusal.ok() || vxStatus(refusal) == noSuchFile || vxStatus(refusal) == notReady) continue;
    ++disks.unreadable;
    // Counted apart, since openDisks() then explains the missing rights.
    if (vxStatus(refusal) == VxStatus::accessDenied) ++disks.forbidden;
    disks.addLine(fill(Text::diskRefused, refusal.describe(), refusal.cause().describe()));
  }
}

}  // namespace

Common::WString describeLeftOutDisks() {
  Disks disks;
  addListedDisks(disks);
  addRefusedDisks(disks);
  return disks.others;
}

OpenedDisks openDisks() {
  LuProcessor::closeComputer();
  Common::Error error;
  LuProcessor::openComputer(0, error);

  OpenedDisks opened;
  const auto problem = LuProcessor::findComputerProblem(error);
  // Looked for before the general case, which would show only the problem's own caption and text.
  if (problem && problem->error.find(Common::ErrorCode::noRightsToDisks).failed()) {
    opened.problem = describeMissingRights();
    return opened;
  }
  if (problem && problem->error.failed()) {
    opened.problem = u"<b>" + problem->caption.toWString() + u"</b>\n\n" + escapeMarkup(problem->text);
    return opened;
  }
  Disks disks;
  addListedDisks(disks);
  addRefusedDisks(disks);
  // The lines about the other disks become a mere note here. Below, where no disk is usable, they
  // are part of the problem: with two refused, one of them for lack of rights, the text on rights
  // comes first and both lines follow.
  if (disks.usable) {
    opened.leftOut = disks.others;
    opened.hasFreeSpace = !collectSearchRegions().empty();
  } else if (disks.others.empty()) {
    opened.problem = catalogueTexts[Text::noDiskFound];
  } else if (disks.forbidden) {
    opened.problem = describeMissingRights() + u"\n\n" + disks.others;
  } else {
    opened.problem =
        Processor::formatMessage(catalogueTexts[Text::noDiskSearchable], {disks.others, disks.unreadable}).toWString();
  }
  return opened;
}
