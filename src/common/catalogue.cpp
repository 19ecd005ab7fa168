#include "common/catalogue.h"

#include <algorithm>
#include <iterator>
#include <string_view>

extern const char16_t* const catalogueData[];

const MessageCatalogue catalogueTexts;

const char16_t* MessageCatalogue::operator[](std::size_t number) const {
  return number < size ? catalogueData[number] : u"";
}

const char16_t* lookupCatalogueText(const char* key) {
  // The texts 0 to 13.
  constexpr std::string_view keys[] = {
      "TEXT_EXIT",         "TEXT_EXIT_DESC",    "TEXT_MENU_ABOUT",    "TEXT_MENU_CONTENTS",  "TEXT_MENU_EXIT",
      "TEXT_MENU_HELP",    "TEXT_MENU_OPTIONS", "TEXT_MENU_SETTINGS", "TEXT_MENU_STATUSBAR", "TEXT_MENU_TOOLS",
      "TEXT_MENU_UPGRADE", "TEXT_MENU_VIEW",    "TEXT_OPTIONS",       "TEXT_OPTIONS_DESC"};
  const auto* found = std::find(std::begin(keys), std::end(keys), std::string_view(key ? key : ""));
  return found == std::end(keys) ? nullptr : catalogueTexts[static_cast<std::size_t>(found - keys)];
}
