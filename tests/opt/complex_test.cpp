// A register holds two complex numbers, whose channels belong together.
#include "bed/program/stage.h"
#include "opt/judge.h"

namespace {

TEST(ComplexNumbers, ConjugationMovesIntoReadersOfTheWholeNumber) {
    // The reader takes over the conjugation as a modifier, written abs on a complex source. That
    // works only if it reads the pair in order and computes one number.
    expectRewrites({TZC_PASS(TZC_PH)},
                   {
                       {"CONJ t.xy, a.zw; CMUL o.xy, b, t.xy", "CMUL o.xy, b, a.abs.zw"},
                       {"CONJ t.xy, a.zw; CMUL o.xy, b, t.yx"},
                       {"CONJ t.xy, a.zw; CMUL o, b, t.xy"},
                       {"CONJ t.xy, a; CONJ o.xy, t.xy"},
                       {"CONJ t.xy, a; CMULCJ o.xy, b, t.xy"},
                       {"CONJ t, a; CMUL o.xy, b, t.xy"},
                       {"ABS t, a; CMUL o.xy, b, t.xy"},
                   });
}

TEST(ComplexNumbers, SourcesFollowAResultIntoTheUpperChannels) {
    // When the result moves from xy to zw, the sources must offer their pair there too, hence
    // t.xyxy and b.zwzw. Channels y and z straddle two numbers, so that copy stays.
    expectRewrites({TZC_PASS(TZC_CPP)}, {{"ADD t, a, b; CMUL s.xy, t, b.zw; MOV o.zw, s.xyxy",
                                          "ADD t, a, b; CMUL o.zw, t.xyxy, b.zwzw"},
                                         {"CMUL s.xy, a, b; MOV o.yz, s.xxyy"}});
}

TEST(ComplexNumbers, NoneLosesAChannel) {
    // Only y is read, but the instruction needs both channels of its pair.
    expectRewrites({TZC_PASS(TZC_DCE)}, {{"CONJ t.xy, a.xy; MOV o, t.y"}});
}

TEST(ComplexNumbers, ConjugationRunsWhateverItComesToRead) {
    // These are compiled and run, and the results compared with those of the shader itself.
    for (const char* code :
         {"MOV t.xy, a.zw; CONJ o.xy, t.xy", "MOV t, a.zwxy; CONJ o, t", "MOV t, 2.0; CONJ o, t",
          "ADD t, a, b; CONJ t.xy, t.yx; MOV o, t", "CONJ t.xy, a.xy; MOV o, t.y"}) {
        const ShaderPtr shader = smallShader(code, "", NUR_LEVEL_MIDDLE);
        shader->id = 1;
        const CompiledStage compiled(shader.get(), {});
        ASSERT_EQ(compiled.complaint, "") << code;
        EXPECT_EQ(compiled.difference(shader.get()), "") << code;
    }
}

}  // namespace
