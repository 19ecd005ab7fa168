// Directories of the drivers whose paths are written as Windows writes them. Every volume is drive "C:".
#include "fsdrivers/framework/dir_reference.h"
#include "platform/windows/windows_dir.h"

using Common::WString;
using Common::WStringView;
namespace ErrorCode = Common::ErrorCode;

namespace {

constexpr WStringView rootPath = u"C:\\";

/// "C:\a\b\" becomes "/a/b".
WString toVolumePath(WStringView path) {
  if (!path.starts_with(rootPath)) throw FileWrongKind();
  // The root needs its own case: the steps below would leave it an empty text.
  if (path == rootPath) return u"/";
  // Keeps the backslash after the colon, which becomes the leading slash. The last character is
  // then cut unseen, so the path must end with a backslash.
  path.remove_prefix(rootPath.size() - 1);
  path.remove_suffix(1);
  WString converted(path);
  std::ranges::replace(converted, u'\\', u'/');
  return converted;
}

}  // namespace

class FileSystemDriverWindows::RootSelfIterator final : public RootEntry {
 public:
  const char16_t* name() override { return u"C:"; }
};

class FileSystemDriverWindows::DirReference final : public DirReferenceBase<windows_dir> {
 public:
  DirReference(FileSystemDriver& driver, WStringView path) : DirReferenceBase(driver) { path_ = path; }

  int relation(i_dir* other) override {
    if (!other) return unrelated;
    // Copies are folded, so that names differing only in what the driver folds compare equal and
    // path_ keeps its spelling.
    WString own = path_, others = other->path();
    driver_->FoldName(own);
    driver_->FoldName(others);
    // Equality is tested first because equal texts also start with each other. The backslash at
    // the end keeps "C:\ab\" from counting as below "C:\a\".
    return own == others ? same : others.starts_with(own) ? otherIsBelow : unrelated;
  }

  void setAttributes(const char16_t* name, std::uint32_t attributes) override {
    onEntry(name, ErrorCode::fileWrongKind,
            [&](Directory& parent, Name leaf) { parent.SetAttributes(leaf, attributes); });
  }

  void control(ControlRequest& request) override {
    if (auto* names = requestAs<ShortNameRequest>(request)) {
      // Both names are checked before anything changes, and whatever is thrown inside goes through
      // call() like the failures of other operations.
      call([&] {
        const WString name = plainName(names->name.c_str(), ErrorCode::fileBadName);
        if (!isValidFileName(names->shortName.c_str())) throw FileBadName();
        self()->SetShortName(name, names->shortName);
        // Only after the change, as paths the driver remembers may no longer fit the new short
        // name.
        driver_->ForgetPaths();
      });
    } else if (requestAs<FirstFilesRequest>(request) && !isRoot()) {
      // This request is for the whole volume, so only the root passes it on to the base class.
      setError(FileNotSupported());
    } else {
      DirReferenceBase::control(request);
    }
  }

 private:
  // Gives a full path in Windows form, based on this directory; the caller's code is thrown if the
  // name can't be resolved.
  WString resolved(const char16_t* name, std::uint32_t code) const {
    WString path;
    if (!fullPath(path, name)) throw Common::ErrorRecord::create(code);
    return path;
  }
  WString volumePath(const char16_t* name, std::uint32_t code) const override {
    return toVolumePath(resolved(name, code));
  }
  WString plainName(const char16_t* name, std::uint32_t code) const override {
    // Checked before resolving, because afterwards a path with several components would also yield
    // a last name.
    if (!isValidFileName(name)) throw Common::ErrorRecord::create(code);
    return SplitPath(volumePath(name, code)).name;
  }
  WString ownPath() const override { return toVolumePath(path_); }
  bool isRoot() const override { return path_ == rootPath; }
  Dir referenceTo(const char16_t* name) const override {
    const WString path = resolved(name, ErrorCode::fileWrongKind);
    // A full path may lead to another drive, and this driver knows only its own volume as "C:".
    if (!path.starts_with(rootPath)) throw FileWrongKind();
    return std::make_unique<DirReference>(*driver_, path);
  }
  Iter rootEntry() const override { return std::make_unique<RootSelfIterator>(); }
};

std::unique_ptr<rio_dir> FileSystemDriverWindows::OpenRootDirectory() {
  return std::make_unique<DirReference>(*this, rootPath);
}

std::unique_ptr<rio_dir> FileSystemDriverWindows::OpenDirectory(const char16_t* path) {
  WString resolved;
  // The reference to the root is made only to borrow its fullPath, so a relative path counts from
  // the root.
  if (!DirReference(*this, rootPath).fullPath(resolved, path)) return nullptr;
  return std::make_unique<DirReference>(*this, resolved);
}
