/*
 * Fills a map from device to UUID out of lines as blkid prints them. When a device comes twice,
 * the later line wins, and a file above the size limit adds nothing.
 */
#include "boot/linux_files/fstab_device_list.h"

#include "boot/files/files.h"
#include "boot/grub_config/line_reader.h"

namespace RestoreAnywhere {

void readFstabDevicesMeta(ri_file& file, FstabDeviceList& devices) {
  constexpr std::string_view tag = "UUID=\"";
  if (file.getSize() > kel::largestBootFile) return;
  for (std::string line; readTextLine(file, line) != noTextLine;) {
    const std::size_t colon = line.find(':');
    // Without a colon the search starts at npos and finds nothing, so the line is passed over.
    std::size_t at = line.starts_with("/dev/") ? line.find(tag, colon) : line.npos;
    while (at != line.npos && std::isalpha(static_cast<unsigned char>(line[at - 1]))) {
      at = line.find(tag, at + 1);  // that was PARTUUID
    }
    if (at == line.npos) continue;
    const std::size_t first = at + tag.size(), end = line.find('"', first);
    if (end != line.npos && end > first) devices[line.substr(0, colon)] = line.substr(first, end - first);
  }
}

}  // namespace RestoreAnywhere
