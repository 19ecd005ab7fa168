#include "boot/linux_menus/boot_entries_list.h"

#include <algorithm>

#include "boot/linux_mapping/retarget_errors.h"
#include "boot/linux_menus/elilo_boot_entry.h"
#include "boot/linux_menus/grub_boot_entry.h"
#include "boot/views/trace.h"
#include "texts/linux_files.h"

namespace RestoreAnywhere {
namespace {

using Common::Error;
using Grub::CommandPtr;

std::string textOf(Grub::StringEntry* item, std::string fallback = {}) {
  if (item) item->getText(fallback);
  return fallback;
}

bool isNamed(const Grub::Command& command, std::string_view name) {
  std::string own;
  return command.getName(own).ok() && own == name;
}

/// "--set" alone means "--set=root".
bool setsRoot(const Grub::Arguments& search) {
  return std::ranges::any_of(search,
                             [](const auto& each) { return each == "--set=root" || each == "--set" || each == "-s"; });
}

}  // namespace

bool readDeviceLine(const Grub::Command& command, std::uint32_t& disk, UefiLocationParameters& node) {
  return isNamed(command, "device") && parseDeviceCommand(command, disk, node);
}

void BootEntriesList::build(Grub::Config& config) {
  dialect_ = config.dialect();
  outside_ = {};
  for (const Grub::EntryPtr& item : config) {
    if (item->type() == Grub::KindCommand) take(std::static_pointer_cast<Grub::Command>(item), outside_);
    if (item->type() != Grub::KindMenuEntry) continue;
    traceDetail(u"BootEntriesList:MenuEntry: '{0}'", {textOf(item.get())});
    ExtractOSBootEntry(static_cast<Grub::MenuEntry&>(*item));
  }
}

EntryCommands BootEntriesList::collect(const Grub::MenuEntry& entry) const {
  EntryCommands commands{.root = outside_.root, .search = outside_.search, .append = outside_.append};
  for (const CommandPtr& command : entry.commands()) take(command, commands);
  if (!commands.initrd) traceStep(Text::entryHasNoInitrd, {textOf(commands.title.get())});
  return commands;
}

std::shared_ptr<BootEntriesList> createBootEntriesList(Grub::Config& config, const ParserPtr& parser,
                                                       const UefiDiskMap& disks) {
  std::shared_ptr<BootEntriesList> list = std::make_shared<ELiloBootEntriesList>();
  if (config.dialect() != Grub::Elilo) list = std::make_shared<GrubBootEntriesList>(parser, disks);
  list->build(config);
  return list;
}

// GRUB

void GrubBootEntriesList::take(const CommandPtr& command, EntryCommands& commands) const {
  switch (command->token()) {
    case Grub::KeywordTitle:
      commands.title = command;
      break;
    case Grub::KeywordKernel:
    case Grub::KeywordLinux16:
    case Grub::KeywordLinuxEfi:
      if (commands.kernel) commands.earlierKernels.push_back(commands.kernel);
      commands.kernel = command;
      break;
    case Grub::KeywordInitrd:
    case Grub::KeywordInitrdEfi:
    case Grub::KeywordInitrd16:
      commands.initrd = command;
      break;
    case Grub::KeywordChainloader:
      commands.chainloader = command;
      break;
    case Grub::KeywordModule:  // of a hypervisor
    case Grub::KeywordModule2:
      (findOptionValue(argumentsOf(command), rootOption).empty() ? commands.initrd : commands.kernel) = command;
      break;
    case Grub::KeywordRoot:
      commands.root = command;
      commands.search = nullptr;
      break;
    case Grub::KeywordFind:
      if (setsRoot(argumentsOf(command))) commands.search = command;
      break;
    default:
      break;
  }
}

// An entry that names no root takes its files from the loader's partition, and its root= may miss like any other.
void GrubBootEntriesList::ExtractOSBootEntry(Grub::MenuEntry& entry) {
  EntryCommands commands = collect(entry);
  if (!commands.kernel) commands.kernel = commands.chainloader;
  const std::string title = textOf(commands.title.get());
  if (!commands.title || !commands.kernel) return traceDetail(u"ExtractOSBootEntry: '{0}' FAIL, no info.", {title});

  UefiDiskMap disks = disks_;
  for (const CommandPtr& command : entry.commands()) {
    std::uint32_t disk = 0;
    if (UefiLocationParameters node; readDeviceLine(*command, disk, node)) disks[disk] = node;
  }
  const BootEntryPtr made = CreateBootEntry(commands, disks);
  if (!made) return traceDetail(u"ExtractOSBootEntry:CreateBootEntry '{0}' FAIL", {title});
  (made->isChainloader() ? others : *this).push_back(made);
  traceDetail(u"ExtractOSBootEntry:CreateBootEntry '{0}' OK", {title});
}

BootEntryPtr GrubBootEntriesList::CreateBootEntry(const EntryCommands& commands, const UefiDiskMap& disks) const try {
  return std::make_shared<BootEntryImpl>(dialect_, commands, parser_, disks);
} catch (const Error& error) {
  const std::string title = textOf(commands.title.get(), "Unknown title");
  kel::traceFailure(makeError(RetargetError::entryIncomplete, Text::bootEntryNotCreated, {title}).setCause(error));
  return nullptr;
}

Error GrubBootEntriesList::detachPathDevice(Grub::Command& command, std::string& device) const {
  device.clear();
  Grub::Arguments arguments;
  if (const Error error = command.getArguments(arguments); error.failed()) {
    return makeError(RetargetError::argumentsUnreadable, Text::commandArgumentsUnreadable).setCause(error);
  }
  const std::string found = arguments.empty() ? "" : leadingDeviceOf(arguments.front());
  if (Location location; found.empty() || !parser_->parse(found, location)) return {};
  device = found;
  arguments.front().erase(0, device.size());
  command.editArguments(arguments);
  return {};
}

Error GrubBootEntriesList::attachPathDevice(Grub::Command& command, Grub::MenuEntry& entry, CommandPtr& root) const {
  if (entry.begin() == entry.end()) return makeError(RetargetError::entryIncomplete, Text::menuEntryIsEmpty);
  std::string device;
  if (const Error error = detachPathDevice(command, device); error.failed()) {
    return makeError(RetargetError::deviceNotDetached, Text::pathDeviceNotDetached).setCause(error);
  }
  if (device.empty() || root) return {};
  if (const Error error = entry.insert(std::next(entry.begin()), makeCommand(Grub::KeywordRoot, device));
      error.failed()) {
    return makeError(RetargetError::rootNotInserted, Text::rootCommandNotInserted).setCause(error);
  }
  root = std::static_pointer_cast<Grub::Command>(*std::next(entry.begin()));
  return {};
}

// ELILO

void ELiloBootEntriesList::take(const CommandPtr& command, EntryCommands& commands) const {
  const Grub::KeywordId token = command->token();
  if (token == Grub::KeywordTitle) commands.title = command;
  if (token == Grub::KeywordKernel) commands.kernel = command;
  if (token == Grub::KeywordInitrd) commands.initrd = command;
  if (token == Grub::KeywordRoot) commands.root = command;
  if (isNamed(*command, "append")) commands.append = command;
}

void ELiloBootEntriesList::ExtractOSBootEntry(Grub::MenuEntry& entry) {
  EntryCommands commands = collect(entry);
  const std::string title = textOf(commands.title.get(), "Unknown title");
  if (!commands.title) commands.title = commands.kernel;  // as ELILO itself calls it then
  const std::string append = firstArgumentOf(commands.append);
  const bool hasRoot = commands.root || !findOptionValue(splitAppendValue(append), rootOption).empty();
  if (!commands.kernel || !hasRoot) return traceDetail(u"ELILO ExtractOSBootEntry: '{0}' FAIL, no info.", {title});
  push_back(std::make_shared<ELiloBootEntry>(commands));
  traceDetail(u"ELILO ExtractOSBootEntry: Created BootEntry '{0}' successfully.", {title});
}

}  // namespace RestoreAnywhere
