/*
 * Treats a folder of boot entries, a text file for each, as one boot menu. listLoaderEntries()
 * finds the names, and openLoaderEntries() wraps the opened files in a LoaderEntries, which leaves
 * out those that it can't read and keeps an error. A LoaderEntry edits its file's text by place
 * and length, so the other lines keep their wording. Where an entry refers to "$kernelopts", the
 * options lie in GRUB's variables, and a SharedOptions over that file joins the list as one more
 * entry. Changes stay in memory until save().
 */
#include "boot/linux_menus/loader_entries.h"

#include <algorithm>

#include "boot/files/files.h"
#include "boot/files/texts.h"
#include "boot/grub/device_names.h"
#include "boot/grub/partition_root.h"
#include "boot/linux_mapping/retarget_errors.h"
#include "common/error_codes.h"
#include "texts/linux_files.h"

namespace RestoreAnywhere {
namespace {

using Common::Error;

constexpr std::size_t mostEntries = 256;
constexpr std::string_view blanks = " \t", borders = " \t\r\n'\"";

/// A line is a key, blanks and the value.
class LoaderEntry : public BootEntry {
 public:
  explicit LoaderEntry(std::unique_ptr<EditedFile> file) : file_(std::move(file)) {
    if (const Error error = file_->read(saved_); error.failed()) throw error;
    text_ = saved_;
  }

  Error save() {
    if (!isChanged()) return {};
    const Error error = file_->replace(text_);
    // After a failure the old text stays for comparison, so the entry still counts as changed and
    // a later save() tries again.
    if (error.ok()) saved_ = text_;
    return error;
  }
  bool isChanged() const { return text_ != saved_; }

  Common::WString title() const override {
    Common::WString wide;
    const std::string title = valueOf("title");
    return Common::utf8ToWide(wide, title.c_str()) ? wide : kel::widenBytes(title);
  }
  std::string kernelPath() const override { return kel::stripLeadingSlash(valueOf("linux")); }
  std::string initrdPath() const override { return kel::stripLeadingSlash(valueOf("initrd")); }
  Location rootLocation() const override { return {}; }
  std::string rootParameter() const override { return valueOfOption(rootOption); }
  std::string resumeParameter() const override { return valueOfOption(resumeOption); }
  bool hasParameter(const std::string& prefix) const override { return findOption(prefix).has_value(); }
  bool isModuleKernel() const override { return false; }
  bool isElilo() const override { return true; }

  void setRootParameter(const std::string& value) override { setOption(rootOption, value); }
  void setResumeParameter(const std::string& value) override { setOption(resumeOption, value); }
  void setRootLocation(const Location&) override {}
  void removeParameter(const std::string& prefix) override {
    while (const auto found = findOption(prefix)) text_ = withReplaced(*found, "");
  }

 protected:
  using Piece = std::pair<std::size_t, std::size_t>;  // place and length in the text

  virtual std::string_view optionsKey() const { return "options"; }
  /// Throws where the file has no room for it.
  virtual std::string withReplaced(const Piece& piece, const std::string& value) const {
    // Works on a copy: if an override throws, text_ hasn't changed.
    return std::string(text_).replace(piece.first, piece.second, value);
  }

  // saved_ is what the file holds, text_ what it shall hold. A Piece is a place in text_ and no
  // longer fits after a change.
  std::string saved_, text_;

 private:
  std::vector<Piece> valuesOf(std::string_view key) const {
    std::vector<Piece> values;
    for (std::size_t line = 0, end; line < text_.size(); line = end + 1) {
      end = std::min(text_.find('\n', line), text_.size());
      const std::size_t start = std::min(text_.find_first_not_of(blanks, line), end);
      const std::size_t value = std::min(text_.find_first_not_of(blanks, start + key.size()), end);
      // A key that is a word needs a blank behind it: "linux" takes "linux /vmlinuz" but not
      // "linuxefi /vmlinuz". One that ends in "=" may have its value right behind it, or none.
      const bool isKey =
          text_.compare(start, key.size(), key) == 0 && (key.ends_with('=') || value > start + key.size());
      if (isKey) values.emplace_back(value, end - value);
    }
    return values;
  }

