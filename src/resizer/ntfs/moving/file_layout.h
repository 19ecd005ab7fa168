// Shares out the attributes of a file among as few records as will hold them.
#pragma once

#include "resizer/ntfs/records/attribute_image.h"

namespace resizer::Ntfs {

/// Records are known by their index: the base record is 0. Throws FullCopyingRequired for what fits none.
class FileLayout {
 public:
  /// The capacity: bytes of attributes that a record holds.
  FileLayout(std::vector<AttributeImage> attributes, std::size_t capacity);

  bool needsList() const;
  /// For $MFT: its first piece stays in the base record and ends there, so that it leads to the record of the next.
  void cutTableAt(std::uint64_t vcn);
  std::size_t listSize() const;
  /// Whether the base record holds the list beside what it must hold.
  bool listFitsInBase() const;

  /// Answers how many records it takes. The list, where one is needed, has its size but not yet its value.
  std::size_t pack(std::optional<AttributeImage> list);
  /// Once packed: the list's value, which a resident one gets here too.
  Bytes fillList(std::span<const FileReference> records);
  /// Of $MFT: whether each piece lies in a record that those before it lead to.
  bool isTableReachable(std::span<const FileReference> records, const Geometry& geometry) const;
  void fill(FileRecord& record, std::size_t index) const;

 private:
  static constexpr std::size_t unplaced = ~std::size_t{0};

  struct Piece {
    AttributeImage attribute;
    std::size_t size;
    std::size_t holder = unplaced;
  };

  void cut();
  void SplitRunlist(const AttributeImage& attribute, std::uint64_t vcnLimit);
  void add(AttributeImage attribute);
  bool isTableData(const AttributeImage& attribute) const;
  bool belongsInBase(const AttributeImage& attribute) const;

  const std::vector<AttributeImage> attributes_;
  const std::size_t capacity_;
  std::uint64_t tableCut_ = 0;
  std::vector<Piece> pieces_;
};

}  // namespace resizer::Ntfs
