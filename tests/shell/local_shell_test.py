"""The local shell as its user sees it."""

import os
import pathlib
import pty
import random
import re
import resource
import shutil
import signal
import socket
import subprocess
import tempfile
import termios
import unittest

from server import PATIENCE, PROGRAMS, Program, many_rows, small_machine

SESSION = '''\
\ufeffcreate table t (a i32(), b string8(true))

# a comment
  // one more /*
/* and /* another */ one */ # too
/* not closed
insert into t (a, b) values (1, "x")
insert into t (a, b) values (1, "y")
select * from t
select * from t where a > 1
xyz
 exit
helpme
exit now
select 1'''

ANSWERS = '''\
load configuration failed
qel_db_local:>execute time: N us
qel_db_local:>qel_db_local:>qel_db_local:>qel_db_local:>qel_db_local:>parse error at position: 13, at the end
execute failed! and time: N us
qel_db_local:>execute time: N us
qel_db_local:>the field named a of t already contains 1: columns declared without (true) are unique.
execute failed! and time: N us
qel_db_local:>
|-a-|-b-|
| 1 | x |
execute time: N us
qel_db_local:>
|-a-|-b-|
execute time: N us
qel_db_local:>parse error at position: 0, at "xyz": expected select, insert, update, delete or another statement
execute failed! and time: N us
qel_db_local:>parse error at position: 1, at "exit": expected select, insert, update, delete or another statement
execute failed! and time: N us
qel_db_local:>    help      show this help infomation.
    exit      exit this application.
    version   show version.
    cls       clear screen.
              all other string will as be a sql to execute.
qel_db_local:>exit!
'''


