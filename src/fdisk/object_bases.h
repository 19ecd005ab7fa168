// Small bases of the partitioning core's objects.
#pragma once

#include <cstdint>

#include "fdisk/named_vars.h"
#include "fdisk/simple_disk.h"

namespace Fdisk {

/// An object with a number of its own, unique while the program runs.
class IdObject {
 public:
  IdObject() : id_(nextId()) {}
  explicit IdObject(std::uint32_t id) : id_(id) {}
  virtual ~IdObject() = default;

  std::uint32_t id() const { return id_; }
  void setId(std::uint32_t id) { id_ = id; }
  bool operator==(const IdObject& other) const { return id_ == other.id_; }

  static std::uint32_t nextId();

 private:
  std::uint32_t id_;
};

class PropertyObject {
 public:
  virtual ~PropertyObject() = default;
  NamedVars::VarContainer properties;
};

/// A view of another disk that can refuse every access.
class SimpleDiskRestricted : public SimpleDisk {
 public:
  enum Mode : std::uint32_t { passThrough = 0, passThroughToo = 1, refused = 2 };

  SimpleDiskRestricted(SimpleDisk* disk, std::uint32_t mode);
  [[nodiscard]] Common::Error io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) override;
  [[nodiscard]] Common::Error sync() override { return disk_ ? disk_->sync() : Common::Error(); }

 private:
  SimpleDisk* disk_;
  std::uint32_t mode_;
};

[[gnu::format(printf, 1, 2)]] void logPrintf(const char* format, ...);
void logText(const char* text);

}  // namespace Fdisk
