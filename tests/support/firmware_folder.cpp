/*
 * Keeps firmware variables as files laid out as efivarfs shows them, four bytes of attributes
 * before the data, and builds boot entries byte by byte. Nodes are made first and joined, then
 * makeBootEntry closes the path and puts the header before it.
 */
#include "support/firmware_folder.h"

#include "support/disk_image.h"

static const std::string suffix = "-8be4df61-93ca-11d2-aa0d-00e098032b8c";

FirmwareFolder::FirmwareFolder() { setenv("SALVADEX_FIRMWARE", folder_.path().c_str(), 1); }
// Unsets the variable instead of restoring an earlier value, so two objects can't live side by
// side.
FirmwareFolder::~FirmwareFolder() { unsetenv("SALVADEX_FIRMWARE"); }

void FirmwareFolder::put(const std::string& name, const std::string& data, std::uint32_t attributes) const {
  folder_.put(name + suffix, bytesOfValue(attributes) + data);
}

std::string FirmwareFolder::pathOf(const std::string& name) const { return folder_ / (name + suffix); }

std::map<std::string, std::string> FirmwareFolder::variables() const {
  std::map<std::string, std::string> all;
  for (const auto& file : std::filesystem::directory_iterator(folder_.path())) {
    const std::string name = file.path().filename();
    // "Boot0001-8be4..." gets the key "Boot0001". The GUID is dropped, so names that differ only
    // there would share a key.
    all[name.substr(0, name.find('-'))] = folder_.contents(name);
  }
  return all;
}

void FirmwareFolder::setOrder(std::initializer_list<std::uint16_t> numbers) const {
  std::string data;
  for (const std::uint16_t number : numbers) data += bytesOfValue(number);
  put("BootOrder", data);
}

std::string FirmwareFolder::listing() const { return outputOf("EFIVARFS_PATH=" + folder_.path() + "/ efibootmgr -v"); }

std::string bytesOfText(std::u16string_view text) {
  return std::string(reinterpret_cast<const char*>(text.data()), 2 * text.size()) + std::string(2, '\0');
}

// The length counts the four bytes of the header too: the 38 bytes of a GPT node's payload give
// 42.
std::string makeNode(std::uint8_t type, std::uint8_t subtype, const std::string& payload) {
  return bytesOfValue(type) + bytesOfValue(subtype) + bytesOfValue<std::uint16_t>(4 + payload.size()) + payload;
}

std::string makeGptNode(const Common::Guid& partition, std::uint32_t number, std::uint64_t start, std::uint64_t size) {
  return makeNode(4, 1,
                  bytesOfValue(number) + bytesOfValue(start) + bytesOfValue(size) + bytesOfValue(partition) + "\2\2");
}

std::string makeMbrNode(std::uint32_t signature, std::uint32_t number, std::uint64_t start, std::uint64_t size) {
  // The signature is filled up to the 16 bytes that a GUID takes in the GPT node.
  const std::string disk = bytesOfValue(signature) + std::string(12, '\0');
  return makeNode(4, 1, bytesOfValue(number) + bytesOfValue(start) + bytesOfValue(size) + disk + "\1\1");
}

std::string makeFileNode(std::u16string_view path) { return makeNode(4, 4, bytesOfText(path)); }

std::string makeBootEntry(std::u16string_view description, const std::string& nodes, const std::string& data) {
  // The end node belongs to the path and is counted in its length; the data behind it isn't.
  const std::string path = nodes + makeNode(0x7F, 0xFF);
  return bytesOfValue<std::uint32_t>(1) + bytesOfValue<std::uint16_t>(path.size()) + bytesOfText(description) + path +
         data;
}
