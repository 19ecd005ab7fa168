/*
 * Splits one buffer into slots and gives the write of each filled slot to a queue, or runs it at
 * once when there is none. The derived classes put the slot's address into the closure before
 * submit moves current_ on, so buffer() and capacity() describe another slot afterwards.
 */
#include "resizer/framework/copy_pipeline.h"

#include "resizer/framework/job_queue.h"

namespace resizer {

namespace {

struct SlotJob : JobQueue::Job {
  explicit SlotJob(std::function<void()> work) : write(std::move(work)) {}
  std::function<void()> write;
};

class WriteThread : public JobQueue::Thread {
 public:
  void Run(JobQueue::Job& job) override { static_cast<SlotJob&>(job).write(); }
};

}  // namespace

CopyPipeline::CopyPipeline(std::uint64_t units, std::size_t unitSize, std::byte* buffer, bool hasThread)
    : buffer_(buffer), unitSize_(unitSize) {
  constexpr unsigned threadedSlots = FSProcessor::pipelineBuffers;
  // With fewer units than slots some slots would have a capacity of 0.
  const unsigned slots = hasThread && units >= threadedSlots ? threadedSlots : 1;
  // Each slot takes an equal share of what is left, so the last border is exactly units: 10 units
  // in four slots give the borders 0, 2, 4, 7 and 10.
  for (unsigned left = slots; left > 0; --left) borders_.push_back(borders_.back() + (units - borders_.back()) / left);
  if (slots > 1) queue_ = std::make_unique<JobQueue>(std::make_unique<WriteThread>(), slots - 2);
}

CopyPipeline::~CopyPipeline() = default;

void CopyPipeline::submit(std::function<void()> write) {
  if (!queue_) return write();
  queue_->Push(std::make_unique<SlotJob>(std::move(write)));
  current_ = (current_ + 1) % (borders_.size() - 1);
}

void CopyPipeline::Finish() {
  if (queue_) queue_->Finish(true);
}

SectorCopyPipeline::SectorCopyPipeline(std::uint64_t capacity, std::uint32_t sectorSize, std::byte* buffer,
                                       FSProcessor& destination, bool noThread)
    : CopyPipeline(capacity, sectorSize, buffer, !noThread), destination_(destination) {}

void SectorCopyPipeline::Write(std::uint64_t sector, std::uint64_t count) {
  submit([&to = destination_, sector, count, data = buffer()] { to.WriteSectors(sector, count, data); });
}

BlockCopyPipeline::BlockCopyPipeline(std::span<std::uint64_t> list, std::uint64_t capacity, std::byte* buffer,
                                     FSProcessor& destination, const Fdisk::SimpleDisk* sourceDrive,
                                     std::uint32_t numbersPerBlock)
    : CopyPipeline(capacity, destination.blockSize(), buffer, !destination.isOn(sourceDrive)),
      destination_(destination),
      list_(list),
      numbersPerBlock_(numbersPerBlock) {}

void BlockCopyPipeline::Write(std::uint64_t count) {
  // The closure holds a view of the list and no copy, so the slot's numbers must stay unchanged
  // until the write has run.
  submit([&to = destination_, blocks = numbers().first(count), data = buffer()] { to.WriteBlocks(blocks, data); });
}

}  // namespace resizer
