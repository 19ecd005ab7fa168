// Clipboard and selection. A window owns them by name only: its text is fetched when somebody pastes.
#include <QClipboard>
#include <QMimeData>

#include "platform/toolkit/fx_app_state.h"
#include "platform/toolkit/fx_window.h"
#include "platform/toolkit/fx_wstring.h"

namespace {

using Origin = FXWindow::DNDOrigin;

QClipboard::Mode modeOf(Origin origin) {
  return origin == Origin::clipboard ? QClipboard::Clipboard : QClipboard::Selection;
}

}  // namespace

// The clipboard is given this object in place of text. A paste ends in retrieveData(), which asks
// the owning window through fetchClipboard() at that moment, so the text is as new as the paste.
// The clipboard owns the object and deletes it when other data takes its place.
class FXLazyText : public QMimeData {
 public:
  FXLazyText(FXWindow* owner, Origin origin) : owner_(owner), origin_(origin) {}
  ~FXLazyText() override {
    // 0 and 1 are the places in clipboardOwner, for clipboard and selection. clipboardLost()
    // compares the window with that place, so a report from data whose window is no longer entered
    // there does nothing.
    if (owner_) owner_->getApp()->clipboardLost(owner_, origin_ == Origin::clipboard ? 0 : 1);
  }

  bool hasFormat(const QString& type) const override { return formats().contains(type); }
  QStringList formats() const override { return {QStringLiteral("text/plain")}; }

 protected:
  QVariant retrieveData(const QString& type, QMetaType) const override {
    if (!owner_ || !hasFormat(type)) return {};
    return FXWString(owner_->getApp()->fetchClipboard(owner_, origin_ == Origin::clipboard ? 0 : 1)).toQString();
  }

 private:
  FXWatch owner_;
  const Origin origin_;
};

bool FXWindow::acquire(DNDOrigin origin) {
  if (!created()) return false;
  FXWindow*& owner = getApp()->state_->clipboardOwner[static_cast<int>(origin)];
  const bool again = owner == this;
  owner = nullptr;  // its end is told by the old data's destructor; this window loses nothing by asking twice
  QClipboard* clipboard = QGuiApplication::clipboard();
  // Without a selection on the platform, ownership is still kept in clipboardOwner: hasSelection()
  // and the GAINED event work, but nothing is offered to other programs.
  if (origin == DNDOrigin::clipboard || clipboard->supportsSelection()) {
    clipboard->setMimeData(new FXLazyText(this, origin), modeOf(origin));
  }
  owner = this;
  // A window that already was the owner gets fresh data on the clipboard but no second GAINED
  // event.
  if (!again) {
    FXEvent event;
    event.type = origin == DNDOrigin::clipboard ? SEL_CLIPBOARD_GAINED : SEL_SELECTION_GAINED;
    handle(this, fxSelector(event.type, 0), &event);
  }
  return true;
}

bool FXWindow::acquireClipboard(DragType) { return acquire(DNDOrigin::clipboard); }
bool FXWindow::acquireSelection(DragType) { return acquire(DNDOrigin::selection); }
void FXWindow::releaseSelection() {
  if (!hasSelection()) return;
  // The place is emptied before clear(), because clearing deletes the data and its destructor
  // calls clipboardLost(). That finds no match, so a window that lets go by itself gets no LOST
  // event.
  getApp()->state_->clipboardOwner[1] = nullptr;
  QClipboard* clipboard = QGuiApplication::clipboard();
  if (clipboard->supportsSelection()) clipboard->clear(QClipboard::Selection);
}
bool FXWindow::hasSelection() const { return getApp() && getApp()->state_->clipboardOwner[1] == this; }

// The answer to a REQUEST event: the text waits in clipboardText until fetchClipboard() takes it.
// Carriage returns are dropped, so "a\r\nb" becomes "a\nb".
void FXWindow::setDNDText(DNDOrigin, Common::WStringView text) {
  Common::WString& out = getApp()->state_->clipboardText;
  out = text;
  std::erase(out, u'\r');
}

void FXApp::clipboardLost(FXWindow* window, int origin) {
  if (state_->clipboardOwner[origin] != window) return;
  state_->clipboardOwner[origin] = nullptr;
  FXEvent event;
  event.type = origin == 0 ? SEL_CLIPBOARD_LOST : SEL_SELECTION_LOST;
  guard([&] { window->handle(this, fxSelector(event.type, 0), &event); });
}

// Works at once, within the call: the window's handler is to call setDNDText() before it returns.
// Clearing first means that a window that doesn't answer gives an empty text, not one left from
// before.
Common::WString FXApp::fetchClipboard(FXWindow* window, int origin) {
  state_->clipboardText.clear();
  FXEvent event;
  event.type = origin == 0 ? SEL_CLIPBOARD_REQUEST : SEL_SELECTION_REQUEST;
  event.code = FXWindow::stringType;
  guard([&] { window->handle(this, fxSelector(event.type, 0), &event); });
  return std::exchange(state_->clipboardText, {});
}

void FXApp::keepClipboard(FXWindow* closing) {
  FXWindow* owner = state_->clipboardOwner[0];
  if (!owner || (owner != closing && !owner->isChildOf(closing))) return;
  // Fetched while the owner can still answer. clipboardLost() then empties the place, so that the
  // end of the lazy data, which setText() brings about, doesn't send a second LOST event. From
  // then on the clipboard holds plain text that needs no window. The selection is not kept this
  // way.
  const Common::WString text = fetchClipboard(owner, 0);
  clipboardLost(owner, 0);
  QGuiApplication::clipboard()->setText(FXWString(text).toQString());
}

long FXWindow::onClipboardLost(FXObject*, FXSelector, void*) { return 1; }
long FXWindow::onClipboardGained(FXObject*, FXSelector, void*) { return 1; }
// 0 leaves the request unanswered, and the pasted text is then empty.
long FXWindow::onClipboardRequest(FXObject*, FXSelector, void*) { return 0; }
long FXWindow::onSelectionLost(FXObject*, FXSelector, void*) { return 1; }
long FXWindow::onSelectionGained(FXObject*, FXSelector, void*) { return 1; }
long FXWindow::onSelectionRequest(FXObject*, FXSelector, void*) { return 0; }
