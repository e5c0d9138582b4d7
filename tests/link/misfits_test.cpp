// Programs that must not link. Memory that stays behind is found by the sanitizer.
#include <gmock/gmock.h>

#include "bed/chip_with.h"
#include "bed/nur/passes.h"
#include "bed/refusal.h"
#include "hep_test.h"
#include "link/random_program.h"
#include "link/request.h"
#include "link/stage_text.h"
#include "nur/views.h"
#include "tzc/driver_options.h"
#include "tzc/nur/create.h"
#include "tzc/nur/query.h"
#include "tzc/nur/setters.h"
#include "tzc/nur/shader.h"
#include "tzc/shader_api.h"

namespace {

// One row of a table that expectStatuses runs: the sources to link, the status they must end with
// and the words of the report. It is an aggregate with defaults, so a row for a program that links
// may stop after the status, as {"fits", pairWith(out, in), ztSTATUS_OK} does. The order of the
// members is the order in which the rows give them, so a new member belongs at the end and needs a
// default.
struct Misfit {
    const char* what;
    std::vector<std::string> texts;
    ztSTATUS status;
    // A pattern and no plain text: rows write things like "'v' .* type", and dots stand for what
    // may vary. An empty one goes with programs that say nothing worth checking.
    const char* reason = "";  // in the one line that says why
    // Added to the flags that LinkRequest has by itself, never put in their place, so that the
    // levels and the code generation that a link needs stay on.
    uint32_t flags = 0;
};

// Links each row by itself on the given chip and compares both the status and the console. A row
// gets a fresh LinkRequest because a stage that has been linked cannot be linked again, and its
// `what` is printed with a failure, since the line number alone would be the same for the whole
// table.
void expectStatuses(std::initializer_list<Misfit> misfits,
                    const TZC_HW_CONFIG& chip = useChip("full")) {
    for (const Misfit& misfit : misfits) {
        {
            // The request lives in a block of its own. Its destructor has to run before the video
            // memory is counted below the block, or what the program still holds by right would be
            // counted as left behind.
            LinkRequest request(chip, misfit.texts);
            request.param.compileFlags |= misfit.flags;
            // The capture starts after the request is built and right before the link, so what is
            // compared below is what was printed by the link itself.
            hepTestCaptureConsole();
            EXPECT_EQ(request.link(), misfit.status) << misfit.what;
            // faultOfReport answers with an empty string if the console fits the status and the
            // reason, and otherwise with words that say what is wrong. Comparing with "" puts
            // these words into the failure message.
            EXPECT_EQ(faultOfReport(hepTestTakeConsole(), misfit.status, misfit.reason), "")
                << misfit.what;
        }
        // Refused programs are counted like linked ones: a link that gives up halfway must hand
        // back the video memory it took until then. The count is of the whole process, so a row
        // that leaves a node behind makes the rows after it fail as well.
        EXPECT_EQ(hepTestVideoMemoryNodeCount(), 0) << misfit.what;
    }
}

// Both declare `v`, which the first writes and the second reads.
std::vector<std::string> pairWith(const std::string& output, const std::string& input,
                                  const std::string& client = "VK") {
    // Only x is written and only x is read, so the same two lines of code suit a declaration from
    // float up to vec4, and rows can vary the width without touching the code. Element 0 of the
    // result is the vertex stage and element 1 the fragment stage. Many tests take just one of
    // them to put beside another partner.
    return {vertexText(output, "MOV v.x, place.x", client),
            fragmentText(input, "MOV color, v.xxxx", client)};
}

// Looks at which stages are there, whatever their code. The same lone fragment stage stands in two
// rows: without a flag it is refused for want of a vertex stage, and with
// TZC_COMPILE_SEPARATE_STAGES it links. A vertex stage alone links without that flag, so the two
// ends of the pipeline are not treated alike.
TEST(Misfits, StagesThatMakeNoProgram) {
    const std::string compute = stageText("VK:compute\ngroup_size 1 1 1", "", "");
    // A control stage without its evaluation stage, which is the half that the row "half of
    // tessellation" puts between a vertex and a fragment stage that would link by themselves.
    const std::string control = stageText("VK:TC\ninput_vertices 3\noutput_vertices 3", "", "");
    expectStatuses({
        {"none", {}, ztSTATUS_FAILED, "no stages"},
        {"no vertex stage", {fragmentText()}, ztSTATUS_FAILED, "the vertex stage is missing"},
        {"compute with others", {vertexText(), compute}, ztSTATUS_FAILED, "compute"},
        {"half of tessellation",
         {vertexText(), control, fragmentText()},
         ztSTATUS_FAILED,
         "tessellation"},
        {"no fragment stage", {vertexText()}, ztSTATUS_OK},
        {"a separate stage", {fragmentText()}, ztSTATUS_OK, "", TZC_COMPILE_SEPARATE_STAGES},
    });
}

// Calls each entry point with nothing, or with records that are all zero, and wants a refusal with
// a reason in place of a crash. The calls that get null records have nowhere to write a result, so
// the status and the console are all there is to check.
TEST(Misfits, NoRequest) {
    // The call under test is written as the first argument. Arguments are evaluated before the
    // body runs, so its report is already in the console when the body takes it. That is also why
    // the capture has to be started outside, before each use of this lambda.
    const auto expectRefusal = [](ztSTATUS status, const char* reason) {
        EXPECT_EQ(status, ztSTATUS_INVALID_ARGUMENT) << reason;
        EXPECT_EQ(faultOfReport(hepTestTakeConsole(), status, reason), "");
    };
    hepTestCaptureConsole();
    expectRefusal(tzcLinkProgram(nullptr, nullptr, nullptr), "no request");
    hepTestCaptureConsole();
    expectRefusal(tzcCreateKernel(nullptr, nullptr, nullptr), "no request");
    hepTestCaptureConsole();
    expectRefusal(tzcCompileShader(nullptr, nullptr), "no request");

    TZC_HW_PIPELINE_SHADERS_STATES states = {};
    int node;
    // With a node set there is something to give back, and this needs the context and its
    // function. The address of a local int is enough for that, as both calls must refuse before
    // they do anything with the node. With a null node the missing context might not matter.
    states.hints.sharedMemNode = &node;
    hepTestCaptureConsole();
    expectRefusal(tzcFinalizeHwPipelineShadersStates(nullptr, &states), "no systemContext");
    // All zero, so the context is there but has no function in it. The refusal moves on from "no
    // systemContext" to "no freeVideoMemory", which shows that the two are checked one after the
    // other.
    const TZC_SYSTEM_CONTEXT context = {};
    hepTestCaptureConsole();
    expectRefusal(tzcFinalizeHwPipelineShadersStates(&context, &states), "no freeVideoMemory");
    // The request itself is not null here, but its systemContext is, so the report has to name the
    // member and not the request.
    const TZC_HW_LINK_REQUEST request = {};
    hepTestCaptureConsole();
    expectRefusal(tzcProgramHwShaderStages(&request, &states, 0), "no systemContext");
}

// Requests whose counts, places and flags do not agree with what they point to. Each row spoils
// one thing in a request that links, and the first row spoils nothing, which proves that the
// starting point is good and that the later refusals come from the change.
TEST(Misfits, RequestsThatContradictThemselves) {
    // These three are static because the rows are lambdas that become plain function pointers.
    // Such lambdas cannot capture, but they may name variables with static storage.
    static TZC_PROGRAM_DESCRIPTOR_SET set;
    static TZC_PROGRAM_RESOURCE_LAYOUT layout;
    // Says that there is one library and leaves the pointer to the entries null, as the rows do
    // with sets, push constants and bindings: a count above zero with nothing behind it. The table
    // is never changed, so unlike the other two it needs no reset.
    static TZC_PROGRAM_LIB_LINK_TABLE libraries = {.count = 1};
    // Static variables keep their values if the test is run several times in one process, so both
    // start again from zero here. The layout is reset once more for each row.
    set = {};
    layout = {};
    // Each row is a change to the request, the status and the words that must say why. For stages
    // the reason names the place: the fragment stage belongs in place 4, so moving it to 3 with
    // std::exchange, which empties place 4 in the same step, is reported as "a fragment stage
    // stands in place 3".
    const struct {
        void (*change)(TZC_PROGRAM_LINK_PARAM& request);
        ztSTATUS status;
        const char* reason;
    } mistakes[] = {
        {[](auto&) {}, ztSTATUS_OK, ""},
        {[](auto&) { layout = {.setCount = 1}; }, ztSTATUS_INVALID_ARGUMENT, "sets"},
        {[](auto&) { layout = {.pushConstCount = 1}; }, ztSTATUS_INVALID_ARGUMENT, "pushConsts"},
        {[](auto&) {
             set.bindingCount = 1;
             layout = {.setCount = 1, .sets = &set};
         },
         ztSTATUS_INVALID_ARGUMENT, "bindings"},
        {[](auto& request) { request.libraryLinks = &libraries; }, ztSTATUS_INVALID_ARGUMENT,
         "1 libraries"},
        {[](auto& request) { request.shaders[3] = std::exchange(request.shaders[4], nullptr); },
         ztSTATUS_INVALID_ARGUMENT, "a fragment stage stands in place 3"},
        {[](auto& request) {
             request.shaders[5] = std::exchange(request.shaders[4], nullptr);
             request.shaders[5]->kind = NUR_SHADER_LIBRARY;
         },
         ztSTATUS_INVALID_ARGUMENT, "a library stage stands in place 5"},
        {[](auto& request) { request.shaders[4]->kind = NUR_SHADER_UNKNOWN; },
         ztSTATUS_INVALID_ARGUMENT, "the kind 0, and no NUR_SHADER_"},
        {[](auto& request) { request.compileFlags &= ~TZC_COMPILE_CODEGEN; },
         ztSTATUS_INVALID_ARGUMENT, "TZC_COMPILE_CODEGEN"},
        {[](auto& request) { request.compileFlags &= ~TZC_COMPILE_TO_MACHINE; },
         ztSTATUS_INVALID_ARGUMENT, "TZC_COMPILE_"},
    };
    for (const auto& [change, status, reason] : mistakes) {
        LinkRequest request(useChip("full"), {vertexText(), fragmentText()});
        // The order matters: reset the layout, hang it into the request, then apply the change. A
        // row that assigns to `layout` is seen through the pointer set here, and a row before it
        // leaves no count behind. Changing first and resetting afterwards would wipe out the
        // mistake.
        layout = {};
        request.param.resourceLayout = &layout;
        change(request.param);
        hepTestCaptureConsole();
        EXPECT_EQ(request.link(), status) << reason;
        EXPECT_EQ(faultOfReport(hepTestTakeConsole(), status, reason), "");
    }
}

// Requests that are odd but can be carried out. The link must return ztSTATUS_OK for each of them
// and say on the console what it found. The first row changes nothing and has the pattern "^$", so
// a request without mistakes must print nothing at all.
TEST(Misfits, WhatADriverHardlyMeansIsNoticed) {
    const std::pair<void (*)(LinkRequest&), const char*> mistakes[] = {
        {[](LinkRequest&) {}, "^$"},
        {[](LinkRequest& r) { r.param.compileFlags |= TZC_DRIVER_INLINE; },
         "compileFlags have 0x200, which is no"},
        {[](LinkRequest& r) {
             // Stands in for the allocator of the context. It hands all arguments on, then adds 4
             // to the number that the eighth one points to, as std::get counts from zero. An
             // address that was a multiple of 256 then ends in 4, which is what the warning
             // quotes. Having no captures, the lambda turns into the function pointer the context
             // holds.
             r.context.allocateVideoMemory = [](auto... arguments) {
                 // The status is kept and returned unchanged, so for the link the allocation has
                 // succeeded and the address is the one thing that is odd.
                 const ztSTATUS status = ztoSHADER_AllocateVidMem(arguments...);
                 *std::get<7>(std::tuple(arguments...)) += 4;
                 return status;
             };
         },
         "instruction memory .* address 0x.*4, which must be a multiple of 256"},
    };
    for (const auto& [change, warning] : mistakes) {
        LinkRequest request(useChip("full"), {vertexText()});
        // The change gets the whole LinkRequest and not just its parameters, because one row has
        // to reach into the context.
        change(request);
        hepTestCaptureConsole();
        EXPECT_EQ(request.link(), ztSTATUS_OK);
        EXPECT_THAT(hepTestTakeConsole(), testing::ContainsRegex(warning));
    }
}

// One stage, up to a level.
void compileFirst(LinkRequest& request, uint32_t compileFlags,
                  uint32_t stage = TZC_PEP_STAGE_FRAGMENT) {
    // Compiles one stage of a request in place, as a driver does that starts before it knows the
    // rest of the pipeline. The shader stays in the request, so a later link goes on from the
    // level reached here. No layout is passed, which several tests rely on, and the null below
    // says that no executable is wanted. The stage must be present, and the client is
    // NUR_CLIENT_VK whatever the text said.
    TZC_COMPILE_PARAM alone = {.clientApi = NUR_CLIENT_VK,
                               .systemContext = &request.context,
                               .compileFlags = compileFlags,
                               .shader = request.param.shaders[stage]};
    EXPECT_EQ(tzcCompileShader(&alone, nullptr), ztSTATUS_OK);
}

// Binds one resource in the fragment stage and gives a layout with one descriptor, which fits in
// some rows and is wrong in the others by its type, its binding, its stage or its kind. Each row
// runs three times, so the answer must not depend on whether the stage was partly compiled before
// the layout was known.
TEST(Misfits, ResourcesThatTheLayoutLacks) {
    // A binding has a mask with one bit for each stage, not the number of the stage. The fragment
    // stage has the number 4, so this is 1 << 4, or 16. The row that must fail for its stage uses
    // 1 << 0, which is the vertex stage.
    constexpr uint32_t kInFragment = 1 << TZC_PEP_STAGE_FRAGMENT;
    // The pieces are put together by the rows. `data` ends in the middle of a declaration, after
    // "struct Data ", so that a row adds the storage and the name: data + "push_constant pushed;"
    // declares the structure and one block of it.
    const std::string map = "sampler2D uniform layout(set=0 binding=0) map;",
                      sampling = "TEXLD color, map, vec2(0.5, 0.5)",
                      texels = "samplerBuffer uniform layout(set=0 binding=0) texels;",
                      fetching = "TEXLD_U color, texels, 7",
                      data = "struct Data { vec4 a; }\nstruct Data ";
    const struct {
        std::string declarations, code;
        // Written as type, set, binding and count in the inner braces, then the mask of stages.
        // {{..., 0, 1, 1}, kInFragment} is therefore one descriptor at set 0, binding 1, and it
        // leaves `map` at binding 0 without any.
        TZC_PROGRAM_BINDING binding;
        ztSTATUS status;
        // Names the resource and, where the type is wrong, both the type found and the one needed.
        // The same sampler2D is tried against a sampled image and a storage image, which must be
        // reported as type 2 and type 3, so a message that always quoted one number would not
        // pass.
        const char* reason;
    } cases[] = {
        {map,
         sampling,
         {{TZC_DESCRIPTOR_COMBINED_IMAGE_SAMPLER, 0, 0, 1}, kInFragment},
         ztSTATUS_OK,
         ""},
        {map,
         sampling,
         {{TZC_DESCRIPTOR_SAMPLED_IMAGE, 0, 0, 1}, kInFragment},
         ztSTATUS_INVALID_ARGUMENT,
         "type 2 at set 0, binding 0, where 'map' .* needs TZC_DESCRIPTOR_COMBINED_IMAGE_SAMPLER"},
        {map,
         sampling,
         {{TZC_DESCRIPTOR_STORAGE_IMAGE, 0, 0, 1}, kInFragment},
         ztSTATUS_INVALID_ARGUMENT,
         "type 3 at set 0, binding 0, where 'map' .* needs TZC_DESCRIPTOR_COMBINED_IMAGE_SAMPLER"},
        {texels,
         fetching,
         {{TZC_DESCRIPTOR_UNIFORM_TEXEL_BUFFER, 0, 0, 1}, kInFragment},
         ztSTATUS_OK,
         ""},
        {map + "image_2d uniform layout(set=0 binding=0) picture;",
         "IMG_LOAD color, picture, ivec2(0, 0)",
         {{TZC_DESCRIPTOR_STORAGE_IMAGE, 0, 0, 1}, kInFragment},
         ztSTATUS_OK,
         ""},
        {texels,
         fetching,
         {{TZC_DESCRIPTOR_COMBINED_IMAGE_SAMPLER, 0, 0, 1}, kInFragment},
         ztSTATUS_INVALID_ARGUMENT,
         "where 'texels' .* needs TZC_DESCRIPTOR_UNIFORM_TEXEL_BUFFER"},
        {map,
         sampling,
         {{TZC_DESCRIPTOR_COMBINED_IMAGE_SAMPLER, 0, 1, 1}, kInFragment},
         ztSTATUS_INVALID_ARGUMENT,
         "no descriptor .* binding 0, where the fragment .* 'map'"},
        {map,
         sampling,
         {{TZC_DESCRIPTOR_COMBINED_IMAGE_SAMPLER, 0, 0, 1}, 1 << 0},
         ztSTATUS_INVALID_ARGUMENT,
         "no descriptor .* for its stage"},
        {"sampler2D uniform map;",
         sampling,
         {{TZC_DESCRIPTOR_COMBINED_IMAGE_SAMPLER, 0, 0, 1}, kInFragment},
         ztSTATUS_INVALID_ARGUMENT,
         "'map' of the fragment stage has no binding"},
        {data + "buffer layout(std430 set=0 binding=0) data;",
         "LOAD color, data, 0u",
         {{TZC_DESCRIPTOR_UNIFORM_BUFFER, 0, 0, 1}, kInFragment},
         ztSTATUS_INVALID_ARGUMENT,
         "no descriptor of its kind .* 'data'"},
        {data + "push_constant pushed;",
         "LOAD color, pushed, 0u",
         {{TZC_DESCRIPTOR_UNIFORM_BUFFER, 0, 0, 1}, kInFragment},
         ztSTATUS_INVALID_ARGUMENT,
         "no push constants at byte 0, .* 'pushed'"},
        {data + "push_constant pushed; struct Data push_constant more; vec4 global v;",
         "LOAD v, more, 0u\nLOAD color, pushed, 0u\nADD color, color, v",
         {{TZC_DESCRIPTOR_UNIFORM_BUFFER, 0, 0, 1}, kInFragment},
         ztSTATUS_INVALID_ARGUMENT,
         "'more' and 'pushed', .* more than one block"},
        {"image_2d uniform layout(set=0 binding=0) picture; ivec4 global n;",
         "GET_SAMPLER_LS n, picture, 0\nCONVERT color, n",
         {{TZC_DESCRIPTOR_STORAGE_IMAGE, 0, 0, 1}, kInFragment},
         ztSTATUS_INVALID_DATA,
         "how many levels or samples 'picture' has"},
    };
    // Runs each row at three levels. Level 0 means no compile before the link. The unary plus on
    // the enumerators makes them plain integers, as the braces of the loop must hold values of one
    // type together with the 0.
    for (const auto& [declarations, code, binding, status, reason] : cases) {
        // The stage may have been compiled up to a level before, without the layout.
        for (const uint32_t level : {0, +TZC_COMPILE_TO_HIGH, +TZC_COMPILE_TO_MACHINE}) {
            // The set and the layout point into the row and into each other, and the request keeps
            // just a pointer to the layout. They are declared before the request so that they
            // outlive it.
            const TZC_PROGRAM_DESCRIPTOR_SET set = {1, &binding};
            TZC_PROGRAM_RESOURCE_LAYOUT layout = {.setCount = 1, .sets = &set};
            LinkRequest request(useChip("full"), {vertexText(), fragmentText(declarations, code)});
            // The capture starts before the early compile, so that a complaint made too soon, when
            // the layout is not known yet, would show up in the report as well.
            hepTestCaptureConsole();
            if (level) compileFirst(request, level);
            // The layout is hung in only after the early compile. This is the order the test is
            // about: the stage has gone up to a level without it, and the link has to check the
            // resources all the same.
            request.param.resourceLayout = &layout;
            EXPECT_EQ(request.link(), status) << declarations << level;
            EXPECT_EQ(faultOfReport(hepTestTakeConsole(), status, reason), "")
                << declarations << level;
        }
    }
}

// Front ends declare all that a header has. The layout has another resource at the binding, or
// none.
TEST(Misfits, WhatNobodyReadsNeedsNoPlaceInTheResourceLayout) {
    // `pushed` goes one step further than `data` and already has the storage class, so that a row
    // adds just the layout and the name of the block.
    const std::string data = "struct Data { vec4 a; } struct Data ",
                      pushed = data + "push_constant ";
    // The code of most rows writes a constant to the output, so whatever is declared beside it is
    // not read. Rows with two blocks of push constants read one of them and leave the other: two
    // blocks are a mistake if both are read, and none if one is.
    const struct {
        std::string declarations, code = "MOV color, 1.0";
    } rows[] = {
        {"sampler2D uniform layout(set=0 binding=0) x;"},
        {"sampler2D[3] uniform layout(set=0 binding=0) x;"},
        {"image_2d uniform layout(set=0 binding=0) x;"},
        {"sampler uniform layout(set=0 binding=0) x;"},
        {data + "buffer layout(std430 set=0 binding=0) x;"},
        {data + "uniform layout(std140 set=0 binding=0) x;"},
        {data + "uniform layout(std140) x;"},
        {"vec4 uniform x;"},
        {pushed + "layout(std430 offset=64) x;"},
        {pushed + "x; struct Data push_constant y;", "LOAD color, x, 0u"},
        {pushed + "x; struct Data push_constant y;", "LOAD color, y, 0u"},
        {pushed + "x; struct Data push_constant layout(std430 offset=64) y;", "LOAD color, x, 0u"},
    };
    constexpr uint32_t kInFragment = 1 << TZC_PEP_STAGE_FRAGMENT;
    // Covers the bytes 0 to 15, which is the one vec4 that a block at offset 0 has. The blocks at
    // offset 64 lie outside it entirely, and this must not matter as long as no code reads them.
    const TZC_PROGRAM_PUSH_CONST_RANGE range = {{0, 16}, kInFragment};
    for (const auto& [declarations, code] : rows) {
        for (const uint32_t level : {0, +TZC_COMPILE_TO_HIGH, +TZC_COMPILE_TO_MACHINE}) {
            // No declared resource fits all five types, so each row meets descriptors that would
            // be refused if its resource were read. With 12 rows and 3 levels this makes 180
            // links, each of which has to end well.
            for (const TZC_DESCRIPTOR_TYPE type :
                 {TZC_DESCRIPTOR_SAMPLER, TZC_DESCRIPTOR_SAMPLED_IMAGE,
                  TZC_DESCRIPTOR_STORAGE_IMAGE, TZC_DESCRIPTOR_UNIFORM_BUFFER,
                  TZC_DESCRIPTOR_STORAGE_BUFFER}) {
                const TZC_PROGRAM_BINDING binding = {{type, 0, 0, 1}, kInFragment};
                const TZC_PROGRAM_DESCRIPTOR_SET set = {1, &binding};
                TZC_PROGRAM_RESOURCE_LAYOUT layout = {
                    .setCount = 1, .sets = &set, .pushConstCount = 1, .pushConsts = &range};
                LinkRequest request(useChip("full"),
                                    {vertexText(), fragmentText(declarations, code)});
                hepTestCaptureConsole();
                if (level) compileFirst(request, level);
                request.param.resourceLayout = &layout;
                EXPECT_EQ(request.link(), ztSTATUS_OK) << declarations << level << " " << type;
                // The console must be empty too. A warning about an unread resource would come up
                // in every program whose front end declares whole headers.
                EXPECT_EQ(hepTestTakeConsole(), "") << declarations << level << " " << type;
            }
        }
    }
}

// TZC_COMPILE_ROBUST_ACCESS is built into the code that computes addresses, so it cannot change
// once a stage has such code. The rows show the border: after TZC_COMPILE_TO_MIDDLE the flag may
// still be added, after TZC_COMPILE_TO_LOW it may not. A stage that accesses no memory may change
// it at that level too.
TEST(Misfits, AddressesHaveTheirBoundsFromTheFirstCompileOn) {
    constexpr uint32_t kRobust = TZC_COMPILE_ROBUST_ACCESS;
    const std::string data = "struct Data { vec4 a; } struct Data buffer data;";
    const struct {
        std::string declarations, code;
        // `first` is all the early compile gets, level and flag together. `later` is added to the
        // flags of the link. A row whose two sides agree on the flag passes even at
        // TZC_COMPILE_TO_LOW, so it is the difference that is refused and not the flag.
        uint32_t first, later;
        const char* reason;
    } rows[] = {
        {data, "LOAD color, data, 0u", TZC_COMPILE_TO_LOW, kRobust, "without .* on with it"},
        {data, "LOAD color, data, 0u", TZC_COMPILE_TO_MACHINE | kRobust, 0, "with .* on without"},
        {data, "LOAD color, data, 0u", TZC_COMPILE_TO_LOW | kRobust, kRobust, ""},
        {data, "LOAD color, data, 0u", TZC_COMPILE_TO_MIDDLE, kRobust, ""},
        {"", "MOV color, 1.0", TZC_COMPILE_TO_LOW, kRobust, ""},
    };
    for (const auto& [declarations, code, first, later, reason] : rows) {
        LinkRequest request(useChip("full"), {vertexText(), fragmentText(declarations, code)});
        compileFirst(request, first);
        request.param.compileFlags |= later;
        // A row without a reason is one that must link, so the status need not be written in the
        // table. An empty string marks success here, which is why no row may refuse without words.
        const ztSTATUS status = *reason ? ztSTATUS_INVALID_ARGUMENT : ztSTATUS_OK;
        // Starts after the early compile, unlike in the tests that hand in a layout late. The
        // refusal has to come from the link, where the two sets of flags meet.
        hepTestCaptureConsole();
        EXPECT_EQ(request.link(), status) << first << " " << later;
        EXPECT_EQ(faultOfReport(hepTestTakeConsole(), status, reason), "") << first << " " << later;
    }
}

// Reading behind the end of the push constants is reported, but the link goes through. The two
// programs below sit on either side of the border, and both are linked from each of the three
// levels.
TEST(Misfits, PushConstantsThatEndBeforeWhatIsReadAreNoticed) {
    // 24 bytes, from 0 to 23. The first program reads a vec4 at byte 16, which takes 16 to 31, so
    // the last byte it wants is 31 and the warning names that one. The read begins inside the
    // range, so checking its start alone would not find it.
    const TZC_PROGRAM_PUSH_CONST_RANGE range = {{0, 24}, 1 << TZC_PEP_STAGE_FRAGMENT};
    TZC_PROGRAM_RESOURCE_LAYOUT layout = {.pushConstCount = 1, .pushConsts = &range};
    for (const uint32_t level : {0, +TZC_COMPILE_TO_HIGH, +TZC_COMPILE_TO_MACHINE}) {
        LinkRequest request(
            useChip("full"),
            {vertexText(), fragmentText("struct Data { vec4 a; vec4 b; }"
                                        "struct Data push_constant layout(std430 offset=0) pushed;",
                                        "LOAD color, pushed, 16u")});
        if (level) compileFirst(request, level);
        request.param.resourceLayout = &layout;
        hepTestCaptureConsole();
        EXPECT_EQ(request.link(), ztSTATUS_OK);
        EXPECT_THAT(hepTestTakeConsole(),
                    testing::HasSubstr("no push constants at byte 31, which the fragment stage "
                                       "reads from 'pushed'"))
            << level;
        // The same range with a read that just fits. `a` takes the bytes 0 to 15, `b` 16 to 19 and
        // `c` 20 to 23, because a ucvec4 has one byte for each component. Counting its components
        // as four bytes each would give byte 35 and a warning that must not come.
        LinkRequest small(
            useChip("full"),
            {vertexText(), fragmentText("struct Data { vec4 a; uint b; ucvec4 c; }"
                                        "struct Data push_constant layout(std430 offset=0) pushed;"
                                        "ucvec4 global bytes;",
                                        "LOAD bytes, pushed, 20u\n CONVERT color, bytes")});
        if (level) compileFirst(small, level);
        small.param.resourceLayout = &layout;
        hepTestCaptureConsole();
        EXPECT_EQ(small.link(), ztSTATUS_OK);
        EXPECT_EQ(hepTestTakeConsole(), "") << level;
    }
}

// Also if the driver has not initialized it.
TEST(Misfits, WhatAFailedLinkWasToFillMayBeFinalized) {
    // Fills each record with the byte 0xA5, using the size of the type its pointer has. All
    // pointers and counts in it are then garbage, and a finalizer would stumble over them unless
    // the failed call has written the record anew.
    const auto spoil = [](auto*... records) { (std::memset(records, 0xA5, sizeof *records), ...); };
    LinkRequest request(
        useChip("full"),
        {vertexText(), fragmentText("sampler2D uniform map;", "TEXLD color, map, vec2(0.5, 0.5)")});
    TZC_PROGRAM_RESOURCE_LAYOUT layout = {};  // lacks `map`
    request.param.resourceLayout = &layout;
    const auto endStates = [&] {
        return tzcFinalizeHwPipelineShadersStates(&request.context, &request.states);
    };
    // The empty braces are a null pointer. The first round fails late, when the layout turns out
    // to lack the resource. The second fails at once, for want of a request. Both have to leave
    // records that can be finalized, and the records are spoiled again before each round.
    for (TZC_PROGRAM_LINK_PARAM* param : {&request.param, {}}) {
        spoil(&request.pep, &request.states);
        EXPECT_EQ(tzcLinkProgram(param, &request.pep, &request.states), ztSTATUS_INVALID_ARGUMENT);
        EXPECT_EQ(tzcFinalizePEP(&request.pep), ztSTATUS_OK);
        EXPECT_EQ(endStates(), ztSTATUS_OK);
    }
    TZC_KERNEL_EXECUTABLE_PROFILE kep;
    // The record of a kernel has not been initialized at all before this, and the states have been
    // finalized by the loop. Spoiling both makes sure that tzcCreateKernel depends on neither.
    spoil(&kep, &request.states);
    EXPECT_EQ(tzcCreateKernel(nullptr, &kep, &request.states), ztSTATUS_INVALID_ARGUMENT);
    EXPECT_EQ(tzcFinalizeKEP(&kep), ztSTATUS_OK);
    EXPECT_EQ(endStates(), ztSTATUS_OK);
    // Spoils just the executable inside the kernel's record, and the states again.
    // tzcCompileShader has nothing to do with the states. They stay spoiled until
    // tzcProgramHwShaderStages gets them three lines on, which is the call that has to repair
    // them.
    spoil(&kep.sep, &request.states);
    EXPECT_EQ(tzcCompileShader(nullptr, &kep.sep), ztSTATUS_INVALID_ARGUMENT);
    EXPECT_EQ(tzcFinalizeSEP(&kep.sep), ztSTATUS_OK);
    EXPECT_EQ(tzcProgramHwShaderStages(nullptr, &request.states, 0), ztSTATUS_INVALID_ARGUMENT);
    EXPECT_EQ(endStates(), ztSTATUS_OK);
}

// An image and a sampler with a descriptor each, which the shader joins to one sampler2D called
// `both`. The layout is then checked for the two parts and not for the joined symbol. The rows go
// on to pairs that cannot be joined: parts of the wrong sort, images of another type, and an
// element that the array lacks.
TEST(Misfits, TexturesAndSamplersThatAreBoundApart) {
    const std::string image = "image_2d uniform layout(set=0 binding=0) map;",
                      sampler = "sampler uniform layout(set=0 binding=1) filter;",
                      pair = "sampler2D global sampled(map, filter) both;";
    const struct {
        std::string declarations;
        // `first` stands at binding 0, where `map` is, and `second` at binding 1, where `filter`
        // is. Two sampled images are wrong at binding 1 only, and the reason has to name 'filter'
        // there and not 'map'.
        uint32_t first, second;  // what the layout has at the two bindings
        ztSTATUS status;
        const char* reason;
        // Runs before the one TEXLD that each row has. The row that uses it samples a correct
        // usampler2D made of the same image first, and the wrong pair after it must still be
        // found: an image that has passed once is not right for every sampler type.
        std::string codeBefore = "";
    } rows[] = {
        {image + sampler + pair, TZC_DESCRIPTOR_SAMPLED_IMAGE, TZC_DESCRIPTOR_SAMPLER, ztSTATUS_OK,
         ""},
        {image + sampler + pair, TZC_DESCRIPTOR_STORAGE_IMAGE, TZC_DESCRIPTOR_SAMPLER,
         ztSTATUS_INVALID_ARGUMENT, "of its kind .* binding 0, .* 'map'"},
        {image + sampler + pair, TZC_DESCRIPTOR_SAMPLED_IMAGE, TZC_DESCRIPTOR_SAMPLED_IMAGE,
         ztSTATUS_INVALID_ARGUMENT, "of its kind .* binding 1, .* 'filter'"},
        {"image_2d uniform map;" + sampler + pair, TZC_DESCRIPTOR_SAMPLED_IMAGE,
         TZC_DESCRIPTOR_SAMPLER, ztSTATUS_INVALID_ARGUMENT, "'map' .* no binding"},
        {image + "sampler2D uniform layout(set=0 binding=1) filter;" + pair,
         TZC_DESCRIPTOR_SAMPLED_IMAGE, TZC_DESCRIPTOR_COMBINED_IMAGE_SAMPLER,
         ztSTATUS_NOT_A_SAMPLER, "'both' .* takes for a sampler 'filter'"},
        {image + sampler + "sampler2D global sampled(filter, filter) both;",
         TZC_DESCRIPTOR_SAMPLED_IMAGE, TZC_DESCRIPTOR_SAMPLER, ztSTATUS_NOT_A_SAMPLER,
         "'both' .* takes for an image 'filter', a sampler"},
        {"image_3d uniform layout(set=0 binding=0) map;" + sampler + pair,
         TZC_DESCRIPTOR_SAMPLED_IMAGE, TZC_DESCRIPTOR_SAMPLER, ztSTATUS_INVALID_DATA,
         "'both' .* type sampler2D, and its image 'map' the type image_3d"},
        {"uimage_2d uniform layout(set=0 binding=0) map;" + sampler + pair,
         TZC_DESCRIPTOR_SAMPLED_IMAGE, TZC_DESCRIPTOR_SAMPLER, ztSTATUS_INVALID_DATA,
         "'map' the type uimage_2d"},
        {"uimage_2d uniform layout(set=0 binding=0) map;" + sampler +
             "usampler2D global sampled(map, filter) right; uvec4 global n;" + pair,
         TZC_DESCRIPTOR_SAMPLED_IMAGE, TZC_DESCRIPTOR_SAMPLER, ztSTATUS_INVALID_DATA,
         "'both' .* type sampler2D, and its image 'map' the type uimage_2d",
         "TEXLD n, right, vec2(0.5, 0.5)\n"},
        // It has no registers, whatever its flags say.
        {image + sampler + "sampler2D global sampled(map, filter) both flags(0x10);",
         TZC_DESCRIPTOR_SAMPLED_IMAGE, TZC_DESCRIPTOR_SAMPLER, ztSTATUS_OK, ""},
        {"image_2d[2] uniform layout(set=0 binding=0) map;" + sampler +
             "sampler2D global sampled(map[2], filter) both;",
         TZC_DESCRIPTOR_SAMPLED_IMAGE, TZC_DESCRIPTOR_SAMPLER, ztSTATUS_INVALID_INDEX,
         "element 2 of 'map', which has 2"},
    };
    for (const auto& [declarations, first, second, status, reason, codeBefore] : rows) {
        // Both descriptors are there in every row and are seen by the fragment stage, so a refusal
        // comes from the type at a binding or from the declarations, never from a missing entry.
        // The 2 in the set below must agree with the length of this array.
        const TZC_PROGRAM_BINDING bindings[] = {{{first, 0, 0, 1}, 1 << TZC_PEP_STAGE_FRAGMENT},
                                                {{second, 0, 1, 1}, 1 << TZC_PEP_STAGE_FRAGMENT}};
        const TZC_PROGRAM_DESCRIPTOR_SET set = {2, bindings};
        TZC_PROGRAM_RESOURCE_LAYOUT layout = {.setCount = 1, .sets = &set};
        LinkRequest request(
            useChip("full"),
            {vertexText(),
             fragmentText(declarations, codeBefore + "TEXLD color, both, vec2(0.5, 0.5)")});
        request.param.resourceLayout = &layout;
        hepTestCaptureConsole();
        EXPECT_EQ(request.link(), status) << declarations;
        EXPECT_EQ(faultOfReport(hepTestTakeConsole(), status, reason), "") << declarations;
    }
}

// Its registers were given out without the layout, so the profile could not name them.
// No stage can hand it on, whether or not code chooses among several.
TEST(Misfits, ATextureWithItsSamplerIsNoInputOrOutput) {
    for (const uint32_t storage : {NUR_STORAGE_IN, NUR_STORAGE_OUT}) {
        for (const std::string place : {"", "[i.x]"}) {
            // With an index in the code the symbol has to be an array, so the type follows the
            // place. `i` is set to 1 in either case and used only by the indexed form.
            const std::string type = place.empty() ? "sampler2D " : "sampler2D[2] ";
            LinkRequest request(
                useChip("full"),
                {vertexText(),
                 fragmentText("image_2d uniform layout(set=0 binding=0) map;"
                              "sampler[2] uniform layout(set=0 binding=1) filter; int global i;" +
                                  type + (storage == NUR_STORAGE_IN ? "in" : "out") + " both;",
                              "MOV i, 1\nTEXLD color, both" + place + ", vec2(0.5, 0.5)")});
            NUR_Shader* shader = request.param.shaders[TZC_PEP_STAGE_FRAGMENT];
            // The pair is set through the interface and not in the text. For the array,
            // NUR_ELEMENT_BY_REGISTER stands where the other case has element 0 of `filter`, which
            // is declared with two elements so that there is something to choose.
            nurSymbolSetSampledImage(findSymbol(shader, "both"), findSymbol(shader, "map"), 0,
                                     findSymbol(shader, "filter"),
                                     place.empty() ? 0 : NUR_ELEMENT_BY_REGISTER);
            hepTestCaptureConsole();
            EXPECT_EQ(request.link(), ztSTATUS_INVALID_DATA);
            EXPECT_THAT(hepTestTakeConsole(), testing::HasSubstr("not NUR_STORAGE_GLOBAL"));
        }
    }
}

// A stage that was compiled the whole way without a layout has its code, and the layout comes too
// late for it. This is the counterpart to the tests that use compileFirst, where a stage has
// merely reached a level and the link can still fit it to the layout.
TEST(Misfits, AStageIsNotCompiledBeforeItsLink) {
    const TZC_PROGRAM_BINDING binding = {{TZC_DESCRIPTOR_COMBINED_IMAGE_SAMPLER, 0, 0, 1},
                                         1 << TZC_PEP_STAGE_FRAGMENT};
    const TZC_PROGRAM_DESCRIPTOR_SET set = {1, &binding};
    TZC_PROGRAM_RESOURCE_LAYOUT layout = {.setCount = 1, .sets = &set};
    LinkRequest request(
        useChip("full"),
        {vertexText(), fragmentText("sampler2D uniform layout(set=0 binding=0) map;",
                                    "TEXLD color, map, vec2(0.5, 0.5)")});
    // Takes the complete flags of the link, TZC_COMPILE_CODEGEN among them, and no layout. That
    // flag is what sets it apart from a compile up to TZC_COMPILE_TO_MACHINE, which a link accepts
    // afterwards.
    TZC_COMPILE_PARAM alone = {.clientApi = NUR_CLIENT_VK,
                               .systemContext = &request.context,
                               .compileFlags = request.param.compileFlags,
                               .shader = request.param.shaders[TZC_PEP_STAGE_FRAGMENT]};
    // An assertion that ends the test, because without a successful compile the refusal below
    // would prove nothing.
    ASSERT_EQ(tzcCompileShader(&alone, nullptr), ztSTATUS_OK);
    request.param.resourceLayout = &layout;
    hepTestCaptureConsole();
    EXPECT_EQ(request.link(), ztSTATUS_INVALID_ARGUMENT);
    EXPECT_EQ(faultOfReport(hepTestTakeConsole(), ztSTATUS_INVALID_ARGUMENT,
                            "the fragment stage has got its code before"),
              "");
}

// A link without the layout leaves no record of it either.
TEST(Misfits, AStageIsNotLinkedWithoutItsLayoutBefore) {
    const TZC_PROGRAM_BINDING binding = {{TZC_DESCRIPTOR_COMBINED_IMAGE_SAMPLER, 0, 0, 1},
                                         1 << TZC_PEP_STAGE_VERTEX};
    const TZC_PROGRAM_DESCRIPTOR_SET set = {1, &binding};
    TZC_PROGRAM_RESOURCE_LAYOUT layout = {.setCount = 1, .sets = &set};
    LinkRequest first(useChip("full"), {vertexText("sampler2D uniform layout(set=0 binding=0) map;",
                                                   "TEXLD gl_Position, map, vec2(0.5, 0.5)")});
    // So that the link itself places the uniforms.
    setChipFeature(first.chip, TZC_HW_FIXED_CONST_ALLOC, true);
    setChipFeature(first.chip, TZC_HW_SAMPLERS_FROM_BOTTOM, true);
    ASSERT_EQ(first.link(), ztSTATUS_OK);
    // Made from the chip of the first request, after the two features were set there, so both
    // links are for the same chip and a difference between chips cannot be the cause of the
    // refusal. It has no texts, so the client has to be filled in by hand.
    LinkRequest second(first.chip);
    second.param.clientApi = NUR_CLIENT_VK;
    // A plain pointer, which does not pass the shader on to the second request. `first` is
    // declared earlier and so destroyed later, and the shader stays valid for as long as `second`
    // points to it.
    second.param.shaders[TZC_PEP_STAGE_VERTEX] = first.param.shaders[TZC_PEP_STAGE_VERTEX];
    second.param.resourceLayout = &layout;
    hepTestCaptureConsole();
    EXPECT_EQ(second.link(), ztSTATUS_INVALID_ARGUMENT);
    EXPECT_EQ(faultOfReport(hepTestTakeConsole(), ztSTATUS_INVALID_ARGUMENT,
                            "the vertex stage has got its code before"),
              "");
}

// Its operands name registers of the chip then, also in a copy.
TEST(Misfits, AShaderGetsItsCodeOnce) {
    for (const bool isLinked : {false, true}) {
        for (const bool isCopied : {false, true}) {
            LinkRequest request(useChip("full"),
                                {stageText("VK:compute\ngroup_size 1 1 1", "", "")});
            ASSERT_EQ(request.link(), ztSTATUS_OK);
            // `shader` is a reference to the place in the request, and `first` is a copy of the
            // pointer in it. The copy of the shader can thus be put into the request simply by
            // writing to `shader`, while `first` remembers the original.
            NUR_Shader *&shader = request.param.shaders[TZC_PEP_STAGE_COMPUTE], *first = shader;
            if (isCopied) {
                ASSERT_EQ(tzcCopyShader(&shader, first), ztSTATUS_OK);
            }
            // Built after the copy has been made, because it takes the pointer as it is at this
            // moment. Above the copy it would hold the original in all four cases.
            TZC_COMPILE_PARAM alone = {.clientApi = NUR_CLIENT_VK,
                                       .systemContext = &request.context,
                                       .compileFlags = request.param.compileFlags,
                                       .shader = shader};
            // A link fills both records anew.
            (void)tzcFinalizeHwPipelineShadersStates(&request.context, &request.states);
            (void)tzcFinalizePEP(&request.pep);
            hepTestCaptureConsole();
            EXPECT_EQ(isLinked ? request.link() : tzcCompileShader(&alone, nullptr),
                      ztSTATUS_INVALID_ARGUMENT);
            EXPECT_EQ(faultOfReport(hepTestTakeConsole(), ztSTATUS_INVALID_ARGUMENT,
                                    "the compute stage has got its code before"),
                      "");
            // The copy belongs to this test and is destroyed by hand. The original goes back to
            // its place right after it, so the request does not end up with a pointer to a shader
            // that is gone.
            if (isCopied) (void)tzcDestroyShader(shader);
            shader = first;
        }
    }
}

// A link goes through all levels.
TEST(Misfits, ALinkNeedsEachLevel) {
    for (const uint32_t level :
         {TZC_COMPILE_TO_HIGH, TZC_COMPILE_TO_MIDDLE, TZC_COMPILE_TO_LOW, TZC_COMPILE_TO_MACHINE}) {
        LinkRequest request(useChip("full"), {vertexText(), fragmentText()});
        request.param.compileFlags &= ~level;
        hepTestCaptureConsole();
        EXPECT_EQ(request.link(), ztSTATUS_INVALID_ARGUMENT);
        EXPECT_EQ(faultOfReport(hepTestTakeConsole(), ztSTATUS_INVALID_ARGUMENT,
                                "compileFlags must have TZC_COMPILE_LEVELS"),
                  "");
    }
}

// With and without a layout of the driver's, and whichever stage it is.
TEST(Misfits, MoreThanTheChipHasRegistersFor) {
    // The # is the place for the length. `with` fills it in: 200 gives "sampler2D[200] uniform
    // layout(set=0 binding=0) maps;".
    const std::string maps = "sampler2D[#] uniform layout(set=0 binding=0) maps;",
                      blocks =
                          "struct Data { vec4 a; }\n"
                          "struct Data[#] uniform layout(std140 set=0 binding=0) blocks;";
    // Takes the text by value, so the pattern in the table stays as it is for the next length. It
    // replaces the first # and no other, and needs one to be there.
    const auto with = [](std::string text, uint32_t count) {
        return text.replace(text.find('#'), 1, std::to_string(count));
    };
    const struct {
        std::string declarations, code;
        // The number that is too many for the chip. The loop below runs it against 2 for the same
        // declarations.
        uint32_t descriptor, count;
        const char* lacks;
    } cases[] = {
        {maps, "TEXLD result, maps[1], vec2(0.5, 0.5)", TZC_DESCRIPTOR_COMBINED_IMAGE_SAMPLER, 200,
         "textures"},
        {blocks, "LOAD result, blocks[1], 0u", TZC_DESCRIPTOR_UNIFORM_BUFFER, 2000,
         "constant registers"},
    };
    for (const auto& [declarations, code, descriptor, count, lacks] : cases) {
        for (const bool isVertex : {true, false}) {
            for (const uint32_t length : {2u, count}) {
                for (const bool hasLayout : {true, false}) {
                    // Without a layout, more addresses than registers are read from memory.
                    if (!hasLayout && descriptor == TZC_DESCRIPTOR_UNIFORM_BUFFER) continue;
                    SCOPED_TRACE(testing::Message() << lacks << isVertex << length << hasLayout);
                    const std::string stage = "vec4 global result;" + with(declarations, length);
                    // Puts the resource into the stage under test and gives the other stage its
                    // plain text. The result goes to the output that the stage has, gl_Position or
                    // color, since a resource that nobody reads would take no registers.
                    LinkRequest request(
                        useChip("full"),
                        {isVertex ? vertexText(stage, code + "\nMOV gl_Position, result")
                                  : vertexText(),
                         isVertex ? fragmentText()
                                  : fragmentText(stage, code + "\nMOV color, result")});
                    // The descriptor has as many elements as the array, so the layout agrees with
                    // the shader and the registers are what runs out. The mask has bit 0 for the
                    // vertex stage and bit 4 for the fragment stage.
                    const TZC_PROGRAM_BINDING binding = {{descriptor, 0, 0, length},
                                                         1u << (isVertex ? 0 : 4)};
                    const TZC_PROGRAM_DESCRIPTOR_SET set = {1, &binding};
                    TZC_PROGRAM_RESOURCE_LAYOUT layout = {.setCount = 1, .sets = &set};
                    if (hasLayout) request.param.resourceLayout = &layout;
                    hepTestCaptureConsole();
                    const ztSTATUS status = request.link();
                    // The test does not fix which error it is, just that the short array links and
                    // the long one does not. The status found is then handed to faultOfReport,
                    // which checks that the report names the right stage and what it lacks.
                    EXPECT_EQ(status == ztSTATUS_OK, length == 2);
                    EXPECT_EQ(
                        faultOfReport(hepTestTakeConsole(), status,
                                      std::string("the ") + (isVertex ? "vertex" : "fragment") +
                                          " stage needs more " + lacks),
                        "");
                }
            }
        }
    }
}

// The first link took out of a stage what its neighbour did not read.
TEST(Misfits, AStageIsLinkedOnce) {
    const std::vector<std::string> pair =
        pairWith("vec2 out layout(location=1) v;", "vec2 in layout(location=1) v;");
    // The vertex stage writes `v`, and the fragment stage beside it does not read it, so `v` is
    // dropped there. The second program has pair[1], which needs exactly this output.
    LinkRequest first(useChip("full"), {pair[0], fragmentText()});
    NUR_Shader *vertex = first.param.shaders[TZC_PEP_STAGE_VERTEX], *copy;
    // Has to be made before the first link. It then still has `v`, and links below where the
    // original is refused.
    ASSERT_EQ(tzcCopyShader(&copy, vertex), ztSTATUS_OK);
    ASSERT_EQ(first.link(), ztSTATUS_OK);
    LinkRequest second(useChip("full"), {pair[1]});
    second.param.shaders[TZC_PEP_STAGE_VERTEX] = vertex;
    hepTestCaptureConsole();
    EXPECT_EQ(second.link(), ztSTATUS_INVALID_ARGUMENT);
    EXPECT_EQ(faultOfReport(hepTestTakeConsole(), ztSTATUS_INVALID_ARGUMENT,
                            "the vertex stage was linked before"),
              "");
    // The same request is used again after its refusal, so a refused link must leave the fragment
    // stage in it fit for another try.
    second.param.shaders[TZC_PEP_STAGE_VERTEX] = copy;
    EXPECT_EQ(second.link(), ztSTATUS_OK);
    // The second request was given a plain pointer, so the copy is this test's to destroy.
    EXPECT_EQ(tzcDestroyShader(copy), ztSTATUS_OK);
}

// A vertex stage without gl_Position is legal, so the link goes through and there is just a
// remark. vertexText, which writes the position by itself, is the counterpart that must not be
// reported.
TEST(Misfits, WithoutPositionIsNoticed) {
    for (const auto& [vertex, isNoticed] :
         {std::pair{vertexText(), false}, {stageText("VK:vertex", "", ""), true}}) {
        LinkRequest request(useChip("full"), {vertex, fragmentText()});
        hepTestCaptureConsole();
        EXPECT_EQ(request.link(), ztSTATUS_OK);
        const std::string console = hepTestTakeConsole();
        EXPECT_EQ(console.find("output gl_Position") != console.npos, isNoticed) << vertex;
    }
}

// All are legal, and may be forgotten.
TEST(Misfits, WhatIsNeverWrittenIsNoticed) {
    const std::string out = "vec2 out layout(location=1) v;", in = "vec2 in layout(location=1) v;";
    // Just the fragment half of the pair, which reads v.x. Rows put it behind vertex stages that
    // write `v`, never write it, or merely copy it to itself, and "MOV v, v" does not count as
    // writing.
    const std::string reader = pairWith(out, in)[1];
    // A loop that adds to `k`, so its first round reads `k` before the loop has written it. Alone
    // this is worth a warning. With "MOV k, 0.0" in front there is none.
    const std::string sum =
        "LABEL again:\nADD k, k, gl_Position\nJMPC.lt again, k.x, 9.0\nMOV color, k";
    // Three loops that read `k` above the line that writes it. In `best` the first round really
    // does so, at its first jump. In `notFirst` color.x is 0 at first, so the jump passes over the
    // read, `k` is written and color.x becomes 1. Only from the second round on is `k` read.
    // `chosen` does the same with a CSELECT, which takes gl_Position while color.x is 0. A check
    // that follows lines and not rounds would warn for all three.
    const std::string
        best =
            "LABEL again:\nJMPC.gt next, k.x, gl_Position.x\nADD k, gl_Position, "
            "1.0\nMOV color, k\nLABEL next:\nJMPC.lt again, k.y, 9.0",
        notFirst =
            "MOV color, 0.0\nLABEL again:\nJMPC.eq first, color.x, 0.0\nADD color, "
            "color, k\nLABEL first:\nMUL k, color, gl_Position\nADD color, color, "
            "1.0\nJMPC.lt again, color.x, gl_Position.x",
        chosen =
            "MOV color, 0.0\nLABEL again:\nCSELECT.nz color, color.x, k, gl_Position\n"
            "MUL k, color, gl_Position\nADD color, color, 1.0\n"
            "JMPC.lt again, color.x, gl_Position.x";
    // Reads its parameter twice, and one row calls it first with `j`, which has a value, and then
    // with `k`, which has none. The report has to be about `k`, and one line for it, even though
    // two instructions read the parameter.
    const std::string twice =
        "function @f(void)(vec4 inparm a) {\nADD sum, sum, a\nMUL sum, sum, a\nRET\n}";
    // The parameter is a whole matrix, and the function is called twice with the same one. Nothing
    // in `k` is written in the first row with it. In the next one a single column is, and this is
    // enough for silence.
    const std::string turning = "function @f(void)(mat4 inparm a) {\nMUL sum, a, sum\nRET\n}",
                      turns = "PARM @f, [k]\nCALL @f\nPARM @f, [k]\nCALL @f\n";
    // Arrays are worth a look at who reads what while a vec16 is still written as a whole.
    const std::string wide =
                          "vec4 in gl_Position; vec16[1] global k; vec4[2] global a; int global i;",
                      thirdPart =
                          "\nCONVERT i, gl_Position.x\nMOV a[i], vec4 k[2]\nMOV color, a[i]";
    // What the geometry stage gives out. The same stage reads gl_in.gl_PointSize in both cases,
    // and that the vertex stage never writes it is reported for points and not for triangles.
    constexpr const char *kPoints = "out 0", *kTriangles = "out 6";
    // A geometry stage that copies position and point size of three vertices, with the kind of
    // primitive left open. `numbered` repeats its text with 0, 1 and 2 for the #, so each vertex
    // is loaded and emitted in turn.
    const auto handingOn = [](const std::string& primitives) {
        return stageText("VK:geometry\ngeometry invocations 1 max_vertices 3 in 3 " + primitives,
                         "vec4 in per_vertex gl_in.gl_Position; vec4 out gl_Position;"
                         "float in per_vertex gl_in.gl_PointSize; float out gl_PointSize;",
                         numbered(3,
                                  "ATTR_LD gl_Position, gl_in.gl_Position, #, 0\n"
                                  "ATTR_LD gl_PointSize, gl_in.gl_PointSize, #, 0\nEMIT0"));
    };
    // The rows go from varyings that nobody writes, over variables read too early, to outputs of
    // other storage classes and code that never runs. Components count one by one: after "MOV k.x,
    // 1.0" reading k.xxxx is fine and reading k is not, and after "MOV k.xy, 0.5" a result
    // computed from all of `k` is fine as long as its x and y are all that is used later.
    const struct {
        std::vector<std::string> texts;
        // A part of the one line expected. Null and an empty string would both be found in any
        // text, so the number of lines is what tells silence from a warning.
        const char* warning;  // null for none
    } rows[] = {
        {pairWith(out, in), nullptr},
        {{vertexText(out), reader}, "the vertex stage never writes its output 'v'"},
        {{vertexText(out), fragmentText(in)}, nullptr},
        {{vertexText(out, "MOV v, v"), reader}, "the vertex stage never writes its output 'v'"},
        {{vertexText(out, "MOV v, v"), fragmentText(in)}, nullptr},
        {{vertexText(out, "MOV v, place.xy\nMOV v, v"), reader}, nullptr},
        {{vertexText(),
          stageText("VK:geometry\ngeometry invocations 1 max_vertices 3 in 3 out 6",
                    "vec4 out gl_Position;" + out,
                    numbered(3, "MOV gl_Position, #.0\nMOV v, v\nEMIT0")),
          reader},
         "the geometry stage never writes its output 'v'"},
        {{stageText("VK:vertex", "vec4 out gl_Position;", ""), fragmentText()},
         "the vertex stage never writes its output 'gl_Position'"},
        {{stageText("VK:vertex", "", ""), handingOn(kTriangles), fragmentText()},
         "the geometry stage reads 'gl_in.gl_Position', which the vertex stage never writes"},
        {{vertexText(), handingOn(kPoints), fragmentText()},
         "the geometry stage reads 'gl_in.gl_PointSize', which the vertex stage never writes"},
        {{vertexText(), handingOn(kTriangles), fragmentText()}, nullptr},
        {{vertexText(), fragmentText("vec4 in gl_TexCoord;", "MOV color, gl_TexCoord")},
         "the fragment stage reads 'gl_TexCoord', which the vertex stage never writes"},
        {{vertexText("vec4 out gl_TexCoord;"),
          fragmentText("vec4 in gl_TexCoord;", "MOV color, gl_TexCoord")},
         "the fragment stage reads 'gl_TexCoord', which the vertex stage never writes"},
        {{vertexText("vec4 out gl_TexCoord;", "MOV gl_TexCoord, place"),
          fragmentText("vec4 in gl_TexCoord;", "MOV color, gl_TexCoord")},
         nullptr},
        {{vertexText("int in gl_InstanceID;", "CONVERT gl_Position.x, gl_InstanceID"),
          fragmentText()},
         "'gl_InstanceID' of the vertex stage lacks the first instance"},
        {{vertexText("int in gl_InstanceID; int in gl_InstanceIndex; int global first;",
                     "SUB first, gl_InstanceIndex, gl_InstanceID\nCONVERT gl_Position.x, first"),
          fragmentText()},
         nullptr},
        {pairWith(out, "vec2 in centroid sample layout(location=1) v;"),
         "'v' of the fragment stage is for the centroid, and for each sample"},
        {{vertexText(), fragmentText("vec4 global k;", "MOV color, k")},
         "the fragment stage reads from 'k' what nothing has written before"},
        {{vertexText(), fragmentText("vec4 global k;", "MOV k.x, 1.0\nMOV color, k.xxxx")},
         nullptr},
        {{vertexText(), fragmentText("vec4 global k; vec4 global copy;",
                                     "MOV copy, k\nMOV copy, 1.0\nMOV color, copy")},
         nullptr},
        {{vertexText(), fragmentText("vec4 in gl_Position; vec4 global k; vec4 global copy;",
                                     "MOV copy, gl_Position\nMOV color, copy\n"
                                     "JMPC.gt known, gl_Position.x, 0.5\nMOV copy, k\n"
                                     "LABEL known:\nMUL color, copy, 2.0")},
         nullptr},
        {{vertexText(), fragmentText("vec4 in gl_Position; vec4 global k; vec4 global copy;",
                                     "MOV copy, gl_Position\nMOV color, copy\n"
                                     "JMPC.gt known, gl_Position.x, 0.5\nMUL k, k, 2.0\n"
                                     "MOV copy, k\nLABEL known:\nMUL color, copy, 2.0")},
         "the fragment stage reads from 'k' what nothing has written before"},
        {{vertexText(), fragmentText("vec4 global k; vec4 global j; vec4 global sum;" + twice,
                                     "MOV j, 0.5\nMOV sum, 0.0\nPARM @f, [j]\nCALL @f\n"
                                     "PARM @f, [k]\nCALL @f\nMOV color, sum")},
         "the fragment stage reads from 'k' what nothing has written before"},
        {{vertexText(), fragmentText("mat4 global k; vec4 global sum;" + turning,
                                     "MOV sum, 1.0\n" + turns + "MOV color, sum")},
         "the fragment stage reads from 'k' what nothing has written before"},
        {{vertexText(),
          fragmentText(
              "vec4 in gl_Position; mat4 global k; vec4 global sum;" + turning,
              "MOV sum, 1.0\nMUL vec4 k[0], gl_Position, 2.0\n" + turns + "MOV color, sum")},
         nullptr},
        {{vertexText(), fragmentText("vec4 global k;", "MOV k.x, 1.0\nMOV color, k")},
         "the fragment stage reads from 'k' what nothing has written before"},
        {{vertexText(), fragmentText("vec4 global k; function @f(void)() {\nMOV color, k\nRET\n}",
                                     "MOV k.xyz, 1.0\nCALL @f")},
         "the fragment stage reads from 'k' what nothing has written before"},
        {{vertexText(), fragmentText("vec4 global k; function @f(void)() {\nMOV color, k\nRET\n}",
                                     "MOV k.xyz, 1.0\nMOV k.w, 0.5\nCALL @f")},
         nullptr},
        {{vertexText(), fragmentText("vec4 global k; vec4 global twice; function @f(void)() {\n"
                                     "MUL twice, k, 2.0\nADD color, twice.xyzz, k.x\nRET\n}",
                                     "MOV k.xyz, 1.0\nCALL @f")},
         nullptr},
        // Of a result by components, those count that somebody reads.
        {{vertexText(), fragmentText("vec4 global k; vec4 global twice;",
                                     "MOV k.xy, 0.5\nMUL twice, k, 2.0\nADD twice, twice, k\n"
                                     "MOV color, twice.xyxy")},
         nullptr},
        {{vertexText(), fragmentText("vec4 global k; vec4 global twice;",
                                     "MOV k.xy, 0.5\nMUL twice, k, 2.0\nADD twice, twice, k\n"
                                     "MOV color, twice.xyxz")},
         "the fragment stage reads from 'k' what nothing has written before"},
        {{vertexText(), fragmentText("ivec4 global k; ivec4 global bits;",
                                     "MOV k.xz, 1\nBITINSERT bits.xyz, k.xxzw, 3, 0, 7\n"
                                     "CONVERT color, bits.xyzz")},
         nullptr},
        {{vertexText(), fragmentText("vec4 in gl_Position; vec4 global k;", sum)},
         "the fragment stage reads from 'k' what nothing has written before"},
        {{vertexText(), fragmentText("vec4 in gl_Position; vec4 global k;", "MOV k, 0.0\n" + sum)},
         nullptr},
        {{vertexText(), fragmentText("vec4 in gl_Position; vec4 global k;", best)},
         "the fragment stage reads from 'k' what nothing has written before"},
        {{vertexText(), fragmentText("vec4 in gl_Position; vec4 global k;", "MOV k, 0.0\n" + best)},
         nullptr},
        // The first round leaves it alone, or chooses another value.
        {{vertexText(), fragmentText("vec4 in gl_Position; vec4 global k;", notFirst)}, nullptr},
        {{vertexText(), fragmentText("vec4 in gl_Position; vec4 global k;", chosen)}, nullptr},
        {{vertexText(), fragmentText(wide, "MOV k[0], 0.5" + thirdPart)}, nullptr},
        {{vertexText(), fragmentText(wide, "MOV vec4 k[1], 0.5" + thirdPart)},
         "the fragment stage reads from 'k' what nothing has written before"},
        {{vertexText(), fragmentText("float out gl_FragDepth;")},
         "the fragment stage never writes its output 'gl_FragDepth'"},
        {{vertexText(),
          fragmentText("float out gl_FragDepth;", "MOV gl_FragDepth, 0.5\nMOV color, 1.0")},
         nullptr},
        {{vertexText(), stageText("VK:fragment\nearly_fragment_test",
                                  "float out gl_FragDepth; vec4 out layout(location=0) color;",
                                  "MOV gl_FragDepth, 0.5\nMOV color, 1.0")},
         "the fragment stage writes 'gl_FragDepth', which the early test"},
        {{vertexText(),
          fragmentText("float global gl_FragDepth;", "MOV gl_FragDepth, 0.5\nMOV color, 1.0")},
         "the fragment stage writes 'gl_FragDepth', which is no output, as its storage class says"},
        {{vertexText(), fragmentText("float global gl_FragDepth;",
                                     "MOV gl_FragDepth, 0.5\nMOV color, gl_FragDepth.xxxx")},
         nullptr},
        {{vertexText(),
          fragmentText("", "float gl_FragDepth;\nMOV gl_FragDepth, 0.5\nMOV color, 1.0")},
         "the fragment stage writes 'gl_FragDepth', which is no output"},
        {{vertexText("int global gl_Layer;", "MOV gl_Layer, 1"), fragmentText()},
         "the vertex stage writes 'gl_Layer', which is no output"},
        {{vertexText(),
          fragmentText("vec4 global layout(location=1) more;", "MOV more, 1.0\nMOV color, 1.0")},
         "'more' of the fragment stage has a location, and is no input or output"},
        {{vertexText(), fragmentText("vec4 out layout(location=1) more;")},
         "the fragment stage never writes its output 'more'"},
        {{vertexText(), fragmentText("int[1] out gl_SampleMask;")},
         "the fragment stage never writes its output 'gl_SampleMask'"},
        {{vertexText(),
          fragmentText("int[1] out gl_SampleMask;", "MOV gl_SampleMask[0], 1\nMOV color, 1.0")},
         nullptr},
        {{vertexText("int out gl_Layer;"), fragmentText()},
         "the vertex stage never writes its output 'gl_Layer'"},
        {{vertexText("int out gl_Layer;", "MOV gl_Layer, 1"), fragmentText()}, nullptr},
        {{stageText("VK:vertex", "vec4 out gl_Position;", "MOV gl_Position.xy, 1.0"),
          fragmentText()},
         "the vertex stage never writes some components of its output 'gl_Position'"},
        {{vertexText(), fragmentText("", "MOV color.xyz, 1.0")}, nullptr},
        {{vertexText(), fragmentText("", "RET\nMOV color, 1.0")},
         "MOV in 'main' of the fragment stage never runs, nor what follows"},
        {{vertexText(), fragmentText("", "MOV color, 1.0\nRET")}, nullptr},
        {{vertexText(), fragmentText("", "MOV color, 1.0\nRET\nUNREACHABLE")}, nullptr},
        {{vertexText(), fragmentText("vec4 in gl_Position;",
                                     "MOV color, 1.0\nJMPC.lt a, gl_Position.x, 4.0\nJMP b\n"
                                     "LABEL a:\nMOV color, 0.5\nRET\nJMP b\nLABEL b:")},
         nullptr},
        {{vertexText(), fragmentText("",
                                     "JMP b\nLABEL a:\nRET\nLABEL b:\nMOV color, 1.0\n"
                                     "JMP a")},
         nullptr},
        {{vertexText(), fragmentText("", "MOV color, 1.0\nRET\nJMP a\nMOV color, 0.5\nLABEL a:")},
         "MOV in 'main' of the fragment stage never runs, nor what follows"},
        {{vertexText(), fragmentText("function @f(void)() {\nMOV color, 1.0\nRET\n}", "RET")},
         "'main' of the fragment stage only returns, and does not call 'f', which has the code"},
        {{vertexText(), fragmentText("function @f(void)() {\nMOV color, 1.0\nRET\n}")}, nullptr},
        {{vertexText(),
          fragmentText("vec4 global v; function @f(void)() {\nMOV v, 1.0\nRET\n}", "RET")},
         "never writes its output 'color'"},
        {{vertexText(),
          "VK:fragment\nvec4 out layout(location=0) color;\n"
          "function @main(void)(vec4 outparm glow) {\nMOV color, 1.0\n"
          "MOV glow, 0.5\nRET\n}"},
         "'glow' is a parameter of 'main' in the fragment stage, which nobody calls"},
    };
    for (const auto& [texts, warning] : rows) {
        LinkRequest request(useChip("full"), texts);
        hepTestCaptureConsole();
        EXPECT_EQ(request.link(), ztSTATUS_OK);
        const std::string console = hepTestTakeConsole();
        // Exactly one line, or none. This catches a second warning about the same thing, and a
        // warning of another sort that the row did not mean to cause.
        EXPECT_EQ(std::ranges::count(console, '\n'), warning ? 1 : 0) << console;
        // For a row without a warning this looks for "", which is found at position 0 even in an
        // empty text, so the count above does the work there.
        EXPECT_NE(console.find(warning ? warning : ""), console.npos) << console;
    }
}

// Two stages that each make sense but hardly do so together, such as flat on one side, or one
// binding for two kinds of texture. Shared bindings are reported when both textures are read. The
// row that declares `plane` and `volume` and samples just `plane` is silent.
TEST(Misfits, WhatStagesHardlyMeanIsNoticed) {
    // `volume` brings the variable `t` along for its result, and `plane` does not. Rows that need
    // `t` with `plane` alone declare it themselves, and those that join both must not declare it
    // again.
    const std::string out = "vec2 out layout(location=1) v;", in = "vec2 in layout(location=1) v;",
                      plane = "sampler2D uniform layout(set=0 binding=0) plane;",
                      volume = "sampler3D uniform layout(set=0 binding=0) volume; vec4 global t;",
                      readsPlane = "TEXLD color, plane, vec2(0.5, 0.5)\n",
                      readsVolume = "TEXLD t, volume, vec3(0.5, 0.5, 0.5)\n";
    const struct {
        std::vector<std::string> texts;
        // Empty and not null, unlike the table of the test before. The loop tests its first
        // character, and HasSubstr accepts the empty string for any console.
        const char* warning;  // empty for none
    } rows[] = {
        {pairWith("vec2 out flat layout(location=1) v;", in),
         "'v' of the vertex stage is flat, and 'v' of the fragment stage is not"},
        {pairWith(out, "vec2 in flat layout(location=1) v;"), ""},
        {{vertexText("hvec4 out layout(location=1) h;", "CONVERT h, place"),
          fragmentText("hvec4 in layout(location=1) h;", "CONVERT color, h")},
         "'h' of the fragment stage has the type hvec4, which is not interpolated"},
        {{vertexText("hvec4 out flat layout(location=1) h;", "CONVERT h, place"),
          fragmentText("hvec4 in flat layout(location=1) h;", "CONVERT color, h")},
         ""},
        {{vertexText(),
          fragmentText(plane + volume, readsPlane + readsVolume + "ADD color, color, t")},
         "'plane' of the fragment stage, a sampler2D, has the same binding as 'volume' of the "
         "fragment stage, a"},
        {{vertexText(volume, "TEXLD t, volume, vec3(0.5, 0.5, 0.5), [lod, 0.0]"),
          fragmentText(plane, readsPlane)},
         "'plane' of the fragment stage, a sampler2D, has the same binding as 'volume' of the "
         "vertex stage, a"},
        {{vertexText(plane + "vec4 global t;", "TEXLD t, plane, vec2(0.5, 0.5), [lod, 0.0]"),
          fragmentText(plane, readsPlane)},
         ""},
        {{vertexText(), fragmentText(plane + volume, readsPlane)}, ""},
        // A vec4 of which the texture takes x and y.
        {{vertexText(),
          fragmentText(plane + "vec4 global t;", "MOV t.xy, 0.5\nTEXLD color, plane, t")},
         ""},
        {{vertexText(),
          fragmentText(plane + "vec4 global t;",
                       "MOV t.xy, 0.5\nMUL t, t, 0.5\nTEXLD color, plane, t, [lod, 2.0]")},
         ""},
        {{vertexText(),
          fragmentText(plane + "vec4 global t;", "MOV t.xy, 0.5\nTEXLD color, plane, vec2 t.xzzz")},
         "the fragment stage reads from 't' what nothing has written before"},
    };
    // Seen by the vertex stage and the fragment stage, so the mask is 1 | 16. One combined
    // descriptor fits the sampler2D as well as the sampler3D, so the layout gives no cause for a
    // refusal and the warning comes from comparing the two textures.
    const TZC_PROGRAM_BINDING binding = {{TZC_DESCRIPTOR_COMBINED_IMAGE_SAMPLER, 0, 0, 1},
                                         1 << TZC_PEP_STAGE_VERTEX | 1 << TZC_PEP_STAGE_FRAGMENT};
    const TZC_PROGRAM_DESCRIPTOR_SET set = {1, &binding};
    TZC_PROGRAM_RESOURCE_LAYOUT layout = {.setCount = 1, .sets = &set};
    for (const auto& [texts, warning] : rows) {
        LinkRequest request(useChip("full"), texts);
        request.param.resourceLayout = &layout;
        hepTestCaptureConsole();
        EXPECT_EQ(request.link(), ztSTATUS_OK);
        const std::string console = hepTestTakeConsole();
        EXPECT_EQ(std::ranges::count(console, '\n'), *warning ? 1 : 0) << console;
        EXPECT_THAT(console, testing::HasSubstr(warning));
    }
}

// In the first round `i` is 0 and the jump passes over the MUL that reads `last`, which is then
// written. The rounds with `i` from 1 to 3 read it after that. So nothing is read without a value,
// and nothing may be reported.
TEST(Misfits, WhatTheFirstRoundLeavesOutNeedsNoValue) {
    // Once with all passes and once without TZC_DRIVER_CONSTANT_FOLDING. That the first round
    // jumps follows from the constant 0 in `i`, and the check must see this by itself, also when
    // no other pass has worked it out.
    for (const uint32_t off : {0u, uint32_t{TZC_DRIVER_CONSTANT_FOLDING}}) {
        LinkRequest request(
            useChip("full"),
            {vertexText(), fragmentText("vec4 in gl_Position; vec4 global last; int global i;",
                                        "MOV color, 0.0\nMOV i, 0\nLABEL again:\n"
                                        "JMPC.eq first, i, 0\nMUL last, last, gl_Position.x\n"
                                        "ADD color, color, last\nLABEL first:\n"
                                        "ADD last, color, gl_Position\nADD i, i, 1\n"
                                        "JMPC.lt again, i, 4")});
        request.param.driverOptionFlags = TZC_DRIVER_OFF(off);
        hepTestCaptureConsole();
        EXPECT_EQ(request.link(), ztSTATUS_OK);
        EXPECT_EQ(hepTestTakeConsole(), "");
    }
}

// Two arrays without any value, read by four operands in three instructions. The console has to
// have two lines, one for each variable, and not one for each element or each read.
TEST(Misfits, EachVariableThatIsNeverWrittenIsNoticedOnce) {
    LinkRequest request(useChip("full"),
                        {vertexText(), fragmentText("vec4[2] global a; vec4[2] global b;",
                                                    "ADD color, a[0], b[0]\n"
                                                    "ADD color, color, a[1]\n"
                                                    "ADD color, color, b[1]")});
    hepTestCaptureConsole();
    EXPECT_EQ(request.link(), ztSTATUS_OK);
    const std::string console = hepTestTakeConsole();
    // Counting comes first. The search below would be content with four lines just as well, as
    // long as both names turn up.
    EXPECT_EQ(std::ranges::count(console, '\n'), 2) << console;
    for (const char* name : {"reads from 'a'", "reads from 'b'"})
        EXPECT_NE(console.find(name), console.npos) << console;
}

// Asks for transform feedback of five things of which one, `v`, is an output. `place` is an input,
// `data` a uniform block and `stored` a buffer, and the last row puts in an id that was not taken
// from a symbol. All but the first must be refused with the same status.
TEST(Misfits, FeedbackOfWhatIsNoOutput) {
    for (const auto& [name, status] : {std::pair{"v", ztSTATUS_OK},
                                       {"place", ztSTATUS_OUTPUT_NOT_FOUND},
                                       {"data", ztSTATUS_OUTPUT_NOT_FOUND},
                                       {"stored", ztSTATUS_OUTPUT_NOT_FOUND},
                                       {nullptr, ztSTATUS_OUTPUT_NOT_FOUND}}) {
        LinkRequest request(useChip("full"),
                            pairWith("vec4 out layout(location=1) v; struct Data { vec4 a; }"
                                     "struct Data uniform layout(std140 set=0 binding=0) data;"
                                     "struct Data buffer layout(std430 set=0 binding=1) stored;",
                                     "vec4 in layout(location=1) v;"));
        // The list has to be made by hand, since the text has no words for it. It takes its memory
        // from the pool of the shader it hangs on.
        NUR_Shader* vertex = request.param.shaders[TZC_PEP_STAGE_VERTEX];
        NUR_IdList** captured = &vertex->transformFeedback.varyings;
        ASSERT_EQ(NUR_IdList_Init(&vertex->pool.mm, 1, captured), TZC_OK);
        // Null in the table stands for the bare id 4711. Looking up the name is skipped for it, so
        // the link is given a number for which it must find no output.
        ASSERT_EQ(NUR_IdList_Add(*captured, name ? findSymbol(vertex, name)->id : 4711), TZC_OK);
        hepTestCaptureConsole();
        EXPECT_EQ(request.link(), status);
        EXPECT_EQ(faultOfReport(hepTestTakeConsole(), status, "which is no output"), "");
    }
}

// Feedback lists whose own bookkeeping is broken. They must be noticed before anybody walks
// through them, as the entries they promise may not be there.
TEST(Misfits, FeedbackListsThatAreNone) {
    // Builds a correct request to capture `v`, lets `make` break one thing in it and returns what
    // faultOfReport finds. It uses EXPECT_EQ throughout because the ASSERT macros return without a
    // value, which a lambda that returns a string cannot do.
    const auto report = [](void (*make)(NUR_Shader*)) {
        LinkRequest request(useChip("full"), pairWith("vec4 out layout(location=1) v;",
                                                      "vec4 in layout(location=1) v;"));
        NUR_Shader* vertex = request.param.shaders[TZC_PEP_STAGE_VERTEX];
        NUR_IdList** captured = &vertex->transformFeedback.varyings;
        EXPECT_EQ(NUR_IdList_Init(&vertex->pool.mm, 1, captured), TZC_OK);
        EXPECT_EQ(NUR_IdList_Add(*captured, findSymbol(vertex, "v")->id), TZC_OK);
        make(vertex);
        hepTestCaptureConsole();
        EXPECT_EQ(request.link(), ztSTATUS_INVALID_DATA);
        return faultOfReport(hepTestTakeConsole(), ztSTATUS_INVALID_DATA, "a list that is none");
    };
    // The list was made for one entry and has one. Now it claims seven, and reading up to the
    // seventh would leave its memory.
    EXPECT_EQ(report([](NUR_Shader* vertex) { vertex->transformFeedback.varyings->count = 7; }),
              "");
    // The list of parts is made with elements of the size of a uint32_t and stays empty. In the
    // next test the same list is made with the size of NUR_FeedbackRegInfo, which is what the link
    // reads from it.
    EXPECT_EQ(report([](NUR_Shader* vertex) {
                  EXPECT_EQ(NUR_ValueList_Init(&vertex->pool.mm, 1, sizeof(uint32_t),
                                               &vertex->transformFeedback.regInfos),
                            TZC_OK);
              }),
              "");
}

// An output may be captured in part, by a number of registers. `v` is an array of two vec4 and has
// two of them, so 1 and 2 are accepted, while 0 and 3 are refused. The border is tried for VK and
// ES32 since the stages come to the link at different levels.
TEST(Misfits, PartsOfOutputsToCapture) {
    for (const auto& [client, count, status] : {std::tuple{"VK", 1, ztSTATUS_OK},
                                                {"VK", 2, ztSTATUS_OK},
                                                {"VK", 0, ztSTATUS_INVALID_DATA},
                                                {"VK", 3, ztSTATUS_INVALID_DATA},
                                                {"ES32", 2, ztSTATUS_OK},
                                                {"ES32", 3, ztSTATUS_INVALID_DATA}}) {
        LinkRequest request(useChip("full"),
                            {vertexText("vec4[2] out layout(location=1) v;",
                                        "MOV v[0], place\nMOV v[1], place", client),
                             fragmentText("", "MOV color, vec4(1.0, 2.0, 3.0, 4.0)", client)});
        NUR_Shader* vertex = request.param.shaders[TZC_PEP_STAGE_VERTEX];
        NUR_TransformFeedbackInfo& feedback = vertex->transformFeedback;
        ASSERT_EQ(NUR_IdList_Init(&vertex->pool.mm, 1, &feedback.varyings), TZC_OK);
        ASSERT_EQ(NUR_IdList_Add(feedback.varyings, findSymbol(vertex, "v")->id), TZC_OK);
        // All other members are zero, so the number of registers is the one thing that differs
        // between the rows.
        const NUR_FeedbackRegInfo part = {.itemCount = count};
        ASSERT_EQ(NUR_ValueList_Init(&vertex->pool.mm, 1, sizeof part, &feedback.regInfos), TZC_OK);
        ASSERT_EQ(NUR_ValueList_Add(feedback.regInfos, &part), TZC_OK);
        hepTestCaptureConsole();
        EXPECT_EQ(request.link(), status) << count;
        EXPECT_EQ(faultOfReport(hepTestTakeConsole(), status,
                                "registers of the output 'v' .*, which has 2"),
                  "");
    }
}

// Captures two outputs, `v` and `w`, with a list of parts that has an entry for both, for one or
// for none. One entry for two outputs is odd but has a meaning: the second is captured whole, and
// a warning says so. The flag in the last row is on an output where it has no place, and this is
// an error.
TEST(Misfits, WhatIsHardlyMeantToBeCaptured) {
    for (const auto& [partCount, hasFlag, status, words] :
         {std::tuple{2, false, ztSTATUS_OK, "^$"},
          {1, false, ztSTATUS_OK, "regInfos for 1 of 2 outputs, and captures the others whole"},
          {0, true, ztSTATUS_INVALID_DATA, "NUR_SYMFLAG2_CLOSES_FEEDBACK_BUFFER belongs into"}}) {
        LinkRequest request(
            useChip("full"),
            {vertexText("vec4 out v; vec4 out w;", "MOV v, place\nMOV w, place", "ES32"),
             fragmentText("", "MOV color, vec4(1.0, 2.0, 3.0, 4.0)", "ES32")});
        NUR_Shader* vertex = request.param.shaders[TZC_PEP_STAGE_VERTEX];
        NUR_TransformFeedbackInfo& feedback = vertex->transformFeedback;
        ASSERT_EQ(NUR_IdList_Init(&vertex->pool.mm, 2, &feedback.varyings), TZC_OK);
        for (const char* name : {"v", "w"})
            ASSERT_EQ(NUR_IdList_Add(feedback.varyings, findSymbol(vertex, name)->id), TZC_OK);
        const NUR_FeedbackRegInfo part = {.itemCount = 1};
        // Made even if no entry follows, so partCount 0 means a list that is there and empty, not
        // a missing one.
        ASSERT_EQ(NUR_ValueList_Init(&vertex->pool.mm, 2, sizeof part, &feedback.regInfos), TZC_OK);
        for (int i = 0; i < partCount; ++i)
            ASSERT_EQ(NUR_ValueList_Add(feedback.regInfos, &part), TZC_OK);
        if (hasFlag)
            NUR_Symbol_SetFlag(findSymbol(vertex, "v"), NUR_SYMFLAG2_CLOSES_FEEDBACK_BUFFER);
        hepTestCaptureConsole();
        EXPECT_EQ(request.link(), status);
        EXPECT_THAT(hepTestTakeConsole(), testing::ContainsRegex(words));
    }
}

// All zero, or not filled whole: each means something, but not what somebody wanted.
TEST(Misfits, LibrariesThatDoNothing) {
    // Shared by all rows and owned here. The entries hold just the pointer, so the library has to
    // live longer than every request in the loop.
    const ShaderPtr library = readShader("VK:library\nfunction @f(void)() { RET }");
    // Builds an entry for the fragment stage with the four things that rows vary. The rows show
    // what has to be there: a level from 1 to 8, at least one point and, for
    // TZC_LIB_LINK_INTRINSICS, a library. TZC_LIB_LINK_FACE_TRUE needs no library, so the same
    // entry without one is silent for it.
    const auto entry = [&](uint32_t level, uint32_t pointCount, uint32_t kind, bool hasLibrary) {
        return TZC_PROGRAM_LIB_LINK_ENTRY{{.linkLevel = level,
                                           .library = hasLibrary ? library.get() : nullptr,
                                           .pointCount = pointCount,
                                           .point = {.kind = kind}},
                                          1 << TZC_PEP_STAGE_FRAGMENT};
    };
    // Two rows do not use the helper. One has TZC_PEP_STAGE_FRAGMENT for its mask, the number 4
    // and not the bit 1 << 4, so the mask is 0x4 and means a stage that the program lacks. The
    // other is all zero and is for no stage at all.
    const struct {
        TZC_PROGRAM_LIB_LINK_ENTRY entry;
        const char* words;
        ztSTATUS status = ztSTATUS_OK;
    } rows[] = {
        {entry(2, 1, TZC_LIB_LINK_INTRINSICS, true), "^$"},
        {entry(2, 1, TZC_LIB_LINK_FACE_TRUE, false), "^$"},
        {entry(2, 1, TZC_LIB_LINK_INTRINSICS, false), "for the fragment stage, and links none"},
        {entry(2, 0, TZC_LIB_LINK_INTRINSICS, true), "for the fragment stage, and links none"},
        {entry(0, 1, TZC_LIB_LINK_INTRINSICS, true), "for the fragment stage, and links none"},
        {entry(9, 1, TZC_LIB_LINK_FACE_TRUE, false), "and links none: .* from 1 to 8"},
        {{{.linkLevel = 2, .pointCount = 1, .point = {.kind = TZC_LIB_LINK_FACE_TRUE}},
          TZC_PEP_STAGE_FRAGMENT},
         "no stage of the program: its stageMask is 0x4"},
        {{}, "a library for no stage"},
        {entry(2, 1, 99, true), "link point of the kind 99", ztSTATUS_INVALID_ARGUMENT},
    };
    // Copies the row on purpose: the table wants a pointer to an entry that can be changed, and
    // the rows are const. The name hides the lambda `entry` inside the loop.
    for (auto [entry, words, status] : rows) {
        TZC_PROGRAM_LIB_LINK_TABLE table = {1, &entry};
        LinkRequest request(useChip("full"), {vertexText(), fragmentText()});
        request.param.libraryLinks = &table;
        hepTestCaptureConsole();
        EXPECT_EQ(request.link(), status) << words;
        const std::string console = hepTestTakeConsole();
        EXPECT_THAT(console, testing::ContainsRegex(words));
        // At most one line, since an entry with several things missing should be mentioned once.
        // The pattern above has made sure that there is one where it is wanted.
        EXPECT_LE(std::ranges::count(console, '\n'), 1) << console;
    }
}

// Which outputs can be captured together, and from which stage. The last one before the fragments
// is what counts: with a geometry stage in the program, a list on the vertex stage captures
// nothing, and one on the fragment stage never does. Both are reported and do not stop the link.
TEST(Misfits, ListsOfOutputsToCapture) {
    enum Stage {
        kVertex,
        kGeometry,
        kFragment
    };
    const struct {
        Stage stage;
        std::vector<const char*> names;
        // With 1 each output has a buffer of its own, so four outputs fit and five are refused as
        // "5 buffers". With 0 the same five are accepted, as they share one. 2 is neither and is
        // refused.
        int32_t mode;
        ztSTATUS status;
        const char* words;
        // Set for the row about `rest`, which is declared and never written, so that it is run
        // with VK and not with ES32.
        bool isForVulkanAlone = false;
    } rows[] = {
        {kVertex, {"v0", "v1", "v2", "v3"}, 1, ztSTATUS_OK, "^$"},
        {kVertex, {"v0", "v1", "v2", "v3", "v4"}, 0, ztSTATUS_OK, "^$"},
        {kVertex,
         {"v0", "v1", "v2", "v3", "v4"},
         1,
         ztSTATUS_VERTEX_BUFFER_FULL,
         "5 buffers of transform feedback, of at most 4"},
        {kVertex,
         {"v0", "v1", "v0"},
         0,
         ztSTATUS_INVALID_DATA,
         "captures the output 'v0' .* twice"},
        {kVertex, {"v0"}, 2, ztSTATUS_INVALID_DATA, "has the bufferMode 2"},
        {kVertex,
         {"v0", "rest"},
         0,
         ztSTATUS_OK,
         "vertex stage never writes its output 'rest'",
         true},
        {kGeometry, {"tone"}, 0, ztSTATUS_OK, "^$"},
        {kGeometry, {"v0"}, 0, ztSTATUS_OK, "captures nothing of the vertex stage"},
        {kFragment, {"color"}, 0, ztSTATUS_OK, "captures nothing of the fragment stage"},
    };
    // Builds the same program for each row and client, with the geometry stage put in where the
    // row needs it. It returns nothing, so the ASSERT macros can be used in it.
    const auto check = [](const std::string& client, const auto& row) {
        const auto& [stage, names, mode, status, words, _] = row;
        // Five outputs v0 to v4 at the locations 0 to 4, each with another factor from 0.5 to 4.5
        // so that no two are alike, and `rest` at location 5, which gets no value.
        const std::string vertex = vertexText(
            numbered(5, "vec4 out layout(location=#) v#;") + "vec4 out layout(location=5) rest;",
            numbered(5, "MUL v#, place, #.5"), client);
        const std::string geometry =
            stageText(client + ":geometry\ngeometry invocations 1 max_vertices 1 in 0 out 0",
                      "vec4 in per_vertex layout(location=0) v0; vec4 out layout(location=0) tone;"
                      "vec4 out gl_Position;",
                      "ATTR_LD tone, v0, 0, 0\nMOV gl_Position, 1.0\nEMIT0");
        std::vector<std::string> texts = {vertex, fragmentText("", "MOV color, 1.0", client)};
        if (stage == kGeometry) texts.insert(texts.begin() + 1, geometry);
        LinkRequest request(useChip("full"), texts);
        // Finds the stage that the list belongs to by its first name: the stage must have the
        // symbol, and as an output. `v0` is an output of the vertex stage and an input of the
        // geometry stage, so the name alone would put the list on both.
        for (NUR_Shader* shader : request.param.shaders) {
            const NUR_Symbol* first = shader ? findSymbol(shader, names[0]) : nullptr;
            if (!first || first->storageClass != NUR_STORAGE_OUT) continue;
            shader->transformFeedback.bufferMode = mode;
            NUR_IdList** captured = &shader->transformFeedback.varyings;
            ASSERT_EQ(NUR_IdList_Init(&shader->pool.mm, 4, captured), TZC_OK);
            for (const char* name : names)
                ASSERT_EQ(NUR_IdList_Add(*captured, findSymbol(shader, name)->id), TZC_OK);
        }
        hepTestCaptureConsole();
        EXPECT_EQ(request.link(), status) << words;
        // The words are searched in the whole console even where the link succeeds, and "^$"
        // stands for a console without a word.
        EXPECT_TRUE(std::regex_search(hepTestTakeConsole(), std::regex(words))) << words;
    };
    for (const auto& row : rows) {
        check("VK", row);
        if (!row.isForVulkanAlone) check("ES32", row);
    }
}

// A chip without TZC_HW_STREAM_OUT cannot capture anything, but the program is still of use, so it
// links with a warning. With the feature the warning must be absent. Both are tried for two
// clients.
TEST(Misfits, FeedbackThatTheChipLacksIsNoticed) {
    for (const char* client : {"VK", "ES32"}) {
        for (const bool hasFeedback : {true, false}) {
            TZC_HW_CONFIG chip = useChip("full");
            ztHW_SetFeature(&chip.caps, TZC_HW_STREAM_OUT, hasFeedback);
            LinkRequest request(
                chip, {vertexText("", "", client), fragmentText("", "MOV color, 1.0", client)});
            NUR_Shader* vertex = request.param.shaders[TZC_PEP_STAGE_VERTEX];
            NUR_IdList** captured = &vertex->transformFeedback.varyings;
            ASSERT_EQ(NUR_IdList_Init(&vertex->pool.mm, 1, captured), TZC_OK);
            ASSERT_EQ(NUR_IdList_Add(*captured, findSymbol(vertex, "gl_Position")->id), TZC_OK);
            hepTestCaptureConsole();
            EXPECT_EQ(request.link(), ztSTATUS_OK);
            // True if the warning is missing, and this has to agree with the chip having the
            // feature. One comparison covers both directions.
            EXPECT_EQ(
                hepTestTakeConsole().find("the chip has no TZC_HW_STREAM_OUT") == std::string::npos,
                hasFeedback)
                << client;
        }
    }
}

// A loop is reported only if it surely never ends. Each odd case has neighbours that look alike
// and can end: by a counter that changes, by a KILL, or by a jump that a later round may reach.
TEST(Misfits, ALoopThatNothingLeaves) {
    // In the first row `i` is 0 and never changes, so i >= 3 never holds. In the next one `i`
    // starts from an input and is doubled, so it may get there. For unsigned numbers some tests
    // are decided beforehand: nothing is below 0, nothing is above 4294967295, and everything is
    // at least 0. The first two never leave their loop, and the third leaves at once if it is the
    // way out, or stays forever if it leads back.
    for (const auto& [code, isEndless] :
         {std::pair{"MOV i, 0\nLABEL on:\nJMPC.ge out, i, 3\nADD color, color, 1.0\nJMP on\n"
                    "LABEL out:",
                    true},
          {"CONVERT i, v.x\nLABEL on:\nJMPC.ge out, i, 3\nMUL i, i, 2\nADD color, color, 1.0\n"
           "JMP on\nLABEL out:",
           false},
          {"LABEL on:\nADD color, color, v\nKILL.lt color.x, v.y\nJMP on", false},
          // One of two opposite tests ends the first round.
          {"LABEL on:\nADD color, color, v\nJMPC.lt out, v.x, 0.5\nMUL color, color, 0.5\n"
           "JMPC.ge out, v.x, 0.5\nADD color, color, 1.0\nJMP on\nLABEL out:",
           false},
          // Only a later round may come to the test.
          {"LABEL on:\nADD color, color, v\nJMPC.lt more, color.y, 3.0\nJMPC.lt out, v.x, 0.5\n"
           "LABEL more:\nMUL color, color, 2.0\nJMP on\nLABEL out:",
           false},
          {"LABEL on:\nADD color, color, v\nJMPC.lt on, color.y, 3.0\nJMPC.lt out, v.x, 0.5\n"
           "MUL color, color, 2.0\nJMP on\nLABEL out:",
           false},
          // No unsigned number is below 0.
          {"CONVERT i, v.x\nLABEL on:\nJMPC.lt out, uint i, 0u\nADD color, color, 1.0\n"
           "SUB i, i, 1\nJMP on\nLABEL out:",
           true},
          {"CONVERT i, v.x\nLABEL on:\nADD color, color, 1.0\nSUB i, i, 1\n"
           "JMPC.ge on, uint i, 0u",
           true},
          {"CONVERT i, v.x\nLABEL on:\nJMPC.gt out, uint i, 4294967295u\nADD color, color, 1.0\n"
           "ADD i, i, 1\nJMP on\nLABEL out:",
           true},
          {"CONVERT i, v.x\nLABEL on:\nJMPC.lt out, i, 0\nADD color, color, 1.0\n"
           "SUB i, i, 1\nJMP on\nLABEL out:",
           false},
          {"CONVERT i, v.x\nLABEL on:\nJMPC.ge out, uint i, 0u\nADD color, color, 1.0\n"
           "SUB i, i, 1\nJMP on\nLABEL out:",
           false},
          {"CONVERT i, v.x\nLABEL on:\nJMPC.lt out, uint i, 0u\nADD color, color, 1.0\n"
           "SUB i, i, 1\nJMPC.gt out, color.x, 9.0\nJMP on\nLABEL out:",
           false}}) {
        // `v` comes from the vertex stage, so no value that is computed from it is known when the
        // program is linked. Each row begins with color already set, and a remark about a variable
        // without a value does not come into it.
        LinkRequest request(useChip("full"),
                            {vertexText("vec4 out layout(location=0) v;", "MOV v, place"),
                             fragmentText("int global i; vec4 in layout(location=0) v;",
                                          "MOV color, v\n" + std::string(code))});
        hepTestCaptureConsole();
        EXPECT_EQ(request.link(), ztSTATUS_OK);
        EXPECT_EQ(hepTestTakeConsole().find("fragment stage has a loop that nothing leaves") !=
                      std::string::npos,
                  isEndless)
            << code;
    }
}

// Counts what a geometry stage emits, follows its strips and watches which outputs are written for
// each vertex. Remarks are made for what happens for certain. Where the input decides, as in
// functions that may return before they emit, the stage has the benefit of the doubt.
TEST(Misfits, GeometryStages) {
    // Pieces from which the rows build their code. `load` stops before the element, so a row adds
    // "0" for the right one or "2" for one that a vec4 does not have. `strip` emits three vertices
    // in a loop. `corner` emits one, and `side` emits two and ends the strip, or nothing if t.x is
    // below 0.5. `leave` jumps to a label that the row must have at its end.
    const std::string out = "vec4 out layout(location=0) tone;",
                      in = "vec4 in per_vertex layout(location=0) tone;",
                      load = "ATTR_LD gl_Position, tone, 1, ", emit = "\nEMIT0\nRESTART0",
                      leave = "ATTR_LD t, tone, 0, 0\nJMPC.lt out, t.x, 0.5\n",
                      corner = "PARM @corner, []\nCALL @corner\n",
                      side = "PARM @side, []\nCALL @side\n",
                      functions =
                          "function @corner(void)() {\nATTR_LD gl_Position, tone, 0, 0\n"
                          "EMIT0\nRET\n}\n"
                          "function @side(void)() {\nATTR_LD t, tone, 0, 0\n"
                          "JMPC.lt hidden, t.x, 0.5\nMOV gl_Position, t\nEMIT0\nMOV gl_Position, "
                          "t\nEMIT0\nRESTART0\n"
                          "LABEL hidden:\nRET\n}\n",
                      strip =
                          "MOV i, 0\nLABEL again:\nATTR_LD gl_Position, tone, i, 0\nEMIT0\n"
                          "ADD i, i, 1\nJMPC.lt again, i, 3\nRESTART0";
    // Numbers to check a row by: three calls of `corner` emit 3 vertices, which max_vertices 3
    // allows and 2 does not. Two calls give a strip of 2, too short for a triangle. Two calls of
    // `side` could emit 4 where 2 are allowed, but each may emit none, so the row is silent. A
    // stage that declares 512 vertices is refused, however few it emits.
    const struct {
        std::string layout, code;
        ztSTATUS status;
        const char* reason;
    } rows[] = {
        {"max_vertices 3 in 3 out 6", load + "0" + emit, ztSTATUS_OK, ""},
        {"max_vertices 3 in 3 out 3", load + "0" + emit, ztSTATUS_INVALID_DATA,
         "neither points nor strips, .* kind 3"},
        {"max_vertices 3 in 3 out 6", load + "2" + emit, ztSTATUS_INVALID_DATA,
         "element 2 of 'tone'"},
        {"max_vertices 3 in 3 out 6", "MOV gl_Position, tone[1]" + emit, ztSTATUS_INVALID_DATA,
         "index 1 for 'tone', .* ATTR_LD"},
        {"max_vertices 0 in 3 out 6", load + "0" + emit, ztSTATUS_OK, "may emit no vertex"},
        {"max_vertices 3 in 3 out 6", load + "0", ztSTATUS_OK, "emits no vertex"},
        {"max_vertices 3 in 3 out 6", strip, ztSTATUS_OK, ""},
        {"max_vertices 3 in 3 out 6", "MOV gl_Layer, 1\nMOV gl_PrimitiveID, 2\n" + strip,
         ztSTATUS_OK, ""},
        {"max_vertices 3 in 3 out 6",
         "MOV gl_Position, 1.0\nMOV i, 0\nLABEL again:\nEMIT0\nADD i, i, 1\n"
         "JMPC.lt again, i, 3\nRESTART0",
         ztSTATUS_OK, "writes 'gl_Position' for one vertex and not for another"},
        {"max_vertices 2 in 3 out 6", strip, ztSTATUS_OK, "emits 3 vertices, and may emit 2"},
        {"max_vertices 3 in 3 out 6", load + "0\n" + numbered(2, "EMIT0"), ztSTATUS_OK,
         "ends a strip of 2 vertices, which gives no triangle"},
        {"max_vertices 3 in 3 out 6", leave + strip + "\nLABEL out:", ztSTATUS_OK, ""},
        {"max_vertices 2 in 3 out 6", leave + strip + "\nLABEL out:", ztSTATUS_OK,
         "emits 3 vertices, and may emit 2"},
        {"max_vertices 3 in 3 out 6", leave + load + "0\n" + numbered(2, "EMIT0") + "LABEL out:",
         ztSTATUS_OK, "ends a strip of 2 vertices, which gives no triangle"},
        {"max_vertices 3 in 3 out 0",
         "ATTR_LD t, tone, 0, 0\nJMPC.lt on, t.x, 0.5\nRET\nLABEL on:\n" + load + "0" + emit +
             "\n" + load + "0",
         ztSTATUS_OK, "writes 'gl_Position' behind its last EMIT0"},
        {"max_vertices 3 in 3 out 0",
         leave + load + "0\nEMIT0\nEMIT0\nLABEL out:\n" + load + "0\nEMIT0", ztSTATUS_OK,
         "writes 'gl_Position' for one vertex and not for another"},
        {"max_vertices 3 in 3 out 0",
         load + "0\n" + leave + "EMIT0\nLABEL out:\nJMPC.ge end, t.x, 0.5\nEMIT0\nLABEL end:",
         ztSTATUS_OK, ""},
        {"max_vertices 4 in 3 out 0", strip + "\nEMIT0", ztSTATUS_OK,
         "writes 'gl_Position' for one vertex and not for another"},
        {"max_vertices 3 in 3 out 0", load + "0\nEMIT0\nMOV gl_Position.xyw, t\nEMIT0", ztSTATUS_OK,
         "writes z of 'gl_Position' for one vertex and not for another"},
        {"max_vertices 3 in 3 out 0",
         load + "0\nMOV i, 0\nLABEL again:\nMOV gl_Position.x, t.y\n" + corner +
             "MOV gl_Position.y, t.x\nEMIT0\nADD i, i, 1\nJMPC.lt again, i, 3",
         ztSTATUS_OK, "writes x of 'gl_Position' for one vertex and not for another"},
        {"max_vertices 3 in 3 out 0",
         load + "0\nMOV i, 0\nLABEL again:\nATTR_LD t, tone, i, 0\nJMPC.lt next, t.x, 0.5\n"
                "EMIT0\nJMP end\nLABEL next:\nADD i, i, 1\nJMPC.lt again, i, 3\nLABEL end:",
         ztSTATUS_OK, ""},
        // What the last round has written is for the first vertex of the next.
        {"max_vertices 3 in 3 out 0",
         "MOV i, 0\nLABEL again:\nJMPC.eq first, i, 0\nEMIT0\nLABEL first:\n" + load +
             "0\nADD i, i, 1\nJMPC.lt again, i, 3\nEMIT0",
         ztSTATUS_OK, ""},
        {"max_vertices 3 in 3 out 5", load + "0" + emit, ztSTATUS_OK,
         "ends a strip of 1 vertex, which gives no line"},
        {"max_vertices 3 in 3 out 6", corner + corner + corner, ztSTATUS_OK, ""},
        {"max_vertices 2 in 3 out 6", corner + corner + corner, ztSTATUS_OK,
         "emits 3 vertices, and may emit 2"},
        {"max_vertices 3 in 3 out 6", corner + corner, ztSTATUS_OK,
         "ends a strip of 2 vertices, which gives no triangle"},
        {"max_vertices 3 in 3 out 0", corner + "EMIT0", ztSTATUS_OK,
         "writes 'gl_Position' for one vertex and not for another"},
        {"max_vertices 2 in 3 out 5", side + side, ztSTATUS_OK, ""},
        {"max_vertices 512 in 3 out 6", load + "0" + emit, ztSTATUS_LIMIT_EXCEEDED,
         "up to 512 vertices, and may have 127 of 511"},
    };
    for (const auto& [layout, code, status, reason] : rows) {
        // Declares gl_Layer and gl_PrimitiveID, and adds the functions, just for the rows whose
        // code mentions them. Everywhere else they would be outputs that are never written, or
        // functions that nobody calls, and would bring warnings of their own.
        LinkRequest request(
            useChip("full"),
            {vertexText(out, "MOV tone, place"),
             stageText("VK:geometry\ngeometry invocations 1 " + layout,
                       "int global i; vec4 global t; vec4 out gl_Position;" + in +
                           (code.find("gl_Layer") != std::string::npos
                                ? "int out gl_Layer; int out gl_PrimitiveID;"
                                : "") +
                           (code.find("CALL") != std::string::npos ? functions : ""),
                       code),
             fragmentText()});
        hepTestCaptureConsole();
        EXPECT_EQ(request.link(), status) << layout << code;
        const std::string console = hepTestTakeConsole();
        EXPECT_EQ(faultOfReport(console, status, reason), "") << layout << code;
        // Searches the console for the words once more, as most rows link and have a warning for
        // their reason. The line above judges the report by the status, and this one insists on
        // the words whatever the status is.
        EXPECT_TRUE(std::regex_search(console, std::regex(reason))) << console;
    }
}

// The smallest program with both tessellation stages, and what each of them must be told. Leaving
// out the number of output vertices or the kind of patch is an error that names the function to
// call. Reading vertex 3 of a patch with vertices 0 to 2 is allowed, gives 0 and is reported.
TEST(Misfits, TessellationStages) {
    const struct {
        // Each is a piece of the text: two lines for the heads of the stages, the instruction with
        // which the control stage stores its output, and the vertex that the evaluation stage
        // reads. An empty string leaves the line out.
        const char *vertices, *store, *layout, *vertex;
        ztSTATUS status;
        const char* reason;
    } rows[] = {
        {"output_vertices 3", "ATTR_ST corner, gl_InvocationID, 0, t", "tess triangles", "2",
         ztSTATUS_OK, ""},
        {"", "ATTR_ST corner, gl_InvocationID, 0, t", "tess triangles", "2", ztSTATUS_INVALID_DATA,
         "nurShaderSetOutputVertexCount"},
        {"output_vertices 3", "ATTR_ST corner, gl_InvocationID, 0, t", "", "2",
         ztSTATUS_INVALID_DATA, "nurShaderSetTessellation"},
        {"output_vertices 3", "ATTR_ST corner, gl_InvocationID, 0, t", "tess triangles", "3",
         ztSTATUS_OK, "reads vertex 3, of which there are 3, and gets 0"},
        {"output_vertices 3", "MOV corner, t", "tess triangles", "2", ztSTATUS_INVALID_DATA,
         "names no vertex of 'corner'"},
    };
    for (const auto& [vertices, store, layout, vertex, status, reason] : rows) {
        LinkRequest request(
            useChip("full"),
            {vertexText(),
             stageText("VK:TC\ninput_vertices 3\n" + std::string(vertices),
                       "int in gl_InvocationID; vec4 out per_vertex layout(location=0) corner;"
                       "float[4] patch out gl_TessLevelOuter; float[2] patch out gl_TessLevelInner;"
                       "vec4 global t;",
                       "MOV t, 1.0\nMOV gl_TessLevelInner[0], 1.0\n" +
                           numbered(3, "MOV gl_TessLevelOuter[#], 1.0") + store),
             stageText("VK:TE\n" + std::string(layout),
                       "vec4 in per_vertex layout(location=0) corner; vec4 out gl_Position;",
                       "ATTR_LD gl_Position, corner, " + std::string(vertex) + ", 0"),
             fragmentText()});
        hepTestCaptureConsole();
        EXPECT_EQ(request.link(), status) << reason;
        EXPECT_EQ(faultOfReport(hepTestTakeConsole(), status, reason), "") << reason;
    }
}

// Each row changes one thing in a program that is right.
TEST(Misfits, WhatGoesWrongWithVerticesAndPatches) {
    // The five texts stand in the order of the pipeline. Rows look for pieces of them word by
    // word, so a change to spacing or line breaks here can make a row fail to find its piece.
    // `rough` is for the patch as a whole, while `tone`, `corner` and `shade` have a value for
    // each vertex.
    const std::vector<std::string> sound = {
        vertexText("vec4 out layout(location=0) tone;", "MOV tone, place"),
        stageText("VK:TC\ninput_vertices 3\noutput_vertices 3",
                  "int in gl_InvocationID;\nvec4 in per_vertex layout(location=0) tone;\n"
                  "vec4 out per_vertex layout(location=0) corner;\n"
                  "vec4 patch out layout(location=3) rough;\nvec4 global t;\n"
                  "float[4] patch out gl_TessLevelOuter;\nfloat[2] patch out gl_TessLevelInner;",
                  "ATTR_LD t, tone, gl_InvocationID, 0\nATTR_ST corner, gl_InvocationID, 0, t\n"
                  "MOV rough, t\nMOV gl_TessLevelInner[0], 2.0\n" +
                      numbered(3, "MOV gl_TessLevelOuter[#], 2.0")),
        stageText("VK:TE\ntess triangles",
                  "vec4 in per_vertex layout(location=0) corner;\n"
                  "vec4 patch in layout(location=3) rough;\nvec4 out layout(location=0) shade;\n"
                  "vec4 global t;",
                  "ATTR_LD t, corner, 1, 0\nADD shade, t, rough"),
        stageText(
            "VK:geometry\ngeometry invocations 1 max_vertices 2 in 3 out 5",
            "vec4 in per_vertex layout(location=0) shade;\nvec4 out gl_Position;\n"
            "int out flat layout(location=1) kind;\nvec4 out layout(location=0) tint;",
            "MOV kind, 1\n" +
                numbered(2, "ATTR_LD gl_Position, shade, #, 0\nATTR_LD tint, shade, #, 0\nEMIT0") +
                "RESTART0"),
        fragmentText("int in flat layout(location=1) kind;\nvec4 in layout(location=0) tint;",
                     "MOV color, tint\nCONVERT color.w, kind"),
    };
    constexpr bool kVulkanAlone = true;  // of types that differ, and of what no code names
    // Positions in `sound`, which start at 0 for the vertex stage. They serve as an index into the
    // texts and not as a place in the request.
    enum {
        kControl = 1,
        kEvaluation,
        kGeometry
    };
    // `store` is the piece from the head of main up to the vertex in the ATTR_ST, and it is what
    // rows replace. `counted` is the same beginning with two more integers declared. A replacement
    // has to end with an ATTR_ST and its vertex, as the rest of the line, ", 0, t", stays in the
    // text.
    const std::string load = "ATTR_LD t, tone, gl_InvocationID, 0\n",
                      store =
                          "\nfunction @main(void)() {\n" + load + "ATTR_ST corner, gl_InvocationID",
                      counted = "\nint global j;\nint global k;\nfunction @main(void)() {\n" + load;
    // For the vertex that a control stage stores to, the rows draw this line: the number 3 is
    // refused as there are just 0 to 2. The number 1 is reported, since the store goes to the
    // vertex of the invocation anyway. It is silent where a jump has made sure that the number is
    // that of the invocation, also by way of a copy or a loop counter that was compared with it.
    const struct {
        uint32_t stage;
        // `was` is replaced by `is` where it first occurs, so it must be long enough to hit the
        // right place: "ATTR_LD t, tone, gl" finds the load and not the declaration of `tone`. The
        // first row has both empty and so links the sound program, which must not print anything.
        std::string was, is;
        ztSTATUS status;
        const char* words;
        // Set where the expanded form would give another answer, by types that differ between the
        // two or by declarations that no code names. Such a row skips the second round.
        bool isForVulkanAlone = false;
    } rows[] = {
        {0, "", "", ztSTATUS_OK, ""},
        {kControl, "out per_vertex", "out", ztSTATUS_INVALID_DATA,
         "'corner' .* NUR_SYMFLAG_ARRAYED_PER_VERTEX, nor .* NUR_STORAGE_PATCH_OUT"},
        {kControl, "patch out gl_TessLevelOuter", "out gl_TessLevelOuter", ztSTATUS_INVALID_DATA,
         "'gl_TessLevelOuter' .* NUR_STORAGE_PATCH_OUT"},
        {kControl, "float[4]", "int[4]", ztSTATUS_INVALID_DATA, "type int, and must be of floats"},
        {kControl, "vec4 global t;", "vec4 global t;\nint out gl_Layer;", ztSTATUS_INVALID_DATA,
         "tessellation control stage has no built-in output 'gl_Layer'", kVulkanAlone},
        {kControl, "ATTR_ST corner, gl_InvocationID", "ATTR_ST corner, 3", ztSTATUS_INVALID_DATA,
         "names vertex 3 of 'corner', which has 3"},
        {kControl, "ATTR_ST corner, gl_InvocationID", "ATTR_ST corner, 1", ztSTATUS_OK,
         "names vertex 1 of 'corner', and writes that of the invocation"},
        {kControl, store,
         counted + "JMPC.ne next, gl_InvocationID, 0\nATTR_ST corner, 0, 0, t\nLABEL next:\n"
                   "MOV k, gl_InvocationID\nJMPC.ne last, k, 1\nATTR_ST corner, 1, 0, t\n"
                   "LABEL last:\nATTR_ST corner, gl_InvocationID",
         ztSTATUS_OK, ""},
        {kControl, store,
         counted + "JMPC.ne next, gl_InvocationID, 0\nATTR_ST corner, 2, 0, t\nLABEL next:\n"
                   "ATTR_ST corner, gl_InvocationID",
         ztSTATUS_OK, "names vertex 2 of 'corner', and writes that of the invocation"},
        {kControl, store, counted + "ADD k, gl_InvocationID, 1\nATTR_ST corner, k", ztSTATUS_OK,
         "names a vertex of 'corner' by 'k', and writes that of the invocation"},
        {kControl, store, counted + "MOV k, gl_InvocationID\nATTR_ST corner, k", ztSTATUS_OK, ""},
        {kControl, store,
         counted + "MOV k, 0\nLABEL on:\nATTR_ST corner, k, 0, t\nADD k, k, 1\n"
                   "JMPC.lt on, k, 3\nATTR_ST corner, gl_InvocationID",
         ztSTATUS_OK, "names a vertex of 'corner' by 'k', and writes that of the invocation"},
        {kControl, store,
         counted + "MOV k, 0\nLABEL on:\nMOV j, k\nATTR_ST corner, j, 0, t\nMOV j, k\n"
                   "ADD j, j, 1\nMOV k, j\nJMPC.lt on, k, 3\nATTR_ST corner, gl_InvocationID",
         ztSTATUS_OK, "names a vertex of 'corner' by 'j', and writes that of the invocation"},
        {kControl, store,
         counted + "MOV k, 0\nLABEL on:\nMOV j, gl_InvocationID\nJMPC.ne next, k, j\n"
                   "ATTR_ST corner, k, 0, t\nLABEL next:\nADD k, k, 1\n"
                   "JMPC.lt on, k, 3\nATTR_ST corner, gl_InvocationID",
         ztSTATUS_OK, ""},
        {kControl, store,
         counted + "MOV k, 0\nLABEL on:\nJMPC.ne next, k, gl_InvocationID\n"
                   "ATTR_ST corner, k, 0, t\nLABEL next:\nADD k, k, 1\n"
                   "JMPC.lt on, k, 3\nATTR_ST corner, gl_InvocationID",
         ztSTATUS_OK, ""},
        {kControl,
         "\nfunction @main(void)() {\nATTR_LD t, tone, gl_InvocationID, 0\n"
         "ATTR_ST corner, gl_InvocationID",
         "\noutput_vertices 1\nfunction @main(void)() {\nATTR_LD t, tone, gl_InvocationID, 0\n"
         "ATTR_ST corner, 1",
         ztSTATUS_INVALID_DATA, "names vertex 1 of 'corner', which has 1"},
        {kControl, "ATTR_LD t, tone, gl_InvocationID", "ATTR_LD t, tone, 40", ztSTATUS_OK,
         "reads vertex 40, of which there are 3, and gets 0"},
        {kControl, "input_vertices 3", "input_vertices 2", ztSTATUS_OK,
         "3 invocations .* own vertex of 'tone', and its patches have 2"},
        {kControl, "input_vertices 3", "input_vertices 4", ztSTATUS_OK, ""},
        {kControl, "input_vertices 3", "", ztSTATUS_OK,
         "nurShaderSetInputVertexCount .* is for patches of 3"},
        {kControl, "input_vertices 3\noutput_vertices 3",
         "output_vertices 3\nint in gl_PatchVerticesIn;", ztSTATUS_INVALID_DATA,
         "reads gl_PatchVerticesIn.* nurShaderSetInputVertexCount"},
        {kControl, "input_vertices 3", "input_vertices 33", ztSTATUS_INVALID_DATA,
         "takes patches of 33 vertices, of at most 32"},
        {kControl, "vec4 in per_vertex layout(location=0) tone;",
         "vec2 in per_vertex layout(location=0) tone;", ztSTATUS_OK,
         "ATTR_LD .* makes more components than 'tone' has, read as a vec2", kVulkanAlone},
        {kControl, "gl_InvocationID, 0, t", "gl_InvocationID, 0, vec3 t.xyzz", ztSTATUS_OK,
         "ATTR_ST .* makes more components than 't' has, read as a vec3"},
        {kControl, "gl_InvocationID, 0, t", "gl_InvocationID, 0, float t.wwww", ztSTATUS_OK, ""},
        {kControl, "gl_InvocationID, 0\nATTR_ST", "0, gl_InvocationID\nATTR_ST",
         ztSTATUS_INVALID_DATA, "ATTR_LD .* for the element of what is no array, 'tone'"},
        {kControl, "ATTR_ST corner, gl_InvocationID, 0, t", "ATTR_ST corner, 0, gl_InvocationID, t",
         ztSTATUS_INVALID_DATA, "ATTR_ST .* for the element of what is no array, 'corner'"},
        {kControl, "float[4]", "float[5]", ztSTATUS_INVALID_DATA,
         "'gl_TessLevelOuter' .* has 5 elements, and may have 4"},
        {kControl, "float[2]", "float[3]", ztSTATUS_INVALID_DATA,
         "'gl_TessLevelInner' .* has 3 elements, and may have 2"},
        {kControl, "\nfunction @main(void)() {\nATTR_LD t, tone, gl_InvocationID, 0",
         "\nfloat in per_vertex gl_in.gl_PointSize;\nfunction @main(void)() {\n"
         "ATTR_LD t, tone, gl_InvocationID, 0\nATTR_LD t.x, gl_in.gl_PointSize, 0, 0",
         ztSTATUS_OK, "control stage reads 'gl_in.gl_PointSize', which the vertex stage never"},
        {kControl, "MOV gl_TessLevelOuter[0], 2.0", "MOV vec4 gl_TessLevelOuter, t",
         ztSTATUS_INVALID_DATA, "behind the last one of 'gl_TessLevelOuter'", kVulkanAlone},
        {kControl, "ATTR_LD t, tone, gl_InvocationID", "ATTR_LD t, t, gl_InvocationID",
         ztSTATUS_INVALID_DATA, "ATTR_LD .* loads from what is no input, 't'"},
        {kControl, "ATTR_ST corner, gl_InvocationID", "ATTR_ST tone, gl_InvocationID",
         ztSTATUS_INVALID_DATA, "ATTR_ST .* stores to what is no output, 'tone'"},
        {kControl, "ATTR_LD t, tone, gl_InvocationID", "ATTR_LD t, tone, -1",
         ztSTATUS_INVALID_INDEX, "ATTR_LD .* names vertex -1"},
        {kControl, "ATTR_ST corner, gl_InvocationID, 0, t", "ATTR_ST corner, t, gl_InvocationID, 0",
         ztSTATUS_INVALID_DATA, "ATTR_ST .* types int and vec4"},
        {kControl, "ATTR_ST corner, gl_InvocationID, 0, t", "ATTR_ST corner, gl_InvocationID, 0, 1",
         ztSTATUS_INVALID_DATA, "ATTR_ST .* types vec4 and int"},
        {kControl, "output_vertices 3", "output_vertices 3\ntess triangles", ztSTATUS_OK, ""},
        {kControl, "output_vertices 3", "output_vertices 3\ntess quads", ztSTATUS_OK,
         "one thing of the tessellation control stage and another of the evaluation"},
        {kControl, "output_vertices 3", "output_vertices 33", ztSTATUS_INVALID_DATA,
         "33 vertices, of at most 32"},
        {kControl, "MOV gl_TessLevelOuter[1], 2.0", "", ztSTATUS_OK,
         "never writes gl_TessLevelOuter.1."},
        {kControl, "MOV gl_TessLevelInner[0], 2.0", "", ztSTATUS_OK,
         "never writes gl_TessLevelInner.0."},
        {kControl, "ATTR_ST corner, gl_InvocationID, 0, t", "", ztSTATUS_OK,
         "never writes its output 'corner'"},
        {kControl, "MOV rough, t", "", ztSTATUS_OK, "never writes its output 'rough'"},
        {kControl, "ATTR_LD t, tone, gl", "ATTR_LD t, corner, gl", ztSTATUS_OK,
         "control stage reads its output 'corner' before anything is written to it"},
        {kControl, "MOV rough, t", "ATTR_LD t, corner, gl_InvocationID, 0\nMOV rough, t",
         ztSTATUS_OK, ""},
        {kControl, "ATTR_LD t, tone, gl", "BARRIER\nATTR_LD t, corner, gl", ztSTATUS_OK, ""},
        {kControl, "MOV rough, t", "ATTR_LD t, corner, 0, 0\nMOV rough, t", ztSTATUS_OK, ""},
        {kControl, "MOV rough, t", "ATTR_LD t, corner, 1, 0\nMOV rough, t", ztSTATUS_OK,
         "reads what another invocation gives in 'corner', and has no BARRIER"},
        {kControl, "MOV rough, t", "BARRIER\nATTR_LD t, corner, 1, 0\nMOV rough, t", ztSTATUS_OK,
         ""},
        {kEvaluation, "patch in", "in", ztSTATUS_INVALID_DATA, "'rough' .* NUR_STORAGE_PATCH_IN"},
        {kEvaluation, "vec4 global t;", "vec4 global t; vec4 patch in gl_TessLevelOuter;",
         ztSTATUS_INVALID_DATA, "'gl_TessLevelOuter' .* type vec4, and must be an array of floats",
         kVulkanAlone},
        {kEvaluation, "vec4 global t;", "vec4 global t; vec4 in gl_TessCoord;",
         ztSTATUS_INVALID_DATA, "'gl_TessCoord' .* type vec4, and must be vec3", kVulkanAlone},
        {kGeometry, "tint;\nfunction @main(void)() {",
         "tint; int in gl_Layer;\nfunction @main(void)() {\nMOV gl_Layer, 1", ztSTATUS_INVALID_DATA,
         "MOV .* an output that has NUR_STORAGE_IN, 'gl_Layer'", kVulkanAlone},
        {kEvaluation, "vec4 global t;", "vec4 global t; vec3 patch in gl_TessCoord;",
         ztSTATUS_INVALID_DATA, "'gl_TessCoord' .*PATCH_IN, and must have NUR_STORAGE_IN"},
        {kEvaluation, "vec4 global t;", "vec4 global t; int patch in gl_PatchVerticesIn;",
         ztSTATUS_INVALID_DATA, "'gl_PatchVerticesIn' .* must have NUR_STORAGE_IN"},
        {kEvaluation, "\nfunction @main(void)() {\nATTR_LD t, corner, 1, 0",
         "\nfloat in per_vertex gl_in.gl_PointSize;\nfunction @main(void)() {\n"
         "ATTR_LD t, corner, 1, 0\nATTR_LD t.x, gl_in.gl_PointSize, 0, 0",
         ztSTATUS_OK, "control stage never writes its output 'gl_PointSize'", kVulkanAlone},
        // It may have asked before whether there are so many.
        {kEvaluation, "\nfunction @main(void)() {\nATTR_LD t, corner, 1, 0",
         "\nint in gl_PatchVerticesIn;\nfunction @main(void)() {\nATTR_LD t, corner, 3, 0",
         ztSTATUS_OK, ""},
        {kEvaluation, "patch in", "patch out", ztSTATUS_INVALID_DATA,
         "'rough' .* NUR_STORAGE_PATCH_OUT, which only the tessellation control"},
        {kEvaluation, "vec4 global t;", "vec4 global t; vec4[3] in per_vertex gl_in.gl_Position;",
         ztSTATUS_INVALID_DATA, "'gl_in.gl_Position' of the tessellation evaluation .* an array",
         kVulkanAlone},
        {kEvaluation, "\nfunction @main(void)() {",
         "\nvec3 in gl_TessCoord;\nfunction @main(void)() {\nMOV t.x, gl_TessCoord.z", ztSTATUS_OK,
         ""},
        {kControl, "\nfunction @main(void)() {\nATTR_LD t, tone, gl_InvocationID, 0",
         "\nfloat in per_vertex gl_in.gl_Position;\nfunction @main(void)() {\n"
         "ATTR_LD t, gl_in.gl_Position, gl_InvocationID, 0",
         ztSTATUS_OK, "ATTR_LD .* has the x of 'gl_in.gl_Position' for several components",
         kVulkanAlone},
        {kControl, "vec4 global t;", "vec4 global t; vec4 in per_vertex gl_in.gl_PointSize;",
         ztSTATUS_INVALID_DATA, "'gl_in.gl_PointSize' .* type vec4, and must be float",
         kVulkanAlone},
        {kEvaluation, "tess triangles", "tess isolines", ztSTATUS_INTERFACE_MISMATCH,
         "gives lines, and the geometry stage takes primitives of 3"},
        {kGeometry, "in 3", "in 2", ztSTATUS_INTERFACE_MISMATCH, "gives triangles"},
        {kGeometry, "in 3", "in 5", ztSTATUS_INVALID_DATA, "takes primitives of the kind 5"},
        {kGeometry, "invocations 1", "invocations 0", ztSTATUS_INVALID_DATA, "never runs"},
        {kGeometry, "ATTR_LD tint, shade, 1, 0",
         "int global i;\nMOV i, 4\nATTR_LD tint, shade, i, 0", ztSTATUS_OK,
         "geometry stage reads vertex 4, of which there are 3"},
        {kGeometry, "max_vertices 2", "max_vertices 1", ztSTATUS_OK,
         "emits 2 vertices, and may emit 1"},
        {kGeometry, "ATTR_LD tint, shade, 1, 0", "", ztSTATUS_OK,
         "writes 'tint' for one vertex and not for another"},
        {kGeometry, "\nfunction @main(void)() {",
         "\nvec4 out layout(location=2) unread;\nfunction @main(void)() {\nMOV unread, 1.0",
         ztSTATUS_OK, ""},
        {kGeometry, "ATTR_LD tint, shade, 1, 0", "ATTR_ST tint, 1, 0, gl_Position",
         ztSTATUS_INVALID_DATA, "stores what a MOV and its like write, 'tint'"},
        {kControl, "vec4 global t;", "vec4 global t;\nvec4 in gl_Position;", ztSTATUS_INVALID_DATA,
         "'gl_in.gl_Position' .* NUR_SYMFLAG_ARRAYED_PER_VERTEX, nor"},
        {kControl, "vec4 global t;", "vec4 global t;\nvec4 in \"gl_in.gl_Position\";",
         ztSTATUS_INVALID_DATA, " 'gl_in.gl_Position' .* NUR_SYMFLAG_ARRAYED_PER_VERTEX, nor"},
        {kGeometry, "in per_vertex", "in", ztSTATUS_INVALID_DATA,
         "'shade' .* NUR_SYMFLAG_ARRAYED_PER_VERTEX\n"},
        {kGeometry, "vec4 out gl_Position;", "vec4 out gl_Position; int in gl_PrimitiveID;",
         ztSTATUS_INVALID_DATA, "the input 'gl_PrimitiveIDIn'", kVulkanAlone},
        {kGeometry, "\nfunction @main(void)() {",
         "\nint in gl_PrimitiveIDIn; int global id;\nfunction @main(void)() {\n"
         "ATTR_LD id, gl_PrimitiveIDIn, 0, 0",
         ztSTATUS_INVALID_DATA, "ATTR_LD .* what a MOV and its like read, 'gl_PrimitiveIDIn'"},
        {kEvaluation, "\nfunction @main(void)() {",
         "\nvec3 in gl_TessCoord;\nfunction @main(void)() {\nATTR_LD t.xyz, gl_TessCoord, 0, 0",
         ztSTATUS_INVALID_DATA, "ATTR_LD .* what a MOV and its like read, 'gl_TessCoord'"},
        {kGeometry, "vec4 out gl_Position;", "vec4 out gl_Position; vec4 in gl_in;",
         ztSTATUS_INVALID_DATA, "'gl_in' .* is called as a block", kVulkanAlone},
        {kGeometry, "vec4 out gl_Position;", "vec4 out gl_Position; float out gl_Layer;",
         ztSTATUS_INVALID_DATA, "'gl_Layer' .* type float, and must be of integers", kVulkanAlone},
        {kGeometry, "vec4 out gl_Position;", "vec4 out layout(location=2) gl_Position;",
         ztSTATUS_INVALID_DATA, "'gl_Position' .* has a location, and is known by its name",
         kVulkanAlone},
    };
    for (const auto& [stage, was, is, status, words, isForVulkanAlone] : rows) {
        SCOPED_TRACE(was + " -> " + is);
        std::vector<std::string> texts = sound;
        // Says that a row no longer fits the program if its piece is not found. Without this the
        // replacement below would throw, and the message would not tell which row it was.
        ASSERT_NE(texts[stage].find(was), std::string::npos);
        texts[stage].replace(texts[stage].find(was), was.size(), is);
        for (const bool isExpanded : {false, true}) {
            if (isExpanded && isForVulkanAlone) continue;
            // "VK:TC\n..." becomes "ES32:TC\nlevel 2\n...". The first two letters are exchanged,
            // and the line with the level goes in at the first line break. The search for it runs
            // after the replacement, because the object of a call is evaluated before its
            // arguments, so the position is right although the text has grown by two letters.
            if (isExpanded)
                for (std::string& text : texts)
                    text.replace(0, 2, "ES32").insert(text.find('\n'), "\nlevel 2");
            LinkRequest request(useChip("full"), texts);
            hepTestCaptureConsole();
            EXPECT_EQ(request.link(), status);
            const std::string console = hepTestTakeConsole();
            // One line if words are expected, none if not. A single mistake in a sound program
            // must not bring a train of other complaints.
            EXPECT_EQ(std::ranges::count(console, '\n'), *words ? 1 : 0) << console;
            EXPECT_TRUE(std::regex_search(console, std::regex(words))) << console;
        }
    }
}

// A program with a geometry stage for a chip without TZC_HW_GEOMETRY links and is remarked on.
// With the feature the remark must be missing, which the comparison below covers in one go.
TEST(Misfits, StagesThatTheChipLacksAreNoticed) {
    const std::string geometry =
        stageText("VK:geometry\ngeometry invocations 1 max_vertices 1 in 0 out 0",
                  "vec4 out gl_Position;", "MOV gl_Position, 1.0\nEMIT0");
    for (const bool hasStage : {true, false}) {
        TZC_HW_CONFIG chip = useChip("full");
        ztHW_SetFeature(&chip.caps, TZC_HW_GEOMETRY, hasStage);
        LinkRequest request(chip, {vertexText(), geometry, fragmentText()});
        hepTestCaptureConsole();
        EXPECT_EQ(request.link(), ztSTATUS_OK);
        EXPECT_EQ(hepTestTakeConsole().find("the chip no TZC_HW_GEOMETRY") == std::string::npos,
                  hasStage);
    }
}

// The same two texts on two chips that differ in TZC_HW_TEXLD_U. Without the instruction a library
// would have to do the work. None is linked here, so the program is refused and the reason names
// what is wanted.
TEST(Misfits, TexelsThatTheChipCannotFetch) {
    const std::vector<std::string> texts = {
        vertexText(), fragmentText("sampler2D uniform layout(set=0 binding=0) map;",
                                   "TEXLD_U color, map, ivec2(1, 2)")};
    expectStatuses({{"with the instruction", texts, ztSTATUS_OK}}, chipWith({TZC_HW_TEXLD_U}));
    expectStatuses({{"without it", texts, ztSTATUS_FAILED, "library has it, as NUR_INTRIN_IMAGE"}},
                   chipWith({{TZC_HW_TEXLD_U, false}}, "full"));
}

// Pairs of stages whose outputs and inputs are compared by location or by name. In VK an input may
// be narrower than its output, so a float reads the x of a vec2, while ES32 refuses the same pair.
// A wider input is always refused here, since its last components would have no source.
TEST(Misfits, Interfaces) {
    const std::string out = "vec2 out layout(location=1) v;", in = "vec2 in layout(location=1) v;";
    // As from a front end that has forgotten its client.
    std::vector<std::string> raw = pairWith("vec2 out v;", "vec2 in flat v;", "ES32");
    const std::string level = "level 2";
    for (std::string& text : raw) text.erase(text.find(level), level.size());
    // Locations taken twice are counted over the whole width of a variable: `w` is an array of two
    // vec4 at location 0 and takes 0 and 1, where `v` already is, so the report gives the location
    // 0 that `w` was declared with. A mat4 at location 33 takes 33 to 36. Components count as
    // well: a vec2 at location 1 has the components 0 and 1, so a float at component 1 collides
    // and a vec2 input at component 2 finds nothing.
    expectStatuses({
        {"fits", pairWith(out, in), ztSTATUS_OK},
        {"no output",
         {vertexText(), pairWith(out, in)[1]},
         ztSTATUS_NO_MATCHING_OUTPUT,
         "the fragment stage reads 'v', which the vertex stage"},
        {"no output for what is marked as read",
         {vertexText(), fragmentText(in)},
         ztSTATUS_NO_MATCHING_OUTPUT,
         "'v' .* has NUR_SYMFLAG_STATICALLY_USED, though no instruction reads it"},
        {"an input of OpenGL",
         {vertexText(), fragmentText("vec4 in gl_Color;", "MOV color, gl_Color")},
         ztSTATUS_INVALID_DATA,
         "the fragment stage has no built-in input 'gl_Color'"},
        {"more samples than a mask has",
         {vertexText(),
          fragmentText("int[2] out gl_SampleMask;", "MOV gl_SampleMask[0], 1\nMOV color, 1.0")},
         ztSTATUS_INVALID_DATA,
         "'gl_SampleMask' .* has 2 elements, and may have 1"},
        {"a barrier between fragments",
         {vertexText(), fragmentText("", "INTRINSIC color, barrier, []\nMOV color, 1.0")},
         ztSTATUS_INVALID_DATA,
         "barrier in the fragment stage has nobody to wait for"},
        {"an output without a location", pairWith("vec2 out v;", in), ztSTATUS_NO_MATCHING_OUTPUT,
         "'v', which has no location in the vertex stage; nurSymbolSetLocation"},
        {"no output, but not read",
         {vertexText(), fragmentText("vec2 in layout(location=1) v flags(0x1);")},
         ztSTATUS_OK},
        {"other component", pairWith(out, "vec2 in layout(location=1 component=2) v;"),
         ztSTATUS_NO_MATCHING_OUTPUT, "'v'"},
        {"wider input", pairWith(out, "vec3 in layout(location=1) v;"), ztSTATUS_INTERFACE_MISMATCH,
         "'v' of the vertex stage and 'v' of the fragment stage .* type"},
        {"narrower input", pairWith(out, "float in layout(location=1) v;"), ztSTATUS_OK},
        {"narrower input of another kind",
         {pairWith(out, in)[0],
          fragmentText("int in flat layout(location=1) v;", "CONVERT color, v.xxxx")},
         ztSTATUS_INTERFACE_MISMATCH,
         "type"},
        {"narrower input in ES", pairWith("vec2 out v;", "float in v;", "ES32"),
         ztSTATUS_INTERFACE_MISMATCH, "type"},
        {"flat on one side", pairWith(out, "vec2 in flat layout(location=1) v;"), ztSTATUS_OK},
        {"flat on one side in ES", pairWith("vec2 out v;", "vec2 in flat v;", "ES32"),
         ztSTATUS_INTERFACE_MISMATCH, "qualifiers"},
        {"an output of several vertices", pairWith("vec2 out per_vertex v;", "vec2 in v;", "ES32"),
         ztSTATUS_INVALID_DATA, "only a tessellation control stage has outputs of several"},
        {"another client, and not expanded", raw, ztSTATUS_INVALID_ARGUMENT,
         "the vertex stage has NUR_LEVEL_HIGH, which only those of NUR_CLIENT_VK have"},
        {"a built-in flat on one side in ES",
         {stageText("ES32:vertex", "int out gl_PrimitiveID;", "MOV gl_PrimitiveID, 7"),
          stageText("ES32:fragment", "int in flat gl_PrimitiveID; vec4 out color;",
                    "CONVERT color, gl_PrimitiveID.xxxx")},
         ztSTATUS_OK},
        {"a location twice", pairWith(out + "vec4[2] out layout(location=0) w;", in),
         ztSTATUS_LOCATION_USED_TWICE, "'w' of the vertex stage has location 0"},
        {"a location twice in ES", pairWith(out + "vec4 out layout(location=1) w;", in, "ES32"),
         ztSTATUS_LOCATION_USED_TWICE, "'w' of the vertex stage has location 1"},
        {"no location, where the stages meet by it", pairWith("vec2 out v;", "vec2 in v;", "ES32"),
         ztSTATUS_OK, "'v' of the vertex stage has no location, .* linked apart",
         TZC_COMPILE_SEPARATE_STAGES},
        {"built-in varyings, which meet by it too",
         pairWith(out + "vec4 out gl_FrontColor;", in + "vec4 in gl_FrontColor;", "GL"),
         ztSTATUS_OK, "'gl_FrontColor' of the vertex stage has no location",
         TZC_COMPILE_SEPARATE_STAGES},
        {"a component twice", pairWith(out, in + "float in layout(location=1 component=1) w;"),
         ztSTATUS_LOCATION_USED_TWICE, "'w' of the fragment stage has location 1"},
        {"two types in one attribute",
         {vertexText("float in layout(location=1 component=0) v;"
                     "int in layout(location=1 component=1) n;",
                     "CONVERT gl_Position, n.xxxx\nMOV gl_Position.x, v")},
         ztSTATUS_INVALID_DATA,
         "of the vertex stage shares location 1 with another type",
         TZC_COMPILE_SEPARATE_STAGES},
        {"a patch's location twice",
         {stageText("VK:TC\ninput_vertices 3\noutput_vertices 3",
                    "vec4 patch out layout(location=1) p; vec4 patch out layout(location=1) q;",
                    "")},
         ztSTATUS_LOCATION_USED_TWICE,
         "'q' of the .* has location 1",
         TZC_COMPILE_SEPARATE_STAGES},
        {"an attribute's location twice",
         {vertexText("vec4 in layout(location=0) other;", "ADD gl_Position, place, other", "ES32"),
          fragmentText("", "MOV color, vec4(1.0, 2.0, 3.0, 4.0)", "ES32")},
         ztSTATUS_LOCATION_USED_TWICE,
         "'other'"},
        {"behind the last location", pairWith(out + "mat4 out layout(location=33) w;", in),
         ztSTATUS_INVALID_ARGUMENT, "'w' .* location 33"},
    });
}

// Nobody takes it apart there, but for the last one, which no shader may say.
TEST(Misfits, WhatExpandedShadersMayNotSay) {
    // Puts the code behind a first line that writes the output, and so the stage is complete
    // whatever the row adds. `m` and `t` are declared for all rows, whether they use them or not.
    const auto fragment = [](const std::string& code) {
        return std::vector{vertexText("", "", "GL"), fragmentText("mat4 uniform m; vec4 global t;",
                                                                  "MOV color, 1.0\n" + code, "GL")};
    };
    expectStatuses({
        {"a product", fragment("MUL color, m, t"), ztSTATUS_INVALID_DATA,
         "MUL in the fragment stage names a whole matrix, .* one column at a time"},
        {"a phi",
         fragment("LABEL start:\nJMPC.gt end, 1.0, 0.0\nLABEL other:\nLABEL end:\n"
                  "SPV_PHI t, {[1.0, start], [2.0, other]}"),
         ztSTATUS_INVALID_DATA, "SPV_PHI .* expanded shaders, which have a MOV on each way"},
        {"arguments",
         {vertexText("", "", "GL"),
          "GL:fragment\nlevel 2\nvec4 out color;\nfunction @f(void)(vec4 outparm x) {\n"
          "MOV x, 1.0\nRET\n}\nfunction @main(void)() {\nPARM @f, [color]\nCALL @f\nRET\n}\n"},
         ztSTATUS_INVALID_DATA,
         "PARM .* expanded shaders, which have a MOV"},
        {"an input that is computed from others",
         {vertexText("", "", "GL"),
          fragmentText("int in flat gl_ViewIndex;", "CONVERT color, gl_ViewIndex.xxxx", "GL")},
         ztSTATUS_INVALID_DATA,
         "'gl_ViewIndex', which expanded shaders do not have"},
        {"the arguments of another function", fragment("INTRINSIC t, atan, [t, t]"),
         ztSTATUS_INVALID_DATA, "atan in the fragment stage has 2 arguments, and takes 1"},
        {"a sum of two types", fragment("ADD t, color, ivec4(1, 2, 3, 4)"), ztSTATUS_INVALID_DATA,
         "ADD in the fragment stage mixes the types vec4 and ivec4"},
        {"a component that is not there",
         {vertexText("", "", "GL"),
          fragmentText("vec2 uniform u;", "MUL color, u.xyzz, 2.0", "GL")},
         ztSTATUS_INVALID_DATA,
         "MUL in the fragment stage reads a component behind the last one of 'u'"},
        {"an input of another stage",
         {vertexText("vec2 in gl_PointCoord;", "MOV gl_Position, gl_PointCoord.xyyy", "GL"),
          fragmentText("", "MOV color, 1.0", "GL")},
         ztSTATUS_INVALID_DATA,
         "the vertex stage has no built-in input 'gl_PointCoord'"},
        {"a texture and a place of one component",
         {vertexText("", "", "GL"),
          fragmentText("sampler2D uniform map;", "TEXLD color, map, 0.5", "GL")},
         ztSTATUS_INVALID_DATA,
         "TEXLD in the fragment stage mixes the types sampler2D and float"},
        {"a write to a uniform", fragment("MOV vec4 m, 1.0"), ztSTATUS_INVALID_DATA,
         "MOV in the fragment stage writes to 'm'"},
        {"an output of a compute stage",
         {stageText("ES32:compute\ngroup_size 1 1 1", "vec4 out layout(location=0) sum;",
                    "MOV sum, 1.0")},
         ztSTATUS_INVALID_DATA,
         "'sum' is not built in, and the compute stage has no"},
        {"the colour as GLSL calls it",
         {vertexText("vec4 out gl_FrontColor;", "MOV gl_FrontColor, place", "GL"),
          fragmentText("vec4 in gl_Color;", "MOV color, gl_Color", "GL")},
         ztSTATUS_INVALID_DATA,
         "no input 'gl_Color': .* gl_FrontColor"},
    });
}

// Expanded shaders that link but contain something doubtful. As above, the silent rows matter: an
// index of 5 into three elements is reported if the code gets there, and not if a jump on i >= 3
// has passed over it.
TEST(Misfits, WhatExpandedShadersHardlyMeanIsNoticed) {
    // The usual vertex code, and the declarations that all fragment stages here share. `t` has
    // three elements, so 2 is the last index, which is what the warnings about 3 and 5 say the
    // shader gets.
    const std::string pass = "MOV v, place",
                      take =
                          "vec4[3] global t; int uniform n; int global i; float global f;"
                          "vec4 in v;";
    for (const auto& [vertex, fragment, warning] :
         {std::tuple{pass, "MOV color, v", "^$"},
          {pass, "MOV t[0], v\nMOV t[1], v\nMOV t[2], v\nLDARR color, t, 3",
           "has the index 3 for 't', and gets the last, which is 2"},
          {pass, "MOV t[0], v\nMOV t[1], v\nMOV t[2], v\nMOV i, 5\nMOV color, t[i]",
           "has the index 5 for 't', and gets the last, which is 2"},
          {pass,
           "MOV color, v\nMOV i, 5\nJMPC.ge on, i, 3\nMOV t[0], v\nMOV t[1], v\nMOV t[2], v\n"
           "ADD color, v, t[i]\nLABEL on",
           "^$"},
          {pass, "DIV i, n, 0\nCONVERT color, i.xxxx", "DIV in the fragment stage divides by 0"},
          {pass, "MOV color, v\nLABEL on:\nADD color, color, v\nJMP on",
           "the fragment stage has a loop that nothing leaves"},
          {pass, "MUL f, v, v\nMOV color, f.xxxx", "makes a float of 'v', a vec4"},
          {pass, "MOV f, v\nMOV color, f.xxxx", "^$"},
          {pass, "MUL t[0], v, 2.0", "the fragment stage never writes its output 'color'"},
          {"MOV v, place\nMOV gl_PointSize.x, place", "MOV color, v", "^$"},  // a vec4 here
          {"", "MOV color, v", "the vertex stage never writes its output 'v'"},
          {"MOV v, place\nMOV gl_pointSize, 1.0", "MOV color, v",
           "'gl_pointSize' of the vertex stage is not built in: that is called 'gl_PointSize'"}}) {
        // Declares a point size just for the rows that write one, in the spelling that the row
        // uses. The search minds upper and lower case, so gl_pointSize gets a declaration of its
        // own and is then reported as a name that is not built in.
        std::string out = "vec4 out v;";
        for (const std::string size : {"gl_PointSize", "gl_pointSize"})
            if (vertex.find(size) != std::string::npos) out += "vec4 out " + size + ";";
        LinkRequest request(useChip("full"),
                            {vertexText(out, vertex, "GL"), fragmentText(take, fragment, "GL")});
        hepTestCaptureConsole();
        EXPECT_EQ(request.link(), ztSTATUS_OK);
        EXPECT_THAT(hepTestTakeConsole(), testing::ContainsRegex(warning));
    }
}

// In expanded shaders a function leaves its result in a register, and the caller reads the
// register after the call. Reading temp(1) without calling 'f' therefore reads what nobody has put
// there. It is no mistake if main writes the register itself before, as after inlining.
TEST(Misfits, CallsThatExpandedShadersLackAreNoticed) {
    for (const auto& [main, warning] :
         {std::pair{"CALL @f\nMOV color, temp(1).xxxx", "^$"},
          {"MOV color, temp(1).xxxx", "MOV .* reads 'y', which 'f' gives, and nobody calls that"},
          {"MOV temp(1), 2.0\nMOV color, temp(1).xxxx",
           "^$"},  // its front end has inlined the call
          {"", "'main' of the fragment stage only returns, and does not call 'g'"}}) {
        // The fragment stage is written out in full because the functions have to stand before
        // main. 'g' is never called by any row, but it is mentioned only if main does nothing but
        // return.
        LinkRequest request(useChip("full"),
                            {vertexText("", "", "GL"),
                             "GL:fragment\nlevel 2\nvec4 out color;\n"
                             "function @f(void)(float outparm y) {\nMOV y, 1.0\nRET\n}\n"
                             "function @g(void)() {\nMOV color, 1.0\nRET\n}\n"
                             "function @main(void)() {\n" +
                                 std::string(main) + "\nRET\n}\n"});
        hepTestCaptureConsole();
        EXPECT_EQ(request.link(), ztSTATUS_OK);
        EXPECT_THAT(hepTestTakeConsole(), testing::ContainsRegex(warning)) << main;
    }
}

// ES32 joins varyings by name here, and a location that differs between the two sides is then
// ignored, which is worth a remark. The same pair from D3D is silent, and so is ES32 with equal
// locations.
TEST(Misfits, VaryingsOfOneNameAndTwoLocationsAreNoticed) {
    for (const auto& [client, location, warning] :
         {std::tuple{"ES32", 1, "^$"},
          {"ES32", 2, "'v' has the location 1 in the vertex stage, and 2 in the fragment stage"},
          {"D3D", 2, "^$"}}) {
        LinkRequest request(
            useChip("full"),
            pairWith("vec4 out layout(location=1) v;",
                     "vec4 in layout(location=" + std::to_string(location) + ") v;", client));
        NUR_Shader* fragment = request.param.shaders[TZC_PEP_STAGE_FRAGMENT];
        // Without the flag this input is matched by its name. With it, location 2 would be looked
        // for among the outputs and would not be found.
        findSymbol(fragment, "v")->flags &= ~NUR_SYMFLAG_MATCH_BY_LOCATION;
        hepTestCaptureConsole();
        EXPECT_EQ(request.link(), ztSTATUS_OK);
        EXPECT_THAT(hepTestTakeConsole(), testing::ContainsRegex(warning));
    }
}

// Its code has numbers in registers and constants, and does not say which are floats.
TEST(Misfits, NumbersOfDirect3DMayBeOfAnyKind) {
    for (const auto& [code, isOdd] :
         {std::pair{"ADD color, v, 1.0", false},
          {"MOV r, v\nMOV r.x, 1\nCONVERT r.x, int r.x\nMOV color, r", true},
          {"COMPARE.lt n.x, v.x, 0.5\nCSELECT.nz n, n.xxxx, v, 1.0\nMOV color, n", true},
          {"MOV r, vec4(0.0[1], 0.0[2], 0.0[3], 0.0[4])\nCONVERT color, ivec4 r", true},
          {"LOAD n, data_BaseAddr, 0u\nCONVERT color, n", true}}) {
        for (const char* client : {"D3D", "ES32"}) {
            SCOPED_TRACE(std::string(client) + " " + code);
            LinkRequest request(
                useChip("full"),
                {vertexText("vec4 out layout(location=0) v;", "MOV v, place", client),
                 fragmentText("struct S { vec4 a; } struct S buffer layout(std430 binding=0) data;"
                              "uvec2 storage block_addr data_BaseAddr;"
                              "vec4 in layout(location=0) v; vec4 global r; ivec4 global n;",
                              code, client)});
            hepTestCaptureConsole();
            EXPECT_EQ(request.link(), ztSTATUS_OK);
            // Silence is expected if the row is not odd or the client is D3D, of which the first
            // letter is enough to tell. The one combination with a warning is an odd row from
            // ES32.
            EXPECT_EQ(hepTestTakeConsole().empty(), !isOdd || client[0] == 'D');
        }
    }
}

// They share a slot with floats where the chip has few.
TEST(Misfits, IntegersThatArePackedGiveNoWarning) {
    TZC_HW_CONFIG chip = useChip("full");
    // Leaves few places for varyings. The vec3 has three components and the int has one, together
    // four, which is what a single place holds.
    chip.caps.maxVaryingSlot = 1;
    LinkRequest request(
        chip, {vertexText("vec3 out layout(location=0) v; int out flat layout(location=1) n;",
                          "MUL v, place.xyz, 0.5\nCONVERT n, place.x"),
               fragmentText("vec3 in layout(location=0) v; int in flat layout(location=1) n;",
                            "CONVERT color, n.xxxx\nADD color.xyz, color.xyz, v")});
    hepTestCaptureConsole();
    EXPECT_EQ(request.link(), ztSTATUS_OK);
    EXPECT_EQ(hepTestTakeConsole(), "");
    // An empty console could also mean that nothing was made, so the fragment stage is checked to
    // have its code.
    EXPECT_TRUE(tzcIsValidSEP(&request.pep.stages[TZC_PEP_STAGE_FRAGMENT]));
}

// Stages are compiled apart and then joined by tzcProgramHwShaderStages, which sees the finished
// executables and no longer the shaders. Mistakes between stages have to be found from what the
// executables record about their inputs and outputs.
TEST(Misfits, StagesThatTheDriverJoins) {
    // Compiles the texts apart and joins the vertex stage, if there is one, with the stage `from`,
    // put into the place `to`. Normally the two are equal. Giving another `to` is how a stage gets
    // into the wrong place. It returns what the joining printed.
    const auto joinedReport = [](const std::vector<std::string>& texts, uint32_t from, uint32_t to,
                                 ztSTATUS status, const char* chip = "full") {
        LinkRequest apart(useChip(chip), texts);
        apart.param.compileFlags |= TZC_COMPILE_SEPARATE_STAGES;
        EXPECT_EQ(tzcLinkProgram(&apart.param, &apart.pep, nullptr), ztSTATUS_OK);
        TZC_HW_LINK_REQUEST stages = {&apart.context, {&apart.pep.stages[0]}};
        // Texts without a vertex stage leave an executable that is not valid in place 0, and the
        // place has to be null then. This comes before the next line, which may put the stage
        // under test into place 0 itself.
        stages.stages[0] = tzcIsValidSEP(stages.stages[0]) ? stages.stages[0] : nullptr;
        stages.stages[to] = &apart.pep.stages[from];
        // Begins after the stages are compiled, so their own remarks are left out and an empty
        // string means that the joining was silent.
        hepTestCaptureConsole();
        EXPECT_EQ(tzcProgramHwShaderStages(&stages, &apart.states, 0), status);
        return hepTestTakeConsole();
    };
    constexpr uint32_t kFragment = TZC_PEP_STAGE_FRAGMENT;
    const std::string out = "vec2 out layout(location=1) v;";
    EXPECT_EQ(joinedReport(pairWith(out, "vec2 in layout(location=1) v;"), kFragment, kFragment,
                           ztSTATUS_OK),
              "");
    // An output of floats against an input of integers at the same location. Only the vertex half
    // of pairWith is used, so the text for the other half can be empty.
    const auto mixed = [&out](const std::string& client) {
        return std::vector{
            pairWith(out, "", client)[0],
            fragmentText("ivec2 in flat layout(location=1) v;", "CONVERT color, v.xxxx", client)};
    };
    for (const char* client : {"VK", "ES32", "GL"})
        EXPECT_NE(joinedReport(mixed(client), kFragment, kFragment, ztSTATUS_OK)
                      .find("one has integers at location 1 and the other floats"),
                  std::string::npos);
    // Without integers, a stage may have made floats of its own.
    EXPECT_EQ(joinedReport(mixed("ES32"), kFragment, kFragment, ztSTATUS_OK, "full-0-8"), "");

    // A macro or a constant may say whether there is a value.
    EXPECT_EQ(joinedReport({vertexText(out, "JMPC.gt on, 2, 1\nMOV v, place.xy\nLABEL on"),
                            pairWith(out, "vec2 in layout(location=1) v;")[1]},
                           kFragment, kFragment, ztSTATUS_OK),
              "");
    // Only `place` is written, or the other half of the location.
    const std::string read = "vec2 in layout(location=1) v;";
    // The output takes the components 2 and 3 of location 1 and the input wants 0 and 1. The
    // location is written, but not the half that is read, so comparing locations alone would miss
    // it.
    const std::vector<std::string> apart =
        pairWith("vec2 out layout(location=1 component=2) v;", read);
    for (const std::vector<std::string>& texts : {std::vector{vertexText(out), apart[1]}, apart})
        EXPECT_THAT(
            joinedReport(texts, kFragment, kFragment, ztSTATUS_OK),
            testing::HasSubstr("at location 1 that the vertex stage before it never writes"));

    EXPECT_THAT(joinedReport({stageText("VK:vertex", "vec4 out gl_Position;", ""), fragmentText()},
                             kFragment, kFragment, ztSTATUS_OK),
                testing::AllOf(testing::HasSubstr("and never writes gl_Position"),
                               testing::Not(testing::HasSubstr("has an output gl_Position"))));

    // Here the stages are compiled apart and the whole program is linked in one call with that
    // flag still set. This works, and the warning says that the flag keeps the stages from being
    // fitted to each other.
    LinkRequest unjoined(useChip("full"), pairWith(out, "vec2 in layout(location=1) v;"));
    unjoined.param.compileFlags |= TZC_COMPILE_SEPARATE_STAGES;
    hepTestCaptureConsole();
    EXPECT_EQ(unjoined.link(), ztSTATUS_OK);
    EXPECT_THAT(hepTestTakeConsole(), testing::HasSubstr("keep the stages apart"));

    EXPECT_NE(joinedReport(mixed("VK"), kFragment, 1, ztSTATUS_INVALID_ARGUMENT)
                  .find("fragment stage in place 1, and its place is 4"),
              std::string::npos);

    const std::vector<std::string> control = {
        stageText("VK:TC\ninput_vertices 3\noutput_vertices 3", "", "")};
    // A control stage alone, joined without an evaluation stage. It was compiled without trouble,
    // as each stage is on its own then, so the joining is the first to see that half is missing.
    constexpr uint32_t kControl = TZC_PEP_STAGE_TESS_CONTROL;
    EXPECT_NE(joinedReport(control, kControl, kControl, ztSTATUS_INVALID_ARGUMENT)
                  .find("no evaluation stage"),
              std::string::npos);

    // A compute stage stands in place 0 of the request for the hardware, though its index among
    // the stages of a program is TZC_PEP_STAGE_COMPUTE. In the place of the fragment stage it is
    // refused, and the reason names place 0.
    const std::vector<std::string> compute = {stageText("VK:compute\ngroup_size 1 1 1", "", "")};
    EXPECT_EQ(joinedReport(compute, TZC_PEP_STAGE_COMPUTE, 0, ztSTATUS_OK), "");
    EXPECT_NE(
        joinedReport(compute, TZC_PEP_STAGE_COMPUTE, kFragment, ztSTATUS_FAILED).find("place 0"),
        std::string::npos);
}

// An evaluation stage compiled by itself has to take the size of its patches from somewhere: from
// the control stage beside it, from nurShaderSetInputVertexCount, or not at all. What it has taken
// must agree later with the control stage it is joined to.
TEST(Misfits, TessellationThatIsCompiledApart) {
    const std::string control = R"(VK:TC
        input_vertices 3
        output_vertices #
        float[4] patch out gl_TessLevelOuter; float[2] patch out gl_TessLevelInner;
        function @main(void)() {
            MOV gl_TessLevelOuter[0], 1.0
            MOV gl_TessLevelOuter[1], 1.0
            MOV gl_TessLevelOuter[2], 1.0
            MOV gl_TessLevelInner[0], 1.0
        })";
    // Works on a copy of the text and replaces the #, so the control stage comes with 3 or with 4
    // vertices. One character is written over another, so the count can have one digit only.
    const auto withVertices = [&](char count) {
        std::string text = control;
        text[text.find('#')] = count;
        return text;
    };
    const std::string evaluation =
        stageText("VK:TE\ntess triangles", "vec4 out gl_Position;", "MOV gl_Position, 1.0");
    const auto compile = [](LinkRequest& request) {
        request.param.compileFlags |= TZC_COMPILE_SEPARATE_STAGES;
        hepTestCaptureConsole();
        EXPECT_EQ(tzcLinkProgram(&request.param, &request.pep, nullptr), ztSTATUS_OK);
        return hepTestTakeConsole();
    };
    // `threes` and `fours` have a control stage that tells the size, and compile silently. `lone`
    // has nobody to tell it and gets a warning. `told`, below, has the number set through the
    // interface and is silent again.
    LinkRequest threes(useChip("full"), {withVertices('3'), evaluation}),
        fours(useChip("full"), {withVertices('4'), evaluation}),
        lone(useChip("full"), {evaluation});
    EXPECT_EQ(compile(threes), "");
    EXPECT_EQ(compile(fours), "");
    EXPECT_THAT(compile(lone), testing::HasSubstr("how many vertices a patch has"));
    LinkRequest told(useChip("full"), {evaluation});
    nurShaderSetInputVertexCount(told.param.shaders[TZC_PEP_STAGE_TESS_EVALUATION], 4);
    EXPECT_EQ(compile(told), "");
    // Up to a level, it may still meet its control stage.
    LinkRequest met(useChip("full"), {vertexText(), withVertices('3'), evaluation, fragmentText()});
    hepTestCaptureConsole();
    compileFirst(met, TZC_COMPILE_TO_MACHINE, TZC_PEP_STAGE_TESS_EVALUATION);
    EXPECT_EQ(met.link(), ztSTATUS_OK);
    EXPECT_EQ(hepTestTakeConsole(), "");
    // The control stage of `threes` is joined in turn with each evaluation stage. Its own fits.
    // Those of `fours` and `told` were compiled for patches of 4 and are refused. `lone` knows no
    // size, so there is nothing to contradict the 3 and it passes.
    for (LinkRequest* other : {&threes, &fours, &lone, &told}) {
        const bool isForFours = other == &fours || other == &told;
        const ztSTATUS status = isForFours ? ztSTATUS_INVALID_ARGUMENT : ztSTATUS_OK;
        // Place 0 is null, as none of the requests has a vertex stage, followed by the control and
        // the evaluation stage. The executables still belong to their requests, which therefore
        // have to outlive the joining.
        TZC_HW_LINK_REQUEST stages = {&threes.context,
                                      {nullptr, &threes.pep.stages[TZC_PEP_STAGE_TESS_CONTROL],
                                       &other->pep.stages[TZC_PEP_STAGE_TESS_EVALUATION]}};
        // New states for each round, initialized before and finalized after the call whether or
        // not it succeeds, so that no round sees anything of the one before.
        TZC_HW_PIPELINE_SHADERS_STATES states;
        (void)tzcInitializeHwPipelineShadersStates(&threes.context, &states);
        hepTestCaptureConsole();
        EXPECT_EQ(tzcProgramHwShaderStages(&stages, &states, 0), status);
        EXPECT_EQ(hepTestTakeConsole().find("patches of 3 vertices") != std::string::npos,
                  status != ztSTATUS_OK);
        (void)tzcFinalizeHwPipelineShadersStates(&threes.context, &states);
    }
}

