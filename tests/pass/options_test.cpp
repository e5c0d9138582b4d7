// What switches passes on and off and sets their values, and which of it has the last word.
#include "pass/options.h"

#include <gmock/gmock.h>

#include <cstdlib>
#include <cstring>
#include <set>

#include "bed/chip.h"
#include "bed/listed_app.h"
#include "bed/refusal.h"
#include "hep_test.h"
#include "pass/option_steps.h"
#include "pass/options/parse.h"
#include "pass/options/table.h"
#include "tzc/options.h"

using namespace tzc;

namespace {

// Checks which values the pass options end up with when chip, driver flags, environment text,
// process-wide words and listed applications each have a say. A test sets up one or more of these
// sources, calls options() for a fresh record and compares fields through rows of Expected, whose
// getter reads any field as a double so that integers and floats fit one table. The sources are
// read during the call, so they must be set before it. The environment and the process-wide words
// outlive a test and have to be put back. The last tests give shader ids and windows straight to
// the range checks.
struct Expected {
    const char* name;
    double (*get)(const TZC_OPTIONS& options);
    double value;
};
// The lambda captures nothing and so converts to the plain function pointer; #field keeps the
// spelling for the failure message. The comparison is exact, so a float field needs a float value:
// 0.67f widened to double is not the same number as 0.67.
#define OPT(field, value)                                                     \
    Expected {                                                                \
#field, [](const TZC_OPTIONS& o) -> double { return o.field; }, value \
    }

// The driver's word holds requests to switch on in its low half and requests to switch off in its
// high half. The bit must be below 32.
constexpr uint64_t on(uint32_t bit) {
    return uint64_t{1} << bit;
}
// off(12), for example, is bit 44. The shift has to be made on 64 bits, as on() does, because 32
// or more is too far for a 32-bit value.
constexpr uint64_t off(uint32_t bit) {
    return on(bit + 32);
}

class Options : public testing::Test {
  protected:
    // Both variables belong to the process, so one left set would change the results of tests that
    // run later.
    ~Options() override {
        unsetenv("TZC_OPTION");
        unsetenv("KEX_ENABLE_OPENCV_WORKGROUPSIZE");
    }

    // Returns the options as the fixture's chip, the text and the driver flags make them at this
    // moment. A null text removes the variable, so an earlier call in the same test has no effect
    // on this one.
    TZC_OPTIONS options(const char* text = nullptr, uint64_t driverFlags = 0) {
        text ? setenv("TZC_OPTION", text, 1) : unsetenv("TZC_OPTION");
        TZC_OPTIONS result;
        // Fills the record with a pattern first, so that a field the initialization forgets does
        // not pass for a zero.
        std::memset(&result, 0xAA, sizeof result);
        tzcOPTN_InitializeOptions(&result, &chip, 0, driverFlags);
        return result;
    }

    static void check(const TZC_OPTIONS& options, const std::vector<Expected>& expected) {
        for (const Expected& row : expected) EXPECT_EQ(row.get(options), row.value) << row.name;
    }

