// A value that EFS has encrypted. It can be read with a key, copied without one, and never written.
#pragma once

#include "fsdrivers/ntfs/attributes/efs_cipher.h"
#include "fsdrivers/ntfs/attributes/nonres_attribute.h"

namespace ntfs {

class EncryptedAttribute final : public NonresAttribute {
 public:
  using NonresAttribute::NonresAttribute;

  SectorRun MapPosition(std::uint64_t) const override { throw FileNotSupported(); }
  std::vector<FileRange> GetAllocatedRanges(std::uint64_t offset, std::uint64_t length) const override;
  std::size_t Read(std::uint64_t offset, std::span<std::byte> buffer) override;
  std::size_t ReadRaw(std::uint64_t offset, std::span<std::byte> buffer) override;
  std::size_t Write(std::uint64_t, ByteSpan) override { throw FileNotSupported(); }

 private:
  std::optional<EfsCipher> cipher_;
};

}  // namespace ntfs
