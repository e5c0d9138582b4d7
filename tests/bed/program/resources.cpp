/*
 * Works out what a shader declares for binding, and carries the values of one run between the
 * evaluator and a simulated machine. layoutOf turns the shader's symbols into bindings and push
 * constant ranges. Resources keeps one input and one memory_ for the whole run: writeUniforms
 * evaluates the uniforms through valueOf, upload copies the blocks of memory_ into a machine, and
 * download reads them back by name. Uniforms have to be written before upload, because only blocks
 * that have an address by then are copied.
 */
#include "bed/program/resources.h"

#include <algorithm>
#include <bit>

#include "nur/type/table.h"
#include "nur/views.h"
#include "tzc/nur/api.h"
#include "tzc/nur/type.h"

using namespace tzc;

namespace {

// An image that is sampled is bound as one, and only such a one has levels. Functions may get it as
// an argument.
bool isSampled(const NUR_Shader* shader, const NUR_Symbol* image) {
    const auto hasPair = [&](auto isOfImage) {
        return std::ranges::any_of(idsOf(shader->globals), [&](uint32_t id) {
            const NUR_Symbol* symbol = symbolAt(shader, id);
            return symbol->flags & NUR_SYMFLAG_NO_VIRREG && isOfImage(symbol);
        });
    };
    // A pair that names the image directly settles it. The costlier walk over all instructions is
    // for images that reach a function as an argument or are asked for their levels.
    if (hasPair([&](const NUR_Symbol* pair) { return pair->imageId == image->id; })) return true;
    // A pair inside a function does not lead back to the image that a caller passes, so one such
    // pair makes every image that is an argument of some call count as sampled.
    const bool isParameterSampled =
        hasPair([](const NUR_Symbol* pair) { return pair->functionId != NUR_NONE; });
    const auto isImage = [&](const NUR_Operand* operand) {
        return operand->kind == NUR_OPND_SYMBOL && operand->symbol == image;
    };
    for (const NUR_Function* function : functionsOf(shader)) {
        for (const NUR_Inst* inst : instsOf(function)) {
            const bool asksForLevels = inst->opcode == NUR_OP_INTRINSIC &&
                                       inst->src[0]->intrinsic == NUR_INTRIN_IMAGE_QUERY_LEVELS;
            if (asksForLevels && isImage(argsOf(inst->src[1]->parameters)[0])) return true;
            if (isParameterSampled && inst->opcode == NUR_OP_PARM &&
                std::ranges::any_of(argsOf(inst->src[0]->parameters), isImage))
                return true;
        }
    }
    return false;
}

uint32_t descriptorTypeOf(const NUR_Shader* shader, const NUR_Symbol* symbol) {
    const uint32_t typeId = evalInnermostType(shader, symbol->typeId)->typeId;
    // Blocks are told by their kind alone, and samplers before images, so the builtin flags decide
    // only where the kind leaves a choice.
    if (symbol->kind == NUR_SYM_UBO) return TZC_DESCRIPTOR_UNIFORM_BUFFER;
    if (symbol->kind == NUR_SYM_BUFFER) return TZC_DESCRIPTOR_STORAGE_BUFFER;
    const uint32_t flags = builtinType(typeId).flags;
    if (symbol->kind == NUR_SYM_SAMPLER) {
        // This flag goes before the type: a sampler symbol that carries it is an input attachment
        // whatever its type says.
        if (symbol->flags & NUR_UNIFLAG_READ_AS_TEXTURE) return TZC_DESCRIPTOR_INPUT_ATTACHMENT;
        if (typeId == NUR_TYPE_SAMPLER) return TZC_DESCRIPTOR_SAMPLER;
        return flags & NUR_BUILTIN_SAMPLER_BUFFER ? TZC_DESCRIPTOR_UNIFORM_TEXEL_BUFFER
                                                  : TZC_DESCRIPTOR_COMBINED_IMAGE_SAMPLER;
    }
    if (flags & NUR_BUILTIN_SUBPASS_INPUT) return TZC_DESCRIPTOR_INPUT_ATTACHMENT;
    if (flags & NUR_BUILTIN_IMAGE_BUFFER) return TZC_DESCRIPTOR_STORAGE_TEXEL_BUFFER;
    return isSampled(shader, symbol) ? TZC_DESCRIPTOR_SAMPLED_IMAGE : TZC_DESCRIPTOR_STORAGE_IMAGE;
}

const TZC_CONST_HW_LOCATION* placeInProfile(const TZC_SHADER_EXECUTABLE_PROFILE& sep,
                                            const NUR_Symbol* uniform) {
    const TZC_CONST_MAPPING_TABLE& table = sep.constMapping;
    // A negative index becomes a huge one here, -1 for example 4294967295, so the range check
    // below turns it away and the caller gets null.
    const auto index = static_cast<uint32_t>(uniform->firstMappingIndex);
    if (!table.countOfConstArrayMapping ||
        index >= table.constArrayMappings->countOfSubArrayMapping) {
        return nullptr;
    }
    return &table.constArrayMappings->subArrayMappings[index].hwFirstConstLoc;
}

}  // namespace

