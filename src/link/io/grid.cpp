/*
 * Lays values out on the grid one after another and never moves one that is placed, so the order
 * of the calls decides what still fits. Both searches offer positions to placeAt, which takes the
 * first that fits. What take records in the rows is what fits compares later values with.
 */
#include "link/io/grid.h"

#include "nur/type/table.h"
#include "opt/vectorize/sharing.h"

namespace tzc {

bool Grid::place(Varying& value) {
    for (uint32_t row = 0; row + value.height <= kRowCount; ++row) {
        for (uint32_t column = 0; column + value.width <= NUR_CHANNEL_COUNT; ++column) {
            if (placeAt(value, row, column)) return true;
        }
    }
    return false;
}

bool Grid::placeByTheBook(Varying& value, uint32_t rowCount) {
    if (value.height > rowCount) return false;
    // One past the last row where the value can start: height 2 in 8 rows gives 7, so rows 0 to 6
    // are tried. The check above keeps this from wrapping.
    const uint32_t end = rowCount - value.height + 1;
    uint32_t columns[NUR_CHANNEL_COUNT] = {0, 1, 2, 3};
    if (value.width == 1) {
        std::ranges::sort(columns, {}, [&](uint32_t column) {
            // Of equally full columns the leftmost goes first.
            return std::pair(countFree(column, rowCount), column);
        });
    }
    for (const uint32_t column : std::span(columns, value.width == 1 ? NUR_CHANNEL_COUNT : 1)) {
        for (uint32_t row = 0; row < end; ++row) {
            if (placeAt(value, row, column)) return true;
        }
    }
    for (uint32_t row = end; value.width == 2 && row-- > 0;) {
        if (placeAt(value, row, /*column=*/2)) return true;
    }
    return false;
}

bool Grid::areAlike(const NUR_Symbol* a, const NUR_Symbol* b) const {
    if (!a || !b) return true;
    if (mix_ == Mix::kKinds) return canShareRegister(shaderOf(a), a, b);
    return (mix_ == Mix::kPrecisions || a->precision == b->precision) &&
           canShareLocation(shaderOf(a), a, b);
}

uint32_t Grid::countFree(uint32_t column, uint32_t rowCount) const {
    return static_cast<uint32_t>(
        std::ranges::count_if(std::span(rows_).first(rowCount),
                              [&](const Row& row) { return !(row.taken >> column & 1); }));
}

bool Grid::placeAt(Varying& value, uint32_t row, uint32_t column) {
    // Both fits and take read the position from the value, so it is set first. After a failure it
    // holds the last place tried.
    value.row = row;
    value.column = column;
    if (!fits(value)) return false;
    take(value);
    return true;
}

bool Grid::fits(const Varying& value) {
    const NUR_Symbol *output = value.output, *input = value.input;
    for (const Row& row : rowsOf(value)) {
        if (row.taken & columnsOf(value) || !areAlike(output, row.output) ||
            !areAlike(input, row.input))
            return false;
        if (!input) input = row.input;  // that of the next row must be like it: they become tied
    }
    return true;
}

void Grid::take(const Varying& value) {
    const NUR_Symbol* input = value.input;
    for (Row& row : rowsOf(value)) {
        row.taken |= columnsOf(value);
        if (!input) input = row.input;  // the row keeps the one that it has
    }
    for (Row& row : rowsOf(value).first(value.height - 1)) row.isTiedToNext = true;
    // Ties may reach beyond the value: height 2 at row 3, with row 4 already tied to row 5, makes
    // rows 3 to 5 one group, and all three must get the same two symbols.
    uint32_t first = value.row;
    while (first && rows_[first - 1].isTiedToNext) --first;
    const uint32_t end = endOfTied(first);
    for (Row& row : std::span(rows_).subspan(first, end - first)) {
        row.output = value.output;
        row.input = input;
    }
    usedRowCount_ = std::max(usedRowCount_, end);
}

}  // namespace tzc
