/*
 * Registers FXDocument under FXObject with no message handlers of its own.
 */
#include "platform/toolkit/fx_document.h"

FXIMPLEMENT(FXDocument, FXObject, {})
