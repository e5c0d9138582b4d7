// A link tree as text on the console.

#include "legacy/shader/dump/dump.h"
#include "legacy/tree/tree.h"

using namespace tzc;

namespace {

// Prints the shader of a link tree, then its attributes, temps and outputs, each with the
// instructions or values it is tied to. The second part rests on the live ranges, which the dump
// computes itself, so printing rewrites fields of the tree such as `lastUse` and `constValue`. One
// list printer serves the attributes and temps and breaks long lists into aligned lines. What a
// temp depends on is not stored: it is gathered from the temp's writers while the temp is printed.
constexpr uint32_t kLineSize = 256;
// Tested before an item is added, so a line can run past this column by one item.
constexpr uint32_t kWrapColumn = 71;
constexpr uint32_t kRuleLength = 79;

// The array is one longer than the rule and zeroed before the constructor body fills it, so the
// last byte stays as the terminator.
struct Rule {
    explicit Rule(char mark) { std::memset(text, mark, kRuleLength); }
    char text[kRuleLength + 1] = {};
};

// The temps and attributes that its writers read, each once. Only the dump asks.
ztLINKTREE_ITEM* dependenciesOf(ztLINKTREE* tree, const ztLINKTREE_TEMP& temp) {
    ztLINKTREE_ITEM* list = nullptr;
    // Kind and index are compared together: temp 3 and attribute 3 are two entries.
    const auto add = [&](ztLINKTREE_ITEM_KIND kind, uint32_t index) {
        for (const ztLINKTREE_ITEM* item : Chain(list))
            if (item->kind == kind && item->index == index) return;
        (void)ztLINKTREE_AddItem(tree, &list, kind, index);
    };
    for (const ztLINKTREE_ITEM* writer : Chain(temp.definitions)) {
        const ztLINKTREE_CODE& entry = tree->codeArray[writer->index];
        // Starts at the head of the writer's group, since earlier instructions of the group feed
        // the result, and stops at the writer: later ones do not count for it.
        for (uint32_t index = entry.groupStart; index <= writer->index; ++index) {
            const ztSL_INSTRUCTION& inst = tree->shader->code[index];
            // A writer that reads its own target makes the temp depend on itself: ADD t1, t1, t2
            // gives both t1 and t2.
            for (const sl::TempUse& use : sl::tempsOf(inst))
                if (use.isRead()) add(ztITEM_TEMP, use.temp);
            for (const sl::Source& source : {sl::sourceOf(inst, 0), sl::sourceOf(inst, 1)})
                if (source.kind == ztSL_KIND_ATTRIBUTE) add(ztITEM_ATTRIBUTE, source.number());
        }
    }
    return list;
}

void dumpConstants(const ztLINKTREE_TEMP& temp) {
    if (!std::ranges::count(temp.constUsage, ztCONST_KNOWN)) return;
    char line[kLineSize];
    uint32_t length = 0;
    // Runs to the highest used component and keeps a place for gaps. With usage 5 (x and z), x
    // known as 1.0, y never written and z varying, the line is {1.000000 (1065353216), ---, xxx}.
    for (uint32_t component = 0; temp.usage >> component; ++component) {
        const ztCONST_USAGE usage = temp.constUsage[component];
        const uint32_t bits = temp.constValue[component];
        const char* separator = component ? ", " : "";
        if (usage == ztCONST_KNOWN)
            (void)ztoOS_PrintStrSafe(line, sizeof line, &length, "%s%f (%u)", separator,
                                     std::bit_cast<float>(bits), bits);
        else
            (void)ztoOS_PrintStrSafe(line, sizeof line, &length, "%s%s", separator,
                                     usage == ztCONST_VARIES ? "xxx" : "---");
    }
    ztoOS_Print("    Constants: {%s}", line);
}

void dumpTemp(ztLINKTREE* tree, uint32_t number) {
    const ztLINKTREE_TEMP& temp = tree->tempArray[number];
    ztoOS_Print("  Temp %d:", number);
    if (temp.function) {
        const char* direction = temp.argumentQualifier == ztARGUMENT_IN    ? "Input"
                                : temp.argumentQualifier == ztARGUMENT_OUT ? "Output"
                                                                           : "Inout";
        ztoOS_Print("    %s attribute for function %s", direction, temp.function->name);
    } else {
        // `lastUse` is set for a whole run, so temps that share a run show the same number. It may
        // also be one of the ztLAST_USE values instead of an instruction.
        ztoOS_Print("    No longer referenced after instruction %d", temp.lastUse);
    }
    if (const ztVARIABLE* variable = temp.variable) {
        const char* builtin = sl::isBuiltin(variable)
                                  ? ztSHADER_GetBuiltinNameString(
                                        tree->shader, sl::builtinIdOf(variable), /*isInput=*/0)
                                  : nullptr;
        // The declared name also serves where the lookup of a builtin gives null.
        ztoOS_Print("    Variable: %s", builtin ? builtin : variable->name);
    }
    // Room for four letters and the terminator. The letters are packed: usage 10 gives "yw".
    char components[5] = {};
    for (uint32_t component = 0, length = 0; component < 4; ++component)
        if (temp.usage >> component & 1) components[length++] = "xyzw"[component];
    ztoOS_Print("    Usage: (inUse = %d) .%s", temp.inUse, components);
    ztLINKTREE_DumpList("    Definitions: ", temp.definitions);
    ztLINKTREE_DumpList("    Dependencies: ", dependenciesOf(tree, temp));
    dumpConstants(temp);
    ztLINKTREE_DumpList("    Users: ", temp.users);
    ztoOS_Print("    Last Use: %d", temp.lastUse);
}

}  // namespace

