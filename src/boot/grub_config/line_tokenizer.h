// Takes a line apart from the left.
#pragma once

#include <string>
#include <string_view>

#include "common/error.h"

namespace Grub {

/// It begins behind the line's indentation. What finds no end gives the rest of the line, and ConfigError::notFound.
class LineTokenizer {
 public:
  explicit LineTokenizer(std::string text);

  /// Up to one of the characters. A run of them counts as one.
  Common::Error nextToken(std::string_view delimiters, std::string& token);
  /// Up to the text, of which only the first character is passed.
  Common::Error nextUntil(std::string_view separator, std::string& token);
  /// Doesn't move. Fails when nothing is left.
  Common::Error rest(std::string& text) const;

 private:
  Common::Error takeUpTo(std::size_t end, std::string& token);

  std::string text_;
  std::size_t position_;
};

std::string trimRight(std::string_view text, std::string_view characters);

}  // namespace Grub
