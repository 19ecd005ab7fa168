// Names and labels in the code page of old systems.

#include <unicode/ucnv.h>

#include <atomic>
#include <memory>

#include "common/text.h"

namespace Common {

namespace {

// Converts names between UTF-16 and an old code page by means of ICU. The page is one setting for
// the whole process, and oemCodePageOf finds a fitting one for a locale. Each conversion opens its
// own converter, so it follows the latest setting and shares no converter state with other
// threads.
constexpr unsigned americanCodePage = 437;
std::atomic<unsigned> oemCodePage{americanCodePage};

struct LanguageCodePage {
  std::string_view languages;  // or whole locales, which come first
  unsigned codePage;
};
// The blank after each name is part of the key: a search for "zh " passes over "zh_TW " and finds
// 936.
constexpr LanguageCodePage codePages[] = {
    {"en_US ", americanCodePage},
    {"zh_TW zh_HK zh_MO ", 950},
    {"af br ca cy da de en es eu fi fo fr ga gl id is it lb ms nb nl nn no pt sv ", 850},
    {"bs cs hr hu pl ro sk sl sq ", 852},
    {"be bg kk ky mk mn ru tt uk ", 866},
    {"sr ", 855},
    {"et lt lv ", 775},
    {"el ", 737},
    {"az tr uz ", 857},
    {"he ", 862},
    {"ar fa ur ", 720},
    {"th ", 874},
    {"ja ", 932},
    {"zh ", 936},
    {"ko ", 949},
    {"vi ", 1258}};

using Converter = std::unique_ptr<UConverter, decltype(&ucnv_close)>;

Converter openConverter() {
  UErrorCode status = U_ZERO_ERROR;
  const std::string name = "windows-" + std::to_string(oemCodePage.load());
  Converter converter(ucnv_open(name.c_str(), &status), &ucnv_close);
  // Characters that the page lacks become "?".
  if (U_SUCCESS(status)) ucnv_setSubstChars(converter.get(), "?", 1, &status);
  return converter;
}

/// Converts up to n units with an ICU function. Old systems fill names and labels up with zeros, which end the text.
template <class Text, class Unit, class Function>
bool convert(Text& out, const Unit* text, std::size_t n, Function function) {
  out.clear();
  std::size_t length = 0;
  while (text && length < n && text[length]) ++length;
  const Converter converter = openConverter();
  if (!converter) return false;
  // A page such as 932 can take two bytes for one unit.
  out.resize(length * 2);
  UErrorCode status = U_ZERO_ERROR;
  const std::int32_t written = function(converter.get(), out.data(), static_cast<std::int32_t>(out.size()), text,
                                        static_cast<std::int32_t>(length), &status);
  // Cuts the text to what was written, or empties it on failure. A missing NUL is only a warning
  // to ICU and counts as success.
  out.resize(U_SUCCESS(status) ? static_cast<std::size_t>(written) : 0);
  return U_SUCCESS(status);
}

}  // namespace

void setOemCodePage(unsigned codePage) { oemCodePage = codePage; }

unsigned oemCodePageOf(std::string_view locale) {
  locale = locale.substr(0, locale.find_first_of(".@"));
  // The whole locale goes first, then its language: "en_US" finds 437, while "en_GB" isn't listed
  // and finds 850 through "en".
  for (const std::string_view name : {locale, locale.substr(0, locale.find('_'))}) {
    for (const LanguageCodePage& row : codePages) {
      // An empty name would search for a lone blank, which the first row has.
      if (!name.empty() && row.languages.find(std::string(name) + ' ') != std::string_view::npos) return row.codePage;
    }
  }
  return americanCodePage;
}

bool wideToOem(std::string& out, const char16_t* text, std::size_t n) { return convert(out, text, n, ucnv_fromUChars); }

bool oemToWide(WString& out, const char* text, std::size_t n) { return convert(out, text, n, ucnv_toUChars); }

}  // namespace Common
