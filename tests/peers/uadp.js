// node-opcua as the judge of UADP messages, driven line by line; see nodepeer.py and uadp.py.
globalThis.crypto ??= require("crypto").webcrypto; // Debian 12 has Node.js 18
const { BinaryStream } = require("node-opcua-binary-stream");
const { DataSetMetaDataType } = require("node-opcua-types");
const { udpNetworkMessage_decode } = require("node-opcua-pubsub-common");

const commands = {
  // The headers of a whole key frame.
  keyFrame(stream) {
    const message = udpNetworkMessage_decode(stream);
    const [{ dataSetMessageHeader: header }] = message.dataSetPayload.dataSetMessages;
    return {
      publisher: message.publisherId.value,
      group: message.groupHeader.writerGroupId,
      writers: message.dataSetPayloadHeader.dataSetWriterIds,
      valid: header.dataSetMessageValid,
      type: header.type,
      encoding: header.fieldEncoding,
      sequence: header.dataSetMessageSequenceNumber,
      version: header.configurationVersion.majorVersion,
      time: header.timestamp / 1000,
    };
  },
  // The description inside a meta frame.
  metaData(stream) {
    const meta = new DataSetMetaDataType();
    meta.decode(stream);
    const typeOf = (field) =>
      meta.structureDataTypes.find((type) => `${type.dataTypeId}` === `${field.dataType}`);
    return {
      name: meta.name,
      version: meta.configurationVersion.majorVersion,
      length: stream.length,
      fields: meta.fields.map((field) => ({
        name: field.name,
        type: typeOf(field).name.name,
        members: typeOf(field).structureDefinition.fields.map((one) => one.dataType.value),
        properties: Object.fromEntries(field.properties.map((p) => [p.key.name, p.value.value])),
      })),
    };
  },
};

(async () => {
  for await (const line of require("readline").createInterface({ input: process.stdin })) {
    const asked = JSON.parse(line);
    try {
      const stream = new BinaryStream(Buffer.from(asked.bytes, "hex"));
      console.log(JSON.stringify({ result: commands[asked.do](stream) }));
    } catch (error) {
      console.log(JSON.stringify({ error: String(error.stack ?? error) }));
    }
  }
  process.exit();
})();
