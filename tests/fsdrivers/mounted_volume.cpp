/*
 * Reads and changes the files of a volume through its file system driver and turns the results
 * into strings, trees and codes that tests can compare. A MountedVolume keeps the root directory,
 * and its operations start there. Errors stay on the driver's objects until somebody looks:
 * reading methods pass the object to check, which throws, while changing ones return the code of
 * the file or, without a file, that of the root. treeOfFolder describes a host folder in the same
 * form as MountedVolume::tree, so that differences can compare the two.
 */
#include "fsdrivers/mounted_volume.h"

#include <filesystem>
#include <fstream>
#include <sstream>

using Common::fromUtf8;
namespace fs = std::filesystem;

namespace {

// Lists the codes in hex from the outermost error down through its causes, and stops at the first
// part that has not failed.
std::string codesOf(const Common::Error& error) {
  std::ostringstream text;
  text << "error" << std::hex;
  for (Common::Error part = error; part.failed(); part = part.cause()) text << ' ' << part.code();
  return text.str();
}

// The error is taken off the object, because tree catches some of these exceptions and goes on
// using the same root.
void check(file_object& object) {
  if (object.hasError()) throw MountedVolume::VolumeError(object.takeError());
}

std::uint32_t writeAt(rio_file& file, std::uint64_t offset, std::string_view contents) {
  file.seek(offset);
  file.writeAll(contents.data(), contents.size());
  return file.error().code();
}

}  // namespace

FileTree treeOfFolder(const std::string& folder) {
  FileTree tree;
  for (const fs::directory_entry& entry : fs::recursive_directory_iterator(folder)) {
    std::ostringstream node;
    // Links are asked for first, since the other two questions follow a link and would answer for
    // its target.
    if (entry.is_symlink()) {
      node << 'l' << fs::read_symlink(entry).string();
    } else if (entry.is_regular_file()) {
      // An empty file inserts nothing and sets the fail bit of node, but the "f" is already there
      // and str still returns it.
      node << 'f' << std::ifstream(entry.path(), std::ios::binary).rdbuf();
    } else {
      node << (entry.is_directory() ? 'd' : 'o');
    }
    // The folder must come without a slash at its end: "/tmp/x" turns "/tmp/x/a" into "/a",
    // whereas "/tmp/x/" would leave "a".
    tree[entry.path().string().substr(folder.size())] = node.str();
  }
  return tree;
}

std::string differences(const FileTree& expected, const FileTree& found) {
  std::string text;
  for (const auto& [path, node] : expected) {
    const auto other = found.find(path);
    if (other == found.end()) {
      text += "missing: " + path + "\n";
    } else if (other->second != node) {
      // The position counts the kind letter, hence the 1 taken off: "fabc" against "fabX" differ
      // at 3, shown as 2 of 3. Different kinds show as -1.
      const auto at = std::ranges::mismatch(node, other->second).in1 - node.begin();
      text += "differs: " + path + " at " + std::to_string(at - 1) + " of " + std::to_string(node.size() - 1) + "\n";
    }
  }
  for (const auto& [path, node] : found) {
    if (!expected.contains(path)) text += "unexpected: " + path + "\n";
  }
  return text.substr(0, 2000);
}

std::string noise(std::size_t size, unsigned seed) {
  std::string bytes(size, '\0');
  std::uint64_t state = seed * 0x9E3779B97F4A7C15 + 1;
  // The state wraps at 64 bits. Its top byte is used because the low bits of such a generator
  // repeat after very few steps.
  for (char& byte : bytes) byte = static_cast<char>((state = state * 6364136223846793005 + 1) >> 56);
  return bytes;
}

MountedVolume::VolumeError::VolumeError(const Common::Error& error)
    : std::runtime_error(codesOf(error)), code(error.code()) {}

MountedVolume::MountedVolume(const VolumeSource& source) {
  Common::Error why;
  const DriverPtr driver = FileSystemDriverFactory::Probe(source, why);
  if (!driver) throw VolumeError(why);
  root_ = driver->OpenRootDirectory();
}

