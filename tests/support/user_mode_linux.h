// Linux' own drivers, where this machine's kernel lacks them.
#pragma once

#include <string>
#include <vector>

/// Runs commands of the shell under a kernel of their own and answers what they say. They see this machine's files, and
/// the images as /dev/ubda, /dev/ubdb and so on.
std::string runInUserModeLinux(const std::string& modules, const std::vector<std::string>& images,
                               const std::string& commands);
