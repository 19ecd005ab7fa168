// A FAT volume that is to be written, empty or as a copy: its parameters, and all that lies in front of its clusters.
#include <algorithm>

#include "resizer/fat/fat_processor.h"
#include "resizer/fat/geometry_choice.h"

namespace resizer {

using namespace Fat;

namespace {

// Of FAT32's reserved sectors. The first three have copies from the backup on.
constexpr std::uint32_t informationSector = 1, secondCodeSector = 2, backupSector = 6, bootSectors = 3;

/// The shift of the destination's clusters that lets the most of the source's stay where they are.
std::uint32_t ChooseDataShift(const FATSourceProcessor& source, const Fat::Geometry& geometry, std::uint64_t start,
                              std::uint32_t preferred, std::uint32_t maximum) {
  const std::uint32_t size = geometry.clusterSectors, block = size / source.blocksPerCluster();
  const std::uint64_t dataStart = start + geometry.dataStart();
  std::uint32_t best = preferred;
  std::uint64_t bestScore = 0;
  for (const std::uint32_t alignment : source.GetDataAlignments(block)) {
    // Starts with the least shift that gives the data area the wanted remainder, then goes on by
    // whole blocks. With blocks of 8, a wanted remainder of 3 and a present one of 5, that is (3 +
    // 8 - 5) % 8 = 6.
    for (auto shift = static_cast<std::uint32_t>((alignment + block - dataStart % block) % block); shift <= maximum;
         shift += block) {
      std::uint64_t score = 0;
      for (std::uint64_t position = 0; position < geometry.clusterCount; ++position) {
        // Asks once for each cluster of the new volume, so the cost is the cluster count times the
        // number of shifts tried.
        score += (source.GetSectorState(dataStart + shift + position * size, size) & SectorState::staysInPlace) != 0;
      }
      // Among equals the first one tried wins, and where nothing would stay in place, the
      // preferred shift does.
      if (score <= bestScore) continue;
      best = shift;
      bestScore = score;
    }
  }
  return best;
}

}  // namespace

// Planning.

void FATProcessor::CalculateParameters(const DestinationOptions& options, const FSProcessor* from) {
  // The steps go from what is given to what depends on it: identity, the source's needs, label,
  // geometry, and then free and bad clusters. Each reads members that earlier ones have set, so
  // they can't change places freely.
  if (!Fat::Geometry::isSectorSize(sectorSize_)) throw FormatImpossible();
  // A source is cut up for its destination, and takes its label.
  auto* source = dynamic_cast<FATSourceProcessor*>(const_cast<FSProcessor*>(from));
  // Without a source this is a plain format. A source that isn't FAT leaves the cast null and is
  // refused.
  if (from && !source) throw ResizeImpossible();
  takeIdentity(options, source);
  std::fill(volumeId_.begin() + SerialNumberLength(type_), volumeId_.end(), 0);
  const GenericPartitionInfo theirRecord = source ? takeOver(*source) : GenericPartitionInfo();
  // Comes after takeOver, which brings the source's label, so that one from the options replaces
  // it.
  if (options.labelPresent) takeLabel(encodeLabel(options.label.data()));
  // The source adds the label entry when it converts its root directory, so it has to know the new
  // label.
  if (source) source->GetFATProcessor().volumeLabel_ = volumeLabel_;
  if (volumeLabel_ != noLabel && rootEntriesInUse_ > DirectoryEntry::mostInDirectory) throw ResizeImpossible();
  if (options.checkAtNextStart) processorFlags_ |= NeedsCheck;
  hiddenSectors_ = static_cast<std::uint32_t>(start_) - options.hiddenSectorBase;
  keepsPlacement_ = options.keepPlacement;

  const Fat::Geometry* theirs = source ? &source->GetFATProcessor().geometry_ : nullptr;
  GeometryChoice choice({isFat32(), sectorSize_, partitionSize_, clusterNeeds_, rootSectorsInUse(), theirs,
                         theirRecord.processorValues[1], theirRecord.sectorsPerBlock},
                        options);
  // Taken a first time because the source and the lambda below need a cluster size and a data
  // start to work with. Aligning may change the choice, hence the second time.
  takeGeometry(choice.geometry());
  if (source) source->SetDestination(*this);
  // Data can stay where it is only if both volumes lie on one drive. The source then has to invert
  // its FAT before it can tell what stays.
  if (source && isOn(source->drive())) {
    source->InvertFAT();
    choice.AlignDataArea([&](std::uint32_t preferred, std::uint32_t maximum) {
      return ChooseDataShift(*source, geometry_, start_, preferred, maximum);
    });
    // The reserved sectors, the tables and a fixed root directory can't step around a bad cluster
    // as files can.
    if (source->GetSectorState(start_, choice.geometry().dataStart()) & SectorState::bad) throw BadBlocks();
  } else {
    choice.AlignDataArea(nullptr);
  }
  takeGeometry(choice.geometry());
  freeBlocks_ = blockCount_ - choice.GetUsedClusters();
  minimumSize_ = sectorOfPosition(choice.GetUsedClusters());
  if (theirRecord.processorValues[1] != 0 && source->isOn(drive_)) keepOffBadClusters(*source);
}

// Each cluster of the new volume that covers a bad one of the source is taken from the free ones,
// so freeBlocks_ has to be set by now. Two bad clusters under a single larger one count once.
void FATProcessor::keepOffBadClusters(const FATSourceProcessor& source) {
  for (std::uint64_t position = 0; position < blockCount_; ++position) {
    if (!(source.GetSectorState(start_ + sectorOfPosition(position), sectorsPerBlock_) & SectorState::bad)) continue;
    if (freeBlocks_ == 0) throw BadBlocks();
    --freeBlocks_;
    ++badBlocks_;
  }
}

// Collects what the choice of the geometry needs, and the boot code that PrepareBootArea asks a
// template for. Blocks are measured in sectors on both sides, so the sector sizes must agree.
GenericPartitionInfo FATProcessor::takeOver(FATSourceProcessor& source) {
  GenericPartitionInfo info;
  source.GetPartitionInfo(info);
  if (info.sectorSize != sectorSize_) throw SectorSizeMismatch();
  takeMeasurement(info);
  // Both tables will say the same, but nobody knows whether the right one was copied.
  if (info.processorFlags & (NeedsCheck | TablesDiffer)) processorFlags_ |= NeedsCheck;
  const FATProcessor& first = source.GetFATProcessor();
  clusterNeeds_ = source.clusterNeeds();
  rootEntriesInUse_ = first.rootEntriesInUse_;
  volumeLabel_ = first.volumeLabel_;
  bootCode_ = first.bootCode_;
  return info;
}

// Writing.

void FATProcessor::Format() {
  PrepareBootArea(nullptr);
  Bitmap used(blockCount_);
  // On FAT32 the root directory takes the first cluster, so the range has a length of one; on the
  // others it is empty.
  used.SetRange(0, isFat32(), true);
  chains_.reset(std::move(used));
  appendLabel(root_, volumeLabel_);
  directoryCount_ = 1;

  startProgress(sectorOfPosition(chains_.size()));
  if (isFat32()) {
    // Has to be set before WriteSystemArea, which puts it into the boot sector. A root directory
    // outside the clusters is written there as well.
    geometry_.rootCluster = geometry_.firstCluster;
    chains_.setNext(0, Chains::end);
    writeRoot(sectorOfPosition(0), sectorsPerBlock_);
  }
  WriteSystemArea();
  CheckCopiedSectors();
}

void FATProcessor::writeRoot(std::uint64_t sector, std::uint32_t count) {
  const std::size_t size = std::size_t{count} * sectorSize_;
  Fdisk::AlignedBuffer buffer(size);
  storeEntries(root_, buffer.bytes().first(size));
  WriteSectors(sector, count, buffer.data());
}

/// While the source is still whole.
void FATProcessor::PrepareBootArea(const FATProcessor* source) {
  // Gathers the reserved sectors in memory; WriteSystemArea completes them and puts them on the
  // disk.
  bootArea_.emplace(std::size_t{geometry_.reservedSectors} * sectorSize_);
  std::ranges::fill(bootArea_->bytes(), std::byte{0});
  BootSector theirs = source ? source->readStructure<BootSector>(0) : BootSector{};
  BootSector boot = GetBootTemplate(bootCode_, isFat32());
  // Where the description is shorter, the code begins in the place of its rest.
  if (source && source->type_ == type_ && theirs.description().hasState()) {
    // Takes the source's boot code together with the sectors behind it. The smaller count suits
    // both: from 32 sectors to 36, the last four stay zero; from 36 to 32, four are left out.
    source->ReadSectors(0, std::min(geometry_.reservedSectors, source->geometry_.reservedSectors), bootArea_->data());
    boot = theirs;
  } else if (isFat32()) {
    BootSector empty{};  // our code needs no second sector
    empty.signature = boot.signature;
    putInBootArea(secondCodeSector, empty);
    putInBootArea(backupSector + secondCodeSector, empty);
  }

  // With kept placement the source's numbers go over unchanged. Otherwise GetGeometry gives the
  // sectors of a track in its lower 16 bits and the heads above them.
  const BootSector* placed = source && keepsPlacement_ ? &theirs : nullptr;
  boot.trackSectors = placed ? placed->trackSectors.value() : static_cast<std::uint16_t>(GetGeometry());
  boot.heads = placed ? placed->heads.value() : static_cast<std::uint16_t>(GetGeometry() >> 16);
  boot.hiddenSectors = placed ? placed->hiddenSectors.value() : hiddenSectors_;
  boot_ = boot;
}

template <class Sector>
void FATProcessor::putInBootArea(std::uint32_t sector, const Sector& contents) {
  // Spares the callers the question whether there are enough reserved sectors for FAT32's copies.
  if (sector >= geometry_.reservedSectors) return;
  // Where a sector is larger than the structure, what was copied from the source behind it
  // remains.
  std::memcpy(bootArea_->data() + std::size_t{sector} * sectorSize_, &contents, sizeof contents);
}

// Sets the fields that describe the volume and leaves the rest, so that the code around them
// survives, be it the source's or the template's.
void FATProcessor::describeVolume(BootSector& boot) const {
  constexpr std::uint8_t fixedDisk = 0xF8, firstDrive = 0x80;
  const auto narrow = [](std::uint64_t value) { return static_cast<std::uint16_t>(value); };
  boot.sectorSize = narrow(sectorSize_);
  boot.clusterSectors = static_cast<std::uint8_t>(sectorsPerBlock_);
  boot.reservedSectors = narrow(geometry_.reservedSectors);
  boot.tableCount = static_cast<std::uint8_t>(geometry_.tableCount);
  // 32 sectors of 512 bytes give 512 entries of 32 bytes.
  boot.rootEntries = narrow(geometry_.rootSectors * sectorSize_ / sizeof(DirectoryEntry));
  // A 0 sends readers to the 32-bit count, which is filled in below in either case.
  boot.shortSectorCount = narrow(isFat32() || fileSystemSize_ > 0xFFFF ? 0 : fileSystemSize_);
  boot.media = fixedDisk;
  boot.shortTableSectors = narrow(isFat32() ? 0 : geometry_.tableSectors);
  boot.sectorCount = geometry_.sectorCount;
  if (isFat32()) {
    boot.fat32.tableSectors = geometry_.tableSectors;
    boot.fat32.flags = boot.fat32.version = u16(0);
    boot.fat32.rootCluster = geometry_.rootCluster;
    boot.fat32.informationSector = narrow(geometry_.reservedSectors > informationSector ? informationSector : 0);
    // The backup takes three sectors from 6 on, so 9 must be reserved. With 8, the field says that
    // there is none.
    boot.fat32.backupSector = narrow(geometry_.reservedSectors >= backupSector + bootSectors ? backupSector : 0);
  }

  BootSector::Description& description = boot.description();
  description.drive = firstDrive;
  description.state = processorFlags_ & NeedsCheck ? description.checkIsDue : 0;
  std::memcpy(&description.volumeId, volumeId_.data(), sizeof description.volumeId);
  if (description.extended == description.endsWithId) return;  // code follows
  description.extended = description.isWhole;
  description.label = labelOfBootSector();
  // Three letters, two digits and three spaces make up the eight characters of the field.
  std::ranges::copy("FAT" + std::to_string(geometry_.entryWidth) + "   ", description.type.begin());
}

/// The boot sector last: until then nobody takes it for this volume.
void FATProcessor::WriteSystemArea() {
  UpdateMinimumSize();
  // Goes first because sectors 0 and 6 receive copies of the result, and the test for
  // bootRecordCopies_ reads a field that is set here.
  describeVolume(boot_);
  putInBootArea(0, boot_);
  if (isFat32()) {
    InformationSector information{};
    information.leadSignature = information.lead;
    information.middleSignature = information.middle;
    information.freeClusters = static_cast<std::uint32_t>(freeBlocks_);
    information.signature = boot_.signature;
    putInBootArea(informationSector, information);
    putInBootArea(backupSector, boot_);
    putInBootArea(backupSector + informationSector, information);
    if (boot_.fat32.backupSector.value()) bootRecordCopies_[0] = start_ + backupSector;
  }
  for (std::uint32_t copy = 0; copy < geometry_.tableCount; ++copy) chains_.WriteFAT(*this, geometry_, copy);
  if (!isFat32()) writeRoot(geometry_.rootStart(), geometry_.rootSectors);
  // Stands between the tables and the boot area so that their order holds on the disk too.
  syncContents();
  WriteSectors(0, geometry_.reservedSectors, bootArea_->data());
}

}  // namespace resizer
