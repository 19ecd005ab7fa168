/*
 * Routes nine message types with identifiers 0 to 99 to one handler, so that a test can read
 * timers, chores and widget messages from one list; higher identifiers don't reach it.
 */
#include "toolkit/listener.h"

namespace {

constexpr FXMapEntry listenerMap[] = {
    fxMap<&Listener::onMessage>(SEL_TIMEOUT, 0, 99),    fxMap<&Listener::onMessage>(SEL_CHORE, 0, 99),
    fxMap<&Listener::onMessage>(SEL_COMMAND, 0, 99),    fxMap<&Listener::onMessage>(SEL_UPDATE, 0, 99),
    fxMap<&Listener::onMessage>(SEL_CHANGED, 0, 99),    fxMap<&Listener::onMessage>(SEL_SELECTED, 0, 99),
    fxMap<&Listener::onMessage>(SEL_DESELECTED, 0, 99), fxMap<&Listener::onMessage>(SEL_CLICKED, 0, 99),
    fxMap<&Listener::onMessage>(SEL_CLOSE, 0, 99),
};

}  // namespace

FXIMPLEMENT(Listener, FXObject, listenerMap)
