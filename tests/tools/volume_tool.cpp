// Reads and changes the files of a volume through the program's own drivers. docs/drivers.md lists its commands.
#include <fcntl.h>

#include <charconv>
#include <functional>
#include <iostream>
#include <map>
#include <vector>

#include "common/control_requests.h"
#include "engine/files/open_partition.h"
#include "engine/lu_api.h"
#include "engine/model/computer.h"
#include "engine/model/model.h"
#include "platform/linux/disks/drive.h"
#include "platform/linux/win32_file.h"
#include "processor/error_format.h"

namespace {

using Common::Error;
using Common::WString;
using Fields = std::vector<std::string>;

// The values rise with severity, because runCommands() takes the larger of two.
enum ExitCode { allWell = 0, somethingFailed = 1, wrongUse = 2 };
// Thrown for a faulty command or command line, unlike Error, which tells that a well-formed
// command failed.
struct WrongUse {
  std::string what;
};

// The whole text must be a decimal number that fits: "", "-1", "12x" and an overflow all throw
// WrongUse.
std::uint64_t number(const std::string& text) {
  std::uint64_t value = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
  if (error != std::errc() || end != text.data() + text.size()) throw WrongUse{"no number: " + text};
  return value;
}

// Tabs and line ends separate the output's fields and lines, so control characters in a name
// become "?". Bytes above 0x7F stay, which keeps UTF-8 whole. Null gives an empty text.
std::string printable(const char16_t* text) {
  std::string narrow = text ? Common::toUtf8(text) : "";
  std::ranges::replace_if(
      narrow, [](unsigned char c) { return c < ' ' || c == 0x7F; }, '?');
  return narrow;
}

// Prints the error and then each of its causes, one a line. It prints nothing for success, so
// callers needn't test first.
void explain(const Error& error) {
  for (Error part = error; part.failed(); part = part.cause()) {
    std::cerr << std::hex << part.code() << std::dec << ": " << Processor::getFileSystemErrorText(part).toUtf8()
              << '\n';
  }
}

// The drivers' objects keep an error instead of throwing it. This turns it into an exception, and
// so must follow each call whose result is used.
void check(file_object& object) {
  if (object.hasError()) throw object.takeError();
}

std::unique_ptr<rio_file> openHostFile(const std::string& path, int flags) {
  UniqueFd file(open(path.c_str(), flags | O_CLOEXEC, 0666));
  if (!file.isOpen()) throw hostFileError(errno, Common::ErrorCode::fileWrongKind);
  return std::make_unique<win32_file>(std::move(file));
}

// A piece shorter than asked for marks the end. 1.5 MiB take two reads; exactly 2 MiB take a
// third, which gives nothing and writes nothing. The buffer is static and shared by all calls, so
// two copies must not run at once.
void copy(i_file& from, o_file& to) {
  constexpr std::size_t pieceSize = 1 << 20;
  static Fdisk::AlignedBuffer piece(pieceSize);
  for (std::size_t length = pieceSize; length == pieceSize;) {
    from.read(piece.data(), pieceSize, length);
    // Comes before the write, so that nothing from a failed read reaches the target.
    check(from);
    std::size_t written = 0;
    if (length != 0) to.write(piece.data(), length, written);
    check(to);
    // A short write without an error counts as a full disk.
    if (written != length) throw FileDiskFull();
  }
}

// Looks a command up by its first field and runs it on the root folder, which must outlive the
// session. The table's functions hold this, so a session must not be copied or moved.
class Session {
 public:
  explicit Session(rio_dir& root) : root_(root) {}

  void run(const Fields& fields) {
    const auto found = commands_.find(fields[0]);
    if (found == commands_.end() || fields.size() != found->second.arguments + 1) {
      // A wrong number of arguments gets the same message as an unknown command.
      throw WrongUse{"no such command: " + fields[0]};
    }
    // An error left by an earlier command must not be blamed on this one by the check at the end.
    root_.takeError();
    found->second.run(fields);
    // Catches the failures of commands such as mkdir and mv, which only call the root and check
    // nothing themselves.
    check(root_);
  }

 private:
  struct Command {
    std::size_t arguments;
    std::function<void(const Fields&)> run;
  };
  /// A text that lives until the end of the call that it is made for.
  struct Wide {
    explicit Wide(const std::string& narrow) : text(Common::fromUtf8(narrow)) {}
    operator const char16_t*() const { return text.c_str(); }
    WString text;
  };

  // The argument is evaluated first, so the opening has already happened when the root is checked
  // for its error.
  template <class Object>
  std::unique_ptr<Object> opened(std::unique_ptr<Object> object) {
    check(root_);
    return object;
  }

