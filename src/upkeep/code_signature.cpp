#include "upkeep/code_signature.hpp"

#include <openssl/cms.h>
#include <openssl/x509.h>

#include <algorithm>
#include <memory>
#include <string>

#include "base/deployment.hpp"
#include "base/error.hpp"
#include "platform/file_handles.hpp"

namespace zelto::upkeep {
namespace {

template <auto free>
struct Free {
  void operator()(auto* object) const { free(object); }
};
using Certificate = std::unique_ptr<X509, Free<X509_free>>;
using SignedData = std::unique_ptr<CMS_ContentInfo, Free<CMS_ContentInfo_free>>;
using Stream = std::unique_ptr<BIO, Free<BIO_free_all>>;

Certificate read_certificate(BytesView der) {
  const std::uint8_t* begin = der.data();
  return Certificate(d2i_X509(nullptr, &begin, static_cast<long>(der.size())));
}

/// Its owner as "O=…,CN=…".
std::string subject_of(const X509& certificate) {
  const Stream text(BIO_new(BIO_s_mem()));
  X509_NAME_print_ex(text.get(), X509_get_subject_name(&certificate), 0, XN_FLAG_SEP_COMMA_PLUS);
  char* begin = nullptr;
  const long size = BIO_get_mem_data(text.get(), &begin);
  return {begin, static_cast<std::size_t>(size)};
}

Bytes read_at(const platform::SourceFile& file, std::uint64_t position, std::size_t size) {
  Bytes bytes(size);
  bytes.resize(file.read(position, bytes));
  return bytes;
}

/// Reads the program in pieces, since it may be large.
bool feed(BIO& stream, const platform::SourceFile& file, std::uint64_t size) {
  constexpr std::uint64_t piece_size = 1 << 20;
  for (std::uint64_t done = 0; done < size;) {
    const Bytes piece = read_at(file, done, std::min(piece_size, size - done));
    const int length = static_cast<int>(piece.size());
    if (piece.empty() || BIO_write(&stream, piece.data(), length) != length) return false;
    done += piece.size();
  }
  return true;
}

}  // namespace

bool is_signed_with(const std::filesystem::path& program, BytesView certificate) {
  constexpr std::size_t end_size = 8;  // the signature's length and "ZSIG"
  constexpr std::size_t largest_signature = 65'536;
  const platform::SourceFile file(program);
  if (file.size() < end_size) return false;
  const Bytes end = read_at(file, file.size() - end_size, end_size);
  ByteReader reader(end);
  const std::size_t size = reader.u32_little().value_or(0);
  if (as_text(reader.rest()) != "ZSIG" || size > largest_signature || size > file.size() - end_size) return false;
  const std::uint64_t content_size = file.size() - end_size - size;
  const Bytes signature = read_at(file, content_size, size);

  const std::uint8_t* begin = signature.data();
  const SignedData data(d2i_CMS_ContentInfo(nullptr, &begin, static_cast<long>(signature.size())));
  const Certificate signer = read_certificate(certificate);
  if (!data || !signer || OBJ_obj2nid(CMS_get0_type(data.get())) != NID_pkcs7_signed) return false;
  const Stream digests(CMS_dataInit(data.get(), BIO_new(BIO_s_null())));
  if (!digests || !feed(*digests, file, content_size)) return false;

  STACK_OF(CMS_SignerInfo)* const signatures = CMS_get0_SignerInfos(data.get());
  for (int i = 0; i < sk_CMS_SignerInfo_num(signatures); ++i) {
    CMS_SignerInfo* const info = sk_CMS_SignerInfo_value(signatures, i);
    if (CMS_SignerInfo_cert_cmp(info, signer.get()) != 0) continue;
    CMS_SignerInfo_set1_signer_cert(info, signer.get());
    if (CMS_SignerInfo_verify(info) == 1 && CMS_SignerInfo_verify_content(info, digests.get()) == 1) return true;
  }
  return false;
}

void check_update_signer(const std::filesystem::path& program) {
  const Deployment& ours = deployment();
  const Certificate certificate = read_certificate(ours.maker_certificate);
  const bool is_makers = certificate && subject_of(*certificate).find(ours.maker) != std::string::npos;
  bool is_signed = false;
  try {
    is_signed = is_makers && is_signed_with(program, ours.maker_certificate);
  } catch (const platform::FileError&) {
    throw EngineError("Cannot check the update signature");
  }
  require(is_signed, "The update is not signed by Zelto");
}

}  // namespace zelto::upkeep
