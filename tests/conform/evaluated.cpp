#include "conform/evaluated.h"

#include <algorithm>

#include "conform/door.h"

namespace conform {
EvaluatedCase::EvaluatedCase(const Case& source)
    : program_(frontend::compileGlsl(source.sources), {source.patchVertices}) {
    for (const frontend::Shader& shader : program_.shaders())
        stages_.at(static_cast<size_t>(shader.stage)) = shader.nur.get();
}

Drawn::Fragment EvaluatedCase::drawFragment(const Uniforms& uniforms, uint32_t halfSeed) const {
    EvalInput input;
    input.halfSeed = halfSeed;
    for (const frontend::Shader& shader : program_.shaders())
        for (const frontend::Resource& resource : shader.resources)
            addBlocks(resource, uniforms, input);
    const auto drawWith = [&](uint32_t seed) {
        input.seed = seed;
        const ExpectedDraw drawn = expectedDraw(stages_, input, drawFor(stages_, seed));
        const EvalResult& result = drawn.fragments.at(0);
        if (result.outputs.size() != 1) throw EvalError{"another output than one colour"};
        Drawn::Fragment fragment = {.isKilled = result.isKilled};
        std::ranges::transform(std::span(result.outputs.begin()->second).first(4),
                               fragment.colors[0].begin(), &EvalWord::bits);
        return fragment;
    };
    const Drawn::Fragment fragment = drawWith(0), other = drawWith(1);
    if (fragment.isKilled != other.isKilled || fragment.colors != other.colors)
        throw EvalError{"a colour that depends on what is drawn"};
    return fragment;
}

}  // namespace conform
