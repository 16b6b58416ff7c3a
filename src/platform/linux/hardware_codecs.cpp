#include "platform/hardware_codecs.hpp"

namespace zelto::platform {
namespace {

/// Everything is encoded and decoded on the processor.
class NoHardwareCodecs : public HardwareCodecs {
public:
  Result<std::unique_ptr<EncoderDevice>> open_encoder(const EncoderSettings&) override {
    return tl::unexpected(Failure::not_found());
  }
  Result<std::unique_ptr<DecoderDevice>> open_decoder() override { return tl::unexpected(Failure::not_found()); }
};

}  // namespace

HardwareCodecs& hardware_codecs() {
  static NoHardwareCodecs none;
  return none;
}

}  // namespace zelto::platform
