// Joining programs of kernels that were compiled apart. Their code, temps, uniforms and memories
// are laid one behind the other, and what one only declares is led to the one that defines it.
//
// A work item now has the private memories of all inputs side by side, and their functions may be
// called from anywhere. So the merged code begins by giving every input a temp of its own with the
// place of its private memory, and one for its constants. With two inputs there are
//
//     code    the base addresses | code of input 0 | code of input 1
//     temps   shared, fixed | base addresses | own temps of input 0 | own temps of input 1
//
// An input whose code has such an address in one temp everywhere reads the new one instead, and the
// entry parts of its kernels, which take their arguments, leave that alone. In any other the code
// is corrected where it takes the address (kernel_addresses.h).
#include "legacy/shader/code/builder.h"
#include "legacy/shader/code/calls.h"
#include "legacy/shader/emitter.h"
#include "legacy/shader/members/records.h"
#include "legacy/shader/merge/function_copy.h"
#include "legacy/shader/merge/kernel_addresses.h"
#include "legacy/shader/merge/kernel_names.h"
#include "legacy/shader/merge/kernel_uniforms.h"
#include "legacy/shader/refusal.h"
#include "legacy/shader/temps.h"
#include "support/destroyed.h"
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

bool isWorkItemId(int32_t id) {
    return id == ztBUILTIN_GLOBAL_ID || id == ztBUILTIN_GROUP_ID || id == ztBUILTIN_LOCAL_ID ||
           id == ztBUILTIN_CLUSTER_ID;
}

// The alignment of an area of memory: none of its variables is larger, or needs more.
uint32_t alignmentOf(uint32_t size) {
    return std::clamp(std::bit_floor(size), kLeastAlignment, kMostAlignment);
}

class Merger {
  public:
    Merger(std::span<sl::KernelInput> inputs, const sl::KernelNames& names, ztSHADER* merged)
        : inputs_(inputs), names_(names), merged_(merged) {}

    // The code of an input may name the temps of another and call its functions, so all of these
    // get their places before any code is added. Then each input is finished before the next one's
    // code follows: what gives its sources new numbers goes on to the end of the code.
    ztSTATUS run() {
        TZC_TRY(layOutMemories());
        TZC_TRY(addBaseAddresses());
        TZC_TRY(layOutTempsAndCode());
        for (sl::KernelInput& input : inputs_) TZC_TRY(leadToDefinitions(input));
        for (sl::KernelInput& input : inputs_) {
            TZC_TRY(addVariables(input));
            for (const ztFUNCTION* routine : routinesOf(input.shader))
                if (!names_.definitionOf(routine)) TZC_TRY(addRoutine(input, routine));
        }
        for (const sl::KernelInput& input : inputs_) {
            TZC_TRY(addCode(input));
            TZC_TRY(ztSHADER_MergeAttributes(input));
            TZC_TRY(uniforms_._ztSHADER_MergeKernelUniforms(input, copies_));
        }
        TZC_TRY(movePrivatePlaces());
        TZC_TRY(ztSHADER_Pack(merged_));
        return refuseRecursion();
    }

