// Numbers as text and back, in the fixed forms that configuration files and device names use.
#pragma once

#include <cstdint>
#include <string>

namespace Common {

enum NumberFormatFlag : unsigned {
  blanksForLeadingZeros = 0x1,
  fillFieldWithBlanks = 0x2,
  endWithNul = 0x4,
  upperCaseHexMark = 0x10,
  hexPrefix = 0x20,        // "0x" in front
  assemblerHexForm = 0x40  // "0" in front and "h" behind
};

/// Each writes the digits and answers their count without the NUL.
unsigned formatUInt32(char* out, std::uint32_t value, unsigned flags);
unsigned formatUInt32W(char16_t* out, std::uint32_t value, unsigned flags);
unsigned formatUInt64(char16_t* out, std::uint64_t value, unsigned flags);
unsigned formatUInt64A(char* out, std::uint64_t value, unsigned flags);
unsigned formatHex16(char16_t* out, std::uint16_t value, unsigned flags);
unsigned formatHex32(char16_t* out, std::uint32_t value, unsigned flags);
unsigned formatHex64(char16_t* out, std::uint64_t value, unsigned flags);
unsigned formatHex32Narrow(char* out, std::uint32_t value, unsigned flags);

/// The digits alone.
std::u16string decimalText(std::uint64_t value);

/// False for an empty text (out stays) and at the first bad character (out keeps the digits before it).
bool parseNumber(std::uint64_t& out, const char* text, unsigned radix = 10);
bool parseNumberW(std::uint64_t& out, const char16_t* text, unsigned radix = 10);

}  // namespace Common
