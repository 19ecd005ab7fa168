// The running Linux system, behind the calls that the program makes.
#pragma once

#include "platform/linux/host_firmware.h"
#include "platform/linux/host_registry.h"
#include "platform/windows/layer.h"

// Adapts the layer's interface to Linux. Calls about firmware are passed to HostFirmware and those
// about the registry to registry_, while the others are carried out by the class itself.
class LinuxLayer : public Windows::LayerNT {
 public:
  /// The program's registry lives in this folder, by default in the state folder.
  explicit LinuxLayer(std::string folder = {}) : registry_(std::move(folder)) {}

  bool isNative() const override { return false; }

  // All three results are in bytes and are set only when the call returns 0.
  std::uint32_t GetDiskFreeSpaceExW(const char16_t* path, std::uint64_t& available, std::uint64_t& total,
                                    std::uint64_t& free) override;
  // out is filled only on success, and a volume without a label still counts as one.
  std::uint32_t GetVolumeInformationW(const char16_t* path, Windows::VolumeInformation& out) override;
  std::uint32_t SetVolumeLabelW(const char16_t* path, const char16_t* label) override;

  Common::WString ExpandEnvironmentStringsW(Common::WStringView text) override;
  std::uint32_t ShellExecuteW(const char16_t* link) override;
  std::uint32_t restartComputer(bool force) override;

  // Empty when no such process is running.
  Common::WString processName(std::uint32_t processId) override;
  Common::WString computerDisplayName() override;
  bool enablePrivilege(const char* name) override;

  // HostFirmware::current() is asked at each call and not kept here, so no reference can outlast a
  // change of it.
  std::uint32_t NtQuerySystemEnvironmentValueEx(Common::WStringView name, const Common::Guid& vendor,
                                                std::vector<std::byte>& data, std::uint32_t& attributes) override {
    return HostFirmware::current().read(name, vendor, data, attributes);
  }
  std::uint32_t NtSetSystemEnvironmentValueEx(Common::WStringView name, const Common::Guid& vendor,
                                              std::span<const std::byte> data, std::uint32_t attributes) override {
    return HostFirmware::current().write(name, vendor, data, attributes);
  }
  std::uint32_t NtEnumerateBootEntries(std::vector<std::uint16_t>& numbers) override {
    return HostFirmware::current().listBootEntries(numbers);
  }
  std::vector<std::byte> GetSystemFirmwareTable() override { return HostFirmware::current().readSmbios(); }

  std::unique_ptr<Fdisk::RegKey> openRegistryKey(std::uint32_t root, const char16_t* path, bool readOnly) override {
    return registry_.openKey(root, path, readOnly);
  }

 private:
  // Keys opened through this layer share its lock and its open hives. A second LinuxLayer on the
  // same folder would have its own and know nothing of these.
  HostRegistry registry_;
};
