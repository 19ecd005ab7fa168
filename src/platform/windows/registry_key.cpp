#include "platform/windows/registry_key.h"

#include "platform/windows/registry.h"

namespace Processor {

CountedPtr<RegistryKey> RegistryKey::openKey(Common::WStringView path) const {
  Common::WString whole = (path_.empty() ? path_ : path_ + u'\\') + Common::WString(path);
  if (!Fdisk::openLiveRegistryKey(root_, whole.c_str(), true)) return nullptr;
  return makeCounted<RegistryKey>(root_, std::move(whole));
}

Variant RegistryKey::getValue(const char16_t* name) const {
  const auto key = Fdisk::openLiveRegistryKey(root_, path_.c_str(), true);
  const auto value = key ? key->value(name) : nullptr;
  if (!value) return {};
  const Fdisk::NamedVars::Var data = value->get();
  if (data.holds<Common::WString>()) return data.get<Common::WString>();
  if (data.holds<Fdisk::ULong>()) return std::uint32_t{data.get<Fdisk::ULong>()};
  return data.holds<std::uint64_t>() ? Variant(data.get<std::uint64_t>()) : Variant();
}

CountedPtr<RegistryKey> openRegistryRoot(unsigned root) {
  constexpr std::uint32_t roots[] = {Fdisk::RegRoot::user, Fdisk::RegRoot::machine, Fdisk::RegRoot::classes};
  if (root >= std::size(roots)) return nullptr;
  return makeCounted<RegistryKey>(roots[root], Common::WString());
}

}  // namespace Processor
