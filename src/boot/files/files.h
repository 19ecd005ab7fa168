// Reading and replacing the small files that a system starts by.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "platform/windows/directory.h"

namespace kel {

/// Null for anything but a plain directory: links and junctions aren't followed.
std::unique_ptr<rio_dir> openSubdirectory(i_dir& directory, const char16_t* name);

/// Whether the file can be opened. The directory's error tells why not.
bool canOpenFile(i_dir& directory, const char16_t* name);
/// 0 for one that can't be opened.
std::uint64_t getFileSize(i_dir& directory, const char16_t* name);

/// The most that a loader or a menu is believed to hold.
inline constexpr std::uint64_t largestBootFile = 16 << 20;
[[nodiscard]] Common::Error readFile(i_dir& directory, const char16_t* name, std::uint64_t largest, std::string& out);
/// Empty when it can't be read, or holds more than a million bytes.
std::string readWholeFile(i_dir& directory, const char16_t* name);

/// Writes the contents under another name first, so that a failure leaves the old file. Its attributes stay.
[[nodiscard]] Common::Error replaceFileIn(rio_dir& directory, const char16_t* name, std::string_view contents);
/// The same with a function that writes them.
using FileWriter = std::function<Common::Error(o_file&)>;
[[nodiscard]] Common::Error replaceFileIn(rio_dir& directory, const char16_t* name, const FileWriter& write);

/// Of a file that exists, in this very directory, in one step wherever the volume can. All that is its own stays:
/// owner, mode, rights and attributes.
[[nodiscard]] Common::Error replaceContentsIn(rio_dir& directory, const char16_t* name, std::string_view contents);

/// Makes the volume write what it still holds in memory. A late failure of a write shows only here.
[[nodiscard]] Common::Error writeBack(rio_dir& root);

}  // namespace kel
