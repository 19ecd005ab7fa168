#include "resizer/swap/linux_swap_processor.h"

#include <algorithm>
#include <boost/endian/buffers.hpp>

#include "fdisk/buffer.h"

namespace resizer {

namespace {

using boost::endian::little_uint32_buf_t;

/// The first page. The old form has a bitmap of its usable pages in place of all but the magic.
struct SwapHeader {
  static constexpr std::size_t pageSize = 4096;

  std::array<std::byte, 1024> bootBlock;
  little_uint32_buf_t version, lastPage, badPageCount;
  std::array<std::uint8_t, 16> volumeId;
  std::array<char, 16> label;  // UTF-8
  std::array<little_uint32_buf_t, 117> unused;
  std::array<little_uint32_buf_t, 637> badPages;
  std::array<char, 2> beforeMagic;
  std::array<char, 10> magic;

  std::string_view magicWhenAwake() const {
    const std::string_view now(magic.data(), magic.size());
    // While it holds the memory of a hibernated system, the usual one stands in front, over the end of the list.
    const std::string_view before(reinterpret_cast<const char*>(this) + offsetof(SwapHeader, magic) - now.size(),
                                  now.size());
    return now.substr(2, 7) == "SUSPEND" || before == "SWAPSPACE2" ? "SWAPSPACE2" : now;
  }
};
static_assert(sizeof(SwapHeader) == SwapHeader::pageSize);

/// Of the processor's flags: the pages are the memory of a hibernated system.
constexpr std::uint32_t holdsSleepingSystem = 1;

/// Whether the list names pages of the area, each once.
bool isValid(std::span<const little_uint32_buf_t> badPages, std::uint64_t pages) {
  std::vector<std::uint32_t> sorted;
  for (const auto& page : badPages) sorted.push_back(page.value());
  std::ranges::sort(sorted);
  return sorted.empty() ||
         (sorted.front() != 0 && sorted.back() < pages && std::ranges::adjacent_find(sorted) == sorted.end());
}

}  // namespace

void LinuxSwapProcessor::ReadSuperblock() {
  if (SwapHeader::pageSize % sectorSize_) throw InvalidFileSystem();
  const auto header = readStructure<SwapHeader>(0);
  const std::string_view magic = header.magicWhenAwake();
  if (magic == "SWAP-SPACE") {
    Bitmap usable(8 * (SwapHeader::pageSize - magic.size()));
    std::memcpy(usable.bytes().data(), &header, usable.size() / 8);
    usable.SetRange(0, 1, false);  // the header's own page
    const std::uint64_t count = usable.CountSet();
    if (count == 0) throw InvalidFileSystem();
    blockCount_ = usable.FindNthSet(0, count - 1, usable.size()) + 1;
    badBlocks_ = blockCount_ - 1 - count;
  } else if (magic == "SWAPSPACE2") {
    if (header.version.value() == 0) throw InvalidFileSystem();
    blockCount_ = std::uint64_t{header.lastPage.value()} + 1;
    badBlocks_ = header.badPageCount.value();
    if (badBlocks_ > header.badPages.size() || badBlocks_ + 1 >= blockCount_ ||
        !isValid(std::span(header.badPages).first(badBlocks_), blockCount_)) {
      throw InvalidFileSystem();
    }
    if (magic != std::string_view(header.magic.data(), header.magic.size())) processorFlags_ = holdsSleepingSystem;
    setVolumeId(header.volumeId);
    setLabelFromUtf8({header.label.data(), header.label.size()});
  } else {
    throw InvalidFileSystem();
  }
  freeBlocks_ = blockCount_ - badBlocks_ - 1;
  sectorsPerBlock_ = SwapHeader::pageSize / sectorSize_;
  fileSystemSize_ = sectorsPerBlock_ * blockCount_;
  minimumSize_ = sectorsPerBlock_;
  checkFileSystemFits();
  if (magic == "SWAPSPACE2" && header.version.value() > 1) throw ErrorInSuperblock(ErrorCode::unsupportedFSVersion);
}

void LinuxSwapProcessor::CalculateParameters(const DestinationOptions& options, const FSProcessor* source) {
  constexpr std::uint64_t fewestPages = 2, mostPages = 0xFFFFFFFF;
  if (source && source->GetType() != FSType::linuxSwap) throw ResizeImpossible();
  if (source && static_cast<const LinuxSwapProcessor*>(source)->processorFlags_ & holdsSleepingSystem) {
    throw UnfinishedTransactions();  // no page is copied, and unsaved work would be gone
  }
  if (source && source->badBlocks() != 0 && overlaps(*source)) throw BadBlocks();  // the new list would be empty
  if (SwapHeader::pageSize % sectorSize_) throw FormatImpossible();
  sectorsPerBlock_ = SwapHeader::pageSize / sectorSize_;
  if (options.sectorsPerBlock != 0 && options.sectorsPerBlock != sectorsPerBlock_) throw FormatImpossible();
  blockCount_ = std::min(partitionSize_ / sectorsPerBlock_, options.minimumSize ? fewestPages : mostPages);
  if (blockCount_ < fewestPages) throw FormatImpossible();
  freeBlocks_ = blockCount_ - 1;
  fileSystemSize_ = sectorsPerBlock_ * blockCount_;
  minimumSize_ = sectorsPerBlock_;
  takeIdentity(options, source);
}

void LinuxSwapProcessor::Format() {
  SwapHeader header{};
  header.version = 1;
  header.lastPage = static_cast<std::uint32_t>(blockCount_ - 1);
  header.volumeId = volumeId_;
  Utf16LabelToUtf8(header.label, label_.data());
  std::string_view("SWAPSPACE2").copy(header.magic.data(), header.magic.size());
  Fdisk::AlignedBuffer page(sizeof header);
  std::memcpy(page.data(), &header, sizeof header);
  startProgress(sectorsPerBlock_);
  WriteSectors(0, sectorsPerBlock_, page.data());
  setLabelFromUtf8({header.label.data(), header.label.size()});
}

void LinuxSwapProcessor::GetBitmap(Bitmap& used) {
  used.Resize(1);
  used.SetRange(0, 1, true);
}

void LinuxSwapProcessor::SetVolumeLabel(const DestinationOptions& options) {
  auto header = readStructure<SwapHeader>(0);
  const std::string_view magic(header.magic.data(), header.magic.size());
  // An old area has no room for one. A new header would forget which of its pages are bad.
  const bool needsNewHeader = magic == "SWAP-SPACE" && badBlocks_ == 0;
  if (!options.labelPresent || !(magic == "SWAPSPACE2" || needsNewHeader)) throw UnableToSetVolumeLabel();
  DisableCancel();
  if (needsNewHeader) {
    takeIdentity(options, nullptr);
    return Format();
  }
  Utf16LabelToUtf8(header.label, options.label.data());
  writeStructure(0, header);
  setLabelFromUtf8({header.label.data(), header.label.size()});
}

}  // namespace resizer
