// A hundred Modbus TCP ports with a device each, answered at once, polled by the main loop's
// own steps and periods. Every port can ask once in a driver tick of 30 ms.
//
//     of_limit   requests, as a share of what the tick allows
//     of_core    what the main thread takes of one core
//     of_bare    its processor time for a request, in times of what a bare loop over libmodbus
//                takes that asks all devices in each tick and then collects their replies
#include <arpa/inet.h>
#include <benchmark/benchmark.h>
#include <sys/epoll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <string>
#include <thread>
#include <vector>

#ifdef WITH_LIBMODBUS
#include <modbus/modbus.h>
#endif

#include "base/bytes.h"
#include "base/paths.h"
#include "base/time/xtime.h"
#include "config/config.h"
#include "driverkit/points/image.h"
#include "drivers/modbus/modbus.h"
#include "point/pointimage.h"
#include "port/iopass.h"
#include "process/drivercalls.h"
#include "process/periods.h"
#include "records/driverrows.h"
#include "records/state.h"

namespace {

// Measures how many requests the main loop's steps get through, and what processor time they take.
// Devices answers on a thread of its own over the loopback and counts its replies; Gateway writes
// a configuration, loads it and calls the loop's steps at their periods. Polling compares the
// count with the limit of the tick, while AgainstBareLoop lets the gateway and a plain libmodbus
// loop take turns against the same devices. Both benchmarks take the difference of the count and
// of the thread's processor time around a run.
constexpr double kTick = 0.03;
constexpr int kAnalogs = 100;

// Answers every read of 100 registers, all of which change each time.
class Devices {
 public:
  // Binds to port 0, so the system picks a free one, which getsockname() then reads back. The
  // thread starts last because it uses both descriptors at once.
  Devices() {
    listener_ = socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof address;
    bind(listener_, reinterpret_cast<sockaddr*>(&address), size);
    listen(listener_, 256);
    getsockname(listener_, reinterpret_cast<sockaddr*>(&address), &size);
    port = ntohs(address.sin_port);
    epoll_ = epoll_create1(0);
    watch(listener_);
    thread_ = std::thread([this] { serve(); });
  }
  // The thread looks at the flag at least every 10 ms, as its wait ends by then. The descriptors
  // are closed after the join, while nobody waits on them.
  ~Devices() {
    stop_ = true;
    thread_.join();
    close(epoll_);
    close(listener_);
  }

  int port = 0;
  // Written by the devices' thread and read by the benchmark's, hence atomic.
  std::atomic<long> answered = 0;

 private:
  void watch(int fd) {
    epoll_event event{};
    event.events = EPOLLIN;
    event.data.fd = fd;
    epoll_ctl(epoll_, EPOLL_CTL_ADD, fd, &event);
  }
  void answer(int fd, const BYTE* request) {
    BYTE reply[9 + 2 * kAnalogs];
    ByteWriter to(reply, sizeof reply);
    // The first four bytes of the request go back unchanged. The length that follows covers unit,
    // function, byte count and data: 3 + 200 = 203, in a reply of 209 bytes.
    to.bytes(request, 4).u16be(3 + 2 * kAnalogs).u8(1).u8(3).u8(2 * kAnalogs);
    for (int i = 0; i < kAnalogs; ++i) to.u16be(static_cast<WORD>(answered + i));
    // Without the flag, a connection closed by the other side would end the whole process with
    // SIGPIPE. Only replies that were sent count.
    if (send(fd, reply, sizeof reply, MSG_NOSIGNAL) > 0) ++answered;
  }
  void serve() {
    epoll_event events[64];
    while (!stop_) {
      const int count = epoll_wait(epoll_, events, 64, 10);
      for (int i = 0; i < count; ++i) {
        const int fd = events[i].data.fd;
        // One recv() is taken as one whole request, which holds as long as a client awaits its
        // reply before it asks again.
        BYTE request[64];
        if (fd == listener_)
          watch(accept(listener_, nullptr, nullptr));
        else if (recv(fd, request, sizeof request, 0) <= 0)
          close(fd);
        else
          answer(fd, request);
      }
    }
  }

