/*
 * Turns an error and its chain of causes into text in several degrees of detail. ownMessage finds
 * the words for a single record, and speaker walks the causes to the first record that has any.
 * format and errorDescription go through the whole chain, while errorMessage and describeError
 * settle on the speaker. All of them share the fallback, an atomic pointer that may be replaced
 * while another thread is formatting.
 */
#include "processor/error_format.h"

#include <atomic>

#include "common/error_codes.h"
#include "processor/message_format.h"
#include "processor/number_format.h"
#include "texts/common_errors.h"
#include "texts/file_errors.h"

namespace Processor {
namespace {

namespace ErrorCode = Common::ErrorCode;

std::atomic<String (*)(const Common::Error&)> textFallback{nullptr};

// Gives 0 both for a missing field and for one of another type.
std::int64_t numberField(const Common::Error& error, std::string_view name) {
  const Common::Error::Field* field = error.field(name);
  const auto* number = field ? std::get_if<std::int64_t>(field) : nullptr;
  return number ? *number : 0;
}

String textField(const Common::Error& error, std::string_view name) {
  const Common::Error::Field* field = error.field(name);
  if (!field) return {};
  if (const auto* text = std::get_if<Common::WString>(field)) return *text;
  if (const auto* text = std::get_if<std::string>(field)) return fromUtf8(*text);
  return {};
}

/// The number by which people look an error up: for the operating system's errors, its own.
std::uint32_t shownCode(const Common::Error& error) {
  // The cast keeps the low 32 bits, so a field holding -2147024891 is shown as 0x80070005.
  return error.code() == ErrorCode::operatingSystem ? static_cast<std::uint32_t>(numberField(error, "code"))
                                                    : error.code();
}

/// What the first record of the chain says, without its causes.
String ownMessage(const Common::Error& error) {
  String text = error.describe();
  // Loaded once, so the test and the call see the same function even if it is replaced meanwhile.
  if (const auto fallback = textFallback.load(); text.isEmpty() && fallback) text = fallback(error);
  if (text.isEmpty()) text = getFileSystemErrorText(error);
  if (text.isEmpty() && error.code() == ErrorCode::operatingSystem) {
    constexpr std::uint32_t win32Family = 0x80070000;
    const std::uint32_t code = shownCode(error);
    // Only codes whose upper half is 0x8007 have a Windows error number in the lower half:
    // 0x80070005 passes 5 on, and the file error that it maps to is looked up in the file errors'
    // table.
    if ((code & 0xFFFF0000) == win32Family) {
      const std::uint32_t fileError = Common::win32ToFileError(code & 0xFFFF, 0);
      text = getFileSystemErrorText(Common::ErrorRecord::create(fileError));
    }
  }
  return text;
}

/// The first error of the chain that has something to say; if none has, the first.
Common::Error speaker(const Common::Error& error) {
  for (Common::Error record = error; record.failed(); record = record.cause()) {
    if (!ownMessage(record).isEmpty()) return record;
  }
  return error;
}

class ErrorFormatter final : public ErrorFormat {
 public:
  void format(String& out, const Common::Error& error) override {
    String text;
    for (Common::Error record = error; record.failed(); record = record.cause()) {
      if (!text.isEmpty()) text.append(u'\n');
      text.append(ownMessage(record));
      // A record without words starts its line with the bracket: the text is then empty or ends in
      // the line break just added, so no space is put in.
      if (!text.isEmpty() && !text.endsWith(u"\n", 1)) text.append(u' ');
      text.append(u"(0x", -1);
      appendNumber(text, hexNumber, shownCode(record));
      for (const char* name : {"path", "name"}) {
        const String value = textField(record, name);
        if (!value.isEmpty()) text.append(u", ", -1).append(value);
      }
      text.append(u')');
    }
    // Taken for the whole chain, so the advice stands once at the end.
    const String advice = describeError(error).advice;
    if (!advice.isEmpty()) text.append(u'\n').append(advice);
    out = std::move(text);
  }
};

}  // namespace

std::unique_ptr<ErrorFormat> ErrorFormat::create() { return std::make_unique<ErrorFormatter>(); }

ErrorDescription describeError(const Common::Error& error) {
  if (error.ok()) return {};
  const Common::Error described = speaker(error);
  // Code and message come from the same record, so that the number shown belongs to the sentence.
  ErrorDescription description{shownCode(described), ownMessage(described), {}};
  // Here no record had words and speaker has returned the first one, whose code fills the
  // sentence.
  if (description.message.isEmpty()) {
    description.message = formatMessageArg(catalogueTexts[Text::errorWithoutText], description.code);
  }
  // The search starts again at the outermost error, since advice may stand on a wrapper that has
  // no message.
  for (Common::Error record = error; record.failed() && description.advice.isEmpty(); record = record.cause()) {
    description.advice = textField(record, "advice");
  }
  return description;
}

// Unlike describeError, this gives an empty text when no record in the chain has words.
String errorMessage(const Common::Error& error) { return ownMessage(speaker(error)); }

String errorDescription(const Common::Error& error) {
  String text;
  String last;
  for (Common::Error record = error; record.failed(); record = record.cause()) {
    String message = ownMessage(record);
    // Compares only with the last line written: messages A, A, B give two lines, but A, B, A give
    // three.
    if (message.isEmpty() || message == last) continue;
    if (!text.isEmpty()) text.append(u'\n');
    text.append(message);
    last = std::move(message);
  }
  return text;
}

String getFileSystemErrorText(const Common::Error& error) {
  // By the last two digits of the code; 0: no text.
  constexpr TextId texts[] = {0,
                              Text::fileReadFailed,
                              Text::fileEndOrPartMissing,
                              Text::fileWriteFailed,
                              Text::fileNoSpace,
                              Text::fileSeekBeyondEnd,
                              Text::fileNoMemory,
                              Text::fileCannotBeOpened,
                              Text::folderInTheWay,
                              Text::fileNameInvalid,
                              Text::fileExists,
                              Text::driveNotReady,
                              Text::fileWriteProtected,
                              Text::fileDataDamaged,
                              Text::fileNotSupported,
                              Text::fileOperationCanceled,
                              Text::fileNameInUse,
                              Text::fileNotFound,
                              Text::folderNotFound,
                              Text::fileNameTakenOrInvalid,
                              Text::fileAccessDenied,
                              Text::networkUnreachable,
                              Text::networkConnectionLost,
                              Text::fileInUse,
                              0,
                              Text::fileRecordMismatch,
                              Text::fileOperationFailed,
                              Text::fileEncrypted,
                              0,
                              0,
                              0,
                              Text::fileDataDamaged,
                              0,
                              Text::fileStoredElsewhere};
  if (Common::WString own = error.describe(); !own.empty()) return own;
  constexpr std::uint32_t family = 0x40000;
  // A code below the family wraps around to a huge index and so fails the same range check as one
  // above the table. 0x40005 gives 5, fileSeekBeyondEnd; 0x40018 gives 24, whose entry 0 means an
  // empty text.
  const std::uint32_t index = error.code() - family;
  return index < std::size(texts) && texts[index] ? catalogueTexts[texts[index]] : u"";
}

// Null takes the fallback away again.
void setErrorTextFallback(String (*fallback)(const Common::Error&)) { textFallback = fallback; }

}  // namespace Processor
