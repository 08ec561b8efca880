#include "driverkit/points/brought.h"

#include <algorithm>
#include <climits>
#include <functional>
#include <iterator>
#include <string_view>
#include <utility>

#include "driverkit/points/image.h"
#include "point/known.h"
#include "records/state.h"

namespace kit {
namespace {

// Of what is asked once in ten minutes a single reply may get lost, and the next one is on its way.
constexpr int kMostInVain = 2;
constexpr int kLatePauses = 3;  // and no pause is known to be usual before as many

thread_local BroughtPoints::Storing* storing = nullptr;

// That reads the same devices into the same points, or -1.
int OtherChannel(int commid) {
  const SIO_PARAM_DEF& port = SioParam[commid];
  const int other = port.InterChannel;
  const bool same = port.DoubleChannelFlag != 0 && other != commid && IsVeloxPtr(other) &&
                    SioParam[other].SendHostPort == port.SendHostPort;
  return same ? other : -1;
}

}  // namespace

void NotedPoints::add(PNT_KIND kind, int point) {
  if (point < 0 || (kind != PNT_AI && kind != PNT_DI && kind != PNT_PI && kind != PNT_SAM)) return;
  if (runs_.empty() || runs_.back().kind != kind || point < runs_.back().first ||
      point > runs_.back().end)
    runs_.push_back({kind, point, point + 1});
  else if (point == runs_.back().end)
    ++runs_.back().end;
}

void NotedPoints::markInvalid(int commid) const {
  for (const Run& run : runs_) MarkInvalid(commid, run.kind, run.first, run.end - run.first);
}

void NotedPoints::sort() {
  if (runs_.size() < 2) return;
  std::ranges::sort(runs_);
  auto last = runs_.begin();
  for (auto run = last + 1; run != runs_.end(); ++run) {
    if (run->kind == last->kind && run->first <= last->end)
      last->end = std::max(last->end, run->end);
    else
      *++last = *run;
  }
  runs_.erase(last + 1, runs_.end());
}

// Mostly an event's point, which is known.
void NotedPoints::join(const NotedPoints& others) {
  const auto isKnown = [this](const Run& one) {
    const auto behind = std::ranges::upper_bound(runs_, Run{one.kind, one.first, INT_MAX});
    return behind != runs_.begin() && std::prev(behind)->kind == one.kind &&
           std::prev(behind)->end >= one.end;
  };
  if (std::ranges::all_of(others.runs_, isKnown)) return;
  runs_.insert(runs_.end(), others.runs_.begin(), others.runs_.end());
  sort();
}

bool NotedPoints::meets(const NotedPoints& others) const {
  auto other = others.runs_.begin();
  for (const Run& run : runs_) {
    while (other != others.runs_.end() &&
           std::pair(other->kind, other->end) <= std::pair(run.kind, run.first))
      ++other;
    if (other == others.runs_.end()) return false;
    if (other->kind == run.kind && other->first < run.end) return true;
  }
  return false;
}

void NotedPoints::remove(const NotedPoints& others) {
  std::vector<Run> left;
  auto other = others.runs_.begin();
  for (Run run : runs_) {
    while (other != others.runs_.end() &&
           std::pair(other->kind, other->end) <= std::pair(run.kind, run.first))
      ++other;
    for (auto gone = other; run.first < run.end && gone != others.runs_.end() &&
                            gone->kind == run.kind && gone->first < run.end;
         ++gone) {
      if (gone->first > run.first) left.push_back({run.kind, run.first, gone->first});
      run.first = std::max(run.first, gone->end);
    }
    if (run.first < run.end) left.push_back(run);
  }
  runs_ = std::move(left);
}

BroughtPoints::Storing::Storing(BroughtPoints& book, Bringer bringer, int number, Report report)
    : book_(book),
      bringer_(bringer),
      number_(number),
      report_(report),
      outer_(std::exchange(storing, this)) {}

// A refusal brings none.
BroughtPoints::Storing::~Storing() {
  storing = outer_;
  if (!changed_.empty()) book_.store(kChange, 0, changed_, report_);
  if (!points_.empty()) book_.store(bringer_, number_, points_, report_);
}

void Note(PNT_KIND kind, int point) {
  if (storing != nullptr) storing->points_.add(kind, point);
}

void NoteEvent(int point) {
  if (storing != nullptr) storing->changed_.add(PNT_DI, point);
}

BroughtPoints::Storing BroughtPoints::told(int kind, std::span<const BYTE> says) {
  const std::string_view text(reinterpret_cast<const char*>(says.data()), says.size());
  return {*this, kReport, kind, {.says = std::hash<std::string_view>{}(text)}};
}

void BroughtPoints::store(Bringer bringer, int number, NotedPoints& points, const Report& report) {
  points.sort();
  if (bringer == kChange) {
    // A request or a report may bring the same points, and goes on answering for them.
    changed_.join(points);
    return;
  }
  std::vector<Batch>& own = bringers_[{bringer, number}];
  if (const auto same = std::ranges::find(own, points, &Batch::points); same != own.end())
    return same->heard(report);
  // Some of them came in other company until now, or were somebody else's. What their last bringer
  // leaves out from now on has its own time.
  Batch one;
  for (auto& [key, batches] : bringers_) {
    for (Batch& batch : batches) {
      if (!batch.points.meets(points)) continue;
      if (&batches == &own && batch.usual >= one.usual) {
        one.age = batch.age;
        one.usual = batch.usual;
        one.pauses = batch.pauses;
      }
      batch.points.remove(points);
    }
    std::erase_if(batches, [](const Batch& batch) { return batch.points.empty(); });
  }
  one.heard(report);
  one.points = std::move(points);
  own.push_back(std::move(one));
}

// A single pause may be longer than usual: the next one is late only behind three of that length.
// In a burst of old reports none is learnt, and three that say the same again make it a habit.
void BroughtPoints::Batch::heard(const Report& report) {
  tries = 0;
  valid = true;
  const bool again = std::exchange(says, report.says) == report.says;
  if (age < report.together) return;
  usual = std::max(age, usual - age / 8);
  if (pauses < kLatePauses) pauses = again ? pauses + 1 : 0;
  age = 0;
}

void BroughtPoints::toldChanges(int kind) {
  const auto found = bringers_.find({kReport, kind});
  if (found == bringers_.end()) return;
  for (Batch& batch : found->second) {
    batch.age = 0;
    if (batch.pauses < kLatePauses) batch.pauses = 0;  // the next one may come because of it
  }
}

void BroughtPoints::linkedAnew() {
  for (auto& [key, batches] : bringers_)
    for (Batch& batch : batches)
      if (batch.pauses < kLatePauses) batch.pauses = 0;
}

void BroughtPoints::expire(int commid, Batch& batch) {
  if (!std::exchange(batch.valid, false)) return;
  markInvalid(commid, batch.points);
}

void BroughtPoints::markInvalid(int commid, NotedPoints points) const {
  if (const int other = OtherChannel(commid); other >= 0) {
    const BroughtPoints& book = BroughtBy(other, device_);
    points.sort();
    points.remove(book.changed_);
    for (const auto& [key, batches] : book.bringers_)
      for (const Batch& batch : batches)
        if (batch.valid) points.remove(batch.points);
  }
  points.markInvalid(commid);
}

void BroughtPoints::asked(int commid, int request, double now, double silence) {
  const double takenOver = TakenOverAt(commid);
  if (std::exchange(askedSince_, takenOver) != takenOver) NoteFirstTry(commid);
  const auto found = bringers_.find({kRequest, request});
  if (found == bringers_.end()) return;
  for (Batch& batch : found->second) {
    if (batch.tries == 0) batch.since = now;
    const int inVain = batch.tries++;
    if (inVain >= kMostInVain && now - batch.since > silence) expire(commid, batch);
  }
}

void BroughtPoints::look(int commid, double seconds, double silence) {
  for (auto& [key, batches] : bringers_) {
    if (key.first != kReport) continue;
    for (Batch& batch : batches) {
      batch.age += seconds;
      if (batch.pauses == kLatePauses && batch.age > std::max(kLatePauses * batch.usual, silence))
        expire(commid, batch);
    }
  }
}

void BroughtPoints::lose(int commid) {
  for (auto& [key, batches] : bringers_)
    for (Batch& batch : batches) {
      markInvalid(commid, batch.points);
      batch.valid = false;
      batch.age = 0;  // the pause is the device's
      if (batch.pauses < kLatePauses) batch.pauses = 0;
    }
  markInvalid(commid, std::exchange(changed_, {}));
}

}  // namespace kit
