/*
 * Gives the registers of one shader invocation their first values, finds them again for reads and
 * writes, and collects the outputs at the end. EvalState::start() fills the inputs that own
 * virtual registers, while other symbols get theirs from initialValue() at first use, which
 * chooses between descriptors, constants, block addresses, supplied values and seeded ones. From
 * then on registerOf() leads from a symbol and an offset to the register that holds the value, and
 * the interface methods also cover the hardware registers once these are allocated. Structs are
 * taken apart by visitLeaves() on the way in and on the way out, so values are named leaf by leaf
 * in both directions. The free functions derive names that symbols at one binding share, ids of
 * work items that agree with each other, and the inputs for a whole group.
 */
#include "bed/nur/eval/state.h"

#include <algorithm>

#include "bed/half.h"
#include "bed/nur/eval/ops.h"
#include "bed/texel.h"
#include "nur/type/table.h"
#include "nur/views.h"
#include "tzc/caps.h"
#include "tzc/compile.h"
#include "tzc/nur/setters.h"
#include "tzc/nur/shader.h"
#include "tzc/nur/symbol.h"
#include "tzc/nur/type.h"

using namespace tzc;

namespace {

constexpr uint32_t kOwnLength = UINT32_MAX;

// Looks through arrays, so an array of structs counts as well; visitLeaves() relies on this to go
// into such an array instead of taking it for a leaf.
bool holdsStructs(const NUR_Shader* shader, uint32_t typeId) {
    const NUR_Type* type = evalInnermostType(shader, typeId);
    return type && type->kind == NUR_TYPEKIND_STRUCT;
}

// An id without a type counts as one register.
uint32_t regCountOf(const NUR_Shader* shader, uint32_t typeId) {
    const NUR_Type* type = typeAt(shader, typeId);
    return type ? NUR_Type_GetVirRegCount(shader, type, kOwnLength) : 1;
}

// Calls visit(name, type, first register) for every part that is no struct and holds none. These
// are the symbols that remain when structs are taken apart.
template <class Visit>
void visitLeaves(const NUR_Shader* shader, const std::string& name, uint32_t typeId, uint32_t first,
                 const Visit& visit) {
    const NUR_Type* type = typeAt(shader, typeId);
    if (!type) throw EvalError{"'" + name + "' has no type"};
    // An array of plain values is one leaf as a whole; only arrays that hold structs are split
    // into elements.
    if (!holdsStructs(shader, typeId)) return visit(name, typeId, first);
    if (type->kind == NUR_TYPEKIND_ARRAY) {
        const uint32_t size = regCountOf(shader, type->baseTypeId);
        for (uint32_t i = 0; i < arrayLengthOf(type); ++i) {
            // Elements follow each other without gaps: with structs of 2 registers from register 4
            // on, the elements start at 4, 6 and 8.
            visitLeaves(shader, evalElementName(name, i), type->baseTypeId, first + i * size,
                        visit);
        }
        return;
    }
    for (uint32_t id : fieldsOf(type)) {
        const NUR_Symbol* field = symbolAt(shader, id);
        // A field without field information is taken to lie at the start of its struct.
        const uint32_t offset = field->fieldInfo ? field->fieldInfo->regOffset : 0;
        const std::string own = textAt(shader, field->nameId);
        // Members of gl_PerVertex go by their own name, so that they are found as built-ins;
        // others are put behind the name of their struct with a dot.
        visitLeaves(shader, name == "gl_PerVertex" ? own : name + "." + own, field->typeId,
                    first + offset, visit);
    }
}

// In a converted legacy shader an index runs on through the uniforms of a group.
const NUR_Symbol* nextLeafOf(const NUR_Shader* shader, const NUR_Symbol* leaf) {
    // Only uniforms that belong to a group have a successor; UINT16_MAX marks one that is in none.
    if (leaf->kind != NUR_SYM_UNIFORM || leaf->uniform->groupEnd == UINT16_MAX) return nullptr;
    // Places in the group without a uniform are passed over, so the next leaf is the nearest one
    // that exists, up to and including groupEnd.
    for (uint32_t at = leaf->uniform->physicalIndex + 1; at <= leaf->uniform->groupEnd; ++at) {
        if (const NUR_Uniform* next = NUR_Shader_FindUniformByIndex(shader, at))
            return symbolAt(shader, next->symbolId);
    }
    return nullptr;
}

using Triple = std::array<uint32_t, 3>;

// A size of zero, as in a shader that declares none, counts as 1. The sizes serve as divisors for
// the ids, so they must not be zero.
Triple groupSizeOf(const NUR_Shader* shader) {
    const uint32_t* size = shader->layout.compute.groupSize;
    return {std::max(size[0], 1u), std::max(size[1], 1u), std::max(size[2], 1u)};
}

bool isOutputOfPatch(const NUR_Symbol* variable) {
    return variable->kind == NUR_SYM_VARIABLE &&
           (variable->storageClass == NUR_STORAGE_PATCH_OUT ||
            variable->storageClass == NUR_STORAGE_PATCH_INOUT);
}

// The address and the size; for robust access the lowest and the highest address lie between them.
EvalRegister addressOf(const EvalMemory::Block& block, bool hasBounds) {
    const EvalWord address = {block.address, true};
    const EvalWord size = {static_cast<uint32_t>(block.words.size() * 4), true};
    if (!hasBounds) return {address, size};
    // A block of 4 words at 0x100 gives {0x100, 0x100, 0x10F, 16} here, and {0x100, 16} without
    // bounds. The highest address is that of the last byte, not the one behind it.
    return {address, address, EvalWord{address.bits + size.bits - 1, true}, size};
}

constexpr char kAddressSuffix[] = "_BaseAddr";

}  // namespace

