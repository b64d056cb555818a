"""The network shell and the client library, against a scripted server and against the real one."""

import re
import struct
import subprocess
import sys
import unittest

from scripted_server import HANG_UP, ScriptedServer, result
from server import CLOSE, DONE, FAILED, PATIENCE, PROGRAMS, Program, ServerTest, login

LOGIN = login('bob', 'pw')[4:]

# One column; the first row has a NULL in it.
TWO_ROWS = result([b'a'], [b'\2\0\0'], [(1, b'\0' * 4), (2, b'\x08\0\0\0')], nulls=[0])


def cell(data):
    return struct.pack('<H', len(data)) + data


EVERY_TYPE = {
    b'\0\0\0': struct.pack('<b', -(2**7)),
    b'\1\0\0': struct.pack('<h', -(2**15)),
    b'\2\0\0': struct.pack('<i', -(2**31)),
    b'\3\0\0': struct.pack('<q', -(2**63)),
    b'\0\1\0': b'\xff',
    b'\1\1\0': b'\xff' * 2,
    b'\2\1\0': b'\xff' * 4,
    b'\3\1\0': b'\xff' * 8,
    b'\2\2\1': struct.pack('<f', 1.5),
    b'\3\2\1': struct.pack('<d', sys.float_info.max),
    b'\4\2\2': cell(b'abc'),
    b'\5\2\2': cell(b'seven b'),
    b'\6\2\2': cell(b'fifteen bytes..'),
    b'\7\2\2': cell(b's32'),
    b'\x08\2\2': cell(b'string'),
    b'\x09\2\2': cell(b''),
    b'\x0a\2\2': cell(b'0123456789'),
    b'\x0b\2\3': struct.pack('<HBB', 2024, 2, 29),
    b'\x0b\2\4': struct.pack('<BBBI', 13, 5, 9, 7),
    b'\x0b\2\5': struct.pack('<HBBBBBI', 1999, 12, 31, 23, 59, 58, 999999999),
    b'\x0b\2\6': b'',
}

ANSWERS = {
    LOGIN: [DONE],
    b'no columns': [DONE],
    b'no rows': [result([b'id', b'name'], [], [])],
    b'two rows': [TWO_ROWS],
    b'in single bytes': [bytes([b]) for b in TWO_ROWS],
    b'breaks off': [TWO_ROWS[:-1], HANG_UP],
    b'closes': [CLOSE],
    b'no reply': [],
    b'every type': [result([b'c'] * len(EVERY_TYPE), EVERY_TYPE, [(5, *EVERY_TYPE.values())])],
}


def run(program, *arguments, lines=''):
    """Returns its exit status and output, with every time replaced by 0."""
    done = subprocess.run([PROGRAMS / program, *map(str, arguments)], input=lines, text=True,
                          stdout=subprocess.PIPE, stderr=subprocess.STDOUT, timeout=PATIENCE)
    return done.returncode, re.sub(r'time: \d+ us', 'time: 0 us', done.stdout)


def run_shell(*arguments, lines=''):
    """Like run, but without the banner and the version line."""
    status, printed = run('qel_sql_c', *arguments, lines=lines)
    return status, printed.split('code: ', 1)[1].split('\n', 1)[1]


