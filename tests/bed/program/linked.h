// Links the stages of a program with tzcLinkProgram, does what a driver does with the profile and
// the states, lets the chip of hardware.h draw or compute, and compares with the evaluator on the
// sources:
//
//     EXPECT_EQ(linksRight({vertexText, fragmentText}, {.chip = useChip("full")}), "");
//
// Compared are the positions and point sizes of all vertices, the ends of primitives, tessellation
// levels and modes, feedback, all that the fragments write, their kills, and all memory. Varyings
// count through what the next stage makes of them. A control stage says its `input_vertices`.
#pragma once

#include <initializer_list>

#include "bed/nur/text/shader_text.h"
#include "bed/program/reference.h"
#include "bed/program/stage.h"
#include "tzc/hw_states.h"
#include "tzc/link.h"

class Resources;

// Links copies of the shaders. A Vulkan program gets a resource layout as an application makes it,
// and its constants go only where the tables of the profile say.
// With TZC_COMPILE_SEPARATE_STAGES the stages are compiled apart, and only their profiles are
// joined.
class LinkedProgram {
  public:
    explicit LinkedProgram(std::span<NUR_Shader* const> sources, const CompileSetup& setup = {});
    explicit LinkedProgram(std::initializer_list<std::string_view> texts,
                           const CompileSetup& setup = {});
    LinkedProgram(const LinkedProgram&) = delete;
    ~LinkedProgram();

    // From the evaluator's results for the sources. The states and the profile may have been
    // changed.
    std::string difference() const;
    NUR_Shader* source(uint32_t stage) const { return sources_[stage].get(); }
    // The code of all stages.
    std::string listing() const;
    // The chip with the program's states and no more; throws an McError.
    Hardware load() const;
    // Gives it the uniforms, textures and memory.
    void bind(Hardware& hardware, Resources& resources) const;

    ztSTATUS status = ztSTATUS_OK;
    std::string complaint;                   // of the checkers, or about the status
    ShaderPtr shaders[TZC_PEP_STAGE_COUNT];  // as the linker has left them
    TZC_PROGRAM_EXECUTABLE_PROFILE pep = {};
    TZC_HW_PIPELINE_SHADERS_STATES states = {};

  private:
    void link();
    bool compileFirst(NUR_Shader* shader, const TZC_PROGRAM_LINK_PARAM& request);
    void placeAttributes(Draw& draw, const EvalInput& input) const;
    std::string drawDifference(const EvalInput& input) const;
    std::string groupDifference(const EvalInput& input) const;

    CompileSetup setup_;
    TZC_SYSTEM_CONTEXT context_;
    bool hasLayout_ = false;
    ShaderPtr sources_[TZC_PEP_STAGE_COUNT];
};

std::string linksRight(std::span<NUR_Shader* const> sources, const CompileSetup& setup = {});
std::string linksRight(std::initializer_list<std::string_view> texts,
                       const CompileSetup& setup = {});
