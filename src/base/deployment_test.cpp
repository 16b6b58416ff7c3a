/*
 * Reads the deployment that is built into the test program and checks the lengths of its labels
 * and prefixes, the soundness of both keys and the beginning of the service configuration.
 */
#include "base/deployment.hpp"

#include <gtest/gtest.h>

namespace zelto {
namespace {

/// The layouts of signed texts count on these lengths.
TEST(Deployment, its_labels_have_the_lengths_of_their_layouts) {
  const Deployment& values = deployment();
  const ContextLabels& labels = values.labels;
  const std::pair<std::string_view, std::size_t> expected[] = {
      {labels.enrolled_device_login, 37},
      {labels.unattended_startup_proof, 40},
      {labels.device_delegation_request, 45},
      {labels.delegated_identity, 50},
      {labels.attended_session, 47},
      {labels.control, 23},
      {labels.bulk_record_direction_keys, 42},
      {labels.chat_record_direction_keys, 42},
      {labels.bulk_records, 28},
      {labels.chat_records, 28},
      {labels.agent_command, 29},
      {labels.self_removal, 34},
      {values.publishable_key_prefix, 15},
      {values.token_prefix, 4},
      {values.agent_key_id, 16},
  };
  // A wrong length prints its text and the loop goes on, so one run shows all that differ.
  for (const auto& [text, length] : expected) EXPECT_EQ(text.size(), length) << text;
  EXPECT_TRUE(is_sound_public_key(values.update_key));
  EXPECT_TRUE(is_sound_public_key(values.agent_key));
  // Holds only for compact text with this key in front, so it also depends on how `CompactText`
  // writes.
  EXPECT_TRUE(values.service_config.starts_with(R"({"authority_keys":[)"));
}

}  // namespace
}  // namespace zelto
