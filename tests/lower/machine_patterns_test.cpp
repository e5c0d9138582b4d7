// The patterns from the low to the machine level, judged by meaning.
#include "lower/examples.h"

using namespace tzc;

namespace {

// The dollar sign stands for each word in the list given to each(), in declarations as well as in
// code, so one example covers several kinds of image.
constexpr char kImage[] = "$ uniform img";

TEST(Patterns, SeveralMachineInstructions) {
    // One judge serves the whole test because it remembers which patterns of its table have
    // matched. A new judge for each group would lose that and make the question at the end fail.
    PatternJudge judge(_tzcLOWER_GetL2MPatternsA, NUR_LEVEL_LOW);
    // The masks include some that skip a channel, as xz, or begin late, as yzw, since the squares
    // must be summed over just the channels that are named.
    EXPECT_RIGHT(judge, each("x xy xyz xyzw w xz yzw",
                             {"NORM d.$, a.$; NORM r.$, a.$", "vec4 mp r", Values::Real}));
    EXPECT_RIGHT(judge, each("MAX MIN", {"$ d, a, b; $ k, i, j; $ w, u, v"}));
    EXPECT_RIGHT(judge, inKernel(each("MAX MIN", {"$ d, a, b"})));
    // CMOV.gz compares i with zero, so its second operand is left undefined and must not influence
    // the result.
    EXPECT_RIGHT(judge, {
                            {"COMPARE.ge_uq p, a, b", "", Values::Extreme},
                            {"CMOV.lt d, a, b, c"},
                            {"CMOV.lt d.sat, a, b, c"},
                            {"CMOV.gz d, i, __undef, c"},
                            {"MAD l, i, j, k"},
                            {"MAD r, r, s, s", "svec4 r; svec4 s", Values::NotRun},
                        });
    // The coordinate comes from y when reading and from z when writing, so a pattern that took the
    // first channel regardless would touch the wrong texel.
    EXPECT_RIGHT(
        judge,
        inKernel(each("image1d_t",
                      {"IMG_READ d, img, n.y; IMG_WRITE vec4 temp(900), img, m.z, a", kImage})));
    EXPECT_RIGHT(
        judge,
        inKernel(each("image2d_t",
                      {"IMG_READ d, img, n.yx; IMG_WRITE vec4 temp(900), img, m.zw, a", kImage})));
    // The write takes m.x as its third coordinate after it was tripled, so it has to see the new
    // value: 2 becomes 6.
    EXPECT_RIGHT(judge, inKernel(each("image3d_t", {"IMG_READ_3D d, img, n.yxw; MUL m.x, m.x, 3; "
                                                    "IMG_WRITE_3D vec4 temp(900), img, m.zwx, a",
                                                    kImage})));
    EXPECT_RIGHT(
        judge,
        inKernel(each("image1d_t image2d_t",
                      {"VX_IMG_READ d, img, n.xy, <ZemiModifier>0x300", kImage, Values::NotRun})));
    EXPECT_RIGHT(judge,
                 inKernel(each("image3d_t", {"VX_IMG_READ_3D d, img, n.xyz, <ZemiModifier>0x300",
                                             kImage, Values::NotRun})));
    // Must come after all examples. It makes the test fail for a pattern in the table that no
    // example reaches, so a new pattern needs an example here.
    EXPECT_EQ(judge.patternsNeverMatched(), "");
}

TEST(Patterns, MachineForms) {
    PatternJudge judge(_tzcLOWER_GetL2MPatternsB, NUR_LEVEL_LOW);
    // The constants 70000 and 0x80000001 do not fit into 16 bits. Modifiers on a constant count as
    // well: subtracting 70000.neg from 0 gives 70000, and subtracting -70000.abs gives -70000.
    // Saturation must survive whatever form is chosen: as unsigned numbers, 5 minus 0x80000001
    // stays at 0.
    EXPECT_RIGHT(judge, {
                            {"COMPARE.lt d, a, b; COMPARE.nz p, i"},
                            {"SET.eq p.x, gl_HelperInvocation, true", "bool in gl_HelperInvocation",
                             Values::NotRun},
                            {"SET.eq p.x, gl_FrontFacing, true", "bool in gl_FrontFacing"},
                            {"CONVERT j, i; CONVERT u, i; CONVERT d, u"},
                            {"CONVERT e, a.neg; CONVERT d.sat, a"},
                            {"CONVERT i, a; CONVERT j.rte, a", "", Values::Extreme},
                            {"CONVERT s, i; CONVERT h, a; CONVERT d.sat, i", "cvec4 s; hvec4 h"},
                            {"ABS d, a; ABS v, u; ABS j, i"},
                            {"NEG j, i"},
                            {"SET.lt j, a, b; SET.ge d, i, k"},
                            {"FWIDTH d, a"},
                            {"SUBSAT j, i, 70000; SUBSAT v, u, 0x80000001"},
                            {"SUBSAT j, i, 70000.neg; SUBSAT j, i, -70000.abs"},
                            {"SUBSAT t, s, char_P4 3", "char_P4 s; char_P4 t"},
                            {"SUBSAT t, s, short_P8 3", "short_P8 s; short_P8 t"},
                            {"FMA d, a, b, c"},
                            {"CSELECT.lz d, i, b, c"},
                        });
    const std::string image = "image2d_t uniform img";
    // The load may take up the offset that is added before it. The offsets cover a single number
    // for both axes, an unsigned one, different signs, and a pair of which only the 16 is too far
    // for the instruction.
    EXPECT_RIGHT(judge, inKernel(each("1 1u ivec2(1,-1) ivec2(-1,16)",
                                      {"ADD m.xy, n.xy, $; IMG_LOAD d, img, m.xy", image})));
    // On what row 32 or 0 has, when 16 is too far for the instruction.
    EXPECT_RIGHT(
        judge,
        inKernel({
            {"ADD l.xy, n.xy, 16; ADD m.xy, l.xy, ivec2(-16,16); IMG_LOAD d, img, m.xy", image},
            {"ADD l.xy, n.xy, 17; ADD m.xy, l.xy, ivec2(-17,-16); IMG_LOAD d, img, m.xy", image},
            {"ADD l.xy, n.xy, m.xy; IMG_LOAD d, img, l.xy", image},
            {"IMG_LOAD n, img, n.zy, 0u", "iimage_2d uniform img"},
            {"IMG_LOAD d, img, nf.zy, 0u", image + "; vec4 nf"},
            {"IMG_LOAD_3D d, img, nf.zyx, 0u", "image3d_t uniform img; vec4 nf", Values::NotRun},
        }));
    for (const std::string bins : {"0x300", "0x1200"}) {
        // Each modifier is tried with whole coordinates and with floating ones, as the latter need
        // a conversion before the load.
        EXPECT_RIGHT(judge,
                     inKernel(each("n.xy a.xy", {"VX_IMG_LOAD d, img, $, 0u, <ZemiModifier>" + bins,
                                                 image, Values::NotRun})));
    }
    // The border has its colour once for each size of component.
    for (const std::string type : {"uchar_P16", "short_P8"}) {
        // The declaration of t is appended to that of the image, so that the loaded colour goes
        // into a vector of narrow components.
        EXPECT_RIGHT(judge,
                     inKernel(each("n.xy a.xy", {"VX_IMG_LOAD t, img, $, 0u, <ZemiModifier>0x300",
                                                 image + "; " + type + " t", Values::NotRun})));
    }
    EXPECT_RIGHT(judge, inKernel({{"VX_IMG_LOAD d, img, n.xy, 0u, 0u", image, Values::NotRun}}));
    EXPECT_EQ(judge.patternsNeverMatched(), "");
}

TEST(Patterns, ScalarMachineForms) {
    PatternJudge judge(_tzcLOWER_GetL2MPatternsC, NUR_LEVEL_LOW);
    // Each operation is tried alone on whole numbers, in three separate variables; the XOR_BITWISE
    // below covers a destination that is also a source.
    EXPECT_RIGHT(judge,
                 each("ADD SUB ADDSAT MUL MULHI MULSAT AND_BITWISE RSHIFT ROTATE", {"$ k, i, j"}));
    EXPECT_RIGHT(judge, each("MAD MADSAT IMADLO0", {"$ l, i, j, k"}));
    EXPECT_RIGHT(judge, each("CMULCJ CADDCJ CSUBCJ", {"$ d.xy, a.xy, b.xy"}));
    // The ADD behind each jump doubles d only when the jump is not taken, so d shows the path: 1.5
    // stays 1.5 or becomes 3. In the line with three CONJ, d is filled in two halves, and the
    // second must leave the first as it is.
    EXPECT_RIGHT(judge, {
                            {"I2F d, i; F2IRND j, a; NOT_BITWISE k, i; ABS l, i; NEG k, i"},
                            {"XOR_BITWISE t, t, s", "char_P16 s; char_P16 t"},
                            {"IMADHI0 l, i, j, k"},
                            {"JMP_ANY.eq end, n, m; ADD d, d, d; LABEL end:"},
                            {"JMPC.ne end, n, m; ADD d, d, d; LABEL end:"},
                            {"LOGICAL_NOT q, p"},
                            {"CONJ d.xy, a.xy; CONJ e, b; CONJ d.zw, b.xyyx"},
                            {"CMADCJ d.xy, a.xy, b.xy, c.xy"},
                        });
    EXPECT_EQ(judge.patternsNeverMatched(), "");
}

}  // namespace
