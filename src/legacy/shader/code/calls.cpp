// Who owns an instruction, who calls whom, and what is recursive.
#include "legacy/shader/code/calls.h"

#include "legacy/shader/opcodes.h"
#include "legacy/shader/operand.h"
#include "legacy/shader/refusal.h"
#include "support/destroyed.h"

using namespace tzc;

namespace {

// The routine whose first instruction this is, or with mayBeLabel whose label. No number can mean
// both: labels of functions count down from 0xffffffff. A routine without code starts nowhere,
// though its codeStart may be the same, so it comes last.
template <class Routines>
ztFUNCTION* findByHead(Routines routines, uint32_t head, bool mayBeLabel) {
    ztFUNCTION* found = routines.find([&](const ztFUNCTION* routine) {
        return (routine->codeLength && routine->codeStart == head) ||
               (mayBeLabel && routine->label == head);
    });
    if (found) return found;
    return routines.find([&](const ztFUNCTION* routine) { return routine->codeStart == head; });
}

uint32_t positionOf(const ztSHADER* shader, const ztFUNCTION* routine) {
    if (!routine) return sl::kNoPosition;
    const auto indexIn = [](auto** array, uint32_t count, const auto* record) {
        return static_cast<uint32_t>(std::find(array, array + count, record) - array);
    };
    if (const ztKERNEL_FUNCTION* kernel = sl::asKernel(routine))
        return indexIn(shader->kernelFunctions, shader->kernelFunctionCount, kernel);
    return indexIn(shader->functions, shader->functionCount, routine);
}

std::span<const ztSL_INSTRUCTION> bodyOf(const ztSHADER* shader, const ztFUNCTION* routine) {
    const std::span code = codeOf(shader, routine);
    return code.first(std::min<size_t>(code.size(), sl::bodyEndOf(routine) - routine->codeStart));
}

// A depth-first walk over the calls that enters each routine once. It knows them by their first
// instructions; one without code calls nothing.
class CallWalk {
  public:
    explicit CallWalk(const ztSHADER* shader) : shader_(shader) {}

    ztSTATUS prepare() {
        TZC_TRY(owners_.build(shader_));
        return marks_.grow(shader_->codeCount);
    }
    const sl::CodeOwners& owners() const { return owners_; }

    // Whether it lies on a cycle of calls or leads to one; notes that in `recursive` of all that
    // it comes to. Also hands the flags about samplers and images up to the callers.
    bool _ztSHADER_CheckRecursion(ztFUNCTION* routine) {
        if (const Mark mark = enter(routine); mark != kNew)
            return mark == kOnPath || routine->recursive;
        for (const ztSL_INSTRUCTION& inst : bodyOf(shader_, routine)) {
            if (sl::hasFlag(inst, sl::kImageAccess) && isArgument(routine, sl::sourceOf(inst, 0)))
                routine->flags |= ztFUNCTION_FLAG_IMAGE_ARGUMENT;
            ztFUNCTION* callee = calleeOf(inst);
            if (!callee) continue;
            if (_ztSHADER_CheckRecursion(callee)) routine->recursive = true;
            // The magic says whether it is a function or a kernel. Flags stay among their own kind.
            if (callee->magic == routine->magic)
                routine->flags |=
                    callee->flags & (ztFUNCTION_FLAG_USES_SAMPLER | ztFUNCTION_FLAG_IMAGE_ARGUMENT);
        }
        marks_[routine->codeStart] = kDone;
        return routine->recursive;
    }

    void markCalledKernels(const ztFUNCTION* routine) {
        if (enter(routine) != kNew) return;
        for (const ztSL_INSTRUCTION& inst : bodyOf(shader_, routine)) {
            const ztFUNCTION* callee = calleeOf(inst);
            if (!callee) continue;
            if (ztKERNEL_FUNCTION* kernel = sl::asKernel(callee)) kernel->isCalledByKernel = true;
            markCalledKernels(callee);
        }
    }

    ztFUNCTION* calleeOf(const ztSL_INSTRUCTION& inst) const {
        return inst.opcode == ztSL_CALL ? owners_.calleeOf(inst) : nullptr;
    }

  private:
    enum Mark : uint8_t {
        kNew,
        kOnPath,
        kDone
    };

    // Gives the mark that it had.
    Mark enter(const ztFUNCTION* routine) {
        if (codeOf(shader_, routine).empty()) return kDone;
        const Mark mark = marks_[routine->codeStart];
        if (mark == kNew) marks_[routine->codeStart] = kOnPath;
        return mark;
    }

    static bool isArgument(const ztFUNCTION* routine, const sl::Source& source) {
        const std::span arguments = argumentsOf(routine);
        return source.isTemp() && std::ranges::find(arguments, source.number(),
                                                    &ztFUNCTION_ARGUMENT::temp) != arguments.end();
    }

    const ztSHADER* shader_;
    sl::CodeOwners owners_;
    sl::Scratch<Mark> marks_;
};

}  // namespace