  private:
    // No front end has seen all calls, and temps are static.
    ztSTATUS refuseRecursion() {
        TZC_TRY(ztSHADER_AnalyzeFunctions(merged_, /*checkMain=*/false));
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
        for (sl::KernelInput& input : inputs_) {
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
        for (const sl::KernelInput& input : inputs_) {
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

    ztSTATUS addId(const char* name, sl::Source* id) {
        ztATTRIBUTE* attribute;
        TZC_TRY(ztSHADER_AddAttribute(merged_, name, ztTYPE_UINT_X3, /*arrayLength=*/1,
                                      /*texture=*/false, ztINTERPOLATE_SMOOTH, ztPRECISION_HIGH,
                                      &attribute));
        *id = sl::read(attribute);
        return ztSTATUS_OK;
    }

    // Where the work item's private memory begins: address + number * size. There is memory only
    // for the items that run at a time, so TZC_MCPREPROC looks for this MUL and ADD, and wraps the
    // number. Those of a group run side by side, and have numbers in a row.
    ztSTATUS findPrivateMemory(sl::Emitter& code, sl::Source* base) {
        sl::Source address, groupCounts, groupSize, groupId, localId;
        TZC_TRY(uniforms_.addBuiltin("#private_address", ztUNIFORM_KIND_PRIVATE_ADDRESS,
                                     ztTYPE_UINT, &address));
        TZC_TRY(uniforms_.addBuiltin("#num_groups", ztUNIFORM_KIND_NUM_GROUPS, ztTYPE_UINT_X3,
                                     &groupCounts));
        TZC_TRY(uniforms_.addBuiltin("#local_size", ztUNIFORM_KIND_LOCAL_SIZE, ztTYPE_UINT_X3,
                                     &groupSize));
        TZC_TRY(addId("#group_id", &groupId));
        TZC_TRY(addId("#local_id", &localId));
        const auto product = [&](const sl::Source& a, const sl::Source& b) {
            return code.compute(ztSL_MUL, ztSL_ENABLE_X, a, b);
        };
        // Of the one in the outer ones before it, each of which has so many.
        const auto numberIn = [&](const sl::Source& outer, const sl::Source& count,
                                  const sl::Source& id) {
            return code.compute(ztSL_ADD, ztSL_ENABLE_X, product(outer, count), id);
        };
        sl::Source number = numberIn(groupId.z(), groupCounts.y(), groupId.y());
        number = numberIn(number, groupCounts.x(), groupId.x());
        number = numberIn(number, groupSize.z(), localId.z());
        number = numberIn(number, groupSize.y(), localId.y());
        number = numberIn(number, groupSize.x(), localId.x());
        *base = numberIn(number, sl::constant(merged_->privateMemorySize), address.x());
        return ztSTATUS_OK;
    }

    ztSTATUS addBaseAddresses() {
        sl::Emitter code(merged_);
        sl::Source privateBase, constantBase;
        if (merged_->privateMemorySize) TZC_TRY(findPrivateMemory(code, &privateBase));
        if (merged_->constantMemorySize) {
            sl::Source address;
            TZC_TRY(uniforms_.addBuiltin("#constant_address", ztUNIFORM_KIND_CONSTANT_ADDRESS,
                                         ztTYPE_UINT, &address));
            constantBase = code.mov(code.newTemp(ztSL_UINT, ztSL_ENABLE_X), address.x());
        }
        const auto moved = [&](const sl::Source& base, uint32_t offset) {
            if (!offset) return base.number();
            return code.compute(ztSL_ADD, ztSL_ENABLE_X, base, sl::constant(offset)).number();
        };
        for (sl::KernelInput& input : inputs_) {
            if (input.shader->constantMemorySize)
                input.constantBase = moved(constantBase, input.constantOffset);
            if (input.shader->privateMemorySize)
                input.privateBase = moved(privateBase, input.privateOffset);
        }
        return code.finish();
    }

    ztSTATUS layOutTempsAndCode() {
        uint32_t instCount = merged_->lastInstruction;
        for (sl::KernelInput& input : inputs_) {
            const uint32_t shared = input.shader->sharedTempCount;
            input.tempCount = std::max(
                {ztSHADER_GetTempCount(input.shader), shared, sl::kConstantAddressTemp + 1});
            input.tempShift = merged_->tempRegCount - shared;
            merged_->tempRegCount += input.tempCount - shared;
            input.firstInstruction = instCount;
            instCount += input.code().size();
            TZC_TRY(temps_.grow(input.tempCount));
            TZC_TRY(findAddressTemps(input));
        }
        uint32_t* next = temps_.begin();
        for (sl::KernelInput& input : inputs_) {
            input.temps = next;
            for (uint32_t temp = 0; temp < input.tempCount; ++temp) *next++ = input.shifted(temp);
            if (input.privateTemp != ztNO_TEMP) input.temps[input.privateTemp] = input.privateBase;
            if (input.constantTemp != ztNO_TEMP)
                input.temps[input.constantTemp] = input.constantBase;
        }
        return sl::reserveCode(merged_, instCount);
    }

    static ztSTATUS findAddressTemps(sl::KernelInput& input) {
        const auto find = [&](uint32_t base, uint32_t temp, uint32_t kind, uint32_t* found) {
            bool isHeld = false;
            if (base) TZC_TRY(sl::holdsAddress(input.shader, temp, kind, &isHeld));
            *found = isHeld ? temp : ztNO_TEMP;
            return ztSTATUS_OK;
        };
        TZC_TRY(find(input.privateBase, sl::kPrivateAddressTemp, ztUNIFORM_KIND_PRIVATE_ADDRESS,
                     &input.privateTemp));
        return find(input.constantBase, sl::kConstantAddressTemp, ztUNIFORM_KIND_CONSTANT_ADDRESS,
                    &input.constantTemp);
    }

    // The input's code names the temps of the definer in place of its own.
    static void lead(sl::KernelInput& input, uint32_t temp, const sl::KernelInput& definer,
                     uint32_t defined, uint32_t count) {
        for (uint32_t i = 0; i < count && uint64_t{temp} + i < input.tempCount; ++i)
            input.temps[temp + i] = definer.shifted(defined + i);
    }

    // A constant is reached from the base of the input that reads it, so its value is brought
    // there.
    ztSTATUS copyConstant(const sl::KernelInput& input, const ztVARIABLE* declared,
                          const ztSHADER* definer, const ztVARIABLE* defined) {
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

    ztSTATUS leadToDefinitions(sl::KernelInput& input) {
        for (const ztFUNCTION* declared : routinesOf(input.shader)) {
            const auto* entry = names_.definitionOf(declared);
            if (!entry) continue;
            const sl::KernelInput& definer = inputs_[entry->input];
            const ztFUNCTION* defined = entry->record;
            if (declared->argumentCount != defined->argumentCount)
                return TZC_REFUSE(
                    ztSTATUS_INVALID_DATA,
                    "'%s' has %u arguments where it is declared, and %u with its code",
                    declared->name, declared->argumentCount, defined->argumentCount);
            if (!sl::isFromBuiltinLibrary(defined)) {
                sl::warnOfComponents(declared, defined);
                sl::warnOfQualifiers(declared, defined);
            }
            for (uint32_t i = 0; i < declared->argumentCount; ++i)
                lead(input, declared->arguments[i].temp, definer, defined->arguments[i].temp,
                     sl::tempsOfArgument(definer.shader, defined, i));
        }
        for (const ztVARIABLE* declared : variablesOf(input.shader)) {
            const auto* entry = names_.definitionOf(declared);
            if (!entry) continue;
            const sl::KernelInput& definer = inputs_[entry->input];
            if (entry->record->memoryOffset >= 0)
                TZC_TRY(copyConstant(input, declared, definer.shader, entry->record));
            else
                lead(input, declared->tempIndex, definer, entry->record->tempIndex,
                     sl::registerCountOf(declared));
        }
        return ztSTATUS_OK;
    }

    static void move(const sl::KernelInput& input, ztVARIABLE* variable) {
        variable->tempIndex = input.map(variable->tempIndex);
        for (int16_t* link : {&variable->firstChild, &variable->nextSibling, &variable->prevSibling,
                              &variable->parent})
            if (*link != -1) *link += input.firstVariable;
    }

    // Empty slots stay, so that all links move alike.
    ztSTATUS addVariables(sl::KernelInput& input) {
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

    ztSTATUS fillKernel(const sl::KernelInput& input, ztKERNEL_FUNCTION* copy,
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

    ztSTATUS addRoutine(const sl::KernelInput& input, const ztFUNCTION* original) {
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

    ztSTATUS _ztSHADER_RemapTempRegisters(const sl::KernelInput& input, ztSL_INSTRUCTION& inst,
                                          bool isInEntry) {
        const bool keepsLowTemps =
            isInEntry && input.shader->flags & ztSHADER_FLAG_FIXED_ENTRY_TEMPS;
        return sl::renumberTemps(inst, [&](const sl::TempUse& use) {
            const bool isFixed =
                keepsLowTemps && use.temp < kFixedEntryTemps && !input.isBase(use.temp);
            return isFixed ? use.temp : input.map(use.temp);
        });
    }

    // The instruction has its new temps, but still names the input's uniforms.
    static void moveConstants(const sl::KernelInput& input, ztSL_INSTRUCTION& inst) {
        if (!input.constantOffset) return;
        for (const uint32_t which : {0, 1}) {
            const sl::Source source = sl::sourceOf(inst, which);
            if (sl::readsKind(input.shader, source, ztUNIFORM_KIND_CONSTANT_ADDRESS))
                sl::setSource(inst, which, sl::temp(input.constantBase, source.format).x());
        }
    }

    // The parts of the work items are larger now, and the input's lies somewhere in them:
    //
    //                                   MUL  n, number, new size
    //     MUL  t, number, size          MUL  t, number, size
    //     ADD  place, t, #private  ->   ADD  place, n, #private
    //                                   ADD  place, place, offset
    ztSTATUS movePrivatePlaces() {
        sl::Emitter code(merged_);
        for (const sl::KernelInput& input : inputs_) {
            if (input.shader->privateMemorySize == merged_->privateMemorySize) continue;
            sl::Scratch<sl::PrivatePlace> places;
            TZC_TRY(sl::findPrivatePlaces(input.shader, places));
            for (const auto& [product, sum, numberSource, productSource] : places) {
                ztSL_INSTRUCTION& adding = merged_->code[input.firstInstruction + sum];
                if (adding.opcode != ztSL_ADD) continue;  // of an entry part
                const uint32_t index = input.firstInstruction + product;
                const sl::Target scaled = sl::targetOf(merged_->code[index]);
                const sl::Target own = code.newTemp(scaled.format, scaled.enable);
                code.before(index).emit(ztSL_MUL, own,
                                        sl::sourceOf(merged_->code[index], numberSource),
                                        sl::constant(merged_->privateMemorySize));
                sl::Source source = sl::sourceOf(adding, productSource);
                source.setNumber(own.number());
                sl::setSource(adding, productSource, source);
                const sl::Target place = sl::targetOf(adding);
                if (input.privateOffset)
                    code.after(input.firstInstruction + sum)
                        .emit(ztSL_ADD, place, place.read(), sl::constant(input.privateOffset));
            }
        }
        return code.finish();
    }

    // What the built-in library will define has no code yet, and is called by its label.
    ztSTATUS retargetCall(const sl::CodeOwners& owners, ztSL_INSTRUCTION& call) const {
        const ztFUNCTION* callee = owners.calleeOf(call);
        if (callee && names_.definitionOf(callee)) callee = names_.definitionOf(callee)->record;
        const sl::RoutineCopy* found =
            std::ranges::find(copies_, callee, &sl::RoutineCopy::original);
        if (found == copies_.end()) return ztSTATUS_INVALID_DATA;
        call.target.index = found->copy->codeLength ? found->copy->codeStart : found->copy->label;
        return ztSTATUS_OK;
    }

    // Labels are resolved on the way, so the result has none.
    ztSTATUS addCode(const sl::KernelInput& input) {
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
                input.isBase(inst.target.index)) {
                inst = {};
                continue;
            }
            TZC_TRY(_ztSHADER_RemapTempRegisters(input, inst, isInEntry));
            moveConstants(input, inst);
        }
        return ztSTATUS_OK;
    }

    // The ids of a work item are the same inputs for all.
    ztSTATUS ztSHADER_MergeAttributes(const sl::KernelInput& input) {
        const ztSHADER* from = input.shader;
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
        sl::remapSources(
            merged_, input.firstInstruction, ztSL_KIND_ATTRIBUTE,
            [&](uint32_t number) { return number < numbers.size() ? numbers[number] : number; });
        return ztSTATUS_OK;
    }

    std::span<sl::KernelInput> inputs_;
    const sl::KernelNames& names_;
    ztSHADER* merged_;
    sl::Scratch<uint32_t> temps_;  // the maps of all inputs
    sl::Scratch<sl::RoutineCopy> copies_;
    sl::KernelUniforms uniforms_{merged_};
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
    clone->compilerVersion = shader->compilerVersion;  // older ones are refused
    TZC_TRY(ztSHADER_LoadEx(clone, image.begin(), size));
    // The image also has the spare NOPs behind the code, and a reader takes them for code.
    clone->lastInstruction = static_cast<uint32_t>(codeOf(shader).size());
    sl::release(clone->source);  // which a program merged of several does not have either
    clone->sourceSize = 0;
    return ztSHADER_Pack(clone);
}

// Where the flags alone say that something cannot be defined anywhere.
bool lacksDefinitions(std::span<const sl::KernelInput> inputs) {
    uint32_t flags = 0, routineCount = 0, variableCount = 0;
    for (const sl::KernelInput& input : inputs) {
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
    sl::Scratch<sl::KernelInput> inputs;
    for (const ztSHADER* shader : Members<ztSHADER>(shaders, std::max(count, 0))) {
        TZC_TRY(checkNotDestroyed(shader));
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
