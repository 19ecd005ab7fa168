/*
 * Drives a program on an X screen of its own and reads its windows through a socket that is the
 * program's standard input. SetUp() brings up the screen and the window manager, and start() must
 * come before anything that looks. look() refreshes things_, which sees(), pointAt() and
 * describeScreen() read, and waitFor() repeats such looks until its condition holds or it throws.
 * Keys and mouse go the other way, through xdotool. Each look also notes how long the windows kept
 * others waiting and whether a disk image had changed before the summary showed.
 */
#include "app/walk.h"

#include <signal.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>
#include <functional>
#include <sstream>
#include <stdexcept>
#include <thread>

using namespace std::chrono_literals;

namespace {

constexpr auto patience = 100s;

/// Other tests shall not slow the windows down. It takes root's rights, and without them things go on as they are.
const std::string first = "nice -n -15 ";

template <class Condition>
bool happens(const Condition& condition, std::chrono::seconds patience) {
  const auto end = std::chrono::steady_clock::now() + patience;
  while (!condition()) {
    if (std::chrono::steady_clock::now() > end) return false;
    std::this_thread::sleep_for(20ms);
  }
  return true;
}

}  // namespace

// The parent returns at once with the child's id. In the child, “exec” lets the command take the
// shell's place, so that process_ is the command itself and the destructor's signals reach it, not
// a shell in between.
Program::Program(const std::string& command, int input) : process_(fork()) {
  if (process_ != 0) return;
  // This setting outlives exec, so the command dies even if the test crashes and no destructor
  // runs.
  prctl(PR_SET_PDEATHSIG, SIGKILL);
  if (input >= 0) dup2(input, STDIN_FILENO);
  execl("/bin/sh", "sh", "-c", ("exec " + command).c_str(), nullptr);
  // Reached only if exec fails. _exit() leaves out the exit handlers and buffered output that the
  // child has copied from the test.
  _exit(127);
}

Program::~Program() {
  if (hasEnded()) return;
  kill(process_, SIGTERM);
  if (happens([this] { return hasEnded(); }, 5s)) return;
  kill(process_, SIGKILL);
  waitpid(process_, nullptr, 0);
}

// Once waitpid() has reaped the process, a further call would fail, so ended_ keeps the answer and
// status_ stays as that call left it.
bool Program::hasEnded() { return ended_ = ended_ || waitpid(process_, &status_, WNOHANG) == process_; }
int Program::exitCode() const { return WIFEXITED(status_) ? WEXITSTATUS(status_) : -1; }

void Walk::SetUp() {
  for (const char* tool : {"Xvfb", "openbox", "xdotool"}) {
    if (outputOf(std::string("command -v ") + tool).empty()) GTEST_SKIP() << tool << " is missing";
  }
  std::filesystem::permissions(folder_.path(), std::filesystem::perms::all);
  // Notes which disks the program gets, and when.
  folder_.put("program",
              "#!/bin/sh\nprintf %s \"$SALVADEX_DISKS\" >" + folder_ / "disks" + "\nexec " SALVADEX_PROGRAM "\n");
  std::filesystem::permissions(folder_ / "program", std::filesystem::perms::all);
  screen_.emplace(first + "Xvfb -displayfd 1 -screen 0 1024x768x24 -nolisten tcp >" + folder_ / "display" +
                  " 2>/dev/null");
  // Xvfb picks a free number and ends it with a newline, which tells that it is complete: 7 and a
  // newline become “DISPLAY=:7” once pop_back() has dropped the newline.
  waitFor("the screen", [this] { return folder_.contents("display").ends_with('\n'); });
  display_ = "DISPLAY=:" + folder_.contents("display");
  display_.pop_back();
  // A window that comes while its manager starts is never shown.
  windowManager_.emplace(first + "env " + display_ + " openbox --startup 'touch " + folder_ / "managed" +
                         "' >/dev/null 2>&1");
  waitFor("the window manager", [this] { return std::filesystem::exists(folder_ / "managed"); });
}

