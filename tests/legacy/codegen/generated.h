// One stage through the legacy code generator alone, as it is written: nothing optimises it first.
#pragma once

#include <gtest/gtest.h>

#include <cmath>
#include <set>
#include <sstream>

#include "bed/half.h"
#include "bed/legacy/eval/state.h"
#include "bed/legacy/program.h"
#include "bed/program/resources.h"
#include "bed/results.h"
#include "legacy/codegen/engine/pattern.h"
#include "legacy/codegen/resources/resources.h"

// The constructor builds the link tree and the generator's state, generate() fills `code`, and
// run(), text() and difference() then look at that code. The shader is not owned and must outlive
// the object. The chip in use must stay the same throughout, because each step asks for it again.
class Generated {
  public:
    // For the chip in use. Inputs and uniforms get their places with generate().
    explicit Generated(ztSHADER* shader, uint32_t flags = ztLINK_LIVE_RANGES) : shader_(shader) {
        // Handed to tree_ before the status is looked at, so that a tree left by a failed call is
        // destroyed too.
        ztLINKTREE* tree = nullptr;
        status = ztLINKTREE_Construct(&tree);
        tree_.reset(tree);
        if (!status) status = ztLINKTREE_Build(tree, shader, flags);
        if (status) return;
        // No optimiser has run. The flag is set by hand and the tree marked live, so that the
        // generator takes the instructions as they were written.
        tree->isOptimized = true;
        ztLINKTREE_MarkAllLive(tree);
        status = _ztCG_Initialize(tree, flags, &codegen);
    }

    // With a pattern, that of a shader whose one instruction another pattern of its shape takes.
    ztSTATUS generate(const ztCG_PATTERN_ROW* pattern = nullptr) {
        ztHINTS hints{};
        if (!status) status = _ztCG_PlaceInputs(tree_.get(), &codegen, &hints);
        if (!status) status = _ztCG_MapUniforms(tree_.get(), &codegen, &hints);
        // Each step runs only if the ones before it succeeded, so status keeps the first failure.
        if (!status) status = pattern ? emitBy(pattern) : _ztCG_GenerateCode(tree_.get(), &codegen);
        // Appends to `code`, so generate() is meant to be called once for an object.
        for (const ztCODEGEN_FUNCTION& entry : codegen.functions)
            code.insert(code.end(), entry.code.insts.begin(), entry.code.insts.end());
        if (!status)
            noteResult({reinterpret_cast<char*>(code.data()), code.size() * sizeof code[0]});
        return status;
    }

    // The first row of the pattern that takes this instruction, or null.
    const ztCG_PATTERN_ROW* patternAt(uint32_t index) const {
        tzc::cg::Match match;
        return matchAt(index, &match) ? match.pattern : nullptr;
    }

    // An instruction a line, without its number and its words.
    std::string text() const {
        TZC_MC_CODEC codec;
        tzcMC_BeginCodec(&codec, ztGetHWCaps(), codegen.isDual16, 0);
        std::string all;
        // Each instruction is a copy: setting the pack bit makes the text the same whether or not
        // it was set, and leaves `code` as it is.
        for (TZC_MC_INST inst : code) {
            // In a texture read and an image access the bit means something else.
            const uint32_t opcode = tzc::cg::opcodeOf(inst);
            if (!tzc::cg::isTextureRead(inst) && !mcIsImageAccess(opcode) &&
                !mcIsAny(opcode, MC_OP_IMG_ADDR, MC_OP_IMG_ADDR_3D))
                mcSet(inst, mcField::kPack, 1);
            char buffer[512] = "";
            TZC_DUMPER dumper;
            tzcDumper_Initialize(&dumper, nullptr, nullptr, buffer, sizeof buffer);
            tzcMC_DisassembleInst(&codec, &inst, 0, &dumper);
            std::istringstream words(buffer);
            std::string line, word;
            // The first word, the number, is read and dropped, and the loop stops at the first
            // word that starts with '#'. So "7 a b #c" becomes "a b".
            for (words >> word; words >> word && word[0] != '#';)
                line += (line.empty() ? "" : " ") + word;
            all += line + "\n";
        }
        return all;
    }

    // What holds of all code, also of that which no evaluator can run.
    std::string complaint() const {
        TZC_MC_CODEC codec;
        tzcMC_BeginCodec(&codec, ztGetHWCaps(), codegen.isDual16, 0);
        for (const TZC_MC_INST& words : code) {
            TZC_MC_DECODED_INST inst;
            if (!tzcMC_DecodeInst(&codec, &words, &inst)) return "an unknown instruction";
            // run() makes just maxRegister + 1 temps, so a higher destination would fall outside
            // them.
            if (inst.hasDest && inst.dest.reg > codegen.maxRegister) return "an uncounted register";
            // A pair of register and index counts once however often it is read, so two sources
            // may share a constant but not read two different ones.
            std::set<std::pair<uint32_t, uint32_t>> constants;
            for (const TZC_MC_SRC& source : std::span(inst.sources, inst.sourceCount))
                if (source.readsConstant) constants.emplace(source.reg, source.relative);
            if (constants.size() > 1) return "two constant registers";
        }
        return "";
    }

