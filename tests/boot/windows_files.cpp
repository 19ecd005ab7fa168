/*
 * Builds kernels, registry hives, BCD devices and whole stores as byte strings that tests can put
 * into a folder. The device builders rest on each other: bcdDeviceOfKind lays out the frame,
 * bcdDeviceOf fills in a partition, and wrapBcdDevice puts a finished device inside another.
 * makeStore and makeSystemHive both go through makeHive, which throws if the hive can't be filled
 * or written. lookUp goes the other way and has the tool reglookup turn a hive into text to
 * compare.
 */
#include "boot/windows_files.h"

#include "platform/windows/hive/hive.h"
#include "support/firmware_folder.h"
#include "support/volume.h"

using Common::WString;
using Fdisk::RegKey;

namespace {

// Overwrites as many bytes as the type of the value has, so a value of the wrong width would spill
// into the next field.
void put(std::string& bytes, std::size_t place, const auto& value) {
  bytes.replace(place, sizeof value, bytesOfValue(value));
}

void set(RegKey& root, const WString& path, const WString& name, const Fdisk::NamedVars::Var& data) {
  if (!root.createKey(path.c_str())->value(name.c_str())->set(data)) throw std::runtime_error("can't fill the hive");
}

bool isOnGpt(const kel::partition_info& partition) {
  return partition.getDisk()->getEngineValue266() == kel::Scheme::gpt;
}

std::uint64_t firstByteOf(const kel::partition_info& partition) {
  return partition.getStartSector() * partition.getDisk()->getSectorSize();
}

}  // namespace

// The image is 1024 bytes: headers, then one section from 512 on that is mapped at 0x1000. is64Bit
// decides the magic and where the resource directory is named, as PE32+ has 16 more bytes before
// its data directories.
std::string makeKernel(std::uint16_t major, std::uint16_t minor, bool is64Bit) {
  constexpr std::uint32_t header = 64, sections = header + 24 + 240, resources = 512, address = 0x1000, size = 512;
  constexpr std::uint32_t leadsOn = 0x80000000;
  std::string image = "MZ";
  image.resize(resources + size);
  put(image, 60, header);
  put(image, header, std::array<std::uint16_t, 4>{0x4550, 0, 0x8664, 1});
  put(image, header + 20, std::array<std::uint16_t, 3>{240, 0, static_cast<std::uint16_t>(is64Bit ? 0x20B : 0x10B)});
  put(image, header + (is64Bit ? 152 : 136), address);
  put(image, sections + 8, std::array{size, address, size, resources});
  // Three directories of one entry each, then the leaf.
  put(image, resources + 12, std::array{1u << 16, 16u, leadsOn | 24});
  put(image, resources + 36, std::array{1u << 16, 1u, leadsOn | 48});
  // The top bit is clear in 72, so this entry leads to the leaf at 72, whose first field is the
  // mapped address of the version at 88.
  put(image, resources + 60, std::array{1u << 16, 0x409u, 72u, address + 88});
  // The fixed version information follows 40 bytes of header and key. Version 6.3 becomes
  // 0x00060003.
  put(image, resources + 88 + 40, std::array{0xFEEF04BDu, 0x10000u, std::uint32_t{major} << 16 | minor});
  return image;
}

std::string makeHive(const std::function<void(RegKey&)>& fill) {
  const std::vector<std::byte> empty = Fdisk::Hive::makeEmpty();
  MemoryDir folder;
  folder.put("hive", {reinterpret_cast<const char*>(empty.data()), empty.size()});
  const auto root = Fdisk::openHiveFile(folder, u"hive", false);
  if (root->writeTogether([&] { fill(*root); }).failed()) throw std::runtime_error("can't write the hive");
  return folder.contents("hive");
}

void setBinary(RegKey& root, const WString& path, const WString& name, const std::string& bytes) {
  set(root, path, name, {"BNR", std::vector<char>(bytes.begin(), bytes.end())});
}

