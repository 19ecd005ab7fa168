// What the running Windows does with dynamic disks. Under any other system every group is ours to change.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "fdisk/ldm/group/computer.h"

namespace Fdisk {

/// What is set of it decides who changes a group, and what the system's own group may hold.
enum LdmPlatformFlags : std::uint32_t {
  clientEdition = 0x01,  // one that makes no RAID-5
  serverEdition = 0x02,
  anyWindows = 0x04,
  dynamicGptDisks = 0x08,
  windowsChangesDisks = 0x10,
  serviceChangesDisks = 0x20,  // the Virtual Disk Service
  noPrimaryGroup = 0x40,       // all groups count as the system's own
  windows6 = 0x80,
  windows6Server = 0x300
};

namespace SysInfo {

/// What Windows answers when it is asked for its version.
struct WindowsAnswers {
  enum PlatformId : std::uint32_t { win32s, windows9x, nt };
  enum ProductType : std::uint8_t { workstation = 1, domainController, server };
  static constexpr std::uint16_t personalSuite = 0x200;

  std::uint32_t platformId = nt;
  std::uint32_t major = 0, minor = 0, build = 0;
  std::uint8_t productType = 0;
  std::uint16_t suiteMask = 0;
  std::uint16_t servicePackMajor = 0, servicePackMinor = 0;
  /// From the registry, for systems that don't tell the product type.
  std::string productOptions;
  bool tellsProduct = true;
  bool isMediaCenter = false;
  bool hasSecurityPack6a = false;
  /// Whether a 32-bit process runs on a 64-bit Windows.
  bool isWow64 = false;
  /// From the registry: the group that this Windows calls its own. Newer ones have none.
  Ldm::LdmComputer::PrimaryGroup primaryGroup;
};

/// Null where no Windows runs.
inline const WindowsAnswers* runningWindows = nullptr;

struct WindowsVersionInfo {
  std::uint32_t versionClass = 0;
  std::uint32_t editionClass = 0;
  std::uint32_t servicePack = 0;  // the minor number in the upper half
  std::uint32_t build = 0;
};

class PlatformX86;
class PlatformAmd64;
class WindowsOS;
class WindowsOSAmd64;

class PlatformVisitor {
 public:
  virtual ~PlatformVisitor() = default;
  virtual void visitX86(const PlatformX86&) {}
  virtual void visitAmd64(const PlatformAmd64&) {}
};

class PlatformX86Visitor {
 public:
  virtual ~PlatformX86Visitor() = default;
  virtual void visitWindows(const WindowsOS&) {}
};

class PlatformAmd64Visitor {
 public:
  virtual ~PlatformAmd64Visitor() = default;
  virtual void visitWindows(const WindowsOSAmd64&) {}
};

class Platform {
 public:
  virtual ~Platform() = default;
  virtual void accept(PlatformVisitor& visitor) const = 0;
};

class PlatformX86 final : public Platform {
 public:
  void accept(PlatformVisitor& visitor) const override { visitor.visitX86(*this); }
};

class PlatformAmd64 final : public Platform {
 public:
  void accept(PlatformVisitor& visitor) const override { visitor.visitAmd64(*this); }
};

class PlatformX86OS {
 public:
  virtual ~PlatformX86OS() = default;
  virtual void accept(PlatformX86Visitor& visitor) const = 0;
};

class PlatformAmd64OS {
 public:
  virtual ~PlatformAmd64OS() = default;
  virtual void accept(PlatformAmd64Visitor& visitor) const = 0;
};

/// As a process sees it that isn't told of a larger Windows below: a 64-bit one always does.
class WindowsOS final : public PlatformX86OS {
 public:
  explicit WindowsOS(const WindowsAnswers& answers);
  void accept(PlatformX86Visitor& visitor) const override { visitor.visitWindows(*this); }
  std::uint32_t versionClass() const { return info_.versionClass; }
  std::uint32_t editionClass() const { return info_.editionClass; }
  std::uint32_t servicePack() const { return info_.servicePack; }

 private:
  WindowsVersionInfo info_;
};

/// The same for a 32-bit process on a 64-bit Windows. Its classes have other numbers.
class WindowsOSAmd64 final : public PlatformAmd64OS {
 public:
  explicit WindowsOSAmd64(const WindowsAnswers& answers);
  void accept(PlatformAmd64Visitor& visitor) const override { visitor.visitWindows(*this); }
  std::uint32_t versionClass() const { return info_.versionClass; }
  std::uint32_t editionClass() const { return info_.editionClass; }
  std::uint32_t servicePack() const { return info_.servicePack; }

 private:
  WindowsVersionInfo info_;
};

// Of the running Windows. Without one they throw.
std::unique_ptr<Platform> makePlatform();
std::unique_ptr<WindowsOS> makeWindowsOS();
std::unique_ptr<WindowsOSAmd64> makeWindowsOSAmd64();

}  // namespace SysInfo

/// Computed anew with each call. 0 under a Windows that has no dynamic disks.
std::uint32_t getLdmPlatformFlags();
/// Nameless where the system has none.
Ldm::LdmComputer::PrimaryGroup getPrimaryGroup();

}  // namespace Fdisk
