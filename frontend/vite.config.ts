import { defineConfig, type Plugin } from "vite";

// Nothing runs or loads that is not part of the program. Pictures, sound and video may also be files of this computer.
const policy = [
    "default-src 'self'",
    "style-src 'self' 'unsafe-inline'",
    "img-src 'self' data: blob: https: http:",
    "media-src 'self' data: blob:",
    "object-src 'none'",
    "base-uri 'none'",
    "form-action 'none'",
].join("; ");

const contentSecurityPolicy: Plugin = {
    name: "content-security-policy",
    apply: "build",
    transformIndexHtml: () => [
        {
            tag: "meta",
            attrs: { "http-equiv": "Content-Security-Policy", content: policy },
            injectTo: "head-prepend",
        },
    ],
};

// While developing in a browser there is no program behind the pages, so a stand-in answers them.
const standIn: Plugin = {
    name: "stand-in",
    apply: "serve",
    transformIndexHtml: () => [
        { tag: "script", attrs: { type: "module", src: "/dev/stand-in.ts" }, injectTo: "head-prepend" },
    ],
};

export default defineConfig({
    plugins: [contentSecurityPolicy, standIn],
    esbuild: { jsx: "automatic" },
    build: {
        target: "chrome102",
        modulePreload: { polyfill: false },
        assetsInlineLimit: 0,
        rollupOptions: { input: ["index.html", "overlay.html", "copilot.html", "quill.html", "shield.html"] },
    },
});
