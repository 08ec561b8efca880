/*
 * Exercises the IEC 61850 client from its settings line to the events that masters hear. The
 * simpler tests put values and reports straight into a Client on a bench; the others use AtBay,
 * which joins the port to a simulated IED and carries their messages to and fro by hand. Time is a
 * test clock, so minutes or years pass at once. Events are caught by the global hook
 * Upward.SetSoeData_EX, whose lambdas capture nothing and therefore write to static variables.
 * Each test empties the hook again when it has heard enough.
 */
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

#include <filesystem>

#include "base/bytes.h"
#include "base/lock.h"
#include "base/paths.h"
#include "base/time/xtime.h"
#include "drivers/bridges/iec61850/client/port.h"
#include "point/pointimage.h"
#include "point/tables.h"
#include "records/upward.h"
#include "relay.h"
#include "route/commands.h"
#include "support/portbench.h"
#include "unit/stacks/mms/bay.h"

namespace iec61850 {
namespace {

// A protocol line of the items at these places, from 1.
std::string Line(const std::map<int, std::string>& items) {
  // Places that aren't in the map stay empty, so {1: a, 3: b} gives "a,,b,end". The map must hold
  // something, for its last key is read; Port() sees to that with items 1 and 2.
  std::string line;
  for (int place = 1; place <= items.rbegin()->first; ++place)
    line += (items.contains(place) ? items.at(place) : "") + ',';
  return line + "end";
}

BenchPort Port(std::map<int, std::string> items = {}) {
  // insert() leaves a key that is there already, so a test that gives item 2 keeps its own IED
  // name.
  items.insert({{1, "relay.cid"}, {2, "IED1"}});
  // The names go to the points in turn, analogs first: the third one feeds analog 2, the fourth
  // digital 0 and the fifth digital 1. The controls have no names of their own here; the orders
  // below show control 1 at the object of the fourth name and control 2 at that of the fifth.
  return {.protocol = "IEC61850CLIENT",
          .settings = Line(items),
          .analogs = 3,
          .digitals = 2,
          .counters = 0,
          .controls = 2,
          .setpoints = 0,
          .names =
              "$PROT$XCBR1$MX$Amp$mag$f,PROT$XCBR1,IED1$PROT$XCBR1$MX$Amp.mag.f,"
              "IED1$PROT$XCBR1$ST$Pos.stVal,IED1$PROT$LLN0$CO$LEDRs$Oper$ctlVal"};
}

// The order of the members matters. The bench has to open the ports before the lock is taken and
// the port is looked up, and when all is torn down in reverse, the lock is given back before the
// bench closes them.
struct Client {
  explicit Client(std::vector<BenchPort> ports)
      : bench(std::move(ports), {{"relay.cid", kRelay}}) {}

