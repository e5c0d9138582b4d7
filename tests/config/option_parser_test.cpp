/* KD_OPTION: which words each form of each key changes, and that it changes no other. */
#include "config/option_parser.h"

#include <gtest/gtest.h>

#include <deque>
#include <fstream>
#include <map>
#include <regex>

#include "bed/refusal.h"
#include "hep_test.h"
#include "project.h"

namespace {

/* What a record points to lives as long as the process, so the records do too. */
uint32_t* parse(const char* text) {
    // A deque keeps its elements in place when it grows, so words returned by earlier calls stay
    // valid. It is made with new and not deleted, so it outlives the tests.
    static auto& records = *new std::deque<ztOPTIMIZER_OPTION>;
    // Starting from the defaults lets changesIn show just what the text did.
    records.push_back(kDefaultOptions);
    parseOptions(records.back(), text);
    return records.back().words;
}

// A pointer fills two words, the named one and the next. Their values are addresses that differ
// from run to run, so they cannot stand in a table of expected changes.
bool isPointerWord(uint32_t word) {
    for (const uint32_t first : {ztOPTION_SHADER_FILES, ztOPTION_DEFINITIONS,
                                 ztOPTION_INLINE_CONTROL, ztOPTION_LOG_NAME, ztOPTION_LOG_FILE})
        if (word == first || word == first + 1) return true;
    return false;
}

/* As tzc/options.h names it, or as the second word of the one before. */
std::string nameOf(uint32_t word) {
    // Built at the first call and kept, since reading the header again for each word would be
    // slow.
    static const auto& names = *new auto([] {
        const std::string header = projectText("include/tzc/options.h");
        // Finds rows such as "ztOPTION_X = 12," and needs decimal digits followed by a comma. An
        // enumerator written in another form would be missing from the map.
        const std::regex row("ztOPTION_(\\w+) = (\\d+),");
        std::map<uint32_t, std::string> found;
        for (std::sregex_iterator at(header.begin(), header.end(), row), end; at != end; ++at)
            found[std::stoul((*at)[2])] = (*at)[1];
        return found;
    }());
    const auto known = names.find(word);
    // The second word of a pair has no name of its own: 16 becomes DUMP_WINDOW+1, after 15. If the
    // word before has no name either, at() throws, so a gap of two unnamed words ends the test.
    return known != names.end() ? known->second : names.at(word - 1) + "+1";
}

/* The words that differ from the defaults, in their order. */
std::string changesIn(const uint32_t* words) {
    std::string changes;
    for (uint32_t word = 0; word < ztOPTION_WORD_COUNT; word++) {
        // A key that sets a word to its default leaves no trace here. That is why "-DUMP:T0,7"
        // lists the upper end of the window alone.
        if (isPointerWord(word) || words[word] == kDefaultOptions.words[word]) continue;
        // Signed, so that the end of an inverted window reads -3 and not 4294967293.
        const auto value = static_cast<int32_t>(words[word]);
        changes += (changes.empty() ? "" : " ") + nameOf(word) + "=" + std::to_string(value);
    }
    return changes;
}

// The changes stand in the order of the words, not of the text. T4 sets both ends of a window to
// 4, and T-3,7 negates both. "-F:256,1:0x1,0:4,0" starts from the default 7, adds 256 and takes
// away 1 and 4, which leaves 258; a mask of 0 ends the key. CL_FP_CAPS is a sum of bits, with 9
// for FASTRELAXEDMATH (1) and RTZ (8). After NONE, or after a part that makes no sense, the rest
// of a key changes nothing.
constexpr struct {
    const char *text, *changes;
} kCases[] = {
    {nullptr, ""},
    {"", ""},
    {"-DUMP:SRCLOC", "DUMP_SOURCE_LOCATION=1"},
    {"-DUMP:SRC:IR:T5,9:CGV", "DUMP_SOURCE=1 DUMP_FINAL_IR=1 DUMP_WINDOW=5 DUMP_WINDOW+1=9"},
    {"-DUMP:T0,7", "DUMP_WINDOW+1=7"},
    {"-DUMP:T-3,7", "DUMP_WINDOW=-3 DUMP_WINDOW+1=-7"},
    {"-DUMP:t4 -NOIMM", "DUMP_WINDOW=4 DUMP_WINDOW+1=4 NO_IMMEDIATE=1"},
    {"-DUMP:T--4,7", ""},
    {"-DUMP:Tx,7", ""},
    {"-DUMP:FE:PPEDSTR2FILE:CGV",
     "DUMP_SOURCE=1 DUMP_CODEGEN_VERBOSE=1 DUMP_LOG=1 DUMP_PREPROCESSED=1"},
    {"-DUMP:LOG:BIN2FILE:HTP:UNIFORM:LIB:RENUM:0:ALL",
     "DUMP_SOURCE=1 DUMP_FINAL_IR=1 DUMP_LOG=1 DUMP_UNIFORM=1 DUMP_ALL=1 DUMP_BINARY_TO_FILE=1 "
     "DUMP_HASH_TABLES=1 DUMP_RENUMBER=0 DUMP_LIBRARY=1"},
    {"-DUMP:IR:NONE:SRC", "DUMP_FINAL_IR=1"},
    {"-DUMP:IR,SRC -DUMP:CGV", "DUMP_FINAL_IR=1"},
    {"-HMST:40", "HASH_HISTOGRAM_SIZE=40"},
    {"-HMST:-2", ""},
    {"-PATCH_TEXLD:3:2", "CODE_PATCH=1 PATCH_TEXLD_INTERVAL=3 PATCH_TEXLD_REPEATS=2"},
    {"-PATCH_TEXLD:3", "CODE_PATCH=1 PATCH_TEXLD_INTERVAL=3 PATCH_TEXLD_REPEATS=1"},
    {"-PATCH_TEXLD:0:2", ""},
    {"-SPLITVEC:MULLO:DP4", "CODE_PATCH=1 SPLIT_VEC=1 SPLIT_VEC_MULLO=1 SPLIT_VEC_DP4=1"},
    {"-SPLITVEC:MUL:DP3", "CODE_PATCH=1 SPLIT_VEC=1 SPLIT_VEC_MUL=1 SPLIT_VEC_DP3=1"},
    {"-SPLITVEC:ALL",
     "CODE_PATCH=1 SPLIT_VEC=1 SPLIT_VEC_MUL=1 SPLIT_VEC_MULLO=1 SPLIT_VEC_DP3=1 SPLIT_VEC_DP4=1"},
    {"-SPLITMAD", "CODE_PATCH=1 SPLIT_MAD=1"},
    {"-INSERTNOP:SEENTEXLD", "INSERT_NOP_SEEN_TEXLD=1"},
    {"-INSERTNOP:MULLO:DP3", "CODE_PATCH=1 INSERT_NOP=1 INSERT_NOP_MULLO=1 INSERT_NOP_DP3=1"},
    {"-INSERTNOP:ALL",
     "CODE_PATCH=1 INSERT_NOP=1 INSERT_NOP_MUL=1 INSERT_NOP_MULLO=1 INSERT_NOP_DP3=1 "
     "INSERT_NOP_DP4=1"},
    {"-FORCEIMM", "FORCE_IMMEDIATE=1"},
    {"-PACKVARYING:2:T3,7", "PACK_VARYING=2 PACK_VARYING_WINDOW=3 PACK_VARYING_WINDOW+1=7"},
    {"-PACKVARYING:0:L-1,50,80:T3",
     "PACK_VARYING=0 LOAD_BALANCE_SHADER=-1 LOAD_BALANCE_MIN=50 LOAD_BALANCE_MAX=80"},
    {"-PACKVARYING:L0,50,80", ""},
    {"-PACKVARYING:/", ""},
    {"-PACKVARYING:L5,50", ""},
    {"-PACKVARYING:L5,0,0", ""},
    {"-F:256,1:0x1,0:4,0", "FEATURES=258"},
    {"-F:0,1:256,1", ""},
    {"-LTC:0", "FOLD_LTC=0"},
    {"-DEBUG:4", "DEBUG_LEVEL=4"},
    {"-DEBUG:5", ""},
    {"-DEBUG:x", ""},
    {"-INLINER:1 -INLINELEVEL:4 -INLINEDEPTHCOMP:1 -INLINEFORMATCONV:0",
     "INLINER=1 INLINE_LEVEL=4 INLINE_DEPTH_COMPARE=1 INLINE_FORMAT_CONVERSION=0"},
    {"-INLINELEVEL:-1", ""},
    {"-TESSLEVEL:12", "TESS_LEVEL=12"},
    {"-DUAL16:3:T3,7", "DUAL16_GIVEN=1 DUAL16_MODE=3 DUAL16_WINDOW=3 DUAL16_WINDOW+1=7"},
    {"-DUAL16:T3", "DUAL16_WINDOW=3 DUAL16_WINDOW+1=3"},
    {"-HPDUAL16:5", "DUAL16_HIGHP=5 DUAL16_HIGHP_GIVEN=1"},
    {"-HPDUAL16:0", "DUAL16_HIGHP=0 DUAL16_HIGHP_GIVEN=1"},
    {"-UPLOADUBO:1 -CREATEDEFAULTUBO:1 -PACKREG:0",
     "UPLOAD_UBO=1 CREATE_DEFAULT_UBO=1 PACK_REGISTERS=0"},
    {"-UPLOADUBO:2", ""},
    {"-OCLFPCAPS:FASTRELAXEDMATH:RTZ", "CL_FP_CAPS=9"},
    {"-OCLFPCAPS:RTZ:NONE:RTNE", "CL_FP_CAPS=8"},
    {"-OCLFPCAPS:NOFASTRELAXEDMATH:FINITEMATHONLY:RTNE", "CL_FP_CAPS=22"},
    {"-OCLPACKEDBASICTYPE:1 -OCLOCVLOCALADDRESSSPACE:0 -OCLOPENCV:0 -OCLHASLONG:0",
     "CL_PACKED_BASIC_TYPE=1 CL_LOCAL_ADDRESS_SPACE=0 CL_OPENCV=0 CL_HAS_LONG=0"},
    {"-OCLINT64INVIR:1 -OCLUNIFORMFORCONSTANT:1 -OCLUSENEG:0",
     "CL_INT64_IN_NUR=1 CL_UNIFORM_FOR_CONSTANT=1 CL_USE_NEG=0"},
    {"-OCLUSEIMG_INTRINSIC_QUERY:0 -OCLPASS_KERNEL_STRUCT_ARG_BY_VALUE:1 "
     "-OCLTREAT_HALF_AS_FLOAT:0",
     "CL_IMAGE_QUERY_INTRINSIC=0 CL_STRUCT_ARG_BY_VALUE=1 CL_HALF_AS_FLOAT=0"},
    {"-LIBSHADERFILE:2", "LIB_SHADER_FILE=2"},
    {"-LIBSHADERFILE:3", ""},
    {"-NURCG:", "NURCG_FORCED=1"},
    {"-NURCG:0:T3,7",
     "NURCG_LEVEL=0 NURCG_LEVEL_FROM_ENV=0 NURCG_FORCED=1 NURCG_WINDOW=3 NURCG_WINDOW+1=7"},
    {"-CLNURCG:0:T3,7 -NURCG:2:T1",
     "NURCG_LEVEL=2 NURCG_LEVEL_FROM_ENV=2 NURCG_FORCED=1 NURCG_WINDOW=3 NURCG_WINDOW+1=7 "
     "CL_NURCG=0"},
    {"-PATCH:0:T3", "APP_PATCH=0 APP_PATCH_WINDOW=3 APP_PATCH_WINDOW+1=3"},
    {"-FRAGMENT_FP_PRECISION:mediump", "FRAGMENT_FP_PRECISION=2"},
    {"-FRAGMENT_FP_PRECISION:none", ""},
};

TEST(OptionParser, EachFormChangesItsWordsOnly) {
    // Comparing one string of all changes finds a missing word and a surplus one alike, and the
    // failure prints both lists.
    for (const auto& [text, changes] : kCases)
        EXPECT_EQ(changesIn(parse(text)), changes) << (text ? text : "(not set)");
}

TEST(OptionParser, SaysWhatItDoesNotKnow) {
    // The part is what the report quotes, from the place where reading stopped. "lowpass" is taken
    // as far as "lowp", so 'ass' is left, and "-LTC:0:T3,7" leaves ':T3,7'. A blank ends a key, so
    // in "-NURCG: 0" the 0 is a stray word. "-DEBUG" and "-DUMPS:IR" are reported although they
    // begin like a definition, while "-DPLACE=1:2" passes as one.
    const struct {
        const char* text;
        const char* part;  // null: all of it makes sense
    } rows[] = {
        {"-DUMP:IR:RENUM:1:T3,7 -NOIMM -DEBUG:1 -LTC:0 -NURCG: -DNAME=1 -UNAME", nullptr},
        {"-DPLACE=1:2", nullptr},
        {"-PACKVARYING:0:L-1,50,80:T3 -F:256,1 -DUAL16:T3 -LOG:/tmp/x.log", nullptr},
        {"-D NAME=1 -U  NAME", nullptr},
        {"NURCG:0", "'NURCG:0'"},
        {"-NURCG: 0", "'0'"},
        {"-NURCG", "'-NURCG'"},
        {"-DEBUG", "'-DEBUG'"},
        {"-NOIMM:1", "'-NOIMM:1'"},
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
        // Has to start before parse, which writes its report to the console while it reads.
        hepTestCaptureConsole();
        parse(text);
        // For a null part the expected status is ztSTATUS_OK with an empty quotation.
        // faultOfReport gives an empty string when the report fits, and otherwise its answer is
        // shown by the failure.
        EXPECT_EQ(faultOfReport(hepTestTakeConsole(),
                                part ? ztSTATUS_INVALID_ARGUMENT : ztSTATUS_OK, part ? part : ""),
                  "")
            << text;
    }
}

/* By number, since drivers and front ends have these compiled in. */
TEST(OptionParser, DefaultsOfTheWordsThatAreNotZero) {
    // INT32_MAX stands at the upper end of a window, such as 16, 21, 58 and 88, whose lower ends
    // at 15, 20, 57 and 87 are 0. By default such a window therefore lets all shader ids up to
    // that number pass.
    const std::map<uint32_t, uint32_t> defaults = {
        {16, INT32_MAX}, {17, 1},         {19, 1}, {21, INT32_MAX}, {43, 3}, {46, 1}, {51, 2},
        {53, 1},         {54, 0xffff},    {56, 1}, {58, INT32_MAX}, {59, 7}, {66, 1}, {67, 1},
        {70, INT32_MAX}, {73, 1},         {74, 1}, {75, 1},         {78, 1}, {79, 1}, {81, 1},
        {86, 1},         {88, INT32_MAX}, {90, 1}, {91, 1},         {92, 1}};
    // Goes through the whole record and not just the map, so a word that gains a default without a
    // row here fails as well.
    for (uint32_t word = 0; word < ztOPTION_WORD_COUNT; word++) {
        const auto row = defaults.find(word);
        EXPECT_EQ(kDefaultOptions.words[word], row == defaults.end() ? 0 : row->second)
            << word << " " << nameOf(word);
    }
}

using Names = std::vector<std::pair<uint32_t, std::string>>;

// Gives the entries in list order, which is the newest first, because a new entry goes in front of
// the others.
Names namesOf(const uint32_t* words, uint32_t list) {
    Names names;
    // A null head is an empty list, and the loop then adds nothing.
    auto* entry = optionPointer<ztOPTION_NAME_ENTRY>(words, list);
    for (; entry; entry = entry->next) names.emplace_back(entry->kind, entry->text);
    return names;
}

TEST(OptionParser, NameLists) {
    // "-DUMP:IR" stands in front to show that a key which begins with -D does not end up among the
    // definitions. Blanks and tabs between -D and the name are skipped.
    const uint32_t* words =
        parse("-DUMP:IR -DA=1 -D \tB -UC -FORCEINLINE:f,g -NOTINLINE:h,,i -LOG:/tmp/x.log -NOIMM");
    // Kind 1 is a name from -U and kind 0 one from -D. The order is the reverse of the text.
    EXPECT_EQ((Names{{1, "C"}, {0, "B"}, {0, "A=1"}}), namesOf(words, ztOPTION_DEFINITIONS));
    // Kind 1 comes from FORCEINLINE and kind 2 from NOTINLINE, both in one list. The empty name
    // between the two commas of "h,,i" makes no entry.
    EXPECT_EQ((Names{{2, "i"}, {2, "h"}, {1, "g"}, {1, "f"}}),
              namesOf(words, ztOPTION_INLINE_CONTROL));
    EXPECT_STREQ("/tmp/x.log", optionPointer<char>(words, ztOPTION_LOG_NAME));
    // The blank ends the key before a name was given, so the pointer stays null and x is not taken
    // as the name.
    EXPECT_EQ(nullptr, optionPointer<char>(parse("-LOG: x"), ztOPTION_LOG_NAME));
}

TEST(OptionParser, ShaderFiles) {
    const std::string path = testing::TempDir() + "option_parser_test.vert";
    // The temporary stream is closed at the end of this statement, so the text is in the file
    // before parse opens it.
    std::ofstream(path) << "void main(){}";
    hepTestCaptureConsole();
    // The third file does not exist. Reading of the key stops there, and 6 is not loaded although
    // its path is good.
    const std::string text = "-SHADER:3," + path + ":4," + path + ":5,/no/such:6," + path;
    const uint32_t* words = parse(text.c_str());
    EXPECT_EQ("ERROR: Failed to open input file: /no/such\n", hepTestTakeConsole());
    auto* file = optionPointer<ztOPTION_SHADER_FILE>(words, ztOPTION_SHADER_FILES);
    // Asserted, because the lines below follow both pointers.
    ASSERT_TRUE(file && file->next);
    EXPECT_EQ(4u, file->shaderId);
    EXPECT_EQ(3u, file->next->shaderId);
    // Neither 5 nor 6 has an entry, and what was loaded before the failure is kept.
    EXPECT_EQ(nullptr, file->next->next);
    // The 13 characters of the text, without the zero that ends it. The comparison below still
    // needs that zero.
    EXPECT_EQ(13u, file->size);
    EXPECT_STREQ("void main(){}", file->text);
    EXPECT_EQ(path, file->path);
    // A shader id of 0, or a number without a comma and a path, makes no entry.
    for (const char* without : {"-SHADER:0,x", "-SHADER:3 x"})
        EXPECT_EQ(nullptr, optionPointer<void>(parse(without), ztOPTION_SHADER_FILES));
    remove(path.c_str());
}

/* Whichever allocation fails, what was made before it stays whole and nothing leaks. */
TEST(OptionParser, AllocationFailures) {
    const std::string path = testing::TempDir() + "option_parser_memory_test.vert";
    std::ofstream(path) << "x";
    const std::string text = "-DA -DB -FORCEINLINE:f,g -LOG:l -SHADER:3," + path + ":4," + path;
    // The count runs on for the whole process, so the allocations of one parse are the difference
    // of two readings.
    const uint64_t before = hepTestAllocationCount();
    parse(text.c_str());
    const uint64_t steps = hepTestAllocationCount() - before;
    // If the counter stood still, the loop below would have no steps and the test would pass
    // without trying a failure.
    ASSERT_GT(steps, 10u);
    hepTestCaptureConsole();
    for (uint64_t step = 0; step < steps; step++) {
        // Step 0 refuses the first allocation, and the last step lets all but one succeed, so each
        // allocation of the text has its turn at being the first to fail.
        hepTestFailAllocationsAfter(step);
        const uint32_t* words = parse(text.c_str());
        // Switched off at once, because the checks below build lists and strings of their own.
        hepTestFailAllocationsAfter(kHepNeverFail);
        // Entries may be missing after a failure, but one that is in the list has to carry its
        // full text.
        for (const auto& [kind, name] : namesOf(words, ztOPTION_DEFINITIONS))
            EXPECT_TRUE(name == "A" || name == "B");
        auto* file = optionPointer<ztOPTION_SHADER_FILE>(words, ztOPTION_SHADER_FILES);
        for (; file; file = file->next) EXPECT_STREQ("x", file->text);
    }
    // Takes the reports of the failed runs out of the capture, so they neither appear nor reach
    // the next test.
    hepTestTakeConsole();
    remove(path.c_str());
}

}  // namespace
