#include "operations/resize_error_text.h"

#include <algorithm>

#include "common/catalogue.h"
#include "processor/error_format.h"

namespace LuProcessor {

namespace {

struct ErrorText {
  std::uint32_t code;
  std::size_t text;
};
constexpr ErrorText errorTexts[] = {
    {0x70002, 3452}, {0x70003, 3454}, {0x70004, 3464}, {0x70005, 3448}, {0x70006, 3449}, {0x70007, 3443},
    {0x70008, 3455}, {0x70009, 3459}, {0x7000A, 3462}, {0x7000B, 3427}, {0x7000E, 3426}, {0x7000F, 3447},
    {0x70010, 3461}, {0x70012, 3432}, {0x70013, 3444}, {0x70014, 3445}, {0x70015, 3438}, {0x70016, 3425},
    {0x70017, 3433}, {0x70018, 3434}, {0x70019, 3428}, {0x7001A, 3446}, {0x7001B, 3424}, {0x7001C, 3436},
    {0x7001D, 3435}, {0x7001E, 3460}, {0x7001F, 3463}, {0x70020, 3430}, {0x70021, 3458}, {0x70022, 3423},
    {0x70023, 3422}, {0x70025, 3431},
};

Processor::String knownText(const Common::Error& error) {
  const auto known = std::ranges::find(errorTexts, error.code(), &ErrorText::code);
  return known == std::end(errorTexts) ? u"" : catalogueTexts[known->text];
}

}  // namespace

Processor::String describeResizeError(const Common::Error& error) {
  if (error.ok()) return {};
  const Processor::String known = knownText(error);
  return known.isEmpty() ? Processor::describeError(error).message : known;
}

void provideResizeErrorTexts() { Processor::setErrorTextFallback(knownText); }

}  // namespace LuProcessor
