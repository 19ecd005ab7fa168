// From paths to directories, and the operations that must keep what is remembered of both right.
#include "fsdrivers/framework/driver_objects.h"
#include "fsdrivers/framework/volume_path.h"

using Common::WString;
using Common::WStringView;
using DirectoryPtr = FileSystemDriver::DirectoryPtr;

namespace {

constexpr std::size_t mostDirectories = 8, mostPaths = 256;

/// The list of directories is one holder itself.
bool isIdle(const DirectoryPtr& listed) { return listed.use_count() == 1; }

// Errors other than a wrong kind pass through, so RenamePath stops before it moves anything.
std::optional<std::uint64_t> idIfDirectory(FileSystemDriver::DirectoryObject& parent, const WString& name) {
  try {
    return parent.GetSubdirectoryId(name);
  } catch (const Common::Error& error) {
    if (error.code() != Common::ErrorCode::fileWrongKind) throw;
    return std::nullopt;
  }
}

}  // namespace

// Keeps one listed object per id, the latest used in front, which is the order TrimDirectories
// relies on. If opening throws, the list stays as it was.
DirectoryPtr FileSystemDriver::GetDirectoryObject(std::uint64_t id) {
  const auto found = std::ranges::find(directories_, id, &DirectoryObject::GetId);
  if (found == directories_.end()) {
    directories_.push_front(OpenDirectoryById(id));
  } else {
    directories_.splice(directories_.begin(), directories_, found);
  }
  return directories_.front();
}

void FileSystemDriver::TrimDirectories() {
  // Goes from the longest unused towards the front and passes over those held elsewhere, so the
  // list may stay above the limit. A flush that throws leaves its directory listed.
  for (auto next = directories_.end(); next != directories_.begin() && directories_.size() > mostDirectories;) {
    if (!isIdle(*--next)) continue;
    (*next)->Flush();
    next = directories_.erase(next);
  }
}

void FileSystemDriver::DestroyDirectories() { directories_.clear(); }

DirectoryPtr FileSystemDriver::WalkPath(WStringView path) {
  WString folded(path.substr(path.empty() ? 0 : 1));
  FoldName(folded);
  const WStringView rest = folded;

  // What is known of a path is known of all above it.
  std::vector<std::uint64_t> way{0};
  DirectoryPtr directory;
  for (std::size_t next = 0; next < rest.size();) {
    // For a/b the rounds look up a with end 1, then a/b with end 3; the min turns a missing slash
    // into the end of the text.
    const std::size_t end = std::min(rest.find(u'/', next), rest.size());
    if (const auto known = paths_.find(rest.substr(0, end)); known != paths_.end()) {
      way.push_back(known->second);
    } else {
      if (!directory) directory = GetDirectoryObject(way.back());
      const std::uint64_t id = directory->GetSubdirectoryId(WString(rest.substr(next, end - next)));
      if (std::ranges::count(way, id)) throw FileCorrupt();  // a directory inside itself: a tree without end
      directory = GetDirectoryObject(id);
      paths_.emplace(rest.substr(0, end), id);
      way.push_back(id);
      TrimDirectories();
    }
    next = end + 1;
  }
  directory = GetDirectoryObject(way.back());
  // Not inside the loop: were a forgotten and a/b then added, a later walk would find a/b known
  // while directory still stood at a, and look for the next name there.
  if (paths_.size() > mostPaths) ForgetPaths();
  TrimDirectories();
  return directory;
}

void FileSystemDriver::RenamePath(WStringView from, WStringView to) {
  const SplitPath source(from), target(to);
  if (source.name.empty() || target.name.empty()) throw FileBadName();
  const DirectoryPtr sourceParent = WalkPath(source.parent), targetParent = WalkPath(target.parent);

  if (const std::optional<std::uint64_t> moved = idIfDirectory(*sourceParent, source.name)) {
    // Moving /a to /a/b/c meets /a on the way up from /a/b and is refused, since it would cut the
    // tree off from its root. The root itself, of size 1, isn't tried.
    for (WString above = target.parent; above.size() > 1; above = SplitPath(above).parent) {
      if (WalkPath(above)->GetId() == *moved) throw FileBadName();
    }
    // Paths through the moved directory would still lead to it by its old name. The loop above may
    // have added some, so this comes after it.
    ForgetPaths();
  }
  PrepareMove(to);
  sourceParent->Rename(source.name, *targetParent, target.name);
  // Set only once the rename has succeeded: a move to this name may then skip the write-back,
  // while a removal brings one on.
  vacatedPath_ = from;
}

void FileSystemDriver::LinkPath(WStringView link, WStringView existing) {
  const SplitPath made(link), source(existing);
  if (made.name.empty() || source.name.empty()) throw FileCannotCreate();
  const DirectoryPtr parent = WalkPath(made.parent), sourceParent = WalkPath(source.parent);
  parent->CreateHardLink(made.name, *sourceParent, source.name);
}

void FileSystemDriver::SymlinkPath(WStringView path, const WString& target) {
  const SplitPath link(path);
  if (link.name.empty()) throw FileCannotCreate();
  WalkPath(link.parent)->CreateSymbolicLink(link.name, target);
}

void FileSystemDriver::RemoveFilePath(WStringView path) {
  const SplitPath removed(path);
  if (removed.name.empty()) throw FileIsDirectory();
  PrepareRemoval();
  WalkPath(removed.parent)->RemoveFile(removed.name);
}

void FileSystemDriver::RemoveDirectoryPath(WStringView path) {
  const SplitPath removed(path);
  if (removed.name.empty()) throw FileIsDirectory();
  PrepareRemoval();
  // The walk leaves the directory listed, so the search below finds it. The returned pointer is
  // gone by the end of this line; kept, it would count as a holder and isIdle would fail.
  const std::uint64_t id = WalkPath(path)->GetId();
  const auto listed = std::ranges::find(directories_, id, &DirectoryObject::GetId);
  if (!isIdle(*listed) || (*listed)->OpenFirstEntry()) throw FileIsDirectory();

  (*listed)->Flush();
  directories_.erase(listed);
  std::erase_if(paths_, [id](const auto& known) { return known.second == id; });
  WalkPath(removed.parent)->RemoveDirectory(removed.name);
}
