/*
 * Lists a directory's table and answers questions about the entry on which it stands. Next and
 * SeekName set row_, and the getters read from it, mostly through metadata(), which brings files
 * and subdirectories into one form. File contents and link targets come from a second table: a
 * file has it embedded in its row, a subdirectory has one of its own, reached through its object
 * id. Without a current row the name is empty and the metadata is all zeros.
 */
#include "fsdrivers/refs/refs_iterator.h"

#include "fsdrivers/framework/reparse_data.h"
#include "fsdrivers/refs/comparisons.h"
#include "fsdrivers/refs/refs_directory.h"

using namespace resizer::Refs;

namespace {

constexpr std::uint32_t reparsePointAttribute = 0x400;
/// ReFS marks directories by this attribute, in place of the usual one.
constexpr std::uint32_t storedDirectoryAttribute = 0x10000000;

std::span<const std::byte> bytesOf(const AttributeKey& key) { return std::as_bytes(std::span(&key, 1)); }

// The length is tested first: a key must hold its fixed part and at least one character of a name
// before its type is read.
bool isEntry(const Row& row) {
  return row.key.size() >= sizeof(DirectoryKey) + sizeof(char16_t) &&
         row.key.at<DirectoryKey>(0)->type.value() == DirectoryKey::entry;
}

/// Two numbers of 64 bits in one, where they fit: the top four bits say how many groups of four the lower one has.
std::uint64_t packIdentity(std::uint64_t low, std::uint64_t high) {
  constexpr int room = 60;
  // Rounded up to whole groups of four bits. Low 0x1234 has 13 bits and takes 16, so with high 5
  // the result is 0x4000000000051234. Without the count on top, low 0x12 with high 3 would equal
  // low 0x312 with high 0.
  const int lowBits = (static_cast<int>(std::bit_width(low)) + 3) / 4 * 4;
  // A low number of more than 60 bits must be turned down first, or the shift would be by a
  // negative amount. 0 stands for a pair that doesn't fit.
  if (lowBits > room || high >> (room - lowBits)) return 0;
  return static_cast<std::uint64_t>(lowBits / 4) << room | high << lowBits | low;
}

}  // namespace

bool ReFSDriver::ReFSIterator::Next() {
  row_.reset();  // its page may go
  std::optional<Row> row = cursor_.Next();
  while (row && !isEntry(*row)) row = cursor_.Next();
  row_ = row;
  return row_.has_value();
}

void ReFSDriver::ReFSIterator::SeekName(const Common::WString& name) {
  row_.reset();
  // Next() goes on behind the entry found here. An empty name is not searched and ends in
  // FileNotFound.
  if (!name.empty()) row_ = cursor_.Find(FileNameComparison(driver_, name));
  if (!row_) throw FileNotFound();
}

Common::WString ReFSDriver::ReFSIterator::GetName() { return row_ ? nameIn(row_->key) : u""; }

bool ReFSDriver::ReFSIterator::HasType(std::uint16_t entryType) const {
  return row_ && row_->key.at<DirectoryKey>(0)->entryType.value() == entryType;
}

FileMetadata ReFSDriver::ReFSIterator::metadata() const {
  if (HasType(DirectoryKey::file)) return ownerPartOf<FileMetadata>(row_->value).value_or(FileMetadata{});
  // What a subdirectory's row doesn't supply, such as the sizes and the high half of the identity,
  // stays zero.
  FileMetadata made{};
  const auto directory = HasType(DirectoryKey::directory) ? row_->value.at<SubdirectoryValue>(0) : std::nullopt;
  if (!directory) return made;
  made.times = directory->times;
  // The stored mark is swapped for the usual directory bit, so callers need to know just one of
  // them.
  made.attributes = (directory->attributes.value() & ~storedDirectoryAttribute) | FileAttribute::directory;
  made.identityLow = directory->objectId;
  made.reparseTag = directory->reparseTag;
  return made;
}

