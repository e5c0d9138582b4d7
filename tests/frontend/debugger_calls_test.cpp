// Where a debugger finds global variables, results and others of programs with many calls.
#include "frontend/debugger_views.h"

namespace {

using frontend::Stage;

// A global variable has no copy of its own in a function, so a change made there counts for the
// caller at once and not only at the return. What the next call finds depends on what the call
// before it left behind, so the same line of a function meets different values from call to call.
TEST(Debugger, FindsGlobalVariablesThatCallsChange) {
    // Traced for the first program with given.x = 12 and given.w = 5: the first call keeps n = 36,
    // turns total into 12 ^ 5 = 9 and returns 9. The second keeps n = 27, turns total back into 12
    // and, as isRead is true, adds n, so it returns 39. The result is (9, 39, 0, 0). The function
    // never reads its parameter a.
    const std::vector<std::string> programs = {
        // The function returns the total that it changes.
        R"(int total;
        int sum(int a, bool isRead) {
            int n = total * 3;
            total ^= given.w;
            if (isRead) total += n;
            return total;
        }
        void main() {
            total = given.x;
            int x = sum(given.y, false);
            result = ivec4(x, sum(77, given.x == 12), 0, 0);
        })",
        // It returns its argument.
        R"(int total;
        int passed(int a) {
            int n = a + 3 & 7;
            if (given.z > 2) {
                if (n == given.x) n = given.w & 15;
                total += n;
            }
            total ^= given.w * 3 + 5;
            return a;
        }
        void main() {
            total = given.z;
            int x = passed(given.x);
            x += passed(given.y);
            result = ivec4(x, total, 1, 2);
        })",
        // It changes the total in a loop.
        R"(ivec4 kind;
        int total;
        void passed(int a, int x) {
            int n = a + 3 & 7;
            for (int i = 0; i < 3; ++i) {
                total += 7;
                if (given.z > 2) {
                    if (n == given.x && x < given.w) {
                        n = given.w & 15;
                        kind.w ^= given.y;
                    }
                    x = total * given.x;
                }
            }
            kind.w ^= given.z + 2;
        }
        void main() {
            int x = given.w;
            total = given.z;
            kind = result;
            passed(given.x, x);
            passed(given.y, x);
            result = kind + x;
        })",
        // Here, the calls are in a loop.
        R"(int sum;
        int added(int a) {
            int n = given.z + 2 & 7;
            if (n > a) sum += n;
            return a * 3;
        }
        void main() {
            int a = given.x;
            sum = given.y;
            for (int i = 0; i < 3; i++) a = added(a) ^ i;
            result.x = sum + a;
        })",
        // Both calls replace an array.
        R"(ivec4 data[3];
        void work() {
            int a = data[0].x, b = data[0].y;
            data[0] = ivec4(a, b, 0, data[2].x + a);
            data[1] = given * data[0].x;
        }
        void main() {
            data = ivec4[](given, given * 3, given + given.y);
            work();
            result = data[0] + data[1] * 5 + data[2] * 7;
            work();
            result += data[0] + data[1] * 5 + data[2] * 7;
        })",
        // The function stands behind the one that calls it.
        R"(int total;
        int low(int a);
        void work(int a) {
            int b = low(a);
            result.x += b;
            total = b * 5 + a;
        }
        int low(int a) { int c = total * a; total = c; result.w ^= c; result.z += c; return c * 3; }
        void main() {
            total = given.x;
            work(given.y);
            result.y = total;
            work(given.z);
            result.y ^= total;
        })",
        // Only one branch calls the function.
        R"(int total;
        void change(int a) { total = a * given.z; }
        void main() {
            total = given.x;
            int b = given.y;
            if (b > total) {
                change(b);
            } else {
                b |= total * 3;
            }
            result.x = total + b;
        })",
        // One of the calls is in another function.
        R"(int total = 0;
        int change(int a) {
            if ((a & 1) == 0) total = a * 5;
            return a * 3;
        }
        int again(int v) {
            v = change(given.y) ^ 7;
            return v;
        }
        void main() {
            total = given.z * 9;
            int n = change(given.x);
            n += again(total);
            result = ivec4(n, total, 0, 0);
        })",
        // The variables have values before main begins.
        R"(int total = given.z;
        int triple(int a, out int b) { b = a * 3; total += a; return a + 1; }
        int more = given.w;
        void main() {
            int a = given.x, b = given.y;
            result.z = b;
            int c = triple(a, b);
            result.xy = ivec2(b + c, total + more);
        })",
    };
    // In the last program the global initializers run before main, so total already holds given.z
    // when triple adds to it. With given.x = 2, triple sets b to 6 and returns 3, so result.x is
    // 9, while result.z keeps the b from before the call. In the one with again, given.x = 2 sets
    // total to 10, and given.y = 3 is odd and leaves it alone, which gives n = 6 + (9 ^ 7) = 20.
    expectAllFound(Stage::Compute, programs);
}

