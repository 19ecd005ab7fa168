/*
 * Turns directory entries into identifiers and steps through them. A key holds the entry's block
 * number within the directory, its name and 4 NULs, so IdentifierKey can build it and take it
 * apart again.
 */
#include "fsdrivers/ext/ext_iterator.h"

#include "fsdrivers/ext/ext_driver.h"

namespace extfs {

/// Behind the name in a key, its NUL among them.
constexpr std::size_t keyPadding = 4;

IdentifierKey IdentifierKey::of(const the_identifier& identifier) {
  const Common::ByteView key(identifier.key());
  // At least one byte of name must remain, so a key of 8 bytes is refused.
  if (key.size() <= sizeof(Ext::u32) + keyPadding) throw FileWrongKind();
  const auto name = key.part(sizeof(Ext::u32), key.size() - sizeof(Ext::u32) - keyPadding).bytes();
  return {key.at<Ext::u32>(0)->value(), {reinterpret_cast<const char*>(name.data()), name.size()}};
}

the_identifier IdentifierKey::identifier() const {
  const Ext::u32 field(block);
  const std::string key = std::string(field.data(), field.data() + sizeof field) + name + std::string(keyPadding, '\0');
  return the_identifier(Common::fromUtf8(name).c_str(), key.data(), key.size());
}

InodePtr ExtfsBaseIterator::inode() const { return driver_.GetInode(entry_.inode); }

the_identifier ExtfsBaseIterator::GetIdentifier() {
  return IdentifierKey{static_cast<std::uint32_t>(entry_.position / driver_.layout().blockSize), entry_.name}
      .identifier();
}

std::uint32_t ExtfsBaseIterator::GetLinkCount() {
  // These kinds answer 1 without loading the inode.
  return entry_.kind == EntryKind::directory || entry_.kind == unknownKind ? 1 : inode()->GetLinkField();
}

bool ExtfsIterator::Next() {
  std::optional<Entry> next = entries_.After(entry_);
  // At the end entry_ keeps the last entry.
  if (next) entry_ = std::move(*next);
  return next.has_value();
}

}  // namespace extfs
