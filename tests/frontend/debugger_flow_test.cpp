// Where a debugger finds the variables of programs with loops and conditions, and of lines with
// several statements.
#include "frontend/debugger_views.h"

namespace {

using frontend::Stage;

// A loop makes one source line stand for several moments. In v = ivec4(1, n * given.y, v.w, 8 ^
// given.z), the third component takes the w of the round before, so v differs from round to round.
// Other loops assign a value that nothing in the loop changes, as in v = findLSB(given). It could
// be computed once, yet v must still show given until the assignment has run. A program belongs
// here if the difficulty comes from such repetition. Choices without a loop and lines with several
// statements have their own tests below.
TEST(Debugger, FindsWhatLoopsChange) {
    // The loop forms count differently. With n = 2, do ... while (n-- > 0) runs three rounds: the
    // tests see 2, 1 and 0, and n is -1 behind the loop. From n = 1, while (++n < 4) runs two
    // rounds, with n = 2 and 3. Swaps depend on the count as well: v.zx = v.xz turns (1, 2, 3, 4)
    // into (3, 2, 1, 4) and back, so three rounds leave it swapped, while two would hide the
    // change. Keep the comma behind each string, because C++ joins adjacent literals into one
    // program that has main twice.
    const std::vector<std::string> programs = {
        // All rounds assign the same.
        R"(void main() {
            ivec4 v = given;
            if (given.x > 2) {
                int n = 2;
                do {
                    v = findLSB(given);
                } while (n-- > 0);
            }
            result = v;
        })",
        R"(void main() {
            int a = given.x, b = given.y, c = given.z, d, e;
            d = a;
            e = 0;
            if (given.w == b) {
                int n = 2;
                do {
                    result.x = b;
                    d = c;
                } while (n-- > 0);
            }
            e = d;
            result.y ^= e;
        })",
        R"(void main() {
            int b = given.y, c = given.z;
            if ((b & 3) == 1) {
                b = 0;
                for (int n = given.x & 1; n < 2; ++n) c = b;
            }
            result.z += c;
        })",
        R"(void main() {
            int a = result.x, b = result.y, c = result.z;
            ivec4 v = given;
            if (b == a) {
                int n = 3;
                do {
                    int first = v.x;
                    c = first;
                    int i = 2;
                    do {
                    } while (i-- > 0);
                } while (n-- > 0);
            }
            v.z = c;
            v.yx = v.zw;
            a = v.y;
            result.x = a;
        })",
        R"(void main() {
            int a = result.x, d = a, e = 0;
            ivec4 v = given;
            for (int i = 0; i < (given.y & 3); ++i) {
                int n = 2;
                do {
                    a = v.x;
                    a = a;
                    e = v.z;
                } while (n-- > 0);
                d = v.z;
            }
            result.x ^= a;
            result.y ^= d + e;
        })",
        R"(buffer Data { ivec4 data[4]; };
        void main() {
            ivec4 v = data[1];
            int n = 2;
            do {
                v = findLSB(data[0]);
                data[3].x += v.y + n;
            } while (n-- > 0);
            ivec4 w = findLSB(data[2]);
            data[2].z = v.x;
            data[1] = v + w;
        })",
        R"(int total;
        void main() {
            int a = given.x, b = given.y, e = given.z;
            ivec4 v = given;
            total = 0;
            for (int n = given.x & 1; n < (given.y & 3); ++n) {
                v.z = v.z;
                b = total;
                b = (v.w ^ v.x) + (b ^ 1);
                v.z = 1 + (e + 3);
            }
            result.x ^= v.x + a;
            result.y ^= b;
        })",
        // A round reads what the one before has written.
        R"(void main() {
            ivec4 v = given;
            int n = given.x;
            for (int i = 0; i < 3; ++i) {
                v = ivec4(1, n * given.y, v.w, 8 ^ given.z);
            }
            result.x = 3;
            result.y = v.z * 7;
            result.z = v.y;
        })",
        R"(void main() {
            ivec4 v = given;
            int n = 3;
            do {
                result.y ^= v.x;
                v.xy += result.xz;
            } while (n-- > 0);
            result = v;
        })",
        R"(int total;
        void main() {
            total = given.x;
            int a = given.x, b = given.y, d = given.z, s = b;
            if (s <= d) {
                int t = s * 3;
            }
            int n = 1;
            while (++n < 4) {
                a = n;
                total = s;
                s = d;
            }
            result.x = d + a;
        })",
        // The index is the same in all rounds.
        R"(void main() {
            ivec4 v = given;
            int table[4] = int[](v.x, v.y, v.z, v.w);
            int n = v.y & 3;
            do {
                table[v.x & 3] = v.z * 3 + n;
            } while (n-- > 0);
            result = v + table[v.y & 3];
        })",
        // The outer loop's counter chooses what the inner one changes.
        R"(void main() {
            ivec2 v = given.xy;
            ivec4 w = given;
            int sum = 0, table[2] = int[](given.z, given.w);
            for (int i = 0; i < 2; ++i) {
                sum -= v.y;
                for (int k = given.w & 3; k >= 0; --k) {
                    if ((w.z + k & 1) == 0) w.y *= 5;
                    v[i & 1] = w.y;
                    w.x ^= table[i & 1];
                    result.z += w.x;
                }
            }
            result.x = sum ^ w.y;
        })",
        // One element chooses another, until a break ends the loop.
        R"(int table[4];
        void main() {
            int a = given.x;
            ivec4 v = given;
            table = int[](v.z, v.w, 3, -4);
            if (a > 2) {
                int n = 0;
                while (true) {
                    if (++n > (a & 3)) break;
                    table[(table[a & 3] ^ v.z) & 3] = table[result.y & 3] ^ v.w;
                }
            } else {
                table[v.x & 3] = a * 3;
            }
            result = ivec4(a ^ v.y, table[0], table[1], table[2]);
        })",
        // The loops are in functions that loops call.
        R"(int less(int a, inout ivec4 v) {
            for (int i = a & 3; i > 0; i--) v.zx = v.xy + i;
            return v.x >> 1;
        }
        int twice(int a, inout ivec4 v) {
            int n = a & 1;
            do {
                if (v.y > a) a += less(v.z, v);
                v.w += a;
            } while (n-- > 0);
            return a * 2;
        }
        void main() {
            ivec4 v = given;
            for (int i = v.x & 3; i >= 0; i--) v.y += twice(i, v);
            result = v;
        })",
        // The rounds give the components another order.
        R"(int last(ivec4 v) {
            for (int i = 0; i < 3; i++) {
                int n = 1;
                do {
                    v = v.zwzz;
                    v.zx = findLSB(v).xy;
                } while (n-- > 0);
            }
            return v.y;
        }
        void main() {
            result = given * last(given);
        })",
        R"(buffer Data { ivec4 data[4]; };
        void main() {
            ivec4 v = data[1];
            for (int i = 0; i < 3; i++) v.zx = v.xz;
            data[0] = v;
        })",
        // The inner loop always ends in its first round.
        R"(void main() {
            ivec4 v = given;
            int n = 0;
            while (true) {
                if (++n > (given.w & 3)) break;
                do {
                    result.x += v.y;
                    if (2.0 != 1.0) break;
                } while (n-- > 0);
                v.zx = v.xy;
            }
            v = v.yyyy;
            result.yzw = v.xyz;
        })",
        // One loop holds two others.
        R"(void main() {
            int a = given.y, d;
            ivec4 v = given;
            for (int n = 0; n < 2; ++n) {
                int inner = 1;
                do {
                    int t = v.y;
                    d = v.x - (a ^ a);
                } while (inner-- > 0);
                int other = given.z & 3;
                do {
                    v.y = a;
                    a = v.x;
                } while (other-- > 0);
            }
            result.y ^= d;
        })",
        // Three loops in turn use the same vector.
        R"(void main() {
            int a = result.x, b = a;
            ivec4 v = given;
            for (int i = 0; i < 3; i++)
                v.zw = v.wz;
            for (int i = given.x & 1; i < 1; i++) {
                v.z = v.y;
                a = v.w;
            }
            for (int i = given.x & 1; i < 3; i++)
                a = v.z;
            result.x = v.x + a;
            result.y = b;
        })",
        // The loop changes one component, and an index then chooses one.
        R"(void main() {
            int a = given.x * 3, b = given.y * 5;
            ivec2 c = ivec2(a, 1);
            for (int i = 0; i <= (given.z & 3); ++i) {
                b ^= i;
                c.x = b;
                result.w ^= b;
            }
            result.x = b * 3;
            result.y = a * 7 + c.y;
            c[given.w & 1] = 5;
            c.x = 3;
            result.z = c.y + c.x;
        })",
        // The loop always has two rounds.
        R"(void main() {
            int a = given.x * 3, b = given.y * 5;
            int c = given.w & 1;
            for (int i = 0; i < 2; ++i) {
                result.x ^= c * b;
                result.y += i * b;
                b += c;
            }
            result.z = a * c;
        })",
        // The rounds clear what they have read.
        R"(int first(int a, inout ivec4 v) {
            int c = a, n = given.z;
            do {
                a = v.y;
                v.y = 0;
            } while (n-- > 0);
            return c;
        }
        void main() {
            ivec4 v = given;
            result.x ^= first(v.x, v.yxwz);
        })",
        R"(void main() {
            ivec4 v = given;
            int k = 0, sum = 0, a = v.x;
            while (true) {
                if (++k > (given.w & 3)) break;
                sum = sum * 3 ^ v.x;
                int n = given.z & 3;
                ivec4 w = v.yxwz;
                while (true) {
                    a = w.y;
                    w.y = 0;
                    if (n-- <= 0) break;
                }
            }
            result.x = sum ^ v.x;
        })",
        // Each round has a variable of its own.
        R"(void main() {
            ivec4 v = given;
            int c = v.z;
            for (int n = 0; n < 2; ++n) {
                int last = v.y;
                if (c <= 3) v.yx = v.xx;
            }
            result.z += c;
        })",
        R"(void main() {
            ivec4 v = given;
            int c = given.z;
            for (int n = 0; n < 2; ++n) {
                int last = v.w;
                v.w = c;
            }
            result.x ^= v.x;
        })",
        // The loop changes one of three variables that have begun with the same value.
        R"(void main() {
            int b = given.y, c = b, e = b;
            if (given.z > 1) {
                for (int i = 0; i < (given.x & 3); ++i) e--;
                c = e;
            }
            result.y = b;
        })",
    };
    // These programs use given and result without declaring them, so a new one for this call can
    // do the same, with both as ivec4. Masks keep many of the loop counts and indexes small for
    // whatever value an input has: given.y & 3 lies between 0 and 3, and even -1 & 3 is 3. A count
    // of 0 matters too. With for (int i = 0; i < (given.y & 3); ++i), the body may never run, and
    // the variables then keep the values they had in front of the loop.
    expectAllFound(Stage::Compute, programs);
}

