/*
 * Takes apart the sequence of Win32 streams in a backup, each a header, a name and data, and
 * passes the data to a handler chosen by the stream's id. takeStart() gathers header and name, and
 * Write() then feeds the handler through BeginStream(), WriteData() and EndStream(). Since pieces
 * may end anywhere, all progress is kept in members between calls. The data handlers share
 * lastData_, by which a sparse block finds the stream it belongs to.
 */
#include "fsdrivers/ntfs/backup/restore_win_streams.h"

#include "fsdrivers/ntfs/ntfs_driver.h"
#include "fsdrivers/ntfs/reparse_point.h"

namespace ntfs {

namespace {

// Both count bytes, and bound what a size in the backup can make us gather in memory.
constexpr std::size_t longestName = 1 << 10, largestDescriptor = 64 << 10;

// In ":notes" followed by streamNameEnd the second colon is at 6, so 5 characters from 1 on give
// "notes". An empty name is that of the unnamed stream. The test for npos must come before
// substr(), which throws for a start beyond the end.
Common::WString attributeNameOf(const Common::WString& stream) {
  if (stream.empty()) return stream;
  const std::size_t end = stream.find(u':', 1);
  if (stream[0] != u':' || end == stream.npos || stream.substr(end) != streamNameEnd) throw FileCorrupt();
  return stream.substr(1, end - 1);
}

class RestorePlainData : public RestoreWinStream {
 public:
  // The stream is a reference to lastData_ of RestoreWinStreams, so what one handler opens the
  // others can go on with.
  RestorePlainData(NTFSFileObject& file, AttributeRef& stream) : RestoreWinStream(file), stream_(stream) {}

  void BeginStream(const Win32StreamHeader&, const Common::WString& name) override {
    stream_ = openEmptyStream(file_, attributeNameOf(name));
    position_ = 0;
  }
  void WriteData(ByteSpan data) override {
    stream_->WriteExactly(position_, data);
    position_ += data.size();
  }
  void EndStream() override {
    if (stream_->GetHeader().name.empty()) file_.UpdateSizes();
  }

 protected:
  AttributeRef& stream_;
  std::uint64_t position_ = 0;
};

/// The blocks that follow a stream with holes. The holes become zeros.
class RestoreSparseData final : public RestorePlainData {
 public:
  using RestorePlainData::RestorePlainData;

  void BeginStream(const Win32StreamHeader& header, const Common::WString& name) override {
    // Windows names no block: each belongs to the stream before it.
    const bool continues = stream_ && (name.empty() || attributeNameOf(name) == stream_->GetHeader().name);
    // Beginning anew would empty the stream, and with it the blocks already written, so it is done
    // only for a stream that isn't open yet.
    if (!continues) RestorePlainData::BeginStream(header, name);
    start_ = Collector(sizeof(u64));
  }
  // The first 8 bytes are the offset, and they may come in several pieces. After 5 bytes, a piece
  // of 10 gives the missing 3, and the other 7 are data.
  void WriteData(ByteSpan data) override {
    if (!start_.isFull() && start_.take(data)) position_ = load<u64>(start_.bytes()).value();
    if (start_.isFull()) RestorePlainData::WriteData(data);
  }
  // position_ is now the end of the block. If the stream holds 65536 bytes and an empty block
  // names 100000, it grows to 100000; a block that ends earlier never shortens it.
  void EndStream() override {
    if (!start_.isFull()) throw FileCorrupt();
    stream_->SetSizeExactly(std::max(stream_->GetSize(), position_));  // an empty block says where a hole ends
    RestorePlainData::EndStream();
  }

 private:
  Collector start_;
};

/// A stream that is of use only as a whole.
class RestoreWhole : public RestoreWinStream {
 public:
  RestoreWhole(NTFSFileObject& file, std::size_t largest) : RestoreWinStream(file), largest_(largest) {}