// Spreads the packed words of a constant over registers as the shader would see them. Channels
// that the type lacks keep their default word. Throws EvalError for types that are not built in or
// have no shape.
std::vector<EvalRegister> evalConstant(const NUR_Const* constant) {
    if (!isBuiltinType(constant->typeId)) throw EvalError{"a constant of an unknown type"};
    const NUR_BuiltinTypeInfo& info = builtinType(constant->typeId);
    const auto shape = evalShapeOf(constant->typeId);
    if (!shape) throw EvalError{"a constant of an unknown type"};
    std::vector<EvalRegister> registers(std::max(info.regCount, 1u));
    const bool isLong = shape->format.width == 64;
    // Such a constant stores its halves as floats, so they are converted below; with several lanes
    // in a channel the words are taken as they are.
    const bool isHalf = info.componentTypeId == NUR_TYPE_HALF && shape->lanes == 1;
    for (uint32_t reg = 0; reg < registers.size(); ++reg) {
        for (uint32_t channel = 0; channel < info.channels; ++channel) {
            // A 64-bit value takes a pair of registers, with its first word in the even one and
            // its second in the odd one: register 1, channel 1 takes word 2 * (0 + 1) + 1 = 3.
            // Other types are packed by their channels: with 3 channels, register 1, channel 2
            // takes word 5.
            const uint32_t index =
                isLong ? 2 * (reg / 2 * 4 + channel) + reg % 2 : reg * info.channels + channel;
            // Keeps the read inside the constant's storage; the channels behind it stay as they
            // are.
            if (index >= std::size(constant->value.u32)) break;
            const uint32_t bits = constant->value.u32[index];
            registers[reg][channel] = {isHalf ? floatToHalf(std::bit_cast<float>(bits)) : bits,
                                       true};
        }
    }
    return registers;
}

// The ids of a work item hang together, whichever of them a shader reads.
std::optional<Triple> evalWorkItemId(const NUR_Shader* shader, const EvalInput& input,
                                     const std::string& name) {
    // A given value is taken as it stands, with zero for components it lacks. Otherwise each
    // component is seeded by the key and brought below its end, so the ends must not be zero on
    // that path.
    const auto valueOf = [&](const char* key, const Triple& ends) {
        Triple value = {};
        const auto given = input.values.find(key);
        for (uint32_t i = 0; i < 3; ++i) {
            if (given == input.values.end()) {
                value[i] = evalSeededValue(key, i, input.seed, NUR_TYPE_UINT) % ends[i];
            } else if (i < given->second.size()) {
                value[i] = given->second[i];
            }
        }
        return value;
    };
    // x runs fastest: id {1, 2, 0} in a size of {4, 4, 1} gives 1 + 4 * (2 + 4 * 0) = 9. The index
    // lands in the first component, and the others are zero.
    const auto flattened = [](const Triple& id, const Triple& size) {
        return Triple{id[0] + size[0] * (id[1] + size[1] * id[2])};
    };
    const Triple size = groupSizeOf(shader);
    // The empty ends do no harm: the count is only looked up when it is given, so the remainder by
    // zero is not reached.
    const Triple count =
        input.values.count("gl_NumWorkGroups") ? valueOf("gl_NumWorkGroups", {}) : Triple{5, 3, 2};
    if (name == "gl_NumWorkGroups" || name == "#num_groups") return count;
    const Triple local = valueOf("gl_LocalInvocationID", size);
    const Triple group = valueOf("gl_WorkGroupID", count);
    if (name == "gl_LocalInvocationID") return local;
    if (name == "gl_WorkGroupID") return group;
    if (name == "gl_LocalInvocationIndex") return flattened(local, size);
    if (name == "gl_WorkGroupIndex") return flattened(group, count);
    if (name != "gl_GlobalInvocationID") return std::nullopt;
    // Follows from the two other ids, so that a shader may mix them: group 2 with a size of 8 and
    // local id 3 gives 19.
    return Triple{group[0] * size[0] + local[0], group[1] * size[1] + local[1],
                  group[2] * size[2] + local[2]};
}

// The first register of each leaf counts from the start of the symbol, not from the start of the
// virtual registers.
std::vector<EvalLeaf> evalLeavesOf(const NUR_Symbol* symbol) {
    const NUR_Shader* shader = shaderOf(symbol);
    std::vector<EvalLeaf> leaves;
    visitLeaves(shader, textAt(shader, symbol->nameId), symbol->typeId, 0,
                [&](const std::string& name, uint32_t typeId, uint32_t first) {
                    leaves.push_back({name, typeId, first, regCountOf(shader, typeId)});
                });
    return leaves;
}

// Leads from a virtual register to the variable it was given to. A register whose id has the local
// bit, or whose symbol is no variable, stands for itself, so callers always get a symbol.
const NUR_Symbol* evalVariableOf(const NUR_Symbol* symbol) {
    if (symbol->kind != NUR_SYM_VIRREG || symbol->variableId & NUR_ID_LOCAL) return symbol;
    const NUR_Symbol* variable = symbolAt(shaderOf(symbol), symbol->variableId);
    return variable && variable->kind == NUR_SYM_VARIABLE ? variable : symbol;
}

