#include "sign_in.hpp"

namespace zelto::test {
namespace {

TEST_F(SignIn, a_person_asks_the_organisation_s_language_model) {
  const auto server = json::read<json::Value>(ask("ai_connect", R"({"address":"","model":""})"));
  EXPECT_EQ(server["model"].text(), "gemma3:4b");
  const auto question = json::object({{"address", server["address"]},
                                      {"model", server["model"]},
                                      {"system", "Be brief."},
                                      {"prompt", "What does this error mean?"},
                                      {"image", "iVBORw0KGgo="}});
  EXPECT_EQ(ask("ai_ask", std::string(json::write(question).view())),
            R"("You asked about a picture of 8 bytes: What does this error mean?")");
  EXPECT_EQ(ask("ai_connect", R"({"address":""})"), "Missing or invalid argument: model");
}

}  // namespace
}  // namespace zelto::test
