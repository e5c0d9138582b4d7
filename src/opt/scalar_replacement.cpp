// An array in registers of which every access names one element becomes a variable for each element
// that is named, so that the elements no longer have to lie side by side: a[0] and a[2] become a$0
// and a$2. An access that may touch any element makes the array *dynamic*, and it stays.
#include "nur/shader/debugged.h"
#include "nur/symbol/names.h"
#include "nur/symbol/reg_symbol.h"
#include "opt/common/code.h"
#include "opt/common/trace.h"
#include "opt/common/variables.h"
#include "opt/passes.h"
#include "support/map.h"
#include "tzc/nur/create.h"
#include "tzc/nur/dump.h"
#include "tzc/nur/type.h"

using namespace tzc;

namespace {

enum : uint32_t {
    kTraceInput = 0x1,
    kTraceOutput = 0x2,
    kTraceFunctions = 0x4,
    kTraceArrays = 0x10,
};

constexpr uint32_t kMaxElements = 64;  // each has a bit in a word

struct TZC_SCL_ARRAY_INFO {
    uint32_t elementTypeId;
    uint32_t regsPerElement;
    bool isDynamic;
    uint64_t elements;                    // a bit for each that is named
    NUR_Symbol* variables[kMaxElements];  // that take their places
};

// An operand that names one register of an array.
struct Access {
    NUR_Operand* operand;
    NUR_Symbol* array;
    uint32_t offset;  // in registers
};

struct Context {
    explicit Context(TZC_PASS_WORKER* worker)
        : shader(shaderOf(worker)), trace(worker), arrays(worker->mm), accesses(worker->mm) {}