// What the driver changes between a compile up to a level and the next.
TEST(Misfits, ChangesThatComeAfterTheFirstCompileAreNoticed) {
    constexpr uint32_t kControl = TZC_PEP_STAGE_TESS_CONTROL,
                       kEvaluation = TZC_PEP_STAGE_TESS_EVALUATION,
                       kCompute = TZC_PEP_STAGE_COMPUTE;
    // Shared by both tessellation stages, which turn the number of vertices into a float. Reading
    // it is what makes a later change matter.
    const std::string count = "int in gl_PatchVerticesIn; float global n;";
    const std::string control = stageText(
        "VK:TC\ninput_vertices 3\noutput_vertices 3",
        "float[4] patch out gl_TessLevelOuter; float[2] patch out gl_TessLevelInner;" + count,
        "CONVERT n, gl_PatchVerticesIn\nMOV gl_TessLevelInner[0], n\n" +
            numbered(3, "MOV gl_TessLevelOuter[#], 1.0"));
    const std::string evaluation =
        stageText("VK:TE\ntess triangles", "vec4 out gl_Position;" + count,
                  "CONVERT gl_Position, gl_PatchVerticesIn.xxxx");
    const std::vector<std::string> patches = {vertexText(), control, evaluation, fragmentText()};
    // A compute stage that stores one number, taken from the input that the row names. `declared`
    // has the same input as `sized` but stores 0, and so a change of the group is none of its
    // business.
    const auto groups = [](const std::string& input, const std::string& code) {
        return std::vector{
            stageText("VK:compute\ngroup_size 8 8 1",
                      "struct Data { uint a; } struct Data buffer data; uint global n;" + input,
                      code + "\nSTORE n, data, 0u, n")};
    };
    const auto sized = groups("uvec3 in gl_WorkGroupSize;", "MOV n, gl_WorkGroupSize.x"),
               indexed =
                   groups("uint in gl_LocalInvocationIndex;", "MOV n, gl_LocalInvocationIndex"),
               placed = groups("uvec3 in gl_LocalInvocationID;", "MOV n, gl_LocalInvocationID.x"),
               declared = groups("uvec3 in gl_WorkGroupSize;", "MOV n, 0u");
    const auto nothing = [](LinkRequest&) {};
    // Returns a function for the table. It captures by value, as `stage` and `vertices` are gone
    // by the time the loop calls it. groupsOf below does the same.
    const auto patchesOf = [](uint32_t stage, uint32_t vertices) {
        return
            [=](LinkRequest& r) { nurShaderSetInputVertexCount(r.param.shaders[stage], vertices); };
    };
    const auto groupsOf = [](uint32_t x, uint32_t y) {
        return
            [=](LinkRequest& r) { nurShaderSetWorkGroupSize(r.param.shaders[kCompute], x, y, 1); };
    };
    const auto otherChip = [](LinkRequest& r) { ++r.chip.caps.chipRevision; };
    // How far the level counts: the size of a patch may still change after TZC_COMPILE_TO_HIGH or
    // TZC_COMPILE_TO_MIDDLE and not after TZC_COMPILE_TO_LOW. Groups are fixed at
    // TZC_COMPILE_TO_HIGH already. In a group of 8 x 8 the index is x + 8 * y, and with 4 x 4 it
    // is x + 4 * y, so that change is reported. From 64 x 1 to 32 x 1 it is x both times, and the
    // row is silent.
    const struct {
        std::vector<std::string> texts;
        uint32_t stage, level;
        std::function<void(LinkRequest&)> before, after;
        const char* warning;
    } rows[] = {
        {patches, kEvaluation, TZC_COMPILE_TO_HIGH, patchesOf(kEvaluation, 4), nothing, ""},
        {patches, kEvaluation, TZC_COMPILE_TO_LOW, patchesOf(kEvaluation, 3), nothing, ""},
        {patches, kEvaluation, TZC_COMPILE_TO_LOW, patchesOf(kEvaluation, 4), nothing,
         "evaluation stage .* with 4 for gl_PatchVerticesIn, and gets patches of 3"},
        {patches, kControl, TZC_COMPILE_TO_MIDDLE, nothing, patchesOf(kControl, 16), ""},
        {patches, kControl, TZC_COMPILE_TO_LOW, nothing, patchesOf(kControl, 16),
         "control stage .* with 3 for gl_PatchVerticesIn, and gets patches of 16"},
        {sized, kCompute, TZC_COMPILE_TO_HIGH, nothing, nothing, ""},
        {sized, kCompute, TZC_COMPILE_TO_HIGH, nothing, groupsOf(64, 1),
         "groups of 8 x 8 x 1, and .* made them 64 x 1 x 1"},
        {indexed, kCompute, TZC_COMPILE_TO_HIGH, nothing, groupsOf(4, 4), "made them 4 x 4 x 1"},
        {indexed, kCompute, TZC_COMPILE_TO_HIGH, groupsOf(64, 1), groupsOf(32, 1), ""},
        {placed, kCompute, TZC_COMPILE_TO_HIGH, nothing, groupsOf(4, 4), ""},
        {declared, kCompute, TZC_COMPILE_TO_HIGH, nothing, groupsOf(4, 4), ""},
        {{vertexText(), fragmentText()},
         TZC_PEP_STAGE_FRAGMENT,
         TZC_COMPILE_TO_HIGH,
         nothing,
         otherChip,
         "fragment stage was compiled up to a level for revision"},
    };
    for (const auto& [texts, stage, level, before, after, warning] : rows) {
        LinkRequest request(useChip("full"), texts);
        // `before` is applied ahead of the first compile, and `after` between that compile and the
        // link. A row that wants a mismatch sets one of them, or has a control stage with another
        // number than its evaluation stage was told.
        before(request);
        hepTestCaptureConsole();
        compileFirst(request, level, stage);
        // A pipeline cache keeps the first.
        NUR_Shader *const first = request.param.shaders[stage], *copy = nullptr;
        EXPECT_EQ(tzcCopyShader(&copy, first), ztSTATUS_OK);
        // The copy has to be in its place before `after` runs, because that function changes
        // whatever shader the request holds. The original stays as the first compile left it.
        request.param.shaders[stage] = copy;
        after(request);
        EXPECT_EQ(request.link(), ztSTATUS_OK);
        const std::string report = hepTestTakeConsole();
        if (*warning)
            EXPECT_THAT(report, testing::ContainsRegex(warning));
        else
            EXPECT_EQ(report, "") << stage << " " << level;
        // The original goes back first and the copy is destroyed then, so the request never holds
        // a pointer to a destroyed shader.
        request.param.shaders[stage] = first;
        EXPECT_EQ(tzcDestroyShader(copy), ztSTATUS_OK);
    }
}

