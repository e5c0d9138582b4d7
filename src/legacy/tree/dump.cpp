// A link tree as text on the console.
#include "tzc/legacy/dump.h"

#include "legacy/tree/tree.h"

using namespace tzc;

namespace {

constexpr uint32_t kLineSize = 256;
constexpr uint32_t kWrapColumn = 71;
constexpr uint32_t kRuleLength = 79;

struct Rule {
    explicit Rule(char mark) { std::memset(text, mark, kRuleLength); }
    char text[kRuleLength + 1] = {};
};

// -1 when it is needed to the end.
int32_t lastUseOf(const ztLINKTREE_ITEM* users) {
    return users && users->kind == ztITEM_INSTRUCTION ? static_cast<int32_t>(users->index) : -1;
}

void dumpTemp(const ztLINKTREE* tree, uint32_t number) {
    const ztLINKTREE_TEMP& temp = tree->tempArray[number];
    ztoOS_Print("  Temp %d:", number);
    if (temp.function) {
        const char* direction = temp.argumentQualifier == ztARGUMENT_IN    ? "Input"
                                : temp.argumentQualifier == ztARGUMENT_OUT ? "Output"
                                                                           : "Inout";
        ztoOS_Print("    %s attribute for function %s", direction, temp.function->name);
    } else {
        ztoOS_Print("    No longer referenced after instruction %d", lastUseOf(temp.users));
    }
    if (const ztVARIABLE* variable = temp.variable) {
        const char* builtin = variable->nameLength < 0 ? ztSHADER_GetBuiltinNameString(
                                                             tree->shader, variable->nameLength, 0)
                                                       : nullptr;
        ztoOS_Print("    Variable: %s", builtin ? builtin : variable->name);
    }
    char components[5] = {};
    for (uint32_t component = 0, length = 0; component < 4; ++component)
        if (temp.usage >> component & 1) components[length++] = "xyzw"[component];
    ztoOS_Print("    Usage: (inUse = %d) .%s", temp.inUse, components);
    ztLINKTREE_DumpList("    Definitions: ", temp.definitions);
    ztLINKTREE_DumpList("    Users: ", temp.users);
    ztoOS_Print("    Last Use: %d", lastUseOf(temp.users));
}

}  // namespace

void ztLINKTREE_DumpList(const char* title, ztLINKTREE_ITEM* list) {
    static constexpr const char* kKinds[] = {"instruction", "temp",     "attribute", "uniform",
                                             "sampler",     "constant", "output"};
    if (!list) return;
    char line[kLineSize];
    uint32_t length = 0;
    (void)ztoOS_PrintStrSafe(line, sizeof line, &length, "%s", title);
    const uint32_t indent = length;
    for (const ztLINKTREE_ITEM* item : Chain(list)) {
        const bool wraps = item != list && length >= kWrapColumn;
        if (wraps) {
            ztoOS_Print("%s,", line);
            std::memset(line, ' ', length = indent);
        }
        (void)ztoOS_PrintStrSafe(line, sizeof line, &length, "%s%s(%d)",
                                 item == list || wraps ? "" : ", ", kKinds[item->kind],
                                 item->index);
    }
    ztoOS_Print("%s", line);
}

void ztLINKTREE_Dump(const char* title, const ztLINKTREE* tree, bool shaderOnly) {
    ztoOS_Print("%s\n%s", Rule('=').text, title);
    ztDump_Shader(nullptr, "Linktree Shader", nullptr, tree->shader, true);
    if (shaderOnly) return;
    ztoOS_Print("\n%s\n[TREE]\n", Rule('*').text);
    for (uint32_t position = 0; position < tree->attributeCount; ++position) {
        ztLINKTREE_ITEM* users = tree->attributeArray[position].users;
        if (!users) continue;
        ztoOS_Print("  Attribute %d:", position);
        ztoOS_Print("    No longer referenced after instruction %d", lastUseOf(users));
        ztLINKTREE_DumpList("    Users: ", users);
    }
    for (uint32_t number = 0; number < tree->tempCount; ++number)
        if (tree->tempArray[number].definitions) dumpTemp(tree, number);
    for (uint32_t position = 0; position < tree->outputCount; ++position) {
        if (tree->outputArray[position].tempIndex < 0) continue;
        ztoOS_Print("  Output %d:", position);
        ztoOS_Print("    Dependent on %s(%d)", "temp", tree->outputArray[position].tempIndex);
    }
    ztoOS_Print("%s", Rule('=').text);
}
