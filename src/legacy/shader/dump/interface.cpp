// The declarations of a legacy shader as text, a line for each.
#include "legacy/shader/dump/dump.h"
#include "legacy/shader/members/variables.h"

namespace tzc::sl {

namespace {

// Lists what a shader declares: a heading with the client and the id, then attributes, variables,
// uniform blocks, storage blocks, uniforms and outputs. dumpInterface walks each table and hands
// every record to the function for its type. All of them fill the same DumpLine, so each must
// either write its line to the end or leave it untouched; text left behind would run into the next
// record. The small word functions turn modes and flags into text.
constexpr const char* kClients[] = {
    "", "D3D:", "ES11:", "ES20:", "ES30:", "ES31:", "ES32:", "GL:", "VG:", "CL:", "VK:"};
// The position is the number that imageFormatOf gives, so new names have to keep that order.
// nameIn shows "?" past the end.
constexpr const char* kImageFormats[] = {"default",     "rgba32f",  "rgba16f", "r32f",   "rgba8",
                                         "rgba8_snorm", "rgba32i",  "rgba16i", "rgba8i", "r32i",
                                         "rgba32ui",    "rgba16ui", "rgba8ui", "r32ui"};

// Has its own text for a number out of range, "Invalid", where nameIn would give "?".
const char* precisionWord(uint32_t precision) {
    static constexpr const char* kWords[] = {"defaultp", "lowp", "mediump", "highp", "anyp"};
    return precision < std::size(kWords) ? kWords[precision] : "Invalid";
}

// Calls can be nested through the last argument to pick the first of several words that holds.
// Most words bring their own space, so that an absent one leaves no gap.
const char* wordIf(uint32_t holds, const char* word, const char* otherwise = "") {
    return holds ? word : otherwise;
}

// Smooth is what remains: every mode other than the two tested gives it.
const char* interpolationWord(uint32_t mode) {
    return wordIf(mode == ztINTERPOLATE_FLAT, "flat ",
                  wordIf(mode == ztINTERPOLATE_NO_PERSPECTIVE, "noperspective ", "smooth "));
}

// An ordinary uniform has no word here and gives an empty string. "Invalid" appears only if the
// category has no case and there is no type id either.
const char* categoryWord(const ztUNIFORM* uniform) {
    switch (uniform->category) {
        case ztUNIFORM_STRUCT:
        case ztUNIFORM_TOP_LEVEL_STRUCT:
            return "struct";
        case ztUNIFORM_BLOCK_CATEGORY:
            return "block";
        case ztUNIFORM_BLOCK_MEMBER:
            return "block_member";
        case ztUNIFORM_BLOCK_ADDRESS:
            return "block_addr";
        default:
            return wordIf(!hasTypeId(uniform), "Invalid");
    }
}

// Also writes the line, so it has to be the last call for a record.
void endWithFlags(DumpLine& line, uint32_t isStaticallyUsed) {
    line.add(" flags:%s;\n", wordIf(isStaticallyUsed, " Statically_Used")).write();
}

// Of two flags in one pair only the first is shown: centroid hides sample, and patch hides
// PerVertexArray.
void dumpAttribute(DumpLine& line, const ztSHADER*, const ztATTRIBUTE* attribute, uint32_t index) {
    const uint32_t flags = attribute->flags;
    line.add("  attribute(%d) := %s%s%s %s %s ", index,
             wordIf(flags & ztATTRIBUTE_FLAG_CENTROID, "centroid ",
                    wordIf(flags & ztATTRIBUTE_FLAG_SAMPLE, "sample ")),
             wordIf(flags & ztATTRIBUTE_FLAG_PER_PATCH, "patch ",
                    wordIf(flags & ztATTRIBUTE_FLAG_PER_VERTEX_ARRAY, "PerVertexArray ")),
             interpolationWord(attribute->shaderMode), precisionWord(attribute->precision),
             typeInfoOf(attribute).name);
    line.addName(attribute);
    if (attribute->isArray) line.add("[%d]", attribute->arrayLength);
    line.add(" (location = %d) (field index = %d)", attribute->location, attribute->fieldIndex);
    endWithFlags(line, flags & ztATTRIBUTE_FLAG_STATICALLY_USED);
}

// The range is inclusive: first 4 with count 3 gives "temp(4 - 6)". A single temp is shown without
// a range.
void addTemps(DumpLine& line, uint32_t first, uint32_t count) {
    if (count > 1)
        line.add(" ==> temp(%d - %d)", first, first + count - 1);
    else
        line.add(" ==> temp(%d)", first);
}

// Climbs through the parents and stops at the first array, or when no parent is found. The
// variable's own dimensions do not count; without an array around it, the variable itself is the
// result.
const ztVARIABLE* nearestArray(const ztSHADER* shader, const ztVARIABLE* variable) {
    for (const ztVARIABLE* outer = variable; (outer = variablesOf(shader).at(outer->parent));)
        if (outer->arrayDimCount > 0) return outer;
    return variable;
}

void dumpVariable(DumpLine& line, const ztSHADER* shader, const ztVARIABLE* variable, uint32_t) {
    // An argument that lies on the temps of an output is shown as that output.
    const bool isArgument = hasTemps(variable) && variable->category != ztVARIABLE_NORMAL;
    // Nothing has been added to the line yet, so leaving here is harmless to the next record. A
    // variable without a type id has no type name to show.
    if (!hasTypeId(variable) || (isArgument && variable->flags & ztVARIABLE_FLAG_OUTPUT)) return;
    line.add("  %s %s ", precisionWord(variable->precision), typeInfoOf(variable).name);
    line.addName(variable);
    for (const int32_t length : std::span(variable->arrayLengths, variable->arrayDimCount)) {
        // A length of -1 is an array without a stated size.
        if (length == -1)
            line.add("[]");
        else
            line.add("[%d]", length);
    }
    // A variable lies either in temps or in memory, and the line shows whichever applies.
    if (hasTemps(variable)) {
        // Up to the end of the nearest array around it.
        const TempRange range = tempRangeFrom(shader, nearestArray(shader, variable), variable);
        addTemps(line, range.first, range.size());
    } else {
        line.add(" :offset %d", variable->memoryOffset);
    }
    line.add(";\n").write();
}

// Both kinds of block share this text, and the magic number in the record picks the heading. Each
// kind is numbered from 0 in its own table, so the same index can appear under both headings.
template <class Block>
void dumpBlock(DumpLine& line, const ztSHADER*, const Block* block, uint32_t index) {
    line.add(
        block->magic == ztUNIFORM_BLOCK_MAGIC ? "  uniformblock(%d) := " : "  storageblock(%d) := ",
        index);
    line.addName(block).add(" :binding %d", block->bindingPoint);
    endWithFlags(line, block->blockFlags & ztBLOCK_FLAG_STATICALLY_USED);
}

// The category, the block and the type decide which parts appear; location, binding and parent are
// always printed, even where they are -1.
void dumpUniform(DumpLine& line, const ztSHADER* shader, const ztUNIFORM* uniform, uint32_t index) {
    const ztSHADER_TYPE_INFO& type = typeInfoOf(uniform);
    line.add("  uniform(%d) := ", index);
    // Members and blocks are left out even if their type is an image: only a normal uniform shows
    // a format.
    if (uniform->category == ztUNIFORM_NORMAL && type.category == ztCATEGORY_IMAGE)
        line.add("%s ", nameIn(kImageFormats, sl::imageFormatOf(uniform)));
    line.add("%s %s %s %s", categoryWord(uniform), precisionWord(uniform->precision), type.name,
             wordIf(uniform->flags & ztUNIFORM_FLAG_POINTER, "*"));
    line.addName(uniform);
    for (const int32_t length : std::span(uniform->arrayLengths, uniform->arrayDimCount))
        line.add("[%d]", length);
    // In these three fields -1 means that there is no value, while 0 is a real one and must be
    // printed.
    if (uniform->blockIndex != -1) line.add(" :blockindex %d", uniform->blockIndex);
    if (uniform->offset != -1) line.add(" :offset %d", uniform->offset);
    if (uniform->physical != -1)
        line.add(" :physical %d :swizzle %d", uniform->physical, uniform->swizzle);
    // An atomic counter shows the binding of the uniform that counterBuffer points to, not only
    // its own. If there is no such uniform, the text is "#undef(-1)".
    if (type.category == ztCATEGORY_ATOMIC) {
        const ztUNIFORM* buffer = uniformsOf(shader).at(uniform->counterBuffer);
        line.add(" :binding %s(%d)", buffer ? buffer->name : "#undef",
                 buffer ? buffer->bindingPoint : -1);
    }
    line.add(" :location %d :binding %d :parent %d", uniform->location, uniform->bindingPoint,
             uniform->parent);
    // These three flags are independent and can all appear, so the line is ended here and not by
    // endWithFlags, which knows only one.
    line.add(" flags:%s%s%s;\n", wordIf(uniform->flags & ztUNIFORM_FLAG_INACTIVE, " Inactive"),
             wordIf(uniform->flags & ztUNIFORM_FLAG_USED_IN_SHADER, " Used_In_Shader"),
             wordIf(uniform->flags & ztUNIFORM_FLAG_STATICALLY_USED, " Statically_Used"));
    line.write();
}

// Each element of an output array has a record of its own. The length goes behind the type and the
// element behind the name: length 4 and element 2 give "[4]" and then "[2]".
void dumpOutput(DumpLine& line, const ztSHADER*, const ztOUTPUT* output, uint32_t index) {
    const uint32_t flags = output->flags;
    // A length of 1 counts as no array, so neither bracket is shown.
    const bool isArray = output->arrayLength > 1;
    line.add("  output(%d) := %s%s%s%s%s %s", index,
             wordIf(flags & ztOUTPUT_FLAG_CENTROID, "centroid ",
                    wordIf(flags & ztOUTPUT_FLAG_SAMPLE, "sample ")),
             wordIf(flags & ztOUTPUT_FLAG_PER_PATCH, "patch ",
                    wordIf(flags & ztOUTPUT_FLAG_PER_VERTEX_ARRAY, "PerVertexArray ")),
             interpolationWord(output->shaderMode), wordIf(isArray, " "),
             precisionWord(output->precision), typeInfoOf(output).name);
    if (isArray) line.add("[%d]", output->arrayLength);
    line.add(" ").addName(output);
    if (isArray) line.add("[%d]", output->arrayIndex);
    line.add(" (location = %d) (field index = %d)", output->location, output->fieldIndex);
    // Takes one temp for each row of the type: four rows from temp 8 give "temp(8 - 11)". The
    // array length plays no part, as the record covers one element.
    addTemps(line, output->tempIndex, typeInfoOf(output).rows);
    endWithFlags(line, flags & ztOUTPUT_FLAG_STATICALLY_USED);
}

}  // namespace

// Needs a shader that is not null; dumpBody has checked that before it calls.
void dumpInterface(void* file, const ztSHADER* shader) {
    DumpLine line(file);
    const uint32_t client = shader->clientApiVersion;
    // A client past the end of the table falls back to entry 0, which is empty, so the heading is
    // just "[SHADER". Client 3 gives "[ES20:SHADER".
    line.addRule('*').add("\n[%sSHADER (id:%d)]\n\n",
                          kClients[client < std::size(kClients) ? client : 0], shader->id);
    line.write();
    // Empty slots are skipped but still counted, so the printed number is always the position in
    // the shader's table and agrees with indices that other records hold.
    const auto dumpAll = [&](auto** records, uint32_t count, auto dump) {
        for (uint32_t index = 0; index < count; ++index)
            if (records[index]) dump(line, shader, records[index], index);
    };
    dumpAll(shader->attributes, shader->attributeCount, dumpAttribute);
    dumpAll(shader->variables, shader->variableCount, dumpVariable);
    dumpAll(shader->uniformBlocks, shader->uniformBlockCount, dumpBlock<ztUNIFORM_BLOCK>);
    dumpAll(shader->storageBlocks, shader->storageBlockCount, dumpBlock<ztSTORAGE_BLOCK>);
    dumpAll(shader->uniforms, shader->uniformCount, dumpUniform);
    dumpAll(shader->outputs, shader->outputCount, dumpOutput);
}

}  // namespace tzc::sl