// A uniform gets its constant after the stage has been compiled up to a level. The type and the
// presence of the constant are checked again at the link, since they could not be checked when the
// stage was first read.
TEST(Misfits, SpecialisationConstantsThatComeLateAreChecked) {
    // 32 words, of which the first is 2 and the others are 0. The same bits are given for the
    // float and for the int, as what the rows compare is the type and not the value.
    const uint32_t value[32] = {2};
    const struct {
        uint32_t typeId;
        const char* reason;
    } rows[] = {{NUR_TYPE_FLOAT, ""},
                {NUR_TYPE_INT, "'scale' .* has the type float, .* constant of the type int"},
                {NUR_NONE, "'scale' .* names no constant"}};
    for (const uint32_t level : {TZC_COMPILE_TO_HIGH, TZC_COMPILE_TO_MACHINE})
        for (const auto& [typeId, reason] : rows) {
            LinkRequest request(
                useChip("full"),
                {vertexText(), fragmentText("float uniform scale;", "MOV color, scale.xxxx")});
            compileFirst(request, level);
            NUR_Shader* fragment = request.param.shaders[TZC_PEP_STAGE_FRAGMENT];
            NUR_Symbol* scale = findSymbol(fragment, "scale");
            // For NUR_NONE no constant is added, but the flag below is set all the same. The
            // uniform then claims a value and names none, which is the third mistake.
            if (typeId != NUR_NONE) {
                EXPECT_EQ(NUR_Shader_AddConstant(fragment, typeId, value, &scale->uniform->constId),
                          TZC_OK);
            }
            NUR_Symbol_SetFlag(scale, NUR_UNIFLAG_INITIALIZED);
            const ztSTATUS status = *reason ? ztSTATUS_INVALID_DATA : ztSTATUS_OK;
            hepTestCaptureConsole();
            EXPECT_EQ(request.link(), status);
            EXPECT_EQ(faultOfReport(hepTestTakeConsole(), status, reason), "") << level;
        }
}

