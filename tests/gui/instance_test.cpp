// One instance for each user.
#include "gui/app_test.h"
#include "gui/frame/instance_socket.h"

namespace {

using Arguments = InstanceSocket::Arguments;

TEST(InstanceSocket, TheSecondStartTellsTheFirst) {
  Arguments heard;
  const auto handler = [&](const Arguments& arguments) { heard = arguments; };
  auto first = InstanceSocket::open("TEST", {"one"}, handler);
  ASSERT_NE(first, nullptr);
  EXPECT_TRUE(heard.empty());
  EXPECT_EQ(InstanceSocket::open("TEST", {"two", "", "three"}, handler), nullptr);
  EXPECT_EQ(heard, (Arguments{"two", "", "three"}));
  EXPECT_NE(InstanceSocket::open("OTHER", {"four"}, handler), nullptr);
  EXPECT_EQ(heard.size(), 3u);
  first.reset();
  EXPECT_FALSE(InstanceSocket::tellRunning("TEST", {}));
  EXPECT_NE(InstanceSocket::open("TEST", {}, handler), nullptr);
}

TEST(Instance, ASecondStartBringsTheMinimisedWindowBack) {
  class App : public FXQuorvexApp {
   public:
    App() : FXQuorvexApp(u"Salvadex", u"Quorvex", "RAISE") {}
    void onOtherInstanceArgs(const Arguments& given) override { arguments = given; }
    Arguments arguments;
  } named;
  char name[] = "salvadex";
  char* arguments[] = {name, nullptr};
  named.init(1, arguments);
  FXTopWindow window(&named, u"Main", DECOR_TITLE, {0, 0, 200, 100});
  named.setMainWindow(&window);
  named.create();
  window.show(PLACEMENT_SCREEN);
  while (!window.widget()->isActiveWindow()) named.runOneEvent();
  window.minimize();
  while (!window.widget()->isMinimized()) named.runOneEvent();
  std::atomic<bool> told = false;
  std::thread second([&] {
    told = InstanceSocket::tellRunning("RAISE", {"salvadex", "again"});
    named.wakeEventLoop();
  });
  while (!told || window.widget()->isMinimized()) named.runOneEvent();
  second.join();
  EXPECT_EQ(named.arguments, (Arguments{"salvadex", "again"}));
}

}  // namespace
