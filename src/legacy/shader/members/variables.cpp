// Variables, the count of temps, and arrays of arrays, also those of uniforms.
#include "legacy/shader/members/variables.h"

#include "legacy/shader/members/records.h"
#include "legacy/shader/opcodes.h"
#include "legacy/shader/refusal.h"
#include "support/destroyed.h"

using namespace tzc;
using sl::give;

namespace {

// Must run before a new record is made, so that append() has nothing left that can fail. With all
// 10 slots in use it asks for 11 + 9 = 20. The array then moves to a new block, but the records it
// points to stay where they are.
ztSTATUS roomForVariable(ztSHADER* shader) {
    return sl::makeRoom(shader->variables, shader->variableArraySize, shader->variableCount);
}

// Needs a free slot from roomForVariable(). Added and copied variables both end here, so the
// shader's flags for the two builtins cover both.
ztSTATUS append(ztSHADER* shader, ztVARIABLE* variable, int16_t* position) {
    if (sl::isBuiltin(variable, ztBUILTIN_VERTEX_ID)) shader->flags |= ztSHADER_FLAG_VERTEX_ID;
    if (sl::isBuiltin(variable, ztBUILTIN_INSTANCE_ID)) shader->flags |= ztSHADER_FLAG_INSTANCE_ID;
    // The index is the slot that the record gets on the next line. A copied record loses the index
    // of its source here.
    variable->index = shader->variableCount;
    shader->variables[shader->variableCount++] = variable;
    return give(position, static_cast<int16_t>(variable->index));
}

// Needs at least one variable, so call it only after an add has succeeded.
ztVARIABLE* lastVariable(const ztSHADER* shader) {
    return shader->variables[shader->variableCount - 1];
}

// Climbs to the top and keeps the last array met, so a plain struct between two arrays does not
// end the search. For d in a[4].b.c[2].d the result is a. A variable with no array above it is its
// own result.
const ztVARIABLE* outermostArray(const ztSHADER* shader, const ztVARIABLE* variable) {
    const ztVARIABLE* start = variable;
    while ((variable = variablesOf(shader).at(variable->parent)))
        if (variable->arrayLength > 1) start = variable;
    return start;
}

// Visits the tree of `root` in order, from one of its variables on.
template <class Visit>
void walkFrom(const ztSHADER* shader, const ztVARIABLE* root, const ztVARIABLE* from, Visit visit) {
    // Shared by all levels of the recursion and never reset: after `from` come its members, then
    // its later siblings and those of its ancestors, up to `root`. If `from` is not in the tree,
    // nothing is visited.
    bool hasBegun = false;
    // A lambda cannot name itself, so it gets itself as an argument.
    const auto walk = [&](const auto& self, const ztVARIABLE* variable) -> void {
        hasBegun |= variable == from;
        if (hasBegun) visit(variable);
        for (const ztVARIABLE* child : childrenOf(shader, variable)) self(self, child);
    };
    walk(walk, root);
}

// Makes an array of arrays one array of all their elements, if it is none yet.
template <class Record>
void flatten(Record* record) {
    // A [2][3] array gets the length 6. Records with one dimension or none keep the length they
    // have.
    if (record->arrayDimCount > 1) record->arrayLength = sl::elementCountOf(record);
}

}  // namespace

