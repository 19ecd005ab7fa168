#include "operations/type_names.h"

#include "common/catalogue.h"
#include "engine/file_system_types.h"
#include "engine/model/partition_types.h"
#include "processor/message_format.h"
#include "processor/number_format.h"
#include "resizer/fs_type.h"

using Processor::String;
namespace FSType = resizer::FSType;

namespace LuProcessor {

namespace {

constexpr std::size_t fat12Text = 2052;
constexpr std::size_t unknownFileSystemText = 3759;

}  // namespace

String getFileSystemTypeName(std::uint32_t kind, std::uint32_t fatWidth) {
  if (kind == FSType::fat16 && fatWidth == 12) return catalogueTexts[fat12Text];
  const char16_t* name = resizer::nameOfType(kind);
  return name ? name : catalogueTexts[unknownFileSystemText];
}

String formatMbrTypeText(std::uint8_t typeByte) {
  String text = u"0x";
  Processor::appendNumber(text, Processor::hexNumber, typeByte);
  const char* name = getPartitionTypeName(typeByte);
  return text + u" (" + (name ? Processor::fromUtf8(name) : String(catalogueTexts[unknownFileSystemText])) + u")";
}

String describePartitionType(std::uint8_t typeByte, std::uint32_t kind) {
  constexpr std::size_t typeDoesNotFitText = 1916;
  constexpr std::uint8_t securedZone = 0xBC;
  const String fileSystem = getFileSystemTypeName(kind);
  if (typeByte == securedZone || mbrTypeMatchesFileSystemKind(kind, typeByte)) {
    return isLbaPartitionType(typeByte) ? String(fileSystem + u" (LBA)") : fileSystem;
  }
  const String type = formatMbrTypeText(typeByte);
  if (kind == FSType::none && mbrTypeToFileSystemKind(typeByte) == 0) return type;
  return Processor::formatMessage(catalogueTexts[typeDoesNotFitText], {fileSystem, type});
}

String getBusTypeName(std::uint32_t busType) {
  constexpr std::size_t firstBusText = 2235, unknownBusText = 2246;
  constexpr std::uint32_t busCount = 11;
  return catalogueTexts[busType >= 1 && busType <= busCount ? firstBusText + busType - 1 : unknownBusText];
}

}  // namespace LuProcessor
