"""How the gateway starts and ends, whatever state its files are in."""

import os
import signal
import struct
import subprocess
import unittest

import sandbox
from sandbox import GATEWAY, PEERS, port

ECHO = os.environ["VELOX_ECHO"]
SITE = {"config.ini": sandbox.config(port(40, "DEMO1", net=(5000, PEERS[0], sandbox.TCP_SERVER)))}


class Life(unittest.TestCase):
    def test_a_stop_signal_ends_it_in_order(self):
        for number in (signal.SIGTERM, signal.SIGINT, signal.SIGHUP, signal.SIGQUIT):
            with self.subTest(number), sandbox.start(SITE, program=ECHO) as gateway:
                gateway.wait_running()
                gateway.signal(number)
                self.assertEqual(gateway.wait_exit(), 0)
                self.assertIn("commid_40 free memory end.", gateway.console)
                self.assertIn("pthread_mutex_destroy", gateway.log)

    def test_a_fault_ends_it_by_its_signal(self):
        with sandbox.start(SITE) as gateway:
            gateway.wait_running()
            gateway.signal(signal.SIGSEGV)
            self.assertEqual(gateway.wait_exit(), -signal.SIGSEGV)
            self.assertIn("out_stack: 0: ", gateway.log)

    def test_a_restart_request_ends_it_with_3(self):
        with sandbox.start(SITE, program=ECHO, parameters=sandbox.store(10)) as gateway:
            sandbox.connect((GATEWAY, 5000)).send(b"please restart")
            self.assertEqual(gateway.wait_exit(), 3)
            counter = (gateway.opt / "data/eeprom.bin").read_bytes()[852:854]
            self.assertEqual(counter, b"\0\0", "an ordered restart is no failed start")

    def test_a_neighbour_can_stop_it_through_the_shared_memory(self):
        with sandbox.start(SITE) as gateway:
            gateway.wait_running()
            sandbox.shared_memory(305419896, 1331200)[8:12] = struct.pack("i", 1)
            self.assertEqual(gateway.wait_exit(), 0)
        with sandbox.start(SITE) as gateway:  # the old request is gone
            gateway.wait_running()
            gateway.signal(signal.SIGUSR1)
            gateway.wait_console("Malloc logfile is ok.")

    def test_too_many_failed_starts_lead_to_the_simplest_mode(self):
        for starts, simple in ((10, False), (11, True)):
            with self.subTest(starts), \
                    sandbox.start(SITE, parameters=sandbox.store(starts)) as gateway:
                gateway.wait_log("only the maintenance service" if simple else "before entry loop")
                counter = (gateway.opt / "data/eeprom.bin").read_bytes()[852:854]
                self.assertEqual(counter, struct.pack(">H", 0 if simple else starts))

    def test_a_configuration_of_another_version_is_refused(self):
        with sandbox.start({"config.ini": sandbox.config(i24="V2.08")}) as gateway:
            self.assertEqual(gateway.wait_exit(), 1)

    def test_damaged_files_never_stop_it(self):
        archive = sandbox.pack(SITE)
        cases = {
            "no archive": dict(archive=None),
            "empty archive": dict(archive=b""),
            "cut archive": dict(archive=archive[:40]),
            "garbled archive": dict(archive=struct.pack(">ii", 0x7FFFFFFF, -5) + os.urandom(500)),
            "huge member": dict(archive=archive[:8] + b"\x7f\xff\xff\xff" + archive[12:]),
            "garbled config.ini": dict(site={"config.ini": os.urandom(5000)}),
            "cut config.ini": dict(site={"config.ini": SITE["config.ini"][:70]}),
            "no store": dict(parameters=None),
            "cut store": dict(parameters=b"\0" * 100),
        }
        for name, files in cases.items():
            with self.subTest(name), sandbox.start(**files) as gateway:
                gateway.wait_running()
                self.assertEqual(gateway.log.count("archive is damaged"),
                                 files.get("archive") is not None)
                if files.get("archive", b"-") != b"-" or name == "no archive":
                    self.assertIn("open<config.ini> is failed.", gateway.log)

    def test_loaded_libraries_find_what_they_call(self):
        table = subprocess.run(["nm", "-D", "--defined-only", os.environ["VELOX"]], check=True,
                               capture_output=True, text=True).stdout
        exported = {line.split()[-1] for line in table.splitlines()}
        needed = """
            GetPortProtocolIdx GetPortProtocolName GetMaxPort GetIec61850servercommid
            SetIec61850servercommid GetIec61850LDeviceName GetWriteOperationFlag
            SetWriteOperationFlag GetIniFilePath GetDsDedurizuvu GetSioParamPtr GetValidPort
            GetValidPortNum GetVeloxMutexPtr GetPntMsg SetPntMsg GetSoeDataFromBuff1
            GetAndDelSoeDataFromBuff1 UseSoeDataFromBuff1 HaveSoeDataFromBuff1
            GetSoaDataFromBuff1 GetAndDelSoaDataFromBuff1 UseSoaDataFromBuff1
            HaveSoaDataFromBuff1 SendYkYtCommand2 SendWriteOperationCommand SendAoCtrlCommand2
            IsCommClientconnected findMqttPubSubUaOpcProvPortNo WriteFixDataToCsvFile ATOI
            SwapByteSequence SequenceHostToRtufloat GetLocalTimeEx TimeEx StringToUpper
            StringToLower bstoi cur_tm_string init_sem_update SetSoeData_EX sem_install shmInitEx
            get_share_meminfo_def_addr DSOpenFile DSfgets DSfread DSCloseFile"""
        self.assertEqual(set(needed.split()) - exported, set())
        self.assertEqual(exported & {"__open", "__read", "__write"}, set(),
                         "these would replace the C library's own")

    def test_a_driver_that_is_not_built_is_named_once(self):
        ports = [port(n, "BUBANCDT", net=(5000 + n, PEERS[0], 3)) for n in (40, 41)]
        with sandbox.start({"config.ini": sandbox.config(*ports)}) as gateway:
            gateway.wait_running()
            self.assertEqual(gateway.console.count("no driver for BUBANCDT"), 1)


if __name__ == "__main__":
    sandbox.main()
