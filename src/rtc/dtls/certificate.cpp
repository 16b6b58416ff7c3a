/*
 * Makes a self-signed certificate on a fresh P-256 key and takes its fingerprint from the DER
 * form. Any OpenSSL step that `require` finds failed ends the making with an exception.
 */
#include "rtc/dtls/certificate.hpp"

#include <openssl/ec.h>
#include <openssl/evp.h>
#include <openssl/x509.h>

#include <ctime>
#include <stdexcept>

namespace zelto::rtc {
namespace {

void require(bool done) {
  if (!done) throw std::runtime_error("cannot make a certificate");
}

}  // namespace

// The fingerprint is computed from the member, not from the parameter, which has been moved from
// by then. The certificate must already be signed.
Certificate::Certificate(std::shared_ptr<x509_st> certificate, std::shared_ptr<evp_pkey_st> key)
    : certificate_(std::move(certificate)), key_(std::move(key)), fingerprint_(sha256(der_of(certificate_.get()))) {}

Certificate Certificate::generate() {
  const std::shared_ptr<EVP_PKEY> key(EVP_EC_gen("P-256"), EVP_PKEY_free);
  const std::shared_ptr<X509> certificate(X509_new(), X509_free);
  require(key && certificate);

  // Clocks differ, so the certificate has been valid for a day already. Nothing in it tells who made it.
  constexpr long day = 24L * 3600;
  const auto serial = random_array<8>();
  std::uint64_t number = 0;
  for (const std::uint8_t byte : serial) number = (number << 8) | byte;
  // The name belongs to the certificate and must not be freed here.
  X509_NAME* name = X509_get_subject_name(certificate.get());
  // The steps run from left to right and stop at the first failure; signing comes last because it
  // covers all the fields. The shift clears the top bit, so the serial fits 63 bits.
  require(X509_set_version(certificate.get(), X509_VERSION_3) == 1 &&
          ASN1_INTEGER_set_uint64(X509_get_serialNumber(certificate.get()), number >> 1) == 1 &&
          X509_gmtime_adj(X509_getm_notBefore(certificate.get()), -day) != nullptr &&
          X509_gmtime_adj(X509_getm_notAfter(certificate.get()), 30 * day) != nullptr &&
          X509_NAME_add_entry_by_txt(name, "CN", MBSTRING_ASC, reinterpret_cast<const unsigned char*>("WebRTC"), -1, -1,
                                     0) == 1 &&
          X509_set_issuer_name(certificate.get(), name) == 1 && X509_set_pubkey(certificate.get(), key.get()) == 1 &&
          X509_sign(certificate.get(), key.get(), EVP_sha256()) != 0);
  return Certificate(certificate, key);
}

Bytes der_of(x509_st* certificate) {
  // The first call only measures. The second moves its pointer forward, hence the separate `out`.
  const int size = i2d_X509(certificate, nullptr);
  require(size > 0);
  Bytes der(static_cast<std::size_t>(size));
  unsigned char* out = der.data();
  i2d_X509(certificate, &out);
  return der;
}

}  // namespace zelto::rtc
