// Numbers as the user reads them.
#pragma once

#include <cstdint>
#include <memory>

#include "processor/string.h"
#include "processor/variant.h"

namespace Processor {

enum NumberStyle : unsigned {
  languageNumber = 0,  // with digit groups: 1,234,567
  hexNumber = 1,       // upper case
  plainNumber = 2
};

class NumberFormat {
 public:
  /// Any style above 1 is plain decimal.
  static std::unique_ptr<NumberFormat> create(unsigned style);
  virtual ~NumberFormat() = default;
  /// Replaces out; a shorter number gets zeros in front. False for a value that isn't a number.
  virtual bool format(String& out, const Variant& value, unsigned minWidth = 0) = 0;
};

/// The same, behind a text that is there already.
void appendNumber(icu::UnicodeString& out, unsigned style, std::uint64_t number, bool negative = false,
                  unsigned minWidth = 0);
/// With decimals digits behind the point; trailing zeros stay only when keepZeros is set.
void appendFraction(icu::UnicodeString& out, double number, unsigned decimals, bool keepZeros);

}  // namespace Processor
