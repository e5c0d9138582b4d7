/*
 * Decides whether a shader that was read from a file holds together well enough for code that
 * follows its ids and pointers without looking. checkLoadedShader has the types measured first,
 * then goes through constants, symbols, lists and function bodies, and the first thing that does
 * not hold ends the check with kDamaged. The order counts: symbol checks index the measured types,
 * and later checks follow ids and records that earlier ones have confirmed. List and operand walks
 * mark what they meet in spareBits, which must be 0 at the start and is cleared only when the walk
 * succeeds.
 */
#include "nur/binary/check.h"

#include <algorithm>

#include "hep.h"
#include "nur/binary/io.h"
#include "nur/code/intrinsics.h"
#include "nur/code/opcode_table.h"
#include "nur/symbol/reg_symbol.h"
#include "nur/type/table.h"
#include "support/io_buffer.h"
#include "support/try.h"
#include "tzc/nur/function.h"
#include "tzc/nur/shader.h"

using namespace tzc;

namespace {

// Types, operands and fields lie in one another. Whoever walks down relies on an end that is near.
constexpr uint32_t kMaxNesting = 256;

// ---- types

class TypeCheck {
  public:
    explicit TypeCheck(NUR_Shader* shader) : shader_(shader), types_(&shader->typeTable) {}
    TypeCheck(const TypeCheck&) = delete;
    ~TypeCheck() { (void)ztoOS_Free(nullptr, extents_); }

    // Fills extents_ with one entry per type id. It has to succeed before regCountOf is asked
    // anything.
    TZC_ERR run() {
        const uint32_t count = endId(shader_->typeTable);
        void* memory;
        // The product below is made in 32 bits. An Extent takes 8 bytes, so 536870912 types would
        // wrap to a request for 0 bytes.
        if (count > UINT32_MAX / sizeof(Extent)) return TZC_ERR_OUT_OF_MEMORY;
        TZC_TRY(tzcIO_AllocateMem(count * uint32_t{sizeof(Extent)}, &memory));
        extents_ = static_cast<Extent*>(memory);
        // Height 0 has to stand in each entry before the first measure, which takes any other
        // value for a result or for a type under way.
        std::fill_n(extents_, count, Extent{});
        for (uint32_t id = 0; id < count; ++id) {
            // A struct may have fields of types with higher ids, so measure can reach types that
            // isSound has not seen yet. That is why measure looks at fields and part ids again by
            // itself.
            if (!isSound(id) || !measure(id, 0)) return kDamaged;
        }
        return TZC_OK;
    }

    // No value of the type takes more registers.
    uint32_t regCountOf(uint32_t typeId) const { return extents_[typeId].regCount; }

  private:
    // The size of a type, measured with all types that its values consist of.
    struct Extent {
        uint16_t height;  // 0: not measured yet
        // The type itself plus the parts of its parts, counted again at each use: a struct with
        // two float fields has 3. The length of an array does not matter here.
        uint16_t partCount;
        uint32_t regCount;  // the largest number when there are more
    };
    // Stands in height while the parts of a type are being measured. Real heights end at
    // kMaxNesting + 1, so the two cannot be confused.
    static constexpr uint16_t kUnderWay = UINT16_MAX;

    // Looks at one type alone, without going into its fields. Builtin types and enums need nothing
    // more than the right id, structs need real field symbols, and all other kinds must be derived
    // from something.
    bool isSound(uint32_t id) const {
        const NUR_Type& type = types_[id];
        // Types are found by their place in the table, so the id in the record must be that place.
        if (type.typeId != id) return false;
        if (isBuiltinType(id) || type.kind == NUR_TYPEKIND_ENUM) return true;
        if (type.kind != NUR_TYPEKIND_STRUCT) return hasSoundBase(id) && hasSoundParameters(type);
        return std::ranges::all_of(fieldsOf(&type), [this](uint32_t fieldId) {
            const NUR_Symbol* field = symbolAt(shader_, fieldId);
            return field && field->kind == NUR_SYM_FIELD && field->fieldInfo;
        });
    }

