// What front ends write for convenience, and the later steps of a link do not know, is spelled out.
// The steps stand below in the order in which prepare() takes them. Each is a rewrite of its own.
#include "builtins/link/prelink.h"

#include "builtins/link/companions.h"
#include "builtins/link/stages.h"
#include "config/chip.h"
#include "config/patch_ids.h"
#include "legacy/shader/code/calls.h"
#include "legacy/shader/opcodes.h"
#include "legacy/shader/refusal.h"
#include "tzc/legacy/link.h"

using namespace tzc;

namespace {

constexpr uint32_t kCounterBytes = 4;

ztUNIFORM* uniformOf(const ztSHADER* shader, const sl::Source& source) {
    return source.isUniform() ? sl::uniformByNumber(shader, source.number()) : nullptr;
}

// A modifier, such as a TEXLOD, belongs right before its load. Front ends may write it earlier,
// before the code that computes the coordinate.
ztSTATUS joinModifiers(ztSHADER* shader) {
    sl::Emitter code(shader);
    const std::span instructions = codeOf(shader);
    uint32_t load = sl::kNoPosition;  // the next one behind `index`
    bool isJoined = false;            // whether only modifiers lie between `index` and an access
    for (uint32_t index = instructions.size(); index--;) {
        ztSL_INSTRUCTION& inst = instructions[index];
        if (sl::hasFlag(inst, sl::kTextureLoad)) load = index;
        if (!sl::hasFlag(inst, sl::kTextureModifier)) {
            // An image access may have a modifier too, which must not go to a load behind it.
            isJoined = sl::hasFlag(inst, sl::kTextureLoad | sl::kImageAccess);
        } else if (!isJoined && load != sl::kNoPosition) {
            code.before(load).add(inst);
            ztSL_ClearInstruction(&inst);
        }
    }
    return code.finish();
}

// A sampler that is passed to a function is its number. GET_SAMPLER_IDX gives that number, and
// SAMPLER_ASSIGN copies it, as a MOV does, or gives that of a sampler too. Buffer samplers and
// buffer images are descriptors, and have no number: they are moved themselves.
void _ztRewriteSamplerAssign(ztSHADER* shader) {
    for (ztSL_INSTRUCTION& inst : codeOf(shader)) {
        if (inst.opcode == ztSL_SAMPLER_ASSIGN)
            inst.opcode = sl::sourceOf(inst, 0).isUniform() ? ztSL_GET_SAMPLER_IDX : ztSL_MOV;
        if (inst.opcode != ztSL_GET_SAMPLER_IDX) continue;
        const ztUNIFORM* uniform = uniformOf(shader, sl::sourceOf(inst, 0));
        if (uniform && uniform->type >= ztTYPE_SAMPLER_BUFFER &&
            uniform->type <= ztTYPE_UIMAGE_BUFFER)
            inst.opcode = ztSL_MOV;
    }
}

// Whether the code numbers some samplers, and all of these compare.
bool numbersOnlyShadows(const ztSHADER* shader) {
    bool isAny = false;
    for (const ztSL_INSTRUCTION& inst : codeOf(shader)) {
        if (inst.opcode != ztSL_GET_SAMPLER_IDX) continue;
        const ztUNIFORM* sampler = uniformOf(shader, sl::sourceOf(inst, 0));
        if (!sampler || !sl::comparesDepth(sampler)) return false;
        isAny = true;
    }
    return isAny;
}

// A load that has only the number of its sampler, as in a function that takes one, cannot see there
// that it compares. So its opcode says it. Where nobody can follow the number, as through a global
// variable, it is one of those that the code has at all.
ztSTATUS nameComparisons(ztSHADER* shader) {
    const auto compares = [](const ztUNIFORM* sampler) { return sl::comparesDepth(sampler); };
    if (!uniformsOf(shader).find(compares)) return ztSTATUS_OK;
    patch::OpaqueArguments opaque(shader);
    TZC_TRY(opaque.prepare());
    sl::Scratch<ztUNIFORM*> samplers;
    const bool mustCompare = numbersOnlyShadows(shader);
    const auto compare = [](ztSL_INSTRUCTION& load) {
        load.opcode = load.opcode == ztSL_TEXLD ? ztSL_TEXLDPCF : ztSL_TEXLDPCFPROJ;
    };
    for (uint32_t index = 0; ztSL_INSTRUCTION & inst : codeOf(shader)) {
        const uint32_t load = index++;
        const sl::Source sampler = sl::sourceOf(inst, 0);
        if ((inst.opcode != ztSL_TEXLD && inst.opcode != ztSL_TEXLDP) ||
            sampler.kind != ztSL_KIND_SAMPLER || !sampler.isIndexed())
            continue;
        samplers.clear();
        const ztSTATUS status = opaque.findUniforms(load, sampler.indexReg, samplers);
        if (status == ztSTATUS_NOT_A_SAMPLER || status == ztSTATUS_RECURSION) {
            if (mustCompare) compare(inst);
            continue;
        }
        TZC_TRY(status);
        const size_t count = std::ranges::count_if(samplers, compares);
        if (count && count == samplers.size())
            compare(inst);
        else if (count)
            TZC_WARN(ztSTATUS_INVALID_DATA,
                     "%s in the %s shader reads shadow textures and others by their numbers, and "
                     "compares with none",
                     sl::opcodeInfo(inst.opcode).name, sl::stageName(shader));
    }
    return ztSTATUS_OK;
}

// An atomic counter lies in memory, so a source that names one becomes a LOAD in front of the
// instruction. With the counters c and d
//
//     ATOMADD t, c, d      becomes      LOAD    u, buffer, offset of d
//                                       LOAD    v, buffer, offset of c
//                                       ATOMADD t, v, u
//
// The LOAD right before an atomic loads nothing: it says where the atomic works. So that of the
// first source comes last.
ztSTATUS loadCounter(sl::Emitter& code, const ztSHADER* shader, ztUNIFORM* counter,
                     sl::Source& source) {
    const ztUNIFORM* buffer = uniformsOf(shader).at(counter->counterBuffer);
    if (!buffer)
        return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                          "the atomic counter '%s' of the %s shader has no counterBuffer, the "
                          "uniform with its address",
                          counter->name, sl::stageName(shader));
    counter->flags |= ztUNIFORM_FLAG_USED_IN_SHADER;
    // The source may have chosen the word by its swizzle, as of any uniform: y lies behind x.
    const uint32_t element = sl::componentAt(source.swizzle, 0) + source.offset();
    sl::Source offset = sl::constant(counter->offset + kCounterBytes * element);
    if (source.isIndexed()) {
        const sl::Source index = sl::temp(source.indexReg, ztSL_UINT)
                                     .swizzled(sl::replicate(source.indexMode - ztSL_INDEXED_X));
        offset = code.compute(
            ztSL_ADD, ztSL_ENABLE_X,
            code.compute(ztSL_MUL, ztSL_ENABLE_X, index, sl::constant(kCounterBytes)), offset);
    }
    const sl::Source address = sl::read(buffer).as(ztSL_UINT).x();
    source = code.emit(ztSL_LOAD, code.newTemp(ztSL_UINT, ztSL_ENABLE_X), address, offset)
                 .as(source.format);
    return ztSTATUS_OK;
}

