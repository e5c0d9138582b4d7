/*
 * Holds the registers of a running shader, gives inputs and uniforms their first values, and
 * gathers outputs under the names of their struct-free parts. Reads and writes go through
 * registerOf, which finds a symbol's words among the virtual registers or, for symbols without
 * any, in a store filled on first use. Once registers are allocated, inputs are also copied to
 * hardware registers, and outputs with virtual registers are read back from there. start() puts
 * the inputs in place and so belongs before the shader runs; outputs() reads what is there when it
 * is called. Whatever can't go on throws EvalError.
 */
#include "bed/eval_state.h"

#include <algorithm>

#include "nur/type_table.h"
#include "nur/views.h"
#include "tzc/nur/symbol.h"
#include "tzc/nur/type.h"

using namespace tzc;

namespace {

constexpr uint32_t kOwnLength = UINT32_MAX;

// Looks through all array levels, so an array of structs counts and an array of vectors doesn't.
bool holdsStructs(const NUR_Shader* shader, uint32_t typeId) {
    const NUR_Type* type = evalInnermostType(shader, typeId);
    return type && type->kind == NUR_TYPEKIND_STRUCT;
}

uint32_t regCountOf(const NUR_Shader* shader, uint32_t typeId) {
    const NUR_Type* type = typeAt(shader, typeId);
    // A symbol without a type still takes one register.
    return type ? NUR_Type_GetVirRegCount(shader, type, kOwnLength) : 1;
}

// Calls visit(name, type, first register) for every part that is no struct and holds none. These
// are the symbols that remain when structs are taken apart.
template <class Visit>
void visitLeaves(const NUR_Shader* shader, const std::string& name, uint32_t typeId, uint32_t first,
                 const Visit& visit) {
    const NUR_Type* type = typeAt(shader, typeId);
    if (!type) throw EvalError{"'" + name + "' has no type"};
    // An array without structs is one leaf, with all its registers under one name; only arrays of
    // structs are split by element.
    if (!holdsStructs(shader, typeId)) return visit(name, typeId, first);
    if (type->kind == NUR_TYPEKIND_ARRAY) {
        // Elements lie one after another, each as large as the base type. With 3 registers per
        // struct, a field at offset 1 in element 1 starts at first + 3 + 1.
        const uint32_t size = regCountOf(shader, type->baseTypeId);
        for (uint32_t i = 0; i < arrayLengthOf(type); ++i) {
            visitLeaves(shader, evalElementName(name, i), type->baseTypeId, first + i * size,
                        visit);
        }
        return;
    }
    for (uint32_t id : fieldsOf(type)) {
        const NUR_Symbol* field = symbolAt(shader, id);
        // Field offsets count from the start of their own struct, so they are added to `first` at
        // each level. A field without info is taken to be at the start.
        const uint32_t offset = field->fieldInfo ? field->fieldInfo->regOffset : 0;
        visitLeaves(shader, name + "." + textAt(shader, field->nameId), field->typeId,
                    first + offset, visit);
    }
}

constexpr char kAddressSuffix[] = "_BaseAddr";

}  // namespace

std::vector<EvalRegister> evalConstant(const NUR_Const* constant) {
    if (!isBuiltinType(constant->typeId)) throw EvalError{"a constant of an unknown type"};
    const NUR_BuiltinTypeInfo& info = builtinType(constant->typeId);
    if (builtinType(info.componentTypeId).byteSize == 8) throw EvalError{"a 64-bit constant"};
    // At least one register is made, so a type that reports none still has a place for its value.
    std::vector<EvalRegister> registers(std::max(info.regCount, 1u));
    const uint32_t perRegister = std::min(info.componentCount, NUR_CHANNEL_COUNT + 0u);
    for (uint32_t i = 0; i < registers.size() * perRegister; ++i) {
        // The words follow each other without gaps: with four per register, word 5 goes to channel
        // 1 of register 1. Channels past the component count keep their default.
        registers[i / perRegister][i % perRegister] = {constant->value.u32[i], true};
    }
    return registers;
}

// ---------------------------------------------------------------- registers

