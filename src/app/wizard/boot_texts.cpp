#include "app/wizard/boot_texts.h"

#include "app/wizard/recovery_texts.h"
#include "common/escape_markup.h"
#include "texts/boot_repair.h"
#include "texts/recovery.h"

using Common::WString;

WString describeStartingSystems(const std::vector<WString>& systems) {
  if (systems.empty()) return {};
  if (systems.size() == 1) return fillText(Text::systemStartsFromThese, escapeMarkup(systems.front()));
  WString names = systems.front();
  for (std::size_t i = 1; i + 1 < systems.size(); ++i) names += u", " + systems[i];
  return fillText(Text::systemsStartFromThese, escapeMarkup(fillText(Text::andTheLast, names, systems.back())));
}

WString describeBootChanges(const kel::BootReport& report) {
  WString text;
  for (auto left = report.changes; !left.empty();) {
    const WString system = left.front().system;
    WString paragraph = fillText(Text::changedForSystem, escapeMarkup(system));
    for (const auto& change : left) {
      if (change.system == system) paragraph += u"\n• " + escapeMarkup(change.text);
    }
    text = paragraphs({text, paragraph});
    std::erase_if(left, [&](const auto& change) { return change.system == system; });
  }
  return text;
}

WString describeBootNotes(const kel::BootReport& report) {
  WString text;
  for (const auto& note : report.notes) text = paragraphs({text, escapeMarkup(note.system + u": " + note.text)});
  return text;
}

WString describeBootTroubles(const kel::BootReport& report, bool areAllBack) {
  WString text;
  for (const auto& trouble : report.troubles) {
    const TextId pattern = areAllBack && text.empty() ? Text::systemMayNotStart : Text::alsoMayNotStart;
    text = paragraphs({text, fillText(pattern, escapeMarkup(trouble.system), escapeMarkup(trouble.text))});
  }
  return text;
}
