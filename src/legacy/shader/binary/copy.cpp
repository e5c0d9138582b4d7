// The copy of a legacy shader in memory. Every pointer of the copy leads to something of its own.
// Besides what ztSHADER_Copy is declared to leave out, it lacks what is made anew on demand or by a
// link: the built-in inputs, the data of the constant block and the maps of library links.
#include "legacy/shader/code/builder.h"
#include "legacy/shader/members/records.h"
#include "legacy/shader/refusal.h"
#include "legacy/shader/shader.h"
#include "support/destroyed.h"
#include "tzc/legacy/binary.h"

using namespace tzc;

namespace {

// A new plain field of ztSHADER has to be listed here.
void copySettings(ztSHADER& to, const ztSHADER& from) {
    // The list takes only uint32_t fields, so those of other types are assigned one by one below.
    // Sizes and counts that belong to an array are left out on purpose: they are set where the
    // array is copied, so that they cannot promise elements that are not there yet.
    for (uint32_t ztSHADER::*word : {&ztSHADER::id,
                                     &ztSHADER::shaderId,
                                     &ztSHADER::constVectorUniformCount,
                                     &ztSHADER::ltcUniformNameCount,
                                     &ztSHADER::tempRegCount,
                                     &ztSHADER::sharedTempCount,
                                     &ztSHADER::defaultUBO,
                                     &ztSHADER::constantUboPassBytes,
                                     &ztSHADER::frontEndWord,
                                     &ztSHADER::maxKernelFunctionArgs,
                                     &ztSHADER::kernelWord,
                                     &ztSHADER::uniformMappingLevel,
                                     &ztSHADER::uniformBlockWord,
                                     &ztSHADER::privateMemorySize,
                                     &ztSHADER::localMemorySize,
                                     &ztSHADER::type,
                                     &ztSHADER::flags,
                                     &ztSHADER::optimizationOption,
                                     &ztSHADER::compilerType,
                                     &ztSHADER::compilerVersion,
                                     &ztSHADER::clientApiVersion,
                                     &ztSHADER::tcsInputVerticesPatched,
                                     &ztSHADER::fragOutUsage,
                                     &ztSHADER::positionZFromW,
                                     &ztSHADER::samplerIndex,
                                     &ztSHADER::ltcUniformBegin,
                                     &ztSHADER::dual16Mode,
                                     &ztSHADER::dual16Threshold,
                                     &ztSHADER::hwRegisterCount,
                                     &ztSHADER::scratchRegisterCount,
                                     &ztSHADER::clipDistanceWord,
                                     &ztSHADER::disableEZ,
                                     &ztSHADER::blendModeQualifier,
                                     &ztSHADER::earlyFragTest,
                                     &ztSHADER::usesLastFragData})
        to.*word = from.*word;
    std::ranges::copy(from.locationWords, to.locationWords);
    to.defaultUboIndex = from.defaultUboIndex;
    to.constantUboIndex = from.constantUboIndex;
    to.frontEndHalf = from.frontEndHalf;
    to.notStagesRelatedLinkError = from.notStagesRelatedLinkError;
}

// The target's uniform for one of the source.
ztUNIFORM* twinOf(const ztSHADER& to, const ztUNIFORM* uniform) {
    // Finds the twin by number, so it works only once the target's uniforms have been cloned. No
    // uniform gives none.
    return uniform ? sl::uniformByNumber(&to, uniform->index) : nullptr;
}

// In OpenCL it belongs to the loaded kernel, which is not copied.
void copyLayout(ztSHADER& to, const ztSHADER& from) {
    // Relies on the order of the shader types: all from ztSHADER_TYPE_TCS upward count. For the
    // types that are turned away below, the target keeps the layout that it has after being
    // cleaned up.
    const bool isTessellationOrGeometry = from.type >= ztSHADER_TYPE_TCS;
    if (from.type != ztSHADER_TYPE_COMPUTE && !isTessellationOrGeometry) return;
    to.layout = from.layout;
    to.inputPatchVertices = from.inputPatchVertices;
    to.workGroupSize = from.workGroupSize;
    std::ranges::copy(from.workGroupCutFactors, to.workGroupCutFactors);
    // The assignment of the whole layout has brought along a pointer to the source's uniform. It
    // has to be replaced, or it would dangle once the source is destroyed.
    if (from.type == ztSHADER_TYPE_TCS)
        to.layout.tcs.inputVertices = twinOf(to, from.layout.tcs.inputVertices);
}

// Makes a clone of each record at the same position. Empty slots are passed over and not closed
// up: of a record, a gap and a record, the last stays at position 2, and links that are positions
// remain right.
template <class Record>
ztSTATUS copyMembers(Record**& array, uint32_t& size, uint32_t& count, Record* const* from,
                     uint32_t fromCount) {
    TZC_TRY(sl::resizeArray(array, size, 0, fromCount));
    // Set before the cloning, so that the clones made so far are counted if a later one fails.
    count = fromCount;
    for (uint32_t i = 0; i < count; ++i)
        if (from[i]) TZC_TRY(sl::cloneRecord(from[i], &array[i]));
    return ztSTATUS_OK;
}

// For arrays of plain elements. Pointers among them still lead into the source afterwards, and the
// caller has to redirect them.
template <class Element>
ztSTATUS copyArray(Element*& array, uint32_t& count, const Element* from, uint32_t fromCount) {
    TZC_TRY(sl::duplicate(from, fromCount, &array));
    // The count follows the array that was really made. Without one it is 0, whatever the source
    // says.
    count = array ? fromCount : 0;
    return ztSTATUS_OK;
}

// The members of the default block hang on no chain, so they cannot be collected again.
ztSTATUS linkUniforms(ztSHADER& to, const ztSHADER& from) {
    // A cloned uniform still holds the source's pointer here. The next uniform may lie at a later
    // position, so this has to wait until all of them are cloned.
    for (ztUNIFORM* uniform : uniformsOf(&to))
        uniform->addressChainNext = twinOf(to, uniform->addressChainNext);
    for (uint32_t i = 0; i < from.uniformBlockCount; ++i) {
        const ztUNIFORM_BLOCK* original = from.uniformBlocks[i];
        if (!original) continue;
        ztUNIFORM_BLOCK* block = to.uniformBlocks[i];
        // First the list of pointers is copied as it is, then each entry is exchanged for the
        // target's uniform of the same number. Between the two steps the block names uniforms of
        // the source.
        TZC_TRY(copyArray(block->members, block->memberCount, original->members,
                          original->memberCount));
        for (ztUNIFORM*& member : std::span(block->members, block->memberCount))
            member = twinOf(to, member);
    }
    return ztSTATUS_OK;
}

// The records may be copied in any order, but linkUniforms has to come last, as it needs both the
// uniforms and the uniform blocks of the target.
ztSTATUS copyInterface(ztSHADER& to, const ztSHADER& from) {
    TZC_TRY(copyMembers(to.attributes, to.attributeArraySize, to.attributeCount, from.attributes,
                        from.attributeCount));
    TZC_TRY(copyMembers(to.uniforms, to.uniformArraySize, to.uniformCount, from.uniforms,
                        from.uniformCount));
    TZC_TRY(copyMembers(to.uniformBlocks, to.uniformBlockArraySize, to.uniformBlockCount,
                        from.uniformBlocks, from.uniformBlockCount));
    TZC_TRY(copyMembers(to.outputs, to.outputArraySize, to.outputCount, from.outputs,
                        from.outputCount));
    TZC_TRY(copyMembers(to.variables, to.variableArraySize, to.variableCount, from.variables,
                        from.variableCount));
    TZC_TRY(copyMembers(to.storageBlocks, to.storageBlockArraySize, to.storageBlockCount,
                        from.storageBlocks, from.storageBlockCount));
    TZC_TRY(copyMembers(to.ioBlocks, to.ioBlockArraySize, to.ioBlockCount, from.ioBlocks,
                        from.ioBlockCount));
    TZC_TRY(copyArray(to.inputLocations, to.inputLocationCount, from.inputLocations,
                      from.inputLocationCount));
    TZC_TRY(copyArray(to.outputLocations, to.outputLocationCount, from.outputLocations,
                      from.outputLocationCount));
    // The copies have just as much room as they have elements, so the next addition has to grow
    // them.
    to.inputLocationArraySize = to.inputLocationCount;
    to.outputLocationArraySize = to.outputLocationCount;
    return linkUniforms(to, from);
}

ztSTATUS copyFunctions(ztSHADER& to, const ztSHADER& from) {
    TZC_TRY(sl::resizeArray(to.functions, to.functionArraySize, 0, from.functionCount));
    to.functionCount = from.functionCount;
    to.functionLabelCount = from.functionLabelCount;
    // Functions keep their positions, gaps included. copyLabels counts on that when it looks for a
    // label's function.
    for (uint32_t i = 0; i < from.functionCount; ++i) {
        const ztFUNCTION* original = from.functions[i];
        if (!original) continue;
        TZC_TRY(sl::newRoutine(ztFUNCTION_MAGIC, sl::nameOf(original), &to.functions[i]));
        to.functions[i]->label = original->label;
        TZC_TRY(sl::copyRoutine(&to, to.functions[i], &from, original, 0));
        // The current function is a pointer into the source, so the copy takes the function made
        // from the same one. If none matches, the target's stays as it was.
        if (from.currentFunction == original) to.currentFunction = to.functions[i];
    }
    return ztSTATUS_OK;
}

// Builds the labels anew from their ids, functions and users. The functions have to be copied
// before.
ztSTATUS copyLabels(ztSHADER& to, const ztSHADER& from) {
    for (const ztLABEL* bucket : from.labels) {
        for (const ztLABEL* label : Chain(bucket)) {
            ztFUNCTION** end = from.functions + from.functionCount;
            // The function is carried over by its position: one at position 2 in the source
            // becomes the target's at 2. A label without a function, or with one that is not in
            // the array, ends up at functionCount, where there is none.
            ztFUNCTION** slot =
                label->function ? std::find(from.functions, end, label->function) : end;
            TZC_TRY(sl::defineLabel(&to, label->id, label->defined,
                                    functionsOf(&to).at(slot - from.functions)));
            for (const ztLABEL_USER* user : Chain(label->users))
                TZC_TRY(sl::addLabelUser(&to, label->id, user->index));
        }
    }
    return ztSTATUS_OK;
}

// Inserts new nodes with the same index and data words, so the two shaders share no node.
ztSTATUS copyList(ztSHADER& to, ztINDEX_LIST*& list, const ztINDEX_LIST* from) {
    for (const ztINDEX_LIST* node : Chain(from))
        TZC_TRY(ztSHADER_InsertList(&to, &list, node->index, node->data[0], node->data[1]));
    return ztSTATUS_OK;
}

// Comes after the functions, because the labels refer to them.
ztSTATUS copyCode(ztSHADER& to, const ztSHADER& from) {
    TZC_TRY(copyArray(to.code, to.codeCount, from.code, from.codeCount));
    to.lastInstruction = from.lastInstruction;
    to.instructionState = from.instructionState;
    TZC_TRY(copyLabels(to, from));

    to.ltcUniformCount = from.ltcUniformCount;
    TZC_TRY(copyArray(to.ltcExpressions, to.ltcInstructionCount, from.ltcExpressions,
                      from.ltcInstructionCount));
    // There is one value for each load-time uniform and not one for each expression, hence the
    // other count.
    TZC_TRY(sl::duplicate(from.ltcValues, from.ltcUniformCount, &to.ltcValues));
    TZC_TRY(copyList(to, to.ltcCodeUniformIndex, from.ltcCodeUniformIndex));
    for (size_t i = 0; i < std::size(to.codeIndexLists); ++i)
        TZC_TRY(copyList(to, to.codeIndexLists[i], from.codeIndexLists[i]));
    return ztSTATUS_OK;
}

}  // namespace

