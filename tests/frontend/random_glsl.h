// Random GLSL for a compute shader, with much control flow. It reads and writes the sixteen words
// of the block Data. All numbers are whole, and the floats small, so that no rounding comes in.
#pragma once

#include <cctype>
#include <vector>

#include "frontend/random_text.h"

class GlslWriter final : TextWriter {
  public:
    // With chances, each condition and each result also depends on a number of its own, which a
    // uniform has, another one for each round of a loop and each call. So all ways are taken, all
    // elements are hit, and only copies are always equal.
    explicit GlslWriter(uint32_t seed, bool hasChances = false)
        : TextWriter(seed), hasChances_(hasChances) {}

    // In pieces: what all have in common, main, and the functions, which are declared there.
    std::vector<std::string> pieces() {
        std::string text = R"(
            buffer Data { ivec4 data[4]; };
            struct Pair { int key; ivec2 values[2]; };
            Pair pairs[2];
            int table[4];
            int total;
        )";
        if (hasChances_) text += chancesDeclared();
        std::vector<std::string> pieces(2);
        if (below(2)) {  // gives all that it has to say through its last argument
            const std::string head = "void turn(int a, int b, inout ivec4 v)";
            text += head + ";\n";
            pieces.push_back(head + " {" + counted() + body("return;") + "}\n");
            hasTurn_ = true;
        }
        for (const uint32_t count = below(4); functions_ < count; ++functions_) {
            const std::string head =
                "int f" + std::to_string(functions_) + "(int a, inout ivec4 v, out int b)";
            text += head + ";\n";
            pieces.push_back(head + " { b = a;" + counted() + body("return @i;") +
                             fill("return @i; }\n"));
        }
        pieces[0] = text;
        // Nor do the variables begin with what the block still has.
        const std::string start =
            hasChances_ ? "int a = data[0].x ^ chances[0].x, b = data[0].y ^ chances[0].y;"
                          "rounds = 0;"
                        : "int a = data[0].x, b = data[0].y;";
        text = "void main() {\n" + start + R"(
            ivec4 v = data[1];
            total = 0;
            table = int[](data[2].x, data[2].y, 3, -4);
            pairs[0] = )";
        text +=
            hasChances_ ? "Pair(a * 5, ivec2[](v.xy * 7, v.zw * 9));\npairs[1] = " : "pairs[1] = ";
        text += "Pair(data[0].z, ivec2[](data[3].xy, data[3].zw));";
        pieces[1] = text + body("{ data[0].w = @i; return; }") + R"(
            data[0] = ivec4(a, b, total, pairs[0].key - pairs[1].key + int(x + m[1].x));
            data[1] = v;
            data[2] = ivec4(table[0], table[1], table[2], table[3]);
            data[3] = ivec4(pairs[0].values[0] ^ pairs[1].values[1], pairs[0].values[1] + pairs[1].values[0]);
        })";
        return pieces;
    }

  private:
    std::string counted() const { return hasChances_ ? "++rounds;" : ""; }
    std::string body(const char* leave) {
        leave_ = leave;
        statements_ = 6;
        // More than a clamp leaves alone, and nothing that the caller has, too.
        const std::string start = hasChances_ ? "(a ^ " + chance() + ".w) & 15" : "a & 7";
        return fill("float x = float(" + start + "); mat2 m = mat2(x, 1, -2, b & 3);\n@B");
    }

    std::string piece(char kind) override { return mixed(kind, plainPiece(kind)); }

    // With a number of its own, unless it is a copy or a part of another expression.
    std::string mixed(char kind, const std::string& text) {
        const bool isOwnPlace = kind == 'I' || (kind == 'e' && !std::isdigit(text[0])) ||
                                (isOutermost() && (kind == 'b' || !wasLeaf()));
        if (!hasChances_ || !isOwnPlace) return text;
        switch (kind) {
            case 'i':
            case 'I':
            case 'e':
                return "(" + text + " ^ " + chance() + ".z)";
            case 'v':
                return "(" + text + " ^ " + chance() + ")";
            case 'f':
                return "(" + text + " + float(" + chance() + ".x & 7))";
            case 'b':
                return "(" + text + " != ((" + chance() + ".y & 1) == 0))";
            default:
                return text;
        }
    }

    std::string plainPiece(char kind) {
        switch (kind) {
            case 'I':  // what decides or is added elsewhere
            case 'e':  // which element changes: any of them, or the same each time
                return plainPiece('i');
            case 'r':
                return chance() + ".z";
            case 'n':
                return std::to_string(below(4));
            case 'c':
                return std::string(1, "xyzw"[below(4)]);
            case 'i':
                return expression(
                    {"a", "b", "total", "v.@c", "@n", "(-1@n)", "table[@n]", "pairs[1].key"},
                    {"(@i + @i)",
                     "(@i - @i)",
                     "(@i * @i)",
                     "(@i ^ @i)",
                     "(@i & @i)",
                     "(@i >> @n)",
                     "(@i << (@i & 7))",
                     "(@b ? @i : @i)",
                     "min(@i, @i)",
                     "abs(@i >> 1)",
                     "(@i / 1@n)",
                     "int(uint(@i) % uint(@i & 7 | 1))",
                     "table[@i & 3]",
                     "v[@i & 3]",
                     "int(@b)",
                     "int(@f)",
                     "pairs[@i & 1].values[@i & 1].y",
                     "@v.@c",
                     "(~@i)",
                     "findMSB(@i)",
                     "bitfieldExtract(@i, @n, 5)",
                     "bitCount(@i)",
                     "atomicAdd(data[@n].@c, @I)",
                     "sign(@i)",
                     "clamp(@i, -9, 9)"});
            case 'v':
                return expression(
                    {"v", "v.@c@c@c@c", "ivec4(@n, 1, -@n, 7)", "data[@n]"},
                    {"(@v + @v)", "(@v * @i)", "max(@v, @v)", "ivec4(@i, @v.@c@c, @i)",
                     "(@b ? @v : @v)", "mix(@v, @v, lessThan(@v, @v))", "(-@v)", "findLSB(@v)",
                     "ivec4(notEqual(@v, @v))", "bitfieldInsert(@v, @v, @n, 4)"});
            case 'f':
                return expression(
                    {"x", "@n.0", "m[1].y"},
                    {"(@f + @f)", "(@f - @f)", "float(@i & 7)", "clamp(@f * @f, -9.0, 9.0)",
                     "(@b ? @f : @f)", "m[@i & 1][@i & 1]", "abs(@f)", "step(@f, @f)",
                     "floor(@f * 0.5)", "min(@f, @f)", "float(@b)", "dot(m[@i & 1], vec2(1, -1))"});
            case 'b':
                return expression(
                    {"(a < b)", "(v.@c > @n)", "((total & 1) == 0)", "(x >= 2.0)"},
                    {"(@i <= @i)", "(@i != @i)", "(@f < @f)", "(@b && @b)", "(@b || @b)", "(!@b)",
                     "(uint(@i) > uint(@i))", "(@v.xy == @v.zw)", "any(greaterThan(@v, @v))",
                     "(total++ > @i)", "(@b == @b)", "(pairs[0] == pairs[@i & 1])", "(@f != @f)"});
            case 'F':
                return "f" + std::to_string(below(functions_));
            case 'B': {
                std::string text;
                for (uint32_t count = 1 + below(3); count--;) text += statement() + "\n";
                return text;
            }
            default:  // the body of a loop
                ++loops_;
                const std::string text = counted() + piece('B');
                --loops_;
                return text;
        }
    }

    std::string statement() {
        const uint32_t kind = below(10);
        if (kind < 4 && statements_ && statements_--) {
            // Each loop ends by itself, whatever its body does.
            return fill(oneOf({"if (@b) {\n@B}", "if (@b) {\n@B} else {\n@B}",
                               "for (int i = 0; i < 3; i++) { total += i;\n@L}",
                               hasChances_ ? "for (int i = @I & 3; i >= 0 && @b; i--) {\n"
                                             "table[(i ^ @r) & 3] ^= a;\n@L}"
                                           : "for (int i = @I & 3; i >= 0 && @b; i--) { "
                                             "table[i] ^= a;\n@L}",
                               hasChances_ ? "{ int n = @I & 3; do {\n@L} while (n-- > 0); }"
                                           : "{ int n = @n; do {\n@L} while (n-- > 0); }",
                               "{ int n = 0; while (true) { if (++n > (@I & 3)) break;\n@L} }",
                               "switch (@I & 3) { case 0: @B case 1: @B break; default: @B }"}));
        }
        if (kind == 4)
            return fill("if (@b) " +
                        std::string(loops_ ? oneOf({"break;", "continue;", leave_}) : leave_));
        if (kind == 5 && hasTurn_ && below(2)) return fill("turn(@i, @i, v);");
        if (kind == 5 && functions_)
            return fill(oneOf({"a = @F(@i, v, b);", "total += @F(@i, v.wzyx, table[@e & 3]);",
                               "if (@b && @F(a, v, a) > @i) b++;"}));
        return fill(oneOf(
            {"a = @i;", "b += @i;", "total ^= @i;", "v = @v;", "v.zx = @v.xy;", "v[@e & 3] = @i;",
             "table[@e & 3] = @i;", "pairs[@e & 1].values[@e & 1] += @v.yw;",
             "pairs[@e & 1] = pairs[@i & 1];", "pairs[0].key = @i;", "x = clamp(@f, -9.0, 9.0);",
             "m[@e & 1] = clamp(m * vec2(@f, 1), -9.0, 9.0);", "data[@e & 3].@c = @i;"}));
    }

    uint32_t functions_ = 0, statements_ = 0, loops_ = 0;
    bool hasTurn_ = false;
    const char* leave_ = nullptr;
    bool hasChances_;
};
