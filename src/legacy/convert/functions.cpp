// Functions, kernels and main. A parameter is a name for the temp of an argument, which the caller
// writes and reads itself.
//
// The register of a temp gets its type, precision and owner from the first of these that names it:
//
//     convertOutputs()        an output
//     convertVariables()      a variable
//     addWrittenRegisters()   the code that writes it; then it has no owner
//     convertArgument()       an argument, which also becomes the owner of a register that has none
//
// The owner is the symbol whose other registers an index can reach from there. So an argument that
// lies in an array leaves its register to that. The type of a register without an owner grows with
// what is written into it.
#include <bit>
#include <cstdio>

#include "legacy/convert/conversion.h"
#include "legacy/shader/shader.h"
#include "legacy/shader/temps.h"

namespace tzc::convert {
namespace {

// Flags that only converted functions have. They are stored with the shader, and not read here.
enum : uint32_t {
    kFunctionMangled = 0x8000,
    kFunctionFromLibrary = 0x10000,
    kFunctionUsesSampler = 0x40000,
};
// Below ztFUNCTION_FLAG_STATIC both sides number their flags alike.
constexpr uint32_t kSharedFunctionFlags = ztFUNCTION_FLAG_STATIC - 1;
constexpr FlagPair kFunctionFlags[] = {
    {ztFUNCTION_FLAG_STATIC, NUR_FUNCFLAG_STATIC},
    {ztFUNCTION_FLAG_EXTERN, NUR_FUNCFLAG_EXTERN},
    {ztFUNCTION_FLAG_MANGLED, kFunctionMangled},
    {ztFUNCTION_FLAG_FROM_LIBRARY, kFunctionFromLibrary},
    {ztFUNCTION_FLAG_PATCH_STUB, NUR_FUNCFLAG_FORCE_INLINE},
    {ztFUNCTION_FLAG_USES_SAMPLER, kFunctionUsesSampler},
};

// The parameter has the type of the argument's variable, or else what the temp is written as.
TZC_ERR convertArgument(Conversion& c, NUR_Function* function,
                        const ztFUNCTION_ARGUMENT& argument) {
    const uint32_t storage = argument.qualifier == ztARGUMENT_IN    ? NUR_STORAGE_INPARM
                             : argument.qualifier == ztARGUMENT_OUT ? NUR_STORAGE_OUTPARM
                                                                    : NUR_STORAGE_IOPARM;
    const uint32_t precision = translatePrecision(argument.precision);
    uint32_t typeId = c.typeOf(ztSL_FLOAT, std::bit_width(argument.enable));
    if (const ztVARIABLE* variable = variablesOf(c.shader).at(argument.variableIndex);
        variable && sl::hasTypeId(variable)) {
        TZC_TRY(translateType(variable->type, &typeId));
        typeId = _tzcConv_GetRegisterType(typeId);
        // An instruction names its texture or image, which only the caller knows.
        const uint32_t category = sl::typeInfoOf(variable).category;
        if (category >= ztCATEGORY_IMAGE && category <= ztCATEGORY_CL_SAMPLER)
            function->flags |= NUR_FUNCFLAG_INLINE;
    } else if (const NUR_Symbol* written = symbolIn(c.registers, argument.temp)) {
        typeId = written->typeId;
    }
    NUR_Symbol* reg;
    TZC_TRY(_tzcConv_GetTempVirReg(c, argument.temp, typeId, precision, &reg));

    char name[30];
    std::snprintf(name, sizeof name, "@param_%d", static_cast<int>(function->parameters.count));
    uint32_t id;
    TZC_TRY(NUR_Function_AddParameter(function, name, typeId, storage, &id));
    NUR_Symbol* parameter = NUR_Function_GetSymFromId(function, id);
    parameter->firstVirReg = argument.temp;
    parameter->precision = precision;
    if (argument.flags & ztARGUMENT_FLAG_PRECISE) reg->flags |= NUR_SYMFLAG_PRECISE;
    // It stays with its array, input or output. The parameter then has no end, which counts as one
    // register.
    if (reg->variableId != NUR_NONE) return TZC_OK;
    reg->storageClass = storage;
    parameter->endVirReg = argument.temp + 1;
    reg->variableId = id;
    reg->regOffset = 0;
    reg->functionId = function->symbolId;
    return TZC_OK;
}

TZC_ERR convertKernelInfo(Conversion& c, const ztKERNEL_FUNCTION* kernel, NUR_Function* function) {
    TZC_MM* mm = &c.nur->pool.mm;
    auto* info = static_cast<NUR_KernelInfo*>(tzcMM_Alloc(mm, sizeof(NUR_KernelInfo)));
    if (!info) return TZC_ERR_OUT_OF_MEMORY;
    *info = {};
    info->nameId = symbolAt(c.nur, function->symbolId)->nameId;
    info->localMemorySize = kernel->localMemorySize;
    info->samplerArgCount = kernel->samplerArgumentCount;
    info->isMain = kernel->isMain;
    NUR_IdList* arguments = &info->uniformArgs;
    NUR_ValueList* samplers = &info->imageSamplers;
    NUR_ValueList* properties = &info->properties;
    TZC_TRY(NUR_IdList_Init(mm, kernel->uniformArgumentCount, &arguments));
    TZC_TRY(NUR_ValueList_Init(mm, kernel->imageSamplerCount, sizeof(NUR_KernelImageSampler),
                               &samplers));
    TZC_TRY(NUR_ValueList_Init(mm, kernel->propertyCount, sizeof(NUR_KernelProperty), &properties));
    function->kernelInfo = info;

    if (kernel == c.shader->currentKernelFunction) {
        c.nur->kernelFunction = function;
        c.nur->kernelNameId = info->nameId;
        for (const ztUNIFORM* uniform : uniformArgumentsOf(kernel))
            if (auto* symbol = symbolIn(c.uniforms, sl::uniformPosition(c.shader, uniform->index)))
                TZC_TRY(NUR_IdList_Add(arguments, symbol->id));
    }
    for (const ztIMAGE_SAMPLER& pair :
         std::span(kernel->imageSamplers, kernel->imageSamplerCount)) {
        NUR_KernelImageSampler element = {};
        element.imageNumber = pair.image;
        element.isConstSampler = pair.isConstantSampler != 0;
        element.sampler = pair.sampler;
        TZC_TRY(NUR_ValueList_Add(samplers, &element));
    }
    const uint32_t* values = kernel->propertyValues;
    for (const ztKERNEL_PROPERTY& property : std::span(kernel->properties, kernel->propertyCount)) {
        NUR_KernelProperty element = {property.type, std::min(property.valueCount, 3u), {}};
        std::copy_n(values, element.valueCount, element.values);
        values += property.valueCount;
        TZC_TRY(NUR_ValueList_Add(properties, &element));
    }
    return TZC_OK;
}

// Behind its body a kernel has an entry part, which moves the arguments into their temps and calls
// the body (docs/legacy.md). That is for the kernel which the driver starts, whose code is main. A
// kernel that another one calls gets its arguments from the caller, so its entry part is left out.
void setOwner(Conversion& c, const ztFUNCTION* routine, NUR_Function* owner) {
    const uint32_t end = std::min(sl::codeEndOf(routine), c.places.size() - 1);
    for (uint32_t index = routine->codeStart; index < end; ++index)
        c.places[index].owner = index < sl::bodyEndOf(routine) ? owner : nullptr;
}

TZC_ERR convertRoutine(Conversion& c, const ztFUNCTION* routine) {
    const ztKERNEL_FUNCTION* kernel = sl::asKernel(routine);
    const bool isUnused =
        kernel && kernel != c.shader->currentKernelFunction && !kernel->isCalledByKernel;
    if (isUnused || routine->flags & ztFUNCTION_FLAG_NOT_CALLED) {
        setOwner(c, routine, nullptr);
        return TZC_OK;
    }
    NUR_Function* function;
    const bool isKernel = kernel != nullptr;
    TZC_ERR err = NUR_Shader_AddFunction(c.nur, isKernel, routine->name, NUR_TYPE_VOID, &function);
    if (err == TZC_ERR_ALREADY_PRESENT) {
        uint32_t nameId;
        TZC_TRY(NUR_Shader_AddString(c.nur, routine->name, &nameId));
        TZC_TRY(_tzcConv_AddDecoratedName(c, nameId, "$$", routine->label, &nameId));
        err = NUR_Shader_AddFunction(c.nur, isKernel, textAt(c.nur, nameId), NUR_TYPE_VOID,
                                     &function);
    }
    TZC_TRY(err);
    function->flags |=
        (routine->flags & kSharedFunctionFlags) | translateFlags(routine->flags, kFunctionFlags);
    function->firstTemp = routine->firstTemp;
    function->tempCount = routine->tempCount;
    function->debugInfo = c.shader->debugInfo;
    if (routine->debugEntry != UINT16_MAX) function->debugEntry = routine->debugEntry;
    TZC_TRY(c.functions.set(routine, function));
    if (kernel && kernel->isMain) {
        // Its code is main's, and so its temps are no parameters.
        function->flags |= NUR_FUNCFLAG_MAIN_KERNEL;
        c.main->debugEntry = function->debugEntry;
        return TZC_OK;
    }
    for (const ztFUNCTION_ARGUMENT& argument : argumentsOf(routine))
        if (argument.temp < c.temps.size()) c.temps[argument.temp].isArgument = true;
    setOwner(c, routine, function);
    return TZC_OK;
}

void findUsers(Conversion& c) {
    const CodePlace* place = c.places.begin();
    for (const ztSL_INSTRUCTION& inst : codeOf(c.shader)) {
        NUR_Function* function = place++->owner;
        if (!function) continue;
        for (const sl::TempUse& use : sl::tempsOf(inst)) {
            if (use.role == sl::Role::Named) continue;
            TempFacts& facts = c.temps[use.temp + use.offset];
            if (!facts.user) facts.user = function;
            if (facts.user != function) facts.hasSeveralUsers = true;
            if (use.place >= sl::Place::Source0Index && use.place <= sl::Place::TargetIndex)
                facts.indices |= use.components;
        }
    }
}

void raisePrecision(NUR_Symbol* symbol, uint32_t precision) {
    if (symbol->precision == NUR_PRECISION_ANY ||
        (precision != NUR_PRECISION_ANY && precision > symbol->precision))
        symbol->precision = precision;
}

// An operand such as t2[t1.x] does not say whether t1.x holds an integer or a float: the type of
// the register does. Only what writes the index counts, since other components may hold the other
// kind. An index that is written as both is an integer:
//
//     MOV t1.x, 0.0         a counter that starts with the constant 0.0
//     ADD t1.x, t1.x, 1
void typeIndex(TempFacts& facts, const sl::Target& target, uint32_t writtenTypeId,
               NUR_Symbol* reg) {
    if (!(facts.indices & target.enable) || target.packedCount) return;
    if (!sl::isFloat(target.format))
        facts.hasIntegerIndex = true;
    else if (facts.hasIntegerIndex)
        return;
    reg->typeId = NUR_TypeId_ComposeNonOpaqueType(builtinType(writtenTypeId).componentTypeId,
                                                  builtinType(reg->typeId).componentCount, 1);
}

// A register is as wide and as precise as its writers.
TZC_ERR addWrittenRegisters(Conversion& c) {
    const CodePlace* place = c.places.begin();
    for (const ztSL_INSTRUCTION& inst : codeOf(c.shader)) {
        const sl::Role role = sl::roleOf(inst);
        if (!place++->owner || (role != sl::Role::Written && role != sl::Role::Updated)) continue;
        const sl::Target target = sl::targetOf(inst);
        ztSHADER_UpdateTempCount(c.shader, target.index);  // a loaded shader may say fewer
        const uint32_t count =
            target.packedCount ? target.packedCount : std::bit_width(target.enable);
        const uint32_t typeId =
            c.typeOf(target.format, count, target.packedCount && c.countsArePacked);
        const uint32_t precision = translatePrecision(target.precision);
        NUR_Symbol* reg;
        TZC_TRY(
            _tzcConv_GetTempVirReg(c, target.number() + target.offset(), typeId, precision, &reg));
        const bool isInterface =
            reg->storageClass >= NUR_STORAGE_IN && reg->storageClass <= NUR_STORAGE_INOUT;
        if (!isInterface) raisePrecision(reg, precision);
        if (reg->variableId != NUR_NONE) continue;
        typeIndex(c.temps[target.number() + target.offset()], target, typeId, reg);
        const NUR_BuiltinTypeInfo& type = builtinType(reg->typeId);
        if (type.componentCount < count)
            reg->typeId = target.packedCount
                              ? typeId
                              : NUR_TypeId_ComposeNonOpaqueType(type.componentTypeId, count, 1);
    }
    return TZC_OK;
}

}  // namespace

TZC_ERR convertFunctions(Conversion& c) {
    TZC_TRY(NUR_Shader_AddFunction(c.nur, /*isKernel=*/false, "main", NUR_TYPE_VOID, &c.main));
    c.main->flags |= NUR_FUNCFLAG_MAIN;
    c.main->debugInfo = c.shader->debugInfo;
    TZC_TRY(c.places.resize(codeOf(c.shader).size() + 1, {c.main, nullptr}));
    for (const ztFUNCTION* routine : routinesOf(c.shader)) TZC_TRY(convertRoutine(c, routine));
    findUsers(c);
    return TZC_OK;
}

TZC_ERR convertParameters(Conversion& c) {
    // These come first: an argument without a variable takes the type of its register.
    TZC_TRY(addWrittenRegisters(c));
    for (const auto& [routine, function] : c.functions) {
        const ztKERNEL_FUNCTION* kernel = sl::asKernel(routine);
        if (kernel) TZC_TRY(convertKernelInfo(c, kernel, function));
        if (kernel && kernel->isMain) continue;
        for (const ztFUNCTION_ARGUMENT& argument : argumentsOf(routine))
            TZC_TRY(convertArgument(c, function, argument));
    }
    return TZC_OK;
}

}  // namespace tzc::convert
