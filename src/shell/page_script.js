// Runs in each of our pages before anything of its own, and gives it the global object `shell`.
// The numbers of the channel's property and signal are filled in by page_channel.cpp.
(() => {
    const transport = window.qt.webChannelTransport;
    // The engine looks the transport up there for every message, so it can only be hidden.
    Object.defineProperty(window, "qt", { enumerable: false, writable: false, configurable: false });

    const calls = new Map(); // number of the call: how to answer it
    const listeners = new Map(); // event: { handlers, ready }
    // Starts anywhere, so that an answer to the page that stood here before a reload meets no call of this one.
    let lastCall = Math.floor(Math.random() * 2 ** 52);

    const tell = (number, command, text) =>
        transport.send(
            JSON.stringify({ type: 9, object: "shell", property: CALL_PROPERTY, value: `${number}\n${command}\n${text}` }),
        );

    function invoke(command, args) {
        return new Promise((resolve, reject) => {
            const text = JSON.stringify(args ?? {});
            calls.set(++lastCall, { resolve, reject });
            tell(lastCall, command, text);
        });
    }

    async function listen(event, handler) {
        const entry = { handler };
        let listening = listeners.get(event);
        if (!listening) {
            listening = { handlers: new Set(), ready: invoke("plugin:event|listen", { event }) };
            listeners.set(event, listening);
        }
        listening.handlers.add(entry);
        await listening.ready;
        return () => {
            listening.handlers.delete(entry);
            if (listening.handlers.size > 0 || listeners.get(event) !== listening) return;
            listeners.delete(event);
            void invoke("plugin:event|unlisten", { event });
        };
    }

    function answer(number, succeeded, value) {
        const call = calls.get(number);
        calls.delete(number);
        if (succeeded) call?.resolve(value);
        else call?.reject(typeof value === "string" ? value : Object.assign(new Error(value.message), { kind: value.kind }));
    }

    function deliver(event, payload) {
        for (const { handler } of [...(listeners.get(event)?.handlers ?? [])]) {
            try {
                handler(payload);
            } catch (failure) {
                reportError(failure); // and the others still hear of it
            }
        }
    }

    transport.onmessage = (message) => {
        const { args } = JSON.parse(message.data);
        for (const [what, ...rest] of JSON.parse(args[0])) {
            if (typeof what === "string") deliver(what, rest[0]);
            else if (rest.length > 0) answer(what, ...rest);
            else tell(what, "page:taken", "");
        }
    };
    transport.send(JSON.stringify({ type: 7, object: "shell", signal: SEND_SIGNAL }));
    transport.send(JSON.stringify({ type: 4 })); // ready for more
    tell(0, "page:begins", "");
    // The page's own scripts have run by then, and what they began has had its turn.
    addEventListener("load", () => setTimeout(() => tell(0, "page:stands", ""), 1000));

    const shell = {
        invoke,
        listen,
        emitTo: (target, event, payload) => invoke("plugin:event|emit_to", { target, event, payload }),
        assetUrl: (path) => "FILE_SCHEME://local/" + path.split("/").filter(Boolean).map(encodeURIComponent).join("/"),
    };
    Object.defineProperty(window, "shell", { value: Object.freeze(shell), enumerable: true });
})();
