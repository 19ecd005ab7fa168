/*
 * Looks up the help's path under the machine's registry key; a missing resource string, key or
 * value, or a value that isn't text, gives an empty path.
 */
#include "app/wizard/help_file.h"

#include "platform/windows/registry.h"
#include "processor/resource_string.h"

Common::WString findHelpFile() {
  const char16_t* path = Processor::loadResourceString("registry_settings");
  const char16_t* name = Processor::loadResourceString("chm_path");
  const auto key = path && name ? Fdisk::openLiveRegistryKey(Fdisk::RegRoot::machine, path, true) : nullptr;
  const auto value = key ? key->value(name) : nullptr;
  if (!value) return {};
  const auto file = value->get();
  return file.holds<Common::WString>() ? file.get<Common::WString>() : Common::WString();
}
