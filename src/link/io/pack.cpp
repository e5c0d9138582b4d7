// Fewer and fuller slots between two stages. What one hands to the next is laid out anew, on a grid
// with four columns, and what shares a row becomes one variable, on both sides alike. So vec3 a,
// vec2 b, float c and vec2 d[2], which are placed in the order a, d, b, c, fill three rows:
//
//     a a a c
//     d d b b
//     d d . .
//
// Here a and c become one variable, and so do b and d. The array ties its two rows together.
#include "link/io/grid.h"
#include "link/io/interface.h"
#include "nur/symbol/builtin_names.h"
#include "nur/symbol/reg_symbol.h"
#include "nur/type/table.h"
#include "opt/vectorize/sharing.h"
#include "pass/options.h"
#include "profile/sep/record.h"
#include "tzc/nur/setters.h"
#include "tzc/nur/symbol.h"

using namespace tzc;

namespace {

bool isCaptured(const NUR_Symbol* output) {
    const NUR_Shader* shader = shaderOf(output);
    return std::ranges::any_of(feedbackIdsOf(shader),
                               [&](uint32_t id) { return feedbackVariable(shader, id) == output; });
}

// A built-in would lose its meaning.
bool canMove(const Varying& value) {
    const auto mayShare = [](const NUR_Symbol* io) {
        return !io || (canShareLocation(shaderOf(io), io, io) && !isBuiltIn(io) &&
                       !std::strstr(textAt(shaderOf(io), io->nameId), "gl_in."));
    };
    return value.width < NUR_CHANNEL_COUNT && mayShare(value.output) && mayShare(value.input);
}

// Of the built-ins, those that go to a fragment stage as if they were varyings.
bool takesSlot(const NUR_Symbol* input) {
    return isNamed(input, NUR_NAME_GL_POINT_COORD) || isNamed(input, NUR_NAME_GL_PRIMITIVE_ID);
}

class Packer {
  public:
    Packer(const TZC_LINK_CONTEXT& context, const Interface& interface)
        : io_(interface),
          mm_(context.mm),
          slotCount_(context.hwConfig->caps.maxVaryingSlot),
          values_(mm_),
          outputs_(mm_),
          inputs_(mm_) {}

    TZC_ERR run() {
        TZC_TRY(findValues());
        if (values_.size() < 2 || (isDebugging() && fitsUnpacked())) return TZC_OK;
        TZC_TRY(sortValues());
        Grid grid(Mix::kAlike);
        if (!placeAll(grid)) return TZC_OK;
        for (uint32_t row = 0, end; row < grid.usedRowCount(); row = end) {
            end = grid.endOfTied(row);
            TZC_TRY(joinRows(row, end));
        }
        TZC_TRY(vectorizeIo(io_.consumer, inputs_, mm_));
        return vectorizeIo(io_.producer, outputs_, mm_);
    }

  private:
    TZC_ERR addValue(NUR_Symbol* output, NUR_Symbol* input) {
        const Varying value = {output, input, NUR_Symbol_GetRegComponentCount(output),
                               regCountOf(output)};
        if (canMove(value)) return values_.push(value);
        fixedCount_ += value.height;
        return TZC_OK;
    }

    TZC_ERR findValues() {
        OutputSearch search(io_, mm_);
        TZC_TRY(search.begin());
        fixedCount_ = handsOnLayer(io_.producer, io_.consumer);
        for (NUR_Symbol* input : io_.inputs) {
            if (!isLive(input)) continue;
            if (isBuiltIn(input)) {
                fixedCount_ += takesSlot(input);
                continue;
            }
            if (NUR_Symbol* output = search.match(input)) TZC_TRY(addValue(output, input));
        }
        const bool isReadBack = io_.producer->kind == NUR_SHADER_TC;
        for (NUR_Symbol* output : io_.outputs) {
            if (isLive(output) && !isBuiltIn(output) && !search.isMatched(output) &&
                (isReadBack || isCaptured(output)))
                TZC_TRY(addValue(output, /*input=*/nullptr));
        }
        return TZC_OK;
    }

    // A debugger finds each value in a register of its own. Those that share a location have none.
    bool fitsUnpacked() const {
        uint32_t count = fixedCount_;
        for (const Varying& value : values_) {
            if (value.output->layoutFlags & NUR_LAYOUT_HAS_COMPONENT) return false;
            count += value.height;
        }
        return count < slotCount_;  // the position may take one, too
    }

