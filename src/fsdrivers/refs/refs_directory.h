// An open directory of a ReFS volume. Its id is that of its object.
#pragma once

#include "fsdrivers/refs/refs_iterator.h"

// Answers lookups in one directory by searching its table by name; identifiers are reduced to
// their names first. Lookups and file opening pass through Seek, which starts a new iterator each
// time, so they don't share a position. Whatever would change the directory throws through
// refuseChange.
class ReFSDriver::ReFSDirectory final : public DirectoryObject {
 public:
  ReFSDirectory(ReFSDriver& driver, std::uint64_t id);

  IteratorPtr FindByIdentifier(const the_identifier& identifier) override { return FindByName(identifier.name()); }
  IteratorPtr FindByName(Name name) override { return Seek(name); }
  IteratorPtr OpenFirstEntry() override;
  std::uint64_t GetSubdirectoryId(Name name) override { return Seek(name)->GetSubdirectoryId(); }

  FilePtr OpenFileByIdentifier(const the_identifier& identifier) override { return OpenFileByName(identifier.name()); }
  FilePtr OpenFileAt(IteratorObject& entry) override;
  // Seek doesn't answer null, so its result is dereferenced without a test.
  FilePtr OpenFileByName(Name name) override { return OpenFileAt(*Seek(name)); }

  // refuseChange doesn't return, which is why this needs no return value.
  FilePtr CreateFile(Name) override { refuseChange(); }
  void RemoveFile(Name) override { refuseChange(); }
  void RemoveDirectory(Name) override { refuseChange(); }
  void CreateDirectory(Name) override { refuseChange(); }
  void Rename(Name, DirectoryObject&, Name) override { refuseChange(); }
  void CreateHardLink(Name, DirectoryObject&, Name) override { refuseChange(); }
  void CreateSymbolicLink(Name, const Common::WString&) override { refuseChange(); }
  void SetAttributes(Name, std::uint32_t) override { refuseChange(); }

  /// Its own attributes.
  TableCursor OpenSelfTable() const;

 private:
  TableCursor OpenTable() const { return {driver_, objectId_, root_}; }
  std::unique_ptr<ReFSIterator> Seek(Name name) const;

  // Only a reference: the driver has to outlive the directory.
  ReFSDriver& driver_;
  // Must stay declared before root_, whose initializer looks up this id.
  const std::uint64_t objectId_;
  const resizer::Refs::PageReference root_;
};
