// Passes and whole compiles in a test, with the checkers after every pass:
//
//     Compiler compiler(shader.get());              // for the reference chip
//     compiler.options.dce[0].opts = 0;
//     EXPECT_EQ(compiler.run(TZC_PASS(TZC_DCE)), "");
//     EXPECT_EQ(compiler.compileTo(6), "");
//
// The text says what is wrong: the pass, its code or the checker's complaints, and the shader.
#pragma once

#include <functional>
#include <string>

#include "bed/chip.h"
#include "driver/pipeline.h"

// While it lives, the shader and the analyses that are kept are checked after each pass that
// anybody runs, also inside tzcCompileShader and the linkers.
class PassChecker final : tzc::PassWatcher {
  public:
    PassChecker();
    ~PassChecker();

    // Of the first pass that went wrong; empty when none has.
    std::string complaint;
    // The last pass that returned a failure.
    std::string failedPass;
    // A further judge, such as the evaluator; it returns its complaint.
    std::function<std::string(NUR_Shader*)> alsoCheck;

  private:
    void before(const tzc::Pass& pass, TZC_SHADER_PASS_MANAGER* pm) override;
    void buildsAnalyses(bool isDone) override;
    void after(const tzc::Pass& pass, TZC_SHADER_PASS_MANAGER* pm, TZC_ERR err) override;

    const TZC_SHADER_PASS_MANAGER* pm_ = nullptr;  // of the pass that runs
    std::string lastPass_;

    tzc::PassWatcher* outer_;
};

// A request and a pass manager around one shader. Analyses live on from one pass to the next.
class Compiler {
  public:
    // `optionText` as in TZC_OPTION.
    explicit Compiler(NUR_Shader* shader, const TZC_HW_CONFIG& chip = useChip(),
                      uint32_t compileFlags = 0, const std::string& optionText = "");
    Compiler(const Compiler&) = delete;
    ~Compiler();

    // Whether or not the options have the pass on.
    std::string run(const tzc::Pass& pass, uint32_t instance = 0, void* passData = nullptr);
    // The pipeline up to level 2, 4, 6 or 8, or on to machine code and, if one is given, a profile.
    std::string compileTo(uint32_t level);
    std::string compileToCode(TZC_SHADER_EXECUTABLE_PROFILE* sep = nullptr);

    TZC_HW_CONFIG chip;
    TZC_SYSTEM_CONTEXT context;
    TZC_COMPILE_PARAM request;
    TZC_OPTIONS options;
    TZC_SHADER_PASS_MANAGER pm;
    TZC_ERR err = TZC_OK;  // of the last run
    // As PassChecker::alsoCheck.
    std::function<std::string(NUR_Shader*)> alsoCheck;

  private:
    std::string checked(const std::function<TZC_ERR()>& step);
    std::string compile(uint32_t flags, TZC_SHADER_EXECUTABLE_PROFILE* sep);

    TZC_PASS_MEMORY memory_;
};

// TZC_OPTION says this for as long as the object lives.
class PassOptionText {
  public:
    explicit PassOptionText(const std::string& text);
    ~PassOptionText();

  private:
    std::string outer_;
};
