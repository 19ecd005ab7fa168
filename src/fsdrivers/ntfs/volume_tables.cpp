/*
 * Loads the upper case table and the attribute definitions of a volume from their system files.
 * Names are compared as raw bytes, unit by unit, through the upper case table unless case matters.
 * The definitions tell which types of attribute may have their value in clusters.
 */
#include "fsdrivers/ntfs/volume_tables.h"

#include "fsdrivers/ntfs/ntfs_driver.h"

namespace ntfs {

namespace {

Bytes readSystemFile(NTFSDriver& driver, disk::SystemFile file) {
  constexpr std::uint64_t largest = 2 * 65536;
  return driver.records().Get(file)->GetAttribute(AttributeType::Data)->ReadAll(largest);
}

char16_t unitAt(ByteSpan name, std::size_t place) {
  // The low byte comes first. Going byte by byte, it needs no alignment of the name.
  return static_cast<char16_t>(std::to_integer<unsigned>(name[place]) | std::to_integer<unsigned>(name[place + 1])
                                                                            << 8);
}

}  // namespace

UpcaseTable::UpcaseTable(NTFSDriver& driver) : table_(textOf(readSystemFile(driver, disk::UpcaseFile))) {
  Validate(table_);
}

void UpcaseTable::Validate(Common::WStringView table) {
  constexpr std::size_t asciiEnd = 128;
  if (table.empty()) throw FileCorrupt();
  for (std::size_t unit = 0; unit < table.size(); ++unit) {
    const char16_t upper = table[unit];
    const std::size_t asciiUpper = unit >= 'a' && unit <= 'z' ? unit - 'a' + 'A' : unit;
    // The range is checked first, as the next test uses upper as an index. An upper case must be
    // its own upper case, ASCII may change only a to z ('b', 98, must give 66), and beyond ASCII
    // nothing may become 0.
    if (upper >= table.size() || table[upper] != upper || (unit < asciiEnd ? upper != asciiUpper : upper == 0)) {
      throw FileCorrupt();
    }
  }
}

int compareNames(const UpcaseTable& upcase, ByteSpan first, ByteSpan second, bool caseSensitive) {
  const std::size_t common = std::min(first.size(), second.size());
  for (std::size_t place = 0; place + 1 < common; place += 2) {
    char16_t a = unitAt(first, place), b = unitAt(second, place);
    if (a == b) continue;
    if (!caseSensitive) {
      a = upcase.toUpper(a);
      b = upcase.toUpper(b);
    }
    if (a != b) return a < b ? -1 : 1;
  }
  // With all common units equal, the shorter name comes first: 6 bytes against 8 give -1.
  return (first.size() > second.size()) - (first.size() < second.size());
}

int collateNames(const UpcaseTable& upcase, ByteSpan first, ByteSpan second) {
  const int order = compareNames(upcase, first, second, false);
  // Names that differ only in case still need a fixed order: "a" against "A" is 0 at first, then
  // 1, as 0x61 is above 0x41.
  return order ? order : compareNames(upcase, first, second, true);
}

AttrDefTable::AttrDefTable(NTFSDriver& driver) {
  const Bytes table = readSystemFile(driver, disk::AttrDefFile);
  for (std::size_t place = 0; place < table.size(); place += sizeof(disk::AttributeDefinition)) {
    auto definition = load<disk::AttributeDefinition>(table, place);
    const AttributeType type{definition.type.value()};
    // Windows keeps bitmaps in whole 64-bit words, though its table doesn't say so.
    if (type == AttributeType::Bitmap && definition.minimumSize.value() == 0) {
      definition.minimumSize = sizeof(u64);
      definition.maximumSize = std::max<std::uint64_t>(definition.maximumSize.value(), sizeof(u64));
    }
    definitions_.emplace(type, definition);
    if (type == AttributeType::End) break;
  }
}

const disk::AttributeDefinition& AttrDefTable::Get(AttributeType type) const {
  const auto found = definitions_.find(type);
  if (found == definitions_.end()) throw FileNotSupported();
  return found->second;
}

bool AttrDefTable::MayBeNonResident(AttributeType type) const {
  // A type without a definition answers false here, while Get() alone would throw.
  return definitions_.contains(type) && !(Get(type).flags.value() & disk::AttributeDefinition::residentOnly);
}

}  // namespace ntfs
