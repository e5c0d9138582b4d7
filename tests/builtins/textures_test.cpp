// The functions of the GLSL libraries that no GLSL of the front end leads to, most of them on
// textures: their machine code against code that needs no library.
#include "builtins/library/caches.h"
#include "intrinsic_shaders.h"
#include "profile/sep/record.h"
#include "tzc/legacy/convert.h"

namespace {

// ---- textures, whose base level has 16 by 8 by 4 texels

struct Twin {
    // The type of tex, with an array size where there is one. It is pasted at the very start of
    // the shader, so further declarations may stand in front of it, as long as the type of tex
    // comes last.
    std::string sampler;
    std::string linked;  // code that needs the library
    std::string plain;   // and the same without
};

// Builds a fragment shader around the code. The result is set to zero first, so components that
// the code leaves alone are equal in both twins. The functions follow the declarations and can use
// the globals t and n.
ShaderPtr samplingShader(const std::string& sampler, const std::string& code,
                         const std::string& functions = "") {
    return fragmentShader(sampler + R"( uniform layout(set=0 binding=0) tex;
        vec4 in layout(location=0) a;
        vec4 in centroid layout(location=1) b;
        vec4 in sample layout(location=2) c;
        vec4 out layout(location=0) result;
        vec4 global t;
        ivec4 global n;)" + functions,
                          "MOV result, 0.0\n" + code);
}

// With the code in a function that is given the texture, of an array the second one.
ShaderPtr withArgument(const Twin& twin) {
    // An array type such as sampler3D[2] is cut at the bracket to give the parameter's type,
    // sampler3D, and the caller passes tex[1]. Without a bracket, substr with npos keeps the whole
    // type.
    const size_t length = twin.sampler.find('[');
    const std::string argument = length == twin.sampler.npos ? "[tex" : "[tex[1]";
    std::string code = twin.linked;
    // Turns "[tex[1], ivec3(3, 2, 1)" into "[given, ivec3(3, 2, 1)". The search ends because the
    // new text does not contain the old. In the code for an array, a plain "[tex]" does not match
    // and goes on reading the global.
    for (size_t at = 0; (at = code.find(argument, at)) != code.npos;)
        code.replace(at, argument.size(), "[given");
    return samplingShader(twin.sampler, "PARM @read, " + argument + "]\nCALL @read",
                          "\nfunction @read(void)(" + twin.sampler.substr(0, length) +
                              " inparm given) {\n" + code + "\nRET\n}");
}

// Compiles the linked code of a twin and compares what it does with the plain code, then does the
// same with the texture handed to a function. With a library, the linked code is first bound to it
// through a link table. A failed ASSERT returns from here, so the twins after it are not tried.
void expectAlike(const TZC_HW_CONFIG& chip, const std::vector<Twin>& twins, EvalInput input = {},
                 NUR_Shader* library = nullptr) {
    for (const Twin& twin : twins) {
        SCOPED_TRACE(twin.linked);
        const ShaderPtr shader = samplingShader(twin.sampler, twin.linked);
        if (library) {
            // The table points to the entry and the compiler's request points to the table, so
            // both have to live until compileTo has returned. The shader lowered here is the one
            // that CompiledStage takes up below, which is not told of the library.
            TZC_LIB_LINK_ENTRY entry = {
                .linkLevel = NUR_LEVEL_HIGH_EXPANDED, .library = library, .pointCount = 1};
            TZC_LIB_LINK_TABLE table = {1, &entry};
            Compiler compiler(shader.get(), chip);
            compiler.request.libraryLinks = &table;
            ASSERT_EQ(compiler.compileTo(NUR_LEVEL_HIGH_EXPANDED), "");
        }
        const CompiledStage compiled(shader.get(), {.chip = chip, .input = input, .runs = 2});
        ASSERT_EQ(compiled.complaint, "");
        EXPECT_EQ(compiled.difference(samplingShader(twin.sampler, twin.plain).get()), "");
        // withArgument builds a new shader that the link above has not reached, so twins with a
        // library stop here. So do those that pass no texture, among them the ones with
        // declarations before the sampler type, which would not do as the type of a parameter.
        if (library || twin.linked.find("[tex") == twin.linked.npos) continue;
        const CompiledStage called(withArgument(twin).get(),
                                   {.chip = chip, .input = input, .runs = 2});
        ASSERT_EQ(called.complaint, "");
        EXPECT_EQ(called.difference(samplingShader(twin.sampler, twin.plain).get()), "");
    }
}

