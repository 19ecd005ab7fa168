#include "fdisk/simulation/error_descriptions.h"

#include <cstdlib>
#include <cstring>

#include "fdisk/core_errors.h"

namespace Fdisk::ErrorSimulation {

Common::Error AbortedErrorDescription::apply(IoOp, std::uint64_t, void*, std::uint64_t) {
  return coreError(ErrorCode::simulatedFailure);
}

Common::Error NotAbortedErrorDescription::apply(IoOp, std::uint64_t, void* buffer, std::uint64_t count) {
  constexpr int wordsPerDamagedOne = 1024;
  const std::size_t size = count * sectorSize_;
  if (mode_ == allZeros) std::memset(buffer, 0, size);
  if (mode_ != someWordsRandom && mode_ != allWordsRandom) return {};
  for (std::size_t place = 0; place + sizeof(std::uint32_t) <= size; place += sizeof(std::uint32_t)) {
    if (mode_ == someWordsRandom && std::rand() % wordsPerDamagedOne != 0) continue;
    const auto word = static_cast<std::uint32_t>(std::rand());
    std::memcpy(static_cast<std::byte*>(buffer) + place, &word, sizeof word);
  }
  return {};
}

std::uint32_t RandomGenerator::next() { return modulus_ > 0 ? static_cast<std::uint32_t>(std::rand() % modulus_) : 0; }

Common::Error TwoComposeErrorDescription::apply(IoOp operation, std::uint64_t first, void* buffer,
                                                std::uint64_t count) {
  return (generator_->next() == 0 ? first_ : second_)->apply(operation, first, buffer, count);
}

static std::unique_ptr<ErrorDescription> sometimes(std::unique_ptr<ErrorDescription> fault) {
  return std::make_unique<TwoComposeErrorDescription>(std::move(fault), makeDamaged(noDamage, 0),
                                                      std::make_unique<RandomGenerator>(2));
}

std::unique_ptr<ErrorDescription> makeAborted() { return std::make_unique<AbortedErrorDescription>(); }
std::unique_ptr<ErrorDescription> makeSometimesAborted() { return sometimes(makeAborted()); }

std::unique_ptr<ErrorDescription> makeDamaged(std::uint32_t mode, std::uint32_t sectorSize) {
  return std::make_unique<NotAbortedErrorDescription>(mode, sectorSize);
}

std::unique_ptr<ErrorDescription> makeSometimesDamaged(std::uint32_t mode, std::uint32_t sectorSize) {
  return sometimes(makeDamaged(mode, sectorSize));
}

}  // namespace Fdisk::ErrorSimulation
