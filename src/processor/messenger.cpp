/*
 * Gives messengers their default behaviour around askUser: ask repeats the identifier in the
 * answer, and the log functions write messages and answers at a level that traceLevel takes from
 * the kind. ask itself writes no log.
 */
#include "processor/messenger.h"

#include "common/trace.h"
#include "processor/log.h"

namespace Processor {
namespace {

int traceLevel(const Messenger::Message& message) {
  switch (message.flags & Messenger::kindMask) {
    case Messenger::errorKind:
      return 4;
    case Messenger::questionKind:
    case Messenger::warningKind:
      return 3;
    case Messenger::informationKind:
      return 2;
    default:
      return 1;
  }
}

}  // namespace

void Messenger::ask(const Message& message, Answer& answer) {
  answer.identifier = message.identifier;
  answer.answer = askUser(message);
}

void Messenger::logMessage(const Message& message) {
  const Variant arguments[] = {message.caption, message.text, message.details};
  // The colon and the brackets appear only with a caption or details to go with them: Copy, Done
  // and x give "Copy: Done (x)", while the text Done alone gives "Done".
  Processor::logMessage(traceLevel(message), 0, static_cast<int>(message.code), u"{0}{0,bool,: }{1}{2,bool, ({2})}",
                        arguments, std::size(arguments));
}

void Messenger::logAnswer(const Message& message, std::uint32_t answer) {
  const Variant arguments[] = {message.text, answer};
  Processor::logMessage(traceLevel(message), 0, static_cast<int>(message.code), u"{0} -> 0x{1,number,hex}", arguments,
                        std::size(arguments));
}

void Messenger::logAnswerRecord(const Message& message, const Answer& answer) { logAnswer(message, answer.answer); }

}  // namespace Processor
