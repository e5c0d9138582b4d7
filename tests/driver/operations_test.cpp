// The operations that a front end may use, each in a small shader that needs it.
#include <gtest/gtest.h>

#include <fstream>
#include <regex>
#include <set>
#include <sstream>

#include "bed/program/stage.h"
#include "nur/code/opcode_table.h"
#include "project.h"

namespace {

// Feeds one table of instruction lines to two tests. The first puts each line into a fragment
// shader and expects it to compile. The second cuts the operation's name from the line, finds its
// number and note in the opcode header, and holds the note against the entry that tzc::opcodeInfo
// gives for that number. A new line here can therefore use just the variables which that shader
// declares, and its operation needs a row with a note in the header.
constexpr const char* kLines[] = {
    "MOV f, a",
    "SWIZZLE uchar_P4 p, uchar_P4 p, 0x0123, 0xf",
    "CMOV.gt f, a, b, c",
    "COMPARE.gt l, a, b",
    "MOV_LONG i, m, n",
    "CONVERT i, a",
    "BITCAST i, ivec4 a",
    "SAT f, a",
    "ABS f, a",
    "NEG f, a",
    "FLOOR f, a",
    "FIX f, a",
    "CEIL f, a",
    "LOG2 f, a.abs",
    "EXP2 f, a",
    "SIGN f, a",
    "FRAC f, a",
    "RCP f, a",
    "RSQ f, a.abs",
    "SQRT f, a.abs",
    "NORM f, a",
    "DSX f, a",
    "DSY f, a",
    "FWIDTH f, a",
    "ANY l.x, l",
    "ALL l.x, l",
    "SIN f, a",
    "COS f, a",
    "TAN f, a",
    "ACOS f, a",
    "ASIN f, a",
    "ATAN f, a",
    "ADD f, a, b",
    "SUB f, a, b",
    "MUL f, a, b",
    "MUL_Z f, a, b",
    "ADDSAT i, m, n",
    "SUBSAT i, m, n",
    "MULSAT i, m, n",
    "DIV f, a, b",
    "MOD f, a, b",
    "REM i, m, n",
    "MAX f, a, b",
    "MIN f, a, b",
    "MULLO f, a, b",
    "MULHI i, m, n",
    "POW f, a.abs, b",
    "DOT f.x, a, b",
    "DP2 f.x, a.xy, b.xy",
    "DP3 f.x, a.xyz, b.xyz",
    "DP4 f.x, a, b",
    "CROSS f.xyz, a.xyz, b.xyz",
    "STEP f, a, b",
    "LENGTH f.x, a",
    "AND_BITWISE i, m, n",
    "OR_BITWISE i, m, n",
    "XOR_BITWISE i, m, n",
    "NOT_BITWISE i, m",
    "LSHIFT i, m, 3",
    "RSHIFT i, m, 3",
    "ROTATE i, m, 3",
    "LOGICAL_NOT l, l",
    "MAD f, a, b, c",
    "MADSAT i, m, n, 5",
    "FMA f, a, b, c",
    "CSELECT.gz f, a, b, c",
    "BITFIND_MSB i, m",
    "BITFIND_LSB i, m",
    "BITREV i, m",
    "BITINSERT i, m, n, 3, 5",
    "LEADZERO i, m",
    "POPCOUNT i, m",
    "BYTEREV i, m",
    "BITEXTRACT i, m, 3, 5",
    "UCARRY u, uvec4 m, uvec4 n",
    "GETEXP i, a",
    "GETMANT i, a",
    "TEXLD f, maps, a.xy",
    "TEXLD f, maps, a.xy, [lod, 0.0]",
    "TEXLDPCF f.x, shadow, a.xyz",
    "GET_SAMPLER_LBS i, maps, 0",
    "LOAD u, data, 16u",
    "STORE u, data, 16u, uvec4 m",
    "ATOMADD u.x, data, 16u, 5u",
    "ATOMSUB u.x, data, 16u, 5u",
    "ATOMXCHG u.x, data, 16u, 5u",
    "ATOMMAX u.x, data, 16u, 5u",
    "ATOMMIN u.x, data, 16u, 5u",
    "ATOMOR u.x, data, 16u, 5u",
    "ATOMAND u.x, data, 16u, 5u",
    "ATOMXOR u.x, data, 16u, 5u",
};

// Cuts at the first space or dot, whichever comes first, so "MOV f, a" gives "MOV" and "CMOV.gt f,
// a, b, c" gives "CMOV" without its condition.
std::string operationOf(const std::string& line) {
    return line.substr(0, line.find_first_of(" ."));
}

TEST(Operations, CompileFromTheHighLevel) {
    const TZC_HW_CONFIG chip = useChip("full");
    for (const std::string line : kLines) {
        // The globals l and p get values before the tested line because some lines read them, such
        // as "LOGICAL_NOT l, l". After it, p is added to i and l selects the final f, so a result
        // written to either global still reaches an output.
        const std::string text = R"(VK:fragment
            struct Data { uvec4[4] words; }
            struct Data buffer layout(std430 set=0 binding=0) data;
            sampler2D uniform layout(set=0 binding=1) maps;
            sampler_2d_shadow uniform layout(set=0 binding=2) shadow;
            vec4 in layout(location=0) a;
            vec4 in layout(location=1) b;
            vec4 in layout(location=2) c;
            ivec4 in flat layout(location=3) m;
            ivec4 in flat layout(location=4) n;
            vec4 out layout(location=0) f;
            ivec4 out layout(location=1) i;
            uvec4 out layout(location=2) u;
            bvec4 global l;
            uchar_P4 global p;
            function @main(void)() {
                MOV f, a
                MOV i, m
                MOV u, uvec4 n
                MOV p, uchar_P4 n
                COMPARE.gt l, m, 3
                )" + line + R"(
                ADD i, i, ivec4 p.xxxx
                CSELECT.nz f, l, f, 7.5
                RET
            })";
        EXPECT_EQ(compilesRight(text, {.chip = chip}), "") << line;
    }
}

