// Lists and changes partitions through the partitioning core. docs/core.md has its commands.
#include <charconv>
#include <cstdio>
#include <iostream>
#include <iterator>
#include <sstream>

#include "engine/bridge/format_volume.h"
#include "engine/lu_api.h"
#include "engine/model/model.h"
#include "fdisk/core/locations.h"
#include "fdisk/core/stage.h"
#include "fdisk/core_errors.h"
#include "fdisk/operations/change_disks.h"
#include "fdisk/operations/volume.h"
#include "processor/error_format.h"
#include "resizer/fs_type.h"

namespace {

using namespace Fdisk;
using Words = std::vector<std::string>;

enum ExitCode { allWell = 0, somethingFailed = 1, wrongUse = 2 };
struct WrongUse {
  std::string what;
};

std::uint64_t number(const std::string& text, int base = 10) {
  std::uint64_t value = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value, base);
  if (error != std::errc() || end != text.data() + text.size()) throw WrongUse{"no number: " + text};
  return value;
}

// The disks and what lies on them.

Computer& core() {
  local_computer* computer = getLocalComputer();
  if (!computer) throw Error(ErrorCode::noComputer);
  throwIfFailed(computer->getError());
  return *computer->coreComputer();
}

Stage& stage() { return findStage(getStageRegistry(), core().stageId()); }
const PortionMap& headLayer() { return core().psManager().getHeadLayer(); }
unsigned placeOfDisk(std::uint32_t diskId) { return core().disks().at(diskId)->properties.getOr(Keys::diskNumber, 0); }

std::uint32_t diskAt(std::uint64_t place) {
  for (const std::uint32_t diskId : core().diskIds()) {
    if (placeOfDisk(diskId) == place) return diskId;
  }
  throw Error(ErrorCode::noDisk);
}

bool hasTables(Scheme scheme, std::uint32_t diskId) {
  PSDriver* driver = core().driverFactory().findDriver(scheme);
  const PSDriver::Location* tables = driver ? driver->GetLocation() : nullptr;
  return tables && rawPortionsByDisk(tables->getStoreDisks()).contains(diskId);
}

/// Of a hybrid disk, the GPT.
std::optional<Scheme> tableOf(std::uint32_t diskId) {
  if (hasTables(Scheme::gpt, diskId)) return Scheme::gpt;
  return hasTables(Scheme::mbr, diskId) ? std::optional(Scheme::mbr) : std::nullopt;
}

/// The first of those that the disk's table has.
const PSPortion& findPortion(std::uint32_t diskId, const std::function<bool(const PSPortion&)>& isWanted) {
  const std::optional<Scheme> scheme = tableOf(diskId);
  if (!scheme) throw Error(ErrorCode::mbrMissing);
  for (const auto& [id, portion] : headLayer()) {
    const bool isOfTable = portion.ownerId == core().driverFactory().findDriver(*scheme)->id();
    if (isOfTable && portion.location().place().diskId == diskId && isWanted(portion)) return portion;
  }
  throw Error(ErrorCode::noPortion);
}

class PortionPrinter : public LocationVisitor {
 public:
  explicit PortionPrinter(const PSPortion& portion) : isFree_(portion.freeSpace) { portion.location().accept(*this); }

  void visitMbr(MbrLocation& location) override {
    char type[3];
    std::snprintf(type, sizeof type, "%02x", location.shownType);
    print(location.diskId, location.start, location.count, type);
  }
  void visitGpt(GptLocation& location) override {
    std::string type = location.getTypeGuid().toString();
    for (char& digit : type) digit = static_cast<char>(std::tolower(digit));
    print(location.diskId, location.start, location.size, type);
  }

 private:
  void print(std::uint32_t diskId, std::uint64_t start, std::uint64_t size, const std::string& type) const {
    std::cout << (isFree_ ? "free " : "part ") << placeOfDisk(diskId) << ' ' << start << ' ' << size
              << (isFree_ ? "" : ' ' + type) << '\n';
  }

  bool isFree_;
};

// The commands. Each reads all its words before it does anything.

void list(const Words&) {
  for (const auto& [diskId, portion] : rawPortionsByDisk(core().psManager().getRawLayer())) {
    const std::optional<Scheme> table = tableOf(diskId);
    const char* kind = !table ? " none" : table == Scheme::gpt ? " gpt" : " mbr";
    std::cout << "disk " << placeOfDisk(diskId) << kind << (hasTables(Scheme::ldm, diskId) ? " dynamic\n" : " basic\n");
  }
  for (const auto& [id, portion] : headLayer()) PortionPrinter{portion};
  for (const auto& [diskId, fault] : core().psManager().faults()) throwIfFailed(fault);
}

void label(const Words& words) {
  if (words[2] != "mbr" && words[2] != "gpt") throw WrongUse{"no kind of table: " + words[2]};
  const std::uint32_t diskId = diskAt(number(words[1]));
  Operation::initialiseDisk(core(), diskId, words[2] == "mbr" ? Scheme::mbr : Scheme::gpt);
}

void clear(const Words& words) {
  const std::uint32_t diskId = diskAt(number(words[1]));
  Parameters parameters = parametersFor(core());
  parameters.set(Keys::diskId, diskId);
  throwIfFailed(stage().ClearDisk(parameters));
}