// The result holds floats, so code that yields integers writes them to n and ends with this.
const std::string kAsFloats = "\nCONVERT result, n";

TEST(LibraryTextures, AreFetchedSampledAndAskedForIntrinsics) {
    // An offset is added to the texel: (3, 2, 1) and (1, -1, 0) give (4, 1, 1). For a 1D array the
    // layer moves to the third place, so (3, 2) with offset 2 becomes (5, 0, 2). Level 2 of 16 by
    // 8 is 4 by 2, while the 4 layers stay. For the queried level, a step to the right changes
    // a.xy by a half, which is (8, 4) times a.xy in texels; the step down is half as long and does
    // not count.
    expectAlike(
        libraryChip({{TZC_HW_TEXLD_U_FETCH, true}, {TZC_HW_MULTISAMPLE_FETCH, true}}),
        {
            {"sampler2D", "INTRINSIC result, image_fetch, [tex, ivec2(3, 2)]",
             "TEXLD_U result, tex, ivec2(3, 2), [lod, 0]"},
            {"sampler3D[2]",
             "INTRINSIC result, image_fetch, [tex[1], ivec3(3, 2, 1), [lod, 1] [offset, ivec3(1, "
             "-1, 0)]]",
             "TEXLD_U result, tex[1], ivec3(4, 1, 1), [lod, 1]"},
            {"isampler_1d_array",
             "INTRINSIC n, image_fetch, [tex, ivec2(3, 2), [offset, 2]]" + kAsFloats,
             "TEXLD_U n, tex, ivec3(5, 0, 2), [lod, 0]" + kAsFloats},
            {"sampler_2d_ms", "INTRINSIC result, image_fetch, [tex, ivec2(3, 2), [fetchms, 3]]",
             "TEXLD result, tex, ivec2(3, 2), [fetchms, 3]"},
            {"samplerBuffer", "INTRINSIC result, image_fetch, [tex, 7]",
             "TEXLD_U result, tex, ivec2(7, 0), [lod, 0]"},
            {"samplerCube", "INTRINSIC result, texld, [tex, a.xyz, [bias, a.w]]",
             "TEXLD result, tex, a.xyz, [bias, a.w]"},
            {"samplerCube", "INTRINSIC result, texld, [tex, a.xyz, [lod, a.w]]",
             "TEXLD result, tex, a.xyz, [lod, a.w]"},
            {"imageBuffer[2]",
             "INTRINSIC n.x, image_query_size, [tex[1]]\nINTRINSIC n.y, image_query_width, [tex]\n"
             "CONVERT result.xy, n.xy",
             "MOV result.xy, 16.0"},
            {"sampler_2d_array",
             "INTRINSIC n.xyz, image_query_size_lod, [tex, 2]\nCONVERT result.xyz, n.xyz",
             "MOV result.xyz, vec3(4.0, 2.0, 4.0)"},
            {"usampler_2d_ms", "INTRINSIC n.xy, image_query_size, [tex]\nCONVERT result.xy, n.xy",
             "MOV result.xy, vec2(16.0, 8.0)"},
            {"image_1d_array", "INTRINSIC n.xy, image_query_size, [tex]\nCONVERT result.xy, n.xy",
             "MOV result.xy, vec2(16.0, 4.0)"},
            {"image_2d_array",
             "INTRINSIC n.x, image_query_width, [tex]\nINTRINSIC n.y, image_query_height, [tex]\n"
             "INTRINSIC n.z, image_query_array_size, [tex]\nCONVERT result.xyz, n.xyz",
             "MOV result.xyz, vec3(16.0, 8.0, 4.0)"},
            {"image_2d", "INTRINSIC n.x, image_query_format, [tex]\nCONVERT result.x, n.x",
             "MOV result.x, 0.0"},
            {"sampler2D", "INTRINSIC result.xy, image_query_lod, [tex, a.xy]\nMOV result.x, 0.0",
             "MUL t.xy, a.xy, vec2(8.0, 4.0)\nDOT t.x, t.xy, t.xy\nSQRT t.x, t.x\nLOG2 result.y, "
             "t.x"},
        });
    // Here the integer place has to become a normalised one. Level 1 is 8 by 4, so texel (3, 2)
    // has its centre at (3.5 / 8, 2.5 / 4) = (0.4375, 0.625). Sample 2 of a multisampled texel
    // lies in a quarter of it: (3.25 / 16, 2.75 / 8) = (0.203125, 0.34375).
    expectAlike(
        libraryChip({}),
        {
            {"sampler_2d_array", "INTRINSIC result, image_fetch, [tex, ivec3(3, 2, 1), [lod, 1]]",
             "TEXLD result, tex, vec3(0.4375, 0.625, 1.0), [lod, 1.0]"},
            {"sampler_2d_ms", "INTRINSIC result, image_fetch, [tex, ivec2(3, 2), [fetchms, 2]]",
             "TEXLD result, tex, vec2(0.203125, 0.34375), [lod, 0.0]"},
        });
}

