// Where a debugger finds the variables of random kernels, and whether these have their values
// there.
//
// A twin of each kernel runs first, which has the same lines and also notes down what each variable
// is on them.
#include <gmock/gmock.h>

#include <algorithm>
#include <map>
#include <optional>
#include <random>
#include <set>
#include <sstream>

#include "bed/legacy/kernel.h"
#include "bed/nur/passes.h"
#include "bed/option_word.h"
#include "bed/program/debugger.h"
#include "bed/program/variable_parts.h"
#include "bed/seeds.h"
#include "bed/watch.h"
#include "opencl.h"

using namespace tzc;

namespace {

constexpr uint32_t kItems = 4, kOutputs = 3, kLogWords = 1 << 16;
// Of all loops that a work item may come through, in the kernel and what that calls.
constexpr uint32_t kMaxRounds = 512;

constexpr char kLog[] =
    "void note(global uint* log, uint what, uint word) {"
    " const uint end = log[0] + 2;"
    " if (end < LOG_WORDS) { log[0] = end; log[end - 1] = what; log[end] = word; } }\n"
    "#define IS(id, word) note(log, __LINE__ << 20 | id, word),\n"
    "#line 1\n";

struct Variable {
    std::string name, scalar;  // a part of another variable has a name as "q.x" or "t[0]"
    uint32_t count;            // of components
    uint32_t line = 0;
    bool isArgument = false;
    // Lines of blocks that declare another one of the name later, which a query by name finds
    // there.
    std::vector<std::pair<uint32_t, uint32_t>> hidden = {};

    std::string type() const { return count == 1 ? scalar : scalar + std::to_string(count); }
    bool isFloat() const { return scalar == "float"; }
    bool isPointer() const { return scalar.ends_with('*'); }
    bool isHiddenAt(uint32_t place) const {
        return std::ranges::any_of(hidden, [&](const auto& lines) {
            return lines.first <= place && place < lines.second;
        });
    }
    std::string owner() const { return name.substr(0, name.find_first_of(".[")); }
    bool isMember() const { return name.find('.') != std::string::npos; }
    uint32_t place() const { return name.ends_with(".y") || name.ends_with("[1]"); }
    // Of the words that hold a component.
    uint32_t words() const { return scalar.ends_with("long") ? 2 : 1; }
    uint32_t mask() const {
        return scalar.ends_with("char") ? 0xff : scalar.ends_with("short") ? 0xffff : UINT32_MAX;
    }
};

class KernelWriter {
  public:
    // With chances, each condition and each result also depends on a number of its own, which an
    // argument has for each work item, another one for each round of a loop and each call. So all
    // ways are taken, and only copies are always equal.
    explicit KernelWriter(uint32_t seed, bool hasChances = true)
        : random_(seed), hasChances_(hasChances) {
        const std::string chances = hasChances ? ", constant int* chances" : "";
        line("typedef struct { int x; float y; } Pair;");
        for (const uint32_t count = below(2); functions_ < count; ++functions_) {
            beginFunction();
            declare("a", "int", 1);
            declare("b", "float", 1);
            line("int f" + std::to_string(functions_) + "(int a, float b" + chances +
                 "$, global uint* log$) {");
            statements(1 + below(2));
            line(see() + "return " + result("int") + "; }");
        }
        beginFunction();
        std::string arguments;
        for (const auto& [name, scalar, count] : {std::tuple{"out", "global int*", 1},
                                                  {"n", "int", 1},
                                                  {"s", "float", 1},
                                                  {"u", "uint", 1},
                                                  {"v", "int", 4},
                                                  {"k", "short", 1},
                                                  {"l", "long", 1}}) {
            declare(name, scalar, count);
            arguments += variables.back().type() + " " + name + ", ";
        }
        for (const uint32_t id : scope_) variables[id].isArgument = true;
        arguments.resize(arguments.size() - 2);
        line("kernel void run(" + arguments + chances +
             "$, global uint* log$) {$ log += get_global_id(0) * LOG_WORDS;$" +
             (hasChances ? " chances += get_global_id(0);" : ""));
        line("local int shared[" + std::to_string(kItems) + "];");
        newVariable("id", "int", 1, [] { return "get_global_id(0)"; });
        id_ = scope_.back();
        const uint32_t out = scope_[0];
        newVariable("p", "global int*", 1, [&] {
            return component(out) + " + " + std::to_string(kOutputs) + " * " + component(id_);
        });
        const uint32_t place = scope_.back();
        for (uint32_t i = 0; i < kOutputs; ++i) {
            statements(1 + below(2));
            if (below(4) == 0) exchange();
            line(see() + component(place) + "[" + std::to_string(i) + "] = " + result("int") + ";");
        }
        line("}");
    }

