#include "backend/staff_tools.hpp"

#include <fmt/format.h>

#include "backend/service_test.hpp"

namespace zelto::backend {
namespace {

class StaffTools : public ServiceTest {
protected:
  /// A list of so many rows, each made from its number.
  static std::string rows(int count, const char* row) {
    std::string text = "[";
    for (int i = 1; i <= count; ++i) text += (i > 1 ? "," : "") + fmt::format(fmt::runtime(row), i);
    return text + "]";
  }

  /// Lets the service answer this text next.
  void answer(std::string_view path, std::string_view text) {
    spoil(path, json::write(json::object({{"unheard", true}, {"body", text}})));
  }

  const SecretText ada_ = services_.token_of("ada@example.com");
  const Uuid company_ = *Uuid::parse("c0000000-0000-4000-8000-000000000001");
};

TEST_F(StaffTools, a_page_does_without_its_implausible_rows) {
  constexpr const char* device = R"({{"id":"00000000-0000-4000-8000-{:012}","name":"Desk","os":"linux"}})";
  const auto list = [&](const std::string& text, std::optional<Uuid> cursor = {}) {
    answer("/rest/v1/devices", text);
    const auto page = run(list_company_devices(client_, ada_, "", cursor));
    return page ? fmt::format("{} {}", page->rows.size(), page->next ? page->next->text().substr(34) : "end")
                : tell(page);
  };
  const auto id = [](int number) { return Uuid::parse(fmt::format("00000000-0000-4000-8000-{:012}", number)); };
  EXPECT_EQ(list(rows(50, device)), "50 end");
  EXPECT_EQ(list(rows(51, device)), "50 50");
  EXPECT_EQ(list(rows(52, device)), "refused");
  EXPECT_EQ(list(rows(2, device), id(0)), "2 end");
  EXPECT_EQ(list(rows(2, device), id(1)), "refused") << "goes on before the cursor";
  EXPECT_EQ(list(fmt::format(R"([{{"id":"00000000-0000-4000-8000-000000000001","name":"a\nb","os":"linux"}},
                                 {{"id":"00000000-0000-4000-8000-000000000002","name":"a","os":"{}"}},
                                 {{"id":"00000000-0000-4000-8000-000000000003","name":"a","os":"linux"}}])",
                             std::string(81, 'o'))),
            "1 end");
}

TEST_F(StaffTools, believe_no_implausible_answer) {
  const auto note = [&](std::size_t number, std::size_t title) {
    answer("/rest/v1/rpc/remote_ticket_note",
           fmt::format(R"({{"ticket_number":"{}","title":"{}"}})", std::string(number, '1'), std::string(title, 't')));
    return tell(run(rpc_remote_ticket_note(client_, ada_, "T-1", "a", {})));
  };
  EXPECT_EQ(note(60, 800), "answered");
  EXPECT_EQ(note(61, 1), "refused");
  EXPECT_EQ(note(1, 801), "refused");

  const auto token = [&](const std::string& text) {
    answer("/rest/v1/rpc/remote_create_rollout_token", '"' + text + '"');
    return tell(run(rpc_remote_create_rollout_token(client_, ada_, company_, "L", 365, 10'000)));
  };
  EXPECT_EQ(token("zrt_"), "answered");
  EXPECT_EQ(token("zrt_" + std::string(96, 'a')), "answered");
  EXPECT_EQ(token("zrt_" + std::string(97, 'a')), "refused");
  EXPECT_EQ(token("ZRT_a"), "refused");
}

TEST_F(StaffTools, lists_stay_however_long_they_grow_and_whatever_is_in_them) {
  const auto companies = [&](const std::string& text) {
    answer("/rest/v1/rpc/remote_enrollment_companies", text);
    return run(rpc_remote_enrollment_companies(client_, ada_)).value().size();
  };
  constexpr const char* company = R"({{"client_id":"00000000-0000-4000-8000-{:012}","client_name":"A"}})";
  EXPECT_EQ(companies("[]"), 0);
  EXPECT_EQ(companies(rows(500, company)), 500);
  EXPECT_EQ(companies(R"([{"client_id":"00000000-0000-0000-0000-000000000000","client_name":"A"},
                          {"client_id":"00000000-0000-4000-8000-000000000001","client_name":""},
                          {"client_id":"00000000-0000-4000-8000-000000000002","client_name":"A"}])"),
            1);

  answer("/rest/v1/rpc/remote_rollout_tokens",
         rows(200, R"({{"id":"00000000-0000-4000-8000-{:012}","label":"Floor","created_at":"2026-01-02T08:00:00Z",
                        "expires_at":"2026-01-09T08:00:00Z","max_uses":1,"uses":1,"revoked_at":null}})"));
  EXPECT_EQ(run(rpc_remote_rollout_tokens(client_, ada_, company_)).value().size(), 200);
}

}  // namespace
}  // namespace zelto::backend
