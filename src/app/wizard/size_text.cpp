/*
 * Multiplies sectors by their size as floating point, which can't wrap around, and writes the
 * bytes in a fitting unit.
 */
#include "app/wizard/size_text.h"

#include "processor/size_format.h"

Common::WString sizeText(std::uint64_t sectors, std::uint32_t sectorSize) {
  static const std::unique_ptr<Processor::SizeFormat> format = Processor::SizeFormat::create();
  const double bytes = static_cast<double>(sectors) * sectorSize;
  Processor::String text;
  format->format(text, bytes, format->chooseUnit(bytes, Processor::bytesUnit));
  return text.toWString();
}
