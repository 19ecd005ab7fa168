// A partition is in use while it has to be changed: what to do, and who uses it.
#pragma once

#include <vector>

#include "gui/dialogs/dialog_parts.h"

/// A program that holds a partition.
struct LockHolder {
  std::uint32_t process = 0;
  std::vector<Common::WString> files;
};

class FXQLuLockDialog : public FXDialogBox {
  FXDECLARE(FXQLuLockDialog)

 public:
  /// Which way there is to go on although the partition is in use. Of the ways 1, 3 and 4 the commit knows what they
  /// mean; after 4 its changes stay incomplete, and the text says so.
  enum Without { noWay = 0, way1 = 1, unlocked = 2, way3 = 3, way4 = 4 };
  enum Answer { giveUp = 0, tryAgain = 1, freeNow = 2, goOnWithout = 3, goOnUnlocked = 4 };
  static constexpr unsigned ID_LINK = 72, ID_ANSWER = 73;

  FXQLuLockDialog() = default;
  /// The link in the text shows the programs.
  FXQLuLockDialog(FXWindow* owner, Common::WStringView partition, std::vector<LockHolder> holders, Without without,
                  bool mayBeFreed);

  int getDefaultWidth() override;

  long onLink(FXObject*, FXSelector, void*);
  long onCmdAnswer(FXObject*, FXSelector, void*);
  long onCmdCancel(FXObject*, FXSelector, void*);

 private:
  Common::WString partition_;
  std::vector<LockHolder> holders_;
};

/// The programs with the files that each of them has open.
class FXQLockHoldersDialog : public FXDialogBox {
 public:
  FXQLockHoldersDialog(FXWindow* owner, Common::WStringView partition, const std::vector<LockHolder>& holders);
};
