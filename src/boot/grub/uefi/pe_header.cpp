#include "boot/grub/uefi/pe_header.h"

#include "boot/files/files.h"
#include "boot/grub/grub_messages.h"
#include "fsdrivers/framework/errors.h"

namespace kel {

std::string readBytesAt(ri_file& file, std::uint64_t offset, std::uint64_t count) {
  if (count > std::min(file.getSize(), largestBootFile)) throw FileEnd();
  std::string bytes(count, '\0');
  file.seek(offset);
  file.readAll(bytes.data(), bytes.size());
  throwOnFailure(file.error());
  return bytes;
}

}  // namespace kel

namespace kel::Grub2 {
namespace {

constexpr std::uint32_t headersAt = 128, optionalHeaderAt = headersAt + 24;  // where GRUB and shim have them
constexpr std::uint16_t machineI386 = 0x14C, machineX64 = 0x8664, magic32 = 0x10B, magic64 = 0x20B;
/// In the optional header: the length of the fifth data directory.
constexpr std::size_t certificatesSizeAt32 = 132, certificatesSizeAt64 = 148;

}  // namespace

PEHeader PEHeader::create(ri_file& file) {
  PEHeader header;
  header.read(file);
  return header;
}

void PEHeader::read(ri_file& file) {
  sections_.clear();
  headers_ = fieldAt<Headers>(readBytesAt(file, headersAt, sizeof headers_), 0);
  const std::uint16_t magic = headers_.magic.value(), count = headers_.sectionCount.value();
  if (architecture() == Architecture::other) throw FileNotSupported();
  if (count == 0) throw FileCorrupt();
  if (magic != magic32 && magic != magic64) throw FileNotSupported();

  const std::string optional = readBytesAt(file, optionalHeaderAt, headers_.optionalHeaderSize.value());
  isSigned_ = fieldAt<le32>(optional, magic == magic32 ? certificatesSizeAt32 : certificatesSizeAt64).value() != 0;
  const std::string table = readBytesAt(file, optionalHeaderAt + optional.size(), count * sizeof(Section));
  for (std::size_t i = 0; i < count; ++i) sections_.push_back(fieldAt<Section>(table, i * sizeof(Section)));
}

PEHeader::Architecture PEHeader::architecture() const {
  if (headers_.machine.value() == machineX64) return Architecture::x64;
  return headers_.machine.value() == machineI386 ? Architecture::i386 : Architecture::other;
}

PeSectionPlace PEHeader::findSection(std::string_view name) const {
  if (name.empty() || name.size() > sizeof(Section::name)) throw FileNotSupported();
  for (const Section& section : sections_) {
    if (textIn({section.name.data(), section.name.size()}) == name)
      return {section.rawOffset.value(), section.rawSize.value()};
  }
  return {};
}

}  // namespace kel::Grub2