    NUR_Shader* shader;
    Trace trace;
    Map<NUR_Symbol*, TZC_SCL_ARRAY_INFO> arrays;
    Vector<Access> accesses;
};

bool isArrayType(const NUR_Shader* shader, uint32_t typeId) {
    const NUR_Type* type = typeAt(shader, typeId);
    return type && type->kind == NUR_TYPEKIND_ARRAY;
}

// Whether the array was a member of a struct that has been taken apart: an index may lead from one
// member to the next, so each of them owns the registers of those behind it too.
bool isJoined(const NUR_Shader* shader, const NUR_Symbol* array) {
    const NUR_Symbol* before = NUR_Shader_FindVirRegSymbol(shaderOf(array), array->firstVirReg - 1);
    return regCountOfVariable(array) > NUR_Symbol_GetVirRegCount(shader, array) ||
           (before && before->endVirReg > array->firstVirReg);
}

// The array that the symbol is, or is a register of, unless somebody outside the code sees it.
NUR_Symbol* privateArrayOf(const NUR_Shader* shader, NUR_Symbol* symbol) {
    if (symbol && symbol->kind == NUR_SYM_VIRREG) symbol = variableOf(symbol);
    if (!symbol || symbol->kind != NUR_SYM_VARIABLE || !isArrayType(shader, symbol->typeId))
        return nullptr;
    const uint32_t storage = symbol->storageClass;
    const bool isPrivate = storage == NUR_STORAGE_NONE || storage == NUR_STORAGE_LOCAL ||
                           (storage == NUR_STORAGE_GLOBAL && !awaitsCallers(shader));
    return isPrivate && regCountOfVariable(symbol) && !isDebugged(shader, symbol->firstVirReg) &&
                   !isJoined(shader, symbol)
               ? symbol
               : nullptr;
}

// Null when memory is out.
TZC_SCL_ARRAY_INFO* TZC_SCL_GetArrayInfo(Context& context, NUR_Symbol* array) {
    if (TZC_SCL_ARRAY_INFO* info = context.arrays.find(array)) return info;
    const NUR_Type* element =
        typeAt(context.shader, typeAt(context.shader, array->typeId)->baseTypeId);
    const uint32_t regs = NUR_Type_GetVirRegCount(context.shader, element, kOwnLength);
    // Elements that take no register have nothing to split.
    return context.arrays.set(array, {element->typeId, regs, !regs}) ? nullptr
                                                                     : context.arrays.find(array);
}

// COPY takes a whole array; LDARR and STARR choose an element when the shader runs.
bool namesOneRegister(const NUR_Shader* shader, NUR_Inst* inst, NUR_Operand* operand,
                      const TZC_SCL_ARRAY_INFO& info) {
    if (!hasRegNumber(operand) || hasRunTimeIndex(operand) || inst->opcode == NUR_OP_COPY ||
        (inst->opcode == NUR_OP_LDARR && operand == inst->src[0]) ||
        (inst->opcode == NUR_OP_STARR && operand->isDest)) {
        return false;
    }
    if (isArrayType(shader, operand->typeId))
        return operand->isImmediateIndex && info.regsPerElement == 1;
    return fitsOneRegister(operand->typeId);
}

TZC_ERR TZC_SCL_CollectOperand(Context& context, NUR_Inst* inst, NUR_Operand* operand) {
    if (!namesSymbol(operand->kind)) return TZC_OK;
    // An array that serves as an index is left alone.
    if (isIndexedByRegister(operand)) {
        if (NUR_Symbol* index =
                privateArrayOf(context.shader, symbolAt(context.shader, indexSymbolId(operand)))) {
            TZC_SCL_ARRAY_INFO* info = TZC_SCL_GetArrayInfo(context, index);
            if (!info) return TZC_ERR_OUT_OF_MEMORY;
            info->isDynamic = true;
        }
    }
    NUR_Symbol* array = privateArrayOf(context.shader, operand->symbol);
    if (!array) return TZC_OK;
    TZC_SCL_ARRAY_INFO* info = TZC_SCL_GetArrayInfo(context, array);
    if (!info) return TZC_ERR_OUT_OF_MEMORY;
    // subIndex: a register within the element, as a column of a matrix is.
    const uint32_t offset = regOf(operand) - array->firstVirReg + operand->subIndex +
                            static_cast<uint32_t>(operand->index);
    info->isDynamic = info->isDynamic || !namesOneRegister(context.shader, inst, operand, *info) ||
                      offset / info->regsPerElement >= kMaxElements;
    if (info->isDynamic) return TZC_OK;
    info->elements |= uint64_t{1} << offset / info->regsPerElement;
    return context.accesses.push({operand, array, offset});
}

TZC_ERR collect(Context& context, const NUR_Function* function) {
    context.trace.show(kTraceFunctions, "Input function:", function);
    TZC_ERR err = TZC_OK;
    for (NUR_Inst* inst : instsOf(function)) {
        forEachOperand(inst, [&](NUR_Operand* operand) {
            if (!err) err = TZC_SCL_CollectOperand(context, inst, operand);
        });
    }
    return err;
}

void traceArray(const Trace& trace, const NUR_Symbol* array, const TZC_SCL_ARRAY_INFO& info) {
    if (!trace.has(kTraceArrays)) return;
    (void)NUR_Symbol_Dump(trace.dumper(), array, /*flags=*/0);
    trace.print(kTraceArrays, "dynamic indexing: %s", info.isDynamic ? "true" : "false");
    trace.show(kTraceArrays, "constantly indexed symbols:\n");
    for (uint32_t i = 0; i < kMaxElements; ++i) {
        if (info.elements >> i & 1) trace.print(kTraceArrays, "%d ", i);
    }
    trace.show(kTraceArrays, "new symbols:\n");
}

// Adds the variable that takes the place of one element.
TZC_ERR addElement(NUR_Shader* shader, const NUR_Symbol* array, TZC_SCL_ARRAY_INFO& info,
                   uint32_t index) {
    const NUR_Type* type = typeAt(shader, info.elementTypeId);
    uint32_t nameId, id;
    TZC_TRY(addFormattedString(shader, &nameId, "%s$%u", textAt(shader, array->nameId), index));
    TZC_TRY(array->flags & NUR_SYMFLAG_LOCAL
                ? NUR_Function_AddLocalVariable(array->ownerFunction, textAt(shader, nameId),
                                                type->typeId, &id)
                : NUR_Shader_AddSymbol(shader, NUR_SYM_VARIABLE, nameId, type, array->storageClass,
                                       &id));
    NUR_Symbol* variable = id & NUR_ID_LOCAL ? NUR_Function_GetSymFromId(array->ownerFunction, id)
                                             : symbolAt(shader, id);
    variable->precision = array->precision;
    allocateRegs(variable, info.regsPerElement);
    for (uint32_t i = 0; i < info.regsPerElement; ++i) {
        NUR_Symbol* reg;
        TZC_TRY(addRegSymbol(variable, i, NUR_Type_GetVirRegType(shader, type, i)->typeId, &reg));
    }
    info.variables[index] = variable;
    return TZC_OK;
}

void rewrite(NUR_Shader* shader, const Access& access, const TZC_SCL_ARRAY_INFO& info) {
    const NUR_Symbol* variable = info.variables[access.offset / info.regsPerElement];
    NUR_Operand* operand = access.operand;
    operand->symbol = NUR_Shader_FindVirRegSymbol(
        shader, variable->firstVirReg + access.offset % info.regsPerElement);
    operand->indexWord = 0;
    if (isArrayType(shader, operand->typeId)) operand->typeId = info.elementTypeId;
}

}  // namespace

void TZC_SCL_GetPassProp(TZC_PASS_PROPERTY* property, void*) {
    property->memoryKind = TZC_PASS_MEMORY_PRIVATE;
    property->levelMask = TZC_PASS_LEVEL_LOW;
    property->optionKind = TZC_OPTION_SCL;
}

uint32_t TZC_SCL_NeedRun(TZC_PASS_WORKER*) {
    return 1;
}

TZC_ERR TZC_SCL_Perform(TZC_PASS_WORKER* worker) {
    Context context(worker);
    NUR_Shader* shader = context.shader;
    context.trace.show(kAnyTrace, kEquals, "Scalarization", kEquals);
    context.trace.shader(kTraceInput, "Input shader:");
    for (const NUR_Function* function : functionsOf(shader)) TZC_TRY(collect(context, function));
    for (auto& [array, info] : context.arrays) {
        traceArray(context.trace, array, info);
        for (uint32_t i = 0; i < kMaxElements && !info.isDynamic; ++i) {
            if (info.elements >> i & 1) TZC_TRY(addElement(shader, array, info, i));
        }
    }
    for (const Access& access : context.accesses) {
        const TZC_SCL_ARRAY_INFO& info = *context.arrays.find(access.array);
        if (info.isDynamic) continue;
        rewrite(shader, access, info);
        report(worker, TZC_PASS_SPOILS_DEF_USE);
    }
    for (const NUR_Function* function : functionsOf(shader))
        context.trace.show(kTraceFunctions, "Output function:", function);
    context.trace.dump(kTraceOutput, "After scalar replacement.");
    return TZC_OK;
}
