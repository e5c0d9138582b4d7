/* KD_OPTION: which words each form of each key changes, and that it changes no other. */
#include "config/option_parser.h"

#include <gtest/gtest.h>

#include <deque>
#include <fstream>
#include <map>

#include "bed/refusal.h"
#include "hep_test.h"

namespace {

/* What a record points to lives as long as the process, so the records do too. */
uint32_t* parse(const char* text) {
    static auto& records = *new std::deque<ztOPTIMIZER_OPTION>;
    records.push_back(kDefaultOptions);
    parseOptions(records.back(), text);
    return records.back().words;
}

bool isPointerWord(uint32_t word) {
    for (const uint32_t first : {ztOPTION_SHADER_FILES, ztOPTION_DEFINITIONS,
                                 ztOPTION_INLINE_CONTROL, ztOPTION_LOG_NAME, ztOPTION_LOG_FILE})
        if (word == first || word == first + 1) return true;
    return false;
}

using Changes = std::map<uint32_t, uint32_t>;

struct Case {
    const char* text;
    Changes changes;
};

constexpr uint32_t kMinus3 = -3, kMinus7 = -7, kAll = -1;

const Case kCases[] = {
    {nullptr, {}},
    {"", {}},
    {"-DUMP:SRCLOC", {{7, 1}}},
    {"-DUMP:SRC:IR:T5,9:CGV", {{1, 1}, {6, 1}, {15, 5}, {16, 9}}},
    {"-DUMP:T0,7", {{15, 0}, {16, 7}}},
    {"-DUMP:T-3,7", {{15, kMinus3}, {16, kMinus7}}},
    {"-DUMP:t4 -NOIMM", {{15, 4}, {16, 4}, {25, 1}}},
    {"-DUMP:T--4,7", {}},
    {"-DUMP:Tx,7", {}},
    {"-DUMP:FE:PPEDSTR2FILE:CGV", {{1, 1}, {8, 1}, {9, 1}, {5, 1}}},
    {"-DUMP:LOG:BIN2FILE:HTP:UNIFORM:LIB:RENUM:0:ALL",
     {{8, 1}, {13, 1}, {14, 1}, {10, 1}, {18, 1}, {17, 0}, {1, 1}, {6, 1}, {11, 1}}},
    {"-DUMP:IR:NONE:SRC", {{6, 1}}},
    {"-DUMP:IR,SRC -DUMP:CGV", {{6, 1}}},
    {"-HMST:40", {{28, 40}}},
    {"-HMST:-2", {}},
    {"-PATCH_TEXLD:3:2", {{27, 1}, {29, 3}, {30, 2}}},
    {"-PATCH_TEXLD:3", {{27, 1}, {29, 3}, {30, 1}}},
    {"-PATCH_TEXLD:0:2", {}},
    {"-SPLITVEC:MULLO:DP4", {{27, 1}, {38, 1}, {40, 1}, {42, 1}}},
    {"-SPLITVEC:MUL:DP3", {{27, 1}, {38, 1}, {39, 1}, {41, 1}}},
    {"-SPLITVEC:ALL", {{27, 1}, {38, 1}, {39, 1}, {40, 1}, {41, 1}, {42, 1}}},
    {"-SPLITMAD", {{27, 1}, {37, 1}}},
    {"-INSERTNOP:SEENTEXLD", {{36, 1}}},
    {"-INSERTNOP:MULLO:DP3", {{27, 1}, {31, 1}, {33, 1}, {34, 1}}},
    {"-INSERTNOP:ALL", {{27, 1}, {31, 1}, {32, 1}, {33, 1}, {34, 1}, {35, 1}}},
    {"-FORCEIMM", {{26, 1}}},
    {"-PACKVARYING:2:T3,7", {{19, 2}, {20, 3}, {21, 7}}},
    {"-PACKVARYING:0:L-1,50,80:T3", {{19, 0}, {22, kAll}, {23, 50}, {24, 80}}},
    {"-PACKVARYING:L0,50,80", {}},
    {"-PACKVARYING:/", {}},
    {"-PACKVARYING:L5,50", {}},
    {"-PACKVARYING:L5,0,0", {}},
    {"-F:256,1:0x1,0:4,0", {{43, 0x102}}},
    {"-F:0,1:256,1", {}},
    {"-LTC:0", {{46, 0}}},
    {"-DEBUG:4", {{47, 4}}},
    {"-DEBUG:5", {}},
    {"-DEBUG:x", {}},
    {"-INLINER:1 -INLINELEVEL:4 -INLINEDEPTHCOMP:1 -INLINEFORMATCONV:0",
     {{50, 1}, {51, 4}, {52, 1}, {53, 0}}},
    {"-INLINELEVEL:-1", {}},
    {"-TESSLEVEL:12", {{54, 12}}},
    {"-DUAL16:3:T3,7", {{55, 1}, {56, 3}, {57, 3}, {58, 7}}},
    {"-DUAL16:T3", {{57, 3}, {58, 3}}},
    {"-HPDUAL16:5", {{59, 5}, {60, 1}}},
    {"-HPDUAL16:0", {{59, 0}, {60, 1}}},
    {"-UPLOADUBO:1 -CREATEDEFAULTUBO:1 -PACKREG:0", {{64, 1}, {71, 1}, {91, 0}}},
    {"-UPLOADUBO:2", {}},
    {"-OCLFPCAPS:FASTRELAXEDMATH:RTZ", {{65, 9}}},
    {"-OCLFPCAPS:RTZ:NONE:RTNE", {{65, 8}}},
    {"-OCLFPCAPS:NOFASTRELAXEDMATH:FINITEMATHONLY:RTNE", {{65, 0x16}}},
    {"-OCLPACKEDBASICTYPE:1 -OCLOCVLOCALADDRESSSPACE:0 -OCLOPENCV:0 -OCLHASLONG:0",
     {{72, 1}, {73, 0}, {74, 0}, {75, 0}}},
    {"-OCLINT64INVIR:1 -OCLUNIFORMFORCONSTANT:1 -OCLUSENEG:0", {{76, 1}, {77, 1}, {78, 0}}},
    {"-OCLUSEIMG_INTRINSIC_QUERY:0 -OCLPASS_KERNEL_STRUCT_ARG_BY_VALUE:1 "
     "-OCLTREAT_HALF_AS_FLOAT:0",
     {{79, 0}, {80, 1}, {81, 0}}},
    {"-LIBSHADERFILE:2", {{92, 2}}},
    {"-LIBSHADERFILE:3", {}},
    {"-NURCG:", {{68, 1}}},
    {"-NURCG:0:T3,7", {{66, 0}, {67, 0}, {68, 1}, {69, 3}, {70, 7}}},
    {"-CLNURCG:0:T3,7 -NURCG:2:T1", {{66, 2}, {67, 2}, {68, 1}, {69, 3}, {70, 7}, {90, 0}}},
    {"-PATCH:0:T3", {{86, 0}, {87, 3}, {88, 3}}},
    {"-FRAGMENT_FP_PRECISION:mediump", {{89, 2}}},
    {"-FRAGMENT_FP_PRECISION:none", {}},
};

TEST(OptionParser, EachFormChangesItsWordsOnly) {
    for (const Case& row : kCases) {
        SCOPED_TRACE(row.text ? row.text : "(not set)");
        const uint32_t* words = parse(row.text);
        for (uint32_t word = 0; word < ztOPTION_WORD_COUNT; word++) {
            if (isPointerWord(word)) continue;
            const auto change = row.changes.find(word);
            const uint32_t expected =
                change == row.changes.end() ? kDefaultOptions.words[word] : change->second;
            EXPECT_EQ(expected, words[word]) << "word " << word;
        }
    }
}

TEST(OptionParser, SaysWhatItDoesNotKnow) {
    const struct {
        const char* text;
        const char* part;  // null: all of it makes sense
    } rows[] = {
        {"-DUMP:IR:RENUM:1:T3,7 -NOIMM -DEBUG:1 -LTC:0 -NURCG: -DNAME=1 -UNAME", nullptr},
        {"-DPLACE=1:2", nullptr},
        {"-PACKVARYING:0:L-1,50,80:T3 -F:256,1 -DUAL16:T3 -LOG:/tmp/x.log", nullptr},
        {"-DUMPS:IR", "'-DUMPS:IR'"},
        {"-NOIMMS", "'-NOIMMS'"},
        {"-DUMP:IR,SRC", "'IR,SRC'"},
        {"-F:256,1:4,2", "'4,2'"},
        {"-DUMP:NONE", "'NONE'"},
        {"-DEBUG:5 -NOIMM", "'-DEBUG:5'"},
        {"-LTC:x", "'-LTC:x'"},
        {"-LTC:0:T3,7", "':T3,7'"},
        {"-PATCH_TEXLD:3:2:1", "':1'"},
        {"-FRAGMENT_FP_PRECISION:lowpass", "'ass'"},
        {"-HPDUAL16:x", "'-HPDUAL16:x'"},
        {"-HMST:-2", "'-HMST:-2'"},
        {"-PATCH_TEXLD:0:2", "'-PATCH_TEXLD:0:2'"},
        {"-PATCH_TEXLD:3:x", "'-PATCH_TEXLD:3:x'"},
        {"-FRAGMENT_FP_PRECISION:none", "'-FRAGMENT_FP_PRECISION:none'"},
        {"-DUMP:IR:Tx,7", "'Tx,7'"},
        {"-DUAL16:T-x", "'T-x'"},
        {"-NURCG:T", "'T'"},
        {"-PACKVARYING:L5,50", "'L5,50'"},
    };
    for (const auto& [text, part] : rows) {
        hepTestCaptureConsole();
        parse(text);
        EXPECT_EQ(faultOfReport(hepTestTakeConsole(),
                                part ? ztSTATUS_INVALID_ARGUMENT : ztSTATUS_OK, part ? part : ""),
                  "")
            << text;
    }
}

TEST(OptionParser, DefaultsOfTheWordsThatAreNotZero) {
    const Changes defaults = {
        {16, INT32_MAX}, {17, 1},         {19, 1}, {21, INT32_MAX}, {43, 3}, {46, 1}, {51, 2},
        {53, 1},         {54, 0xffff},    {56, 1}, {58, INT32_MAX}, {59, 7}, {66, 1}, {67, 1},
        {70, INT32_MAX}, {73, 1},         {74, 1}, {75, 1},         {78, 1}, {79, 1}, {81, 1},
        {86, 1},         {88, INT32_MAX}, {90, 1}, {91, 1},         {92, 1}};
    Changes found;
    for (uint32_t word = 0; word < ztOPTION_WORD_COUNT; word++)
        if (kDefaultOptions.words[word]) found[word] = kDefaultOptions.words[word];
    EXPECT_EQ(defaults, found);
}

using Names = std::vector<std::pair<uint32_t, std::string>>;

Names namesOf(const uint32_t* words, uint32_t list) {
    Names names;
    auto* entry = optionPointer<ztOPTION_NAME_ENTRY>(words, list);
    for (; entry; entry = entry->next) names.emplace_back(entry->kind, entry->text);
    return names;
}

TEST(OptionParser, NameLists) {
    const uint32_t* words =
        parse("-DUMP:IR -DA=1 -D \tB -UC -FORCEINLINE:f,g -NOTINLINE:h,,i -LOG:/tmp/x.log -NOIMM");
    EXPECT_EQ((Names{{1, "C"}, {0, "B"}, {0, "A=1"}}), namesOf(words, ztOPTION_DEFINITIONS));
    EXPECT_EQ((Names{{2, "i"}, {2, "h"}, {1, "g"}, {1, "f"}}),
              namesOf(words, ztOPTION_INLINE_CONTROL));
    EXPECT_STREQ("/tmp/x.log", optionPointer<char>(words, ztOPTION_LOG_NAME));
    EXPECT_EQ(nullptr, optionPointer<char>(parse("-LOG: x"), ztOPTION_LOG_NAME));
}

TEST(OptionParser, ShaderFiles) {
    const std::string path = testing::TempDir() + "option_parser_test.vert";
    std::ofstream(path) << "void main(){}";
    hepTestCaptureConsole();
    const std::string text = "-SHADER:3," + path + ":4," + path + ":5,/no/such:6," + path;
    const uint32_t* words = parse(text.c_str());
    EXPECT_EQ("ERROR: Failed to open input file: /no/such\n", hepTestTakeConsole());
    auto* file = optionPointer<ztOPTION_SHADER_FILE>(words, ztOPTION_SHADER_FILES);
    ASSERT_TRUE(file && file->next);
    EXPECT_EQ(4u, file->shaderId);
    EXPECT_EQ(3u, file->next->shaderId);
    EXPECT_EQ(nullptr, file->next->next);
    EXPECT_EQ(13u, file->size);
    EXPECT_STREQ("void main(){}", file->text);
    EXPECT_EQ(path, file->path);
    for (const char* without : {"-SHADER:0,x", "-SHADER:3 x"})
        EXPECT_EQ(nullptr, optionPointer<void>(parse(without), ztOPTION_SHADER_FILES));
    remove(path.c_str());
}

/* Whichever allocation fails, what was made before it stays whole and nothing leaks. */
TEST(OptionParser, AllocationFailures) {
    const std::string path = testing::TempDir() + "option_parser_memory_test.vert";
    std::ofstream(path) << "x";
    const std::string text = "-DA -DB -FORCEINLINE:f,g -LOG:l -SHADER:3," + path + ":4," + path;
    const uint64_t before = hepTestAllocationCount();
    parse(text.c_str());
    const uint64_t steps = hepTestAllocationCount() - before;
    ASSERT_GT(steps, 10u);
    hepTestCaptureConsole();
    for (uint64_t step = 0; step < steps; step++) {
        hepTestFailAllocationsAfter(step);
        const uint32_t* words = parse(text.c_str());
        hepTestFailAllocationsAfter(kHepNeverFail);
        for (const auto& [kind, name] : namesOf(words, ztOPTION_DEFINITIONS))
            EXPECT_TRUE(name == "A" || name == "B");
        auto* file = optionPointer<ztOPTION_SHADER_FILE>(words, ztOPTION_SHADER_FILES);
        for (; file; file = file->next) EXPECT_STREQ("x", file->text);
    }
    hepTestTakeConsole();
    remove(path.c_str());
}

}  // namespace
