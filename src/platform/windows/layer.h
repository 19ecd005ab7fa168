// Everything that is asked of the running system and isn't a file, a disk or a window.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "common/guid.h"
#include "common/text.h"
#include "platform/windows/registry.h"

namespace Windows {

/// What callers that know several releases of Windows are told, so that they take the way of a current one.
struct SystemVersion {
  std::uint32_t platform = 2;  // the NT family
  std::uint32_t major = 10;
  std::uint32_t minor = 0;
  std::uint32_t servicePack = 0;
  std::uint32_t productType = 1;  // workstation
};

struct VolumeInformation {
  Common::WString label;
  Common::WString fileSystem;  // as the system calls it, such as "ext4"
};

/// What the calls for the firmware's variables answer.
namespace NtStatus {
inline constexpr std::uint32_t success = 0;
inline constexpr std::uint32_t unsuccessful = 0xC0000001;
inline constexpr std::uint32_t notImplemented = 0xC0000002;  // the firmware has no variables
inline constexpr std::uint32_t accessDenied = 0xC0000022;
inline constexpr std::uint32_t variableNotFound = 0xC0000100;
inline constexpr std::uint32_t noRoomForVariables = 0xC0000454;
}  // namespace NtStatus

/// Stands for a user that a thread acts for. 0: nobody else.
using ThreadToken = std::uint64_t;
inline constexpr std::uint32_t noToken = 1008;

/// A device of the system that answers requests of its own.
class SystemDevice {
 public:
  virtual ~SystemDevice() = default;
  /// 234 when the answer is longer than the room for it, which has its beginning then.
  virtual std::uint32_t DeviceIoControl(std::uint32_t code, std::span<const std::byte> input,
                                        std::span<std::byte> output) = 0;
};

/// One operation for each call, or for each purpose that takes several calls. Those that answer a number answer a Win32
/// error number, 0 for success.
class LayerNT {
 public:
  virtual ~LayerNT() = default;
  static LayerNT& instance();

  /// Puts another layer in place while it lives. For tests.
  class Replace {
   public:
    explicit Replace(LayerNT& layer);
    ~Replace();
    Replace(const Replace&) = delete;
    Replace& operator=(const Replace&) = delete;

   private:
    LayerNT* previous_;
  };

  /// Whether this is Windows itself.
  virtual bool isNative() const = 0;
  virtual SystemVersion systemVersion() const { return {}; }

  /// In bytes, of the volume that holds the path.
  virtual std::uint32_t GetDiskFreeSpaceExW(const char16_t* path, std::uint64_t& available, std::uint64_t& total,
                                            std::uint64_t& free) = 0;
  /// 1005 when no volume is mounted at the path.
  virtual std::uint32_t GetVolumeInformationW(const char16_t* path, VolumeInformation& out) = 0;
  /// 50 when the mounted file system can't change its label.
  virtual std::uint32_t SetVolumeLabelW(const char16_t* path, const char16_t* label) = 0;

  /// Replaces %NAME% from the environment. Unknown names stay.
  virtual Common::WString ExpandEnvironmentStringsW(Common::WStringView text) = 0;
  /// Opens a link (http, https, mailto, file) as the user at the desktop, with that user's programs and session.
  virtual std::uint32_t ShellExecuteW(const char16_t* link) = 0;
  /// Restarts the computer; with force also when other programs ask to wait.
  virtual std::uint32_t restartComputer(bool force) = 0;

  /// A process's name as its user would know it; empty when there is no such process.
  virtual Common::WString processName(std::uint32_t processId) = 0;
  virtual Common::WString computerDisplayName() = 0;
  /// Whether this process has the rights that the privilege, such as "SeShutdownPrivilege", stands for.
  virtual bool enablePrivilege(const char* name) = 0;

  // Folders of other computers that are connected as drives, and threads that act for another user. Only Windows has
  // either.
  virtual std::vector<Common::WString> WNetEnumResourceW() { return {}; }
  virtual std::uint32_t WNetCancelConnection2W(const Common::WString& /*remoteName*/, bool /*force*/) { return 0; }
  virtual std::uint32_t OpenThreadToken(ThreadToken& /*token*/) { return noToken; }
  virtual std::uint32_t RevertToSelf() { return 0; }
  virtual std::uint32_t ImpersonateLoggedOnUser(ThreadToken /*token*/) { return 0; }
  virtual void CloseHandle(ThreadToken /*token*/) {}

  // The firmware's variables. These answer an NtStatus.
  virtual std::uint32_t NtQuerySystemEnvironmentValueEx(Common::WStringView name, const Common::Guid& vendor,
                                                        std::vector<std::byte>& data, std::uint32_t& attributes) = 0;
  /// Without data it deletes the variable.
  virtual std::uint32_t NtSetSystemEnvironmentValueEx(Common::WStringView name, const Common::Guid& vendor,
                                                      std::span<const std::byte> data, std::uint32_t attributes) = 0;
  /// The numbers of the boot entries, ascending and each once.
  virtual std::uint32_t NtEnumerateBootEntries(std::vector<std::uint16_t>& numbers) = 0;
  /// The SMBIOS table behind a header of eight bytes: method, version (two bytes), revision, length. Empty without one.
  virtual std::vector<std::byte> GetSystemFirmwareTable() = 0;

  /// "\\.\Name". 2 when the system has no such device.
  virtual std::uint32_t openDevice(const char16_t* /*path*/, std::unique_ptr<SystemDevice>& /*device*/) { return 2; }

  /// A key of the registry that the program lives with; Fdisk::openLiveRegistryKey says more.
  virtual std::unique_ptr<Fdisk::RegKey> openRegistryKey(std::uint32_t root, const char16_t* path, bool readOnly) = 0;
};

}  // namespace Windows
