// Indexed operands, and the inputs and outputs of vertices and patches, become instructions.
#include "lower/array_access.h"

#include "lower/lowering.h"
#include "tzc/options.h"

using namespace tzc;

namespace {

// With the same behaviour as before, and nothing left for a second run.
std::string opcodesAfter(NUR_Shader* shader, const EvalInput& input = {}) {
    // The pass rewrites the shader in place, so its behaviour and opcodes have to be recorded
    // before the first run.
    const EvalResult before = evaluate(shader, input);
    const std::string opcodes = opcodesOf(shader);
    uint32_t hasChanged;
    EXPECT_EQ(tzcLOWER_LowerAttrAndArrayAccess(shader, nullptr, &hasChanged), TZC_OK);
    // This holds in one direction: other opcodes require hasChanged, but hasChanged may be set
    // with the same opcodes, since operands alone can change.
    EXPECT_TRUE(hasChanged || opcodesOf(shader) == opcodes);
    EXPECT_EQ(difference(before, evaluate(shader, input)), "") << dumpShader(shader);
    EXPECT_EQ(tzcLOWER_LowerAttrAndArrayAccess(shader, nullptr, &hasChanged), TZC_OK);
    EXPECT_FALSE(hasChanged);
    return opcodesOf(shader);
}

TEST(ArrayAccess, IndicesInRegisters) {
    const std::string declarations =
        "vec4[3] out t; vec4[3] uniform u; mat4[2] uniform m; vec4 out d; ivec4 global i;"
        "sampler2D uniform tex; lvec2[2] uniform longs; lvec2 out l; vec8[2] uniform wides; vec8 "
        "out w;";
    // An index in a register costs an LDARR for a source and a STARR for a destination, while
    // constant indices such as u[2] stay as they are. CMOV also loads its destination first,
    // because the old value has to survive where the condition fails. A vec8 fills two registers
    // and so takes two loads.
    constexpr const char* kCases[][2] = {
        {"MOV d, u[2]", "MOV"},
        {"ADD d.xy, u[i.y].neg.wz, t[i.x].x", "LDARR LDARR ADD"},
        {"ADD t[i.y].sat.yw, u[1], u[2]", "ADD STARR"},
        {"MOV d, vec4 m[2 + i.y]", "LDARR MOV"},
        {"CMOV.lt t[i.x], u[0], u[1], u[2]", "LDARR CMOV STARR"},
        {"TEXLD d, tex, u[0].xy, [lod, u[i.y].z]", "LDARR TEXLD"},
        {"MOV l, longs[i.y] \n MOV d, u[i.x]", "LDARR MOV LDARR MOV"},
        {"MOV w, wides[i.y]", "LDARR LDARR MOV"},
    };
    for (const auto& [code, opcodes] : kCases) {
        // With i.x = 1 and i.y = 2 the indices stay inside the arrays of three, and t[1] and t[2]
        // hold values before a case reads them. These lines account for the three MOVs put before
        // each expected text.
        const ShaderPtr shader = shaderWith(
            declarations,
            "MOV i.xy, ivec2(1, 2) \n MOV t[1], u[1] \n MOV t[2], u[2] \n" + std::string(code));
        EXPECT_EQ(opcodesAfter(shader.get()), "MOV MOV MOV " + std::string(opcodes)) << code;
    }
}

TEST(ArrayAccess, AGeometryShaderReadsItsVertices) {
    const auto shaderFor = [](const std::string& primitive) {
        return shaderWith(
            "geometry invocations 1 max_vertices 4 in 3 out " + primitive +
                "\nvec4 in per_vertex a ==> temp(0); vec4 out d; int global i;",
            "MOV i, 1 \n ATTR_LD d, a, 0 \n ADD d, d, vec4 temp(0)[2] \n ADD d, d, a[i.x] \n"
            "EMIT0 \n RESTART0",
            "VK:geometry");
    };
    const ShaderPtr strips = shaderFor("6"), points = shaderFor("0");
    // The ATTR_LD written in the code stays, and the operands temp(0)[2] and a[i.x] each get one
    // of their own before the ADD that uses them.
    EXPECT_EQ(opcodesAfter(strips.get()), "MOV ATTR_LD ATTR_LD ADD ATTR_LD ADD EMIT0 RESTART0");
    EXPECT_EQ(strips->state->inputVerticesRead, 3u);
    EXPECT_TRUE(strips->flags & NUR_SHADERFLAG_RESTARTS_STRIPS);
    opcodesAfter(points.get());
    // RESTART0 stands in both shaders, which differ in the output primitive alone, so the
    // instruction by itself does not set the flag.
    EXPECT_FALSE(points->flags & NUR_SHADERFLAG_RESTARTS_STRIPS);
}

ShaderPtr controlShader(const std::string& code) {
    return shaderWith(
        "output_vertices 3\nvec4 in per_vertex a ==> temp(0); vec4 out per_vertex b ==> temp(1);"
        "vec4[2] patch out p; float[4] patch out gl_TessLevelOuter;"
        "float[2] patch out gl_TessLevelInner; int global i;",
        "MOV i, 1\n" + code, "VK:TC");
}

TEST(ArrayAccess, AControlShaderWritesVerticesAndThePatch) {
    const ShaderPtr shader = controlShader(
        "MOV b[i.x], vec4 temp(0)[4] \n ATTR_ST b, 2.0, 2 \n MOV p[i.x].xy, vec2 temp(1)[2].zw");
    // After the first MOV, the outer two statements each become a load, a MOV and a store; the
    // ATTR_ST between them is kept.
    EXPECT_EQ(opcodesAfter(shader.get()), "MOV ATTR_LD MOV ATTR_ST ATTR_ST ATTR_LD MOV ATTR_ST");
    // Reading vertex 4 needs at least 4 + 1 = 5 input vertices.
    EXPECT_EQ(shader->layout.tess.inputVertexCount, 5u);
    EXPECT_TRUE(shader->layout.tess.isOutputVerticesRead);

    const ShaderPtr fixed = controlShader("MOV b[0], vec4 temp(0)[4]");
    // Vertex 4 is read here too, but with this flag the count stays at 0.
    fixed->flags |= NUR_SHADERFLAG_PER_PATCH_LAYOUT;
    opcodesAfter(fixed.get());
    EXPECT_EQ(fixed->layout.tess.inputVertexCount, 0u);
    EXPECT_FALSE(fixed->layout.tess.isOutputVerticesRead);
}

// An earlier level leaves out the last source. What is given for a patch is the element.
TEST(ArrayAccess, IncompleteAccessesToThePatchAreCompleted) {
    const ShaderPtr shader = controlShader("ATTR_ST p, 2.0, 1 \n ATTR_LD vec4 temp(9), p, 1");
    EXPECT_EQ(tzcLOWER_LowerAttrAndArrayAccess(shader.get(), nullptr, nullptr), TZC_OK);
    const NUR_Inst* store = instsOfMain(shader.get(), NUR_OP_ATTR_ST).at(0);
    const NUR_Inst* load = instsOfMain(shader.get(), NUR_OP_ATTR_LD).at(0);
    for (const NUR_Inst* access : {store, load}) {
        // The attribute is the first source of a load but the destination of a store, so the two
        // indices start at source 1 or source 0. The 1 from the code has moved to the second
        // index, and a 0 fills the first.
        const uint32_t first = access == load;
        EXPECT_EQ(access->src[first]->immediate, 0u);
        EXPECT_EQ(access->src[first + 1]->immediate, 1u);
    }
    EXPECT_EQ(store->src[2]->immediateFloat, 2.0f);
}

TEST(ArrayAccess, AnOptionLimitsTheTessellationLevels) {
    const ShaderPtr shader = controlShader(
        "MOV gl_TessLevelOuter[0], 100.0 \n MOV gl_TessLevelOuter[i.x], 3.0 \n"
        "MOV gl_TessLevelInner[0], 100.0 \n MOV p[0], 100.0");
    // The option is shared by the whole process, so it is set back right after the pass; otherwise
    // later tests would be limited as well.
    uint32_t& limit = ztGetOptimizerOption()[ztOPTION_TESS_LEVEL];
    limit = 64;
    EXPECT_EQ(tzcLOWER_LowerAttrAndArrayAccess(shader.get(), nullptr, nullptr), TZC_OK);
    limit = ztOPTION_TESS_LEVEL_UNSET;
    const auto outputs = evaluate(shader.get()).outputs;
    EXPECT_EQ(outputs.at("gl_TessLevelOuter")[0].asFloat(), 64);
    // Place 4 is the x of element 1, as each element has four components. Its 3 is below the limit
    // and stays, and p, which is no tessellation level, keeps its 100.
    EXPECT_EQ(outputs.at("gl_TessLevelOuter")[4].asFloat(), 3);
    EXPECT_EQ(outputs.at("gl_TessLevelInner")[0].asFloat(), 64);
    EXPECT_EQ(outputs.at("p")[0].asFloat(), 100);
}

}  // namespace
