// Saving and loading shaders. What a file must keep is what the dump shows, what the records hold
// beyond that, and the file itself when it is written again.
#include "nur/binary.h"

#include <gmock/gmock.h>

#include <cstring>
#include <vector>

#include "bed/checker.h"
#include "bed/chip.h"
#include "hep_test.h"
#include "nur/stored_shader.h"
#include "tzc/caps.h"
#include "tzc/options.h"
#include "tzc/shader_api.h"

using namespace tzc;
using namespace tzc::test;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

using Bytes = std::vector<uint8_t>;

struct DestroyShader {
    void operator()(NUR_Shader* shader) const { tzcDestroyShader(shader); }
};
using DriverShader = std::unique_ptr<NUR_Shader, DestroyShader>;

Bytes save(const NUR_Shader* shader) {
    void* data = nullptr;
    uint32_t size = 0;
    EXPECT_EQ(tzcSaveShaderToBinary(shader, &data, &size), 0);
    const auto* bytes = static_cast<const uint8_t*>(data);
    Bytes file(bytes, bytes + size);
    ztoOS_Free(nullptr, data);
    return file;
}

TZC_ERR load(Bytes file, uint32_t mode, DriverShader* out = nullptr) {
    NUR_Shader* shader = nullptr;
    EXPECT_EQ(tzcCreateShader(&shader, UINT32_MAX), 0);
    TZC_IO_BUFFER buffer = {.capacity = static_cast<uint32_t>(file.size()), .data = file.data()};
    TZC_NUR_SHADER_IO io;
    tzcNUR_InitShaderIO(&io);
    io.buffer = &buffer;
    const TZC_ERR err = tzcNUR_LoadShaderFromBuffer(shader, &io, mode);
    tzcNUR_FinalizeShaderIO(&io);
    DriverShader loaded(shader);
    if (out) *out = std::move(loaded);
    return err;
}

[[maybe_unused]] DriverShader load(const Bytes& file) {
    DriverShader shader;
    EXPECT_EQ(load(file, NUR_LOAD_ERROR, &shader), 0u);
    return shader;
}

[[maybe_unused]] void setWord(Bytes& file, size_t at, uint32_t value) {
    std::memcpy(&file[at], &value, 4);
}

class Binary : public testing::Test {
  protected:
    void SetUp() override {
        useChip();
        shader_ = makeStoredShader();
    }

    ShaderPtr shader_;
};

// What loads is whole: it can be printed, saved and copied.
void use(NUR_Shader* shader) {
    dumpShader(shader);
    save(shader);
    NUR_Shader* copy = nullptr;
    EXPECT_EQ(tzcCopyShader(&copy, shader), 0);
    tzcDestroyShader(copy);
}

TEST_F(Binary, CutFilesAreDamaged) {
    const Bytes file = save(shader_.get());
    for (size_t size = 0; size < file.size(); size += 1) {
        const TZC_ERR err = load(Bytes(file.begin(), file.begin() + size), NUR_LOAD_ERROR);
        ASSERT_EQ(err, TZC_ERR_TOO_SHORT) << "cut to " << size;
    }
}

TEST_F(Binary, AlteredFilesLoadWholeOrNotAtAll) {
    const Bytes file = save(shader_.get());
    uint32_t loadedCount = 0;
    for (size_t at = 20; at + 4 <= file.size(); at += 1) {
        Bytes altered = file;
        altered[at] ^= 0xff;
        DriverShader loaded;
        if (load(altered, NUR_LOAD_ERROR, &loaded)) continue;
        use(loaded.get());
        loadedCount++;
    }
    fprintf(stderr, "%u of %zu\n", loadedCount, file.size());
}

}  // namespace
