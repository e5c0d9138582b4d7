// The machine-code codec: which instructions the hardware has, and the way from a decoded
// instruction to its encoder and back.
#include <algorithm>
#include <span>

#include "codegen/mcode/fields.h"
#include "config/chip.h"
#include "tzc/nur/swizzle.h"

// Assigning the whole struct clears each field that is not named here, so a codec can be begun
// again after use. Only the pointer to hwConfig is kept, so what it points to must outlive the
// codec.
void tzcMC_BeginCodec(TZC_MC_CODEC* codec, const ztHW_CAPS* hwConfig, uint32_t dual16,
                      uint32_t mode) {
    *codec = {.hwConfig = hwConfig, .dual16 = dual16, .inUse = 1, .mode = mode};
}

// Clears just the mark of use. The chip, dual16 and the mode stay as they were until the next
// tzcMC_BeginCodec().
void tzcMC_EndCodec(TZC_MC_CODEC* codec) {
    codec->inUse = 0;
}

// Rests on the numeric order of the conditions: those from MC_COND_HLP on compare nothing, those
// up to MC_COND_XOR compare two values, and the ones between test a single value. MC_COND_UC lies
// outside the range of two and is named by itself. A new condition must be numbered to fit.
uint32_t _tzcMC_CondOperandCount(uint32_t condition) {
    if (condition == MC_COND_ALWAYS || condition >= MC_COND_HLP) return 0;
    return condition <= MC_COND_XOR || condition == MC_COND_UC ? 2 : 1;
}

// Turns a pseudo-operation into the hardware opcode that carries it; a real opcode comes back as
// it is. The cases are generated from the list, so an entry added there needs no change here.
uint32_t mcEncodedOpcode(uint32_t opcode) {
    switch (opcode) {
#define MC_PSEUDO(number, id, name, category, encoded) \
    case MC_PSEUDO_##id:                               \
        return MC_OP_##encoded;
#include "codegen/mcode/opcodes.inc"
        default:
            return opcode;
    }
}

// A plain store has no destination but the channels that it writes. Some chips store what does not
// lie in a plain register by way of one, which is then the destination of another form of the
// store.
uint32_t mcStoreWithDest(uint32_t opcode) {
    // An opcode without such a form must come back unchanged, because mcIsPlainStore() takes any
    // difference to mean a plain store.
    switch (opcode) {
        case MC_OP_STORE:
            return MC_PSEUDO_STORE;
        case MC_OP_STOREP:
            return MC_PSEUDO_STOREP;
        case MC_OP_IMG_STORE:
            return MC_PSEUDO_IMG_STORE;
        case MC_OP_IMG_STORE_3D:
            return MC_PSEUDO_IMG_STORE_3D;
        case MC_OP_STORE_ATTR:
            return MC_PSEUDO_STORE_ATTR;
        default:
            return opcode;
    }
}

// The pseudo forms map to themselves and so do not count as plain: MC_OP_STORE gives true,
// MC_PSEUDO_STORE false. The scatter shares its opcode with all vision instructions, so only its
// sub-opcode can tell it.
bool mcIsPlainStore(uint32_t opcode, uint32_t subOpcode) {
    return mcStoreWithDest(opcode) != opcode ||
           (opcode == MC_OP_ZEMI && subOpcode == MC_VX_SCATTER);
}

// MC_CAT_NONE is not yet a failure here. It also sends _tzcMC_GetCategory() on to choose the form
// by the operands.
static uint32_t categoryOfOpcode(uint32_t opcode) {
    switch (opcode) {
#define MC_OPCODE(number, id, name, category) \
    case MC_OP_##id:                          \
        return MC_CAT_##category;
#define MC_PSEUDO(number, id, name, category, encoded) \
    case MC_PSEUDO_##id:                               \
        return MC_CAT_##category;
#include "codegen/mcode/opcodes.inc"
        default:
            return MC_CAT_NONE;
    }
}