// A returned value may come from one of several return statements, may replace a variable that was
// also an argument, or may be a reordered vector of which the caller reads only a part. The names
// differ on both sides of the call as well: what is v in the function can become a or a component
// of v in main.
TEST(Debugger, FindsResultsOfCalls) {
    // In the first program both returns give back a, so the result is the argument whichever one
    // is reached. Its loop runs with n = 2, 1 and 0; for given.z = 4 the calls return 6, 5 and 4,
    // which adds 45 to result.x and leaves 4 in result.z.
    const std::vector<std::string> programs = {
        // The function returns at two places.
        R"(int total;
        int passed(int a, ivec4 v) {
            total ^= v.x;
            if (v.y > total) return a;
            return a;
        }
        void main() {
            int a = given.x;
            total = given.y;
            int n = 2;
            do {
                a = passed(given.z ^ n, given);
                result.x += a * 3;
            } while (n-- > 0);
            result.z = a;
        })",
        R"(int chosen(int a, ivec4 v) {
            if (a < v.x) return v.y;
            return 3;
        }
        void main() {
            ivec4 v = given;
            int a = v.x * 3;
            if (a > 2) a = chosen(a ^ 1, v);
            v = ivec4(a, v.z, a ^ v.y, v.x);
            result = v;
        })",
        // The result replaces an argument.
        R"(int sum(int x, int y) { return x * y + 1; }
        void main() {
            ivec4 v = given;
            v.x = sum(v.x, v.y);
            v.w = (v.z / 3) * result.x + v.x;
            result = v * sum(v.z, 3);
        })",
        // The result has one component several times.
        R"(ivec4 turned(ivec4 v) {
            v *= given.yzwx;
            return v.wwxw;
        }
        void main() {
            ivec4 v = turned(given) * 3;
            result = v.wwww;
            result.x = given.z * 2;
            result.y += v.w;
        })",
        R"(ivec4 turned(ivec4 v) {
            v *= given.yzwx;
            if (v.x > 9) return v;
            return v.wwxw;
        }
        void main() {
            ivec4 v = turned(given) * 3;
            result = v.wwww;
            result.x = given.z * 2;
            result.y += v.w;
        })",
        // So has the argument of the first call.
        R"(int sum;
        ivec4 turned(ivec4 v) {
            ivec4 row = v.wzyx * 3;
            sum += row.x;
            result.w += sum;
            result.z ^= sum;
            return row;
        }
        void main() {
            sum = given.x;
            ivec4 v = turned(given.xyzy);
            result.x = v.x;
            v = turned(given);
            result.y = v.x ^ v.z;
        })",
        R"(ivec4 color;
        int f(ivec4 v) {
            ivec4 row = (v.zwwy * 3 ^ 5) * 7 ^ 9;
            row = (row * 3 ^ 1) * 5 ^ 6;
            color = (row * 9 ^ 2) * 3 ^ 4;
            result.x ^= v.x;
            return v.x + given.w;
        }
        void main() {
            result.y = f(given.xxzx);
            color = color * given.x;
            result.z = color.x ^ color.w;
            result.w = f(given);
            result.z ^= color.y;
        })",
    };
    // Take given = (1, 2, 3, 4) in the programs with turned. Where it multiplies by given.yzwx, v
    // becomes (2, 6, 12, 4), and v.wwxw times 3 is (12, 12, 6, 12), of which main reads only w. In
    // the one that adds to sum, given.xyzy makes row (6, 9, 6, 3), with y in two places, while
    // given itself makes it (12, 9, 6, 3), so result.y is 12 ^ 6 = 10.
    expectAllFound(Stage::Compute, programs);
}

