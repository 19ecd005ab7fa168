// Makes one menu of GRUB or ELILO follow its partitions: the places that it loads from, root= and resume=.
#pragma once

#include "boot/linux/file_repair.h"
#include "boot/linux_menus/menu_references.h"

namespace RestoreAnywhere {

/// They tie an initrd of dracut to the arrays and volumes that its root lay on, and go when the root has left those.
inline constexpr const char* obsoleteDracutOptions[] = {"rd_NO_LVM", "rd_NO_LVM.vg", "rd_LVM_LV", "rd_NO_LVMCONF",
                                                        "rd_NO_MD",  "rd_MD_UUID",   "rd_NO_DM",  "rd_DM_UUID"};

/// Throws nothing.
Common::Error retargetMenuFile(FileRepair& repair, const MenuFile& file);

}  // namespace RestoreAnywhere
