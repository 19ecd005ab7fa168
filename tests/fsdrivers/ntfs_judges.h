// What ntfs-3g and its tools say of an NTFS volume, and how they fill one.
#pragma once

#include "fsdrivers/driver_suite.h"
#include "support/ntfs_3g.h"

extern const VolumeJudges ntfsJudges;

/// Reparse data of a symbolic link.
std::string symbolicLink(std::u16string_view target, bool isRelative);
/// Owned by a user with that number.
std::string securityDescriptor(std::uint32_t user);
/// Lets wimlib pack the contents, and makes a WOF file of them.
void putWofFile(const Ntfs3g& mount, const std::string& name, const std::string& contents, unsigned algorithm);
