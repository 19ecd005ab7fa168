// Salvadex: finds lost partitions and puts them back.

#include <cstdio>
#include <cstdlib>

#include "app/application/library_list.h"
#include "app/application/recover_app.h"
#include "app/wizard/recover_wizard.h"
#include "app/wizard/rights.h"
#include "common/text.h"
#include "gui/frame/instance_socket.h"
#include "platform/toolkit/fx_look.h"
#include "platform/toolkit/fx_tooltip.h"
#include "texts/language.h"
#include "texts/recovery.h"

/// Old file systems keep their labels in the code page of the Windows that wrote them.
static void useLanguageOfLabels() {
  for (const char* name : {"LC_ALL", "LC_CTYPE", "LANG"}) {
    const char* locale = std::getenv(name);
    if (locale && *locale) return Common::setOemCodePage(Common::oemCodePageOf(locale));
  }
}

/// On a text console Qt would advise to install the program again.
static bool hasDesktop() {
  return std::getenv("DISPLAY") || std::getenv("WAYLAND_DISPLAY") || std::getenv("QT_QPA_PLATFORM");
}

int main(int argc, char** argv) {
  registerLibraries("icu38,gc,thread_pool,libcrypto10,voltrax,");
  takeHandedSettings(argc, argv);
  useLanguageOfLabels();
  if (!hasDesktop()) {
    std::fprintf(stderr, "%s\n", Common::toUtf8(catalogueTexts[Text::noDesktop]).c_str());
    return 1;
  }
  // Whoever works on disk images may do so several times at once.
  const char* instance = std::getenv("SALVADEX_DISKS") ? "" : "RECOVER";
  if (needsRights()) {
    // Nobody types a password for a window that is open already.
    if (InstanceSocket::tellRunning(instance, {argv, argv + argc})) return 1;
    // Root has no part in the user's desktop and can't ask it.
    setenv("SALVADEX_LOOK", fxDesktopLook() == FXLook::dark ? "dark" : "light", 1);
    // Without rights the window opens all the same, and says what to do.
    if (const std::optional<int> code = runWithRights()) return *code;
  }

  recover_app app(catalogueTexts[Text::productName], catalogueTexts[Text::vendorName], instance);
  app.init(argc, argv);
  app.create();
  {
    FXTooltip tips(&app);
    tips.create();
    recover_wizard wizard(&app);
    wizard.execute(PLACEMENT_SCREEN);
  }
  app.destroy();
  return 0;
}
