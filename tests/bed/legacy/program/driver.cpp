// The driver's half: it turns names into places by the records of the linked shaders, and knows no
// state by its number.
#include <algorithm>

#include "bed/legacy/eval/state.h"
#include "bed/legacy/program.h"
#include "bed/program/resources.h"

using namespace tzc;

namespace {

// For code that does not say how many work groups run at a time.
constexpr uint32_t kGroupCount = 5 * 3 * 2;  // that the evaluator's ids go up to

// Only the legacy generator leaves the fragment stage's special inputs at 0, or says the size of a
// work group in halves alone.
bool isLegacyCode(const LegacyProgram& program) {
    // The hints must exist here: load() throws for a program without them, and the constructor of
    // LegacyDriver has run load() before bind() asks this.
    const ztHINTS& hints = *program.state.hints;
    if (program.computes()) return !hints.workGroupSizeX;
    return !ztUseFullNewLinker(ztHW_HasFeature(ztGetHWCaps(), TZC_HW_FULL_LINKER));
}

// Builds the chip from a linked program: the state buffer as command words, the delta list, and
// the hints. A program that was not linked has no hints and ends in an McError.
Hardware load(const LegacyProgram& program) {
    const ztPROGRAM_STATE& state = program.state;
    if (!state.hints) throw McError{"a program without hints"};
    // The state's sizes are in bytes, while the spans count words.
    std::span<const uint32_t> delta = {state.stateDelta, state.stateDeltaSize / 4};
    const std::span<const uint32_t> commands = {state.stateBuffer, state.stateBufferSize / 4};
    // A compute program is stored without its delta list.
    std::vector<uint32_t> same;
    // Rebuilds the list from the commands, and is skipped when the program has one. A header has
    // the first state in its low 16 bits and the count in the low 10 bits of its upper half, where
    // 0 stands for 1024: an upper half of 0x0801 gives (2049 - 1) % 1024 + 1 = 1, and 0x0800 gives
    // 1024.
    for (size_t at = 0; delta.empty() && at < commands.size();) {
        const uint32_t count = ((commands[at] >> 16) - 1) % 1024 + 1;
        same.insert(same.end(), {commands[at] & 0xffff, count});
        same.insert(same.end(), &commands[at + 1], &commands[at + 1] + count);
        // A record is the first state, the count, the values and this closing word.
        same.push_back(0xFEEFFEEF);
        // A header and its values fill an even number of words, so padding is stepped over: a
        // count of 1 moves on by 2 words, counts of 2 and 3 by 4.
        at += (count + 2) / 2 * 2;
    }
    return Hardware(*ztGetHWCaps(), commands, delta.empty() ? same : delta, *state.hints,
                    isLegacyCode(program));
}

bool hasBounds(const ztUNIFORM* uniform) {
    return uniform->flags & ztUNIFORM_FLAG_HAS_BOUNDS;
}

// The address, the first and the last byte of the block, and its size.
EvalRegister withBounds(uint32_t start, uint32_t size, uint32_t offset = 0) {
    // The last byte is inclusive. A start of 0x1000, a size of 64 and an offset of 16 give 0x1010,
    // 0x1000, 0x103F and 64.
    return {{{start + offset, true}, {start, true}, {start + size - 1, true}, {size, true}}};
}

// The values of one stage's uniforms, also of those that the link has made or moved.
class StageValues {
  public:
    // The world works on the driver's memory, so that the stages find the same named blocks there.
    // state_ is made from world_ and must stay declared after it.
    StageValues(const ztSHADER* shader, const EvalInput& input, EvalMemory& memory,
                const ztHINTS& hints)
        : shader_(shader), world_(shader, input, &memory), state_(world_, input), hints_(hints) {}

