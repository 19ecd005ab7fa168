// A disk in memory that takes next to no time to copy and to compare.
#pragma once

#include <array>
#include <cstring>
#include <memory>
#include <vector>

#include "fdisk/simple_disk.h"

// Holds the disk as a table of shared pages. A copy of the disk shares them all, and a page is
// duplicated when one holder writes to it. A null pointer stands for a page that was never written
// and reads as zeros.
class PagedDisk final : public Fdisk::SimpleDisk {
 public:
  static constexpr std::uint64_t diskSectors = 100000, bytesPerSector = 512;

  // 100,000 / 64 gives 1,562 full pages; the one added holds the last 32 sectors.
  PagedDisk() : pages_(diskSectors / pageSectors + 1) {
    sectorSize_ = bytesPerSector;
    lastSector_ = diskSectors - 1;
    geometry_ = Fdisk::AdvancedLocus(63, 254, lastSector_);
  }
  Common::Error io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) override {
    if (operation == IoOp::Invalidate) return {};
    if (first > lastSector_ || count > lastSector_ + 1 - first) return Common::ErrorRecord::createSystemStatus(87);
    // The budget counts requests, not sectors, and a refused write leaves no part of itself
    // behind.
    if (operation == IoOp::Write && writesLeft == 0) {
      wasCut = true;
      return Common::ErrorRecord::createSystemStatus(29);
    }
    if (operation == IoOp::Write) --writesLeft;
    auto* bytes = static_cast<std::byte*>(buffer);
    while (count != 0) {
      std::shared_ptr<Page>& page = pages_[first / pageSectors];
      // A request is split at page borders: 10 sectors from 60 become 4 at the end of page 0 and 6
      // at the start of page 1.
      const std::uint64_t sectors = std::min(count, pageSectors - first % pageSectors);
      const std::size_t place = first % pageSectors * bytesPerSector, size = sectors * bytesPerSector;
      if (operation == IoOp::Read) {
        page ? std::memcpy(bytes, page->data() + place, size) : std::memset(bytes, 0, size);
      } else {
        if (!page) page = std::make_shared<Page>();
        // Another disk still holds this page, so it gets replaced by a private copy before the
        // write; otherwise the bytes would change there too.
        if (page.use_count() != 1) page = std::make_shared<Page>(*page);
        std::memcpy(page->data() + place, bytes, size);
      }
      first += sectors;
      count -= sectors;
      bytes += size;
    }
    return {};
  }
  // The pointer is good up to the end of its page, not beyond: from sector 60 on, 4 sectors can be
  // read.
  const std::byte* at(std::uint64_t sector) const {
    static const Page nothing{};
    const std::shared_ptr<Page>& page = pages_[sector / pageSectors];
    return (page ? *page : nothing).data() + sector % pageSectors * bytesPerSector;
  }
  bool operator==(const PagedDisk& other) const {
    // Shared pages are equal by their pointers, so bytes are compared just where the disks have
    // parted.
    return std::ranges::equal(pages_, other.pages_, [](const auto& one, const auto& two) {
      return one == two || (one && two && *one == *two);
    });
  }

  // Of all disks together: the power goes after so many.
  static inline std::uint64_t writesLeft = ~std::uint64_t{0};
  // Set by the first refused write and not reset here, so a test clears it before the next run.
  static inline bool wasCut = false;

 private:
  static constexpr std::uint64_t pageSectors = 64;
  using Page = std::array<std::byte, pageSectors * bytesPerSector>;
  std::vector<std::shared_ptr<Page>> pages_;
};
