"""Reads a closed database from its file formats alone, and checks every tree on the way.

    read_db('qdb')    {table: {column: Column}}

doc/formats.md says where each format is described.
"""

import pathlib
import struct

SLOTS = 4096
NAME = 256
COLUMN_DETAILS = 26
RECORD = 293  # of a catalogue change
NO_NODE = -1


class Damaged(Exception):
    pass


def check(holds, *what):
    if not holds:
        raise Damaged(*what)


def unpack(form, data, at=0):
    return struct.unpack_from('<' + form, data, at)


# ---- Values

def text(raw):
    check(not any(raw[raw[0] + 1:]), 'bytes behind a text', raw)
    return raw[1:raw[0] + 1]


def date(raw):
    return '%04d-%02d-%02d' % unpack('HBB', raw)


def time(raw):
    *parts, nanoseconds = unpack('BBBI', raw)
    return '%02d:%02d:%02d' % tuple(parts) + f'.{nanoseconds:09}'.rstrip('0').rstrip('.')


def datetime(raw):
    return date(raw) + ' ' + time(raw[4:])


def number(code):
    return struct.calcsize(code), lambda raw: unpack(code, raw)[0]


# size code, sign and kind of a column's type: its name, the length of a value, what the bytes mean
TYPES = {
    (0, 0, 0): ('i08', *number('b')), (0, 1, 0): ('u08', *number('B')),
    (1, 0, 0): ('i16', *number('h')), (1, 1, 0): ('u16', *number('H')),
    (2, 0, 0): ('i32', *number('i')), (2, 1, 0): ('u32', *number('I')),
    (3, 0, 0): ('i64', *number('q')), (3, 1, 0): ('u64', *number('Q')),
    (2, 2, 1): ('float', *number('f')), (3, 2, 1): ('double', *number('d')),
    (11, 2, 3): ('date', 4, date), (11, 2, 4): ('time', 7, time),
    (11, 2, 5): ('datetime', 11, datetime),
    **{(code, 2, 2): (f'string{4 << code - 4:02}', 4 << code - 4, text) for code in range(4, 11)},
}


def key(value):
    """Texts are ordered by their bytes as signed numbers."""
    return [b - 256 if b > 127 else b for b in value] if isinstance(value, bytes) else value


# ---- Trees

class Tree:
    """The entries (row id, value) of a record file, in its order."""

    def __init__(self, records, free_slots, length, value_of, has_sizes):
        self.length, self.value_of, self.has_sizes = length, value_of, has_sizes
        data = records.read_bytes()
        self.nodes = data[8:]
        self.entry_at = 32 if has_sizes else 24
        self.node_len = self.entry_at + 8 + (length + 7) // 8 * 8 + 1
        self.entries, self.seen = [], []
        self.walk(unpack('q', data)[0], NO_NODE)

        data = free_slots.read_bytes()
        free = unpack('%dq' % unpack('Q', data), data, 8)
        check(sorted([*self.seen, *free]) == [*range(0, len(self.nodes), self.node_len)],
              records, 'has slots that are lost or used twice')

    def walk(self, at, parent):
        """The height and the number of entries below a link."""
        if at == NO_NODE:
            return 0, 0
        check(0 <= at < len(self.nodes) and at not in self.seen[-99:], 'a link leads to', at)
        self.seen.append(at)
        node = self.nodes[at:at + self.node_len]
        up, left, right = unpack('3q', node)
        check(up == parent, 'node', at, 'has the parent', up)
        value_at = self.entry_at + 8
        check(not any(node[value_at + self.length:-1]), 'node', at, 'has bytes behind its value')

        left_height, before = self.walk(left, at)
        value = self.value_of(node[value_at:value_at + self.length])
        self.entries.append((unpack('Q', node, self.entry_at)[0], value))
        right_height, behind = self.walk(right, at)

        balance, = unpack('b', node, self.node_len - 1)
        size = before + 1 + behind
        check(balance == left_height - right_height, 'node', at, 'has the balance', balance)
        check(abs(balance) < 2, 'node', at, 'leans by', balance)
        check(not self.has_sizes or unpack('Q', node, 24) == (size,), 'node', at, 'has no', size)
        return max(left_height, right_height) + 1, size


class Column:
    def __init__(self, path, details):
        self.type, length, value_of = TYPES[tuple(details[:3])]
        self.allow_repeat = details[3] == 1
        check(self.type[0] in 'iu' or not any(details[6:]), path, 'has a range')

        def entries(rows, free_slots, has_sizes):
            files = [path.with_name(path.name + suffix) for suffix in (rows, free_slots)]
            return Tree(*files, length, value_of, has_sizes).entries
        rows = entries('.dt', '.us', True)
        index = entries('.ix', '.iu', False)
        check(rows == sorted(rows, key=lambda e: e[0]), path, 'has its rows out of order')
        check(index == sorted(rows, key=lambda e: (key(e[1]), e[0])), path, 'has another index')
        values = {value for _, value in rows}
        check(self.allow_repeat or len(values) == len(rows), path, 'has repeats')
        self.rows = dict(rows)


# ---- Directories

def slots(directory, details):
    """{name: details} of a catalogue."""
    data = (directory / 'meta').read_bytes()
    width = NAME + details
    check(len(data) == SLOTS * width, directory, 'has a catalogue of', len(data), 'bytes')
    record = (directory / 'meta.undo.log').read_bytes()
    check(len(record) <= RECORD and not any(record[:3]), directory, 'has an unfinished change')
    used = [data[at:at + width] for at in range(0, len(data), width) if data[at]]
    return {slot[:NAME].rstrip(b'\0').decode(): slot[NAME:] for slot in used}


def check_files(directory, expected):
    found = {file.name for file in directory.iterdir()}
    check(found == {'meta', 'meta.undo.log', *expected}, directory, 'holds', found)


def read_table(directory):
    columns = {name: Column(directory / name, details)
               for name, details in slots(directory, COLUMN_DETAILS).items()}
    check_files(directory, [name + end for name in columns for end in ('.dt', '.us', '.ix', '.iu')])
    ids = {tuple(column.rows) for column in columns.values()}
    check(len(ids) == 1, directory, 'has columns out of step')
    return columns


def read_db(directory):
    directory = pathlib.Path(directory)
    tables = slots(directory, 0)
    check_files(directory, tables)
    return {name: read_table(directory / name) for name in tables}
