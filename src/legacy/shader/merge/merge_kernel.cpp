// Joining programs of kernels that were compiled apart. Their code, temps, uniforms and memories
// are laid one behind the other, and what one only declares is led to the one that defines it.
//
// Each input finds its private and constant memory through a temp, which the entry parts of its
// kernels set: the code behind a kernel's body that takes its arguments. Their functions may be
// called from anywhere, and a work item now has the private memories of all inputs side by side. So
// the merged code begins by giving every input a temp of its own for each, which points at its
// part, and the entry parts leave that alone. With two inputs there are
//
//     code    the base addresses | code of input 0 | code of input 1
//     temps   shared, fixed | base addresses | own temps of input 0 | own temps of input 1
#include "legacy/shader/code/builder.h"
#include "legacy/shader/code/calls.h"
#include "legacy/shader/emitter.h"
#include "legacy/shader/members/records.h"
#include "legacy/shader/merge/function_copy.h"
#include "legacy/shader/merge/kernel_names.h"
#include "legacy/shader/refusal.h"
#include "legacy/shader/shared_temps.h"
#include "legacy/shader/temps.h"
#include "support/numeric.h"
#include "tzc/hints.h"
#include "tzc/legacy/binary.h"
#include "tzc/legacy/merge.h"
#include "tzc/nur/nur.h"

using namespace tzc;

namespace {

// With ztSHADER_FLAG_FIXED_ENTRY_TEMPS the entry parts of all kernels work in the temps below this.
constexpr uint32_t kFixedEntryTemps = 8;

constexpr uint32_t kLeastAlignment = 8;
constexpr uint32_t kMostAlignment = 128;  // that of a long16
constexpr uint32_t kInheritedFlags = ztSHADER_FLAG_NEEDS_BUILTINS | ztSHADER_FLAG_NEEDS_INT64 |
                                     ztSHADER_FLAG_KEEP_RESULTS | ztSHADER_FLAG_QUERIES_IMAGES |
                                     ztSHADER_FLAG_FIXED_ENTRY_TEMPS;

// An input, and where its things come to lie.
struct Input {
    const ztSHADER* shader;
    uint32_t privateOffset, constantOffset, typeNameOffset;
    uint32_t privateBase, constantBase;  // temps of its own; 0 without such memory
    uint32_t firstInstruction, firstVariable;
    uint32_t tempShift, tempCount;
    uint32_t* temps;  // by temp of the input: the one that its code is to name

    // Where a temp of its own lies, though its code may be led to that of another input. Those that
    // the kernels of a program share come first and stay.
    uint32_t shifted(uint32_t temp) const {
        return temp < shader->sharedTempCount || temp == ztNO_TEMP ? temp : temp + tempShift;
    }
    uint32_t map(uint32_t temp) const { return temp < tempCount ? temps[temp] : shifted(temp); }
    bool isBase(uint32_t temp) const {
        return (temp == sl::kPrivateAddressTemp && privateBase) ||
               (temp == sl::kConstantAddressTemp && constantBase);
    }
    // An open instruction is left out.
    std::span<const ztSL_INSTRUCTION> code() const {
        return {shader->code, std::min(shader->lastInstruction, shader->codeCount)};
    }
};

// The driver has one value of each for all inputs.
bool isBuiltinKind(uint32_t kind) {
    return kind == ztUNIFORM_KIND_LOCAL_MEMORY_SIZE ||
           (kind >= ztUNIFORM_KIND_LOCAL_ADDRESS && kind <= ztUNIFORM_KIND_WORK_DIM) ||
           kind == ztUNIFORM_KIND_PRINTF_ADDRESS || kind == ztUNIFORM_KIND_PRINTF_BUFFER_SIZE ||
           kind == ztUNIFORM_KIND_GLOBAL_WORK_SCALE || kind == ztUNIFORM_KIND_NUM_GROUPS_SINGLE_GPU;
}

bool isWorkItemId(int32_t id) {
    return id == ztBUILTIN_GLOBAL_ID || id == ztBUILTIN_GROUP_ID || id == ztBUILTIN_LOCAL_ID ||
           id == ztBUILTIN_CLUSTER_ID;
}

// The alignment of an area of memory: none of its variables is larger, or needs more.
uint32_t alignmentOf(uint32_t size) {
    return std::clamp(std::bit_floor(size), kLeastAlignment, kMostAlignment);
}

// Gives the sources of one kind the numbers that `map` has for them, from the instruction `first`
// to the end of the code.
template <class Map>
void remapSources(ztSHADER* shader, uint32_t first, uint32_t kind, Map map) {
    for (ztSL_INSTRUCTION& inst : codeOf(shader).subspan(first)) {
        for (const uint32_t which : {0, 1}) {
            sl::Source source = sl::sourceOf(inst, which);
            if (source.kind != kind) continue;
            source.setNumber(map(source.number()));
            sl::setSource(inst, which, source);
        }
    }
}

class Merger {
  public:
    Merger(std::span<Input> inputs, const sl::KernelNames& names, ztSHADER* merged)
        : inputs_(inputs), names_(names), merged_(merged) {}

