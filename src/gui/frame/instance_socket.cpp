#include "gui/frame/instance_socket.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

#include <chrono>
#include <cstdlib>
#include <filesystem>

#include "common/error.h"
#include "platform/linux/desktop_user.h"
#include "platform/linux/state_folder.h"

namespace {

constexpr std::size_t longest = 64 * 1024;
constexpr auto startTime = std::chrono::seconds(10);  // until an instance that is starting listens

namespace fs = std::filesystem;

/// Where an instance with root's rights has its socket, for those without to find.
const fs::path rootFolder = "/run/salvadex";

/// Empty when there is none that only this user can change.
fs::path ownFolder() {
  const char* runtime = std::getenv("XDG_RUNTIME_DIR");
  fs::path folder;
  if (const char* chosen = std::getenv("SALVADEX_STATE"); chosen && *chosen) {
    folder = stateFolder();
  } else if (geteuid() == 0) {
    folder = rootFolder;
    mkdir(folder.c_str(), 0755);
  } else if (runtime && *runtime == '/') {
    folder = fs::path(runtime) / "salvadex";
    mkdir(folder.c_str(), 0700);
  } else {
    folder = stateFolder();
  }
  struct stat found;
  const bool ours = lstat(folder.c_str(), &found) == 0 && S_ISDIR(found.st_mode) && found.st_uid == geteuid() &&
                    !(found.st_mode & (S_IWGRP | S_IWOTH));
  return ours ? folder : fs::path();
}

std::string socketPath(const fs::path& folder, const std::string& name) {
  return (folder / (name + "-" + std::to_string(desktopUser().id))).string();
}

bool setPath(sockaddr_un& address, const std::string& path) {
  address = {};
  address.sun_family = AF_UNIX;
  if (path.size() >= sizeof address.sun_path) return false;
  path.copy(address.sun_path, path.size());
  return true;
}

/// Only root and the user whose windows these are speak to each other.
bool isTrusted(int connection) {
  ucred peer{};
  socklen_t size = sizeof peer;
  return getsockopt(connection, SOL_SOCKET, SO_PEERCRED, &peer, &size) == 0 &&
         (peer.uid == 0 || peer.uid == desktopUser().id);
}

void limitTime(int connection, int seconds) {
  const timeval time{seconds, 0};
  setsockopt(connection, SOL_SOCKET, SO_RCVTIMEO, &time, sizeof time);
  setsockopt(connection, SOL_SOCKET, SO_SNDTIMEO, &time, sizeof time);
}

/// The arguments, each with a NUL behind it. Empty ones say nothing and are left out.
bool tell(const std::string& path, const InstanceSocket::Arguments& arguments) {
  sockaddr_un address;
  if (!setPath(address, path)) return false;
  const UniqueFd connection(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
  if (!connection.isOpen()) return false;
  limitTime(connection.get(), 5);
  if (connect(connection.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0) return false;
  if (!isTrusted(connection.get())) return false;
  std::string message;
  for (const std::string& argument : arguments) {
    if (!argument.empty() && message.size() + argument.size() < longest) message += argument + '\0';
  }
  const auto sent = send(connection.get(), message.data(), message.size(), MSG_NOSIGNAL);
  if (sent != static_cast<ssize_t>(message.size()) || shutdown(connection.get(), SHUT_WR) != 0) return false;
  char answer = 0;
  // One that doesn't answer in time runs as well.
  return recv(connection.get(), &answer, 1, 0) != 0;
}

}  // namespace

bool InstanceSocket::tellRunning(const std::string& name, const Arguments& arguments) {
  return tell(socketPath(rootFolder, name), arguments) || tell(socketPath(ownFolder(), name), arguments);
}

std::unique_ptr<InstanceSocket> InstanceSocket::open(const std::string& name, const Arguments& arguments,
                                                     Handler handler) {
  std::unique_ptr<InstanceSocket> self(new InstanceSocket);
  const fs::path folder = ownFolder();
  // Without a place for the socket the program can be started twice, which is better than not at all.
  if (folder.empty()) return self;
  self->path_ = socketPath(folder, name);

  // The lock, not the socket, says who runs: it goes with its process, however that ends.
  self->lock_.reset(::open((self->path_ + ".lock").c_str(), O_RDWR | O_CREAT | O_CLOEXEC | O_NOFOLLOW, 0600));
  if (!self->lock_.isOpen()) return self;
  const auto end = std::chrono::steady_clock::now() + startTime;
  while (flock(self->lock_.get(), LOCK_EX | LOCK_NB) != 0) {
    if (tellRunning(name, arguments) || std::chrono::steady_clock::now() > end) return nullptr;
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
  }
  if (folder != rootFolder && tell(socketPath(rootFolder, name), arguments)) return nullptr;

  sockaddr_un address;
  unlink(self->path_.c_str());
  self->socket_.reset(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
  const bool listens = self->socket_.isOpen() && setPath(address, self->path_) &&
                       bind(self->socket_.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0 &&
                       chmod(self->path_.c_str(), 0600) == 0 &&
                       (geteuid() != 0 || chown(self->path_.c_str(), desktopUser().id, -1) == 0) &&
                       listen(self->socket_.get(), 4) == 0;
  if (listens) {
    self->thread_ = std::thread([instance = self.get(), handler = std::move(handler)] { instance->serve(handler); });
  }
  return self;
}

InstanceSocket::~InstanceSocket() {
  if (!thread_.joinable()) return;
  shutdown(socket_.get(), SHUT_RDWR);  // ends the wait for the next connection
  thread_.join();
  unlink(path_.c_str());
}

void InstanceSocket::serve(const Handler& handler) {
  for (;;) {
    const UniqueFd connection(accept4(socket_.get(), nullptr, nullptr, SOCK_CLOEXEC));
    if (!connection.isOpen()) {
      if (errno == EINTR || errno == ECONNABORTED) continue;
      return;
    }
    if (isTrusted(connection.get())) answer(connection.get(), handler);
  }
}

void InstanceSocket::answer(int connection, const Handler& handler) {
  limitTime(connection, 2);
  std::string message;
  char part[4096];
  ssize_t count = 0;
  while ((count = recv(connection, part, sizeof part, 0)) > 0) {
    message.append(part, count);
    if (message.size() > 2 * longest) return;
  }
  if (count < 0) return;
  Arguments arguments;
  for (std::size_t start = 0, end = 0; (end = message.find('\0', start)) != std::string::npos; start = end + 1) {
    arguments.push_back(message.substr(start, end - start));
  }
  try {
    handler(arguments);
  } catch (const Common::Error&) {
    return;  // the program is ending
  }
  const char raised = 1;
  send(connection, &raised, 1, MSG_NOSIGNAL);
}
