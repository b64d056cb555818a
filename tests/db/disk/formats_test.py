"""Reads what the local shell leaves on disk, knowing nothing but the formats."""

import os
import pathlib
import random
import subprocess
import tempfile
import unittest

from read_db import TYPES, read_db

SHELL = pathlib.Path(os.environ['QEL_PROGRAMS']).resolve() / 'qel_db_local'
NAMES = [name for name, *_ in TYPES.values()]


def literal(rand, name):
    """A random value as an SQL literal."""
    if name[0] in 'iu':
        bits = int(name[1:])
        low = -2**(bits - 1) + 1 if name[0] == 'i' else 0
        return f'{rand.randint(low, low + 2**bits - 2)}{"u8" if name == "u64" else ""}'
    if name in ('float', 'double'):
        return str(rand.randrange(-10**6, 10**6) / 8)
    if name.startswith('string'):
        return '"%s"' % ''.join(rand.choices('abcé,', k=rand.randrange(int(name[6:]))))
    date = '%04d-%02d-%02d' % (rand.randint(1, 9999), rand.randint(1, 12), rand.randint(1, 28))
    time = '%02d:%02d:%02d.%09d' % (*rand.choices(range(24), k=3), rand.randrange(10**9))
    return '"%s"' % {'date': date, 'time': time}.get(name, f'{date} {time}')


def session(rand, table, repeat):
    """Changes of every kind, some of which a unique column refuses, then an export."""
    columns = ', '.join(NAMES)
    yield f'create table {table} (%s)' % ', '.join(f'{name} {name}({repeat})' for name in NAMES)
    for _ in range(60):
        rows = ['(%s)' % ', '.join(literal(rand, name) for name in NAMES)
                for _ in range(rand.choice([1, 1, 1, 9]))]
        name = rand.choice(NAMES)
        row = rand.randint(1, 50)
        yield f'insert into {table} ({columns}) values {", ".join(rows)}'
        yield f'update {table} set {name} = {literal(rand, name)} where __id == {row}'
        yield f'delete from {table} where __id == {row + 1}'
    yield f'alter table {table} modify i32 i32({repeat})'
    yield f'select id() as row, {columns} from {table} export as csvs split by "|" path = "{table}"'


class FormatsTest(unittest.TestCase):

    def test_every_type(self):
        rand = random.Random(1)
        with tempfile.TemporaryDirectory() as directory:
            statements = [*session(rand, 'repeating', 'true'), *session(rand, 'distinct', 'false')]
            subprocess.run(SHELL, cwd=directory, input='\n'.join(statements).encode(),
                           stdout=subprocess.DEVNULL, check=True)
            for table, columns in read_db(f'{directory}/qdb').items():
                with self.subTest(table):
                    self.compare(columns, pathlib.Path(directory, table).read_text().splitlines())

    def compare(self, columns, exported):
        """Checks that the exported rows are those in the files."""
        _, *names = exported.pop(0).split('|')
        self.assertEqual([int(line.split('|')[0]) for line in exported], [*columns['i32'].rows])
        self.assertGreater(len(exported), 5)
        for line in exported:
            row, *cells = line.split('|')
            for name, cell in zip(names, cells, strict=True):
                value = columns[name].rows[int(row)]
                if isinstance(value, bytes):
                    value = value.hex()
                self.assertEqual(type(value)(cell), value)


if __name__ == '__main__':
    unittest.main()
