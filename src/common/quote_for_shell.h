// Paths in commands that a user copies into a terminal.
#pragma once

#include <string>

/// As a shell reads it back.
std::string quoteForShell(std::string path);
