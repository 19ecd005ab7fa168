/*
 * Checks a volume by walking once through its file records and comparing what they claim with the
 * volume's own bitmaps. Each record that the MFT bitmap marks is loaded; a base record has its
 * names, indexes and attribute list examined as a whole file, and every record claims the clusters
 * of the pieces it holds itself. The claims are compared with the cluster bitmap only after the
 * last record. Results go straight into the volume's counters, census and maps, so the table and
 * both bitmaps must be loaded beforehand, and a contradiction ends the check with an exception.
 */
#include "resizer/ntfs/reading/check.h"

#include "resizer/ntfs/filter/index_rebuild.h"
#include "resizer/ntfs/records/attribute_image.h"

namespace resizer {

using namespace Ntfs;

LinkName::LinkName(const Attribute& attribute, const MasterFileTable& table) {
  const auto fields = attribute.content.at<FileName>(0);
  if (!attribute.isResident || !fields) throw CorruptFileRecord();
  parent = FileReference(fields->parent.value());
  nameSpace = fields->nameSpace;
  name = attribute.content.wideText(sizeof *fields, fields->nameLength);
  if (name.size() != fields->nameLength) throw CorruptFileRecord();
  if (parent.record >= table.recordCount()) throw InvalidFileReference();
}

// A DOS name is only an alias, so it doesn't count. A file with a Win32 and a DOS name in the root
// folder and a further link in a user's folder has two counted names, thus one extra.
bool LinkName::isCounted() const {
  return nameSpace != FileName::Dos && (parent.record == RootDirectory || parent.record >= firstUserFile);
}

bool LinkName::isOfExtendIndex() const {
  return parent.record == ExtendDirectory && (AttrNameEquals(name, u"$ObjId") || AttrNameEquals(name, u"$Reparse"));
}

NTFSProcessor::Check::Check(NTFSProcessor& volume)
    : volume_(volume),
      table_(*volume.table_),
      census_(volume.census_),
      maps_(volume.maps_),
      indexes_(volume, table_.geometry(), census_.metadataScaleCounters),
      claimed_(volume.blockCount_),
      rebuilt_(firstUserFile) {
  // Starts all counts afresh except the boot area, which nothing in this class measures.
  census_ = {.mftRecordCount = table_.recordCount(), .bootClusters = census_.bootClusters};
  volume_.fileCount_ = volume_.directoryCount_ = volume_.dataBytes_ = volume_.indexEstimate_ = 0;
  volume_.processorFlags_ = 0;
  volume_.extendIndexes_.clear();
  maps_.structureClusters.Resize(volume.blockCount_);
}

void NTFSProcessor::Check::run() {
  Bitmap all(table_.recordCount());
  all.SetRange(0, all.size(), true);
  table_.forEachRecord(all, [&](std::uint64_t number, ByteSpan image) {
    if (maps_.mftBitmap.test(number)) return checkRecord(table_.Load(number, image));
    if (isRecordInUse(Common::ByteView(image))) throw CorruptMFTBitmap();
    // Records that the filter leaves out aren't counted here, as their bits are cleared only after
    // the test above.
    ++census_.freeMftRecords;
  });
  compareWithBitmap();
  indexes_.FlushDeferredIndexBlocks();
}

void NTFSProcessor::Check::checkRecord(const FileRecord& record) {
  const std::uint64_t number = record.RecordNumber(), file = record.base().record;
  // Goes by the base record, so a file's extension records are left out together with it.
  // Returning here also keeps their clusters unclaimed.
  if (volume_.filterActive_ && !volume_.filterRecords_.test(file)) {
    return maps_.mftBitmap.SetRange(number, number + 1, false);
  }
  if (record.IsBaseRecord()) {
    checkFile(record);
  } else if (!maps_.mftBitmap.test(file)) {
    throw InvalidFileReference();
  }
  if (!NeedsVisit(record)) maps_.recordsToRemap.SetRange(number, number + 1, false);
  for (const Attribute& attribute : record.attributes()) {
    if (!attribute.isResident) claim(file, attribute);
  }
}

void NTFSProcessor::Check::checkFile(const FileRecord& record) {
  AttributeListReader file(table_, record);
  for (const ListedAttribute& entry : file.entries()) file.LoadListEntryAttr(entry);
  census_.metadataScaleCounters.back() += file.splitListSectors();
  const std::uint64_t names = countNames(file);
  const bool isUserFile = record.RecordNumber() >= firstUserFile;
  if (record.isDirectory()) {
    volume_.directoryCount_ += isUserFile || record.RecordNumber() == RootDirectory;
  } else if (isUserFile && names) {
    ++volume_.fileCount_;
    census_.extraLinkNames += names - 1;
    file.EnumAttrs(AttributeType::Data, [&](const Attribute& data) { volume_.dataBytes_ += data.valueSize; });
  }
  checkIndexes(file);
  // Has to follow countNames, which may just have added this file to extendIndexes_.
  if (volume_.filterActive_) volume_.indexEstimate_ += AccumulateIndexEstimates(file, volume_.extendIndexes_);
}

/// Two of one name would share their blocks, and a copy would change those twice.
void NTFSProcessor::Check::checkIndexes(AttributeListReader& file) {
  std::vector<std::u16string> names;
  file.EnumAttrs(AttributeType::IndexRoot, [&](const Attribute& root) {
    const auto isSame = [&](const std::u16string& name) { return AttrNameEquals(name, root.name); };
    if (std::ranges::any_of(names, isSame)) throw CorruptIndex();
    names.push_back(root.name);
    indexes_.CheckIndexTree(file, root);
  });
}

std::uint64_t NTFSProcessor::Check::countNames(AttributeListReader& file) {
  std::uint64_t count = 0;
  file.EnumAttrs(AttributeType::FileName, [&](const Attribute& attribute) {
    const LinkName name(attribute, table_);
    count += name.isCounted();
    if (name.isOfExtendIndex()) volume_.extendIndexes_.push_back(file.base().RecordNumber());
  });
  return count;
}

void NTFSProcessor::Check::claim(std::uint64_t file, const Attribute& piece) {
  const Geometry& geometry = table_.geometry();
  // An attribute can be split into several pieces; what concerns it as a whole is tested once, at
  // the piece that begins with cluster 0.
  if (piece.firstCluster == 0) {
    if (GetCompressionUnit(piece, geometry) == 0) volume_.processorFlags_ |= UnsupportedCompression;
    if (isRebuiltValue(file, piece.type, piece.name)) {
      if (rebuilt_.test(file)) throw CorruptFileRecord();
      rebuilt_.SetRange(file, file + 1, true);
    }
  }
  const CountingRunlist runs = claimClusters(claimed_, piece, geometry, fail<CorruptRunList>);
  for (std::size_t k = 0; k < census_.reqBlocks.size(); ++k) census_.reqBlocks[k] += runs.ReqBlocks()[k];
  census_.savedClusters += runs.savedClusters();
  // Leaves out just the data of users' files; their indexes and the data of the volume's own files
  // count as structure.
  if (piece.type != AttributeType::Data || file < firstUserFile) {
    claimClusters(maps_.structureClusters, piece, geometry, fail<CorruptRunList>);
  }
}

void NTFSProcessor::Check::compareWithBitmap() {
  // From here on usedClusters holds the claims instead of the volume's bitmap. As claimed_ is
  // moved away, a Check serves for one run.
  const Bitmap marked = std::exchange(maps_.usedClusters, std::move(claimed_));
  const Bitmap& claimed = maps_.usedClusters;
  // Claimed bits 0101 within marked bits 0111 leave nothing; a claimed 1000 would be left over, a
  // cluster in use that the volume calls free.
  const auto isWithin = [](std::byte some, std::byte all) { return (some & ~all) == std::byte{0}; };
  if (!std::ranges::equal(claimed.bytes(), marked.bytes(), isWithin)) throw CorruptBlockBitmap();
  // Clusters of files left out are marked but unclaimed, so the differences below would mean
  // nothing.
  if (volume_.filterActive_) return;
  const std::uint64_t middle = marked.size() / 2;
  census_.backupBootInMiddle = marked.test(middle) && !claimed.test(middle);
  // The claims lie within the marks, so this can't wrap. With a boot copy in the middle, 1000
  // marked and 999 claimed are in order, while 998 claimed set the flag.
  if (marked.CountSet() - claimed.CountSet() > census_.backupBootInMiddle) volume_.processorFlags_ |= UnclaimedClusters;
}

}  // namespace resizer
