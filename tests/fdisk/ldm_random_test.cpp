// Groups of dynamic disks with a random history: disks are away, come back, are used apart, copied, or put back to an
// old state, while volumes change and are written. SALVADEX_SEED is the first history, SALVADEX_HISTORY_COUNT how many
// follow. A failure is told in the fewest steps.
#include <gtest/gtest.h>

#include <cstdlib>
#include <numeric>
#include <random>

#include "fdisk/ldm/group/group.h"
#include "group_history.h"

using Fdisk::Ldm::LdmVolumeState;
using namespace Histories;

namespace {

// Decides which acts a random history may contain. With onlyAway the narrator draws no swap and
// lets no disk leave whose absence would put the others behind. usedApart drops both limits, and
// copied allows copy, keep and restore besides. madeApart gets a prepared beginning from
// beginApart and then only what usedApart may do, since next asks for copied itself. The order of
// the values counts: each is added to the seed of the random numbers, and the test with another
// system makes a Fate from seed % 4.
enum class Fate { onlyAway, usedApart, copied, madeApart };  // each but the last has what those before it have

// Invents the steps of a history one at a time, each from the state that the History has reached,
// so that they fit what is there. It runs nothing itself: live hands every step to History::run
// before it asks for the next. All choices come from one generator, so a seed and a Fate tell the
// same story again as long as the History answers alike. How std::shuffle draws is left to the
// standard library, so with another one the same seed may tell another story.
class Narrator {
 public:
  // Three to five disks, or four to six for madeApart, where beginApart has to part them into two
  // groups. Seed 7 gives 7 % 3 = 1 more than the least, so 4 disks, or 5 for madeApart, and three
  // seeds in a row go through all three counts. The generator starts from seed * 3 plus the value
  // of the Fate, which is 21 to 24 for seed 7, so that the four fates of one seed don't draw the
  // same numbers. The parentheses around the choice are needed, as + binds tighter than ?:.
  Narrator(unsigned seed, Fate fate)
      : disks((fate == Fate::madeApart ? 4 : 3) + seed % 3),
        random_(seed * 3 + static_cast<unsigned>(fate)),
        fate_(fate) {}

  // Draws an act, fills in what it needs, and gives the step back without running it. When the
  // drawn act can't be done now, or the Fate forbids it, the method calls itself and draws
  // everything anew. The numbers used up by then stay used, so the new draw differs, and the
  // recursion ends with the first act that fits. The state must be that after the step before,
  // otherwise disks or volumes are named that aren't there any more.
  Step next(const History& history) {
    // Members that aren't present are the ones that are away, which is how putBack finds its disk.
    // Both are references into the History, so they are good only as long as nothing runs in
    // between, and nothing does in this method.
    const Slots &present = history.present, &members = history.members;
    const auto& shown = history.shown;
    // The shares in which acts are drawn. They add up to 124, so that take is drawn in 16 of 124
    // cases and clear in 2. These are the shares before the checks below: an act that is turned
    // down gives its share to the others, in proportion to theirs. A new act needs an entry here,
    // and its data in the switch unless a volume is all it needs.
    static constexpr std::pair<Act, unsigned> weights[] = {
        {Act::take, 16},      {Act::putBack, 18}, {Act::swap, 6},      {Act::create, 12},  {Act::remove, 5},
        {Act::grow, 5},       {Act::shrink, 3},   {Act::mirror, 8},    {Act::unmirror, 7}, {Act::replace, 4},
        {Act::reactivate, 7}, {Act::clear, 2},    {Act::makeBasic, 2}, {Act::add, 3},      {Act::write, 18},
        {Act::copy, 2},       {Act::keep, 3},     {Act::restore, 3}};
    // The sum is taken from the table each time, so that a changed weight needs no second number
    // changed with it.
    unsigned all = 0;
    for (const auto& [act, weight] : weights) all += weight;
    // A number from 0 to 123 with the weights as they are.
    unsigned chosen = below(all);
    Step step;
    // Goes along the table until the number falls within a weight. With 40, take leaves 24,
    // putBack leaves 6, swap leaves 0 as 6 isn't less than 6, and 0 is less than the 12 of create.
    // The act is set before the test, so it is right when the loop breaks. As the number is less
    // than the sum, the break is reached at the last entry at the latest.
    for (const auto& [act, weight] : weights) {
      step.act = act;
      if (chosen < weight) break;
      chosen -= weight;
    }
    // One disk of a set, each with the same chance, or 0 when the set is empty. Disks are numbered
    // from 1, so that 0 can't be mistaken for one. The iterator is moved step by step, which is no
    // matter for so few.
    const auto disk = [&](const Slots& from) {
      return from.empty() ? 0 : *std::next(from.begin(), below(from.size()));
    };
    // So many different disks out of those that are there, in random order. The set is copied,
    // shuffled and cut, therefore no disk comes twice.
    const auto some = [&](unsigned count) {
      std::vector<unsigned> disks(present.begin(), present.end());
      std::shuffle(disks.begin(), disks.end(), random_);
      // Without the minimum, resize would fill the list up with zeros when fewer disks are there
      // than asked for. With 3 wanted and 2 there, the step gets 2, and a RAID-5 volume may thus
      // be asked for on too few disks.
      disks.resize(std::min<std::size_t>(count, disks.size()));
      return disks;
    };
    // One of the volumes that are shown is chosen before the act is looked at, since most acts
    // need one. Those that concern a disk alone set it back to 0 below, and create puts its own
    // number there. With nothing shown it keeps the value that a new Step has, and the checks on
    // shown turn the acts down that can't do without.
    if (!shown.empty()) step.volume = std::next(shown.begin(), below(shown.size()))->first;
    switch (step.act) {
      case Act::take: {
        // No volume is meant, only the disk that leaves.
        step.volume = 0;
        step.disks = {disk(present)};
        // The set as it would be without the disk is made first, since both conditions below are
        // about the disks that stay.
        Slots rest = present;
        rest.erase(step.disks[0]);
        // The stamp of the disks that stay is compared with that of all slots together. When it is
        // lower, what is newest is on a disk that isn't among them, and they would go on from an
        // older state. That is what usedApart and the fates after it are for, and what onlyAway
        // must not have.
        const bool parts = history.stampOf(rest) < history.stampOf(everySlot);
        // At least one disk has to stay, whatever the Fate. This also covers a draw when nothing
        // is there: disk is 0 then, erasing it changes nothing, and the rest is empty.
        if (rest.empty() || (parts && fate_ == Fate::onlyAway)) return next(history);
        break;
      }
      // Only a member that isn't there can come back, so the choice is made from the difference of
      // the two sets.
      case Act::putBack: {
        step.volume = 0;
        Slots away;
        // std::ranges::set_difference needs both ranges in ascending order, which the sets give by
        // themselves. If Slots became an unordered container, the result would be wrong without
        // any error from the compiler. With members 1, 2, 3 and only 2 present, away gets 1 and 3.
        std::ranges::set_difference(members, present, std::inserter(away, away.end()));
        if (away.empty()) return next(history);
        step.disks = {disk(away)};
        break;
      }
      // Names no disk, as it concerns all of them at once: those that are there go, and those that
      // were away are there instead. Each side then goes on without having seen what the other
      // did, which is more than a disk being away, so onlyAway draws again.
      case Act::swap:
        if (fate_ == Fate::onlyAway) return next(history);
        step.volume = 0;
        break;
      case Act::create: {
        // Types that stand twice are drawn twice as often: a mirror or a RAID-5 volume in 2 of 7
        // cases each, the three without redundancy in 1 of 7 each. Old halves and old columns come
        // only from the first two.
        static constexpr LdmVolType types[] = {LdmVolType::Simple,   LdmVolType::Spanned,  LdmVolType::Striped,
                                               LdmVolType::Mirrored, LdmVolType::Mirrored, LdmVolType::Raid5,
                                               LdmVolType::Raid5};
        // No further volume while five or more are shown, which keeps room on the disks for
        // growing and for new halves.
        if (shown.size() > 4) return next(history);
        // The counter is raised only after the check above, so a draw that is turned down uses up
        // no number. It goes on from the volumes of beginApart, and a number that was given once
        // isn't given again, even when its volume has been removed. A volume that comes back with
        // a disk can therefore not be taken for a newer one.
        step.volume = ++lastVolume_;
        step.type = types[below(std::size(types))];
        // One to three units, and six times as much for a spanned volume, which makes 6, 12 or 18
        // units. The factor is only for that type.
        step.size = unit * (1 + below(3)) * (step.type == LdmVolType::Spanned ? 6 : 1);
        // One disk for a simple volume, three or four for RAID-5, and two for the others. The
        // inner choice draws a number only for RAID-5.
        step.disks = some(step.type == LdmVolType::Simple ? 1 : step.type == LdmVolType::Raid5 ? 3 + below(2) : 2);
        // Done in one of four cases, after the disks have been drawn.
        if (below(4) == 0) step.disks.clear();  // wherever there is room
        break;
      }
      // Both acts give the size that the volume shall have afterwards, not the difference, and
      // start from the size that is shown now. Growing also says which disks may give the room,
      // while shrinking names none.
      case Act::grow:
      case Act::shrink:
        // This has to come before shown.at, which throws for a volume that isn't there. The check
        // for other acts that need a volume comes only after the switch and would be too late
        // here.
        if (shown.empty()) return next(history);
        step.size = shown.at(step.volume).size;
        // A volume of one unit can't lose another one: the size would become 0, or wrap around
        // below that.
        if (step.act == Act::shrink && step.size <= unit) return next(history);
        // Sizes are unsigned, so 0 - unit wraps around, and adding it takes one unit off again: 3
        // * unit becomes 2 * unit. Growing adds one to three units, so a volume of 2 units ends
        // with 3 to 5.
        step.size += step.act == Act::grow ? unit * (1 + below(3)) : 0 - unit;
        // Between one disk and all that are there, whether they have a part of the volume or not.
        // For a volume with parity this choice is replaced below, though the numbers for it have
        // been drawn.
        if (step.act == Act::grow) step.disks = some(1 + below(present.size()));
        // Each column grows on its own disk.
        if (step.act == Act::grow && hasParity(shown.at(step.volume).volumeType))
          step.disks = history.disksOf(step.volume);
        break;
      // One disk for the new half. It may be one that has a half already, as nothing here looks at
      // where the volume lies.
      case Act::mirror:
        step.disks = some(1);
        break;
      // In one of three cases the disk is 0, which is no disk: the step then doesn't say by a disk
      // which half is meant. The tests below write it like that when the disk of the half to be
      // removed is away. Otherwise it is some disk that is there, which needn't have a half of
      // this volume.
      case Act::unmirror:
        step.disks = {below(3) == 0 ? 0 : disk(present)};
        break;
      // The size field has no size here but a number from 0 to 3, so it must not be read as units.
      // The disk is the one that shall take the place.
      case Act::replace:
        step.size = below(4);
        step.disks = some(1);
        break;
      // Both take a disk out of its group for good, unlike take. With fewer than three members the
      // act is drawn again, so that at least two are left besides the disk that goes.
      case Act::clear:
      case Act::makeBasic:
        step.volume = 0;
        step.disks = {disk(present)};
        if (members.size() < 3) return next(history);
        break;
      // Any slot from 1 to slotCount, also one that belongs to the group already or has never been
      // used. This is how a history can get more disks than it began with.
      case Act::add:
        step.volume = 0;
        step.disks = {1 + below(slotCount)};
        break;
      // These three bring a second or an older state of a disk into play, which only the fate
      // copied may have. Here the test is for equality, so madeApart is turned down as well,
      // although its value is higher.
      case Act::copy:
      case Act::keep:
      case Act::restore:
        if (fate_ != Fate::copied) return next(history);
        step.volume = 0;
        step.disks = {disk(present)};
        // The second disk of the step is the slot for the copy, any from 1 to slotCount, while the
        // first is the one that is copied. keep and restore have the one disk only, as the image
        // belongs to it.
        if (step.act == Act::copy) step.disks.push_back(1 + below(slotCount));
        // The size is 0 or 1 here. The tests below put the copied disk back after a copy with 1,
        // for the copy has taken its place, whereas with 0 both are there.
        if (step.act == Act::copy) step.size = below(2);  // the copy is used instead, or beside the disk
        break;
      // remove, write and reactivate need nothing but the volume that was chosen before the
      // switch.
      default:
        break;
    }
    // Acts that make no sense without a volume. grow and shrink aren't among them since they have
    // asked for one already, and create makes its own. For mirror, unmirror and replace the switch
    // has run by now, which did no more than use up some random numbers.
    const bool needsVolume = step.act == Act::remove || step.act == Act::write || step.act == Act::reactivate ||
                             step.act == Act::mirror || step.act == Act::unmirror || step.act == Act::replace;
    if (needsVolume && shown.empty()) return next(history);
    // Compares by the order in which Act lists its values. It holds only while the acts that store
    // volumes stand together there, from create to reactivate. An act put in between gets power
    // cuts too, and one moved out of that range loses them.
    const bool isStored = step.act >= Act::create && step.act <= Act::reactivate;
    // In one of twelve such steps the power goes after a number of writes. Half of these cuts come
    // within the first 40 writes and the others anywhere within 400, so a bit more than half hit
    // the first 40. Steps without a cut keep the value that a new Step has. The && draws the other
    // numbers only when there is a cut.
    if (isStored && below(12) == 0) step.writes = below(below(2) == 0 ? 40 : 400);
    return step;
  }

  /// Some of the disks get mirrors and RAID-5 volumes of their own, and then the others change.
  std::vector<Step> beginApart() {
    // All disk numbers from 1 on in random order. The first ones will be apart and the rest are
    // the others, so which disk is on which side is left to chance.
    std::vector<unsigned> order(disks);
    std::iota(order.begin(), order.end(), 1);
    std::shuffle(order.begin(), order.end(), random_);
    // At least two disks are apart, since a mirror needs them, and at least one is left over. With
    // 4 disks that is 2 or 3, with 6 disks 2 to 5. disks must be greater than 2 here, which the
    // constructor sees to.
    const unsigned count = 2 + below(disks - 2);
    const std::vector<unsigned> apart(order.begin(), order.begin() + count);
    std::vector<Step> steps;
    // Adds a step that makes a volume on some of the given disks. The list is taken by value, for
    // it is shuffled and cut. One disk is used for a simple volume, three for RAID-5 and two for a
    // mirror, though no more than the list has. Nothing runs yet, so the steps are a plan that is
    // made without asking the History.
    const auto create = [&](LdmVolType type, std::vector<unsigned> on) {
      std::shuffle(on.begin(), on.end(), random_);
      on.resize(std::min<std::size_t>(on.size(), type == LdmVolType::Simple ? 1 : hasParity(type) ? 3 : 2));
      steps.push_back({Act::create, ++lastVolume_, on, unit * (1 + below(3)), type});
    };
    // RAID-5 only where there are three disks or more, and then in half of the cases. With two
    // disks it is a mirror, without drawing a number for it.
    const auto redundant = [&](std::size_t on) {
      return on > 2 && below(2) ? LdmVolType::Raid5 : LdmVolType::Mirrored;
    };
    // In half of the histories all disks share a volume before they part, so that both sides have
    // a state of their own of the same volume later on. Otherwise the volumes made below are
    // unknown to the others.
    if (below(2) == 0) create(redundant(order.size()), order);  // all know it
    // The others leave before the next volumes are made and so know nothing of them.
    for (std::size_t i = count; i < order.size(); ++i) steps.push_back({Act::take, 0, {order[i]}});
    // One or two volumes on the disks that are apart. create raises lastVolume_, so that it stands
    // for the latest of them in the steps below.
    for (unsigned i = 1 + below(2); i != 0; --i) create(redundant(count), apart);
    // In half of the cases one of the disks that are apart leaves as well while the latest volume
    // is written. If it has a half or a column of that volume, this is old from then on.
    if (below(2) == 0) {
      const unsigned away = apart[below(count)];
      steps.push_back({Act::take, 0, {away}});
      steps.push_back({Act::write, lastVolume_});
      // The disk may be back before the sides change, with or without another write after it, or
      // it may stay away. In the last case it is away together with the others and so is there
      // with them after the swap.
      if (below(2) == 0) steps.push_back({Act::putBack, 0, {away}});
      if (below(2) == 0) steps.push_back({Act::write, lastVolume_});
    }
    // From here on the others are there and go on without the disks that were apart. These come
    // back later, through the random steps or at the end of live.
    steps.push_back({Act::swap});
    const std::vector<unsigned> others(order.begin() + count, order.end());
    // None to three simple volumes, each on one of the others. Every one of them is a store that
    // the disks apart don't know. With none, the others have changed nothing before the sides
    // meet.
    for (unsigned i = below(4); i != 0; --i) create(LdmVolType::Simple, others);
    return steps;
  }

  // Read by live to make a History of the same size, and not changed after the constructor. It is
  // declared before the other members and hence also initialized first.
  unsigned disks;

