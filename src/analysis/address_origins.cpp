// find() goes in three steps:
//
// 1. An origin spreads to all that is computed from the address.
//
// 2. The difference of two addresses is only a distance, and must have no origin. What has an
//    origin counts as an address, so a SUB gives a distance if its second source has one. But in
//    step 1 distances got origins too. So each round takes out those that the last one has found,
//    spreads the origins anew, and looks again, until it finds the same. With p and q from
//    uniforms:
//
//                          round 1     round 2     round 3     round 4
//        taken out so far  none        d, a, e     d           d, e
//        SUB  d, p, q      distance    distance    distance    distance
//        SUB  a, p, d      distance    address     address     address
//        SUB  e, p, a      distance    address     distance    distance
//
// 3. What has no origin by now did not begin in a uniform. It may still be an address from
//    elsewhere, such as x here, which comes from memory. What may be either this or an address with
//    an origin has various origins:
//
//        CSELECT  a, c, p, x         a has various
//
//        MOV      b, p               in one branch
//        MOV      b, x               in the other one: who reads b behind both reads various
#include "analysis/address_origins.h"

#include <cstring>

#include "analysis/def_use/readers.h"
#include "nur/code/named_symbols.h"
#include "nur/code/opcode_classes.h"
#include "support/try.h"
#include "tzc/nur/api.h"

namespace tzc {

bool holdsGroupMemory(const NUR_Symbol* uniform) {
    const char* name = textAt(shaderOf(uniform), uniform->nameId);
    return !std::strcmp(name, "#sh_sharedVar") || !std::strcmp(name, "#sh_local_address");
}

bool holdsPrivateMemory(const NUR_Symbol* uniform) {
    return !std::strcmp(textAt(shaderOf(uniform), uniform->nameId), "#private_address");
}

// The address of a work group's memory comes without bounds: register allocation may replace it,
// but could not replace the bounds.
bool holdsBounds(const NUR_Symbol* uniform) {
    const uint32_t kind = uniform->storageClass;
    const bool isAddress =
        kind == NUR_UNIFORM_UNIFORM_BLOCK_ADDR || kind == NUR_UNIFORM_STORAGE_BLOCK_ADDR ||
        kind == NUR_UNIFORM_TEMP_REG_SPILL_MEM_ADDRESS || uniform->uniform->isPointer ||
        uniform->flags & NUR_UNIFLAG_ATOMIC_COUNTER;
    return isAddress && !holdsGroupMemory(uniform);
}

bool holdsBoundsOrImage(const NUR_Symbol* uniform) {
    return isImage(uniform) || holdsBounds(uniform);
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
        default:  // any other may give one, as an AND aligns it, if it computes by channel
            return NUR_Inst_IsComponentwise(inst) ? sources : sources.first(0);
    }
}

TZC_ERR AddressOrigins::find() {
    if (!du_) return TZC_OK;
    TZC_TRY(origins_.resize(defCount(du_)));
    TZC_TRY(spread());  // 1
    // 2. Of the distances of two rounds that follow each other, one set always holds the other: the
    // more are taken out, the fewer are found next. So they are the same if their number is. In a
    // loop they may go on to change. Where they are left wrong, an access may get all of memory for
    // its bounds.
    constexpr uint32_t kMostRounds = 8;
    for (uint32_t round = 0, known = NUR_NONE; round < kMostRounds && distances_.size() != known;
         ++round) {
        known = distances_.size();
        TZC_TRY(findDistances());
    }
    seesForeign_ = true;
    return spread();  // 3
}

// An origin changes twice at most, from none to one to various, so the work comes to an end.
TZC_ERR AddressOrigins::spread() {
    Vector<NUR_Inst*> work(mm_);
    for (NUR_Inst* inst : AllInsts(shader_)) {
        if (seesForeign_ || std::ranges::any_of(carriersOf(inst), uniformIn))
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

// Updates the origins of what the instruction writes: of several registers only the first gets one.
// Returns whether any has changed.
bool AddressOrigins::update(NUR_Inst* inst) {
    const DefRange range = defRangeOf(inst);
    bool isChanged = false;
    for (uint32_t channel = 0; range && channel < NUR_CHANNEL_COUNT; ++channel) {
        const uint32_t def = findDef(du_, inst, range.first, channel);
        if (def == NUR_NONE || distances_.contains(def)) continue;
        const Origin before = origins_[def];
        for (const NUR_Operand* source : carriersOf(inst))
            origins_[def] |= of(inst, source, channel);
        if (origins_[def] && maySelectForeign(inst, channel)) origins_[def] = {.isVarious = true};
        isChanged |= origins_[def] != before;
    }
    return isChanged;
}

// The channel that gives a channel of the result. The address of an image lies in x.
uint32_t AddressOrigins::channelRead(const NUR_Inst* inst, const NUR_Operand* source,
                                     uint32_t channel) {
    return nurSwizzleChannel(source->swizzle, takesImage(inst->opcode) ? +NUR_CHANNEL_X : channel);
}

Origin AddressOrigins::of(const NUR_Inst* inst, const NUR_Operand* source, uint32_t channel) const {
    if (NUR_Symbol* uniform = uniformIn(source)) {
        if (channelRead(inst, source, channel) != NUR_CHANNEL_X) return {};
        if (!isOrigin_(uniform)) return {};
        if (isArrayOfLoad(inst, source)) return {.isVarious = true};
        return {uniform, constantOffsetOf(source)};
    }
    Origin origin;
    bool mayBeForeign = false;
    forEachDef(inst, source, channel, [&](uint32_t def) {
        origin |= origins_[def];
        mayBeForeign |= isForeign(def);
    });
    return origin && mayBeForeign ? Origin{.isVarious = true} : origin;
}

// ---- step 2: distances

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

// ---- step 3: addresses from elsewhere. Before it, both functions say no.

// Whether the definition may be one. No constant is. Of anything else nobody knows, and to take a
// number for an address does no harm: the bounds are then chosen while the shader runs.
bool AddressOrigins::isForeign(uint32_t def) const {
    if (!seesForeign_ || origins_[def]) return false;
    NUR_Inst* inst = defAt(du_, def)->inst;
    if (!isRealInst(inst)) return inst == INPUT_DEF_INST;
    return inst->opcode != NUR_OP_MOV || !NUR_Operand_IsConstOrInitUniform(inst->src[0]);
}

// Whether the result may be one that the instruction selects. Others than a CSELECT only add such a
// source to an address.
bool AddressOrigins::maySelectForeign(NUR_Inst* inst, uint32_t channel) const {
    return seesForeign_ && inst->opcode == NUR_OP_CSELECT &&
           std::ranges::any_of(carriersOf(inst), [&](const NUR_Operand* source) {
               return !of(inst, source, channel) && !NUR_Operand_IsConstOrInitUniform(source);
           });
}

}  // namespace tzc