    // Throws an EvalError when there is no value for a uniform.
    EvalResult run(const EvalInput& input = {}, uint32_t dual16Thread = 0) const {
        LegacyWorld world(shader_, input);
        LegacyState state(world, input);
        McMachine machine(*ztGetHWCaps());
        // The tests try patterns that links do not need on this chip.
        for (const uint32_t feature : {TZC_HW_FLOOR_CEIL_SIGN, TZC_HW_EXTENDED_INSTS,
                                       TZC_HW_MULTISAMPLE_FETCH, TZC_HW_SQRT_SIN_COS})
            ztHW_SetFeature(&machine.caps, feature, 1);
        machine.packsComponents = false;
        machine.hasNeighbours = shader_->type != ztSHADER_TYPE_VERTEX;
        // maxRegister is the highest number in use, not a count.
        machine.temps.resize(codegen.maxRegister + 1);
        if (codegen.isDual16) machine.dual16Thread = dual16Thread;
        setInputs(state, machine);
        setUniforms(state, machine);
        // Storage blocks are copied into the machine's memory at their addresses before the run
        // and read back from the same addresses after it.
        for (const auto& [name, block] : world.memory.blocks())
            for (const EvalWord& word : block.words)
                machine.memory[block.address].push_back(word.bits);

        const McRunResult ran = mcRun(machine, code, codegen.endPC - 1, true);
        EvalResult result = {.error = ran.error, .isKilled = ran.killed};
        for (const auto& [name, block] : world.memory.blocks())
            for (const uint32_t bits : machine.memory[block.address])
                result.memory[name].push_back({bits, true});
        for (uint32_t position = 0; position < tree_->outputCount; ++position) {
            const ztOUTPUT* output = shader_->outputs[position];
            const ztLINKTREE_TEMP& temp = tree_->tempArray[tree_->outputArray[position].tempIndex];
            // With preallocated registers the temp's own index is the register. A negative
            // register means that the output has none: its words are then zero and marked
            // undefined.
            const int32_t reg = codegen.isPreallocated ? temp.index : temp.reg;
            for (uint32_t i = 0; i < 4; ++i) {
                // A temp may start at a later channel of its register: with a shift of 2, x is
                // found in z, and z wraps round to x.
                uint32_t bits = reg < 0 ? 0 : machine.temps[reg][(i + temp.shift) % 4];
                // Two threads share a register, thread 0 in the low half. Of 0xc0003c00, thread 0
                // gets 1 and thread 1 gets -2.
                if (codegen.isDual16)
                    bits = std::bit_cast<uint32_t>(halfToFloat(bits >> 16 * dual16Thread & 0xffff));
                result.outputs[evalNameOf(output->nameLength, output->name)].push_back(
                    {bits, reg >= 0});
            }
        }
        return result;
    }

    // Empty when the code does what `expected` says the shader does.
    std::string difference(EvalResult expected, const EvalInput& input, uint32_t thread = 0) const {
        // Infinities and NaNs that the shader is expected to give are marked undefined. `expected`
        // is a copy, so the caller's results stay as they were.
        for (auto& [name, words] : expected.outputs)
            for (EvalWord& word : words)
                word.isDefined &= !word.isFloat || std::isfinite(word.asFloat());
        dropScratchMemory(expected.memory);
        const auto writesHalf = [](const ztSL_INSTRUCTION& inst) {
            return inst.target.format == ztSL_FLOAT16;
        };
        // One instruction that writes a half is enough to loosen the tolerance for the whole
        // shader, as its rounding can spread to later results.
        const bool hasHalves =
            codegen.isDual16 || std::ranges::any_of(tzc::codeOf(shader_), writesHalf);
        const Tolerance tolerance = hasHalves ? Tolerance{0.05f, 0.02f} : kChipTolerance;
        // The order matters: code is run only after generation succeeded and complaint() found
        // that it decodes and stays within the counted registers.
        std::string wrong = status ? "status " + std::to_string(status) : complaint();
        if (wrong.empty()) wrong = ::difference(expected, run(input, thread), tolerance);
        return wrong.empty() ? "" : wrong + "\n" + dumpCode(shader_) + "----\n" + text();
    }

    // Set by the constructor and then by generate(); once it is a failure, the later steps are
    // skipped and difference() reports it.
    ztSTATUS status;
    ztCODEGEN codegen{};
    std::vector<TZC_MC_INST> code;

