#!/usr/bin/python3
"""The programs of a Kaggle notebook, for internet.py: it is the one by whose name it is called."""

import json
import os
import socket
import sys
import time
import types
from http.server import BaseHTTPRequestHandler, ThreadingHTTPServer
from pathlib import Path

FOLDER, MISHAPS = Path(os.environ["NOTEBOOK"]), os.environ["MISHAPS"].split()
NAME, ARGUMENTS = Path(sys.argv[0]).name, sys.argv[1:]


def notebook():
    """The pushed script, with folders and ports of its own and without its long pauses."""
    script = {"__name__": "script"}
    exec((FOLDER / "script.py").read_text(), script)
    (FOLDER / "tmp").mkdir(exist_ok=True)
    script.update(TMP=FOLDER / "tmp", PREFIX=FOLDER / "usr", MODEL_FOLDER=FOLDER / "models")
    with socket.create_server(("127.0.0.1", 0)) as one, socket.create_server(("127.0.0.1", 0)) as other:
        script.update(OLLAMA_PORT=one.getsockname()[1], PROXY_PORT=other.getsockname()[1])
    script["time"] = types.SimpleNamespace(time=time.time, sleep=lambda pause: time.sleep(pause if pause < 4 else 0.1))
    script["main"]()


def nvidia_smi():
    print("\n".join(["Tesla T4, 15360"] * (1 if "small-gpu" in MISHAPS else 2)))


def apt_get():
    sys.exit("E: ABORT, the list of packages is old")


def pip():
    pass


def cloudflared():
    (FOLDER / "tunnel").write_text(ARGUMENTS[2])
    print('ERR failed to request quick Tunnel: Post "https://api.trycloudflare.com/tunnel"', flush=True)
    print("INF |  https://quiet-lake.trycloudflare.com  |", flush=True)
    time.sleep(600)


class Model(BaseHTTPRequestHandler):
    """Repeats what it is asked."""

    def answer(self, kind, *pieces):
        self.send_response(200)
        self.send_header("Content-Type", kind)
        self.end_headers()
        for piece in pieces:
            self.wfile.write(piece.encode())

    def do_GET(self):
        self.answer("application/json", json.dumps({"models": [{"name": "research:latest"}]}))

    def do_POST(self):
        asked = json.loads(self.rfile.read(int(self.headers["Content-Length"])))
        if not asked.get("stream"):
            return self.answer("application/json", json.dumps({"choices": [{"message": {"content": "Ready."}}]}))
        deltas = [{"reasoning": "Easy."}, {"content": "You said: "}, {"content": asked["messages"][-1]["content"]}]
        events = [{"choices": [{"delta": delta}]} for delta in deltas] + [{"usage": {"completion_tokens": 3}}]
        self.answer("text/event-stream", *(f"data: {json.dumps(event)}\n\n" for event in events), "data: [DONE]\n\n")


def ollama():
    if ARGUMENTS[0] == "serve":
        ThreadingHTTPServer(("127.0.0.1", int(os.environ["OLLAMA_HOST"].split(":")[1])), Model).serve_forever()
    if ARGUMENTS[0] == "pull" and (FOLDER / "ran").read_text().count("ollama pull") == 1:
        sys.exit("Error: max retries exceeded")


with open(FOLDER / "ran", "a") as ran:
    print(NAME, *ARGUMENTS, file=ran)
globals()[NAME.replace("-", "_")]()
