#include "boot/grub/uefi/grub2_uefi_image.h"

#include "boot/files/files.h"
#include "boot/grub/grub2/module_list.h"
#include "boot/grub/grub_messages.h"
#include "boot/grub/partition_root.h"
#include "fsdrivers/framework/errors.h"
#include "texts/grub.h"

namespace kel::Grub2 {
namespace {

using Common::Error;

Error notOpened() { return FileError<Common::ErrorCode::fileWrongKind>(); }

template <class List>
std::optional<ModulePayload> findInList(std::string_view section, std::uint32_t type) {
  const auto list = fieldAt<List>(section, 0);
  if (list.magic.value() != moduleListMagic) return std::nullopt;
  return findModule(section, list.first.value(), list.end.value(), type);
}

}  // namespace

Grub2UefiImage Grub2UefiImage::create(PartitionPtr partition, Common::WString path) {
  const auto root = partition->openRootDirectory();
  const auto file = root ? resolvePath(*root, path) : nullptr;
  if (!file) throw notOpened();
  Grub2UefiImage image(std::move(partition), std::move(path));
  image.readPrefix(*file);
  return image;
}

void Grub2UefiImage::locatePrefix(ri_file& file) {
  const PEHeader header = PEHeader::create(file);
  isSigned_ = header.isSigned();
  const PeSectionPlace code = header.findSection(".text");
  if (code.offset == 0) throw FileCorrupt();
  // The code of old releases begins with a jump over the field.
  if (readBytesAt(file, code.offset, 2) == "\xEB\x4E") {
    prefixOffset_ = std::uint64_t{code.offset} + 8;
    prefixSize_ = 72;
    return;
  }

  const PeSectionPlace place = header.findSection("mods");
  if (place.offset == 0) throw FileNotSupported();
  const std::string section = readBytesAt(file, place.offset, place.size);
  const bool isWide = header.architecture() == PEHeader::Architecture::x64;
  const auto find = isWide ? findInList<ModuleList64> : findInList<ModuleList32>;
  const auto field = find(section, ModuleType::prefix);
  if (!field) throw FileNotSupported();
  prefixOffset_ = place.offset + field->offset;
  prefixSize_ = field->size;
  if (const auto commands = find(section, ModuleType::commands))
    commands_ = textIn(partOf(section, commands->offset, commands->size));
}

void Grub2UefiImage::readPrefix(ri_file& file) {
  locatePrefix(file);
  const std::string field = readBytesAt(file, prefixOffset_, prefixSize_);
  if (!field.ends_with('\0')) throw FileCorrupt();
  prefix_ = savedPrefix_ = textIn(field);
}

bool Grub2UefiImage::setPrefix(const std::string& text) {
  if (text.size() < prefixSize_) prefix_ = text;
  return text.size() < prefixSize_;
}

void Grub2UefiImage::writePrefix(rio_file& file) const {
  std::string field = prefix_;
  field.resize(prefixSize_);
  file.seek(prefixOffset_);
  file.writeAll(field.data(), field.size());
  file.flush();
  throwOnFailure(file.error());
}

void Grub2UefiImage::save() {
  if (prefix_ == savedPrefix_) return;
  if (isSigned_) throw makeFormattedError(GrubError::isSigned, Text::signedLoaderMissesItsFiles, {});
  PartitionRoot root(partition_, PartitionRoot::forChanges);
  const auto entry = resolveEntry(root.mount(), path_);
  auto file = entry ? entry->directory->openReadWrite(entry->name.c_str()) : nullptr;
  if (!file) throw notOpened().setCause(entry ? entry->directory->error() : Error());
  writePrefix(*file);
  file.reset();
  throwOnFailure(writeBack(root.mount()));
  savedPrefix_ = prefix_;
}

}  // namespace kel::Grub2
