/*
 * Looks for arrays that an object declares longer than the shader does, and moves each to a fresh
 * run of temps that is long enough. A variable keeps its record and gets a new length. An output
 * also gets new slots at the end of the output table, so the instructions that read it by number
 * are rewritten too. Both kinds go through moveTemps(), which keeps records and code in step.
 */
#include "legacy/shader/merge/array_lengths.h"

#include <utility>

#include "legacy/shader/code/builder.h"
#include "legacy/shader/members/records.h"
#include "legacy/shader/members/variables.h"
#include "legacy/shader/merge/interface.h"
#include "legacy/shader/shader.h"
#include "legacy/shader/temps.h"

namespace tzc::sl {

namespace {

// Moves some temps in a row, with the code and the records that name them.
ztSTATUS moveTemps(ztSHADER* shader, uint32_t first, uint32_t count, uint32_t to) {
    // The subtraction is unsigned, so one comparison tests both ends: with first 6 and count 2, t7
    // becomes to + 1, while t5 wraps to a huge number and stays.
    const auto moved = [&](uint32_t temp) {
        return temp - first < count ? temp - first + to : temp;
    };
    for (ztOUTPUT* output : outputsOf(shader)) output->tempIndex = moved(output->tempIndex);
    for (ztVARIABLE* variable : variablesOf(shader))
        if (hasTemps(variable)) variable->tempIndex = moved(variable->tempIndex);
    for (ztSL_INSTRUCTION& inst : codeOf(shader))
        TZC_TRY(renumberTemps(inst, [&](const TempUse& use) { return moved(use.temp); }));
    return ztSTATUS_OK;
}

// The elements of an output have their records in a row, and their temps. So a longer array begins
// anew behind all others.
ztSTATUS lengthenOutput(ztSHADER* shader, uint32_t start, uint32_t length) {
    const ztOUTPUT* array = shader->outputs[start];
    const uint32_t oldLength = array->arrayLength, rows = std::max(typeInfoOf(array).rows, 1u);
    const uint32_t temps = newTemps(shader, length * rows);
    // All elements may name the temp of the first, from which firstTempOf() counts on. So that one
    // moves last.
    for (uint32_t element = oldLength; element-- > 0;)
        TZC_TRY(moveTemps(shader, firstTempOf(shader, shader->outputs[start + element]), rows,
                          temps + element * rows));
    TZC_TRY(makeRoom(shader->outputs, shader->outputArraySize, shader->outputCount, length));
    const uint32_t newStart = shader->outputCount;
    // Read before the loop below, which overwrites the location of this same record.
    const int32_t location = isNumbered(shader, array) ? newStart : array->location;
    TZC_TRY(ztSHADER_AddOutputLocations(shader, location, length));
    for (uint32_t element = 0; element < length; ++element) {
        ztOUTPUT* output;
        // The old slots become null and are not closed up, so the numbers of all other outputs
        // stay valid. Element 0 is in its new slot before any clone is made from it.
        if (element < oldLength)
            output = std::exchange(shader->outputs[start + element], nullptr);
        else
            TZC_TRY(cloneRecord(shader->outputs[newStart], &output));
        output->index = newStart + element;
        output->arrayIndex = element;
        output->arrayLength = length;
        output->tempIndex = temps + element * rows;
        if (location != -1) output->location = location + element;
        shader->outputs[shader->outputCount++] = output;
    }
    for (ztSL_INSTRUCTION& inst : codeOf(shader)) {
        for (const uint32_t which : {0, 1}) {
            Source source = sourceOf(inst, which);
            // With start 1, oldLength 2 and newStart 5, output 2 becomes output 6. A number below
            // start wraps and fails the range test.
            const uint32_t element = source.number() - start;
            if (source.kind != ztSL_KIND_OUTPUT || element >= oldLength) continue;
            source.setNumber(newStart + element);
            setSource(inst, which, source);
        }
    }
    return ztSTATUS_OK;
}

}  // namespace

ztSTATUS lengthenArrays(ztSHADER* shader, const ztSHADER* object) {
    for (ztVARIABLE* own : variablesOf(shader)) {
        const ztVARIABLE* twin = variablesOf(object).find([&](const ztVARIABLE* other) {
            return isGlobal(own) && isGlobal(other) && haveOneName(own, other) &&
                   isLonger(other, own);
        });
        if (!twin) continue;
        // Taken before the length changes, because only the old registers have uses to move.
        const uint32_t oldCount = registerCountOf(own);
        own->arrayLength = own->arrayLengths[0] = twin->arrayLength;
        const uint32_t temps = newTemps(shader, registerCountOf(own));
        TZC_TRY(moveTemps(shader, own->tempIndex, oldCount, temps));
    }
    // The count is fixed up front, as lengthenOutput() appends records that already have their new
    // length. Slots that it has emptied are null here.
    for (uint32_t i = 0, count = shader->outputCount; i < count; ++i) {
        const ztOUTPUT* own = shader->outputs[i];
        const ztOUTPUT* twin = !own ? nullptr : outputsOf(object).find([&](const ztOUTPUT* other) {
            return haveOneName(own, other) && isLonger(other, own);
        });
        if (twin) TZC_TRY(lengthenOutput(shader, i, twin->arrayLength));
    }
    return ztSTATUS_OK;
}

}  // namespace tzc::sl
