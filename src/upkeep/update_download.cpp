#include "upkeep/update_download.hpp"

#include <memory>
#include <string>
#include <system_error>

#include "async/worker.hpp"
#include "base/encoding.hpp"
#include "base/error.hpp"
#include "net/http_client.hpp"
#include "platform/file_handles.hpp"
#include "platform/files.hpp"
#include "upkeep/update_information.hpp"

namespace zelto::upkeep {
namespace {

void remove_folder(const std::filesystem::path& folder) {
  std::error_code ignored;
  std::filesystem::remove_all(folder, ignored);
}

std::string name_of(const UpdateManifest& manifest) {
  const std::string name = std::filesystem::path(manifest.file).filename();
  return name.empty() ? "update" : name;
}

/// A program on its way to the disk. It gets its name when all of it is there.
class ArrivingProgram {
public:
  explicit ArrivingProgram(const std::filesystem::path& folder) : file_(folder, {".", "arriving", ""}) {}

  void add(BytesView piece) try {
    file_.write(size_, piece);
    size_ += piece.size();
    hash_.add(piece);
  } catch (const platform::FileError&) {
    file_.discard();  // it must not keep the disk full
    throw;
  }

  bool is_complete(const UpdateManifest& manifest) const {
    return size_ == manifest.size && hash_.digest() == decode_hex_pairs<32>(manifest.sha256);
  }

  void save_as(const std::filesystem::path& program) {
    platform::UnpublishedFile file = std::move(file_);  // nobody can run it before it is closed
    file.flush();
    require(file.publish(program.filename()), "Cannot save the update");
    file.discard();
    std::filesystem::permissions(program, std::filesystem::perms::owner_all);
  }

private:
  platform::UnpublishedFile file_;
  std::uint64_t size_ = 0;
  Sha256 hash_;
};

}  // namespace

async::Awaitable<std::filesystem::path> download_update(UpdateManifest manifest, std::filesystem::path folder) {
  constexpr const char* unsaved = "Cannot save the update";
  const auto make_folder = [folder] {
    remove_folder(folder);
    platform::create_private_folder(folder);
  };
  co_await async::on_worker(make_folder, "Cannot prepare the update download");

  const net::HttpClient client({.time_limit = std::chrono::minutes(10), .connect_limit = std::chrono::seconds(15)});
  const auto url = net::Url::parse(update_download_url(manifest));
  constexpr const char* unavailable = "The update could not be downloaded";
  auto answer = co_await client.send({.url = require(url, unavailable), .largest_answer = manifest.size});
  require(answer && answer->status() < 400, unavailable);

  const auto program =
      co_await async::on_worker([folder] { return std::make_shared<ArrivingProgram>(folder); }, unsaved);
  while (true) {
    auto piece = co_await answer->next_piece();
    if (!piece) {
      const bool is_too_large = piece.error() == net::HttpFailure::too_large;
      throw EngineError(is_too_large ? "The update download is larger than announced"
                                     : "The update download was interrupted");
    }
    if (piece->empty()) break;
    co_await async::on_worker([program, piece = std::move(*piece)] { program->add(piece.bytes()); }, unsaved);
  }

  const auto save = [program, folder, manifest] {
    if (!program->is_complete(manifest)) {
      remove_folder(folder);
      throw EngineError("The downloaded update does not match its signature");
    }
    std::filesystem::path path = folder / name_of(manifest);
    program->save_as(path);
    return path;
  };
  co_return co_await async::on_worker(save, unsaved);
}

}  // namespace zelto::upkeep
