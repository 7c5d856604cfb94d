"""Stands in for Kaggle, the relay, GitHub, the model hub and the tunnel, behind their real addresses.

An HTTPS proxy that answers itself, with the certificate FOLDER/certificate.pem. Prints its port. A pushed notebook
really runs, with all its files in FOLDER and the programs of notebook_programs.py.

    internet.py FOLDER [MISHAP...]    wrong-ollama, wrong-cloudflared, open-tunnel, small-gpu
"""

import hashlib
import http.client
import json
import os
import shutil
import ssl
import subprocess
import sys
from http.server import BaseHTTPRequestHandler, ThreadingHTTPServer
from pathlib import Path
from urllib.parse import urlsplit

FOLDER, MISHAPS = Path(sys.argv[1]), sys.argv[2:]
PROGRAMS = Path(__file__).with_name("notebook_programs.py")
HOSTS = ["www.kaggle.com", "ntfy.sh", "github.com", "huggingface.co", "*.trycloudflare.com"]
topics = {}


def install(folder, name):
    folder.mkdir(parents=True, exist_ok=True)
    shutil.copy(PROGRAMS, folder / name)
    (folder / name).chmod(0o755)


def checksum(name, content):
    return hashlib.sha256(b"something else" if f"wrong-{name}" in MISHAPS else content).hexdigest()


def publish():
    install(FOLDER / "release/bin", "ollama")
    ollama = subprocess.check_output(["tar", "--zstd", "-c", "-C", FOLDER / "release", "bin"])
    tunnel = PROGRAMS.read_bytes()
    return {
        "ollama/releases/latest/download/ollama-linux-amd64.tar.zst": ollama,
        "ollama/releases/latest/download/sha256sum.txt": f"{'0' * 64}  ./ollama-linux-amd64-rocm.tar.zst\n"
        f"{checksum('ollama', ollama)}  ./ollama-linux-amd64.tar.zst\n",
        "cloudflared/releases/latest/download/cloudflared-linux-amd64": tunnel,
        "cloudflared/releases/latest": f"cloudflared-linux-amd64.deb: {'0' * 64}\n"
        f"cloudflared-linux-amd64: {checksum('cloudflared', tunnel)}\n",
    }


def run_notebook(script):
    (FOLDER / "script.py").write_text(script)
    for name in ("nvidia-smi", "apt-get", "pip", "notebook"):
        install(FOLDER / "usr/bin", name)
    environment = {
        "PATH": f"{FOLDER}/usr/bin:/usr/bin:/bin",
        "https_proxy": f"http://127.0.0.1:{server.server_port}",
        "SSL_CERT_FILE": FOLDER / "certificate.pem",
        "NOTEBOOK": FOLDER,
        "MISHAPS": " ".join(MISHAPS),
    }
    with open(FOLDER / "notebook.log", "w") as log:
        subprocess.Popen(["notebook"], env=environment, stdout=log, stderr=log)


class Internet(BaseHTTPRequestHandler):
    protocol_version = "HTTP/1.1"

    def log_message(self, *_):
        pass

    def do_CONNECT(self):
        self.send_response(200)
        self.end_headers()
        with tls.wrap_socket(self.connection, server_side=True) as secured:
            Internet(secured, self.client_address, self.server)
        self.close_connection = True

    def do_GET(self):
        self.body = self.rfile.read(int(self.headers.get("Content-Length", 0)))
        hosts = {"www.kaggle.com": self.kaggle, "ntfy.sh": self.relay, "github.com": self.github}
        hosts.update({"huggingface.co": self.hub, "quiet-lake.trycloudflare.com": self.tunnel})
        hosts[self.headers["Host"]](urlsplit(self.path).path)

    do_POST = do_GET

    def answer(self, body, status=200):
        body = json.dumps(body) if isinstance(body, (dict, list)) else body
        body = body.encode() if isinstance(body, str) else body
        self.send_response(status)
        self.send_header("Content-Length", len(body))
        self.end_headers()
        self.wfile.write(body)

    def kaggle(self, path):
        if self.headers["Authorization"] != "Bearer kaggle-token-1234":
            return self.answer({}, 401)
        if path == "/api/v1/kernels/push":
            run_notebook(json.loads(self.body)["text"])
        self.answer([{"ref": "ana/old"}] if path == "/api/v1/kernels/list" else {"status": "RUNNING"})

    def relay(self, path):
        messages = topics.setdefault(path.split("/")[1], [])
        if self.command == "POST":
            messages.append(self.body.decode())
            with open(FOLDER / "relay", "ab") as told:
                told.write(self.body + b"\n")
        events = ({"event": "message", "id": str(at), "message": text} for at, text in enumerate(messages))
        self.answer("\n".join(map(json.dumps, events)))

    def github(self, path):
        self.answer(releases[path.split("/", 2)[2]])

    def hub(self, path):
        if self.headers["Authorization"] != "Bearer hub-token-5678":
            return self.answer({}, 401)
        files = [{"rfilename": f"Some-ggml-model-{tag}.gguf"} for tag in ("Q2_K", "Q4_K")]
        self.answer({"siblings": files} if path.startswith("/api/models/huihui-ai/") else "weights")

    def tunnel(self, path):
        if "open-tunnel" in MISHAPS:
            return self.answer({})
        try:
            behind = http.client.HTTPConnection(urlsplit((FOLDER / "tunnel").read_text()).netloc)
            behind.request(self.command, path, self.body, dict(self.headers))
            answer = behind.getresponse()
        except OSError:
            return self.answer("error code: 1033", 530)
        self.send_response(answer.status)
        self.send_header("Content-Type", answer.getheader("Content-Type"))
        self.send_header("Transfer-Encoding", "chunked")
        self.end_headers()
        while piece := answer.read1():
            self.wfile.write(b"%x\r\n%b\r\n" % (len(piece), piece))
        self.wfile.write(b"0\r\n\r\n")


subprocess.run(
    "openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -subj /CN=internet -keyout key.pem "
    "-out certificate.pem -addext".split() + ["subjectAltName=" + ",".join(f"DNS:{host}" for host in HOSTS)],
    cwd=FOLDER,
    check=True,
    capture_output=True,
)
tls = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
tls.load_cert_chain(FOLDER / "certificate.pem", FOLDER / "key.pem")
releases = publish()
server = ThreadingHTTPServer(("127.0.0.1", 0), Internet)
os.write(1, b"%d" % server.server_port)
server.serve_forever()