  private:
    bool matchAt(uint32_t index, tzc::cg::Match* match) const {
        // Only as many instructions as the longest match can span are made canonical. The extra
        // entry stays zeroed, so the list ends in an empty instruction.
        std::vector<ztSL_INSTRUCTION> canonical(tree_->codeCount + 1);
        for (uint32_t at = index; at < std::min(index + tzc::cg::kLongestMatch, tree_->codeCount);
             ++at)
            canonical[at] = tzc::cg::canonical(&codegen, at);
        return findMatch({&codegen, &canonical[index], index}, match);
    }

    // The match is made with the row that the matcher finds, which binds the operands, and then
    // the wanted row is put in its place. This works only if both rows have the same shape and the
    // match starts at instruction 0.
    ztSTATUS emitBy(const ztCG_PATTERN_ROW* pattern) {
        tzc::cg::Match match;
        if (!matchAt(0, &match)) return ztSTATUS_FAILED;
        match.pattern = pattern;
        codegen.currentFunction = &codegen.functions[0];
        TZC_TRY(emitMatch(&codegen, match));
        codegen.endPC = _ztCG_GetCurrentPc(&codegen);
        return ztSTATUS_OK;
    }

    void setInputs(const LegacyState& state, McMachine& machine) const {
        for (const ztATTRIBUTE* attribute : tzc::attributesOf(shader_)) {
            if (attribute->inputIndex < 0) continue;
            uint32_t reg = attribute->inputIndex;
            for (const EvalRegister& value : state.valueOf(attribute, std::nullopt)) {
                // In dual16 the position keeps full 32-bit values, and each thread has a register
                // of its own for it. The other inputs are halves.
                const bool isPair = codegen.isDual16 && attribute->nameLength == ztBUILTIN_POSITION;
                for (uint32_t i = 0; i < 4; ++i) {
                    if (!value[i].isDefined) continue;
                    const bool isHalved = codegen.isDual16 && !isPair;
                    // The multiplication puts the same half into both threads: 1.0 is 0x3c00 and
                    // becomes 0x3c003c00.
                    machine.temps.at(reg + (isPair ? *machine.dual16Thread : 0))[i] =
                        isHalved ? floatToHalf(value[i].asFloat()) * 0x10001 : value[i].bits;
                }
                ++reg;
            }
        }
    }

    void setUniforms(LegacyState& state, McMachine& machine) const {
        using namespace tzc;
        for (const ztUNIFORM* uniform : uniformsOf(shader_)) {
            if (uniform->physical < 0 || !sl::hasTypeId(uniform)) continue;
            if (sl::isSampler(uniform)) {
                // Each element of a sampler array is a texture of its own with its own name; a
                // single sampler keeps the plain name.
                for (uint32_t i = 0; i < sl::registerCountOf(uniform); ++i)
                    machine.textures[uniform->physical + i] = {
                        uniform->flags & ztUNIFORM_FLAG_ARRAY ? evalElementName(uniform->name, i)
                                                              : uniform->name,
                        opaqueTypeOf(uniform->type)};
                continue;
            }
            uint32_t reg = uniform->physical;
            for (const EvalRegister& value : state.valueOf(uniform)) {
                // The uniform's swizzle says where it lies: a scalar placed in z writes channel 2
                // of its register and leaves the rest to others.
                for (uint32_t i = 0; i < sl::typeInfoOf(uniform).components; ++i)
                    machine.uniforms.at(reg)[sl::componentAt(uniform->swizzle, i)] = value[i].bits;
                ++reg;
            }
        }
        // Constants that the generator placed in uniform registers must be filled in as well.
        // Those held in temps have no such register.
        for (const ztCG_CONST_ENTRY& entry : codegen.constantList)
            for (uint32_t i = 0; i < entry.count && !entry.isInTemp; ++i)
                machine.uniforms.at(entry.reg)[sl::componentAt(entry.swizzle, i)] = entry.values[i];
    }

    ztSHADER* shader_;
    std::unique_ptr<ztLINKTREE, void (*)(ztLINKTREE*)> tree_ = {nullptr, ztLINKTREE_Destroy};
};

// Empty when the code of the shader does what the shader says, in each of some runs.
inline std::string generatesRight(ztSHADER* shader, uint32_t flags = ztLINK_LIVE_RANGES,
                                  EvalInput input = {}) {
    std::vector<EvalResult> expected;
    // Evaluated for all seeds before the generator gets the shader, since generating may change
    // it.
    for (input.seed = 0; input.seed < 3; ++input.seed) expected.push_back(evaluate(shader, input));
    Generated generated(shader, flags);
    (void)generated.generate();
    std::string wrong;
    // Seeds 0 and 2 look at thread 0 and seed 1 at thread 1, so both halves of dual16 code are
    // checked.
    for (input.seed = 0; input.seed < 3 && wrong.empty(); ++input.seed)
        wrong = generated.difference(expected[input.seed], input, input.seed % 2);
    return wrong;
}
