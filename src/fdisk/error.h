// What the partitioning code throws.
#pragma once

#include "common/error.h"
#include "common/error_codes.h"

namespace Fdisk {

class Error : public Common::Error {
 public:
  explicit Error(Common::Error error) : Common::Error(std::move(error)) {}
  explicit Error(std::uint32_t code, Common::Site site = {}) : Common::Error(Common::ErrorRecord::create(code, site)) {}
};

namespace Mbr {
class Error : public Fdisk::Error {
  using Fdisk::Error::Error;
};
}  // namespace Mbr

namespace Gpt {
class Error : public Fdisk::Error {
  using Fdisk::Error::Error;
};
}  // namespace Gpt

}  // namespace Fdisk
