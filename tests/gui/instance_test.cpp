// One instance for each user.
#include <grp.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <unistd.h>

#include "gui/app_test.h"
#include "gui/frame/instance_socket.h"

namespace {

using Arguments = InstanceSocket::Arguments;

// open() gives a socket to the first start. A later one passes its arguments on and gets a null
// pointer. The handler's result is read without running events, so it has to be done before open()
// returns. Another name is another instance, and a name is free again once its socket is gone.
TEST(InstanceSocket, TheSecondStartTellsTheFirst) {
  Arguments heard;
  const auto handler = [&](const Arguments& arguments) { heard = arguments; };
  auto first = InstanceSocket::open("TEST", {"one"}, handler);
  ASSERT_NE(first, nullptr);
  EXPECT_TRUE(heard.empty());
  EXPECT_EQ(InstanceSocket::open("TEST", {"two", "", "three"}, handler), nullptr);
  EXPECT_EQ(heard, (Arguments{"two", "three"})) << "an empty one says nothing";
  EXPECT_NE(InstanceSocket::open("OTHER", {"four"}, handler), nullptr);
  EXPECT_EQ(heard.size(), 2u);
  first.reset();
  EXPECT_FALSE(InstanceSocket::tellRunning("TEST", {}));
  EXPECT_NE(InstanceSocket::open("TEST", {}, handler), nullptr);
}

/// What a function answers when a user of this number calls it.
bool runAs(uid_t user, const std::function<bool()>& function) {
  // A child does it, as a process that has given up root can't take it back. Groups go first and
  // the user last, because the earlier calls need root. _exit() skips the clean-up that belongs to
  // the parent. A child that crashes or can't become the user counts as no.
  const pid_t child = fork();
  if (child == 0) {
    const bool isUser =
        setgroups(0, nullptr) == 0 && setresgid(user, user, user) == 0 && setresuid(user, user, user) == 0;
    _exit(isUser && function() ? 1 : 0);
  }
  int status = 0;
  waitpid(child, &status, 0);
  return WIFEXITED(status) && WEXITSTATUS(status) == 1;
}

// Root runs for the user named in PKEXEC_UID. That user and root reach the instance, another user
// doesn't. The process number in the name keeps runs at the same time apart.
TEST(InstanceSocket, ThatOfRootIsForTheUserWhoseWindowItIs) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can be other users";
  constexpr uid_t user = 54321, other = 54322;
  const std::string name = "TEST" + std::to_string(getpid());
  const std::string path = "/run/salvadex/" + name + "-" + std::to_string(user);
  const QByteArray state = qgetenv("SALVADEX_STATE");
  unsetenv("SALVADEX_STATE");
  setenv("PKEXEC_UID", std::to_string(user).c_str(), 1);

  Arguments heard;
  const auto handler = [&](const Arguments& arguments) { heard = arguments; };
  auto first = InstanceSocket::open(name, {}, handler);
  EXPECT_TRUE(runAs(user, [&] { return InstanceSocket::tellRunning(name, {"theirs"}); }));
  EXPECT_EQ(heard, Arguments{"theirs"});
  EXPECT_EQ(InstanceSocket::open(name, {"root's"}, handler), nullptr);
  EXPECT_EQ(heard, Arguments{"root's"});

  EXPECT_FALSE(runAs(other, [&] { return InstanceSocket::tellRunning(name, {"another's"}); }));
  // Goes to the socket directly, so the refusal can't come from tellRunning() alone.
  EXPECT_FALSE(runAs(other, [&] {
    sockaddr_un address{AF_UNIX, {}};
    path.copy(address.sun_path, sizeof address.sun_path - 1);
    return connect(socket(AF_UNIX, SOCK_STREAM, 0), reinterpret_cast<sockaddr*>(&address), sizeof address) == 0;
  }));
  EXPECT_EQ(heard, Arguments{"root's"});

  first.reset();
  unlink((path + ".lock").c_str());
  unsetenv("PKEXEC_UID");
  qputenv("SALVADEX_STATE", state);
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
  // The second start needs a thread of its own, as this one has to run the events meanwhile.
  // Without the wake-up, runOneEvent() could wait on although told has been set.
  std::thread second([&] {
    told = InstanceSocket::tellRunning("RAISE", {"salvadex", "again"});
    named.wakeEventLoop();
  });
  while (!told || window.widget()->isMinimized()) named.runOneEvent();
  second.join();
  EXPECT_EQ(named.arguments, (Arguments{"salvadex", "again"}));
}

}  // namespace
