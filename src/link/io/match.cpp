// Decides which outputs of a stage live on, and gives them and their inputs common indices.
//
// That runs anew in each LinkMode, and only the last run gives out indices. Each run first calls
// all outputs unused, and then keeps, in this order,
//   - what an input of the next stage reads from this one: see comesFromProducer();
//   - gl_Layer, if the fragment stage has to hand it on;
//   - what goes to the hardware, whoever reads it: see isForHardware();
//   - what transform feedback captures, and what a control stage reads back itself.
#include <algorithm>

#include "link/io/interface.h"
#include "link/io/pair_checks.h"
#include "nur/code/questions.h"
#include "nur/emitter.h"
#include "nur/refusal.h"
#include "nur/shader/state.h"
#include "nur/symbol/builtin_names.h"
#include "nur/symbol/reg_symbol.h"
#include "profile/sep/record.h"
#include "tzc/nur/create.h"
#include "tzc/nur/setters.h"
#include "tzc/nur/shader.h"
#include "tzc/nur/symbol.h"

using namespace tzc;

namespace {

// Whether the stage reads the point size of a vertex, which is not the one that it writes itself.
bool isSizeOfVertex(const NUR_Symbol* input) {
    return hasAttributeMemory(shaderOf(input)) &&
           (isNamed(input, NUR_NAME_GL_POINT_SIZE) || isNamed(input, NUR_NAME_GL_IN_GL_POINT_SIZE));
}
// A stage that writes one may hand on that of the vertex, whether anybody has written it or not.
// Only points need it.
bool mayHandOn(const NUR_Symbol* input) {
    const NUR_Shader* shader = shaderOf(input);
    const bool givesPoints = shader->kind == NUR_SHADER_GEOMETRY &&
                             shader->layout.geometry.outputPrimitive == NUR_GEOMETRY_POINTS;
    return isSizeOfVertex(input) && !givesPoints && findOutput(shader, NUR_NAME_GL_POINT_SIZE);
}

bool isPositionOfVertex(const NUR_Symbol* input) {
    return hasAttributeMemory(shaderOf(input)) &&
           (isNamed(input, NUR_NAME_GL_POSITION) || isNamed(input, NUR_NAME_GL_IN_GL_POSITION));
}

// The input through which the fragment stage hands on the layer that it was given.
TZC_ERR addLayerInput(NUR_Shader* shader, NUR_Symbol** outInput) {
    NUR_Symbol* input = NUR_Shader_FindSymbolByNameId(shader, NUR_SYM_VARIABLE, NUR_NAME_GL_LAYER);
    const bool hasRegister = input && !(input->flags & NUR_SYMFLAG_NEEDS_EXPANSION);
    *outInput = input =
        NUR_Shader_AddInput(shader, NUR_TYPE_UINT, /*perPatch=*/false, NUR_NAME_GL_LAYER);
    if (!input) return TZC_ERR_OUT_OF_MEMORY;
    input->flags &= ~(NUR_SYMFLAG_UNUSED | NUR_SYMFLAG_NEEDS_EXPANSION);
    input->precision = NUR_PRECISION_HIGH;
    if (hasRegister) return TZC_OK;

    NUR_Symbol* reg;
    TZC_TRY(addRegister(shader, input->typeId, NUR_PRECISION_HIGH, &reg));
    reg->variableId = input->id;
    input->firstVirReg = reg->regNumber;
    input->endVirReg = reg->endVirReg = reg->regNumber + 1;
    return TZC_OK;
}

class Matcher {
  public:
    Matcher(const Interface& interface, LinkMode mode, TZC_MM* mm)
        : io_(interface), mode_(mode), search_(interface, mm), unnamed_(mm), mm_(mm) {}

    TZC_ERR run() {
        TZC_TRY(search_.begin());
        TZC_TRY(findUnnamed());
        for (NUR_Symbol* output : io_.outputs) output->flags |= NUR_SYMFLAG_UNUSED;
        if (assigns()) {
            for (NUR_Symbol* output : io_.outputs) output->ioIndex = -1;
            for (NUR_Symbol* input : io_.inputs) input->ioIndex = -1;
        }
        for (NUR_Symbol* input : io_.inputs) TZC_TRY(matchInput(input));
        if (assigns()) TZC_TRY(handOnLayer());
        keepHardwareIo();
        TZC_TRY(keepUnreadOutputs());
        const uint64_t count = std::max(nextOutput_, nextInput_);
        if (count <= kMaxIoIndices) return TZC_OK;
        return TZC_REFUSE(TZC_ERR_VERTEX_BUFFER_FULL,
                          "%u locations go from the %s stage to the %s stage, of at most %u",
                          static_cast<uint32_t>(count), stageName(io_.producer),
                          stageName(io_.consumer), uint32_t{kMaxIoIndices});
    }

