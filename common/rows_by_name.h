// The rows of a table in the order of their names. It is worked out when this library is compiled: whoever loads the
// library would wait for it.
//
//     constexpr RowsByName kByName({"sin", "cos"});  // in the order of kRows
//     const size_t row = kByName.find("sin", [](size_t row) { return kRows[row].name; });  // the number of rows: none
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <string_view>

template <size_t count>
struct RowsByName {
  constexpr explicit RowsByName(const std::string_view (&names)[count]) {
    for (size_t row = 0; row < count; ++row) {
      size_t at = row;
      for (; at && names[row] < names[rows[at - 1]]; --at) rows[at] = rows[at - 1];
      rows[at] = uint16_t(row);
    }
  }

  template <class Name, class NameOf>
  size_t find(Name name, NameOf nameOf) const {
    const auto at = std::partition_point(rows.begin(), rows.end(), [&](size_t row) { return nameOf(row) < name; });
    return at != rows.end() && nameOf(*at) == name ? *at : count;
  }

  std::array<uint16_t, count> rows{};
};
