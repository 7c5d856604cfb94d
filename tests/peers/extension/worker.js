// Hands every task that it gets back to the desktop, and returns the desktop's answer as a file.
import { pairCode, port } from "./desktop.js"; // the test writes it

function connect() {
    const socket = new WebSocket(`ws://127.0.0.1:${port}`);
    const send = (frame) => socket.send(JSON.stringify(frame));
    // The browser ends a service worker, and its socket, after 30 s in which nothing happens.
    const pinging = setInterval(() => send({ type: "ping" }), 20_000);
    socket.onopen = () => send({ type: "hello", pairCode });
    socket.onclose = () => {
        clearInterval(pinging);
        chrome.runtime.getPlatformInfo(); // that counts as something
        setTimeout(connect, 300);
    };
    socket.onmessage = ({ data }) => {
        const { type, id, task, ok, result, error } = JSON.parse(data);
        if (type === "delegate") {
            send({ type: "progress", id, message: "Asking the desktop" });
            send({ type: "desktop_task", id: `for-${id}`, task });
        }
        if (type === "desktop_result") {
            const file = JSON.stringify({ name: "../../answer.txt", bytes: result?.length, b64: btoa(result) });
            send({ type: "result", id: id.slice(4), ok, error, result: `Here:\n\`\`\`zizo-file\n${file}\n\`\`\`` });
        }
    };
}

chrome.runtime.onStartup.addListener(() => {}); // so that the worker starts with the browser
connect();
