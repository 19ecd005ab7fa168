#include "platform/uefi/boot_entries.h"

#include <set>

#include "platform/uefi/nt_functions.h"
#include "platform/windows/layer.h"

namespace Uefi {

using Common::Error;
using Common::ErrorRecord;

Error BootEntriesEnumerator::create(std::shared_ptr<BootEntriesEnumerator>& out) {
  out = std::make_shared<BootEntriesEnumerator>();
  return out->refresh();
}

Error BootEntriesEnumerator::refresh() {
  if (Error error = enableEnvironmentPrivilege(); error.failed()) return error;
  EnumerateBootEntries* enumerate = nullptr;
  if (Error error = lookupNtFunction(u"ntdll.dll", "NtEnumerateBootEntries", enumerate); error.failed()) return error;
  std::vector<std::uint16_t> numbers;
  const std::uint32_t status = enumerate(numbers);
  if (status != Windows::NtStatus::success) return statusToError(status, u"NtEnumerateBootEntries");
  entries_.clear();
  for (const std::uint16_t number : numbers) entries_.push_back(std::make_shared<BootEntry>(number));
  return {};
}

Error BootEntriesEnumerator::createEntry(BootEntryPtr& out) {
  if (Error error = refresh(); error.failed()) return ErrorRecord::create(ErrorCode::noNumber).setCause(error);
  return createEntryBeside(entries_, out);
}

Error createEntryBeside(const std::vector<BootEntryPtr>& taken, BootEntryPtr& out) {
  std::set<std::uint32_t> numbers;
  for (const BootEntryPtr& entry : taken) numbers.insert(entry->number());
  std::uint32_t number = 0;
  while (numbers.contains(number)) ++number;
  if (number > UINT16_MAX) return ErrorRecord::create(ErrorCode::noNumber);
  out = std::make_shared<BootEntry>(static_cast<std::uint16_t>(number));
  return {};
}

static Error collect(const LoadOptions& wanted, bool (*fits)(const LoadOptions&, const LoadOptions&),
                     std::vector<BootEntryPtr>& out) {
  BootEntriesEnumerator entries;
  if (Error error = entries.refresh(); error.failed()) return ErrorRecord::create(ErrorCode::notFound).setCause(error);
  for (const BootEntryPtr& entry : entries) {
    std::shared_ptr<LoadOptions> options;
    if (entry->getLoadOptions(options).ok() && fits(*options, wanted)) out.push_back(entry);
  }
  return {};
}

Error findBootEntry(const LoadOptions& wanted, BootEntryPtr& out) {
  std::vector<BootEntryPtr> found;
  if (Error error = collect(wanted, loadOptionsMatch, found); error.failed()) return error;
  if (found.empty()) return ErrorRecord::create(ErrorCode::notFound);
  out = found.front();
  return {};
}

Error findBootEntries(const LoadOptions& wanted, std::vector<BootEntryPtr>& out) {
  return collect(wanted, loadOptionsEqual, out);
}

}  // namespace Uefi
