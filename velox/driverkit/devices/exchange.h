// The exchange on a line, from the leaving of its request to its end. Many protocols don't say
// which request a reply answers, so a slow device's answer to an earlier one would pass for other
// registers, or for a breaker's confirmation.
//
//     port.exchange.leaves(commid, command, {.device = i, ...}, now, offline);  // while wrapping
//     line.bytes(command.frame);                                       // it may be another one now
//     port.exchange.hears(commid, shown, now, [&] { Store(reply); });  // a good reply of device i
//     port.exchange.drop();                     // nothing that was asked will be answered any more
//
// A device answers in order, or not at all. So of the requests that it has left open, a reply
// settles the first one that it fits, and all before it. While one is open whose answer would look
// like this one's, a probe leaves first: the same reading with another length, whose answer can't
// be mistaken. Behind that the device has no more to say about the others. But a refusal may be for
// anything, so what the device has passed over a few times leaves without a probe.
//
// Events may be gone once they are read, so the probe before them is one of the last other reading
// that was answered. What has no probe waits until the device has been quiet for long enough.
// Controls don't wait.
//
// What was asked is owed until it is answered, or for as long as TCP tries to deliver it: a link
// that says nothing for a minute may lose nothing, and bring all of it at once.
//
// Where answers say what they answer, drivers judge late ones by themselves: the 103 masters,
// A101, DNP3, the meters of DL/T and CJ/T, and others whose frames have an address or a number.
#pragma once

#include <map>
#include <vector>

#include "base/functionref.h"
#include "driverkit/line/sender.h"
#include "driverkit/line/shown.h"

namespace kit {

class Exchange {
 public:
  struct Asked {
    int device = -1;       // -1: nobody
    int request = 0;       // as BroughtBy has it
    bool reads = false;    // the same points each time; they are lost when it brings them no more
    bool control = false;  // nothing but its answer ends it, and not once it was given up
    Shown shows;
    // The same for requests whose answers tell the same. 0: as the first six bytes of their frames,
    // which is where Modbus says what it reads or writes.
    std::uint64_t frame = 0;
    // Writes the same reading with another length, from 1 on, and gives what its answer shows.
    // Null: it has one length only.
    Shown (*probe)(Bytes request, int length, ByteWriter& frame) = nullptr;
  };

  explicit Exchange(bool anonymous = false) : anonymous_(anonymous) {}

  // `offline` is the silence that takes the device offline.
  void leaves(int commid, Command& command, const Asked& asked, double now, double offline);
  // `use` is called when the reply answers the request that left last. False: nothing has asked for
  // it, so the device reports by itself. `number`: that in the reply's TCP header.
  bool hears(int commid, const Shown& reply, double now, FunctionRef<void()> use,
             int number = kNoNumber);
  // Where some replies name their device: this one's came while another one was asked.
  void hearsLate(int device);
  void drop();

  // The one in the TCP header of the request that left last: 0 until one goes unanswered, and then
  // each has its own.
  WORD number() const { return number_; }
  // An answer with it may be for this port. Some gateways say 0 whatever they are sent.
  bool awaits(WORD number) const;
  // The device hasn't answered all that it was asked since then.
  bool owes(int device, double since) const;

 private:
  static constexpr int kNoNumber = -1;
  // Probes in a row, or times that the device has passed a request over; then that leaves itself.
  // For some know one length only, and what is refused is refused in any length.
  static constexpr int kInVain = 3;
  // on the line   what comes                    what follows
  // any reading   a gateway's word of silence   it is over, and its answer still owed; but one that
  //                                             has answered behind such a word keeps its time
  // kRests        any reply                     the rest begins anew
  //               nothing, for long enough      the request leaves
  // kProbe        its answer                    the request leaves
  //               an older request's            the device is at work: it leaves a little later
  //               nothing                       a probe of another length, or the request rests
  // kRequest      its answer                    it is used
  //               what an older one may answer  a reading leaves anew, behind a probe or a rest
  //               an older request's            the wait goes on, and may begin anew
  //               nothing                       a copy leaves
  enum OnLine : BYTE {
    kNothing,
    kRests,  // the request waits for silence
    kProbe,
    kRequest,
  };
  // A copy of a request that may still be answered.
  struct Open {
    std::uint64_t frame = 0;  // 0: a probe
    Shown shows;
    double left = 0;
    int device = -1;
  };
  static bool IsProbe(const Open& one) { return one.frame == 0; }
  // A reading or an asking for events that left, and hasn't been answered yet.
  struct Unanswered {
    double left = 0;
    int passedOver = 0;  // times that the device has said something else instead
    bool lost = false;   // the last time, and nothing else came
  };
  // A device, or all of a line whose replies name none.
  struct Source {
    bool mayAnswerProbes() const { return inVain < kInVain && leftOut < kInVain; }

    std::vector<Open> open;                          // oldest first
    std::map<std::uint64_t, Unanswered> unanswered;  // by their frames
    std::vector<BYTE> lastAnswered;                  // of the readings; a refusal is no answer
    double heard = 0;
    double calledSilent = 0;  // by a gateway, the last time
    int unheard = 0;          // turns since it was heard
    int inVain = 0;           // probes in a row
    int leftOut = 0;          // probes, though it has answered what came behind them
    int slow = 0;             // quick answers that it owes before it counts as quick again
    bool repeats = false;     // the numbers of its requests, or some of them
    int misleads = 0;         // times in a row that its last answer was a number behind
    unsigned doubted = 0;     // answers since the line may be one behind; 0: it isn't
    double slowest = 0;       // of them
    double quiet = 0;         // seconds without a word that the next reading waits for
  };
  // A copy of a request whose number hasn't come back.
  struct Numbered {
    WORD number = 0;
    int device = -1;
    std::uint64_t frame = 0;
    Shown shows;
    double left = 0;
  };
  // What a reply says about the requests before it.
  struct Settled {
    bool known = false;  // one was open that it fits
    bool probe = false;
    bool ignored = false;  // a probe before that one
    double took = 0;       // seconds since that one left
    double atLeast = 0;    // since the last one left that it fits
  };

  Source& source() { return sources_[anonymous_ ? 0 : asked_.device]; }
  bool isIgnored(int commid, const Unanswered& reading, double now);
  bool hasProbe(const Command& command);
  bool asksProbe(Command& command);
  double rest(int commid, double now, bool polled);
  void giveTime(Command& command);
  bool isOlders(const Shown& reply, int number);
  bool isIts(int commid, const Shown& reply, double now);
  Settled settle(const Shown& reply, bool its, double now);
  void learn(int commid, const Settled& settled, double now, bool silent);
  void doubt(int commid, double took);

  bool anonymous_;
  Asked asked_;
  OnLine onLine_ = kNothing;
  BYTE probe_[64] = {};
  std::vector<BYTE> lastLeft_;  // of the readings
  std::map<int, Source> sources_;
  WORD number_ = 0;
  bool counts_ = false;             // a request has gone unanswered
  std::vector<Numbered> numbered_;  // oldest first
  bool misled_ = false;             // what came last was a number behind
};

}  // namespace kit
