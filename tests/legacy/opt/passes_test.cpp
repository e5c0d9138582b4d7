// Each pass makes its change, and leaves alone what only looks like its case. Every shader is also
// run before and after.
#include <malloc.h>

#include <ctime>
#include <set>

#include "bed/legacy/program.h"
#include "bed/listed_app.h"
#include "config/option_parser.h"
#include "hep_test.h"
#include "legacy/opt/optimize.h"
#include "tzc/debuginfo.h"
#include "tzc/legacy/dump.h"
#include "tzc/legacy/merge.h"

using namespace tzc;
using testing::HasSubstr;

namespace {

using LegacyPasses = LegacyOptimizerTest;

// The head for nearly all tests of this file: two attributes, an array of four uniforms, a storage
// block of 256 bytes and t1 as the output. Snippets may add declarations of their own at their
// start. In dumps a and b appear as attribute(0) and attribute(1), which some tests search for.
LegacyShaderPtr parse(const std::string& code) {
    return parseLegacy(
        "fragment\nattribute float4 a\nattribute float4 b\nuniform float4 k[4]\n"
        "storageblock data size(256)\noutput float4 o = t1\n" +
        code);
}

// One row of the table below: a pass, the shader it is given and the shader it has to make of it.
struct Case {
    LegacyPass pass;
    const char* before;
    const char* after;  // null: as before
};

// Sets the flag in the optimizer that runLegacyPass has constructed and then runs the ordinary
// pass, so a row of the table can ask for the behaviour under the full linker. Its first row has
// the same shader as the row before it, and there the copy has to stay whole.
ztSTATUS optimizeMovesForNur(ztOPTIMIZER* optimizer) {
    optimizer->usesFullLinker = true;
    return ztOpt_OptimizeMOVInstructions(optimizer);
}

// Both shaders are parsed and compared as dumps, so spacing and label names do not matter, but the
// order of the code and the numbers of the temps do. A row with nullptr looks like a case for its
// pass and must come out unchanged. The remarks between the rows tell what stands in the way
// there.
const Case kCases[] = {
    {ztOpt_RemoveDeadCode, "MUL t2, a, b\nJMP.L on, t2.x, 0.5\non:\nMOV t1, a", "MOV t1, a"},
    {ztOpt_RemoveDeadCode,
     "MOV t2, a\nCALL f\nMOV t1, t2\nfunction f() {\nJMP.L out, a.x, 0.5\nMOV t2, b\nout:\nRET\n}",
     nullptr},
    {ztOpt_OptimizeMOVInstructions, "MUL t2, a, b\nMOV t3, t2.wzyx\nMOV t1, t3",
     "MUL t1, a.wzyx, b.wzyx"},
    {ztOpt_OptimizeMOVInstructions, "MOV t2, -a\nADD t1, |t2|, t2.yxzw", "ADD t1, |a|, -a.yxzw"},
    // Others would read the minus as part of the number, or not at all.
    {ztOpt_OptimizeMOVInstructions, "MOV t2, -a\nAND_BITWISE i3, i2, 255\nI2F t1, i3", nullptr},
    {ztOpt_OptimizeMOVInstructions, "MOV t2, -a\nSTORE t2, data, 0\nMOV t1, a", nullptr},
    {ztOpt_OptimizeMOVInstructions, "MOV t2, -a\nSET.Z t1, t2, b\nSET.NZ t1, t2, a", nullptr},
    {ztOpt_OptimizeMOVInstructions, "NORM t2.xyz, a\nMOV t1.xy, t2.xy", nullptr},
    {ztOpt_OptimizeMOVInstructions, "LOAD t2.xy, data, 16\nMOV t1.x, t2.x", "LOAD t1.x, data, 16"},
    {ztOpt_OptimizeMOVInstructions, "LOAD t2.xy, data, 16\nMOV t1.y, t2.y", nullptr},
    {ztOpt_OptimizeMOVInstructions, "MOV t2.mp.x, a\nADD i3.x, i2.x, 1\nI2F t1, i3.x", nullptr},
    {ztOpt_OptimizeMOVInstructions, "SIN t1, a\nMOV t2, t1\nMOV t1, t2", "SIN t1, a"},
    {ztOpt_OptimizeMOVInstructions, "MOV t1, a\nCOS t2, t1\nMOV t1, a\nSTORE t1, data, 0",
     "MOV t1, a\nCOS t2, a\nSTORE t1, data, 0"},
    {ztOpt_OptimizeMOVInstructions,
     "SIN t2, a\nMOV t3, t2\nSTORE t2, data, 0\nCOS t2, b\nADD t1, t3, t2", nullptr},
    // The index has moved on.
    {ztOpt_OptimizeMOVInstructions,
     "uniform float4 u[4]\nMOV i3.x, 1\nMOV t2, u[i3.x]\nMOV i3.x, 2\nADD t1, t2, u[i3.x]",
     nullptr},
    {ztOpt_OptimizeMOVInstructions, "SIN t2, a\nMOV t3, t2\nSTORE t3.x, data, 0\nADD t1, t3, t2",
     "SIN t2, a\nMOV t3.x, t2.x\nSTORE t3.x, data, 0\nADD t1, t2, t2"},
    // What the second MOV brings back is no longer there.
    {ztOpt_OptimizeMOVInstructions,
     "SIN t1, a\nSTORE t1, data, 16\nMOV t2, t1\nCOS t1, b\nSTORE t1, data, 0\nMOV t1, t2",
     nullptr},
    // The sine would read the t5 that the cosine writes.
    {ztOpt_OptimizeMOVInstructions,
     "COS t5, a\nSIN t4, t5\nCOS t5, b\nMOV t2, t4\nCALL f\nMOV t1, t3\n"
     "function f(in t2, out t3) {\nADD t3, t2, t5\nRET\n}",
     nullptr},
    // A result is moved right behind its call.
    {ztOpt_OptimizeMOVInstructions,
     "CALL f\nMOV t2, t3\nADD t1, t2, b\nfunction f(out t3) {\nADD t3, a, a\nRET\n}", nullptr},
    // The full linker gives a copy that has to stay the register of the input.
    {ztOpt_OptimizeMOVInstructions, "MOV t2, a\nSIN t3.x, t2.y\nMOV t2.y, t3.x\nCOS t1, t2",
     "MOV t2.xzw, a.xzzw\nSIN t3.x, a.y\nMOV t2.y, t3.x\nCOS t1, t2"},
    {optimizeMovesForNur, "MOV t2, a\nSIN t3.x, t2.y\nMOV t2.y, t3.x\nCOS t1, t2", nullptr},
    {optimizeMovesForNur, "MOV t2, a\nMUL t1, t2, t2.x", "MUL t1, a, a.x"},
    // What comes back is negated.
    {ztOpt_OptimizeMOVInstructions,
     "variable float4 list[2] = t4\nSIN t1, a\nMOV t4, -t1\nSTORE t1, data, 0\nMOV t1, t4\nSTORE "
     "t4, data, 16",
     nullptr},
    {ztOpt_RemoveDeadCode, "uniform sampler2D s\nTEXBIAS s, a.x\nTEXLD t2, s, a\nMOV t1, a",
     "uniform sampler2D s\nMOV t1, a"},
    {ztOpt_RemoveDeadCode, "SET.Z t1, a.x, b\nSET.NZ t1, a.x, k\nJMP end\nMOV t1, a\nend:",
     "SET.Z t1, a.x, b\nSET.NZ t1, a.x, k"},
    {ztOpt_PropagateConstants,
     "MOV t2.x, 2.0\nJMP.L on, a.x, 0.5\nMOV t2.x, 2.0\non:\nMUL t1, a, t2.x",
     "MOV t2.x, 2.0\nJMP.L on, a.x, 0.5\nMOV t2.x, 2.0\non:\nMUL t1, a, 2.0"},
    {ztOpt_PropagateConstants,
     "MOV t2.x, 2.0\nJMP.L on, a.x, 0.5\nMOV t2.x, 3.0\non:\nMUL t1, a, t2.x", nullptr},
    {ztOpt_PropagateConstants,
     "MOV t2.x, 2.0\nJMP.L on, t2.x, 0.5\nMOV t2.x, 3.0\non:\nMUL t1, a, t2.x",
     "MOV t2.x, 2.0\nJMP.L on, 2.0, 0.5\nMOV t2.x, 3.0\non:\nMUL t1, a, 3.0"},
    {ztOpt_InlineDeepCallStacks,
     "CALL f\nfunction f() {\nSIN t1, a\nCALL g\nRET\n}\nfunction g() {\nCALL h\nRET\n}\n"
     "function h() {\nCOS t2, t1\nSIN t1, t2\nRET\n}",
     "CALL f\nfunction f() {\nSIN t1, a\nCALL h\nRET\n}\n"
     "function h() {\nCOS t2, t1\nSIN t1, t2\nRET\n}"},
    {ztOpt_PropagateConstants, "ADD t2.x, 1.5, 2.25\nMUL t3, a, 1.0\nADD t1, t3, t2.x",
     "MOV t2.x, 3.75\nMOV t3, a\nADD t1, t3, 3.75"},
    {ztOpt_PropagateConstants,
     "RSHIFT i2.x, -8, 1\nMOD i3.x, -7, 2\nDIV i4.x, -2147483648, -1\nMOV t1, a",
     "MOV i2.x, -4\nMOV i3.x, -1\nMOV i4.x, -2147483648\nMOV t1, a"},
    {ztOpt_PropagateConstants, "ADD u2.x, |4294967295u|, 2u\nMOV t1, a", "MOV u2.x, 1u\nMOV t1, a"},
    {ztOpt_PropagateConstants, "MOV i2.x, 2\nMOV t1, k[i2.x]", "MOV i2.x, 2\nMOV t1, k[2]"},
    {ztOpt_PropagateConstants, "MOV t2.x, 2.0\nMOV t1, k[t2.x]", "MOV t2.x, 2.0\nMOV t1, k[2]"},
    {ztOpt_PropagateConstants,
     "POW t2.x, a.x, 0.0\nPOW t3.x, a.x, 1.0\nDIV t4.x, a.x, 1.0\nDIV t5.x, 0.0, a.x\n"
     "POW t6.x, 0.0, a.x\nMOV t1, a",
     "MOV t2.x, 1.0\nMOV t3.x, a.x\nMOV t4.x, a.x\nMOV t5.x, 0.0\nMOV t6.x, 0.0\nMOV t1, a"},
    {ztOpt_PropagateConstants, "I2F t2.x, 4000000000u\nDIV i3.x, 7, 0\nMOV t1, a",
     "MOV t2.x, 4000000000.0\nMOV i3.x, 0\nMOV t1, a"},
    {ztOpt_PropagateArgumentConstants,
     "MOV t2.x, 1.0\nCALL kex_intrinsic_x\nMOV t1, a\nfunction kex_intrinsic_x(in t2.x) {\nRET\n}",
     nullptr},
    {ztOpt_PropagateArgumentConstants,
     "MOV t2.x, 1.0\nCALL f\nMOV t1, t3\nfunction f(in t2.x, out t3) {\nADD t3, a, t2.x\nRET\n}",
     "MOV t2.x, 1.0\nCALL f\nMOV t1, t3\nfunction f(out t3) {\nMOV t2.x, 1.0\nADD t3, a, "
     "t2.x\nRET\n}"},
    // The place of an argument counts among those that come in, and all calls must agree.
    {ztOpt_PropagateArgumentConstants,
     "MOV t2.x, 1.0\nMOV t4.x, 2.0\nCALL f\nMOV t2.x, 1.0\nMOV t4.x, 3.0\nCALL f\nMOV t1, t3\n"
     "function f(out t3, in t4.x, in t2.x) {\nADD t3, t4.x, t2.x\nRET\n}",
     "MOV t2.x, 1.0\nMOV t4.x, 2.0\nCALL f\nMOV t2.x, 1.0\nMOV t4.x, 3.0\nCALL f\nMOV t1, t3\n"
     "function f(out t3, in t4.x) {\nMOV t2.x, 1.0\nADD t3, t4.x, t2.x\nRET\n}"},
    {ztOpt_OptimizeConstantAssignment, "MOV t2.x, 1.0\nMOV t2.y, 2.0\nMOV t1.xy, t2.xy",
     "MOV t1.x, 1.0\nMOV t1.y, 2.0"},
    {ztOpt_PropagateArgumentConstants,
     "MOV t2.x, 1.0\nCALL f\nMOV t1, t2.x\nfunction f(inout t2.x) {\nADD t4.x, a, t2.x\nMOV t2.x, "
     "t4.x\nRET\n}",
     nullptr},
    {ztOpt_OptimizeConstantAssignment,
     "MOV t2.x, 1.0\nMOV t2.y, 2.0\nMOV t1.xy, t2.xy\nADD t1.z, a.x, t2.x", nullptr},
    // The target is read in between, the copy may not run, and one MOV writes more.
    {ztOpt_OptimizeConstantAssignment,
     "MOV t1, a\nMOV t2.x, 1.0\nMOV t2.y, 2.0\nSTORE t1.x, data, 0\nMOV t1.xy, t2.xy", nullptr},
    {ztOpt_OptimizeConstantAssignment,
     "MOV t1, a\nMOV t2.x, 1.0\nMOV t2.y, 2.0\nJMP.L end, a.x, 0.5\nMOV t1.xy, t2.xy\nend:",
     nullptr},
    {ztOpt_OptimizeConstantAssignment, "MOV t1, a\nMOV t2.xz, 1.0\nMOV t2.y, 2.0\nMOV t1.xy, t2.xy",
     nullptr},
    {ztOpt_InlineFunctions,
     "MOV t2, a\nCALL f\nMOV t1, t3\nfunction f(in t2, out t3) {\nMUL t3, t2, b\nRET\n}",
     "MOV t2, a\nMUL t3, t2, b\nMOV t1, t3"},
    {ztOpt_InlineFunctions, "CALL kex_intrinsic_x\nMOV t1, a\nfunction kex_intrinsic_x() {\nRET\n}",
     nullptr},
    {ztOpt_OptimizeMADD, "MUL t2, a, b\nSIN t3, a\nADD t1, t2, t3",
     "SIN t3, a\nMUL t2, a, b\nADD t1, t2, t3"},
    {ztOpt_OptimizeMADD, "MOV t3, a\nMUL t2, t3, b\nSIN t3, a\nADD t1, t2, t3", nullptr},
    {ztOpt_OptimizeMADD, "MOV t4, a\nMUL t2, t4, b\nSIN t3, t4\nADD t1, t2, t3",
     "MOV t4, a\nSIN t3, t4\nMUL t2, t4, b\nADD t1, t2, t3"},
    {ztOpt_MergeVectorInstructions, "MOV t1.x, a.w\nSIN t1.z, b\nMOV t2.x, a.x\nMOV t2.y, a.y",
     "MOV t1.x, a.w\nSIN t1.z, b\nMOV t2.xy, a.xyxx"},
    {ztOpt_MoveDefinitionBeforeUser,
     "MOV t1, a\nSIN t2, b\nJMP.L end, a.x, 0.5\nADD t1, t2, a\nend:",
     "MOV t1, a\nJMP.L end, a.x, 0.5\nSIN t2, b\nADD t1, t2, a\nend:"},
    {ztOpt_MoveDefinitionBeforeUser,
     "MOV t1, a\nSIN t2, b\nJMP.L end, a.x, 0.5\nMUL t1, t2, t2\nend:",
     "MOV t1, a\nJMP.L end, a.x, 0.5\nSIN t2, b\nMUL t1, t2, t2\nend:"},
    {ztOpt_MoveDefinitionBeforeUser,
     "MOV t1, a\nSIN t2, b\nJMP.L end, a.x, 0.5\nSET.Z t1, a, b\nSET.NZ t1, a, t2\nend:", nullptr},
    {ztOpt_MoveDefinitionBeforeUser,
     "MOV t3, a\nMOV t1, a\nSIN t2, b\nagain:\nADD t4, t3, 1.0\nMOV t3, t4\nJMP.G end, t3.x, 3.0\n"
     "ADD t1, t2, t3\nJMP.L again, t3.x, 2.0\nend:",
     nullptr},
    {ztOpt_MoveDefinitionBeforeUser,
     "uniform sampler2D s\nMOV t1, a\nSIN t2, b\nJMP.L end, a.x, 0.5\nTEXLD t1, s, t2\nend:",
     nullptr},
    {ztOpt_MoveLoadUsers, "LOAD i2.x, data, 0\nLOAD i3.x, data, 4\nI2F t1.x, i2.x\nI2F t1.y, i3.x",
     "LOAD i2.x, data, 0\nI2F t1.x, i2.x\nLOAD i3.x, data, 4\nI2F t1.y, i3.x"},
    {ztOpt_MoveLoadUsers,
     "LOAD i2.x, data, 0\nCMP.Z t1.x, i2.x, 0\nLOAD i3.x, data, 4\nCMP.NZ t1.y, i2.x, 0", nullptr},
    {ztOpt_MoveLoadUsers,
     "LOAD i2.x, data, 0\nLOAD i3.x, data, 4\nSTORE i2.x, data, 4\nI2F t1, i3.x", nullptr},
    // All users of a LOAD or none.
    {ztOpt_MoveLoadUsers,
     "LOAD i2.x, data, 0\nLOAD i3.x, data, 4\nI2F t1.x, i2.x\nADD i4.x, i2.x, i3.x\nI2F t1.y, i4.x",
     nullptr},
    {ztOpt_RemoveRedundantChecks,
     "MOV t1, a\nJMP.AND end, 6, 1\nMOV t1, b\nend:\nJMP.XOR out, 5, 5\nSIN t1, b\nout:",
     "MOV t1, a\nMOV t1, b\nSIN t1, b"},
    {ztOpt_RemoveRedundantChecks,
     "MOV t1, a\nJMP.L end, 1u, 4294967295u\nMOV t1, b\nend:", "MOV t1, a"},
    {ztOpt_RemoveRedundantChecks,
     "MOV t2.x, 0.0\nMOV t2.y, a.x\nMOV t1, a\nJMP.L end, t2.xy, 0.5\nMOV t1, b\nend:", nullptr},
    {ztOpt_MergeBranches,
     "MOV t1, a\nJMP.EQ end, a.x, b.x\nJMP.EQ end, a.y, b.y\nMOV t1, b\nend:", nullptr},
    {ztOpt_MergeBranches, "MOV t1, a\nJMP.L end, a.x, b.x\nJMP.L end, a.y, b.z\nMOV t1, b\nend:",
     "MOV t1, a\nJMP.GE on, a.xy, b.xz\nJMP end\non:\nMOV t1, b\nend:"},
    // Four at most. A vector jumps only when all its components agree.
    {ztOpt_MergeBranches,
     "MOV t1, a\nJMP.L end, a.x, b.x\nJMP.L end, a.y, b.z\nJMP.L end, a.z, b.y\nJMP.L end, a.w, "
     "b.w\n"
     "JMP.L end, a.x, b.w\nMOV t1, b\nend:",
     "MOV t1, a\nJMP.GE on, a, b.xzyw\nJMP end\non:\nJMP.L end, a.x, b.w\nMOV t1, b\nend:"},
    {ztOpt_MergeBranches,
     "MOV t1, a\nJMP.L end, a.x, b\nJMP.L end, a.y, b\nMOV t1, b\nend:", nullptr},
    {ztOpt_ZeroUninitializedVariables, "JMP.L on, a.x, 0.5\nMOV t2.x, b\non:\nADD t1, t2.x, t3",
     "MOV t2.x, 0.0\nJMP.L on, a.x, 0.5\nMOV t2.x, b\non:\nADD t1, t2.x, 0.0"},
    // The samplers are numbered from 64.
    {ztOpt_PropagateConstants,
     "uniform sampler2D r\nuniform sampler2D s[6]\nMOV i2.x, 70\nTEXLOD sampler(0+temp(2).x), a.x\n"
     "TEXLD t1, sampler(0+temp(2).x), a",
     "uniform sampler2D r\nuniform sampler2D s[6]\nMOV i2.x, 70\nTEXLOD s[5], a.x\nTEXLD t1, s[5], "
     "a"},
    {ztOpt_OptimizeMOVInstructions,
     "uniform sampler2D s[2]\nF2I i2.x, 65.0\nMOV i3.x, i2.x\n"
     "TEXLD t4, sampler(0+temp(3).x), a\nI2F t5, i2.x\nADD t1, t4, t5",
     "uniform sampler2D s[2]\nF2I i2.x, 65.0\nTEXLD t4, sampler(0+temp(2).x), a\nI2F t5, i2.x\n"
     "ADD t1, t4, t5"},
    {ztOpt_OptimizeMOVInstructions,
     "uniform sampler2D s[2]\nF2I i40000.x, 65.0\nMOV i3.x, i40000.x\n"
     "TEXLD t4, sampler(0+temp(3).x), a\nI2F t5, i40000.x\nADD t1, t4, t5",
     nullptr},
    // The copy keeps the number that its source has lost.
    {ztOpt_OptimizeMOVInstructions,
     "uniform sampler2D s[2]\nF2I i2.x, 65.0\nMOV i3.x, i2.x\nSTORE i2.x, data, 0\nF2I i2.x, 64.0\n"
     "TEXLD t4, sampler(0+temp(3).x), a\nI2F t5, i2.x\nADD t1, t4, t5",
     nullptr},
    {ztOpt_PropagateConstants, "DIV t3.x, 3.0, 2.0\nMOV t1, a", "MOV t3.x, 1.5\nMOV t1, a"},
    {ztOpt_PropagateConstants,
     "ABS i2.x, -5\nI2F t3.x, true\nADD i4.x, |-7|, 2\nSUB i5.x, -|-7|, 2\n"
     "NOT_BITWISE i6.x, 5\nADD t2.char.x, char(100), char(100)\nMOV t1, a",
     "MOV i2.x, 5\nMOV t3.x, 1.0\nMOV i4.x, 9\nMOV i5.x, -9\n"
     "MOV i6.x, -6\nMOV t2.char.x, char(-56)\nMOV t1, a"},
    // What has no result, or another one on the chip.
    {ztOpt_PropagateConstants,
     "POW t2.x, -2.0, 2.0\nRSQ t3.x, -1.0\n"
     "XOR_BITWISE b7.x, true, true\nADD.RTZ t8.x, 1.0, 2.0\nMOV t1, a",
     nullptr},
    // An index that leads out of its array is left alone. The jump is always taken.
    {ztOpt_PropagateConstants,
     "variable float4 v[2] = t5\nattribute float4 c[2]\nMOV t5, a\nMOV t6, b\nMOV i2.x, 2\n"
     "MOV i3.x, -1\nMOV i4.x, 4\nMOV t1, a\nJMP.L end, a.x, 1000.0\nMOV t1, v[i2.x]\n"
     "MOV t1, k[i3.x]\nMOV t1, k[i4.x]\nMOV t1, c[i3.x]\nTEXLD t1, sampler(0+temp(2).x), a\nend:",
     nullptr},
    {ztOpt_PropagateConstants,
     "variable float4 v[2] = t5\nMOV t5, a\nMOV t6, b\nMOV i2.x, 1\nMOV t1, v[i2.x]",
     "variable float4 v[2] = t5\nMOV t5, a\nMOV t6, b\nMOV i2.x, 1\nMOV t1, t6"},
    {ztOpt_PropagateConstants, "ADD.SAT t3.x, 3.0, 2.0\nMUL t1, a, t3.x",
     "MOV t3.x, 1.0\nMOV t1, a"},
    {ztOpt_MergeBranches,
     "MOV t1, a\nJMP.L else, a.x, 0.5\nJMP on\non:\nJMP end\nelse:\nMOV t1, b\nend:",
     "MOV t1, a\nJMP.L else, a.x, 0.5\nJMP end\nelse:\nMOV t1, b\nend:"},
    {ztOpt_MergeBranches,
     "MOV t1, a\nJMP.L on, a.x, 0.5\nMOV t1, b\nJMP on\non:\nJMP end\nMOV t1, k\nend:", nullptr},
    {ztOpt_OptimizeMADD, "RCP t4, b\nMUL t2.mp, k, t4\nSIN t3, a\nADD t1, t2.mp, t3", nullptr},
    {ztOpt_OptimizeMADD, "RCP t4, b\nMUL t2, k, t4\nSIN t3, a\nADD t1, t2, t3",
     "RCP t4, b\nSIN t3, a\nMUL t2, k, t4\nADD t1, t2, t3"},
    {ztOpt_OptimizeMADD, "COS t4, b\nMUL t2.mp, k, t4\nSIN t3, a\nADD t1, t2.mp, t3",
     "COS t4, b\nSIN t3, a\nMUL t2.mp, k, t4\nADD t1, t2.mp, t3"},
    {ztOpt_ZeroUninitializedVariables, "JMP.L on, a.x, 0.5\nMOV t2, b\non:\nADD t1, t2.x, t2.z",
     "MOV t2.xz, 0.0\nJMP.L on, a.x, 0.5\nMOV t2, b\non:\nADD t1, t2.x, t2.z"},
    // The second half of the select raises the first.
    {ztOpt_UpdatePrecision, "CMP.Z t1.dp, k, a.mp\nCMP.NZ t1.dp, k, b\nSIGN t2.dp, a",
     "CMP.Z t1, k, a.mp\nCMP.NZ t1, k, b\nSIGN t2.lp, a"},
    {ztOpt_UpdatePrecision,
     "MOV t2.dp, a.mp\nCALL f\nMOV t1.dp, t3.dp\nfunction f(in t2.dp, out t3.dp) {\nSIN t3.dp, "
     "t2.dp\nRET\n}",
     "MOV t2, a.mp\nCALL f\nMOV t1, t3\nfunction f(in t2, out t3) {\nSIN t3, t2\nRET\n}"},
    {ztOpt_UpdatePrecision, "MUL t2.dp, a.mp, 0.5\nADD t1.dp, t2.dp, k",
     "MUL t2.mp, a.mp, 0.5\nADD t1, t2.mp, k"},
    {ztOpt_UpdatePrecision, "MUL t2.mp, a.mp, 0.5\nSTORE t2.dp, data, 0\nSTORE t2, data, 16",
     "MUL t2.mp, a.mp, 0.5\nSTORE t2.mp, data, 0\nSTORE t2, data, 16"},
    // Each call starts anew.
    {ztOpt_ZeroUninitializedVariables,
     "CALL f\nMOV t5, t3\nCALL f\nADD t1, t3, t5\nfunction f(out t3) {\nJMP.L on, a.x, 0.5\nMOV "
     "t4, b\non:\n"
     "ADD t3, t4, a\nRET\n}",
     "CALL f\nMOV t5, t3\nCALL f\nADD t1, t3, t5\nfunction f(out t3) {\nMOV t4, 0.0\nJMP.L on, "
     "a.x, 0.5\n"
     "MOV t4, b\non:\nADD t3, t4, a\nRET\n}"},
    // An integer and a float in one temp.
    {ztOpt_OptimizeConstantAssignment, "MOV i2.x, 1\nMOV t2.y, 2.0\nMOV t1.xy, t2.xy", nullptr},
    // Side by side the two would be a select.
    {ztOpt_RemoveDeadCode, "SET.Z t2, a, b\nSIN t5, a\nSET.NZ t2.xy, a, k\nMOV t1, t2",
     "SET.Z t2, a, b\nNOP\nSET.NZ t2.xy, a, k\nMOV t1, t2"},
    // The index has moved on in the component that counts, and in another one.
    {ztOpt_OptimizeMOVInstructions,
     "uniform float4 u[4]\nMOV i3.y, 1\nMOV t2, u[i3.y]\nMOV i3.y, 2\nADD t1, t2, u[i3.y]",
     nullptr},
    {ztOpt_OptimizeMOVInstructions,
     "uniform float4 u[4]\nMOV i3.xy, 1\nMOV t2, u[i3.y]\nMOV i3.x, 2\nADD t1, t2, u[i3.x]",
     "uniform float4 u[4]\nMOV i3.y, 1\nMOV i3.x, 2\nADD t1, u[i3.y], u[i3.x]"},
    // A test of the top bits asks all components together.
    {ztOpt_OptimizeMOVInstructions,
     "F2I i4, a\nCMP.ANYMSB i2.xy, i4, 0\nMOV i1.zw, i2.xxxy\nMOV i1.xy, i4", nullptr},
    {ztOpt_OptimizeMOVInstructions, "SIN t2.mp, a\nMOV t1, t2.mp", "SIN t1, a"},
    // A debugger, or who else has marked a variable, finds all that is written to it.
    {ztOpt_OptimizeMOVInstructions, "variable float4 v flags(1) = t2\nMOV t2, a\nADD t1, t2, b",
     nullptr},
    {ztOpt_OptimizeMOVInstructions, "variable float4 v flags(1) = t2\nSIN t2, a\nMOV t1, t2",
     nullptr},
    {ztOpt_OptimizeMOVInstructions, "variable float4 v = t2\nMOV t2, a\nADD t1, t2, b",
     "variable float4 v = t2\nADD t1, a, b"},
    {ztOpt_PropagateConstants, "variable float4 v flags(1) = t2\nADD t2.x, 1.5, 2.25\nMOV t1, a",
     nullptr},
    // Nobody makes the second call.
    {ztOpt_PropagateArgumentConstants,
     "MOV t2.x, 1.0\nCALL f\nMOV t1, t3\nJMP end\nMOV t2.x, 2.0\nCALL f\nMOV t1, t3\nend:\n"
     "function f(in t2.x, out t3) {\nADD t3, a, t2.x\nRET\n}",
     "MOV t2.x, 1.0\nCALL f\nMOV t1, t3\nJMP end\nMOV t2.x, 2.0\nCALL f\nMOV t1, t3\nend:\n"
     "function f(out t3) {\nMOV t2.x, 1.0\nADD t3, a, t2.x\nRET\n}"},
    // An index reaches both arguments.
    {ztOpt_PropagateArgumentConstants,
     "variable float v[2] = t2\nMOV t2.x, 1.0\nMOV t3.x, 2.0\nMOV i5.x, 1\nCALL f\nMOV t1, t4\n"
     "function f(in t2.x, in t3.x, out t4) {\nADD t4, a, t2[i5.x].x\nRET\n}",
     nullptr},
    {ztOpt_OptimizeConstantAssignment, "MOV t2.mp.x, 1.0\nMOV t2.mp.y, 2.0\nMOV t1.xy, t2.mp.xy",
     "MOV t1.x, 1.0\nMOV t1.y, 2.0"},
    // The same register as a number of another kind.
    {ztOpt_MergeBranches,
     "F2I i2, a\nMOV t1, a\nJMP.L end, i2.x, 1\nJMP.L end, t2.y, 1\nMOV t1, b\nend:", nullptr},
    // Only of 0 a quotient is known.
    {ztOpt_PropagateConstants, "DIV t2.x, a.x, 0.0\nMOV t1, a", nullptr},
    // Somebody comes between the two, which makes no run.
    {ztOpt_MergeBranches,
     "MOV t1, a\nJMP.G on, a.z, b.z\nJMP.L end, a.x, b.x\non:\nJMP.L end, a.y, b.y\nMOV t1, "
     "b\nend:",
     nullptr},
    {ztOpt_RemoveRedundantChecks,
     "MOV t1, a\nJMP.NZ end, 1\nMOV t1, b\nend:\nJMP.Z out, 2.5\nSIN t1, b\nout:",
     "MOV t1, a\nSIN t1, b"},
    {ztOpt_MoveLoadUsers,
     "LOAD i2.x, data, 0\nLOAD i3.x, data, 4\nMULSAT i4.x, i2.x, 5\nADD i5.x, i4.x, i3.x\nI2F t1, "
     "i5.x",
     nullptr},
    // The second MOV reads the index that the first has written.
    {ztOpt_MergeVectorInstructions,
     "uniform int4 n[2] = (1, 0, 0, 0, 0, 1, 1, 1)\nMOV i2.x, 0\nMOV i2.x, n[i2.x].x\nMOV i2.y, "
     "n[i2.x].y\n"
     "I2F t1, i2.xyxy",
     nullptr},
    // What a neighbour computes must not depend on a jump.
    {ztOpt_MoveDefinitionBeforeUser,
     "MOV t1, a\nDSX t2, b\nJMP.L end, a.x, 0.5\nADD t1, t2, a\nend:", nullptr},
    {ztOpt_MoveDefinitionBeforeUser,
     "MOV t1, a\nSIN t2, b\nJMP.L end, a.x, 0.5\nDSX t1, t2\nend:", nullptr},
    {ztOpt_MoveDefinitionBeforeUser,
     "uniform sampler2D s\nMOV t1, a\nSIN t2, b\nJMP.L end, a.x, 0.5\nTEXLDP t1, s, t2\nend:",
     nullptr},
    // A driver's stub reads what its caller has written. What comes back from a function is not
    // touched either.
    {ztOpt_ZeroUninitializedVariables,
     "JMP.L on, a.x, 0.5\nMOV t2, a\non:\nCALL f\nMOV t1, t3\nfunction f(out t3) flags(0x4000) "
     "{\nADD t3, t2, t4\nRET\n}",
     nullptr},
    {ztOpt_ZeroUninitializedVariables,
     "CALL f\nMOV t1, t3\nfunction f(out t3) {\nJMP.L end, a.x, 0.5\nMOV t3, a\nend:\nRET\n}",
     nullptr},
    {ztOpt_UpdatePrecision, "attribute defaultp float4 c\nSIN t2.dp, c.dp\nMOV t1.dp, t2.dp",
     "attribute defaultp float4 c\nSIN t2, c.dp\nMOV t1, t2"},
    {ztOpt_UpdatePrecision,
     "uniform sampler2D s[2]\nF2I i2.mp.x, 65.0\nTEXLD t1.dp, sampler(0+temp(2).x), a",
     "uniform sampler2D s[2]\nF2I i2.mp.x, 65.0\nTEXLD t1.mp, sampler(0+temp(2).x), a"},
};

TEST_F(LegacyPasses, MakeTheirChanges) {
    for (const auto& [pass, before, after] : kCases) {
        // Without a wanted text the first one is parsed a second time. A separate shader is
        // needed, since the pass works on the first in place.
        const LegacyShaderPtr shader = parse(before), expected = parse(after ? after : before);
        // The expected shader also goes through runLegacyPass, with a pass that makes no change of
        // its own. It is thus taken into the optimizer and copied back like the other one, and the
        // dumps differ by nothing but the work of the pass under test.
        runLegacyPass(expected.get(), ztOpt_RemoveNOPs);
        // The pass is captured as a new variable because a name from a structured binding cannot
        // be captured by a lambda everywhere. The evaluator compares the shader before and after,
        // so a wrong text in the table cannot hide a wrong change.
        EXPECT_EQ(
            keepsBehaviour(shader.get(), [&, pass = pass] { runLegacyPass(shader.get(), pass); }),
            "");
        EXPECT_EQ(dumpCode(shader.get()), dumpCode(expected.get())) << before;
    }
}

TEST_F(LegacyPasses, WhatMayWriteOnlyPartsKeepsTheRest) {
    // All three write to t2 after the MOV has filled it. How much of the register they write
    // cannot be told from the instruction, so the MOV is not dead, although the whole of t2 seems
    // to be overwritten.
    for (const std::string code :
         {"INTRINSIC t2, 1, b", "INTRINSIC_ST t2, 1, b", "COPY t2, b, 4"}) {
        const LegacyShaderPtr shader = parse("MOV t2, a\n" + code + "\nMOV t1, t2");
        runLegacyPass(shader.get(), ztOpt_RemoveDeadCode);
        EXPECT_EQ(shader->code[0].opcode, ztSL_MOV) << code;
        // Nor can it write into another temp, whose other parts it would leave.
        runLegacyPass(shader.get(), ztOpt_OptimizeMOVInstructions);
        // The last MOV copies t2 to t1, which for an ordinary instruction would be a reason to
        // write t1 directly. The target must still be t2, for the components that are not written
        // would otherwise be those of t1 and not those of a.
        EXPECT_EQ(shader->code[1].target.index, 2u) << code;
    }
}

// The next call of the function reads there what this one has left.
TEST_F(LegacyPasses, WhatAFunctionLeavesInAGlobalStaysUnlessAllIsOverwritten) {
    // In f the first line writes t2, t3 is copied from it, and then b is left in t2. If the first
    // line writes just x, the second call reads y, z and w as the first call left them, so the
    // store of b must stay. A full "MOV t2, a" hides all of it, and the store is dead.
    for (const auto& [write, stays] : {std::pair("MOV t2.x, a", true),
                                       {"MOV t2.short.p2, a.short.p2", true},
                                       {"INTRINSIC t2, 1, a", true},
                                       {"MOV t2, a", false}}) {
        const LegacyShaderPtr shader =
            parse("CALL f\nMOV t4, t3\nCALL f\nADD t1, t4, t3\nfunction f(out t3) {\n" +
                  std::string(write) + "\nMOV t3, t2\nMOV t2, b\nRET\n}");
        // With no temps of its own the function must treat t2 as a global, whose value lasts from
        // one call to the next. Otherwise the last store could be dropped in all four cases.
        shader->functions[0]->tempCount = 0;  // so that t2 is none of its own
        runLegacyPass(shader.get(), ztOpt_RemoveDeadCode);
        // b is the second attribute and is read in that last store alone. So finding attribute(1)
        // in the dump means that the store is still there.
        EXPECT_EQ(dumpCode(shader.get()).find("attribute(1)") != std::string::npos, stays) << write;
    }
}

// It may be an atomic one.
TEST_F(LegacyPasses, AnIntrinsicStaysThoughNobodyReadsItsResult) {
    // Nobody reads t2 here. The two intrinsics must survive that, while the COPY has no other
    // effect than its result and may go. The opcode is noted before the pass, because afterwards
    // another instruction can stand in its place.
    for (const auto& [code, stays] : {std::pair("INTRINSIC t2, 1, b", true),
                                      {"INTRINSIC_ST t2, 1, b", true},
                                      {"COPY t2, b, 4", false}}) {
        const LegacyShaderPtr shader = parse(std::string(code) + "\nMOV t1, a");
        const uint16_t opcode = shader->code[0].opcode;
        runLegacyPass(shader.get(), ztOpt_RemoveDeadCode);
        EXPECT_EQ(shader->code[0].opcode == opcode, stays) << code;
    }
}

// What the random shaders do not reach.
TEST_F(LegacyPasses, TheWholeKeepsRareShapesRight) {
    const std::string head =
        "fragment\nattribute float4 a\nattribute float4 b\noutput float4 o = t1\n";
    // Whole shaders for the complete optimiser, each with one shape that is hard to get right.
    // There is no expected code for them; the comparison of what they compute is the whole test.
    // To add one, write it so that a wrong change would alter the output or the storage.
    const std::string shaders[] = {
        // A loop that is entered at its test and left from its body.
        head +
            "MOV t2, a\nMOV t5.x, 0.0\nJMP test\nbody:\nADD t2, t3, b\nADD t6.x, t5.x, 1.0\n"
            "MOV t5.x, t6.x\nJMP.G out, t5.x, 1.5\ntest:\nMOV t3, t2\nJMP.L body, t5.x, 9.0\n"
            "out:\nADD t1, t3, t2",
        // Structures at the first temp, whose members lie in a row.
        "fragment\nattribute float4 a\noutput float4 o = t9\n"
        "variable struct s[2] { float4 p  float4 q } = t0\nMOV t0, a\nMOV t1, a.wzyx\nMOV t2, a.y\n"
        "MOV t3, a.z\nMOV i8.x, 2\nMOV t2, t1\nMOV t9, t0[i8.x]",
        // Outputs that are read back through an index alone.
        "fragment\nattribute float4 a\nuniform int4 n\noutput float4 o[2] = t1\nMOV t1, a\n"
        "MOV t2, a.wzyx\nAND_BITWISE i3.x, n.x, 1\nMUL t4, output(0+i3.x), a\nMOV t1, t4\n"
        "MOV t2, a",
        // A constant argument of a function that starts with a loop.
        head +
            "MOV t2.x, 3.0\nCALL f\nADD t1, t3.x, a\nfunction f(in t2.x, out t3.x) {\nagain:\n"
            "SUB t3.x, t2.x, 1.0\nMOV t2.x, t3.x\nJMP.G again, t2.x, 0.0\nRET\n}",
        // The last code of all is where a jump leaves a function.
        head +
            "CALL f\nMOV t1, t3\nfunction f(out t3) {\nMOV t3, a\nJMP.L out, a.x, 0.0\n"
            "MUL t3, a, b\nout:\n}",
        // A global that only indexes a target.
        head +
            "variable float4 v[2] = t4\nMOV t4, a\nMOV t5, a\nMOV i2.x, 1\nCALL f\nADD t1, t4, t5\n"
            "function f() {\nMOV t4[i2.x], b\nRET\n}",
        // A global that lasts between calls, and that nobody else names once the helper is inlined
        // or the dead read is gone.
        head +
            "MOV t2.x, 0.0\nagain:\nCALL never\nADD t3.x, t2.x, 1.0\nMOV t2.x, t3.x\n"
            "JMP.L again, t2.x, 2.0\nMOV t6, t4\nfunction never() {\nJMP.EQ first, t2.x, 0.0\n"
            "ADD t1, t4, t5\nfirst:\nSIN t4, a\nCALL helper\nRET\n}\n"
            "function helper() {\nSIN t5, b\nRET\n}",
        // Recursion that never happens.
        head +
            "MOV t1, a\nCALL f\nfunction f() {\nJMP.L out, a.x, 1000.0\nCALL f\nout:\nSIN t1, "
            "b\nRET\n}",
        // A load that must not become the address of the atomic.
        head +
            "storageblock data size(64)\nLOAD u2.x, data, 0\nI2F t1, u2.x\nADD u3.x, data, 4u\n"
            "MOV u4.x, u3.x\nATOMADD u5.x, u4.x, u2.x",
        // A patch that works on an argument of its caller.
        head +
            "MOV t2, a\nCALL f\nMOV t1, t3\nfunction f(in t2, out t3) {\nMUL t4, t2, b\nMOV t2, "
            "t4\n"
            "CALL patch\nRET\n}\nfunction patch() {\nSIN t3, t2\nRET\n}",
        // An output that is read through its vertex number.
        "tcs layout(1)\nuniform float4 k\noutput float4 e[2] = t1 patch\noutput float4 o = t3 "
        "patch\n"
        "MOV t1, 2.0\nMOV t2, k\nATTR_LD t3, t1, 1\nMOV t2, 3.0",
        // Both functions take the temp that the first has changed, and one reaches it by an index.
        head +
            "MOV t2, a\nCALL f\nCALL g\nMOV t1, t4\nfunction f(in t2, out t3) {\nADD t3, t2, b\n"
            "MOV t2, t3\nRET\n}\nfunction g(in t2, out t4) {\nMUL t4, t2, t3\nRET\n}",
        head +
            "variable float4 v[2] = t2\nMOV t2, a\nMOV t3, b\nMOV i5.x, 1\nJMP.L on, a.x, 0.5\nMOV "
            "i5.x, 0\n"
            "on:\nCALL f\nMOV t3, t4\nCALL f\nMOV t1, t4\n"
            "function f(in t2, in t3, out t4) {\nADD t6, t2[i5.x], t3\nMOV t2, t6\nMUL t4, t6, "
            "t2[i5.x]\nRET\n}",
        // Nothing but a function that nobody calls.
        head + "function f() {\nRET\n}",
        "geometry\nuniform float4 k[2]\noutput float4 o = t1\nCALL twice\nfunction emit() {\n"
        "EMIT_VERTEX\nRET\n}\nfunction twice() {\nMOV t1, k\nCALL emit\nMOV t1, k[1]\nCALL "
        "emit\nRET\n}",
        // An emit forgets the outputs, so both moves are needed.
        "geometry\nuniform float4 k\noutput float4 o = t1\nMOV t1, k\nEMIT_VERTEX\nMOV t1, k\n"
        "EMIT_VERTEX",
    };
    // Keeps the function with this name out of the inliner, for the shader whose global has to
    // last between calls. The entry is handed over by address, so it has to live until the last
    // shader of the test is optimised.
    ztOPTION_NAME_ENTRY never = {ztOPTION_NAME_NOT_INLINE, const_cast<char*>("never")};
    for (const std::string& text : shaders) {
        // Every shader is optimised with and without inlining. Inlining removes calls, and with
        // them many of the cases that the other passes have to handle at the borders of functions,
        // so each of the two runs reaches code that the other does not.
        for (const uint32_t leftOut : {0u, uint32_t{ztOPTIMIZE_INLINE}}) {
            useLevel(ztNURCG_LEGACY);
            setOptionPointer(options, ztOPTION_INLINE_CONTROL, &never);
            const LegacyShaderPtr shader = parseLegacy(text);
            // The load-time constants are left out, for they have tests of their own and would
            // take some of the code away before the other passes see it.
            shader->optimizationOption = ztOPTIMIZE_DEFAULT & ~ztOPTIMIZE_FOLD_LTC & ~leftOut;
            const auto optimize = [&] { ASSERT_EQ(ztOptimizeShader(shader.get(), nullptr), 0); };
            // The shader must run without an error before it is optimised. Otherwise the
            // comparison in the next line could agree on two runs that both fail.
            EXPECT_EQ(evaluate(shader.get()).error, "");
            EXPECT_EQ(keepsBehaviour(shader.get(), optimize), "");
        }
    }
}

// A copy of its function would always run.
TEST_F(LegacyPasses, ACallWithAConditionStays) {
    useLevel(ztNURCG_LEGACY);
    // The function overwrites t1 with b when a.x is less than 0.5. It is short and called once, so
    // everything but the condition speaks for inlining it.
    const LegacyShaderPtr shader =
        parse("MOV t1, a\nCALL.L f, a.x, 0.5\nfunction f() {\nMOV t1, b\nRET\n}");
    shader->optimizationOption = ztOPTIMIZE_DEFAULT;
    ASSERT_EQ(ztOptimizeShader(shader.get(), nullptr), ztSTATUS_OK);
    EXPECT_NE(dumpCode(shader.get()).find("CALL.L"), std::string::npos) << dumpCode(shader.get());
}

// Its reads begin with what it tests, and not with the arguments.
TEST_F(LegacyPasses, AConstantOfACallWithAConditionGoesToItsOwnArgument) {
    // The call tests t2.x, which is not constant, and passes t3 = 1.0 and t4 = b. If the reads of
    // the call were matched with the arguments from the start, the 1.0 would be counted one place
    // too far and land in t4.
    const LegacyShaderPtr shader = parse(
        "MOV t2.x, a.x\nMOV t3, 1.0\nMOV t4, b\nCALL.L f, t2.x, 0.5\nMOV t1, t5\n"
        "function f(in t3, in t4, out t5) {\nADD t5, t3, t4\nRET\n}");
    // The evaluator knows only calls without one.
    const auto setCondition = [&](uint32_t condition) {
        // Changes the condition of the call in the finished code, so that the evaluator and the
        // pass can each see the form that they need.
        for (ztSL_INSTRUCTION& inst : codeOf(shader.get()))
            if (inst.opcode == ztSL_CALL) inst.target.condition = condition;
    };
    setCondition(ztSL_ALWAYS);
    const auto propagate = [&] {
        // The condition is there just while the pass runs. The comparison evaluates the shader
        // before and after this lambda, and both times the call has to be one that is always made,
        // so the second call of setCondition must come before the end.
        setCondition(ztSL_COND_L);
        runLegacyPass(shader.get(), ztOpt_PropagateArgumentConstants);
        setCondition(ztSL_ALWAYS);
    };
    EXPECT_EQ(keepsBehaviour(shader.get(), propagate), "");
}

TEST_F(LegacyPasses, ACallWithAConditionMayLeaveAnArgumentAsItWas) {
    // The function fills the whole of t4, which would make the first MOV dead if the call were
    // always made. When a.x is 0.5 or more, the output is what that MOV has written, so it has to
    // stay in front of the call.
    const LegacyShaderPtr shader = parse(
        "MOV t4, a\nCALL.L f, a.x, 0.5\nMOV t1, t4\n"
        "function f(out t4) {\nMOV t4, b\nRET\n}");
    runLegacyPass(shader.get(), ztOpt_RemoveDeadCode);
    EXPECT_THAT(dumpCode(shader.get()), HasSubstr("MOV temp(4).hp, attribute(0).hp\nCALL.L"));
}

TEST_F(LegacyPasses, TheLoadedKernelBecomesMainThoughItCallsAnother) {
    // The kernel outer calls the kernel inner twice, the second time with an address that is 4
    // bytes further on. inner reads 8 bytes behind its address and writes at it, so a mistake in
    // the address or in the order of the calls shows in the storage.
    const std::string text =
        "kernels args(1)\n"
        "kernel outer(global data = u2.x) size(1, 1, 1) {\nMOV u4.x, u2.x\nCALL inner\n"
        "ADD u4.x, u2.x, 4u\nCALL inner\nRET\n}\n"
        "kernel inner(global more = u4.x) size(1, 1, 1) {\nLOAD i5.x, u4.x, 8u\n"
        "STORE i5.x, u4.x, 0u\nRET\n}\n"
        "kernel other(global rest = u6.x) size(1, 1, 1) {\nRET\n}";
    LegacyProgram program({text});
    ztSHADER* shader = program.shaders[0].get();
    shader->optimizationOption = ztOPTIMIZE_DEFAULT;
    // The second run gets a shader that has been optimised already. The loaded kernel must then
    // still be the one in the list, and still be marked as main.
    for (int run = 0; run < 2; ++run) {
        EXPECT_EQ(keepsBehaviour(shader, [&] { ASSERT_EQ(ztOptimizeShader(shader, nullptr), 0); }),
                  "");
        ASSERT_EQ(shader->kernelFunctionCount, 1u);
        EXPECT_TRUE(shader->kernelFunctions[0] == shader->currentKernelFunction &&
                    shader->currentKernelFunction->isMain);
    }
    // The same kernels also go through the linker, at both levels and with and without inlining.
    // Without it the call of inner remains, and the linker has to deal with a kernel that is
    // called like a function.
    for (const uint32_t level : {ztNURCG_LEGACY, ztNURCG_FULL_LINKER})
        for (const uint32_t flags : {0u, uint32_t{ztLINK_NO_INLINE}})
            EXPECT_EQ(legacyLinksRight({text}, {.level = level, .withFlags = flags}), "")
                << level << " " << flags;
}

TEST_F(LegacyPasses, BadCodeIsRefusedAndLeftAsItIs) {
    // Packing would renumber the registers, and the dumps before and after could then differ even
    // though the code was refused.
    options[ztOPTION_PACK_REGISTERS] = 0;
    // The columns are the code, the number put into its target, and the status wanted. The first
    // becomes "ADD t1, t1, a", which reads what it writes. The second jumps to 100, far behind the
    // end. The third calls 3, which is inside f and not its first instruction.
    const std::tuple<const char*, uint32_t, ztSTATUS> cases[] = {
        {"ADD t2, t1, a", 1, ztSTATUS_FAILED},
        {"JMP 0", 100, ztSTATUS_INVALID_DATA},
        {"CALL f\nfunction f() {\nMOV t1, b\nRET\n}", 3, ztSTATUS_INVALID_DATA}};
    for (const auto& [code, target, status] : cases) {
        const LegacyShaderPtr shader = parse(std::string("MOV t1, a\n") + code);
        // Instruction 1 is the one from the table, behind the MOV. The fault is put in after
        // parsing, so that the text itself is still valid. For a jump or a call the index of the
        // target is the number of the instruction it leads to.
        shader->code[1].target.index = target;
        shader->optimizationOption = ztOPTIMIZE_DEFAULT;
        const std::string before = dumpCode(shader.get());
        hepTestCaptureConsole();
        EXPECT_EQ(ztOptimizeShader(shader.get(), nullptr), status) << code;
        // The text about the target belongs to the first case alone. The other two are refused
        // with another status and must not print it.
        EXPECT_EQ(hepTestTakeConsole().find("reads its own target") != std::string::npos,
                  status == ztSTATUS_FAILED);
        EXPECT_EQ(dumpCode(shader.get()), before);
    }
}

TEST_F(LegacyPasses, InliningGoesByLevelNameAndBudget) {
    struct Rule {
        const char* name;
        uint32_t level, calls, size;
        bool isInlined;
        uint32_t flags = 0;
    };
    // The two entries form a chain: always points to never, and the option gets the first of them.
    // never has to be declared first for that.
    ztOPTION_NAME_ENTRY never = {ztOPTION_NAME_NOT_INLINE, const_cast<char*>("never")};
    ztOPTION_NAME_ENTRY always = {ztOPTION_NAME_FORCE_INLINE, const_cast<char*>("always"), &never};
    setOptionPointer(options, ztOPTION_INLINE_CONTROL, &always);
    ztHW_SetFeature(ztGetHWCaps(), TZC_HW_SEPARATE_START_END_STATES, false);
    // The limit of instructions is part of the budget, so it is fixed here, and the table does not
    // depend on what useChip() has chosen.
    ztGetHWCaps()->psInstLimit = 128;
    // The columns are name, level, number of calls, size, result and flags. At level 1 a function
    // with one call is copied even with 200 instructions, while with two calls 10 are allowed and
    // 30 are not. Level 2 takes the two calls of 30, and five calls of 60 need level 4. Names and
    // flags can overrule this at any level.
    for (const auto& [name, level, calls, size, isInlined, flags] :
         {Rule{"f", 0, 1, 1, false},
          {"f", 1, 1, 200, true},
          {"f", 1, 2, 10, true},
          {"f", 1, 2, 30, false},
          {"f", 2, 2, 30, true},
          {"f", 3, 5, 60, false},
          {"f", 4, 5, 60, true},
          {"never", 4, 1, 1, false},
          {"always", 0, 5, 60, true},
          {"_kex_image_load_x", 0, 5, 60, true},
          {"_txcvt_swizzle", 0, 5, 60, false},
          {"_txpcfcvt_x", 0, 5, 60, false},
          {"_txcvt_swizzle", 5, 5, 60, true},
          {"_txcvt_R8", 5, 5, 60, true},
          {"_txcvt_r8", 5, 5, 60, false},
          {"_txpcfcvt_x", 5, 5, 60, true},
          {"_kex_image_store_x", 0, 5, 60, true},
          {"_write_image_x", 0, 5, 60, true},
          {"_read_image_nearest_x", 0, 5, 60, true},
          {"_read_image_x", 0, 5, 60, false},
          {"f", 0, 5, 60, true, ztFUNCTION_FLAG_PATCH_STUB},
          {"f", 1, 5, 60, true, ztFUNCTION_FLAG_PATCH_STUB},
          {"never", 0, 5, 60, false, ztFUNCTION_FLAG_PATCH_STUB},
          {"f", 0, 5, 60, true, ztFUNCTION_FLAG_IMAGE_ARGUMENT},
          {"f", 0, 5, 60, true, ztFUNCTION_FLAG_CL_IMAGE_FUNCTION}}) {
        // Writes the shader from the numbers of the row: as many calls as asked for, then a
        // function of that many SINs and a RET. The SINs all write t1, so the size grows without
        // any need for new temps.
        std::string code;
        for (uint32_t i = 0; i < calls; ++i) code += std::string("CALL ") + name + "\n";
        code += std::string("function ") + name + "() flags(" + std::to_string(flags) + ") {\n";
        for (uint32_t i = 0; i < size; ++i) code += "SIN t1, a\n";
        const LegacyShaderPtr shader = parse(code + "RET\n}");
        // The last level here is the first, with these two options.
        options[ztOPTION_INLINE_LEVEL] = level % 5;
        // In rows with level 5 the level itself becomes 5 % 5 = 0, and the two extra options are
        // set instead. That is why "_txcvt_swizzle" stays at level 0 and is copied at level 5. In
        // all other rows both options are written back to 0.
        options[ztOPTION_INLINE_DEPTH_COMPARE] = options[ztOPTION_INLINE_FORMAT_CONVERSION] =
            level == 5;
        runLegacyPass(shader.get(), ztOpt_InlineFunctions);
        // The shader has one function, so the count is 0 when it was copied into its callers and 1
        // when it was kept. That is just the opposite of isInlined as a number.
        EXPECT_EQ(shader->functionCount, !isInlined)
            << name << level << " " << calls << " " << size;
    }
}

TEST_F(LegacyPasses, WhoeverAsksForNoInliningKeepsHisCalls) {
    useLevel(ztNURCG_LEGACY);
    // The function is tiny and has one call, so it is copied unless the bit forbids it. The first
    // round shows that, and without it the second would prove nothing about the bit.
    for (const uint32_t option : {0u, uint32_t{ztOPTIMIZE_NO_INLINE}}) {
        const LegacyShaderPtr shader =
            parse("MOV t2, a\nCALL f\nMOV t1, t3\nfunction f(in t2, out t3) {\nSIN t3, t2\nRET\n}");
        shader->optimizationOption = ztOPTIMIZE_DEFAULT | option;
        ASSERT_EQ(ztOptimizeShader(shader.get(), nullptr), ztSTATUS_OK);
        EXPECT_EQ(shader->functionCount, option != 0);
    }
}

// A counter is not merged at the heads of the loops around its own.
TEST_F(LegacyPasses, NestedLoopsHaveFewValues) {
    constexpr uint32_t kDepth = 200;
    std::string code = "MOV t1, a\n";
    // Builds the loops from the inside out: each round puts the code so far between the head and
    // the jump of a new loop. The temps t10 to t209 are the counters, one for each loop, and t2 is
    // shared by all.
    for (uint32_t i = 0; i < kDepth; ++i) {
        const std::string number = std::to_string(10 + i), counter = "t" + number + ".x";
        code = "MOV " + counter + ", 0.0\nhead" + number + ":\n" + code + "ADD t2.x, " + counter +
               ", 1.0\nMOV " + counter + ", t2.x\nJMP.L head" + number + ", t2.x, a.x\n";
    }
    const LegacyShaderPtr shader = parse(code);
    ztOPTIMIZER optimizer;
    ASSERT_EQ(ztOpt_ConstructOptimizer(shader.get(), &optimizer), ztSTATUS_OK);
    ASSERT_EQ(ztOpt_BuildDataFlow(&optimizer), ztSTATUS_OK);
    // The limit is 12 * 200 = 2400 values, which is linear in the depth. If each counter were
    // merged at the heads of all loops around its own as well, that alone would make about 200 *
    // 200 / 2 = 20000.
    EXPECT_LT(optimizer.flow.values.size(), 12 * kDepth);
}

// Also to the function that they are copied into.
TEST_F(LegacyPasses, TheNewTempsBelongToTheCaller) {
    options[ztOPTION_FEATURES] = ztFEATURE_OWN_TEMPS_FOR_COPIES;
    ztOPTION_NAME_ENTRY never = {ztOPTION_NAME_NOT_INLINE, const_cast<char*>("never")};
    setOptionPointer(options, ztOPTION_INLINE_CONTROL, &never);
    // f is copied twice into never, and never itself is kept out of main by its name. So the temps
    // made for the copies have to be entered for a function that is still there after the pass.
    const LegacyShaderPtr shader = parse(
        "CALL never\nMOV t1, t4\nfunction never(out t4) {\nMOV t2, a\nCALL f\nMOV t2, t3\nCALL "
        "f\nMOV t4, t3\nRET\n}\n"
        "function f(in t2, out t3) {\nSIN t5, t2\nADD t3, t5, b\nRET\n}");
    const auto inlineIt = [&] { runLegacyPass(shader.get(), ztOpt_InlineFunctions); };
    EXPECT_EQ(keepsBehaviour(shader.get(), inlineIt), "");
    ASSERT_EQ(shader->functionCount, 1u);
    const ztFUNCTION* caller = shader->functions[0];
    // The range of the function has to stay consistent after it has grown: last = first + count -
    // 1. Later code that goes by any two of the three numbers gets the same temps.
    EXPECT_EQ(caller->lastTemp, caller->firstTemp + caller->tempCount - 1);
    uint32_t own = 0;
    // Counts the sines that write into the range of the caller. The subtraction is unsigned, so a
    // temp below firstTemp becomes a very large number and fails the same comparison as one above
    // the range.
    for (const ztSL_INSTRUCTION& inst : codeOf(shader.get()))
        own += inst.opcode == ztSL_SIN && inst.target.index - caller->firstTemp < caller->tempCount;
    EXPECT_GE(own, 1u);
}

// What an offset reaches belongs together, though no variable says so.
TEST_F(LegacyPasses, CopiesMoveNoPartOfARun) {
    options[ztOPTION_FEATURES] = ztFEATURE_OWN_TEMPS_FOR_COPIES;
    // t5[1] is the register behind t5, which is t6, yet no variable covers the two. If a copy of
    // the function gave t5 a new place without t6 behind it, the MUL would read some other
    // register, and the result would change.
    const LegacyShaderPtr shader = parse(
        "MOV t2, a\nCALL f\nMOV t2, t3\nCALL f\nMOV t1, t3\n"
        "function f(in t2, out t3) {\nSIN t5, t2\nCOS t6, t2\nMUL t7, t5, t5[1]\nADD t3, t7, "
        "t6\nRET\n}");
    const auto inlineIt = [&] { runLegacyPass(shader.get(), ztOpt_InlineFunctions); };
    EXPECT_EQ(keepsBehaviour(shader.get(), inlineIt), "");
}

// The first run leaves an argument without components.
TEST_F(LegacyPasses, ArgumentsBecomeConstantsOneByOne) {
    const LegacyShaderPtr shader = parse(
        "MOV t2.x, 1.0\nMOV t4.x, a.x\nCALL f\nMOV t1, t3\n"
        "function f(in t2.x, in t4.x, out t3) {\nADD t3, t4.x, t2.x\nRET\n}");
    // The first run finds that t2.x is 1.0 at the call and moves it into the function. The
    // argument stays in the list with no components enabled, and the second run has to get past
    // it.
    runLegacyPass(shader.get(), ztOpt_PropagateArgumentConstants);
    // Instruction 1 is "MOV t4.x, a.x". With 5.0 as its source the second argument becomes
    // constant too, which gives the next run something to do.
    sl::setSource(shader->code[1], 0, sl::constant(5.0f));
    const auto propagate = [&] { runLegacyPass(shader.get(), ztOpt_PropagateArgumentConstants); };
    EXPECT_EQ(keepsBehaviour(shader.get(), propagate), "");
    // The new MOV for t4 stands in front of the one that the first run made for t2. If the empty
    // argument were counted wrongly, the 5.0 would go to another temp or the 1.0 would appear
    // twice.
    EXPECT_THAT(dumpCode(shader.get()),
                HasSubstr("MOV temp(4).hp.x, 5.000000\nMOV temp(2).hp.x, 1.000000\n"));
}

TEST_F(LegacyPasses, EachCopyButTheLastGetsItsOwnTemps) {
    // f has two variables, the plain v at t5 and the array list at t6 and t7. The AND gives 5 & 1
    // = 1, so the ADD reads t7 through the index, and a copy has to move both registers of the
    // array together.
    const LegacyShaderPtr shader = parse(
        "variable float4 v = t5\nvariable float4 list[2] flags(0x100) = t6\nMOV t2, a\nCALL f\nMOV "
        "t2, t3\nCALL f\nMOV t1, t3\n"
        "function f(in t2, out t3) {\nSIN t5, t2\nMOV t6, t5\nMOV t7, b\nAND_BITWISE i8.x, 5, 1\n"
        "ADD t3, t5, t6[i8.x]\nRET\n}");
    options[ztOPTION_FEATURES] = ztFEATURE_OWN_TEMPS_FOR_COPIES;
    const auto inlineIt = [&] { runLegacyPass(shader.get(), ztOpt_InlineFunctions); };
    EXPECT_EQ(keepsBehaviour(shader.get(), inlineIt), "");
    // Two calls need one set of new temps, since the last copy keeps the old ones. So there are
    // the two old variables and one new one for each, with "_1" behind its name. Numbers 0 and 1
    // are the old ones, 2 and 3 the new ones in the same order.
    ASSERT_EQ(shader->variableCount, 4u);
    EXPECT_STREQ(shader->variables[2]->name, "v_1");
    const ztVARIABLE *original = shader->variables[1], *copy = shader->variables[3];
    EXPECT_STREQ(copy->name, "list_1");
    EXPECT_EQ(std::tuple(copy->arrayLength, copy->flags, copy->type),
              std::tuple(original->arrayLength, original->flags, original->type));
    // The two copies of the sine must write to the temps of v and of v_1. This ties the variables
    // to the code: a new variable that nothing writes to would fail here.
    for (const uint32_t variable : {0, 2})
        EXPECT_THAT(
            dumpCode(shader.get()),
            HasSubstr("SIN temp(" + std::to_string(shader->variables[variable]->tempIndex) + ")"));
}

// A driver's patches come behind the optimiser.
TEST_F(LegacyPasses, OptimisedShadersTakeMoreCodeAndFunctions) {
    const LegacyShaderPtr shader =
        parse("MOV t2, a\nCALL f\nMOV t1, t3\nfunction f(in t2, out t3) {\nSIN t3, t2\nRET\n}");
    runLegacyPass(shader.get(), ztOpt_InlineFunctions);
    ASSERT_EQ(shader->functionCount, 0u);
    // The number of instructions after the pass. What is added now has to begin exactly there, so
    // the count and the array that the optimiser gives back must agree.
    const uint32_t end = shader->codeCount;
    // Two instructions are added and not one, so that the second shows that the first was counted.
    // The constant goes to the instruction that was added last.
    for (const uint32_t opcode : {ztSL_COS, ztSL_SIN}) {
        ASSERT_EQ(ztSHADER_AddOpcode(shader.get(), opcode, 2, ztSL_ENABLE_X, ztSL_FLOAT,
                                     ztPRECISION_HIGH, 0),
                  0);
        ASSERT_EQ(ztSHADER_AddSourceConstant(shader.get(), 0.5f), 0);
    }
    EXPECT_EQ(shader->code[end].opcode, ztSL_COS);
    EXPECT_EQ(shader->code[end + 1].opcode, ztSL_SIN);
    // The list of functions has just become empty, and it must still be possible to add to it,
    // twice in a row. The pointer that comes back has to be the one in the list.
    for (const char* name : {"g", "h"}) {
        ztFUNCTION* added = nullptr;
        ASSERT_EQ(ztSHADER_AddFunction(shader.get(), name, &added), 0);
        EXPECT_EQ(shader->functions[shader->functionCount - 1], added);
    }
}

// Storage may change under what the driver has computed.
TEST_F(LegacyPasses, TheWorkaroundIsForComparingFunctionsWithoutStorage) {
    const ListedApp compares(kCompareFunctionApps);
    const std::string head = "fragment\nattribute float4 a\noutput float4 o = t1\n";
    // The workaround needs two things at once, a function named like compare_f and a shader
    // without storage. The second and the third row each take away one of them.
    for (const auto& [storage, name, isWanted] :
         {std::tuple{"", "compare_f", true},
          {"storageblock data size(16)\n", "compare_f", false},
          {"", "f", false}}) {
        const LegacyShaderPtr shader =
            parseLegacy(head + storage + "MOV t2, a\nCALL " + name + "\nMOV t1, t3\nfunction " +
                        name + "(in t2, out t3) {\nSIN t4, t2\nMOV t3, t4\nRET\n}");
        // The optimizer is constructed here and not by runLegacyPass, because the flag is set at
        // construction and would be gone with the optimizer afterwards.
        ztOPTIMIZER optimizer;
        ASSERT_EQ(ztOpt_ConstructOptimizer(shader.get(), &optimizer), ztSTATUS_OK);
        EXPECT_EQ(optimizer.compareFunctionWorkaround, isWanted) << storage << name;
        // The MOVs stay until there are load-time constants.
        EXPECT_EQ(ztOpt_OptimizeMOVInstructions(&optimizer) == sl::opt::kChanged, !isWanted);
    }
}

// Some applications compare through functions of which the driver computes as much as it can. The
// members of structures and built-ins always stay where they are.
TEST_F(LegacyPasses, CopiesShareTheirTempsWhereMovingThemWouldHarm) {
    const ListedApp compares(kCompareFunctionApps), inlines(kCompareFunctionInlineApps);
    options[ztOPTION_FEATURES] = ztFEATURE_OWN_TEMPS_FOR_COPIES;
    ztOPTION_NAME_ENTRY never = {ztOPTION_NAME_NOT_INLINE, const_cast<char*>("never")};
    setOptionPointer(options, ztOPTION_INLINE_CONTROL, &never);
    // The columns are the name of the function, the declaration at t5, a call to put into its
    // body, and whether the copies get temps of their own. In the last row compare_f calls a
    // function that is not inlined, and then its temps are moved as in any other.
    const std::tuple<std::string, std::string, std::string, bool> cases[] = {
        {"f", "variable float4 v = t5", "", true},
        {"f", "variable struct s { float4 p  float4 q } = t5", "", false},
        {"f", "variable float4 gl_VertexID = t5", "", false},
        {"compare_f", "variable float4 v = t5", "", false},
        {"compare_f", "variable float4 v = t5", "CALL never\n", true},
    };
    for (const auto& [name, variable, call, areMoved] : cases) {
        // The function is called twice and writes t5 in each copy. The function never is part of
        // every shader, but it is called just where the row asks for it.
        const LegacyShaderPtr shader =
            parseLegacy("fragment\nattribute float4 a\nattribute float4 b\noutput float4 o = t1\n" +
                        variable + "\nMOV t2, a\nCALL " + name + "\nMOV t2, t3\nCALL " + name +
                        "\nMOV t1, t3\nfunction " + name + "(in t2, out t3) {\n" + call +
                        "SIN t5, t2\nADD t3, t5, b\nRET\n}\nfunction never() {\nMOV t9, b\nRET\n}");
        const auto inlineIt = [&] { runLegacyPass(shader.get(), ztOpt_InlineFunctions); };
        EXPECT_EQ(keepsBehaviour(shader.get(), inlineIt), "") << name;
        // Collects the temps that the sines write to. Two copies with temps of their own give two
        // numbers, and copies that share t5 give one.
        std::set<uint32_t> targets;
        for (const ztSL_INSTRUCTION& inst : codeOf(shader.get()))
            if (inst.opcode == ztSL_SIN) targets.insert(inst.target.index);
        EXPECT_EQ(targets.size(), areMoved ? 2u : 1u) << name << " " << variable << " " << call;
    }
}

TEST_F(LegacyPasses, InlinedCodeWithoutLinesTakesThatOfItsCall) {
    const LegacyShaderPtr shader = parse(
        "MOV t2, a\nCALL f\nMOV t2, t3\nCALL f\nMOV t1, t3\n"
        "function f(in t2, out t3) {\nSIN t3, t2\nRET\n}");
    // Instructions 1 and 3 are the two calls, and each gets its own number as its line. The body
    // of f has no line, so each copy of the sine has to take over the one of the call it replaces,
    // which gives 1 and then 3.
    for (const uint32_t call : {1, 3}) shader->code[call].srcLoc = call;
    runLegacyPass(shader.get(), ztOpt_InlineFunctions);
    std::vector<uint32_t> lines;
    for (const ztSL_INSTRUCTION& inst : codeOf(shader.get()))
        if (inst.opcode == ztSL_SIN) lines.push_back(inst.srcLoc);
    EXPECT_THAT(lines, testing::ElementsAre(1, 3));
}

TEST_F(LegacyPasses, PatchesRepeatLoadsAndSplitProducts) {
    // With an interval of 2 and one repeat, every second load is done twice. The split options cut
    // the MUL that writes three components into one for xy and one for z.
    options[ztOPTION_PATCH_TEXLD_INTERVAL] = 2;
    options[ztOPTION_PATCH_TEXLD_REPEATS] = 1;
    options[ztOPTION_SPLIT_VEC] = options[ztOPTION_SPLIT_VEC_MUL] = 1;
    const std::string head = "uniform sampler2D s\nTEXLD t2, s, a\n";
    // The TEXLOD belongs to the load behind it. The repeated load therefore has to stand in front
    // of the TEXLOD and not between the two, where it would use up the level that was meant for
    // the real load.
    const std::string load = "TEXLOD s, a.x\nTEXLD t3, s, t2\nMUL t4.xy, a, b\n";
    // Of the next two, the second is repeated again, without what only its result needs.
    const std::string next = "uniform sampler2DShadow d\nTEXLD t5, s, b\n",
                      last = "TEXLDPCFPROJ t6, d, a\nTEXLDP t7, s, a\n";
    const LegacyShaderPtr shader = parse(head + load + next + last + "MUL t1.xyz, t3, t4.x");
    // t3 is the second load and t6 the fourth, so these two are repeated and t2, t5 and t7 are
    // not. The repeat of the TEXLDPCFPROJ is a plain TEXLD. The MUL to t4.xy has two components
    // and stays in one piece.
    const LegacyShaderPtr expected =
        parse(head + "TEXLD t3, s, t2\n" + load + next + "TEXLD t6, d, a\n" + last +
              "MUL t1.xy, t3, t4.x\nMUL t1.z, t3, t4.x\nNOP");
    runLegacyPass(shader.get(), ztOpt_PatchTexld);
    EXPECT_EQ(dumpCode(shader.get()), dumpCode(expected.get()));
}

TEST_F(LegacyPasses, AProductWithAnIndexIsNotSplit) {
    options[ztOPTION_SPLIT_VEC] = options[ztOPTION_SPLIT_VEC_DP3] =
        options[ztOPTION_SPLIT_VEC_MUL] = 1;
    // An operand that is read through i7 stands at each place where the split would otherwise
    // apply: first or second in a DP3, and with a swizzle in a MUL. In all three the code must
    // come out as it went in.
    for (const std::string product :
         {"DP3 t1, t4[i7.x], a", "DP3 t1, a, t4[i7.x]", "MUL t5, t4[i7.x].wzyx, a\nMOV t1, t5"}) {
        const std::string code =
            "variable float4 v[2] = t4\nMOV t4, a\nMOV t5, b\nMOV i7.x, 1\n" + product;
        const LegacyShaderPtr shader = parse(code), expected = parse(code);
        runLegacyPass(expected.get(), ztOpt_RemoveNOPs);
        runLegacyPass(shader.get(), ztOpt_PatchTexld);
        EXPECT_EQ(dumpCode(shader.get()), dumpCode(expected.get()));
    }
}

TEST_F(LegacyPasses, ARepeatedLoadSparesWhatItsGroupReads) {
    options[ztOPTION_PATCH_TEXLD_INTERVAL] = options[ztOPTION_PATCH_TEXLD_REPEATS] = 1;
    // t2[1] is t3, so the load reads its coordinates from the register that it also writes. With
    // an interval of 1 this load is repeated, and a repeat that wrote t3 would destroy the
    // coordinates before the real load reads them.
    const LegacyShaderPtr shader = parse(
        "uniform sampler2D s\nvariable float4 v[2] = t2\nMOV t3, a\nTEXLDP t3, s, t2[1]\nMOV t1, "
        "t3");
    EXPECT_EQ(keepsBehaviour(shader.get(), [&] { runLegacyPass(shader.get(), ztOpt_PatchTexld); }),
              "");
    // Instruction 0 is the MOV, so the repeat has to be number 1. Without this check the test
    // would also pass if the load were not repeated at all.
    EXPECT_EQ(shader->code[1].opcode, ztSL_TEXLD);
}

TEST_F(LegacyPasses, OutputsStartAtZeroAndThePositionIsWatched) {
    // The second column tells whether the output gets a zero first, the third whether z of the
    // position is noted as a copy of its w. The copy may go through a temp or a swizzle. It does
    // not count when z is written again later, when it comes from a product, or when w is read
    // through an index.
    const std::tuple<std::string, bool, bool> cases[] = {
        {"MOV t1, a\nMOV t2.y, t1.w\nMOV t1.z, t2.y", false, true},
        {"MOV t1, a\nMOV t2.y, t1.w\nMOV t1.z, t2.y\nMOV t1.z, a.x", false, false},
        {"SIN t2, a\nMOV t1, t2.xyww", false, true},
        {"attribute float4 b\nMOV t1, a\nMUL t1.z, b.w, a.w", false, false},
        {"variable float4 v[2] = t1\nMOV t1, a\nMOV i3.x, 1\nMOV t4.y, t1[i3.x].w\n"
         "MOV t1.z, t4.y",
         false, false},
        {"JMP.L end, a.x, 0.5\nMOV t1, a\nend:", true, false},
    };
    for (const auto& [code, isZeroed, takesZFromW] : cases) {
        const LegacyShaderPtr shader =
            parseLegacy("vertex\nattribute float4 a\noutput float4 gl_Position = t1\n" + code);
        runLegacyPass(shader.get(), sl::opt::notePositionZ);
        runLegacyPass(shader.get(), ztOpt_ZeroUninitializedVariables);
        // A zero for the output is put at the very start, so the first instruction then has a
        // constant source. In the other cases the first one still reads the attribute. In the last
        // case the jump may skip the only write, and so the zero is needed.
        EXPECT_EQ(sl::sourceOf(shader->code[0], 0).isConstant(), isZeroed) << code;
        EXPECT_EQ(shader->positionZFromW, takesZFromW) << code;
    }
}

// Each emit leaves those of a geometry shader undefined, and what belongs to a patch may be for
// another invocation to write.
TEST_F(LegacyPasses, OnlyOutputsOfTheInvocationStartAtZero) {
    for (const auto& [declarations, isZeroed] :
         {std::pair{"tes\nattribute float4 a\noutput float4 o = t1", true},
          {"geometry\nattribute float4 a\noutput float4 o = t1", false},
          {"tcs\nattribute float4 a\noutput float4 o patch = t1", false},
          {"tcs\nattribute float4 a\noutput float4 o pervertex = t1", false}}) {
        const LegacyShaderPtr shader =
            parseLegacy(std::string(declarations) + "\nJMP.L end, a.x, 0.5\nMOV t1, a\nend:");
        // The pass itself does nothing about outputs. The zeros come from what runLegacyPass does
        // around every pass, so they are there whichever pass is run.
        runLegacyPass(shader.get(), ztOpt_RemoveNOPs);
        // The shader begins with a jump, so a MOV in the first place can only be the added zero.
        EXPECT_EQ(shader->code[0].opcode == ztSL_MOV, isZeroed) << declarations;
    }
}

TEST_F(LegacyPasses, TheIdsOfVerticesAreNotTakenForZero) {
    for (const std::string id : {"gl_VertexID", "gl_InstanceID"}) {
        // Nothing in the shader writes i5, which looks just like a variable without a value. The
        // name alone tells that the value comes from outside. If it were taken for zero, the I2F
        // would read a constant or have a MOV in front of it.
        const LegacyShaderPtr shader = parseLegacy("vertex\nvariable int " + id +
                                                   " = i5\noutput float4 gl_Position = t1\n"
                                                   "I2F t1, i5.x");
        runLegacyPass(shader.get(), ztOpt_ZeroUninitializedVariables);
        EXPECT_EQ(shader->code[0].opcode, ztSL_I2F) << id;
        EXPECT_FALSE(sl::sourceOf(shader->code[0], 0).isConstant()) << id;
    }
}

TEST_F(LegacyPasses, PackingClosesGapsButNotInArrays) {
    // The structure array covers t20 to t23. The code names just t20 and t22, but the index could
    // reach all four, so they have to stay together. i40.x is 2, and the last MOV of the main code
    // thus reads t22.
    const LegacyShaderPtr shader = parse(
        "variable struct s[2] { float4 p  float4 q } = t20\nMOV t20, a\nMOV t22, b\nMOV i40.x, "
        "2\nMOV t1, t20[i40.x]\nfunction uncalled(in t30) {\nMOV t31, t30\nRET\n}");
    EXPECT_EQ(
        keepsBehaviour(shader.get(), [&] { EXPECT_EQ(ztSHADER_PackRegister(shader.get()), 0); }),
        "");
    // Six registers for the main code, namely t1, the four of the array and i40, and two more for
    // t30 and t31 of the function. The function is marked as not called, yet its registers are
    // counted.
    EXPECT_EQ(shader->tempRegCount, 6 + 2);
    EXPECT_TRUE(shader->functions[0]->flags & ztFUNCTION_FLAG_NOT_CALLED);
    EXPECT_EQ(ztSHADER_PackRegister(nullptr), 19);
}

// A debugger finds a variable by its temps.
TEST_F(LegacyPasses, PackingMovesWhatADebuggerKnows) {
    // The code uses t21 and t22 of the four registers of v, and t31 in the function. After
    // packing, these follow t1 as 1, 2 and 3, and the expected numbers below come from that.
    const LegacyShaderPtr shader = parse(
        "variable float4 v[4] = t20\nMOV t21, a\nMOV t22, b\nADD t1, t21, t22\nCALL f\n"
        "function f() {\nMOV t31, a\nSTORE t31, data, 0\nRET\n}\n"
        "variable float4 own = t31");
    // A function may keep a variable to itself.
    ztFUNCTION* f = shader->functions[0];
    ASSERT_EQ(ztoOS_Allocate(nullptr, sizeof(void*), reinterpret_cast<void**>(&f->localVariables)),
              0);
    // The variable own was parsed last, so it is the last of the shader. It is taken out of that
    // list as it is put into the one of the function, so that it belongs to one of them alone.
    f->localVariables[f->localVariableCount++] = shader->variables[--shader->variableCount];
    shader->variables[0]->flags |= ztVARIABLE_FLAG_UNUSED;
    // The level is raised just for the construction of the context and lowered again before the
    // packing. The locations must be kept up to date because the shader has a context, and not
    // because the option is set.
    options[ztOPTION_DEBUG_LEVEL] = ztDEBUG_LOCATIONS;
    ASSERT_EQ(tzcDIConstructContext(nullptr, nullptr, &shader->debugInfo), 0);
    options[ztOPTION_DEBUG_LEVEL] = ztDEBUG_OFF;
    // The first two columns are the range before, the next two the range after. 20 to 23 shrinks
    // to the registers still in use, 1 to 2. Of 23 to 30 nothing is left, so it gets TZC_DI_NONE.
    // The last two rows are no temps and must keep their numbers, though they look like ranges
    // that move.
    const struct {
        uint16_t first, last, newFirst, newLast;
        bool isRegister = true, isUniform = false;
    } cases[] = {{20, 23, 1, 2}, {21, 21, 1, 1},          {23, 30, TZC_DI_NONE, TZC_DI_NONE},
                 {31, 31, 3, 3}, {21, 22, 21, 22, false}, {21, 22, 21, 22, true, true}};
    std::vector<uint16_t> ids;
    for (const auto& one : cases) {
        TZC_DI_SW_LOCATION* location =
            tzcDIGetSWLoc(shader->debugInfo, ids.emplace_back(tzcDIAddSWLoc(shader->debugInfo)));
        location->isRegister = one.isRegister;
        location->isUniform = one.isUniform;
        location->regFirst = one.first;
        location->regLast = one.last;
    }
    ASSERT_EQ(ztSHADER_PackRegister(shader.get()), ztSTATUS_OK);
    for (size_t i = 0; i < ids.size(); ++i) {
        const TZC_DI_SW_LOCATION* location = tzcDIGetSWLoc(shader->debugInfo, ids[i]);
        EXPECT_EQ(std::pair(location->regFirst, location->regLast),
                  std::pair(cases[i].newFirst, cases[i].newLast))
            << cases[i].first << " " << cases[i].last;
    }
    // The packing must also renumber the variables that a function keeps to itself. own was at t31
    // and is now at 3, the same number as its location in the table.
    EXPECT_EQ(f->localVariables[0]->tempIndex, 3u);
}

TEST_F(LegacyPasses, ArgumentsKeepTheirComponentsWhenNothingIsWrittenBack) {
    const LegacyShaderPtr shader = parse(
        "MOV t2.x, 1.0\nCALL f\nMOV t1, t3\nfunction f(in t2.x, out t3) {\nADD t3, a, "
        "t2.x\nRET\n}");
    const std::string before = dumpShader(shader.get());
    {
        // The block ends the life of the optimizer without a call of ztOpt_CopyBackShader. Inside
        // it the pass has already taken the components from the argument in the shader itself, so
        // this has to be undone when the optimizer goes.
        ztOPTIMIZER optimizer;
        ASSERT_EQ(ztOpt_ConstructOptimizer(shader.get(), &optimizer), ztSTATUS_OK);
        ASSERT_EQ(ztOpt_PropagateArgumentConstants(&optimizer), sl::opt::kChanged);
        EXPECT_EQ(shader->functions[0]->arguments[0].enable, 0);
    }
    EXPECT_EQ(dumpShader(shader.get()), before);
}

// Short code is quicker as it is.
TEST_F(LegacyPasses, TheWholeRollsLoopsOfLongCodeWithLabels) {
    useLevel(ztNURCG_LEGACY);
    // 100 rounds make some 200 instructions and 200 rounds some 400. The same code is rolled into
    // a loop for the longer shader and left alone for the shorter one.
    for (const int count : {100, 200}) {
        std::string code = "MOV i1000.x, 3\n";
        // Each round loads the next 4 bytes and subtracts the result of the round before, which
        // makes a chain through i1000, i1001 and so on. The order of the rounds therefore matters,
        // and a loop that ran them differently would give another sum.
        for (int i = 0; i < count; ++i)
            code += "LOAD i" + std::to_string(2 + i) + ".x, data, " + std::to_string(4 * i) +
                    "\nSUB i" + std::to_string(1001 + i) + ".x, i" + std::to_string(2 + i) +
                    ".x, i" + std::to_string(1000 + i) + ".x\n";
        // The head is its own because 200 loads of 4 bytes need 800 bytes, more than the block in
        // parse() has. The jump at the end leads over a label, so its target has to follow when
        // the code in front of it becomes much shorter.
        const LegacyShaderPtr shader = parseLegacy(
            "fragment unpacked\nattribute float4 a\nstorageblock data size(1024)\n"
            "output float4 o = t1\n" +
            code + "I2F t1, i" + std::to_string(1000 + count) +
            ".x\nJMP.L end, a.x, 0.0\nMOV t1, a\nend:");
        shader->optimizationOption = ztOPTIMIZE_DEFAULT | ztOPTIMIZE_REROLL_LOOPS;
        const auto optimize = [&] { ASSERT_EQ(ztOptimizeShader(shader.get(), nullptr), 0); };
        EXPECT_EQ(keepsBehaviour(shader.get(), optimize), "");
        EXPECT_EQ(shader->codeCount < 30, count == 200) << shader->codeCount;
    }
}

TEST_F(LegacyPasses, SomeResultsHaveTheSamePrecisionWhateverTheirSources) {
    // The sources have another precision than the results: LOAD_L gets hp from an mp address, and
    // ARCTRIG0 gets hp from an lp operand. The two MOVs show that the fixed precision is handed on
    // to whoever reads the result.
    const LegacyShaderPtr shader = parse(
        "uniform sampler2D s\nLOAD_L t2.dp, u3.mp.x, 0\nGET_SAMPLER_LMM t4.dp, s\n"
        "ARCTRIG0 t5.dp.x, a.lp.x\nMOV t1.dp, t2.dp\nMOV t6.dp, t4.dp");
    runLegacyPass(shader.get(), ztOpt_UpdatePrecision);
    const std::string code = dumpCode(shader.get());
    for (const char* part : {"LOAD_L temp(2).hp,", "GET_SAMPLER_LMM temp(4).mp,",
                             "ARCTRIG0 temp(5).hp.x,", "MOV temp(1).hp,", "MOV temp(6).mp,"})
        EXPECT_THAT(code, HasSubstr(part));
}

TEST_F(LegacyPasses, LongRunsOfLoadsBecomeLoops) {
    // The columns are the number of rounds, the step of the offset and whether a loop is wanted.
    // 20 rounds are too few and 21 are enough. A step that goes down or stands still is not
    // rolled, however long the run is.
    for (const auto& [count, stride, isRolled] : {std::tuple{20, 4, false},
                                                  {21, 4, true},
                                                  {22, 4, true},
                                                  {23, 4, false},  // one differs
                                                  {30, -4, false},
                                                  {30, 0, false}}) {
        std::string code = "MOV i100.x, 3\n";
        for (int i = 0; i < count; ++i) {
            const std::string value = "i" + std::to_string(2 + i) + ".x";
            // With an even count each value goes through a MOV.
            const std::string loaded = count % 2 ? value : "i" + std::to_string(50 + i) + ".x";
            // The offsets start in the middle of the block, so that a step of -4 stays inside it:
            // 30 rounds go down to 128 - 4 * 29 = 12. Upwards, the 23 rounds end at 128 + 4 * 22 =
            // 216.
            code += "LOAD " + loaded + ", data, " + std::to_string(128 + stride * i) + "\n";
            if (loaded != value) code += "MOV " + value + ", " + loaded + "\n";
            // With 23 rounds the twelfth one adds instead of subtracting. The pieces before and
            // after it have 11 rounds each, too few to be rolled on their own.
            code += (count == 23 && i == 11 ? "ADD i" : "SUB i") + std::to_string(101 + i) +
                    ".x, " + value + ", i" + std::to_string(100 + i) + ".x\n";
        }
        const LegacyShaderPtr shader =
            parse(code + "I2F t1, i" + std::to_string(100 + count) + ".x");
        EXPECT_EQ(
            keepsBehaviour(shader.get(), [&] { runLegacyPass(shader.get(), ztOpt_RerollLoops); }),
            "");
        // A loop takes fewer than 20 instructions, while even the shortest run here has more than
        // 40, so the length alone tells whether the run was rolled.
        EXPECT_EQ(shader->codeCount < 20, isRolled) << count;
    }
}

// The twelfth round differs, or what it computes is read again at the end.
TEST_F(LegacyPasses, ARunWithAnOddRoundStaysAsItIs) {
    // The first text replaces round 12, the second comes behind the run. In the first row the
    // offset is 100 where 172 = 128 + 4 * 11 is due, in the second the operands of the SUB are
    // swapped. The last two rows leave the run as it is, but store a value from its middle, which
    // a loop would no longer have in its own register.
    const std::pair<const char*, const char*> odd[] = {
        {"LOAD i13.x, data, 100\nSUB i112.x, i13.x, i111.x\n", ""},
        {"LOAD i13.x, data, 172\nSUB i112.x, i111.x, i13.x\n", ""},
        {nullptr, "STORE i112.x, data, 0\n"},
        {nullptr, "STORE i13.x, data, 0\n"}};
    for (const auto& [round, end] : odd) {
        std::string code = "MOV i100.x, 3\n";
        for (int i = 0; i < 24; ++i) {
            const std::string loaded = "i" + std::to_string(2 + i) + ".x, ";
            code += i == 11 && round ? round
                                     : "LOAD " + loaded + "data, " + std::to_string(128 + 4 * i) +
                                           "\nSUB i" + std::to_string(101 + i) + ".x, " + loaded +
                                           "i" + std::to_string(100 + i) + ".x\n";
        }
        const LegacyShaderPtr shader = parse(code + end + "I2F t1, i124.x");
        const auto reroll = [&] { runLegacyPass(shader.get(), ztOpt_RerollLoops); };
        EXPECT_EQ(keepsBehaviour(shader.get(), reroll), "");
        // 24 rounds of two instructions make 48, and the MOV at the start and the I2F at the end
        // come on top. If even a part had become a loop, the code would be shorter than that.
        EXPECT_GT(shader->codeCount, 48u) << (round ? round : end);
    }
}

TEST_F(LegacyPasses, EachPassThatChangesSomethingIsDumped) {
    options[ztOPTION_DUMP_OPTIMIZER_VERBOSE] = options[ztOPTION_PACK_REGISTERS] = 1;
    // The shader gives several passes something to do: f can be copied into its caller, its
    // constant argument then reaches the MUL, and the MOVs left over can go.
    const LegacyShaderPtr shader = parse(
        "MOV t2.x, 2.0\nCALL f\nMOV t1, t3\nfunction f(in t2.x, out t3) {\nMUL t3, a, t2.x\n"
        "RET\n}");
    shader->optimizationOption = ztOPTIMIZE_DEFAULT;
    hepTestCaptureConsole();
    ASSERT_EQ(ztOptimizeShader(shader.get(), nullptr), ztSTATUS_OK);
    const std::string text = hepTestTakeConsole();
    size_t at = 0;
    // Each search starts where the last one has found its title, so the titles must also come in
    // this order. A pass that moves to another place in the optimiser needs a change of this list.
    for (const char* title :
         {"After preprocessing", "[FUNCTIONS]", "Src 1: input", "Inline functions in the shader",
          "Update precision in the shader", "Optimize MOV instructions in the shader",
          "Propagated constants in the shader", "Removed dead code from the shader",
          "Final shader after ztOptimizeShader()"})
        ASSERT_NE(at = text.find(title, at), text.npos) << title;
}

TEST_F(LegacyPasses, DumpsShowTheDataFlow) {
    const LegacyShaderPtr shader =
        parse("MOV t2, a\nJMP.L on, a.x, 0.5\nMOV t2, b\non:\nADD t1, t2, t3");
    ztOPTIMIZER optimizer;
    ASSERT_EQ(ztOpt_ConstructOptimizer(shader.get(), &optimizer), ztSTATUS_OK);
    std::string dumps[2];
    // The data flow is destroyed after each dump, and the optimizer has none at the start either.
    // Both dumps therefore have to build it themselves, and the comparison of the two shows that
    // building it again gives the same.
    for (std::string& text : dumps) {
        hepTestCaptureConsole();
        dbg_dumpOptimizer(&optimizer);
        text = hepTestTakeConsole();
        ztOpt_DestroyDataFlow(&optimizer);
    }
    // Instruction 3 is the ADD. Its first source t2 is written by 0 and again by 2 behind the
    // jump, so both are listed. Nothing writes t3, which makes the second source undefined, and
    // the reader of the sum is the output.
    EXPECT_THAT(dumps[0], HasSubstr("     3: Users: output\n        Src 0: 0, 2\n"
                                    "        Src 1: undefined\n     4: \n"));
    EXPECT_EQ(dumps[0], dumps[1]);
    hepTestCaptureConsole();
    ztDump_Shader(nullptr, "Title", &optimizer, nullptr, true);
    const std::string text = hepTestTakeConsole();
    EXPECT_THAT(text, HasSubstr("=\nTitle (id:" + std::to_string(shader->id) + ")\n"));
    EXPECT_THAT(text, HasSubstr("     3: ADD             temp(1).hp, temp(2).hp, temp(3).hp\n"));
}

TEST_F(LegacyPasses, TheDriverLearnsWhichCodeReadsALoadLast) {
    const LegacyShaderPtr shader =
        parse("LOAD i2.x, data, 0\nLOAD i3.x, data, 4\nI2F t1.x, i2.x\nI2F t1.y, i3.x");
    runLegacyPass(shader.get(), ztOpt_MoveLoadUsers);
    ASSERT_TRUE(shader->instructionMoveMap);
    // After the pass the code is LOAD, I2F, LOAD, I2F. Entry 0 belongs to the first load and names
    // instruction 1 as its last reader. The others hold -1, also the one of the second load, which
    // was not the reason for a move.
    EXPECT_THAT(std::span(shader->instructionMoveMap, 4), testing::ElementsAre(1, -1, -1, -1));
    // Nothing is left of that when a second run finds nothing.
    shader->code[1] = {};
    // With its reader wiped out, the first load has nothing to be moved to. The run has to clear
    // the map of the run before, since its numbers would no longer fit the code.
    runLegacyPass(shader.get(), ztOpt_MoveLoadUsers);
    EXPECT_FALSE(shader->instructionMoveMap);
}

// By the best of two runs; quadratic work would give 16.
TEST_F(LegacyPasses, TimeGrowsWithTheLength) {
    // This is about the algorithms, and not about what fresh pages cost the longer shader.
    mallopt(M_TRIM_THRESHOLD, 1 << 30);
    // Together with the line above this makes the allocator keep freed memory and take blocks of
    // up to 32 MB from the heap. Otherwise large blocks would be mapped and given back each time,
    // and the longer shader would pay for that much more often.
    mallopt(M_MMAP_THRESHOLD, 1 << 25);
    // Writes the piece count times into the body of a loop, with '#' replaced by a number that
    // differs in each copy, so that each has its own labels and temps. The function f is there for
    // every piece, though just one of them calls it.
    const auto timePerPiece = [](const std::string& piece, uint32_t count) {
        std::string code = "MOV t2, a\nhead:\n";
        for (uint32_t i = 0; i < count; ++i)
            for (const char letter : piece)
                code += letter == '#' ? std::to_string(10 + i) : std::string(1, letter);
        code +=
            "JMP.L head, t2.x, a.x\nMOV t1, t2\nfunction f(in t3, out t4) {\nSIN t5, t3\nADD t4, "
            "t5, b\nRET\n}";
        // The smaller time of two runs is the one less disturbed by other work. The shader is
        // parsed again for each run and outside the measured span, since the optimiser changes it.
        // std::clock counts the time of the processor and not that of the wall.
        double best = 1e9;
        for (uint32_t run = 0; run < 2; ++run) {
            const LegacyShaderPtr shader = parse(code);
            shader->optimizationOption = ztOPTIMIZE_DEFAULT & ~ztOPTIMIZE_FOLD_LTC;
            const std::clock_t start = std::clock();
            EXPECT_EQ(ztOptimizeShader(shader.get(), nullptr), ztSTATUS_OK);
            best = std::min<double>(best, std::clock() - start);
        }
        return best / count;
    };
    // Each piece makes something else grow: jumps forward with joins, calls of one function, and
    // jumps back to one loop head. All go through t2, so the values form one long chain across the
    // copies.
    for (const char* piece :
         {"JMP.L on#, t2.x, a.y\nMUL t#, t2, b\nADD t2, t#, a\non#:\nSIN t1, t2\n",
          "MOV t3, t2\nCALL f\nMOV t#, t4\nADD t2, t#, a\n",
          "MUL t#, t2, b\nADD t2, t#, a\nJMP.L head, t2.x, a.y\nSIN t1, t2\n"}) {
        // The long shader has 4000 / 250 = 16 times as many pieces. The time for one piece would
        // stay the same with linear work, a ratio of 1, and grow 16 times with quadratic work. The
        // limit of 4 leaves room for noise and for a logarithm.
        const double ratio = timePerPiece(piece, 4000) / timePerPiece(piece, 250);
        EXPECT_LT(ratio, 4) << piece;
    }
}

// A number that is none is neither less nor as great, which only OpenCL promises.
TEST_F(LegacyPasses, KernelsCompareFloatsOneByOne) {
    // Merging turns two JMP.L to the end into one JMP.GE over both components to the code behind.
    // For a missing number x < 1 and x >= 1 are both false, so the merged jump would go elsewhere.
    // Read as the integer i9, the same register has no such value, and the merge is allowed.
    for (const auto& [opcode, areMerged] : {std::pair{"JMP.L end, t9.", false},
                                            {"JMP.L end, i9.", true},
                                            {"JMP.NE end, t9.", false}}) {
        const std::string jump = opcode;
        const LegacyShaderPtr shader =
            parseLegacy("kernels\nkernel k(global data = u8.x, float4 v = t9) size(1, 1, 1) {\n" +
                        jump + "x, 1\n" + jump + "y, 1\nSTORE t9.x, u8.x, 0u\nend:\nRET\n}");
        // The kernel is loaded before the pass, for until then the shader holds a list of kernels
        // and no main code has been chosen.
        ASSERT_EQ(ztSHADER_LoadKernel(shader.get(), "k"), ztSTATUS_OK);
        runLegacyPass(shader.get(), ztOpt_MergeBranches);
        EXPECT_EQ(dumpCode(shader.get()).find("JMP.GE") != std::string::npos, areMerged) << jump;
    }
}

// In each format, with each modifier, and where the numbers wrap or are rounded.
TEST_F(LegacyPasses, ConstantsAreComputedAsTheChipDoes) {
    // One group of the table: the formats and the opcodes are lists with blanks between the names,
    // and each opcode is tried in each format with all pairs of the two lists of operands.
    struct Operations {
        const char* formats;
        const char* opcodes;
        std::vector<std::string> first, second;
    };
    // The operands are chosen so that small formats overflow: 100 + 90 does not fit into a char,
    // nor 250 + 200 into a uchar, and the negation of -128 does not fit into a char either. The
    // list of second operands must not be empty, even for opcodes with one source, or the inner
    // loop would not run at all.
    const Operations all[] = {
        {"float", "ADD SUB MUL MAX MIN DIV", {"2.5", "-0.75", "3e9"}, {"0.5", "-7.0"}},
        {"float", "POW RSQ LOG RCP", {"2.5", "0.125"}, {"3.0", "-0.5"}},
        {"float", "SAT FRAC FLOOR CEIL ABS", {"2.5", "-0.75", "0.25", "-4.0"}, {"0.0"}},
        {"int short char",
         "ADD SUB MUL MAX MIN DIV MOD AND_BITWISE OR_BITWISE XOR_BITWISE",
         {"100", "-7", "-128"},
         {"3", "-2", "90"}},
        {"uint ushort uchar",
         "ADD SUB MUL MAX MIN DIV MOD AND_BITWISE OR_BITWISE XOR_BITWISE",
         {"100", "250", "0"},
         {"3", "200"}},
        {"int uint short ushort char uchar", "LSHIFT RSHIFT", {"100", "65"}, {"1", "3"}},
        {"int short char", "RSHIFT ABS NOT_BITWISE", {"100", "-128", "-3"}, {"2"}},
    };
    for (const auto& [formats, opcodes, first, second] : all) {
        std::istringstream formatList(formats);
        for (std::string format; formatList >> format;) {
            const bool isFloat = format == "float";
            // Writes a number as a constant of the format: 100 stays as it is for int, becomes
            // 100u for uint and uchar(100) for uchar. Floats carry their point in the text
            // already.
            const auto literal = [&](const std::string& number) {
                return isFloat || format == "int" ? number
                       : format == "uint"         ? number + "u"
                                                  : format + "(" + number + ")";
            };
            std::istringstream opcodeList(opcodes);
            for (std::string opcode; opcodeList >> opcode;) {
                // Looks for the name inside one long text, so a part of a listed name would also
                // count as listed. Keep that in mind when an opcode is added to the table.
                const bool hasOne =
                    std::string("RSQ LOG RCP SAT FRAC FLOOR CEIL ABS NOT_BITWISE").find(opcode) !=
                    std::string::npos;
                std::string code;
                uint32_t offset = 0;
                for (const std::string& a : first) {
                    for (const std::string& b : second) {
                        const char* const modifiers[] = {"", "|", "-|"};
                        // Goes through the modifiers from one result to the next: none, the
                        // absolute value, the negated absolute value. Unsigned formats, and the
                        // group that begins with POW, use the first two alone. The bar that closes
                        // the absolute value is added below when the modifier is not empty.
                        const std::string modifier =
                            modifiers[offset / 4 % (format[0] == 'u' || opcodes[0] == 'P' ? 2 : 3)];
                        code += opcode + " t2." + format + ".x, " + modifier + literal(a) +
                                (*modifier.c_str() ? "|" : "") + (hasOne ? "" : ", " + literal(b)) +
                                "\nSTORE t2." + format + ".x, data, " + std::to_string(offset) +
                                "\n";
                        // Every result is stored at a place of its own, 4 bytes behind the last,
                        // although all are computed in t2. So the evaluator compares each of them,
                        // and a wrong one cannot be covered by the next.
                        offset += 4;
                    }
                }
                const LegacyShaderPtr shader = parse(code + "MOV t1, a");
                EXPECT_EQ(
                    keepsBehaviour(shader.get(),
                                   [&] { runLegacyPass(shader.get(), ztOpt_PropagateConstants); }),
                    "")
                    << code;
                // Equal behaviour would also hold if the pass did nothing. So the opcode must be
                // gone from the code altogether, which means that each of its results was
                // computed.
                EXPECT_EQ(dumpCode(shader.get()).find(opcode + " "), std::string::npos) << code;
            }
        }
    }
}

TEST_F(LegacyPasses, OnlyFragmentsOfEsHavePrecisions) {
    // The shaders differ in their head alone. Where precisions count, the pass replaces each .dp
    // by a real precision; in the other two cases it leaves them, and the dump still has them.
    for (const auto& [head, haveThem] :
         {std::pair{"fragment", true}, {"fragment client(7)", false}, {"vertex", false}}) {
        const LegacyShaderPtr shader = parseLegacy(
            std::string(head) +
            "\nattribute mediump float4 a\noutput float4 o = t1\nSIN t2.dp, a.mp\nMOV t1, t2.dp");
        runLegacyPass(shader.get(), ztOpt_UpdatePrecision);
        EXPECT_EQ(dumpCode(shader.get()).find(".dp") == std::string::npos, haveThem) << head;
    }
}

TEST_F(LegacyPasses, AConstantHasThePrecisionThatHoldsItUnlessOneIsGiven) {
    constexpr uint32_t kHigh = 0x8, kMedium = 0x10;  // of the option
    // The columns are the operands, the forced precision and the letter expected. Without force
    // the value decides: 32767 fits into a medium int and 32768 does not, and for unsigned numbers
    // the border lies between 65535 and 65536. With kMedium even 70000 becomes medium, so the
    // option goes before the value.
    const std::tuple<const char*, uint32_t, char> cases[] = {
        {"i2.dp.x, 32767", 0, 'm'},       {"i2.dp.x, 32768", 0, 'h'},
        {"i2.dp.x, -32767", 0, 'm'},      {"i2.dp.x, -40000", 0, 'h'},
        {"u2.dp.x, 65535u", 0, 'm'},      {"u2.dp.x, 65536u", 0, 'h'},
        {"t2.dp.x, 0.5", 0, 'm'},         {"t2.dp.x, 100000.0", 0, 'h'},
        {"t2.dp.x, 0.5", kHigh, 'h'},     {"t2.dp.x, 100000.0", kMedium, 'm'},
        {"i2.dp.x, 70000", kMedium, 'm'}, {"b2.dp.x, true", 0, 'm'},
    };
    for (const auto& [operands, forced, expected] : cases) {
        const OptionWord word(ztOPTION_DUAL16_HIGHP, forced);
        const LegacyShaderPtr shader = parse(std::string("MOV ") + operands + "\nMOV t1, a");
        runLegacyPass(shader.get(), ztOpt_UpdatePrecision);
        // The dump writes the target as temp(2) with its precision behind it, so "(2).mp" or
        // "(2).hp" can only come from the MOV under test. The other MOV writes to t1.
        EXPECT_THAT(dumpCode(shader.get()), HasSubstr(std::string("(2).") + expected + "p"))
            << operands << forced;
    }
}

}  // namespace
