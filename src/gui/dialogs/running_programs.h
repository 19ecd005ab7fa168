// Running programs by the names and icons under which users know them.
#pragma once

#include <memory>
#include <vector>

#include "platform/toolkit/fx_image.h"
#include "platform/toolkit/fx_wstring.h"

struct ProcessEntry {
  std::uint32_t processId = 0;
  FXWString name;  // the number, when nothing else is known
  std::unique_ptr<FXIcon> icon;
  std::uint64_t userData = 0;  // the caller's own
};

/// Whether the programs of other users can be looked into as well.
bool enableDebugPrivilege();

/// After the program's main window, the topmost one where it has several. Without one, from the desktop's menu if the
/// program is in it, else from the system. 0xFFFFFFFF stands for one that nobody knows.
void describeProcesses(std::vector<ProcessEntry>& entries, bool withIcons = true);