namespace tzc::sl {

uint32_t firstTempOf(const ztSHADER* shader, const ztOUTPUT* output) {
    // Elements of an array lie in a row among the outputs, so going back by arrayIndex leads to
    // element 0. The signed 64 bits keep the subtraction from wrapping.
    const ztOUTPUT* first = outputsOf(shader).at(int64_t{output->index} - output->arrayIndex);
    const bool namesFirstTemp = first && first->tempIndex == output->tempIndex;
    if (output->tempIndex == ztNO_TEMP || !namesFirstTemp) return output->tempIndex;
    // Element 2 of an array at temp 5 whose type has 3 rows begins at 5 + 2 * 3 = 11. A type with
    // no rows counts as one.
    return output->tempIndex + output->arrayIndex * std::max(typeInfoOf(output).rows, 1u);
}

bool liesApart(const ztSHADER* shader, const ztOUTPUT* first) {
    // Registers per element: 12 registers for 4 elements make 3. A length of 0 divides by one.
    const uint32_t rows = registerCountOf(first) / std::max(first->arrayLength, 1u);
    for (uint32_t i = 1; i < first->arrayLength; ++i) {
        const ztOUTPUT* element = outputsOf(shader).at(int64_t{first->index} + i);
        const uint32_t temp = element ? firstTempOf(shader, element) : ztNO_TEMP;
        // Elements without a temp, or without a record, do not count as apart. With the first at 8
        // and 2 rows each, element 3 has to begin at 14.
        if (temp != ztNO_TEMP && temp != first->tempIndex + i * rows) return true;
    }
    return false;
}

// The result is one span, so gaps between members are in it: temps 4 to 5 and temp 9 give first 4
// and end 10. Variables without temps add nothing, and if none has any the range stays empty.
TempRange tempRangeFrom(const ztSHADER* shader, const ztVARIABLE* root, const ztVARIABLE* from) {
    TempRange range;
    walkFrom(shader, root, from, [&](const ztVARIABLE* leaf) { range.include(tempRangeOf(leaf)); });
    return range;
}

TempRange indexingRangeOf(const ztSHADER* shader, const ztVARIABLE* variable) {
    const ztVARIABLE* root = outermostArray(shader, variable);
    return tempRangeFrom(shader, root, root);
}

TempRange indexingRangeAt(const ztSHADER* shader, uint32_t temp) {
    // Variables go before outputs, and the first match in their order decides. The temp may lie in
    // a plain member; the range is still that of the outermost array around it.
    const ztVARIABLE* variable = variablesOf(shader).find([&](const ztVARIABLE* variable) {
        return variable->arrayLength && tempRangeOf(variable).holds(temp);
    });
    if (variable) return indexingRangeOf(shader, variable);
    for (const ztOUTPUT* output : outputsOf(shader)) {
        if (output->arrayIndex) continue;  // the first element stands for the whole array
        const uint32_t count = registerCountOf(output);
        const TempRange range = {output->tempIndex, output->tempIndex + count};
        // An output of a single register has no range, since an index has nowhere to go in it.
        if (count > 1 && output->tempIndex != ztNO_TEMP && range.holds(temp) &&
            !liesApart(shader, output))
            return range;
    }
    return {};
}

void flattenArraysInRegisters(ztSHADER* shader) {
    for (ztUNIFORM* uniform : uniformsOf(shader))
        if (uniform->blockIndex == -1 && uniform->category != ztUNIFORM_BLOCK_MEMBER)
            flatten(uniform);
    // A struct is also taken when it has no temps of its own, as long as it belongs to no block.
    for (ztVARIABLE* variable : variablesOf(shader))
        if (hasTemps(variable) || (isStruct(variable) && variable->ownerBlock == -1))
            flatten(variable);
}

}  // namespace tzc::sl

ztSTATUS ztSHADER_AddVariable(ztSHADER* shader, const char* name, uint32_t type,
                              uint32_t arrayLength, uint32_t temp) {
    TZC_TRY(checkAlive(shader));
    // Added without dimensions and without relatives, as the root of its own tree. The length
    // follows below, once the record exists.
    TZC_TRY(ztSHADER_AddVariableEx(shader, name, type, 0, nullptr, temp, ztVARIABLE_NORMAL,
                                   ztPRECISION_DEFAULT, 0, -1, -1, nullptr));
    ztVARIABLE* variable = lastVariable(shader);
    // The length is stored as given, even 0, and indexingRangeAt() passes over such a variable.
    variable->arrayLength = variable->topLevelArraySize = arrayLength;
    return ztSTATUS_OK;
}