// Those that GLSL's own functions do not lead to.
TEST(LibraryFunctions, ServeTheOtherIntrinsicsOfNur) {
    // For code whose answer is a constant. The sampler is there because samplingShader declares
    // tex in any case.
    const auto gives = [](const std::string& code, const std::string& value) {
        return Twin{"sampler2D", code, "MOV result, " + value};
    };
    const std::string pair =
        "struct Pair { ivec2 low; ivec2 high; }\nstruct Pair global pair;\nsampler2D";
    // A swizzle is read at the position of the component written, so .xxxy brings x to z and y to
    // w. The result then holds the first member of the pair in xy and the second in zw.
    const std::string fromPair =
        "\nCONVERT result.xy, ivec2 pair[0].xy\nCONVERT result.zw, ivec2 pair[1].xxxy";
    // The NaN is set by its bits. With t.wxyz as the other operand it meets a number once from
    // either side, and nmin has to return the number both times. nclamp turns it into the lower
    // bound.
    const std::string withNan = "MOV t, vec4(1.0, 5.0, -2.0, 0.0)\nMOV t.w, 0.0[7fc00000]\n";
    // The answers must not depend on whether the chip has the instructions. An extracted field is
    // signed: 128 has 1000 in bits 4 to 7, which is -8. An insertion at bit 1 of width 2 replaces
    // the bits of value 6: 255 becomes 249, and 2 shifted by one makes it 253.
    for (const bool hasBitInsts : {true, false}) {
        expectAlike(
            libraryChip({{TZC_HW_EXTENDED_INSTS, hasBitInsts}}),
            {
                gives("INTRINSIC n, bitextract, [ivec4(112, -16, 128, 7), 4, 4]" + kAsFloats,
                      "vec4(7.0, -1.0, -8.0, 0.0)"),
                gives("INTRINSIC n, bitinsert, [ivec4(0, -1, 1, 255), ivec4(255, 0, 1, 2), 1, 2]" +
                          kAsFloats,
                      "vec4(6.0, -7.0, 3.0, 253.0)"),
            });
    }
    // Half floats between 4096 and 8192 are 4 apart, so 4101 becomes 4100. The factor of a million
    // makes visible whether 0.00001, too small for a normal half float, has become zero. 65536
    // times 196608 is 3 times 2 to the 32nd, hence low 0 and high 3; 4294967295 plus 3 wraps to 2
    // with carry 1. modf leaves the whole parts in t, also where the fractions go to some
    // components only.
    expectAlike(
        libraryChip({}),
        {
            gives(withNan + "INTRINSIC result, nmin, [t, t.wxyz]", "vec4(1.0, 1.0, -2.0, -2.0)"),
            gives(withNan + "INTRINSIC result, nclamp, [t, -1.0, 3.0]",
                  "vec4(1.0, 3.0, -1.0, -1.0)"),
            gives("INTRINSIC t, quantizeToF16, [vec4(4101.0, 0.00001, -0.1, 1.0)]\nMUL result, t, "
                  "vec4(1.0, 1000000.0, 1.0, 1.0)",
                  "vec4(4100.0, 0.0, -0.09997559, 1.0)"),
            {"sampler2D", "INTRINSIC result, fma, [a, b, a]", "MAD result, a, b, a"},
            gives("INTRINSIC result.yz, modf, [vec4(1.5, 2.25, 3.125, 4.75), t]\nMOV result.xw, t",
                  "vec4(1.0, 0.25, 0.125, 4.0)"),
            gives("MOV result, 9.0\nINTRINSIC result.zw, modf, [vec2(1.5, 2.25).xxxy, vec2 t]\n"
                  "MOV result.xy, t",
                  "vec4(1.0, 2.0, 0.5, 0.25)"),
            gives("INTRINSIC n, madsat, [ivec4(65536, -65536, 3, 65536), ivec4(65536, 65536, 4, "
                  "32767), ivec4(-1, 1, 5, 2147483647)]" +
                      kAsFloats,
                  "vec4(2147483646.0, -2147483647.0, 17.0, 2147483647.0)"),
            {pair, "INTRINSIC pair, imulExtended, [ivec2(65536, -3), ivec2(196608, 5)]" + fromPair,
             "MOV result, vec4(0.0, -15.0, 3.0, -1.0)"},
            {pair, "INTRINSIC pair, uaddCarry, [uvec2(4294967295, 1), uvec2(3, 1)]" + fromPair,
             "MOV result, vec4(2.0, 2.0, 1.0, 0.0)"},
            {"mat3X2 global m;\nmat2X3 global turned;\nsampler2D",
             "MOV vec2 m[0], a.xy\nMOV vec2 m[1], a.zw\nMOV vec2 m[2], b.xy\nINTRINSIC turned, "
             "transpose, [m]\nMOV result.xyz, vec3 turned[1]",
             "MOV result.xy, a.yw\nMOV result.z, b.y"},
        });
}

