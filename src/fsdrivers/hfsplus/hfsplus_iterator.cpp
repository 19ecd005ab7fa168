/*
 * Answers a listing's questions about the item it stands on. Name and id come from the item
 * itself, most other facts through file(), which resolves a hard link once and keeps the result
 * until Next().
 */
#include "fsdrivers/hfsplus/hfsplus_iterator.h"

#include "fsdrivers/hfsplus/file_content.h"

namespace hfsplus {

bool HFSPlusIteratorObject::Next() {
  // Kept any longer, the resolved file would lend its facts to the next hard link.
  file_.reset();
  while (items_.Next()) {
    if (!IsHiddenName(GetName(), key().parentId)) return true;
  }
  return false;
}

const CatalogEntry& HFSPlusIteratorObject::file() {
  if (!CatalogFile::IsHardLinkRecord(items_.GetCurrentRecord())) return items_.current();
  if (file_) return *file_;
  try {
    return file_.emplace(driver_.GetCatalogFile().ResolveHardLink(items_.current()));
  } catch (const FileCorrupt&) {
    // Storing the link's own entry also saves further attempts to resolve it.
    return file_.emplace(items_.current());
  }
}

the_identifier HFSPlusIteratorObject::GetIdentifier() {
  const Common::WString& stored = key().name.units();
  return the_identifier(GetName().c_str(), stored.data(), stored.size() * sizeof(char16_t));
}

std::uint32_t HFSPlusIteratorObject::GetLinkCount() {
  const bool isLink = CatalogFile::IsHardLinkRecord(items_.GetCurrentRecord());
  // If the file is gone, record() is still that of the link, whose special field is no link count,
  // so the answer is 1.
  return isLink && !CatalogFile::IsHardLinkRecord(record()) ? record().permissions.special.value() : 1;
}

bool HFSPlusIteratorObject::IsHidden() {
  return key().name.units().starts_with(u'.') || record().finder.flags.value() & FinderInfo::invisible;
}

std::uint32_t HFSPlusIteratorObject::deviceNumbers() {
  const CatalogRecord& own = items_.GetCurrentRecord();
  if (!CatalogFile::IsDeviceRecord(own)) throw FileNotSupported();
  return own.permissions.special.value();
}

Common::WString HFSPlusIteratorObject::GetLinkTarget() {
  if (GetType() != EntryKind::linkToFile) throw FileNotSupported();
  CatalogFile& catalog = driver_.GetCatalogFile();
  // The id is that of the item, which may be a hard link to the symbolic link, so it is resolved
  // before the target is read.
  return FileContent(driver_, catalog.ResolveHardLink(catalog.GetRecordById(GetFileId()))).readTarget();
}

std::vector<std::byte> HFSPlusIteratorObject::GetSecurity() {
  const auto bytes = bytesOf(record().permissions);
  return {bytes.begin(), bytes.end()};
}

}  // namespace hfsplus