    // The code of an input may name the temps of another and call its functions, so all of these
    // get their places before any code is added. Then each input is finished before the next one's
    // code follows: what gives its sources new numbers goes on to the end of the code.
    ztSTATUS run() {
        TZC_TRY(layOutMemories());
        TZC_TRY(addBaseAddresses());
        TZC_TRY(layOutTempsAndCode());
        for (Input& input : inputs_) TZC_TRY(leadToDefinitions(input));
        for (Input& input : inputs_) {
            TZC_TRY(addVariables(input));
            for (const ztFUNCTION* routine : routinesOf(input.shader))
                if (!names_.definitionOf(routine)) TZC_TRY(addRoutine(input, routine));
        }
        for (const Input& input : inputs_) {
            TZC_TRY(addCode(input));
            TZC_TRY(ztSHADER_MergeAttributes(input.shader, input.firstInstruction));
            TZC_TRY(_ztSHADER_MergeKernelUniforms(input, input.firstInstruction));
        }
        TZC_TRY(ztSHADER_Pack(merged_));
        return refuseRecursion();
    }

  private:
    struct Copy {
        const ztFUNCTION* original;
        ztFUNCTION* copy;
    };

    // No front end has seen all calls, and temps are static.
    ztSTATUS refuseRecursion() {
        TZC_TRY(ztSHADER_AnalyzeFunctions(merged_, false));
        const ztFUNCTION* recursive =
            routinesOf(merged_).find([](const ztFUNCTION* routine) { return routine->recursive; });
        if (!recursive) return ztSTATUS_OK;
        ztoOS_Print("ERROR: function \"%s\" is recursive\n", recursive->name);
        return ztSTATUS_RECURSION;
    }

    ztSTATUS layOutMemories() {
        ztSHADER& to = *merged_;
        to.compilerType = inputs_[0].shader->compilerType;
        to.compilerVersion = inputs_[0].shader->compilerVersion;
        uint32_t constantSize = 0, typeNameSize = 0;
        uint32_t privateAlignment = 1;
        const auto place = [](uint32_t& total, uint32_t size, uint32_t alignment) {
            if (!size) return 0u;
            total = alignUp(total, alignment) + size;
            return total - size;
        };
        for (Input& input : inputs_) {
            const ztSHADER& from = *input.shader;
            input.privateOffset = place(to.privateMemorySize, from.privateMemorySize,
                                        alignmentOf(from.privateMemorySize));
            input.constantOffset =
                place(constantSize, from.constantMemorySize, alignmentOf(from.constantMemorySize));
            if (from.privateMemorySize)
                privateAlignment = std::max(privateAlignment, alignmentOf(from.privateMemorySize));
            input.typeNameOffset = place(typeNameSize, from.typeNameBufferSize, 1);
            to.maxKernelFunctionArgs =
                std::max(to.maxKernelFunctionArgs, from.maxKernelFunctionArgs);
            to.sharedTempCount = std::max(to.sharedTempCount, from.sharedTempCount);
            to.optimizationOption |= from.optimizationOption;
            to.flags |= from.flags & kInheritedFlags;
        }
        to.privateMemorySize = alignUp(to.privateMemorySize, privateAlignment);
        // At least one: a base address in temp 0 would mean that there is none.
        to.tempRegCount = std::max(
            to.sharedTempCount, to.flags & ztSHADER_FLAG_FIXED_ENTRY_TEMPS ? kFixedEntryTemps : 1);
        TZC_TRY(ztSHADER_SetConstantMemorySize(&to, constantSize, nullptr));
        TZC_TRY(ztSHADER_AddTypeNameBuffer(&to, typeNameSize, nullptr));
        for (const Input& input : inputs_) {
            const ztSHADER& from = *input.shader;
            std::copy_n(constantsOf(&from), from.constantMemorySize,
                        constantsOf(&to) + input.constantOffset);
            std::copy_n(from.typeNameBuffer, from.typeNameBufferSize,
                        to.typeNameBuffer + input.typeNameOffset);
        }
        return ztSTATUS_OK;
    }

