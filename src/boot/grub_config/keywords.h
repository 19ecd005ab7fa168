// The words of the three kinds of Linux boot menu, and the numbers that stand for them in all three.
#pragma once

#include <cstdint>
#include <string_view>

namespace Grub {

enum Dialect : std::uint32_t { Legacy = 0, Grub2 = 1, Elilo = 2 };

enum KeywordId : std::uint32_t {
  KeywordUnresolved = 0,
  // What an entry does
  KeywordKernel = 1,
  KeywordInitrd = 2,
  KeywordChainloader = 3,
  KeywordFind = 4,
  KeywordTitle = 5,
  KeywordRoot = 6,
  KeywordSplashImage = 7,
  KeywordModule = 8,
  // All else
  KeywordDefault = 256,
  KeywordCustom = 257,  // an option of ELILO that no table names; the command keeps its own word
  KeywordEntryEnd = 258,
  KeywordTimeout = 259,
  KeywordLinux16 = 260,
  KeywordDevice = 261,
  KeywordChooser = 262,
  KeywordPrompt = 263,
  KeywordRelocatable = 264,
  KeywordGfxMenu = 265,
  // How GRUB 2 of some makers, or for a BIOS, spells what else are KeywordKernel and KeywordInitrd
  KeywordLinuxEfi = 266,
  KeywordInitrdEfi = 267,
  KeywordInitrd16 = 268,
  KeywordModule2 = 269,  // KeywordModule of a hypervisor that "multiboot2" starts, as every Xen of today
};

struct Keyword {
  KeywordId id;
  std::string_view text;
};

// In both directions the first row that fits holds. Every dialect falls back to the common table.

inline constexpr Keyword commonKeywords[] = {{KeywordChainloader, "chainloader"},
                                             {KeywordInitrd, "initrd"},
                                             {KeywordDefault, "default"},
                                             {KeywordTimeout, "timeout"},
                                             {KeywordModule, "module"}};

inline constexpr Keyword legacyKeywords[] = {{KeywordKernel, "kernel"},
                                             {KeywordFind, "find"},
                                             {KeywordTitle, "title"},
                                             {KeywordEntryEnd, ""},
                                             {KeywordRoot, "root"},
                                             {KeywordRoot, "rootnoverify"},
                                             {KeywordSplashImage, "splashimage"},
                                             {KeywordDevice, "device"},
                                             {KeywordGfxMenu, "gfxmenu"}};

inline constexpr Keyword grub2Keywords[] = {
    {KeywordKernel, "linux"},      {KeywordFind, "search"},       {KeywordTitle, "menuentry"},
    {KeywordLinux16, "linux16"},   {KeywordLinuxEfi, "linuxefi"}, {KeywordInitrdEfi, "initrdefi"},
    {KeywordInitrd16, "initrd16"}, {KeywordModule2, "module2"},   {KeywordRoot, "root"}};

inline constexpr Keyword eliloKeywords[] = {{KeywordChooser, "chooser"}, {KeywordTimeout, "delay"},
                                            {KeywordPrompt, "prompt"},   {KeywordRelocatable, "relocatable"},
                                            {KeywordTitle, "label"},     {KeywordKernel, "image"},
                                            {KeywordEntryEnd, ""},       {KeywordRoot, "root"}};

inline constexpr std::string_view blanks = " \t";
inline constexpr std::string_view commandSeparators = " \t=";
inline constexpr std::string_view quoteCharacters = "'\"";
inline constexpr char commentMarker = '#';

}  // namespace Grub