// The program is built from pieces because its size is the point. Forty conditions in a row, each
// with two ways on, give 2 to the 40th or about a trillion combinations of ways through one round.
// Work that followed each combination separately would never end, so this test also shows whether
// the search for variables copes with a long chain of branches. If the number of conditions is
// lowered much, that part of the test is lost.
TEST(Debugger, FindsVariablesOfALoopWithManyBranches) {
    // The variable unread is assigned and compared in the loop, but no output gets its value,
    // since the last statement stores data.y. The whole computation could therefore be dropped
    // without changing the result, and yet unread has a value that a debugger can be asked for.
    // Storing unread in data would take this property away. The program reads and writes only its
    // own buffer and needs neither given nor result.
    std::string text = "buffer Data { ivec4 data; }; void main() { int unread = 0;\n";
    // The loop runs 0 to 3 rounds, as data.x & 3 allows no other count, and the body never writes
    // data.x, so the limit stays the same. With data.x = 4 there is no round at all, and unread
    // stays 0. The line break at the end matters: it gives the loop head a line of its own,
    // separate from the first condition.
    text += "for (int i = 0; i < (data.x & 3); ++i) {\n";
    // Each condition depends on what the ones before it have added. With data.x = 5 and data.y =
    // 1, the first five are true and bring unread to 5. The sixth compares 5 > 5, and it and the
    // other 34 are false. With data.x = 3 and data.y = 0, all forty are true in each of the three
    // rounds, though unread stays 0. The counter i here is the test's own and has nothing to do
    // with the i in the shader text. Each condition gets its own line, so the debugger can tell
    // them apart.
    for (int i = 0; i < 40; ++i) text += "if (data.x > unread) unread += data.y;\n";
    // The added text closes the loop first and main at the very end, so data.z = data.y runs once,
    // behind the loop. This makes 44 lines: the declarations, the loop head, forty conditions, the
    // closing brace and the final store. The braces around the expression make a list with this
    // one program, because the call takes a list here as in the other tests.
    expectAllFound(Stage::Compute, {text + "}\ndata.z = data.y; }"});
}

