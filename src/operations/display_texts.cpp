/*
 * Turns partition types, errors and progress figures into what lists and reports show. The type
 * texts build on each other: a name, then the hex number with that name, then the file system with
 * a remark if the two disagree. Times and speeds are whole numbers in which 0 means that nothing
 * is known, and the functions that add an estimate or a speed rely on this.
 */
#include "operations/display_texts.h"

#include <algorithm>

#include "engine/file_system_types.h"
#include "engine/model/partition_types.h"
#include "engine/query_codes.h"
#include "operations/engine_text.h"
#include "operations/number_text.h"
#include "operations/type_names.h"
#include "processor/error_format.h"
#include "processor/message_format.h"
#include "resizer/fs_type.h"
#include "texts/file_systems.h"

using Processor::ProgressState;
using Processor::String;

namespace LuProcessor {

// Holds the product of any two 64-bit numbers, which estimateTimeLeft needs. The keyword keeps
// pedantic builds from warning about the type.
__extension__ using Wide = unsigned __int128;

static String smallHex(std::uint8_t number) { return formatNumberText(number, Processor::hexNumber).toLower(); }

String getFileSystemText(std::uint32_t kind, std::uint32_t subkind) { return getFileSystemTypeName(kind, subkind); }

// A type without a name still shows its number: 0xAB ends in "(ab)".
String getPartitionTypeText(std::uint8_t type) {
  if (const char* name = getPartitionTypeName(type)) return Processor::fromUtf8(name);
  return catalogueTexts[Text::fsUnknown] + (u"(" + smallHex(type) + u")");
}

String formatPartitionTypeByte(std::uint8_t type) {
  return u"0x" + smallHex(type) + u" (" + getPartitionTypeText(type) + u")";
}

String formatPartitionType(std::uint8_t type, std::uint32_t kind) {
  constexpr std::uint8_t securedZone = 0xBC;
  const String fileSystem = getFileSystemText(kind, 16);
  if (mbrTypeMatchesFileSystemKind(kind, type)) {
    return isLbaPartitionType(type) ? String(fileSystem + u" (LBA)") : fileSystem;
  }
  // This type shows its own name even where it doesn't match the file system.
  if (type == securedZone) return getPartitionTypeText(type);
  const String typeText = formatPartitionTypeByte(type);
  // With no file system, and a type that implies none, there is nothing to contradict, so the type
  // stands alone.
  if (kind == resizer::FSType::none && mbrTypeToFileSystemKind(type) == 0) return typeText;
  return formatTwoTexts(catalogueTexts[Text::typeDoesNotFit], fileSystem, typeText);
}

String formatTwoTexts(const String& pattern, const String& first, const String& second) {
  return Processor::formatMessage(pattern, {first, second});
}

String getEngineTextOfQuery80() { return engineText(EngineQuery::label); }

String formatError(const Common::Error& error) {
  String text;
  Processor::ErrorFormat::create()->format(text, error);
  return text;
}

// Assumes that the rest goes at the average pace so far: with 250 of 1000 done in 20, it is 20 *
// 750 / 250 = 60. The early return also prevents a division by zero.
std::uint64_t estimateTimeLeft(std::uint64_t total, std::uint64_t done, std::uint64_t elapsed) {
  if (elapsed == 0 || done == 0) return 0;
  // The minimum keeps the subtraction from wrapping when more is done than the total; the time
  // left is then 0.
  const Wide left = static_cast<Wide>(elapsed) * (total - std::min(done, total)) / done;
  // Very long estimates stop at the largest 64-bit number instead of being cut to their low bits.
  return static_cast<std::uint64_t>(std::min<Wide>(left, UINT64_MAX));
}

// From 2000 at time 10 to 5000 at time 20 gives 300. The division drops fractions, so less than
// one per unit of time becomes 0. Amounts or times that stand still or run backwards give 0 too.
std::uint64_t transferSpeed(std::uint64_t lastTime, std::uint64_t now, std::uint64_t lastAmount, std::uint64_t amount) {
  return amount <= lastAmount || now <= lastTime ? 0 : (amount - lastAmount) / (now - lastTime);
}

void addNumber(ProgressState& state, const char* name, std::uint64_t number) {
  auto item = std::make_unique<xml_node>(name);
  item->setAttributeUInt("value", number);
  state.addXmlData(std::move(item));
}

void addElapsedTime(ProgressState& state, std::uint64_t milliseconds) {
  addNumber(state, "xml_data_elapsed_time", milliseconds);
}

void addEstimatedTime(ProgressState& state, std::uint64_t milliseconds) {
  if (milliseconds) addNumber(state, "xml_data_estimated_time", milliseconds);
}

void addSpeed(ProgressState& state, std::uint64_t bytesPerMillisecond) {
  if (bytesPerMillisecond) addNumber(state, "xml_data_speed", bytesPerMillisecond);
}

}  // namespace LuProcessor
