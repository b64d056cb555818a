"""The commands that the server reads from its standard input."""

import unittest

from server import ServerTest, login


class ConsoleTest(ServerTest):

    def setUp(self):
        super().setUp()
        self.server = self.start()
        self.other = self.client()
        self.server.wait_for('peer')

    def type(self, command):
        """Returns when the server has read it: one read is one command."""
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


if __name__ == '__main__':
    unittest.main()
