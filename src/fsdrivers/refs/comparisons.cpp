/*
 * Places a searched value before, in or behind a key of a ReFS table, answering -1, 0 or 1 for
 * numbers, ids, runs and row types. Names are compared in upper case, and only between rows of the
 * same type.
 */
#include "fsdrivers/refs/comparisons.h"

#include "resizer/refs/directory_rows.h"

using namespace resizer::Refs;

namespace {

template <class T>
int order(const T& searched, const T& key) {
  // Compared rather than subtracted, since a difference of 64-bit numbers may not fit an int.
  return searched < key ? -1 : searched > key;
}

template <class Key>
Key whole(Common::ByteView key) {
  if (key.size() != sizeof(Key)) throw FileCorrupt();
  return *key.at<Key>(0);
}

int compareType(std::uint16_t type, Common::ByteView key) {
  return order(type, whole<DirectoryKey>(key.part(0, sizeof(DirectoryKey))).type.value());
}

}  // namespace

int QWordComparison::compare(Common::ByteView key) const { return order(number_, whole<u64>(key).value()); }

int TreeIDComparison::compare(Common::ByteView key) const {
  const auto words = whole<std::array<u64, 2>>(key);
  return order(id_, {words[0].value(), words[1].value()});
}

int RegionComparison::compare(Common::ByteView key) const {
  const auto region = whole<RegionKey>(key);
  // A run from 8 with 4 pages matches 8 to 11; 7 gives -1 and 12 gives 1. The first test keeps the
  // subtraction from wrapping.
  return position_ < region.first.value() ? -1 : position_ - region.first.value() >= region.count.value();
}

int DirectorySelfComparison::compare(Common::ByteView key) const { return compareType(DirectoryKey::itself, key); }

int FileNameComparison::compare(Common::ByteView key) const {
  const int byType = compareType(DirectoryKey::entry, key);
  return byType != 0 ? byType : name_.compare(driver_.ToUpper(nameIn(key)));
}

Common::WString nameIn(Common::ByteView key) { return key.wideText(sizeof(DirectoryKey), key.size()); }
