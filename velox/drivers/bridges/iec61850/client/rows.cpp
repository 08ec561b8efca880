// From the points' names to the attributes of the IED, and the names of the report control blocks
// that have no data set of their own.
#include <algorithm>

#include "base/bytes.h"
#include "base/time/xtime.h"
#include "drivers/bridges/iec61850/client/port.h"
#include "point/pointimage.h"

namespace iec61850 {
namespace {

using mms::Node;

constexpr std::size_t kMostBufferedName = 201, kMostUnbufferedName = 200;

// The member pointer lets one AddPoint fill the right number for each kind.
struct PointKind {
  PNT_KIND kind;
  const char* word;
  int ALLDATAVALUE::*number;
};
// Rows are made in this order, and RefreshDataValueParam depends on its being the same each time.
constexpr PointKind kKinds[] = {{PNT_AI, "ai", &ALLDATAVALUE::AiPointNo},
                                {PNT_DI, "di", &ALLDATAVALUE::DiPointNo},
                                {PNT_PI, "pi", &ALLDATAVALUE::PiPointNo},
                                {PNT_SAM, "sam", &ALLDATAVALUE::SamPointNo},
                                {PNT_FIX, "fix", &ALLDATAVALUE::FixPointNo}};

// Every kind of record begins with the name.
union AnyPoint {
  AI_DEF ai;
  DI_DEF di;
  PI_DEF pi;
  SAM_DEF sam;
  FIX_DEF fix;
};

// The nearest description wins: the leaf's own, else that of the closest node above it.
std::string DescriptionOf(const Node& leaf) {
  for (const Node* node = &leaf; node != nullptr; node = node->parent)
    if (!node->description.empty()) return node->description;
  return "";
}

// A row like `row` for each leaf of the node. False when there is no node.
bool AddRows(ClientPort& port, const Reference& named, Node* node, ALLDATAVALUE row) {
  if (node == nullptr) return false;
  node->forEachLeaf([&](Node& leaf) {
    row.leaf = &leaf;
    row.strLogicNodeName = named.ied + '$' + named.instance + '$' + leaf.fullName().item;
    row.strParamName = DescriptionOf(leaf);
    // The size before push_back is the index of the row that is about to be added, so these lines
    // must stay ahead of it. The quality leads to the same row, and several rows may share one
    // quality; hence the multimap.
    port.rowsOf.emplace(&leaf, port.szAllDataValue.size());
    if (const Node* quality = leaf.beside("q"))
      port.rowsOf.emplace(quality, port.szAllDataValue.size());
    port.szAllDataValue.push_back(row);
  });
  return true;
}

// A control is configured with its data object, wherever in it the point's attribute lies.
void AddPoint(ClientPort& port, const PointKind& kind, int point, const AnyPoint& record) {
  // The name is read through `ai` whatever the kind, which holds as long as the name comes first
  // in each record.
  const Reference named(TextOf(record.ai.name));
  if (named.ied.empty() || named.instance.empty())
    return ConsolePrint("RefreshDataValueParam[%s]: domName = %s, itemName = %s\n", kind.word,
                        (named.ied + named.instance).c_str(), named.item.c_str());
  Node* leaf = named.in(*port.remote_vmd_ctrl);
  // A name may also stop at a node above the leaves. That is logged as missing, but goes on below
  // if it lies in a data object, for its controls' sake.
  const bool found = leaf != nullptr && leaf->leaf() && leaf->object() != nullptr;
  if (!found)
    VLOG("port %d: the IED has no attribute for %s %d \"%.255s\"\n", port.commid + 1, kind.word,
         point + 1, record.ai.name);
  if (leaf == nullptr || leaf->object() == nullptr) return;

  ALLDATAVALUE row;
  row.*kind.number = point;
  if (kind.kind == PNT_DI && record.di.CtrlEnable != 0) {
    row.YkYtEnableFlag = true;
    // Control numbers are kept from 1: ControlNo 4 becomes 5, the number by which Queue looks for
    // it.
    row.YkYtPointNo = record.di.ControlNo + 1;
  }
  // One that is named by its whole Oper has nothing to show, and still controls.
  row.configures = !found;
  // A whole Oper gives a row for each of its leaves. Queue finds these by "$Oper" and "$CO$" and
  // takes the command to have one direction.
  if (found || leaf->constraint() == "CO") AddRows(port, named, leaf, row);

  row.configures = true;
  Node* configuration = leaf->object()->under("CF");
  if (configuration == nullptr) return;
  // All of the object's configuration is taken, ctlModel included; without that row Queue refuses
  // the point.
  if (row.YkYtEnableFlag) AddRows(port, named, configuration, row);
  if (kind.kind == PNT_DI || !found) return;
  // pulsQty is only looked for where there are units, and only for the two kinds that can use it.
  if (AddRows(port, named, configuration->child("units"), row) &&
      (kind.kind == PNT_AI || kind.kind == PNT_PI))
    AddRows(port, named, configuration->child("pulsQty"), row);
}

bool IsOneOf(std::string_view word, std::initializer_list<std::string_view> words) {
  return std::ranges::count(words, word) != 0;
}

// The kind of point that a row makes by its common data class.
int ALLDATAVALUE::*KindByClass(const ALLDATAVALUE& row) {
  // Climbs to the outermost data object, as the class that counts is that one's: a phase inside a
  // WYE is judged as WYE and not by its own class.
  const Node* object = row.leaf->object();
  while (object->parent->object() != nullptr) object = object->parent->object();
  const std::string& cdc = object->cdc;
  const std::string_view constraint = row.leaf->constraint();
  const mms::Type type = row.leaf->type;
  const auto has = [&row](const char* part) {
    return row.strLogicNodeName.find(part) != std::string::npos;
  };
  const bool value = !IsOneOf(row.leaf->name, {"t", "q"});
  const bool state = value && constraint == "ST";
  const bool whole = type.kind == mms::kInteger || type.kind == mms::kUnsigned;
  const bool measured =
      IsOneOf(cdc, {"WYE", "WYE_1", "HWYE", "HWYE_1", "MV", "MV_1", "CMV", "CMV_1", "SAV", "SEQ",
                    "HMV", "DEL", "DEL_1", "HDEL", "HDEL_1", "BSC", "ISC", "APC"});
  // The first match decides, so the order matters. BSC is in this list and the next: its integer
  // state becomes an ai, its two-bit position a di. A BCR is an ai under "$XCBR" and a pi
  // elsewhere.
  if ((measured && (type.kind == mms::kFloat || type.kind == mms::kInteger) && value &&
       IsOneOf(constraint, {"ST", "MX"})) ||
      (cdc == "BCR" && state && has("$XCBR")) || (cdc == "INS" && whole))
    return &ALLDATAVALUE::AiPointNo;
  if (IsOneOf(cdc, {"SPS", "DPS", "BSC", "ISC", "ACT", "ACD", "SPC", "DPC"}) && state &&
      (type.kind == mms::kBoolean || (type.kind == mms::kBits && type.size == 2)))
    return &ALLDATAVALUE::DiPointNo;
  if (state && (cdc == "BCR" || (cdc == "INC" && !has("$Mod$")))) return &ALLDATAVALUE::PiPointNo;
  if (IsOneOf(cdc, {"ASG", "CURVE", "SPG", "ING", "ENG"}) && constraint == "SG")
    return &ALLDATAVALUE::FixPointNo;
  return nullptr;
}

}  // namespace

void RefreshDataValueParam(int commid, ClientPort* port, bool enableflag) {
  if (port == nullptr) return;
  if (!port->remote_vmd_ctrl) {
    const DAY_TIME t = LocalNow();
    return ConsolePrint(
        "%04d-%02d-%02d %02d:%02d:%02d.%03d RefreshDataValueParam: ERROR: Remote VMD not found.\n",
        t.Year, t.Month, t.Day, t.Hour, t.Min, t.Sec, t.mSec);
  }
  // Rows and index are emptied together, since the index holds positions in the rows. The old rows
  // come back at the end if only their number agrees, so `enableflag` must stand for unchanged
  // names and an unchanged model: the rows point into it.
  const std::vector<ALLDATAVALUE> before = std::exchange(port->szAllDataValue, {});
  port->rowsOf.clear();
  for (const PointKind& kind : kKinds) {
    for (int point = 0;; ++point) {
      AnyPoint record{.fix = {}};
      // The first number without a record ends the kind; points behind a gap aren't reached.
      if (GetPntMsg(commid, point, &record, kind.kind, PNT_ALL) == 0) break;
      AddPoint(*port, kind, point, record);
    }
  }
  // The same names give the same rows, which may keep what they know.
  if (enableflag && before.size() == port->szAllDataValue.size()) port->szAllDataValue = before;
}

void GetAllReportList(int commid, ClientPort* port) {
  if (port == nullptr || !port->DynamicRcbFlag || !port->remote_vmd_ctrl) return;
  REPORTDEF list{commid, port->ied_devicename};
  const auto& controls = port->remote_vmd_ctrl->reportControls;
  // Goes backwards, so the names are listed from the model's last block to its first.
  for (auto control = controls.rbegin(); control != controls.rend(); ++control) {
    if (control->logicalNode->name != "LLN0" || !control->dataSet.empty()) continue;
    // Only the first instance of a block is listed, and by its full reference. A name of 201
    // characters is kept for a buffered block and left out for an unbuffered one.
    const std::string name = control->instances.front()->fullName().reference();
    if (name.size() <= (control->buffered ? kMostBufferedName : kMostUnbufferedName))
      (control->buffered ? list.dblBufferedReportName : list.dblUnBufferedReportName)
          .push_back(name);
  }
  port->szReportDef = std::move(list);
}

// The last block of the first logical node that has any.
const mms::ReportControl* GetFirstRcbPoint(const ClientPort& port) {
  // `found` settles on the first block's logical node and then moves along with its later blocks.
  // Of two blocks in one node and a third in another, the second is returned; null if there are
  // none.
  const mms::ReportControl* found = nullptr;
  if (!port.remote_vmd_ctrl) return nullptr;
  for (const mms::ReportControl& control : port.remote_vmd_ctrl->reportControls)
    if (found == nullptr || found->logicalNode == control.logicalNode) found = &control;
  return found;
}

void RefreshValidDataValueNo(int commid, ClientPort* port) {
  if (port == nullptr)
    return ConsolePrint("RefreshValidDataValueNo: commid = %d, pPortParam = 0x%x\n", commid + 1, 0);
  // Its numbers begin at -1, so the first row of each kind gets 0. An ai, a di and another ai
  // become ai 0, di 0 and ai 1.
  ALLDATAVALUE last;  // the numbers given so far
  for (ALLDATAVALUE& row : port->szAllDataValue) {
    if (!row.boolPointEnable) continue;
    // Clears the old numbers first, so a row whose class makes no point ends up without one. Rows
    // that aren't enabled keep theirs.
    row.AiPointNo = row.DiPointNo = row.PiPointNo = row.FixPointNo = -1;
    const auto number = KindByClass(row);
    if (number == nullptr) continue;
    row.*number = ++(last.*number);
    // The digital point has a new number now, and its former link to a control is dropped.
    if (row.DiPointNo >= 0) {
      row.YkYtEnableFlag = false;
      row.YkYtPointNo = -1;
    }
    if (row.FixPointNo < 0) {
      ShowRow(*port, row, TimeOfDay());
      continue;
    }
    // For a setting this flag doesn't speak of reports: it tells whether the data object's class
    // is other than SPG.
    row.boolBufferedReport = row.leaf->object()->cdc != "SPG";
    // Stored under group 0, with 0 where the leaf holds no number. Points of the other kinds are
    // shown by ShowRow instead.
    StoreSetting(commid, row.FixPointNo, 0, mms::NumberOf(row.leaf->data()).value_or(0));
  }
}

}  // namespace iec61850
