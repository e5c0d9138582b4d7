// A kernel comes with its built-in functions as INTRINSIC calls, whose arguments PARAM_CHAINs have
// gathered two at a time. The chains become argument lists, and a call that has an instruction of
// its own becomes that.
#include "lower/high/cl_intrinsics.h"

#include <algorithm>
#include <cstdio>
#include <utility>

#include "config/chip.h"
#include "lower/patterns/common.h"
#include "nur/code/opcode_table.h"
#include "nur/code/questions.h"
#include "nur/code/vision.h"
#include "nur/type/table.h"
#include "nur/views.h"
#include "support/try.h"
#include "tzc/caps.h"
#include "tzc/nur/api.h"

using namespace tzc;

namespace {

// The opcode of the first kind. Those of the next ones follow it, unless all kinds share one.
struct KindRange {
    // Both ends are inclusive, so a range of a single kind names it twice.
    uint16_t first;
    uint16_t last;
    uint16_t opcode;
};

// clang-format off
constexpr KindRange kVisionOpcodes[] = {
    {NUR_INTRIN_ZEMI_ABS_DIFF,  NUR_INTRIN_ZEMI_DP2X8,        NUR_OP_VX_ABSDIFF},
    {NUR_INTRIN_ZEMI_CLAMP,     NUR_INTRIN_ZEMI_BIT_REPLACE,  NUR_OP_VX_CLAMP},
    {NUR_INTRIN_ZEMI_DP32X1,    NUR_INTRIN_ZEMI_DP2X16_B,     NUR_OP_VX_DP32X1},
    {NUR_INTRIN_ZEMI_IMG_LOAD,  NUR_INTRIN_ZEMI_IMG_LOAD_3D,  NUR_OP_VX_IMG_LOAD},
    {NUR_INTRIN_ZEMI_IMG_STORE, NUR_INTRIN_ZEMI_IMG_STORE_3D, NUR_OP_VX_IMG_STORE},
    {NUR_INTRIN_ZEMI_VLOAD2,    NUR_INTRIN_ZEMI_VLOAD16,      NUR_OP_LOAD},
    {NUR_INTRIN_ZEMI_VSTORE2,   NUR_INTRIN_ZEMI_VSTORE16,     NUR_OP_STORE},
    {NUR_INTRIN_ZEMI_INDEX_ADD, NUR_INTRIN_ZEMI_HORZ_MED3,    NUR_OP_VX_INDEXADD},
    {NUR_INTRIN_ZEMI_ERROR,     NUR_INTRIN_ZEMI_ERROR,        NUR_OP_ERROR},
    {NUR_INTRIN_BIT_EXTRACT,    NUR_INTRIN_BIT_EXTRACT,       NUR_OP_BITEXTRACT},  // as BITEXTRACT
    {NUR_INTRIN_ZEMI_DP16X1_B,  NUR_INTRIN_ZEMI_DP2X8_B,      NUR_OP_VX_DP16X1_B},
    {NUR_INTRIN_ZEMI_GATHER,    NUR_INTRIN_ZEMI_ATOMIC_S_B,   NUR_OP_VX_GATHER},
};
// Component counts of the stores, indexed by the distance of the kind from
// NUR_INTRIN_ZEMI_VSTORE2. The order here must follow the order of the VSTORE kinds.
constexpr uint8_t kStoreWidths[] = {2, 3, 4, 8, 16};

// Searched only when kVisionOpcodes has no match, so a kind in both tables would be converted as a
// vision call. Each kind needs its own entry here, and two may share an opcode, as the SWIZZLE
// ones do.
constexpr std::pair<uint16_t, uint16_t> kDirectOpcodes[] = {
    {NUR_INTRIN_ANY,                    NUR_OP_ANY},
    {NUR_INTRIN_ALL,                    NUR_OP_ALL},
    {NUR_INTRIN_IMAGE_STORE,            NUR_OP_IMG_WRITE},
    {NUR_INTRIN_IMAGE_LOAD,             NUR_OP_IMG_READ},
    {NUR_INTRIN_IMAGE_STORE_3D,         NUR_OP_IMG_WRITE_3D},
    {NUR_INTRIN_IMAGE_LOAD_3D,          NUR_OP_IMG_READ_3D},
    {NUR_INTRIN_IMAGE_QUERY_FORMAT,     NUR_OP_IMG_FORMAT},
    {NUR_INTRIN_IMAGE_QUERY_ORDER,      NUR_OP_IMG_ORDER},
    {NUR_INTRIN_IMAGE_QUERY_SIZE,       NUR_OP_IMG_DIM},
    {NUR_INTRIN_IMAGE_QUERY_WIDTH,      NUR_OP_IMG_WIDTH},
    {NUR_INTRIN_IMAGE_QUERY_HEIGHT,     NUR_OP_IMG_HEIGHT},
    {NUR_INTRIN_IMAGE_QUERY_DEPTH,      NUR_OP_IMG_DEPTH},
    {NUR_INTRIN_IMAGE_QUERY_ARRAY_SIZE, NUR_OP_IMG_ARRAY_SIZE},
    {NUR_INTRIN_IMAGE_QUERY_TYPE,       NUR_OP_IMG_TYPE},
    {NUR_INTRIN_SWIZZLE,                NUR_OP_SWIZZLE},
    {NUR_INTRIN_SWIZZLE_FULL_DEF,       NUR_OP_SWIZZLE},
    {NUR_INTRIN_MADSAT,                 NUR_OP_MADSAT},
    {NUR_INTRIN_IMADHI0,                NUR_OP_IMADHI0},
    {NUR_INTRIN_IMADLO0,                NUR_OP_IMADLO0},
    {NUR_INTRIN_BITEXTRACT,             NUR_OP_BITEXTRACT},
    {NUR_INTRIN_BITINSERT,              NUR_OP_BITINSERT},
};
// clang-format on

uint32_t visionOpcodeOf(uint32_t kind) {
    for (const KindRange& range : kVisionOpcodes) {
        if (kind < range.first || kind > range.last) continue;
        // Within the vision extension, kinds and opcodes must run in step: the kind two behind
        // `first` gets the opcode two behind `range.opcode`. For an opcode outside the extension
        // nothing is added, so its whole range shares it.
        return range.opcode + (nurOpcodeIsVisionExtension(range.opcode) ? kind - range.first : 0);
    }
    // convertCall uses the result as a condition, so "no match" relies on NUR_OP_NOP being 0.
    return NUR_OP_NOP;
}

// ---- argument lists

// What a source hands to a call: itself, or the arguments that a chain has put there.
std::span<NUR_Operand*> argumentsIn(NUR_Operand*& source) {
    // The span is a view of the slots, not a copy. The parameter is a reference to the pointer so
    // that a span of one points at the caller's own slot and not at a local variable.
    return source->kind == NUR_OPND_PARAMETERS ? argsOf(source->parameters) : std::span(&source, 1);
}

// Copies both groups into a new list, then turns `list` into the operand that holds it. The
// copying has to come first, because `list` may itself be one of the arguments, as it is when
// convertCall wraps a lone one.
TZC_ERR setArguments(NUR_Function* function, NUR_Operand* list, std::span<NUR_Operand*> first,
                     std::span<NUR_Operand*> second) {
    NUR_Parameters* joined;
    const auto count = static_cast<uint32_t>(first.size() + second.size());
    TZC_TRY(NUR_Function_NewParameters(function, count, &joined));
    NUR_Operand** next = joined->args;
    for (const NUR_Operand* arg : first) NUR_Operand_Copy(*next++, arg);
    for (const NUR_Operand* arg : second) NUR_Operand_Copy(*next++, arg);
    NUR_Operand_SetParameters(list, joined);
    return TZC_OK;
}

// Hands the link's arguments to the next link or call that reads its destination.
TZC_ERR _tzcLOWER_MergeParamChain(NUR_Inst* link) {
    if (!namesSymbol(link->dest->kind)) return TZC_ERR_INVALID_DATA;
    NUR_Function* function = functionOf(link);
    std::span<NUR_Operand*> first = argumentsIn(link->src[0]);
    std::span<NUR_Operand*> second = argumentsIn(link->src[1]);
    // The link adds an argument behind those gathered so far, whichever source these are in.
    if (link->src[0]->kind != NUR_OPND_PARAMETERS && link->src[1]->kind == NUR_OPND_PARAMETERS) {
        // With a plain c in the first source and the list (a, b) in the second, the swap yields
        // (a, b, c) instead of (c, a, b).
        std::swap(first, second);
    }
    // Lists grow along the chain: t1 = (a, b) puts its list into the source of t2 = (t1, c), which
    // later hands (a, b, c) to the call that reads t2. The search only goes forward, so a reader
    // has to stand behind its link.
    for (NUR_Inst* user = link->next; user; user = user->next) {
        if (user->opcode != NUR_OP_PARAM_CHAIN && user->opcode != NUR_OP_INTRINSIC) continue;
        for (NUR_Operand* source : sourcesOf(user)) {
            if (source->kind != NUR_OPND_SYMBOL || source->symbol != link->dest->symbol) continue;
            // The link ends with the first source that reads it, so the code counts on one reader
            // for each link. The reader holds copies and does not need the link's operands any
            // more.
            TZC_TRY(setArguments(function, source, first, second));
            return NUR_Function_DeleteInstruction(function, link);
        }
    }
    // A link without a later reader is an error, since its arguments would be lost.
    return TZC_ERR_INVALID_DATA;
}

// The instruction gets the arguments of the call as its sources.
TZC_ERR _tzcLOWER_IntrinsicToInstruction(NUR_Inst* inst, uint32_t opcode) {
    NUR_Function* function = functionOf(inst);
    // Fetched before the sources are reset, because the loop below writes the arguments over
    // src[0], src[1] and so on. The caller must have made src[1] a list, which convertCall does.
    NUR_Parameters* list = inst->src[1]->parameters;
    NUR_Inst_SetSrcNum(inst, 0);
    inst->opcode = opcode;
    if (!(opcodeInfo(opcode).flags & NUR_OPF_HAS_DEST)) NUR_Inst_FreeDest(inst);
    // The opcode decides how many sources there are, not the call. With four sources and a list of
    // three, src[3] becomes a new operand. Arguments beyond the count stay in the list and are
    // given up with it.
    for (uint32_t i = 0; i < opcodeInfo(opcode).sourceCount; ++i) {
        // The operand moves from the list to the instruction. The null left in its slot keeps it
        // out of the list when that is freed below.
        inst->src[i] = i < list->count ? std::exchange(list->args[i], nullptr) : nullptr;
        if (!inst->src[i]) TZC_TRY(NUR_Function_NewOperand(function, &inst->src[i]));
        // Raised slot by slot, so that the count covers only filled sources if making an operand
        // fails.
        inst->srcCount = i + 1;
    }
    return NUR_Function_FreeParameters(function, list);
}

// ---- the vision extension

template <class... Args>
TZC_ERR refuse(const char* format, Args... args) {
    std::fprintf(stderr, format, args...);
    return TZC_ERR_INVALID_ARGUMENT;
}

TZC_ERR limitBins(const NUR_Inst* inst, int limit, const char* where = "") {
    const VxModifier modifier = vxModifier(*NUR_Inst_GetZemiModifierOperand(inst));
    const int start = modifier.startBin, end = modifier.endBin;
    // Both end bins count, so the range holds end - start + 1 of them. With a limit of 7, bins 0
    // to 6 pass and bins 0 to 7 are refused.
    if (end - start < limit) return TZC_OK;
    return refuse(
        "Error: %s [StartBin:%d, EndBin:%d] using more than %d bins is not supported%s.\n",
        NUR_OpcodeNames[inst->opcode], start, end, limit, where);
}

TZC_ERR checkVisionLimits(const NUR_Inst* inst) {
    // The argument of an ERROR says which function it stands for.
    static constexpr const char* kMissing[] = {"VXC_DP2x16()", "VXC_IAdd()", "VXC_SelectAdd()",
                                               "VXC_BitReplace()", "unknown VXC operator"};
    const bool isVx2 = chipHas(TZC_HW_VX2);
    const char* name = NUR_OpcodeNames[inst->opcode];
    const auto refuseInVx2 = [name] {
        return refuse("Error: opcode %s is not supported in VX2.\n", name);
    };
    switch (inst->opcode) {
        case NUR_OP_ERROR:
            // Numbers above 4 share the last text: a 9 is reported as "unknown VXC operator".
            return refuse("Error: %s is not supported.\n",
                          kMissing[std::min(inst->src[0]->immediate, 4u)]);
        case NUR_OP_VX_BILINEAR:
            return limitBins(inst, 7);
        case NUR_OP_VX_MULSHIFT:
            return limitBins(inst, 8);
        case NUR_OP_VX_IACCSQ:
            return isVx2 ? limitBins(inst, 8, " in VX2") : TZC_OK;
        case NUR_OP_VX_LERP:
            return isVx2 ? limitBins(inst, 7, " in VX2") : TZC_OK;
        case NUR_OP_VX_SELECTADD:
            return isVx2 ? refuseInVx2() : limitBins(inst, 8);
        case NUR_OP_VX_DP2X16:
            return isVx2 ? refuseInVx2() : TZC_OK;
        default:
            // Chips with VX2 pass here, and so does every opcode outside the range from INDEXADD
            // to HORZMED3. The test needs the opcodes that require VX2 to be consecutive.
            if (isVx2 || inst->opcode < NUR_OP_VX_INDEXADD || inst->opcode > NUR_OP_VX_HORZMED3)
                return TZC_OK;
            return refuse("Error: VX2 opcode %s is not supported in non-VX2 chip.\n", name);
    }
}

// Two sources side by side may hold the halves of one value of 256 bits.
void markSourcePair(NUR_Inst* inst) {
    const uint32_t first = pairedSourceOf(inst);
    if (first == NUR_NONE) return;
    inst->src[first]->flags |= NUR_OPNDFLAG_T256_HI;
    inst->src[first + 1]->flags |= NUR_OPNDFLAG_T256_LO;
}

// The call becomes the instruction first, so that the later steps find the arguments as src[0],
// src[1] and so on. The limits are checked at the end, on the finished instruction.
TZC_ERR _tzcLOWER_ConvertZemiIntrinsic(NUR_Shader* shader, NUR_Inst* inst, uint32_t kind) {
    const uint32_t opcode = visionOpcodeOf(kind);
    TZC_TRY(_tzcLOWER_IntrinsicToInstruction(inst, opcode));

    // The chip is told the type of each source, and a plain 0 would be an int.
    if (opcode == NUR_OP_VX_IADD && NUR_Operand_IsConstZero(shader, inst->src[2])) {
        inst->src[2]->typeId = inst->src[0]->typeId;
    }
    // Position 0 means that the opcode takes no modifier, so a modifier can never be the first
    // source.
    if (const uint32_t position = nurOpcodeVxModifierSource(&opcodeInfo(opcode))) {
        NUR_Operand* modifier = inst->src[position];
        if (modifier->kind != NUR_OPND_IMMEDIATE) {
            std::fputs("Error: ZEMI Modifier must be an immediate number.\n", stderr);
            return TZC_ERR_FAILURE;
        }
        modifier->kind = NUR_OPND_VX_MODIFIER;
        modifier->payload = modifier->immediate;
    }
    // One comparison covers loads and stores, so no other kind may lie between the two ranges.
    if (kind >= NUR_INTRIN_ZEMI_IMG_LOAD && kind <= NUR_INTRIN_ZEMI_IMG_STORE_3D) {
        typeImageAsWords(shader, inst->src[0]);
        if (kind <= NUR_INTRIN_ZEMI_IMG_LOAD_3D)  // a store has no offset
            NUR_Operand_Pack5BitOffset(shader, /*ignored=*/nullptr, inst->src[2],
                                       /*alreadyPacked=*/true);
    }
    if (opcode == NUR_OP_STORE) {
        if (!isBuiltinType(inst->src[2]->typeId)) return TZC_ERR_INVALID_DATA;
        // The destination of a store carries the mask of components to write. The kind right after
        // VSTORE2 has distance 1, so kStoreWidths[1] gives 3 components of the type found in
        // src[2].
        inst->dest->swizzle = NUR_TypeId_Conv2Enable(
            NUR_TypeId_ComposePackedType(builtinType(inst->src[2]->typeId).componentTypeId,
                                         kStoreWidths[kind - NUR_INTRIN_ZEMI_VSTORE2]));
    }
    markSourcePair(inst);
    return checkVisionLimits(inst);
}

TZC_ERR convertCall(NUR_Shader* shader, NUR_Inst* call) {
    // An argument that no chain gathered stands in src[1] by itself. It becomes a list of one, so
    // that _tzcLOWER_IntrinsicToInstruction can rely on finding a list.
    if (call->src[1]->kind != NUR_OPND_PARAMETERS) {
        TZC_TRY(setArguments(functionOf(call), call->src[1], argumentsIn(call->src[1]), {}));
    }
    // Read before the conversion, which puts the first argument into src[0].
    const uint32_t kind = call->src[0]->intrinsic;
    if (visionOpcodeOf(kind)) return _tzcLOWER_ConvertZemiIntrinsic(shader, call, kind);
    for (const auto& [directKind, opcode] : kDirectOpcodes) {
        if (kind != directKind) continue;
        if (kind == NUR_INTRIN_SWIZZLE_FULL_DEF) call->isFullDef = 1;
        return _tzcLOWER_IntrinsicToInstruction(call, opcode);
    }
    // A kind in neither table is no error: it stays an INTRINSIC call, with its arguments in a
    // list.
    return TZC_OK;
}

}  // namespace

