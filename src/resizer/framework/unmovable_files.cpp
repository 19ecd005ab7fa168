/*
 * Tests a file name against two fixed lists, one that counts in the root directory alone and one
 * that counts in any directory. The wide form turns its name into upper-case ASCII and hands it to
 * the narrow one.
 */
#include "resizer/framework/unmovable_files.h"

#include <algorithm>
#include <string>

namespace resizer {

// Both lists are searched by bisection, so they must stay sorted by character code. A name out of
// order could be missed.
static constexpr std::string_view inRoot[] = {
    "386SPART.PAR", "AMIZVSUS.PMF", "DOS DATA.SF",  "GHOST.DTA",   "HIBERFIL.SYS", "HIBRN8.DAT",   "HYBERN8",
    "NAVSYSL.DAT",  "NAVSYSR.DAT",  "PAGEFILE.SYS", "PGPWDE01",    "PM_HIBER.BIN", "PROT_INS.SYS", "SAVE2DSK.BIN",
    "SAVETO.DSK",   "SPART.PAR",    "SWAPFILE.SYS", "SWAPPER.DAT", "TOSHIBER.DAT", "VIRTPART.DAT"};
static constexpr std::string_view anywhere[] = {"VMMHIBER.W9X", "WIN386.SWP"};

bool IsUnmovableSystemFile(std::string_view name, bool isInRoot) {
  return std::ranges::binary_search(anywhere, name) || (isInRoot && std::ranges::binary_search(inRoot, name));
}

bool IsUnmovableSystemFileW(std::u16string_view name, bool isInRoot) {
  // The length of the longest listed name, such as PAGEFILE.SYS. A longer new entry needs a larger
  // number here.
  constexpr std::size_t longest = 12;
  constexpr char16_t lastAscii = 127;
  if (name.size() > longest) return false;
  std::string upper;
  for (const char16_t unit : name) {
    if (unit > lastAscii) return false;
    upper += static_cast<char>(unit >= u'a' && unit <= u'z' ? unit - u'a' + u'A' : unit);
  }
  return IsUnmovableSystemFile(upper, isInRoot);
}

}  // namespace resizer
