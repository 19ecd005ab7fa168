/*
 * Computes the checksum of a page and compares the page with the reference that led to it.
 */
#include "resizer/refs/page.h"

#include <boost/crc.hpp>

#include "common/byte_view.h"
#include "resizer/framework/checksums.h"

namespace resizer::Refs {

std::uint64_t HashBytes64(std::span<const std::byte> bytes) {
  boost::crc_optimal<64, 0xAD93D23594C93659, ~std::uint64_t{0}, ~std::uint64_t{0}, true, true> crc;
  crc.process_bytes(bytes.data(), bytes.size());
  return crc.checksum();
}

bool checkRefsPageReference(std::span<const std::byte, pageSize> page, const PageReference& reference) {
  // The number in the header is compared too, so a sound page from the wrong place fails even with
  // checksumsCount off.
  return Common::ByteView(page).at<PageHeader>(0)->page.value() == reference.page.value() && reference.hasCrc64() &&
         (!checksumsCount || HashBytes64(page) == reference.checksum.value());
}

}  // namespace resizer::Refs
