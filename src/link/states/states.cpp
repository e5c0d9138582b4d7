// The record of a pipeline's hardware states: its life, and its two buffers. One holds the commands
// that load the states, the other the same values in the form that the driver keeps track of.
#include "driver/compile.h"
#include "link/states/context.h"
#include "link/states/values.h"
#include "support/dumper.h"
#include "support/try.h"

using namespace tzc;

namespace {

// Fills the word that is left over when a command carries an even number of values.
constexpr uint32_t kFiller = 0xDEADBEEF;
// What hints.builtinProgramId holds until something else sets it. Zeroing the hints does not give
// this value, so it is set separately.
constexpr uint32_t kNoBuiltinProgram = 4;

// Members not named here go back to their defaults. The hints are those of the caller's record,
// written in place, so they can be partly filled when programming fails.
void tzcHSP_Initialize(StateContext* context, const TZC_SYSTEM_CONTEXT* system, ztHINTS* hints) {
    *context = {.system = system, .caps = &system->hwConfig->caps, .hints = hints};
}

// Runs after success and failure alike. After success both buffers have been moved into the
// caller's record, and the context's pointers are null.
void tzcHSP_Finalize(StateContext* context) {
    releaseOwned(context->commands, context->commandWords);
    releaseOwned(context->delta, context->deltaWords);
}

// Takes the node by reference so that it can clear it, which lets
// tzcFinalizeHwPipelineShadersStates() be called again without giving memory back twice.
ztSTATUS release(const TZC_SYSTEM_CONTEXT* system, VideoMemoryType type, const char* name,
                 void*& node) {
    // Tested before the context, so that states which hold no video memory can be finalised
    // without one.
    if (!node) return ztSTATUS_OK;
    if (!system || !system->freeVideoMemory)
        return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT, "no %s takes the %s back",
                          system ? "freeVideoMemory" : "systemContext", name);
    (void)system->freeVideoMemory(system->driver, type, name, node);
    // Reached only once the callback has run. After a refusal above, the node is kept for a later
    // attempt.
    node = nullptr;
    return ztSTATUS_OK;
}

// Where the stage belongs in a request.
uint32_t placeOf(const Sep& sep) {
    // The default also takes in compute stages, which is why checkStages() lets those pass before
    // it asks for the place.
    switch (stageOf(sep)) {
        case TZC_SEP_STAGE_VS:
            return TZC_PEP_STAGE_VERTEX;
        case TZC_SEP_STAGE_HS:
            return TZC_PEP_STAGE_TESS_CONTROL;
        case TZC_SEP_STAGE_DS:
            return TZC_PEP_STAGE_TESS_EVALUATION;
        case TZC_SEP_STAGE_GS:
            return TZC_PEP_STAGE_GEOMETRY;
        default:
            return TZC_PEP_STAGE_FRAGMENT;
    }
}

// The code of another chip may run all the same, or do anything.
void warnOfOtherChip(const TZC_HW_LINK_REQUEST& request) {
    const ztHW_CAPS& caps = request.systemContext->hwConfig->caps;
    for (const Sep* sep : request.stages) {
        // Chip and revision must both match. Empty places are skipped, and the first stage that
        // differs ends the loop, so there is at most one warning for a pipeline.
        if (!sep || (sep->chip == caps.chipModel && sep->chipRevision == caps.chipRevision))
            continue;
        return TZC_WARN(ztSTATUS_INVALID_ARGUMENT,
                        "the %s stage was compiled for revision 0x%x of the chip 0x%x, "
                        "and is linked for revision 0x%x of the chip 0x%x",
                        stageName(*sep), sep->chipRevision, sep->chip, caps.chipRevision,
                        caps.chipModel);
    }
}

