// node-opcua as a client and as a server, driven line by line; see nodepeer.py and opcua.py.
globalThis.crypto ??= require("crypto").webcrypto; // Debian 12 has Node.js 18
const path = require("path");
const ua = require("node-opcua");

const say = (what) => console.log(JSON.stringify(what));
const manager = (name) =>
  new ua.OPCUACertificateManager({
    rootFolder: path.join(process.env.HOME, name),
    automaticallyAcceptUnknownCertificate: true,
  });
const plain = (value) => (ArrayBuffer.isView(value) ? Array.from(value) : value);
const shown = (data) => ({
  status: data.statusCode.name,
  type: ua.DataType[data.value.dataType],
  value: plain(data.value.value),
});

let client, session, server;
const clients = manager("client");

const commands = {
  async connect({ url, mode = "None", user, password, identity, options }) {
    await commands.disconnect();
    client = ua.OPCUAClient.create({
      securityMode: mode,
      securityPolicy: mode === "None" ? "None" : "Basic256Sha256",
      endpointMustExist: true,
      connectionStrategy: { initialDelay: 50, maxDelay: 200, maxRetry: 1000 },
      clientCertificateManager: clients,
      ...identity,
      ...options,
    });
    client.on("security_token_renewed", () => say({ event: "renewed" }));
    client.on("connection_lost", () => say({ event: "lost" }));
    await client.connect(url);
    const login = { type: ua.UserTokenType.UserName, userName: user, password };
    session = await client.createSession(user === undefined ? undefined : login);
  },
  async disconnect() {
    if (session) await session.close();
    if (client) await client.disconnect();
    client = session = undefined;
  },
  endpoints: async () =>
    (await client.getEndpoints()).map((one) => [
      ua.MessageSecurityMode[one.securityMode],
      one.securityPolicyUri.split("#")[1],
      one.userIdentityTokens.map((token) => ua.UserTokenType[token.tokenType]),
    ]),
  servers: async () => (await client.findServers()).map((one) => one.applicationUri),
  // {browse name: node}; with `most`, through continuation points.
  async browse({ node, most = 0 }) {
    session.requestedMaxReferencesPerNode = most;
    const found = await ua.browseAll(session, {
      nodeId: node,
      referenceTypeId: "HierarchicalReferences",
      includeSubtypes: true,
      browseDirection: ua.BrowseDirection.Forward,
      resultMask: 63,
    });
    return Object.fromEntries(
      found.references.map((one) => [one.browseName.toString(), one.nodeId.toString()]));
  },
  async translate({ start, way }) {
    const found = await session.translateBrowsePath(ua.makeBrowsePath(start, way));
    return found.targets.length ? found.targets[0].targetId.toString() : found.statusCode.name;
  },
  async read({ nodes, attribute = "Value" }) {
    const attributeId = ua.AttributeIds[attribute];
    return (await session.read(nodes.map((nodeId) => ({ nodeId, attributeId })))).map(shown);
  },
  async write({ node, type, value }) {
    const written = { value: { dataType: type, value: value === "NaN" ? NaN : value } };
    return (await session.write({ nodeId: node, attributeId: ua.AttributeIds.Value, value: written })).name;
  },
  // Each change is an event [index in nodes, value, milliseconds since 1970].
  async subscribe({ nodes, interval = 50 }) {
    const subscription = await session.createSubscription2({
      requestedPublishingInterval: interval,
      requestedMaxKeepAliveCount: 4,
      requestedLifetimeCount: 10000,
      publishingEnabled: true,
    });
    subscription.on("keepalive", () => say({ event: "keepalive" }));
    const group = ua.ClientMonitoredItemGroup.create(
      subscription,
      nodes.map((nodeId) => ({ nodeId, attributeId: ua.AttributeIds.Value })),
      { samplingInterval: interval, queueSize: 10 },
      ua.TimestampsToReturn.Both);
    group.on("changed", (_, data, index) => say({ event: [index, data.value.value, Date.now()] }));
    await new Promise((done, failed) => group.on("initialized", done).on("err", failed));
  },

  // Each write to one of `variables`, {node: type}, is an event [node, type, value].
  async serve({ port, variables, identity, logins }) {
    server = new ua.OPCUAServer({
      port,
      hostname: "127.0.0.1",
      defaultSecureTokenLifetime: 8000,
      serverInfo: { applicationUri: "urn:plant" },
      securityPolicies: ["None", "Basic256", "Basic256Sha256", "Aes128_Sha256_RsaOaep"].map(
        (name) => ua.SecurityPolicy[name]),
      serverCertificateManager: manager("server"),
      userCertificateManager: manager("users"),
      userManager: { isValidUser: (user, password) => logins[user] === password },
      ...identity,
    });
    await server.initialize();
    const space = server.engine.addressSpace;
    for (const [nodeId, dataType] of Object.entries(variables)) {
      const set = (variant) => {
        say({ event: [nodeId, ua.DataType[variant.dataType], variant.value] });
        return ua.StatusCodes.Good;
      };
      const get = () => new ua.Variant({ dataType, value: dataType === "Boolean" ? false : 0 });
      space.getOwnNamespace().addVariable({
        organizedBy: space.rootFolder.objects, browseName: nodeId, nodeId, dataType,
        minimumSamplingInterval: 1000, value: { get, set },
      });
    }
    await server.start();
  },
  // Of each: its user, mode and policy.
  sessions: () =>
    Object.values(server.engine._sessions).map((one) => [
      one.userIdentityToken?.userName ?? null,
      ua.MessageSecurityMode[one.channel?.securityMode],
      one.channel?.securityPolicy.split("#")[1],
    ]),
  // How many security tokens the channel of each session has had.
  tokens: () => Object.values(server.engine._sessions).map((one) => one.channel.securityTokenCount),
};

(async () => {
  for await (const line of require("readline").createInterface({ input: process.stdin })) {
    const asked = JSON.parse(line);
    try {
      say({ result: await commands[asked.do](asked) });
    } catch (error) {
      say({ error: String(error.message ?? error) });
    }
  }
  process.exit();
})();
