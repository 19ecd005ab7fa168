#include "fsdrivers/ntfs/file_object.h"

#include "fsdrivers/ntfs/attributes/efs_data.h"
#include "fsdrivers/ntfs/backup/backup_objects.h"
#include "fsdrivers/ntfs/backup/restore_objects.h"
#include "fsdrivers/ntfs/ntfs_directory.h"
#include "fsdrivers/ntfs/ntfs_driver.h"
#include "fsdrivers/ntfs/reparse_point.h"

namespace ntfs {

namespace {

using disk::StandardInformation;

/// Read-only, hidden, system, archive, temporary, offline, not to be indexed.
constexpr std::uint32_t userAttributes = 0x3127;

/// Owned by the administrators; they and the system may do everything.
constexpr std::array<std::uint8_t, 100> defaultDescriptor{
    1, 0, 0x04, 0x80, 20,   0, 0,    0, 36, 0, 0, 0, 0,    0, 0, 0, 48, 0, 0, 0,                  // where its parts lie
    1, 2, 0,    0,    0,    0, 0,    5, 32, 0, 0, 0, 0x20, 2, 0, 0,                               // owner: S-1-5-32-544
    1, 1, 0,    0,    0,    0, 0,    5, 18, 0, 0, 0,                                              // group: S-1-5-18
    2, 0, 52,   0,    2,    0, 0,    0,                                                           // two rules
    0, 0, 20,   0,    0xFF, 1, 0x1F, 0, 1,  1, 0, 0, 0,    0, 0, 5, 18, 0, 0, 0,                  // all for the group
    0, 0, 24,   0,    0xFF, 1, 0x1F, 0, 1,  2, 0, 0, 0,    0, 0, 5, 32, 0, 0, 0, 0x20, 2, 0, 0};  // all for the owner

/// For the standard information and for a name.
template <class Fields>
void apply(Fields& fields, const MetadataUpdate& update) {
  if (update.creation) fields.times.creation = *update.creation;
  if (update.modification) fields.times.recordChange = fields.times.modification = *update.modification;
  if (update.access) fields.times.access = *update.access;
  fields.attributes = (fields.attributes.value() & ~update.attributeMask) | (update.attributes & update.attributeMask);
}

FileName updated(FileName fields, const MetadataUpdate& update) {
  apply(fields, update);
  if (update.dataSize) fields.dataSize = *update.dataSize;
  if (update.allocatedSize) fields.allocatedSize = *update.allocatedSize;
  if (update.reparseTag) fields.reparseTag = *update.reparseTag;
  return fields;
}

void writeIfChanged(Attribute& attribute, ByteSpan bytes) {
  Bytes before(bytes.size());
  attribute.ReadExactly(0, before);
  if (!std::ranges::equal(before, bytes)) attribute.WriteExactly(0, bytes);
}

/// What is made in a damaged folder gets the default descriptor.
std::uint32_t inheritedSecurityId(const NTFSDirectory& parent) {
  try {
    return parent.GetSecurityId();
  } catch (const Common::Error&) {
    return 0;
  }
}

FileRecordRef createFile(NTFSDirectory& parent, const Common::WString& name, bool isDirectory) {
  NTFSDriver& driver = parent.driver();
  checkNewName(name);
  const u64 now(ticksNow());
  StandardInformation information{};
  information.times = {now, now, now, now};
  information.attributes = isDirectory ? FileFlag::directory : 0;
  information.securityId = inheritedSecurityId(parent);
  FileName fields{};
  fields.parent = parent.GetFileReference().value();
  fields.times = information.times;
  fields.attributes = information.attributes;
  const Bytes key = makeFileName(fields, name);
  if (parent.index().Find(key)) throw FileExists();

  FileRecordRef record = driver.records().Create();
  try {
    record->Change([&] {
      const std::size_t size = driver.HasSystemIndexes() ? sizeof information : StandardInformation::oldSize;
      record->CreateAttribute(AttributeType::StandardInformation)->Assign(bytesOf(information).first(size));
      record->AddFileName(key);
      isDirectory ? Index::ResetRoot(*record, fileNameIndex) : void(record->CreateAttribute(AttributeType::Data));
    });
    parent.AddEntry(record->GetFileReference(), key);
  } catch (const Common::Error&) {
    record->Delete();
    throw;
  }
  return record;
}

}  // namespace

void checkNewName(Common::WStringView name) {
  if (name.empty() || name == u"." || name == u".." || name.find_first_of({u"/\0", 2}) != name.npos)
    throw FileBadName();
}

NTFSFileObject::NTFSFileObject(NTFSDirectory& parent, const Common::WString& name, bool isDirectory)
    : record_(createFile(parent, name, isDirectory)) {}

StandardInformation NTFSFileObject::GetStandardInformation() const {
  const AttributeRef attribute = record_->GetAttribute(AttributeType::StandardInformation);
  StandardInformation information{};
  const std::size_t size =
      attribute->GetSize() < sizeof information ? StandardInformation::oldSize : sizeof information;
  attribute->ReadExactly(0, std::as_writable_bytes(std::span(&information, 1)).first(size));
  return information;
}

AttributeRef NTFSFileObject::FindEfsStream() const {
  return record_->FindAttribute(AttributeType::LoggedUtilityStream, efsStreamName);
}

// ---- Times, attribute bits and sizes

MetadataUpdate NTFSFileObject::allowedOf(MetadataUpdate update) const {
  if (!timesEnabled_) update.creation = update.modification = update.access = std::nullopt;
  return update;
}

void NTFSFileObject::SetStandardInformation(const MetadataUpdate& update) {
  StandardInformation information = GetStandardInformation();
  apply(information, allowedOf(update));
  writeIfChanged(*record_->GetAttribute(AttributeType::StandardInformation),
                 bytesOf(information).first(StandardInformation::oldSize));
}

void NTFSFileObject::UpdateFileName(Attribute& name, const MetadataUpdate& update) {
  Bytes value = name.ReadAll(driver().geometry().recordSize);
  store(value, 0, updated(load<FileName>(value), allowedOf(update)));
  writeIfChanged(name, value);

  const FileReference parent(load<FileName>(value).parent.value());
  NTFSDirectory directory(driver().GetFileRecord(parent), parent.value());
  const std::optional<IndexEntry> entry = directory.index().Find(value);
  if (!entry || entry->file() != GetFileReference()) return;
  // Windows keeps only the entry up to date, so that may know more than the name does.
  Bytes key = joined({entry->key()});
  store(key, 0, updated(entry->fileName(), allowedOf(update)));
  if (!std::ranges::equal(key, entry->key())) directory.UpdateEntry(GetFileReference(), key);
}

void NTFSFileObject::UpdateAllFileNames(const MetadataUpdate& update) {
  for (const AttributeRef& name : record_->FindAttributes(AttributeType::FileName)) {
    const Common::Error error = NewHandlerGuard::run([&] { UpdateFileName(*name, update); });
    // The file itself has changed. Its name in a damaged folder must not keep the others from following.
    if (error.failed() && error.code() != Common::ErrorCode::fileCorrupt) throw error;
  }
}

void NTFSFileObject::Update(const MetadataUpdate& update) {
  SetStandardInformation(update);
  UpdateAllFileNames(update);
}

void NTFSFileObject::SetFileAttributes(std::uint32_t bits) {
  const std::uint64_t now = ticksNow();
  Update({.modification = now, .access = now, .attributes = bits, .attributeMask = userAttributes});
}

void NTFSFileObject::SetTimes(std::uint64_t modification, std::uint64_t creation, std::optional<std::uint64_t> access) {
  timesEnabled_ = true;
  Update({.creation = creation, .modification = modification, .access = access});
  FreezeTimes();
}

MetadataUpdate NTFSFileObject::sizesUpdate() const {
  const AttributeRef data = record_->GetAttribute(AttributeType::Data);
  std::uint32_t ended = FileFlag::compressed | FileFlag::sparse;
  for (const AttributeRef& stream : record_->FindAttributes(AttributeType::Data)) {
    if (stream->GetHeader().flags & AttributeFlag::Compressed) ended &= ~FileFlag::compressed;
    if (stream->GetHeader().flags & AttributeFlag::Sparse) ended &= ~FileFlag::sparse;
  }
  return {.attributeMask = ended, .dataSize = data->GetSize(), .allocatedSize = data->GetAllocatedSize()};
}

void NTFSFileObject::UpdateSizes() {
  MetadataUpdate update = sizesUpdate();
  update.modification = update.access = ticksNow();
  Update(update);
}

// ---- Security

Bytes NTFSFileObject::GetSecurityDescriptor() const {
  if (const std::uint32_t id = GetSecurityId()) {
    SecureFile* secure = driver().GetSecureFile();
    if (!secure) throw FileCorrupt();
    return secure->ReadDescriptor(id);
  }
  const AttributeRef own = record_->FindAttribute(AttributeType::SecurityDescriptor);
  return own ? own->ReadAll(SecureFile::largestDescriptor) : joined({bytesOf(defaultDescriptor)});
}

void NTFSFileObject::SetSecurityDescriptor(ByteSpan descriptor) {
  if (descriptor.size() > SecureFile::largestDescriptor) throw FileCorrupt();
  AttributeRef own = record_->FindAttribute(AttributeType::SecurityDescriptor);
  SecureFile* secure = driver().GetSecureFile();
  StandardInformation information = GetStandardInformation();
  // An id holds over a descriptor of the file's own.
  if (!secure || (own && information.securityId.value() == 0)) {
    return record_->Change([&] {
      if (!own) own = record_->CreateAttribute(AttributeType::SecurityDescriptor);
      own->Assign(descriptor);
    });
  }
  information.securityId = secure->GetSecurityId(descriptor);
  record_->GetAttribute(AttributeType::StandardInformation)->WriteExactly(0, bytesOf(information));
}

// ---- What $Extend lists

void NTFSFileObject::SetReparsePoint(ByteSpan data) {
  const std::uint32_t tag = load<ReparseHeader>(data).tag.value();
  AttributeRef attribute = record_->FindAttribute(AttributeType::ReparsePoint);
  const std::uint32_t oldTag = reparseTagOf(*record_);
  const bool isListed = oldTag == tag;
  IndexFile& list = driver().reparsePoints();
  list.AddReparsePoint(tag, GetFileReference());
  try {
    record_->Change([&] {
      if (!attribute) attribute = record_->CreateAttribute(AttributeType::ReparsePoint);
      attribute->Assign(data);
    });
  } catch (const Common::Error&) {
    if (!isListed) list.RemoveReparsePoint(tag, GetFileReference());
    throw;
  }
  Update({.attributes = FileFlag::reparsePoint, .attributeMask = FileFlag::reparsePoint, .reparseTag = tag});
  if (oldTag && !isListed) list.RemoveReparsePoint(oldTag, GetFileReference());
}

// ---- Backups

std::unique_ptr<FileSystemDriver::BackupObject> NTFSFileObject::CreateBackupObject(std::uint32_t flags) const {
  return std::make_unique<BackupObject>(*this, flags);
}

std::unique_ptr<FileSystemDriver::RestoreObject> NTFSFileObject::CreateRestoreObject(std::uint32_t flags) {
  if (!(flags & FileSystemDriver::RestoreFlags::NoFileTimes)) FreezeTimes();
  return std::make_unique<RestoreObject>(*this, flags);
}

}  // namespace ntfs