// To the right a value of the bed grows by a half, and downwards it falls by a quarter.
TEST(LibraryInterpolation, MovesAnInputAlongItsDerivatives) {
    // The factors follow from the distance moved: the offset (0.25, -0.5) gives 1 + 0.25 / 2 + 0.5
    // / 4 = 1.25. Sample 2 is (-0.375, 0.125) away from the centre, which gives 1 - 0.1875 -
    // 0.03125 = 0.78125.
    EvalInput input;
    input.values["#EnableMultiSampleBuffer"] = {1};
    // Four words per sample, of which the first two are its place in the pixel, with the centre at
    // (0.5, 0.5).
    input.values["#SampleLocation"] = evalFloats({0.375, 0.125, 0, 0, 0.875, 0.375, 0, 0,  //
                                                  0.125, 0.625, 0, 0, 0.625, 0.875, 0, 0});
    // Samples 0 and 1 are covered. The centroid is expected at their mean, (0.625, 0.25), which
    // gives 1 + 0.0625 + 0.0625 = 1.125 for an input taken at the centre.
    input.values["gl_SampleMaskIn"] = {0b0011};
    // Matters to c, whose value already belongs to sample 1 at (0.875, 0.375). Offsets still count
    // from the centre, so (0.25, -0.5) leads to (0.75, 0), a move of (-0.125, -0.375) and a factor
    // of 1.03125.
    input.values["gl_SampleID"] = {1};
    expectAlike(libraryChip({}),
                {
                    {"sampler2D", "INTRINSIC result, interpolateAtOffset, [a, vec2(0.25, -0.5)]",
                     "MUL result, a, 1.25"},
                    {"sampler2D", "INTRINSIC result.zw, interpolateAtOffset, [a, vec2(0.25, -0.5)]",
                     "MUL result.zw, a, 1.25"},
                    {"sampler2D",
                     "INTRINSIC result.zw, interpolateAtOffset, [vec2 a.xxxy, vec2(0.25, -0.5)]",
                     "MUL result.zw, a.xxxy, 1.25"},
                    {"sampler2D", "INTRINSIC result.xy, interpolateAtSample, [a.xy, 2]",
                     "MUL result.xy, a.xy, 0.78125"},
                    {"sampler2D", "INTRINSIC result.x, interpolateAtCentroid, [a.y]",
                     "MUL result.x, a.y, 1.125"},
                    {"sampler2D", "INTRINSIC result, interpolateAtCentroid, [b]", "MOV result, b"},
                    // Sample 1 is where this one has been interpolated.
                    {"sampler2D", "INTRINSIC result, interpolateAtOffset, [c, vec2(0.25, -0.5)]",
                     "MUL result, c, 1.03125"},
                    {"sampler2D", "INTRINSIC result.xy, interpolateAtSample, [c.xy, 2]",
                     "MUL result.xy, c.xy, 0.5625"},
                    {"sampler2D", "INTRINSIC result.xy, interpolateAtCentroid, [c.yx]",
                     "MUL result.xy, c.yx, 0.90625"},
                },
                input);
}

