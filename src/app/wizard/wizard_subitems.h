// The parts of the wizard's pages that only this program has.
#pragma once

#include "app/wizard/disk_map.h"
#include "app/wizard/fxq_deleted_partition_list.h"
#include "gui/wizard/fxq_wizard_items.h"

/// The list of finds. In a manual search rows can be ticked.
class FoundListSubitem : public FXQWizardBaseSubitem {
 public:
  FoundListSubitem() : FXQWizardBaseSubitem(LAYOUT_FILL) {}

  void createControl(FXComposite* parent, FXObject* target, unsigned selector) override;
  bool isInitial() const override { return isManual_; }
  void setManual(bool manual) { isManual_ = manual; }
  FXQDeletedPartitionList* getList() const { return static_cast<FXQDeletedPartitionList*>(control_); }

 private:
  bool isManual_ = false;
};

/// The disks with their partitions.
class MapSubitem : public FXQWizardBaseSubitem {
 public:
  explicit MapSubitem(bool isSelectable) : FXQWizardBaseSubitem(LAYOUT_FILL), isSelectable_(isSelectable) {}

  void createControl(FXComposite* parent, FXObject* target, unsigned selector) override;
  bool isInitial() const override { return isSelectable_; }
  FXQLuGraphView* getMap() const { return static_cast<FXQLuGraphView*>(control_); }

 private:
  bool isSelectable_;
};

/// What the colours of the map mean.
class LegendSubitem : public FXQWizardBaseSubitem {
 public:
  LegendSubitem() : FXQWizardBaseSubitem(LAYOUT_FILL_X) {}
  void createControl(FXComposite* parent, FXObject* target, unsigned selector) override;
};
