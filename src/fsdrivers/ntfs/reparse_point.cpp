#include "fsdrivers/ntfs/reparse_point.h"

#include "fsdrivers/ntfs/records/base_file_record.h"

namespace ntfs {

namespace {

/// Follows the header. Places count from the names' start; a symbolic link has a word of flags before that.
struct LinkNames {
  u16 targetPlace, targetSize;
  u16 shownPlace, shownSize;
};

constexpr std::uint32_t isRelative = 0x1;
constexpr Common::WStringView kernelPrefix = u"\\??\\";

bool isDrive(Common::WStringView text) {
  constexpr char16_t smallLetter = 0x20;
  return text.size() == 2 && (text[0] | smallLetter) >= u'a' && (text[0] | smallLetter) <= u'z' && text[1] == u':';
}

}  // namespace

std::uint32_t reparseTagOf(BaseFileRecord& record) {
  const AttributeRef attribute = record.FindAttribute(AttributeType::ReparsePoint);
  return attribute ? attribute->ReadFirst<u32>().value_or(u32(0)).value() : 0;
}

Bytes makeJunction(const Common::WString& target) {
  const Common::WString full = Common::WString(kernelPrefix) + target, names = full + u'\0' + target + u'\0';
  const std::size_t size = sizeof(LinkNames) + 2 * names.size();
  if (sizeof(ReparseHeader) + size > largestReparseData) throw FileCannotCreate();
  const auto word = [](std::size_t value) { return u16(static_cast<std::uint16_t>(value)); };
  const ReparseHeader header{u32(ReparseTag::mountPoint), word(size), word(0)};
  const LinkNames places{word(0), word(2 * full.size()), word(2 * (full.size() + 1)), word(2 * target.size())};
  return joined({bytesOf(header), bytesOf(places), bytesOfText(names)});
}

Common::WString linkTargetOf(ByteSpan data) {
  const std::uint32_t tag = load<ReparseHeader>(data).tag.value();
  const bool hasFlags = tag == ReparseTag::symbolicLink;
  if (!hasFlags && tag != ReparseTag::mountPoint) throw FileWrongKind();
  const auto places = load<LinkNames>(data, sizeof(ReparseHeader));
  const std::size_t flagsPlace = sizeof(ReparseHeader) + sizeof places;
  const std::size_t namesPlace = flagsPlace + (hasFlags ? sizeof(u32) : 0);
  Common::WString target = textOf(partOf(data, namesPlace + places.targetPlace.value(), places.targetSize.value()));
  if (hasFlags && load<u32>(data, flagsPlace).value() & isRelative) return target;

  if (!target.starts_with(kernelPrefix)) throw FileWrongKind();
  target.erase(0, kernelPrefix.size());
  if (isDrive(target)) return target + u'\\';
  return isDrive(target.substr(0, target.find(u'\\'))) ? target : u"\\\\?\\" + target;
}

}  // namespace ntfs