// One source line can hold several calls here, so a variable may have more than one value while
// that line runs. An argument is worked out before the call that takes it: in mixed(addTo(data,
// given.z ^ i)), addTo has already written the new data back when mixed begins. As addTo returns x
// - y after x += y, mixed gets the old value of data.
TEST(Debugger, FindsWhatSeveralCallsOnALineChange) {
    // The nested calls of next, traced with given = (1, 2, 3, 4): count begins at 2. The innermost
    // call adds 3 + 2 + 1 and returns 6 + 8 = 14, the middle one adds 4 + 3 + 2 + 1 and returns 9
    // + 18 = 27, and the outer one adds 1 and returns 12 + 19 = 31. So result.y, the last a[1], is
    // 4 and result.z is 19.
    const std::vector<std::string> programs = {
        // One result is the index for the other one.
        R"(int mixed(int x, int y) { x += y; return x * y; }
        void work(int a) {
            result[mixed(given.x, a ^ given.y) & 3] = mixed(given.y, a & 3 ^ given.w) ^ result.z;
        }
        void main() {
            work(given.x * 5);
            for (int i = given.y & 3; i >= 0; i--) work(i);
        })",
        // One result is an argument of the next call.
        R"(int data, total;
        int addTo(inout int x, int y) { x += y; return x - y; }
        int mixed(int a) {
            total ^= a * 3;
            total += a / 7;
            return total ^ a;
        }
        void main() {
            data = given.x;
            total = 0;
            for (int i = given.y & 3; i >= 0; i--) total += mixed(addTo(data, given.z ^ i));
            result.xy = ivec2(data, total);
        })",
        R"(int data;
        int mixed(int x, int y) { x ^= y * 3; return x * 5; }
        void main() {
            int b = 0;
            data = given.x;
            for (int i = given.z & 7; i >= 0; i--) {
                if (given.w < i) b ^= mixed(data ^= i, given.y);
                data ^= mixed(mixed(i, given.y), given.w);
            }
            result.xy = ivec2(data, b);
        })",
        R"(int last[2], count;
        int next(int a[2]) {
            last = a;
            for (int i = a[1] & 3; i >= 0; --i) count += i + 1;
            return a[1] * 3 + count;
        }
        void main() {
            count = given.y;
            last = int[](given.w, given.x);
            result.x = next(int[](next(int[](next(int[](given.x, given.y)), given.z)), given.w));
            result.y = last[1];
            result.z = count;
        })",
        // The calls change components of one vector.
        R"(ivec4 data;
        int addTo(inout int x, int y) {
            for (int i = y & 3; i >= 0; i--) x = x * 5 ^ y;
            return x - y;
        }
        void main() {
            ivec4 kept = given * 3;
            data = kept;
            result.x = addTo(data.x, addTo(data.z, given.y) ^ given.w) ^ given.x;
            result.y = addTo(data.x, given.z);
            result.zw = kept.zx * kept.wy;
        })",
        R"(ivec4 data[2];
        int addTo(inout int x, int y) {
            x += y;
            return x - y;
        }
        void main() {
            data = ivec4[](given, given.wzyx);
            int n = 3;
            do {
                ivec4 v = data[1] * n;
                result[v[addTo(data[1].w, n) & 3] & 3] = v.x * addTo(data[1].y, 3);
            } while (n-- > 0);
            result += data[1] + data[given.x & 1];
        })",
        // The calls are in a condition.
        R"(int total = 0;
        int next(int a, inout int b) { return a + 1; }
        void main() {
            int a = given.x, b = given.y, c = a;
            int t[2] = int[](a, b);
            if (next(a, c) == next(b, t[b & 1])) result.y = 1;
            result.x ^= t[1];
        })",
    };
    // In the program with data[2], v is a copy made before the calls of its round, so their
    // changes to data[1] show in v only in the next round. The rounds have n = 3, 2, 1 and 0,
    // which adds 6 to data[1].w and 12 to data[1].y in all. In the last program next leaves its
    // inout parameter alone, so the condition holds just when given.x equals given.y, and t[1]
    // stays given.y.
    expectAllFound(Stage::Compute, programs);
}