ztSTATUS loadCounters(ztSHADER* shader) {
    const auto isCounter = [](const ztUNIFORM* uniform) {
        return uniform && sl::typeInfoOf(uniform).category == ztCATEGORY_ATOMIC;
    };
    if (!uniformsOf(shader).find(isCounter)) return ztSTATUS_OK;
    sl::Emitter code(shader);
    sl::GroupScanner groups;
    for (uint32_t index = 0; ztSL_INSTRUCTION & inst : codeOf(shader)) {
        if (!groups.continues(inst)) code.before(index);
        ++index;
        for (const uint32_t which : {1, 0}) {
            sl::Source source = sl::sourceOf(inst, which);
            // A LOAD that takes the counter for its address is refused later, by a clear message.
            const bool isAddress = inst.opcode == ztSL_LOAD && which == 0;
            if (isAddress || !isCounter(uniformOf(shader, source))) continue;
            code.check(loadCounter(code, shader, uniformOf(shader, source), source));
            sl::setSource(inst, which, source);
        }
    }
    return code.finish();
}

// Notes for drivers how a sampler is read, by the type that the front end has given to the load.
void noteTextureUsage(ztSHADER* shader) {
    for (const ztSL_INSTRUCTION& inst : codeOf(shader)) {
        if (!sl::hasFlag(inst, sl::kTextureLoad)) continue;
        if (ztUNIFORM* sampler = uniformOf(shader, sl::sourceOf(inst, 0)))
            sampler->linkWord |= inst.resOpType == 1   ? ztUNIFORM_READ_BY_TYPE_1
                                 : inst.resOpType == 2 ? ztUNIFORM_READ_BY_TYPE_2
                                                       : ztUNIFORM_READ_BY_OTHER_TYPES;
    }
}

