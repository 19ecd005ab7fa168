#include "fsdrivers/hfsplus/hfsplus_iterator.h"

#include "fsdrivers/hfsplus/hfsplus_file.h"

namespace hfsplus {

std::unique_ptr<HFSPlusIteratorObject> HFSPlusIteratorObject::Begin(HFSPlusDriver& driver, std::uint32_t folderId) {
  auto iterator = std::make_unique<HFSPlusIteratorObject>(driver, CatalogEntry{{folderId}, {}});
  iterator->changesAtStart_ = driver.catalog().changeCount();
  return iterator->Next() ? std::move(iterator) : nullptr;
}

bool HFSPlusIteratorObject::Next() {
  file_.reset();
  while (std::optional<CatalogEntry> next = driver_.catalog().findAfter(entry_.key)) {
    entry_ = std::move(*next);
    ++itemsPassed_;
    if (!IsHiddenName(GetName(), entry_.key.parentId)) return true;
  }
  checkValence();
  return false;
}

/// A listing that lacks something must not pass for a whole one.
void HFSPlusIteratorObject::checkValence() {
  CatalogFile& catalog = driver_.catalog();
  if (changesAtStart_ != catalog.changeCount()) return;
  if (catalog.GetRecordById(entry_.key.parentId).record.valence.value() != itemsPassed_) throw FileCorrupt();
}

const CatalogEntry& HFSPlusIteratorObject::file() {
  if (!IsHardLinkRecord(entry_.record)) return entry_;
  if (!file_) file_ = driver_.catalog().ResolveHardLink(entry_);
  return *file_;
}

the_identifier HFSPlusIteratorObject::GetIdentifier() {
  const Common::WString& stored = entry_.key.name.units();
  return the_identifier(GetName().c_str(), stored.data(), stored.size() * sizeof(char16_t));
}

bool HFSPlusIteratorObject::IsHidden() {
  return entry_.key.name.units().starts_with(u'.') || record().finder.flags.value() & FinderInfo::invisible;
}

std::uint32_t HFSPlusIteratorObject::deviceNumbers() {
  if (!IsDeviceRecord(record())) throw FileNotSupported();
  return record().permissions.special.value();
}

Common::WString HFSPlusIteratorObject::GetLinkTarget() {
  if (GetType() != EntryKind::linkToFile) throw FileNotSupported();
  return HFSPlusFileObject(driver_, driver_.catalog().GetRecordById(file().id())).readTarget();
}

std::vector<std::byte> HFSPlusIteratorObject::GetSecurity() {
  const auto bytes = bytesOf(record().permissions);
  return {bytes.begin(), bytes.end()};
}

}  // namespace hfsplus
