// What a boot entry tells the firmware: its text in the menu, and the partition and file to start.
#pragma once

#include <memory>

#include "common/byte_view.h"
#include "platform/uefi/device_path.h"
#include "platform/uefi/errors.h"

namespace Uefi {

/// The numbers that the disk model has for its layouts.
namespace PartitionStyle {
inline constexpr std::uint32_t mbr = 2;
inline constexpr std::uint32_t gpt = 8;
inline constexpr std::uint32_t unknown = 0x8000;
}  // namespace PartitionStyle

/// Getters and setters mean the first node of their kind. A getter fails with ErrorCode::nodeMissing where there is
/// none, a setter makes one.
class LoadOptions {
 public:
  static std::shared_ptr<LoadOptions> create() { return std::make_shared<LoadOptions>(); }

  /// Leaves the view at the optional data.
  [[nodiscard]] Common::Error parse(Common::ByteView& bytes);
  /// Appends everything but the optional data.
  void serialize(std::vector<std::byte>& out) const;
  /// Whether the firmware may be given this.
  [[nodiscard]] Common::Error validate() const;
  bool isEmpty() const { return nodes_.empty() && description_.empty(); }

  const Common::WString& getDescription() const { return description_; }
  [[nodiscard]] Common::Error getFilePath(Common::WString& path) const;
  [[nodiscard]] Common::Error getPartitionStyle(std::uint32_t& style) const;
  [[nodiscard]] Common::Error getGptSignature(Common::Guid& partition) const;
  [[nodiscard]] Common::Error getMbrSignature(std::uint32_t& disk) const;
  [[nodiscard]] Common::Error getPartitionNumber(std::uint32_t& number) const;
  [[nodiscard]] Common::Error getPartitionStart(std::uint64_t& sector) const;
  [[nodiscard]] Common::Error getPartitionSize(std::uint64_t& sectors) const;

  void setDescription(Common::WString description) { description_ = std::move(description); }
  void setFilePath(Common::WStringView path);
  /// Set the signature first: a node keeps the style that it was made with, which is GPT but for this setter.
  void setMbrSignature(std::uint32_t disk);
  void setGptSignature(const Common::Guid& partition);
  void setPartitionNumber(std::uint32_t number);
  void setPartitionStart(std::uint64_t sector);
  void setPartitionSize(std::uint64_t sectors);
  [[nodiscard]] Common::Error copyHardDrivePathFrom(const LoadOptions& other);

 private:
  const CommonDevicePath* find(NodeKind kind) const;
  CommonDevicePath& findOrAdd(NodeKind kind);
  [[nodiscard]] Common::Error getHardDrive(HardDrivePath& out) const;
  HardDrivePath hardDriveOrNew(HardDrivePath::Form form = HardDrivePath::gpt) const;
  void setHardDrive(const HardDrivePath& node);
  std::size_t pathLength() const;

  std::uint32_t attributes_ = 1;  // active
  Common::WString description_;
  std::vector<CommonDevicePath> nodes_;  // without the last end node; those between several paths are among them
};
using LoadOptionsImpl = LoadOptions;

/// Whether an entry has what is wanted: the same file, if one is wanted, and the same partition, if one is. On a GPT
/// its GUID tells a partition, on an MBR the disk's signature and its number.
bool loadOptionsEqual(const LoadOptions& existing, const LoadOptions& wanted);
/// The same, but both file and partition must be wanted.
bool loadOptionsMatch(const LoadOptions& existing, const LoadOptions& wanted);

}  // namespace Uefi
