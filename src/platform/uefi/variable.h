// One variable of the firmware.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "common/guid.h"
#include "platform/uefi/errors.h"

namespace Uefi {

/// The vendor of boot entries and boot order.
inline constexpr Common::Guid globalVariables{
    0x8BE4DF61, 0x93CA, 0x11D2, {0xAA, 0x0D, 0, 0xE0, 0x98, 0x03, 0x2B, 0x8C}};
/// Kept without power, and seen by the boot services and by the running system.
inline constexpr std::uint32_t usualAttributes = 7;

/// The firmware is read once. From then on the object holds the value and sees no change that others make.
class Variable {
 public:
  /// Reads nothing yet. A read replaces the attributes with the firmware's.
  static std::shared_ptr<Variable> create(const Common::Guid& vendor, Common::WString name, std::uint32_t attributes);
  virtual ~Variable() = default;

  [[nodiscard]] virtual Common::Error read() = 0;
  /// Writes what is held; no bytes delete the variable.
  [[nodiscard]] virtual Common::Error write() = 0;

  /// The bytes live until the next change of the object.
  [[nodiscard]] Common::Error getData(std::span<const std::byte>& data);
  /// False only when the firmware says that there is no such variable.
  bool exists() { return read().code() != ErrorCode::notFound; }
  [[nodiscard]] Common::Error setData(std::span<const std::byte> data);
  [[nodiscard]] Common::Error remove() { return setData({}); }

 protected:
  Variable(const Common::Guid& vendor, Common::WString name, std::uint32_t attributes)
      : vendor_(vendor), name_(std::move(name)), attributes_(attributes) {}

  bool isHeld_ = false;
  std::vector<std::byte> data_;
  const Common::Guid vendor_;
  const Common::WString name_;
  std::uint32_t attributes_;
};

}  // namespace Uefi
