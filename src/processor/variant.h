// A value of one of several types: an argument of a message, or what a registry holds.
#pragma once

#include <concepts>
#include <cstdint>
#include <variant>

#include "common/error.h"
#include "processor/string.h"

namespace Processor {

class Variant {
 public:
  enum Type : std::uint32_t {
    TEmpty = 0,
    TLong = 2,   // signed
    TULong = 3,  // unsigned, at most 32 bits
    TString = 4,
    TULong64 = 6,  // unsigned
    TBool = 10,
    TError = 0x100
  };

  Variant() = default;
  Variant(std::same_as<bool> auto value) : value_(value) {}
  template <std::integral T>
  requires(!std::same_as<T, bool> && !std::same_as<T, char16_t> && !std::same_as<T, char>) Variant(T number) {
    if constexpr (std::is_signed_v<T>)
      value_ = std::int64_t{number};
    else if constexpr (sizeof(T) <= 4)
      value_ = std::uint32_t{number};
    else
      value_ = std::uint64_t{number};
  }
  Variant(String text) : value_(std::move(text)) {}
  Variant(Common::WStringView text) : value_(String(text)) {}
  Variant(const Common::WString& text) : value_(String(text)) {}
  Variant(const char16_t* text) : value_(String(text)) {}
  Variant(Common::Error error) : value_(std::move(error)) {}

  Type type() const;

  /// The number, or 0 for a value that isn't one. A bool is 0 or 1.
  std::uint64_t number() const;
  bool isNegative() const;
  /// Whether there is something to speak of: a number other than 0, a text that isn't empty, an error that happened.
  bool isTrue() const;
  /// Null for a value of another type.
  const String* text() const { return std::get_if<String>(&value_); }
  const Common::Error* error() const { return std::get_if<Common::Error>(&value_); }

 private:
  std::variant<std::monostate, std::int64_t, std::uint32_t, String, std::uint64_t, bool, Common::Error> value_;
};

}  // namespace Processor
