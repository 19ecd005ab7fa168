// A computer with its disks: the root of what windows show.
#pragma once

#include <cstdint>
#include <vector>

#include "engine/lu_api.h"
#include "operations/disk.h"

namespace LuProcessor {

/// What this computer is called by those who use it.
Processor::String getComputerName();

class Computer : public DefineItem<Computer, Processor::DefineInterface<0x21278464, Holder>> {
 public:
  /// Reads the engine's current computer, and all disks to the last partition. Takes as long as its slowest disk.
  Computer();

  bool select() override;
  bool isSelected() const override;
  std::uint32_t getNumber() const { return number; }
  ItemKind getKind() const override { return computerItem; }
  bool hasChildren() const override { return true; }
  std::optional<Processor::String> textOf(std::uint32_t column) const override;
  std::uint32_t compareTree(Processor::Interface* other) override;
  std::uint32_t getColor() override { return 3; }
  std::uint32_t getIcon(std::uint32_t) override { return 0; }

  /// The disk with the engine's number; null when there is none.
  Processor::CountedPtr<Disk> findDisk(std::uint32_t diskNumber) const;

  std::uint32_t number = 0;  // the engine's
  Processor::String name;
  std::vector<Processor::CountedPtr<Disk>> disks;
};

/// A computer that a backup archive describes, as it was at one of its backups.
class Archive : public DefineItem<Archive, Processor::DefineInterface<0x28A0C064, Computer>> {
 public:
  /// The engine's current one.
  Archive();

  bool select() override;
  std::uint32_t getArchiveIndex() const { return archiveIndex_; }
  /// Only for the same backup of the same archive.
  std::uint32_t compareTree(Processor::Interface* other) override;

 private:
  const std::uint32_t archiveIndex_;
};

}  // namespace LuProcessor