// Here the calls are several levels deep, and the same names, such as a, b, x and y, return at
// different levels with other values. A variable of an outer function still has its own value
// while an inner one runs, so the level matters as much as the name.
TEST(Debugger, FindsVariablesOfCallsWithinCalls) {
    // The number of places doubles with each level of the first program: main calls last twice,
    // which makes 4 places for third, 8 for second, 16 for first and 32 for low. Which of them run
    // depends on given.x. With given.x = 0, first(1) gets 5 from low, makes b = 15, adds low(15) =
    // 47 and returns 62.
    const std::vector<std::string> programs = {
        // Each function calls the next one twice.
        R"(#define TWICE(f, g) int f(int a) { int b = g(a) * 3; if (b > given.x) b += g(b); return b * a; }
        int low(int a) { int b = a * 3; if (b > given.x) b += 2; return b; }
        TWICE(first, low)
        TWICE(second, first)
        TWICE(third, second)
        int last(int a) {
            int h = third(a) * 3;
            if (h > given.x)
                h += third(h);
            return h * a;
        }
        void main() {
            int x = last(given.w);
            result = ivec4(x ^ last(given.z));
        })",
        // The innermost function changes data.
        R"(int data;
        int addTo(inout int x, int y) { x += y; return x * y; }
        int work(int y) {
            int b = 0;
            for (int i = 0; i < 3; i++) b ^= addTo(data, y);
            return b;
        }
        int outer(int y) { return work(y) * y; }
        int most(int y) { return outer(y) ^ y; }
        void main() {
            data = given.x;
            result.x = most(given.z);
        })",
        R"(int data;
        int addTo(inout int x, int y) {
            x += y;
            x ^= given.y;
            return x * y;
        }
        int work(int y) {
            int b = 0;
            for (int i = 0; i < 3; i++) b ^= addTo(data, y);
            return b;
        }
        int outer(int y) { return work(y) * y; }
        int most(int y) { return outer(y) ^ y; }
        void main() {
            data = given.x;
            result.x = most(given.z);
        })",
        // Some of the calls are in loops.
        R"(ivec4 data;
        int addTo(inout int x, int y) { x += y; return x - y; }
        int last(int b) { return addTo(data.x, b ^ given.x) % 7; }
        int third(int b) {
            for (int i = given.w & 3; i >= 0; i--) b ^= addTo(data.y, b);
            return last(b);
        }
        int second(int b) { return third(b) ^ third(b + 1); }
        void first() { result.x = second(given.w); }
        void main() {
            data = given * 3;
            first();
            result.y = data.y ^ data.x;
        })",
        // All code of main is in other functions.
        R"(int table[4];
        int f(int a, out int b) {
            b = a;
            return result.x ^ given.z;
        }
        void work() {
            int a = given.x, b = given.y;
            table[b & 3] = a;
            a = f(table[a & 3], b);
            result = ivec4(a, b, 3, 4);
        }
        void outer() { work(); }
        void most() { outer(); }
        void main() { most(); })",
        R"(int f() { return given.x ^ given.z; }
        void work() {
            int b = given.y, a = f();
            result = ivec4(a, b, 3, b * 5);
        }
        void outer() { work(); }
        void most() { outer(); }
        void main() { most(); })",
    };
    // In the program where addTo only adds, given.x = 1 and given.z = 2 make data 3, 5 and 7 in
    // the three rounds. The products 6, 10 and 14 leave b = 2, so outer returns 4 and most returns
    // 4 ^ 2 = 6. The x of addTo and the global data have the same value again after each return,
    // though x is already ahead of data before it.
    expectAllFound(Stage::Compute, programs);
}

