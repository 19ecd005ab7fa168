/*
 * Turns the numbers that describe disks into text for the user: kinds of file systems, MBR type
 * bytes and bus types. Names come from the lookups of the engine and the resizer or from the
 * catalogue. describePartitionType joins the two views of a partition and spells out the type byte
 * only where it doesn't fit the file system. Nothing is kept between calls.
 */
#include "operations/type_names.h"

#include "engine/file_system_types.h"
#include "engine/model/partition_types.h"
#include "operations/number_text.h"
#include "processor/message_format.h"
#include "resizer/fs_type.h"
#include "texts/disks.h"
#include "texts/file_systems.h"

using Processor::String;
namespace FSType = resizer::FSType;

namespace LuProcessor {

// The width counts only for fat16, where 12 gives the FAT12 name. A kind without a name gives the
// text for unknown.
String getFileSystemTypeName(std::uint32_t kind, std::uint32_t fatWidth) {
  if (kind == FSType::fat16 && fatWidth == 12) return catalogueTexts[Text::fsFat12];
  const char16_t* name = resizer::nameOfType(kind);
  return name ? name : catalogueTexts[Text::fsUnknown];
}

// The number is shown even when the byte has no name; the text for unknown then stands in the
// brackets.
String formatMbrTypeText(std::uint8_t typeByte) {
  const String text = u"0x" + formatNumberText(typeByte, Processor::hexNumber);
  const char* name = getPartitionTypeName(typeByte);
  return text + u" (" + (name ? Processor::fromUtf8(name) : String(catalogueTexts[Text::fsUnknown])) + u")";
}

String formatTypeNumber(std::uint8_t type) {
  String text = formatNumberText(type, Processor::hexNumber);
  // A leading letter gets a zero in front, so that the text still starts like a number: 12 becomes
  // C, then 0C, then 0Ch, while 7 stays 7h.
  if (text[0] >= u'A') text = u"0" + text;
  return text + u"h";
}

String describePartitionType(std::uint8_t typeByte, std::uint32_t kind) {
  constexpr std::uint8_t securedZone = 0xBC;
  const String fileSystem = getFileSystemTypeName(kind);
  // The type 0xBC passes with every file system, so it never leads to the text about a mismatch.
  if (typeByte == securedZone || mbrTypeMatchesFileSystemKind(kind, typeByte)) {
    return isLbaPartitionType(typeByte) ? String(fileSystem + u" (LBA)") : fileSystem;
  }
  const String type = formatMbrTypeText(typeByte);
  // With no file system found and a type that maps to none either, there are no two sides to
  // compare, so the type stands alone.
  if (kind == FSType::none && mbrTypeToFileSystemKind(typeByte) == 0) return type;
  return Processor::formatMessage(catalogueTexts[Text::typeDoesNotFit], {fileSystem, type});
}

String getManagedSpaceName(std::uint8_t coveringType) {
  switch (coveringType) {
    case 0x42:
      return catalogueTexts[Text::dynamicDiskSpace];
    case 0x44:
      return catalogueTexts[Text::diskManager44Space];
    case 0x54:
      return catalogueTexts[Text::diskManager54Space];
    case 0x55:
      return catalogueTexts[Text::diskManager55Space];
    default:
      return {};
  }
}

String getBusTypeName(std::uint32_t busType) {
  // The bus type is the index, so the order is fixed: 3 gives busAta and 11 busSata. From 12 on
  // the answer is busUnknown.
  constexpr TextId buses[] = {Text::busUnknown,  Text::busScsi,  Text::busAtapi,        Text::busAta,
                              Text::busFireWire, Text::busSsa,   Text::busFibreChannel, Text::busUsb,
                              Text::busRaid,     Text::busIscsi, Text::busSas,          Text::busSata};
  return catalogueTexts[busType < std::size(buses) ? buses[busType] : Text::busUnknown];
}

}  // namespace LuProcessor
