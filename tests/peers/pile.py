"""A charging pile, with a packer and a DES of its own.

    pile = Pile(sandbox.connect((LOCAL, 7583)), "000000001001")
    reply = pile.ask("2020")           # {field: text}; a MAC is checked under pile.key
"""

import hashlib

_IP = [start - 8 * i for start in (58, 60, 62, 64, 57, 59, 61, 63) for i in range(8)]
_E = [(4 * box + i - 1) % 32 + 1 for box in range(8) for i in range(6)]
_P = [16, 7, 20, 21, 29, 12, 28, 17, 1, 15, 23, 26, 5, 18, 31, 10,
      2, 8, 24, 14, 32, 27, 3, 9, 19, 13, 30, 6, 22, 11, 4, 25]
_PC1 = ([start - 8 * i for start in (57, 58, 59, 60) for i in range(8)][:28] +
        [start - 8 * i for start in (63, 62, 61) for i in range(8)] + [28, 20, 12, 4])
_PC2 = [14, 17, 11, 24, 1, 5, 3, 28, 15, 6, 21, 10, 23, 19, 12, 4, 26, 8, 16, 7, 27, 20, 13, 2,
        41, 52, 31, 37, 47, 55, 30, 40, 51, 45, 33, 48, 44, 49, 39, 56, 34, 53, 46, 42, 50, 36, 29, 32]
_S = """e4d12fb83a6c59070f74e2d1a6cb953841e8d62bfc973a50fc8249175b3ea06d
        f18e6b34972dc05a3d47f28ec01a69b50e7ba4d158c6932fd8a13f42b67c05e9
        a09e63f51dc7b428d709346a285ecbf1d6498f30b12c5ae71ad069874fe3b52c
        7de3069a1285bc4fd8b56f03472c1ae9a690cb7df13e52843f06a1d8945bc72e
        2c417ab6853fd0e9eb2c47d150fa3986421bad78f9c5630eb8c71e2d6f09a453
        c1af92680d34e75baf427c9561de0b389ef528c3704a1db6432c95fabe17608d
        4b2ef08d3c975a61d0b7491ae35c2f8614bdc37eaf6805926bd814a7950fe23c
        d2846fb1a93e50c71fd8a374c56b0e927b419ce206adf35821e74a8dfc90356b""".split()


def des(block, key, decrypt=False, standard=False):
    """One block. standard: as FIPS 46-3 has it, so that openssl can vouch for the tables."""
    order = 1 if standard else -1
    bits = lambda data: "".join(f"{byte:08b}"[::order] for byte in data)
    pick = lambda text, table: "".join(text[n - 1] for n in table)
    xor = lambda a, b: f"{int(a, 2) ^ int(b, 2):0{len(a)}b}"
    choice = _PC2 if standard else _PC2[:35] + [47] + _PC2[36:]
    both, keys = pick(bits(key), _PC1), []
    for n in range(16):
        by = 1 if n in (0, 1, 8, 15) else 2
        both = both[by:28] + both[:by] + both[28 + by:] + both[28:28 + by]
        keys.append(pick(both, choice))
    state = pick(bits(block), _IP)
    left, right = state[:32], state[32:]
    for subkey in reversed(keys) if decrypt else keys:
        x = xor(pick(right, _E), subkey)
        sixes = [x[6 * n:6 * n + 6] for n in range(8)]
        out = "".join(f"{int(_S[n][int(s[0] + s[5] + s[1:5], 2)], 16):04b}" for n, s in enumerate(sixes))
        left, right = right, xor(left, pick(out, _P))
    done = pick(right + left, [_IP.index(n) + 1 for n in range(1, 65)])
    return bytes(int(done[i:i + 8][::order], 2) for i in range(0, 64, 8))


# The fields of replies: so many characters, ("hex", digits), or ("prefix", its bytes).
_COMMON = {4: 32, 5: 80, 6: ("prefix", 1), 7: 8, 39: 2, 40: 16, 44: 8, 52: 20, 53: 2, 61: 14,
           63: ("hex", 16)}
_PRICES = {4: 2, 5: 8, 6: 4, 7: 16, 8: 2, 9: 60, 11: 8, 12: 2, 13: 8, 14: 16, 15: 2, 16: 2, 17: 14}
_REPLIES = {"1021": _COMMON, "2021": _COMMON, "2031": _COMMON,
            "1041": {**{n: ("hex", size) for n, size in _PRICES.items()}, 39: 2, 63: 16},
            "1031": {23: ("hex", 3), 39: 2, 41: 12, 61: ("prefix", 2), 63: 16},
            "2011": {11: ("hex", 20), 39: 2, 63: 16}}


class Pile:
    def __init__(self, line, serial):
        self.line, self.serial, self.key = line, serial, None

    def frame(self, kind, status=None):
        fields = {35: f"{len(status):03d}{status}"} if status else {}
        fields[41] = self.serial
        bitmap = sum(1 << 64 - n for n in fields).to_bytes(8, "big")
        body = kind.encode() + bitmap + "".join(fields.values()).encode()
        return (8 + len(body)).to_bytes(2, "big") + bytes(6) + body

    def ask(self, kind, status=None):
        self.line.send(self.frame(kind, status))
        return self.reply()

    def reply(self):
        frame = self.line.read(int.from_bytes(self.line.read(2), "big") - 2)
        kind, bitmap, data = frame[6:10].decode(), int.from_bytes(frame[10:18], "big"), frame[18:]
        assert frame[:6] == (bytes(6) if _REPLIES[kind] is _COMMON else b"000000"), frame
        fields, at = {0: kind}, 0
        for n in (n for n in range(2, 65) if bitmap >> 64 - n & 1):
            start, form = at, _REPLIES[kind][n]
            how, size = form if isinstance(form, tuple) else ("text", form)
            if how == "prefix":
                at, size = at + size, int(data[at:at + size].hex())
            value = data[at:at + ((size + 1) // 2 if how == "hex" else size)]
            at += len(value)
            fields[n] = value.hex().upper()[-size:] if how == "hex" else value.decode()
            if n == 63:
                mac = des(hashlib.md5(data[:start]).digest()[::2], self.key)
                assert fields[n] == mac.hex().upper(), f"the MAC of {fields}"
        assert at == len(data), frame
        return fields