  void info() {
    FileSystemNameRequest name;
    root_.control(name);
    check(root_);
    std::uint64_t total = 0, free = 0, available = 0;
    root_.sizes(total, free, available);
    check(root_);
    std::array<char16_t, 256> label{};
    root_.label(label.data(), label.size());
    check(root_);
    std::cout << printable(name.name.c_str()) << '\t' << total << '\t' << free << '\t' << printable(label.data())
              << '\n';
  }

  // Junctions count as links too, so list() prints their target. Whatever is neither link, file
  // nor directory is "o".
  static char kindOf(std::uint32_t type) {
    using namespace EntryKind;
    if (type == linkToFile || type == linkToDirectory || type == junction) return 'l';
    return type == file ? 'f' : type == directory ? 'd' : 'o';
  }

  void list(const std::string& path) {
    const auto directory = opened(root_.openDir(Wide(path)));
    // The end of the folder arrives as an error as well: fileEnd is the normal way out of the
    // loop, and any other error is thrown after it.
    const i_dir::Iter entry = directory->list();
    check(*directory);
    for (; !entry->hasError(); entry->next()) {
      const char kind = kindOf(entry->type());
      // The parentheses make a string first; kind + '\t' would add two numbers.
      std::string line = kind + ('\t' + std::to_string(entry->size())) + '\t' + printable(entry->name());
      if (kind == 'l') line += '\t' + printable(entry->linkTarget());
      // The line is printed only after this, so an entry whose data can't be read leaves no half
      // line.
      check(*entry);
      std::cout << line << '\n';
    }
    if (entry->error().code() != Common::ErrorCode::fileEnd) check(*entry);
  }

  void get(const std::string& path, const std::string& hostFile) {
    // Opened before the host file, so that a wrong path neither creates nor empties anything on
    // the host.
    const auto file = opened(root_.openRead(Wide(path)));
    copy(*file, *openHostFile(hostFile, O_WRONLY | O_CREAT | O_TRUNC));
  }

  void put(const std::string& hostFile, const std::string& path) {
    // Opened first, so that a missing host file creates nothing on the volume.
    const auto source = openHostFile(hostFile, O_RDONLY);
    copy(*source, *opened(root_.create(Wide(path))));
  }

  void write(const std::string& hostFile, const std::string& path, std::uint64_t offset) {
    const auto source = openHostFile(hostFile, O_RDONLY);
    const auto file = opened(root_.openReadWrite(Wide(path)));
    // Not checked here: copy() checks the target after its first piece, even if the source is
    // empty.
    file->seek(offset);
    copy(*source, *file);
  }

  void truncate(const std::string& path, std::uint64_t size) {
    const auto file = opened(root_.openReadWrite(Wide(path)));
    file->setSize(size);
    check(*file);
  }

  void map(const std::string& path, std::uint64_t offset) {
    const auto file = opened(root_.openRead(Wide(path)));
    file->seek(offset);
    FileSectorsRequest sectors;
    file->control(sectors);
    check(*file);
    std::cout << sectors.sector << '\t' << sectors.count << '\n';
  }

  void sync() {
    WriteBackRequest request;
    root_.control(request);
  }