namespace tzc::sl {

ztSTATUS CodeOwners::build(const ztSHADER* shader) {
    shader_ = shader;
    owners_.clear();
    if (!shader->functionCount && !shader->kernelFunctionCount) return ztSTATUS_OK;
    TZC_TRY(owners_.grow(shader->codeCount));
    for (ztFUNCTION* routine : routinesOf(shader)) {
        if (asKernel(routine) && asKernel(routine)->isMain) continue;
        const std::span code = codeOf(shader, routine);
        std::fill_n(owners_.begin() + (code.data() - shader->code), code.size(), routine);
    }
    return ztSTATUS_OK;
}

ztFUNCTION* CodeOwners::calleeOf(const ztSL_INSTRUCTION& call) const {
    // While a shader is built, calls name labels. Their numbers lie beyond all code, and they know
    // where the callee begins once it has.
    ztLABEL* label;
    const bool isDefined = call.target.index >= owners_.size() &&
                           ztSHADER_FindLabel(shader_, call.target.index, &label) &&
                           label->defined != ztLABEL_UNDEFINED;
    const uint32_t head = isDefined ? label->defined : call.target.index;
    ztFUNCTION* owner = at(head);
    return owner && owner->codeStart == head ? owner : findCallee(shader_, call.target.index);
}

ztFUNCTION* findCallee(const ztSHADER* shader, uint32_t target) {
    return findByHead(routinesOf(shader), target, /*mayBeLabel=*/true);
}

}  // namespace tzc::sl

ztSTATUS ztSHADER_GetFunctionByHeadIndex(const ztSHADER* shader, uint32_t head, ztFUNCTION** out) {
    TZC_TRY(checkAlive(shader));
    if (!out) return ztSTATUS_INVALID_ARGUMENT;
    *out = findByHead(functionsOf(shader), head, /*mayBeLabel=*/true);
    return *out ? ztSTATUS_OK : ztSTATUS_NAME_NOT_FOUND;
}

ztSTATUS ztSHADER_GetKernelFunctionByHeadIndex(const ztSHADER* shader, uint32_t head,
                                               ztKERNEL_FUNCTION** out) {
    TZC_TRY(checkAlive(shader));
    if (!out) return ztSTATUS_INVALID_ARGUMENT;
    const Members<ztFUNCTION, ztKERNEL_FUNCTION> kernels(
        nullptr, 0, {shader->kernelFunctions, shader->kernelFunctionCount});
    const ztFUNCTION* found = findByHead(kernels, head, /*mayBeLabel=*/false);
    *out = found ? sl::asKernel(found) : nullptr;
    return found ? ztSTATUS_OK : ztSTATUS_NAME_NOT_FOUND;
}

uint32_t _ztSHADER_FindFunctionByHeadIndex(const ztSHADER* shader, uint32_t index,
                                           ztFUNCTION** out) {
    *out = findByHead(functionsOf(shader), index, /*mayBeLabel=*/false);
    return *out != nullptr;
}

uint32_t _ztSHADER_FindCallee(const ztSHADER* shader, uint32_t target, uint32_t* isKernel) {
    const ztFUNCTION* callee = sl::findCallee(shader, target);
    if (callee && isKernel) *isKernel = sl::asKernel(callee) != nullptr;
    return positionOf(shader, callee);
}

uint32_t ztSHADER_FindFunctionByCodeIndex(const ztSHADER* shader, uint32_t index,
                                          uint32_t* isKernel) {
    const ztFUNCTION* owner = routinesOf(shader).find(
        [&](const ztFUNCTION* routine) { return sl::holds(routine, index); });
    if (owner && sl::asKernel(owner)) *isKernel = true;
    return positionOf(shader, owner);
}

ztSTATUS ztSHADER_FindMainCodeRange(const ztSHADER* shader, int32_t* outStart, int32_t* outEnd) {
    sl::CodeOwners owners;
    TZC_TRY(owners.build(shader));
    const int32_t count = static_cast<int32_t>(codeOf(shader).size());
    int32_t start = 0;
    while (start < count && owners.at(start)) ++start;
    int32_t end = start;
    while (end < count && !owners.at(end)) ++end;
    if (count && start == count) start = end = -1;
    if (outStart) *outStart = start;
    return sl::give(outEnd, end);
}

ztSTATUS _ztSHADER_MarkCalledKernelFunctions(ztKERNEL_FUNCTION* kernel) {
    CallWalk walk(kernel->shader);
    TZC_TRY(walk.prepare());
    walk.markCalledKernels(&kernel->function);
    return ztSTATUS_OK;
}

ztSTATUS ztSHADER_AnalyzeFunctions(ztSHADER* shader, uint32_t checkMain) {
    TZC_TRY(checkAlive(shader));
    const bool isKernelProgram = shader->type == ztSHADER_TYPE_CL;
    if (!shader->functionCount && !(isKernelProgram && shader->kernelFunctionCount))
        return ztSTATUS_OK;
    CallWalk walk(shader);
    // Drivers know only this failure, and get it for a lack of memory too.
    if (failed(walk.prepare())) return ztSTATUS_RECURSION;
    for (ztFUNCTION* routine : routinesOf(shader)) walk._ztSHADER_CheckRecursion(routine);
    if (!checkMain || isKernelProgram) return ztSTATUS_OK;
    for (uint32_t index = 0; index < shader->codeCount; ++index) {
        const ztFUNCTION* callee = walk.calleeOf(shader->code[index]);
        if (callee && callee->recursive && !walk.owners().at(index))
            return TZC_REFUSE(ztSTATUS_RECURSION,
                              "'%s' of the %s shader calls itself, or leads there", callee->name,
                              sl::stageName(shader));
    }
    return ztSTATUS_OK;
}
