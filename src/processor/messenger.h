// Shows messages to the user and brings back the answers, from whatever thread.
#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "processor/interface.h"
#include "processor/string.h"

namespace Processor {

class Messenger : public DefineInterface<0x2058BE10, Interface> {
 public:
  /// The answer to a message is the flag of the button that was pressed, or 0.
  enum Flag : std::uint32_t {
    errorKind = 1,  // the kinds are a number in the low three bits
    informationKind = 2,
    questionKind = 3,
    warningKind = 4,
    kindMask = 7,
    offerDontShowAgain = 0x8,  // remembered by the message's code
    writeToLog = 0x10,
    okButton = 0x20,
    yesButton = 0x40,
    noButton = 0x80,
    goOnButton = 0x100,
    tryAgainButton = 0x200,
    continueButton = 0x400,
    alwaysContinueButton = 0x800,
    customButton1 = 0x1000,
    customButton2 = 0x2000,
    customButton3 = 0x4000,
    customButton4 = 0x8000,
    quitButton = 0x10000,
    cancelButton = 0x20000,
    detailsButton = 0x40000,
    secondButtonIsDefault = 0x100000,
    thirdButtonIsDefault = 0x200000,
    fourthButtonIsDefault = 0x300000,
    countdown = 0x1000000,  // seconds in the parameter "countdown_interval", else 15
    countdownText = 0x2000000
  };

  struct Message {
    std::uint32_t identifier = 0;  // for cancel
    std::uint32_t code = 0;
    String caption;
    String text;
    std::uint32_t flags = 0;
    String details;
    String customButtons;  // their captions, with tabs between them
    std::map<std::string, String, std::less<>> parameters;
  };

  struct Answer {
    std::uint32_t identifier = 0;
    std::uint32_t answer = 0;
  };

  virtual void ask(const Message& message, Answer& answer);
  virtual std::uint32_t askUser(const Message& message) = 0;
  virtual void logMessage(const Message& message);
  virtual void logAnswer(const Message& message, std::uint32_t answer);
  virtual void logAnswerRecord(const Message& message, const Answer& answer);
  /// Ends an open message with the answer 0.
  virtual void cancel(std::uint32_t identifier) = 0;
  virtual void cancelAll() = 0;
};
using MessageRecord = Messenger::Message;

}  // namespace Processor