// They pass v on from function to function.
TEST(Debugger, FindsAVectorThatGoesThroughManyCalls) {
    // This is the innermost function, which the loop below builds on. With v = (1, 2, 3, 4) and
    // given.x = 10, v.y & 3 is 2, so v.z becomes 13 and n becomes 1 ^ 13 = 12. The loop ends
    // there, but n-- has still taken one off, so turn0 returns 11.
    std::string nested = R"(buffer Data { ivec4 data[4]; };
        ivec4 given;
        int turn0(inout ivec4 v) {
            int n = v.x;
            do {
                v[v.y & 3] += given.x;
                n ^= v.z;
            } while (n-- > 99);
            return n;
        })";
    // The count starts at 1 because each function calls the one numbered i - 1, and turn0 is
    // already there. Each round adds four calls per function, so turn0 is reached from 4 * 4 * 4 *
    // 4 * 4 = 1024 places under a single turn5. One more round would make that 4096.
    for (uint32_t i = 1; i <= 5; ++i) {
        // The semicolon and the line break are part of this text, so each call ends its own
        // statement and stands on a line of its own.
        const std::string inner = "turn" + std::to_string(i - 1) + "(v);\n";
        // The functions are added from the inside out, since GLSL wants a function declared before
        // it is called. Only the first of the four calls runs each time; the other three need n >
        // 99. With smaller values, a level makes one call and one round, so the program has many
        // places but little work.
        nested += "int turn" + std::to_string(i) + R"((inout ivec4 v) {
            int n = v.y;
            do {
                n ^= )" +
                  inner + R"(
                if (n > 99) {
                    n += )" +
                  inner + "n += " + inner + "n += " + inner + R"(
                }
                n += given.y;
            } while (n-- > 99);
            return n;
        })";
    }
    // The name turn5 must match the last round of the loop above. Here given is an ordinary global
    // variable, so main has to fill it from data[0] before the call, as turn0 to turn5 read it.
    // The old data[1] is in v by the time it is overwritten.
    nested += R"(
        void main() {
            ivec4 v = data[1];
            given = data[0] * 5;
            int n = turn5(v);
            data[0] = v + n;
            data[1] = given;
        })";
    // Each program comes with a number that its count of finds must exceed. The last entry copies
    // nested, so that text must be complete by now. In the first program, turn can change its own
    // limit: with v = (1, 3, 0, 2) and a = 0, the index 3 sets v.w to 0, and the loop ends in its
    // second round instead of its third.
    const struct {
        std::string text;
        uint32_t leastFound;
    } programs[] = {
        // An index chooses the component that changes.
        {R"(buffer Data { ivec4 data[4]; };
        int table[4];
        int total;
        void turn(int a, inout ivec4 v) {
            int n = 0;
            while (true) {
                if (++n > (v.w & 3)) break;
                v[v.y & 3] = a;
            }
            total ^= table[a & 3];
        }
        void main() {
            ivec4 v = data[1];
            total = data[0].x;
            table = int[](data[2].x, data[2].y, 3, data[3].z);
            for (int i = v.x & 3; i >= 0; i--) {
                turn(v.z, v);
                if (v.y > 3) turn(i, v);
            }
            data[0] = v + total;
            data[2] = ivec4(table[0], table[1], table[2], table[3]);
        })",
         500},
        // The inner function changes a copy of its argument.
        {R"(buffer Data { ivec4 data[4]; };
        int addTo(inout int x, int y) { x += y; return x - y; }
        int twice(int a, inout ivec4 v) {
            int b = a;
            v.x += addTo(b, 3);
            return b * v.y;
        }
        void work() {
            ivec4 v = data[1];
            int table[2] = int[](v.x, v.y * 3);
            int b = twice(v.w, v);
            table[v.y & 1] = b;
            b += twice(v.z, v);
            data[0] = v + b + table[b & 1];
        }
        void main() { work(); })",
         200},
        // Nothing changes it.
        {R"(buffer Data { ivec4 data[4]; };
        int table[4];
        int total;
        void turn(int a, inout ivec4 v) {
            int n = 0;
            while (true) {
                if (++n > (a & 3)) break;
            }
        }
        int f0(int a, inout ivec4 v, out int b) {
            b = a;
            int n = 0;
            do {
                turn(a, v);
            } while (n-- > 0);
            switch (data[0].z & 3) {
                case 0:
                    n = 0;
                    while (true) {
                        if (++n > (data[2].z & 3)) break;
                        for (int i = 0; i < 3; i++) total += i;
                    }
                    n = 0;
                    while (true) {
                        if (++n > (b & 3)) break;
                        for (int i = data[2].x & 3; i >= 0; i--) table[i] ^= a;
                    }
            }
            return v.x > v.y ? b : v.z;
        }
        void main() {
            int a = data[0].x, b = data[0].y;
            ivec4 v = data[1];
            total = 0;
            int n = 2;
            do {
                a = f0(v.y, v, b);
            } while (n-- > 0);
            data[1] = v;
        })",
         100},
        // Each function calls the next one at four places.
        {nested, 1000},
    };
    // The bindings are references into the table, so the long texts are not copied again.
    for (const auto& [text, leastFound] : programs) {
        // A new collection for each program keeps the finds of one from counting towards the
        // minimum of the next.
        ViewsByRoad all;
        // The views come back through the pointer, because they are needed twice below, for the
        // check and for the counts. The seed and the 4 are the same for each program, so the only
        // number that varies is the minimum from the table.
        viewCompute(text, {.seed = 1}, 4, &all);
        // A fatal failure inside a helper ends only that helper, so the test has to ask for it;
        // otherwise the checks below would go on with views that may be incomplete. This leaves
        // the whole test, and the programs after this one are not tried.
        if (HasFatalFailure()) return;
        // This form takes views that already exist, where the other tests hand over a stage and
        // programs.
        expectAllFound(all);
        // The minimum holds for each road by itself, so many finds on one cannot make up for few
        // on the other. The comparison is strict: with a minimum of 200, a count of 200 fails and
        // 201 passes. A failure does not end the loop, and the message names the road and the
        // program.
        for (const std::string road : {"optimised", "legacy"})
            EXPECT_GT(all[road].found, leastFound) << road << text;
    }
}

