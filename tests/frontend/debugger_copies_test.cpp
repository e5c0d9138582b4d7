// Where a debugger finds variables that are copied, swapped, changed in part or never read.
#include "frontend/debugger_views.h"

namespace {

using frontend::Stage;

// A swap needs no new value: two values can stay where they are while the names trade places. What
// the debugger is told must therefore follow the names from line to line. Each text is a whole
// program with its own main, so one can be added or removed without touching the others.
TEST(Debugger, FindsSwappedVariables) {
    // The braces of SWAP keep old local, so the macro can be repeated in one scope or be the body
    // of a loop. With given.x = 2 and given.y = 5, the first program has a = 6 and b = 10, then 10
    // and 6, then 6 and 10 again. A loop without braces takes only the first SWAP after it; the
    // next ones run once. Where one swap stands in front of three rounds, the four cancel out and
    // result.y is given.x. In the loop over j, three swaps follow one more, so items[0] and all[1]
    // are back as well.
    const std::vector<std::string> programs = {
        // Two swaps in a row change nothing.
        R"(#define SWAP { int old = a; a = b; b = old; }
        void main() {
            int a = given.x * 3, b = given.y;
            b += b; SWAP SWAP
            result.x = a;
            result.y = b;
        })",
        R"(#define SWAP { int old = a; a = b; b = old; }
        void main() {
            int a = given.x * 3, b = given.y * 5;
            for (int i = given.w & 3; i >= 0; --i) {
                SWAP SWAP
                result.w ^= a * b + i;
                if ((given.z & i) == 0) { a += i; result.z += i; }
            }
            result.x = a;
            SWAP
            result.y = b;
        })",
        R"(int rounds, n, item, items[2];
        ivec4 v, w;
        int change(int k) {
            rounds++;
            if ((given.x >> rounds & 1) == 0) return item;
            if ((given.y >> rounds & 1) == 0) {
                n++;
                { ivec4 old = v; v = w; w = old; } { ivec4 old = v; v = w; w = old; }
            }
            w = w;
            return items[k & 1];
        }
        void main() {
            int k = given.z, other;
            n = 0;
            rounds = 1;
            v = given.wzyx;
            w = given * 3;
            item = given.x;
            items = int[](given.y, given.z);
            for (int i = given.w & 3; i > 0; i--) other = change(k);
            { ivec4 old = v; v = w; w = old; }
            item = change(k);
            result = w ^ item * 5 ^ n;
        })",
        R"(#define SWAP { ivec4 old = v; v = w; w = old; }
        ivec4 v, w;
        void turn(int i) {
            while (i-- > 0) SWAP
            SWAP SWAP
        }
        void main() {
            v = given;
            w = result;
            for (int i = given.x & 3; i >= 0; i--) {
                turn(w.z & 3);
                v.y = i;
            }
            result = v ^ w * 3;
        })",
        // There is a swap in front of the loop and one in each round.
        R"(#define SWAP { int old = a; a = b; b = old; }
        int a, b;
        void main() {
            a = given.x;
            b = given.y;
            int n = given.z;
            SWAP
            for (int i = 0; i < 3; ++i) {
                n *= 3;
                SWAP
                if ((n & 1) == 0) result.x += n;
            }
            result.y = a;
            result.z = n;
        })",
        // Each round swaps what it has just computed.
        R"(void main() {
            int k = given.x, a = given.z, b = given.w, total = given.y;
            for (int i = 0; i < 3; ++i) {
                k++;
                a = i + k;
                total += given.z * 5;
                int old = a;
                a = b;
                b = old;
                total ^= k;
            }
            b = 5;
            result = ivec4(k, total, a, 0);
        })",
        R"(void main() {
            int a = given.x * 3, b, all = given.z * 7;
            result.y = all;
            if ((given.w & 1) == 0) {
                int i = 0;
                do {
                    b = (given.z >> i & 1) == 0 ? (given.x >> i & 1) == 0 ? a * 3 : a : a * 5;
                    int old = b;
                    b = all;
                    all = old;
                } while (i++ < (given.y & 3));
                result.z ^= 3;
            }
            result.x = a;
            result.y ^= given.z * 7;
        })",
        // The swaps exchange elements of two arrays.
        R"(struct Item { int key; ivec2 at; };
        #define SWAP { Item old = items[0]; items[0] = all[1]; all[1] = old; }
        int rounds = 0, k = 0;
        Item items[2], all[2], chosen[2];
        void choose(Item items[2]) {
            rounds += 3;
            for (int i = 0; i < 3; ++i)
                chosen[0] = (given.x >> rounds & 1) == 0 ? all[k & 1] : items[given.z & 1];
        }
        void main() {
            items = Item[](Item(given.x, given.yz), Item(given.w, given.zx));
            all = Item[](Item(given.z, given.wx), Item(given.y, given.xw));
            chosen = all;
            for (int i = given.y & 3; i > 0; --i) {
                SWAP
                for (int j = 0; j < 3; ++j) SWAP
                if ((given.y >> rounds & 1) == 0) choose(all);
            }
            chosen[given.x & 1].key += given.w;
            result = ivec4(chosen[1].at, 0, k);
        })",
        // A function does it.
        R"(int swap(inout int a, inout int b) {
            int c = a;
            a = b;
            b = c;
            return a * 3;
        }
        void main() {
            int a = given.x, b = given.y * 5;
            int c = swap(a, b);
            c += a * b;
            result = ivec4(a, b, c, 1);
        })",
        R"(int total = 0;
        int swapped(inout int x, int y) {
            int z = x;
            x = y;
            y = z;
            return y;
        }
        void main() {
            int b = given.y, c = b, f = b;
            c--;
            c = swapped(f, c);
            result.z = b;
        })",
        // A function swaps its argument with a global variable.
        R"(#define SWAP { int old = a; a = b; b = old; }
        int a, n;
        int turn(int b) {
            SWAP n += (given.y & 3) != 0 ? n : 5;
            SWAP
            if (given.z == n) return 3;
            n += a;
            return n;
        }
        void main() {
            a = given.x;
            n = given.w;
            result.x = turn(given.y);
            result.y = turn(given.z);
            result.z = a;
        })",
    };
    // The function cases depend on how arguments are passed. An inout parameter is written back on
    // return: in swap, given.x = 2 and given.y = 3 make a = 2 and b = 15, which return as 15 and
    // 2, and c becomes 45 + 30 = 75. A plain parameter is a copy, so turn trades the global a with
    // its own b and leaves given alone. Its second SWAP comes before both returns, which is why a
    // is still given.x at the end.
    expectAllFound(Stage::Compute, programs);
}

