// From a substation configuration file (IEC 61850-6, editions 1 and 2) to the model of one IED.
#include <algorithm>
#include <cctype>
#include <pugixml.hpp>

#include "base/text/charset.h"
#include "stacks/mms/model.h"

namespace mms {
namespace {

using Xml = pugi::xml_node;

// Depth 12 is still built and 13 is refused. Instances stop at 99 because their names carry two
// digits: the hundredth would end in "00".
constexpr int kMostDepth = 12, kMostInstances = 99, kMostElements = 4096;
// Types that hold each other many times over would never end.
constexpr long kMostNodes = 1'000'000, kMostSteps = 30'000'000;

// In the order in which MMS lists them.
constexpr const char* kConstraints[] = {"MX", "ST", "CO", "CF", "DC", "SP", "SG", "RP",
                                        "BR", "SV", "SE", "EX", "SR", "OR", "BL"};

constexpr Type kFlag{kBoolean}, kByte{kUnsigned, 8}, kWord{kUnsigned, 16}, kLong{kUnsigned, 32};
// clang-format off
constexpr std::pair<std::string_view, Type> kBasicTypes[] = {
    {"BOOLEAN", kFlag}, {"Enum", {kInteger, 8}},
    {"INT8", {kInteger, 8}}, {"INT16", {kInteger, 16}}, {"INT24", {kInteger, 24}},
    {"INT32", {kInteger, 32}}, {"INT64", {kInteger, 64}}, {"INT128", {kInteger, 128}},
    {"INT8U", kByte}, {"INT16U", kWord}, {"INT24U", {kUnsigned, 24}}, {"INT32U", kLong},
    {"FLOAT32", {kFloat, 32}}, {"FLOAT64", {kFloat, 64}},
    {"Dbpos", {kBits, 2}}, {"Tcmd", {kBits, 2}}, {"Check", {kBits, -2}},
    {"Quality", {kBits, -kQualityBits}}, {"TrgOps", {kBits, -kTriggerBits}},
    {"OptFlds", {kBits, -kOptionBits}}, {"SvOptFlds", {kBits, -5}}, {"LogOptFlds", {kBits, -1}},
    {"Timestamp", {kUtcTime}}, {"EntryTime", {kBinaryTime}},
    {"VisString32", {kVisible, -32}}, {"VisString64", {kVisible, -64}},
    {"VisString65", {kVisible, -65}}, {"VisString129", {kVisible, -129}},
    {"VisString255", {kVisible, -255}}, {"ObjRef", {kVisible, -129}}, {"Currency", {kVisible, -3}},
    {"Unicode255", {kUnicode, -255}},
    {"Octet6", {kOctets, -6}}, {"Octet16", {kOctets, -16}}, {"Octet64", {kOctets, -64}},
    {"EntryID", {kOctets, 8}}, {"Struct", {}}, {"PhyComAddr", {}},
};

// `unsaid` is the bit's state where the attribute is absent, and so also where the whole element
// is.
struct NamedBit { const char* name; std::uint32_t bit; bool unsaid = false; };
// A data attribute's triggers and a report block's TrgOps share these names; those that only a
// block has stand apart below.
constexpr NamedBit kTriggers[] = {
    {"dchg", kDataChange}, {"qchg", kQualityChange}, {"dupd", kDataUpdate}};
constexpr NamedBit kBlockTriggers[] = {{"period", kIntegrity}, {"gi", kInterrogation, true}};
// bufOvfl is on unless the file turns it off, so addInstance has to take it out again for
// unbuffered blocks.
constexpr NamedBit kOptions[] = {
    {"seqNum", kSequenceNumber}, {"timeStamp", kTimeStamp}, {"reasonCode", kReasons},
    {"dataSet", kDataSetName}, {"dataRef", kReferences}, {"bufOvfl", kOverflow, true},
    {"entryID", kEntryId}, {"configRef", kRevision}};
// clang-format on
constexpr std::string_view kPositions[] = {"intermediate-state", "off", "on", "bad-state"};

// Thrown where the model can't be built: ReadScl catches it and gives up the whole file. What the
// model can do without goes to Builder::leftOut instead.
struct Flaw {
  Xml where;
  std::string what;
};

// An absent attribute or an empty element gives an empty string, which callers test for or put
// into names as it is.
std::string Of(Xml element, const char* attribute) { return element.attribute(attribute).value(); }

std::uint32_t MaskFrom(Xml element, std::span<const NamedBit> bits) {
  std::uint32_t mask = 0;
  for (const NamedBit& one : bits)
    if (element.attribute(one.name).as_bool(one.unsaid)) mask |= one.bit;
  return mask;
}

bool Is(Xml element, std::string_view name) { return element.name() == name; }

// Serves for one build(), which moves the model out at its end. The XML nodes kept here are
// handles into the document, and the choice is a reference, so both must outlive the builder. The
// model itself gets copies of the texts.
class Builder {
 public:
  // The element's name is part of the key, as in "DOType MV", so a DOType and a DAType may share
  // an id. Of two types of one kind with the same id, the later one counts.
  Builder(Xml scl, const SclChoice& choice) : scl_(scl), choice_(choice) {
    for (const Xml type : scl.child("DataTypeTemplates").children())
      types_[std::string(type.name()) + ' ' + Of(type, "id")] = type;
  }

