// The grid on which pack.cpp lays out the values between two stages: a row for each slot, and a
// column for each component.
#pragma once

#include "nur/views.h"

namespace tzc {

// A value that one stage hands to the next.
struct Varying {
    NUR_Symbol* output;
    NUR_Symbol* input;  // null when only transform feedback or the stage itself reads the output
    uint32_t width;
    uint32_t height;
    uint32_t row = 0;
    uint32_t column = 0;
};

// What may lie side by side in a row.
enum class Mix {
    kAlike,
    kPrecisions,
    kKinds  // integers, floats, and what is interpolated in another way
};

class Grid {
  public:
    static constexpr uint32_t kRowCount = 64;

    explicit Grid(Mix mix) : mix_(mix) {}

    // In the first place that is free. False when there is none.
    bool place(Varying& value);
    // As GLSL ES counts what a chip must have room for: pairs fill the left half from the top, then
    // the right half from the bottom, and what is single goes where the least room is left.
    bool placeByTheBook(Varying& value, uint32_t rowCount);

    uint32_t usedRowCount() const { return usedRowCount_; }
    // An array ties its rows together: all that lies in them becomes one variable. This is the end
    // of the rows that are tied to this one.
    uint32_t endOfTied(uint32_t row) const {
        while (rows_[row].isTiedToNext) ++row;
        return row + 1;
    }

  private:
    struct Row {
        uint32_t taken = 0;  // a bit for each column
        bool isTiedToNext = false;
        // One from each side, which all others in the row are like. Tied rows have the same two.
        const NUR_Symbol *output = nullptr, *input = nullptr;
    };

    static uint32_t columnsOf(const Varying& value) {
        return ((1u << value.width) - 1) << value.column;
    }
    std::span<Row> rowsOf(const Varying& value) {
        return std::span(rows_).subspan(value.row, value.height);
    }

    bool areAlike(const NUR_Symbol* a, const NUR_Symbol* b) const;
    uint32_t countFree(uint32_t column, uint32_t rowCount) const;
    bool placeAt(Varying& value, uint32_t row, uint32_t column);
    bool fits(const Varying& value);
    void take(const Varying& value);

    Mix mix_;
    Row rows_[kRowCount];
    uint32_t usedRowCount_ = 0;
};

}  // namespace tzc