// A copy makes no new value either, so two variables may share one place until one of them
// changes. From then on the debugger must see the old value under one name and the new value under
// the other. An assignment such as v = v changes nothing at all, yet it is a line at which the
// variable has to be found.
TEST(Debugger, FindsCopiedVariables) {
    // In the program that assigns a twice in a row, a must keep the old c when c itself changes.
    // With given = (1, 2, 3, 4), a becomes 2, then 3, c becomes 3 * 3 * 4 = 36, and v.x + a is 2 +
    // 3 = 5. In the one with a |= 1, given.x = 2 makes a 6, then 7, and the second time it stays 7
    // while b moves on. The do loop around v = v runs twice, because n-- compares 1 and then 0
    // with zero.
    const std::vector<std::string> programs = {
        // A variable is copied to itself.
        R"(void main() {
            ivec4 v = given;
            for (int i = v.x & 3; i >= 0; i--) {
                if ((v.y & 1) == 0) v[i] = v.z * 5;
                v = v;
                v.y += i;
            }
            result = v;
        })",
        R"(void main() {
            int a = given.x;
            for (int i = 0; i < 3; i++) {
                if (given.w > i) {
                    if (given.z > i) a = given.y;
                    a = a;
                }
                result.y += a;
            }
        })",
        R"(void main() {
            int a = given.x, b = 0;
            ivec4 v = given;
            for (int i = v.w & 7; i >= 0; i--) {
                if ((i & 1) == 0) {
                    v.y += i;
                    a = a;
                    b = abs(v.y);
                } else {
                    v.z += a;
                }
                b = v.y ^ a;
                a = v.x ^ b;
            }
            result = ivec4(a, v.yzw);
        })",
        R"(void main() {
            ivec4 v = given;
            for (int i = 0; i < 1; ++i) v = 0 + max(v.yxwz, v.wzyx);
            int n = 1;
            do {
                v = v;
            } while (n-- > 0);
            ivec4 w = v.yxwz;
            result ^= v;
        })",
        // Another value replaces the first one at once.
        R"(void main() {
            int a = given.x, c = given.z;
            a = c;
            for (int n = given.x & 1; n < 3; ++n) result.y += 3;
            result.x = a;
        })",
        R"(void main() {
            int a = given.x, b = given.y, c = given.z;
            ivec4 v = given;
            a = b;
            a = c;
            c = a * a * v.w;
            v.x = b;
            result.x ^= v.x + a;
        })",
        // The second time, a |= 1 changes nothing.
        R"(void main() {
            int a = given.x * 3, b = given.y * 5;
            a |= 1;
            b = b * 5 + given.w;
            a |= 1;
            b = b * b + 7;
            b ^= b >> 3;
            result.x = b * b;
            result.y = a * 3;
        })",
        // One component gets to another through a variable.
        R"(void main() {
            int a = result.x, b = result.y, c, d;
            ivec4 v = given;
            d = a;
            if (-1 > a) {
            } else {
                b = d;
            }
            for (int n = 0; n < (given.y & 3); ++n) {
                c = v.y;
                a = v.x;
                v.x = b;
                int last = v.x;
                v.y = last;
            }
            result.x = a;
        })",
    };
    // In the last of these programs, b reaches v.y by way of v.x and last. With result.x = 5 and
    // given.y = 2, b becomes 5 and the loop runs twice. The first round reads the given x into a
    // and sets v.x and v.y to 5, and the second reads 5 into both c and a. From the second round
    // on, a, b, c, last and two components therefore hold one value under different names.
    expectAllFound(Stage::Compute, programs);
}

