"""The user's own model, as it runs in a Kaggle notebook.

Installs Ollama, fetches the model, puts a proxy that wants the access key in front of it and opens a Cloudflare quick
tunnel to that. It tells how far it is on an ntfy topic, and at last the tunnel's address, once it has seen for itself
that nobody gets in without the key. Then it watches itself, and ends when it is told to or no longer needed.

The desktop (deployment.cpp) gives up on a line that begins with FAILED or holds ABORT: no other line may.
"""

import hashlib
import json
import os
import re
import shutil
import subprocess
import sys
import threading
import time
import urllib.request
from pathlib import Path

# Filled in by kernel_script.cpp.
TOPIC = "__TOPIC__"
API_KEY = "__API_KEY__"
HF_TOKEN = "__HF_TOKEN__"
REPO = "__MODEL_REPO__"
TAG_2GPU = "__TAG_2GPU__"
TAG_1GPU = "__TAG_1GPU__"
FILE_2GPU = "__FILE_2GPU__"
FILE_1GPU = "__FILE_1GPU__"
IDLE_MINUTES = int("__IDLE__")
MAX_MINUTES = int("__MAX__")
CTX_OVERRIDE = int("__CTX__")
RELAY = "__RELAY__"
MODEL_HUB = "__MODEL_HUB__"
OLLAMA_RELEASE = "__OLLAMA_RELEASE__"
TUNNEL_RELEASE = "__TUNNEL_RELEASE__"
TUNNEL_DOMAIN = "__TUNNEL_DOMAIN__"
PROXY_PROGRAM = "__PROXY_PROGRAM__"

START = time.time()
TMP = Path("/tmp")
PREFIX = Path("/usr")
MODEL_FOLDER = Path("/kaggle/temp")
OLLAMA_PORT = 11434
PROXY_PORT = 8000

servers = {}  # the programs that run beside this one, by name


# ---- Telling the desktop


def without_secrets(text):
    for secret in filter(None, (API_KEY, HF_TOKEN)):
        text = text.replace(secret, "[redacted]")
    return text


def notify(message):
    message = without_secrets(message)
    print(message, flush=True)
    try:
        urllib.request.urlopen(f"{RELAY}/{TOPIC}", message.encode(), timeout=15).close()
    except Exception:
        pass  # the desktop also asks Kaggle how we are


def end(code):
    for server in servers.values():
        server.kill()
    os._exit(code)


def fail(reason):
    notify(f"LOG: FAILED {reason}")
    end(1)


def die(reason):
    notify(f"LOG: SHUTDOWN {reason}")
    end(0)


# ---- Other programs


def sh(command, what, fatal=True, limit=1800, stdin=""):
    """Runs one step. What it printed; None when it did not work and need not."""
    notify(f"LOG: {what} ...")
    try:
        done = subprocess.run(
            command, input=stdin, stdout=subprocess.PIPE, stderr=subprocess.STDOUT, errors="replace", timeout=limit
        )
        code, output = done.returncode, without_secrets(done.stdout)
    except subprocess.TimeoutExpired:
        fail(f"{what} (not done after {limit} s)")
    except OSError as error:
        code, output = 127, str(error)
    print(output[-1500:], flush=True)
    if code == 0:
        return output
    if fatal:
        fail(f"{what} (exit {code}): " + output[-300:].replace("\n", " | "))
    notify(f"LOG: {what} did not work, going on")
    return None


def start_server(name, command, **environment):
    with open(TMP / f"{name}.log", "ab") as log:
        servers[name] = subprocess.Popen(command, stdout=log, stderr=log, env={**os.environ, **environment})


def ask_here(port, path, body=None, limit=2):
    request = urllib.request.Request(
        f"http://127.0.0.1:{port}{path}", body and json.dumps(body).encode(), {"Content-Type": "application/json"}
    )
    with urllib.request.build_opener(urllib.request.ProxyHandler({})).open(request, timeout=limit) as answer:
        return json.load(answer)


def wait_for(port, path, attempts):
    for _ in range(attempts):
        try:
            return ask_here(port, path)
        except Exception:
            time.sleep(1)


def ask_gpus(what, form):
    try:
        command = ["nvidia-smi", f"--query-gpu={what}", f"--format={form}"]
        return subprocess.run(command, capture_output=True, text=True, check=True).stdout.strip().splitlines()
    except (OSError, subprocess.CalledProcessError):
        return []


def authorization(token):
    """For curl's standard input: a command line can be read by every process."""
    return f"Authorization: Bearer {token}" if token else ""


