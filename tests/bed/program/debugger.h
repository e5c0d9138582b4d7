// Whether a debugger is told the truth:
//
//     EXPECT_EQ(debuggerErrs(shader.nur.get(), {.chip = useChip("full")}), "");
//
// The shader, which has debug information, runs as its source and as machine code. Whenever the
// machine stops at an instruction where a variable is said to have a place, that must hold a value
// which the variable has in the source while it runs that instruction's line. All variables have
// theirs at once: none may show what it has in another round of a loop.
#pragma once

#include "bed/legacy/program.h"
#include "bed/machine/machine.h"
#include "bed/program/linked.h"
#include "tzc/debuginfo.h"

// How many components of variables have a place, at all instructions where the machine has stopped.
// Each should that always has a value on the instruction's line.
struct DebuggerViews {
    uint32_t found = 0;
    uint32_t missed = 0;
    std::string firstMissed = {};
};

// One for each location of the variable; regFirst is TZC_DI_NONE where it has no place at the pc.
std::vector<TZC_DI_VARIABLE_LOCATION> placesOf(const TZC_DI_CONTEXT* info, uint32_t pc,
                                               const char* name);

// What one of its registers holds.
uint32_t wordAt(const TZC_DI_VARIABLE_LOCATION& place, uint32_t reg, uint32_t channel,
                const McMachine& thread, const McMachine& group);
// By pc, 0 for none. A return has none: several may have become one, with the line of any.
std::vector<uint32_t> linesOf(std::span<const TZC_MC_INST> code, const TZC_DI_CONTEXT* info);

std::string debuggerErrs(NUR_Shader* source, const CompileSetup& setup,
                         DebuggerViews* views = nullptr);
// Of one stage while the program draws, once.
std::string debuggerErrs(const LinkedProgram& program, uint32_t stage,
                         DebuggerViews* views = nullptr);
// The same compute shader has come through the legacy door, and is linked.
std::string debuggerErrs(NUR_Shader* source, const LegacyProgram& linked, EvalInput input,
                         uint32_t runs, DebuggerViews* views = nullptr);
// Of one stage while it draws. The sources are those of the same text.
std::string debuggerErrs(const StageShaders& sources, const LegacyProgram& linked, uint32_t stage,
                         EvalInput input, uint32_t runs, DebuggerViews* views = nullptr);