// Several samplers or images may share a set and a binding. The name that sorts first stands for
// all of them, so the result does not depend on the order of the uniforms. It is empty when
// nothing is bound there.
std::string evalResourceName(const NUR_Shader* shader, int32_t set, int32_t binding) {
    std::string name;
    for (const uint32_t id : idsOf(shader->uniforms)) {
        const NUR_Symbol* symbol = symbolAt(shader, id);
        if (!symbol || (symbol->kind != NUR_SYM_SAMPLER && symbol->kind != NUR_SYM_IMAGE)) continue;
        if (symbol->descriptorSet != set || symbol->binding != binding) continue;
        const std::string own = textAt(shader, symbol->nameId);
        if (name.empty() || own < name) name = own;
    }
    return name;
}

std::string evalDescriptorName(const NUR_Shader* shader, int32_t set, int32_t binding,
                               uint32_t element) {
    const std::string name = evalResourceName(shader, set, binding);
    // One array at the binding is enough to name the element, even when the symbol that was asked
    // for is no array; symbols that share a binding must arrive at the same name.
    const bool isArray = std::ranges::any_of(idsOf(shader->uniforms), [&](uint32_t id) {
        const NUR_Symbol* symbol = symbolAt(shader, id);
        return symbol && symbol->descriptorSet == set && symbol->binding == binding &&
               typeAt(shader, symbol->typeId)->kind == NUR_TYPEKIND_ARRAY;
    });
    return isArray ? evalElementName(name, element) : name;
}

// Gives the name and the type of the texture behind one element of a sampler. For a sampled image
// that is built from an image and a sampler, the name is made of both parts.
Texture evalTextureOf(const NUR_Symbol* sampler, uint32_t element) {
    const NUR_Shader* shader = shaderOf(sampler);
    const auto lengthOf = [&](const NUR_Symbol* symbol) {
        const NUR_Type* type = typeAt(shader, symbol->typeId);
        return type->kind == NUR_TYPEKIND_ARRAY ? arrayLengthOf(type) : 1;
    };
    const auto nameOf = [&](const NUR_Symbol* symbol, uint32_t index) {
        const bool isArray = typeAt(shader, symbol->typeId)->kind == NUR_TYPEKIND_ARRAY;
        // Only an array has its index checked; a plain symbol without a binding ignores the index.
        if (isArray && index >= lengthOf(symbol)) throw EvalError{"no such sampler in the array"};
        if (symbol->binding >= 0)
            return evalDescriptorName(shader, symbol->descriptorSet, symbol->binding, index);
        const std::string name = textAt(shader, symbol->nameId);
        return isArray ? evalElementName(name, index) : name;
    };
    const uint32_t typeId = evalInnermostType(shader, sampler->typeId)->typeId;
    // A sampler that is not put together from two symbols is named by itself.
    if (sampler->kind != NUR_SYM_VARIABLE && sampler->storageClass != NUR_UNIFORM_SAMPLED_IMAGE) {
        return {nameOf(sampler, element), typeId};
    }
    const NUR_Symbol* image = symbolAt(shader, sampler->imageId);
    const NUR_Symbol* filter = symbolAt(shader, sampler->samplerId);
    if (!image) throw EvalError{"a sampled image without its image"};
    uint32_t imageElement = sampler->imageIndex, filterElement = sampler->samplerIndex;
    // When both indices come from the register, one number holds them, with the image running
    // fastest: among 4 images, element 6 means image 2 and sampler 1. The image has to be split
    // off first, because the sampler takes what is left of the element.
    if (imageElement == NUR_ELEMENT_BY_REGISTER) {
        imageElement = element % lengthOf(image);
        element /= lengthOf(image);
    }
    if (filterElement == NUR_ELEMENT_BY_REGISTER) filterElement = element;
    const std::string name = nameOf(image, imageElement);
    // Image and sampler of the same name are one combined texture and keep the single name, as
    // does an image without a sampler. Different ones are joined by a plus sign.
    if (!filter || nameOf(filter, filterElement) == name) return {name, typeId};
    return {name + "+" + nameOf(filter, filterElement), typeId};
}

// Makes one input for each invocation that runs together: for each output vertex of a tessellation
// control shader, otherwise for each work item. Each is a copy of the common input whose own id
// replaces one that was given there.
std::vector<EvalInput> groupInputs(const NUR_Shader* shader, const EvalInput& common) {
    std::vector<EvalInput> inputs;
    if (shader->kind == NUR_SHADER_TC) {
        for (uint32_t i = 0; i < shader->layout.tess.outputVertexCount; ++i) {
            inputs.emplace_back(common).values["gl_InvocationID"] = {i};
        }
        return inputs;
    }
    const auto [width, height, depth] = groupSizeOf(shader);
    for (uint32_t i = 0; i < width * height * depth; ++i) {
        // x runs fastest, as in gl_LocalInvocationIndex: with a width of 4 and a height of 2, item
        // 6 becomes {2, 1, 0}.
        inputs.emplace_back(common).values["gl_LocalInvocationID"] = {i % width, i / width % height,
                                                                      i / width / height};
    }
    return inputs;
}

// Picks up to three groups in a row by their flat index, starting from the one that the seed
// chooses. If the input names a group, that is the only one.
std::vector<Triple> neighbouringGroups(const EvalInput& common) {
    constexpr uint32_t kMost = 3;
    // An empty shader will do, since neither the group's id nor the number of groups depends on
    // the group size.
    const NUR_Shader any{};
    const Triple first = *evalWorkItemId(&any, common, "gl_WorkGroupID");
    if (common.values.contains("gl_WorkGroupID")) return {first};
    const Triple size = *evalWorkItemId(&any, common, "gl_NumWorkGroups");
    const uint32_t total = size[0] * size[1] * size[2], count = std::min(total, kMost);
    const uint32_t start = first[0] + size[0] * (first[1] + size[1] * first[2]);
    std::vector<Triple> ids;
    // The run is moved back when it would pass the last group: of 5 * 3 * 2 = 30 groups, a start
    // at 29 becomes 27, which is {2, 2, 1}, and the run covers 27 to 29. With fewer groups than
    // three it starts at 0 and takes them all.
    for (uint32_t i = std::min(start, total - count); ids.size() < count; ++i)
        ids.push_back({i % size[0], i / size[0] % size[1], i / size[0] / size[1]});
    return ids;
}

