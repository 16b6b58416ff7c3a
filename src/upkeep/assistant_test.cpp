#include "upkeep/assistant.hpp"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "base/error.hpp"
#include "support/local_services.hpp"

namespace zelto::upkeep {
namespace {

constexpr const char* example = "Enter the address of your AI server, e.g. http://192.168.1.20:11434";

class Assistant : public testing::Test {
protected:
  template <class Answer>
  std::string tell(async::Awaitable<Answer> work) {
    auto outcome = runtime_.spawn(std::move(work)).wait();
    if (const EngineError* failure = outcome.failure()) return failure->what();
    return std::string(json::write(std::move(outcome).value()).view());
  }

  std::string connect(std::string_view address, std::string_view model = "") {
    return tell(connect_ai(SecretText(address), SecretText(model)));
  }

  std::string ask(AiQuestion question, std::string_view address = "http://127.0.0.2:11434") {
    return tell(ask_ai(SecretText(address), std::move(question)));
  }
  static AiQuestion question(std::string_view prompt = "Why?") {
    return {SecretText("phi3:mini"), SecretText("Be brief."), SecretText(prompt), std::nullopt};
  }

  test::LocalServices services_;
  async::Runtime runtime_{{"test", 2}};
};

TEST_F(Assistant, finds_a_server_and_its_models) {
  ::setenv("http_proxy", "http://127.0.0.1:1", 1);
  const std::string found =
      R"({"address":"http://127.0.0.2:11434","models":["phi3:mini","gemma3:4b"],"model":"gemma3:4b"})";
  EXPECT_EQ(connect(""), found);
  EXPECT_EQ(connect("  http://127.0.0.2:11434///\n"), found);
  EXPECT_EQ(connect("http://127.0.0.2:11434", "phi3:mini").find(R"("model":"phi3:mini")") != std::string::npos, true);
  EXPECT_EQ(ask(question()), R"("You asked: Why?")");
  ::unsetenv("http_proxy");

  std::string names;
  for (int i = 0; i < 150; ++i)
    names += fmt::format(R"({{"name":"{}{}"}},)", i, std::string(i % 15 == 0 ? 80 : 1, 'x'));
  services_.spoil(
      "/api/tags",
      json::write(json::object({{"body", fmt::format(R"({{"models":[{}{{"name":"z"}}]}})", names)}})).view());
  const auto many = json::read<json::Value>(connect(""));
  EXPECT_EQ(many["models"].array()->size(), 100u);
  EXPECT_EQ(many["model"].text(), "1x");
}

TEST_F(Assistant, says_why_there_is_no_server) {
  const std::pair<std::string, const char*> addresses[] = {
      {"ftp://a", example},
      {"http://me@a", example},
      {"http://a?b", example},
      {"a", example},
      {"http://" + std::string(194, 'a'), "Enter the address of your AI server"},
      {"http://127.0.0.3:11434", "The AI server did not answer"},
  };
  for (const auto& [address, sentence] : addresses) EXPECT_EQ(connect(address), sentence) << address;
  const std::pair<const char*, const char*> faults[] = {
      {R"({"silent":true,"cut":true})", "The AI server did not answer"},
      {R"({"status":500})", "The AI server did not answer"},
      {R"({"body":"<html>"})", "This address is not an AI server"},
      {R"({"size":1048577})", "This address is not an AI server"},
      {R"({"body":"{\"models\":[]}"})", "The AI server has no models installed"},
  };
  for (const auto& [fault, sentence] : faults) {
    services_.spoil("/api/tags", fault);
    EXPECT_EQ(connect(""), sentence) << fault;
  }
}

TEST_F(Assistant, answers_about_a_picture) {
  AiQuestion about = question(" What is this? ");
  about.image = SecretText("iVBORw0KGgo=");
  EXPECT_EQ(ask(about), R"("You asked about a picture of 8 bytes:  What is this?")");
  about.image = SecretText("iVBOR\nw0KGgo=");
  EXPECT_EQ(ask(about), "The screenshot is too large");
  about.image = SecretText(std::string(4'194'305, 'A'));
  EXPECT_EQ(ask(about), "The screenshot is too large");
}

TEST_F(Assistant, says_why_there_is_no_answer) {
  const auto with = [](auto change) {
    AiQuestion changed = question();
    change(changed);
    return changed;
  };
  services_.requests();
  for (const AiQuestion& bad : {question(" \n"), question(std::string(12'001, 'a')),
                                with([](auto& q) { q.system = SecretText(std::string(2'001, 'a')); }),
                                with([](auto& q) { q.model = SecretText(std::string(81, 'a')); }),
                                with([](auto& q) { q.model = SecretText(); })}) {
    EXPECT_EQ(ask(bad), "The question is empty or too long");
  }
  EXPECT_EQ(ask(question(), " "), example);
  EXPECT_TRUE(services_.requests().empty());
  EXPECT_EQ(ask(with([](auto& q) { q.model = SecretText("other"); })), "The AI server did not answer in time");

  const std::pair<std::string, std::string> faults[] = {
      {R"({"silent":true,"cut":true})", "The AI server did not answer in time"},
      {R"({"body":"<html>"})", "The AI server sent an unreadable answer"},
      {R"({"size":1048577})", "The AI server sent an unreadable answer"},
      {R"({"body":"{\"message\":{\"content\":\" \\n\"}}"})", "The AI server sent an empty answer"},
      {fmt::format(R"({{"body":"{{\"message\":{{\"content\":\" {}\"}}}}"}})", std::string(9'000, 'a')),
       '"' + std::string(8'000, 'a') + '"'},
  };
  for (const auto& [fault, sentence] : faults) {
    services_.spoil("/api/chat", fault);
    EXPECT_EQ(ask(question()), sentence) << fault;
  }
}

TEST(AssistantModel, is_the_preferred_one_or_sees_pictures) {
  const std::vector<std::string> installed = {"llava:7b", "gemma3:4b", "phi3"};
  EXPECT_EQ(choose_ai_model(installed, ""), "llava:7b");
  EXPECT_EQ(choose_ai_model(installed, "gemma3:4b"), "gemma3:4b");
  EXPECT_EQ(choose_ai_model(installed, "gemma3"), "llava:7b");
  EXPECT_EQ(choose_ai_model({"phi3", "gemma4:1b", "gemma3:12b-it"}, ""), "gemma3:12b-it");
  EXPECT_EQ(choose_ai_model({"phi3", "mistral"}, ""), "phi3");
}

}  // namespace
}  // namespace zelto::upkeep