  int listener_, epoll_;
  std::atomic<bool> stop_ = false;
  std::thread thread_;
};

// Works on the process-wide state, so only one may exist at a time. FunCallPtr points into the
// object, which therefore must not move.
class Gateway {
 public:
  Gateway(int ports, int devicePort) {
    char folder[] = "/tmp/bench-XXXXXX";
    if (mkdtemp(folder) == nullptr) std::abort();
    root_ = folder;
    SetPathRoot(root_);
    ResetSharedState();
    // Gives all rows a name first, so that none is left with a null one.
    for (FUNCTION_CALL& row : table_) row = {.ProtocolName = "-"};
    table_[0] = {.ProtocolName = "none"};
    table_[8] = {.ProtocolName = "MODBUS",
                 .ReadProtocolConfig = ModbusReadProtocolConfig,
                 .ReadConfig = ModbusReadConfig,
                 .RecvData = ModbusRecvData,
                 .Timer = ModbusTimer,
                 .ProtocolExit = ModbusExit};
    table_[kDriverRows - 1] = {.ProtocolName = ""};
    FunCallPtr = table_;

    std::string config = "configbegin,128" + std::string(24, ',') + "V2.07,0,end\r\n";
    for (int i = 1; i <= ports; ++i)
      config +=
          "portbegin," + std::to_string(i) + "," + std::to_string(devicePort) +
          ",127.0.0.1,3,0,0.0.0.0,0,MODBUS,,,,100,0,0,0,0,end\r\nmeasurebegin,1,,,,,,,,,,,,100,"
          "end\r\nprotocolbegin,0,0,a,1,0,60,30,0,1,1,1,,,1,,,,,,,,,,,,,,,,,meter,end\r\n";
    std::filesystem::create_directories(FilePath(paths::kAppFolder));
    // The 8 is the length of the two leading numbers, behind which the first member begins. The
    // archive has to be written before the configuration is read below.
    std::ofstream(FilePath(paths::kArchive), std::ios::binary)
        << Number(2) << Number(8) << Member("config.ini", config)
        << Member("inf/meter.inf", "1,YCCMD,3,0,100\r\n");
    ReadPortConfigInfoInVelox(128);
    DsDedurizuvu.FendMsg.SendTxdDataFlag[0] = 1;
  }
  ~Gateway() {
    // The ports are closed while the driver table still exists; only then is the pointer to it
    // taken away.
    CloseAllPort();
    ResetSharedState();
    FunCallPtr = nullptr;
    SetPathRoot("");
    std::filesystem::remove_all(root_);
  }

  void run(double seconds) {
    constexpr double kPass = 0.01;
    Every ioPass(kPass), driverTimers(kTick), halfSecond(0.5);
    for (const double end = TimeEx2() + seconds; TimeEx2() < end;) {
      // Sleeps until the next pass, but at least a millisecond, so a late loop doesn't spin.
      usleep(SaturatedTo<DWORD>(std::max(0.001, ioPass.left(TimeEx2())) * 1e6) + 1);
      const double now = TimeEx2();
      if (ioPass.due(now)) {
        PollAllPort();
        PortRecvDataProcess();
        provCal();
      }
      if (driverTimers.due(TimeEx2(), kPass / 2)) TimerProc();
      // Ports are opened only here, every half second, which is why the benchmarks let the gateway
      // run for 1.5 seconds before they measure.
      if (halfSecond.due(TimeEx2())) OpenAllPort();
    }
  }

 private:
  static std::string Number(std::size_t value) {
    BYTE bytes[4];
    ByteWriter(bytes, sizeof bytes).u32be(static_cast<DWORD>(value));
    return {bytes, bytes + sizeof bytes};
  }
  // The second number is where the content starts, counted from the member's beginning: three
  // numbers of 4 bytes and the name with its zero. For "config.ini" that is 12 + 11 = 23.
  static std::string Member(std::string name, const std::string& content) {
    name += '\0';
    return Number(name.size() + content.size()) + Number(12 + name.size()) + Number(name.size()) +
           name + content;
  }

  std::string root_;
  FUNCTION_CALL table_[kDriverRows];
};

// Counts the calling thread alone, so the work of the devices' thread stays out of the result.
double CpuSeconds() {
  timespec used{};
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &used);
  return static_cast<double>(used.tv_sec) + 1e-9 * static_cast<double>(used.tv_nsec);
}

