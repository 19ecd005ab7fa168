#include "fsdrivers/hfsplus/specialfile/special_file.h"

#include "fsdrivers/hfsplus/hfsplus_driver.h"

namespace hfsplus {

SpecialFile::SpecialFile(HFSPlusDriver& driver, std::uint32_t id, ForkData& forkData)
    : driver_(driver), id_(id), forkData_(forkData), fork_(driver.openFork(id, ForkType::data, forkData)) {}

}  // namespace hfsplus
