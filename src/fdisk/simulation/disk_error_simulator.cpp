/*
 * Stands in front of a disk and lets chosen runs of sectors fail or come out damaged. Transfers
 * are cut at the borders of the rules, and a rule's description decides what becomes of a piece
 * inside it. Locks and other requests go on to the wrapped disk.
 */
#include "fdisk/simulation/disk_error_simulator.h"

#include <algorithm>

#include "fdisk/core_errors.h"

namespace Fdisk::ErrorSimulation {

SimpleDiskErrorMapper::SimpleDiskErrorMapper(SimpleDisk& wrapped) : wrapped_(wrapped) {
  sectorSize_ = wrapped.sectorSize();
  lastSector_ = wrapped.lastSector();
  geometry_ = wrapped.geometry();
}

/// Without one, the place where it would stand.
std::vector<ErrorRule>::iterator SimpleDiskErrorMapper::firstRuleReaching(IoOp operation, std::uint64_t sector) {
  // Works only while the rules are sorted and don't overlap. With a read rule on sectors 10 to 19,
  // reads at 5 and at 19 both yield it, and 20 yields the next. Callers must still compare the
  // operation and the start.
  return std::partition_point(rules_.begin(), rules_.end(), [&](const ErrorRule& rule) {
    return rule.operation < operation || (rule.operation == operation && rule.first + rule.count <= sector);
  });
}

void SimpleDiskErrorMapper::addRule(IoOp operation, std::uint64_t first, std::uint64_t count,
                                    std::unique_ptr<ErrorDescription> description) {
  // Compares without a sum that could overflow: with last sector 99, 10 sectors from 90 pass, as 9
  // <= 9, and 11 don't.
  const bool isOnDisk = count != 0 && first <= lastSector_ && count - 1 <= lastSector_ - first;
  const auto next = firstRuleReaching(operation, first);
  const bool overlaps = next != rules_.end() && next->operation == operation && next->first < first + count;
  if (!isOnDisk || overlaps || !description) throw Error(ErrorCode::simulatedFailure);
  rules_.insert(next, {operation, first, count, std::move(description)});
}

Common::Error SimpleDiskErrorMapper::io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) {
  if (operation != IoOp::Read && operation != IoOp::Write) return wrapped_.io(operation, first, buffer, count);
  // A read is fetched whole before the rules work on the buffer. A write meets its rule first,
  // piece by piece, and a refused piece never reaches the wrapped disk.
  Common::Error error = operation == IoOp::Read ? wrapped_.readExactly(first, buffer, count) : Common::Error();
  for (auto* bytes = static_cast<std::byte*>(buffer); error.ok() && count != 0;) {
    const auto rule = firstRuleReaching(operation, first);
    std::uint64_t piece = count;
    if (rule != rules_.end() && rule->operation == operation) {
      const bool isInRule = rule->first <= first;
      // Ahead of a rule, the piece ends where the rule begins. With a rule on 10 to 14, 10 sectors
      // from 8 on become 8 to 9, 10 to 14 and 15 to 17.
      piece = std::min(count, rule->first + (isInRule ? rule->count : 0) - first);
      if (isInRule) error = rule->description->apply(operation, first, bytes, piece);
    }
    if (error.ok() && operation == IoOp::Write) error = wrapped_.io(operation, first, bytes, piece);
    first += piece;
    bytes += piece * sectorSize_;
    count -= piece;
  }
  return error;
}

DiskErrorSimulator::DiskErrorSimulator(std::unique_ptr<Disk> wrapped)
    : wrapped_(std::move(wrapped)),
      mapper_(wrapped_->simpleDisk()),
      view_(&mapper_, SimpleDiskRestricted::passThrough) {
  setId(wrapped_->id());
  properties = wrapped_->properties;
}

// Callers set the id and properties on the simulator, so they are copied inwards before a request
// is handed on. Nothing is copied back.
Disk& DiskErrorSimulator::syncToWrapped() {
  wrapped_->setId(id());
  wrapped_->properties = properties;
  return *wrapped_;
}

}  // namespace Fdisk::ErrorSimulation