    std::string text() const { return textWith(0); }
    std::string twin() const { return kLog + textWith(1); }

    std::vector<Variable> variables;          // by id
    std::map<uint32_t, uint32_t> conditions;  // by the first line that each decides about
    uint32_t chanceCount = 0;

  private:
    // What only the twin has stands between two dollars.
    std::string textWith(size_t twins) const {
        std::istringstream pieces(text_);
        std::string all, piece;
        for (size_t i = 0; std::getline(pieces, piece, '$'); ++i)
            if (i % 2 <= twins) all += piece;
        return all;
    }

    uint32_t below(uint32_t count) { return random_() % count; }
    template <class T>
    const T& oneOf(const std::vector<T>& all) {
        return all[below(all.size())];
    }

    void beginFunction() {
        scope_.clear();
        own_.clear();
    }
    void line(const std::string& code) {
        text_ += code + "\n";
        ++line_;
    }

    // ---- variables

    uint32_t declare(const std::string& name, const std::string& scalar, uint32_t count) {
        // The name hides the outer one of the same.
        std::erase_if(scope_, [&](uint32_t other) {
            const bool isSame = variables[other].name == name;
            if (isSame) variables[other].hidden.emplace_back(blockLine_, line_);
            return isSame;
        });
        own_.insert(name);
        variables.push_back({name, scalar, count, line_});
        scope_.push_back(variables.size() - 1);
        return scope_.back();
    }
    // Calls given() for its text, which does not see the variable. A block has each name once.
    template <class Given>
    void newVariable(const std::string& name, const std::string& scalar, uint32_t count,
                     const Given& given) {
        if (own_.contains(name)) return;
        const std::string before = see();
        const uint32_t id = declare(name, scalar, count);
        scope_.pop_back();
        const std::string value = given();
        scope_.push_back(id);
        line(before + variables[id].type() + " " + name + " = " + value + ";" + see());
    }
    // A structure or an array, whose members do not see each other either.
    void newPair(bool isStruct) {
        const std::string name = isStruct ? "q" : "t";
        if (!own_.insert(name).second) return;
        const std::string before = see();
        const uint32_t a = declare(name + (isStruct ? ".x" : "[0]"), "int", 1);
        const uint32_t b = declare(name + (isStruct ? ".y" : "[1]"), isStruct ? "float" : "int", 1);
        scope_.resize(scope_.size() - 2);
        const std::string first = result("int"), second = result(isStruct ? "float" : "int");
        scope_.insert(scope_.end(), {a, b});
        line(before + (isStruct ? "Pair q" : "int t[2]") + " = {" + first + ", " + second + "};" +
             see());
    }
    // What each variable is now.
    std::string notes() const {
        std::string all;
        for (const uint32_t id : scope_) {
            const Variable& variable = variables[id];
            for (uint32_t i = 0; i < variable.count; ++i)
                for (uint32_t word = 0; word < variable.words(); ++word)
                    all += "IS(" + numberOf(id, i, word) + ", " +
                           (variable.isFloat() ? "as_uint" : "(uint)") + "(" + component(id, i) +
                           (word ? " >> 32" : "") + ")) ";
        }
        return "$" + all + "$";
    }
    std::string see() const { return notes() + "$(void)0; $"; }
    std::string component(uint32_t id, uint32_t i = 0) const {
        const Variable& variable = variables[id];
        return variable.name + (variable.count > 1 ? std::string(".") + "xyzw"[i] : "");
    }
    std::string numberOf(uint32_t id, uint32_t i, uint32_t word) const {
        return std::to_string(16 * id + variables[id].words() * i + word);
    }
    std::vector<uint32_t> numbers() const {
        std::vector<uint32_t> ids;
        for (const uint32_t id : scope_)
            if (!variables[id].isPointer()) ids.push_back(id);
        return ids;
    }

