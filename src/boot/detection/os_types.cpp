#include "boot/detection/os_types.h"

#include "boot/files/texts.h"
#include "texts/system_names.h"

namespace kel {
namespace {

constexpr OsTypeEntry types[] = {
    {OsType::drdos, u"drdos", LetterSet::dos, Text::systemDrdos},
    {OsType::freedos, u"freedos", LetterSet::windows9x, Text::systemFreedos},
    {OsType::msdos6, u"msdos6", LetterSet::dos, Text::systemMsdos6},
    {OsType::msdos70, u"msdos70", LetterSet::dos, Text::systemMsdos70},
    {OsType::win95, u"win95", LetterSet::dos, Text::systemWin95},
    {OsType::pcdos, u"pcdos", LetterSet::dos, Text::systemPcdos},
    {OsType::msdos71, u"msdos71", LetterSet::windows9x, Text::systemMsdos71},
    {OsType::win95osr2, u"win95osr2", LetterSet::windows9x, Text::systemWin95osr2},
    {OsType::win98, u"win98", LetterSet::windows9x, Text::systemWin98},
    {OsType::msdos80, u"msdos80", LetterSet::windows9x, Text::systemMsdos80},
    {OsType::winme, u"winme", LetterSet::windows9x, Text::systemWinme},
    {OsType::ntinst3, u"ntinst3", LetterSet::nt3, Text::systemNtinst3},
    {OsType::ntinst4, u"ntinst4", LetterSet::nt4, Text::systemNtinst3},
    {OsType::ntinst2000, u"ntinst2000", LetterSet::nt4, Text::systemNtinst2000},
    {OsType::ntinstxp, u"ntinstxp", LetterSet::nt4, Text::systemNtinstxp},
    {OsType::ntinst2003, u"ntinst2003", LetterSet::nt4, Text::systemNtinst2003},
    {OsType::nt3, u"nt3", LetterSet::nt3, Text::systemNt3},
    {OsType::nt4, u"nt4", LetterSet::nt4, Text::systemNt4},
    {OsType::nt2000, u"nt2000", LetterSet::nt4, Text::systemNt2000},
    {OsType::ntxp, u"ntxp", LetterSet::nt4, Text::systemNtxp},
    {OsType::nt2003, u"nt2003", LetterSet::nt4, Text::systemNt2003},
    {OsType::ntvista, u"ntvista", LetterSet::nt4, Text::systemNtvista},
    {OsType::nt7, u"nt7", LetterSet::nt4, Text::systemNt7},
    {OsType::nt8, u"nt8", LetterSet::nt4, Text::systemNt8},
    {OsType::nt81, u"nt81", LetterSet::nt4, Text::systemNt81},
    {OsType::ntfuture, u"ntfuture", LetterSet::other, Text::systemNtfuture},
    {OsType::os2fat, u"os2fat", LetterSet::os2, Text::systemOs2fat},
    {OsType::os2hpfs, u"os2hpfs", LetterSet::os2, Text::systemOs2hpfs},
    {OsType::beos, u"beos", LetterSet::other, Text::systemBeos},
    {OsType::bsd, u"bsd", LetterSet::other, Text::systemBsd},
    {OsType::btron, u"btron", LetterSet::other, Text::systemBtron},
    {OsType::compaqsetup, u"compaqsetup", LetterSet::other, Text::systemCompaqsetup},
    {OsType::linuxOs, u"linux", LetterSet::other, Text::systemLinux},
    {OsType::os2bm, u"os2bm", LetterSet::other, Text::systemOs2bm},
    {OsType::scounix, u"scounix", LetterSet::other, Text::systemScounix},
    {OsType::solaris, u"solaris", LetterSet::other, Text::systemSolaris},
    {OsType::qnx, u"qnx", LetterSet::other, Text::systemQnx},
    {OsType::macos, u"macos", LetterSet::other, Text::systemMacos},
    {OsType::esx, u"esx", LetterSet::other, Text::systemEsx},
    {OsType::unknown, u"unknown", LetterSet::other, Text::systemUnknown},
    {OsType::ptsdos6, u"ptsdos6", LetterSet::ptsDos, Text::systemPtsdos6},
    {OsType::ptsdos71, u"ptsdos71", LetterSet::windows9x, Text::systemPtsdos71},
    {OsType::novelldos, u"novelldos", LetterSet::dos, Text::systemNovelldos},
    {OsType::romdos71, u"romdos71", LetterSet::windows9x, Text::systemRomdos71},
    {OsType::pldos71, u"pldos71", LetterSet::windows9x, Text::systemPldos71},
    {OsType::romdos622, u"romdos622", LetterSet::dos, Text::systemRomdos622},
    {OsType::pldos622, u"pldos622", LetterSet::dos, Text::systemPldos622},
    {OsType::quorvexKv, u"quorvex_kv", LetterSet::other, Text::systemQuorvexKv},
    {OsType::quorvexOem, u"quorvex_oem", LetterSet::other, Text::systemQuorvexOem},
    {OsType::floppy, u"floppy", LetterSet::other, Text::systemFloppy},
    {OsType::cd, u"cd", LetterSet::other, Text::systemCd},
    {OsType::linuxmbr, u"linuxmbr", LetterSet::other, Text::systemLinux},
    {OsType::asplinuxmbr, u"asplinuxmbr", LetterSet::other, Text::systemAsplinuxmbr},
    {OsType::kernel, u"kernel", LetterSet::other, std::nullopt},
    {OsType::linuxuefi, u"linuxuefi", LetterSet::other, Text::systemLinux},
};

const OsTypeEntry* find(OsType id) {
  const OsTypeEntry* found = std::ranges::find(types, id, &OsTypeEntry::id);
  return found == std::end(types) ? nullptr : found;
}

}  // namespace

const OsTypeEntry* osTypeEntry(std::size_t index) { return index < std::size(types) ? &types[index] : nullptr; }

OsType osTypeFromName(Common::WStringView name) {
  for (const OsTypeEntry& type : types) {
    if (equalsIgnoreCaseWide(type.typeName, name)) return type.id;
  }
  return OsType::none;
}

Common::WString osTypeDisplayName(OsType id) {
  const OsTypeEntry* type = find(id);
  return type && type->displayName ? catalogueTexts[*type->displayName] : u"";
}

std::uint32_t letterSetForOsType(OsType id) {
  if (id == OsType{}) return 0;
  if (id == OsType::running) return LetterSet::live;
  const OsTypeEntry* type = find(id);
  return type ? type->letterSet : LetterSet::other;
}

OsType ntOsTypeFromVersion(std::uint32_t major, std::uint32_t minor) {
  constexpr std::array fifth = {OsType::nt2000, OsType::ntxp, OsType::nt2003};
  constexpr std::array sixth = {OsType::ntvista, OsType::nt7, OsType::nt8, OsType::nt81};
  if (major == 3) return OsType::nt3;
  if (major == 4) return OsType::nt4;
  if (major == 5) return minor < fifth.size() ? fifth[minor] : OsType::none;
  return major == 6 && minor < sixth.size() ? sixth[minor] : OsType::ntfuture;
}

}  // namespace kel