  rio_dir& root_;
  // The number must match the highest index that the function uses, since run() tests only this
  // count and the functions index without a test. ln and symlink name the existing path first and
  // the new one second, while the calls take them the other way round.
  const std::map<std::string, Command> commands_ = {
      {"info", {0, [this](const Fields&) { info(); }}},
      {"ls", {1, [this](const Fields& f) { list(f[1]); }}},
      {"get", {2, [this](const Fields& f) { get(f[1], f[2]); }}},
      {"put", {2, [this](const Fields& f) { put(f[1], f[2]); }}},
      {"write", {3, [this](const Fields& f) { write(f[1], f[2], number(f[3])); }}},
      {"truncate", {2, [this](const Fields& f) { truncate(f[1], number(f[2])); }}},
      {"mkdir", {1, [this](const Fields& f) { root_.makeDir(Wide(f[1])); }}},
      {"rmdir", {1, [this](const Fields& f) { root_.removeDir(Wide(f[1])); }}},
      {"rm", {1, [this](const Fields& f) { root_.removeFile(Wide(f[1])); }}},
      {"mv", {2, [this](const Fields& f) { root_.rename(Wide(f[1]), Wide(f[2])); }}},
      {"ln", {2, [this](const Fields& f) { root_.createHardLink(Wide(f[2]), Wide(f[1])); }}},
      {"symlink", {2, [this](const Fields& f) { root_.createLink(Wide(f[2]), Wide(f[1])); }}},
      {"map", {2, [this](const Fields& f) { map(f[1], number(f[2])); }}},
      {"sync", {0, [this](const Fields&) { sync(); }}},
  };
};

// Gives at least one field, so run() may read fields[0]. Empty fields are kept: "ls", a tab and
// nothing more has two. A tab can't be part of a name.
Fields split(const std::string& line) {
  Fields fields(1);
  for (const char c : line) {
    if (c == '\t') {
      fields.emplace_back();
    } else {
      fields.back() += c;
    }
  }
  return fields;
}

// Each line that isn't empty is answered by the command's output and then "ok" or "error" with a
// hexadecimal code. A failed command doesn't stop those after it, but the exit code remembers it.
// WrongUse ends the reading, and the lines left are not run.
ExitCode runCommands(rio_dir& root) {
  Session session(root);
  ExitCode result = allWell;
  try {
    for (std::string line; std::getline(std::cin, line);) {
      if (line.empty()) continue;
      const Error error = NewHandlerGuard::run([&] { session.run(split(line)); });
      if (error.failed()) {
        std::cout << "error " << std::hex << error.code() << std::dec << '\n';
        result = somethingFailed;
      } else {
        std::cout << "ok\n";
      }
      explain(error);
      // Whoever waits for the answer gets it; a script isn't slowed down by a write for each line.
      if (std::cin.rdbuf()->in_avail() <= 0) std::cout.flush();
    }
  } catch (const WrongUse& wrong) {
    std::cerr << wrong.what << '\n';
    result = wrongUse;
  }
  // Runs even after wrong use, so that the changes of earlier commands are written back. Its
  // failure shows only in the exit code and on stderr, not as an answer.
  const Error error = NewHandlerGuard::run([&] { session.run({"sync"}); });
  explain(error);
  return error.failed() ? std::max(result, somethingFailed) : result;
}

// Without a root no command is read, and the exit code is that of wrong use.
ExitCode workOn(const std::unique_ptr<rio_dir>& root, const Error& why) {
  explain(why);
  return root ? runCommands(*root) : wrongUse;
}

ExitCode workOnImage() {
  VxInitInfo settings;
  VxDriveHandle drive;
  Error why = vxInitLibEx({}, settings);
  if (why.ok()) why = vxOpenDrive(1, drive);
  // The whole drive, from sector 0; lastSector() is a position, so the count is one more. Without
  // a drive the probe is skipped and the error from the opening stays in why.
  DriverPtr driver = drive ? FileSystemDriverFactory::Probe({*drive, 0, drive->lastSector() + 1}, why) : nullptr;
  const ExitCode result = workOn(driver ? driver->OpenRootDirectory() : nullptr, why);
  // The root folder is gone by now, as it was a temporary of the call above. The driver works on
  // the drive and the drive belongs to the library, so they go in this order.
  driver.reset();
  drive.reset();
  vxDoneLib();
  return result;
}

// Only a partition that starts exactly at the sector counts; 0 means that there is none.
std::uint32_t partitionAt(std::uint64_t sector) {
  for (holder* item = nextHolder(nullptr); item; item = nextHolder(item)) {
    if (item->isPartition() && item->first == sector) return item->getId();
  }
  return 0;
}

ExitCode workOnPartition(std::uint64_t sector) {
  lu_api_startup();
  startEngineModel(engineStartsWithoutDisks);
  lu_api_set(EngineCommand::openLocalComputer, 0);
  Error why;
  // why is passed by reference, so workOn() sees what OpenPartition() stored in it. partitionAt()
  // needs the disks that the command above has opened.
  const ExitCode result =
      workOn(FileSystemMountHandler::OpenPartition(FileSystemDriverFactory::Probe, partitionAt(sector),
                                                   FileSystemMountHandler::Mode::ownDrivers, why),
             why);
  shutdownEngineModel();
  return result;
}

}  // namespace

int main(int count, char** arguments) try {
  const bool isPartition = count == 4 && std::string_view(arguments[1]) == "-p";
  if (count != 2 && !isPartition) throw WrongUse{"volume_tool [-p SECTOR] IMAGE[,SECTORSIZE] < commands"};
  // Comes before either way of working starts, since both find the image through this variable.
  setenv("SALVADEX_DISKS", arguments[count - 1], 1);
  std::ios::sync_with_stdio(false);
  // Otherwise each read would flush the answers; runCommands() decides itself when to do so.
  std::cin.tie(nullptr);
  return isPartition ? workOnPartition(number(arguments[2])) : workOnImage();
} catch (const WrongUse& wrong) {
  std::cerr << wrong.what << '\n';
  return wrongUse;
}
