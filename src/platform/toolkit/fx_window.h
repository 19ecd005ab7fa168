// The base of everything that is seen: a rectangle in its parent, with colours, messages and a Qt widget under it.
#pragma once

#include <QWidget>
#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

#include "common/text.h"
#include "platform/toolkit/fx_event.h"
#include "platform/toolkit/fx_id.h"
#include "platform/toolkit/fx_options.h"
#include "platform/toolkit/fx_stock_color.h"

class FXComposite;
class FXDC;
class FXFont;
class FXHost;
class FXIcon;
class FXWindow;
class FXShell;
struct FXRectangle;
class QEvent;

/// A row, block or cell inside a window, as screen readers find it.
struct FXAccessibleItem {
  Common::WString text;
  int x = 0, y = 0, width = 0, height = 0;  // in the window
  bool selectable = false, selected = false, focused = false, enabled = true;
  bool checkable = false, checked = false, partlyChecked = false;
  bool expandable = false, expanded = false;
};

/// Where code looks again after it has called somebody who may have deleted the window.
class FXWatch {
 public:
  explicit FXWatch(FXWindow* window);
  ~FXWatch();
  FXWatch(const FXWatch&) = delete;
  /// Watches another window, or none.
  FXWatch& operator=(FXWindow* window);
  operator FXWindow*() const { return window_; }
  FXWindow* operator->() const { return window_; }

 private:
  friend class FXWindow;
  FXWindow* window_ = nullptr;
  FXWatch* next_ = nullptr;
};

enum class FXAccessibleRole {
  none,
  pane,
  text,
  button,
  radioButton,
  checkBox,
  edit,
  progress,
  slider,
  list,
  tree,
  header,
  menu,
  dialog
};

/// Made with new, owned by its parent. The widget under it lives from create() to destroy().
///
/// Sizes: a parent asks getDefaultWidth() and then getDefaultHeight() for the width that it is going to give. recalc()
/// reports that the answers changed; the layout follows once, later. Everything is in logical pixels.
class FXWindow : public FXId {
  FXDECLARE(FXWindow)

 public:
  /// Without parent and application: for classes that are made by name.
  FXWindow() = default;
  FXWindow(FXComposite* parent, std::uint32_t options, int x = 0, int y = 0, int width = 0, int height = 0);
  ~FXWindow() override;
  FXWindow(const FXWindow&) = delete;
  FXWindow& operator=(const FXWindow&) = delete;

  // Its place among the windows
  FXWindow* getParent() const { return parent_; }
  /// The parent, or the window that a dialog, menu or tooltip belongs to.
  FXWindow* getOwner() const { return owner_; }
  virtual void setOwner(FXWindow* owner) { owner_ = owner; }
  FXShell* getShell();
  FXWindow* getRoot() const;
  FXWindow* getFirst() const { return children_.empty() ? nullptr : children_.front(); }
  FXWindow* getLast() const { return children_.empty() ? nullptr : children_.back(); }
  FXWindow* getNext() const;
  FXWindow* getPrev() const;
  const std::vector<FXWindow*>& children() const { return children_; }
  bool isChildOf(const FXWindow* other) const;

  // Life
  virtual void create();
  virtual void destroy();
  bool created() const { return hasFlag(FLAG_CREATED); }
  virtual void show();
  virtual void hide();
  /// Its own flag; isVisible() asks the parents too.
  bool shown() const { return hasFlag(FLAG_SHOWN); }
  bool isVisible() const;
  virtual void enable();
  virtual void disable();
  bool isEnabled() const { return hasFlag(FLAG_ENABLED); }

  // Geometry
  int getX() const { return x_; }
  int getY() const { return y_; }
  int getWidth() const { return width_; }
  int getHeight() const { return height_; }
  virtual int getDefaultWidth();
  virtual int getDefaultHeight(int width = 0);
  virtual int getMinimalWidth();
  virtual int getMinimalHeight(int width = 0);
  virtual int getMaxWidth();
  virtual void move(int x, int y);
  virtual void resize(int width, int height);
  virtual void position(int x, int y, int width, int height);
  /// Its sizes may have changed: the shell lays out once, later.
  virtual void recalc();
  virtual void layout();
  /// In front of its siblings; for a shell, in front of the other windows.
  virtual void raise();
  void lower();
  void clientToScreen(int& x, int& y) const;
  void screenToClient(int& x, int& y) const;

