// On some chips the atomics of a work group disturb each other when their addresses differ. These
// become calls of library functions, which let the invocations take turns.
#include <bit>
#include <cstring>

#include "analysis/def_use/def_use.h"
#include "config/patch_ids.h"
#include "hep.h"
#include "hwpass/passes.h"
#include "hwpass/variables.h"
#include "hwpass/walks.h"
#include "nur/emitter.h"
#include "nur/symbol/builtin_names.h"
#include "nur/symbol/names.h"
#include "support/map.h"
#include "support/vector.h"
#include "tzc/nur/api.h"

using namespace tzc;

namespace {

// By a list of applications, whose id the driver gives, or by the environment: a variable that has
// its name from work groups asks for this too.
bool isAskedFor(const TZC_COMPILE_PARAM* request) {
    char* value = nullptr;
    (void)ztoOS_GetEnv(nullptr, "KEX_ENABLE_OPENCV_WORKGROUPSIZE", &value);
    return isListed(kForceAtomicPatchApps, request->patchId) || (value && !std::strcmp(value, "1"));
}

// The library has these two operations, on integers.
bool hasLibraryFunction(const NUR_Inst* inst) {
    return (inst->opcode == NUR_OP_ATOMADD || inst->opcode == NUR_OP_ATOMCMPXCHG) &&
           (inst->dest->typeId == NUR_TYPE_INT || inst->dest->typeId == NUR_TYPE_UINT);
}

// Front ends name the place of an atomic in three ways: by an address and an offset in front of the
// value, by the result of a LOAD from there right before it, or by an address alone.
struct Place {
    NUR_Inst* inst;  // whose first sources say it
    bool hasOffset;
};

Place placeOf(NUR_Inst* atomic) {
    if (atomic->src[2]->kind != NUR_OPND_UNDEF) return {atomic, true};
    NUR_Inst* load = atomic->prev;
    const bool followsLoad = load && load->opcode == NUR_OP_LOAD && symbolIn(load->dest) &&
                             load->dest->symbol == symbolIn(atomic->src[0]);
    return followsLoad ? Place{load, true} : Place{atomic, false};
}

// Whether the jump leads from behind the instruction to in front of it. Ids go up with the code.
bool closesLoopAround(const NUR_Inst* jump, const NUR_Inst* inst) {
    const NUR_Label* target = jumpTarget(jump);
    return target && jump->id >= inst->id && target->definition->id <= inst->id;
}

// Whether a loop around the writer may have ended when the reader runs. For a reader in another
// function any loop may.
bool isBehindLoopOf(const NUR_Inst* writer, const NUR_Inst* reader) {
    bool isInLoop = false;
    const NUR_Inst* inst = writer;
    for (; inst && inst != reader; inst = inst->next) isInLoop |= closesLoopAround(inst, writer);
    return isInLoop && (inst == reader || functionOf(reader) != functionOf(writer));
}

// Whether the instruction lies in one loop alone, and no jump in front of it leads anywhere but out
// of that. So each round runs it once, whichever way an invocation goes.
bool isRunEachRound(const NUR_Inst* inst) {
    const NUR_Inst *head = nullptr, *end = nullptr;
    for (const NUR_Inst* jump : instsOf(functionOf(inst))) {
        if (!closesLoopAround(jump, inst)) continue;
        const NUR_Inst* target = jumpTarget(jump)->definition;
        if (head && head != target) return false;
        head = target;
        end = jump;
    }
    for (const NUR_Inst* before = head; before && before != inst; before = before->next) {
        const NUR_Label* target = jumpTarget(before);
        if (target && target->definition->id <= end->id) return false;
    }
    return head;
}

// Looks whether all invocations of a work group read the same value through an operand: then it is
// computed from uniforms, constants and gl_WorkGroupID alone. Needs the def-use chains.
//
// Where several definitions meet in one source, an invocation may have come by its own way, and
// have another value. Only what feeds itself in each round of a loop is the same for all:
//
//     loop { i = i + 1; atomic a[i] }               yes: two definitions meet in i + 1 alone
//     loop { if (x) { i = i + 1; atomic a[i] } }    no, by isRunEachRound(): each counts by itself
//     loop { atomic a[i]; i = i + 1 }               no: they meet in the atomic, which feeds no i
//     if (x) i = 1; atomic a[i]                     no: the same
//     loop { i = i + 1 } atomic a[i]                no, by isBehindLoopOf(): each may leave the
//                                                   loop in a round of its own
class GroupUniformSearch {
  public:
    GroupUniformSearch(TZC_DU_INFO* du, TZC_MM* mm) : du_(du), seen_(mm), work_(mm) {}

