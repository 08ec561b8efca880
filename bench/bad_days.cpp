// Hours of bad days for every driver that polls: what a rule that masters share does to the lines
// that nobody thought of. Who changes such a rule compares the tables of before and behind it:
//
//     cmake --preset release && cmake --build --preset release --target bench_bad_days
//
//     bench_bad_days                  MODBUS, and all others together
//     bench_bad_days all              a row for each driver and day
//     bench_bad_days A101             the rows of this one
//     bench_bad_days A101 9 2         line 2 of its ninth day, with all that is said on it
//
// The lines come by dice that always fall alike. A value's age needs no knowledge of a protocol:
// what a point shows is taken away, and what it shows later has been read since.
#include <sys/wait.h>
#include <unistd.h>

#include <array>
#include <cstdio>
#include <cstdlib>
#include <map>
#include <optional>
#include <random>

#include "base/text/format.h"
#include "support/waitingport.h"
#include "unit/table/plant.h"

namespace {

// Plays a few hundred seconds of simulated time for each polling driver on lines with different
// troubles, and sums up how old the values are and what becomes of the orders. main() picks
// drivers and days, Play() runs each line in a child process and gets its figures back through a
// pipe, and Line holds the dice, the devices and the orders of that one run. Line::play() steps a
// simulated plant by a tenth of a second, gives orders to it, and after each step compares what
// moved, what was told and what is shown. A line must be asked applies() before it is played.
struct Day {
  const char* name;
  enum Dead { kNone, kOne, kHalf, kForTwoMinutes } dead = kNone;
  enum Trouble { kWell, kLoses, kLate, kRefuses, kFirstIsError, kDeaf } trouble = kWell;
  double plc = 0;  // outputs that a PLC writes in a second
  int atOnce = 0;  // orders
};
constexpr Day kDays[] = {
    {"all is well"},
    {"one is dead", Day::kOne},
    {"half are dead", Day::kHalf},
    {"one is off for two minutes", Day::kForTwoMinutes},
    {"answers get lost", Day::kNone, Day::kLoses},
    {"one answers too late", Day::kNone, Day::kLate},
    {"one refuses a reading", Day::kNone, Day::kRefuses},
    {"first answers are errors", Day::kNone, Day::kFirstIsError},
    {"a PLC writes", Day::kNone, Day::kWell, 4},
    {"a PLC, and one is dead", Day::kOne, Day::kWell, 4},
    {"a PLC, and answers get lost", Day::kNone, Day::kLoses, 4},
    {"a PLC writes without a pause", Day::kNone, Day::kWell, 20},
    {"forty orders at once", Day::kNone, Day::kWell, 0, 40},
    {"deaf behind each answer", Day::kNone, Day::kDeaf},
};
constexpr int kLines = 4, kManyLines = 12;     // of each day; of those with many devices
// The operator gives no orders in the last 12 seconds of a line, so that an order counted as
// failed has had its whole life to arrive.
constexpr double kLife = 12;                   // of an order, at most
// Askers below this are the operator's orders, those from it on the PLC's. A line gives at most 37
// single orders between 20 and 388 seconds, and 40 at once, so the operator's numbers stay unique.
constexpr int kOrders = 100;                   // of the operator, at most
constexpr double kSeconds = 400, kLook = 0.1;  // of a line, and between two looks
// play() multiplies these by 10 to get the number of the look, so the factor has to follow if
// kLook changes.
constexpr double kDies = 60, kIsBack = 180, kTogether = 120;  // when that happens

struct Sum {
  double total = 0, worst = 0;
  long count = 0;

