// What the resizer does on threads of its own: jobs, progress, and writing while it reads.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <numeric>

#include "fdisk/buffer.h"
#include "resizer/framework/copy_pipeline.h"
#include "resizer/framework/job_queue.h"
#include "resizer/raw/no_fs_processor.h"
#include "support/memory_disk.h"

namespace {

using resizer::JobQueue;
using testing::ElementsAre;

/// Runs a job only when the test lets it.
struct Gate {
  Common::Semaphore hasJob{0}, mayRun{0};
  // Atomic because a worker held in Run leaves the freeing of dropped jobs to another thread.
  std::atomic<int> run = 0, freed = 0;
  bool fails = false;
};

class GatedWorker : public JobQueue::Thread {
 public:
  explicit GatedWorker(Gate& gate) : gate_(gate) {}
  void Run(JobQueue::Job&) override {
    gate_.hasJob.release();
    gate_.mayRun.wait();
    if (gate_.fails) throw resizer::BadBlocks();
    ++gate_.run;
  }
  void FreeJob(std::unique_ptr<JobQueue::Job>) override {
    ++gate_.freed;
    // Dropping a waiting job wakes the one held in Run. Without this, ending the queue would wait
    // for a job that nobody lets go.
    gate_.mayRun.release();
  }

 private:
  Gate& gate_;
};

/// One job is in the worker's hands, and two wait.
void fill(JobQueue& queue, Gate& gate) {
  for (int i = 0; i < 3; ++i) queue.Push(std::make_unique<JobQueue::Job>());
  // Once the worker is inside Run, the two other jobs fill the queue to its length of 2.
  gate.hasJob.wait();
}

TEST(JobQueue, DropsWhatWaitsAndTakesNothingAfterItsEnd) {
  // Declared before the queue and so destroyed after it, which keeps the worker's reference valid.
  Gate gate;
  JobQueue queue(std::make_unique<GatedWorker>(gate), 2);
  fill(queue, gate);
  queue.Finish(false);
  EXPECT_THROW(queue.Push(std::make_unique<JobQueue::Job>()), Common::Error);
  EXPECT_EQ(gate.run, 1);
  // The held job and the two dropped ones are all freed, though just the first of them ran.
  EXPECT_EQ(gate.freed, 3);
}

TEST(JobQueue, ThrowsAWorkersFailureAtWhoeverWaits) {
  Gate gate;
  gate.fails = true;
  JobQueue queue(std::make_unique<GatedWorker>(gate), 2);
  fill(queue, gate);
  gate.mayRun.release();
  // The queue is full, so this push has to wait for room and gets the failure instead. Reporting
  // it once does not clear it: the end throws again.
  EXPECT_THROW(queue.Push(std::make_unique<JobQueue::Job>()), Common::Error);
  EXPECT_THROW(queue.Finish(true), Common::Error);
}

struct Reports : ResizerCallback {
  void progress(std::uint32_t share, std::uint32_t, std::uint64_t position, std::uint64_t) override {
    done.push_back(share);
    bytes = position;
  }
  void error(const Common::Error&) override {}
  std::vector<std::uint32_t> done;
  std::uint64_t bytes = 0;
};

TEST(ResizerProgress, ComesInThousandthsAndGoesOnFromTheBase) {
  Reports few, many;
  std::uint64_t base = 10;
  const auto run = [&](Reports& reports, std::uint64_t units, std::uint64_t step) {
    resizer::Progress progress;
    progress.SetCallback(&reports, &base);
    progress.Start(units, 2);
    for (std::uint64_t done = step; done <= units; done += step) progress.SetCurrent(done);
  };
  run(few, 3, 1);
  EXPECT_THAT(few.done, ElementsAre(0, 333, 666, 1000));
  // 4096 steps meet 1001 possible shares, so repeated shares must be left out. Multiplying 2^62 by
  // 1000 first would overflow 64 bits.
  run(many, std::uint64_t{1} << 62, std::uint64_t{1} << 50);
  std::vector<std::uint32_t> all(1001);
  std::iota(all.begin(), all.end(), 0);
  EXPECT_EQ(many.done, all);
  // The first run moved the base from 10 to 16, by 3 units of 2 bytes; the second adds 2^62 such
  // units.
  EXPECT_EQ(many.bytes, 16 + (std::uint64_t{1} << 63));
}

TEST(CopyPipelines, WriteEachSlotToItsBlocksAndPassOnAFailure) {
  MemoryDisk disk(40), other(1);
  resizer::GenericPartitionInfo place;
  place.drive = &disk;
  place.size = 40;
  resizer::NoFSProcessor destination;
  destination.SetPlacement(place);
  Fdisk::AlignedBuffer buffer(10 * 512);
  std::array<std::uint64_t, 10> list;
  resizer::BlockCopyPipeline pipeline(list, 10, buffer.data(), destination, &other);
  std::vector<std::uint64_t> slots;
  for (std::uint64_t block = 0; block < 20;) {
    slots.push_back(pipeline.capacity());
    for (std::uint64_t i = 0; i < slots.back(); ++i, ++block) {
      // Sending block 8 to 39 breaks the slot of 7, 8 and 9 into three runs. Seven slots with one
      // write and this one with three make the 10 writes below.
      pipeline.numbers()[i] = block == 8 ? 39 : block;
      pipeline.buffer()[i * 512] = static_cast<std::byte>(block);
    }
    pipeline.Write(slots.back());
  }
  pipeline.Finish();
  // Ten blocks are split into four slots of 2, 2, 3 and 3, which come round again in the same
  // order.
  EXPECT_THAT(slots, ElementsAre(2, 2, 3, 3, 2, 2, 3, 3));
  for (unsigned block = 0; block < 20; ++block) EXPECT_EQ(disk.sector(block == 8 ? 39 : block)[0], std::byte(block));
  EXPECT_EQ(disk.writes, 10u) << "one for each run of blocks";

  disk.writesLeft = 0;
  resizer::SectorCopyPipeline failing(10, 512, buffer.data(), destination, false);
  // The failed write is not thrown here; it comes out when the pipeline is finished.
  failing.Write(0, 1);
  EXPECT_THROW(failing.Finish(), Common::Error);
}

}  // namespace
