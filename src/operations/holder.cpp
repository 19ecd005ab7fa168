#include "operations/holder.h"

namespace LuProcessor {

Processor::CountedPtr<Processor::BrowserItem> Holder::clone() {
  return Processor::CountedPtr<Processor::BrowserItem>::share(this);
}

bool Holder::getText(std::uint32_t column, Processor::String& out, std::uint32_t /*options*/) {
  std::optional<Processor::String> text = textOf(column);
  if (!text) return false;
  out = std::move(*text);
  return true;
}

}  // namespace LuProcessor