  void add(double value) { add({value, value, 1}); }
  void add(const Sum& other) {
    total += other.total;
    worst = std::max(worst, other.worst);
    count += other.count;
  }
  // Without any sample the mean is 0, which looks the same in the table as a true zero.
  double mean() const { return count > 0 ? total / static_cast<double>(count) : 0; }
};

// Of the devices that are well. Times are in seconds.
struct Figures {
  Sum age;                      // of what they show
  Sum back;                     // from a device's start or return until all of it is read
  Sum moved;                    // from an order until its breaker moves
  long orders = 0, failed = 0;  // that nobody has followed
  long twice = 0, against = 0;  // breakers that moved again, and behind the word that they hadn't
  // A played line sets lines to 1, one that doesn't apply leaves 0, and Print() drops rows whose
  // sum is 0.
  long wrong = 0, lines = 0;    // values

  void add(const Figures& other) {
    age.add(other.age), back.add(other.back), moved.add(other.moved);
    orders += other.orders, failed += other.failed, twice += other.twice;
    against += other.against, wrong += other.wrong, lines += other.lines;
  }
};

// Good for one play() only: the clock, the orders and the figures aren't reset, and plant_ points
// to a local of play(), so whatever asks isWell() can run only inside it.
class Line {
 public:
  // The day has to be an element of kDays itself, not a copy, since its index is taken from its
  // address. The order of the throws matters as well: one more throw in between changes all that
  // come after it.
  Line(const LawRow& row, const Day& day, int number, FILE* talk)
      : day_(day), talk_(talk), dice_(static_cast<unsigned>(1000 * (&day - kDays) + number)) {
    gateway_ = row.with != nullptr && dice(2) == 0;
    // Gives 2 up to row.most: with 8, dice(7) is 0 to 6 and the result 2 to 8. So most must be at
    // least 2, or the dice would divide by zero.
    row_ = row.with != nullptr ? row.with(2 + dice(row.most - 1), gateway_) : row;
    if (dice(2) == 0) row_.silence = nullptr;
    usual_ = Usual(row_);
    read_.assign(row_.shows.size(), -1);
    // A device is a single digit in these strings. The bare index creates its entry, so devices
    // that have breakers but no points are known too.
    for (const char device : row_.shows + row_.controls)
      if (device != '.') devices_[device - '0'];
    for (const char device : row_.shows)
      if (device != '.') devices_[device - '0'].shows = true;

    // A PLC and the operator have breakers of their own, so each movement tells whose it was.
    std::set<int> switched;
    for (const char device : row_.controls) switched.insert(device - '0');
    // The PLC gets the lower half of the devices with breakers, rounded down: 2 of 4, 1 of 3, none
    // of a single one. The operator thus keeps at least one.
    for (const int device : switched)
      if (day.plc > 0 && 2 * plcs_.size() + 1 < switched.size()) plcs_.insert(device);
    // The spared device is one that another() passes over. Being the operator's and having
    // breakers, if there are any, it leaves someone well to take orders on days when others die.
    do spared_ = any();
    while (plcs_.contains(spared_) || (!switched.empty() && !switched.contains(spared_)));
  }

  // Keeps out days that would say nothing, and also guards play(): forty orders at once are spread
  // by a remainder of the number of controls, which must not be zero. The two minutes' absence
  // suits a single device too, as it returns.
  bool applies() const {
    const bool others =
        day_.dead == Day::kOne || day_.dead == Day::kHalf || day_.trouble == Day::kLate;
    return (!others || devices_.size() > 1) &&
           ((day_.trouble != Day::kRefuses && day_.trouble != Day::kFirstIsError) ||
            row_.refusal != nullptr) &&
           (day_.plc == 0 || !plcs_.empty()) && (day_.atOnce == 0 || !row_.controls.empty());
  }

