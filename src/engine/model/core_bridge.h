// What the model tells the partitioning core, which keeps a view of the same disks. Without one, requests to it fail.
#pragma once

#include <cstdint>

#include "common/error.h"
#include "common/guid.h"

class lu_computer;
class stddisk;

struct CoreBridge {
  void (*refresh)(lu_computer&) = nullptr;
  void (*dropDisk)(lu_computer&, stddisk&) = nullptr;
  Common::Error (*applyText)(lu_computer&, const char16_t*) = nullptr;
  Common::Error (*assignToGroup)(stddisk&, std::uint32_t, const Common::Guid&) = nullptr;
};
void setCoreBridge(const CoreBridge& bridge);

void refreshCoreComputer(lu_computer& computer);
void dropCoreDisk(lu_computer& computer, stddisk& disk);
[[nodiscard]] Common::Error applyCoreComputerText(lu_computer& computer, const char16_t* text);
[[nodiscard]] Common::Error assignCoreDiskToGroup(stddisk& disk, std::uint32_t value, const Common::Guid& group);
