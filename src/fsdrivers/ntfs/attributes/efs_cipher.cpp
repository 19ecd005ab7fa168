#include "fsdrivers/ntfs/attributes/efs_cipher.h"

#include <openssl/evp.h>

namespace ntfs {

namespace {

// The start vectors of position 0; the position is added to each word.
constexpr std::uint64_t aesVector[] = {0x5816657BE9161312, 0x1989ADBE44918961}, desVector = 0x169119629891AD13;

using Words = std::array<u64, EfsCipher::unit / sizeof(u64)>;

const unsigned char* raw(ByteSpan bytes) { return reinterpret_cast<const unsigned char*>(bytes.data()); }

/// Single blocks: the chaining is ours, since DESX does more between them.
void start(EVP_CIPHER_CTX* context, const EVP_CIPHER* cipher, ByteSpan key, bool encrypts = false) {
  if (key.size() != static_cast<std::size_t>(EVP_CIPHER_get_key_length(cipher))) throw FileCorrupt();
  if (!context || !EVP_CipherInit_ex(context, cipher, nullptr, raw(key), nullptr, encrypts) ||
      !EVP_CIPHER_CTX_set_padding(context, 0)) {
    throw FileEncrypted();
  }
}

/// The salts end with a NUL.
std::array<u64, 2> md5(ByteSpan key, const char (&salt)[12]) {
  const FileEncryptionKey text{0, joined({key, bytesOf(salt)})};
  std::array<u64, 2> digest;
  if (!EVP_Digest(text.key.data(), text.key.size(), reinterpret_cast<unsigned char*>(&digest), nullptr, EVP_md5(),
                  nullptr)) {
    throw FileEncrypted();
  }
  return digest;
}

}  // namespace

EfsCipher::EfsCipher(const FileEncryptionKey& key) : context_(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free) {
  firstVector_ = {desVector};
  switch (key.algorithm) {
    case FileEncryptionKey::aes256:
      firstVector_.assign(std::begin(aesVector), std::end(aesVector));
      start(context_.get(), EVP_aes_256_ecb(), key.key);
      break;
    case FileEncryptionKey::tripleDes:
      start(context_.get(), EVP_des_ede3_ecb(), key.key);
      break;
    case FileEncryptionKey::desx:
      prepareDesx(key.key);
      break;
    default:
      throw FileNotFound();
  }
}

/// Windows stretches 16 bytes to the three parts of a DESX key, with these salts, and uses DES the other way round.
/// Triple DES with one key thrice is plain DES, which OpenSSL no longer offers by itself.
void EfsCipher::prepareDesx(ByteSpan key) {
  if (key.size() != 2 * sizeof(u64)) throw FileCorrupt();
  const auto fold = [](const u64& word) { return u32(static_cast<std::uint32_t>(word.value() ^ word.value() >> 32)); };
  const std::array<u64, 2> first = md5(key, "Dan Simon  "), second = md5(key, "Scott Field");
  const std::array<u32, 2> des{fold(first[0]), fold(first[1])};
  const FileEncryptionKey thrice{0, joined({bytesOf(des), bytesOf(des), bytesOf(des)})};
  start(context_.get(), EVP_des_ede3_ecb(), thrice.key, true);
  before_ = second[0].value();
  after_ = second[1].value();
}

void EfsCipher::DecryptSectors(std::uint64_t position, std::span<std::byte> bytes) {
  const std::size_t block = firstVector_.size();
  for (std::size_t done = 0; done < bytes.size(); done += unit) {
    const auto stored = load<Words>(bytes, done);
    Words words = stored;
    for (u64& word : words) word = word.value() ^ before_;
    auto* text = reinterpret_cast<unsigned char*>(words.data());
    int size = 0;
    if (!EVP_CipherUpdate(context_.get(), text, &size, text, unit) || size != unit) throw FileEncrypted();
    for (std::size_t i = 0; i < words.size(); ++i) {
      words[i] =
          words[i].value() ^ after_ ^ (i < block ? firstVector_[i] + position + done : stored[i - block].value());
    }
    store(bytes, done, words);
  }
}

}  // namespace ntfs
