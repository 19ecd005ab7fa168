// A position in a driver's directory, as the rest of the program sees it.
#pragma once

#include "fsdrivers/framework/driver_objects.h"

// The driver's pointer is declared before the entry, so members are destroyed in the reverse order
// and the driver outlives the entry.
class FileSystemDriver::IteratorReference final : public i_dir::iterator {
 public:
  /// Without an entry it stands at the end of its listing.
  IteratorReference(FileSystemDriver& driver, IteratorPtr entry);
  ~IteratorReference() override { driver_->Drop(entry_); }

  /// Throws unless the iterator is one of this driver and stands on an entry.
  static IteratorObject& objectOf(i_dir::iterator* iterator, const FileSystemDriver& driver);

  void next() override;
  void control(ControlRequest& request) override;
  std::unique_ptr<the_identifier> identifier() override;

  // The pointer stays good until next() clears the kept text or the iterator ends.
  const char16_t* name() override { return text(&IteratorObject::GetName, name_); }
  // An empty short name or link target comes back as null, so null can mean "none" as well as an
  // error; hasError() tells them apart.
  const char16_t* shortName() override { return optionalText(&IteratorObject::GetShortName, shortName_); }
  const char16_t* linkTarget() override { return optionalText(&IteratorObject::GetLinkTarget, linkTarget_); }

  std::uint64_t size() override { return ask(&IteratorObject::GetSize); }
  std::uint64_t allocatedSize() override { return ask(&IteratorObject::GetAllocatedSize); }
  std::uint32_t type() override { return ask(&IteratorObject::GetType); }
  std::uint64_t modificationTime() override { return ask(&IteratorObject::GetModificationTime); }
  std::uint64_t changeTime() override { return ask(&IteratorObject::GetChangeTime); }
  std::uint64_t creationTime() override { return ask(&IteratorObject::GetCreationTime); }
  std::uint64_t accessTime() override { return ask(&IteratorObject::GetAccessTime); }
  // After an error the answer is the second argument, or zero where there is none. Here zero would
  // read as real attributes.
  std::uint32_t attributes() override { return ask(&IteratorObject::GetWindowsAttributes, IteratorObject::unknown); }
  std::uint32_t mode() override { return ask(&IteratorObject::GetPosixMode, IteratorObject::unknown); }
  // An entry that can't be asked counts as hidden.
  bool isHidden() override { return ask(&IteratorObject::IsHidden, true); }
  std::uint32_t uid() override { return ask(&IteratorObject::GetUid, IteratorObject::unknown); }
  std::uint32_t gid() override { return ask(&IteratorObject::GetGid, IteratorObject::unknown); }
  std::uint32_t linkCount() override { return ask(&IteratorObject::GetLinkCount, 1u); }
  std::uint32_t deviceMajor() override { return ask(&IteratorObject::GetDeviceMajor); }
  std::uint32_t deviceMinor() override { return ask(&IteratorObject::GetDeviceMinor); }
  std::uint64_t fileId() override { return ask(&IteratorObject::GetFileId); }

 private:
  using TextQuestion = Common::WString (IteratorObject::*)();
  using KeptText = std::optional<Common::WString>;

  // Each question comes through here. An earlier error skips the work, and a null entry gives
  // FileEnd without running it, so the work may use entry_ without a test.
  template <class Work>
  void call(Work work) {
    if (!hasError()) setError(entry_ ? driver_->Run(work) : FileEnd());
  }
  // The default is overwritten only if the question succeeds, so callers get a usable value even
  // on failure and must look at hasError() to know.
  template <class Answer>
  Answer ask(Answer (IteratorObject::*question)(), Answer answer = {}) {
    call([&] { answer = (*entry_.*question)(); });
    return answer;
  }
  const char16_t* text(TextQuestion question, KeptText& kept);
  const char16_t* optionalText(TextQuestion question, KeptText& kept);

  const DriverPtr driver_;
  IteratorPtr entry_;  // null once the listing has ended or failed
  KeptText name_, shortName_, linkTarget_;
};