    static uint8_t* constantsOf(const ztSHADER* shader) {
        return static_cast<uint8_t*>(shader->constantMemory);
    }

    ztSTATUS addBuiltinUniform(const char* name, uint32_t kind, uint32_t type, sl::Source* source) {
        ztUNIFORM*& uniform = builtinUniforms_[kind];
        TZC_TRY(ztSHADER_AddUniform(merged_, name, type, 1, ztPRECISION_HIGH, &uniform));
        TZC_TRY(ztUNIFORM_SetFlags(uniform, kind));
        *source = sl::read(uniform);
        const bool isAddress = type == ztTYPE_UINT;  // of bytes
        return ztUNIFORM_SetFormat(uniform, isAddress ? ztSL_INT8 : ztSL_UINT, isAddress);
    }

    // Where the work item's private memory begins: address + number * size. There is memory only
    // for the items that run at a time, so TZC_MCPREPROC looks for this MUL and ADD, and wraps the
    // number.
    ztSTATUS findPrivateMemory(sl::Emitter& code, sl::Source* base) {
        sl::Source address, size, offset;
        TZC_TRY(addBuiltinUniform("#private_address", ztUNIFORM_KIND_PRIVATE_ADDRESS, ztTYPE_UINT,
                                  &address));
        TZC_TRY(
            addBuiltinUniform("#global_size", ztUNIFORM_KIND_GLOBAL_SIZE, ztTYPE_UINT_X3, &size));
        TZC_TRY(addBuiltinUniform("#global_offset", ztUNIFORM_KIND_GLOBAL_OFFSET, ztTYPE_UINT_X3,
                                  &offset));
        ztATTRIBUTE* globalId;
        TZC_TRY(ztSHADER_AddAttribute(merged_, "#global_id", ztTYPE_UINT_X3, 1, false,
                                      ztINTERPOLATE_SMOOTH, ztPRECISION_HIGH, &globalId));
        const auto scalar = [&](uint32_t opcode, const sl::Source& a, const sl::Source& b) {
            return code.compute(opcode, ztSL_ENABLE_X, a, b);
        };
        const sl::Source id = code.compute(ztSL_SUB, ztSL_ENABLE_XYZ, sl::read(globalId), offset);
        const sl::Source row = scalar(ztSL_ADD, scalar(ztSL_MUL, id.z(), size.y()), id.y());
        const sl::Source number = scalar(ztSL_ADD, scalar(ztSL_MUL, row, size.x()), id.x());
        *base = scalar(ztSL_ADD, scalar(ztSL_MUL, number, sl::constant(merged_->privateMemorySize)),
                       address.x());
        return ztSTATUS_OK;
    }

    ztSTATUS addBaseAddresses() {
        sl::Emitter code(merged_);
        sl::Source privateBase, constantBase;
        if (merged_->privateMemorySize) TZC_TRY(findPrivateMemory(code, &privateBase));
        if (merged_->constantMemorySize) {
            sl::Source address;
            TZC_TRY(addBuiltinUniform("#constant_address", ztUNIFORM_KIND_CONSTANT_ADDRESS,
                                      ztTYPE_UINT, &address));
            constantBase = code.mov(code.newTemp(ztSL_UINT, ztSL_ENABLE_X), address.x());
        }
        const auto moved = [&](const sl::Source& base, uint32_t offset) {
            if (!offset) return base.number();
            return code.compute(ztSL_ADD, ztSL_ENABLE_X, base, sl::constant(offset)).number();
        };
        for (Input& input : inputs_) {
            if (input.shader->constantMemorySize)
                input.constantBase = moved(constantBase, input.constantOffset);
            if (input.shader->privateMemorySize)
                input.privateBase = moved(privateBase, input.privateOffset);
        }
        return code.finish();
    }

