/*
 * Carries documents from the printer's spool folder to the viewer through the SpooledPrintJobs of
 * the session, which two coroutines share. One polls the folder on a blocking thread and queues
 * what it finds; the other sends from that queue while its connection has the turn. Both return at
 * once when the session's facts say is_colleague or the peer does not announce print.
 */
#include "features/printing/host_printing.hpp"

#include <chrono>

#include "async/blocking.hpp"
#include "features/printing/spooled_print_jobs.hpp"
#include "platform/message.hpp"
#include "wire/control_words.hpp"

namespace zelto::features {
namespace {

using namespace std::chrono_literals;
using session::LiveConnection;

constexpr TransferKind print_transfer{wire::print_prefix, "Print job transport closed"};
/// A job that takes longer would never come to its end: connections are replaced, and then it begins anew.
constexpr Duration longest_transfer = 10min;

bool takes_print_jobs(const LiveConnection& connection) {
  return !connection.session->facts.is_colleague && connection.peer_can("print");
}

}  // namespace

async::Awaitable<> watch_print_spool(LiveConnection connection) {
  constexpr Duration between_looks = 700ms;
  if (!takes_print_jobs(connection)) co_return;
  const auto jobs = connection.session->part<SpooledPrintJobs>();
  // Runs again on each new connection, but clears the folder just once in a session, so jobs
  // printed during a reconnect are kept.
  co_await async::blocking([jobs] { jobs->begin(); });
  while (true) {
    co_await async::blocking([jobs] { jobs->look(); });
    co_await async::sleep_for(between_looks);
  }
}

async::Awaitable<> send_print_jobs(LiveConnection connection) {
  constexpr Duration longest_way = 5s;  // of a piece that has to be sent again
  if (!takes_print_jobs(connection)) co_return;
  const auto jobs = connection.session->part<SpooledPrintJobs>();
  const auto place = session::ConnectionTurns::enter(jobs);
  const auto is_in_turn = [&] { return jobs->turn() == place->number(); };
  auto turns = jobs->turns();
  auto arrivals = jobs->arrivals();
  while (true) {
    while (co_await async::take(turns) != place->number()) {
    }
    // What the previous connection sent may have been lost with it, so it counts as unsent again.
    jobs->send_again();
    while (is_in_turn()) {
      // A viewer heard more than 5 s after a job went out has it: if the last record came at 12 s,
      // jobs sent before 7 s are forgotten.
      jobs->forget_sent_before(connection.records->last_received() - longest_way);
      if (const SpooledPrintJobs::Job job = jobs->next()) {
        const Transfer transfer{job->transaction, job->content, longest_transfer, 120s, print_transfer};
        if (co_await send_transfer(connection, transfer, is_in_turn)) {
          jobs->note_sent(*job, SteadyClock::now());
        } else if (is_in_turn()) {
          // A transfer that fails after the turn has passed on leaves its job queued for the newer
          // connection.
          jobs->drop(*job);
          platform::write_message(stderr, "print job dropped: Print job transmission timed out");
        }
      } else {
        // The second's limit lets the loop check the turn and forget old jobs even when nothing is
        // printed.
        co_await async::race(arrivals, async::after(1s));
      }
    }
  }
}

}  // namespace zelto::features
