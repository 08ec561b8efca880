// A small IED behind our server, and our client at it, joined without sockets.
#pragma once

#include <stdexcept>

#include "stacks/mms/client.h"
#include "stacks/mms/server.h"

namespace mms {

// Tests replace pieces of this text by their first match and expect errors at its line numbers,
// with the SCL line as 1, so adding or moving a line breaks them. Place 0 of the data set is the
// whole state of Pos, and place 1 is a single number, element 1 of har, which starts as 1.5.
inline constexpr std::string_view kBay = R"(<SCL>
<IED name="BAY1"><AccessPoint name="S1"><Server><LDevice inst="CTRL">
 <LN0 lnClass="LLN0" inst="" lnType="none"><SettingControl numOfSGs="1"/>
  <DataSet name="Positions"><FCDA lnClass="CSWI" lnInst="4" doName="Pos" fc="ST"/>
   <FCDA lnClass="CSWI" lnInst="4" doName="Har" daName="har(1).f" fc="MX"/></DataSet>
  <ReportControl name="brcbPos" datSet="Positions" rptID="positions" buffered="true" bufTime="100">
   <TrgOps dchg="true" qchg="true"/><OptFields entryID="true"/><RptEnabled max="2"/></ReportControl>
  <ReportControl name="urcbMeas" datSet="Positions"><TrgOps dchg="true"/></ReportControl>
 </LN0>
 <LN lnClass="CSWI" inst="4" lnType="CSWI"/>
</LDevice></Server></AccessPoint></IED>
<DataTypeTemplates>
 <LNodeType id="none"/>
 <LNodeType id="CSWI"><DO name="Pos" type="DPC"/><DO name="Har" type="HMV"/><DO name="Gain" type="ASG"/></LNodeType>
 <DOType id="DPC" cdc="DPC"><DA name="stVal" fc="ST" bType="Dbpos" dchg="true"/>
  <DA name="q" fc="ST" bType="Quality" qchg="true"/><DA name="t" fc="ST" bType="Timestamp"/>
  <DA name="SBOw" fc="CO" bType="Struct" type="Oper"/>
  <DA name="Oper" fc="CO" bType="Struct" type="Oper"/><DA name="Cancel" fc="CO" bType="Struct" type="Oper"/>
  <DA name="ctlModel" fc="CF" bType="INT8"><Val>4</Val></DA></DOType>
 <DOType id="HMV" cdc="HMV"><DA name="har" fc="MX" bType="Struct" type="A" count="3" dchg="true"/></DOType>
 <DAType id="A"><BDA name="f" bType="FLOAT32"><Val>1.5</Val></BDA></DAType>
 <DAType id="O"><BDA name="orCat" bType="INT8"/><BDA name="orIdent" bType="Octet64"/></DAType>
 <DAType id="Oper"><BDA name="ctlVal" bType="BOOLEAN"/><BDA name="origin" bType="Struct" type="O"/>
  <BDA name="ctlNum" bType="INT8U"/><BDA name="T" bType="Timestamp"/>
  <BDA name="Test" bType="BOOLEAN"/><BDA name="Check" bType="Check"/></DAType>
 <DOType id="ASG" cdc="ASG"><DA name="setMag" fc="SG" bType="Struct" type="A"/></DOType>
</DataTypeTemplates></SCL>)";

// A text that can't be read throws with the reader's message, so no test goes on with a null
// model.
inline std::unique_ptr<Model> BayModel(std::string_view file = kBay) {
  std::string error;
  auto model = ReadScl(file, {}, error);
  if (!model) throw std::logic_error(error);
  return model;
}

// The domain joins the IED's name to the inst of its device. The item starts at the logical node,
// as in CSWI4$ST$Pos$stVal.
inline Name InBay(std::string item) { return {Name::kDomain, "BAY1CTRL", std::move(item)}; }

// Until both have nothing more to say.
inline void Talk(Client& client, Server& server, const std::shared_ptr<Peer>& peer, double now) {
  const auto carry = [](Association& from, Association& to) {
    // This is a view of the sender's own buffer, so it is released by taken only after the other
    // side has received it.
    const Bytes bytes = from.transport().output();
    to.transport().receive(bytes);
    from.transport().taken(bytes.size());
    return !bytes.empty();
  };
  // Time stands still in here, and a round in which neither side sent anything ends the loop. The
  // |= carries the server's bytes even if the client's have already moved.
  for (bool talks = true; talks;) {
    client.serve(now);
    talks = carry(client.association, peer->association);
    server.serve(peer, now);
    server.tick(now);
    talks |= carry(peer->association, client.association);
  }
}

// Plays the plant, which agrees to everything at once, and records what the tests look at. The
// order of the members matters: server needs the model, peer comes from server, and client starts
// at now.
struct Bay : Plant {
  std::unique_ptr<Model> model;
  Server server{*model, *this, {}};
  std::shared_ptr<Peer> peer = server.accept();
  double now = 1.7e9;
  Client client{{}, 10, 0, now};
  std::vector<Step> steps;
  std::vector<Buffer> unasked;

  explicit Bay(std::string_view file = kBay) : model(BayModel(file)) {
    // The element only points at received bytes, so the PDU is copied to outlast the call.
    client.onUnconfirmed = [this](const Element& pdu) { unasked.push_back(Copy(pdu.whole)); };
  }
  bool controls(const Node&) const override { return true; }
  void command(const Node&, Step step, bool, Done<Cause> done) override {
    steps.push_back(step);
    done(Cause::kDone);
  }
  void write(const Peer&, std::vector<Change>, Done<Access> done) override { done(Access::kDone); }

  void run(double seconds = 0) { Talk(client, server, peer, now += seconds); }
  Reply ask(Buffer service) {
    Reply got;
    // run returns when both sides are quiet, so the reply comes while got still exists. Without a
    // reply got stays as it was made.
    client.ask(std::move(service), [&got](const Reply& reply) { got = reply; });
    run();
    return got;
  }
  bool set(const char* item, const Buffer& value) {
    return ask(WriteRequest(InBay(item).variable(), value)).written();
  }
  void change(const char* item, double value) {
    // The item must name an existing leaf; holding puts the number into that leaf's own type.
    Node* leaf = model->find(InBay(item));
    server.update({{leaf, leaf->holding(value)}}, now);
  }
};

}  // namespace mms