// Works on a copy, so the same common input can serve several groups.
EvalInput inGroup(EvalInput common, const Triple& id) {
    common.values["gl_WorkGroupID"].assign(id.begin(), id.end());
    return common;
}

// ---------------------------------------------------------------- registers

void EvalState::start() {
    // These must be filled before the shader runs: registerOf() goes straight to the virtual
    // registers of such a variable and, unlike for symbols with registers of their own, does not
    // ask for an initial value.
    for (const NUR_IdList* list : {&shader_->attributes, &shader_->perPatchInputs}) {
        for (uint32_t id : idsOf(*list)) {
            const NUR_Symbol* symbol = symbolAt(shader_, id);
            // The others get theirs when they are read.
            if (!symbol || !hasVirRegs(symbol) || symbol->flags & NUR_SYMFLAG_ARRAYED_PER_VERTEX) {
                continue;
            }
            const Registers value = initialValue(symbol);
            for (uint32_t i = 0; i < value.size(); ++i) writeInterface(symbol, i, value[i]);
        }
    }
}

void EvalState::writeInterface(const NUR_Symbol* variable, uint32_t offset,
                               const EvalRegister& value) {
    // The virtual register takes the whole value in any case; the hardware register gets a copy
    // only once registers are allocated and the variable has one.
    registerOf(variable, offset) = value;
    if (!shader_->isRegsAllocated || variable->hwRegister == NUR_HWREG_NONE) return;
    EvalRegister& target = hardwareRegister(variable->hwRegister + offset);
    // The value moves up to the channel at which the variable starts: with hwChannel 2, x and y
    // land in z and w, and the rest falls away.
    for (uint32_t i = 0; i + variable->hwChannel < NUR_CHANNEL_COUNT; ++i) {
        // Other variables may be packed into the same hardware register, so channels without a
        // value must not overwrite it.
        if (value[i].isDefined) target[i + variable->hwChannel] = value[i];
    }
}

EvalRegister EvalState::readInterface(const NUR_Symbol* variable, uint32_t offset) {
    // Here the hardware registers have no say: they are not allocated yet, the variable has no
    // virtual registers to look them up by, or it is a patch output, which is kept in
    // memory.patch.
    if (!shader_->isRegsAllocated || !hasVirRegs(variable) || isOutputOfPatch(variable)) {
        return registerOf(variable, offset);
    }
    // After allocation the value is where the symbol of the virtual register says, which can
    // differ for each register of the variable.
    const NUR_Symbol* place = NUR_Shader_FindVirRegSymbol(shader_, variable->firstVirReg + offset);
    EvalRegister value;
    if (!place || place->hwRegister == NUR_HWREG_NONE) return value;
    const EvalRegister& source = hardwareRegister(place->hwRegister);
    // Undoes the shift of writeInterface(): with hwChannel 2, z and w come back as x and y, and
    // the upper two channels keep their default.
    for (uint32_t i = 0; i + place->hwChannel < NUR_CHANNEL_COUNT; ++i) {
        value[i] = source[i + place->hwChannel];
    }
    return value;
}

// Whether the variable's registers are its own: before they are given out, the field means nothing.
bool EvalState::hasVirRegs(const NUR_Symbol* variable) const {
    if (variable->kind != NUR_SYM_VARIABLE || variable->flags & NUR_SYMFLAG_NO_VIRREG) return false;
    // The register has to point back to the variable; firstVirReg alone could name a register that
    // belongs to another.
    const NUR_Symbol* first = NUR_Shader_FindVirRegSymbol(shader_, variable->firstVirReg);
    return first && first->variableId == variable->id;
}

// Finds a register of a variable that exists once per vertex. Inputs are kept in this state and
// the other variables in memory.patch, under the pair of variable and vertex.
EvalRegister& EvalState::vertexRegister(const NUR_Symbol* symbol, uint32_t vertex,
                                        uint32_t offset) {
    constexpr uint32_t kMaxVertices = 32;
    // Checked before the map is touched, so that a wild index makes no entry.
    if (vertex >= kMaxVertices) throw EvalError{"no such vertex"};
    const NUR_Symbol* variable = evalVariableOf(symbol);
    // A virtual register may lie in the middle of its variable: with the variable at 10, register
    // 12 and offset 1 lead to offset 3.
    if (variable != symbol) offset += symbol->regNumber - variable->firstVirReg;
    const bool isInput = variable->storageClass == NUR_STORAGE_IN;
    Registers& registers = (isInput ? vertexInputs_ : memory.patch)[{variable, vertex}];
    // An empty entry is a new one, so the values are made at the first access and later writes are
    // kept.
    if (registers.empty()) registers = initialValue(variable, vertex);
    if (offset >= registers.size()) throw EvalError{"an index behind the variable"};
    return registers[offset];
}

