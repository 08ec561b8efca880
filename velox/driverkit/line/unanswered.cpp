#include "driverkit/line/unanswered.h"

#include "records/state.h"

namespace kit {

Fit MODBUSASKED::fit(Bytes reply) const {
  if (dialect != nullptr) return dialect(*this, reply);
  if (reply.size() < 3 || (reply[1] & 0x7F) != (function & 0x7F)) return Fit::kNone;
  const auto wholeIf = [](bool same) { return same ? Fit::kWhole : Fit::kKind; };
  const auto word = [&](std::size_t at) { return reply[at] << 8 | reply[at + 1]; };
  switch (reply[1]) {
    case 1:
    case 2:
      return wholeIf(reply[2] == (count + 7) / 8);
    case 3:
    case 4:
      return wholeIf(reply[2] == 2 * count);
    case 5:
    case 6:
    case 15:
    case 16:
      // A frame with values of its own shows no count.
      return wholeIf(reply.size() >= 6 && word(2) == address && (count == 0 || word(4) == count));
    default:
      return wholeIf((reply[1] & 0x80) != 0);  // a refusal
  }
}

double HeldReply::AnswerTime(int commid) { return SioParam[commid].m_psVelox->RetryTime; }
bool HeldReply::IsAsked(int commid) { return SioParam[commid].m_psVelox->SendCmdFlag != 0; }

}  // namespace kit
