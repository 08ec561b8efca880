// A relay's answers about its settings. They keep the setting points and their files up to date,
// teach how the relay lays its group out, and go to the protection host that waits for them. A
// write that the relay confirms is executed, one that it refuses is aborted.
#include "base/log.h"
#include "base/text/charset.h"
#include "base/text/format.h"
#include "base/time/xtime.h"
#include "driverkit/disturbances/comtrade.h"
#include "drivers/protection/buban103/master/master.h"
#include "drivers/protection/choices.h"
#include "drivers/protection/relayport.h"
#include "point/pointimage.h"
#include "point/settings/settingsfiles.h"
#include "records/state.h"

namespace buban103 {
namespace {

using iec103::DataSet;
using iec103::Value;

// The kinds of description in the order in which they are read, and the values that a setting has.
constexpr struct PASS {
  BYTE kod;
  // How many consecutive values one entry takes in this kind of description. readSet divides by it
  // to find the entry that a value belongs to.
  int values;
} kPasses[] = {{iec103::kName, 1},
               {iec103::kPrecision, 2},
               {iec103::kDimension, 1},
               {iec103::kRange, 3},
               {iec103::kActualValue, 1}};

// Points into kPasses itself, so that endPass can step to the next kind by raising the pointer.
// Null for a kind that isn't read in passes.
const PASS* PassOf(BYTE kod) {
  const auto* pass = std::ranges::find(kPasses, kod, &PASS::kod);
  return pass == std::end(kPasses) ? nullptr : pass;
}

// The host that an answer is for. The answer to a read that was under way doesn't end its write,
// and what was given up or aborted isn't executed any more.
int HostFor(Port& port, const DEVDEF& device, bool read) {
  // The result -1 means that nobody gets the answer; the callers still keep the values in that
  // case. A read's answer gives -1 during a write, a write's answer gives -1 once abortedAt is
  // set, and both do after kGivenUp.
  const DWORD function = device.m_u32FuncCode;
  const bool writes = function == kWriteSettings || function == kWriteOneSetting;
  const bool aborted = !read && device.abortedAt;
  return (read && writes) || aborted || function == kGivenUp ? -1 : HostOf(port, device);
}

// True for a frame of a reading that the host hasn't asked for.
bool IsOwnReading(GROUPDEF& group, const Asdu& asdu) {
  // The time is renewed with each frame that belongs to the reading, so ownSince tells when its
  // latest frame came and not when it began.
  if (asdu.inf() != iec103::kReadGroup || !group.ownSince) return false;
  group.ownSince = TimeEx2();
  return true;
}

// Of a setting whose point has no name. The same one of another group is another setting.
std::string NameOf(const Model& model, int index) {
  // Falls back on group and entry, so group 2, entry 5 without a name becomes "2-5". If several
  // settings of the model share a name, each gets its place appended, such as "Name 2-5", which
  // keeps them apart in the files.
  const GROUPDATADEF& setting = model.settings[index];
  const std::string name = kit::comtrade::Field(ToUtf8(setting.m_szName));
  const std::string place = Format("%d-%d", setting.u8Group, setting.u8ItemNo);
  if (name.empty()) return place;
  const auto same = std::ranges::count(model.settings, setting.m_szName, &GROUPDATADEF::m_szName);
  return same == 1 ? name : name + " " + place;
}

// Handles one frame for one group. It is built anew for each frame, and what must outlast the
// frame lives in the group and the device, above all the position that position_ refers to.
class SettingsAnswer {
 public:
  // The order of the members matters here: read_, own_ and host_ are set in turn, and answer_
  // needs host_. With report set, IsOwnReading isn't called, so a reported value doesn't renew the
  // time of a reading.
  SettingsAnswer(Port& port, DEVDEF& device, GROUPDEF& group, const Asdu& asdu, bool report = false)
      : port_(port),
        device_(device),
        group_(group),
        asdu_(asdu),
        position_(group.m_u32CurPntNo),
        read_(asdu.inf() == iec103::kReadGroup || asdu.inf() == iec103::kReadEntry),
        own_(!report && IsOwnReading(group, asdu)),
        host_(report || own_ || device.hostRead ? -1 : HostFor(port, device, read_)),
        is7SJ58_(device.ProtocolVersion == Family::k7SJ58),
        answer_(port, device, host_) {
    answer_.full = kit::ProtectMessage::kMostData;  // one frame, one message
    begin(numberAt(position_));
  }

