// The text type of objects, messages and windows: UTF-16 over ICU.
#pragma once

#include <unicode/unistr.h>

#include <string>

#include "common/text.h"

namespace Processor {

class String : public icu::UnicodeString {
 public:
  String() = default;
  String(const icu::UnicodeString& text) : UnicodeString(text) {}
  String(icu::UnicodeString&& text) noexcept : UnicodeString(std::move(text)) {}
  String(Common::WStringView text) : UnicodeString(text.data(), static_cast<std::int32_t>(text.size())) {}
  String(const Common::WString& text) : String(Common::WStringView(text)) {}
  /// Null gives an empty text.
  String(const char16_t* text) : String(text ? Common::WStringView(text) : Common::WStringView()) {}

  /// Valid until this text changes.
  operator Common::WStringView() const { return {getBuffer(), static_cast<std::size_t>(length())}; }
  Common::WString toWString() const { return Common::WString(Common::WStringView(*this)); }
  std::string toUtf8() const { return Common::toUtf8(*this); }
};

inline String fromUtf8(std::string_view text) { return String(Common::fromUtf8(text)); }

}  // namespace Processor
