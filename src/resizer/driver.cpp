#include "resizer/driver.h"

#include "resizer/framework/entry.h"
#include "resizer/recognition.h"

namespace resizer {

static std::unique_ptr<FSProcessor> createPlanned(const GenericPartitionInfo& destination,
                                                  const DestinationOptions& options, const FSProcessor* source) {
  if (!destination.drive) throw internalError("destination drive not specified");
  if (options.type != FSType::none && (options.type >= FSType::count || !(allTypes >> options.type & 1))) {
    throw UnsupportedFS();
  }
  auto processor = CreateProcessor(options.type);
  processor->SetPlacement(destination);
  processor->CalculateParameters(options, source);
  return processor;
}

/// Known from its record alone.
static std::unique_ptr<FSProcessor> createSource(const GenericPartitionInfo& source,
                                                 const DestinationOptions& options) {
  if (!source.drive) throw internalError("source drive not specified");
  if (options.type != FSType::none && source.error.failed()) throw ResizeImpossible();
  auto processor = CreateProcessor(options.type == FSType::none ? options.type : source.type);
  processor->SetPlacement(source);
  processor->SetPartitionInfo(source);
  return processor;
}

Common::Error CalculateDestination(GenericPartitionInfo& destination, const DestinationOptions& options) {
  return runEntry([&] { createPlanned(destination, options, nullptr)->GetPartitionInfo(destination); });
}

Common::Error CalculateCopy(GenericPartitionInfo& destination, const GenericPartitionInfo& source,
                            const DestinationOptions& options) {
  return runEntry([&] {
    const auto from = createSource(source, options);
    createPlanned(destination, options, from.get())->GetPartitionInfo(destination);
  });
}

Common::Error FormatDestination(GenericPartitionInfo& destination, const DestinationOptions& options) {
  return runEntry([&] {
    const auto processor = createPlanned(destination, options, nullptr);
    processor->Format();
    processor->GetPartitionInfo(destination);
  });
}

Common::Error CopyPartition(GenericPartitionInfo& destination, const GenericPartitionInfo& source,
                            const DestinationOptions& options, bool& changed) {
  changed = false;
  return runEntry([&] {
    const auto from = createSource(source, options);
    GenericPartitionInfo place = destination;
    place.cancelFlag = source.cancelFlag;
    const auto to = createPlanned(place, options, from.get());
    try {
      to->Resize(*from);
    } catch (const Common::Error&) {
      changed = to->writtenSectors() != 0;
      throw;
    }
    to->GetPartitionInfo(destination);
  });
}

Common::Error SetPartitionLabel(GenericPartitionInfo& partition, const DestinationOptions& options, bool& changed) {
  changed = false;
  return runEntry([&] {
    if (!partition.drive) throw internalError("source drive not specified");
    GenericPartitionInfo found;
    const auto processor = RecogniseFileSystem(partition, found);
    try {
      processor->SetVolumeLabel(options);
    } catch (const Common::Error&) {
      changed = processor->writtenSectors() != 0;
      throw;
    }
    processor->GetPartitionInfo(found);
    partition.label = found.label;
  });
}

}  // namespace resizer
