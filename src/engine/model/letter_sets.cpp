#include "engine/model/letters.h"

void assignEmulatedLetterSets(lu_computer&, const DiskRefList&) {}
