/*
 * Cuts a line into tokens from left to right; position_ is all that moves between calls. Once an
 * end isn't found, position_ is npos, and later calls give an empty token and notFound.
 */
#include "boot/grub_config/line_tokenizer.h"

#include "boot/grub_config/config_errors.h"
#include "boot/grub_config/keywords.h"

namespace Grub {

using Common::Error;

LineTokenizer::LineTokenizer(std::string text) : text_(std::move(text)), position_(text_.find_first_not_of(blanks)) {}

Error LineTokenizer::takeUpTo(std::size_t end, std::string& token) {
  token = position_ < text_.size() ? text_.substr(position_, end - position_) : "";
  position_ = end;
  return end == text_.npos ? configError(ConfigError::notFound) : Error();
}

Error LineTokenizer::nextToken(std::string_view delimiters, std::string& token) {
  const Error error = takeUpTo(text_.find_first_of(delimiters, position_), token);
  // "title  Linux", cut at blanks, gives "title" and moves on to offset 7.
  position_ = text_.find_first_not_of(delimiters, position_);
  return error;
}

Error LineTokenizer::nextUntil(std::string_view separator, std::string& token) {
  const Error error = takeUpTo(text_.find(separator, position_), token);
  // npos + 1 would be 0, the start of the line again.
  if (error.ok()) ++position_;
  return error;
}

Error LineTokenizer::rest(std::string& text) const {
  if (position_ >= text_.size()) return configError(ConfigError::notFound);
  text = text_.substr(position_);
  return {};
}

std::string trimRight(std::string_view text, std::string_view characters) {
  // If the text has no other characters, npos + 1 makes the length 0.
  return std::string(text.substr(0, text.find_last_not_of(characters) + 1));
}

}  // namespace Grub
