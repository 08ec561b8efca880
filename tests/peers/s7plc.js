// The S7 server of node-snap7 as a PLC on TCP 102, for nodepeer.py. Areas are named "DB5", "PE",
// "PA", "MK", "CT" and "TM"; bytes are hex. `clients`: the most that it serves at a time; `at`: its
// address. Its events are the server's own texts.
const { S7Server } = require("node-snap7");

const server = new S7Server();
const say = (said) => console.log(JSON.stringify(said));
const place = (area) =>
  area.startsWith("DB") ? [server.srvAreaDB, Number(area.slice(2))] : [server["srvArea" + area]];

const operations = {
  serve({ areas, clients, at = "127.0.0.1" }) {
    if (clients) server.SetParam(server.MaxClients, clients);
    for (const [area, bytes] of Object.entries(areas))
      server.RegisterArea(...place(area), Buffer.from(bytes, "hex"));
    server.on("event", (event) => {
      const text = server.EventText(event);
      if (!text.includes("Read request")) say({ event: text });
    });
    if (!server.StartTo(at)) throw new Error(server.ErrorText(server.LastError()));
  },
  get: ({ area }) => server.GetArea(...place(area)).toString("hex"),
  set({ area, at, bytes }) {
    const all = server.GetArea(...place(area));
    Buffer.from(bytes, "hex").copy(all, at);
    server.SetArea(...place(area), all);
  },
};

require("readline")
  .createInterface({ input: process.stdin })
  .on("line", (line) => {
    const order = JSON.parse(line);
    try {
      say({ result: operations[order.do](order) });
    } catch (error) {
      say({ error: String(error) });
    }
  })
  .on("close", () => process.kill(process.pid, "SIGKILL"));
