// Where a debugger finds the variables of programs with arrays and structures.
#include "frontend/debugger_views.h"

namespace {

using frontend::Stage;

// Many of the indexes come from the input, so which element is meant is known only at run time. A
// mask keeps such an index inside the array, for negative input too: 6 & 3 is 2 and -1 & 3 is 3.
// Without it an input could reach past the end, where GLSL does not define the value. The mask has
// to fit the size: & 3 needs four elements, & 1 needs at least two elements, columns or
// components.
TEST(Debugger, FindsIndexedElements) {
    // In the first program given.x = 5 makes the index 5 & 3 = 1, so a becomes given.w. Some
    // indexes look variable but have one value: findMSB(4) is 2, so that write hits the third
    // element. In the first matrix program -4 & 1 is 0, so the first column changes. mat2 takes
    // its numbers by columns, here (x, 1) and (-1, 3), so m[0] becomes (1, 1) and m[1].x stays -1.
    // Where other[n & 1] is copied to itself, the array keeps its values whatever n is, though the
    // line still counts as a write.
    const std::vector<std::string> programs = {
        // The program only reads the element.
        R"(int table[4];
        void main() {
            int a = given.x, b = given.y;
            table = int[](given.z, given.w, 3, -4);
            a = table[a & 3];
            result = ivec4(a, b, b * 3, 7);
        })",
        R"(void main() {
            int a = given.x, b = given.y, total;
            int table[4] = int[](given.z, given.w, 3, -4);
            total = table[b & 3];
            result = ivec4(a, b, a ^ b, total);
        })",
        // It changes the element that it has read.
        R"(void main() {
            int a = given.x, c = a;
            ivec4 v = given;
            int t[2] = int[](a, 1);
            t[a & 1] = v.y | 2 | c;
            v = ivec4(t[1]);
            t[1] = 100;
            result.y += v.x;
        })",
        // It changes one component of the element.
        R"(ivec4 table[4];
        void main() {
            table = ivec4[](given, given.wzyx * 3, given ^ 5, given + given.y);
            table[given.y & 3].w = 0;
            int sum = given.z * 7;
            for (int i = given.x & 3; i >= 0; i--) sum ^= table[i].x;
            result = table[given.z & 3] + sum;
        })",
        R"(void main() {
            ivec4 a[3];
            a[0] = given;
            a[1] = given.wzyx + 3;
            a[2] = given * 5;
            a[given.x & 1].y = 7;
            int x = a[0].y;
            result = a[0] + a[2] * x;
        })",
        // It adds to the whole element.
        R"(ivec2 values[2];
        int five(int x) { return x * 5; }
        void main() {
            int i = given.x & 1, a = five(given.y);
            values[i] += result.xy;
            result = ivec4(a, values[0], i);
        })",
        // The index chooses a component.
        R"(void main() {
            ivec4 v = given;
            int key = v.z;
            v[v.x & 3] = key;
            int n = key * 5;
            result.x = n;
            result.y = key + n;
            int unread = v.z;
        })",
        // The index chooses a column of a matrix.
        R"(int table[4];
        void main() {
            table = int[](given.x, given.y, 1, -4);
            float x = given.z;
            mat2 m = mat2(x, 1, -1, 3);
            m[table[3] & 1] = vec2(m[0].y, 1);
            table[table[1] & 1] = table[1];
            result = ivec4(0, given.xy, table[0] - table[1] + int(x + m[1].x));
        })",
        R"(int put(int i) {
            float x = float(i & 7);
            mat2 m = mat2(x, 1, -2, given.y & 3);
            m[i & 1] = clamp(m * vec2(x, 1), -9.0, 9.0);
            return int(m[1].y);
        }
        void main() {
            int a = put(given.x);
            result.x = a + put(0) + put(1);
        })",
        // The index is always the same.
        R"(int table[4], total;
        void main() {
            ivec4 v = given;
            total = 0;
            table = int[](result.x, result.y, 3, -4);
            table[total & 3] = v.y + 3;
            given = v * v.y;
            result = ivec4(table[0], table[1], table[2], table[3]);
        })",
        R"(void main() {
            int table[4] = int[](given.x, given.y, given.z, result.x);
            int sum = given.x * 3;
            table[findMSB(4) & 3] = sum;
            sum *= given.w;
            result = ivec4(table[0], table[1], table[2], table[3]) * sum;
        })",
        R"(void main() {
            int table[4] = int[](given.x, given.y, given.z, result.x);
            int i = 0;
            table[i] = 7;
            given.x = 5;
            result = ivec4(table[0], table[1], table[2], table[3]);
        })",
        // The element is copied to itself.
        R"(int row[2], other[2];
        int copyRow() {
            other = row;
            return given.w;
        }
        void main() {
            row = int[](given.x, given.y);
            int n = copyRow();
            for (int i = given.x & 3; i > 0; i--) {
                other[n & 1] = other[n & 1];
                n = n * 5 + copyRow();
            }
            n *= 5;
            result = ivec4(row[0], other[given.z & 1], n, 0);
        })",
        R"(void main() {
            int row[2] = int[](given.x, given.y), other[2] = row;
            int n = given.z;
            for (int i = given.x & 3; i > 0; i--) {
                other[n & 1] = other[n & 1];
                n = n * 5 + i;
            }
            n *= 5;
            result = ivec4(row[0], row[1], n, 0);
            other = row;
            result.w = other[given.z & 1] + n;
        })",
        // Components of the elements are the same.
        R"(void main() {
            ivec4 a = given * 3, row[2] = ivec4[](a.xxxx, a.xxxx);
            if (given.w > 1) row[given.y & 1] = a.zzzz ^ 5;
            int n = given.z * 7;
            a = row[0];
            result = ivec4(row[1].z, row[given.w & 1].z, n, 0);
        })",
        R"(void main() {
            int a = given.x * 3, b = given.y * 5;
            ivec4 rows[2] = ivec4[](given, given.yxyx * 5);
            rows[a & 1] = given.wzwz * b;
            result = ivec4((rows[1] * 3).xy, rows[0].zw);
            result += rows[1].yxxy;
        })",
    };
    // These strings use given and result without declaring them, so the compute source has to get
    // both from elsewhere. Both must be ivec4 and writable: one program assigns given = v * v.y.
    // Several programs read result before they set it, so its starting value is an input as well.
    expectAllFound(Stage::Compute, programs);
}

