// The layout of a pipeline's resources, with more in it than the shaders use, as applications write
// them: one for many pipelines. The tests make theirs with it too, so it needs nothing else.
#pragma once

#include <algorithm>
#include <map>
#include <span>
#include <vector>

#include "tzc/tzc.h"

namespace frontend {

class PipelineLayout {
  public:
    // What a stage declares; `stage` is a TZC_PEP_STAGE.
    void add(uint32_t stage, std::span<const TZC_PROG_VK_BINDING> bindings,
             std::span<const TZC_PUSH_CONST_RANGE> pushConstants) {
        stages_ |= 1u << stage;
        for (const TZC_PROG_VK_BINDING& binding : bindings) {
            if (binding.set >= sets_.size()) sets_.resize(binding.set + 1);
            const auto [known, isNew] = sets_[binding.set].try_emplace(binding.binding, binding);
            if (!isNew) merge(known->second, binding);
        }
        for (const TZC_PUSH_CONST_RANGE& range : pushConstants)
            pushedBytes_ = std::max(pushedBytes_, range.offset + range.size);
    }

    // When all stages are in. Both records live as long as this object does.
    TZC_PROGRAM_RESOURCE_LAYOUT* forProgram() {
        finish();
        return &program_;
    }
    TZC_SHADER_RESOURCE_LAYOUT* forShader() {
        finish();
        return &shader_;
    }

  private:
    using Set = std::map<uint32_t, TZC_PROG_VK_BINDING>;

    // A texture and a sampler with one number are the halves of one descriptor.
    static void merge(TZC_PROG_VK_BINDING& known, const TZC_PROG_VK_BINDING& other) {
        if (known.type != other.type) known.type = TZC_DESCRIPTOR_COMBINED_IMAGE_SAMPLER;
        known.arraySize = std::max(known.arraySize, other.arraySize);
    }

    // The application may give the offset of a buffer late, which the shader does not see.
    static uint32_t lateType(uint32_t type) {
        if (type == TZC_DESCRIPTOR_UNIFORM_BUFFER) return TZC_DESCRIPTOR_UNIFORM_BUFFER_DYNAMIC;
        if (type == TZC_DESCRIPTOR_STORAGE_BUFFER) return TZC_DESCRIPTOR_STORAGE_BUFFER_DYNAMIC;
        return type;
    }

    // Other pipelines have longer arrays, and more bindings behind a gap.
    static void addSpares(uint32_t number, Set& set) {
        for (auto& [index, binding] : set) {
            binding.arraySize += binding.arraySize > 1;
            if (index % 2) binding.type = lateType(binding.type);
        }
        uint32_t next = set.rbegin()->first + 2;
        for (const uint32_t type :
             {TZC_DESCRIPTOR_UNIFORM_BUFFER, TZC_DESCRIPTOR_COMBINED_IMAGE_SAMPLER,
              TZC_DESCRIPTOR_SAMPLED_IMAGE, TZC_DESCRIPTOR_SAMPLER, TZC_DESCRIPTOR_STORAGE_BUFFER,
              TZC_DESCRIPTOR_STORAGE_IMAGE}) {
            set[next] = {type, number, next, 1};
            ++next;
        }
    }

    void finish() {
        if (!records_.empty() || !bindings_.empty()) return;
        records_.resize(sets_.size());
        for (uint32_t number = 0; number < sets_.size(); ++number) {
            if (!sets_[number].empty()) addSpares(number, sets_[number]);
            for (const auto& [index, binding] : sets_[number]) {
                records_[number].push_back({binding, stages_});
                bindings_.push_back(binding);
            }
            setRecords_.push_back(
                {static_cast<uint32_t>(records_[number].size()), records_[number].data()});
        }
        // One range for all stages, whichever part of it each declares.
        range_ = {{0, (pushedBytes_ + 15) / 16 * 16}, stages_};
        const uint32_t rangeCount = pushedBytes_ ? 1 : 0;
        program_ = {static_cast<uint32_t>(setRecords_.size()), setRecords_.data(), rangeCount,
                    &range_};
        shader_ = {static_cast<uint32_t>(bindings_.size()), bindings_.data(), rangeCount,
                   &range_.range};
    }

    std::vector<Set> sets_;
    uint32_t stages_ = 0;
    uint32_t pushedBytes_ = 0;

    std::vector<std::vector<TZC_PROGRAM_BINDING>> records_;
    std::vector<TZC_PROGRAM_DESCRIPTOR_SET> setRecords_;
    std::vector<TZC_PROG_VK_BINDING> bindings_;
    TZC_PROGRAM_PUSH_CONST_RANGE range_ = {};
    TZC_PROGRAM_RESOURCE_LAYOUT program_ = {};
    TZC_SHADER_RESOURCE_LAYOUT shader_ = {};
};

}  // namespace frontend
