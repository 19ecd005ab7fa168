// A value whose bits say which clusters, records or index blocks are in use. It is never in memory as a whole.
#pragma once

#include "fsdrivers/framework/driver.h"
#include "fsdrivers/ntfs/format.h"

namespace ntfs {

class Attribute;
using AttributeRef = std::unique_ptr<Attribute>;

struct BitRun {
  std::uint64_t first = 0, count = 0;
};

struct BitWish {
  bool grow = false;                  // lengthens the value when it has no more, as far as the limit allows
  bool write = true;                  // else the bits stay clear, but the same object doesn't find them again
  std::optional<std::uint64_t> near;  // those from here on come first, as far as they are clear
  bool unbroken = false;              // all in one run, if there is such
};

class Bitmap {
 public:
  /// Bits from the limit on stand for nothing. Throws FileCorrupt without an attribute.
  Bitmap(AttributeRef attribute, std::uint64_t limit);
  virtual ~Bitmap();

  /// Takes the lowest clear bits, fewer when there aren't enough.
  std::vector<BitRun> Allocate(std::uint64_t count, const BitWish& wish = {});
  bool IsUsed(std::uint64_t bit);
  void MarkUsed(std::uint64_t bit);
  virtual void Free(std::uint64_t first, std::uint64_t count);
  void FreeRuns(const std::vector<BitRun>& runs);
  std::uint64_t GetFreeCount();

  /// Makes the value long enough for so many bits.
  void Extend(std::uint64_t bits);
  void SetLimit(std::uint64_t limit);

 protected:
  /// Whether no bit of that part of the value is set.
  bool IsClear(std::uint64_t place, std::size_t size) const;
  /// Lets Allocate() find what it has passed.
  void Rewind() { position_ = 0; }
  virtual bool IsExcluded(std::uint64_t /*bit*/) const { return false; }
  /// All from that excluded bit up to there are excluded, too.
  virtual std::uint64_t EndOfExcluded(std::uint64_t bit) const { return bit + 1; }
  /// Hears of each run of clear bits while they are counted.
  virtual void OnFreeRun(std::uint64_t /*first*/, std::uint64_t /*count*/) {}

 private:
  std::uint64_t end() const;
  std::uint64_t ScanAndTake(std::vector<BitRun>& runs, std::uint64_t& wanted, std::uint64_t from, bool stopsAtUsed);
  std::optional<BitRun> FindUnbroken(std::uint64_t count, std::uint64_t from);
  void Set(BitRun run, bool isUsed);
  std::uint64_t CountFree();

  AttributeRef attribute_;
  std::uint64_t limit_;
  std::uint64_t position_ = 0;  // nothing is to be had before it
  std::optional<std::uint64_t> freeCount_;
};

}  // namespace ntfs
