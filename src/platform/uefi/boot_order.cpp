#include "platform/uefi/boot_order.h"

#include "platform/uefi/boot_entries.h"

namespace Uefi {

using boost::endian::little_uint16_buf_t;
using Common::Error;
using Common::ErrorRecord;

Error BootOrder::create(std::shared_ptr<BootOrder>& out) {
  out = std::make_shared<BootOrder>();
  return out->load();
}

Error BootOrder::load() {
  if (variable_) return {};
  auto variable = Variable::create(globalVariables, u"BootOrder", usualAttributes);
  std::span<const std::byte> data;
  if (Error error = variable->getData(data); error.failed() && error.code() != ErrorCode::notFound) return error;
  const Common::ByteView bytes(data);
  for (std::size_t place = 0; const auto number = bytes.at<little_uint16_buf_t>(place); place += sizeof *number) {
    entries_.push_back(std::make_shared<BootEntry>(number->value()));
  }
  variable_ = std::move(variable);
  return {};
}

Error BootOrder::store() {
  std::vector<little_uint16_buf_t> numbers;
  for (const BootEntryPtr& entry : entries_) numbers.emplace_back(entry->number());
  const Error error = variable_->setData(std::as_bytes(std::span(numbers)));
  return numbers.empty() && error.code() == ErrorCode::notFound ? Error() : error;
}

Error BootOrder::createEntry(BootEntryPtr& out) {
  BootEntriesEnumerator all;
  Error error = load();
  if (error.ok()) error = all.refresh();
  if (error.failed()) return ErrorRecord::create(ErrorCode::noNumber).setCause(error);
  std::vector<BootEntryPtr> taken(all.begin(), all.end());
  taken.insert(taken.end(), begin(), end());
  return createEntryBeside(taken, out);
}

Error BootOrder::insert(Position position, const BootEntryPtr& entry) {
  if (Error error = load(); error.failed()) return error;
  const BootEntryPtr& added = *entries_.insert(position, entry);
  entries_.remove_if([&](const BootEntryPtr& other) { return &other != &added && other->number() == added->number(); });
  return store();
}

Error BootOrder::remove(const BootEntry& entry) {
  if (Error error = load(); error.failed()) return error;
  entries_.remove_if([number = entry.number()](const BootEntryPtr& other) { return other->number() == number; });
  return store();
}

void BootOrder::erase(Position position) {
  if (position != end()) entries_.erase(position);
}

bool isFirmwareBootOrderReadable() {
  std::shared_ptr<BootOrder> order;
  return BootOrder::create(order).ok();
}

Error deleteBootEntry(BootEntry& entry) {
  std::shared_ptr<BootOrder> order;
  if (Error error = BootOrder::create(order); error.failed()) return error;
  std::ignore = order->remove(entry);  // the firmware passes over a number without an entry
  return entry.remove();
}

Error findBootEntryByOptionalData(std::span<const std::byte> pattern, BootEntryPtr& out) {
  std::shared_ptr<BootOrder> order;
  if (Error error = BootOrder::create(order); error.failed()) return error;
  for (const BootEntryPtr& entry : *order) {
    std::vector<std::byte> data;
    if (entry->getOptionalData(data).failed()) continue;
    if (pattern.empty() || std::search(data.begin(), data.end(), pattern.begin(), pattern.end()) != data.end()) {
      out = entry;
      return {};
    }
  }
  return ErrorRecord::create(ErrorCode::notFound);
}

Error resaveBootEntries() {
  std::shared_ptr<BootOrder> order;
  BootEntriesEnumerator all;
  if (Error error = BootOrder::create(order); error.failed()) return error;
  if (Error error = all.refresh(); error.failed()) return error;
  std::vector<BootEntryPtr> entries;
  for (const BootEntryPtr& entry : all) {
    entries.push_back(entry);
    for (const BootEntryPtr& twin : entry->variants()) entries.push_back(twin);
  }
  std::ranges::stable_sort(entries, {}, [&](const BootEntryPtr& entry) {
    return std::distance(order->begin(), std::ranges::find(*order, entry->number(), &BootEntry::number));
  });
  for (const BootEntryPtr& entry : entries) {
    if (Error error = entry->rewrite(); error.failed()) return error;
  }
  return {};
}

}  // namespace Uefi
