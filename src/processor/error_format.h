// Errors as the user reads them.
#pragma once

#include <cstdint>
#include <memory>

#include "common/error.h"
#include "processor/string.h"

namespace Processor {

class ErrorFormat {
 public:
  static std::unique_ptr<ErrorFormat> create();
  virtual ~ErrorFormat() = default;
  /// Replaces out by all that is known: a line with the message and the code of each error in the chain.
  virtual void format(String& out, const Common::Error& error) = 0;
};

/// What a message box shows of an error.
struct ErrorDescription {
  std::uint32_t code = 0;
  String message;
  String advice;  // may be empty
};
/// An error that only wraps another says nothing itself: then its cause is described.
ErrorDescription describeError(const Common::Error& error);

/// One sentence: the error's own text, else the fallback's, else that of its cause.
String errorMessage(const Common::Error& error);
/// The messages of the whole chain, one a line, without codes.
String errorDescription(const Common::Error& error);

/// The text of a file error (0x4….) that has none of its own; empty for any other code.
String getFileSystemErrorText(const Common::Error& error);

/// Gives texts to errors that have none of their own; an empty answer leaves the error to the file errors' texts.
void setErrorTextFallback(String (*fallback)(const Common::Error&));

}  // namespace Processor
