#include "boot/files/file_sector.h"

namespace kel {

Common::Error fileSector(std::uint64_t partitionBase, std::uint64_t dataAreaBase, ri_file& file, std::uint64_t position,
                         std::uint64_t& sector) {
  file.seek(position);
  FileSectorsRequest request;
  request.count = 1;
  file.control(request);
  if (!file.hasError()) sector = request.sector + (request.flag ? dataAreaBase : partitionBase);
  return file.error();
}

Common::Error fileSectorOnPartition(const partition_info& partition, ri_file& file, std::uint64_t position,
                                    std::uint64_t& sector) {
  const std::uint64_t start = partition.getStartSector();
  const std::uint64_t inSector = position % partition.getDisk()->getSectorSize();
  return fileSector(start, start + partition.getFirstDataSector(), file, position - inSector, sector);
}

}  // namespace kel
