#include "boot/detection/os_information_reader.h"

#include <limits>

#include "boot/boot_errors.h"
#include "common/number.h"
#include "common/xml.h"

namespace kel {
namespace {

using Common::WString;

void expect(bool holds, Common::Site site = {}) {
  if (!holds) throw bootError(BootError::storedSystemDamaged, {}, site);
}

xml_node& requiredChild(xml_node& parent, const char* name) {
  xml_node* child = parent.findChild(name);
  expect(child);
  return *child;
}

/// Empty without the element.
WString readWideValue(const xml_node* element) {
  WString value;
  if (element) element->getAttributeWide(value, "value");
  return value;
}

std::uint64_t readNumber(xml_node& parent, const char* name) {
  return requiredChild(parent, name).getAttributeUInt("value");
}

std::optional<bool> readOptionalFlag(const xml_node& element) {
  if (!element.getAttributeUInt("is_init")) return std::nullopt;
  return element.getAttributeUInt("value") != 0;
}

std::uint32_t parseReferencePart(const WString& text) {
  std::uint64_t number = 0;
  expect(Common::parseNumberW(number, text.c_str()) && number <= std::numeric_limits<std::uint32_t>::max());
  return static_cast<std::uint32_t>(number);
}

PartitionPtr readPartitionReference(const ComputerSlice& slice, const xml_node& element) {
  const WString text = readWideValue(&element);
  const std::size_t dash = text.find(u'-');
  expect(dash != WString::npos);
  const DiskPtr disk = findDiskWithNumber(slice, parseReferencePart(text.substr(0, dash)));
  const PartitionPtr partition = findPartitionWithNumber(disk, parseReferencePart(text.substr(dash + 1)));
  expect(partition != nullptr);
  return partition;
}

/// The children of a list that may be missing. They must all have that name.
std::vector<xml_node*> readList(xml_node& parent, const char* listName, const char* itemName) {
  std::vector<xml_node*> items;
  const xml_node* list = parent.findChild(listName);
  if (!list) return items;
  for (const auto& item : list->children) {
    expect(item->name == itemName);
    items.push_back(item.get());
  }
  return items;
}

std::vector<MountedPartition> readMountedPartitionList(const ComputerSlice& slice, xml_node& system) {
  std::vector<MountedPartition> mounted;
  for (xml_node* item : readList(system, "mounted_partitions", "mounted_partition")) {
    const xml_node* partition = item->findChild("partition");
    if (!partition) continue;
    mounted.emplace_back(readPartitionReference(slice, *partition),
                         readWideValue(&requiredChild(*item, "mounted_partition")));
  }
  return mounted;
}

OsInformationRecord readOsRecord(const ComputerSlice& slice, xml_node& system) {
  OsInformationRecord record;
  record.name = requiredChild(system, "name").texts.front();
  record.bootPartition = readPartitionReference(slice, requiredChild(system, "boot_partition"));
  record.systemPartition = readPartitionReference(slice, requiredChild(system, "system_partition"));
  for (const xml_node* swap : readList(system, "linux_swap_partitions", "partition")) {
    record.swapPartitions.push_back(readPartitionReference(slice, *swap));
  }
  record.bootConfigPath = readWideValue(system.findChild("boot_config_path"));
  record.systemRoot = readWideValue(system.findChild("system_root"));
  record.type = osTypeFromName(readWideValue(&requiredChild(system, "os_type")));
  record.mountedPartitions = readMountedPartitionList(slice, system);
  record.isServer = readNumber(system, "is_server_os") != 0;
  record.platform = static_cast<std::uint32_t>(readNumber(system, "system_platform"));
  record.canBootFromBios = readNumber(system, "can_boot_from_bios") != 0;
  record.canBootFromUefi = readOptionalFlag(requiredChild(system, "can_boot_from_uefi"));
  return record;
}

}  // namespace

Common::Error readOsInformation(std::vector<OsInformationRecord>& records, const ComputerSlice& slice,
                                const std::string& text) {
  records.clear();
  std::unique_ptr<xml_node> document;
  unsigned line = 0, column = 0;
  const bool isXml = xml_node::load(document, *makeBufferFile(text.data(), text.size()), line, column) && document;
  xml_node* systems = isXml ? document->findChild("oses") : nullptr;
  if (!systems) return bootError(BootError::noStoredSystems);
  try {
    requiredChild(*systems, "serializer_version");  // every version is read alike
    for (const auto& child : systems->children) {
      if (child->name == "os") records.push_back(readOsRecord(slice, *child));
    }
  } catch (const Common::Error& error) {
    return error;
  }
  return {};
}

}  // namespace kel
