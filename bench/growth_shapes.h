// Programs that repeat one thing as often as asked, one shape of code each. Same input, same text.
#pragma once

#include <algorithm>
#include <cmath>
#include <map>
#include <sstream>
#include <string>
#include <vector>

namespace growth {

// Makes shader texts whose length grows with a count. Each entry of kShapes has a function that
// gets a Writer, repeats a piece of code n times with each() and puts the result into a frame such
// as fragment(), mixing() or living(), which adds the declarations and the use of the results. The
// pieces rely on the names that the frame declares: a, b, k, u and t, and in mixing() also x, y, z
// and w. Random choices come from the state in the Writer, so a new Writer starts the same
// sequence again.
template <class... Parts>
std::string text(const Parts&... parts) {
    // Numbers come out in decimal, so that 3 followed by ".5" becomes the literal 3.5.
    std::ostringstream stream;
    (stream << ... << parts);
    return stream.str();
}

// Gives the pieces of a shader by turns and at random.
class Writer {
  public:
    explicit Writer(int count) : n(count) {}

    // A linear congruential generator that wraps at 32 bits. Its low bits repeat soon, so the
    // upper 16 are used; limit must not be 0. The first call on a new Writer has 15648 there, so
    // below(4) gives 0 and any() gives x.
    uint32_t below(uint32_t limit) {
        state_ = state_ * 1664525 + 1013904223;
        return (state_ >> 16) % limit;
    }
    // One of the four variables that most shapes compute with.
    char any() { return "xyzw"[below(4)]; }
    // Goes round the four names, so that the results spread evenly: 0 gives x, 5 gives y. i must
    // not be negative.
    static char turn(int i) { return "xyzw"[i % 4]; }
    // The target goes by turns, the operands and the form are drawn. Most forms read or keep part
    // of the old target, which ties the statements into long chains.
    std::string statement(int i) {
        const char d = turn(i), a = any(), b = any();
        switch (below(5)) {
            case 0:
                return text(d, " = ", a, " * ", b, " + ", d, ";\n");
            case 1:
                // The factor runs from 1.5 to 7.5: i = 9 gives 3.5.
                return text(d, " = ", a, ".yzwx - ", b, " * ", i % 7 + 1, ".5;\n");
            case 2:
                return text(d, ".xy = max(", a, ".zw, ", b, ".xy) + ", d, ".xy;\n");
            case 3:
                return text(d, " = vec4(dot(", a, ", ", b, ")) * ", d, ";\n");
            default:
                // GLSL leaves the root of a negative number undefined, hence abs.
                return text(d, ".w = sqrt(abs(", a, ".x)) + ", b, ".y;\n");
        }
    }
    // visit(i) gives the text of each repetition.
    template <class Visit>
    std::string each(int count, Visit visit) const {
        // Calls visit with rising i, which matters to visitors that draw numbers or keep a depth.
        // A count of 0 gives no text.
        std::string all;
        for (int i = 0; i < count; ++i) all += visit(i);
        return all;
    }
    template <class Visit>
    std::string each(Visit visit) const {
        return each(n, visit);
    }
    // A balanced tree with exactly that many leaves: 5 splits into 2 and 3, so the depth grows
    // with the logarithm only. leaves must be at least 1, since 0 would split into 0 and 0 for
    // ever.
    std::string expression(int leaves) {
        static constexpr const char* kLeaves[] = {"a", "b", "u.u0", "u.u1", "a.yzwx"};
        if (leaves == 1) return kLeaves[below(5)];
        return text("(", expression(leaves / 2), " ", "+*-"[below(3)], " ",
                    expression(leaves - leaves / 2), ")");
    }

    const int n;

