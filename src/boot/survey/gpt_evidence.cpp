// A GPT that wipefs has erased: it takes the signatures alone, and leaves headers and entries that still match their
// checksums.
#include <algorithm>
#include <cstring>

#include "boot/survey/evidence_sources.h"
#include "boot/views/finders.h"
#include "common/error_codes.h"
#include "fdisk/format/gpt.h"
#include "fdisk/format/mbr.h"
#include "fdisk/gpt_types.h"

namespace kel {
namespace {

using Common::Error;
using Fdisk::Format::Gpt, Fdisk::Format::GptEntry, Fdisk::Format::MbrEntry, Fdisk::Format::MbrSector;

/// The disk as it was before, for reading.
class WithSignatures final : public Fdisk::SimpleDisk {
 public:
  // Only refers to the disk, which therefore has to outlive it. Size and geometry are copied so
  // that the reader of the GPT finds the same layout.
  explicit WithSignatures(SimpleDisk& disk) : disk_(disk) {
    sectorSize_ = disk.sectorSize();
    lastSector_ = disk.lastSector();
    geometry_ = disk.geometry();
  }

  Error io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) override {
    if (operation != IoOp::Read) return Common::ErrorRecord::create(Common::ErrorCode::operationNotSupported);
    Error error = disk_.io(operation, first, buffer, count);
    constexpr char signature[] = {'E', 'F', 'I', ' ', 'P', 'A', 'R', 'T'}, erased[sizeof signature] = {};
    // The signature is put back in the buffer alone, and only for a read of exactly one sector
    // where a header belongs: sector 1 or the last. Eight bytes that aren't all zero stay as they
    // are.
    const bool isHeader = count == 1 && (first == 1 || first == lastSector_);
    if (error.ok() && isHeader && std::memcmp(buffer, erased, sizeof erased) == 0)
      std::memcpy(buffer, signature, sizeof signature);
    return error;
  }

 private:
  SimpleDisk& disk_;
};

/// Nothing if something else has been written over the disk's first sector since.
std::optional<Gpt> readErasedGpt(const DiskPtr& disk) {
  const auto sectors = disk->getSectorAccess();
  MbrSector sector;
  // A first sector that carries its signature ends the search. In one without it, the protective
  // entry must still be there as the sign that a GPT went with it.
  if (!sectors || readTable(*sectors, 0, sector).failed() || sector.isSigned()) return std::nullopt;
  const auto isProtective = [](const MbrEntry& entry) { return entry.type == MbrEntry::protectiveType; };
  if (std::ranges::none_of(sector.entries, isProtective)) return std::nullopt;
  WithSignatures former(*sectors);
  return Gpt::read(former);
}

void take(Evidence& evidence, const PartitionPtr& find, const Gpt& gpt) {
  for (std::uint32_t slot = 0; slot < gpt.slots(); ++slot) {
    const GptEntry entry = gpt.entry(slot);
    const std::uint64_t first = find->getStartSector();
    if (entry.isFree() || Fdisk::GptType::isRoomForDynamicVolumes(entry.type)) continue;
    // The start has to match exactly, while the entry may reach beyond the find. A find of 1000
    // sectors at 2048 ends at 3047: an entry whose last sector is 3047 or 4095 fits, one with 3046
    // doesn't.
    if (entry.first.value() != first || entry.last.value() < first + find->getSectorCount() - 1) continue;
    evidence.claim(find, {.guid = entry.unique, .diskGuid = gpt.diskGuid(), .number = slot + 1});
    // A claim has no room for type and attributes, so they go straight into the entry. The name
    // does too, and settle then keeps it without asking whether it is free.
    FormerEntry& former = evidence.entryOf(find);
    former.gptType = entry.type;
    former.gptAttributes = entry.attributes.value();
    former.gptName = entry.getName();  // others may have had the same
    return;
  }
}

}  // namespace

void surveyErasedGpts(Evidence& evidence) {
  for (const DiskPtr& disk : all(evidence.computer()->getDisks())) {
    // Each disk is read at most once, and not at all without finds.
    const std::optional<Gpt> gpt = evidence.isWritten(disk) ? readErasedGpt(disk) : std::nullopt;
    for (const PartitionPtr& find : evidence.finds()) {
      if (gpt && samePartitionLocation(find->getDisk(), disk)) take(evidence, find, *gpt);
    }
  }
}

}  // namespace kel