std::uint64_t ReFSDriver::ReFSIterator::TimeOf(u64 Times::*time) const {
  // Stored times count units of 100 ns from 1601, the result milliseconds from 1970:
  // 116'444'736'000'010'000 becomes 1. A time of 0 stays 0.
  constexpr std::uint64_t ticksBefore1970 = 116'444'736'000'000'000, ticksPerMillisecond = 10'000;
  const std::uint64_t ticks = (metadata().times.*time).value();
  return ticks == 0 ? 0 : (ticks - ticksBefore1970) / ticksPerMillisecond;
}

std::uint32_t ReFSDriver::ReFSIterator::GetReparseTag() const {
  const FileMetadata entry = metadata();
  return entry.attributes.value() & reparsePointAttribute ? entry.reparseTag.value() : 0;
}

std::uint32_t ReFSDriver::ReFSIterator::GetType() {
  return kindOfWindowsEntry(HasType(DirectoryKey::directory), GetReparseTag());
}

std::uint64_t ReFSDriver::ReFSIterator::GetFileId() {
  const FileMetadata entry = metadata();
  return packIdentity(entry.identityLow.value(), entry.identityHigh.value());
}

std::uint64_t ReFSDriver::ReFSIterator::GetSubdirectoryId() const {
  if (!HasType(DirectoryKey::directory)) throw FileWrongKind();
  const auto directory = row_->value.at<SubdirectoryValue>(0);
  if (!directory) throw FileNotFound();
  const std::uint64_t id = directory->objectId.value();
  if (id == 0 || id == ObjectId::rootDirectory) throw FileCorrupt();  // the tree would have no end
  return id;
}

std::shared_ptr<ReFSDriver::ReFSFile> ReFSDriver::ReFSIterator::OpenCurrentFile() const {
  if (!HasType(DirectoryKey::file)) throw FileWrongKind();
  TableCursor attributes = OpenFileTable();
  // Two tables lie inside each other here: the row of the file holds its attributes, and the row
  // of the data attribute holds the runs of pages.
  const std::optional<Row> data = attributes.FindExact(bytesOf(dataKey));
  if (!data) throw FileWrongKind();
  const auto stream = ownerPartOf<StreamInformation>(data->value);
  if (!stream) throw FileCorrupt();
  // The cursor over the attributes ends with this call. The file's cursor has its own reference to
  // the page, so this iterator may move on while the file is open.
  return std::make_shared<ReFSFile>(driver_, attributes.Embedded(*data), *stream);
}

Common::WString ReFSDriver::ReFSIterator::GetLinkTarget() {
  const std::uint32_t tag = GetReparseTag();
  const bool isDirectory = HasType(DirectoryKey::directory);
  // A mount point counts on directories alone, a symbolic link on files too. Other tags give an
  // empty target.
  if (tag != ReparseTag::symbolicLink && !(isDirectory && tag == ReparseTag::mountPoint)) return {};
  TableCursor attributes =
      isDirectory ? static_cast<ReFSDirectory&>(*driver_.GetDirectoryObject(GetSubdirectoryId())).OpenSelfTable()
                  : OpenFileTable();
  const auto row = attributes.FindExact(bytesOf(tag == ReparseTag::mountPoint ? mountPointKey : symbolicLinkKey));
  const auto value = row ? row->value.at<ResidentValue>(0) : std::nullopt;
  // The place counts from the start of the value, so a smaller one would point into the header
  // itself.
  if (!value || value->place.value() < sizeof *value) return {};
  const Common::ByteView data = row->value.part(value->place.value(), value->size.value());
  const auto header = data.at<ReparseHeader>(0);
  // The data must have its full declared length and repeat the tag that the entry reports.
  if (!header || data.size() != value->size.value() || header->tag.value() != tag) return {};
  try {
    return linkTargetIn(data).value_or(u"");
  } catch (const FileCorrupt&) {
    return {};  // the listing goes on
  }
}
