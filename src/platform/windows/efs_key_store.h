// The private keys that open encrypted files. Windows has them in its certificate store; we take them as it exports
// them, in PKCS#12 files.
#pragma once

#include <filesystem>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <vector>

#include "common/error.h"

struct evp_pkey_st;

namespace Windows {

class EfsKeyStore {
 public:
  /// While it is empty it looks into the folder that SALVADEX_EFS_KEYS names, with SALVADEX_EFS_PASSWORD.
  static EfsKeyStore& instance();

  /// Takes the keys of those files in the folder that the password opens, in place of all it had. The password isn't
  /// kept.
  [[nodiscard]] Common::Error open(const std::filesystem::path& folder, const std::string& password = {});
  void close();

  /// What was encrypted for the certificate with this SHA-1, lowest byte first. Nothing without its key.
  std::optional<std::vector<std::byte>> decrypt(std::span<const std::byte> thumbprint, std::span<const std::byte> data);

 private:
  struct Key {
    std::vector<std::byte> thumbprint;
    std::shared_ptr<evp_pkey_st> secret;
  };
  static std::optional<Key> readKey(const std::filesystem::path& file, const std::string& password);
  void openChosenFolder();

  std::mutex mutex_;
  std::vector<Key> keys_;
};

}  // namespace Windows
