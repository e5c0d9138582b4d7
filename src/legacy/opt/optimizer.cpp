// From a shader's array of instructions to the optimiser's lists, and back: a list for each
// function, and one for main, which is the code that lies in none of them.
#include "legacy/opt/optimizer.h"

#include <memory>

#include "config/chip.h"
#include "config/patch_ids.h"
#include "legacy/shader/refusal.h"
#include "legacy/shader/shader.h"

using namespace tzc;
using namespace tzc::sl;
using namespace tzc::sl::opt;

namespace {

constexpr uint32_t kCodesPerBlock = 100;    // of the pool from which they come
constexpr uint32_t kLastOlderRevision = 0;  // of the chip

bool isMainKernel(const ztFUNCTION* routine) {
    return asKernel(routine) && asKernel(routine)->isMain;
}

bool isPlainReturn(const ztSL_INSTRUCTION& inst) {
    return inst.opcode == ztSL_RET && !inst.target.condition;
}

class ListBuilder {
  public:
    explicit ListBuilder(ztOPTIMIZER* optimizer)
        : optimizer_(optimizer), code_(codeOf(optimizer->shader)) {}

    ztSTATUS ztOpt_BuildCodeList() {
        TZC_TRY(makeRecords());
        TZC_TRY(codes_.grow(code_.size()));  // what each instruction has become
        for (ztOPT_FUNCTION& function : optimizer_->functionArray) {
            if (&function == optimizer_->main) continue;
            for (uint32_t i = function.function->codeStart; i < endOf(function.function); ++i) {
                if (codes_[i]) return ztSTATUS_INVALID_DATA;  // two functions overlap
                TZC_TRY(append(&function, code_[i], &codes_[i]));
            }
        }
        for (uint32_t i = 0; i < code_.size(); ++i)
            if (!codes_[i]) TZC_TRY(append(optimizer_->main, code_[i], &codes_[i]));
        for (ztOPT_FUNCTION& function : optimizer_->functionArray) TZC_TRY(close(&function));

        // Main steps over the functions, also when it jumps into one.
        TZC_TRY(nextOfMain_.grow(code_.size() + 1));
        nextOfMain_[code_.size()] = optimizer_->main->lastCode;
        for (size_t i = code_.size(); i--;)
            nextOfMain_[i] =
                codes_[i]->function == optimizer_->main ? codes_[i] : nextOfMain_[i + 1];
        for (ztOPT_CODE* code : codes_) TZC_TRY(resolve(code));
        return ztSTATUS_OK;
    }

  private:
    uint32_t endOf(const ztFUNCTION* routine) const {
        return std::min<size_t>(bodyEndOf(routine), code_.size());
    }

    // A record for each function that has code, in the order of the code. Main goes where its last
    // piece was: where the code is main, f, main, g, its record stands between those of f and g.
    ztSTATUS makeRecords() {
        auto& records = optimizer_->functionArray;
        ztFUNCTION* mainKernel = nullptr;
        for (ztFUNCTION* routine : routinesOf(optimizer_->shader)) {
            if (isMainKernel(routine))
                mainKernel = routine;
            else if (routine->codeLength && routine->codeStart < endOf(routine))
                TZC_TRY(records.push({{.function = routine}}));
        }
        std::ranges::sort(records, {}, [](const auto& one) { return one.function->codeStart; });
        uint32_t at = records.size();
        for (uint32_t end = code_.size(); at && endOf(records[at - 1].function) == end;)
            end = records[--at].function->codeStart;
        TZC_TRY(records.push({{.function = mainKernel}}));
        std::rotate(records.begin() + at, records.end() - 1, records.end());
        optimizer_->main = &records[at];
        return ztSTATUS_OK;
    }

    ztSTATUS append(ztOPT_FUNCTION* function, const ztSL_INSTRUCTION& inst, ztOPT_CODE** out) {
        TZC_TRY(newCode(optimizer_, function, inst, out));
        (*out)->prev = function->lastCode;
        (function->lastCode ? function->lastCode->next : function->firstCode) = *out;
        function->lastCode = *out;
        return ztSTATUS_OK;
    }

