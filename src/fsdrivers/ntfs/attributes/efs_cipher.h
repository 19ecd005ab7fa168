// Decrypts the contents of an encrypted file. Every 512 bytes are a chain of their own, whatever a sector's size.
#pragma once

#include "fsdrivers/ntfs/attributes/efs_data.h"

struct evp_cipher_ctx_st;

namespace ntfs {

class EfsCipher {
 public:
  static constexpr std::size_t unit = 512;

  /// An algorithm that EFS doesn't use is FileNotFound.
  explicit EfsCipher(const FileEncryptionKey& key);

  /// Whole units, which lie at that position of their stream.
  void DecryptSectors(std::uint64_t position, std::span<std::byte> bytes);

 private:
  void prepareDesx(ByteSpan key);

  std::unique_ptr<evp_cipher_ctx_st, void (*)(evp_cipher_ctx_st*)> context_;
  std::vector<std::uint64_t> firstVector_;  // as many words as a block of the cipher has
  std::uint64_t before_ = 0, after_ = 0;    // DESX mixes these into each block
};

}  // namespace ntfs
