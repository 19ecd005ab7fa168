// The messages that windows take by number from whoever holds them: timers, menus, mark-up, other threads.
#include <gtest/gtest.h>

#include <QImage>

#include "app/application/fxq_lu_app.h"
#include "app/disks/fxq_lu_color_control.h"
#include "app/disks/fxq_lu_graph_items.h"
#include "app/disks/fxq_lu_graph_view.h"
#include "app/disks/fxq_lu_list_view.h"
#include "app/disks/fxq_partition_list.h"
#include "gui/app_test.h"
#include "gui/dialogs/fxq_error_dialog.h"
#include "gui/dialogs/fxq_finish_dialog.h"
#include "gui/dialogs/fxq_help_popup.h"
#include "gui/dialogs/fxq_lu_lock_dialog.h"
#include "gui/dialogs/fxq_message_box.h"
#include "gui/dialogs/fxq_messenger.h"
#include "gui/dialogs/fxq_password_dialog.h"
#include "gui/dialogs/fxq_pending_dialog.h"
#include "gui/frame/fxq_splash_dialog.h"
#include "gui/message_keys.h"
#include "gui/text/fxq_text_view.h"
#include "gui/text/fxq_verb_processor.h"
#include "gui/views/fxq_choose_details_dialog.h"
#include "gui/views/fxq_combo_button.h"
#include "gui/views/fxq_follow_box.h"
#include "gui/views/fxq_list_view.h"
#include "gui/views/fxq_preview.h"
#include "gui/views/fxq_simple_list.h"
#include "gui/views/fxq_sizer.h"
#include "gui/wizard/fxq_wizard_choose_page.h"
#include "gui/wizard/fxq_wizard_dialog.h"
#include "gui/wizard/my_gradient_frame.h"
#include "platform/toolkit/fx_dc.h"

