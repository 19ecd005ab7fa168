// Starting other programs, never through a shell.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

/// Both look the program up in PATH and answer a Win32 error number, 0 for success.

/// Waits for its end. A program that fails answers 5.
std::uint32_t runProgram(const std::vector<std::string>& command);
/// Starts it with the rights and the session of the user at the desktop, and goes on.
std::uint32_t startAsDesktopUser(std::vector<std::string> command);