// Finds the register at an offset from a symbol, wherever the symbol is kept. Throws EvalError
// when the index leaves the variable and there is nothing for it to run on into.
EvalRegister& EvalState::registerOf(const NUR_Symbol* symbol, uint32_t offset, uint32_t part) {
    // In a tessellation control shader such outputs live in memory.patch even when accessed
    // without a vertex; they are then filed under vertex 0.
    if (shader_->kind == NUR_SHADER_TC && isOutputOfPatch(evalVariableOf(symbol))) {
        return vertexRegister(symbol, 0, offset + part);
    }
    if (symbol->kind == NUR_SYM_VIRREG) {
        const uint32_t number = symbol->regNumber + offset;
        // No end means a single register. With register 8 and end 12, offset 3 reaches 11 and
        // offset 4 fails. Offset 0 is not checked, and the part is added after the check.
        const uint32_t end = symbol->endVirReg ? symbol->endVirReg : symbol->regNumber + 1;
        if (offset && number >= end) throw EvalError{"an index behind the variable"};
        return virRegs_[number + part];
    }
    offset += part;
    if (hasVirRegs(symbol)) {
        // From a member of a flattened struct an index may lead on to the later ones.
        const uint32_t reach = symbol->endVirReg ? symbol->endVirReg - symbol->firstVirReg : 0;
        if (offset >= std::max(regCountOf(shader_, symbol->typeId), reach)) {
            throw EvalError{"an index behind the variable"};
        }
        return virRegs_[symbol->firstVirReg + offset];
    }
    Registers& registers = ownRegisters(symbol);
    if (offset < registers.size()) return registers[offset];
    const NUR_Symbol* next = nextLeafOf(shader_, symbol);
    if (!next) throw EvalError{"an index behind the variable"};
    // The index goes on in the next uniform of the group, less the registers passed: offset 3 from
    // a leaf of 2 registers is register 1 of the next one. This repeats until a leaf is long
    // enough or the group ends.
    return registerOf(next, offset - registers.size());
}

EvalRegister& EvalState::hardwareRegister(uint32_t number) {
    return hardware_[number];
}

// The first value is made once and then kept, so writes to these registers last. It is computed
// before the entry exists; if initialValue() throws, no empty entry stays behind.
EvalState::Registers& EvalState::ownRegisters(const NUR_Symbol* symbol) {
    const auto known = own_.find(symbol);
    if (known != own_.end()) return known->second;
    return own_[symbol] = initialValue(symbol);
}

// The value that a symbol has before the shader writes to it. The order of the cases matters:
// samplers and images are settled first, then variables that are no inputs, and what remains is an
// input or a uniform. With a vertex, the leaves are looked up under that vertex's name.
EvalState::Registers EvalState::initialValue(const NUR_Symbol* symbol,
                                             std::optional<uint32_t> vertex) {
    const std::string name = hasName(symbol) ? textAt(shaderOf(symbol), symbol->nameId) : "";
    Registers registers(regCountOf(shader_, symbol->typeId));
    const NUR_Type* inner = evalInnermostType(shader_, symbol->typeId);
    // Such a variable has a sampler's type but no virtual registers, and gets a number like a
    // sampler.
    const bool isSampledImage = symbol->kind == NUR_SYM_VARIABLE && inner &&
                                inner->kind == NUR_TYPEKIND_SAMPLER &&
                                symbol->flags & NUR_SYMFLAG_NO_VIRREG;
    if (symbol->kind == NUR_SYM_SAMPLER || symbol->kind == NUR_SYM_SAMPLER_T || isSampledImage) {
        for (uint32_t i = 0; i < registers.size(); ++i) {
            // A sampler's register holds a number made of the symbol's id and the register's
            // index, the same in each channel. Numbers of different symbols stay apart as long as
            // no array has more than kEvalSamplerStep registers.
            registers[i].fill({symbol->id * kEvalSamplerStep + i, true});
        }
        return registers;
    }
    if (symbol->kind == NUR_SYM_IMAGE && symbol->storageClass == NUR_UNIFORM_EXTRA_LAYER) {
        // Takes over the descriptors of the linked image and exchanges only the address; size and
        // format remain those of that image.
        registers = initialValue(symbolAt(shader_, symbol->uniform->linkedSymbol));
        for (EvalRegister& descriptor : registers)
            descriptor[0].bits = memory.extraLayer(descriptor[0].bits, inner->typeId).address;
        return registers;
    }
    if (symbol->kind == NUR_SYM_IMAGE || symbol->kind == NUR_SYM_IMAGE_T) {
        const bool isBound = symbol->kind == NUR_SYM_IMAGE && symbol->binding >= 0;
        // A bound image goes by the shared name of its binding, so that symbols for the same image
        // lead to the same memory.
        return imageDescriptors(
            isBound ? evalResourceName(shader_, symbol->descriptorSet, symbol->binding) : name,
            symbol);
    }
    const bool isInput =
        symbol->kind == NUR_SYM_VARIABLE &&
        (symbol->storageClass == NUR_STORAGE_IN || symbol->storageClass == NUR_STORAGE_INOUT ||
         symbol->storageClass == NUR_STORAGE_PATCH_IN);
    // Variables that are no inputs start with default registers.
    if (symbol->kind == NUR_SYM_VARIABLE && !isInput) return registers;
    if (!isInput && symbol->kind != NUR_SYM_UNIFORM) {
        throw EvalError{"'" + name + "' has no value of its own"};
    }
    if (symbol->kind == NUR_SYM_UNIFORM) {
        // Comes before the lookups by name, so an initialized uniform keeps its constant even if
        // the input has a value for that name.
        if (symbol->flags & NUR_UNIFLAG_INITIALIZED) return constantValue(symbol);
        // A kernel's pointer leads to the memory that is given under its name.
        if (input_.memory.count(name) || symbol->storageClass == NUR_UNIFORM_UNIFORM_BLOCK_ADDR ||
            symbol->storageClass == NUR_UNIFORM_STORAGE_BLOCK_ADDR) {
            return blockAddresses(name, symbol);
        }
        if (symbol->storageClass == NUR_UNIFORM_TEMP_REG_SPILL_MEM_ADDRESS) {
            return {addressOf(memory.spilledRegisters(), true)};
        }
    }
    // One supplied register is repeated for all registers of the symbol. Without one, each leaf is
    // filled by its own name.
    if (const auto value = suppliedValue(symbol, name)) return Registers(registers.size(), *value);
    visitLeaves(shader_, name, symbol->typeId, 0,
                [&](const std::string& leaf, uint32_t typeId, uint32_t first) {
                    fill(vertex ? evalVertexName(leaf, *vertex) : leaf, typeId, &registers[first]);
                });
    return registers;
}