namespace {

// What the tests expect of one class. Another class with a message map needs only a line in the
// table below.
struct Class {
  // Compared by address, so it has to be the class's own object and not a copy.
  const FXMetaClass& meta;
  const FXMetaClass& base;
  // Keys are separated by spaces, each a message type and an id or a range of ids, as fxSelector()
  // takes them. Only the class's own are listed: FXQSplashDialog has none, although its base
  // FXQProgressDialog has 26:0.
  const char* keys;  // for expectKeys()
  // False lifts the demand that make() returns an object; it doesn't demand a null.
  bool isMadeByName = true;
};
// Ranges that touch are still separate entries, such as 33:72-77 and 33:78-1078 of FXQIconList,
// and an id handled alone, such as 33:2080, stands by itself. When a message id gets another
// number, the keys here must follow.
const Class classes[] = {
    {FXQuorvexApp::metaClass, FXApp::metaClass, "53:4 58:8", false},
    {FXQMessageBox::metaClass, FXDialogBox::metaClass, "", false},
    {FXQMessageBoxImpl::metaClass, FXQMessageBox::metaClass, "33:72 33:70 33:74-32841 53:74 9:0", false},
    {FXQFinishDialog::metaClass, FXDialogBox::metaClass, ""},
    {FXQListView::metaClass, FXScrollArea::metaClass, "33:63 32:63 33:65 41:66 40:66 38:66 33:41"},
    {FXQListViewItem::metaClass, FXListItem::metaClass, ""},
    {FXQList::metaClass, FXList::metaClass, "9:0 32:31"},
    {FXQListTooltip::metaClass, FXTooltip::metaClass, "32:0 53:64 32:31"},
    {FXQHeader::metaClass, FXHeader::metaClass, "7:0 8:0 33:41 32:64-1064 33:64-1064 33:1065"},
    {FXQHeaderItem::metaClass, FXHeaderItem::metaClass, ""},
    {FXQBrowserItem::metaClass, FXObject::metaClass, "", false},
    {FXQBrowser::metaClass, FXQDocument::metaClass,
     "41:0 40:0 33:10063 40:10064 32:10065 32:10066 58:10067 38:61 42:61 44:61", false},
    {FXQTerminal::metaClass, FXObject::metaClass, ""},
    {FXQContainer::metaClass, FXQTerminal::metaClass, ""},
    {FXQContainerWindow::metaClass, FXScrollArea::metaClass, "82:0"},
    {FXQBrowserViewItem::metaClass, FXQTerminal::metaClass, ""},
    {FXQBrowserViewGroup::metaClass, FXQContainer::metaClass, ""},
    {FXQBrowserView::metaClass, FXQContainerWindow::metaClass,
     "12:0 13:0 3:0 41:61 40:61 44:61 42:61 39:61 32:32 32:31 8:0 33:36 34:0 35:0 33:63 33:64 33:69 33:70 33:65 33:66 "
     "33:67 33:68"},
    {FXQIconList::metaClass, FXQBrowserView::metaClass,
     "33:71 38:71 42:71 44:71 32:71 1:0 2:0 32:72-77 33:72-77 32:78-1078 33:78-1078 32:1079-2079 33:1079-2079 33:2080 "
     "33:2081 33:2084 81:0 82:0 3:0 8:0 12:0 13:0 9:0 11:0 59:0 41:61 40:61 44:61 33:2085 34:0 48:0 47:0 33:2082 "
     "32:2082 33:2083 32:2083 38:2086 20:2086 33:2087 33:64 33:69 33:70 33:65 33:66 33:67 33:68 32:32 32:31"},
    {FXQIconItem::metaClass, FXQBrowserViewItem::metaClass, ""},
    {FXQIconGroup::metaClass, FXQBrowserViewGroup::metaClass, ""},
    {FXQSimpleList::metaClass, FXQIconList::metaClass, ""},
    {FXQChooseDetailsDialog::metaClass, FXDialogBox::metaClass, "33:73 33:74 33:71"},
    {FXQPreview::metaClass, FXPacker::metaClass, "", false},
    {FXQSimplePreview::metaClass, FXQPreview::metaClass, "33:63"},
    {FXQPreviewPanel::metaClass, FXComposite::metaClass, "53:63 33:62"},
    {FXQSizer::metaClass, FXSlider::metaClass, ""},
    {FXQFollowBox::metaClass, FXFrame::metaClass, "9:0 3:0 4:0 33:21 33:26 33:24 33:29"},
    {FXQComboButton::metaClass, FXMenuButton::metaClass, "10:0 11:0 3:0 4:0 1:0 2:0 33:40 33:0"},
    {FXQExplorerComboButton::metaClass, FXQComboButton::metaClass, "7:0"},
    {FXQProgressDialog::metaClass, FXDialogBox::metaClass, "26:0", false},
    {FXQSplashDialog::metaClass, FXQProgressDialog::metaClass, "", false},
    {FXQErrorDialog::metaClass, FXDialogBox::metaClass, "33:72 33:73 33:74 57:0 20:0"},
    {FXQHelpPopup::metaClass, FXPopup::metaClass, "3:1064 4:1064 3:0 4:0 5:0 6:0 7:0 8:0"},
    {FXQPasswordDialog::metaClass, FXDialogBox::metaClass, "33:71"},
    {FXQDocument::metaClass, FXDocument::metaClass, "16:0 17:0"},
    {FXQTextView::metaClass, FXScrollArea::metaClass,
     "9:0 11:0 32:0 12:0 13:0 3:0 4:0 33:63 1:0 2:0 1:38 2:38 81:0 82:0 32:31 33:64 55:0 56:0 57:0 21:0 22:0 23:0 15:0 "
     "33:66 53:15 7:0 33:65"},
    {FXQIconAnimation::metaClass, FXWindow::metaClass, "53:63 33:62"},
    {FXQExplorerToolbarPanel::metaClass, FXHorizontalFrame::metaClass, "32:64-66 33:64-66 32:67 33:67 33:68 33:69 7:0"},
    {FXQExplorerToolbar::metaClass, FXToolbar::metaClass, "7:0 33:28 32:3"},
    {FXQExplorerButton::metaClass, FXButton::metaClass, "7:0 33:23"},
    {FXQVerbProcessorCore::metaClass, FXObject::metaClass, "32:1-10000 33:1-10000"},
    {FXQLuLockDialog::metaClass, FXDialogBox::metaClass, "33:72 33:73-78"},
    {FXQPendingDialog::metaClass, FXDialogBox::metaClass,
     "1:0 26:0 33:83 33:70 33:72 33:73 33:74 33:75 33:77 33:78 33:79 33:76 33:81 58:81 33:80 33:84 33:82"},
    {FXQWizardDialog::metaClass, FXDialogBox::metaClass,
     "26:0 33:72 33:73 33:63 33:70 33:76 33:77 32:10079-20079 33:10079-20079 38:10079-20079 33:33 33:34"},
    {MyGradientFrame::metaClass, FXPacker::metaClass, ""},
    {FXQWizardPage::metaClass, FXId::metaClass, "33:78 33:79 33:63 33:73 33:72 33:70 33:76 33:77 33:74 33:75"},
    {FXQWizardChoosePage::metaClass, FXQWizardPage::metaClass,
     "38:0 33:10000-40000 38:10000-40000 32:10000-40000 41:10000-40000 40:10000-40000"},
    {FXQMessenger::Core::metaClass, FXId::metaClass, "58:0 58:1", false},

    {FXQLuApp::metaClass, FXQuorvexApp::metaClass, "33:9 33:2 33:3 58:10", false},
    {FXQLuPendingDialog::metaClass, FXQPendingDialog::metaClass, "", false},
    {FXQBrowserWrapItem::metaClass, FXQBrowserItem::metaClass, "", false},
    {FXQLuBrowserItem::metaClass, FXQBrowserWrapItem::metaClass, "", false},
    {FXQLuBrowser::metaClass, FXQBrowser::metaClass, "38:0", false},
    {FXQLuListViewItem::metaClass, FXQIconItem::metaClass, ""},
    {FXQLuListView::metaClass, FXQIconList::metaClass, "32:32"},
    {FXQLuPartitionListItem::metaClass, FXQLuListViewItem::metaClass, ""},
    {FXQLuPartitionList::metaClass, FXQLuListView::metaClass, ""},
    {FXQLuDiskGroup::metaClass, FXQIconGroup::metaClass, "", false},
    {FXQLuDiskListItem::metaClass, FXQLuListViewItem::metaClass, ""},
    {FXQLuDiskList::metaClass, FXQLuListView::metaClass, ""},
    {FXQLuGraphView::metaClass, FXQBrowserView::metaClass, "9:0 1:0 2:0 32:31 81:0"},
    {FXQLuGraphViewLine::metaClass, FXQContainer::metaClass, ""},
    {FXQLuColorControl::metaClass, FXHorizontalFrame::metaClass, "33:63"},
    {FXQPartitionListItem::metaClass, FXQListViewItem::metaClass, ""},
    {FXQPartitionList::metaClass, FXQListView::metaClass, "38:0 41:66 7:66 8:66 32:67-80 33:67-80"},
};

// Needs no application, unlike the test below: apart from one timer client it makes no objects.
TEST(MessageMaps, HaveAHandlerForEachKey) {
  for (const Class& c : classes) {
    EXPECT_EQ(c.meta.base, &c.base) << c.meta.name;
    // The lookup by name must lead back to the same object. If two classes shared a name, at least
    // one of them would fail here.
    EXPECT_EQ(FXMetaClass::find(c.meta.name), &c.meta);
    expectKeys(c.meta, c.keys);
  }
  // This class is reached only by its registered name, so the test needs no declaration of it.
  const FXMetaClass* timerOfAnimations = FXMetaClass::find("Animation::FXAnimationTimerClient");
  // An ASSERT, because the pointer is dereferenced below. The object made here is destroyed at
  // once; it only has to exist.
  ASSERT_TRUE(timerOfAnimations && timerOfAnimations->make());
  expectKeys(*timerOfAnimations, "53:0");
  // The keys of this class jump from 72 to 74. The gap at 73 must stay without a handler and not
  // fall to a neighbour's.
  EXPECT_EQ(FXQMessageBoxImpl::metaClass.search(fxSelector(SEL_COMMAND, 73)), nullptr);
  // Here 9 is one past the single id 8, which must not match as if it began a range.
  EXPECT_EQ(FXQuorvexApp::metaClass.search(fxSelector(SEL_CHORE, 9)), nullptr);
}

class MadeByName : public AppTestOf<FXQuorvexApp> {};

// Objects from make() get no constructor arguments, so a class must cope with its default state.
// Nothing is expected of the picture; the test passes when construction, painting and destruction
// get through.
TEST_F(MadeByName, ClassesLiveAndPaintWithoutAParent) {
  // The constructor leaves the pixels uninitialised, which doesn't matter because the test never
  // looks at the result.
  QImage image(100, 100, QImage::Format_ARGB32_Premultiplied);
  const FXRectangle area = {0, 0, 100, 100};
  for (const Class& c : classes) {
    // Owned by the loop's body, so each object is destroyed before the next is made, and the
    // destructors are tried as well.
    const std::unique_ptr<FXObject> object = c.meta.make();
    if (c.isMadeByName) {
      // Ends the whole test, so the classes after a failing one aren't tried in that run.
      ASSERT_NE(object, nullptr) << c.meta.name;
    }
    // Classes that aren't windows are only made and destroyed. A null from make() is left out
    // here, too, since dynamic_cast passes it on as null.
    auto* window = dynamic_cast<FXWindow*>(object.get());
    if (!window) continue;
    // A new one for each window, so no drawing state is left over from the last. It is declared
    // after `object` and therefore gone before the window is.
    FXDC dc(image, area);
    // Called directly, with no layout requested before it, so a window has to cope with the size
    // it was constructed with.
    window->paint(dc, area);
  }
}

}  // namespace