    ztSTATUS layOutTempsAndCode() {
        uint32_t instCount = merged_->lastInstruction;
        for (Input& input : inputs_) {
            const uint32_t shared = input.shader->sharedTempCount;
            input.tempCount = std::max(
                {ztSHADER_GetTempCount(input.shader), shared, sl::kConstantAddressTemp + 1});
            input.tempShift = merged_->tempRegCount - shared;
            merged_->tempRegCount += input.tempCount - shared;
            input.firstInstruction = instCount;
            instCount += input.code().size();
            TZC_TRY(temps_.grow(input.tempCount));
        }
        uint32_t* next = temps_.begin();
        for (Input& input : inputs_) {
            input.temps = next;
            for (uint32_t temp = 0; temp < input.tempCount; ++temp) *next++ = input.shifted(temp);
            for (const uint32_t temp : {sl::kPrivateAddressTemp, sl::kConstantAddressTemp})
                if (input.isBase(temp))
                    input.temps[temp] =
                        temp == sl::kPrivateAddressTemp ? input.privateBase : input.constantBase;
        }
        return sl::reserveCode(merged_, instCount);
    }

    // The input's code names the temps of the definer in place of its own.
    static void lead(Input& input, uint32_t temp, const Input& definer, uint32_t defined,
                     uint32_t count) {
        for (uint32_t i = 0; i < count && uint64_t{temp} + i < input.tempCount; ++i)
            input.temps[temp + i] = definer.shifted(defined + i);
    }

    // A constant is reached from the base of the input that reads it, so its value is brought
    // there.
    ztSTATUS copyConstant(const Input& input, const ztVARIABLE* declared, const ztSHADER* definer,
                          const ztVARIABLE* defined) {
        const ztSHADER_TYPE_INFO& type = sl::typeInfoOf(defined);
        const uint64_t elementSize = defined->arrayStride > 0
                                         ? defined->arrayStride
                                         : sizeof(uint32_t) * type.components * type.rows;
        const uint64_t size = elementSize * std::max(defined->arrayLength, 1);
        if (defined->memoryOffset + size > definer->constantMemorySize ||
            declared->memoryOffset < 0 ||
            declared->memoryOffset + size > input.shader->constantMemorySize)
            return ztSTATUS_INVALID_DATA;
        std::copy_n(constantsOf(definer) + defined->memoryOffset, size,
                    constantsOf(merged_) + input.constantOffset + declared->memoryOffset);
        return ztSTATUS_OK;
    }

    ztSTATUS leadToDefinitions(Input& input) {
        for (const ztFUNCTION* declared : routinesOf(input.shader)) {
            const auto* entry = names_.definitionOf(declared);
            if (!entry) continue;
            const Input& definer = inputs_[entry->input];
            const ztFUNCTION* defined = entry->record;
            if (declared->argumentCount != defined->argumentCount)
                return TZC_REFUSE(
                    ztSTATUS_INVALID_DATA,
                    "'%s' has %u arguments where it is declared, and %u with its code",
                    declared->name, declared->argumentCount, defined->argumentCount);
            for (uint32_t i = 0; i < declared->argumentCount; ++i)
                lead(input, declared->arguments[i].temp, definer, defined->arguments[i].temp,
                     sl::tempsOfArgument(definer.shader, defined, i));
        }
        for (const ztVARIABLE* declared : variablesOf(input.shader)) {
            const auto* entry = names_.definitionOf(declared);
            if (!entry) continue;
            const Input& definer = inputs_[entry->input];
            if (entry->record->memoryOffset >= 0)
                TZC_TRY(copyConstant(input, declared, definer.shader, entry->record));
            else
                lead(input, declared->tempIndex, definer, entry->record->tempIndex,
                     sl::registerCountOf(declared));
        }
        return ztSTATUS_OK;
    }

