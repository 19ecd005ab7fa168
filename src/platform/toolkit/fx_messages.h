// Numbers of the messages that objects and windows send each other. A message is its type and an identifier.
#pragma once

#include <cstdint>

/// The type in the upper half, the identifier in the lower one.
using FXSelector = std::uint32_t;

constexpr FXSelector fxSelector(unsigned type, unsigned id) { return type << 16 | (id & 0xFFFF); }
constexpr unsigned fxSelectorType(FXSelector selector) { return selector >> 16; }
constexpr unsigned fxSelectorId(FXSelector selector) { return selector & 0xFFFF; }

enum FXMessageType : unsigned {
  SEL_NONE = 0,
  SEL_KEYPRESS = 1,
  SEL_KEYRELEASE = 2,
  SEL_LEFTBUTTONPRESS = 3,
  SEL_LEFTBUTTONRELEASE = 4,
  SEL_MIDDLEBUTTONPRESS = 5,
  SEL_MIDDLEBUTTONRELEASE = 6,
  SEL_RIGHTBUTTONPRESS = 7,
  SEL_RIGHTBUTTONRELEASE = 8,
  SEL_MOTION = 9,
  SEL_ENTER = 10,
  SEL_LEAVE = 11,
  SEL_FOCUSIN = 12,
  SEL_FOCUSOUT = 13,
  SEL_UNGRABBED = 15,
  SEL_ATTACH = 16,  // a view to its document
  SEL_DETACH = 17,
  SEL_CONFIGURE = 20,  // position or size changed
  SEL_SELECTION_LOST = 21,
  SEL_SELECTION_GAINED = 22,
  SEL_SELECTION_REQUEST = 23,
  SEL_CLOSE = 26,
  SEL_UPDATE = 32,
  SEL_COMMAND = 33,
  SEL_CLICKED = 34,
  SEL_DOUBLECLICKED = 35,
  SEL_CHANGED = 38,
  SEL_REPLACED = 39,
  SEL_DESELECTED = 40,
  SEL_SELECTED = 41,
  SEL_INSERTED = 42,
  SEL_DELETED = 44,
  SEL_EXPANDED = 47,
  SEL_COLLAPSED = 48,
  SEL_TIMEOUT = 53,
  SEL_CLIPBOARD_LOST = 55,
  SEL_CLIPBOARD_GAINED = 56,
  SEL_CLIPBOARD_REQUEST = 57,
  SEL_CHORE = 58,
  SEL_FOCUS_SELF = 59,
  SEL_FOCUS_NEXT = 66,       // to the shell
  SEL_DISPLAY_CHANGED = 81,  // another scaling
  SEL_SETTING_CHANGED = 82   // other colours or fonts
};

/// Identifiers that every window knows. Those of a class's own begin at 64.
enum FXWindowId : unsigned {
  ID_HIDE = 1,
  ID_SHOW = 2,
  ID_TOGGLESHOWN = 3,
  ID_DISABLE = 7,
  ID_ENABLE = 8,
  ID_UNCHECK = 9,
  ID_CHECK = 10,
  ID_THIRDSTATE_OFF = 11,
  ID_THIRDSTATE_ON = 12,
  ID_AUTOSCROLL = 15,
  ID_SETINTVALUE = 21,     // data: const std::int32_t*
  ID_SETSTRINGVALUE = 23,  // data: const Common::WString*
  ID_SETINTRANGE = 24,     // data: const std::int32_t[2]
  ID_GETINTVALUE = 26,     // data: std::int32_t*
  ID_GETSTRINGVALUE = 28,  // data: Common::WString*
  ID_GETINTRANGE = 29,
  ID_QUERY_TIP = 31,  // SEL_UPDATE; the sender takes the text by ID_SETSTRINGVALUE
  ID_QUERY_HELP = 32,
  ID_HELP_ID = 33,  // data: std::uint32_t*
  ID_HELP_TEXT = 34,
  ID_QUERY_MENU = 36,
  ID_HOTKEY = 38,
  ID_UNPOST = 40,
  ID_POST = 41,
  ID_DOCUMENT = 61,     // a document to its views
  ID_PARENTSHOWN = 62,  // data is null when the parent was hidden
  ID_HELP = 63,
  ID_CANCEL = 70,
  ID_ACCEPT = 71
};
