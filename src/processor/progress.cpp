#include "processor/progress.h"

namespace Processor {

void ProgressState::addXmlData(std::unique_ptr<xml_node> item) {
  flags |= hasXmlData;
  const std::string name = item->name;
  xmlData.insert_or_assign(name, std::move(item));
}

void ProgressState::merge(const ProgressState& change) {
  const auto take = [&](std::uint32_t flag, auto ProgressState::*field) {
    if (change.flags & flag) this->*field = change.*field;
  };
  take(hasOverallTotal, &ProgressState::overallTotal);
  take(hasOverallValue, &ProgressState::overallValue);
  take(hasTotal, &ProgressState::total);
  take(hasValue, &ProgressState::value);
  take(hasText, &ProgressState::text);
  take(hasSubText, &ProgressState::subText);
  take(hasCancelAllowed, &ProgressState::cancelAllowed);
  take(hasSource, &ProgressState::source);
  take(hasState, &ProgressState::state);
  take(hasElapsedSeconds, &ProgressState::elapsedSeconds);
  if (change.flags & hasXmlData) {
    for (const auto& [name, item] : change.xmlData) xmlData.insert_or_assign(name, item);
  }
  flags |= change.flags;
}

}  // namespace Processor