// A pipeline without the stage that gives places to its fragments may be meant so, or forgotten.
void warnWithoutVertices(const TZC_HW_LINK_REQUEST& request) {
    // The span is cut off at the fragment place, so everything that can come before a fragment
    // stage must have a lower place. std::identity makes none_of() test the pointers themselves
    // for null.
    const std::span stages(request.stages);
    const Sep* fragment = stages[TZC_PEP_STAGE_FRAGMENT];
    const bool isAlone =
        std::ranges::none_of(stages.first(TZC_PEP_STAGE_FRAGMENT), std::identity());
    // A compute profile can stand in the fragment place too and needs no stage before it. The
    // warning is for Vulkan pipelines only.
    if (isAlone && fragment && !isCompute(*fragment) && clientOf(*fragment) == TZC_SEP_CLIENT_VK)
        TZC_WARN(ztSTATUS_INVALID_ARGUMENT,
                 "the pipeline has a fragment stage, and no other before it");
}

// With link flags the states are for programs of one stage each.
void warnOfUnjoined(const TZC_HW_LINK_REQUEST& request) {
    const std::span stages(request.stages);
    const Sep* fragment = stages[TZC_PEP_STAGE_FRAGMENT];
    const bool isAlone =
        std::ranges::none_of(stages.first(TZC_PEP_STAGE_FRAGMENT), std::identity());
    // Unlike in warnWithoutVertices(), a lone fragment stage is fine here. There must be another
    // stage, and the fragment stage must read at least one generic varying, for something to be
    // lost.
    if (isAlone || !fragment || clientOf(*fragment) != TZC_SEP_CLIENT_VK ||
        !hasUsage(fragment->inputMapping.perVertex, TZC_IO_USAGE_GENERIC))
        return;
    TZC_WARN(ztSTATUS_INVALID_ARGUMENT,
             "TZC_COMPILE_SEPARATE_STAGES, or linkFlags that are not 0, keep the stages apart, and "
             "the fragment stage gets none of the varyings that it reads");
}

// Of two stages whose constants have places of their own, but too close together. Of one that has
// the same place as the vertex stage, checkConstantWindow() in memory.cpp warns.
void warnOfOverlap(const ztHW_CAPS& caps, std::span<const StageRecord> records) {
    const uint32_t* bases = caps.stageConstStateBase;
    // A constant register takes four states, and the bases count in states. An empty record has
    // size 0.
    const auto sizeOf = [](const StageRecord& record) {
        return record.sep ? 4 * record.sep->constMapping.hwConstRegCount : 0;
    };
    // With bases 1000 and 1064, a first stage of 16 registers ends at 1064 and just fits, while
    // one of 20 ends at 1080 and reaches into the second. A stage without constants can't be
    // reached into, and equal bases don't count.
    const auto reachesInto = [&](uint32_t one, uint32_t other) {
        return sizeOf(records[other]) && bases[one] < bases[other] &&
               bases[one] + sizeOf(records[one]) > bases[other];
    };
    // Each pair is looked at once, with the later stage first, and then tried both ways round as
    // either can have the lower base. A later stage that has a constBaseState ends the inner loop
    // at once.
    for (uint32_t stage = 1; stage < records.size(); ++stage)
        for (uint32_t other = 0; other < stage && !records[stage].constBaseState; ++other)
            if (reachesInto(stage, other) || reachesInto(other, stage))
                TZC_WARN(ztSTATUS_INVALID_ARGUMENT,
                         "the chip's description has stageConstStateBase[%u] and [%u] "
                         "so close together that the constants of the stages overlap",
                         other, stage);
}

// Nothing but an evaluation stage takes what a control stage makes.
ztSTATUS checkPatches(const TZC_HW_LINK_REQUEST& request) {
    const Sep *control = nullptr, *evaluation = nullptr;
    // Goes by the stage in the profile, not by its place in the request.
    for (const Sep* sep : request.stages) {
        if (sep && stageOf(*sep) == TZC_SEP_STAGE_HS) control = sep;
        if (sep && stageOf(*sep) == TZC_SEP_STAGE_DS) evaluation = sep;
    }
    // An evaluation stage without a control stage passes.
    if (!control) return ztSTATUS_OK;
    if (!evaluation)
        return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT,
                          "the pipeline has a tessellation control stage, and no evaluation stage "
                          "behind it");
    const uint32_t given = hintOf(*control, TZC_HINT_outputCtrlPointCount),
                   taken = hintOf(*evaluation, TZC_HINT_inputCtrlPointCount);
    // A count of 0 in the evaluation stage is taken as no demand, and fits any patch. Otherwise
    // the counts must be equal: 3 given and 4 taken is refused.
    if (!taken || taken == given) return ztSTATUS_OK;
    return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT,
                      "the tessellation control stage gives patches of %u vertices, and the "
                      "evaluation stage was compiled for %u",
                      given, taken);
}