    // Derived types are made after what they are made of.
    bool hasSoundBase(uint32_t id) const {
        // Each step goes to a lower id, so the walk can neither circle nor leave the table. The
        // limit is for long chains: 255 derived types on top of a struct pass, 256 do not.
        for (uint32_t steps = 0; steps < kMaxNesting; ++steps) {
            const NUR_Type& type = types_[id];
            switch (type.kind) {
                case NUR_TYPEKIND_POINTER:
                case NUR_TYPEKIND_ARRAY:
                case NUR_TYPEKIND_FUNCTION:
                case NUR_TYPEKIND_TYPEDEF:
                    // Equality is refused too, as a type that is its own base would keep the walk
                    // in place.
                    if (type.baseTypeId >= id) return false;
                    id = type.baseTypeId;
                    break;
                default:
                    // Something that is not derived ends the chain. With steps still 0 it is the
                    // type asked about, whose kind is then none that isSound knows.
                    return steps > 0;
            }
        }
        return false;
    }

    // Only function types have parameters to look at, and a missing list counts as none. A
    // parameter type must come before the function type, like a base.
    bool hasSoundParameters(const NUR_Type& type) const {
        return type.kind != NUR_TYPEKIND_FUNCTION || !type.parameters ||
               std::ranges::all_of(idsOf(*type.parameters),
                                   [&type](uint32_t id) { return id < type.typeId; });
    }

    // False for a type that contains itself, or too much.
    bool measure(uint32_t id, uint32_t depth) {
        // The entry serves as a memo: a type used by a hundred structs is measured once. The
        // reference stays good through the recursion because extents_ is not reallocated.
        Extent& extent = extents_[id];
        if (extent.height) return extent.height != kUnderWay;
        // Ends the recursion before the stack gets deep. The test of height at the end is still
        // needed, because a part measured earlier returns at once and adds its height without
        // adding depth.
        if (depth > kMaxNesting) return false;
        extent.height = kUnderWay;
        const NUR_Type& type = types_[id];
        uint32_t height = 0;
        uint32_t partCount = 1;
        // A type that is not builtin starts at 1 and adds its parts, so the result is an upper
        // bound rather than the exact number: an array of 4 elements with one register each gives
        // 1 + 4 * 1 = 5.
        uint64_t regCount = isBuiltinType(id) ? builtinType(id).regCount : 1;
        const auto add = [&](uint32_t partId, uint32_t times) {
            // NUR_NONE says that there is no part and adds nothing. Any other id without a type is
            // damage.
            if (!typeAt(shader_, partId)) return partId == NUR_NONE;
            if (!measure(partId, depth + 1)) return false;
            const Extent& part = extents_[partId];
            height = std::max<uint32_t>(height, part.height);
            partCount += part.partCount;
            // The product of two 32-bit numbers plus a third still fits in 64 bits, so nothing
            // wraps before the sum is cut to UINT32_MAX.
            regCount = std::min<uint64_t>(regCount + uint64_t{times} * part.regCount, UINT32_MAX);
            return partCount <= UINT16_MAX;  // the registers of a struct are counted in 16 bits
        };
        // Pointers and functions are left at one register and are not followed. So a struct may
        // hold a pointer to its own type, while a struct that holds itself by value meets
        // kUnderWay.
        if (type.kind == NUR_TYPEKIND_ARRAY || type.kind == NUR_TYPEKIND_TYPEDEF) {
            const uint32_t times = type.kind == NUR_TYPEKIND_ARRAY ? arrayLengthOf(&type) : 1;
            if (!add(type.baseTypeId, times)) return false;
        } else if (type.kind == NUR_TYPEKIND_STRUCT) {
            for (uint32_t fieldId : fieldsOf(&type)) {
                const NUR_Symbol* field = symbolAt(shader_, fieldId);
                if (!field || !add(field->typeId, 1)) return false;
            }
        }
        extent = {static_cast<uint16_t>(height + 1), static_cast<uint16_t>(partCount),
                  static_cast<uint32_t>(regCount)};
        // The parts may be up to 255 high. A float is 1 high, a struct of floats 2, and an array
        // of such structs 3.
        return height < kMaxNesting;
    }

