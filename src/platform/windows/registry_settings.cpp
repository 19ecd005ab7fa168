#include "platform/windows/registry_settings.h"

#include "platform/windows/layer.h"
#include "platform/windows/registry.h"

namespace Windows {

using Common::WString;
using Common::WStringView;

WString Registry::path(WStringView key) const {
  if (basePath_.empty() || key.empty()) return basePath_ + WString(key);
  return basePath_ + u'\\' + WString(key);
}

WString Registry::getString(WStringView key, const char16_t* value, WStringView fallback) const {
  const auto opened = Fdisk::openLiveRegistryKey(root_, path(key).c_str(), true);
  const Fdisk::NamedVars::Var stored = opened ? opened->value(value)->get() : Fdisk::NamedVars::Var();
  if (!stored.holds<WString>() || stored.get<WString>().empty()) return WString(fallback);
  return LayerNT::instance().ExpandEnvironmentStringsW(stored.get<WString>());
}

bool Registry::setString(WStringView key, const char16_t* value, WStringView text) const {
  const auto opened = Fdisk::openLiveRegistryKey(root_, path(key).c_str(), false);
  return opened && opened->value(value)->set({"SZ", WString(text)});
}

std::uint32_t Registry::getUInt(WStringView key, const char16_t* value, std::uint32_t fallback) const {
  const auto opened = Fdisk::openLiveRegistryKey(root_, path(key).c_str(), true);
  const Fdisk::NamedVars::Var stored = opened ? opened->value(value)->get() : Fdisk::NamedVars::Var();
  return stored.holds<Fdisk::ULong>() ? std::uint32_t{stored.get<Fdisk::ULong>()} : fallback;
}

}  // namespace Windows
