/*
 * Splits the list at its commas and adds up what the delay-load controller answers for each name.
 */
#include "app/application/library_list.h"

#include "common/text.h"
#include "platform/windows/delay_load_controller.h"

unsigned registerLibraries(std::string_view names) {
  unsigned known = 0;
  while (!names.empty()) {
    const std::string_view name = names.substr(0, names.find(','));
    // Without min, a last name that has no comma would overrun.
    names.remove_prefix(std::min(name.size() + 1, names.size()));
    known += Windows::DelayLoadController::instance().registerLibrary(Common::fromUtf8(name) + u".dll");
  }
  return known;
}
