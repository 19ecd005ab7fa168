// Lists the disks with their partitions and the free space between them.

#include <algorithm>
#include <cstdio>

#include "common/catalogue.h"
#include "engine/model/holder.h"
#include "engine/model/model.h"
#include "engine/model/partition_types.h"
#include "processor/size_format.h"

namespace {

enum Text : std::size_t {
  textSize = 2165,
  textType = 2170,
  textFirstSector = 2173,
  textLastSector = 2174,
  textUnallocated = 2182
};

std::string text(Text number) { return Common::toUtf8(catalogueTexts[number]); }

/// What failed and why, on one line.
void printError(const Common::Error& error) {
  std::string line;
  for (Common::Error part = error; part.failed(); part = part.cause()) {
    const std::string reason = Common::toUtf8(part.describe());
    if (!reason.empty()) line += (line.empty() ? "" : " ") + reason;
  }
  std::fprintf(stderr, "salvadex: %s\n", line.c_str());
}

void printRow(const std::string& name, const std::string& first, const std::string& last, const std::string& size,
              const std::string& type) {
  // The width of a name counts its characters, not its bytes.
  const auto more = std::count_if(name.begin(), name.end(), [](char c) { return (c & 0xC0) == 0x80; });
  std::printf("%-*s %13s %13s %10s  %s\n", static_cast<int>(24 + more), name.c_str(), first.c_str(), last.c_str(),
              size.c_str(), type.c_str());
}

void printPlace(const std::string& name, const stddisk& disk, std::uint64_t first, std::uint64_t count,
                const std::string& type) {
  const auto format = Processor::SizeFormat::create();
  const double bytes = static_cast<double>(count) * disk.sectorSize();
  Processor::String size;
  format->format(size, bytes, format->chooseUnit(bytes, Processor::kilobytesUnit));
  printRow(name, std::to_string(first), std::to_string(first + count - 1), Common::toUtf8(size), type);
}

void printDisk(const stddisk& disk) {
  Common::WString name;
  disk.getDeviceName(name);
  printPlace(Common::toUtf8(name), disk, 0, disk.lastSector() + 1, disk.modelText);
  for (const holder* item = disk.holders.head; item; item = item->link.next) {
    if (item->isFreeSpace()) {
      printPlace("  -", disk, item->first, item->count, text(textUnallocated));
    } else if (item->isPartition()) {
      const std::string type =
          item->getGptTypeGuid() ? Common::toUtf8(item->getName()) : getPartitionTypeName(item->getTypeByte());
      printPlace("  " + Common::toUtf8(item->getDeviceName()), disk, item->first, item->count, type);
    }
  }
}

}  // namespace

int main() {
  local_computer* computer = getOrCreateLocalComputer();
  if (const Common::Error error = computer->getError(); error.failed()) {
    printError(error);
    return 1;
  }
  int result = 0;
  std::uint32_t count = 0;
  if (const Common::Error error = computer->getDriveCount(count); error.failed()) printError(error);
  printRow("", text(textFirstSector), text(textLastSector), text(textSize), text(textType));
  for (std::uint32_t number = 1; number <= count; ++number) {
    if (const stddisk* disk = findDiskBySystemNumber(computer, number)) {
      printDisk(*disk);
      continue;
    }
    std::unique_ptr<stddisk> refused;
    printError(computer->openDrive(number, refused));
    result = 1;
  }
  return result;
}