    static void move(const Input& input, ztVARIABLE* variable) {
        variable->tempIndex = input.map(variable->tempIndex);
        for (int16_t* link : {&variable->firstChild, &variable->nextSibling, &variable->prevSibling,
                              &variable->parent})
            if (*link != -1) *link += input.firstVariable;
    }

    // Empty slots stay, so that all links move alike.
    ztSTATUS addVariables(Input& input) {
        uint32_t& count = merged_->variableCount;
        input.firstVariable = count;
        TZC_TRY(sl::makeRoom(merged_->variables, merged_->variableArraySize, count,
                             input.shader->variableCount));
        for (const ztVARIABLE* variable :
             std::span(input.shader->variables, input.shader->variableCount)) {
            if (!variable) {
                ++count;
                continue;
            }
            TZC_TRY(ztSHADER_CopyVariable(merged_, variable, nullptr));
            move(input, merged_->variables[count - 1]);
        }
        return ztSTATUS_OK;
    }

    ztSTATUS fillKernel(const Input& input, ztKERNEL_FUNCTION* copy,
                        const ztKERNEL_FUNCTION* original) {
        sl::copyPlainFields(copy, original);
        copy->codeEnd += input.firstInstruction;
        TZC_TRY(ztKERNEL_FUNCTION_ReallocateUniformArguments(copy, original->uniformArgumentCount));
        for (const ztUNIFORM* argument : uniformArgumentsOf(original)) {
            ztUNIFORM*& slot = copy->uniformArguments[copy->uniformArgumentCount++];
            TZC_TRY(sl::cloneRecord(argument, &slot));
            if (slot->typeNamePlace != -1) slot->typeNamePlace += input.typeNameOffset;
        }
        for (const ztIMAGE_SAMPLER& pair :
             std::span(original->imageSamplers, original->imageSamplerCount))
            TZC_TRY(ztKERNEL_FUNCTION_AddImageSampler(copy, pair.image, pair.isConstantSampler,
                                                      pair.sampler));
        const uint32_t* values = original->propertyValues;
        for (const auto& [type, count] : std::span(original->properties, original->propertyCount)) {
            TZC_TRY(ztKERNEL_FUNCTION_AddKernelFunctionProperties(copy, type, count, values));
            values += count;
        }
        return ztSTATUS_OK;
    }

    ztSTATUS addRoutine(const Input& input, const ztFUNCTION* original) {
        ztFUNCTION* copy;
        if (const ztKERNEL_FUNCTION* kernel = sl::asKernel(original)) {
            ztKERNEL_FUNCTION* added;
            TZC_TRY(ztSHADER_AddKernelFunction(merged_, original->name, &added));
            TZC_TRY(fillKernel(input, added, kernel));
            copy = &added->function;
        } else {
            TZC_TRY(ztSHADER_AddFunction(merged_, original->name, &copy));
        }
        TZC_TRY(sl::copyRoutine(merged_, copy, input.shader, original, input.firstVariable));
        copy->codeStart += input.firstInstruction;
        copy->firstTemp = input.shifted(original->firstTemp);
        copy->lastTemp = input.shifted(original->lastTemp);
        copy->tempCount =
            input.shifted(original->firstTemp + original->tempCount) - copy->firstTemp;
        for (ztFUNCTION_ARGUMENT& argument : argumentsOf(copy)) {
            argument.temp = input.map(argument.temp);
            if (argument.variableIndex != -1) argument.variableIndex += input.firstVariable;
        }
        // addVariables() has moved those that are variables of the shader too.
        for (ztVARIABLE* local : localVariablesOf(copy))
            if (variablesOf(merged_).at(local->index) != local) move(input, local);
        return copies_.push({original, copy});
    }

    ztSTATUS _ztSHADER_RemapTempRegisters(const Input& input, ztSL_INSTRUCTION& inst,
                                          bool isInEntry) {
        const bool keepsLowTemps =
            isInEntry && input.shader->flags & ztSHADER_FLAG_FIXED_ENTRY_TEMPS;
        return sl::renumberTemps(inst, [&](const sl::TempUse& use) {
            const bool isFixed =
                keepsLowTemps && use.temp < kFixedEntryTemps && !input.isBase(use.temp);
            return isFixed ? use.temp : input.map(use.temp);
        });
    }

