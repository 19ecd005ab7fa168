/*
 * Owns the computers of the model in one list and finds disks and holders by walking from there. A
 * computer enters by addComputer and leaves by its own release, both under DiskModelGuard. The
 * finders by number or key are loops over nextComputer and nextDisk, while those for one computer
 * share the findDisk template and follow its chain of disks. The local computer is an ordinary
 * member of the list to which the model keeps a second pointer.
 */
#include "engine/model/model.h"

#include <algorithm>

#include "engine/files/open_partition.h"
#include "engine/local/local_computer_with_windows_impl.h"
#include "engine/model/holders.h"
#include "engine/model/locks.h"

namespace {

// local doesn't own anything: it points to an element of computers, so whoever removes that
// element must clear it, too.
struct Model {
  std::vector<std::unique_ptr<lu_computer>> computers;
  local_computer* local = nullptr;
  std::function<std::unique_ptr<local_computer>()> factory;
};

Model& model() {
  static Model one;
  return one;
}

}  // namespace

// The reference stays good when the list grows, for only the unique_ptrs move, not the computers
// they point to.
lu_computer& addComputer(std::unique_ptr<lu_computer> computer) {
  DiskModelGuard guard;
  return *model().computers.emplace_back(std::move(computer));
}

void lu_computer::release() {
  for (const stddisk* disk = firstDisk; disk; disk = disk->next) closePartitionsOf(*disk);
  // Declared before the guard, so that it is destroyed after it: the guard is given back first,
  // and only then does the computer die. Swapping the two lines would run the destructor under the
  // guard.
  std::unique_ptr<lu_computer> dying;
  DiskModelGuard guard;
  auto& computers = model().computers;
  if (model().local == this) model().local = nullptr;
  const auto found = std::ranges::find(computers, this, &std::unique_ptr<lu_computer>::get);
  if (found == computers.end()) return;
  dying = std::move(*found);
  computers.erase(found);
  rebuildFilteredHolderList();
}

// Each release takes its computer out of the list, so an iterator wouldn't survive it. Asking for
// the last one again until the list is empty does.
void destroyComputers() {
  while (!model().computers.empty()) model().computers.back()->release();
}

void setLocalComputerFactory(std::function<std::unique_ptr<local_computer>()> factory) {
  model().factory = std::move(factory);
}

local_computer* getLocalComputer() { return model().local; }
bool isLocalComputer(const lu_computer* computer) { return computer && computer == model().local; }

local_computer* getOrCreateLocalComputer(std::uint32_t startFlags) {
  if (model().local) return model().local;
  std::unique_ptr<local_computer> made =
      model().factory ? model().factory() : std::make_unique<LocalComputerWithWindowsImpl>();
  if (!made) return nullptr;
  // Set before the start, so that isLocalComputer already says yes to code that runs during the
  // start and the scans. The pointer has to be taken before made is moved away.
  model().local = made.get();
  addComputer(std::move(made));
  local_computer& computer = *model().local;
  Common::Error error = computer.start(startFlags);
  if (error.ok()) error = computer.rebuildDiskList(startFlags);
  std::uint32_t flags = startFlags | rescanReadsTables;
  if (error.ok()) error = computer.rescan(flags);
  // A computer that failed stays in the model and is returned with its error. Later calls return
  // it at the top and don't try the steps again; that takes a release first.
  if (error.failed()) computer.setError(std::move(error));
  return &computer;
}

lu_computer* nextComputer(lu_computer* after, bool (*accept)(const lu_computer&)) {
  const auto& computers = model().computers;
  auto next = computers.begin();
  if (after) {
    // If the given computer is no longer in the list, the search stops at the end and the result
    // is null, as after the last one.
    next = std::ranges::find(computers, after, &std::unique_ptr<lu_computer>::get);
    if (next != computers.end()) ++next;
  }
  next = std::find_if(next, computers.end(), [&](const auto& computer) { return !accept || accept(*computer); });
  return next == computers.end() ? nullptr : next->get();
}

