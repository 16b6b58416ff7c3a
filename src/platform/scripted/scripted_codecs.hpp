/*
 * Plays the part of a graphics card's encoder from a list of prepared steps. Test and device share
 * one Card: the test fills the steps and switches, and the device uses up one step for each wait
 * and writes back what was asked of it. The card has no lock, so the two have to take turns.
 */
#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <utility>
#include <vector>

#include "platform/hardware_codecs.hpp"

namespace zelto::platform {

/// What a test has a graphics card do, and what it was asked to do.
struct Card {
  struct Step {
    Result<EncoderDevice::Event> event;
    SecretBytes unit = {};
  };
  static Step wish() { return {EncoderDevice::Event::wants_picture}; }
  static Step unit(SecretBytes bytes) { return {EncoderDevice::Event::has_unit, std::move(bytes)}; }
  static Step failure() { return {tl::unexpected(Failure())}; }

  std::deque<Step> steps;  // whenever they run out, nothing happens any more
  bool takes_pictures = true;
  bool follows_bit_rate = true;

  bool is_open = false;
  std::uint32_t bit_rate = 0;
  std::vector<bool> keyframes_asked;  // one for each picture
  std::vector<std::uint32_t> bit_rates_of_pictures;
  SecretBytes announced;
};

class ScriptedCodecs : public HardwareCodecs {
public:
  explicit ScriptedCodecs(std::shared_ptr<Card> card) : card_(std::move(card)) {}

  Result<std::unique_ptr<EncoderDevice>> open_encoder(const EncoderSettings& settings) override {
    // The first rate goes into the same field as later changes, so pictures are noted with it
    // until a change is followed.
    card_->bit_rate = settings.bit_rate;
    return std::make_unique<Device>(card_);
  }
  Result<std::unique_ptr<DecoderDevice>> open_decoder() override { return tl::unexpected(Failure::not_found()); }

private:
  class Device : public EncoderDevice {
  public:
    explicit Device(std::shared_ptr<Card> card) : card_(std::move(card)) { card_->is_open = true; }
    ~Device() override { card_->is_open = false; }

    Result<Event> next_event(Duration) override {
      if (card_->steps.empty()) return tl::unexpected(Failure::timed_out());
      const Card::Step step = std::move(card_->steps.front());
      card_->steps.pop_front();
      // Each event replaces the unit of the one before, so a unit has to be taken before the next
      // wait. Steps without a unit leave it empty.
      card_->announced = step.unit;
      return step.event;
    }
    Result<void> submit(BytesView, Duration, bool keyframe) override {
      // Both notes come before the refusal, so the lists stay equally long and also count pictures
      // that were not taken.
      card_->keyframes_asked.push_back(keyframe);
      card_->bit_rates_of_pictures.push_back(card_->bit_rate);
      if (!card_->takes_pictures) return tl::unexpected(Failure());
      return {};
    }
    Result<SecretBytes> take_unit() override { return card_->announced; }
    bool set_bit_rate(std::uint32_t bit_rate) override {
      if (card_->follows_bit_rate) card_->bit_rate = bit_rate;
      return card_->follows_bit_rate;
    }

  private:
    std::shared_ptr<Card> card_;
  };

  std::shared_ptr<Card> card_;
};

}  // namespace zelto::platform
