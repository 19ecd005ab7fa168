// The volume's own structures, as the driver has opened them.
#pragma once

#include "fsdrivers/hfsplus/allocation/allocation_file.h"
#include "fsdrivers/hfsplus/btree/attributes_file.h"
#include "fsdrivers/hfsplus/btree/catalog_file.h"
#include "fsdrivers/hfsplus/btree/extents_overflow_file.h"
#include "fsdrivers/hfsplus/journal/journal.h"
#include "fsdrivers/hfsplus/volume_header.h"

namespace hfsplus {

/// Throws FileCorrupt for what isn't there.
template <class T>
T& CheckNotNull(std::optional<T>& part) {
  // The getters below all go through here, so one that is called before its part is opened, or on
  // a volume without that part, throws instead of reading an empty optional.
  if (!part) throw FileCorrupt();
  return *part;
}

class HFSPlusMetadata {
 public:
  enum class Part { volumeHeaders, journal, allocationFile, extentsOverflowFile, catalogFile, attributesFile };

  bool Has(Part part) const {
    switch (part) {
      case Part::volumeHeaders:
        // Needs both headers. A volume can be mounted without the alternate one, and then this is
        // false although GetVolumeHeader() works.
        return primary_ && alternate_;
      case Part::journal:
        return journal_.has_value();
      case Part::allocationFile:
        return allocation_.has_value();
      case Part::extentsOverflowFile:
        return overflow_.has_value();
      case Part::catalogFile:
        return catalog_.has_value();
      case Part::attributesFile:
        return attributes_.has_value();
    }
    // Reached only by a value outside the enumeration.
    return false;
  }

  /// What waits in the journal. Empty without one.
  const HFSPlusReplayItemsMap& GetReplayItemsMap() const {
    // It is static because a reference is returned, which must stay valid after the call.
    static const HFSPlusReplayItemsMap none;
    return journal_ ? journal_->replayItems() : none;
  }
  HFSPlusVolumeHeader& GetVolumeHeader() { return CheckNotNull(primary_); }
  HFSPlusVolumeHeader& GetAlternateVolumeHeader() { return CheckNotNull(alternate_); }
  AllocationFile& GetAllocationFile() { return CheckNotNull(allocation_); }
  ExtentsOverflowFile& GetExtentsOverflowFile() { return CheckNotNull(overflow_); }
  CatalogFile& GetCatalogFile() { return CheckNotNull(catalog_); }
  // The driver leaves this part empty if the header gives the attributes file a size of 0, so ask
  // Has() first.
  AttributesFile& GetAttributesFile() { return CheckNotNull(attributes_); }

 protected:
  // Members are destroyed in reverse order, so the trees and the allocation file go before the
  // headers, and the journal goes last.
  std::optional<HFSPlusJournal> journal_;
  std::optional<HFSPlusVolumeHeader> primary_, alternate_;
  std::optional<ExtentsOverflowFile> overflow_;
  std::optional<AllocationFile> allocation_;
  std::optional<CatalogFile> catalog_;
  std::optional<AttributesFile> attributes_;
};

}  // namespace hfsplus
