#include "resizer/candidates.h"

#include <sys/mman.h>

#include <bit>

#include "fdisk/buffer.h"
#include "resizer/file_systems.h"
#include "resizer/foreign/foreign_notes.h"
#include "resizer/framework/journal_copy.h"
#include "resizer/framework/stray_boot_record.h"
#include "resizer/recognition.h"

namespace resizer {

namespace {

/// Sectors of any size are looked at in pieces of the smallest.
constexpr std::uint64_t pieceSize = 512;
/// A lone place needs less than the first window. The last makes long transfers, and still stays in the cache.
constexpr std::uint64_t firstWindow = 72 << 10, largestWindow = 1 << 20;

/// A signature as the sieve compares it, with all the types that have it.
struct Pattern : Signature {
  std::uint32_t types = 0;
  std::uint32_t text = 0, mask = 0;  // of the four bytes around it

  constexpr Pattern() = default;
  constexpr explicit Pattern(const Signature& signature) : Signature(signature) {
    std::uint64_t at = place;
    for (const char byte : bytes) {
      const std::uint64_t shift = 8 * (at++ % 4);
      text |= static_cast<std::uint32_t>(static_cast<std::uint8_t>(byte)) << shift;
      mask |= 0xFFu << shift;
    }
  }

  /// Which four bytes of its piece hold it.
  constexpr std::size_t word() const { return place % pieceSize / 4; }

  bool standsIn(const std::byte* piece) const {
    std::uint32_t found;
    std::memcpy(&found, piece + 4 * word(), sizeof found);
    return (found & mask) == text;
  }
};

/// Those of all file systems, each once, and without a type those of foreign volumes.
struct Patterns {
  std::array<Pattern, fileSystems.size() * fileSystems[0].signatures.size()> all;
  std::size_t count = 0;

  constexpr Patterns() {
    for (const FileSystemKind& kind : fileSystems) {
      for (const Signature& signature : kind.signatures) {
        if (!signature.bytes.empty()) findOrAdd(signature).types |= 1u << kind.type;
      }
    }
    for (const ForeignMark& mark : foreignMarks) findOrAdd({mark.place, mark.bytes});
  }
  constexpr Pattern& findOrAdd(const Signature& signature) {
    for (std::size_t i = 0; i < count; ++i) {
      if (all[i].place == signature.place && all[i].bytes == signature.bytes) return all[i];
    }
    return all[count++] = Pattern(signature);
  }
  constexpr const Pattern* begin() const { return all.data(); }
  constexpr const Pattern* end() const { return all.data() + count; }
};
constexpr Patterns signatures;
constexpr std::uint64_t farthestSignature = std::ranges::max(signatures, {}, &Pattern::place).place;

/// Four signatures side by side, as the processor compares them.
using Words [[gnu::vector_size(16)]] = std::uint32_t;
struct Row {
  std::size_t offset;
  std::array<std::uint32_t, 4> text{1, 1, 1, 1}, mask{};  // no masked word is 1
};

/// The few rows of a piece in which signatures can stand. Two that differ at the same place take two rows.
struct Rows {
  std::array<Row, signatures.count> all{};
  std::size_t count = 0;  // each further one makes the search slower