    // Each list ends in a RET. Main loses its last one when the lists are written back. A kernel's
    // main keeps its own RET, so it gets a second one to lose.
    ztSTATUS close(ztOPT_FUNCTION* function) {
        const bool keepsReturn =
            function == optimizer_->main && optimizer_->shader->type == ztSHADER_TYPE_CL;
        if (function->lastCode && isPlainReturn(function->lastCode->instruction) && !keepsReturn)
            return ztSTATUS_OK;
        ztOPT_CODE* last;
        return append(function, instruction(ztSL_RET), &last);
    }

    // Gives jumps and calls their pointers. A RET in the midst of a function becomes a jump to its
    // end, and so does a jump out of it.
    ztSTATUS resolve(ztOPT_CODE* code) {
        ztSL_INSTRUCTION& inst = code->instruction;
        ztOPT_FUNCTION* function = code->function;
        const bool isInMain = function == optimizer_->main;
        if (inst.opcode == ztSL_RET && !isInMain && code->next) {
            inst.opcode = ztSL_JMP;
            code->target = function->lastCode;
            return ztSTATUS_OK;
        }
        if (roleOf(inst) != Role::Jump) return ztSTATUS_OK;
        ++optimizer_->jumpCount;
        const uint32_t index = inst.target.index;
        if (index > code_.size()) return ztSTATUS_INVALID_DATA;
        ztOPT_CODE* target = index < code_.size() ? codes_[index] : nullptr;
        if (inst.opcode == ztSL_CALL) {
            if (!target || target->prev || target->function == optimizer_->main)
                return ztSTATUS_INVALID_DATA;
            code->callee = target->function;
        } else if (isInMain) {
            code->target = nextOfMain_[index];
        } else {
            code->target = target && target->function == function ? target : function->lastCode;
        }
        return ztSTATUS_OK;
    }