void Walk::TearDown() {
  if (onlooker_ >= 0) close(onlooker_);
  RecordProperty("longestWork", static_cast<int>(worked_.count()));  // bench/measure shows it
  EXPECT_FALSE(!hasSeenSummary_ && hasWritten()) << "a disk was written without a summary";
  // The screen of a busy machine may keep them waiting for some time, but the disks of scripts/trouble keep them for
  // longer.
  EXPECT_LT(slept_, 5s) << "the windows waited for something";
}

void Walk::start(const std::string& settings, const std::string& user, const std::string& program) {
  // The child's end becomes its standard input by dup2(), whose duplicate isn't closed on exec.
  // The test's own end is closed there, so the program can't hold it open.
  int ends[2];
  ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends), 0);
  onlooker_ = ends[0];
  const timeval longest = {std::chrono::seconds(patience).count(), 0};
  setsockopt(onlooker_, SOL_SOCKET, SO_RCVTIMEO, &longest, sizeof longest);
  const std::string own = folder_ / "own";
  outputOf("mkdir -m 700 " + own + (user.empty() ? "" : "; chown " + user + " " + own));
  // Now and then Qt's thread for D-Bus still holds a message when the program ends. Leaks of our own show in the tests
  // that open windows themselves.
  program_.emplace(first + (user.empty() ? "" : "setpriv --reuid " + user + " --clear-groups ") +
                       "env -u SALVADEX_DISKS ASAN_OPTIONS=$ASAN_OPTIONS:detect_leaks=0 " + display_ +
                       " QT_QPA_PLATFORM=xcb DBUS_SESSION_BUS_ADDRESS=disabled: QT_QPA_GENERIC_PLUGINS=onlooker" +
                       " QT_PLUGIN_PATH=" ONLOOKER_FOLDER " HOME=" + own + " XDG_RUNTIME_DIR=" + own +
                       " SALVADEX_STATE=" + own + " " + settings + " " +
                       (program.empty() ? folder_ / "program" : program) + " >" + folder_ / "log" + " 2>&1",
                   ends[1]);
  // With this copy left open, recv() in look() would wait for its whole timeout instead of
  // noticing that the program has ended.
  close(ends[1]);
}

// Throws instead of using ASSERT, which would leave only this function and let the test go on.
void Walk::waitFor(const std::string& what, const std::function<bool()>& condition) {
  if (!happens(condition, patience)) throw std::runtime_error("missing: " + what + "\n" + describeScreen());
}

std::string Walk::describeScreen() const {
  std::string all = "on the screen:\n";
  for (const Thing& thing : things_) all += (thing.isEnabled ? "  " : "  (off) ") + thing.text + "\n";
  return all + folder_.contents("log");
}

bool Walk::hasWritten() const {
  namespace fs = std::filesystem;
  std::istringstream disks(folder_.contents("disks"));
  for (std::string disk; std::getline(disks, disk, ':');) {
    // Drops what follows a comma: “a.img,x” becomes “a.img”. Without a comma find() gives npos,
    // and min() keeps the whole name.
    disk.resize(std::min(disk.size(), disk.find(',')));
    // Block devices aren't regular files and are passed over. The note in “disks” dates from the
    // program's start, so a later time means a later write.
    if (fs::is_regular_file(disk) && fs::last_write_time(disk) > fs::last_write_time(folder_ / "disks")) return true;
  }
  return false;
}