// Whatever can fail comes before linkIntoTree(), so after a refusal no relative points to a
// variable that was not added, and the count is unchanged.
ztSTATUS ztSHADER_AddVariableEx(ztSHADER* shader, const char* name, uint32_t type,
                                int32_t dimensionCount, const int32_t* lengths, uint32_t temp,
                                uint32_t category, uint8_t precision, uint16_t typeNameIndex,
                                int16_t parent, int16_t prevSibling, int16_t* position) {
    TZC_TRY(checkAlive(shader));
    TZC_TRY(sl::checkName(shader, "a variable", name));
    if (!sl::canLink(variablesOf(shader), shader->variableCount, parent, prevSibling))
        return sl::refuseRelatives(name);
    TZC_TRY(roomForVariable(shader));
    ztVARIABLE* variable;
    TZC_TRY(sl::newRecord(ztVARIABLE_MAGIC, name, &variable, sl::builtinId(name)));
    variable->arrayLength = 1;
    TZC_TRY(sl::setDimensions(variable, dimensionCount, lengths));
    variable->category = category;
    // One field serves for two things: the type, or the index of the type's name for variables
    // that have no type id. The test reads the record, so the category is stored first.
    variable->type = sl::hasTypeId(variable) ? type : typeNameIndex;
    variable->precision = precision;
    variable->tempIndex = temp;
    variable->topLevelArraySize = variable->arrayLength;
    // -1 means none in these fields and the ones below, because 0 is a valid position.
    variable->arrayStride = variable->topLevelArrayStride = variable->memoryOffset = -1;
    variable->ownerBlock = variable->matrixStrideInBlock = variable->linkedIndex = -1;
    variable->firstChild = variable->nextSibling = -1;
    variable->parent = parent;
    variable->prevSibling = prevSibling;
    // The count is still the position that append() is about to use. After append() it would be
    // one too high, and the relatives would link to the wrong slot.
    sl::linkIntoTree(variablesOf(shader), variable, static_cast<int16_t>(shader->variableCount));
    return append(shader, variable, position);
}

ztSTATUS ztSHADER_AddVariableEx1(ztSHADER* shader, const char* name, uint32_t temp,
                                 const ztDESCRIPTION* description, int16_t* position) {
    TZC_TRY(checkAlive(shader));
    if (!description) return ztSTATUS_INVALID_ARGUMENT;
    TZC_TRY(ztSHADER_AddVariableEx(shader, name, description->type, description->arrayDimCount,
                                   description->arrayLengths, temp, description->category,
                                   description->precision, description->typeNameIndex,
                                   description->parent, description->prevSibling, position));
    // The flags are added to those the record already has, and any value but zero in the
    // description sets one.
    uint32_t& flags = lastVariable(shader)->flags;
    if (description->isLocal) flags |= ztVARIABLE_FLAG_LOCAL;
    if (description->isOutput) flags |= ztVARIABLE_FLAG_OUTPUT;
    if (description->isPrecise) flags |= ztVARIABLE_FLAG_PRECISE;
    if (description->isPerVertex) flags |= ztVARIABLE_FLAG_PER_VERTEX;
    return ztSTATUS_OK;
}

// Unlike ztSHADER_AddVariableEx(), this does not touch the links of other variables, so none of
// them is made to lead to the copy.
ztSTATUS ztSHADER_CopyVariable(ztSHADER* shader, const ztVARIABLE* variable, int16_t* position) {
    TZC_TRY(checkAlive(shader));
    if (!variable) return ztSTATUS_INVALID_ARGUMENT;
    TZC_TRY(roomForVariable(shader));
    ztVARIABLE* copy;
    TZC_TRY(sl::cloneRecord(variable, &copy));
    return append(shader, copy, position);
}

// Sets the exact number of slots. With 5 variables, a size of 5 drops the spare room and 4 fails,
// since no variable is ever dropped.
ztSTATUS ztSHADER_ReallocateVariables(ztSHADER* shader, uint32_t size) {
    TZC_TRY(checkAlive(shader));
    return sl::resizeArray(shader->variables, shader->variableArraySize, shader->variableCount,
                           size);
}

ztSTATUS ztSHADER_UpdateVariable(ztSHADER* shader, uint32_t position, uint32_t field,
                                 uint32_t value) {
    TZC_TRY(checkAlive(shader));
    ztVARIABLE* variable = variablesOf(shader).at(position);
    if (!variable)
        return TZC_REFUSE(ztSTATUS_INVALID_ARGUMENT, "the %s shader has no variable %u",
                          sl::stageName(shader), position);
    // A field that is neither of these two changes nothing and still gives ztSTATUS_OK.
    if (field == ztVARIABLE_UPDATE_TEMP) variable->tempIndex = value;
    if (field == ztVARIABLE_UPDATE_QUALIFIERS) variable->variableQualifiers = value;
    return ztSTATUS_OK;
}

ztSTATUS ztSHADER_GetVariableCount(const ztSHADER* shader, uint32_t* count) {
    TZC_TRY(checkAlive(shader));
    return give(count, shader->variableCount);
}
// A position out of range gives a null variable and ztSTATUS_OK, so callers have to test the
// pointer.
ztSTATUS ztSHADER_GetVariable(const ztSHADER* shader, uint32_t position, ztVARIABLE** variable) {
    TZC_TRY(checkAlive(shader));
    return give(variable, variablesOf(shader).at(position));
}
ztSTATUS ztSHADER_GetVariableByName(const ztSHADER* shader, const char* name, uint16_t length,
                                    ztVARIABLE** out) {
    TZC_TRY(checkAlive(shader));
    ztVARIABLE* variable = sl::findByName(variablesOf(shader), name, length);
    // When no variable has the name, `out` is left as it was and the status is still ztSTATUS_OK.
    // Callers set it to null beforehand to tell the cases apart.
    return variable ? give(out, variable) : ztSTATUS_OK;
}

