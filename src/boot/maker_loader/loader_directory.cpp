#include "boot/maker_loader/loader_directory.h"

#include <algorithm>
#include <cstring>

#include "boot/files/texts.h"
#include "boot/maker_loader/loader_file_item.h"
#include "common/error_codes.h"
#include "common/rounding.h"

namespace LoaderActivator {

using Common::Error;
namespace ErrorCode = Common::ErrorCode;

static Error failed(std::uint32_t code) { return Common::ErrorRecord::create(code); }

std::unique_ptr<the_identifier> LoaderFileIdentifier::create(std::uint32_t cluster) {
  return std::make_unique<the_identifier>(nullptr, &cluster, sizeof cluster);
}

std::optional<std::uint32_t> LoaderFileIdentifier::clusterOf(const file_identifier* identifier) {
  const auto* own = dynamic_cast<const the_identifier*>(identifier);
  std::uint32_t cluster = 0;
  if (!own || own->key().size() != sizeof cluster) return std::nullopt;
  std::memcpy(&cluster, own->key().data(), sizeof cluster);
  return cluster;
}

// A file's contents

LoaderFileState::LoaderFileState(const LoaderBootSector& bootSector, const LoaderArea& first, const LoaderArea& second,
                                 const LoaderDirEntry& entry)
    : bootSector_(bootSector),
      first_(first),
      second_(second),
      cluster_(directoryEntryCluster(entry)),
      size_(entry.size.value()) {}

Error LoaderFileState::read(std::span<std::byte> buffer, std::size_t& done) {
  done = 0;
  const std::uint32_t blockSize = first_.blockSize();
  std::vector<std::byte> block(blockSize);
  buffer = buffer.first(std::min<std::size_t>(buffer.size(), size_ - std::min(position_, size_)));
  while (!buffer.empty()) {
    const Error error = first_.readBlocks(block.data(), position_ / blockSize + cluster_, 1);
    if (error.failed()) return error;
    const std::size_t offset = position_ % blockSize, count = std::min(blockSize - offset, buffer.size());
    std::memcpy(buffer.data(), &block[offset], count);
    buffer = buffer.subspan(count);
    position_ += static_cast<std::uint32_t>(count);
    done += count;
  }
  return {};
}

LoaderArea& LoaderFileState::nextToWrite() {
  if (!second_.isOpen()) return first_;
  Slot first, second;
  first_.slotOf(bootSector_, first);
  second_.slotOf(bootSector_, second);
  return second.c > first.c ? second_ : first_;
}

/// `end`: behind the last byte that was written.
Error LoaderFileState::writeTo(LoaderArea& area, std::span<const std::byte> data, std::uint64_t& end) {
  const std::uint32_t blockSize = area.blockSize();
  std::vector<std::byte> block(blockSize);
  for (end = position_; !data.empty();) {
    const auto number = static_cast<std::uint32_t>(end / blockSize + cluster_);
    const std::size_t offset = end % blockSize, count = std::min(blockSize - offset, data.size());
    Error error = count < blockSize ? area.readBlocks(block.data(), number, 1) : Error();
    if (error.failed()) return error;
    std::memcpy(&block[offset], data.data(), count);
    error = area.writeBlocks(block.data(), number, 1);
    if (error.failed()) return error;
    data = data.subspan(count);
    end += count;
  }
  return end > size_ ? area.setEntrySize(cluster_, static_cast<std::uint32_t>(end)) : Error();
}

Error LoaderFileState::write(std::span<const std::byte> data, std::size_t& done) {
  done = 0;
  const std::uint64_t blockSize = first_.blockSize(), allocated = Common::roundUp(size_, blockSize);
  const std::size_t room = allocated - std::min<std::uint64_t>(position_, allocated);
  const bool isShort = data.size() > room;
  data = data.first(std::min(data.size(), room));
  if (data.empty()) return isShort ? failed(ErrorCode::fileNoSpace) : Error();

  std::uint64_t end = position_;
  Error error = writeTo(nextToWrite(), data, end);
  if (error.ok() && second_.isOpen()) {
    bootSector_.reverseCopyLists();
    error = bootSector_.write(false);
    if (error.ok()) error = writeTo(nextToWrite(), data, end);
  }
  if (error.failed()) return error;
  done = data.size();
  size_ = std::max(size_, static_cast<std::uint32_t>(end));
  position_ = static_cast<std::uint32_t>(end);
  return isShort ? failed(ErrorCode::fileNoSpace) : Error();
}

Error LoaderFileState::setSize(std::uint64_t size) {
  if (size > std::numeric_limits<std::uint32_t>::max()) return failed(ErrorCode::fileNotSupported);
  LoaderArea& area = nextToWrite();
  Error error = area.setEntrySize(cluster_, static_cast<std::uint32_t>(size));
  if (error.ok() && second_.isOpen())
    error = (&area == &first_ ? second_ : first_).setEntrySize(cluster_, static_cast<std::uint32_t>(size));
  return error;
}

Error LoaderFileState::seek(std::int64_t target) {
  position_ = static_cast<std::uint32_t>(target);
  return target > std::numeric_limits<std::uint32_t>::max() ? failed(ErrorCode::filePosition) : Error();
}

namespace {

/// What reading and writing files share. Base: ri_file or rio_file.
template <class Base>
class LoaderFile : public Base {
 public:
  explicit LoaderFile(LoaderFileState state) : state_(std::move(state)) {}