  Figures play() {
    const double waits = std::array{0.5, 1.0, 2.0, 3.0}[dice(4)];
    const double latency = std::array{0.02, 0.05, 0.1, 0.2, 0.3}[dice(5)];
    const int retry = dice(4);
    const int loses = day_.trouble == Day::kRefuses ? 1 : 2 + dice(10);  // of 100 answers
    // From 1.0 to 3.4 times the wait: with 2 seconds and a throw of 5, the answer is 3 seconds
    // late.
    const double late = waits * (10 + dice(25)) / 10;
    // anyReading() runs a plant of its own, which is gone again before the one below is built.
    const Frame refused = day_.trouble == Day::kRefuses ? anyReading() : Frame{};
    Plant plant(row_, Plant::kWaits, retry, waits);
    plant_ = &plant;
    plant.latency = latency;
    plant.refused = refused;
    if (gateway_ && !row_.link.empty()) plant.patience = waits * (5 + dice(20)) / 10;
    if (day_.trouble == Day::kLate) late_ = another();
    plant.delays = [&, loses](int device) {
      // What is refused does harm behind a lost answer.
      const bool lost = day_.trouble == Day::kLoses || day_.trouble == Day::kRefuses;
      // A negative delay stands for a lost answer. The dice are thrown only on days that lose
      // some, so other days don't use up throws here.
      if (lost && dice(100) < loses) return -1.0;
      return device == late_ ? late : 0.0;
    };
    if (day_.trouble == Day::kDeaf) {
      plant.deaf = std::array{0.05, 0.1, 0.2}[dice(3)];
      plant.deafToAll = dice(2) == 0;
    }
    plant.firstIsError = day_.trouble == Day::kFirstIsError;
    if (talk_ != nullptr) {
      say(Format("%s, %zu devices, answers after %g s, awaited for %g s, %d repeats",
                 row_.link.empty() ? "serial" : "TCP", devices_.size(), latency, waits, retry));
      plant.said = [this](char direction, const Frame& frame) {
        say(Format("%c %s", direction, ToHex(frame.data(), frame.size()).c_str()));
      };
    }

    double nextOrder = 20, nextCycle = 20;
    // The time is computed from the count of looks instead of being summed up, so rounding errors
    // don't grow and events can be compared as whole numbers.
    for (int look = 0; now_ < kSeconds; now_ = ++look * kLook) {
      // On other days this happens at the very start; where nobody is to die, it changes nothing.
      if (look == (day_.dead == Day::kForTwoMinutes ? 10 * static_cast<int>(kDies) : 0)) die();
      if (day_.dead == Day::kForTwoMinutes && look == 10 * static_cast<int>(kIsBack)) comeBack();
      // Catches up within a look: at 20 writes a second the step is 0.05, which makes about two
      // cycles for each look.
      for (; day_.plc > 0 && now_ >= nextCycle; nextCycle += 1 / day_.plc) cycle();
      // Goes round all controls, closing in the first round and opening in the next: with 3
      // controls, orders 0 to 2 close and 3 to 5 open.
      for (int i = 0; look == 10 * static_cast<int>(kTogether) && i < day_.atOnce; ++i)
        order(i % static_cast<int>(row_.controls.size()),
              i / static_cast<int>(row_.controls.size()) % 2 == 0);
      if (now_ >= nextOrder && now_ < kSeconds - kLife && !row_.controls.empty()) {
        order(dice(static_cast<int>(row_.controls.size())), dice(2) == 0);
        nextOrder += 10 + dice(20);
      }
      plant.run(kLook);
      // Holds the last look at which the port was open, so the plant connects only after more than
      // a second without it.
      if (SioParam[0].OpenFlag == kPortOpen) closed_ = now_;
      if (now_ - closed_ > 1) plant.connect();
      // Movements come before words: if both fall into one look, a breaker that moved isn't yet
      // marked as told failed, and doesn't count as moving against the word.
      moves();
      hears();
      looks();
    }
    // A device that was never read completely counts with the time up to the end, or the worst
    // case would vanish from the figures. Where one reading is refused, that is expected and left
    // out.
    for (const auto& [device, one] : devices_)
      if (one.shows && !one.read && isWell(device) && day_.trouble != Day::kRefuses)
        figures_.back.add(now_ - one.since);
    for (const Order& one : orders_) figures_.failed += one.counts && !one.moved;
    figures_.lines = 1;
    return figures_;
  }