void makePartition(const Words& words) {
  constexpr std::size_t guidLength = 36;
  const std::uint64_t place = number(words[1]), start = number(words[2]), size = number(words[3]);
  const bool isLogical = words.size() > 5;
  if (isLogical && words[5] != "logical") throw WrongUse{"no kind of partition: " + words[5]};
  Common::Guid guid;
  const bool isGuid = words[4].size() == guidLength && Common::Guid::fromString(guid, words[4].c_str());
  if (!isGuid && words[4].size() != 2) throw WrongUse{"no type: " + words[4]};
  const std::uint64_t type = isGuid ? 0 : number(words[4], 16);

  const std::uint32_t diskId = diskAt(place);
  // Any will do: gaps aren't listed to the sector, and it is the table that knows whether there is room.
  const PSPortion& ofTable = findPortion(diskId, [](const PSPortion&) { return true; });
  if (isGuid != (tableOf(diskId) == Scheme::gpt)) throw Error(ErrorCode::badPartitionType);
  if (isGuid && isLogical) throw Error(ErrorCode::operationNotSupported);

  Parameters parameters = parametersFor(core());
  parameters.set(Keys::portionId, ofTable.id());
  parameters.set(Keys::diskId, diskId);
  parameters.set(Keys::start, start);
  parameters.set(Keys::size, size);
  parameters.set(Keys::type, static_cast<std::uint32_t>(type));
  parameters.set(Keys::partitionType, guid);
  parameters.set(Keys::primaryFlag, !isLogical);
  parameters.set(Keys::beginAligned, false);
  parameters.set(Keys::endAligned, false);
  parameters.set(Keys::fs, resizer::FSType::none);
  const Created created = stage().Create(parameters);
  throwIfFailed(created.error);
  PortionPrinter{headLayer().at(findVolume(core(), created.id).portionId())};
}

Parameters forPartition(std::uint64_t place, std::uint64_t start) {
  const PSPortion& partition = findPortion(diskAt(place), [&](const PSPortion& portion) {
    return !portion.freeSpace && portion.location().place().start == start;
  });
  Parameters parameters = parametersFor(core());
  parameters.set(Keys::volumeId, volumeOfPortion(core(), partition.id()).id());
  return parameters;
}

void resize(const Words& words) {
  const std::uint64_t size = number(words[3]);
  Parameters parameters = forPartition(number(words[1]), number(words[2]));
  parameters.set(Keys::size, size);
  throwIfFailed(stage().Change(parameters));
}

void removePartition(const Words& words) {
  const Parameters parameters = forPartition(number(words[1]), number(words[2]));
  throwIfFailed(stage().Delete(parameters));
}

void throwLastError() {
  Common::Error error;
  lu_api_getLastError(error);
  throwIfFailed(error);
}

void convert(const Words& words) {
  lu_api_set(EngineCommand::selectDisk, diskAt(number(words[1])));
  throwLastError();
  lu_api_set(EngineCommand::makeDynamic, 0);
  throwLastError();
}

void commit(const Words&) {
  lu_api_commit(nullptr);
  throwLastError();
}

/// The core has no driver for dynamic disks.
void refuse(const Words&) { throw Error(ErrorCode::noDriver); }

struct Command {
  std::string_view name;
  std::size_t fewestArguments, mostArguments;
  void (*run)(const Words&);
};

constexpr std::size_t any = 1000;
constexpr Command commands[] = {
    {"list", 0, 0, list},       {"label", 2, 2, label},
    {"clear", 1, 1, clear},     {"mkpart", 4, 5, makePartition},
    {"resize", 3, 3, resize},   {"rmpart", 2, 2, removePartition},
    {"convert", 1, 1, convert}, {"commit", 0, 0, commit},
    {"dump", 2, 2, refuse},     {"hdump", 2, 2, refuse},
    {"fill", 2, 2, refuse},     {"create", 3, any, refuse},
    {"grow", 3, any, refuse},   {"shrink", 2, 2, refuse},
    {"mirror", 2, 2, refuse},   {"unmirror", 2, 2, refuse},
    {"replace", 3, 3, refuse},  {"delete", 1, 1, refuse},
    {"basic", 1, 1, refuse},    {"remove", 1, 1, refuse},
};

const Command& commandOf(const Words& words) {
  for (const Command& command : commands) {
    const std::size_t arguments = words.size() - 1;
    if (command.name == words[0] && arguments >= command.fewestArguments && arguments <= command.mostArguments) {
      return command;
    }
  }
  throw WrongUse{"no command: " + words[0]};
}

void report(const Common::Error& error) {
  for (Common::Error part = error; part.failed(); part = part.cause()) {
    std::fprintf(stderr, "0x%X: %s\n", part.code(), Processor::getFileSystemErrorText(part).toUtf8().c_str());
  }
  if (error.ok()) {
    std::cout << "ok" << std::endl;
  } else {
    std::cout << "error 0x" << std::hex << std::uppercase << error.code() << std::dec << std::endl;
  }
}

ExitCode runCommands() try {
  ExitCode result = allWell;
  for (std::string line; std::getline(std::cin, line);) {
    std::istringstream stream(line);
    const Words words{std::istream_iterator<std::string>(stream), {}};
    if (words.empty()) continue;
    const Common::Error error = resultOf([&] { commandOf(words).run(words); });
    report(error);
    if (error.failed()) result = somethingFailed;
  }
  return result;
} catch (const WrongUse& wrong) {
  std::cerr << wrong.what << '\n';
  return wrongUse;
}

}  // namespace

int main(int count, char**) {
  if (count != 1 || !std::getenv("SALVADEX_DISKS")) {
    std::cerr << "SALVADEX_DISKS=IMAGE[:IMAGE...] core_tool < commands\n";
    return wrongUse;
  }
  lu_api_startup();
  startEngineModel(engineStartsNormal | engineStartsWithCore);
  const ExitCode result = runCommands();
  shutdownEngineModel();
  return result;
}