// Sub-opcodes are numbered apart from opcodes, so the cases use the plain numbers of the list. No
// operands are looked at afterwards: MC_CAT_NONE from here is final.
static uint32_t categoryOfExtended(uint32_t subOpcode) {
    switch (subOpcode) {
#define MC_EXTENDED(number, id, name, category) \
    case number:                                \
        return MC_CAT_##category;
#include "codegen/mcode/opcodes.inc"
        default:
            return MC_CAT_NONE;
    }
}

static uint32_t categoryOfZemi(uint32_t subOpcode) {
    switch (subOpcode) {
#define MC_ZEMI(number, id, name, category) \
    case number:                            \
        return MC_CAT_##category;
#include "codegen/mcode/opcodes.inc"
        // The scatter with a destination is a pseudo sub-opcode, which the list of vision
        // instructions does not supply, so it has its case by hand.
        case MC_PSEUDO_VX_SCATTER:
            return MC_CAT_VX_SCATTER;
        default:
            return MC_CAT_NONE;
    }
}

// The count is cut to the size of the array, so that a walk stays inside it even where accepts()
// has not yet refused a count that is too high.
static std::span<const TZC_MC_SRC> sourcesOf(const TZC_MC_DECODED_INST& decoded) {
    return {decoded.sources, std::min(decoded.sourceCount, kMcMaxSources)};
}

// A branch or call has its target last, behind however many operands its condition compares.
// Without sources the result is null, which isImmediate() takes as false.
static const TZC_MC_SRC* lastSource(const TZC_MC_DECODED_INST& decoded) {
    const auto sources = sourcesOf(decoded);
    return sources.empty() ? nullptr : &sources.back();
}

static bool isImmediate(const TZC_MC_SRC* src) {
    return src && src->type == MC_SRC_IMMEDIATE;
}

// Some operations are encoded in one of several forms, by their operands.
static uint32_t categoryToEncode(const TZC_MC_CODEC* codec, const TZC_MC_DECODED_INST& decoded) {
    const TZC_MC_SRC* target = lastSource(decoded);
    switch (decoded.opcode) {
        case MC_OP_CLAMP0_MAX:
            // With a third source the operation takes the general form; with any other count it
            // takes the one that categoryToDecode() recognises by an empty slot 2.
            return decoded.sourceCount == 3 ? MC_CAT_ALU : MC_CAT_ALU_01;
        case MC_OP_CALL:
            // The pc form is for single-thread code only. In dual-16 code even an immediate target
            // goes the way of a register.
            return isImmediate(target) && !codec->dual16 ? MC_CAT_CALL_PC : MC_CAT_CALL_REGISTER;
        case MC_OP_BRANCH:
        case MC_OP_BRANCH_ANY:
            if (!isImmediate(target)) return MC_CAT_BRANCH_REGISTER;
            // The target cannot be null here, since the line above has returned for that. An
            // unsigned immediate target gives MC_CAT_BRANCH_PC in normal code but
            // MC_CAT_BRANCH_IMMEDIATE in dual-16 code; an immediate of another kind gives the
            // latter in both.
            return target->immediateKind == MC_IMM_UNSIGNED && !codec->dual16
                       ? MC_CAT_BRANCH_PC
                       : MC_CAT_BRANCH_IMMEDIATE;
        default:
            return MC_CAT_NONE;
    }
}

