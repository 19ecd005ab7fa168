// Sizes of disks and files as the user reads them.
#pragma once

#include <memory>

#include "processor/string.h"

namespace Processor {

enum SizeUnit : unsigned { bytesUnit, kilobytesUnit, megabytesUnit, gigabytesUnit, terabytesUnit };

class SizeFormat {
 public:
  static std::unique_ptr<SizeFormat> create();
  virtual ~SizeFormat() = default;
  /// The largest unit of which there is at least one, but none below lowest.
  virtual unsigned chooseUnit(double bytes, unsigned lowest) = 0;
  /// Replaces out. Without a precision: at most two digits behind the point, and no zeros at the end.
  virtual bool format(String& out, double bytes, unsigned unit, int precision = -1) = 0;
};

}  // namespace Processor
