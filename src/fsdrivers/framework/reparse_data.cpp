/*
 * Reads the reparse data of Windows links and sorts entries into kinds by their tag. Sizes and
 * places come from the disk, so they are checked against the data before the text is read.
 */
#include "fsdrivers/framework/reparse_data.h"

#include "fsdrivers/framework/errors.h"
#include "platform/windows/directory_entry.h"

namespace {

bool isDrive(Common::WStringView text) {
  // Setting this bit turns an ASCII capital into its small letter: 0x43 "C" becomes 0x63 "c".
  constexpr char16_t smallLetter = 0x20;
  return text.size() == 2 && (text[0] | smallLetter) >= u'a' && (text[0] | smallLetter) <= u'z' && text[1] == u':';
}

}  // namespace

std::optional<Common::WString> linkTargetIn(Common::ByteView data) {
  using Flags = boost::endian::little_uint32_buf_t;
  constexpr std::uint32_t isRelative = 0x1;
  constexpr std::size_t flagsPlace = sizeof(ReparseHeader) + sizeof(LinkNames);

  const auto header = data.at<ReparseHeader>(0);
  if (!header) throw FileCorrupt();
  const bool hasFlags = header->tag.value() == ReparseTag::symbolicLink;
  if (!hasFlags && header->tag.value() != ReparseTag::mountPoint) return std::nullopt;
  const auto names = data.at<LinkNames>(sizeof *header);
  if (!names) throw FileCorrupt();
  // Names start at byte 16 for a mount point and at 20 for a symbolic link, whose flags take four
  // bytes.
  const std::size_t place = flagsPlace + (hasFlags ? sizeof(Flags) : 0) + names->targetPlace.value();
  if (place + names->targetSize.value() > data.size()) throw FileCorrupt();
  Common::WString target = data.wideText(place, names->targetSize.value() / 2).c_str();
  // The flags are surely there: place is at least 20 here, and the check above keeps it within the
  // data.
  if (hasFlags && data.at<Flags>(flagsPlace)->value() & isRelative) return target;

  if (!target.starts_with(LinkNames::kernelPrefix)) return std::nullopt;
  target.erase(0, LinkNames::kernelPrefix.size());
  // A bare "C:" would mean the drive's current directory, so it gets its backslash.
  if (isDrive(target)) return target + u'\\';
  return isDrive(target.substr(0, target.find(u'\\'))) ? target : u"\\\\?\\" + target;
}

std::uint32_t kindOfWindowsEntry(bool isDirectory, std::uint32_t reparseTag) {
  if (reparseTag == ReparseTag::symbolicLink) return isDirectory ? EntryKind::linkToDirectory : EntryKind::linkToFile;
  if (!isDirectory) return EntryKind::file;
  // This tag lacks the name surrogate bit, so the test below would call it a plain directory.
  if (reparseTag == ReparseTag::systemImage) return EntryKind::systemImageLink;
  return reparseTag & ReparseTag::nameSurrogate ? EntryKind::junction : EntryKind::directory;
}