    NUR_Shader* shader_;
    BlockTableView<NUR_Type> types_;
    // Owned: run allocates it and the destructor frees it, so a copy of the object would free the
    // same memory again. It is indexed by type id.
    Extent* extents_ = nullptr;
};

// ---- constants, symbols, lists

bool areConstantsSound(NUR_Shader* shader) {
    // Looking a constant up by its own id must lead back to the same record, which rules out ids
    // that are wrong or used twice.
    for (const NUR_Const& constant : BlockTableView<NUR_Const>(&shader->constTable)) {
        if (constantAt(shader, constant.id) != &constant || !typeAt(shader, constant.typeId)) {
            return false;
        }
    }
    return true;
}

// What a field lies in, found as NUR_Symbol_GetFieldVirRegIndex does.
const NUR_Symbol* containerOf(const NUR_Shader* shader, const NUR_Symbol* field) {
    // Without the NUR_ID_LOCAL bit the id belongs to the table of the shader; with it, the
    // function has to be found first.
    if (!(field->containerId & NUR_ID_LOCAL)) return symbolAt(shader, field->containerId);
    const NUR_Symbol* owner = symbolAt(shader, field->functionId);
    const NUR_Function* function =
        owner && owner->kind == NUR_SYM_FUNCTION ? owner->function : nullptr;
    // The second way to the function, for a local field whose functionId does not lead to one.
    if (!function && field->flags & NUR_SYMFLAG_LOCAL) function = field->ownerFunction;
    return function ? NUR_Function_GetSymFromId(function, field->containerId) : nullptr;
}

// Follows a field outwards until something that is not a field, or nothing, is found. Fields that
// contain each other in a circle would keep this going for ever; the limit turns them into a
// refusal.
bool isNestedTooDeep(const NUR_Shader* shader, const NUR_Symbol* symbol) {
    for (uint32_t steps = 0; symbol && symbol->kind == NUR_SYM_FIELD; ++steps) {
        if (steps > kMaxNesting) return true;
        symbol = containerOf(shader, symbol);
    }
    return false;
}

// The type id must have been found valid before, as isSymbolSound does, because regCountOf indexes
// with it unchecked.
bool areRegistersSound(const TypeCheck& types, const NUR_Symbol& variable) {
    const uint32_t first = variable.firstVirReg;
    if (first == NUR_NONE || variable.flags & NUR_SYMFLAG_NO_VIRREG) return true;
    // With each number at most 1048576, a first register plus the count of a type stays at or
    // below 2097152, far from wrapping in 32 bits.
    return first <= kMaxVirRegs && variable.endVirReg <= kMaxVirRegs &&
           types.regCountOf(variable.typeId) <= kMaxVirRegs;
}

// The number of a register must lead back to this very symbol, so two symbols cannot claim the
// same register.
bool isRegisterSound(NUR_Shader* shader, const NUR_Symbol& reg) {
    uint32_t id;
    (void)NUR_Shader_LookupVirRegSymId(shader, reg.regNumber, &id);
    // Null is fine only when the register names no variable; an id that leads nowhere, or to
    // something else, is refused.
    const NUR_Symbol* variable = variableOf(&reg);
    return id == reg.id && reg.regNumber < shader->nextVirReg && reg.endVirReg <= kMaxVirRegs &&
           (reg.variableId == NUR_NONE || (variable && variable->kind == NUR_SYM_VARIABLE));
}

// Kinds that registration gives a record.
bool needsRecord(const NUR_Symbol& symbol) {
    return hasUniform(&symbol) || symbol.kind == NUR_SYM_UBO || symbol.kind == NUR_SYM_BUFFER ||
           symbol.kind == NUR_SYM_IOBLOCK;
}

// The tests build on each other: the record must be there before the type is read from it, and the
// type must be valid before the variable case asks for its registers.
bool isSymbolSound(NUR_Shader* shader, const TypeCheck& types, const NUR_Symbol& symbol) {
    // An entry of unknown kind passes as it is, and none of its other fields is looked at.
    if (symbol.kind == NUR_SYM_UNKNOWN) return true;
    if (hasName(&symbol) && !findEntry(shader->stringTable, symbol.nameId)) return false;
    if (needsRecord(symbol) && !symbol.payload) return false;
    if (hasLostItsBlock(&symbol)) return false;
    // The type of a uniform can stand in its record.
    const bool hasOwnType = symbol.kind != NUR_SYM_UNIFORM || symbol.typeId != NUR_NONE;
    // Labels are the one kind here that needs no type.
    if (symbol.kind != NUR_SYM_LABEL &&
        !typeAt(shader, hasOwnType ? symbol.typeId : symbol.uniform->typeId)) {
        return false;
    }
    switch (symbol.kind) {
        case NUR_SYM_CONST:
            return constantAt(shader, symbol.constId);
        case NUR_SYM_VIRREG:
            return isRegisterSound(shader, symbol);
        case NUR_SYM_VARIABLE:
            return areRegistersSound(types, symbol);
        case NUR_SYM_UBO: {
            const std::span members(symbol.uniformBlock->members, symbol.uniformBlock->memberCount);
            // One null among the members is enough to refuse the block.
            return !std::ranges::count(members, nullptr);
        }
        case NUR_SYM_FIELD:
            return !isNestedTooDeep(shader, &symbol);
        default:
            return true;
    }
}

// The symbols of a function, or of the shader when that is null.
bool areSymbolsSound(NUR_Shader* shader, const TypeCheck& types, NUR_Function* function) {
    TZC_BLOCK_TABLE& table = function ? function->localSymbolTable : shader->symbalTable;
    // Ids follow the place in the table without gaps. Those of the shader run 0, 1, 2, and those
    // of a function start at NUR_ID_LOCAL and go up the same way.
    uint32_t id = function ? NUR_ID_LOCAL : 0;
    for (const NUR_Symbol& symbol : BlockTableView<NUR_Symbol>(&table)) {
        if (symbol.id != id++) return false;
        const bool isLocal = symbol.flags & NUR_SYMFLAG_LOCAL;
        // containerOf and others find the function through ownerFunction, so a local symbol must
        // name the function whose table it is in.
        if (function && (!isLocal || symbol.ownerFunction != function)) return false;
        if (!isSymbolSound(shader, types, symbol)) return false;
    }
    return true;
}

// Whether the list names only symbols that belong in it, and each of them once. Symbols already met
// are marked until the end.
template <class Test>
bool isListSound(const NUR_Shader* shader, const NUR_IdList& list, Test belongs) {
    for (uint32_t id : idsOf(list)) {
        NUR_Symbol* symbol = symbolAt(shader, id);
        // A mark that is already set means that the list names the symbol twice. The mark is
        // tested before belongs is called, so a test that counts its calls sees each symbol once.
        if (!symbol || symbol->spareBits || !belongs(symbol)) return false;
        symbol->spareBits = 1;
    }
    // Reached only when all ids led to a symbol, so the lookup needs no test here. Clearing also
    // lets the next list name the same symbols.
    for (uint32_t id : idsOf(list)) symbolAt(shader, id)->spareBits = 0;
    return true;
}

bool areListsSound(const NUR_Shader* shader) {
    // Each list has a set of storage classes, one bit per class. INOUT is in two of them, so such
    // a variable may be both an attribute and an output.
    const struct {
        const NUR_IdList& list;
        uint64_t storageClasses;
    } variableLists[] = {
        {shader->attributes, 1 << NUR_STORAGE_IN | 1 << NUR_STORAGE_INOUT},
        {shader->outputs, 1 << NUR_STORAGE_OUT | 1 << NUR_STORAGE_INOUT},
        {shader->perPatchInputs, 1 << NUR_STORAGE_PATCH_IN},
        {shader->perPatchOutputs, 1 << NUR_STORAGE_PATCH_OUT},
        {shader->globals, 1 << NUR_STORAGE_LOCAL | 1 << NUR_STORAGE_GLOBAL},
    };
    for (const auto& [list, classes] : variableLists) {
        const auto belongs = [classes = classes](const NUR_Symbol* symbol) {
            return symbol->kind == NUR_SYM_VARIABLE && classes >> symbol->storageClass & 1;
        };
        if (!isListSound(shader, list, belongs)) return false;
    }
    // The counter makes this a test of order as well: the uniform at place 0 must have index 0,
    // the next one index 1. It relies on being called once per entry, from first to last.
    const auto isUniform = [index = 0u](const NUR_Symbol* symbol) mutable {
        return hasUniform(symbol) && symbol->uniform->index == index++;
    };
    const auto isOfKind = [](uint32_t kind) {
        return [kind](const NUR_Symbol* symbol) { return symbol->kind == kind; };
    };
    // For lists where it is enough that each id leads to a symbol; repeated ids and all kinds
    // pass.
    const auto nameSymbols = [shader](const NUR_IdList& list) {
        return std::ranges::all_of(idsOf(list), [&](uint32_t id) { return symbolAt(shader, id); });
    };
    const NUR_IdList* varyings = shader->transformFeedback.varyings;
    return isListSound(shader, shader->uniforms, isUniform) &&
           isListSound(shader, shader->uniformBlocks, isOfKind(NUR_SYM_UBO)) &&
           isListSound(shader, shader->storageBlocks, isOfKind(NUR_SYM_BUFFER)) &&
           isListSound(shader, shader->ioBlocks, isOfKind(NUR_SYM_IOBLOCK)) &&
           nameSymbols(shader->outputRegs) && nameSymbols(shader->perPatchOutputRegs) &&
           nameSymbols(shader->sharedVariables) && (!varyings || nameSymbols(*varyings));
}

// ---- functions

class FunctionCheck {
  public:
    explicit FunctionCheck(const NUR_Function* function)
        : shader_(function->shader), function_(function) {}