    // Gives the registers of a uniform, one for each row of each element. Whatever the link did
    // not make or move falls through to the evaluator's state, so the special cases have to come
    // first.
    LegacyState::Registers of(const ztUNIFORM* uniform) {
        // A uniform that stands for a storage block gets no uniform block looked up.
        const ztUNIFORM_BLOCK* block = sl::standsForStorageBlock(uniform)
                                           ? nullptr
                                           : uniformBlocksOf(shader_).at(uniform->blockIndex);
        // Blocks whose names begin with '#' belong to one stage and are filled by fill(); the
        // others are shared and found by name.
        const bool isOwn = block && block->name[0] == '#';
        if (uniform->category == ztUNIFORM_BLOCK_ADDRESS && isOwn)
            return {withBounds(fill(block).address, block->byteSize, uniform->addressChainOffset)};
        // A member of a named block that became a uniform is read from the block's memory, and so
        // agrees with what a load through the block's address finds.
        if (uniform->category == ztUNIFORM_BLOCK_MEMBER && block && !isOwn)
            return memberOf(world_.block(block->name), uniform);
        // The hints may leave these counts at 0, but the code is told of at least one.
        if (uniform->category == ztUNIFORM_WORK_GROUP_COUNT)
            return {{{{std::max(hints_.concurrentGroupCount, 1u), true}}}};
        if (uniform->category == ztUNIFORM_WORK_THREAD_COUNT)
            return {{{{std::max(hints_.concurrentItemCount, 1u), true}}}};
        // With bounds, the evaluator's register has the address in its first word and the size in
        // its second; withBounds() spreads these over four.
        LegacyState::Registers registers = state_.valueOf(uniform);
        if (hasBounds(uniform))
            for (EvalRegister& each : registers) each = withBounds(each[0].bits, each[1].bits);
        return registers;
    }

  private:
    // Calls visit(register, component, byte offset).
    template <class Visit>
    static void forEachWord(const ztUNIFORM* member, Visit visit) {
        // A register is one row of one element, so the register number splits into element and row
        // by the rows of the type. With an offset of 16, 4 rows, an element stride of 64 and a
        // vector stride of 16, register 6 is row 2 of element 1, which starts at 80. Component 1
        // then lies at 80 + 32 + 4 = 116, or row-major at 80 + 16 + 8 = 104.
        const ztSHADER_TYPE_INFO& type = sl::typeInfoOf(member);
        const bool isRowMajor = type.rows > 1 && member->stageBits.isRowMajor;
        for (uint32_t reg = 0; reg < sl::registerCountOf(member); ++reg) {
            const uint32_t row = reg % type.rows;
            const uint32_t element = member->offset + reg / type.rows * member->elementStride;
            for (uint32_t i = 0; i < type.components; ++i)
                visit(reg, i,
                      element + (isRowMajor ? i * member->vectorStride + 4 * row
                                            : row * member->vectorStride + 4 * i));
        }
    }

    LegacyState::Registers memberOf(const EvalMemory::Block& block, const ztUNIFORM* member) {
        LegacyState::Registers registers(sl::registerCountOf(member));
        forEachWord(member, [&](uint32_t reg, uint32_t component, uint32_t offset) {
            registers[reg][component] = world_.memory.wordAt(block.address + offset);
        });
        return registers;
    }

    // The default block and the constant block. Each stage gets its own.
    const EvalMemory::Block& fill(const ztUNIFORM_BLOCK* block) {
        // The stage's type in the name keeps blocks of the same name in two stages apart, as the
        // memory is shared.
        const std::string name = block->name + std::to_string(shader_->type);
        // The constants come ready from the shader, so no members are evaluated for them.
        if (sl::nameOf(block).starts_with(ztCONSTANT_UBO_NAME))
            return world_.room(name, block->byteSize, shader_->constantUboData);
        const EvalMemory::Block& room = world_.room(name, block->byteSize, nullptr);
        for (const ztUNIFORM* member : uniformsOf(shader_)) {
            if (member->category != ztUNIFORM_BLOCK_MEMBER || member->blockIndex != block->index)
                continue;
            const LegacyState::Registers value = state_.valueOf(member);
            forEachWord(member, [&](uint32_t reg, uint32_t component, uint32_t offset) {
                // A member can reach past the end of the block; those words have no place in the
                // room and are dropped.
                if (offset < block->byteSize)
                    world_.memory.wordAt(room.address + offset) = value[reg][component];
            });
        }
        return room;
    }

