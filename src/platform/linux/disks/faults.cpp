/*
 * Reads a comma-separated list of faults and plays them out on the accesses to a disk image. The
 * parser turns each part into a record, a plan keeps those meant for its drive, and next() is to
 * be called once for each access to count it and tell its outcome. Counters, ended faults and the
 * state of being gone last as long as the plan, so an outcome can depend on earlier accesses.
 */
#include "platform/linux/disks/faults.h"

#include <cerrno>
#include <charconv>
#include <chrono>
#include <sstream>
#include <thread>

namespace vx {
namespace {

// The whole text has to be the number: "", "7x" and values too large for the type are refused.
template <class Number>
bool toNumber(std::string_view text, Number& out, Number least = 1) {
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), out);
  return error == std::errc() && end == text.data() + text.size() && out >= least;
}

/// "7", "7-9" or "7-": the seventh, up to the ninth, and all that follow.
bool toRange(std::string_view text, Fault& fault) {
  const std::size_t dash = text.find('-');
  // Sectors count from 0, accesses from 1, so the least number allowed is 0 only for a placed
  // fault.
  if (!toNumber(text.substr(0, dash), fault.first, std::uint64_t{!fault.isPlaced})) return false;
  if (dash == std::string_view::npos) {
    fault.last = fault.first;
  } else if (text.size() == dash + 1) {
    fault.last = ~std::uint64_t{0};
  } else {
    return toNumber(text.substr(dash + 1), fault.last) && fault.last >= fault.first;
  }
  return true;
}

// Takes the words in a fixed order, as in "disk 2 read at 100-200 fails until written": the drive
// if given, the access, its numbers, the effect and its end.
bool parseFault(const std::string& text, Fault& fault) {
  std::istringstream words(text);
  std::string word, rest;
  words >> word;
  if (word == "disk") {
    std::uint32_t number = 0;
    if (!(words >> word) || !toNumber(word, number)) return false;
    fault.drive = number;
    words >> word;
  }
  if (word == "open") {
    fault.access = Access::open;
    // Takes no numbers: first stays 1, so each opening is meant.
    fault.last = ~std::uint64_t{0};
  } else if (word == "read" || word == "write" || word == "sync") {
    fault.access = word == "read" ? Access::read : word == "write" ? Access::write : Access::sync;
    if (!(words >> word)) return false;
    // A sync has no sectors. Its "at" is then taken for a number and refused.
    fault.isPlaced = word == "at" && fault.access != Access::sync;
    if ((fault.isPlaced && !(words >> word)) || !toRange(word, fault)) return false;
  } else {
    return false;
  }
  if (!(words >> word)) return false;
  if (word == "fails") {
    fault.effect = Fault::Effect::fails;
  } else if (word == "gone" && fault.access != Access::open) {
    fault.effect = Fault::Effect::gone;
  } else if (word == "lost" && fault.access == Access::write) {
    fault.effect = Fault::Effect::lost;
  } else if (word == "takes") {
    fault.effect = Fault::Effect::takes;
    if (!(words >> word) || !toNumber(word, fault.seconds)) return false;
  } else {
    return false;
  }
  if (!(words >> word)) return true;
  // Only a failing read of given sectors can end with a write; after anything else, further words
  // make the fault invalid.
  fault.endsWithWrite = fault.isPlaced && fault.access == Access::read && fault.effect == Fault::Effect::fails;
  return fault.endsWithWrite && word == "until" && words >> word && word == "written" && !(words >> rest);
}

}  // namespace

bool parseFaults(std::string_view text, std::vector<Fault>& faults, std::string& bad) {
  std::istringstream list{std::string(text)};
  while (std::getline(list, bad, ',')) {
    // The record is added before it is parsed, so after a failure the last one is incomplete. An
    // empty part, as in "a,,b", is a failure too.
    if (!parseFault(bad, faults.emplace_back())) return false;
  }
  return true;
}

FaultPlan::FaultPlan(const std::vector<Fault>& faults, std::uint32_t drive) {
  for (const Fault& fault : faults) {
    if (fault.drive.value_or(drive) == drive) faults_.push_back(fault);
  }
}

FaultPlan::Outcome FaultPlan::next(Access access, std::uint64_t sector, std::uint64_t count) {
  const std::uint64_t number = ++counts_[static_cast<std::size_t>(access)];
  Outcome outcome;
  for (std::size_t index = 0; index < faults_.size(); ++index) {
    const Fault& fault = faults_[index];
    // The access covers from up to but not including end, while the fault includes its last
    // number. For a fault at 100-200, 8 sectors at 96 end at 104 and hit it; at 92 they end at 100
    // and miss.
    const std::uint64_t from = fault.isPlaced ? sector : number, end = fault.isPlaced ? sector + count : number + 1;
    if (end <= fault.first || from > fault.last) continue;
    // There is one bit for each of the first 64 faults. For the others it is 0, which never counts
    // as ended.
    const std::uint64_t bit = fault.endsWithWrite && index < 64 ? std::uint64_t{1} << index : 0;
    // Has to come before the kinds are compared, as the fault is one of reads and a write ends it.
    // Writing a single sector of the range ends it for the whole range.
    if (access == Access::write) ended_ |= bit;
    if (fault.access != access || ended_ & bit) continue;
    switch (fault.effect) {
      case Fault::Effect::fails:
        outcome.error = access == Access::open ? EACCES : EIO;
        break;
      case Fault::Effect::takes:
        std::this_thread::sleep_for(std::chrono::seconds(fault.seconds));
        break;
      case Fault::Effect::lost:
        outcome.lost = true;
        break;
      case Fault::Effect::gone:
        gone_ = true;
        break;
    }
  }
  // Stands after the loop so that it replaces other errors, and holds for this access and each
  // later one.
  if (gone_) outcome.error = ENODEV;
  return outcome;
}

}  // namespace vx
