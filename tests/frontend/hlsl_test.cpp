// Programs in HLSL, as engines write them: the chip draws and computes with the linked machine code
// what the evaluator makes of the source.
#include <fstream>

#include "bed/program/linked.h"
#include "frontend/glsl_run.h"
#include "legacy.h"
#include "project.h"

namespace {

// Compiles HLSL programs, links their shaders and compares the machine code with the evaluator on
// several chips, then checks with numbered words where the members of buffers lie. textOf reads a
// program by its name, the front end turns it into shaders, and linksHlslRight returns the first
// complaint or an empty string. A file that cannot be opened reads as an empty text. Both tests
// choose the chip before they compile.
std::string textOf(const std::string& name) {
    std::ifstream file(projectRoot() / "tests/frontend/hlsl" / (name + ".hlsl"));
    return {std::istreambuf_iterator<char>(file), {}};
}

std::string linksHlslRight(const frontend::Program& program, const char* chip) {
    CompileSetup setup = {.chip = useChip(chip), .driverOptions = frontend::kDriverOptions};
    std::vector<NUR_Shader*> shaders;
    for (const frontend::Shader& shader : program.shaders()) {
        shaders.push_back(shader.nur.get());
        // The arrays in them have no length of their own.
        for (const frontend::Resource& resource : shader.resources) {
            // Word n of such a buffer holds n as a float, for 96 words. Other resources keep what
            // the setup gives them.
            if (resource.binding.type == TZC_DESCRIPTOR_STORAGE_BUFFER)
                setup.input.memory[resource.name] = numberedWords(96);
        }
    }
    const std::string whole = linksRight(shaders, setup);
    // The second link differs just in this flag. It is tried only if the first had no complaint
    // and there are several shaders, as a single one has nothing to be separated from.
    setup.flags |= TZC_COMPILE_SEPARATE_STAGES;
    return whole.empty() && shaders.size() > 1 ? linksRight(shaders, setup) : whole;
}

TEST(Hlsl, ProgramsDoWhatTheySay) {
    const struct {
        const char* name;
        std::vector<const char*> chips;
    } programs[] = {
        {"surface", {"full", "unified", "small"}},
        {"resolve", {"full", "unified", "small"}},
        {"terrain", {"full", "unified", "small"}},
        {"skinned", {"full", "unified", "small"}},
        {"blur", {"full", "unified", "small"}},
        {"culling", {"full", "unified", "small"}},
        {"particles", {"full"}},
        {"patches", {"full"}},
    };
    for (const auto& [name, chips] : programs) {
        SCOPED_TRACE(name);
        for (const char* chip : chips) {
            SCOPED_TRACE(chip);
            useChip(chip);
            frontend::legacy::installCompilers();
            const frontend::Program program(frontend::compileHlsl(textOf(name), name));
            EXPECT_EQ(linksHlslRight(program, chip), "");
        }
    }
}

TEST(Hlsl, MembersLieWhereItsRulesPutThem) {
    useChip();
    const frontend::Shader shader = frontend::translate(frontend::compileHlsl(R"(
        struct Item { float3 a; float b; float2 c; };  // 8 words
        StructuredBuffer<Item> items : register(t0);
        RWStructuredBuffer<float> results : register(u0);
        cbuffer Constants : register(b0) {
            float one;
            float2 two;                  // word 1
            float3 three;                // 4
            float several[2];            // 8, 12
            row_major float2x3 rows;     // 16, 20
            float2x3 columns;            // 24, 28, 32
        };
        [numthreads(1, 1, 1)]
        void CSMain() {
            results[0] = two.y;
            results[1] = three.z;
            results[2] = several[1];
            results[3] = rows[1][2];
            results[4] = columns[1][2];
            results[5] = mul(columns, float3(1, 0, 0)).y;
            results[6] = mul(float2(0, 1), rows).x;
            results[7] = items[1].c.y;
        })")[0]);
    // Each buffer is numbered from 0, so a result tells which word was read.
    const EvalResult ran = runBothWays(shader, {.memory = {{"Constants", numberedWords(36)},
                                                           {"items", numberedWords(16)},
                                                           {"results", numberedWords(8)}}});
    ASSERT_EQ(ran.error, "");
    // several[1] is 8 + 4 = 12, as array elements begin at multiples of four words. rows[1][2] is
    // 20 + 2 = 22, while columns is stored by column, so its [1][2] is 32 + 1 = 33. items[1]
    // begins at word 8 and c.y is its word 5, which gives 13.
    expectFloats(ran.memory.at("results"), {2, 6, 12, 22, 33, 25, 20, 13});
}

}  // namespace