    // The search meets each definition once, and so ends.
    TZC_ERR run(NUR_Inst* inst, NUR_Operand* operand, bool* outIsUniform) {
        TZC_TRY(examine(inst, operand));
        while (isUniform_ && !work_.empty()) {
            NUR_Inst* writer = work_.pop();
            for (const NUR_Operand* source : AllSources(writer)) TZC_TRY(examine(writer, source));
        }
        *outIsUniform = isUniform_;
        return TZC_OK;
    }

  private:
    TZC_ERR examine(const NUR_Inst* reader, const NUR_Operand* source) {
        if (source->kind == NUR_OPND_IMMEDIATE || source->kind == NUR_OPND_CONST) return TZC_OK;
        if (!symbolIn(source) || hasRunTimeIndex(source)) isUniform_ = false;
        uint32_t channels = 0;
        bool doDefsMeet = false, feedsItself = false;
        for (uint32_t index : defsReaching(du_, reader, source)) {
            NUR_Inst* writer = defAt(du_, index)->inst;
            const uint32_t channel = 1u << defAt(du_, index)->channel;
            doDefsMeet |= channels & channel;
            channels |= channel;
            feedsItself |= writer == reader;
            TZC_TRY(followWriter(reader, source, writer));
        }
        if (doDefsMeet) isUniform_ &= feedsItself && isRunEachRound(reader);
        return TZC_OK;
    }

    TZC_ERR followWriter(const NUR_Inst* reader, const NUR_Operand* source, NUR_Inst* writer) {
        if (!isRealInst(writer)) {
            const NUR_Symbol* input = variableIn(source);
            isUniform_ &= input && input->nameId == NUR_NAME_GL_WORK_GROUP_ID;
        } else if (readsMemory(writer->opcode) || isBehindLoopOf(writer, reader)) {
            isUniform_ = false;
        } else if (!seen_.contains(writer)) {
            TZC_TRY(seen_.set(writer));
            return work_.push(writer);
        }
        return TZC_OK;
    }

