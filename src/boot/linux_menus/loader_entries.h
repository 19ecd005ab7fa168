// Menus that have a file for each entry, as systemd-boot's and that of GRUB on Fedora: /loader/entries/*.conf.
#pragma once

#include "boot/linux_menus/linux_boot.h"

namespace RestoreAnywhere {

/// The folder of such a menu, from the partition's root; empty when there is none.
std::string findLoaderEntries(i_dir& root);
/// Their names, the newest kernel's first.
std::vector<std::string> listLoaderEntries(i_dir& root, const std::string& folder);

/// One menu of all these files that can be read, in their order. GRUB's variables, if it has any, may hold options that
/// the entries share.
std::unique_ptr<LinuxBoot> openLoaderEntries(std::vector<std::unique_ptr<EditedFile>> files,
                                             std::unique_ptr<EditedFile> variables = nullptr);

}  // namespace RestoreAnywhere