std::string MountedVolume::get(const std::string& path) {
  const auto file = root_->openRead(fromUtf8(path).c_str(), true);
  // A failed open is recorded on the root, so this has to come before file is used.
  check(*root_);
  std::string contents(file->getSize(), '\0');
  file->readAll(contents.data(), contents.size());
  check(*file);
  return contents;
}

FileTree MountedVolume::tree(const std::string& directory) {
  constexpr std::size_t longestPath = 4096;
  // On a damaged volume a folder may contain itself. Each level makes the path longer, so this
  // limit ends the recursion.
  if (directory.size() > longestPath) throw VolumeError(FileCorrupt());
  const auto opened = root_->openDir(fromUtf8(directory + "/").c_str());
  check(*root_);
  const i_dir::Iter entry = opened->list();
  check(*opened);

  const auto nodeOfFile = [&](const std::string& path) {
    try {
      return "f" + get(path);
    } catch (const VolumeError& error) {
      if (error.code != Common::ErrorCode::fileReparsePoint) throw;
      return std::string("o");  // only its system can read it
    }
  };
  FileTree found;
  // The end of the list is an error of the iterator as well; after the loop, fileEnd is told apart
  // from real failures.
  for (; !entry->hasError(); entry->next()) {
    const std::uint32_t type = entry->type();
    const bool isLink =
        type == EntryKind::linkToFile || type == EntryKind::linkToDirectory || type == EntryKind::junction;
    const char16_t* name = entry->name();
    const char16_t* target = isLink ? entry->linkTarget() : nullptr;
    check(*entry);
    const std::string path = directory + "/" + Common::toUtf8(name);
    // Links are told apart first and never entered, so a link to a parent folder causes no loop.
    found[path] = isLink                         ? "l" + Common::toUtf8(target ? target : u"")
                  : type == EntryKind::directory ? "d"
                  : type == EntryKind::file      ? nodeOfFile(path)
                                                 : "o";
    if (type == EntryKind::directory) found.merge(tree(path));
  }
  if (entry->error().code() != Common::ErrorCode::fileEnd) check(*entry);
  return found;
}

std::uint64_t MountedVolume::freeBytes() {
  std::uint64_t total = 0, free = 0, available = 0;
  root_->sizes(total, free, available);
  check(*root_);
  return free;
}

std::uint32_t MountedVolume::put(const std::string& path, std::string_view contents) {
  const auto file = root_->create(fromUtf8(path).c_str());
  // With a file, errors are found on the file; without one, the reason is on the root.
  return file ? writeAt(*file, 0, contents) : outcome();
}

std::uint32_t MountedVolume::write(const std::string& path, std::uint64_t offset, std::string_view contents) {
  const auto file = root_->openReadWrite(fromUtf8(path).c_str());
  return file ? writeAt(*file, offset, contents) : outcome();
}

std::uint32_t MountedVolume::truncate(const std::string& path, std::uint64_t size) {
  const auto file = root_->openReadWrite(fromUtf8(path).c_str());
  if (!file) return outcome();
  file->setSize(size);
  return file->error().code();
}

std::uint32_t MountedVolume::mkdir(const std::string& path) {
  root_->makeDir(fromUtf8(path).c_str());
  return outcome();
}

std::uint32_t MountedVolume::rmdir(const std::string& path) {
  root_->removeDir(fromUtf8(path).c_str());
  return outcome();
}

std::uint32_t MountedVolume::rm(const std::string& path) {
  root_->removeFile(fromUtf8(path).c_str());
  return outcome();
}

std::uint32_t MountedVolume::mv(const std::string& path, const std::string& newPath) {
  root_->rename(fromUtf8(path).c_str(), fromUtf8(newPath).c_str());
  return outcome();
}

std::uint32_t MountedVolume::ln(const std::string& path, const std::string& newPath) {
  // The driver takes the new name first, the reverse of the order here; createLink does so too.
  root_->createHardLink(fromUtf8(newPath).c_str(), fromUtf8(path).c_str());
  return outcome();
}

std::uint32_t MountedVolume::symlink(const std::string& target, const std::string& newPath) {
  root_->createLink(fromUtf8(newPath).c_str(), fromUtf8(target).c_str());
  return outcome();
}

std::uint32_t MountedVolume::sync() {
  WriteBackRequest request;
  root_->control(request);
  return outcome();
}
