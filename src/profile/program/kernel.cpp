// The pass that completes a kernel's profile: its properties, its memory, and where each argument
// goes.
#include <cstring>

#include "codegen/uniforms/layout.h"
#include "nur/refusal.h"
#include "profile/passes.h"
#include "profile/program/record.h"
#include "profile/sep/generate.h"
#include "tzc/nur/dump.h"
#include "tzc/nur/query.h"

using namespace tzc;

namespace {

// Gives kUnassigned both for a symbol that has no uniform and for a uniform that carries no
// argument number.
uint32_t argumentNumberOf(const NUR_Symbol* symbol) {
    const NUR_Uniform* uniform = uniformOf(symbol);
    return uniform && uniform->bindingKey != kNoArgument ? uniform->bindingKey : kUnassigned;
}

// Each has the slot of its type.
TZC_ERR copyProperties(const NUR_ValueList& list, Kep* kep) {
    const auto* properties = static_cast<const NUR_KernelProperty*>(list.elements);
    // An empty list passes whatever its pointer and element size are. Any other must have elements
    // of exactly this record's size, or the cast above would read them wrongly.
    if (list.count && (!properties || list.elementSize != sizeof *properties)) {
        return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                          "the kernelInfo has a list of properties that is none: it must be all "
                          "zero but for what its front end knows");
    }
    for (const NUR_KernelProperty& property : std::span(properties, list.count)) {
        // The type is the index into the profile's array, so a type beyond its end is passed over
        // without an error. If a type comes twice, the later one wins.
        if (property.type >= std::size(kep->properties)) continue;
        TZC_KEP_PROPERTY& copy = kep->properties[property.type];
        // Values beyond the room in the copy are cut off, and countOfValues tells how many were
        // kept. The assignment also zeroes the rest.
        copy = {property.type, std::min<uint32_t>(property.valueCount, std::size(copy.values))};
        std::copy_n(property.values, copy.countOfValues, copy.values);
    }
    return TZC_OK;
}

// Makes a copy because the profile outlives the shader. What an earlier run left is released
// first, and the size is set only once there is memory, so it never speaks of bytes that are not
// there.
TZC_ERR copyConstantMemory(const NUR_Shader* shader, Kep* kep) {
    releaseOwned(kep->constantMemory, kep->constantMemorySize);
    if (!shader->constMemorySize) return TZC_OK;
    kep->constantMemory = hepAllocate<uint8_t>(shader->constMemorySize);
    if (!kep->constantMemory) return TZC_ERR_OUT_OF_MEMORY;
    kep->constantMemorySize = shader->constMemorySize;
    std::copy_n(shader->constMemory, shader->constMemorySize, kep->constantMemory);
    return TZC_OK;
}

// The type as the source names it: a pointer that only stands for a value is not shown.
uint32_t declaredTypeOf(const NUR_Shader* shader, const NUR_Symbol* symbol) {
    constexpr uint32_t kDeclaredAsPointer = 0x2;
    const NUR_Uniform* uniform = symbol->uniform;
    // The uniform's own type goes before that of the symbol. Both 0 and NUR_NONE mean that it has
    // none.
    const uint32_t typeId =
        uniform->typeId && uniform->typeId != NUR_NONE ? uniform->typeId : symbol->typeId;
    const NUR_Type* type = typeAt(shader, typeId);
    // With isPointer 1, a pointer to float4 is shown as float4; with 3, which has the bit 0x2, it
    // is shown as the pointer.
    const bool isHidden =
        type && type->kind == NUR_TYPEKIND_POINTER && !(uniform->isPointer & kDeclaredAsPointer);
    return isHidden ? type->baseTypeId : typeId;
}

// Narrower than the local of the same name in needsNumber(): push constants and block addresses do
// not count here.
bool isDeclared(const NUR_Symbol* symbol) {
    return symbol->kind == NUR_SYM_UNIFORM && symbol->storageClass == NUR_UNIFORM_PLAIN &&
           !(symbol->flags & NUR_SYMFLAG_COMPILER_GEN);
}

// Whether only an argument's number could tell the driver what belongs there. A sampler alone may
// be a constant of the program.
bool needsNumber(const NUR_Symbol* symbol, bool hasRegisters) {
    const bool isDeclared = symbol->storageClass == NUR_UNIFORM_PLAIN ||
                            symbol->storageClass == NUR_UNIFORM_PUSH_CONSTANT ||
                            isBlockAddress(symbol);
    if (!isDeclared || symbol->flags & (NUR_SYMFLAG_COMPILER_GEN | NUR_UNIFLAG_INITIALIZED) ||
        typeInsideArrays(shaderOf(symbol), symbol->typeId)->typeId == NUR_TYPE_SAMPLER)
        return false;
    // A plain value matters once it has registers. Anything else, such as the address of a block,
    // matters if the code reads it.
    const bool isValue = symbol->kind == NUR_SYM_UNIFORM && !isBlockAddress(symbol);
    return isValue ? hasRegisters : isReadByCode(symbol);
}

