// The exported dumps, which can show the code as the optimiser has it, with its data flow.
#include "legacy/shader/dump/dump.h"

#include "legacy/opt/optimizer.h"
#include "tzc/legacy/dump.h"

using namespace tzc;
using namespace tzc::sl;
using namespace tzc::sl::opt;

namespace {

// A soft limit, tested only after an entry has been added: a line of 70 characters still takes a
// comma and one more entry.
constexpr uint32_t kLineWidth = 71;
// The width of "  %4d: " in dumpLists(), 2 + 4 + 2, so that later lists stand under the first. An
// id of five digits pushes its own line out by one.
constexpr int kIndent = 8;

void dumpList(DumpLine& line, const char* label, ztOPT_LIST list) {
    // By ztOPT_INPUT, which is -1, and those below it.
    static constexpr const char* kSpecials[] = {"input", "output", "global", "undefined"};
    line.add("%s", label);
    for (const ztOPTIMIZER_LIST_NODE* node : Chain(list.head)) {
        // A node without a code carries a negative index: -1 picks entry 0, "input", and -4 picks
        // entry 3, "undefined". Anything outside -4 to -1 would read beyond the table, so a new
        // special value needs a name there.
        node->code ? line.add("%d", node->code->id) : line.add("%s", kSpecials[-1 - node->index]);
        // Leaves before a separator is added; dumpLists() ends the line.
        if (!node->next) break;
        if (line.length() < kLineWidth) {
            line.add(", ");
        } else {
            line.add(",\n").write();
            // Entries go on below the first one: for "Users: " that is 8 + 7 = 15 spaces.
            line.add("%*s", kIndent + static_cast<int>(std::strlen(label)), "");
        }
    }
}

// The node has no lists until they have been spelled out.
ztOPTIMIZER_CODE_NODE nodeOf(const ztOPTIMIZER* optimizer, const ztOPT_CODE* code) {
    // The id may lie beyond the table, or its slot may be unfilled. Either way the bare node still
    // holds the code, whose id dumpLists() prints.
    const bool hasLists = code->id < optimizer->lists.size() && optimizer->lists[code->id].code;
    return hasLists ? optimizer->lists[code->id] : ztOPTIMIZER_CODE_NODE{code};
}

void dumpLists(void* file, const ztOPTIMIZER_CODE_NODE& own) {
    const std::pair<const char*, ztOPT_LIST> lists[] = {{"Users: ", own.users},
                                                        {"Src 0: ", own.dependencies0},
                                                        {"Src 1: ", own.dependencies1},
                                                        {"P Def: ", own.prevDefinitions},
                                                        {"N Def: ", own.nextDefinitions}};
    DumpLine line(file);
    line.add("  %4d: ", own.code->id);
    bool isFirst = true;
    for (const auto& [label, list] : lists) {
        if (!list.head) continue;
        // Empty lists do not count, so the first list that has entries shares the line with the
        // id, and only those after it begin a new one.
        if (!std::exchange(isFirst, false)) {
            line.add("\n").write();
            line.add("%*s", kIndent, "");
        }
        dumpList(line, label, list);
    }
    line.add("\n").write();
}

// Visits all functions but main and those that are gone.
template <class Visit>
void forEachFunction(const ztOPTIMIZER* optimizer, Visit visit) {
    // ztOpt_RenumberCode() clears firstCode where main does not reach a function, and the visitors
    // read its id unchecked.
    for (const ztOPT_FUNCTION& function : optimizer->functionArray)
        if (function.firstCode && &function != optimizer->main) visit(function);
}

void dumpWorkingForm(void* file, const ztOPTIMIZER* optimizer) {
    // calleesFirst includes main, so a second entry means that there is a callee. The codes are
    // numbered from 0, which makes size - 1 the last id.
    if (optimizer->calleesFirst.size() > 1) dumpFunctionsHead(file, optimizer->codes.size() - 1);
    forEachFunction(optimizer, [&](const ztOPTIMIZER_FUNCTION& one) {
        dumpFunction(file, one.function, one.firstCode->id, one.lastCode->id);
    });
    dumpInterface(file, optimizer->shader);
    for (const ztOPT_CODE* code : optimizer->codes)
        dumpInstruction(file, code->instruction, code->id);
    dumpLoadTimeConstants(file, optimizer->shader);
}

// Builds nothing itself: lists appear only if spellOutDataFlow() has run before.
void dumpDataFlow(void* file, const ztOPTIMIZER* optimizer) {
    const auto dumpOne = [&](const ztOPTIMIZER_FUNCTION& function, bool isMain) {
        DumpLine line(file);
        line.add("\n  ");
        isMain ? line.add("main") : line.addName(function.function);
        line.add("() : [%u - %u]\n", function.firstCode->id, function.lastCode->id).write();
        for (const ztOPT_CODE* code : Chain(function.firstCode))
            dumpLists(file, nodeOf(optimizer, code));
    };
    DumpLine(file).add("\n").addRule('*').add("\n[DATA FLOW]\n").write();
    forEachFunction(optimizer,
                    [&](const ztOPTIMIZER_FUNCTION& one) { dumpOne(one, /*isMain=*/false); });
    dumpOne(*optimizer->main, /*isMain=*/true);
}

}  // namespace

// The optimiser goes before the shader, which is read only without one.
void ztDump_Shader(void* file, const char* title, const ztOPTIMIZER* optimizer,
                   const ztSHADER* shader, uint32_t withHeader) {
    if (!optimizer && !shader) return;
    if (!optimizer) return withHeader ? dumpShader(file, title, shader) : dumpBody(file, shader);
    if (withHeader)
        DumpLine(file).addRule('=').add("%s (id:%d)\n", title, optimizer->shader->id).write();
    dumpWorkingForm(file, optimizer);
    if (withHeader) dumpEnd(file);
}

void ztOpt_Dump(void* file, const char* title, const ztOPTIMIZER* optimizer,
                const ztSHADER* shader) {
    if (!optimizer && !shader) return;
    if (!optimizer) return dumpTitled(file, title, shader);
    DumpLine(file).addRule('=').add("%s\n", title).write();
    dumpWorkingForm(file, optimizer);
    dumpDataFlow(file, optimizer);
    dumpEnd(file);
}

// Without memory these two show fewer lists.
void dbg_dumpOptimizer(ztOPTIMIZER* optimizer) {
    (void)spellOutDataFlow(optimizer);
    ztOpt_Dump(nullptr, "Dump Optimizer", optimizer, nullptr);
}

// The code must belong to this optimiser, since nodeOf() finds the lists by id alone.
void dbg_dumpCode(ztOPTIMIZER* optimizer, const ztOPT_CODE* code) {
    (void)spellOutDataFlow(optimizer);
    dbg_dumpIR(&code->instruction, code->id);
    dumpLists(nullptr, nodeOf(optimizer, code));
}