  void Buban103GDprocessWithPFIXToScada();  // and of 7SJ58 relays
  void Buban1037SJ686WithPFIXToScada();
  void keep(const DataSet& set);
  bool forHost() const { return host_ >= 0; }
  bool own() const { return own_; }

 private:
  // Starts a run of values in the message. The numbers after the first follow by counting, so a
  // gap needs a new begin.
  void begin(int number) { answer_.values(asdu_.firstKod(), start_ = number); }
  // Positions count from 1 and index the group's lists less one. Past the end of the group the
  // position itself serves as the number, so this can be called after the last setting.
  int numberAt(int position) const {
    return position <= group_.size() ? group_.info->numbers[position - 1] : position;
  }
  // Needs a position_ within the group; readSet calls it, directly or through store, after find
  // has set the position.
  const GROUPDATADEF& expected() const {
    return device_.model->settings[group_.info->settings[position_ - 1]];
  }
  void place(int entry);
  bool find(int entry);
  void readSet(const DataSet& set);
  void readSet7SJ686(const DataSet& set);
  void learn(const DataSet& set, int index);
  int pointOf(int entry) const;
  void store(int point, const Value& value);
  std::string tableName();
  int settingsWithPoints() const;
  void describe(int point, const Value& value) const;
  void add(int number, const Value& value, bool isSwitch);
  void logPosition(const char* who) const;
  void endPass();
  void close();
  bool concludes() const;
  void conclude();
  void concludeWhole();

