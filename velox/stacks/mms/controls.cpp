#include "stacks/mms/controls.h"

namespace mms {
namespace {

constexpr double kUsualSelection = 30;
constexpr int kLastCategory = 8;  // of originators

std::int64_t Configured(const Node& object, std::string_view attribute) {
  const Node* configuration = object.under("CF");
  const Node* leaf = configuration != nullptr ? configuration->child(attribute) : nullptr;
  return leaf != nullptr ? leaf->integer() : 0;
}

Node* StatusOf(const Node& object, std::string_view attribute) {
  const Node* status = object.under("ST");
  return status != nullptr ? status->child(attribute) : nullptr;
}

Buffer LastErrorVariable() { return Name{Name::kVmd, "", "LastApplError"}.variable(); }

}  // namespace

ControlModel ControlModelOf(const Node& object) {
  const std::int64_t model = Configured(object, "ctlModel");
  return model >= kDirect && model <= kSelectedEnhanced ? static_cast<ControlModel>(model)
                                                        : kStatusOnly;
}

double SelectionSeconds(const Node& object) {
  const std::int64_t milliseconds = Configured(object, "sboTimeout");
  return milliseconds > 0 ? static_cast<double>(milliseconds) / 1000 : kUsualSelection;
}

Element Controls::Order::part(std::string_view name) const {
  for (std::size_t i = 0; i < service->children.size(); ++i)
    if (service->children[i]->name == name) return Parse(value).at(i);
  return {};
}

Buffer Controls::Order::lastError(Cause cause) const {
  const Buffer nobody = Wrap(kStructure, {Number(kInteger, 0), Wrap(kOctets)});
  const Element origin = part("origin");
  return Wrap(kStructure,
              {Text(kVisible, service->fullName().reference()), Number(kInteger, 0),
               origin ? origin.whole : nobody, Number(kUnsigned, part("ctlNum").integer() & 0xFF),
               Number(kInteger, static_cast<int>(cause))});
}

void Controls::Order::answer(Cause cause) const {
  if (cause == Cause::kDone) return done(Access::kDone);
  peer->association.send(
      InformationReport(Wrap(kVariables, {LastErrorVariable()}), lastError(cause)));
  done(Access::kDenied);
}

void Controls::setSelected(const Node& object, std::shared_ptr<Peer> peer) {
  if (Node* shown = StatusOf(object, "stSeld")) update({{shown, shown->holding(peer ? 1 : 0)}});
  states_[&object].selectedBy = std::move(peer);
}

// This selection names no direction, so the device hears of it only with the Oper.
Buffer Controls::select(const std::shared_ptr<Peer>& peer, Node& object, double now) {
  if (ControlModelOf(object) != kSelected || !plant_.controls(object)) return Text(kVisible, "");
  State& state = states_[&object];
  if (state.selectedBy || state.busy) return Text(kVisible, "");
  state.since = now;
  setSelected(object, peer);
  return Text(kVisible, object.fullName().reference());
}

// A test must move nothing, and nothing here can wait for a time to operate.
Cause Controls::objection(const Order& order) const {
  if (ControlModelOf(order.object()) == kStatusOnly || !plant_.controls(order.object()) ||
      order.part("ctlVal").tag != kBoolean)
    return Cause::kNotSupported;
  if (order.service->name == "Cancel") return Cause::kDone;
  const std::int64_t category = order.part("origin").at(0).integer();
  if (TimeOf(order.part("operTm")) || category < 0 || category > kLastCategory)
    return Cause::kNotSupported;
  return order.part("Test").boolean() ? Cause::kBlockedByMode : Cause::kDone;
}

void Controls::write(const std::shared_ptr<Peer>& peer, Node& service, const Element& value,
                     double now, Done<Access> done) {
  const std::string& name = service.name;
  if (service.leaf() || (name != "Oper" && name != "SBOw" && name != "Cancel"))
    return done(Access::kDenied);
  const Order order{peer, &service, Copy(value.whole), std::move(done)};
  if (const Cause cause = objection(order); cause != Cause::kDone) return order.answer(cause);
  const State& state = states_[&order.object()];
  if (state.busy) return order.answer(Cause::kAlreadyInExecution);
  if (state.selectedBy && state.selectedBy != peer)
    return order.answer(name == "SBOw" ? Cause::kAlreadySelected : Cause::kLockedByOther);
  if (name == "SBOw") return selectWithValue(order, now);
  name == "Oper" ? operate(order) : cancel(order);
}

void Controls::selectWithValue(const Order& order, double now) {
  State& state = states_[&order.object()];
  if (ControlModelOf(order.object()) != kSelectedEnhanced)
    return order.answer(Cause::kNotSupported);
  if (state.selectedBy) return order.answer(Cause::kAlreadySelected);
  state = {.since = now, .on = order.on(), .busy = true};
  plant_.command(order.object(), Plant::Step::kSelect, state.on,
                 [this, order, &state](Cause cause) {
                   state.busy = false;
                   if (cause == Cause::kDone) setSelected(order.object(), order.peer);
                   order.answer(cause);
                 });
}

void Controls::operate(const Order& order) {
  const Node& object = order.object();
  State& state = states_[&object];
  const ControlModel model = ControlModelOf(object);
  if ((model == kSelected || model == kSelectedEnhanced) && !state.selectedBy)
    return order.answer(Cause::kNotSelected);
  if (model == kSelectedEnhanced && state.on != order.on()) {
    giveUp(object);
    return order.answer(Cause::kInconsistent);
  }
  const auto answered = std::make_shared<bool>(false);
  const bool enhanced = model >= kDirectEnhanced;
  const auto ended = [this, order, answered, enhanced, &state](Cause cause) {
    state.busy = false;
    setSelected(order.object(), nullptr);
    std::vector<Change> last;
    for (const char* name : {"origin", "ctlNum"})
      if (Node* shown = StatusOf(order.object(), name)) shown->split(order.part(name), last);
    if (cause == Cause::kDone) update(last);
    const bool begun = std::exchange(*answered, true);
    if (enhanced && (begun || cause == Cause::kDone)) terminate(order, cause);
    if (!begun) order.answer(cause);
  };
  state.busy = true;
  plant_.command(
      object, model == kSelectedEnhanced ? Plant::Step::kExecute : Plant::Step::kSelectAndExecute,
      order.on(), ended);
  if (enhanced && !std::exchange(*answered, true)) order.answer(Cause::kDone);
}

void Controls::terminate(const Order& order, Cause cause) {
  const bool failed = cause != Cause::kDone;
  Buffer variables = failed ? LastErrorVariable() : Buffer{};
  Buffer values = failed ? order.lastError(cause) : Buffer{};
  Append(variables, VariableOf(*order.service));
  Append(values, order.value);
  terminations_.emplace_back(order.peer, InformationReport(Wrap(kVariables, {variables}), values));
}

void Controls::cancel(const Order& order) {
  const State& state = states_[&order.object()];
  if (!state.selectedBy) return order.answer(Cause::kNotSelected);
  setSelected(order.object(), nullptr);
  if (ControlModelOf(order.object()) != kSelectedEnhanced) return order.answer(Cause::kDone);
  plant_.command(order.object(), Plant::Step::kCancel, state.on,
                 [order](Cause cause) { order.answer(cause); });
}

void Controls::giveUp(const Node& object) {
  setSelected(object, nullptr);
  if (ControlModelOf(object) == kSelectedEnhanced)
    plant_.command(object, Plant::Step::kGiveUp, states_[&object].on, [](Cause) {});
}

void Controls::tick(double now) {
  for (const auto& [peer, report] : std::exchange(terminations_, {}))
    peer->association.send(report);
  for (const auto& [object, state] : states_)
    if (state.selectedBy && !state.busy &&
        (!state.selectedBy->association.open() ||
         HasPassed(SelectionSeconds(*object), state.since, now)))
      giveUp(*object);
}

}  // namespace mms
