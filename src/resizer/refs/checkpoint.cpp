/*
 * Finds the newest sound checkpoint of a volume and hands out the tree roots that it lists. The
 * way goes from the superblock, or its copy on the next page, to the numbers of the checkpoints,
 * and from there to the one with the highest sequence. Pages on this way have no parent to vouch
 * for them, so each is checked against the reference to itself that it holds.
 */
#include "resizer/refs/checkpoint.h"

#include <exception>

#include "common/byte_view.h"
#include "resizer/errors.h"

namespace resizer::Refs {

namespace {

/// Nothing when the page isn't what its own reference says.
template <class Page>
std::optional<std::vector<std::byte>> readOwnedPage(const Checkpoint::ReadPage& read, std::uint64_t number) {
  std::vector<std::byte> page = read(number);
  const Common::ByteView view(page);
  const OwnReference own = view.at<Page>(0)->own;
  const auto reference = view.at<PageReference>(own.place.value());
  if (!reference || own.place.value() < sizeof(Page) || own.size.value() != sizeof *reference ||
      reference->page.value() != number) {
    return std::nullopt;
  }
  std::vector<std::byte> covered = page;
  // Zeros go into a copy, since the caller needs the page with its reference.
  std::fill_n(covered.begin() + own.place.value(), sizeof *reference, std::byte{0});
  if (!checkRefsPageReference(std::span<const std::byte, pageSize>(covered), *reference)) return std::nullopt;
  return page;
}

std::vector<std::uint64_t> listCheckpoints(const Checkpoint::ReadPage& read, std::uint64_t superblockPage) {
  std::optional<std::vector<std::byte>> page;
  std::exception_ptr unreadable;
  try {
    page = readOwnedPage<SuperblockPage>(read, superblockPage);
  } catch (const Common::Error&) {
    unreadable = std::current_exception();  // its copy says the same
  }
  if (!page) page = readOwnedPage<SuperblockPage>(read, superblockPage + 1);
  // A read error of the first superblock is reported only when the copy is damaged too; an
  // unreadable copy throws its own.
  if (!page && unreadable) std::rethrow_exception(unreadable);
  if (!page) throw CorruptNode();
  const Common::ByteView view(*page);
  const auto super = *view.at<SuperblockPage>(0);
  const std::uint64_t list = super.checkpointsPlace.value(), count = super.checkpointCount.value();
  // The test of list comes first, so pageSize - list can't wrap. A list at 160 has room for (16384
  // - 160) / 8 = 2028 numbers.
  if (list < sizeof super || list > pageSize || count < 2 || count > (pageSize - list) / sizeof(u64)) {
    throw CorruptNode();
  }
  std::vector<std::uint64_t> pages;
  for (std::uint64_t i = 0; i < count; ++i) {
    pages.push_back(view.at<u64>(list + i * sizeof(u64))->value());
    if (pages.back() == 0 || pages.back() >= superblockPage) throw CorruptNode();
  }
  return pages;
}

}  // namespace

Checkpoint::Checkpoint(const ReadPage& read, std::uint64_t pageCount)
    : places_(listCheckpoints(read, pageCount - reservedPages)), pageCount_(pageCount) {
  const auto headerOf = [](const std::vector<std::byte>& page) {
    return *Common::ByteView(page).at<CheckpointPage>(0);
  };
  for (const std::uint64_t number : places_) {
    auto page = readOwnedPage<CheckpointPage>(read, number);
    // A damaged checkpoint is passed over, while an unreadable one ends the constructor with the
    // error of read. Of equal sequences the later in the list wins.
    if (page && (page_.empty() || headerOf(*page).sequence.value() >= headerOf(page_).sequence.value())) {
      page_ = std::move(*page);
    }
  }
  if (page_.empty() || headerOf(page_).rootCount.value() != CheckpointPage::RootCount) throw CorruptNode();
}

PageReference Checkpoint::root(std::size_t index) const {
  const Common::ByteView view(page_);
  // The index must be below RootCount. Index 2 is read at 92 + 2 * 4 = 100.
  const std::uint32_t place = view.at<u32>(offsetof(CheckpointPage, firstRootPlace) + index * sizeof(u32))->value();
  const auto reference = view.at<PageReference>(place);
  if (place < sizeof(CheckpointPage) || !reference || !reference->isValid(pageCount_)) throw CorruptNode();
  return *reference;
}

}  // namespace resizer::Refs
