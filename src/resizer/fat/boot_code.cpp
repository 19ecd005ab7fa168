/*
 * Recognizes what the boot sector of a FAT volume loads, and makes a sector that loads the same.
 * DetectBootCode() gives a kind and, for the maker's own code, the name of its file;
 * GetBootTemplate() turns these back into a sector. That has no volume parameters of its own until
 * copyParameters() brings them in.
 */
#include "resizer/fat/boot_code.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <string_view>

#include "resizer/boot_programs/boot_programs.h"
#include "resizer/errors.h"

namespace resizer::Fat {

namespace {

using Bytes = std::array<char, sizeof(BootSector)>;

// In the order of Kind from dos on, since windowsImage() takes the difference from dos as its
// index.
constexpr std::pair<BootCode::Kind, std::string_view> loaderNames[] = {{BootCode::dos, "IO      SYSMSDOS   SYS"},
                                                                       {BootCode::recoveryConsole, "CMLDR      "},
                                                                       {BootCode::ntLoader, "NTLDR      "},
                                                                       {BootCode::bootManager, "BOOTMGR    "},
                                                                       {BootCode::ptsDos, "PTSDOS  SYS"}};

std::size_t codeStart(bool isFat32) {
  return isFat32 ? offsetof(BootSector, fat32.code) : offsetof(BootSector, fat16.code);
}

/// Of the maker's own code. All in front of it is the same on every volume.
std::size_t placeOfName(BootCode::Kind kind) { return kind == BootCode::ownLoaderA ? 440 : 477; }

Bytes bytesOf(std::span<const std::uint8_t> image) {
  Bytes bytes{};
  std::memcpy(bytes.data(), image.data(), bytes.size());
  return bytes;
}

Bytes ownImage(BootCode::Kind kind, bool isFat32) {
  return bytesOf(ownLoaderBootImage(isFat32, kind - BootCode::ownLoaderA));
}

Bytes windowsImage(BootCode::Kind kind, bool isFat32) {
  Bytes bytes = bytesOf(isFat32 ? fat32BootImage : fat16BootImage);
  const auto nameOf = [](BootCode::Kind wanted) { return loaderNames[wanted - BootCode::dos].second; };
  const std::size_t place = std::string_view(bytes.data(), bytes.size()).find(nameOf(BootCode::bootManager));
  // The stock image names the boot manager's file. The names for Windows loaders are all 11
  // characters long, so another fits exactly over it.
  std::ranges::copy(nameOf(kind), bytes.begin() + place);
  return bytes;
}

Bytes imageThatStartsNothing(bool isFat32) {
  // The length is given because the zero byte would end the string early. The last jump goes back
  // 3 bytes from its end, onto the halt, in case an interrupt wakes the processor.
  constexpr std::string_view jump("\xEB\0\x90", 3), returnToFirmware = "\xCD\x18\xF4\xEB\xFD";  // int 18h, then halt
  Bytes bytes{};
  std::ranges::copy(jump, bytes.begin());
  // Code at offset 90 needs a distance of 88.
  bytes[1] = static_cast<char>(codeStart(isFat32) - 2);  // a short jump counts from its own end
  std::ranges::copy(returnToFirmware, bytes.begin() + codeStart(isFat32));
  return bytes;
}

Bytes imageOf(const BootCode& code, bool isFat32) {
  switch (code.kind) {
    case BootCode::none:
    case BootCode::dos:
    case BootCode::ptsDos:
      return imageThatStartsNothing(isFat32);
    case BootCode::recoveryConsole:
    case BootCode::ntLoader:
    case BootCode::bootManager:
      return windowsImage(code.kind, isFat32);
    case BootCode::ownLoaderA:
    case BootCode::ownLoaderB:
    case BootCode::ownLoaderC:
      Bytes bytes = ownImage(code.kind, isFat32);
      // Puts in the name that DetectBootCode() read, or the default one.
      std::ranges::copy(code.loader, bytes.begin() + placeOfName(code.kind));
      return bytes;
  }
  throw internalError(isFat32 ? "unknown OS for FAT32" : "unknown OS for FAT16");
}

}  // namespace

BootCode DetectBootCode(const BootSector& boot, bool isFat32) {
  const auto bytes = std::bit_cast<Bytes>(boot);
  const std::size_t start = codeStart(isFat32);
  for (const BootCode::Kind kind : {BootCode::ownLoaderC, BootCode::ownLoaderB, BootCode::ownLoaderA}) {
    const auto name = bytes.begin() + placeOfName(kind);
    // Compares only the code in front of the name, as the name itself may differ between volumes.
    if (!std::equal(bytes.begin() + start, name, ownImage(kind, isFat32).begin() + start)) continue;
    BootCode found{kind};
    std::copy_n(name, found.loader.size(), found.loader.begin());
    return found;
  }
  // Other code is told by the file names in it, searched up to the signature. The first match in
  // the table wins, and without one the kind is none.
  const std::string_view code(bytes.data() + start, offsetof(BootSector, signature) - start);
  for (const auto& [kind, name] : loaderNames) {
    if (code.find(name) != code.npos) return {kind};
  }
  return {};
}

BootSector GetBootTemplate(const BootCode& code, bool isFat32) {
  auto boot = std::bit_cast<BootSector>(imageOf(code, isFat32));
  boot.system = {'M', 'S', 'W', 'I', 'N', '4', '.', '1'};  // the name that the fewest systems object to
  boot.signature = 0xAA55;
  return boot;
}

void copyParameters(const BootSector& from, BootSector& to, bool isFat32) {
  constexpr std::size_t first = offsetof(BootSector, sectorSize);
  auto bytes = std::bit_cast<Bytes>(to);
  // The jump, the maker's name and the code of the target stay. isFat32 must suit both sectors,
  // for the parameters end at different places.
  std::copy_n(std::bit_cast<Bytes>(from).begin() + first, codeStart(isFat32) - first, bytes.begin() + first);
  to = std::bit_cast<BootSector>(bytes);
}

}  // namespace resizer::Fat
