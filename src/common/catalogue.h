// All texts that the user sees, by number. They are compiled into the program from the folder texts/.
#pragma once

#include <cstddef>

struct MessageCatalogue {
  static constexpr std::size_t size = 3976;
  /// An unknown or missing number gives an empty text, never null.
  const char16_t* operator[](std::size_t number) const;
};

/// Constant data: static initialisers may use it.
extern const MessageCatalogue catalogueTexts;

/// The text behind a key such as "TEXT_…"; null when there is none.
const char16_t* lookupCatalogueText(const char* key);
