// Copies a disk with all its partitions onto another one.
#pragma once

#include <cstdint>

class stddisk;
struct EngineState;

/// The kind is one of the commands copyDisk to copyDiskWithNewSignature. Partitions stay where they are; what lies on
/// the target is gone. A failure is left as the last error. Refused, it changes nothing; after a failure the
/// target is left without partitions, unless only boot code couldn't be read, or the user gave up what couldn't.
void copyDisk(EngineState& state, stddisk* source, stddisk& target, std::uint32_t kind);
