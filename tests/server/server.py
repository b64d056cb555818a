"""Starts the real server in a directory of its own, and talks to it as any client could.

The client is written from the protocol alone: src/db/wire.h describes its bytes.
"""

import os
import pathlib
import queue
import random
import resource
import shutil
import signal
import socket
import struct
import subprocess
import tempfile
import threading
import time
import unittest

PROGRAMS = pathlib.Path(os.environ['QEL_PROGRAMS']).resolve()
PATIENCE = 60  # seconds that anything may take, before a test fails

DONE = b'\1\0\0\0\0'
FAILED = b'\1\0\0\0\1'
CLOSE = b'\xff\xff\xff\xff'

# hash_passwd of "pw"
ACCOUNTS = '''
[users]
users_list = [{name = "bob", password = "617FC45AC335DE38DF7B86907D7D3A3F"}]
'''


def text(data):
    """A length and the bytes themselves."""
    data = data.encode() if isinstance(data, str) else data
    return struct.pack('<I', len(data)) + data


def login(user='bob', password='pw', more=b''):
    return text(text(user) + text(password) + more)


def small_machine(mebibytes, limit=resource.RLIM_INFINITY):
    """A preexec_fn that leaves a program only so much memory. The sanitizers need far more."""
    if b'__asan_init' in (PROGRAMS / 'qel_sql_s').read_bytes():
        raise unittest.SkipTest('sanitized')
    most = mebibytes << 20
    return lambda: resource.setrlimit(resource.RLIMIT_DATA, (most, limit))


def many_rows(path):
    """Writes a CSV file: 100,000 rows of 300 bytes in a database."""
    rows = (f'{i},a name for the heap {i * 7919 % 100000}\n' for i in range(100000))
    path.write_text('id,name\n' + ''.join(rows))


def free_port():
    """A port that the system never assigns to clients, so it stays free until the server has it."""
    while True:
        with socket.socket() as free:
            try:
                free.bind(('', random.randrange(10000, 32000)))
                return free.getsockname()[1]
            except OSError:
                pass


class Client:
    """A connection. The server sees each address of 127.0.0.0/8 as another peer."""

    def __init__(self, port, address='127.0.0.1', logged_in=True, window=None, segment=None):
        self.socket = socket.socket()
        self.socket.settimeout(PATIENCE)
        if window:
            self.socket.setsockopt(socket.SOL_SOCKET, socket.SO_RCVBUF, window)
        if segment:
            self.socket.setsockopt(socket.IPPROTO_TCP, socket.TCP_MAXSEG, segment)
        self.socket.bind((address, 0))
        self.socket.connect(('127.0.0.1', port))
        if logged_in:
            assert self.ask(login()) == DONE

    def __enter__(self):
        return self

    def __exit__(self, *_):
        self.socket.close()

    def send(self, data):
        self.socket.sendall(data)

    def receive(self, length):
        """Returns fewer bytes if the server closes the connection."""
        data = bytearray(length)
        received = 0
        while received < length:
            try:
                piece = self.socket.recv_into(memoryview(data)[received:])
            except ConnectionResetError:
                break
            if not piece:
                break
            received += piece
        return bytes(data[:received])

    def reply(self):
        head = self.receive(4)
        return head + self.receive(struct.unpack('<I', head)[0]) if len(head) == 4 else head

    def ask(self, frame):
        self.send(frame)
        return self.reply()

    def run(self, statement):
        return self.ask(text(statement))

    def numbers(self, statement):
        """The cells of a result with one column of 64-bit integers."""
        reply = self.run(statement)
        assert reply[4:5] == b'\0', statement
        columns, name = struct.unpack_from('<QQ', reply, 5)
        assert columns == 1
        rows = struct.unpack_from('<Q', reply, 21 + name)[0]
        assert not rows or reply[29 + name] == 3, 'no 64-bit integers'
        return [struct.unpack_from('<q', reply, 32 + name + 16 * i + 8)[0] for i in range(rows)]


class Program:
    """A program, its console and the lines that it has printed."""

    def __init__(self, name, *arguments, cwd, stdin=subprocess.PIPE, preexec_fn=None):
        self.process = subprocess.Popen([PROGRAMS / name, *map(str, arguments)], cwd=cwd, stdin=stdin,
                                        stdout=subprocess.PIPE, stderr=subprocess.STDOUT, text=True,
                                        errors='replace', preexec_fn=preexec_fn)
        self.printed = []
        self.lines = queue.Queue()
        self.reader = threading.Thread(target=self.read, daemon=True)
        self.reader.start()

    def read(self):
        for line in self.process.stdout:
            self.lines.put(line.rstrip('\n'))
        self.lines.put(None)

    def wait_for(self, *beginnings):
        """The next line with such a beginning; None when the program ends without one."""
        while (line := self.lines.get(timeout=PATIENCE)) is not None:
            self.printed.append(line)
            if line.startswith(beginnings):
                return line
        self.lines.put(None)
        return None

    def has_printed(self, text):
        return any(text in line for line in self.printed)

    def ticks(self, process=None):
        """The processor time of the program or that process, in hundredths of a second."""
        stat = pathlib.Path(f'/proc/{process or self.process.pid}/stat').read_text()
        return sum(int(n) for n in stat.rsplit(')', 1)[1].split()[11:13])

    def wait_for_work(self, process=None):
        """Waits until it has used the processor for a while: a heavy statement is running."""
        enough, last = self.ticks(process) + 5, time.monotonic() + PATIENCE
        while self.ticks(process) < enough and time.monotonic() < last:
            time.sleep(0.001)

    def type(self, command):
        self.process.stdin.write(command + '\n')
        self.process.stdin.flush()

    def end(self, how=signal.SIGTERM):
        """Returns the exit status; self.printed is complete then."""
        if how:
            self.process.send_signal(how)
        self.wait_for('\0')
        return self.process.wait(PATIENCE)


class ServerTest(unittest.TestCase):
    """Each test has a directory, and servers in it that end with the test."""

    def setUp(self):
        self.dir = pathlib.Path(tempfile.mkdtemp(prefix='qel_server_'))
        self.addCleanup(shutil.rmtree, self.dir)

    def configure(self, configuration):
        (self.dir / 'qel_rdb.toml').write_text(configuration)

    def program(self, *arguments, **options):
        server = Program('qel_sql_s', *arguments, **{'cwd': self.dir, **options})
        self.addCleanup(self.stop, server)
        return server

    def start(self, mode=4, threads=None, **options):
        """Starts a server that accepts connections at self.port."""
        self.port = free_port()
        self.configure(f'[server]\nport = {self.port}\n{ACCOUNTS}')
        more = ['-n', threads] if threads else []
        server = self.program(self.port, '-tm', mode, *more, **options)
        self.assertIsNotNone(server.wait_for('run qel_s'), server.printed)
        return server

    @staticmethod
    def stop(server):
        if server.process.poll() is None:
            server.process.kill()
        server.process.wait()
        server.reader.join()
        for pipe in (server.process.stdin, server.process.stdout):
            if pipe:
                pipe.close()

    def client(self, *arguments, **options):
        client = Client(self.port, *arguments, **options)
        self.addCleanup(client.socket.close)
        return client

    def local(self, *statements):
        """Runs them in the local shell, on the same database; returns its output."""
        lines = ''.join(s + '\n' for s in statements) + 'exit\n'
        return subprocess.run([PROGRAMS / 'qel_db_local'], cwd=self.dir, input=lines, text=True,
                              stdout=subprocess.PIPE, timeout=PATIENCE, check=True).stdout