// GLSL passes out and inout arguments by copy. The parameter is a variable of its own during the
// call, and its value goes back to the caller's element when the function returns. Until then the
// two can differ, and a debugger that stops inside the function has to tell them apart. The index
// of such an argument is worked out once, before the call, so a change that the function makes to
// the index variable does not move the write to another element.
TEST(Debugger, FindsElementsThatCallsChange) {
    // The program whose call always gets table[3] shows how fixed values hide. Anything from 0 to
    // 7 times 0.0 is 0, so f() gets a = 0 and sets table[3] to 0. It returns 1, and the do loop
    // runs twice, since n-- > 0 holds for n = 1 and fails for n = 0. So total is 1 and then 2, and
    // table[1] and table[2] get v.y. The argument v.wzyx is copied back as it came, so v is still
    // given, and result ends as (given.x, given.y, given.y, 0).
    const std::vector<std::string> programs = {
        // The function gets the whole array.
        R"(void change(inout int row[4]) {
            for (int i = given.y & 3; i >= 0; i--) {
                row[(given.x ^ i) & 3] = given.z * i;
            }
        }
        void main() {
            int row[4] = int[](given.w, given.x, given.y, given.z);
            change(row);
            result = ivec4(row[0], row[1], row[2], row[3]);
        })",
        R"(int total = 0;
        int one(inout int t[2]) { return 1; }
        void main() {
            int a = given.x;
            int t[2] = int[](a, 1);
            t = int[](one(t) & one(t), a);
            int d = one(t);
            result.w += a;
        })",
        // An index chooses the element that gets a value.
        R"(int table[2], others[4];
        int total;
        int last(int a, out int b) {
            b = a;
            for (int i = a & 3; i >= 0; i--) total ^= i * given.y;
            return others[others[total & 3] & 3];
        }
        void main() {
            table = int[](given.x, given.y);
            others = int[](given.z, given.y, 3, given.x);
            total = 0;
            int n = 2;
            do {
                total += last(total + n, table[given.w & 1]);
            } while (n-- > 0);
            result = ivec4(total, table[0], table[1], 1);
        })",
        R"(int table[4], total;
        int first(int a, out int b) {
            b = a;
            if ((total & 1) == 0) return bitCount(a ^ result.x);
            return ~a ^ result.y;
        }
        void main() {
            ivec4 v = given;
            total = v.x;
            table = int[](v.y, v.z, v.w, -4);
            total += first(v.x * 3, table[v.y & 3]);
            if ((total++ ^ result.x) > 2) {
                result.w = total;
                return;
            }
            result = ivec4(table[0], table[1], table[2] ^ table[3], total);
        })",
        // It is always the same one.
        R"(int total, table[4];
        int f(int a, inout ivec4 v, out int b) {
            b = a;
            result[v.w & 3] = v.z;
            return 1;
        }
        void main() {
            int n = 1;
            total = 0;
            ivec4 v = given;
            table = int[](given.x, given.y, 3, -4);
            do {
                total += f(int(clamp(float(given.x & 7) * 0.0, -9.0, 9.0)), v.wzyx, table[3]);
                table[total & 3] = v.y;
            } while (n-- > 0);
            result = ivec4(table[0], table[1], table[2], table[3]);
        })",
        // The element is a structure.
        R"(struct Pair { int key; ivec2 values; };
        int take(int a, inout Pair pair) {
            pair = Pair(a, given.xw);
            return pair.values.x;
        }
        void main() {
            int a = given.x, b = given.y;
            Pair pairs[2] = Pair[](Pair(b, given.xy), Pair(a, given.zw));
            a += take(a, pairs[b & 1]);
            result.z ^= pairs[1].values.x;
            result.y = a;
        })",
        // The call gets a component and the whole vector.
        R"(int one(inout int b, inout ivec4 v) { return v.xy == v.zw ? 1 : 2; }
        void main() {
            int a = given.x;
            ivec4 v = given + 1;
            int d = one(v[a & 3], v.wzyx);
            result.x = d;
            result.y = one(v.z, v.yxwz);
            result.z = one(a, v);
        })",
        // Two calls on a line get the same element.
        R"(int next(inout int a) {
            result.x = a ^ 5;
            return a;
        }
        void main() {
            int t[4] = int[](given.x, given.y, given.z, 7);
            int x = next(t[given.w & 3]) + next(t[given.w & 3]);
            result.y = x;
            result.z = t[0] + t[1] * 3 + t[2] * 7 + t[3];
        })",
        // The call changes a copy of the element.
        R"(int next(inout int x, int y) {
            x--;
            return y;
        }
        void main() {
            int a = given.x, b = given.y, c;
            int t[2] = int[](a, b);
            ivec4 v = given.xyxy;
            for (int i = 0; i < 1; ++i) v.x = a * b;
            if (v.x > a) {
                for (int i = 0; i < 1; ++i) {
                    c = t[a & 1];
                    v.x = a;
                    b = next(c, 1);
                }
            } else {
                v.z = next(c, 1);
            }
            result.x = c;
        })",
        // Two calls on a line each give an item its value.
        R"(struct Item { int key; ivec2 at; };
        Item items[2];
        int next(out Item item, int a) {
            item = Item(a, given.xy);
            return a ^ given.z;
        }
        void main() {
            items = Item[](Item(given.x, given.yz), Item(given.w, given.zx));
            int a = next(items[given.x & 1], next(items[given.w & 1], given.y));
            result = ivec4(a ^ items[0].key, items[1].at + items[0].at, items[1].key);
        })",
        // The second call reads what the first one has changed.
        R"(struct Item { int key; ivec2 at; };
        Item items[2];
        int total;
        int next(Item item, out ivec2 at) {
            at = item.at;
            for (int i = total & 3; i >= 0; i--) total += i ^ given.w;
            return at.x;
        }
        void main() {
            total = given.w;
            int n = given.x;
            items = Item[](Item(given.x ^ 5, given.yz ^ 7), Item(given.w, given.zx ^ 9));
            next(items[1], items[n & 1].at);
            next(items[n & 1], items[0].at);
            result = ivec4(items[1].at, items[0].key, total);
        })",
        // The call changes a member of an item, and its result is a key.
        R"(struct Item { int key; ivec2 at; };
        Item items[2];
        int next(out int a) { a = result.y; return given.x * 3; }
        void main() {
            items[0] = items[1] = Item(given.x, given.yz);
            items[0].key = next(items[given.x & 1].at[given.y & 1]);
            int n = given.w * 5;
            items = Item[](items[n & 1], items[1]);
            result = ivec4(n, items[0].at, items[1].key);
        })",
        // The call gets an item, and changes a vector beside it.
        R"(struct Item { int key; ivec2 at; };
        struct Box { Item items[2]; ivec4 v; };
        Box box;
        int first(Item b, out ivec4 a) {
            a = ivec4(box.v.xy, b.key, 2);
            return 1;
        }
        void main() {
            Item item = Item(result.x, result.yz);
            box = Box(Item[](item, item), given);
            box.v.w *= result.w;
            result.x = box.items[1].key;
            int n = first(box.items[result.y & 1], box.v);
            result = box.v + n;
        })",
        // The function's argument hides another box.
        R"(struct Item { int key; ivec2 at; };
        struct Box { Item items[2]; ivec4 v; };
        Box box, crate;
        int k;
        void change(inout Box box) {
            for (int i = k & 3; i > 0; i--) box.items[k & 1] = crate.items[0];
            crate = box;
            k += given.y;
            crate.v += box.v * k;
        }
        void main() {
            k = given.z;
            box = Box(Item[](Item(given.x, given.zw), Item(given.w, given.yx)), given * 3);
            for (int i = given.w & 3; i > 0; i--) {
                crate = box;
                for (int j = 0; j < 3; ++j) change(box);
                k ^= i;
            }
            result = crate.v;
        })",
    };
    // In the last program the parameter box hides the global one. Inside change(), crate = box
    // takes the parameter, and the global box gets its new items only on return. With k = 1,
    // given.y = 2 and 3 in each component of box.v, k becomes 3 and each component of crate.v
    // becomes 3 + 3 * 3 = 12, while box.v stays 3.
    expectAllFound(Stage::Compute, programs);

    // A long function gets the array and one of its elements.
    std::string flips = R"(int flip(int a, inout int b, inout int t[3]) {
            t[a & 1] ^= b;
)";
    // Each pass adds two source lines to the body of flip(), 24 in all, with a new name from x0 to
    // x11 because they share one scope. Twelve is an even number, so the changes to result.y
    // cancel out: with a = 5 it is XORed with 5 twelve times and ends as it began. An odd count
    // would make each call with a > 1 change the output.
    for (int i = 0; i < 12; ++i)
        flips += "int x" + std::to_string(i) + " = a < b ? t[0] : b;\nif (a > 1) result.y ^= a;\n";
    // This closes the function that the first string opened, so the three parts only compile
    // together. flip() returns a unchanged, so the first condition holds just when given.x is 0.
    // In flip(a, t[0], t) the parameter b is a copy of t[0], and t[a & 1] ^= b does not change it:
    // with a = 4 the parameter's t[0] becomes 4 ^ 4 = 0 while b stays 4. The mask & 1 never
    // reaches t[2], which stays 3.
    flips += R"(
            return a;
        }
        void main() {
            int a = given.x, b = given.y;
            int t[3] = int[](a, b, 3);
            if (flip(a, t[0], t) == 0) {
                flip(b, a, t);
                flip(a, a, t);
            }
            flip(t[b & 1], b, t);
            flip(flip(a, b, t), b, t);
            if (flip(t[a & 1], b, t) == a) t[b & 1] = a;
        })";
    // With given.x = 0 and given.y = 6, t starts as (0, 6, 3). The first call returns 0, so both
    // calls in the branch run, and they XOR with 0. The call with t[b & 1] makes t[0] 6. The
    // nested pair makes it 0 and then 6 again, since the same XOR twice cancels out. The last call
    // gets a = 6, makes t[0] 0 and returns 6, which is not 0, so the final assignment is skipped.
    expectAllFound(Stage::Compute, {flips});
}

