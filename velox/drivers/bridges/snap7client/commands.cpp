// Controls, set points and the clock. The slots check a command and queue it; the writing thread
// sends it, once, and tells whoever gave it. What fails goes to the log, too.
#include "drivers/bridges/commands.h"

#include <bit>

#include "base/debugtext.h"
#include "base/lock.h"
#include "base/log.h"
#include "base/text/format.h"
#include "base/time/xtime.h"
#include "driverkit/controls/passdown.h"
#include "drivers/bridges/otherline.h"
#include "drivers/bridges/snap7client/port.h"
#include "drivers/bridges/snap7client/snap7client.h"
#include "point/pointimage.h"
#include "port/iopass.h"
#include "records/state.h"
#include "route/bysource.h"

namespace snap7client {
namespace {

using namespace std::chrono_literals;

// The type comes from the linked analog point. Encode and ReadBack both go by it and have to agree
// on the width and form of each type.
enum AoType { kShort = 0, kFloat = 1 };  // any other is an integer of four bytes
constexpr int kRoutedBytes = 13, kRowBytes = 8;
constexpr auto kBetweenTries = 60s;  // for a second connection

// Gives false in every case, so that callers can log and fail in one return. A clock order fails
// silently. The log counts ports from 1.
bool Refuse(const Port& port, const Order& order, const std::string& why) {
  if (order.what != Order::kClock)
    VLOG("commid = %d: %s %d failed: %s\n", port.commid + 1,
         order.what == Order::kSetPoint ? "set point" : "control", order.number, why.c_str());
  return false;
}

// Runs in the slots' threads and touches no connection. The check for room and the push share one
// lock, so the queue can't outgrow its limit. True means queued, not sent: MayLeave looks for
// obstacles again when the order's turn comes.
bool Queue(Port& port, const Order& order) {
  const VeloxLock lock;
  if (const char* obstacle =
          bridges::ObstacleTo(port.commid, order.since, order.what == Order::kBit))
    return Refuse(port, order, obstacle);
  if (!port.S7Client_write || port.orders.size() >= bridges::kMostWaiting)
    return Refuse(port, order, "there is no room for it");
  port.orders.push_back(order);
  // RunWriter sleeps for up to an hour at a time; without the nudge the order would lie there that
  // long.
  port.writer.nudge();
  return true;
}

// Points count from 1, so point 1 is m_sYkConfig[0]. A unit with a negative device is as good as
// none. The result points into the port's own list and must not outlive it.
const SNAP7_CLIENTYKUNIT* FindUnit(const Port& port, int number) {
  const int units = static_cast<int>(port.m_sYkConfig.size());
  if (number < 1 || number > units)
    ConsolePrint("snap7--ykpoint=%d, pPortParam->m_sYkConfig.m_iYkNum=%d\n", number, units);
  else if (const SNAP7_CLIENTYKUNIT& unit = port.m_sYkConfig[number - 1]; unit.device < 0)
    ConsolePrint("snap7--ykpoint=%d, iDevNo=%d\n", number, unit.device);
  else
    return &unit;
  return nullptr;
}

// Only the first step of a unit counts. A selection makes the connection for what follows.
void MakeSnap7_ClientYkYtCommand(Port& port, const kit::Control& control) {
  ConsolePrint("snap7--ykpoint=%d\n", control.point);
  const SNAP7_CLIENTYKUNIT* unit = FindUnit(port, control.point);
  // A unit without steps for this direction is refused here, whatever the phase. The front()
  // further down relies on it.
  if (unit == nullptr || unit->steps(control.close()).empty())
    return kit::RefuseControl(port.commid, control);
  const kit::Control::Phase phase = control.phase();
  if (phase == kit::Control::kCancel) {
    // The callback tells Withdraw which orders are meant: nothing for a foreign order, otherwise
    // the direction, true for close. A selection's kConnect order isn't matched, as it switches
    // nothing.
    bridges::Withdraw(port.commid, control.point, port.orders,
                      [&](const Order& order) -> std::optional<bool> {
                        if (order.what != Order::kBit || order.number != control.point) return {};
                        return order.data[0] != 0;
                      });
    kit::Ended(port.commid, control, true);
  }
  if (phase != kit::Control::kSelect && phase != kit::Control::kExecute) return;
  const kit::ControlStep& step = unit->steps(control.close()).front();
  // A selection queues a mere kConnect, an execution the bit itself. The step's fields carry other
  // things than they are called: `pause` holds the area, `code` the bit, and the unit's
  // m_wFuncCode the DB number. Start counts in bits, so byte 10, bit 3 gives 10 * 8 + 3 = 83.
  const Order order{.what = phase == kit::Control::kExecute ? Order::kBit : Order::kConnect,
                    .number = control.point,
                    .given = control.given,
                    .item = {.Area = step.pause,
                             .WordLen = s7::S7WLBit,
                             .DBNumber = unit->m_wFuncCode,
                             .Start = step.address * 8 + step.code,
                             .Amount = 1},
                    .data = {control.close()}};
  // A selection is confirmed as soon as it is queued, before the connection is there. An execution
  // gets its result later, from CarryOut.
  if (!Queue(port, order))
    kit::RefuseControl(port.commid, control);
  else if (phase == kit::Control::kSelect)
    kit::ConfirmSelect(port.commid, control);
}

// False for what is no number, or would become another one in so few bytes.
bool Encode(double value, Order& order) {
  // Amount gets the width in bytes, 2 or 4, which ReadBack uses again for its read.
  const int width = order.item.Amount = order.aoType == kShort ? 2 : 4;
  // Integers lose their fraction: 12.7 is sent as 12. For two bytes span is 65536.
  const double whole = std::trunc(value), span = std::ldexp(1, 8 * width);
  ByteWriter out(order.data);
  if (order.aoType == kFloat) {
    out.f32be(static_cast<float>(value));
    return std::isfinite(value);
  }
  // Saturating first keeps the conversion defined for huge values and NaN; the range check then
  // turns them down.
  out.number(SaturatedTo<std::int64_t>(whole), width, true);
  // The range covers signed and unsigned readings alike. With two bytes, -32768 to 65535 pass, and
  // 65535 goes out as the same bits as -1; 65536 is refused. NaN fails both comparisons.
  return whole >= -span / 2 && whole < span;
}

// True when the order is queued; on false the caller refuses the set point. The value comes from
// `point`, while `row` is there for the log and must have eight bytes. `routed` merely leaves out
// some of the debug text.
bool MakeSnap7AoCtrlCommand(Port& port, const kit::SetPoint& point, const BYTE* row, bool routed) {
  if (point.number > std::ssize(port.m_sYsConfig)) DebugPrint("遥设点号超出配置遥设命令数量");
  if (point.number < 1 || point.number > std::ssize(port.m_sYsConfig)) return false;
  const SNAP7_CLIENTYSUNIT& unit = port.m_sYsConfig[point.number - 1];
  ConsolePrint("snap7 ys sequnce:%02x %02x %02x %02x\n", row[4], row[5], row[6], row[7]);
  // Amount and the data are still missing here; Encode fills them in. The lookup wants the set
  // point counted from 0. The analog point it finds supplies the type and later receives the value
  // that ReadBack gets.
  Order order{.what = Order::kSetPoint,
              .number = point.number,
              .item = {.Area = unit.wDataType, .DBNumber = unit.wFuncode, .Start = unit.regAddr},
              .aipnt = FindYcPntFromAoPnt(port.commid, point.number - 1)};
  ConsolePrint("snap7:aipnt = %d\n", order.aipnt);
  AI_DEF linked{};
  if (unit.iDevNo == 0) return Refuse(port, order, "the template has no place for it");
  if (order.aipnt < 0 || GetPntMsg(port.commid, order.aipnt, &linked, PNT_AI, PNT_AO_TYPE) == 0)
    return Refuse(port, order, "no analog point tells its type");
  order.aoType = linked.AoType;
  if (!routed) {
    Say(Format("snap7:aipnt = %d\n", order.aipnt));
    Say(Format("snap7:device %d ys point AO Type = %d \n", unit.iDevNo, order.aoType));
  }
  const std::string place = Format("snap7:DBNumber=%d regaddr=%d wType=%d\n", unit.wFuncode,
                                   unit.regAddr, unit.wDataType);
  Say(place);
  ConsolePrint("snap7:device %d ys point %d AO Type = %d \n%s", unit.iDevNo, point.number,
               order.aoType, place.c_str());
  return Encode(point.value, order) ? Queue(port, order)
                                    : Refuse(port, order, "its type can't hold the value");
}

// --- the writing thread ---

bool Write(Port& port, s7::Client& client, Order& order) {
  // The pointer can't be set any earlier: the order is copied into the queue and out again, and it
  // would still point into an old copy.
  order.item.pdata = order.data.data();
  int result = Cli_WriteMultiVars(client, {&order.item, 1});
  // There are two results: one for the call, one for the item. A call that went through can still
  // carry an item that the PLC turned down.
  if (result == 0) result = order.item.Result;
  return Check_write(result) || Refuse(port, order, s7::Cli_ErrorText(result));
}

// Reads the same place again and gives the value to the linked analog point, so that it shows what
// the PLC really holds. It relies on the pdata that Write has set. The data is zeroed first, so
// that what was sent can't pass for an answer.
void ReadBack(Port& port, s7::Client& client, Order& order) {
  order.data = {};
  if (!Check(port, Cli_ReadMultiVars(client, {&order.item, 1}))) return;
  // Taken after the read, so that nobody waits for the lock while the PLC takes its time.
  const VeloxLock lock;
  UdpSendDebugF(kDebugProtocol, "YS read db - Var Result : %d\n", order.item.Result);
  if (order.item.Result != 0) return;
  ByteReader in(order.data);
  if (order.aoType == kFloat) {
    const float value = in.f32be();
    UdpSendDebugF(kDebugProtocol, "snap7:YS read db commid=%d aipnt=%d fvalue=%f \n",
                  port.commid + 1, order.aipnt, value);
    kit::WriteValue(port.commid, PNT_AI, order.aipnt, value);
    return;
  }
  kit::WriteRaw(
      port.commid, PNT_AI, order.aipnt,
      order.aoType == kShort ? RawOfInt(port.commid, order.aipnt, in.u16be()) : in.u32be());
}

void SetClock(s7::Client& client) {
  const DAY_TIME now = LocalNow();
  // std::tm counts months from 0 and years from 1900: March 2024 becomes 2 and 124.
  const std::tm time{now.Sec,       now.Min,         now.Hour,   now.Day,
                     now.Month - 1, now.Year - 1900, now.WeekDay};
  if (Cli_SetPlcDateTime(client, time) == 0) DebugPrint("snap7:set plc datetime is OK!");
}

// An order may have waited in the queue or for a connection, so what Queue found can be out of
// date.
bool MayLeave(const Port& port, const Order& order) {
  const VeloxLock lock;
  const char* obstacle = bridges::ObstacleTo(port.commid, order.since, order.what == Order::kBit);
  return obstacle == nullptr || Refuse(port, order, obstacle);
}

// Waits for a turn on the connection for reads. False when there is none.
bool BorrowReader(Port& port, std::unique_lock<std::mutex>& turn) {
  // Blocks until the reading side lets go of the connection. On true the caller's `turn` still
  // holds the mutex, and reads stay out until it is released.
  turn = std::unique_lock(port.reading);
  if (!Cli_GetConnected(*port.S7Client)) turn.unlock();
  return turn.owns_lock();
}

// Where no read tells that a line is dead, a command does: the next one leaves over the pair's
// other line.
void LeaveLine(const Port& port) {
  const VeloxLock lock;
  const int other = bridges::OtherLineOf(port.commid);
  // The port is closed only if the pair's other line is open to take over and this port does
  // nothing but write. Otherwise it stays open, and the next command tries again.
  if (other >= 0 && SioParam[other].OpenFlag == kPortOpen && OnlyWrites(port))
    SetPortOpen(port.commid, false);
}

// Commands have a connection of their own. A PLC that has none left for them gets them over that
// for reads, and is asked for another one now and then only: it may leave the call without an
// answer. The clock makes no connection.
s7::Client& ClientFor(Port& port, const Order& order, std::unique_lock<std::mutex>& turn) {
  s7::Client& own = *port.S7Client_write;
  if (Cli_GetConnected(own)) return own;
  const auto now = std::chrono::steady_clock::now();
  const bool calls = order.what != Order::kClock;
  // With a refusal 20 seconds old, a control borrows at once; after 60 it calls for its own
  // connection again. A clock order borrows however old the refusal is.
  const bool borrows = port.refused && (!calls || now - *port.refused < kBetweenTries);
  if (borrows && BorrowReader(port, turn)) return *port.S7Client;
  // A clock order may get a client without a connection here; SetClock then fails without a word.
  if (!calls || CliConnect_writer(port)) return own;
  // Neither connection works, so the line itself seems dead. The unconnected client is returned
  // all the same, and the write that fails on it reports the error.
  if (!BorrowReader(port, turn)) {
    LeaveLine(port);
    return own;
  }
  // Noted only when the connection for reads is alive: then the PLC can be reached and just has
  // none to spare. A dead line mustn't count as a refusal.
  port.refused = now;
  return *port.S7Client;
}

void CarryOut(Port& port, Order& order) {
  const bool isClock = order.what == Order::kClock;
  if (!isClock && !MayLeave(port, order)) return;
  // Lives until the function ends, so a borrowed connection stays ours through the write and the
  // reading back.
  std::unique_lock<std::mutex> turn;
  s7::Client& client = ClientFor(port, order, turn);
  if (isClock) return SetClock(client);
  // A selection is done once ClientFor has tried to connect. The others are checked once more,
  // because connecting or waiting for the turn can take long.
  if (order.what == Order::kConnect || !MayLeave(port, order)) return;
  const bool written = Write(port, client, order);
  // A write that fails on a living connection, for instance for a wrong address, is no reason to
  // leave the line.
  if (!written && !Cli_GetConnected(client)) LeaveLine(port);
  if (order.what == Order::kBit) {
    if (written) ConsolePrint("snap7 yk set bit %d OK!", order.data[0]);
    const VeloxLock lock;
    kit::Ended(port.commid, kit::Execution(order.number, order.data[0] != 0, order.given), written);
    return;
  }
  if (written) {
    Say("snap7: YS Write Value OK!");
    DebugPrint("snap7: YS Write Value OK!");
  }
  // Done after a failed write as well, so that the point goes back to the PLC's actual value.
  ReadBack(port, client, order);
}

// False when nothing was waiting.
bool WriteNext(Port& port) {
  // Takes the flags and at most one order under the lock and does the slow work without it, so the
  // slots can go on queueing. The result speaks of the order alone; a round that just closed the
  // connection gives false.
  bool close = false, stale = false;
  std::optional<Order> order;
  {
    const VeloxLock lock;
    close = std::exchange(port.closeWriter, false);
    stale = std::exchange(port.writerStale, false);
    if (!port.orders.empty()) {
      order = port.orders.front();
      port.orders.pop_front();
    }
  }
  // Both come before the order, so that it doesn't leave over a connection that was to be dropped.
  // Cli_Disconnect and CliDisconnect are two different functions.
  if (stale) Cli_Disconnect(*port.S7Client_write);
  if (close) CliDisconnect(*port.S7Client_write);
  if (order) CarryOut(port, *order);
  return order.has_value();
}

}  // namespace

// A nudge or the end of the hour starts a round, which goes on until the queue is empty. A stop is
// noticed between two orders; those still waiting are then not sent.
void RunWriter(Port& port, kit::Stop& stop) {
  while (stop.sleep(1h))
    while (!stop.requested() && WriteNext(port)) {
    }
}

}  // namespace snap7client

