// What the engine tells its caller and asks of it while it works.
#pragma once

#include <cstdint>

#include "common/error.h"

class lu_computer;
struct ResizerCallback;

/// A null function takes a hook away. What a hook throws counts as no answer.
namespace Engine {

/// Disks are read or refreshed. The holder is the partition in turn, 0 when there is none; running is 0 at the end.
using ProgressHook = void (*)(std::uint32_t holderId, std::uint8_t running, std::uint32_t done, std::uint32_t total);
void setProgressHook(ProgressHook hook);
ProgressHook getProgressHook();
void callProgressHook(std::uint32_t holderId, std::uint8_t running, std::uint32_t done, std::uint32_t total);

/// How far a series of such reports has come. A total of 0: none is running.
struct ProgressCount {
  std::uint32_t done = 0, total = 0;
};
ProgressCount& getProgressCount();
/// Begins a series. With 0 it ends the one that is running, and reports that.
void resetProgress(std::uint32_t total);

/// An operation of a commit begins: the kind is that of its record, but cleanDisk for all that empty a disk.
/// commitFinished ends the commit.
using EventHook = std::uint64_t (*)(std::uint32_t kind);
void setEventHook(EventHook hook);
EventHook getEventHook();
std::uint64_t callEventHook(std::uint32_t kind);

/// An operation failed. Disk and holder may be 0.
using ErrorHook = void (*)(std::uint32_t disk, std::uint32_t holderId, std::uint32_t kind, Common::Error error,
                           std::uint8_t flag);
void setErrorHook(ErrorHook hook);
ErrorHook getErrorHook();
void callErrorHook(std::uint32_t disk, std::uint32_t holderId, std::uint32_t kind, const Common::Error& error,
                   std::uint8_t flag = 0);

/// How far the running operation is.
using NotifyHook = void (*)(std::uint32_t done, std::uint32_t total, std::uint64_t bytes, std::int64_t savedBytes);
void setNotifyHook(NotifyHook hook);
NotifyHook getNotifyHook();
void callNotifyHook(std::uint32_t done, std::uint32_t total, std::uint64_t bytes = 0, std::int64_t savedBytes = 0);
/// Passes the resizer's progress to that hook, from a thread of the resizer. Null without a hook.
ResizerCallback* getResizerCallback();

/// Gives the model a computer of the caller's (addComputer), for the command openComputerByHook. Null: there is none.
using ComputerHook = lu_computer* (*)(std::uint64_t argument, std::uint32_t startFlags);
void setComputerHook(ComputerHook hook);
lu_computer* callComputerHook(std::uint64_t argument, std::uint32_t startFlags);

// The caller's own values in the queue, by the serial numbers of their commands.

/// Whether the commit may set the value. True without a hook.
using ConfirmHook = bool (*)(std::uint32_t serial, std::uint64_t current, std::uint64_t* wanted);
void setConfirmHook(ConfirmHook hook);
ConfirmHook getConfirmHook();
bool callConfirmHook(std::uint32_t serial, std::uint64_t current, std::uint64_t* wanted);

/// The value leaves the queue.
using OperationHook = std::uint64_t (*)(std::uint32_t serial, std::uint64_t value);
void setOperationHook(OperationHook hook);
OperationHook getOperationHook();
std::uint64_t callReleaseHook(std::uint32_t serial, std::uint64_t value);

/// How long setting the value takes, in milliseconds. Both values may be changed for the summary.
using QueryHook = void (*)(std::uint32_t serial, std::uint64_t* current, std::uint64_t* wanted,
                           std::uint64_t* duration);
void setQueryHook(QueryHook hook);
QueryHook getQueryHook();
void callQueryHook(std::uint32_t serial, std::uint64_t* current, std::uint64_t* wanted, std::uint64_t* duration);

}  // namespace Engine
