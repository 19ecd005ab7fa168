// Faults that tests and testers bring to disk images through SALVADEX_FAULTS. docs/testing.md describes them.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace vx {

enum class Access { open, read, write, sync };

struct Fault {
  enum class Effect { fails, takes, lost, gone };

  std::optional<std::uint32_t> drive;  // every image without one
  Access access = Access::read;
  bool isPlaced = false;              // the numbers are those of sectors
  std::uint64_t first = 1, last = 1;  // which accesses of this kind, counted from 1
  Effect effect = Effect::fails;
  unsigned seconds = 0;
  bool endsWithWrite = false;  // as on a disk that gives a bad sector a new place
};

/// False when a part of the text is no fault; it is left in bad.
bool parseFaults(std::string_view text, std::vector<Fault>& faults, std::string& bad);

/// The faults of one image, with its accesses counted for as long as the program runs.
class FaultPlan {
 public:
  FaultPlan(const std::vector<Fault>& faults, std::uint32_t drive);

  struct Outcome {
    int error = 0;      // an errno: the access fails
    bool lost = false;  // the write is to seem good and leave the image as it is
  };
  /// Counts one access to these sectors, waits when it is to take long, and tells what becomes of it.
  Outcome next(Access access, std::uint64_t sector = 0, std::uint64_t count = 0);
  bool isGone() const { return gone_; }

 private:
  std::vector<Fault> faults_;
  std::array<std::atomic<std::uint64_t>, 4> counts_{};
  std::atomic<std::uint64_t> ended_ = 0;  // a bit for each of the first faults
  std::atomic<bool> gone_ = false;
};

}  // namespace vx
