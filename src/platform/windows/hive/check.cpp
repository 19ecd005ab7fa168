#include "platform/windows/hive/check.h"

#include <map>
#include <optional>
#include <vector>

#include "common/byte_view.h"
#include "platform/windows/hive/format.h"

namespace Fdisk {
namespace {

using namespace HiveFormat;
using Common::ByteView;

/// As Windows has it. Removing keys recurses.
constexpr std::uint32_t deepestKey = 512;

class HiveCheck {
 public:
  HiveCheck(ByteView bins, std::uint32_t minorVersion)
      : bins_(bins), hasBigData_(minorVersion > 3), cells_(bins.size() / 8) {}

  bool run(std::uint32_t rootCell) {
    if (!markCells()) return false;
    keys_.push_back({rootCell, noCell, 0});
    while (!keys_.empty()) {
      const Key key = keys_.back();
      keys_.pop_back();
      if (!checkKey(key)) return false;
    }
    return checkSecurity();
  }

 private:
  enum class Cell : std::uint8_t { None, Used, Taken };

  /// Notes where the cells in use begin.
  bool markCells() {
    for (std::uint64_t start = 0; start < bins_.size();) {
      const auto bin = bins_.at<BinHeader>(start);
      if (!bin || !is(bin->signature, "hbin") || bin->offset.value() != start) return false;
      const std::uint64_t size = bin->size.value();
      if (size == 0 || size % pageSize != 0 || size > bins_.size() - start) return false;
      for (std::uint64_t place = start + sizeof(BinHeader); place < start + size;) {
        const std::int64_t cellSize = bins_.at<little_int32_buf_t>(place)->value();
        const std::uint64_t length = static_cast<std::uint64_t>(cellSize < 0 ? -cellSize : cellSize);
        if (length == 0 || length % 8 != 0 || length > start + size - place) return false;
        if (cellSize < 0) cells_[place / 8] = Cell::Used;
        place += length;
      }
      start += size;
    }
    return true;
  }

  /// What a cell in use holds; empty when there is no such cell.
  std::optional<ByteView> look(std::uint32_t cell) const {
    if (cell % 8 != 0 || cell / 8 >= cells_.size() || cells_[cell / 8] == Cell::None) return std::nullopt;
    const std::int64_t size = -std::int64_t{bins_.at<little_int32_buf_t>(cell)->value()};
    return bins_.part(cell + 4, static_cast<std::uint64_t>(size) - 4);
  }

  /// The same for one that nothing else refers to.
  std::optional<ByteView> take(std::uint32_t cell) {
    const auto contents = look(cell);
    if (!contents || cells_[cell / 8] == Cell::Taken) return std::nullopt;
    cells_[cell / 8] = Cell::Taken;
    return contents;
  }

  struct Key {
    std::uint32_t cell, parent, depth;
  };

  bool checkKey(const Key& place) {
    const auto contents = take(place.cell);
    const auto key = contents ? contents->at<KeyNode>(0) : std::nullopt;
    if (!key || !is(key->signature, "nk") || key->nameLength.value() > contents->size() - sizeof(KeyNode)) return false;
    if (place.parent != noCell && key->parent.value() != place.parent) return false;
    if (place.depth > deepestKey) return false;
    ++securityUses_[key->security.value()];
    const bool hasClass = key->className.value() != noCell;
    if (hasClass && !checkData(key->className.value(), key->classNameLength.value())) return false;
    if (key->valueCount.value() != 0 && !checkValues(key->valueList.value(), key->valueCount.value())) return false;
    if (key->subkeyCount.value() == 0) return true;
    const std::size_t before = keys_.size();
    return checkSubkeys(key->subkeyList.value(), place, true) && keys_.size() - before == key->subkeyCount.value();
  }

  bool checkSubkeys(std::uint32_t cell, const Key& parent, bool mayHaveLists) {
    const auto contents = take(cell);
    const auto header = contents ? contents->at<ListHeader>(0) : std::nullopt;
    if (!header) return false;
    const bool hasLists = is(header->signature, "ri");
    const bool hasHashes = is(header->signature, "lf") || is(header->signature, "lh");
    if (hasLists ? !mayHaveLists : !hasHashes && !is(header->signature, "li")) return false;
    for (std::uint32_t i = 0; i < header->count.value(); ++i) {
      const auto entry = contents->at<little_uint32_buf_t>(sizeof(ListHeader) + i * (hasHashes ? 8 : 4));
      if (!entry) return false;
      if (hasLists && !checkSubkeys(entry->value(), parent, false)) return false;
      if (!hasLists) keys_.push_back({entry->value(), parent.cell, parent.depth + 1});
    }
    return true;
  }

  bool checkValues(std::uint32_t cell, std::uint32_t count) {
    const auto list = take(cell);
    for (std::uint32_t i = 0; list && i < count; ++i) {
      const auto entry = list->at<little_uint32_buf_t>(std::uint64_t{i} * 4);
      if (!entry || !checkValue(entry->value())) return false;
    }
    return list.has_value();
  }

  bool checkValue(std::uint32_t cell) {
    const auto contents = take(cell);
    const auto value = contents ? contents->at<ValueRecord>(0) : std::nullopt;
    if (!value || !is(value->signature, "vk")) return false;
    if (value->nameLength.value() > contents->size() - sizeof(ValueRecord)) return false;
    constexpr std::uint32_t isInline = 0x80000000;
    const std::uint32_t size = value->dataSize.value();
    if (size & isInline) return (size & ~isInline) <= 4;
    if (!hasBigData_ || size <= largestPlainValue) return checkData(value->data.value(), size);

    const auto big = take(value->data.value());
    const auto header = big ? big->at<BigData>(0) : std::nullopt;
    const auto list = header && is(header->signature, "db") ? take(header->list.value()) : std::nullopt;
    for (std::uint32_t i = 0; list && i < header->count.value(); ++i) {
      const auto part = list->at<little_uint32_buf_t>(i * 4);
      if (!part || !take(part->value())) return false;
    }
    return list.has_value();
  }

  bool checkData(std::uint32_t cell, std::uint32_t size) {
    const auto contents = take(cell);
    return contents && contents->size() >= size;
  }

  bool checkSecurity() const {
    const auto read = [this](std::uint32_t cell) -> std::optional<SecurityRecord> {
      const auto contents = look(cell);
      const auto record = contents ? contents->at<SecurityRecord>(0) : std::nullopt;
      return record && is(record->signature, "sk") ? record : std::nullopt;
    };
    for (const auto& [cell, uses] : securityUses_) {
      const auto record = read(cell);
      // With too small a count, removing a key would free what others still use.
      if (!record || record->references.value() < uses) return false;
      if (!read(record->next.value()) || !read(record->previous.value())) return false;
    }
    return true;
  }

  ByteView bins_;
  bool hasBigData_;
  std::vector<Cell> cells_;  // for every eighth byte
  std::vector<Key> keys_;    // still to be looked at
  std::map<std::uint32_t, std::uint32_t> securityUses_;
};

}  // namespace

bool isHiveWhole(std::span<const std::byte> file) {
  const ByteView bytes(file);
  const auto base = bytes.at<BaseBlock>(0);
  if (!base || !base->isValid()) return false;
  const std::uint64_t size = base->binsSize.value();
  if (size == 0 || size % pageSize != 0 || bytes.size() < pageSize + size) return false;
  return HiveCheck(bytes.part(pageSize, size), base->minor.value()).run(base->rootCell.value());
}

}  // namespace Fdisk