  private:
    // A fixed start, so that programs of different lengths draw from the same sequence.
    uint32_t state_ = 7;
};

// A stage that is not used stays empty, and growth_bench then passes no source for it.
struct Program {
    std::string vertex, fragment, compute;
};

// The vertex shader is the same for all bodies and only hands on its inputs. Declarations land
// outside main, where functions and uniforms have to be. Bindings 0 and 1 are taken here, so
// shapes that add their own start at 2.
inline Program fragment(const std::string& body, const std::string& declarations = "") {
    return {.vertex = R"(#version 450
layout(location=0) in vec4 p; layout(location=1) in vec4 q; layout(location=2) in ivec4 r;
layout(location=0) out vec4 a; layout(location=1) out vec4 b; layout(location=2) flat out ivec4 k;
void main() { gl_Position = p; a = p; b = q; k = r; }
)",
            .fragment = text(R"(#version 450
layout(location=0) in vec4 a; layout(location=1) in vec4 b; layout(location=2) flat in ivec4 k;
layout(location=0) out vec4 color;
layout(set=0,binding=0) uniform U { vec4 u0; vec4 u1; ivec4 n; } u;
layout(set=0,binding=1) uniform sampler2D t;
)",
                             declarations, "void main() {\n", body, "}\n")};
}
// A body that computes with x, y, z and w.
inline Program mixing(const std::string& body, const std::string& declarations = "") {
    // The sum at the end reads all four variables, so that none of the chains is dead code.
    return fragment(
        text("vec4 x = a, y = b, z = u.u0 * a, w = u.u1 + b;\n", body, "color = x + y + z + w;\n"),
        declarations);
}
// The body computes x from what is in `live`, all of which lives until then.
inline Program living(const Writer& w, const std::string& live, const char* loop = "") {
    // Line i reads the values i and n - 1 - i. With n = 4 the pairs are 0 and 3, 1 and 2, 2 and 1,
    // 3 and 0, so t0 is needed up to the last line and no value is finished before the middle. A
    // loop in front of the braces needs them all again in each round.
    return fragment(text(live, "vec4 x = a;\n", loop, "{\n", w.each([&](int i) {
        return text("x = x.yzwx * t", i, " + t", w.n - 1 - i, ";\n");
    }),
                         "}\ncolor = x;\n"));
}
inline std::string sines(const Writer& w) {
    // The factor differs for each value, so that no two can be merged into one.
    return w.each([](int i) { return text("vec4 t", i, " = sin(a * ", i, ".5 + b);\n"); });
}
// n/8 functions or one, called n times.
inline Program calling(Writer& w, int functions, const std::string& extra) {
    // The functions differ in a constant, so they cannot be merged, and each has a branch. They
    // are written before the body, as GLSL wants a function declared before its use.
    const std::string declarations = w.each(functions, [&](int i) {
        return text("vec4 f", i, "(vec4 p, vec4 q) { vec4 r = p * q + ", i,
                    ".5; if (r.x > 0.0) r = r.yzwx + p; ", extra, " return r; }\n");
    });
    return mixing(w.each([&](int i) {
        return text(w.turn(i), " = f", w.below(functions), "(", w.any(), ", ", w.any(), ");\n");
    }),
                  declarations);
}
// Uniforms outside blocks, or in one, each read once.
inline Program reading(Writer& w, const std::string& declarations, const char* prefix) {
    // The prefix and the number form the name: "m" gives m3, and "v.m" gives the member v.m3.
    return mixing(w.each([&](int i) {
        return text(w.turn(i), " = ", prefix, i, " * ", w.any(), " + ", w.any(), ";\n");
    }),
                  declarations);
}
// Values that go from the vertex shader to the fragment shader.
inline Program passing(const Writer& w, const char* type, int perLocation) {
    // Serves both stages, so that locations, components and types match. With four to a location,
    // v5 sits at location 1, component 1. The type must be small enough for perLocation of them to
    // fit into four components.
    const auto declare = [&](const char* direction) {
        return w.each([&](int i) {
            return text("layout(location=", i / perLocation, ", component=", i % perLocation, ") ",
                        direction, " ", type, " v", i, ";\n");
        });
    };
    return {.vertex = text("#version 450\nlayout(location=0) in vec4 p;\n", declare("out"),
                           "void main() { gl_Position = p;\n", w.each([&](int i) {
                               // The type is used as a constructor: vec4(p) takes all of p,
                               // float(p) its first component.
                               return text("v", i, " = ", type, "(p) * ", i, ".5;\n");
                           }),
                           "}\n"),
            .fragment =
                text("#version 450\nlayout(location=0) out vec4 c;\n", declare("in"),
                     "void main() { c = vec4(0.0);\n",
                     w.each([](int i) { return text("c = c * v", i, " + v", i, ";\n"); }), "}\n")};
}

// A plain function pointer, so the lambdas in the table can capture nothing and get all they need
// from the Writer. growth_bench selects a shape by its name.
struct Shape {
    const char* name;
    int count;  // the smaller of the two that are compared
    Program (*write)(Writer&);
};