class NetworkShellTest(unittest.TestCase):
    maxDiff = None

    def test_session(self):
        long = 'x' * 3_000_000
        table = '\n|-a-| \n|   |\n| 8 |\nexecute successful, use time: 0 us.\n'
        dialogue = [
            ('', ''),
            ('# a comment', ''),
            ('two rows', table),
            ('in single bytes', table),
            ('no columns', 'execute successful, use time: 0 us.\n'),
            ('fails', 'execute failed, use time: 0 us.\n'),
            ('clsx', '\33[2J\33[H'),
            ('exit now', 'execute failed, use time: 0 us.\n'),
            (long, 'execute failed, use time: 0 us.\n'),
            ('exit', ''),
        ]
        typed = ''.join(line + '\n' for line, _ in dialogue) + 'never sent\n'
        expected = 'login successful.\n' + ''.join('127.0.0.1:>' + out for _, out in dialogue)
        with ScriptedServer(ANSWERS) as server:
            done = run_shell('bob', 'pw', '127.0.0.1', server.port, lines=typed)
        self.assertEqual(done, (0, expected))
        self.assertEqual(server.heard[-3], b'exit now')
        self.assertTrue(server.heard[-2] == long.encode(), 'a long line arrives whole')
        self.assertEqual(server.heard[-1], CLOSE)

    def test_lost_connection(self):
        for statement in 'breaks off', 'closes':
            with self.subTest(statement), ScriptedServer(ANSWERS) as server:
                done = run_shell('bob', 'pw', '127.0.0.1', server.port,
                                 lines=statement + '\ntwo rows\n')
                self.assertEqual(done, (0, 'login successful.\n'
                                           '127.0.0.1:>rsz == 0 and error is: Success\n'
                                           'socket is closed.\n'
                                           '127.0.0.1:>send error Bad file descriptor\n'
                                           'rsz == -1.\n'
                                           'socket is closed.\n'
                                           '127.0.0.1:>send error Bad file descriptor\n'))

    def test_login_failures(self):
        cases = [
            ([FAILED], 'login failed.\n'),
            ([HANG_UP], 'login failed!\n'),
            ([b'\1\0\0', HANG_UP], 'login message is bad format.\n'),
            ([b'\5\0\0\0\0', HANG_UP], 'login message is bad format.\n'),
            ([CLOSE], 'login message is bad format.\n'),
            ([b'\0\0\0\0'], 'login message is bad format.\n'),
        ]
        for answer, expected in cases:
            with self.subTest(answer), ScriptedServer({LOGIN: answer}) as server:
                self.assertEqual(run_shell('bob', 'pw', '127.0.0.1', server.port), (0, expected))

    def test_no_connection(self):
        with ScriptedServer({}) as server:
            port = server.port
        self.assertEqual(run_shell('bob', 'pw', '127.0.0.1', port),
                         (255, 'connect error Connection refused!\n'))
        for address in ('localhost', '55555'):
            self.assertEqual(run_shell('bob', 'pw', address, port),
                             (255, f"'{address}' is not an IPv4 address such as 127.0.0.1.\n"
                                   'connect error Invalid argument!\n'))
        status, printed = run_shell('bob')
        self.assertEqual((status, printed.split('\n')[1]), (0, 'usage: user password ip port.'))

    def test_password_is_not_in_the_process_list(self):
        with ScriptedServer(ANSWERS) as server:
            shell = Program('qel_sql_c', 'bob', 'pw', '127.0.0.1', server.port, cwd='/')
            shell.wait_for('login successful.')
            with open(f'/proc/{shell.process.pid}/cmdline', 'rb') as shown:
                self.assertNotIn(b'pw', shown.read().split(b'\0'))
            ServerTest.stop(shell)


class LibraryTest(unittest.TestCase):
    maxDiff = None

    def test_application(self):
        with ScriptedServer(ANSWERS) as server:
            status, printed = run('client_library', server.port)
        self.assertEqual(printed, 'send error Bad file descriptor\n'
                                  'login failed.\n'
                                  '\n|-id-|-name-| \n'
                                  '\n|-a-| \n|   |\n| 8 |\n'
                                  'rsz == 0 and error is: Success\n'
                                  'send error Bad file descriptor\n'
                                  'send error Bad file descriptor\n'
                                  'connect error Too many open files!\n')
        self.assertEqual(status, 0)


class RealServerTest(ServerTest):
    maxDiff = None

    def test_both_clients(self):
        self.start()
        done = 'execute successful, use time: 0 us.\n'
        table = '\n|-name-|-q--| \n| 李白 | -1 |\n| é    |    |\n'  # 1 / 0 is NULL
        statements = [
            'create table t (name string16(), n i32(true))',
            'insert into t (name, n) values ("李白", 1)',
            'insert into t (name, n) values ("é", 2)',
            'select name, 1 / (n - 2) as q from t',
        ]
        status, printed = run_shell('bob', 'pw', '127.0.0.1', self.port,
                                    lines='\n'.join(statements) + '\nselect nothing from nowhere')
        self.assertEqual(printed, 'login successful.\n' + f'127.0.0.1:>{done}' * 3 +
                         f'127.0.0.1:>{table}{done}'
                         '127.0.0.1:>execute failed, use time: 0 us.\n127.0.0.1:>')
        self.assertEqual(status, 0)
        self.assertEqual(run('client_library', self.port, statements[-1]), (0, table))


if __name__ == '__main__':
    unittest.main()
