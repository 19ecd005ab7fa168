/*
 * Changes a mounted volume at random and makes the same change in a model, a map from full path to
 * a shared string. The first character of that string is the kind, d for a directory, f for a file
 * and l for a symbolic link, and the rest is the contents or the target. Each step draws one
 * operation and reports its error as text, and expected gives the model for comparison with the
 * volume. The generator's seed is fixed, so a run repeats as long as the volume answers alike.
 */
#include "fsdrivers/random_changes.h"

#include <sstream>

namespace {

std::shared_ptr<std::string> makeNode(std::string text) { return std::make_shared<std::string>(std::move(text)); }

}  // namespace

/// Mostly small, often at the border of a block, now and then large enough to pass the cache.
std::size_t RandomChanges::someSize() {
  const std::size_t kind = below(20);
  if (kind < 8) return below(700);
  // Sizes from 511 to 8193: a power of two from 512 to 8192, less one, exact or plus one.
  if (kind < 13) return (std::size_t{512} << below(5)) + below(3) - 1;
  return below(kind < 19 ? 20'000 : 200'000);
}

/// The number of the step keeps names apart, also where case doesn't.
std::string RandomChanges::newPath() {
  static const std::string stems[] = {"A",    "file",  "A rather long name", "Größe ü",
                                      "файл", "x.y+z", std::string(70, 'n')};
  static const std::string endings[] = {"", ".TXT", ".tar.gz", ".html"};
  std::string directory = pick("d");
  if (directory.empty() || directory.size() > 200 || below(3) == 0) directory = top_;
  std::string stem = stems[below(std::size(stems))];
  if (abilities_.decomposesNames && (stem == "Größe ü" || stem == "файл")) stem = "Gro\u0308ße Σи\u0306";
  return directory + "/" + stem + std::to_string(steps_) + endings[below(std::size(endings))];
}

std::string RandomChanges::pick(std::string_view kinds) {
  std::vector<const std::string*> paths;
  for (const auto& [path, node] : nodes_) {
    // The top directory is no candidate, so no step removes or moves it.
    if (path != top_ && kinds.find(node->front()) != kinds.npos) paths.push_back(&path);
  }
  return paths.empty() ? "" : *paths[below(paths.size())];
}

bool RandomChanges::isFull(const std::string& directory) const {
  // The slash matters, as a name such as "A1.TXT" sorts between "A1" and "A1/" and would otherwise
  // hide what is inside.
  const auto inside = nodes_.lower_bound(directory + "/");
  return inside != nodes_.end() && inside->first.starts_with(directory + "/");
}

std::uint64_t RandomChanges::bytesInUse() const {
  constexpr std::uint64_t slack = 8192;
  std::uint64_t bytes = 0;
  for (const auto& [path, node] : nodes_) bytes += node->size() + slack;
  return bytes;
}

std::uint32_t RandomChanges::add(MountedVolume& volume) {
  const std::string path = newPath(), file = pick("f");
  const std::size_t kind = below(12);
  doing_ = "making " + path;
  if (kind < 2) {
    nodes_[path] = makeNode("d");
    return volume.mkdir(path);
  }
  if (kind == 2 && abilities_.hasHardLinks && !file.empty()) {
    // Both names share one string, so a later write through either shows under both.
    nodes_[path] = nodes_[file];
    return volume.ln(file, path);
  }
  if (kind == 3 && abilities_.hasSymbolicLinks) {
    const std::string target(1 + below(120), 't');
    nodes_[path] = makeNode("l" + target);
    return volume.symlink(target, path);
  }
  const std::string contents = noise(someSize(), steps_);
  nodes_[path] = makeNode("f" + contents);
  return volume.put(path, contents);
}

std::uint32_t RandomChanges::changeFile(MountedVolume& volume) {
  const std::string path = pick("f");
  if (path.empty()) return 0;
  std::string& node = *nodes_[path];
  const std::string contents = noise(someSize() + 1, steps_);
  // The kind letter makes node.size() one more than the file's length. A file of 10 bytes has 11
  // here, so place is 0 to 10 two times in three, and otherwise the end or someSize() beyond it.
  const std::size_t place = below(3) ? below(node.size()) : node.size() - 1 + below(2) * someSize();
  switch (below(6)) {
    case 0:
      doing_ = "rewriting " + path;
      node = "f" + contents;
      return volume.put(path, contents);
    case 1:
    case 2:
      doing_ = "truncating " + path;
      node.resize(1 + place);
      return volume.truncate(path, place);
    case 3:
      doing_ = "reading " + path;
      return "f" + volume.get(path) == node ? 0 : Common::ErrorCode::fileCorrupt;
    default:
      doing_ = "writing into " + path;
      // A gap before place is filled with zeros first, as replace throws if its position is past
      // the end.
      node.resize(std::max(node.size(), 1 + place));
      node.replace(1 + place, contents.size(), contents);
      return volume.write(path, place, contents);
  }
}

std::uint32_t RandomChanges::move(MountedVolume& volume) {
  const std::string from = pick("fdl"), to = newPath();
  if (from.empty()) return 0;
  doing_ = "moving " + from + " to " + to;
  const std::uint32_t code = volume.mv(from, to);
  const bool staysInDirectory = from.substr(0, from.rfind('/')) == to.substr(0, to.rfind('/'));
  // Such moves must be refused with fileBadName, and the model then stays as it was. Another
  // answer, success included, counts as a failure.
  if (to.starts_with(from + "/") || (!abilities_.movesFullDirectories && isFull(from) && !staysInDirectory))
    return code == Common::ErrorCode::fileBadName ? 0 : Common::ErrorCode::fileCorrupt;
  // Emptied before it is filled again, so new paths never mix with those still to be visited.
  // Moving /t/A1 to /t/file9 turns /t/A1/x2 into /t/file9/x2, and the slash keeps /t/A10 where it
  // is.
  for (const auto& [path, node] : std::exchange(nodes_, {})) {
    nodes_[path == from || path.starts_with(from + "/") ? to + path.substr(from.size()) : path] = node;
  }
  return code;
}

std::uint32_t RandomChanges::remove(MountedVolume& volume) {
  const std::string path = pick("fdl");
  if (path.empty()) return 0;
  doing_ = "removing " + path;
  const std::uint32_t code = *nodes_[path] == "d" ? volume.rmdir(path) : volume.rm(path);
  if (isFull(path)) return code == Common::ErrorCode::fileIsDirectory ? 0 : Common::ErrorCode::fileCorrupt;
  nodes_.erase(path);
  return code;
}

std::string RandomChanges::step(MountedVolume& volume) {
  const std::size_t kind = below(100);
  std::uint32_t code = 0;
  if (steps_++ == 0) {
    doing_ = "beginning";
    nodes_[top_] = makeNode("d");
    code = volume.mkdir(top_);
  } else if (kind < 15 || bytesInUse() > room_) {
    // Over the limit, every step tries to remove something until the model fits again.
    code = remove(volume);
  } else if (kind < 50) {
    code = add(volume);
  } else if (kind < 85) {
    code = changeFile(volume);
  } else if (kind < 99) {
    code = move(volume);
  } else {
    doing_ = "writing back";
    code = volume.sync();
  }
  std::ostringstream failure;
  if (code) failure << "step " << steps_ << ", " << doing_ << ": error " << std::hex << code;
  return failure.str();
}

FileTree RandomChanges::expected() const {
  FileTree tree;
  for (const auto& [path, node] : nodes_) tree[path] = *node;
  return tree;
}