    // Goes through one function, with the symbols already checked. Ids are looked up through the
    // function, so they may name local symbols as well as those of the shader.
    bool isSound() {
        const auto isSymbol = [this](uint32_t id) {
            return NUR_Function_GetSymFromId(function_, id) != nullptr;
        };
        if (!std::ranges::all_of(idsOf(function_->parameters), isSymbol) ||
            !std::ranges::all_of(idsOf(function_->localVariables), isSymbol) ||
            (function_->kernelInfo && !isKernelSound(function_->kernelInfo))) {
            return false;
        }
        for (const NUR_Inst* inst : instsOf(function_)) {
            if (!isInstSound(inst)) return false;
        }
        auto* operands = const_cast<TZC_BLOCK_TABLE*>(&function_->operandTable);
        // Clears the whole table, whether or not an instruction led to the operand. It must wait
        // for the last instruction, or an operand shared by two of them would go unnoticed.
        for (NUR_Operand& operand : BlockTableView<NUR_Operand>(operands)) operand.spareBits = 0;
        return true;
    }

  private:
    bool isKernelSound(const NUR_KernelInfo* kernel) const {
        const std::span properties(static_cast<NUR_KernelProperty*>(kernel->properties.elements),
                                   kernel->properties.count);
        return std::ranges::all_of(idsOf(kernel->uniformArgs),
                                   [this](uint32_t id) { return symbolAt(shader_, id); }) &&
               std::ranges::all_of(properties, [](const NUR_KernelProperty& property) {
                   // The values lie in an array of fixed size inside the property, so a larger
                   // count would lead readers past its end.
                   return property.valueCount <= std::size(property.values);
               });
    }

