#include "common/catalogue.h"

extern const char16_t* const catalogueData[];

const MessageCatalogue catalogueTexts;

const char16_t* MessageCatalogue::operator[](std::size_t number) const {
  return number < size ? catalogueData[number] : u"";
}
