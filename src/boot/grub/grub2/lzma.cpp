#include "boot/grub/grub2/lzma.h"

#include <lzma/LzmaDec.h>
#include <lzma/LzmaEnc.h>

#include <cstdlib>

#include "boot/grub/grub_messages.h"
#include "texts/grub.h"

namespace kel {
namespace {

/// GRUB's unpacker knows no others: lc 3, lp 0, pb 2, and a dictionary of 64 KiB.
constexpr Byte properties[LZMA_PROPS_SIZE] = {0x5D, 0, 0, 1, 0};

ISzAlloc allocator = {[](void*, std::size_t size) { return std::malloc(size); },
                      [](void*, void* memory) { std::free(memory); }};

Byte* bytesOf(std::string& text) { return reinterpret_cast<Byte*>(text.data()); }
const Byte* bytesOf(std::string_view text) { return reinterpret_cast<const Byte*>(text.data()); }

}  // namespace

Common::Error lzmaDecompress(std::string& destination, std::string_view& source) {
  SizeT made = destination.size(), consumed = source.size();
  ELzmaStatus status{};
  const SRes result = LzmaDecode(bytesOf(destination), &made, bytesOf(source), &consumed, properties, sizeof properties,
                                 LZMA_FINISH_ANY, &status, &allocator);
  if (result != SZ_OK) return makeNumberedError(GrubError::unusable, Text::corePartNotUnpacked, result);
  destination.resize(made);
  source = source.substr(0, consumed);
  return {};
}

Common::Error lzmaCompress(std::string& destination, std::string_view source) {
  CLzmaEncProps settings;
  LzmaEncProps_Init(&settings);
  settings.level = 5;
  settings.dictSize = 64 << 10;
  settings.lc = 3;
  settings.lp = 0;
  settings.pb = 2;
  settings.numThreads = 1;
  Byte unused[LZMA_PROPS_SIZE];
  SizeT made = destination.size(), unusedSize = sizeof unused;
  const SRes result = LzmaEncode(bytesOf(destination), &made, bytesOf(source), source.size(), &settings, unused,
                                 &unusedSize, 0, nullptr, &allocator, &allocator);
  if (result != SZ_OK) return makeNumberedError(GrubError::unusable, Text::corePartNotPacked, result);
  destination.resize(made);
  return {};
}

}  // namespace kel