    const ztSHADER* shader_;
    LegacyWorld world_;
    LegacyState state_;
    const ztHINTS& hints_;
};

// Only the legacy generator leaves its constants to the driver.
bool isAddressOfConstants(const ztUNIFORM* uniform) {
    return uniform->category == ztUNIFORM_BLOCK_ADDRESS &&
           sl::nameOf(uniform).starts_with(ztCONSTANT_UBO_NAME);
}

// A negative physical means that there is no register to write. Uniforms that are inactive or
// already initialized, and the address for spills, are left alone as well.
bool isSetByDriver(const ztUNIFORM* uniform) {
    return uniform->physical >= 0 && sl::hasTypeId(uniform) &&
           !(uniform->flags & (ztUNIFORM_FLAG_INACTIVE | ztUNIFORM_FLAG_INITIALIZED)) &&
           sl::kindOf(uniform) != ztUNIFORM_KIND_SPILL_ADDRESS;
}

}  // namespace

// load() comes first and throws without hints, which bind() reads unchecked. input_ has to be
// declared before memory_, which is made from it.
LegacyDriver::LegacyDriver(const LegacyProgram& program, const EvalInput& input)
    : hardware(load(program)), program_(program), input_(input), memory_(nullptr, input_) {
    hardware.givesFloatIds = true;
    // The chip of the bed counts a draw's first vertex in.
    input_.values.try_emplace("#sh_startVertex", std::vector{0u});
    // Graphics shaders lie in the slots of their stage numbers, while a compute shader or kernel
    // in slot 0 goes to the compute pipe.
    for (uint32_t stage = 0; stage < ztGRAPHICS_STAGE_COUNT; ++stage)
        if (const ztSHADER* shader = program.shaders[stage].get())
            bind(shader, program.computes() ? hardware.computePipe() : Hardware::Stage(stage));
    // Copied after all stages are bound, since binding makes rooms and fills them. Undefined words
    // get a pattern that marks them as not written.
    for (const auto& [name, block] : memory_.blocks()) {
        std::vector<uint32_t>& words = hardware.memory[block.address];
        for (const EvalWord& word : block.words)
            words.push_back(word.isDefined ? word.bits : McMachine::kNotWritten);
    }
}