    // What the built-in library will define has no code yet, and is called by its label.
    ztSTATUS retargetCall(const sl::CodeOwners& owners, ztSL_INSTRUCTION& call) const {
        const ztFUNCTION* callee = owners.calleeOf(call);
        if (callee && names_.definitionOf(callee)) callee = names_.definitionOf(callee)->record;
        const Copy* found = std::ranges::find(copies_, callee, &Copy::original);
        if (found == copies_.end()) return ztSTATUS_INVALID_DATA;
        call.target.index = found->copy->codeLength ? found->copy->codeStart : found->copy->label;
        return ztSTATUS_OK;
    }

    // Labels are resolved on the way, so the result has none.
    ztSTATUS addCode(const Input& input) {
        const std::span<ztSL_INSTRUCTION> code(merged_->code + input.firstInstruction,
                                               input.code().size());
        std::ranges::copy(input.code(), code.begin());
        merged_->lastInstruction += code.size();
        sl::forEachResolvedUser(input.shader, [&](uint32_t user, uint32_t target) {
            if (user < code.size()) code[user].target.index = target;
        });
        sl::CodeOwners owners;
        TZC_TRY(owners.build(input.shader));
        for (uint32_t index = 0; index < code.size(); ++index) {
            ztSL_INSTRUCTION& inst = code[index];
            if (sl::isJump(inst))
                inst.target.index =
                    input.firstInstruction + std::min<size_t>(inst.target.index, code.size());
            if (inst.opcode == ztSL_CALL) TZC_TRY(retargetCall(owners, inst));
            const ztFUNCTION* owner = owners.at(index);
            // What an entry part would write to a base is there from the start of the merged code.
            const bool isInEntry = owner && index >= sl::bodyEndOf(owner);
            if (isInEntry && sl::roleOf(inst) == sl::Role::Written &&
                input.isBase(inst.target.index))
                inst = {};
            TZC_TRY(_ztSHADER_RemapTempRegisters(input, inst, isInEntry));
        }
        return ztSTATUS_OK;
    }

    ztSTATUS ztSHADER_MergeAttributes(const ztSHADER* from, uint32_t firstInstruction) {
        sl::Scratch<uint32_t> numbers;
        TZC_TRY(numbers.grow(from->attributeCount));
        for (uint32_t i = 0; i < from->attributeCount; ++i) {
            const ztATTRIBUTE* attribute = from->attributes[i];
            const bool isId = attribute && isWorkItemId(sl::builtinIdOf(attribute));
            ztATTRIBUTE* own =
                isId ? sl::findByName(attributesOf(merged_), nullptr, sl::builtinIdOf(attribute))
                     : nullptr;
            if (attribute && !own) TZC_TRY(ztSHADER_CopyAttribute(merged_, attribute, &own));
            numbers[i] = own ? own->index : i;
        }
        remapSources(merged_, firstInstruction, ztSL_KIND_ATTRIBUTE, [&](uint32_t number) {
            return number < numbers.size() ? numbers[number] : number;
        });
        return ztSTATUS_OK;
    }

    // Records name a uniform by its position in the shader's list, code by its number (`index`):
    // the position + maxKernelFunctionArgs, as the arguments of kernels have the numbers below.

    // Indexed by position in the input: what a uniform has become, and whether it is a new record.
    struct Twin {
        ztUNIFORM* uniform;
        bool isNew;
    };
    using Twins = sl::Scratch<Twin>;

