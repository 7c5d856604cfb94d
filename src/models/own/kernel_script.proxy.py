"""What the tunnel sees of the model's server: a FastAPI proxy that lets nobody pass without the access key.

Started by kernel_script.py, with which it shares two files: when it was last used, and that it was told to stop.
"""

import hmac
import os
import time
from pathlib import Path

import httpx
import uvicorn
from fastapi import FastAPI, Request
from fastapi.responses import JSONResponse, StreamingResponse

KEY = os.environ["GATEWAY_TOKEN"].encode()
LAST_REQUEST = Path(os.environ["LAST_REQUEST"])
STOP_MARKER = Path(os.environ["STOP_MARKER"])

app = FastAPI(openapi_url=None)  # its own pages would be open to everybody
ollama = httpx.AsyncClient(base_url="http://" + os.environ["OLLAMA_HOST"], timeout=None, trust_env=False)


def has_key(request):
    authorization = request.headers.get("authorization", "")
    is_bearer = authorization.lower().startswith("bearer ")
    given = authorization[len("bearer "):] if is_bearer else request.headers.get("x-api-key", "")
    return hmac.compare_digest(given.encode(), KEY)


def note_use(path):
    if path in ("api/tags", "health"):  # only a look whether it is there
        return
    # Replaced whole: a watchdog that met an empty file would end the session in the middle of an answer.
    unfinished = LAST_REQUEST.with_suffix(".proxy")
    unfinished.write_text(str(time.time()))
    unfinished.replace(LAST_REQUEST)


async def pieces_of(answer, path):
    try:
        async for piece in answer.aiter_bytes():
            yield piece
            note_use(path)
    finally:
        await answer.aclose()  # the model stops writing for somebody who has left


@app.get("/health")
async def health():
    return {"ok": True}


@app.api_route("/{path:path}", methods=["GET", "POST", "DELETE"])
async def pass_on(path: str, request: Request):
    if not has_key(request):
        return JSONResponse({"error": "unauthorized"}, status_code=401)
    if request.method == "POST" and path == "__shutdown":
        STOP_MARKER.write_text("1")
        return {"ok": True}

    note_use(path)
    headers = {"content-type": request.headers.get("content-type", "application/json")}
    question = ollama.build_request(request.method, "/" + path, content=await request.body(), headers=headers)
    answer = await ollama.send(question, stream=True)
    return StreamingResponse(pieces_of(answer, path), answer.status_code, media_type=answer.headers.get("content-type"))


if __name__ == "__main__":
    uvicorn.run(app, host="127.0.0.1", port=int(os.environ["PROXY_PORT"]), log_level="warning")
