// The menu of Windows Vista and later: a registry hive of objects.
#pragma once

#include "boot/menus/bcd_entry.h"
#include "boot/views/views.h"

namespace kel {

enum BcdStoreKind : std::uint32_t {
  StoreBios = 0,  // in a partition's root, beside "bootmgr"
  StoreEfi = 1    // in EFI\Microsoft
};

/// Opens the directory's Boot\BCD if its boot manager is there too. Null otherwise; the reason is a failure when there
/// is a store that can't be used.
MenuPtr openBcdParser(i_dir& directory, BcdStoreKind kind, bool readOnly, Common::Error* reason = nullptr);
/// The folder "Boot" that holds the partition's store, or null.
std::unique_ptr<rio_dir> openBootDirectory(partition_info& partition, BcdStoreKind kind);

class vista_bmgr_parser_base : public nt_boot_parser {
 public:
  /// Without a root it has no entries and takes no changes.
  explicit vista_bmgr_parser_base(std::unique_ptr<Fdisk::RegKey> root) : root_(std::move(root)) {}
  bool isOpen() const { return root_ != nullptr; }

  MenuEntryPtr defaultEntry() override;
  MenuEntryPtr bootManagerEntry() override { return bootManager(); }
  MenuEntryPtr findEntryByGuid(const Common::Guid& guid);

  bool setDefaultEntry(const nt_boot_entry& entry) override;
  bool setDefaultEntryKeepingPrevious(const nt_boot_entry& entry) override;
  bool setBootOnce(const nt_boot_entry& entry) override;
  bool restoreDefaultEntry() override { return restorePrevious(BcdElement::defaultObject); }
  bool setTimeout(std::uint32_t seconds) override;
  bool setTimeoutKeepingPrevious(std::uint32_t seconds) override;
  bool restoreTimeout() override { return restorePrevious(BcdElement::timeout); }

  std::unique_ptr<nt_boot_iterator> entries() override;
  Common::Error createEntry(const Common::WString& description, MenuEntryPtr& entry) override;
  Common::Error removeEntry(const nt_boot_entry& entry) override;
  Common::Error reservedOperation() override { return {}; }
  std::uint32_t partitionNumbering() override { return 2; }
  Common::Error writeTogether(const std::function<void()>& changes) override;

 private:
  std::unique_ptr<Fdisk::RegKey> openObjects() { return root_ ? root_->openKey(u"Objects") : nullptr; }
  std::shared_ptr<vista_bmgr_entry_impl> findEntry(const Common::WString& name);
  std::shared_ptr<vista_bmgr_entry_impl> bootManager();
  bool keepPrevious(std::uint32_t element);
  bool restorePrevious(std::uint32_t element);

  std::unique_ptr<Fdisk::RegKey> root_;
};

/// A store in a file.
class vista_bmgr_parser_raw final : public vista_bmgr_parser_base {
 public:
  vista_bmgr_parser_raw(i_dir& directory, const char16_t* path, bool readOnly, Common::Error* reason = nullptr)
      : vista_bmgr_parser_base(Fdisk::openHiveFile(directory, path, readOnly, reason)) {}
};

/// The store of a Windows that is running, which holds the file open.
class vista_bmgr_parser_win32 final : public vista_bmgr_parser_base {
 public:
  explicit vista_bmgr_parser_win32(bool readOnly)
      : vista_bmgr_parser_base(Fdisk::openLiveRegistryKey(Fdisk::RegRoot::machine, u"BCD00000000", readOnly)) {}
};

}  // namespace kel
