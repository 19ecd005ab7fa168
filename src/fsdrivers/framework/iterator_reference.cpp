/*
 * Shows one entry of a driver's directory through the iterator interface of the rest of the
 * program. Questions reach the entry through the driver's Run, and a failure stays as the
 * iterator's error, after which nothing more is asked.
 */
#include "fsdrivers/framework/iterator_reference.h"

#include "platform/windows/directory_requests.h"

using EntryReference = FileSystemDriver::IteratorReference;

i_dir::Iter FileSystemDriver::NewIteratorReference(IteratorPtr entry) {
  return std::make_unique<IteratorReference>(*this, std::move(entry));
}

EntryReference::IteratorReference(FileSystemDriver& driver, IteratorPtr entry)
    : driver_(&driver), entry_(std::move(entry)) {
  if (!entry_) setError(FileEnd());
}

FileSystemDriver::IteratorObject& EntryReference::objectOf(i_dir::iterator* iterator, const FileSystemDriver& driver) {
  // A null or foreign iterator gives a null pointer here, so both end as FileWrongKind.
  const auto* reference = dynamic_cast<IteratorReference*>(iterator);
  if (!reference || reference->driver_.get() != &driver) throw FileWrongKind();
  if (!reference->entry_) throw FileEnd();
  return *reference->entry_;
}

void EntryReference::next() {
  if (hasError()) return;
  // The kept texts belong to the old entry and must go before the step, or name() would repeat
  // them.
  name_ = shortName_ = linkTarget_ = std::nullopt;
  // A Next that fails also leaves the answer false, so the end and a failure both drop the entry.
  if (ask(&IteratorObject::Next)) return;
  driver_->Drop(entry_);
  setFirstError(FileEnd());
}

void EntryReference::control(ControlRequest& request) {
  call([&] {
    auto* security = requestAs<GetSecurityRequest>(request);
    if (!security) throw FileNotSupported();
    security->descriptor = entry_->GetSecurity();
  });
}

std::unique_ptr<the_identifier> EntryReference::identifier() {
  std::unique_ptr<the_identifier> identifier;
  call([&] { identifier = std::make_unique<the_identifier>(entry_->GetIdentifier()); });
  return identifier;
}

const char16_t* EntryReference::text(TextQuestion question, KeptText& kept) {
  call([&] {
    // The text is fetched once per entry; the pointer handed out points into the kept copy.
    if (!kept) kept = (*entry_.*question)();
  });
  return hasError() ? nullptr : kept->c_str();
}

const char16_t* EntryReference::optionalText(TextQuestion question, KeptText& kept) {
  const char16_t* found = text(question, kept);
  return found && *found ? found : nullptr;
}
