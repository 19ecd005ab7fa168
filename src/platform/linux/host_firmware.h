// The firmware's variables and tables, as the kernel shows them in files.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "common/guid.h"
#include "common/text.h"

/// A variable is a file "NAME-guid" with four bytes of attributes before the data. Numbers that are answered are a
/// Windows::NtStatus.
class HostFirmware {
 public:
  /// The folders of the variables and of the SMBIOS table. An empty name: there are none.
  explicit HostFirmware(std::string variables, std::string tables = {})
      : variables_(std::move(variables)), tables_(std::move(tables)) {}

  /// The folder that SALVADEX_FIRMWARE names; else none while SALVADEX_DISKS is set, for those disks aren't what this
  /// machine starts from; else the machine's.
  static HostFirmware current();
  /// Whether a folder stands in for the firmware. All disks count as built in then.
  static bool isGiven();

  std::uint32_t read(Common::WStringView name, const Common::Guid& vendor, std::vector<std::byte>& data,
                     std::uint32_t& attributes) const;
  /// Without data it deletes the variable.
  std::uint32_t write(Common::WStringView name, const Common::Guid& vendor, std::span<const std::byte> data,
                      std::uint32_t attributes) const;
  std::uint32_t listBootEntries(std::vector<std::uint16_t>& numbers) const;

  /// In the form of LayerNT::GetSystemFirmwareTable.
  std::vector<std::byte> readSmbios() const;

 private:
  bool hasVariables() const;
  std::string pathOf(Common::WStringView name, const Common::Guid& vendor) const;

  std::string variables_;
  std::string tables_;
};