  private:
    bool assigns() const { return mode_ == LinkMode::kAssign; }

    void giveIndex(NUR_Symbol* io, uint64_t& next) {
        if (!assigns()) return;
        io->ioIndex = static_cast<int32_t>(next);
        next += regCountOf(io);
    }
    void keep(NUR_Symbol* output) {
        output->flags &= ~NUR_SYMFLAG_UNUSED;
        giveIndex(output, nextOutput_);
    }
    // Nobody has kept it yet. One that was merged into another is kept as that.
    static bool isSpare(const NUR_Symbol* output) {
        return output->flags & NUR_SYMFLAG_UNUSED && !(output->flags & NUR_SYMFLAG_VECTORIZED_OUT);
    }
    bool comesFromProducer(const NUR_Symbol* input) const {
        return tzc::comesFromProducer(io_, input, mode_);
    }

    // Lists the outputs that no instruction of their own stage names. TZC_SYMUSAGE has just marked
    // these with the flag UNUSED, which run() then sets anew: from there on it says that nobody
    // reads the output.
    TZC_ERR findUnnamed() {
        // Legacy stages are asked when they are linked.
        if (mode_ != LinkMode::kMarkLive || wasLegacy(io_.producer)) return TZC_OK;
        if (io_.producer->kind == NUR_SHADER_TC) return findUnstored();
        for (NUR_Symbol* output : io_.outputs) {
            if (!(output->flags & NUR_SYMFLAG_UNUSED)) continue;
            TZC_TRY(unnamed_.push(output));
            if (isNamed(output, NUR_NAME_GL_POSITION) && io_.consumer->kind == NUR_SHADER_FRAGMENT)
                warnOfUnwritten(output);
        }
        return TZC_OK;
    }
    // The outputs of a control stage lie in memory, whether anything is stored there or not. The
    // next stage may name built-ins that nobody writes, but for the position and the point size.
    TZC_ERR findUnstored() {
        for (NUR_Symbol* output : io_.outputs)
            if (!isBuiltIn(output) || isNamed(output, NUR_NAME_GL_POSITION) ||
                isNamed(output, NUR_NAME_GL_POINT_SIZE))
                TZC_TRY(unnamed_.push(output));
        for (const NUR_Inst* inst : AllInsts(io_.producer)) {
            const NUR_Symbol* written = inst->dest ? underlyingSymbol(inst->dest) : nullptr;
            unnamed_.eraseIf([written](const NUR_Symbol* output) { return output == written; });
        }
        return TZC_OK;
    }
    // It may be meant so, or forgotten.
    static void warnOfUnwritten(const NUR_Symbol* output) {
        TZC_WARN(TZC_ERR_NO_MATCHING_OUTPUT,
                 "the %s stage never writes its output '%s', which the next one needs",
                 stageName(shaderOf(output)), nameOf(output));
    }

    // Where the input alone says how it is interpolated, somebody may have told only the output.
    void warnOfLostQualifier(const NUR_Symbol* output, const NUR_Symbol* input) const {
        const uint32_t isFlat = output->flags & ~input->flags & NUR_SYMFLAG_FLAT,
                       isLinear = output->flags2 & ~input->flags2 & NUR_SYMFLAG2_NOPERSPECTIVE;
        const NUR_Shader* consumer = io_.consumer;
        if (mode_ != LinkMode::kMarkLive || !(isFlat | isLinear) ||
            consumer->kind != NUR_SHADER_FRAGMENT || consumer->clientKind != NUR_CLIENT_VK ||
            !(typeFlagsOf(input->typeId) & NUR_BUILTIN_FLOAT))
            return;
        TZC_WARN(TZC_ERR_INTERFACE_MISMATCH,
                 "'%s' of the %s stage is %s, and '%s' of the fragment stage is not, which decides",
                 nameOf(output), stageName(io_.producer), isFlat ? "flat" : "noperspective",
                 nameOf(input));
    }