  void read(void* buffer, std::size_t size, std::size_t& done) override {
    done = 0;
    if (!this->hasError()) this->setError(state_.read({static_cast<std::byte*>(buffer), size}, done));
  }
  std::uint64_t getSize() override { return state_.size(); }
  std::uint64_t seek(std::uint64_t position) override { return seekTo(static_cast<std::int64_t>(position)); }
  std::uint64_t seekRelative(std::int64_t distance) override { return seekTo(state_.position() + distance); }
  std::uint64_t seekFromEnd(std::int64_t distance) override { return seekTo(state_.size() + distance); }

 protected:
  std::uint64_t seekTo(std::int64_t target) {
    if (!this->hasError()) this->setError(state_.seek(target));
    return state_.position();
  }

  LoaderFileState state_;
};

class LoaderRiFile final : public LoaderFile<ri_file> {
 public:
  explicit LoaderRiFile(LoaderFileState state) : LoaderFile(std::move(state)) {}
};

class LoaderRioFile final : public LoaderFile<rio_file> {
 public:
  explicit LoaderRioFile(LoaderFileState state) : LoaderFile(std::move(state)) {}

  void write(const void* buffer, std::size_t size, std::size_t& done) override {
    done = 0;
    if (!hasError()) setError(state_.write({static_cast<const std::byte*>(buffer), size}, done));
  }
  void flush() override {}  // each write is on the disk when it returns
  void setSize(std::uint64_t size) override {
    if (!hasError()) setError(state_.setSize(size));
  }
};

class LoaderDirIterator final : public i_dir::iterator {
 public:
  LoaderDirIterator(std::vector<LoaderDirEntry> listing, std::size_t index)
      : listing_(std::move(listing)), index_(index) {
    loadName();
  }

  void next() override {
    if (hasError()) return;
    ++index_;
    loadName();
  }
  std::unique_ptr<the_identifier> identifier() override {
    return hasError() ? nullptr : LoaderFileIdentifier::create(directoryEntryCluster(listing_[index_]));
  }
  const char16_t* name() override { return name_.c_str(); }
  std::uint64_t size() override { return hasError() ? 0 : listing_[index_].size.value(); }
  std::size_t index() const { return index_; }

 private:
  void loadName() {
    name_.clear();
    if (index_ >= listing_.size()) return setError(failed(ErrorCode::fileEnd));
    const auto& field = listing_[index_].name;
    name_ = kel::widenBytes(fromShortName({field.data(), field.size()}));
  }