// Behind a condition, a variable may hold one of several values, or none. In the first program x
// is assigned only if given.x != 77, and it is read only under the same condition. As given.x does
// not change in between, the read always meets a value, while for 77 there is nothing to show for
// x. In others the two ways agree, as in v.y : v.y, or the outcome is fixed: 1 & 2 is 0, so (1 &
// 2) != 1 holds for all inputs.
TEST(Debugger, FindsWhatConditionsChoose) {
    // Two variables can share a value until a branch parts them. With given.x = 2 and given.y = 3,
    // a and c are 6 and b is 15. If given.z is 123456, a = b * b makes a 225, but c and last must
    // still be 6. The program after it changes c instead, so that last is 225 and result.y stays 6
    // * 7 = 42. Choices can also have side effects. In given.z > 3 ? a : (total += total), only
    // the chosen operand is evaluated: a total of 4 becomes 8 for given.z = 2 and stays 4 for
    // given.z = 5.
    const std::vector<std::string> programs = {
        // x has a value in one case only.
        R"(void main() {
            int x;
            if (given.x != 77) x = given.y * given.z;
            result.y = given.w * 3;
            result.z = given.w ^ 5;
            if (given.x != 77) result.x = x;
        })",
        // One way replaces x, and the other one reads it.
        R"(void main() {
            int x = given.x * 3;
            if (x > 5) x ^= given.z;
            if (given.y < 2) {
                x = given.z;
            } else {
                result.y = given.w ^ 5;
                result.x = x;
            }
            result.z = given.w;
        })",
        R"(void main() {
            int x = given.x * 3;
            if (x > 5) x ^= given.z;
            if (x < given.y) {
                x = given.z;
                return;
            }
            result.y = given.w ^ 5;
            result.x = x;
        })",
        // Both choices are the same.
        R"(void main() {
            ivec4 v = given.wzyx * 3;
            int n = 0;
            n = (given.w & 1) == 0 ? v.y : v.y;
            int m = given.w * 5;
            result = v + m;
            n = n;
            n = m;
            result.y = n;
        })",
        R"(void passed(int a, inout ivec4 v) { result.y = a; }
        void main() {
            ivec4 v = given;
            float x = 7;
            v = x > 2 ? v : v;
            passed(result.z, v);
            result = v;
        })",
        // One choice is the vector itself, in another order.
        R"(ivec4 other;
        void main() {
            other = given.wzyx;
            ivec4 v = given;
            v.x += result.x;
            v = (result.y & 1) == 1 ? v.xxyy : other;
            result ^= v;
        })",
        // An expression assigns to the total, for some inputs.
        R"(int total;
        void main() {
            int a = given.x, b = given.y;
            total = b;
            result.z = (given.z > 3 ? a : (total += total)) & (given.w > a ? a / 3 : 1);
            result.x = b;
        })",
        // d gets several values, and some of them under conditions.
        R"(int total;
        void main() {
            int a = given.x, c, d, e;
            ivec4 v = given;
            total = 0;
            d = a;
            e = 0;
            if (5 == total) v.xz = v.yx;
            if (v.w < a || e < v.z) d = min(d | a, v.w * 7);
            d = v.y;
            for (int n = given.x & 1; n < 2; ++n) d = (v.z & a) - (a ^ v.z);
            c = d;
            result.z += c + total;
        })",
        // Only some branches assign to c and d.
        R"(void main() {
            int a = given.x, b, c = given.z, d;
            for (int n = 3; n >= 0; --n) {
                a = a * 3 + result.x;
                if ((a & 1) == 0)
                    b = a;
                else
                    b = n;
                if (a < b) {
                    d = a;
                    c = d;
                }
                result.x = b;
                result.y += c;
            }
        })",
        // The condition is almost never true.
        R"(void main() {
            int a = given.x * 3, b = given.y * 5;
            int c = a;
            if (given.z == 123456) a = b * b;
            result.x = b;
            result.y = a * 7;
            int last = c;
        })",
        R"(void main() {
            int a = given.x * 3, b = given.y * 5;
            int c = a;
            if (given.z == 123456) c = b * b;
            result.x = b;
            result.y = a * 7;
            int last = c;
        })",
        // The condition is always true.
        R"(void main() {
            int a = given.x, b = given.y, d;
            ivec4 v = given;
            d = a;
            if ((1 & 2) != 1) {
                int last = a;
                d = last;
                d = b;
            }
            result.x ^= v.x + a;
            result.y ^= d;
        })",
        // Nobody reads what the condition decides about.
        R"(void main() {
            int a = given.x, b = given.y, c = a;
            if (b > a)
                c = b * a;
            else
                c = a;
            result.x = b;
            result.y = a;
        })",
        R"(void main() {
            ivec4 v = given;
            int sum = v.z;
            if (v.x > 2) sum = v.x * 3;
            v.zx = ivec2(2, 1);
            result = v;
        })",
    };
    // Some of these programs leave main early or skip an assignment, and then a variable's later
    // values never come to exist. In the program with a return in its condition, x = given.z is
    // the last thing that happens on that way, and no output gets this x. On the other way, x
    // keeps its earlier value and goes to result.x. Both have to be told apart by the way taken,
    // not by the line alone.
    expectAllFound(Stage::Compute, programs);
    // These need the fragment stage, as discard exists only there, and they declare their inputs
    // and outputs themselves, given included. In the first, place.x = 2.0 makes x 6.0, and main
    // returns before n is declared. With 1.0, x is 3.0 and n gets its value. In the second,
    // anything times 0 equals 0, so the outer condition holds. With place = (1, 0, 0, 0.5), v is
    // (4, 0, 0, 2) and 1 < 2 lets the inner conditions run. If given.z is not 0, v then becomes
    // turned, which is (2, 0, 0, 4).
    const std::vector<std::string> fragments = {
        // The condition may end the whole shader.
        R"(in vec4 place;
        flat in ivec4 given;
        layout(location = 0) out ivec4 kind;
        void main() {
            float x = place.x * 3.0;
            if (x > 5.0) return;
            int n = given.x;
            if (given.w > 1) n = given.y;
            kind.y ^= n;
        })",
        // There are conditions within conditions, of which the first is always true.
        R"(in vec4 place;
        flat in ivec4 given;
        layout(location = 0) out vec4 color;
        void main() {
            vec4 v = place * 4.0, turned = v.wzyx;
            mediump int n = given.y & 7;
            if ((given.x > 0 ? given.w : n) * 0 == 0) {
                if (place.x < v.w) {
                    if (given.z != 0) {
                        if (n > 0) {
                        }
                        v = turned;
                    }
                    if (given.w > 3) discard;
                }
            }
        })",
    };
    // One set of inputs shows only one way through each condition. To reach v = turned, place.x
    // must be below v.w and given.z must not be 0. To reach the discard, place.x must be below v.w
    // and given.w above 3. The third argument may be left out, as the other calls with a plain
    // list do. A program with nested conditions that depend on several inputs, like the second one
    // here, is the kind to pass with it.
    expectAllFound(Stage::Fragment, fragments, kManyRuns);
}

