// The types of GPT partitions that the program knows, and the MBR types that they stand for.
#pragma once

#include "common/guid.h"

namespace Fdisk::GptType {

/// Takes the 36 characters of a GUID in upper case. A wrong one doesn't compile.
consteval Common::Guid guid(const char (&text)[37]) {
  // Reads count hex digits, the highest first: "0B5C" runs through 0, 11 and 181 to 2908. Eight
  // digits, the longest group asked for, just fill the 32 bits.
  const auto digits = [&](unsigned from, unsigned count) {
    std::uint32_t value = 0;
    for (unsigned i = from; i < from + count; ++i) {
      const char c = text[i];
      // This runs only in the compiler, where reaching a throw ends the evaluation with an error.
      // Lower case falls under it too, as the sum below maps just 0 to 9 and A to F.
      if (!(c >= '0' && c <= '9') && !(c >= 'A' && c <= 'F')) throw "not a GUID";
      value = value * 16 + static_cast<unsigned>(c <= '9' ? c - '0' : c - 'A' + 10);
    }
    return value;
  };
  Common::Guid result;
  // The offsets step over the hyphens at 8, 13, 18 and 23. The first three groups are kept as
  // numbers and the rest as single bytes, which matches the GPT format: there the former are
  // little-endian, and the latter stand in the order of the text.
  result.data1 = digits(0, 8);
  result.data2 = static_cast<std::uint16_t>(digits(9, 4));
  result.data3 = static_cast<std::uint16_t>(digits(14, 4));
  // The byte pairs start at 19 and 21, then at 24 and on to 34: from the third on, i > 1 adds the
  // hyphen at 23.
  for (unsigned i = 0; i < 8; ++i) result.data4[i] = static_cast<std::uint8_t>(digits(19 + 2 * i + (i > 1), 2));
  return result;
}

// A constant here doesn't yet tie a type to an MBR one. That takes a row in the pairs of
// gpt_types.cpp, as efiSystem has with 0xEF; without one toMbrType answers 0, as for mbrScheme.
inline constexpr Common::Guid efiSystem = guid("C12A7328-F81F-11D2-BA4B-00A0C93EC93B");
inline constexpr Common::Guid mbrScheme = guid("024DEE41-33E7-11D3-9D69-0008C781F39F");
// GPT marks a free slot by an all-zero type, so no partition may carry it; insertEntry and
// setTypeGuid refuse an entry that counts as free.
inline constexpr Common::Guid unused{};
inline constexpr Common::Guid nil{};  // of what is no type: an entry's own GUID
// Windows gives it neither a file system nor a drive letter. No MBR type stands for it.
inline constexpr Common::Guid microsoftReserved = guid("E3C9E316-0B5C-4DB8-817D-F92DF00215AE");
// Also what fromMbrType falls back on, so many MBR types can end up here, while the way back gives
// 0x07.
inline constexpr Common::Guid basicData = guid("EBD0A0A2-B9E5-4433-87C0-68B6B72699C7");
inline constexpr Common::Guid ldmMetadata = guid("5808C8AA-7E8F-42E0-85D2-E1E90434CFB3");  // of dynamic disks
// Unlike ldmMetadata, which pairs with 0x42, this has no MBR type. isRoomForDynamicVolumes accepts
// it.
inline constexpr Common::Guid ldmData = guid("AF9B60A0-1431-4F62-BC68-3311714A69AD");      // of dynamic disks
inline constexpr Common::Guid windowsRecovery = guid("DE94BBA4-06D1-4D40-A16A-BFD50179D6AC");
inline constexpr Common::Guid clusterMetadata = guid("DB97DBA9-0840-4BAE-97F0-FFB9A327C7E1");
inline constexpr Common::Guid shadowCopy = guid("CADDEBF1-4400-4DE8-B103-12117DCF3CCF");
inline constexpr Common::Guid storageSpaces = guid("E75CAF8F-F680-4CEE-AFA3-B001E56EFC2D");
inline constexpr Common::Guid intelFastFlash = guid("D3BFE2DE-3DAF-11DF-BA40-E3A556D89593");  // hibernation
inline constexpr Common::Guid linuxRaid = guid("A19D880F-05FC-4D3B-A006-743F0F84911E");
inline constexpr Common::Guid linuxSwap = guid("0657FD6D-A4AB-43C4-84E5-0933C84B4F4F");
inline constexpr Common::Guid linuxLvm = guid("E6D6D379-F507-44C2-A23C-238F2A3DF928");
inline constexpr Common::Guid linuxData = guid("0FC63DAF-8483-4772-8E79-3D69D8477DE4");
inline constexpr Common::Guid linuxReserved = guid("8DA63339-0007-60C0-C436-083AC8230908");
inline constexpr Common::Guid appleHfsPlus = guid("48465300-0000-11AA-AA11-00306543ECAC");
inline constexpr Common::Guid appleUfs = guid("55465300-0000-11AA-AA11-00306543ECAC");
// The same GUID as solarisUsr below: a comparison can't tell the two apart, so the type alone
// doesn't say which system a partition belongs to.
inline constexpr Common::Guid appleZfs = guid("6A898CC3-1DD2-11B2-99A6-080020736631");
inline constexpr Common::Guid appleRaid = guid("52414944-0000-11AA-AA11-00306543ECAC");
inline constexpr Common::Guid appleRaidOffline = guid("52414944-5F4F-11AA-AA11-00306543ECAC");
inline constexpr Common::Guid appleBoot = guid("426F6F74-0000-11AA-AA11-00306543ECAC");
inline constexpr Common::Guid appleLabel = guid("4C616265-6C00-11AA-AA11-00306543ECAC");
inline constexpr Common::Guid appleTvRecovery = guid("5265636F-7665-11AA-AA11-00306543ECAC");
inline constexpr Common::Guid freeBsdBoot = guid("83BD6B9D-7F41-11DC-BE0B-001560B84F0F");
// From here to freeBsdZfs the types differ only in the last digit of the first group. This one has
// an MBR partner, 0xA5; for the others toMbrType gives 0.
inline constexpr Common::Guid freeBsdData = guid("516E7CB4-6ECF-11D6-8FF8-00022D09712B");
inline constexpr Common::Guid freeBsdSwap = guid("516E7CB5-6ECF-11D6-8FF8-00022D09712B");
inline constexpr Common::Guid freeBsdUfs = guid("516E7CB6-6ECF-11D6-8FF8-00022D09712B");
inline constexpr Common::Guid freeBsdVinum = guid("516E7CB8-6ECF-11D6-8FF8-00022D09712B");
inline constexpr Common::Guid freeBsdZfs = guid("516E7CBA-6ECF-11D6-8FF8-00022D09712B");
inline constexpr Common::Guid hpUxData = guid("75894C1E-3AEB-11D3-B7C1-7B03A0000000");
inline constexpr Common::Guid hpUxService = guid("E2A1E728-32E3-11D6-A682-7B03A0000000");
// The only Solaris type with an MBR partner, 0xBE. From here to solarisReserved5 the GUIDs differ
// only in their first group.
inline constexpr Common::Guid solarisBoot = guid("6A82CB45-1DD2-11B2-99A6-080020736631");
inline constexpr Common::Guid solarisRoot = guid("6A85CF4D-1DD2-11B2-99A6-080020736631");
inline constexpr Common::Guid solarisSwap = guid("6A87C46F-1DD2-11B2-99A6-080020736631");
inline constexpr Common::Guid solarisBackup = guid("6A8B642B-1DD2-11B2-99A6-080020736631");
inline constexpr Common::Guid solarisUsr = guid("6A898CC3-1DD2-11B2-99A6-080020736631");
inline constexpr Common::Guid solarisVar = guid("6A8EF2E9-1DD2-11B2-99A6-080020736631");
inline constexpr Common::Guid solarisHome = guid("6A90BA39-1DD2-11B2-99A6-080020736631");
inline constexpr Common::Guid solarisAlternate = guid("6A9283A5-1DD2-11B2-99A6-080020736631");
inline constexpr Common::Guid solarisReserved1 = guid("6A945A3B-1DD2-11B2-99A6-080020736631");
inline constexpr Common::Guid solarisReserved2 = guid("6A9630D1-1DD2-11B2-99A6-080020736631");
inline constexpr Common::Guid solarisReserved3 = guid("6A980767-1DD2-11B2-99A6-080020736631");
inline constexpr Common::Guid solarisReserved4 = guid("6A96237F-1DD2-11B2-99A6-080020736631");
inline constexpr Common::Guid solarisReserved5 = guid("6A8D2AC7-1DD2-11B2-99A6-080020736631");
inline constexpr Common::Guid ibmGpfs = guid("37AFFC90-EF7D-4E96-91C3-2D7AE055B174");
inline constexpr Common::Guid netBsdSwap = guid("49F48D32-B10E-11DC-B99B-0019D1879648");
inline constexpr Common::Guid netBsdFfs = guid("49F48D5A-B10E-11DC-B99B-0019D1879648");
inline constexpr Common::Guid netBsdLfs = guid("49F48D82-B10E-11DC-B99B-0019D1879648");
inline constexpr Common::Guid netBsdRaid = guid("49F48DAA-B10E-11DC-B99B-0019D1879648");
inline constexpr Common::Guid netBsdConcatenated = guid("2DB519C4-B10F-11DC-B99B-0019D1879648");
inline constexpr Common::Guid netBsdEncrypted = guid("2DB519EC-B10F-11DC-B99B-0019D1879648");
inline constexpr Common::Guid keepvault = guid("5A3C9E71-2B84-4F06-9D1E-C47A0B6F2D58");
inline constexpr Common::Guid hybridDriveCache = guid("873A3810-C9A2-4126-BF34-9700169D9732");
// Holds boot loader code, such as GRUB's, on GPT disks that are started through a BIOS, and no
// file system. It has no MBR partner.
inline constexpr Common::Guid biosBoot = guid("21686148-6449-6E6F-744E-656564454649");

/// Of this program: the room that a dynamic disk had for its volumes, once it has lost its database. Those found there
/// can't be told from pieces of larger ones.
inline constexpr Common::Guid lostLdmData = guid("0B610552-E65B-4EEE-BE19-080A9E13E51C");

/// Whether the entry says nothing of the volumes in it.
constexpr bool isRoomForDynamicVolumes(const Common::Guid& type) { return type == ldmData || type == lostLdmData; }

/// The type that a partition of an MBR type gets on a GPT disk; basic data where there is no other.
const Common::Guid& fromMbrType(std::uint8_t type);
/// 0 when no MBR type stands for it.
std::uint8_t toMbrType(const Common::Guid& type);

}  // namespace Fdisk::GptType
