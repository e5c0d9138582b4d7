// What only kernels have: one of a program must be chosen, an entry part hands the arguments to its
// body, and each work group gets its part of the local memory.
//
// Whether the body uses its arguments as it declares them is told by arguments.cpp.
#include "legacy/link/handed_over/checks.h"
#include "legacy/shader/temps.h"

namespace tzc::tree {

constexpr uint32_t kIsRead = ztUNIFORM_FLAG_READ_DIRECTLY | ztUNIFORM_FLAG_READ_INDEXED;

// The kernels of a program number their arguments alike, so one must have been chosen. It also
// needs a language or a size of work groups.
ztSTATUS checkKernel(const ztSHADER* shader) {
    if (shader->type != ztSHADER_TYPE_CL || !shader->kernelFunctionCount) return ztSTATUS_OK;
    if (!(shader->flags & ztSHADER_FLAG_LOADED_KERNEL))
        return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                          "no kernel of the program is chosen, which ztSHADER_LoadKernel does");
    const auto& [size, isSizeDeclared] = shader->layout.compute;
    const uint64_t invocations = uint64_t{size[0]} * size[1] * size[2];
    const uint32_t most = mostInvocations(*ztGetHWCaps());
    if (isSizeDeclared && (!invocations || invocations > most))
        return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                          "the kernel has work groups of %u x %u x %u: no invocations, or more "
                          "than %u",
                          size[0], size[1], size[2], most);
    const ztFUNCTION* body =
        shader->currentKernelFunction ? &shader->currentKernelFunction->function : nullptr;
    if (body && std::ranges::any_of(codeOf(shader, body), [body](const Inst& inst) {
            return inst.opcode == ztSL_CALL && inst.target.index == body->codeStart;
        }))
        return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                          "the body of the kernel '%s' calls itself: the entry part stands behind "
                          "it, and ztKERNEL_FUNCTION_SetCodeEnd between the two",
                          body->name);
    const ztFUNCTION* within = functionsOf(shader).find([body](const ztFUNCTION* function) {
        return body && function->codeLength && !(function->flags & ztFUNCTION_FLAG_NOT_CALLED) &&
               sl::holds(body, function->codeStart);
    });
    if (within)
        return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                          "the function '%s' lies within the kernel '%s', and belongs in front of "
                          "ztSHADER_BeginKernelFunction or behind ztSHADER_EndKernelFunction",
                          within->name, body->name);
    if (sl::languageOf(shader) == ztLANGUAGE_CL || size[0]) return ztSTATUS_OK;
    return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                      "the program of kernels is not in ztLANGUAGE_CL, as "
                      "ztSHADER_SetCompilerVersion should say, and has no size of work groups");
}

void warnOfUncalledKernel(const ztSHADER* shader) {
    const ztKERNEL_FUNCTION* kernel = shader->currentKernelFunction;
    if (!kernel || shader->type != ztSHADER_TYPE_CL || kernel->isMain ||
        kernel->function.codeLength < 2 || isCalled(shader, &kernel->function))
        return;
    TZC_WARN(ztSTATUS_INVALID_DATA,
             "nothing calls the body of the kernel '%s', as its entry part should",
             kernel->function.name);
}

// Whether the uniform holds the address of a memory in which each work group needs its part.
static bool leadsToParts(const ztSHADER* shader, const ztUNIFORM* uniform) {
    const ztSTORAGE_BLOCK* block =
        storageBlocksOf(shader).at(sl::standsForStorageBlock(uniform) ? uniform->blockIndex : -1);
    return sl::kindOf(uniform) == ztUNIFORM_KIND_KERNEL_ARG_LOCAL ||
           sl::kindOf(uniform) == ztUNIFORM_KIND_LOCAL_ADDRESS || (block && isShared(block));
}

