/*
 * Answers questions about a file system by its number, from the one table that findFileSystem
 * searches. The lookup goes through a single helper that gives a placeholder for an unknown
 * number, so the queries need no null test of their own.
 */
#include "resizer/fs_type.h"

#include "resizer/file_systems.h"

namespace resizer {

namespace {

const FileSystemKind& of(std::uint32_t type) {
  // Static, because the function returns a reference to it that must outlive the call.
  static constexpr FileSystemKind unknown{FSType::count, nullptr};
  const FileSystemKind* kind = findFileSystem(type);
  return kind ? *kind : unknown;
}

}  // namespace

// The families are bits of one word, and a type may belong to several. A nonzero result of the
// mask becomes true.
bool IsFATFamily(std::uint32_t type) { return of(type).families & Family::fat; }
bool IsCommonResizeType(std::uint32_t type) { return of(type).families & Family::commonResize; }
bool IsLinuxFamily(std::uint32_t type) { return of(type).families & Family::linuxSystem; }
bool IsWindowsFamily(std::uint32_t type) { return of(type).families & Family::windowsSystem; }
bool IsDetailedType(std::uint32_t type) { return of(type).families & Family::detailed; }
bool IsExtFamily(std::uint32_t type) { return of(type).families & Family::ext; }
bool IsFreeSpaceTypeA(std::uint32_t type) { return of(type).families & Family::freeSpaceA; }
bool IsFreeSpaceTypeB(std::uint32_t type) { return of(type).families & Family::freeSpaceB; }

const char16_t* nameOfType(std::uint32_t type) {
  const auto& name = of(type).name;
  // A name is either a number in the text catalogue or a pointer to fixed text. The placeholder
  // holds a null pointer, which passes through the second branch.
  return std::holds_alternative<TextId>(name) ? catalogueTexts[std::get<TextId>(name)]
                                              : std::get<const char16_t*>(name);
}

std::uint8_t usualMbrType(std::uint32_t type) { return of(type).mbrType; }
std::uint32_t MaxLabelLength(std::uint32_t type) { return of(type).labelLength; }
std::uint32_t SerialNumberLength(std::uint32_t type) { return of(type).serialLength; }

}  // namespace resizer