TEST(LibraryInterpolation, AsksTheDriverForTheSamples) {
    // Nothing is run here. The test reads from the compiled record which private constants the
    // driver has to supply for the library's code.
    const ShaderPtr shader =
        fragmentShader("vec4 in layout(location=0) a;\nvec4 out layout(location=0) result;",
                       "INTRINSIC result, interpolateAtSample, [a, 2]");
    const CompiledStage compiled(shader.get(), {.chip = libraryChip({})});
    ASSERT_EQ(compiled.complaint, "");
    std::vector<uint32_t> kinds;
    for (const TZC_PRIV_CONST_MAPPING& value : tzc::privConstsOf(compiled.sep))
        kinds.push_back(value.privConstKind);
    // A superset, so the order does not matter and the code may ask for further constants.
    EXPECT_THAT(kinds, testing::IsSupersetOf<uint32_t>(
                           {TZC_PRIV_CONST_MULTISAMPLE_BUFFERS, TZC_PRIV_CONST_SAMPLE_LOCATION}));
}

TEST(LibraryAtomics, TakeTurnsAndLoseNothing) {
    // The 40 invocations share 16 words, addressed in bytes. The five with the same x add y, 0 to
    // 4, to word x, so 1 becomes 11. In word x + 8 the first to come swaps 1 for 5 and the others
    // find 5 and change nothing. The outcome is thus the same in any order; what lands in "before"
    // is not, and is not stored.
    const ShaderPtr shader = readShader(R"(VK:compute
        group_size 8 5 1
        struct Counts { uint[] counts; }
        struct Counts buffer layout(std430 set=0 binding=0) data;
        uvec3 in gl_LocalInvocationID;
        uint global at;
        uint global before;
        function @main(void)() {
            MUL     at, gl_LocalInvocationID.x, 4u
            ATOMADD before, data, at, gl_LocalInvocationID.y
            ADD     at, at, 32u
            ATOMCMPXCHG before, data, at, uvec2(1, 5)
            RET
        })");
    setenv("KEX_ENABLE_OPENCV_WORKGROUPSIZE", "1", true);
    const CompiledStage compiled(
        shader.get(),
        {.chip = libraryChip({}), .input = {.memory = {{"data", std::vector(16, 1u)}}}});
    // Comes before the first ASSERT, which could return and leave the variable set for the tests
    // that follow.
    unsetenv("KEX_ENABLE_OPENCV_WORKGROUPSIZE");
    ASSERT_EQ(compiled.complaint, "");
    // Shows that the addition really went through the library's function. Equal results alone
    // would not tell.
    EXPECT_THAT(dumpShader(compiled.shader), testing::HasSubstr("_atomadd_uint_uint_uint_core8"));
    EXPECT_EQ(compiled.difference(shader.get()), "");
}

// ---- the library of legacy shaders, linked here as a driver's own

ShaderPtr convertedBuiltins() {
    // EXPECT is used because ASSERT cannot return from a function with a value. If the library
    // does not load, the pointer stays null and nothing is reported here, so callers have to check
    // it. The shader that asks is destroyed only after the conversion, and the caller owns the
    // converted library.
    ztSHADER *asking, *library;
    NUR_Shader* converted = nullptr;
    EXPECT_EQ(ztSHADER_Construct(ztSHADER_TYPE_FRAGMENT, &asking), ztSTATUS_OK);
    asking->clientApiVersion = ztCLIENT_GL;
    if (_ztSHADER_LoadBuiltinLibrary(asking, ztSHADER_TYPE_LIBRARY, ztLIB_GLSL, &library) == 0) {
        EXPECT_EQ(tzcConvertZtShader2NurShader(library, &converted), ztSTATUS_OK);
    }
    (void)ztSHADER_Destroy(asking);
    return ShaderPtr(converted);
}

