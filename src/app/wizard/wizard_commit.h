// The commit with the questions that only the user can answer.
#pragma once

#include <set>

#include "app/recovery/found_partition.h"
#include "operations/commit.h"

/// After one Cancel nothing more is asked.
class WizardCommit : public LuProcessor::CommitImpl {
 public:
  explicit WizardCommit(const std::vector<FoundPartition>& finds);

  ErrorAnswer onDiskIoError(std::uint32_t disk, std::uint32_t operation, std::uint64_t sector, std::uint32_t count,
                            const Common::Error& error) override;
  VolumeLockAnswer onVolumeLockFailed(std::uint32_t holderId, std::uint32_t flags, const std::vector<OpenFiles>& files,
                                      const Common::Error& error) override;
  DiskLockAnswer onDiskLockFailed(std::uint32_t disk, Common::WStringView owner, const Common::Error& error) override;

 private:
  std::set<std::uint64_t> writtenDisks_;
  bool hasGivenUp_ = false;
};
