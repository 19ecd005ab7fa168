// The parts of the wizard's pages that only this program has.
#pragma once

#include "app/disks/disk_follower.h"
#include "app/wizard/fxq_deleted_partition_list.h"
#include "gui/wizard/fxq_wizard_items.h"
#include "operations/operation_texts.h"

/// The list of finds. It keeps the columns that the user has chosen.
class FXQWizardDeletedPartitionList : public FXQWizardBaseSubitem {
 public:
  explicit FXQWizardDeletedPartitionList(std::uint32_t style = LAYOUT_FILL) : FXQWizardBaseSubitem(style) {}

  void createControl(FXComposite* parent, FXObject* target, unsigned selector) override;
  void release() override;
  bool isInitial() const override { return isTicking_; }
  void setTicking(bool ticking);
  bool isTicking() const { return isTicking_; }
  FXQDeletedPartitionList* getList() const { return static_cast<FXQDeletedPartitionList*>(control_); }

 private:
  bool isTicking_ = false;
  std::uint32_t columns_ = FXQDeletedPartitionList::usualColumns;
};

/// Shows something of a browser, which outlives the page's windows, as does what was chosen in it.
class FXQWizardLuSubitem : public FXQWizardBaseSubitem {
 protected:
  FXQWizardLuSubitem(Processor::CountedPtr<FXQLuBrowser> browser, std::uint32_t style)
      : FXQWizardBaseSubitem(style), browser_(std::move(browser)) {}

  const Processor::CountedPtr<FXQLuBrowser> browser_;
};

/// The disks with their partitions, as they come and go.
class FXQWizardLuGraphView : public FXQWizardLuSubitem {
 public:
  FXQWizardLuGraphView(Processor::CountedPtr<FXQLuBrowser> browser, bool isSelectable,
                       std::uint32_t style = LAYOUT_FILL)
      : FXQWizardLuSubitem(std::move(browser), style), isSelectable_(isSelectable) {}

  void createControl(FXComposite* parent, FXObject* target, unsigned selector) override;
  void release() override;
  bool isInitial() const override { return isSelectable_; }

 private:
  const bool isSelectable_;
  std::optional<DiskFollower> follower_;
};

/// Says something of what the engine has to do: a commit of the queue, or a backup.
class FXQWizardLUBaseSubitem : public FXQWizardTextView {
 public:
  void updateControl() override;

 protected:
  FXQWizardLUBaseSubitem(std::uint32_t style, LuProcessor::Review review)
      : FXQWizardTextView(u"", style), review_(review) {}

  /// The mark-up for these operations, which are read anew whenever the page opens.
  virtual Common::WString describe(const std::vector<LuProcessor::OperationTextLine>& operations) const = 0;

 private:
  const LuProcessor::Review review_;
};

/// A line for each operation.
class FXQWizardLUSchedule : public FXQWizardLUBaseSubitem {
 public:
  explicit FXQWizardLUSchedule(std::uint32_t style = LAYOUT_FILL | FRAME_LINE,
                               LuProcessor::Review review = LuProcessor::Review::queue)
      : FXQWizardLUBaseSubitem(style, review) {}

 protected:
  Common::WString describe(const std::vector<LuProcessor::OperationTextLine>& operations) const override;
};

/// What the colours of the map mean. The user can change them.
class FXQWizardLuColorPanel : public FXQWizardLuSubitem {
 public:
  explicit FXQWizardLuColorPanel(Processor::CountedPtr<FXQLuBrowser> browser, std::uint32_t style = LAYOUT_FILL_X)
      : FXQWizardLuSubitem(std::move(browser), style) {}

  void createControl(FXComposite* parent, FXObject* target, unsigned selector) override;
};