std::optional<DeclaredLayout> layoutOf(const NUR_Shader* shader) {
    if (shader->clientKind != NUR_CLIENT_VK) return std::nullopt;
    DeclaredLayout layout;
    for (const NUR_IdList* list :
         {&shader->uniformBlocks, &shader->storageBlocks, &shader->uniforms}) {
        for (uint32_t id : idsOf(*list)) {
            const NUR_Symbol* symbol = symbolAt(shader, id);
            if (symbol->kind == NUR_SYM_UNIFORM) {
                // One plain uniform that the compiler did not make itself ends the search for the
                // whole shader, whatever has been gathered so far.
                const bool isUsers = symbol->storageClass == NUR_UNIFORM_PLAIN &&
                                     !(symbol->flags & NUR_SYMFLAG_COMPILER_GEN);
                if (isUsers) return std::nullopt;
                if (symbol->storageClass == NUR_UNIFORM_PUSH_CONSTANT)
                    layout.pushConstants.push_back(
                        {symbol->offset,
                         NUR_Type_GetTypeByteSize(shader, typeAt(shader, symbol->typeId))});
            } else if (symbol->kind == NUR_SYM_UBO &&
                       symbol->uniformBlock->flags & NUR_BLOCK_PUSH_CONSTANT) {
                layout.pushConstants.push_back({symbol->offset, symbol->uniformBlock->dataSize});
            } else if (symbol->binding >= 0) {
                const NUR_Type* type = typeAt(shader, symbol->typeId);
                // A symbol without a set goes to set 0. An array takes one binding with its length
                // as the count: four samplers at binding 2 without a set give set 0, binding 2,
                // count 4.
                layout.bindings.push_back(
                    {descriptorTypeOf(shader, symbol),
                     static_cast<uint32_t>(std::max(symbol->descriptorSet, 0)),
                     static_cast<uint32_t>(symbol->binding),
                     type->kind == NUR_TYPEKIND_ARRAY ? arrayLengthOf(type) : 1});
            }
        }
    }
    return layout;
}

// A variable that was vectorized out is not live itself, but its value may live on in the variable
// that it was merged into.
bool isLive(const NUR_Symbol* symbol) {
    return !(symbol->flags & (NUR_SYMFLAG_UNUSED | NUR_SYMFLAG_VECTORIZED_OUT));
}

std::vector<EvalRegister> Resources::valueOf(const NUR_Symbol* symbol) {
    // memory_ begins without a shader and is pointed at the symbol's own one before each
    // evaluation. It is kept between calls, since upload and download look for its blocks later.
    memory_.useShader(shaderOf(symbol));
    return EvalState(shaderOf(symbol), input_, memory_).initialValue(symbol);
}

void Resources::writeUniforms(NUR_Shader* compiled, const TZC_SHADER_EXECUTABLE_PROFILE& sep,
                              const Write& write, const Locate& locate) {
    for (uint32_t id : idsOf(compiled->uniforms)) {
        const NUR_Symbol* symbol = symbolAt(compiled, id);
        const bool isLiteral = symbol->flags & NUR_UNIFLAG_INITIALIZED;
        // Skips what has no constant register, and what is filled in elsewhere: loadStage writes
        // literals from the profile's constant values, and the spill address along with the spill
        // memory.
        if (symbol->kind == NUR_SYM_SAMPLER || !symbol->uniform || symbol->uniform->hwReg < 0 ||
            isLiteral || symbol->storageClass == NUR_UNIFORM_TEMP_REG_SPILL_MEM_ADDRESS) {
            continue;
        }
        // The profile must know the uniform even when `locate` is given, because its own place is
        // compared with the located one below.
        const TZC_CONST_HW_LOCATION* own = placeInProfile(sep, symbol);
        if (!own) continue;
        const TZC_CONST_HW_LOCATION* place = locate ? locate(symbol) : own;
        if (!place) continue;
        // Evaluated only once a place is certain, since valueOf throws when there is no value.
        const std::vector<EvalRegister> value = valueOf(symbol);
        // Each element of an array of images that is used has an entry of its own, or a copy of it.
        const bool isElement =
            place->hwRegNo == own->hwRegNo && place->hwRegRange == own->hwRegRange;
        const uint32_t count = symbol->kind == NUR_SYM_IMAGE && isElement
                                   ? static_cast<uint32_t>(symbol->uniform->usedCount)
                                   : place->hwRegRange;
        const uint32_t channels =
            builtinType(evalInnermostType(compiled, symbol->typeId)->typeId).channels;
        // Bounded by both sides: a place may have fewer registers than the value, or more.
        for (uint32_t reg = 0; reg < std::min<size_t>(count, value.size()); ++reg) {
            uint32_t mask = place->validChannelMask;
            // Component i goes to the i-th set bit of the mask, as each step clears the lowest
            // bit. With mask 0b1100 and two channels, component 0 lands in channel 2 and component
            // 1 in channel 3.
            for (uint32_t i = 0; mask && i < channels; ++i, mask &= mask - 1) {
                const EvalWord word = value[reg][i];
                // An undefined word is left out, so the register keeps what it held before.
                if (word.isDefined) write(place->hwRegNo + reg, std::countr_zero(mask), word.bits);
            }
        }
    }
}

