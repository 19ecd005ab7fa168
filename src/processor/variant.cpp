#include "processor/variant.h"

namespace Processor {

Variant::Type Variant::type() const {
  constexpr Type types[] = {TEmpty, TLong, TULong, TString, TULong64, TBool, TError};
  static_assert(std::size(types) == std::variant_size_v<decltype(value_)>);
  return types[value_.index()];
}

std::uint64_t Variant::number() const {
  return std::visit(
      []<class T>(const T& value) -> std::uint64_t {
        if constexpr (std::is_arithmetic_v<T>)
          return static_cast<std::uint64_t>(value);
        else
          return 0;
      },
      value_);
}

bool Variant::isNegative() const {
  const auto* number = std::get_if<std::int64_t>(&value_);
  return number && *number < 0;
}

bool Variant::isTrue() const {
  if (text()) return !text()->isEmpty();
  if (error()) return error()->failed();
  return number() != 0;
}

}  // namespace Processor