  PortBench bench;
  VeloxLock lock;  // the driver's thread stands still
  ClientPort& port = *PortOf<ClientPort>(0);
};

TEST(Iec61850Client, ItemsKeepTheirPlaces) {
  const Client client({Port({{7, "1 3 9999 23"},
                             {8, "23"},
                             {9, "0000002"},
                             {19, "backend1"},
                             {30, "70000"},
                             {50, "0.5"},
                             {55, "3 0 7 -1 12"}}),
                       Port({{2, "IED2"}}), Port()});
  EXPECT_EQ(client.port.remote_servername, "TREVA");
  // The item is kept in 16 bits: 70000 - 65536 = 4464.
  EXPECT_EQ(client.port.default_data_poll_time, 4464);
  EXPECT_EQ(client.port.getfixdataduration, 0.5);
  // 0 and -1 are no numbers of a block instance and are dropped.
  EXPECT_EQ(client.port.ForbidlistOfReportControlBlockInstanstList, (std::vector{3, 7, 12}));
  const Route& route = client.port.m_psDevices[0].route;
  EXPECT_EQ(route.port, 102);
  // This is the encoding of an object identifier. Its first two numbers share a byte, 1 * 40 + 3 =
  // 0x2B, and 9999 = 78 * 128 + 15 takes two, 0x4E with the continuation bit (0xCE) and 0x0F.
  EXPECT_EQ(route.terms.remote.title, (mms::Buffer{0x2B, 0xCE, 0x0F, 23}));
  EXPECT_EQ(route.terms.remote.presentation, (mms::Buffer{0, 0, 0, 2}));
  // An IED whose blocks tell everything is asked now and then whether it is there.
  for (const int commid : {0, 2}) EXPECT_EQ(PortOf<ClientPort>(commid)->hearttime, 30);
  // The index counts the ports before this one that have the same IED. Port 1 is alone with IED2,
  // while port 2 shares IED1 with port 0.
  EXPECT_EQ(SioParam[1].m_psVelox->m_pSameDeviceIdx, 0);
  EXPECT_EQ(SioParam[2].m_psVelox->m_pSameDeviceIdx, 1);
}

TEST(Iec61850Client, AControlGoesToItsOwnObjectInItsOwnDirection) {
  Client client({Port()});
  // The link counts as up though no connection is behind it. It is taken back at the end, before
  // the bench closes the port.
  client.port.current().up = true;
  const struct {
    int control, operation;
    const char* object;
    int value;
  } cases[] = {{1, 1, "XCBR1$CO$Pos", 1}, {1, 2, "XCBR1$CO$Pos", 0}, {2, 2, "LLN0$CO$LEDRs", 1}};
  for (const auto& [control, operation, object, value] : cases) {
    // Step 1 selects and step 7 operates. Operation 1 writes a 1 to the breaker and operation 2 a
    // 0, but the LEDs' reset gets a 1 from operation 2, since it knows no other direction.
    for (const int step : {1, 7}) {
      YKYT_PARAM order{step, control, operation, kTowardsDevice};
      SendYkYtCommand2(0, &order);
    }
    ASSERT_EQ(client.port.dblYkYtParam.size(), 1U);  // the selection operates nothing
    // The exchange also empties the queue, so the size of 1 holds for the next case, too.
    const YKYTPARAM_INFO queued = std::exchange(client.port.dblYkYtParam, {}).front();
    EXPECT_EQ(queued.object->fullName().item, object);
    EXPECT_EQ(queued.write_val, value);
  }
  client.port.current().up = false;
}

TEST(Iec61850Client, BlocksWithoutADataSetAreNamed) {
  using Names = std::vector<std::string>;
  // Item 42 brings the buffered blocks in, and without it the third port has none. Item 37 takes
  // the instance number from brcbA and leaves brcbB01 as it is.
  const Client client({Port({{42, "1"}}), Port({{37, "1"}, {42, "1"}}), Port()});
  const auto names = [](int port) {
    return PortOf<ClientPort>(port)->szReportDef.dblBufferedReportName;
  };
  EXPECT_EQ(names(0), (Names{"IED1PROT/LLN0$BR$brcbB01", "IED1PROT/LLN0$BR$brcbA01"}));
  EXPECT_EQ(names(1), (Names{"IED1PROT/LLN0$BR$brcbB01", "IED1PROT/LLN0$BR$brcbA"}));
  EXPECT_EQ(names(2), Names{});
  EXPECT_EQ(client.port.szReportDef.dblUnBufferedReportName, Names{});
  EXPECT_EQ(GetFirstRcbPoint(client.port)->name, "urcbA");
}

TEST(Iec61850Client, RowsCanBeNumberedByTheirClasses) {
  Client client({Port()});
  // Once all rows are valid, they are numbered within their class from 0, whatever places their
  // names gave them.
  for (ALLDATAVALUE& row : client.port.szAllDataValue) row.intPointValid = true;
  RefreshValidDataValueNo(0, &client.port);
  EXPECT_EQ(client.bench.analog(0), 1.5F);  // by its name it feeds analog 2
  EXPECT_EQ(client.bench.digital(0), 1);
}

TEST(Iec61850Client, ADoublePointIsValidInItsTwoPositionsOnly) {
  Client client({Port({{38, "8"}})});
  mms::Node& object = *Reference("IED1$PROT$XCBR1$ST$Pos").in(*client.port.remote_vmd_ctrl);
  const struct {
    int position;
    std::uint32_t quality;
    int status, valid;
  } cases[] = {{1, 0, 0, 1}, {0, 0, 0, 0}, {2, 0, 1, 1}, {3, 0, 1, 0}, {1, mms::kInvalid, 1, 0}};
  // One client takes all cases, so each builds on the one before. Position 0 drops the validity
  // and leaves the status at 0; position 2 closes; position 3 and then a 1 of invalid quality both
  // leave the status at 1 but not valid.
  for (const auto& [position, quality, status, valid] : cases) {
    Deliver(client.port,
            {{object.child("stVal"), object.child("stVal")->holding(position)},
             {object.child("q"), mms::Bits(quality, mms::kQualityBits)},
             {object.child("t"), mms::UtcTime(1709280000.25)}},  // 08:00 UTC
            From::kReport);
    EXPECT_EQ(client.bench.di(0).Status, status) << position;
    EXPECT_EQ(client.bench.di(0).DiState, valid) << position;
  }
  // SoeTime[1] is the time of the last closing, which only the third case gave. Item 38 adds 8
  // hours to 08:00 UTC.
  const DAY_TIME closed = client.bench.di(0).SoeTime[1];
  EXPECT_EQ(closed.Hour, 16);
  EXPECT_EQ(closed.mSec, 250);
}

// Behind an outage it is read while the block still tells what has happened meanwhile.
TEST(Iec61850Client, AReadStateTakesNoEventFromItsReport) {
  Client client({Port()});
  mms::Node& object = *Reference("IED1$PROT$XCBR1$ST$Pos").in(*client.port.remote_vmd_ctrl);
  const auto deliver = [&](int position, int second, From from) {
    Deliver(client.port,
            {{object.child("stVal"), object.child("stVal")->holding(position)},
             {object.child("q"), mms::Bits(0, mms::kQualityBits)},
             {object.child("t"), mms::UtcTime(1709280000.0 + second)}},
            from);
    // The seconds of the last closing, whatever was delivered just now.
    return int{client.bench.di(0).SoeTime[1].Sec};
  };
  deliver(1, 0, From::kRead);
  // From here on a block is responsible for these rows. The read below may move the state to
  // closed but must not stamp its 30 seconds as the event's time, or the report's closing at 10
  // seconds would look like an old one and be lost.
  for (ALLDATAVALUE& row : client.port.szAllDataValue) row.reported = row.interrogated = true;
  deliver(2, 30, From::kRead);  // it has closed twice
  EXPECT_EQ(client.bench.digital(0), 1);
  EXPECT_EQ(deliver(2, 10, From::kReport), 10);
  deliver(1, 20, From::kReport);
  EXPECT_EQ(deliver(2, 30, From::kReport), 30);
}

// Behind a start the states are read first, and then the block tells what it has kept. A later
// change of the data object, such as the breaker's selection, is no news of the state. Nor is what
// the IED itself has read first: its quality changes with it, or it stood between its positions.
TEST(Iec61850Client, ATripThatABlockHasKeptIsAnEventThoughItsStateWasRead) {
  // None of these is a breaker's position. kUnknown is read as 0 with an invalid quality and
  // kBetween as 0 with a good one, while kLost isn't delivered at all but ends the link between
  // two reports.
  constexpr int kLost = -2, kUnknown = -1, kBetween = 0;
  constexpr std::uint32_t kFirst = mms::kDataChange | mms::kQualityChange;
  struct Told {
    int position;
    std::uint32_t reason;
    double since = 0;  // seconds
  };
  // An event of 0 is an opening, 1 a closing. In the first case 1 was read, and the block's data
  // change to the same 1 still has to give the event 0, while the interrogation behind it adds
  // nothing. Sixty seconds after the block was enabled, the same change is no longer news, except
  // for a point that had no valid state until then.
  const struct {
    const char* what;
    int read;
    std::vector<Told> reports;
    std::vector<int> events;
    double now = 0;      // seconds since the block was enabled; it has no interrogation
    bool fresh = false;  // nor a buffer
  } cases[] = {
      {"kept", 1, {{1, mms::kDataChange}, {1, mms::kInterrogation}}, {0}},
      {"kept, with its reclosure", 2, {{1, mms::kDataChange}, {2, mms::kDataChange}}, {0, 1}},
      {"none", 1, {{1, mms::kInterrogation}, {1, mms::kDataChange}, {2, mms::kDataChange}}, {1}},
      {"its quality only", 1, {{1, mms::kQualityChange}}, {}},
      {"much later", 1, {{1, mms::kDataChange}}, {}, 60},
      {"the IED's first reading", 1, {{1, kFirst}}, {}},
      {"its first reading, then a trip", 1, {{2, kFirst}, {1, mms::kDataChange}}, {0}},
      {"an old interrogation, then a trip",
       1,
       {{2, mms::kInterrogation}, {1, mms::kDataChange}},
       {0}},
      {"by an IED that gives no reasons", 2, {{1, 0}, {2, 0}}, {0, 1}},
      {"of a point that the IED didn't know", kUnknown, {{1, mms::kDataChange}}, {0}},
      {"the same, much later", kUnknown, {{1, mms::kDataChange}}, {0}, 60},
      {"the first reading of such a point", kUnknown, {{1, kFirst}}, {}},
      {"heard of behind the IED's first reading", 1, {{1, kFirst}, {1, mms::kDataChange, -5}}, {0}},
      {"the same, much later", kUnknown, {{1, kFirst}, {1, mms::kDataChange, -5}}, {0}, 60},
      {"an IED that starts anew, with no clock yet",
       kUnknown,
       {{1, kFirst}, {kLost, 0}, {1, mms::kDataChange, -1e9}},
       {},
       60},
      {"a selection then", kUnknown, {{1, kFirst}, {1, mms::kDataChange}}, {}, 60},
      {"one that had no position yet",
       kBetween,
       {{1, mms::kDataChange}, {2, mms::kDataChange}},
       {1}},
      {"back from an outage, much later", 1, {{2, kFirst}}, {1}, 60},
      {"the same, kept while the link was lost", 1, {{kLost, 0}, {2, kFirst}}, {1}, 60},
      {"the same, by a block that keeps nothing", 1, {{2, kFirst}}, {1}, 0, true},
      {"an older one behind it", 1, {{2, mms::kDataChange, 9}, {2, mms::kDataChange, 5}}, {1}}};
  for (const auto& [what, read, reports, events, now, fresh] : cases) {
    Client client({Port()});
    static std::vector<int> told;
    told.clear();
    Upward.SetSoeData_EX = [](int, const SOE_DEF* event) { told.push_back(event->bStatus); };
    mms::Node& object = *Reference("IED1$PROT$XCBR1$ST$Pos").in(*client.port.remote_vmd_ctrl);
    // The subscription is made by hand. Reports find it by the id "r", and item 0 of a report is
    // the first of its members.
    client.port.session.subscriptions = {
        {.block = nullptr, .id = "r", .dataSet = "", .members = {&object}, .fresh = fresh}};
    // Puts position, quality and time into the client's own model and gives the whole object as a
    // report would carry it. The negative markers become 0 here, and only kUnknown makes the
    // quality invalid.
    const auto take = [&](int position, double since = 0) {
      object.child("stVal")->value = object.child("stVal")->holding(std::max(position, 0));
      object.child("q")->value =
          mms::Bits(position == kUnknown ? mms::kInvalid : 0, mms::kQualityBits);
      object.child("t")->value = mms::UtcTime(1709280000.25 + since);
      return object.encoded();
    };
    take(read);
    client.port.now = now;
    // Two polls give the same state, without its time. The second must not pass for something that
    // happened.
    for (int polls = 0; polls < 2; ++polls)
      Deliver(client.port,
              {{object.child("stVal"), object.child("stVal")->value},
               {object.child("q"), object.child("q")->value}},
              From::kRead);
    for (ALLDATAVALUE& row : client.port.szAllDataValue) row.reported = true;
    for (const auto& [position, reason, since] : reports) {
      if (position == kLost) {
        GiveUpReports(client.port);
        // The block counts as enabled anew after the loss, so the seconds since then start from
        // zero.
        client.port.session.subscriptions.front().enabledAt = now;
        continue;
      }
      const mms::Buffer value = take(position, since);
      TakeReport(client.port, {.id = "r", .members = 1, .items = {{0, mms::Parse(value), reason}}});
    }
    Upward = {};
    EXPECT_EQ(told, events) << what;
  }
}

// A buffered block tells by its buffer time later what an unbuffered one has told: here of a failed
// reclosing, and of a protection signal that drops out for a moment.
TEST(Iec61850Client, WhatHappensLastStandsThoughTwoBlocksTellIt) {
  struct Told {
    const char* block;
    int value, milliseconds;
  };
  const struct {
    const char *object, *attribute;
    std::vector<Told> reports;
    // Each event overwrites the one before, so only the last is compared. In the second case the
    // buffered block still tells the 0 of 100 ms after the 1 of 150 ms is known; neither the event
    // nor the digital may end there.
    std::pair<int, int> last;  // with its milliseconds
  } cases[] = {{"Pos",
                "stVal",
                {{"at once", mms::kPositionOn, 0},
                 {"buffered", mms::kPositionOn, 0},
                 {"at once", mms::kPositionOff, 100},
                 {"at once", mms::kPositionOn, 450},
                 {"buffered", mms::kPositionOff, 100},
                 {"at once", mms::kPositionOff, 550},
                 {"buffered", mms::kPositionOn, 450},
                 {"buffered", mms::kPositionOff, 550}},
                {0, 550}},
               {"Str",
                "general",
                {{"at once", 1, 0},
                 {"buffered", 1, 0},
                 {"at once", 0, 100},
                 {"at once", 1, 150},
                 {"buffered", 0, 100},
                 {"buffered", 1, 150}},
                {1, 150}}};
  for (const auto& [name, attribute, reports, last] : cases) {
    BenchPort line = Port();
    // Three empty names leave the analogs without a source, so the attribute feeds digital 0.
    line.names = std::string(",,,IED1$PROT$XCBR1$ST$") + name + '.' + attribute;
    Client client({line});
    mms::Node& object =
        *Reference(std::string("IED1$PROT$XCBR1$ST$") + name).in(*client.port.remote_vmd_ctrl);
    client.port.session.subscriptions = {
        {.block = nullptr, .id = "buffered", .dataSet = "", .members = {&object}},
        {.block = nullptr, .id = "at once", .dataSet = "", .members = {&object}, .fresh = true}};
    static std::pair<int, int> told;
    Upward.SetSoeData_EX = [](int, const SOE_DEF* event) {
      told = {event->bStatus, event->SoeTime.mSec};
    };
    for (const auto& [block, value, milliseconds] : reports) {
      object.child(attribute)->value = object.child(attribute)->holding(value);
      object.child("q")->value = mms::Bits(0, mms::kQualityBits);
      object.child("t")->value = mms::UtcTime(1709280000 + milliseconds / 1000.0);
      const mms::Buffer report = object.encoded();
      TakeReport(client.port,
                 {.id = block, .members = 1, .items = {{0, mms::Parse(report), mms::kDataChange}}});
    }
    Upward = {};
    EXPECT_EQ(told, last) << name;
    EXPECT_EQ(client.bench.digital(0), last.first) << name;
  }
}

// An IED that refuses whatever has `refused` in its name.
struct Ied : mms::Bay {
  using mms::Bay::Bay;