    bool isInstSound(const NUR_Inst* inst) {
        if (inst->typeId != NUR_NONE && !typeAt(shader_, inst->typeId)) return false;
        // The opcode table decides in both directions: a missing destination is refused, and so is
        // one that the opcode does not have.
        const bool needsDest = opcodeInfo(inst->opcode).flags & NUR_OPF_HAS_DEST;
        if (needsDest != (inst->dest != nullptr)) return false;
        // The code of a library goes through all passes, which take the sources for granted.
        if (shader_->kind == NUR_SHADER_LIBRARY && shader_->level < NUR_LEVEL_MACHINE &&
            inst->srcCount < opcodeInfo(inst->opcode).sourceCount) {
            return false;
        }
        if (inst->dest && (!isDestSound(inst) || !isOperandSound(inst->dest, 0))) return false;
        // An empty source is refused, although operands further inside may be null.
        return std::ranges::all_of(sourcesOf(inst), [&](NUR_Operand* source) {
            return source && isSourceSound(inst, source) && isOperandSound(source, 0);
        });
    }

    // The callee's parameter list sets the number: a function with 3 parameters needs a first
    // source that lists exactly 3 arguments. The caller must have made sure that dest is a
    // function operand.
    static bool givesAllArguments(const NUR_Inst* parm) {
        const NUR_Operand* list = parm->srcCount ? parm->src[0] : nullptr;
        return list && list->kind == NUR_OPND_PARAMETERS && list->parameters &&
               list->parameters->count == parm->dest->function->parameters.count;
    }