    // The widest first, and of these the highest.
    TZC_ERR sortValues() {
        Vector<Varying> sorted(mm_);
        for (const Varying& value : values_) {
            const auto order = [](const Varying& a) { return std::pair(a.width, a.height); };
            const auto place =
                std::ranges::upper_bound(sorted, order(value), std::ranges::greater(), order);
            TZC_TRY(sorted.insert(static_cast<uint32_t>(place - sorted.begin()), value));
        }
        values_.swap(sorted);
        return TZC_OK;
    }

    // What differs is mixed only where the slots are too few otherwise: first values of several
    // precisions, then also those of several kinds. Each time the plain way is tried first, and
    // then that of the book, which may fit where the plain one does not.
    bool placeAll(Grid& grid) {
        const uint32_t room =
            std::min(slotCount_ - std::min(fixedCount_, slotCount_), Grid::kRowCount);
        const auto place = [&](Varying& value) { return grid.place(value); };
        const auto placeByTheBook = [&](Varying& value) {
            return grid.placeByTheBook(value, room);
        };
        for (const Mix mix : {Mix::kAlike, Mix::kPrecisions, Mix::kKinds}) {
            mixesKinds_ = mix == Mix::kKinds;
            grid = Grid(mix);
            if (std::ranges::all_of(values_, place) && grid.usedRowCount() <= room) return true;
            grid = Grid(mix);
            if (mix != Mix::kAlike && std::ranges::all_of(values_, placeByTheBook)) return true;
        }
        // They are too many in any order. What can be joined is joined all the same.
        grid = Grid(Mix::kKinds);
        return std::ranges::all_of(values_, place);
    }

    // Both sides find each other by a location that no source can name.
    TZC_ERR joinRows(uint32_t row, uint32_t end) {
        constexpr uint32_t kFirstLocation = 256;
        TZC_IO_VEC_PACK outputs = {
            .location = kFirstLocation + row, .isOutputSide = 1, .mixesKinds = mixesKinds_};
        TZC_IO_VEC_PACK inputs = {.location = kFirstLocation + row, .mixesKinds = mixesKinds_};
        const auto isHere = [&](const Varying& value) {
            return value.row >= row && value.row < end;
        };
        const auto count = std::ranges::count_if(values_, isHere);
        if (count < 2 || count > TZC_VEC_IO_MAX_MEMBERS) return TZC_OK;
        for (const Varying& value : values_) {
            if (!isHere(value)) continue;
            for (NUR_Symbol* io : {value.output, value.input}) {
                if (!io) continue;
                nurSymbolSetLocation(io, static_cast<int32_t>(kFirstLocation + value.row));
                nurSymbolSetComponent(io, static_cast<int32_t>(value.column));
            }
            outputs.members[outputs.count++] = value.output;
            if (value.input) inputs.members[inputs.count++] = value.input;
        }
        TZC_TRY(outputs_.push(outputs));
        return inputs.count ? inputs_.push(inputs) : TZC_OK;
    }

    const Interface& io_;
    TZC_MM* mm_;
    const uint32_t slotCount_;
    uint32_t fixedCount_ = 0;  // registers of what cannot move
    bool mixesKinds_ = false;
    Vector<Varying> values_;
    IoPacks outputs_, inputs_;
};

}  // namespace

static TZC_ERR tzcLNK_PackIoBetweenStages(const TZC_LINK_CONTEXT& context,
                                          const Interface& interface) {
    return Packer(context, interface).run();
}

// The answer decides on packing clip distances and variables amid a location. Legacy stages have
// neither.
bool tzc::storesItsLastOutputs(const TZC_LINK_CONTEXT& context, Stages stages) {
    return stages.back()->clientKind == NUR_CLIENT_VK &&
           writesOutputsToMemory(stages.back(), context.hwConfig);
}

TZC_ERR tzc::packIo(const TZC_LINK_CONTEXT& context, Stages stages) {
    if (stages.front()->kind == NUR_SHADER_VERTEX) {
        TZC_TRY(tzcLNK_PackAliasedIo(context, stages.front(), IoSide::kInputs));
    }
    if (stages.back()->kind == NUR_SHADER_FRAGMENT || storesItsLastOutputs(context, stages)) {
        TZC_TRY(tzcLNK_PackAliasedIo(context, stages.back(), IoSide::kOutputs));
    }
    for (size_t i = 1; i < stages.size(); ++i) {
        TZC_TRY(
            forEachInterface(context, stages[i - 1], stages[i], [&](const Interface& interface) {
                return tzcLNK_PackIoBetweenStages(context, interface);
            }));
    }
    return TZC_OK;
}
