#include "processor/size_format.h"

#include <cmath>

#include "processor/number_format.h"
#include "texts/language.h"

namespace Processor {
namespace {

constexpr TextId unitNames[] = {Text::unitBytes, Text::unitKilobytes, Text::unitMegabytes, Text::unitGigabytes,
                                Text::unitTerabytes};

class SizeFormatter final : public SizeFormat {
 public:
  unsigned chooseUnit(double bytes, unsigned lowest) override {
    unsigned unit = terabytesUnit;
    while (unit > lowest && std::abs(bytes) < std::ldexp(1.0, static_cast<int>(10 * unit))) --unit;
    return unit;
  }

  bool format(String& out, double bytes, unsigned unit, int precision) override {
    if (unit > terabytesUnit) return false;
    out.remove();
    const unsigned most = unit == bytesUnit ? 0 : 2;
    appendFraction(out, std::ldexp(bytes, -static_cast<int>(10 * unit)),
                   precision < 0 ? most : static_cast<unsigned>(precision), precision >= 0);
    out.append(u' ').append(catalogueTexts[unitNames[unit]], -1);
    return true;
  }
};

}  // namespace

std::unique_ptr<SizeFormat> SizeFormat::create() { return std::make_unique<SizeFormatter>(); }

}  // namespace Processor
