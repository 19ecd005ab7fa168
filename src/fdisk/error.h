// What the partitioning code throws.
#pragma once

#include "common/error.h"
#include "common/error_codes.h"

namespace Fdisk {

/// An error of the partitioning core with the text that the user reads.
Common::Error coreError(std::uint32_t code, Common::Site site = {});

class Error : public Common::Error {
 public:
  explicit Error(Common::Error error) : Common::Error(std::move(error)) {}
  explicit Error(std::uint32_t code, Common::Site site = {}) : Common::Error(coreError(code, site)) {}
};

inline void throwIfFailed(Common::Error error) {
  if (error.failed()) throw Fdisk::Error(std::move(error));
}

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

namespace DM {
class Error : public Fdisk::Error {
  using Fdisk::Error::Error;
};
}  // namespace DM

namespace Ldm {
class Error : public Fdisk::Error {
  using Fdisk::Error::Error;
};
}  // namespace Ldm

}  // namespace Fdisk
