#pragma once

#include <cstddef>
#include <functional>
#include <optional>
#include <string_view>
#include <utility>
#include <vector>

#include "backend/backend_client.hpp"

// Lists of the data service that are read page by page.
namespace zelto::backend {

inline constexpr std::size_t page_size = 50;

/// How many rows to ask for: one more than a page holds says that there is another page.
inline constexpr std::string_view page_limit = "51";

/// What people may search for.
bool is_search(std::string_view text);

/// A filter for names that hold the text, whatever it is made of.
SecretText pattern_holding(std::string_view text);

/// Some rows of a list, by ascending id.
template <class Row, class Id>
struct Page {
  std::vector<Row> rows;
  std::optional<Id> next;  // where the next page goes on, if there is more
};

/// Tells the log how many rows a page had to do without.
void log_unsound_rows(std::size_t count);

/// Makes a page of the rows that follow `after`. One that is not sound is left out, so that the others stay within
/// reach; rows that are not in order are no page.
template <class Row, class Id, class IsSound>
BackendResult<Page<Row, Id>> page_of(BackendResult<std::vector<Row>> rows, Id Row::* id, Id after, IsSound is_sound) {
  if (!rows) return tl::unexpected(rows.error());
  if (rows->size() > page_size + 1) return refused;
  for (const Row& row : *rows) {
    if (row.*id <= after) return refused;
    after = row.*id;
  }
  Page<Row, Id> page{*std::move(rows)};
  if (page.rows.size() > page_size) {
    page.rows.pop_back();
    page.next = page.rows.back().*id;
  }
  log_unsound_rows(std::erase_if(page.rows, std::not_fn(is_sound)));
  return page;
}

}  // namespace zelto::backend