// A switch can reach the same statement by several ways, since a case without a break goes on into
// the next one. If total is 0, the program that switches on total & 3 runs case 0 and then case 1.
// Starting from v = (1, 2, 3, 4), the first makes it (4, 3, 5, 8) and the second (8, 9, 10, 12).
// What v holds in case 1 thus depends on whether case 0 ran before it.
TEST(Debugger, FindsWhatCasesChange) {
    // Inside a loop, break leaves only the switch, while continue leaves it for the loop's next
    // round. In work with given = (5, 2, 3, 1), b starts as 5, so the default case calls turn,
    // which sets b to 1 and v to (7, 1, 2, 4). The second round enters case 1, where the odd
    // given.w leads to the break. An even given.w would lead to the continue instead. Keep the
    // lines with break; case 1: as they are: such a line ends one case and begins another, so its
    // number alone does not tell which values hold.
    const std::vector<std::string> programs = {
        // One case goes on into the next.
        R"(void main() {
            ivec4 v = given, w = given.wzyx ^ 5, a = v, b = w;
            int n = v.x & 3;
            switch (w.y & 3) {
                case 2:
                    b = v;
                    break;
                case 0:
                    b += w.wzyx;
                default:
                    while (n-- > 0) {}
                    if ((v.z & 1) == 0) w *= v.wxyz;
                    v = w;
                    for (int i = 0; i < 2; ++i) {
                        a += given;
                        v *= 3 + i;
                    }
                    b += v;
            }
            result = a + w ^ b;
        })",
        R"(int total;
        void main() {
            int a = given.x;
            ivec4 v = result;
            total = 0;
            switch (total & 3) {
            case 0:
                v = v.zxyw + v;
            case 1:
                v = v.zzzx + v.yxzw;
            }
            given.x = a + total;
            result = v;
        })",
        R"(ivec4 other;
        int first(int a) { return a * given.y; }
        void change(ivec4 v) { other = mix(v.yxwz, other.zwxy, lessThan(v, other)); }
        void main() {
            other = given.wzyx;
            ivec4 v = given;
            if (v.x > 2) {
                switch (3) {
                case 3:
                    v.x = first(v.y);
                default:
                    change(v);
                }
            }
            other = other;
            result.z ^= v.y + v.w;
        })",
        // The loop's counter belongs to a case.
        R"(void main() {
            int b = given.x;
            switch (given.x & 3) {
            case 0:
                int n = given.y & 3;
                while (n-- > 0 && b != given.w)
                    if (b > 1) result.x = b;
            default:
                result.y = b;
            case 1:
                b = 7;
            }
        })",
        // The case that changes v never runs.
        R"(void main() {
            ivec4 v = given;
            for (int n = 0; n < (v.y & 3); n++) {
                switch (1) {
                case 0:
                    v.zx = v.xy;
                    v = v;
                case 1:
                    result.x += v[n & 3];
                }
            }
            result.y = v.x;
        })",
        // Nobody reads what the case changes.
        R"(void main() {
            ivec4 v = given, w = result;
            int n = given.x;
            for (int i = 0; i < 4; ++i) {
                switch (n & 3) {
                    case 0:
                        if (given.y > i) n += w.x;
                    case 1:
                        v.y = w.z;
                }
                n = n * 3 + i;
            }
            result = w ^ n;
        })",
        // A jump and the next case share a line.
        R"(void main() {
            int n = given.x, total = given.y;
            for (int i = given.w & 15; i >= 0; i--) {
                if (i > 1) {
                    switch (i & 3) {
                    case 1: n = n * 5 ^ given.w;
                        break; default: result.y ^= total;
                    }
                } else {
                    n ^= 5;
                }
            }
            result.x = n ^ total;
        })",
        R"(void main() {
            int total = given.w * 5, kept = given.x * 7;
            for (int i = given.z & 7; i >= 0; i--) {
                switch ((given.z ^ i) & 1) {
                default:
                    if (given.y < 3) total *= 3;
                    break; case 1: total ^= given.y;
                }
            }
            result.x = kept ^ total;
        })",
        R"(int total;
        void main() {
            total = given.x;
            result.y = total;
            switch (given.y & 3) {
            default:
                if (given.w < 1) total *= given.z;
                break; case 1: result.x = given.y;
            }
            result.z = total;
        })",
        // A case begins the next round of the loop around it.
        R"(void turn(int a, inout ivec4 v, out int b) {
            b = a;
            v = v.yzwx ^ given;
        }
        void work(inout ivec4 v, out int b) {
            int n = 0;
            b = given.x;
            if (given.z > 0) {
                while (++n < 3) {
                    switch (b) {
                        case 1:
                            if ((given.w & 1) == 0) continue;
                            break;
                        default:
                            turn(v.w, v, b);
                    }
                }
            } else {
                b = 1;
            }
        }
        void main() {
            int b;
            ivec4 v = given;
            work(v, b);
            result = v;
        })",
        R"(uniform Chances { ivec4 chances[4]; };
        int rounds, table[4];
        void turn(inout ivec4 v) {}
        void turned(inout ivec4 v) {
            v = v.yzwx ^ chances[rounds & 3];
        }
        int work(int a, inout ivec4 v) {
            ++rounds;
            if ((chances[rounds & 3].y & 1) == 0) {
                int n = 0;
                while (true) {
                    if (++n > 2) break;
                    ++rounds;
                    switch (a & 3) {
                        case 0:
                            turn(v);
                        case 1:
                            if ((chances[rounds & 3].y & 1) == 0) continue;
                            break;
                        default:
                            if ((chances[rounds & 3].y & 1) == 0) return 0;
                            turned(v);
                    }
                }
            } else {
                table[v.x & 3] = 1;
            }
            return v.y;
        }
        void main() {
            int a = given.x;
            rounds = 0;
            ivec4 v = given;
            if (given.y > 0) {
                a = work(a, v);
                turn(v);
            }
            result = v;
        })",
    };
    // One program assigns to given.x, which works only where given is a variable that can be
    // written, so it could not move to the fragment program below, where given is a flat input.
    // That program instead has a function that reads and replaces the output color. With place =
    // (1, 2, 3, 4) and given.y = 1, color is first (0.5, 1, 1.5, 2), and rest keeps (1.5, 2). The
    // first call leaves color as vec4(1) and returns 3. The second leaves vec4(3) and returns 9,
    // so color ends as (9, 3, 3, 3).
    expectAllFound(Stage::Compute, programs);
    // The cases change an output.
    expectAllFound(Stage::Fragment, {R"(in vec4 place;
        flat in ivec4 given;
        out vec4 color;
        out vec2 rest;
        float next(float sum) {
            switch (given.y & 3) {
            case 0: sum += color.y * place.w;
            case 1: color *= place; break;
            default: color.y = place.z * 7.0;
            }
            color = vec4(sum);
            return sum * place.z;
        }
        void main() {
            color = place * 0.5;
            rest = color.zw;
            float sum = next(place.x);
            color = place * 3.0;
            color.x = next(sum);
        })"},
                   kManyRuns);
}

