#include "platform/windows/registry.h"

#include "platform/windows/hive/key.h"
#include "platform/windows/layer.h"

namespace Fdisk {

std::unique_ptr<RegKey> openHiveFile(i_dir& directory, const char16_t* path, bool readOnly, Common::Error* reason) {
  Common::Error error;
  auto hive = Hive::open(directory, path, readOnly, error);
  if (reason) *reason = error;
  return hive ? HiveKey::openRoot(std::move(hive)) : nullptr;
}

std::unique_ptr<RegKey> openLiveRegistryKey(std::uint32_t root, const char16_t* path, bool readOnly) {
  return Windows::LayerNT::instance().openRegistryKey(root, path, readOnly);
}

std::unique_ptr<RegKey> openRegistryKey(std::uint32_t root, const char16_t* path, unsigned) {
  return Windows::LayerNT::instance().isNative() ? openLiveRegistryKey(root, path, false) : nullptr;
}

}  // namespace Fdisk
