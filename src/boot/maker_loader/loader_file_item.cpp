#include "boot/maker_loader/loader_file_item.h"

#include <algorithm>
#include <atomic>
#include <cstdio>

#include "boot/maker_loader/activation_errors.h"

namespace LoaderActivator {

constexpr std::size_t baseLength = 8, shortNameLength = 11;

bool isFileItemKind(std::uint32_t kind) {
  constexpr std::uint32_t kinds[] = {ItemKind::mainFile,    ItemKind::kernel,    ItemKind::ramDisk,
                                     ItemKind::furtherFile, ItemKind::otherFile, ItemKind::configuration,
                                     ItemKind::directory,   ItemKind::anyFile};
  return std::ranges::count(kinds, kind) != 0;
}

bool isSectorItemKind(std::uint32_t kind) {
  return kind == ItemKind::stageArea || (kind >= ItemKind::areaDescriptor && kind <= ItemKind::bootSector);
}

void LoaderFileItem::reset(std::unique_ptr<ri_file> openFile, const char* text) {
  directory.reset();
  fileName.clear();
  file = std::move(openFile);
  sourceText = text ? text : "";
}

ri_file& LoaderFileItem::open(std::unique_ptr<ri_file>& slot) const {
  if (file) return *file;
  slot = directory ? directory->openRead(fileName.c_str(), true) : nullptr;
  if (slot) return *slot;
  const std::string folder = directory && directory->path() ? Common::toUtf8(directory->path()) : "";
  throw activationError(ActivationError::sourceNotOpened, {Common::toUtf8(fileName), folder},
                        directory ? directory->takeError() : Common::Error());
}

std::string itemFileName(const LoaderFileItem& item) {
  switch (item.kind) {
    case ItemKind::mainFile:
      return "trellick.dat";
    case ItemKind::kernel:
      return "kernel.dat";
    case ItemKind::ramDisk:
      return "ramdisk.dat";
    case ItemKind::configuration:
      return "trellick.cfg";
    case ItemKind::stageArea:
    case ItemKind::blockMap:
    case ItemKind::mapIndex:
    case ItemKind::directory:
    case ItemKind::areaDescriptor:
    case ItemKind::stageList:
    case ItemKind::bootSector:
      return {};
    default:
      break;
  }
  constexpr unsigned last = 9999;
  static std::atomic<unsigned> count{0};
  char name[sizeof "file0000.dat"];
  std::snprintf(name, sizeof name, "file%04u.dat", count++ % last + 1);
  return name;
}

std::string toShortName(const std::string& name) {
  const std::size_t dot = name.find('.');
  if (name.empty() || dot == 0 || dot == name.size() - 1) return {};
  std::string field = name.substr(0, std::min(dot, baseLength));
  field.resize(baseLength, ' ');
  if (dot != name.npos) field += name.substr(dot + 1, shortNameLength - baseLength);
  field.resize(shortNameLength, ' ');
  upperCaseInPlace(field);
  return field;
}

std::string fromShortName(std::string_view field) {
  std::string name;
  for (std::size_t i = 0; i < std::min(field.size(), shortNameLength); ++i) {
    if (field[i] == ' ' && (i == 0 || i >= baseLength)) break;
    if (field[i] == ' ') continue;
    if (i == baseLength) name += '.';
    name += field[i];
  }
  return name;
}

void upperCaseInPlace(std::string& text) {
  for (char& each : text) {
    if (each >= 'a' && each <= 'z') each = static_cast<char>(each - 'a' + 'A');
  }
}

}  // namespace LoaderActivator
