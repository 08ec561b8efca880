// Hours of bad days for documents that exist only once: what the rule of the outbox
// (drivers/cloud/mqtt_pubsub/outbox.h) does above brokers that nobody thought of. Who changes it
// compares the tables of before and behind it:
//
//     bench_bad_brokers               a row for each day
//     bench_bad_brokers 9             this one
//     bench_bad_brokers 9 2           line 2 of it, with all that happens on it
#include <cstdlib>

#include "base/paths.h"
#include "records/state.h"
#include "unit/drivers/cloud/mqtt_pubsub/badbroker.h"

using namespace badbroker;

int main(int count, char** words) {
  SetPathRoot("/dev/null");  // no log
  SioParam[0].iForceSendFlag = 1;
  const int only = count > 1 ? std::atoi(words[1]) : 0, line = count > 2 ? std::atoi(words[2]) : 0;
  std::printf(
      "%34s                                  last word old    not taken\n"
      "%34s documents   lost  latest   twice  times    for  documents  copies  connections\n",
      "", "");
  for (int day = 1; day <= static_cast<int>(std::size(kDays)); ++day) {
    if (only != 0 && only != day) continue;
    Figures all;
    for (int i = 1; i <= 20; ++i)
      if (line == 0 || line == i) all.add(Line(kDays[day - 1], i, 2 * 3600, 600, line != 0).play());
    std::printf("%-34s %9ld %6ld %7.0f %7ld %6ld %6.0f  %9ld %7ld  %11ld\n", kDays[day - 1].name,
                all.documents, all.lost, all.latest, all.twice, all.stale, all.stalest, all.others,
                all.inVain, all.ends);
    std::fflush(stdout);
  }
}
