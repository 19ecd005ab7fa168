/*
 * Reads arguments, option values and titles out of the commands of a boot entry, where a missing
 * command reads as one without arguments, so that the entries can ask for an optional line without
 * testing it first.
 */
#include "boot/linux_menus/boot_entry.h"

#include "boot/files/texts.h"
#include "boot/linux_mapping/retarget_errors.h"
#include "texts/linux_files.h"

namespace RestoreAnywhere {

Grub::Arguments argumentsOf(const Grub::CommandPtr& command) {
  Grub::Arguments arguments;
  if (const Common::Error error = command ? command->getArguments(arguments) : Common::Error(); error.failed())
    throw error;
  return arguments;
}

std::string firstArgumentOf(const Grub::CommandPtr& command) {
  const Grub::Arguments arguments = argumentsOf(command);
  return arguments.empty() ? "" : arguments.front();
}

std::string findOptionValue(const Grub::Arguments& arguments, std::string_view option) {
  for (const std::string& argument : arguments) {
    // With "root=" the argument "root=/dev/sda2" gives "/dev/sda2". A bare "root=" gives the same
    // empty text as none at all.
    if (argument.starts_with(option)) return argument.substr(option.size());
  }
  return {};
}

Common::WString titleOf(const Grub::CommandPtr& title) {
  const std::string text = firstArgumentOf(title);
  Common::WString wide;
  return Common::utf8ToWide(wide, text.c_str()) ? wide : kel::widenBytes(text);
}

void requirePart(bool isValid, const EntryCommands& commands, const char* part) {
  if (isValid) return;
  throw makeError(RetargetError::entryIncomplete, Text::bootEntryPartInvalid, {firstArgumentOf(commands.title), part});
}

}  // namespace RestoreAnywhere