 private:
  struct Device {
    bool shows = false;  // it has points
    bool read = false;   // all of them, since then
    double since = 0;
  };
  struct Order {
    int device;
    double given;
    // False if the device wasn't fit to obey, so that neither its failure nor its delay is charged
    // to the driver.
    bool counts;
    bool moved = false;
    // '+' or '-' as hears() found it, 0 while nothing has been told.
    char told = 0;
  };

  // From 0 to sides - 1; sides must be above zero. The plain remainder of mt19937 gives the same
  // throws with every standard library, which its distributions don't promise.
  int dice(int sides) { return static_cast<int>(dice_() % static_cast<unsigned>(sides)); }
  int any() { return std::next(devices_.begin(), dice(std::ssize(devices_)))->first; }
  // With a single device there is no other, and the spared one itself is returned.
  int another() {
    int device = any();
    while (device == spared_ && devices_.size() > 1) device = any();
    return device;
  }
  bool isWell(int device) const { return !plant_->dead.contains(device) && device != late_; }
  void say(const std::string& text) {
    if (talk_ != nullptr) std::fprintf(talk_, "%7.2f  %s\n", now_, text.c_str());
  }

  Frame anyReading() {
    Plant plant(row_);
    plant.run(row_.starts);
    return *std::next(plant.asked.begin(), dice(std::ssize(plant.asked)));
  }

  void die() {
    // Half is rounded up, 2 of 3 or 3 of 5. With several devices this stays below their number,
    // which the loop needs, as it never draws the spared one.
    const std::size_t most = day_.dead == Day::kNone   ? 0
                             : day_.dead == Day::kHalf ? (devices_.size() + 1) / 2
                                                       : 1;
    while (plant_->dead.size() < most) plant_->dead.insert(another());
    for (const int device : plant_->dead) say(Format("device %d dies", device));
    forget();
  }
  void comeBack() {
    for (const int device : plant_->dead) say(Format("device %d is back", device));
    // Has to come before the clear, since forget() goes through the dead. It restarts their clock,
    // so the time until all is read counts from the return.
    forget();
    plant_->dead.clear();
  }
  void forget() {
    for (const int device : plant_->dead) {
      devices_[device].read = false;
      devices_[device].since = now_;
      // Without this, the time of absence would enter the age of the values.
      for (std::size_t i = 0; i < read_.size(); ++i)
        if (row_.shows[i] - '0' == device) read_[i] = -1;
    }
    // An order that hadn't moved its breaker when the device died, or was given while it was dead,
    // is no longer held against the driver.
    for (Order& one : orders_) one.counts &= one.moved || !plant_->dead.contains(one.device);
  }

  void cycle() {
    // Moves on to the next control of a PLC device, at most once round. With controls "1122" and
    // device 1 the PLC's, the index goes 1, 0, 1, 0.
    for (std::size_t i = 0; i < row_.controls.size(); ++i) {
      next_ = (next_ + 1) % static_cast<int>(row_.controls.size());
      if (plcs_.contains(row_.controls[next_] - '0')) break;
    }
    // Closes in even minutes and opens in odd ones, so the same value is written again and again
    // for a minute.
    give(next_, static_cast<int>(now_ / 60) % 2 == 0, kOrders + next_);
  }
  void order(int control, bool close) {
    const int device = row_.controls[control] - '0';
    if (plcs_.contains(device)) return;
    const Device& one = devices_[device];
    // An order counts only for a well device whose points have all been read; where a reading is
    // refused, that can't be awaited.
    const bool counts = isWell(device) && (one.read || !one.shows || day_.trouble == Day::kRefuses);
    const int number = static_cast<int>(orders_.size()) % kOrders;
    say(Format("order %d: device %d, %s", number, device, close ? "close" : "open"));
    orders_.push_back({device, now_, counts});
    figures_.orders += counts;
    give(control, close, number);
  }
  static void give(int control, bool close, int asker) {
    // An order that isn't accepted gets its "failed" at once, in the form that hears() parses,
    // such as "5-".
    if (ControlSourcePoint(0, control, close, 2, {ValidPort[iValidPortNum - 1], asker}) !=
        SendResult::kSent)
      toldToWaitingPort += std::to_string(asker) + "-";
  }

