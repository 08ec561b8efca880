// An IED without an address: a port with it calls nobody.
#pragma once

// Describes, as SCL text, a small IED that tests parse with mms::ReadScl into a model whose nodes
// they then find by item name, so renaming anything here breaks those lookups. The order inside
// DPC matters too: the data set takes the whole ST part of Pos, and the event tests read stVal at
// index 0 and t at index 2 of each reported value. With numOfSGs at 2, writing 2 to ActSG reaches
// the driver while 3 is refused as a wrong value. Block brcbA names no data set, so the event
// tests copy the one of urcbA into it before they enable it.
inline constexpr const char* kRelay = R"(<SCL>
<IED name="IED1" manufacturer="Maker"><AccessPoint name="S1"><Server><LDevice inst="PROT">
 <LN0 lnClass="LLN0" inst="" lnType="LLN0"><SettingControl numOfSGs="2"/>
  <DataSet name="Set"><FCDA lnClass="XCBR" lnInst="1" doName="Pos" fc="ST"/></DataSet>
  <ReportControl name="brcbA" buffered="true"/>
  <ReportControl name="brcbB" buffered="true"><RptEnabled max="2"/></ReportControl>
  <ReportControl name="urcbA" datSet="Set"/>
 </LN0>
 <LN lnClass="XCBR" inst="1" lnType="XCBR"/>
</LDevice></Server></AccessPoint></IED>
<DataTypeTemplates>
 <LNodeType id="LLN0"><DO name="LEDRs" type="DPC"/></LNodeType>
 <LNodeType id="XCBR"><DO name="Loc" type="DPC"/><DO name="Pos" type="DPC"/><DO name="Str" type="ACD"/><DO name="Amp" type="MV"/>
  <DO name="StrVal" type="ING"/><DO name="DlTmms" type="ING"/><DO name="Gain" type="ASG"/></LNodeType>
 <DOType id="DPC" cdc="DPC"><DA name="stVal" fc="ST" bType="Dbpos" dchg="true"><Val>on</Val></DA>
  <DA name="q" fc="ST" bType="Quality"/><DA name="t" fc="ST" bType="Timestamp"/>
  <DA name="Oper" fc="CO" bType="Struct" type="Oper"/>
  <DA name="ctlModel" fc="CF" bType="INT8"><Val>1</Val></DA></DOType>
 <DOType id="ACD" cdc="ACD"><DA name="general" fc="ST" bType="BOOLEAN" dchg="true"/>
  <DA name="phsA" fc="ST" bType="BOOLEAN" dchg="true"/>
  <DA name="q" fc="ST" bType="Quality"/><DA name="t" fc="ST" bType="Timestamp"/></DOType>
 <DOType id="MV" cdc="MV"><DA name="mag" fc="MX" bType="Struct" type="A"/></DOType>
 <DOType id="ING" cdc="ING"><DA name="setVal" fc="SG" bType="INT32"/></DOType>
 <DOType id="ASG" cdc="ASG"><DA name="setMag" fc="SP" bType="Struct" type="A"/></DOType>
 <DAType id="A"><BDA name="f" bType="FLOAT32"><Val>1.5</Val></BDA></DAType>
 <DAType id="Oper"><BDA name="ctlVal" bType="BOOLEAN"/></DAType>
</DataTypeTemplates></SCL>)";