bool isZero(const ztSHADER* shader, uint32_t index, sl::Source source) {
    if (source.isTemp() && !source.isIndexed()) {
        const auto writesIt = [&](const ztSL_INSTRUCTION& inst) {
            return sl::roleOf(inst) == sl::Role::Written && inst.target.index == source.index;
        };
        const std::span before = codeOf(shader).first(index);
        if (std::ranges::count_if(before, writesIt) != 1) return false;
        const ztSL_INSTRUCTION& write = *std::ranges::find_if(before, writesIt);
        if (write.opcode != ztSL_MOV) return false;
        source = sl::sourceOf(write, 0);
    }
    return source.isConstant() && source.bits() == 0;
}

// In some applications the texel at the origin of a texture is always this one.
ztSTATUS foldKnownTexel(ztSHADER* shader) {
    static constexpr float kTexel[ztUNIFORM_INITIALIZER_WORDS] = {0.3125f, 0.546875f, 0.96875f, 0};
    for (uint32_t index = 0; index < shader->lastInstruction; ++index) {
        ztSL_INSTRUCTION& inst = shader->code[index];
        if (inst.opcode != ztSL_TEXLD || !isZero(shader, index, sl::sourceOf(inst, 1))) continue;
        ztUNIFORM* texel;
        TZC_TRY(ztSHADER_AddConstVectorUniform(shader, ztTYPE_FLOAT_X4, kTexel, &texel));
        inst = sl::instruction(ztSL_MOV, sl::targetOf(inst), sl::read(texel));
        if (index && sl::hasFlag(shader->code[index - 1], sl::kTextureModifier))
            ztSL_ClearInstruction(&shader->code[index - 1]);
    }
    return ztSTATUS_OK;
}

// A chip that has the input gives 1 for a helper, and one without runs none that could tell.
ztSTATUS replaceHelperInvocation(ztSHADER* shader) {
    const ztATTRIBUTE* helper = patch::findAttribute(shader, ztBUILTIN_HELPER_INVOCATION);
    if (!helper || !patch::elementsRead(shader, helper)) return ztSTATUS_OK;
    sl::Emitter code(shader);
    _ztSHADER_InsertAtMainStart(code, shader);
    const sl::Target isHelper = code.newTemp(ztSL_BOOL, ztSL_ENABLE_X);
    _ztSHADER_RedirectAttribute(shader, helper, isHelper.number());
    if (chipHas(TZC_HW_HELPER_INVOCATION))
        code.emit(ztSL_SET, isHelper.when(ztSL_COND_EQ), patch::valueOf(helper).as(ztSL_BOOL),
                  sl::constant(true, ztSL_BOOL));
    else
        code.mov(isHelper, sl::constant(false, ztSL_BOOL));
    return code.finish();
}

ztSTATUS prepare(ztSHADER* shader, uint32_t linkFlags) {
    TZC_TRY(ztSHADER_Pack(shader));
    // The code of an earlier link already has what this adds.
    if (shader->type == ztSHADER_TYPE_VERTEX && !(shader->flags & ztSHADER_FLAG_LINKED))
        TZC_TRY(patch::prepareVertexShader(shader, linkFlags & ztLINK_VALIDATED));
    TZC_TRY(joinModifiers(shader));
    _ztRewriteSamplerAssign(shader);
    TZC_TRY(nameComparisons(shader));
    TZC_TRY(loadCounters(shader));
    noteTextureUsage(shader);
    if (shader->type == ztSHADER_TYPE_FRAGMENT) {
        if (isListed(kConstantTexldApps, *ztGetPatchId())) TZC_TRY(foldKnownTexel(shader));
        TZC_TRY(replaceHelperInvocation(shader));
    }
    return shader->type == ztSHADER_TYPE_CL ? ztSHADER_Pack(shader) : patch::gatherMain(shader);
}

}  // namespace

ztSTATUS ztPreLinkShaders(ztSHADER** slots, uint32_t linkFlags) {
    TZC_TRY(ztSHADER_LinkBuiltinLibs(slots));
    for (ztSHADER* shader : Members<ztSHADER>(slots, ztSTAGE_SLOT_COUNT))
        TZC_TRY(prepare(shader, linkFlags));
    return ztSTATUS_OK;
}
