// Whom the engine and the disk model tell what they do, and ask when something is in the way.
#pragma once

#include <cstdint>
#include <vector>

#include "common/error.h"
#include "engine/model/notify.h"
#include "engine/model/vol_handler.h"
#include "processor/reboot_handler.h"

namespace LuProcessor {

/// The answers given here are those of somebody who says nothing: they give up, and change nothing. Disks and holders
/// are the engine's numbers of them. The functions are called by the engine's thread, which waits, or through the
/// handler's Processor::Serializer if it has one.
class CallbackHandler : public Processor::DefineInterface<0x20A00464, Processor::RebootHandler> {
 public:
  // Questions.

  /// How the user may go on when a volume can't be locked: 0 not at all, 1 by the answer of query1, 2 and 3 without the
  /// lock, 4 by the answer of query1, though the changes stay incomplete.
  virtual std::uint32_t query0() { return 0; }
  virtual std::uint32_t query1() { return lockFails; }
  /// Some sectors can't be read or written. The operation is one of IoOp.
  virtual ErrorAnswer onDiskIoError(std::uint32_t disk, std::uint32_t operation, std::uint64_t sector,
                                    std::uint32_t count, const Common::Error& error);
  /// A partition is in use by these programs.
  virtual VolumeLockAnswer onVolumeLockFailed(std::uint32_t holderId, std::uint32_t flags,
                                              const std::vector<OpenFiles>& files, const Common::Error& error);
  /// A disk is in use. The owner may be empty.
  virtual DiskLockAnswer onDiskLockFailed(std::uint32_t disk, Common::WStringView owner, const Common::Error& error);
  /// What other programs are told of who holds a disk.
  virtual Common::WString getLockOwnerName();
  /// Whether a value that a caller put into the queue may be set now. This one and its release come on the engine's
  /// thread.
  virtual bool confirmOperation(std::uint32_t serial, std::uint64_t current, std::uint64_t& wanted);
  virtual void queryOperation(std::uint32_t serial, std::uint64_t& current, std::uint64_t& wanted,
                              std::uint64_t& duration);

  // Notices. Progress ends when current is total.

  virtual void onLockProgress(std::uint32_t holderId, std::uint32_t current, std::uint32_t total, std::uint32_t kind);
  virtual void onProgress(std::uint32_t holderId, bool running, std::uint32_t current, std::uint32_t total);
  /// An operation begins. EngineCommand::commitFinished ends the last.
  virtual void onEvent(std::uint32_t kind);
  virtual void onError(std::uint32_t disk, std::uint32_t holderId, std::uint32_t kind, const Common::Error& error,
                       bool flag);
  virtual void onBytesProgress(std::uint32_t done, std::uint32_t total, std::uint64_t bytes, std::int64_t savedBytes);
  virtual void onSnapshotEvent(std::uint32_t id, void* snapshot, bool begins);
  virtual void releaseOperation(std::uint32_t serial);
  /// Disks have changed. Comes on any thread and never through the serializer: it must not wait.
  virtual void onModelChanged();

  bool requestReboot() override { return false; }
};

/// A handler that can be put in charge.
class Callback : public Processor::DefineInterface<0x12070464, CallbackHandler> {
 public:
  /// Until it is unregistered, or another one is registered after it.
  void registerCallback();
  void unregisterCallback();
  bool isRegistered() const;

  /// Whom it hands things on to, if it does.
  virtual void setTarget(Processor::CountedPtr<Callback>) {}
  virtual Processor::CountedPtr<Callback> getTarget() const { return {}; }
};

}  // namespace LuProcessor
