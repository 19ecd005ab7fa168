#include "resizer/ntfs/filter/file_info.h"

#include "resizer/framework/entry.h"
#include "resizer/ntfs/reading/check.h"

namespace resizer {

using namespace Ntfs;

NTFSProcessor::FileInfo::FileInfo(const MasterFileTable& table, const NamedEntry& entry, const NamedEntry* twin,
                                  std::u16string path, std::uint32_t cookie)
    : table_(table), entry_(entry), path_(std::move(path)), cookie_(cookie) {
  if (entry.key.nameSpace != FileName::Win32) {
    shortName_.emplace();
  } else if (twin) {
    shortName_ = twin->name;
  }
}

void NTFSProcessor::FileInfo::next() {
  setFirstError(Common::ErrorRecord::create(Common::ErrorCode::fileNotSupported));
}

const FileRecord* NTFSProcessor::FileInfo::record() {
  if (record_) return &*record_;
  const Common::Error error = runEntry([&] {
    FileRecord loaded = table_.Load(entry_.file.record);
    loaded.CheckReference(entry_.file);
    record_.emplace(std::move(loaded));
  });
  return error.ok() ? &*record_ : nullptr;
}

void NTFSProcessor::FileInfo::findShortName() {
  AttributeListReader(table_, *record_).EnumAttrs(AttributeType::FileName, [&](const Attribute& attribute) {
    const LinkName link(attribute, table_);
    if (link.nameSpace == FileName::Dos && link.parent.value() == entry_.key.parent.value()) shortName_ = link.name;
  });
}

const char16_t* NTFSProcessor::FileInfo::shortName() {
  constexpr std::size_t longest = 15;
  if (!shortName_) {
    shortName_.emplace();
    if (record() && runEntry([&] { findShortName(); }).failed()) shortName_.emplace();
  }
  return shortName_->empty() || shortName_->size() > longest ? nullptr : shortName_->c_str();
}

std::uint32_t NTFSProcessor::FileInfo::type() {
  constexpr std::uint32_t symbolicLink = 0xA000000C, standsForAnotherName = 0x20000000;
  const std::uint32_t flags = entry_.key.attributes.value();
  const std::uint32_t tag = flags & FileFlag::reparsePoint ? entry_.key.reparseTag.value() : 0;
  if (!(flags & FileFlag::directory)) return tag == symbolicLink ? EntryKind::linkToFile : EntryKind::file;
  if (tag == symbolicLink) return EntryKind::linkToDirectory;
  return tag & standsForAnotherName ? EntryKind::junction : EntryKind::directory;
}

std::uint32_t NTFSProcessor::FileInfo::attributes() {
  const std::uint32_t flags = entry_.key.attributes.value();
  return (flags & ~(FileFlag::directory | FileAttribute::directory)) |
         (flags & FileFlag::directory ? FileAttribute::directory : 0);
}

std::uint32_t NTFSProcessor::FileInfo::linkCount() { return record() ? record_->header().linkCount.value() : 1; }

}  // namespace resizer