void warnOfLostArgument(const NUR_Symbol* symbol) {
    if (isBlockAddress(symbol))
        TZC_WARN(TZC_ERR_INVALID_DATA,
                 "'%s' of the kernel has no memory: a buffer is an argument, whose uniform has a "
                 "bindingKey, and nurSymbolSetSharedMemory gives a block that of a work group",
                 nameOf(declaredFor(symbol)));
    else
        TZC_WARN(TZC_ERR_INVALID_DATA,
                 "the kernel reads '%s', which is no argument: its uniform has no bindingKey",
                 nameOf(symbol));
}

// The driver goes by what the front end says of a pointer. A legacy kernel has a record of its own.
TZC_ERR checkPointer(const NUR_Symbol* argument) {
    if (shaderOf(argument)->clientKind != NUR_CLIENT_VK || argument->kind != NUR_SYM_UNIFORM)
        return TZC_OK;
    // Any bit of isPointer makes it a pointer here, not just the one that declaredTypeOf() tests.
    // A mismatch with the address space only warns; a pointer of a float type is refused below.
    const bool isPointer = argument->uniform->isPointer,
               hasSpace = argument->addressSpace != NUR_ADDRSPACE_NONE;
    if (isPointer != hasSpace) {
        TZC_WARN(TZC_ERR_INVALID_DATA, "the kernel's argument '%s' has %s", nameOf(argument),
                 isPointer ? "isPointer in its uniform, and no addressSpace"
                           : "an addressSpace, and no isPointer in its uniform");
    }
    if (!isPointer || !(typeFlagsOf(argument->typeId) & NUR_BUILTIN_FLOAT)) return TZC_OK;
    return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                      "the kernel's argument '%s' is a pointer of the type %s, and must be uint",
                      nameOf(argument), typeInfo(argument->typeId).name);
}

// Further uniforms of one argument are the compiler's variants of it.
TZC_ERR checkVariant(const NUR_Symbol* symbol, const TZC_KEP_ARGUMENT& argument) {
    // What the compiler made may share the number under any name. A declared uniform may do so
    // only under the name that the argument already has.
    if (!isDeclared(symbol) || !std::strcmp(nameOf(symbol), argument.name)) return TZC_OK;
    return TZC_REFUSE(TZC_ERR_INVALID_DATA, "'%s' and '%s' are both argument %u of the kernel",
                      argument.name, nameOf(symbol), argument.number);
}

// Describes the argument of this symbol, once. The symbol must have a number: kUnassigned + 1
// would wrap to 0 and spoil the count of entries to add.
TZC_ERR tzcKEP_AddArgument(const NUR_Symbol* symbol, NUR_Shader* shader, Kep* kep) {
    const uint32_t number = argumentNumberOf(symbol);
    // Numbers may come in any order. If there is 1 entry and number 3 comes, 3 are added, and 1
    // and 2 stay zeroed until their own uniforms come.
    if (number >= kep->countOfArguments &&
        !appendOwned(kep->arguments, kep->countOfArguments, number + 1 - kep->countOfArguments)) {
        return TZC_ERR_OUT_OF_MEMORY;
    }
    TZC_KEP_ARGUMENT& argument = kep->arguments[number];
    // A name marks an entry as filled, so the first uniform of an argument describes it. Later
    // ones are only checked, which also keeps the counts of images and samplers from rising twice.
    if (argument.name) return checkVariant(symbol, argument);
    TZC_TRY(checkPointer(symbol));
    argument = {
        .number = number,
        .isImage = isImage(symbol),
        .isSampler = symbol->kind == NUR_SYM_SAMPLER || symbol->kind == NUR_SYM_SAMPLER_T,
        .isPointerArgument = symbol->uniform->isPointer != 0,
        .type = symbol->typeId,
        .addressSpace = symbol->addressSpace,
        .typeQualifier = symbol->qualifier,
        .typeQualifierCopy = symbol->qualifier,
        .name = copyOwnedText(textAt(shader, symbol->nameId)),
    };
    if (!argument.name) return TZC_ERR_OUT_OF_MEMORY;
    kep->countOfImageArguments += argument.isImage;
    kep->countOfSamplerArguments += argument.isSampler;

    char typeName[1000];  // a longer one is left out
    // A result other than 0 is a failure, such as a text that does not fit. It is no error for the
    // kernel: typeName then stays null.
    if (NUR_Type_DumpToString(shader, declaredTypeOf(shader, symbol), typeName, sizeof typeName)) {
        return TZC_OK;
    }
    argument.typeName = copyOwnedText(typeName);
    return argument.typeName ? TZC_OK : TZC_ERR_OUT_OF_MEMORY;
}

