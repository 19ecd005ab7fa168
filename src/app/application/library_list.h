// The libraries that the program can't do without.
#pragma once

#include <string_view>

/// Registers each of a list's names, which a comma ends, before the first is needed. Answers how many are known.
unsigned registerLibraries(std::string_view names);
