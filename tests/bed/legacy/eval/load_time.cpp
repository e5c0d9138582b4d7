// What a driver does for load-time constants whenever uniforms change: it walks the expressions,
// hands the library the uniforms that each reads, and keeps the results that have a uniform.
#include <utility>

#include "bed/legacy/eval/state.h"
#include "support/try.h"
#include "tzc/legacy/optimizer.h"

using namespace tzc;

// An expression may come from a branch that never runs, so its index may lie anywhere.
std::optional<ztOPT_LTC_VALUE> LegacyState::loadTimeSource(uint32_t expression, uint32_t which,
                                                           const ztOPT_LTC_VALUE* table) {
    ztUNIFORM* uniform;
    int32_t row, constantOffset, index;
    ztOPT_LTC_VALUE record{};
    if (failed(ztOPT_GetUniformSrcLTC(const_cast<ztSHADER*>(shader_), expression, which, table,
                                      &uniform, &row, &constantOffset, &index, &record)))
        throw EvalError{"no source of a load-time expression"};
    // Nothing is needed from the driver here. The caller then passes a null pointer for this
    // source to the folding.
    if (!uniform) return std::nullopt;
    if (uniform->flags & ztUNIFORM_FLAG_INITIALIZED)
        throw EvalError{"a load-time expression asks the driver for a constant"};
    const Registers registers = valueOf(uniform);
    // A negative row turns into a huge unsigned number, so this one test catches both ends. The
    // record then goes back as the library filled it.
    if (static_cast<uint32_t>(row) >= registers.size()) return record;
    const ztSL_INSTRUCTION& inst = shader_->ltcExpressions[expression];
    for (uint32_t position = 0; position < 4; ++position)
        record.value[position].bits =
            registers[row][sl::componentAt(inst.source[which].swizzle, position)].bits;
    // Only the first source of a load is an address to follow. This return also ends the recursion
    // below, which asks for source 1.
    if (inst.opcode != ztSL_LOAD || which) return record;

    const sl::Source offset = sl::sourceOf(inst, 1);
    const std::optional given = loadTimeSource(expression, 1, table);
    uint32_t address = record.value[0].bits;
    // The offset comes from a uniform if the library names one, else from the table entry that the
    // temp numbers, else from the constant itself.
    address += given             ? given->value[0].bits
               : offset.isTemp() ? table[offset.number()].value[offset.swizzle & 3].bits
                                 : offset.bits();
    // The address moves on only for enabled components. With y and w enabled and address 100, y
    // gets the word at 100 and w the one at 104.
    for (uint32_t position = 0; position < 4; ++position)
        if (inst.target.enable >> position & 1)
            record.value[position].bits =
                world_.memory.read(std::exchange(address, address + 4), 4).bits;
    return record;
}

void LegacyState::computeLoadTimeConstants() {
    ztSHADER* shader = const_cast<ztSHADER*>(shader_);
    std::vector<ztOPT_LTC_VALUE> table(shader->ltcInstructionCount);
    for (uint32_t at = 0; at < table.size();) {
        const ztSL_INSTRUCTION& inst = shader->ltcExpressions[at];
        const bool isSelect = inst.opcode == ztSL_SET;
        const std::optional a = loadTimeSource(at, 0, table.data());
        const std::optional b = loadTimeSource(at, 1, table.data());
        // A select is spread over two instructions, and its third operand is source 1 of the
        // second one.
        const std::optional c = isSelect ? loadTimeSource(at + 1, 1, table.data()) : std::nullopt;
        ztOPT_LTC_VALUE result;
        if (failed(ztOPT_DoConstantFoldingLTC(shader, at, a ? &*a : nullptr, b ? &*b : nullptr,
                                              c ? &*c : nullptr, isSelect, &result, table.data())))
            throw EvalError{"a load-time expression that the library cannot compute"};
        // The uniform of a select is looked up under its second instruction, so the step must come
        // before the lookup.
        at += isSelect;
        if (const int32_t number = ztSHADER_GetLtcCodeUniformIndex(shader, at); number != -1) {
            EvalRegister& value = loadTimeConstants_[sl::uniformByNumber(shader, number)];
            // Enabled components are packed to the front: with y and w enabled, y goes to value[0]
            // and w to value[1].
            for (uint32_t component = 0, packed = 0; component < 4; ++component)
                if (result.enable >> component & 1)
                    value[packed++] = {result.value[component].bits, true};
        }
        // A jump is taken when the x of its result is not zero. Expressions that are jumped over
        // leave no entry in loadTimeConstants_.
        at = inst.opcode == ztSL_JMP && result.value[0].bits ? inst.target.index : at + 1;
    }
}

// One that lies in an arm that was not taken is not defined.
EvalRegister LegacyState::loadTimeValue(const ztUNIFORM* uniform) {
    // An empty map means that nothing was computed yet. The lookup below adds a default entry for
    // a uniform that the walk did not reach.
    if (loadTimeConstants_.empty()) computeLoadTimeConstants();
    return loadTimeConstants_[uniform];
}
