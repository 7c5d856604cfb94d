// Runs before the page is drawn, so that no window opens in the wrong colours.
(() => {
    const system = matchMedia("(prefers-color-scheme: dark)");
    const follow = () => {
        const chosen = localStorage.getItem("vedid-av-theme");
        const dark = chosen === "dark" || (chosen !== "light" && system.matches);
        document.documentElement.dataset.theme = dark ? "dark" : "light";
    };
    system.addEventListener("change", follow);
    addEventListener("storage", follow);
    follow();
})();
