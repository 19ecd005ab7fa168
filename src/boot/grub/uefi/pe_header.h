// The headers of a program for UEFI, as far as they lead to GRUB's prefix. All failures are thrown.
#pragma once

#include <array>
#include <vector>

#include "boot/grub/image_bytes.h"
#include "common/file_object.h"

namespace kel {

/// In the file. All zeros for a section that isn't there.
struct PeSectionPlace {
  std::uint32_t offset = 0, size = 0;
};

/// Throws the file's error, also when it ends before.
std::string readBytesAt(ri_file& file, std::uint64_t offset, std::uint64_t count);

}  // namespace kel

namespace kel::Grub2 {

class PEHeader {
 public:
  enum class Architecture { other = 0, i386 = 1, x64 = 2 };

  static PEHeader create(ri_file& file);
  void read(ri_file& file);

  std::uint32_t entryPoint() const { return headers_.entryPoint.value(); }
  Architecture architecture() const;
  /// Whether it has a table of certificates. Any change would void them.
  bool isSigned() const { return isSigned_; }
  PeSectionPlace findSection(std::string_view name) const;

 private:
  /// The file header, and the start of the optional header.
  struct Headers {
    le32 signature;
    le16 machine, sectionCount;
    std::array<std::uint8_t, 12> symbols;
    le16 optionalHeaderSize, flags;
    le16 magic;
    std::array<std::uint8_t, 14> sizes;
    le32 entryPoint, baseOfCode;
  };
  static_assert(sizeof(Headers) == 48);

  struct Section {
    std::array<char, 8> name;
    le32 virtualSize, virtualAddress, rawSize, rawOffset;
    std::array<std::uint8_t, 16> rest;
  };
  static_assert(sizeof(Section) == 40);

  Headers headers_{};
  std::vector<Section> sections_;
  bool isSigned_ = false;
};

}  // namespace kel::Grub2
