// The settings of one object of a BCD store: a key for each, named by its number, with a value "Element".
#pragma once

#include <memory>
#include <vector>

#include "platform/windows/registry.h"

namespace kel {

namespace BcdElement {
inline constexpr std::uint32_t applicationDevice = 0x11000001;
inline constexpr std::uint32_t applicationPath = 0x12000002;
inline constexpr std::uint32_t description = 0x12000004;
inline constexpr std::uint32_t osDevice = 0x21000001;
inline constexpr std::uint32_t systemRoot = 0x22000002;
inline constexpr std::uint32_t extraDevice = 0x31000003;
inline constexpr std::uint32_t secondApplicationPath = 0x42000002;

// Of the boot manager
inline constexpr std::uint32_t defaultObject = 0x23000003;
inline constexpr std::uint32_t displayOrder = 0x24000001;
inline constexpr std::uint32_t bootSequence = 0x24000002;  // for the next start only
inline constexpr std::uint32_t timeout = 0x25000004;
}  // namespace BcdElement

enum ElementAccessMode : std::uint32_t {
  ElementRead = 0,
  ElementWrite = 1,  // only to an element that exists
  ElementCreate = 2
};

/// An element of another type reads like one that is absent. What changes something answers whether it was stored.
class BcdElements {
 public:
  static constexpr const char16_t* currentValue = u"Element";

  /// Null for an object without elements.
  explicit BcdElements(std::unique_ptr<Fdisk::RegKey> key) : key_(std::move(key)) {}

  std::unique_ptr<Fdisk::RegKey> openElementKey(std::uint32_t id) const;
  std::unique_ptr<Fdisk::RegKey> createElementKey(std::uint32_t id);
  [[nodiscard]] bool accessElement(std::uint32_t id, Fdisk::NamedVars::Var& data, ElementAccessMode mode,
                                   const char16_t* valueName = currentValue);
  [[nodiscard]] bool copyElementValue(std::uint32_t id, const char16_t* from, const char16_t* to);

  Common::WString readStringElement(std::uint32_t id) const;
  std::vector<char> readBinaryElement(std::uint32_t id) const;
  [[nodiscard]] bool writeStringElement(std::uint32_t id, const Common::WString& text);
  [[nodiscard]] bool writeBinaryElement(std::uint32_t id, const std::vector<char>& bytes);

  // Both throw 0x100802 when the element holds no text.
  [[nodiscard]] bool appendToObjectList(std::uint32_t id, const Common::WString& object);
  [[nodiscard]] bool removeFromObjectList(std::uint32_t id, const Common::WString& object);

  // Of the boot manager
  [[nodiscard]] bool writeDefaultObject(const Common::WString& object);
  [[nodiscard]] bool writeBootSequence(const Common::WString& object);
  [[nodiscard]] bool writeTimeoutValue(std::uint32_t seconds);

 private:
  Fdisk::NamedVars::Var read(std::uint32_t id, const char16_t* valueName = currentValue) const;
  bool write(std::uint32_t id, Fdisk::NamedVars::Var data, ElementAccessMode mode) {
    return accessElement(id, data, mode);
  }
  std::vector<Common::WString> readObjectList(std::uint32_t id) const;
  bool writeObjectList(std::uint32_t id, const std::vector<Common::WString>& objects, ElementAccessMode mode);

  std::unique_ptr<Fdisk::RegKey> key_;
};

}  // namespace kel