// The reverse of categoryToEncode(), with only the machine word to go by. Whether slot 2 is in use
// stands for the count of sources and tells a pc target from one held in a source, so the two
// functions must change together.
static uint32_t categoryToDecode(uint32_t opcode, const TZC_MC_INST& inst) {
    const bool hasSource2 = mcGet(inst, kMcSlots[2].valid);
    switch (opcode) {
        case MC_OP_CLAMP0_MAX:
            return hasSource2 ? MC_CAT_ALU : MC_CAT_ALU_01;
        case MC_OP_CALL:
            return hasSource2 ? MC_CAT_CALL_REGISTER : MC_CAT_CALL_PC;
        case MC_OP_BRANCH:
        case MC_OP_BRANCH_ANY:
            if (!hasSource2) return MC_CAT_BRANCH_PC;
            return mcGet(inst, kMcSlots[2].type) == MC_SRC_IMMEDIATE ? MC_CAT_BRANCH_IMMEDIATE
                                                                     : MC_CAT_BRANCH_REGISTER;
        default:
            return MC_CAT_NONE;
    }
}

// `record` is a TZC_MC_INST when decoding and a TZC_MC_DECODED_INST otherwise; a wrong flag would
// read one as the other. It is read only when neither the sub-opcode nor the opcode settles the
// category. That test needs MC_CAT_NONE to be zero.
uint32_t _tzcMC_GetCategory(const TZC_MC_CODEC* codec, uint32_t opcode, uint32_t subOpcode,
                            const void* record, uint32_t decoding) {
    if (opcode == MC_OP_EXTENDED) return categoryOfExtended(subOpcode);
    if (opcode == MC_OP_ZEMI) return categoryOfZemi(subOpcode);
    if (const uint32_t category = categoryOfOpcode(opcode)) return category;
    return decoding ? categoryToDecode(opcode, *static_cast<const TZC_MC_INST*>(record))
                    : categoryToEncode(codec, *static_cast<const TZC_MC_DECODED_INST*>(record));
}

// ---- what the chip takes

// Each of these knows one kind of limit that the chip has. An instruction that breaks any gets no
// machine code, which ends the compile: whoever makes instructions must keep to them. The lists of
// operations are the chip's, and none may be changed because it looks incomplete.

static bool acceptsSaturate(const TZC_MC_DECODED_INST& decoded) {
    // F32 may saturate in any operation, other types only in those listed. So an F16 MC_OP_SWIZZLE
    // that saturates is refused here, though acceptsHalf() would take it.
    return !decoded.control.saturate || decoded.control.dataType == MC_TYPE_F32 ||
           mcIsAny(decoded.opcode, MC_OP_I2I, MC_OP_LOAD, MC_OP_STORE, MC_OP_IMG_STORE_3D,
                   MC_OP_LOADP, MC_OP_STOREP, MC_OP_ZEMI, MC_OP_CONV, MC_OP_IMG_STORE,
                   MC_PSEUDO_IMG_STORE, MC_PSEUDO_IMG_STORE_3D);
}

// VX2 is asked of the process's chip, as in all of the compiler, and not of the codec's.
static bool acceptsHalf(const TZC_MC_CODEC* codec, const TZC_MC_DECODED_INST& decoded) {
    const uint32_t opcode = decoded.opcode, sub = decoded.subOpcode;
    if (decoded.control.dataType != MC_TYPE_F16 || opcode == MC_OP_CONV) return true;
    // A move of F16 is taken only when one instruction serves both threads of a dual-16 shader.
    if (opcode == MC_OP_MOV) return codec->dual16 && decoded.control.thread == MC_THREAD_BOTH;
    if (opcode == MC_OP_ZEMI) {
        // These are ranges of sub-opcode numbers, so one that is inserted between the ends is
        // accepted for F16 too.
        return (sub >= MC_VX_MAG_PHASE && sub <= MC_VX_DP2X8) ||
               (sub >= MC_VX_DP32X1 && sub <= MC_VX_DP4X8) ||
               (sub >= MC_VX_VERT_MIN3 && sub <= MC_VX_HORZ_MED3) ||
               (sub == MC_VX_CLAMP && tzc::chipHas(TZC_HW_VX2));
    }
    return mcIsImageAccess(opcode) ||
           mcIsAny(opcode, MC_OP_SWIZZLE, MC_OP_LOAD, MC_OP_STORE, MC_OP_IMG_ADDR,
                   MC_OP_IMG_ADDR_3D, MC_OP_LOADP, MC_OP_STOREP, MC_PSEUDO_STORE, MC_PSEUDO_STOREP);
}

