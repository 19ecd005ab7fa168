/*
 * Both functions ask the trace about the level before they format anything; an error goes out
 * under module 0 with its own code as the tag.
 */
#include "processor/log.h"

#include "common/trace.h"
#include "processor/message_format.h"

namespace Processor {

void logMessage(int level, int module, int tag, Common::WStringView pattern, const Variant* arguments,
                std::size_t count) {
  if (tracesLevel(level)) traceMessage(level, module, tag, formatMessage(pattern, arguments, count));
}

void logError(int level, const Common::Error& error) {
  if (tracesLevel(level)) traceMessage(level, 0, static_cast<int>(error.code()), formatMessageArg(u"{0,error}", error));
}

}  // namespace Processor
