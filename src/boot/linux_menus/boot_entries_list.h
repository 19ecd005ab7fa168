// Finds, in the menu entries of a configuration, the lines that start a Linux or another loader. Listing them changes
// none.
#pragma once

#include "boot/grub_config/config.h"
#include "boot/linux_menus/boot_entry.h"
#include "boot/linux_menus/location_parser.h"
#include "boot/views/basic_iterator.h"

namespace RestoreAnywhere {

class BootEntriesList : public std::vector<BootEntryPtr> {
 public:
  virtual ~BootEntriesList() = default;

  void build(Grub::Config& config);
  /// Those that start another loader, such as Windows'.
  std::vector<BootEntryPtr> others;
  /// Appends an entry, or none.
  virtual void ExtractOSBootEntry(Grub::MenuEntry& entry) = 0;

 protected:
  /// Notes the command under the part that it plays.
  virtual void take(const Grub::CommandPtr& command, EntryCommands& commands) const = 0;
  /// The entry's own, and a root that was set before it, outside of any entry.
  EntryCommands collect(const Grub::MenuEntry& entry) const;

  Grub::Dialect dialect_ = Grub::Legacy;

 private:
  EntryCommands outside_;
};

class GrubBootEntriesList final : public BootEntriesList {
 public:
  GrubBootEntriesList(ParserPtr parser, UefiDiskMap disks) : parser_(std::move(parser)), disks_(std::move(disks)) {}

  void ExtractOSBootEntry(Grub::MenuEntry& entry) override;
  /// Empty when a part is unusable.
  BootEntryPtr CreateBootEntry(const EntryCommands& commands, const UefiDiskMap& disks) const;

  /// Takes the device off the command's path and, where `root` is empty, makes it a root line behind the title.
  Common::Error attachPathDevice(Grub::Command& command, Grub::MenuEntry& entry, Grub::CommandPtr& root) const;
  /// `device` is empty when the path has none that is understood.
  Common::Error detachPathDevice(Grub::Command& command, std::string& device) const;

 private:
  void take(const Grub::CommandPtr& command, EntryCommands& commands) const override;

  ParserPtr parser_;
  UefiDiskMap disks_;
};

class ELiloBootEntriesList final : public BootEntriesList {
 public:
  /// Throws for an entry that has all its lines, but no value in one.
  void ExtractOSBootEntry(Grub::MenuEntry& entry) override;

 private:
  void take(const Grub::CommandPtr& command, EntryCommands& commands) const override;
};

std::shared_ptr<BootEntriesList> createBootEntriesList(Grub::Config& config, const ParserPtr& parser,
                                                       const UefiDiskMap& disks);

using ValuesIterator = kel::basic_iterator<BootEntry>;
using BootEntriesIteratorImpl = kel::ListIterator<BootEntry>;

/// False for another command.
bool readDeviceLine(const Grub::Command& command, std::uint32_t& disk, UefiLocationParameters& node);

}  // namespace RestoreAnywhere