// The components of a vector can come from different values and change at different lines, so each
// needs a place of its own. The right side of an assignment is read in full before anything is
// written, so v.xyz = v.zxy turns the components round without losing one.
TEST(Debugger, FindsComponentsOfVectors) {
    // In the program with an index, v starts as (-2, -1, 1, -7) and abs(v.y >> 1) is 1. If given.x
    // & 3 is 1, y becomes 1, and v.zx then makes v (1, 1, 2, -7). With index 0 or 2, that last
    // line overwrites what the index wrote. In the final program, w must take y before y changes:
    // given = (0, 2, 3, 4) runs one round, which leaves x = 4, w = 2 and y = 0 + 3 = 3, because d
    // equals a and d ^ a is zero.
    const std::vector<std::string> programs = {
        // All components change at once.
        R"(void main() {
            ivec4 sum = given * 3;
            ivec4 v = sum;
            v ^= result;
            result = v;
        })",
        // Two components are copied, and the whole vector is read.
        R"(void main() {
            int a = given.x, b = given.y;
            if (any(greaterThan(given, result))) result.x = 3;
            result.yz = ivec2(a, b);
        })",
        // Two lines change x, each with another component.
        R"(void main() {
            ivec4 v = given;
            float x = 1;
            v.xy = 1 - v.xx;
            x = min(x, 0.1);
            v.xz = min(v.zw, 0);
            result ^= v;
            result.w = int(x);
        })",
        // The vector changes as a whole, by an index, and in part.
        R"(void main() {
            ivec4 v = given;
            for (int i = 0; i < (given.y & 3); i++)
                if (given.z > 1) {
                    v = -ivec4(2, 1, -1, 7);
                    v[given.x & 3] = abs(v.y >> 1);
                    v.zx = ivec4(2, 1, -1, 7).xy;
                }
            result = v;
        })",
        // x and z are soon replaced.
        R"(void main() {
            ivec4 v = given;
            int total = given.y * 3, n = 0;
            while (true) {
                if (++n > (given.w & 3)) break;
                v = ivec4(3, v.yx, ~v.w);
                bvec4 isLess = lessThan((total & 1) == 0 ? v.wxwx : ivec4(3), v);
                v.zx = mix(ivec4(total), ivec4(2), isLess).xy;
            }
            result = v;
        })",
        // w gets the old y, right before that changes.
        R"(int total;
        void main() {
            int a = given.x, b = given.y, c = given.z, d;
            ivec4 v = given;
            total = 0;
            d = a;
            for (int n = given.x; n < 1; ++n) {
                v.xz = v.wz;
                if ((total & 1) != 1) {
                    v.w = v.y;
                    v.y = (d ^ a) + (d + c);
                }
            }
            if (c == b && total < v.y) c = total + v.z;
            result.z += c + total;
        })",
    };
    // The stage holds for a whole list, so the compute programs are finished here and the fragment
    // programs follow in a list of their own. Those declare their inputs and outputs themselves,
    // while the compute texts use given and result without declaring them.
    expectAllFound(Stage::Compute, programs);
    // In the first program, pos.x = 1 and pos.z = 4 give a = (2, 4, 4, 2), so two values serve
    // four components, and color.xy ends as (8, 8). Where the components turn in three rounds, (1,
    // 2, 3) becomes (3, 1, 2), (2, 3, 1) and (1, 2, 3) again, and the line behind the if turns
    // them once more. In the two programs that end with one turn, the component that nobody reads
    // differs: y, which has the old x, or x, which has the old z.
    const std::vector<std::string> fragments = {
        // Two components are the same as the others.
        R"(in vec4 pos; out vec4 color;
        void main() {
            vec4 a = sqrt(pos.xzzx) * 2.0;
            color = vec4(a.x, a.z, 1.0, 2.0);
            color.xy *= a.zx;
        })",
        // x is replaced at once.
        R"(in vec4 pos; out vec4 color;
        void main() {
            vec4 v = pos;
            color = floor(v.zwxw * 3.0) * 0.25 + 0.5;
            color.x = floor(sqrt(abs(v.w))) * 0.25 + 0.75;
            vec4 sum = sqrt(color);
            sum = floor(sum * 3.0) + sum.wzyx;
            color += sum;
        })",
        // A condition chooses the component.
        R"(in vec4 pos; out vec4 color;
        void main() {
            float a = pos.x > 0.5 ? pos.y : pos.z;
            color = vec4(sqrt(a));
            if (gl_FrontFacing) color.x = a;
        })",
        // The three rounds bring all components back to where they were.
        R"(in vec4 pos; out vec4 color;
        void main() {
            vec4 v = floor(pos * 4.0), sum = pos;
            float x = pos.y;
            color = v;
            if (x < 0.5) {
                for (int i = 0; i < 3; ++i) {
                    sum[i] += 0.25;
                    v.xyz = v.zxy;
                }
                x = sqrt(sum.x);
            }
            v.xyz = v.zxy;
            color += sum * x;
        })",
        // Nobody reads y in the end.
        R"(in vec4 pos; out vec4 color;
        void main() {
            vec4 v = floor(pos * 4.0);
            color = vec4(v.w);
            if (v.x > 1.0) v = sqrt(v);
            v.xyz = v.zxy;
            color.xz += v.xz;
        })",
        // Nobody reads x in the end.
        R"(in vec4 pos; out vec4 color;
        void main() {
            vec4 v = floor(pos * 4.0);
            color = vec4(v.w);
            if (v.x > 1.0) v = sqrt(v);
            v.xyz = v.zxy;
            color.yz += v.yz;
        })",
        // A function changes the vector, whose components come in the opposite order.
        R"(in vec4 pos; out vec4 color;
        void turn(inout vec4 v) {
            if (v.x > 2.0) v.zx = v.xy * 2.0;
        }
        void main() {
            vec4 a = pos + 1.0;
            turn(a.wzyx);
            color = a * a.x;
            turn(a);
            color += a;
        })",
        // It changes all components but w.
        R"(in vec4 pos; out vec4 color;
        vec4 sum;
        vec4 add(vec4 v) {
            for (int i = 0; i < 3; ++i)
                sum[i] += 0.25;
            return v.wwww * sqrt(v.w);
        }
        void main() {
            sum = pos * 2.0;
            color = add(sum);
            color += sum;
        })",
        // It gets and returns some components several times.
        R"(in vec4 pos; out vec4 color;
        vec4 add(vec4 v) {
            if (v.x < v.y) color += v.zwwz;
            return v.xyzz;
        }
        void main() {
            vec4 a = pos;
            color = a;
            a = add(a.xzzw);
            a = add(a);
        })",
        // It chooses between two orders.
        R"(in vec4 pos; out vec4 color;
        vec4 turned(vec4 v) {
            vec4 a = gl_FrontFacing ? v : v.wzyx;
            return a * a;
        }
        void main() {
            vec4 a = turned(pos * 2.0);
            a = turned(a + 1.0);
            color = a * a;
        })",
        // It gets a copy of the vector that it changes.
        R"(in vec4 pos; out vec4 color;
        vec4 sum;
        vec4 kept(vec4 v) {
            for (int i = 0; i < 3; ++i) sum[i] += 0.25;
            return v;
        }
        void main() {
            vec4 v = pos;
            float x = 0.0;
            sum = pos.wzyx;
            for (int i = 0; i < 3; ++i) {
                sum[i] += 0.25;
                x = v.y;
                v = kept(sum);
            }
            color = vec4(x);
        })",
        // It returns a vector, and changes another argument.
        R"(in vec4 pos; out vec4 color;
        vec4 turn(vec4 v, inout float x) {
            for (int i = 0; i < 3; ++i) {
                v.x += 0.25;
                if ((x < 0.6) != (pos.w < 0.5)) x = 0.75;
            }
            return v * 0.5;
        }
        void main() {
            vec4 v = pos;
            float x = pos.x;
            for (int i = int(pos.y * 4.0) & 3; i >= 0; --i) {
                x = sqrt(abs(v.x));
                v = turn(v, x);
            }
            color = v * x;
        })",
        // It changes the vector, but not the copy of that.
        R"(in vec4 pos; out vec4 color;
        void twice(inout vec4 v) { v *= 2.0; }
        void main() {
            vec4 a = pos + 1.0;
            vec4 b = a;
            twice(a);
            color = a * b;
            color += a;
        })",
        // Functions of the language compute a vector in several steps.
        R"(in vec4 pos; out vec4 color;
        void main() {
            vec4 a = pos * 0.125 + 1.0;
            a = a * sin(a);
            a = normalize(a + 2.0);
            a = pow(abs(a) + 1.0, a.wzyx);
            a = mod(a, 0.75) + smoothstep(0.0, 4.0, a);
            a.xyz = cross(a.xyz, a.zzx);
            a = mix(a, exp(a * 0.25), 0.5) / (a * a + 1.0);
            a = inversesqrt(a * a + 1.0);
            color = a;
        })",
        R"(in vec4 pos; out vec4 color;
        uniform sampler2D image;
        vec4 sum;
        vec4 last(vec4 v) {
            vec4 c = mod(v.zzzw * 0.5 + 3.25, 8.0);
            vec4 row[2] = vec4[](v.wzyx - 0.75, c.yzwx * 1.25);
            color = mod(max(sum, mod(sqrt(abs(v.z)), 8.0)), 8.0);
            sum = texture(image, row[1].xy);
            return row[1];
        }
        void main() {
            vec4 v = pos;
            color = v;
            sum = vec4(0);
            v = last(color);
            color += sum;
        })",
    };
    // Passing a.wzyx as inout reverses the components on the way in and again on the way back.
    // With a = (1, 2, 3, 4), turn gets (4, 3, 2, 1) and makes it (6, 3, 8, 1), so a becomes (1, 8,
    // 3, 6); the second call sees x = 1 and changes nothing. In contrast, kept returns the copy it
    // got, although sum has grown by 0.25 in three components since then. So v and sum, equal at
    // the call, must have different places afterwards.
    expectAllFound(Stage::Fragment, fragments);
}