  std::size_t mostMembers = 100;     // of a data set that a client defines
  int definitions = 0, busyFor = 0;  // so many it refuses
  std::set<std::string> sets;        // that clients have defined since it was switched on
  std::optional<std::string> refused;
  bool knows = true, wholly = false;  // what it refuses; together with all that is asked beside it
  std::vector<std::string> asked;
  bool slow = false;
  std::deque<std::function<void()>> answers;  // of a slow one: each takes a second

  // The answer is removed only after its call, so that it exists for as long as it runs.
  void giveAnswer() {
    if (answers.empty()) return;
    answers.front()();
    answers.pop_front();
  }
  // Takes the data sets from all three blocks, so that the client has nothing to enable and has to
  // read.
  void reportNothing() {
    for (const char* block : {"BR$brcbPos01", "BR$brcbPos02", "RP$urcbMeas01"})
      model->find(mms::InBay(std::string("LLN0$") + block + "$DatSet"))->value =
          mms::Text(mms::kVisible, "");
  }
  // True means that the request has been answered here, false leaves it to the bay's own server.
  // Definitions are refused by size or number, then sets that the IED has lost, and last whatever
  // `refused` names. Reads are always answered here, so `asked` has every variable that a client
  // has read.
  bool passOn(const std::shared_ptr<mms::Peer>&, const mms::Element& service,
              const mms::OnReply& answer) override {
    constexpr int kNonExistent = 2, kDenied = 3, kNoCapability = 4;
    const bool reads = service.tag == mms::kRead;
    const std::string set = reads ? "" : mms::Name::Read(service.at(0)).item;
    if (service.tag == mms::kDefineList) {
      ++definitions;
      // busyFor is counted down only for a definition that is small enough. With 4, the first four
      // of these are refused and the fifth goes through.
      if (service.at(1).children().size() > mostMembers || busyFor-- > 0) {
        answer(mms::Reply::Error(mms::kResourceError, kNoCapability));
        return true;
      }
      sets.insert(set);
    }
    if (!reads && service.tag != mms::kGetListAttributes) return false;
    // Names that begin like this are the sets that clients define. One that isn't in `sets` is
    // gone, as behind a loss of power, although the model may still have it.
    if (set.starts_with("LLN0$d") && !sets.contains(set)) {
      answer(mms::Reply::Error(mms::kAccessError, kNonExistent));
      return true;
    }
    bool refuses = false;
    mms::Buffer values;
    // One refusal among several variables is remembered for the whole request, since a `wholly`
    // refusing IED then answers none of them.
    const auto take = [&](const mms::Name& name) {
      asked.push_back(name.item);
      const bool refusesThis = refused && name.item.find(*refused) != std::string::npos;
      refuses |= refusesThis;
      return refusesThis;
    };
    if (!reads) take(mms::Name::Read(service.at(0)));
    for (const mms::Element& variable : mms::AccessOf(service).children())
      if (reads)
        mms::Append(values, take(mms::Name::OfVariable(variable))
                                ? mms::ResultOf(knows ? mms::Access::kUnavailable
                                                      : mms::Access::kNoSuchObject)
                                : model->find(variable)->encoded());
    if (!reads && !refuses) return false;
    // A refused request for attributes is always an error as a whole. A read is one only if
    // `wholly` is set; otherwise the error stands in the place of its variable, between the values
    // of the others.
    const mms::Reply reply =
        refuses && (wholly || !reads)
            ? mms::Reply::Error(mms::kAccessError, knows ? kDenied : kNonExistent)
            : mms::Reply::Answer(mms::Wrap(mms::kRead, {mms::Wrap(0xA1, {values})}));
    answers.push_back([answer, reply] { answer(reply); });
    // An IED that isn't slow answers within the request. The answers of a slow one wait for
    // serve(), which gives one each second.
    if (!slow) giveAnswer();
    return true;
  }
};

// The client at an IED, joined without sockets.
struct AtBay {
  static BenchPort Line() {
    // Item 30 puts the polls 5000 seconds apart, so that what a test sees earlier comes from
    // reports or from requests that are repeated. The fourth name feeds digital 0, and the sixth
    // is the one setting.
    BenchPort line = Port({{2, "BAY1"}, {30, "5000"}, {42, "1"}});
    line.fixes = 1;
    line.names = ",,,BAY1$CTRL$CSWI4$ST$Pos$stVal,,BAY1$CTRL$CSWI4$SG$Gain$setMag$f";
    return line;
  }
  explicit AtBay(std::string file = std::string(mms::kBay))
      : bench{{Line()}, {{"relay.cid", std::move(file)}}} {
    call();
  }
  AtBay(const std::string& file, BenchPort line)  // the IED, too, has this file
      : bench{{std::move(line)}, {{"relay.cid", file}}}, bay(file) {
    call();
  }
  // The callback of the client holds `this`, so the link has to go while the bay and the queues
  // still exist.
  ~AtBay() { port.current() = {}; }
  // Joins a new client to a new peer. Only the current peer leaves the server. A test that wants
  // the IED to hold on to a lost connection has put that peer aside before and another in its
  // place, and then this one leaves instead.
  void call() {
    auto client = std::make_shared<mms::Client>(mms::Terms{}, 10, 0, TimeEx2());
    client->onUnconfirmed = [this](const mms::Element& pdu) {
      // A slow report is kept as its bytes, which the test parses and hands to take() when its
      // turn has come.
      tellsSlowly ? untold.push_back(mms::Copy(pdu.whole)) : take(pdu);
    };
    port.current().link.client = std::move(client);
    port.current().up = true;
    bay.server.leave(*bay.peer);
    bay.peer = bay.server.accept();
    talk();
  }
  // Whatever isn't a report is dropped. asTheIed changes the report before the client sees it.
  void take(const mms::Element& pdu) {
    auto report = mms::Report::Read(pdu);
    if (!report) return;
    if (asTheIed) asTheIed(*report);
    TakeReport(port, *report);
  }
  // Both ends know of this loss: the IED frees its blocks at once, and the port gives up its
  // reports while the session still has the subscriptions, and only then forgets the session.
  void hangUp() {
    bay.server.leave(*std::exchange(bay.peer, bay.server.accept()));
    GiveUpReports(port);
    port.session = {};
  }
  // Without the trigger for interrogations, the block tells changes of data and quality only, so
  // the present state has to come from a read.
  void refuseInterrogations() {
    bay.model->find(mms::InBay("LLN0$BR$brcbPos01$TrgOps"))->value =
        mms::Bits(mms::kDataChange | mms::kQualityChange, mms::kTriggerBits);
  }
  // Moves the clock first and then gives both ends the same time, for neither reads the clock
  // during the exchange of messages.
  void talk(double seconds = 0) {
    AdvanceTestClock(seconds);
    bay.now = port.now = TimeEx2();
    mms::Talk(*port.current().link.client, bay.server, bay.peer, bay.now);
  }
  // Each round is one second. The second talk() carries what Serve() has just sent, so a request
  // and its answer fit into one round unless the IED is slow.
  void serve(int seconds) {
    for (int i = 0; i < seconds; ++i) {
      bay.giveAnswer();
      talk(1);
      Serve(port, port.now);
      talk();
    }
  }
  // `time` is the stamp that the IED gives the move and may differ from its clock. `wait` is how
  // long the clock runs afterwards before the messages are carried, which decides whether a
  // block's buffer time is over.
  void move(int position, double time, double wait = 0.2) {
    mms::Node& object = *bay.model->find(mms::InBay("CSWI4$ST$Pos"));
    bay.server.update({{object.child("stVal"), object.child("stVal")->holding(position)},
                       {object.child("t"), mms::UtcTime(time)}},
                      bay.now);
    talk(wait);
  }

