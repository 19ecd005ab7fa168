#include "operations/computer.h"

#include <algorithm>

#include "operations/selection_guard.h"
#include "platform/windows/layer.h"
#include "texts/disks.h"

using Processor::CountedPtr;
using Processor::String;
namespace Do = EngineCommand;

namespace LuProcessor {

String getComputerName() { return Windows::LayerNT::instance().computerDisplayName(); }

Computer::Computer() : number(static_cast<std::uint32_t>(lu_api_get(EngineQuery::computer))), name(getComputerName()) {
  const SelectionGuard guard;
  lu_api_set(Do::selectDisk, 0);
  lu_api_set(Do::selectHolder, 0);
  for (lu_api_set(Do::nextDisk, 0); lu_api_get(EngineQuery::disk); lu_api_set(Do::nextDisk, 0)) {
    disks.push_back(Processor::makeCounted<Disk>());
  }
}

bool Computer::select() {
  lu_api_set(Do::selectComputer, number);
  lu_api_set(Do::selectDisk, 0);
  lu_api_set(Do::selectHolder, 0);
  return true;
}

bool Computer::isSelected() const { return lu_api_get(EngineQuery::computer) == number; }

std::optional<String> Computer::textOf(std::uint32_t column) const {
  switch (column) {
    case nameColumn:
      return name;
    case 1:
    case typeColumn + 1:
    case typeColumn + 2:
      return catalogueTexts[Text::computer];
    case typeColumn:
      return catalogueTexts[Text::thisComputer];
    default:
      return std::nullopt;
  }
}

std::uint32_t Computer::compareTree(Processor::Interface* other) {
  const auto computer = Processor::query<Computer>(other);
  return computer && computer->number == number ? same : unrelated;
}

CountedPtr<Disk> Computer::findDisk(std::uint32_t diskNumber) const {
  const auto disk = std::ranges::find(disks, diskNumber, [](const auto& each) { return each->number; });
  return disk == disks.end() ? nullptr : *disk;
}

Archive::Archive() : archiveIndex_(static_cast<std::uint32_t>(lu_api_get(EngineQuery::archivePit))) {}

bool Archive::select() {
  lu_api_set(Do::selectComputer, number);
  lu_api_set(Do::selectArchivePit, archiveIndex_);
  lu_api_set(Do::selectDisk, 0);
  lu_api_set(Do::selectHolder, 0);
  return true;
}

std::uint32_t Archive::compareTree(Processor::Interface* other) {
  const auto archive = Processor::query<Archive>(other);
  return archive && archive->number == number && archive->archiveIndex_ == archiveIndex_ ? same : unrelated;
}

}  // namespace LuProcessor
