/*
 * Writes a disk group as text through ldmTrace and changes nothing in it. The full dump,
 * traceGroup, goes from the raw records to each disk with its extents, and ends with the volumes
 * that the group works out from them. A record gets a heading, then its fields from a visitor that
 * has one overload for each kind, then a note for each parent that can't be found. The short list,
 * traceVolumes, takes the volume records of several groups.
 */
#include "fdisk/ldm/group/record_trace.h"

#include <algorithm>

#include "common/trace.h"

namespace Fdisk::Ldm {

namespace {

/// One field a line, as the low 32 bits of a number or as a text.
class Lines {
 public:
  explicit Lines(int width) : width_(width) {}
  // The cast is needed because %x reads an unsigned int. Higher bits are lost: 0x123456789 shows
  // as 23456789.
  void line(const char* label, std::uint64_t value) {
    ldmTrace("    %-*s= %x", width_, label, static_cast<unsigned>(value));
  }
  void line(const char* label, const std::string& value) { ldmTrace("    %-*s= '%s'", width_, label, value.c_str()); }

  // std::visit picks the overload by the kind of fields, so a new kind needs one here before
  // traceRecord compiles.
  void operator()(const VolumeFields& volume) {
    line("VolType", volume.VolTypeName);
    line("Comment", volume.Comment);
    // The state fills an array of fixed size. The text ends at the first 0, or takes the whole
    // array if there is none.
    line("VolState", std::string(volume.VolState.begin(), std::ranges::find(volume.VolState, 0)));
    line("VolType", volume.VolType);
    line("VolNum", volume.VolNum);
    line("VolFlags", volume.VolFlags);
    line("NumChild", volume.NumChild);
    line("LogComId", volume.LogComId);
    line("Id", volume.Id);
    line("VolSize", volume.VolSize);
    line("DrlSize", volume.DrlSize);
    line("PartType", volume.PartType);
    // This label doesn't go through line(), so it is padded by hand to the width of 9 that volumes
    // have.
    ldmTraceGuid("    GUID     = ", volume.GUID);
    line("Prefer", volume.Prefer);
    line("LogRid", volume.LogRid);
    line("SubVolSiz", volume.SubVolSiz);
    line("Checkpnt", volume.Checkpnt);
    line("RecverSeq", volume.RecverSeq);
    line("NtMntName", volume.NtMntName);
  }
  void operator()(const PlexFields& plex) {
    line("PlxState", plex.PlxState);
    line("Layout", plex.Layout);
    line("PlxFlags", plex.PlxFlags);
    line("NumChild", plex.NumChild);
    line("LogComId", plex.LogComId);
    line("Unknown", plex.Unknown);
    line("Parent", plex.Parent);
    line("LogPart", plex.LogPart);
    line("StripeSiz", plex.StripeSiz);
    line("NumCol", plex.NumCol);
    line("SnapId", plex.SnapId);
    line("DcoPlex", plex.DcoPlex);
  }
  void operator()(const SubdiskFields& subdisk) {
    line("Flags", subdisk.Flags);
    line("LogComId", subdisk.LogComId);
    line("Start", subdisk.Start);
    line("Size", subdisk.Size);
    line("VolOff", subdisk.VolOff);
    line("PlexRID", subdisk.PlexRID);
    line("DiskRID", subdisk.DiskRID);
    line("PlexIdx", subdisk.PlexIdx);
    line("Deatach", subdisk.Deatach);
    line("Detach", subdisk.Detach);
    line("Minor", subdisk.Minor);
    line("HidSec", subdisk.HidSec);
    line("OrigRid", subdisk.OrigRid);
    line("OrigPar", subdisk.OrigPar);
  }
  void operator()(const DiskFields& disk) {
    line("AltName", disk.AltName);
    line("Flags", disk.Flags);
    line("LogId", disk.LogId);
  }
  void operator()(const DgFields& group) {
    line("DgGUID", group.DgGUID.text);
    line("DgFlags", group.DgFlags);
    line("LogId", group.LogId);
    line("Ncopy1", group.Ncopy1);
    line("Ncopy2", group.Ncopy2);
    line("DgVer", group.DgVer);
    line("DgBaseMn", group.DgBaseMn);
  }

