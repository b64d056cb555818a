"""How the server starts and ends: command lines, configurations, signals, the console."""

import fcntl
import os
import pathlib
import signal
import subprocess
import termios
import time
import unittest

from server import (ACCOUNTS, CLOSE, DONE, FAILED, PROGRAMS, Client, Program, ServerTest, free_port, login,
                    text)

# arguments after a free port, what the server understands
COMMAND_LINES = [
    (['-tm'], 'now mm = 4, fsn = 32, qsn = 32, qn = 32'),
    (['-tm', '7'], 'now mm = 4, fsn = 32, qsn = 32, qn = 32'),
    (['-tm', '1', '-n', '8'], 'now mm = 1, fsn = 32, qsn = 32, qn = 32'),
    (['-tm', '2', '-n', '80'], 'now mm = 2, fsn = 80, qsn = 32, qn = 32'),
    (['-tm', '2', '-n'], 'now mm = 2, fsn = 32, qsn = 32, qn = 32'),
    (['-tm', '3', '-x', '8'], 'now mm = 3, fsn = 32, qsn = 32, qn = 32'),
    (['-tm', '3', '-n', '0'], 'now mm = 3, fsn = 32, qsn = 0, qn = 32'),
    (['-tm', '4', '-n', '65536'], 'now mm = 4, fsn = 32, qsn = 32, qn = 65536'),
]

# configuration, whether it is accepted, the reply to a login of bob
CONFIGURATIONS = [
    (None, False, FAILED),
    ('', False, FAILED),
    ('port = = 1', False, FAILED),
    (ACCOUNTS, False, FAILED),
    ('[server]\n', True, FAILED),
    ('[server]\nport = "x"\n[users]\nusers_list = [{name = "bob"}, 7, {password = "x"}]\n'
     '[cache]\ncache_table = [{name = "t"}]\n[big_csv]\nexternal_sort_count = 0\n', True, FAILED),
    ('[server]\n' + ACCOUNTS.replace('[{', '[{name = "bob", password = "first"}, {'), True, FAILED),
    ('[server]\n' + ACCOUNTS, True, DONE),
]


