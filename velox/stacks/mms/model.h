// The data model of one IED as MMS shows it (IEC 61850-8-1). A logical device is a domain; its
// logical nodes are structures, whose first level is the functional constraint:
//
//     IED1LD0/XCBR1$ST$Pos$stVal
//
// The server keeps its present values in the leaves, the client what it has last heard.
#pragma once

#include <map>
#include <memory>
#include <unordered_map>

#include "stacks/mms/pdu.h"

namespace mms {

// The bits of TrgOps, and of a report's reasons.
enum Trigger : std::uint32_t {
  kDataChange = 1 << 1,
  kQualityChange = 1 << 2,
  kDataUpdate = 1 << 3,
  kIntegrity = 1 << 4,
  kInterrogation = 1 << 5,
};
inline constexpr int kTriggerBits = 6;

// The bits of OptFlds.
enum Option : std::uint32_t {
  kSequenceNumber = 1 << 1,
  kTimeStamp = 1 << 2,
  kReasons = 1 << 3,
  kDataSetName = 1 << 4,
  kReferences = 1 << 5,
  kOverflow = 1 << 6,
  kEntryId = 1 << 7,
  kRevision = 1 << 8,
  kSegments = 1 << 9,
};
inline constexpr int kOptionBits = 10;

struct Type {
  Kind kind = kStructure;
  int size = 0;  // bits of a number or bit string, bytes of a text; negative: up to so many
};

struct Node;
struct Change {
  Node* leaf;
  Buffer value;
};

struct Node {
  std::string name;  // an array's elements are called by their numbers
  Type type;
  Node* parent = nullptr;  // none: a logical device
  std::vector<std::unique_ptr<Node>> children;
  using ByName = std::unordered_map<std::string_view, Node*>;
  std::unique_ptr<ByName> byName;  // of many children
  Buffer value;                    // of a leaf
  std::uint32_t triggers = 0;
  bool given = false;            // the file gives the value
  std::string cdc, description;  // of a data object

  bool leaf() const { return type.kind != kStructure && type.kind != kArray; }
  Node& add(std::string childName, Type childType = {});
  void removeLast();  // of the children
  Node* child(std::string_view childName) const;
  Node* find(std::string_view path) const;  // names parted by '$'
  void forEachLeaf(const std::function<void(Node&)>& visit);

  const Node& device() const;
  Name fullName() const;
  std::string_view constraint() const;             // empty above that level
  Node* under(std::string_view constraint) const;  // the same path with another constraint
  Node* object() const;                            // the data object that it is or lies in
  Node* beside(std::string_view attribute) const;  // "q" or "t" of that object

  Buffer encoded() const;
  Buffer typeDescription() const;
  Element data() const { return Parse(value); }
  std::int64_t integer() const;
  // A number in the leaf's type, rounded and held to its range. Empty when it takes none.
  Buffer holding(double number) const;
  // What a value means for the leaves; false when it has another shape.
  bool split(const Element& data, std::vector<Change>& leaves);
  bool allows(const Element& data) const;  // a leaf's exact type and range
};

struct DataSet {
  std::vector<Node*> members;
  bool deletable = false;
};

struct ReportControl {
  Node* logicalNode;
  std::string name, dataSet;  // as the file has them
  bool buffered;
  int maxClient;
  std::ptrdiff_t place;  // in the file
  std::vector<Node*> instances;
};

struct AccessPoint {
  std::string subnetwork, name;
  std::map<std::string, std::string> address;  // "IP", "OSI-PSEL" ...
};

struct Model {
  std::string name, manufacturer, type, revision;
  std::vector<AccessPoint> accessPoints;
  std::vector<std::unique_ptr<Node>> devices;
  std::map<std::string, Node*> instances;     // the same, by their names within the IED
  std::map<std::string, DataSet> dataSets;    // by their references
  std::vector<ReportControl> reportControls;  // in the file's order
  std::vector<std::string> leftOut;           // wrong data sets, told with their lines

  std::string lowerManufacturer() const;
  Node* device(std::string_view domain) const;
  Node* find(const Name& variable) const;
  Node* find(const Element& variable) const;  // of a request, with its alternate access
};

// How a request names the node; what lies in an array needs alternate access.
Buffer VariableOf(const Node& node);

struct SclChoice {
  std::string ied, accessPoint;  // empty: the first one
  bool singleBlocksUnnumbered = false;
  bool dataSets = true;  // a client asks the device for them
};
// Null, and `error` says what is wrong in which line, when the file gives no model.
std::unique_ptr<Model> ReadScl(std::string_view text, const SclChoice& choice, std::string& error);

}  // namespace mms