 private:
  // A number from 0 to end - 1. For 0 the maximum with 1 keeps the division from failing and gives
  // 0, which is what next wants when a set is empty. The remainder favours small numbers a little,
  // but with ends of a few hundred against 32 bits that can't be noticed.
  unsigned below(std::size_t end) { return static_cast<unsigned>(random_() % std::max<std::size_t>(end, 1)); }
  // Every draw moves it on, including those of steps that were turned down. A draw that is added
  // or left out anywhere changes all that follows, so a seed noted earlier then tells another
  // history.
  std::mt19937 random_;
  Fate fate_;
  // The number that was given last, 0 when there is none yet. Volumes therefore count from 1, and
  // 0 is free to mean no volume.
  unsigned lastVolume_ = 0;
};

// What became of a history. Both strings are empty when it went well.
struct Ending {
  // shorten compares kinds to see whether fewer steps still fail in the same way, while the story
  // is for whoever reads the failure.
  std::string kind, story;  // the kind without numbers
};

// Takes all digits out, so that the same failure on another disk or volume counts as the same.
// "disk 2 of V1" and "disk 3 of V4" both become "disk  of V". The text is taken by value and
// changed in place.
std::string withoutNumbers(std::string text) {
  std::erase_if(text, [](char letter) { return letter >= '0' && letter <= '9'; });
  return text;
}

/// Nothing when all went well.
Ending endingOf(unsigned disks, const std::vector<Step>& steps, bool isOfWindows = false) {
  // A new History for each call, so no run sees what another has left. It stands outside the try
  // block because its story is needed in the handler.
  History history = History::of(disks, isOfWindows);
  try {
    // run throws a Failure as soon as something isn't as it should be, and the steps after that
    // aren't made. Other exceptions aren't caught here and end the test.
    for (const Step& step : steps) history.run(step);
    return {};
  } catch (const Failure& failure) {
    // Only what stands before " reads " goes into the kind, as what is read there may differ from
    // run to run of shortened steps. Without that word find gives npos, and substr then takes the
    // whole text. The digits go as well, but the story keeps everything.
    return {failure.kind + withoutNumbers(failure.what.substr(0, failure.what.find(" reads "))),
            history.story + "\n  " + failure.kind + ": " + failure.what};
  }
}

/// Leaves out what isn't needed for such a failure.
Ending shorten(unsigned disks, std::vector<Step> steps, bool isOfWindows) {
  // The whole list is run once more to learn its kind. If it goes well this time, the kind is
  // empty, nothing can match it below, and an empty Ending goes back. live looks for that case.
  Ending best = endingOf(disks, steps, isOfWindows);
  // Leaves out runs of steps, long ones first: half of the list, then a quarter, down to single
  // steps. With 8 steps it tries runs of 4, 2 and 1. The maximum with 1 makes sure that a list of
  // one step is tried too, and an empty list passes through without any try.
  for (std::size_t count = std::max<std::size_t>(steps.size() / 2, 1); count != 0;) {
    bool isShorter = false;
    // The run that is left out moves on by one step at a time. With 8 steps and runs of 4 it
    // begins at 0, 1, 2, 3 and 4, unless one of these is left out for good and the list gets
    // shorter.
    for (std::size_t first = 0; first + count <= steps.size();) {
      // The steps are erased from a copy, since the list has to stay as it is when the failure is
      // gone without them. Steps that rely on an erased one are run all the same.
      std::vector<Step> fewer = steps;
      const auto from = fewer.begin() + static_cast<std::ptrdiff_t>(first);
      fewer.erase(from, from + static_cast<std::ptrdiff_t>(count));
      const Ending ending = endingOf(disks, fewer, isOfWindows);
      // The same kind is asked for, not just any failure, or the search could slip over to another
      // one on the way. The second condition is for a first run that went well, where two empty
      // kinds would be equal.
      if (ending.kind == best.kind && !ending.kind.empty()) {
        // The shorter list takes the place of the longer one. first stays where it is, as the
        // steps that followed have moved up to it.
        steps = fewer;
        best = ending;
        isShorter = true;
      } else {
        // These steps are needed together, so the run begins one later.
        ++first;
      }
    }
    // Single steps are tried again as long as a pass could leave one out, because a step may be
    // needed only for another that is gone now. When a pass finds nothing, 1 / 2 gives 0 and the
    // loop ends. By then no single step can be left out without changing the failure. It can't go
    // on forever, as each repeated pass begins with fewer steps.
    if (count > 1 || !isShorter) count /= 2;
  }
  return best;
}

/// Of a hundred changes, so many are made by another system.
void live(unsigned seed, Fate fate, unsigned elsewhere = 0) {
  // Who makes a change is drawn from a generator of its own. The draws of the narrator aren't
  // shifted by it, whatever share the other system has.
  std::mt19937 systems(seed);
  Narrator narrator(seed, fate);
  // A History with changes by another system is also begun as one of Windows. The same value goes
  // to shorten, since a failure has to be repeated from the same beginning.
  const bool isOfWindows = elsewhere != 0;
  History history = History::of(narrator.disks, isOfWindows);
  // All steps so far, which shorten needs to tell the failure in fewer of them.
  std::vector<Step> steps;
  // Every step of this function goes through here: those from beginApart, the random ones and
  // those at the end. It decides who makes the step, notes it and runs it.
  const auto add = [&](Step step) {
    // With elsewhere = 60 the numbers 0 to 59 out of 100 mean the other system, and with 0 there
    // is no such number. A disk is added only by our own side, in which case nothing is drawn.
    const bool isOfOther = step.act != Act::add && systems() % 100 < elsewhere;
    // What other systems note of a disk that leaves isn't known.
    step.isElsewhere = isOfOther && step.act != Act::clear && step.act != Act::makeBasic;
    // The step is noted before it is run. run throws when it fails, and a step noted afterwards
    // would be missing from the list just when it is the one that matters.
    steps.push_back(step);
    history.run(step);
  };
  try {
    // The whole beginning is planned in one go and then run. The random steps follow only after
    // that, as they look at what is there.
    if (fate == Fate::madeApart) {
      for (const Step& step : narrator.beginApart()) add(step);
    }
    // next is asked only after the step before has been run, since it chooses from the disks and
    // volumes of that moment. madeApart has 20 random steps on top of its beginning, the others
    // have 40.
    for (int i = 0; i < (fate == Fate::madeApart ? 20 : 40); ++i) add(narrator.next(history));
    // At the end all members come back, one by one, also those that are there already. The loop
    // goes over a copy of the set, as running a step may change the members while they are gone
    // through.
    for (const unsigned disk : Slots(history.members)) add({Act::putBack, 0, {disk}});
    // Comes last, when every member is there. Before that a volume may rightly be waiting for a
    // disk.
    add({Act::settle});
  } catch (const Failure& failure) {
    // Runs the history many times over, which is why it is done only for one that has failed.
    const Ending ending = shorten(narrator.disks, steps, isOfWindows);
    // Names the seed, so that the same history can be had again with SALVADEX_SEED, and the number
    // of disks, which follows from seed and Fate. If the repeated run went well, the shortened
    // story is empty and the one from the first run is told. The failure doesn't end the test, so
    // the seeds after it are still tried.
    ADD_FAILURE() << "SALVADEX_SEED=" << seed << ", " << narrator.disks << " disks\n"
                  << (ending.kind.empty() ? history.story + failure.kind + ": " + failure.what : ending.story);
  }
}

// A number from the environment, or the usual one when the variable isn't set. std::strtoul stops
// at the first character that isn't a digit: "12x" gives 12, and a word gives 0.
unsigned setting(const char* name, unsigned usual) {
  const char* value = std::getenv(name);
  return value ? static_cast<unsigned>(std::strtoul(value, nullptr, 10)) : usual;
}

// Calls the given function once for each seed. Both variables are read at each call, so they hold
// for all random tests alike.
template <class Live>
void forEachSeed(Live&& liveOne) {
  // Without the variables, seeds 1 to 8 are lived through. To see one failure again, set the first
  // to its seed and the count to 1.
  const unsigned first = setting("SALVADEX_SEED", 1), count = setting("SALVADEX_HISTORY_COUNT", 8);
  for (unsigned seed = first; seed < first + count; ++seed) liveOne(seed);
}

// All changes are made by our own side here, as elsewhere keeps its default of 0.
void liveAll(Fate fate) {
  forEachSeed([&](unsigned seed) { live(seed, fate); });
}

// The disks that stay always know the newest state here, as the narrator lets none go otherwise. A
// returning disk is thus merely behind.
TEST(RandomGroupHistory, OfDisksThatWereAway) { liveAll(Fate::onlyAway); }
// Adds swaps, and disks may leave with the newest state. Both sides can then have changes that the
// other lacks.
TEST(RandomGroupHistory, OfDisksThatWereUsedApart) { liveAll(Fate::usedApart); }
// Adds copies of disks, used beside them or in their place, and disks that are put back to the
// state of an image.
TEST(RandomGroupHistory, OfDisksThatWereCopied) { liveAll(Fate::copied); }
// Begins with volumes that some of the disks made without the others, which random steps alone
// would seldom bring about.
TEST(RandomGroupHistory, OfVolumesThatWereMadeApart) { liveAll(Fate::madeApart); }
// The fates take turns: seed 1 is usedApart, 2 copied, 3 madeApart and 4 onlyAway, so the usual
// eight seeds have each of them twice. The remainder must match the number of values in Fate. 60
// of 100 changes are given to the other system, apart from those that live keeps back.
TEST(RandomGroupHistory, OfGroupsThatAnotherSystemUsedToo) {
  forEachSeed([](unsigned seed) { live(seed, static_cast<Fate>(seed % 4), 60); });
}

// The same step, made by another system. It works on its own copy, so a step that is kept in a
// variable can be used with and without it.
Step byOther(Step step) {
  step.isElsewhere = true;
  return step;
}

// A mirror on disks 1 and 2 ends up with one half on each side. Our side removes the missing half
// and makes a new one on disk 3, while the other system has stored a volume on disk 2. When disk 2
// is back with its former half, neither of the two halves that the group uses now may be given up
// for it.
TEST(GroupHistory, KeepsBothHalvesOfAMirrorThatWasMadeAnewWhileItsFormerDiskWasUsedElsewhere) {
  // Disk 2 is alone when the other system makes V2. After the swap disks 1 and 3 are there, so the
  // half that unmirror removes with disk 0 is the one on disk 2. The mirror step then fills disk
  // 3, and only after that disk 2 comes back and V1 is reactivated.
  const Ending ending = endingOf(3, {{Act::create, 1, {1, 2}, unit, LdmVolType::Mirrored},
                                     {Act::take, 0, {3}},
                                     {Act::take, 0, {1}},
                                     byOther({Act::create, 2, {2}, unit, LdmVolType::Simple}),
                                     {Act::swap},
                                     {Act::unmirror, 1, {0}},
                                     {Act::mirror, 1, {3}},
                                     {Act::putBack, 0, {2}},
                                     {Act::reactivate, 1}});
  // run checks the History after each step and throws when something is wrong, so an empty story
  // means that all steps went well. Comparing the story, not a flag, makes gtest print the steps
  // on a failure.
  EXPECT_EQ(ending.story, "");
}

// The mirror V1 is made while disk 2 is away, so disk 2 doesn't know it. One of its disks then
// loses its half by being cleared, and the other one comes back last. The half on disk 1 is all
// that is left and has to stay.
TEST(GroupHistory, KeepsTheLastHalfOfAMirrorWhoseOtherHalfCameBackWithoutItAndIsMissing) {
  // The steps are named after the disk that they store on, not after the volume. store2 and store3
  // make V2 and V3, but store1 makes V4, because 1 is the number of the mirror.
  const Step take2{Act::take, 0, {2}}, store2{Act::create, 2, {2}, unit, LdmVolType::Simple};
  const Step store3{Act::create, 3, {3}, unit, LdmVolType::Simple};
  const Step store1{Act::create, 4, {1}, unit, LdmVolType::Simple};
  // After the swap disk 2 is there alone, and storing and removing V2 moves its counting on. Disk
  // 3 then comes to it and gets V3 from the other system. With disk 2 gone again, disk 3 is
  // cleared. In the end disk 2 and then disk 1 come back, and V4 on disk 1 shows whether the group
  // can still be changed.
  const Ending ending = endingOf(3, {take2,
                                     byOther({Act::create, 1, {1, 3}, unit, LdmVolType::Mirrored}),
                                     {Act::swap},
                                     store2,
                                     {Act::remove, 2},  // the mirror gets the number back that it had
                                     {Act::putBack, 0, {3}},
                                     byOther(store3),
                                     take2,
                                     {Act::clear, 0, {3}},  // without the group, which goes on missing it
                                     {Act::putBack, 0, {2}},
                                     {Act::putBack, 0, {1}},
                                     store1});
  EXPECT_EQ(ending.story, "");
}

// Disk 1 leaves the group for good while disk 2 had a part of the same spanned volume. Afterwards
// a new volume must be possible on disk 2, and the one that disk 2 had of its own must still be
// there. The histories differ in who knows the spanned volume by then.
TEST(GroupHistory, GoesOnWithADiskThatSharedAVolumeWithOneThatLeaves) {
  // 12 units over disks 1 and 2, so that losing disk 1 costs the volume a part.
  const Step spanned{Act::create, 1, {1, 2}, 12 * unit, LdmVolType::Spanned};
  // The number of the volume is one higher than that of the disk, as 1 is the spanned one.
  // simpleOn(2) makes V3, and simpleOn(1) and simpleOn(3) make V2 and V4.
  const auto simpleOn = [](unsigned disk) { return Step{Act::create, disk + 1, {disk}, unit, LdmVolType::Simple}; };
  const Step take1{Act::take, 0, {1}}, take3{Act::take, 0, {3}}, take4{Act::take, 0, {4}}, swap{Act::swap};
  const Step back1{Act::putBack, 0, {1}}, back2{Act::putBack, 0, {2}}, back3{Act::putBack, 0, {3}};
  // Two ways in which disk 1 can leave. The first two histories differ in nothing else.
  const Step clear{Act::clear, 0, {1}}, makeBasic{Act::makeBasic, 0, {1}};
  // In each history disk 2 gets V3 while disk 1 is away, then the sides change and disk 1 or disk
  // 3 stores something without it. The last step always takes disk 1 out. In the first one V1 is
  // removed where only disk 1 is there, so disk 2 still has its part when it comes back.
  const std::vector<Step> histories[] = {// The leaving disk alone has deleted the volume.
                                         {spanned, take1, simpleOn(2), swap, {Act::remove, 1}, back2, back3, clear},
                                         {spanned, take1, simpleOn(2), swap, {Act::remove, 1}, back2, back3, makeBasic},
                                         // The volume is there until the disk goes.
                                         {spanned, take1, take3, simpleOn(2), swap, simpleOn(1), back2, clear},
                                         // Nobody else knows the volume.
                                         {take3, take4, spanned, simpleOn(2), swap, simpleOn(3), back1, back2, clear}};
  // The steps are run directly, without endingOf, because the History is looked at afterwards. A
  // Failure thrown by a step isn't caught then and fails the test as an exception.
  for (const std::vector<Step>& steps : histories) {
    History history = History::of(4);
    for (const Step& step : steps) history.run(step);
    // V9 is a number that no history uses. It can be made only if the group may be changed again
    // and has room on disk 2, which a left-over part of the spanned volume must not prevent.
    history.run({Act::create, 9, {2}, unit, LdmVolType::Simple});
    EXPECT_TRUE(history.shown.contains(9)) << history.story;
    // V3 is made by simpleOn(2) in each of the four histories.
    EXPECT_TRUE(history.shown.contains(3)) << "what disk 2 has of its own is gone\n" << history.story;
  }
}

/// A volume has grown from disk 1 onto disk 2 while disk 3 was away. Disk 1 has come back to that one alone.
History growApart() {
  // Two tests begin from this state and go on in their own way.
  History history = History::of(3);
  // The volume has 1 unit on disk 1 and grows to 3 units with disk 2, where it is also written.
  // After the swap only disk 3 is there, which still knows 1 unit, and it stores V2 before disk 1
  // comes back. At the end disks 1 and 3 are there and disk 2 is away with the rest of V1.
  const Step steps[] = {{Act::create, 1, {1}, unit, LdmVolType::Simple},
                        {Act::take, 0, {3}},
                        {Act::grow, 1, {2}, 3 * unit},
                        {Act::write, 1},
                        {Act::swap},
                        {Act::create, 2, {3}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {1}}};
  for (const Step& step : steps) history.run(step);
  return history;
}

// Disk 1 comes back without disk 2, so for the group the volume may look complete in its old size.
// Something is then changed on disk 1, and disk 2 follows. A new volume on disk 2 must not lie
// where V1 had grown to.
TEST(GroupHistory, KeepsWhatAVolumeHadGrownByWhenItsFirstDiskCameBackToTheGroupAlone) {
  // Two changes before disk 2 is back: another volume next to V1 on disk 1, or V1 itself growing
  // there to 2 units, which gives it a second piece that competes with the one on disk 2.
  const Step others[] = {{Act::create, 3, {1}, unit, LdmVolType::Simple}, {Act::grow, 1, {1}, 2 * unit}};
  for (const Step& other : others) {
    History history = growApart();
    // The same end for both changes. V4 is asked for on disk 2, which has 2 units of V1.
    const Step steps[] = {other, {Act::putBack, 0, {2}}, {Act::create, 4, {2}, unit, LdmVolType::Simple}};
    for (const Step& step : steps) history.run(step);
    // V4 is simple and on one disk, so its first place is what matters. at throws when V4 hasn't
    // been made, which fails the test. The reference is good only while the History isn't changed,
    // and no step follows.
    const Marks::Place& made = *history.volumes.at(4).places.begin();
    for (const Marks::Place& place : history.volumes.at(1).places) {
      // Places are compared as start and end, where the end doesn't belong to them any more. Two
      // of them are apart when one ends at or before the start of the other: 100 to 110 and 110 to
      // 120 only touch.
      const bool isApart = made.start + made.size <= place.start || place.start + place.size <= made.start;
      // Places on different disks can't be in each other's way, so the comparison counts only for
      // the same disk.
      EXPECT_TRUE(made.disk != place.disk || isApart) << history.story;
    }
  }
}

// Like the test above, but the disk that the volume grew on had a part of it before. The group
// therefore knows the disk as one of V1, only with less on it.
TEST(GroupHistory, KeepsWhatAVolumeHadGrownByWhereItsDiskHadPartOfItBefore) {
  // V1 has 1 unit on disk 2 and 1 on disk 1, and then another system makes it 5 units on disk 1
  // while disk 3 is away. Disk 3 goes on alone, disk 2 joins it and gets V3, and only then disk 1
  // is back. The last step lets V1 grow on disk 2 to 5 units, the size that it had apart. The true
  // at the end begins the History as one of Windows.
  const Ending ending = endingOf(3,
                                 {{Act::create, 1, {2}, unit, LdmVolType::Simple},
                                  {Act::grow, 1, {1}, 2 * unit},
                                  {Act::take, 0, {3}},
                                  byOther({Act::grow, 1, {1}, 5 * unit}),
                                  byOther({Act::write, 1}),
                                  {Act::swap},
                                  {Act::create, 2, {3}, unit, LdmVolType::Simple},
                                  {Act::putBack, 0, {2}},
                                  {Act::create, 3, {2}, unit, LdmVolType::Simple},
                                  {Act::putBack, 0, {1}},
                                  {Act::create, 4, {3}, unit, LdmVolType::Simple},
                                  {Act::grow, 1, {2}, 5 * unit}},
                                 true);
  EXPECT_EQ(ending.story, "");
}

// Here the disk onto which the volume had grown is the one that goes on, while the first disk is
// away again. It must be possible to use it, whether the volume has been deleted meanwhile or not.
TEST(GroupHistory, GoesOnWithADiskOntoWhichAVolumeHadGrownWhileTheVolumesFirstDiskIsAwayAgain) {
  // Each case has a History of its own, so that the deletion in the second can't be seen by the
  // first.
  for (const bool isDeleted : {false, true}) {
    History history = growApart();
    // V1 grows to 2 units on disk 1 itself, so the group has decided against the rest on disk 2
    // before that disk is back. V3 is a store that all three disks see, and then disk 1 leaves.
    const Step steps[] = {{Act::grow, 1, {1}, 2 * unit},
                          {Act::putBack, 0, {2}},
                          {Act::create, 3, {3}, unit, LdmVolType::Simple},
                          {Act::take, 0, {1}}};
    for (const Step& step : steps) history.run(step);
    // Disk 1 isn't there when V1 is removed, so the disk still has it and learns of the deletion
    // only when it comes back.
    if (isDeleted) history.run({Act::remove, 1});
    history.run({Act::create, 4, {2}, unit, LdmVolType::Simple});
    history.run({Act::putBack, 0, {1}});
    // V4 was made on disk 2 without disk 1 and has to outlive the return of that disk.
    EXPECT_TRUE(history.shown.contains(4)) << history.story;
    // Disk 1 must not bring a deleted volume back, as the group had seen its state on the disk
    // before. Without the deletion the volume has to be there.
    EXPECT_EQ(history.shown.contains(1), !isDeleted) << history.story;
  }
}

// Disk 2 has an old column and, being alone, deletes the volume. The two disks with the good
// columns come back to it. With them the volume can be read, so a deletion that only disk 2 has
// made must not take it away.
TEST(GroupHistory, BringsARaid5VolumeBackThatOnlyTheDiskOfItsOldColumnHasDeleted) {
  History history = History::of(3);
  // The write of V1 without disk 2 makes its column old. After the swap disk 2 is alone and
  // removes V1. Disks 1 and 3 bring V1 and V2 along, V3 is a store of all three together, and
  // reactivate fills the old column again.
  const std::vector<Step> steps = {{Act::create, 1, {1, 2, 3}, unit, LdmVolType::Raid5},
                                   {Act::take, 0, {2}},
                                   {Act::create, 2, {1}, unit, LdmVolType::Simple},
                                   {Act::write, 1},
                                   {Act::swap},
                                   {Act::remove, 1},
                                   {Act::putBack, 0, {1}},
                                   {Act::putBack, 0, {3}},
                                   {Act::create, 3, {1}, unit, LdmVolType::Simple},
                                   {Act::reactivate, 1}};
  for (const Step& step : steps) history.run(step);
  // V2 was made while disk 2 was away and V3 when all were back, so both sides of the history have
  // to be there at the end.
  for (const unsigned volume : {1, 2, 3}) {
    // Ends the test when the volume is missing, since at would throw on the next line and hide the
    // story.
    ASSERT_TRUE(history.shown.contains(volume)) << history.story;
    // shown has the state as a plain number, so the enumerator is cast before the two are
    // compared.
    EXPECT_EQ(history.shown.at(volume).state, static_cast<std::uint32_t>(LdmVolumeState::Healthy));
  }
}

// Slot 5 is a copy of disk 1 and takes its place. Clearing the copy tells the group that this disk
// has left, but disk 1 itself still has its data. When it comes back it must be taken for a disk
// of its own and keep V1.
TEST(GroupHistory, KeepsWhatIsOnADiskWhoseCopyWasCleared) {
  // The 1 in the copy step means that slot 5 is used in place of disk 1, which is away from then
  // on.
  const Step simple{Act::create, 1, {1}, unit, LdmVolType::Simple}, copy{Act::copy, 0, {1, 5}, 1};
  const Step take1{Act::take, 0, {1}}, take2{Act::take, 0, {2}}, take3{Act::take, 0, {3}}, clear{Act::clear, 0, {5}};
  // store makes V5 on disk 3. It makes the group note something after disk 1 is back.
  const Step back1{Act::putBack, 0, {1}}, back2{Act::putBack, 0, {2}},
      store{Act::create, 5, {3}, unit, LdmVolType::Simple};
  // The first history is the plain case. In the second, disk 2 has been alone with V3 before, so
  // that it comes back with a state that the others don't know, between the copy and the clearing.
  // Both end with disks 2 and 3 taken away.
  const std::vector<Step> histories[] = {
      {simple, {Act::create, 2, {1, 2, 3}, unit, LdmVolType::Raid5}, copy, clear, back1, store, take2, take3},
      // Disk 2 was used apart.
      {simple,
       {Act::create, 2, {1, 2}, 12 * unit, LdmVolType::Spanned},
       take1,
       take3,
       {Act::create, 3, {2}, unit, LdmVolType::Simple},
       {Act::swap},
       {Act::create, 4, {3}, unit, LdmVolType::Simple},
       copy,
       back2,
       clear,
       back1,
       store,
       take2,
       take3}};
  for (const std::vector<Step>& steps : histories) {
    History history = History::of(3);
    for (const Step& step : steps) history.run(step);
    // Only disk 1 is left by now, so V1 has to be readable from what this disk alone knows of the
    // group.
    EXPECT_TRUE(history.shown.contains(1)) << history.story;
  }
}

// One entry of the table below: a history and what must have become of one of its volumes. The
// order of the members is that of the values in the table.
struct Past {
  // Becomes a part of the name of the test, so it may have only letters, digits and underscores,
  // and each entry needs a different one.
  std::string name;
  unsigned disks;
  std::vector<Step> steps;
  // The only volume that is looked at in the end. Others in the steps are there to make stores or
  // to take room.
  unsigned volume;
  // What is expected after the last step, not in between.
  LdmVolumeState state;
  // Stands last and has a default, so that most entries can leave it out.
  bool isOfWindows = false;
};
// Needs nothing but the parameter. Each entry makes its own History in the test, so the entries
// can run alone and in any order.
class VolumeWithAPast : public testing::TestWithParam<Past> {};

// The same few lines for all entries. The failures that run finds by itself count too: they are
// thrown and fail the entry before its state is compared.
TEST_P(VolumeWithAPast, IsWhatItsDisksAllow) {
  const Past& past = GetParam();
  History history = History::of(past.disks, past.isOfWindows);
  for (const Step& step : past.steps) history.run(step);
  // Some entries are about a volume that must not be lost, and then this is the line that fails.
  // It also keeps at from throwing on the next one.
  ASSERT_TRUE(history.shown.contains(past.volume)) << history.story;
  EXPECT_EQ(history.shown.at(past.volume).state, static_cast<std::uint32_t>(past.state)) << history.story;
}

/// The first disk of a RAID-5 volume gets a volume of its own while all others are away, and comes back when these have
/// lost some.
std::vector<Step> clearWhileFirstIsApart(unsigned disks, const std::vector<unsigned>& raid,
                                         const std::vector<unsigned>& cleared) {
  // The list mustn't be empty, as front needs an element. The order of the list is that of the
  // columns, and the disk of the first column is the one that will be apart.
  const unsigned first = raid.front();
  // V1 is the RAID-5 volume of one unit, V2 and V3 are the simple ones that the first disk gets,
  // once alone and once after it is back.
  std::vector<Step> steps = {{Act::create, 1, raid, unit, LdmVolType::Raid5}};
  // All other disks leave, also one that has no column. For 4 disks and the columns on 2, 3 and 4,
  // these are 1, 3 and 4.
  for (unsigned disk = 1; disk <= disks; ++disk) {
    if (disk != first) steps.push_back({Act::take, 0, {disk}});
  }
  steps.push_back({Act::create, 2, {first}, unit, LdmVolType::Simple});
  // Now the first disk is away and the others are there without knowing V2.
  steps.push_back({Act::swap});
  // The disks are cleared one by one in a group that still has V1. With columns on 1, 2 and 3 and
  // disk 3 cleared, one column is left in the group and one is on the disk that is away.
  for (const unsigned disk : cleared) steps.push_back({Act::clear, 0, {disk}});
  steps.push_back({Act::putBack, 0, {first}});
  // A store after the return, in which the group writes down what it has made of both sides. An
  // entry can ask for V1, or for V2 to see that it has come along.
  steps.push_back({Act::create, 3, {first}, unit, LdmVolType::Simple});
  return steps;
}

// In each entry the name tells what the volume has been through, and the steps end where its state
// is decided. After the type, a step may have the number of writes until the power goes, or never,
// and then true for another system. FailedRedundancy is expected where the volume can be read
// without an old or missing part, Failed where too much is missing or the user has to choose,
// Healthy where nothing is left to do. Volumes that seem to have no use make the disks store,
// which is what tells one side of a history from the other.
const Past pasts[] = {{"AMirrorWhoseOtherDiskWasCleared",
                       4,
                       {{Act::create, 1, {4, 1}, 3 * unit, LdmVolType::Mirrored},
                        {Act::create, 2, {2, 1, 4, 3}, 3 * unit, LdmVolType::Raid5},
                        {Act::take, 0, {2}},
                        {Act::take, 0, {3}},
                        {Act::create, 3, {4}, unit, LdmVolType::Simple},
                        {Act::swap},
                        {Act::clear, 0, {2}},
                        {Act::putBack, 0, {1}},
                        {Act::putBack, 0, {4}},
                        {Act::clear, 0, {4}}},
                       1,
                       LdmVolumeState::Healthy},
                      {"AMirrorWhoseNewerHalfIsOnADiskWhoseCopyWasCleared",
                       4,
                       {{Act::create, 1, {1}, unit, LdmVolType::Simple},
                        {Act::create, 2, {2, 3, 4}, 2 * unit, LdmVolType::Raid5},
                        {Act::take, 0, {2}},
                        {Act::take, 0, {3}},
                        {Act::mirror, 1, {4}},
                        {Act::take, 0, {1}},
                        {Act::write, 1},
                        {Act::swap},
                        {Act::take, 0, {1}},
                        {Act::create, 3, {3}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {4}},
                        {Act::copy, 0, {4, 5}, 1},
                        {Act::clear, 0, {5}},
                        {Act::putBack, 0, {1}},
                        {Act::putBack, 0, {4}}},
                       1,
                       LdmVolumeState::Failed},
                      {"ARaid5OnADiskWhoseCopyWasClearedAfterADeletion",
                       3,
                       {{Act::create, 1, {1, 2, 3}, unit, LdmVolType::Raid5},
                        {Act::create, 2, {1, 2, 3}, unit, LdmVolType::Raid5},
                        {Act::copy, 0, {2, 4}, 1},
                        {Act::remove, 2},
                        {Act::create, 3, {1, 4, 3}, unit, LdmVolType::Raid5},
                        {Act::clear, 0, {4}},
                        {Act::putBack, 0, {2}},
                        {Act::reactivate, 1}},
                       1,
                       LdmVolumeState::Healthy},
                      {"ANewOneWhereHalvesOfARaid5WereUsedApart",
                       4,
                       {{Act::create, 1, {1, 2, 3, 4}, 3 * unit, LdmVolType::Raid5},
                        {Act::take, 0, {3}},
                        {Act::take, 0, {4}},
                        byOther({Act::create, 2, {2}, unit, LdmVolType::Simple}),
                        byOther({Act::create, 3, {1}, unit, LdmVolType::Simple}),
                        {Act::swap},
                        {Act::create, 4, {3}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {1}},
                        {Act::putBack, 0, {2}},
                        {Act::create, 5, {3}, unit, LdmVolType::Simple},
                        {Act::create, 6, {1}, unit, LdmVolType::Simple}},
                       6,
                       LdmVolumeState::Healthy},
                      {"ARaid5WhoseClearedDiskWasWrittenBackFromAnImage",
                       3,
                       {{Act::create, 1, {1, 2, 3}, unit, LdmVolType::Raid5},
                        {Act::take, 0, {1}},
                        {Act::write, 1},
                        {Act::swap},
                        {Act::remove, 1},
                        {Act::putBack, 0, {2}},
                        {Act::putBack, 0, {3}},
                        {Act::keep, 0, {2}},
                        {Act::clear, 0, {2}},
                        {Act::create, 2, {3}, unit, LdmVolType::Simple},
                        {Act::restore, 0, {2}},
                        {Act::take, 0, {1}},
                        {Act::reactivate, 1}},
                       1,
                       LdmVolumeState::FailedRedundancy},
                      {"ANewOneBesideAColumnWhoseOtherDiskAnotherSystemCleared",
                       3,
                       {{Act::create, 1, {1, 2, 3}, unit, LdmVolType::Raid5},
                        {Act::take, 0, {1}},
                        {Act::write, 1},
                        {Act::swap},
                        {Act::remove, 1},
                        {Act::putBack, 0, {2}},
                        {Act::putBack, 0, {3}},
                        byOther({Act::clear, 0, {2}}),
                        {Act::create, 2, {3}, unit, LdmVolType::Simple}},
                       2,
                       LdmVolumeState::Healthy},
                      {"ARaid5ThatAMemberHasDeletedWithTheThirdDisk", 3, clearWhileFirstIsApart(3, {1, 2, 3}, {3}), 1,
                       LdmVolumeState::Failed},
                      {"ARaid5OfWhichOneDiskWasClearedWhileTheOthersWereAway",
                       4,
                       {{Act::create, 1, {1, 2, 3}, unit, LdmVolType::Raid5},
                        {Act::take, 0, {1}},
                        {Act::take, 0, {2}},
                        {Act::clear, 0, {3}},
                        {Act::putBack, 0, {1}},
                        {Act::putBack, 0, {2}}},
                       1,
                       LdmVolumeState::FailedRedundancy},
                      {"ANewOneBesideAColumnWhoseOtherDisksWereCleared", 4,
                       clearWhileFirstIsApart(4, {2, 3, 4}, {3, 4}), 2, LdmVolumeState::Healthy},
                      {"ARaid5OfWhichAnotherSystemClearedADiskWhileTheOthersWereAway",
                       4,
                       {byOther({Act::create, 1, {1, 2, 3}, unit, LdmVolType::Raid5}),
                        {Act::take, 0, {1}},
                        {Act::take, 0, {3}},
                        byOther({Act::clear, 0, {2}}),
                        {Act::putBack, 0, {1}},
                        {Act::putBack, 0, {3}},
                        {Act::create, 2, {1}, unit, LdmVolType::Simple}},
                       1,
                       LdmVolumeState::FailedRedundancy},
                      {"ARaid5WhoseDisksMeetTheOneThatDeletedItOneByOne",
                       3,
                       {{Act::create, 1, {1, 2, 3}, 2 * unit, LdmVolType::Raid5},
                        {Act::take, 0, {3}},
                        {Act::write, 1},
                        {Act::swap},
                        {Act::remove, 1},
                        {Act::putBack, 0, {2}},
                        {Act::create, 2, {2}, unit, LdmVolType::Simple},
                        {Act::swap},
                        {Act::create, 3, {1}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {2}},
                        {Act::putBack, 0, {3}},
                        {Act::reactivate, 1}},
                       1,
                       LdmVolumeState::Healthy},
                      {"ARaid5WhoseDiskWasAwayWhileAnotherStayedOut",
                       4,
                       {{Act::create, 1, {1, 2, 3, 4}, 3 * unit, LdmVolType::Raid5},
                        byOther({Act::create, 2, {4}, unit, LdmVolType::Simple}),
                        {Act::take, 0, {2}},
                        {Act::take, 0, {3}},
                        {Act::take, 0, {4}},
                        {Act::remove, 2},
                        {Act::putBack, 0, {4}},
                        {Act::putBack, 0, {3}},
                        {Act::create, 3, {1}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {2}},
                        {Act::take, 0, {4}}},
                       1,
                       LdmVolumeState::FailedRedundancy},
                      {"ARaid5WhoseDisksCallDifferentColumnsOldUntilOneIsGone",
                       3,
                       {{Act::create, 1, {1, 2, 3}, unit, LdmVolType::Raid5},
                        {Act::keep, 0, {2}},
                        {Act::take, 0, {3}},
                        {Act::write, 1},
                        {Act::restore, 0, {2}},
                        {Act::take, 0, {1}},
                        {Act::putBack, 0, {3}},
                        {Act::write, 1},
                        {Act::putBack, 0, {1}},
                        {Act::create, 2, {1}, unit, LdmVolType::Simple},
                        {Act::take, 0, {1}}},
                       1,
                       LdmVolumeState::FailedRedundancy},
                      {"ARaid5WhoseDisksCallDifferentColumnsOldWhileATrustedOneIsMissing",
                       3,
                       {{Act::create, 1, {1, 2, 3}, unit, LdmVolType::Raid5},
                        {Act::keep, 0, {2}},
                        {Act::take, 0, {3}},
                        {Act::write, 1},
                        {Act::restore, 0, {2}},
                        {Act::take, 0, {1}},
                        {Act::putBack, 0, {3}},
                        {Act::write, 1},
                        {Act::take, 0, {3}},
                        {Act::putBack, 0, {1}},
                        {Act::create, 2, {1}, unit, LdmVolType::Simple},
                        {Act::take, 0, {1}},
                        {Act::putBack, 0, {3}}},
                       1,
                       LdmVolumeState::FailedRedundancy},
                      {"ARaid5WhoseOldColumnWasUsedAloneAfterAnotherHadJoinedTheDiskThatNeverKnewIt",
                       4,
                       {{Act::take, 0, {3}},
                        {Act::create, 1, {4, 1, 2}, unit, LdmVolType::Raid5},
                        {Act::take, 0, {4}},
                        {Act::write, 1},
                        {Act::swap},
                        {Act::create, 2, {3}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {2}},
                        {Act::take, 0, {4}},
                        {Act::remove, 2},
                        {Act::swap},
                        {Act::take, 0, {1}},
                        {Act::create, 3, {4}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {1}},
                        {Act::putBack, 0, {2}},
                        {Act::putBack, 0, {3}},
                        {Act::create, 4, {1}, unit, LdmVolType::Simple},
                        {Act::take, 0, {4}}},
                       1,
                       LdmVolumeState::FailedRedundancy},
                      {"ARaid5WhoseDisksHadAllOtherStoresWhenTheyMeetAgain",
                       3,
                       {{Act::create, 1, {1, 2, 3}, unit, LdmVolType::Raid5},
                        {Act::take, 0, {1}},
                        {Act::create, 2, {3}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {1}},
                        {Act::take, 0, {3}},
                        {Act::create, 3, {2}, unit, LdmVolType::Simple},
                        {Act::take, 0, {2}},
                        {Act::putBack, 0, {3}},
                        {Act::create, 4, {1}, unit, LdmVolType::Simple},
                        {Act::swap},
                        {Act::create, 5, {2}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {1}},
                        {Act::putBack, 0, {3}},
                        {Act::create, 6, {1}, unit, LdmVolType::Simple}},
                       1,
                       LdmVolumeState::FailedRedundancy},
                      {"ARaid5WhoseDisksAreWrittenBackFromImagesOneAfterTheOther",
                       5,
                       {{Act::take, 0, {4}},
                        {Act::take, 0, {5}},
                        {Act::create, 1, {1, 2, 3}, unit, LdmVolType::Raid5},
                        {Act::keep, 0, {2}},
                        {Act::keep, 0, {3}},
                        {Act::create, 2, {1}, unit, LdmVolType::Simple},
                        {Act::clear, 0, {3}},
                        {Act::restore, 0, {3}},
                        {Act::take, 0, {1}},
                        {Act::create, 3, {3}, unit, LdmVolType::Simple},
                        {Act::restore, 0, {2}}},
                       1,
                       LdmVolumeState::FailedRedundancy},
                      {"ARaid5WhoseDiskIsWrittenBackFromAnImageAfterAnotherOneWasCleared",
                       4,
                       {{Act::create, 1, {1, 2, 4}, unit, LdmVolType::Raid5},
                        {Act::clear, 0, {4}},
                        {Act::create, 2, {1, 2, 3}, unit, LdmVolType::Raid5},
                        {Act::keep, 0, {2}},
                        {Act::keep, 0, {3}},
                        {Act::create, 3, {1}, unit, LdmVolType::Simple},
                        {Act::clear, 0, {3}},
                        {Act::restore, 0, {3}},
                        {Act::take, 0, {1}},
                        {Act::create, 4, {3}, unit, LdmVolType::Simple},
                        {Act::restore, 0, {2}}},
                       2,
                       LdmVolumeState::FailedRedundancy},
                      {"ARaid5WithoutOneDiskWhoseOthersWereUsedByTurnsWithDisksThatKnowOfEachOther",
                       5,
                       {{Act::create, 1, {4, 1, 2}, unit, LdmVolType::Raid5},
                        {Act::take, 0, {4}},
                        {Act::write, 1},
                        {Act::take, 0, {1}},
                        {Act::create, 2, {3}, unit, LdmVolType::Simple},
                        {Act::take, 0, {2}},
                        {Act::create, 3, {5}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {1}},
                        {Act::take, 0, {3}},
                        {Act::create, 4, {5}, unit, LdmVolType::Simple},
                        {Act::swap},
                        {Act::take, 0, {4}},
                        {Act::create, 5, {3}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {1}}},
                       1,
                       LdmVolumeState::FailedRedundancy},
                      {"ARaid5WithoutOneDiskWhoseOthersWereUsedApartAfterThePowerWentBeforeBothHadFinishedAStore",
                       3,
                       {{Act::create, 1, {1, 2, 3}, unit, LdmVolType::Raid5},
                        {Act::take, 0, {1}},
                        {Act::create, 2, {2}, unit, LdmVolType::Simple, 24},  // disk 2 has the new VMDB, disk 3 hasn't
                        {Act::take, 0, {3}},
                        {Act::create, 3, {2}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {3}},
                        {Act::take, 0, {2}},
                        {Act::create, 4, {3}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {2}}},
                       1,
                       LdmVolumeState::FailedRedundancy},
                      {"AMirrorWithANewHalfWhileTheDiskOfItsFormerOneStaysOut",
                       4,
                       {{Act::take, 0, {4}},
                        byOther({Act::create, 1, {3, 1}, unit, LdmVolType::Mirrored}),
                        {Act::swap},
                        byOther({Act::create, 2, {4}, unit, LdmVolType::Simple}),
                        {Act::putBack, 0, {3}},
                        {Act::putBack, 0, {1}},
                        {Act::mirror, 2, {3}},
                        {Act::mirror, 1, {4}}},
                       1,
                       LdmVolumeState::Healthy},
                      {"AMirrorOfWhichOneDiskCameBackAloneAndTheOtherWasWrittenBackFromAnImage",
                       3,
                       {{Act::create, 1, {1, 2}, unit, LdmVolType::Mirrored},
                        {Act::keep, 0, {2}},
                        {Act::take, 0, {3}},
                        {Act::write, 1},
                        {Act::swap},
                        {Act::create, 2, {3}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {1}},
                        {Act::create, 3, {1}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {2}},
                        {Act::restore, 0, {2}},
                        {Act::unmirror, 1, {2}}},
                       1,
                       LdmVolumeState::Healthy},
                      {"AMirrorWhoseDiskIsWrittenBackFromAnImageOfTheTimeApartAfterTheOtherCameBackAlone",
                       3,
                       {{Act::create, 1, {1, 2}, unit, LdmVolType::Mirrored},
                        {Act::take, 0, {3}},
                        {Act::create, 2, {1}, unit, LdmVolType::Simple},
                        {Act::keep, 0, {2}},
                        {Act::create, 3, {2}, unit, LdmVolType::Simple},
                        {Act::write, 1},
                        {Act::swap},
                        {Act::create, 4, {3}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {1}},
                        {Act::create, 5, {1}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {2}},
                        {Act::restore, 0, {2}}},
                       1,
                       LdmVolumeState::Failed},
                      {"AMirrorWhoseDiskWasWrittenAloneAfterItWasWrittenBackFromAnImage",
                       3,
                       {{Act::create, 1, {1, 2}, unit, LdmVolType::Mirrored},
                        {Act::keep, 0, {1}},
                        {Act::create, 2, {2}, unit, LdmVolType::Simple},
                        {Act::create, 3, {2}, unit, LdmVolType::Simple},
                        {Act::take, 0, {3}},
                        {Act::take, 0, {1}},
                        {Act::write, 1},
                        {Act::putBack, 0, {1}},
                        {Act::restore, 0, {1}},
                        {Act::take, 0, {2}},
                        {Act::write, 1},
                        {Act::take, 0, {1}},
                        {Act::putBack, 0, {3}},
                        {Act::create, 4, {3}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {1}},
                        {Act::putBack, 0, {2}}},
                       1,
                       LdmVolumeState::Failed},
                      {"AMirrorWithANewHalfWhereReturningDisksKnowDifferentFormerHalvesAsOld",
                       4,
                       {{Act::create, 1, {1, 2}, unit, LdmVolType::Mirrored},
                        {Act::take, 0, {2}},
                        {Act::take, 0, {4}},
                        {Act::write, 1},
                        {Act::swap},
                        {Act::write, 1},
                        {Act::take, 0, {4}},
                        {Act::putBack, 0, {1}},
                        {Act::unmirror, 1, {2}},
                        {Act::mirror, 1, {2}},
                        {Act::putBack, 0, {3}},
                        {Act::putBack, 0, {4}}},
                       1,
                       LdmVolumeState::Healthy},
                      {"AStripedOneThatAnImageLacksWhereAnotherDiskHasToldOfItsDisk",
                       4,
                       {{Act::create, 1, {1, 2}, unit, LdmVolType::Mirrored},
                        {Act::keep, 0, {4}},
                        {Act::take, 0, {3}},
                        {Act::create, 2, {2, 4}, unit, LdmVolType::Striped},
                        {Act::swap},
                        {Act::create, 3, {3}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {1}},
                        {Act::create, 4, {1}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {4}},
                        {Act::restore, 0, {4}},
                        {Act::create, 5, {3}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {2}},
                        {Act::create, 6, {2}, unit, LdmVolType::Simple}},
                       2,
                       LdmVolumeState::Failed},
                      {"AMirrorInWhosePlaceAStripedOneWasMadeAndDeletedApartFromItsGroup",
                       4,
                       {{Act::create, 1, {1, 4}, unit, LdmVolType::Mirrored},
                        {Act::create, 2, {1, 3}, unit, LdmVolType::Mirrored},
                        {Act::take, 0, {4}},
                        {Act::remove, 1},
                        {Act::create, 3, {1, 2}, unit, LdmVolType::Striped},
                        {Act::take, 0, {1}},
                        {Act::remove, 3},
                        {Act::swap},
                        {Act::take, 0, {1}},
                        {Act::create, 4, {4}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {3}},
                        {Act::create, 5, {3}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {2}},
                        {Act::create, 6, {2}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {1}},
                        {Act::reactivate, 1}},
                       1,
                       LdmVolumeState::Healthy},
                      {"AMirrorThatHasShrunkAndLostAHalfApartFromItsGroup",
                       3,
                       {{Act::create, 1, {1, 2}, 2 * unit, LdmVolType::Mirrored},
                        {Act::take, 0, {3}},
                        {Act::shrink, 1, {}, unit},
                        {Act::unmirror, 1, {1}},
                        {Act::write, 1},
                        {Act::swap},
                        {Act::create, 2, {3}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {1}},
                        {Act::putBack, 0, {2}},
                        {Act::unmirror, 1, {1}}},
                       1,
                       LdmVolumeState::Healthy},
                      {"AMirrorThatHasShrunkApartFromItsGroupAfterAnotherDiskHasToldOfItsDisk",
                       4,
                       {{Act::create, 1, {1, 2}, unit, LdmVolType::Mirrored},
                        {Act::create, 2, {2, 4}, 2 * unit, LdmVolType::Mirrored},
                        {Act::take, 0, {3}},
                        {Act::shrink, 2, {}, unit},
                        {Act::write, 2},
                        {Act::create, 3, {1}, unit, LdmVolType::Simple},
                        {Act::swap},
                        {Act::create, 4, {3}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {1}},
                        {Act::create, 5, {1}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {2}},
                        {Act::create, 6, {3}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {4}}},
                       2,
                       LdmVolumeState::Healthy},
                      {"AMirrorThatHasShrunkApartFromItsGroupAndWasWrittenWithoutOneHalf",
                       3,
                       {{Act::create, 1, {1, 2}, 2 * unit, LdmVolType::Mirrored},
                        {Act::take, 0, {3}},
                        {Act::shrink, 1, {}, unit},
                        {Act::take, 0, {1}},
                        {Act::write, 1},
                        {Act::putBack, 0, {1}},
                        {Act::swap},
                        {Act::create, 4, {3}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {1}},
                        {Act::putBack, 0, {2}},
                        {Act::reactivate, 1}},
                       1,
                       LdmVolumeState::Healthy},
                      {"AMirrorWithThreeHalvesThatHasShrunkWithoutOneAndWhoseOthersAreBackOneByOne",
                       4,
                       {{Act::create, 1, {4, 1}, 2 * unit, LdmVolType::Mirrored},
                        {Act::mirror, 1, {2}},
                        {Act::take, 0, {3}},
                        {Act::take, 0, {4}},
                        {Act::shrink, 1, {}, unit},
                        {Act::swap},
                        {Act::take, 0, {4}},
                        {Act::create, 2, {3}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {2}},
                        {Act::create, 3, {3}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {1}},
                        {Act::putBack, 0, {4}},
                        {Act::reactivate, 1}},
                       1,
                       LdmVolumeState::Healthy},
                      // The other disk's stores are older than that, but their numbers are mostly higher.
                      {"AMirrorThatWasWrittenLastOnADiskThatWasPutBackToAnOldState",
                       3,
                       {{Act::create, 1, {1, 2}, unit, LdmVolType::Mirrored},
                        {Act::keep, 0, {2}},
                        {Act::take, 0, {3}},
                        {Act::create, 2, {1}, unit, LdmVolType::Simple},
                        {Act::create, 3, {1}, unit, LdmVolType::Simple},
                        {Act::create, 4, {1}, unit, LdmVolType::Simple},
                        {Act::restore, 0, {2}},
                        {Act::take, 0, {1}},
                        {Act::write, 1},
                        {Act::swap},
                        {Act::take, 0, {1}},
                        {Act::create, 5, {3}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {1}},
                        {Act::putBack, 0, {2}}},
                       1,
                       LdmVolumeState::Failed},
                      // The other disk has the last write, and takes the first one for as new: it was there then.
                      {"AMirrorWhoseDiskWasUsedAloneAfterItWasPutBackToAnOldState",
                       2,
                       {{Act::create, 1, {1, 2}, unit, LdmVolType::Mirrored},
                        {Act::keep, 0, {1}},
                        {Act::create, 2, {2}, unit, LdmVolType::Simple},
                        {Act::write, 1},
                        {Act::take, 0, {2}},
                        {Act::restore, 0, {1}},
                        {Act::create, 3, {1}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {2}}},
                       1,
                       LdmVolumeState::Failed},
                      {"AMirrorThatHasShrunkWhereAnotherSystemHasWrittenItsOtherHalfFromAnImage",
                       4,
                       {{Act::create, 2, {1, 4}, 2 * unit, LdmVolType::Mirrored},
                        {Act::create, 1, {1, 2}, 2 * unit, LdmVolType::Mirrored},
                        {Act::keep, 0, {1}},
                        {Act::take, 0, {4}},
                        byOther({Act::write, 2}),
                        {Act::restore, 0, {1}},
                        {Act::create, 5, {2}, unit, LdmVolType::Simple},
                        {Act::take, 0, {3}},
                        {Act::take, 0, {1}},
                        {Act::shrink, 1, {}, unit},
                        {Act::putBack, 0, {1}},
                        {Act::take, 0, {2}},
                        byOther({Act::write, 1}),
                        {Act::putBack, 0, {3}},
                        {Act::take, 0, {1}},
                        {Act::create, 10, {3}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {2}},
                        {Act::putBack, 0, {1}},
                        {Act::reactivate, 1}},
                       1,
                       LdmVolumeState::Failed},
                      {"AMirrorThatHasShrunkAndOfWhoseOtherDiskAnOlderCopyIsThere",
                       3,
                       {{Act::create, 1, {1, 2}, 2 * unit, LdmVolType::Mirrored},
                        {Act::take, 0, {3}},
                        {Act::shrink, 1, {}, unit},
                        {Act::copy, 0, {1, 5}, 1},
                        {Act::take, 0, {5}},
                        {Act::write, 1},
                        {Act::take, 0, {2}},
                        {Act::putBack, 0, {1}},
                        {Act::write, 1},
                        {Act::swap},
                        {Act::take, 0, {2}},
                        {Act::take, 0, {5}},
                        {Act::create, 4, {3}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {1}},
                        {Act::putBack, 0, {5}},
                        {Act::putBack, 0, {2}},
                        {Act::reactivate, 1}},
                       1,
                       LdmVolumeState::Failed},
                      // Nothing tells whether the copy was written last, or the disk itself with the group.
                      {"AMirrorWithACopyOfADiskThatWasWrittenAloneWhileTheGroupWentOnWithTheDiskItself",
                       3,
                       {{Act::create, 1, {2, 3}, unit, LdmVolType::Mirrored},
                        {Act::copy, 0, {2, 5}, 1},
                        {Act::take, 0, {1}},
                        {Act::take, 0, {3}},
                        {Act::create, 4, {5}, unit, LdmVolType::Simple},  // however many stores there were
                        {Act::create, 5, {5}, unit, LdmVolType::Simple},
                        {Act::create, 6, {5}, unit, LdmVolType::Simple},
                        {Act::create, 7, {5}, unit, LdmVolType::Simple},
                        {Act::create, 8, {5}, unit, LdmVolType::Simple},
                        {Act::write, 1},
                        {Act::swap},
                        {Act::create, 2, {1}, unit, LdmVolType::Simple},
                        {Act::write, 1},
                        {Act::take, 0, {2}},
                        {Act::putBack, 0, {5}},
                        {Act::create, 3, {1}, unit, LdmVolType::Simple},
                        {Act::reactivate, 1}},
                       1,
                       LdmVolumeState::Failed},
                      {"AMirrorOfWhichOnlyACopyOfAClearedDiskHasAHalf",
                       4,
                       {{Act::copy, 0, {2, 6}, 1},
                        {Act::keep, 0, {4}},
                        {Act::create, 1, {6, 4}, unit, LdmVolType::Mirrored},
                        {Act::swap},
                        {Act::create, 2, {2}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {1}},
                        {Act::create, 3, {1}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {3}},
                        {Act::putBack, 0, {4}},
                        {Act::restore, 0, {4}},
                        {Act::putBack, 0, {6}},
                        {Act::clear, 0, {2}},
                        {Act::create, 4, {6}, unit, LdmVolType::Simple}},
                       1,
                       LdmVolumeState::Healthy},
                      {"AMirrorOfWhichOnlyACopyOfAClearedDiskHasAHalfWhereTheOthersHadALaterStore",
                       4,
                       {{Act::copy, 0, {2, 6}, 1},
                        {Act::keep, 0, {4}},
                        {Act::create, 1, {6, 4}, 3 * unit, LdmVolType::Mirrored},
                        {Act::swap},
                        {Act::create, 2, {2}, 2 * unit, LdmVolType::Simple},
                        {Act::remove, 2},
                        {Act::putBack, 0, {6}},
                        {Act::putBack, 0, {1}},
                        {Act::putBack, 0, {3}},
                        {Act::putBack, 0, {4}},
                        {Act::restore, 0, {4}},
                        {Act::create, 3, {}, 18 * unit, LdmVolType::Spanned},
                        {Act::clear, 0, {2}},
                        {Act::create, 4, {1}, unit, LdmVolType::Simple},
                        {Act::create, 5, {6}, unit, LdmVolType::Simple}},
                       1,
                       LdmVolumeState::Healthy},
                      {"AMirrorWhoseDiskWasClearedBesideAnExactCopy",
                       2,
                       {{Act::create, 1, {1, 2}, unit, LdmVolType::Mirrored},
                        {Act::copy, 0, {2, 5}},
                        {Act::write, 1},
                        {Act::clear, 0, {2}},
                        {Act::write, 1},
                        {Act::create, 2, {5}, unit, LdmVolType::Simple}},
                       1,
                       LdmVolumeState::FailedRedundancy},
                      {"AMirrorWithoutItsOtherDiskWhereOneWasClearedBesideItsOlderCopy",
                       3,
                       {{Act::create, 1, {1, 2}, unit, LdmVolType::Mirrored},
                        {Act::copy, 0, {2, 5}, 1},
                        {Act::write, 1},
                        {Act::take, 0, {1}},
                        {Act::create, 2, {3}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {2}},
                        {Act::clear, 0, {5}}},
                       1,
                       LdmVolumeState::Failed},
                      {"AMirrorWithoutItsOtherDiskWhereTheOlderCopyOfAClearedOneHasADeletedVolume",
                       3,
                       {{Act::create, 1, {1, 2}, unit, LdmVolType::Mirrored},
                        {Act::create, 2, {2}, unit, LdmVolType::Simple},
                        {Act::copy, 0, {2, 5}, 1},
                        {Act::remove, 2},
                        {Act::write, 1},
                        {Act::take, 0, {1}},
                        {Act::create, 3, {3}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {2}},
                        {Act::clear, 0, {5}}},
                       1,
                       LdmVolumeState::Failed},
                      {"AMirrorWhoseNewestHalfWouldGoWithADiskThatHasAnOlderCopy",
                       2,
                       {{Act::create, 1, {1, 2}, unit, LdmVolType::Mirrored},
                        {Act::copy, 0, {2, 5}, 1},
                        {Act::take, 0, {1}},
                        {Act::write, 1},
                        {Act::putBack, 0, {1}},
                        {Act::putBack, 0, {2}},
                        {Act::clear, 0, {5}}},
                       1,
                       LdmVolumeState::FailedRedundancy},
                      {"AMirrorWhoseOlderDiskHasADeletedVolumeAndIsLeftOnceItsCopyWasCleared",
                       2,
                       {{Act::create, 1, {1, 2}, unit, LdmVolType::Mirrored},
                        {Act::create, 2, {2}, unit, LdmVolType::Simple},
                        {Act::copy, 0, {2, 5}, 1},
                        {Act::write, 1},
                        {Act::remove, 2},
                        {Act::putBack, 0, {2}},
                        {Act::clear, 0, {5}}},
                       1,
                       LdmVolumeState::FailedRedundancy},
                      {"ARaid5WithoutOneDiskWhereTheOlderOneOfAnotherIsLeftOnceItsCopyWasCleared",
                       3,
                       {{Act::create, 1, {1, 2, 3}, unit, LdmVolType::Raid5},
                        {Act::create, 2, {2}, unit, LdmVolType::Simple},
                        {Act::copy, 0, {2, 5}, 1},
                        {Act::remove, 2},
                        {Act::write, 1},
                        {Act::take, 0, {1}},
                        {Act::create, 3, {3}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {2}},
                        {Act::clear, 0, {5}}},
                       1,
                       LdmVolumeState::Failed},
                      {"AMirrorOfADiskAndAnotherThatWereEachUsedWithACopyOfTheOther",
                       2,
                       {{Act::create, 1, {1, 2}, unit, LdmVolType::Mirrored},
                        {Act::copy, 0, {1, 6}},
                        {Act::copy, 0, {2, 5}},
                        {Act::take, 0, {1}},
                        {Act::take, 0, {5}},
                        {Act::create, 2, {2}, unit, LdmVolType::Simple},
                        {Act::create, 3, {2}, unit, LdmVolType::Simple},
                        {Act::create, 4, {2}, unit, LdmVolType::Simple},
                        {Act::create, 5, {2}, unit, LdmVolType::Simple},
                        {Act::swap},
                        {Act::create, 6, {1}, unit, LdmVolType::Simple},
                        {Act::write, 1},
                        {Act::take, 0, {5}},
                        {Act::putBack, 0, {2}}},
                       1,
                       LdmVolumeState::Failed},
                      {"AMirrorThatHadGrownBeforeItsDiskWasWrittenBackFromAnImageAndWrittenAlone",
                       3,
                       {{Act::create, 1, {1, 2}, unit, LdmVolType::Mirrored},
                        {Act::keep, 0, {1}},
                        {Act::create, 2, {2}, unit, LdmVolType::Simple},
                        {Act::create, 3, {2}, unit, LdmVolType::Simple},
                        {Act::create, 4, {2}, unit, LdmVolType::Simple},
                        {Act::create, 5, {2}, unit, LdmVolType::Simple},
                        {Act::grow, 1, {1, 2}, 2 * unit},
                        {Act::restore, 0, {1}},
                        {Act::take, 0, {2}},
                        {Act::take, 0, {3}},
                        {Act::write, 1},
                        {Act::swap},
                        {Act::create, 6, {3}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {1}}},
                       1,
                       LdmVolumeState::Failed},
                      // The user has to choose one.
                      {"AMirrorWhoseHalvesWereWrittenApartAfterOneHadShrunk",
                       3,
                       {{Act::create, 1, {1, 2}, 2 * unit, LdmVolType::Mirrored},
                        {Act::take, 0, {3}},
                        {Act::take, 0, {1}},
                        {Act::shrink, 1, {}, unit},
                        {Act::write, 1},
                        {Act::swap},
                        {Act::take, 0, {3}},
                        {Act::write, 1},
                        {Act::swap},
                        {Act::take, 0, {2}},
                        {Act::create, 4, {3}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {1}},
                        {Act::putBack, 0, {2}}},
                       1,
                       LdmVolumeState::Failed},
                      {"ANewOneThatAnOlderCopyOfItsDiskLacks",
                       3,
                       {{Act::create, 8, {1}, unit, LdmVolType::Simple},
                        {Act::create, 9, {1}, unit, LdmVolType::Simple},
                        {Act::create, 1, {1, 2}, unit, LdmVolType::Mirrored},
                        byOther({Act::remove, 8}),
                        {Act::keep, 0, {1}},
                        {Act::take, 0, {2}},
                        byOther({Act::remove, 9}),
                        byOther({Act::create, 2, {1}, unit, LdmVolType::Simple}),
                        {Act::restore, 0, {1}},
                        {Act::create, 3, {3}, unit, LdmVolType::Simple},
                        {Act::swap},
                        {Act::putBack, 0, {1}},
                        byOther({Act::remove, 9}),
                        {Act::swap},
                        {Act::create, 4, {3}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {1}}},
                       2,
                       LdmVolumeState::Failed},
                      {"ANewOneThatAnotherSystemMadeOnAnOlderCopy",
                       3,
                       {{Act::create, 1, {1, 2}, unit, LdmVolType::Mirrored},
                        {Act::keep, 0, {1}},
                        {Act::take, 0, {2}},
                        byOther({Act::create, 2, {3}, unit, LdmVolType::Simple}),
                        {Act::restore, 0, {1}},
                        {Act::create, 3, {3}, unit, LdmVolType::Simple},
                        {Act::take, 0, {3}},
                        byOther({Act::create, 4, {1}, unit, LdmVolType::Simple}),
                        {Act::swap},
                        {Act::create, 5, {3}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {1}},
                        {Act::create, 6, {1}, unit, LdmVolType::Simple}},
                       4,
                       LdmVolumeState::Healthy},
                      {"ARaid5WhoseOldColumnHasJoinedDisksThatNeverKnewIt",
                       4,
                       {{Act::take, 0, {3}},
                        byOther({Act::create, 1, {1, 2, 4}, unit, LdmVolType::Raid5}),
                        {Act::take, 0, {4}},
                        byOther({Act::write, 1}),
                        {Act::putBack, 0, {4}},
                        {Act::swap},
                        {Act::create, 2, {3}, unit, LdmVolType::Simple},
                        {Act::remove, 2},
                        {Act::putBack, 0, {4}},
                        {Act::create, 3, {4}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {1}},
                        {Act::putBack, 0, {2}}},
                       1,
                       LdmVolumeState::FailedRedundancy},
                      {"ARaid5WhoseDisksJoinTheOneThatNeverKnewItOneByOne",
                       4,
                       {{Act::take, 0, {3}},
                        {Act::create, 1, {1, 2, 4}, unit, LdmVolType::Raid5},
                        {Act::swap},
                        {Act::create, 2, {3}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {2}},
                        {Act::create, 3, {2}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {1}},
                        {Act::create, 4, {1}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {4}},
                        {Act::write, 1}},
                       1,
                       LdmVolumeState::Healthy},
                      {"ARaid5OfWhichOneDiskIsDeadWhileTheOthersJoinTheOneThatNeverKnewIt",
                       4,
                       {{Act::take, 0, {3}},
                        {Act::create, 1, {1, 2, 4}, unit, LdmVolType::Raid5},
                        {Act::swap},
                        {Act::create, 2, {3}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {2}},
                        {Act::create, 3, {2}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {1}},
                        {Act::reactivate, 1}},
                       1,
                       LdmVolumeState::FailedRedundancy},
                      {"ARaid5OfWhichTwoDisksWereAwayAndOneIsDead",
                       3,
                       {{Act::create, 1, {1, 2, 3}, unit, LdmVolType::Raid5},
                        {Act::take, 0, {2}},
                        {Act::take, 0, {3}},
                        {Act::create, 2, {1}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {2}},
                        {Act::reactivate, 1}},
                       1,
                       LdmVolumeState::FailedRedundancy},
                      {"ARaid5WhoseOldColumnIsBackWhileAnotherDiskIsDead",
                       3,
                       {{Act::create, 1, {1, 2, 3}, unit, LdmVolType::Raid5},
                        {Act::take, 0, {2}},
                        {Act::write, 1},
                        {Act::take, 0, {3}},
                        {Act::putBack, 0, {2}},
                        {Act::reactivate, 1}},
                       1,
                       LdmVolumeState::Failed},
                      {"ARaid5WhoseDisksWereUsedByTurnsWithTheOneOfItsOldColumn",
                       3,
                       {{Act::create, 1, {1, 2, 3}, unit, LdmVolType::Raid5},
                        {Act::take, 0, {2}},
                        {Act::create, 2, {1}, unit, LdmVolType::Simple},
                        {Act::swap},
                        {Act::create, 3, {2}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {3}},
                        {Act::create, 4, {2}, unit, LdmVolType::Simple},
                        {Act::swap},
                        {Act::create, 5, {1}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {2}},
                        {Act::putBack, 0, {3}}},
                       1,
                       LdmVolumeState::FailedRedundancy},
                      {"AMirrorWhoseNewerHalfHasNoRoomWhenTheOlderOneComesBack",
                       3,
                       {{Act::create, 1, {3, 1}, 6 * unit, LdmVolType::Spanned},
                        {Act::take, 0, {3}},
                        {Act::remove, 1},
                        {Act::create, 2, {2, 1}, unit, LdmVolType::Mirrored},
                        {Act::take, 0, {2}},
                        {Act::write, 2},
                        {Act::unmirror, 2, {0}},
                        {Act::take, 0, {1}},
                        {Act::putBack, 0, {3}},
                        {Act::create, 3, {3}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {1}},
                        {Act::putBack, 0, {2}},
                        {Act::create, 4, {2}, unit, LdmVolType::Simple},
                        {Act::remove, 1},
                        {Act::create, 5, {1}, unit, LdmVolType::Simple}},
                       2,
                       LdmVolumeState::Healthy},
                      {"AMirrorWhoseNewerHalfHasNoRoomWhileTheOlderOneIsThere",
                       4,
                       {{Act::create, 1, {4, 1}, 3 * unit, LdmVolType::Mirrored},
                        {Act::take, 0, {4}},
                        {Act::create, 2, {1, 2}, 2 * unit, LdmVolType::Mirrored},
                        {Act::swap},
                        {Act::putBack, 0, {2}},
                        {Act::remove, 1},
                        {Act::write, 2},
                        {Act::mirror, 2, {4}},
                        {Act::take, 0, {2}},
                        {Act::write, 2},
                        {Act::putBack, 0, {3}},
                        {Act::putBack, 0, {1}},
                        {Act::take, 0, {4}},
                        {Act::clear, 0, {1}},
                        {Act::putBack, 0, {2}},
                        {Act::putBack, 0, {4}},
                        {Act::create, 3, {2}, unit, LdmVolType::Simple},
                        {Act::remove, 1},
                        {Act::create, 4, {2}, unit, LdmVolType::Simple}},
                       2,
                       LdmVolumeState::Healthy},
                      {"AMirrorWhoseNewestHalfIsBackBesideACopyOfOneWhoseDiskWasCleared",
                       3,
                       {{Act::create, 1, {1, 2}, unit, LdmVolType::Mirrored},
                        {Act::take, 0, {1}},
                        {Act::mirror, 1, {3}},
                        {Act::swap},
                        {Act::write, 1},
                        {Act::putBack, 0, {3}},
                        {Act::create, 2, {1}, unit, LdmVolType::Simple},
                        {Act::swap},
                        {Act::putBack, 0, {3}},
                        {Act::clear, 0, {2}},
                        {Act::putBack, 0, {1}}},
                       1,
                       LdmVolumeState::Failed},
                      {"AMirrorOfWhoseTwoNewerHalvesOneHasNoRoom",
                       4,
                       {{Act::create, 1, {2}, 2 * unit, LdmVolType::Simple},
                        {Act::create, 2, {1}, unit, LdmVolType::Simple},
                        {Act::take, 0, {4}},
                        {Act::remove, 1},
                        {Act::mirror, 2, {2}},
                        {Act::mirror, 2, {3}},
                        {Act::take, 0, {1}},
                        {Act::write, 2},
                        {Act::swap},
                        {Act::take, 0, {1}},
                        {Act::create, 3, {4}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {1}},
                        {Act::putBack, 0, {2}},
                        {Act::putBack, 0, {3}},
                        {Act::create, 4, {1}, unit, LdmVolType::Simple}},
                       2,
                       LdmVolumeState::Healthy},
                      {"AMirrorWhoseOldHalfHasNoRoomOnADiskThatWasUsedLast",
                       4,
                       {{Act::create, 1, {2}, 2 * unit, LdmVolType::Simple},
                        {Act::create, 2, {1}, unit, LdmVolType::Simple},
                        {Act::take, 0, {4}},
                        {Act::remove, 1},
                        {Act::mirror, 2, {2}},
                        {Act::mirror, 2, {3}},
                        {Act::take, 0, {2}},
                        {Act::write, 2},
                        {Act::putBack, 0, {2}},
                        {Act::create, 3, {3}, unit, LdmVolType::Simple},
                        {Act::take, 0, {1}},
                        {Act::take, 0, {3}},
                        {Act::create, 4, {2}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {4}},
                        {Act::take, 0, {2}},
                        {Act::create, 5, {4}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {1}},
                        {Act::putBack, 0, {2}},
                        {Act::create, 6, {1}, unit, LdmVolType::Simple}},
                       2,
                       LdmVolumeState::Healthy},
                      {"AMirrorWhoseDiskKnowsThatItsHalfIsOldWhileTheOtherIsAway",
                       3,
                       {{Act::create, 1, {1}, unit, LdmVolType::Simple},
                        {Act::take, 0, {3}},
                        {Act::mirror, 1, {2}},
                        {Act::take, 0, {1}},
                        {Act::write, 1},
                        {Act::putBack, 0, {1}},
                        {Act::create, 2, {2}, unit, LdmVolType::Simple},
                        {Act::swap},
                        {Act::create, 3, {3}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {1}},
                        {Act::create, 4, {1}, unit, LdmVolType::Simple}},
                       1,
                       LdmVolumeState::Failed},
                      {"AMirrorWhoseNewerHalfIsBackThoughTheDiskOfTheOlderOneWasUsedLast",
                       4,
                       {{Act::create, 1, {1}, unit, LdmVolType::Simple},
                        {Act::take, 0, {3}},
                        {Act::mirror, 1, {2}},
                        {Act::take, 0, {1}},
                        {Act::write, 1},
                        {Act::take, 0, {2}},
                        {Act::putBack, 0, {1}},
                        {Act::create, 2, {4}, unit, LdmVolType::Simple},
                        {Act::swap},
                        {Act::take, 0, {2}},
                        {Act::create, 3, {3}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {1}},
                        {Act::putBack, 0, {2}},
                        {Act::create, 4, {1}, unit, LdmVolType::Simple}},
                       1,
                       LdmVolumeState::Healthy},
                      {"AMirrorOfWhichTwoDisksKnowThatOnlyTheThirdHalfIsGood",
                       4,
                       {{Act::create, 1, {1}, unit, LdmVolType::Simple},
                        {Act::take, 0, {4}},
                        {Act::mirror, 1, {2}},
                        {Act::mirror, 1, {3}},
                        {Act::take, 0, {2}},
                        {Act::write, 1},
                        {Act::putBack, 0, {2}},
                        {Act::create, 2, {3}, unit, LdmVolType::Simple},
                        {Act::take, 0, {1}},
                        {Act::write, 1},
                        {Act::swap},
                        {Act::take, 0, {1}},
                        {Act::create, 3, {4}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {1}},
                        {Act::putBack, 0, {2}},
                        {Act::create, 4, {1}, unit, LdmVolType::Simple}},
                       1,
                       LdmVolumeState::Failed},
                      {"AMirrorWhoseOldHalfHasNoRoomOnADiskThatWasUsedLastAndKnowsTheOneThatIsGood",
                       4,
                       {{Act::create, 1, {3}, 2 * unit, LdmVolType::Simple},
                        {Act::create, 2, {1}, unit, LdmVolType::Simple},
                        {Act::take, 0, {4}},
                        {Act::remove, 1},
                        {Act::mirror, 2, {2}},
                        {Act::mirror, 2, {3}},
                        {Act::take, 0, {1}},
                        {Act::take, 0, {3}},
                        {Act::write, 2},
                        {Act::putBack, 0, {3}},
                        {Act::create, 3, {2}, unit, LdmVolType::Simple},
                        {Act::take, 0, {2}},
                        {Act::create, 4, {3}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {4}},
                        {Act::take, 0, {3}},
                        {Act::create, 5, {4}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {1}},
                        {Act::putBack, 0, {2}},
                        {Act::putBack, 0, {3}},
                        {Act::create, 6, {1}, unit, LdmVolType::Simple}},
                       2,
                       LdmVolumeState::Healthy},
                      {"AMirrorWhoseOldHalfWasKeptAndWrittenOnADiskWhereItHasNoRoom",
                       4,
                       {{Act::create, 1, {3}, 2 * unit, LdmVolType::Simple},
                        {Act::create, 2, {1}, unit, LdmVolType::Simple},
                        {Act::take, 0, {4}},
                        {Act::remove, 1},
                        {Act::mirror, 2, {2}},
                        {Act::mirror, 2, {3}},
                        {Act::take, 0, {1}},
                        {Act::take, 0, {3}},
                        {Act::write, 2},
                        {Act::putBack, 0, {3}},
                        {Act::create, 3, {2}, unit, LdmVolType::Simple},
                        {Act::take, 0, {2}},
                        {Act::unmirror, 2, {0}},
                        {Act::unmirror, 2, {0}},
                        {Act::write, 2},
                        {Act::putBack, 0, {4}},
                        {Act::take, 0, {3}},
                        {Act::create, 5, {4}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {1}},
                        {Act::putBack, 0, {2}},
                        {Act::putBack, 0, {3}},
                        {Act::create, 6, {1}, unit, LdmVolType::Simple}},
                       2,
                       LdmVolumeState::Failed},
                      {"TheLastHalfOfAMirrorThatOnlyTheCopyOfItsDiskHas",
                       4,
                       {{Act::copy, 0, {2, 6}, 1},
                        byOther({Act::create, 1, {4, 6}, unit, LdmVolType::Mirrored}),
                        {Act::swap},
                        {Act::putBack, 0, {3}},
                        {Act::create, 2, {3}, unit, LdmVolType::Simple},
                        {Act::swap},
                        {Act::unmirror, 1, {4}},
                        {Act::swap},
                        {Act::putBack, 0, {4}}},
                       1,
                       LdmVolumeState::Failed},
                      {"AMirrorThatAnotherSystemMadeBeforeOneDiskWasPutBackToAnOldState",
                       3,
                       {{Act::keep, 0, {3}},
                        byOther({Act::create, 1, {1, 3}, unit, LdmVolType::Mirrored}),
                        {Act::restore, 0, {3}},
                        {Act::take, 0, {1}},
                        {Act::take, 0, {2}},
                        {Act::create, 2, {3}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {1}},
                        {Act::putBack, 0, {2}},
                        {Act::create, 3, {1}, unit, LdmVolType::Simple}},
                       1,
                       LdmVolumeState::Healthy},
                      {"ARaid5ThatAnotherSystemMadeBeforeOneDiskWasPutBackToAnOldState",
                       4,
                       {{Act::keep, 0, {3}},
                        byOther({Act::create, 1, {1, 2, 3, 4}, unit, LdmVolType::Raid5}),
                        {Act::restore, 0, {3}},
                        {Act::take, 0, {1}},
                        {Act::take, 0, {2}},
                        {Act::take, 0, {4}},
                        {Act::create, 2, {3}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {1}},
                        {Act::putBack, 0, {2}},
                        {Act::putBack, 0, {4}},
                        {Act::remove, 2},
                        {Act::create, 3, {1}, unit, LdmVolType::Simple},
                        {Act::take, 0, {3}}},
                       1,
                       LdmVolumeState::FailedRedundancy},
                      {"TheLastHalfOfAMirrorWhoseDeletionWasCutOffBeforeTheRemovedOneWasWritten",
                       3,
                       {{Act::create, 1, {1, 2}, unit, LdmVolType::Mirrored},
                        {Act::take, 0, {2}},
                        {Act::unmirror, 1, {0}},
                        {.act = Act::remove, .volume = 1, .writes = 5},
                        {Act::swap},
                        {Act::write, 1},
                        {Act::swap},
                        {Act::take, 0, {1}},
                        {Act::create, 2, {3}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {1}},
                        {Act::putBack, 0, {2}}},
                       1,
                       LdmVolumeState::Healthy},
                      // Disks 2 and 4 stay out for mirrors of which the user has to choose a half.
                      {"AMirrorOfWhichOnlyAPartOfOneHalfCouldComeBack",
                       4,
                       {{Act::create, 1, {3, 4}, unit, LdmVolType::Mirrored},
                        {Act::create, 2, {3, 2}, unit, LdmVolType::Mirrored},
                        {Act::create, 3, {1, 4}, 6 * unit, LdmVolType::Spanned},
                        {Act::mirror, 3, {2}},
                        {Act::take, 0, {3}},
                        byOther({Act::write, 1}),
                        byOther({Act::write, 2}),
                        {Act::swap},
                        {Act::write, 1},
                        {Act::write, 2},
                        {Act::putBack, 0, {1}},
                        {Act::putBack, 0, {2}},
                        {Act::putBack, 0, {4}},
                        {Act::mirror, 3, {3}},
                        {Act::create, 4, {3}, unit, LdmVolType::Simple}},
                       3,
                       LdmVolumeState::Healthy},
                      {"ANewOneOnADiskOfAMirrorWhoseHalvesWereBothUsedInPart",
                       4,
                       {{Act::create, 1, {4, 3}, 6 * unit, LdmVolType::Striped},
                        {Act::mirror, 1, {2, 1}},
                        {Act::create, 2, {3, 1}, unit, LdmVolType::Mirrored},
                        {Act::take, 0, {2}},
                        {Act::take, 0, {4}},
                        {Act::create, 3, {1}, unit, LdmVolType::Simple},
                        {Act::swap},
                        {Act::create, 4, {2}, unit, LdmVolType::Simple},
                        {Act::take, 0, {2}},
                        {Act::swap},
                        byOther({Act::write, 2}),
                        {Act::putBack, 0, {4}},
                        {Act::create, 5, {3}, unit, LdmVolType::Simple}},
                       5,
                       LdmVolumeState::Healthy},
                      {"ASimpleOneOfWhichAnotherGotRoomOnTheirDiskAlone",
                       2,
                       {{Act::create, 1, {2}, 2 * unit, LdmVolType::Simple},
                        {Act::create, 2, {2}, unit, LdmVolType::Simple},
                        {Act::create, 3, {2}, unit, LdmVolType::Simple},
                        {Act::take, 0, {1}},
                        {Act::shrink, 1, {}, unit},
                        {Act::grow, 2, {2}, 2 * unit},
                        {Act::swap},
                        {Act::create, 4, {1}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {2}}},
                       1,
                       LdmVolumeState::Healthy},
                      {"ASimpleOneThatHasItsOldSizeInAnotherPlaceOnItsDiskAlone",
                       2,
                       {{Act::create, 1, {2}, 2 * unit, LdmVolType::Simple},
                        {Act::take, 0, {1}},
                        {Act::shrink, 1, {}, unit},
                        {Act::create, 2, {2}, unit, LdmVolType::Simple},
                        {Act::grow, 1, {2}, 2 * unit},
                        {Act::write, 1},
                        {Act::swap},
                        {Act::create, 3, {1}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {2}},
                        {Act::reactivate, 1}},
                       1,
                       LdmVolumeState::Healthy},
                      {"ARaid5WhereADeletedOneHadItsEndInTheImageOfItsDisk",
                       3,
                       {{Act::create, 1, {2}, 2 * unit, LdmVolType::Simple},
                        {Act::keep, 0, {2}},
                        {Act::shrink, 1, {}, unit},
                        {Act::create, 2, {1, 2, 3}, unit, LdmVolType::Raid5},
                        {Act::restore, 0, {2}},
                        {Act::remove, 1},
                        {Act::reactivate, 2}},
                       2,
                       LdmVolumeState::Healthy},
                      {"ASimpleOneThatShrankBesideAnotherOnADiskThatTheGroupHasNeverSeen",
                       3,
                       {{Act::clear, 0, {3}},
                        {Act::create, 1, {2}, 2 * unit, LdmVolType::Simple},
                        {Act::take, 0, {1}},
                        {Act::add, 0, {3}},
                        {Act::create, 2, {2, 3}, unit, LdmVolType::Striped},
                        {Act::shrink, 1, {}, unit},
                        {Act::take, 0, {3}},
                        {Act::swap},
                        {Act::take, 0, {3}},
                        {Act::create, 3, {1}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {2}},
                        {Act::reactivate, 1}},
                       1,
                       LdmVolumeState::Healthy},
                      {"ASimpleOneThatShrankForAnotherOnItsDiskAlone",
                       2,
                       {{Act::create, 1, {2}, 2 * unit, LdmVolType::Simple},
                        {Act::take, 0, {1}},
                        {Act::shrink, 1, {}, unit},
                        {Act::create, 2, {2}, unit, LdmVolType::Simple},
                        {Act::write, 1},
                        {Act::swap},
                        {Act::create, 3, {1}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {2}},
                        {Act::reactivate, 1}},
                       1,
                       LdmVolumeState::Healthy},
                      // Disk 1 stays out for the other mirror.
                      {"AMirrorOfWhichAMemberHasAPartWhileADiskOfTheOtherHalfIsMissing",
                       4,
                       {{Act::create, 1, {1, 4}, unit, LdmVolType::Striped},
                        {Act::mirror, 1, {2, 3}},
                        byOther({Act::create, 2, {3, 1}, unit, LdmVolType::Mirrored}),
                        {Act::take, 0, {1}},
                        {Act::take, 0, {2}},
                        {Act::take, 0, {3}},
                        {Act::create, 3, {4}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {1}},
                        {Act::putBack, 0, {2}},
                        {Act::create, 4, {4}, unit, LdmVolType::Simple}},
                       1,
                       LdmVolumeState::FailedRedundancy},
                      // Disk 1 stays out for the other mirror, and disk 2 has an old half.
                      {"AMirrorThatGotANewHalfWhileItsOnlyGoodOneStayedOut",
                       4,
                       {{Act::create, 1, {1, 3}, 6 * unit, LdmVolType::Spanned},
                        {Act::mirror, 1, {4, 2}},
                        {Act::create, 2, {1, 2}, unit, LdmVolType::Mirrored},
                        {Act::take, 0, {2}},
                        {Act::take, 0, {3}},
                        {Act::take, 0, {4}},
                        {Act::write, 2},
                        {Act::putBack, 0, {3}},
                        {Act::take, 0, {1}},
                        {Act::create, 3, {3}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {1}},
                        {Act::putBack, 0, {2}},
                        {Act::mirror, 2, {3}},
                        {Act::take, 0, {1}},
                        {Act::take, 0, {2}}},
                       2,
                       LdmVolumeState::FailedRedundancy},
                      {"AMirrorWhoseNewestHalfItsGroupHasNeverHeardOf",
                       4,
                       {{Act::create, 1, {1, 2}, unit, LdmVolType::Mirrored},
                        {Act::take, 0, {4}},
                        {Act::mirror, 1, {3}},
                        {Act::take, 0, {1}},
                        {Act::take, 0, {2}},
                        {Act::write, 1},
                        {Act::putBack, 0, {4}},
                        {Act::take, 0, {3}},
                        {Act::create, 2, {4}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {1}},
                        {Act::putBack, 0, {2}},
                        {Act::putBack, 0, {3}}},
                       1,
                       LdmVolumeState::Failed},
                      {"AMirrorWithADiskThatWasPutBackToAnOldStateAndUsedWithAThirdOne",
                       3,
                       {{Act::create, 1, {1, 2}, unit, LdmVolType::Mirrored},
                        {Act::take, 0, {3}},
                        {Act::keep, 0, {1}},
                        {Act::create, 2, {2}, unit, LdmVolType::Simple},
                        {Act::write, 1},
                        {Act::take, 0, {2}},
                        {Act::restore, 0, {1}},
                        {Act::putBack, 0, {3}},
                        {Act::create, 3, {3}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {2}}},
                       1,
                       LdmVolumeState::Failed},
                      {"ARaid5ThatWasWrittenAfterACopyOfItsDiskWasUsedAlone",
                       3,
                       {{Act::create, 1, {1, 2, 3}, unit, LdmVolType::Raid5},
                        {Act::copy, 0, {3, 4}, 1},
                        {Act::take, 0, {1}},
                        {Act::take, 0, {2}},
                        {Act::create, 2, {4}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {1}},
                        {Act::putBack, 0, {2}},
                        {Act::write, 1},
                        {Act::take, 0, {4}},
                        {Act::putBack, 0, {3}}},
                       1,
                       LdmVolumeState::FailedRedundancy},
                      {"AMirrorThatGotAHalfBesideADiskWithOneThatIsUnknown",
                       4,
                       {{Act::create, 1, {1, 2}, unit, LdmVolType::Mirrored},
                        {Act::take, 0, {2}},
                        {Act::mirror, 1, {4}},
                        {Act::swap},
                        {Act::unmirror, 1, {0}},
                        {Act::putBack, 0, {3}},
                        {Act::putBack, 0, {4}},
                        {Act::mirror, 1, {3}}},
                       1,
                       LdmVolumeState::Healthy},
                      {"AMirrorThatGotAHalfFromOneThatIsOlderThanThatOfADiskWhichWasUsedWithItsCopy",
                       3,
                       {{Act::create, 1, {1, 2}, unit, LdmVolType::Mirrored},
                        {Act::copy, 0, {2, 5}, 1},
                        {Act::take, 0, {3}},
                        {Act::create, 2, {1}, unit, LdmVolType::Simple},
                        {Act::write, 1},
                        {Act::swap},
                        {Act::create, 3, {2}, unit, LdmVolType::Simple},  // however many stores there were
                        {Act::create, 4, {2}, unit, LdmVolType::Simple},
                        {Act::create, 5, {2}, unit, LdmVolType::Simple},
                        {Act::create, 6, {2}, unit, LdmVolType::Simple},
                        {Act::mirror, 1, {3}},
                        {Act::putBack, 0, {1}}},
                       1,
                       LdmVolumeState::Failed},
                      {"AMirrorWithoutTheHalfOfADiskThatComesBackAndWasUsedWithACopyOfAnother",
                       3,
                       {{Act::create, 1, {1, 2}, unit, LdmVolType::Mirrored},
                        {Act::copy, 0, {2, 5}},
                        {Act::take, 0, {5}},
                        {Act::take, 0, {3}},
                        {Act::create, 2, {1}, unit, LdmVolType::Simple},
                        {Act::swap},
                        {Act::create, 3, {5}, unit, LdmVolType::Simple},  // however many stores there were
                        {Act::create, 4, {5}, unit, LdmVolType::Simple},
                        {Act::create, 5, {5}, unit, LdmVolType::Simple},
                        {Act::create, 6, {5}, unit, LdmVolType::Simple},
                        {Act::mirror, 1, {3}},
                        {Act::unmirror, 1, {0}},
                        {Act::putBack, 0, {1}}},
                       1,
                       LdmVolumeState::Healthy},
                      {"AMirrorWhoseNewestHalfWasMadeFromACopyOfADiskThatNeverHeardOfIt",
                       3,
                       {{Act::create, 1, {1, 2}, unit, LdmVolType::Mirrored},
                        {Act::copy, 0, {2, 5}, 1},
                        {Act::mirror, 1, {3}},
                        {Act::write, 1},
                        {Act::swap},
                        {Act::create, 2, {2}, unit, LdmVolType::Simple},  // however many stores there were
                        {Act::create, 3, {2}, unit, LdmVolType::Simple},
                        {Act::create, 4, {2}, unit, LdmVolType::Simple},
                        {Act::create, 5, {2}, unit, LdmVolType::Simple},
                        {Act::create, 6, {2}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {3}}},
                       1,
                       LdmVolumeState::Failed},
                      {"AMirrorThatHasGrownWithAFormerHalfWhileADiskThatCallsThatOldStaysOut",
                       3,
                       {{Act::create, 1, {3, 2}, unit, LdmVolType::Mirrored},
                        {Act::take, 0, {3}},
                        {Act::create, 2, {2}, unit, LdmVolType::Simple},
                        {Act::take, 0, {2}},
                        {Act::create, 3, {1}, unit, LdmVolType::Simple},
                        {Act::swap},
                        {Act::grow, 1, {3, 2}, 2 * unit},
                        {Act::putBack, 0, {1}},
                        {Act::reactivate, 1}},
                       1,
                       LdmVolumeState::Healthy},
                      {"AMirrorWhoseOldHalfWasUsedAloneAndMeetsADiskWithoutHalvesOnWhichAnotherSystemHasNotedIt",
                       4,
                       {{Act::take, 0, {4}},
                        byOther({Act::create, 1, {1, 2}, unit, LdmVolType::Mirrored}),
                        {Act::take, 0, {2}},
                        byOther({Act::write, 1}),
                        {Act::swap},
                        {Act::create, 2, {4}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {3}}},
                       1,
                       LdmVolumeState::Failed,
                       true},
                      {"ARaid5WhoseDiskCallsAMirrorsHalfOldThatWasCopiedAnewAndResizedSince",
                       4,
                       {{Act::create, 1, {2, 3, 4}, unit, LdmVolType::Raid5},
                        {Act::create, 2, {1, 2}, unit, LdmVolType::Mirrored},
                        {Act::take, 0, {2}},
                        byOther({Act::write, 2}),
                        {Act::putBack, 0, {2}},
                        {Act::take, 0, {4}},
                        {Act::reactivate, 2},
                        {Act::grow, 2, {1, 2}, 2 * unit},
                        {Act::putBack, 0, {4}}},
                       1,
                       LdmVolumeState::FailedRedundancy},
                      {"AMirrorWhoseNewHalfLiesWhereAnotherOneWasFilledWithoutTheDiskThatKnowsIt",
                       4,
                       {{Act::create, 1, {1, 2}, unit, LdmVolType::Mirrored},
                        {Act::mirror, 1, {3}, 0, {}, 49},
                        {Act::take, 0, {1}},
                        {Act::create, 2, {2, 3}, 2 * unit, LdmVolType::Mirrored, 8},
                        {Act::putBack, 0, {1}}},
                       1,
                       LdmVolumeState::FailedRedundancy},
                      {"ARaid5WhoseDiskCallsSuchAHalfOldAndWasLastStoredByAnotherSystem",
                       4,
                       {{Act::create, 1, {2, 3, 4}, unit, LdmVolType::Raid5},
                        {Act::create, 2, {1, 2}, unit, LdmVolType::Mirrored},
                        {Act::take, 0, {2}},
                        {Act::write, 2},
                        byOther({Act::write, 1}),
                        {Act::putBack, 0, {2}},
                        {Act::take, 0, {4}},
                        {Act::reactivate, 2},
                        {Act::grow, 2, {1, 2}, 2 * unit},
                        {Act::putBack, 0, {4}}},
                       1,
                       LdmVolumeState::FailedRedundancy},
                      {"AnOldHalfOfWhichOnlyADiskWithoutHalvesTellsThatWasChangedFirst",
                       4,
                       {{Act::create, 1, {1}, unit, LdmVolType::Simple},
                        {Act::take, 0, {4}},
                        {Act::mirror, 1, {3}},
                        {Act::take, 0, {1}},
                        {Act::write, 1},
                        {Act::swap},
                        {Act::take, 0, {1}},
                        {Act::create, 3, {4}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {1}},
                        {Act::putBack, 0, {2}},
                        {Act::create, 5, {2}, unit, LdmVolType::Simple},
                        {Act::create, 4, {1}, unit, LdmVolType::Simple}},
                       1,
                       LdmVolumeState::Failed},
                      {"AnOldHalfThatIsTakenAsItIs",
                       4,
                       {{Act::create, 1, {1}, unit, LdmVolType::Simple},
                        {Act::take, 0, {4}},
                        {Act::mirror, 1, {3}},
                        {Act::take, 0, {1}},
                        {Act::write, 1},
                        {Act::swap},
                        {Act::take, 0, {1}},
                        {Act::create, 3, {4}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {1}},
                        {Act::putBack, 0, {2}},
                        {Act::reactivate, 1},
                        {Act::create, 4, {1}, unit, LdmVolType::Simple}},
                       1,
                       LdmVolumeState::Healthy},
                      {"AMirrorWhoseNewHalfComesBackBesideADiskThatTellsOfTheOld",
                       4,
                       {{Act::create, 1, {1}, unit, LdmVolType::Simple},
                        {Act::take, 0, {4}},
                        {Act::mirror, 1, {3}},
                        {Act::take, 0, {1}},
                        {Act::write, 1},
                        {Act::swap},
                        {Act::take, 0, {1}},
                        {Act::create, 3, {4}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {1}},
                        {Act::putBack, 0, {2}},
                        {Act::putBack, 0, {3}},
                        {Act::create, 4, {1}, unit, LdmVolType::Simple},
                        {Act::create, 5, {3}, unit, LdmVolType::Simple}},
                       1,
                       LdmVolumeState::Healthy},
                      {"AMirrorThatGrewBehindAnotherVolumeWithoutADiskThatCallsItsReactivatedHalfOld",
                       4,
                       {{Act::create, 1, {1, 2}, unit, LdmVolType::Mirrored},
                        byOther({Act::create, 2, {1}, unit, LdmVolType::Simple}),
                        {Act::take, 0, {2}},
                        byOther({Act::write, 1}),
                        {Act::putBack, 0, {2}},
                        {Act::take, 0, {4}},
                        {Act::reactivate, 1},
                        {Act::grow, 1, {1, 2}, 2 * unit},
                        {Act::putBack, 0, {4}},
                        {Act::reactivate, 1}},
                       1,
                       LdmVolumeState::Healthy,
                       true},
                      {"AHalfThatWasCopiedAnewSinceAnotherDiskWasToldThatItIsOld",
                       4,
                       {{Act::create, 1, {1}, unit, LdmVolType::Simple},
                        {Act::take, 0, {4}},
                        {Act::mirror, 1, {3}},
                        {Act::take, 0, {1}},
                        {Act::write, 1},
                        {Act::take, 0, {2}},
                        {Act::putBack, 0, {1}},
                        {Act::reactivate, 1},
                        {Act::take, 0, {1}},
                        {Act::take, 0, {3}},
                        {Act::putBack, 0, {2}},
                        {Act::create, 5, {2}, unit, LdmVolType::Simple},
                        {Act::take, 0, {2}},
                        {Act::putBack, 0, {4}},
                        {Act::create, 3, {4}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {1}},
                        {Act::putBack, 0, {2}}},
                       1,
                       LdmVolumeState::FailedRedundancy},
                      {"AHalfThatWasKeptSinceAnotherDiskWasToldThatItIsOld",
                       5,
                       {{Act::create, 1, {1}, unit, LdmVolType::Simple},
                        {Act::take, 0, {4}},
                        {Act::mirror, 1, {3}},
                        {Act::take, 0, {1}},
                        {Act::write, 1},
                        {Act::take, 0, {2}},
                        {Act::take, 0, {3}},
                        {Act::putBack, 0, {1}},
                        {Act::unmirror, 1, {0}},
                        {Act::mirror, 1, {5}},
                        {Act::take, 0, {1}},
                        {Act::take, 0, {5}},
                        {Act::putBack, 0, {2}},
                        {Act::create, 5, {2}, unit, LdmVolType::Simple},
                        {Act::take, 0, {2}},
                        {Act::putBack, 0, {4}},
                        {Act::create, 3, {4}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {1}},
                        {Act::putBack, 0, {2}}},
                       1,
                       LdmVolumeState::FailedRedundancy},
                      {"AMirrorWhoseNewHalfComesBackWhileTheOldOneIsMissing",
                       4,
                       {{Act::create, 1, {1}, unit, LdmVolType::Simple},
                        {Act::take, 0, {4}},
                        {Act::mirror, 1, {3}},
                        {Act::take, 0, {1}},
                        {Act::write, 1},
                        {Act::swap},
                        {Act::take, 0, {1}},
                        {Act::create, 3, {4}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {3}},
                        {Act::create, 4, {3}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {1}},
                        {Act::create, 5, {1}, unit, LdmVolType::Simple}},
                       1,
                       LdmVolumeState::Healthy},
                      {"AMirrorWhoseNewestHalfIsMissingWhileOneComesBackThatCallsAThirdOld",
                       4,
                       {{Act::create, 1, {1}, unit, LdmVolType::Simple},
                        {Act::take, 0, {4}},
                        {Act::mirror, 1, {3}},
                        {Act::mirror, 1, {2}},
                        {Act::take, 0, {2}},
                        {Act::write, 1},
                        {Act::take, 0, {3}},
                        {Act::write, 1},
                        {Act::take, 0, {1}},
                        {Act::putBack, 0, {4}},
                        {Act::create, 3, {4}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {3}},
                        {Act::create, 4, {3}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {1}},
                        {Act::take, 0, {3}}},
                       1,
                       LdmVolumeState::Healthy},
                      {"AMirrorThatHasGrownBeforeItWasWrittenWithoutItsOldHalf",
                       4,
                       {{Act::create, 1, {1}, unit, LdmVolType::Simple},
                        {Act::take, 0, {4}},
                        {Act::mirror, 1, {3}},
                        {Act::grow, 1, {1, 3}, 2 * unit},
                        {Act::take, 0, {1}},
                        {Act::write, 1},
                        {Act::swap},
                        {Act::take, 0, {1}},
                        {Act::create, 2, {4}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {1}},
                        {Act::putBack, 0, {2}},
                        {Act::putBack, 0, {3}},
                        {Act::reactivate, 1}},
                       1,
                       LdmVolumeState::Healthy},
                      // The disk of the new half knows how large the old one is, too.
                      {"AMirrorThatHasGrownAndWhoseDisksShareAnotherVolume",
                       3,
                       {{Act::create, 1, {1}, unit, LdmVolType::Simple},
                        {Act::take, 0, {2}},
                        {Act::mirror, 1, {3}},
                        {Act::grow, 1, {1, 3}, 2 * unit},
                        {Act::take, 0, {1}},
                        {Act::write, 1},
                        {Act::putBack, 0, {1}},
                        {Act::create, 2, {1, 3}, 6 * unit, LdmVolType::Spanned},
                        {Act::swap},
                        {Act::create, 3, {2}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {1}},
                        {Act::putBack, 0, {3}},
                        {Act::create, 4, {1}, unit, LdmVolType::Simple}},
                       1,
                       LdmVolumeState::Healthy},
                      {"AMirrorWhoseOldHalfWasRemovedWithoutTheDiskThatKnowsNoOther",
                       4,
                       {{Act::create, 1, {1}, unit, LdmVolType::Simple},
                        {Act::take, 0, {4}},
                        byOther({Act::mirror, 1, {3}}),
                        {Act::take, 0, {1}},
                        {Act::write, 1},
                        {Act::unmirror, 1, {0}},
                        {Act::swap},
                        {Act::take, 0, {1}},
                        {Act::create, 3, {4}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {3}},
                        {Act::create, 4, {3}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {1}},
                        {Act::create, 5, {1}, unit, LdmVolType::Simple}},
                       1,
                       LdmVolumeState::Healthy},
                      {"AnOldHalfOfWhichOnlyADiskWithoutHalvesTellsThatItWasRemoved",
                       4,
                       {{Act::create, 1, {1}, unit, LdmVolType::Simple},
                        {Act::take, 0, {4}},
                        {Act::mirror, 1, {3}},
                        {Act::take, 0, {1}},
                        {Act::write, 1},
                        {Act::unmirror, 1, {0}},
                        {Act::swap},
                        {Act::take, 0, {1}},
                        {Act::create, 3, {4}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {1}},
                        {Act::putBack, 0, {2}},
                        {Act::create, 4, {2}, unit, LdmVolType::Simple}},
                       1,
                       LdmVolumeState::Failed},
                      {"AnOldHalfThatTheGroupWentOnWithBeforeTheNewerOneCameBackWithoutIt",
                       4,
                       {{Act::create, 1, {1}, unit, LdmVolType::Simple},
                        {Act::take, 0, {4}},
                        {Act::mirror, 1, {3}},
                        {Act::take, 0, {1}},
                        {Act::write, 1},
                        {Act::swap},
                        {Act::take, 0, {1}},
                        {Act::create, 3, {4}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {1}},
                        {Act::create, 4, {1}, unit, LdmVolType::Simple},
                        {Act::write, 1},
                        {Act::take, 0, {1}},
                        {Act::putBack, 0, {3}},
                        {Act::create, 5, {3}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {1}},
                        {Act::take, 0, {3}}},
                       1,
                       LdmVolumeState::Healthy},
                      {"AMirrorWhoseOldHalfComesBackAfterTheDiskThatTellsOfIt",
                       4,
                       {{Act::create, 1, {1}, unit, LdmVolType::Simple},
                        {Act::take, 0, {4}},
                        {Act::mirror, 1, {3}},
                        {Act::take, 0, {1}},
                        {Act::write, 1},
                        {Act::swap},
                        {Act::take, 0, {1}},
                        {Act::create, 3, {4}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {2}},
                        {Act::create, 4, {2}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {1}},
                        {Act::create, 5, {4}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {3}},
                        {Act::reactivate, 1}},
                       1,
                       LdmVolumeState::Healthy},
                      {"AMirrorWhoseFormerHalfComesBackWhileTheOneIsMissingThatTheGroupHasWritten",
                       4,
                       {{Act::create, 1, {1}, unit, LdmVolType::Simple},
                        {Act::take, 0, {4}},
                        {Act::mirror, 1, {3}},
                        {Act::take, 0, {1}},
                        {Act::write, 1},
                        {Act::swap},
                        {Act::take, 0, {1}},
                        {Act::create, 2, {4}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {1}},
                        {Act::create, 3, {1}, unit, LdmVolType::Simple},
                        {Act::write, 1},
                        {Act::take, 0, {1}},
                        {Act::putBack, 0, {3}},
                        {Act::create, 4, {3}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {1}},
                        {Act::take, 0, {3}}},
                       1,
                       LdmVolumeState::Healthy},
                      {"AnOldHalfThatComesBackAfterADiskWithoutHalvesThatKnewTheNewerOne",
                       4,
                       {{Act::create, 1, {1}, unit, LdmVolType::Simple},
                        {Act::take, 0, {4}},
                        {Act::mirror, 1, {3}},
                        {Act::take, 0, {1}},
                        {Act::write, 1},
                        {Act::swap},
                        {Act::take, 0, {1}},
                        {Act::create, 3, {4}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {2}},
                        {Act::create, 4, {2}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {1}},
                        {Act::create, 5, {1}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {3}},
                        {Act::create, 6, {3}, unit, LdmVolType::Simple}},
                       1,
                       LdmVolumeState::Healthy},
                      {"AnOldHalfThatComesBackAfterTheDiskThatTellsOfItWhereAnotherSystemMadeTheMirror",
                       4,
                       {{Act::create, 1, {1}, unit, LdmVolType::Simple},
                        {Act::take, 0, {4}},
                        byOther({Act::mirror, 1, {3}}),
                        {Act::take, 0, {1}},
                        {Act::write, 1},
                        {Act::swap},
                        {Act::take, 0, {1}},
                        {Act::create, 2, {4}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {2}},
                        {Act::create, 3, {2}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {1}},
                        {Act::create, 4, {1}, unit, LdmVolType::Simple}},
                       1,
                       LdmVolumeState::Failed},
                      // V1 has grown onto another disk since, so that it isn't simple any more.
                      {"ANewVolumeOnTheDiskOfAnOldHalfThatComesBackAfterANewerOneHasGrown",
                       4,
                       {{Act::create, 1, {1}, unit, LdmVolType::Simple},
                        {Act::take, 0, {4}},
                        {Act::mirror, 1, {3}},
                        {Act::take, 0, {1}},
                        {Act::mirror, 1, {2}},
                        {Act::swap},
                        {Act::take, 0, {1}},
                        {Act::create, 2, {4}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {2}},
                        {Act::create, 3, {2}, unit, LdmVolType::Simple},
                        {Act::grow, 1, {4}, 2 * unit},
                        {Act::putBack, 0, {1}},
                        {Act::create, 4, {1}, unit, LdmVolType::Simple}},
                       4,
                       LdmVolumeState::Healthy},
                      {"AnOldHalfOfAMirrorThatComesBackAfterADiskWhoseOwnHalfWasRemoved",
                       4,
                       {{Act::create, 1, {1, 2}, unit, LdmVolType::Mirrored},
                        {Act::take, 0, {4}},
                        {Act::unmirror, 1, {1}},
                        {Act::mirror, 1, {3}},
                        {Act::take, 0, {2}},
                        {Act::write, 1},
                        {Act::swap},
                        {Act::take, 0, {2}},
                        {Act::create, 2, {4}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {1}},
                        {Act::create, 3, {1}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {2}}},
                       1,
                       LdmVolumeState::Failed},
                      {"TwoOldHalvesOfAMirrorThatComeBackAfterADiskWithoutHalvesThatKnewTheNewerOne",
                       5,
                       {{Act::create, 1, {1, 2}, unit, LdmVolType::Mirrored},
                        {Act::take, 0, {4}},
                        {Act::mirror, 1, {3}},
                        {Act::take, 0, {1}},
                        {Act::take, 0, {2}},
                        {Act::write, 1},
                        {Act::swap},
                        {Act::take, 0, {1}},
                        {Act::take, 0, {2}},
                        {Act::create, 2, {4}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {5}},
                        {Act::create, 3, {5}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {1}},
                        {Act::putBack, 0, {2}}},
                       1,
                       LdmVolumeState::Failed},
                      // The user keeps V1 as it is there. Only then V2, whose other disk is dead, can be deleted.
                      {"ANewVolumeOnTheDiskOfAnOldHalfAndOfAPartOfAVolumeWhoseOtherDiskIsDead",
                       5,
                       {{Act::create, 1, {1}, unit, LdmVolType::Simple},
                        {Act::create, 2, {1, 5}, 6 * unit, LdmVolType::Spanned},
                        {Act::take, 0, {5}},
                        {Act::take, 0, {4}},
                        {Act::mirror, 1, {3}},
                        {Act::take, 0, {1}},
                        {Act::write, 1},
                        {Act::swap},
                        {Act::take, 0, {1}},
                        {Act::take, 0, {5}},
                        {Act::create, 3, {4}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {2}},
                        {Act::create, 4, {2}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {1}},
                        {Act::reactivate, 1},
                        {Act::remove, 2},
                        {Act::create, 5, {1}, unit, LdmVolType::Simple}},
                       5,
                       LdmVolumeState::Healthy},
                      {"OneOfTwoOldHalvesOnADiskWhereAnotherSystemMadeTheMirrors",
                       4,
                       {{Act::create, 1, {1}, unit, LdmVolType::Simple},
                        {Act::create, 2, {1}, unit, LdmVolType::Simple},
                        {Act::take, 0, {4}},
                        byOther({Act::mirror, 1, {3}}),
                        byOther({Act::mirror, 2, {3}}),
                        {Act::take, 0, {1}},
                        {Act::write, 1},
                        {Act::swap},
                        {Act::take, 0, {1}},
                        {Act::create, 3, {4}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {2}},
                        {Act::create, 4, {2}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {1}},
                        {Act::reactivate, 1},
                        {Act::reactivate, 2}},
                       1,
                       LdmVolumeState::Healthy},
                      {"AnOldHalfOfAMirrorThatAnotherSystemUsedLastBesideADiskThatKnowsTheNewerOne",
                       5,
                       {{Act::create, 1, {1, 2}, unit, LdmVolType::Mirrored},
                        {Act::take, 0, {5}},
                        {Act::mirror, 1, {3}},
                        byOther({Act::write, 1}),
                        {Act::take, 0, {1}},
                        {Act::take, 0, {2}},
                        {Act::write, 1},
                        {Act::swap},
                        {Act::take, 0, {1}},
                        {Act::take, 0, {2}},
                        {Act::create, 2, {5}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {4}},
                        {Act::putBack, 0, {1}}},
                       1,
                       LdmVolumeState::Failed},
                      // V2, whose other disk is missing, keeps the old half out. Once it is deleted, both come back.
                      {"AnOldHalfOfAFormerMirrorThatStaysOutBesideTheNewerOne",
                       4,
                       {{Act::create, 1, {1}, unit, LdmVolType::Simple},
                        {Act::create, 2, {1, 2}, 6 * unit, LdmVolType::Spanned},
                        {Act::take, 0, {4}},
                        {Act::mirror, 1, {3}},
                        {Act::take, 0, {1}},
                        {Act::write, 1},
                        {Act::take, 0, {3}},
                        {Act::putBack, 0, {1}},
                        {Act::create, 3, {1}, unit, LdmVolType::Simple},
                        {Act::swap},
                        {Act::take, 0, {3}},
                        {Act::create, 4, {4}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {1}},
                        {Act::putBack, 0, {3}},
                        {Act::reactivate, 1}},
                       1,
                       LdmVolumeState::Failed},
                      {"AMirrorThatAnotherSystemUsedLastWhoseDisksComeBackOneByOne",
                       3,
                       {{Act::create, 1, {2, 3}, unit, LdmVolType::Mirrored},
                        {Act::take, 0, {1}},
                        byOther({Act::write, 1}),
                        {Act::swap},
                        byOther({Act::create, 2, {1}, unit, LdmVolType::Simple}),
                        {Act::putBack, 0, {3}},
                        {Act::create, 3, {1}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {2}}},
                       1,
                       LdmVolumeState::Healthy},
                      {"AnOldHalfThatStayedOutWhileADiskWithoutHalvesJoinedThatKnewTheNewerOne",
                       4,
                       {{Act::create, 1, {1}, unit, LdmVolType::Simple},
                        {Act::take, 0, {3}},
                        {Act::mirror, 1, {2}},
                        {Act::take, 0, {1}},
                        {Act::write, 1},
                        {Act::swap},
                        {Act::take, 0, {1}},
                        {Act::create, 2, {3}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {1}},
                        {Act::putBack, 0, {2}},
                        {Act::putBack, 0, {4}},
                        {Act::create, 3, {4}, unit, LdmVolType::Simple},
                        {Act::take, 0, {2}},
                        {Act::create, 4, {4}, unit, LdmVolType::Simple}},
                       1,
                       LdmVolumeState::Failed},
                      {"AVolumeThatWasMovedToAnotherDiskWithoutTheOneThatWasUsedSince",
                       3,
                       {{Act::create, 1, {2}, unit, LdmVolType::Simple},
                        {Act::take, 0, {1}},
                        {Act::mirror, 1, {3}},
                        {Act::unmirror, 1, {2}},
                        {Act::swap},
                        {Act::create, 2, {1}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {3}},
                        {Act::putBack, 0, {2}},
                        {Act::create, 3, {3}, unit, LdmVolType::Simple}},
                       1,
                       LdmVolumeState::Healthy},
                      {"AHalfThatCameToItsGroupAloneWhereTheOtherOneWasWrittenSince",
                       3,
                       {{Act::take, 0, {3}},
                        {Act::create, 1, {1, 2}, unit, LdmVolType::Mirrored},
                        {Act::take, 0, {2}},
                        {Act::write, 1},
                        {Act::take, 0, {1}},
                        {Act::putBack, 0, {3}},
                        {Act::create, 2, {3}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {2}},
                        {Act::create, 3, {2}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {1}}},
                       1,
                       LdmVolumeState::FailedRedundancy},
                      {"AHalfThatCameToItsGroupAloneWhereTheOtherOneWasOnlyAway",
                       3,
                       {{Act::take, 0, {3}},
                        {Act::create, 1, {1, 2}, unit, LdmVolType::Mirrored},
                        {Act::swap},
                        {Act::create, 2, {3}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {2}},
                        {Act::create, 3, {2}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {1}}},
                       1,
                       LdmVolumeState::Healthy},
                      // The first one that is deleted comes back with the disk.
                      {"AVolumeOnADiskThatWasUsedApartAfterTwoVolumesWereDeletedThatShareAMissingDisk",
                       3,
                       {{Act::create, 1, {1, 2}, 12 * unit, LdmVolType::Spanned},
                        {Act::create, 2, {1, 2}, 2 * unit, LdmVolType::Striped},
                        {Act::take, 0, {1}},
                        {Act::take, 0, {3}},
                        {Act::create, 3, {2}, unit, LdmVolType::Simple},
                        {Act::take, 0, {2}},
                        {Act::putBack, 0, {3}},
                        {Act::create, 4, {3}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {2}},
                        {Act::remove, 1},
                        {Act::remove, 2},
                        {Act::remove, 1}},
                       3,
                       LdmVolumeState::Healthy},
                      // V2, whose other disk is missing, keeps the newer half out.
                      {"AnOldHalfOfAFormerMirrorWhoseNewerOneStaysOutBesideIt",
                       5,
                       {{Act::create, 1, {1}, unit, LdmVolType::Simple},
                        {Act::create, 2, {3, 5}, 12 * unit, LdmVolType::Spanned},
                        {Act::take, 0, {4}},
                        {Act::mirror, 1, {3}},
                        {Act::take, 0, {1}},
                        {Act::write, 1},
                        {Act::take, 0, {5}},
                        {Act::swap},
                        {Act::take, 0, {1}},
                        {Act::take, 0, {5}},
                        {Act::create, 3, {4}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {1}},
                        {Act::putBack, 0, {3}},
                        {Act::reactivate, 1}},
                       1,
                       LdmVolumeState::Failed},
                      {"AMirrorWhoseDiskWasUsedAloneAfterItsCopyWasWritten",
                       4,
                       {{Act::create, 1, {2, 3}, unit, LdmVolType::Mirrored},
                        {Act::copy, 0, {2, 6}, 1},
                        {Act::create, 2, {1}, unit, LdmVolType::Simple},
                        {Act::write, 1},
                        {Act::swap},
                        {Act::create, 3, {2}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {1}}},
                       1,
                       LdmVolumeState::Failed},
                      // The copies had more stores, but not the last one.
                      {"AMirrorBesideACopyOfItsOtherDiskThatWasUsedBefore",
                       2,
                       {{Act::create, 1, {1, 2}, unit, LdmVolType::Mirrored},
                        {Act::copy, 0, {2, 5}, 1},
                        {Act::copy, 0, {1, 4}, 1},
                        {Act::create, 2, {5}, unit, LdmVolType::Simple},
                        {Act::create, 3, {5}, unit, LdmVolType::Simple},
                        {Act::create, 4, {5}, unit, LdmVolType::Simple},
                        {Act::create, 5, {5}, unit, LdmVolType::Simple},
                        {Act::create, 6, {5}, unit, LdmVolType::Simple},
                        {Act::create, 7, {5}, unit, LdmVolType::Simple},
                        {Act::swap},
                        {Act::reactivate, 1},
                        {Act::take, 0, {2}},
                        {Act::putBack, 0, {5}}},
                       1,
                       LdmVolumeState::FailedRedundancy},
                      // Another system notes nothing of disk 3 when it takes disk 2 back.
                      {"AMirrorWhoseOldHalfWasTakenBackElsewhere",
                       3,
                       {{Act::create, 1, {2, 3}, unit, LdmVolType::Mirrored},
                        {Act::take, 0, {1}},
                        {Act::write, 1},
                        {Act::swap},
                        {Act::create, 2, {1}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {2}},
                        {Act::create, 3, {2}, unit, LdmVolType::Simple, never, true},
                        {Act::remove, 3},
                        {Act::take, 0, {2}},
                        {Act::putBack, 0, {3}}},
                       1,
                       LdmVolumeState::FailedRedundancy},
                      {"ARaid5WithoutAColumnWhereACopyTookThePlaceOfAnotherDisk",
                       4,
                       {{Act::create, 1, {1, 2, 3}, unit, LdmVolType::Raid5},
                        {Act::clear, 0, {2}},
                        {Act::write, 1},
                        {Act::copy, 0, {1, 5}, 1},
                        {Act::take, 0, {4}},
                        {Act::take, 0, {5}},
                        {Act::putBack, 0, {1}},
                        {Act::create, 2, {3}, unit, LdmVolType::Simple},
                        {Act::write, 1},
                        {Act::swap},
                        {Act::create, 3, {5}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {3}}},
                       1,
                       LdmVolumeState::Failed},
                      {"ANewVolumeOnADiskThatStayedOutForTwoFailedOnesOfWhichOneWasDeleted",
                       4,
                       {{Act::create, 1, {1, 4, 2}, 2 * unit, LdmVolType::Raid5, never, true},
                        {Act::take, 0, {2}},
                        {Act::take, 0, {3}},
                        {Act::create, 2, {4, 1}, unit, LdmVolType::Mirrored},
                        {Act::take, 0, {1}},
                        {Act::write, 2},
                        {Act::swap},
                        {Act::create, 3, {3}, unit, LdmVolType::Simple},
                        {Act::create, 4, {3}, 2 * unit, LdmVolType::Simple, never, true},
                        {Act::putBack, 0, {4}},
                        {Act::take, 0, {2}},
                        {Act::remove, 4},
                        {Act::putBack, 0, {2}},
                        {Act::remove, 1},
                        {Act::create, 5, {2}, unit, LdmVolType::Simple},  // in its place
                        {Act::create, 6, {4}, unit, LdmVolType::Simple}},
                       6,
                       LdmVolumeState::Healthy,
                       true},
                      {"ANewVolumeBesideARaid5ThatCameToItsGroupWithoutADiskWhichStaysOut",
                       5,
                       {{Act::take, 0, {1}},
                        {Act::create, 1, {2, 3, 5}, 3 * unit, LdmVolType::Raid5},
                        {Act::take, 0, {2}},
                        {Act::write, 1},
                        {Act::putBack, 0, {2}},
                        {Act::swap},
                        {Act::create, 2, {1}, unit, LdmVolType::Simple, never, true},
                        {Act::putBack, 0, {2}},
                        {Act::putBack, 0, {5}},
                        {Act::putBack, 0, {4}},
                        {Act::create, 3, {5, 1, 4, 2}, 2 * unit, LdmVolType::Raid5, never, true},
                        {Act::putBack, 0, {3}},
                        {Act::grow, 3, {1, 2, 4, 5}, 4 * unit},
                        {Act::create, 4, {1}, unit, LdmVolType::Simple}},
                       4,
                       LdmVolumeState::Healthy,
                       true},
                      {"ARaid5WhoseOldColumnsDiskWasUsedAloneBeforeAnotherSystemTookTheSecondOneBack",
                       3,
                       {{Act::create, 1, {1, 2, 3}, unit, LdmVolType::Raid5},
                        {Act::take, 0, {1}},
                        {Act::write, 1},
                        {Act::swap},
                        {Act::create, 2, {1}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {2}},
                        byOther({Act::create, 3, {2}, unit, LdmVolType::Simple}),
                        {Act::remove, 3},
                        {Act::putBack, 0, {3}}},
                       1,
                       LdmVolumeState::FailedRedundancy},
                      {"ANewVolumeOnADiskWhoseCopyWasUsedInItsPlaceOnceTheVolumesWithThatWereDeleted",
                       2,
                       {{Act::create, 1, {1, 2}, 2 * unit, LdmVolType::Striped},
                        {Act::create, 2, {1, 2}, 2 * unit, LdmVolType::Striped},
                        {Act::copy, 0, {2, 5}, 1},
                        {Act::create, 3, {1}, unit, LdmVolType::Simple},
                        {Act::take, 0, {5}},
                        {Act::putBack, 0, {2}},
                        {Act::remove, 1},
                        {Act::remove, 2},
                        {Act::create, 4, {2}, unit, LdmVolType::Simple}},
                       4,
                       LdmVolumeState::Healthy},
                      {"AMirrorWhoseThirdHalfWasWrittenAloneSinceAnotherSystemStoredTheGroupWithoutAChange",
                       5,
                       {{Act::create, 1, {1, 2}, unit, LdmVolType::Mirrored},
                        {Act::take, 0, {5}},
                        {Act::mirror, 1, {3}},
                        byOther({Act::write, 1}),
                        {Act::take, 0, {1}},
                        {Act::take, 0, {2}},
                        {Act::write, 1},
                        {Act::swap},
                        {Act::take, 0, {1}},
                        {Act::take, 0, {2}},
                        {Act::create, 2, {5}, unit, LdmVolType::Simple},
                        {Act::putBack, 0, {1}},
                        {Act::putBack, 0, {2}},
                        {Act::putBack, 0, {3}}},
                       1,
                       LdmVolumeState::Failed}};

// Makes one test of each entry and takes its name from there, so a single history can be picked
// with a gtest filter. Without the function the entries would only be numbered, and a new one in
// the middle would rename all after it.
INSTANTIATE_TEST_SUITE_P(Pasts, VolumeWithAPast, testing::ValuesIn(pasts),
                         [](const auto& each) { return each.param.name; });

// The deleted volumes had parts on disks that weren't there at the time, and another system had
// stored the group last on some of these. In the end all disks come back, and none may be refused
// or bring something wrong along.
TEST(GroupHistory, TakesDisksBackThatAnotherSystemUsedBeforeTheirVolumesWereDeleted) {
  // In the first history V2 lies on disks 2 and 1, and it is removed when both are away and only
  // disk 3 is left. In the second it is V3 that the other system removes without disk 3. In the
  // third V2 is removed without disk 2, which then comes back. The fourth makes a mirror on disks
  // 2 and 3, where the deleted RAID-5 volume had a column on disk 2.
  const std::vector<Step> histories[] = {{{Act::create, 2, {2, 1}, 6 * unit, LdmVolType::Spanned},
                                          {Act::take, 0, {2}},
                                          byOther({Act::create, 3, {3, 1}, unit, LdmVolType::Striped}),
                                          {Act::take, 0, {1}},
                                          {Act::remove, 2}},
                                         {{Act::take, 0, {1}},
                                          {Act::create, 2, {2, 4, 3}, unit, LdmVolType::Raid5},
                                          byOther({Act::create, 3, {3, 2, 4}, 2 * unit, LdmVolType::Raid5}),
                                          {Act::swap},
                                          {Act::putBack, 0, {3}},
                                          {Act::create, 4, {3, 1}, 18 * unit, LdmVolType::Spanned},
                                          {Act::take, 0, {3}},
                                          byOther({Act::remove, 3})},
                                         {byOther({Act::create, 1, {1, 2, 3}, unit, LdmVolType::Raid5}),
                                          byOther({Act::create, 2, {1, 2}, unit, LdmVolType::Striped}),
                                          {Act::take, 0, {2}},
                                          {Act::remove, 2},
                                          {Act::take, 0, {1}},
                                          {Act::create, 3, {3, 4}, unit, LdmVolType::Mirrored},
                                          {Act::putBack, 0, {2}},
                                          byOther({Act::create, 4, {2}, unit, LdmVolType::Simple})},
                                         // A new volume lies in the place of the deleted one.
                                         {{Act::create, 1, {1, 2, 4}, unit, LdmVolType::Raid5},
                                          {Act::take, 0, {2}},
                                          {Act::write, 1},
                                          {Act::take, 0, {3}},
                                          {Act::putBack, 0, {2}},
                                          byOther({Act::write, 1}),
                                          {Act::take, 0, {1}},
                                          {Act::take, 0, {4}},
                                          byOther({Act::remove, 1}),
                                          {Act::putBack, 0, {3}},
                                          {Act::create, 2, {2, 3}, 3 * unit, LdmVolType::Mirrored}}};
  for (const std::vector<Step>& steps : histories) {
    // The first history has three disks and the others four. steps is a reference into the array,
    // so its address tells which element it is. With a copy as the loop variable this would never
    // be true.
    const unsigned disks = &steps == histories ? 3 : 4;
    // The histories are const, so the common end is added to a copy.
    std::vector<Step> all = steps;
    // Puts every disk back, whether it is away or not, so that the histories needn't agree on
    // which ones are missing.
    for (unsigned disk = 1; disk <= disks; ++disk) all.push_back({Act::putBack, 0, {disk}});
    all.push_back({Act::settle});
    // As the histories have no volume in common that could be asked for, the test relies on the
    // checks that run makes.
    EXPECT_EQ(endingOf(disks, all).story, "");
  }
}

// Two stores in a row are cut off by a loss of power. After them disk 3 is away while the others
// go on, and then it has to be taken back although its last stores were left half done.
TEST(GroupHistory, TakesADiskBackThatTwoPowerCutsInARowHaveMarked) {
  // Gives a step the number of writes after which the power goes. It stands in front of the step,
  // so that the cuts are seen first in the list.
  const auto cutAfter = [](std::uint64_t writes, Step step) {
    step.writes = writes;
    return step;
  };
  // 36 to 43 writes for the first cut and 34 to 39 for the second make 48 histories. Trying the
  // neighbours as well keeps the test from resting on one exact number, so that it still meets the
  // moment when a store needs a write more or less.
  for (std::uint64_t first = 36; first < 44; ++first) {
    for (std::uint64_t second = 34; second < 40; ++second) {
      // The first cut hits the making of V2 on disk 3, the second the shrinking of the mirror from
      // 2 units to 1. V3 is made without disk 3, so the group is ahead when the disk comes back,
      // and settle follows when all are there.
      const std::vector<Step> steps = {{Act::create, 1, {1, 2}, 2 * unit, LdmVolType::Mirrored},
                                       cutAfter(first, {Act::create, 2, {3}, unit, LdmVolType::Simple}),
                                       cutAfter(second, {Act::shrink, 1, {}, unit}),
                                       {Act::take, 0, {3}},
                                       {Act::create, 3, {2}, unit, LdmVolType::Simple},
                                       {Act::putBack, 0, {3}},
                                       {Act::settle}};
      EXPECT_EQ(endingOf(3, steps).story, "");
    }
  }
}

// Disk 2 has missed a write, so its half of the mirror is old. Then two stores are cut off in
// which this is written down anew. Whatever they have left behind, the half on disk 2 mustn't be
// taken for a good one when it is back.
TEST(GroupHistory, KnowsWhichHalfOfAMirrorIsOldAfterTwoPowerCutsInARow) {
  // made gets its number of writes in the loop, while next is cut off after 9, early in its store.
  Step made{Act::create, 2, {3}, unit, LdmVolType::Simple}, next{Act::create, 3, {3}, unit, LdmVolType::Simple, 9};
  // The loop counts in the step itself. The list is made anew each time, with made as it is in
  // that round, from 24 to 29 writes.
  for (made.writes = 24; made.writes < 30; ++made.writes) {
    // The write while disk 2 is away makes disk 1 the only good half. Both cut stores go to disks
    // 1 and 3. Disk 3 then leaves, so that the knowledge has to come from disk 1 when disk 2
    // returns.
    const std::vector<Step> steps = {{Act::create, 1, {1, 2}, unit, LdmVolType::Mirrored},
                                     {Act::take, 0, {2}},
                                     {Act::write, 1},
                                     made,
                                     next,
                                     {Act::take, 0, {3}},
                                     {Act::putBack, 0, {2}}};
    // run compares what the volume gives with what was written, so taking the old half would be
    // told here as a failure.
    EXPECT_EQ(endingOf(3, steps).story, "");
  }
}

// Nothing was written while a disk was away, so both halves are equal. After two cuts disk 2
// leaves, and disk 1 has to be enough to read the mirror.
TEST(GroupHistory, ReadsAMirrorWithoutOneDiskAfterTwoPowerCutsInARow) {
  Step made{Act::create, 2, {3}, unit, LdmVolType::Simple}, next{Act::create, 3, {3}, unit, LdmVolType::Simple, 9};
  // The first cut comes after 36 to 43 writes, later than in the test before, and the second again
  // after 9.
  for (made.writes = 36; made.writes < 44; ++made.writes) {
    History history = History::of(3);
    // The first element is spelled out as a Step, which gives the list its type. The braces of the
    // last one would not be enough for that.
    for (const Step& step : {Step{Act::create, 1, {1, 2}, unit, LdmVolType::Mirrored}, made, next, {Act::take, 0, {2}}})
      history.run(step);
    // Exactly this state is right: not Healthy, as one half is missing, and not Failed, as the
    // other one is good.
    EXPECT_EQ(static_cast<LdmVolumeState>(history.shown.at(1).state), LdmVolumeState::FailedRedundancy);
  }
}

// Slot 5 is an exact copy of disk 2, taken before the power went. Disk 2 may be the only one to
// have finished the store, and the mirror is written after that. When the copy comes in its place,
// it is older and mustn't pass for the disk that has the last write.
TEST(GroupHistory, TakesNoOlderCopyForGoodWhereThePowerWentWhenOnlyTheDiskItselfHadFinishedAStore) {
  Step made{Act::create, 2, {2}, unit, LdmVolType::Simple};
  // Goes through cuts from 24 to 31 writes, as the moment when one disk has finished the store and
  // the other hasn't lies somewhere between.
  for (made.writes = 24; made.writes < 32; ++made.writes) {
    // The copy has no size, so it is used beside disk 2, and the next step takes it away. It
    // misses both V2 and the write of V1. In the end disk 2 leaves and the copy is there with disk
    // 1, which alone can tell that the copy is old.
    const std::vector<Step> steps = {{Act::create, 1, {1, 2}, unit, LdmVolType::Mirrored},
                                     {Act::copy, 0, {2, 5}},
                                     {Act::take, 0, {5}},
                                     made,
                                     {Act::write, 1},
                                     {Act::take, 0, {2}},
                                     {Act::putBack, 0, {5}}};
    EXPECT_EQ(endingOf(2, steps).story, "");
  }
}

// The store in which a striped volume grows is itself cut off, right after another one that was.
// What the volume then has is written, and it must still be there after its disks were away.
TEST(GroupHistory, KeepsWhatAVolumeGotWhileThePowerWentASecondTime) {
  // grown makes V1 from 2 units to 4 on the same two disks. Both steps get their number of writes
  // in the loops.
  Step made{Act::create, 2, {2}, unit, LdmVolType::Simple}, grown{Act::grow, 1, {1, 3}, 4 * unit};
  // 48 to 51 writes for the first cut and 44 to 48 for the second, which makes 20 histories.
  // Depending on the second, the volume has its old or its new size afterwards.
  for (made.writes = 48; made.writes < 52; ++made.writes) {
    for (grown.writes = 44; grown.writes < 49; ++grown.writes) {
      // V1 is written in the size that it has after the cuts. Then disks 1 and 3 leave, and V3 on
      // disk 2 is a store without them, so that the returning disks are behind though they alone
      // have the volume. Disk 4 has no volume and only takes part in the stores.
      const std::vector<Step> steps = {{Act::create, 1, {1, 3}, 2 * unit, LdmVolType::Striped},
                                       made,
                                       grown,
                                       {Act::write, 1},
                                       {Act::take, 0, {1}},
                                       {Act::take, 0, {3}},
                                       {Act::create, 3, {2}, unit, LdmVolType::Simple},
                                       {Act::putBack, 0, {1}},
                                       {Act::putBack, 0, {3}},
                                       {Act::settle}};
      EXPECT_EQ(endingOf(4, steps).story, "");
    }
  }
}

// Disk 2 alone may have finished the first cut store. It is away when the power goes again, so the
// others have a store that follows from the state before. When disk 2 is back, two different
// states claim the same place in the order, and no volume may be lost by that.
TEST(GroupHistory, KeepsItsVolumesThoughADiskThatWasAwayWhenThePowerWentAgainHadFinishedTheStoreBeforeAlone) {
  const Step simple{Act::create, 2, {2}, unit, LdmVolType::Simple};
  // Each pair is a volume that is there before and the one whose store is cut off. The first two
  // have redundancy and no part on disk 2, whereas in the last both volumes need disk 2 and can't
  // be read while it is away.
  const std::pair<Step, Step> volumes[] = {
      {{Act::create, 1, {1, 3}, unit, LdmVolType::Mirrored}, simple},
      {{Act::create, 1, {1, 3, 4}, unit, LdmVolType::Raid5}, simple},
      {{Act::create, 1, {2, 3}, unit, LdmVolType::Striped}, {Act::create, 2, {2, 3}, unit, LdmVolType::Striped}}};
  // The second store, cut off after 40 writes while disk 2 is away.
  const Step next{Act::create, 3, {4}, unit, LdmVolType::Simple, 40};
  // Both are copies, since the number of writes is set in made and the table is const.
  for (auto [old, made] : volumes) {
    // The cut comes after 47 to 50 writes. With three pairs and one or two further cuts, this
    // makes 24 histories.
    for (made.writes = 47; made.writes < 51; ++made.writes) {
      for (const std::size_t times : {1, 2}) {
        std::vector<Step> steps = {old, made, {Act::take, 0, {2}}, {Act::putBack, 0, {2}}, {Act::settle}};
        // Puts next before the last two steps, between the leaving and the return of disk 2. With
        // 2 it is run twice in a row, and V3 is tried again after the first try was cut off. The
        // place is counted from the end, so steps added at the front don't shift it.
        steps.insert(steps.end() - 2, times, next);
        EXPECT_EQ(endingOf(4, steps).story, "");
      }
    }
  }
}

// Disk 2 comes back after a store that it missed, and is then the only one to finish the next
// store, whose other disks keep what they had before. When it leaves again and another store is
// cut off, the mirror must still be readable from disk 4 and take disk 2 back.
TEST(GroupHistory, ReadsAMirrorWhereThePowerWentAgainWhenADiskHadItsOldDatabaseBack) {
  Step next{Act::create, 4, {4}, unit, LdmVolType::Simple};
  // Tries cuts from 30 to 37 writes for the last store, which is made without disk 2.
  for (next.writes = 30; next.writes < 38; ++next.writes) {
    // V2 is made without disk 2, so this disk is behind when it comes back. V3 is the store that
    // is cut off after 51 writes, and V4 the one in the loop. Both are asked for on disk 4, which
    // has the other half of the mirror.
    const std::vector<Step> steps = {{Act::create, 1, {2, 4}, unit, LdmVolType::Mirrored},
                                     {Act::take, 0, {2}},
                                     {Act::create, 2, {4}, unit, LdmVolType::Simple},
                                     {Act::putBack, 0, {2}},
                                     {Act::create, 3, {4}, unit, LdmVolType::Simple, 51},  // only disk 2 finishes it
                                     {Act::take, 0, {2}},
                                     next,
                                     {Act::putBack, 0, {2}},
                                     {Act::settle}};
    EXPECT_EQ(endingOf(4, steps).story, "");
  }
}

TEST(GroupHistory, TakesNoRoomOfAVolumeForFreeWhereThePowerWentTwice) {
  // Disk 1 has finished the store in which the volume grows, and disk 2 hasn't.
  Step next{Act::create, 2, {3}, unit, LdmVolType::Simple};
  // The second cut comes early, after 14 to 19 writes, when the store before hasn't been cleared
  // up on all disks.
  for (next.writes = 14; next.writes < 20; ++next.writes) {
    // V1 grows from 2 units to 4, one more on each disk, and is written. Then only disk 2 is left
    // of its two. If that disk still knew the old size, V3 with its 3 units could be laid over the
    // unit that V1 got there, and the write would be lost.
    const std::vector<Step> steps = {{Act::create, 1, {1, 2}, 2 * unit, LdmVolType::Striped},
                                     {Act::grow, 1, {1, 2}, 4 * unit, {}, 36},
                                     next,
                                     {Act::write, 1},
                                     {Act::take, 0, {1}},
                                     {Act::take, 0, {3}},
                                     {Act::create, 3, {2}, 3 * unit, LdmVolType::Simple}};
    EXPECT_EQ(endingOf(3, steps).story, "");
  }
}

// After restore, disk 2 is in the state of the time when the image was made. The volume lies only
// there, so its size in the image is the true one, however the group has stored it since.
TEST(GroupHistory, GivesAVolumeTheSizeThatItHasInTheImageFromWhichItsDiskWasWrittenBack) {
  // Both directions: with 1 unit in the image the volume grows to 2 afterwards, and with 2 units
  // it shrinks to 1.
  for (const std::uint64_t size : {unit, 2 * unit}) {
    // In the second case the volume was still a mirror when the image was made and lost its other
    // half later. The image then tells of a half on disk 1 that is gone.
    for (const bool wasMirror : {false, true}) {
      History history = History::of(2);
      // 3 * unit - size is the other one of the two sizes: 2 for 1, and 1 for 2. V2 is made after
      // the image and so isn't in it, and removing it at the end makes the group store once more
      // after the disk was put back.
      std::vector<Step> steps = {{Act::create, 1, {2}, size, LdmVolType::Simple},
                                 {Act::keep, 0, {2}},
                                 {size == unit ? Act::grow : Act::shrink, 1, {2}, 3 * unit - size},
                                 {Act::create, 2, {2}, unit, LdmVolType::Simple},
                                 {Act::restore, 0, {2}},
                                 {Act::remove, 2}};
      // The first insertion puts mirror right after create. This moves the rest on by one, so that
      // place 3 is then the one after keep. The order becomes create, mirror, keep, unmirror, and
      // the image has both halves in it.
      if (wasMirror) {
        steps.insert(steps.begin() + 1, {Act::mirror, 1, {1}});
        steps.insert(steps.begin() + 3, {Act::unmirror, 1, {1}});
      }
      for (const Step& step : steps) history.run(step);
      // The size as in the image, though the group had last stored the other one.
      EXPECT_EQ(history.shown.at(1).size, size) << history.story;
      EXPECT_EQ(history.shown.at(1).state, static_cast<std::uint32_t>(LdmVolumeState::Healthy)) << history.story;
    }
  }
}

// Three sides have a different idea of the volume: disk 1 knows 1 unit, disk 2 was there when it
// had 3, and disk 3, the first one of the volume, has gone on with 2 units of its own. Nothing can
// be read in one piece at first, but the state of disk 3 has to survive.
TEST(GroupHistory, KeepsASpannedVolumeAsItsFirstDiskHasGoneOnWithItWithoutTheRest) {
  History history = History::of(3);
  // V1 has 1 unit on disk 3 and grows to 3 with disk 2 while disk 1 is away. After the first swap
  // disk 1 is alone, gets disk 3 and lets V1 grow to 2 units there. After the second swap disk 2
  // is alone with the old 3 units, and the other two come back to it.
  const std::vector<Step> steps = {{Act::create, 1, {3}, unit, LdmVolType::Simple},
                                   {Act::take, 0, {1}},
                                   {Act::grow, 1, {2}, 3 * unit},
                                   {Act::write, 1},
                                   {Act::swap},
                                   {Act::create, 2, {1}, unit, LdmVolType::Simple},
                                   {Act::putBack, 0, {3}},
                                   {Act::grow, 1, {3}, 2 * unit},
                                   {Act::write, 1},
                                   {Act::swap},
                                   {Act::create, 3, {2}, unit, LdmVolType::Simple},
                                   {Act::putBack, 0, {1}},
                                   {Act::putBack, 0, {3}},
                                   {Act::reactivate, 1}};
  for (const Step& step : steps) history.run(step);
  // Not even reactivate may make it Healthy, as the group would then show 3 units of which the end
  // doesn't fit the beginning.
  EXPECT_EQ(history.shown.at(1).state, static_cast<std::uint32_t>(LdmVolumeState::Failed)) << history.story;
  // The way out for the user: the volume of the group is removed, and with it what kept disk 3
  // out. V4 on disk 3 is the next store after that.
  history.run({Act::remove, 1});
  history.run({Act::create, 4, {3}, unit, LdmVolType::Simple});
  // The removed volume is there again under the same number, now as disk 3 has it, and the test
  // goes on only if it is.
  ASSERT_TRUE(history.shown.contains(1)) << history.story;
  EXPECT_EQ(history.shown.at(1).state, static_cast<std::uint32_t>(LdmVolumeState::Healthy)) << history.story;
  // 2 units are what disk 3 went on with, not the 3 that disk 2 told of.
  EXPECT_EQ(history.shown.at(1).size, 2 * unit) << history.story;
}

// The power goes while a volume shrinks from 2 units to 1. The group then shows one of the two
// sizes, and the disk of the volume must tell the same one when it is left alone. Otherwise the
// user would see room that the volume has given up, or miss some that it still has.
TEST(GroupHistory, ShowsNoMoreOfAVolumeOnItsDiskAloneThoughThePowerWentWhileItShrank) {
  // Collects what was seen over all cuts, for the check at the end.
  std::set<std::uint64_t> sizes;
  Step shrink{Act::shrink, 1, {}, unit};
  // Fourteen cuts, from 30 to 43 writes. The early ones leave the store undone and the late ones
  // leave it done.
  for (shrink.writes = 30; shrink.writes < 44; ++shrink.writes) {
    History history = History::of(3);
    for (const Step& step : {Step{Act::create, 1, {3}, 2 * unit, LdmVolType::Simple}, shrink}) history.run(step);
    // Taken before the other disks leave, as this is what the group as a whole says after the cut.
    const std::uint64_t size = history.shown.at(1).size;
    sizes.insert(size);
    // Leaves only disk 3, which has the volume.
    for (const unsigned other : {1, 2}) history.run({Act::take, 0, {other}});
    EXPECT_EQ(history.shown.at(1).size, size) << history.story;
  }
  // Both sizes must have come up. If a store needed more or fewer writes one day, all cuts could
  // fall on one side of the change, and the comparison above would hold without testing anything.
  // The range of the loop has to be moved then.
  EXPECT_EQ(sizes, (std::set{unit, 2 * unit}));
}

// The volume was resized while both of its disks were together and disk 3 was away. As all that
// have a part of it agree, the new size counts when they come back, although disk 3 has gone on
// with the old one.
TEST(GroupHistory, GivesAVolumeTheSizeThatItGotOnAllItsDisksWithoutTheRestOfTheGroup) {
  // Type, size before and size afterwards. Mirrors are tried both ways, the spanned volume grows
  // from 6 units to 8, and the striped one shrinks from 2 to 1. Whether the step is grow or shrink
  // follows from comparing the two sizes.
  const std::tuple<LdmVolType, std::uint64_t, std::uint64_t> sizes[] = {{LdmVolType::Mirrored, unit, 2 * unit},
                                                                        {LdmVolType::Mirrored, 2 * unit, unit},
                                                                        {LdmVolType::Spanned, 6 * unit, 8 * unit},
                                                                        {LdmVolType::Striped, 2 * unit, unit}};
  for (const auto& [type, before, now] : sizes) {
    History history = History::of(3);
    // After the swap disk 3 is alone and stores V2, so both sides have changed something. Disk 1
    // comes back first and disk 2 after it, so for one step the group has only a part of the
    // volume.
    const std::vector<Step> steps = {{Act::create, 1, {1, 2}, before, type},
                                     {Act::take, 0, {3}},
                                     {now > before ? Act::grow : Act::shrink, 1, {1, 2}, now},
                                     {Act::write, 1},
                                     {Act::swap},
                                     {Act::create, 2, {3}, unit, LdmVolType::Simple},
                                     {Act::putBack, 0, {1}},
                                     {Act::putBack, 0, {2}}};
    for (const Step& step : steps) history.run(step);
    // Checked when both disks are there. With one of them the size needn't be settled yet.
    EXPECT_EQ(history.shown.at(1).size, now) << history.story;
    EXPECT_EQ(history.shown.at(1).state, static_cast<std::uint32_t>(LdmVolumeState::Healthy)) << history.story;
    // Another store on one of the disks of the volume shows that they belong to the group again
    // and aren't merely looked at.
    history.run({Act::create, 3, {1}, unit, LdmVolType::Simple});
    EXPECT_TRUE(history.shown.contains(3)) << history.story;
  }
}

// As above for RAID-5, where two of the three columns are enough to read the volume and so to tell
// its size. The third disk may have missed the change, so it mustn't be able to bring the old size
// back.
TEST(GroupHistory, GivesARaid5VolumeTheSizeThatItGotWithoutTheRestOfTheGroup) {
  const Step take3{Act::take, 0, {3}}, take4{Act::take, 0, {4}};
  // The volume has 2 units, so it either grows to 3 or shrinks to 1.
  const Step grow{Act::grow, 1, {1, 2, 3}, 3 * unit}, shrink{Act::shrink, 1, {}, unit};
  // The third disk was there all the time, left the others afterwards, or went on with the group.
  const std::vector<Step> changes[] = {{take4, grow}, {take4, shrink}, {take4, grow, take3}, {take3, take4, shrink}};
  for (const std::vector<Step>& change : changes) {
    History history = History::of(4);
    history.run({Act::create, 1, {1, 2, 3}, 2 * unit, LdmVolType::Raid5});
    for (const Step& step : change) history.run(step);
    // The size right after the change, 3 units or 1, is what all later checks compare with.
    const std::uint64_t size = history.shown.at(1).size;
    // The write is missed by disk 3 in the last two cases, so its column is old there. These are
    // also the cases in which it is among the disks that are there after the swap, together with
    // disk 4. Then disks 1 and 2 come back.
    const std::vector<Step> steps = {{Act::write, 1},
                                     {Act::swap},
                                     {Act::create, 2, {4}, unit, LdmVolType::Simple},
                                     {Act::putBack, 0, {1}},
                                     {Act::putBack, 0, {2}}};
    for (const Step& step : steps) history.run(step);
    EXPECT_EQ(history.shown.at(1).size, size) << history.story;
    // Two good columns are there now. The third is missing in the first two cases and old in the
    // others, which comes to the same for the volume.
    EXPECT_EQ(history.shown.at(1).state, static_cast<std::uint32_t>(LdmVolumeState::FailedRedundancy)) << history.story;
    // In the last two cases disk 3 is there already since the swap, so this step changes something
    // only in the first two.
    history.run({Act::putBack, 0, {3}});
    history.run({Act::create, 3, {1}, unit, LdmVolType::Simple});
    // An old column is filled again from the other two, which is needed before the volume can be
    // Healthy.
    history.run({Act::reactivate, 1});
    EXPECT_TRUE(history.shown.contains(3)) << history.story;
    // The size is compared once more, as the return of disk 3 and the filling of its column are
    // the moments in which an older size could win.
    EXPECT_EQ(history.shown.at(1).size, size) << history.story;
    EXPECT_EQ(history.shown.at(1).state, static_cast<std::uint32_t>(LdmVolumeState::Healthy)) << history.story;
  }
}

// A RAID-5 volume can do without one column but not without two. When disks 1 and 2 are back, two
// of four are still missing, and the group makes a store in that state. It mustn't write the
// volume off by that.
TEST(GroupHistory, ReadsARaid5VolumeWhoseDisksComeBackTwoByTwo) {
  History history = History::of(5);
  // All four disks have the same write and are behind by nothing but the stores on disk 5. V3 is
  // made while half of the columns are away. After disks 3 and 4 are back, the volume is written
  // again, for which its columns have to fit together.
  const std::vector<Step> steps = {{Act::create, 1, {1, 2, 3, 4}, 6 * unit, LdmVolType::Raid5},
                                   {Act::take, 0, {5}},
                                   {Act::write, 1},
                                   {Act::swap},
                                   {Act::create, 2, {5}, unit, LdmVolType::Simple},
                                   {Act::putBack, 0, {1}},
                                   {Act::putBack, 0, {2}},
                                   {Act::create, 3, {5}, unit, LdmVolType::Simple},
                                   {Act::putBack, 0, {3}},
                                   {Act::putBack, 0, {4}},
                                   {Act::write, 1}};
  for (const Step& step : steps) history.run(step);
  EXPECT_EQ(history.shown.at(1).state, static_cast<std::uint32_t>(LdmVolumeState::Healthy)) << history.story;
}

// Two volumes are at odds over room on disk 3. V1 had grown there, but disk 3 removed it when it
// was alone and let V2 grow instead. The other disks still have V1, and when all meet, V2 has to
// keep what it got.
TEST(GroupHistory, KeepsWhatAVolumeHasGrownByOnTheDiskOfAnOldColumnWhereTheOthersHaveGivenItsRoomAway) {
  History history = History::of(4);
  // V1 grows from 2 units to 4 and is written without disk 3, so the column there is old. Disk 3
  // is then alone, removes V1 and gives V2 a second unit, which is written. Disk 4 knows none of
  // this. It stores V3 and is joined by disks 1, 2 and 3 in this order, so V1 is there again
  // before the disk that deleted it.
  const std::vector<Step> steps = {{Act::create, 1, {1, 2, 3}, 2 * unit, LdmVolType::Raid5},
                                   {Act::create, 2, {3}, unit, LdmVolType::Simple},
                                   {Act::take, 0, {4}},
                                   {Act::grow, 1, {1, 2, 3}, 4 * unit},
                                   {Act::take, 0, {3}},
                                   {Act::write, 1},
                                   {Act::take, 0, {1}},
                                   {Act::take, 0, {2}},
                                   {Act::putBack, 0, {3}},
                                   {Act::remove, 1},
                                   {Act::grow, 2, {3}, 2 * unit},
                                   {Act::write, 2},
                                   {Act::take, 0, {3}},
                                   {Act::putBack, 0, {4}},
                                   {Act::create, 3, {4}, unit, LdmVolType::Simple},
                                   {Act::putBack, 0, {1}},
                                   {Act::putBack, 0, {2}},
                                   {Act::putBack, 0, {3}},
                                   {Act::create, 4, {4}, unit, LdmVolType::Simple}};
  for (const Step& step : steps) history.run(step);
  // 2 units as disk 3 has it, not the 1 unit that disk 4 knew when it left.
  EXPECT_EQ(history.shown.at(2).size, 2 * unit) << history.story;
}

// All disks of the volume took part in the shrinking. They come back one at a time, and the group
// makes a store each time before the next one is there. The first of them brings too little to
// settle the size, and this in-between state mustn't lead back to the old one.
TEST(GroupHistory, KeepsWhatIsLeftOfAVolumeThatHasShrunkApartThoughItsDisksComeBackOneByOne) {
  for (const LdmVolType type : {LdmVolType::Mirrored, LdmVolType::Raid5}) {
    History history = History::of(4);
    // Three disks for RAID-5 and two for the mirror. Both sides of the choice have to be vectors,
    // as braces alone have no type there.
    const std::vector<unsigned> disks = hasParity(type) ? std::vector<unsigned>{1, 2, 3} : std::vector<unsigned>{1, 2};
    // Disk 4 isn't among the disks of the volume. It leaves before the shrinking from 2 units to 1
    // and remembers 2 units when it goes on alone.
    const std::vector<Step> steps = {{Act::create, 1, disks, 2 * unit, type},
                                     {Act::take, 0, {4}},
                                     {Act::shrink, 1, {}, unit},
                                     {Act::write, 1},
                                     {Act::swap},
                                     {Act::create, 2, {4}, unit, LdmVolType::Simple}};
    for (const Step& step : steps) history.run(step);
    for (const unsigned disk : disks) {
      history.run({Act::putBack, 0, {disk}});
      // The store between two returns. The number is 2 + disk, so V3, V4 and V5, which are clear
      // of V1 and of V2 on disk 4.
      history.run({Act::create, 2 + disk, {disk}, unit, LdmVolType::Simple});
    }
    // Whatever half or column was called old while the others were missing is filled again here.
    history.run({Act::reactivate, 1});
    EXPECT_EQ(history.shown.at(1).size, unit) << history.story;
    EXPECT_EQ(history.shown.at(1).state, static_cast<std::uint32_t>(LdmVolumeState::Healthy)) << history.story;
  }
}

// The mirror grew on both disks, and then only disk 1 was written, so disk 2 has an old half in
// the new size. The group on disk 3 knows neither. The size must be kept, whether the disk with
// the old half comes back or not.
TEST(GroupHistory, KeepsWhatAMirrorHasGrownByWhereOneOfItsDisksWasAwayAfterwards) {
  // false leaves disk 2 away, true brings it back. The two cases share the steps but end
  // differently.
  for (const bool isBack : {false, true}) {
    History history = History::of(3);
    // The mirror grows from 1 unit to 2 while disk 3 is away. After the swap disks 2 and 3 are
    // there, and disk 2 is taken away again before anything is stored, so that it has seen nothing
    // of disk 3. V2 is then stored on disk 3 alone, and disk 1 comes back to it.
    const std::vector<Step> steps = {{Act::create, 1, {1, 2}, unit, LdmVolType::Mirrored},
                                     {Act::take, 0, {3}},
                                     {Act::grow, 1, {1, 2}, 2 * unit},
                                     {Act::take, 0, {2}},
                                     {Act::write, 1},
                                     {Act::swap},
                                     {Act::take, 0, {2}},
                                     {Act::create, 2, {3}, unit, LdmVolType::Simple},
                                     {Act::putBack, 0, {1}}};
    for (const Step& step : steps) history.run(step);
    // With disk 2 there, its half can be named by the disk. Otherwise the step has 0, as the half
    // to be removed is on a disk that is away.
    if (isBack) history.run({Act::putBack, 0, {2}});
    // Only the disk of the old half tells that nobody has used it since.
    history.run({Act::unmirror, 1, {isBack ? 2U : 0U}});
    // The old half is gone and the one on disk 1 is left, in full size and good by itself.
    if (isBack) {
      EXPECT_EQ(history.shown.at(1).size, 2 * unit) << history.story;
      EXPECT_EQ(history.shown.at(1).state, static_cast<std::uint32_t>(LdmVolumeState::Healthy)) << history.story;
      continue;
    }
    // Without disk 2 nothing can rule out that its half was used in the meantime. The half is thus
    // not removed, and the volume is still a mirror after the step.
    EXPECT_EQ(history.shown.at(1).volumeType, LdmVolType::Mirrored) << history.story;
    // Deleted without its disks, it comes back as they have it.
    const std::vector<Step> wayOut = {{Act::take, 0, {1}},
                                      {Act::take, 0, {2}},
                                      {Act::remove, 1},
                                      {Act::putBack, 0, {1}},
                                      {Act::create, 3, {1}, unit, LdmVolType::Simple}};
    // Disk 1 is taken away, V1 is removed without it, and then the disk comes back and gets V3.
    // Disk 2 is named as well, though it is away already.
    for (const Step& step : wayOut) history.run(step);
    ASSERT_TRUE(history.shown.contains(1)) << history.story;
    // The volume has the 2 units that it grew to, not the 1 unit that disk 3 had known and that
    // went with the deletion.
    EXPECT_EQ(history.shown.at(1).size, 2 * unit) << history.story;
  }
}

// Each half was used alone: the one on disk 1 was written with 1 unit, the one on disk 2 was grown
// to 2 units and written. The user decides by removing one of them, and the volume then has the
// size of the half that stays.
TEST(GroupHistory, RemovesEitherHalfOfAMirrorThatWasResizedOnOneDiskWhereTheOtherCanStay) {
  for (const unsigned removed : {1U, 2U}) {
    History history = History::of(3);
    // Disk 1 is written without disk 2. After the swap disk 2 is alone, gives up the other half,
    // which it names with 0, and grows. The second swap brings disks 1 and 3 back, V2 is stored
    // there, and disk 2 joins them with its larger half.
    const std::vector<Step> steps = {{Act::create, 1, {1, 2}, unit, LdmVolType::Mirrored},
                                     {Act::take, 0, {2}},
                                     {Act::write, 1},
                                     {Act::swap},
                                     {Act::unmirror, 1, {0}},
                                     {Act::grow, 1, {2}, 2 * unit},
                                     {Act::write, 1},
                                     {Act::swap},
                                     {Act::create, 2, {3}, unit, LdmVolType::Simple},
                                     {Act::putBack, 0, {2}},
                                     {Act::unmirror, 1, {removed}}};
    for (const Step& step : steps) history.run(step);
    // Without the half on disk 1 the one of 2 units is left, and without that on disk 2 the one of
    // 1 unit.
    EXPECT_EQ(history.shown.at(1).size, removed == 1 ? 2 * unit : unit) << history.story;
    EXPECT_EQ(history.shown.at(1).state, static_cast<std::uint32_t>(LdmVolumeState::Healthy)) << history.story;
  }
}

// V2 on disk 2 has shrunk, and V1 has taken the room that it gave up. Disk 3 knows neither and
// still sees V2 in its old size, which covers the new part of V1. When the disks come back, both
// changes have to be taken together, or one volume would lie over the other.
TEST(GroupHistory, GivesVolumesTheirNewSizesWhereOneHasRoomThatAnotherHasGivenUpOnOnlyOneOfItsDisks) {
  // Type of V1, its size before and its size afterwards. 0 stands for a volume that doesn't exist
  // yet, so that the mirror grows while the spanned one is made while disk 3 is away.
  const std::tuple<LdmVolType, std::uint64_t, std::uint64_t> sizes[] = {
      {LdmVolType::Mirrored, unit, 3 * unit}, {LdmVolType::Spanned, 0, 12 * unit}};  // the second is made there
  for (const auto& [type, before, now] : sizes) {
    History history = History::of(3);
    // V2 shrinks from 3 units to 1 and so gives up 2, which is just what the mirror grows by on
    // disk 2. V1 is written there, so a wrong place would be noticed. Disk 1 comes back before
    // disk 2, and in between the group sees only one disk of V1. V4 is the store after both are
    // there.
    std::vector<Step> steps = {{Act::create, 2, {2}, 3 * unit, LdmVolType::Simple},
                               {Act::take, 0, {3}},
                               {Act::shrink, 2, {2}, unit},
                               {before == 0 ? Act::create : Act::grow, 1, {1, 2}, now, type},
                               {Act::write, 1},
                               {Act::swap},
                               {Act::create, 3, {3}, unit, LdmVolType::Simple},
                               {Act::putBack, 0, {1}},
                               {Act::putBack, 0, {2}},
                               {Act::create, 4, {1}, unit, LdmVolType::Simple}};
    // The mirror has to exist before V2 is made and disk 3 leaves. Its step is put in front, so V1
    // is the first volume on disk 2 and V2 comes after it.
    if (before != 0) steps.insert(steps.begin(), {Act::create, 1, {1, 2}, before, type});
    for (const Step& step : steps) history.run(step);
    // Both have to be there before the loop asks for V1 with at. V4 also shows that disk 1 can be
    // used for something new.
    ASSERT_TRUE(history.shown.contains(1) && history.shown.contains(4)) << history.story;
    // V1 must have its new size and V2 the 1 unit that it shrank to. If only one of them had
    // changed, the two would claim the same room on disk 2.
    for (const auto& [volume, size] : {std::pair(1U, now), std::pair(2U, unit)}) {
      EXPECT_EQ(history.shown.at(volume).size, size) << history.story;
      EXPECT_EQ(history.shown.at(volume).state, static_cast<std::uint32_t>(LdmVolumeState::Healthy)) << history.story;
    }
  }
}

}  // namespace