// Both were compiled up to a level, and only one of them apart.
TEST(Misfits, DistancesOfWhichOneSideWasCompiledApart) {
    for (const bool isFragment : {false, true}) {
        LinkRequest request(
            useChip("full"),
            {vertexText("float[1] out gl_ClipDistance;", "MOV gl_ClipDistance[0], place.x"),
             fragmentText("float[1] in gl_ClipDistance;", "MOV color, gl_ClipDistance[0].xxxx")});
        constexpr uint32_t kTogether = TZC_COMPILE_TO_HIGH,
                           kApart = kTogether | TZC_COMPILE_SEPARATE_STAGES;
        compileFirst(request, isFragment ? kTogether : kApart, TZC_PEP_STAGE_VERTEX);
        compileFirst(request, isFragment ? kApart : kTogether);
        hepTestCaptureConsole();
        const ztSTATUS status = request.link();
        // Which error it is stays open. The words are checked instead, and they have to name the
        // side that was compiled the other way.
        EXPECT_NE(status, ztSTATUS_OK);
        EXPECT_EQ(faultOfReport(hepTestTakeConsole(), status,
                                isFragment ? "level with TZC_.*, the vertex stage without it"
                                           : "level without TZC_.*, the vertex stage with it"),
                  "");
    }
}

// Without a neighbour, the stage has a fixed place for each.
TEST(Misfits, MoreDistancesThanStagesCompiledApartHaveRoomFor) {
    for (const char* clipped : {"4", "5"}) {
        const ztSTATUS status = *clipped == '4' ? ztSTATUS_OK : ztSTATUS_LIMIT_EXCEEDED;
        LinkRequest request(
            useChip("full"),
            {vertexText("float[4] out gl_CullDistance; float[" + std::string(clipped) +
                            "] out gl_ClipDistance;",
                        "MOV gl_ClipDistance[0], 1.0\nMOV gl_CullDistance[0], 1.0")});
        request.param.compileFlags |= TZC_COMPILE_SEPARATE_STAGES;
        hepTestCaptureConsole();
        EXPECT_EQ(request.link(), status);
        EXPECT_EQ(faultOfReport(hepTestTakeConsole(), status,
                                "9 clip and cull distances together, and may have 8"),
                  "");
    }
    for (const char* count : {"8", "9"}) {
        // Derived from the first character of the text that also goes into the declaration, so the
        // length is written once and the two cannot drift apart.
        const ztSTATUS status = *count == '8' ? ztSTATUS_OK : ztSTATUS_LIMIT_EXCEEDED;
        LinkRequest request(useChip("full"),
                            {vertexText("float[" + std::string(count) + "] out gl_ClipDistance;",
                                        "MOV gl_ClipDistance[0], 1.0")});
        request.param.compileFlags |= TZC_COMPILE_SEPARATE_STAGES;
        hepTestCaptureConsole();
        EXPECT_EQ(request.link(), status);
        const std::string console = hepTestTakeConsole();
        EXPECT_EQ(console.find("has 9 elements, and may have 8") != std::string::npos,
                  status != ztSTATUS_OK)
            << console;
    }
}

