"""A server that answers from a table, so that a test decides every byte and when it is sent.

Answers are built from the protocol alone: src/db/wire.h describes its bytes, and
src/db/dataset_wire.cpp those of a result set.
"""

import socket
import struct
import threading

from server import CLOSE, FAILED, text

HANG_UP = None


def result(names, types, rows, nulls=()):
    """A reply. types: 3 bytes for each column; rows: (row id, cell, cell ...), cells as bytes."""
    out = b'\0' + struct.pack('<Q', len(names))
    for name in names:
        out += struct.pack('<Q', len(name)) + name
    out += struct.pack('<Q', len(rows))
    if rows:
        out += b''.join(types)
    for row_id, *cells in rows:
        out += struct.pack('<Q', row_id) + b''.join(cells)
    if nulls:
        out += struct.pack(f'<{len(nulls) + 1}Q', len(nulls), *nulls)
    return text(out)


class ScriptedServer:
    """answers: payload of a frame -> the pieces to send for it, one by one.

    A payload that isn't in the table is refused.
    """

    def __init__(self, answers):
        self.answers = answers
        self.heard = []
        self.listener = socket.create_server(('127.0.0.1', 0))
        self.port = self.listener.getsockname()[1]
        self.threads = []
        self.start(self.accept)

    def start(self, work, *arguments):
        self.threads.append(threading.Thread(target=work, args=arguments, daemon=True))
        self.threads[-1].start()

    def __enter__(self):
        return self

    def __exit__(self, *_):
        """Waits until every client has left. All that they sent is then in self.heard."""
        self.listener.shutdown(socket.SHUT_RDWR)
        for thread in self.threads:
            thread.join()
        self.listener.close()

    def accept(self):
        while True:
            try:
                peer, _ = self.listener.accept()
            except OSError:
                return
            self.start(self.serve, peer)

    def serve(self, peer):
        peer.setsockopt(socket.IPPROTO_TCP, socket.TCP_NODELAY, 1)
        with peer, peer.makefile('rb') as stream:
            while len(head := stream.read(4)) == 4 and head != CLOSE:
                payload = stream.read(struct.unpack('<I', head)[0])
                self.heard.append(payload)
                for piece in self.answers.get(payload, [FAILED]):
                    if piece is HANG_UP:
                        return
                    peer.sendall(piece)
            self.heard.append(head)
