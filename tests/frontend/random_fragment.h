// Random GLSL for a fragment shader. It reads textures, takes derivatives, discards, gives several
// outputs, and has values of each precision. All floats that it keeps are small multiples of a
// quarter, so that no rounding comes in; and no two lines compute the same.
#pragma once

#include "frontend/random_text.h"

// Writes one fragment shader as text, by filling templates in which a letter after an at-sign
// stands for a random piece. text() lays out the declarations, up to two functions and main, and
// their bodies come from statement() and plainPiece(), which call each other through fill().
// piece() stands between them and mixes in chances where these are wanted. A writer is good for
// one text, as functions_ and statements_ carry on from where they are.
class FragmentWriter final : TextWriter {
  public:
    // With chances, each condition and each result also depends on a number of its own, as in
    // GlslWriter.
    explicit FragmentWriter(uint32_t seed, bool hasChances = false)
        : TextWriter(seed), hasChances_(hasChances) {}

    std::string text() {
        std::string text = fill(R"(
            #define KEPT(x) (floor(mod(x, 8.0) * 4.0) * 0.25 + 0.25 * float(__LINE__ % 16))
            uniform sampler2D image, others[2];
            uniform @P vec4 tint;
            uniform @P ivec4 marks;
            in @P vec4 place;
            flat in @P ivec4 given;
            layout(location = 0) out @P vec4 color;
            layout(location = 1) out @P ivec4 kind;
            layout(location = 2) out @P vec2 rest;
            struct Light { @P vec4 color; @P float power; };
            vec4 sum;
        )");
        if (hasChances_) text += chancesDeclared();
        // functions_ counts the finished functions, so a body can only call those before it. GLSL
        // allows no recursion and wants a function declared before its use.
        for (const uint32_t count = below(3); functions_ < count; ++functions_) {
            const std::string number = std::to_string(functions_);
            text += fill("@P vec4 f" + number + "(@P vec4 v, inout @P float x) {@T\n" + kCommon +
                         "@B@B return @v; }\n");
        }
        // The last lines add sum, light.color, n and x to the outputs, so that changes to these
        // variables can show in the result.
        return text + fill(std::string("void main() {") + (hasChances_ ? "rounds = 0;\n" : "\n") +
                           R"(
            @P vec4 v = KEPT(place);
            @P float x = KEPT(tint.x);
            color = v;
            kind = given;
            rest = v.zw;
            sum = KEPT(tint.wzyx * 0.5);
            )" + kCommon + R"(@B@B@B@B
            color += sum + light.color;
            kind.x += n;
            rest.x += x;
        })");
    }

  private:
    // Begins main and each function alike, and declares the n, light and row that the expressions
    // name. It needs v and x in scope. As + binds tighter than &, n starts within 0 to 7. A @n
    // before a fraction makes a number such as 3.25.
    static constexpr char kCommon[] = R"(
            @P int n = given.@c + @n & 7;
            Light light = Light(KEPT(v.@c@c@c@c * 0.5 + @n.25), x + @n.5);
            @P vec4 row[2] = vec4[](v.wzyx - @n.75, light.color.yzwx * 1.25);
    )";

    std::string piece(char kind) override {
        const std::string text = plainPiece(kind);
        const bool isResult = (kind == 'i' || kind == 'f' || kind == 'v') && !wasLeaf();
        if (!hasChances_ || !isOutermost() || (kind != 'b' && kind != 'I' && !isResult))
            return text;
        switch (kind) {
            case 'i':
            case 'I':
                return "(" + text + " ^ " + chance() + ".z)";
            case 'f':
                // Adds a whole number from 0 to 7, which keeps multiples of a quarter what they
                // are.
                return "(" + text + " + float(" + chance() + ".x & 7))";
            case 'v':
                return "(" + text + " + vec4(" + chance() + " & 7))";
            default:
                // Turns the condition round if the two low bits are zero, so for one in four
                // values.
                return "(" + text + " != ((" + chance() + ".y & 3) == 0))";
        }
    }

    std::string plainPiece(char kind) {
        switch (kind) {
            case 'I':  // what decides elsewhere
                return plainPiece('i');
            case 'n':
                return std::to_string(below(4));
            case 'c':
                return std::string(1, "xyzw"[below(4)]);
            case 'T':
                return hasChances_ ? "++rounds;" : "";
            case 'R':  // most of those that have chances go on
                return hasChances_ ? " && (" + chance() + ".w & 7) == 0" : "";
            case 'P':
                return oneOf({"highp", "mediump", "lowp", ""});
            case 'i':
                // Here and below, the first list has plain values, which end the nesting, and the
                // second has forms that hold further expressions.
                return expression({"n", "@n", "given.@c", "marks.@c"},
                                  {"(@i + @i)", "(@i ^ @i)", "(@i * @n)", "int(@f)",
                                   "(@b ? @i : @i)", "min(@i, @i)", "(@i & 7)"});
            case 'f':
                // Halves, roots and the like may leave the quarters inside an expression, as
                // statement() puts KEPT around the floats that it computes and assigns.
                return expression(
                    {"x", "v.@c", "@n.25", "light.power", "sum.@c"},
                    {"(@f + @f)", "(@f * 0.5)", "KEPT(dot(@v, @v))", "(@b ? @f : @f)",
                     "float(@i & 7)", "@v.@c", "abs(@f)", "mix(@f, @f, 0.5)", "KEPT(sqrt(abs(@f)))",
                     "row[@i & 1].@c", "KEPT(length(@v.xy))", "fwidth(@f)"});
            case 'v':
                // A sampler array must not be indexed by what differs between fragments, so others
                // takes a literal. For row any integer will do, as & 1 gives 0 or 1 for negative
                // ones too.
                return expression(
                    {"v", "v.@c@c@c@c", "light.color", "row[@n & 1]", "sum", "color"},
                    {"(@v + @v)", "(@v - @v)", "(@v * 0.25)", "vec4(@f, @v.@c@c, @f)",
                     "(@b ? @v : @v)", "KEPT(texture(image, @v.xy))", "KEPT(@v * @v)",
                     "KEPT(texture(others[@n & 1], @v.@c@c))", "row[@i & 1]", "dFdx(@v)",
                     "KEPT(textureLod(image, @v.xy, @f))", "max(@v, @f)", "(-@v)",
                     "KEPT(normalize(@v + 0.5))", "mix(@v, @v, greaterThan(@v, @v))"});
            case 'b':
                return expression(
                    {"(n > @n)", "gl_FrontFacing", "(x < v.@c)"},
                    {"(@f < @f)", "(@i == @i)", "(@b && @b)", "(!@b)", "any(lessThan(@v, @v))"});
            default: {
                std::string text;
                for (uint32_t count = 1 + below(3); count--;) text += statement() + "\n";
                return text;
            }
        }
    }

    std::string statement() {
        // Each branch, loop or switch uses up one of statements_, which bounds the nesting. The
        // test for zero comes first, so that the unsigned count cannot wrap. The loops end
        // whatever their bodies do, as no statement assigns i: the second one runs at most four
        // rounds, even if n changes.
        if (below(10) < 4 && statements_ && statements_--)
            return fill(oneOf({"if (@b) {\n@B}", "if (@b) {\n@B} else {\n@B}",
                               "for (int i = 0; i < 3; ++i) { sum[i] += 0.25;@T\n@B}",
                               "for (int i = n & 3; i >= 0; --i) {@T\n@B}",
                               "switch (@I & 3) { case 0: @B case 1: @B break; default: @B }"}));
        // Without functions there is no number to draw, so functions_ is asked first. The callee
        // can also change x, which it takes as inout.
        if (functions_ && below(6) == 0)
            return fill("v = KEPT(f" + std::to_string(below(functions_)) + "(@v, x));");
        return fill(oneOf({"v = KEPT(@v);", "v = KEPT(@v);", "v.@c = KEPT(@f);", "x = KEPT(@f);",
                           "n = @i & 15;", "sum = KEPT(sum + @v);", "light.color = KEPT(@v);",
                           "light.power = KEPT(@f);", "row[@i & 1] = KEPT(@v);",
                           "color = KEPT(@v);", "color.@c = KEPT(@f);", "kind.@c ^= @i;",
                           "rest = KEPT(@v.@c@c);", "v.xyz = v.zxy;", "if (@b@R) discard;"}));
    }

    // The four are shared by all functions and main, so a function that uses them up leaves main
    // with plain statements.
    uint32_t functions_ = 0, statements_ = 4;
    bool hasChances_;
};
