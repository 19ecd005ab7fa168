// What the services of Windows answer to a call.
#pragma once

#include <cstdint>

namespace Fdisk {

/// An HRESULT: what is below 0 is a failure.
using ServiceResult = std::int32_t;

namespace ServiceResults {
inline constexpr ServiceResult ok = 0, nothing = 1;
inline constexpr ServiceResult notFound = static_cast<ServiceResult>(0x80041002);
inline constexpr ServiceResult classNotRegistered = static_cast<ServiceResult>(0x80040154);
}  // namespace ServiceResults

template <class Value>
struct ServiceAnswer {
  ServiceResult result = ServiceResults::ok;
  Value value{};

  bool failed() const { return result < 0; }
};

}  // namespace Fdisk