// Whether the two threads of a dual-16 shader can share the instruction. `target` is that of a
// branch, or null.
static bool canServeBothThreads(const TZC_MC_DECODED_INST& decoded, const TZC_MC_SRC* target) {
    const uint32_t opcode = decoded.opcode;
    if (mcIsAtomic(opcode) ||
        mcIsAny(opcode, MC_OP_MOVAR, MC_OP_MOVAF, MC_OP_ADDLO, MC_OP_MULLO, MC_OP_SWIZZLE,
                MC_OP_LOAD, MC_OP_STORE, MC_OP_IMG_LOAD_3D, MC_OP_IMG_STORE_3D, MC_OP_LOADP,
                MC_OP_STOREP, MC_OP_IDIV0, MC_OP_IMG_ATOM, MC_OP_IMOD0, MC_OP_MOVAI, MC_OP_IMG_LOAD,
                MC_OP_IMG_STORE)) {
        return false;
    }
    // The target is told from other immediates by its address. It must therefore point into
    // decoded.sources, and the lambda must take each source by reference: with a copy, the target
    // would be held to the rule for MC_IMM_PACKED16.
    return std::ranges::none_of(sourcesOf(decoded), [target](const TZC_MC_SRC& src) {
        return isImmediate(&src) && src.immediateKind != MC_IMM_PACKED16 && &src != target;
    });
}

static bool acceptsInDual16(const TZC_MC_DECODED_INST& decoded) {
    const uint32_t opcode = decoded.opcode;
    const bool isBranch = mcIsAny(opcode, MC_OP_BRANCH, MC_OP_BRANCH_ANY);
    const TZC_MC_SRC* last = lastSource(decoded);
    if (mcIsAny(opcode, MC_OP_CALL, MC_OP_RET, MC_OP_REP, MC_OP_ENDREP, MC_OP_LOOP,
                MC_OP_ENDLOOP)) {
        return false;
    }
    // Both threads run it, unless it names one.
    if (decoded.control.thread == MC_THREAD_BOTH &&
        !canServeBothThreads(decoded, isBranch ? last : nullptr)) {
        return false;
    }
    // This is checked without a look at hasDest. An instruction made without a destination has a
    // zeroed one, and register 0 passes.
    if (decoded.dest.reg > kMcLastDual16Register) return false;
    // The target takes source 2 here (MC_CAT_BRANCH_IMMEDIATE), which leaves no place for word1.
    if (isBranch && isImmediate(last) &&
        (last->immediateKind != MC_IMM_UNSIGNED || decoded.control.word1)) {
        return false;
    }
    // Conversions must have an immediate as their second source in dual-16 code. The count is
    // tested first, so that an unused entry is not taken for an operand.
    return !mcIsAny(opcode, MC_OP_CONV, MC_OP_I2I) ||
           (decoded.sourceCount > 1 && isImmediate(&decoded.sources[1]));
}

static bool acceptsAbsolute(const TZC_MC_DECODED_INST& decoded) {
    // Without a float type, no source may ask for its absolute value. The flag on an immediate is
    // ignored.
    return mcIsAny(decoded.control.dataType, MC_TYPE_F32, MC_TYPE_F16) ||
           std::ranges::none_of(sourcesOf(decoded), [](const TZC_MC_SRC& src) {
               return src.absolute && !isImmediate(&src);
           });
}