  std::string valueOf(std::string_view key) const {
    const std::vector<Piece> values = valuesOf(key);
    if (values.empty()) return {};
    const std::string value = text_.substr(values.front().first, values.front().second);
    // Of several lines with the key the first counts here, unlike in findOption(). Blanks, a
    // carriage return and quotes are cut from the end; with nothing else left, npos + 1 is 0 and
    // the result empty.
    return value.substr(0, value.find_last_not_of(borders) + 1);
  }

  /// As in root="LABEL=system".
  std::size_t endOfOption(std::size_t at) const {
    const std::size_t end = std::min(text_.find_first_of(borders, at), text_.size());
    // A quote counts as part of the option only directly behind "=". Then the blanks up to the
    // closing quote belong to it too, as in root="LABEL=my disk".
    const bool hasQuotes = text_[end - 1] == '=' && Grub::quoteCharacters.find(text_[end]) != std::string_view::npos;
    if (!hasQuotes) return end;
    const std::size_t closing = std::min(text_.find_first_of({text_[end], '\n'}, end + 1), text_.size());
    return closing + (text_[closing] == text_[end]);
  }

  /// Of its value, without quotes.
  Piece valueIn(const Piece& option, std::size_t nameLength) const {
    const std::size_t first = option.first + nameLength, length = option.second - nameLength;
    // The length is tested so that a lone quote isn't taken for both ends. For root="LABEL=system"
    // the 14 characters behind "=" become the 12 between the quotes.
    const bool hasQuotes = length > 1 && Grub::quoteCharacters.find(text_[first]) != std::string_view::npos &&
                           text_[first] == text_[first + length - 1];
    return hasQuotes ? Piece(first + 1, length - 2) : Piece(first, length);
  }

  /// With its value, in the lines of the kernel's options. The kernel takes the last that it is given.
  std::optional<Piece> findOption(std::string_view option) const {
    std::optional<Piece> found;
    for (const auto& [place, length] : valuesOf(optionsKey())) {
      for (std::size_t at = place; (at = text_.find_first_not_of(borders, at)) < place + length;) {
        const std::size_t end = endOfOption(at);
        // Compared only where an option begins, so "root=" isn't found inside "nfsroot=".
        if (text_.compare(at, option.size(), option) == 0) found = {at, end - at};
        at = end;
      }
    }
    return found;
  }

  std::string valueOfOption(std::string_view option) const {
    const auto found = findOption(option);
    const Piece value = found ? valueIn(*found, option.size()) : Piece();
    return text_.substr(value.first, value.second);
  }

  void setOption(std::string_view option, const std::string& value) {
    // An option that isn't there is not added. Quotes around the old value stay, because valueIn()
    // leaves them out of the piece.
    if (const auto found = findOption(option)) text_ = withReplaced(valueIn(*found, option.size()), value);
  }

  std::unique_ptr<EditedFile> file_;
};

/// GRUB's variables, one of which may hold the options that the entries share.
class SharedOptions final : public LoaderEntry {
 public:
  /// The kernel is that of an entry with these options.
  SharedOptions(std::unique_ptr<EditedFile> variables, std::string kernel)
      : LoaderEntry(std::move(variables)), kernel_(std::move(kernel)) {}

  // The variables name no kernel, and bootEntries() drops an entry without one.
  std::string kernelPath() const override { return kernel_; }

 private:
  std::string_view optionsKey() const override { return "kernelopts="; }
  /// GRUB takes the block only in its size, which signs fill up.
  std::string withReplaced(const Piece& piece, const std::string& value) const override {
    std::string text = LoaderEntry::withReplaced(piece, value);
    // What counts is the last character that isn't a "#". In a file of 1024 characters that ends
    // in 100 signs, the value can grow by 100; with 101 that character lands at index 1024, and
    // there is no room.
    if (text.find_last_not_of('#') >= saved_.size()) throw Common::ErrorRecord::create(Common::ErrorCode::fileNoSpace);
    text.resize(saved_.size(), '#');
    return text;
  }

