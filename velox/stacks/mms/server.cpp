/*
 * Answers the requests of MMS clients from the model, the plant behind it, the report blocks and
 * the controls. serve takes a peer's messages; request offers each to the plant first, turns reads
 * and writes into a job and answers the rest at once. A job goes through its variables in order
 * and may pause until the plant calls back. Changed values come in through update, which stores
 * them before the reports hear of them. Callbacks take the time from now_, so serve and tick set
 * it before anything else.
 */
#include "stacks/mms/server.h"

#include <algorithm>

namespace mms {
namespace {

constexpr int kInvalidInvokeId = 3, kInvalidArgument = 4, kTooManyOutstanding = 6;
constexpr int kNoSuchObject = 2, kPduSize = 3;
constexpr Tag kCancelRequest = 0x85, kCancelError = 0xA7;
constexpr std::string_view kWritable[] = {"SP", "SE", "CF"};

// Requests are never cancelled.
Buffer CancelRefusal(const Element& pdu) {
  constexpr Tag kCancelClass = 0x8A;
  constexpr int kNotPossible = 2;
  // The body of the request is the id it wants cancelled, and goes back as it came.
  return Wrap(kCancelError, {Wrap(0x80, {pdu.body}),
                             Wrap(0xA1, {Wrap(0xA0, {Number(kCancelClass, kNotPossible)})})});
}

}  // namespace

// A read or write under way. The callbacks share it, so it lives until the last of them is gone.
// variables and values run in parallel, and `next` is the place in both.
struct Server::Job {
  std::shared_ptr<Peer> peer;
  OnReply answer;
  bool writes = false;
  Buffer echo;  // what a Read was about, when it wants that repeated
  std::vector<Buffer> variables, values;
  std::size_t next = 0;
  Buffer results;
  // `waiting`: the result of variable `next` is still to come. `running`: the loop in work is
  // active and will go on by itself.
  bool waiting = false, running = false;
};

Server::Server(Model& model, Plant& plant, Terms terms)
    : model_(model), plant_(plant), terms_(std::move(terms)), reports_(model), controls_(plant) {
  controls_.update = [this](const std::vector<Change>& changes) { update(changes, now_); };
}

std::shared_ptr<Peer> Server::accept() {
  return std::make_shared<Peer>(Peer{Association(isotcp::Role::kCalled, terms_)});
}

void Server::serve(const std::shared_ptr<Peer>& peer, double now) {
  now_ = now;
  // What a congested peer has sent stays in its association until a later call.
  while (!peer->congested()) {
    const Element pdu = peer->association.next();
    if (!pdu) break;
    const auto answer = Reply::Read(pdu);
    // Answers to the server's own questions are matched by id, and taken out before they are
    // called, so each is used once. A reject that matches nothing gets no reply, or two sides
    // could reject each other without end.
    if (pdu.tag == kRequest)
      request(peer, pdu);
    else if (answer && peer->asked.contains(answer->first))
      peer->asked.extract(answer->first).mapped()(answer->second);
    else if (pdu.tag == kCancelRequest)
      peer->association.send(CancelRefusal(pdu));
    else if (pdu.tag != kReject)
      peer->association.send(Wrap(kReject, {Number(0x85, 0)}));
  }
}

void Server::leave(Peer& peer) {
  // Closing comes first: work looks at open(), so a paused job of this peer takes up no further
  // variable.
  peer.association.abort("the connection is gone");
  reports_.leave(peer, now_);
}

void Server::update(const std::vector<Change>& changes, double now, bool event) {
  std::vector<const Node*> changed;
  for (const Change& change : changes) {
    // A device that reports an event means its first value even if it is the same as before, so
    // that one is passed on regardless.
    const bool told = event && &change == &changes.front();
    if (change.value.empty() || (change.leaf->value == change.value && !told)) continue;
    change.leaf->value = change.value;
    changed.push_back(change.leaf);
  }
  reports_.notice(changed, now, event);
}

void Server::tick(double now) {
  now_ = now;
  // Controls go first, so that changes they make through update are noticed before the reports'
  // own tick.
  controls_.tick(now);
  reports_.tick(now);
}

void Server::request(const std::shared_ptr<Peer>& peer, const Element& pdu) {
  const Element number = pdu.at(0), service = pdu.at(1);
  // Five bytes, because an unsigned 32-bit id with its top bit set needs a leading zero byte.
  if (number.tag != kIntegerTag || number.body.empty() || number.body.size() > 5) {
    peer->association.send(Wrap(kReject, {Number(0x81, kInvalidInvokeId)}));
    return;
  }
  const OnReply answer = [peer,
                          id = static_cast<std::uint32_t>(number.integer())](const Reply& reply) {
    // Each request was counted once, so it must be answered exactly once, refusals included.
    --peer->outstanding;
    // If the association doesn't take the reply, the client still gets a short error in its place.
    if (peer->association.send(Numbered(reply.pdu, id, reply.rest))) return;
    peer->association.send(Numbered(kError, id, Reply::Error(kServiceError, kPduSize).rest));
  };
  // The request is counted before the check and `answer` takes it off again, so a refused one
  // leaves the count as it was. With a limit of 5, the sixth is refused.
  if (++peer->outstanding > peer->association.terms().outstanding)
    return answer(Reply::Reject(kTooManyOutstanding));
  // True means that the plant has taken the request over, along with the duty to call `answer`.
  if (plant_.passOn(peer, service, answer)) return;
  if (service.tag == kRead || service.tag == kWrite) return begin(peer, service, answer);
  answer(answerAtOnce(*peer, service));
}

void Server::begin(const std::shared_ptr<Peer>& peer, const Element& service, OnReply answer) {
  const auto job = std::make_shared<Job>(Job{peer, std::move(answer), service.tag == kWrite});
  const Element access = AccessOf(service);
  // A data set is spread out into its members, so that work sees the same list of variables in
  // both cases.
  if (access.tag == kListName) {
    const DataSet* set = peer->dataSet(model_, Name::Read(access.at(0)).reference());
    if (set == nullptr) return job->answer(Reply::Error(kAccessError, kNoSuchObject));
    for (const Node* member : set->members) job->variables.push_back(VariableOf(*member));
  } else if (access.tag == kVariables) {
    // Copied, because the job may outlast the message.
    for (const Element& variable : access.children())
      job->variables.push_back(Copy(variable.whole));
  }
  if (job->writes)
    for (const Element& value : service.at(1).children()) job->values.push_back(Copy(value.whole));
  else if (service.child(0x80).boolean())
    job->echo = Wrap(0xA0, {access.whole});
  // A write needs one value for each variable; a mismatch is refused before anything is written.
  if (job->variables.empty() || (job->writes && job->values.size() != job->variables.size()))
    return job->answer(Reply::Reject(kInvalidArgument));
  work(job);
}

// One variable after the other: a later one may count on what an earlier one has done.
void Server::work(const std::shared_ptr<Job>& job) {
  const Association& association = job->peer->association;
  job->running = true;
  // Results beyond the largest PDU couldn't be sent anyway, so the rest isn't fetched.
  while (!job->waiting && job->next < job->variables.size() && association.open() &&
         job->results.size() <= association.terms().mostPdu) {
    // Set before the call, since the result may come within it. Then the loop simply goes on; a
    // later result finds `running` false and calls work again. Immediate results thus don't pile
    // up on the stack.
    job->waiting = true;
    access(*job, [this, job](Bytes result) {
      Append(job->results, result);
      job->waiting = false;
      ++job->next;
      if (!job->running) work(job);
    });
  }
  job->running = false;
  if (job->waiting) return;
  job->answer(Reply::Answer(job->writes ? Wrap(kWrite, {job->results})
                                        : Wrap(kRead, {job->echo, Wrap(0xA1, {job->results})})));
}

void Server::access(const Job& job, const OnResult& done) {
  const Buffer& variable = job.variables[job.next];
  const Bytes value = job.writes ? Bytes(job.values[job.next]) : Bytes{};
  if (terms_.relays) {
    // A relayed request is put as one for this variable alone, so the variables of one job may go
    // different ways. A reply without a result counts as unavailable.
    const Buffer alone = job.writes ? WriteRequest(variable, value) : ReadRequest(variable);
    const auto relayed = [done, writes = job.writes](const Reply& reply) {
      const Element result = writes ? reply.service().at(0) : reply.service().child(0xA1).at(0);
      result ? done(result.whole) : done(ResultOf(Access::kUnavailable));
    };
    if (plant_.passOn(job.peer, Parse(alone), relayed)) return;
  }
  Node* node = model_.find(Parse(variable));
  if (node == nullptr) return done(ResultOf(Access::kNoSuchObject));
  if (job.writes)
    return write(job.peer, *node, Parse(value), [done](Access result) { done(ResultOf(result)); });
  // Reading SBO isn't a plain read: it selects the control object above it.
  if (node->name == "SBO" && node->constraint() == "CO")
    return done(controls_.select(job.peer, *node->parent, now_));
  // The node is encoded only when this runs, so a value that has been fetched in the meantime is
  // the one sent.
  const auto give = [node, done] { done(node->encoded()); };
  if (!plant_.fetch(*node, give)) give();
}

void Server::write(const std::shared_ptr<Peer>& peer, Node& node, const Element& value,
                   Done<Access> done) {
  std::vector<Change> leaves;
  if (!node.split(value, leaves)) return done(Access::kWrongType);
  // All leaves are checked before the first is written, so one wrong value refuses the whole
  // structure.
  for (const Change& one : leaves)
    if (!one.leaf->allows(Parse(one.value))) return done(Access::kWrongValue);
  const std::string_view constraint = node.constraint();
  // Report blocks get the value whole, not split into leaves, and so do controls.
  if (constraint == "RP" || constraint == "BR")
    return done(reports_.write(peer, node, value, now_));
  if (constraint == "CO") return controls_.write(peer, node, value, now_, std::move(done));
  if (std::ranges::count(kWritable, constraint) == 0) return done(Access::kDenied);
  plant_.write(*peer, std::move(leaves), std::move(done));
}

}  // namespace mms