// For a shape that it shows, growth_bench asks for 2, count and 4 * count repetitions, so the text
// has to be a valid program for each. That keeps some counts low: 4 varyings grow to 16 locations,
// and 16 floats to 64, which fill 16 locations too.
inline const Shape kShapes[] = {
    {"straight", 500,
     [](Writer& w) { return mixing(w.each([&](int i) { return w.statement(i); })); }},
    {"integers", 500,
     [](Writer& w) {
         // Declares the four names as integers, so that turn() and any() still fit where mixing()
         // would make them floats.
         return fragment(text("ivec4 x = k, y = u.n, z = k ^ u.n, w = k + 1;\n", w.each([&](int i) {
             const char d = w.turn(i), a = w.any(), b = w.any();
             return i % 3 == 0   ? text(d, " = ", a, " * ", b, " + ", d, ";\n")
                    : i % 3 == 1 ? text(d, " = (", a, " >> 3) ^ ", b, ".yzwx;\n")
                                 : text(d, " = ", a, " & (", b, " | ", i * 77, ");\n");
         }),
                              "color = vec4(x ^ y ^ z ^ w);\n"));
     }},
    {"new values", 500,
     [](Writer& w) {
         // Picks one of the eight values before i, and never one that is not declared yet: for i =
         // 10 these are v2 to v9. Near the start it stops at v0.
         const auto late = [&](int i) { return std::max(0, i - 1 - int(w.below(8))); };
         return fragment(text("vec4 v0 = a, v1 = b;\n", w.each([&](int i) {
             // The first two are declared in front. Each later one also reads its direct
             // predecessor, so the last value depends on all before it.
             return i < 2 ? ""
                          : text("vec4 v", i, " = v", late(i), " * v", late(i), " + v", i - 1,
                                 ".yzwx;\n");
         }),
                              "color = v", w.n - 1, ";\n"));
     }},
    {"scalars", 500,
     [](Writer& w) {
         // The same window of eight as for the vectors above.
         const auto late = [&](int i) { return std::max(0, i - 1 - int(w.below(8))); };
         return fragment(text("float v0 = a.x, v1 = b.y;\n", w.each([&](int i) {
             return i < 2 ? ""
                          : text("float v", i, " = v", late(i), " * v", late(i), " + a.", w.turn(i),
                                 ";\n");
         }),
                              "color = vec4(v", w.n - 1, ");\n"));
     }},
    {"ifs in a row", 125,
     [](Writer& w) {
         // The letters name a variable before the dot and a component after it. The two arms write
         // different variables, as the second takes i + 1.
         return mixing(w.each([&](int i) {
             return text("if (", w.turn(i), ".", w.any(), " > ", i, ".5) { ", w.statement(i),
                         "} else { ", w.statement(i + 1), "}\n");
         }));
     }},
    {"else if", 125,
     [](Writer& w) {
         // The first if is there so that each repetition can begin with else. The limits rise, so
         // each branch can be reached: 2.2 fails against 0.5 and 1.5 and takes the one for 2.5.
         return mixing(text("if (a.x < 0.0) x = y;\n", w.each([&](int i) {
             return text("else if (a.x < ", i, ".5) { ", w.statement(i), "}\n");
         })));
     }},
    {"cases", 125,
     [](Writer& w) {
         return mixing(text("switch (k.x) {\n", w.each([&](int i) {
             return text("case ", i, ": ", w.statement(i), "break;\n");
         }),
                            "default: x = y; }\n"));
     }},
    {"falling cases", 125,
     [](Writer& w) {
         // Without a break, entry at case i also runs the statements of the later cases and the
         // default.
         return mixing(text("switch (k.x) {\n",
                            w.each([&](int i) { return text("case ", i, ": ", w.statement(i)); }),
                            "default: x = y; }\n"));
     }},
    {"nested ifs", 32,
     [](Writer& w) {
         // The first pass opens n blocks, the second puts one more statement before each closing
         // brace, so there is code on the way in and on the way out.
         return mixing(text(w.each([&](int i) {
             return text("if (a.", w.turn(i), " > ", i, ".5) { ", w.statement(i));
         }),
                            w.each([&](int i) { return w.statement(i) + "}\n"; })));
     }},
    {"nested loops", 8,
     [](Writer& w) {
         // Each counter carries its number, as all of them are in scope in the innermost loop. One
         // brace for each level closes them.
         return mixing(text(w.each([&](int i) {
             return text("for (int i", i, " = 0; i", i, " < u.n.", w.turn(i), "; ++i", i, ") { ",
                         w.statement(i));
         }),
                            std::string(w.n, '}')));
     }},
    {"loops in a row", 100,
     [](Writer& w) {
         // The limit is a uniform, so the number of rounds is not known when compiling.
         return mixing(w.each([&](int i) {
             return text("for (int i = 0; i < u.n.", w.turn(i), "; ++i) { ", w.statement(i),
                         w.statement(i + 1), "}\n");
         }));
     }},
    {"unrolled loops", 30,
     [](Writer& w) {
         // Here the limit is a constant. Adding i makes the rounds differ, so that they do not
         // fold into one.
         return mixing(w.each([&](int i) {
             return text("for (int i = 0; i < 8; ++i) { ", w.statement(i), "x.x += float(i); }\n");
         }));
     }},
    {"calls", 60, [](Writer& w) { return calling(w, std::max(1, w.n / 8), ""); }},
    {"one function", 60, [](Writer& w) { return calling(w, 1, "r = sqrt(r * q) - p.wzyx;"); }},
    {"chain of calls", 32,
     [](Writer& w) {
         // Each function calls the one before it, so the call of the last one runs through n + 1
         // functions.
         return fragment(text("color = f", w.n, "(a);\n"),
                         text("vec4 f0(vec4 p) { return p * 1.5 + a; }\n", w.each([](int i) {
                             return text("vec4 f", i + 1, "(vec4 p) { vec4 r = f", i,
                                         "(p.yzwx); if (r.x > ", i, ".0) r += p; return r; }\n");
                         })));
     }},
    {"tree of calls", 32,
     [](Writer& w) {
         // Each level calls the one below twice, which doubles the calls of f0. So the logarithm
         // gives about n of them: 32 makes 5 levels and 32 calls, 128 makes 7 levels and 128
         // calls.
         const int levels = int(std::log2(w.n));
         return fragment(
             text("color = f", levels, "(a);\n"),
             text("vec4 f0(vec4 p) { return p * 1.5 + a; }\n", w.each(levels, [](int i) {
                 return text("vec4 f", i + 1, "(vec4 p) { return f", i, "(p.yzwx) * f", i,
                             "(p + b) + p; }\n");
             })));
     }},
    {"members", 125,
     [](Writer& w) {
         return reading(w,
                        text("layout(set=0,binding=2) uniform V {",
                             w.each([](int i) { return text("vec4 m", i, ";"); }), "} v;\n"),
                        "v.m");
     }},
    {"loose uniforms", 60,
     [](Writer& w) {
         return reading(w, w.each([](int i) { return text("uniform vec4 m", i, ";\n"); }), "m");
     }},
    {"loose index", 60,
     [](Writer& w) {
         // One index is computed in the shader, the other comes from a uniform and is the same for
         // the whole draw. The constant offsets stay between 0 and 31.
         return mixing(w.each([&](int i) {
             return text(w.turn(i), " = m[int(x.y) + ", i % 32, "] * ", w.any(), " + m[s + ",
                         i % 32, "];\n");
         }),
                       "uniform vec4 m[64]; uniform int s;\n");
     }},
    {"block index", 100,
     [](Writer& w) {
         // As with the loose array, but one index is a flat input and the array lies in a block.
         return mixing(w.each([&](int i) {
             return text(w.turn(i), " = v.m[k.", w.any(), " + ", i % 32, "] * ", w.any(),
                         " + v.m[u.n.x + ", i % 32, "];\n");
         }),
                       "layout(set=0,binding=2) uniform V { vec4 m[64]; } v;\n");
     }},
    {"textures", 1500,
     [](Writer& w) {
         // The coordinates use the sum so far, so each fetch has to wait for the one before.
         return fragment(text("vec4 x = a;\n", w.each([](int i) {
             return text("x += texture(t, a.xy * ", i, ".5 + x.zw);\n");
         }),
                              "color = x;\n"));
     }},
    {"living textures", 125,
     [](Writer& w) {
         return living(w, w.each([](int i) {
             return text("vec4 t", i, " = texture(t, a.xy * ", i, ".5);\n");
         }));
     }},
    {"living values", 125, [](Writer& w) { return living(w, sines(w)); }},
    {"living loop", 125,
     [](Writer& w) { return living(w, sines(w), "for (int i = 0; i < u.n.x; ++i)"); }},
    {"array uses", 62,
     [](Writer& w) {
         // The mask keeps the index between 0 and 31 for negative numbers too: -1 gives 31. The
         // index is known only at run time, so the array cannot be split into single variables.
         return fragment(text("float m[32]; for (int i = 0; i < 32; ++i) m[i] = a.x * float(i);\n",
                              w.each([](int i) {
                                  return text("m[(k.x + ", i % 31, ") & 31] += m[(k.y ^ ", i % 29,
                                              ") & 31] * ", i, ".5;\n");
                              }),
                              "color = vec4(m[k.z & 31]);\n"));
     }},
    {"array of numbers", 500,
     [](Writer& w) {
         // Elements differ from each other: number 6 is vec4(6.5, 1.25, 1.0, 1.0). The index comes
         // from an input, so the table cannot be folded away.
         return fragment(text("const vec4 m[", w.n, "] = vec4[](", w.each([&](int i) {
             return text(i ? ", " : "", "vec4(", i, ".5, ", i * 3 % 17, ".25, 1.0, ", i % 5, ".0)");
         }),
                              ");\ncolor = m[k.z] + m[k.x];\n"));
     }},
    {"array elements", 125,
     [](Writer& w) {
         // Here the indices are constants, and all elements are written before the first is read.
         return fragment(
             text("vec4 m[", w.n, "];\n",
                  w.each([](int i) { return text("m[", i, "] = a * ", i, ".5 + b;\n"); }),
                  "vec4 x = a;\n", w.each([](int i) { return text("x = x.yzwx * m[", i, "];\n"); }),
                  "color = x;\n"));
     }},
    {"expression", 250,
     [](Writer& w) { return fragment(text("color = ", w.expression(w.n), ";\n")); }},
    {"long expression", 250,
     [](Writer& w) {
         // Without parentheses this nests to the left, one level for each term, unlike the
         // balanced tree of expression(). The explicit std::string gives both arms one type.
         return fragment(text("color = a", w.each([](int i) {
             return i % 2 ? text(" + b * ", i, ".5") : std::string(" - u.u0 * b.yzwx");
         }),
                              ";\n"));
     }},
    {"deep expression", 60,
     [](Writer& w) {
         // Closing runs from the inside out, so the closer i belongs to the opener n - 1 - i and
         // has to take its parity. For n = 3 this gives (b + max(a.yzwx * (b + a), u.u0)).
         return fragment(
             text("color = ",
                  w.each([](int i) { return std::string(i % 2 ? "max(a.yzwx * " : "(b + "); }), "a",
                  w.each([&](int i) { return std::string((w.n - 1 - i) % 2 ? ", u.u0)" : ")"); }),
                  ";\n"));
     }},
    {"varyings", 4, [](Writer& w) { return passing(w, "vec4", 1); }},
    {"varying floats", 16, [](Writer& w) { return passing(w, "float", 4); }},
    {"samplers", 4,
     [](Writer& w) {
         return fragment(text("vec4 x = a;\n",
                              w.each([](int i) { return text("x += texture(s", i, ", x.xy);\n"); }),
                              "color = x;\n"),
                         w.each([](int i) {
                             return text("layout(set=0,binding=", i + 2, ") uniform sampler2D s", i,
                                         ";\n");
                         }));
     }},
    {"work group", 64,
     [](Writer& w) {
         // The shared array has one element for each invocation of the group, and i ^ 1 stays
         // within it, pairing 4 with 5. The barrier lets the neighbour finish its write before the
         // read. The values computed in front of it are used after it, so they have to live
         // across.
         return Program{
             .compute = text(
                 "#version 450\nlayout(local_size_x=128) in;\n"
                 "layout(std430,set=0,binding=0) buffer B { vec4 o[]; };\n"
                 "shared vec4 s[128];\nvoid main() { uint i = gl_LocalInvocationID.x;\n",
                 w.each([](int i) { return text("vec4 t", i, " = sin(vec4(i) * ", i, ".5);\n"); }),
                 "s[i] = t0; barrier(); vec4 x = s[i ^ 1u];\n", w.each([&](int i) {
                     // Pairs the values from both ends as living() does.
                     return text("x = x.yzwx * t", i, " + t", w.n - 1 - i, ";\n");
                 }),
                 "o[i] = x; }\n")};
     }},
    {"mixture", 250,
     [](Writer& w) {
         // The number of blocks open at the moment, at most 4. The visitor changes it from one
         // repetition to the next.
         int depth = 0;
         const std::string body = w.each([&](int i) {
             const uint32_t kind = w.below(12);
             if (kind == 0 && depth < 4) {
                 ++depth;
                 return text("if (", w.turn(i), ".x > u.u0.", w.any(), ") {\n");
             }
             if (kind == 1 && depth < 4) {
                 ++depth;
                 return text("for (int i", i, " = 0; i", i, " < u.n.", w.any(), "; ++i", i,
                             ") {\n");
             }
             // Draws 2 and 3 close a block, and so do 0 and 1 when four are open. With none open,
             // 2 and 3 give a plain statement instead.
             if (kind < 4 && depth) {
                 --depth;
                 return std::string("}\n");
             }
             if (kind == 4) return text(w.turn(i), " += textureLod(t, ", w.any(), ".xy, 0.0);\n");
             return w.statement(i);
         });
         // The body is finished in a statement of its own, because only then does depth tell how
         // many blocks are still to be closed.
         return mixing(body + std::string(depth, '}'));
     }},
};

}  // namespace growth
