// Where a debugger finds the arguments of functions, which may change them.
#include "frontend/debugger_views.h"

namespace {

using frontend::Stage;

// In GLSL an out or inout parameter is a variable of its own. An inout one is filled from the
// caller's variable when the call begins, and both kinds are written back when the function
// returns. So while the function runs, the caller's a, b or v may still hold an older value than
// the parameter of the same name, and it takes the new one only at the return. Many of these
// programs use the same names in main and in the function, so a value found by name alone could
// belong to the wrong variable. Renaming a parameter would take that case away.
TEST(Debugger, FindsArgumentsThatCallsChange) {
    // The program with take shows how crossed names work. Its loop begins at 0 or 1 and runs to 2,
    // so table[1] is 1 whatever given.x holds. The call take(b, a, b) then sets the parameter a to
    // 1 and the parameter b to 1 - total, and on return the first goes to main's b and the second
    // to main's a. With given.w = 4 and given.y = 2, main has b = 1 and a = -3, the branch that
    // replaces a is not taken, and result.x becomes -2. Looking up a by its name alone would mix
    // up 1 and -3.
    const std::vector<std::string> programs = {
        // The call gives b its first argument.
        R"(int table[4], total;
        int passed(int a, inout ivec4 v, out int b) {
            b = a;
            total = table[0] * (v.x * given.z);
            if (float(a & 7) >= 2.0) return 3;
            return a;
        }
        void main() {
            int a = given.x, b = given.y, key = given.z;
            ivec4 v = result;
            table = int[](given.w, given.x, 3, -4);
            a = passed(clamp(table[3], -9, 9), v, b);
            if (a <= (-12 & total)) {
                int n = 0;
                while (true) {
                    if (++n > ((((b & -11) + v.y * a) << (v.x & 7)) & 3)) break;
                    for (int i = 0; i < 3; i++)
                        switch (key & 3) {
                        case 0:
                            b = atomicAdd(result.y, key);
                        }
                }
            }
            result = v;
        })",
        R"(int passed(int a, out int b) {
            b = a;
            return atomicAdd(result.x, 1) << (given.z & 7);
        }
        void main() {
            int a = given.x, b = given.y, n = 0;
            while (n++ < (b & 3))
                for (int i = 0; i < (a & 3); i++) a = passed(a * 5, b);
        })",
        R"(int passed(int a, inout ivec4 v, out int b) {
            b = a;
            v[v.y & 3] = v.y;
            return atomicAdd(result.x, 1) << (v.z & 7);
        }
        void main() {
            int a = given.x, b = given.y;
            ivec4 v = given;
            while ((a & 3) != 0) {
                a = passed(a * 3, v, b);
                result.y = b;
            }
            result.z = a + b;
        })",
        R"(int table[4], total;
        int change(int a, out int b) {
            b = a;
            total ^= 1 ^ given.x;
            return given.z;
        }
        void main() {
            int a = given.x, b = given.y, n = given.z & 3;
            total = given.w;
            table = int[](a, b, n, 4);
            do {
                table[b & 3] = total;
                a = change(findMSB(table[total & 3]) ^ given.y, b);
            } while (n-- > 0);
            result = ivec4(a, b, total, table[1]);
        })",
        R"(int f(int a, inout ivec4 v, out int b) {
            b = a;
            v.zx = result.xy;
            return b * v.y;
        }
        void main() {
            int a = given.x, b = given.y, n = 1;
            ivec4 v = given;
            do {
                v.zx = -v.xy;
                if (v.w > 1) {
                    result.w = b;
                    return;
                }
                a = f(findMSB(v.y), v, b);
            } while (n-- > 0);
            a = f(a * 3, v, b);
            given.xy = ivec2(a, b);
            result = v;
        })",
        // The function goes on to change its own copy of that.
        R"(int key;
        int table[2];
        int last(int a, out int b) {
            b = a;
            a = key;
            return table[a & 1];
        }
        void main() {
            key = given.x;
            table = int[](given.y, given.z);
            int a = given.w, b = 5;
            a = last(~key & 0, b);
            result = ivec4(a, b, 0, 0);
        })",
        R"(int total;
        int f(int a, int b, ivec4 v) {
            int c = a, d, e = b;
            int t = b;
            a = t;
            if (v.x == 1) {
                total = c;
            }
            int y = v.y;
            e = y;
            v.y = b;
            return e + total;
        }
        void main() {
            int a = given.x, b = given.y, c = given.z, d, e;
            ivec4 v = given;
            int n = 1;
            do {
                if (1 != 1) {
                    v.xz = v.wz;
                } else {
                    v.y = c ^ v.y;
                }
                d = v.y;
                v.w = f(v.x, c, v.yxwz);
                v.y = b;
                b = v.w;
            } while (n-- > 0);
            result.y ^= d;
        })",
        // The call gives new values to both a and b.
        R"(struct Pair { int key; ivec2 values[2]; };
        Pair pairs[2];
        int mixed(int a, ivec4 v, out int b) {
            b = a;
            return v.y ^ result.z;
        }
        void main() {
            int a = given.x, b = given.y;
            ivec4 v = given;
            a = mixed(1, v, b);
            pairs[1].values[findMSB(a) & 1] += v.zw;
            result = ivec4(a, b, 0, pairs[0].key);
        })",
        R"(int sum(int a, inout ivec4 v, out int b) {
            b = a;
            for (int i = 0; i < (a & 3); i++) {
                b += v[i] * a;
                v.w ^= b;
            }
            return v.x >> b;
        }
        void main() {
            ivec4 v = given;
            int a = v.x * 3, b = v.y;
            a = sum(a + 1, v, b);
            result = v * b + a;
        })",
        // The call gets a twice, and may not happen at all.
        R"(buffer More { ivec4 data[4]; };
        uniform Chances { ivec4 chances[2]; };
        struct Pair { int key; ivec2 values[2]; };
        Pair pairs[2];
        int table[4], total;
        int times(int a, inout ivec4 v, out int b) {
            b = a;
            float x = 1;
            for (int i = 3; i >= 0 && a > 5; i--)
                pairs[(1 ^ chances[1].z) & 1].values[a & 1] += (v * b).yw;
            return 1;
        }
        void main() {
            int a = data[0].x, b = data[0].y;
            ivec4 v = data[0];
            total = 0;
            table = int[](data[2].x, data[2].y, 3, -4);
            pairs[1] = Pair(data[0].z, ivec2[](data[3].xy, data[3].zw));
            if (data[1].x > 3 && times(a, v, a) > 0) b++;
            table[table[a & 3] & 3] = a;
            a = 1;
            data[0] = ivec4(a, b, total, pairs[1].key);
            data[2] = ivec4(table[0], table[1], table[2], table[3]);
        })",
        // The arguments have each other's names.
        R"(int total;
        int table[4];
        void take(out int a, out int b, int c) {
            a = table[1];
            b = ((c - c) + (a - total));
        }
        void main() {
            total = given.w;
            int a = given.x, b = given.y, d = given.z;
            if (a != d) {
            } else if (d == 2) {
            }
            for (int n = given.x & 1; n < 3; ++n) {
                table[n & 3] = n;
            }
            take(b, a, b);
            a = a;
            if (given.y < table[1]) {
                a = total;
            }
            result.x = b + a;
        })",
        // The call gets the variable that its result goes to.
        R"(int total;
        int f(int a, inout int b, inout ivec4 v) {
            int c = a, d;
            d = c;
            a = v.x;
            return d;
        }
        void main() {
            int d;
            ivec4 v = given;
            total = 0;
            d = f(v.z, d, v);
            for (int n = given.x; n < 0; ++n) v.z = 1;
            if ((total & 1) == 1) d = v.z;
            result.y ^= d;
        })",
        R"(int total = 0;
        int next(int a, inout int b, inout ivec4 v) {
            result.y = v.y != 1 ? 1 : a & 1;
            int c = a + 100;
            return c;
        }
        void main() {
            int a = given.x, b, c = 1;
            ivec4 v = given + 1;
            for (int i = 0; i < 3; ++i) {}
            b = next(a, c, v);
            a = next(a + b, a, v);
            result.x = b;
            result.y = v.z;
            result.z ^= a;
        })",
        // The function passes a variable of its own on.
        R"(void add(inout int x, int y) { x += y; }
        int mixed(int a, int n) {
            int sum = n;
            for (int i = 0; i < (n & 3); ++i) {
                add(sum, i * n);
                sum ^= a;
            }
            return sum + a;
        }
        void main() {
            int first = mixed(given.x * 3, given.y);
            result.x = mixed(given.z ^ given.x, first);
        })",
        // The function stands behind the one that calls it.
        R"(uniform Chances { ivec4 chance; };
        int total, table[4], sum;
        int add(inout int x, int y) { x += y; return x - y; }
        int first(int a, inout ivec4 v, out int b);
        void work() {
            int a = given.x, b = given.y;
            ivec4 v = given;
            total = 0;
            a = first(chance.x, v, b);
            result.w = b;
        }
        int first(int a, inout ivec4 v, out int b) {
            b = a;
            float y = float(b & 3);
            total ^= b;
            if ((clamp(y * 0.0, -9.0, 9.0) < 1.0) != (chance.y > 2)) {
                if (v.y > chance.z) {
                    v[(b ^ chance.z) & 3] = given.w;
                    if (v.z > 3) return 1;
                }
                table[(add(sum, 2) ^ chance.w) & 3] = chance.z;
            }
            return total;
        }
        void main() {
            sum = given.y * 3;
            work();
        })",
        // Both calls change the same variable, in a loop.
        R"(int f(int v, inout int x) {
            for (int i = given.z & 3; i >= 0; i--) {
                x = x * 5 ^ v;
            }
            return v * 3;
        }
        int outer(int v, inout int x) { return f(v ^ given.z, x) ^ given.x; }
        void main() {
            int x = given.x * 3, v = given.y;
            ivec2 row[2] = ivec2[](given.zw, ivec2(x, v));
            v = outer(given.z, x);
            v = outer(v * x ^ row[given.w & 1].x, x);
            result.xy = ivec2(v, x);
        })",
        R"(void work(inout int v) {
            int sum = 0;
            for (int i = 0; i < 3; i++) {
                sum += v ^ bitfieldInsert(given.x, v, 2, 4);
                v = given.z ^ sum;
            }
            result.x = v * 3;
            result.y = sum;
        }
        void main() {
            int v = given.x;
            work(v);
            work(v);
            result.z = v;
        })",
        // Only the first call gives n a value.
        R"(int change(int a) {
            if (a < 5) {
                int n = a * 3;
                result.z += n;
                result.w ^= n;
            }
            result.y += given.z;
            return given.w;
        }
        void main() {
            result.x = change(2);
            result.x += change(given.x == 1234 ? 0 : 7);
        })",
        // The function's variables begin as copies of its argument.
        R"(int total;
        int passed(int a) {
            int c = a, d = c;
            for (int n = given.x; n < 1; ++n) c = total;
            return c;
        }
        void main() {
            int d = 1;
            ivec4 v = given;
            total = 0;
            if (v.y > 1 || d >= total) v.w = 0;
            v.xz = v.zw;
            int b = passed(v.y);
            result.x = passed(v.z);
        })",
        // The function may return before it gives v a value.
        R"(ivec4 v, w;
        int calls;
        void turn(int i, out ivec4 v) {
            calls += 11;
            if ((w.x >> i & 1) == 0) return;
            v = w.yzwx;
        }
        void main() {
            calls = given.x;
            v = given;
            w = given.wzyx;
            for (int i = 0; i < 9; ++i) turn(i, v);
            result = calls ^ v;
        })",
    };
    // The calls test passes kManyRuns as a third argument for vertex and fragment programs; here
    // it is left out, so the default holds. In the last program, turn's parameter v hides the
    // global v that it is written back to, and calls grows by 11 in each of nine rounds, 99 in
    // all, even when turn returns early. The shift binds tighter than the &, so the test reads bit
    // i of w.x: with given.w = 5, only rounds 0 and 2 give the parameter v a value. That value is
    // w.yzwx, which is given.zyxw, because w holds given in reverse order.
    expectAllFound(Stage::Compute, programs);
}

