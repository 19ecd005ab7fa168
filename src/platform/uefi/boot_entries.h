// All boot entries that the firmware has, whether its boot order lists them or not.
#pragma once

#include "platform/uefi/boot_entry.h"

namespace Uefi {

/// By ascending number.
class BootEntriesEnumerator {
 public:
  /// The object is handed out even when the list can't be read.
  [[nodiscard]] static Common::Error create(std::shared_ptr<BootEntriesEnumerator>& out);

  [[nodiscard]] Common::Error refresh();
  /// With the lowest number that is free. It exists only in memory until it is saved.
  [[nodiscard]] Common::Error createEntry(BootEntryPtr& out);

  auto begin() const { return entries_.begin(); }
  auto end() const { return entries_.end(); }

 private:
  std::vector<BootEntryPtr> entries_;
};
using BootEntriesEnumeratorImpl = BootEntriesEnumerator;
using BootEntriesEnumeratorWindows = BootEntriesEnumerator;

/// A new entry with the lowest number that none of these has.
[[nodiscard]] Common::Error createEntryBeside(const std::vector<BootEntryPtr>& taken, BootEntryPtr& out);

// Both pass over entries that can't be read.
/// The first entry that starts this file from this partition (loadOptionsMatch), or ErrorCode::notFound.
[[nodiscard]] Common::Error findBootEntry(const LoadOptions& wanted, BootEntryPtr& out);
/// Appends all that are loadOptionsEqual. None is no failure.
[[nodiscard]] Common::Error findBootEntries(const LoadOptions& wanted, std::vector<BootEntryPtr>& out);

}  // namespace Uefi
