"""Logins, statements and replies, byte by byte, in every mode of the dispatcher."""

import struct
import unittest

from server import CLOSE, DONE, FAILED, ServerTest, login, text

U32 = struct.Struct('<I').pack
ROWS = (U32(57 - 4) + b'\0' + struct.pack('<QQ', 1, 1) + b'a' + struct.pack('<Q', 2) + b'\2\0\0'
        + struct.pack('<QiQi', 1, 7, 2, 8))

# name, frames before the login, what comes back
LOGINS = [
    ('accepted', [login()], [DONE]),
    ('wrong password', [login(password='pW'), login()], [FAILED, DONE]),
    ('unknown user', [login('eve')], [FAILED]),
    ('the stored hash', [login(password='617FC45AC335DE38DF7B86907D7D3A3F')], [FAILED]),
    ('bytes behind it', [login(more=b'more')], [DONE]),
    ('empty', [text('')], [FAILED]),
    ('name too long', [text(U32(4) + b'bob' + U32(0))], [FAILED]),
    ('name far too long', [text(U32(0xffffffff) + b'bob' + text('pw'))], [FAILED]),
    ('password too long', [text(text('bob') + U32(3) + b'pw')], [FAILED]),
    ('password far too long', [text(text('bob') + U32(0xffffffff) + b'pw')], [FAILED]),
    ('far too long', [login(password='pw' * 2500)], [FAILED]),
    ('announced far too long', [U32(2_000_000) + text('bob')], [b'']),
    ('a statement', [text('select * from t')], [FAILED]),
    ('leaves', [CLOSE], [b'']),
]

# Statements after a login, with their replies.
STATEMENTS = [
    (text('create table t (a i32())'), DONE),
    (text('insert into t (a) values (7), (8)'), DONE),
    (text('select a from t'), ROWS),
    (text('select a from nowhere'), FAILED),
    (text('select'), FAILED),
    (text(''), FAILED),
    (login(), FAILED),
    (text('select a from t'), ROWS),
    (text('drop table t'), DONE),
]


class SessionTest(ServerTest):

    def check(self, mode, threads=None):
        self.start(mode, threads)
        for address, (name, frames, replies) in enumerate(LOGINS, 10):
            with self.subTest(name), self.client(f'127.0.0.{address}', logged_in=False) as client:
                self.assertEqual([client.ask(frame) for frame in frames], replies)

        client = self.client()
        for frame, reply in STATEMENTS:
            with self.subTest(frame):
                self.assertEqual(client.ask(frame), reply)

        self.pieces()
        self.assertEqual(client.ask(CLOSE), b'')
        # The next client with the same socket number has to log in.
        self.assertEqual(self.client(logged_in=False).run('show tables'), FAILED)

    def pieces(self):
        client = self.client(logged_in=False)
        client.send(login()[:6])
        client.send(login()[6:])
        self.assertEqual(client.reply(), DONE)
        statement = text('select "x" ' + ' ' * 100_000)
        whole = client.ask(statement)
        self.assertEqual(whole[4], 0)
        for cut in (2, 4, 70_000):
            client.send(statement[:cut])
            client.send(statement[cut:])
            self.assertEqual(client.reply(), whole)

    def test_event_thread(self):
        self.check(1)

    def test_thread_for_each_socket(self):
        self.check(2, 100)

    def test_queue_for_each_thread(self):
        self.check(3, 2)

    def test_one_queue(self):
        self.check(4)

    def test_names_in_the_log(self):
        """Whatever a client sends as a name neither breaks lines nor reverses the rest of one."""
        server = self.start()
        client = self.client(logged_in=False)
        for name, shown in [('李é', '李é'), ('a\n\x1b[2J', 'a..[2J'), ('\x85\x9b', '....'),
                            ('\u202e\u2067\u061c', '........'), (b'\x9b\xe2\x80', '...')]:
            with self.subTest(name):
                self.assertEqual(client.ask(login(name)), FAILED)
                self.assertEqual(server.wait_for('user name'), f'user name = {shown} want to login.')
                self.assertEqual(server.wait_for('ip'), f'ip: 127.0.0.1, user: {shown}, '
                                                        'login failed: there is no such user.')

    def test_address_that_fails_too_often(self):
        server = self.start()
        inside = self.client('127.0.0.2')
        outside = self.client('127.0.0.2', logged_in=False)
        for _ in range(29):
            self.assertEqual(outside.ask(login(password='guess')), FAILED)
        self.assertEqual(outside.ask(login(password='guess')), b'')
        self.assertEqual(server.wait_for('ip: 127.0.0.2 '), 'ip: 127.0.0.2 is banned for 60 s.')
        self.assertTrue(server.has_printed('user: bob, login failed: wrong password.'))
        self.assertEqual(self.client('127.0.0.2', logged_in=False).ask(login()), b'')
        self.assertEqual(inside.run('show tables')[4], 0)
        self.assertEqual(self.client('127.0.0.3').run('show tables')[4], 0)


if __name__ == '__main__':
    unittest.main()