// The application binds only one of them.
TEST(Misfits, AttributesOfTheOldestLanguageMayShareALocation) {
    LinkRequest request(useChip("full"));
    for (const std::string& text :
         {vertexText("vec4 in layout(location=0) other;", "ADD gl_Position, place, other", "ES20"),
          fragmentText("", "MOV color, vec4(1.0, 2.0, 3.0, 4.0)", "ES20")}) {
        // The texts are read by hand, because the version has to be changed in each shader before
        // the request takes it over.
        ShaderPtr shader = readShader(text);
        shader->apiVersion = 0x01010000;
        request.add(std::move(shader));
    }
    ASSERT_EQ(request.link(), ztSTATUS_OK);
    // Bit 0 and no other: both attributes are read through the one input of location 0, and none
    // was moved to a place of its own.
    EXPECT_EQ(request.pep.stages[TZC_PEP_STAGE_VERTEX].inputMapping.perVertex.ioIndexMask, 1u);
}

// What a block of inputs or outputs is declared with, beside its name.
struct Block {
    const char* name = "Data";
    const char* member = "vec4 a;";
    // -1 means that there is no location. addBlock then leaves out the layout flag as well, since
    // 0 is a location like any other.
    int32_t location = -1;
    uint32_t flags = 0;
    // 0 stands for the direction that suits the stage. A row sets it to turn a block round, for
    // instance into an input of the vertex stage, and by this takes the output away without
    // removing the block.
    uint32_t direction = 0;  // that of its stage
};