  // Painting
  void update();
  void update(int x, int y, int width, int height);
  virtual void paint(FXDC& dc, const FXRectangle& area);
  /// Paints the window and its children into any context, for printing and pictures.
  void paintProc(FXDC& dc, const FXRectangle& area);
  virtual void doPrint(FXDC& dc);
  void scroll(int x, int y, int width, int height, int dx, int dy);
  virtual void setBackColor(const FXStockColor& color);
  const FXStockColor& getBackColor() const { return backColor_; }
  void setTransparent(bool transparent = true);
  bool isTransparent() const { return hasFlag(FLAG_TRANSPARENT); }

  // Update pass: a shown window gets refresh() with the flags that were added since, and asks its target by SEL_UPDATE
  virtual void refresh(std::uint32_t flags);
  void addRefreshFlags(std::uint32_t flags);

  // Keys and the pointer
  virtual bool canFocus() const;
  /// Whether Tab stops here. Of a group of radio buttons only one does.
  virtual bool isTabStop() const { return canFocus(); }
  virtual void setFocus();
  /// The focus came by Tab, or backwards.
  virtual void tabbedInto(bool /*backward*/) {}
  bool hasFocus() const { return hasFlag(FLAG_FOCUSED); }
  /// For the access key of a caption: gives the focus to the control behind it.
  long focusBehind(void* event);
  /// Alt and this key reach the window as SEL_KEYPRESS and SEL_KEYRELEASE with ID_HOTKEY.
  void addHotKey(std::uint32_t code);
  void removeHotKey(std::uint32_t code);
  void grab();
  void ungrab();
  bool grabbed() const;
  void getCursorPosition(int& x, int& y, std::uint32_t& state) const;
  bool underCursor() const;
  void setDefaultCursor(int cursor);
  void setDragCursor(int cursor);

  // Clipboard and selection: the text is asked for when somebody wants it, by SEL_CLIPBOARD_REQUEST or
  // SEL_SELECTION_REQUEST, and handed over by setDNDText
  enum DragType : unsigned { stringType = 1 };
  enum class DNDOrigin { clipboard, selection };
  bool acquireClipboard(DragType type = stringType);
  bool acquireSelection(DragType type = stringType);
  void releaseSelection();
  bool hasSelection() const;
  void setDNDText(DNDOrigin origin, Common::WStringView text);

  // Messages
  FXObject* getTarget() const { return target_; }
  void setTarget(FXObject* target) { target_ = target; }
  unsigned getSelector() const { return selector_; }
  void setSelector(unsigned id) { selector_ = id; }
  /// Sends a message with this window's own identifier; 0 without target.
  long tellTarget(unsigned type, void* data = nullptr);

  // State
  std::uint32_t getOptions() const { return options_; }
  virtual void setOptions(std::uint32_t options);
  std::uint32_t getFlags() const { return flags_; }
  bool hasFlag(std::uint32_t flag) const { return (flags_ & flag) != 0; }
  void setFlag(std::uint32_t flag, bool on = true) { flags_ = on ? flags_ | flag : flags_ & ~flag; }
  virtual Common::WString getText() const;

  // Settings
  virtual bool readSettings();
  virtual void writeSettings();

  // Screen readers
  virtual FXAccessibleRole accessibleRole() const;
  /// What has no text of its own is named by setAccessibleName, or by the label in front of it.
  virtual Common::WString accessibleName() const;
  void setAccessibleName(Common::WStringView name) { accessibleName_ = name; }
  virtual int accessibleItemCount() const { return 0; }
  /// Item -1 is the window itself, when it can be checked.
  virtual FXAccessibleItem accessibleItem(int index) const;
  /// The reader's user presses an item, or the window itself.
  virtual void accessiblePress(int index);
  /// The same in its turn, as a click comes: not to a window that is off, or that a modal one holds back.
  void postAccessiblePress(int index);
  /// What a bar or a field shows besides its name.
  virtual Common::WString accessibleValue() const { return {}; }
  /// Tells the reader that the cursor went to an item, or that the value is another.
  void accessibleFocus(int index);
  void accessibleValueChanged();

  /// The Qt widget while the window is created: for tests, and for what only Qt can do.
  QWidget* widget() const { return widget_.get(); }