static void warnOfNoGroupId(HandedOver& handed) {
    const ztSHADER* shader = handed.shader;
    const ztUNIFORM* memory = uniformsOf(shader).find([&](const ztUNIFORM* uniform) {
        return uniform->flags & kIsRead && leadsToParts(shader, uniform);
    });
    const bool hasId = attributesOf(shader).find(
        [](const ztATTRIBUTE* input) { return sl::isBuiltin(input, ztBUILTIN_GROUP_ID); });
    if (memory && !hasId)
        TZC_WARN_ONCE(
            handed, Doubt::kAccess,
            "all work groups of the kernel share the memory of '%s': it has no #group_id, by "
            "which their parts are told apart",
            memory->name);
}

// The driver writes the arguments of the kernel, and all else by its kind.
static void warnOfNoKind(const ztSHADER* shader) {
    const ztKERNEL_FUNCTION* kernel = shader->currentKernelFunction;
    if (!kernel) return;
    const ztUNIFORM* unwritten = uniformsOf(shader).find([&](const ztUNIFORM* uniform) {
        return uniform->flags & kIsRead && !sl::kindOf(uniform) && uniform->name[0] == '#' &&
               isOfNumbers(uniform) &&
               !uniformArgumentsOf(kernel).find(
                   [&](const ztUNIFORM* given) { return given == uniform; });
    });
    if (unwritten)
        TZC_WARN(ztSTATUS_INVALID_DATA,
                 "the kernel reads '%s', which is no argument, and whose flags have no "
                 "ztUNIFORM_KIND by which the driver knows what to write there",
                 unwritten->name);
}

// An entry part may move the address along for a kernel that has no such variables. But one that
// adds the number of the group or of the item to it has some.
static void warnOfNoSize(HandedOver& handed) {
    const ztSHADER* shader = handed.shader;
    if (!shader->currentKernelFunction) return;
    const auto hasNoSize = [shader](const ztUNIFORM* address) {
        const uint32_t kind = sl::kindOf(address);
        return (kind == ztUNIFORM_KIND_LOCAL_ADDRESS && !shader->localMemorySize) ||
               (kind == ztUNIFORM_KIND_PRIVATE_ADDRESS && !shader->privateMemorySize);
    };
    if (!uniformsOf(shader).find(hasNoSize)) return;
    const uint32_t entry = sl::codeEndOf(&shader->currentKernelFunction->function);
    for (const Inst& inst : codeOf(shader).subspan(entry)) {
        const Source address = sl::sourceOf(inst, sl::sourceOf(inst, 1).isUniform());
        const ztUNIFORM* uniform =
            address.isUniform() ? sl::uniformByNumber(shader, address.number()) : nullptr;
        if (inst.opcode != ztSL_ADD || !uniform || !hasNoSize(uniform)) continue;
        const bool isLocal = sl::kindOf(uniform) == ztUNIFORM_KIND_LOCAL_ADDRESS;
        TZC_WARN_ONCE(handed, Doubt::kAccess,
                      "the kernel finds the part of its work %s in '%s', and %s has given it no %s "
                      "memory",
                      isLocal ? "group" : "item", uniform->name,
                      isLocal ? "ztSHADER_EndKernelFunction" : "ztSHADER_SetPrivateMemorySize",
                      isLocal ? "local" : "private");
        return;
    }
}

// It runs in front of the entry part, where no argument has come yet. A merge of programs computes
// addresses there.
static void warnOfCodeOutside(const ztSHADER* shader) {
    const ztKERNEL_FUNCTION* kernel = shader->currentKernelFunction;
    if (!kernel) return;
    for (const Inst& inst : codeOf(shader).first(kernel->function.codeStart)) {
        const auto isWithin = [&](const ztFUNCTION* routine) {
            return sl::holds(routine, indexOf(shader, inst));
        };
        if (!sl::hasFlag(inst, sl::kReadsMemory | sl::kWritesMemory) ||
            routinesOf(shader).find(isWithin))
            continue;
        TZC_WARN(ztSTATUS_INVALID_DATA,
                 "%s stands in front of the kernel '%s', and not in its body, which begins with "
                 "ztSHADER_BeginKernelFunction",
                 nameOf(inst), kernel->function.name);
        return;
    }
}