// There is one port to the constant registers, and it reads one register for an instruction.
static bool acceptsConstantReads(const TZC_MC_CODEC* codec, const TZC_MC_DECODED_INST& decoded) {
    // A vision instruction that reads four uniforms stays bound to the one port even on chips that
    // otherwise allow many constant reads.
    const bool onePort = decoded.opcode == MC_OP_ZEMI && decoded.control.readsFourUniforms;
    if (mcHasFeature(codec, TZC_HW_MANY_CONST_READS) && !onePort) return true;
    const TZC_MC_SRC* first = nullptr;
    for (const TZC_MC_SRC& src : sourcesOf(decoded)) {
        if (!src.readsConstant) continue;
        // Reading one register twice is fine: c3 with c3 passes, c3 with c4 does not. Once two
        // sources read constants, neither may be relative, since equal register numbers would not
        // prove that both reach the same register. A single relative read passes.
        if (first && (src.reg != first->reg || src.relative || first->relative)) return false;
        if (!first) first = &src;
    }
    return true;
}

// An atomic that returns the old value works on one component; a compare and exchange on a pair.
static bool acceptsAtomicSwizzle(const TZC_MC_CODEC* codec, const TZC_MC_DECODED_INST& decoded) {
    if (!mcIsAtomic(decoded.opcode) || !decoded.hasDest || decoded.sourceCount < 3 ||
        isImmediate(&decoded.sources[2]) || !mcHasFeature(codec, TZC_HW_MEMORY_DEST)) {
        return true;
    }
    const uint32_t swizzle = decoded.sources[2].swizzle;
    // Two bits for each channel, x lowest. 0x55 selects y four times and passes for any atomic.
    // 0x44 repeats the pair x, y and passes only for MC_OP_ATOM_CMP_XCHG. 0xE4, which is x, y, z,
    // w, fails for all.
    const uint32_t x = swizzle & 3, y = swizzle >> 2 & 3, z = swizzle >> 4 & 3, w = swizzle >> 6;
    return z == x && w == y && (x == y || decoded.opcode == MC_OP_ATOM_CMP_XCHG);
}

static bool acceptsMemoryAccess(const TZC_MC_CODEC* codec, const TZC_MC_DECODED_INST& decoded) {
    const uint32_t opcode = decoded.opcode, flags = decoded.control.memoryFlags;
    const bool namesImage =
        mcIsImageAccess(opcode) || mcIsAny(opcode, MC_OP_IMG_ADDR, MC_OP_IMG_ADDR_3D);
    // Without this feature the image, which is source 0, must be a uniform. The rule covers the
    // address operations as well as the accesses.
    if (namesImage && !mcHasFeature(codec, TZC_HW_IMAGE_ANY_SOURCE) &&
        decoded.sources[0].type != MC_SRC_UNIFORM) {
        return false;
    }
    const bool writesDest = mcIsAny(opcode, MC_PSEUDO_STORE, MC_PSEUDO_IMG_STORE,
                                    MC_PSEUDO_IMG_STORE_3D, MC_PSEUDO_STORE_ATTR) ||
                            (opcode == MC_OP_ZEMI && decoded.subOpcode == MC_PSEUDO_VX_SCATTER);
    if (writesDest && !mcHasFeature(codec, TZC_HW_MEMORY_DEST)) return false;
    // A codec without hwConfig counts as a chip that has no local memory.
    if (mcIsMemoryAccess(opcode) && (flags & MC_MEM_LOCAL_MASK) &&
        !(codec->hwConfig && codec->hwConfig->localMemorySize)) {
        return false;
    }
    return !mcIsImageAccess(opcode) || !(flags & MC_MEM_ZEMI_MASK) ||
           mcHasFeature(codec, TZC_HW_VISION_INSTS);
}

// The chip adds only some source formats to each type.
static bool acceptsVisionAtomic(const TZC_MC_INST_CONTROL& control) {
    // The source format lies in the low three bits of zemiState and is compared with the MC_TYPE
    // numbers. U16 thus takes U8 and U16 sources but not U32, while S32 takes every format except
    // U32.
    constexpr uint32_t kSourceFormatMask = 7;
    const uint32_t format = control.zemiState & kSourceFormatMask;
    if (control.sourceBin) return false;
    switch (control.dataType) {
        case MC_TYPE_U8:
            return format == MC_TYPE_U8;
        case MC_TYPE_U16:
            return format == MC_TYPE_U8 || format == MC_TYPE_U16;
        case MC_TYPE_U32:
            return format == MC_TYPE_U8 || format == MC_TYPE_U16 || format == MC_TYPE_U32;
        case MC_TYPE_S32:
            return format != MC_TYPE_U32;
        default:
            return true;
    }
}