// The text has no such blocks: the type of a global variable becomes that of one.
void addBlock(LinkRequest& request, const std::string& stage, const Block& block,
              uint32_t direction) {
    ShaderPtr shader = readShader(stageText(
        "ES32:" + stage,
        "struct Type { " + std::string(block.member) + " }\n" + "struct Type global model;", ""));
    uint32_t id;
    ASSERT_EQ(NUR_Shader_AddSymbolWithName(
                  shader.get(), NUR_SYM_IOBLOCK, block.name,
                  tzc::typeAt(shader.get(), findSymbol(shader.get(), "model")->typeId), 0, &id),
              TZC_OK);
    NUR_Symbol* symbol = tzc::symbolAt(shader.get(), id);
    symbol->location = block.location;
    // The number and the flag have to agree. A location without NUR_LAYOUT_HAS_LOCATION, or the
    // flag with -1, would be a third case that no row means.
    symbol->layoutFlags = block.location == -1 ? 0 : NUR_LAYOUT_HAS_LOCATION;
    symbol->flags |= block.flags;
    symbol->ioBlock->direction = block.direction ? block.direction : direction;
    request.add(std::move(shader));
}

// Blocks meet by their name, and then type, names of the members, qualifiers and location have to
// agree. If both sides have a location, this decides, and the names may differ. With
// NUR_SYMFLAG_MATCH_BY_LOCATION on the input the location alone counts, and a block that has none
// finds no partner.
TEST(Misfits, Blocks) {
    struct Case {
        const char* what;
        Block output, input;
        ztSTATUS status;
        const char* reason = "";
    };
    constexpr uint32_t kByLocation = NUR_SYMFLAG_MATCH_BY_LOCATION;
    for (const Case& c : {
             Case{"fits", {}, {}, ztSTATUS_OK},
             {"other name", {}, {.name = "Date"}, ztSTATUS_NO_MATCHING_OUTPUT, "reads 'Date'"},
             {"no output",
              {.direction = NUR_STORAGE_IN},
              {},
              ztSTATUS_NO_MATCHING_OUTPUT,
              "'Data'"},
             {"no input", {}, {.name = "Date", .direction = NUR_STORAGE_OUT}, ztSTATUS_OK},
             {"type", {}, {.member = "vec3 a;"}, ztSTATUS_INTERFACE_MISMATCH, "type"},
             {"member's name",
              {},
              {.member = "vec4 b;"},
              ztSTATUS_INTERFACE_MISMATCH,
              "has the member 'a' where .* has 'b'"},
             {"flat on one side",
              {.flags = NUR_SYMFLAG_FLAT},
              {},
              ztSTATUS_INTERFACE_MISMATCH,
              "qualifiers"},
             {"location",
              {.location = 1},
              {.location = 2},
              ztSTATUS_INTERFACE_MISMATCH,
              "location"},
             {"one location, other names",
              {.location = 1},
              {.name = "Date", .location = 1},
              ztSTATUS_OK},
             {"by location",
              {.location = 1},
              {.location = 2, .flags = kByLocation},
              ztSTATUS_NO_MATCHING_OUTPUT,
              "'Data'"},
             {"by a location that it lacks",
              {},
              {.name = "Date", .flags = kByLocation},
              ztSTATUS_NO_MATCHING_OUTPUT,
              "'Date'"},
             {"a built-in block", {}, {.name = "Date", .member = "vec4 gl_Position;"}, ztSTATUS_OK},
         }) {
        SCOPED_TRACE(c.what);
        LinkRequest request(useChip("full"));
        // The direction given here is the usual one for the stage. It holds unless the row has set
        // its own.
        addBlock(request, "vertex", c.output, NUR_STORAGE_OUT);
        addBlock(request, "fragment", c.input, NUR_STORAGE_IN);
        hepTestCaptureConsole();
        EXPECT_EQ(request.link(), c.status);
        EXPECT_EQ(faultOfReport(hepTestTakeConsole(), c.status, c.reason), "");
    }
}