class LocalShellTest(unittest.TestCase):

    def setUp(self):
        self.dir = pathlib.Path(tempfile.mkdtemp(prefix='qel_shell_'))
        self.addCleanup(shutil.rmtree, self.dir)

    def start(self):
        shell = Program('qel_db_local', cwd=self.dir)
        self.addCleanup(self.stop, shell)
        return shell

    @staticmethod
    def stop(shell):
        shell.process.kill()
        shell.process.wait()
        shell.reader.join()
        shell.process.stdin.close()
        shell.process.stdout.close()

    def run_session(self, lines, **options):
        if 'stdin' not in options:
            options['input'] = lines
        done = subprocess.run([PROGRAMS / 'qel_db_local'], cwd=self.dir, text=True, **options,
                              stdout=subprocess.PIPE, timeout=PATIENCE, check=True)
        banner, _, answers = done.stdout.partition('\n')
        self.assertRegex(banner, '^qel_db_local version: 0.2.3-24@')
        return re.sub(r'\d+ us', 'N us', answers.replace(' \n', '\n'))

    def test_session(self):
        self.assertEqual(self.run_session(SESSION), ANSWERS)
        self.assertIn('| 1 | x |', self.run_session('select * from t'), 'after the end of input')

    def test_session_of_the_readme(self):
        readme = (pathlib.Path(__file__).parents[2] / 'README.md').read_text()
        session = re.search('```text\n(qel_db_local:>.*?)```', readme, re.S)[1]
        typed = re.compile('(?<=^qel_db_local:>).*\n', re.M)
        shown = re.sub(r'\d+ us', 'N us', typed.sub('', session).replace(' \n', '\n'))
        self.assertEqual(self.run_session(''.join(typed.findall(session))),
                         f'load configuration failed\n{shown}qel_db_local:>exit!\n')

    def run_typed(self, lines):
        """The same, from a terminal with its own line editing."""
        terminal, stdin = pty.openpty()
        try:
            mode = termios.tcgetattr(stdin)
            mode[3] &= ~termios.ECHO  # nobody reads it
            termios.tcsetattr(stdin, termios.TCSANOW, mode)
            os.write(terminal, lines.encode())
            return self.run_session(None, stdin=stdin)
        finally:
            os.close(terminal)
            os.close(stdin)

    def test_no_typed_line_runs_in_part(self):
        self.run_session('create table t (a i32())\ninsert into t (a) values (1), (2), (3)')
        end_of_input = '\x04'
        most = 'delete from t where a == 1'.ljust(4093) + '\n'
        self.assertEqual(self.run_typed(most + end_of_input).count('execute time'), 1)
        for rest in ' && a == 9\n', ' && a == 9' + end_of_input + '\n':
            printed = self.run_typed('delete from t where a > 0'.ljust(6000) + rest + end_of_input)
            self.assertIn('not executed', printed)
            self.assertNotIn('execute time', printed)
        self.assertNotIn('execute', self.run_typed('delete from t' + end_of_input * 2))
        self.assertIn('| 2 |', self.run_session('select count(a) as n from t'))

    def test_no_line_runs_in_part_after_a_failed_read(self):
        writer, stdin = socket.socketpair()
        with writer, stdin:
            stdin.send(b'never read')  # so the writer's end is a failure
            writer.send(b'create table t (a i32())\ndrop table t')
            writer.close()
            self.assertIn('execute failed! the rest', self.run_session(None, stdin=stdin))
        self.assertIn('| t ', self.run_session('show tables'))

    def test_little_memory(self):
        """The table doesn't fit into it. A failed statement says why; small ones always work."""
        many_rows(self.dir / 't.csv')
        everything = 'select * from t'
        large = (
            'create table t (id u32(), name string256(true))',
            'load t from csv path = "t.csv"',
            f'{everything} order by name, id asc first 1',
            everything + f' union ({everything})' * 7,
            'update t set name = "other", id = id + 100000',
            'select name, id into copy from t',
            'backup path = "all.gz"',
            'select * from t group max(id) as newest by name',
            'delete from t where id > 120000',
        )
        small = ('insert into log (n) values ({0})', 'select n from log where n == {0}',
                 'select id from t where id == 100007')
        lines = ['create table log (n u32())']
        for n, statement in enumerate(large):
            lines += [statement] + [s.format(n) for s in small]
        answers = self.run_session('\n'.join(lines), preexec_fn=small_machine(64))
        refused = re.findall('.*\n.*failed!.*', answers)
        self.assertEqual(len(refused), 1, refused)
        self.assertIn('statement failed: it needs more memory', refused[0])
        self.assertIn('| other | 199999 |', answers)
        self.assertEqual(answers.count('\n| 100007 |'), 5)
        self.assertIn('| 9  ', self.run_session('select count(n) from log'))

    def test_little_memory_for_scattered_rows(self):
        """Neighbours by value lie far apart, so each step of a statement can need a new frame."""
        rows = [','.join([str(i)] * 4) for i in range(100000)]
        random.Random(1).shuffle(rows)
        (self.dir / 't.csv').write_text('\n'.join(['a,b,c,d'] + rows))
        values = ', '.join(map(str, range(0, 100000, 50)))
        answers = self.run_session('create table t (a u32(), b u32(), c u32(), d u32())\n'
                                   'import t from csv path = "t.csv"\n'
                                   f'select count(a) as n from t where a in ({values})\n'
                                   'delete from t where d >= 75000\n'
                                   'select count(b) as n from t where b >= 0',
                                   preexec_fn=small_machine(40))
        self.assertNotIn('failed!', answers)
        self.assertIn('| 2000 |', answers)
        self.assertIn('| 75000 |', answers)

    def test_little_memory_for_a_load_and_backup(self):
        """No matter how many columns share it."""
        lines = []
        for n, form in (1, 'big_csv'), (100, 'csv'):
            columns = [f'c{i}' for i in range(n)]
            rows = [','.join(['x' * 240] * n)] * (100000 // n)
            (self.dir / f't{n}.csv').write_text('\n'.join([','.join(columns)] + rows))
            lines += [f'create table t{n} (' + ', '.join(f'{c} string256(true)' for c in columns) + ')',
                      f'load t{n} from {form} path = "t{n}.csv"']
        lines.append('backup path = "all.gz"')
        answers = self.run_session('\n'.join(lines), preexec_fn=small_machine(40))
        self.assertEqual(answers.count('execute time'), len(lines), answers)

    def test_few_files_for_a_load(self):
        """A table that can barely be opened can be loaded, too."""
        columns = [f'c{i}' for i in range(200)]
        (self.dir / 't.csv').write_text('\n'.join([','.join(columns)] + [','.join(['1'] * 200)] * 2000))
        answers = self.run_session('create table t (' + ', '.join(f'{c} u8(true)' for c in columns) + ')\n'
                                   'load t from csv path = "t.csv"',
                                   preexec_fn=lambda: resource.setrlimit(resource.RLIMIT_NOFILE, (900, 900)))
        self.assertNotIn('failed!', answers)

    def test_little_memory_for_a_lost_file(self):
        """A column is larger than the memory, and so is what its rows or index are made from."""
        many_rows(self.dir / 't.csv')
        self.run_session('create table t (id u32(), name string256(true))\n'
                         'load t from csv path = "t.csv"')
        for lost in 'name.dt', 'name.ix':
            (self.dir / 'qdb/t' / lost).unlink()
            answers = self.run_session('select id from t where name == "a name for the heap 7919"',
                                       preexec_fn=small_machine(40))
            self.assertIn('| 1  |', answers, lost)

    def test_memory_after_a_load(self):
        """The memory that its threads used is free again."""
        columns = 'abcdefgh'
        (self.dir / 't.csv').write_text('\n'.join([','.join(columns)] + [','.join('1' * 8)] * 9))
        lines = ('create table t (' + ', '.join(f'{c} u32(true)' for c in columns) + ')',
                 'load t from csv path = "t.csv"',
                 'select count(a) as rows from t /*' + 'x' * (4 << 20) + '*/')
        self.assertIn('| 9    |', self.run_session('\n'.join(lines), preexec_fn=small_machine(64)))

    def test_line_longer_than_the_memory(self):
        answers = self.run_session('create table t (a u32())\n' + 'x' * (80 << 20) + '\nshow tables',
                                   preexec_fn=small_machine(64))
        self.assertRegex(answers, "execute failed! a line doesn't fit .*\nexit!\n$")

    def test_script_longer_than_the_memory(self):
        script = 'create table t (a u32());' + '\n' * (80 << 20) + 'insert into t (a) values (7);'
        (self.dir / 't.sql').write_text(script)
        answers = self.run_session('load t path = "t.sql"\nselect * from t',
                                   preexec_fn=small_machine(64))
        self.assertIn('| 7 |', answers)

    def test_output_on_a_full_disk(self):
        with open('/dev/full', 'w') as full:
            shell = subprocess.run([PROGRAMS / 'qel_db_local'], cwd=self.dir, text=True,
                                   input='show tables', stdout=full, stderr=subprocess.PIPE,
                                   timeout=PATIENCE)
        self.assertEqual(shell.returncode, 255)
        self.assertIn('a part of the output', shell.stderr)

    def test_signals(self):
        for number, status, words in ((signal.SIGINT, 0, 'ctrl-c exit!'),
                                      (signal.SIGTERM, 255, 'catch signal: 15, abnormal.')):
            with self.subTest(number):
                shell = self.start()
                shell.type(f'create table t{number} (a i32())')
                shell.wait_for('qel_db_local:>execute')
                self.assertEqual(shell.end(number), status)
                self.assertTrue(shell.has_printed(words), shell.printed)
                self.assertIn(f't{number}', self.run_session('show tables'))

    def test_signal_between_typed_statements(self):
        """Statements that have been read already don't run any more."""
        shell = self.start()
        shell.type('select sum(seq(300000)) as s\n' * 1000)
        shell.wait_for('execute time')
        self.assertEqual(shell.end(signal.SIGINT), 0)
        self.assertLess(sum('execute time' in line for line in shell.printed), 1000)

    def test_killed(self):
        """What was acknowledged is there, in order, and perhaps more of what had been typed."""
        total = 0
        self.run_session('create table t (a u32(), s string32(true))')
        for acknowledged in (1, 50, 700):
            shell = self.start()
            for number in range(total, total + acknowledged + 200):
                shell.type(f'insert into t (a, s) values ({number}, "row {number}")')
            for _ in range(acknowledged):
                self.assertIsNotNone(shell.wait_for('qel_db_local:>execute time'))
            shell.end(signal.SIGKILL)
            done = total + sum('execute time' in line for line in shell.printed)
            answer = self.run_session('select count(a), max(a) + 1 from t')
            rows, last = re.search(r'\| (\d+) +\| (\d+) +\|\n', answer).groups()
            total = int(rows)
            self.assertEqual(rows, last)
            self.assertGreaterEqual(total, done)


if __name__ == '__main__':
    unittest.main()
