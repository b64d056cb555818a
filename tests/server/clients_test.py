"""Many clients, and rude ones: whatever they do, the server goes on and the data stays whole."""

import threading
import unittest

from server import CLOSE, DONE, ServerTest, login, text

LONG = 'select seq(500000) as n'  # its reply fills every buffer on the way


class ClientsTest(ServerTest):

    def test_vanishing_clients_and_new_files(self):
        """The numbers of closed sockets go to the files of new tables, which nobody may touch."""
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
        """Its socket numbers are bounded: the files of the tables must leave the low ones free."""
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

    def test_client_that_does_not_read(self):
        """It holds everybody up, but not for ever."""
        server = self.start()
        client = self.client()
        stalled = self.client(window=4096)
        stalled.send(text(LONG))
        server.wait_for('peer')
        self.assertEqual(client.run('create table t (n i64())'), DONE)
        self.assertIsNotNone(server.wait_for('send error'))


if __name__ == '__main__':
    unittest.main()
