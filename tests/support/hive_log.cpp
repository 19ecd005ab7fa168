/*
 * Makes the two halves of an interrupted hive write: a log with the changed pages, and the hive
 * with unequal sequence numbers. They match if the later hive's number is one ahead: from 5 to 6,
 * the log has 5, and the opened hive has 6 and 5.
 */
#include "support/hive_log.h"

#include "common/byte_view.h"
#include "platform/windows/hive/log.h"

using namespace Fdisk::HiveFormat;

template <class T>
static std::string bytesOf(const T& record) {
  return {reinterpret_cast<const char*>(&record), sizeof record};
}

std::string makeHiveLog(const std::string& before, const std::string& after) {
  std::string references, pages;
  // The first page is skipped, since the base block goes into the log by itself. References count
  // from behind it, so the second page has offset 0.
  for (std::uint32_t place = pageSize; place < after.size(); place += pageSize) {
    const std::string page = after.substr(place, pageSize);
    // Pages beyond the old end count as changed; comparing there would throw.
    if (place < before.size() && before.compare(place, pageSize, page) == 0) continue;
    references += bytesOf(PageReference{little_uint32_buf_t(place - pageSize), little_uint32_buf_t(pageSize)});
    pages += page;
  }
  constexpr std::size_t unit = 512;
  std::string contents = references + pages;
  // Header and contents together fill whole units: 4,144 bytes become 4,608. The padding is part
  // of what is hashed.
  contents.resize((sizeof(LogEntry) + contents.size() + unit - 1) / unit * unit - sizeof(LogEntry));

  // A change has the number that the hive had before it, so its log is out of date once it is finished.
  BaseBlock base = *Common::ByteView(after.data(), after.size()).at<BaseBlock>(0);
  base.fileType = FileType::logOfEntries;
  base.primarySequence = base.secondarySequence = base.primarySequence.value() - 1;
  base.checksum = base.computeChecksum();

  LogEntry entry{.signature = {'H', 'v', 'L', 'E'}};
  entry.size = static_cast<std::uint32_t>(sizeof entry + contents.size());
  entry.flags = base.flags.value() & hasTransactions;
  entry.sequence = base.primarySequence.value();
  entry.binsSize = base.binsSize.value();
  entry.pageCount = static_cast<std::uint32_t>(references.size() / sizeof(PageReference));
  entry.contentsHash = Fdisk::hashOfHiveLog(std::as_bytes(std::span(contents)));
  // Covers the fields before it, the hash of the contents among them, so it is worked out last.
  entry.headerHash = Fdisk::hashOfHiveLog(std::as_bytes(std::span(&entry, 1)).first(offsetof(LogEntry, headerHash)));
  return bytesOf(base) + bytesOf(entry) + contents;
}

std::string leaveHiveOpen(std::string hive) {
  BaseBlock base = *Common::ByteView(hive.data(), hive.size()).at<BaseBlock>(0);
  base.primarySequence = base.secondarySequence.value() + 1;
  base.checksum = base.computeChecksum();
  return hive.replace(0, sizeof base, bytesOf(base));
}
