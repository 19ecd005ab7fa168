/*
 * Reads and changes an entry of GRUB through its commands. The constructor settles where the files
 * lie: first by a device on the kernel's path, then by the root line, and else it leaves that to
 * the search line. The place is kept in rootLocation_ with partitions counted as the dialect does;
 * rootLocation() and setRootLocation() convert, so callers count from 0. setRootLocation()
 * compares the devices in the lines with rootLocation_, which must therefore keep its old value
 * until the lines are rewritten.
 */
#include "boot/linux_menus/grub_boot_entry.h"

#include <algorithm>

#include "boot/grub/device_names.h"
#include "boot/grub_config/line_tokenizer.h"
#include "boot/linux_files/fs_spec_helper.h"

namespace RestoreAnywhere {

using Grub::Arguments;

/// Options may stand before the file.
static std::size_t fileIndexOf(const Arguments& arguments) {
  const auto file = std::ranges::find_if(arguments, [](const std::string& each) { return !each.starts_with("--"); });
  return file == arguments.end() ? 0 : static_cast<std::size_t>(file - arguments.begin());
}

static std::string fileOf(const Grub::CommandPtr& command) {
  const Arguments arguments = argumentsOf(command);
  return arguments.empty() ? "" : arguments[fileIndexOf(arguments)];
}

static std::string pathOf(const Grub::CommandPtr& command) {
  return kel::stripLeadingSlash(kel::grubPathOf(stripQuotes(fileOf(command))));
}

/// The value of an assignment runs to the end of its line.
static std::string deviceOfRoot(const Grub::CommandPtr& root) {
  std::string word;
  Grub::LineTokenizer(firstArgumentOf(root)).nextToken(" \t;", word);
  return stripQuotes(word);
}

std::string leadingDeviceOf(const std::string& path) {
  const std::string device = kel::grubDeviceOf(path);
  return path.starts_with(device) && path.size() > device.size() ? device : "";
}

BootEntryImpl::BootEntryImpl(Grub::Dialect dialect, EntryCommands commands, ParserPtr parser, UefiDiskMap disks)
    : dialect_(dialect), commands_(std::move(commands)), parser_(std::move(parser)), disks_(std::move(disks)) {
  const Arguments kernel = argumentsOf(commands_.kernel);
  requirePart(!firstArgumentOf(commands_.title).empty(), commands_, "Title");
  // A chainloader needs its file alone, a kernel also a second argument. The kernel command itself
  // must not be null, because isChainloader() asks it for its token.
  requirePart(kernel.size() >= (isChainloader() ? 1 : 2) && !kernel.front().empty(), commands_, "Kernel");
  requirePart(!commands_.initrd || !firstArgumentOf(commands_.initrd).empty(), commands_, "Initrd");
  // A device on the kernel's path wins over the search line, which is dropped so that rootSearch()
  // stays empty. A root line that can't be understood is accepted only beside a search line.
  if (parseDevice(leadingDeviceOf(fileOf(commands_.kernel)), rootLocation_)) {
    commands_.search = nullptr;
  } else if (commands_.root && !parseDevice(deviceOfRoot(commands_.root), rootLocation_)) {
    requirePart(commands_.search != nullptr, commands_, "Root");
  }
}

bool BootEntryImpl::parseDevice(const std::string& text, Location& location) const {
  return !text.empty() && parser_->parseWithUefiMap(text, location, disks_);
}

std::uint32_t BootEntryImpl::firstNumberOf(const Location& location) const {
  // The condition gives 1 or 0: GRUB 2 counts partitions from 1, so its partition 1 is 0 for
  // callers. Location::none is left alone, or the shift would turn it into another number.
  return dialect_ == Grub::Grub2 && location.isOnPlainDisk() && location.partition != Location::none;
}

std::string BootEntryImpl::kernelPath() const { return pathOf(commands_.kernel); }
std::string BootEntryImpl::initrdPath() const { return pathOf(commands_.initrd); }

Location BootEntryImpl::rootLocation() const {
  Location location = rootLocation_;
  location.partition -= firstNumberOf(location);
  return location;
}

std::string BootEntryImpl::rootSearch() const {
  const Arguments arguments = argumentsOf(commands_.search);
  const auto has = [&](const char* option) { return std::ranges::count(arguments, option) != 0; };
  std::string key, before;
  for (const std::string& each : arguments) {
    // The word after a "--hint…" option without "=" is that option's value and not the key, and
    // "root" may be the word after "--set". In "--fs-uuid --set=root --hint-bios hd0,msdos1 12AB"
    // the key is 12AB, and the result "UUID=12AB".
    const bool isHint = before.starts_with("--hint") && before.find('=') == before.npos;
    if (key.empty() && !isHint && each[0] != '-' && each != "root") key = each;
    before = each;
  }
  if (key.empty()) return {};
  return (has("--fs-uuid") || has("-u") ? "UUID=" : has("--label") || has("-l") ? "LABEL=" : "") + stripQuotes(key);
}

bool BootEntryImpl::hasParameter(const std::string& prefix) const {
  return std::ranges::any_of(argumentsOf(commands_.kernel), [&](const auto& each) { return each.starts_with(prefix); });
}

/// Wherever the entry has it with the same value: the kernel takes the last, and the script may run any of the lines.
void BootEntryImpl::setOption(std::string_view option, const std::string& value) {
  const std::string old = std::string(option) + findOptionValue(argumentsOf(commands_.kernel), option);
  const auto edit = [&](const Grub::CommandPtr& kernel) {
    Arguments arguments = argumentsOf(kernel);
    // Whole arguments are compared, so a change of "root=/dev/sda1" doesn't touch
    // "root=/dev/sda10". A line without the option has no match and gets none.
    std::ranges::replace(arguments, old, std::string(option) + value);
    kernel->editArguments(arguments);
  };
  edit(commands_.kernel);
  std::ranges::for_each(commands_.earlierKernels, edit);
}

void BootEntryImpl::removeParameter(const std::string& prefix) {
  Arguments arguments = argumentsOf(commands_.kernel);
  if (std::erase_if(arguments, [&](const auto& each) { return each.starts_with(prefix); })) {
    commands_.kernel->editArguments(arguments);
  }
}

void BootEntryImpl::setRootLocation(const Location& location) {
  Location moved = location;
  moved.partition += firstNumberOf(moved);
  const auto follow = [&](const Grub::CommandPtr& command, const std::string& device) {
    // A missing command gives an empty device, which parseDevice() refuses, so the function
    // returns before using it. A line that names another place stays as it is.
    if (Location named; !parseDevice(device, named) || named != rootLocation_) return;
    Arguments arguments = argumentsOf(command);
    std::string& file = arguments[fileIndexOf(arguments)];
    file.replace(file.find(device), device.size(), respellDevice(device, rootLocation_, moved));
    command->editArguments(arguments);
  };
  follow(commands_.root, deviceOfRoot(commands_.root));
  for (const auto& file : {commands_.kernel, commands_.initrd}) follow(file, leadingDeviceOf(fileOf(file)));
  rootLocation_ = moved;
}

}  // namespace RestoreAnywhere
