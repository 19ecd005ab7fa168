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
  /// The buttons that it has. The window's close box comes with one to give up.
  enum Option : std::uint32_t { offersToFree = 0x08000000, offersRetry = 0x10000000, offersToGiveUp = DECOR_CLOSE };
  static constexpr std::uint32_t usualOptions = dialogDecorations | offersRetry | offersToGiveUp;
  /// The highest bits of the options.
  static constexpr std::uint32_t optionFor(Without without) { return std::uint32_t{without} << 29; }

  FXQLuLockDialog() = default;
  /// The target is told by SEL_COMMAND when the user wants to see the programs that are in the way.
  FXQLuLockDialog(FXWindow* owner, Common::WStringView partition, std::uint32_t options);

  int getDefaultWidth() override;

  long onLink(FXObject*, FXSelector, void*);
  long onCmdAnswer(FXObject*, FXSelector, void*);
  long onCmdCancel(FXObject*, FXSelector, void*);
  long onGuardOver(FXObject*, FXSelector, void*);

 private:
  FXVerticalFrame* choices_ = nullptr;
};

/// The programs with the files that each of them has open.
class FXQLockHoldersDialog : public FXDialogBox {
 public:
  FXQLockHoldersDialog(FXWindow* owner, Common::WStringView partition, const std::vector<LockHolder>& holders);
};