TEST(Debugger, FindsMembersOfStructures) {
    // The shift binds tighter than the mask, so key >> 1 & 1 means the second bit of key. With key
    // = 2, the line with += 3 changes pairs[0].values[1] from (2, 2) to (5, 5) and leaves both
    // keys at 2. Then n is 10, result.x is 12, and unread is also 2 + 10 = 12. In the program with
    // least(), values is given.yz, so its y is given.z: an input of (3, 9, 5, 0) compares 3 with 5
    // and returns 3.
    const std::vector<std::string> programs = {
        // Two lines read the same item.
        R"(struct Item { int key; ivec2 at; };
        Item items[2];
        void main() {
            items = Item[](Item(given.x, given.yz), Item(given.w, given.zx));
            int n = items[given.x & 1].at.x;
            ivec2 v = items[given.x & 1].at;
            result.x = n;
            int product = v.x * n;
            result.x = n;
            product = given.y;
            result.y = product;
        })",
        // The structure begins with an array.
        R"(struct Pair { ivec2 values[2]; int key; };
        void main() {
            Pair pair = Pair(ivec2[](given.xy, given.zw), given.x);
            result.x = pair.values[given.z & 1].y;
            result.y = pair.key;
        })",
        // Its vector gets what its items have.
        R"(struct Item { int key; ivec2 at; };
        struct Box { Item items[2]; ivec4 v; };
        buffer More { ivec4 data; };
        Box box;
        void main() {
            box = Box(Item[](Item(given.x, given.yz), Item(given.z, given.wx)), data);
            if ((given.x & 3) == 0) box.v -= given;
            box.v = ivec4(box.items[given.w & 1].at ^ given.z, box.items[1].at);
            result = box.v ^ 0;
        })",
        // The structure is an argument.
        R"(int total = 0;
        struct Pair { int key; ivec2 values; };
        int least(Pair pair) {
            if (pair.key < pair.values.y) return pair.key;
            return pair.values.y;
        }
        void main() {
            Pair pair = Pair(given.x, given.yz);
            result.x = least(pair);
        })",
        // An index chooses what changes beside the key.
        R"(struct Pair { int key; ivec2 values[2]; } pairs[2];
        void main() {
            int key = given.z;
            pairs[0] = pairs[1] = Pair(key, ivec2[](ivec2(1), ivec2(2)));
            pairs[key & 1].values[key >> 1 & 1] += 3;
            int n = key * 5;
            result.x = key + n;
            int unread = pairs[1].key + n;
        })",
        R"(struct Pair { int key, count; } pairs[2];
        void main() {
            pairs = Pair[](Pair(given.x, given.y), Pair(given.z, given.w));
            pairs[given.x & 1].count++;
            for (int i = given.y & 3; i > 0; i--) {
                pairs[i & 1].key = given.w;
                pairs = pairs;
            }
            result = ivec4(pairs[0].key, pairs[0].count, pairs[1].key, pairs[1].count);
        })",
        // An index chooses the pair whose key changes.
        R"(struct Pair { int key, count; } pairs[2];
        void main() {
            int n = given.w * 3;
            pairs = Pair[](Pair(given.x, n), Pair(given.y, n));
            pairs[given.y & 1].key = given.z;
            int m = given.x * 5;
            result.x = n + m;
            pairs = pairs;
            pairs = Pair[](Pair(m, m), Pair(n, m));
            result.y = n + pairs[given.z & 1].key + pairs[given.w & 1].count;
        })",
        // An index chooses the item that is replaced.
        R"(struct Item { int key; ivec2 at; };
        Item items[2];
        int next(int n) {
            for (int i = n & 3; i >= 0; --i) result.x ^= n * i;
            return n * 3;
        }
        void main() {
            items = Item[](Item(given.x, given.yz), Item(given.w, given.zx));
            int n = next(given.x);
            result.z = items[n & 1].key;
            items[given.z & 1] = Item(given.w, given.xy * 5);
            n = next(given.y);
            result.y = items[0].key ^ items[1].at.y ^ n;
        })",
    };
    // In the last program next() changes result.x as well as returning a value. With given.x = 2
    // it runs for i = 2, 1 and 0, XORs result.x with 4, 2 and 0, and returns 6. Then 6 & 1 is 0,
    // so result.z gets items[0].key, which is 2. The loop includes 0, so it runs at least once for
    // every input.
    expectAllFound(Stage::Compute, programs);
}

