/*
 * Turns the Linux names of software RAID arrays and logical volumes into locations, and volume
 * names back into text. A path is cut at its slashes, and its last two pieces decide whether they
 * are group and volume or whether the last is one joined name. A joined name is read from the
 * front, where a single hyphen ends a part and a double one stands for a hyphen within it.
 */
#include "boot/linux_mapping/device_names.h"

#include "boot/linux_mapping/retarget_errors.h"
#include "common/error_codes.h"
#include "common/number.h"
#include "texts/linux_files.h"

namespace RestoreAnywhere {

using Common::Error;

static Error noVolumeName() { return makeError(Common::ErrorCode::fileNotSupported, Text::noLogicalVolumeName); }

std::vector<std::string> splitAt(std::string_view text, char separator) {
  std::vector<std::string> pieces;
  for (std::size_t end; (end = text.find(separator)) != text.npos; text.remove_prefix(end + 1)) {
    pieces.emplace_back(text.substr(0, end));
  }
  // What follows the last separator is kept even if empty, so there is at least one piece and
  // parseLvmDevice() may call back().
  pieces.emplace_back(text);
  return pieces;
}

bool parseMdDevice(const std::string& name, Location& location) {
  std::uint64_t number = 0;
  if (!name.starts_with("md") || !Common::parseNumber(number, name.c_str() + 2)) return false;
  location.kind = Location::mdArray;
  location.disk = static_cast<std::uint32_t>(number);
  location.partition = 0;
  return true;
}

Error parseLvmDevice(const std::string& path, std::string& vg, std::string& lv) {
  const std::vector<std::string> pieces = splitAt(path, '/');
  if (pieces.size() == 1) return splitDmName(path, vg, lv);
  const std::string &name = pieces.back(), &folder = pieces[pieces.size() - 2];
  // "/dev/sda1" splits into "", "dev" and "sda1"; without this test dev would pass for a volume
  // group.
  const bool isFolderInRoot = pieces.size() == 3 && pieces.front().empty();
  if (name.empty() || folder.empty() || isFolderInRoot) return noVolumeName();
  if (folder == "mapper") return splitDmName(name, vg, lv);
  vg = folder;
  lv = name;
  return {};
}

// On failure the kind stays, but vg and lv may already be overwritten, so the caller has to drop
// the location.
bool parseLvmLocation(const std::string& path, Location& location) {
  if (parseLvmDevice(path, location.vg, location.lv).failed()) return false;
  location.kind = Location::logicalVolume;
  location.disk = location.partition = Location::none;
  return true;
}

std::string escapeDeviceMapperPart(std::string_view text) {
  std::string escaped;
  for (const char c : text) escaped.append(c == '-' ? 2 : 1, c);
  return escaped;
}

std::string deviceMapperName(std::string_view vg, std::string_view lv) {
  return escapeDeviceMapperPart(vg) + '-' + escapeDeviceMapperPart(lv);
}

Error splitDmName(std::string name, std::string& vg, std::string& lv) {
  vg = nextDmNamePart(name);
  lv = nextDmNamePart(name);
  return vg.empty() || lv.empty() ? noVolumeName() : Error();
}

std::string nextDmNamePart(std::string& name) {
  std::string part;
  for (std::size_t i = 0; i < name.size(); ++i) {
    // In "my--vg-root" the second hyphen of the pair is added once, while the r after the single
    // one ends the part: it is "my-vg", and "root" is left in the name.
    if (name[i] == '-' && name[++i] != '-') {
      name.erase(0, i);
      break;
    }
    part += name[i];
  }
  return part;
}

}  // namespace RestoreAnywhere
