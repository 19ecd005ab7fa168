// The driver for NTFS.
//
//   ntfs_directory, ntfs_iterator, ntfs_file   what the framework sees; file_object is what the first and last share
//   indexes/      B-trees: the names of a directory, security descriptors, object ids, reparse points
//   attributes/   the bytes of one value, wherever and however it is stored
//   records/      which attributes a file has, and the records of the MFT that say so
//   wof/          files that Windows keeps packed in a stream of their own
//   backup/       a file as a sequence of records, and back
#pragma once

#include "fsdrivers/ntfs/indexes/index_file.h"
#include "fsdrivers/ntfs/indexes/secure_file.h"
#include "fsdrivers/ntfs/indexes/unwritten_blocks.h"
#include "fsdrivers/ntfs/records/mft.h"
#include "fsdrivers/ntfs/volume_tables.h"
#include "resizer/ntfs/geometry.h"

namespace ntfs {

class NTFSFile;

class NTFSDriver final : public FileSystemDriverWindows {
 public:
  static DriverPtr Probe(const VolumeSource& source, Common::Error& why) { return TryMount<NTFSDriver>(source, why); }
  explicit NTFSDriver(const VolumeSource& source);

  const char* GetFileSystemName() const override { return "NTFS"; }
  VolumeSizes GetSizes() override;
  Common::WString GetLabel() override;
  DirectoryPtr OpenDirectoryById(std::uint64_t id) override;
  int CompareIdentifiers(const the_identifier& first, const the_identifier& second) const override;
  void FoldName(Common::WString& name) const override;
  void Control(ControlRequest& request) override;
  bool SupportsBackup() const override { return true; }
  bool SupportsRestore() const override { return true; }

  // ---- The volume

  const disk::Geometry& geometry() const { return geometry_; }
  const UpcaseTable& upcase() const { return *upcase_; }
  const AttrDefTable& attributeDefinitions() const { return *attributeDefinitions_; }
  /// From version 3.0 on a volume has $Secure and $Extend.
  bool HasSystemIndexes() const { return majorVersion_ >= 3; }
  /// Zeros when it has none.
  const ObjectId& volumeObjectId() const { return volumeObjectId_; }
  /// Null on an older volume.
  SecureFile* GetSecureFile();
  IndexFile& objectIds();
  IndexFile& reparsePoints();

  // ---- Files

  Mft& mft() { return mft_; }
  FileRecordCache& records() { return records_; }
  /// Throws FileCorrupt unless the record holds the very file that the reference means.
  FileRecordRef GetFileRecord(disk::FileReference reference);
  /// A FileRecordRef does that by itself.
  void ReleaseFileRecord(std::unique_ptr<BaseFileRecord> record) { records_.Release(std::move(record)); }
  /// In an image that holds only some of the files: whether it lacks this one.
  bool IsMftRecordFree(std::uint64_t number) const;
  bool areSystemFilesProtected() const { return areSystemFilesProtected_; }
  /// One object for each directory, whoever asks.
  std::shared_ptr<Index> OpenNameIndex(const FileRecordRef& directory);
  /// Another system, or we, may have left changes half done.
  bool wasFoundMarked() const { return wasFoundMarked_; }
  UnwrittenBlocks& unwrittenBlocks() { return unwrittenBlocks_; }
  /// Takes a file that has lost its last name. While it is open it stays.
  void DeleteFile(FileRecordRef record);
  void DeleteClosedFiles();

  std::shared_ptr<NTFSFile> FindOpenObject(disk::FileReference reference) const;
  void RegisterOpenFile(const std::shared_ptr<NTFSFile>& file);
  void UnregisterOpenFile(const NTFSFile& file);

  // ---- Clusters. Positions are bytes from the volume's start.

  /// As many as there are.
  RunList AllocateClusters(std::uint64_t count, std::optional<std::uint64_t> near, bool unbroken = false);
  /// The cache holds the volume's own structures in pieces of so many bytes, never more than a cluster.
  std::uint32_t cacheUnit() const;
  void ReadMetadata(std::uint64_t position, std::span<std::byte> buffer);
  /// The zeros follow the data.
  void WriteMetadata(std::uint64_t position, ByteSpan data, std::uint64_t zeros, WritePhase phase);
  /// The mirror follows the MFT when the mark for a check is set, and else goes ahead of it: the two differ only while
  /// the MFT is marked. Then no other phase lies between them: ntfs-3g refuses a volume whose write-back ended there.
  WritePhase mirrorPhase() const { return isMarking_ ? WritePhase::names : WritePhase::copies; }

 private:
  /// A copy of a failing disk has zeros for what couldn't be read. Were that a sector of the bitmap, all files there
  /// would seem to be free space. So nothing is taken from a sector that has no cluster in use, before the MFT has been
  /// asked (cluster_allocator.cpp).
  class ClusterAllocator final : public Bitmap {
   public:
    explicit ClusterAllocator(NTFSDriver& driver);
    void Free(std::uint64_t first, std::uint64_t count) override;
    /// Asks the MFT, which may be long. False if that was done before.
    bool OpenEmptySectors();

   private:
    bool IsExcluded(std::uint64_t bit) const override;
    std::uint64_t EndOfExcluded(std::uint64_t bit) const override;
    bool IsSectorEmpty(std::uint64_t sector) const;
    void noteFilesOf(std::uint64_t firstRecord, std::uint64_t count);

    NTFSDriver& driver_;
    const std::uint64_t bootClusters_;
    std::vector<bool> hasFiles_;  // for each sector, once the MFT has been asked
    static constexpr std::uint64_t noSector = ~std::uint64_t{0};
    mutable std::uint64_t lastSector_ = noSector;  // that was looked at
    mutable bool isLastEmpty_ = false;
  };

  using OpenFileMap = std::map<std::uint64_t, std::weak_ptr<NTFSFile>>;

  void CheckWritable() override;
  bool SetCheckMark(bool marked) override;
  void FlushMetadata() override;
  void WriteBack(std::uint64_t first, std::span<const std::byte> sectors) override;
  void FreeNow(std::uint64_t first, std::uint64_t count) override;

  std::uint64_t readBootSector(const VolumeSource& source);
  void readVolumeFile();
  bool isHibernated();
  void ResetLogFileOnce();
  BlockRef GetMetadata(std::uint64_t position, std::size_t count);

  disk::Geometry geometry_{};
  std::uint64_t sectorCount_ = 0;
  std::uint8_t majorVersion_ = 0;
  ObjectId volumeObjectId_{};
  const std::uint8_t* const recordFilter_;
  const std::uint64_t recordFilterBits_;

  FileRecordCache records_{*this};  // before all that hold records
  Mft mft_{*this};
  std::optional<AttrDefTable> attributeDefinitions_;
  std::optional<UpcaseTable> upcase_;
  std::optional<ClusterAllocator> clusters_;
  // Opened when they are first needed: damage there is no reason not to read the volume.
  std::optional<SecureFile> secureFile_;
  std::optional<IndexFile> objectIds_, reparsePoints_;
  UnwrittenBlocks unwrittenBlocks_{*this};
  std::set<std::uint64_t> unitsWithBadSectors_;
  OpenFileMap openFiles_;
  std::vector<FileRecordRef> nameless_;  // deleted, but still open

  bool areSystemFilesProtected_ = true;
  bool wasFoundMarked_ = false;
  bool isLogReset_ = false;
  bool isMarking_ = false;
  bool isTakingMarkOff_ = false;  // until the next change
  bool isMarkHeldBack_ = false;   // it is ours, and stayed for a nameless file
};

}  // namespace ntfs
