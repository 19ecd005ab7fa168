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

/// A view of another disk that can refuse writes, or every access.
class SimpleDiskRestricted : public SimpleDisk {
 public:
  enum Mode : std::uint32_t { passThrough = 0, readOnly = 1, refused = 2 };

  SimpleDiskRestricted(SimpleDisk* disk, std::uint32_t mode);
  [[nodiscard]] Common::Error io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) override;
  [[nodiscard]] Common::Error sync() override { return disk_ ? disk_->sync() : Common::Error(); }
  [[nodiscard]] Common::Error readExactly(std::uint64_t first, void* buffer, std::uint64_t count) override;
  bool holdsVolume() override { return disk_ && disk_->holdsVolume(); }
  std::uint32_t mode() const { return mode_; }

 private:
  Common::Error checkAccess(IoOp operation) const;

  SimpleDisk* disk_;
  std::uint32_t mode_;
};

// Details for the trace log, of at most 1023 characters: of the core, and of its MBR and GPT code.
[[gnu::format(printf, 1, 2)]] void logPrintf(const char* format, ...);
[[gnu::format(printf, 1, 2)]] void mbrTrace(const char* format, ...);
[[gnu::format(printf, 1, 2)]] void gptTrace(const char* format, ...);
void logText(const char* text);

}  // namespace Fdisk
