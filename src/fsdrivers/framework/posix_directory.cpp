// Directories of the drivers whose paths are written as Linux writes them.
#include "fsdrivers/framework/dir_reference.h"
#include "platform/windows/replace_contents_request.h"

using Common::WString;
using Common::WStringView;
using Common::ErrorCode::fileWrongKind;

namespace {

// Resolves a name against an absolute path by text alone, without looking at the disk. From
// "/a/b", the name "../c//d" goes to "/a", then "/a/c", skips the empty component, and ends as
// "/a/c/d".
WString appendPosixPath(WString path, WStringView name) {
  // A name that starts with a slash is absolute, so the starting path is thrown away.
  if (name.starts_with(u'/')) path = u"/";
  while (!name.empty()) {
    const WStringView component = name.substr(0, name.find(u'/'));
    // The last component has no slash behind it, so one more than its size would run past the end.
    name.remove_prefix(std::min(component.size() + 1, name.size()));
    if (component == u"..") {
      // The parent of "/" is "/" again, so surplus ".." components can't climb above the volume's
      // root.
      path = SplitPath(path).parent;
    } else if (!component.empty() && component != u".") {
      // Only the root ends with a slash; adding another would give "//a".
      path.append(path.ends_with(u'/') ? u"" : u"/").append(component);
    }
  }
  return path;
}

// True for a single component that names an entry itself, so neither a path nor "." or ".."
// passes.
bool isPlainPosixName(WStringView name) {
  return !name.empty() && name != u"." && name != u".." && name.find(u'/') == name.npos;
}

}  // namespace

class FileSystemDriverPosix::RootSelfIterator final : public RootEntry {
 public:
  const char16_t* name() override { return u"/"; }
};

class FileSystemDriverPosix::DirReference final : public DirReferenceBase<rio_dir> {
 public:
  // path_ has no slash at its end except for the root, while pathText_ always has one. pathText_
  // is built from path_, so path_ must stay declared first.
  DirReference(FileSystemDriver& driver, WString path)
      : DirReferenceBase(driver), path_(std::move(path)), pathText_(path_.size() < 2 ? u"/" : path_ + u"/") {}

  const char16_t* path() override { return pathText_.c_str(); }
  bool isSeparator(char16_t unit) const override { return unit == u'/'; }
  char16_t separator() const override { return u'/'; }

  Dir openParentDir(const char16_t*& path) override {
    const std::size_t last = WStringView(path).rfind(u'/');
    if (last == WStringView::npos) return openSelf();
    // The slash stays in the parent's text: for "/x" this opens "/", where an empty text would be
    // refused. For "a/b/c" it opens "a/b/" and leaves path at "c". The caller's pointer moves only
    // if the opening succeeded.
    Dir parent = openDir(WString(path, last + 1).c_str());
    if (parent) path += last + 1;
    return parent;
  }

  int relation(i_dir* other) override {
    const auto* sibling = dynamic_cast<DirReference*>(other);
    // The slash at the end of both texts keeps "/ab/" from counting as below "/a/".
    if (!sibling || sibling->driver_ != driver_ || !sibling->pathText_.starts_with(pathText_)) return unrelated;
    return sibling->pathText_ == pathText_ ? same : otherIsBelow;
  }

  void setMode(const char16_t* name, std::uint32_t mode) override {
    onEntry(name, fileWrongKind, [&](Directory& parent, Name leaf) { parent.SetPosixMode(leaf, mode); });
  }
  void setOwner(const char16_t* name, std::uint32_t uid, std::uint32_t gid) override {
    onEntry(name, fileWrongKind, [&](Directory& parent, Name leaf) { parent.SetOwner(leaf, uid, gid); });
  }
  void makeNode(const char16_t* name, std::uint32_t kind, std::uint32_t mode, std::uint32_t major,
                std::uint32_t minor) override {
    onEntry(name, fileWrongKind,
            [&](Directory& parent, Name leaf) { parent.CreateSpecialFile(leaf, kind, mode, major, minor); });
  }

  void control(ControlRequest& request) override {
    if (auto* replace = requestAs<ReplaceContentsRequest>(request)) {
      return onEntry(replace->name.c_str(), fileWrongKind, [&](Directory& parent, Name leaf) {
        // The source must be a plain name too, so it can't lead out of the directory by a path.
        parent.ReplaceContents(leaf, plainName(replace->source.c_str(), fileWrongKind));
      });
    }
    auto* times = requestAs<EntryTimesRequest>(request);
    if (!times) return DirReferenceBase::control(request);
    onEntry(times->name.c_str(), fileWrongKind,
            [&](Directory& parent, Name leaf) { parent.SetEntryTimes(leaf, times->times); });
  }

 private:
  WString volumePath(const char16_t* name, std::uint32_t code) const override {
    // The caller chooses the error code, so one check serves operations that report a bad name
    // differently.
    if (!name || !*name) throw Common::ErrorRecord::create(code);
    return appendPosixPath(path_, name);
  }
  WString plainName(const char16_t* name, std::uint32_t code) const override {
    if (!name || !isPlainPosixName(name)) throw Common::ErrorRecord::create(code);
    return name;
  }
  WString ownPath() const override { return path_; }
  bool isRoot() const override { return path_.size() < 2; }
  Dir referenceTo(const char16_t* name) const override {
    return std::make_unique<DirReference>(*driver_, volumePath(name, fileWrongKind));
  }
  Iter rootEntry() const override { return std::make_unique<RootSelfIterator>(); }

  const WString path_;
  const WString pathText_;
};

std::unique_ptr<rio_dir> FileSystemDriverPosix::OpenRootDirectory() { return OpenDirectory(u"/"); }

std::unique_ptr<rio_dir> FileSystemDriverPosix::OpenDirectory(const char16_t* path) {
  return path ? std::make_unique<DirReference>(*this, appendPosixPath(u"/", path)) : nullptr;
}
