#include "operations/number_text.h"

using Processor::String;

namespace LuProcessor {

String formatNumberText(std::uint64_t number, Processor::NumberStyle style) {
  String text;
  Processor::appendNumber(text, style, number);
  return text;
}

String formatSizeText(double bytes, Processor::SizeUnit unit) {
  const auto format = Processor::SizeFormat::create();
  String text;
  format->format(text, bytes, unit == fittingUnit ? format->chooseUnit(bytes, Processor::bytesUnit) : unit);
  return text;
}

String formatShareText(std::uint64_t part, std::uint64_t whole) {
  const auto percent = static_cast<std::uint64_t>(static_cast<double>(part) * 100 / static_cast<double>(whole));
  return part && !percent ? String(u"<1") : formatNumberText(percent);
}

}  // namespace LuProcessor