// MC_OP_ZEMI is the opcode of all vision instructions; the sub-opcode tells them apart.
static bool acceptsVision(const TZC_MC_CODEC* codec, const TZC_MC_DECODED_INST& decoded) {
    if (decoded.opcode != MC_OP_ZEMI) return true;
    if (!mcHasFeature(codec, TZC_HW_VISION_INSTS)) return false;
    // The checks below index sources without asking sourceCount, so entries that are not given
    // should be zero, as tzcMC_MakeAndEncodeInst() leaves them.
    const TZC_MC_SRC* sources = decoded.sources;
    const uint32_t type = decoded.control.dataType;
    if (mcHasFeature(codec, TZC_HW_VISION_SOURCE0_LIMIT) &&
        (isImmediate(&sources[0]) ||
         !mcIsAny(sources[0].swizzle, NUR_SWIZZLE_XXXX, NUR_SWIZZLE_XYYY, NUR_SWIZZLE_XYZZ,
                  NUR_SWIZZLE_XYZW))) {
        return false;
    }
    if (sources[0].type == MC_SRC_TEMP_PAIR && !isImmediate(&sources[1]) &&
        sources[1].swizzle != kMcSwizzleXyzw) {
        return false;
    }
    // For these products the kind of source 2 decides alone, and the switch below is not reached.
    if (mcIsConstantBlockProduct(decoded.subOpcode)) return sources[2].type == MC_SRC_FOUR_UNIFORMS;
    switch (decoded.subOpcode) {
        case MC_VX_BIT_EXTRACT:
        case MC_VX_BIT_REPLACE:
            return mcIsAny(type, MC_TYPE_U32, MC_TYPE_U16, MC_TYPE_U8);
        case MC_VX_MUL_SHIFT:
        case MC_VX_SELECT_ADD:
            return decoded.hasDest && decoded.dest.rangeCount <= 8;
        case MC_VX_BI_LINEAR:
            return decoded.hasDest && decoded.dest.rangeCount <= 7;
        case MC_VX_ATOMIC_ADD:
            return acceptsVisionAtomic(decoded.control);
        default:
            return true;
    }
}

static bool acceptsOperation(const TZC_MC_CODEC* codec, const TZC_MC_DECODED_INST& decoded) {
    switch (decoded.opcode) {
        case MC_OP_FMA:
            return mcHasFeature(codec, TZC_HW_FMA);
        case MC_OP_IMG_ATOM:
            return mcHasFeature(codec, TZC_HW_IMG_ATOM);
        case MC_OP_TEXLD_U_S_L:
        case MC_OP_TEXLD_U_U_L:
        case MC_OP_TEXLD_U_F_L:
            return mcHasFeature(codec, TZC_HW_TEXLD_U);
        case MC_PSEUDO_TEXLD_U:
            return isImmediate(&decoded.sources[2]);
        case MC_PSEUDO_TEXLD_U_L:
        case MC_PSEUDO_TEXLD_U_B:
            return isImmediate(&decoded.sources[3]);
        case MC_OP_EXTENDED:
            if (decoded.subOpcode == MC_EXT_HALFMIX) return mcHasFeature(codec, TZC_HW_FMA);
            // Chips without the feature can write only channel x with MC_EXT_MOVBIX, which is
            // write mask 1.
            return decoded.subOpcode != MC_EXT_MOVBIX || decoded.dest.writeMask == 1 ||
                   mcHasFeature(codec, TZC_HW_MOVBIX_ANY_MASK);
        default:
            return true;
    }
}