// Adds a record for each image uniform that has registers, so variants of one argument have
// several. countOfImages can thus differ from countOfImageArguments.
TZC_ERR addImage(const NUR_Shader* shader, const NUR_Symbol* symbol, Kep* kep) {
    TZC_KEP_IMAGE_ARGUMENT* entry = appendOwned(kep->images, kep->countOfImages);
    if (!entry) return TZC_ERR_OUT_OF_MEMORY;
    const auto& image = symbol->uniform->image;
    const NUR_Symbol* sampler = symbolAt(shader, image.samplerId);
    entry->imageNumber = argumentNumberOf(symbol);
    // An image without a number of its own takes that of the image it names as its first.
    if (entry->imageNumber == kUnassigned) {
        entry->imageNumber = argumentNumberOf(symbolAt(shader, image.firstImageId));
    }
    entry->hasNoSampler = !sampler;
    entry->samplerNumber = argumentNumberOf(sampler);
    // The code was made for this value of the sampler. Drivers look for it in one of two words.
    (sampler ? entry->pairedSamplerWord : entry->ownSamplerWord) = image.boundSampler;
    entry->descriptor = subArrayOf(kep->sep, symbol);
    // The description is copied as plain bytes, so both sides must have the same size.
    static_assert(sizeof entry->imageInfo == sizeof image.desc);
    std::memcpy(entry->imageInfo, &image.desc, sizeof image.desc);
    return TZC_OK;
}

// Does two things apart from each other: it describes the argument if there is a number, and
// records where the value goes if there are registers. An argument that the code does not use is
// therefore still listed, but has no place.
TZC_ERR addUniform(NUR_Shader* shader, const NUR_Symbol* symbol, Kep* kep) {
    const uint32_t number = argumentNumberOf(symbol);
    TZC_CONST_SUB_ARRAY_MAPPING* registers = subArrayOf(kep->sep, symbol);
    if (number != kUnassigned)
        TZC_TRY(tzcKEP_AddArgument(symbol, shader, kep));
    else if (needsNumber(symbol, registers))
        warnOfLostArgument(symbol);
    if (!registers) {
        if (NUR_Shader_IsDumpEnabled(shader)) ztoOS_Print("skip name id = %d", symbol->nameId);
    } else if (isImage(symbol)) {
        return addImage(shader, symbol, kep);
    } else if (number != kUnassigned) {
        TZC_KEP_CONSTANT_ARGUMENT* entry = appendOwned(kep->constants, kep->countOfConstants);
        if (!entry) return TZC_ERR_OUT_OF_MEMORY;
        *entry = {number, registers};
    } else if (symbol->storageClass == NUR_UNIFORM_PRINTF_ADDRESS) {
        kep->usesPrintf = 1;
    } else if (NUR_Shader_IsDumpEnabled(shader)) {
        ztoOS_Print("skip symbol with hw location, name id = %d", symbol->nameId);
    }
    return TZC_OK;
}

}  // namespace

void TZC_KEPGEN_GetPassProp(TZC_PASS_PROPERTY* property, void*) {
    property->levelMask |= TZC_PASS_LEVEL_LAST;
}

uint32_t TZC_KEPGEN_NeedRun(TZC_PASS_WORKER*) {
    return 1;
}

TZC_ERR TZC_KEPGEN_Perform(TZC_PASS_WORKER* worker) {
    Kep* kep = static_cast<Kep*>(worker->passData);
    NUR_Shader* shader = shaderOf(worker);
    const NUR_Function* kernel = shader->kernelFunction;
    // Comes before the check of the kernel, so a shader without a valid profile passes even if it
    // has no kernelInfo.
    if (!kep || !tzcIsValidSEP(&kep->sep)) return TZC_OK;  // nothing to complete
    if (!kernel || !kernel->kernelInfo) {
        return TZC_REFUSE(TZC_ERR_INVALID_DATA,
                          "the shader has no kernelFunction, or that has no kernelInfo");
    }

    TZC_TRY(copyProperties(kernel->kernelInfo->properties, kep));
    kep->privateMemorySize = shader->privateMemorySize;
    TZC_TRY(copyConstantMemory(shader, kep));
    // The order of the uniforms counts: the first with a given number describes that argument. An
    // error ends the walk and leaves in the profile what was added so far.
    for (uint32_t id : idsOf(shader->uniforms))
        TZC_TRY(addUniform(shader, symbolAt(shader, id), kep));
    return TZC_OK;
}