    // ---- values

    std::string chance() { return "chances[" + std::to_string(kItems * chanceCount++) + "]"; }
    // Has a chance unless it is a constant or a copy.
    std::string result(const std::string& scalar) {
        const std::string text = value(scalar);
        return isCopy_ ? text : mixed(scalar, text);
    }
    std::string mixed(const std::string& scalar, const std::string& text) {
        if (!hasChances_) return text;
        if (scalar == "float") return "(" + text + " + (float)(" + chance() + " & 1023))";
        return "(" + text + " ^ " + (scalar == "long" ? "(long)" + chance() + " << 16" : chance()) +
               ")";
    }
    std::string condition() {
        const std::string text = value("int") + " > " + value("int");
        return hasChances_ ? "(" + text + ") != ((" + chance() + " & 3) == 0)" : text;
    }
    std::string value(const std::string& scalar) {
        if (++depth_ > 2 || below(3) == 0) {
            --depth_;
            return leaf(scalar);
        }
        const std::string a = value(scalar);
        const bool isCopy = isCopy_;
        const std::string b = value(scalar);
        std::string made;
        if (scalar == "float") {
            const std::string minus = a == b ? " + " : " - ";  // else it is 0
            made = oneOf<std::string>(
                {a + " + " + b, a + minus + b, a + " * 0.5f", "fmax(" + a + ", " + b + ")"});
        } else if (functions_ && scalar == "int" && below(4) == 0) {
            made = "f" + std::to_string(below(functions_)) + "(" + (isCopy ? a : mixed(scalar, a)) +
                   ", " + result("float") + (hasChances_ ? ", &" + chance() : "") + "$, log$)";
        } else {
            const bool isLong = scalar == "long";
            made = oneOf<std::string>({a + " + " + b, a + " - " + b, a + " ^ " + b, a + " >> 2",
                                       isLong ? a + " | " + b : a + " * " + b,
                                       isLong ? a + " << 9" : a + " / 3",
                                       a + " < " + b + " ? " + b + " : " + a});
        }
        --depth_;
        isCopy_ = false;
        return "(" + made + ")";
    }
    std::string leaf(const std::string& scalar) {
        const std::string number = std::to_string(1 + below(9));
        isCopy_ = true;
        if (below(5) == 0) return scalar == "float" ? number + ".5f" : number;
        const uint32_t id = oneOf(numbers());
        const Variable& variable = variables[id];
        const std::string part = component(id, below(variable.count));
        if (variable.scalar == scalar) return part;
        isCopy_ = scalar != "float" && !variable.isFloat();
        // Numbers that every float has.
        if (scalar == "float") return "(float)(" + part + " & 1023)";
        return variable.isFloat() ? "(" + part + " > " + number + ")" : "(" + scalar + ")" + part;
    }
    std::string vectorOf(const std::string& scalar, uint32_t count) {
        if (count == 1) return result(scalar);
        std::string parts;
        for (uint32_t i = 0; i < count; ++i) parts += (i ? ", " : "") + result(scalar);
        return "(" + Variable{"", scalar, count}.type() + ")(" + parts + ")";
    }

    // ---- statements