// The four texels of a gather, each by a read of its own.
std::string oneByOne(const std::string& opcode, std::array<const char*, 4> places, char component) {
    // Component i of the result comes from places[i]. With 'z', the first place gives a read into
    // t and then "MOV result.x, t.z".
    std::string code;
    for (int i = 0; i < 4; ++i)
        code += opcode + " t, tex, " + places[i] + ", [lod, 0.0]\nMOV result." + "xyzw"[i] +
                ", t." + component + "\n";
    return code;
}

TEST(LegacyLibrary, GathersWithAndWithoutTheInstruction) {
    // The functions called here take the size of the base level as an argument after the texture.
    // It has to agree with the 16 by 8 by 4 texels of the bed, or the places worked out from it
    // are wrong.
    const std::string size = "[tex, ivec3(16, 8, 4), ";
    TZC_HW_CONFIG chip = libraryChip({{TZC_HW_GATHER_INSTS, true}});
    ShaderPtr library = convertedBuiltins();
    ASSERT_TRUE(library);
    // With the instruction, the offset is folded into the place: (0.5 + 2 / 16, 0.5 - 1 / 8) =
    // (0.625, 0.375), and layer 1.2 rounds to 1. A rectangle texture counts in texels, so there
    // the offset is added as it is. Sizes at level 3 do not fall below 1: 16, 8, 4 become 2, 1, 1.
    // Halves round to even, -2.5 to -2 and 3.5 to 4.
    expectAlike(chip,
                {
                    {"sampler_2d_array",
                     "EXTCALL result, _kex_textureGatherOffset_float_2DArray, " + size +
                         "vec3(0.5, 0.5, 1.2), ivec2(2, -1), 2]",
                     "TEXLD result, tex, vec3(0.625, 0.375, 1.0), [gather_comp, 2]"},
                    {"sampler3D",
                     "EXTCALL n.xyz, _kex_textureSize_int_3D, " + size +
                         "ivec4(0, 3, 0, 0), 3]\nCONVERT result.xyz, n.xyz",
                     "MOV result.xyz, vec3(2.0, 1.0, 1.0)"},
                    {"sampler_1d_array",
                     "EXTCALL n.xy, _kex_textureSize_float_1DArray, " + size +
                         "ivec4(0, 3, 0, 0), 1]\nCONVERT result.xy, n.xy",
                     "MOV result.xy, vec2(8.0, 4.0)"},
                    {"sampler_2d_rect",
                     "EXTCALL result, _kex_textureGatherOffset_float_2DRect, " + size +
                         "vec2(0.5, 2.5), ivec2(2, -1), 1]",
                     "TEXLD result, tex, vec2(2.5, 1.5), [gather_comp, 1]"},
                    // No front end here declares these.
                    {"sampler2D", "EXTCALL result, _kex_mix_vec4, [a, b, vec4(0.0, 1.0, 0.0, 1.0)]",
                     "MOV result, a\nMOV result.yw, b"},
                    {"sampler2D", "EXTCALL result, _kex_round_vec4, [vec4(-2.5, 0.6, 3.5, 1e10)]",
                     "MOV result, vec4(-2.0, 1.0, 4.0, 1e10)"},
                    {"sampler2D",
                     "EXTCALL result.xy, _kex_acosh_vec2, [vec2(1.0, 3.0)]\n"
                     "EXTCALL result.z, _kex_tan_float, [-1.0]",
                     "MOV result.xyz, vec3(0.0, 1.762747, -1.557408)"},
                },
                {}, library.get());

    chip = libraryChip({{TZC_HW_IMAGE_ALL_STAGES, false}});
    // Loaded again because the chip has changed; the library converted for the first one is not
    // used with the second.
    library = convertedBuiltins();
    ASSERT_TRUE(library);
    // 0.3 of 16 by 8 is (4.8, 2.4), between the centres of columns 4 and 5 and rows 1 and 2. The
    // gather gives (4, 2), (5, 2), (5, 1), (4, 1), with centres such as 4.5 / 16 = 0.28125.
    // Separate offsets count from texel (4, 1), so (0, 2) leads to row 3. Cube faces are reckoned
    // with the width both ways, 16 by 16, after division by the largest coordinate.
    expectAlike(
        chip,
        {
            {"sampler2D",
             "EXTCALL result, _kex_textureGather_float_2D, " + size + "vec2(0.3, 0.3), 2]",
             oneByOne("TEXLD",
                      {"vec2(0.28125, 0.3125)", "vec2(0.34375, 0.3125)", "vec2(0.34375, 0.1875)",
                       "vec2(0.28125, 0.1875)"},
                      'z')},
            {"sampler2D",
             "EXTCALL result, _kex_textureGatherOffsets_float_2D, " + size +
                 "vec2(0.3, 0.3), ivec2(0, 0), ivec2(1, 0), ivec2(0, 2), ivec2(-1, -1), 1]",
             oneByOne("TEXLD",
                      {"vec2(0.28125, 0.1875)", "vec2(0.34375, 0.1875)", "vec2(0.28125, 0.4375)",
                       "vec2(0.21875, 0.0625)"},
                      'y')},
            // On the face -x, s goes with z and t against y.
            {"samplerCube",
             "EXTCALL result, _kex_textureGather_float_Cube, " + size + "vec3(-2.0, 0.5, 1.0), 3]",
             oneByOne("TEXLD",
                      {"vec3(-1.0, 0.1875, 0.4375)", "vec3(-1.0, 0.1875, 0.5625)",
                       "vec3(-1.0, 0.3125, 0.5625)", "vec3(-1.0, 0.3125, 0.4375)"},
                      'w')},
            {"samplerCubeArray",
             "EXTCALL result, _kex_textureGather_float_CubeArray, " + size +
                 "vec4(0.5, 2.0, 1.0, 0.6), 0]",
             oneByOne("TEXLD",
                      {"vec4(0.1875, 1.0, 0.5625, 1.0)", "vec4(0.3125, 1.0, 0.5625, 1.0)",
                       "vec4(0.3125, 1.0, 0.4375, 1.0)", "vec4(0.1875, 1.0, 0.4375, 1.0)"},
                      'x')},
            {"sampler_2d_ms_array",
             "EXTCALL result, _kex_texelFetch_float_array, " + size + "ivec3(3, 2, 1), 1]",
             "TEXLD result, tex, vec3(0.234375, 0.28125, 1.0), [lod, 0.0]"},
            {"sampler_2d_shadow",
             "EXTCALL result, _kex_textureGather_float_2DShadow, " + size + "vec2(0.3, 0.3), 0.5]",
             oneByOne("TEXLDPCF",
                      {"vec3(0.28125, 0.3125, 0.5)", "vec3(0.34375, 0.3125, 0.5)",
                       "vec3(0.34375, 0.1875, 0.5)", "vec3(0.28125, 0.1875, 0.5)"},
                      'x')},
        },
        {}, library.get());
}