  constexpr Rows() {
    for (const Pattern& signature : signatures) {
      const std::size_t offset = signature.word() / 4 * 16, column = signature.word() % 4;
      const auto end = all.begin() + count;
      const auto row = std::find_if(all.begin(), end, [&](const Row& used) {
        const bool isSame = used.mask[column] == signature.mask && used.text[column] == signature.text;
        return used.offset == offset && (isSame || used.mask[column] == 0);
      });
      if (row == end) all[count++].offset = offset;
      row->text[column] = signature.text;
      row->mask[column] = signature.mask;
    }
  }
  constexpr const Row& operator[](std::size_t index) const { return all[index]; }
};
constexpr Rows rows;

Words load(const void* place) {
  Words words;
  std::memcpy(&words, place, sizeof words);
  return words;
}

/// Many foreign volumes have their magic in the very first bytes. Two of them are compared with all at once.
Words beginsForeign(const std::byte* piece) {
  using Pairs [[gnu::vector_size(16)]] = std::uint16_t;
  std::uint16_t first;
  std::memcpy(&first, piece, sizeof first);
  return std::bit_cast<Words>(std::bit_cast<Pairs>(foreignFirstPairs) == first);
}

/// The next piece with a signature, or the end. Every 512 bytes of a disk pass here, and only two lines of the cache in
/// each are touched.
const std::byte* nextSignature(const std::byte* piece, const std::byte* end) {
  constexpr std::ptrdiff_t ahead = 16 * pieceSize;  // the processor foresees no steps this long
  const auto hasSignature = [&]<std::size_t... i>(std::index_sequence<i...>) {
    const auto own = (((load(piece + rows[i].offset) & load(&rows[i].mask)) == load(&rows[i].text)) | ...);
    const Words hits = std::bit_cast<Words>(own) | beginsForeign(piece);
    std::array<std::uint64_t, 2> halves;
    std::memcpy(&halves, &hits, sizeof halves);
    return (halves[0] | halves[1]) != 0;
  };
  for (; piece < end && !hasSignature(std::make_index_sequence<rows.count>()); piece += pieceSize) {
    if (end - piece <= ahead) continue;
    __builtin_prefetch(piece + ahead);
    __builtin_prefetch(piece + ahead + pieceSize - 1);
  }
  return piece;
}

bool holdsFileSystem(Fdisk::SimpleDisk& disk, std::uint64_t start, std::uint32_t types, const SearchState& state) {
  GenericPartitionInfo partition;
  partition.cancelFlag = state.cancelFlag;
  partition.drive = &disk;
  partition.start = start;
  partition.size = disk.lastSector() - start + 1;
  partition.candidates = types;
  const Common::Error error = ProbePartition(partition);
  const bool isCutOff = error.code() == ErrorCode::invalidPartitionSize;
  if (isCutOff && state.notes) state.notes->addCutOff(partition);
  return partition.type != FSType::none && !isCutOff && !isStrayBootRecord(partition) && !isJournalCopy(partition);
}

/// The first sector from first to last at which a file system begins that has a signature in this piece. place: the
/// piece's, on the disk, in bytes.
std::optional<std::uint64_t> startOfVolume(Fdisk::SimpleDisk& disk, const std::byte* piece, std::uint64_t place,
                                           std::uint64_t first, std::uint64_t last, const SearchState& state) {
  std::optional<std::uint64_t> found;
  for (const Pattern& signature : signatures) {
    const std::uint64_t before = signature.place / pieceSize * pieceSize;
    if (!signature.types || !signature.standsIn(piece) || before > place || (place - before) % disk.sectorSize())
      continue;
    const std::uint64_t start = (place - before) / disk.sectorSize();
    if (start < first || start > last || (found && start >= *found)) continue;
    if (signature.isWorthALook && !signature.isWorthALook(piece)) continue;
    if (holdsFileSystem(disk, start, signature.types, state)) found = start;
  }
  return found;
}

/// A thread keeps its window. On large pages it is filled and searched a fifth faster.
struct Window {
  Window() { madvise(bytes.data(), largestWindow, MADV_HUGEPAGE); }
  Fdisk::AlignedBuffer bytes{largestWindow, 2 << 20};
};

std::byte* ownWindow() {
  thread_local Window window;
  return window.bytes.data();
}

/// Fills the window. Where that fails, each sector is read for itself, and those that can't be are zeros.
void read(Fdisk::SimpleDisk& disk, std::uint64_t first, std::uint64_t count, std::byte* window, std::uint64_t last,
          SearchState& state) {
  if (disk.io(IoOp::Read, first, window, count).ok()) return;
  const std::uint32_t sectorSize = disk.sectorSize();
  for (std::uint64_t sector = first; sector < first + count; ++sector, window += sectorSize) {
    if (state.isCanceled()) return;
    if (disk.io(IoOp::Read, sector, window, 1).ok()) continue;
    std::memset(window, 0, sectorSize);
    if (sector <= last) state.addUnreadable(sector);
  }
}

}  // namespace

void SearchState::addUnreadable(std::uint64_t sector) {
  if (sector < uncounted_) return;
  if (unreadableSectors++ == 0) firstUnreadable = sector;
  uncounted_ = sector + 1;
}

std::uint64_t SearchState::nextWritten(Fdisk::SimpleDisk& disk, std::uint64_t sector) {
  if (sector < holeStart_ || sector >= holeEnd_) {
    holeStart_ = sector;
    holeEnd_ = disk.nextWritten(sector);
  }
  return holeEnd_;
}

std::optional<std::uint64_t> nextCandidate(Fdisk::SimpleDisk& disk, std::uint64_t first, std::uint64_t last,
                                           SearchState& state) {
  const std::uint64_t sectorSize = disk.sectorSize(), reach = farthestSignature / sectorSize + 1;
  last = std::min(last, disk.lastSector());
  if (first > last) return std::nullopt;

  std::byte* const window = ownWindow();
  std::optional<std::uint64_t> found;
  // A signature may stand far behind its volume's start, so that a later one can belong to an earlier start.
  std::uint64_t end = std::min(last + reach, disk.lastSector() + 1);
  std::uint64_t windowSize = firstWindow;
  for (std::uint64_t sector = first; !state.isCanceled();) {
    sector = state.nextWritten(disk, sector);
    if (sector >= end) break;
    const std::uint64_t count = std::min(windowSize / sectorSize, end - sector);
    read(disk, sector, count, window, last, state);
    if (state.isCanceled()) break;
    const std::byte* const windowEnd = window + count * sectorSize;
    for (const std::byte* piece = window; (piece = nextSignature(piece, windowEnd)) < windowEnd; piece += pieceSize) {
      const std::uint64_t place = sector * sectorSize + static_cast<std::uint64_t>(piece - window);
      if (state.notes) state.notes->examine(disk, piece, place);
      if (const auto start = startOfVolume(disk, piece, place, first, last, state)) {
        found = start;
        if (*start == first) return found;
        last = *start - 1;  // only what lies in front of it counts now
        end = std::min(end, last + reach);
      }
    }
    sector += count;
    if (sector >= end) break;
    windowSize = std::min(4 * windowSize, largestWindow);
  }
  return found;
}

std::optional<std::uint64_t> nextCandidate(Fdisk::SimpleDisk& disk, std::uint64_t first, std::uint64_t last) {
  SearchState state;
  return nextCandidate(disk, first, last, state);
}

void noteForeignVolumes(Fdisk::SimpleDisk& disk, std::uint64_t first, std::uint64_t end, ForeignNotes& notes,
                        const std::atomic<std::uint8_t>* cancelFlag) {
  const std::uint64_t sectorSize = disk.sectorSize();
  end = std::min(end, disk.lastSector() + 1);
  SearchState state;
  state.cancelFlag = cancelFlag;
  std::byte* const window = ownWindow();
  for (std::uint64_t sector = first; sector < end; sector += largestWindow / sectorSize) {
    const std::uint64_t count = std::min(largestWindow / sectorSize, end - sector);
    read(disk, sector, count, window, end, state);
    if (state.isCanceled()) return;
    const std::byte* const windowEnd = window + count * sectorSize;
    for (const std::byte* piece = window; (piece = nextSignature(piece, windowEnd)) < windowEnd; piece += pieceSize) {
      notes.examine(disk, piece, sector * sectorSize + static_cast<std::uint64_t>(piece - window));
    }
  }
}

}  // namespace resizer
