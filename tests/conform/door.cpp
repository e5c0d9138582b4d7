// What the drivers of all doors do alike.
#include "conform/door.h"

#include "bed/chip.h"
#include "tzc/options.h"

namespace conform {

TZC_HW_CONFIG useChipOf(const Setup& setup) {
    // The legacy generator runs two threads at a time only as a whole, with 16 bits for everything.
    constexpr uint32_t kWhereItFits = 2, kAlways = 3;
    TZC_HW_CONFIG chip = useChip(setup.chip);
    const bool isLegacy =
        setup.level ? *setup.level < 2 : !ztHW_HasFeature(&chip.caps, TZC_HW_FULL_LINKER);
    if (setup.isMedium) setChipFeature(chip, TZC_HW_DUAL16, true);
    ztGetOptimizerOption()[ztOPTION_DUAL16_GIVEN] = setup.isMedium;
    ztGetOptimizerOption()[ztOPTION_DUAL16_MODE] = !setup.isMedium ? 0
                                                   : isLegacy      ? kWhereItFits
                                                                   : kAlways;
    return chip;
}

void requireLinked(ztSTATUS status, const std::string& complaint, const std::string& details) {
    if (complaint.starts_with("after "))
        throw Verdict{Outcome::Wrong,
                      "the checker complains " + complaint.substr(0, complaint.find(':')),
                      complaint};
    if (status != ztSTATUS_OK)
        throw Verdict{Outcome::Refused, frontend::reasonFor(status), details};
}

std::vector<uint32_t> fillBlock(uint32_t byteSize, const std::vector<frontend::Member>& members,
                                const std::string& prefix, const Uniforms& uniforms) {
    constexpr std::string_view kFirst = "[0]";
    std::vector<uint32_t> words((byteSize + 3) / 4);
    for (const frontend::Member& member : members) {
        const std::string name = prefix + member.name;
        auto set = uniforms.find(name);
        // An array has the name of its first element too.
        if (set == uniforms.end() && name.ends_with(kFirst))
            set = uniforms.find(name.substr(0, name.size() - kFirst.size()));
        if (set != uniforms.end()) member.write(set->second, words);
    }
    return words;
}

std::string bufferName(const std::string& block, uint32_t binding) {
    return block.starts_with(kCounters) ? block : std::to_string(binding);
}

void addBuffers(const BufferBlocks& blocks, const Bindings& bindings, EvalInput& input) {
    for (const auto& [block, buffer] : blocks) {
        if (!bindings.buffers.contains(buffer)) notTranslated(kUnfilledResource, block);
        input.memory[block] = bindings.buffers.at(buffer);
    }
}

// A block that no code has asked for has no address.
Chip withBuffers(Hardware hardware, const BufferBlocks& blocks, const EvalMemory& memory) {
    Chip chip = {std::move(hardware)};
    for (const auto& [block, buffer] : blocks)
        if (const auto found = memory.blocks().find(block); found != memory.blocks().end())
            chip.buffers[buffer] = found->second.address;
    return chip;
}

Image& imageOf(const Bindings& bindings, const std::string& uniform) {
    const auto set = bindings.uniforms.find(uniform);
    const uint32_t unit = set == bindings.uniforms.end() ? 0 : set->second.at(0);
    if (!bindings.images.contains(unit)) notTranslated(kUnfilledResource, uniform);
    return *bindings.images.at(unit);
}

}  // namespace conform
