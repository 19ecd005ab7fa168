/*
 * Reads an HFS+ or HFSX volume straight from its image and complains about the first rule of the
 * format it finds broken. A Tree walks one B-tree file, checks its nodes and keeps its leaf
 * records; a Checker takes the trees of extents, catalog and attributes in this order. Claims mark
 * the blocks of each fork and fail on one that is taken, and the bitmap is compared after the last
 * of them, so both shared and lost blocks show. Claims add up, so each function at the end that
 * needs a Checker makes a new one.
 */
#include "fsdrivers/hfsplus_judges.h"

#include <unicode/uchar.h>

#include <fstream>
#include <set>

#include "support/user_mode_linux.h"

namespace {

using Bytes = std::string;
using View = std::string_view;
using Number = std::uint64_t;

struct Complaint : std::runtime_error {
  using runtime_error::runtime_error;
};
// The text of the condition becomes the complaint, so conditions are worded as what a sound volume
// fulfils.
#define REQUIRE(condition) \
  if (!(condition)) throw Complaint(#condition)

// Takes big-endian numbers of up to 8 bytes: 01 02 gives 258. An end beyond the view is a
// Complaint, so callers don't compare lengths first.
Number number(View bytes, Number offset, unsigned width) {
  REQUIRE(offset + width <= bytes.size());
  Number value = 0;
  for (unsigned i = 0; i < width; ++i) value = value << 8 | static_cast<unsigned char>(bytes[offset + i]);
  return value;
}

// Bit 0 is the highest of the first byte: bit 10 is tested with 0x80 >> 2 = 0x20 in byte 1.
bool isSet(View bits, Number bit) { return number(bits, bit / 8, 1) & 0x80 >> bit % 8; }

/// Behind its length.
std::u16string nameAt(View bytes, Number offset) {
  std::u16string name;
  for (Number i = 1; i <= number(bytes, offset, 2); ++i)
    name += static_cast<char16_t>(number(bytes, offset + 2 * i, 2));
  return name;
}

/// Good for the letters that tests use.
std::u16string folded(std::u16string name) {
  std::erase(name, u'\u200C');  // one of those that don't count
  // A zero unit sorts behind the others, which puts the folder of hard-linked files, whose name
  // starts with four of them, last among its neighbours.
  for (char16_t& unit : name) unit = unit == 0 ? u'\xFFFF' : static_cast<char16_t>(u_tolower(unit));
  return name;
}

using Order = std::tuple<Number, std::u16string, Number>;
// Behind two bytes of key length come the parent's id and the name. A thread has its own item's id
// there and an empty name, so it sorts before the item's children.
Order catalogOrder(View key) { return {number(key, 2, 4), folded(nameAt(key, 6)), 0}; }
Order exactCatalogOrder(View key) { return {number(key, 2, 4), nameAt(key, 6), 0}; }
// The fork type goes into the low byte under the id, just as claim() builds it for a lookup: file
// 20 with its resource fork gives 20 * 256 + 255 = 5375. The third part is the first block that
// the record describes, counted within the fork.
Order extentsOrder(View key) { return {number(key, 4, 4) << 8 | number(key, 2, 1), u"", number(key, 8, 4)}; }
Order attributesOrder(View key) { return {number(key, 4, 4), nameAt(key, 12), number(key, 8, 4)}; }

/// All its leaf records, if it is sound.
class Tree {
 public:
  // The node size must be known before a node can be cut out, so it is read at its place in the
  // file: 14 bytes of node descriptor and 18 into the header record. A depth of 0 is an empty
  // tree, which has no root to walk.
  Tree(Bytes file, Order (*orderOf)(View))
      : file_(std::move(file)), orderOf_(orderOf), nodeSize_(number(file_, 32, 2)) {
    const View header = recordsOf(0).at(0);
    const Number depth = number(header, 0, 2), total = number(header, 22, 4);
    REQUIRE(total * nodeSize_ == file_.size());
    levels_.resize(depth + 1);
    if (depth != 0) walk(number(header, 2, 4), depth);
    REQUIRE(leaves.size() == number(header, 6, 4));
    REQUIRE(number(header, 10, 4) == (depth ? levels_[1].front() : 0) &&
            number(header, 14, 4) == (depth ? levels_[1].back() : 0));
    // walk() has noted the nodes of each level from left to right, so an entry's neighbours are
    // what its forward and backward links must name, with 0 at both ends.
    for (const std::vector<Number>& level : levels_) {
      for (std::size_t i = 0; i < level.size(); ++i) {
        REQUIRE(number(node(level[i]), 0, 4) == (i + 1 < level.size() ? level[i + 1] : 0));
        REQUIRE(number(node(level[i]), 4, 4) == (i ? level[i - 1] : 0));
      }
    }
    Bytes map(recordsOf(0).at(2));
    // The map goes on in nodes of kind 2 that are chained from the header node. Inserting each
    // into used_ ends a chain that runs in a circle.
    for (Number next = number(node(0), 0, 4); next != 0; next = number(node(next), 0, 4)) {
      REQUIRE(used_.insert(next).second && number(node(next), 8, 1) == 2);
      map += recordsOf(next).at(0);
    }
    for (Number n = 0; n < total; ++n) REQUIRE(isSet(map, n) == used_.contains(n));
    REQUIRE(number(header, 26, 4) == total - used_.size());
  }

  // The views point into file_, so they are good as long as this Tree is.
  std::map<Order, std::pair<View, View>> leaves;  // key and data

 private:
  View node(Number n) const {
    REQUIRE((n + 1) * nodeSize_ <= file_.size());
    return View(file_).substr(n * nodeSize_, nodeSize_);
  }

  std::vector<View> recordsOf(Number n) const {
    const View bytes = node(n);
    const Number count = number(bytes, 10, 2);
    // Offsets stand at the end of the node in reverse: in one of 4096 bytes, that of record 0 at
    // 4094 and that of record 1 at 4092. There is one more than there are records, the start of
    // the free space, which gives the last record its end.
    const auto offset = [&](Number i) { return number(bytes, nodeSize_ - 2 * i - 2, 2); };
    REQUIRE(count != 0 && offset(0) == 14 && offset(count) <= nodeSize_ - 2 * count - 2);
    std::vector<View> records;
    for (Number i = 0; i < count; ++i) {
      REQUIRE(offset(i) < offset(i + 1) && offset(i + 1) % 2 == 0);
      records.push_back(bytes.substr(offset(i), offset(i + 1) - offset(i)));
    }
    return records;
  }

  /// Answers its first key.
  View walk(Number n, Number height) {
    // A node that is reached twice fails at the insertion, so a circle can't keep the walk going.
    // The height falls by one with each step, must be the node's own, and decides whether the node
    // has to be a leaf.
    REQUIRE(used_.insert(n).second && number(node(n), 9, 1) == height &&
            number(node(n), 8, 1) == (height == 1 ? 0xFFu : 0u));
    levels_[height].push_back(n);
    const std::vector<View> records = recordsOf(n);
    const auto keyOf = [](View record) { return record.substr(0, number(record, 0, 2) + 2); };
    for (const View record : records) {
      const View key = keyOf(record), data = record.substr(key.size());
      if (height > 1) {
        // An index record must have the very key of the first record below it, not just one that
        // sorts before that.
        REQUIRE(walk(number(data, 0, 4), height - 1) == key);
        continue;
      }
      const Order order = orderOf_(key);
      // Compared with the last leaf record so far, also across nodes. The order is strict, so a
      // key that occurs twice is noticed.
      REQUIRE(leaves.empty() || leaves.rbegin()->first < order);
      leaves.emplace_hint(leaves.end(), order, std::pair(key, data));
    }
    return keyOf(records[0]);
  }

  const Bytes file_;
  Order (*orderOf_)(View);
  const Number nodeSize_;
  // The header node is in use from the start, so a pointer to node 0 counts as a second visit.
  std::set<Number> used_{0};
  std::vector<std::vector<Number>> levels_;
};

// The constructor suffices for reading files, and check() goes through the remaining rules. Items
// hold views into the catalog's Tree, which has to stay where it is while they are used.
class Checker {
 public:
  explicit Checker(const Volume& volume)
      : image_(volume.path(), std::ios::binary),
        size_(volume.sectors() * volume.sectorSize()),
        header_(read(1024, 512)),
        isExtended_(header_.starts_with("HX")),
        blockSize_(number(header_, 40, 4)) {
    REQUIRE((header_.starts_with("H+") || isExtended_) && blockSize_ >= 512 &&
            number(header_, 44, 4) <= size_ / blockSize_);
    REQUIRE(number(header_, 52, 4) < number(header_, 44, 4));
    used_.resize(number(header_, 44, 4));
    // The extents tree comes first because further extents of other forks are looked up in it. Its
    // own must fit into the eight in the header, as extents_ is still empty while they are
    // claimed.
    extents_.emplace(contents(claim(3, 0, fork(192))), extentsOrder);
    const Bytes catalog = contents(claim(4, 0, fork(272)));
    areNamesExact_ = isExtended_ && number(catalog, 14 + 37, 1) == 0xBC;
    catalog_.emplace(catalog, areNamesExact_ ? exactCatalogOrder : catalogOrder);
    if (number(fork(352), 0, 8) != 0) attributes_.emplace(contents(claim(8, 0, fork(352))), attributesOrder);
    for (const auto& [order, record] : catalog_->leaves) {
      if (number(record.second, 0, 2) <= 2) addItem(record.first, record.second);
    }
  }

  // The bitmap comes last: the forks of attributes, the bitmap's own blocks and those of the
  // startup file have to be claimed before it is compared.
  void check() {
    checkCatalog();
    checkHardLinks();
    if (attributes_) checkAttributes();
    REQUIRE(usedOverflow_ == extents_->leaves.size());
    const Bytes alternate = read(size_ - 1024, 512);
    REQUIRE(alternate.substr(112) == header_.substr(112) && alternate.substr(40, 8) == header_.substr(40, 8));

    const Bytes bitmap = contents(claim(6, 0, fork(112)));
    claim(7, 0, fork(432));
    Number free = 0;
    for (Number block = 0; block < used_.size(); ++block) {
      // Blocks with a header belong to no file but are marked. With blocks of 512 bytes these are
      // 0 to 2 and the last two, with 4096 the first and the last.
      const bool holdsHeader = block * blockSize_ < 1536 || (block + 1) * blockSize_ > size_ - 1024;
      REQUIRE(!(holdsHeader && used_[block]) && isSet(bitmap, block) == (holdsHeader || used_[block]));
      free += !isSet(bitmap, block);
    }
    REQUIRE(free == number(header_, 48, 4));
  }

  FileTree files() {
    FileTree tree;
    for (const auto& [id, item] : items_) {
      const std::string path = pathOf(id);
      // pathOf() turns the name of the folder behind hard links into a zero byte, so that folder
      // and what lies in it are left out, like the root and the journal's files.
      if (id == 2 || path.find('\0') != path.npos || path == "/.journal" || path == "/.journal_info_block") continue;
      const Item& file = item.isLink() ? items_.at(fileBehind(item)) : item;
      const bool isLink = number(file.record, 42, 2) >> 12 == 0xA, isCompressed = number(file.record, 41, 1) & 0x20;
      tree[path] = item.isFolder() ? "d" : isCompressed ? "o" : (isLink ? "l" : "f") + contents(file.data);
    }
    return tree;
  }

  std::map<std::string, std::map<Bytes, Bytes>> forksInRoot() {
    std::map<Number, std::map<Bytes, Bytes>> attributes;
    if (attributes_) {
      for (const auto& [order, leaf] : attributes_->leaves) {
        // Records with further extents of an attribute have its id and name too. They reach this
        // same value but match neither type below, so they leave it as it is.
        Bytes& value = attributes[std::get<0>(order)][Common::toUtf8(std::get<1>(order))];
        const View record = leaf.second;
        if (number(record, 0, 4) == 0x10) value = record.substr(16, number(record, 12, 4));
        // This claims blocks, so it can't follow check() in the same Checker: they would be taken
        // twice.
        if (number(record, 0, 4) == 0x20) value = contents(claimAttribute(order, record));
      }
    }
    std::map<std::string, std::map<Bytes, Bytes>> all;
    for (const auto& [id, item] : items_) {
      const std::string path = pathOf(id);
      if (item.parent != 2 || path.find('\0') != path.npos || path.starts_with("/.journal")) continue;
      const Number fileId = item.isLink() ? fileBehind(item) : id;
      const Item& file = items_.at(fileId);
      std::map<Bytes, Bytes>& forks = all[path.substr(1)] = attributes[fileId];
      forks["com.apple.FinderInfo"] = file.record.substr(48, 32);
      if (file.resource.blocks != 0) forks["com.apple.ResourceFork"] = contents(file.resource);
      if (file.data.size != 0 && number(file.record, 42, 2) >> 12 != 0xA) forks[""] = contents(file.data);
    }
    return all;
  }

 private:
  struct Fork {
    std::vector<std::pair<Number, Number>> extents;
    Number size = 0, blocks = 0;
  };
  struct Item {
    Number parent;
    std::u16string name;
    View record;
    Fork data = {}, resource = {};

    bool isFolder() const { return number(record, 0, 2) == 1; }
    bool isLink() const { return !isFolder() && record.substr(48, 8) == "hlnkhfs+"; }
    bool isChained() const { return number(record, 2, 2) & 0x20; }
  };

  View fork(Number offset) const { return View(header_).substr(offset, 80); }

  Bytes read(Number place, Number length) {
    Bytes bytes(length, '\0');
    REQUIRE(image_.seekg(static_cast<std::streamoff>(place)).read(bytes.data(), static_cast<std::streamsize>(length)));
    return bytes;
  }

  Bytes contents(const Fork& of) {
    Bytes bytes;
    for (const auto& [first, count] : of.extents) bytes += read(first * blockSize_, count * blockSize_);
    return bytes.substr(0, of.size);
  }

  /// The function gives the record of further extents from a block on.
  Fork claim(View data, const std::function<View(Number)>& further) {
    Fork made{{}, number(data, 0, 8)};
    // The next record is found by the number of blocks so far: if the first eight extents hold one
    // block each, the record for block 8 is asked for.
    for (View record = data.substr(16);; record = further(made.blocks)) {
      for (Number i = 0; i < 8; ++i) {
        const Number first = number(record, 8 * i, 4), count = number(record, 8 * i + 4, 4);
        // An extent may be empty only once the promised blocks are all there, and then its start
        // must be 0 too.
        REQUIRE((count != 0) == (made.blocks < number(data, 12, 4)) && (count != 0 || first == 0));
        for (Number block = first; block < first + count; ++block) {
          REQUIRE(block < used_.size() && !used_[block]);
          used_[block] = true;
        }
        if (count != 0) made.extents.emplace_back(first, count);
        made.blocks += count;
      }
      if (made.blocks >= number(data, 12, 4)) break;
    }
    REQUIRE(made.blocks == number(data, 12, 4) && made.size <= made.blocks * blockSize_);
    return made;
  }

  Fork claim(Number id, Number type, View data) {
    return claim(data, [&](Number block) {
      REQUIRE(extents_ && extents_->leaves.contains({id << 8 | type, u"", block}));
      // check() compares this with the size of the tree, so a record that no fork asked for is
      // noticed.
      ++usedOverflow_;
      return extents_->leaves.at({id << 8 | type, u"", block}).second;
    });
  }

  void addItem(View key, View record) {
    const Number id = number(record, 8, 4);
    Item item{number(key, 2, 4), nameAt(key, 6), record};
    REQUIRE(record.size() == (item.isFolder() ? 88u : 248u));
    if (!item.isFolder()) {
      item.data = claim(id, 0, record.substr(88));
      item.resource = claim(id, 0xFF, record.substr(168));
    }
    REQUIRE(items_.emplace(id, item).second);
  }

  std::string pathOf(Number id) const {
    std::string path;
    for (; id != 2; id = items_.at(id).parent) {
      // A missing parent fails here, and so does a circle of folders once the path has grown to
      // 100,000 bytes.
      REQUIRE(items_.contains(id) && path.size() < 100'000);
      std::u16string name = items_.at(id).name;
      std::ranges::replace(name, u'/', u':');
      path = "/" + (name.starts_with(u'\0') ? std::string(1, '\0') : Common::toUtf8(name)) + path;
    }
    return path;
  }

  void checkCatalog() const {
    const bool areIdsReused = number(header_, 4, 4) & 0x1000;
    std::map<Number, Number> children, foldersIn;
    Number folders = 0;
    for (const auto& [id, item] : items_) {
      REQUIRE(catalog_->leaves.contains({id, u"", 0}) && (id < number(header_, 64, 4) || areIdsReused));
      const View thread = catalog_->leaves.at({id, u"", 0}).second;
      REQUIRE(number(thread, 0, 2) == (item.isFolder() ? 3u : 4u) && number(thread, 4, 4) == item.parent &&
              nameAt(thread, 8) == item.name);
      pathOf(id);
      REQUIRE(id == 2 || items_.at(item.parent).isFolder());
      ++children[item.parent];
      foldersIn[item.parent] += item.isFolder();
      folders += item.isFolder();
    }
    for (const auto& [id, item] : items_) {
      if (!item.isFolder()) continue;
      // On HFSX each folder but the root has to count its subfolders. Where the flag is set, the
      // count must be right.
      const bool countsFolders = number(item.record, 2, 2) & 0x10;
      REQUIRE(number(item.record, 4, 4) == children[id] && (countsFolders || !isExtended_ || id == 2));
      REQUIRE(!countsFolders || number(item.record, 84, 4) == foldersIn[id]);
    }
    REQUIRE(catalog_->leaves.size() == 2 * items_.size());
    REQUIRE(number(header_, 32, 4) == items_.size() - folders && number(header_, 36, 4) == folders - 1);
  }

  Number idOf(Number parent, const std::u16string& name) const {
    const Order place{parent, areNamesExact_ ? name : folded(name), 0};
    REQUIRE(catalog_->leaves.contains(place));
    return number(catalog_->leaves.at(place).second, 8, 4);
  }

  Number fileBehind(const Item& link) const {
    return idOf(idOf(2, std::u16string(4, u'\0') + u"HFS+ Private Data"),
                Common::fromUtf8("iNode" + std::to_string(number(link.record, 44, 4))));
  }

  void checkHardLinks() const {
    std::map<Number, std::set<Number>> links;
    for (const auto& [id, item] : items_) {
      if (item.isLink()) links[fileBehind(item)].insert(id);
      // Gives a file that no link names an empty set, which the comparison below then rejects.
      if (item.name.starts_with(u"iNode") && items_.at(item.parent).name.starts_with(u'\0')) links[id];
    }
    for (auto& [id, ids] : links) {
      const Item& file = items_.at(id);
      REQUIRE(!ids.empty() && number(file.record, 44, 4) == ids.size());
      if (!file.isChained()) continue;
      // The file names its first link, and each link the one before it and the next. Erasing an id
      // that was visited already or belongs to another file answers 0, which also ends a circle.
      for (Number before = 0, next = number(file.record, 4, 4); next != 0;
           next = number(items_.at(before = next).record, 36, 4)) {
        REQUIRE(ids.erase(next) && items_.at(next).isChained() && number(items_.at(next).record, 32, 4) == before);
      }
      REQUIRE(ids.empty());
    }
  }

  Fork claimAttribute(const Order& order, View record) {
    return claim(record.substr(8), [&](Number block) {
      // A missing record makes at() throw std::out_of_range, which hfsPlusComplaints() reports
      // like a Complaint.
      return attributes_->leaves.at({std::get<0>(order), std::get<1>(order), block}).second.substr(8);
    });
  }

  void checkAttributes() {
    for (const auto& [order, leaf] : attributes_->leaves) {
      REQUIRE(std::get<0>(order) < 16 || items_.contains(std::get<0>(order)));
      if (number(leaf.second, 0, 4) == 0x20) claimAttribute(order, leaf.second);
    }
  }

  std::ifstream image_;
  const Number size_;
  const Bytes header_;
  const bool isExtended_;
  const Number blockSize_;
  bool areNamesExact_ = false;
  std::vector<bool> used_;
  std::optional<Tree> extents_, catalog_, attributes_;
  Number usedOverflow_ = 0;
  std::map<Number, Item> items_;
};

}  // namespace

std::string hfsPlusComplaints(const Volume& volume) {
  try {
    Checker(volume).check();
    return "";
  } catch (const std::exception& complaint) {
    return std::string("it doesn't hold that ") + complaint.what();
  }
}

FileTree readHfsPlus(const Volume& volume) { return Checker(volume).files(); }

std::map<std::string, std::map<std::string, std::string>> readHfsPlusForks(const Volume& volume) {
  return Checker(volume).forksInRoot();
}

// Marked means that the flag 0x100 for a proper unmount is missing. A volume with HFSJ as its last
// writer doesn't count, as it has a journal to recover from.
bool isHfsPlusMarked(const Volume& volume) {
  Bytes header(12, '\0');
  std::ifstream(volume.path(), std::ios::binary).seekg(1024).read(header.data(), 12);
  return !(number(header, 4, 4) & 0x100) && header.substr(8) != "HFSJ";
}

// The commands run in a subshell, so the outer shell doesn't stand in /mnt when umount comes. That
// has a line to itself, to run also after a command that failed.
std::string runInLinuxOnHfsPlus(const Volume& volume, const std::string& commands) {
  return runInUserModeLinux("nls_utf8 cdrom hfsplus", {volume.path()},
                            "mount -t hfsplus -o force /dev/ubda /mnt && (cd /mnt; " + commands + ")\numount /mnt");
}
