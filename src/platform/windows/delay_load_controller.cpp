#include "platform/windows/delay_load_controller.h"

#include <algorithm>

namespace Windows {

DelayLoadController& DelayLoadController::instance() {
  static DelayLoadController controller;
  return controller;
}

bool DelayLoadController::registerLibrary(Common::WStringView fileName) const {
  constexpr Common::WStringView linked[] = {u"icu38", u"gc", u"thread_pool", u"libcrypto10", u"voltrax", u"resource"};
  constexpr Common::WStringView extension = u".dll";
  Common::WString name(fileName);
  Common::toLower(name);
  if (name.ends_with(extension)) name.resize(name.size() - extension.size());
  return std::ranges::count(linked, name) != 0;
}

}  // namespace Windows