    // Where a jump or a call leads, and what all others write to.
    static bool isDestSound(const NUR_Inst* inst) {
        const NUR_Operand* dest = inst->dest;
        switch (inst->opcode) {
            case NUR_OP_LABEL:
                // The label must point back to this instruction. When two LABEL instructions name
                // one label, linkLabels leaves it with the later one, and the earlier fails here.
                return dest->kind == NUR_OPND_LABEL && dest->label->definition == inst;
            case NUR_OP_JMP:
            case NUR_OP_JMPC:
            case NUR_OP_JMP_ANY:
                // A label that no LABEL instruction defines would be a jump to nowhere.
                return dest->kind == NUR_OPND_LABEL && dest->label->definition;
            case NUR_OP_CALL:
                return dest->kind == NUR_OPND_FUNCTION;
            case NUR_OP_PARM:
                return dest->kind == NUR_OPND_FUNCTION && givesAllArguments(inst);
            default:
                // For a destination that names a symbol the swizzle serves as a mask of written
                // components, so nothing above XYZW fits.
                return dest->isDest &&
                       (!namesSymbol(dest->kind) || dest->swizzle <= NUR_ENABLE_XYZW) &&
                       (dest->kind == NUR_OPND_UNDEF || dest->kind == NUR_OPND_SYMBOL ||
                        dest->kind == NUR_OPND_VIRREG || dest->kind == NUR_OPND_ARRAY ||
                        dest->kind == NUR_OPND_FIELD);
        }
    }

    static bool isSourceSound(const NUR_Inst* inst, const NUR_Operand* source) {
        // Must come first: isDest is not asked of this kind, and isOperandSound likewise handles
        // it before it looks at a type.
        if (source->kind == NUR_OPND_TEXLD) return true;
        if (source->isDest) return false;
        // Phi and intrinsic operands count only as source 0 of their own instructions. There is a
        // src[0] to compare with, since the caller got source from the same instruction.
        const bool isFirst = source == inst->src[0];
        switch (source->kind) {
            case NUR_OPND_LABEL:
            case NUR_OPND_FUNCTION:
                return false;
            case NUR_OPND_PHI:
                return isFirst && (inst->opcode == NUR_OP_PHI || inst->opcode == NUR_OP_SPV_PHI);
            case NUR_OPND_INTRINSIC:
                return isFirst && inst->opcode == NUR_OP_INTRINSIC;
            default:
                return true;
        }
    }

    bool isLabelSound(const NUR_Label* label) const {
        return label && NUR_Function_GetSymFromId(function_, label->symbolId);
    }

    // Operands that are not indexed by a register pass. Otherwise the index must be a symbol whose
    // value can be read at run time.
    bool isIndexSound(const NUR_Operand* operand) const {
        if (!isIndexedByRegister(operand)) return true;
        const NUR_Symbol* index = symbolAt(shader_, indexSymbolId(operand));
        return index && (index->kind == NUR_SYM_VARIABLE || index->kind == NUR_SYM_VIRREG ||
                         index->kind == NUR_SYM_UNIFORM);
    }