// The driver gives a work group its part of the memory by these two kinds.
void warnOfLocalMemory(HandedOver& handed) {
    const ztSHADER* shader = handed.shader;
    if (shader->type != ztSHADER_TYPE_CL) return;
    warnOfCodeOutside(shader);
    warnOfNoGroupId(handed);
    warnOfNoKind(shader);
    warnOfNoSize(handed);
    const auto findKind = [&](uint32_t kind) {
        return uniformsOf(shader).find(
            [&](const ztUNIFORM* uniform) { return sl::kindOf(uniform) == kind; });
    };
    const ztUNIFORM* pointer = findKind(ztUNIFORM_KIND_KERNEL_ARG_LOCAL);
    const ztUNIFORM* size = findKind(ztUNIFORM_KIND_LOCAL_MEMORY_SIZE);
    if (pointer && size && pointer->flags & kIsRead && !(size->flags & kIsRead))
        TZC_WARN_ONCE(handed, Doubt::kAccess,
                      "all work groups of the kernel share the memory of '%s': nothing reads '%s', "
                      "by which their parts are told apart",
                      pointer->name, size->name);
    if (!pointer == !size) return;
    TZC_WARN(ztSTATUS_INVALID_DATA,
             "the kernel has '%s' of the kind %s, and nothing of the kind %s",
             (pointer ? pointer : size)->name,
             pointer ? "ztUNIFORM_KIND_KERNEL_ARG_LOCAL" : "ztUNIFORM_KIND_LOCAL_MEMORY_SIZE",
             pointer ? "ztUNIFORM_KIND_LOCAL_MEMORY_SIZE" : "ztUNIFORM_KIND_KERNEL_ARG_LOCAL");
}

void warnOfLocalPart(HandedOver& handed, const Inst& product) {
    const ztSHADER* shader = handed.shader;
    if (shader->type != ztSHADER_TYPE_CL) return;
    for (const uint32_t which : {0, 1}) {
        const Source size = sl::sourceOf(product, which), id = sl::sourceOf(product, 1 - which);
        if (!size.isUniform() || id.kind != ztSL_KIND_ATTRIBUTE) continue;
        const ztUNIFORM* uniform = sl::uniformByNumber(shader, size.number());
        const ztATTRIBUTE* input = attributesOf(shader).at(id.number());
        if (uniform && sl::kindOf(uniform) == ztUNIFORM_KIND_LOCAL_MEMORY_SIZE && input &&
            !sl::isBuiltin(input, ztBUILTIN_GROUP_ID))
            TZC_WARN_ONCE(handed, Doubt::kAccess,
                          "the kernel multiplies '%s' by '%s', so the items of a work group share "
                          "no local memory: #group_id is the number of the group",
                          uniform->name, sl::shownName(input));
    }
}

// Whether the argument goes to components of its temp that the body does not declare.
static bool missesArgument(const ztKERNEL_FUNCTION* kernel, const Inst& move) {
    uint32_t declared = 0;
    for (const ztFUNCTION_ARGUMENT& argument : argumentsOf(&kernel->function))
        if (argument.temp == move.target.index) declared |= argument.enable;
    return declared && !(declared & move.target.enable) && !sl::targetOf(move).isIndexed();
}

static bool readsTemp(std::span<const Inst> code, uint32_t temp) {
    return std::ranges::any_of(code, [temp](const Inst& inst) {
        return std::ranges::any_of(sl::tempsOf(inst), [temp](const sl::TempUse& use) {
            return use.isRead() && use.temp == temp;
        });
    });
}

