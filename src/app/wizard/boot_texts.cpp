#include "app/wizard/boot_texts.h"

#include <algorithm>

#include "common/escape_markup.h"
#include "processor/message_format.h"
#include "texts/boot_repair.h"
#include "texts/recovery.h"

using Common::WString;
using Lines = std::vector<kel::BootReport::Line>;

namespace {

constexpr const char16_t* gap = u"\n\n";

WString fill(TextId pattern, const WString& first, const WString& second = {}) {
  return Processor::formatMessage(catalogueTexts[pattern], {first, second}).toWString();
}

WString describeTrouble(TextId pattern, const kel::BootReport::Line& trouble) {
  return fill(pattern, escapeMarkup(trouble.system), escapeMarkup(trouble.text));
}

WString describeTroubles(std::span<const kel::BootReport::Line> troubles) {
  WString text;
  for (const auto& trouble : troubles) text += gap + describeTrouble(Text::alsoMayNotStart, trouble);
  return text;
}

}  // namespace

WString describeStartingSystems(const std::vector<WString>& systems) {
  if (systems.empty()) return {};
  if (systems.size() == 1) return gap + fill(Text::systemStartsFromThese, escapeMarkup(systems.front()));
  WString names = systems.front();
  for (std::size_t i = 1; i + 1 < systems.size(); ++i) names += u", " + systems[i];
  return gap + fill(Text::systemsStartFromThese, escapeMarkup(fill(Text::andTheLast, names, systems.back())));
}

WString describeBootChanges(const kel::BootReport& report) {
  WString text;
  for (Lines left = report.changes; !left.empty();) {
    const WString system = left.front().system;
    text += gap + fill(Text::changedForSystem, escapeMarkup(system));
    for (const auto& change : left) {
      if (change.system == system) text += u"\n• " + escapeMarkup(change.text);
    }
    std::erase_if(left, [&](const auto& change) { return change.system == system; });
  }
  return text;
}

WString describeBootTroubles(const kel::BootReport& report) { return describeTroubles(report.troubles); }

WString describeTroubledRecovery(const kel::BootReport& report, const WString& partitionList) {
  return describeTrouble(Text::systemMayNotStart, report.troubles.front()) +
         describeTroubles(std::span(report.troubles).subspan(1)) + gap + partitionList;
}
