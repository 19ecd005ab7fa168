#include "boot/linux_mapping/retarget_errors.h"

#include "common/trace.h"
#include "fdisk/format_message.h"

namespace RestoreAnywhere {

using Common::ErrorRecord;

constexpr int detailLevel = 1, stepLevel = 2;

Common::WString decimalText(int number) { return Common::fromUtf8(std::to_string(number)); }

Common::WString formatMessage(const char16_t* pattern, MessageFields fields) {
  Fdisk::FormatMessage message(pattern);
  for (const std::string& field : fields) {
    // A field that holds placeholders itself would be multiplied by the next one.
    Common::WString text = Common::fromUtf8(field);
    std::ranges::replace(text, u'{', u'(');
    message.arg(text);
  }
  return message.text();
}

Common::Error makeError(std::uint32_t code, TextId text, MessageFields fields, Common::Site site) {
  return ErrorRecord::createWide(code, formatMessage(catalogueTexts[text], fields).c_str(), site);
}

Common::Error makeErrorWithNumber(std::uint32_t code, const char16_t* pattern, int number, Common::Site site) {
  return ErrorRecord::createWide(code, formatMessageNumber(pattern, number).c_str(), site);
}

Common::Error makeErrorWithText(std::uint32_t code, const char16_t* pattern, const std::string& text,
                                Common::Site site) {
  return ErrorRecord::createWide(code, formatMessageText(pattern, text).c_str(), site);
}

void traceDetail(const char16_t* pattern, MessageFields fields) {
  if (tracesLevel(detailLevel)) traceMessage(detailLevel, retargetTraceModule, 0, formatMessage(pattern, fields));
}

void traceStep(TextId text, MessageFields fields) {
  if (tracesLevel(stepLevel))
    traceMessage(stepLevel, retargetTraceModule, 0, formatMessage(catalogueTexts[text], fields));
}

}  // namespace RestoreAnywhere