  // Devices take their orders as they come.
  void moves() {
    // Takes the list and leaves an empty one, so that no movement is looked at twice.
    for (const char each : std::exchange(plant_->operated, {})) {
      const int device = each - '0';
      if (plcs_.contains(device)) continue;
      // Finds the oldest order of the device that hasn't moved yet, either among those told failed
      // or among the rest.
      const auto find = [&](bool refused) {
        return std::ranges::find_if(orders_, [&](const Order& one) {
          return one.device == device && !one.moved && (one.told == '-') == refused;
        });
      };
      const bool dead = plant_->dead.contains(device);
      // Orders not told failed go first. If order 7 was told failed and the breaker moves, it
      // moved against the word; if it moves once more, 7 is already used up and it moved twice.
      auto one = find(false);
      if (one == orders_.end() && !dead) {
        one = find(true);
        say(one == orders_.end() ? "it moves twice" : "it moves against what was told");
        ++(one == orders_.end() ? figures_.twice : figures_.against);
      } else if (one != orders_.end() && one->counts && !dead) {
        figures_.moved.add(now_ - one->given);
      }
      if (one != orders_.end()) one->moved = true;
    }
  }
  void hears() {
    const std::string told = Told();
    // Reads pairs such as "3+102-": atoi stops at the sign, and the loop goes on behind it. A sign
    // must follow each number.
    for (std::size_t at = 0; at < told.size(); ++at) {
      const auto number = static_cast<std::size_t>(std::atoi(told.c_str() + at));
      at = told.find_first_of("+-", at);
      // The PLC's askers start at 100, beyond the operator's orders, and are passed over here.
      if (number >= orders_.size()) continue;
      orders_[number].told = told[at];
      say(Format("order %zu: %s", number, told[at] == '+' ? "done" : "failed"));
    }
  }
  void looks() {
    const std::string shows = plant_->shows();
    const SIO_PARAM_VELOX_DEF& tables = *SioParam[0].m_psVelox;
    std::set<int> unread;
    for (std::size_t i = 0; i < shows.size(); ++i) {
      const int device = row_.shows[i] - '0';
      if (shows[i] != '.' && usual_[i] != '.') {
        read_[i] = now_;
        if (shows[i] != usual_[i]) say(Format("point %zu shows %c", i + 1, shows[i]));
        // Counts looks and not points: a wrong value counts again each time it is read anew.
        figures_.wrong += shows[i] != usual_[i];
        if (row_.digitals)
          DiTable(tables)[i].DiState = 0;
        else if (row_.counters)
          PiTable(tables)[i].PiState = 0;
        else
          AiTable(tables)[i].AiState = 0;
      }
      if (usual_[i] == '.' || !isWell(device)) continue;
      // A point not yet read has no age; it holds back its device's "read" instead.
      if (read_[i] < 0)
        unread.insert(device);
      else
        figures_.age.add(now_ - read_[i]);
    }
    for (auto& [device, one] : devices_) {
      if (one.read || !one.shows || !isWell(device) || unread.contains(device)) continue;
      one.read = true;
      figures_.back.add(now_ - one.since);
    }
  }