  void BeginStream(const Win32StreamHeader& header, const Common::WString&) final {
    // Checked before gathering begins, so a false size is refused at once.
    if (header.size.value() > largest_) throw FileCorrupt();
    value_ = Collector(header.size.value());
  }
  void WriteData(ByteSpan data) final { value_.take(data); }
  // An empty stream leaves the file's descriptor or reparse point as it was.
  void EndStream() final {
    if (value_.isBegun()) apply(value_.bytes());
  }

 private:
  virtual void apply(ByteSpan value) = 0;

  const std::size_t largest_;
  Collector value_;
};

class RestoreSecurity final : public RestoreWhole {
 public:
  explicit RestoreSecurity(NTFSFileObject& file) : RestoreWhole(file, largestDescriptor) {}

 private:
  void apply(ByteSpan value) override { file_.SetSecurityDescriptor(value); }
};

class RestoreReparse final : public RestoreWhole {
 public:
  // The same limit as the backup has when it reads the reparse point.
  explicit RestoreReparse(NTFSFileObject& file) : RestoreWhole(file, largestReparseData + sizeof(ReparseHeader)) {}

 private:
  void apply(ByteSpan value) override { file_.SetReparsePoint(value); }
};

}  // namespace

// The handlers refer to file_ and lastData_ of this object, so it has to stay where it is as long
// as they live. An id without a handler isn't an error: its stream is read past.
RestoreWinStreams::RestoreWinStreams(const NTFSFileObject& file, std::uint32_t flags) : FileObjectHolder(file) {
  handlers_[StreamId::data] = std::make_unique<RestorePlainData>(file_, lastData_);
  handlers_[StreamId::namedData] = std::make_unique<RestorePlainData>(file_, lastData_);
  handlers_[StreamId::sparseBlock] = std::make_unique<RestoreSparseData>(file_, lastData_);
  if (!(flags & FileSystemDriver::RestoreFlags::NoSecurity)) {
    handlers_[StreamId::security] = std::make_unique<RestoreSecurity>(file_);
  }
  if (file.driver().HasSystemIndexes()) handlers_[StreamId::reparseData] = std::make_unique<RestoreReparse>(file_);
  // An object id is skipped: Windows follows shortcuts by it, and would take a copy that has it for the original.
}

/// Header and name. Answers whether the data is next.
bool RestoreWinStreams::takeStart(ByteSpan& piece) {
  // Being set is what counts, not the number: a stream of size 0 has its start behind it too, and
  // must still reach EndStream().
  if (dataLeft_) return true;
  // When an earlier piece ended within the name, the header is already full, takes nothing more
  // and lets the name go on.
  if (!header_.take(piece)) return false;
  const auto header = load<Win32StreamHeader>(header_.bytes());
  if (header.nameSize.value() > longestName) throw FileCorrupt();
  // Made only once for each stream, or the part of the name from earlier pieces would be lost.
  if (!name_) name_.emplace(header.nameSize.value());
  if (!name_->take(piece)) return false;

  const auto found = handlers_.find(header.id.value());
  handler_ = found == handlers_.end() ? nullptr : found->second.get();
  if (handler_) handler_->BeginStream(header, textOf(name_->bytes()));
  dataLeft_ = header.size.value();
  return true;
}

// One piece can hold the end of one stream, several whole ones and the start of another. The loop
// ends when a header or name lacks bytes. All of the piece counts as used, even data that no
// handler wants.
std::uint64_t RestoreWinStreams::Write(ByteSpan piece) {
  for (ByteSpan rest = piece; takeStart(rest);) {
    const std::size_t count = std::min<std::uint64_t>(rest.size(), *dataLeft_);
    if (handler_) handler_->WriteData(rest.first(count));
    rest = rest.subspan(count);
    *dataLeft_ -= count;
    // Data is still missing, so the piece must be used up.
    if (*dataLeft_ > 0) break;
    if (handler_) handler_->EndStream();
    header_ = Collector(sizeof(Win32StreamHeader));
    name_.reset();
    dataLeft_.reset();
  }
  return piece.size();
}

// The header is replaced after each complete stream, so one that has begun means that the backup
// ends within a stream.
void RestoreWinStreams::Finish() {
  if (header_.isBegun()) throw FileCorrupt();
}

}  // namespace ntfs
