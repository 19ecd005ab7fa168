/*
 * Turns the two layouts of a MountedDevices value into structs and back by copying their bytes
 * whole. Little-endian buffer types and the size asserts in the header make each struct the exact
 * image of what the hive holds, so the size is the first test of a record's kind: 12 bytes or 24.
 * The parse functions start from bytes already read, the read and write functions from a value of
 * the hive.
 */
#include "boot/windows/mounted_device_records.h"

#include "boot/windows/offline_registry.h"
#include "common/byte_view.h"

namespace kel {
namespace {

using SignatureRecord = reg_mounted_nt_signature_device_struct;
using GuidRecord = reg_mounted_guid_device_struct;

template <class Record>
RecordBytes toBytes(const Record& record) {
  RecordBytes bytes(sizeof record);
  std::memcpy(bytes.data(), &record, sizeof record);
  return bytes;
}

template <class Record>
std::optional<Record> fromBytes(const RecordBytes& bytes) {
  if (bytes.size() != sizeof(Record)) return std::nullopt;
  return Common::ByteView(bytes.data(), bytes.size()).at<Record>(0);
}

template <class Record>
bool readRecord(Fdisk::RegValue& value, Record& record) {
  const Fdisk::NamedVars::Var data = value.get();
  // The tag is asked before the bytes, so a value of another type gives false and leaves the
  // caller's record as it was.
  const auto read = data.name() == "BNR" ? fromBytes<Record>(data.get<RecordBytes>()) : std::nullopt;
  if (read) record = *read;
  return read.has_value();
}

}  // namespace

RecordBytes makeNtSignatureRecord(std::uint32_t signature, std::uint64_t offset) {
  SignatureRecord record{};
  record.signature = signature;
  record.offset = offset;
  return toBytes(record);
}

RecordBytes makeDmioRecord(const Common::Guid& guid) { return toBytes(GuidRecord{.guid = guid}); }

std::optional<SignatureRecord> parseNtSignatureRecord(const RecordBytes& data) {
  return fromBytes<SignatureRecord>(data);
}

std::optional<Common::Guid> parseDmioRecord(const RecordBytes& data) {
  const auto record = fromBytes<GuidRecord>(data);
  // Some other value may be 24 bytes long too, so the prefix decides. readGuidRecord leaves that
  // test to its caller.
  return record && record->prefix == GuidRecord::dmioPrefix ? std::optional(record->guid) : std::nullopt;
}

bool readNtSignatureRecord(Fdisk::RegValue& value, SignatureRecord& record) { return readRecord(value, record); }
bool readGuidRecord(Fdisk::RegValue& value, GuidRecord& record) { return readRecord(value, record); }

void writeNtSignatureRecord(Fdisk::RegValue& value, const SignatureRecord& record) {
  setValue(value, {"BNR", toBytes(record)});
}
void writeGuidRecord(Fdisk::RegValue& value, const GuidRecord& record) { setValue(value, {"BNR", toBytes(record)}); }

}  // namespace kel
