// Transfers that come to terms with damaged places of a disk.
#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <vector>

#include "common/threads.h"
#include "engine/model/volume_extent.h"
#include "fdisk/simple_disk.h"

class smart_op_disk : public Fdisk::SimpleDisk {
 public:
  /// One transfer as the medium answers it: nothing is split, skipped or asked. What is written back later is read
  /// through this, for skipped sectors would land on the disk as zeros.
  [[nodiscard]] virtual Common::Error transfer(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count);

  /// Narrows a failure down to the sectors that can't be read or written. Outside a commit a read takes them for zeros
  /// and notes their place, which isn't tried again until forgetUnreadable(). In a commit the user decides. A failed
  /// write always ends as an error, which says whether all else is written (fdisk/failed_sectors.h), and so does every
  /// failure that doesn't lie with single sectors.
  [[nodiscard]] Common::Error io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) final;
  /// Doesn't try a known bad start again.
  [[nodiscard]] Common::Error readExactly(std::uint64_t first, void* buffer, std::uint64_t count) final;

  /// First sector and count of each place that could not be read.
  std::map<std::uint64_t, std::uint64_t> unreadablePlaces() const;
  std::uint64_t unreadableSectors() const;
  /// But for a bad start.
  void forgetUnreadable();

  /// Notes that so many sectors can't be read from the first one on. They aren't tried again until one of them is
  /// written, or tryStartAgain() succeeds.
  void noteBadStart(std::uint64_t count, const Common::Error& error);
  /// That of the bad start, if the sector is in it.
  [[nodiscard]] Common::Error knownFailureAt(std::uint64_t sector) const;
  /// Whether the first sector can be read by now: some can, now and then.
  bool tryStartAgain();

  /// Once this isn't 0, nobody narrows a failure down any more outside a commit: each try may take half a minute.
  void setStopFlag(const std::atomic<std::uint8_t>* flag) { stopFlag_ = flag; }

 protected:
  /// How questions to the user name a sector.
  struct Place {
    std::uint32_t disk;
    std::uint64_t sector;
  };
  virtual Place placeForQuestions(std::uint64_t sector) const { return {0, sector}; }
  /// So many sectors fail together.
  virtual std::uint32_t sectorsPerPhysical() const { return 1; }

 private:
  struct Attempt;
  void tryRange(Attempt& attempt, std::uint64_t first, std::byte* buffer, std::uint64_t count);
  bool isDeadArea(IoOp operation, std::uint64_t first, std::byte* buffer, std::uint64_t count, std::uint64_t unit);
  bool givesUpAreas(const Attempt& attempt) const;
  std::uint32_t decide(const Attempt& attempt, std::uint64_t first, std::uint64_t count, const Common::Error& failure);
  /// Answers whether to try again.
  bool handleFailed(Attempt& attempt, std::uint64_t first, std::byte* buffer, std::uint64_t count,
                    Common::Error failure);
  void noteUnreadable(std::uint64_t first, std::uint64_t count);
  void noteWritten(std::uint64_t first, std::uint64_t count);

  mutable Common::CriticalSection lock_;               // drivers read from threads of their own
  std::map<std::uint64_t, std::uint64_t> unreadable_;  // apart from each other
  std::uint64_t badStart_ = 0;                         // in sectors
  Common::Error badStartError_;
  std::atomic<std::uint64_t> ignoresErrorsOfCommit_{0};
  std::atomic<std::uint64_t> commitOfFailures_{0};
  std::atomic<std::uint32_t> failedWrites_{0};  // in that commit, since the last one that succeeded
  std::atomic<const std::atomic<std::uint8_t>*> stopFlag_{nullptr};
};

/// How often the user has let a read of a commit go on with zeros, since the program began.
std::uint64_t countGivenUpReads();
/// Where that was in the commit that runs, in their order on the disks.
std::vector<VolumeExtent> listGivenUpReads();
/// Whether the user wanted the commit that runs to end at a damaged sector. What only looked at the disk may have gone
/// on without it, and so does what has no way back.
bool isCancelDue();
/// How often something has reached a disk, since the program began.
std::uint64_t countWrites();

/// While a partition is copied, questions about sectors and reports of progress come from several threads. They take
/// turns by this.
Common::CriticalSection& transferHookLock();

/// A commit asks the user about sectors that fail, as long as one of these lives.
class AskAboutFailedSectors {
 public:
  AskAboutFailedSectors();
  ~AskAboutFailedSectors();
  AskAboutFailedSectors(const AskAboutFailedSectors&) = delete;
  AskAboutFailedSectors& operator=(const AskAboutFailedSectors&) = delete;
};
