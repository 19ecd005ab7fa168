/*
 * Makes foreign text fit to stand among our own. withoutControls blanks the control units, and
 * escapeMarkup builds on its result and writes the three mark-up signs as numeric references.
 */
#include "common/escape_markup.h"

#include <algorithm>

namespace {

bool isControl(char16_t unit) {
  return unit < 0x20 || (unit >= 0x7F && unit <= 0x9F) || unit == 0x2028 || unit == 0x2029 ||
         (unit >= 0x202A && unit <= 0x202E) || (unit >= 0x2066 && unit <= 0x2069) ||
         (unit >= 0xF800 && unit <= 0xF808) ||  // signs of the mark-up and of the layout
         unit == 0x2382;                        // before the letter that is pressed with Alt
}

}  // namespace

Common::WString escapeMarkup(Common::WStringView foreign) {
  Common::WString out;
  out.reserve(foreign.size());
  // One pass over the cleaned text, so the "&" of an inserted reference isn't escaped again: "a<b"
  // becomes "a&#60;b".
  for (const char16_t unit : withoutControls(foreign)) {
    if (unit == u'<') {
      out += u"&#60;";
    } else if (unit == u'>') {
      out += u"&#62;";
    } else if (unit == u'&') {
      out += u"&#38;";
    } else {
      out += unit;
    }
  }
  return out;
}

Common::WString withoutControls(Common::WStringView foreign) {
  Common::WString out(foreign);
  std::ranges::replace_if(out, isControl, u' ');
  return out;
}
