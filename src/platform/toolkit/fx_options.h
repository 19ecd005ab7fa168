// Option words of the windows, and what else is counted in bits or by index: window flags, stock colours and fonts,
// keys.
#pragma once

#include <cstdint>

/// One word for each window. The bits of a class that isn't meant have other meanings.
enum FXOption : std::uint32_t {

  // Where a container puts a child, and how large
  LAYOUT_SIDE_TOP = 0x0,
  LAYOUT_SIDE_BOTTOM = 0x1,
  LAYOUT_SIDE_LEFT = 0x2,
  LAYOUT_SIDE_RIGHT = 0x3,
  // In a matrix the same bits let a column or row grow, when all of its children have them.
  LAYOUT_FILL_COLUMN = 0x1,
  LAYOUT_FILL_ROW = 0x2,
  LAYOUT_RIGHT = 0x4,
  LAYOUT_CENTER_X = 0x8,
  LAYOUT_FIX_X = 0xC,
  LAYOUT_BOTTOM = 0x10,
  LAYOUT_CENTER_Y = 0x20,
  LAYOUT_FIX_Y = 0x30,
  LAYOUT_FIX_WIDTH = 0x100,
  LAYOUT_FIX_HEIGHT = 0x200,
  LAYOUT_FILL_X = 0x400,
  LAYOUT_FILL_Y = 0x800,
  LAYOUT_FILL = LAYOUT_FILL_X | LAYOUT_FILL_Y,

  // Borders
  FRAME_NONE = 0x0,
  FRAME_SUNKEN = 0x1000,
  FRAME_RAISED = 0x2000,
  FRAME_LINE = 0x3000,
  FRAME_THICK = 0x4000,
  FRAME_GROOVE = 0x4000,
  FRAME_RIDGE = 0x7000,
  FRAME_NORMAL = FRAME_SUNKEN | FRAME_THICK,

  // Containers
  PACK_UNIFORM_HEIGHT = 0x8000,
  PACK_UNIFORM_WIDTH = 0x10000,
  MATRIX_BY_COLUMNS = 0x20000,

  // Labels and buttons
  JUSTIFY_LEFT = 0x8000,
  JUSTIFY_RIGHT = 0x10000,
  JUSTIFY_TOP = 0x20000,
  JUSTIFY_BOTTOM = 0x40000,
  ICON_AFTER_TEXT = 0x80000,
  ICON_BEFORE_TEXT = 0x100000,
  ICON_ABOVE_TEXT = 0x200000,
  ICON_BELOW_TEXT = 0x400000,
  BUTTON_TOOLBAR = 0x2000000,  // flat until the pointer is over it
  BUTTON_DEFAULT = 0x4000000,  // Enter presses it, wherever the focus is
  BUTTON_INITIAL = 0x8000000,  // gets the focus when its dialog opens
  ARROW_UP = 0x80000,
  ARROW_DOWN = 0x100000,
  ARROW_LEFT = 0x200000,
  ARROW_RIGHT = 0x400000,

  // Scroll areas
  HSCROLLER_NEVER = 0x10000,
  VSCROLLER_NEVER = 0x40000,

  // Headers, fields, lists and tooltips
  HEADER_BUTTON = 0x8000,
  HEADER_RESIZE = 0x20000,
  TEXTFIELD_PASSWD = 0x800000,
  LIST_SINGLESELECT = 0x100000,
  LIST_BROWSESELECT = 0x200000,
  LIST_MULTIPLESELECT = 0x300000,  // each click toggles its row
  TOOLTIP_PERMANENT = 0x20000,     // until the pointer leaves
  TOOLTIP_VARIABLE = 0x40000,      // longer for longer texts

  // What the window manager puts around a window
  DECOR_TITLE = 0x20000,
  DECOR_MINIMIZE = 0x40000,
  DECOR_CLOSE = 0x100000,
  DECOR_BORDER = 0x200000,
  DECOR_SHRINKABLE = 0x400000,
  DECOR_STRETCHABLE = 0x800000,
};

enum FXPlacement : std::uint32_t {
  PLACEMENT_DEFAULT = 0,
  PLACEMENT_CURSOR = 2,
  PLACEMENT_OWNER = 3,
  PLACEMENT_SCREEN = 4,
  PLACEMENT_MAXIMIZED = 5
};