  const std::vector<LoaderDirEntry> listing_;
  std::size_t index_;
  Common::WString name_;
};

bool isRootName(const char16_t* path) {
  const Common::WString name = path;
  return name == u"." || name == u"\\" || kel::wstringEqualsNoCase(name, u"Z:") ||
         kel::wstringEqualsNoCase(name, u"Z:\\");
}

}  // namespace

// The directory

LoaderDirImpl::LoaderDirImpl(const kel::ComputerPtr& computer) {
  constexpr unsigned secondCopy = 8;
  try {
    bootSector_.locate(computer);
    first_.open(bootSector_, 0);
    if (allPatchCopiesSet(bootSector_.patchArea())) second_.open(bootSector_, secondCopy);
  } catch (const Error& error) {
    failure_ = error;
  }
}

LoaderDirImpl::LoaderDirImpl(const LoaderDirImpl& other)
    : file_object(),
      LoaderDir(),
      failure_(other.failure_),
      bootSector_(other.bootSector_),
      first_(other.first_),
      second_(other.second_) {}

bool LoaderDirImpl::begin() {
  setError(failure_);
  return failure_.ok();
}

LoaderDirImpl::Listing LoaderDirImpl::readListing() {
  Listing listing;
  if (begin()) setError(first_.readDirectory(listing));
  return hasError() ? Listing() : listing;
}

std::optional<std::size_t> LoaderDirImpl::indexOf(const Listing& listing, const char16_t* name) const {
  constexpr char16_t firstPlain = 33, lastPlain = 127;
  std::string narrow;
  for (; *name; ++name) {
    if (*name < firstPlain || *name > lastPlain) return std::nullopt;
    narrow += static_cast<char>(*name);
  }
  const std::string wanted = toShortName(narrow);
  for (std::size_t i = 0; !wanted.empty() && i < listing.size(); ++i) {
    std::string field(listing[i].name.begin(), listing[i].name.end());
    upperCaseInPlace(field);
    if (field == wanted) return i;
  }
  return std::nullopt;
}

std::optional<std::size_t> LoaderDirImpl::indexOf(const Listing& listing, const file_identifier* id) const {
  const std::optional<std::uint32_t> cluster = LoaderFileIdentifier::clusterOf(id);
  const auto found = std::ranges::find_if(
      listing, [&](const LoaderDirEntry& entry) { return cluster == directoryEntryCluster(entry); });
  return found == listing.end() ? std::nullopt : std::optional<std::size_t>(found - listing.begin());
}

template <class File, class Name>
std::unique_ptr<File> LoaderDirImpl::open(const Name& name) {
  const Listing listing = readListing();
  if (hasError()) return nullptr;
  const std::optional<std::size_t> index = indexOf(listing, name);
  if (!index) return setError(failed(ErrorCode::fileNotFound)), nullptr;
  return std::make_unique<File>(LoaderFileState(bootSector_, first_, second_, listing[*index]));
}

template <class File>
std::unique_ptr<File> LoaderDirImpl::openAt(iterator* entry) {
  const auto identifier = entry ? entry->identifier() : nullptr;
  if (identifier) return open<File>(static_cast<const file_identifier*>(identifier.get()));
  if (begin()) setError(failed(ErrorCode::fileEnd));
  return nullptr;
}

i_dir::In LoaderDirImpl::openReadById(const file_identifier* id, bool) { return open<LoaderRiFile>(id); }
i_dir::In LoaderDirImpl::openReadAt(iterator* entry, bool) { return openAt<LoaderRiFile>(entry); }
i_dir::In LoaderDirImpl::openRead(const char16_t* name, bool) { return open<LoaderRiFile>(name); }
rio_dir::Both LoaderDirImpl::openReadWriteById(const file_identifier* id, bool) { return open<LoaderRioFile>(id); }
rio_dir::Both LoaderDirImpl::openReadWriteAt(iterator* entry, bool) { return openAt<LoaderRioFile>(entry); }
rio_dir::Both LoaderDirImpl::openReadWrite(const char16_t* name, bool) { return open<LoaderRioFile>(name); }

i_dir::Dir LoaderDirImpl::openDirById(const file_identifier*) {
  if (begin()) setError(failed(ErrorCode::fileNotFound));
  return nullptr;
}

i_dir::Dir LoaderDirImpl::openDirAt(iterator*) { return openDirById(nullptr); }

i_dir::Dir LoaderDirImpl::openDir(const char16_t* name) {
  return isRootName(name) && begin() ? std::make_unique<LoaderDirImpl>(*this) : openDirById(nullptr);
}

i_dir::Dir LoaderDirImpl::openParentDir(const char16_t*& path) {
  const Common::WString text = path;
  const std::size_t behindFolder = text.rfind(u'\\') + 1;
  auto directory = openDir(behindFolder ? text.substr(0, behindFolder).c_str() : u".");
  path += behindFolder;
  return directory;
}

i_dir::Iter LoaderDirImpl::iteratorAt(Listing listing, std::optional<std::size_t> index) {
  if (hasError()) return nullptr;
  if (!index || *index >= listing.size()) return setError(failed(ErrorCode::fileEnd)), nullptr;
  return std::make_unique<LoaderDirIterator>(std::move(listing), *index);
}

i_dir::Iter LoaderDirImpl::findById(const file_identifier* id) {
  Listing listing = readListing();
  const auto index = indexOf(listing, id);
  return iteratorAt(std::move(listing), index);
}

i_dir::Iter LoaderDirImpl::findByName(const char16_t* name) {
  Listing listing = readListing();
  const auto index = indexOf(listing, name);
  return iteratorAt(std::move(listing), index);
}

i_dir::Iter LoaderDirImpl::list() { return iteratorAt(readListing(), 0); }

int LoaderDirImpl::compareIds(const file_identifier* first, const file_identifier* second) {
  return LoaderFileIdentifier::clusterOf(first) != LoaderFileIdentifier::clusterOf(second);
}

void LoaderDirImpl::sizes(std::uint64_t& total, std::uint64_t& free, std::uint64_t& available) {
  total = free = available = 0;
  failNotSupported();
}

i_dir::Iter LoaderDirImpl::openSavedMbr() {
  for (const char16_t* name : {u"mbr.dat", u"prev_mbr.dat"}) {
    if (auto entry = findByName(name); entry && !entry->hasError()) return entry;
  }
  return findByName(u"orig_mbr.dat");
}

std::unique_ptr<rio_dir> createLoaderDir(const kel::ComputerPtr& computer) {
  return std::make_unique<LoaderDirImpl>(computer);
}

}  // namespace LoaderActivator