static bool accepts(const TZC_MC_CODEC* codec, const TZC_MC_DECODED_INST& decoded) {
    // The count comes first, because sourcesOf() would silently cut one that is too high and the
    // later checks would judge only a part of the sources. The dual-16 limits apply only to a
    // codec that was begun for it.
    return decoded.sourceCount <= kMcMaxSources && acceptsSaturate(decoded) &&
           acceptsHalf(codec, decoded) && (!codec->dual16 || acceptsInDual16(decoded)) &&
           acceptsAbsolute(decoded) && acceptsConstantReads(codec, decoded) &&
           acceptsAtomicSwizzle(codec, decoded) && acceptsMemoryAccess(codec, decoded) &&
           acceptsVision(codec, decoded) && acceptsOperation(codec, decoded);
}

uint32_t tzcMC_EncodeInst(const TZC_MC_CODEC* codec, const TZC_MC_DECODED_INST* decoded,
                          TZC_MC_INST* inst) {
    *inst = {};
    // The limits are checked before a category is chosen, so no encoder sees an instruction that
    // the chip refuses. The caller gets 0 and a zeroed instruction.
    if (!accepts(codec, *decoded)) return 0;
    const uint32_t category =
        _tzcMC_GetCategory(codec, decoded->opcode, decoded->subOpcode, decoded, /*decoding=*/0);
    // The category is the index into the table of encoders, so MC_CAT_NONE must not get that far.
    if (category == MC_CAT_NONE) return 0;
    // An encoder may have written some fields before it gave up. Clearing the instruction again
    // keeps a half-made one from the caller.
    if (_tzcMC_Encoders[category](codec, category, decoded, inst)) return 1;
    *inst = {};
    return 0;
}

uint32_t tzcMC_MakeAndEncodeInst(const TZC_MC_CODEC* codec, uint32_t opcode, uint32_t subOpcode,
                                 const TZC_MC_INST_CONTROL* control, const TZC_MC_DEST* dest,
                                 const TZC_MC_SRC* sources, uint32_t count, TZC_MC_INST* inst) {
    *inst = {};
    // Must come before the copy below, which would otherwise write past the end of
    // decoded.sources.
    if (count > kMcMaxSources) return 0;
    TZC_MC_DECODED_INST decoded = {};
    decoded.opcode = opcode;
    decoded.subOpcode = subOpcode;
    decoded.control = *control;
    if (dest) {
        decoded.dest = *dest;
        // A plain store keeps its dest, which tells the channels that it writes, but is not marked
        // as having one. With the same dest, MC_PSEUDO_STORE gets hasDest set.
        decoded.hasDest = !mcIsPlainStore(opcode, subOpcode);
    }
    std::copy_n(sources, count, decoded.sources);
    decoded.sourceCount = count;
    return tzcMC_EncodeInst(codec, &decoded, inst);
}

// The chip's limits are not checked on this way; only an unknown category or the decoder itself
// makes it fail. After an unknown category, all of `decoded` is zero except control.pack.
uint32_t tzcMC_DecodeInst(const TZC_MC_CODEC* codec, const TZC_MC_INST* inst,
                          TZC_MC_DECODED_INST* decoded) {
    *decoded = {};
    decoded->control.pack = 1;  // the form for components that are not packed
    const uint32_t opcode = mcGetOpcode(inst);
    const uint32_t subOpcode = mcGetSubOpcode(opcode, inst);
    const uint32_t category = _tzcMC_GetCategory(codec, opcode, subOpcode, inst, /*decoding=*/1);
    if (category == MC_CAT_NONE) return 0;
    // Both are set before the decoder is called, so it finds them in the record that it fills.
    decoded->opcode = opcode;
    decoded->subOpcode = subOpcode;
    return _tzcMC_Decoders[category](codec, category, inst, decoded);
}
