// Remote controls: the slot queues them, and the client's thread carries them out one after the
// other, each as its object's control model asks.
#include "stacks/mms/controls.h"

#include <algorithm>

#include "base/time/xtime.h"
#include "driverkit/controls/underway.h"
#include "drivers/bridges/iec61850/client/port.h"
#include "drivers/bridges/iec61850/iec61850.h"
#include "route/askers.h"

namespace iec61850 {
namespace {

using mms::Buffer;
using mms::Node;
using mms::Reply;
using Command = YKYTPARAM_INFO;
using Outcome = std::function<void(bool done)>;

// A message longer than 10 bytes is turned away in MakeIEC61850CLIENTYkYtCommand. Step 8 is the
// stop that Cancel and ControlValue treat apart, and 3 goes out as the first element of each
// service's origin.
constexpr int kMessageBytes = 10, kStopStep = 8, kRemoteControl = 3;
constexpr std::uint32_t kInterlockCheck = 2;
constexpr double kUntilTermination = 60;  // seconds: disconnectors and tap changers are slow

bool IsOneOf(int step, std::initializer_list<int> steps) { return std::ranges::count(steps, step); }
bool Selects(int model) { return model == mms::kSelected || model == mms::kSelectedEnhanced; }
bool Has(const ALLDATAVALUE& row, const char* part) {
  return row.strLogicNodeName.find(part) != std::string::npos;
}

// Empty for an object that isn't switched, raised or lowered.
Buffer ControlValue(const Node& ctlVal, const Command& command) {
  // An empty result makes ServiceValue and Write give up before anything is sent. A number or
  // boolean takes write_val as it is, so 1 or 0. A two-way bit value takes one of the two
  // positions, or 0 for a stop, whatever write_val says.
  if (ctlVal.type.kind == mms::kFloat) return {};
  if (ctlVal.type.kind != mms::kBits) return ctlVal.holding(command.write_val);
  if (command.order.step == kStopStep) return ctlVal.holding(0);
  return ctlVal.holding(command.write_val != 0 ? mms::kPositionOn : mms::kPositionOff);
}

// Builds the structure for Oper, SBOw or Cancel from the model's own list of parts, so one
// function serves them all. Parts that aren't named here go out as the model holds them. Without a
// usable ctlVal the result is empty, however many other parts there are.
Buffer ServiceValue(const ClientPort& port, const Node& service, const Command& command,
                    BYTE ctlNum) {
  Buffer parts;
  bool valued = false;
  for (const auto& part : service.children) {
    Buffer value = part->encoded();
    if (part->name == "ctlVal") {
      value = ControlValue(*part, command);
      valued = !value.empty();
    } else if (part->name == "origin") {
      value = mms::Wrap(mms::kStructure, {mms::Number(mms::kInteger, kRemoteControl),
                                          mms::Text(mms::kOctets, port.local.name)});
    } else if (part->name == "ctlNum") {
      value = part->holding(ctlNum);
    } else if (part->name == "T") {
      const double now = TimeOfDay();
      value = part->type.kind == mms::kUtcTime ? mms::UtcTime(now) : mms::BinaryTime(now);
    } else if (part->name == "Check") {
      value = mms::Bits(kInterlockCheck, 2);
    }
    // An MMS structure has no names in it, only positions. Each part must therefore be appended,
    // and in the model's order, or the IED would read the later ones as something else.
    mms::Append(parts, value);
  }
  return valued ? mms::Wrap(mms::kStructure, {parts}) : Buffer{};
}

// Each step leaves within the time that the port's controls have, or not at all.
void Send(ClientPort& port, const Command& command, Buffer service, mms::OnReply done) {
  // The time runs from the queueing, so waiting behind other commands counts, and so does a
  // cancellation or selection that goes ahead of the operation. With a limit of 30 seconds and 12
  // gone, the request gets 18. When none is left the callback runs at once, inside this call, with
  // an empty reply.
  const double waited = TimeEx2() - command.since;
  const double left = SioParam[port.commid].m_psVelox->ProvYkYtMsg.m_iTimeOut - waited;
  if (left <= 0) return done({});
  port.current().link.client->ask(std::move(service), std::move(done), left);
}

// The answer may come before this returns: a service that the object lacks, or one without a
// value, calls `then(false)` directly. Callers must have their state in order before they call.
void Write(ClientPort& port, const Command& command, const char* name, BYTE ctlNum, Outcome then) {
  const Node* service = command.object->child(name);
  const Buffer value =
      service != nullptr ? ServiceValue(port, *service, command, ctlNum) : Buffer{};
  if (value.empty()) return then(false);
  Send(port, command, mms::WriteRequest(mms::VariableOf(*service), value),
       [then = std::move(then)](const Reply& reply) { then(reply.written()); });
}

// Takes the selection out of the session even when it has expired, so a stale one is forgotten by
// the asking. A caller that wants to keep a valid one must put it back, as Execute does.
std::optional<Session::Selection> TakeSelection(ClientPort& port, const Node& object) {
  const auto held = port.session.selections.extract(&object);
  if (!held || mms::HasPassed(mms::SelectionSeconds(object), held.mapped().since, port.now))
    return std::nullopt;
  return held.mapped();
}

void Select(ClientPort& port, const Command& command, const Outcome& then) {
  // The IED would take a second selection for another client's.
  if (const auto before = TakeSelection(port, *command.object)) {
    // The cancellation carries the value and number of the selection it ends, but counts against
    // the new command's time. Its outcome is ignored. The second call of Select finds nothing
    // held, because TakeSelection has removed it, and goes on to select.
    Command earlier = command;
    earlier.write_val = before->write_val;
    return Write(port, earlier, "Cancel", before->ctlNum,
                 [&port, command, then](bool) { Select(port, command, then); });
  }
  // The number is a byte and goes from 255 back to 0. The selection's age counts from the asking,
  // not from the answer, so it is never taken for younger than it is.
  const Session::Selection selection{command.write_val, ++port.ctlNum, port.now};
  const Outcome note = [&port, command, selection, then](bool done) {
    if (done) port.session.selections[command.object] = selection;
    then(done);
  };
  // With enhanced security the selection is a write that already tells the value. Otherwise it is
  // a plain read of SBO, and the direction is known on our side only.
  if (command.operationtype == mms::kSelectedEnhanced)
    return Write(port, command, "SBOw", selection.ctlNum, note);
  const Node* sbo = command.object->child("SBO");
  if (sbo == nullptr) return then(false);
  Send(port, command, mms::ReadRequest(mms::VariableOf(*sbo)), [note](const Reply& reply) {
    // 0xA1 holds the list of results in an MMS read response. The IED grants the selection by
    // giving a name; an empty string or anything but a visible string is a refusal.
    const mms::Element name = reply.service().child(0xA1).at(0);
    note(name.tag == mms::kVisible && !name.body.empty());
  });
}

// Frees the queue and answers the master. A command that WorkOffControls has taken must come here,
// or to the callback in Operate, exactly once: `controlling` would otherwise stay set and hold up
// those behind it.
void Finish(ClientPort& port, const Command& command, bool done) {
  port.session.controlling = false;
  kit::Ended(port.commid, command.order, done);
}

// With enhanced security the answer waits for the termination, which may be ahead of the response.
void Operate(ClientPort& port, const Command& command, BYTE ctlNum) {
  // Noted before the request leaves, so that a later cancellation of this object is answered as
  // failed rather than as done.
  port.session.operated.insert(command.object);
  if (command.operationtype < mms::kDirectEnhanced)
    return Write(port, command, "Oper", ctlNum,
                 [&port, command](bool done) { Finish(port, command, done); });
  // Entered before the write, since TakeControlNews can only answer a termination whose command it
  // finds here.
  port.session.unterminated.insert_or_assign(command.object, command);
  Write(port, command, "Oper", ctlNum, [&port, command](bool accepted) {
    // The queue goes on as soon as the IED has responded, without waiting for the termination.
    // Other objects can be controlled meanwhile; WorkOffControls refuses this one until its entry
    // is gone.
    port.session.controlling = false;
    if (accepted)
      Prolong(
          port.commid,
          {command.order.point, command.order.step, command.order.operation, command.order.given},
          kUntilTermination);
    // A termination with a cause may have answered the command already. Whoever removes the entry
    // gives the answer, so the master gets just one.
    if (!accepted && port.session.unterminated.erase(command.object) != 0)
      kit::Ended(port.commid, command.order, false);
  });
}

// A cancellation overtakes what hasn't left. Each is still answered, in its turn.
bool IsCancelled(const ClientPort& port, const Command& command) {
  // The command in hand has left the queue, so what is still in it came later. The cancellation
  // stays there and is worked off in its turn.
  return command.ykyttype != Command::kCancel &&
         std::ranges::any_of(port.dblYkYtParam, [&](const Command& later) {
           return later.ykyttype == Command::kCancel && later.order.point == command.order.point;
         });
}

void Execute(ClientPort& port, const Command& command) {
  // A direct model takes a fresh number for each operation. Below, an operation after a selection
  // must repeat the selection's number.
  if (!Selects(command.operationtype)) return Operate(port, command, ++port.ctlNum);
  const auto selection = TakeSelection(port, *command.object);
  if (selection && selection->write_val == command.write_val)
    return Operate(port, command, selection->ctlNum);
  if (selection) {  // for the other direction
    // TakeSelection has removed it, so it goes back first. Say 1 is selected and 0 is to be
    // executed: while the control life lasts the command fails and the selection stands. After
    // that Select cancels the 1, selects the 0 and the operation follows.
    port.session.selections[command.object] = *selection;
    // Until his time is over, whoever has selected may still execute.
    if (!mms::HasPassed(kit::ControlLife(port.commid), selection->since, port.now))
      return Finish(port, command, false);
  }
  // An execution without a selection makes its own. If a cancellation has arrived meanwhile, the
  // new selection is left in the session, where Cancel will find it and withdraw it from the IED.
  Select(port, command, [&port, command](bool selected) {
    if (!selected || IsCancelled(port, command)) return Finish(port, command, false);
    port.session.selections.erase(command.object);
    // This is still the number that Select has just given out, as no other command is begun while
    // `controlling` is set.
    Operate(port, command, port.ctlNum);
  });
}

// Where nothing is selected there is nothing to cancel; but a tap changer can be stopped.
void Cancel(ClientPort& port, Command command) {
  const Outcome finish = [&port, command](bool done) { Finish(port, command, done); };
  // The write must name the selection that it ends, so write_val and the number are the
  // selection's and not this order's.
  if (const auto selection = TakeSelection(port, *command.object)) {
    command.write_val = selection->write_val;
    return Write(port, command, "Cancel", selection->ctlNum, finish);
  }
  // Without a selection the cancellation has succeeded if the object's last command never got as
  // far as Operate, for instance because IsCancelled held it back.
  if (command.order.step != kStopStep)
    return finish(!port.session.operated.contains(command.object));
  // Only a bit value has a state for stopping. It goes through Execute as an operation of its own,
  // and ControlValue turns step 8 into 0.
  const Node* ctlVal = command.object->find("Oper$ctlVal");
  ctlVal != nullptr && ctlVal->type.kind == mms::kBits ? Execute(port, command) : finish(false);
}

// Empty for a step that the model doesn't know.
std::optional<Command::Type> TypeOf(int model, int step) {
  // The order of the tests matters: under a selecting model whatever is neither selection nor
  // execution cancels. Step 9 is thus a cancellation there, and unknown to a direct model.
  if (IsOneOf(step, {1, 4})) return Command::kSelect;
  if (IsOneOf(step, {2, 5, 7, 10})) return Command::kOperate;
  if (Selects(model) || IsOneOf(step, {3, 6, 8})) return Command::kCancel;
  return std::nullopt;
}

// False when it is refused.
bool Queue(ClientPort& port, const kit::Control& order) {
  const auto& rows = port.szAllDataValue;
  const auto rowWith = [&](const char* first, const char* second) {
    return std::ranges::find_if(rows, [&](const ALLDATAVALUE& row) {
      return row.YkYtEnableFlag && row.YkYtPointNo == order.point && Has(row, first) &&
             Has(row, second);
    });
  };
  // The control model comes from a configuration row, which AddPoint in rows.cpp makes for points
  // with control enabled.
  const auto row = rowWith("$CF$", "$ctlModel");
  if (order.point < 1 || row == rows.end()) {
    ConsolePrint(order.point < 1 ? "MakeIEC61850CLIENTYkYtCommand failed: ykpoint = %d\n"
                                 : "MakeIEC61850CLIENTYkYtCommand failed: unfind ykpoint = %d\n",
                 order.point);
    return false;
  }
  const std::int64_t model = row->leaf->integer();
  // Status-only passes here and is refused by WorkOffControls when its turn comes.
  if (model < mms::kStatusOnly || model > mms::kSelectedEnhanced) return false;
  const bool selects = Selects(static_cast<int>(model));
  const auto type = TypeOf(static_cast<int>(model), order.step);
  // An unknown step is dropped without an answer; false would make the caller report a failure.
  if (!type) return true;
  if (!port.current().up) return false;
  Node* object = ControlObjectOf(*row->leaf);
  if (!selects && type == Command::kSelect) {
    // A direct model has no selection at the IED, so it is confirmed here and nothing is sent.
    // Forgetting the last operation lets a cancellation that follows succeed.
    port.session.operated.erase(object);
    kit::ConfirmSelect(port.commid, order);
    return true;
  }
  // A point that is named by the command itself, such as a reset, has one direction.
  const bool always =
      !selects && IsOneOf(order.step, {2, 3, 7}) && rowWith("$Oper", "$CO$") != rows.end();
  // The connection in use is noted so that the command isn't carried out over the other one after
  // a change. TimeEx2 starts the time that Send measures.
  port.dblYkYtParam.push_back({static_cast<int>(port.CurrentSelidx), order, object, *type,
                               static_cast<int>(model), always || order.close() ? 1 : 0,
                               TimeEx2()});
  WakeClient();
  return true;
}

}  // namespace

void WorkOffControls(ClientPort& port) {
  Session& session = port.session;
  // Runs in each pass, even while a command is under way, and gives up one overdue command at a
  // time. The 60 seconds count from the queueing.
  const auto late = std::ranges::find_if(session.unterminated, [&port](const auto& one) {
    return mms::HasPassed(kUntilTermination, one.second.since, port.now);
  });
  if (late != session.unterminated.end())
    kit::Ended(port.commid, session.unterminated.extract(late).mapped().order, false);

  if (session.controlling || port.dblYkYtParam.empty()) return;
  const Command command = port.dblYkYtParam.front();
  port.dblYkYtParam.pop_front();
  session.controlling = true;
  if (command.object == nullptr || command.operationtype == mms::kStatusOnly ||
      command.ykytselidx != static_cast<int>(port.CurrentSelidx) || !port.current().link.open() ||
      session.unterminated.contains(command.object))
    return Finish(port, command, false);
  // Must come before the erasure below, because Cancel judges by `operated`.
  if (command.ykyttype == Command::kCancel) return Cancel(port, command);
  session.operated.erase(command.object);
  // By now `operated` no longer has the object, so the cancellation that follows is answered as
  // done.
  if (IsCancelled(port, command)) return Finish(port, command, false);
  if (command.ykyttype == Command::kOperate) return Execute(port, command);
  Select(port, command, [&port, command](bool done) { Finish(port, command, done); });
}

void TakeControlNews(ClientPort& port, const mms::ControlNews& news) {
  if (news.cause)
    VLOG("port %d: the IED refuses %.200s, cause %d\n", port.commid + 1, news.reference.c_str(),
         *news.cause);
  // The news names the service, such as Oper, while the commands are kept by its parent, the
  // control object. News without a termination is only logged; nothing is found either when the
  // command was answered before.
  const Node* service = port.remote_vmd_ctrl->find(mms::Name::OfReference(news.reference));
  if (!news.terminated || service == nullptr) return;
  if (const auto ended = port.session.unterminated.extract(service->parent))
    kit::Ended(port.commid, ended.mapped().order, !news.cause);
}

// Both containers are emptied before the first answer goes out, so nothing in them can be answered
// a second time.
void GiveUpControls(ClientPort& port) {
  for (const auto& [object, command] : std::exchange(port.session.unterminated, {}))
    kit::Ended(port.commid, command.order, false);
  for (const Command& command : std::exchange(port.dblYkYtParam, {}))
    kit::Ended(port.commid, command.order, false);
}

}  // namespace iec61850

void MakeIEC61850CLIENTYkYtCommand(int commid, unsigned char* buf, int len) {
  auto* port = iec61850::PortOf<iec61850::ClientPort>(commid);
  if (port == nullptr) return;
  const auto order = kit::Control::Read(buf, len);
  if (!order || len > iec61850::kMessageBytes)
    return ConsolePrint("MakeIEC61850CLIENTYkYtCommand failed: len = %d\n", len);
  // Confirmations are ignored. A refusal is answered here at once; for the rest Queue has seen to
  // the answer or left it to the client.
  if (!order->confirmation && !iec61850::Queue(*port, *order)) kit::Ended(commid, *order, false);
}
