/*
 * Builds the errors of the views and of detection as records of a code, a text and the place in
 * the code that they come from. Most functions here fix the code and put the numbers or names at
 * hand into an English text. The last one leaves both the code and the pattern to its caller and
 * goes through wide text, while the others hand over narrow text.
 */
#include "boot/views/errors.h"

#include "fdisk/format_message.h"

namespace kel {

using Common::ErrorRecord;

Common::Error unsupportedError(Common::Site site) {
  return ErrorRecord::createNarrow(DetectionError::unsupported, "Unsupported", site);
}

Common::Error invalidBootSectorError(Common::Site site) {
  return ErrorRecord::createNarrow(DetectionError::invalidBootSector, "Invalid bootsector", site);
}

Common::Error noBiosNumberError(Common::Site site) {
  return ErrorRecord::createNarrow(DetectionError::missing, "Disk doesn't have BIOS number", site);
}

Common::Error diskIoError(IoOp operation, std::uint32_t disk, bool isLocal, std::uint32_t partition,
                          std::uint64_t sector, Common::Site site) {
  // Every operation but Read is called a write. A failed read can give "Read error: disk 1
  // (local), partition 2, sector 63".
  const std::string text = std::string(operation == IoOp::Read ? "Read" : "Write") + " error: disk " +
                           std::to_string(disk) + (isLocal ? " (local)" : " (archive)") + ", partition " +
                           std::to_string(partition) + ", sector " + std::to_string(sector);
  return ErrorRecord::createNarrow(DetectionError::diskIo, text, site);
}

Common::Error smartLockError(std::uint32_t disk, Common::Site site) {
  const std::string number = std::to_string(disk);
  return ErrorRecord::createNarrow(DetectionError::smartLock, "Smart lock disk " + number + " error", site);
}

Common::Error noDiskObjectError(std::uint32_t disk, Common::Site site) {
  const std::string number = std::to_string(disk);
  return ErrorRecord::createNarrow(DetectionError::noDiskObject, "Disk " + number + " is not contain disk object",
                                   site);
}

Common::Error unresolvedStrIdError(const Common::WString& strId, Common::Site site) {
  const std::string narrow = Common::narrowDup(strId.c_str());
  return ErrorRecord::createNarrow(DetectionError::unresolvedStrId, "Unable to resolve strid: " + narrow, site);
}

Common::Error makeFormattedError(std::uint32_t code, const Common::WString& pattern, const std::string& text,
                                 Common::Site site) {
  Fdisk::FormatMessage message(pattern.c_str());
  // It is all one statement so that the temporaries last until createWide returns, and the pointer
  // from c_str() stays valid for it.
  return ErrorRecord::createWide(code, message.arg(Common::wideDup(text.c_str())).text().c_str(), site);
}

}  // namespace kel
