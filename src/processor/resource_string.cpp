#include "processor/resource_string.h"

#include <string_view>

#include "common/catalogue.h"

const char16_t* Processor::loadResourceString(const char* name) {
  constexpr struct {
    std::string_view name;
    std::size_t text;
  } strings[] = {{"product_name", 2100}, {"vendor_name", 2101}};
  for (const auto& string : strings) {
    if (name && string.name == name) return catalogueTexts[string.text];
  }
  return nullptr;
}