    void statements(uint32_t count) {
        while (count--) statement();
    }
    void block(const std::string& head, const std::string& tail = "}") {
        const std::vector<uint32_t> outer = scope_;
        const std::set<std::string> own = std::exchange(own_, {});
        const uint32_t blockLine = std::exchange(blockLine_, line_);
        line(head + " {");
        statements(1 + below(2));
        line(see() + tail);
        blockLine_ = blockLine;
        scope_ = outer;
        own_ = own;
    }
    void statement() {
        const uint32_t kind = below(blocks_ < 2 ? 10 : 7);
        if (kind < 3) {
            if (below(3) == 0) return newPair(below(2));
            const std::string scalar =
                oneOf<std::string>({"int", "uint", "float", "char", "ushort", "long"});
            const uint32_t count = oneOf<uint32_t>({1, 1, 1, 2, 4});
            return newVariable(oneOf<std::string>({"a", "b", "c", "d", "e", "g", "h"}), scalar,
                               count, [&] { return vectorOf(scalar, count); });
        }
        ++blocks_;
        if (kind < 7) {
            const uint32_t id = oneOf(numbers());
            const Variable& variable = variables[id];
            if (id != id_ && variable.name != "i") {
                const uint32_t part = below(variable.count);
                const bool isWhole = below(2);
                line(see() + (isWhole ? variable.name : component(id, part)) + " = " +
                     (isWhole ? vectorOf(variable.scalar, variable.count)
                              : result(variable.scalar)) +
                     ";" + see());
            }
        } else if (kind == 7) {
            const uint32_t own = line_;
            conditions[line_ + 1] = own;
            block(see() + "if (" + condition() + ")");
            if (below(2)) {
                conditions[line_ + 1] = own;
                block("else");
            }
        } else {
            const std::vector<uint32_t> outer = scope_;
            const std::string before = see();
            const uint32_t blockLine = std::exchange(blockLine_, line_);
            const uint32_t id = declare("i", "int", 1);
            block(before + "for (int i = 0; " + notes() + component(id) + " < " +
                  std::to_string(1 + below(3)) +
                  (below(2) ? " + (" + mixed("int", leaf("int")) + " & 1)" : "") + "; ++i" +
                  (hasChances_ ? ", chances += " + std::to_string(kItems) : "") + ")");
            blockLine_ = blockLine;
            scope_ = outer;
        }
        --blocks_;
    }
    // With the neighbour, which has a number of its own.
    void exchange() {
        line("barrier(CLK_LOCAL_MEM_FENCE);");
        line(see() + "shared[" + component(id_) + "] = " + mixed("int", value("int")) + ";");
        line("barrier(CLK_LOCAL_MEM_FENCE);");
        newVariable(oneOf<std::string>({"x", "y", "z"}), "int", 1,
                    [&] { return "shared[" + component(id_) + " ^ 1]"; });
    }

    std::mt19937 random_;
    bool hasChances_;
    bool isCopy_ = false;  // what value() has given
    std::string text_;
    std::vector<uint32_t> scope_;  // what can be named
    std::set<std::string> own_;    // the names that the block has declared
    uint32_t line_ = 1, blockLine_ = 1;
    uint32_t functions_ = 0, depth_ = 0, blocks_ = 0, id_ = 0;
};

// What the twin has noted of a work item: by line and component, 16 to a variable.
using Past = std::map<std::pair<uint32_t, uint32_t>, std::set<uint32_t>>;

Past pastOf(std::span<const uint32_t> log) {
    Past past;
    for (uint32_t at = 1; at < log[0]; at += 2)
        past[{log[at] >> 20, log[at] & 0xfffff}].insert(log[at + 1]);
    return past;
}

class Session {
  public:
    Session(const KernelWriter& source, const Kernel& kernel)
        : source_(source),
          kernel_(kernel),
          info_(ztSHADER_GetDebugInfo(kernel.shader())),
          lines_(linesOf(kernel.code(), info_)) {}

    std::string compare(std::span<const uint32_t> log, std::vector<KernelArgument>& arguments,
                        const KernelRange& range) {
        past_.clear();
        for (uint32_t item = 0; item < kItems; ++item) {
            if (log[item * kLogWords] + 3 >= kLogWords) return "the log is full";
            past_.push_back(pastOf(log.subspan(item * kLogWords, kLogWords)));
        }
        currentWatch.machine = [&](uint32_t pc, const McMachine& thread, const McMachine& group) {
            if (error_.empty() && lines_[pc])
                look(pc, lines_[pc], past_.at(&thread - &group), thread, group);
        };
        kernel_.run(arguments, range);
        currentWatch = {};
        return error_;
    }

    uint32_t found = 0;  // components, at all stops

