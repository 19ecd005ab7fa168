#include "operations/number_text.h"

using Processor::String;

namespace LuProcessor {

String formatNumberText(std::uint64_t number, Processor::NumberStyle style) {
  String text;
  Processor::appendNumber(text, style, number);
  return text;
}

String formatSizeText(double bytes, Processor::SizeUnit unit, int precision) {
  const auto format = Processor::SizeFormat::create();
  String text;
  format->format(text, bytes, unit == fittingUnit ? format->chooseUnit(bytes, Processor::bytesUnit) : unit, precision);
  return text;
}

std::pair<String, String> formatPlaceTexts(std::uint64_t first, std::uint64_t end, std::uint32_t sectorSize) {
  constexpr double megabyte = 1 << 20, gigabyte = 1 << 30;
  const double firstByte = static_cast<double>(first) * sectorSize, lastByte = static_cast<double>(end) * sectorSize;
  // In gigabytes, with two digits behind the point, less would hide where a small one begins.
  if (lastByte < 10 * gigabyte) {
    return {formatSizeText(firstByte, Processor::megabytesUnit), formatSizeText(lastByte, Processor::megabytesUnit)};
  }
  // Most disks have their first partition at 1 MB, which is not where a volume without a table begins.
  const int precision = firstByte >= megabyte && firstByte < 10 * megabyte ? 3 : -1;
  return {formatSizeText(firstByte, Processor::gigabytesUnit, precision),
          formatSizeText(lastByte, Processor::gigabytesUnit)};
}

String formatShareText(std::uint64_t part, std::uint64_t whole) {
  const auto percent = static_cast<std::uint64_t>(static_cast<double>(part) * 100 / static_cast<double>(whole));
  return percent ? formatNumberText(percent) : String(u"<1");
}

}  // namespace LuProcessor
