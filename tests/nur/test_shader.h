// A shader for one test, and short ways to put things into it.
#pragma once

#include <gmock/gmock.h>

#include <initializer_list>
#include <string>

#include "bed/results.h"
#include "nur/views.h"
#include "tzc/nur/api.h"

namespace tzc::test {

// Owns one NUR_Shader for the length of a test: it is constructed with the object, destroyed with
// it, and passed straight to the library through the conversion operator. The helpers hand out
// ids, and type() looks an id up afresh at each use. They check with EXPECT, since ASSERT needs a
// function that returns void, so after a failed call they go on.
class TestShader {
  public:
    explicit TestShader(uint32_t kind = NUR_SHADER_VERTEX) {
        EXPECT_EQ(NUR_Shader_Construct(nullptr, kind, &shader_), 0u);
    }
    ~TestShader() {
        // Must come before the destroy, while the shader still has its contents.
        noteResult(&shader_);  // with what no test looks at
        (void)NUR_Shader_Destroy(&shader_);
    }
    // A copy would hand the same contents to NUR_Shader_Destroy twice.
    TestShader(const TestShader&) = delete;
    TestShader& operator=(const TestShader&) = delete;

    NUR_Shader* get() { return &shader_; }
    operator NUR_Shader*() { return &shader_; }
    NUR_Shader* operator->() { return &shader_; }

    NUR_Type* type(uint32_t id) { return typeAt(&shader_, id); }

    uint32_t name(const char* text) {
        uint32_t id = NUR_NONE;
        EXPECT_EQ(NUR_Shader_AddString(&shader_, text, &id), 0u);
        return id;
    }

    NUR_Symbol* add(uint32_t kind, const char* symbolName, uint32_t typeId,
                    uint32_t storageClass = 0) {
        uint32_t id = NUR_NONE;
        EXPECT_EQ(NUR_Shader_AddSymbolWithName(&shader_, kind, symbolName, type(typeId),
                                               storageClass, &id),
                  0u);
        return symbolAt(&shader_, id);
    }

    uint32_t arrayOf(uint32_t elementTypeId, uint32_t length, uint32_t stride = 0) {
        uint32_t id = NUR_NONE;
        EXPECT_EQ(NUR_Shader_AddArrayType(&shader_, elementTypeId, length, stride, &id), 0u);
        return id;
    }

    struct Field {
        const char* name;
        uint32_t typeId;
        uint32_t layoutFlags = 0;
    };

    // The registers of the fields follow one another.
    uint32_t structOf(const char* structName, std::initializer_list<Field> fields,
                      bool isUnion = false) {
        uint32_t id = NUR_NONE;
        // A struct is found again by its name, so a second call with the same name adds its fields
        // to the first struct. The type identity tests use this to make a struct that points to
        // itself.
        EXPECT_EQ(NUR_Shader_AddStructType(&shader_, isUnion, name(structName), false, &id), 0u);
        uint32_t reg = 0;
        for (const Field& field : fields) {
            uint32_t fieldId = NUR_NONE;
            EXPECT_EQ(NUR_Shader_AddFieldSymbol(&shader_, name(field.name), type(field.typeId),
                                                type(id), 0, &fieldId),
                      0u);
            EXPECT_EQ(NUR_Type_AddField(&shader_, type(id), fieldId), 0u);
            NUR_Symbol* symbol = symbolAt(&shader_, fieldId);
            symbol->layoutFlags = field.layoutFlags;
            symbol->fieldInfo->regOffset = static_cast<uint16_t>(reg);
            // UINT32_MAX asks for an array's own length. A MAT3 followed by a float gets registers
            // 0 and 3; in a union reg stays 0.
            if (!isUnion) {
                reg += NUR_Type_GetVirRegCount(&shader_, type(field.typeId), UINT32_MAX);
            }
        }
        return id;
    }

    NUR_Function* function(const char* functionName, uint32_t typeId = NUR_TYPE_VOID) {
        NUR_Function* made = nullptr;
        EXPECT_EQ(NUR_Shader_AddFunction(&shader_, 0, functionName, typeId, &made), 0u);
        return made;
    }

    std::string nameOf(const NUR_Symbol* symbol) { return textAt(&shader_, symbol->nameId); }

  private:
    NUR_Shader shader_;
};

}  // namespace tzc::test