    ztOPTIMIZER* optimizer_;
    std::span<const ztSL_INSTRUCTION> code_;
    Scratch<ztOPT_CODE*> codes_;
    Scratch<ztOPT_CODE*> nextOfMain_;
};

void ztOpt_CopyFunctionTempRange(ztOPT_FUNCTION* record) {
    if (!record->function) return;
    record->tempStart = record->function->firstTemp;
    record->tempEnd = record->function->lastTemp;
    record->tempCount = record->function->tempCount;
}

void takeSettings(ztOPTIMIZER* optimizer, ztSHADER* shader) {
    const ztHW_CAPS& caps = optimizer->hwCaps = *ztGetHWCaps();
    optimizer->shader = shader;
    optimizer->tempCount = countTemps(shader);
    optimizer->optionWord = shader->optimizationOption;
    optimizer->patchId = *ztGetPatchId();
    optimizer->newerChip = caps.chipRevision > kLastOlderRevision;
    optimizer->maxVertexUniforms = uniformVectorLimit(caps, optimizer->patchId, /*isVertex=*/true);
    optimizer->maxFragmentUniforms =
        uniformVectorLimit(caps, optimizer->patchId, /*isVertex=*/false);
    optimizer->compareFunctionWorkaround =
        !shader->storageBlockCount && isListed(kCompareFunctionApps, optimizer->patchId) &&
        functionsOf(shader).find([](auto* one) { return nameOf(one).starts_with("compare_"); });
}

// The passes rely on it that no code does. A link has taken such instructions apart before, by
// ztLINKTREE_SplitTargetSourceOverlap().
bool readsOwnTarget(const ztOPT_CODE* code) {
    const ztSL_INSTRUCTION& inst = code->instruction;
    return roleOf(inst) == Role::Written &&
           std::ranges::any_of(inst.source, [&](const auto& source) {
               return source.kind == ztSL_KIND_TEMP && source.index == inst.target.index;
           });
}

// An output that some path leaves unwritten is 0 there, the size of a point 1; but of an array that
// the code indexes only the first element, its cell. Not so in a geometry shader, where each emit
// leaves them undefined. A colour leaves the shader with four components, whatever its type.
ztSTATUS zeroOutputs(ztOPTIMIZER* optimizer) {
    const ztSHADER* shader = optimizer->shader;
    const bool isFragment = shader->type == ztSHADER_TYPE_FRAGMENT;
    if (!shader->outputCount || optimizer->optionWord & ztOPTIMIZE_KEEP_OUTPUTS ||
        shader->type == ztSHADER_TYPE_GEOMETRY ||
        (isFragment &&
         !(ztGetOptimizerOption()[ztOPTION_FEATURES] & ztFEATURE_ZERO_FRAGMENT_OUTPUTS)))
        return ztSTATUS_OK;
    TZC_TRY(ztOpt_BuildDataFlow(optimizer));
    Scratch<uint8_t> undefined;
    TZC_TRY(undefined.grow(optimizer->tempArray.size()));
    for (const ztOPT_CODE* code = optimizer->main->firstCode; code; code = code->next)
        if (code->instruction.opcode == ztSL_RET)
            for (const Read& read : readsOf(optimizer, code))
                undefined[read.cell] |= ztOpt_ListHasUndefined(optimizer, read);
    bool hasChanged = false;
    for (const ztOUTPUT* output : outputsOf(shader)) {
        if (output->flags & (ztOUTPUT_FLAG_PER_VERTEX_ARRAY | ztOUTPUT_FLAG_PER_PATCH)) continue;
        const uint32_t read = optimizer->outputsRead ? optimizer->outputsRead[output->index]
                                                     : uint32_t{ztSL_ENABLE_XYZW};
        const uint32_t enable =
            firstComponents(isFragment ? 4 : typeInfoOf(output).components) & read;
        const uint32_t format = ztTYPE_GetFormat(output->type);
        const uint32_t value =
            isBuiltin(output, ztBUILTIN_POINT_SIZE) ? std::bit_cast<uint32_t>(1.0f) : 0;
        const TempRange range = tempsOfOutput(output);
        for (uint32_t temp = range.first; temp < range.end; ++temp) {
            // The first record of an array has done this for all its elements.
            if (!(std::exchange(undefined[temp], 0) & enable)) continue;
            hasChanged = true;
            TZC_TRY(ztOpt_AddCodeBefore(
                optimizer, optimizer->main->firstCode,
                instruction(ztSL_MOV, target(temp, enable, format, output->precision),
                            constant(value, format, output->precision))));
        }
    }
    if (hasChanged) ztOpt_DestroyDataFlow(optimizer);
    return ztSTATUS_OK;
}

// Frees those without code; the loaded kernel holds the shader's arguments, and stays.
template <class Routine>
void dropEmpty(ztSHADER* shader, Routine**& array, uint32_t& count, uint32_t& size) {
    uint32_t kept = 0;
    for (uint32_t i = 0; i < count; ++i) {
        ztFUNCTION* routine = reinterpret_cast<ztFUNCTION*>(std::exchange(array[i], nullptr));
        if (!routine) continue;
        if (routine->codeLength ||
            (asKernel(routine) && asKernel(routine) == shader->currentKernelFunction))
            array[kept++] = reinterpret_cast<Routine*>(routine);
        else
            freeRoutine(shader, routine);
    }
    if ((count = kept)) return;
    release(array);
    size = 0;
}

}  // namespace

ztOPTIMIZER::~ztOPTIMIZER() {
    ztOpt_DestroyOptimizer(this);
}

void ztOpt_DestroyOptimizer(ztOPTIMIZER* optimizer) {
    // A pass may have taken components out of arguments. If the code was not written back, they
    // still need them.
    while (optimizer->narrowedArguments.size()) {
        const auto [argument, enable] = optimizer->narrowedArguments.pop();
        argument->enable = enable;
    }
    for (void** pool : {&optimizer->codePool, &optimizer->listPool})
        if (*pool) (void)ztfMEM_FreeFSMemPool(pool);
}