ztSTATUS checkStages(const TZC_HW_LINK_REQUEST& request) {
    for (uint32_t place = 0; place < TZC_HW_STAGE_COUNT; ++place) {
        const Sep* sep = request.stages[place];
        // Empty places are allowed, so a request without any stage passes here.
        if (!sep) continue;
        // Must come first, because the checks below and the warnings in tzcProgramHwShaderStages()
        // read the profile.
        if (!tzcIsValidSEP(sep)) {
            return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT,
                              "a stage of the pipeline has no code: its profile was never filled, "
                              "or is finalised");
        }
        if (isCompute(*sep)) continue;  // tzcLinkHwShaders() refuses what stands beside it
        if (placeOf(*sep) != place) {
            return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT,
                              "the pipeline has the profile of the %s stage in place %u, and its "
                              "place is %u",
                              stageName(*sep), place, placeOf(*sep));
        }
    }
    return ztSTATUS_OK;
}

}  // namespace

// Every command starts at an even word.
void tzcHSP_LoadStates(StateContext& context, uint32_t address, std::span<const uint32_t> values) {
    // The first error sticks: later calls add nothing, so writers of states need not check after
    // each one.
    if (context.err) return;
    // There must be from 1 to kMaxCommandValues values. An empty span would write a count of 0,
    // which stands for kMaxCommandValues, and a longer one would not fit the field.
    const uint32_t count = values.size();
    // One word for the command itself plus the values, rounded up to even: 1 value takes 2 words,
    // and 2 or 3 values take 4.
    const uint32_t commandWords = (count + 2) & ~1u;
    uint32_t* command = appendOwned(context.commands, context.commandWords, commandWords);
    // The three extra words are the address, the count and the end mark. This record is not
    // padded.
    uint32_t* delta = appendOwned(context.delta, context.deltaWords, count + 3);
    // Whatever was appended stays with the context, and tzcHSP_Finalize() releases it.
    if (!command || !delta) return context.fail(TZC_ERR_OUT_OF_MEMORY);

    // The field has ten bits: kMaxCommandValues is written as 0.
    command[0] = kLoadStateCommand | field(count, 16, 10) | field(address, 0, 16);
    // Written before the values on purpose. With 3 values the last of them overwrites the filler,
    // and with 2 it stays, so no test for odd counts is needed.
    command[commandWords - 1] = kFiller;
    std::ranges::copy(values, command + 1);

    delta[0] = address;
    delta[1] = count;
    *std::ranges::copy(values, delta + 2).out = kEndOfDeltaRecord;
}

// Forgets the buffers and memory nodes without releasing them, so a record that owns some must be
// finalised first.
void tzc::emptyStates(TZC_HW_PIPELINE_SHADERS_STATES* states) {
    if (!states) return;
    states->stateBufferSize = states->stateDeltaSize = 0;
    states->stateBuffer = states->stateDelta = nullptr;
    std::memset(&states->hints, 0, sizeof states->hints);
}

ztSTATUS tzcInitializeHwPipelineShadersStates(const TZC_SYSTEM_CONTEXT* systemContext,
                                              TZC_HW_PIPELINE_SHADERS_STATES* states) {
    if (!states) return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT, "there are no states to initialize");
    // Comes before the context is checked, so that a refused record is still empty and can be
    // finalised.
    emptyStates(states);
    TZC_TRY(checkContext(systemContext));
    ztHINTS& hints = states->hints;
    // From here on come the hints for which the zeros of emptyStates() are the wrong start, either
    // because 0 is a real register or slot, or because the stages count on from here.
    hints.vsInstEnd = hints.psInstStart = kUnassigned;
    hints.packedConstRegCount = hints.packedPsConstBase = kUnassigned;
    // countUsage() relies on this start to tell that no stage has been counted yet.
    hints.constRegUsage = hints.samplerUsage = kUnassigned;
    // The top of the chip's samplers, from which tzcHSP_AccountSamplers() counts down.
    hints.gpipeSamplerBase = systemContext->hwConfig->caps.samplerCount;
    hints.builtinProgramId = kNoBuiltinProgram;
    hints.psSpecialInputCode = kUnassigned;
    std::ranges::fill(hints.psOutputRegs, kUnassigned);
    for (auto& slots : hints.stageCodeSlots) std::ranges::fill(slots, kUnassigned);
    return ztSTATUS_OK;
}

