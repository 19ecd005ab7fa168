// Fills numbered placeholders of a template, one argument at a time: for log lines, device names and texts of errors.
#pragma once

#include <cstdint>
#include <map>
#include <memory>

#include "common/text.h"
#include "common/threads.h"

namespace Fdisk {

/// How a type of placeholder writes its argument. The result arrives empty. Answers the length of a text that was
/// chosen from several, else 0; a style may be tidied on the way.
class SubformatBase {
 public:
  virtual ~SubformatBase() = default;
  virtual std::int32_t format(const Common::WString& argument, Common::WString& result,
                              Common::WString& style) const = 0;
};

/// Placeholders are "{0}", "{0,type}" and "{0,type,style}". The types are "simple", "number" (style "hex"), "bytesize"
/// and "currency" (both with the number of decimals) and "choice" ("0#none|1#one|1<many"). What isn't a placeholder, or
/// is never given, stays as it is.
class FormatMessage : public Common::NonCopyable {
 public:
  explicit FormatMessage(const char16_t* pattern);

  /// Replaces an earlier one of the name.
  void addSubformat(const Common::WString& name, std::unique_ptr<SubformatBase> subformat);
  /// The next argument. What it puts in may hold placeholders for later ones.
  FormatMessage& arg(const Common::WString& argument);

  /// After the last argument, the result.
  const Common::WString& text() const { return text_; }

 private:
  Common::WString text_;
  std::map<Common::WString, std::unique_ptr<SubformatBase>> subformats_;
  std::uint32_t argument_ = 0;
};

/// "1.50" for 1536, 1024 and 2 decimals. Further ones are cut off.
Common::WString formatScaledDecimal(std::uint64_t value, std::uint64_t divisor, std::uint64_t decimals);

}  // namespace Fdisk
