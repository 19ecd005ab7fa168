// Names as HFS+ stores and orders them, and those that mean something to it.
#pragma once

#include <compare>

#include "common/text.h"
#include "fsdrivers/hfsplus/layout.h"

namespace hfsplus {

/// Letters with accents are stored decomposed, and the colon of a path as a slash.
class HFSPlusString {
 public:
  static constexpr std::size_t longest = 255;

  HFSPlusString() = default;
  /// Throws FileNotSupported for one that is too long.
  explicit HFSPlusString(Common::WStringView text);
  /// The same text as a system that doesn't decompose stores it.
  static HFSPlusString notDecomposed(Common::WStringView text);
  static HFSPlusString asStored(Common::WString units);
  /// So many units of a record.
  static HFSPlusString read(Common::ByteView bytes, std::size_t offset, std::size_t length);
  static HFSPlusString MakePrivateDataFolderName();
  static HFSPlusString MakeINodeName(std::uint32_t number);

  const Common::WString& units() const { return units_; }
  /// Stays decomposed.
  Common::WString ToWideString() const;
  /// Its units alone.
  void appendTo(Bytes& bytes) const;
  /// Without folding.
  bool operator==(const HFSPlusString&) const = default;

 private:
  Common::WString units_;
};

/// Both take the units as they lie on the disk.
std::strong_ordering compareFolded(std::span<const std::byte> first, std::span<const std::byte> second);
std::strong_ordering compareExactly(std::span<const std::byte> first, std::span<const std::byte> second);

bool IsDotName(Common::WStringView name);
bool IsJournalFileName(Common::WStringView name, std::uint32_t parentId);
/// Those that no listing shows.
bool IsHiddenName(Common::WStringView name, std::uint32_t parentId);

}  // namespace hfsplus
