/*
 * Keeps the program's handlers in one list and searches it from the front, so of two with the same
 * key the first is found.
 */
#include "operations/operation_text_handler.h"

#include <algorithm>

namespace LuProcessor {

template <class Key>
static OperationTextHandler* find(std::uint32_t value, Key key) {
  const auto& handlers = operationTextHandlers();
  // The key is a getter of the handler, which lets one search serve both the value and the serial.
  const auto found = std::ranges::find_if(handlers, [&](const auto& each) { return (each.get()->*key)() == value; });
  return found == handlers.end() ? nullptr : found->get();
}

std::vector<std::unique_ptr<OperationTextHandler>>& operationTextHandlers() {
  static std::vector<std::unique_ptr<OperationTextHandler>> handlers;
  return handlers;
}

OperationTextHandler* findOperationTextHandler(std::uint32_t value) {
  return find(value, &OperationTextHandler::value);
}
OperationTextHandler* findOperationTextHandlerByKind(std::uint32_t serial) {
  return find(serial, &OperationTextHandler::serial);
}

}  // namespace LuProcessor
