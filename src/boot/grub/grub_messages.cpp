/*
 * Turns text patterns and typed fields into messages. A field becomes wide text when it is
 * constructed, formatText puts the fields into the catalogue's pattern in their order, and the
 * trace and error functions pass the result on.
 */
#include "boot/grub/grub_messages.h"

#include "boot/files/texts.h"
#include "boot/views/trace.h"
#include "fdisk/format_message.h"
#include "texts/grub.h"

namespace kel {

TextField::TextField(const std::string& narrow) : text(widenBytes(narrow)) {}
TextField::TextField(std::uint64_t number) : text(formatUnsigned64(number)) {}
// An empty pointer gives an empty text, so a message about something that wasn't found can still
// be made.
TextField::TextField(const DiskPtr& disk) : text(disk ? disk->getStrId() : u"") {}
TextField::TextField(const PartitionPtr& partition) : text(partition ? partition->getStrId() : u"") {}

Common::WString formatText(TextId pattern, TextFields fields) {
  Fdisk::FormatMessage message(catalogueTexts[pattern]);
  for (const TextField& field : fields) message.arg(field.text);
  return message.text();
}

void traceText(TextId pattern, TextFields fields) { traceText(formatText(pattern, fields)); }

void traceMessage2(TextId pattern, const TextField& first, const TextField& second) {
  traceText(pattern, {first, second});
}

Common::Error makeFormattedError(std::uint32_t code, TextId pattern, TextFields fields, Common::Site site) {
  return Common::ErrorRecord::createWide(code, formatText(pattern, fields).c_str(), site);
}

Common::Error makeNumberedError(std::uint32_t code, TextId text, std::int64_t number, Common::Site site) {
  Common::Error error = makeFormattedError(code, text, {}, site);
  // The number goes into the record, not into the text, and only if the code makes a failure.
  if (error.failed()) error.setField("token1", number);
  return error;
}

Common::Error makeGrubImageError(Common::Site site) { return grubError(Text::coreImageUnusable, {}, site); }

}  // namespace kel