ztSTATUS ztSHADER_GetVariableIndexingRange(const ztSHADER* shader, const ztVARIABLE* variable,
                                           uint32_t whole, uint32_t* first, uint32_t* end) {
    TZC_TRY(checkAlive(shader));
    if (!variable) return ztSTATUS_INVALID_ARGUMENT;
    const ztVARIABLE* root = outermostArray(shader, variable);
    // For members at temps 4, 5 and 6 of one array, asking for the second gives 5 to 7, or 4 to 7
    // with `whole`. The end is one past the last temp.
    const sl::TempRange range = sl::tempRangeFrom(shader, root, whole ? root : variable);
    if (first) *first = range.first;
    return give(end, range.end);
}

ztSTATUS ztSHADER_GetVariableTempTypes(const ztSHADER* shader, const ztVARIABLE* variable, uint32_t,
                                       uint32_t base, uint32_t* types) {
    TZC_TRY(checkAlive(shader));
    if (!variable || !types) return ztSTATUS_INVALID_ARGUMENT;
    // Covers the same variables as ztSHADER_GetVariableIndexingRange() without `whole`, so `types`
    // has to reach from `base` to the end of that range.
    walkFrom(shader, outermostArray(shader, variable), variable, [&](const ztVARIABLE* leaf) {
        const sl::TempRange range = sl::tempRangeOf(leaf);
        // Temps below `base` are skipped: with base 4, a variable at temps 3 to 5 fills types[0]
        // and types[1]. Entries for temps that no variable holds keep their old values.
        for (uint32_t temp = std::max(range.first, base); temp < range.end; ++temp)
            types[temp - base] = sl::typeInfoOf(leaf).rowType;
    });
    return ztSTATUS_OK;
}

// The result is one past the highest temp found, not the number in use. It has no status to
// return, so a shader that fails the check gives 0.
uint32_t ztSHADER_GetTempCount(const ztSHADER* shader) {
    if (failed(checkAlive(shader))) return 0;
    uint32_t count = shader->tempRegCount;
    // Four registers from temp 7 raise the count to at least 11. ztNO_TEMP is no position and must
    // not enter the sum.
    const auto include = [&](uint32_t first, uint32_t temps) {
        if (first != ztNO_TEMP) count = std::max(count, first + temps);
    };
    for (const ztVARIABLE* variable : variablesOf(shader))
        if (sl::hasTemps(variable) && !(variable->flags & ztVARIABLE_FLAG_UNUSED))
            include(variable->tempIndex, sl::registerCountOf(variable));
    // The outputs of other stages in older languages count only where code writes them. Whoever
    // needs all of them adds them.
    if (shader->type == ztSHADER_TYPE_VERTEX || ztSHADER_IsTorveCompiler(shader))
        for (const ztOUTPUT* output : outputsOf(shader))
            include(output->tempIndex, sl::registerCountOf(output));
    for (const ztFUNCTION* routine : routinesOf(shader))
        for (const ztFUNCTION_ARGUMENT& argument : argumentsOf(routine)) include(argument.temp, 1);
    // Finds temps that code writes but no record names. Only opcodes whose target counts as a temp
    // are looked at, and the mask leaves just the number of the index.
    for (const ztSL_INSTRUCTION& inst : codeSlotsOf(shader))
        if (sl::opcodeInfo(inst.opcode).targetCountsAsTemp)
            include(inst.target.index & ztSL_NUMBER_MASK, 1);
    return count;
}

// Takes every uniform and variable, including members of blocks, which flattenArraysInRegisters()
// spares.
ztSTATUS ztSHADER_ExpandArraysOfArrays(ztSHADER* shader) {
    TZC_TRY(checkAlive(shader));
    for (ztUNIFORM* uniform : uniformsOf(shader)) flatten(uniform);
    for (ztVARIABLE* variable : variablesOf(shader)) flatten(variable);
    return ztSTATUS_OK;
}