ztSTATUS tzcFinalizeHwPipelineShadersStates(const TZC_SYSTEM_CONTEXT* systemContext,
                                            TZC_HW_PIPELINE_SHADERS_STATES* states) {
    if (!states) return ztSTATUS_OK;
    // Both buffers go before the video memory, as they need no systemContext.
    releaseOwned(states->stateBuffer);
    releaseOwned(states->stateDelta);
    ztHINTS& hints = states->hints;
    // The first refusal ends the loop and leaves the remaining nodes in place. Another call with a
    // usable context goes on from there, since nodes already given back are null.
    for (uint32_t slot = 0; slot < ztHINTS_MEMORY_SLOT_COUNT; ++slot) {
        TZC_TRY(release(systemContext, kCodeMemory, "instruction memory", hints.instMemNode[slot]));
        TZC_TRY(release(systemContext, kDataMemory, kTempSpillName, hints.tempSpillNode[slot]));
        TZC_TRY(release(systemContext, kDataMemory, kConstSpillName, hints.immSpillNode[slot]));
    }
    return release(systemContext, kDataMemory, "share variable memory", hints.sharedMemNode);
}

ztSTATUS tzcProgramHwShaderStages(const TZC_HW_LINK_REQUEST* request,
                                  TZC_HW_PIPELINE_SHADERS_STATES* states, uint32_t linkFlags) {
    // Takes null, so it can stand before the checks. A refused request thus still leaves an empty
    // record.
    emptyStates(states);
    if (!request || !states)
        return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT, "there is no %s",
                          request ? "record for the states" : "request");
    // The order matters: the warnings read the chip's description, which checkContext() has to
    // approve, and the profiles, which checkStages() has to approve.
    TZC_TRY(checkContext(request->systemContext));
    TZC_TRY(checkStages(*request));
    warnOfOtherChip(*request);
    if (!linkFlags) {
        TZC_TRY(checkPatches(*request));
        warnWithoutVertices(*request);
    } else {
        warnOfUnjoined(*request);
    }
    StageRecord records[TZC_HW_STAGE_COUNT];
    // A copy, so that fitting the fragment stage to its neighbours leaves the caller's request as
    // it was.
    TZC_HW_LINK_REQUEST fitted = *request;
    FittedFragment fragment;
    // With link flags the stages are separate programs, and have no neighbour to be fitted to.
    if (!linkFlags) TZC_TRY(tzcERR_ErrToStatus(fragment.fit(&fitted)));
    TZC_TRY(tzcLinkHwShaders(&fitted, records, linkFlags));
    // Needs the records that linking has just filled.
    if (!linkFlags) warnOfOverlap(request->systemContext->hwConfig->caps, records);
    // Has to come before the stages are programmed, since they add to these starting values.
    TZC_TRY(tzcInitializeHwPipelineShadersStates(request->systemContext, states));

    StateContext context;
    tzcHSP_Initialize(&context, request->systemContext, &states->hints);
    for (const StageRecord& record : records) {
        // A place without a stage has no sep. After an error the remaining stages are skipped.
        if (record.sep && !context.err) tzcHSP_ProgramStage(record, context);
    }
    // Ownership passes to the caller's record only if all went well; otherwise its buffers stay
    // null and their sizes 0. The context counts words and the record bytes, so 6 words become 24.
    if (!context.err) {
        states->stateBufferSize = context.commandWords * sizeof(uint32_t);
        states->stateBuffer = std::exchange(context.commands, nullptr);
        states->stateDeltaSize = context.deltaWords * sizeof(uint32_t);
        states->stateDelta = std::exchange(context.delta, nullptr);
        states->patchOffsets = context.patchOffsets;
    }
    tzcHSP_Finalize(&context);
    return tzcERR_ErrToStatus(context.err);
}
