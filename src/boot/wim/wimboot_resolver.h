// On a WIMBoot volume most of Windows' files only point into a WIM archive, which may lie on another partition.
// Through this directory they are read as plain files.
#pragma once

#include <map>
#include <optional>
#include <tuple>

#include "boot/files/rio_dir_delegate.h"
#include "boot/views/finders.h"
#include "boot/wim/archive_part.h"
#include "boot/wim/overlay.h"

namespace kel {

namespace WimError {
inline constexpr std::uint32_t notListed = 0x390040;
inline constexpr std::uint32_t partitionMissing = 0x390041;
inline constexpr std::uint32_t partitionNotOpened = 0x390042;
inline constexpr std::uint32_t archiveNotOpened = 0x390043;
inline constexpr std::uint32_t noPartitionWithGuid = 0x390044;
inline constexpr std::uint32_t noDiskWithSignature = 0x390045;
inline constexpr std::uint32_t noPartitionAtStart = 0x390046;
inline constexpr std::uint32_t fileNotOpened = 0x390047;
}  // namespace WimError

[[nodiscard]] Common::Error findWimDataSourcePartition(const ComputerSlice& slice, const Wim::OverlayRecord& record,
                                                       PartitionPtr& partition);

/// The archives of one volume, for all its directories. Each is tried once, and stays open.
class WimbootResolverImpl {
 public:
  /// directory: any of the volume. disk: the volume's.
  [[nodiscard]] Common::Error findPart(rio_dir& directory, const DiskPtr& disk, std::uint64_t dataSource,
                                       std::shared_ptr<Wim::ArchivePart>& part);

 private:
  template <class Thing>
  struct Opened {
    Common::Error error;
    std::shared_ptr<Thing> thing;
  };
  using PartitionIdentity = std::tuple<Common::Guid, Common::Guid, std::uint32_t, std::uint64_t>;

  Common::Error findRecord(rio_dir& directory, std::uint64_t dataSource, const Wim::OverlayRecord*& record);
  const Opened<rio_dir>& rootOf(const Wim::OverlayRecord& record, const DiskPtr& disk);

  std::optional<Common::Error> overlayResult_;
  std::vector<Wim::OverlayRecord> records_;
  std::map<PartitionIdentity, Opened<rio_dir>> partitions_;
  std::map<std::uint64_t, Opened<Wim::ArchivePart>> parts_;  // by data source
};

/// Pointer files can't be opened for writing.
class WimbootResolver final : public rio_dir_delegate {
 public:
  WimbootResolver(std::shared_ptr<rio_dir> directory, DiskPtr disk, std::shared_ptr<WimbootResolverImpl> archives)
      : rio_dir_delegate(std::move(directory)), disk_(std::move(disk)), archives_(std::move(archives)) {}

  In openRead(const char16_t* name, bool shared) override;
  Out openWrite(const char16_t* name, bool shared) override;
  Both openReadWrite(const char16_t* name, bool shared) override;

  In openReadAt(iterator* entry, bool shared) override;
  Out openWriteAt(iterator* entry, bool shared) override;
  Both openReadWriteAt(iterator* entry, bool shared) override;
  In openReadById(const file_identifier* id, bool shared) override { return openReadAt(entryOf(id).get(), shared); }
  Out openWriteById(const file_identifier* id, bool shared) override { return openWriteAt(entryOf(id).get(), shared); }
  Both openReadWriteById(const file_identifier* id, bool shared) override {
    return openReadWriteAt(entryOf(id).get(), shared);
  }

  Dir openDirById(const file_identifier* id) override { return wrap(rio_dir_delegate::openDirById(id)); }
  Dir openDirAt(iterator* entry) override { return wrap(rio_dir_delegate::openDirAt(entry)); }
  Dir openDir(const char16_t* name) override { return wrap(rio_dir_delegate::openDir(name)); }
  Dir openParentDir(const char16_t*& path) override { return wrap(rio_dir_delegate::openParentDir(path)); }
  Dir openTempDir() override { return wrap(rio_dir_delegate::openTempDir()); }

  void control(ControlRequest& request) override;

 private:
  struct Pointer;
  std::optional<Pointer> pointerIn(const char16_t* name);
  Iter entryOf(const file_identifier* id) { return id ? findById(id) : nullptr; }
  // Each records why not.
  bool isUsable(iterator* entry);
  bool mayWrite(const char16_t* name);
  Dir wrap(Dir directory);

  const DiskPtr disk_;
  const std::shared_ptr<WimbootResolverImpl> archives_;
};

}  // namespace kel
