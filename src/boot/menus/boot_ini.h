// The menu of Windows NT to Server 2003: the text file boot.ini.
#pragma once

#include "boot/files/ini_text.h"
#include "boot/menus/boot_menu.h"

namespace kel {

/// Null when the directory has no boot.ini. One that can't be read gives an empty menu, and the reason says why.
MenuPtr createBootIniParser(i_dir& directory, Common::Error* reason = nullptr);

/// The nt_boot_parser::partitionNumbering of an ntldr with this first digit in its version.
std::uint32_t bootMenuKindFromLoaderDigit(char digit);

/// The text is edited in place: what isn't meant stays byte for byte. A change that can't be saved is taken back.
class bootini_parser_impl final : public nt_boot_parser {
 public:
  explicit bootini_parser_impl(i_dir& directory, Common::Error* reason = nullptr);

  MenuEntryPtr defaultEntry() override;
  MenuEntryPtr bootManagerEntry() override { return nullptr; }

  bool setDefaultEntry(const nt_boot_entry& entry) override;
  bool setDefaultEntryKeepingPrevious(const nt_boot_entry& entry) override;
  bool setBootOnce(const nt_boot_entry&) override { return false; }
  bool restoreDefaultEntry() override;
  bool setTimeout(std::uint32_t seconds) override;
  bool setTimeoutKeepingPrevious(std::uint32_t seconds) override;
  bool restoreTimeout() override;

  std::unique_ptr<nt_boot_iterator> entries() override;
  Common::Error createEntry(const Common::WString& description, MenuEntryPtr& entry) override;
  Common::Error removeEntry(const nt_boot_entry& entry) override;
  Common::Error reservedOperation() override;
  std::uint32_t partitionNumbering() override;
  Common::Error writeTogether(const std::function<void()>& changes) override;

  /// Gives a line of the menu another path; the default follows. No edit adds or removes such a line, so its index
  /// lasts.
  [[nodiscard]] Common::Error rewriteBootIniEntry(std::size_t index, const std::string& path);

 private:
  /// The edit answers whether it found what to change.
  bool change(const std::function<bool(std::string&)>& edit);
  [[nodiscard]] Common::Error saveBootIni();

  std::unique_ptr<rio_dir> directory_;
  std::string text_;
  std::string saved_;  // what the file holds
  bool isGathering_ = false;
  std::optional<std::uint32_t> numbering_;  // finding it means reading ntldr
};

}  // namespace kel