 private:
  int width_;
};

void traceRecord(const LdmDiskGroup& group, const Vblk& record) {
  ldmTrace("- - - - - - - - - - - - - - - - - - - - - - - - - - - - - -");
  // The index is the place of the fields' type in the variant, so both must keep the same order.
  // The last name is 10 long and thus ignores the width of 8. With an indent of 2 its equals sign
  // stands at column 12, as do those of the fields, with 4 + 8.
  static constexpr const char* kinds[] = {"Volume", "Plex", "Sdisk", "Disk", "Dg        "};
  // The longest labels of volumes and plexes, such as RecverSeq and StripeSiz, have 9 characters,
  // those of the other kinds 8.
  const int width = record.kind() == VblkKind::Volume || record.kind() == VblkKind::Plex ? 9 : 8;
  ldmTrace("  %-*s= '%s'", width, kinds[record.fields.index()], record.name.c_str());
  Lines lines(width);
  lines.line("RID", record.rid);
  std::visit(lines, record.fields);
  if (record.kind() == VblkKind::Plex && !group.records.parentOf(record)) ldmTrace("    PARENT VOLUME NOT FOUND");
  // A subdisk refers to a plex and to a disk. Each is looked up by itself, so both notes can
  // appear.
  if (const auto* subdisk = record.as<SubdiskFields>()) {
    if (!group.records.parentOf(record)) ldmTrace("    PARENT PLEX NOT FOUND");
    if (!group.findDiskByRid(subdisk->DiskRID)) ldmTrace("    PARENT DISK NOT FOUND");
  }
}

void traceExtents(const char* what, const Extents& extents) {
  for (const Extent& extent : extents) {
    ldmTrace("     %s %llx + %llx", what, static_cast<unsigned long long>(extent.start),
             static_cast<unsigned long long>(extent.size));
  }
}

void traceVolume(const LdmVolume& volume) {
  // Both tables are indexed by the enum's value and must follow its order: type 5 gives MIRRORED,
  // state 1 HEALTHY.
  static constexpr const char* types[] = {"!!! INVALID !!!", "!!! INVALID !!!", "SIMPLE", "SPANNED",
                                          "STRIPED",         "MIRRORED",        "RAID 5", "STRIPE SET W/PARITY (NT4)",
                                          "RAID 0+1"};
  static constexpr const char* states[] = {"!!! INVALID !!!", "HEALTHY", "FAILED REDUNDANCY", "FAILED"};
  ldmTrace("- - - - - - - - - - - - - - - -");
  ldmTrace("  Volume   = '%s'", volume.name.c_str());
  ldmTrace("    RID      = %x", static_cast<unsigned>(volume.rid));
  ldmTrace("    %s", types[static_cast<std::size_t>(volume.volType)]);
  ldmTrace("    %s", states[static_cast<std::size_t>(volume.state)]);
}

}  // namespace

void tracePartitionalArea(const LdmDisk& disk) { traceExtents("Area", disk.partitionalArea); }
void traceFreeSpaces(const LdmDiskGroup& group, const LdmDisk& disk) {
  traceExtents("Free", group.GetLdmFreeSpaces(disk));
}

void traceGroup(const LdmDiskGroup& group) {
  // Leaves before the free spaces and volumes are worked out, which are needed here for the trace
  // alone.
  if (!ldmTraceEnabled || !tracesLevel(1)) return;
  ldmTrace("Preprocess Database");
  for (const Vblk& record : group.records) traceRecord(group, record);
  for (const LdmDisk& disk : group.disks) {
    disk.traceDiskType();
    const std::uint64_t stamp = disk.heads.vmdb.timestamp.value();
    // Two halves of 32 bits, each padded with zeros so that they read as one number: 0x100000002
    // gives 0000000100000002.
    ldmTrace("     DB Time  = %08x%08x", static_cast<unsigned>(stamp >> 32), static_cast<unsigned>(stamp));
    ldmTrace("     PubStart = %x", static_cast<unsigned>(disk.pubStart()));
    // The end is inclusive: start 0x3f and length 0x100 give 13e.
    ldmTrace("     PubEnd   = %x", static_cast<unsigned>(disk.pubStart() + disk.pubLen() - 1));
    tracePartitionalArea(disk);
    traceFreeSpaces(group, disk);
  }
  ldmTrace("------------ Volume Info --------------");
  for (const LdmVolume& volume : group.volumes()) traceVolume(volume);
}

void traceVolumes(const std::vector<LdmDiskGroup>& groups) {
  ldmTrace("------ Volumes Objects ------");
  // Runs on across the groups and is shown in hex, so the eleventh volume is 0000000a.
  unsigned number = 0;
  for (const LdmDiskGroup& group : groups) {
    for (const Vblk& record : group.records) {
      if (record.kind() != VblkKind::Volume) continue;
      ldmTrace("VOLUME: %08x: %x '%s'", number++, static_cast<unsigned>(record.rid), record.name.c_str());
    }
  }
}

}  // namespace Fdisk::Ldm