// No output depends on these variables, so nothing but the debugger needs their values. They must
// still be found.
TEST(Debugger, FindsVariablesThatNobodyReads) {
    // XOR gives the same result in either order, so sum and again are equal: a = 6 and b = 3 make
    // both 5 * 5 = 25. In the program with change, main reads the table before the call writes to
    // it, so that write reaches no output; given.x = 2 reads 3 and adds given.y. With given.y =
    // -1, x[1] starts as 4294967295 and the increment wraps it to 0, which nobody reads, while
    // result.y gets x[0].
    const std::vector<std::string> programs = {
        // The second sum is the same as the first one.
        R"(void main() {
            int a = given.x, b = given.y;
            int sum = (a ^ b) * 5, again = (b ^ a) * 5;
            result.x = a * b;
            result.y = sum;
            int unread = again;
        })",
        // The function assigns more than it uses.
        R"(int f(int a, int b, ivec4 v) {
            int c = a, d, e = b;
            d = c;
            if ((v.y & 2) != 0) {
                d = v.w + v.y * v.w;
            } else {
                v.y = v.z;
            }
            for (int n = 0; n < (given.y & 3); ++n) {
                v.xy = v.xx;
                result.y = v.y;
            }
            return (a * v.z) | min(v.y, e);
        }
        void main() {
            int a = given.x, b = given.y, d, e;
            ivec4 v = given;
            e = v.w ^ (b * b);
            if (a <= v.y) d = 5 * (a & d);
            for (int n = 0; n < (given.y & 3); ++n) {
                b = f(d, e, v);
                v.zw = v.wz;
                if ((a & 1) == 1 || e < v.z) continue;
                v.z = -1;
            }
            result.x ^= v.x + a;
            result.y ^= d + e;
        })",
        R"(int table[4];
        int change(int a) {
            if (true) table[a & 3] = a;
            return a;
        }
        void main() {
            table = int[](1, 2, 3, 4);
            int a = table[given.x & 3];
            if (a > 2) a += change(given.y);
            result = ivec4(a);
        })",
        // Nobody reads x of the vector.
        R"(void main() {
            vec4 v = floor(vec4(given) * 0.5);
            float x = floor(float(result.x) * 0.5);
            result.yz = ivec2(v.wz);
            result.x = int(x);
        })",
        // Nobody reads x of the first column.
        R"(mat2 m;
        void main() {
            m = mat2(floor(vec2(given.xy & 31) * 0.25) * 0.5,
                     floor(vec2(given.zw & 31) * 0.25) * 0.5);
            result.z = int(m[0].y);
            result.x = int(m[1].x);
        })",
        // Nobody reads the second element.
        R"(void main() {
            uint x[2] = uint[](uint(given.x), uint(given.y));
            if (given.y < 0) {
                x[1]++;
                result.y = int(x[0]);
            }
            result.z = given.w;
        })",
    };
    // The programs below differ in one line, which is put into the middle of the text. As sum
    // starts at zero, 0 + a, 0 ^ a and a - 0 all give a: with given.x = 2, both a and sum are 6.
    // One value then has to answer for a, sum and unread.
    expectAllFound(Stage::Compute, programs);
    // Each sum is the same as its summand.
    for (const std::string assignment : {"sum += a;", "sum ^= a;", "sum = a - sum;"})
        expectAllFound(Stage::Compute, {R"(void main() {
                int a = given.x * 3, sum = 0;
                )" + assignment + R"(
                result.x = a * a;
                result.y = a << 2;
                int unread = sum;
            })"});
}

