// Questions, warnings and errors that the user answers with a button.
#pragma once

#include <memory>

#include "gui/dialogs/dialog_parts.h"

class FXCheckButton;
class FXLabel;
class FXQMessageBoxImpl;

class FXQMessageBox : public FXDialogBox {
  FXDECLARE(FXQMessageBox)

 public:
  enum Flag : std::uint64_t {
    kindError = 1,  // the kinds are a number in the low three bits
    kindInformation = 2,
    kindQuestion = 3,
    kindWarning = 4,
    kindMask = 7,
    offerDontShow = 0x8,  // and don't show it when the user has said so before
    hasCountdown = 0x10,  // of 15 seconds when none are given
    hasNoButtons = 0x20,  // it only counts down
    hasNoIcon = 0x40,
    comesUnasked = 0x80  // its buttons are off for a moment
  };
  /// The answer is the bit of the button that was pressed.
  enum Button : std::uint32_t {
    buttonOk = 0x1,
    buttonCancel = 0x2,  // closing the box and Escape answer the same
    buttonYes = 0x4,
    buttonNo = 0x8,
    buttonQuit = 0x10,
    buttonGoOn = 0x20,
    buttonTryAgain = 0x40,
    buttonContinue = 0x80,
    buttonAlwaysContinue = 0x100,
    buttonCustom1 = 0x200,
    buttonCustom2 = 0x400,
    buttonCustom3 = 0x800,
    buttonCustom4 = 0x1000,
    dontShowAgain = 0x2000,  // offers the check box, and is added to the answer when it was ticked
    buttonDetails = 0x4000,
    secondIsDefault = 0x10000000,
    thirdIsDefault = 0x20000000
  };

  struct Description {
    FXWindow* owner = nullptr;
    std::uint64_t flags = 0;
    Common::WString details;
    Common::WString text;     // mark-up
    Common::WString caption;  // empty: that of the kind
    std::uint32_t buttons = 0;
    FXIcon* icon = nullptr;
    Common::WString customButtons;  // up to four captions, with tabs between them
    Common::WString registryKey;    // under which "don't show this again" is remembered
    Common::WString checkText;
    std::uint32_t countdown = 0;  // in seconds
    Common::WString countdownText;
  };

  using FXDialogBox::FXDialogBox;
  FXQMessageBox() = default;

  using FXDialogBox::show;
  /// Any thread. A box that the user doesn't want any more answers buttonOk.
  static std::uint32_t show(const Description& description);
  /// A question whose Yes ends, discards or restarts something: Enter and Escape say no.
  static bool confirm(FXWindow* owner, Common::WStringView text);
  static std::unique_ptr<FXQMessageBoxImpl> makeDialog(Description description);

  /// The mark-up of a message with its code. The text and the details are plain.
  static Common::WString formatMessageText(std::uint32_t kind, std::uint32_t codeHigh, std::uint32_t codeLow,
                                           Common::WStringView text, Common::WStringView details);

  /// Whether the user has ticked "don't show this again" for the key; the second function remembers it when the answer
  /// says so. Only the first button's counts.
  static bool isSuppressed(FXApp* app, Common::WStringView key);
  static void rememberAnswer(FXApp* app, Common::WStringView key, std::uint32_t answer);
};

/// The box itself. A target is told the answer as SEL_COMMAND with the box's selector; when it handles that, the box
/// stays open until the target closes it.
class FXQMessageBoxImpl : public FXQMessageBox {
  FXDECLARE(FXQMessageBoxImpl)

 public:
  enum { ID_CHECK = 72, ID_BUTTON = 73, ID_COUNTDOWN = 74 };

  FXQMessageBoxImpl() = default;
  explicit FXQMessageBoxImpl(const Description& description);

  std::uint32_t getSeconds() const { return seconds_; }

  void create() override;
  int execute(std::uint32_t placement = PLACEMENT_SCREEN) override;
  int getDefaultWidth() override;

  long onCmdCheck(FXObject*, FXSelector, void*);
  long onCmdButton(FXObject*, FXSelector, void*);
  long onCountdown(FXObject*, FXSelector, void*);

 private:
  void makeButtons(const Description& description);
  void showSeconds();
  void end(std::uint32_t answer);

  FXQButtonRow* buttons_ = nullptr;
  FXLabel* countdown_ = nullptr;
  std::uint32_t seconds_ = 0;
  Common::WString countdownText_;
  bool checked_ = false;
};
