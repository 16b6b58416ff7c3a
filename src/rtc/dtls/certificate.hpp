#pragma once

#include <memory>

#include "base/crypto.hpp"

struct evp_pkey_st;
struct x509_st;

namespace zelto::rtc {

/// The self-signed certificate with its key that one transport presents. The peer knows it by its fingerprint alone.
class Certificate {
public:
  static Certificate generate();

  /// SHA-256 of the certificate (DER).
  const Digest& fingerprint() const { return fingerprint_; }

  x509_st* certificate() const { return certificate_.get(); }
  evp_pkey_st* key() const { return key_.get(); }

private:
  Certificate(std::shared_ptr<x509_st> certificate, std::shared_ptr<evp_pkey_st> key);

  std::shared_ptr<x509_st> certificate_;
  std::shared_ptr<evp_pkey_st> key_;
  Digest fingerprint_;
};

/// The certificate as it travels (DER).
Bytes der_of(x509_st* certificate);

}  // namespace zelto::rtc