// Built-in inputs and uniforms whose values must fit each other, or the textures.
std::optional<EvalRegister> EvalState::suppliedValue(const NUR_Symbol* symbol,
                                                     const std::string& name) {
    const auto words = [](uint32_t x, uint32_t y = 0, uint32_t z = 0) {
        return EvalRegister{{{x, true}, {y, true}, {z, true}, {0, true}}};
    };
    // A value that the input gives goes first: without a supplied one, initialValue() goes on to
    // fill(), which looks it up.
    if (input_.values.count(name)) return std::nullopt;
    if (shader_->kind == NUR_SHADER_COMPUTE && (name.starts_with("gl_") || name.starts_with("#"))) {
        const auto id = evalWorkItemId(shader_, input_, name);
        if (id) return words((*id)[0], (*id)[1], (*id)[2]);
    }
    if (name == "gl_HelperInvocation" || name == "gl_DeviceIndex") return words(0);
    // Each invocation is a subgroup.
    if (name == "gl_SubgroupSize") return words(1);
    if (name == "gl_SubgroupInvocationID") return words(0);
    // One for the whole draw.
    if (name == "gl_ViewIndex") return words(1 + input_.seed % 5);
    // Holds only when no id is given; groupInputs() gives each invocation of a patch its own.
    if (name == "gl_InvocationID") return words(0);
    if (name == "gl_VertexID" || name == "gl_VertexIndex") {
        // Both names use one key, so either of them yields the same number for the same seed.
        return words(evalSeededValue("vertex", 0, input_.seed, NUR_TYPE_UINT));
    }
    if (name == "gl_InstanceID" || name == "gl_InstanceIndex") {
        return words(evalSeededValue("instance", 0, input_.seed, NUR_TYPE_UINT));
    }
    // What follows goes by the storage class, which only means this for uniforms.
    if (symbol->kind != NUR_SYM_UNIFORM) return std::nullopt;
    switch (symbol->storageClass) {
        case NUR_UNIFORM_LEVEL_BASE_SIZE:
            return words(kTextureSize[0], kTextureSize[1], kTextureSize[2]);
        case NUR_UNIFORM_LEVELS_SAMPLES:
            return words(kTextureLevels, 1);
        case NUR_UNIFORM_LOD_MIN_MAX: {
            const uint32_t typeId = evalInnermostType(shader_, symbol->typeId)->typeId;
            // The last level is written as a float or as an integer, as the uniform's type asks;
            // the bits would differ.
            const bool isFloat = evalTypeOf(typeId) == EvalType::Float;
            const uint32_t last = kTextureLevels - 1;
            return words(0, isFloat ? std::bit_cast<uint32_t>(static_cast<float>(last)) : last);
        }
        case NUR_UNIFORM_BASE_INSTANCE:
        case NUR_UNIFORM_CONST_BORDER_VALUE:
        case NUR_UNIFORM_WORK_GROUP_ID_OFFSET:
        case NUR_UNIFORM_GLOBAL_INVOCATION_ID_OFFSET:
            return words(0);
        default:
            return std::nullopt;
    }
}

// What its texels are like in this stage of the chip in use.
static uint32_t formatOf(const NUR_Symbol* image, uint32_t typeId) {
    constexpr uint32_t kFourWords[] = {NUR_IMAGE_RGBA32F, NUR_IMAGE_RGBA32I, NUR_IMAGE_RGBA32UI};
    constexpr uint32_t kFourHalves[] = {NUR_IMAGE_RGBA16F, NUR_IMAGE_RGBA16I, NUR_IMAGE_RGBA16UI};
    const uint32_t flags = builtinType(typeId).flags;
    // Texels of four full words are marked as split when the chip cannot take the format in the
    // instruction; buffers are excepted.
    const bool isSplit = std::ranges::count(kFourWords, image->imageFormat) &&
                         !(flags & NUR_BUILTIN_IMAGE_BUFFER) &&
                         !ztHW_HasFeature(ztGetHWCaps(), TZC_HW_IMAGE_FORMAT_IN_INST);
    const TZC_HW_CONFIG chip = {*ztGetHWCaps(), nullptr};
    // With support for image instructions the format is left out of the descriptor.
    const bool isUnpacked = NUR_Shader_HwSupportsImageInst(shaderOf(image), &chip, false);
    // One without a format is taken for one of halves.
    const uint32_t kind = flags & NUR_BUILTIN_IMAGE_SIGNED     ? 1
                          : flags & NUR_BUILTIN_IMAGE_UNSIGNED ? 2
                                                               : 0;
    const uint32_t format = image->imageFormat ? image->imageFormat : kFourHalves[kind];
    // imageDescriptors() merges this into the word that also holds the slices, hence the shift.
    return (isSplit ? kSplitTexels : 0) | (isUnpacked ? 0 : format << kTexelFormatShift);
}