    // An operand lies in one place, as it is released with what it lies in. Those already met are
    // marked until the end.
    bool isOperandSound(NUR_Operand* operand, uint32_t depth) {
        // The mark is set before going further in, so an operand that contains itself is met again
        // and refused, as is one shared by two instructions.
        if (operand->spareBits || depth > kMaxNesting) return false;
        operand->spareBits = 1;
        // Null passes here; cases that cannot do without the operand, such as the base of an array
        // or field, test for it themselves.
        const auto isInner = [&](NUR_Operand* inner) {
            return !inner || isOperandSound(inner, depth + 1);
        };
        if (operand->kind == NUR_OPND_TEXLD) return std::ranges::all_of(operand->texld, isInner);
        if (!typeAt(shader_, operand->typeId)) return false;
        switch (operand->kind) {
            case NUR_OPND_UNUSED:
                return false;
            case NUR_OPND_SYMBOL:
            case NUR_OPND_VIRREG:
            case NUR_OPND_SAMPLER_INDEXING:
                return isIndexSound(operand);
            case NUR_OPND_PARAMETERS:
                return !operand->parameters ||
                       std::ranges::all_of(argsOf(operand->parameters), isInner);
            case NUR_OPND_ARRAY:
                for (const auto* cell = operand->indexList; cell; cell = cell->next) {
                    if (!isInner(cell->operand)) return false;
                }
                return operand->base && isInner(operand->base);
            case NUR_OPND_FIELD:
                return operand->base && isInner(operand->base) &&
                       NUR_Function_GetSymFromId(function_, operand->fieldId);
            case NUR_OPND_LABEL:
                return isLabelSound(operand->label);
            case NUR_OPND_INTRINSIC:
                return operand->intrinsic <= NUR_INTRIN_LAST;
            case NUR_OPND_CONST:
                return constantAt(shader_, operand->constId);
            case NUR_OPND_PHI:
                // The value of an entry may be missing, but its label may not.
                return operand->phi &&
                       std::ranges::all_of(operandsOf(operand->phi), [&](const auto& entry) {
                           return isInner(entry.value) && isLabelSound(entry.label);
                       });
            default:
                return true;
        }
    }

    const NUR_Shader* shader_;
    const NUR_Function* function_;
};

bool isShaderSound(NUR_Shader* shader, const TypeCheck& types) {
    // These numbers come straight from the file, and each must be below the count of its
    // enumeration.
    if (shader->kind >= NUR_SHADER_KIND_COUNT || shader->clientKind >= NUR_CLIENT_KIND_COUNT ||
        shader->level >= NUR_LEVEL_COUNT) {
        return false;
    }
    if (!areConstantsSound(shader) || !areSymbolsSound(shader, types, nullptr)) return false;
    // The local symbols of all functions are checked before any body, because a body can refer to
    // another function through a call.
    for (NUR_Function* function : functionsOf(shader)) {
        if (!areSymbolsSound(shader, types, function)) return false;
    }
    return areListsSound(shader) &&
           std::ranges::all_of(functionsOf(shader), [](NUR_Function* function) {
               return FunctionCheck(function).isSound();
           });
}

}  // namespace

bool tzc::hasLostItsBlock(const NUR_Symbol* symbol) {
    if (!hasUniform(symbol)) return false;
    const NUR_Shader* shader = shaderOf(symbol);
    const uint32_t count = shader->uniformBlocks.count;
    // An index equal to the count is already outside: with 2 blocks only 0 and 1 are valid.
    return (symbol->flags & NUR_UNIFLAG_MOVED_TO_DUBO && shader->defaultUboIndex >= count) ||
           (symbol->flags & NUR_UNIFLAG_MOVED_TO_CUBO && shader->constUboIndex >= count);
}

TZC_ERR tzc::checkLoadedShader(NUR_Shader* shader) {
    // Lives until the return, since the symbol checks still read the measured extents.
    TypeCheck types(shader);
    TZC_TRY(types.run());
    return isShaderSound(shader, types) ? TZC_OK : kDamaged;
}
