/*
 * Turns lists of system names and the parts of a BootReport into texts with markup. Names and
 * report texts are escaped on their way in, and the describing functions answer an empty list with
 * an empty text.
 */
#include "app/wizard/boot_texts.h"

#include "app/wizard/recovery_texts.h"
#include "common/escape_markup.h"
#include "texts/boot_repair.h"
#include "texts/recovery.h"

using Common::WString;

// Needs at least one name. For A, B and C the loop builds "A, B" and the pattern adds C. The
// result is escaped here, so callers must not do it again.
static WString listNames(const std::vector<WString>& systems) {
  if (systems.size() == 1) return escapeMarkup(systems.front());
  WString names = systems.front();
  for (std::size_t i = 1; i + 1 < systems.size(); ++i) names += u", " + systems[i];
  return escapeMarkup(fillText(Text::andTheLast, names, systems.back()));
}

/// The texts have lines of their own: what the user is to write or to enter.
static WString escapeLines(const WString& text) {
  WString escaped;
  // At the last line find gives npos, so substr takes the rest and the loop ends. A line break at
  // the end is kept.
  for (std::size_t begin = 0, end = 0; end != text.npos; begin = end + 1) {
    end = text.find(u'\n', begin);
    escaped += (begin ? u"\n" : u"") + escapeMarkup(text.substr(begin, end - begin));
  }
  return escaped;
}

WString describeStartingSystems(const std::vector<WString>& systems) {
  if (systems.empty()) return {};
  return fillText(systems.size() == 1 ? Text::systemStartsFromThese : Text::systemsStartFromThese, listNames(systems));
}

WString describeSystemsStoppedByGpt(const std::vector<WString>& systems, const WString& diskWithEmptyGpt) {
  if (systems.empty()) return {};
  return fillText(Text::stoppedByGpt, listNames(systems), !diskWithEmptyGpt.empty(), escapeMarkup(diskWithEmptyGpt));
}

WString describeBootChanges(const kel::BootReport& report) {
  WString text;
  for (auto left = report.changes; !left.empty();) {
    // This must be a copy, because erase_if below moves later elements over the removed ones while
    // it still compares with the name. Each round removes at least the front entry, so the loop
    // ends.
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
  for (const auto& note : report.notes)
    text = paragraphs({text, escapeMarkup(note.system) + u": " + escapeLines(note.text)});
  return text;
}

WString describeBootTroubles(const kel::BootReport& report, bool areAllBack) {
  WString text;
  for (const auto& trouble : report.troubles) {
    // The text is empty only before the first trouble, so later ones get the other pattern.
    const TextId pattern = areAllBack && text.empty() ? Text::systemMayNotStart : Text::alsoMayNotStart;
    text = paragraphs({text, fillText(pattern, escapeMarkup(trouble.system), escapeLines(trouble.text))});
  }
  return text;
}