// Writes one descriptor for each element of an image or an array of images, with the memory and
// the size that belong to the element's name.
EvalState::Registers EvalState::imageDescriptors(const std::string& name,
                                                 const NUR_Symbol* symbol) {
    const uint32_t typeId = evalInnermostType(shader_, symbol->typeId)->typeId;
    const uint32_t size = regCountOf(shader_, typeId);
    Registers registers(regCountOf(shader_, symbol->typeId));
    for (uint32_t i = 0; i < registers.size(); ++i) {
        const std::string element =
            typeId == symbol->typeId ? name : evalElementName(name, i / size);
        ImageDescriptor image = describeImage(typeId, memory.image(element, typeId).address,
                                              input_.sizeOfImage(element));
        image.slicesAndFormat |= formatOf(symbol, typeId);
        const auto words = std::bit_cast<std::array<uint32_t, 8>>(image);
        for (uint32_t channel = 0; channel < NUR_CHANNEL_COUNT; ++channel) {
            registers[i][channel] = {words[i % size * 4 + channel], true};
        }
    }
    return registers;
}

EvalState::Registers EvalState::constantValue(const NUR_Symbol* symbol) const {
    const NUR_Type* type = typeAt(shader_, symbol->typeId);
    std::vector<uint32_t> ids = {symbol->uniform->constId};
    if (type->kind == NUR_TYPEKIND_ARRAY) {
        uint32_t count = 1;
        for (; type->kind == NUR_TYPEKIND_ARRAY; type = typeAt(shader_, type->baseTypeId)) {
            // Nested arrays have one flat list of constants, so the lengths multiply: [2][3] reads
            // 6 ids.
            count *= arrayLengthOf(type);
        }
        ids.assign(symbol->uniform->constIds, symbol->uniform->constIds + count);
    }
    Registers registers;
    for (uint32_t id : ids) {
        const NUR_Const* constant = constantAt(shader_, id);
        if (!constant) throw EvalError{"a uniform with a value that does not exist"};
        // A constant may take several registers; they are appended in order, so element after
        // element lies as in the uniform.
        for (const EvalRegister& value : evalConstant(constant)) registers.push_back(value);
    }
    return registers;
}

// The members of such a block lie side by side, each of the size that its type has.
const EvalMemory::Block& EvalState::movedUniforms(const NUR_Symbol* symbol) {
    const NUR_UniformBlock& record = *symbol->uniformBlock;
    // Each stage has constants of its own.
    const bool isOwn = symbol->flags & NUR_UBOFLAG_CONSTANT_BLOCK;
    // The kind of the shader becomes part of a constant block's name, which keeps the stages
    // apart; a default block has one name for them all.
    const EvalMemory::Block& block =
        memory.room(textAt(shader_, symbol->nameId) + (isOwn ? std::to_string(shader_->kind) : ""),
                    record.dataSize);
    for (const NUR_Uniform* uniform : std::span(record.members, record.memberCount)) {
        const NUR_Symbol* member = symbolAt(shader_, uniform->symbolId);
        const uint32_t typeId = evalInnermostType(shader_, member->typeId)->typeId;
        const EvalShape shape = evalShapeOf(typeId).value();
        // The size of one channel, all lanes included: two lanes of 16 bits make 4 bytes.
        const uint32_t bytes = shape.lanes * shape.format.width / 8;
        uint32_t at = block.address + uniform->offset;
        for (const EvalRegister& value : initialValue(member)) {
            // Only the channels of the type are written, and whether a word is defined goes along
            // with it.
            for (uint32_t i = 0; i < builtinType(typeId).channels; ++i)
                memory.write(at + i * bytes, bytes, {value[i].bits, value[i].isDefined}, false);
            // Each register is one row, so the next begins after the size of the row's type, not
            // after four words.
            at += builtinType(builtinType(typeId).rowTypeId).byteSize;
        }
    }
    return block;
}

// For each element of an array of blocks.
EvalState::Registers EvalState::blockAddresses(const std::string& uniformName,
                                               const NUR_Symbol* symbol) {
    std::string name = uniformName;
    const size_t suffix = name.find(kAddressSuffix);
    // The memory goes by the name of the block: Lights_BaseAddr becomes Lights.
    if (suffix != name.npos) name.erase(suffix, sizeof kAddressSuffix - 1);
    const NUR_Type* type = typeAt(shader_, symbol->typeId);
    const bool isArray = type->kind == NUR_TYPEKIND_ARRAY;
    // An address of more than two components has room for the bounds, in the layout that
    // addressOf() gives.
    const bool hasBounds =
        builtinType(evalInnermostType(shader_, symbol->typeId)->typeId).componentCount > 2;
    for (uint32_t id : idsOf(shader_->uniformBlocks)) {
        const NUR_Symbol* block = symbolAt(shader_, id);
        if (!(block->flags & (NUR_UBOFLAG_DEFAULT_BLOCK | NUR_UBOFLAG_CONSTANT_BLOCK)) ||
            !name.starts_with(textAt(shader_, block->nameId))) {
            continue;
        }
        // The members' values are written to memory here, before the shader can read through the
        // address.
        EvalRegister address = addressOf(movedUniforms(block), hasBounds);
        if (block->uniformBlock->uniformId != symbol->id)
            address[0].bits += symbol->uniform->offset;
        return {address};
    }
    Registers registers(isArray ? arrayLengthOf(type) : 1);
    for (uint32_t i = 0; i < registers.size(); ++i) {
        const EvalMemory::Block& block = memory.block(isArray ? evalElementName(name, i) : name);
        registers[i] = addressOf(block, hasBounds);
        // As above, the offset moves the address alone and leaves bounds and size as they are.
        registers[i][0].bits += evalPushedOffset(symbol);
    }
    return registers;
}