    // Each test has its own copy, so features changed in one do not reach another.
    TZC_HW_CONFIG chip = useChip();
};

TEST_F(Options, StartByLevelAndChip) {
    check(options(), {OPT(scpp.on, 1),
                      OPT(scpp.bs, 0),
                      OPT(paopt.threshold, 64),
                      OPT(loop.on, 1),
                      OPT(loop.licm, 16),
                      OPT(loop.as, kNoWindow),
                      OPT(cfo[0].on, 1),
                      OPT(cfo[1].on, 1),
                      OPT(dubo.heuristics, 8),
                      OPT(il.on, 0),
                      OPT(il.level, 3),
                      OPT(scl.on, 0),
                      OPT(ph.on, 1),
                      OPT(ph.opts, 0xD7),
                      OPT(is[0].on, 1),
                      OPT(is[1].on, 0),
                      OPT(is[1].instance, 1),
                      OPT(is[1].fw_heuristics, 0x2876),
                      OPT(ra.on, 1),
                      OPT(ra.bubble, 8),
                      OPT(cpp[1].instance, 1),
                      OPT(dce[0].instance, 1),
                      OPT(ioPacking.on, 0),
                      OPT(dual16.on, 1),
                      OPT(dual16.percentage, 0.67f),
                      OPT(gen.on, 1),
                      OPT(sep.on, 1),
                      OPT(unifiedUniform.on, 0),
                      OPT(atomPatch.on, 1)});
    // An empty or unreadable level ends up like level 1 here. At that level the driver flags have
    // no effect: on(0) does not bring SIMP back, and off(12), which switches DUBO off in
    // FollowTheDriver, leaves it on.
    for (const char* text : {"-O:1", "-O:", "-LOOP:off -O:x"}) {
        SCOPED_TRACE(text);
        check(options(text, on(0) | off(12)), {OPT(simp.on, 0), OPT(loop.on, 0), OPT(ph.on, 0),
                                               OPT(vec.on, 0), OPT(dubo.on, 1), OPT(ra.on, 1)});
    }
    // A level given in the text outweighs the driver too: without it, off(0) switches SIMP off.
    check(options("-O:3", off(0)), {OPT(simp.on, 1)});
}

TEST_F(Options, AreNamedWhenTheyMakeNoSense) {
    // Only the part that makes no sense is quoted, not its neighbours: of three options in one row
    // just '-LOPO:off' is named. Zero is a proper value, so trace:0x0 passes, while zz and an
    // empty value are reported.
    const struct {
        const char* text;
        const char* part;  // null: all of it makes sense
    } rows[] = {
        {"-O:1 -LOOP:off:tof:32  -CPP0:trace:0xff -DCE:opts:1 -IS:is_forward:on", nullptr},
        {"-LOOP:of", "'-LOOP:of'"},
        {"-O:1 -LOPO:off -RA:regs:16", "'-LOPO:off'"},
        {"-RA:regsters:16", "'-RA:regsters:16'"},
        {"loop", "'loop'"},
        {"-CPP0:trace:0x0:opts:0", nullptr},
        {"-CPP0:trace:zz", "'-CPP0:trace:zz'"},
        {"-CPP0:trace::off", "'-CPP0:trace::off'"},
    };
    for (const auto& [text, part] : rows) {
        // The same text is given twice in a row, and the second time nothing may be said. The rows
        // therefore have to differ from one another.
        for (const bool isFirst : {true, false}) {
            // Capturing has to start before options(), which is where the report is written.
            hepTestCaptureConsole();
            options(text);
            const bool isSaid = part && isFirst;
            // An empty result means that the report matched. The part is used only when something
            // is to be said, so the null of a sensible row is never passed on.
            EXPECT_EQ(
                faultOfReport(hepTestTakeConsole(),
                              isSaid ? ztSTATUS_INVALID_ARGUMENT : ztSTATUS_OK, isSaid ? part : ""),
                "")
                << text;
        }
    }
}

TEST_F(Options, FollowTheText) {
    // Reading stops at the first key it does not know, so in -SCPP:foo:off the off is lost. A
    // space ends the option as well: after "-LOOP:tof:7 :fuf:8" fuf keeps its 16. In -IL:online
    // only the leading on counts, and the trace behind it is not reached. Where a name occurs
    // twice the first one wins, so -LOOP:off -LOOP:on leaves it off.
    const struct {
        const char* text;
        // Values are not always stored as written. 010 is read as octal and gives 8, a percentage
        // of 50 becomes 0.5, a bb_ceiling of 9 ends as 512 and an IL level of 9 as 4. IL's level
        // also decides whether it is on: level 1 switches it on even after off. A name without a
        // number reaches both instances, unless a numbered one was found first.
        std::vector<Expected> expected;
    } cases[] = {
        {"-SCPP:off:trace:0x3", {OPT(scpp.on, 0), OPT(scpp.trace, 3)}},
        {"-SCPP:trace:3:off", {OPT(scpp.on, 0), OPT(scpp.trace, 3)}},
        {"-SCPP:foo:off", {OPT(scpp.on, 1)}},
        {"-IL:online:trace:3", {OPT(il.on, 1), OPT(il.trace, 0)}},
        {"-PAOPT:threshold:010:bs:5x:as:7", {OPT(paopt.threshold, 8), OPT(paopt.as, 7)}},
        {"-LOOP:tof:7 :fuf:8", {OPT(loop.tof, 7), OPT(loop.fuf, 16)}},
        // the first name found counts, also inside another one
        {"-CFO0:off -CFO:off", {OPT(cfo[0].on, 0), OPT(cfo[1].on, 1)}},
        {"-CFO:off -CFO1:on", {OPT(cfo[0].on, 0), OPT(cfo[1].on, 1)}},
        {"-LOOP:off -LOOP:on", {OPT(loop.on, 0)}},
        {"-CPP1:off", {OPT(cpp[0].on, 1), OPT(cpp[1].on, 0)}},
        {"-CPP0:opts:1 -CPP:off:opts:2", {OPT(cpp[0].opts, 1), OPT(cpp[1].opts, 2)}},
        {"-CPP:off", {OPT(cpp[0].on, 0), OPT(cpp[1].on, 0), OPT(scpp.on, 1)}},
        {"-DCE:opts:6", {OPT(dce[0].opts, 6), OPT(dce[1].opts, 6)}},
        {"-IS:is_forward:off:vx_on:on:before_bb:4:ab:5",
         {OPT(is[0].is_forward, 0), OPT(is[0].vx_on, 1), OPT(is[1].bb, 4), OPT(is[1].ab, 5)}},
        {"-IS1:on:re_issue:2:bb_ceiling:9", {OPT(is[1].on, 1), OPT(is[1].bb_ceiling, 512)}},
        {"-IL:level:9", {OPT(il.level, 4), OPT(il.on, 0)}},
        {"-IL:off:level:1", {OPT(il.level, 1), OPT(il.on, 1)}},
        {"-DUAL16:percentage:50:halfDep:1:off",
         {OPT(dual16.percentage, 0.5f), OPT(dual16.halfDep, 0.01f), OPT(dual16.on, 1)}},
        {"-VEC:trace:1:off", {OPT(vec.trace, 0), OPT(vec.on, 1)}},
        {"-UNIFIEDUNIFORM:on -ATOMPATCH:off:trace:1",
         {OPT(unifiedUniform.on, 1), OPT(atomPatch.on, 0), OPT(atomPatch.trace, 0)}},
    };
    for (const auto& [text, expected] : cases) {
        SCOPED_TRACE(text);
        check(options(text), expected);
    }
}

// Without any text the driver's bits decide. If both halves name the same bit, on wins, as on(9) |
// off(9) shows for IL. A bit may reach more than one option: off(16) and off(17) together switch
// off three.
TEST_F(Options, FollowTheDriver) {
    const struct {
        uint64_t flags;
        std::vector<Expected> expected;
    } cases[] = {
        {off(0) | off(3) | off(4), {OPT(simp.on, 0), OPT(lcse.on, 0), OPT(dce[1].on, 0)}},
        {off(6) | off(7) | off(8), {OPT(ph.on, 0), OPT(cpp[0].on, 0), OPT(cpf.on, 0)}},
        {on(9) | off(9) | off(12), {OPT(il.on, 1), OPT(dubo.on, 0)}},
        {off(13) | on(14) | on(15),
         {OPT(vec.on, 0), OPT(ioPacking.on, 1), OPT(fullActiveIo.on, 1)}},
        {off(16) | off(17), {OPT(dual16.on, 0), OPT(linkIntLib.on, 0), OPT(atomPatch.on, 0)}},
    };
    for (const auto& [flags, expected] : cases) {
        SCOPED_TRACE(testing::Message() << std::hex << flags);
        check(options(nullptr, flags), expected);
    }
    // The text is applied over the driver's choice, so SIMP is on again.
    check(options("-SIMP:on", off(0)), {OPT(simp.on, 1)});
}

TEST_F(Options, FollowTheChip) {
    // The feature adds 0x100 to the 0xD7 that StartByLevelAndChip expects, and the variable set
    // below takes that bit away again even though the chip still has the feature.
    setChipFeature(chip, TZC_HW_COMPUTE_GROUP_HINT, true);
    check(options(), {OPT(ph.opts, 0x1D7)});
    setenv("KEX_ENABLE_OPENCV_WORKGROUPSIZE", "1", 1);
    check(options(), {OPT(ph.opts, 0xD7)});
    // Unset at once, since the checks below are about the chip alone.
    unsetenv("KEX_ENABLE_OPENCV_WORKGROUPSIZE");

    // One of these two features is not enough; the option comes on only with both. The changes to
    // the chip add up from here to the end of the test.
    setChipFeature(chip, TZC_HW_FIXED_CONST_ALLOC, true);
    check(options(), {OPT(unifiedUniform.on, 0)});
    setChipFeature(chip, TZC_HW_SAMPLERS_FROM_BOTTOM, true);
    check(options(), {OPT(unifiedUniform.on, 1)});

    // Without this feature the driver cannot switch IL on, although on(9) does so elsewhere. The
    // 0x100 of the group hint is gone as well, and 0x08 is added: 0xD7 becomes 0xDF.
    setChipFeature(chip, TZC_HW_FULL_LINKER, false);
    check(options(nullptr, on(9) | on(10)), {OPT(ph.opts, 0xDF), OPT(il.on, 0), OPT(is[0].on, 1),
                                             OPT(is[1].on, 0), OPT(ra.on, 0), OPT(gen.on, 0)});
}

TEST_F(Options, FollowTheProcess) {
    // The function returns a pointer to words shared by the whole process, so a copy of the full
    // record is taken before the first change.
    uint32_t* words = ztGetOptimizerOption();
    const auto saved = *reinterpret_cast<ztOPTIMIZER_OPTION*>(words);
    // The window takes two words in a row, the first for bs and the second for as.
    words[ztOPTION_DUMP_WINDOW] = 3;
    words[ztOPTION_DUMP_WINDOW + 1] = 9;
    // Both verbose words together give the dump mask 5, one bit for each.
    words[ztOPTION_DUMP_OPTIMIZER_VERBOSE] = words[ztOPTION_DUMP_CODEGEN_VERBOSE] = 1;
    words[ztOPTION_DUAL16_MODE] = 0;
    check(options(), {OPT(dump.bs, 3), OPT(dump.as, 9), OPT(dump.mask, 5), OPT(dual16.on, 0)});

    TZC_OPTIONS quiet;
    // The words still ask for dumps, but the compile flag silences them. The flag itself is kept
    // in the record.
    tzcOPTN_InitializeOptions(&quiet, &chip, TZC_COMPILE_NO_OPTION_DUMPS, 0);
    check(quiet, {OPT(dump.mask, 0), OPT(compileFlags, TZC_COMPILE_NO_OPTION_DUMPS)});

    // This level outweighs even the text: LOOP and IS1 stay off although asked for, while PAOPT,
    // RA and FCP stay on. The checks are EXPECTs and not ASSERTs, so a failure still reaches the
    // line that puts the words back.
    words[ztOPTION_DEBUG_LEVEL] = ztDEBUG_UNOPTIMIZED;
    check(options("-LOOP:on -IS1:on"), {OPT(loop.on, 0), OPT(is[1].on, 0), OPT(dce[1].on, 0),
                                        OPT(paopt.on, 1), OPT(ra.on, 1), OPT(fcp.on, 1)});
    *reinterpret_cast<ztOPTIMIZER_OPTION*>(words) = saved;
}

// Each key of each name changes a word of its own, and keys come in the order of the words.
TEST_F(Options, EveryKeyHasItsWord) {
    // The record is looked at as an array of 32-bit words, so a key can be judged by the word it
    // touches without naming the field.
    constexpr size_t kWordCount = sizeof(TZC_OPTIONS) / sizeof(uint32_t);
    // Returns the index of the one word that the text changes, or kWordCount if it changes none or
    // several.
    const auto changedWord = [](const std::string& text) -> size_t {
        TZC_OPTIONS before, after;
        // Both records start from the same pattern, so any difference comes from the parser. The
        // pattern is neither 77 nor an on or off value, or a key that works could look idle.
        std::memset(&before, 0x5A, sizeof before);
        after = before;
        tzcOPTN_ParseOptionString(text.c_str(), &after);
        const auto* a = reinterpret_cast<const uint32_t*>(&before);
        const auto* b = reinterpret_cast<const uint32_t*>(&after);
        const size_t changed = std::mismatch(a, a + kWordCount, b).first - a;
        // The bound is tested first: if nothing changed, changed equals kWordCount and the ranges
        // behind it would start past the end.
        const bool isOnlyOne =
            changed < kWordCount && std::equal(a + changed + 1, a + kWordCount, b + changed + 1);
        return isOnlyOne ? changed : kWordCount;
    };
    std::set<size_t> words;
    for (const OptionName& name : kOptionNames) {
        // A name for two instances writes to both records, and an IL level also sets whether IL is
        // on. Neither can pass a test for a single changed word.
        if (name.instanceCount == 2 || name.kind == TZC_OPTION_IL) continue;
        const std::string option = name.name;
        // The result is used without a check, so each kind in kOptionNames needs its row in
        // kOptionKinds.
        const auto kind = std::find_if(kOptionKinds.begin(), kOptionKinds.end(),
                                       [&](const auto& row) { return row.kind == name.kind; });
        size_t last = 0;
        for (const OptionField& field : kind->fields) {
            // An on/off key would not take a number, so it gets a word instead.
            const char* value = field.value == OPTION_ON_OFF ? "on" : "77";
            // Nothing is put between key and value, so a key that needs a colon before its value
            // has to bring it along.
            const size_t word = changedWord(option + ":" + field.key + value);
            EXPECT_LT(word, kWordCount) << option << ":" << field.key;
            // IS has long and short keys for the same word, such as before_bb for bb. The insert
            // runs only for IS, thanks to the &&, and fails on a word already seen, which marks
            // the second spelling.
            const bool isLongForm = name.kind == TZC_OPTION_IS && !words.insert(word).second;
            EXPECT_TRUE(isLongForm || word > last) << option << ":" << field.key;
            // A second spelling may point back to an earlier word. Taking the larger value keeps
            // that from loosening the order asked of the next key.
            last = std::max(last, word);
        }
    }
}

TEST_F(Options, RecordsByKindAndInstance) {
    TZC_OPTIONS all = options();
    std::set<TZC_PASS_OPTIONS*> records;
    // Runs past both ends of the known kinds, so that unknown ones are seen to give null.
    for (uint32_t kind = 0; kind < 40; ++kind) {
        const bool exists = kind >= TZC_OPTION_SCPP && kind <= TZC_OPTION_ATOMPATCH;
        TZC_PASS_OPTIONS* first = tzcOPTN_GetPassOptions(&all, kind, 0);
        TZC_PASS_OPTIONS* second = tzcOPTN_GetPassOptions(&all, kind, 1);
        EXPECT_EQ(first != nullptr, exists) << kind;
        // These four kinds have a second record. From TZC_OPTION_DUMP on the instance is not
        // looked at, so even instance 2 finds a record, while the other kinds return null for it.
        const bool isTwofold = kind == TZC_OPTION_CFO || kind == TZC_OPTION_IS ||
                               kind == TZC_OPTION_CPP || kind == TZC_OPTION_DCE;
        EXPECT_EQ(second != nullptr, isTwofold || (exists && kind >= TZC_OPTION_DUMP)) << kind;
        EXPECT_EQ(tzcOPTN_GetPassOptions(&all, kind, 2) != nullptr,
                  exists && kind >= TZC_OPTION_DUMP);
        if (first) records.insert(first);
        if (second) records.insert(second);
    }
    // The set counts an address once, however many instances lead to it.
    EXPECT_EQ(records.size(), 32u);
}

TEST_F(Options, OneKindAlone) {
    TZC_OPTIONS all = options();
    // The text for a single kind starts at the colon, without the name. The last argument picks
    // the instance, so CPP 0 stays on below while CPP 1 goes off.
    tzcOPTN_ParseSCPPOptions(":off:bs:3", &all, 0);
    tzcOPTN_ParseCPPOptions(":off", &all, 1);
    check(all, {OPT(scpp.on, 0), OPT(scpp.bs, 3), OPT(cpp[0].on, 1), OPT(cpp[1].on, 0)});
    // Starting SCPP afresh undoes its own changes only; CPP 1 stays off.
    tzcOPTN_InitializeSCPPOptions(&all, 2);
    check(all, {OPT(scpp.on, 1), OPT(scpp.bs, 0), OPT(cpp[1].on, 0)});
}

TEST_F(Options, AListedApplicationDoesWithoutAPass) {
    chip = useChip("full");
    {
        // The braces end this application before the next one is listed. Otherwise IS 0 would
        // still be off in the second check.
        const ListedApp app(kNoFirstSchedulerApps);
        check(options(), {OPT(is[0].on, 0), OPT(atomPatch.on, 1)});
    }
    const ListedApp app(kNoAtomicPatchApps);
    check(options(), {OPT(is[0].on, 1), OPT(atomPatch.on, 0)});
}

// The check answers whether a shader id is to be handled. With before no greater than after, the
// ids from one to the other, both included, are left out: 10 and 12 leave out 10, 11 and 12. An
// end set to kNoWindow is open, and two open ends leave out nothing.
TEST(OptionWindows, LeaveOutOrTakeOnly) {
    const struct {
        uint32_t before, after;
        std::vector<uint32_t> left;  // of 0 to 29
    } cases[] = {
        {kNoWindow, kNoWindow, {}},
        {kNoWindow, 2, {0, 1, 2}},
        {27, kNoWindow, {27, 28, 29}},
        {10, 12, {10, 11, 12}},
        {0, 0, {0}},
    };
    for (const auto& [before, after, left] : cases) {
        std::vector<uint32_t> found;
        for (uint32_t id = 0; id < 30; ++id) {
            if (!tzcOPTN_CheckShaderIdRange(id, before, after)) found.push_back(id);
        }
        EXPECT_EQ(found, left) << before << " " << after;
    }
    std::vector<uint32_t> taken;
    for (uint32_t id = 0; id < 30; ++id) {
        // With the ends the other way round the meaning turns: only ids strictly between them are
        // taken, so 13 and 10 give 11 and 12.
        if (tzcOPTN_CheckShaderIdRange(id, 13, 10)) taken.push_back(id);
    }
    EXPECT_THAT(taken, testing::ElementsAre(11, 12));
}

TEST(OptionWindows, OfDumps) {
    const auto isDumped = [](int32_t bs, int32_t as, uint32_t id, uint32_t kind = TZC_DUMP_SHADER) {
        // The mask holds two kinds and not TZC_DUMP_CODEGEN, which is asked for below to show that
        // a fitting id is not enough.
        const TZC_DUMP_OPTIONS dump = {{}, bs, as, TZC_DUMP_SHADER | TZC_DUMP_FINAL_IR};
        return tzcOPTN_CheckDumpFlag(&dump, id, kind);
    };
    // Both ends belong to the window, and id 0 is dumped even though it lies outside 3 to 5.
    EXPECT_TRUE(isDumped(3, 5, 3) && isDumped(3, 5, 5) && isDumped(3, 5, 0));
    EXPECT_FALSE(isDumped(3, 5, 2) || isDumped(3, 5, 6));
    // Negative ends turn the window into a gap: -5 and -9 leave out 5 to 9 and dump the rest.
    EXPECT_TRUE(isDumped(-5, -9, 4) && isDumped(-5, -9, 10) && isDumped(-5, -9, 0));
    EXPECT_FALSE(isDumped(-5, -9, 5) || isDumped(-5, -9, 9));
    // Two zeros mean no limit here, unlike in the range check above, where they stand for id 0
    // alone.
    EXPECT_TRUE(isDumped(0, 0, 77));
    EXPECT_FALSE(isDumped(0, 0, 77, TZC_DUMP_CODEGEN));
    EXPECT_FALSE(tzcOPTN_CheckDumpFlag(nullptr, 1, TZC_DUMP_SHADER));
}

}  // namespace
