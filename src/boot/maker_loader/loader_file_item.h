// A piece of the loader's image file, and where its contents come from.
#pragma once

#include <list>
#include <memory>

#include "platform/windows/directory.h"

namespace LoaderActivator {

namespace ItemKind {
inline constexpr std::uint32_t stageArea = 1;  // what the boot sector loads
inline constexpr std::uint32_t mainFile = 2;   // when the loader is activated again, all of the file area
inline constexpr std::uint32_t kernel = 3;
inline constexpr std::uint32_t ramDisk = 4;
inline constexpr std::uint32_t furtherFile = 5;
inline constexpr std::uint32_t blockMap = 6;
inline constexpr std::uint32_t mapIndex = 7;
inline constexpr std::uint32_t otherFile = 8;
inline constexpr std::uint32_t configuration = 9;
inline constexpr std::uint32_t directory = 10;  // of the file area
inline constexpr std::uint32_t areaDescriptor = 11;
inline constexpr std::uint32_t stageList = 12;
inline constexpr std::uint32_t bootSector = 13;
inline constexpr std::uint32_t anyFile = 14;
}  // namespace ItemKind

/// Maps name its blocks by their number in the file system.
bool isFileItemKind(std::uint32_t kind);
/// It is found by its sectors.
bool isSectorItemKind(std::uint32_t kind);

class LoaderFileItem {
 public:
  LoaderFileItem() = default;
  /// An empty one of the usual kind: what the other owns can't be shared.
  LoaderFileItem(const LoaderFileItem&) {}
  LoaderFileItem& operator=(const LoaderFileItem&) = delete;

  /// To an open file. Both may be null.
  void reset(std::unique_ptr<ri_file> openFile, const char* text);
  bool isOpen() const { return (directory && !fileName.empty()) || file; }
  /// The file to read it from: the item's own, or one that is opened into the slot. Throws
  /// ActivationError::sourceNotOpened.
  ri_file& open(std::unique_ptr<ri_file>& slot) const;

  std::uint32_t kind = ItemKind::anyFile;
  std::unique_ptr<rio_dir> directory;
  Common::WString fileName;  // in that directory
  std::unique_ptr<ri_file> file;
  std::string sourceText;
  std::string loaderFileName;  // in the file area
  bool flag = true;
  Common::WString furtherText;
};

/// With its place in the image.
struct ImageItem : LoaderFileItem {
  std::uint32_t offset = 0, length = 0;  // in bytes, the length without what fills its last block
  std::uint32_t firstBlock = 0;          // of a file, in the file area
};

/// Of those without a name of their own: "file0001.dat" and so on, counted for the whole program.
std::string itemFileName(const LoaderFileItem& item);

/// As a directory of FAT has it, eleven characters in upper case. Empty for a name that begins or ends with its dot.
std::string toShortName(const std::string& name);
std::string fromShortName(std::string_view field);
void upperCaseInPlace(std::string& text);

}  // namespace LoaderActivator
