// Texts of sections with keys and values, as boot.ini and msdos.sys have them.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "platform/windows/directory.h"

namespace kel {

/// Without their line ends, and without the empty ones.
std::vector<std::string_view> splitLines(std::string_view text);

/// A line that is neither a comment nor a heading. Its parts lie within the text that was searched, also the empty
/// ones, so they tell their places there.
struct IniLine {
  std::string_view whole;  // with its line end
  std::string_view key;
  std::string_view value;
};

// Names of sections and keys are found without regard to case.
/// The lines of the first section with this name, blank ones too.
std::vector<IniLine> findIniSection(std::string_view text, std::string_view section);
std::vector<IniLine> findIniKeys(std::string_view text, std::string_view section, std::string_view key);
/// Of the first such key; empty when there is none.
std::string_view findIniValue(std::string_view text, std::string_view section, std::string_view key);

// Both are empty also when the file can't be read.
std::string getIniValue(i_dir& directory, const char16_t* name, std::string_view section, std::string_view key);
/// The rest of the first line that begins with the key and goes on.
std::string getConfigValue(i_dir& directory, const char16_t* name, std::string_view key);

}  // namespace kel
