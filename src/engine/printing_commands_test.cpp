/*
 * Runs the printing commands against shell scripts that carry the names lpstat, lp and xdg-open.
 * The cache folder lies below the test's own home, and documents are put there by the same
 * function that stores received ones. The scripts for lp and xdg-open note their name and
 * arguments in one file, which shows what was started and in which order. Other tests offer paths
 * that must be refused and read the printer status from the way lpstat ends.
 */
#include <fmt/format.h>

#include "engine/engine_test.hpp"
#include "features/printing/received_print_job.hpp"

namespace zelto::engine {
namespace {

namespace fs = std::filesystem;

class PrintingCommands : public TestEngine {
protected:
  PrintingCommands() { ::setenv("XDG_CACHE_HOME", (home_ / "cache").c_str(), 1); }
  // The environment belongs to the whole process, so the variable must not outlast the test.
  ~PrintingCommands() override { ::unsetenv("XDG_CACHE_HOME"); }

  Result print(const std::string& path, bool open) const {
    return call("print_job", fmt::format(R"({{"path":"{}","open":{}}})", path, open).c_str());
  }

  /// A program that puts down what it was given.
  void add_witness(const std::string& name, int exit_code) const {
    // Appending keeps the order of two programs visible. The line is written before the exit, so a
    // program that fails is seen as well.
    add_program(name, fmt::format("echo {} \"$@\" >>'{}'\nexit {}\n", name, (home_ / "done").string(), exit_code));
  }
};

TEST_F(PrintingCommands, print_or_open_a_document_that_was_received) {
  const std::string path = features::store_received_print_job(as_bytes("%PDF it's"));
  // Each row sets what lpstat prints and how lp and xdg-open end. In "no printer" lp ends with 1,
  // so xdg-open follows and both lines appear. In "would come back" the usual printer is
  // Zelto_Remote_Printer itself, so lp is not started even though it would succeed.
  const struct {
    const char* name;
    const char* usual_printer;
    int lp, xdg_open;  // how they end
    bool open;
    Result result;
    std::string done;
  } cases[] = {
      {"printed", "system default destination: Office", 0, 0, false, {0, R"("printed")"}, "lp P\n"},
      {"no printer", "no system default destination", 1, 0, false, {0, R"("opened")"}, "lp P\nxdg-open P\n"},
      {"would come back", "destination : Zelto_Remote_Printer", 0, 0, false, {0, R"("opened")"}, "xdg-open P\n"},
      {"opened", "", 0, 0, true, {0, R"("opened")"}, "xdg-open P\n"},
      {"not opened", "", 0, 1, true, {1, "The print job could not be opened"}, "xdg-open P\n"},
      {"neither", "", 1, 1, false, {1, "The print job could not be opened"}, "lp P\nxdg-open P\n"},
  };
  for (const auto& [name, usual_printer, lp, xdg_open, open, result, done] : cases) {
    SCOPED_TRACE(name);
    // The scripts append, so lines of the previous row would otherwise count for this one.
    fs::remove(home_ / "done");
    add_program("lpstat", fmt::format("echo '{}'\n", usual_printer));
    add_witness("lp", lp);
    add_witness("xdg-open", xdg_open);
    EXPECT_EQ(print(path, open), result);
    std::string seen = content(home_ / "done");
    // The stored path differs from run to run, so each occurrence becomes P before the comparison.
    for (std::size_t at; (at = seen.find(path)) != seen.npos;) seen.replace(at, path.size(), "P");
    EXPECT_EQ(seen, done);
  }
}

TEST_F(PrintingCommands, take_nothing_from_elsewhere) {
  const std::string path = features::store_received_print_job(as_bytes("%PDF"));
  const fs::path folder = fs::path(path).parent_path();
  fs::copy(path, home_ / "other.pdf");
  fs::copy(path, folder / "other.PDF");
  fs::create_symlink(home_ / "other.pdf", folder / "link.pdf");
  fs::create_directory(folder / "folder.pdf");
  // The copies, the link and the folder exist, so being there is not enough. A path with ".." in
  // it is refused even where it leads back to the stored document.
  for (const fs::path& refused :
       {home_ / "other.pdf", folder / "other.PDF", folder / "link.pdf", folder / "folder.pdf", folder / "none.pdf",
        folder / ".." / "Print" / fs::path(path).filename(), fs::path("other.pdf"), fs::path()}) {
    for (const bool open : {true, false}) {
      EXPECT_EQ(print(refused, open), Result(1, "This print job is no longer available")) << refused;
    }
  }
  EXPECT_EQ(call("print_job", R"({"open":true})"), Result(1, "Missing or invalid argument: path"));
  EXPECT_EQ(call("print_job", R"({"path":"x"})"), Result(1, "Missing or invalid argument: open"));
}

TEST_F(PrintingCommands, tell_whether_there_is_a_printer_for_viewers) {
  // This script succeeds only for exactly these arguments, so "installed" also proves that the
  // right printer was asked for.
  add_program("lpstat", "[ \"$*\" = '-p Zelto_Remote_Printer' ]");
  EXPECT_EQ(call("remote_printing_status"), Result(0, R"({"installed":true,"supported":true})"));
  add_program("lpstat", "exit 1");
  EXPECT_EQ(call("remote_printing_status"), Result(0, R"({"installed":false,"supported":true})"));
}

}  // namespace
}  // namespace zelto::engine