def download(url, file, what, token="", limit=1800):
    command = ["curl", "-fsSL", "--retry", "6", "--retry-delay", "5", "-C", "-", "-H", "@-", "-o", str(file), url]
    file.unlink(missing_ok=True)  # curl would go on with it
    sh(command, what, limit=limit, stdin=authorization(token))
    return file


def download_text(url, what, token=""):
    return download(url, TMP / "downloaded.txt", what, token).read_text(errors="replace")


def verify(file, published):
    """`published` is a match whose first group is the SHA-256 that the file must have."""
    if not published:
        fail(f"no checksum is published for {file.name}")
    digest = hashlib.sha256()
    with open(file, "rb") as content:
        while piece := content.read(1 << 20):
            digest.update(piece)
    if digest.hexdigest() != published[1]:
        fail(f"{file.name} does not have its published checksum")


# ---- The steps, in their order


def choose_model():
    gpus = [line.rsplit(",", 1) for line in ask_gpus("name,memory.total", "csv,noheader,nounits")]
    gigabytes = sum(int(memory) for _, memory in gpus) / 1024
    notify(f"LOG: kernel started; {len(gpus)} GPU(s), {gigabytes:.0f} GB VRAM ({gpus[0][0] if gpus else 'none'})")
    if not gpus:
        fail("no GPU visible")
    tag, file, context = (TAG_2GPU, FILE_2GPU, 32768) if gigabytes >= 28 else (TAG_1GPU, FILE_1GPU, 8192)
    context = CTX_OVERRIDE or context
    notify(f"LOG: model {REPO}:{tag}, context {context}")
    return tag, file, context


def install_ollama():
    name = "ollama-linux-amd64.tar.zst"
    sh(["apt-get", "install", "-y", "-qq", "zstd"], "apt zstd", fatal=False)
    checksums = download_text(f"{OLLAMA_RELEASE}/download/sha256sum.txt", "checksum of ollama")
    archive = download(f"{OLLAMA_RELEASE}/download/{name}", TMP / name, "download ollama")
    verify(archive, re.search(rf"^([0-9a-f]{{64}})  \./{re.escape(name)}$", checksums, re.MULTILINE))
    sh(["tar", "--use-compress-program=zstd", "-xf", str(archive), "-C", str(PREFIX)], "install ollama")
    archive.unlink()


def install_tunnel():
    name = "cloudflared-linux-amd64"
    if (TMP / "cloudflared").exists():
        return
    notes = download_text(TUNNEL_RELEASE, "checksum of cloudflared")
    program = download(f"{TUNNEL_RELEASE}/download/{name}", TMP / name, "download cloudflared")
    verify(program, re.search(rf"{name}: ([0-9a-f]{{64}})", notes))
    program.chmod(0o755)
    program.rename(TMP / "cloudflared")


def start_ollama():
    os.environ.update(
        OLLAMA_HOST=f"127.0.0.1:{OLLAMA_PORT}",
        OLLAMA_KEEP_ALIVE="-1",
        OLLAMA_FLASH_ATTENTION="1",
        OLLAMA_KV_CACHE_TYPE="q8_0",
        OLLAMA_NUM_PARALLEL="1",
        OLLAMA_SCHED_SPREAD="1",
    )
    if HF_TOKEN:
        os.environ["HF_TOKEN"] = HF_TOKEN
    start_server("ollama", ["ollama", "serve"])
    wait_for(OLLAMA_PORT, "/api/tags", 60)


def download_model(ending):
    repository = REPO.split("/", 1)[1]
    MODEL_FOLDER.mkdir(parents=True, exist_ok=True)
    notify(f"LOG: disk free {shutil.disk_usage(MODEL_FOLDER).free >> 30} GB")
    listed = json.loads(download_text(f"{MODEL_HUB}/api/models/{repository}", "list the model's files", HF_TOKEN))
    name = next((file["rfilename"] for file in listed["siblings"] if file["rfilename"].endswith(ending)), None)
    if not name:
        fail(f"{repository} has no file that ends in {ending}")
    url = f"{MODEL_HUB}/{repository}/resolve/main/{name}"
    return download(url, MODEL_FOLDER / Path(name).name, f"download {name} (several minutes)", HF_TOKEN, 3000)


def pull_model(tag):
    command = ["ollama", "pull", f"{REPO}:{tag}"]
    if sh(command, f"pull {tag} (a few minutes)", fatal=False) is None:
        sh(command, f"pull {tag} again")
    return command[-1]