// Here the outputs can be computed without the variables. In the second program nobody reads total
// or a. In the third, pairs is written but never read, and result.w takes given.z directly. With
// given.x = 3 the index is 1 and both elements change; with 4 it is 0, and the second write
// replaces the first. Therefore this test does not demand that each variable is found, as the
// others do through expectAllFound.
TEST(Debugger, ShowsNothingWrongWhereNoVariableIsNeeded) {
    // One object is passed along for all three programs, so it is declared outside the loop. The
    // texts lack the buffer, which is put in front of each one.
    ViewsByRoad all;
    for (const std::string text : {
             R"(int next(int a) { return ++a; }
        void main() {
            result.x = next(given.x);
            result.y = 1;
        })",
             R"(int total;
        int kept(int a) { return a; }
        void main() {
            total = 0;
            int a = kept(given.x);
        })",
             R"(void main() {
            int pairs[2] = int[](given.z, given.z);
            if (given.x > 2) {
                if (given.w > 1) result.x = given.z;
                pairs[0] = given.y * 3;
                pairs[given.x & 1] = given.y + 1;
            }
            result.z = given.x * 5;
            result.w = given.z;
        })",
         })
        viewCompute("buffer Data { ivec4 given, result; };\n" + text, {}, kRuns, &all);
}

}  // namespace