    ztSTATUS addUniform(const Input& input, const ztUNIFORM* original, uint32_t samplerShift,
                        ztUNIFORM** out) {
        TZC_TRY(sl::makeRoom(merged_->uniforms, merged_->uniformArraySize, merged_->uniformCount));
        TZC_TRY(sl::cloneRecord(original, out));
        ztUNIFORM* copy = *out;
        copy->index = merged_->maxKernelFunctionArgs + merged_->uniformCount;
        merged_->uniforms[merged_->uniformCount++] = copy;
        copy->addressChainNext = nullptr;
        if (copy->typeNamePlace != -1) copy->typeNamePlace += input.typeNameOffset;
        if (sl::isSampler(copy)) copy->physical += samplerShift;
        // A program of kernels does not keep its storage blocks, only their addresses. The input's
        // uniform blocks will follow those that are there. Without a block, an initialised uniform
        // has its place in the constant memory.
        if (copy->blockIndex != -1)
            copy->blockIndex = sl::standsForStorageBlock(copy)
                                   ? -1
                                   : copy->blockIndex + merged_->uniformBlockCount;
        else if (copy->flags & ztUNIFORM_FLAG_INITIALIZED && copy->offset >= 0)
            copy->offset += input.constantOffset;
        return ztSTATUS_OK;
    }

    int16_t positionOf(const Twins& twins, int32_t position) const {
        if (static_cast<uint32_t>(position) >= twins.size() || !twins[position].uniform) return -1;
        return twins[position].uniform->index - merged_->maxKernelFunctionArgs;
    }

    // The arguments of kernels keep their numbers.
    uint32_t numberOf(const Input& input, const Twins& twins, uint32_t number) const {
        const int16_t position = positionOf(twins, sl::uniformPosition(input.shader, number));
        return position == -1 ? number : position + merged_->maxKernelFunctionArgs;
    }

    ztSTATUS addBlocks(const Input& input, const Twins& twins) {
        uint32_t& count = merged_->uniformBlockCount;
        const uint32_t first = count;
        for (const ztUNIFORM_BLOCK* original : uniformBlocksOf(input.shader)) {
            TZC_TRY(sl::makeRoom(merged_->uniformBlocks, merged_->uniformBlockArraySize, count));
            TZC_TRY(sl::cloneRecord(original, &merged_->uniformBlocks[count]));
            ztUNIFORM_BLOCK* block = merged_->uniformBlocks[count];
            if (original->index == input.shader->constantUboIndex &&
                merged_->constantUboIndex == -1)
                merged_->constantUboIndex = count;
            block->index = count++;
            block->uniformIndex = numberOf(input, twins, block->uniformIndex);
            block->description.firstMember = positionOf(twins, block->description.firstMember);
            for (int16_t* link : {&block->description.nextBlock, &block->description.prevBlock})
                if (*link != -1) *link += first;
        }
        return ztSTATUS_OK;
    }

    void _ztSHADER_RemapUniformSources(const Input& input, const Twins& twins,
                                       uint32_t firstInstruction) {
        remapSources(merged_, firstInstruction, ztSL_KIND_UNIFORM,
                     [&](uint32_t number) { return numberOf(input, twins, number); });
        for (const auto& [original, copy] : copies_) {
            const ztKERNEL_FUNCTION* kernel = sl::asKernel(copy);
            if (!kernel || sl::asKernel(original)->shader != input.shader) continue;
            for (ztIMAGE_SAMPLER& pair :
                 std::span(kernel->imageSamplers, kernel->imageSamplerCount)) {
                pair.image = numberOf(input, twins, pair.image);
                if (!pair.isConstantSampler) pair.sampler = numberOf(input, twins, pair.sampler);
            }
        }
    }

    ztSTATUS _ztSHADER_MergeKernelUniforms(const Input& input, uint32_t firstInstruction) {
        const ztSHADER* from = input.shader;
        // Each input has numbered its samplers from here on.
        const uint32_t firstSampler = ztGetHWCaps()->stageSamplerBase[ztHINTS_STAGE_FRAGMENT];
        Twins twins;
        TZC_TRY(twins.grow(from->uniformCount));
        for (uint32_t i = 0; i < from->uniformCount; ++i) {
            const ztUNIFORM* original = from->uniforms[i];
            if (!original) continue;
            // The first of a built-in kind serves all inputs.
            const uint32_t kind = sl::kindOf(original);
            ztUNIFORM* own = isBuiltinKind(kind) ? builtinUniforms_[kind] : nullptr;
            twins[i].isNew = !own;
            if (!own)
                TZC_TRY(addUniform(input, original, merged_->samplerIndex - firstSampler, &own));
            if (isBuiltinKind(kind)) builtinUniforms_[kind] = own;
            twins[i].uniform = own;
        }
        for (const auto& [uniform, isNew] : twins) {
            if (!isNew) continue;
            for (int16_t* link : {&uniform->firstChild, &uniform->nextSibling,
                                  &uniform->prevSibling, &uniform->parent, &uniform->counterBuffer})
                *link = positionOf(twins, *link);
        }
        _ztSHADER_RemapUniformSources(input, twins, firstInstruction);
        merged_->samplerIndex += std::max(from->samplerIndex, firstSampler) - firstSampler;
        return addBlocks(input, twins);
    }

