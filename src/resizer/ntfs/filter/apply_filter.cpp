// Removes the files that a filter leaves out from the volume itself.

#include "resizer/ntfs/filter/index_rebuild.h"
#include "resizer/ntfs/reading/check.h"
#include "resizer/ntfs/records/attribute_image.h"

namespace resizer {

using namespace Ntfs;

class NTFSProcessor::Filtering {
 public:
  /// A trial ends with the error that the run would end with, and writes nothing.
  Filtering(NTFSProcessor& volume, bool isTrial)
      : volume_(volume),
        writer_(isTrial ? volume.writer().forTrial() : volume.writer()),
        table_(writer_.table()),
        filter_(volume.filterRecords_),
        inUse_(volume.CheckMftBitmap()),
        records_(table_.recordCount()),
        directories_(table_.recordCount()),
        clusters_(volume.blockCount_) {}

  void run();

 private:
  void emptyTheLog();
  void visit(FileRecord record);
  void keep(FileRecord& record);

  NTFSProcessor& volume_;
  TableWriter writer_;
  const MasterFileTable& table_;
  const Bitmap& filter_;
  const Bitmap inUse_;  // records
  Bitmap records_;      // those that stay
  Bitmap directories_;  // whose indexes have blocks
  Bitmap clusters_;     // of the records that stay
  std::vector<std::uint64_t> extendIndexes_;
};

void NTFSProcessor::Filtering::run() {
  emptyTheLog();
  table_.forEachRecord(inUse_, [&](std::uint64_t number, ByteSpan image) { visit(table_.Load(number, image)); });
  if (volume_.census_.backupBootInMiddle) clusters_.SetRange(clusters_.size() / 2, clusters_.size() / 2 + 1, true);

  OpenFile table(table_, MftFile), bitmap(table_, BitmapFile);
  writer_.WriteBitmapAttribute(records_, std::byte{0}, table.reader, AttributeType::Bitmap, {}, fail<CorruptMFTBitmap>);
  writer_.WriteBitmapAttribute(clusters_, std::byte{0xFF}, bitmap.reader, AttributeType::Data, {},
                               fail<CorruptBlockBitmap>);
  RebuildIndexes(writer_, std::move(directories_), extendIndexes_, filter_);
}

/// What it tells will no longer be true.
void NTFSProcessor::Filtering::emptyTheLog() {
  OpenFile log(table_, JournalFile);
  StoredRunlist runs;
  LoadRunlist(log.reader, AttributeType::Data, {}, fail<CorruptRunList>, runs);
  writer_.writeValue(runs, emptyLog);
}

void NTFSProcessor::Filtering::visit(FileRecord record) {
  const std::uint64_t file = record.base().record;
  if (!inUse_.test(file)) throw InvalidFileReference();
  if (filter_.test(file)) return keep(record);
  record.release();
  writer_.WriteMftRecord(record);
}

void NTFSProcessor::Filtering::keep(FileRecord& record) {
  const std::uint64_t file = record.base().record;
  records_.SetRange(record.RecordNumber(), record.RecordNumber() + 1, true);
  for (const Attribute& attribute : record.attributes()) {
    if (!attribute.isResident) claimClusters(clusters_, attribute, table_.geometry(), fail<CorruptFileRecord>);
    if (attribute.isUnnamed(AttributeType::FileName) && LinkName(attribute, table_).isOfExtendIndex()) {
      extendIndexes_.push_back(file);
    }
  }
  const Attribute* root = record.FindAttr(AttributeType::IndexRoot, 0, directoryIndex);
  if (!root) return;
  if (hasChildren(CheckIndexRoot(*root, table_.geometry()).entries)) return directories_.SetRange(file, file + 1, true);
  AttributeImage image(*root, table_.geometry());
  if (!PruneIndexRoot(image.value, table_, filter_)) return;
  record.ResizeAttr(*root, image.encode());
  writer_.WriteMftRecord(record);
}

void NTFSProcessor::ApplyFileFilter() {
  if (!filterActive_) return;
  tryFileFilter();
  DisableCancel();
  Filtering(*this, false).run();
}

void NTFSProcessor::tryFileFilter() {
  if (isUnfinished()) throw UnfinishedTransactions();
  Filtering(*this, true).run();
}

}  // namespace resizer
