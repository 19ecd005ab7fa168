#include "processor/resource_string.h"
#include "texts/language.h"

#include <string_view>

const char16_t* Processor::loadResourceString(const char* name) {
  constexpr struct {
    std::string_view name;
    TextId text;
  } strings[] = {{"product_name", Text::productName},
                 {"vendor_name", Text::vendorName},
                 {"registry_settings", Text::settingsKey},
                 {"chm_path", Text::helpFileValue}};
  for (const auto& string : strings) {
    if (name && string.name == name) return catalogueTexts[string.text];
  }
  return nullptr;
}
