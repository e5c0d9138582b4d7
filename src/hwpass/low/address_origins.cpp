// find() goes in three steps:
//
// 1. An origin spreads to all that is computed from the address. But the difference of two of them
//    is no address, only a distance:
//
//        SUB  d, p, q      d gets the origin of p, and should have none
//        SUB  a, p, d      so a looks like a distance too, and is an address
//
// 2. All that look like distances are taken out, and the origins spread anew. Now d has none, so a
//    is seen to be an address. Each further round gets one difference of differences more right.
//
// 3. What has no origin by now did not begin in a uniform. Where a register may hold either this or
//    an address that did, this may be one from elsewhere, such as from memory: its origins are then
//    various. Earlier one could not tell it from an address that nothing had reached yet.
#include "hwpass/low/address_origins.h"

#include <cstring>

#include "analysis/def_use/readers.h"
#include "support/try.h"
#include "tzc/nur/api.h"

namespace tzc {

// Whether the uniform's address comes without bounds. That of a work group's memory does, since
// register allocation may replace the address, but could not replace the bounds.
static bool hasNoBounds(const NUR_Symbol* uniform) {
    const char* name = textAt(shaderOf(uniform), uniform->nameId);
    return !std::strcmp(name, "#sh_sharedVar") || !std::strcmp(name, "#sh_local_address");
}

bool holdsBounds(const NUR_Symbol* uniform) {
    const uint32_t kind = uniform->storageClass;
    const bool isAddress =
        kind == NUR_UNIFORM_UNIFORM_BLOCK_ADDR || kind == NUR_UNIFORM_STORAGE_BLOCK_ADDR ||
        kind == NUR_UNIFORM_TEMP_REG_SPILL_MEM_ADDRESS || uniform->uniform->isPointer ||
        uniform->flags & NUR_UNIFLAG_ATOMIC_COUNTER;
    return isAddress && !hasNoBounds(uniform);
}

std::span<NUR_Operand*> carriersOf(NUR_Inst* inst) {
    const auto sources = sourcesOf(inst);
    switch (inst->opcode) {
        case NUR_OP_MAD:
        case NUR_OP_IMADLO0:
        case NUR_OP_IMADLO1:
        case NUR_OP_CMOV:
            return sources.last(1);
        case NUR_OP_CSELECT:
            return sources.last(2);
        case NUR_OP_LDARR:
        case NUR_OP_IMG_ADDR:
        case NUR_OP_IMG_ADDR_3D:
            return sources.first(1);
        case NUR_OP_COMPARE:
        case NUR_OP_MOVA:
        case NUR_OP_MUL:
            return {};
        default:  // what is not computed by channel gives no addresses
            return NUR_Inst_IsComponentwise(inst) ? sources : sources.first(0);
    }
}

TZC_ERR AddressOrigins::find() {
    if (!du_) return TZC_OK;
    TZC_TRY(origins_.resize(defCount(du_)));
    TZC_TRY(spread());  // 1
    // 2. In a loop the distances may go on to change. Where they are left wrong, an access may get
    // all of memory for its bounds.
    constexpr uint32_t kMostRounds = 8;
    for (uint32_t round = 0, known = NUR_NONE; round < kMostRounds && distances_.size() != known;
         ++round) {
        known = distances_.size();
        TZC_TRY(findDistances());
    }
    knowsAddresses_ = true;
    return spread();  // 3
}

// An origin changes twice at most, from none to one to various, so the work comes to an end.
TZC_ERR AddressOrigins::spread() {
    Vector<NUR_Inst*> work(mm_);
    for (NUR_Inst* inst : AllInsts(shader_)) {
        if (knowsAddresses_ || std::ranges::any_of(carriersOf(inst), uniformIn))
            TZC_TRY(work.push(inst));
    }
    while (!work.empty()) {
        NUR_Inst* inst = work.pop();
        if (!update(inst)) continue;
        TZC_TRY(forEachUsageOfResult(du_, inst, [&](const TZC_DU_USAGE* usage) {
            return isOutputUsage(usage) ? TZC_OK : work.push(usage->inst);
        }));
    }
    return TZC_OK;
}

// Updates the origins of what the instruction writes. Returns whether any has changed.
bool AddressOrigins::update(NUR_Inst* inst) {
    const DefRange range = defRangeOf(inst);
    bool isChanged = false;
    for (uint32_t channel = 0; range && channel < NUR_CHANNEL_COUNT; ++channel) {
        const uint32_t def = findDef(du_, inst, range.first, channel);
        if (def == NUR_NONE || distances_.contains(def)) continue;
        const Origin before = origins_[def];
        bool mayPickForeign = false;
        for (const NUR_Operand* source : carriersOf(inst)) {
            const Origin origin = of(inst, source, channel);
            origins_[def] |= origin;
            // A selection may give this source alone. Other instructions add it to an address.
            mayPickForeign |= knowsAddresses_ && inst->opcode == NUR_OP_CSELECT && !origin &&
                              !NUR_Operand_IsConstOrInitUniform(source);
        }
        if (origins_[def] && mayPickForeign) origins_[def] = {.isVarious = true};
        isChanged |= origins_[def] != before;
    }
    return isChanged;
}

// The channel that gives a channel of the result. The address of an image lies in x.
uint32_t AddressOrigins::channelRead(const NUR_Inst* inst, const NUR_Operand* source,
                                     uint32_t channel) {
    return nurSwizzleChannel(source->swizzle, takesImage(inst->opcode) ? +NUR_CHANNEL_X : channel);
}

// Whether the definition may be an address from elsewhere, which no constant is. Asked in step 3.
bool AddressOrigins::isForeign(uint32_t def) const {
    NUR_Inst* inst = defAt(du_, def)->inst;
    if (!knowsAddresses_ || origins_[def]) return false;
    if (!isRealInst(inst)) return inst == INPUT_DEF_INST;
    return inst->opcode != NUR_OP_MOV || !NUR_Operand_IsConstOrInitUniform(inst->src[0]);
}

Origin AddressOrigins::of(const NUR_Inst* inst, const NUR_Operand* source, uint32_t channel) const {
    Origin origin;
    NUR_Symbol* uniform = uniformIn(source);
    if (!uniform) {
        bool isMixed = false;
        forEachDef(inst, source, channel, [&](uint32_t def) {
            origin |= origins_[def];
            isMixed |= isForeign(def);
        });
        return origin && isMixed ? Origin{.isVarious = true} : origin;
    }
    if (channelRead(inst, source, channel) != NUR_CHANNEL_X) return {};
    if (!isImage(uniform) && !holdsBounds(uniform)) return {};
    if (isArrayOfLoad(inst, source)) return {.isVarious = true};
    return {uniform, constantOffsetOf(source)};
}

// Finds the distances by the origins as they are, and spreads these anew without them.
TZC_ERR AddressOrigins::findDistances() {
    const bool hadAny = distances_.size();
    distances_.clear();
    for (uint32_t index = 0; index < defCount(du_); ++index) {
        const TZC_DU_DEF* def = defAt(du_, index);
        const NUR_Inst* inst = def->inst;
        if (isRealInst(inst) && inst->opcode == NUR_OP_SUB && of(inst, inst->src[1], def->channel))
            TZC_TRY(distances_.set(index));
    }
    if (!hadAny && !distances_.size()) return TZC_OK;
    std::ranges::fill(origins_, Origin{});
    return spread();
}

}  // namespace tzc
