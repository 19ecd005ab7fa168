#include "operations/number_text.h"

#include "processor/number_format.h"

using Processor::String;

namespace LuProcessor {

String formatNumberText(std::uint64_t number) {
  String text;
  Processor::appendNumber(text, Processor::languageNumber, number);
  return text;
}

String formatSizeText(double bytes) {
  const auto format = Processor::SizeFormat::create();
  return formatSizeText(bytes, static_cast<Processor::SizeUnit>(format->chooseUnit(bytes, Processor::bytesUnit)));
}

String formatSizeText(double bytes, Processor::SizeUnit unit) {
  String text;
  Processor::SizeFormat::create()->format(text, bytes, unit);
  return text;
}

String formatShareText(std::uint64_t part, std::uint64_t whole) {
  const auto percent = static_cast<std::uint64_t>(static_cast<double>(part) * 100 / static_cast<double>(whole));
  return part && !percent ? String(u"<1") : formatNumberText(percent);
}

}  // namespace LuProcessor
