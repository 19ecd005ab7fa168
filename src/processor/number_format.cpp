#include "processor/number_format.h"

#include <unicode/dcfmtsym.h>
#include <unicode/locid.h>

#include <algorithm>
#include <charconv>
#include <cmath>
#include <iterator>

#include "texts/language.h"

namespace Processor {
namespace {

/// The signs of the language in which the texts are written, which need not be the user's.
struct NumberSigns {
  char16_t group = u',';
  char16_t point = u'.';

  NumberSigns() {
    UErrorCode status = U_ZERO_ERROR;
    const icu::Locale locale(Common::toUtf8(catalogueTexts[Text::languageCode]).c_str());
    const icu::DecimalFormatSymbols symbols(locale, status);
    if (U_FAILURE(status)) return;
    group = symbols.getConstSymbol(icu::DecimalFormatSymbols::kGroupingSeparatorSymbol).charAt(0);
    point = symbols.getConstSymbol(icu::DecimalFormatSymbols::kDecimalSeparatorSymbol).charAt(0);
  }
};

const NumberSigns& numberSigns() {
  static const NumberSigns signs;
  return signs;
}

class NumberFormatter final : public NumberFormat {
 public:
  explicit NumberFormatter(unsigned style) : style_(style) {}

  bool format(String& out, const Variant& value, unsigned minWidth) override {
    if (value.text() || value.error() || value.type() == Variant::TEmpty) return false;
    out.remove();
    appendNumber(out, style_, value.number(), value.isNegative(), minWidth);
    return true;
  }

 private:
  const unsigned style_;
};

}  // namespace

std::unique_ptr<NumberFormat> NumberFormat::create(unsigned style) { return std::make_unique<NumberFormatter>(style); }

void appendNumber(icu::UnicodeString& out, unsigned style, std::uint64_t number, bool negative, unsigned minWidth) {
  // From the last digit to the first.
  char16_t text[96];
  char16_t* first = std::end(text);
  if (negative) number = -number;
  const unsigned radix = style == hexNumber ? 16 : 10;
  minWidth = std::clamp(minWidth, 1U, 64U);
  for (unsigned digits = 0; number != 0 || digits < minWidth; ++digits, number /= radix) {
    if (style == languageNumber && digits != 0 && digits % 3 == 0) *--first = numberSigns().group;
    *--first = u"0123456789ABCDEF"[number % radix];
  }
  if (negative) *--first = u'-';
  out.append(first, static_cast<std::int32_t>(std::end(text) - first));
}

void appendFraction(icu::UnicodeString& out, double number, unsigned decimals, bool keepZeros) {
  constexpr double limit = 1e18;  // beyond any disk, and within what appendNumber takes
  if (!(std::abs(number) < limit)) number = std::isnan(number) ? 0 : std::copysign(limit, number);
  char text[64];
  const char* end = std::to_chars(std::begin(text), std::end(text), number, std::chars_format::fixed,
                                  static_cast<int>(std::min(decimals, 17U)))
                        .ptr;
  const char* point = std::find(std::cbegin(text), end, '.');
  std::int64_t whole = 0;
  std::from_chars(std::begin(text), point, whole);
  appendNumber(out, languageNumber, static_cast<std::uint64_t>(whole), text[0] == '-');

  while (!keepZeros && point != end && (end[-1] == '0' || end[-1] == '.')) --end;
  if (point == end) return;
  out.append(numberSigns().point);
  while (++point != end) out.append(static_cast<char16_t>(*point));
}

}  // namespace Processor
