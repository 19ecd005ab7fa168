// The versions of Windows' loaders and kernels, read from their files.
#pragma once

#include <compare>
#include <cstdint>
#include <optional>
#include <string_view>

#include "platform/windows/directory.h"

namespace kel {

struct ExecutableVersion {
  std::uint32_t major = 0;
  std::uint32_t minor = 0;

  auto operator<=>(const ExecutableVersion&) const = default;
};

/// A stretch of an executable's file. Nothing outside it is read.
struct ImageWindow {
  ri_file& file;
  std::uint64_t base = 0;
  std::uint64_t limit = UINT32_MAX;

  template <class T>
  std::optional<T> at(std::uint64_t offset) const {
    T value{};
    if (offset > limit || limit - offset < sizeof value) return std::nullopt;
    file.seek(base + offset);
    file.readAll(&value, sizeof value);
    return file.hasError() ? std::nullopt : std::optional(value);
  }
  // Whether the number lies inside and could be read. Otherwise the value stays.
  bool readImageU16(std::uint64_t offset, std::uint16_t& value) const;
  bool readImageU32(std::uint64_t offset, std::uint32_t& value) const;
};

/// The file version in the resources of a PE image; nothing for any other file.
std::optional<ExecutableVersion> probeExecutableImage(i_dir& directory, const char16_t* name);
/// 1 when the first is the newer, 0 or -1; nothing when either has no version.
std::optional<int> compareExecutableVersions(i_dir& firstDirectory, const char16_t* firstName, i_dir& secondDirectory,
                                             const char16_t* secondName);

/// Whether it is a PE image with all its sections, whose checksum is right if it has one and a version: tools that sign
/// other makers' loaders leave a wrong one.
bool isWholeImage(std::string_view image);

/// The version of the Windows in this folder of the volume.
std::optional<ExecutableVersion> probeNtKernel(i_dir& root, const Common::WString& systemRoot);
/// The first digit of the version that the directory's "ntldr" names; 0 when there is none.
char ntldrVersionChar(i_dir& directory);

}  // namespace kel