std::map<uint32_t, Texture> Resources::texturesOf(const NUR_Shader* compiled) {
    std::map<uint32_t, Texture> textures;
    for (uint32_t id : idsOf(compiled->uniforms)) {
        const NUR_Symbol* symbol = symbolAt(compiled, id);
        const NUR_Type* type = typeAt(compiled, symbol->typeId);
        // Separate samplers hold no texture of their own, and the base sampler is no texture of
        // the shader.
        const bool isTexture =
            symbol->kind == NUR_SYM_SAMPLER && id != compiled->baseSamplerId &&
            evalInnermostType(compiled, symbol->typeId)->typeId != NUR_TYPE_SAMPLER;
        if (!isTexture || symbol->uniform->hwReg < 0) continue;
        for (uint32_t i = 0; i < (type->kind == NUR_TYPEKIND_ARRAY ? arrayLengthOf(type) : 1);
             ++i) {
            // The key is the slot: an array of three at register 5 fills slots 5, 6 and 7.
            textures[symbol->uniform->hwReg + i] = evalTextureOf(symbol, i);
        }
    }
    return textures;
}

void Resources::upload(McMemory& memory, uint32_t groupCount) const {
    for (const auto& [name, block] : memory_.blocks()) {
        // Words are appended, so the machine's memory must hold nothing at these addresses
        // beforehand.
        std::vector<uint32_t>& words = memory[block.address];
        for (const EvalWord& word : block.words) {
            words.push_back(word.isDefined ? word.bits : McMachine::kNotWritten);
        }
        // Groups that run side by side each need a part of their own: 16 words for 4 groups become
        // 64. A count of 0 is taken as 1.
        if (memory_.isShared(block)) words.resize(words.size() * std::max(groupCount, 1u));
    }
}

EvalValues Resources::download(const McMemory& memory, const EvalValues& expected) const {
    EvalValues values;
    for (const auto& [name, words] : expected) {
        const auto block = memory_.blocks().find(name);
        if (block != memory_.blocks().end()) {
            // The whole block is returned as the machine holds it, with each word marked as
            // defined.
            for (const uint32_t bits : memory.at(block->second.address))
                values[name].push_back({bits, true});
            continue;
        }
        // Nobody has asked for its address, so nothing that the shader stores has arrived.
        values[name] = words;
        // Words that the evaluator saw stored become undefined, while the others keep the expected
        // value.
        for (EvalWord& word : values[name]) word.isDefined = !word.isStored;
    }
    return values;
}

void dropScratchMemory(EvalValues& memory) {
    // Blocks to drop are known by a name that begins with "#". As download goes by the expected
    // names, it is then not asked for them either.
    std::erase_if(memory, [](const auto& entry) { return entry.first.starts_with("#"); });
}

std::string disassemble(const TZC_SHADER_EXECUTABLE_PROFILE& sep, const ztHW_CAPS& caps) {
    TZC_MC_CODEC codec;
    tzcMC_BeginCodec(&codec, &caps, tzcGetHint(&sep.exeHints, TZC_HINT_executeOnDual16), 0);
    std::string text;
    for (uint32_t pc = 0; pc < sep.instCount; ++pc) {
        char buffer[512] = "";
        TZC_DUMPER dumper;
        tzcDumper_Initialize(&dumper, nullptr, nullptr, buffer, sizeof buffer);
        tzcMC_DisassembleInst(&codec, &sep.machineCode[pc], pc, &dumper);
        std::string line = buffer;
        // Cuts the line at its last '#'. Without one, rfind gives npos, the largest value, and min
        // keeps the full length.
        line.resize(std::min(line.size(), line.rfind('#')));
        // For a line of nothing but blanks npos + 1 wraps to 0, which leaves an empty line.
        text += line.substr(0, line.find_last_not_of(' ') + 1) + "\n";
    }
    return text;
}