    // Of a built-in input that may have no output, though the chip does not supply it.
    void warnOfLackingOutput(const NUR_Symbol* input) const {
        if (mode_ != LinkMode::kMarkLive) return;
        const bool isLikeVarying = isNamed(input, NUR_NAME_GL_TEX_COORD) ||
                                   isNamed(input, NUR_NAME_GL_FOG_FRAG_COORD) ||
                                   isNamed(input, NUR_NAME_GL_COLOR);
        NUR_Symbol* output = findNamed(io_.outputs, input->nameId);
        const bool isLacking = isLikeVarying ? !output || unnamed_.contains(output)
                                             : !wasLegacy(io_.producer) &&
                                                   (isPositionOfVertex(input) ||
                                                    (isSizeOfVertex(input) && !mayHandOn(input)));
        if (!isLacking) return;
        TZC_WARN(TZC_ERR_NO_MATCHING_OUTPUT,
                 "the %s stage reads '%s', which the %s stage never writes",
                 stageName(io_.consumer), nameOf(input), stageName(io_.producer));
    }

    // Two that have one name are joined by it, and by their locations when they are linked apart.
    // Direct3D has registers for locations, which each stage may count itself.
    void warnOfOtherLocation(const NUR_Symbol* output, const NUR_Symbol* input) {
        if (mode_ != LinkMode::kMarkLive || output->location == input->location ||
            output->location == -1 || input->location == -1 || isBuiltIn(input) ||
            wasLegacy(io_.producer) || io_.producer->clientKind == NUR_CLIENT_D3D ||
            std::exchange(hasToldLocation_, true))
            return;
        TZC_WARN(TZC_ERR_INTERFACE_MISMATCH,
                 "'%s' has the location %d in the %s stage, and %d in the %s stage", nameOf(input),
                 output->location, stageName(io_.producer), input->location,
                 stageName(io_.consumer));
    }

    TZC_ERR matchInput(NUR_Symbol* input) {
        const bool isRead = mode_ == LinkMode::kCheck
                                ? (input->flags & NUR_SYMFLAG_STATICALLY_USED) != 0
                                : isLive(input);
        if (!isRead) return TZC_OK;
        if (!comesFromProducer(input)) {
            warnOfLackingOutput(input);
            return TZC_OK;
        }
        NUR_Symbol* output = search_.match(input);
        if (!output) return refuseUnwritten(input, io_.producer);
        if (unnamed_.contains(output) && !mayHandOn(input)) warnOfUnwritten(output);
        // When indices are assigned, the two have been checked before. Since then they may have
        // been packed into shared registers, the input only in part, and differ.
        if (!assigns()) TZC_TRY(checkPair(output, input));
        warnOfLostQualifier(output, input);
        warnOfOtherLocation(output, input);
        keep(output);
        if (assigns()) input->ioIndex = output->ioIndex;
        return TZC_OK;
    }

    TZC_ERR handOnLayer() {
        NUR_Symbol* output = findNamed(io_.outputs, NUR_NAME_GL_LAYER);
        if (io_.consumer->kind != NUR_SHADER_FRAGMENT || !output || !isSpare(output)) return TZC_OK;
        NUR_Symbol* input;
        TZC_TRY(addLayerInput(io_.consumer, &input));
        keep(output);
        input->ioIndex = output->ioIndex;
        return TZC_OK;
    }

    // Built-ins that the hardware takes or supplies. Those of one name share their index. Of the
    // others an output and an input may get the same one, though they have nothing to do with each
    // other: the hardware link finds them by their usage (link/hw/slots.cpp).
    void keepHardwareIo() {
        const auto isForHardware = [&](const NUR_Symbol* output) {
            return isSpare(output) && tzc::isForHardware(io_, output, mode_);
        };
        const auto isFromHardware = [&](const NUR_Symbol* input) {
            return isLive(input) && input->ioIndex == -1 && !comesFromProducer(input) &&
                   !isOnBothSides(input);
        };
        nextInput_ = nextOutput_;  // they go in step as long as each output has its input
        for (NUR_Symbol* output : io_.outputs) {
            for (NUR_Symbol* input : io_.inputs) {
                if (isForHardware(output) && isFromHardware(input) &&
                    NUR_Symbol_IoNamesMatch(io_.consumer, input, io_.producer, output)) {
                    keep(output);
                    giveIndex(input, nextInput_);
                }
            }
        }
        for (NUR_Symbol* output : io_.outputs) {
            if (isForHardware(output)) keep(output);
        }
        for (NUR_Symbol* input : io_.inputs) {
            if (isFromHardware(input)) giveIndex(input, nextInput_);
        }
    }

