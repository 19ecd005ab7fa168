// The key of an encrypted file. Its attribute $EFS holds it once for each certificate whose owner may read the file.
#pragma once

#include "fsdrivers/ntfs/format.h"

namespace ntfs {

class BaseFileRecord;

inline constexpr Common::WStringView efsStreamName = u"$EFS";

struct FileEncryptionKey {
  enum Algorithm : std::uint32_t { tripleDes = 0x6603, desx = 0x6604, aes256 = 0x6610 };

  ~FileEncryptionKey();

  std::uint32_t algorithm;
  Bytes key;
};

class EFSData {
 public:
  static constexpr std::uint64_t largestSize = 256 << 10;

  static EFSData Create(BaseFileRecord& record);

  /// With one of the keys in the EfsKeyStore. Without, access is denied.
  FileEncryptionKey GetFileEncryptionKey() const;

 private:
  explicit EFSData(Bytes value) : value_(std::move(value)) {}
  std::optional<FileEncryptionKey> TryKeyFields(std::uint32_t place) const;

  Bytes value_;
};

}  // namespace ntfs