// An inout argument may be a swizzle such as v.wzyx, and then the parameter's x is the caller's w,
// both on the way in and on the way back. Take v = (1, 2, 3, 4) in the first program. The
// parameter begins as (4, 3, 2, 1). The right side of v.zx = v.xy is read as a whole before
// anything is stored, so z gets 4 and x gets 3, which makes (3, 3, 4, 1). Written back through
// wzyx, the caller's v is (1, 4, 3, 3). Each component thus has one place in the function and
// another in the caller.
TEST(Debugger, FindsVectorsThatCallsChange) {
    // Some values exist only for a short while inside the function. In the program with moved(3,
    // v), the loop multiplies v.x by 3 three times, and then v.zx = v.yywy.xy puts v.y into both z
    // and x. From (1, 2, 3, 4) the x goes up to 27, but the caller gets (2, 2, 2, 4) and never
    // sees the 27. In the program with twice, v.zxwx is applied two times: (1, 2, 3, 4) becomes
    // (3, 1, 4, 1) and then (4, 3, 1, 3), so twice returns 3, the y of the second order and not of
    // the first.
    const std::vector<std::string> programs = {
        // The first call gets the components in another order.
        R"(int turn(inout ivec4 v) {
            int x = atomicAdd(result.x, v.y);
            v.zx = v.xy;
            return x;
        }
        void main() {
            ivec4 v = given;
            turn(v.wzyx);
            turn(v);
        })",
        R"(int mixed(inout ivec4 v) { return (3 | v.x) * (v.y & v.z); }
        void main() {
            ivec4 v = given;
            v.y = mixed(v.yxwz);
            result.y ^= mixed(v);
        })",
        // The calls also give elements their values.
        R"(int table[4], total;
        int first(int a, inout ivec4 v, out int b) {
            b = a;
            v.w = int(uint(b) % uint(atomicAdd(result.z, table[2]) | 1));
            return int(v.x <= 0);
        }
        int second(int a, inout ivec4 v, out int b) {
            b = a;
            v.zx = ivec2(findMSB(b), v.y);
            return total;
        }
        void main() {
            ivec4 v = result;
            int a = given.x, b = given.y;
            total = 0;
            table = int[](given.z, given.w, 3, -4);
            for (int i = 1; i >= 0 && a < b; i--) {
                total += first(1, v.wzyx, table[b & 3]);
                total += second(total, v.wzyx, table[1]);
                if (v[v[v.y & 3] & 3] > a) b++;
            }
        })",
        R"(int key, seen, total;
        int table[4];
        int change(int a, inout ivec4 v, out int b) {
            b = a;
            seen = total;
            v = mix(ivec4(3, 1, 2, 7) * total, -ivec4(3, 1, -3, 7), lessThan(-v.zxzy, result));
            total ^= -13;
            return b * ((total * v.w) << (v.z & 7));
        }
        void main() {
            int a = given.x;
            ivec4 v = given;
            total = 0;
            seen = key = given.z;
            int n = 2;
            do {
                total += change(a + sign(key), v.wzyx, table[sign(v[total & 3] * total) & 3]);
            } while (n-- > 0);
            given = ivec4(a, 0, total, seen - key);
            result = ivec4(table[0], table[1], table[2], table[3]);
        })",
        // The function changes the order of the components.
        R"(int moved(int a, inout ivec4 v) {
            for (int i = 0; i < a; i++) v.zx = v.xy * a;
            v = v.xxzy;
            return a;
        }
        void main() {
            int a = given.x;
            ivec4 v = result;
            a += moved(a, v);
            v[a & 3] = min(a, v.x / 13);
            result = v;
        })",
        R"(void moved(int a, inout ivec4 v) {
            for (int i = 0; i < a; i++) v.x *= 3;
            v.zx = v.yywy.xy;
        }
        void main() {
            ivec4 v = given;
            moved(3, v);
            moved(result.x, v);
            result.x = 2;
            result = v;
        })",
        R"(int table[4];
        void turn(inout ivec4 v) { v = v.zxwx; }
        int twice(inout ivec4 v) {
            if (true) turn(v);
            table[table[2]] = 0;
            turn(v);
            return v.y;
        }
        void main() {
            ivec4 v = given;
            table = int[](given.x, given.y, 1, -1);
            int a = twice(v);
            result.x += a;
        })",
        // The components change their order before the call.
        R"(void turn(inout ivec4 v) {
            if (v.y > 3) return;
            result.x = 1;
            v.x = v.z;
        }
        void main() {
            ivec4 v = given;
            v = v.yzwx;
            turn(v);
        })",
        // The function replaces the whole vector.
        R"(int total;
        int changed(int a, inout ivec4 v) {
            v = ivec4(a * 3, ivec4(notEqual(given, ivec4(0, v.xw, a))).zw, 1);
            return total * v.y;
        }
        int twice(int a, inout ivec4 v) {
            int n = 2;
            do {
                for (int i = v.x & 3; i >= 0; i--) {}
                total += changed(total, v.wzyx);
            } while (n-- > 0);
            return a;
        }
        void main() {
            ivec4 v = result;
            total = twice(given.x, v);
            result = v;
        })",
        R"(int total;
        int changed(int a, inout ivec4 v) {
            v = ivec4(a * 3, ivec4(notEqual(given, ivec4(0, v.xw, a))).zw, v[total & 3]);
            return total * v.y;
        }
        void main() {
            ivec4 v = result;
            total = given.x;
            for (int i = v.x & 3; i >= 0; i--) total ^= v.z;
            total += changed(total, v.wzyx);
            result = v + total;
        })",
        R"(int total;
        void turn(int a, inout ivec4 v) {
            total ^= a;
            for (int i = 0; i < 3; i++) {
                total += i;
                a = total;
                v = max(ivec4(given.x, v.wy, 1), v);
            }
        }
        int count(inout ivec4 v) {
            int n = 0;
            do {
                turn(given.y, v);
                if (any(greaterThan(v, v.wxyz)))
                    if ((total & 1) == 0) return 2;
            } while (n-- > 0);
            return 3;
        }
        void main() {
            ivec4 v = given;
            total = 0;
            result = v * count(v);
        })",
        // The calls are in a loop, which may go on before it comes to them.
        R"(layout(std140) uniform Noise { ivec4 noise; };
        int total;
        int turn(int a, inout ivec4 v) {
            v = (v.wzyx * a) ^ noise;
            return a ^ noise.z;
        }
        int sum(inout ivec4 v) {
            int a = 0;
            for (int i = given.x & 7; i >= 0; i--) {
                total += 3;
                int n = i;
                if ((v.x & 3) == 0) continue;
                do a += turn(a, v);
                while (n-- > 0);
            }
            return a;
        }
        void main() {
            ivec4 v = given;
            total = 0;
            result.x = sum(v);
            result.y = sum(v) + v.x + total;
        })",
        // The result goes to a component of the argument.
        R"(int f(int a, inout ivec4 v) {
            if (v.y < v.x) v.w = a;
            return max(a, v.w);
        }
        void main() {
            int a = result.x;
            ivec4 v = given;
            for (int n = given.x & 1; n < 1; ++n) {
                v.w = 1;
                a = v.z;
                v.z = f(v.w, v.yxwz);
            }
            result.x ^= a;
        })",
        R"(int total = 0;
        int last(int a, inout int b, inout ivec4 v) {
            int c = a, d = b;
            if (v.x == c && (d & 1) != 0) result.z = v.w;
            return v.z;
        }
        void main() {
            int d = given.x, e = 0;
            ivec4 v = given;
            v.w = last(given.z, e, v);
            v.z = last(v.y, d, v);
            result.z += total;
        })",
        R"(int total = 0;
        int least(int a, inout int b, inout ivec4 v) {
            int e = b;
            if (e == b && a <= total) v.y = v.y;
            return max(a, min(total, v.z));
        }
        void main() {
            int b = given.y, c = given.z, d, e = 0;
            ivec4 v = given;
            v.z = least(b, c, v.yxwz);
            d = least(v.w, e, v);
            v.x = c;
            if ((total & 3) == 0) d = least(c, c, v);
            result.x ^= v.x;
            result.y ^= d;
        })",
        // The function returns what it has changed.
        R"(int total = 0;
        int passed(int a, inout int b, inout ivec4 v) {
            int d = a;
            v.y = b;
            return v.y + b + (b & d);
        }
        void main() {
            int a = given.x, b = given.y, c = given.z, n = c;
            ivec4 v = given;
            do {} while (n-- > 0);
            for (int i = 0; i < 2; ++i) {
                c = passed(total, b, v.yxwz);
                if (v.z < v.z) {
                } else if (total != v.z) a = c;
            }
            result.x ^= a;
        })",
    };
    // When a result goes to a component of an inout argument, the write back comes first and the
    // assignment has the last word. In v.z = f(v.w, v.yxwz), the parameter's w is the caller's z.
    // With v = (1, 2, 5, 1) the parameter is (2, 1, 1, 5); as 1 < 2, its w becomes 1 and f returns
    // 1. With v = (2, 1, 5, 1) the condition fails, w stays 5 and f returns 5. The loop around it
    // runs once for an even given.x and not at all for an odd one, so both ways past the call are
    // covered.
    expectAllFound(Stage::Compute, programs);
}

