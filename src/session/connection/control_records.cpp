#include "session/connection/control_records.hpp"

#include <algorithm>

#include "base/bytes.hpp"

namespace zelto::session {

void ControlRecords::on(std::string_view beginning, Handler handler) {
  const auto known = std::ranges::find(kinds_, beginning, &Kind::beginning);
  if (known != kinds_.end()) {
    known->handler = std::move(handler);
  } else {
    kinds_.push_back({std::string(beginning), std::move(handler)});
  }
}

void ControlRecords::hand_over(BytesView record) {
  last_received_ = SteadyClock::now();
  const std::string_view text = as_text(record);
  const auto kind = std::ranges::find_if(kinds_, [&](const Kind& kind) { return text.starts_with(kind.beginning); });
  (kind != kinds_.end() ? kind->handler : others_)(record);
}

}  // namespace zelto::session
