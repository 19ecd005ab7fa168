// The order in which the firmware tries its boot entries.
#pragma once

#include <list>

#include "platform/uefi/boot_entry.h"

namespace Uefi {

class BootOrder {
 public:
  using Position = std::list<BootEntryPtr>::const_iterator;

  /// The object is handed out even when the order can't be read. A firmware without the variable has an empty one.
  [[nodiscard]] static Common::Error create(std::shared_ptr<BootOrder>& out);

  Position begin() const { return entries_.begin(); }
  Position end() const { return entries_.end(); }

  /// With the lowest number that neither this list nor a variable has. It exists only in memory until it is saved.
  [[nodiscard]] Common::Error createEntry(BootEntryPtr& out);
  /// Puts the entry before the position and nowhere else, and writes the order. No entry's variable is touched.
  [[nodiscard]] Common::Error insert(Position position, const BootEntryPtr& entry);
  /// Writes the order without this entry's number.
  [[nodiscard]] Common::Error remove(const BootEntry& entry);
  /// Changes only the list, until the next insert or remove.
  void erase(Position position);

 private:
  [[nodiscard]] Common::Error load();
  [[nodiscard]] Common::Error store();

  std::shared_ptr<Variable> variable_;  // null until the list is loaded
  std::list<BootEntryPtr> entries_;
};
using BootOrderImpl = BootOrder;

/// Whether the computer started through UEFI and shows its variables.
bool isFirmwareBootOrderReadable();

/// Takes the entry out of the order and deletes its variable.
[[nodiscard]] Common::Error deleteBootEntry(BootEntry& entry);
/// The first entry of the order whose optional data holds these bytes, or ErrorCode::notFound.
[[nodiscard]] Common::Error findBootEntryByOptionalData(std::span<const std::byte> pattern, BootEntryPtr& out);
/// Writes every entry again with the bytes that it has, those of the order first.
[[nodiscard]] Common::Error resaveBootEntries();

}  // namespace Uefi
