// Where the addresses in a shader come from. Each begins in a uniform that the driver fills, or in
// the descriptor of an image, and is followed from there through the arithmetic on it.
#pragma once

#include "analysis/def_use/def_use.h"
#include "support/map.h"

namespace tzc {

// Whether the uniform holds the address of the memory that a work group shares.
bool holdsGroupMemory(const NUR_Symbol* uniform);
// The same for the memory in which each invocation of a kernel has a part.
bool holdsPrivateMemory(const NUR_Symbol* uniform);
// Whether the uniform holds an address, and the driver puts bounds beside it.
bool holdsBounds(const NUR_Symbol* uniform);
bool holdsBoundsOrImage(const NUR_Symbol* uniform);

struct Origin {
    NUR_Symbol* uniform = nullptr;  // null for no address, and for various
    int32_t element = 0;
    bool isVarious = false;  // several, or one that nobody knows

    explicit operator bool() const { return uniform || isVarious; }
    bool operator==(const Origin&) const = default;
    void operator|=(const Origin& other) {
        if (other && *this != other) *this = *this ? Origin{.isVarious = true} : other;
    }
};

// The sources that may hold the address that the result is, or from which it is computed.
std::span<NUR_Operand*> carriersOf(NUR_Inst* inst);

class AddressOrigins {
  public:
    // `du` may be null when all addresses that are used are uniforms with bounds. Only the uniforms
    // of which isOrigin() holds count as origins.
    AddressOrigins(NUR_Shader* shader, TZC_DU_INFO* du, TZC_MM* mm,
                   bool (*isOrigin)(const NUR_Symbol*) = holdsBoundsOrImage)
        : shader_(shader), du_(du), mm_(mm), isOrigin_(isOrigin), origins_(mm), distances_(mm) {}

    TZC_ERR find();
    // Of what the source gives to a channel of the result.
    Origin of(const NUR_Inst* inst, const NUR_Operand* source, uint32_t channel) const;
    // visit(index) for each definition of that.
    template <class Visit>
    void forEachDef(const NUR_Inst* inst, const NUR_Operand* source, uint32_t channel,
                    Visit visit) const {
        for (uint32_t index : defsReaching(du_, inst, source)) {
            if (defAt(du_, index)->channel == channelRead(inst, source, channel)) visit(index);
        }
    }

  private:
    static uint32_t channelRead(const NUR_Inst* inst, const NUR_Operand* source, uint32_t channel);
    TZC_ERR spread();
    bool update(NUR_Inst* inst);
    TZC_ERR findDistances();
    bool isForeign(uint32_t def) const;
    bool maySelectForeign(NUR_Inst* inst, uint32_t channel) const;

    NUR_Shader* shader_;
    TZC_DU_INFO* du_;
    TZC_MM* mm_;
    bool (*isOrigin_)(const NUR_Symbol* uniform);
    Vector<Origin> origins_;    // by definition
    Set<uint32_t> distances_;   // definitions that subtract one address from another
    bool seesForeign_ = false;  // in step 3, and behind it
};

}  // namespace tzc
