"""The exchange's place in tests: a proxy that answers for its hosts, so that the transfer program runs as it always does.

exchange.py FOLDER makes FOLDER/ca.pem, which the program has to trust, and prints its port. The file FOLDER/NAME says
how to answer, where NAME is "exchange" for an action, else the type of the question: with its content, or as `ways`
below has it. FOLDER/posts gets a line for each request. Once there is a file FOLDER/last, the exchange can't be reached
any more after the next answer.
"""

import json
import os
import pathlib
import socketserver
import ssl
import subprocess
import sys
import time

folder = pathlib.Path(sys.argv[1])
hosts = "DNS:api.hyperliquid.xyz,DNS:api.hyperliquid-testnet.xyz"


def answer(connection, status, body, *headers):
    lines = [f"HTTP/1.1 {status}", f"Content-Length: {len(body)}", "Connection: close", *headers, "", body]
    connection.sendall("\r\n".join(lines).encode())


def refuse_late(connection):
    time.sleep(1)
    answer(connection, "200 OK", '{"status":"err"}')


def send_endlessly(connection):
    connection.sendall(b"HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n")
    while True:
        connection.sendall(b"10000\r\n" + 65536 * b" " + b"\r\n")


ways = {
    "drop": lambda connection: None,
    "stall": lambda connection: time.sleep(60),
    "refuse late": refuse_late,
    "endless": send_endlessly,
    "error": lambda connection: answer(connection, "500 Internal Server Error", "{}"),
    "redirect": lambda connection: answer(connection, "307 Temporary Redirect", "{}", "Location: /exchange"),
}


def read_head(stream):
    lines = list(iter(lambda: stream.readline().strip().decode(), ""))
    return lines[0], {name.lower(): value for name, value in (line.split(": ", 1) for line in lines[1:])}


class Connection(socketserver.StreamRequestHandler):
    def handle(self):
        read_head(self.rfile)
        self.wfile.write(b"HTTP/1.1 200 Connection established\r\n\r\n")
        with tls.wrap_socket(self.request, server_side=True) as connection, connection.makefile("rb") as stream:
            first, headers = read_head(stream)
            body = stream.read(int(headers["content-length"])).decode()
            path = first.split()[1]
            with open(folder / "posts", "a") as posts:
                posts.write(f"{headers['host']}{path} {body}\n")
            name = "exchange" if path == "/exchange" else json.loads(body)["type"]
            way = (folder / name).read_text()
            ways.get(way, lambda to: answer(to, "200 OK", way))(connection)
            if (folder / "last").exists():
                os._exit(0)


class Server(socketserver.ThreadingTCPServer):
    daemon_threads = True

    def handle_error(self, request, client_address):
        pass  # the program hangs up when it has had enough


subprocess.run(["openssl", "req", "-x509", "-newkey", "ec", "-pkeyopt", "ec_paramgen_curve:P-256", "-nodes", "-days", "2",
                "-subj", "/CN=exchange", "-addext", f"subjectAltName={hosts}", "-keyout", folder / "key.pem",
                "-out", folder / "ca.pem"], check=True, stderr=subprocess.DEVNULL)
tls = ssl.create_default_context(ssl.Purpose.CLIENT_AUTH)
tls.load_cert_chain(folder / "ca.pem", folder / "key.pem")
with Server(("127.0.0.1", 0), Connection) as server:
    print("port:", server.server_address[1], flush=True)
    server.serve_forever()
