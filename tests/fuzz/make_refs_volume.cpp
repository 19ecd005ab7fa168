// make_refs_volume FILE: a ReFS volume with files, for the fuzzer of the drivers.
#include "fsdrivers/refs_files.h"
#include "support/volume.h"

int main(int argc, char** argv) {
  if (argc != 2) return 2;
  rare::RefsFiles volume;
  volume.addUsualFiles();
  runTool("cp --sparse=always " + volume.path() + " " + argv[1]);
}
