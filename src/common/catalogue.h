// All texts that the user sees. They are compiled into the program from the folder texts/, whose headers name them.
#pragma once

#include <cstddef>
#include <span>

/// One of the constants in the namespace Text.
using TextId = std::size_t;

struct MessageCatalogue {
  struct Entry {
    TextId id;
    const char16_t* text;
  };
  /// In the order of their numbers.
  static std::span<const Entry> entries();

  /// An unknown or missing number gives an empty text, never null.
  const char16_t* operator[](TextId id) const;
};

/// Constant data: static initialisers may use it.
extern const MessageCatalogue catalogueTexts;

/// The text behind a key such as "TEXT_…"; null when there is none.
const char16_t* lookupCatalogueText(const char* key);
