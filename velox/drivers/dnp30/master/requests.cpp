#include "base/time/xtime.h"
#include "drivers/dnp30/clock.h"
#include "drivers/dnp30/master/master.h"
#include "port/portqueue.h"

namespace {

constexpr BYTE kClasses = 60;
constexpr BYTE kIntegrity = 0;
constexpr BYTE kTimeAndDate = 50;

}  // namespace

bool Dnp30IsInUse(int commid, const DNP30DEVPARAM& device, int sequence) {
  if (CheckPollCmdBufEmpty(commid)) return false;  // also what was cleared with its line
  const DNP30DEVPARAM::REQUESTED& request = device.m_requested[sequence];
  return request.state == request.kWaits || request.state == request.kDropped ||
         (request.state == request.kHasLeft && device.m_iAwaited == sequence);
}

bool Dnp30MakeALCommand(int commid, int index, kit::Buffer buffer, FUNCTION function,
                        kit::Bytes objects) {
  DNP30DEVPARAM& device = Dnp30Port(commid)->m_pDevParam[index];
  if (Dnp30IsInUse(commid, device, device.m_iALFrameNo))
    return false;  // so many orders wait already
  BYTE room[dnp3::kMostUserData];
  ByteWriter request(room, sizeof room);
  request.u8(CTRL_FIRST | CTRL_LAST | device.m_iALFrameNo).u8(function).bytes(objects);
  if (!Dnp30TLSplitFrame(commid, index, true, buffer, {request.data(), request.size()}))
    return false;
  device.m_requested[device.m_iALFrameNo] = {TimeEx2()};
  device.m_iALFrameNo = (device.m_iALFrameNo + 1) & 0x0F;
  device.m_bAsked = true;
  return true;
}

bool Dnp30MakeRead(int commid, int index, kit::Buffer buffer, BYTE group, BYTE variation) {
  BYTE room[12];
  ByteWriter objects(room, sizeof room);
  const auto all = [&](BYTE which) { objects.u8(group).u8(which).u8(dnp3::ALL_OBJECTS); };
  if (group == kClasses && variation == kIntegrity)
    for (const BYTE each : {2, 3, 4, 1})
      all(each);  // events first, so that states are the last word
  else if (group == kTimeAndDate)
    objects.u8(group).u8(1).u8(dnp3::COUNT_8).u8(1);
  else
    all(variation);
  return Dnp30MakeALCommand(commid, index, buffer, FUNC_READ, {objects.data(), objects.size()});
}

bool Dnp30MakeWriteTime(int commid, int index, kit::Buffer buffer, DWORD delay) {
  const int eightHours = Dnp30Port(commid)->m_pDevParam[index].m_iOffset8Hour;
  BYTE room[10];
  ByteWriter objects(room, sizeof room);
  objects.u8(kTimeAndDate).u8(1).u8(dnp3::COUNT_8).u8(1);
  objects.number(Dnp30SystemTimeConversion(eightHours) + delay, 6, false);
  return Dnp30MakeALCommand(commid, index, buffer, FUNC_WRITE, {objects.data(), objects.size()});
}

bool Dnp30MakeClearRestart(int commid, int index) {
  constexpr BYTE objects[] = {80, 1, 0, 7, 7, 0};  // indication 7 off
  return Dnp30MakeALCommand(commid, index, kit::kPoll, FUNC_WRITE, objects);
}