  const std::string kernel_;
};

class LoaderEntries final : public LinuxBoot {
 public:
  LoaderEntries(std::vector<std::unique_ptr<EditedFile>> files, std::unique_ptr<EditedFile> variables) {
    for (auto& file : files) {
      try {
        entries_.push_back(std::make_shared<LoaderEntry>(std::move(file)));
      } catch (const Error& error) {
        // The other files are still read. After several failures the last error is the one kept.
        readError_ = error;
      }
    }
    const auto sharing =
        std::ranges::find_if(entries_, [](const auto& each) { return each->hasParameter("$kernelopts"); });
    // Without an entry that uses them, the variables have no part in this menu and aren't read.
    if (!variables || sharing == entries_.end()) return;
    try {
      entries_.insert(entries_.begin(),
                      std::make_shared<SharedOptions>(std::move(variables), (*sharing)->kernelPath()));
    } catch (const Error& error) {
      readError_ = error;
    }
  }

  Error readError() const override { return readError_; }

  Grub::Dialect dialect() const override { return Grub::Grub2; }
  /// Those of a Linux kernel.
  std::shared_ptr<ValuesIterator> bootEntries() override {
    // Copies the pointers, not the entries: a setter called through the iterator changes the very
    // entry that save() writes.
    std::vector<BootEntryPtr> entries(entries_.begin(), entries_.end());
    std::erase_if(entries, [](const BootEntryPtr& each) { return each->kernelPath().empty(); });
    return std::make_shared<BootEntriesIteratorImpl>(std::move(entries));
  }

  Location splashImageLocation() override { return {}; }
  void setSplashImageLocation(const Location&) override {}
  Location gfxmenuLocation() override { return {}; }
  void setGfxmenuLocation(const Location&) override {}
  std::string splashImagePath() override { return {}; }
  std::string gfxmenuPath() override { return {}; }
  bool remapUefiDevice(const Location&, const Location&) override { return false; }
  void followInDefaults(const std::string&, const std::string&) override {}
  void setDeviceMap(std::unique_ptr<ri_file>) override {}

  bool isChanged() override {
    return std::ranges::any_of(entries_, [](const auto& each) { return each->isChanged(); });
  }

  /// All that can be: the system starts by any entry that is right.
  Error save() override {
    Error failure;
    for (const auto& entry : entries_) {
      // save() runs for each entry, also after a failure; the first error is the one reported.
      if (const Error error = entry->save(); failure.ok()) failure = error;
    }
    return failure.ok() ? failure : makeError(RetargetError::menuNotSaved, Text::linuxMenuNotChanged).setCause(failure);
  }

 private:
  Error readError_;
  std::vector<std::shared_ptr<LoaderEntry>> entries_;
};

std::unique_ptr<rio_dir> openFolder(i_dir& root, const std::string& path) {
  const auto loader = kel::resolveEntry(root, Common::fromUtf8(path));
  return loader && loader->kind == EntryKind::directory ? loader->directory->openDir(loader->name.c_str()) : nullptr;
}

}  // namespace

std::vector<std::string> listLoaderEntries(i_dir& root, const std::string& folder) {
  std::vector<std::string> names;
  const auto isFile = [&](const std::string& name) {
    const auto entry = kel::resolveEntry(root, Common::fromUtf8(folder + '/' + name));
    return entry && entry->kind == EntryKind::file;
  };
  const auto directory = openFolder(root, folder);
  // An error while listing ends the loop, and the names found so far are returned.
  for (const auto entry = directory ? directory->list() : nullptr; entry && !entry->hasError(); entry->next()) {
    const std::string name = Common::toUtf8(entry->name());
    const bool isEntry = name.ends_with(".conf") && (entry->type() == EntryKind::file || isFile(name));
    if (isEntry && names.size() < mostEntries) names.push_back(name);
  }
  // Descending by characters: "b-2.conf" comes before "b-1.conf".
  std::ranges::sort(names, std::greater());
  return names;
}

std::string findLoaderEntries(i_dir& root) {
  // The first folder with a usable name wins; an empty or missing one is passed over.
  for (const std::string folder : {"loader/entries", "boot/loader/entries"}) {
    if (!listLoaderEntries(root, folder).empty()) return folder;
  }
  return {};
}

std::unique_ptr<LinuxBoot> openLoaderEntries(std::vector<std::unique_ptr<EditedFile>> files,
                                             std::unique_ptr<EditedFile> variables) {
  return std::make_unique<LoaderEntries>(std::move(files), std::move(variables));
}

}  // namespace RestoreAnywhere