  PortBench bench;
  VeloxLock lock;
  ClientPort& port = *PortOf<ClientPort>(0);
  Ied bay;
  std::function<void(mms::Report&)> asTheIed;  // others tell less than ours
  bool tellsSlowly = false;
  std::deque<mms::Buffer> untold;
};

// What masters have yet to fetch dies with the process. The rest they have heard.
TEST(Iec61850Client, BehindARestartABlockTellsWhatHappenedShortlyBefore) {
  AtBay at;
  // The entries are kept in a file, whose directory the bench doesn't have.
  std::filesystem::create_directories(FilePath("/var/run"));
  static std::vector<int> told;
  Upward.SetSoeData_EX = [](int, const SOE_DEF* event) { told.push_back(event->bStatus); };
  // Plays a new process: all that the port knew from memory is wiped, and RecallEntries brings
  // back what the old one had written. Returns the events that masters hear from then on.
  const auto start = [&at] {
    at.port.session = {};
    at.port.dblEntryId = {};
    at.port.heardTo = {};
    for (DAY_TIME& time : DiTable(*SioParam[0].m_psVelox)[0].SoeTime) time = {};
    RefreshDataValueParam(0, &at.port, false);
    RecallEntries(at.port);
    at.call();
    Poll(at.port, true, [&at] { Subscribe(at.port, AllReportControls(at.port), [] {}); });
    at.talk();
    return std::exchange(told, {});
  };
  const auto move = [&at](int position) {
    at.bay.change("CSWI4$ST$Pos$stVal", position);
    at.talk(0.2);
  };
  move(mms::kPositionOff);
  start();
  for (const int position : {mms::kPositionOn, mms::kPositionOff, mms::kPositionOn}) {
    move(position);
    // KeepEntries runs once a second, as in service. At the restart the last move is about 12
    // seconds old and is told again, while the one before it, about 24 seconds old, is taken as
    // fetched.
    for (int i = 0; i < 12; ++i) {
      at.talk(1);
      KeepEntries(at.port);
    }
  }
  EXPECT_EQ(std::exchange(told, {}), (std::vector{1, 0, 1}));
  EXPECT_EQ(start(), std::vector{1});
  Upward = {};
  at.port.dblEntryId = {};
  // Entry numbers mean something to the IED that gave them only, so another address must recall
  // nothing.
  at.port.m_psDevices[0].route.address = "192.168.1.9";  // another IED
  RecallEntries(at.port);
  EXPECT_TRUE(at.port.dblEntryId.empty());
}

// Behind a short cut the IED still holds the lost connection, and the block's next instance has
// kept all that the first one has told. What is new may have an older time.
TEST(Iec61850Client, BehindACutTheNextInstanceTellsOnlyWhatIsNew) {
  static std::vector<int> told;
  for (const double clockIsSet : {0, -3600}) {
    AtBay at;
    told.clear();
    Upward.SetSoeData_EX = [](int, const SOE_DEF* event) { told.push_back(event->bStatus); };
    const auto move = [&at](int position) {
      at.move(position, TimeOfDay());
      return std::exchange(told, {});
    };
    const auto begin = [&at] {
      Subscribe(at.port, AllReportControls(at.port), [] {});
      at.talk();
    };
    // A state from before the subscription, which the loop below needs to start from. What it
    // tells is thrown away.
    move(mms::kPositionOff);
    begin();
    told.clear();
    for (int i = 0; i < 2; ++i) {
      EXPECT_EQ(move(mms::kPositionOn), std::vector{1});
      EXPECT_EQ(move(mms::kPositionOff), std::vector{0});
    }
    // `held` keeps the lost connection open at the IED, so the first instance stays taken and the
    // client gets the next one.
    const auto held = std::exchange(at.bay.peer, at.bay.server.accept());
    GiveUpReports(at.port);
    at.port.session = {};
    at.call();
    // With -3600 the new trip is stamped an hour before the moves that were heard already.
    // Comparing times alone would drop it as old.
    StepTestClock(clockIsSet);
    // Nobody listens yet, so the move goes only into the block.
    EXPECT_EQ(move(mms::kPositionOn), std::vector<int>{});
    begin();
    EXPECT_EQ(told, std::vector{1}) << clockIsSet;
  }
  Upward = {};
}

// The next instance begins with what a former process has heard from the first one.
TEST(Iec61850Client, ATripBehindACutIsToldThoughTheNextInstanceBeginsWithALongPastOne) {
  AtBay at;
  static std::vector<int> told;
  told.clear();
  const auto begin = [&at] {
    at.port.session = {};
    at.call();
    Subscribe(at.port, AllReportControls(at.port), [] {});
    at.talk();
  };
  at.move(mms::kPositionOff, TimeOfDay());
  begin();
  at.move(mms::kPositionOn, TimeOfDay());
  RefreshDataValueParam(0, &at.port, false);
  // The port forgets what it has heard, as a new process would, but goes on behind the same entry
  // in dblEntryId. The first instance therefore doesn't repeat the closing, and the port can't
  // know it from its own events.
  at.port.heardTo = {};
  for (DAY_TIME& time : DiTable(*SioParam[0].m_psVelox)[0].SoeTime) time = {};
  begin();
  Upward.SetSoeData_EX = [](int, const SOE_DEF* event) { told.push_back(event->bStatus); };
  at.move(mms::kPositionOff, TimeOfDay());
  const auto held = std::exchange(at.bay.peer, at.bay.server.accept());
  GiveUpReports(at.port);
  at.move(mms::kPositionOn, TimeOfDay());
  begin();
  Upward = {};
  // The 0 was heard before the cut. The next instance then has the old closing, this opening and
  // the new closing, of which only the last is news.
  EXPECT_EQ(told, (std::vector{0, 1}));
}

// A breaker trips, recloses, and trips again at once, while nobody listens. Until then it has moved
// many times, and the block has kept it all.
TEST(Iec61850Client, MastersHearOnceAndWithItsTimeWhatHappenedInAGap) {
  // With kNextInstance the IED still holds the lost connection, with kSameInstance it has let it
  // go and the first instance is free again. With kChangeOver this unit has never listened at all,
  // since its twin did.
  enum Gap { kNextInstance, kSameInstance, kChangeOver };
  constexpr int kTrips = 0, kCloses = 1;
  using Events = std::vector<std::pair<int, int>>;  // with their milliseconds
  const Events all{{kTrips, 100}, {kCloses, 450}, {kTrips, 550}}, last{all.back()};
  const auto withoutReasons = [](mms::Report& report) {
    for (mms::Report::Item& item : report.items) item.reasons = 0;
  };
  // A same instance that goes on behind a known entry after the clock went back an hour gives the
  // last trip only; without the entry it gives all three. Each other case expects the full
  // sequence.
  const struct {
    const char* what;
    Gap gap;
    Events events;
    std::function<void(mms::Report&)> asTheIed = nullptr;
    bool knowsEntries = true;
    double clockIsSet = 0;
    double rests = 0;  // in the middle, in seconds
  } cases[] = {
      {"next instance", kNextInstance, all},
      {"next instance, kept for years", kNextInstance, all, nullptr, true, 0, 1e8},
      {"same instance", kSameInstance, all},
      {"change-over", kChangeOver, all},
      {"next instance, no reasons", kNextInstance, all, withoutReasons},
      {"same instance, no reasons", kSameInstance, all, withoutReasons},
      {"change-over, no reasons", kChangeOver, all, withoutReasons},
      {"same instance, no entries", kSameInstance, all, nullptr, false},
      {"next instance, clock set back", kNextInstance, all, nullptr, true, -3600},
      {"same instance, clock set back", kSameInstance, last, nullptr, true, -3600},
      {"same instance, no entries, clock set back", kSameInstance, all, nullptr, false, -3600},
      {"same instance, clock starts anew", kSameInstance, all, nullptr, true, -2e8},
      {"clock set forward", kNextInstance, all, nullptr, true, 3600},
  };
  static Events told;
  for (const auto& [what, gap, events, asTheIed, knowsEntries, clockIsSet, rests] : cases) {
    AtBay at;
    at.asTheIed = asTheIed;
    const auto move = [&at](int position, double wait) { at.move(position, TimeOfDay(), wait); };
    const auto begin = [&at] {
      Subscribe(at.port, AllReportControls(at.port), [] {});
      at.talk();
    };
    if (gap != kChangeOver) begin();
    // 300 moves, a minute apart, make five hours of history, none of which may be told again.
    for (int i = 0; i < 150; ++i) {
      if (i == 75) at.talk(rests);
      move(mms::kPositionOff, 60);
      move(mms::kPositionOn, 60);
    }
    at.talk(1000);
    auto held = std::exchange(at.bay.peer, at.bay.server.accept());
    if (gap == kSameInstance) at.bay.server.leave(*held);
    GiveUpReports(at.port);
    at.port.session = {};
    if (!knowsEntries)  // zero asks ours for all that it has kept
      for (auto& [block, entry] : at.port.dblEntryId) entry.assign(8, 0);
    if (gap == kChangeOver) LeaveToTwin(at.port);
    StepTestClock(clockIsSet);
    // Brings the clock to 0.1 seconds past a full second, so 12.3 moves on by 0.8 to 13.1. The
    // moves then fall at 100, 450 and 550 ms, the times that `all` expects.
    at.talk(std::ceil(TimeOfDay()) + 0.1 - TimeOfDay());
    move(mms::kPositionOff, 0.35);
    move(mms::kPositionOn, 0.1);
    move(mms::kPositionOff, 2);
    told.clear();
    Upward.SetSoeData_EX = [](int, const SOE_DEF* event) {
      told.emplace_back(event->bStatus, event->SoeTime.mSec);
    };
    at.call();
    if (gap == kChangeOver) Poll(at.port, true, [] {});
    begin();
    // The client may hold kept events back until the block has been quiet for a while, so the
    // clock moves on and WatchReports gets its turn before the result is compared.
    at.talk(11);
    WatchReports(at.port);
    at.talk();
    Upward = {};
    EXPECT_EQ(told, events) << what;
    EXPECT_EQ(at.bench.digital(0), 0) << what;
  }
}

// It has left the breaker open, and masters have heard from the twin that it closed.
TEST(Iec61850Client, AUnitThatIsInChargeAgainTellsWhatHasHappenedSinceItsTwinTold) {
  static std::vector<int> told;
  for (const bool interrogation : {true, false})
    for (const bool trips : {true, false}) {
      AtBay at;
      if (!interrogation) at.refuseInterrogations();
      const auto begin = [&at] {
        at.call();
        // The poll waits until the subscription is done, so a block that can't be interrogated
        // still gets its state from a read.
        Subscribe(at.port, AllReportControls(at.port), [&at] { Poll(at.port, true, [] {}); });
        at.talk();
      };
      at.move(mms::kPositionOff, TimeOfDay());
      begin();
      GiveUpReports(at.port);
      at.port.session = {};
      at.bay.server.leave(*std::exchange(at.bay.peer, at.bay.server.accept()));
      at.move(mms::kPositionOn, TimeOfDay());
      at.talk(1000);
      // The closing lies 1000 seconds back and was the twin's to tell. Only what moves after this
      // line is left for this unit.
      LeaveToTwin(at.port);
      if (trips) at.move(mms::kPositionOff, TimeOfDay());
      told.clear();
      Upward.SetSoeData_EX = [](int, const SOE_DEF* event) { told.push_back(event->bStatus); };
      begin();
      Upward = {};
      // The closing must not appear in any case, although this unit itself last saw the breaker
      // open.
      EXPECT_EQ(told, trips ? std::vector{0} : std::vector<int>{}) << interrogation;
    }
}

// What moves there looks as old as what the relay has kept, which comes with short rests. It may
// never pause, for it tells a measurand, too.
TEST(Iec61850Client, SoonBehindAChangeOverARelayWithASlowClockTellsItsTrips) {
  constexpr double kSlow = 11 * 60, kRest = 1.5;  // seconds
  static std::vector<int> told;
  for (const auto& [interrogation, pauses] :
       {std::pair{true, true}, {false, true}, {true, false}}) {
    AtBay at;
    if (!interrogation) at.refuseInterrogations();
    // Shifts the time of the report itself as well as that of the moves, and lets 1.5 seconds pass
    // before each report, so the kept ones arrive with pauses that must not be taken for their
    // end.
    at.asTheIed = [&at](mms::Report& report) {
      *report.time -= kSlow;
      AdvanceTestClock(kRest);
      at.port.now = TimeEx2();
      WatchReports(at.port);
    };
    const auto move = [&at](int position, double wait) {
      // The stamp lies 660 seconds back, so even a new move seems to be older than the
      // change-over.
      at.move(position, TimeOfDay() - kSlow, wait);
    };
    move(mms::kPositionOff, 60);
    move(mms::kPositionOn, 60);
    LeaveToTwin(at.port);
    told.clear();
    Upward.SetSoeData_EX = [](int, const SOE_DEF* event) { told.push_back(event->bStatus); };
    at.call();
    Poll(at.port, true, [&at] { Subscribe(at.port, AllReportControls(at.port), [] {}); });
    at.talk();
    EXPECT_EQ(told, std::vector<int>{}) << interrogation << pauses;
    // Ten changes of a measurand, 0.2 seconds apart, keep the block from ever being quiet. The
    // trip must then be told without the pause.
    for (int i = 0; i < 10 && !pauses; ++i) {
      at.bay.change("CSWI4$MX$Har$har$1$f", i);
      at.talk(0.2);
    }
    // 2.1 seconds are longer than the rests of 1.5, so this one does mark the end of what was
    // kept.
    at.talk(pauses ? 2.1 : 0);
    WatchReports(at.port);
    at.talk();
    move(mms::kPositionOff, 0.35);
    move(mms::kPositionOn, 0.2);
    Upward = {};
    EXPECT_EQ(told, (std::vector{0, 1})) << interrogation << pauses;
  }
}

// Behind a short cut the block's next instance begins with a hundred old moves. In their midst the
// breaker trips.
TEST(Iec61850Client, ARelayThatTakesMinutesToTellWhatItHasKeptTellsNothingOld) {
  constexpr int kMoves = 100, kTripsBehind = 50;
  using Events = std::vector<std::pair<int, int>>;  // with their milliseconds
  static Events told;
  for (const double seconds : {8, 60, 170}) {
    AtBay at;
    // The hundred old moves are told over 8, 60 or 170 seconds, which is one report every 0.08,
    // 0.6 or 1.7 seconds.
    const double pace = seconds / kMoves;
    const auto begin = [&at] {
      Subscribe(at.port, AllReportControls(at.port), [] {});
      at.talk();
    };
    begin();
    // The last move, number 99, closes the breaker, so until the trip the digital has to stay at 1
    // whatever the old reports say.
    for (int i = 0; i < kMoves; ++i)
      at.move(i % 2 == 0 ? mms::kPositionOff : mms::kPositionOn, TimeOfDay(), 30);
    const auto held = std::exchange(at.bay.peer, at.bay.server.accept());
    GiveUpReports(at.port);
    at.port.session = {};
    told.clear();
    Upward.SetSoeData_EX = [](int, const SOE_DEF* event) {
      told.emplace_back(event->bStatus, event->SoeTime.mSec);
    };
    at.tellsSlowly = true;
    at.call();
    begin();
    // Infinity means that it hasn't tripped yet, so every moment counts as before the trip.
    double tripped = std::numeric_limits<double>::infinity();
    int wrong = 0;
    for (int i = 0; !at.untold.empty(); ++i, at.untold.pop_front()) {
      at.take(mms::Parse(at.untold.front()));
      at.talk(pace);
      WatchReports(at.port);
      if (i == kTripsBehind) {
        // The trip's own report joins the end of the queue behind the old ones. Its stamp ends in
        // 250 ms, by which the expected event is known.
        at.move(mms::kPositionOff, std::floor(TimeOfDay()) + 0.25);
        tripped = at.port.now;
      }
      // For 5 seconds and three more reports after the trip either state is accepted, which is
      // 10.1 seconds at a pace of 1.7. Before and after that, the digital must be right behind
      // each old report but the last.
      const bool isKnown = at.port.now < tripped || at.port.now > tripped + 5 + 3 * pace;
      wrong += i < kMoves - 1 && isKnown && at.bench.digital(0) != (at.port.now < tripped);
    }
    Upward = {};
    EXPECT_EQ(told, (Events{{0, 250}})) << seconds;
    EXPECT_EQ(wrong, 0) << seconds;
    EXPECT_EQ(at.bench.digital(0), 0) << seconds;
  }
}

// Of switches that move for a moment while the next poll is far away. What the IED keeps through a
// cut is lost when its data sets are changed.
TEST(Iec61850Client, EveryMoveIsToldThoughAnIedsDataSetsTakeFewMembers) {
  constexpr int kSwitches = 180, kBlocks = 15;
  // Replaces the first occurrence only. Below, the new text ends with the old one, which amounts
  // to an insertion in front of it.
  const auto replace = [](std::string& file, std::string_view text, const std::string& by) {
    file.replace(file.find(text), text.size(), by);
  };
  std::string file(mms::kBay), switches, blocks;
  BenchPort line = Port({{2, "BAY1"}, {30, "5000"}, {42, "1"}});
  line.analogs = line.controls = 0;
  line.digitals = kSwitches;
  line.names.clear();
  // Instances from 100 on all have three digits, and their order gives switch 100 digital 0.
  for (int i = 100; i < 100 + kSwitches; ++i) {
    switches += "<LN lnClass=\"CSWI\" inst=\"" + std::to_string(i) + "\" lnType=\"CSWI\"/>";
    line.names += ",BAY1$CTRL$CSWI" + std::to_string(i) + "$ST$Pos$stVal";
  }
  line.names.erase(0, 1);
  for (int i = 0; i < kBlocks; ++i)
    blocks += "<ReportControl name=\"brcb" + std::to_string(i) + "\" buffered=\"true\"/>";
  replace(file, "<ReportControl", blocks + "<ReportControl");
  replace(file, "<LN lnClass", switches + "<LN lnClass");

  static int told;
  // Sets of 100, 64 or 20 members need 2, 3 or 9 blocks for 180 switches, so the blocks suffice.
  // The second case refuses four definitions before it takes one, and the last takes none at all.
  for (const auto& [most, busyFor] : {std::pair{100, 0}, {100, 4}, {64, 0}, {20, 0}, {0, 0}}) {
    AtBay at(file, line);
    at.bay.mostMembers = static_cast<std::size_t>(most);
    at.bay.busyFor = busyFor;
    const auto moveAll = [&at](int position) {
      for (int i = 100; i < 100 + kSwitches; ++i)
        at.bay.change(("CSWI" + std::to_string(i) + "$ST$Pos$stVal").c_str(), position);
      at.talk(0.2);
    };
    // Every switch moves twice, which makes 360 events. An IED that takes no data set can tell
    // none, for the next poll comes long after.
    const auto expectMoves = [&, all = most > 0 ? 2 * kSwitches : 0](const char* when, bool cut) {
      told = 0;
      Upward.SetSoeData_EX = [](int, const SOE_DEF*) { ++told; };
      moveAll(mms::kPositionOn);
      moveAll(mms::kPositionOff);
      // The moves happened while nobody was connected, so the events have to come from what the
      // blocks have kept.
      if (cut) {
        at.call();
        at.serve(5);
      }
      Upward = {};
      EXPECT_EQ(told, all) << when << ", " << most << " members";
    };
    moveAll(mms::kPositionOff);
    at.serve(5);
    expectMoves("at first", false);
    const int definitions = std::exchange(at.bay.definitions, 0);
    EXPECT_LT(definitions, 2 * kBlocks) << most;
    at.hangUp();
    expectMoves("in a cut", true);
    // Through a cut the IED keeps its sets, and defining them again would cost what the blocks
    // hold. Where none was ever accepted, the same attempts are made once more.
    EXPECT_EQ(at.bay.definitions, most > 0 ? 0 : definitions) << most;
    // Its blocks still name their sets.
    at.hangUp();
    at.bay.sets.clear();
    at.call();
    at.serve(5);
    expectMoves("behind a loss of power", false);
  }
}

TEST(Iec61850Client, ABreakerMovesThoughItsIedGivesAllChangesOneTime) {
  AtBay at;
  Subscribe(at.port, AllReportControls(at.port), [] {});
  for (const int position : {mms::kPositionOn, mms::kPositionOff, mms::kPositionOn}) {
    // Every move has the same stamp, so the state must follow the order of the reports and not
    // wait for a later time.
    at.move(position, 1e9);
    EXPECT_EQ(at.bench.digital(0), position == mms::kPositionOn);
  }
}

// Somebody has selected "close" and left it. Until his time is over, the switch is his.
TEST(Iec61850Client, AForgottenSelectionKeepsNoOrderOut) {
  using Step = mms::Plant::Step;
  AtBay at;
  // Gives one order, carries it through both ends and returns the steps that the IED has seen for
  // it. Step 1 selects, step 7 operates; operation 1 closes, 2 opens.
  const auto give = [&at](int step, int operation) {
    YKYT_PARAM order{step, 1, operation, kTowardsDevice};
    SendYkYtCommand2(0, &order);
    at.talk();
    WorkOffControls(at.port);
    at.talk();
    return std::exchange(at.bay.steps, {});
  };
  EXPECT_EQ(give(1, 1), std::vector{Step::kSelect});
  AdvanceTestClock(5);
  // Five seconds after the selection, the opposite order mustn't disturb it. Eleven seconds after
  // it, the order cancels the old selection and goes through its own.
  EXPECT_EQ(give(7, 2), std::vector<Step>{});
  AdvanceTestClock(6);
  EXPECT_EQ(give(7, 2), (std::vector{Step::kCancel, Step::kSelect, Step::kExecute}));
}

// One that has just started isn't ready for everything. The next poll is far away.
TEST(Iec61850Client, WhatAnIedRefusesAtFirstIsAskedForAgainUntilItIsThere) {
  const auto without = [](std::string file, std::string_view text) {
    // Removes every occurrence, not only the first one.
    for (std::size_t at; (at = file.find(text)) != std::string::npos;) file.erase(at, text.size());
    return file;
  };
  const std::string file = without(std::string(mms::kBay), "<Val>4</Val>");
  for (const bool dynamic : {false, true})
    for (const bool wholly : {false, true})
      for (const char* refused :
           {"RptEna", "DatSet", "Positions", "ctlModel", "ActSG", "Gain", ""}) {
        // Without a data set in its blocks the client has to define one itself, which can be
        // refused as well.
        AtBay at(dynamic ? without(file, " datSet=\"Positions\"") : file);
        at.bay.refused = refused;
        at.bay.wholly = wholly;
        // Fifty seconds of refusals are followed by only 20 in which everything is answered. By
        // then the position, the control and the setting all have to work, and nothing may be
        // asked for any more.
        at.serve(50);
        at.bay.refused.reset();
        at.serve(20);
        at.move(mms::kPositionOn, TimeOfDay());
        EXPECT_EQ(at.bench.digital(0), 1) << refused;
        YKYT_PARAM order{7, 1, 2, kTowardsDevice};
        SendYkYtCommand2(0, &order);
        at.serve(1);
        EXPECT_EQ(at.bay.steps,
                  (std::vector{mms::Plant::Step::kSelect, mms::Plant::Step::kExecute}))
            << refused;
        FIX_DEF setting{};
        GetPntMsg(0, 0, &setting, PNT_FIX, PNT_SECOND_VALUE);
        EXPECT_EQ(setting.fixdatavalue.fValue, 1.5F) << refused;
        at.bay.asked.clear();
        at.serve(100);
        EXPECT_EQ(at.bay.asked, std::vector<std::string>{}) << refused;
      }
}

// Both have just started, and the next poll is far away. Some points are never valid.
TEST(Iec61850Client, WhatAnIedGivesAsInvalidIsReadNowAndThenUnlessABlockTellsIt) {
  for (const bool reports : {false, true}) {
    AtBay at;
    if (!reports) at.bay.reportNothing();
    const auto give = [&at](std::uint32_t quality) {
      mms::Node* leaf = at.bay.model->find(mms::InBay("CSWI4$ST$Pos$q"));
      at.bay.server.update({{leaf, mms::Bits(quality, mms::kQualityBits)}}, at.bay.now);
    };
    at.move(mms::kPositionOn, TimeOfDay());
    give(mms::kInvalid);
    at.serve(30);
    EXPECT_EQ(at.bench.di(0).DiState, 0) << reports;
    at.bay.asked.clear();
    at.serve(100);
    // Without a block the object is read every 20 seconds, five times in 100. With one, the block
    // will tell when the quality changes, and no read is needed.
    EXPECT_EQ(at.bay.asked, std::vector<std::string>(reports ? 0 : 5, "CSWI4$ST$Pos")) << reports;
    give(0);
    // 22 seconds are just enough for the next of these reads, which finds the good quality.
    at.serve(22);
    EXPECT_EQ(at.bench.di(0).DiState, 1) << reports;
    at.bay.asked.clear();
    at.serve(100);
    EXPECT_EQ(at.bay.asked, std::vector<std::string>{}) << reports;
  }
}

// The breaker has tripped, reclosed and tripped again while nobody could listen. What no block
// tells is asked for, though the next poll is far away; what one tells has its events from there
// alone.
TEST(Iec61850Client, WhatAnIedRefusesBehindItsRestartIsAskedForAgain) {
  enum Blocks { kNone, kOfChanges, kAll };
  // kRestarts is a null pointer and is compared as such before anything becomes a text, so it
  // marks a restart within the list and isn't refused like the others.
  constexpr const char *kEverything = "", *kRestarts = nullptr;
  const std::vector<int> trips{0, 1, 0};
  const struct {
    const char* what;
    Blocks blocks;
    std::vector<const char*> refused;  // each for a while
    // Without a block only the final state can be read, so the three moves give the single event
    // 0. With blocks all three are told, once each, even if the IED restarts again in between.
    std::vector<int> moves, events;
  } cases[] = {
      {"no block", kNone, {kEverything}, trips, {0}},
      {"changes only", kOfChanges, {kEverything, "ST$Pos"}, {}, {}},
      {"blocks", kAll, {kEverything}, trips, trips},
      {"blocks later", kAll, {kEverything, "LLN0"}, trips, trips},
      {"the same, twice", kAll, {kEverything, "LLN0", kRestarts, "", "LLN0"}, trips, trips},
  };
  static std::vector<int> told;
  for (const auto& [what, blocks, refused, moves, events] : cases) {
    AtBay at;
    if (blocks == kNone) at.bay.reportNothing();
    if (blocks == kOfChanges) at.refuseInterrogations();
    at.move(mms::kPositionOn, TimeOfDay());
    at.serve(200);
    EXPECT_EQ(at.bench.di(0).DiState, 1) << what;
    told.clear();
    Upward.SetSoeData_EX = [](int, const SOE_DEF* event) { told.push_back(event->bStatus); };
    const auto restart = [&at] {
      // All points lose their validity first, so a DiState of 1 at the end proves that the value
      // was fetched again.
      InvalidateAll(at.port);
      at.hangUp();
    };
    restart();
    for (const int status : moves)
      at.move(status != 0 ? mms::kPositionOn : mms::kPositionOff, TimeOfDay());
    at.call();
    for (const char* some : refused) {
      if (some == kRestarts) {
        restart();
        at.call();
        continue;
      }
      at.bay.refused = some;
      at.serve(50);
    }
    at.bay.refused.reset();
    at.serve(25);
    Upward = {};
    EXPECT_EQ(at.bench.di(0).DiState, 1) << what;
    // Without moves the breaker is still closed; behind 0, 1, 0 it is open.
    EXPECT_EQ(at.bench.digital(0), moves.empty()) << what;
    EXPECT_EQ(told, events) << what;
    at.bay.asked.clear();
    at.serve(100);
    EXPECT_EQ(at.bay.asked, std::vector<std::string>{}) << what;
  }
}

// A file may list many blocks that its IED lacks, and a slow one would answer nothing else.
TEST(Iec61850Client, WhatAnIedDoesNotKnowIsAskedForOnce) {
  for (const bool wholly : {false, true})
    for (const char* refused : {"RptEna", "Positions", "ctlModel", "ActSG", "Gain", ""}) {
      AtBay at;
      at.bay.refused = refused;
      at.bay.knows = false;
      at.bay.wholly = wholly;
      at.serve(5);
      // The first seconds must have asked for something, or the silence afterwards would prove
      // nothing.
      EXPECT_FALSE(std::exchange(at.bay.asked, {}).empty());
      at.serve(100);
      EXPECT_EQ(at.bay.asked, std::vector<std::string>{}) << refused;
      // Whoever doesn't know his groups has settings.
      FIX_DEF setting{};
      GetPntMsg(0, 0, &setting, PNT_FIX, PNT_SECOND_VALUE);
      EXPECT_EQ(setting.fixdatavalue.fValue == 1.5F, !std::string("Gain").starts_with(refused))
          << refused;
    }
}

TEST(Iec61850Client, ABlockWithoutADataSetIsLookedAtOnce) {
  AtBay at;
  at.bay.reportNothing();
  at.serve(5);
  at.bay.asked.clear();
  at.serve(100);
  EXPECT_EQ(at.bay.asked, std::vector<std::string>{});
}

TEST(Iec61850Client, WhatABlockTellsIsValidThoughItMayNotBeRead) {
  AtBay at;
  at.move(mms::kPositionOn, TimeOfDay());
  at.bay.refused = "ST$Pos";
  at.serve(1);
  for (int i = 0; i < 60; ++i) {
    at.serve(1);
    // Refused reads must not take the validity away, so it is looked at in each second and not
    // only at the end.
    EXPECT_EQ(at.bench.di(0).DiState, 1) << i;
  }
}

TEST(Iec61850Client, ASlowIedIsPolledWhileItRefusesMuchForGood) {
  const struct {
    const char *refused, *ahead, *text;
  } cases[] = {{"LLN0", "<ReportControl", "<ReportControl datSet=\"Positions\" name=\"b"},
               {"$CF$", "<DA name=\"ctlModel\"", "<DA fc=\"CF\" bType=\"INT8\" name=\"a"}};
  for (const auto& [refused, ahead, text] : cases) {
    std::string file(mms::kBay);
    // Adds 60 blocks or attributes that the IED will refuse, each in front of the first match.
    for (int i = 0; i < 60; ++i) file.insert(file.find(ahead), text + std::to_string(i) + "\"/>");
    AtBay at(file);
    at.port.default_data_poll_time = 5;
    at.bay.reportNothing();
    at.bay.refused = refused;
    at.bay.wholly = true;
    at.bay.slow = true;
    at.serve(200);
    at.bay.asked.clear();
    at.serve(600);
    // At one poll every 5 seconds, 600 seconds hold 120. This IED answers one request a second, so
    // at least 100 of them show that the refused ones don't crowd out the polls.
    EXPECT_GE(std::ranges::count(at.bay.asked, "CSWI4$ST$Pos"), 100) << refused;
  }
}

TEST(Iec61850Client, WhatABlockNoLongerTellsIsPolledAgain) {
  Client client({Port()});
  mms::Node* object = Reference("IED1$PROT$XCBR1$ST$Pos").in(*client.port.remote_vmd_ctrl);
  for (ALLDATAVALUE& row : client.port.szAllDataValue) row.reported = true;
  // The block should report every 60 seconds even if nothing changes. After 119 seconds without a
  // report it is still believed; at 120, two periods, its member goes back to being polled. The
  // other rows keep their mark, since no member of this block feeds them.
  client.port.session.subscriptions = {
      {.block = nullptr, .id = "r", .dataSet = "", .members = {object}, .integrity = 60}};
  const auto reported = [&client](double now) {
    client.port.now = now;
    WatchReports(client.port);
    return std::ranges::count_if(client.port.szAllDataValue, &ALLDATAVALUE::reported);
  };
  const auto all = std::ssize(client.port.szAllDataValue);
  EXPECT_EQ(reported(119), all);
  EXPECT_EQ(reported(120), all - 1);
}

// Where an IED reports changes only, nothing else misses one that has lost its power.
TEST(Iec61850Client, APeerThatVanishesIsMissedHoweverRareTheHeartbeats) {
  const Socket socket(::socket(AF_INET, SOCK_STREAM, 0));
  // 30 seconds is the longest idle time: 10 is taken as it is, 3600 is cut to 30, and 0 turns into
  // 30, too.
  for (const auto& [heartbeat, looksAfter] : {std::pair{0, 30}, {10, 10}, {3600, 30}}) {
    socket.keepAlive(heartbeat);
    int idle = 0;
    socklen_t size = sizeof idle;
    ::getsockopt(socket.fd(), IPPROTO_TCP, TCP_KEEPIDLE, &idle, &size);
    EXPECT_EQ(idle, looksAfter) << heartbeat;
  }
}

TEST(Iec61850Client, ManySettingsAreNamedInSeveralMessages) {
  static std::vector<std::array<DWORD, 3>> sent;  // length, function, first setting
  FUNCTION_CALL link{.Role = ROLE_PROTECTION_HOST};
  link.VeloxCmdProcess = [](int, RTUMSG* message, BOOL) {
    const auto at = [message](std::size_t place) {
      return ByteReader(message->MsgData + place, 4).u32le();
    };
    // A message of 18 bytes carries no settings, so its first setting is not read from place 31.
    sent.push_back({at(8), at(22), at(8) > 18 ? at(31) : 0});
  };
  BenchPort port = Port();
  port.fixes = 300;
  for (int i = 0; i < port.fixes; ++i) port.names += ",IED1$PROT$XCBR1$SG$StrVal$setVal";
  Client client({port, {.protocol = "LRWORKSPROTECT", .forwarding = true, .driver = &link}});
  client.bench.close(1);
  // The port to the host is closed, so nothing may be sent, nor may the settings count as sent.
  Iec61850FixDataToMps(0, 0);
  EXPECT_TRUE(sent.empty());
  client.bench.open(1);
  Iec61850FixDataToMps(0, 0);
  // The second call must not send the names again, for each message is expected once. 300 settings
  // make 111 + 111 + 78, so the messages begin with settings 1, 112 and 223, and one without
  // settings ends the series.
  Iec61850FixDataToMps(0, 0);
  // Behind 23 bytes, the IED's name takes 6 and each setting 36.
  EXPECT_EQ(
      sent,
      (decltype(sent){
          {23 + 6 + 111 * 36, 3, 1}, {23 + 111 * 36, 3, 112}, {23 + 78 * 36, 3, 223}, {18, 4, 0}}));
}

}  // namespace
}  // namespace iec61850
