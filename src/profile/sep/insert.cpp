// New instructions in the finished code of a profile.
#include "codegen/mcode/inst.h"
#include "profile/sep/record.h"

using namespace tzc;

namespace {

// Leaves alone what is no jump or call, and what cannot be decoded.
bool moveTarget(const TZC_MC_CODEC& codec, uint32_t firstMoved, uint32_t distance,
                TZC_MC_INST* inst) {
    TZC_MC_DECODED_INST decoded;
    if (!tzcMC_DecodeInst(&codec, inst, &decoded) || !decoded.sourceCount) return true;
    const bool hasTarget = decoded.opcode == MC_OP_CALL || decoded.opcode == MC_OP_BRANCH ||
                           decoded.opcode == MC_OP_BRANCH_ANY;
    // The jump target is the last source. The return above guarantees that there is one, so the
    // index cannot wrap.
    TZC_MC_SRC& target = decoded.sources[decoded.sourceCount - 1];
    if (!hasTarget || target.type != MC_SRC_IMMEDIATE || target.value < firstMoved) return true;
    // With firstMoved 10 and distance 3, a jump to 12 now goes to 15, while one to 9 stays.
    target.value += distance;
    return tzcMC_EncodeInst(&codec, &decoded, inst);
}

}  // namespace

// With pc 4 and two instructions added, firstMoved 4 sends a jump to 4 on to 6, past the new code;
// firstMoved 5 leaves it at 4, so it runs the new code first.
TZC_ERR tzc::insertCode(const ztHW_CAPS& caps, std::span<const TZC_MC_INST> added, uint32_t pc,
                        uint32_t firstMoved, Sep* sep) {
    const std::span<const TZC_MC_INST> old(sep->machineCode, sep->instCount);
    // A pc equal to the size appends.
    if (pc > old.size()) return TZC_ERR_INVALID_DATA;
    const uint32_t count = old.size() + added.size();
    TZC_MC_INST* code = allocateOwned<TZC_MC_INST>(count);
    if (!code) return TZC_ERR_OUT_OF_MEMORY;
    TZC_MC_INST* next = std::ranges::copy(old.first(pc), code).out;
    next = std::ranges::copy(added, next).out;
    std::ranges::copy(old.subspan(pc), next);

    TZC_MC_CODEC codec;
    tzcMC_BeginCodec(&codec, &caps, hintOf(*sep, TZC_HINT_executeOnDual16), 1);
    // The added instructions pass through here as well, so their targets must use the old
    // numbering.
    const bool isMoved = std::ranges::all_of(std::span(code, count), [&](TZC_MC_INST& inst) {
        return moveTarget(codec, firstMoved, added.size(), &inst);
    });
    tzcMC_EndCodec(&codec);
    if (isMoved) {
        // After the swap `code` holds the old array, so the release below frees that on success
        // and the unfinished copy on failure.
        std::swap(code, sep->machineCode);
        sep->instCount = count;
    }
    releaseOwned(code);
    return isMoved ? TZC_OK : TZC_ERR_FAILURE;
}
