// A directory of a FAT volume: its names, and what they stand for.
#pragma once

#include <unordered_map>

#include "fsdrivers/fat/slots.h"
#include "fsdrivers/framework/driver_objects.h"
#include "resizer/fat/names.h"

/// An entry is known by the index of its short name's slot.
class FATDriver::FATDirectory final : public DirectoryObject {
 public:
  using Entry = resizer::Fat::DirectoryEntry;
  using ShortName = resizer::Fat::ShortName;

  /// Cluster 0: the root.
  FATDirectory(FATDriver& driver, std::uint32_t firstCluster);

  IteratorPtr FindByIdentifier(const the_identifier& identifier) override;
  IteratorPtr FindByName(Name name) override;
  IteratorPtr OpenFirstEntry() override;
  std::uint64_t GetSubdirectoryId(Name name) override;
  FilePtr OpenFileByIdentifier(const the_identifier& identifier) override;
  FilePtr OpenFileAt(IteratorObject& entry) override;
  FilePtr OpenFileByName(Name name) override;

  FilePtr CreateFile(Name name) override;
  void RemoveFile(Name name) override;
  void RemoveDirectory(Name name) override;
  void CreateDirectory(Name name) override;
  void Rename(Name name, DirectoryObject& target, Name targetName) override;
  void SetAttributes(Name name, std::uint32_t attributes) override;
  /// An entry that has this short name gets another.
  void SetShortName(Name name, Name shortName) override;
  /// Both are short names, and the second may be empty. The files lose their long ones.
  void MakeFirstFiles(Name first, Name second);

  std::optional<ShortName> FindLabel() const;
  bool EndsWith(std::uint32_t cluster) { return slots_.endsWith(cluster); }

  // For its files and iterators
  FATDriver& driver() const { return driver_; }
  Slots& slots() { return slots_; }
  std::uint32_t clusterOf(const Entry& entry) const { return entry.cluster(driver_.geometry().isFat32()); }
  /// The first entry from there on that a listing shows.
  std::optional<std::uint32_t> NextVisible(std::uint32_t from) const;
  /// Empty when it has none.
  Common::WString LongNameOf(std::uint32_t index) const;
  void NoteClosed(std::uint32_t index) { openFiles_.erase(index); }

 private:
  /// So that filling a large directory doesn't take the square of its size.
  struct NameIndex {
    std::unordered_map<std::string, std::uint32_t> shortNames;
    std::unordered_map<Common::WString, std::uint32_t> longNames;  // folded
    bool hasTwins = false;                                         // then it knows only the first of them
  };

  std::shared_ptr<FATDirectory> self() { return std::static_pointer_cast<FATDirectory>(shared_from_this()); }
  const NameIndex& names();
  void addToIndex(std::uint32_t index);
  void removeFromIndex(std::uint32_t index);

  std::optional<std::uint32_t> FindShortName(const ShortName& name);
  std::optional<std::uint32_t> Find(Name name);
  /// These two throw FileNotFound.
  std::uint32_t Lookup(Name name);
  std::uint32_t Lookup(const the_identifier& identifier);
  FilePtr OpenFileAtIndex(std::uint32_t index);

  /// The name with the lowest digit that is free behind this number, if any is.
  std::optional<ShortName> ChooseTailDigit(const resizer::Fat::BasisName& basis, std::optional<std::uint16_t> number,
                                           std::optional<std::uint32_t> leftOut);
  ShortName GenerateShortName(const resizer::Fat::BasisName& basis, std::optional<std::uint32_t> leftOut);
  /// Everything but the names comes from the given entry.
  std::uint32_t CreateEntry(Name name, Entry entry, std::optional<std::uint32_t> leftOut = {});
  void DeleteEntry(std::uint32_t index);
  /// With its clusters.
  void RemoveEntry(std::uint32_t index);
  /// Deletes it, and answers it as a short name alone.
  Entry TakeEntry(std::uint32_t index);
  void WriteShortName(std::uint32_t index, const ShortName& name);
  /// From each old index to the new one.
  void RekeyOpenFiles(const std::map<std::uint32_t, std::uint32_t>& moves);

  FATDriver& driver_;
  Slots slots_;
  std::optional<NameIndex> names_;  // made when a name is first looked for
  std::map<std::uint32_t, std::weak_ptr<FATFile>> openFiles_;
};
