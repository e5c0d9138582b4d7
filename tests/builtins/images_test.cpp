// A store and a load of each image format and shape through the library, as machine code.
#include "frontend/legacy_run.h"
#include "intrinsic_shaders.h"

namespace {

// A row's position is its code less one, so inserting or moving a row changes the code under which
// the later formats are tested.
struct Format {
    const char* name;
    // Prefix of vec4 and of the image type, and key into kTexels, so that declaration, stored
    // value and comparison agree.
    std::string letter;
    // Two hexadecimal digits for a byte, lowest address first. In rgba8, 0.25 * 255 = 63.75 is
    // rounded to 64, written 40. In r5g6b5 the bytes 16 40 are the word 0x4016: 8 in the top five
    // bits, 0 in the middle six, 22 in the lowest five.
    std::string bytes;             // of the texel of its class below
    // Channels the format lacks come back as 0, or as 1 for the fourth. The others show what the
    // store lost: 64 / 255 is 0.25098 and 22 / 31 is 0.709677.
    std::array<double, 4> loaded;  // and what comes back
};
// Values beyond the range of a narrower format show its clamping: in rgba16 -0.75 becomes 0 and
// 1.5 becomes 1, in rgba16i 70000 becomes 32767, in rgba8i -200 becomes -128.
const std::map<std::string, std::string> kTexels = {{"", "vec4(0.25, -0.75, 0.7, 1.5)"},
                                                    {"i", "ivec4(-3, 100, -200, 70000)"},
                                                    {"u", "uvec4(3, 100, 300, 70000)"}};

// In the order of their codes, from 1 on.
// clang-format off
const Format kFormats[] = {
    {"rgba32f", "", "0000803e000040bf3333333f0000c03f", {0.25, -0.75, 0.7, 1.5}},
    {"rg32f", "", "0000803e000040bf", {0.25, -0.75, 0, 1}},
    {"r32f", "", "0000803e", {0.25, 0, 0, 1}},
    {"rgba32i", "i", "fdffffff6400000038ffffff70110100", {-3, 100, -200, 70000}},
    {"rg32i", "i", "fdffffff64000000", {-3, 100, 0, 1}},
    {"r32i", "i", "fdffffff", {-3, 0, 0, 1}},
    {"rgba32ui", "u", "03000000640000002c01000070110100", {3, 100, 300, 70000}},
    {"rg32ui", "u", "0300000064000000", {3, 100, 0, 1}},
    {"r32ui", "u", "03000000", {3, 0, 0, 1}},
    {"rgba16f", "", "003400ba9a39003e", {0.25, -0.75, 0.700195, 1.5}},
    {"rg16f", "", "003400ba", {0.25, -0.75, 0, 1}},
    {"r16f", "", "0034", {0.25, 0, 0, 1}},
    {"rgba16i", "i", "fdff640038ffff7f", {-3, 100, -200, 32767}},
    {"rg16i", "i", "fdff6400", {-3, 100, 0, 1}},
    {"r16i", "i", "fdff", {-3, 0, 0, 1}},
    {"rgba16ui", "u", "030064002c01ffff", {3, 100, 300, 65535}},
    {"rg16ui", "u", "03006400", {3, 100, 0, 1}},
    {"r16ui", "u", "0300", {3, 0, 0, 1}},
    {"rgba16", "", "0040000033b3ffff", {0.250004, 0, 0.700008, 1}},
    {"rgba16_snorm", "", "002001a09959ff7f", {0.250008, -0.749992, 0.700003, 1}},
    {"rg16", "", "00400000", {0.250004, 0, 0, 1}},
    {"rg16_snorm", "", "002001a0", {0.250008, -0.749992, 0, 1}},
    {"r16", "", "0040", {0.250004, 0, 0, 1}},
    {"r16_snorm", "", "0020", {0.250008, 0, 0, 1}},
    {"bgra8", "", "b30040ff", {0.25098, 0, 0.701961, 1}},
    {"rgba8", "", "4000b3ff", {0.25098, 0, 0.701961, 1}},
    {"rgba8_snorm", "", "20a1597f", {0.251969, -0.748031, 0.700787, 1}},
    {"rg8", "", "4000", {0.25098, 0, 0, 1}},
    {"rg8_snorm", "", "20a1", {0.251969, -0.748031, 0, 1}},
    {"r8", "", "40", {0.25098, 0, 0, 1}},
    {"r8_snorm", "", "20", {0.251969, 0, 0, 1}},
    {"rgba8i", "i", "fd64807f", {-3, 100, -128, 127}},
    {"rg8i", "i", "fd64", {-3, 100, 0, 1}},
    {"r8i", "i", "fd", {-3, 0, 0, 1}},
    {"rgba8ui", "u", "0364ffff", {3, 100, 255, 255}},
    {"rg8ui", "u", "0364", {3, 100, 0, 1}},
    {"r8ui", "u", "03", {3, 0, 0, 1}},
    {"r5g6b5", "", "1640", {0.258065, 0, 0.709677, 1}},
    {"abgr8", "", "4000b3ff", {0.25098, 0, 0.701961, 1}},
    {"abgr8i", "i", "fd64807f", {-3, 100, -128, 127}},
    {"abgr8ui", "u", "0364ffff", {3, 100, 255, 255}},
    {"a2r10g10b10", "", "cc0200d0", {0.250244, 0, 0.699902, 1}},
    {"a2b10g10r10", "", "0001c0ec", {0.250244, 0, 0.699902, 1}},
    {"a2b10g10r10ui", "u", "0390c1d2", {3, 100, 300, 3}},
};
// clang-format on

// The rows of the bed's images have 64 bytes, and its planes four rows.
struct Shape {
    std::string name;
    // The first component is 1 in every shape, so the texel begins one texel size after the start
    // of its row.
    std::string coordinate;
    // Slice times four plus y: ivec3(1, 2, 3) gives 3 * 4 + 2 = 14. The faces of a cube count as
    // slices, and the layers of image_1d_array as single rows.
    uint32_t row;  // of all slices
    // One component lies a single step beyond the image, as 4 or as -1.
    std::string outside;
};
const Shape kShapes[] = {
    {"image_1d", "1", 0, "4"},
    {"image_1d_array", "ivec2(1, 3)", 3, "ivec2(-1, 3)"},
    {"image_2d", "ivec2(1, 2)", 2, "ivec2(1, 4)"},
    {"image_2d_array", "ivec3(1, 2, 3)", 14, "ivec3(1, 2, -1)"},
    {"image_3d", "ivec3(1, 0, 2)", 8, "ivec3(4, 0, 2)"},
    {"image_cube", "ivec3(1, 3, 1)", 7, "ivec3(1, -1, 1)"},
    {"image_cube_array", "ivec3(1, 1, 1)", 5, "ivec3(1, 4, 1)"},
    {"imageBuffer", "1", 0, "-1"},
};

// Stores and loads a texel, after a store outside the image that must leave no trace.
ShaderPtr roundTrip(uint32_t code, std::span<const Shape> shapes) {
    // Codes start at 1, so 0 would index before the table.
    const Format& format = kFormats[code - 1];
    const std::string type = format.letter + "vec4";
    // The result has the vector type of the format, so integers arrive unconverted. Nothing reads
    // none; it fills the destination operand of image_store.
    std::string declarations =
        type + " out layout(location=0) result;\n" + type + " global none;\n";
    std::string text;
    for (const Shape& shape : shapes) {
        // The binding is the last digit of the name, which stays unique for up to ten shapes.
        const std::string name = "picture" + std::to_string(&shape - shapes.data());
        declarations += format.letter + shape.name +
                        " uniform layout(set=0 binding=" + name.back() + ") " + name + ";\n";
        // The outside store comes first. Were it clamped to the edge instead of dropped, it would
        // hit another texel than the coordinate in each shape, and contentOf would report its
        // bytes.
        for (const std::string& at : {shape.outside, shape.coordinate})
            text += "INTRINSIC none, image_store, [" + name + ", " + at + ", " +
                    kTexels.at(format.letter) + "]\n";
        // With several shapes each load overwrites result, so such a shader can show that it
        // compiles, but not what each image returned.
        text += "INTRINSIC result, image_load, [" + name + ", " + shape.coordinate + "]\n";
    }
    ShaderPtr shader = fragmentShader(declarations, text);
    // The declarations carry no format, so it is set on the symbols before anything is compiled.
    for (size_t i = 0; i < shapes.size(); ++i)
        findSymbol(shader.get(), ("picture" + std::to_string(i)).c_str())->imageFormat = code;
    return shader;
}

// Those bytes in hexadecimal, when all others are 0.
std::string contentOf(const std::vector<EvalWord>& words, size_t first, size_t count) {
    std::string text;
    for (size_t at = 0; at < 4 * words.size(); ++at) {
        // The lowest byte of a word comes first: byte 5 is bits 8 to 15 of word 1.
        const uint32_t byte = words[at / 4].bits >> 8 * (at % 4) & 0xff;
        // The difference is unsigned. A position before first wraps to a huge number, so one
        // comparison checks both ends of the range.
        if (at - first < count)
            text += {"0123456789abcdef"[byte >> 4], "0123456789abcdef"[byte & 15]};
        // The message equals no expected row of digits, so the caller's comparison fails and names
        // the place.
        if (at - first >= count && byte) return "a byte at " + std::to_string(at);
    }
    return text;
}

// The image under test must be called picture0. Pass false for a shader that takes an address but
// neither loads nor stores.
EvalResult runOnEmptyImages(NUR_Shader* shader, const CompileSetup& setup,
                            bool isLoadedOrStored = true) {
    const CompiledStage compiled(shader, setup);
    EXPECT_EQ(compiled.complaint, "");
    // EXPECT_EQ does not leave the function, so a failed compile has to be caught before the stage
    // is used.
    if (!compiled.complaint.empty()) return {"not compiled"};
    // The driver learns of it, also where the library computes the address.
    const NUR_Uniform* image = findSymbol(compiled.shader, "picture0")->uniform;
    // A null pointer counts as no access, like a mask of 0.
    EXPECT_EQ(image->resOpMasks && image->resOpMasks[0], isLoadedOrStored);
    EvalInput input;
    // 256 words are 1024 bytes, or 16 rows of 64, which covers the highest row in kShapes, 14. The
    // second image is supplied for formats that do not need it too.
    input.memory["picture0"] = input.memory["picture0$ExtraLayer"] = std::vector<uint32_t>(256);
    return compiled.run(input, {{"picture0", {}}, {"picture0$ExtraLayer", {}}});
}

// Unsigned texels are read as signed as well; the largest, 70000, is the same number either way.
double numberOf(const EvalWord& word, const Format& format) {
    return format.letter.empty() ? word.asFloat() : word.asInt();
}

TEST(LibraryImages, HaveTheBytesOfTheirFormatWithoutImageInstructions) {
    const TZC_HW_CONFIG chip = libraryChip({{TZC_HW_IMAGE_ALL_STAGES, false}});
    for (uint32_t code = 1; code <= std::size(kFormats); ++code) {
        const Format& format = kFormats[code - 1];
        // Code 1 takes image_1d_array, code 7 imageBuffer, code 8 image_1d. The formats of 16
        // bytes have the codes 1, 4 and 7, so they meet two shapes that are split and the buffer,
        // which is not.
        const Shape& shape = kShapes[code % std::size(kShapes)];
        SCOPED_TRACE(shape.name + " of " + format.name);
        const ShaderPtr all = roundTrip(code, kShapes);
        // The shader with all eight shapes is compiled but not run, so this covers the shapes that
        // the format does not meet below.
        ASSERT_EQ(Compiler(all.get(), chip).compileTo(NUR_LEVEL_MIDDLE), "");
        // 32 digits are 16 bytes. A texel of that size is divided between two images, and the
        // symbol of the second appears during the compile.
        EXPECT_EQ(findSymbol(all.get(), "picture2$ExtraLayer") != nullptr,
                  format.bytes.size() == 32);
        EXPECT_FALSE(findSymbol(all.get(), "picture7$ExtraLayer"));  // of a buffer

        EvalResult result = runOnEmptyImages(
            roundTrip(code, {&shape, 1}).get(),
            {.chip = chip, .driverOptions = code % 3 ? 0 : frontend::kDriverOptions});
        ASSERT_EQ(result.error, "");
        const bool isSplit = format.bytes.size() == 32 && shape.name != "imageBuffer";
        // For rgba32i in image_3d, row 8, size is 8 and first is 64 * 8 + 8 = 520, with 8 bytes
        // taken from either image. As a buffer, rgba32ui keeps all 16 bytes together, from byte 16
        // on.
        const size_t size = isSplit ? 8 : format.bytes.size() / 2, first = 64 * shape.row + size;
        std::string bytes = contentOf(result.memory["picture0"], first, size);
        if (isSplit) bytes += contentOf(result.memory["picture0$ExtraLayer"], first, size);
        EXPECT_EQ(bytes, format.bytes);
        for (int i = 0; i < 4; ++i)
            EXPECT_NEAR(numberOf(result.outputs["result"].at(i), format), format.loaded[i], 1e-5);
    }
}

// The bed's instructions know one format, that of four words.
TEST(LibraryImages, GoThroughTheInstructionsWhereThereAreAny) {
    const TZC_HW_CONFIG chip = libraryChip({});
    for (const uint32_t code : {1, 4, 7, 10}) {
        const Format& format = kFormats[code - 1];
        for (const Shape& shape : kShapes) {
            SCOPED_TRACE(shape.name + " of " + format.name);
            EvalResult result =
                runOnEmptyImages(roundTrip(code, {&shape, 1}).get(), {.chip = chip});
            ASSERT_EQ(result.error, "");
            const bool isSplit = code != 10 && shape.name != "imageBuffer";
            // Counted in words: a row has 16 and a texel four, so in row 2 the texel starts at
            // word 36.
            const size_t first = 16 * shape.row + 4;
            for (int i = 0; i < 4; ++i) {
                // The third and fourth components are the first two words of the texel in the
                // second image.
                const EvalWord word = isSplit && i > 1
                                          ? result.memory["picture0$ExtraLayer"].at(first + i - 2)
                                          : result.memory["picture0"].at(first + i);
                // For rgba16f the table has 0.700195, the nearest half float, while a full word
                // can hold 0.7. The wider tolerance admits both.
                EXPECT_NEAR(numberOf(word, format), format.loaded[i], 1e-3);
                EXPECT_EQ(result.outputs["result"].at(i).bits, word.bits);
            }
        }
    }
}

TEST(LibraryImages, MayBeArgumentsOfFunctions) {
    // Unlike the 0.7 of kTexels, 0.5 is exact as a half float, as are the others, so the results
    // can be compared for equality.
    const std::vector<double> stored = {0.25, -0.75, 0.5, 1.5};
    for (const bool hasInsts : {true, false}) {
        for (const uint32_t code : {1, 10}) {
            SCOPED_TRACE(testing::Message() << kFormats[code - 1].name << hasInsts);
            const ShaderPtr shader = readShader(R"(VK:fragment
                image_2d uniform layout(set=0 binding=0) picture0;
                vec4 out layout(location=0) result;
                vec4 global none;
                function @turn(void)(image_2d inparm picture, ivec2 inparm at, vec4 outparm texel) {
                    INTRINSIC none, image_store, [picture, at, vec4(0.25, -0.75, 0.5, 1.5)]
                    INTRINSIC texel, image_load, [picture, at]
                    RET
                }
                function @main(void)() {
                    PARM    @turn, [picture0, ivec2(1, 2), result]
                    CALL    @turn
                    RET
                })");
            // The format is set on the uniform alone. The parameter of @turn has none, so it has
            // to come from the argument.
            findSymbol(shader.get(), "picture0")->imageFormat = code;
            EvalResult result = runOnEmptyImages(
                shader.get(), {.chip = libraryChip({{TZC_HW_IMAGE_ALL_STAGES, hasInsts}})});
            ASSERT_EQ(result.error, "");
            for (int i = 0; i < 4; ++i)
                EXPECT_EQ(result.outputs["result"].at(i).asFloat(), stored[i]);
            // The other half of four words lies in a second image.
            const std::vector<EvalWord>& layer = result.memory["picture0$ExtraLayer"];
            // The member serves as the predicate: a word counts when its bits are not 0.
            EXPECT_EQ(std::ranges::any_of(layer, &EvalWord::bits), code == 1);
            if (!hasInsts) {
                EXPECT_EQ(contentOf(result.memory["picture0"], 64 * 2 + 8, 8),
                          code == 1 ? "0000803e000040bf" : "003400ba0038003e");
            }
        }
    }
}

TEST(LibraryImages, GiveAtomicsTheAddressOfTheNearestTexel) {
    const std::string head = R"(
        uimage_3d uniform layout(set=0 binding=0) picture0;
        uint out layout(location=0) result;
        uint global address;)";
    // The 9 lies beyond the last texel of the row, so the nearest one has x = 3.
    const std::string find = "\nINTRINSIC address, image_addr, [picture, ivec3(9, 2, 1)]\n",
                      add = "ATOMADD result, address, 0u, 77u";
    std::string direct = find;
    direct.replace(direct.find("picture"), 7, "picture0");
    // The second shader finds the address inside a function and hands it to main through the
    // global.
    const ShaderPtr shaders[] = {
        fragmentShader(head, direct + add),
        fragmentShader(
            head + "\nfunction @find(void)(uimage_3d inparm picture) {" + find + "RET\n}",
            "PARM @find, [picture0]\nCALL @find\n" + add)};
    for (const ShaderPtr& shader : shaders) {
        for (const bool hasInsts : {true, false}) {
            EvalResult result = runOnEmptyImages(
                shader.get(), {.chip = libraryChip({{TZC_HW_IMAGE_ALL_STAGES, hasInsts}})}, false);
            ASSERT_EQ(result.error, "");
            // Slice 1 and y = 2 give row 6. With instructions a texel has 16 bytes and the place
            // is 384 + 48 = 432, without them 4 bytes and 396. The memory started at 0, so adding
            // 77 leaves 4d.
            EXPECT_EQ(contentOf(result.memory["picture0"], 64 * 6 + 3 * (hasInsts ? 16 : 4), 1),
                      "4d");
        }
    }
}

