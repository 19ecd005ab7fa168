/*
 * Mounts a ReFS volume for reading and gives out its directories. The boot sector yields the page
 * count, the checkpoint the root of the object table, and that table the root of every other
 * object looked up by id. Pages fetched through GetCheckedPage are compared with the checksum that
 * their referrer holds, and the hash is kept in the cached block's tail.
 */
#include "fsdrivers/refs/refs_driver.h"

#include "fsdrivers/refs/comparisons.h"
#include "fsdrivers/refs/refs_directory.h"
#include "resizer/framework/checksums.h"
#include "resizer/refs/boot_sector.h"
#include "resizer/refs/checkpoint.h"
#include "resizer/refs/directory_rows.h"

using namespace resizer::Refs;

namespace {

/// Kept behind a cached page, so that it is hashed only once.
struct PageNotes {
  // Read before it is first written, so the tail of a fresh block has to hold zero here.
  std::uint64_t isHashed, checksum;
};

}  // namespace

ReFSDriver::ReFSDriver(const VolumeSource& source) : FileSystemDriverWindows(source) {
  RefuseChanges(ReadOnlyReason::driverOnlyReads);
  // The order matters: the checkpoint needs pageCount_, and ReadVolumeInformation looks its object
  // up through objects_.
  ReadBootSector(source);
  // A page that can't be read is an error: an older checkpoint would show files as they no longer are.
  const auto readPage = [this](std::uint64_t page) {
    std::vector<std::byte> bytes(pageSize);
    ReadDirect(bytes.data(), page * sectorsPerPage(), sectorsPerPage());
    return bytes;
  };
  const PageReference root = Checkpoint(readPage, pageCount_).root(CheckpointPage::ObjectTable);
  objects_ = std::make_unique<TableCursor>(*this, ObjectId::objectTable, root);
  ReadVolumeInformation();
}

// Defined here because the header only declares TableCursor, and unique_ptr needs the whole type
// to delete it.
ReFSDriver::~ReFSDriver() = default;

void ReFSDriver::ReadBootSector(const VolumeSource& source) {
  // Held to the end of the method, since sector may point into this block.
  const BlockRef read = source.bootSector.empty() ? GetBlocks(0, 1) : BlockRef();
  const std::span<const std::byte> sector = read ? read.bytes() : source.bootSector;
  const auto boot = Common::ByteView(sector).at<BootSector>(0);
  if (!boot || !boot->hasSignature()) throw MissingSignature();
  if (!isBootSector(sector) || boot->sectorCount.value() > GetBlockCount()) throw FileCorrupt();
  // Comes before the checks of the layout, which hold for version 1 alone.
  if (boot->version > 1) throw FileNotSupported();  // a sound volume, as every Windows makes them today
  // A block larger than a page would make sectorsPerPage() zero, and the division below would
  // fail.
  if (boot->version != 1 || GetBlockSize() > pageSize ||
      boot->clusterSectors.value() != BootSector::knownClusterSize / GetBlockSize()) {
    throw FileCorrupt();
  }
  pageCount_ = boot->sectorCount.value() / sectorsPerPage();
}

void ReFSDriver::ReadVolumeInformation() {
  TableCursor table(*this, ObjectId::volumeInformation, LookupObject(ObjectId::volumeInformation));
  // A volume may lack a label, which then stays empty, but not the table for upper case.
  if (const auto label = table.Find(QWordComparison(labelKey))) {
    label_ = label->value.wideText(0, label->value.size() / 2);
  }
  const auto upcase = table.Find(QWordComparison(upcaseKey));
  if (!upcase) throw FileCorrupt();
  ReadUpcaseTable(table.Embedded(*upcase));
}

/// It is kept as a file would be, in one run.
void ReFSDriver::ReadUpcaseTable(TableCursor pieces) {
  // One entry for each value of a char16_t, 131072 bytes in all, so that ToUpper can index without
  // a bounds check.
  constexpr std::uint64_t units = 0x10000, pages = units * sizeof(char16_t) / pageSize;
  const std::optional<Row> row = pieces.Next();
  if (!row) throw FileCorrupt();
  const PageRun run = checkedRun(*row, pageCount_);
  if (run.firstInFile.value() != 0 || run.count.value() != pages || run.checksumKind.value() != PageRun::crc64) {
    throw FileCorrupt();
  }
  for (std::uint64_t i = 0; i < pages; ++i) {
    // The checksums follow the run, 8 bytes for each page: that of page 2 lies 16 bytes behind the
    // first.
    const std::uint64_t checksum = row->value.at<u64>(sizeof run + i * sizeof(u64))->value();
    upcase_ += GetCheckedPage(run.firstPage.value() + i, checksum).view().wideText(0, units / pages);
  }
}

std::uint32_t ReFSDriver::GetBlockTailSize() const { return sizeof(PageNotes); }

void ReFSDriver::VerifyBlockChecksum(const BlockRef& page, std::uint64_t checksum) {
  auto notes = Common::ByteView(page.tail()).at<PageNotes>(0).value();
  if (!notes.isHashed) {
    // notes is a copy, so the result has to be written back to the tail.
    notes = {true, HashBytes64(page.bytes())};
    std::memcpy(page.tail().data(), &notes, sizeof notes);
  }
  // Only the hash is kept, not the verdict, so a cached page is still compared with each caller's
  // checksum.
  if (notes.checksum != checksum) throw FileCorrupt();
}

BlockRef ReFSDriver::GetCheckedPage(std::uint64_t page, std::uint64_t checksum) {
  BlockRef block = GetBlocks(page * sectorsPerPage(), sectorsPerPage());
  if (resizer::checksumsCount) VerifyBlockChecksum(block, checksum);
  return block;
}

PageReference ReFSDriver::LookupObject(std::uint64_t id) {
  // Object ids are the second half of the key; the first is 0 here.
  const std::optional<Row> row = objects_->Find(TreeIDComparison(0, id));
  if (!row) throw FileNotFound();
  const auto root = row->value.at<PageReference>(0);
  if (!root) throw FileCorrupt();
  return *root;
}

FileSystemDriver::DirectoryPtr ReFSDriver::OpenDirectoryById(std::uint64_t id) {
  return std::make_shared<ReFSDirectory>(*this, id);
}

Common::WString ReFSDriver::ToUpper(Common::WString name) const {
  // Needs the full table, so nothing may compare names before ReadUpcaseTable is done; the
  // constructor's own searches use numbers.
  for (char16_t& unit : name) unit = upcase_[unit];
  return name;
}

int ReFSDriver::CompareIdentifiers(const the_identifier& first, const the_identifier& second) const {
  return ToUpper(first.name()).compare(ToUpper(second.name()));
}