// A line number does not say how far the line has got. In int a = given.x + 5; int b = a; a &= 6;
// with given.x = 2, a is first 7, b takes that 7, and a then becomes 6, all on one line. The line
// breaks inside the strings are therefore part of what is tested. Formatting a program so that
// each statement has its own line would leave it valid but take away its purpose.
TEST(Debugger, FindsVariablesBetweenTheStatementsOfALine) {
    // The exchange of elements shows how much can happen on one line. With v[0] = 20 and v[1] = 9,
    // the first statement makes v[0] 20 ^ 2 = 22, t keeps 22, v[0] becomes 9 and v[1] becomes 22.
    // The variable t exists only from its declaration to the end of the round. The loop stops at i
    // = 2, so v[i + 1] reaches at most index 3, the last one. In another program, b & 7 | 1 is
    // always odd, from 1 to 7, which keeps the remainder from dividing by 0.
    const std::vector<std::string> programs = {
        // The line gives a two values, and b the first of them.
        R"(void main() {
            int a = given.x + 5; int b = a; a &= 6;
            if (b < given.y) {
                a |= b;
                result.y = a;
            }
            result.x = given.w;
        })",
        // It declares a vector and changes one of its components.
        R"(void main() {
            ivec4 v = given; v[given.x & 3] = result.w;
            v.yzw = result.wyx;
            result.x = v[given.z & 3];
        })",
        // It exchanges two elements.
        R"(void main() {
            int v[4] = int[](given.x, given.y, given.z, given.w);
            for (int i = 0; i < 3; i++) { v[i] ^= v[i] >> 3; int t = v[i]; v[i] = v[i + 1]; v[i + 1] = t; }
            result = ivec4(v[0], v[1], v[2], v[3]);
        })",
        R"(void main() {
            ivec4 v = given;
            if ((v.y & 1) == 0) v.xz *= v.wx;
            ivec4 w = v;
            int a = w[v.y & 3]; w[v.y & 3] = v.x; v.x = a; if (v.z != 0) result.x ^= w.x * 3;
            result.z = w.y * 3 ^ w.z * 5 ^ w.w * 7;
        })",
        // It changes the same element twice.
        R"(int items[4], row[2];
        void main() {
            items = int[](given.x, given.y, given.z, given.w);
            row[1] = given.y;
            int b = given.z, n = given.x & 7;
            while (n-- > 0) {
                row[1] = items[b & 3]; b = b * 3 + n; row[1]++;
                items[n & 3] ^= row[1];
            }
            result = ivec4(row[1], b, items[1], items[2]);
        })",
        // It has both branches of a condition.
        R"(void main() {
            int a = given.x * 3, b = given.y * 5;
            for (int i = given.w & 3; i >= 0; --i) {
                b = a; a = 0; if ((given.z & i) == 0) result.z = i * 5; else result.w = i;
                a = b * i;
            }
            result.x = a;
            result.y = b;
        })",
        // It begins a loop.
        R"(uniform Chances { int chance; };
        void main() {
            ivec4 v = given;
            int total = v.z, k = v.y;
            if (v.x > 3) total ^= chance;
            for (int i = 0; i < 3; i++) { total += i;
                v.w ^= k;
                k = v.z;
                if ((total & 1) == 0) k = v.x / v.y;
                result[k & 3] = chance + sign(v.y);
            }
        })",
        R"(uniform Chances { int chance; };
        int total;
        void main() {
            int b = given.y;
            ivec4 v = given;
            total = 0;
            for (int i = 0; i < 3; i++) { total += i;
                if (((total ^ v.z) & 1) == 0) {
                    v.zx = ivec2(chance / 3, v.y);
                    if (total++ > total % (b & 7 | 1)) { result.w = v.x; return; }
                }
            }
            result.x = total;
        })",
        // It calls a function behind an assignment.
        R"(int items[2], total;
        void add() {
            total += given.w ^ total * 3;
        }
        void change() {
            for (int i = given.x & 3; i >= 0; i--) {
                items[total & 1] = total; add();
            }
        }
        void main() {
            items = int[](given.x, given.y);
            total = given.z;
            change();
            result = ivec4(items[0], items[1], total, 0);
        })",
        R"(int total;
        int added(int a) {
            int b = a ^ total;
            if (b > 3) b = given.w;
            return b * total;
        }
        void main() {
            total = given.x * 3; result.x = added(given.y);
            total = given.z * 5; result.y = added(given.w);
            result.z = total;
        })",
        R"(buffer Data { ivec4 data[4]; };
        int a, b;
        ivec4 spilled[200];
        void f(int n) {
            b += n;
            if (data[1].y > 0) return;
            a = data[1].z;
        }
        void main() {
            a = data[0].x;
            b = data[0].y;
            spilled[data[2].x & 127] = data[3];
            { int c = a; a = a; a = c; } f(data[0].z);
            data[2] = ivec4(a, b, 0, 0) + spilled[data[2].y & 127];
        })",
        // It calls a function in front of one.
        R"(struct Box { ivec4 v; int n; };
        Box box;
        int next(int a) {
            return a ^ box.n;
        }
        void main() {
            box = Box(given, given.x ^ given.y);
            box.v.x = next(given.z); box = box;
            box.n = next(given.w);
            result = box.v.yzwx + box.n;
        })",
        // Here, one condition has several lines.
        R"(int total;
        int next() {
            total += given.z;
            return given.w;
        }
        void main() {
            total = given.x;
            int n = given.y & 3;
            do {
                total ^= given.y;
            } while (n-- > 0 &&
                next() >
                given.x);
            result.x = total;
        })",
        // A function begins where another one ends.
        R"(int total; int first(int c) { total += c;
        return c * 3; } int next(int v) { int w = v ^ total; total--;
        return first(w) + total; } void main() { total = given.x;
        result.x = next(given.y); })",
    };
    // Calls on shared lines are entered with the line half done. In box.v.x = next(given.z); box =
    // box; the component still has its old value while next runs. In items[total & 1] = total;
    // add(); the element is already new when add begins. The condition over several lines stops
    // early: for given = (2, 1, 5, 9), total goes 2, 3, 8, 9, and next runs once, because n-- > 0
    // is false the second time. In the last program, one line belongs to both first and next, so
    // the line does not settle whether c or v and w exist.
    expectAllFound(Stage::Compute, programs);
    // Here a call and the end of the called function share a line, so entering last does not
    // change the line number. An out parameter is copied back when the function returns. With
    // given = (1, 2, 3, 4), a is 6 inside last while kind.w is still 4. After the return, kind is
    // (1, 2, 3, 6) and z is 4, and adding given + z gives (6, 8, 10, 14). In the second program,
    // v.x is 1 ^ 7 = 6, last returns 4 + 6 = 10, v.y becomes 6, and kind is (16, 16, 13, 14).
    const std::vector<std::string> fragments = {
        // main begins where a function ends.
        R"(flat in ivec4 given; layout(location = 0) out vec4 color;
        layout(location = 1) out ivec4 kind;
        int last(out int a) {
            a = given.x + 5; return given.w; } void main() { kind = given; int z = last(kind.w);
            color = vec4(0);
            kind += given + z;
        })",
        R"(flat in ivec4 given; layout(location = 0) out vec4 color;
        layout(location = 1) out ivec4 kind;
        ivec4 v;
        int last(out int a) {
            a = given.x + 5; return given.w + v.x; } void main() {
            v = given;
            v.x ^= 7;
            int z = last(v.y);
            kind = v + z;
        })",
    };
    // Neither program has a condition or a loop, so all inputs take the same way through it and
    // differ only in their values. This is the difference from the fragment programs above, whose
    // ways depend on the inputs and which are passed with kManyRuns. A program with branches added
    // to this list would get no such argument.
    expectAllFound(Stage::Fragment, fragments);
}

}  // namespace