void tzc::typeImageAsWords(const NUR_Shader* shader, NUR_Operand* image) {
    if (image->kind != NUR_OPND_SYMBOL || image->symbol->kind != NUR_SYM_VIRREG) return;
    const NUR_BuiltinTypeInfo& type = typeInfo(imageTypeOf(shader, image));
    if (!(type.flags & NUR_BUILTIN_ANY_IMAGE) && type.kind != NUR_TYPEKIND_IMAGE_T) return;
    const uint32_t size = builtinType(type.componentTypeId).byteSize;
    // The size is a divisor below, so a component type without one leaves the operand as it is.
    if (!size) return;
    // On other chips the instruction must name the uniform itself. Copy propagation puts it there,
    // but only follows copies of one register.
    const bool readsRegisters = chipHas(TZC_HW_IMAGE_ANY_SOURCE);
    // Where several registers can be read, the vector spans the whole descriptor: 32 bytes with
    // components of 4 bytes make 8 words. Elsewhere it spans one register.
    const uint32_t bytes = readsRegisters ? type.byteSize : kRegisterBytes;
    image->typeId = vectorType(type.componentTypeId, bytes / size);
}

TZC_ERR tzcLOWER_ConvertCLIntrinsicCalls(NUR_Shader* shader) {
    if (!isOpenClKernel(shader)) return TZC_OK;
    for (NUR_Function* function : functionsOf(shader)) {
        // The walk follows the code order, so the links in front of a call are merged by the time
        // the call is reached. Merging deletes the link that the walk stands on, so instsOf must
        // not need it to move on.
        for (NUR_Inst* inst : instsOf(function)) {
            if (inst->opcode == NUR_OP_PARAM_CHAIN) {
                TZC_TRY(_tzcLOWER_MergeParamChain(inst));
            } else if (inst->opcode == NUR_OP_INTRINSIC) {
                TZC_TRY(convertCall(shader, inst));
            }
        }
    }
    return TZC_OK;
}
