/*
 * Lays out the system files of an empty volume and encodes their records and the root directory.
 * Each place follows from the end of the one before: boot area, table bitmap, table, upcase table,
 * attribute definitions, root index block, mirror, log and volume bitmap. BuildSystemRecord turns
 * a record number into attributes and takes sizes and runs from the methods that define this
 * layout, so records and places agree. The root's record and rootIndexBlock belong together, as
 * the first points to the second. Numbers without a name go to buildSpareRecord.
 */
#include "resizer/ntfs/writing/system_files.h"

#include <ctime>

#include "resizer/framework/upcase_table.h"
#include "resizer/ntfs/writing/node_builder.h"

namespace resizer::Ntfs {

namespace {

// The index is the record number, and the length of the list decides which numbers are treated as
// named files.
constexpr std::u16string_view names[] = {u"$MFT",    u"$MFTMirr", u"$LogFile", u"$Volume", u"$AttrDef", u".",
                                         u"$Bitmap", u"$Boot",    u"$BadClus", u"$Quota",  u"$UpCase"};
constexpr std::uint32_t hiddenSystemFile = 0x6;

Timestamps CurrentNtfsTime() {
  const u64 now(toTicks(1000 * static_cast<std::uint64_t>(std::time(nullptr))));
  return {now, now, now, now};
}

std::uint32_t attributesOf(std::uint64_t file) {
  return hiddenSystemFile | (file == RootDirectory ? FileFlag::directory : 0);
}

FileReference referenceOf(std::uint64_t file) {
  // The sequence number equals the record number, so 5 gives 5; record 0 gets 1, because 0 stands
  // for no sequence number.
  return {file, std::max<std::uint16_t>(static_cast<std::uint16_t>(file), 1)};
}

// Who may do what.

Bytes sid(std::uint8_t authority, std::initializer_list<std::uint32_t> parts) {
  // Revision, count of parts, then an authority of six bytes with the highest first, so a small
  // one sits in the last byte.
  const std::array<std::uint8_t, 8> header{1, static_cast<std::uint8_t>(parts.size()), 0, 0, 0, 0, 0, authority};
  Bytes bytes = joined({bytesOf(header)});
  for (const std::uint32_t part : parts) append(bytes, bytesOf(u32(part)));
  return bytes;
}

struct AllowingEntry {
  std::uint8_t type, inheritance;
  u16 size;
  u32 rights;
};
struct AccessList {
  u16 revision, size;
  u32 count;
};
struct Descriptor {
  u16 revision, control;
  // Offsets count from the descriptor's start; 0 means that the part is absent.
  u32 owner, group, auditList, accessList;
};

// The root lets everyone do everything and hands that down to new files and folders. Other files
// admit the system and the administrators, who may write only to those picked out below.
Bytes descriptorOf(std::uint64_t file) {
  constexpr std::uint32_t reading = 0x00120089, readingAndWriting = 0x0012019F, everything = 0x001F01FF;
  constexpr std::uint8_t toFilesAndFolders = 0x03;
  constexpr std::uint16_t selfRelativeWithAccessList = 0x8004;
  const Bytes everyone = sid(1, {0}), localSystem = sid(5, {18}), administrators = sid(5, {32, 544});
  const bool isRoot = file == RootDirectory;
  const bool isWritable = file == VolumeFile || file == SecurityFile || file >= ExtendDirectory;
  const auto allowed = isRoot ? std::vector<Bytes>{everyone} : std::vector<Bytes>{localSystem, administrators};

  Bytes entries;
  for (const Bytes& who : allowed) {
    const AllowingEntry entry{0, isRoot ? toFilesAndFolders : std::uint8_t{0},
                              u16(static_cast<std::uint16_t>(sizeof(AllowingEntry) + who.size())),
                              u32(isRoot       ? everything
                                  : isWritable ? readingAndWriting
                                               : reading)};
    append(entries, joined({bytesOf(entry), who}));
  }
  const AccessList list{u16(2), u16(static_cast<std::uint16_t>(sizeof(AccessList) + entries.size())),
                        u32(static_cast<std::uint32_t>(allowed.size()))};
  // Owner and group follow the list in that order. With two entries the list has 8 + 20 + 24 = 52
  // bytes, so the owner is at 20 + 52 = 72 and the group, 16 bytes on, at 88.
  const std::uint32_t owner = sizeof(Descriptor) + list.size.value();
  const Descriptor header{u16(1),     u16(selfRelativeWithAccessList),
                          u32(owner), u32(owner + static_cast<std::uint32_t>(administrators.size())),
                          u32(0),     u32(sizeof(Descriptor))};
  return joined({bytesOf(header), bytesOf(list), entries, administrators, administrators});
}

// Records.

void add(FileRecord& record, AttributeImage attribute) {
  attribute.id = record.header().nextAttribute.value();
  attribute.isIndexed = attribute.type == AttributeType::FileName;
  record.append(attribute.encode());
}

void addStandardInformation(FileRecord& record, const Timestamps& times) {
  // This attribute has the lowest type, and a record keeps its attributes in order of type, so it
  // has to be the first.
  if (!record.attributes().empty()) throw internalError("record not initialized");
  StandardInformation information{};
  information.times = times;
  information.attributes = attributesOf(record.RecordNumber());
  add(record, {AttributeType::StandardInformation, {}, joined({bytesOf(information).first(information.oldSize)})});
}

}  // namespace

void buildSpareRecord(FileRecord& record) {
  addStandardInformation(record, CurrentNtfsTime());
  record.header().linkCount = 0;
  record.header().flags = record.RecordNumber() < firstUserFile ? RecordHeader::InUse : 0;
  if (record.RecordNumber() >= firstUserFile) return;
  add(record, {AttributeType::SecurityDescriptor, {}, descriptorOf(record.RecordNumber())});
  add(record, {AttributeType::Data, {}, {}});
}

Bytes attributeDefinitions() {
  constexpr std::uint32_t indexed = 0x02, resident = AttributeDefinition::residentOnly, logged = 0x80;
  constexpr std::uint64_t any = ~std::uint64_t{0};
  // The names are those of version 1.2. Some differ from the enumerators, as later versions gave
  // the same type numbers a new meaning: $VOLUME_VERSION became the object id, $SYMBOLIC_LINK the
  // reparse point.
  constexpr struct {
    std::u16string_view name;
    AttributeType type;
    std::uint32_t flags;
    std::uint64_t minimum, maximum;
  } rows[] = {{u"$STANDARD_INFORMATION", AttributeType::StandardInformation, resident, 48, 48},
              {u"$ATTRIBUTE_LIST", AttributeType::AttributeList, logged, 0, any},
              {u"$FILE_NAME", AttributeType::FileName, resident | indexed, 68, 578},
              {u"$VOLUME_VERSION", AttributeType::ObjectId, resident, 8, 8},
              {u"$SECURITY_DESCRIPTOR", AttributeType::SecurityDescriptor, logged, 0, any},
              {u"$VOLUME_NAME", AttributeType::VolumeName, resident, 2, 256},
              {u"$VOLUME_INFORMATION", AttributeType::VolumeInformation, resident, 12, 12},
              {u"$DATA", AttributeType::Data, 0, 0, any},
              {u"$INDEX_ROOT", AttributeType::IndexRoot, resident, 0, any},
              {u"$INDEX_ALLOCATION", AttributeType::IndexAllocation, logged, 0, any},
              {u"$BITMAP", AttributeType::Bitmap, logged, 0, any},
              {u"$SYMBOLIC_LINK", AttributeType::ReparsePoint, logged, 0, any},
              {u"$EA_INFORMATION", AttributeType::EaInformation, resident, 8, 8},
              {u"$EA", AttributeType::Ea, 0, 0, 65536}};
  Bytes bytes;
  for (const auto& row : rows) {
    AttributeDefinition definition{};
    std::copy(row.name.begin(), row.name.end(), definition.name.begin());
    definition.type = static_cast<std::uint32_t>(row.type);
    definition.flags = row.flags;
    definition.minimumSize = row.minimum;
    definition.maximumSize = row.maximum;
    append(bytes, bytesOf(definition));
  }
  // Only the rows come back. SystemFileDataSize counts 36000 bytes for the file, so what lies
  // behind them is up to the caller.
  return bytes;
}

// The time is taken once, so that named records and index entries built from one object carry the
// same. The log may have 0 clusters where only places in front of it are asked for, as in
// ComputeFormatLayout.
SystemFiles::SystemFiles(const Geometry& geometry, std::uint64_t recordCount, std::uint64_t mirroredRecords,
                         std::uint64_t logClusters)
    : geometry_(geometry),
      recordCount_(recordCount),
      mirroredRecords_(mirroredRecords),
      logClusters_(logClusters),
      times_(CurrentNtfsTime()) {}

std::uint64_t SystemFiles::SystemFileDataSize(std::uint64_t file) const {
  constexpr std::uint64_t bootAreaSize = 8192, definitionsSize = 36000;
  switch (file) {
    case MftFile:
      return recordCount_ * geometry_.recordSize;
    case MirrorFile:
      return mirroredRecords_ * geometry_.recordSize;
    case JournalFile:
      return logClusters_ * geometry_.clusterSize();
    case AttrDefFile:
      return definitionsSize;
    case BitmapFile:
      return bitmapValueSize(geometry_.clusterCount);
    case BootFile:
      // 8192 bytes fill two clusters of 4096, but with clusters of 65536 the file becomes 65536
      // long.
      return roundUp(bootAreaSize, geometry_.clusterSize());
    case UpcaseFile:
      return upcaseTableSize * sizeof(char16_t);
    default:
      return 0;
  }
}

static std::uint64_t endOf(const Run& run) { return run.cluster + run.length; }

// Works backwards from a file to what lies in front of it, until the boot area at 0. With
// 4096-byte clusters and 64 records of 1024 bytes, the boot area takes clusters 0 and 1, the
// table's bitmap cluster 2, and the table clusters 3 to 18, so the upcase table begins at 19.
// Numbers not listed have no data clusters and throw.
std::uint64_t SystemFiles::FileFirstBlock(std::uint64_t file) const {
  switch (file) {
    case BootFile:
      return 0;
    case MftFile:
      return endOf(mftBitmap());
    case UpcaseFile:
      return endOf(data(MftFile));
    case AttrDefFile:
      return endOf(data(UpcaseFile));
    case MirrorFile:
      return endOf(rootIndex());
    case JournalFile:
      return endOf(data(MirrorFile));
    case BitmapFile:
      return endOf(data(JournalFile));
    default:
      throw internalError("invalid FILE record number in FileFirstBlock");
  }
}

Run SystemFiles::mftBitmap() const { return {endOf(data(BootFile)), geometry_.clustersForBits(recordCount_)}; }
Run SystemFiles::rootIndex() const {
  return {endOf(data(AttrDefFile)), geometry_.clustersFor(geometry_.indexBlockSize)};
}

// Serves both as the file's name attribute and as its key in the root index, so the two hold the
// same bytes.
Bytes SystemFiles::GetFileNameStream(std::uint64_t file) const {
  if (file >= std::size(names)) throw internalError("invalid FILE record number in GetFileNameStream");
  FileName fields{};
  fields.parent = referenceOf(RootDirectory).value();
  fields.times = times_;
  fields.allocatedSize = roundUp(SystemFileDataSize(file), geometry_.clusterSize());
  fields.dataSize = SystemFileDataSize(file);
  fields.attributes = attributesOf(file);
  fields.nameLength = static_cast<std::uint8_t>(names[file].size());
  fields.nameSpace = FileName::Win32AndDos;
  return joined({bytesOf(fields), bytesOfText(names[file])});
}

// Attributes are added in ascending order of type, which the format demands: name, descriptor,
// volume name and information, then data or index.
void SystemFiles::BuildSystemRecord(FileRecord& record, std::u16string_view label, bool isDirty) const {
  const std::uint64_t file = record.RecordNumber();
  if (file >= std::size(names)) return buildSpareRecord(record);
  addStandardInformation(record, times_);
  record.header().linkCount = 1;
  add(record, {AttributeType::FileName, {}, GetFileNameStream(file)});
  add(record, {AttributeType::SecurityDescriptor, {}, descriptorOf(file)});
  if (file == VolumeFile) {
    const VolumeInformation information{u64(0), 1, 2, u16(isDirty ? VolumeInformation::dirty : 0)};
    add(record, {AttributeType::VolumeName, {}, joined({bytesOfText(storedLabel(label))})});
    add(record, {AttributeType::VolumeInformation, {}, joined({bytesOf(information)})});
  }
  file == RootDirectory ? addRootIndex(record) : addData(record);
}

void SystemFiles::AddNonResidentAttribute(FileRecord& record, AttributeType type, std::u16string_view name,
                                          const Run& run, std::uint64_t size) const {
  add(record, {type, name, {run}, size, geometry_});
}

void SystemFiles::addData(FileRecord& record) const {
  const std::uint64_t file = record.RecordNumber(), size = SystemFileDataSize(file), clusters = geometry_.clusterCount;
  // The size is tested first because data throws for files without clusters, such as $Volume.
  size ? AddNonResidentAttribute(record, AttributeType::Data, {}, data(file), size)
       : add(record, {AttributeType::Data, {}, {}});
  if (file == BadClusterFile) {
    // A hole over the whole volume: no cluster is marked bad.
    AddNonResidentAttribute(record, AttributeType::Data, u"$Bad", {Run::hole, clusters},
                            clusters * geometry_.clusterSize());
  } else if (file == MftFile) {
    AddNonResidentAttribute(record, AttributeType::Bitmap, {}, mftBitmap(), bitmapValueSize(recordCount_));
  }
}

void SystemFiles::addRootIndex(FileRecord& record) const {
  IndexRoot root{};
  root.attributeType = static_cast<std::uint32_t>(AttributeType::FileName);
  root.collation = static_cast<std::uint32_t>(Collation::FileName);
  root.blockSize = static_cast<std::uint32_t>(geometry_.indexBlockSize);
  root.blockUnits = static_cast<std::uint8_t>(ClustersPerIndexBlock(geometry_.clusterSize(), root.blockSize.value()));
  NodeBuilder node;
  // The root holds nothing but the end entry, whose child is VCN 0, the block from rootIndexBlock.
  // Here 0 is a place, not the lack of one.
  node.end(0);
  add(record, {AttributeType::IndexRoot, directoryIndex, node.asRoot(root)});
  AddNonResidentAttribute(record, AttributeType::IndexAllocation, directoryIndex, rootIndex(),
                          geometry_.indexBlockSize);
  // Bit 0 says that the single index block is in use.
  add(record, {AttributeType::Bitmap, directoryIndex, joined({bytesOf(u64(1))})});
  record.header().flags = RecordHeader::InUse | RecordHeader::Directory;
}

// Lookups rely on the order of the entries: '$' sorts in front of '.', so the root itself comes
// last, and $MFT precedes the longer $MFTMirr.
Bytes SystemFiles::rootIndexBlock() const {
  NodeBuilder node;
  // As their names are sorted.
  for (const std::uint64_t file : {AttrDefFile, BadClusterFile, BitmapFile, BootFile, JournalFile, MftFile, MirrorFile,
                                   SecurityFile, UpcaseFile, VolumeFile, RootDirectory}) {
    const Bytes key = GetFileNameStream(file);
    EntryHeader header{};
    header.file = referenceOf(file).value();
    header.keySize = static_cast<std::uint16_t>(key.size());
    node.add(joined({bytesOf(header), key}), noBlock);
  }
  node.end(noBlock);
  // The VCN must match the child that addRootIndex gives its end entry.
  return node.asBlock(0, geometry_.indexBlockSize);
}

}  // namespace resizer::Ntfs
