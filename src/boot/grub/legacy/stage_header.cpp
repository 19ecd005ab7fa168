/*
 * Finds, reads and replaces the fields of a stage's header, within the first 0x270 bytes of the
 * image. The version's text has a fixed start but no fixed length, so what follows it must be
 * located by its closing zero. behindVersion does this for the readers and for setPathOfStage. A
 * stage 1.5 has a LocationWord before its path, a stage 2 has none, and kindOfStage tells them
 * apart.
 */
#include "boot/grub/legacy/stage_header.h"

#include <algorithm>

namespace kel {
namespace {

constexpr std::size_t stageIdAt = 0x210, versionAt = 0x212;
constexpr std::uint8_t lastStage1_5Id = 10;  // one for each file system

/// Where so many bytes fit behind the version's text.
std::optional<std::size_t> behindVersion(std::string_view image, std::size_t size) {
  // A version "0.97" at 0x212 has its zero at 0x216, so the next field starts at 0x217. A stage
  // 1.5 then has its path at 0x21B, with 0x270 - 0x21B = 85 bytes for it, the closing zero
  // included.
  const std::string_view header = image.substr(0, shortestStageImage);
  const std::size_t end = header.find('\0', versionAt);
  return end != header.npos && end + 1 + size <= header.size() ? std::optional(end + 1) : std::nullopt;
}

/// skipped: what stands between the version and the path.
std::string readPath(std::string_view image, std::size_t skipped) {
  const auto place = behindVersion(image, skipped);
  const std::string_view field = place ? image.substr(0, shortestStageImage).substr(*place + skipped) : "";
  // Blanks and control bytes before the path are passed over, and the next such byte ends it.
  const auto first = std::ranges::find_if(field, isVisibleChar);
  return {first, std::find_if_not(first, field.end(), isVisibleChar)};
}

std::size_t bytesBeforePath(std::string_view image) {
  return kindOfStage(image) == StageKind::stage1_5 ? sizeof(LocationWord) : 0;
}

}  // namespace

// The jump and the id must agree. An id of 3 with the jump of a stage 2 gives neither.
StageKind kindOfStage(std::string_view image) {
  const std::string_view jump = partOf(image, biosSectorSize, 3);
  const auto id = fieldAt<std::uint8_t>(image, stageIdAt);
  if (jump == "\xEA\x70\x22" && id >= 1 && id <= lastStage1_5Id) return StageKind::stage1_5;
  return jump == "\xEA\x70\x82" && id == 0 ? StageKind::stage2 : StageKind::neither;
}

std::uint16_t firstSegmentOf(StageKind kind) { return kind == StageKind::stage1_5 ? 0x200 : 0x800; }

std::optional<std::size_t> findStage2Location(std::string_view image) {
  return behindVersion(image, sizeof(LocationWord));
}

LocationWord stage2LocationOf(std::string_view image) {
  const auto place = findStage2Location(image);
  return place ? fieldAt<LocationWord>(image, *place) : LocationWord();
}

std::string stage2PathOf(std::string_view stage1_5) { return readPath(stage1_5, sizeof(LocationWord)); }

std::string configPathOf(std::string_view stage2) { return readPath(stage2, 0); }

std::string pathOfStage(std::string_view image) { return readPath(image, bytesBeforePath(image)); }

// As many bytes are replaced as are written, so the image keeps its length. Writing "/a" over
// "/grub" leaves "ub" behind the new zero, where readPath no longer looks.
bool setPathOfStage(std::string& image, const std::string& path) {
  const std::size_t skipped = bytesBeforePath(image), size = path.size() + 1;
  const auto place = behindVersion(image, skipped + size);
  if (place) image.replace(*place + skipped, size, path.c_str(), size);
  return place.has_value();
}

bool isVisibleChar(char byte) { return static_cast<unsigned char>(byte) > ' ' && byte != '\x7F'; }

}  // namespace kel