using namespace snap7client;

// Confirmations are ignored, since this driver gives its own answers to controls.
void Snap7_ClientYkYtProcess(int commid, unsigned char* buf, int len) {
  Port* port = PortOf(commid);
  const auto control = kit::Control::Read(buf, len);
  if (port != nullptr && control && !control->confirmation)
    MakeSnap7_ClientYkYtCommand(*port, *control);
}

void Snap7_ClientAoCtrlProcess(int commid, unsigned char* buf, int len) {
  Port* port = PortOf(commid);
  if (port == nullptr || buf == nullptr) return;
  // One message may hold several set points. `buf` moves on by a row for each, in step with the
  // list, and one that is refused doesn't hold up the rest.
  for (const kit::SetPoint& point : bridges::SetPointsOf(commid, buf, len)) {
    if (!MakeSnap7AoCtrlCommand(*port, point, buf, len == kRoutedBytes)) RefuseSetPoint();
    buf += kRowBytes;
  }
}

void Snap7_ClientSendSystemTime(int commid) {
  Port* port = PortOf(commid);
  if (port == nullptr) return;
  const BYTE mode = SioParam[commid].m_psVelox->CheckTime;
  // The result doesn't matter: a clock order that finds no room is dropped, and nobody waits for
  // an answer.
  if (mode == 2 || mode == 3) Queue(*port, {.what = Order::kClock});
}