void Polling(benchmark::State& state) {
  const int ports = static_cast<int>(state.range(0));
  // Built before the gateway and so destroyed after it: the devices still serve while the ports
  // close.
  Devices devices;
  Gateway gateway(ports, devices.port);
  gateway.run(1.5);  // until all are connected
  for (auto _ : state) {
    const long before = devices.answered;
    const double cpu = CpuSeconds(), start = TimeEx2();
    gateway.run(5);
    const double took = TimeEx2() - start;
    const double requests = static_cast<double>(devices.answered - before) / took;
    state.counters["requests/s"] = requests;
    // With 100 ports, 3000 requests a second give 3000 * 0.03 / 100 = 0.9.
    state.counters["of_limit"] = requests * kTick / ports;
    state.counters["of_core"] = (CpuSeconds() - cpu) / took;
  }
}
BENCHMARK(Polling)->Arg(1)->Arg(100)->Iterations(1)->UseRealTime()->Unit(benchmark::kSecond);

#ifdef WITH_LIBMODBUS

// Nothing but the exchange and the registers' values.
class BareLoop {
 public:
  BareLoop(int ports, int devicePort) {
    for (int i = 0; i < ports; ++i) {
      links_.push_back(modbus_new_tcp("127.0.0.1", devicePort));
      if (modbus_connect(links_.back()) != 0) std::abort();
    }
  }
  ~BareLoop() {
    for (modbus_t* link : links_) {
      modbus_close(link);
      modbus_free(link);
    }
  }

  void run(double seconds) {
    const BYTE request[] = {1, 3, 0, 0, 0, kAnalogs};
    for (double tick = TimeEx2(), end = tick + seconds; tick < end; tick += kTick) {
      // Asks all before it awaits the first reply, so the devices' answering times overlap.
      for (modbus_t* link : links_) modbus_send_raw_request(link, request, sizeof request);
      for (modbus_t* link : links_) {
        BYTE reply[MODBUS_TCP_MAX_ADU_LENGTH];
        if (modbus_receive_confirmation(link, reply) != 9 + 2 * kAnalogs) std::abort();
        WORD values[kAnalogs];
        for (int i = 0; i < kAnalogs; ++i)
          values[i] = static_cast<WORD>(reply[9 + 2 * i] << 8 | reply[10 + 2 * i]);
        benchmark::DoNotOptimize(values);
      }
      // Sleeps up to the planned start of the next tick, so the time spent on the work doesn't add
      // to the period.
      usleep(SaturatedTo<DWORD>((tick + kTick - TimeEx2()) * 1e6));
    }
  }

 private:
  std::vector<modbus_t*> links_;
};

// They take turns, so that both meet the same load of the machine.
void AgainstBareLoop(benchmark::State& state) {
  constexpr int kPorts = 100;
  Devices devices;
  Gateway gateway(kPorts, devices.port);
  gateway.run(1.5);
  BareLoop bare(kPorts, devices.port);
  struct USE {
    double cpu = 0;
    long requests = 0;
    double each() const { return cpu * 1e6 / static_cast<double>(requests); }
  } ours, theirs;
  // Takes either loop, as both have a run() in seconds, and adds to its sums over all turns.
  const auto measure = [&](auto& loop, USE& use) {
    const long before = devices.answered;
    const double cpu = CpuSeconds();
    loop.run(0.6);
    use.cpu += CpuSeconds() - cpu;
    use.requests += devices.answered - before;
  };
  for (auto _ : state) {
    measure(gateway, ours);
    measure(bare, theirs);
  }
  // Looks at the last point of the last port: replies may be counted without their values ever
  // reaching the table.
  if (!kit::IsValid(kPorts - 1, PNT_AI, kAnalogs - 1)) state.SkipWithError("no values arrived");
  state.counters["us/request"] = ours.each();
  state.counters["bare_us/request"] = theirs.each();
  state.counters["of_bare"] = ours.each() / theirs.each();
}
BENCHMARK(AgainstBareLoop)->Iterations(8)->UseRealTime()->Unit(benchmark::kSecond);

#endif

}  // namespace