  const Day& day_;
  FILE* const talk_;
  std::mt19937 dice_;
  LawRow row_;
  bool gateway_ = false;
  std::string usual_;
  std::vector<double> read_;  // when each point was; -1: not yet
  std::map<int, Device> devices_;
  std::set<int> plcs_;  // the devices that it writes to
  int spared_ = 0, late_ = -1, next_ = 0;
  Plant* plant_ = nullptr;
  double now_ = 0, closed_ = 0;
  std::vector<Order> orders_;
  Figures figures_;
};

// In a process of its own, so that it goes the same way alone.
Figures Play(const LawRow& row, const Day& day, int number, bool talks) {
  // Text still in the buffer would be copied by the fork and printed a second time by the child.
  std::fflush(stdout);
  int ends[2];
  if (::pipe(ends) != 0) std::abort();
  if (::fork() == 0) {
    // Duplicated before stdout goes to /dev/null, so the talk gets out while whatever else is
    // printed disappears.
    FILE* const talk = ::fdopen(::dup(STDOUT_FILENO), "w");
    if (!std::freopen("/dev/null", "w", stdout) || !std::freopen("/dev/null", "w", stderr))
      std::abort();
    Figures figures;
    if (Line line(row, day, number, talks ? talk : nullptr); line.applies()) figures = line.play();
    // _exit() doesn't flush streams, so the talk has to be closed by hand.
    std::fclose(talk);
    // The bytes go over as they are, so Figures may hold plain numbers only, no strings or
    // pointers.
    const bool whole = ::write(ends[1], &figures, sizeof figures) == sizeof figures;
    ::_exit(whole ? 0 : 1);
  }
  ::close(ends[1]);
  Figures figures;
  // Once the parent has closed its own writing end, a child that dies early makes this return 0
  // instead of waiting forever.
  const bool whole = ::read(ends[0], &figures, sizeof figures) == sizeof figures;
  ::close(ends[0]);
  ::wait(nullptr);
  if (!whole) {
    std::printf("%s: line %d of \"%s\" has crashed\n", row.protocol.c_str(), number, day.name);
    std::exit(1);
  }
  return figures;
}

void Print(const std::string& who, const Day& day, const Figures& of) {
  if (of.lines == 0) return;
  std::printf("%-17s %-29s %6.1f %5.0f %6.0f %8.1f %5.0f %5ld /%4ld %5ld %5ld %6ld\n", who.c_str(),
              day.name, of.age.mean(), of.age.worst, of.back.worst, of.moved.mean(), of.moved.worst,
              of.failed, of.orders, of.twice, of.against, of.wrong);
}

}  // namespace

int main(int count, char** words) {
  const std::string who = count > 1 ? words[1] : "";
  std::vector<LawRow> rows = LawRows();
  std::erase_if(rows, [](const LawRow& row) { return row.addressee == nullptr; });
  std::ranges::sort(rows, {}, &LawRow::protocol);
  if (count > 3) {
    // The day is clamped to the table, so 0 or a word that is no number means the first one.
    const Day& day =
        kDays[std::clamp(std::atoi(words[2]), 1, static_cast<int>(std::size(kDays))) - 1];
    Print(who, day, Play(LawRowOf(who), day, std::atoi(words[3]), true));
    return 0;
  }
  std::printf(
      "%47s  age of values   read  breaker moves   orders    moved      wrong\n"
      "%47s    mean worst  after   after worst  failed      twice against values\n",
      "", "");
  const std::string others = "all others";
  std::map<std::string, std::array<Figures, std::size(kDays)>> groups;
  for (const LawRow& row : rows) {
    if (!who.empty() && who != "all" && who != row.protocol) continue;
    // With an argument each driver is its own group and is printed as soon as it is done; without
    // one, the sums follow at the end.
    const std::string& group = !who.empty() || row.protocol == "MODBUS" ? row.protocol : others;
    for (std::size_t day = 0; day < std::size(kDays); ++day) {
      Figures figures;
      for (int line = 1; line <= (row.with != nullptr ? kManyLines : kLines); ++line)
        figures.add(Play(row, kDays[day], line, false));
      groups[group][day].add(figures);
      if (!who.empty()) Print(group, kDays[day], figures);
    }
  }
  for (const std::string& group : {std::string("MODBUS"), others})
    for (std::size_t day = 0; who.empty() && day < std::size(kDays); ++day)
      Print(group, kDays[day], groups[group][day]);
}
