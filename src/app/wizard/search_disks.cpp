/*
 * Locks the disks for a search and asks the user about those that another program holds.
 * lockDisks() does the locking on the engine's thread and lockSearchDisks() repeats it until the
 * user is content or gives up. The locks travel inside the regions, so whoever holds the regions
 * holds the disks.
 */
#include "app/wizard/search_disks.h"

#include "app/wizard/recovery_texts.h"
#include "common/escape_markup.h"
#include "engine/lu_api.h"
#include "gui/dialogs/fxq_message_box.h"
#include "gui/frame/fx_quorvex_app.h"
#include "gui/wizard/fxq_wizard_dialog.h"
#include "operations/partition_name.h"
#include "texts/dialogs.h"
#include "texts/recovery.h"

using Common::WString;
using Box = FXQMessageBox;

static SearchDisks lockDisks() {
  readTablesAnew();  // what the last search found nothing under may be deleted by now
  std::vector<LockedDisk> held;
  // Fills held on the way: the disks that couldn't be had, with the programs that have them.
  SearchDisks disks{collectSearchRegions(&held), {}};
  for (const LockedDisk& disk : held) {
    const WString program = disk.program.empty() ? WString(catalogueTexts[Text::anotherProgram]) : disk.program;
    const WString name = LuProcessor::getDiskName(static_cast<std::uint32_t>(disk.disk)).toWString();
    if (!disks.otherPrograms.empty()) disks.otherPrograms += u'\n';
    disks.otherPrograms += fillText(Text::diskInUse, escapeMarkup(name), escapeMarkup(program));
  }
  return disks;
}

std::optional<SearchDisks> lockSearchDisks(FXQWizardDialog& wizard) {
  FXQuorvexApp& app = *FXQuorvexApp::instance();
  while (true) {
    auto disks = app.runEngineJob<SearchDisks>(catalogueTexts[Text::readingDisks], lockDisks, true);
    if (!disks || disks->otherPrograms.empty()) return disks;
    // Going on makes sense only if some region could be had. Otherwise its button is missing and
    // the advice differs.
    const bool canGoOn = !disks->regions.empty();
    const WString advice = catalogueTexts[canGoOn ? Text::closeProgramOrGoOn : Text::closeProgram];
    const std::uint32_t answer =
        Box::show({.owner = &wizard,
                   .flags = Box::kindWarning,
                   .text = paragraphs({disks->otherPrograms, advice}),
                   .buttons = Box::buttonTryAgain | Box::buttonCancel | (canGoOn ? Box::buttonCustom1 : 0u),
                   .customButtons = catalogueTexts[Text::goOnWithoutDisk]});
    // Returns with the locks of the remaining disks still held.
    if (answer & Box::buttonCustom1) return disks;
    // The disks are unlocked where they were locked.
    app.runEngineJob({}, [regions = std::move(disks->regions)] {});
    // Whatever isn't a wish to try again, ends it.
    if (!(answer & Box::buttonTryAgain)) return std::nullopt;
  }
}
