// A computer under QEMU that starts from a disk image, and stand-ins for the loaders of Windows.
#pragma once

#include <string>

#include "support/disk_image.h"

class FirmwareFolder;

/// Starts the disk by a BIOS and answers what appears on the screen and the serial line, up to the line that matches
/// the extended regular expression. The disk stays as it is.
std::string startByBios(const DiskImage& disk, const std::string& lastLine);

/// The same by UEFI, which has no entry for the disk and takes its fallback loader.
std::string startByUefi(const DiskImage& disk, const std::string& lastLine);
/// By a UEFI that has these variables. It says of each entry that it tries: starting Boot0001 "description".
std::string startByUefiWith(const FirmwareFolder& firmware, const DiskImage& disk, const std::string& lastLine);
/// By one without entries that starts only what Microsoft has signed.
std::string startWithSecureBoot(const DiskImage& disk, const std::string& lastLine);

/// The bytes of a stand-in for bootmgfw.efi, which says "bootmgfw.efi started".
std::string makeEfiStandIn();
/// Writes a stand-in for BOOTMGR of this many bytes, a multiple of 256. Started as the real one is, it checks all of
/// them and says "BOOTMGR started from sector " with its volume's hidden sectors, as eight hexadecimal digits.
void makeBootmgrStandIn(const std::string& path, std::size_t size = 400 << 10);