// The function and its caller compute the same expression, or nearly the same, into variables of
// the same name, and then the function changes its own. A value that both could share at first
// must not be taken for the caller's later on.
TEST(Debugger, FindsWhatCallerAndFunctionBothCompute) {
    // For a = 3, both x begin as 3. In turn, m[1] is the column (-2, 3), so x becomes -2 - 3 = -5,
    // while the x of main stays 3 and goes to result.x. Three times ^= a comes to the same as
    // once.
    expectAllFound(Stage::Compute, {R"(void turn(int a) {
            float x = float(a & 7);
            mat2 m = mat2(x, 1, -2, 3);
            for (int i = 0; i < 3; i++) {
                x = dot(m[a & 1], vec2(1, -1));
                result.y ^= a;
            }
        }
        void main() {
            int a = given.x;
            float x = float(a & 7);
            if ((given.y & 3) != 0) {
                if ((given.z & 3) == 0) return;
                turn(a);
            }
            result.x = int(x);
        })"},
                   kManyRuns);
    // Here n is (given.w + 1) & 7 in both functions, as + binds tighter than &. With given.x = 0,
    // given.z = 17 and given.w = 4, sum becomes 4 and added returns 4 ^ 3 = 7; the second call
    // adds 2 and returns 6 ^ 3 = 5, so passed is (10, 6, 0, 0). The rounds that add 1.5 to x come
    // after its last use and change no output.
    expectAllFound(Stage::Vertex, {R"(in ivec4 given;
        flat out ivec4 passed;
        int sum;
        int added(int a) {
            int n = given.w + 1 & 7;
            float x = sqrt(float(a));
            sum += int(x);
            for (int i = n & 3; i >= 0; --i) x += 1.5;
            return sum ^ 3;
        }
        void main() {
            sum = given.x;
            int n = given.w + 1 & 7;
            int a = added(given.z);
            a = added(a);
            passed = ivec4(a + n, sum, 0, 0);
            gl_Position = vec4(1);
        })"},
                   kManyRuns);
    // Both functions have a row whose first element is v.wzyx - 0.75, but only main multiplies the
    // second by 1.25. For v = (1, 2, 3, 4), main's row[0] is (3.25, 2.25, 1.25, 0.25), and turned
    // gives it back in the order yzwx, so color ends as (2, 1, 0, 3). What turned assigns to v has
    // no effect on that, since row was filled before.
    expectAllFound(Stage::Fragment, {R"(in vec4 place; flat in ivec4 given;
        layout(location = 0) out vec4 color; layout(location = 1) out ivec4 kind;
        vec4 turned(vec4 v) {
            vec4 row[2] = vec4[](v.wzyx - 0.75, v.yzwx);
            switch (given.w & 1) {
            case 0: kind.x = 1; break;
            default: if (given.x > 3) {
                kind.y ^= 5;
                v = floor(row[given.z & 1]);
            }
            }
            return row[1];
        }
        void main() {
            vec4 v = floor(place * 4.0);
            color = v;
            kind = given;
            vec4 row[2] = vec4[](v.wzyx - 0.75, v.yzwx * 1.25);
            v = floor(turned(color));
            v = floor(turned(row[0]));
            color = v;
        })"},
                   kManyRuns);
}

