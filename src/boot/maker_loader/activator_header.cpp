#include "boot/maker_loader/activator_header.h"

#include <algorithm>
#include <cstring>
#include <numeric>

#include "boot/maker_loader/activation_errors.h"
#include "common/rounding.h"
#include "resizer/boot_programs/boot_programs.h"

namespace LoaderActivator {
namespace {

constexpr std::array<std::uint8_t, 8> imageMagic = {0x71, 0x75, 0x6F, 0x72, 0x53, 0x03, 0x07, 0x20};

constexpr std::size_t firstDescriptorAt = offsetof(PatchArea, firstDescriptor);
constexpr std::uint32_t jumpToFirstDescriptor = 15;  // so far before the place to which the sector jumps, less three
/// The fields lie behind the jump's own three bytes.
constexpr std::uint32_t shortestJump = firstDescriptorAt + jumpToFirstDescriptor + 3;

template <class Area>
auto& descriptorWord(Area& area, Slot slot) {
  const unsigned position = 2 * slot.c + slot.h;
  return position == 0 ? area.firstDescriptor : area.furtherDescriptors.at(position - 1);
}

}  // namespace

void ActivatorHeader::init() {
  *this = {};
  magic = imageMagic;
}

void ActivatorHeader::read(ri_file& file) { file.readAll(this, sizeof *this); }

bool ActivatorHeader::isValid() const {
  std::array<std::uint8_t, sizeof(ActivatorHeader)> bytes;
  std::memcpy(bytes.data(), this, sizeof *this);
  return magic == imageMagic && std::accumulate(bytes.begin(), bytes.end(), 0u) % 256 == 0;
}

bool ActivatorHeader::hasTwoFileAreas() const {
  const std::uint64_t block = blockSize.value(), files = fileAreaOffset.value(), length = fileAreaLength.value();
  return block != 0 && length != 0 && stageAreaOffset.value() >= files + 2 * Common::roundUp(length, block);
}

le32& patchWord(PatchArea& area, Slot slot) { return descriptorWord(area, slot); }
const le32& patchWord(const PatchArea& area, Slot slot) { return descriptorWord(area, slot); }

le32& stageWord(PatchArea& area, Slot slot) {
  const unsigned position = 2 * slot.c + slot.h;
  return position == 0 ? area.firstStageList : area.furtherStageLists.at(position - 1);
}

bool allPatchCopiesSet(const PatchArea& area) {
  const auto isSet = [](const le32& word) { return word.value() != 0; };
  return std::ranges::all_of(area.furtherDescriptors, isSet) && std::ranges::all_of(area.furtherStageLists, isSet);
}

bool findPatchSlot(const PatchArea& area, std::uint32_t sector, Slot& slot) {
  for (unsigned word = 0; word < area.furtherDescriptors.size(); ++word) {
    if (area.furtherDescriptors[word].value() != sector) continue;
    slot = {(word + 1) / 2, (word + 1) % 2};
    return true;
  }
  if (area.firstDescriptor.value() != sector) return false;
  slot = {};
  return true;
}

std::uint32_t bootSectorTemplate(std::byte* sectorOrNull, std::uint8_t jump) {
  if (sectorOrNull) {
    const auto program = std::as_bytes(resizer::makerLoaderBootSector);
    std::ranges::copy(program, sectorOrNull);
    jump = std::to_integer<std::uint8_t>(program[1]);
  }
  if (jump < shortestJump) throw activationError(ActivationError::invalidBootSector);
  return jump - jumpToFirstDescriptor;
}

std::span<std::byte, sizeof(PatchArea)> patchAreaIn(std::span<std::byte> bootSector) {
  const std::uint32_t firstDescriptor = bootSectorTemplate(nullptr, std::to_integer<std::uint8_t>(bootSector[1]));
  return bootSector.subspan(firstDescriptor - firstDescriptorAt).first<sizeof(PatchArea)>();
}

}  // namespace LoaderActivator
