// What a drive may offer beside its sectors: to read the bitmaps of an ext volume itself, as of one moment.
#pragma once

#include <cstdint>
#include <span>

#include "common/error.h"

namespace resizer::Ext {

class UsedBitmapBuilder {
 public:
  struct Group {
    std::uint64_t blockBitmap;
    bool isUninitialised;
  };
  struct Request {
    std::uint32_t blockSize;
    std::uint64_t blockCount;
    std::uint32_t firstDataBlock, blocksPerGroup;
    std::span<const Group> groups;
    std::span<std::byte> bits;  // one for each block from block 0 on, all clear
  };

  virtual ~UsedBitmapBuilder() = default;
  virtual bool CanBuildUsedBitmap() const = 0;
  [[nodiscard]] virtual Common::Error BuildUsedBitmap(const Request& request) = 0;
};

}  // namespace resizer::Ext
