// The application of the recovery program.
#pragma once

#include "app/application/fxq_lu_app.h"
#include "engine/lu_api.h"

class recover_app : public FXQLuApp {
 public:
  using FXQLuApp::FXQLuApp;

  /// The pages that show the disks follow them by themselves. Between these the search must not lose its disks.
  void refreshModel() override {}
  /// Before the search the wizard asks about all such disks together.
  DiskLockAnswer askDiskLocked(std::uint32_t disk, Common::WStringView owner, const Common::Error& error) override {
    return isCommitting() ? FXQLuApp::askDiskLocked(disk, owner, error) : diskLockCancels;
  }

 protected:
  /// They are read when the user leaves the first page.
  std::uint32_t engineStartOptions() const override { return engineStartsWithoutDisks; }
};
