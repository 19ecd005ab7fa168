/*
 * Makes GUIDs from random bytes and turns them into text and back. Only fromString answers false;
 * createRandom fails by the exception that randomBytes throws.
 */
#include "common/guid.h"

#include <sys/random.h>

#include <cerrno>
#include <cstdio>
#include <system_error>

namespace Common {

template <>
bool Guid::createRandom(Guid& out, unsigned) {
  randomBytes(&out, sizeof out);
  // Keeps the low 12 bits and puts the version 4 above them: 0xABCD becomes 0x4BCD.
  out.data3 = static_cast<std::uint16_t>(out.data3 % 4096 + 0x4000);
  // Keeps the low 6 bits below the variant bits 10, so 0xFF becomes 0xBF.
  out.data4[0] = static_cast<std::uint8_t>(out.data4[0] % 64 + 0x80);
  return true;
}

template <>
bool Guid::fromString(Guid& out, const char* text) {
  if (!text) return false;
  unsigned data1, data2, data3, rest[8];
  // All eleven fields must be read before out is touched, so a failure leaves it as it was.
  if (std::sscanf(text, "%8x-%4x-%4x-%2x%2x-%2x%2x%2x%2x%2x%2x", &data1, &data2, &data3, &rest[0], &rest[1], &rest[2],
                  &rest[3], &rest[4], &rest[5], &rest[6], &rest[7]) != 11) {
    return false;
  }
  out.data1 = data1;
  out.data2 = static_cast<std::uint16_t>(data2);
  out.data3 = static_cast<std::uint16_t>(data3);
  for (std::size_t i = 0; i < 8; ++i) out.data4[i] = static_cast<std::uint8_t>(rest[i]);
  return true;
}

template <>
std::string Guid::toString() const {
  char text[37];
  std::snprintf(text, sizeof text, "%08X-%04X-%04X-%02X%02X-%02X%02X%02X%02X%02X%02X", data1, data2, data3, data4[0],
                data4[1], data4[2], data4[3], data4[4], data4[5], data4[6], data4[7]);
  return text;
}

void randomBytes(void* out, std::size_t n) {
  auto* next = static_cast<std::uint8_t*>(out);
  while (n != 0) {
    // May deliver fewer bytes than asked for, or be interrupted by a signal; the loop then asks
    // for the rest.
    const ssize_t got = getrandom(next, n, 0);
    if (got < 0) {
      if (errno == EINTR) continue;
      throw std::system_error(errno, std::generic_category(), "getrandom");
    }
    next += got;
    n -= static_cast<std::size_t>(got);
  }
}

}  // namespace Common