// Replaces all that the target held. If a step fails after the cleaning, its status is returned
// and the target is left with part of the copy, while the source is never changed.
ztSTATUS ztSHADER_Copy(ztSHADER* target, const ztSHADER* source) {
    TZC_TRY(checkAlive(target));
    if (!source) return ztSTATUS_INVALID_ARGUMENT;
    // Without this, cleaning up the target would destroy the very content that is to be copied.
    if (target == source) return ztSTATUS_OK;
    TZC_TRY(checkNotDestroyed(source));
    // Has to be asked before the cleaning, after which the target has no code left to lose.
    if (!codeOf(target).empty() && codeOf(source).empty())
        TZC_WARN(ztSTATUS_INVALID_ARGUMENT,
                 "the %s shader loses its code to a copy of one that has none: the target comes "
                 "first",
                 sl::stageName(target));
    sl::cleanUp(target);
    copySettings(*target, *source);
    TZC_TRY(
        ztSHADER_SetConstantMemorySize(target, source->constantMemorySize, source->constantMemory));
    TZC_TRY(ztSHADER_AddTypeNameBuffer(target, source->typeNameBufferSize, source->typeNameBuffer));
    TZC_TRY(copyInterface(*target, *source));
    // Needs the uniforms from copyInterface, since a tessellation control layout may point to one.
    copyLayout(*target, *source);
    TZC_TRY(copyFunctions(*target, *source));
    TZC_TRY(copyCode(*target, *source));
    // A shader without source text is copied completely all the same. The size is set only after
    // the text has been duplicated, so it does not describe a text that could not be made.
    if (!source->source || !source->sourceSize) return ztSTATUS_OK;
    TZC_TRY(sl::duplicateText({source->source, source->sourceSize}, &target->source));
    target->sourceSize = source->sourceSize;
    return ztSTATUS_OK;
}