  private:
    void look(uint32_t pc, uint32_t line, const Past& past, const McMachine& thread,
              const McMachine& group) {
        std::map<std::string, uint32_t> visible;
        for (uint32_t id = 0; id < source_.variables.size(); ++id)
            if (past.contains({line, 16 * id})) visible[source_.variables[id].name] = id;
        const auto entries = variablesAt(info_, line);
        for (const auto& [name, id] : visible) {
            const Variable& variable = source_.variables[id];
            const auto entry = entries.find(variable.owner());
            if (entry == entries.end() || variable.isHiddenAt(line)) continue;
            const std::vector<VariablePart> parts = partsOf(info_, *entry->second);
            for (uint32_t i = 0; i < variable.count * variable.words(); ++i) {
                // The low words come first.
                const uint32_t part = i / variable.words();
                const uint32_t index =
                    variable.place() + i % variable.words() * variable.count + part;
                const auto place =
                    index < parts.size() ? placeOf(pc, variable, parts[index]) : std::nullopt;
                std::string text;
                if (place)
                    text = compare(variable, {line, 16 * id + i}, past,
                                   wordAt(*place, parts[index].index,
                                          channelOf(parts[index], *place), thread, group));
                else if (!mayLack(variable, line, parts[index]))
                    text = " has no place";
                if (!text.empty())
                    error_ = "pc " + std::to_string(pc) + ", line " + std::to_string(line) + ": " +
                             name + "." + "xyzw"[part] + text;
            }
        }
    }
    std::optional<TZC_DI_VARIABLE_LOCATION> placeOf(uint32_t pc, const Variable& variable,
                                                    const VariablePart& part) {
        const auto [known, isNew] = places_.try_emplace({pc, &variable});
        std::vector<TZC_DI_VARIABLE_LOCATION>& places = known->second;
        if (isNew) places = placesOf(info_, pc, variable.owner().c_str());
        if (part.location >= places.size()) return {};
        const TZC_DI_VARIABLE_LOCATION& place = places[part.location];
        const bool isFound =
            place.regFirst != TZC_DI_NONE && place.channelMask >> channelOf(part, place) & 1;
        return isFound ? std::optional(place) : std::nullopt;
    }
    // An argument has no place when no code is left that reads it.
    bool mayLack(const Variable& variable, uint32_t line, const VariablePart& part) {
        if (variable.line == line) return true;
        for (uint32_t pc = 0; pc < lines_.size(); ++pc)
            if (placeOf(pc, variable, part)) return false;
        return variable.isArgument;
    }
    std::string compare(const Variable& variable, std::pair<uint32_t, uint32_t> where,
                        const Past& past, uint32_t now) {
        ++found;
        // Where a loop declares it, its place has what another round has left.
        if (variable.line == where.first) return "";
        std::string text = " has " + show(variable, now) + " and is";
        const auto isOne = [&](uint32_t value) { return !((value ^ now) & variable.mask()); };
        for (const uint32_t value : past.at(where)) {
            if (isOne(value)) return "";
            text += " " + show(variable, value);
        }
        // The machine may come to such a line though its condition does not hold, and change
        // nothing there.
        const auto condition = source_.conditions.find(where.first);
        if (condition == source_.conditions.end()) return text;
        const auto before = past.find({condition->second, where.second});
        return before != past.end() && std::ranges::any_of(before->second, isOne) ? "" : text;
    }
    static std::string show(const Variable& variable, uint32_t bits) {
        return variable.isFloat() ? std::to_string(std::bit_cast<float>(bits))
                                  : std::to_string(static_cast<int32_t>(bits));
    }

