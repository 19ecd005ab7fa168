// The kinds of operating system that detection tells apart.
#pragma once

#include <cstdint>
#include <optional>

#include "common/catalogue.h"
#include "common/text.h"

namespace kel {

/// Archives store these numbers.
enum class OsType : std::uint32_t {
  drdos = 1,
  freedos,
  msdos6,
  msdos70,
  win95,
  pcdos,
  msdos71,
  win95osr2,
  win98,
  msdos80,
  winme,
  ntinst3,
  ntinst4,
  ntinst2000,
  ntinstxp,
  ntinst2003,
  nt3,
  nt4,
  nt2000,
  ntxp,
  nt2003,
  ntvista,
  nt7,
  nt8,
  nt81,
  ntfuture,
  os2fat,
  os2hpfs,
  beos,
  bsd,
  btron,
  compaqsetup,
  linuxOs,
  os2bm,
  scounix,
  solaris,
  qnx,
  macos,
  esx,
  unknown,
  ptsdos6,
  ptsdos71,
  novelldos,
  romdos71,
  pldos71,
  romdos622,
  pldos622,
  quorvexKv,
  quorvexOem,
  floppy,
  cd,
  linuxmbr,
  asplinuxmbr,
  linuxuefi,
  kernel,
  running,  // has no entry in the table
  none
};

/// The ways in which systems hand out drive letters: see partition_info::getDriveLetter.
namespace LetterSet {
inline constexpr std::uint32_t dos = 2;
inline constexpr std::uint32_t windows9x = 3;
inline constexpr std::uint32_t os2 = 4;
inline constexpr std::uint32_t ptsDos = 5;
inline constexpr std::uint32_t nt3 = 6;
inline constexpr std::uint32_t nt4 = 7;
inline constexpr std::uint32_t live = 8;
inline constexpr std::uint32_t other = 9;
}  // namespace LetterSet

struct OsTypeEntry {
  OsType id;
  const char16_t* typeName;  // in stored lists of systems
  std::uint32_t letterSet;
  std::optional<TextId> displayName;
};

/// Null behind the last.
const OsTypeEntry* osTypeEntry(std::size_t index);
/// In any case; OsType::none for an unknown name.
OsType osTypeFromName(Common::WStringView name);
Common::WString osTypeDisplayName(OsType id);
std::uint32_t letterSetForOsType(OsType id);
/// By the version of the kernel; OsType::none for one that never existed.
OsType ntOsTypeFromVersion(std::uint32_t major, std::uint32_t minor);

inline bool isNtOsType(OsType id) { return id >= OsType::nt3 && id <= OsType::ntfuture; }
inline bool isLinuxOsType(OsType id) {
  return id == OsType::linuxOs || (id >= OsType::linuxmbr && id <= OsType::linuxuefi);
}

}  // namespace kel