// Assignment copies a structure by value, so both sides hold equal members at first and then
// change on their own. The fragment and vertex programs declare their own inputs and outputs. In
// the fragment program case 3 has no break and falls into box = box, right after an item has
// changed. That needs given.x & 3 to be 0, given.w above 2 and given.z & 3 to be 3, as in (4, 1,
// 7, 3): items[1] becomes Item(7, (4, 1)) and result is (7, 35, 4, 7). Few inputs get there, and
// that call passes kManyRuns.
TEST(Debugger, FindsMembersOfCopiedStructures) {
    // In the first program (given.x << 1) + given.x is given.x * 3, so p.x equals a without being
    // the same variable: 2 gives 4 + 2 = 6. Where pairs are copied to each other, both keys start
    // equal and nothing sets one alone, so pairs[0].key - pairs[1].key stays 0 whichever way a
    // copy goes. The while loop makes at most data[0].x passes, since ++n > a ends it, so a large
    // input there makes a long run. Its index adds first and masks last, and atomicAdd gives the
    // value from before the addition.
    const std::vector<std::string> programs = {
        // The structure is copied there and back.
        R"(void main() {
            int a = given.x * 3, b = given.y * 5;
            struct Pair { int x, y; };
            Pair p = Pair((given.x << 1) + given.x, b), q;
            result.x = a ^ b;
            q = p;
            result.y = a * q.y;
            p = q;
            result.z = p.y - a;
            result.w = a;
        })",
        // Both choices are the same item.
        R"(struct Item { int key; ivec2 at; };
        Item item, other;
        void change(int i) {
            if ((given.y >> i & 1) == 0) {
                item.key = result.y;
                other = (given.z >> i & 1) == 0 ? item : item;
            }
        }
        void main() {
            int n = given.x;
            item = other = Item(given.x ^ 5, given.yz);
            for (int i = n & 3; i > 0; i--) {
                n = other.key;
                change(i);
            }
            n = given.y;
            result = ivec4(item.key, item.at, n);
        })",
        // An index chooses the pair that gets a copy.
        R"(struct Pair { int key; ivec2 values[2]; } pairs[2];
        void main() {
            int key = given.z;
            pairs[0] = pairs[1] = Pair(key, ivec2[](ivec2(1), ivec2(2)));
            pairs[key & 1] = pairs[1];
            int n = key * 5;
            result.x = key + n;
            int unread = pairs[0].key + n;
        })",
        R"(buffer Data { ivec4 data[4]; };
        struct Pair { int key; ivec2 values[2]; };
        Pair pairs[2];
        int copyPair(int a) {
            pairs[a & 1] = pairs[a >> 1 & 1];
            return a;
        }
        void main() {
            int a = data[0].x, b = data[0].y, total = 0;
            ivec4 v = data[1];
            pairs[0] = pairs[1] = Pair(data[0].z, ivec2[](data[3].xy, data[3].zw));
            pairs[total & 1] = pairs[v.w & 1];
            for (int i = 0; i < 3; i++) {
                a = copyPair(a);
                pairs[a & 1].values[b & 1] += v.yw;
            }
            data[0] = ivec4(a, b, total, pairs[0].key - pairs[1].key);
            data[3].xy = pairs[0].values[0] ^ pairs[1].values[1];
        })",
        R"(buffer Data { ivec4 data[4]; };
        struct Pair { int key; ivec2 values[2]; };
        Pair pairs[2];
        void main() {
            int a = data[0].x, b = data[0].y;
            ivec4 v = data[1];
            pairs[0] = pairs[1] = Pair(data[0].z, ivec2[](data[3].xy, data[3].zw));
            int n = 0;
            while (true) {
                if (++n > a) break;
                if (a > v[b & 3]) {
                    v.zx = data[0].xy;
                    v[0] = pairs[1].key;
                    if (any(greaterThan(false == (a < b) ? -v.ywww : v, v))) break;
                }
                pairs[a + atomicAdd(data[1].y, a) & 1] = pairs[0];
            }
        })",
        // The boxes are copied to each other, and to themselves.
        R"(struct Item { int key; ivec2 at; };
        struct Box { Item items[2]; ivec4 v; int n; };
        Item item, other;
        Box box, crate;
        ivec4 turn(int k) {
            other = item;
            box.v.x++;
            return given.zwzx;
        }
        void main() {
            item = Item(given.x, given.yz);
            other = Item(given.y, given.zw);
            box = Box(Item[](item, other), given, given.w);
            crate = box;
            if ((given.x & 1) == 0) {
                if ((given.y & 3) != 0)
                    for (int i = given.z & 3; i > 0; i--) {
                        crate.v += crate.v;
                        box.v = turn(i);
                        box = box;
                    }
                box = crate;
            }
            crate.items[0] = other;
            crate = crate;
            { Item old = item; item = other; other = old; }
            box = Box(crate.items, box.v, 1);
            result = ivec4(item.key, box.items[1].at, 1);
        })",
    };
    // In the last program an odd given.x skips the outer branch. Then crate.items[0] gets other,
    // crate is copied to itself, and item and other change places through old, which exists only
    // inside its braces. The new box takes its items from crate, so result is (given.y, given.z,
    // given.w, 1).
    expectAllFound(Stage::Compute, programs);
    // An item changes in one case, and the next one copies the box to itself.
    expectAllFound(Stage::Fragment, {R"(flat in ivec4 given;
        layout(location = 0) out ivec4 result;
        struct Item { int key; ivec2 at; };
        struct Box { Item items[2]; int n; } box;
        void main() {
            box = Box(Item[](Item(given.x, given.zw), Item(given.y, given.yz)), given.z);
            switch (given.x & 3) {
                case 0:
                    if (given.w > 2) {
                        switch (given.z & 3) {
                            case 3: box.items[given.y & 1] = Item(given.z, given.xy);
                            default: box = box;
                        }
                    }
                    break;
                default: --box.n;
            }
            result = ivec4(box.n, box.n * 5, box.items[0].key, box.items[1].key);
        })"},
                   kManyRuns);
    // An index chooses the structure in memory.
    expectAllFound(Stage::Vertex, {R"(struct Wave { vec2 direction; float amplitude, frequency; };
        layout(binding = 0) uniform Water { Wave waves[4]; };
        layout(location = 0) in ivec3 place;
        layout(location = 0) out vec3 moved;
        void main() {
            Wave wave = waves[place.x & 3];
            moved = vec3(wave.direction * wave.frequency, wave.amplitude);
            gl_Position = vec4(wave.amplitude * wave.frequency);
        })"});
    // Both assignments go into the same place in the source, under v.x > 2, and neither can make
    // the keys differ: the first changes a vector, the second copies between pairs with equal
    // keys. So v.w ends as 0, but only after passed has taken v. With given = (5, 3, 8, 0), the
    // first one adds (3, 0) to pairs[0].values[1], which becomes (6, 0). Then v.x is 8, v.y is 3 ^
    // 8 = 11, and passed is (8, 11, 8, 0).
    for (const std::string assignment :
         {"pairs[v.w & 1].values[v.y & 1] += v.yw;", "pairs[v.w & 1] = pairs[v.y & 1];"})
        expectAllFound(Stage::Vertex, {R"(in ivec4 given;
            flat out ivec4 passed;
            struct Pair { int key; ivec2 values[2]; };
            Pair pairs[2];
            void main() {
                ivec4 v = given;
                pairs[0] = pairs[1] = Pair(v.z, ivec2[](v.xy, v.yw));
                if (v.x > 2) {
                    )" + assignment + R"(
                    v.x += 3;
                }
                v.y ^= v.x;
                passed = v;
                v.w = pairs[0].key - pairs[1].key;
                gl_Position = vec4(1);
            })"});
}

}  // namespace
