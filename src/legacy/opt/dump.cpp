// The exported dumps, which can show the code as the optimiser has it, with its data flow.
#include "legacy/shader/dump/dump.h"

#include "legacy/opt/optimizer.h"
#include "tzc/legacy/dump.h"

using namespace tzc;
using namespace tzc::sl;
using namespace tzc::sl::opt;

namespace {

constexpr uint32_t kLineWidth = 71;
constexpr int kIndent = 8;

enum List : uint8_t {
    kUsers,
    kSource0,
    kSource1,
    kPrevious,
    kNext
};
// In place of the id of a code.
enum Special : int32_t {
    kIsInput = -1,
    kIsOutput = -2,
    kIsGlobal = -3,
    kIsUndefined = -4
};

struct Entry {
    uint32_t code;
    List list;
    int32_t other;

    auto operator<=>(const Entry&) const = default;
};

// Spells the merged values out. A dump that runs out of memory is shorter.
class FlowLists {
  public:
    explicit FlowLists(const ztOPTIMIZER* optimizer)
        : optimizer_(optimizer), flow_(optimizer->flow) {
        if (optimizer->hasFlow) (void)gather();
        std::ranges::sort(entries_);
        entries_.truncate(std::unique(entries_.begin(), entries_.end()) - entries_.begin());
    }

    void dump(void* file, const ztOPT_CODE* code) const {
        static constexpr const char* kLabels[] = {
            "Users: ", "Src 0: ", "Src 1: ", "P Def: ", "N Def: "};
        static constexpr const char* kSpecials[] = {"input", "output", "global", "undefined"};
        DumpLine line(file);
        line.add("  %4d: ", code->id);
        const std::span own(std::ranges::lower_bound(entries_, code->id, {}, &Entry::code),
                            std::ranges::upper_bound(entries_, code->id, {}, &Entry::code));
        for (const Entry& entry : own) {
            const bool isFirst = &entry == own.data();
            if (isFirst || (&entry)[-1].list != entry.list) {
                if (!isFirst) line.add("\n").write();
                line.add("%*s%s", isFirst ? 0 : kIndent, "", kLabels[entry.list]);
            } else if (line.length() >= kLineWidth) {
                line.add(",\n").write();
                line.add("%*s", kIndent + static_cast<int>(std::strlen(kLabels[entry.list])), "");
            } else {
                line.add(", ");
            }
            entry.other < 0 ? line.add("%s", kSpecials[-1 - entry.other])
                            : line.add("%d", entry.other);
        }
        line.add("\n").write();
    }

  private:
    ztSTATUS gather() {
        TZC_TRY(marks_.grow(flow_.values.size()));
        for (const ztOPT_CODE* code : flow_.order) {
            for (const Read& read : readsOf(optimizer_, code)) {
                const bool isFirst = read.isImplicit || read.place == Place::Source0 ||
                                     read.place == Place::Source0Index;
                for (const uint32_t value : read.values)
                    TZC_TRY(add(code, isFirst ? kSource0 : kSource1, value));
            }
            for (const Value& value : valuesOf(optimizer_, code))
                TZC_TRY(add(code, kPrevious, value.replaced));
            if (hasFlag(code->instruction, kWritesMemory))
                TZC_TRY(entries_.push({code->id, kUsers, kIsOutput}));
        }
        return ztSTATUS_OK;
    }

    ztSTATUS add(const ztOPT_CODE* code, List list, uint32_t start) {
        const bool isReturn = code->instruction.opcode == ztSL_RET;
        ++stamp_;
        if (start != kNotRead) TZC_TRY(work_.push(start));
        while (work_.size()) {
            const uint32_t index = work_.pop();
            if (std::exchange(marks_[index], stamp_) == stamp_) continue;
            const Value& value = flow_.values[index];
            for (uint32_t link = value.operands; link; link = flow_.links[link].next)
                TZC_TRY(work_.push(flow_.links[link].value));
            if (value.code) {
                const int32_t user = isReturn ? kIsOutput : static_cast<int32_t>(code->id);
                TZC_TRY(entries_.push({value.code->id, list == kPrevious ? kNext : kUsers, user}));
                if (!isReturn)
                    TZC_TRY(entries_.push({code->id, list, static_cast<int32_t>(value.code->id)}));
            } else if (index < kFirstValue && !isReturn &&
                       !(list == kPrevious && index == kUndefined)) {
                TZC_TRY(entries_.push({code->id, list,
                                       index == kInput    ? kIsInput
                                       : index == kGlobal ? kIsGlobal
                                                          : kIsUndefined}));
            }
        }
        return ztSTATUS_OK;
    }

    const ztOPTIMIZER* optimizer_;
    const Flow& flow_;
    Scratch<Entry> entries_;
    Scratch<uint32_t> marks_;
    Scratch<uint32_t> work_;
    uint32_t stamp_ = 0;
};

void dumpWorkingForm(void* file, const ztOPTIMIZER* optimizer) {
    if (optimizer->calleesFirst.size() > 1) dumpFunctionsHead(file, optimizer->codes.size() - 1);
    for (const ztOPT_FUNCTION& function : optimizer->functionArray)
        if (function.firstCode && &function != optimizer->main)
            dumpFunction(file, function.function, function.firstCode->id, function.lastCode->id);
    dumpInterface(file, optimizer->shader);
    for (const ztOPT_CODE* code : optimizer->codes)
        dumpInstruction(file, code->instruction, code->id);
    dumpLoadTimeConstants(file, optimizer->shader);
}

void dumpDataFlow(void* file, const ztOPTIMIZER* optimizer) {
    const FlowLists lists(optimizer);
    const auto dumpOne = [&](const ztOPT_FUNCTION& function, int32_t length, const char* name) {
        DumpLine(file)
            .add("\n  ")
            .addName(length, name)
            .add("() : [%u - %u]\n", function.firstCode->id, function.lastCode->id)
            .write();
        for (const ztOPT_CODE* code : Chain(function.firstCode)) lists.dump(file, code);
    };
    DumpLine(file).add("\n").addRule('*').add("\n[DATA FLOW]\n").write();
    for (const ztOPT_FUNCTION& function : optimizer->functionArray)
        if (function.firstCode && &function != optimizer->main)
            dumpOne(function, function.function->nameLength, function.function->name);
    dumpOne(*optimizer->main, 4, "main");
}

}  // namespace

void ztDump_Shader(void* file, const char* title, const ztOPTIMIZER* optimizer,
                   const ztSHADER* shader, uint32_t withHeader) {
    if (!optimizer) return withHeader ? dumpShader(file, title, shader) : dumpBody(file, shader);
    if (withHeader)
        DumpLine(file).addRule('=').add("%s (id:%d)\n", title, optimizer->shader->id).write();
    dumpWorkingForm(file, optimizer);
    if (withHeader) dumpEnd(file);
}

void ztOpt_Dump(void* file, const char* title, const ztOPTIMIZER* optimizer,
                const ztSHADER* shader) {
    if (!optimizer) return dumpTitled(file, title, shader);
    DumpLine(file).addRule('=').add("%s\n", title).write();
    dumpWorkingForm(file, optimizer);
    dumpDataFlow(file, optimizer);
    dumpEnd(file);
}

void dbg_dumpOptimizer(const ztOPTIMIZER* optimizer) {
    ztOpt_Dump(nullptr, "Dump Optimizer", optimizer, nullptr);
}

void dbg_dumpCode(const ztOPTIMIZER* optimizer, const ztOPT_CODE* code) {
    dbg_dumpIR(&code->instruction, code->id);
    FlowLists(optimizer).dump(nullptr, code);
}
