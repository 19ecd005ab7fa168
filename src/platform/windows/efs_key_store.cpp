#include "platform/windows/efs_key_store.h"

#include <openssl/err.h>
#include <openssl/pkcs12.h>
#include <openssl/provider.h>
#include <openssl/rsa.h>

#include <algorithm>
#include <cstdlib>

#include "common/error_codes.h"

namespace Windows {

namespace {

template <class T, class Free>
std::unique_ptr<T, Free> owned(T* object, Free free) {
  return {object, free};
}

unsigned char* raw(std::vector<std::byte>& bytes) { return reinterpret_cast<unsigned char*>(bytes.data()); }

}  // namespace

EfsKeyStore& EfsKeyStore::instance() {
  static EfsKeyStore store;
  return store;
}

std::optional<EfsKeyStore::Key> EfsKeyStore::readKey(const std::filesystem::path& file, const std::string& password) {
  const auto input = owned(BIO_new_file(file.c_str(), "rb"), BIO_free);
  const auto bundle = owned(input ? d2i_PKCS12_bio(input.get(), nullptr) : nullptr, PKCS12_free);
  EVP_PKEY* secret = nullptr;
  X509* certificate = nullptr;
  if (!bundle || !PKCS12_parse(bundle.get(), password.c_str(), &secret, &certificate, nullptr)) return std::nullopt;
  const auto ownedCertificate = owned(certificate, X509_free);
  Key key{std::vector<std::byte>(SHA_DIGEST_LENGTH), {secret, EVP_PKEY_free}};
  if (!secret || !certificate || !X509_digest(certificate, EVP_sha1(), raw(key.thumbprint), nullptr))
    return std::nullopt;
  return key;
}

Common::Error EfsKeyStore::open(const std::filesystem::path& folder, const std::string& password) {
  // Older systems lock the certificate with RC2, which OpenSSL offers only on request.
  const auto oldCiphers = owned(OSSL_PROVIDER_try_load(nullptr, "legacy", 1), OSSL_PROVIDER_unload);
  std::vector<Key> keys;
  std::error_code error;
  for (std::filesystem::directory_iterator each(folder, error), end; !error && each != end; each.increment(error)) {
    std::error_code unknown;
    if (!each->is_regular_file(unknown)) continue;
    if (std::optional<Key> key = readKey(each->path(), password)) keys.push_back(std::move(*key));
  }
  ERR_clear_error();
  if (error) return Common::ErrorRecord::create(Common::ErrorCode::fileReadFailed).addErrno(error.value());
  const std::lock_guard lock(mutex_);
  keys_ = std::move(keys);
  return {};
}

void EfsKeyStore::openChosenFolder() {
  const char* folder = std::getenv("SALVADEX_EFS_KEYS");
  if (const std::lock_guard lock(mutex_); !folder || !keys_.empty()) return;
  const char* password = std::getenv("SALVADEX_EFS_PASSWORD");
  // A folder that can't be read holds no key, and the caller reports that.
  static_cast<void>(open(folder, password ? password : ""));
}

void EfsKeyStore::close() {
  const std::lock_guard lock(mutex_);
  keys_.clear();
}

std::optional<std::vector<std::byte>> EfsKeyStore::decrypt(std::span<const std::byte> thumbprint,
                                                           std::span<const std::byte> data) {
  openChosenFolder();
  const std::lock_guard lock(mutex_);
  const auto key =
      std::ranges::find_if(keys_, [&](const Key& each) { return std::ranges::equal(each.thumbprint, thumbprint); });
  if (key == keys_.end()) return std::nullopt;
  std::vector<std::byte> number(data.rbegin(), data.rend());
  std::vector<std::byte> plain(static_cast<std::size_t>(EVP_PKEY_get_size(key->secret.get())));
  std::size_t size = plain.size();
  const auto context = owned(EVP_PKEY_CTX_new(key->secret.get(), nullptr), EVP_PKEY_CTX_free);
  if (!context || EVP_PKEY_decrypt_init(context.get()) <= 0 ||
      EVP_PKEY_CTX_set_rsa_padding(context.get(), RSA_PKCS1_PADDING) <= 0 ||
      EVP_PKEY_decrypt(context.get(), raw(plain), &size, raw(number), number.size()) <= 0) {
    ERR_clear_error();
    return std::nullopt;
  }
  plain.resize(size);
  return plain;
}

}  // namespace Windows
