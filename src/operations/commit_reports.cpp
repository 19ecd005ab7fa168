// What a commit makes of the engine's reports: progress for its listeners, questions, and lines in the log.
#include <algorithm>

#include "common/steady_time.h"
#include "engine/lu_api.h"
#include "fdisk/simple_disk.h"
#include "operations/commit.h"
#include "operations/display_texts.h"
#include "operations/operation_text_list.h"
#include "operations/partition_name.h"
#include "operations/resize_error_text.h"
#include "processor/log.h"
#include "processor/message_format.h"
#include "texts/commit.h"
#include "texts/disk_questions.h"

using Processor::MessageRecord;
using Processor::Messenger;
using Processor::ProgressState;
using Processor::String;
using Processor::Variant;

namespace LuProcessor {

namespace {

enum StepState : std::uint32_t { stepRuns = 1, stepRests = 2 };
constexpr std::uint32_t engineSource = 2;

constexpr int logLevel = 2, errorLogLevel = 4, logModule = 1;
enum LogTag : int { progressTag = 503, operationTag = 504, errorTag = 505, lockTag = 506 };

void writeLog(int level, LogTag tag, TextId pattern, std::initializer_list<Variant> arguments) {
  Processor::logMessage(level, logModule, tag, catalogueTexts[pattern], arguments.begin(), arguments.size());
}

void addItemName(ProgressState& state, const String& name) {
  auto item = std::make_unique<xml_node>("xml_data_item_name");
  item->setAttributeWide("value", name);
  state.addXmlData(std::move(item));
}

void setOverall(ProgressState& state, std::uint32_t value, std::uint32_t total) {
  state.flags |= ProgressState::hasOverallValue | ProgressState::hasOverallTotal;
  state.overallValue = value;
  state.overallTotal = total;
}

void setStep(ProgressState& state, std::uint32_t value, std::uint32_t total) {
  state.flags |= ProgressState::hasValue | ProgressState::hasTotal;
  state.value = value;
  state.total = total;
}

void setStepState(ProgressState& state, StepState step) {
  state.flags |= ProgressState::hasState | ProgressState::hasSource;
  state.state = step;
  state.source = engineSource;
}

}  // namespace

void CommitImpl::publishStep(TextId pattern, std::uint32_t holderId, std::uint32_t current, std::uint32_t total,
                             std::uint32_t flags) {
  if (isCancelled()) return;
  ProgressState state;
  state.flags = flags | ProgressState::hasSubText;
  const bool isRunning = current < total;
  setStepState(state, isRunning ? stepRuns : stepRests);
  setStep(state, isRunning ? current : 0, isRunning ? total : 0);
  if (isRunning) {
    const String name = holderId ? getPartitionShortName(holderId) : String();
    state.subText = Processor::formatMessage(catalogueTexts[pattern], {name});
    writeLog(logLevel, pattern == Text::lockingPartition ? lockTag : progressTag, pattern, {name});
  }
  setProgress(state);
}

void CommitImpl::lockProgress(std::uint32_t holderId, std::uint32_t current, std::uint32_t total) {
  publishStep(Text::lockingPartition, holderId, current, total, 0);
}

void CommitImpl::engineProgress(std::uint32_t holderId, std::uint32_t current, std::uint32_t total) {
  publishStep(Text::workingOnPartition, holderId, current, total, ProgressState::isEngineProgress);
}

void CommitImpl::operationStarted(std::uint32_t kind) {
  OperationTextList& texts = operationTexts();
  const bool isEnd = kind == EngineCommand::commitFinished;
  if (!isEnd) texts.nextOperationText();
  const bool isWhole = isEnd && getError().ok() && !isCancelled();
  const OperationTextLine* line = isEnd ? nullptr : texts.current();

  ProgressState state;
  state.flags = ProgressState::hasText | ProgressState::hasSubText;
  state.text = isEnd  ? Processor::formatMessage(catalogueTexts[Text::finishing], {isWhole})
               : line ? line->line
                      : String();
  addItemName(state, line ? line->detail : String());
  setStep(state, 0, 0);
  setStepState(state, isEnd ? stepRests : stepRuns);
  if (!isEnd || isWhole) setOverall(state, isEnd ? texts.totalShare() : texts.shareDone(), texts.totalShare());
  setProgress(state);

  if (!line) return;
  const String text = Processor::formatMessage(catalogueTexts[Text::stepWithDetail], {line->title, line->detail});
  writeLog(logLevel, operationTag, Text::stepStarted, {line->kind, text});
}

void CommitImpl::bytesProgress(std::uint32_t done, std::uint32_t total, std::uint64_t bytes, std::int64_t savedBytes) {
  const OperationTextList& texts = operationTexts();
  const std::uint32_t share = texts.current() ? texts.current()->share : 0;
  const auto part = total ? static_cast<std::uint32_t>(std::uint64_t{share} * std::min(done, total) / total) : 0;
  const std::uint32_t overall = texts.shareDone() + part;

  ProgressState state;
  setOverall(state, overall, texts.totalShare());
  setStep(state, part, share);
  setStepState(state, stepRests);
  addNumber(state, "xml_data_bytes_processed", bytes);
  addNumber(state, "xml_data_bytes_saved", static_cast<std::uint64_t>(savedBytes));

  const std::uint64_t now = Common::steadyTimeMillis();
  {
    const Common::ScopedLock guard(lock);
    const std::uint64_t elapsed = elapsedTime(startTime_, now);
    addElapsedTime(state, elapsed);
    if (part) addEstimatedTime(state, estimateTimeLeft(texts.totalShare(), overall, elapsed));
    addSpeed(state, transferSpeed(lastSampleTime_, now, lastBytesProcessed_, bytes));
    lastBytesProcessed_ = bytes;
    lastSampleTime_ = now;
  }
  setProgress(state);
}

ErrorAnswer CommitImpl::diskIoErrorMessage(std::uint32_t disk, std::uint32_t operation, std::uint64_t sector,
                                           std::uint32_t /*count*/, const Common::Error& error) {
  struct Texts {
    std::uint32_t operation;
    TextId caption, text;
  };
  constexpr std::uint32_t verify = 5;
  static constexpr Texts texts[] = {
      {static_cast<std::uint32_t>(IoOp::Write), Text::writingFailed, Text::cannotWriteSector},
      {static_cast<std::uint32_t>(IoOp::Invalidate), Text::flushingFailed, Text::cannotFlushSector},
      {verify, Text::checkingFailed, Text::cannotVerifySector},
      {static_cast<std::uint32_t>(IoOp::Read), Text::readingFailed, Text::cannotReadSector}};
  Processor::logError(errorLogLevel, error);
  auto known = std::ranges::find(texts, operation, &Texts::operation);
  if (known == std::end(texts)) known = std::prev(known);  // a question needs words

  MessageRecord message;
  message.code = 0x101F4;
  message.caption = catalogueTexts[known->caption];
  message.text = Processor::formatMessage(catalogueTexts[known->text], {sector, getDiskName(disk)});
  message.flags = Messenger::errorKind | Messenger::writeToLog | Messenger::tryAgainButton | Messenger::continueButton |
                  Messenger::alwaysContinueButton | Messenger::cancelButton;
  switch (callHandler(message)) {
    case Messenger::tryAgainButton:
      return errorRetry;
    case Messenger::continueButton:
      return errorIgnore;
    case Messenger::alwaysContinueButton:
      return errorIgnoreAll;
    default:
      return errorAbort;
  }
}

void CommitImpl::operationErrorMessage(std::uint32_t disk, std::uint32_t holderId, std::uint32_t kind,
                                       const Common::Error& error, bool flag) {
  constexpr std::uint32_t reportedError = 0x101F6, coreFailed = 0x103010, groupRefused = 0x10901B;
  const String partition = holderId ? getPartitionShortName(holderId) : String();
  const String text = Processor::formatMessage(
      catalogueTexts[Text::stepFailed], {getDiskName(disk), partition, error.code(), describeResizeError(error), flag,
                                         kind == EngineCommand::handOverParameters});
  Processor::logError(errorLogLevel,
                      Common::ErrorRecord::createWide(reportedError, text.toWString().c_str()).setCause(error));
  setError(error);
  if (error.code() != coreFailed || error.cause().code() != groupRefused) return;
  MessageRecord message;
  message.code = 0x21E0027;
  message.caption = error.describe();
  message.text = error.cause().describe();
  message.flags = Messenger::errorKind | Messenger::writeToLog | Messenger::okButton;
  callHandler(message);
}

}  // namespace LuProcessor
