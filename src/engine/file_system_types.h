// Which partition types and file systems go together.
#pragma once

#include <cstdint>

/// Until the file systems are registered, no partition type stands for one.
void registerFileSystems();

/// The file system that a partition of the type should have; 0 for none in particular.
std::uint32_t mbrTypeToFileSystemKind(std::uint8_t type);
bool mbrTypeMatchesFileSystemKind(std::uint32_t kind, std::uint8_t type);
/// Whether the files of that file system can be reached without the running system.
bool hasFileSystemDriverKind(std::uint32_t kind);