// Goes along the chain of one computer, then to the next computer that has a disk. With disks 1
// and 2 on the first, none on the second and 3 on the third, the walk after 2 gives 3.
stddisk* nextDisk(stddisk* after) {
  if (after && after->next) return after->next;
  lu_computer* computer = after ? after->getComputer() : nullptr;
  // Without this, a disk that has no computer would go on with null, which means the first
  // computer, and the walk would begin again.
  if (after && !computer) return nullptr;
  do {
    computer = nextComputer(computer);
  } while (computer && !computer->firstDisk);
  return computer ? computer->firstDisk : nullptr;
}

holder* nextHolder(holder* after, lu_computer* computer) {
  if (after && after->link.next) return after->link.next;
  stddisk* disk = after ? after->getDisk() : nullptr;
  if (after && !disk) return nullptr;
  // With a computer given, the walk stays on its chain of disks; otherwise it crosses to the other
  // computers. Both ways pass over disks without holders.
  if (computer) {
    disk = disk ? disk->next : computer->firstDisk;
    while (disk && !disk->holders.head) disk = disk->next;
  } else {
    do {
      disk = nextDisk(disk);
    } while (disk && !disk->holders.head);
  }
  return disk ? disk->holders.head : nullptr;
}

lu_computer* findComputerByNumber(std::uint32_t number) {
  lu_computer* computer = nextComputer(nullptr);
  while (computer && computer->number != number) computer = nextComputer(computer);
  return computer;
}

// The fallback is for key 0 only. A key that no computer accepts gives null.
lu_computer* findComputerByKey(std::uint64_t key, lu_computer* fallback) {
  if (key == 0) return fallback;
  lu_computer* computer = nextComputer(nullptr);
  while (computer && !computer->acceptsKey(key)) computer = nextComputer(computer);
  return computer;
}

stddisk* findDiskByNumber(std::uint32_t number) {
  if (number == 0) return nullptr;
  stddisk* disk = nextDisk(nullptr);
  while (disk && disk->getNumber() != number) disk = nextDisk(disk);
  return disk;
}

template <class Accepts>
static stddisk* findDisk(const lu_computer* computer, stddisk* from, Accepts accepts) {
  // The search starts behind from, so that a caller can go on after a match. With neither a disk
  // nor a computer there is nothing to search, and the result is null.
  stddisk* disk = from ? from->next : computer ? computer->firstDisk : nullptr;
  while (disk && !accepts(*disk)) disk = disk->next;
  return disk;
}

stddisk* findDiskBySystemNumber(lu_computer* computer, std::uint32_t driveNumber) {
  if (driveNumber == 0) return nullptr;
  return findDisk(computer, nullptr, [&](const stddisk& disk) { return disk.getDriveNumber() == driveNumber; });
}

stddisk* findComputerDisk(lu_computer* computer, std::uint32_t systemNumber, const FdiskDiskFilter* filter) {
  return findDisk(computer, nullptr, [&](const stddisk& disk) {
    return disk.getSystemNumber() == systemNumber && (!filter || filter->accept(disk));
  });
}

stddisk* findDiskBySignature(lu_computer* computer, std::uint32_t signature, const FdiskDiskFilter& filter,
                             bool& ambiguous) {
  // The filter comes first, for it may find out the signature.
  const auto accepts = [&](const stddisk& disk) { return filter.accept(disk) && disk.getSignature() == signature; };
  stddisk* first = findDisk(computer, nullptr, accepts);
  // One more match behind the first is enough. The flag is written in every case, and the first
  // disk is returned even when it is ambiguous.
  ambiguous = first && findDisk(computer, first, accepts);
  return first;
}

std::uint32_t getDiskNumber(const stddisk* disk) { return disk ? disk->getNumber() : 0; }
std::uint32_t getHolderDiskNumber(const holder* item) { return item ? getDiskNumber(item->getDisk()) : 0; }

lu_computer* getHolderComputer(const holder* item) {
  return item && item->getDisk() ? item->getDisk()->getComputer() : nullptr;
}

std::uint32_t getHolderComputerNumber(const holder* item) {
  const lu_computer* computer = getHolderComputer(item);
  return computer ? computer->number : 0;
}
