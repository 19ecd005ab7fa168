// What names a partition, a disk or a computer across the families of views, and before and after a commit.
#pragma once

#include <cstdint>
#include <memory>

namespace kel {

template <class Identifier>
class basic_identifier {
 public:
  virtual ~basic_identifier() = default;

  /// The one way to compare identifiers.
  virtual bool equals(const Identifier& other) const = 0;
  /// False for one of another implementation.
  virtual bool sameAs(const Identifier& other) const = 0;
};

template <class Identifier>
class item_identifier : public basic_identifier<Identifier> {
 public:
  virtual bool reserved3() const { return false; }
  virtual bool reserved4() const { return false; }
  virtual bool reserved5() const { return false; }
};

class partition_identifier : public item_identifier<partition_identifier> {};
class disk_identifier : public item_identifier<disk_identifier> {};
class computer_identifier : public item_identifier<computer_identifier> {};

/// A point in time: one of the sets of disks that a backup archive holds of a computer.
class pit_identifier : public basic_identifier<pit_identifier> {
 public:
  virtual std::uint32_t getPit() const = 0;
};

template <class Identifier>
class identifier_base : public Identifier {
 public:
  bool equals(const Identifier& other) const override { return other.sameAs(*this); }
};
using partition_identifier_base = identifier_base<partition_identifier>;
using disk_identifier_base = identifier_base<disk_identifier>;
using computer_identifier_base = identifier_base<computer_identifier>;
using pit_identifier_base = identifier_base<pit_identifier>;

/// Names an item by the engine's number for it.
template <class Identifier>
class lu1_identifier final : public identifier_base<Identifier> {
 public:
  explicit lu1_identifier(std::uint64_t number) : number_(number) {}

  bool sameAs(const Identifier& other) const override {
    const auto* ours = dynamic_cast<const lu1_identifier*>(&other);
    return ours && ours->number_ == number_;
  }
  std::uint64_t number() const { return number_; }

 private:
  std::uint64_t number_;
};
using lu1_partition_identifier = lu1_identifier<partition_identifier>;
using lu1_disk_identifier = lu1_identifier<disk_identifier>;
using lu1_computer_identifier = lu1_identifier<computer_identifier>;

class lu1_pit_identifier final : public pit_identifier_base {
 public:
  lu1_pit_identifier(std::uint64_t computer, std::uint32_t pit) : computer_(computer), pit_(pit) {}

  bool sameAs(const pit_identifier& other) const override {
    const auto* ours = dynamic_cast<const lu1_pit_identifier*>(&other);
    return ours && ours->computer_ == computer_ && ours->pit_ == pit_;
  }
  std::uint32_t getPit() const override { return pit_; }

 private:
  std::uint64_t computer_;
  std::uint32_t pit_;
};

using PartitionId = std::shared_ptr<partition_identifier>;
using DiskId = std::shared_ptr<disk_identifier>;
using ComputerId = std::shared_ptr<computer_identifier>;
using PitId = std::shared_ptr<pit_identifier>;

/// An empty identifier equals none.
template <class Identifier>
bool sameIdentifier(const std::shared_ptr<Identifier>& a, const std::shared_ptr<Identifier>& b) {
  return a && b && a->equals(*b);
}

}  // namespace kel