  std::unique_ptr<Model> build();
  std::vector<std::pair<std::ptrdiff_t, std::string>> leftOut;  // where, and why

 private:
  Xml typeOf(Xml user, const char* kind, const char* attribute = "type") const;
  Node& add(Node& parent, Xml from, const std::string& name, Type type = {});
  Node& addRepeated(Node& parent, Xml from, const std::function<void(Node&, std::string)>& one);
  void addObject(Node& parent, Xml object, std::string_view constraint, int depth);
  void addAttribute(Node& parent, Xml attribute, std::uint32_t triggers, int depth);
  void addLogicalNode(Node& device, Xml element);
  void addReportControl(Node& logicalNode, Node& holder, Xml block);
  void addInstance(Node& holder, const std::string& name, Xml block);
  void addDataSet(const Node& logicalNode, Xml element);
  void checkDataSet(ReportControl& control);
  void setValue(Node& leaf, Xml value);
  void setValues(Node& node, Xml instance);
  void readAddresses();

  Xml scl_;
  const SclChoice& choice_;
  std::unique_ptr<Model> model_ = std::make_unique<Model>();
  std::map<std::string, Xml> types_;
  // A leaf has to be entered here before setValue sees it, or the names of its values mean
  // nothing.
  std::map<const Node*, Xml> enumerations_;
  std::vector<std::pair<Node*, Xml>> logicalNodes_;
  // Nodes that count towards the model's size, and objects tried. addObject gives back the nodes
  // of an empty object, but not its step.
  long nodes_ = 0, steps_ = 0;
};

// A user whose type isn't there ends the build, since its part of the model would have no known
// shape.
Xml Builder::typeOf(Xml user, const char* kind, const char* attribute) const {
  const std::string key = std::string(kind) + ' ' + Of(user, attribute);
  const auto found = types_.find(key);
  if (found == types_.end()) throw Flaw{user, "there is no " + key};
  return found->second;
}

// References join names with "$" and "/", so a name holding either couldn't be told from a path.
// Elements of an array are named by their numbers and can't repeat, which spares a search for
// each. `from` only tells where a flaw is.
Node& Builder::add(Node& parent, Xml from, const std::string& name, Type type) {
  if (name.empty() || name.find_first_of("$/") != std::string::npos)
    throw Flaw{from, '"' + name + "\" is no name"};
  if (parent.type.kind != kArray && parent.child(name) != nullptr)
    throw Flaw{from, name + " is there twice"};
  if (++nodes_ > kMostNodes) throw Flaw{from, "the model is too large"};
  return parent.add(name, type);
}

// An array where the element has a count.
Node& Builder::addRepeated(Node& parent, Xml from,
                           const std::function<void(Node&, std::string)>& one) {
  // The count is a number or the name of a sibling that holds it: with count="numHar", the Val of
  // the sibling numHar is taken. A name without such a sibling reads as 0, and the element is then
  // built as a single one.
  const std::string said = Of(from, "count");
  const Xml sibling =
      said.empty() ? Xml{} : from.parent().find_child_by_attribute("name", said.c_str());
  const int count =
      sibling ? sibling.child("Val").text().as_int() : from.attribute("count").as_int();
  if (count > kMostElements) throw Flaw{from, "the array is too long"};
  if (count <= 0) {
    one(parent, Of(from, "name"));
  } else {
    // The array itself bears the element's name, and its children are "0", "1" and so on.
    // setValues and the paths of data sets find them by these names.
    Node& array = add(parent, from, Of(from, "name"), {kArray});
    for (int i = 0; i < count; ++i) one(array, std::to_string(i));
  }
  // `one` adds a single child to the holder it is given, so the last child is the new node or the
  // new array.
  return *parent.children.back();
}

void Builder::addAttribute(Node& parent, Xml attribute, std::uint32_t triggers, int depth) {
  const std::string basic = Of(attribute, "bType");
  const auto* known =
      std::ranges::find(kBasicTypes, basic, &std::pair<std::string_view, Type>::first);
  if (known == std::end(kBasicTypes)) throw Flaw{attribute, "unknown basic type \"" + basic + '"'};
  // Without this, a structure that contains itself would recurse until the stack is used up.
  if (depth > kMostDepth) throw Flaw{attribute, "types are nested without end"};
  addRepeated(parent, attribute, [&](Node& holder, const std::string& name) {
    Node& node = add(holder, attribute, name, known->second);
    // The parts of a structure take over the triggers of the attribute they belong to, as the
    // recursion hands them down.
    node.triggers = triggers;
    if (basic == "Struct") {
      for (const Xml part : typeOf(attribute, "DAType").children("BDA"))
        addAttribute(node, part, triggers, depth + 1);
    } else if (basic == "PhyComAddr") {
      // The file has no DAType for this structure, so its parts are laid out here.
      node.add("Addr", {kOctets, 6});
      node.add("PRIORITY", kByte);
      node.add("VID", kWord);
      node.add("APPID", kWord);
    } else if (basic == "Enum") {
      // Eight signed bits end at 127: an enumeration with an ord of 200 gets 16 bits. One with
      // -128 does too, since only the magnitude is compared.
      const Xml values = enumerations_[&node] = typeOf(attribute, "EnumType");
      for (const Xml value : values.children("EnumVal"))
        if (std::abs(value.attribute("ord").as_double()) > 127) node.type.size = 16;
    }
    // This is the type's default. setValues runs after the objects are built, so a value of the
    // instance replaces it.
    setValue(node, attribute.child("Val"));
  });
}

// As much of the object as has that constraint. A setting is there twice: in use, and in edit.
void Builder::addObject(Node& parent, Xml object, std::string_view constraint, int depth) {
  if (depth > kMostDepth) throw Flaw{object, "types are nested without end"};
  const Xml type = typeOf(object, "DOType");
  // With SG as the constraint, attributes of SE match too, and the other way round; that puts each
  // setting under both.
  const auto isSetting = [](std::string_view fc) { return fc == "SG" || fc == "SE"; };
  const Node& added = addRepeated(parent, object, [&](Node& holder, const std::string& name) {
    // Objects without anything under the constraint are removed again and their nodes given back,
    // so the count of nodes alone wouldn't limit the time spent on types that branch widely.
    if (++steps_ > kMostSteps) throw Flaw{object, "the model is too large"};
    Node& node = add(holder, object, name);
    node.cdc = type.attribute("cdc").as_string("?");
    node.description = Of(object, "desc");
    for (const Xml part : type.children()) {
      const std::string_view fc = part.attribute("fc").value();
      if (Is(part, "SDO")) addObject(node, part, constraint, depth + 1);
      // A type may list a setting once with SG and once with SE. Both match here, and the first
      // one is taken; add would refuse the second as a duplicate.
      if (Is(part, "DA") && (fc == constraint || (isSetting(fc) && isSetting(constraint))) &&
          node.child(Of(part, "name")) == nullptr)
        addAttribute(node, part, MaskFrom(part, kTriggers), depth + 1);
    }
  });
  // Elements of an array are all built from one type, so the first tells whether they are empty.
  // An inner object is removed before its outer one is looked at, and emptiness thus works its way
  // up.
  const bool array = added.type.kind == kArray;
  if (!(array ? *added.children.front() : added).children.empty()) return;
  // An empty array of 16 gives back 17 nodes, a single object one. This has to come before the
  // removal, which destroys `added`.
  nodes_ -= 1 + std::ssize(added.children);
  parent.removeLast();
}

// A value that its type can't take is left at zero: files are seldom exact about these.
void Builder::setValue(Node& leaf, Xml value) {
  const std::string text = value.text().get();
  if (text.empty() || !leaf.leaf()) return;
  char* end = nullptr;
  // Only a text that is a number to its end counts: "5" does, "5 V" doesn't. The words below may
  // still give the text another meaning.
  double number = std::strtod(text.c_str(), &end);
  bool known = *end == 0;
  const auto means = [&](std::string_view word, double meaning) {
    if (text != word) return;
    number = meaning;
    known = true;
  };
  means("true", 1);
  means("false", 0);
  // The place in the list is the value, so "on" is 2. `position` must stay a reference, because
  // its address yields that place.
  for (const std::string_view& position : kPositions)
    if (leaf.type.kind == kBits) means(position, static_cast<double>(&position - kPositions));
  // These names come last and so win over the readings above: where "5" is the name of ord 3, the
  // value is 3.
  if (const auto values = enumerations_.find(&leaf); values != enumerations_.end())
    for (const Xml one : values->second.children("EnumVal"))
      means(one.text().get(), one.attribute("ord").as_double());

  // Texts are cut to the size of their type, whose sign doesn't matter here: the first 64 bytes
  // for a VisString64. Other leaves need a known number, and without one the buffer stays empty.
  const bool isText = leaf.type.kind == kVisible || leaf.type.kind == kUnicode;
  Buffer encoded = isText  ? Text(leaf.type.kind, text.substr(0, std::abs(leaf.type.size)))
                   : known ? leaf.holding(number)
                           : Buffer{};
  if (encoded.empty()) return;
  // Both are set only when there is an encoding, so a later value that doesn't fit leaves an
  // earlier one in force.
  leaf.value = std::move(encoded);
  leaf.given = true;
}

// Goes down the instance and the model side by side, once for each constraint of the logical node.
// A part that isn't under this constraint is passed over without complaint, since it may be under
// another.
void Builder::setValues(Node& node, Xml instance) {
  for (const Xml part : instance.children()) {
    Node* below = node.child(Of(part, "name"));
    if (below == nullptr || !(Is(part, "DOI") || Is(part, "SDI") || Is(part, "DAI"))) continue;
    // The index picks an element by its name, so ix="3" leads to the child "3". An index outside
    // the array finds nothing, and the part is skipped.
    if (part.attribute("ix")) below = below->child(Of(part, "ix"));
    if (below == nullptr) continue;
    if (!Of(part, "desc").empty()) below->description = Of(part, "desc");
    setValue(*below, part.child("Val"));
    setValues(*below, part);
  }
}

void Builder::addInstance(Node& holder, const std::string& name, Xml block) {
  // A version attribute is taken as the sign of edition 2, which has longer references and, for
  // buffered blocks, ResvTms.
  const bool buffered = holder.name == "BR", second = !Of(scl_, "version").empty();
  const Type reference{kVisible, second ? -129 : -65};
  Node& node = add(holder, block, name);
  // An attribute that isn't there gives 0.
  const auto number = [&](const char* field, const char* attribute) {
    node.add(field, kLong).value = Number(kUnsigned, block.attribute(attribute).as_uint());
  };
  const std::string set = Of(block, "datSet");
  const std::uint32_t options = MaskFrom(block.child("OptFields"), kOptions);
  const Xml triggers = block.child("TrgOps");

  // Clients see these fields as one structure whose components go by position, so the order of the
  // calls to add is part of the protocol.
  node.add("RptID", reference).value = Text(kVisible, Of(block, "rptID"));
  node.add("RptEna", kFlag);
  if (!buffered) node.add("Resv", kFlag);
  // This must come out the same as the key under which addDataSet enters the set: the logical
  // node's reference, "$" and the set's name.
  node.add("DatSet", reference).value =
      Text(kVisible, set.empty() ? "" : holder.parent->fullName().reference() + '$' + set);
  number("ConfRev", "confRev");
  // An unbuffered block has neither entry ids nor a buffer that could overflow, so both bits are
  // cleared whatever the file says.
  node.add("OptFlds", {kBits, -kOptionBits}).value =
      Bits(buffered ? options : options & ~(kOverflow | kEntryId), kOptionBits);
  number("BufTm", "bufTime");
  // The sequence number has 16 bits in a buffered block and 8 in an unbuffered one.
  node.add("SqNum", buffered ? kWord : kByte);
  node.add("TrgOps", {kBits, -kTriggerBits}).value =
      Bits(MaskFrom(triggers, kTriggers) | MaskFrom(triggers, kBlockTriggers), kTriggerBits);
  number("IntgPd", "intgPd");
  node.add("GI", kFlag);
  if (!buffered) return;
  node.add("PurgeBuf", kFlag);
  node.add("EntryID", {kOctets, 8});
  node.add("TimeofEntry", {kBinaryTime});
  if (second) node.add("ResvTms", {kInteger, 16});
}

void Builder::addReportControl(Node& logicalNode, Node& holder, Xml block) {
  ReportControl control{&logicalNode,
                        Of(block, "name"),
                        Of(block, "datSet"),
                        holder.name == "BR",
                        block.child("RptEnabled").attribute("max").as_int(1),
                        block.offset_debug()};
  // That maker's blocks have no numbers, whatever its files say.
  const bool numbered = block.attribute("indexed").as_bool(true) &&
                        model_->lowerManufacturer() != "ge multilin - europe" &&
                        !(choice_.singleBlocksUnnumbered && control.maxClient == 1);
  // Adding 100 and dropping the first digit keeps the leading zero: a block "brcb" for 3 clients
  // becomes brcb01, brcb02 and brcb03. A maximum below 1 still gives one instance. Without numbers
  // there is a single instance under the plain name, however many clients are allowed.
  for (int i = 1; i <= (numbered ? std::clamp(control.maxClient, 1, kMostInstances) : 1); ++i) {
    addInstance(holder, control.name + (numbered ? std::to_string(100 + i).substr(1) : ""), block);
    control.instances.push_back(holder.children.back().get());
  }
  model_->reportControls.push_back(std::move(control));
}

void Builder::addLogicalNode(Node& device, Xml element) {
  // The three parts are joined without a separator, so prefix "Q0", class "XCBR" and instance "1"
  // give Q0XCBR1. addDataSet builds its paths likewise.
  Node& node =
      add(device, element, Of(element, "prefix") + Of(element, "lnClass") + Of(element, "inst"));
  const Xml type = typeOf(element, "LNodeType", "lnType");
  for (const std::string_view constraint : kConstraints) {
    Node& holder = node.add(std::string(constraint));
    for (const Xml object : type.children("DO")) addObject(holder, object, constraint, 0);
    // The objects have to be there already, because this only fills nodes and adds none.
    setValues(holder, element);
    for (const Xml block : element.children("ReportControl"))
      if (constraint == (block.attribute("buffered").as_bool() ? "BR" : "RP"))
        addReportControl(node, holder, block);
    if (const Xml groups = element.child("SettingControl"); groups && constraint == "SP") {
      Node& block = add(holder, groups, "SGCB");
      for (const auto& [field, attribute] :
           {std::pair{"NumOfSG", "numOfSGs"}, {"ActSG", "actSG"}}) {
        // Both the number of groups and the active one are 1 where the file is silent.
        Node& leaf = block.add(field, kByte);
        leaf.value = leaf.holding(groups.attribute(attribute).as_int(1));
      }
      block.add("EditSG", kByte);
      block.add("CnfEdit", kFlag);
      block.add("LActTm", {kUtcTime});
    }
    // A constraint gets its node before it is known whether anything falls under it; an empty one
    // goes again, so clients don't see it.
    if (holder.children.empty()) node.removeLast();
  }
  // Data sets wait until all devices are built, as their members may be in a later one.
  logicalNodes_.emplace_back(&node, element);
}

// One with a wrong member is left out, and logged: the others go on.
void Builder::addDataSet(const Node& logicalNode, Xml element) {
  DataSet set;
  for (const Xml member : element.children("FCDA")) {
    // The path follows the model's tree: MMXU1 with MX, "PhV.phsA" and "cVal.mag" becomes
    // MMXU1$MX$PhV$phsA$cVal$mag. Parts that the member doesn't give are left out, so it may stand
    // for a whole object.
    std::string path = Of(member, "prefix") + Of(member, "lnClass") + Of(member, "lnInst");
    for (const char* part : {"fc", "doName", "daName"})
      if (!Of(member, part).empty()) path += '$' + Of(member, part);
    // An index becomes a step of its own: "HA.phsAHar(3)" turns into HA$phsAHar$3, and the array's
    // element is named "3".
    std::ranges::replace_if(
        path, [](char c) { return c == '.' || c == '('; }, '$');
    std::erase(path, ')');
    // The file names devices by instance, while the model's names may come from ldName, hence the
    // separate map. A member without an ldInst is looked for in the data set's own device.
    const auto named = model_->instances.find(Of(member, "ldInst"));
    const Node* device = Of(member, "ldInst").empty()       ? &logicalNode.device()
                         : named != model_->instances.end() ? named->second
                                                            : nullptr;
    Node* node = device != nullptr ? device->find(path) : nullptr;
    if (node == nullptr)
      return void(leftOut.emplace_back(member.offset_debug(),
                                       "there is no " + Of(member, "ldInst") + '/' + path));
    // Members keep the order of the file, since their places identify them in the set.
    set.members.push_back(node);
  }
  model_->dataSets[logicalNode.fullName().reference() + '$' + Of(element, "name")] = std::move(set);
}

// A report control block whose data set there isn't has none; a client may give it another.
void Builder::checkDataSet(ReportControl& control) {
  // Works only once all data sets are entered.
  const std::string reference = control.logicalNode->fullName().reference() + '$' + control.dataSet;
  if (control.dataSet.empty() || model_->dataSets.contains(reference)) return;
  leftOut.emplace_back(control.place, "there is no data set " + control.dataSet);
  control.dataSet.clear();
  // addInstance has already written the name into each instance, so clearing the control alone
  // would leave clients a reference that leads nowhere.
  for (Node* instance : control.instances) instance->child("DatSet")->value = Text(kVisible, "");
}

void Builder::readAddresses() {
  for (const Xml subnetwork : scl_.child("Communication").children("SubNetwork")) {
    for (const Xml connected : subnetwork.children("ConnectedAP")) {
      // Entries are made for all access points of this IED, not just the chosen one, and one that
      // is in two subnetworks has two.
      if (Of(connected, "iedName") != model_->name) continue;
      AccessPoint point{Of(subnetwork, "name"), Of(connected, "apName")};
      for (const Xml item : connected.child("Address").children("P"))
        point.address[Of(item, "type")] = item.text().get();
      if (!point.address.empty()) model_->accessPoints.push_back(std::move(point));
    }
  }
}

std::unique_ptr<Model> Builder::build() {
  // Without a name in the choice, the first IED of the file is taken.
  const Xml ied = scl_.find_child([this](Xml one) {
    return Is(one, "IED") && (choice_.ied.empty() || Of(one, "name") == choice_.ied);
  });
  if (!ied) throw Flaw{scl_, "there is no IED " + choice_.ied};
  // Without a name, the first access point with a server of its own is taken. One that has only a
  // ServerAt must be asked for by name.
  const Xml point = ied.find_child([this](Xml one) {
    return choice_.accessPoint.empty() ? !one.child("Server").empty()
                                       : Of(one, "name") == choice_.accessPoint;
  });
  // ServerAt lends the access point the server of another one in the same IED.
  const Xml elsewhere =
      ied.find_child_by_attribute("name", Of(point.child("ServerAt"), "apName").c_str());
  const Xml server = (point.child("ServerAt") ? elsewhere : point).child("Server");
  // Catches the earlier lookups too: an access point, a ServerAt's target or a server that isn't
  // there gives an empty node, which has no LDevice.
  if (!server.child("LDevice"))
    throw Flaw{ied, "no logical device at access point " + choice_.accessPoint};

  *model_ = {Of(ied, "name"), Of(ied, "manufacturer"), Of(ied, "type"), Of(ied, "configVersion")};
  for (const Xml element : server.children("LDevice")) {
    // An ldName stands for the whole name; otherwise IED1 with instance LD0 gives IED1LD0.
    const std::string name =
        Of(element, "ldName").empty() ? model_->name + Of(element, "inst") : Of(element, "ldName");
    if (model_->device(name) != nullptr) throw Flaw{element, name + " is there twice"};
    Node& device = *model_->devices.emplace_back(std::make_unique<Node>(Node{.name = name}));
    model_->instances[Of(element, "inst")] = &device;
    for (const Xml node : element.children())
      if (Is(node, "LN0") || Is(node, "LN")) addLogicalNode(device, node);
  }
  // addLogicalNode goes through RP before BR, so the blocks come in that order; sorting by place
  // brings back the order of the file.
  std::ranges::stable_sort(model_->reportControls, {}, &ReportControl::place);
  // Members can be looked up now that each device is there, and the blocks are checked after the
  // last set is entered. If data sets aren't wanted, the blocks keep the names the file gives
  // them.
  if (choice_.dataSets) {
    for (const auto& [node, element] : logicalNodes_)
      for (const Xml set : element.children("DataSet")) addDataSet(*node, set);
    for (ReportControl& control : model_->reportControls) checkDataSet(control);
  }
  readAddresses();
  return std::move(model_);
}

}  // namespace

std::string Model::lowerManufacturer() const {
  std::string lower = manufacturer;
  for (char& c : lower) c = static_cast<char>(std::tolower(c));
  return lower;
}

std::unique_ptr<Model> ReadScl(std::string_view text, const SclChoice& choice, std::string& error) {
  // Places in the document are offsets into this converted text, so lines must be counted in it
  // and not in `text`.
  const std::string utf8 = ToUtf8(text);
  const auto told = [&](std::ptrdiff_t offset, const std::string& what) {
    const auto end = utf8.begin() + std::clamp<std::ptrdiff_t>(offset, 0, std::ssize(utf8));
    return "line " + std::to_string(1 + std::count(utf8.begin(), end, '\n')) + ": " + what;
  };
  pugi::xml_document document;
  // Trimming matters to setValue: it compares words exactly and takes no number with blanks behind
  // it.
  const auto parsed = document.load_buffer(
      utf8.data(), utf8.size(), pugi::parse_default | pugi::parse_trim_pcdata, pugi::encoding_utf8);
  if (!parsed) {
    error = told(parsed.offset, parsed.description());
    return nullptr;
  }
  // A flaw gives null and one message in `error`. Parts left out don't fail the file; their
  // messages go along with the model.
  try {
    Builder builder(document.child("SCL"), choice);
    auto model = builder.build();
    for (const auto& [place, why] : builder.leftOut) model->leftOut.push_back(told(place, why));
    return model;
  } catch (const Flaw& flaw) {
    error = told(flaw.where.offset_debug(), flaw.what);
    return nullptr;
  }
}

}  // namespace mms