void Walk::look(const std::string& picture) {
  const bool wasWritten = hasWritten();  // by now, for the answer may come before a click on Proceed is heard
  const std::string question = picture + "\n";
  std::string answer;
  // length first holds the result of send(), so a failed send skips recv() and throws below. The
  // answer may come in several parts and ends with an empty line.
  for (ssize_t length = send(onlooker_, question.data(), question.size(), MSG_NOSIGNAL); !answer.ends_with("\n\n");) {
    char part[4096];
    if (length > 0) length = recv(onlooker_, part, sizeof part, 0);
    if (length <= 0) throw std::runtime_error("The program doesn't answer any more.\n" + describeScreen());
    answer.append(part, static_cast<std::size_t>(length));
  }
  std::istringstream lines(answer);
  long worked, slept;
  lines >> worked >> slept;
  lines.ignore();
  things_.clear();
  // Each line holds state, x, y and text with tabs between: on, 512, 384, Next becomes an enabled
  // thing at “512 384”. The empty line at the end has no tab and so ends the loop.
  for (std::string state, x, y, text; std::getline(lines, state, '\t') && std::getline(lines, x, '\t') &&
                                      std::getline(lines, y, '\t') && std::getline(lines, text);) {
    things_.push_back({text, state == "on", x + " " + y});
    if (text.find("Nothing has been written yet") == text.npos) continue;
    hasSeenSummary_ = true;
    if (wasWritten) throw std::runtime_error("A disk was written before Proceed.\n" + describeScreen());
  }
  // It may take its time until the first window stands.
  if (!isShown_) {
    isShown_ = !things_.empty();
    return;
  }
  worked_ = std::max(worked_, std::chrono::milliseconds(worked));
  slept_ = std::max(slept_, std::chrono::milliseconds(slept));
}

// Looks just once and doesn't wait, so a false answer tells something only after see() has found
// the window meant.
bool Walk::sees(const std::string& text) {
  look();
  return std::ranges::any_of(things_, [&](const Thing& thing) { return thing.text.find(text) != text.npos; });
}

void Walk::see(const std::string& text) {
  waitFor(text, [&] { return sees(text); });
  if (const char* folder = std::getenv("SALVADEX_PICTURES")) {
    std::string name = testing::UnitTest::GetInstance()->current_test_info()->name();
    std::ranges::replace(name, '/', '-');
    look(std::string(folder) + "/" + name + "-" + std::to_string(++pictures_) + ".png");
  }
}

void Walk::pointAt(const std::string& text) {
  std::string place;
  // The commas around both texts let only whole items match: “Older” is found in “Will be
  // restored, Older”, but “Old” is not. If several things match, the last one is taken.
  waitFor(text + " that can be pressed", [&] {
    look();
    for (const Thing& thing : things_) {
      // Rows and blocks say all that they hold, with commas between.
      if (thing.isEnabled && (", " + thing.text + ", ").find(", " + text + ", ") != text.npos) place = thing.place;
    }
    return !place.empty();
  });
  act("mousemove " + place);
}

void Walk::press(const std::string& text) {
  pointAt(text);
  act("click 1");
}

void Walk::pass(const std::vector<std::string>& pages) {
  for (const std::string& page : pages) {
    // The page before may have a Next as well, so the text must be there first, or the click could
    // hit the wrong page.
    see(page);
    press("Next");
  }
}

void Walk::chooseFirstPlace() {
  pass({"Nothing is written to your disks"});
  press("Let me choose");
  pass({"How do you want to search?"});
  see("Where shall the search look?");
  type("space Return");
}

void Walk::startInTrouble(const std::string& trouble) {
  start("SALVADEX_PROGRAM=" + folder_ / "program" + " TROUBLE_FOLDER=" + folder_.path(), {},
        SALVADEX_SCRIPTS "/trouble " + trouble);
}

void Walk::act(const std::string& commands) { outputOf(display_ + " xdotool " + commands); }

void Walk::type(const std::string& keys) { act("key " + keys); }

void Walk::seeEnd(int exitCode) {
  waitFor("the end", [this] { return program_->hasEnded(); });
  // The exit code counts only after hasEnded() has filled status_, which reads as 0 until then.
  EXPECT_EQ(program_->exitCode(), exitCode) << folder_.contents("log");
}
