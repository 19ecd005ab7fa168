/*
 * Works out, from what Windows answers about its version, the bits that tell how it treats dynamic
 * disks. Control passes through two visitors in turn: the first learns whether a 32-bit process
 * runs on a 64-bit Windows, has the matching version object built and sends the second into it,
 * which turns version and edition classes into flags. The two sides number their classes
 * differently, so that a number means nothing without its side. The answers come through the
 * shared pointer runningWindows: the makers throw when it is null, while the two functions at the
 * end test it themselves.
 */
#include "fdisk/ldm/driver/platform_flags.h"

#include <algorithm>
#include <cctype>
#include <cstdio>

namespace Fdisk {

namespace SysInfo {

namespace {

constexpr std::uint32_t versionUnknown = 0x100C0A;

// All three makers get their answers here, so that none of them follows a null pointer.
const WindowsAnswers& answersOfWindows() {
  if (!runningWindows) throw Error(versionUnknown);
  return *runningWindows;
}

// The minor number goes to the upper half: pack 2 with minor number 1 becomes 0x10002.
std::uint32_t servicePackOf(const WindowsAnswers& answers) {
  return answers.servicePackMinor * 0x10000u + answers.servicePackMajor;
}

std::string inUpperCase(std::string text) {
  // Without the inner cast, a negative char would be outside the range that toupper accepts.
  for (char& letter : text) letter = static_cast<char>(std::toupper(static_cast<unsigned char>(letter)));
  return text;
}

// The numbers matter: WindowsOS hands them out as plain integers, and LdmPlatformX86Visitor
// compares them with 1, 2 and 3.
enum Edition : std::uint32_t { noEdition, ordinary, anyServer, professional, home, mediaCenter };

// Under NT the classes rise with the version: 4.0 gives 3, 5.0 to 5.2 give 4 to 6, 6.0 gives 7,
// and newer ones such as 6.1 or 10.0 give 8. A Windows 9x with an unfamiliar number gets 0.
std::uint32_t versionClassOf(const WindowsAnswers& answers) {
  if (answers.platformId == WindowsAnswers::win32s) return 1;
  if (answers.platformId == WindowsAnswers::windows9x) {
    const bool isKnown = answers.minor == 0 || answers.minor == 10 || answers.minor == 90;
    return answers.major == 4 && isKnown ? 2 : 0;
  }
  if (answers.major < 5) return 3;
  // The limit keeps a minor number above 2 from reaching 7, which is the class of 6.0.
  if (answers.major == 5) return 4 + std::min(answers.minor, 2u);
  return answers.major == 6 && answers.minor == 0 ? 7 : 8;
}

// Looks at the product options only where the system doesn't tell its product type. The media
// center flag counts just where neither of them decides.
std::uint32_t editionOfNt(const WindowsAnswers& answers) {
  const std::uint32_t unchanged = answers.isMediaCenter ? mediaCenter : noEdition;
  if (!answers.tellsProduct) {
    const std::string options = inUpperCase(answers.productOptions);
    if (options.empty()) throw Error(versionUnknown);
    if (options == "WINNT") return ordinary;
    return options == "LANMANNT" || options == "SERVERNT" ? std::uint32_t{anyServer} : unchanged;
  }
  switch (answers.productType) {
    case WindowsAnswers::workstation:
      if (answers.major == 4) return ordinary;
      return answers.suiteMask & WindowsAnswers::personalSuite ? home : professional;
    case WindowsAnswers::domainController:
    case WindowsAnswers::server:
      return anyServer;
    default:
      return unchanged;
  }
}

}  // namespace

WindowsOS::WindowsOS(const WindowsAnswers& answers) {
  info_.build = answers.build;
  info_.versionClass = versionClassOf(answers);
  if (answers.platformId != WindowsAnswers::nt) {
    info_.editionClass = answers.platformId == WindowsAnswers::windows9x ? ordinary : noEdition;
    return;
  }
  info_.editionClass = editionOfNt(answers);
  // Where the product type isn't told, the service pack stays 0, but for the case of version 4
  // below.
  if (answers.tellsProduct) info_.servicePack = servicePackOf(answers);
  if (answers.major != 4 || answers.servicePackMajor != 6) return;
  if (answers.hasSecurityPack6a) {
    // Replaces the whole value, so that no minor number is left in the upper half.
    info_.servicePack = 6;
  } else {
    std::printf("Service Pack 6 (Build %u)\n", answers.build & 0xFFFF);
  }
}

WindowsOSAmd64::WindowsOSAmd64(const WindowsAnswers& answers) {
  // Not the numbers of Edition: 1 is a server here, but ordinary there.
  enum Edition64 : std::uint32_t { anyServer64 = 1, professional64, home64 };
  info_.build = answers.build;
  // The class stays 0, for which LdmPlatformAmd64Visitor sets no flags.
  if (answers.platformId != WindowsAnswers::nt) return;
  const bool isNewest = answers.major > 6 || (answers.major == 6 && answers.minor > 0);
  const bool is52 = answers.major == 5 && answers.minor >= 2;
  // So 10.0 and 6.1 give 4, 6.0 gives 3, 5.2 gives 2 and 5.1 gives 1.
  info_.versionClass = isNewest ? 4 : answers.major == 6 ? 3 : is52 ? 2 : 1;
  if (!answers.tellsProduct) return;
  info_.servicePack = servicePackOf(answers);
  if (answers.productType == WindowsAnswers::workstation) {
    info_.editionClass = answers.suiteMask & WindowsAnswers::personalSuite ? home64 : professional64;
  } else if (answers.productType != 0 && answers.major == 5 && answers.minor != 1) {
    info_.editionClass = anyServer64;
  }
}

std::unique_ptr<Platform> makePlatform() {
  if (answersOfWindows().isWow64) return std::make_unique<PlatformAmd64>();
  return std::make_unique<PlatformX86>();
}

std::unique_ptr<WindowsOS> makeWindowsOS() { return std::make_unique<WindowsOS>(answersOfWindows()); }

std::unique_ptr<WindowsOSAmd64> makeWindowsOSAmd64() { return std::make_unique<WindowsOSAmd64>(answersOfWindows()); }

}  // namespace SysInfo

namespace {

constexpr std::uint32_t anyWindows6 =
    anyWindows | dynamicGptDisks | serviceChangesDisks | noPrimaryGroup | windows6;  // of unknown edition
constexpr std::uint32_t windows6ServerFlags = anyWindows6 | serverEdition | windows6Server;

// Sets flags only for the versions and editions it knows and otherwise leaves them 0. Of version
// 5.1 that is the professional edition alone.
class LdmPlatformX86Visitor final : public SysInfo::PlatformX86Visitor {
 public:
  void visitWindows(const SysInfo::WindowsOS& os) override {
    constexpr std::uint32_t windowsWay = anyWindows | windowsChangesDisks;
    const std::uint32_t edition = os.editionClass();
    switch (os.versionClass()) {
      case 4:
        if (edition == 1 || edition == 3) flags = windowsWay | clientEdition;
        if (edition == 2) flags = windowsWay | serverEdition;
        return;
      case 5:
        if (edition == 3) flags = windowsWay | clientEdition;
        return;
      case 6:
        // Counts as a server whatever the edition says. The flags are 0x3E with a service pack and
        // 0x36 without one.
        flags = windowsWay | serverEdition | serviceChangesDisks | (os.servicePack() != 0 ? dynamicGptDisks : 0u);
        return;
      case 7:
      case 8:
        flags = edition == 2 ? windows6ServerFlags : anyWindows6 | (edition == 3 ? clientEdition : 0u);
        return;
      default:
        return;
    }
  }