std::string bcdDeviceOfKind(std::uint64_t kind) {
  std::string device(88, '\0');
  // The length at 24 counts from byte 16, so it is 88 - 16 = 72.
  put(device, 16, std::array<std::uint64_t, 2>{kind, 72});
  return device;
}

std::string bcdDeviceOf(const kel::partition_info& partition) {
  std::string device = bcdDeviceOfKind(6);
  if (isOnGpt(partition)) {
    put(device, 32, partition.getPartitionGuid());
    put(device, 56, partition.getDisk()->getDiskGuid());
  } else {
    // An MBR partition is named by its first byte, the style 1 at 52 and the disk's signature at
    // 56. For GPT the style stays 0.
    put(device, 32, firstByteOf(partition));
    put(device, 52, std::array{1u, partition.getDisk()->getEngineValue261()});
  }
  return device;
}

std::string wrapBcdDevice(const std::string& device, std::u16string_view file) {
  // The inner device loses its first 16 bytes and starts at 68. The filler isn't zero, so reading
  // it as a field would show.
  std::string wrapped = std::string(68, 'w') + device.substr(16) + bytesOfText(file);
  put(wrapped, 16, std::array<std::uint64_t, 2>{0x100000000, wrapped.size() - 16});
  return wrapped;
}

std::string mountedDeviceOf(const kel::partition_info& partition) {
  if (isOnGpt(partition)) return "DMIO:ID:" + bytesOfValue(partition.getPartitionGuid());
  return bytesOfValue(partition.getDisk()->getEngineValue261()) + bytesOfValue(firstByteOf(partition));
}

WString storeObjectName(std::size_t index) {
  // The first group keeps its eight digits only up to index 8.
  return Common::fromUtf8("{0000000" + std::to_string(index + 1) + "-0000-0000-0000-000000000000}");
}

std::string makeStore(const std::string& managerDevice, const std::vector<StoreEntry>& entries) {
  return makeHive([&](RegKey& root) {
    WString order;
    for (std::size_t i = 0; i < entries.size(); ++i) {
      const WString object = u"Objects\\" + storeObjectName(i), element = object + u"\\Elements\\";
      set(root, object + u"\\Description", u"Type", {"DW", Fdisk::ULong(0x10200003)});
      set(root, element + u"12000004", u"Element", {"SZ", entries[i].description});
      set(root, element + u"12000002", u"Element", {"SZ", entries[i].loader});
      set(root, element + u"22000002", u"Element", {"SZ", entries[i].systemRoot});
      for (const char16_t* id : {u"11000001", u"21000001"})
        setBinary(root, element + id, u"Element", entries[i].device);
      // Each string of a MULTI_SZ ends with a zero character.
      order += storeObjectName(i) + u'\0';
    }
    const WString manager = u"Objects\\{9dea862c-5cdd-4e70-acc1-f32b344d4795}", element = manager + u"\\Elements\\";
    set(root, manager + u"\\Description", u"Type", {"DW", Fdisk::ULong(0x10100002)});
    setBinary(root, element + u"11000001", u"Element", managerDevice);
    set(root, element + u"23000003", u"Element", {"SZ", storeObjectName(0)});
    set(root, element + u"24000001", u"Element", {"MSZ", order});
    setBinary(root, element + u"25000004", u"Element", bytesOfValue<std::uint64_t>(30));
  });
}

std::string makeSystemHive(const std::map<WString, std::string>& mountedDevices) {
  return makeHive([&](RegKey& root) {
    set(root, u"Select", u"Current", {"DW", Fdisk::ULong(2)});
    root.createKey(u"ControlSet002");
    for (const auto& [name, bytes] : mountedDevices) setBinary(root, u"MountedDevices", name, bytes);
  });
}

std::string lookUp(const std::string& hive, const std::string& path) {
  const TemporaryFolder folder;
  folder.put("hive", hive);
  // sed cuts the last field of each line, so that hives written at different moments compare
  // equal.
  return runTool("reglookup -H -p '" + path + "' " + (folder / "hive") + " | sed 's/,[^,]*$//'");
}