void EvalState::start() {
    for (const NUR_IdList* list : {&shader_->attributes, &shader_->perPatchInputs}) {
        for (uint32_t id : idsOf(*list)) {
            const NUR_Symbol* symbol = symbolAt(shader_, id);
            if (!symbol || !hasVirRegs(symbol)) continue;  // the others get theirs when read
            const Registers value = initialValue(symbol);
            // Goes through writeInterface, so that the value also reaches the hardware register if
            // there is one.
            for (uint32_t i = 0; i < value.size(); ++i) writeInterface(symbol, i, value[i]);
        }
    }
}

void EvalState::writeInterface(const NUR_Symbol* variable, uint32_t offset,
                               const EvalRegister& value) {
    registerOf(variable, offset) = value;
    // Before allocation, or without a hardware register, the variable's own register is the only
    // copy.
    if (!shader_->isRegsAllocated || variable->hwRegister == NUR_HWREG_NONE) return;
    EvalRegister& target = hardwareRegister(variable->hwRegister + offset);
    for (uint32_t i = 0; i + variable->hwChannel < NUR_CHANNEL_COUNT; ++i) {
        // Several variables can share one hardware register, so the value is moved up to its first
        // channel and undefined words are left out, as they would overwrite a neighbour. With
        // hwChannel 2, x and y land in z and w.
        if (value[i].isDefined) target[i + variable->hwChannel] = value[i];
    }
}

EvalRegister EvalState::readInterface(const NUR_Symbol* variable, uint32_t offset) {
    if (!shader_->isRegsAllocated || !hasVirRegs(variable)) return registerOf(variable, offset);
    // The place is looked up for each virtual register and not taken from the variable, so the
    // registers of one variable may lie apart.
    const NUR_Symbol* place = NUR_Shader_FindVirRegSymbol(shader_, variable->firstVirReg + offset);
    EvalRegister value;
    if (!place || place->hwRegister == NUR_HWREG_NONE) return value;
    const EvalRegister& source = hardwareRegister(place->hwRegister);
    for (uint32_t i = 0; i + place->hwChannel < NUR_CHANNEL_COUNT; ++i) {
        // Undoes the shift of writeInterface: with hwChannel 1, y becomes x. Channels beyond the
        // variable's width may come along from a neighbour, and collect() clears them.
        value[i] = source[i + place->hwChannel];
    }
    return value;
}

// Whether the variable's registers are its own: before they are given out, the field means nothing.
bool EvalState::hasVirRegs(const NUR_Symbol* variable) const {
    if (variable->kind != NUR_SYM_VARIABLE || variable->flags & NUR_SYMFLAG_NO_VIRREG) return false;
    const NUR_Symbol* first = NUR_Shader_FindVirRegSymbol(shader_, variable->firstVirReg);
    // The number alone proves nothing, as it may belong to another variable; the register's symbol
    // has to point back to this one.
    return first && first->variableId == variable->id;
}

// Returns a reference to write through. It stays valid while other registers are added, because
// unordered_map doesn't move its elements and the vectors in own_ keep their size. A register not
// seen before is created with default words.
EvalRegister& EvalState::registerOf(const NUR_Symbol* symbol, uint32_t offset) {
    if (symbol->kind == NUR_SYM_VIRREG) {
        const uint32_t number = symbol->regNumber + offset;
        // endVirReg is one past the last register, and zero means that the symbol stands for a
        // single one. Offset 0 is accepted without looking at the end.
        const uint32_t end = symbol->endVirReg ? symbol->endVirReg : symbol->regNumber + 1;
        if (offset && number >= end) throw EvalError{"an index behind the variable"};
        return virRegs_[number];
    }
    if (hasVirRegs(symbol)) {
        if (offset >= regCountOf(shader_, symbol->typeId)) {
            throw EvalError{"an index behind the variable"};
        }
        return virRegs_[symbol->firstVirReg + offset];
    }
    Registers& registers = ownRegisters(symbol);
    if (offset >= registers.size()) throw EvalError{"an index behind the variable"};
    return registers[offset];
}

EvalRegister& EvalState::hardwareRegister(uint32_t number) {
    return hardware_[number];
}