    // What transform feedback captures, and what a control stage reads back.
    TZC_ERR keepUnreadOutputs() {
        for (uint32_t id : feedbackIdsOf(io_.producer)) {
            NUR_Symbol* output = feedbackVariable(io_.producer, id);
            if (std::ranges::count(io_.outputs, output) && isSpare(output)) keep(output);
        }
        if (io_.producer->kind != NUR_SHADER_TC) return TZC_OK;
        if (mode_ == LinkMode::kMarkLive) TZC_TRY(dropUnreadStores());
        for (NUR_Symbol* output : io_.outputs) {
            if (output->flags & NUR_SYMFLAG_STATICALLY_USED && isSpare(output)) keep(output);
        }
        return TZC_OK;
    }

    // A store to memory outlives all later passes, so those that no invocation reads go here.
    TZC_ERR dropUnreadStores() {
        IoList unread(mm_);
        for (NUR_Symbol* output : io_.outputs) {
            if (isSpare(output)) TZC_TRY(unread.push(output));
        }
        if (unread.empty()) return TZC_OK;
        const auto noteRead = [&](const NUR_Operand* operand) {
            const NUR_Symbol* read = operand ? underlyingSymbol(operand) : nullptr;
            unread.eraseIf([read](const NUR_Symbol* output) { return output == read; });
        };
        for (NUR_Inst* inst : AllInsts(io_.producer)) {
            if (inst->opcode != NUR_OP_ATTR_ST) noteRead(inst->dest);
            for (const NUR_Operand* source : AllSources(inst)) noteRead(source);
        }
        for (NUR_Inst* inst : AllInsts(io_.producer)) {
            if (inst->opcode == NUR_OP_ATTR_ST && unread.contains(underlyingSymbol(inst->dest)))
                TZC_TRY(NUR_Function_DeleteInstruction(functionOf(inst), inst));
        }
        for (NUR_Symbol* output : unread) output->flags &= ~NUR_SYMFLAG_STATICALLY_USED;
        return TZC_OK;
    }

    const Interface& io_;
    const LinkMode mode_;
    bool hasToldLocation_ = false;
    OutputSearch search_;
    IoList unnamed_;  // see findUnnamed()
    TZC_MM* mm_;
    uint64_t nextOutput_ = 0;
    uint64_t nextInput_ = 0;
};

}  // namespace

static TZC_ERR tzcLNK_MatchStageIo(const TZC_LINK_CONTEXT& context, LinkMode mode,
                                   const Interface& interface) {
    return Matcher(interface, mode, context.mm).run();
}

TZC_ERR tzcLNK_LinkStagesIo(const TZC_LINK_CONTEXT& context, Stages stages, LinkMode mode) {
    NUR_Shader *first = stages.front(), *last = stages.back();
    if (mode == LinkMode::kCheck) TZC_TRY(tzcLNK_PrepareFirstStageInputs(context, first));
    if (mode == LinkMode::kAssign)
        TZC_TRY(tzcLNK_AssignInputIndices(context, first, /*byLocation=*/false));

    for (size_t i = 1; i < stages.size(); ++i) {
        NUR_Shader *producer = stages[i - 1], *consumer = stages[i];
        // What was a legacy shader stands at a higher level, and its own link has looked there.
        const bool cameAsNur =
            producer->clientKind == NUR_CLIENT_VK || producer->level == NUR_LEVEL_HIGH_EXPANDED;
        if (mode == LinkMode::kCheck && cameAsNur) {
            TZC_TRY(tzcLNK_CheckIoLocations(context, producer, IoSide::kOutputs));
            TZC_TRY(tzcLNK_CheckIoLocations(context, consumer, IoSide::kInputs));
        }
        TZC_TRY(forEachInterface(context, producer, consumer, [&](const Interface& interface) {
            return tzcLNK_MatchStageIo(context, mode, interface);
        }));
    }

    if (mode == LinkMode::kCheck) return tzcLNK_PrepareLastStageOutputs(context, last);
    if (mode != LinkMode::kAssign) return TZC_OK;
    return tzcLNK_AssignOutputIndices(context, last, last->kind == NUR_SHADER_FRAGMENT);
}

TZC_ERR tzc::listSharedLocations(const TZC_LINK_CONTEXT& context, Stages stages) {
    for (NUR_Shader* shader : stages) {
        for (const IoSide side : {IoSide::kInputs, IoSide::kOutputs}) {
            // The lists are right also where the caller has let something pass.
            const NUR_Symbol* second;
            const TZC_ERR err = listLocations(context, shader, side, &second);
            if (err == TZC_ERR_OUT_OF_MEMORY) return err;
        }
    }
    return TZC_OK;
}