// Fills the registers of one leaf. Passed words go before given values, and these before seeded
// ones; a list that is too short leaves the remaining channels as they were.
void EvalState::fill(const std::string& name, uint32_t typeId, EvalRegister* registers) const {
    const NUR_Type* type = evalInnermostType(shader_, typeId);
    if (!type || !isBuiltinType(type->typeId)) {
        throw EvalError{"'" + name + "' has a type without values"};
    }
    const NUR_BuiltinTypeInfo& info = builtinType(type->typeId);
    const auto given = input_.values.find(name);
    const auto passed = input_.passed.find(name);
    const uint32_t count = regCountOf(shader_, typeId);
    // Counts four channels per register whatever the type, so the first channel of the second
    // register is entry 4 even for a scalar.
    for (uint32_t i = 0; i < count * NUR_CHANNEL_COUNT; ++i) {
        EvalWord& word = registers[i / NUR_CHANNEL_COUNT][i % NUR_CHANNEL_COUNT];
        if (passed != input_.passed.end()) {
            // Passed words are taken whole, so an undefined one stays undefined.
            if (i < passed->second.size()) word = passed->second[i];
        } else if (given != input_.values.end()) {
            if (i < given->second.size()) word = {given->second[i], true};
        } else if (i % NUR_CHANNEL_COUNT < info.channels) {
            word = {evalSeededValue(name, i, input_.seed, info.componentTypeId), true};
            const auto shape = evalShapeOf(info.typeId);
            for (uint32_t lane = 1; shape && lane < shape->lanes; ++lane) {
                // The step of 1000 gives each further lane a seed away from those of the other
                // channels.
                const uint32_t next =
                    evalSeededValue(name, i + 1000 * lane, input_.seed, info.componentTypeId);
                // The first lane ends up in the highest bits: with two lanes of 16 bits, a and
                // then b give a << 16 | b. The new lane is cut to its width so that it cannot
                // spill into those above.
                word.bits = word.bits << shape->format.width |
                            static_cast<uint32_t>(
                                EvalFormat{EvalType::Uint, shape->format.width}.fit(next));
            }
        }
    }
}

// Appends the registers of one leaf to the values under its name, or under the vertex's name when
// there is one. Registers of a vertex come from vertexRegister(), others from where the allocation
// put them.
void EvalState::collect(const std::string& name, const NUR_Symbol* symbol, uint32_t typeId,
                        uint32_t first, std::optional<uint32_t> vertex, EvalValues& values) {
    const NUR_Type* type = evalInnermostType(shader_, typeId);
    const bool isBuiltin = type && isBuiltinType(type->typeId);
    const uint32_t channels =
        isBuiltin ? builtinType(type->typeId).channels : NUR_CHANNEL_COUNT + 0u;
    const bool isFloat = isBuiltin && builtinType(type->typeId).componentTypeId == NUR_TYPE_FLOAT;
    std::vector<EvalWord>& words = values[vertex ? evalVertexName(name, *vertex) : name];
    for (uint32_t i = 0; i < regCountOf(shader_, typeId); ++i) {
        const EvalRegister value =
            vertex ? vertexRegister(symbol, *vertex, first + i) : readInterface(symbol, first + i);
        for (uint32_t channel = 0; channel < NUR_CHANNEL_COUNT; ++channel) {
            EvalWord word = value[channel];
            // Taken from the declared type, whatever kind of instruction wrote the register.
            word.isFloat = isFloat;
            word.bits &= evalChannelMask(type->typeId, channel);
            // Channels that the type lacks are emptied but still appended: fill() expects four
            // words per register.
            if (channel >= channels) word = {};
            words.push_back(word);
        }
    }
}

// Reads the outputs as they stand now, split into leaves; what was not written comes out undefined
// or with its initial value.
EvalValues EvalState::outputs() {
    EvalValues values;
    for (const NUR_IdList* list : {&shader_->outputs, &shader_->perPatchOutputs}) {
        for (uint32_t id : idsOf(*list)) {
            const NUR_Symbol* symbol = symbolAt(shader_, id);
            if (!symbol || symbol->kind != NUR_SYM_VARIABLE) continue;
            visitLeaves(shader_, textAt(shader_, symbol->nameId), symbol->typeId, 0,
                        [&](const std::string& leaf, uint32_t typeId, uint32_t first) {
                            if (!(symbol->flags & NUR_SYMFLAG_ARRAYED_PER_VERTEX)) {
                                return collect(leaf, symbol, typeId, first, {}, values);
                            }
                            // Such an output is collected once for each vertex that the patch puts
                            // out, each under a name of its own.
                            for (uint32_t i = 0; i < shader_->layout.tess.outputVertexCount; ++i) {
                                collect(leaf, symbol, typeId, first, i, values);
                            }
                        });
        }
    }
    return values;
}

void EvalState::forgetOutputs() {
    for (uint32_t id : idsOf(shader_->outputs)) {
        const NUR_Symbol* symbol = symbolAt(shader_, id);
        if (!symbol || symbol->kind != NUR_SYM_VARIABLE) continue;
        const uint32_t count = regCountOf(shader_, symbol->typeId);
        // Goes through registerOf(), so hardware registers keep what they hold; the per-patch list
        // is not visited.
        for (uint32_t i = 0; i < count; ++i) registerOf(symbol, i) = {};
    }
}
