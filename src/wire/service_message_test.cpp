/*
 * Pins the exact JSON texts of the messages between a device and the service. Server messages are
 * read from samples, compared by their position in the variant and written again; further cases
 * show which deviations are accepted and which refuse the message. Client messages are only
 * written and compared. Tickets and proofs are tested for their size limit and the order of their
 * members. Helpers put together the long byte arrays and nested objects, and samples with a $ have
 * to pass through with_id before they are valid JSON.
 */
#include <gtest/gtest.h>

#include <string>

#include "base/encoding.hpp"
#include "wire/client_message.hpp"
#include "wire/server_message.hpp"
#include "wire/signin_settings.hpp"

namespace zelto::wire {
namespace {

// The final hex letter is in lower case because written messages are compared with this text
// character by character.
const std::string id_text = "00000000-0000-0000-0000-00000000000a";
// Has to stay below id_text: globals of one file are initialized in the order of their
// definitions.
const Uuid id = *Uuid::parse(id_text);

/// An array of the same number, as byte strings travel.
std::string repeated(int number, int count) {
  // The number is an int and not a byte, so that a test can also ask for 256. For example,
  // repeated(1, 3) gives [1,1,1].
  std::string text = "[";
  // The parentheses matter: without them the number would belong to the comma branch alone, and
  // repeated(1, 3) would start with "[,1" and lose its first value.
  for (int i = 0; i < count; ++i) text += (i == 0 ? "" : ",") + std::to_string(number);
  return text + "]";
}

// The tenant goes in as raw JSON, so pass null or an array such as repeated(8, 16). The members
// stand in the order in which they are written, since the round trip compares whole texts.
std::string challenge_json(const std::string& tenant = "null") {
  return R"({"nonce":)" + repeated(1, 32) + R"(,"device":)" + repeated(2, 16) + R"(,"profile":)" + repeated(3, 16) +
         R"(,"tenant":)" + tenant + R"(,"connection_id":123456789,"generation":0})";
}

// `more` lands right behind the signature, so it has to bring its own leading comma, as in
// ,"note":1.
std::string ticket_json(const std::string& tenant = "null", const std::string& more = "") {
  return R"({"version":1,"identity":)" + challenge_json(tenant) + R"(,"public_key":)" + repeated(4, 32) +
         R"(,"staff":true,"issued_at":5,"expires_at":6,"signature":)" + repeated(7, 64) + more + "}";
}

// The key and the fingerprint are both 32 bytes long; only their different numbers, 1 and 2, would
// reveal that they were mixed up.
const std::string hello_json = R"({"role":"host","ephemeral":)" + repeated(1, 32) + R"(,"dtls_fingerprint":)" +
                               repeated(2, 32) + R"(,"signature":)" + repeated(3, 64) + "}";

/// Puts the test's id for $, so that the cases stay readable.
std::string with_id(std::string text) {
  // Each round searches from the start again and ends because the inserted text holds no $. The
  // quotes are added here, so a sample writes "session":$ without any.
  for (std::size_t at; (at = text.find('$')) != std::string::npos;) text.replace(at, 1, "\"" + id_text + "\"");
  return text;
}

TEST(ServerMessage, every_kind_is_read_and_comes_out_the_same) {
  // Listed in the order of the variant, since the index is compared below. Each text must look
  // exactly as it is written: without spaces, with the members in field order and with null for
  // what is empty.
  const std::string messages[] = {
      R"({"type":"ice","session":$,"lease":{"expires_at":9,"servers":[{"urls":["stun:a"],"username":"u","credential":"c"}]}})",
      R"({"type":"device_challenge","challenge":)" + challenge_json() + "}",
      R"({"type":"ready","host":7,"protocol":2})",
      R"({"type":"renewed","expires_at":18446744073709551615})",
      R"({"type":"support_code","required":true,"code":"0123456789ab","lifetime_seconds":65535})",
      R"({"type":"pairing_status","pending":{"request_id":$,"provider_name":"P","customer_name":"C"},"confirmed":false,"failed":false})",
      R"({"type":"unattended_status","enabled":true})",
      R"({"type":"support_host_status","enabled":false})",
      R"({"type":"presence","online":[1,4294967295]})",
      R"({"type":"agent","command":{"id":$,"shell":"sh","script":"ls","timeout_seconds":9,"signed":{"key_id":"k","device":$,"connection_id":1,"issued_at":2,"expires_at":3,"nonce":"n","signature":"s"}}})",
      R"({"type":"requested","session":$})",
      R"({"type":"invited","invitation":$,"host":1,"inviter":$,"inviter_connection":2,"control":true,"unattended":false,"expires_in":60})",
      R"({"type":"invite_status","invitation":$,"delivered":1})",
      R"({"type":"switched","previous":$,"session":$,"host":1})",
      R"({"type":"consent","session":$,"requester_connection":1,"requester":$,"requester_tenant":$,"unattended":true,"requester_identity":)" +
          ticket_json() +
          R"(,"joining":{"session":$,"inviter":$,"inviter_connection":1,"control":true},"switched":{"previous":$,"by":1}})",
      R"({"type":"accepted","session":$,"nonce":)" + repeated(9, 32) + R"(,"controller_identity":)" + ticket_json() +
          R"(,"host_identity":null})",
      R"({"type":"peer_renewed","session":$,"identity":)" + ticket_json(repeated(8, 16)) + "}",
      R"({"type":"restarted","previous":$,"session":$,"nonce":)" + repeated(9, 32) + R"(,"controller_identity":)" +
          ticket_json() + R"(,"host_identity":)" + ticket_json() + "}",
      R"({"type":"signal","session":$,"payload":{"kind":"identity","value":)" + hello_json + "}}",
      R"({"type":"closed","session":$,"reason":"expired"})",
      R"({"type":"error","code":"busy"})",
      R"({"type":"session_ending","session":$,"seconds":60,"reason":"support_password_limit"})",
      R"({"type":"device_policy","unattended_default":true,"unattended_allowed":false,"require_signed_commands":null})",
      R"({"type":"early_ice"})",
      R"({"type":"prewarm"})",
      R"({"type":"renew_again"})",
      R"({"type":"resumed","session":$})",
  };
  // A new kind without a sample does not compile. Together with the index check in the loop, this
  // makes sure that every kind is covered once.
  static_assert(std::size(messages) == std::variant_size_v<ServerMessage>);
  for (std::size_t index = 0; index < std::size(messages); ++index) {
    const std::string text = with_id(messages[index]);
    const auto message = parse_server_message_text(text);
    // Must be an ASSERT, because the next lines dereference the result.
    ASSERT_TRUE(message) << text;
    EXPECT_EQ(message->index(), index) << text;
    EXPECT_EQ(json::write(*message), text);
  }
}

TEST(ServerMessage, members_may_be_unknown_in_another_order_or_left_out) {
  const auto parse = [](const std::string& text) { return parse_server_message_text(with_id(text)); };
  // The type may come last, and white space may follow the message.
  EXPECT_EQ(std::get<server::Resumed>(*parse(R"({"session":$,"type":"resumed"})"
                                             "\n"))
                .session,
            id);
  // An unknown member is skipped together with everything nested in it, so the service can add
  // members without breaking older devices.
  EXPECT_EQ(std::get<server::Ready>(*parse(R"({"type":"ready","host":7,"later":[{}],"protocol":2})")).host, 7u);
  // The array form has no names: the type comes first, then the values in field order.
  EXPECT_EQ(std::get<server::Ready>(*parse(R"(["ready",7,2])")).protocol, 2);
  for (const char* text :
       {R"({"type":"consent","session":$,"requester_connection":1,"requester":$})", R"(["consent",$,1,$,null])"}) {
    // The object leaves out five members. The array names the tenant as null and stops before the
    // four defaulted ones. Both have to give the same defaults.
    const auto consent = parse(text);
    ASSERT_TRUE(consent) << text;
    EXPECT_FALSE(std::get<server::Consent>(*consent).unattended);
    EXPECT_FALSE(std::get<server::Consent>(*consent).requester_identity);
  }
  // The code is left out altogether here, which an optional member allows without being marked as
  // defaulted.
  EXPECT_FALSE(
      std::get<server::SupportCode>(*parse(R"({"type":"support_code","required":false,"lifetime_seconds":0})")).code);
  // The object form of a word, with null as its value, means the same as the plain "invalid".
  EXPECT_EQ(std::get<server::Error>(*parse(R"({"type":"error","code":{"invalid":null}})")).code,
            ServiceErrorCode::invalid);
}

TEST(ServerMessage, anything_wrong_refuses_the_whole_message) {
  // Several cases sit right at a limit: 4294967296 is one more than 32 bits hold, 256 one more
  // than a byte, and 31 and 33 surround the 32 bytes of a nonce. The kind 24 is the position of
  // Prewarm in the variant, a message without members, so it shows that a position does not pass
  // for a name. The case of the ticket differs from an unknown member at the top level, which is
  // skipped.
  const std::pair<const char*, std::string> cases[] = {
      {"no JSON", "ready"},
      {"second message", R"({"type":"prewarm"}{"type":"prewarm"})"},
      {"capital letter", R"({"type":"Prewarm"})"},
      {"unknown kind", R"({"type":"rewarm"})"},
      {"no kind", R"({"session":$})"},
      {"kind is a number", R"({"type":24})"},
      {"two kinds", R"({"type":"prewarm","type":"prewarm"})"},
      {"repeated member", R"({"type":"support_code","required":false,"code":null,"code":null,"lifetime_seconds":0})"},
      {"negative number", R"({"type":"ready","host":-1,"protocol":2})"},
      {"number too large", R"({"type":"ready","host":4294967296,"protocol":2})"},
      {"fraction", R"({"type":"ready","host":7.0,"protocol":2})"},
      {"unknown reason", R"({"type":"closed","session":$,"reason":"bored"})"},
      {"null where false may be left out",
       R"({"type":"consent","session":$,"requester_connection":1,"requester":$,"unattended":null})"},
      {"short nonce", R"({"type":"accepted","session":$,"nonce":)" + repeated(1, 31) + "}"},
      {"long nonce", R"({"type":"accepted","session":$,"nonce":)" + repeated(1, 33) + "}"},
      {"no byte", R"({"type":"accepted","session":$,"nonce":)" + repeated(256, 32) + "}"},
      {"unknown member in a ticket",
       R"({"type":"peer_renewed","session":$,"identity":)" + ticket_json("null", R"(,"note":1)") + "}"},
      {"short tenant", R"({"type":"peer_renewed","session":$,"identity":)" + ticket_json(repeated(1, 15)) + "}"},
      {"one bad server",
       R"({"type":"ice","session":$,"lease":{"expires_at":9,"servers":[{"urls":[],"username":"u"}]}})"},
      {"three values for two",
       R"({"type":"consent","session":$,"requester_connection":1,"requester":$,"switched":[$,1,1]})"},
  };
  // EXPECT goes on after a failure, so one run names every case that was wrongly accepted.
  for (const auto& [name, text] : cases) EXPECT_FALSE(parse_server_message_text(with_id(text))) << name;
}

TEST(Signal, is_told_by_its_kind) {
  // In the raw string \r\n is a JSON escape of four characters; the expected value holds the real
  // line break that reading makes of it.
  EXPECT_EQ(json::read<Signal>(R"({"value":"v=0\r\n","kind":"offer"})"), Signal(signal::Offer{"v=0\r\n"}));
  // The candidate is itself JSON, but it travels as a text and is not parsed here.
  EXPECT_EQ(json::read<Signal>(R"(["ice","{}"])"), Signal(signal::IceCandidate{"{}"}));
  // For this kind the value is an object, while offers and candidates carry a text.
  const auto hello = std::get<Hello>(json::read<Signal>(R"({"kind":"identity","value":)" + hello_json + "}"));
  EXPECT_EQ(hello.role, Role::host);
  // Looks at the last of the 64 bytes, so the signature must have been read to its end.
  EXPECT_EQ(hello.signature[63], 3);
  // Signals are stricter than the messages around them: the extra member "more" is refused here. A
  // hello cannot be given as a text either.
  for (const char* text : {R"({"kind":"identity","value":"v=0"})", R"({"kind":"offer","value":"v","more":1})",
                           R"({"kind":"offer"})", R"({"kind":"Offer","value":"v"})", R"(["offer"])"}) {
    EXPECT_THROW(json::read<Signal>(text), json::Error) << text;
  }
}

TEST(ClientMessage, every_kind_has_its_exact_text) {
  Signature signature{};
  // A byte above 127 shows that bytes are written as unsigned numbers. The expected text puts 255
  // first and appends repeated(0, 63) without its opening bracket, which makes 64 values.
  signature[0] = 255;
  // Only writing is tested. The code with a quote, a line break and an umlaut shows that the first
  // two are escaped and the umlaut stays as it is.
  const std::pair<ClientMessage, std::string> cases[] = {
      {client::AuthenticateDevice{"t", id}, R"({"type":"authenticate_device","token":"t","device":$})"},
      {client::ProveDevice{signature}, R"({"type":"prove_device","signature":[255,)" + repeated(0, 63).substr(1) + "}"},
      {client::Renew{"t"}, R"({"type":"renew","token":"t"})"},
      {client::Request{999'999'999}, R"({"type":"request","host":999999999})"},
      {client::RequestWithCode{1, SecretText("a\"\nä")}, R"({"type":"request_with_code","host":1,"code":"a\"\nä"})"},
      {client::RequestUnattended{1}, R"({"type":"request_unattended","host":1})"},
      {client::ConfigureUnattended{true}, R"({"type":"configure_unattended","enabled":true})"},
      {client::ConfigureSupportHost{false}, R"({"type":"configure_support_host","enabled":false})"},
      {client::GenerateSupportCode{}, R"({"type":"generate_support_code"})"},
      {client::ClearSupportCode{}, R"({"type":"clear_support_code"})"},
      {client::CheckPairing{}, R"({"type":"check_pairing"})"},
      {client::ConfirmPairing{id}, R"({"type":"confirm_pairing","request":$})"},
      {client::Decide{id, true}, R"({"type":"decide","session":$,"accept":true})"},
      {client::Signal{id, signal::Answer{"v=0\r\n"}},
       R"({"type":"signal","session":$,"payload":{"kind":"answer","value":"v=0\r\n"}})"},
      {client::Close{id}, R"({"type":"close","session":$})"},
      {client::Ice{}, R"({"type":"ice","session":"00000000-0000-0000-0000-000000000000"})"},
      {client::Restart{id}, R"({"type":"restart","session":$})"},
      {client::RenewalFailed{id}, R"({"type":"renewal_failed","session":$})"},
      {client::Presence{}, R"({"type":"presence","hosts":[]})"},
      {client::Capabilities{{"a", "b"}}, R"({"type":"capabilities","features":["a","b"]})"},
      {client::Invite{id, std::nullopt, 7, true},
       R"({"type":"invite","session":$,"user":null,"device":7,"control":true})"},
      {client::JoinSession{id}, R"({"type":"join_session","invitation":$})"},
      {client::SwitchSides{id}, R"({"type":"switch_sides","session":$})"},
      {client::Agent{std::nullopt, AgentResult{id, -1, "x"}},
       R"({"type":"agent","inventory":null,"result":{"id":$,"exit_code":-1,"output":"x"}})"},
      {client::Resume{id}, R"({"type":"resume","session":$})"},
      {client::AppVersion{"1", "p"}, R"({"type":"app_version","version":"1","platform":"p"})"},
  };
  // Compares the counts only, so a new kind needs a line of its own in the list above.
  static_assert(std::size(cases) == std::variant_size_v<ClientMessage>);
  for (const auto& [message, text] : cases) EXPECT_EQ(encode_client_message(message), with_id(text));
}

TEST(DeviceTicket, becomes_a_token_of_limited_size) {
  DeviceTicket ticket = json::read<DeviceTicket>(ticket_json());
  const auto token = encode_delegated_authorization(ticket);
  ASSERT_TRUE(token);
  // The token is the ticket's JSON text in Base64 for URLs, without padding.
  EXPECT_EQ(as_text(*from_base64(*token, Base64::url_unpadded)), ticket_json());

  // The characters that are left until the JSON text is 4,096 long, the largest size that still
  // gives a token.
  const std::size_t room = 4096 - json::write(ticket).size();
  // Every further 1 costs two characters, the comma and the digit. With room for 7, three values
  // take 6, and turning the last 1 into 10 takes the seventh.
  ticket.signature.insert(ticket.signature.end(), room / 2, 1);
  if (room % 2 == 1) ticket.signature.back() = 10;
  EXPECT_EQ(json::write(ticket).size(), 4096u);
  // 4,096 bytes are 1,365 groups of three and one byte more: 1,365 * 4 + 2 = 5,462 characters
  // without padding. A missing token counts as 0 and fails too.
  EXPECT_EQ(encode_delegated_authorization(ticket).value_or("").size(), 5462u);
  // Turns a 7 into 10, which makes the text one character longer: 4,097 is too much.
  ticket.signature.front() = 10;
  EXPECT_FALSE(encode_delegated_authorization(ticket));
}

TEST(TicketProof, keeps_its_order_as_a_text_and_sorts_as_a_tree) {
  // What is not set here stays zero or empty, which explains the nonce of zeros and the null
  // tenant below.
  TicketProof proof{.challenge = {.device = id, .connection_id = 999'999'999}, .issued_at = 1};
  const std::string text(json::write(proof).view());
  EXPECT_TRUE(text.starts_with(R"({"challenge":{"nonce":[0,)")) << text;
  EXPECT_NE(text.find(R"("tenant":null,"connection_id":999999999,"generation":0},"issued_at":1,"signature":[)"),
            std::string::npos);
  // Going through to_value sorts the members by name, so "connection_id" comes before "device" and
  // "nonce". The two ways give different bytes for the same proof; code that depends on exact
  // bytes has to keep to one of them.
  const std::string tree(json::write(json::to_value(proof)).view());
  EXPECT_TRUE(tree.starts_with(R"({"challenge":{"connection_id":999999999,"device":[)")) << tree;
  // The expected text is 44 characters long, so the comparison stops just before the value of
  // "device".
  EXPECT_EQ(json::write(json::to_value(SigninSettings{.tenant = id})).view().substr(0, 44),
            R"({"connection_id":0,"control":false,"device":)");
}

}  // namespace
}  // namespace zelto::wire