/// The flags of a window. Classes keep bits of their own among those that have no name here.
enum FXWindowFlag : std::uint32_t {
  FLAG_SHOWN = 0x1,
  FLAG_ENABLED = 0x2,
  FLAG_UPDATE = 0x4,  // takes part in the update pass
  FLAG_DIRTY = 0x20,  // layout pending
  FLAG_RECALC = 0x40,
  FLAG_TIP = 0x80,
  FLAG_HELP = 0x100,
  FLAG_FOCUSED = 0x1000,
  FLAG_PRESSED = 0x2000,
  FLAG_TRANSPARENT = 0x800000,
  FLAG_TOOLBAR = 0x20000000,  // a toolbar, or what belongs to one
  FLAG_CREATED = 0x40000000
};

enum FXStockColorIndex : int {
  FXCOLOR_FACE = 0,
  FXCOLOR_BORDER = 2,
  FXCOLOR_HIGHLIGHT = 3,
  FXCOLOR_SHADOW = 4,
  FXCOLOR_WINDOW = 6,
  FXCOLOR_TEXT = 7,
  FXCOLOR_SELECTION_BACK = 8,
  FXCOLOR_SELECTION_TEXT = 9,
  FXCOLOR_TIP_BACK = 10,
  FXCOLOR_TIP_TEXT = 11,
  FXCOLOR_DISABLED_TEXT = 12,
  FXCOLOR_LINK = 13,
  FXCOLOR_BUTTON = 14,
  FXCOLOR_MID = 15,           // lines inside a frame
  FXCOLOR_ACCENT = 26,        // banners
  FXCOLOR_ACCENT_2 = 27,      // the same: banners are flat
  FXCOLOR_ACCENT_TITLE = 28,  // text on them
  FXCOLOR_ACCENT_TEXT = 29,
  FXCOLOR_ACCENT_LINE = 30  // the accent as text or line on a window
};

enum FXStockFontIndex : int { FXFONT_NORMAL = 0, FXFONT_BOLD = 1, FXFONT_ITALIC = 2 };

enum FXCursorIndex : int { CURSOR_ARROW = 0, CURSOR_LINK = 1, CURSOR_HSPLIT = 3, CURSOR_MOVE = 7, CURSOR_HAND = 8 };

/// The state word of mouse and key events.
enum FXModifier : std::uint32_t {
  SHIFTMASK = 1,
  CONTROLMASK = 4,
  ALTMASK = 8,
  LEFTBUTTONMASK = 0x100,
  MIDDLEBUTTONMASK = 0x200,
  RIGHTBUTTONMASK = 0x400
};

/// Key codes are those of X. Letters and digits are their own character, letters in small.
enum FXKey : std::uint32_t {
  KEY_space = 0x20,
  KEY_BackSpace = 0xFF08,
  KEY_Tab = 0xFF09,
  KEY_Return = 0xFF0D,
  KEY_Escape = 0xFF1B,
  KEY_Home = 0xFF50,
  KEY_Left = 0xFF51,
  KEY_Up = 0xFF52,
  KEY_Right = 0xFF53,
  KEY_Down = 0xFF54,
  KEY_Page_Up = 0xFF55,
  KEY_Page_Down = 0xFF56,
  KEY_End = 0xFF57,
  KEY_Insert = 0xFF63,
  KEY_Menu = 0xFF67,
  KEY_KP_Enter = 0xFF8D,
  KEY_KP_Home = 0xFF95,
  KEY_KP_Left = 0xFF96,
  KEY_KP_Up = 0xFF97,
  KEY_KP_Right = 0xFF98,
  KEY_KP_Down = 0xFF99,
  KEY_KP_Page_Up = 0xFF9A,
  KEY_KP_Page_Down = 0xFF9B,
  KEY_KP_End = 0xFF9C,
  KEY_KP_Insert = 0xFF9E,
  KEY_KP_Delete = 0xFF9F,
  KEY_KP_Multiply = 0xFFAA,
  KEY_KP_Add = 0xFFAB,
  KEY_KP_Subtract = 0xFFAD,
  KEY_KP_Divide = 0xFFAF,
  KEY_F1 = 0xFFBE,
  KEY_F2 = 0xFFBF,
  KEY_F5 = 0xFFC2,
  KEY_F10 = 0xFFC7,
  KEY_Shift_L = 0xFFE1,
  KEY_Control_L = 0xFFE3,
  KEY_Alt_L = 0xFFE9,
  KEY_Delete = 0xFFFF
};