  long onKeyPress(FXObject*, FXSelector, void*);
  long onKeyRelease(FXObject*, FXSelector, void*);
  long onLeftBtnPress(FXObject*, FXSelector, void*);
  long onLeftBtnRelease(FXObject*, FXSelector, void*);
  long onMiddleBtnPress(FXObject*, FXSelector, void*);
  long onMiddleBtnRelease(FXObject*, FXSelector, void*);
  long onRightBtnPress(FXObject*, FXSelector, void*);
  long onRightBtnRelease(FXObject*, FXSelector, void*);
  long onMotion(FXObject*, FXSelector, void*);
  long onEnter(FXObject*, FXSelector, void*);
  long onLeave(FXObject*, FXSelector, void*);
  long onFocusIn(FXObject*, FXSelector, void*);
  long onFocusOut(FXObject*, FXSelector, void*);
  long onFocusSelf(FXObject*, FXSelector, void*);
  long onUngrabbed(FXObject*, FXSelector, void*);
  long onClipboardLost(FXObject*, FXSelector, void*);
  long onClipboardGained(FXObject*, FXSelector, void*);
  long onClipboardRequest(FXObject*, FXSelector, void*);
  long onSelectionLost(FXObject*, FXSelector, void*);
  long onSelectionGained(FXObject*, FXSelector, void*);
  long onSelectionRequest(FXObject*, FXSelector, void*);
  long onUpdate(FXObject*, FXSelector, void*);
  long onDocumentChanged(FXObject*, FXSelector, void*);
  long onParentShown(FXObject*, FXSelector, void*);
  long onDisplayChanged(FXObject*, FXSelector, void*);
  long onSettingChanged(FXObject*, FXSelector, void*);
  long onQueryTip(FXObject*, FXSelector, void*);
  long onQueryHelpText(FXObject*, FXSelector, void*);
  long onCmdShow(FXObject*, FXSelector, void*);
  long onCmdHide(FXObject*, FXSelector, void*);
  long onCmdToggleShown(FXObject*, FXSelector, void*);
  long onUpdToggleShown(FXObject*, FXSelector, void*);
  long onCmdEnable(FXObject*, FXSelector, void*);
  long onCmdDisable(FXObject*, FXSelector, void*);

 protected:
  /// A window on the screen itself.
  FXWindow(FXApp* app, FXWindow* owner, std::uint32_t options, int x, int y, int width, int height);

  /// Makes the widget. Windows that paint themselves keep the plain one; text fields and the like bring Qt's.
  virtual std::unique_ptr<QWidget> makeWidget();
  /// Lets the Qt class under the window handle a message that came from Qt. Whether it did.
  bool passToQt(const FXEvent* event);
  /// Whether the update pass comes to it: to all that are shown.
  virtual bool wantsUpdate() const { return shown() && created(); }
  /// Runs what a signal of a Qt class asks for; errors take the way that all take.
  void callFromQt(const std::function<void()>& function);
  /// Whether the window used the turn of the wheel, in eighths of a degree.
  virtual bool scrollWheel(int dx, int dy);
  /// The name that was set, or the text of the label in front.
  Common::WString captionName() const;
  /// What the window manager did to a shell. Whether Qt's own handling is to be left out.
  virtual bool frameEvent(QEvent* event);
  /// Takes over what the window manager gave, without telling it.
  void setPlace(const FXRectangle& place);
  /// The mouse is held no more, though its button is still down.
  void loseGrab();

 private:
  friend class FXApp;
  friend class FXHost;
  friend class FXWatch;

  bool acquire(DNDOrigin origin);
  void updatePass();
  void pointerOver(bool over);
  bool pressHotKey(FXEvent& event);
  void applyGeometry();
  void tellChildrenShown(bool shown);

  FXWindow* parent_ = nullptr;
  FXWindow* owner_ = nullptr;
  std::vector<FXWindow*> children_;
  std::unique_ptr<QWidget> widget_;
  FXWatch* watches_ = nullptr;
  FXObject* target_ = nullptr;
  unsigned selector_ = 0;
  std::uint32_t flags_ = FLAG_ENABLED | FLAG_UPDATE | FLAG_DIRTY;
  std::uint32_t options_ = 0;
  std::uint32_t refreshFlags_ = 0;
  int x_ = 0, y_ = 0, width_ = 0, height_ = 0;
  int defaultCursor_ = CURSOR_ARROW, dragCursor_ = CURSOR_ARROW;
  FXStockColor backColor_ = FXStockColor::follow(FXCOLOR_FACE);
  Common::WString accessibleName_;
};
