#include "fsdrivers/ntfs/attributes/efs_data.h"

#include "fsdrivers/ntfs/records/base_file_record.h"
#include "platform/windows/efs_key_store.h"

namespace ntfs {

namespace {

/// Each list of fields is a count, and as many KeyField.
struct EfsHeader {
  u32 size;
  std::array<std::byte, 60> unused;
  u32 ownersPlace, recoveryAgentsPlace;
};
static_assert(sizeof(EfsHeader) == 72);

// Places count from the start of the structure that names them.
struct KeyField {
  u32 size, credentialPlace;
  u32 keySize, keyPlace;
};

struct Credential {
  static constexpr std::uint32_t certificate = 3;

  u32 size, ownerPlace, type;
  u32 thumbprintHeaderSize, thumbprintHeaderPlace;
};

struct ThumbprintHeader {
  u32 place, size;
};

/// What a field's key decrypts to. The key follows.
struct KeyHeader {
  u32 size, entropy, algorithm, unused;
};

void wipe(Bytes& secret) {
  if (!secret.empty()) explicit_bzero(secret.data(), secret.size());
}

std::optional<Bytes> DecryptWithCertificate(ByteSpan field) {
  const auto header = load<KeyField>(field);
  const auto credential = load<Credential>(field, header.credentialPlace.value());
  if (credential.type.value() != Credential::certificate) return std::nullopt;
  const std::uint64_t place = std::uint64_t{header.credentialPlace.value()} + credential.thumbprintHeaderPlace.value();
  const auto thumbprint = load<ThumbprintHeader>(field, place);
  return Windows::EfsKeyStore::instance().decrypt(
      partOf(field, place + thumbprint.place.value(), thumbprint.size.value()),
      partOf(field, header.keyPlace.value(), header.keySize.value()));
}

}  // namespace

FileEncryptionKey::~FileEncryptionKey() { wipe(key); }

EFSData EFSData::Create(BaseFileRecord& record) {
  return EFSData(record.GetAttribute(AttributeType::LoggedUtilityStream, efsStreamName)->ReadAll(largestSize));
}

std::optional<FileEncryptionKey> EFSData::TryKeyFields(std::uint32_t listPlace) const {
  if (listPlace == 0) return std::nullopt;
  std::uint64_t place = std::uint64_t{listPlace} + sizeof(u32);
  for (std::uint32_t left = load<u32>(value_, listPlace).value(); left > 0; --left) {
    const ByteSpan field = partOf(value_, place, load<KeyField>(value_, place).size.value());
    if (std::optional<Bytes> plain = DecryptWithCertificate(field)) {
      FileEncryptionKey whole{0, std::move(*plain)};  // so that it is wiped, however this ends
      const auto header = load<KeyHeader>(whole.key);
      return FileEncryptionKey{header.algorithm.value(),
                               joined({partOf(whole.key, sizeof header, header.size.value())})};
    }
    place += field.size();
  }
  return std::nullopt;
}

FileEncryptionKey EFSData::GetFileEncryptionKey() const {
  const auto header = load<EfsHeader>(value_);
  const std::uint32_t owners = header.ownersPlace.value(), agents = header.recoveryAgentsPlace.value();
  if (header.size.value() != value_.size() || (owners == 0 && agents == 0) ||
      std::max(owners, agents) >= value_.size()) {
    throw FileCorrupt();
  }
  for (const std::uint32_t list : {owners, agents}) {
    if (const std::optional<FileEncryptionKey> key = TryKeyFields(list)) return *key;
  }
  throw FileError<Common::ErrorCode::fileAccessDenied>();
}

}  // namespace ntfs
