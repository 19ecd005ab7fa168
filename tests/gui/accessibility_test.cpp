// Somebody who can't see the dialogs hears all that is in them.
#include <gmock/gmock.h>

#include "gallery/dialogs.h"
#include "gui/app_test.h"
#include "toolkit/accessible_tree.h"

namespace {

// Opens the sample dialogs and lists one by one and looks through what they offer to a screen
// reader.
class AccessibilityTest : public AppTestOf<FXQuorvexApp> {};

TEST_F(AccessibilityTest, EverythingInADialogHasAName) {
  for (const auto& samples : {sampleDialogs(), sampleLists()}) {
    for (const SampleDialog& sample : samples) {
      // The pointer lives for one pass, so a dialog is destroyed before the next is made.
      const std::unique_ptr<FXTopWindow> dialog = sample.make();
      open(*dialog);
      const std::string title = Common::toUtf8(dialog->getTitle());
      EXPECT_THAT(namelessThings(*dialog), testing::IsEmpty()) << title;
      EXPECT_EQ(accessibleThings(*dialog).front().name, title);
    }
  }
}

}  // namespace
