"""Modbus devices, played by python3-pymodbus.

    units = {1: Unit(holding={0: [230, 50]}), 2: Unit()}
    device = Device(units, ("192.168.1.20", 502))          # on TCP
    device = Device(units, line=gateway.serial[1])         # on a serial line
    units[1].holding[16]                                   # what was written
    device.stop()                                          # pulled away

Units may be taken out of `units` and put back while the device runs: requests for a missing
one stay without an answer.
"""

import asyncio
import logging
import os
import socket
import struct
import threading

from pymodbus.datastore import ModbusServerContext, ModbusSlaveContext, ModbusSparseDataBlock
from pymodbus.exceptions import NoSuchSlaveException
from pymodbus.server.async_io import ModbusTcpServer
from pymodbus.transaction import ModbusRtuFramer, ModbusSocketFramer
from pymodbus.utilities import computeCRC

logging.getLogger("pymodbus").setLevel(logging.CRITICAL)
logging.getLogger("asyncio").setLevel(logging.ERROR)  # it warns of each answer to a master that has gone


def sealed(frame, order=">"):
    """pymodbus gives the CRC with its bytes exchanged: ">" is the order of Modbus."""
    return frame + struct.pack(order + "H", computeCRC(frame))


class Table:
    """Registers or bits by their address."""

    def __init__(self, values=None, size=1000):
        self.block = ModbusSparseDataBlock({i: 0 for i in range(size)})
        for address, numbers in (values or {}).items():
            self.block.setValues(address, numbers)

    def __getitem__(self, address):
        return self.block.getValues(address, 1)[0]

    def __setitem__(self, address, values):
        self.block.setValues(address, values if isinstance(values, list) else [values])


class Unit:
    def __init__(self, *, coils=None, inputs=None, holding=None, registers=None):
        self.coils, self.inputs = Table(coils), Table(inputs)
        self.holding, self.registers = Table(holding), Table(registers)
        self.context = ModbusSlaveContext(co=self.coils.block, di=self.inputs.block,
                                          hr=self.holding.block, ir=self.registers.block,
                                          zero_mode=True)
        self.written, write = [], self.context.setValues  # by masters: function, address, values
        self.context.setValues = lambda *what: (self.written.append(what), write(*what))


class _Units(ModbusServerContext):
    """The units that are there at the moment."""

    def __init__(self, units):
        super().__init__(slaves={}, single=False)
        self.units = units

    def __contains__(self, unit):
        return unit in self.units

    def __getitem__(self, unit):
        if unit not in self.units:
            raise NoSuchSlaveException
        return self.units[unit].context

    def slaves(self):
        return list(self.units) or [0]


class Device:
    def __init__(self, units, address=("127.0.0.1", 0), line=None):
        self.loop = asyncio.new_event_loop()
        framer = ModbusRtuFramer if line else ModbusSocketFramer
        started = threading.Event()

        async def serve():
            self.server = ModbusTcpServer(_Units(units), framer, None, address,
                                          allow_reuse_address=True, ignore_missing_slaves=True,
                                          broadcast_enable=True)
            self.task = asyncio.create_task(self.server.serve_forever())
            await self.server.serving
            started.set()
            try:
                await self.task
            except asyncio.CancelledError:
                pass

        self.thread = threading.Thread(target=lambda: self.loop.run_until_complete(serve()),
                                       daemon=True)
        self.thread.start()
        assert started.wait(60)
        self.wire = None
        if line:
            self.wire = socket.create_connection(self.server.server.sockets[0].getsockname())
            for source, sink in ((line.fd, self.wire.fileno()), (self.wire.fileno(), line.fd)):
                threading.Thread(target=self._pump, args=(source, sink), daemon=True).start()

    @staticmethod
    def _pump(source, sink):
        try:
            while data := os.read(source, 4096):
                os.write(sink, data)
        except OSError:
            pass  # one end has gone

    def stop(self):
        if not self.thread.is_alive():
            return
        async def end():
            for connection in list(self.server.active_connections.values()):
                connection.transport.close()
            self.server.server.close()
            self.task.cancel()
        asyncio.run_coroutine_threadsafe(end(), self.loop).result(60)
        self.thread.join(60)
        self.loop.close()
        if self.wire:
            self.wire.close()
