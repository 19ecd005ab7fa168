// Transfers that come to terms with damaged places of a disk.
#pragma once

#include <cstdint>
#include <map>

#include "fdisk/simple_disk.h"

class smart_op_disk : public Fdisk::SimpleDisk {
 public:
  /// One transfer as the medium answers it: nothing is split, skipped or asked. What is written back later is read
  /// through this, for skipped sectors would land on the disk as zeros.
  [[nodiscard]] virtual Common::Error transfer(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count);

  /// Narrows a failed transfer down to the sectors that fail. A read outside a commit takes them for zeros and notes
  /// their place; in a commit the user decides. A failed write always ends as an error.
  [[nodiscard]] Common::Error io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) final;

  /// How many sectors could not be read since the last forgetUnreadable().
  std::uint64_t unreadableSectors() const;
  /// First sector and count of each such place, in order.
  const std::map<std::uint64_t, std::uint64_t>& unreadablePlaces() const { return unreadable_; }
  void forgetUnreadable() { unreadable_.clear(); }

 protected:
  /// The disk's number in questions to the user.
  virtual std::uint32_t numberForQuestions() const { return 0; }

 private:
  Common::Error transferAround(IoOp operation, std::uint64_t first, std::byte* buffer, std::uint64_t count,
                               Common::Error failure);
  Common::Error failedSector(IoOp operation, std::uint64_t sector, std::byte* buffer, Common::Error failure);
  bool isKnownUnreadable(std::uint64_t first, std::uint64_t count) const;
  void noteUnreadable(std::uint64_t sector);
  void forgetUnreadable(std::uint64_t first, std::uint64_t count);

  std::map<std::uint64_t, std::uint64_t> unreadable_;
  std::uint64_t ignoredInCommit_ = 0;  // the commit in which the user chose to ignore all further errors
};

/// A commit asks the user about sectors that fail, as long as one of these lives.
class AskAboutFailedSectors {
 public:
  AskAboutFailedSectors();
  ~AskAboutFailedSectors();
  AskAboutFailedSectors(const AskAboutFailedSectors&) = delete;
  AskAboutFailedSectors& operator=(const AskAboutFailedSectors&) = delete;
};
