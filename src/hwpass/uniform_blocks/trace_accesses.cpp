// Prints the reads that accesses.cpp has found, and which of them share something.
#include "hwpass/uniform_blocks/accesses.h"
#include "tzc/nur/api.h"

using namespace tzc;

namespace {

enum DumpedPart : uint32_t {
    kInstruction = 0x1,
    kPlace = 0x2,
    kFollowers = 0x10,
    kRepeats = 0x20,
    kFirstIdentical = 0x40,
    kFirstOfIndex = 0x80,
    kEverything = 0xff,
};

using Accesses = std::span<const TZC_UBO_ACCESS>;

void _tzcUF_DumpUBOAccess(const TZC_UBO_ACCESS& access, Accesses all, uint32_t parts) {
    TZC_DUMPER* dumper = functionOf(access.inst)->shader->dumper;
    const auto dumpThose = [&](uint32_t part, const char* title, auto isOne) {
        if (!(parts & part) || std::ranges::none_of(all, isOne)) return;
        tzcDumper_PrintStrSafe(dumper, "%s", title);
        for (const TZC_UBO_ACCESS& other : all) {
            if (isOne(other)) (void)NUR_Inst_Dump(dumper, other.inst);
        }
    };
    if (parts & kInstruction) (void)NUR_Inst_Dump(dumper, access.inst);
    if (parts & kPlace) {
        tzcDumper_PrintStrSafe(
            dumper, "indexSymId %x \nindexSwizzle %d \nconstOffset %d \nstride %d \n",
            access.indexSymId, access.indexSwizzle, access.constOffset, access.stride);
        if (access.sameIndexId)
            tzcDumper_PrintStrSafe(dumper, "sameIndexId %d \n", access.sameIndexId);
    }
    dumpThose(kFollowers, "sameIndexSameSwizzleSameStrideList:\n",
              [&](const TZC_UBO_ACCESS& other) { return other.sameIndex == &access; });
    dumpThose(kRepeats, "identicalList:\n",
              [&](const TZC_UBO_ACCESS& other) { return other.identical == &access; });
    dumpThose(kFirstIdentical, "identical:\n",
              [&](const TZC_UBO_ACCESS& other) { return &other == access.identical; });
    dumpThose(kFirstOfIndex, "sameIndexSameSwizzleSameStride:\n",
              [&](const TZC_UBO_ACCESS& other) { return &other == access.sameIndex; });
    tzcDumper_PrintStrSafe(dumper, "\n");
    tzcDumper_DumpBuffer(dumper);
}

void _tzcUF_DumpUBOAccessList(Accesses accesses) {
    for (const TZC_UBO_ACCESS& access : accesses)
        _tzcUF_DumpUBOAccess(access, accesses, kEverything);
}

void traceGroups(const TZC_DUBO_STATE* state, Accesses accesses, const char* what,
                 TZC_UBO_ACCESS* TZC_UBO_ACCESS::*first) {
    if (!isTraced(state, TZC_DUBO_TRACE_GROUPS)) return;
    const bool isFound = std::ranges::any_of(accesses, first);
    trace(state, TZC_DUBO_TRACE_GROUPS, isFound ? "after %s found out:\n" : "no %s found out.\n",
          what);
    if (isFound) _tzcUF_DumpUBOAccessList(accesses);
}

}  // namespace

void tzc::traceReads(const TZC_DUBO_STATE* state, Accesses accesses) {
    trace(state, TZC_DUBO_TRACE_READS, "after building up info list:\n");
    if (isTraced(state, TZC_DUBO_TRACE_READS)) _tzcUF_DumpUBOAccessList(accesses);
}

void tzc::traceIdenticals(const TZC_DUBO_STATE* state, Accesses accesses) {
    traceGroups(state, accesses, "identicals", &TZC_UBO_ACCESS::identical);
}

// Readers of traces know three steps: equal indexes are found, then those that agree in the rest,
// and then lists are cut. Here all is compared at once, so the second step shows the same groups
// again, and the third has nothing to do.
void tzc::traceSameIndexes(const TZC_DUBO_STATE* state, Accesses accesses) {
    traceGroups(state, accesses, "same-indexes", &TZC_UBO_ACCESS::sameIndex);
    const bool sharesMad = state->options->opt == TZC_DUBO_OPT_SHARED;
    traceGroups(state, accesses,
                sharesMad ? "same-index-same-stride-same-swizzles" : "same-index-same-swizzles",
                &TZC_UBO_ACCESS::sameIndex);
    if (sharesMad) trace(state, TZC_DUBO_TRACE_GROUPS, "no cut same index list.\n");
}
