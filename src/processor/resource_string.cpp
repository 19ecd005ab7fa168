#include "processor/resource_string.h"

#include <string_view>

#include "texts/language.h"

const char16_t* Processor::loadResourceString(const char* name) {
  constexpr struct {
    std::string_view name;
    TextId text;
  } strings[] = {{"product_name", Text::productName}, {"vendor_name", Text::vendorName}};
  for (const auto& string : strings) {
    if (name && string.name == name) return catalogueTexts[string.text];
  }
  return nullptr;
}
