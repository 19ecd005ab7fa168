// Fills the fields of message patterns with values.
//
// A field is {n}, {n,type} or {n,type,style}; n counts the arguments from 0. What isn't a field stays as it is, and a
// value is never read as a pattern.
//
//   number   the language's digit groups; style hex or plain
//   string   the text
//   bool     style yes|no: one of two wordings, which may hold fields themselves. A text is "yes" unless it is empty
//   size     a count of bytes, such as 14.9 GB
//   error    all that is known; style message, code, advice or description (see error_format.h)
//
// Without a type the value chooses: a number, a text, or an error.
#pragma once

#include <cstddef>
#include <initializer_list>
#include <memory>

#include "processor/string.h"
#include "processor/variant.h"

namespace Processor {

class MessageFormat {
 public:
  static std::unique_ptr<MessageFormat> create();
  virtual ~MessageFormat() = default;
  /// Replaces out, which may be one of the texts that are read.
  virtual bool format(String& out, Common::WStringView pattern, const Variant* arguments, std::size_t count) = 0;
};

String formatMessage(Common::WStringView pattern, const Variant* arguments, std::size_t count);
/// formatMessage(catalogueTexts[n], {number, text})
String formatMessage(Common::WStringView pattern, std::initializer_list<Variant> arguments);
String formatMessageArg(Common::WStringView pattern, const Variant& argument);

}  // namespace Processor