class StartTest(ServerTest):

    def test_command_lines(self):
        for arguments, understood in COMMAND_LINES:
            with self.subTest(arguments):
                port = free_port()
                server = self.program(port, *arguments)
                self.assertEqual(server.wait_for('now mm'), f'{understood}, port = {port}')
                self.assertEqual(server.wait_for('run'), f'run qel_s at port {port}.')
                with Client(port, logged_in=False) as client:
                    self.assertEqual(client.ask(login()), FAILED)
                self.assertEqual(server.end(), 0)

    def test_refused_command_lines(self):
        for arguments in (['6000'], ['6000', '4'], ['x', '-n', '3']):
            with self.subTest(arguments):
                server = self.program(*arguments)
                self.assertEqual(server.end(None), 255)
                self.assertEqual(sum('run as' in line for line in server.printed), 5)
                self.assertEqual(server.printed[-2:], ['parse paramter failed.', 'exit!'])
                self.assertFalse((self.dir / 'qdb').exists())

    def test_configurations(self):
        for configuration, taken, answer in CONFIGURATIONS:
            with self.subTest(configuration):
                if configuration is not None:
                    self.configure(configuration)
                port = free_port()
                server = self.program(port, '-tm', 4)
                server.wait_for('run')
                self.assertEqual('load conf failed' in server.printed, not taken)
                self.assertEqual(server.has_printed('bob is not a hash'), 'first' in (configuration or ''))
                self.assertEqual(server.printed.count('an account without a name or a password is ignored.'),
                                 3 if '"bob"}' in (configuration or '') else 0)
                with Client(port, logged_in=False) as client:
                    self.assertEqual(client.ask(login()), answer)
                server.end()

    def test_port_of_the_configuration_is_cut_and_comes_first(self):
        port = free_port()
        self.configure(f'[server]\nport = {port + 65536}\n')
        server = self.program(6000, '-tm')
        self.assertEqual(server.wait_for('run'), f'run qel_s at port {port}.')
        self.assertIn(f'the port {port} in qel_rdb.toml overrides the one on the command line.', server.printed)

    def test_ends(self):
        """Every way to end closes the database: the write-back caches are on here."""
        ways = [
            (signal.SIGINT, 'want to exit!'),
            (signal.SIGTERM, 'catch signal: 15, abnormal.'),
            (None, 'close sid= '),
        ]
        for n, (how, line) in enumerate(ways):
            with self.subTest(line):
                server = self.start()
                client = self.client()
                client.run('create table t (n i64())')
                self.assertEqual(client.run(f'insert into t (n) values ({n})'), DONE)
                if how is None:
                    server.type('exit ')  # one byte too many
                    client.run('show tables')  # now it has been read
                    server.type('exit')
                self.assertEqual(server.end(how), 0)
                self.assertTrue(server.has_printed(line))
                self.assertEqual(server.printed[-1], 'exit!')
                self.assertEqual(client.receive(1), b'')
        self.start()
        self.assertEqual(self.client().numbers('select n from t'), [0, 1, 2])

    def test_end_by_a_signal_that_another_thread_gets(self):
        """It doesn't wake the event thread, which must still notice soon that it should end."""
        times = []
        for _ in range(3):
            server = self.start()
            time.sleep(0.1)  # the event thread waits for clients now
            thread = max(int(name) for name in os.listdir(f'/proc/{server.process.pid}/task'))
            start = time.monotonic()
            os.kill(thread, signal.SIGTERM)
            self.assertEqual(server.end(None), 0)
            times.append(time.monotonic() - start)
        self.assertLess(min(times), 0.5)

    def test_end_answers_everybody(self):
        """The running statement finishes, waiting ones are refused, slow readers are cut off."""
        server = self.start()
        client = self.client()
        client.run('create table t (n i64(true))')
        client.run('insert into t (n) select seq(100000) as n')
        slow = self.client(window=4096)
        slow.send(text('select n from t'))
        waiting = [self.client() for _ in range(40)]
        for one in waiting:
            one.send(text('update t set n = n + 1'))
        slow.receive(1)
        start = time.monotonic()
        self.assertEqual(server.end(), 0)
        self.assertLess(time.monotonic() - start, 10)
        done = [one.reply() for one in waiting].count(DONE)
        self.assertLess(done, 40)
        self.start()
        self.assertEqual(min(self.client().numbers('select n from t')), done)

    def test_second_signal_ends_a_runaway_statement(self):
        server = self.start()
        client = self.client()
        client.run('create table t (n i64())')
        self.assertEqual(client.run('insert into t (n) values (1)'), DONE)
        self.client().send(text('select hash_passwd(x2str64(seq(1000000))) as h'))
        server.wait_for_work()
        server.process.send_signal(signal.SIGTERM)
        self.assertIsNotNone(server.wait_for('statements are still running'))
        self.assertEqual(server.end(), -signal.SIGTERM)
        self.start()
        self.assertEqual(self.client().numbers('select n from t'), [1])

    def test_signals_end_a_runaway_statement_on_the_event_thread(self):
        """That thread can't react while it runs a statement."""
        server = self.start(mode=1)
        self.client().send(text('select hash_passwd(x2str64(seq(1000000))) as h'))
        server.wait_for_work()
        while server.process.poll() is None:
            server.process.send_signal(signal.SIGINT)
            time.sleep(0.1)
        self.assertEqual(server.process.returncode, -signal.SIGINT)

    def test_second_signal_ends_the_first_process_of_a_container(self):
        """That process ignores signals without a handler."""
        self.start().end()  # leaves a configuration
        inside = ['/usr/bin/unshare', '-Urpf', '--kill-child']
        if subprocess.run([*inside, 'true'], stderr=subprocess.DEVNULL).returncode:
            self.skipTest('the system allows no containers')
        server = Program(*inside, PROGRAMS / 'qel_sql_s', cwd=self.dir)
        self.addCleanup(self.stop, server)
        self.assertIsNotNone(server.wait_for('run qel_s'))
        first = int(pathlib.Path(f'/proc/{server.process.pid}/task/{server.process.pid}/children').read_text())
        self.client().send(text('select hash_passwd(x2str64(seq(1000000))) as h'))
        server.wait_for_work(first)
        os.kill(first, signal.SIGTERM)
        self.assertIsNotNone(server.wait_for('statements are still running'))
        os.kill(first, signal.SIGTERM)
        self.assertEqual(server.end(None), 128 + signal.SIGTERM)

    def test_fault_is_no_success(self):
        server = self.start()
        self.assertEqual(server.end(signal.SIGSEGV), -signal.SIGSEGV)
        self.assertEqual(server.printed[-1], 'catch signal: 11, abnormal.')

    def test_without_console(self):
        """An input that has ended stays readable for ever. It must not keep the server busy."""
        pipe, end = os.pipe()
        os.close(end)
        for stdin in (subprocess.DEVNULL, pipe):
            with self.subTest(stdin):
                server = self.start(stdin=stdin)
                client = self.client()
                before = server.ticks()
                time.sleep(0.5)  # time is what is measured
                self.assertLess(server.ticks() - before, 10)
                self.assertEqual(client.run('show tables')[4], 0)
                server.end()
        os.close(pipe)

    def test_in_the_background_of_a_terminal(self):
        """What is typed there is for others: trying to read it must not stop the server."""
        terminal, stdin = os.openpty()
        self.addCleanup(os.close, terminal)
        self.addCleanup(os.close, stdin)

        def go_behind():
            os.setsid()
            fcntl.ioctl(0, termios.TIOCSCTTY, 0)
            if server := os.fork():
                os.closerange(3, 100)  # Popen waits for them
                signal.signal(signal.SIGTERM, lambda *_: os.kill(server, signal.SIGTERM))
                os._exit(os.waitstatus_to_exitcode(os.waitpid(server, 0)[1]))
            os.setpgid(0, 0)

        self.addCleanup(self.start(stdin=stdin, preexec_fn=go_behind).end)
        client = self.client()
        os.write(terminal, b'typed\n')
        for _ in range(3):
            self.assertEqual(client.run('show tables')[4], 0)

    def test_second_server(self):
        self.start()
        client = self.client()
        client.run('create table t (n i64())')
        second = self.program(free_port(), '-tm')
        self.assertEqual(second.end(None), 255)
        self.assertIn("the database 'qdb' is in use by another process.", second.printed)
        self.assertEqual(client.run('insert into t (n) values (1)'), DONE)

    def test_port_in_use(self):
        self.start()
        elsewhere = self.dir / 'second'
        elsewhere.mkdir()
        second = self.program(self.port, '-tm', cwd=elsewhere)
        self.assertEqual(second.end(None), 255)
        self.assertTrue(second.has_printed('bind error!'))
        self.assertEqual(second.printed[-1], 'exit!')

    def test_port_is_free_after_the_end(self):
        """Whichever clients were connected. A reply that hasn't been read yet still arrives."""
        server = self.start()
        self.client(window=4096).send(text('select seq(500000) as n'))  # never reads the answer
        for _ in range(5):
            late, *others = [self.client() for _ in range(20)]
            whole = late.run('select seq(2000) as n')
            late.send(text('select seq(2000) as n'))
            self.assertEqual(late.receive(4), whole[:4])
            others[0].send(CLOSE)
            others[1].socket.close()
            self.assertEqual(server.end(), 0)
            server = self.program(self.port, '-tm', 4)
            self.assertIsNotNone(server.wait_for('run qel_s'), server.printed)
            self.assertEqual(late.receive(len(whole)), whole[4:])


if __name__ == '__main__':
    unittest.main()