  std::uint32_t flags = 0;
};

class LdmPlatformAmd64Visitor final : public SysInfo::PlatformAmd64Visitor {
 public:
  void visitWindows(const SysInfo::WindowsOSAmd64& os) override {
    constexpr std::uint32_t service = anyWindows | dynamicGptDisks | serviceChangesDisks;
    const std::uint32_t edition = os.editionClass();
    switch (os.versionClass()) {
      case 1:
        flags = service | clientEdition;
        return;
      case 2:
        // An edition of 0, as when the product type isn't told, counts as a server.
        flags = service | (edition == 2 || edition == 3 ? clientEdition : serverEdition);
        return;
      case 3:
      case 4:
        flags = edition == 1 ? windows6ServerFlags : anyWindows6 | (edition == 2 ? clientEdition : 0u);
        return;
      default:
        return;
    }
  }

  std::uint32_t flags = 0;
};

// The inner visitors end with each call, so their flags have to be copied out.
class LdmPlatformVisitor final : public SysInfo::PlatformVisitor {
 public:
  void visitX86(const SysInfo::PlatformX86&) override {
    LdmPlatformX86Visitor version;
    SysInfo::makeWindowsOS()->accept(version);
    flags = version.flags;
  }
  void visitAmd64(const SysInfo::PlatformAmd64&) override {
    LdmPlatformAmd64Visitor version;
    SysInfo::makeWindowsOSAmd64()->accept(version);
    flags = version.flags;
  }

  std::uint32_t flags = 0;
};

}  // namespace

std::uint32_t getLdmPlatformFlags() {
  // Has to come first, because makePlatform throws where no Windows runs.
  if (!SysInfo::runningWindows) return noPrimaryGroup;
  LdmPlatformVisitor platform;
  SysInfo::makePlatform()->accept(platform);
  return platform.flags;
}

Ldm::LdmComputer::PrimaryGroup getPrimaryGroup() {
  return SysInfo::runningWindows ? SysInfo::runningWindows->primaryGroup : Ldm::LdmComputer::PrimaryGroup();
}

}  // namespace Fdisk
