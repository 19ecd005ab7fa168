// A file whose attributes need more than one record lists which one holds what.

#include "fdisk/buffer.h"
#include "resizer/ntfs/master_file_table.h"

namespace resizer::Ntfs {

// Reads the list of a base record, from the record itself or from clusters. Without a list the
// entries stay empty, which tells the other methods that the base record holds every attribute.
AttributeListReader::AttributeListReader(const MasterFileTable& table, const FileRecord& base)
    : table_(table), base_(base) {
  if (!base.isBase()) throw InvalidFileReference();
  const Attribute* list = base.FindAttr(AttributeType::AttributeList);
  if (!list) return;
  if (list->isResident) {
    readList(list->content);
    return;
  }
  StoredRunlist runs;
  const std::uint64_t size =
      LoadRunlist(table, *this, AttributeType::AttributeList, {}, fail<CorruptAttributeList>, runs);
  if (size > largestAttributeList) throw CorruptAttributeList();
  const std::uint32_t sectorSize = table.geometry().sectorSize;
  // Rounded up to whole sectors: 1000 bytes take two sectors of 512, and the 24 bytes too many are
  // cut off before parsing.
  const std::uint64_t sectors = (size + sectorSize - 1) / sectorSize;
  Fdisk::AlignedBuffer buffer(sectors * sectorSize);
  table.ReadRunlistSectors(runs, 0, sectors, buffer.data());
  readList(Common::ByteView(buffer.bytes()).part(0, size));
}

void AttributeListReader::readList(Common::ByteView list) {
  entries_ = ParseAttributeList(list);
  for (const Entry& entry : entries_) {
    if (entry.record.record == base_.number()) base_.CheckReference(entry.record);
  }
}

const Attribute& AttributeListReader::LoadListEntryAttr(const Entry& entry) {
  const bool isInBase = entry.record.record == base_.number();
  if (!isInBase && (!extension_ || extension_->number() != entry.record.record)) {
    // One extension record is kept at a time. Loading another replaces it, so a reference returned
    // earlier from an extension is no longer valid then.
    extension_.emplace(table_.Load(entry.record.record));
  }
  const FileRecord& holder = isInBase ? base_ : *extension_;
  holder.CheckReference(entry.record);
  const auto found =
      std::ranges::find_if(holder.attributes(), [&](const Attribute& each) { return entry.means(each); });
  // The list promised an attribute that its record doesn't have.
  if (found == holder.attributes().end()) throw CorruptAttributeList();
  return *found;
}

const Attribute* AttributeListReader::FindAttr(AttributeType type, std::uint64_t firstCluster,
                                               std::u16string_view name) {
  // The list's own attribute is looked up in the base record even when there are entries.
  if (entries_.empty() || type == AttributeType::AttributeList) return base_.FindAttr(type, firstCluster, name);
  const auto entry = std::ranges::find_if(entries_, [&](const Entry& each) {
    return each.type == type && each.firstCluster == firstCluster && each.name == name;
  });
  return entry == entries_.end() ? nullptr : &LoadListEntryAttr(*entry);
}

void AttributeListReader::EnumAttrs(AttributeType type, const std::function<void(const Attribute&)>& callback) {
  for (const Entry& entry : entries_) {
    // The callback must not keep the attribute, since the next entry may replace the extension
    // record that holds it.
    if (entry.type == type) callback(LoadListEntryAttr(entry));
  }
  // The entries include the attributes in the base record. Going on to those would report them
  // twice.
  if (!entries_.empty()) return;
  for (const Attribute& attribute : base_.attributes()) {
    if (attribute.type == type) callback(attribute);
  }
}

}  // namespace resizer::Ntfs
