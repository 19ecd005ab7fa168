// What happens to a transfer that meets a simulated fault.
#pragma once

#include <cstdint>
#include <memory>

#include "fdisk/simple_disk.h"

namespace Fdisk::ErrorSimulation {

/// Any other value damages nothing.
enum Damage : std::uint32_t { noDamage, allZeros, someWordsRandom, allWordsRandom };

class ErrorDescription {
 public:
  virtual ~ErrorDescription() = default;
  /// May change the buffer, also that of a write.
  [[nodiscard]] virtual Common::Error apply(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) = 0;
};

class AbortedErrorDescription final : public ErrorDescription {
 public:
  Common::Error apply(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) override;
};

/// Damages the data and reports success.
class NotAbortedErrorDescription final : public ErrorDescription {
 public:
  NotAbortedErrorDescription(std::uint32_t mode, std::uint32_t sectorSize) : mode_(mode), sectorSize_(sectorSize) {}
  Common::Error apply(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) override;

 private:
  std::uint32_t mode_;
  std::uint32_t sectorSize_;
};

class SequenceGenerator {
 public:
  virtual ~SequenceGenerator() = default;
  virtual std::uint32_t next() = 0;
};

/// Numbers below the modulus. As all chance here they come from rand(), so that srand() repeats a run.
class RandomGenerator final : public SequenceGenerator {
 public:
  explicit RandomGenerator(std::int32_t modulus) : modulus_(modulus) {}
  std::uint32_t next() override;

 private:
  std::int32_t modulus_;
};

/// The first description when the generator says 0, else the second.
class TwoComposeErrorDescription final : public ErrorDescription {
 public:
  TwoComposeErrorDescription(std::unique_ptr<ErrorDescription> first, std::unique_ptr<ErrorDescription> second,
                             std::unique_ptr<SequenceGenerator> generator)
      : first_(std::move(first)), second_(std::move(second)), generator_(std::move(generator)) {}
  Common::Error apply(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) override;

 private:
  std::unique_ptr<ErrorDescription> first_, second_;
  std::unique_ptr<SequenceGenerator> generator_;
};

// "Sometimes" is every other time, by chance.
std::unique_ptr<ErrorDescription> makeAborted();
std::unique_ptr<ErrorDescription> makeSometimesAborted();
std::unique_ptr<ErrorDescription> makeDamaged(std::uint32_t mode, std::uint32_t sectorSize);
std::unique_ptr<ErrorDescription> makeSometimesDamaged(std::uint32_t mode, std::uint32_t sectorSize);

}  // namespace Fdisk::ErrorSimulation
