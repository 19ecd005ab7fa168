// The account that detection and repair give of what they looked at, indented by how deep they are.
#pragma once

#include <string>

#include "boot/views/views.h"
#include "common/threads.h"

namespace kel {

inline constexpr int traceModule = 57;

/// A line of at most 1,023 characters; what is longer is cut.
[[gnu::format(printf, 1, 2)]] void trace(const char* format, ...);
void traceText(Common::WStringView text);
/// A failure that doesn't stop the work. Success leaves no line.
void traceFailure(const Common::Error& error);
/// For work on one of many things, whose failure is to stop no other's.
template <class Work>
void traceWhatIsThrown(Work work) {
  try {
    work();
  } catch (const Common::Error& error) {
    traceFailure(error);
  }
}

/// Writes its text with " begin" and " end", and indents what is written in between.
class TraceScope : public Common::NonCopyable {
 public:
  [[gnu::format(printf, 2, 3)]] explicit TraceScope(const char* format, ...);
  ~TraceScope();

 private:
  std::string text_;
};

std::string describeComputer(const ComputerPtr& computer);
std::string describeDisk(const DiskPtr& disk);
std::string describePartition(const PartitionPtr& partition);

}  // namespace kel
