#include "opt/copies/channels.h"

namespace tzc {
namespace {

// For an operation on complex numbers, z and w are a second one beside x and y.
constexpr uint32_t kFirstComplexTwice =
    NUR_SWIZZLE(NUR_CHANNEL_X, NUR_CHANNEL_Y, NUR_CHANNEL_X, NUR_CHANNEL_Y);

// xxxx, yyyy, zzzz or wwww
bool readsOneChannel(const NUR_Operand* source) {
    return source->swizzle == (source->swizzle & 3) * NUR_SWIZZLE_YYYY;
}

// Whether the instruction could write its result to any other channels.
bool isFreeToMove(const NUR_Shader* shader, const NUR_Inst* def) {
    if (!hasPlainType(def->dest)) return false;
    // Until the low level, the vectorizer compares from which lanes two results come. Only scalars
    // whose sources look the same in each lane may move then.
    if (shader->level >= NUR_LEVEL_LOW && (isDotProduct(def->opcode) || worksByChannel(def)))
        return true;
    return channelCount(def->dest->swizzle) == 1 &&
           (isPlainLoad(def->opcode) || worksByChannel(def)) &&
           std::ranges::all_of(sourcesOf(def), readsOneChannel);
}

// For each channel that the move reads, the one that it writes it to. False if it reads one twice.
bool findPlaces(const NUR_Inst* move, uint32_t* outPlaces) {
    return NUR_Swizzle_Reverse(move->src[0]->swizzle, move->dest->swizzle, outPlaces);
}

}  // namespace

uint32_t channelsInDest(const NUR_Shader* shader, const NUR_Inst* def, const NUR_Inst* move) {
    const uint32_t enable = move->dest->swizzle;
    const uint32_t written = def->dest->swizzle;
    const uint32_t swizzle = NUR_Swizzle_KeepEnabledChannels(enable, move->src[0]->swizzle);
    const bool allStay = swizzle == NUR_SWIZZLE_XYZW;
    if (allStay) return written;
    uint32_t places;
    const bool readsAll = !(written & ~NUR_Swizzle_GetUsedChannels(enable, swizzle));
    if (findPlaces(move, &places) && readsAll && isFreeToMove(shader, def))
        return NUR_Swizzle_GetUsedChannels(written, places);
    // A complex result may go from x and y to z and w as a whole.
    const bool isComplex = nurOpcodeIsComplex(def->opcode) && def->opcode != NUR_OP_CONJ;
    const bool movesUp =
        enable == NUR_ENABLE_ZW && written == NUR_ENABLE_XY && swizzle == kFirstComplexTwice;
    return isComplex && movesUp ? enable : 0;
}

void moveSources(const Chains& chains, NUR_Inst* def, const NUR_Inst* move) {
    const uint32_t written = def->dest->swizzle;
    uint32_t places;
    (void)findPlaces(move, &places);  // reads none twice, or channelsInDest() would have given none
    if (NUR_Swizzle_KeepEnabledChannels(written, places) == NUR_SWIZZLE_XYZW) return;
    for (NUR_Operand* source : sourcesOf(def)) {
        if (nurOpcodeIsComplex(def->opcode)) {
            source->swizzle = NUR_Swizzle_Merge(kFirstComplexTwice, source->swizzle);
            chains.dropUnreadChannels(def, source);
        } else if (worksByChannel(def) && source->kind != NUR_OPND_IMMEDIATE) {
            TZC_VEC_RemapSwizzle(source, written, places);
        }
    }
}

}  // namespace tzc