EvalState::Registers& EvalState::ownRegisters(const NUR_Symbol* symbol) {
    const auto known = own_.find(symbol);
    if (known != own_.end()) return known->second;
    // The right side runs first, so if initialValue throws, no empty entry is left behind to be
    // found as a known one.
    return own_[symbol] = initialValue(symbol);
}

EvalState::Registers EvalState::initialValue(const NUR_Symbol* symbol) {
    const std::string name = hasName(symbol) ? textAt(shaderOf(symbol), symbol->nameId) : "";
    Registers registers(regCountOf(shader_, symbol->typeId));
    const bool isInput =
        symbol->kind == NUR_SYM_VARIABLE &&
        (symbol->storageClass == NUR_STORAGE_IN || symbol->storageClass == NUR_STORAGE_INOUT ||
         symbol->storageClass == NUR_STORAGE_PATCH_IN);
    // Variables that are no inputs, such as locals and outputs, start with default words and get
    // no seeded value.
    if (symbol->kind == NUR_SYM_VARIABLE && !isInput) return registers;
    if (!isInput && symbol->kind != NUR_SYM_UNIFORM) {
        throw EvalError{"'" + name + "' has no value of its own"};
    }
    if (symbol->kind == NUR_SYM_UNIFORM) {
        // The special uniforms are handled before the general case: their values come from the
        // shader's constants or from memory, and not from the input's values or the seed.
        if (symbol->flags & NUR_UNIFLAG_INITIALIZED) return constantValue(symbol);
        if (symbol->storageClass == NUR_UNIFORM_UNIFORM_BLOCK_ADDR ||
            symbol->storageClass == NUR_UNIFORM_STORAGE_BLOCK_ADDR) {
            return blockAddresses(name, symbol);
        }
        if (symbol->storageClass == NUR_UNIFORM_TEMP_REG_SPILL_MEM_ADDRESS) {
            registers[0][0] = {memory.spilledRegisters().address, true};
            return registers;
        }
    }
    // Each leaf is filled under its own name, and `first` is where its registers begin within the
    // symbol.
    visitLeaves(shader_, name, symbol->typeId, 0,
                [&](const std::string& leaf, uint32_t typeId, uint32_t first) {
                    fill(leaf, typeId, &registers[first]);
                });
    return registers;
}

EvalState::Registers EvalState::constantValue(const NUR_Symbol* symbol) const {
    const NUR_Type* type = typeAt(shader_, symbol->typeId);
    std::vector<uint32_t> ids = {symbol->uniform->constId};
    if (type->kind == NUR_TYPEKIND_ARRAY) {
        uint32_t count = 1;
        // Multiplies the lengths of all levels: an array of 2 arrays of 3 has 6 constants, listed
        // in one row. Their registers are then joined in that order.
        for (; type->kind == NUR_TYPEKIND_ARRAY; type = typeAt(shader_, type->baseTypeId)) {
            count *= arrayLengthOf(type);
        }
        ids.assign(symbol->uniform->constIds, symbol->uniform->constIds + count);
    }
    Registers registers;
    for (uint32_t id : ids) {
        const NUR_Const* constant = constantAt(shader_, id);
        if (!constant) throw EvalError{"a uniform with a value that does not exist"};
        for (const EvalRegister& value : evalConstant(constant)) registers.push_back(value);
    }
    return registers;
}

// The address in x and the size in y, for each element of an array of blocks.
EvalState::Registers EvalState::blockAddresses(const std::string& uniformName,
                                               const NUR_Symbol* symbol) {
    std::string name = uniformName;
    const size_t suffix = name.find(kAddressSuffix);
    // Blocks are known by the name without the suffix, so "lights_BaseAddr" looks up "lights".
    // sizeof counts the closing zero of the literal, hence the 1 taken off.
    if (suffix != name.npos) name.erase(suffix, sizeof kAddressSuffix - 1);
    const NUR_Type* type = typeAt(shader_, symbol->typeId);
    const bool isArray = type->kind == NUR_TYPEKIND_ARRAY;
    Registers registers(isArray ? arrayLengthOf(type) : 1);
    for (uint32_t i = 0; i < registers.size(); ++i) {
        const EvalMemory::Block& block = memory.block(isArray ? evalElementName(name, i) : name);
        registers[i][0] = {block.address, true};
        // Words have 4 bytes, so a block of 16 words has a size of 64.
        registers[i][1] = {static_cast<uint32_t>(block.words.size() * 4), true};
    }
    return registers;
}

