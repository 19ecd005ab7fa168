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

std::pair<String, String> formatPlaceTexts(std::uint64_t first, std::uint64_t end, std::uint32_t sectorSize) {
  constexpr double leastOfUnit = 10;  // with two digits behind the point, less would hide where a small one begins
  const double size = sectorSize, lastByte = static_cast<double>(end) * size;
  const auto unit = static_cast<Processor::SizeUnit>(
      Processor::SizeFormat::create()->chooseUnit(lastByte / leastOfUnit, Processor::megabytesUnit));
  return {formatSizeText(static_cast<double>(first) * size, unit), formatSizeText(lastByte, unit)};
}

String formatShareText(std::uint64_t part, std::uint64_t whole) {
  const auto percent = static_cast<std::uint64_t>(static_cast<double>(part) * 100 / static_cast<double>(whole));
  return part && !percent ? String(u"<1") : formatNumberText(percent);
}

}  // namespace LuProcessor
