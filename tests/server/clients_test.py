"""Many clients, and rude ones: whatever they do, the server goes on and the data stays intact."""

import resource
import socket
import threading
import time
import unittest
from concurrent.futures import ThreadPoolExecutor

from server import CLOSE, DONE, FAILED, PATIENCE, Client, ServerTest, login, many_rows, small_machine, text

LONG = 'select seq(500000) as n'  # its reply fills every buffer on the way


class ClientsTest(ServerTest):

    def test_vanishing_clients_and_new_files(self):
        """New tables' files get the numbers of closed sockets: no thread may still use these."""
        for mode in (1, 3, 4):
            with self.subTest(mode=mode):
                server = self.start(mode)
                client = self.client()
                for i in range(20):
                    gone = [self.client(window=4096) for _ in range(4)]
                    gone[0].send(text(LONG))  # never reads the reply
                    gone[1].send(CLOSE)
                    gone[2].send(text(LONG)[:9])
                    for one in gone:
                        one.socket.close()
                    client.run(f'drop table t{i}')
                    self.assertEqual(client.run(f'create table t{i} (n i64())'), DONE)
                    self.assertEqual(client.run(f'insert into t{i} (n) values ({i})'), DONE)
                waiting = self.client()
                waiting.send(text('insert into t0 (n) values (100)'))
                self.assertEqual(server.end(), 0)
                shown = self.local(*(f'select n + 7000 from t{i}' for i in range(20)))
                for i in range(20):
                    self.assertIn(f' {7000 + i} ', shown)

    def test_sums_of_many_clients(self):
        for mode, threads in ((1, None), (2, 100), (3, 3), (4, None)):
            with self.subTest(mode=mode):
                server = self.start(mode, threads)
                first = self.client()
                first.run('drop table t')
                self.assertEqual(first.run('create table t (who i64(true), n i64(true))'), DONE)
                failures = []

                def work(who):
                    client = self.client()
                    for n in range(1, 101):
                        if client.run(f'insert into t (who, n) values ({who}, {n})') != DONE:
                            failures.append((who, n))
                        if client.numbers(f'select n from t where who == {who}')[-1:] != [n]:
                            failures.append((who, n, 'not read'))

                threads = [threading.Thread(target=work, args=(who,)) for who in range(8)]
                for thread in threads:
                    thread.start()
                for thread in threads:
                    thread.join()
                self.assertEqual(failures, [])
                self.assertEqual(sum(first.numbers('select n from t')), 8 * 5050)
                self.assertEqual(server.end(), 0)

    def test_thread_for_each_socket_beside_many_files(self):
        """Socket numbers are bounded in this mode: table files must leave the low ones free."""
        server = self.start()
        client = self.client()
        for i in range(10):
            client.run(f'create table t{i} (a i64(), b i64(), c string8())')
        server.end()
        server = self.start(2)
        clients = [self.client() for _ in range(20)]
        self.assertEqual({client.run('drop table t0')[4] for client in clients}, {0, 1})
        server.end()
        server = self.start(2, 4)
        self.assertEqual(self.client(logged_in=False).ask(login()), b'')
        self.assertIsNotNone(server.wait_for('connection sid = '))

    def test_slow_readers(self):
        """More of them than threads delay no other client, and get complete replies in the end."""
        for mode in (1, 4):
            with self.subTest(mode=mode):
                server = self.start(mode, 4)
                slow = [self.client(window=4096) for _ in range(10)]
                for one in slow:
                    one.send(text(LONG))
                client = self.client()
                client.run('drop table t')
                self.assertEqual(client.run('create table t (n i64())'), DONE)
                for one in slow:  # from now on fast
                    one.socket.setsockopt(socket.SOL_SOCKET, socket.SO_RCVBUF, 1 << 20)
                # All at once: one that waited for the others would be cut off for reading nothing.
                with ThreadPoolExecutor(len(slow)) as readers:
                    replies = list(readers.map(Client.reply, slow))
                self.assertEqual(replies, [client.run(LONG)] * len(slow))
                server.end()

    def test_replies_across_a_network(self):
        """The end of a long reply doesn't wait 40 ms until the client acknowledges the rest."""
        self.start()
        client = self.client(segment=1400)  # as on Ethernet
        times = []
        for _ in range(40):
            start = time.monotonic()
            client.run('select seq(4100) as n')  # a little more than one write takes
            times.append(time.monotonic() - start)
        self.assertLess(sorted(times)[20], 0.03)

    def test_heavy_statement(self):
        """Small statements are answered while it runs, even on its own table."""
        server = self.start()
        client = self.client()
        client.run('create table t (n i64())')
        client.run('create table u (n i64())')
        client.run('insert into t (n) select seq(30000) as n')
        heavy = self.client()
        heavy.send(text('select hash_passwd(x2str64(n)) as h from t'))
        server.wait_for_work()
        waiting = self.client()
        waiting.send(text('drop table t'))  # has to run alone
        for i in range(3):
            self.assertEqual(client.numbers('select n from t where n == 7'), [7])
            self.assertEqual(client.run(f'insert into u (n) values ({i})'), DONE)
            self.assertEqual(client.run(f'create table c{i} (n i64())'), DONE)
            self.assertEqual(client.run(f'atom_exec update u set n = n + 9; commit'), DONE)
        heavy.socket.setblocking(False)
        self.assertRaises(BlockingIOError, heavy.socket.recv, 1)

    def test_greedy_statements(self):
        """They are refused, but never the small statements beside them."""
        many_rows(self.dir / 't.csv')
        self.local('create table t (id u32(), name string64(true))', 'load t from csv path = "t.csv"',
                   'create table u (n i64())')
        self.start(threads=4, preexec_fn=small_machine(64))
        greedy = [self.client() for _ in range(3)]
        small = self.client()
        everything = text('select * from t' + ' union (select * from t)' * 7)
        for n in range(10):
            for client in greedy:
                client.send(everything)
            for i in range(20 * n, 20 * n + 20):
                self.assertEqual(small.run(f'insert into u (n) values ({i})'), DONE)
                self.assertEqual(small.numbers(f'select n from u where n == {i}'), [i])
            self.assertEqual([client.reply() for client in greedy], [FAILED] * len(greedy))
        self.assertGreater(len(small.run('select * from t')), 100000 * 16)

    def test_first_load_with_little_memory(self):
        """Waiting threads take none of the memory that the first tables need."""
        many_rows(self.dir / 't.csv')
        self.start(preexec_fn=small_machine(320, 320 << 20))
        client = self.client()
        self.assertEqual(client.run('create table t (id u32(), name string64(true))'), DONE)
        self.assertEqual(client.run('load t from csv path = "t.csv"'), DONE)

    def test_silent_connections(self):
        """Even more than there are descriptors keep no client out and leave some to the tables."""
        few = 200
        self.start(preexec_fn=lambda: resource.setrlimit(resource.RLIMIT_NOFILE, (few, few)))
        first = self.client()
        silent = [self.client(logged_in=False) for _ in range(2 * few)]
        for i in range(3):
            client = self.client()
            self.assertEqual(client.run(f'create table t{i} (a i64(), b i64())'), DONE)
        self.assertEqual(first.run('drop table t0'), DONE)
        self.assertEqual(silent[0].receive(1), b'')
        self.assertEqual(silent[-1].ask(login()), DONE)

    def test_few_descriptors_beside_many_tables(self):
        """Files that take most descriptors, at the start or later, keep no client out."""
        few = 200
        options = {'preexec_fn': lambda: resource.setrlimit(resource.RLIMIT_NOFILE, (few, few))}
        server = self.start(**options)
        client = self.client()
        columns = ', '.join(f'c{i} i64()' for i in range(37))
        self.assertEqual(client.run(f'create table t ({columns})'), DONE)
        self.assertEqual(self.client().run('rows_of t'), client.run('rows_of t'))
        self.stop(server)
        server = self.start(**options)
        clients = []
        while not server.has_printed('accept err'):  # no descriptor is left
            clients.append(self.client(logged_in=False))
            clients[-1].send(login())
            server.wait_for('ip: ', 'accept err')
        waiting = clients.pop()
        before = server.ticks()
        waiting.socket.settimeout(0.5)
        self.assertRaises(TimeoutError, waiting.reply)
        self.assertLess(server.ticks() - before, 10)
        for one in clients:
            one.socket.close()
        waiting.socket.settimeout(PATIENCE)
        self.assertEqual(waiting.reply(), DONE)
        self.assertEqual(waiting.run('drop table t'), DONE)


if __name__ == '__main__':
    unittest.main()