    TZC_DU_INFO* du_;
    Set<NUR_Inst*> seen_;
    Vector<NUR_Inst*> work_;
    bool isUniform_ = true;
};

TZC_ERR _tzcHWP_IsWorkGroupUniformOperand(NUR_Inst* inst, NUR_Operand* operand, TZC_DU_INFO* du,
                                          TZC_MM* mm, bool* outIsUniform) {
    return GroupUniformSearch(du, mm).run(inst, operand, outIsUniform);
}

// Whether all invocations of a work group use the same address.
TZC_ERR isSameForGroup(TZC_PASS_WORKER* worker, const Place& place, bool* outIsSame) {
    *outIsSame = true;
    for (uint32_t index = 0; *outIsSame && index <= uint32_t{place.hasOffset}; ++index) {
        TZC_TRY(_tzcHWP_IsWorkGroupUniformOperand(place.inst, place.inst->src[index],
                                                  worker->duInfo, worker->mm, outIsSame));
    }
    return TZC_OK;
}

// Such as _atomadd_int_uint_int_core4: the types of result, address and value, and the number of
// cores. A compare and exchange has a pair of values, the expected and the new one.
TZC_ERR addFunctionName(const TZC_PASS_WORKER* worker, const NUR_Inst* atomic, uint32_t* outId) {
    const bool isUnsigned = atomic->dest->typeId == NUR_TYPE_UINT;
    const char* scalar = isUnsigned ? "uint" : "int";
    const char* pair = worker->compileParam->clientApi == NUR_CLIENT_CL
                           ? (isUnsigned ? "uint2" : "int2")
                           : (isUnsigned ? "uvec2" : "ivec2");
    const bool adds = atomic->opcode == NUR_OP_ATOMADD;
    return addFormattedString(shaderOf(worker), outId, "%s_%s_uint_%s_core%u",
                              adds ? "_atomadd" : "_atomcmpxchg", scalar, adds ? scalar : pair,
                              hwConfigOf(worker)->caps.threadBudget);
}

TZC_ERR turnIntoCall(TZC_PASS_WORKER* worker, NUR_Inst* atomic) {
    const Place place = placeOf(atomic);
    Value address = place.inst->src[0];
    // The value stands behind the offset, if the atomic itself has one.
    const Value value = atomic->src[place.inst == atomic && place.hasOffset ? 2 : 1];
    Emitter code = Emitter::before(place.inst);
    if (place.hasOffset)
        address = code.add(NUR_TYPE_UINT, address.x(), Value(place.inst->src[1]).x());
    TZC_TRY(code.finish());

    uint32_t nameId;
    NUR_Parameters* arguments;
    TZC_TRY(addFunctionName(worker, atomic, &nameId));
    TZC_TRY(NUR_Function_NewParameters(functionOf(atomic), 2, &arguments));
    address.storeIn(arguments->args[0]);
    value.storeIn(arguments->args[1]);
    // An EXTCALL has the name of the function and a list of arguments. The linker finds it later.
    atomic->opcode = NUR_OP_EXTCALL;
    NUR_Inst_SetSrcNum(atomic, 2);
    for (NUR_Operand* source : sourcesOf(atomic)) Value().storeIn(source);
    NUR_Operand_SetName(atomic->src[0], nameId);
    NUR_Operand_SetParameters(atomic->src[1], arguments);
    return TZC_OK;
}

}  // namespace

void TZC_ATOMPATCH_GetPassProp(TZC_PASS_PROPERTY* property, void*) {
    property->flags |= TZC_PASS_NEEDS_DU_CHAINS;
    property->memoryKind = TZC_PASS_MEMORY_PRIVATE;
    property->levelMask |= TZC_PASS_LEVEL_MIDDLE;
    property->optionKind = TZC_OPTION_ATOMPATCH;
}

uint32_t TZC_ATOMPATCH_NeedRun(TZC_PASS_WORKER* worker) {
    const TZC_HW_CONFIG* hw = hwConfigOf(worker);
    const uint32_t cores = hw->caps.threadBudget;
    // The library has functions for chips whose atomics give a result, with these numbers of cores.
    return tzcHW_HasFeature(hw, TZC_HW_MEMORY_DEST) &&
           !tzcHW_HasFeature(hw, TZC_HW_NO_ATOMICS_PATCH) && std::has_single_bit(cores) &&
           cores <= 8 && isAskedFor(worker->compileParam) &&
           anyInst(shaderOf(worker), hasLibraryFunction);
}

TZC_ERR TZC_ATOMPATCH_Perform(TZC_PASS_WORKER* worker) {
    NUR_Shader_RenumberInstIds(shaderOf(worker));
    // All are judged first: the address of one may come from another.
    Vector<NUR_Inst*> atomics(worker->mm);
    for (NUR_Inst* inst : AllInsts(shaderOf(worker))) {
        bool isHarmless = true;
        if (hasLibraryFunction(inst)) TZC_TRY(isSameForGroup(worker, placeOf(inst), &isHarmless));
        if (!isHarmless) TZC_TRY(atomics.push(inst));
    }
    if (!atomics.empty()) report(worker, TZC_PASS_SPOILS_CALL_GRAPH);
    for (NUR_Inst* atomic : atomics) TZC_TRY(turnIntoCall(worker, atomic));
    dumpIfAsked(shaderOf(worker), "After Generating Atom EXTCALL");
    return TZC_OK;
}