// A note such as "a * b + c" names each source of the operation, and no other.
TEST(Operations, AreExplainedInTheHeader) {
    // The text is kept in a named string because the match results below point into it. If the
    // header can't be read the string is empty, and the first lookup fails.
    std::stringstream file;
    file << std::ifstream(projectRoot() / "include/tzc/nur/opcodes.h").rdbuf();
    const std::string header = file.str();
    for (const std::string line : kLines) {
        const std::string name = operationOf(line);
        // The " = " right after the name keeps MUL from finding the row of MUL_Z or MULLO. The
        // first group is the decimal number, the second the note, which has to stand on the same
        // line.
        const std::regex row("NUR_OP_" + name + " = (\\d+), +/\\* (.*) \\*/");
        std::smatch found;
        // Ends the test at the first missing row, since the groups read below exist only after a
        // match.
        ASSERT_TRUE(std::regex_search(header, found, row)) << name;
        const auto& info = tzc::opcodeInfo(static_cast<uint32_t>(std::stoul(found[1])));
        EXPECT_TRUE(info.inHighLevel) << name;
        const std::string note = found[2];
        std::set<std::string> sources;
        // Matches a letter from a to e that stands alone, so "abs" doesn't count, but the word "a"
        // in a note's prose would. The set counts a repeated letter once: "a * b + c" gives three,
        // "a * a" one.
        const std::regex source("\\b[a-e]\\b");
        for (std::sregex_iterator it(note.begin(), note.end(), source), end; it != end; ++it)
            sources.insert(it->str());
        // The last source of a texture read is the compiler's.
        const size_t count = info.sourceCount - name.starts_with("TEXLD");
        EXPECT_EQ(sources.size(), count) << name << ": " << note;
    }
}

}  // namespace