// A discard ends the whole shader and not just the function, so nothing after the call runs for
// that fragment. In the first program given.x = 1 makes a.x 3 in the first call, and then neither
// v nor u gets a value. Calls also write outputs and globals here, which main reads again or
// replaces.
TEST(Debugger, FindsVariablesAroundCallsInFragmentShaders) {
    // In the program with pass, x goes through two levels of inout. With pos.x = 0.3, the first
    // call makes both x and color.x 1, the second makes both 4, and main adds them to 8. In the
    // one with next(2, b, p), p is set before the discard is decided, and given.x = -1 takes two
    // rounds, because the first one makes b 0.
    const std::vector<std::string> fragments = {
        // The function may discard the fragment.
        R"(flat in ivec4 given; layout(location = 0) out ivec4 result;
        ivec4 cut(ivec4 a) {
            if (a.x == 3) discard;
            return a * given.y;
        }
        void main() {
            ivec4 v = cut(given * 3);
            ivec4 u = cut(given.wzyx ^ v);
            result = v + u;
            result ^= v * u;
        })",
        R"(flat in ivec4 given; layout(location = 0) out ivec4 result;
        int total;
        int cut(int a) {
            total += a;
            for (int i = given.x & 3; i >= 0; i--) total ^= a * i;
            if (a == 3) discard;
            if (a > 17) return total;
            return a * given.y;
        }
        void main() {
            total = 3;
            int v = cut(cut(given.y * 3));
            int u = cut(given.w ^ v);
            result = given * u;
            result ^= v * u;
            result += total;
        })",
        R"(layout(location = 0) flat in ivec4 given;
        int next(int a, inout int b, inout ivec2 p) {
            p = given.wz;
            if (a < given.x) discard;
            return ++b;
        }
        void main() {
            int a = given.x, b = a;
            ivec2 p = given.xy;
            mat2 m = mat2(a, 1, 1, 0.5);
            vec2 row = m[a & 1];
            for (int i = 0; i < 3; ++i)
                if (next(2, b, p) != 0) break;
            next(p.y, a, p);
        })",
        // The function changes an output.
        R"(in vec4 place;
        flat in ivec4 given;
        out vec4 color;
        float next(vec4 v) {
            if (given.x > 1) color *= place;
            return v.w > place.x ? place.y : place.z;
        }
        void main() {
            vec4 v = place * 0.5;
            color = v;
            float x = next(v) * 3.0;
            color = vec4(x, x, place.xy) * place.wzyx + place;
        })",
        R"(in vec4 pos;
        out vec4 color;
        float turn(vec4 v, inout float x) {
            if (x < v.y) v.z = floor(v.y * 4.0);
            x = floor(v.x * 4.0);
            color = floor(v * 4.0);
            return x;
        }
        float pass(vec4 v, inout float x) {
            return turn(v, x);
        }
        void main() {
            float x = pos.x;
            pass(pos, x);
            pass(color, x);
            color.x += x;
        })",
        // Nobody reads what the function changes.
        R"(flat in ivec4 given;
        layout(location = 0) out ivec4 result;
        int total;
        ivec2 turn(ivec4 a) {
            int n = given.x * total;
            if (n > 2) {
                n += given.y;
                a.xy -= given.wz * n;
            }
            ivec2 unread = a.xy;
            return given.zx * n;
        }
        void main() {
            total = 5;
            ivec4 v = given * 3;
            ivec2 turned = turn(v);
            total += turned.x;
            if (given.w > 9999) turned += turn(given.wzyx);
            result = v + turned.xyxy + total;
        })",
        // There are two calls on a line.
        R"(flat in ivec4 given, more;
        layout(location = 0) out ivec4 result;
        int rounds; ivec4 v; int row[4];
        int next(out int n, inout int x) {
            n = row[0];
            for (int i = 0; i < 3; ++i) {
                ++rounds;
                v = ivec4(given.xy, row[1], rounds);
            }
            return n;
        }
        void main() {
            rounds = 0; v = more;
            row = int[](given.x, given.y, given.z, given.w);
            if (row[rounds + given.x & 3] != 0) { result.x = next(row[2], row[1]); return; }
            int b = next(v.y, row[rounds + given.y & 3]) + next(row[1], row[rounds + given.z & 3]);
            result = ivec4(row[0], row[1], row[2], row[b & 3]);
        })",
    };
    // In the last program next(v.y, ...) writes the global v itself, and its out parameter n is
    // copied to v.y only afterwards. With given.x = 5 and given.y = 0, the function leaves 0 in
    // v.y, and the return replaces it with row[0] = 5. That input is also one that gets past the
    // early return, since (0 + 5) & 3 is 1 and row[1] is 0.
    expectAllFound(Stage::Fragment, fragments, kManyRuns);
}

}  // namespace
