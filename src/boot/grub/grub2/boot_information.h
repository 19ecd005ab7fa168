// What a core image of GRUB 2 knows of its files. Three generations keep it in three ways.
#pragma once

#include <memory>
#include <optional>
#include <string>

namespace kel::Grub2 {

/// As the partition that an image was installed for: none is known, or the prefix names it.
inline constexpr std::uint32_t noInstallPartition = 0xFFFFFFFF, installPartitionInPrefix = 0xFFFFFFFE;

struct CompressedPart {
  /// How far behind the header's start it may begin. The code in front of it grows from release to release.
  std::uint64_t firstPlace = 0, lastPlace = 0;
  std::uint64_t compressedSize = 0, uncompressedSize = 0;
};

/// Keeps its own copy of the header, which is the image's second sector, and of the unpacked part. Whoever changes it
/// takes both back.
class BootInformation {
 public:
  virtual ~BootInformation() = default;

  /// From 0.
  virtual std::uint32_t installPartition() const = 0;
  virtual void setInstallPartition(std::uint32_t partition) = 0;
  /// Empty while it lies in a part that isn't unpacked.
  virtual std::string prefix() const = 0;
  /// False when there is no room for it. Nothing is changed then.
  [[nodiscard]] virtual bool setPrefix(const std::string& text) = 0;
  /// What GRUB runs before it looks for its menu.
  virtual std::string builtInCommands() const { return {}; }

  virtual std::optional<CompressedPart> compressedPart() const { return std::nullopt; }
  /// False for bytes that can't be that part.
  virtual bool setUncompressedPart(std::string /*part*/) { return false; }
  virtual void setCompressedSize(std::uint32_t /*size*/) {}

  /// Whether only the prefix can name the partition.
  virtual bool deviceInPrefix() const { return false; }
  /// Of DeviceNames.
  virtual std::uint32_t deviceNameFlags() const;
  /// Whether the installer's error-correcting data is gone, as it is from every image that was changed later.
  virtual bool lacksRedundancy() const { return false; }

  const std::string& header() const { return header_; }
  const std::string& uncompressedPart() const { return part_; }

 protected:
  BootInformation(std::string_view header, std::size_t shortest);
  std::uint32_t word(std::size_t offset) const;
  void setWord(std::size_t offset, std::uint64_t value);

  std::string header_, part_;
};

/// Throws GrubError::unusable for what is no such header.
std::unique_ptr<BootInformation> createBootInformation(std::string_view header);

}  // namespace kel::Grub2
