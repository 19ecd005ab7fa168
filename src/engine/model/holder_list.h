// The flat lists in which a disk keeps its holders.
#pragma once

#include <memory>

class holder;

template <class T>
struct ListLink {
  T* next = nullptr;
  T* previous = nullptr;
};

/// Links holders in the order of their first sectors. Partitions and tables belong to their table and are only linked
/// here; free areas and easy volumes have no table and belong to the list.
struct HolderList {
  holder* head = nullptr;
  holder* tail = nullptr;

  HolderList() = default;
  HolderList(const HolderList&) = delete;
  HolderList& operator=(const HolderList&) = delete;
  ~HolderList();
};

void holderListAppend(HolderList& list, holder* added);
void holderListAppend(HolderList& list, std::unique_ptr<holder> added);
/// A null position puts it first.
void holderListInsertAfter(HolderList& list, holder* position, holder* added);
void holderListInsertAfter(HolderList& list, holder* position, std::unique_ptr<holder> added);
/// No effect on a holder that isn't in this list. Gives back a holder that belonged to the list.
std::unique_ptr<holder> holderListRemove(HolderList& list, holder* removed);
void holderListClear(HolderList& list);