// Uniforms that two stages declare under one name or at one binding. Their types must agree, and
// their precisions too unless TZC_COMPILE_ANY_UNIFORM_PRECISION is set. The same pair of
// precisions is linked with and without that flag.
TEST(Misfits, Uniforms) {
    const auto sharing = [](const std::string& first, const std::string& second) {
        return std::vector{vertexText(first, "MOV gl_Position.x, u.x", "ES32"),
                           fragmentText(second, "MOV color, u.xxxx", "ES32")};
    };
    // The same block for both stages with the members left open. With vec4[9000] each element
    // takes 16 bytes, which makes 9000 * 16 = 144000, above the 65536 that the chip allows. Both
    // sides are equal there, so the size is the one thing wrong.
    const auto blocks = [](const std::string& first, const std::string& second) {
        const std::string block = " }\nstruct B uniform layout(std140 set=0 binding=0) b;";
        return std::vector{vertexText("struct B { " + first + block),
                           fragmentText("struct B { " + second + block)};
    };
    expectStatuses({
        {"types", sharing("vec2 uniform u;", "vec3 uniform mp u;"), ztSTATUS_DECLARATION_MISMATCH,
         "'u' .* differently\n"},
        {"precisions", sharing("vec2 uniform hp u;", "vec2 uniform mp u;"),
         ztSTATUS_DECLARATION_MISMATCH, "'u' .* they have two precisions"},
        {"precisions, when allowed", sharing("vec2 uniform hp u;", "vec2 uniform mp u;"),
         ztSTATUS_OK, "", TZC_COMPILE_ANY_UNIFORM_PRECISION},
        {"equal blocks", blocks("vec4 a;", "vec4 a;"), ztSTATUS_OK},
        {"a texture for memory",
         {vertexText(),
          fragmentText("sampler2D uniform layout(set=0 binding=0) map;", "LOAD color, map, 0u")},
         ztSTATUS_INVALID_DATA,
         "LOAD .* memory the texture 'map'"},
        {"a huge block", blocks("vec4[9000] a;", "vec4[9000] a;"), ztSTATUS_LIMIT_EXCEEDED,
         "'b' has 144000 bytes, of at most 65536"},
    });
}

