import type { Plugin } from "vite";
import { defineConfig } from "vitest/config";

// While developing in a browser there is no program behind the pages, so a stand-in answers them.
const standIn: Plugin = {
    name: "stand-in",
    apply: "serve",
    transformIndexHtml: () => [
        { tag: "script", attrs: { type: "module", src: "/dev/stand-in.ts" }, injectTo: "head-prepend" },
    ],
};

export default defineConfig({
    plugins: [standIn],
    // The ES modules of these two call a namespace as a function.
    resolve: {
        alias: [{ find: /^(hunspell-asm|emscripten-wasm-loader)$/, replacement: "$1/dist/cjs/index.js" }],
    },
    esbuild: { jsx: "automatic" },
    test: { testTimeout: 60_000, hookTimeout: 60_000 }, // many tests may share a busy machine
    build: {
        target: "chrome102",
        modulePreload: { polyfill: false },
        assetsInlineLimit: 0,
        chunkSizeWarningLimit: 1000, // the pages come out of the program, not over a network
        reportCompressedSize: false,
        rollupOptions: { input: ["index.html", "overlay.html", "copilot.html", "quill.html", "shield.html"] },
    },
});