    const KernelWriter& source_;
    const Kernel& kernel_;
    const TZC_DI_CONTEXT* info_;
    const std::vector<uint32_t> lines_;  // by pc
    std::map<std::pair<uint32_t, const Variable*>, std::vector<TZC_DI_VARIABLE_LOCATION>> places_;
    std::vector<Past> past_;  // by work item
    std::string error_;
};

std::vector<KernelArgument> argumentsOf(uint32_t seed, bool hasChances, uint32_t chanceCount) {
    std::mt19937 random(seed);
    // A small one would be the same as a short integer.
    const auto number = [&] {
        const uint32_t word = random();
        return static_cast<int32_t>(hasChances ? word : word % 200 - 100);
    };
    std::vector<KernelArgument> arguments = {std::vector<int32_t>(kItems * kOutputs),
                                             std::vector{number()},
                                             std::vector{static_cast<float>(number() % 400) / 4},
                                             std::vector{number()},
                                             std::vector{number(), number(), number(), number()},
                                             std::vector{static_cast<int16_t>(number())},
                                             std::vector{int64_t{number()} << 32 | number()}};
    if (hasChances) {
        std::vector<uint32_t> chances(kItems * (3 * chanceCount + kMaxRounds));
        std::ranges::generate(chances, random);
        arguments.emplace_back(chances);
    }
    return arguments;
}

void expectTrueValues(uint32_t seed, bool hasChances = true) {
    constexpr uint32_t kRuns = 3;
    constexpr KernelRange kRange = {{kItems, 1, 1}, {kItems, 1, 1}};
    frontend::legacy::installCompilers();
    constexpr const char* kChips[] = {"full", "unified"};
    useChip(kChips[seed % std::size(kChips)]);
    const uint32_t flags = useKernelLevel(ztNURCG_FULL_LINKER);
    const KernelWriter source(seed, hasChances);
    SCOPED_TRACE(testing::Message() << "seed " << seed);
    Kernel twin(
        frontend::translateOpenCl(
            frontend::compileOpenCl(source.twin(), "-D LOG_WORDS=" + std::to_string(kLogWords)))
            .get(),
        "run");
    ASSERT_EQ(twin.link(flags), ztSTATUS_OK) << source.text();

    const OptionWord level(ztOPTION_DEBUG_LEVEL, ztDEBUG_LOCATIONS);
    Kernel kernel(frontend::translateOpenCl(frontend::compileOpenCl(source.text())).get(), "run");
    ASSERT_EQ(kernel.link(flags), ztSTATUS_OK) << source.text();
    Session session(source, kernel);
    for (uint32_t run = 0; run < kRuns; ++run) {
        std::vector<KernelArgument> arguments =
                                        argumentsOf(seed + run, hasChances, source.chanceCount),
                                    logged = arguments;
        logged.push_back(std::vector<uint32_t>(kItems * kLogWords));
        twin.run(logged, kRange);
        const std::vector<uint32_t> log = logged.back().as<uint32_t>();
        ASSERT_EQ(session.compare(log, arguments, kRange), "") << source.text() << kernel.listing();
        ASSERT_EQ(arguments[0].as<int32_t>(), logged[0].as<int32_t>()) << source.text();
    }
    EXPECT_GT(session.found, 0u) << source.text();
}

TEST(KernelDebugger, ShowsTheValuesOfTheSource) {
    for (const uint32_t seed : seeds(6)) expectTrueValues(seed);
}

// The kernel declares one in a loop, which spills it.
TEST(KernelDebugger, HidesAVariableBeforeItsFirstValue) {
    expectTrueValues(1014, false);
}

// The first kernel assigns in a loop what all rounds compute alike. In the second, code of the
// library gives a variable its value. The third has a vector of long integers in several places.
// The fourth assigns what nobody reads behind a branch that does nothing else. In the next one, a
// free channel of another temporary gets the high words of a long integer. The last ones have a
// variable whose own code is gone, but other lines compute the same.
TEST(KernelDebugger, FindsWhatIsComputedElsewhere) {
    for (const auto& [seed, hasChances] : {std::pair{1014, false},
                                           {1026, false},
                                           {20102, false},
                                           {20112, false},
                                           {2050061, true},
                                           {2900033, true},
                                           {7500103, true},
                                           {8001010, true}})
        expectTrueValues(seed, hasChances);
}

// In the first kernel, a line in a loop computes what all rounds have in common, and gives its
// variable another value. The second gives a temporary back to what a vector's component has been
// copied through. The third assigns, on one of several ways to a line, what nobody reads. In the
// fourth, the end of a loop assigns what nobody reads, behind a value that is stored right away. In
// the fifth, a variable loses the result of a call of which nothing is left. The sixth one calls a
// function that computes its result in two steps. The seventh chooses between two values, on ways
// of their own that both copy them to the same temporary. In the last one, a condition decides
// about an assignment that nobody reads, and has branches of its own.
TEST(KernelDebugger, ShowsNoOutdatedValue) {
    for (const uint32_t seed : {5148, 5217, 20053, 834990, 100385, 50020, 7000247, 1300018})
        expectTrueValues(seed, false);
}

}  // namespace
