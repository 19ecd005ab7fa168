#include "boot/grub/partition_root.h"

#include <algorithm>
#include <deque>

#include "boot/files/files.h"
#include "boot/grub/grub_messages.h"
#include "boot/views/errors.h"
#include "common/error_codes.h"
#include "resizer/foreign/signatures.h"
#include "texts/grub.h"

namespace kel {
namespace {

using Common::WString;
using Common::WStringView;
using Names = std::deque<WString>;

constexpr unsigned mostLinks = 40;  // as many as Linux follows

/// Goes on from the names along the path. Nothing lies above the root.
void follow(Names& names, const i_dir& root, WStringView path) {
  const auto isSeparator = [&](char16_t unit) { return unit == u'/' || root.isSeparator(unit); };
  if (!path.empty() && isSeparator(path.front())) names.clear();
  while (!path.empty()) {
    const WStringView name = path.substr(0, std::ranges::find_if(path, isSeparator) - path.begin());
    path.remove_prefix(std::min(name.size() + 1, path.size()));
    if (name == u"..") {
      if (!names.empty()) names.pop_back();
    } else if (!name.empty() && name != u".") {
      names.emplace_back(name);
    }
  }
}

/// What leads from the root to a folder of its volume; nothing for any other folder.
std::optional<Names> namesTo(i_dir& folder, i_dir& root) {
  const WStringView top = root.path(), path = folder.path();
  if (!path.starts_with(top)) return std::nullopt;
  Names names;
  follow(names, root, path.substr(top.size()));
  return names;
}

constexpr const char16_t* configFiles[] = {
    u"grub.cfg",           u"grub.conf",           u"menu.lst",           u"grub/grub.cfg",      u"grub/grub.conf",
    u"grub/menu.lst",      u"grub2/grub.cfg",      u"boot/grub.cfg",      u"boot/grub.conf",     u"boot/menu.lst",
    u"boot/grub/grub.cfg", u"boot/grub/grub.conf", u"boot/grub/menu.lst", u"boot/grub2/grub.cfg"};

/// Unless the folder just doesn't have the entry.
void noteUnread(file_object& failed, Common::Error& unread) {
  const Common::Error error = failed.takeError();
  if (error.code() != Common::ErrorCode::fileNotFound && error.code() != Common::ErrorCode::fileEnd) unread = error;
}

std::optional<ResolvedPath> resolveNames(i_dir& root, Names ahead, Common::Error& unread) {
  Names behind;
  auto directory = root.openSelf();
  for (unsigned links = 0; directory && !ahead.empty();) {
    WString name = std::move(ahead.front());
    ahead.pop_front();
    const auto entry = directory->findByName(name.c_str());
    if (!entry || entry->hasError()) {
      entry ? noteUnread(*entry, unread) : noteUnread(*directory, unread);
      break;
    }
    const std::uint32_t kind = entry->type();
    if (kind == EntryKind::linkToFile || kind == EntryKind::linkToDirectory) {
      const char16_t* target = entry->linkTarget();
      if (!target || !*target || ++links > mostLinks) break;
      follow(behind, root, target);
      ahead.insert(ahead.begin(), behind.begin(), behind.end());
      behind.clear();
      directory = root.openSelf();
    } else if (ahead.empty()) {
      return ResolvedPath{std::move(directory), std::move(name), kind};
    } else {
      auto next = openSubdirectory(*directory, name.c_str());
      if (!next && kind == EntryKind::directory) noteUnread(*directory, unread);
      directory = std::move(next);
      behind.push_back(std::move(name));
    }
  }
  return std::nullopt;
}

rio_dir* tryToMount(PartitionRoot& root) {
  try {
    return &root.mount();
  } catch (const Common::Error&) {
    return nullptr;
  }
}

}  // namespace

rio_dir& PartitionRoot::mount() {
  if (root_) return *root_;
  Common::Error why;
  auto root = purpose_ == forChanges ? partition_->openRootForChanges(why) : partition_->openRootDirectory();
  if (!root || !root->list()) {
    throw makeFormattedError(DetectionError::unsupported, Text::fileSystemNotOpened, {partition_}).setCause(why);
  }
  root_ = std::move(root);
  return *root_;
}

std::optional<ResolvedPath> resolveEntry(i_dir& root, WStringView path) {
  Names names;
  follow(names, root, path);
  Common::Error unread;
  return resolveNames(root, std::move(names), unread);
}

Common::Error findUnreadFolder(i_dir& root, WStringView path) {
  Names names;
  follow(names, root, path);
  Common::Error unread;
  resolveNames(root, std::move(names), unread);
  return unread;
}

bool holdsEntry(i_dir& root, WStringView path) {
  const std::size_t slash = path.rfind(u'/');
  const auto folder = slash == path.npos ? std::nullopt : resolveEntry(root, path.substr(0, slash));
  const WString name(path.substr(slash + 1));
  const auto directory = slash == path.npos ? root.openSelf()
                         : folder           ? openSubdirectory(*folder->directory, folder->name.c_str())
                                            : nullptr;
  const auto entry = directory ? directory->findByName(name.c_str()) : nullptr;
  return entry && !entry->hasError();
}

std::unique_ptr<ri_file> resolvePath(i_dir& root, i_dir* start, WStringView path) {
  const auto folder = start ? start->openSelf() : nullptr;
  auto names = folder && !path.ends_with(u'/') ? namesTo(*folder, root) : std::nullopt;
  if (!names) return nullptr;
  follow(*names, root, path);
  Common::Error unread;
  const auto entry = resolveNames(root, std::move(*names), unread);
  auto file = entry && entry->kind == EntryKind::file ? entry->directory->openRead(entry->name.c_str(), true) : nullptr;
  return file && !file->hasError() ? std::move(file) : nullptr;
}

std::unique_ptr<ri_file> openPartitionPath(PartitionRoot& root, const std::string& path) {
  rio_dir* directory = tryToMount(root);
  return directory ? resolvePath(*directory, Common::fromUtf8(path)) : nullptr;
}

std::unique_ptr<ri_file> findGrubFile(PartitionRoot& root, const std::string& name, std::string& path) {
  if (!tryToMount(root)) return nullptr;
  for (const std::string folder : {"grub/", "grub2/", "boot/", "boot/grub/", "boot/grub2/", ""}) {
    for (const std::string& tried : {folder + name, folder + "i386-pc/" + name}) {
      auto file = openPartitionPath(root, tried);
      if (!file) continue;
      path = tried;
      return file;
    }
  }
  return nullptr;
}

bool findConfigFile(i_dir& root, WString& name) {
  const auto found = std::ranges::find_if(configFiles, [&](auto tried) { return resolvePath(root, tried) != nullptr; });
  if (found != std::end(configFiles)) name = *found;
  return found != std::end(configFiles);
}

bool findUnreadConfigFile(i_dir& root, WString& name) {
  const auto found =
      std::ranges::find_if(configFiles, [&](auto tried) { return findUnreadFolder(root, tried).failed(); });
  if (found != std::end(configFiles)) name = *found;
  return found != std::end(configFiles);
}

std::unique_ptr<ri_file> openConfigFile(PartitionRoot& root, std::string& path) {
  rio_dir* directory = tryToMount(root);
  WString name;
  if (!directory || !findConfigFile(*directory, name)) return nullptr;
  path = Common::toUtf8(name);
  return openPartitionPath(root, path);
}

bool holdsPath(const PartitionPtr& partition, const std::string& path) {
  PartitionRoot root(partition);
  return partition && openPartitionPath(root, path);
}

bool isReadByGrub(Fdisk::SimpleDisk& sectors, std::uint64_t first, std::uint64_t count) {
  constexpr std::string_view readByGrub[] = {"btrfs", "ext2",   "ext3",     "ext4", "f2fs",
                                             "jfs",   "nilfs2", "reiserfs", "xfs",  "zfs_member"};
  const std::vector<std::string> found = resizer::findSignatures(sectors, first, count, resizer::LookAt::head);
  return std::ranges::find_first_of(found, readByGrub) != found.end();
}

bool mayHoldUnreadFiles(const PartitionPtr& partition) {
  PartitionRoot root(partition);
  const auto sectors = partition && !tryToMount(root) ? partition->getSectorAccess() : nullptr;
  return sectors && isReadByGrub(*sectors, 0, partition->getSectorCount());
}

std::string readContents(ri_file& file) {
  const std::uint64_t size = file.getSize();
  if (size > largestBootFile) throw Common::ErrorRecord::create(Common::ErrorCode::fileCorrupt);
  std::string contents(size, '\0');
  file.rewind();
  file.readAll(contents.data(), contents.size());
  throwOnFailure(file.takeError());
  return contents;
}

std::optional<std::string> readPartitionPath(const PartitionPtr& partition, const std::string& path) {
  PartitionRoot root(partition);
  try {
    if (const auto file = openPartitionPath(root, path)) return readContents(*file);
  } catch (const Common::Error&) {
  }
  return std::nullopt;
}

}  // namespace kel