ztSTATUS ztOpt_ConstructOptimizer(ztSHADER* shader, ztOPTIMIZER* optimizer) {
    takeSettings(optimizer, shader);
    TZC_TRY(
        ztfMEM_InitFSMemPool(&optimizer->codePool, nullptr, kCodesPerBlock, sizeof(ztOPT_CODE)));
    TZC_TRY(ListBuilder(optimizer).ztOpt_BuildCodeList());
    for (ztOPT_FUNCTION& record : optimizer->functionArray) ztOpt_CopyFunctionTempRange(&record);
    TZC_TRY(ztOpt_RenumberCode(optimizer));
    if (std::ranges::any_of(optimizer->codes, readsOwnTarget))
        return TZC_REFUSE(ztSTATUS_FAILED,
                          "an instruction of the %s shader reads its own target, as it may in a "
                          "link, which copies the source first",
                          stageName(shader));
    TZC_TRY(findLastingTemps(optimizer));
    return zeroOutputs(optimizer);
}

// Writes the lists back into the shader, functions and main in a row, and tells each function where
// its code is.
ztSTATUS ztOpt_CopyBackShader(ztOPTIMIZER* optimizer) {
    ztSHADER* shader = optimizer->shader;
    TZC_TRY(ztOpt_RenumberCode(optimizer));
    ztSL_INSTRUCTION* array;
    TZC_TRY(allocate(optimizer->codes.size(), &array));
    for (const ztOPT_CODE* code : optimizer->codes) array[code->id] = code->instruction;
    array[optimizer->main->lastCode->id] = {};  // main just ends
    optimizer->narrowedArguments.clear();
    release(shader->code);
    shader->code = array;
    shader->codeCount = shader->lastInstruction = optimizer->codes.size();
    shader->instructionState = ztBUILD_NOTHING;

    for (ztFUNCTION* routine : routinesOf(shader)) {
        routine->codeStart = routine->codeLength = 0;
        if (asKernel(routine)) asKernel(routine)->codeEnd = 0;
    }
    for (const ztOPT_FUNCTION* record : optimizer->calleesFirst) {
        ztFUNCTION* routine = record->function;
        if (!routine) continue;
        routine->codeStart = record->firstCode->id;
        routine->codeLength = record->codeCount;
        // Inlining has added temps. Else the routine's range is the newer one: for each new temp,
        // ztSHADER_NewTempRegs() raises lastTemp of the loaded kernel.
        if (record->tempCount != routine->tempCount) {
            routine->firstTemp = record->tempStart;
            routine->lastTemp = record->tempEnd;
            routine->tempCount = record->tempCount;
        }
        if (ztKERNEL_FUNCTION* kernel = asKernel(routine)) {
            kernel->codeEnd = codeEndOf(routine);
            kernel->isMain = record == optimizer->main;
        }
    }
    dropEmpty(shader, shader->functions, shader->functionCount, shader->functionArraySize);
    dropEmpty(shader, shader->kernelFunctions, shader->kernelFunctionCount,
              shader->kernelFunctionArraySize);
    // Labels of functions count downwards from the highest number.
    uint32_t position = 0;
    for (ztFUNCTION* routine : routinesOf(shader)) routine->label = ~position++;
    return ztSTATUS_OK;
}

ztSTATUS ztOpt_RebuildOptimizer(ztOPTIMIZER* optimizer) {
    TZC_TRY(ztOpt_CopyBackShader(optimizer));
    ztSHADER* const shader = optimizer->shader;
    void* const dumpFile = optimizer->dumpFile;
    const bool usesFullLinker = optimizer->usesFullLinker;
    const uint8_t* const outputsRead = optimizer->outputsRead;
    const uint32_t optionWord = optimizer->optionWord;
    const bool hasWorkaround = optimizer->compareFunctionWorkaround;
    std::destroy_at(optimizer);
    std::construct_at(optimizer);
    optimizer->dumpFile = dumpFile;
    optimizer->usesFullLinker = usesFullLinker;
    optimizer->outputsRead = outputsRead;
    const ztSTATUS status = ztOpt_ConstructOptimizer(shader, optimizer);
    // This has taken these two from the shader again. But driver.cpp has changed the options since,
    // and the functions by whose names the workaround was chosen may be gone.
    optimizer->optionWord = optionWord;
    optimizer->compareFunctionWorkaround = hasWorkaround;
    return status;
}
