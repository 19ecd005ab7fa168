// Makes wide characters of the engine's narrow texts.
#pragma once

#include <algorithm>
#include <span>
#include <string_view>

namespace Processor {

class Converter {
 public:
  virtual ~Converter() = default;
  /// As much as the buffer holds, without a terminator. Answers the number of characters.
  virtual std::size_t convert(std::string_view text, std::span<char16_t> buffer) const = 0;
};

/// Each byte becomes the character of the same value.
class ConverterFast final : public Converter {
 public:
  std::size_t convert(std::string_view text, std::span<char16_t> buffer) const override {
    text = text.substr(0, buffer.size());
    std::ranges::transform(text, buffer.begin(), [](char c) { return static_cast<unsigned char>(c); });
    return text.size();
  }
};

}  // namespace Processor
