// What SALVADEX_FUZZ_KIND has a fuzzer of several kinds of file do. scripts/fuzz-kinds runs one for each.
#pragma once

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <stdexcept>
#include <string_view>

/// The row of a table that has the chosen name.
template <class Kind, std::size_t count>
const Kind* chooseKind(const Kind (&kinds)[count]) {
  const char* name = std::getenv("SALVADEX_FUZZ_KIND");
  const Kind* chosen = std::ranges::find(kinds, name ? name : "", &Kind::name);
  if (chosen == std::end(kinds)) throw std::invalid_argument("SALVADEX_FUZZ_KIND names no kind of file");
  return chosen;
}

/// Puts a sound file among the inputs: into the folder that the last argument names.
inline void addSeed(int count, char** arguments, std::string_view name, std::string_view contents) {
  const std::filesystem::path corpus = arguments[count - 1];
  if (is_directory(corpus)) std::ofstream(corpus / name, std::ios::binary) << contents;
}
