/*
 * Keeps the name and naming style of the engine's current place, and turns textOf into the getText
 * that windows call.
 */
#include "operations/holder.h"

#include "operations/engine_text.h"

namespace LuProcessor {

Holder::Holder() : namingStyle_(lu_api_get(EngineQuery::namingStyle)), name_(engineText(EngineQuery::displayName)) {}

bool Holder::getName(Processor::String& out) const {
  if (name_.isEmpty()) return false;
  out = name_;
  return true;
}

Processor::CountedPtr<Processor::BrowserItem> Holder::clone() {
  return Processor::CountedPtr<Processor::BrowserItem>::share(this);
}

// An empty text replaces out and counts as success; only nullopt leaves it alone.
bool Holder::getText(std::uint32_t column, Processor::String& out, std::uint32_t /*options*/) {
  std::optional<Processor::String> text = textOf(column);
  if (!text) return false;
  out = std::move(*text);
  return true;
}

}  // namespace LuProcessor
