/*
 * Reads the tag of a file's reparse point, and converts between a junction's target and its
 * reparse data.
 */
#include "fsdrivers/ntfs/reparse_point.h"

#include "fsdrivers/ntfs/records/base_file_record.h"

namespace ntfs {

std::uint32_t reparseTagOf(BaseFileRecord& record) {
  const AttributeRef attribute = record.FindAttribute(AttributeType::ReparsePoint);
  return attribute ? attribute->ReadFirst<u32>().value_or(u32(0)).value() : 0;
}

Bytes makeJunction(const Common::WString& target) {
  const Common::WString full = Common::WString(LinkNames::kernelPrefix) + target, names = full + u'\0' + target + u'\0';
  const std::size_t size = sizeof(LinkNames) + 2 * names.size();
  // This limit also keeps each size and place below within 16 bits.
  if (sizeof(ReparseHeader) + size > largestReparseData) throw FileCannotCreate();
  const auto word = [](std::size_t value) { return u16(static_cast<std::uint16_t>(value)); };
  const ReparseHeader header{u32(ReparseTag::mountPoint), word(size), word(0)};
  // Places and lengths are in bytes, and the lengths leave out the closing zeros. A prefix of 4
  // units and a target of 4 give 0, 16, 18 and 8.
  const LinkNames places{word(0), word(2 * full.size()), word(2 * (full.size() + 1)), word(2 * target.size())};
  return joined({bytesOf(header), bytesOf(places), bytesOfText(names)});
}

Common::WString linkTargetOf(ByteSpan data) {
  const std::optional<Common::WString> target = linkTargetIn(Common::ByteView(data));
  if (!target) throw FileWrongKind();
  return *target;
}

}  // namespace ntfs
