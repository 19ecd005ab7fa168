/*
 * Links holders into lists through the links they carry themselves. All changes go through
 * HolderLinks, which keeps a holder's neighbours, its list and the ownership mark in step. A
 * holder can be in one list at a time.
 */
#include "engine/model/holder_list.h"

#include "engine/model/holder.h"

/// The list functions' access to a holder's links.
struct HolderLinks {
  static void insert(HolderList& list, holder* position, holder* added, bool owned) {
    if (!added || added->list_) return;
    // On an empty list position and next are both null, so head and tail both become the added
    // holder.
    holder* next = position ? position->link.next : list.head;
    added->link = {next, position};
    (position ? position->link.next : list.head) = added;
    (next ? next->link.previous : list.tail) = added;
    added->list_ = &list;
    added->ownedByList_ = owned;
  }

  /// Answers whether the list owned it.
  static bool remove(holder& removed) {
    HolderList* list = removed.list_;
    if (!list) return false;
    (removed.link.previous ? removed.link.previous->link.next : list->head) = removed.link.next;
    (removed.link.next ? removed.link.next->link.previous : list->tail) = removed.link.previous;
    removed.link = {};
    removed.list_ = nullptr;
    return std::exchange(removed.ownedByList_, false);
  }

  static bool isIn(const HolderList& list, const holder* item) { return item && item->list_ == &list; }
};

HolderList::~HolderList() { holderListClear(*this); }

void holderListAppend(HolderList& list, holder* added) { HolderLinks::insert(list, list.tail, added, false); }

void holderListAppend(HolderList& list, std::unique_ptr<holder> added) {
  HolderLinks::insert(list, list.tail, added.release(), true);
}

void holderListInsertAfter(HolderList& list, holder* position, holder* added) {
  HolderLinks::insert(list, position, added, false);
}

void holderListInsertAfter(HolderList& list, holder* position, std::unique_ptr<holder> added) {
  HolderLinks::insert(list, position, added.release(), true);
}

std::unique_ptr<holder> holderListRemove(HolderList& list, holder* removed) {
  // Null is also the answer for a holder that was unlinked but that the list didn't own.
  if (!HolderLinks::isIn(list, removed) || !HolderLinks::remove(*removed)) return nullptr;
  return std::unique_ptr<holder>(removed);
}

// Dropping each result deletes a holder that the list owned; the others are just unlinked and can
// join another list.
void holderListClear(HolderList& list) {
  while (list.head) holderListRemove(list, list.head);
}
