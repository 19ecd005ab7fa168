#include "common/catalogue.h"

#include <algorithm>
#include <string_view>

#include "texts/menus.h"

const MessageCatalogue catalogueTexts;

const char16_t* MessageCatalogue::operator[](TextId id) const {
  const std::span<const Entry> all = entries();
  const auto found = std::ranges::lower_bound(all, id, {}, &Entry::id);
  return found != all.end() && found->id == id ? found->text : u"";
}

const char16_t* lookupCatalogueText(const char* key) {
  constexpr struct {
    std::string_view key;
    TextId text;
  } keyed[] = {{"TEXT_EXIT", Text::exit},
               {"TEXT_EXIT_DESC", Text::exitDescription},
               {"TEXT_MENU_ABOUT", Text::menuAbout},
               {"TEXT_MENU_CONTENTS", Text::menuContents},
               {"TEXT_MENU_EXIT", Text::menuExit},
               {"TEXT_MENU_HELP", Text::menuHelp},
               {"TEXT_MENU_OPTIONS", Text::menuOptions},
               {"TEXT_MENU_SETTINGS", Text::menuSettings},
               {"TEXT_MENU_STATUSBAR", Text::menuStatusBar},
               {"TEXT_MENU_TOOLS", Text::menuTools},
               {"TEXT_MENU_UPGRADE", Text::menuUpgrade},
               {"TEXT_MENU_VIEW", Text::menuView},
               {"TEXT_OPTIONS", Text::options},
               {"TEXT_OPTIONS_DESC", Text::optionsDescription}};
  for (const auto& entry : keyed) {
    if (key && entry.key == key) return catalogueTexts[entry.text];
  }
  return nullptr;
}