  Port& port_;
  DEVDEF& device_;
  GROUPDEF& group_;
  const Asdu& asdu_;
  // A reference to the group's own counter, so a reading that spans several frames goes on where
  // the last one stopped.
  int& position_;
  const bool read_;
  const bool own_;
  // -1 when nobody gets the answer.
  const int host_;
  const bool is7SJ58_;
  SettingsMessage answer_;
  // The number with which the current run of values begins. concludeWhole hands it on to the
  // execution.
  int start_ = 0;
  int last_ = 0;  // the number of the setting that was shown last
};

// Called for the first data set of a frame. Entry 0, or one not above the group's first entry,
// means that the pass starts over: in a group with entries 3, 4 and 6, a frame that begins with 3
// goes back to position 1, while one that begins with 6 keeps the position.
void SettingsAnswer::place(int entry) {
  const auto& settings = group_.info->settings;
  if (entry == 0 || entry <= device_.model->settings[settings.front()].u8ItemNo) position_ = 1;
  begin(numberAt(position_));
}

// False for an entry that the template leaves out.
bool SettingsAnswer::find(int entry) {
  // settingAt gives -1 for an unknown entry. No index in the list is -1, so the search fails for
  // it as it does for a setting outside the group.
  const auto& settings = group_.info->settings;
  const auto found = std::ranges::find(settings, device_.model->settingAt(group_.number(), entry));
  if (found == settings.end()) return false;
  position_ = static_cast<int>(found - settings.begin()) + 1;
  const int number = group_.info->numbers[position_ - 1];
  // A message can only hold numbers that follow each other. After number 4, another 4 (a further
  // value of the same entry) or a 5 goes on in the same message, while a 7 sends what has been
  // gathered and begins a new one at 7.
  if (last_ == 0 || number < last_ || number > last_ + 1) {
    if (last_ != 0 && forHost()) answer_.send();
    begin(number);
  }
  last_ = number;
  return true;
}

// Relays that are written by ASDU 61 have other types there.
void SettingsAnswer::learn(const DataSet& set, int index) {
  // Notes how the relay itself describes a setting. Until the group is initialised a later answer
  // may overwrite an earlier one; after that only places without a generic description are filled.
  // The check of the position keeps learnt from being indexed past its end.
  if (!device_.model->genericSettings() || position_ > group_.size() ||
      (group_.m_bInit && group_.learnt[position_ - 1].generic()))
    return;
  // A data set's header has group, entry, kind, type, size and count, one byte each, so the size
  // is at offset 4 from the start of the set.
  group_.learnt[position_ - 1] = {.u8Asdu = iec103::kGenericData,
                                  .u8Group = group_.number(),
                                  .u8ItemNo = static_cast<BYTE>(set.entry + index),
                                  .u8DataType = set.type,
                                  .u8DataLen = asdu_[iec103::SetWalk::kFirstSet + set.offset + 4]};
}

// Setting points lie in the order of the model's settings: with firstFix 100, the setting at index
// 3 has point 103. An entry without a setting, or one beyond the port's FixNum, gives -1, and its
// value is still answered but not stored.
int SettingsAnswer::pointOf(int entry) const {
  const int setting = device_.model->settingAt(group_.number(), entry);
  const int point = device_.firstFix + setting;
  return setting >= 0 && point < SioParam[port_.commid].m_psVelox->FixNum ? point : -1;
}

// Updates the point first and its file afterwards. A file that can't be written yet therefore
// doesn't hold back the point.
void SettingsAnswer::store(int point, const Value& value) {
  const int commid = port_.commid;
  const float number = FloatOf(value);
  FIX_DEF fix{};
  // The image is read before it is written because the point's type decides which part of the
  // value is used: type 0 takes the float, the others the status byte.
  GetPntMsg(commid, point, &fix, PNT_FIX, PNT_SECOND_VALUE);
  const BYTE kind = expected().iFixDataType;
  if (kind != GROUPDATADEF::kAsItsPoint) fix.fixdatatype = kind == GROUPDATADEF::kSwitch ? 1 : 0;
  // For type 1 a number other than 0 counts as 1. Higher types take the number itself, limited to
  // what a byte holds, so 300 becomes 255.
  BYTE status = value.iDataType == Value::kState ? value.on() : number != 0;
  if (fix.fixdatatype > 1) status = SaturatedTo<BYTE>(number);
  // Here 23 gives status 0 although other numbers than 0 give 1. This holds only where the model
  // leaves the type to the point, and not for 7SJ58 relays.
  if (fix.fixdatatype == 1 && kind == GROUPDATADEF::kAsItsPoint && !is7SJ58_ && number == 23)
    status = 0;
  if (fix.fixdatatype == 0)
    fix.fixdatavalue.fValue = number;
  else
    fix.fixdatavalue.bStatus = status;
  // Kept aside because fix is filled again below for the texts.
  const BYTE type = fix.fixdatatype;
  SetPntMsg(commid, point, &fix, PNT_FIX, PNT_SECOND_VALUE);

  const std::string table = tableName();
  if (table.empty()) return;
  for (const BYTE attr : {PNT_NAME, PNT_MULTIPLIER, PNT_UNIT})
    GetPntMsg(commid, point, &fix, PNT_FIX, attr);
  const int index = point - device_.firstFix;
  SetText(fix.name, TextOf(fix.name).empty() ? NameOf(*device_.model, index)
                                             : SettingName(commid, device_.firstFix, point));
  const std::string unit = std::string(TextOf(fix.Multiplier)).append(TextOf(fix.Unit));
  WriteFixDataToCsvFile(SioParam[commid].MasterPort, device_.index, table.c_str(), index,
                        settingsWithPoints(), type, fix.name, status, number, unit.c_str(), 0,
                        &device_.fixwritedflag, &device_.fixchangewritedflag);
}

// What the files of the relay's settings are called. Empty until the cloud that gets them has named
// the relay: under another name, old ones would pass for changes. A cloud names one relay for each
// of its devices. Others that it forwards, too, wait in vain.
std::string SettingsAnswer::tableName() {
  // Names are cut to this many characters. The wait is in seconds and starts with the first value
  // that finds no name; once it has passed, the relay's type serves as the name.
  constexpr std::size_t kLongest = 126;
  constexpr double kLongestWait = 300;
  const char* name = CloudsName(port_, device_);
  if (name == nullptr && !kit::comtrade::CloudFolders(port_.commid, device_.index).empty()) {
    const double now = TimeEx2();
    if (!device_.namelessSince) device_.namelessSince = now;
    if (!kit::Passed(now, *device_.namelessSince, kLongestWait)) return {};
  }
  if (name != nullptr && *name != 0) return std::string(name).substr(0, kLongest);
  // The first device of a type gets the bare type as its name. Another one gets its index plus one
  // appended, so index 2 gives "TYPE_3" and two relays of one type don't share a file.
  const auto first = std::ranges::find(port_.m_psDev, device_.m_szType, &DEVDEF::m_szType);
  return &*first == &device_ ? device_.m_szType
                             : Format("%s_%d", device_.m_szType.c_str(), device_.index + 1);
}

// Counts up to and including the last generic setting, with the gaps before it. Of 10 settings
// whose last generic one is at index 7, that is 8. The count is then limited to the points that
// the port has left from firstFix on.
int SettingsAnswer::settingsWithPoints() const {
  const auto& settings = device_.model->settings;
  const auto last = std::find_if(settings.rbegin(), settings.rend(),
                                 [](const GROUPDATADEF& setting) { return setting.generic(); });
  return std::min<int>(static_cast<int>(settings.rend() - last),
                       SioParam[port_.commid].m_psVelox->FixNum - device_.firstFix);
}

// Only names and units reach the point this way. Precision and range go to the host but aren't
// stored in the point.
void SettingsAnswer::describe(int point, const Value& value) const {
  FIX_DEF fix{};
  if (asdu_.firstKod() == iec103::kName && value.iDataType == Value::kText) {
    SetText(fix.name, ToUtf8(value.szValue));
    SetPntMsg(port_.commid, point, &fix, PNT_FIX, PNT_NAME);
  } else if (asdu_.firstKod() == iec103::kDimension) {
    SetText(fix.Unit, value.szValue);
    SetPntMsg(port_.commid, point, &fix, PNT_FIX, PNT_UNIT);
  }
}

// Texts and states have forms of their own. Other values become one byte that marks a switch,
// followed by the number as a little-endian float.
void SettingsAnswer::add(int number, const Value& value, bool isSwitch) {
  if (value.iDataType == Value::kText)
    answer_.text(number, value.szValue);
  else if (value.iDataType == Value::kState)
    answer_.state(number, value.on());
  else
    answer_.body().u8(isSwitch ? 1 : 0).f32le(FloatOf(value));
}

// Several values may belong to one entry. A set of ranges that begins at entry 4 and has six
// values gives entries 4, 4, 4, 5, 5, 5, since j is divided by 3. After each value the position
// stands one past the setting, which is how endPass notices the end of the group.
void SettingsAnswer::readSet(const DataSet& set) {
  const PASS* pass = PassOf(set.kod);
  const int each = pass != nullptr ? pass->values : 1;
  // The first value of entry 0 is about the group itself.
  for (int j = set.entry == 0 && !is7SJ58_ ? 1 : 0; j < set.number; ++j) {
    if (!find(set.entry + j / each)) continue;
    // Done before the value is decoded, so the type and size are learnt even from a value that
    // can't be read.
    learn(set, j);
    const auto value = GetOneValueOfASDU10(set, j);
    if (!value) continue;
    FIX_DEF fix{};
    if (const int point = pointOf(set.entry + j / each); point >= 0) {
      // The image is read after store, which may have changed the point's type. That type decides
      // below whether the host sees a switch; without a point, fix stays zero and the value goes
      // out as a number.
      set.kod == iec103::kActualValue ? store(point, *value) : describe(point, *value);
      GetPntMsg(port_.commid, point, &fix, PNT_FIX, PNT_SECOND_VALUE);
    }
    const BYTE kind = expected().iFixDataType;
    add(last_, *value,
        kind == GROUPDATADEF::kAsItsPoint ? fix.fixdatatype != 0 : kind == GROUPDATADEF::kSwitch);
    ++position_;
  }
}

// A reading that is under way goes on where it was.
void SettingsAnswer::keep(const DataSet& set) {
  // readSet moves the position that the group shares with its reading, so it is put back
  // afterwards. Otherwise the next frame of the reading would go on from the reported setting.
  const int next = position_;
  if (read_) readSet(set);
  position_ = next;
}

// Entry e has position e + 1 here. When a single entry is read, the position comes from the set,
// and the message begins with the first set of the frame.
void SettingsAnswer::readSet7SJ686(const DataSet& set) {
  if (asdu_.inf() == iec103::kReadEntry || device_.readFixStep) {
    position_ = set.entry + 1;
    if (set.offset == 0) begin(position_);
  }
  // Fills left-out entries so that the numbers stay in step. At position 3, a set for entry 5
  // gives "RESERVE" for 3, 4 and 5, and its value then gets number 6.
  for (; position_ <= set.entry && PassOf(asdu_.firstKod()) != nullptr; ++position_)
    answer_.text(position_, "RESERVE");
  if (set.kod != asdu_.firstKod()) return;
  for (int j = 0; j < set.number; ++j) {
    learn(set, j);
    const auto value = GetOneValueOfASDU10(set, j);
    if (!value) continue;
    // A number that equals a listed choice is answered with the choice's text. The first match
    // counts, and the learnt type plays no part.
    const auto& choices = protection::kSerialChoices;
    const auto choice = std::ranges::find_if(choices, [&](const protection::SETTING_CHOICE& one) {
      return static_cast<float>(one.Txt_Value) == FloatOf(*value);
    });
    choice != choices.end() ? answer_.text(position_, choice->Txt_String)
                            : add(position_, *value, false);
    ++position_;
  }
}

void SettingsAnswer::logPosition(const char* who) const {
  VLOG("%s pGroupParam->m_iPntNum = %d, pGroupParam->m_u32CurPntNo = %d, pustartNo:%d\n", who,
       group_.size(), position_, start_);
}

// Does nothing until the position has passed the last setting. Then the position goes back to 1
// and the relay is asked for the next kind in kPasses, so names are followed by precision and so
// on until the actual values, after which nothing more is asked. m_bInit is thus set after the
// first complete pass and not after the last.
void SettingsAnswer::endPass() {
  if (position_ <= group_.size()) return;
  group_.m_bInit = true;
  position_ = 1;
  const PASS* pass = PassOf(asdu_.firstKod());
  if (pass != nullptr && ++pass != std::end(kPasses))
    MakeGenIdentCommand_CAsdu21(port_, device_, iec103::kReadGroup, group_.number(), 0, pass->kod);
}

// Ends a host's read with a closing message. It waits for the last frame and for an initialised
// group, and applies to a read of all settings, or for 7SJ58 relays also to a read of one.
// Clearing the function code keeps a later frame from closing the same read again.
void SettingsAnswer::close() {
  const DWORD function = device_.m_u32FuncCode;
  if (is7SJ58_)
    VLOG(
        "Buban1037SJ58WithPFIXToScada: pGroupParam->m_bInit = %d, "
        "pDevParam->m_sDevParam.m_u32FuncCode = %u, pGroupParam->m_iPntNum = %d\n",
        group_.m_bInit, function, group_.size());
  const bool one = function == kReadOneSetting || function == kReadOneSettingToo;
  if (asdu_.continues()) return;
  if (!group_.m_bInit || (function != kReadSettings && !(one && is7SJ58_))) return;
  if (is7SJ58_) VLOG("Buban1037SJ58WithPFIXToScada: hREADDATAEND\n");
  protection::SendDone(answer_);
  for (int slot = 1; is7SJ58_ && slot < kSlots; ++slot)
    VLOG("Buban1037SJ58WithPFIXToScada: pLinkParam->m_sVeloxCmdParam[%d].m_iVeloxMsgType = 0\n",
         slot);
  device_.m_u32FuncCode = 0;
}

bool SettingsAnswer::concludes() const {
  const BYTE cause = asdu_.cot();
  return cause == iec103::kWrite || cause == iec103::kWriteConfirmed ||
         cause == iec103::kWriteRefused;
}

// Does nothing for the answer to a read, whose cause is none of the three.
void SettingsAnswer::conclude() {
  if (concludes())
    ConcludeWrite(port_, device_, answer_.head, asdu_.cot() != iec103::kWriteRefused);
}

// The host hears of success when the relay has executed what it has confirmed.
void SettingsAnswer::concludeWhole() {
  // While confirmations are outstanding, nothing goes to the host from here. A refusal ends the
  // matter at once with a closing message; otherwise the kind and the first number are noted in
  // executing, which also keeps Buban103GDprocessWithPFIX from ending the host's command.
  conclude();
  if (device_.unconfirmed > 0) return;
  if (asdu_.cot() == iec103::kWriteRefused) return protection::SendDone(answer_);
  device_.executing = {asdu_.firstKod(), static_cast<DWORD>(start_)};
}

void SettingsAnswer::Buban103GDprocessWithPFIXToScada() {
  // The values are walked only for reads. Sets of another kind than the frame's first are passed
  // over, because one message carries one kind.
  iec103::SetWalk walk{asdu_, kDialect};
  for (DataSet set; read_ && walk.next(set);) {
    if (set.offset == 0) place(set.entry);
    if (set.kod == asdu_.firstKod()) readSet(set);
  }
  logPosition(!is7SJ58_        ? "Buban103GDprocessWithPFIXToScada:"
              : group_.m_bInit ? "Buban1037SJ58WithPFIXToScada: pGroupParam->m_bInit = 1,"
                               : "Buban1037SJ58WithPFIXToScada: pGroupParam->m_bInit = 0,");
  // Comes before the check for a host, since a reading of the driver's own must go on to its next
  // pass, too.
  endPass();
  if (!forHost()) return;
  // A group whose settings aren't written singly is concluded as a whole, and then the frame's own
  // message isn't sent first.
  if (concludes() && !group_.info->m_bSingleWriteFix) return concludeWhole();
  answer_.send();
  close();
  conclude();
}

// These relays count their entries from 0 and leave some out. Their setting points stay as they
// are.
void SettingsAnswer::Buban1037SJ686WithPFIXToScada() {
  iec103::SetWalk walk{asdu_, kDialect};
  for (DataSet set; read_ && walk.next(set);) readSet7SJ686(set);
  logPosition("Buban1037SJ686WithPFIXToScada:");
  endPass();
  if (!forHost()) return;
  answer_.send();
  conclude();
  if (device_.unconfirmed > 0) return;
  // Cleared only after the sets have been read and the message built, as both depend on it. It
  // also stays set while confirmations are outstanding.
  device_.readFixStep = false;
  if (asdu_.continues()) return;
  answer_.head.uFuncCode = PROTECT_DONE;
  answer_.send();
  group_.m_bInit = true;
  VLOG("Buban1037SJ686WithPFIXToScada: 无后续帧,over!1!!!\n");
}

// Each item has its magnitude in two bytes; the third has the decimals, the type and the sign.
void Buban103ScadaProtocolAsdu61Setting(Port& port, DEVDEF& device, const Asdu& asdu, int host) {
  // The two low bits of the third byte choose the scale, bit 7 the sign and bit 4 the type. A
  // magnitude of 1234 with 0x92 gives 1234 * 0.01 * -1 = -12.34 and type 1.
  constexpr double kScales[] = {1, 0.1, 0.01, 0.001};
  GROUPDEF* group = device.m_saGroupDef.empty() ? nullptr : &device.m_saGroupDef.front();
  SettingsMessage answer(port, device, host);
  // One byte holds both: 0x21 is CPU 2, setting group 1.
  answer.head.cCPUNo = asdu[6] >> 4;
  answer.head.cFixNo = asdu[6] & 15;
  answer.head.uFuncCode = PROTECT_SETTINGS;
  answer.values(iec103::kActualValue, asdu[7] + 1);
  ByteReader in{asdu.from(8)};
  // asdu[7] counts from 0, the numbers for the host from 1. The loop ends with the announced count
  // or with the last whole item of three bytes, so a short frame yields what it has.
  for (int at = asdu[7], left = asdu.vsq() & 0x3F; left > 0 && in.left() >= 3; ++at, --left) {
    const WORD magnitude = in.u16le();
    const BYTE form = in.u8();
    const auto value = static_cast<float>(magnitude * kScales[form & 3] * (form & 0x80 ? -1 : 1));
    // Only the first description of an item is kept, and only in the device's first group.
    if (group != nullptr && at < group->size() && group->learnt[at].u8Asdu == 0)
      group->learnt[at] = {.u8Asdu = kSettings, .u8DataType = static_cast<BYTE>(form >> 4 & 1)};
    FIX_DEF fix{};
    fix.fixdatavalue.fValue = value;
    if (device.hasSetting(device.firstFix + at))
      SetPntMsg(port.commid, device.firstFix + at, &fix, PNT_FIX, PNT_SECOND_VALUE);
    answer.number(at + 1, value);
  }
  if (group != nullptr) group->m_bInit = true;
  // The points and the learnt types are up to date by now, whether or not a host waits.
  if (host < 0) return;
  answer.send();
  if (device.m_u32FuncCode == kReadSettings) {
    DebugPrint("MakeInteractionCmd_6");
    protection::SendDone(answer);
    device.m_u32FuncCode = 0;
  }
  if (asdu.inf() == kAllConfirmed || asdu.inf() == kOneConfirmed)
    ConcludeWrite(port, device, answer.head, true);
}

}  // namespace

// An index past the texts gives an empty string and not null. tableName waits for a name only on
// null, so such a device gets its type as the name right away.
const char* CloudsName(const Port& port, const DEVDEF& device) {
  return device.index < kDeviceTexts
             ? SioParam[SioParam[port.commid].MasterPort].m_psVelox->m_pStrDeviceName[device.index]
             : "";
}

// Never sent when no host waits.
SettingsMessage::SettingsMessage(const Port& port, const DEVDEF& device, int host)
    : ProtectMessage(port.commid, host, device.m_iProvAddr,
                     device.readFixStep ? PROTECT_ONE_SETTING : PROTECT_SETTINGS) {
  head.cCPUNo = device.m_u8CPUNo;
}

// The answer object is built even for a group without settings or a frame that is too short,
// because the steps after it still need to know whose answer it was. The check of the size matters
// to place, which takes the group's first setting.
void Buban103GDprocessWithPFIX(Port& port, DEVDEF& device, GROUPDEF& group, const Asdu& asdu) {
  SettingsAnswer answer(port, device, group, asdu);
  if (group.size() != 0 && asdu.size() >= kShortestSettings)
    device.ProtocolVersion == Family::k7SJ686 ? answer.Buban1037SJ686WithPFIXToScada()
                                              : answer.Buban103GDprocessWithPFIXToScada();
  if (answer.forHost()) device.hostWaits.reset();
  if (asdu.continues()) return;
  // After the last frame of an own reading the position returns to 1, so the next one starts at
  // the group's beginning even if this one stopped early.
  if (answer.own()) {
    group.ownSince.reset();
    group.m_u32CurPntNo = 1;
  }
  // The command stays open while confirmations are outstanding or an execution is under way.
  if (answer.forHost() && device.unconfirmed == 0 && device.m_u32FuncCode != kGivenUp &&
      !device.executing)
    EndHostCommand(port, device);
}

void KeepReportedSettings(Port& port, DEVDEF& device, GROUPDEF& group, const Asdu& asdu,
                          const DataSet& set) {
  // Built as a report, the answer has no host, so the values reach the points and files but no
  // message is sent.
  if (device.ProtocolVersion != Family::k7SJ686)
    SettingsAnswer(port, device, group, asdu, true).keep(set);
}

void Buban103XujiSettingprocess(Port& port, DEVDEF& device, const Asdu& asdu) {
  device.readingSince.reset();
  // Chosen before the answer is handled: a finished read sets m_u32FuncCode to 0, and HostFor
  // judges by that code. The same host then decides whether the command is ended.
  const int host = HostFor(port, device, asdu.inf() == kReadAll);
  if (asdu.inf() == kAllConfirmed || asdu.inf() == kOneConfirmed) WriteGivenUp(port, device);
  if (asdu.size() >= kShortestSettings)
    Buban103ScadaProtocolAsdu61Setting(port, device, asdu, host);
  if (host >= 0) EndHostCommand(port, device);
}

}  // namespace buban103
