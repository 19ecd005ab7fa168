#include "gui/frame/fxq_registry.h"

#include "platform/windows/registry_settings.h"

Common::WString readRegistryString(const RegistryLocation& location, Common::WStringView subKey,
                                   const char16_t* valueName, Common::WStringView otherwise) {
  return Windows::Registry(location.root, location.path).getString(subKey, valueName, otherwise);
}