// Whether the entry part does more with what it has moved, before it calls the body.
static bool goesOnWith(const ztSHADER* shader, const Inst& move) {
    const std::span<const Inst> behind = codeOf(shader).subspan(indexOf(shader, move) + 1);
    const auto call = std::ranges::find(behind, ztSL_CALL, &Inst::opcode);
    return readsTemp({behind.begin(), call}, move.target.index);
}

// Whether the body finds the part of its group in what a `local` argument points to: it multiplies
// by the size of a part, which the entry part has handed on.
static bool bodyFindsPart(const ztSHADER* shader) {
    const ztFUNCTION* body = &shader->currentKernelFunction->function;
    return std::ranges::any_of(codeOf(shader).subspan(sl::codeEndOf(body)), [&](const Inst& inst) {
        const Source source = sl::sourceOf(inst, 0);
        const ztUNIFORM* size =
            source.isUniform() ? sl::uniformByNumber(shader, source.number()) : nullptr;
        return inst.opcode == ztSL_MOV && size &&
               sl::kindOf(size) == ztUNIFORM_KIND_LOCAL_MEMORY_SIZE &&
               readsTemp(codeOf(shader, body), inst.target.index);
    });
}

// Where the body goes with an address that it only ever gets from the entry part.
static void warnOfBodysMemory(HandedOver& handed, const Inst& move, const ztUNIFORM* address) {
    const ztSHADER* shader = handed.shader;
    const std::span<const Inst> body = codeOf(shader, &shader->currentKernelFunction->function);
    const auto writes = [&](const Inst& inst) {
        return std::ranges::any_of(sl::tempsOf(inst), [&](const sl::TempUse& use) {
            return use.isWritten() && (use.isIndexed || use.temp == move.target.index);
        });
    };
    if (std::ranges::any_of(body, writes)) return;
    for (const Inst& inst : body) {
        const Source source = sl::sourceOf(inst, 0);
        if (takesAddress(inst) && source.isTemp() && source.number() == move.target.index &&
            move.target.enable == 1u << sl::componentAt(source.swizzle, 0))
            warnOfOwnMemory(handed, inst, address);
    }
}

// Once the kernel is chosen, its entry part is what stands behind it.
void warnOfKernelArgument(HandedOver& handed, const Inst& move) {
    const ztSHADER* shader = handed.shader;
    const ztKERNEL_FUNCTION* kernel = shader->currentKernelFunction;
    if (!kernel || indexOf(shader, move) < sl::codeEndOf(&kernel->function)) return;
    const Source source = sl::sourceOf(move, 0);
    const ztUNIFORM* argument =
        source.isUniform() ? sl::uniformByNumber(shader, source.number()) : nullptr;
    if (!argument) return;
    // Level 2 tells it of the address of the variables when it looks for the parts.
    const bool isToldLater =
        sl::kindOf(argument) == ztUNIFORM_KIND_LOCAL_ADDRESS && linkLevel() == ztNURCG_FULL_LINKER;
    if (leadsToParts(shader, argument) && !isToldLater && !goesOnWith(shader, move) &&
        !bodyFindsPart(shader))
        TZC_WARN_ONCE(handed, Doubt::kAccess,
                      "all work groups of the kernel share the memory of '%s': its entry part adds "
                      "nothing to the address for the number of the group",
                      argument->name);
    if (sl::kindOf(argument) == ztUNIFORM_KIND_CONSTANT_ADDRESS ||
        sl::kindOf(argument) == ztUNIFORM_KIND_PRIVATE_ADDRESS)
        warnOfBodysMemory(handed, move, argument);
    if (missesArgument(kernel, move))
        TZC_WARN_ONCE(handed, Doubt::kComponents,
                      "the entry part of the kernel moves '%s' to components of temp %u that are "
                      "no argument of the body",
                      argument->name, static_cast<uint32_t>(move.target.index));
    warnOfArgumentNumbers(handed, move, argument);
}

}  // namespace tzc::tree