// These functions take inout parameters, yet the caller's variable has the same value after the
// call as before it, or nothing reads the change later. The language still asks for a copy in and
// a copy back, but they make no difference, so the parameter and the caller's variable agree all
// through the call. In the first program with v.y = 5, each call returns 5 >> 1 = 2, so three
// rounds add 6 to result.y, while result.x is replaced each time and ends as 2 * 5 = 10. A
// function here that wrote a new value to v and had it read would belong in the test above.
TEST(Debugger, FindsArgumentsThatCallsLeaveAlone) {
    // Much of what these programs compute has no effect on their results. In the one with first, d
    // starts as a copy of a and neither changes, so d > a is false and the call in the else branch
    // is the one that runs. Its result goes to c, but f took its copy of c before that, so
    // result.x is given.x and the call does not count. In the one with passed(v.y, v) under a
    // switch, the loop leaves when n reaches 4, and n is local, so the call has no effect that
    // outlives it, though its parameters still have values to look up.
    const std::vector<std::string> programs = {
        // The function only reads the vector that it might change.
        R"(int passed(int a, inout ivec4 v) {
            result.x = a * v.y;
            return v.y >> 1;
        }
        void main() {
            ivec4 v = given;
            for (int i = 0; i < 3; i++) result.y += passed(i, v);
        })",
        R"(int table[4];
        void keep(inout ivec4 v) { table[v.x & 3] += v.y * v.w; }
        void main() {
            ivec4 v = given * 3;
            table = int[](1, 2, 3, v.x);
            result = v;
            while (true) {
                keep(v);
                int last = v.z;
                v.z = v.y;
                if (v.x != 123456) break;
            }
            result = ivec4(v.xyw, table[given.x & 3]);
        })",
        // The function does nothing.
        R"(void passed(int a, inout ivec4 v) {
            int n = 0;
            while (true)
                if (++n > 3) break;
        }
        void main() {
            int a = given.x;
            ivec4 v = result;
            int table[4] = int[](given.x, given.y, 3, -4);
            switch (table[given.y & 3] & 3) {
            case 0:
                v[a & 3] = a;
                passed(v.y, v);
            }
            result = v;
        })",
        R"(int total;
        void turn(inout ivec4 v) { if ((total & 1) == 0) return; }
        void main() {
            ivec4 v = given;
            total = given.x;
            for (int n = 0; n < (given.w & 3); n++) {
                for (int i = 0; i < 3; i++) {
                    for (int j = 0; j < 3; j++) {
                        total += j;
                        v = -result;
                    }
                    turn(v);
                }
                total ^= v.z;
                v = v.wzyx;
            }
            result = v * total;
        })",
        R"(int total;
        int f(int a, inout int b, inout ivec4 v) {
            int c = a, d, e = b;
            return 0;
        }
        void main() {
            int a = given.x, b = given.y, c = given.z, d, e;
            ivec4 v = given;
            total = e = 0;
            b = f(v.y, a, v);
            d = 0;
            for (int i = 0; i < 3; ++i) {
                c = a;
                d = e * d;
                a = v.y;
                d = v.z;
            }
            if (c != 0 && 1 < v.y) {
            }
            for (int i = 0; i < (given.y & 3); ++i) v.y = f(total, a, v);
            result.x ^= v.x + a;
            result.y ^= d + e;
        })",
        R"(int total = 0;
        int first(inout int x, int y) { return x; }
        void main() {
            int a = given.x, b = given.y, c = b, d = a, e = b, f = b;
            ivec4 v = ivec4(a, b, a, b), w = v;
            for (int i = 0; i < (given.x & 3); ++i) {}
            c = d;
            f = c;
            v.z = e * 3;
            if (d > a)
                v.z = d;
            else
                c = first(d, v.w);
            result.x = f;
        })",
        // Nobody needs what the function changes.
        R"(int table[4];
        int total;
        void passed(int a, int b, inout ivec4 v) {
            total += v.y;
            table[b & 3] += a;
        }
        void main() {
            int a = 1, b = result.y;
            ivec4 v = given;
            passed(b, a, v);
            result = ivec4(a, b, 1, 1);
            given = v;
        })",
    };
    // In the last program, passed(b, a, v) hands its arguments over crosswise: the parameter a has
    // the value of main's b, which is result.y, and the parameter b has main's a, which is 1. So
    // the function adds result.y to table[1] and v.y to total, and main reads neither afterwards.
    // The vector goes in and out unchanged, and given = v stores what was read from given at the
    // start. With result.y = 8, the name a stands for 8 inside the function and for 1 in main, and
    // result ends as (1, 8, 1, 1).
    expectAllFound(Stage::Compute, programs);
}

}  // namespace