// The carry of a sum, which no front end here leaves to the library.
TEST(LegacyLibrary, CarriesWithAndWithoutTheInstruction) {
    for (const bool hasInsts : {true, false}) {
        const TZC_HW_CONFIG chip = libraryChip({{TZC_HW_EXTENDED_INSTS, hasInsts}});
        // Inside the loop, so that the library is loaded after the chip of this round has been set
        // up.
        const ShaderPtr library = convertedBuiltins();
        ASSERT_TRUE(library);
        // The carry counts a hundred, so one vector shows both outputs: 4294967295 + 2 wraps to 1
        // with carry, 101, and twice 2147483648 gives 100. 5 + 4294967290 just fits, without
        // carry, and reads as -1 because n is signed.
        expectAlike(chip,
                    {{"uvec4 global carry;\nsampler2D",
                      "EXTCALL n, _kex_uaddCarry_uvec4, [uvec4(4294967295u, 2147483648u, 5u, 3u), "
                      "uvec4(2u, 2147483648u, 4294967290u, 4u), carry]\nCONVERT result, n\n"
                      "CONVERT t, carry\nMAD result, t, 100.0, result",
                      "MOV result, vec4(101.0, 100.0, -1.0, 7.0)"}},
                    {}, library.get());
    }
}

}  // namespace
