// The loader's files as a directory like any other: one flat folder that calls itself "Z:\". Files are read from the
// first copy of the area, and written to both.
#pragma once

#include <optional>

#include "boot/maker_loader/loader_area.h"
#include "platform/windows/directory.h"

namespace LoaderActivator {

class LoaderDir : public rio_dir {
 public:
  /// Of the master boot record as it was: "mbr.dat", else "prev_mbr.dat", else "orig_mbr.dat".
  virtual Iter openSavedMbr() = 0;
  virtual Iter openConfiguration() = 0;
};

/// A file is known by its first block.
struct LoaderFileIdentifier {
  static std::unique_ptr<the_identifier> create(std::uint32_t cluster);
  static std::optional<std::uint32_t> clusterOf(const file_identifier* identifier);
};

/// Over the copies of the area that its directory had.
class LoaderFileState {
 public:
  LoaderFileState(const LoaderBootSector& bootSector, const LoaderArea& first, const LoaderArea& second,
                  const LoaderDirEntry& entry);

  std::uint32_t size() const { return size_; }
  std::uint32_t position() const { return position_; }
  [[nodiscard]] Common::Error read(std::span<std::byte> buffer, std::size_t& done);
  /// Into the blocks that the file has. Both copies are written, with the boot sector between them: whichever it names
  /// first is whole at any moment.
  [[nodiscard]] Common::Error write(std::span<const std::byte> data, std::size_t& done);
  /// Only in the directory.
  [[nodiscard]] Common::Error setSize(std::uint64_t size);
  [[nodiscard]] Common::Error seek(std::int64_t target);

 private:
  LoaderArea& nextToWrite();
  [[nodiscard]] Common::Error writeTo(LoaderArea& area, std::span<const std::byte> data, std::uint64_t& end);

  LoaderBootSector bootSector_;
  LoaderArea first_, second_;
  const std::uint32_t cluster_;
  std::uint32_t size_, position_ = 0;
};

class LoaderDirImpl final : public LoaderDir {
 public:
  /// A computer without an active loader makes a directory whose every operation fails with the reason.
  explicit LoaderDirImpl(const kel::ComputerPtr& computer);
  LoaderDirImpl(const LoaderDirImpl& other);

  In openReadById(const file_identifier* id, bool shared = false) override;
  In openReadAt(iterator* entry, bool shared = false) override;
  In openRead(const char16_t* name, bool shared = false) override;
  Dir openDirById(const file_identifier* id) override;
  Dir openDirAt(iterator* entry) override;
  Dir openDir(const char16_t* name) override;
  Dir openParentDir(const char16_t*& path) override;
  Iter findById(const file_identifier* id) override;
  Iter findByName(const char16_t* name) override;
  Iter list() override;
  Iter selfEntry() override { return failNotSupported(); }
  const char16_t* path() override { return u"Z:\\"; }
  int relation(i_dir*) override { return unrelated; }
  int compareIds(const file_identifier* first, const file_identifier* second) override;
  void sizes(std::uint64_t& total, std::uint64_t& free, std::uint64_t& available) override;

  Both openReadWriteById(const file_identifier* id, bool shared = false) override;
  Both openReadWriteAt(iterator* entry, bool shared = false) override;
  Both openReadWrite(const char16_t* name, bool shared = false) override;
  void removeFile(const char16_t*) override { failNotSupported(); }
  void rename(const char16_t*, const char16_t*) override { failNotSupported(); }
  void makeDir(const char16_t*) override { failNotSupported(); }
  void removeDir(const char16_t*) override { failNotSupported(); }
  void control(ControlRequest&) override { failNotSupported(); }

  Iter openSavedMbr() override;
  Iter openConfiguration() override { return findByName(u"trellick.cfg"); }

 private:
  using Listing = std::vector<LoaderDirEntry>;

  bool begin();
  Listing readListing();
  std::optional<std::size_t> indexOf(const Listing& listing, const char16_t* name) const;
  std::optional<std::size_t> indexOf(const Listing& listing, const file_identifier* id) const;
  Iter iteratorAt(Listing listing, std::optional<std::size_t> index);
  template <class File, class Name>
  std::unique_ptr<File> open(const Name& name);
  template <class File>
  std::unique_ptr<File> openAt(iterator* entry);

  Common::Error failure_;  // of its making
  LoaderBootSector bootSector_;
  LoaderArea first_, second_;  // the second may not exist
};

/// Null only without memory.
std::unique_ptr<rio_dir> createLoaderDir(const kel::ComputerPtr& computer);

}  // namespace LoaderActivator
