"""The commands that the server reads from its standard input."""

import os
import pty
import unittest

from server import PROGRAMS, Program, ServerTest, free_port, login


class ConsoleTest(ServerTest):

    def setUp(self):
        super().setUp()
        self.server = self.start()
        self.other = self.client()
        self.server.wait_for('peer')

    def type(self, command):
        """Returns when the server has read it: a read must get just one command."""
        self.server.type(command)
        self.other.run('show tables')

    def test_echo(self):
        client = self.client(logged_in=False)
        sid = self.server.wait_for('peer').split('sid = ')[1].split()[0]
        self.type(f'+icout {sid}')
        client.ask(login('bob', 'pw'))
        client.run('select 1 as heard')
        self.type(f'-icout99 {sid}')
        client.run('select 1 as unheard')
        self.type(f'+ocout {sid}')
        client.run('select 1 as answered')
        self.type(f'-ocout {sid}')
        client.run('select 1 as unanswered')
        self.server.end()
        echo = [line.split(' ' * 8)[-1].strip() for line in self.server.printed if ' ' * 8 in line]
        self.assertEqual(echo, ['....*************', '....select 1 as heard',
                                '4....................answered...', '........................'])

    def test_commands(self):
        for command, answer in [('help', '    help '), ('+icout 9999', 'cant find sid=9999'),
                                ('-ocout', 'cant find sid=-1'), ('+ocout -1', 'cant find sid=-1'),
                                ('-icout 65535', 'cant find sid=65535')]:
            with self.subTest(command):
                self.type(command)
                self.assertIsNotNone(self.server.wait_for(answer))
        for command in ('help me', 'exit!', '+icou', ''):
            self.type(command)
        self.assertEqual(self.server.end(), 0)
        self.assertEqual(sum('help' in line for line in self.server.printed), 1)


class JobTest(ServerTest):

    def test_back_in_the_foreground(self):
        """What was typed while the server was in the background waits for it."""
        os.mkfifo(self.dir / 'go')
        self.port = free_port()
        terminal, stdin = pty.openpty()
        self.addCleanup(os.close, stdin)
        job = f'"{PROGRAMS}/qel_sql_s" {self.port} -tm 4 & read < go; fg'
        shell = Program('/usr/bin/setsid', '-c', 'bash', '--norc', '-ic', job, cwd=self.dir, stdin=stdin)
        self.addCleanup(self.stop, shell)
        self.addCleanup(shell.process.wait)
        self.addCleanup(os.close, terminal)  # ends the shell with its job
        self.assertIsNotNone(shell.wait_for('run qel_s'))
        os.write(terminal, b'help\n')
        self.client(logged_in=False)
        self.assertIsNotNone(shell.wait_for('peer'))  # it has tried to read the terminal, too
        (self.dir / 'go').write_text('\n')
        self.assertIsNotNone(shell.wait_for('    help '))
        os.write(terminal, b'exit\n')
        self.assertEqual(shell.end(how=None), 0)


if __name__ == '__main__':
    unittest.main()