void EvalState::fill(const std::string& name, uint32_t typeId, EvalRegister* registers) const {
    const NUR_Type* type = evalInnermostType(shader_, typeId);
    if (!type || !isBuiltinType(type->typeId)) {
        throw EvalError{"'" + name + "' has a type without values"};
    }
    const NUR_BuiltinTypeInfo& info = builtinType(type->typeId);
    const auto given = input_.values.find(name);
    const uint32_t count = regCountOf(shader_, typeId);
    // Counts four slots per register, also for narrower types, so the second element of an array
    // of three-component vectors starts at slot 4. Given values must be laid out the same way.
    for (uint32_t i = 0; i < count * NUR_CHANNEL_COUNT; ++i) {
        EvalWord& word = registers[i / NUR_CHANNEL_COUNT][i % NUR_CHANNEL_COUNT];
        if (given != input_.values.end()) {
            // If the input names this leaf but has too few words, the rest stay at their default
            // and are not seeded.
            if (i < given->second.size()) word = {given->second[i], true};
        } else if (i % NUR_CHANNEL_COUNT < info.channels) {
            // Channels that the type lacks get no value. The slot number is part of the seed,
            // along with the name.
            word = {evalSeededValue(name, i, input_.seed, info.componentTypeId), true};
        }
    }
}

void EvalState::collect(const std::string& name, const NUR_Symbol* symbol, uint32_t typeId,
                        uint32_t first, EvalValues& values) {
    const NUR_Type* type = evalInnermostType(shader_, typeId);
    const bool isBuiltin = type && isBuiltinType(type->typeId);
    // A type that is not built in has no known width, so all four channels are reported, and not
    // as floats.
    const uint32_t channels =
        isBuiltin ? builtinType(type->typeId).channels : NUR_CHANNEL_COUNT + 0u;
    const bool isFloat = isBuiltin && builtinType(type->typeId).componentTypeId == NUR_TYPE_FLOAT;
    std::vector<EvalWord>& words = values[name];
    for (uint32_t i = 0; i < regCountOf(shader_, typeId); ++i) {
        const EvalRegister value = readInterface(symbol, first + i);
        for (uint32_t channel = 0; channel < NUR_CHANNEL_COUNT; ++channel) {
            EvalWord word = value[channel];
            word.isFloat = isFloat;
            // Such a channel may hold part of another variable in the same hardware register, so
            // it is cleared. It is still appended, which keeps four words per register as in
            // fill().
            if (channel >= channels) word = {};
            words.push_back(word);
        }
    }
}

EvalValues EvalState::outputs() {
    EvalValues values;
    for (const NUR_IdList* list : {&shader_->outputs, &shader_->perPatchOutputs}) {
        for (uint32_t id : idsOf(*list)) {
            const NUR_Symbol* symbol = symbolAt(shader_, id);
            if (!symbol || symbol->kind != NUR_SYM_VARIABLE) continue;
            // The same walk as for inputs, so an output's parts are named by the same rule.
            visitLeaves(shader_, textAt(shader_, symbol->nameId), symbol->typeId, 0,
                        [&](const std::string& leaf, uint32_t typeId, uint32_t first) {
                            collect(leaf, symbol, typeId, first, values);
                        });
        }
    }
    return values;
}

void EvalState::forgetOutputs() {
    // Covers the ordinary outputs only; those per patch belong to no single vertex and keep their
    // values.
    for (uint32_t id : idsOf(shader_->outputs)) {
        const NUR_Symbol* symbol = symbolAt(shader_, id);
        if (!symbol || symbol->kind != NUR_SYM_VARIABLE) continue;
        const uint32_t count = regCountOf(shader_, symbol->typeId);
        for (uint32_t i = 0; i < count; ++i) registerOf(symbol, i) = {};
    }
}