// The formats of OpenGL ES, of which a shader may have only a few.
void expectLegacyRoundTrip(const std::vector<uint32_t>& codes, uint32_t level) {
    // The position in codes picks the type, so there can be at most four codes, as many as loaded
    // has elements. The first image takes two coordinates, the others three.
    constexpr const char* kTypes[] = {"image2D", "image3D", "imageCube", "image2DArray"};
    std::string text = "layout(std430) buffer Data { vec4 loaded[4]; };\n", body;
    for (size_t i = 0; i < codes.size(); ++i) {
        const Format& format = kFormats[codes[i] - 1];
        const std::string name = "picture" + std::to_string(i);
        const std::string place = name + (i ? ", ivec3(1, 2, 3)" : ", ivec2(1, 2)");
        text += std::string("layout(") + format.name + ") uniform " + format.letter + kTypes[i] +
                " " + name + ";\n";
        // vec4() turns integer texels into floats, so one buffer serves all formats; 70000 is
        // exact as a float.
        body += "imageStore(" + place + ", " + kTexels.at(format.letter) + ");\n" + "loaded[" +
                std::to_string(i) + "] = vec4(imageLoad(" + place + "));\n";
    }
    const uint32_t flags = useLevel(level);
    LegacyProgram program;
    addGlsl(program, {{frontend::Stage::Compute, text + "void main() {" + body + "}"}});
    ASSERT_EQ(program.link(flags), ztSTATUS_OK);
    // Declared outside the try block, so the copy outlives the driver.
    std::vector<EvalWord> loaded;
    try {
        LegacyDriver driver(program, {});
        driver.hardware.runGroup({});
        loaded = driver.memory().at("Data");
    } catch (const McError& error) {
        FAIL() << error.what << program.listing();
    }
    for (size_t i = 0; i < 4 * codes.size(); ++i) {
        const Format& format = kFormats[codes[i / 4] - 1];
        EXPECT_NEAR(loaded.at(i).asFloat(), format.loaded[i % 4], 1e-5) << format.name;
    }
}

TEST(LibraryImages, ServeLegacyShadersOnEveryRoad) {
    // The returned configuration is dropped; the call is made for its effects.
    libraryChip({{TZC_HW_IMAGE_ALL_STAGES, false}, {TZC_HW_IMAGE_INSTS, false}});
    const std::vector<uint32_t> groups[] = {{1, 3, 10, 26}, {27, 4, 6, 13}, {32, 9, 7, 16}, {35}};
    for (const uint32_t level : {ztNURCG_FULL_LINKER, ztNURCG_NUR, ztNURCG_LEGACY}) {
        SCOPED_TRACE(level);
        for (const auto& codes : groups) expectLegacyRoundTrip(codes, level);
    }
}

}  // namespace
