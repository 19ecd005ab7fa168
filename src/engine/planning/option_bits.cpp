/*
 * Maps a code to its feature bit by its offset in one of three runs of codes.
 */
#include "engine/planning/option_bits.h"

#include <array>

#include "engine/command_codes.h"
#include "engine/query_codes.h"

std::uint32_t optionBitOfCommand(std::uint32_t code) {
  constexpr std::array choosable = {0x1u, 0x2u, 0x4u, 0x20u, 0x40u, 0x200u, 0x400u};
  constexpr std::array onlyReported = {0x8u, 0x10u, 0x80u, 0x100u};
  const auto bitAmong = [code](const auto& bits, std::uint32_t firstCode) {
    // The fourth code of a choosable run, at offset 3, gives 0x20; from offset 7 on the answer is
    // 0.
    return code >= firstCode && code - firstCode < bits.size() ? bits[code - firstCode] : 0;
  };
  return bitAmong(choosable, EngineCommand::setExtFeature0) | bitAmong(choosable, EngineQuery::chosenExtFeature0) |
         bitAmong(onlyReported, EngineQuery::furtherExtFeature0);
}
