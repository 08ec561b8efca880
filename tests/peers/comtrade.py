"""A reader of COMTRADE records (IEEE C37.111, 1991 and 1999) that refuses what doesn't add up.

    record = comtrade.read(cfg_bytes, dat_bytes)        # or comtrade.load("/COMTRADE/x.cfg")
    record.analogs[0].name, record.analogs[0].samples, record.digitals[0].states, record.first
"""

import datetime
import pathlib
import re
import struct
from types import SimpleNamespace


class Malformed(AssertionError):
    pass


def need(condition, what):
    if not condition:
        raise Malformed(what)


def fields(line, *counts):
    items = [item.strip() for item in line.split(",")]
    need(len(items) in counts, f"{line!r} has {len(items)} fields")
    return items


def moment(line, month_first):
    found = re.fullmatch(r"(\d\d)/(\d\d)/(\d\d|\d{4})[, ](\d\d):(\d\d):(\d\d)\.(\d{3}|\d{6})", line)
    need(found, f"{line!r} is no time")
    day, month, year, hour, minute, second = map(int, found.groups()[:6])
    if month_first:
        day, month = month, day
    return datetime.datetime(year if year > 99 else 2000 + year, month, day, hour, minute, second,
                             int(found[7].ljust(6, "0")))


def analog(number, line):
    f = fields(line, 10, 13)
    need(int(f[0]) == number, f"{line!r} isn't channel {number}")
    need(len(f) == 10 or f[12].lower() in ("p", "s"), f"{line!r} is neither primary nor secondary")
    return SimpleNamespace(name=f[1], phase=f[2], component=f[3], unit=f[4], a=float(f[5]),
                           b=float(f[6]), least=int(f[8]), most=int(f[9]),
                           ratio=tuple(map(float, f[10:12])), samples=[])


def digital(number, line):
    f = fields(line, 3, 5)
    need(int(f[0]) == number and f[-1] in ("0", "1"), f"{line!r} isn't state {number}")
    return SimpleNamespace(name=f[1], normal=int(f[-1]), states=[])


def rows(record, data):
    analogs, digitals = len(record.analogs), len(record.digitals)
    if record.form == "ASCII":
        need(not data or data.endswith(b"\n"), "the last row is cut")
        for line in data.decode("ascii").splitlines():
            f = fields(line, 2 + analogs + digitals)
            yield [int(f[0]), float(f[1]), *map(int, f[2:])]
        return
    layout = struct.Struct(f"<II{analogs}h{(digitals + 15) // 16}H")
    need(len(data) % layout.size == 0, "the last row is cut")
    for row in layout.iter_unpack(data):
        words = row[2 + analogs:]
        yield [*row[:2 + analogs], *(words[k // 16] >> k % 16 & 1 for k in range(digitals))]


def read(config, data, encoding="gb2312", month_first=None):
    """Dates have the month first in files without a revision year, unless `month_first` says."""
    lines = iter(config.decode(encoding).splitlines())
    station, device, *year = fields(next(lines), 2, 3)
    total, analogs, digitals = fields(next(lines), 3)
    need(analogs[-1] == "A" and digitals[-1] == "D", "channel counts without their letters")
    analogs, digitals = int(analogs[:-1]), int(digitals[:-1])
    need(int(total) == analogs + digitals, "the channel counts don't add up")
    record = SimpleNamespace(station=station, device=device, year=int(year[0]) if year else None)
    record.analogs = [analog(n + 1, next(lines)) for n in range(analogs)]
    record.digitals = [digital(n + 1, next(lines)) for n in range(digitals)]
    record.frequency = float(next(lines))
    for _ in range(max(int(next(lines)), 1)):
        rate, last = fields(next(lines), 2)
    record.rate = float(rate)
    month_first = not year if month_first is None else month_first
    record.first = moment(next(lines), month_first)
    record.trigger = moment(next(lines), month_first)
    need(record.first <= record.trigger, "the record begins after its trigger")
    record.form = next(lines).strip().upper()
    need(record.form in ("ASCII", "BINARY"), f"{record.form!r} is no file type")

    record.times = []
    for number, time, *values in rows(record, data):
        need(number == len(record.times) + 1, f"row {len(record.times) + 1} is numbered {number}")
        record.times.append(time)
        for channel, value in zip(record.analogs, values):
            channel.samples.append(value)
        for channel, value in zip(record.digitals, values[analogs:]):
            need(value in (0, 1), f"{value} is no state")
            channel.states.append(value)
    need(len(record.times) == int(last), f"{len(record.times)} rows of {last}")
    return record


def load(path, **how):
    path = pathlib.Path(path)
    return read(path.read_bytes(), path.with_suffix(".dat").read_bytes(), **how)