void ztLINKTREE_DumpList(const char* title, ztLINKTREE_ITEM* list) {
    // An empty list prints nothing, not even its title.
    if (!list) return;
    char line[kLineSize];
    uint32_t length = 0;
    (void)ztoOS_PrintStrSafe(line, sizeof line, &length, "%s", title);
    // Continuation lines start below the first item: the title "    Users: " gives 11 spaces.
    const uint32_t indent = length;
    for (const ztLINKTREE_ITEM* item : Chain(list)) {
        // The first item stays beside its title, however long that is.
        const bool wraps = item != list && length >= kWrapColumn;
        if (wraps) {
            ztoOS_Print("%s,", line);
            // Sets `length` back to the indent as well, so the next append overwrites the old
            // items and ends the string.
            std::memset(line, ' ', length = indent);
        }
        (void)ztoOS_PrintStrSafe(line, sizeof line, &length, "%s%s(%d)",
                                 item == list || wraps ? "" : ", ", sl::kindName(item->kind),
                                 item->index);
    }
    ztoOS_Print("%s", line);
}

void ztLINKTREE_Dump(const char* title, ztLINKTREE* tree, bool shaderOnly) {
    // The temporary Rule lives until the end of the whole statement, so its text is still valid
    // during the call.
    ztoOS_Print("%s\n%s", Rule('=').text, title);
    sl::dumpShader("Linktree Shader", tree->shader);
    // Must precede the tree part, which prints the last uses and constants found here. With
    // `shaderOnly` it is not run at all, and on failure the dump ends after the shader.
    if (shaderOnly || failed(ztLINKTREE_ComputeLiveRanges(tree))) return;
    ztoOS_Print("\n%s\n[TREE]\n", Rule('*').text);
    for (uint32_t position = 0; position < tree->attributeCount; ++position) {
        ztLINKTREE_ITEM* users = tree->attributeArray[position].users;
        if (!users) continue;
        ztoOS_Print("  Attribute %d:", position);
        ztoOS_Print("    No longer referenced after instruction %d",
                    tree->attributeArray[position].lastUse);
        ztLINKTREE_DumpList("    Users: ", users);
    }
    // Temps that no instruction writes are left out, even if they have users.
    for (uint32_t number = 0; number < tree->tempCount; ++number)
        if (tree->tempArray[number].definitions) dumpTemp(tree, number);
    for (uint32_t position = 0; position < tree->outputCount; ++position) {
        const ztLINKTREE_OUTPUT& output = tree->outputArray[position];
        // A negative index means that the output has no temp.
        if (output.tempIndex < 0) continue;
        ztoOS_Print("  Output %d:", position);
        // An output may take several temps in a row; this names the first.
        ztoOS_Print("    Dependent on %s(%d)", "temp", output.tempIndex);
        if (output.attributeIndex >= 0)
            ztoOS_Print("    Linked to fragment index %d (attribute %d)", output.fragmentIndex,
                        output.attributeIndex);
    }
    ztoOS_Print("%s", Rule('=').text);
}