// Each field of a structure has a location.
TEST(Misfits, LocationsOfStructures) {
    ztGLSL_CAPS limits = *ztGetGLSLCaps();
    // Makes 9 the last location. `b` at 8 takes 8 and 9 and just fits, and at 9 it would need 10
    // as well. That is refused with the same status as a collision. The limits are a copy, so
    // other tests keep theirs.
    limits.words[ztGLSL_UNIFORM_LOCATIONS] = 10;
    for (const auto& [location, status] : {std::pair{0, ztSTATUS_OK},
                                           {1, ztSTATUS_LOCATION_USED_TWICE},
                                           {4, ztSTATUS_LOCATION_USED_TWICE},
                                           {5, ztSTATUS_OK},
                                           {8, ztSTATUS_OK},
                                           {9, ztSTATUS_LOCATION_USED_TWICE}}) {
        ShaderPtr vertex = readShader(
            vertexText("vec4[3] uniform layout(location=2) a; vec4[2] uniform b;", "", "ES32"));
        for (const char* name : {"a", "b"})
            findSymbol(vertex.get(), name)->storageClass = NUR_UNIFORM_UNIFORM_STRUCT;
        nurSymbolSetLocation(findSymbol(vertex.get(), "b"), location);
        LinkRequest request(useChip("full"),
                            {fragmentText("", "MOV color, vec4(1.0, 2.0, 3.0, 4.0)", "ES32")});
        request.add(std::move(vertex));
        request.param.glslCaps = &limits;
        hepTestCaptureConsole();
        EXPECT_EQ(request.link(), status) << location;
        EXPECT_EQ(faultOfReport(hepTestTakeConsole(), status, "'b' needs the locations"), "")
            << location;
    }
}

// Goes to the limits of a chip one by one, mostly with a row that just fits and one that is over
// by one. When a limit moves, both rows have to move with it, or the pair no longer marks the
// border.
TEST(Misfits, MoreThanTheChipHas) {
    // Makes `count` varyings of the given width, each read in full. The reports count one more
    // than is asked for here: 18 varyings are reported as 19. Two of width 2 share a place, so 32
    // halves take 16 and fit with the one more, and 33 take 17 and are reported as 18, of at most
    // 17.
    const auto varyings = [](uint32_t count, const std::string& width = "4") {
        // Takes as many letters from "xyzw" as the width says, so "2" gives ".xy". The width is a
        // text of one digit because it also goes into the name of the type.
        const std::string part = "." + std::string("xyzw", width[0] - '0');
        return std::vector{
            vertexText(numbered(count, "vec" + width + " out v#;"),
                       numbered(count, "ADD v#, place" + part + ", #.5"), "ES32"),
            fragmentText(
                numbered(count, "vec" + width + " in v#;") + "vec4 global t;",
                "MOV t, 1.0\n" + numbered(count, "MAD t" + part + ", t, v#, v#") + "MOV color, t",
                "ES32")};
    };
    // Declares the array in both stages and chooses the element by a uniform, so no element can be
    // left out as unread. Each stage counts for itself: twice 10 are the 20 that the chip has
    // below, and twice 11 are 22. With 17 one stage alone is above its limit of 16, and this is
    // what gets reported.
    const auto sampling = [](const std::string& count) {
        const std::string textures =
            "sampler2D[" + count + "] uniform layout(set=0 binding=0) maps; int uniform i;";
        return std::vector{
            vertexText(textures, "TEXLD gl_Position, maps[i.x], place.xy, [lod, 0.0]"),
            fragmentText(textures, "TEXLD color, maps[i.x], vec2(0.5, 0.5)")};
    };
    // The geometry stage takes lines, which have the vertices 0 and 1. Vertex 1 is the last that
    // can be read, and 2 is refused.
    const auto readingVertex = [](const std::string& vertex) {
        return std::vector{
            vertexText("vec4 out layout(location=0) v;", "MOV v, place"),
            stageText("VK:geometry\ngeometry invocations 1 max_vertices 1 in 1 out 0",
                      "vec4 in per_vertex layout(location=0) v; vec4 out gl_Position;",
                      "ATTR_LD gl_Position, v, " + vertex + ", 0\nEMIT0"),
            fragmentText()};
    };
    TZC_HW_CONFIG chip = useChip("full");
    // A change to this test's copy of the chip, so that two stages with 10 samplers each come out
    // exactly at the limit.
    chip.caps.samplerCount = 20;
    expectStatuses(
        {
            {"attributes",
             {vertexText("mat2 in layout(location=15) m;", "MOV gl_Position.xy, vec2 m[1]"),
              fragmentText()},
             ztSTATUS_TOO_MANY_INPUTS,
             "location 16 or above"},
            {"colours",
             {vertexText(), fragmentText("vec4 out layout(location=8) more;",
                                         "MOV more, vec4(0.0, 0.0, 0.0, 1.0)")},
             ztSTATUS_TOO_MANY_OUTPUTS,
             "location 8 or above, .*: 'more' takes 1 from 8 on"},
            {"just enough varyings", varyings(15), ztSTATUS_OK},
            {"varyings for the chip", varyings(18), ztSTATUS_VERTEX_BUFFER_FULL,
             "19 varyings .* at most 17"},
            {"just enough halves", varyings(32, "2"), ztSTATUS_OK},
            {"halves", varyings(33, "2"), ztSTATUS_VERTEX_BUFFER_FULL, "18 varyings"},
            {"varyings for any chip", varyings(37), ztSTATUS_VERTEX_BUFFER_FULL,
             "38 .* at most 36"},
            {"just enough samplers", sampling("10"), ztSTATUS_OK, "", TZC_COMPILE_SAMPLER_BUDGET},
            {"samplers", sampling("11"), ztSTATUS_NOT_FOUND, "22 textures, of at most 20",
             TZC_COMPILE_SAMPLER_BUDGET},
            {"samplers of a stage", sampling("17"), ztSTATUS_NOT_FOUND,
             "vertex stage has 17 textures, of at most 16", TZC_COMPILE_SAMPLER_BUDGET},
            {"the end of a line", readingVertex("1"), ztSTATUS_OK},
            {"behind the end of a line", readingVertex("2"), ztSTATUS_INVALID_INDEX, "vertex 2"},
        },
        chip);

    // Hands `count` values through to a geometry stage that adds them all up, so none can be
    // dropped. Each is multiplied by another factor before, which keeps them from being taken for
    // one value.
    const auto throughGeometry = [](uint32_t count) {
        return std::vector{
            vertexText(numbered(count, "vec4 out layout(location=#) v#;"),
                       numbered(count, "MUL v#, place, #.5")),
            stageText("VK:geometry\ngeometry invocations 1 max_vertices 1 in 1 out 0",
                      numbered(count, "vec4 in per_vertex layout(location=#) v#;") +
                          "vec4 out gl_Position; vec4 global t;",
                      "MOV t, 0.0\n" +
                          numbered(count, "ATTR_LD gl_Position, v#, 0, 0\nADD t, t, gl_Position") +
                          "MOV gl_Position, t\nEMIT0"),
            fragmentText()};
    };
    // Set after the first table has run, since the limit is meant for the programs with a geometry
    // stage. The rows use 4 inputs and 5.
    chip.caps.maxInputs = 4;
    expectStatuses({{"just enough inputs", throughGeometry(4), ztSTATUS_OK},
                    {"inputs", throughGeometry(5), ztSTATUS_TOO_MANY_INPUTS,
                     "5 inputs of a stage behind the vertex stage, of at most 4"}},
                   chip);

    // The text has no #, so `numbered` just repeats it. Each step needs the result of the one
    // before with its components turned round, so none of the 300 can be left out or joined with
    // another, and the 256 instructions of the small chip are not enough.
    const std::string manySteps = numbered(300, "MAD t, t, t.yzwx, place");
    expectStatuses(
        {{"instructions",
          {vertexText("vec4 global t;", "MOV t, place\n" + manySteps + "MOV gl_Position, t"),
           fragmentText()},
          ztSTATUS_NOT_FOUND,
          "the vertex stage has 30. instructions, of at most 256"}},
        useChip("small"));
}

// Code that has no place for sure is refused before it gets its registers.
TEST(Misfits, CodeAsLongAsTheChipHolds) {
    // Is told of each pass before it runs and remembers whether "TZC_RA" was among them. The
    // result is kept with |= because many passes come by, and those after it must not clear the
    // mark.
    struct Watcher : tzc::PassWatcher {
        void before(const tzc::Pass& pass, TZC_SHADER_PASS_MANAGER*) override {
            hasRegisters |= std::string_view(pass.name) == "TZC_RA";
        }
        bool hasRegisters = false;
    };
    const TZC_HW_CONFIG chip = useChip("small");
    // 256 steps fit exactly, so the two MOVs around them do not count in the end. One RCP more is
    // too much, but this shows only after registers are given out. With 257 steps it is certain
    // beforehand, and that pass must not run.
    const struct {
        uint32_t steps;
        const char* last;
        ztSTATUS status;
        bool getsRegisters;
    } cases[] = {{256, "", ztSTATUS_OK, true},
                 {256, "RCP t.x, t.y\n", ztSTATUS_NOT_FOUND, true},
                 {257, "", ztSTATUS_NOT_FOUND, false}};
    for (const auto& [steps, last, status, getsRegisters] : cases) {
        SCOPED_TRACE(std::to_string(steps) + " " + last);
        const std::string code = numbered(steps, "MAD t, t, t.yzwx, place") + last;
        LinkRequest request(
            chip, {vertexText("vec4 global t;", "MOV t, place\n" + code + "MOV gl_Position, t"),
                   fragmentText()});
        Watcher watcher;
        // The watcher is a global pointer, and the one that was set before is kept. From here to
        // the line that puts it back there are no ASSERT macros, because one that failed would
        // return at once and leave the pointer aimed at a local variable that is gone.
        tzc::PassWatcher* outer = std::exchange(tzc::passWatcher, &watcher);
        hepTestCaptureConsole();
        EXPECT_EQ(request.link(), status);
        EXPECT_EQ(faultOfReport(hepTestTakeConsole(), status,
                                "the vertex stage has 25. instructions, of at most 256"),
                  "");
        tzc::passWatcher = outer;
        EXPECT_EQ(watcher.hasRegisters, getsRegisters);
    }
}

// Code and spilled registers take video memory.
TEST(Misfits, EveryAllocationMayFail) {
    const TZC_HW_CONFIG chip = useChip("full");
    // Two programs that ask for memory in different ways: one that has to spill registers, since
    // its options leave it few, and one with many kinds of inputs and outputs. The options must
    // stay in force for all attempts, so they are held by a variable of the loop.
    for (const auto& [texts, optionText] :
         {std::pair{crowdedPair(), kFewRegisters}, {RandomInterfaces(1, true, true).texts, ""}}) {
        const PassOptionText options(optionText);
        // Not a result yet, just a value that lets the loop begin. The loop ends with the first
        // ztSTATUS_OK, when the number of allocations granted is as large as the link needs.
        ztSTATUS status = ztSTATUS_OUT_OF_MEMORY;
        for (uint64_t successes = 0; status != ztSTATUS_OK; ++successes) {
            {
                // Built before the failures are switched on, so the allocations counted are those
                // of the link and not those of reading the texts. Its own block ends its life
                // before the video memory is counted.
                LinkRequest request(chip, texts);
                hepTestCaptureConsole();
                hepTestFailAllocationsAfter(successes);
                status = request.link();
                // Switched off directly after the link. Taking the console and the checks need
                // memory themselves and would fail along with it.
                hepTestFailAllocationsAfter(kHepNeverFail);
                hepTestTakeConsole();
                // Nor is a part of a program left for somebody to store.
                ASSERT_EQ(tzcIsValidSEP(&request.pep.stages[TZC_PEP_STAGE_VERTEX]) != 0,
                          status == ztSTATUS_OK)
                    << successes;
            }
            // Any other status would mean that a failed allocation was taken for some other
            // mistake. As an assertion it also ends the loop, which would otherwise go on without
            // end if the status never became ztSTATUS_OK.
            ASSERT_TRUE(status == ztSTATUS_OK || status == ztSTATUS_OUT_OF_MEMORY)
                << status << " after " << successes;
            // Counted after each attempt and not once at the end, so the message gives the number
            // of allocations after which something was left behind.
            ASSERT_EQ(hepTestVideoMemoryNodeCount(), 0) << successes;
        }
    }
}

}  // namespace
