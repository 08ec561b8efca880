/*
 * Checks how a PLC program reaches the points of a port, by letter through direct calls and
 * through a table in shared memory. PLCExchange writes the table's pending entries to the points
 * under a semaphore and clears their flags. The test puts its own table and semaphore in place of
 * the global ones and must put the old ones back.
 */
#include <sys/ipc.h>
#include <sys/sem.h>

#include <utility>

#include "device/semaphores.h"
#include "device/shmmem.h"
#include "point_fixture.h"

namespace {

class PlcExchange : public PointFixture {
 protected:
  PlcExchange() : device(AddPort(2, PORT_COLLECTING, {2, 2, 2})) {
    AiTable(device)[0].fSecondFac = AiTable(device)[1].fSecondFac = 1;
    PiTable(device)[0].fSecondFac = 1;
  }
  SIO_PARAM_VELOX_DEF& device;
};

TEST_F(PlcExchange, PointsAreReachedByLetter) {
  struct {
    char type;
    float given, read;
  } const cases[] = {{'A', 1.5f, 1.5f}, {'D', 7, 1}, {'P', 12.5f, 12.5f}, {'X', 3, 0}};
  // A digital point takes any number but 0 as 1, and an unknown letter reads as 0.
  for (const auto& c : cases) {
    plc_set_pntmsg(2, 0, c.type, c.given);
    EXPECT_EQ(plc_get_pntmsg(2, 0, c.type), c.read) << c.type;
  }
  EXPECT_EQ(plc_get_pntmsg(2, 5, 'A'), 0.0f);
  EXPECT_EQ(SioParam[2].Status, 1);
}

TEST_F(PlcExchange, PendingEntriesOfTheSharedTableAreWritten) {
  SHARE_MEMINFO_DEF* const before = g_share_mem;
  g_share_mem = Own<SHARE_MEMINFO_DEF>(1);
  // A System V semaphore outlives the process, so it has to be removed at the end.
  const int lock = semget(IPC_PRIVATE, 1, 0600);
  const int lockBefore = std::exchange(sem_read, lock);
  ASSERT_TRUE(sem_set(lock));

  const auto entry = [](int at, char type, int point, float value, BYTE changed) {
    SHM_DATA_MAP& map = g_share_mem->sdata_map[at];
    map.commid = 2;
    map.pointid = point;
    map.datatype = type;
    map.datachanged = changed;
    map.datavalue.fValue = value;
  };
  entry(0, 'A', 0, 5.9f, 1);
  entry(1, 'A', 1, 5.9f, 0);
  entry(2, 'p', 0, 4, 1);
  entry(3, 'D', 1, 0, 1);
  g_share_mem->sdata_map[3].datavalue.bStatus = 1;
  entry(4, 'P', 0, -7.5f, 1);
  entry(5, 'A', -1, 1, 1);  // from outside, and nowhere
  g_share_mem->sdata_map_num = 6;
  // While the digital point is written the read process leaves its next state.
  Upward.WriteChangeData = [](int, int, const void*, BYTE kind) {
    if (kind == PNT_DI) g_share_mem->sdata_map[3].datachanged = 1;
  };
  PLCExchange();

  // Values lose their fraction towards zero: 5.9 gives 5, and -7.5 gives -7, not -8.
  EXPECT_EQ(AiTable(device)[0].EuValue, 5.0f);
  EXPECT_EQ(AiTable(device)[1].AiState, 0);
  EXPECT_EQ(DiTable(device)[1].Status, 1);
  EXPECT_EQ(PiTable(device)[0].EuValue, -7.0f);
  EXPECT_EQ(g_share_mem->sdata_map[0].datachanged, 0);
  EXPECT_EQ(g_share_mem->sdata_map[2].datachanged, 1) << "not this side's kind";
  EXPECT_EQ(g_share_mem->sdata_map[3].datachanged, 1) << "the next state waits";
  // The lock is free again after the exchange, so the other process can go on.
  EXPECT_EQ(semctl(lock, 0, GETVAL), 1);

  semctl(lock, 0, IPC_RMID);
  sem_read = lockBefore;
  g_share_mem = before;
}

}  // namespace
