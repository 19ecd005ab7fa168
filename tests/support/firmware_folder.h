// A folder that stands for the firmware's variables while the object lives.
#pragma once

#include <cstdint>
#include <map>

#include "common/guid.h"
#include "support/temporary_folder.h"

class FirmwareFolder {
 public:
  FirmwareFolder();
  ~FirmwareFolder();

  // Variables are named like "Boot0001".
  void put(const std::string& name, const std::string& data, std::uint32_t attributes = 7) const;
  std::string pathOf(const std::string& name) const;
  /// The whole files, attributes included.
  std::map<std::string, std::string> variables() const;

  void setOrder(std::initializer_list<std::uint16_t> numbers) const;
  /// What "efibootmgr -v" says.
  std::string listing() const;

 private:
  TemporaryFolder folder_;
};

/// As it lies in memory.
template <class T>
std::string bytesOfValue(const T& value) {
  return {reinterpret_cast<const char*>(&value), sizeof value};
}
/// With its NUL.
std::string bytesOfText(std::u16string_view text);

// The bytes of a boot entry, made without the code under test.
std::string makeNode(std::uint8_t type, std::uint8_t subtype, const std::string& payload = {});
std::string makeGptNode(const Common::Guid& partition, std::uint32_t number, std::uint64_t start, std::uint64_t size);
std::string makeMbrNode(std::uint32_t signature, std::uint32_t number, std::uint64_t start, std::uint64_t size);
std::string makeFileNode(std::u16string_view path);
/// Adds the end node.
std::string makeBootEntry(std::u16string_view description, const std::string& nodes, const std::string& data = {});