// The addresses of the linker's own memory are in the states already.
void LegacyDriver::bind(const ztSHADER* shader, Hardware::Stage pipe) {
    // Robustness is one switch for the whole chip, so a single stage that asks for it turns it on
    // for all.
    hardware.isRobust |= shader->flags & ztSHADER_FLAG_ALONE_ROBUST && !isLegacyCode(program_);
    // Groups that run at the same time need their own copies of the shared variables. A block of
    // 16 bytes gets 16 * 30 = 480 when the hints name no count.
    const uint32_t groups = program_.state.hints->concurrentGroupCount;
    for (const ztSTORAGE_BLOCK* block : storageBlocksOf(shader))
        if (block->blockFlags & ztBLOCK_FLAG_SHARED_VARIABLES)
            memory_.room(block->name, block->byteSize * (groups ? groups : kGroupCount));
    // The copy is taken before this stage writes. States that the program, or a stage bound
    // earlier, has set are therefore not overwritten below.
    const std::map<uint32_t, uint32_t> linkers = hardware.states;
    StageValues values(shader, input_, memory_, *program_.state.hints);
    for (const ztUNIFORM* uniform : uniformsOf(shader)) {
        if (!isSetByDriver(uniform)) continue;
        const ztSHADER_TYPE_INFO& type = sl::typeInfoOf(uniform);
        const bool isArray = uniform->flags & ztUNIFORM_FLAG_ARRAY;
        const uint32_t length =
            uniform->usedArraySize ? uniform->usedArraySize : std::max(uniform->arrayLength, 1);
        // A sampler takes a texture place instead of constants, and an array takes consecutive
        // places, with a name for each element.
        if (sl::isSampler(uniform)) {
            for (uint32_t i = 0; i < length; ++i)
                hardware.textures[pipe][uniform->physical + i] = {
                    isArray ? evalElementName(uniform->name, i) : uniform->name,
                    opaqueTypeOf(uniform->type)};
            continue;
        }
        hardware.isRobust |= hasBounds(uniform);
        if (isAddressOfConstants(uniform) && !isLegacyCode(program_)) continue;
        const LegacyState::Registers value = values.of(uniform);
        // The low two bits of the swizzle say where in the register the value starts. A start of 2
        // leaves room for two components, so writing stops before the next register.
        const uint32_t first = uniform->swizzle & 3;
        const uint32_t components = hasBounds(uniform) ? 4 : type.components;
        // Either side may be shorter: the linked array may use fewer elements than the evaluator
        // gives values for, or the other way round.
        for (uint32_t reg = 0; reg < std::min<size_t>(length * type.rows, value.size()); ++reg) {
            for (uint32_t i = 0; i < std::min(components, 4 - first); ++i) {
                const uint32_t state =
                    hardware.constantState(pipe, uniform->physical + reg, first + i);
                // An undefined component leaves its state as it was.
                if (value[reg][i].isDefined && !linkers.contains(state))
                    hardware.states[state] = value[reg][i].bits;
            }
        }
    }
}

// Takes the registers from the linked vertex shader but the values from the input, which
// compareDraw() makes with the unlinked one.
void LegacyDriver::placeAttributes(std::map<uint32_t, McChannels>& vertex, const EvalInput& input) {
    const ztSHADER* shader = program_.shaders[0].get();
    LegacyWorld world(shader, input);
    const LegacyState state(world, input);
    for (const ztATTRIBUTE* attribute : attributesOf(shader)) {
        if (!(attribute->flags & ztATTRIBUTE_FLAG_ENABLED) || attribute->inputIndex < 0) continue;
        uint32_t reg = attribute->inputIndex;
        for (const EvalRegister& value : state.valueOf(attribute, std::nullopt)) {
            // Attributes may share a register, so an entry that exists is added to, and undefined
            // components do not wipe what is there.
            McChannels& to = vertex.try_emplace(reg++, kNothingWritten).first->second;
            for (uint32_t i = 0; i < 4; ++i)
                if (value[i].isDefined) to[i] = value[i].bits;
        }
    }
}

// Reads the chip's memory, not the evaluator's, so it shows what a draw or a group has stored.
// Each word counts as defined, even one that still has the pattern for not written.
EvalValues LegacyDriver::memory() const {
    EvalValues values;
    for (const auto& [name, block] : memory_.blocks())
        for (const uint32_t bits : hardware.memory.at(block.address))
            values[name].push_back({bits, true});
    return values;
}

std::string LegacyProgram::listing() const {
    std::string text;
    for (uint32_t stage = 0; stage < ztGRAPHICS_STAGE_COUNT; ++stage) {
        if (!shaders[stage]) continue;
        text += dumpShader(shaders[stage].get());
        // Before a link there is no machine code, and the dump of the shader is all there is to
        // list.
        if (!state.hints) continue;
        try {
            // The global qualifier picks the function of this file; without it the member load()
            // would hide it.
            const Hardware hardware = ::load(*this);
            auto code =
                hardware.codeOf(computes() ? hardware.computePipe() : Hardware::Stage(stage));
            TZC_SHADER_EXECUTABLE_PROFILE sep{};
            sep.machineCode = code.insts.data();
            sep.instCount = code.insts.size();
            text += disassemble(sep, *ztGetHWCaps());
        } catch (const McError& error) {
            // The error becomes part of the text, so that a report about a broken program still
            // comes out.
            text += error.what + "\n";
        }
    }
    return text;
}