    std::span<Input> inputs_;
    const sl::KernelNames& names_;
    ztSHADER* merged_;
    sl::Scratch<uint32_t> temps_;  // the maps of all inputs
    sl::Scratch<Copy> copies_;
    ztUNIFORM* builtinUniforms_[ztUNIFORM_KIND_MASK + 1] = {};
};

// Copies through the binary form, which unlike ztSHADER_Copy has kernels and debug information.
ztSTATUS _ztSHADER_CloneKernelShader(const ztSHADER* shader, ztSHADER** out) {
    uint32_t size;
    TZC_TRY(ztSHADER_SaveEx(shader, nullptr, &size));
    sl::Scratch<uint8_t> image;
    TZC_TRY(image.grow(size));
    TZC_TRY(ztSHADER_SaveEx(shader, image.begin(), &size));
    TZC_TRY(ztSHADER_Construct(ztSHADER_TYPE_CL, out));
    ztSHADER* clone = *out;
    clone->compilerVersion = shader->compilerVersion;
    TZC_TRY(ztSHADER_LoadEx(clone, image.begin(), size));
    clone->lastInstruction = static_cast<uint32_t>(codeOf(shader).size());
    sl::release(clone->source);  // which a program merged of several does not have either
    clone->sourceSize = 0;
    return ztSHADER_Pack(clone);
}

// Where the flags alone say that something cannot be defined anywhere.
bool lacksDefinitions(std::span<const Input> inputs) {
    uint32_t flags = 0, routineCount = 0, variableCount = 0;
    for (const Input& input : inputs) {
        flags |= input.shader->flags;
        routineCount += routinesOf(input.shader).count();
        variableCount += variablesOf(input.shader).count();
    }
    const bool isAlone = inputs.size() == 1;
    return (flags & ztSHADER_FLAG_EXTERN_FUNCTIONS && (isAlone || routineCount == 1)) ||
           (flags & ztSHADER_FLAG_EXTERN_VARIABLES && (isAlone || variableCount == 1));
}

}  // namespace

ztSTATUS ztSHADER_MergeKernel(int32_t count, ztSHADER* const* shaders, ztSHADER** merged) {
    if (!merged || (count > 0 && !shaders)) return ztSTATUS_INVALID_ARGUMENT;
    *merged = nullptr;
    sl::Scratch<Input> inputs;
    for (const ztSHADER* shader : Members<ztSHADER>(shaders, std::max(count, 0))) {
        if (shader->magic == NUR_SHADER_MAGIC) return ztSTATUS_INVALID_DATA;
        if (shader->magic != ztSHADER_MAGIC) continue;  // no shader: passed over like null
        if (shader->type != ztSHADER_TYPE_CL)
            return TZC_REFUSE(ztSTATUS_INVALID_DATA,
                              "kernels are merged, and the %s shader has none: see "
                              "ztSHADER_MergeShader",
                              sl::stageName(shader));
        TZC_TRY(inputs.push({shader}));
    }
    if (!inputs.size()) return ztSTATUS_INVALID_DATA;
    if (lacksDefinitions(inputs)) {
        ztoOS_Print("ERROR: program has unresolved extern symbols\n");
        return ztSTATUS_INVALID_DATA;
    }
    if (inputs.size() == 1) return _ztSHADER_CloneKernelShader(inputs[0].shader, merged);

    sl::KernelNames names;
    for (uint32_t i = 0; i < inputs.size(); ++i) TZC_TRY(names.add(i, inputs[i].shader));
    TZC_TRY(names.report());
    TZC_TRY(ztSHADER_Construct(ztSHADER_TYPE_CL, merged));
    return Merger(inputs, names, *merged).run();
}
