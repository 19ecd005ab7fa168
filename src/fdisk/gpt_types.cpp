/*
 * Translates between MBR type bytes and GPT type GUIDs by searching one constant table, which both
 * directions share.
 */
#include "fdisk/gpt_types.h"

#include <algorithm>
#include <array>

namespace Fdisk::GptType {

namespace {

struct Pair {
  std::uint8_t mbrType;
  Common::Guid type;
};

constexpr std::array<Pair, 15> pairs = {{
    {0x07, basicData},
    {0x27, windowsRecovery},
    {0x42, ldmMetadata},
    {0x73, hybridDriveCache},
    {0x82, linuxSwap},
    {0x83, linuxData},
    {0x84, intelFastFlash},
    {0x8E, linuxLvm},
    {0xA5, freeBsdData},
    {0xAF, appleHfsPlus},
    {0xBC, keepvault},
    {0xBE, solarisBoot},
    {0xE7, storageSpaces},
    {0xEF, efiSystem},
    {0xFD, linuxRaid},
}};

}  // namespace

const Common::Guid& fromMbrType(std::uint8_t type) {
  const auto found = std::find_if(pairs.begin(), pairs.end(), [&](const Pair& pair) { return pair.mbrType == type; });
  // A type without a row, such as 0x0C, becomes basicData. The reference stays valid, as both the
  // table and the constant are static.
  return found == pairs.end() ? basicData : found->type;
}

std::uint8_t toMbrType(const Common::Guid& type) {
  const auto found = std::find_if(pairs.begin(), pairs.end(), [&](const Pair& pair) { return pair.type == type; });
  // Not a full inverse: 0x0C, once turned into basicData, comes back as 0x07.
  return found == pairs.end() ? 0 : found->mbrType;
}

}  // namespace Fdisk::GptType