def create_model(tag, file, context):
    source = download_model(file) if file else pull_model(tag)
    modelfile = TMP / "Modelfile"
    modelfile.write_text(f"FROM {source}\nPARAMETER num_ctx {context}\nPARAMETER temperature 0.7\nPARAMETER top_p 0.9\n")
    sh(["ollama", "create", "research", "-f", str(modelfile)], "create model 'research'")
    if file:
        source.unlink()


def warm_up():
    began = time.time()
    question = {"model": "research", "max_tokens": 40, "messages": [{"role": "user", "content": "Say ready."}]}
    try:
        reply = ask_here(OLLAMA_PORT, "/v1/chat/completions", question, 1200)["choices"][0]["message"]["content"]
    except Exception as error:
        fail(f"warm-up: {error}")
    notify(f"LOG: warm-up ok in {int(time.time() - began)}s: {(reply or '')[:60]!r}")
    notify("LOG: VRAM in use: " + " | ".join(ask_gpus("memory.used", "csv,noheader")))


def note_use():
    (TMP / "last_request").write_text(str(time.time()))


def start_proxy():
    (TMP / "proxy.py").write_text(PROXY_PROGRAM)
    (TMP / "shutdown_requested").unlink(missing_ok=True)
    note_use()
    start_server(
        "proxy",
        [sys.executable, str(TMP / "proxy.py")],
        GATEWAY_TOKEN=API_KEY,
        PROXY_PORT=str(PROXY_PORT),
        LAST_REQUEST=str(TMP / "last_request"),
        STOP_MARKER=str(TMP / "shutdown_requested"),
    )
    wait_for(PROXY_PORT, "/health", 40)


def open_tunnel():
    command = [str(TMP / "cloudflared"), "tunnel", "--url", f"http://127.0.0.1:{PROXY_PORT}", "--no-autoupdate"]
    tunnel = subprocess.Popen(command, stdout=subprocess.PIPE, stderr=subprocess.STDOUT, errors="replace")
    servers["tunnel"] = tunnel
    # "api" is where the tool itself asks for a tunnel, and it names that address when it gets none.
    address = re.compile(rf"https://(?!api\.)[a-z0-9-]+\.{re.escape(TUNNEL_DOMAIN)}")
    found = []

    def read():  # to the end, or the tool would stand still at a full pipe
        for line in tunnel.stdout:
            if not found:
                found.extend(address.findall(line))

    threading.Thread(target=read, daemon=True).start()
    for _ in range(60):
        if found:
            return found[0]
        time.sleep(2)
    notify("LOG: tunnel did not start")
    end(1)


def status_of(url, token):
    command = ["curl", "-s", "-m", "20", "-o", os.devnull, "-w", "%{http_code}", "-H", "@-", url]
    return subprocess.run(command, input=authorization(token), capture_output=True, text=True).stdout or "000"


def self_test(address):
    time.sleep(5)
    for _ in range(30):
        without_key, with_key = (status_of(f"{address}/api/tags", token) for token in ("", API_KEY))
        if "000" not in (without_key, with_key):
            break
        time.sleep(4)
    seen = f"unauth={without_key} authed={with_key}"
    notify(f"LOG: auth self-test {seen}")
    if (without_key, with_key) != ("401", "200"):
        notify(f"LOG: ABORT - tunnel not confirmed protected/working ({seen}); URL withheld")
        die("self-test failed")


def last_use():
    try:
        return float((TMP / "last_request").read_text())
    except (OSError, ValueError):
        return 0


def watch():
    while True:
        time.sleep(30)
        for name, server in servers.items():
            if server.poll() is not None:
                die(f"{name} exited")
        if (TMP / "shutdown_requested").exists():
            die("stopped from the app")
        if time.time() - START > MAX_MINUTES * 60:
            die(f"max runtime {MAX_MINUTES} min")
        if time.time() - last_use() > IDLE_MINUTES * 60:
            die(f"idle for {IDLE_MINUTES} min")


def serve():
    tag, file, context = choose_model()
    install_ollama()
    sh(["pip", "install", "-q", "fastapi", "uvicorn", "httpx"], "pip install proxy deps")
    install_tunnel()
    start_ollama()
    create_model(tag, file, context)
    warm_up()
    start_proxy()
    address = open_tunnel()
    self_test(address)
    notify(address)
    note_use()  # nobody could use it before
    watch()


def main():
    try:
        serve()
    except Exception as error:
        fail(f"{type(error).__name__}: {error}")


if __name__ == "__main__":
    main()
